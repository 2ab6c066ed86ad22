import type { EventEmitter } from 'node:events'

/** What the program sees of the desktop: its window and page, its bridge, and the system's services. */
export interface Shell extends EventEmitter<ShellEvents> {
  /** Windows only: what the taskbar leaves of the main display. Elsewhere windows are fitted in. */
  readonly workArea?: Size
  /** The engine's is empty until it has started. */
  readonly versions: { readonly shell: string; readonly engine: string }
  /** Settles once the services answer and `fetch` goes through the system's proxy. */
  readonly ready: Promise<void>
  readonly ipc: Ipc
  readonly session: Session
  readonly dialogs: Dialogs
  readonly clipboard: Clipboard
  readonly notifications: Notifications
  readonly power: Power
  readonly safe: SafeStorage
  readonly system: System
  /** One window at a time: the next can be made once this one is destroyed. */
  createWindow(options: WindowOptions): ShellWindow
  /** Fails where the desktop shows no tray icons. */
  createTray(options: TrayOptions): Promise<Tray>
  /** Answers whether the desktop shows it. */
  setBadge(count: number): boolean
  /** Asks through `beforeQuit`, closes the window, tells through `willQuit`, then ends the process. */
  quit(): void
  /** Ends the process at once, together with its pages. */
  exit(code: number): void
}

export interface ShellOptions {
  /** Shown beside windows, notifications and the tray icon. */
  readonly name: string
  /** Names the program to the desktop: its window class and desktop entry, or its Windows model id. */
  readonly id: string
  /** A picture's file, for the desktop's menus. */
  readonly icon: string
  /** The profile directory. It must exist; one instance runs for each. */
  readonly profile: string
  /** Told to every page, as a tag such as "zh-TW". */
  readonly language: string
  /** Such as a port through which tests drive the page. */
  readonly engineSwitches?: readonly string[]
}

export interface ShellEvents {
  /** macOS only, as is `openUrl`: elsewhere a second instance brings both. */
  activate: []
  openUrl: [event: Event, url: string]
  /** Another start of the program, which has ended already; `argv` is its command line. */
  secondInstance: [argv: readonly string[]]
  /** `preventDefault` holds the quit. */
  beforeQuit: [event: Event]
  allClosed: []
  willQuit: []
}

/** As the system calls itself. */
export type SystemName = 'darwin' | 'linux' | 'win32'

export interface Size {
  readonly width: number
  readonly height: number
}

export interface WindowOptions extends Size {
  readonly minWidth: number
  readonly minHeight: number
  /** Whether the desktop draws title bar and borders. Without, `app-region: drag` marks what moves it. */
  readonly frame: boolean
  /** macOS only: the page draws the title bar, and the system's three buttons stand there. */
  readonly systemButtons?: { readonly x: number; readonly y: number }
  /** At most 128 pixels a side. */
  readonly icon?: Picture
  /** The bridge script's file. It runs before the scripts of every page, in a world of its own. */
  readonly bridge: string
  /** Facts for the bridge script, as `host.switches`. */
  readonly switches: readonly string[]
  readonly menu?: ApplicationMenu
}

/** Hidden until `show`. Its properties are as the last notice told. */
export interface ShellWindow extends EventEmitter<WindowEvents> {
  readonly page: Page
  readonly destroyed: boolean
  readonly visible: boolean
  readonly minimized: boolean
  readonly maximized: boolean
  readonly fullScreen: boolean
  readonly focused: boolean
  show(): void
  hide(): void
  minimize(): void
  maximize(): void
  unmaximize(): void
  setFullScreen(value: boolean): void
  /** Back from minimised. */
  restore(): void
  focus(): void
  /** As the close button does: `close` may prevent it. */
  close(): void
  /** Closes without asking. */
  destroy(): void
}

export interface WindowEvents {
  show: []
  hide: []
  minimize: []
  restore: []
  maximize: []
  unmaximize: []
  enterFullScreen: []
  leaveFullScreen: []
  focus: []
  blur: []
  /** Once: the page has painted, so showing the window shows no blank. */
  ready: []
  /** `preventDefault` keeps the window. */
  close: [event: Event]
  closed: []
}

/** The window's contents. It stays where `load` put it, opens nothing and is granted nothing. */
export interface Page extends EventEmitter<PageEvents> {
  readonly id: number
  readonly destroyed: boolean
  /** Nothing before the first load. Once the page's process is gone, an empty document follows. */
  readonly mainFrame: Frame | undefined
  load(url: string): Promise<void>
  /**
   * Runs a function in a hidden page that works for this one and may load the same media, under the
   * address that `mediaUrl` gives. The function travels as text, so it may use nothing around it;
   * arguments and result are plain data.
   */
  runHidden<A extends unknown[], R>(run: (...args: A) => R | Promise<R>, ...args: A): Promise<R>
}

export interface PageEvents {
  /** The main frame moved, even if only to a fragment. */
  navigated: []
  /** The page's process ended. The window stays, empty, and in a frame by which it can be closed. */
  gone: [details: { readonly reason: string; readonly exitCode: number }]
  destroyed: []
  console: [text: string]
  bridgeFailed: [error: { readonly path: string; readonly message: string }]
}

/** One document in a page. The next document, even of the same URL, is another frame. */
export interface Frame {
  readonly page: Page
  readonly url: string
  readonly gone: boolean
}

/** Calls of bridge scripts. Requests, answers and events are plain data, as in JSON. */
export interface Ipc {
  /** Without a handler, and when it throws, the call fails at the page. */
  handle(channel: string, handler: (sender: Frame, request: unknown) => unknown): void
  remove(channel: string): void
  /** Does nothing once the frame is gone. */
  post(frame: Frame, channel: string, event: unknown): void
}

/** What a bridge script finds as the global `host`. */
export interface BridgeHost {
  readonly platform: string
  readonly shellVersion: string
  readonly sandboxed: boolean
  readonly switches: readonly string[]
  /** Gives the page a global: functions and frozen records of them. */
  expose(name: string, value: unknown): void
  invoke(channel: string, request: unknown): Promise<unknown>
  listen(channel: string, listener: (event: unknown) => void): () => void
  /** Where the files lie; an empty text for a file that a script made. */
  pathsOf(files: readonly File[]): Promise<string[]>
}

export interface Session {
  /** Serves the URLs of a scheme. The function given back removes the handler. */
  handleScheme(scheme: string, handler: SchemeHandler): () => void
  /** Decides about every request of every page. Until it is set, nothing loads. */
  setFilter(filter: (request: PageRequest) => boolean): void
}

export interface PageRequest {
  readonly url: string
  readonly type: 'image' | 'media' | 'other'
  readonly pageId: number
}

export type SchemeHandler = (request: SchemeRequest) => SchemeResponse | Promise<SchemeResponse>

export interface SchemeRequest {
  readonly url: string
  readonly method: string
  /** The Range header. For media it never asks for more than a piece that is quick to carry. */
  readonly range?: string
}

export interface SchemeResponse {
  readonly status: number
  readonly headers?: Readonly<Record<string, string>>
  readonly body?: Uint8Array
}

export type MenuItem = 'separator' | { readonly label: string; readonly click: () => void }

/** What macOS itself puts into the menus of every program. */
export type StandardMenuItem = 'about' | 'services' | 'hide' | 'hideOthers' | 'showAll' | 'quit'

/**
 * The program's own menu, at the top of the screen on macOS, else of the window, where F10 without a
 * modifier opens it. A page that draws something there moves it by `--window-menu-start`.
 */
export interface ApplicationMenu {
  readonly label: string
  readonly items: readonly (MenuItem | StandardMenuItem)[]
  /** macOS only: the system's menus behind it. */
  readonly standard?: readonly ('file' | 'edit' | 'view' | 'window')[]
}

/** Four bytes a pixel: red, green, blue and alpha. */
export interface Picture {
  readonly width: number
  readonly height: number
  readonly pixels: Uint8Array
}

export interface TrayOptions {
  readonly icon: Picture
  readonly tooltip: string
  readonly menu: readonly MenuItem[]
}

/** Without double clicks, where the system tells of two clicks. */
export interface Tray extends EventEmitter<{ click: []; doubleClick: [] }> {
  /** False while the panel that had the icon is gone. */
  isShown(): boolean
  destroy(): void
}

export interface FileFilter {
  readonly name: string
  readonly extensions: readonly string[]
}

/** Each belongs to the program's window, if there is one. */
export interface Dialogs {
  /** Nothing when cancelled. */
  open(options: {
    readonly multiple?: boolean
    readonly filters?: readonly FileFilter[]
  }): Promise<string[] | undefined>
  /** Asks before an existing file is chosen. Nothing when cancelled. */
  save(options: {
    readonly title?: string
    readonly path: string
    readonly filters?: readonly FileFilter[]
  }): Promise<string | undefined>
  /** Settles when the user has closed it. */
  error(message: string, detail: string): Promise<void>
}

export interface Clipboard {
  /** The names under which the system offers what was copied. */
  formats(): Promise<string[]>
  /** Fails for more than that, and when whoever copied it doesn't hand it over. */
  read(format: string, maxBytes: number): Promise<Uint8Array>
  writeText(text: string): Promise<void>
}

export interface Notifications {
  isSupported(): boolean
  create(options: {
    readonly title: string
    readonly body: string
    readonly silent: boolean
  }): SystemNotification
}

export interface SystemNotification extends EventEmitter<NotificationEvents> {
  show(): void
  close(): void
}

export interface NotificationEvents {
  show: []
  failed: [message: string]
  click: []
  close: []
}

export type Power = EventEmitter<{ suspend: []; resume: [] }>

/** Encryption of texts with a key that the system keeps for the user. */
export interface SafeStorage {
  isEncryptionAvailable(): boolean
  getSelectedStorageBackend(): string
  encryptString(text: string): Uint8Array
  decryptString(bytes: Uint8Array): string
}

export interface System {
  isOnline(): boolean
  /** With the program that the user chose for such files. Fails when it can't be opened. */
  openPath(path: string): Promise<void>
  reveal(path: string): Promise<void>
  openUrl(url: string): Promise<void>
  /** Routes in their order, such as "PROXY proxy.lan:3128; DIRECT". */
  proxyFor(origin: string): Promise<string>
  setAsDefaultProtocolClient(scheme: string): boolean
  isDefaultProtocolClient(scheme: string): boolean
}

export interface Paths {
  /** Where programs keep the user's settings, each in a directory of its own. */
  readonly appData: string
  readonly downloads: string
  readonly temp: string
}
