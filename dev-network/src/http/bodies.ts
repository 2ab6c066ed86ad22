import { setTimeout as wait } from 'node:timers/promises'

/** What becomes of a body on its way. */
export type BodyChange = (body: AsyncIterable<Buffer>) => AsyncGenerator<Buffer>

/** The connection breaks after so many bytes. */
export const cutAfter = (bytes: number): BodyChange =>
  async function* (body) {
    let left = bytes
    for await (const chunk of body) {
      yield chunk.subarray(0, left)
      left -= chunk.length
      if (left <= 0) break
    }
    throw new Error('the line is cut')
  }

/** So many bytes at a time, with a pause after each of them. */
export const trickle = (bytes: number, pauseMs: number): BodyChange =>
  async function* (body) {
    for await (const chunk of body) {
      for (let at = 0; at < chunk.length; at += bytes) {
        yield chunk.subarray(at, at + bytes)
        await wait(pauseMs)
      }
    }
  }

export const changeByte = (at: number): BodyChange =>
  async function* (body) {
    let start = 0
    for await (const chunk of body) {
      const changed = Buffer.from(chunk)
      const place = at - start
      if (place >= 0 && place < chunk.length) changed[place] ^= 1
      start += chunk.length
      yield changed
    }
  }

/** It goes on after its end. */
export const lengthen = (bytes: number): BodyChange =>
  async function* (body) {
    yield* body
    yield Buffer.alloc(bytes)
  }
