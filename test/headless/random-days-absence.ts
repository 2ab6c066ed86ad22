import { type ServiceNetwork, trickle } from '@quorl/dev-network'
import { expect, vi } from 'vitest'
import { skipTime } from './chats.ts'
import { chatOf, type Model } from './random-days-model.ts'
import type { Installation } from './random-days-people.ts'
import { chatWith } from './random-days-scene.ts'

/** Longer than stores keep messages. */
const WEEKS_MS = 15 * 24 * 3_600_000
const MANY = 1050
const PATIENCE = { timeout: 150_000, interval: 50 }

/** So many texts, to one after the other. */
async function writeTo(
  readers: readonly Installation[],
  count: number,
  writer: Installation,
  model: Model,
): Promise<void> {
  const desk = writer.desk()
  for (let i = 0; desk && i < count; i++) {
    const { did } = readers[i % readers.length]
    const chat = chatWith(desk, did)
    const text = model.write(writer, chatOf(writer.did, { did }))
    if (chat) desk.data().actions.sendText(chat.id, text)
  }
  const rows = () => desk?.core().messages.snapshot() ?? []
  const waiting = () =>
    rows().flatMap(({ messages }) => messages.filter(({ status }) => status === 'sending'))
  await vi.waitFor(() => expect(waiting()).toEqual([]), PATIENCE)
}

/** Thousands of texts are written meanwhile. The stores have only the later half when they are back. */
export async function areAwayForWeeks(
  away: readonly Installation[],
  writer: Installation,
  model: Model,
): Promise<void> {
  const readers = away.filter(({ did }) => did !== writer.did)
  await Promise.all(away.map(({ leave }) => leave()))
  await writeTo(readers, MANY, writer, model)
  skipTime(WEEKS_MS)
  model.noteMissed(away, true)
  await writeTo(readers, MANY, writer, model)
  model.noteMissed(away, false)
  await Promise.all(away.map(({ comeBack }) => comeBack()))
}

/** What was written meanwhile takes longer to come than a request may last. */
export async function comesBackOnSlowLine(
  reader: Installation,
  writer: Installation,
  model: Model,
  { faults }: ServiceNetwork,
): Promise<void> {
  await reader.leave()
  faults.on({ path: '/v1/messages', account: reader.did }, { bytes: trickle(300, 100) })
  await writeTo([reader], 60, writer, model)
  await reader.comeBack()
}
