/** People: the contacts' list, who is looked up, one person's profile, and the offer to add them. */

export { type ContactsPorts, createContactsFeature } from './feature.ts'
export { contactLines, desktopContactId, type Person } from './person.ts'
export type { GroupPeople } from './person-source.ts'
