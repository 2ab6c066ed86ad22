import { globSync, readFileSync } from 'node:fs'
import { defineConfig } from 'vitest/config'
import type { Reporter } from 'vitest/node'

/** The closing line that CI reads. */
const summary: Reporter = {
  onTestRunEnd(modules, unhandledErrors) {
    const count = { passed: 0, failed: unhandledErrors.length, skipped: 0, pending: 0 }
    for (const module of modules) {
      // A file that cannot be loaded, or a hook around its tests, fails without any test failing.
      for (const suite of [module, ...module.children.allSuites()]) {
        if (suite.errors().length > 0) count.failed++
      }
      for (const test of module.children.allTests()) count[test.result().state]++
    }
    console.log(`\n${count.passed} passed, ${count.failed} failed, ${count.skipped} skipped`)
  },
}

const exclude = ['**/node_modules/**', 'out/**', '.dev/**']
// The wallets' library keeps one state, and the WebSocket that it first found, for its process.
const wallets = [
  'packages/platform-desktop/src/login/local-wallet.test.ts',
  'packages/platform-desktop/src/login/wallet-pairing.test.ts',
  'test/headless/external-logins.test.ts',
]
// A clock that a test sets would also move what earlier files left behind in the process.
const clocks = globSync('**/*.test.ts', { exclude }).filter((file) =>
  /useFakeTimers|holdTime/.test(readFileSync(file, 'utf8')),
)
const alone = [...wallets, ...clocks]

export default defineConfig({
  test: {
    reporters: ['default', summary],
    // Only something that hangs should end by it, also on a machine that is busy.
    testTimeout: 60_000,
    hookTimeout: 60_000,
    silent: 'passed-only',
    // Files share a process: what is process-wide comes from factories, so that a test owns its own.
    isolate: false,
    projects: [
      {
        extends: true,
        test: {
          name: 'node',
          include: ['**/*.test.ts'],
          exclude: [...exclude, ...alone],
          setupFiles: ['./test/node-setup.ts'],
        },
      },
      {
        extends: true,
        test: {
          name: 'alone',
          include: alone,
          isolate: true,
          setupFiles: ['./test/node-setup.ts'],
        },
      },
      {
        extends: true,
        test: {
          name: 'page',
          include: ['**/*.test.tsx'],
          exclude,
          environment: 'happy-dom',
          setupFiles: ['./test/page-setup.ts'],
        },
      },
    ],
  },
})
