import { expect, it } from 'vitest'
import { nextStep, type StoreKnowledge } from './store-knowledge.ts'

const NOW = 1_000_000

/** An answer that came so long ago. */
const answered = (ago: number, tookMs = 50) => ({ at: NOW - ago, tookMs, news: 0 })

it.each<[string, Partial<StoreKnowledge>, waitedMs: number, step: string]>([
  ['a first text', {}, 0, 'ask'],
  ['a first text whose question has just failed', { endedAt: NOW - 499 }, 10, 'wait'],
  ['a first text whose question has failed', { endedAt: NOW - 500 }, 510, 'ask'],
  ['a first text that waits for an answer', {}, 9_999, 'ask'],
  ['a first text that has waited long enough', {}, 10_000, 'go on'],

  ['one right after an answer', { answer: answered(2_999) }, 0, 'go on'],
  ['one later', { answer: answered(3_000) }, 0, 'ask'],
  ['one after the clock was set back', { answer: answered(-3_600_000) }, 0, 'ask'],
  ['one after somebody has come', { answer: { ...answered(10), news: -1 } }, 0, 'ask'],

  ['one whose store is late', { answer: answered(5_000) }, 999, 'ask'],
  ['one whose store is silent after an answer', { answer: answered(5_000) }, 1_000, 'go on'],
  ['one whose store is slow', { answer: answered(9_000, 4_000) }, 4_499, 'ask'],
  ['one whose store was silent', { isSilent: true }, 999, 'ask'],
  ['one whose store is still silent', { isSilent: true }, 1_000, 'go on'],

  ['one without the new key', { answer: answered(9), endedAt: NOW - 9, gap: '2-3' }, 9, 'wait'],
  ['one that looks again', { answer: answered(500), endedAt: NOW - 500, gap: '2-3' }, 900, 'ask'],
  ['one without hope', { answer: answered(500), gap: '2-3' }, 10_000, 'go on'],
  ['one after that', { answer: answered(9), gap: '2-3', givenUp: '2-3' }, 0, 'go on'],
  ['one after another change', { answer: answered(500), gap: '2-5', givenUp: '2-3' }, 0, 'ask'],
])('decides for %s', (_, known, waitedMs, step) => {
  const text = { news: 0, waitedMs }
  expect(nextStep({ news: 0, isSilent: false, ...known }, text, NOW)).toBe(step)
})
