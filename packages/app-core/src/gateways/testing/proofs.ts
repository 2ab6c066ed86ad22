import { asRecord, hasCode, type JsonRecord } from '../../lib/index.ts'
import type { StorePorts } from '../store/index.ts'
import { changesOf } from './changes.ts'

interface Request {
  readonly base: string
  readonly path: string
  readonly body: JsonRecord
}

/** Remembers what goes to the stores, as it goes. */
export function watchRequests(store: StorePorts): { store: StorePorts; last(): Request } {
  let request: Request = { base: '', path: '', body: {} }
  const see = (base: string, path: string, body: JsonRecord) => {
    request = { base, path, body: asRecord(JSON.parse(JSON.stringify(body))) }
    return body
  }
  return {
    last: () => request,
    store: {
      ...store,
      postStore: (tag, base, path, body, options) =>
        store.postStore(tag, base, path, see(base, path, body), options),
      postSignedRead: (tag, base, path, build) =>
        store.postSignedRead(tag, base, path, () => see(base, path, build())),
    },
  }
}

/** The values in a request that somebody could change on its way without being noticed. */
export async function unprotected(store: StorePorts, request: Request): Promise<string> {
  const open: string[] = []
  for (const [place, changed] of Object.entries(changesOf(request.body))) {
    const outcome = await store
      .postProto(request.base, request.path, changed)
      .catch((error) => error)
    const noticed = hasCode(
      outcome,
      'ERR_GRANT_INVALID',
      'ERR_SIGNATURE_INVALID',
      'ERR_GROUP_NOT_FOUND',
      'ERR_BAD_REQUEST',
    )
    if (!noticed) open.push(place.replace(/.*\./, ''))
  }
  return open.join(' ')
}
