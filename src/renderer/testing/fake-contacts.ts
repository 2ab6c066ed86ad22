/*
 * Plays the contacts clients over one list of people, which the contact list, the lookup, the
 * banner and the profile all read. Opening one of them makes a query and a handle for it; a
 * command given to the handle is logged, may be refused, and then changes the people, the query or
 * both. `setPeople` runs the publishers, by which an open list, banner or profile follows a change
 * made elsewhere. Titles, relations and list sections are derived anew each time and never stored
 * on a person.
 */
import type {
  ContactBannerCommand,
  ContactBannerScope,
  ContactEditor,
  ContactListCommand,
  ContactListRow,
  ContactListSnapshot,
  ContactLookupCommand,
  ContactLookupReceipt,
  ContactLookupSnapshot,
  ContactPresence,
  ContactProfile,
  ContactProfileCommand,
  ContactProfileSnapshot,
  ContactProfileTarget,
  ContactsClients,
  StrangerBannerState,
} from '../../bridge/contacts/index.ts'
import type { CommandReceipt, DesktopSession, ErrorCode } from '../../bridge/index.ts'
import { ENTRIES } from '../../main/features/contacts/profile-entries.ts'
import { fakeQuery } from './fake-query.ts'

/**
 * `did` identifies a person throughout. `letter` is given and not derived from the title, so a new
 * remark doesn't move anybody to another section.
 */
export interface FakePerson {
  readonly did: string
  readonly letter: string
  readonly nickname?: string
  readonly username?: string
  readonly remark?: string
  readonly online?: boolean
  readonly isContact: boolean
  readonly blocked?: boolean
  readonly muted?: boolean
}

/** As many contacts as a test asks for, from every corner of the alphabet. */
export const fakePeople = (count: number): FakePerson[] =>
  Array.from({ length: count }, (_, index) => {
    // Spreads people evenly, in order: of 52, numbers 0 and 1 get 'A' and 51 gets 'Z'. The index
    // is below the count, so 'Z' is never passed.
    const letter = String.fromCharCode(65 + Math.floor((index * 26) / count))
    return {
      did: didOf(`1${String(index).padStart(6, '0')}`),
      letter,
      nickname: `${letter} ${index}`,
      isContact: true,
    }
  })

/**
 * Pads to 32 characters: 'a1' is followed by 30 zeros. `PEOPLE` calls this while the module loads,
 * so it has to stand above it.
 */
const didOf = (digits: string) => digits.padEnd(32, '0')

const PEOPLE: readonly FakePerson[] = [
  { did: didOf('a1'), letter: 'L', nickname: '李雷', username: 'lilei88', isContact: true },
  {
    did: didOf('b2'),
    letter: 'H',
    nickname: '梅梅',
    username: 'meimei',
    remark: '韩梅梅',
    online: true,
    isContact: true,
  },
  { did: didOf('c3'), letter: 'A', nickname: 'Åsa Lindqvist', isContact: true },
  { did: didOf('d4'), letter: '#', username: 'tom_and_jerry', isContact: true },
  {
    did: didOf('e5'),
    letter: 'W',
    nickname: '一个名字长得在哪里都放不下的人，真的非常非常长',
    isContact: true,
  },
  { did: didOf('f6'), letter: 'X', nickname: '小红', username: 'xiaohong', isContact: false },
]

/** Whom some of the conversations are with. Of the others, nobody has a profile. */
const PEERS = { 1: 'b2', 2: 'a1', 6: 'c3', 7: 'f6' }

const titleOf = ({ remark, nickname, username, did }: FakePerson): string =>
  remark || nickname || (username ? `@${username}` : did.slice(0, 6))

const presenceOf = ({ online }: FakePerson): ContactPresence =>
  online ? { kind: 'seen', bucket: 'online' } : { kind: 'unknown' }

const profileOf = (person: FakePerson): ContactProfile => {
  const { did, nickname, username, remark, muted = false, isContact, blocked } = person
  // Blocked comes before contact: a blocked contact gets the entries for 'blocked' but keeps its
  // `contactId`.
  const relation = blocked ? 'blocked' : isContact ? 'contact' : 'stranger'
  return {
    relation,
    contactId: isContact ? did : undefined,
    title: titleOf(person),
    nickname,
    username,
    remark,
    did,
    presence: presenceOf(person),
    muted,
    entries: ENTRIES[relation],
  }
}

function listOf(
  people: readonly FakePerson[],
  sort: ContactListSnapshot['sort'],
  query: string,
): ContactListSnapshot {
  const rows = people.flatMap((person): (ContactListRow & { letter: string })[] => {
    const { did, username, letter, isContact } = person
    const title = titleOf(person)
    // Case counts. An empty query is part of any string, so without a search all contacts stay.
    const hit = [username, did, title].some((value) => value?.includes(query))
    if (!isContact || !hit) return []
    // Explains a hit that the title doesn't show: 'lilei' finds 李雷 by the username 'lilei88'. If
    // neither title nor username has the query, it was the did.
    const match =
      query && !title.includes(query)
        ? username?.includes(query)
          ? ({ field: 'username', value: username } as const)
          : ({ field: 'did', value: did } as const)
        : undefined
    const presence = presenceOf(person)
    return [{ id: did, title, did, username, avatarUrl: '', match, presence, letter }]
  })
  const letters = [...new Set(rows.map(({ letter }) => letter))].sort()
  // Only the unsearched list by name has letters. Otherwise there is one section without an index,
  // in the order of the people; 'last-seen' sorts nothing.
  const isIndexed = sort === 'name' && query === ''
  const value = isIndexed
    ? letters.map((index) => ({ index, rows: rows.filter(({ letter }) => letter === index) }))
    : [{ index: null, rows }]
  return {
    sort,
    query,
    total: rows.length,
    sections: { status: 'ready', value: rows.length > 0 ? value : [] },
  }
}

type Refusal = { readonly ok: false; readonly error: { readonly code: ErrorCode } }

/** The people behind the page. It does what it is told, unless a test refuses. */
export function fakeContacts(session: DesktopSession) {
  let people = PEOPLE
  // Kept outside the handles: a list that is opened again has the old sort but an empty search.
  let sort: ContactListSnapshot['sort'] = 'last-seen'
  let lookup = fakeQuery<ContactLookupSnapshot>(session, { state: { status: 'idle' } })
  const log: string[] = []
  // Belongs to the person and not to the banner, so a dismissed one stays hidden when opened
  // again.
  const dismissed = new Set<string>()
  const peers = new Map(Object.entries(PEERS).map(([id, digits]) => [id, didOf(digits)]))
  /** How what is open follows the people. */
  const publishers = new Map<string, () => void>()

  const fake = {
    /** What the windows have opened, asked for and closed, in this order. */
    log,
    /** Gives the code with which a command is refused. */
    refuse: (_: { readonly action: string }): ErrorCode | undefined => undefined,
    setPeople(next: readonly FakePerson[]): void {
      people = next
      for (const publish of publishers.values()) publish()
    },
  }

  const change = (did: string, changes: Partial<FakePerson>) =>
    fake.setPeople(
      people.map((person) => (person.did === did ? { ...person, ...changes } : person)),
    )

  /** A handle whose commands `run`. */
  function handle<T, Command extends { readonly action: string }, More extends object>(
    name: string,
    query: ReturnType<typeof fakeQuery<T>>,
    run: (command: Command, requestId: string) => More | Refusal | undefined,
  ) {
    log.push(`open ${name}`)
    return {
      session,
      getSnapshot: query.getSnapshot,
      subscribe: query.subscribe,
      async execute({ requestId, command }: { requestId: string; command: Command }) {
        log.push(command.action)
        const code = fake.refuse(command)
        if (code) return { ok: false, error: { code } } as const
        // What `run` gives is added to the receipt, such as `opened` from the lookup; `undefined`
        // adds nothing.
        const more = run(command, requestId)
        const value: CommandReceipt & Partial<More> = {
          outcome: 'accepted',
          requestId,
          ...(more as More),
        }
        return { ok: true, value } as const
      },
      close: () => void log.push(`close ${name}`),
    }
  }

  function openList() {
    let searched = ''
    const query = fakeQuery(session, listOf(people, sort, ''))
    const publish = () => query.publish(listOf(people, sort, searched))
    // Kept by name: a second list takes the place of the first, which no longer follows changes
    // made elsewhere.
    publishers.set('list', publish)
    return handle('list', query, (command: ContactListCommand) => {
      if (command.action === 'set-sort') sort = command.sort
      if (command.action === 'search') searched = command.query
      if (command.action === 'clear-search') searched = ''
      publish()
      return undefined
    })
  }

  function openLookup() {
    lookup = fakeQuery<ContactLookupSnapshot>(session, { state: { status: 'idle' } })
    const run = (command: ContactLookupCommand): Partial<ContactLookupReceipt> | undefined => {
      if (command.action === 'clear') lookup.publish({ state: { status: 'idle' } })
      if (command.action === 'submit') {
        const query = command.query.trim().replace(/^@/, '')
        const results = people
          .filter(({ username, did }) => username?.includes(query) || did === query)
          .map(({ did, nickname, username }) => ({
            id: did,
            did,
            nickname,
            username,
            profiled: username !== undefined,
            avatarUrl: '',
          }))
        // The lookup has no publisher, so results stay as found even if the people change.
        lookup.publish({ state: { status: 'ready', query, results } })
      }
      if (command.action === 'select-result') {
        const person = people.find(({ did }) => did === command.resultId)
        if (person?.isContact) return { opened: { conversationId: '2', name: titleOf(person) } }
      }
      return undefined
    }
    return handle('lookup', lookup, run)
  }

  function openBanner({ conversationId }: ContactBannerScope) {
    const did = peers.get(conversationId)
    const read = (): StrangerBannerState => {
      const person = people.find((person) => person.did === did)
      return {
        visible: !!person && !person.isContact && !person.blocked && !dismissed.has(person.did),
        name: `@${person?.username}`,
      }
    }
    const query = fakeQuery(session, read())
    publishers.set('banner', () => query.publish(read()))
    return handle('banner', query, (_: ContactBannerCommand) => {
      if (did) dismissed.add(did)
      query.publish(read())
      return undefined
    })
  }

  function openProfile(target: ContactProfileTarget) {
    const did =
      'resultId' in target
        ? target.resultId
        : 'contactId' in target
          ? target.contactId
          : (peers.get(target.conversationId) ?? '')
    const read = () => {
      const person = people.find((person) => person.did === did)
      // Reached by an unknown contact or result, and the promise for the profile then rejects. A
      // conversation without a peer is answered with an error code in `client.profile` before.
      if (!person) throw new Error('Nobody is there')
      return profileOf(person)
    }
    const query = fakeQuery<ContactProfileSnapshot>(session, {
      profile: { status: 'ready', value: read() },
      editor: { status: 'closed' },
      notice: null,
      opened: null,
    })
    // Reads the person afresh, so commands change `people` and needn't touch the profile
    // themselves.
    const update = (changes: Partial<ContactProfileSnapshot>) =>
      query.publish({ ...query.get(), profile: { status: 'ready', value: read() }, ...changes })
    const edit = (editor: ContactEditor) => update({ editor })
    publishers.set('profile', () => {
      // `setPeople` may have left this person out. `read` would throw then, so the last profile
      // stays.
      if (people.some((person) => person.did === did)) update({})
    })

    return handle('profile', query, (command: ContactProfileCommand, requestId) => {
      const { editor } = query.get()
      const done = (kind: NonNullable<ContactProfileSnapshot['notice']>['kind']) =>
        update({ editor: { status: 'closed' }, notice: { kind, requestId } })
      switch (command.action) {
        case 'begin-add':
          edit({ status: 'adding', phase: 'input', remark: '' })
          break
        case 'begin-edit-remark':
          edit({ status: 'editing-remark', phase: 'input', remark: read().remark ?? '' })
          break
        case 'set-remark':
          // The status is kept because adding and editing share this step. Anything beyond 24
          // characters is cut off; while no remark is being edited, the command does nothing.
          if ('remark' in editor) {
            edit({ status: editor.status, phase: 'input', remark: command.remark.slice(0, 24) })
          }
          break
        case 'request-remove':
          edit({ status: 'confirming-remove', phase: 'input' })
          break
        case 'cancel-editor':
          edit({ status: 'closed' })
          break
        case 'submit-editor':
          // `change` publishes first, with the editor still open, then `done` closes it. Both use
          // the editor as it was when the command came.
          if ('remark' in editor) change(did, { isContact: true, remark: editor.remark })
          done(editor.status === 'adding' ? 'added' : 'remark-saved')
          break
        case 'confirm-remove':
          change(did, { isContact: false, remark: undefined })
          done('removed')
          break
        case 'set-muted':
          change(did, { muted: command.value })
          // The publisher serves the profile opened last; this brings an older one up to date too.
          update({})
          break
        case 'copy':
          update({ notice: { kind: `${command.field}-copied`, requestId } })
          break
        case 'open-chat': {
          // A profile opened from elsewhere leads to chat 'new'. The peer is noted so that a
          // banner or profile for that chat finds the same person.
          const conversationId = 'conversationId' in target ? target.conversationId : 'new'
          peers.set(conversationId, did)
          update({ opened: { requestId, conversationId } })
          break
        }
        default:
      }
      return undefined
    })
  }

  const client: ContactsClients = {
    list: async () => ({ ok: true, value: openList() }),
    lookup: async () => ({ ok: true, value: openLookup() }),
    banner: async (scope) => ({ ok: true, value: { ...openBanner(scope), scope } }),
    profile: async ({ target }) =>
      'conversationId' in target && !peers.has(target.conversationId)
        ? { ok: false, error: { code: 'ERR_CAPABILITY_UNAVAILABLE' } }
        : { ok: true, value: { ...openProfile(target), target } },
  }
  // Extends `fake` itself, so a `refuse` that a test replaces is the one `handle` calls.
  return Object.assign(fake, { client, change })
}
