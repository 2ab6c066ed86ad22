/** Lengths count UTF-16 code units. */
export const GROUP_NAME_MAX_LENGTH = 30
export const GROUP_JOIN_MESSAGE_MAX_LENGTH = 40
export const GROUP_ANNOUNCEMENT_MAX_LENGTH = 500
export const GROUP_DESCRIPTION_MAX_LENGTH = 200
export const GROUP_MEMBER_CAP = 500
/** The owner is the last member that fits. */
export const GROUP_MAX_SELECTED_CONTACTS = GROUP_MEMBER_CAP - 1
export const GROUP_INVITE_MAX_DAYS = 30
