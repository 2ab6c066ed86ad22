/*
 * Runs the invitation store against an in-memory disk, with links that a freshly made owner key
 * really signs, so the signature checks run for real. linksOn binds one account, group and owner,
 * which leaves each case to vary only the version, the link or the owner. The cases cover
 * replacing one version by the next, refusing links that don't match what they are saved as, and
 * the race between saving and clearing.
 */
import { expect, it } from 'vitest'
import { anonSignCanonical, genGk } from '../../../crypto/index.ts'
import { privacyCanon } from '../../../gateways/index.ts'
import { bytesToB64, bytesToHex, encodePrivacyInvite } from '../../../lib/index.ts'
import { createDisk, secretsOn } from '../../../storage/testing/disk.ts'
import { immortal } from '../../../storage/testing/life.ts'
import { ALICE } from '../../message/testing/account.ts'
import { createPrivacyInviteLinks } from './privacy-invite-links.ts'

const GROUP = '1'.repeat(32)
const owner = genGk().sign
const OWNER = bytesToHex(owner.publicKey)

/**
 * The signature covers signedExpiry while the link carries expiry, so linkOf(1, 99, 0) is a link
 * whose end was changed after signing.
 */
const linkOf = (ver: number, expiry = 0, signedExpiry = expiry) =>
  encodePrivacyInvite({
    gid: GROUP,
    ver,
    expiry,
    ownerSig: bytesToB64(
      anonSignCanonical(owner.secretKey, privacyCanon.invite(GROUP, ver, signedExpiry)),
    ),
    ownerAnon: OWNER,
    name: 'Hikers',
  })

function linksOn(disk = createDisk()) {
  const links = createPrivacyInviteLinks(secretsOn(disk, immortal))
  const save = (ver: number, link: string) =>
    links.savePrivacyInviteLink(ALICE, GROUP, ver, OWNER, link)
  const read = (ver: number, ownerAnon = OWNER) =>
    links.readPrivacyInviteLink(ALICE, GROUP, ver, ownerAnon)
  return { disk, links, save, read }
}

it('shows a version by the one link that was issued for it, until the next one', async () => {
  const { save, read } = linksOn()
  // The second link has another scheme and no name but must still be accepted, since the signature
  // covers neither.
  const [first, second] = [linkOf(1), linkOf(2).replace('quorl:', 'vorlink:').replace('Hikers', '')]
  await save(1, first)
  await save(1, first)
  await expect(save(1, linkOf(1, 99))).rejects.toThrow('cannot be overwritten')
  expect([await read(1), await read(2)]).toEqual([first, undefined])
  await save(2, second)
  // Going back is refused as well: with version 2 saved, version 1 fails even with the very link
  // it once had.
  await expect(save(1, first)).rejects.toThrow('cannot be overwritten')
  expect([await read(1), await read(2)]).toEqual([undefined, second])
  await expect(read(2, 'ab'.repeat(32))).rejects.toThrow('saved owner mismatch')
})

it.each([
  ['a changed end', 1, linkOf(1, 99, 0), 'invalid invitation signature'],
  ['another version', 2, linkOf(1), 'invalid saved invitation'],
  ['another group', 1, linkOf(1).replace(GROUP, '2'.repeat(32)), 'invalid saved invitation'],
  ['no version', 0, linkOf(0), 'invalid version'],
  ['no link', 1, 'quorl://group/', 'invalid saved invitation'],
])('takes no link with %s', async (_, ver, link, message) => {
  const { disk, save } = linksOn()
  await expect(save(ver, link)).rejects.toThrow(message)
  // A refused link must leave nothing on the disk, not even a partial record.
  expect(disk.secrets.size).toBe(0)
})

it('saves no link of a group that was left meanwhile', async () => {
  const { disk, links, save } = linksOn()
  const isWanted = links.capturePrivacyInviteLinkWrite(ALICE, GROUP)
  // The save is deliberately not awaited, so that the clearing starts while it is still under way.
  const saving = save(1, linkOf(1))
  const clearing = links.clearPrivacyInviteLink(ALICE, GROUP)
  await expect(saving).rejects.toThrow('invitation write cancelled')
  await clearing
  // The ticket from before the clearing has to be passed here. The default would be taken now,
  // after it, and would let the write through.
  const late = links.savePrivacyInviteLink(ALICE, GROUP, 1, OWNER, linkOf(1), isWanted)
  await expect(late).rejects.toThrow('invitation write cancelled')
  expect(disk.secrets.size).toBe(0)
})
