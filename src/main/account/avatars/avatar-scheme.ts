import { fileURLToPath } from 'node:url'
import type { AppCore } from '@quorl/app-core/api'
import { didKey } from '@quorl/app-core/lib'
import { builtinAvatarById } from '@quorl/ui-shared/assets/avatars'
import type { SchemeHandler, SchemeResponse } from '../../../shell/index.ts'
import { avatarForPage } from '../../desktop/pictures/index.ts'
import type { ResourceCheck } from '../../desktop/security/index.ts'
import type { ConversationDisplay } from '../data/index.ts'
import type { DesktopOwner } from '../owner/index.ts'
import type { GroupAvatarHost } from './avatar-host.ts'
import { parseAvatarUrl } from './avatar-url.ts'
import { createPictureMemory } from './picture-memory.ts'

export interface AvatarSchemePorts {
  readonly owner: Pick<DesktopOwner<AppCore>, 'assertSession' | 'readLocal' | 'session'>
  findData(core: AppCore): { readonly display: Pick<ConversationDisplay, 'resource'> } | undefined
  /** Picked files that no form has saved yet. */
  readonly drafts?: Pick<GroupAvatarHost, 'allowed' | 'preview'>
}

const NOT_FOUND: SchemeResponse = { status: 404 }

const found = (type: string, body: Uint8Array): SchemeResponse => ({
  status: 200,
  headers: { 'Content-Type': type, 'Cache-Control': 'no-store' },
  body,
})

/** Gives the page the pictures that its account shows now, and no others. */
export function createAvatarScheme({ owner, findData, drafts }: AvatarSchemePorts) {
  const people = createPictureMemory((uri) => avatarForPage(fileURLToPath(uri), 'user'))
  /** Apart, or a group that takes somebody's picture for its own would have that wait with it. */
  const groups = createPictureMemory((uri) => avatarForPage(fileURLToPath(uri), 'group'))

  function addressOf(url: string) {
    const { account } = owner.session()
    const address = parseAvatarUrl(url)
    return account !== null && address?.account === didKey(account) ? address : undefined
  }

  async function serve(url: string): Promise<SchemeResponse> {
    const address = addressOf(url)
    if (!address) return NOT_FOUND
    const { kind, id, ref } = address
    const session = owner.session()
    const source =
      kind === 'builtin'
        ? ref
        : owner.readLocal(session, (core) => findData(core)?.display.resource(kind, id, ref))
    if (!source) return NOT_FOUND
    const builtin = builtinAvatarById(source.replace(/^builtin:/, ''))
    if (builtin) return found('image/svg+xml', Buffer.from(builtin.xml))
    const { type, body } = await (kind === 'group' ? groups : people).get(source)
    owner.assertSession(session) // or a picture would follow its reader into the next account
    return found(type, body)
  }

  const allowed: ResourceCheck = (url, pageId) =>
    drafts?.allowed(url, pageId) || addressOf(url) !== undefined

  const handle: SchemeHandler = async ({ method, url }) => {
    if (method !== 'GET') return NOT_FOUND
    const draft = drafts?.preview(url)
    if (draft) return found('image/png', draft)
    return serve(url).catch(() => NOT_FOUND)
  }

  return { allowed, handle }
}
