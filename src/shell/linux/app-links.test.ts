import { expect, it } from 'vitest'
import { withDefault } from './app-links.ts'

it.each([
  ['no list', '', '[Default Applications]\nlink=ours\n'],
  [
    'no defaults',
    '[Added]\nlink=theirs\n',
    '[Added]\nlink=theirs\n[Default Applications]\nlink=ours\n',
  ],
  [
    'another default',
    '[Default Applications]\ntext=editor\nlink=theirs\n[Added]\nlink=theirs\n',
    '[Default Applications]\nlink=ours\ntext=editor\n[Added]\nlink=theirs\n',
  ],
])("changes one line of the user's choice of programs: %s", (_, before, after) => {
  expect(withDefault(before, 'link', 'ours')).toBe(after)
})
