/**
 * Somebody of the page who listens, until `end`. A listener may hold the function that ends its
 * subscription, which would hold it in turn: no collection sees through both worlds, so the end has
 * to part them. Whoever subscribes it keeps nothing but this.
 */
export function createHearing<E>(listener: (event: E) => void) {
  let told: typeof listener | undefined = listener
  return {
    hear: (event: E): void => told?.(event),
    end(): void {
      told = undefined
    },
  }
}
