/** The longest time that a timer can wait. */
const TIMER_MAX_MS = 2 ** 31 - 1

interface Watch {
  holders: number
  /** While it is refreshed. */
  stop?: () => void
  muteTimer?: ReturnType<typeof setTimeout>
  muteDeadline?: number
}

export interface GroupWatchPorts {
  readonly isActive: boolean
  /** Keeps the group fresh until the answer is called. */
  startRefresh(groupId: string): () => void
  /** When a mute ends that keeps the account from writing, by the server's clock. */
  muteEnd(groupId: string): number | undefined
  serverTimeNow(): number
  /** A mute has ended, or refreshes have begun. */
  notify(): void
}

/** The groups that somebody looks at: they are kept fresh, and the end of a mute is not missed. */
export function createGroupWatches({ isActive, ...ports }: GroupWatchPorts) {
  const watches = new Map<string, Watch>()
  let isRefreshing = isActive

  function scheduleMuteEnd(groupId: string, watch: Watch): void {
    if (!isRefreshing) return
    const now = ports.serverTimeNow()
    const end = ports.muteEnd(groupId)
    const deadline = end !== undefined && end > now ? Date.now() + end - now : undefined
    if (deadline === watch.muteDeadline) return
    clearTimeout(watch.muteTimer)
    watch.muteDeadline = deadline
    if (deadline === undefined) return
    const wait = Math.max(1, Math.min(deadline - Date.now(), TIMER_MAX_MS))
    watch.muteTimer = setTimeout(() => {
      watch.muteDeadline = undefined
      scheduleMuteEnd(groupId, watch)
      ports.notify()
    }, wait)
  }

  function start(groupId: string, watch: Watch): void {
    scheduleMuteEnd(groupId, watch)
    const stopRefresh = ports.startRefresh(groupId)
    watch.stop = () => {
      clearTimeout(watch.muteTimer)
      watch.muteDeadline = undefined
      watch.stop = undefined
      stopRefresh()
    }
  }

  return {
    isWatched: (groupId: string): boolean => watches.has(groupId),

    /** Until the answer is called, which counts once. */
    watch(groupId: string): () => void {
      const watch = watches.get(groupId) ?? { holders: 0 }
      watch.holders++
      if (!watches.has(groupId)) {
        watches.set(groupId, watch)
        if (isRefreshing) start(groupId, watch)
      }
      let isHeld = true
      return () => {
        if (!isHeld) return
        isHeld = false
        watch.holders--
        if (watch.holders > 0 || watches.get(groupId) !== watch) return
        watch.stop?.()
        watches.delete(groupId)
      }
    },

    /** What is known of mutes has changed. */
    scheduleMuteExpiry(): void {
      for (const [groupId, watch] of watches) scheduleMuteEnd(groupId, watch)
    },

    setRefreshActive(next: boolean): void {
      if (isRefreshing === next) return
      isRefreshing = next
      for (const [groupId, watch] of watches) {
        if (next) start(groupId, watch)
        else watch.stop?.()
      }
      if (next && watches.size > 0) ports.notify()
    },

    close(): void {
      for (const { stop } of watches.values()) stop?.()
      watches.clear()
      isRefreshing = false
    },
  }
}
