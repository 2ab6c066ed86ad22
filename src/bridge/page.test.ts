import { expect } from 'vitest'
import { openBridgedPage } from '../main/ipc/testing/page.ts'
import { maySandbox } from '../shell/engine/index.ts'
import { onDesktop } from '../shell/testing/launch.ts'
import type { ChatMessageView } from './chat/index.ts'

onDesktop('gives the page its clients, and one record for each message', async (desktop) => {
  const page = await openBridgedPage(desktop)

  const seen = await page.evaluate(async () => {
    const { desktopApp, desktopChat, desktopRuntime, desktopContacts } = bridged
    const { session, status } = await desktopApp.getIdentity()
    const opened = await desktopChat.open({ session, conversationId: '2' })
    if (!opened.ok) return opened
    const lists: (readonly ChatMessageView[])[] = []
    const drafts: string[] = []
    const { promise: drafted, resolve } = Promise.withResolvers<void>()
    await opened.value.subscribe((change) => {
      if (change.kind !== 'snapshot') return
      const { messages, composer } = change.snapshot.data
      if (messages.status === 'ready') lists.push(messages.value)
      drafts.push(composer.text)
      if (composer.text) resolve()
    })
    const command = { action: 'set-text', text: 'hello' } as const
    const receipt = await opened.value.execute({ requestId: 'r1', command })
    await drafted
    const target = { kind: 'conversation', conversationId: 'c1' } as const
    const contact = await desktopContacts.profile({ session, target })
    history.pushState(0, '', '#elsewhere')
    const late = await opened.value.getSnapshot()
    return { status, drafts, receipt, contact, late, same: lists[0] === lists[1], desktopRuntime }
  })

  expect(seen).toEqual({
    status: 'authenticated',
    drafts: ['', 'hello'],
    receipt: { ok: true, value: { outcome: 'accepted', requestId: 'r1' } },
    contact: { ok: false, error: { code: 'ERR_CAPABILITY_UNAVAILABLE' } },
    late: { ok: false, error: { code: 'ERR_IPC_CALLER' } },
    same: true,
    desktopRuntime: {
      platform: 'linux',
      shellVersion: '1.0',
      sandboxed: maySandbox(),
      diagnostics: true,
    },
  })
})
