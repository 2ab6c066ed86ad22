import { expect, it, onTestFinished, vi } from 'vitest'
import type { ConversationEntry } from '../../bridge/conversations/index.ts'
import type { LoadState } from '../../bridge/index.ts'
import { WORKSPACE } from '../start/features.ts'
import { latest } from '../state/index.ts'
import { createFakeBridge } from '../testing/fake-bridge.ts'
import { fakeEntry } from '../testing/fake-conversations.ts'
import { openWorkspace as openWithParts } from './open-workspace.ts'
import { createWorkspace } from './workspace.ts'
import { selectedChat, unreadTotal } from './workspace-view.ts'

const preview = { text: 'hello', timestamp: 1, failed: false }

function openWorkspace(...entries: Partial<ConversationEntry>[]) {
  const { bridge, conversations } = createFakeBridge({ account: 'did:vq:alice' })
  const publish = (state: LoadState<readonly ConversationEntry[]>) =>
    conversations.query.publish({ connection: 'connected', conversations: state })
  const list = (...rows: Partial<ConversationEntry>[]) =>
    publish({ status: 'ready', value: rows.map(fakeEntry) })
  list(...entries)
  const workspace = createWorkspace(bridge)
  onTestFinished(workspace.close)
  return {
    ...workspace,
    conversations,
    publish,
    list,
    names: () => latest(workspace.view.get().conversations)?.map(({ name }) => name),
    chat: () => selectedChat(workspace.view.get())?.name,
    toast: () => workspace.view.get().toast,
  }
}

const muteConsole = () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  onTestFinished(() => warn.mockRestore())
  return warn
}

it('counts what is unread outside muted chats, however much it is', () => {
  const { view } = openWorkspace({ unread: 3, muted: true }, { unread: 2 }, { unread: 250 })
  expect(unreadTotal(view.get())).toBe(252)
})

it('keeps the rows and the open chat while the list loads anew, and when that fails', () => {
  const { publish, select, names, chat, view } = openWorkspace({ name: 'Bob', preview })
  select('1')
  for (const state of [
    { status: 'loading' },
    { status: 'failed', error: { code: 'ERR_LOAD' } },
  ] as const) {
    publish(state)
    expect([names(), chat(), view.get().conversations.status]).toEqual([
      ['Bob'],
      'Bob',
      state.status,
    ])
  }
})

it.each(['error', 'invalidated'] as const)('closes the chat with its list: %s', (kind) => {
  const { conversations, select, names, chat } = openWorkspace({ name: 'Bob', preview })
  select('1')
  conversations.query.emit({ kind, error: { code: 'ERR_UNAUTHENTICATED' } })
  expect([names(), chat()]).toEqual([undefined, undefined])
})

it('keeps a chat open that has no message yet, although it leaves the list', () => {
  const { list, select, chat } = openWorkspace({ name: 'Bob' })
  select('1')
  list()
  expect(chat()).toBe('Bob')

  list({ name: 'Bobby', preview })
  expect(chat()).toBe('Bobby')
  select('1')
  list()
  expect(chat()).toBeUndefined()
  list({ name: 'Bobby', preview })
  expect(chat()).toBe('Bobby')
})

it('opens a chat with a contact that the list has only later', () => {
  const { list, select, chat } = openWorkspace()
  select('1', { name: 'Bob' })
  expect(chat()).toBe('Bob')
  list({ name: 'Robert', preview })
  expect(chat()).toBe('Robert')
})

it('opens a group that has no message yet, for as long as the list has none of it', () => {
  const { list, select, leaveChat, chat } = openWorkspace()
  select('1', { kind: 'group', name: 'Friends' })
  leaveChat('2')
  expect(chat()).toBe('Friends')
  leaveChat('1')
  expect(chat()).toBeUndefined()

  select('1', { kind: 'group', name: 'Friends' })
  list({ kind: 'group', name: 'Old friends' })
  expect(chat()).toBe('Old friends')
  list()
  expect(chat()).toBeUndefined()
})

it.each([
  ['a code that everybody may see', 'ERR_UNAUTHENTICATED', 'ERR_UNAUTHENTICATED'],
  ['anything else', 'ERR_SOCKET 10.0.0.1', 'ERR_WORKSPACE_SUBSCRIBE'],
])('shows why there is no list: %s', async (_, message, code) => {
  const warn = muteConsole()
  const { desktopWindow, desktopConversations } = createFakeBridge().bridge
  const subscribe = () => Promise.reject(new Error(message))
  const workspace = createWorkspace({
    desktopWindow,
    desktopConversations: { ...desktopConversations, subscribe },
  })
  onTestFinished(workspace.close)

  await vi.waitFor(() =>
    expect(workspace.view.get().conversations).toEqual({ status: 'failed', error: { code } }),
  )
  expect(warn.mock.lastCall?.[1]).toEqual({ code, scope: 'conversations' })
})

it('tells the user that something failed, and the console what', () => {
  const warn = muteConsole()
  const { view, onError, onUnavailable, dismissToast } = openWorkspace()
  const toast = () => view.get().toast

  onError('ERR_CONVERSATIONS_COMMAND')
  expect(toast()).toEqual({ id: 1, message: '操作失败' })
  expect(warn.mock.lastCall).toEqual([
    '[desktop-workspace] operation_failed',
    { code: 'ERR_CONVERSATIONS_COMMAND' },
  ])

  onUnavailable()
  dismissToast(1)
  expect(toast()).toEqual({ id: 2, message: '暂未开放' })
})

it('closes its parts with it', () => {
  const close = vi.fn()
  const { bridge } = createFakeBridge()
  const session = { account: 'did:vq:alice', generation: 1 }
  const make = { ...WORKSPACE, parts: [() => ({ close })] }
  openWithParts({ bridge, session, locale: 'en', make }).close()
  expect(close).toHaveBeenCalledOnce()
})
