import { once } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import sharp from 'sharp'
import { captureScreen, codeOnScreen } from '../../dev-network/src/phone/screen.ts'
import type { Launcher } from '../desktop/launch.ts'
import type { LocalNetwork } from './local-network.ts'

/** In the window as it opens. */
const GET_STARTED = { x: 640, y: 700 }
const FIRST_CONVERSATION = { x: 220, y: 130 }
const COMPOSER = { x: 800, y: 766 }

const LOOK_MS = 1_000

/**
 * Does with mouse and keyboard what a newcomer would, on a display that nobody sees: asks for the
 * sign-in code, and writes back once the first contact has greeted. Answers a picture of the chat.
 */
export async function standIn(launcher: Launcher, { contact }: LocalNetwork): Promise<Buffer> {
  const display = launcher.env.DISPLAY ?? ''
  const hands = (...args: string[]) => once(launcher.run('xdotool', { args }), 'exit')
  const click = ({ x, y }: typeof GET_STARTED) =>
    hands('getactivewindow', 'mousemove', '--window', '%1', `${x}`, `${y}`, 'click', '1')

  /** Like a person, it tries again when nothing comes of it: the page may not be there yet. */
  async function repeat(act: () => Promise<unknown>, until: Promise<unknown>): Promise<void> {
    const isDone = until.then(() => true)
    do await act()
    while (!(await Promise.race([isDone, wait(LOOK_MS, false, { ref: false })])))
  }

  const [greeted, answered] = [once(contact, 'greeted'), once(contact, 'answered')]
  await repeat(async () => (await codeOnScreen(display)) ?? click(GET_STARTED), greeted)
  await repeat(async () => {
    await click(FIRST_CONVERSATION)
    await wait(LOOK_MS)
    await click(COMPOSER)
    await hands('type', 'Hello, Ada!\n')
    await wait(LOOK_MS)
  }, answered)

  const { width, height, rgb } = await captureScreen(display)
  return sharp(rgb, { raw: { width, height, channels: 3 } })
    .png()
    .toBuffer()
}
