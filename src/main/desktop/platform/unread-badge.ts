type Subscribe = (listener: () => void) => () => unknown

export interface UnreadBadgePorts<Conversation extends { readonly unread: number }> {
  readonly platform: string
  readonly messages: { snapshot(): readonly Conversation[]; subscribe: Subscribe }
  readonly prefs: {
    subscribeConvPrefs(listener: (isWriting?: boolean) => void): () => unknown
  }
  /** Whether the conversation is listed, and not muted at this moment. */
  counts(conversation: Conversation): boolean
  /** Answers whether the desktop shows it. */
  setBadgeCount(count: number): boolean
}

/** Keeps the number at the program's icon. The function given back takes it away. */
export function bindUnreadBadge<Conversation extends { readonly unread: number }>(
  ports: UnreadBadgePorts<Conversation>,
): () => void {
  const { platform, messages, prefs, counts, setBadgeCount } = ports
  if (platform !== 'linux' && platform !== 'darwin') return () => {}
  let shown: number | undefined
  let isUnavailable = false

  function show(count: number): void {
    if (count === shown) return
    shown = count
    const isShown = setBadgeCount(count)
    if (!isShown && !isUnavailable) console.warn('[desktop] app_badge_unavailable', { platform })
    isUnavailable = !isShown
  }

  const update = () =>
    show(
      messages
        .snapshot()
        .filter((conversation) => conversation.unread > 0 && counts(conversation))
        .reduce((total, { unread }) => total + unread, 0),
    )
  const releases = [
    messages.subscribe(update),
    prefs.subscribeConvPrefs((isWriting) => isWriting || update()),
  ]
  update()

  return () => {
    for (const release of releases) release()
    show(0)
  }
}
