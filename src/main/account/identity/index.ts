/** Who is signed in, and the core of that account. */
export {
  createDesktopIdentity,
  type DesktopIdentity,
  type LoginSource,
  type PreparedAccount,
} from './identity.ts'
export type { PlatformPorts } from './unauthenticated-core.ts'
