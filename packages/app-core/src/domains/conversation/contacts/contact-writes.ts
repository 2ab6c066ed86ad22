import {
  AppCoreError,
  didKey,
  type ErrorCode,
  identityFieldLength,
  normalizeDid,
} from '../../../lib/index.ts'
import type { Contact } from './contact.ts'
import type { ContactService } from './service.ts'

const CONTACT_REMARK_MAX_UNITS = 24

/** Trimmed, and undefined for blanks. */
function checkedRemark(written: string | undefined): string | undefined {
  const remark = written?.trim() || undefined
  if (remark && identityFieldLength(remark) > CONTACT_REMARK_MAX_UNITS) {
    throw new Error(`联系人备注超过 ${CONTACT_REMARK_MAX_UNITS} 个输入单位`)
  }
  return remark
}

export interface ContactWritePorts
  extends Pick<ContactService, 'pushAddContact' | 'pushDelete' | 'pushRemark'> {
  ownerDid(): string | null
  /** Another one as soon as the contacts are loaded anew. */
  contactsReady(): Promise<void>
  contactsLoadedFor(did: string): boolean
  getContact(did: string): Contact | undefined
  put(contact: Contact): void
  drop(contact: Contact): void
  serverTimeNow(): number
}

const failure = (code: ErrorCode) => new AppCoreError(code, 'the contact was not written')

/** Changes that hold here only once the store has taken them. */
export function createContactWrites(ports: ContactWritePorts) {
  const { ownerDid, contactsReady, contactsLoadedFor, getContact } = ports
  const inFlight = new Set<string>()
  let revision = 0

  /** `write` begins in this turn, and `take` follows where the account is still the same. */
  async function writeContact<Written extends { ok: boolean }>(
    did: string,
    write: (owner: string) => Promise<Written>,
    take: (written: Written) => void,
  ): Promise<void> {
    const owner = ownerDid()
    const load = contactsReady()
    if (owner === null || !contactsLoadedFor(owner)) throw failure('ERR_STALE_SESSION')
    const key = `${didKey(owner)}/${didKey(did)}`
    if (inFlight.has(key)) throw failure('ERR_BUSY')
    inFlight.add(key)
    try {
      const written = await write(owner)
      if (!written.ok) throw failure('ERR_CONTACT_WRITE_FAILED')
      if (ownerDid() !== owner || contactsReady() !== load) throw failure('ERR_STALE_SESSION')
      revision++
      take(written)
    } finally {
      inFlight.delete(key)
    }
  }

  function known(did: string): Contact {
    const contact = getContact(did)
    if (contact) return contact
    throw failure('ERR_CONTACT_NOT_FOUND')
  }

  async function setContactRemark(did: string, written: string): Promise<void> {
    const remark = checkedRemark(written)
    let before: Contact | undefined
    await writeContact(
      did,
      (owner) => {
        before = known(did)
        return ports.pushRemark(owner, did, remark)
      },
      ({ updatedAt }) => {
        const contact = known(did)
        const remarkAt = updatedAt ?? ports.serverTimeNow()
        // Another device's remark has come in meanwhile, and is the later one.
        const isOutdone =
          contact.remarkAt !== before?.remarkAt && (contact.remarkAt ?? 0) > remarkAt
        if (!isOutdone) ports.put({ ...contact, remark, remarkAt })
      },
    )
  }

  return {
    setContactRemark,

    /** Rises with each completed write. */
    getContactWriteRevision: () => revision,

    /** Whoever is blocked stays so. Gives the DID in the form that the contact has. */
    async addContact(written: string, remarkWritten?: string, addedAt?: number): Promise<string> {
      const did = normalizeDid(written)
      const remark = checkedRemark(remarkWritten)
      const earlier = getContact(did)
      if (earlier) {
        if (remark && remark !== earlier.remark) await setContactRemark(did, remark)
        return did
      }
      await writeContact(
        did,
        (owner) => ports.pushAddContact(owner, did, remark),
        ({ updatedAt }) => {
          const now = ports.serverTimeNow()
          // A restore may have been faster.
          const contact = getContact(did) ?? { did, state: 'single', addedAt: addedAt ?? now }
          ports.put({ ...contact, remark, remarkAt: updatedAt ?? now })
        },
      )
      return did
    },

    removeContact: (did: string): Promise<void> =>
      writeContact(
        did,
        (owner) => {
          known(did)
          return ports.pushDelete(did, owner)
        },
        () => {
          const contact = getContact(did)
          if (contact) ports.drop(contact)
        },
      ),
  }
}
