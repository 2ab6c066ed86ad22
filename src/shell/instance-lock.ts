import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { lstatSync, rmSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { join, resolve } from 'node:path'
import { json } from 'node:stream/consumers'

/** Nobody listens, or whoever did has ended meanwhile. */
const NOBODY = ['ECONNREFUSED', 'ECONNRESET', 'ENOENT', 'EPIPE']

/** In the user's own runtime directory, which nobody else may enter. */
function address(profile: string): string {
  const name = createHash('sha256').update(resolve(profile)).digest('hex').slice(0, 16)
  return join(process.env.XDG_RUNTIME_DIR || profile, `quorl-${name}.socket`)
}

function identityOf(path: string): string {
  const found = lstatSync(path, { bigint: true, throwIfNoEntry: false })
  return `${found?.ino} ${found?.ctimeNs}`
}

/** Answers whether an instance listens there. */
async function forward(path: string, argv: readonly string[]): Promise<boolean> {
  const socket = connect(path)
  try {
    await once(socket, 'connect')
    socket.end(JSON.stringify(argv)).resume()
    await once(socket, 'close')
    return true
  } catch (error) {
    if (NOBODY.includes((error as NodeJS.ErrnoException).code ?? '')) return false
    throw error
  }
}

/**
 * One instance for each profile. Nothing when another holds the lock, which then hears of this
 * process's command line. The function given back releases the lock.
 */
export async function takeInstanceLock(
  profile: string,
  onSecond: (argv: readonly string[]) => void,
): Promise<(() => void) | undefined> {
  const path = address(profile)

  async function listen(): Promise<Server> {
    const server = createServer({ allowHalfOpen: true }, (socket) => {
      json(socket)
        .then((argv) => onSecond(Array.isArray(argv) ? argv.map(String) : []))
        .catch(() => {}) // it broke off
        .finally(() => socket.end())
    })
    server.listen(path)
    await once(server, 'listening')
    return server
  }

  for (;;) {
    try {
      const server = (await listen()).unref()
      return () => server.close()
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
    }
    const found = identityOf(path)
    if (await forward(path, process.argv)) return undefined
    // Left behind by an instance that was killed, unless another start has just taken its place.
    if (identityOf(path) === found) rmSync(path, { force: true })
  }
}
