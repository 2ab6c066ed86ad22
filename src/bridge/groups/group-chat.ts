/*
 * Checks the requests of the group chat channel, which takes the shared chat commands and adds
 * those for mentions and focus. A request is told apart by its op, and a group's focus command by
 * its action. What follows "open-mentions" has to name the lease as well as the handle.
 */
import { isChatTargetQuery, isScope, validCommand } from '../chat/index.ts'
import { isPageQuery, onHandle } from '../contract/handle-requests.ts'
import {
  type Checked,
  either,
  id,
  integer,
  listOf,
  oneOf,
  optional,
  parser,
  record,
  text,
  variants,
  where,
} from '../contract/rules.ts'

const isMention = record({ key: id, start: integer(0), end: integer(1) })

const isTextWithMentions = where(
  record({
    action: oneOf('set-group-text'),
    text: text(0, 500_000),
    mentions: listOf(isMention, 0, 500_000),
  }),
  ({ text, mentions }) =>
    mentions.length <= text.length &&
    mentions.every(({ start, end }) => start < end && end <= text.length),
)

const validGroupCommand = either(
  isTextWithMentions,
  variants('action', {
    'focus-message': { messageId: id, reason: oneOf('media') },
    'clear-focus': { focusId: id },
  }),
)

const isRequest = variants('op', {
  open: { scope: isScope, language: optional(text(0, 128)) },
  ...onHandle(either(validCommand, validGroupCommand)),
  targets: { handle: id, input: isChatTargetQuery },
  'open-mentions': { handle: id },
  'close-mentions': { handle: id, lease: id },
  candidates: {
    handle: id,
    lease: id,
    input: isPageQuery,
  },
  'from-author': { handle: id, lease: id, input: record({ senderKey: id }) },
})

export type GroupCommand = Checked<typeof validGroupCommand>
export const parseGroupChatRequest = parser(isRequest)
