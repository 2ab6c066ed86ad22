import { lstatSync, readdirSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { CodeError } from '@quorl/platform-desktop/lib'

const DATABASE_FILE = /^kestro-.*\.db(?:-wal|-shm|-journal)?$/s

const find = (path: string) => lstatSync(path, { throwIfNoEntry: false })

/**
 * Where the accounts' databases lie. Earlier versions kept them elsewhere: they are moved once, in
 * one step, and never onto something that is there already.
 */
export function prepareAccountDatabaseDirectory(profile: string): string {
  const directory = join(profile, 'account-databases')
  const former = join(profile, 'databases')
  const found = find(former)
  if (!found) return directory
  if (!found.isDirectory()) throw new CodeError('ERR_DESKTOP_LEGACY_DATABASE_DIRECTORY')
  if (!readdirSync(former).some((name) => DATABASE_FILE.test(name))) return directory
  if (find(directory)) throw new CodeError('ERR_DESKTOP_DATABASE_DIRECTORY_CONFLICT')
  renameSync(former, directory)
  return directory
}
