/** Encrypted database files, one connection each. */
export { DESKTOP_CIPHER } from './cipher.ts'
export { createDesktopSqlDriver, type DesktopSqlDriverOptions } from './driver.ts'
export { DesktopDatabaseError, isDamaged } from './errors.ts'
