import { messageOf } from '../../../../lib/index.ts'

/** Nobody can tell now whether there is a session: try later, and never start one in its place. */
export class SessionStoreUnavailable extends Error {
  override readonly name = 'SessionStoreUnavailable'

  constructor(cause: unknown) {
    super(`session store unavailable: ${messageOf(cause)}`, { cause })
  }
}
