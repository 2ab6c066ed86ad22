/** How a conversation is reached. The first of these that is given counts. */
export interface Route {
  readonly privacyGroupId?: string
  readonly groupId?: string
  readonly peerDid?: string
}
