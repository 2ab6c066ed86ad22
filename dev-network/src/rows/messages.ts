/*
 * Reads message logs out of the state: a page of a session's messages, or the reactions to one
 * message. Neither row writes.
 */
import type { Call, Row } from '../http/rows.ts'
import { bytesAt, hexAt, numberAt, recordAt } from '../lib/fields.ts'
import { createLog, type Log, reactionsTo, readPage } from '../store/message-log.ts'

const PAGE_SIZE = 50

/**
 * An address without a log is answered from a fresh one, which is not added to the state.
 */
const logAt = ({ state, body }: Call, path: string): Log =>
  state.logs.get(hexAt(body, path, 32)) ?? createLog()

export const messageRows: readonly Row[] = [
  {
    path: '/v1/messages',
    home: 'sessionId',
    answer(call) {
      const { body } = call
      const cursor = body.startToPullIndex ? recordAt(body, 'startToPullIndex') : undefined
      // A limit of 0 falls back to 50.
      return { ...readPage(logAt(call, 'sessionId'), cursor, numberAt(body, 'limit') || PAGE_SIZE) }
    },
  },
  {
    path: '/v1/reactions/list',
    home: 'addr',
    answer: (call) => ({
      reactions: reactionsTo(logAt(call, 'addr'), bytesAt(call.body, 'targetMsgId', 24)),
    }),
  },
]
