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
  file: '/usr/bin/file',
  'zbar-tools': '/usr/bin/zbarimg',
  'fonts-noto-cjk': '/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc',
  'fonts-noto-ui-core': '/usr/share/fonts/truetype/noto/NotoSansThaiUI-Regular.ttf',
  'fonts-noto-color-emoji': '/usr/share/fonts/truetype/noto/NotoColorEmoji.ttf',
}

// Without the terminal's input: what outlives an interrupted start would take the next one's keys.
const succeeds = (command, ...args) =>
  spawnSync(command, args, { cwd: root, stdio: ['ignore', 'inherit', 'inherit'] }).status === 0

/** Installations spoil each other, and one that was interrupted may still be at work. */
function succeedsInTurn(...command) {
  if (!existsSync('/usr/bin/flock')) return succeeds(...command)
  const isFree = succeeds('flock', '-n', 'package-lock.json', 'true')
  if (!isFree) console.log('Waiting for another installation to end.')
  return succeeds('flock', 'package-lock.json', ...command)
}

/** npm, from which a shell separates this process. */
function starter() {
  const shell = `/proc/${process.ppid}/status`
  return existsSync(shell) ? /^PPid:.*/m.exec(readFileSync(shell, 'utf8'))?.[0] : undefined
}
const startedBy = starter()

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
  const npm = (command) => `npm ${command} --no-audit --no-fund --loglevel=error`
  const steps = [
    'node tools/run.mjs', // whether they are still missing, after a wait
    // npm 10 does not know `allowScripts`, and would compile what comes ready-made.
    npm('ci --ignore-scripts'),
    // Out of reach of Ctrl+C, which some of its processes would outlive.
    `$(command -v setsid) ${npm('rebuild node esbuild')}`,
  ]
  succeedsInTurn('sh', '-c', steps.join(' && '))
  if (packagesMissing()) fail("The project's packages could not be installed.")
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
  const run = (...args) => succeeds(...sudo, 'env', 'DEBIAN_FRONTEND=noninteractive', ...args)
  const aptGet = (...args) => run('apt-get', '-qq', '-o', 'DPkg::Lock::Timeout=600', ...args)
  // One source that does not answer need not be one of these packages. This alone has no time-out.
  succeedsInTurn(...sudo, 'apt-get', '-qq', 'update')
  if (!aptGet('check')) run('dpkg', '--configure', '-a') // ends an installation that was killed
  if (!aptGet('install', '-y', '--no-install-recommends', ...missing)) giveUp()
}

const [tool, ...args] = process.argv.slice(2)
if (!tool) process.exit(packagesMissing() ? 0 : 1) // an installation asks, when its turn has come
if (process.platform !== 'linux' && tool.endsWith('start.ts')) fail('Quorl runs on Linux only.')
// What may ask for a password comes first, while the person is still looking.
if (process.platform === 'linux' && /(start|test|bench|phone\/main)\.ts$/.test(tool)) {
  const missing = Object.keys(SYSTEM_PACKAGES).filter((name) => !existsSync(SYSTEM_PACKAGES[name]))
  if (missing.length > 0) installSystemPackages(missing)
}
if (packagesMissing()) installPackages()
if (starter() !== startedBy) process.exit(1) // npm was killed, and another start may go on instead

const child = spawn(join(bin, 'node'), [join(root, tool), ...args], {
  cwd: root,
  stdio: 'inherit',
  env: { ...process.env, PATH: bin + delimiter + process.env.PATH },
})
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => child.kill(signal))
child.on('exit', (code) => process.exit(code ?? 1))
