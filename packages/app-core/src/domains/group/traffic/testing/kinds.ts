/*
 * Gives tests one vocabulary for acting in a group, whichever kind it is. A suite takes an entry,
 * makes a group with it and then acts through the same entry, so one test body covers both kinds.
 * Making, saying, editing and reacting only forward to the sender of that kind, while reading
 * first works out its marks from the rows in the reader's own snapshot.
 */
import { privacyReadReference } from '../../../message/timeline/index.ts'
import type { groupPeople } from './people.ts'

type People = Awaited<ReturnType<typeof groupPeople>>
type Device = Awaited<ReturnType<People['start']>>

type Reaction = [groupId: string, targetId: string, emoji: string, op: 'add' | 'remove']

const rowsOf = ({ state }: Device, groupId: string) =>
  state.snapshot().find((chat) => chat.groupId === groupId)?.messages ?? []

/** What a test does in a group, and how that is done in each kind. */
export const KINDS = [
  {
    kind: 'normal',
    make: ({ makeGroup }: People, ...devices: [Device, ...Device[]]) => makeGroup(...devices),
    say: (device: Device, groupId: string, text: string) => device.sendGroup(groupId, text),
    edit: (device: Device, ...edit: [string, string, string]) => device.sendGroupEditWire(...edit),
    react: (device: Device, ...reaction: Reaction) => device.sendGroupReactionWire(...reaction),
    read(device: Device, groupId: string) {
      // A row without an order contributes an empty array, which flatMap drops, so such a row is
      // never marked.
      const marks = rowsOf(device, groupId).flatMap(({ order }) =>
        order ? [{ deviceHex: order.dev, seq: order.seq }] : [],
      )
      return device.sendGroupReadReceipt(groupId, marks)
    },
  },
  {
    kind: 'privacy',
    make: ({ makePrivacyGroup }: People, ...devices: [Device, ...Device[]]) =>
      makePrivacyGroup(...devices),
    say: (device: Device, groupId: string, text: string) => device.sendPrivacyGroup(groupId, text),
    edit: (device: Device, ...edit: [string, string, string]) =>
      device.sendPrivacyGroupEditWire(...edit),
    react: (device: Device, ...reaction: Reaction) =>
      device.sendPrivacyGroupReactionWire(...reaction),
    read(device: Device, groupId: string) {
      // Marks and references must both come from this one filtered list, because they are matched
      // by position.
      const rows = rowsOf(device, groupId).filter(({ senderSignPub }) => senderSignPub)
      const marks = rows.map(({ senderSignPub = '', order }) => ({
        signPubHex: senderSignPub,
        seq: order?.seq ?? 0,
      }))
      // A row that has no reference still gives an empty entry; leaving it out would shift each
      // later reference onto the wrong mark.
      const references = rows.map((row) => privacyReadReference(row) ?? '')
      return device.sendPrivacyGroupRead(groupId, marks, references)
    },
  },
]
