import { type ConversationPreference, type SyncedPreference, syncedPartOf } from './preference.ts'

/** As the store keeps it: 0 for a time that is not set. */
export interface RemotePreference extends SyncedPreference {
  readonly sessionId: string
  readonly pinnedAt: number
  readonly muteUntil: number
}

export type MergeOutcome =
  | { readonly action: 'skip'; readonly reason: 'local-newer' | 'same-version' }
  | { readonly action: 'apply'; readonly pref: ConversationPreference }

/** The later version counts. What was read stays read, and what is the device's own stays here. */
export function mergeRemote(
  local: ConversationPreference | undefined,
  remote: RemotePreference,
  fallback: ConversationPreference,
): MergeOutcome {
  if (local && local.version > remote.version) return { action: 'skip', reason: 'local-newer' }
  if (local && local.version === remote.version) return { action: 'skip', reason: 'same-version' }
  const base = local ?? fallback
  return {
    action: 'apply',
    pref: {
      ...base,
      ...syncedPartOf(remote),
      pinnedAt: remote.pinnedAt || undefined,
      muteUntil: remote.muteUntil || undefined,
      readWatermark: Math.max(base.readWatermark, remote.readWatermark),
    },
  }
}

export interface LegacyMute {
  readonly sessionId: string | null
  readonly muted: boolean
}

/** Which of the mutes of earlier builds have to be carried over. */
export function planMuteMigration(
  legacy: readonly LegacyMute[],
  isMutedAlready: (sessionId: string) => boolean,
): { toMute: string[]; alreadyMuted: number } {
  const muted = new Set(legacy.flatMap((mute) => (mute.muted && mute.sessionId) || []))
  const toMute = [...muted].filter((sessionId) => !isMutedAlready(sessionId))
  return { toMute, alreadyMuted: muted.size - toMute.length }
}
