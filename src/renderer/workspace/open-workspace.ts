import type { UiLocale } from '@quorl/ui-shared/i18n'
import type { ComponentType } from 'react'
import type { ContactProfileTarget } from '../../bridge/contacts/index.ts'
import type { ConversationEntry } from '../../bridge/conversations/index.ts'
import type { DesktopGlobals, DesktopSession } from '../../bridge/index.ts'
import type { CreateChatPart, MessageBodies, ThreadOpener } from '../chat/index.ts'
import type { CreateKind } from '../conversations/index.ts'
import type { Wrapper } from '../product-ui/index.ts'
import type { Store } from '../state/index.ts'
import type { WorkspaceTab } from './sidebar.tsx'
import { createWorkspace, type Workspace } from './workspace.ts'

/** What lies over the workspace, later ones above earlier ones. */
export const OVERLAYS = [
  'accounts-menu',
  'settings',
  'account-switch',
  'account-toast',
  'group-editor',
  'group-text',
  'group-announcement',
  'group-requests',
  'group-exit',
  'group-invite',
  'group-members',
  'chat-profile',
  'create-menu',
  'contact-lookup',
  'group-creation',
  'conversation-menu',
  'conversation-delete',
] as const

/** Somebody in a group. */
export type MemberTarget = Extract<
  ContactProfileTarget,
  { kind: 'group-member' | 'message-author' }
>

interface InWorkspace {
  workspace: OpenWorkspace
}

export interface TabView {
  /** The column's name for screen readers. */
  readonly label: string
  readonly column: ComponentType<InWorkspace>
  /** Beside the column. It stays mounted while another tab is shown. */
  readonly main: ComponentType<InWorkspace & { visible: boolean }>
}

/**
 * What one capability adds to the workspace: at each place a component, which sees to its own drawing
 * and may well draw nothing. What its components share lives in the closure that makes the part.
 */
export interface WorkspacePart {
  readonly tabs?: { readonly [Tab in WorkspaceTab]?: TabView }
  /** A `DetailsPanel`, or as `children` the one that stands there without it. */
  readonly details?: Wrapper<InWorkspace>
  /** Begins to create something of that kind. */
  readonly createKinds?: { readonly [Kind in CreateKind]?: () => void }
  readonly overlays?: {
    readonly [Overlay in (typeof OVERLAYS)[number]]?: ComponentType<InWorkspace>
  }
  /** What it adds to each chat that is opened. */
  readonly chat?: CreateChatPart
  /** Somebody's picture in a group's chat was pressed, or their row among its members. */
  openMember?(member: MemberTarget, trigger: Element): void
  /** What there is to know of the group whose chat is open, beside that chat. Its header asks for it. */
  readonly groupInfo?: { readonly view: Store<{ readonly isOpen: boolean }>; toggle(): void }
  /** Who is in the group whose chat is open, and whom its owner brings in. */
  readonly groupMembers?: {
    readonly view: Store<{ readonly isOpen: boolean }>
    open(entry: 'roster' | 'add'): void
  }
  /** The owner of a privacy group has pressed the picture of an author, whom `senderKey` names. */
  manageAuthor?(senderKey: string, trigger: Element): void
  /** Shows what was shared in the group whose chat is open. */
  openGroupMedia?(): void
  /** The way into the group whose chat is open, for others. */
  readonly groupInvite?: { readonly view: Store<{ readonly isOpen: boolean }>; open(): void }
  /** The sidebar's button for accounts was pressed. */
  openAccounts?(button: Element): void
  close?(): void
}

export type CreateWorkspacePart = (workspace: OpenWorkspace) => WorkspacePart

/** What the workspace is made of. */
export interface WorkspaceMake {
  /** Who opens conversations, by their kind. */
  readonly threads: {
    readonly [Kind in ConversationEntry['kind']]: ((bridge: DesktopGlobals) => ThreadOpener) | null
  }
  /** How messages are drawn, by what is in them. */
  readonly bodies: MessageBodies
  /** Of wrappers at the same place, the first is outermost. */
  readonly parts: readonly CreateWorkspacePart[]
}

interface WorkspacePorts {
  readonly bridge: DesktopGlobals
  readonly session: DesktopSession
  /** For the parts that follow the system's language. */
  readonly locale: UiLocale
  readonly make: WorkspaceMake
}

/** The workspace with all that is in it. It is the same record for as long as the account is open. */
export interface OpenWorkspace extends Workspace, WorkspacePorts {
  readonly parts: readonly WorkspacePart[]
}

/** What can be created, with what begins it. */
export const createKindsOf = ({
  parts,
}: OpenWorkspace): NonNullable<WorkspacePart['createKinds']> =>
  Object.assign({}, ...parts.map(({ createKinds }) => createKinds))

export function openWorkspace(ports: WorkspacePorts): OpenWorkspace {
  const control = createWorkspace(ports.bridge)
  const parts: WorkspacePart[] = []
  const workspace: OpenWorkspace = {
    ...control,
    ...ports,
    parts,
    close() {
      for (const part of parts) part.close?.()
      control.close()
    },
  }
  for (const create of ports.make.parts) parts.push(create(workspace))
  return workspace
}
