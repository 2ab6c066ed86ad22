import type { LinkPreviewView } from '../../bridge/chat/index.ts'

export interface MessageLink {
  /** The text is nothing but this address. */
  readonly standalone?: string
  readonly preview?: LinkPreviewView & { readonly host: string }
}

const WEB_ADDRESS = /^https?:\/\/\S+$/i

/** What of a text can be opened. The main process has compared the preview with the text. */
export function projectMessageLink(text: string, preview?: LinkPreviewView): MessageLink {
  const address = text.trim()
  const standalone = WEB_ADDRESS.test(address) ? URL.parse(address)?.href : undefined
  const host = preview && URL.parse(preview.url)?.host.replace(/^www\./, '')
  return { standalone, preview: preview && host ? { ...preview, host } : undefined }
}
