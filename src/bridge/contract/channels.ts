/** Each has a channel for requests and, but for the chat files, one for events. */
export const CHANNELS = [
  'application',
  'window',
  'pair-login',
  'external-login',
  'accounts',
  'my-profile',
  'conversations',
  'messages',
  'chat',
  'chat-files',
  'contact-list',
  'contact-banner',
  'contact-lookup',
  'contact-profile',
  'group-chat',
  'group-create',
  'group-info',
  'group-invite',
  'group-join',
  'group-media',
  'group-members',
  'group-notes',
] as const

export type Channel = (typeof CHANNELS)[number]

export const requestChannel = (feature: Channel): string => `quorl:${feature}:v1`
export const eventChannel = (feature: Channel): string => `quorl:${feature}:event:v1`
