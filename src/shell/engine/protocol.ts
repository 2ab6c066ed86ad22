import type { CDPSession } from 'playwright-core'

// The engine's protocol is described by the package that the tests drive it with. Types only.
declare const session: CDPSession

type Listen = CDPSession['addListener']

export type Method = Parameters<CDPSession['send']>[0]
export type EventName = Listen extends {
  (event: infer Name, listener: never): unknown
  (event: infer _1, listener: never): unknown
  (event: infer _2, listener: never): unknown
}
  ? Extract<Name, string>
  : never

export type Params<M extends Method> = Parameters<typeof session.send<M>>[1]
export type Answer<M extends Method> = Awaited<ReturnType<typeof session.send<M>>>
export type Payload<E extends EventName> = Parameters<
  Parameters<typeof session.addListener<E>>[1]
>[0]
