/** Where the profile keeps secrets, preferences and databases. */
export { prepareAccountDatabaseDirectory } from './database-directory.ts'
export { createDesktopStorage, type DesktopStorage } from './storage.ts'
