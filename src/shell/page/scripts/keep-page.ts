/**
 * Keeps the engine's own ways of handling keys, links and drops out of the program's page. Runs in
 * the bridge's world, before the page's scripts; the page still hears of everything. Travels as text.
 */
export function keepPage(): void {
  const EDITING = ['a', 'c', 'v', 'x', 'y', 'z']
  const MOVING = /^(Arrow.+|Backspace|Delete|End|Enter|Home|Insert)$/

  /** Keyboards of other scripts have no such letters; there the place of the key counts. */
  const letterOf = ({ key, code }: KeyboardEvent): string =>
    /^[ -~]$/.test(key) ? key.toLowerCase() : code.replace('Key', '').toLowerCase()

  function isEditing(event: KeyboardEvent): boolean {
    if (/^(Browser|Zoom)/.test(event.key) || (event.key === 'Escape' && event.shiftKey))
      return false
    if (event.altKey) return !/^(ArrowLeft|ArrowRight|Home)$/.test(event.key)
    if (/^F\d+$/.test(event.key)) return event.key === 'F10' && event.shiftKey
    if (!event.ctrlKey && !event.metaKey) return true
    const letter = letterOf(event)
    // These open the engine's inspector and its settings.
    if (event.shiftKey && (letter === 'c' || event.key === 'Delete')) return false
    return MOVING.test(event.key) || EDITING.includes(letter)
  }

  const cancel = (event: Event) => event.preventDefault()
  const capture = { capture: true }

  // The engine then asks the program before it leaves the page or closes the window.
  addEventListener('beforeunload', cancel)
  addEventListener('contextmenu', cancel, capture)
  addEventListener('keydown', (event) => !isEditing(event) && cancel(event), capture)

  // Whoever turns the wheel while this listens waits for the page, so it does only beside the key.
  const keepSize = (event: WheelEvent) => event.ctrlKey && cancel(event)
  const watchWheel = ({ ctrlKey }: MouseEvent | KeyboardEvent) => {
    removeEventListener('wheel', keepSize, capture)
    if (ctrlKey) addEventListener('wheel', keepSize, { ...capture, passive: false })
  }
  for (const type of ['keydown', 'keyup', 'pointermove'] as const) {
    addEventListener(type, watchWheel, capture)
  }

  const followLink = (event: Event) => {
    if (event.target instanceof Element && event.target.closest('a, area')) cancel(event)
  }
  addEventListener('click', followLink, capture)
  addEventListener('auxclick', followLink, capture)

  // After the page's own handlers: what they leave would open the file in place of the page.
  const refuseFiles = (event: DragEvent) => {
    if (event.defaultPrevented || !event.dataTransfer?.types.includes('Files')) return
    event.dataTransfer.dropEffect = 'none'
    cancel(event)
  }
  addEventListener('dragover', refuseFiles)
  addEventListener('drop', refuseFiles)
}
