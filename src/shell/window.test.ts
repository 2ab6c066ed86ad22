import { once } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import { expect } from 'vitest'
import { createClient } from 'x11'
import { paintedAt } from '../../tools/desktop/drive-page.ts'
import { eventually, onDesktop } from './testing/launch.ts'

const NOTICES = [
  'show',
  'hide',
  'minimize',
  'restore',
  'maximize',
  'unmaximize',
  'enterFullScreen',
  'leaveFullScreen',
  'focus',
  'blur',
] as const

type Command = 'hide' | 'maximize' | 'minimize' | 'restore' | 'show' | 'unmaximize'

/** Within this time the engine does what it does by itself. */
const ENGINE_MS = 500

/** Columns of `wmctrl -lG`. */
const sizeOf = (line: string) => line.split(/ +/).slice(4, 6).map(Number)

onDesktop(
  'tells of every change of the window, and keeps size and place while it is hidden',
  async (desktop) => {
    const program = await desktop.start()
    await program.run(async ({ open, listen }, notices) => {
      await open('<p>page</p>')
      listen(...notices)
    }, NOTICES)
    const heard = () => program.run(({ heard }) => heard.splice(0))
    const after = async (command: Command | 'fullScreen' | 'window', ...expected: string[]) => {
      await program.run(({ window }, name) => {
        if (name === 'fullScreen' || name === 'window') window.setFullScreen(name === 'fullScreen')
        else window[name]()
      }, command)
      const notices: string[] = []
      await eventually(async () => {
        notices.push(...(await heard()))
        expect(notices).toEqual(expected)
      })
    }

    await after('show', 'show', 'focus')
    const [shown] = (await desktop.sh('wmctrl -lG')).split('\n')
    expect(sizeOf(shown)).toEqual([1280, 832])
    await after('maximize', 'maximize')
    await after('hide', 'hide', 'blur')
    expect(await desktop.sh('wmctrl -l')).toBe('')
    await after('show', 'show', 'focus')
    expect(await program.run(({ window }) => window.maximized)).toBe(true)
    await after('unmaximize', 'unmaximize')
    await after('fullScreen', 'enterFullScreen')
    await after('window', 'leaveFullScreen')
    await after('minimize', 'minimize', 'blur')
    await after('restore', 'restore', 'focus')
    await after('fullScreen', 'enterFullScreen')
    await desktop.sh('wmctrl -s 1') // which is not minimising, though some managers call it that
    await eventually(async () => expect(await heard()).toContain('blur'))
    await desktop.sh('wmctrl -s 0')
    await eventually(async () => {
      expect(await program.run(({ window }) => window.focused)).toBe(true)
    })
    await wait(ENGINE_MS)
    expect(await program.run(({ window }) => window.fullScreen)).toBe(true)
    await heard()
    await after('minimize', 'minimize', 'blur')
    await program.run(({ window }) => window.restore())
    await eventually(async () => {
      const isBack = await program.run(({ window }) => window.focused && !window.fullScreen)
      expect(isBack).toBe(true) // in full screen, nothing would be drawn
    })
    await heard()
    const expectPlace = () =>
      eventually(async () => {
        const place = (await desktop.sh('wmctrl -lG')).split(/ +/).slice(2, 6)
        expect(place).toEqual(['100', '50', '960', '600'])
      })
    await desktop.sh('wmctrl -x -r quorl-desktop -e 0,100,50,10,10')
    await expectPlace()
    await after('hide', 'hide', 'blur')
    await after('show', 'show', 'focus')
    await expectPlace()

    // As its manager does it, without the program.
    await desktop.sh('wmctrl -x -r quorl-desktop -b add,maximized_vert,maximized_horz')
    await eventually(async () => expect(await heard()).toEqual(['maximize']))
    await after('hide', 'hide', 'blur')
    await after('show', 'show', 'focus')
    await after('unmaximize', 'unmaximize')
    await expectPlace()
  },
)

/** As whatever locks the screen does. */
const takeKeyboard = (display?: string) =>
  new Promise<{ handOn(): void; release(): void }>((resolve) => {
    createClient({ display }, (_, { client, screen }) => {
      const take = (then = () => {}) => client.GrabKeyboard(screen[0].root, 0, 0, 1, 1, then)
      const handOn = () => {
        client.UngrabKeyboard(0)
        take()
      }
      take(() => resolve({ handOn, release: () => client.terminate() }))
    })
  })

onDesktop(
  'comes to the front from another desktop, and is not there while the screen is locked',
  async (desktop) => {
    const program = await desktop.start()
    await program.run(({ open }) => open('<p>page</p>').then(({ window }) => window.show()))
    const expectFocus = (value: boolean) =>
      eventually(async () => {
        expect(await program.run(({ window }) => window.focused)).toBe(value)
      })
    await expectFocus(true)

    await desktop.sh('wmctrl -n 2; wmctrl -s 1')
    await expectFocus(false)
    await program.run(({ window }) => window.focus())
    await expectFocus(true)

    await program.run(({ listen }) => listen('focus'))
    const expectFocusAfter = async (lock: { release(): void }) => {
      await wait(ENGINE_MS)
      expect(await program.run(({ heard }) => heard)).toEqual([])
      lock.release()
      await expectFocus(true)
      await program.run(({ heard }) => heard.splice(0))
    }
    const lock = await takeKeyboard(desktop.env.DISPLAY)
    await expectFocus(false)
    lock.handOn() // to its dialog
    await expectFocusAfter(lock)

    await program.run(({ window }) => window.minimize())
    await expectFocus(false)
    const next = await takeKeyboard(desktop.env.DISPLAY)
    await program.run(({ window }) => window.restore())
    await eventually(async () => {
      expect(await program.run(({ window }) => window.minimized)).toBe(false)
    })
    await expectFocusAfter(next)
  },
)

onDesktop('is not in front while the desktop tells that it is locked', async (desktop) => {
  const program = await desktop.start()
  const notices = await program.run(async ({ open, listen, heard, openBus, own }) => {
    const { window } = await open('<p>page</p>')
    const until = (notice: 'focus' | 'blur') =>
      new Promise<void>((resolve) => window.once(notice, resolve))
    const isShown = until('focus')
    window.show()
    await isShown
    listen('focus', 'blur')
    for (const [name, path, face] of [
      ['org.gnome.Shell', '/org/gnome/ScreenSaver', 'org.gnome.ScreenSaver'],
      ['org.freedesktop.ScreenSaver', '/ScreenSaver', 'org.freedesktop.ScreenSaver'],
    ]) {
      const bus = await openBus()
      await own(bus, name)
      for (const isLocked of [true, false, true]) {
        const isTold = until(isLocked ? 'blur' : 'focus')
        bus.emit({ path, interface: face }, 'ActiveChanged', 'b', isLocked)
        await isTold
      }
      const isFree = until('focus')
      bus.close() // it ends without a word
      await isFree
    }
    return heard
  })
  expect(notices.join()).toBe('blur,focus,blur,focus,blur,focus,blur,focus')
})

onDesktop(
  'takes its sizes for those of the page where the desktop draws everything larger',
  async (desktop) => {
    const program = await desktop.start()
    await program.run(async ({ open }) => {
      const { window } = await open(
        '<p>page</p><script>onmousedown = () => { globalThis.isPressed = true }</script>',
      )
      window.show()
    })
    const page = await program.page()
    const size = () => page.evaluate('[innerWidth, innerHeight]')
    await eventually(async () => expect(await size()).toEqual([1280, 832]))

    await paintedAt(page)
    const [x, y] = (await desktop.sh('wmctrl -lG')).split(/ +/).slice(2, 4).map(Number)
    await desktop.sh(`xdotool mousemove ${x + 1} ${y + 1} mousedown 1`)
    await eventually(async () => expect(await page.evaluate('globalThis.isPressed')).toBe(true))
    await desktop.sh(`xdotool mousemove ${x + 2000} ${y + 1500}`)
    await eventually(async () => expect(await size()).toEqual([960, 600]))
    await desktop.sh('xdotool mouseup 1')
    await desktop.sh('wmctrl -x -r quorl-desktop -e 0,100,50,10,10')
    await eventually(async () => {
      const place = (await desktop.sh('wmctrl -lG')).split(/ +/).slice(2, 6)
      expect(place).toEqual(['100', '50', '1920', '1200'])
    })
  },
  2,
)

onDesktop(
  'takes over a window that the engine has shown before it was asked for',
  async (desktop) => {
    const program = await desktop.start()
    const windows = () => desktop.sh('wmctrl -lx')
    await eventually(async () => expect(await windows()).not.toBe(''))

    await program.run(({ open }) => open('<p>page</p>').then(() => {}))
    await eventually(async () => expect(await windows()).toBe(''))
    // Faster than the window manager follows.
    await program.run(({ window, listen }) => {
      listen('show', 'hide')
      for (const command of ['show', 'hide', 'show', 'hide', 'show'] as const) window[command]()
    })

    await eventually(async () => {
      expect(await program.run(({ heard }) => heard)).toEqual([
        'show',
        'hide',
        'show',
        'hide',
        'show',
      ])
    })
    expect(await windows()).toContain('quorl-desktop.Quorl')
  },
)

onDesktop('asks before it closes, and ends with its engine', async (desktop) => {
  const program = await desktop.start()
  await program.run(async ({ open, listen, heard }) => {
    const { window } = await open('<p>page</p>')
    listen('close', 'closed')
    window.show()
    await new Promise<void>((resolve) => window.once('show', resolve))
    window.once('close', (event) => event.preventDefault())
    window.page.on('gone', ({ reason }) => heard.push(reason))
  })
  const heard = () => program.run(({ heard }) => heard)

  const close = () => desktop.sh('wmctrl -x -c quorl-desktop')

  await close()
  await eventually(async () => expect(await heard()).toEqual(['close']))
  // The engine takes no click while it still puts its question about the last one away.
  await eventually(async () => {
    await close()
    expect((await heard()).join()).toMatch(/^close(,close)+,closed$/)
  })

  // The next window gets an engine of its own.
  await program.run(({ open }) => open('<p>again</p>').then(({ window }) => window.show()))
  await eventually(async () => expect(await desktop.sh('wmctrl -l')).toContain('Quorl'))
})

onDesktop('stays minimised where that is what closing it does', async (desktop) => {
  const program = await desktop.start()
  await program.run(async ({ open, listen }) => {
    const { window } = await open('<p>page</p>')
    listen('focus', 'minimize', 'restore')
    window.on('close', (event) => {
      event.preventDefault()
      window.minimize()
    })
    window.show()
  })
  const heard = () => program.run(({ heard }) => heard)
  await eventually(async () => expect(await heard()).toEqual(['focus']))

  // As the engine does by itself, when it is late. On a busy machine it can pass for the user.
  await eventually(async () => {
    await desktop.sh('wmctrl -x -c quorl-desktop; sleep 0.3; wmctrl -x -a quorl-desktop')
    await wait(ENGINE_MS)
    expect((await heard()).at(-1)).toBe('minimize')
  })
})

onDesktop(
  "reports a page whose process is gone, and doesn't outlive the program",
  async (desktop) => {
    const program = await desktop.start()
    const [reason, isLost, isThere] = await program.run(async ({ open, heard }) => {
      const items = [{ label: 'open', click: () => heard.push('opened') }]
      const { window } = await open('<p>page</p>', '', { menu: { label: 'menu', items } })
      window.show()
      const gone = new Promise<string>((resolve) =>
        window.page.once('gone', ({ reason }) => resolve(reason)),
      )
      window.page.load('chrome://crash').catch(() => {})
      return [await gone, window.page.mainFrame === undefined, !window.destroyed]
    })
    expect([reason, isLost, isThere]).toEqual(['crashed', true, true])

    // In its place stands an empty page, where the program's keys answer and the engine's don't.
    await eventually(async () => {
      await desktop.sh('xdotool key F10 key Return')
      expect(await program.run(({ heard }) => heard)).toContain('opened')
    })
    await desktop.sh('xdotool key F12 key F5 key ctrl+t')
    await wait(ENGINE_MS)
    expect(await desktop.sh('wmctrl -l')).toMatch(/^.* Quorl$/)

    const engine = await desktop.sh(`pgrep -P ${program.child.pid} chromium`)
    const state = () => desktop.sh(`ps -o stat= -p ${engine}`)
    expect(await state()).toMatch(/^[DRS]/)
    program.child.kill('SIGKILL')
    await eventually(async () => expect(await state()).toMatch(/^(Z|$)/))
  },
)

onDesktop('brings the first instance forward instead of starting twice', async (desktop) => {
  const program = await desktop.start()
  await program.run(({ shell, heard }) => {
    shell.on('secondInstance', (argv) => heard.push(argv.at(-1) ?? ''))
  })

  // As another session of the user may have it, and as it is after `su`.
  for (const runtime of [desktop.home, '/nowhere']) {
    desktop.env.XDG_RUNTIME_DIR = runtime
    await expect(desktop.start('kestroapp://apple-callback')).rejects.toThrow('second')
    expect(await program.run(({ heard }) => heard.splice(0))).toEqual([
      'kestroapp://apple-callback',
    ])
  }

  // What a killed instance leaves behind doesn't keep the next from starting.
  program.child.kill('SIGKILL')
  await program.exited
  const next = await desktop.start()
  const quit = await next.run(({ shell, heard }) => {
    shell.once('beforeQuit', (event) => event.preventDefault())
    for (const event of ['beforeQuit', 'allClosed', 'willQuit'] as const) {
      shell.on(event, () => heard.push(event))
    }
    shell.quit()
    return heard
  })
  expect(quit).toEqual(['beforeQuit'])
  next.child.kill('SIGTERM')
  expect(await next.exited).toBe(0)
})

onDesktop('ends with its display, so that it can be started on the next one', async (desktop) => {
  const display = desktop.run('Xvfb', { args: ['-displayfd', '1', '-nolisten', 'tcp'] })
  const [number] = await once(display.stdout ?? display, 'data')
  desktop.env.DISPLAY = `:${`${number}`.trim()}`
  const program = await desktop.start()
  display.kill()
  expect(await program.exited).toBe(0)
})

onDesktop("tells the page the desktop's language", async (desktop) => {
  desktop.env.LANG = 'zh_TW.UTF-8'
  const program = await desktop.start()

  const language = await program.run(async ({ open }) => {
    const { said } = await open('<script>console.log(navigator.languages[0])</script>')
    return said
  })

  expect(language).toBe('zh-TW')
})
