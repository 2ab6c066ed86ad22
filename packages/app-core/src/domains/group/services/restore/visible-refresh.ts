import { messageOf } from '../../../../lib/index.ts'
import type { AnnouncementState, GroupsStore } from '../../records/index.ts'

export interface VisibleRefreshPorts extends Pick<GroupsStore, 'isMyGroupsReady'> {
  hasGroup(groupId: string): boolean
  refreshNormal(groupId: string, did?: string): Promise<unknown>
  refreshPrivacy(groupId: string, did?: string): Promise<unknown>
  hydrateSeen: AnnouncementState['hydrateAnnouncementSeen']
  /** Calls again and again, until what it gives is called. */
  every(tick: () => void, interval: number): () => void
}

/** Keeps a group fresh while a screen shows it. Gives what ends that. */
export function startVisibleGroupRefresh(
  ports: VisibleRefreshPorts,
  groupId: string,
  privacy: boolean,
  interval: number,
  did?: string,
): () => void {
  const warn = (error: unknown) => console.warn('[group-refresh] refresh failed:', messageOf(error))
  let isStopped = false

  function tick(): void {
    if (isStopped || (ports.isMyGroupsReady() && !ports.hasGroup(groupId))) return
    const refresh = privacy ? ports.refreshPrivacy : ports.refreshNormal
    refresh(groupId, did || undefined).catch(warn)
  }

  if (did) ports.hydrateSeen(did, groupId).catch(warn)
  tick()
  const stop = ports.every(tick, interval)
  return () => {
    isStopped = true
    stop()
  }
}
