/*
 * Takes pictures of both sides of an invitation: joining from a card in a chat, and inviting from
 * a group's panel. Each side first opens its screen by clicks and then runs through a table of
 * states, publishing each inside the page. The keys of the tables become the ends of the picture
 * names, so renaming a key renames its picture.
 */
import type { Page } from 'playwright-core'
import type { GroupInviteSnapshot, GroupJoinState } from '../../bridge/groups/index.ts'
import { fakeMessage } from './fake-chat.ts'
import { openChat } from './open-chat.ts'
import { openGroupPanel } from './open-group-panel.ts'

type Shoot = (name: string) => Promise<unknown>

const card = {
  kind: 'group-invite',
  name: '周末徒步小分队',
  privacy: false,
  memberCount: 12,
  state: 'open',
  expired: false,
} as const
const preview = {
  kind: 'privacy',
  name: '一个名字长得在哪里都放不下的群，真的非常非常长',
  mode: 'direct',
} as const

/**
 * Two entries share the phase failed: the one with a preview failed while submitting, the one
 * without it while loading, so there is no group to show. The states are published whole, so none
 * inherits a preview from the one before.
 */
const JOINING: Readonly<Record<string, GroupJoinState>> = {
  submitting: { phase: 'submitting', preview, requestId: '1' },
  submitted: { phase: 'submitted', preview },
  failed: { phase: 'failed', preview, error: { code: 'ERR_GROUP_JOIN_SUBMIT' } },
  unread: { phase: 'failed', error: { code: 'ERR_GROUP_JOIN_LOAD' } },
  invalid: { phase: 'invalid' },
  full: { phase: 'full' },
}

/** The way into a group from a message. */
export async function groupJoining(page: Page, shoot: Shoot): Promise<void> {
  await openChat(page, [fakeMessage({ id: '1', body: card })])
  // The card must be clicked first, as the loop merely changes the state of what this opens.
  await page.getByRole('button', { name: '加入群聊' }).click()
  await shoot('group-join')
  for (const [name, state] of Object.entries(JOINING)) {
    await page.evaluate((state) => program.groupInvites.joining.publish(state), state)
    await shoot(`group-join-${name}`)
  }
}

/**
 * These are partial changes, and the order counts: elsewhere turns the kind to privacy, and the
 * entry after it doesn't set it back.
 */
const LINKS: Readonly<Record<string, Partial<GroupInviteSnapshot>>> = {
  saved: { saveQr: { status: 'saved' } },
  expired: { link: { status: 'ready', value: { status: 'expired' } } },
  elsewhere: {
    kind: 'privacy',
    link: { status: 'ready', value: { status: 'not-on-this-device' } },
  },
  failed: { link: { status: 'failed', error: { code: 'ERR_GROUP_INVITE_LOAD' } } },
}

/** How others are invited into a group, in the system's language. None of it is found by its texts. */
export async function groupInvite(page: Page, shoot: Shoot): Promise<void> {
  const { row } = await openGroupPanel(page)
  await row('invite').click()
  await shoot('group-invite')
  // Told apart by position, not by text: the first button leads to the expiry and the last to a
  // new link.
  const management = page.locator('.group-invite-management button')
  await management.first().click()
  await shoot('group-invite-expiry')
  // Closes what the first button opened before the last one is clicked.
  await page.keyboard.press('Escape')
  await management.last().click()
  await shoot('group-invite-regenerate')
  await page.keyboard.press('Escape')
  for (const [name, changes] of Object.entries(LINKS)) {
    await page.evaluate((changes) => program.groupInvites.change(changes), changes)
    await shoot(`group-invite-${name}`)
  }
}
