/*
 * Fixes which actions a profile offers, hides or shows as not yet open, by the relation to the
 * person. The stranger table is spread from the contact table, so an edit there carries over
 * unless it is overridden; the blocked table stands alone.
 */
import type {
  ContactProfile,
  ProfileEntries,
  ProfileEntryState,
} from '../../../bridge/contacts/index.ts'

const available: ProfileEntryState = { state: 'available' }
const hidden: ProfileEntryState = { state: 'hidden' }
const unavailable: ProfileEntryState = { state: 'unavailable', message: '暂未开放' }

const entries: ProfileEntries = {
  message: available,
  call: unavailable,
  mute: available,
  search: unavailable,
  add: hidden,
  editRemark: available,
  remove: available,
  block: unavailable,
  unblock: hidden,
}

/**
 * The overrides must follow the spread to win: `message` stays available as for a contact, while
 * `add` turns from hidden to available.
 */
const strangerEntries: ProfileEntries = {
  ...entries,
  add: available,
  editRemark: hidden,
  remove: hidden,
}

const blockedEntries: ProfileEntries = {
  message: hidden,
  call: hidden,
  mute: hidden,
  search: hidden,
  add: hidden,
  editRemark: hidden,
  remove: hidden,
  block: hidden,
  unblock: unavailable,
}

/** What is offered on somebody's profile. */
export const ENTRIES: Readonly<Record<ContactProfile['relation'], ProfileEntries>> = {
  contact: entries,
  stranger: strangerEntries,
  blocked: blockedEntries,
}
