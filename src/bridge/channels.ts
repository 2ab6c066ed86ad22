/** Each has a channel for requests and, but for the chat files, one for events. */
export type Feature =
  | 'application'
  | 'window'
  | 'pair-login'
  | 'external-login'
  | 'accounts'
  | 'my-profile'
  | 'conversations'
  | 'messages'
  | 'chat'
  | 'chat-files'
  | `contact-${'list' | 'banner' | 'lookup' | 'profile'}`
  | `group-${'chat' | 'create' | 'info' | 'invite' | 'join' | 'media' | 'members' | 'notes'}`

export const requestChannel = (feature: Feature): string => `quorl:${feature}:v1`
export const eventChannel = (feature: Feature): string => `quorl:${feature}:event:v1`
