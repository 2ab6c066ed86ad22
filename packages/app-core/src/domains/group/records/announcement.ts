export interface AnnouncementText {
  readonly text: string
  /** Who wrote it, by the account's hex; empty in privacy groups. */
  readonly by: string
  readonly at: number
}

/** What is shown of a group's announcement. */
export interface GroupAnnouncement {
  /** The group has one, whether or not it can be read here. */
  readonly hasEnc: boolean
  readonly plain: AnnouncementText | null
  /** Of the group's record. */
  readonly metaVersion: number
}
