import type { DispatcherPorts } from '../receive/index.ts'
import type { PlaintextSenderPorts } from '../send/index.ts'
import type { DecodedCallSignal } from '../wire/index.ts'

type InboundCall = Parameters<DispatcherPorts['handleCall']>[0]
type MeetingAnswer = Parameters<DispatcherPorts['rememberAuthenticatedMeetingAnswer']>[0]

export interface InboundCallSignal extends DecodedCallSignal {
  readonly peerDid: string
  readonly fromSelf: boolean
}

/** How a signal came. */
export type CallContext = InboundCall['context']

export interface CallEvent extends CallContext {
  readonly signal: InboundCallSignal
}

/** What the engine does for the signalling client. */
export interface SignalingPorts {
  send(
    peerDid: string,
    plaintext: Uint8Array,
    messageType: number,
    meetingGroupId?: Uint8Array,
  ): Promise<number>
  warmInviteTargets(peerDid: string, options?: { readonly includeSelf?: boolean }): void
  onSignal(signal: InboundCallSignal, context?: CallContext): Promise<void>
}

/** What the engine uses of it. */
export interface SignalingClient {
  /** Forgets the calls that it has seen. */
  reset(): void
  accept(peerDid: string, meetingId: string, deviceId: Uint8Array, ts: number): Promise<number>
  handleInboundSettled: DispatcherPorts['handleCall']
}

/** Keeps the events of calls until somebody takes them. */
export interface CallEventIngress {
  bind(consumer: { accepts(event: CallEvent): boolean; consume(event: CallEvent): unknown }): void
  flush(): Promise<void>
  accept(
    event: CallEvent,
  ): Promise<'delivered' | 'buffered' | 'duplicate' | 'suppressed' | 'foreign'>
  activateAccount(did: string): Promise<void>
  deactivate(): void
}

/** The host's calls and meetings, whose signals travel as one-to-one messages. */
export interface CallPorts
  extends Pick<
      DispatcherPorts,
      'notePushedRefDecoded' | 'rememberAuthenticatedMeetingAnswer' | 'flushMeetingAnswers'
    >,
    Pick<PlaintextSenderPorts, 'hangupTrace' | 'inviteTrace'> {
  createSignalingModule(ports: SignalingPorts): SignalingClient
  readonly callEventIngress: CallEventIngress
  /** The meeting that a push notice has led to. */
  callRefLink(ref: string): string | null
  bindCallRefLinkAccount(did: string | null): void
  /** Both are empty while nobody is signed in. */
  bindMeetingAnswers(did: string, deviceId: string): void
  restoreMeetingAnswers(store: {
    get(key: string): Promise<unknown>
    set(key: string, rows: unknown): Promise<void>
  }): Promise<void>
  bindMeetingAnswerSender(send: (inviterDid: string, meetingId: string) => Promise<number>): void
  rememberMeetingAnswer(answer: MeetingAnswer): void
}
