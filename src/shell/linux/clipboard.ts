import { spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Clipboard } from '../api.ts'
import { ShellError } from '../errors.ts'
import { run } from './run.ts'

const TEXT = 'text/plain'
/** Text whose encoding is certain. */
const UTF8 = 'UTF8_STRING'

/** Names in capitals belong to the display's own way of handing over; they are no content. */
const PROTOCOL = /^[A-Z][A-Z0-9_]*$/

const SELECTION = ['-selection', 'clipboard']

/** Whoever copied hands it over, and may be busy or hang. */
const OFFER = { maxBytes: 64 * 1024, timeoutMs: 3000 }
const CONTENT_MS = 20_000

async function targets(): Promise<string[]> {
  const { code, output } = await run('xclip', [...SELECTION, '-o', '-t', 'TARGETS'], OFFER)
  // Nothing was copied, or its owner has ended or doesn't answer.
  return code === 0 ? output.toString().trim().split('\n') : []
}

export const clipboard: Clipboard = {
  async formats() {
    const offered = await targets()
    const formats = offered.filter((name) => !PROTOCOL.test(name))
    return offered.includes(UTF8) ? [...new Set([...formats, TEXT])] : formats
  },
  async read(format, maxBytes) {
    const source = format === TEXT && (await targets()).includes(UTF8) ? UTF8 : format
    const { code, output } = await run('xclip', [...SELECTION, '-o', '-t', source], {
      maxBytes,
      timeoutMs: CONTENT_MS,
    })
    if (code !== 0) throw new ShellError('ERR_SHELL_CLIPBOARD', `nothing to read as ${format}`)
    return output
  },
  async writeText(text) {
    // It stays behind to hand the text over, so nothing of this process may be left to it.
    const child = spawn('xclip', [...SELECTION, '-i'], { stdio: ['pipe', 'ignore', 'ignore'] })
    child.stdin.on('error', () => {}) // the exit tells
    child.stdin.end(text)
    const [code] = await once(child, 'exit')
    if (code !== 0) throw new ShellError('ERR_SHELL_CLIPBOARD', `xclip ended with ${code}`)
  },
}
