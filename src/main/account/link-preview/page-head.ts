import type { LinkPreview } from '@quorl/app-core/domains/message/chat/wire'
import { displayHost } from '@quorl/app-core/lib'

const TITLE_MAX = 100
const DESC_MAX = 200

/** Nearly all pages are in UTF-8. Others say in which encoding they are. */
export function pageText(bytes: Uint8Array): string {
  const text = new TextDecoder().decode(bytes, { stream: true }) // it may end within a character
  const encoding = /\bcharset\s*=\s*["']?([\w-]+)/i.exec(text)?.[1]
  if (!encoding || !text.includes('\ufffd')) return text
  try {
    return new TextDecoder(encoding).decode(bytes)
  } catch {
    return text // there is no such encoding
  }
}

const ENTITIES: Readonly<Record<string, string>> = {
  lt: '<',
  gt: '>',
  quot: '"',
  apos: "'",
  nbsp: ' ',
  amp: '&',
}

const LAST_CODE_POINT = 0x10ffff

/** What was escaped twice stays escaped once. */
export const decodeEntities = (text: string): string =>
  text.replace(/&(?:#(\d+)|(lt|gt|quot|apos|nbsp|amp));/g, (entity, code, name) => {
    if (name) return ENTITIES[name]
    return Number(code) <= LAST_CODE_POINT ? String.fromCodePoint(Number(code)) : entity
  })

/**
 * A page's author may want to keep the program busy: each expression begins with a fixed word and
 * passes over the text once, however the page is made.
 */
const META_PARTS =
  /<meta(?=[\s/])|>|(?<=[\s"'/])(property|name|content)\s*=\s*(?:"([^"]*)"|'([^']*)')/gi

/** What the page says of itself, by lower-case names. The first word on each counts. */
function metaValues(html: string): ReadonlyMap<string, string> {
  const values = new Map<string, string>()
  let names: string[] | undefined
  let content = ''

  for (const [part, attribute, double, single] of html.matchAll(META_PARTS)) {
    if (attribute) {
      const value = (double ?? single).trim()
      if (attribute.toLowerCase() === 'content') content ||= value
      else names?.push(value.toLowerCase())
    } else {
      if (part === '>' && content) {
        for (const name of names ?? []) if (!values.has(name)) values.set(name, content)
      }
      names = part === '>' ? undefined : []
      content = ''
    }
  }
  return values
}

function titleOf(html: string): string {
  const tag = html.search(/<title[\s>]/i)
  const start = tag < 0 ? 0 : html.indexOf('>', tag) + 1
  if (start === 0) return ''
  const length = html.slice(start).search(/<\/title/i)
  return html.slice(start, start + Math.max(0, length)).trim()
}

/** Cuts no character in two. */
const shortened = (text: string | undefined, length: number): string | undefined =>
  (text &&
    decodeEntities(text)
      .slice(0, length)
      .replace(/[\ud800-\udbff]$/, '')) ||
  undefined

export function parseOgTags(html: string, url: string): LinkPreview {
  const values = metaValues(html)
  const title = shortened(values.get('og:title') ?? titleOf(html), TITLE_MAX)
  const desc = shortened(values.get('og:description') ?? values.get('description'), DESC_MAX)
  const siteName = shortened(values.get('og:site_name') ?? displayHost(url), TITLE_MAX)
  return { url, ...(title && { title }), ...(desc && { desc }), ...(siteName && { siteName }) }
}

/** The picture that a page wants to be shown with. */
export function ogImageUrl(html: string, pageUrl: string): string | null {
  const address = metaValues(html).get('og:image')
  const url = address ? URL.parse(decodeEntities(address), pageUrl) : null
  return url && /^https?:$/.test(url.protocol) ? url.href : null
}

export const isPreviewWorthSending = ({ title, desc, image }: LinkPreview): boolean =>
  Boolean(title || desc || image)
