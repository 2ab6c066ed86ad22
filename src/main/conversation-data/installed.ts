/** What changes a message that the peer has already. It fails where the peer cannot be told. */
export interface ChatActions {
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
