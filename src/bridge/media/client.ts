import { createCall, type Transport } from '../clients/transport.ts'
import type { BridgeWorld } from '../clients/world.ts'
import type { ChatFilesClient } from './chat-files.ts'

export function createChatFilesClient(transport: Transport): ChatFilesClient {
  const call = createCall(transport, 'ERR_FILE_UNAVAILABLE')
  return { openLink: (input) => call({ ...input, operation: 'openLink' }) }
}

export const exposeMedia = ({ open }: BridgeWorld) => ({
  desktopChatFiles: createChatFilesClient(open('chat-files')),
})
