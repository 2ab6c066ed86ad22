import type { DesktopSession } from './records.ts'
import { either, id, integer, matching, nothing, plainText, type Rule, record } from './rules.ts'

const did = matching(/^did:vq:[A-Za-z0-9:_-]{1,240}$/)
const account = (rule: Rule<string | null>, generation: Rule<number>): Rule<DesktopSession> =>
  record({ account: rule, generation })

/** Forms of a session. Whether it is the current one is for the server to say. */
export const isChatSession = account(id, integer())
export const isFormSession = account(either(nothing, id), integer())
export const fileSession = account(plainText(1, 512), integer(0))
export const accountSession = account(did, integer(0))
export const anySession = account(either(nothing, did), integer(0))
