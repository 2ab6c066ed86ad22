/*
 * Creates the parts of an account in the order in which they need each other, then merges what
 * they offer. Each part takes the shared ports, and some take earlier parts as well. `parts` lists
 * all of them, while `engine` and `timeline` join the pieces of only those that have something to
 * add there.
 */
import { joined } from '@quorl/app-core/lib'
import {
  type AttachmentFiles,
  createAccountAttachments,
  createAccountMedia,
} from '../account/attachments/part/index.ts'
import type { StoredAvatars } from '../account/avatars/index.ts'
import { createAccountCalls } from '../account/calls/index.ts'
import { createAccountContacts } from '../account/contacts/index.ts'
import { createAccountDisplay } from '../account/display/index.ts'
import { createAccountGroups } from '../account/groups/part/index.ts'
import { createDesktopLinkPreview, type WebPorts } from '../account/link-preview/index.ts'
import type { AccountParts, PartPorts } from '../account/pipeline/index.ts'
import { createAccountProfile } from '../account/profile/index.ts'
import { createAccountRemoval, type RemovalCause } from '../account/removal/index.ts'

/**
 * What an account's messages can do besides texts, a line for each part. Contacts stand first: they
 * know whose messages may pass, and are the last to go. One part that builds on another is handed it.
 */
export function createAccountParts(
  ports: PartPorts,
  avatars: StoredAvatars,
  files: AttachmentFiles,
  web: WebPorts,
  signOut: (cause: RemovalCause) => Promise<void>,
): AccountParts {
  const contacts = createAccountContacts(ports)
  const profile = createAccountProfile(ports, avatars.own)
  // Builds on both contacts and profile, so it can't move above them.
  const display = createAccountDisplay(ports, contacts, profile, avatars.files)
  const calls = createAccountCalls(ports, contacts)
  const attachments = createAccountAttachments(ports, files)
  // The same `attachments` goes to media and to link previews, so both work on one set of files.
  const media = createAccountMedia(ports, attachments)
  const links = createDesktopLinkPreview(ports, attachments, web)
  // Needs the calls of the engine, so calls are created first, although groups stand before calls
  // in the list below.
  const groups = createAccountGroups(ports, contacts, calls.engine.calls)
  const removal = createAccountRemoval(ports, signOut)
  return {
    parts: [contacts, profile, display, attachments, media, links, groups, calls, removal],
    engine: joined(contacts.engine, groups.engine, calls.engine, removal.engine),
    timeline: joined(
      contacts.timeline,
      media.timeline,
      links.timeline,
      groups.timeline,
      removal.timeline,
    ),
    commands: media.commands,
  }
}
