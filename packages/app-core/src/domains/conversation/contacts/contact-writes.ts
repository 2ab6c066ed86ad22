import { AppCoreError, didKey, type ErrorCode, identityFieldLength } from '../../../lib/index.ts'
import type { Contact } from './contact.ts'
import type { ContactService } from './service.ts'

const CONTACT_REMARK_MAX_UNITS = 24

/** Trimmed, and undefined for blanks. */
export function checkedRemark(written: string | undefined): string | undefined {
  const remark = written?.trim() || undefined
  if (remark && identityFieldLength(remark) > CONTACT_REMARK_MAX_UNITS) {
    throw new Error(`联系人备注超过 ${CONTACT_REMARK_MAX_UNITS} 个输入单位`)
  }
  return remark
}

export interface ContactWritePorts extends Pick<ContactService, 'pushDelete' | 'pushRemark'> {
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

  async function writeContact<Written extends { ok: boolean }>(
    did: string,
    write: (owner: string) => Promise<Written>,
    take: (written: Written, before: Contact) => void,
  ): Promise<void> {
    const owner = ownerDid()
    const load = contactsReady()
    if (owner === null || !contactsLoadedFor(owner)) throw failure('ERR_STALE_SESSION')
    const before = getContact(did)
    if (!before) throw failure('ERR_CONTACT_NOT_FOUND')
    const key = `${didKey(owner)}/${didKey(did)}`
    if (inFlight.has(key)) throw failure('ERR_BUSY')
    inFlight.add(key)
    try {
      const written = await write(owner)
      if (!written.ok) throw failure('ERR_CONTACT_WRITE_FAILED')
      if (ownerDid() !== owner || contactsReady() !== load) throw failure('ERR_STALE_SESSION')
      revision++
      take(written, before)
    } finally {
      inFlight.delete(key)
    }
  }

  return {
    /** Rises with each completed write: what was read from the store before is out of date. */
    getContactWriteRevision: () => revision,

    removeContact: (did: string): Promise<void> =>
      writeContact(
        did,
        (owner) => ports.pushDelete(did, owner),
        () => {
          const contact = getContact(did)
          if (contact) ports.drop(contact)
        },
      ),

    async setContactRemark(did: string, written: string): Promise<void> {
      const remark = checkedRemark(written)
      await writeContact(
        did,
        (owner) => ports.pushRemark(owner, did, remark),
        ({ updatedAt }, before) => {
          const contact = getContact(did)
          if (!contact) throw failure('ERR_CONTACT_NOT_FOUND')
          const remarkAt = updatedAt ?? ports.serverTimeNow()
          // Another device's remark has come in meanwhile, and is the later one.
          const isOutdone =
            contact.remarkAt !== before.remarkAt && (contact.remarkAt ?? 0) > remarkAt
          if (!isOutdone) ports.put({ ...contact, remark, remarkAt })
        },
      )
    },
  }
}
