import type { Size, SystemName, WindowOptions } from '../../../shell/index.ts'

const DEFAULT_WINDOW_SIZE: Size = { width: 1280, height: 832 }
const MINIMUM_WINDOW_SIZE: Size = { width: 960, height: 600 }

/** How the system's window looks around the page, which draws a title bar. `bridge` is its script. */
export function windowOptions(bridge: string, platform: SystemName, workArea?: Size) {
  const { width, height } = DEFAULT_WINDOW_SIZE
  const { width: minWidth, height: minHeight } = MINIMUM_WINDOW_SIZE
  const isScaled = platform === 'win32' && workArea !== undefined
  const scale = isScaled ? Math.min(1, workArea.width / width, workArea.height / height) : 1
  return {
    bridge,
    width: Math.max(minWidth, Math.floor(width * scale)),
    height: Math.max(minHeight, Math.floor(height * scale)),
    minWidth,
    minHeight,
    frame: platform === 'darwin',
    systemButtons: platform === 'darwin' ? { x: 10, y: 10 } : undefined,
  } satisfies Partial<WindowOptions>
}
