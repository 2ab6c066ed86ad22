// Starts a tool of the project on the project's own Node, after installing what is missing.
// This file alone runs on whatever Node the machine brought.
import { spawn, spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'

const root = fileURLToPath(new URL('..', import.meta.url)) // `import.meta.dirname` came with 20.11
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
  bubblewrap: '/usr/bin/bwrap',
  xclip: '/usr/bin/xclip',
  'xdg-utils': '/usr/bin/xdg-mime',
  wmctrl: '/usr/bin/wmctrl',
  xdotool: '/usr/bin/xdotool',
  procps: '/usr/bin/pgrep',
  'zbar-tools': '/usr/bin/zbarimg',
  'fonts-noto-cjk': '/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc',
  'fonts-noto-ui-core': '/usr/share/fonts/truetype/noto/NotoSansThaiUI-Regular.ttf',
  'fonts-noto-color-emoji': '/usr/share/fonts/truetype/noto/NotoColorEmoji.ttf',
}

const succeeds = (command, ...args) =>
  spawnSync(command, args, { cwd: root, stdio: 'inherit' }).status === 0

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
  console.log("Installing the project's packages. That takes a minute, once.")
  const npm = (...args) => succeeds('npm', ...args, '--no-audit', '--no-fund', '--loglevel=error')
  // npm 10 does not know `allowScripts`, and would compile what comes ready-made.
  const isInstalled = npm('ci', '--ignore-scripts') && npm('rebuild', 'node', 'esbuild')
  if (!isInstalled) fail("The project's packages could not be installed.")
}

/** Where somebody sits at the terminal, `sudo` may ask for the password. */
function maySudo() {
  if (spawnSync('sudo', ['-n', 'true']).status === 0) return true
  return (
    process.stdin.isTTY && succeeds('sudo', '-p', 'Password of %p, to install packages: ', 'true')
  )
}

function installSystemPackages(missing) {
  const names = missing.join(' ')
  const giveUp = () => fail(`Please install these Debian packages, then try again: ${names}`)
  const sudo = process.getuid() === 0 ? [] : ['sudo']
  if (!existsSync('/usr/bin/apt-get') || (sudo.length > 0 && !maySudo())) giveUp()
  console.log(`Installing the system's packages: ${names}`)
  const aptGet = (...args) =>
    succeeds(...sudo, 'env', 'DEBIAN_FRONTEND=noninteractive', 'apt-get', '-qq', ...args)
  aptGet('update') // one source that does not answer need not be one of these packages
  if (!aptGet('install', '-y', '--no-install-recommends', ...missing)) giveUp()
}

const [tool, ...args] = process.argv.slice(2)
if (process.platform !== 'linux' && tool.endsWith('start.ts')) fail('Quorl runs on Linux only.')
// What may ask for a password comes first, while the person is still looking.
if (process.platform === 'linux' && /(start|test|bench|phone\/main)\.ts$/.test(tool)) {
  const missing = Object.keys(SYSTEM_PACKAGES).filter((name) => !existsSync(SYSTEM_PACKAGES[name]))
  if (missing.length > 0) installSystemPackages(missing)
}
if (packagesMissing()) installPackages()

const child = spawn(join(bin, 'node'), [join(root, tool), ...args], {
  cwd: root,
  stdio: 'inherit',
  env: { ...process.env, PATH: bin + delimiter + process.env.PATH },
})
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => child.kill(signal))
child.on('exit', (code) => process.exit(code ?? 1))
