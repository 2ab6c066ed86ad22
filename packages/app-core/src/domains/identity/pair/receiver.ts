import { messageOf } from '../../../lib/index.ts'
import { type PairChannelMessage, type PairTransport, subscribePairMessage } from './channel.ts'

export interface PairReceiverPorts {
  /** The connected transport of the signed-in account, or null. */
  sharedTransport(): Promise<PairTransport | null>
  /** One of its own, not yet connected. */
  temporaryTransport(): PairTransport
}

/** Waits for a grant, over the account's connection where there is one. Serves one attempt. */
export class PairReceiver {
  readonly #ports: PairReceiverPorts
  #transport: PairTransport | undefined
  #temporary: PairTransport | undefined
  #unsubscribe: (() => void) | undefined
  #opening: Promise<void> | undefined
  #closing: Promise<void> | undefined
  #closed = false

  constructor(ports: PairReceiverPorts) {
    this.#ports = ports
  }

  async open(): Promise<void> {
    if (this.#closed) throw new Error('PairReceiver 已关闭')
    this.#opening ??= this.#connect()
    await this.#opening
  }

  /** Takes the place of the channel before it. */
  listen(channelId: string, onMessage: (message: PairChannelMessage) => void): void {
    if (this.#closed || !this.#transport) throw new Error('PairReceiver 未 open 或已关闭')
    this.#unsubscribe?.()
    this.#unsubscribe = subscribePairMessage(this.#transport, channelId, onMessage)
  }

  close(): Promise<void> {
    this.#closing ??= this.#release()
    return this.#closing
  }

  async #connect(): Promise<void> {
    const shared = await this.#ports.sharedTransport()
    if (this.#closed) return
    if (shared) {
      this.#transport = shared
      console.log('[pair] 配对接收复用账号 Waku 连接')
      return
    }
    this.#temporary = this.#ports.temporaryTransport()
    await this.#temporary.connect()
    if (this.#closed) return
    this.#transport = this.#temporary
    console.log('[pair] 配对接收启用临时 Waku 连接')
  }

  async #release(): Promise<void> {
    this.#closed = true
    this.#unsubscribe?.()
    this.#unsubscribe = undefined
    // A node that is still connecting would otherwise stay behind.
    await this.#opening?.catch((error) =>
      console.warn('[pair] 配对连接未完成即关闭:', messageOf(error)),
    )
    await this.#temporary?.disconnect()
    this.#transport = undefined
    this.#temporary = undefined
  }
}
