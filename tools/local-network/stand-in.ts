import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import sharp from 'sharp'
import { captureScreen } from '../../dev-network/src/phone/screen.ts'
import type { Launcher } from '../desktop/launch.ts'
import { arrivalFileIn } from './local-network.ts'
import type { ContactEvent } from './resident.ts'

/** In the window as it opens. */
const GET_STARTED = { x: 640, y: 672 }
const REFRESH_CODE = { x: 640, y: 387 }
const FIRST_CONVERSATION = { x: 220, y: 130 }
const COMPOSER = { x: 800, y: 766 }

const LOOK_MS = 1_000

/**
 * Does with mouse and keyboard what a newcomer would, on a display that nobody sees: keeps a sign-in
 * code on the screen until the first contact of the network in `dir` has greeted, and then writes
 * to her. Answers a picture of the chat.
 */
export async function standIn(launcher: Launcher, dir: string, { isSignedIn = false } = {}) {
  const hands = (...args: string[]) => once(launcher.run('xdotool', { args }), 'exit')
  function click({ x, y }: typeof GET_STARTED): Promise<unknown> {
    const place = [x, y].map((length) => `${Math.round(length * launcher.scale)}`)
    return hands('getactivewindow', 'mousemove', '--window', '%1', ...place, 'click', '1')
  }

  /** Like a person, it tries again when nothing comes of it: the page may not be there yet. */
  async function repeatUntil(event: ContactEvent, act: () => Promise<void>): Promise<void> {
    writeFileSync(arrivalFileIn(dir), '')
    do {
      await act()
      await wait(LOOK_MS)
    } while (readFileSync(arrivalFileIn(dir), 'utf8') !== event)
  }

  if (!isSignedIn) {
    // Where these buttons are, none of the other pages on the way has anything to press.
    await repeatUntil('greeted', async () => {
      await click(GET_STARTED)
      await click(REFRESH_CODE)
    })
  }
  await repeatUntil('answered', async () => {
    await click(FIRST_CONVERSATION)
    await wait(LOOK_MS)
    await click(COMPOSER)
    await hands('type', 'Hello, Ada!\n')
    await wait(LOOK_MS)
  })
  await wait(LOOK_MS) // it has arrived, and is yet to be drawn

  const { width, height, rgb } = await captureScreen(launcher.env.DISPLAY ?? '')
  return sharp(rgb, { raw: { width, height, channels: 3 } })
    .png()
    .toBuffer()
}
