/**
 * Where the window's own controls have to stand in order to be reached: a modal dialog of the page
 * makes everything outside it inert. Travels as text.
 */
export function frontLayer(): Element {
  // With its backdrop, the foremost dialog covers the middle of the window wherever it lies itself.
  const middle = document.elementFromPoint(innerWidth / 2, innerHeight / 2)
  return middle?.closest('dialog:modal') ?? document.documentElement
}
