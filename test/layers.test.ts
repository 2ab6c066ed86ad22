import { globSync, readFileSync } from 'node:fs'
import { isBuiltin } from 'node:module'
import { join } from 'node:path/posix'
import { describe, expect, it } from 'vitest'

const root = join(import.meta.dirname, '..')

interface Layer {
  /** The layers whose surface it may import, besides its own. */
  readonly uses: readonly string[]
  readonly node: boolean
}

/** What any part of the main process may use. */
const LIBRARIES = [
  'crypto-app-sdk',
  'protocol-ts',
  'packages/app-core',
  'packages/persistence',
  'packages/platform-desktop',
  'packages/ui-shared',
  'src/shell',
  'src/bridge',
]

/** A feature of the main process, and the other features that it builds on. */
const feature = (...features: string[]): Layer => ({
  uses: [
    ...LIBRARIES,
    'src/main/desktop',
    'src/main/account',
    'src/main/ipc',
    ...features.map((name) => `src/main/features/${name}`),
  ],
  node: true,
})

/** A feature of the page, and the other features that it builds on. */
const page = (...features: string[]): Layer => ({
  uses: [
    'src/bridge',
    'packages/ui-shared',
    'src/renderer/product-ui',
    'src/renderer/state',
    ...features.map((name) => `src/renderer/${name}`),
  ],
  node: false,
})

/** The longest path that a file starts with is its layer. */
const LAYERS: Readonly<Record<string, Layer>> = {
  'crypto-app-sdk': { uses: [], node: true },
  'protocol-ts': { uses: [], node: false },
  'packages/app-core': { uses: ['crypto-app-sdk', 'protocol-ts'], node: false },
  'packages/persistence': { uses: ['packages/app-core'], node: true },
  'packages/platform-desktop': {
    uses: ['crypto-app-sdk', 'packages/app-core', 'packages/persistence'],
    node: true,
  },
  'packages/ui-shared': { uses: [], node: false },
  'src/shell': { uses: [], node: true },
  'src/bridge': { uses: [], node: false },

  'src/main': { uses: ['src/main/start'], node: false },
  'src/main/start': {
    uses: [...feature().uses, 'src/main/features'],
    node: true,
  },
  'src/main/features': { uses: [], node: false },
  'src/main/features/login': feature(),
  'src/main/features/accounts': feature('login'),
  'src/main/features/conversations': feature('chat', 'mentions'),
  'src/main/features/chat': feature(),
  'src/main/features/calls': feature('chat'),
  'src/main/features/forward': feature('chat', 'conversations'),
  'src/main/features/contacts': feature(),
  'src/main/features/cards': feature('chat', 'contacts', 'forward'),
  'src/main/features/mentions': feature('chat'),
  'src/main/features/media': feature('chat'),
  'src/main/features/groups': feature('cards', 'chat', 'contacts', 'forward', 'media', 'mentions'),
  'src/main/features/profile': feature('cards'),
  'src/main/ipc': {
    uses: [...LIBRARIES, 'src/main/account', 'src/main/desktop'],
    node: true,
  },
  'src/main/account': { uses: [...LIBRARIES, 'src/main/desktop'], node: true },
  'src/main/desktop': { uses: LIBRARIES, node: true },

  'src/renderer': { uses: [], node: false },
  'src/renderer/start': page(
    'login',
    'workspace',
    'chat',
    'calls',
    'cards',
    'contacts',
    'forward',
    'groups',
    'media',
    'settings',
  ),
  'src/renderer/diagnostics': page('start'),
  'src/renderer/workspace': page('conversations', 'chat'),
  'src/renderer/login': page(),
  'src/renderer/accounts': page('login'),
  'src/renderer/profile': page('forward', 'login'),
  'src/renderer/settings': page('workspace', 'accounts', 'profile'),
  'src/renderer/forward': page('workspace', 'chat'),
  'src/renderer/contacts': page('workspace', 'conversations', 'chat'),
  'src/renderer/groups': page(
    'workspace',
    'chat',
    'cards',
    'contacts',
    'forward',
    'media',
    'mentions',
  ),
  'src/renderer/conversations': page(),
  'src/renderer/chat': page(),
  'src/renderer/calls': page('chat'),
  'src/renderer/cards': page('workspace', 'chat'),
  'src/renderer/media': page('workspace', 'chat'),
  'src/renderer/mentions': page('chat'),
  'src/renderer/product-ui': page(),
  'src/renderer/state': { uses: ['src/bridge'], node: false },
  'dev-network': { uses: ['crypto-app-sdk', 'protocol-ts'], node: true },
}

const layerOf = (file: string): string | undefined =>
  Object.keys(LAYERS)
    .filter((layer) => file.startsWith(`${layer}/`))
    .sort((a, b) => b.length - a.length)[0]

/** What stands on its own, and is tested without the program that is built on it. */
const LIBRARY = /^(crypto-app-sdk|protocol-ts|packages|dev-network)\//

/**
 * Tests, benchmarks and what only they share may import anything but a program above them; nothing
 * else may import them.
 */
const forTests = (file: string): boolean => /\.(test|bench)\.tsx?$|\/testing\//.test(file)

const packages = Object.fromEntries(
  globSync(['*/package.json', 'packages/*/package.json'], { cwd: root }).map((file) => [
    JSON.parse(readFileSync(join(root, file), 'utf8')).name,
    join(file, '..'),
  ]),
)

/** The project's file that an import names, or nothing for Node's modules and foreign packages. */
function target(from: string, specifier: string): string | undefined {
  if (specifier.startsWith('.')) return join(from, '..', specifier)
  const [, name = '', folder = ''] = /^(@quorl\/[^/]+)\/?(.*)$/.exec(specifier) ?? []
  return packages[name] && join(packages[name], 'src', folder, 'index.ts')
}

function fault(files: ReadonlySet<string>, from: string, specifier: string): string | undefined {
  const own = layerOf(from)
  if (own === undefined) return
  const layer = LAYERS[own]
  if (isBuiltin(specifier)) return layer.node ? undefined : 'a module of Node'
  const to = target(from, specifier)
  if (to === undefined) return
  if (forTests(to)) return 'something made for tests'
  const other = layerOf(to)
  const isUsed = (path: string) => other === path || other?.startsWith(`${path}/`)
  if (other !== own && !layer.uses.some(isUsed)) return `the layer of ${to}`
  if (to.endsWith('/index.ts')) return
  // A feature's other surface, for the bridge script alone.
  if (own === 'src/bridge' && to.endsWith('/client.ts')) return
  for (let folder = join(to, '..'); folder !== '.'; folder = join(folder, '..')) {
    if (from.startsWith(`${folder}/`)) return
    if (files.has(`${folder}/index.ts`)) return `${to} past ${folder}/index.ts`
  }
}

function upward(from: string, specifier: string): string | undefined {
  const to = LIBRARY.test(from) ? target(from, specifier) : undefined
  if (to && /^(src|test)\//.test(to)) return `the program's ${to}`
}

const IMPORTS = /(?:\bfrom|\bimport)\s*\(?\s*['"]([^'"]+)['"]/g

function crossings(sources: ReadonlyMap<string, string>): string[] {
  const files = new Set(sources.keys())
  return [...sources].flatMap(([file, text]) =>
    [...text.matchAll(IMPORTS)].flatMap(([, specifier = '']) => {
      const what = forTests(file) ? upward(file, specifier) : fault(files, file, specifier)
      return what ? [`${file} imports ${what}`] : []
    }),
  )
}

describe('layers', () => {
  it('are not crossed', () => {
    const files = globSync('{crypto-app-sdk,protocol-ts,packages,src,dev-network}/**/*.{ts,tsx}', {
      cwd: root,
      exclude: (name) => name === 'node_modules',
    })
    expect(files.length).toBeGreaterThan(0)
    const sources = files.map((file) => [file, readFileSync(join(root, file), 'utf8')] as const)
    expect(crossings(new Map(sources))).toEqual([])
  })

  it.each([
    ['packages/app-core/src/a.ts', "import fs from 'node:fs'"],
    ['packages/app-core/src/a.ts', "export { x } from '@quorl/platform-desktop'"],
    ['crypto-app-sdk/src/a.ts', "import { x } from '../../protocol-ts/src/index.ts'"],
    ['src/bridge/a.ts', "import type { X } from '../main/index.ts'"],
    ['src/renderer/a.tsx', "const x = await import('../main/index.ts')"],
    ['src/main/start/a.ts', "import { x } from '@quorl/dev-network'"],
    ['src/main/start/a.ts', "import { x } from '../../shell/window.ts'"],
    ['src/main/start/a.ts', "import { x } from '../../shell/engine/launch.ts'"],
    ['src/main/start/a.ts', "import { x } from '../testing/chats.ts'"],
    ['src/main/start/a.ts', "import { x } from '../../../tools/desktop/launch.ts'"],
    ['src/main/desktop/a.ts', "import { x } from '../account/index.ts'"],
    ['src/main/account/a.ts', "import { x } from '../ipc/index.ts'"],
    ['src/main/ipc/a.ts', "import { x } from '../features/chat/index.ts'"],
    ['src/main/features/login/a.ts', "import { x } from '../chat/index.ts'"],
    ['src/main/features/chat/a.ts', "import { x } from '../../start/index.ts'"],
    ['src/main/features/without-a-line/a.ts', "import { x } from '../../ipc/index.ts'"],
    ['src/renderer/product-ui/a.ts', "import { x } from '../login/index.ts'"],
    ['src/renderer/chat/a.ts', "import { x } from '../workspace/index.ts'"],
    ['packages/app-core/src/a.test.ts', "import { x } from '../../../test/headless/desk.ts'"],
    ['dev-network/src/testing/a.ts', "import type { X } from '../../../src/main/index.ts'"],
  ])('are guarded: %s with %s', (file, text) => {
    const sources = new Map([
      [file, text],
      ['src/shell/index.ts', ''],
      ['src/shell/window.ts', ''],
    ])
    expect(crossings(sources)).toHaveLength(1)
  })
})
