import { shellAsset } from '@quorl/ui-shared/assets'
import { useLayoutEffect, useRef } from 'react'
import { drawQr } from '../product-ui/index.ts'
import './branded-qr-image.css'

interface BrandedQrImageProps {
  /** What a reader of the code gets. */
  value: string
  label: string
  size?: number
}

/** A code with the program's mark in its middle. */
export function BrandedQrImage({ value, label, size = 248 }: BrandedQrImageProps) {
  const canvas = useRef<HTMLCanvasElement>(null)

  useLayoutEffect(() => {
    if (!canvas.current) return
    try {
      drawQr(canvas.current, value, Math.round(size * devicePixelRatio), 'H')
    } catch (error) {
      console.warn('[desktop-ui] qr_render_failed', { message: String(error) })
    }
  }, [value, size])

  return (
    <div className="branded-qr" style={{ inlineSize: size }}>
      <canvas ref={canvas} role="img" aria-label={label} />
      <img src={shellAsset('logo').src} alt="" draggable={false} />
    </div>
  )
}
