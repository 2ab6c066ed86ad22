/*
 * Gathers what the feature folders export into the one object that the workspace is made from:
 * threads by kind of conversation, bodies by kind of message, and a list of parts. It is built
 * once, when the module loads, so each workspace that mounts gets the same object, with the result
 * of the same createSettingsPart call.
 */
import { CALL_MESSAGE } from '../calls/index.ts'
import { CONTACT_MESSAGE, cardsPart, INVITE_MESSAGE, LINKED_TEXT } from '../cards/index.ts'
import { PLACEHOLDER } from '../chat/index.ts'
import { chatProfilePart, contactsPart } from '../contacts/index.ts'
import { forwardPart } from '../forward/index.ts'
import {
  groupChatPart,
  groupCreationPart,
  groupInfoPart,
  groupInvitesPart,
  groupMembersPart,
  groupThreads,
} from '../groups/index.ts'
import { FILE_MESSAGE, mediaPart, VISUAL_MESSAGE, VOICE_MESSAGE } from '../media/index.ts'
import { createSettingsPart } from '../settings/index.ts'
import { conversationsPart, type WorkspaceMake } from '../workspace/index.ts'

/** What an account's page is made of. A new capability adds its folder, and here its lines. */
export const WORKSPACE: WorkspaceMake = {
  threads: {
    // Gives the desktopChat of its argument as it is, while the other two kinds share
    // groupThreads.
    direct: ({ desktopChat }) => desktopChat,
    group: groupThreads,
    privacy: groupThreads,
  },
  bodies: {
    text: LINKED_TEXT,
    image: VISUAL_MESSAGE,
    video: VISUAL_MESSAGE,
    album: VISUAL_MESSAGE,
    voice: VOICE_MESSAGE,
    file: FILE_MESSAGE,
    contact: CONTACT_MESSAGE,
    'group-invite': INVITE_MESSAGE,
    call: CALL_MESSAGE,
    undecryptable: PLACEHOLDER,
    unsupported: PLACEHOLDER,
  },
  parts: [
    conversationsPart,
    contactsPart,
    chatProfilePart,
    cardsPart,
    forwardPart,
    mediaPart,
    createSettingsPart(),
    groupChatPart,
    groupCreationPart,
    groupInfoPart,
    groupInvitesPart,
    groupMembersPart,
  ],
}
