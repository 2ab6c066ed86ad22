import type { EnginePage } from '../engine/index.ts'
import { ShellError } from '../errors.ts'
import { type RequestRules, ruleRequests } from './requests.ts'

/**
 * Runs functions in a page that nobody sees, which is opened at the first one. One that takes longer
 * than `mostMs` has that page ended: while it is busy, it hears nothing else.
 */
export function createHiddenRunner(
  open: () => Promise<EnginePage>,
  pageId: number,
  rules: RequestRules,
  mostMs?: number,
) {
  let page: ReturnType<typeof prepare> | undefined

  async function prepare() {
    const session = await open()
    const end = () => {
      page = undefined
      session.send('Target.closeTarget', { targetId: session.targetId }).catch(() => {})
    }
    session.on('Inspector.targetCrashed', end)
    ruleRequests(session, { rules, pageId, mayNavigate: () => false })
    await session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] })
    const { result } = await session.send('Runtime.evaluate', { expression: 'globalThis' })
    return { session, world: result.objectId, end }
  }

  return async <A extends unknown[], R>(run: (...args: A) => R | Promise<R>, ...args: A) => {
    page ??= prepare().catch((error: unknown) => {
      page = undefined // the next function gets a try of its own
      throw error
    })
    const { session, world, end } = await page
    const deadline = mostMs === undefined ? undefined : setTimeout(end, mostMs)
    const { result, exceptionDetails } = await session
      .send('Runtime.callFunctionOn', {
        functionDeclaration: `${run}`,
        arguments: args.map((value) => ({ value })),
        objectId: world,
        awaitPromise: true,
        returnByValue: true,
      })
      .finally(() => clearTimeout(deadline))
    if (exceptionDetails) {
      const { exception, text } = exceptionDetails
      throw new ShellError('ERR_SHELL_HIDDEN', exception?.description ?? text)
    }
    return result.value as R
  }
}
