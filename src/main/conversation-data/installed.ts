/** What the user does in a chat that the peer has to hear of. */
export interface ChatActions {
  /** Adds the row, or fails, before it returns: a caller whose text is refused still has it. */
  sendText(conversationId: string, text: string): void
  /** Like a reaction, it fails where the peer cannot be told. */
  edit(conversationId: string, messageId: string, text: string): Promise<void>
  react(conversationId: string, messageId: string, emoji: string, selected: boolean): Promise<void>
}

/** What an account still sends, for whoever wants to leave it. */
export interface AccountTransfers {
  /** Refuses whatever is new. The answer lets it pass again. */
  hold(): () => void
  hasPending(): Promise<boolean>
  /** Everything on its way fails, visibly. */
  interrupt(): Promise<void>
}
