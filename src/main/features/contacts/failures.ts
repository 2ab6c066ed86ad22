import type { ErrorCode } from '../../../bridge/index.ts'
import { publicCode } from '../../ipc/index.ts'

/** What a channel's page is told of a failure, and the area of its console lines. */
export interface ChannelFailures {
  readonly area: string
  readonly codes: readonly ErrorCode[]
  readonly fallbackCode: ErrorCode
}

const SHARED: readonly ErrorCode[] = [
  'ERR_ARGUMENT',
  'ERR_CAPABILITY_UNAVAILABLE',
  'ERR_DESKTOP_STOPPED',
  'ERR_STALE_SESSION',
  'ERR_UNAUTHENTICATED',
]

/** What the page reacts to by leaving a person: they are not to be seen, or no longer. */
export const REVOKING: readonly ErrorCode[] = [
  'ERR_CONTACT_NOT_FOUND',
  'ERR_CONTACT_SELF',
  'ERR_FORBIDDEN',
  'ERR_STALE_SESSION',
]

export const LIST_FAILURES: ChannelFailures = {
  area: 'desktop-contacts',
  codes: SHARED,
  fallbackCode: 'ERR_CONTACTS_LOAD',
}

export const LOOKUP_FAILURES: ChannelFailures = {
  area: 'desktop-contact-lookup',
  codes: SHARED,
  fallbackCode: 'ERR_CONTACT_LOOKUP',
}

export const BANNER_FAILURES: ChannelFailures = {
  area: 'desktop-contact-banner',
  codes: [...SHARED, ...REVOKING],
  fallbackCode: 'ERR_CONTACT_BANNER_LOAD',
}

export const PROFILE_FAILURES: ChannelFailures = {
  area: 'desktop-contact-profile',
  codes: [...SHARED, ...REVOKING, 'ERR_GROUP_NOT_FOUND', 'ERR_BUSY'],
  fallbackCode: 'ERR_CONTACT_PROFILE_LOAD',
}

/** For failures that a flow tells the page itself. */
export const reportingCodeOf =
  ({ area, codes, fallbackCode }: ChannelFailures) =>
  (error: unknown, otherCode = fallbackCode): ErrorCode => {
    const code = publicCode(error, (own) => codes.includes(own), otherCode)
    console.warn(`[${area}] request_failed`, { code })
    return code
  }
