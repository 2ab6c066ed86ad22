const languageOf = (tag: string): string | undefined => {
  try {
    return new Intl.Locale(tag).language
  } catch {
    return undefined
  }
}

/** "de_DE.UTF-8@euro" as "de-DE". */
const tagOf = (locale: string): string => locale.replace(/[.@].*/, '').replaceAll('_', '-')

/**
 * The language that the user has chosen for programs: the first of their list that is among `known`,
 * else that of their country's customs. Node itself doesn't know of the list.
 */
export function systemLanguage(known: readonly string[], env = process.env): string {
  const spoken = known.map(languageOf)
  const listed = (env.LANGUAGE ?? '').split(':').map(tagOf)
  const wanted = listed.find((tag) => spoken.includes(languageOf(tag) ?? ''))
  if (wanted) return wanted
  const tag = tagOf(env.LC_ALL || env.LC_MESSAGES || env.LANG || 'C')
  return tag === 'POSIX' || languageOf(tag) === undefined ? 'en-US' : tag
}
