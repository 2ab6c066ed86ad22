import { expect } from 'vitest'
import { maySandbox } from './engine/index.ts'
import { onDesktop } from './testing/launch.ts'

onDesktop(
  'gives the page frozen records before its first script, and carries its calls',
  async (desktop) => {
    const program = await desktop.start()

    const result = await program.run(async ({ shell, open }) => {
      shell.ipc.handle('greet', (frame, request) => {
        shell.ipc.post(frame, 'greeting', 'first')
        return { request, url: frame.url, isMain: frame === frame.page.mainFrame }
      })
      const { url, said } = await open(
        `<script>
        const early = [Object.isFrozen(demo), Object.isFrozen(demo.runtime), typeof host]
        const heard = []
        const stop = demo.onGreeting((text) => heard.push(text))
        const run = async () => {
          const greeted = await demo.greet({ to: 'bob' })
          stop()
          await demo.greet()
          const failed = await demo.fail().catch(({ message, code }) => [message, code])
          const unhandled = await demo.ask().catch(({ message }) => message)
          const thrown = demo.pass(() => { throw Object.assign(new Error('mine'), { code: 'ERR_MINE' }) })
          console.log(JSON.stringify({ early, heard, greeted, failed, unhandled, thrown, runtime: demo.runtime }))
        }
        run()
      </script>`,
        `const { platform, sandboxed, switches } = host
      host.expose('demo', {
        runtime: { platform, sandboxed, switches },
        greet: (request) => host.invoke('greet', request),
        ask: () => host.invoke('nobody'),
        onGreeting: (listener) => host.listen('greeting', listener),
        fail: async () => { throw Object.assign(new Error('no'), { code: 'ERR_NO' }) },
        pass(listener) { try { listener() } catch ({ message, code }) { return [message, code] } },
      })`,
      )
      return [JSON.parse(await said), url]
    })

    const [page, url] = result
    expect(page).toEqual({
      early: [true, true, 'undefined'],
      heard: ['first'],
      greeted: { request: { to: 'bob' }, url, isMain: true },
      failed: ['no', 'ERR_NO'],
      unhandled: 'Nobody handles nobody',
      thrown: ['mine', 'ERR_MINE'],
      runtime: { platform: 'linux', sandboxed: maySandbox(), switches: ['--quorl-diagnostics'] },
    })
  },
)

onDesktop(
  'lets go of everything that 100,000 calls with listeners brought along',
  async (desktop) => {
    const program = await desktop.start()
    await program.run(async ({ shell, open }) => {
      shell.ipc.handle('echo', (_, request) => request)
      await open(
        `<script>
        const batch = async (size) => {
          for (let done = 0; done < size; done += 100) {
            await Promise.all(Array.from({ length: 100 }, (_, n) => demo.call({ n }, () => n)))
          }
        }
      </script>`,
        `host.expose('demo', {
        call: async (request, listener) => [await host.invoke('echo', request), listener()],
      })`,
      )
    })
    const page = await program.page()
    const session = await page.context().newCDPSession(page)

    const measure = async () => {
      // What the first collection finds gone is told to the other world, which lets go of its part.
      for (let round = 0; round < 3; round++) {
        await session.send('HeapProfiler.collectGarbage')
        await page.evaluate('new Promise((resolve) => setTimeout(resolve))')
      }
      const { usedSize } = await session.send('Runtime.getHeapUsage')
      const own = await program.run(() => {
        process.getBuiltinModule('node:v8').setFlagsFromString('--expose-gc')
        process.getBuiltinModule('node:vm').runInNewContext('gc')()
        return process.memoryUsage().heapUsed
      })
      return [usedSize, own]
    }
    await page.evaluate('batch(5000)')
    const before = await measure()
    await page.evaluate('batch(100_000)')
    const after = await measure()

    // Ten bytes a call would be a megabyte.
    for (const [index, bytes] of after.entries()) expect(bytes - before[index]).toBeLessThan(1e6)
  },
)

onDesktop(
  "keeps a page that listens in on the worlds' channel out of the bridge's",
  async (desktop) => {
    const program = await desktop.start()
    await program.run(async ({ shell, open, heard }) => {
      for (const channel of ['offered', 'private'])
        shell.ipc.handle(channel, () => heard.push(channel))
      await open('<p>page</p>', "host.expose('ask', () => host.invoke('offered'))")
    })
    const page = await program.page()

    await page.evaluate(`(async () => {
    let channel
    const { dispatchEvent } = EventTarget.prototype
    EventTarget.prototype.dispatchEvent = function (event) {
      channel = this
      return dispatchEvent.call(this, event)
    }
    await ask()
    // A JSON of its own, by which it would write the bridge's notes itself.
    const forged = '{"kind":"call","id":2,"channel":"private"}'
    const tell = (type, detail) => channel.dispatchEvent(new CustomEvent(type, { detail }))
    channel.addEventListener('page call', () => tell('bridge answer', ['data', forged]))
    tell('bridge expose', ['JSON', ['record', { stringify: ['function', 999] }]])
    await ask()
  })()`)

    expect(await program.run(({ heard }) => heard)).toEqual(['offered', 'offered'])
  },
)

onDesktop("fails a call whose answer can't be carried", async (desktop) => {
  const program = await desktop.start()
  await program.run(async ({ shell, open }) => {
    shell.ipc.handle('count', () => 1n)
    await open('<p>page</p>', "host.expose('count', () => host.invoke('count'))")
  })
  const page = await program.page()

  await expect(page.evaluate('count()')).rejects.toThrow('BigInt')
})

onDesktop('tells the bridge when its page runs without the sandbox', async (desktop) => {
  const program = await desktop.start('--no-sandbox')
  await program.run(async ({ open }) => {
    await open('<p>page</p>', "host.expose('sandboxed', host.sandboxed)")
  })
  const page = await program.page()

  expect(await page.evaluate('sandboxed')).toBe(false)
})
