/**
 * Names each text on the page that is cut off, leaves its button or dialog, or lies on another one.
 * Names and the like may end in an ellipsis: these have a `title`, as have the entries of menus,
 * which may not. It runs in the page, and so can't use anything around it.
 */
export function findTroubledTexts(): string[] {
  /** Fonts differ in how far they reach beyond their letters. */
  const SLACK = 1.5
  const top = [...document.querySelectorAll('dialog[open]')].at(-1) ?? document.body
  const found: { text: string; element: Element; line: Element; box: DOMRect }[] = []
  const troubles = new Set<string>()

  function overlap(one: DOMRect, other: DOMRect): DOMRect {
    const left = Math.max(one.left, other.left)
    const top = Math.max(one.top, other.top)
    const width = Math.min(one.right, other.right) - left
    return new DOMRect(left, top, width, Math.min(one.bottom, other.bottom) - top)
  }

  /** A background without transparency. */
  const covers = (element: Element) => getComputedStyle(element).backgroundColor.startsWith('rgb(')

  /** Toasts may lie on anything. What was scrolled away or lies below a panel can't be seen. */
  function isShown(element: Element, box: DOMRect): boolean {
    if (!element.checkVisibility({ opacityProperty: true, visibilityProperty: true })) return false
    if (element.closest('.toast')) return false
    const { x, y, width, height } = overlap(box, element.getBoundingClientRect())
    const layers = document.elementsFromPoint(x + width / 2, y + height / 2)
    const depth = layers.indexOf(element)
    return depth >= 0 && !layers.slice(0, depth).some(covers)
  }

  const isWithin = (inner: DOMRect, outer: DOMRect) =>
    inner.left >= outer.left - SLACK && inner.right <= outer.right + SLACK

  const walker = document.createTreeWalker(top, NodeFilter.SHOW_TEXT)
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    const text = node.textContent?.trim()
    const element = node.parentElement
    if (!text || !element) continue
    const range = document.createRange()
    range.selectNodeContents(node)
    const whole = range.getBoundingClientRect()
    if (!isShown(element, whole)) continue
    const cut = element.closest('[data-lines]')
    const line = cut ?? element
    const box = cut ? overlap(whole, cut.getBoundingClientRect()) : whole
    if (!isWithin(box, new DOMRect(0, 0, innerWidth, innerHeight))) {
      troubles.add(`leaves the window: ${text}`)
    }
    const frame = element.closest('button, [role=button], dialog')
    if (frame && !isWithin(box, frame.getBoundingClientRect())) {
      troubles.add(`leaves its frame: ${text}`)
    }
    const frameHeight = frame?.matches('dialog') ? Infinity : frame?.getBoundingClientRect().height
    if (frameHeight && box.height > frameHeight + SLACK) troubles.add(`is too high: ${text}`)
    const isName = line.closest('[title]') && !line.closest('[role=menuitem]')
    const isCut = !isName && line.scrollWidth > line.clientWidth + SLACK
    if (isCut && getComputedStyle(line).display !== 'inline') {
      troubles.add(`is cut: ${text}`)
    }
    found.push({ text, element, line, box })
  }

  for (const [index, { text, element, line, box }] of found.entries()) {
    for (const other of found.slice(index + 1)) {
      if (line === other.line) continue
      const common = overlap(box, other.box)
      // The boxes of lines that stand close have a little in common.
      if (common.width <= SLACK || common.height <= 6) continue
      if (isShown(element, common) && isShown(other.element, common)) {
        troubles.add(`lies on "${other.text}": ${text}`)
      }
    }
  }
  return [...troubles]
}
