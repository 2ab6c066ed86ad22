import { EventEmitter } from 'node:events'
import type { NotificationEvents, Notifications, ShellOptions, SystemNotification } from '../api.ts'
import type { Bus } from './bus.ts'

const SERVER = {
  name: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
}

/** The server may read the body as markup. */
const plain = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')

interface Server {
  notify(notification: ServerNotification): Promise<number>
  dismiss(id: number): Promise<unknown>
}

class ServerNotification extends EventEmitter<NotificationEvents> implements SystemNotification {
  readonly #server: Server
  #id: Promise<number> | undefined

  constructor(server: Server) {
    super()
    this.#server = server
  }

  show(): void {
    this.#id = this.#server.notify(this)
    this.#id.then(
      () => this.emit('show'),
      (error: Error) => this.emit('failed', error.message),
    )
  }

  close(): void {
    this.#id?.then((id) => this.#server.dismiss(id)).catch(() => {}) // it is closed already
  }
}

export async function createNotifications(bus: Bus, program: ShellOptions): Promise<Notifications> {
  const shown = new Map<number, ServerNotification>()
  bus.on(SERVER, 'ActionInvoked', (id) => shown.get(Number(id))?.emit('click'))
  bus.on(SERVER, 'NotificationClosed', (id) => {
    const notification = shown.get(Number(id))
    shown.delete(Number(id))
    notification?.emit('close')
  })
  const isRunning = await bus.watch(SERVER.name)
  // The bus starts it at the first notification.
  const startable = await bus.startable()

  return {
    isSupported: () => isRunning() || startable.includes(SERVER.name),
    create({ title, body, silent }) {
      const hints = [
        ['desktop-entry', ['s', program.id]],
        ['suppress-sound', ['b', silent]],
      ]
      return new ServerNotification({
        async notify(notification) {
          const values = [program.name, 0, '', title, plain(body), ['default', ''], hints, -1]
          const [id] = await bus.call(SERVER, 'Notify', 'susssasa{sv}i', ...values)
          shown.set(Number(id), notification)
          return Number(id)
        },
        dismiss: (id) => bus.call(SERVER, 'CloseNotification', 'u', id),
      })
    },
  }
}
