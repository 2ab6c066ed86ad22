import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, it, onTestFinished, vi } from 'vitest'
import {
  aliceAndBob,
  eventually,
  openNetwork,
  refused,
  signedIn,
} from '../../../../test/headless/chats.ts'
import type { Desk } from '../../../../test/headless/desk.ts'
import { accountSession, given } from '../../../../test/headless/forms.ts'
import { readCode } from '../../../../tools/desktop/read-code.ts'
import type { MyProfileCommand } from '../../../bridge/profile/index.ts'
import { createImagePickers } from '../../account/avatars/index.ts'

vi.setConfig({ testTimeout: 60_000 })

let requests = 0

/** The settings of a window, as the page reads and drives them. */
async function settingsOf(desk: Desk) {
  const opened = await desk.profiles.mine({ session: desk.session() })
  if (!opened.ok) throw new Error(opened.error.code)
  const handle = opened.value

  async function view() {
    const answer = await handle.getSnapshot()
    if (!answer.ok) throw new Error(answer.error.code)
    return answer.value.data
  }
  const run = (command: MyProfileCommand, requestId = `request ${requests++}`) =>
    handle.execute({ requestId, command })

  /** Completes when it is saved, or the editor shows why not. */
  async function submit(requestId?: string) {
    const answer = await run({ action: 'submit-editor' }, requestId)
    const isSaving = expect.objectContaining({ phase: 'saving' })
    await eventually(async () => expect((await view()).editor).not.toEqual(isSaving))
    return answer
  }
  async function edit(field: 'nickname' | 'username', value: string) {
    await run({ action: 'begin-edit', field })
    await run({ action: `set-${field}`, value })
    return submit(`save ${value}`)
  }
  return { ...handle, view, run, submit, edit }
}

/** A user who chooses this file whenever they are asked for a picture. */
function withFolder() {
  const folder = mkdtempSync(join(tmpdir(), 'quorl-profile-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const picture = join(folder, 'picture')
  const avatarPickers = createImagePickers({
    dialogs: { open: async () => [picture] },
    openPage: () => ({ id: 7, destroyed: false }),
  })
  return { folder, picture, desktop: { avatarPickers } }
}

it('shows others a new nickname, username and picture, and refuses what cannot be', async () => {
  const { picture, desktop } = withFolder()
  const net = await openNetwork()
  const { desk, did } = await signedIn(net, undefined, desktop)
  net.phone.present(net.phone.createAccount(), { username: 'barbara' })
  const settings = await settingsOf(desk)
  const published = () => net.state.accounts.get(did)?.profile

  await settings.edit('nickname', ` Ann ${'x'.repeat(30)}`)
  expect(await settings.view()).toMatchObject({
    profile: { value: { title: `Ann ${'x'.repeat(15)}` } },
    editor: { status: 'closed' },
    notice: { kind: 'nickname-saved' },
  })
  await eventually(() => expect(published()?.nickname).toBe(`Ann ${'x'.repeat(15)}`))

  expect(await settings.edit('username', 'ann')).toEqual(refused('ERR_INVALID_STATE'))
  expect((await settings.view()).editor).toMatchObject({ issue: 'too-short' })
  await settings.run({ action: 'set-username', value: 'barbara' })
  await settings.submit()
  expect((await settings.view()).editor).toMatchObject({ phase: 'editing', issue: 'taken' })
  await settings.run({ action: 'set-username', value: 'annabel' })
  await settings.submit()
  expect((await settings.view()).profile).toMatchObject({ value: { username: 'annabel' } })

  await settings.run({ action: 'begin-edit', field: 'avatar' })
  writeFileSync(picture, 'no picture')
  expect(await settings.avatars.pick()).toMatchObject({
    value: { kind: 'rejected', issue: 'unreadable' },
  })
  const red = { width: 600, height: 300, channels: 3, background: 'red' } as const
  writeFileSync(picture, await sharp({ create: red }).jpeg().toBuffer())
  const picked = await settings.avatars.pick()
  if (!picked.ok || picked.value.kind !== 'selected') throw new Error('nothing was picked')
  const { avatar } = picked.value
  const preview = await desk.avatar(avatar.displayUrl)
  expect(await sharp(preview?.body).metadata()).toMatchObject({ format: 'png', width: 320 })
  const { displayUrl, ...choice } = avatar
  await settings.run({ action: 'set-avatar', avatar: choice })

  // The file is sent once, however often the profile has to be.
  const uploads = net.faults.on({ path: 'PUT /objects/' }, { delay: 0 })
  const away = { status: 403, code: 'ERR_FORBIDDEN' }
  const fault = net.faults.on({ path: '/v1/profile/put', account: did }, away)
  await settings.submit()
  expect((await settings.view()).editor).toMatchObject({
    phase: 'failed',
    error: { code: 'ERR_PROFILE_SAVE_FAILED' },
  })
  fault.lift()
  await settings.submit()
  expect((await settings.view()).notice).toMatchObject({ kind: 'avatar-saved' })
  expect(uploads.hits).toBe(1)
  expect(published()?.avatarUrl).toMatch(/^avatar\/[0-9a-f]{64}$/)
  expect((await desk.avatar(displayUrl))?.status).toBe(404)

  await settings.run({ action: 'begin-edit', field: 'avatar' })
  const wrong = { kind: 'builtin', id: 'animals-99' } as const
  expect(await settings.run({ action: 'set-avatar', avatar: wrong })).toEqual(
    refused('ERR_FILE_GRANT'),
  )
  await settings.run({ action: 'set-avatar', avatar: { kind: 'builtin', id: 'animals-02' } })
  await settings.submit()
  expect(published()?.avatarUrl).toBe('builtin:animals-02')
})

/** Pictures that differ, without asking for a file. */
function withPictures() {
  const pickOriginal = async () => {
    const bytes = Uint8Array.of(requests++)
    return { bytes, preview: bytes }
  }
  return { avatarPickers: { pickOriginal, pickSquare: async () => null } }
}

async function savePicture(settings: Awaited<ReturnType<typeof settingsOf>>) {
  await settings.run({ action: 'begin-edit', field: 'avatar' })
  const picked = given(await settings.avatars.pick())
  const grant = picked.kind === 'selected' ? picked.avatar.grant : ''
  await settings.run({ action: 'set-avatar', avatar: { kind: 'local', grant } })
  return settings.run({ action: 'submit-editor' })
}

it.each([
  ['is uploaded', 'PUT /objects/', false],
  ['waits for the profile that it changes', '/v1/profile/get', false],
  ['is written', '/v1/profile/put', true],
])(
  'keeps a picture whose form is closed while it %s, and lets it be cancelled until it is written',
  async (_, path, isFinal) => {
    const net = await openNetwork()
    const { desk, did } = await signedIn(net, undefined, withPictures())
    const published = () => net.state.accounts.get(did)?.profile?.avatarUrl
    const settings = await settingsOf(desk)
    const late = net.faults.on({ path }, { delay: 300 })

    await savePicture(settings)
    await eventually(() => expect(late.hits).toBeGreaterThan(0))
    await settings.run({ action: 'cancel-editor' })
    expect((await settings.view()).editor.status).toBe(isFinal ? 'avatar' : 'closed')
    await eventually(async () => expect((await settings.view()).isSaving).toBe(false))
    const before = published()
    expect(before !== undefined).toBe(isFinal)

    const hits = late.hits
    await savePicture(settings)
    await eventually(() => expect(late.hits).toBeGreaterThan(hits))
    settings.close()
    await eventually(() => expect(published()).toMatch(/^avatar\//))
    await eventually(() => expect(published()).not.toBe(before))
  },
)

it('holds up nothing while a picture is on its way, and keeps the one that was chosen last', async () => {
  const { net, alice } = await aliceAndBob(withPictures())
  const { desk, chat, did } = alice
  const published = () => net.state.accounts.get(did)?.profile
  const settings = await settingsOf(desk)
  const first = net.faults.on({ path: 'PUT /objects/', times: 1 }, 'silent')
  await savePicture(settings)
  await eventually(() => expect(first.hits).toBe(1))
  await settings.run({ action: 'leave-editor' })
  await settings.run({ action: 'begin-edit', field: 'avatar' })
  await settings.run({ action: 'set-avatar', avatar: { kind: 'builtin', id: 'animals-02' } })
  await settings.submit()
  expect(await settings.view()).toMatchObject({ notice: { kind: 'avatar-saved' } })
  await eventually(async () => expect((await settings.view()).isSaving).toBe(false))
  expect(published()?.avatarUrl).toBe('builtin:animals-02')

  const silent = net.faults.on({ path: 'PUT /objects/' }, 'silent')
  await savePicture(settings)
  await eventually(() => expect(silent.hits).toBe(1))
  await settings.run({ action: 'leave-editor' })
  const { conversationId } = chat
  const session = accountSession(desk)
  const mute = { action: 'set-muted', value: true, session, conversationId } as const
  expect(await desk.conversations.perform(mute)).toEqual({ ok: true })
  await desk.owner.use(session, async () => {})
  await settings.edit('nickname', 'Ann')
  await settings.edit('username', 'annabel')
  await eventually(() => expect(published()).toMatchObject({ nickname: 'Ann' }))
  expect(await settings.view()).toMatchObject({
    notice: { kind: 'username-saved' },
    isSaving: true,
  })
})

it('sends its card to a chat, and saves a code that reads back', async () => {
  const { folder } = withFolder()
  const file = join(folder, 'code.png')
  const save = vi.fn<(id: number, name: string) => Promise<string | null>>(async () => null)
  const { alice, bob } = await aliceAndBob({ fileHost: { save } })
  const settings = await settingsOf(alice.desk)
  const account = alice.did.slice(7)
  await settings.edit('nickname', 'Ann')

  expect(await settings.saveCardQr()).toEqual({ ok: true, value: { kind: 'cancelled' } })
  save.mockResolvedValue(file)
  expect(await settings.saveCardQr()).toEqual({ ok: true, value: { kind: 'saved' } })
  expect(save).toHaveBeenLastCalledWith(7, `card-${account.slice(0, 8)}.png`)
  expect((await sharp(readFileSync(file)).metadata()).width).toBe(512)
  expect(readCode(readFileSync(file))).toBe(`quorl://did/${account}`)

  await settings.run({ action: 'begin-share-card' })
  expect(await settings.saveCardQr()).toEqual(refused('ERR_BUSY'))
  expect(await settings.run({ action: 'begin-edit', field: 'avatar' })).toEqual(
    refused('ERR_INVALID_STATE'),
  )
  const targets = await settings.targets({ source: 'recent', query: '', cursor: null })
  const targetIds = targets.ok ? targets.value.items.map(({ id }) => id) : []
  await settings.run({ action: 'submit-share-card', targetIds }, 'share')
  await eventually(async () =>
    expect(await settings.view()).toMatchObject({
      share: { status: 'closed' },
      notice: { kind: 'card-shared', requestId: 'share' },
    }),
  )
  await eventually(async () =>
    expect((await bob.chat.rows()).at(-1)?.body).toMatchObject({ kind: 'contact', name: 'Ann' }),
  )
})

it('offers the card again after one that had failed was sent from its chat', async () => {
  const { net, alice } = await aliceAndBob()
  const settings = await settingsOf(alice.desk)
  const statusIs = (status: string) =>
    eventually(async () => expect((await settings.view()).share.status).toBe(status))
  await settings.run({ action: 'begin-share-card' })
  await settings.targets({ source: 'recent', query: '', cursor: null })
  const refusal = { code: 'ERR_CALL_NOT_ALLOWED' }
  const fault = net.faults.on({ push: true, account: alice.did }, refusal)
  await settings.run({ action: 'submit-share-card', targetIds: [alice.chat.conversationId] })
  await statusIs('partial-failure')
  fault.lift()

  const messageId = (await alice.chat.rows()).at(-1)?.id ?? ''
  await alice.chat.run({ action: 'retry-message', messageId })
  await statusIs('closed')
  await settings.run({ action: 'begin-share-card' })
  await statusIs('choosing')
})

it('sends a card although its dialog is left before there is a relay', async () => {
  const { net, alice, bob } = await aliceAndBob()
  const settings = await settingsOf(alice.desk)
  await settings.run({ action: 'begin-share-card' })
  await settings.targets({ source: 'recent', query: '', cursor: null })
  const outage = net.faults.on({ push: true, account: alice.did }, 'cut')
  await settings.run({ action: 'submit-share-card', targetIds: [alice.chat.conversationId] })
  await eventually(() => expect(outage.hits).toBeGreaterThan(0))
  expect((await settings.view()).share.status).toBe('sending')
  await settings.run({ action: 'close-share-card' })
  await settings.run({ action: 'begin-edit', field: 'nickname' })
  expect(await settings.view()).toMatchObject({
    share: { status: 'closed' },
    editor: { status: 'nickname' },
  })

  outage.lift()
  await eventually(async () =>
    expect((await bob.chat.rows()).at(-1)?.body).toMatchObject({ kind: 'contact' }),
  )
})
