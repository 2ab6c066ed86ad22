/** What a message is for, as relays and stores see it. Calls and meetings use 18 to 30. */
export const MSG_TYPE = {
  UNSPECIFIED: 0,
  /** A one-to-one message that opens a session. */
  HELLO: 1,
  MESSAGE: 2,
  DELIVERED: 3,
  READ: 4,
  GROUP_MESSAGE: 5,
  TEXT: 5,
  IMAGE: 6,
  VIDEO: 7,
  FILE: 8,
  VOICE: 9,
  REACTION: 10,
  INVITE_CARD: 11,
  SYSTEM: 12,
  GROUP_KEY_DIST: 13,
  PRIVACY_KEY_UPDATE: 14,
  EDIT: 15,
  GROUP_KEY_REQ: 16,
  GROUP_READ: 17,
  ACCOUNT_SYNC: 31,
} as const
