/** Where what had the focus is gone, it goes on from there, if that is on the page. */
export function focusIfLost(selector: string): void {
  if (document.activeElement !== document.body) return
  document.querySelector<HTMLElement>(selector)?.focus({ preventScroll: true })
}
