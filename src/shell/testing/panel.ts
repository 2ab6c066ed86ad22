import { createClient, messageType } from 'dbus-native'
import type { Bus } from '../linux/bus.ts'

const WATCHER = 'org.kde.StatusNotifierWatcher'

/** Takes a name on the bus, as the desktop's own programs do. */
export async function own(bus: Bus, name: string): Promise<void> {
  const daemon = { path: '/org/freedesktop/DBus', interface: 'org.freedesktop.DBus' }
  await bus.call({ ...daemon, name: daemon.interface }, 'RequestName', 'su', name, 0)
}

/** From now on hears a signal from whoever sends it. */
export async function overhear(
  { path, interface: face }: { path: string; interface: string },
  member: string,
  listener: (...body: unknown[]) => void,
): Promise<void> {
  const client = createClient({ returnBigInt: false })
  client.signals.on(client.mangle(path, face, member), (body) => listener(...body))
  await client.addMatch(`type='signal',path='${path}',interface='${face}',member='${member}'`)
}

/** Sends every program on the bus a signal, whether or not it has asked for the like. */
export async function pester(
  bus: Bus,
  signal: { path: string; interface: string; member: string; signature: string; body: unknown[] },
): Promise<void> {
  const daemon = { path: '/org/freedesktop/DBus', interface: 'org.freedesktop.DBus' }
  const [names] = await bus.call({ ...daemon, name: daemon.interface }, 'ListNames')
  const client = createClient()
  for (const destination of names as string[]) {
    if (!destination.startsWith(':')) continue
    client.connection.message({
      ...signal,
      type: messageType.signal,
      serial: client.serial++,
      destination,
    })
  }
}

/** What a panel can do with the icon of the program that has this name on the bus. */
function iconOf(bus: Bus, name: string) {
  const item = { name, path: '/StatusNotifierItem', interface: 'org.kde.StatusNotifierItem' }
  const menu = { name, path: '/MenuBar', interface: 'com.canonical.dbusmenu' }
  const properties = { ...item, interface: 'org.freedesktop.DBus.Properties' }
  return {
    click: () => bus.call(item, 'Activate', 'ii', 0, 0),
    /** An entry of its menu, counted from 1. */
    choose: (entry: number) => bus.call(menu, 'Event', 'isvu', entry, 'clicked', ['s', ''], 0),
    layout: () => bus.call(menu, 'GetLayout', 'iias', 0, -1, []),
    pixels: () => bus.call(properties, 'Get', 'ss', item.interface, 'IconPixmap'),
  }
}

/** Plays the desktop's panel. `icon` is the first one that a program puts there. */
export async function playPanel(bus: Bus) {
  const { promise: icon, resolve } = Promise.withResolvers<ReturnType<typeof iconOf>>()
  const description = {
    name: WATCHER,
    methods: { RegisterStatusNotifierItem: ['s', ''] },
    properties: { IsStatusNotifierHostRegistered: 'b' },
  } as const
  bus.serve('/StatusNotifierWatcher', description, {
    IsStatusNotifierHostRegistered: true,
    RegisterStatusNotifierItem: (_: string, { sender }: { sender: string }) =>
      resolve(iconOf(bus, sender)),
  })
  await own(bus, WATCHER)
  return { icon }
}
