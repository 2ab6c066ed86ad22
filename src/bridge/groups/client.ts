import type { Capability } from '../contract/records.ts'

// The program has no groups yet.
const capability: Capability = { available: false, code: 'ERR_CAPABILITY_UNAVAILABLE' }

export const exposeGroups = () => ({ desktopGroups: { capability } })
