/*
 * Draws the bar above the conversation list: a search field and a button for starting something
 * new. It keeps no state. The query belongs to the caller, so typing, submitting and cancelling go
 * out through callbacks and come back as a new searchQuery. The button runs onCreate if there is
 * one, and otherwise hands the caller a rectangle to place a menu against.
 */
import { loginAsset, shellAsset } from '@quorl/ui-shared/assets'
import { AppTextInput } from '@quorl/ui-shared/components'
import type { KeyboardEvent } from 'react'
import { IconButton, type MenuAnchor, Picture } from '../product-ui/index.ts'
import type { ConversationsText } from './conversations-text.ts'
import './conversations-header.css'

const MENU_GAP = 6

export interface SearchProps {
  searchQuery: string
  onSearchChange: (text: string) => void
  onSearchSubmit: (text: string) => void
  onSearchCancel: () => void
}

export interface CreateProps {
  createDisabled: boolean
  createMenuOpen: boolean
  onOpenCreateMenu: (anchor: MenuAnchor) => void
}

interface ConversationsHeaderProps extends SearchProps, Partial<CreateProps> {
  labels: Pick<ConversationsText, 'search' | 'create'>
  /** In place of a menu. */
  onCreate?: () => void
}

/** Of the button in the column that is shown. */
export const CREATE_BUTTON = '.workspace-tab:not([hidden]) .conversations-header button'

export function ConversationsHeader({
  searchQuery,
  onSearchChange,
  onSearchSubmit,
  onSearchCancel,
  createDisabled,
  createMenuOpen,
  onOpenCreateMenu,
  onCreate,
  labels,
}: ConversationsHeaderProps) {
  function cancel(input: HTMLInputElement): void {
    // Reached by Escape and by emptying the field. The focus goes first, then the caller hears of
    // it.
    input.blur()
    onSearchCancel()
  }

  function openMenu(button: HTMLElement): void {
    // The rectangle grows by the gap above and below, so a menu set against either edge does not
    // touch the button: one from 10 to 46 is passed on as 4 to 52.
    const { left, right, top, bottom } = button.getBoundingClientRect()
    onOpenCreateMenu?.({
      kind: 'rect',
      left,
      right,
      top: top - MENU_GAP,
      bottom: bottom + MENU_GAP,
    })
  }

  function press(event: KeyboardEvent<HTMLInputElement>): void {
    // While an input method is composing, Enter and Escape belong to it. Some browsers have
    // already cleared isComposing when the confirming Enter arrives, but still report key code
    // 229.
    if (event.nativeEvent.isComposing || event.keyCode === 229) return
    if (event.key !== 'Enter' && event.key !== 'Escape') return
    event.preventDefault()
    // React handlers further up do not see a key that was dealt with here.
    event.stopPropagation()
    if (event.key === 'Enter') onSearchSubmit(searchQuery)
    else cancel(event.currentTarget)
  }

  return (
    <header className="conversations-header">
      <div className="conversations-search">
        <Picture {...loginAsset('languageSearch')} />
        <AppTextInput
          aria-label={labels.search}
          placeholder={labels.search}
          value={searchQuery}
          onChange={({ currentTarget }) => {
            onSearchChange(currentTarget.value)
            // An emptied field counts as the end of the search, so the caller gets the empty text
            // first and the cancel after it.
            if (currentTarget.value === '') cancel(currentTarget)
          }}
          onKeyDown={press}
        />
      </div>
      <IconButton
        label={labels.create}
        icon={shellAsset('conversationCreate')}
        size={36}
        data-testid="conversations-create"
        disabled={createDisabled}
        aria-haspopup={onCreate ? undefined : 'menu'}
        aria-expanded={createMenuOpen}
        onClick={(event) => (onCreate ? onCreate() : openMenu(event.currentTarget))}
      />
    </header>
  )
}
