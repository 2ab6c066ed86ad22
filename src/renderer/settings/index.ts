/** The dialog in which the user sees to the account and to this program. */
export { WorkspaceSettings } from './workspace-settings.tsx'
