import { singleFlight } from '@quorl/app-core/lib'

const POLL_MS = 30_000

export interface PresencePollPorts {
  /** The canonical DIDs of those whom somebody looks at now. */
  watched(): readonly string[]
  /** Asks the stores about those whose answer is old. */
  load(dids: readonly string[]): Promise<unknown>
}

/** Keeps up when people were last there, as long as somebody looks at them. */
export function createPresencePoll({ watched, load }: PresencePollPorts) {
  let dids: readonly string[] = []
  let timer: ReturnType<typeof setInterval> | undefined

  const pullPresence = singleFlight<void, void>(async () => {
    let pulled: readonly string[]
    do {
      pulled = dids
      await load(pulled).catch(() =>
        console.warn('[desktop-contacts] presence read failed', { code: 'ERR_PRESENCE_LOAD' }),
      )
    } while (pulled !== dids && dids.length > 0)
  })

  async function update(isForced: boolean): Promise<void> {
    const next = watched()
    const isSame = next.length === dids.length && next.every((did, index) => did === dids[index])
    if (isSame && !isForced) return
    if (!isSame) dids = next
    if (dids.length > 0) {
      timer ??= setInterval(() => void update(true), POLL_MS)
      await pullPresence()
    } else {
      clearInterval(timer)
      timer = undefined
    }
  }

  return {
    /** Completes when all answers are as new as they can be. */
    refresh: () => update(true),
    /** Others may be looked at now. */
    update: () => void update(false),
  }
}
