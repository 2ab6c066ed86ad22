import type { Bus } from '../linux/bus.ts'

const WATCHER = 'org.kde.StatusNotifierWatcher'

/** Takes a name on the bus, as the desktop's own programs do. */
export async function own(bus: Bus, name: string): Promise<void> {
  const daemon = { path: '/org/freedesktop/DBus', interface: 'org.freedesktop.DBus' }
  await bus.call({ ...daemon, name: daemon.interface }, 'RequestName', 'su', name, 0)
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
