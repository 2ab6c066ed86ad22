import { splitGraphemes } from './graphemes.ts'

/** The length that limits nicknames and remarks: in characters, as their readers count them. */
export const identityFieldLength = (text: string): number => [...splitGraphemes(text)].length
