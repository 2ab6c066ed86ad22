import { text, type UiLocale } from '@quorl/ui-shared/i18n'
import {
  type FocusEvent,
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
import { insertMention, mentionLabel, type OpenChat, type TextRange } from '../chat/index.ts'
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
  const { thread } = chat
  const { view, writing } = thread
  const isEditing = useSyncExternalStore(
    view.subscribe,
    () => view.get().page?.composer.mode === 'edit',
  )
  const { disabled: isUnsure } = useStore(writing)
  const disabled = isRefused || isEditing || isUnsure
  const [choice] = useState(() => createMentionChoice(thread, search))
  const { trigger, highlighted } = useStore(choice.view)
  const { candidates, insertRequest } = useStore(search.view)
  const around = useRef<HTMLDivElement>(null)
  const handled = useRef(insertRequest?.id)
  const boxId = useId()
  const isOpen = !disabled && choice.isOpen()
  const listed = choice.listed()
  const active = Math.min(highlighted, listed.length - 1)

  function sync(): void {
    const area = areaIn(around)
    const isWriting =
      !disabled &&
      area === document.activeElement &&
      area?.selectionStart === area?.selectionEnd &&
      area?.value === thread.draft.get().text
    choice.sync(isWriting ? area?.selectionStart : undefined)
  }

  function insert(candidate: MentionCandidate, range: TextRange): void {
    const area = areaIn(around)
    if (!area) return
    const { text: before, mentions = [] } = thread.draft.get()
    const label = mentionLabel(candidate, text(locale, '所有人'))
    const next = insertMention(before, mentions, range, { key: candidate.key, label })
    area.focus({ preventScroll: true })
    area.setSelectionRange(range.start, range.end)
    // The only way into a text area that it can undo. What it says of the mentions comes after it.
    document.execCommand('insertText', false, `${label} `)
    void thread.changeText(next.text, next.mentions)
    area.setSelectionRange(next.caret, next.caret)
    choice.sync()
  }

  function choose(candidate: MentionCandidate | undefined): void {
    if (candidate && trigger) insert(candidate, trigger)
  }

  function press(event: KeyboardEvent): void {
    const { key, shiftKey, repeat, keyCode, nativeEvent } = event
    if (!isOpen || nativeEvent.isComposing || keyCode === INPUT_METHOD_KEY) return
    if (event.target !== areaIn(around)) return
    const hasList = listed.length > 0
    if (key === 'Escape') choice.dismiss()
    else if (hasList && key === 'ArrowDown') choice.step(1)
    else if (hasList && key === 'ArrowUp') choice.step(-1)
    else if (hasList && key === 'Enter' && !shiftKey) {
      if (!repeat) choose(listed[active])
    } else return
    event.preventDefault()
    event.stopPropagation()
  }

  function leave({ relatedTarget }: FocusEvent): void {
    if (!relatedTarget?.closest('.composer')) choice.sync()
  }

  useEffect(() => {
    if (!insertRequest || insertRequest.id === handled.current) return
    handled.current = insertRequest.id
    const area = areaIn(around)
    if (disabled || !area || area.disabled) return
    const { length } = area.value
    const isWriting = area === document.activeElement
    const { selectionStart: start, selectionEnd: end } = area
    insert(insertRequest.candidate, isWriting ? { start, end } : { start: length, end: length })
  })

  useEffect(() => {
    if (disabled) choice.sync()
  }, [disabled, choice])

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
    // biome-ignore lint/a11y/noStaticElementInteractions: it hears what happens to the text area
    <div
      ref={around}
      className="composer-mentions"
      onChange={sync}
      onSelect={sync}
      onBlur={leave}
      onKeyDownCapture={press}
    >
      <MentionMirror draft={thread.draft} around={around} />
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
            areaIn(around)?.focus({ preventScroll: true })
            search.onRetry()
          }}
        />
      )}
    </div>
  )
}
