import { base64UrlToString } from './base64url.ts'
import { asRecord } from './json.ts'

/** Who an identity token speaks of. Nobody has checked its signature or its age here. */
export interface JwtClaims {
  readonly email?: string
  readonly name?: string
  readonly sub?: string
  readonly aud?: string
  readonly iss?: string
}

/** Undefined where the token cannot be read. */
export function decodeJwtPayload(jwt: string): unknown {
  try {
    return JSON.parse(base64UrlToString(jwt.split('.')[1]))
  } catch {
    return undefined
  }
}

export function decodeJwtClaims(jwt: string): JwtClaims {
  const { email, name, sub, aud, iss } = asRecord(decodeJwtPayload(jwt))
  return {
    email: textOrNothing(email),
    name: textOrNothing(name),
    sub: textOrNothing(sub),
    aud: textOrNothing(Array.isArray(aud) ? aud[0] : aud),
    iss: textOrNothing(iss),
  }
}

const textOrNothing = (value: unknown) => (typeof value === 'string' ? value : undefined)
