const { compare } = new Intl.Collator('zh-CN')

interface Named {
  readonly title: string
  readonly initial: string
}

/** By letter, those without one first, and by name under each. */
export function compareNames(a: Named, b: Named): number {
  if (a.initial !== b.initial) return a.initial < b.initial ? -1 : 1
  return compare(a.title, b.title)
}
