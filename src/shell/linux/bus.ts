import { EventEmitter } from 'node:events'
import {
  createClient,
  type DBusError,
  type MessageBus,
  type MethodDescriptor,
  messageType,
} from 'dbus-native'
import { ShellError } from '../errors.ts'

export interface BusObject {
  readonly name: string
  readonly path: string
  readonly interface: string
}

/** What a served object is called by: a method's signatures say what goes in and what comes out. */
interface InterfaceDescription {
  readonly name: string
  readonly methods: Readonly<Record<string, readonly [into: string, out: string]>>
  readonly properties?: Record<string, string>
}

export interface Bus {
  /** The answer's values, in their order. */
  call(
    object: BusObject,
    member: string,
    signature?: string,
    ...body: unknown[]
  ): Promise<unknown[]>
  /** Signals of an object. Anybody can send the like; only those of its name's owner are heard. */
  on(object: BusObject, member: string, listener: (...body: unknown[]) => void): void
  emit(object: Omit<BusObject, 'name'>, member: string, signature: string, ...body: unknown[]): void
  /** Serves an object to the others: its methods and properties by their names. */
  serve(path: string, description: InterfaceDescription, object: object): void
  /** Whether a program stands behind the name. Asked once, followed from then on. */
  watch(name: string, onOwned?: () => void): Promise<() => boolean>
  /** The names whose programs the bus starts when they are called. */
  startable(): Promise<string[]>
  close(): void
  /** Tells once the bus itself has ended. It may also drop a connection alone. */
  onEnd(listener: () => void): void
}

export const DBUS = {
  name: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
}

function open(address: string): Promise<MessageBus> {
  const client = createClient({ busAddress: address })
  return new Promise((resolve, reject) => {
    client.connection.on('error', reject)
    client.connection.once('connect', () => resolve(client))
  })
}

/** Without a bus every call fails, and no name has anybody behind it. */
function absentBus(): Bus {
  const fail = () => Promise.reject(new ShellError('ERR_SHELL_BUS', 'There is no such bus.'))
  return {
    call: fail,
    on() {},
    emit() {},
    serve() {},
    watch: async () => () => false,
    startable: async () => [],
    close() {},
    onEnd() {},
  }
}

export async function openBus(address: string): Promise<Bus> {
  let client: MessageBus
  try {
    client = await open(address)
  } catch {
    return absentBus()
  }
  // A listener that fails must not end the program: others decide what it hears.
  client.connection.on('handlerError', (error: Error) => console.warn('[bus]', error))
  const signals = new EventEmitter<Record<string, [sender: string, body: unknown[]]>>()
  client.connection.on('message', (message) => {
    const { type, sender = '', body = [] } = message
    if (type === messageType.signal) signals.emit(client.mangle(message), sender, body)
  })

  /** The connection behind each name that somebody here goes by; empty for nobody. */
  const owners = new Map([[DBUS.name, DBUS.name]])
  const changes = new EventEmitter()
  const findOwner = (name: string) =>
    new Promise<void>((resolve) => {
      const message = { ...DBUS, destination: DBUS.name, member: 'GetNameOwner', signature: 's' }
      void client.invoke({ ...message, body: [name] }, (error, owner) => {
        owners.set(name, error ? '' : String(owner))
        resolve()
      })
    })

  const bus: Bus = {
    call: ({ name: destination, path, interface: face }, member, signature, ...body) =>
      new Promise((resolve, reject) => {
        const message = { destination, path, interface: face, member, signature, body }
        void client.invoke(message, (error: DBusError | null, ...values: unknown[]) => {
          if (error) reject(new ShellError('ERR_SHELL_BUS', `${member}: ${error.name}`))
          else resolve(values)
        })
      }),
    on({ name, path, interface: face }, member, listener) {
      if (!owners.has(name)) void findOwner(name)
      signals.on(client.mangle(path, face, member), (sender, body) => {
        if (sender === owners.get(name)) listener(...body)
      })
      const rule = `type='signal',sender='${name}',path='${path}',interface='${face}',member='${member}'`
      client.addMatch(rule, () => {})
    },
    emit: ({ path, interface: face }, member, signature, ...body) =>
      client.sendSignal(path, face, member, signature, body),
    serve(path, { methods, ...description }, object) {
      const described = Object.entries(methods).map(
        ([name, [into, out]]): [string, MethodDescriptor] => [name, [into, out, [], []]],
      )
      const all = { ...description, methods: Object.fromEntries(described) }
      client.exportInterface(object, path, all)
    },
    async watch(name, onOwned = () => {}) {
      changes.on(name, onOwned)
      await findOwner(name)
      return () => owners.get(name) !== ''
    },
    async startable() {
      const [names] = await bus.call(DBUS, 'ListActivatableNames')
      return names as string[]
    },
    close: () => client.connection.end(),
    onEnd(listener) {
      const follow = ({ connection }: MessageBus) =>
        void connection.on('close', () => open(address).then(follow, listener))
      follow(client)
    },
  }
  bus.on(DBUS, 'NameOwnerChanged', (changed, _before, owner) => {
    const name = String(changed)
    if (!owners.has(name)) return
    owners.set(name, String(owner))
    if (owner !== '') changes.emit(name)
  })
  return bus
}

export const sessionBus = (): Promise<Bus> =>
  openBus(process.env.DBUS_SESSION_BUS_ADDRESS ?? `unix:path=${process.env.XDG_RUNTIME_DIR}/bus`)

export const systemBus = (): Promise<Bus> =>
  openBus(process.env.DBUS_SYSTEM_BUS_ADDRESS ?? 'unix:path=/run/dbus/system_bus_socket')
