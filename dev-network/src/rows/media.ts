/*
 * Gives out a URL at which one stored object can be put or got, once the caller has signed for
 * exactly that method and key.
 */
import { OBJECT_KEY, type ObjectStore } from '../http/objects.ts'
import type { Row } from '../http/rows.ts'
import { badRequest } from '../lib/refusal.ts'
import { type Topology, urlOf } from '../topology.ts'
import { checkPlainGrant, checkPlainSignature } from './names.ts'

export const mediaRows = ({ stores }: Topology, objects: ObjectStore): readonly Row[] => [
  {
    path: '/v1/media/presign',
    errorRecord: true,
    answer(call) {
      const { key, method } = call.body
      const [store] = stores
      const known = method === 'put' || method === 'get'
      // Reached only with a key of the expected form, so the signed text and the URL always name
      // the same object.
      if (!store || !known || typeof key !== 'string' || !OBJECT_KEY.test(key)) {
        throw badRequest('no object of that name')
      }
      // The grant comes first because it yields the signer key that the signature is checked
      // against.
      checkPlainSignature(checkPlainGrant(call), Buffer.from(`presign:v1:${method}:${key}`))
      return { url: urlOf(store) + objects.presign(key, method) }
    },
  },
]
