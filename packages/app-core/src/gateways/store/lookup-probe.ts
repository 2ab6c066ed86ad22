/*
 * Logs the timing of swarm lookups. The outer function holds a start time and two counters that
 * all its lookups share; each lookup gets a watch with times of its own, which the transport feeds
 * with events. A lookup counts as in flight from the making of its watch until `ended`, so that
 * event must come after failures too.
 */
import { messageOf } from '../../lib/index.ts'
import type { CallWatch } from './call-watch.ts'

const SLOW_MS = 1_000

const pad = (value: number, digits = 2) => String(value).padStart(digits, '0')

function localTime(ms: number): string {
  const date = new Date(ms)
  const parts = [date.getHours(), date.getMinutes(), date.getSeconds()].map((part) => pad(part))
  return `${parts.join(':')}.${pad(date.getMilliseconds(), 3)}`
}

/** Prints how long each swarm lookup waited and took: it stands before every first store call. */
export function createLookupProbe() {
  const startedAt = Date.now()
  let issued = 0
  let inFlight = 0

  return (baseUrl: string): CallWatch => {
    // Drops scheme, port and path: `node1:8080/x` gives `node1`.
    const host = /^(?:https?:\/\/)?([^/:]*)/.exec(baseUrl)?.[1]
    const name = `swarm-lookup #${++issued} host=${host}`
    const calledAt = Date.now()
    let sentAt = calledAt
    let sent = ''
    let concurrent = 0
    inFlight++

    return (event) => {
      const now = Date.now()
      const sinceStart = `距启动${now - startedAt}ms`
      if (event.step === 'sent') {
        sentAt = now
        sent = `第${event.attempt}次`
        concurrent = inFlight
      } else if (event.step === 'answered') {
        // Measured from the call, not the last attempt. A break after 900 ms, a pause of 200 and
        // an answer after 50 make 1150, which is slow, though the line shows 50 for the attempt
        // and 1100 of waiting.
        const slow = now - calledAt > SLOW_MS ? '慢 ' : ''
        console.warn(
          `[netprobe] ${slow}${name} ${sent} 并发${concurrent} 发起${localTime(sentAt)}`,
          `到手${now - sentAt}ms 排队${sentAt - calledAt}ms ${sinceStart}`,
        )
      } else if (event.step === 'failed') {
        console.warn(
          `[netprobe] 失败 ${name} ${sent} 发起${localTime(sentAt)}`,
          `${now - sentAt}ms ${sinceStart} err=${messageOf(event.error)}`,
        )
      } else if (event.step === 'ended') {
        inFlight--
      }
    }
  }
}
