/*
 * Draws an image that its empty alt text hides from screen readers and that can't be dragged.
 */
import type { ComponentPropsWithRef } from 'react'

type PictureProps = Pick<ComponentPropsWithRef<'img'>, 'src' | 'width' | 'height' | 'className'>

/** A picture that only decorates: `<Picture {...shellAsset('logo')} />`. */
export const Picture = ({ src, width, height, className }: PictureProps) => (
  <img src={src} width={width} height={height} className={className} alt="" draggable={false} />
)
