import type { Frame, Page } from '../api.ts'
import type { EnginePage } from '../engine/index.ts'

export const BRIDGE_WORLD = 'quorl-bridge'

interface Document extends Frame {
  url: string
  gone: boolean
}

export type Frames = ReturnType<typeof trackFrames>

/** Knows every document of a page and the context of its bridge, so that a caller is certain. */
export function trackFrames(session: EnginePage, page: Page, onNavigated: () => void) {
  const documents = new Map<string, Document>()
  const contexts = new Map<number, Document>()
  const mainId = session.targetId

  function forget(frameId: string): void {
    const document = documents.get(frameId)
    if (document) document.gone = true
    documents.delete(frameId)
  }

  function forgetAll(): void {
    for (const id of [...documents.keys()]) forget(id)
    contexts.clear()
  }

  session.on('Page.frameNavigated', ({ frame: { id, parentId, url, urlFragment = '' } }) => {
    if (parentId) forget(id)
    else forgetAll()
    documents.set(id, { page, url: url + urlFragment, gone: false })
    if (!parentId) onNavigated()
  })
  session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
    const document = documents.get(frameId)
    if (document) document.url = url
    if (frameId === mainId) onNavigated()
  })
  session.on('Page.frameDetached', ({ frameId }) => forget(frameId))

  session.on('Runtime.executionContextCreated', ({ context: { id, name, auxData } }) => {
    const document = documents.get(auxData?.frameId ?? '')
    if (name === BRIDGE_WORLD && document) contexts.set(id, document)
  })
  // The engine counts from 1 again in each process.
  session.on('Runtime.executionContextsCleared', () => contexts.clear())
  session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
    contexts.delete(executionContextId)
  })

  return {
    mainFrame: (): Frame | undefined => documents.get(mainId),
    inContext: (contextId: number): Frame | undefined => contexts.get(contextId),
    contextOf: (frame: Frame): number | undefined =>
      [...contexts].find(([, document]) => document === frame)?.[0],
    forgetAll,
  }
}
