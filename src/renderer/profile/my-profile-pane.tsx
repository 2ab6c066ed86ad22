/*
 * Lays out the account as others see it: a picture button, two rows for the names, the DID with a
 * copy button, and the owner's sign-in if there is one. Nothing is changed here. A press is
 * reported through the callbacks, and new values arrive as a new `profile`.
 */
import { loginAsset, shellAsset } from '@quorl/ui-shared/assets'
import { AppText } from '@quorl/ui-shared/components'
import type { MyProfileView, ProfileOwner } from '../../bridge/profile/index.ts'
import { IconButton, Picture, ProfileAvatar } from '../product-ui/index.ts'
import type { ProfileField } from './own-profile.ts'
import type { ProfileText } from './profile-text.ts'
import './my-profile-pane.css'

interface MyProfilePaneProps {
  profile: MyProfileView
  avatarUrl?: string
  labels: ProfileText
  /**
   * Only asks for an editor. The pane stays until a snapshot with an open editor makes the parent
   * show another one in its place.
   */
  onEdit: (field: ProfileField) => void
  /**
   * Success isn't shown in this pane: a toast tells of it once the notice for the copy arrives.
   */
  onCopyDid: () => void
}

/** What others see of the account, with the way to change it. */
export const MyProfilePane = ({
  profile: { did, nickname, username, owner },
  avatarUrl,
  labels,
  onEdit,
  onCopyDid,
}: MyProfilePaneProps) => (
  <div className="my-profile">
    <button
      type="button"
      className="my-profile-avatar"
      data-testid="settings-edit-avatar"
      onClick={() => onEdit('avatar')}
    >
      <ProfileAvatar url={avatarUrl} size={72} />
      <span>{labels.changeAvatar}</span>
    </button>
    <div className="my-profile-rows">
      <EditRow field="nickname" value={nickname} labels={labels} onEdit={onEdit} />
      <EditRow
        field="username"
        value={username && `@${username}`}
        labels={labels}
        onEdit={onEdit}
      />
      <div className="my-profile-row">
        <div>
          <bdo dir="ltr">{did}</bdo>
          <small>DID</small>
        </div>
        <IconButton
          label={labels.copyDid}
          icon={shellAsset('contactProfileCopy')}
          data-testid="settings-copy-did"
          onClick={onCopyDid}
        />
      </div>
      {owner && <OwnerRow owner={owner} wallet={labels.wallet} />}
    </div>
  </div>
)

interface EditRowProps extends Pick<MyProfilePaneProps, 'labels' | 'onEdit'> {
  field: 'nickname' | 'username'
  /**
   * Missing or empty shows `labels.unset`, so the row can still be pressed to set a first value.
   * The "@" has to be added by the caller, and only to a name that exists.
   */
  value?: string
}

/**
 * The whole row is the button. `field` selects the label, the test id and the editor to ask for,
 * so its values must stay keys of `labels`.
 */
const EditRow = ({ field, value, labels, onEdit }: EditRowProps) => (
  <button
    type="button"
    className="my-profile-row"
    data-testid={`settings-edit-${field}`}
    onClick={() => onEdit(field)}
  >
    <div>
      <AppText dir="auto">{value || labels.unset}</AppText>
      <small>{labels[field]}</small>
    </div>
    <Picture {...loginAsset('loginBack')} />
  </button>
)

/** Under the names that the account's data has for them. */
const NETWORKS: Readonly<Record<string, { name: string; icon: ReturnType<typeof shellAsset> }>> = {
  ETH: { name: 'Ethereum', icon: shellAsset('settingsEthereum') },
  BSC: { name: 'BNB Chain', icon: shellAsset('settingsBnb') },
  Polygon: { name: 'Polygon', icon: shellAsset('settingsPolygon') },
}

/**
 * Looked up by the owner's kind and without a fallback, unlike the networks above, so a kind other
 * than "wallet" needs its entry here.
 */
const PROVIDERS = {
  google: { name: 'Google', icon: shellAsset('settingsGoogle') },
  apple: { name: 'Apple', icon: { ...loginAsset('loginApple'), width: 16, height: 16 } },
}

/** How the account's owner signs in. */
function OwnerRow({ owner, wallet }: { owner: ProfileOwner; wallet: string }) {
  // Held in a constant, the test still narrows `owner`, so `PROVIDERS` isn't indexed with
  // "wallet".
  const isWallet = owner.kind === 'wallet'
  // A wallet on "BSC" gets "BNB Chain" and its icon. A network that is unknown or missing finds no
  // entry and gets the general wallet label without an icon.
  const { name, icon } = isWallet
    ? (NETWORKS[owner.network ?? ''] ?? { name: wallet, icon: undefined })
    : PROVIDERS[owner.kind]
  // Without an address or email the row shows just the name and its caption.
  const value = isWallet ? owner.address : owner.email
  return (
    <div className="my-profile-row" data-testid="settings-owner">
      <div>
        <span className="my-profile-owner" data-network={isWallet ? owner.network : undefined}>
          {icon && (
            <span>
              <Picture {...icon} />
            </span>
          )}
          {name}
        </span>
        {value && <bdo dir="ltr">{value}</bdo>}
        <small>owner</small>
      </div>
    </div>
  )
}
