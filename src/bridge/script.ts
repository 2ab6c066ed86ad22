// Runs in a world of its own, before any script of the page, which sees of it what is exposed here.
import { createBridgeWorld } from './clients/world.ts'
import { exposeFeatures } from './features.ts'
import type { ExposedGlobals } from './globals.ts'

const { platform, shellVersion, sandboxed, switches } = host
const world = createBridgeWorld(host, switches)
const globals: ExposedGlobals = {
  desktopRuntime: {
    platform,
    shellVersion,
    sandboxed,
    ...(world.has('diagnostics') && { diagnostics: true }),
  },
  ...exposeFeatures(world),
}

for (const [name, value] of Object.entries(globals)) host.expose(name, value)
