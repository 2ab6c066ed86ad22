import { shellAsset } from '@quorl/ui-shared/assets'
import type {
  AvatarCatalogEntry,
  AvatarChoice,
  AvatarDraft,
  AvatarsClient,
} from '../../bridge/index.ts'

const ART = ['groupInfoAvatar', 'groupInfoPrivacyAvatar', 'groupCreating'] as const
const PICTURES: readonly AvatarCatalogEntry[] = ['小动物们', '情绪', '黏土'].flatMap((name, kind) =>
  Array.from({ length: 9 }, (_, index) => ({
    id: `${kind}-${index}`,
    displayUrl: shellAsset(ART[kind]).src,
    category: { id: `${kind}`, name },
  })),
)
const FILE = { kind: 'local', grant: 'g', displayUrl: shellAsset('groupCreateFailed').src } as const

/** What forms with a picture can choose from, and a file that the user picks every time. */
export const fakePictures: AvatarsClient = {
  catalog: async () => ({ ok: true, value: PICTURES }),
  pick: async () => ({ ok: true, value: { kind: 'selected', avatar: FILE } }),
  release: async () => ({ ok: true, value: undefined }),
}

/** How a form holds the choice. */
export function chosenPicture(avatar: AvatarChoice): AvatarDraft {
  if (avatar.kind === 'default') return avatar
  if (avatar.kind === 'local') return FILE
  const { displayUrl = '' } = PICTURES.find(({ id }) => id === avatar.id) ?? {}
  return { ...avatar, displayUrl }
}
