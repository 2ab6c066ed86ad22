// Adds packages, chosen for the project's Node, and leaves `package.json` as the formatter wants it.
import { spawnSync } from 'node:child_process'

for (const [command, ...args] of [
  ['npm', 'install', ...process.argv.slice(2)],
  ['biome', 'format', '--write', 'package.json'],
]) {
  const { status } = spawnSync(command as string, args, { stdio: 'inherit' })
  if (status !== 0) process.exit(status ?? 1)
}
