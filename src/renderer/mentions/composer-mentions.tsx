/*
 * Joins the composer's text area, which it doesn't render itself, to the list of members. Caret
 * moves go to the choice, which finds the "@" being typed and has the search look for it; the
 * results come back through the two stores and open either the menu or a status. Keys are caught
 * on their way down to the text area while the box is open, and a chosen member goes into the text
 * through `field.mention`. Members chosen elsewhere arrive as `insertRequest` and take the same
 * last step.
 */
import { text, type UiLocale } from '@quorl/ui-shared/i18n'
import {
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import type { MentionCandidate } from '../../bridge/groups/index.ts'
import { mentionLabel, type OpenChat, type TextRange } from '../chat/index.ts'
import { useStore } from '../state/index.ts'
import { GroupMentionMenu, GroupMentionStatus } from './group-mention-menu.tsx'
import { createMentionChoice } from './mention-choice.ts'
import { MentionMirror } from './mention-mirror.tsx'
import type { ComposerMentionInput } from './mention-search.ts'
import './composer-mentions.css'

/** What input methods report for the keys that they take. */
const INPUT_METHOD_KEY = 229

interface ComposerMentionsProps {
  chat: OpenChat
  search: ComposerMentionInput
  /** The list follows the system's language. */
  locale: UiLocale
  /** Nobody can be named now, for reasons beyond the composer's own. */
  disabled?: boolean
  /** The composer's text area. */
  children: ReactNode
}

/** The text area is the composer's own. */
const areaIn = ({ current }: RefObject<HTMLElement | null>) =>
  current?.querySelector('textarea') ?? undefined

/** Lets the composer of a group name its members: "@" offers them, and the text shows them. */
export function ComposerMentions({
  chat,
  search,
  locale,
  disabled: isRefused = false,
  children,
}: ComposerMentionsProps) {
  const { thread, field } = chat
  const { view } = thread
  /** Nobody is known before the chat is there, and another wording of a message names nobody. */
  const canName = useSyncExternalStore(view.subscribe, () => {
    const { page } = view.get()
    return page !== undefined && page.composer.mode !== 'edit'
  })
  const disabled = isRefused || !canName
  // Made once, so it keeps the thread and search of the first render.
  const [choice] = useState(() => createMentionChoice(thread, search))
  const { trigger, highlighted } = useStore(choice.view)
  const { candidates, insertRequest } = useStore(search.view)
  const around = useRef<HTMLDivElement>(null)
  // Starts with the request present at mounting, so that one from before isn't inserted again.
  const handled = useRef(insertRequest?.id)
  const boxId = useId()
  const isOpen = !disabled && choice.isOpen()
  const listed = choice.listed()
  // The list may shrink below the highlight: 5 with two members left gives 1. An empty list gives
  // -1, which means that none is active.
  const active = Math.min(highlighted, listed.length - 1)

  // With a range, the "@" and what was typed behind it are handed over as the text to replace.
  function insert(candidate: MentionCandidate, range?: TextRange): void {
    const label = mentionLabel(candidate, text(locale, '所有人'))
    field.mention({ key: candidate.key, label }, range)
  }

  function choose(candidate: MentionCandidate | undefined): void {
    if (candidate && trigger) insert(candidate, trigger)
  }

  function press(event: KeyboardEvent): void {
    const { key, shiftKey, repeat, keyCode, nativeEvent } = event
    // Keys that belong to an input method must pass, or Enter would pick a member instead of
    // finishing the word being composed.
    if (!isOpen || nativeEvent.isComposing || keyCode === INPUT_METHOD_KEY) return
    if (event.target !== areaIn(around)) return
    const hasList = listed.length > 0
    if (key === 'Escape') choice.dismiss()
    else if (hasList && key === 'ArrowDown') choice.step(1)
    else if (hasList && key === 'ArrowUp') choice.step(-1)
    else if (hasList && key === 'Enter' && !shiftKey) {
      // A held Enter is swallowed without choosing, so it neither picks a member nor reaches the
      // composer behind.
      if (!repeat) choose(listed[active])
    } else return
    // Reached just for keys used here. Stopping them in the capture phase keeps them from the text
    // area's own handlers; Shift+Enter and letters go through.
    event.preventDefault()
    event.stopPropagation()
  }

  // Runs after every render, but acts once for each id. A request that comes while naming is
  // disabled is marked as handled and dropped, not saved for later.
  useEffect(() => {
    if (!insertRequest || insertRequest.id === handled.current) return
    handled.current = insertRequest.id
    if (!disabled) insert(insertRequest.candidate)
  })

  useEffect(() => {
    // Without a caret the choice drops its trigger, which also ends the search.
    const follow = () => choice.sync(disabled ? undefined : field.caret.get().at)
    follow()
    return field.caret.subscribe(follow)
  }, [disabled, choice, field])

  // Focus stays in the text area, so assistive technology learns of the list from these
  // attributes. The id of the active option must match the one that `GroupMentionMenu` builds from
  // box id and index.
  useLayoutEffect(() => {
    const area = areaIn(around)
    if (!area || !isOpen) return
    const marks = {
      'aria-autocomplete': 'list',
      'aria-expanded': 'true',
      'aria-controls': boxId,
      ...(active >= 0 && { 'aria-activedescendant': `${boxId}-${active}` }),
    }
    for (const [name, value] of Object.entries(marks)) area.setAttribute(name, value)
    return () => {
      for (const name of Object.keys(marks)) area.removeAttribute(name)
    }
  }, [isOpen, boxId, active])

  const box = { id: boxId, locale, composer: around }
  return (
    <div ref={around} className="composer-mentions" onKeyDownCapture={press}>
      <MentionMirror chat={chat} around={around} />
      {children}
      {isOpen && listed.length > 0 && (
        <GroupMentionMenu
          {...box}
          candidates={listed}
          active={active}
          onActiveChange={choice.highlight}
          onSelect={choose}
          onReachEnd={search.onReachEnd}
        />
      )}
      {isOpen && listed.length === 0 && (
        <GroupMentionStatus
          {...box}
          state={candidates?.status === 'ready' ? 'empty' : (candidates?.status ?? 'loading')}
          onRetry={() => {
            // Puts the user back in the text to go on typing while the search runs again.
            field.focus()
            search.onRetry()
          }}
        />
      )}
    </div>
  )
}
