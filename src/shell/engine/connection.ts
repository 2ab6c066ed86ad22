import type { Readable, Writable } from 'node:stream'
import { ShellError } from '../errors.ts'
import type { Answer, EventName, Method, Params, Payload } from './protocol.ts'

/** The engine closes the pipe at a longer message, and stays behind as an orphan. */
const MAX_MESSAGE = 90 * 1024 * 1024

/** One of the engine's targets, or the engine as a whole. */
export interface EngineSession {
  send<M extends Method>(method: M, params?: Params<M>): Promise<Answer<M>>
  on<E extends EventName>(event: E, listener: (payload: Payload<E>) => void): void
}

/** A page's target, which has the id of its main frame. */
export interface EnginePage extends EngineSession {
  readonly targetId: string
}

export interface Connection {
  readonly browser: EngineSession
  session(id: string): EngineSession
}

interface Message {
  id?: number
  sessionId?: string
  method: string
  params: unknown
  result?: unknown
  error?: { message: string }
}

interface Call {
  readonly sessionId: string | undefined
  settle(answer: Pick<Message, 'error' | 'result'>): void
}

/** Messages are JSON, each ended by a zero byte. */
function readMessages(input: Readable, onMessage: (message: Message) => void): void {
  let pieces: Buffer[] = []
  input.on('data', (data: Buffer) => {
    let start = 0
    for (let end = data.indexOf(0); end !== -1; end = data.indexOf(0, start)) {
      pieces.push(data.subarray(start, end))
      onMessage(JSON.parse(Buffer.concat(pieces).toString()))
      pieces = []
      start = end + 1
    }
    if (start < data.length) pieces.push(data.subarray(start))
  })
}

/** Everything that is on its way when the pipe ends fails with `ERR_SHELL_ENGINE_GONE`. */
export function connect(output: Writable, input: Readable): Connection {
  const calls = new Map<number, Call>()
  const listeners = new Map<string, ((payload: never) => void)[]>()
  let lastId = 0
  let gone = false

  const key = (sessionId: string | undefined, event: string) => `${sessionId ?? ''} ${event}`

  readMessages(input, (message) => {
    if (message.id === undefined) {
      const heard = listeners.get(key(message.sessionId, message.method)) ?? []
      for (const listener of heard) listener(message.params as never)
    } else {
      calls.get(message.id)?.settle(message)
      calls.delete(message.id)
    }
  })
  input.on('close', () => {
    gone = true
    for (const { settle } of calls.values()) settle({})
    calls.clear()
  })
  // A pipe breaks when the engine ends with commands unread; the input's closing tells of that.
  for (const pipe of [input, output]) pipe.on('error', () => {})

  function send<M extends Method>(sessionId: string | undefined, method: M, params?: Params<M>) {
    return new Promise<Answer<M>>((resolve, reject) => {
      const fail = (code: `ERR_SHELL_${string}`, detail: string) =>
        reject(new ShellError(code, `${method}: ${detail}`))
      const id = ++lastId
      const message = JSON.stringify({ id, sessionId, method, params })
      if (gone) return fail('ERR_SHELL_ENGINE_GONE', 'the engine has ended')
      if (Buffer.byteLength(message) > MAX_MESSAGE) {
        return fail('ERR_SHELL_TOO_LARGE', 'too much at once')
      }
      const settle: Call['settle'] = ({ result, error }) => {
        if (error) fail('ERR_SHELL_ENGINE', error.message)
        else if (result === undefined) fail('ERR_SHELL_ENGINE_GONE', 'the engine has ended')
        else resolve(result as Answer<M>)
      }
      calls.set(id, { sessionId, settle })
      output.write(`${message}\0`)
    })
  }

  const session = (id?: string): EngineSession => ({
    send: (method, params) => send(id, method, params),
    on(event, listener) {
      const heard = listeners.get(key(id, event)) ?? []
      listeners.set(key(id, event), [...heard, listener])
    },
  })

  const browser = session()
  // The engine never answers what a closed page had been asked.
  browser.on('Target.detachedFromTarget', ({ sessionId }) => {
    for (const [id, call] of calls) {
      if (call.sessionId !== sessionId) continue
      calls.delete(id)
      call.settle({ error: { message: 'its page has gone' } })
    }
  })
  return { browser, session }
}
