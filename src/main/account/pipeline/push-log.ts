import type { HostPorts } from '@quorl/app-core/domains/message/chat/runtime'

/** The stage alone: what the engine and the timeline say of it may name people. */
export const pushLog: HostPorts['pushLog'] = (stage, level) => {
  if (level !== 'info') console.warn('[desktop-messages] pipeline_event', { stage })
}
