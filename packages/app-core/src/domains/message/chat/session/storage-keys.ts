import { AppCoreError } from '../../../../lib/index.ts'

export const secretNamespaces = {
  session: 'dr.session.v1.',
  archive: 'dr.sessarch.v1.',
  init: 'dr.init.v1.',
} as const

export const progressNamespaces = {
  generation: 'dr.gen.v1.',
  chain: 'dr.chainn.v1.',
  sequence: 'dr.peerseq.v1.',
  strangers: 'dr.strangers.v1.',
} as const

/** Names the keys of a device in storage: sessions made under one key serve under no other. */
export const localSessionTag = (ikPub: string): string =>
  ikPub.length >= 8 ? ikPub.slice(0, 16) : 'none'

/** Where all ratchet state under this tag lies. */
export function sessionStoragePrefixes(tag: string): { secure: string[]; kv: string[] } {
  if (!/^[0-9a-f]{8,16}$/i.test(tag)) throw new AppCoreError('ERR_SESSION_TAG', 'not a session tag')
  const under = (namespaces: Readonly<Record<string, string>>) =>
    Object.values(namespaces).map((namespace) => `${namespace}${tag}.`)
  return { secure: under(secretNamespaces), kv: under(progressNamespaces) }
}
