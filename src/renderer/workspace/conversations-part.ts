import { text } from '@quorl/ui-shared/i18n'
import { WORKSPACE_LOCALE } from '../product-ui/index.ts'
import { ConversationColumn } from './conversation-column.tsx'
import { ConversationMenu, DeleteDialog } from './conversation-menu.tsx'
import { ConversationPlace } from './conversation-place.tsx'
import { CreateMenu } from './create-menu.tsx'
import type { CreateWorkspacePart } from './open-workspace.ts'

/** The list of conversations, and beside it the selected one. */
export const conversationsPart: CreateWorkspacePart = () => ({
  tabs: {
    conversations: {
      label: text(WORKSPACE_LOCALE, '会话'),
      column: ConversationColumn,
      main: ConversationPlace,
    },
  },
  overlays: {
    'create-menu': CreateMenu,
    'conversation-menu': ConversationMenu,
    'conversation-delete': DeleteDialog,
  },
})
