/*
 * Tests how the profile of the signed-in account is merged, published and shown while several
 * devices and slow services interfere. Each test builds a profile over in-memory storage and
 * services, replaces the ports it cares about, and then compares the snapshot with what was
 * written, pushed or displayed. Many cases run a second action from inside a port, so that it
 * falls exactly between a request and its answer.
 */
import { expect, it } from 'vitest'
import {
  createMyProfile,
  type MyProfile,
  type MyProfilePorts,
  type MyProfileRecord,
} from './index.ts'

const NOW = 1000
const [alice, bob] = ['a'.repeat(32), 'b'.repeat(32)]
const photo = 'avatar/0123'

/** Alice's profile before services that know it already, and take everything. */
async function profileOf(stored: MyProfileRecord = {}, changed: Partial<MyProfilePorts> = {}) {
  const disk = new Map([[`my-profile.${alice}`, JSON.stringify(stored)]])
  const pushed: [string | undefined, string | undefined, number][] = []
  // Nickname and avatar publications share this function and one list, so the list shows their
  // order across both. It accepts any version and returns it unchanged.
  const push: MyProfilePorts['pushProfile'] = async (_, { nickname, avatarRef }, version) => {
    pushed.push([nickname, avatarRef, version])
    return { version }
  }
  const shown: string[] = []
  const profile = createMyProfile({
    AsyncStorage: {
      getItem: async (key) => disk.get(key) ?? null,
      setItem: async (key, text) => void disk.set(key, text),
      removeItem: async (key) => void disk.delete(key),
    },
    fetchMyProfileFromServer: async () => stored,
    getProfileStrict: async () => stored,
    pushProfile: push,
    pushAvatarProfileWithRetry: push,
    setUsernameOnNs: async () => ({ ok: true }),
    loadAvatar: async () => ({
      clearOwnAvatarDisplay: async (did, removeFiles) => void shown.push(`${did} ${removeFiles}`),
    }),
    loadAvatarCache: async () => ({
      rememberOwnAvatar: async (did, ref) => void shown.push(`${did} ${ref}`),
    }),
    serverTimeNow: () => NOW,
    ...changed,
  })
  await profile.loadMyProfileForDid(alice)
  await profile.hydrateMyProfileFromServer(alice)
  return Object.assign(profile, { disk, pushed, shown })
}

// The version settles the nickname but not the username. At version 1 against 5 the nickname
// stays, yet the server's username is taken. A missing username leaves the local one alone, while
// an empty one means that it was released.
it.each<[string, MyProfileRecord, MyProfileRecord]>([
  [
    'an edit as old as its own',
    { nickname: 'x', version: 5 },
    { nickname: 'a', username: 'ann', version: 5 },
  ],
  ['a newer edit', { nickname: 'x', version: 6 }, { nickname: 'x', username: 'ann', version: 6 }],
  ['a newer edit that removed the name', { version: 6 }, { username: 'ann', version: 6 }],
  ['a username', { username: 'al', version: 1 }, { nickname: 'a', username: 'al', version: 5 }],
  ['that the username was released', { username: '', version: 1 }, { nickname: 'a', version: 5 }],
])("takes from the account's other devices what they know better: %s", async (_, server, after) => {
  const { profileSnapshot, disk } = await profileOf(
    { nickname: 'a', username: 'ann', version: 5 },
    { fetchMyProfileFromServer: async () => server },
  )
  expect(profileSnapshot()).toEqual(after)
  // The merged record must be on disk too, or the next start would bring back the old one.
  expect(JSON.parse(disk.get(`my-profile.${alice}`) ?? '')).toEqual(after)
})

it('shows a nickname at once, and sends the last of several though one fails', async () => {
  // Makes the first publication fail and the later ones succeed.
  let isOnline = false
  const { setMyNickname, setMyAvatarRef, profileSnapshot, pushed } = await profileOf(
    { nickname: 'a', version: NOW },
    {
      async pushProfile(_, { nickname, avatarRef }, version) {
        pushed.push([nickname, avatarRef, version])
        if (isOnline) return { version }
        isOnline = true
        throw new Error('ERR_NETWORK')
      },
    },
  )
  // Each family is one visible character made of eight UTF-16 units. Twenty of them, 160 units,
  // are accepted while 21 plain letters are not, so the limit counts visible characters.
  const family = '👨‍👩‍👧'.repeat(20)
  setMyNickname(' b ')
  setMyNickname(family)
  expect(() => setMyNickname('x'.repeat(21))).toThrow('昵称超过 20 个输入单位')
  expect(profileSnapshot().nickname).toBe(family)

  await setMyAvatarRef('builtin:fox')
  // The first nickname is overtaken before it is sent. The stored version equals the clock, 1000,
  // so the next is 1001; the failed attempt is repeated with that same number, and the avatar
  // follows with 1002.
  expect(pushed).toEqual([
    [family, undefined, NOW + 1],
    [family, undefined, NOW + 1],
    [family, 'builtin:fox', NOW + 2],
  ])
})

// The interruption happens while the avatar is being published. The publication itself succeeds,
// but the call must still reject, and the photo must not be remembered for display.
it.each<[string, string, (profile: MyProfile) => unknown, MyProfileRecord]>([
  ['another account signs in', '头像保存时身份已切换', (it) => it.loadMyProfileForDid(bob), {}],
  [
    'another device is faster',
    '已有更新的本人资料',
    (it) => it.hydrateMyProfileFromServer(alice),
    { nickname: 'x', version: NOW + 9 },
  ],
])('does not show an avatar when %s meanwhile', async (_, why, meanwhile, after) => {
  let server: MyProfileRecord = {}
  const profile = await profileOf(
    { nickname: 'a' },
    {
      fetchMyProfileFromServer: async () => server,
      async pushAvatarProfileWithRetry(_did, _fields, version) {
        // Set before the interruption, so that a hydration started there already finds the newer
        // record with version 1009.
        server = { nickname: 'x', version: NOW + 9 }
        await meanwhile(profile)
        return { version }
      },
    },
  )
  await expect(profile.setMyAvatarRef(photo)).rejects.toThrow(why)
  expect([profile.profileSnapshot(), profile.shown]).toEqual([after, []])
})

it('keeps a nickname that was set before the local copy was read', async () => {
  const { loadMyProfileForDid, setMyNickname, hydrateMyProfileFromServer, profileSnapshot } =
    await profileOf({ nickname: 'a' })
  // Deliberately not awaited: the nickname is set while the read from disk is still under way, and
  // the stored one must not replace it afterwards.
  void loadMyProfileForDid(alice)
  void setMyNickname('b')
  await hydrateMyProfileFromServer(alice)
  expect(profileSnapshot().nickname).toBe('b')
})

it('keeps a nickname that is on its way when an older one of another device arrives', async () => {
  let server: MyProfileRecord = { nickname: 'a', version: 5 }
  const profile = await profileOf(server, {
    fetchMyProfileFromServer: async () => server,
    getProfileStrict: async () => server,
    async pushProfile(_did, { nickname }, version) {
      // While the new nickname is on its way, the server answers with another at version 6. That
      // is below the 1000 of the pending edit, so the nickname must survive.
      server = { nickname: 'x', avatarRef: photo, version: 6 }
      await profile.hydrateMyProfileFromServer(alice)
      server = { nickname, avatarRef: photo, version }
      return { version }
    },
  })
  await profile.setMyNickname('b')
  const after = { nickname: 'b', avatarRef: photo, version: NOW }
  // The photo exists only on the server, so the test waits until it has been taken over without
  // the nickname being lost.
  await expect.poll(profile.profileSnapshot).toEqual(after)
})

it.each<[string, MyProfileRecord]>([
  ['a new device', {}],
  ['one that has missed the last change', { nickname: 'x', avatarRef: 'builtin:owl', version: 3 }],
])('does not undo what it has not seen yet: %s', async (_, stored) => {
  // The published record is ahead of what this device has stored. Changing one field must carry
  // over the other from here: the avatar goes out with nickname a, not with x or none.
  const published = { nickname: 'a', avatarRef: photo, version: 5 }
  const ports = { getProfileStrict: async () => published }
  // Two separate profiles, because the first change would teach a shared one what was published.
  const [one, other] = [await profileOf(stored, ports), await profileOf(stored, ports)]
  await one.setMyAvatarRef('builtin:fox')
  expect(one.pushed).toEqual([['a', 'builtin:fox', NOW]])

  await other.setMyNickname('b')
  await expect
    .poll(other.profileSnapshot)
    .toEqual({ nickname: 'b', avatarRef: photo, version: NOW })
})

// The look at the published profile fails for both. The one with version 5 publishes all the same;
// the one without a version might overwrite fields it has never seen, so it rejects and pushes
// nothing.
it('publishes an avatar without a look at the profile only where that was seen before', async () => {
  const ports = { getProfileStrict: () => Promise.reject(new Error('ERR_TIMEOUT')) }
  const [known, fresh] = [await profileOf({ version: 5 }, ports), await profileOf({}, ports)]
  await known.setMyAvatarRef(photo)
  await expect(fresh.setMyAvatarRef(photo)).rejects.toThrow('ERR_TIMEOUT')
  expect([known.pushed.length, fresh.pushed.length]).toEqual([1, 0])
})

it('has a username only once it was given out', async () => {
  // The first request is turned down and the second granted. The blank username at the end must
  // not ask a third time, since there is none left to release.
  const outcomes = [{ ok: false, reason: 'conflict' }, { ok: true }] as const
  let asked = 0
  const { setMyUsername, profileSnapshot } = await profileOf(
    { username: 'al' },
    { setUsernameOnNs: async () => outcomes[asked++] },
  )
  expect(await setMyUsername('bo')).toEqual(outcomes[0])
  expect(profileSnapshot().username).toBe('al')
  await setMyUsername('')
  await setMyUsername(' ')
  expect([profileSnapshot().username, asked]).toEqual([undefined, 2])
})

type Step = (profile: MyProfile) => unknown
it.each<[string, Step, Step, MyProfileRecord]>([
  [
    'the profile of an account that was left',
    (it) => it.hydrateMyProfileFromServer(alice),
    (it) => it.loadMyProfileForDid(bob),
    {},
  ],
  [
    'the username of an account that was left',
    (it) => it.setMyUsername('bo'),
    (it) => it.loadMyProfileForDid(bob),
    {},
  ],
  [
    'a username that was released',
    (it) => it.hydrateMyProfileFromServer(alice),
    (it) => it.setMyUsername(''),
    { nickname: 'a', version: 5 },
  ],
])('does not show what comes too late: %s', async (_, ask, change, after) => {
  let meanwhile: (() => unknown) | undefined
  // Runs the waiting step before it gives the answer, as if the service had been slow. During
  // setup no step is set, so the answers come straight away.
  const late = <T>(answer: T) => {
    return async () => {
      const step = meanwhile
      // Cleared before the step runs, because releasing the username goes through such a port
      // again and would otherwise start the same step over.
      meanwhile = undefined
      await step?.()
      return answer
    }
  }
  const stored = { nickname: 'a', username: 'al', version: 5 }
  const profile = await profileOf(stored, {
    fetchMyProfileFromServer: late(stored),
    setUsernameOnNs: late({ ok: true } as const),
  })
  meanwhile = () => change(profile)
  await ask(profile)
  expect(profile.profileSnapshot()).toEqual(after)
})

// A photo is remembered, while a built-in avatar or none at all clears the display. The flag is
// false both times, so the files are not asked to be removed.
it('has the last photo kept, until there is none', async () => {
  let server: MyProfileRecord = {}
  const { shown, setMyAvatarRef, hydrateMyProfileFromServer } = await profileOf(
    {},
    { fetchMyProfileFromServer: async () => server },
  )
  const wanted = [`${alice} ${photo}`, `${alice} false`]
  await setMyAvatarRef(photo)
  await setMyAvatarRef('builtin:fox')
  await expect.poll(() => shown).toEqual(wanted)

  await setMyAvatarRef(photo)
  // A newer record without an avatar, as if another device had removed it, must have the same
  // effect as choosing a built-in one here.
  server = { version: NOW + 9 }
  await hydrateMyProfileFromServer(alice)
  await expect.poll(() => shown).toEqual([...wanted, ...wanted])
})

// The read fails, which is not the same as finding nothing. Although the server offers version 9,
// no write may follow, or an unsent edit on disk would be lost.
it('replaces nothing that it cannot read, as that may never have been sent', async () => {
  const written: string[] = []
  await profileOf(
    {},
    {
      AsyncStorage: {
        getItem: () => Promise.reject(new Error('EIO')),
        setItem: async (key) => void written.push(key),
        removeItem: async () => {},
      },
      fetchMyProfileFromServer: async () => ({ nickname: 'x', version: 9 }),
    },
  )
  expect(written).toEqual([])
})

it('leaves nothing behind', async () => {
  const { clearMyProfileForDid, profileSnapshot, disk, shown } = await profileOf({ nickname: 'a' })
  await clearMyProfileForDid(alice)
  // Here the flag is true: clearing the account also removes the avatar files, besides the stored
  // record and the snapshot.
  expect([profileSnapshot(), disk.size, shown]).toEqual([{}, 0, [`${alice} true`]])
})
