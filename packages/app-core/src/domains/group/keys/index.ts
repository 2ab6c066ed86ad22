/** Which key each epoch of a group has, who may have it, and how it gets there. */

export { createGroupKeys, type GroupKeys } from './group-keys.ts'
export type { GroupKeyPorts } from './ports.ts'
export { createRecoveryGate, type GroupKeyRecoveryGate } from './recovery-gate.ts'
