import { C } from '@quorl/ui-shared/theme'
import { create } from 'qrcode'

/** Canvas pixels for each module of the code before it is scaled. */
const MODULE = 4

/**
 * A long value has so many modules that few whole pixels are left for each. Readers fail when some
 * modules come out wider than others, so the code is drawn large and evenly, then scaled smoothly.
 */
export function drawQr(
  canvas: HTMLCanvasElement,
  value: string,
  width: number,
  errorCorrectionLevel: 'M' | 'H',
): void {
  const { modules } = create(value, { errorCorrectionLevel })
  const side = modules.size * MODULE
  const even = new OffscreenCanvas(side, side)
  const source = even.getContext('2d')
  canvas.width = canvas.height = width
  const target = canvas.getContext('2d')
  if (!source || !target) throw new Error('ERR_QR_CANVAS')

  source.fillStyle = C.white
  source.fillRect(0, 0, side, side)
  source.fillStyle = C.ink
  modules.data.forEach((dark, index) => {
    if (!dark) return
    const row = Math.floor(index / modules.size)
    source.fillRect((index % modules.size) * MODULE, row * MODULE, MODULE, MODULE)
  })
  target.imageSmoothingQuality = 'high'
  target.drawImage(even, 0, 0, width, width)
}
