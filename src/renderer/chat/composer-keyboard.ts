import type { KeyboardEvent } from 'react'

/** What input methods report for the keys that they take. */
const INPUT_METHOD_KEY = 229

type Key = Pick<
  KeyboardEvent['nativeEvent'],
  'key' | 'shiftKey' | 'repeat' | 'isComposing' | 'keyCode'
>

/** Enter sends and never breaks a line. All other keys are the text's own, or the input method's. */
export function composerKeyAction(key: Key, canSubmit: boolean): 'native' | 'block' | 'submit' {
  const isEnter = key.key === 'Enter' && !key.shiftKey
  if (!isEnter || key.isComposing || key.keyCode === INPUT_METHOD_KEY) return 'native'
  return canSubmit && !key.repeat ? 'submit' : 'block'
}
