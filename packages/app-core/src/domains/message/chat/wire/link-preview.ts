import { b64ToBytes, bytesToB64 } from '../../../../lib/index.ts'
import type { EnvelopePreview } from './message-envelope.ts'

/** What a conversation shows of a page that a message links to. */
export interface LinkPreview {
  readonly url: string
  readonly title?: string
  readonly desc?: string
  readonly siteName?: string
  /** Sealed like any picture; key and nonce are base64. */
  readonly image?: {
    readonly ck: string
    readonly nonce: string
    readonly sha256: string
    readonly size: number
  }
  readonly w?: number
  readonly h?: number
}

/** What is empty is left out when the envelope is written. */
export const toEnvPreview = ({ image, ...preview }: LinkPreview): EnvelopePreview => ({
  ...preview,
  ...(image && {
    image: { ...image, ck: b64ToBytes(image.ck), nonce: b64ToBytes(image.nonce) },
  }),
})

export function fromEnvPreview(preview: EnvelopePreview | undefined): LinkPreview | undefined {
  if (!preview?.url) return
  const { image, ...rest } = preview
  return {
    ...rest,
    ...(image?.sha256 && {
      image: { ...image, ck: bytesToB64(image.ck), nonce: bytesToB64(image.nonce) },
    }),
  }
}
