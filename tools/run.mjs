// Starts a tool of the project on the project's own Node, after installing what is missing.
// This file alone runs on whatever Node the machine brought.
import { spawn, spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { delimiter, join, resolve } from 'node:path'

const root = resolve(import.meta.dirname, '..')
const bin = join(root, 'node_modules/.bin')

// What the page's engine and the desktop services need, and the file that tells whether it is there.
const SYSTEM_PACKAGES = {
  chromium: '/usr/lib/chromium/chromium',
  'chromium-sandbox': '/usr/lib/chromium/chrome-sandbox',
  xvfb: '/usr/bin/Xvfb',
  openbox: '/usr/bin/openbox',
  dbus: '/usr/bin/dbus-daemon',
  'gnome-keyring': '/usr/bin/gnome-keyring-daemon',
  dunst: '/usr/bin/dunst',
  zenity: '/usr/bin/zenity',
  xclip: '/usr/bin/xclip',
  'xdg-utils': '/usr/bin/xdg-mime',
  wmctrl: '/usr/bin/wmctrl',
  xdotool: '/usr/bin/xdotool',
  'zbar-tools': '/usr/bin/zbarimg',
  'fonts-noto-cjk': '/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc',
}

function run(command, args) {
  const { status } = spawnSync(command, args, { cwd: root, stdio: 'inherit' })
  if (status !== 0) fail(`"${command} ${args.join(' ')}" failed.`)
}

function fail(sentence) {
  console.error(sentence)
  process.exit(1)
}

function packagesMissing() {
  const installed = join(root, 'node_modules/.package-lock.json')
  if (!existsSync(installed) || !existsSync(join(bin, 'node'))) return true
  const read = (file) => JSON.parse(readFileSync(file, 'utf8')).packages
  const there = read(installed)
  return Object.entries(read(join(root, 'package-lock.json'))).some(
    ([path, { version, optional }]) => path && !optional && there[path]?.version !== version,
  )
}

function installPackages() {
  run('npm', ['ci', '--ignore-scripts', '--no-audit', '--no-fund', '--loglevel=error'])
  run('npm', ['rebuild', 'node', 'esbuild', '--loglevel=error'])
}

function installSystemPackages(missing) {
  const asRoot = process.getuid?.() === 0 ? [] : ['sudo']
  const allowed = asRoot.length === 0 || spawnSync('sudo', ['-n', 'true']).status === 0
  if (!existsSync('/usr/bin/apt-get') || (!allowed && !process.stdin.isTTY)) {
    fail(`Please install these packages, then try again: ${missing.join(' ')}`)
  }
  const aptGet = (...args) => {
    const [command, ...rest] = [...asRoot, 'env', 'DEBIAN_FRONTEND=noninteractive', 'apt-get']
    run(command, [...rest, '-qq', ...args])
  }
  aptGet('update')
  aptGet('install', '-y', '--no-install-recommends', ...missing)
}

const [tool, ...args] = process.argv.slice(2)
if (packagesMissing()) installPackages()
if (process.platform === 'linux' && /(start|test|bench|phone\/main)\.ts$/.test(tool)) {
  const missing = Object.keys(SYSTEM_PACKAGES).filter((name) => !existsSync(SYSTEM_PACKAGES[name]))
  if (missing.length > 0) installSystemPackages(missing)
}

const child = spawn(join(bin, 'node'), [join(root, tool), ...args], {
  cwd: root,
  stdio: 'inherit',
  env: { ...process.env, PATH: bin + delimiter + process.env.PATH },
})
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => child.kill(signal))
child.on('exit', (code) => process.exit(code ?? 1))
