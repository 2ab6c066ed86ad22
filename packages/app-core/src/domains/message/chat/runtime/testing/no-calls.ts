import type { CallPorts } from '../call-ports.ts'

const nothing = () => {}
const done = async () => {}

/** For a host that takes no calls: their signals pass without a trace, and none can be answered. */
export const NO_CALLS: CallPorts = {
  createSignalingModule: () => ({
    reset: nothing,
    accept: () => Promise.reject(new Error('ERR_CAPABILITY_UNAVAILABLE')),
    handleInboundSettled: done,
  }),
  callEventIngress: {
    bind: nothing,
    flush: done,
    accept: async () => 'suppressed',
    activateAccount: done,
    deactivate: nothing,
  },
  notePushedRefDecoded: nothing,
  rememberAuthenticatedMeetingAnswer: nothing,
  flushMeetingAnswers: done,
  hangupTrace: () => undefined,
  inviteTrace: () => undefined,
  callRefLink: () => null,
  bindCallRefLinkAccount: nothing,
  bindMeetingAnswers: nothing,
  restoreMeetingAnswers: done,
  bindMeetingAnswerSender: nothing,
  rememberMeetingAnswer: nothing,
}
