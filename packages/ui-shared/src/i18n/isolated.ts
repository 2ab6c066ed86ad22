/** Direction marks, and the letters of scripts that run from right to left. */
const TURNS = /\p{Bidi_Control}|(?=\p{L})[\u0590-\u08FF\uFB1D-\uFDFF\uFE70-\uFEFC]/u
/** Those that could end an isolation, or begin one. */
const ISOLATES = /[\u2066-\u2069]/g

/** A name as part of a line: whichever way it runs, what stands around it keeps its order. */
export const isolated = (name: string): string =>
  TURNS.test(name) ? `\u2068${name.replace(ISOLATES, '')}\u2069` : name
