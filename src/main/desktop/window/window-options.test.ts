import { expect, it } from 'vitest'
import { windowOptions } from './window-options.ts'

it.each([
  ['linux', { width: 1366, height: 728 }, { width: 1280, height: 832, frame: false }],
  ['win32', undefined, { width: 1280, height: 832, frame: false }],
  ['win32', { width: 1920, height: 1040 }, { width: 1280, height: 832 }],
  ['win32', { width: 1366, height: 728 }, { width: 1120, height: 728 }],
  ['win32', { width: 1024, height: 600 }, { width: 960, height: 600 }],
  [
    'darwin',
    { width: 1024, height: 600 },
    { width: 1280, height: 832, frame: true, systemButtons: { x: 10, y: 10 } },
  ],
] as const)('opens the window on %s with room for %j', (platform, workArea, expected) => {
  const options = windowOptions('/program/bridge.js', platform, workArea)
  expect(options).toMatchObject({ minWidth: 960, minHeight: 600, ...expected })
})
