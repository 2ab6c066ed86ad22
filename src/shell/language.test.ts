import { expect, it } from 'vitest'
import { systemLanguage } from './language.ts'

it.each<[string, NodeJS.ProcessEnv]>([
  ['de', { LANGUAGE: 'de:en', LANG: 'en_US.UTF-8' }],
  ['de-AT', { LANGUAGE: 'nb_NO:de_AT.UTF-8:en', LC_ALL: 'en_GB.UTF-8' }],
  ['de-DE', { LANGUAGE: 'nb', LC_ALL: '', LANG: 'de_DE.UTF-8@euro' }],
  ['zh-TW', { LC_ALL: 'zh_TW', LC_MESSAGES: 'de_DE', LANG: 'en_US' }],
  ['nb-NO', { LC_MESSAGES: 'nb_NO.UTF-8', LANG: 'de_DE.UTF-8' }],
  ['en-US', { LC_ALL: 'C.UTF-8', LANG: 'de_DE.UTF-8' }],
  ['en-US', { LANG: 'POSIX' }],
  ['en-US', { LANG: 'no language' }],
  ['en-US', {}],
])('speaks %s where the system says %o', (language, env) => {
  expect(systemLanguage(['zh-Hans', 'zh-Hant', 'en', 'de'], env)).toBe(language)
})
