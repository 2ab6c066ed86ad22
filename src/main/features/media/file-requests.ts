/*
 * Takes the raw file requests of a page and passes each to the matching call on the shared files,
 * together with the id of the window it came from. The result goes back as a value, and an error
 * goes back as a code that the page may hear, while the log also gets the system's own cause. The
 * window id comes from the feature and not from the request, so a page cannot name another window.
 */
import { fileError } from '@quorl/platform-desktop/files'
import type { BridgeResult, ErrorCode } from '../../../bridge/index.ts'
import { type FileRequest, parseFileRequest } from '../../../bridge/media/index.ts'
import { failure, publicCode, type WindowFeature } from '../../ipc/index.ts'
import type { ChatFiles } from './files/chat-files.ts'

/** What the page hears besides the codes of files. */
const PUBLIC: readonly ErrorCode[] = [
  'ERR_DESKTOP_STOPPED',
  'ERR_IPC_ARGUMENT',
  'ERR_PREVIEW_FAILED',
  'ERR_STALE_SESSION',
  'ERR_UNAUTHENTICATED',
]

/**
 * Capitals and underscores, at most 48 of them: `ENOENT` passes, while a path or a sentence does
 * not.
 */
const CAUSE = /^[A-Z_]{1,48}$/

/** What the system says of it, for the log: a code that holds no name and no path. */
function causeOf(error: unknown): string | undefined {
  const code = error instanceof Error && 'code' in error ? error.code : undefined
  return typeof code === 'string' && CAUSE.test(code) ? code : undefined
}

async function answer(files: ChatFiles, windowId: number, request: FileRequest): Promise<unknown> {
  // Handled ahead of the rest because it carries no session. The ticket it returns comes back
  // later in a 'drop' request, which does.
  if (request.operation === 'captureDrop') {
    return { ticket: files.captureDrop(windowId, request.paths) }
  }
  const { session } = request
  switch (request.operation) {
    case 'pick':
      return files.pick(windowId, session, request.mode)
    case 'paste':
      return files.paste(windowId, session)
    case 'drop':
      return files.drop(windowId, session, request.ticket)
    case 'release':
      return files.release(windowId, session, request.selectionId)
    case 'preview':
      return files.preview(windowId, session, request.assetId)
    case 'closePreview':
      return files.closePreview(windowId, session, request.url)
    case 'saveAs':
      return files.saveAs(windowId, session, request.assetId)
    case 'openFile':
      // Opening and revealing share one method, and the last argument tells them apart.
      return files.openFile(windowId, session, request.assetId, false)
    case 'revealFile':
      return files.openFile(windowId, session, request.assetId, true)
    case 'copyText':
      return files.copyText(windowId, session, request.text)
    case 'openLink':
      return files.openLink(windowId, session, request.url)
  }
}

async function handleFileRequest(
  files: ChatFiles,
  windowId: number,
  raw: unknown,
): Promise<BridgeResult<unknown>> {
  let operation: FileRequest['operation'] | undefined
  try {
    const request = parseFileRequest(raw)
    operation = request.operation
    // The await has to stay inside the `try`: a promise returned bare would reject past the
    // `catch`.
    return { ok: true, value: await answer(files, windowId, request) }
  } catch (error) {
    const code = publicCode(error, (code) => PUBLIC.includes(code), fileError(error))
    const cause = causeOf(error)
    console.warn('[desktop-files] request_failed', { code, operation, windowId, cause })
    return failure(code)
  }
}

export interface MediaPorts {
  readonly files: ChatFiles
}

export const createMediaFeature =
  ({ files }: MediaPorts): WindowFeature =>
  ({ id }) => ({
    'chat-files': {
      handle: (raw) => handleFileRequest(files, id, raw),
      // Gives up what this window holds. The files themselves serve other windows too, so
      // `dispose` leaves them alone.
      reset: () => files.resetWindow(id),
      dispose() {},
    },
  })
