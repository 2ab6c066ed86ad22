import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { openSync, rmSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { join, resolve } from 'node:path'
import { json } from 'node:stream/consumers'
import { identityOf } from './paths.ts'

/** Nobody listens, or whoever did has ended meanwhile. */
const NOBODY = ['ECONNREFUSED', 'ECONNRESET', 'ENOENT', 'EPIPE']

/**
 * In the profile, for the user's sessions need not share a runtime directory. It goes by the number of
 * its open folder: a socket's path has to be short.
 */
const addressInProfile = (profile: string): string =>
  `/proc/self/fd/${openSync(profile, 'r')}/running.socket`

/** Where earlier versions listen, one of which may still run. */
function addressInSession(profile: string): string {
  const name = createHash('sha256').update(resolve(profile)).digest('hex').slice(0, 16)
  return join(process.env.XDG_RUNTIME_DIR || profile, `quorl-${name}.socket`)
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

/** Nothing when another instance listens there, which then hears of this process's command line. */
async function take(
  path: string,
  onSecond: (argv: readonly string[]) => void,
): Promise<Server | undefined> {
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
      return (await listen()).unref()
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
    }
    const found = identityOf(path)
    if (await forward(path, process.argv)) return undefined
    // Left behind by an instance that was killed, unless another start has just taken its place.
    if (identityOf(path) === found) rmSync(path, { force: true })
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
  const held: Server[] = []
  const refusals: unknown[] = []
  const release = () => {
    for (const server of held) server.close()
  }
  for (const address of [addressInSession(profile), addressInProfile(profile)]) {
    try {
      const server = await take(address, onSecond)
      if (!server) return void release()
      held.push(server)
    } catch (error) {
      // One is enough: the session's folder may be missing, and not every file system has sockets.
      if ((error as NodeJS.ErrnoException).syscall !== 'listen') throw error
      refusals.push(error)
    }
  }
  if (held.length === 0) throw refusals[0]
  return release
}
