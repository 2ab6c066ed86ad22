import type { BridgeResult, ErrorCode, WindowClient } from '../../bridge/index.ts'
import type { WindowActions } from './title-bar.tsx'

/** What the title bar's buttons do. Whether it worked shows in the window's next state. */
export function workspaceWindowActions(
  client: WindowClient,
  fail: (code: ErrorCode, operation: keyof WindowClient) => void,
): WindowActions {
  async function run(operation: keyof WindowClient, result: Promise<BridgeResult>): Promise<void> {
    const answer = await result
    if (!answer.ok) fail(answer.error.code, operation)
  }
  return {
    onMinimize: () => void run('minimize', client.minimize()),
    onMaximizedChange: (value) => void run('setMaximized', client.setMaximized(value)),
    onClose: () => void run('closeWindow', client.closeWindow()),
  }
}
