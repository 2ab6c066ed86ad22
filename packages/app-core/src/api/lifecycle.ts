import { AppCoreError } from '../lib/index.ts'

export type LifecycleState = 'created' | 'started' | 'stopped'

export interface LifecycleHooks {
  onStart(): void
  onStopped(): void
  onDisposeFailed(name: string, error: unknown): void
}

interface Resource {
  readonly name: string
  readonly dispose: () => unknown
}

/** Starts once, stops once, and lets go of everything that was registered on the way. */
export class Lifecycle {
  #state: LifecycleState = 'created'
  #stopping: Promise<void> | undefined
  readonly #resources = new Set<Resource>()
  readonly #hooks: LifecycleHooks

  constructor(hooks: LifecycleHooks) {
    this.#hooks = hooks
  }

  /** Reads as before the stop until the last resource is released. */
  get state(): LifecycleState {
    return this.#state
  }

  start(): void {
    if (this.#stopping !== undefined) {
      throw new AppCoreError(
        'ERR_CORE_STOPPED',
        '实例已 stop(),不能再 start();需要新实例请重新 createAppCore',
      )
    }
    if (this.#state === 'started') return
    this.#hooks.onStart()
    this.#state = 'started'
  }

  stop(): Promise<void> {
    this.#stopping ??= Promise.resolve().then(() => this.#releaseAll())
    return this.#stopping
  }

  async #releaseAll(): Promise<void> {
    const failures: { name: string; error: unknown }[] = []
    for (const resource of [...this.#resources].reverse()) {
      // Released by its owner meanwhile.
      if (!this.#resources.delete(resource)) continue
      const { name, dispose } = resource
      try {
        await dispose()
      } catch (error) {
        failures.push({ name, error })
        this.#hooks.onDisposeFailed(name, error)
      }
    }
    this.#state = 'stopped'
    this.#hooks.onStopped()
    if (failures.length === 0) return
    const names = failures.map(({ name }) => name).join('、')
    throw new AppCoreError(
      'ERR_CORE_STOP_FAILED',
      `${failures.length} 个资源释放失败(其余已释放):${names}`,
      failures.map(({ error }) => error),
    )
  }

  /** The answer releases the resource early; it runs once, whoever comes first. */
  addDisposer(name: string, dispose: () => unknown): () => Promise<void> {
    if (this.#stopping !== undefined) {
      throw new AppCoreError(
        'ERR_CORE_STOPPED',
        `实例已 stop(),不能再登记资源「${name}」(登记了也不会被释放)`,
      )
    }
    const resource = { name, dispose }
    this.#resources.add(resource)
    return async () => {
      if (this.#resources.delete(resource)) await dispose()
    }
  }
}
