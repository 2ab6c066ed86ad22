/*
 * Simulates the group creation flow in memory. `create` opens a fresh query for the requested
 * kind, and `execute` logs a command, lets `refuse` reject it, and otherwise has `run` publish the
 * resulting snapshot. Progress stops at "creating", after which a test moves it on with `change`
 * or `emit`. Those helpers look up `query` when called, so they act on the latest opening.
 */
import type {
  GroupCreateCommand,
  GroupCreateScope,
  GroupCreateSnapshot,
  GroupPickerContact,
  GroupsClient,
} from '../../bridge/groups/index.ts'
import type { DesktopSession, ErrorCode } from '../../bridge/index.ts'
import { chosenPicture, fakePictures } from './fake-pictures.ts'
import { fakeQuery } from './fake-query.ts'

/**
 * Twenty-five contacts with ids `c0` to `c24`. The first five try out different names, one of them
 * very long, and the rest make the list long enough to scroll. The index is padded to 32 digits to
 * give each contact its own `did`.
 */
const CONTACTS: readonly GroupPickerContact[] = [
  ['李雷', '@lilei88'],
  ['韩梅梅', '@meimei'],
  ['Åsa Lindqvist', 'c30…000'],
  ['@tom_and_jerry', 'd40…000'],
  ['一个名字长得在哪里都放不下的人，真的非常非常长，长得连两行也不够', 'e50…000'],
  ...Array.from({ length: 20 }, (_, index) => [`Person ${index + 1}`, `@person${index + 1}`]),
].map(([name, subtitle], index) => ({
  id: `c${index}`,
  name,
  subtitle,
  did: `did:vq:${String(index).padStart(32, '0')}`,
  selectable: true,
}))

/** New groups, whose progress a test decides. */
export function fakeGroupCreation(session: DesktopSession) {
  const commands: GroupCreateCommand[] = []
  // Opened at once so that `change` and `emit` have a query to work on before `create` is called;
  // `create` then replaces it.
  let query = open('group')

  function open(kind: GroupCreateScope['kind']) {
    return fakeQuery<GroupCreateSnapshot>(session, {
      groupId: '5f0c1ab2'.repeat(4),
      draft: { kind, name: '', avatar: { kind: 'default' }, selectedContactIds: [] },
      step: kind === 'group' ? 'contacts' : 'details',
      search: '',
      contacts: { status: 'ready', value: CONTACTS },
      contactsCursor: null,
      progress: { status: 'idle' },
    })
  }

  const fake = {
    /** What the page has asked for, in this order. */
    commands,
    /** Gives the code with which a command is refused. */
    refuse: (_: GroupCreateCommand): ErrorCode | undefined => undefined,
    change: (changes: Partial<GroupCreateSnapshot>) =>
      query.publish({ ...query.get(), ...changes }),
    emit: (change: Parameters<typeof query.emit>[0]) => query.emit(change),
  }

  function run(command: GroupCreateCommand, requestId: string): void {
    const { draft } = query.get()
    const edit = (changes: Partial<typeof draft>) =>
      fake.change({ draft: { ...draft, ...changes } })
    switch (command.action) {
      case 'search-contacts': {
        // Filters the full list, not the previous result, so shortening the search brings contacts
        // back and an empty one shows them all. Case matters: "Person 1" finds 11 contacts,
        // "person 1" none.
        const value = CONTACTS.filter(({ name }) => name.includes(command.query))
        fake.change({ search: command.query, contacts: { status: 'ready', value } })
        break
      }
      case 'select-contact': {
        // Takes the id out before adding it, so selecting twice cannot duplicate it but moves it
        // to the end: selecting `c1` in [`c1`, `c2`] gives [`c2`, `c1`].
        const others = draft.selectedContactIds.filter((id) => id !== command.contactId)
        edit({ selectedContactIds: command.selected ? [...others, command.contactId] : others })
        break
      }
      case 'next':
        fake.change({ step: 'details' })
        break
      case 'back':
        fake.change({ step: 'contacts' })
        break
      case 'set-name':
        edit({ name: command.name })
        break
      case 'set-avatar':
        edit({ avatar: chosenPicture(command.avatar) })
        break
      case 'submit':
        fake.change({ progress: { status: 'creating', requestId } })
        break
      default:
    }
  }

  const create: GroupsClient['create'] = async ({ kind }) => {
    query = open(kind)
    const { getSnapshot, subscribe } = query
    return {
      ok: true,
      value: {
        session,
        getSnapshot,
        subscribe: subscribe.bind(query),
        async execute({ requestId, command }) {
          commands.push(command)
          // Read from `fake` at each call, so a test may replace `refuse` at any time. A refused
          // command is already in the log but leaves the snapshot alone.
          const code = fake.refuse(command)
          if (code) return { ok: false, error: { code } }
          run(command, requestId)
          return { ok: true, value: { outcome: 'accepted', requestId } }
        },
        avatars: fakePictures,
        close() {},
      },
    }
  }
  return Object.assign(fake, { create })
}
