import type { Frame, Page, WindowOptions } from '../api.ts'
import type { EnginePage } from '../engine/index.ts'
import type { Frames } from './frames.ts'
import type { IpcHub } from './ipc.ts'
import type { HostInlet, Note } from './scripts/host.ts'

/** The pointer on what moves or resizes the window. */
export type HandleNote = Extract<Note, { kind: 'press' | 'move' | 'release' | 'double-press' }>

export interface NoteOptions extends Pick<WindowOptions, 'bridge' | 'menu'> {
  readonly page: Page
  readonly frames: Frames
  readonly hub: IpcHub
  onHandle(note: HandleNote): void
}

/** Where dropped files lie. The engine tells it of the file objects themselves, not of their names. */
async function readPaths(session: EnginePage, files: string | undefined): Promise<string[]> {
  const { result } = await session.send('Runtime.getProperties', {
    objectId: files ?? '',
    ownProperties: true,
  })
  const entries = result.filter(({ name }) => /^\d+$/.test(name))
  return Promise.all(
    entries.map(async ({ value }) => {
      const { path } = await session.send('DOM.getFileInfo', { objectId: value?.objectId ?? '' })
      return path
    }),
  )
}

/** Serves what the page's bridge world asks for. A document that is gone gets no answer. */
export function receiveNotes(session: EnginePage, options: NoteOptions): void {
  const { page, frames, hub, menu, bridge: path, onHandle } = options
  let isReady = false

  async function reach<K extends keyof HostInlet>(
    frame: Frame,
    name: K,
    ...args: Parameters<HostInlet[K]>
  ) {
    const executionContextId = frames.contextOf(frame)
    if (executionContextId === undefined) return undefined
    const { result } = await session.send('Runtime.callFunctionOn', {
      functionDeclaration: `(...args) => hostInlet.${name}(...args)`,
      arguments: args.map((value) => ({ value })),
      executionContextId,
    })
    return result.objectId
  }

  async function answer(frame: Frame, id: number, work: Promise<unknown>): Promise<void> {
    try {
      await reach(frame, 'answer', id, true, await work)
    } catch (error) {
      // Also for an answer that can't be carried, or its caller would wait for ever.
      await reach(frame, 'answer', id, false, error instanceof Error ? error.message : `${error}`)
    }
  }

  async function pathsOf(frame: Frame, id: number): Promise<string[]> {
    const objectId = await reach(frame, 'files', id)
    try {
      return await readPaths(session, objectId)
    } finally {
      if (objectId) await session.send('Runtime.releaseObject', { objectId })
    }
  }

  async function receive(frame: Frame, json: string): Promise<void> {
    const note: Note = JSON.parse(json)
    // Who may call is for each handler to say. All else is the main frame's alone.
    if (note.kind !== 'call' && frame !== page.mainFrame) return
    switch (note.kind) {
      case 'call':
        return answer(frame, note.id, hub.call(frame, note.channel, note.value))
      case 'paths':
        return answer(frame, note.id, pathsOf(frame, note.id))
      case 'bridge-ready':
        isReady = true
        return
      case 'menu': {
        const item = menu?.items[note.index]
        if (typeof item === 'object') item.click()
        return
      }
      default:
        onHandle(note)
    }
  }

  hub.join(page, (frame, channel, event) => {
    reach(frame, 'event', channel, event).catch(() => {})
  })
  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    const frame = frames.inContext(executionContextId)
    if (name === 'hostNote' && frame) receive(frame, payload).catch(() => {})
  })
  session.on('Runtime.exceptionThrown', ({ exceptionDetails }) => {
    const { executionContextId = 0, exception, text } = exceptionDetails
    if (isReady || !frames.inContext(executionContextId)) return
    page.emit('bridgeFailed', { path, message: exception?.description ?? text })
  })
}
