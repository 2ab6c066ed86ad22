import { shellAsset } from '@quorl/ui-shared/assets'
import { EmptyState } from '../product-ui/index.ts'
import type { ConversationsText } from './conversations-text.ts'

interface ConversationsEmptyStateProps {
  /** Whether there is no conversation at all, rather than none selected. */
  empty: boolean
  labels: ConversationsText
}

/** In place of a chat. */
export const ConversationsEmptyState = ({ empty, labels }: ConversationsEmptyStateProps) => (
  <EmptyState
    picture={{ ...shellAsset('conversationEmpty'), width: 200, height: 200 }}
    title={empty ? labels.emptyTitle : undefined}
    hint={empty ? labels.emptyDescription : labels.unselectedHint}
  />
)
