/** The form in which the cores of Salsa20 and ChaCha20 take their input: little-endian words. */
export const toWords = (bytes: Uint8Array): Uint32Array =>
  new Uint32Array(Uint8Array.from(bytes).buffer)

export const SIGMA = toWords(new TextEncoder().encode('expand 32-byte k'))
