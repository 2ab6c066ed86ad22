import { CALL_MESSAGE } from '../calls/index.ts'
import { PLACEHOLDER, TEXT_MESSAGE } from '../chat/index.ts'
import { chatProfilePart, contactsPart } from '../contacts/index.ts'
import { forwardPart } from '../forward/index.ts'
import { settingsPart } from '../settings/index.ts'
import { conversationsPart, type WorkspaceMake } from '../workspace/index.ts'

/** What an account's page is made of. A new capability adds its folder, and here its lines. */
export const WORKSPACE: WorkspaceMake = {
  threads: {
    direct: ({ desktopChat }) => desktopChat,
    group: null,
    privacy: null,
  },
  bodies: {
    text: TEXT_MESSAGE,
    image: PLACEHOLDER,
    video: PLACEHOLDER,
    album: PLACEHOLDER,
    voice: PLACEHOLDER,
    file: PLACEHOLDER,
    contact: PLACEHOLDER,
    'group-invite': PLACEHOLDER,
    call: CALL_MESSAGE,
    undecryptable: PLACEHOLDER,
    unsupported: PLACEHOLDER,
  },
  parts: [conversationsPart, contactsPart, chatProfilePart, forwardPart, settingsPart],
}
