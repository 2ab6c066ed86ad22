/**
 * Names each text on the page that is cut off, leaves its button or dialog, or lies on another one.
 * It runs in the page, and so can't use anything around it.
 */
export function findTroubledTexts(): string[] {
  /** Fonts differ in how far they reach beyond their letters. */
  const SLACK = 1.5
  const top = [...document.querySelectorAll('dialog[open]')].at(-1) ?? document.body
  const found: { text: string; element: Element; box: DOMRect }[] = []
  const troubles = new Set<string>()

  /** Toasts may lie on anything, and what was scrolled away lies nowhere. */
  const isShown = (element: Element, box: DOMRect) =>
    element.checkVisibility({ opacityProperty: true, visibilityProperty: true }) &&
    !element.closest('.toast') &&
    document.elementsFromPoint(box.x + box.width / 2, box.y + box.height / 2).includes(element)

  const isWithin = (inner: DOMRect, outer: DOMRect) =>
    inner.left >= outer.left - SLACK && inner.right <= outer.right + SLACK

  const walker = document.createTreeWalker(top, NodeFilter.SHOW_TEXT)
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    const text = node.textContent?.trim()
    const element = node.parentElement
    if (!text || !element) continue
    const range = document.createRange()
    range.selectNodeContents(node)
    const box = range.getBoundingClientRect()
    if (!isShown(element, box)) continue
    if (!isWithin(box, new DOMRect(0, 0, innerWidth, innerHeight))) {
      troubles.add(`leaves the window: ${text}`)
    }
    const frame = element.closest('button, [role=button], dialog')
    if (frame && !isWithin(box, frame.getBoundingClientRect())) {
      troubles.add(`leaves its frame: ${text}`)
    }
    const frameHeight = frame?.matches('dialog') ? Infinity : frame?.getBoundingClientRect().height
    if (frameHeight && box.height > frameHeight + SLACK) troubles.add(`is too high: ${text}`)
    const cut = element.closest('[data-lines]') ?? element
    if (cut.scrollWidth > cut.clientWidth + SLACK && getComputedStyle(cut).display !== 'inline') {
      troubles.add(`is cut: ${text}`)
    }
    found.push({ text, element, box })
  }

  for (const [index, { text, element, box }] of found.entries()) {
    for (const other of found.slice(index + 1)) {
      if (element === other.element) continue
      const width = Math.min(box.right, other.box.right) - Math.max(box.left, other.box.left)
      const height = Math.min(box.bottom, other.box.bottom) - Math.max(box.top, other.box.top)
      // The boxes of lines that stand close have a little in common.
      if (width > SLACK && height > 6) troubles.add(`lies on "${other.text}": ${text}`)
    }
  }
  return [...troubles]
}
