import { execFileSync } from 'node:child_process'
import { chownSync } from 'node:fs'
import { homedir } from 'node:os'

export interface OrdinaryUser {
  readonly home: string
  /** Given only where we are root; what starts with them runs as that user. */
  readonly ids?: { readonly uid: number; readonly gid: number }
}

const NAME = 'quorl'

function idOf(flag: string): number | undefined {
  try {
    return Number(execFileSync('id', [flag, NAME], { stdio: ['ignore', 'pipe', 'ignore'] }))
  } catch {
    return undefined
  }
}

/** The page's engine keeps its sandbox only for ordinary users, so root starts the program as one. */
export function ordinaryUser(): OrdinaryUser {
  if (process.getuid?.() !== 0) return { home: homedir() }
  if (idOf('-u') === undefined) execFileSync('useradd', ['--create-home', '--user-group', NAME])
  const [uid, gid] = [idOf('-u'), idOf('-g')]
  if (uid === undefined || gid === undefined) throw new Error(`The user ${NAME} has no id.`)
  return { home: `/home/${NAME}`, ids: { uid, gid } }
}

export function giveTo({ ids }: OrdinaryUser, path: string): void {
  if (ids) chownSync(path, ids.uid, ids.gid)
}
