import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { rmSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { join, resolve } from 'node:path'
import { json } from 'node:stream/consumers'

/** In the user's own runtime directory, which nobody else may enter. */
function address(profile: string): string {
  const name = createHash('sha256').update(resolve(profile)).digest('hex').slice(0, 16)
  return join(process.env.XDG_RUNTIME_DIR ?? profile, `quorl-${name}.socket`)
}

async function forward(path: string, argv: readonly string[]): Promise<boolean> {
  const socket = connect(path)
  try {
    await once(socket, 'connect')
  } catch {
    return false
  }
  socket.end(JSON.stringify(argv)).resume()
  await once(socket, 'close')
  return true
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
        .then((argv) => onSecond(argv as string[]))
        .catch(() => {}) // it broke off
        .finally(() => socket.end())
    })
    server.listen(path)
    await once(server, 'listening')
    return server
  }

  let server: Server
  try {
    server = await listen()
  } catch {
    if (await forward(path, process.argv)) return undefined
    // Left behind by an instance that was killed.
    rmSync(path, { force: true })
    server = await listen()
  }
  server.unref()
  return () => server.close()
}
