/** The running account core, and the session that every request has to name. */
export {
  type AccountChange,
  createDesktopOwner,
  type DesktopOwner,
  type OwnedCore,
} from './owner.ts'
export {
  createSaves,
  type Save,
  type SaveSteps,
  type Saves,
  type SavesScope,
  type SaveTurn,
  UNCANCELLED,
} from './saves.ts'
