import type { BridgeHost } from '../../api.ts'
import type { JoinedWorlds } from './join-worlds.ts'

export type HostFacts = Pick<BridgeHost, 'platform' | 'shellVersion' | 'sandboxed' | 'switches'>

/** What the page's bridge world tells the program, as JSON through the engine's binding. */
export type Note =
  | {
      readonly kind: 'call'
      readonly id: number
      readonly channel: string
      readonly value: unknown
    }
  | { readonly kind: 'paths'; readonly id: number }
  | { readonly kind: 'bridge-ready' }
  | { readonly kind: 'press'; readonly edge: string }
  | { readonly kind: 'move' | 'release' | 'double-press' }
  | { readonly kind: 'menu'; readonly index: number }

/** How the program reaches into the bridge world. */
export interface HostInlet {
  answer(id: number, ok: boolean, value: unknown): void
  event(channel: string, value: unknown): void
  /** The files whose paths a `paths` note asks for. */
  files(id: number): readonly File[]
}

declare global {
  var hostNote: (json: string) => void
  var hostInlet: HostInlet
  var host: BridgeHost
}

/** Travels as text, as `joinWorlds` does. */
export function createHost(facts: HostFacts, worlds: JoinedWorlds): void {
  const calls = new Map<number, PromiseWithResolvers<unknown>>()
  const asked = new Map<number, readonly File[]>()
  const listeners = new Map<string, Set<(value: unknown) => void>>()
  const send = globalThis.hostNote
  let lastId = 0

  const note = (content: Note) => send(JSON.stringify(content))

  function ask(content: (id: number) => Note): Promise<unknown> {
    const id = ++lastId
    const call = Promise.withResolvers<unknown>()
    calls.set(id, call)
    note(content(id))
    return call.promise
  }

  globalThis.hostInlet = {
    answer(id, ok, value) {
      const call = calls.get(id)
      calls.delete(id)
      asked.delete(id)
      if (ok) call?.resolve(value)
      else call?.reject(new Error(String(value)))
    },
    event(channel, value) {
      for (const listener of [...(listeners.get(channel) ?? [])]) listener(value)
    },
    files: (id) => asked.get(id) ?? [],
  }

  globalThis.host = {
    ...facts,
    expose: worlds.expose,
    invoke: (channel, value) => ask((id) => ({ kind: 'call', id, channel, value })),
    listen(channel, listener) {
      const heard = listeners.get(channel) ?? new Set()
      // One of its own for each call, so that the same function may listen twice.
      const entry = (value: unknown) => listener(value)
      listeners.set(channel, heard.add(entry))
      return () => {
        heard.delete(entry)
      }
    },
    pathsOf: (files) =>
      ask((id) => {
        asked.set(id, files)
        return { kind: 'paths', id }
      }) as Promise<string[]>,
  }
}
