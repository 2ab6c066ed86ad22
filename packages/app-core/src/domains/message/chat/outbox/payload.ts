import { asRecord, parseJson } from '../../../../lib/index.ts'

/** What is stored of a text that is on its way. */
export interface OutboxPayload {
  msgId: string
  text: string
}

export const encodeOutboxPayload = ({ msgId, text }: OutboxPayload): string =>
  JSON.stringify({ msgId, text })

/** Null where the stored text is damaged. */
export function decodeOutboxPayload(raw: unknown): OutboxPayload | null {
  const { msgId, text } = asRecord(typeof raw === 'string' ? parseJson(raw) : undefined)
  return typeof msgId === 'string' && typeof text === 'string' ? { msgId, text } : null
}
