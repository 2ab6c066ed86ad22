import { useLayoutEffect, useRef, useState } from 'react'

/**
 * A controller that lives as long as the component: made before the first paint, closed when the
 * component goes. Whoever wants a new one gives the component a new key.
 */
export function useController<C extends { close(): void }>(create: () => C): C | undefined {
  const [controller, setController] = useState<C>()
  const first = useRef(create)
  useLayoutEffect(() => {
    const made = first.current()
    setController(made)
    return () => made.close()
  }, [])
  return controller
}
