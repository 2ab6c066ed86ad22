import { messageOf } from '@quorl/app-core/lib'

/** However often the answer is called within one turn, the work is done once, after it. */
export function oncePerTurn(work: () => void): () => void {
  let isAsked = false

  function run(): void {
    isAsked = false
    try {
      work()
    } catch (error) {
      console.warn('[desktop-conversations] update_failed', { message: messageOf(error) })
    }
  }
  return () => {
    if (isAsked) return
    isAsked = true
    setImmediate(run)
  }
}
