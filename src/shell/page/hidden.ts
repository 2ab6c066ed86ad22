import type { EnginePage } from '../engine/index.ts'
import { ShellError } from '../errors.ts'
import { type RequestRules, ruleRequests } from './requests.ts'

/** Runs functions in a page that nobody sees, which is opened at the first one. */
export function createHiddenRunner(
  open: () => Promise<EnginePage>,
  pageId: number,
  rules: RequestRules,
) {
  let page: ReturnType<typeof prepare> | undefined

  async function prepare() {
    const session = await open()
    session.on('Inspector.targetCrashed', () => {
      page = undefined
      session.send('Target.closeTarget', { targetId: session.targetId }).catch(() => {})
    })
    ruleRequests(session, { rules, pageId, mayNavigate: () => false })
    await session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] })
    const { result } = await session.send('Runtime.evaluate', { expression: 'globalThis' })
    return { session, world: result.objectId }
  }

  return async <A extends unknown[], R>(run: (...args: A) => R | Promise<R>, ...args: A) => {
    page ??= prepare().catch((error: unknown) => {
      page = undefined // the next function gets a try of its own
      throw error
    })
    const { session, world } = await page
    const { result, exceptionDetails } = await session.send('Runtime.callFunctionOn', {
      functionDeclaration: `${run}`,
      arguments: args.map((value) => ({ value })),
      objectId: world,
      awaitPromise: true,
      returnByValue: true,
    })
    if (exceptionDetails) {
      const { exception, text } = exceptionDetails
      throw new ShellError('ERR_SHELL_HIDDEN', exception?.description ?? text)
    }
    return result.value as R
  }
}
