import { utf8 } from '../../../../lib/index.ts'
import type { Field } from '../../../../lib/proto/index.ts'

const decoder = new TextDecoder('utf-8', { ignoreBOM: true })

export const text = (number: number): Field<string> => ({
  number,
  write(out, value) {
    if (value !== '') out.bytes(number, utf8(value))
  },
  read: (input) => decoder.decode(input.view()),
  empty: () => '',
})
