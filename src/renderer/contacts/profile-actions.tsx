/*
 * Draws the row of tiles on somebody's profile and turns a press into a command, a word that it is
 * unavailable, or the opening of the menu. The state of an entry counts twice: Tile draws nothing
 * for a hidden one, and run chooses between onCommand and onUnavailable when the tile is pressed.
 * Nothing is remembered here: whether the menu is open is known to the ProfileMenu that is passed
 * in.
 */
import { type ShellAssetName, shellAsset } from '@quorl/ui-shared/assets'
import type { HTMLAttributes } from 'react'
import type {
  ContactProfile,
  ContactProfileCommand,
  ProfileEntryState,
} from '../../bridge/contacts/index.ts'
import { Picture } from '../product-ui/index.ts'
import { contactLabels } from './contacts-text.ts'
import type { ProfileMenu } from './use-profile-menu.ts'
import './profile-actions.css'

interface ProfileActionsProps {
  profile: ContactProfile
  menu: ProfileMenu
  /** Whether there is anything in the menu. */
  hasMore: boolean
  /** In the chat with them, nobody needs a way there. */
  isInChat?: boolean
  onCommand: (command: ContactProfileCommand) => void
  onUnavailable: () => void
}

/** Where the focus goes when a dialog closes whose opener is gone. */
export const MORE_BUTTON = '[data-profile-action="more"]'

/** What one does with somebody, as a row of tiles. */
export function ProfileActions({
  profile: { entries, muted },
  menu,
  hasMore,
  isInChat = false,
  onCommand,
  onUnavailable,
}: ProfileActionsProps) {
  // Returns the handler and runs nothing while drawing. An entry that is neither available nor
  // hidden still has its tile, and pressing that calls onUnavailable in place of the command.
  const run = (entry: ProfileEntryState, command: ContactProfileCommand) => () =>
    entry.state === 'available' ? onCommand(command) : onUnavailable()

  return (
    <div className="profile-actions">
      {!isInChat && (
        <Tile
          name="message"
          icon="contactProfileMessage"
          entry={entries.message}
          onPress={run(entries.message, { action: 'open-chat' })}
        />
      )}
      <Tile name="call" icon="contactProfileCall" entry={entries.call} onPress={onUnavailable} />
      <Tile
        name={muted ? 'unmute' : 'mute'}
        icon={muted ? 'contactProfileUnmute' : 'contactProfileMute'}
        entry={entries.mute}
        aria-pressed={muted}
        onPress={run(entries.mute, { action: 'set-muted', value: !muted })}
      />
      <Tile
        name="search"
        icon="contactProfileSearch"
        entry={entries.search}
        onPress={onUnavailable}
      />
      <Tile
        name="more"
        icon="contactProfileMore"
        entry={{ state: hasMore ? 'available' : 'hidden' }}
        aria-haspopup="menu"
        aria-expanded={menu.isMoreOpen}
        onPress={menu.toggleMore}
      />
    </div>
  )
}

/**
 * The aria attributes are optional, so that a tile can be a toggle, as mute is, or open a menu, as
 * more does, while the others stay plain buttons.
 */
interface TileProps
  extends Pick<HTMLAttributes<HTMLElement>, 'aria-pressed' | 'aria-haspopup' | 'aria-expanded'> {
  /**
   * Serves as the key of the label and as the value of data-profile-action. MORE_BUTTON looks for
   * 'more' there, so the two have to change together.
   */
  name: 'message' | 'call' | 'mute' | 'unmute' | 'search' | 'more'
  icon: ShellAssetName
  entry: ProfileEntryState
  /**
   * Gets the button itself, for toggleMore has to focus it and keep it as the menu's trigger.
   * Handlers made by run ignore it.
   */
  onPress: (tile: HTMLElement) => void
}

/**
 * The handler passes on currentTarget, which is the whole button even when the click lands on the
 * picture inside it.
 */
const Tile = ({ name, icon, entry, onPress, ...rest }: TileProps) =>
  entry.state !== 'hidden' && (
    <button
      type="button"
      title={contactLabels[name]}
      data-profile-action={name}
      onClick={({ currentTarget }) => onPress(currentTarget)}
      {...rest}
    >
      <Picture {...shellAsset(icon)} />
      {contactLabels[name]}
    </button>
  )
