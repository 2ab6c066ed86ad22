import type { EnginePage, EngineSession } from './connection.ts'

/** Attaches to the window's page. Whatever else opens by itself is closed again. */
export function watchTargets(browser: EngineSession, session: (id: string) => EngineSession) {
  const { promise: page, resolve, reject } = Promise.withResolvers<EnginePage>()
  let opening: Promise<unknown> = Promise.resolve()
  const own = new Set<string>()

  async function attach(targetId: string): Promise<EnginePage> {
    own.add(targetId)
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true })
    return { ...session(sessionId), targetId }
  }

  browser.on('Target.targetCreated', ({ targetInfo: { type, targetId } }) => {
    if (type !== 'page') return
    if (own.size === 0) {
      attach(targetId).then(resolve, reject)
      return
    }
    const close = async () => {
      await opening
      if (!own.has(targetId)) await browser.send('Target.closeTarget', { targetId })
    }
    close().catch(() => {}) // it closed by itself
  })
  browser.send('Target.setDiscoverTargets', { discover: true }).catch(reject)

  return {
    page,
    async openHidden(): Promise<EnginePage> {
      const created = browser.send('Target.createTarget', { url: 'about:blank', hidden: true })
      // Its notice comes before the answer that tells whose it is.
      opening = created.then(({ targetId }) => own.add(targetId)).catch(() => {})
      return attach((await created).targetId)
    },
  }
}
