/** What crosses between the worlds: plain data as it is, the rest by number or part by part. */
type Parcel =
  | readonly ['data', unknown]
  | readonly ['function' | 'promise', number]
  | readonly ['list', readonly Parcel[]]
  | readonly ['record', Readonly<Record<string, Parcel>>]
  | readonly ['error', { name: string; message: string; code?: unknown }]

export interface JoinedWorlds {
  /** Gives the page a global that it can neither replace nor change. */
  expose(name: string, value: unknown): void
}

/**
 * Joins the page's world with the bridge's, which share elements but no values: each runs this
 * function before any script of the page. Calls pass as events of an element of their own. A page
 * that got hold of it could call only what it was given anyway. Travels as text.
 */
export function joinWorlds(key: string, isBridge: boolean): JoinedWorlds {
  const [ours, theirs] = isBridge ? ['bridge', 'page'] : ['page', 'bridge']
  const functions = new Map<number, (...args: unknown[]) => unknown>()
  const promises = new Map<number, PromiseWithResolvers<unknown>>()
  let lastId = 0
  let answer: Parcel | undefined
  let channel: EventTarget

  const post = (type: string, detail: unknown) =>
    channel.dispatchEvent(new CustomEvent(`${theirs} ${type}`, { detail }))
  const on = <T>(type: string, handle: (detail: T) => void) =>
    channel.addEventListener(`${ours} ${type}`, (event) => handle((event as CustomEvent<T>).detail))
  const released = new FinalizationRegistry<number>((id) => post('release', id))

  const isRecord = (value: unknown): value is Record<string, unknown> =>
    typeof value === 'object' &&
    value !== null &&
    [Object.prototype, null].includes(Object.getPrototypeOf(value))

  function isData(value: unknown): boolean {
    if (typeof value === 'function' || value instanceof Promise) return false
    if (Array.isArray(value)) return value.every(isData)
    return !isRecord(value) || Object.values(value).every(isData)
  }

  function packError(thrown: unknown): Parcel {
    if (!(thrown instanceof Error)) return ['error', { name: 'Error', message: `${thrown}` }]
    const { name, message, code } = thrown as Error & { code?: unknown }
    return ['error', { name, message, code }]
  }

  function pack(value: unknown): Parcel {
    if (isData(value)) return ['data', value]
    if (Array.isArray(value)) return ['list', value.map(pack)]
    if (isRecord(value)) {
      const parts = Object.entries(value).map(([name, part]) => [name, pack(part)])
      return ['record', Object.fromEntries(parts)]
    }
    const id = ++lastId
    if (value instanceof Promise) {
      value.then(
        (result) => post('settle', [id, pack(result)]),
        (error) => post('settle', [id, packError(error)]),
      )
      return ['promise', id]
    }
    functions.set(id, value as () => unknown)
    return ['function', id]
  }

  /** Stands for a function of the other world, which forgets it once this one is collected. */
  function standIn(id: number): (...args: unknown[]) => unknown {
    const call = (...args: unknown[]) => {
      answer = undefined
      post('call', [id, args.map(pack)])
      // Events are handled before `dispatchEvent` returns, so the answer is here.
      if (!answer) throw new Error('ERR_BRIDGE')
      return unpack(answer)
    }
    released.register(call, id)
    return call
  }

  function unpack([kind, content]: Parcel): unknown {
    switch (kind) {
      case 'function':
        return standIn(content)
      case 'promise': {
        const waiting = Promise.withResolvers<unknown>()
        promises.set(content, waiting)
        return waiting.promise
      }
      case 'list':
        return content.map(unpack)
      case 'record':
        return Object.fromEntries(
          Object.entries(content).map(([name, part]) => [name, unpack(part)]),
        )
      case 'error':
        throw Object.assign(new Error(content.message), content)
      default:
        return content
    }
  }

  function freeze(value: unknown): unknown {
    if (typeof value === 'object' && value !== null) Object.values(value).forEach(freeze)
    return Object.freeze(value)
  }

  function open(shared: EventTarget): void {
    channel = shared
    on<[number, Parcel[]]>('call', ([id, args]) => {
      let result: Parcel
      try {
        result = pack(functions.get(id)?.(...args.map(unpack)))
      } catch (error) {
        result = packError(error)
      }
      post('answer', result)
    })
    on<Parcel>('answer', (parcel) => {
      answer = parcel
    })
    on<[number, Parcel]>('settle', ([id, parcel]) => {
      const waiting = promises.get(id)
      promises.delete(id)
      try {
        waiting?.resolve(unpack(parcel))
      } catch (error) {
        waiting?.reject(error)
      }
    })
    on<number>('release', (id) => functions.delete(id))
    // A global of the page's making in the bridge's world could stand in for one that it relies on.
    if (isBridge) return
    on<[string, Parcel]>('expose', ([name, parcel]) => {
      Object.defineProperty(globalThis, name, { value: freeze(unpack(parcel)), enumerable: true })
    })
  }

  if (isBridge) {
    const shared = document.createElement('i')
    open(shared)
    window.dispatchEvent(new MouseEvent(key, { relatedTarget: shared }))
  } else {
    const meet = (event: Event) => open((event as MouseEvent).relatedTarget as EventTarget)
    window.addEventListener(key, meet, { once: true })
  }

  return { expose: (name, value) => post('expose', [name, pack(value)]) }
}
