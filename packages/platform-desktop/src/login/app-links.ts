import { messageOf } from '@quorl/app-core/lib'
import { CodeError } from '../lib/index.ts'

export type LoginChannel = 'google' | 'apple'

/** How a login that went on in the browser comes back. */
export interface AppLink {
  readonly kind: LoginChannel
  /** Names the attempt that the link answers. */
  readonly state: string
  readonly result:
    | { readonly code: string }
    | { readonly idToken: string }
    | { readonly error: string }
}

export type AppLinkRouter = ReturnType<typeof createAppLinkRouter>
export type AppLinkOutcome = 'delivered' | 'unexpected' | 'rejected'

/** The shell's way to make the program the one that opens links of a scheme. */
export interface ProtocolRegistrar {
  setAsDefaultProtocolClient(scheme: string): boolean
  isDefaultProtocolClient(scheme: string): boolean
}

const GOOGLE_SCHEME = 'com.tarnholm.kestro'
const APPLE_SCHEME = 'kestroapp'
const APP_LINK_SCHEMES = [GOOGLE_SCHEME, APPLE_SCHEME] as const

const APP_LINK_MAX_LENGTH = 8192
const MAX_EXPECTATIONS = 8
const STATE = /^[A-Za-z0-9._~-]{8,200}$/
const CODE = /^[\x21-\x7e]{1,2048}$/
const ERROR = /^[a-z_]{1,64}$/
export const ID_TOKEN = /^[\w-]+\.[\w-]+\.[\w-]+$/

function kindOf({ protocol, host, pathname }: URL): LoginChannel | undefined {
  if (protocol === `${GOOGLE_SCHEME}:` && host === '' && pathname === '/oauthredirect') {
    return 'google'
  }
  const isRoot = pathname === '' || pathname === '/'
  if (protocol === `${APPLE_SCHEME}:` && host === 'apple-callback' && isRoot) return 'apple'
}

/** Any program and any page can open such a link, so nothing of it is taken on trust. */
function parseAppLink(raw: unknown): AppLink | null {
  if (typeof raw !== 'string' || raw.length > APP_LINK_MAX_LENGTH || !URL.canParse(raw)) return null
  const url = new URL(raw)
  const kind = kindOf(url)
  if (!kind || url.username || url.password || url.hash) return null

  /** What occurs twice counts as absent. */
  const only = (name: string): string | undefined => {
    const values = url.searchParams.getAll(name)
    return values.length === 1 ? values[0] : undefined
  }
  const [state, error] = [only('state'), only('error')]
  if (state === undefined || !STATE.test(state)) return null
  if (error !== undefined) return ERROR.test(error) ? { kind, state, result: { error } } : null
  if (kind === 'google') {
    const code = only('code')
    return code !== undefined && CODE.test(code) ? { kind, state, result: { code } } : null
  }
  const idToken = only('id_token')
  return idToken !== undefined && ID_TOKEN.test(idToken)
    ? { kind, state, result: { idToken } }
    : null
}

export const findAppLinkArgument = (argv: readonly string[]): string | null =>
  argv.find((argument) => APP_LINK_SCHEMES.some((scheme) => argument.startsWith(`${scheme}:`))) ??
  null

/** Brings each link to the one attempt that waits for it. */
export function createAppLinkRouter() {
  const waiters = new Map<string, PromiseWithResolvers<AppLink>>()

  /** Answers nothing where the waiter is gone already. */
  function take(key: string): PromiseWithResolvers<AppLink> | undefined {
    const waiter = waiters.get(key)
    waiters.delete(key)
    return waiter
  }

  const cancel = (key: string): void => take(key)?.reject(new CodeError('ERR_APP_LINK_CANCELLED'))

  return {
    get pending() {
      return waiters.size
    },

    expect(kind: LoginChannel, state: string): { result: Promise<AppLink>; cancel: () => void } {
      const key = `${kind}\n${state}`
      if (!STATE.test(state)) throw new CodeError('ERR_APP_LINK_STATE')
      if (waiters.has(key)) throw new CodeError('ERR_APP_LINK_DUPLICATE')
      if (waiters.size >= MAX_EXPECTATIONS) throw new CodeError('ERR_APP_LINK_BUSY')
      const waiter = Promise.withResolvers<AppLink>()
      waiter.promise.catch(() => {}) // the attempt may have ended without looking
      waiters.set(key, waiter)
      return {
        result: waiter.promise,
        cancel: () => {
          if (waiters.get(key) === waiter) cancel(key)
        },
      }
    },

    deliver(raw: unknown): AppLinkOutcome {
      const link = parseAppLink(raw)
      if (!link) return 'rejected'
      const waiter = take(`${link.kind}\n${link.state}`)
      waiter?.resolve(link)
      return waiter ? 'delivered' : 'unexpected'
    },

    dispose(): void {
      for (const key of [...waiters.keys()]) cancel(key)
    },
  }
}

type Registration = 'registered' | 'failed' | 'skipped'

/** Only an installed program may claim the links: another one would be gone when they come. */
export function registerAppLinks(registrar: ProtocolRegistrar, packaged: boolean) {
  function register(scheme: string): Registration {
    if (!packaged) return 'skipped'
    try {
      const isOurs =
        registrar.setAsDefaultProtocolClient(scheme) && registrar.isDefaultProtocolClient(scheme)
      return isOurs ? 'registered' : 'failed'
    } catch (error) {
      console.warn('[desktop-app-links] register_failed', { scheme, message: messageOf(error) })
      return 'failed'
    }
  }

  return { [GOOGLE_SCHEME]: register(GOOGLE_SCHEME), [APPLE_SCHEME]: register(APPLE_SCHEME) }
}
