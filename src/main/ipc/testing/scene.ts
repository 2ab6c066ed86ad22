// Bundled on its own: a program of the shell's tests loads it and has a page that can ask it things.
import type { Shell, ShellWindow } from '../../../shell/index.ts'
import { createChatServer } from '../../features/chat/index.ts'
import { createProductWindow, installDesktopIpc } from '../index.ts'
import { openOwner } from './owner.ts'
import { createThread, message } from './thread.ts'

/** A conversation has as many messages as its id says. */
export async function openScene(shell: Shell, window: ShellWindow, entryUrl: string) {
  const { owner } = await openOwner()
  const ipc = installDesktopIpc(shell.ipc, {
    owner,
    entryUrl,
    hasPairLogin: false,
    removalPending: () => false,
    features: [
      () => ({
        chat: createChatServer(owner, async (scope) => {
          const { thread, show } = createThread(scope)
          const length = Number(scope.conversationId)
          show(Array.from({ length }, (_, index) => message(`${index}`, 'so they say')))
          return thread
        }),
      }),
    ],
  })
  ipc.attach(
    window.page,
    createProductWindow(window, 'linux', () => 'minimize'),
  )
}
