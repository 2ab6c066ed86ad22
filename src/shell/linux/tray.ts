import { EventEmitter } from 'node:events'
import type { MenuItem, Picture, ShellOptions, Tray, TrayOptions } from '../api.ts'
import { ShellError } from '../errors.ts'
import type { Bus } from './bus.ts'

const WATCHER = {
  name: 'org.kde.StatusNotifierWatcher',
  path: '/StatusNotifierWatcher',
  interface: 'org.kde.StatusNotifierWatcher',
}
const ITEM = '/StatusNotifierItem'
const MENU = '/MenuBar'

/** Pixels as the bus carries them: alpha, red, green, blue. */
function pixmap({ width, height, pixels }: Picture): [number, number, number[]] {
  const bytes = []
  for (let at = 0; at < pixels.length; at += 4) {
    bytes.push(pixels[at + 3], pixels[at], pixels[at + 1], pixels[at + 2])
  }
  return [width, height, bytes]
}

function serveIcon(bus: Bus, program: ShellOptions, options: TrayOptions, onClick: () => void) {
  const { icon, tooltip } = options
  const description = {
    name: 'org.kde.StatusNotifierItem',
    methods: {
      Activate: ['ii', ''],
      SecondaryActivate: ['ii', ''],
      ContextMenu: ['ii', ''],
      Scroll: ['is', ''],
    } as const,
    properties: {
      Category: 's',
      Id: 's',
      Title: 's',
      Status: 's',
      IconName: 's',
      IconPixmap: 'a(iiay)',
      ToolTip: '(sa(iiay)ss)',
      ItemIsMenu: 'b',
      Menu: 'o',
    },
  }
  bus.serve(ITEM, description, {
    Category: 'Communications',
    Id: program.id,
    Title: program.name,
    Status: 'Active',
    IconName: '',
    IconPixmap: [pixmap(icon)],
    ToolTip: ['', [], tooltip, ''],
    ItemIsMenu: false,
    Menu: MENU,
    Activate: onClick,
    SecondaryActivate: onClick,
    ContextMenu() {},
    Scroll() {},
  })
}

/** The root is entry 0; the items follow by their place. */
function serveMenu(bus: Bus, items: readonly MenuItem[]): void {
  const propertiesOf = (id: number): unknown[] => {
    const item = items[id - 1]
    if (item === undefined) return [['children-display', ['s', 'submenu']]]
    if (item === 'separator') return [['type', ['s', 'separator']]]
    // A single underline would mark a key.
    return [['label', ['s', item.label.replaceAll('_', '__')]]]
  }
  const entry = (id: number, children: unknown[]) => [id, propertiesOf(id), children]
  const all = items.map((_, index) => index + 1)

  function press(id: number, event: string): void {
    const item = items[id - 1]
    if (event === 'clicked' && typeof item === 'object') item.click()
  }

  const description = {
    name: 'com.canonical.dbusmenu',
    methods: {
      GetLayout: ['iias', 'u(ia{sv}av)'],
      GetGroupProperties: ['aias', 'a(ia{sv})'],
      GetProperty: ['is', 'v'],
      Event: ['isvu', ''],
      EventGroup: ['a(isvu)', 'ai'],
      AboutToShow: ['i', 'b'],
      AboutToShowGroup: ['ai', 'aiai'],
    } as const,
    properties: { Version: 'u', TextDirection: 's', Status: 's', IconThemePath: 'as' },
  }
  bus.serve(MENU, description, {
    Version: 3,
    TextDirection: 'ltr',
    Status: 'normal',
    IconThemePath: [],
    GetLayout(parent: number) {
      const children = parent === 0 ? all.map((id) => ['(ia{sv}av)', entry(id, [])]) : []
      return [1, entry(parent, children)]
    },
    GetGroupProperties: (ids: number[]) =>
      (ids.length > 0 ? ids : [0, ...all]).map((id) => [id, propertiesOf(id)]),
    GetProperty: (id: number, name: string) =>
      (propertiesOf(id) as [string, unknown][]).find(([known]) => known === name)?.[1] ?? ['s', ''],
    Event: press,
    EventGroup(events: [number, string][]) {
      for (const [id, event] of events) press(id, event)
      return []
    },
    AboutToShow: () => false,
    AboutToShowGroup: () => [[], []],
  })
}

class BusTray extends EventEmitter<{ click: []; doubleClick: [] }> implements Tray {
  isShown = () => false
  readonly destroy: () => void

  constructor(destroy: () => void) {
    super()
    this.destroy = destroy
  }
}

/** The icon lives as long as its connection, so each has one of its own. */
export async function createTray(
  openBus: () => Promise<Bus>,
  program: ShellOptions,
  options: TrayOptions,
): Promise<Tray> {
  const bus = await openBus()
  const tray = new BusTray(() => bus.close())
  try {
    serveIcon(bus, program, options, () => tray.emit('click'))
    serveMenu(bus, options.menu)
    const register = () => bus.call(WATCHER, 'RegisterStatusNotifierItem', 's', ITEM)
    // The desktop's panel may start anew.
    tray.isShown = await bus.watch(WATCHER.name, () => {
      register().catch(() => {})
    })
    const properties = { ...WATCHER, interface: 'org.freedesktop.DBus.Properties' }
    const [isSeen] = await bus.call(
      properties,
      'Get',
      'ss',
      WATCHER.interface,
      'IsStatusNotifierHostRegistered',
    )
    if (!isSeen) throw new ShellError('ERR_SHELL_TRAY', 'no panel shows tray icons')
    await register()
    return tray
  } catch (error) {
    bus.close()
    throw error
  }
}
