/** What the window shows while an account is signed in. */
export { DesktopWorkspace } from './desktop-workspace.tsx'
