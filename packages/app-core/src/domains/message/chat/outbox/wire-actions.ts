import { did16, type ServerClock } from '../../../../gateways/index.ts'
import {
  anchorFromLocalId,
  type HlcValue,
  hexToBytes,
  type MessageAnchor,
  utf8,
} from '../../../../lib/index.ts'
import { type MessageId, MSG_TYPE } from '../../../../lib/proto/index.ts'
import type { PlaintextSender } from '../send/index.ts'
import { encodeEnvelope, type LinkPreview, REACTION_OP, toEnvPreview } from '../wire/index.ts'

export interface MessageWirePorts extends Pick<ServerClock, 'serverTimeNow'> {
  /** Null while no account runs. */
  session(): { readonly did: string } | null
  sendPlaintext: PlaintextSender['send']
}

export type MessageWireActions = ReturnType<typeof createMessageWireActions>

const wireId = ({ deviceHex, seq }: MessageAnchor): MessageId => ({
  senderDeviceId: hexToBytes(deviceHex),
  senderSeq: seq,
})

/** Reactions to a message and changes of it. One that never left cannot be named to anybody. */
export function createMessageWireActions(ports: MessageWirePorts) {
  const { session, sendPlaintext, serverTimeNow } = ports
  const { REACTION, EDIT } = MSG_TYPE

  return {
    async sendReactionWire(
      peerDid: string,
      targetId: string,
      emoji: string,
      op: 'add' | 'remove',
    ): Promise<void> {
      const self = session()
      const anchor = anchorFromLocalId(targetId)
      if (!self || !anchor) return
      const anchorMsgId = wireId(anchor)
      const body = encodeEnvelope({
        msgType: REACTION,
        anchorMsgId,
        reaction: {
          targetMsgId: utf8(targetId),
          reactorDid: did16(self.did),
          emoji,
          op: op === 'add' ? REACTION_OP.ADD : REACTION_OP.REMOVE,
          hlc: { physicalTime: serverTimeNow(), logicalCounter: 0 },
        },
      })
      await sendPlaintext(peerDid, body, { messageType: REACTION, anchorMsgId })
    },

    async sendEditWire(
      peerDid: string,
      targetId: string,
      newText: string,
      anchorHlc?: HlcValue,
      preview?: LinkPreview,
    ): Promise<void> {
      const anchor = anchorFromLocalId(targetId)
      if (!anchor) return
      const anchorMsgId = wireId(anchor)
      const linkPreview = preview && toEnvPreview(preview)
      const body = encodeEnvelope({ msgType: EDIT, anchorMsgId, bodyInline: newText, linkPreview })
      await sendPlaintext(peerDid, body, { messageType: EDIT, anchorMsgId, anchorHlc })
    },
  }
}
