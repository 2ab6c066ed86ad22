import { shellAsset } from '@quorl/ui-shared/assets'
import type { ConversationListData } from '../../bridge/conversations/index.ts'
import { Picture, waitingText } from '../product-ui/index.ts'
import type { ConversationsText } from './conversations-text.ts'
import './conversations-connection-status.css'

interface ConversationsConnectionStatusProps {
  connection: ConversationListData['connection']
  labels: Pick<ConversationsText, 'connecting' | 'connectionFailed'>
}

/** Says only what is wrong with the network. */
export function ConversationsConnectionStatus({
  connection,
  labels,
}: ConversationsConnectionStatusProps) {
  return (
    // It stands before it has something to say, or a screen reader would miss its first words.
    <div role="status" className="connection-status">
      {connection === 'connecting' && (
        <p>
          <Picture {...shellAsset('conversationConnecting')} />
          <span>{waitingText(labels.connecting)}</span>
        </p>
      )}
      {connection === 'failed' && <p>{labels.connectionFailed}</p>}
    </div>
  )
}
