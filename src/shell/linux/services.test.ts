import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { giveFile } from '../../../tools/desktop/file-dialog.ts'
import { LOCK_KEYRING } from '../../../tools/desktop/lock-keyring.ts'
import { eventually, onDesktop } from '../testing/launch.ts'
import { openBus } from './bus.ts'
import { openSafeStorage } from './safe-storage.ts'

const PROGRAM = { id: 'quorl-desktop', name: 'Quorl' }

onDesktop('encrypts with a key that the keyring keeps', async (desktop) => {
  const first = await desktop.start()
  const sealed = await first.run(async ({ shell }) => {
    await shell.ready
    return [...shell.safe.encryptString('密钥')]
  })
  first.child.kill('SIGTERM')
  await first.exited
  const next = await desktop.start()

  const read = await next.run(async ({ shell }, bytes) => {
    await shell.ready
    const changed = bytes.with(-1, bytes[bytes.length - 1] ^ 1)
    let failure = ''
    try {
      shell.safe.decryptString(Uint8Array.from(changed))
    } catch (error) {
      failure = `${error}`
    }
    const text = shell.safe.decryptString(Uint8Array.from(bytes))
    return [text, shell.safe.getSelectedStorageBackend(), failure !== '']
  }, sealed)

  expect(Buffer.from(sealed).includes('密钥')).toBe(false)
  expect(read).toEqual(['密钥', 'gnome_libsecret', true])
})

/** What is typed before the dialog has the focus is lost, so it is typed until the dialog has gone. */
const GIVE_PASSWORD = `until wmctrl -a Unlock; do sleep 0.3; done
while wmctrl -a Unlock; do
  xdotool sleep 0.5 key ctrl+a type virtual
  xdotool key Return sleep 2
done`

onDesktop('waits for the password of a locked keyring', async (desktop) => {
  await desktop.sh(LOCK_KEYRING)
  const program = await desktop.start()
  const isOpen = program.run(async ({ shell }) => {
    await shell.ready
    return shell.safe.isEncryptionAvailable()
  })
  await desktop.sh(GIVE_PASSWORD)
  expect(await isOpen).toBe(true)
})

it('encrypts nothing where there is no keyring', async () => {
  const { safe, settled } = openSafeStorage(await openBus('unix:path=/nowhere'), PROGRAM)
  await settled
  expect(safe.isEncryptionAvailable()).toBe(false)
  expect(() => safe.encryptString('text')).toThrow('ERR_SHELL_KEYRING')
})

onDesktop('puts an icon with its menu where the desktop shows them', async (desktop) => {
  const program = await desktop.start()

  const result = await program.run(async ({ shell, openBus, playPanel, heard }) => {
    const tray = () =>
      shell.createTray({
        icon: { width: 1, height: 1, pixels: Uint8Array.of(10, 20, 30, 40) },
        tooltip: 'Quorl',
        menu: [{ label: '打开', click: () => heard.push('opened') }, 'separator'],
      })
    const refused = await tray().catch(() => 'refused')

    const panel = await playPanel(await openBus())
    const icon = await tray()
    icon.on('click', () => heard.push('clicked'))

    const shown = await panel.icon
    await shown.click()
    await shown.choose(1)
    const [layout, pixels] = await Promise.all([shown.layout(), shown.pixels()])
    icon.destroy()
    return { refused, heard, layout: JSON.stringify(layout), pixels: JSON.stringify(pixels) }
  })

  expect(result).toMatchObject({ refused: 'refused', heard: ['clicked', 'opened'] })
  expect(result.layout).toContain('打开')
  expect(result.layout).toContain('separator')
  expect(result.pixels).toContain('[40,10,20,30]')
})

onDesktop('shows notifications and counts, and hears of sleep', async (desktop) => {
  const program = await desktop.start()
  const heard = () => program.run(({ heard }) => heard.splice(0))

  const counted = await program.run(async ({ shell, openBus, own, overhear, heard }) => {
    const bus = await openBus()
    const launcher = { path: '/', interface: 'com.canonical.Unity.LauncherEntry' }
    await overhear(launcher, 'Update', (uri, entries) =>
      heard.push(`${uri} ${JSON.stringify(entries)}`),
    )
    const before = shell.setBadge(2)
    await own(bus, 'com.canonical.Unity')
    // The program's own connection hears of the new name in its own time.
    let after = false
    while (!after)
      after = await new Promise((resolve) => setImmediate(() => resolve(shell.setBadge(3))))

    for (const event of ['suspend', 'resume'] as const)
      shell.power.on(event, () => heard.push(event))
    const login = { path: '/org/freedesktop/login1', interface: 'org.freedesktop.login1.Manager' }
    await own(bus, 'org.freedesktop.login1')
    bus.emit(login, 'PrepareForSleep', 'b', true)
    bus.emit(login, 'PrepareForSleep', 'b', false)
    return [before, after]
  })
  expect(counted).toEqual([false, true])
  const notices: string[] = []
  await eventually(async () => {
    notices.push(...(await heard()))
    expect(notices.filter((notice) => !notice.includes(':'))).toEqual(['suspend', 'resume'])
    expect(notices.join('\n')).toMatch(/^application:\/\/quorl-desktop.desktop .*"count".*3/m)
  })

  await program.run(({ shell, heard }) => {
    const text = { title: 'Quorl', body: '<b>1 & 2</b>', silent: true }
    const notification = shell.notifications.create(text)
    for (const event of ['show', 'failed', 'click', 'close'] as const) {
      notification.on(event, () => heard.push(event))
    }
    notification.show()
  })
  await eventually(async () => expect(await heard()).toEqual(['show']))
  // The server takes a notification before it draws it.
  await eventually(async () => {
    await desktop.sh('dunstctl action')
    expect(await heard()).toContain('click')
  })
})

onDesktop('hears no signal of another program, nor ends by one', async (desktop) => {
  const program = await desktop.start()

  const heard = await program.run(async ({ shell, openBus, own, pester, heard }) => {
    for (const event of ['suspend', 'resume'] as const)
      shell.power.on(event, () => heard.push(event))
    const path = '/org/freedesktop/login1'
    const login = { path, interface: 'org.freedesktop.login1.Manager' }
    const sleep = { ...login, member: 'PrepareForSleep' }
    const manager = await openBus()
    await own(manager, 'org.freedesktop.login1')
    // The type of a file that is handed over, without any.
    await pester(manager, { ...sleep, signature: 'h', body: [0] })
    await pester(manager, { ...sleep, signature: 'b', body: [true] })
    manager.emit(login, 'PrepareForSleep', 'b', false)
    while (heard.length === 0) await new Promise((resolve) => setImmediate(resolve))
    return heard
  })

  expect(heard).toEqual(['resume'])
})

onDesktop('takes a notification back', async (desktop) => {
  const program = await desktop.start()
  await desktop.sh('dunstctl set-paused true') // or it would go by itself after a while
  const expectShown = (count: string) =>
    eventually(async () => expect(await desktop.sh('dunstctl count waiting')).toBe(count))

  await program.run(({ shell }) => {
    const notification = shell.notifications.create({ title: 'Quorl', body: '', silent: true })
    shell.on('activate', () => notification.close())
    notification.show()
  })
  await expectShown('1')
  await program.run(({ shell }) => shell.emit('activate'))
  await expectShown('0')
})

onDesktop('reads what was copied and copies text', async (desktop) => {
  const program = await desktop.start()
  const read = (format: string) =>
    program.run(async ({ shell }, format) => {
      const formats = await shell.clipboard.formats()
      const bytes = formats.includes(format) ? await shell.clipboard.read(format, 99) : []
      return [formats, Buffer.from(bytes).toString()]
    }, format)

  // Whoever copies tells the display in its own time.
  const expectCopied = (format: string, text: string) =>
    eventually(async () => expect(await read(format)).toEqual([[format], text]))

  expect(await read('text/plain')).toEqual([[], ''])
  await program.run(({ shell }) => shell.clipboard.writeText('复制\n'))
  await expectCopied('text/plain', '复制\n')
  await desktop.sh('printf file:///a | xclip -selection clipboard -t text/uri-list -i >/dev/null')
  await expectCopied('text/uri-list', 'file:///a')

  // A picture is no text, and so large that the display hands it over in pieces.
  const picture = randomBytes(3 * 1024 * 1024)
  writeFileSync(join(desktop.home, 'picture'), picture)
  await desktop.sh('xclip -selection clipboard -t image/png -i picture >/dev/null')
  await eventually(async () => expect(await read('text/plain')).toEqual([['image/png'], '']))
  const paste = (maxBytes: number) =>
    program.run(
      async ({ shell }, maxBytes) =>
        Buffer.from(await shell.clipboard.read('image/png', maxBytes)).toString('base64'),
      maxBytes,
    )
  expect(picture.equals(Buffer.from(await paste(picture.length), 'base64'))).toBe(true)
  await expect(paste(picture.length - 1)).rejects.toThrow('ERR_SHELL_CLIPBOARD')
})

onDesktop('does not wait for whoever copied something and hangs', async (desktop) => {
  const program = await desktop.start()
  const formats = () => program.run(({ shell }) => shell.clipboard.formats())
  const owner = await desktop.sh(
    'echo text | xclip -quiet -selection clipboard -t text/html -i >/dev/null 2>&1 & echo $!',
  )
  await eventually(async () => expect(await formats()).toEqual(['text/html']))
  await desktop.sh(`kill -STOP ${owner}`)
  const offered = await formats().finally(() => desktop.sh(`kill -KILL ${owner}`))
  expect(offered).toEqual([])
})

onDesktop('asks for files in dialogs of the desktop', async (desktop) => {
  desktop.env.LANG = 'de_DE.UTF-8' // which is not installed
  const program = await desktop.start()
  /** Presses the key until the dialog is there, has the focus and takes it. */
  async function answer<T>(dialog: Promise<T>, key: string): Promise<T> {
    let isOpen = true
    const closed = dialog.finally(() => {
      isOpen = false
    })
    closed.catch(() => {}) // told below
    // The engine's window may come up later than the dialog, and take the focus from it.
    while (isOpen) await desktop.sh(`wmctrl -x -a zenity; xdotool key ${key}; sleep 0.3`)
    return closed
  }
  const save = () =>
    program.run(async ({ shell, profile }) => {
      const path = `${profile}/log.jsonl`
      const filters = [{ name: 'JSON Lines', extensions: ['jsonl'] }]
      return (await shell.dialogs.save({ title: '导出日志', path, filters })) === path
    })

  const file = join(desktop.home, 'a 图.png')
  writeFileSync(file, '')
  const open = () =>
    program.run(({ shell }) =>
      shell.dialogs.open({ multiple: true, filters: [{ name: 'Images', extensions: ['png'] }] }),
    )

  const opening = open()
  await giveFile(desktop, file)
  const picked = await opening
  const chosen = await answer(save(), 'Return')
  const cancelled = (await answer(open(), 'Escape')) === undefined
  await answer(
    program.run(({ shell }) => shell.dialogs.error('日志导出失败', 'C:\\new <b>')),
    'Escape',
  )

  expect([picked, chosen, cancelled]).toEqual([[file], true, true])
})

onDesktop('asks for a file in front of its window, even of one that is called', async (desktop) => {
  desktop.env.GDK_BACKEND = 'wayland' // of which the window knows nothing
  const program = await desktop.start()
  await program.run(async ({ shell, open }) => {
    const { window } = await open('<p>page</p>')
    window.once('focus', () => {
      shell.dialogs.save({ title: 'file', path: 'a.txt' }).catch(() => {})
    })
    window.show()
  })
  await eventually(async () => expect(await desktop.sh('wmctrl -l')).toMatch(/ file$/m))
  const front = 'wmctrl -x -a quorl-desktop; sleep 0.5; xdotool getactivewindow getwindowname'
  await eventually(async () => expect(await desktop.sh(front)).toBe('file'))
})

onDesktop('asks for no file once it has ended, but lets a message be read', async (desktop) => {
  const shows = (...titles: string[]) =>
    eventually(async () => {
      const windows = await desktop.sh('wmctrl -lx | grep zenity || true')
      expect(windows.match(/(file|Quorl)$/gm) ?? []).toEqual(titles)
    })
  for (const signal of ['SIGTERM', 'SIGKILL'] as const) {
    const program = await desktop.start()
    await program.run(({ shell }) => {
      shell.dialogs.error('message', '').catch(() => {})
    })
    await shows('Quorl')
    await program.run(({ shell }) => {
      shell.dialogs.save({ title: 'file', path: 'a.txt' }).catch(() => {})
    })
    await shows('Quorl', 'file')
    program.child.kill(signal)
    await program.exited
    await shows('Quorl')
    await desktop.sh('wmctrl -x -c zenity')
    await shows()
  }
})

onDesktop("opens the program's own links, files and nothing that isn't there", async (desktop) => {
  desktop.env.XDG_DATA_DIRS = desktop.home // where no other version is installed
  const program = await desktop.start()
  const link = 'kestroapp://apple-callback?state=12345678'

  const [before, set, after] = await program.run(({ shell, heard }) => {
    shell.on('secondInstance', (argv) => heard.push(argv.at(-1) ?? ''))
    const isOpener = () => shell.system.isDefaultProtocolClient('kestroapp')
    return [isOpener(), shell.system.setAsDefaultProtocolClient('kestroapp'), isOpener()]
  })
  expect([before, set, after]).toEqual([false, true, true])
  expect(await desktop.sh('xdg-mime query default x-scheme-handler/kestroapp')).toBe(
    'quorl-desktop.desktop',
  )
  await program.run(({ shell }, link) => shell.system.openUrl(link), link)
  await eventually(async () => expect(await program.run(({ heard }) => heard)).toEqual([link]))

  const missing = program.run(({ shell }) => shell.system.openPath('/nowhere/file.txt'))
  await expect(missing).rejects.toThrow('ERR_SHELL_OPEN')
})

onDesktop(
  'opens a file, and shows it in the file manager or else opens its folder',
  async (desktop) => {
    const folder = join(desktop.home, 'saved 文件')
    const file = join(folder, 'a#1.txt')
    mkdirSync(folder)
    writeFileSync(file, 'text')
    await desktop.sh(`entries=.local/share/applications; mkdir -p $entries .config
    printf '#!/bin/sh\\necho "$1" >> ~/opened' > viewer; chmod +x viewer
    printf '[Desktop Entry]\\nType=Application\\nExec=%s/viewer %%f\\n' "$HOME" > $entries/viewer.desktop
    xdg-mime default viewer.desktop text/plain inode/directory
    services=.local/share/dbus-1/services; mkdir -p $services # ahead of any that is installed
    printf '[D-BUS Service]\nName=org.freedesktop.FileManager1\nExec=/bin/false\n' > $services/none.service
    dbus-send --print-reply --dest=org.freedesktop.DBus / org.freedesktop.DBus.ReloadConfig`)
    const program = await desktop.start()

    const shown = await program.run(async ({ shell, openBus, own }, file) => {
      await shell.system.openPath(file)
      await shell.system.reveal(file)

      const bus = await openBus()
      const name = 'org.freedesktop.FileManager1'
      const items: string[] = []
      bus.serve(
        '/org/freedesktop/FileManager1',
        { name, methods: { ShowItems: ['ass', ''] } },
        {
          ShowItems: (urls: string[]) => void items.push(...urls),
        },
      )
      await own(bus, name)
      await shell.system.reveal(file)
      return items
    }, file)

    expect(shown).toEqual([`file://${desktop.home}/saved%20%E6%96%87%E4%BB%B6/a%231.txt`])
    await eventually(async () => {
      expect((await desktop.sh('cat opened')).split('\n').sort()).toEqual([folder, file])
    })
  },
)

onDesktop("names the session's proxy, and fetches through it", async (desktop) => {
  const proxy = createServer((_, response) => response.end('proxied')).listen(0, '127.0.0.1')
  onTestFinished(() => void proxy.close())
  // Whoever asks for a tunnel is served by the proxy itself.
  proxy.on('connect', (_, socket) => {
    socket.write('HTTP/1.1 200 OK\r\n\r\n')
    proxy.emit('connection', socket)
  })
  await once(proxy, 'listening')
  const address = `127.0.0.1:${(proxy.address() as AddressInfo).port}`
  Object.assign(desktop.env, { http_proxy: address, no_proxy: '.lan' })
  const program = await desktop.start()

  const seen = await program.run(async ({ shell }) => {
    await shell.ready
    const routes = ['http://store.invalid', 'http://nas.lan'].map(shell.system.proxyFor)
    return Promise.all([...routes, (await fetch('http://store.invalid')).text()])
  })

  expect(seen).toEqual([`PROXY ${address}`, 'DIRECT', 'proxied'])
})
