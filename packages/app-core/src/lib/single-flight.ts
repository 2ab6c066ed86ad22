/** Callers that ask for a key while its answer is on the way share it; the next one asks anew. */
export function singleFlight<K, T>(load: (key: K) => Promise<T>): (key: K) => Promise<T> {
  const flights = new Map<K, Promise<T>>()

  return (key) => {
    const flight = flights.get(key) ?? load(key).finally(() => flights.delete(key))
    flights.set(key, flight)
    return flight
  }
}
