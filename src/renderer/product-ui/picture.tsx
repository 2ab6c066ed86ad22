import type { ComponentPropsWithRef } from 'react'

export type PictureProps = Pick<
  ComponentPropsWithRef<'img'>,
  'src' | 'width' | 'height' | 'className' | 'alt'
>

/** `<Picture {...shellAsset('logo')} />`. Without an `alt` it only decorates. */
export const Picture = ({ src, width, height, className, alt = '' }: PictureProps) => (
  <img src={src} width={width} height={height} className={className} alt={alt} draggable={false} />
)
