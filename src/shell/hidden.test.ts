import { expect } from 'vitest'
import { eventually, onDesktop } from './testing/launch.ts'

onDesktop('ends what keeps its page busy, beside a film that goes on', async (desktop) => {
  const program = await desktop.start()
  await program.run(({ open }) => open('<p>page</p>').then(() => {}))
  const page = await program.page()
  const engine = await page.context().browser()?.newBrowserCDPSession()
  const pages = async () => {
    const found = await engine?.send('SystemInfo.getProcessInfo')
    return found?.processInfo.filter(({ type }) => type === 'renderer') ?? []
  }

  const film = program.run(({ window }) =>
    window.page.runHidden(() => new Promise((end) => Object.assign(globalThis, { end }))),
  )
  /** Draws ten shapes, or ten times as many for each further level. */
  const draw = (levels: number) =>
    program.run(({ window }, levels) => {
      const groups = Array.from({ length: levels }, (_, level) => {
        const below = `<use href="#a${level}"/>`.repeat(10)
        return `<g id="a${level + 1}">${below}</g>`
      })
      const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9">
        <path id="a0"/>${groups.join('')}</svg>`
      return window.page.runBriefly(async (svg) => {
        const image = new Image()
        image.src = URL.createObjectURL(new Blob([svg], { type: 'image/svg+xml' }))
        await image.decode()
        return image.naturalWidth
      }, svg)
    }, levels)

  await expect(draw(7)).rejects.toThrow('ERR_SHELL_ENGINE')
  await eventually(async () => expect(await pages()).toHaveLength(2))
  expect(await draw(1)).toBe(9)
  await program.run(({ window }) =>
    window.page.runHidden(() => Reflect.get(globalThis, 'end')('ok')),
  )
  expect(await film).toBe('ok')
})
