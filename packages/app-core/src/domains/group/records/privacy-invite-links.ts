/*
 * Keeps one signed invitation link per account and group in secret storage. A save passes through
 * a queue for its storage key, is checked against the owner's signature, compared with what is
 * stored, written and read back. A read takes the same queue and checks the stored record again
 * before it hands out the link. Clearing raises a counter that running and late saves compare with
 * their ticket, then queues the removal behind them.
 */
import { anonVerifyCanonical } from '../../../crypto/index.ts'
import { privacyCanon } from '../../../gateways/index.ts'
import {
  asRecord,
  b64ToBytes,
  bytesToB64,
  createKeyedQueue,
  didHex,
  didKey,
  hexToBytes,
  parseJson,
  parsePrivacyInvite,
} from '../../../lib/index.ts'
import type { SecretStore } from '../../../storage/index.ts'

/** An invitation as the owner issued it. */
interface SavedInvite {
  readonly ver: number
  readonly ownerAnon: string
  readonly link: string
}

/** Whether the group's invitation is still wanted: false once it was cleared. */
export type InviteWriteTicket = () => boolean

const MAX_VERSION = 2 ** 32 - 1

const failure = (what: string): Error => new Error(`[privacy-invite-link] ${what}`)

/**
 * Trimming the account and lowercasing the group give different spellings one key, and so one
 * queue and one counter. Both parts must be exactly 32 hex digits, so the dot between them can't
 * be ambiguous.
 */
function storageKeyOf(selfDid: string, groupId: string): string {
  const names = [didKey(selfDid.trim()), groupId.toLowerCase()]
  if (names.every((name) => /^[0-9a-f]{32}$/.test(name))) {
    return `priv-invite-link.${names.join('.')}`
  }
  throw failure('invalid account or group')
}

/**
 * Accepts whole numbers from 1 to 4294967295; 0, 1.5 and NaN all fail.
 */
function assertVersion(ver: number): void {
  if (!Number.isInteger(ver) || ver < 1 || ver > MAX_VERSION) throw failure('invalid version')
}

function checkedOwner(ownerAnonHex: string): string {
  const ownerAnon = ownerAnonHex.toLowerCase()
  if (/^[0-9a-f]{64}$/.test(ownerAnon)) return ownerAnon
  throw failure('invalid owner')
}

/** The name in a link is nobody's word: only the group, the version and the end are signed. */
function assertIssued({ ver, ownerAnon, link }: SavedInvite, groupId: string): void {
  assertVersion(ver)
  const owner = checkedOwner(ownerAnon)
  const invite = parsePrivacyInvite(link)
  // A link that doesn't parse fails at the first comparison, which is why the later ones need no
  // optional access. The link must agree with the record on group, version and owner, or a valid
  // link could be filed under the wrong one.
  const isWhole =
    invite?.gid === groupId.toLowerCase() &&
    invite.ver === ver &&
    invite.ownerAnon === owner &&
    Number.isSafeInteger(invite.expiry) &&
    invite.expiry >= 0 &&
    /^[A-Za-z0-9+/]{86}==$/.test(invite.ownerSig)
  if (!isWhole) throw failure('invalid saved invitation')
  const signature = b64ToBytes(invite.ownerSig)
  // 86 base64 characters hold 516 bits but a signature has 512, so the last character has four
  // spare bits and several texts decode to the same bytes. Encoding again admits just one of them.
  if (bytesToB64(signature) !== invite.ownerSig) {
    throw failure('invalid invitation signature encoding')
  }
  const signed = privacyCanon.invite(invite.gid, invite.ver, invite.expiry)
  if (!anonVerifyCanonical(hexToBytes(invite.ownerAnon), signed, signature)) {
    throw failure('invalid invitation signature')
  }
}

/**
 * Looks at the field types only. Ranges, owner and signature are left to assertIssued, which
 * readSaved calls next.
 */
function parseSaved(text: string): SavedInvite {
  const { ver, ownerAnon, link } = asRecord(parseJson(text))
  if (typeof ver === 'number' && typeof ownerAnon === 'string' && typeof link === 'string') {
    return { ver, ownerAnon, link }
  }
  throw failure('malformed saved invitation')
}

export type PrivacyInviteLinks = ReturnType<typeof createPrivacyInviteLinks>

/**
 * The invitation into each privacy group that the account owns. The store knows only its version, so
 * nobody could build the same link again. A version has one link for good.
 */
export function createPrivacyInviteLinks(storage: SecretStore) {
  // Reading, comparing and writing form one step per storage key. Without the queue two saves
  // could both find nothing stored and the later one would replace the first.
  const inTurn = createKeyedQueue()
  /** How often each was cleared. */
  const clearings = new Map<string, number>()

  // No record gives undefined, but a damaged one throws. A save therefore can't write over it
  // either; clearing removes it without reading.
  async function readSaved(storageKey: string, groupId: string): Promise<SavedInvite | undefined> {
    const text = await storage.get(storageKey)
    if (text === null) return
    const saved = parseSaved(text)
    assertIssued(saved, groupId)
    return saved
  }

  /** To be taken before the invitation is asked for at the store. */
  function capturePrivacyInviteLinkWrite(selfDid: string, groupId: string): InviteWriteTicket {
    const storageKey = storageKeyOf(selfDid, groupId)
    const captured = clearings.get(storageKey)
    // Before the first clearing both sides are undefined and the ticket holds. One clearing makes
    // the count 1, and tickets taken earlier stay false from then on.
    return () => clearings.get(storageKey) === captured
  }

  return {
    capturePrivacyInviteLinkWrite,

    async readPrivacyInviteLink(
      selfDid: string,
      groupId: string,
      ver: number,
      ownerAnonHex: string,
    ): Promise<string | undefined> {
      const storageKey = storageKeyOf(selfDid, groupId)
      assertVersion(ver)
      const ownerAnon = checkedOwner(ownerAnonHex)
      const saved = await inTurn(storageKey, () => readSaved(storageKey, groupId))
      // Nothing saved and another version saved both give undefined. Only a matching version with
      // a different owner is an error.
      if (saved?.ver !== ver) return
      if (saved.ownerAnon.toLowerCase() !== ownerAnon) throw failure('saved owner mismatch')
      return saved.link
    },

    // The default ticket is taken when the method is called, not when its turn comes, so a
    // clearing that happens while the save waits in the queue still cancels it.
    async savePrivacyInviteLink(
      selfDid: string,
      groupId: string,
      ver: number,
      ownerAnonHex: string,
      link: string,
      isWanted = capturePrivacyInviteLinkWrite(selfDid, groupId),
    ): Promise<void> {
      const storageKey = storageKeyOf(selfDid, groupId)
      const invite: SavedInvite = { ver, ownerAnon: ownerAnonHex.toLowerCase(), link }
      const assertWanted = () => {
        if (!isWanted()) throw failure('invitation write cancelled')
      }
      await inTurn(storageKey, async () => {
        // Asked again after each wait below, because a clearing raises its count without waiting
        // for this turn.
        assertWanted()
        assertIssued(invite, groupId)
        const saved = await readSaved(storageKey, groupId)
        assertWanted()
        // With version 2 saved, saving 1 fails, saving 2 succeeds without a write if link and
        // owner are the same, and saving 3 replaces the record.
        if (saved && saved.ver >= ver) {
          const isSame = saved.ver === ver && saved.link === link
          if (isSame && saved.ownerAnon.toLowerCase() === invite.ownerAnon) return
          throw failure('original invitation cannot be overwritten')
        }
        const text = JSON.stringify(invite)
        await storage.set(storageKey, text)
        // If a clearing came during the write, the text may already be stored. The save fails
        // here, and the removal queued behind it takes the text away.
        assertWanted()
        const written = await storage.get(storageKey)
        assertWanted()
        if (written !== text) throw failure('invitation write verification failed')
      })
    },

    /** Cancels the writes that are under way, too. */
    async clearPrivacyInviteLink(selfDid: string, groupId: string): Promise<void> {
      const storageKey = storageKeyOf(selfDid, groupId)
      // The count must rise before the queue is entered. Raised inside the turn, it would come too
      // late to stop the saves ahead of it.
      clearings.set(storageKey, (clearings.get(storageKey) ?? 0) + 1)
      await inTurn(storageKey, () => storage.remove(storageKey))
    },
  }
}

/** Removes what earlier versions kept beside the link. */
export const createPrivacyInviteVersionCleanup = ({
  secureRemove,
}: {
  secureRemove: SecretStore['remove']
}) => ({
  // The group id enters the key as given, without lowercasing, so it must be spelled as it was
  // when the entry was stored.
  clearPrivacyInviteVer: (did: string, groupId: string): Promise<void> =>
    secureRemove(`priv-invitever.${didHex(did)}.${groupId}`),
})
