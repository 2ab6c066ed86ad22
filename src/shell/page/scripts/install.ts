import { randomUUID } from 'node:crypto'
import type { WindowOptions } from '../../api.ts'
import type { EngineSession } from '../../engine/index.ts'
import { BRIDGE_WORLD } from '../frames.ts'
import { frontLayer } from './front-layer.ts'
import { createHost, type HostFacts } from './host.ts'
import { joinWorlds } from './join-worlds.ts'
import { keepPage } from './keep-page.ts'
import { addWindowHandles } from './window-handles.ts'
import { addWindowMenu } from './window-menu.ts'

export interface ScriptOptions extends Pick<WindowOptions, 'frame' | 'menu'> {
  readonly facts: HostFacts
  /** The text of the bridge script. */
  readonly bridge: string
}

const call = (run: (...args: never[]) => unknown, ...args: unknown[]): string =>
  `(${run})(${args.map((value) => JSON.stringify(value)).join()})`

/** Sub-frames get no bridge. */
const onTop = (...statements: string[]): string =>
  `if (top === window) {${statements.join('\n;')}\n}`

/** Puts everything in place that runs before the scripts of each page, in this order. */
export async function installScripts(session: EngineSession, options: ScriptOptions) {
  const { facts, bridge, frame, menu } = options
  const key = randomUUID()
  const labels = menu?.items.map((item) => (typeof item === 'string' ? null : item.label))

  const add = (source: string, worldName?: string) =>
    session.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName })
  await Promise.all([
    session.send('Runtime.addBinding', {
      name: 'hostNote',
      executionContextName: BRIDGE_WORLD,
    }),
    add(`Object.defineProperty(window, 'open', { value: () => null })
      ${onTop(call(joinWorlds, key, false))}`),
    add(
      onTop(
        call(keepPage),
        `(${createHost})(${JSON.stringify(facts)}, ${call(joinWorlds, key, true)})`,
        frame ? '' : `(${addWindowHandles})(${frontLayer})`,
        menu
          ? `(${addWindowMenu})(${JSON.stringify(menu.label)}, ${JSON.stringify(labels)}, ${frontLayer})`
          : '',
      ),
      BRIDGE_WORLD,
    ),
    // A script of its own, so that a fault in it leaves the others standing.
    add(onTop(bridge, `hostNote('{"kind":"bridge-ready"}')`), BRIDGE_WORLD),
  ])
}
