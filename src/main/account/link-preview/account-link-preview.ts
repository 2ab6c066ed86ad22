/*
 * Fetches a linked page, reads its title, description and picture address, and builds the preview
 * that goes with the message. A picture is fetched too, encrypted and uploaded, and the preview
 * carries only the reference to it. Failures are contained in two steps: a failed picture costs
 * the picture alone, any other failure makes the preview null.
 */
import type { MediaFrameRef } from '@quorl/app-core/domains/message'
import type { LinkPreview } from '@quorl/app-core/domains/message/chat/wire'
import { sealForFrame } from '@quorl/app-core/domains/message/media'
import { createMediaGateway, mediaKey } from '@quorl/app-core/gateways'
import type { AttachmentMedia } from '../attachments/index.ts'
import type { PartPorts } from '../pipeline/index.ts'
import { isPreviewWorthSending, ogImageUrl, pageText, parseOgTags } from './page-head.ts'
import { createPublicWeb, type WebPorts } from './public-web.ts'

const FETCH_TIMEOUT_MS = 5000

/** The text of such an error names the page. */
const codeOf = (error: unknown): unknown => Object(error).code ?? Object(error).name

/** Looks at the pages that the user's messages link to. Who gets the messages never does. */
export function createDesktopLinkPreview(
  { services, work }: PartPorts,
  { uploadCiphertext }: Pick<AttachmentMedia, 'uploadCiphertext'>,
  web: WebPorts,
) {
  const { presignMedia } = createMediaGateway({ ...services.services.json, ...services.device })
  const { fetchPublicPreview } = createPublicWeb(web)

  // Called anew for each fetch, so page and picture have 5 seconds each, up to 10 together.
  // Sealing and uploading do not count towards them.
  const inTime = (signal: AbortSignal): AbortSignal =>
    AbortSignal.any([signal, AbortSignal.timeout(FETCH_TIMEOUT_MS)])

  async function storeImage(
    address: string,
    signal: AbortSignal,
  ): Promise<MediaFrameRef | undefined> {
    try {
      const bytes = await fetchPublicPreview(address, 'image', inTime(signal))
      if (!bytes) return
      const { ciphertext, ref } = sealForFrame(bytes)
      // This is the account's signal without the time limit: once the account is being left,
      // nothing more is uploaded.
      signal.throwIfAborted()
      await uploadCiphertext(await presignMedia(mediaKey(ref.sha256), 'put'), ciphertext)
      return ref
    } catch (error) {
      // Ends with undefined, and `previewOf` goes on with the text alone.
      console.warn('[link] 缩略图处理失败:', codeOf(error))
    }
  }

  async function previewOf(url: string, signal: AbortSignal): Promise<LinkPreview | null> {
    const page = await fetchPublicPreview(url, 'page', inTime(signal))
    if (!page) return null
    const html = pageText(page)
    const address = ogImageUrl(html, url)
    const image = address ? await storeImage(address, signal) : undefined
    const preview = { ...parseOgTags(html, url), ...(image && { image }) }
    // Checked again at the end because `storeImage` swallows an abort, which would otherwise pass
    // for a page without a picture.
    return !signal.aborted && isPreviewWorthSending(preview) ? preview : null
  }

  return {
    timeline: {
      /** Never fails. Whoever leaves the account does not wait for it. */
      async fetchLinkPreview(url: string): Promise<LinkPreview | null> {
        try {
          // The `await` is needed: without it a rejection would get past this `catch`.
          return await previewOf(url, work.signal())
        } catch (error) {
          console.warn('[link] 抓预览失败:', codeOf(error))
          return null
        }
      },
    },
  }
}
