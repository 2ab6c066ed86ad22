// The desktop's panel, as a program: see `panel.ts`.
import { createInterface } from 'node:readline'
import { sessionBus } from '../../src/shell/linux/bus.ts'
import { playPanel } from '../../src/shell/testing/panel.ts'

const panel = await playPanel(await sessionBus())
console.log('ready')
const icon = await panel.icon
for await (const line of createInterface(process.stdin)) {
  const done = line === 'click' ? icon.click() : icon.choose(Number(line))
  done.catch(() => {}) // a program that quits may not answer any more
}
