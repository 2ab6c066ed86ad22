import { createCall, type Transport } from '../clients/transport.ts'
import type { BridgeWorld } from '../clients/world.ts'
import type { BridgeResult } from '../contract/records.ts'
import type { ChatFilesClient, DropTicket } from './chat-files.ts'
import { captureDrops, type DropPorts } from './drops.ts'

/** Without a window, nothing can be dropped. */
export function createChatFilesClient(
  transport: Transport,
  drops?: Pick<DropPorts, 'pathsOf'> & { readonly page: EventTarget },
): ChatFilesClient {
  const call = createCall(transport, 'ERR_FILE_UNAVAILABLE')
  const onDrop =
    drops &&
    captureDrops(drops.page, {
      pathsOf: drops.pathsOf,
      capture: async (paths) =>
        (await transport.invoke({ operation: 'captureDrop', paths })) as BridgeResult<DropTicket>,
    })

  return {
    pick: (input) => call({ ...input, operation: 'pick' }),
    paste: (input) => call({ ...input, operation: 'paste' }),
    drop: (input) => call({ ...input, operation: 'drop' }),
    release: (input) => call({ ...input, operation: 'release' }),
    preview: (input) => call({ ...input, operation: 'preview' }),
    closePreview: (input) => call({ ...input, operation: 'closePreview' }),
    saveAs: (input) => call({ ...input, operation: 'saveAs' }),
    openFile: (input) => call({ ...input, operation: 'openFile' }),
    revealFile: (input) => call({ ...input, operation: 'revealFile' }),
    copyText: (input) => call({ ...input, operation: 'copyText' }),
    openLink: (input) => call({ ...input, operation: 'openLink' }),
    onDrop: onDrop ?? (() => () => {}),
  }
}

export const exposeChatFiles = ({ open, pathsOf }: BridgeWorld) => ({
  desktopChatFiles: createChatFilesClient(open('chat-files'), { page: globalThis, pathsOf }),
})
