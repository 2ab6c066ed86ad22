import type { KeyboardEvent } from 'react'

/** What some input methods report for the keys that they take. */
const TAKEN = 229

/** Whether the user is done with a field. The key may also only choose what an input method proposed. */
export const isEnter = ({ key, keyCode, repeat, nativeEvent }: KeyboardEvent): boolean =>
  key === 'Enter' && !repeat && !nativeEvent.isComposing && keyCode !== TAKEN
