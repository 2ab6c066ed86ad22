const REFRESH_MS = 20_000

export interface GroupListPorts {
  /** Whether the account's groups are known, and somebody can see them. */
  canRefresh(): boolean
  /** Of the privacy groups that no open chat keeps fresh. */
  otherPrivacyGroups(): readonly string[]
  countMembers(groupId: string): Promise<unknown>
  /** Looks in which privacy groups the account still is. */
  checkMemberships(): Promise<unknown>
  /** Nobody tells the members of a privacy group that it has another name. */
  refreshPrivacyGroup(groupId: string): Promise<unknown>
  /** As long as the connection holds, nothing else goes on asking for the keys that they lack. */
  recoverGroups(): Promise<unknown>
  /** Groups of which nobody could tell whether the account is in them. */
  retryPendingIndex(): Promise<unknown>
  /** Nobody waits for it, but the end of the account. */
  inBackground(work: Promise<unknown>): void
  /** Not even the end of the account waits for it. */
  readInBackground(work: Promise<unknown>): void
}

/** Keeps the groups of a list fresh that nobody has opened, as long as a list is watched. */
export function createGroupList(ports: GroupListPorts) {
  const { inBackground, readInBackground } = ports
  let watchers = 0
  let timer: ReturnType<typeof setInterval> | undefined
  let checking: Promise<void> | undefined

  async function checkOtherGroups(): Promise<void> {
    for (const groupId of ports.otherPrivacyGroups()) {
      if (!timer) return
      await ports.refreshPrivacyGroup(groupId).catch(() => {}) // noted with the group
    }
  }

  function check(isFirst: boolean): void {
    const work = isFirst ? ports.checkMemberships() : checkOtherGroups()
    const done = work
      .then(() => {})
      .finally(() => {
        checking = undefined
      })
    checking = done
    readInBackground(done)
  }

  function refreshList(isFirst = false): void {
    for (const groupId of ports.otherPrivacyGroups()) readInBackground(ports.countMembers(groupId))
    if (!checking) check(isFirst)
    inBackground(ports.recoverGroups())
    inBackground(ports.retryPendingIndex())
  }

  /** What decides whether the groups are refreshed has changed. */
  function syncListTimer(): void {
    const isWanted = watchers > 0 && ports.canRefresh()
    if (isWanted === (timer !== undefined)) return
    clearInterval(timer)
    timer = isWanted ? setInterval(refreshList, REFRESH_MS) : undefined
    if (isWanted) refreshList(true)
  }

  return {
    syncListTimer,

    /** Until the answer is called. */
    watchGroupList(): () => void {
      watchers++
      syncListTimer()
      let isHeld = true
      return () => {
        if (!isHeld) return
        isHeld = false
        watchers--
        syncListTimer()
      }
    },
  }
}
