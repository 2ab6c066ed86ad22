import { shellAsset } from '@quorl/ui-shared/assets'
import { AppText } from '@quorl/ui-shared/components'
import { Picture } from '../product-ui/index.ts'
import type { ConversationsText } from './conversations-text.ts'
import './conversations-empty-state.css'

interface ConversationsEmptyStateProps {
  /** Whether there is no conversation at all, rather than none selected. */
  empty: boolean
  labels: ConversationsText
}

/** In place of a chat. */
export const ConversationsEmptyState = ({ empty, labels }: ConversationsEmptyStateProps) => (
  <div role="status" className="conversations-empty">
    <Picture {...shellAsset('conversationEmpty')} width={200} height={200} />
    <AppText as="p">{empty ? labels.emptyTitle : labels.unselectedHint}</AppText>
    {empty && <AppText as="p">{labels.emptyDescription}</AppText>}
  </div>
)
