import type { Frame, Ipc, Page } from '../api.ts'

type Handler = Parameters<Ipc['handle']>[1]
type Port = (frame: Frame, channel: string, event: unknown) => void

export type IpcHub = Omit<ReturnType<typeof createIpc>, 'ipc'>

/** The one place where the calls of every page's bridge meet their handlers. */
export function createIpc() {
  const handlers = new Map<string, Handler>()
  const ports = new WeakMap<Page, Port>()

  const ipc: Ipc = {
    handle: (channel, handler) => void handlers.set(channel, handler),
    remove: (channel) => void handlers.delete(channel),
    post: (frame, channel, event) => ports.get(frame.page)?.(frame, channel, event),
  }

  return {
    ipc,
    join: (page: Page, port: Port) => void ports.set(page, port),
    async call(sender: Frame, channel: string, request: unknown): Promise<unknown> {
      const handler = handlers.get(channel)
      if (!handler) throw new Error(`Nobody handles ${channel}`)
      return handler(sender, request)
    },
  }
}
