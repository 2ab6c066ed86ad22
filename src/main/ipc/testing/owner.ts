/*
 * Opens an owner that builds its cores with fixed test settings, and signs Alice in before handing
 * it out.
 */
import { type AppCore, createAppCore } from '@quorl/app-core/api'
import { BUILT_IN_SERVICES } from '@quorl/app-core/lib'
import { createDesktopOwner } from '../../account/owner/index.ts'

export const ALICE = 'did:vq:00000000000000000000000000000a11'
export const BOB = 'did:vq:00000000000000000000000000000b0b'

/**
 * The account is fixed for the life of a core and no change is ever announced, so another account
 * needs another core.
 */
const createCore = (account: string | null): AppCore =>
  createAppCore({
    config: BUILT_IN_SERVICES,
    log: { trace() {} },
    serverTimeNow: Date.now,
    account: { currentDid: () => account, onChange: () => () => {} },
  })

/** Alice is signed in. */
export async function openOwner() {
  let core = createCore(null)
  const owner = createDesktopOwner(async (account) => {
    core = createCore(account)
    return core
  })
  await owner.switchAccount(ALICE)
  // A function, so that callers get the latest core and not the one from before a switch.
  return { owner, core: () => core }
}
