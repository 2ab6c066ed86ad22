import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import { ShellError } from '../errors.ts'
import { connect, type EnginePage, type EngineSession } from './connection.ts'
import { prepareProfile } from './profile.ts'
import { maySandbox } from './sandbox.ts'
import { watchTargets } from './targets.ts'

/** The engine itself: the wrapper on the path adds switches and keys of its own. */
export const ENGINE = '/usr/lib/chromium/chromium'

const DEADLINE_MS = 1000

/** Below the request filter: connections that it never gets to see have nowhere to go. */
const NO_NETWORK = [
  '--host-resolver-rules=MAP * ~NOTFOUND',
  '--proxy-server=http://127.0.0.1:9',
  '--proxy-bypass-list=<-loopback>',
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
]

/**
 * No bubbles, bars or calls home, and no process for a next page or for a network that it hasn't got.
 * `test-type` keeps a warning about the switches above away.
 */
export const QUIET = [
  '--deny-permission-prompts',
  '--disable-background-networking',
  '--disable-breakpad',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-domain-reliability',
  '--disable-extensions',
  '--disable-features=Translate,OptimizationHints,MediaRouter,WebUIOmniboxPopup,WebUIOmniboxAimPopup,SpareRendererForSitePerProcess',
  '--enable-features=NetworkServiceInProcess2',
  '--disable-sync',
  '--hide-crash-restore-bubble',
  '--no-first-run',
  '--no-pings',
  '--test-type',
  '--password-store=basic',
]

export interface Engine {
  readonly pid: number
  readonly browser: EngineSession
  /** The contents of its one window, still empty. */
  readonly page: Promise<EnginePage>
  /** A page without a window. */
  openHidden(): Promise<EnginePage>
  /** Settles once the process is gone, whoever ended it. */
  readonly ended: Promise<void>
  end(): Promise<void>
}

function spawnEngine(
  directory: string,
  language: string,
  switches: readonly string[],
): ChildProcess {
  const { blankUrl, crashReports } = prepareProfile(directory)
  const own = [
    '--remote-debugging-pipe',
    `--user-data-dir=${directory}`,
    `--app=${blankUrl}`,
    // Or it would save what is typed into the page, unencrypted, to restore it after a restart.
    '--incognito',
    '--ozone-platform=x11',
    '--window-size=1,1', // or it would be seen, blank, before it can be hidden
    // Or its pages would hear of no language but those that the engine itself has texts for.
    `--accept-lang=${language}`,
  ]
  return spawn(ENGINE, [...own, ...NO_NETWORK, ...QUIET, ...switches], {
    // Without a path it finds no program to hand the links of a page to.
    env: { ...process.env, PATH: '/nonexistent', BREAKPAD_DUMP_LOCATION: crashReports },
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  })
}

/** Starts the engine with one window. It ends with this process, whatever ends that. */
export function launchEngine(
  directory: string,
  language: string,
  switches: readonly string[] = [],
): Engine {
  const child = spawnEngine(directory, language, switches)
  if (child.pid === undefined) {
    child.on('error', () => {})
    throw new ShellError('ERR_SHELL_ENGINE', `${ENGINE} can't be started`)
  }
  // Left to notice by itself that nobody drives it, it might still bring up its empty window.
  const kill = () => child.kill('SIGKILL')
  process.on('exit', kill)
  const ended = once(child, 'exit').then(() => void process.off('exit', kill))
  const [, , , commands, replies] = child.stdio
  const { browser, session } = connect(commands as Writable, replies as Readable)
  const { page, openHidden } = watchTargets(browser, session)
  const endedEarly = ended.then(() => {
    throw new ShellError('ERR_SHELL_ENGINE_GONE', 'the engine has ended before it had a page')
  })
  const pageOrEnd = Promise.race([page, endedEarly]).catch((error) => {
    if (maySandbox() || switches.includes('--no-sandbox')) throw error
    const detail = 'this system allows no sandbox, and without one no page opens'
    throw new ShellError('ERR_SHELL_SANDBOX', detail)
  })
  pageOrEnd.catch(() => {}) // nobody may have asked for it yet

  return {
    pid: child.pid,
    browser,
    page: pageOrEnd,
    openHidden,
    ended,
    async end() {
      ;(commands as Writable).destroy()
      const deadline = setTimeout(() => child.kill('SIGKILL'), DEADLINE_MS)
      await ended
      clearTimeout(deadline)
    },
  }
}
