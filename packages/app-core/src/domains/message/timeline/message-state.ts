import { AppCoreError, createListeners, messageOf } from '../../../lib/index.ts'
import type { Conversation } from './message.ts'

/** Whoever binds and whoever calls a command agree on its arguments; the state only connects them. */
export type Command = (...args: never[]) => unknown

export interface MessageStatePorts {
  serverTimeNow(): number
}

/** A text that was published, by its row's id until then and the one that it has now. */
export interface SentText {
  readonly rowId: string
  readonly id: string
}

const reportFailure = (error: unknown): void =>
  console.warn('[chat] timeline listener failed:', messageOf(error))

/**
 * The timeline of one account, in memory. Conversations and rows are replaced, never changed: what
 * was taken before a wait stays a true picture of that moment.
 */
export class MessageState {
  /** In the order that its writers leave it in: a new one comes first. */
  conversations: readonly Conversation[] = []
  ownerDid: string | null = null
  loading = false
  loaded = false
  /** What the user is looking at. */
  activeConversationId: string | null = null
  syncing = false
  syncedOnce = false
  /** Counts the rows and conversations that were made here. */
  idSequence = 0
  readonly serverTimeNow: () => number

  readonly #changes = createListeners<[]>(reportFailure)
  readonly #syncChanges = createListeners<[]>(reportFailure)
  readonly #sentListeners = createListeners<[SentText]>(reportFailure)
  readonly #commands = new Map<string, Command>()
  readonly #unwritten = new Set<string>()
  #lastPlace = 0
  #batches = 0
  #changed = false
  #idBase: string | undefined
  #writeConversation: (id: string) => void = () => {}

  constructor({ serverTimeNow }: MessageStatePorts) {
    this.serverTimeNow = serverTimeNow
  }

  /** The time in them keeps the ids of different runs apart, because rows outlive a run. */
  nextLocalId(kind: 'm' | 'c'): string {
    this.#idBase ??= this.serverTimeNow().toString(36)
    return `${kind}${this.#idBase}-${++this.idSequence}`
  }

  subscribe(listener: () => void): () => void {
    return this.#changes.add(listener)
  }

  subscribeSync(listener: () => void): () => void {
    return this.#syncChanges.add(listener)
  }

  /** Tells only of texts that have really left, in the moment in which their rows change. */
  onSent(listener: (text: SentText) => void): () => void {
    return this.#sentListeners.add(listener)
  }

  noteSent(text: SentText): void {
    this.#sentListeners.emit(text)
  }

  snapshot(): readonly Conversation[] {
    return this.conversations
  }

  isLoaded(): boolean {
    return this.loaded
  }

  isSyncing(): boolean {
    return this.syncing
  }

  hasSynced(): boolean {
    return this.syncedOnce
  }

  emit(): void {
    if (this.#batches > 0) this.#changed = true
    else this.#changes.emit()
  }

  /** Most questions are about the same conversation as the last one, or about the next. */
  #placeOf(id: string): number {
    const last = this.#lastPlace
    if (this.conversations[last]?.id === id) return last
    const isNext = this.conversations[last + 1]?.id === id
    this.#lastPlace = isNext ? last + 1 : this.conversations.findIndex((each) => each.id === id)
    return this.#lastPlace
  }

  find(id: string): Conversation | undefined {
    return this.conversations[this.#placeOf(id)]
  }

  replace(id: string, update: (conversation: Conversation) => Conversation): void {
    const at = this.#placeOf(id)
    if (at < 0) return
    this.conversations = this.conversations.with(at, update(this.conversations[at]))
    this.emit()
  }

  persistConversation(id: string): void {
    if (this.#batches > 0) this.#unwritten.add(id)
    else this.#writeConversation(id)
  }

  /** Until the batch ends, conversations are not written and nobody is told of changes. */
  beginMergeBatch(): void {
    this.#batches++
  }

  endMergeBatch(): void {
    this.#batches = Math.max(0, this.#batches - 1)
    if (this.#batches > 0) return
    const unwritten = [...this.#unwritten]
    this.#unwritten.clear()
    for (const id of unwritten) this.#writeConversation(id)
    if (!this.#changed) return
    this.#changed = false
    this.#changes.emit()
  }

  setSyncing(value: boolean): void {
    this.#noteSync({ syncing: value, syncedOnce: this.syncedOnce })
  }

  markSyncedOnce(): void {
    this.#noteSync({ syncing: this.syncing, syncedOnce: true })
  }

  resetSyncStatus(): void {
    this.#noteSync({ syncing: false, syncedOnce: false })
  }

  #noteSync({ syncing, syncedOnce }: { syncing: boolean; syncedOnce: boolean }): void {
    if (this.syncing === syncing && this.syncedOnce === syncedOnce) return
    this.syncing = syncing
    this.syncedOnce = syncedOnce
    this.#syncChanges.emit()
  }

  clear(): void {
    this.loading = false
    this.loaded = false
    this.conversations = []
    this.activeConversationId = null
    this.ownerDid = null
    this.emit()
  }

  bindPersistence(writeConversation: (id: string) => void): void {
    this.#writeConversation = writeConversation
  }

  /** A name that is bound again means the new function from then on. */
  bindCommands(commands: Readonly<Record<string, Command>>): void {
    for (const [name, command] of Object.entries(commands)) this.#commands.set(name, command)
  }

  requireCommand(name: string): (...args: unknown[]) => unknown {
    const command = this.#commands.get(name)
    if (command) return command as (...args: unknown[]) => unknown
    throw new AppCoreError(
      'ERR_CORE_PORT_MISSING',
      `message command ${name} has not been assembled`,
    )
  }
}
