interface Person {
  readonly remark?: string | null
  readonly nickname?: string | null
  readonly username?: string | null
}

/** What the user calls them, else what they call themselves. */
export function personName({ remark, nickname, username }: Person, fallback: string): string {
  const handle = username?.trim()
  return remark?.trim() || nickname?.trim() || (handle ? `@${handle}` : fallback)
}
