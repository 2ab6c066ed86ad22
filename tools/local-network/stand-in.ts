import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import sharp from 'sharp'
import { captureScreen, type Screenshot } from '../../dev-network/src/phone/screen.ts'
import type { Launcher } from '../desktop/launch.ts'
import { eventsFileIn, type NetworkEvent } from './local-network.ts'

/** In the window as it opens. */
const GET_STARTED = { x: 640, y: 672 }
const REFRESH_CODE = { x: 640, y: 387 }
const FIRST_CONVERSATION = { x: 220, y: 130 }
const COMPOSER = { x: 800, y: 766 }

const LOOK_MS = 1_000
/** Until the page has the chats of an account that is signed in, also on a busy machine. */
const RETURN_MS = 5_000
/** How long it waits for the first contact. */
const PATIENCE_MS = 60_000
/** How long an answer may take before the text counts as one that the chat has never got. */
const ANSWER_MS = 10_000

export type Outcome = 'answered' | 'not answered' | 'not greeted' | 'returned'

/**
 * Does with mouse and keyboard what a newcomer would, on a display that nobody sees: keeps a sign-in
 * code on the screen until somebody has come in, and writes to the first contact of the network in
 * `dir` once she has greeted. Where she does not, or somebody `isSignedIn` already, there may be chats
 * of their own, and it touches nothing. Answers what has come of it, with a picture.
 */
export async function standIn(
  launcher: Launcher,
  dir: string,
  { isSignedIn = false, patienceMs = PATIENCE_MS } = {},
) {
  const hands = (...args: string[]) => once(launcher.run('xdotool', { args }), 'exit')
  function click({ x, y }: typeof GET_STARTED): Promise<unknown> {
    const place = [x, y].map((length) => `${Math.round(length * launcher.scale)}`)
    return hands('getactivewindow', 'mousemove', '--window', '%1', ...place, 'click', '1')
  }

  // Where these buttons are, none of the other pages on the way has anything to press.
  async function askForCode(): Promise<void> {
    await click(GET_STARTED)
    await click(REFRESH_CODE)
  }

  async function write(): Promise<void> {
    await click(FIRST_CONVERSATION)
    await wait(LOOK_MS)
    await click(COMPOSER)
    await hands('type', 'Hello, Ada!\n')
    await repeatUntil('answered', () => {}, ANSWER_MS)
  }

  /** Like a person, it tries again when nothing comes of it: the page may not be there yet. */
  async function repeatUntil(event: NetworkEvent, act: () => unknown, limitMs = patienceMs) {
    const end = performance.now() + limitMs
    while (performance.now() < end) {
      await act()
      await wait(LOOK_MS)
      if (readFileSync(eventsFileIn(dir), 'utf8').includes(event)) return true
    }
    return false
  }

  async function lead(): Promise<Outcome> {
    if (isSignedIn) return wait(RETURN_MS, 'returned')
    writeFileSync(eventsFileIn(dir), '')
    await repeatUntil('signed-in', askForCode, Number.POSITIVE_INFINITY)
    if (!(await repeatUntil('greeted', () => {}))) return 'not greeted'
    if (!(await repeatUntil('answered', write))) return 'not answered'
    return wait(LOOK_MS, 'answered') // it has arrived, and is yet to be drawn
  }

  /** Where there is nothing yet, the window is late, and its chats are later. */
  async function look(): Promise<Screenshot> {
    const end = performance.now() + patienceMs
    for (;;) {
      const screen = await captureScreen(launcher.env.DISPLAY ?? '')
      if (screen.rgb.some((byte) => byte > 0) || performance.now() > end) return screen
      await wait(RETURN_MS)
    }
  }

  const outcome = await lead()
  const { width, height, rgb } = await look()
  const picture = await sharp(rgb, { raw: { width, height, channels: 3 } })
    .png()
    .toBuffer()
  return { outcome, picture }
}
