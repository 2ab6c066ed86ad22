import { expect, it } from 'vitest'
import { eventually, onDesktop } from '../testing/launch.ts'
import { openBus } from './bus.ts'
import { openSafeStorage } from './safe-storage.ts'

const PROGRAM = { id: 'quorl-desktop', name: 'Quorl', profile: '/nowhere' }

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

it('encrypts nothing where there is no keyring', async () => {
  const { safe, settled } = openSafeStorage(await openBus('unix:path=/nowhere'), PROGRAM)
  await settled
  expect(safe.isEncryptionAvailable()).toBe(false)
  expect(() => safe.encryptString('text')).toThrow('ERR_SHELL_KEYRING')
})

onDesktop('puts an icon with its menu where the desktop shows them', async (desktop) => {
  const program = await desktop.start()

  const result = await program.run(async ({ shell, openBus, own, heard }) => {
    const tray = () =>
      shell.createTray({
        icon: { width: 1, height: 1, pixels: Uint8Array.of(10, 20, 30, 40) },
        tooltip: 'Quorl',
        menu: [{ label: '打开', click: () => heard.push('opened') }, 'separator'],
      })
    const refused = await tray().catch(() => 'refused')

    const bus = await openBus()
    const name = 'org.kde.StatusNotifierWatcher'
    const { promise: registered, resolve } = Promise.withResolvers<string>()
    const description = {
      name,
      methods: { RegisterStatusNotifierItem: ['s', ''] },
      properties: { IsStatusNotifierHostRegistered: 'b' },
    } as const
    bus.serve('/StatusNotifierWatcher', description, {
      IsStatusNotifierHostRegistered: true,
      RegisterStatusNotifierItem: (_: string, { sender }: { sender: string }) => resolve(sender),
    })
    await own(bus, name)
    const icon = await tray()
    icon.on('click', () => heard.push('clicked'))

    const owner = await registered
    const item = {
      name: owner,
      path: '/StatusNotifierItem',
      interface: 'org.kde.StatusNotifierItem',
    }
    const menu = { name: owner, path: '/MenuBar', interface: 'com.canonical.dbusmenu' }
    await bus.call(item, 'Activate', 'ii', 0, 0)
    const [, layout] = await bus.call(menu, 'GetLayout', 'iias', 0, -1, [])
    await bus.call(menu, 'Event', 'isvu', 1, 'clicked', ['s', ''], 0)
    const properties = { ...item, interface: 'org.freedesktop.DBus.Properties' }
    const [pixels] = await bus.call(properties, 'Get', 'ss', item.interface, 'IconPixmap')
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

  const counted = await program.run(async ({ shell, openBus, own, heard }) => {
    const bus = await openBus()
    const launcher = { path: '/', interface: 'com.canonical.Unity.LauncherEntry' }
    bus.on(launcher, 'Update', (uri, entries) => heard.push(`${uri} ${JSON.stringify(entries)}`))
    const before = shell.setBadge(2)
    await own(bus, 'com.canonical.Unity')
    // The program's own connection hears of the new name in its own time.
    let after = false
    while (!after)
      after = await new Promise((resolve) => setImmediate(() => resolve(shell.setBadge(3))))

    for (const event of ['suspend', 'resume'] as const)
      shell.power.on(event, () => heard.push(event))
    const login = { path: '/org/freedesktop/login1', interface: 'org.freedesktop.login1.Manager' }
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

onDesktop('reads what was copied and copies text', async (desktop) => {
  const program = await desktop.start()
  const read = (format: string) =>
    program.run(async ({ shell }, format) => {
      const formats = await shell.clipboard.formats()
      const bytes = formats.includes(format) ? await shell.clipboard.read(format) : []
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
})

onDesktop('asks for files in dialogs of the desktop', async (desktop) => {
  const program = await desktop.start()
  /** Presses the key until the dialog is there, has the focus and takes it. */
  async function answer<T>(dialog: Promise<T>, key: string): Promise<T> {
    let isOpen = true
    const closed = dialog.finally(() => {
      isOpen = false
    })
    closed.catch(() => {}) // told below
    while (isOpen) await desktop.sh(`xdotool key ${key} sleep 0.3`)
    return closed
  }
  const save = () =>
    program.run(async ({ shell, profile }) => {
      const path = `${profile}/log.jsonl`
      const filters = [{ name: 'JSON Lines', extensions: ['jsonl'] }]
      return (await shell.dialogs.save({ title: '导出日志', path, filters })) === path
    })

  const chosen = await answer(save(), 'Return')
  const cancelled = await answer(
    program.run(async ({ shell }) => (await shell.dialogs.open({ multiple: true })) === undefined),
    'Escape',
  )
  await answer(
    program.run(({ shell }) => shell.dialogs.error('日志导出失败', 'C:\\new <b>')),
    'Escape',
  )

  expect([chosen, cancelled]).toEqual([true, true])
})

onDesktop("opens the program's own links, files and nothing that isn't there", async (desktop) => {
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
