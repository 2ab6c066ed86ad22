/** Follows a subscription until the function given back ends it. After that nobody is told anything. */
export function follow<E>(
  { subscribe }: { subscribe(listener: (event: E) => void): Promise<() => void> },
  receive: (event: E) => void,
  fail: (error: unknown) => void,
): () => void {
  let closed = false
  let release = () => {}
  subscribe((event) => closed || receive(event)).then(
    (stop) => {
      release = stop
      if (closed) stop()
    },
    (error) => closed || fail(error),
  )
  return () => {
    closed = true
    release()
  }
}
