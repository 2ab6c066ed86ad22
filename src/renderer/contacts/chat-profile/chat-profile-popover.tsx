/*
 * Draws a card about one person next to the element that was pressed, and closes it when the user
 * leaves. The relation chooses between the actions for contacts and those for strangers, and both
 * report through `onCommand` and `onUnavailable`. `usePopover` returns the ref of the card and
 * runs two effects on it: one places and focuses it, the other listens for leaving and for Escape.
 * The second rests while an editor dialog covers the card.
 */
import { shellAsset } from '@quorl/ui-shared/assets'
import { useEffect, useEffectEvent, useId, useLayoutEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import type { ContactProfile, ContactProfileCommand } from '../../../bridge/contacts/index.ts'
import { followLeaving, IconButton, ProfileAvatar } from '../../product-ui/index.ts'
import { ContactProfileMenu } from '../contact-profile-menu.tsx'
import { contactLabels } from '../contacts-text.ts'
import { ProfileActions } from '../profile-actions.tsx'
import { useProfileMenu } from '../use-profile-menu.ts'
import { type PopoverOrigin, placePopover } from './place-popover.ts'
import { PresenceLine } from './presence-line.tsx'
import { StrangerActions } from './stranger-actions.tsx'
import './chat-profile-popover.css'

interface ChatProfilePopoverProps {
  profile: ContactProfile
  /**
   * Has a part in the placing, and also decides whether a stranger can be sent a message from
   * here: only the card of a message's author offers that.
   */
  origin: PopoverOrigin
  /** What was pressed. If it is more than a picture, the picture in it has `data-profile-anchor`. */
  trigger: Element
  /** A dialog of the profile is open above the card, which stays meanwhile. */
  editorOpen: boolean
  onCommand: (command: ContactProfileCommand) => void
  onUnavailable: () => void
  onClose: () => void
}

/** The small card beside somebody's picture. */
export function ChatProfilePopover({
  profile,
  origin,
  trigger,
  editorOpen,
  onCommand,
  onUnavailable,
  onClose,
}: ChatProfilePopoverProps) {
  const { did, title, remark, relation, entries } = profile
  const isContact = relation === 'contact'
  const username = profile.username?.trim()
  const handle = username && `@${username}`
  const menu = useProfileMenu(profile)
  const titleId = useId()
  const card = usePopover(trigger, origin, editorOpen, onClose)
  const copyHandle = handle ? menu.copyProps('username') : {}

  const drawn = (
    <div
      ref={card}
      role="dialog"
      aria-labelledby={titleId}
      className="chat-profile-popover"
      tabIndex={-1}
    >
      <ProfileAvatar url={profile.avatarUrl ?? trigger.querySelector('img')?.src} size={80} />
      <header>
        <h2 id={titleId} dir="auto" {...(title === handle && copyHandle)}>
          {title}
        </h2>
        <PresenceLine of={profile} />
      </header>
      {handle && title !== handle && (
        // biome-ignore lint/a11y/useSemanticElements: there is nothing to fill in
        <div role="group" aria-label={contactLabels.username} dir="ltr" {...copyHandle}>
          {handle}
        </div>
      )}

      {isContact ? (
        <ProfileActions
          profile={profile}
          menu={menu}
          hasMore={entries.block.state !== 'hidden'}
          onCommand={onCommand}
          onUnavailable={onUnavailable}
        />
      ) : (
        <StrangerActions
          entries={entries}
          hasMessage={origin === 'message-author'}
          onCommand={onCommand}
          onUnavailable={onUnavailable}
        />
      )}

      <dl>
        <div>
          <dt>DID</dt>
          <dd>
            {/* biome-ignore lint/a11y/useSemanticElements: there is nothing to fill in */}
            <bdo dir="ltr" role="group" aria-label="DID" {...menu.copyProps('did')}>
              {did}
            </bdo>
            <IconButton
              label={contactLabels.copyDid}
              icon={shellAsset('contactProfileCopy')}
              size={24}
              onClick={() => onCommand({ action: 'copy', field: 'did' })}
            />
          </dd>
        </div>
        {isContact && entries.editRemark.state !== 'hidden' && (
          <div>
            <dt>{contactLabels.remark}</dt>
            <dd>
              <bdi data-unset={!remark}>{remark || contactLabels.addPrivateRemark}</bdi>
              <IconButton
                label={contactLabels.editRemark}
                icon={shellAsset('groupEditChevron')}
                size={24}
                onClick={() =>
                  entries.editRemark.state === 'available'
                    ? onCommand({ action: 'begin-edit-remark' })
                    : onUnavailable()
                }
              />
            </dd>
          </div>
        )}
      </dl>

      {menu.open && (
        <ContactProfileMenu
          key={menu.open.instance}
          target={menu.open.target}
          entries={entries}
          avatarCard
          onCopy={(field) => onCommand({ action: 'copy', field })}
          onManage={onUnavailable}
          onUnavailable={onUnavailable}
          onClose={menu.close}
        />
      )}
    </div>
  )
  // Whatever is outside an open dialog can't be reached.
  const dialog = trigger.closest('dialog')
  // Only the place in the DOM changes; props and React events still follow the component tree.
  return dialog ? createPortal(drawn, dialog) : drawn
}

/** Keeps a card by what opened it, and tells when the user turns to something else. */
function usePopover(
  trigger: Element,
  origin: PopoverOrigin,
  isCovered: boolean,
  onClose: () => void,
) {
  const card = useRef<HTMLDivElement>(null)
  // Calls the latest `onClose` without being a dependency. Otherwise a new callback from the
  // parent would run the effects again, and the first of them would pull the focus back to the
  // card.
  const close = useEffectEvent(onClose)

  // A layout effect runs before the browser paints, so the card isn't seen in a wrong place first.
  useLayoutEffect(() => {
    const element = card.current
    if (!element) return
    const anchor = trigger.querySelector('[data-profile-anchor]') ?? trigger

    function place(): void {
      if (!element) return
      // An element that has left the document measures as zeros, which would send the card to the
      // corner of the window, so it closes instead.
      if (!trigger.isConnected) {
        close()
        return
      }
      // The same viewport coordinates that `getBoundingClientRect` uses, so the numbers can be
      // compared directly.
      const window = { width: innerWidth, height: innerHeight }
      const size = element.getBoundingClientRect()
      const { left, top } = placePopover(origin, anchor.getBoundingClientRect(), size, window)
      element.style.left = `${left}px`
      element.style.top = `${top}px`
    }
    place()
    const sizes = new ResizeObserver(place)
    // The card may grow with its content, the picture may change size, and the root element stands
    // for the window. An observer also reports an element that is removed, which leads `place` to
    // its check for a lost trigger.
    for (const watched of [element, anchor, document.documentElement]) sizes.observe(watched)
    element.focus({ preventScroll: true })
    return () => sizes.disconnect()
  }, [trigger, origin])

  useEffect(() => {
    // The dialog lies outside the card, so using it would otherwise count as leaving, and its
    // Escape would close the card too.
    if (isCovered) return
    // The trigger counts as inside: pressing it again is left to its own handler instead of
    // closing the card here first.
    const unfollow = followLeaving(
      trigger,
      (target) => [card.current, trigger].some((element) => element?.contains(target)),
      () => close(),
    )
    function press(event: KeyboardEvent): void {
      // Something within the card, such as a menu, may have used this Escape already. Marking the
      // event as handled below passes the same courtesy on.
      if (event.key !== 'Escape' || event.defaultPrevented) return
      event.preventDefault()
      close()
      // Focus goes back only after Escape. Whoever left by turning to something else keeps the
      // focus there.
      if (trigger instanceof HTMLElement) trigger.focus({ preventScroll: true })
    }
    document.addEventListener('keydown', press)
    return () => {
      unfollow()
      document.removeEventListener('keydown', press)
    }
  }, [trigger, isCovered])

  return card
}
