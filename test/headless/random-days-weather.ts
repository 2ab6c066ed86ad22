/*
 * Makes the network bad in two ways. The line is set by environment variables and stays the same
 * from `worsen` to `mend`, while the weather changes by chance, adding outages that pile up until
 * they are cleared together. Whoever ends the day must call both `mend` and `clear`, or requests
 * may go on failing.
 */
import type { ServiceNetwork } from '@quorl/dev-network'
import type { Chance } from './random-days-people.ts'

/** What a text, a file or a group needs of the stores. */
const PATHS = [
  '/v1/messages',
  '/v1/users/prekey-bundle',
  '/v1/users/account-ik',
  '/v1/devices',
  '/v1/blocks/list',
  '/v1/relations/list',
  '/v1/reactions/list',
  '/v1/conv-prefs/put',
  '/v1/groups/get',
  '/v1/groups/join',
  '/v1/groups/members/update',
  '/v1/groups/members/list',
  '/v1/privacy-groups/get',
  '/v1/privacy-groups/roster',
  '/v1/privacy-groups/members/register',
  '/v1/privacy-groups/members/update',
  '/v1/media/presign',
  '/objects/',
]

const { QUORL_DISTANCE_MS, QUORL_FAILS_ONE_IN } = process.env

/** With `QUORL_DISTANCE_MS=200`, relay and store are so far away; with `QUORL_FAILS_ONE_IN=50`, requests fail. */
export function createLine() {
  // Handed out once and changed in place: the network opens with a distance of 0, and `worsen`
  // raises it later.
  const distance = QUORL_DISTANCE_MS ? { ms: 0 } : undefined
  let failures: { lift(): void } | undefined

  return {
    distance,
    worsen({ faults }: ServiceNetwork): void {
      if (distance) distance.ms = Number(QUORL_DISTANCE_MS)
      if (!QUORL_FAILS_ONE_IN) return
      const place = { path: '*', oneIn: Number(QUORL_FAILS_ONE_IN) }
      failures = faults.on(place, { code: 'ERR_BUSY', status: 503 })
    },
    /** Then it is only long. */
    mend: (): void => failures?.lift(),
  }
}

/** Relay and store fail, lag and double, for a while each. */
export function createWeather({ faults, relays: [relay] }: ServiceNetwork) {
  const lasting: { lift(): unknown }[] = []

  const outages: ((chance: Chance, times: number) => { lift(): unknown })[] = [
    ({ upTo }, times) => faults.on({ deliver: true, times }, { delay: upTo(1000) }),
    ({ pick }, times) => faults.on({ deliver: true, times }, pick(['drop', 'double', 'behind'])),
    ({ pick }, times) => faults.on({ push: true, times }, pick(['cut', 'cut-after-applying'])),
    ({ upTo }, times) => faults.on({ push: true, times }, { delay: upTo(1000) }),
    ({ pick }, times) =>
      faults.on({ path: pick(PATHS), times }, pick(['cut', 'cut-after-applying'])),
    ({ pick, upTo }, times) => faults.on({ path: pick(PATHS), times }, { delay: upTo(1000) }),
    ({ pick }, times) => faults.on({ path: pick(PATHS), times }, { code: 'ERR_BUSY', status: 503 }),
    () => {
      // `change` does not wait for the stop, but `lift` does, so the relay is restarted only after
      // it has stopped.
      const stopped = relay.stop()
      return { lift: () => stopped.then(relay.restart) }
    },
    () => {
      relay.forgetSubscriptions()
      return { lift() {} }
    },
  ]

  async function clear(): Promise<void> {
    // `splice(0)` empties the list before the first wait, so a second `clear` cannot lift the same
    // outage again.
    for (const outage of lasting.splice(0)) await outage.lift()
  }

  return {
    clear,
    /** It clears up, or something else goes wrong as well. */
    async change(chance: Chance): Promise<void> {
      // With nothing lasting, a new outage is certain; otherwise the odds of clearing up are even.
      if (lasting.length > 0 && chance.upTo(2) === 0) return clear()
      // `upTo(5)` gives 0 to 4, so `times` is 1 to 5.
      lasting.push(chance.pick(outages)(chance, 1 + chance.upTo(5)))
    },
  }
}
