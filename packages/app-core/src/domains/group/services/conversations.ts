/** The conversations that belong to the groups. */
export interface GroupConversations {
  /** Gives the one that is there, whatever its name, unless that was being deleted by `neededAt`. */
  addGroupConversation(
    groupId: string,
    name: string,
    kind?: 'group' | 'privacy',
    neededAt?: number,
  ): string
  conversationIdForGroup(groupId: string): string | undefined
  removeConversation(convId: string): void
  /** Gives the conversation another name. */
  updateRemark(convId: string, name: string): void
  /** A notice that only this device shows. */
  appendSystemMessage(convId: string, text: string): void
}

export function renameGroupConversation(
  ports: Pick<GroupConversations, 'conversationIdForGroup' | 'updateRemark'>,
  groupId: string,
  name: string | undefined,
): void {
  const convId = ports.conversationIdForGroup(groupId)
  if (name && convId) ports.updateRemark(convId, name)
}

export function removeGroupConversation(
  ports: Pick<GroupConversations, 'conversationIdForGroup' | 'removeConversation'>,
  groupId: string,
): void {
  const convId = ports.conversationIdForGroup(groupId)
  if (convId) ports.removeConversation(convId)
}
