import {
  DEFAULT_PRIVACY_PREFS,
  type PrivacyGateway,
  type PrivacyPrefs,
} from '../../../gateways/index.ts'
import {
  createListeners,
  createSerialQueue,
  isStaleVersion,
  messageOf,
} from '../../../lib/index.ts'

type Change = Partial<Omit<PrivacyPrefs, 'version'>>

const withChange = (prefs: PrivacyPrefs, change: Change): PrivacyPrefs => ({
  ...prefs,
  ...change,
  version: prefs.version + 1,
})

export type PrivacyPreferences = ReturnType<typeof createPrivacyPreferences>

/** Who may reach and see the signed-in account. A change shows at once, and goes if it is refused. */
export function createPrivacyPreferences({ getPrivacyPrefs, putPrivacyPrefs }: PrivacyGateway) {
  const inTurn = createSerialQueue()
  const listeners = createListeners<[]>((error) =>
    console.warn('[privacy-prefs] listener failed:', messageOf(error)),
  )
  let account = ''
  let stored = DEFAULT_PRIVACY_PREFS
  /** On their way to the store, the oldest first. */
  let changes: readonly Change[] = []
  let shown = stored
  let isLoaded = false
  let isLoading = false

  function show(): void {
    shown = changes.reduce(withChange, stored)
    listeners.emit()
  }

  async function load(): Promise<void> {
    const { prefs, found } = await getPrivacyPrefs()
    stored = prefs
    isLoaded = true
    show()
    if (found) return
    // Until they are written, the stores and relays let in the account's contacts only.
    await putPrivacyPrefs(prefs).catch((error) =>
      console.warn('[privacy-prefs] 首登补写默认失败(下次重试):', messageOf(error)),
    )
  }

  async function write(change: Change): Promise<PrivacyPrefs> {
    const put = async (before: PrivacyPrefs) => {
      const next = withChange(before, change)
      return { ...next, ...(await putPrivacyPrefs(next)) }
    }
    try {
      return await put(stored)
    } catch (error) {
      if (!isStaleVersion(error)) throw error
      return put((await getPrivacyPrefs()).prefs)
    }
  }

  return {
    privacyPrefsLoaded: () => isLoaded,
    privacyPrefsLoadedFor: (did: string) => isLoaded && account === did,
    getPrivacyPrefsSnapshot: () => shown,
    subscribePrivacyPrefs: listeners.add,

    /** Does nothing while a load is running. */
    async hydratePrivacyPrefs(did: string): Promise<void> {
      if (isLoading || (isLoaded && account === did)) return
      isLoading = true
      if (account !== did) {
        account = did
        stored = DEFAULT_PRIVACY_PREFS
        changes = []
        isLoaded = false
        show()
      }
      try {
        await inTurn(load)
      } catch (error) {
        console.warn('[privacy-prefs] 拉取失败(暂用默认):', messageOf(error))
      } finally {
        isLoading = false
      }
    },

    /**
     * For what another device may have changed. False when the store did not answer. Then, and where it
     * has no record, the known ones hold.
     */
    refreshPrivacyPrefs: (): Promise<boolean> =>
      inTurn(async () => {
        const did = account
        try {
          const { prefs, found } = await getPrivacyPrefs()
          if (!found || !isLoaded || account !== did) return true
          stored = prefs
          show()
          return true
        } catch (error) {
          console.warn('[privacy-prefs] 拉取失败(沿用已知设置):', messageOf(error))
          return false
        }
      }),

    /** False when the store did not take the change. */
    updatePrivacyPrefs(patch: Change): Promise<boolean> {
      const change = { ...patch }
      changes = [...changes, change]
      show()
      return inTurn(async () => {
        const isCurrent = () => changes.includes(change) // until another account's turn
        if (!isCurrent()) return false
        let isTaken = false
        try {
          const next = await write(change)
          if (isCurrent()) stored = next
          isTaken = true
        } catch (error) {
          console.warn('[privacy-prefs] 写入失败(回滚):', messageOf(error))
        }
        changes = changes.filter((other) => other !== change)
        show()
        return isTaken
      })
    },
  }
}
