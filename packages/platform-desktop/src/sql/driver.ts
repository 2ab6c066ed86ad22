import {
  chmodSync,
  createReadStream,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  realpathSync,
  renameSync,
  rmSync,
} from 'node:fs'
import { join } from 'node:path'
import { finished } from 'node:stream/promises'
import type { DesktopSqlDriver } from '@quorl/persistence/database'
import Database from 'better-sqlite3-multiple-ciphers'
import { selectCipher } from './cipher.ts'
import { createDesktopDatabase } from './database.ts'
import { DesktopDatabaseError, loggedCode } from './errors.ts'

const FILE_NAME = /^[A-Za-z0-9][A-Za-z0-9_-]{0,180}\.db$/
const COMPANIONS = ['', '-wal', '-shm', '-journal']

/** How the files begin that were moved aside for this one. */
const keptPrefix = (fileName: string) => fileName.replace(/\.db$/, '-damaged-')

/** 16 MB */
const MAX_LOG_PAGES = 4096

/** Files open in this process, whichever driver opened them: one connection owns a file. */
const openPaths = new Set<string>()

export interface DesktopSqlDriverOptions {
  directory: string
  /** Where the engine's module lies. Without it the installed package finds its own. */
  nativeBinding?: string
}

export function createDesktopSqlDriver(options: DesktopSqlDriverOptions): DesktopSqlDriver {
  const restrict = (path: string, mode: number) => {
    if (process.platform !== 'win32') chmodSync(path, mode)
  }
  mkdirSync(options.directory, { recursive: true, mode: 0o700 })
  const root = realpathSync(options.directory)
  restrict(root, 0o700)

  /** The file with its companions, each absent or a plain file that has no other name. */
  function pathsOf(fileName: string): string[] {
    if (!FILE_NAME.test(fileName)) throw new DesktopDatabaseError('ERR_DB_FILENAME')
    const paths = COMPANIONS.map((suffix) => join(root, fileName + suffix))
    for (const path of paths) {
      const found = lstatSync(path, { throwIfNoEntry: false })
      if (found && !(found.isFile() && found.nlink === 1)) {
        throw new DesktopDatabaseError('ERR_DB_UNSAFE_FILE')
      }
    }
    if (openPaths.has(paths[0])) throw new DesktopDatabaseError('ERR_DB_IN_USE')
    return paths
  }

  return {
    async open(fileName) {
      const [path] = pathsOf(fileName)
      openPaths.add(path)
      let connection: Database.Database | undefined
      try {
        connection = new Database(path, { timeout: 5000, nativeBinding: options.nativeBinding })
        selectCipher(connection)
        // The files in which the engine would sort large results are not encrypted.
        connection.pragma('temp_store = MEMORY')
        // The database makes its checkpoints itself, and this one strikes only where it does not.
        connection.pragma(`wal_autocheckpoint = ${MAX_LOG_PAGES}`)
        restrict(path, 0o600)
        return createDesktopDatabase(connection, () => openPaths.delete(path))
      } catch (error) {
        connection?.close()
        openPaths.delete(path)
        console.warn('[desktop-db] open_failed', { code: loggedCode(error, 'ERR_DB_NATIVE') })
        throw error
      }
    },

    async readThrough(fileName) {
      const found = pathsOf(fileName).filter((path) => existsSync(path))
      for (const path of found) await finished(createReadStream(path).resume())
      return found.length > 0
    },

    async setAside(fileName) {
      const paths = pathsOf(fileName)
      let number = 1
      const kept = () => pathsOf(`${keptPrefix(fileName)}${number}.db`)
      while (kept().some((path) => existsSync(path))) number++
      const names = kept()
      // The database last: its companions would be lost to a new one that found them here.
      for (const at of [3, 2, 1, 0]) if (existsSync(paths[at])) renameSync(paths[at], names[at])
    },

    async remove(fileName) {
      const kept = readdirSync(root).filter((name) => name.startsWith(keptPrefix(fileName)))
      const paths = [...pathsOf(fileName), ...kept.map((name) => join(root, name))]
      for (const path of paths) rmSync(path, { force: true })
    },
  }
}
