import type { EventEmitter } from 'node:events'

/** What the package's own types leave out. */
declare module '@homebridge/dbus-native' {
  interface Message {
    destination?: string
    path: string
    interface: string
    member: string
    signature?: string
    body?: readonly unknown[]
  }

  /** A method's or a signal's signatures: what goes in, what comes out. */
  interface InterfaceDescription {
    name: string
    methods?: Record<string, readonly [string, string]>
    signals?: Record<string, readonly [string]>
    properties?: Record<string, string>
  }

  interface MessageBus {
    readonly name?: string
    readonly signals: EventEmitter
    mangle(path: string, name: string, member: string): string
    addMatch(rule: string, reply: (error: unknown) => void): void
    sendSignal(path: string, name: string, member: string, signature: string, body: unknown[]): void
    exportInterface(object: object, path: string, description: InterfaceDescription): void
  }

  interface BusConnection {
    end(): void
  }

  export function createClient(options: { busAddress?: string }): MessageBus
}
