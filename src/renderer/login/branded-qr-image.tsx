import { shellAsset } from '@quorl/ui-shared/assets'
import { useLayoutEffect, useRef } from 'react'
import { drawQr } from '../product-ui/index.ts'
import './branded-qr-image.css'

interface BrandedQrImageProps {
  /** What a reader of the code gets. */
  value: string
  label: string
  /** In its middle. */
  logo?: string
  size?: number
}

/** A code with a mark in its middle: the program's, unless somebody else's is given. */
export function BrandedQrImage({
  value,
  label,
  logo = shellAsset('logo').src,
  size = 248,
}: BrandedQrImageProps) {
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
      <img src={logo} alt="" draggable={false} />
    </div>
  )
}
