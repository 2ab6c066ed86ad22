import { base64ToUrl, urlToBase64 } from './base64url.ts'

/** What a link into a privacy group says; whether it is true, the group's code checks. */
export interface PrivacyInvite {
  /** The group's id in hex. */
  readonly gid: string
  readonly ver: number
  /** Milliseconds, or 0 for none. */
  readonly expiry: number
  /** The owner's signature in base64. */
  readonly ownerSig: string
  /** The key by which the group knows its owner, in hex. */
  readonly ownerAnon: string
  readonly name: string
}

const PG_PREFIX = 'quorl://pgroup/'
const PG_ACCEPT = [PG_PREFIX, 'vorlink://pgroup/']

export function encodePrivacyInvite(invite: PrivacyInvite): string {
  const { gid, ver, expiry, ownerSig, ownerAnon, name } = invite
  // A name that was cut inside an emoji could not be encoded as it is.
  const safeName = encodeURIComponent(name.toWellFormed())
  const fields = [ver, expiry, base64ToUrl(ownerSig), ownerAnon.toLowerCase(), safeName]
  return `${PG_PREFIX}${gid}#${fields.join('.')}`
}

const FIELDS = /^([0-9a-f]{32})#([^.]*)\.([^.]*)\.([^.]*)\.([0-9a-f]{64})\.(.*)$/is

export function parsePrivacyInvite(url: string | null | undefined): PrivacyInvite | null {
  const link = url?.trim() ?? ''
  const prefix = PG_ACCEPT.find((accepted) => link.startsWith(accepted))
  const fields = prefix && FIELDS.exec(link.slice(prefix.length))
  if (!fields) return null

  const [, gid, version, end, ownerSig, ownerAnon, name] = fields
  const [ver, expiry] = [Number(version), Number(end)]
  if (!Number.isFinite(ver) || !Number.isFinite(expiry)) return null
  return {
    gid: gid.toLowerCase(),
    ver,
    expiry,
    ownerSig: urlToBase64(ownerSig),
    ownerAnon: ownerAnon.toLowerCase(),
    name: decodeName(name),
  }
}

function decodeName(encoded: string): string {
  try {
    return decodeURIComponent(encoded)
  } catch {
    return ''
  }
}
