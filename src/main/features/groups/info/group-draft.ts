import type {
  GroupInfoDraft,
  GroupInfoEditor,
  GroupInfoField,
  GroupInfoProfile,
} from '../../../../bridge/groups/index.ts'
import { builtinAvatarRef } from '../../../account/avatars/index.ts'
import type { GroupInfoFields } from '../../../account/groups/index.ts'

export type OpenEditor = Exclude<GroupInfoEditor, { status: 'closed' }>

export const approvalOf = ({ settings }: GroupInfoProfile): boolean | undefined =>
  settings.kind === 'group' ? settings.confirmJoin : undefined

/** What is saved. A picture is shown once it is there. */
export type GroupChange = Required<Pick<GroupInfoFields, Exclude<GroupInfoField, 'avatar'>>> & {
  readonly avatar: undefined
}

/** The group as it is, or will be. What is still being saved may fail, so it is saved once more. */
export function editorOf(
  profile: GroupInfoProfile,
  { avatar, ...coming }: Partial<GroupChange>,
): OpenEditor {
  const { kind } = profile
  const { name = profile.name, confirmJoin = approvalOf(profile) } = coming
  const draft = { name, avatar: null }
  return {
    status: 'editing',
    draft: kind === 'privacy' ? { kind, ...draft } : { kind, ...draft, confirmJoin },
    pendingFields: Object.keys(coming) as (keyof typeof coming)[],
    failures: [],
  }
}

/** After a change by the user. What is as the group has it already is not saved. */
export function editedBy(
  { pendingFields }: OpenEditor,
  draft: GroupInfoDraft,
  field: GroupInfoField,
  isNew: boolean,
): OpenEditor {
  const others = pendingFields.filter((other) => other !== field)
  const isKnown = others.length < pendingFields.length
  return {
    status: 'editing',
    draft,
    pendingFields: isNew ? (isKnown ? pendingFields : [...others, field]) : others,
    failures: [],
  }
}

/** The file that is to be the group's picture. */
export function pickedFile({ draft, pendingFields }: OpenEditor): string | undefined {
  const { avatar } = draft
  return pendingFields.includes('avatar') && avatar?.kind === 'local' ? avatar.grant : undefined
}

/** A reference. `uploaded` is that of the picked file. */
function pictureOf({ avatar }: GroupInfoDraft, uploaded?: string): string | undefined {
  if (avatar?.kind === 'local') return uploaded
  return avatar?.kind === 'builtin' ? builtinAvatarRef(avatar.id) : ''
}

export function changeOf({ draft, pendingFields }: OpenEditor): Partial<GroupChange> {
  const confirmJoin = draft.kind === 'group' ? draft.confirmJoin : undefined
  const values = { name: draft.name.trim(), confirmJoin, avatar: undefined }
  return Object.fromEntries(pendingFields.map((field) => [field, values[field]]))
}

/** What is to be written. */
export function fieldsOf(
  { draft, pendingFields }: OpenEditor,
  uploaded?: string,
): { readonly [Field in GroupInfoField]: GroupInfoFields[Field] } {
  const isPending = (field: GroupInfoField) => pendingFields.includes(field)
  const approval = draft.kind === 'group' ? draft.confirmJoin : undefined
  return {
    name: isPending('name') ? draft.name.trim() : undefined,
    avatar: isPending('avatar') ? pictureOf(draft, uploaded) : undefined,
    confirmJoin: isPending('confirmJoin') ? approval : undefined,
  }
}
