/** What a chat needs of the network. */
export interface ChatActions {
  /** Adds the row, or fails, before it returns: a caller whose text is refused still has it. */
  sendText(conversationId: string, text: string): void
  /** Like a reaction, it fails where the peer cannot be told. */
  edit(conversationId: string, messageId: string, text: string): Promise<void>
  react(conversationId: string, messageId: string, emoji: string, selected: boolean): Promise<void>
  /** Fetches the reactions to these messages, which no pull brings, until `leave` is cancelled. */
  reconcile(peerDid: string, ids: readonly string[], leave: { cancelled: boolean }): Promise<void>
}

/** What an account still sends, for whoever wants to leave it. */
export interface AccountTransfers {
  /** Refuses whatever is new. The answer lets it pass again. */
  hold(): () => void
  hasPending(): Promise<boolean>
  /** Everything on its way fails, visibly. */
  interrupt(): Promise<void>
}
