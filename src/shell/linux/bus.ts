import { EventEmitter } from 'node:events'
import { createClient, type InterfaceDescription, type MessageBus } from '@homebridge/dbus-native'
import { ShellError } from '../errors.ts'

export interface BusObject {
  readonly name: string
  readonly path: string
  readonly interface: string
}

export interface Bus {
  /** The answer's values, in their order. */
  call(
    object: BusObject,
    member: string,
    signature?: string,
    ...body: unknown[]
  ): Promise<unknown[]>
  /** Signals of an object, whoever owns its name. */
  on(object: Omit<BusObject, 'name'>, member: string, listener: (...body: unknown[]) => void): void
  emit(object: Omit<BusObject, 'name'>, member: string, signature: string, ...body: unknown[]): void
  /** Serves an object to the others: its methods and properties by their names. */
  serve(path: string, description: InterfaceDescription, object: object): void
  /** Whether a program stands behind the name. Asked once, followed from then on. */
  watch(name: string, onOwned?: () => void): Promise<() => boolean>
  /** The names whose programs the bus starts when they are called. */
  startable(): Promise<string[]>
  close(): void
}

const DBUS = {
  name: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
}

/** The signature comes with its value, which is all that readers want. */
export const variantValue = (variant: unknown): unknown => (variant as [unknown, [unknown]])[1][0]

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
  }
}

export async function openBus(address: string): Promise<Bus> {
  let client: MessageBus
  try {
    client = await open(address)
  } catch {
    return absentBus()
  }
  const owners = new EventEmitter()

  const bus: Bus = {
    call: ({ name: destination, path, interface: face }, member, signature, ...body) =>
      new Promise((resolve, reject) => {
        const message = { destination, path, interface: face, member, signature, body }
        client.invoke(message, (error, ...values: unknown[]) => {
          if (error) reject(new ShellError('ERR_SHELL_BUS', `${member}: ${error.name}`))
          else resolve(values)
        })
      }),
    on({ path, interface: face }, member, listener) {
      const key = client.mangle(path, face, member)
      client.signals.on(key, (body: unknown[] = []) => listener(...body))
      const rule = `type='signal',path='${path}',interface='${face}',member='${member}'`
      client.addMatch(rule, () => {})
    },
    emit: ({ path, interface: face }, member, signature, ...body) =>
      client.sendSignal(path, face, member, signature, body),
    serve: (path, description, object) => client.exportInterface(object, path, description),
    async watch(name, onOwned = () => {}) {
      let isOwned = false
      owners.on(name, (owner) => {
        isOwned = owner !== ''
        if (isOwned) onOwned()
      })
      const [owned] = await bus.call(DBUS, 'NameHasOwner', 's', name)
      isOwned = Boolean(owned)
      return () => isOwned
    },
    async startable() {
      const [names] = await bus.call(DBUS, 'ListActivatableNames')
      return names as string[]
    },
    close: () => client.connection.end(),
  }
  bus.on(DBUS, 'NameOwnerChanged', (name, _before, owner) => owners.emit(String(name), owner))
  return bus
}

export const sessionBus = (): Promise<Bus> =>
  openBus(process.env.DBUS_SESSION_BUS_ADDRESS ?? `unix:path=${process.env.XDG_RUNTIME_DIR}/bus`)

export const systemBus = (): Promise<Bus> =>
  openBus(process.env.DBUS_SYSTEM_BUS_ADDRESS ?? 'unix:path=/run/dbus/system_bus_socket')
