const LEADS_ON = /^(Tab|Home|End|Arrow.+|Page.+)$/

/**
 * The ring shows where the keyboard has led. The engine would also draw it around a button that was
 * clicked, at the first letter that is typed after that.
 */
export function keepRingForKeyboard(): void {
  const { dataset } = document.documentElement
  const press = () => {
    dataset.clicked = 'true'
  }
  addEventListener('pointerdown', press, { capture: true })
  addEventListener('keydown', ({ key }) => LEADS_ON.test(key) && delete dataset.clicked, {
    capture: true,
  })
}
