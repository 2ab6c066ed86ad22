/** What the window shows while an account is signed in, and what other capabilities add to it. */
export { conversationsPart } from './conversations-part.ts'
export { DesktopWorkspace } from './desktop-workspace.tsx'
export { DetailsPanel } from './details-panel.tsx'
export type {
  CreateWorkspacePart,
  MemberTarget,
  OpenWorkspace,
  WorkspaceMake,
} from './open-workspace.ts'
