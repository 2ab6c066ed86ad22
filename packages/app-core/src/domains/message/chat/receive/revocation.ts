import { didKey } from '../../../../lib/index.ts'

const textIn = (error: unknown, name: 'code' | 'subjectDid'): string => {
  const value = error instanceof Error && name in error && Reflect.get(error, name)
  return typeof value === 'string' ? value : ''
}

/** Whose account a refusal calls revoked; nothing where it does not say. */
export function revokedSubject(error: unknown): string | undefined {
  const isRevocation = textIn(error, 'code').toUpperCase().includes('DID_REVOKED')
  return (isRevocation && didKey(textIn(error, 'subjectDid'))) || undefined
}

/** Only then is the own account at an end: most such refusals speak of the peer. */
export const isSelfRevoked = (error: unknown, ownDid: string): boolean =>
  ownDid !== '' && revokedSubject(error) === didKey(ownDid)
