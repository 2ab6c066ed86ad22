import { AppCoreError, didKey } from '../../../lib/index.ts'

/** Who is signed in. Another `gen` means that the account has ended since, even if it came back. */
export interface AccountPorts {
  authSnapshot(): { readonly loggedIn: boolean; readonly did: string; readonly gen: number }
}

const stale = () => new AppCoreError('ERR_STALE_SESSION', 'another account, or none')

/** Fails unless the account is signed in. What it returns is called after each wait, and fails too. */
export function holdAccount({ authSnapshot }: AccountPorts, did: string): () => void {
  const { loggedIn, did: signedIn, gen } = authSnapshot()
  if (!loggedIn || didKey(signedIn) !== didKey(did)) throw stale()
  return () => {
    if (authSnapshot().gen !== gen) throw stale()
  }
}
