import { execFile } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, it, onTestFinished } from 'vitest'
import { openLocalNetwork, servicesFileIn } from '../../tools/local-network/local-network.ts'
import { standIn } from '../../tools/local-network/stand-in.ts'
import { entryOf, eventually, signedIn } from '../headless/chats.ts'
import { groupsOf, memberOf } from '../headless/groups.ts'
import { openDesk } from './desk.ts'
import { PATIENCE } from './screen.ts'

const PHONE = join(import.meta.dirname, '../../dev-network/src/phone/main.ts')

async function openNetwork() {
  const dir = mkdtempSync(join(tmpdir(), 'quorl-first-run-'))
  onTestFinished(() => rmSync(dir, { recursive: true }))
  const network = await openLocalNetwork({ dir })
  onTestFinished(network.close)
  return { dir, network }
}

it('leads a newcomer from the welcome page into a chat with an answer', async () => {
  const { dir, network } = await openNetwork()
  // Where each module of the code takes up no whole number of pixels.
  const desk = await openDesk(network.net, onTestFinished, 1.25)
  const newcomer = await desk.start()

  const phone = [
    PHONE,
    '--services',
    servicesFileIn(dir),
    '--display',
    desk.desktop.env.DISPLAY ?? '',
  ]
  await Promise.all([standIn(desk.desktop, dir), promisify(execFile)(process.execPath, phone)])

  // On a busy machine the stand-in's first keys may come before the chat is open.
  await expect.poll(newcomer.lines, PATIENCE).toEqual(
    expect.arrayContaining([
      [expect.stringMatching(/!$/), 'read'],
      [expect.stringMatching(/^You wrote “.*!”/), 'theirs'],
    ]),
  )
  expect((await newcomer.lines())[0]).toEqual([expect.stringContaining('I am Ada'), 'theirs'])
}, 180_000)

it('answers in a group, too', async () => {
  const { network } = await openNetwork()
  const { desk, did } = await signedIn(network.net)
  const { id } = await eventually(() => entryOf(desk))
  const ada = desk.core().messages.getConversation(id)?.did ?? ''
  const groups = groupsOf(desk)
  await groups.ready()
  const groupId = groups.newGroupId()
  await groups.create(
    { private: false, ownerDid: did, groupId, name: 'Friends', memberDids: [ada] },
    { uploadGroupAvatarUri: async (uri) => uri, onAvatarFailure() {} },
  )

  const group = memberOf(desk, groupId)
  await group.canWrite()
  group.write('hello')
  await group.shows('hello', expect.stringMatching(/^You wrote “hello”/))
}, 180_000)
