import type { ComposerMention } from '../../bridge/groups/index.ts'
import { createStore } from '../state/index.ts'
import { carryMentions, insertMention, type TextRange } from './mention-text.ts'
import type { Draft, Thread } from './thread.ts'

/** Nobody can undo more steps than that. */
const MOST_WORDINGS = 1000

/** As markup, the engine takes all lines at once. Else each is an input of its own, which Enter waits for. */
const asMarkup = (text: string): string => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')

interface Place extends TextRange {
  /** How far it is scrolled. */
  readonly top?: number
}

interface Held extends Place {
  readonly text: string
  readonly isFocused: boolean
}

const heldBy = (area: HTMLTextAreaElement): Held => ({
  text: area.value,
  start: area.selectionStart,
  end: area.selectionEnd,
  isFocused: document.activeElement === area,
})

/** The engine does so for what is typed, but not for what is inserted. */
function showCaret(area: HTMLTextAreaElement): void {
  const { value, selectionEnd, scrollTop, clientHeight } = area
  let bottom = area.scrollHeight
  if (selectionEnd < value.length) {
    // Nothing tells where the caret is, but a text area that ends there is as high.
    const above = area.cloneNode() as HTMLTextAreaElement
    above.value = value.slice(0, selectionEnd)
    area.after(above)
    bottom = above.scrollHeight
    above.remove()
  }
  const isShown = bottom > scrollTop && bottom <= scrollTop + clientHeight
  if (!isShown) area.scrollTop = bottom - clientHeight
}

const isSame = (a?: Held, b?: Held): boolean =>
  a?.text === b?.text && a?.start === b?.start && a?.end === b?.end && a?.isFocused === b?.isFocused

export type ComposerField = ReturnType<typeof createComposerField>

/**
 * Where messages are written. The text area has the text, the caret and what can be undone; nothing
 * else writes to it, and the draft hears from here what it holds. What the program puts there, as
 * nothing after a text was sent, begins a new text area: no undoing leads behind it.
 */
export function createComposerField({ draft, changeText }: Pick<Thread, 'draft' | 'changeText'>) {
  const view = createStore({ edition: 0 })
  /** Where the user writes, if they do and mark nothing. It tells with each new text, too. */
  const caret = createStore<{ readonly at?: number }>({})
  /** Whom the earlier wordings of the draft have named, by their text. */
  const named = new Map<string, Draft['mentions']>()
  let area: HTMLTextAreaElement | undefined
  /** What the last text area held, until the next one is there. */
  let replaced: Held | undefined
  let before: Held | undefined
  let isComposing = false
  /** What came to stand before a word that is still being put together. It has to wait for that. */
  let unseen = ''
  /** Whom the text names that is being inserted. */
  let naming: readonly ComposerMention[] | undefined

  function tellCaret(): void {
    const held = area && !unseen ? heldBy(area) : undefined
    caret.update({ at: held?.isFocused && held.start === held.end ? held.start : undefined })
  }

  function renew(): void {
    if (!area) return
    replaced = { ...heldBy(area), top: area.scrollTop }
    area = undefined
    unseen = ''
    view.update({ edition: view.get().edition + 1 })
    tellCaret()
  }

  function follow(): void {
    const { text } = draft.get()
    if (!area || unseen + area.value === text) return
    if (isComposing && text.endsWith(area.value)) {
      unseen = text.slice(0, text.length - area.value.length)
    } else renew()
  }
  draft.subscribe(follow)

  function remember({ text, mentions }: Draft): void {
    named.delete(text)
    if (mentions) named.set(text, mentions)
    if (named.size > MOST_WORDINGS) named.delete(named.keys().next().value ?? '')
  }

  /** Those who were named before an edit, as far as it has left them. */
  function mentionsIn(text: string): Draft['mentions'] {
    const { text: earlier, mentions } = draft.get()
    const carried = mentions && carryMentions(earlier, text, mentions)
    return carried?.length ? carried : undefined
  }

  function hear(inputType = ''): void {
    if (!area) return
    const text = unseen + area.value
    // Undo and redo bring a wording back, with all whom it named.
    const isBack = inputType.startsWith('history')
    const mentions = naming ?? (isBack ? named.get(text) : mentionsIn(text))
    remember(draft.get())
    void changeText(text, mentions)
    tellCaret()
  }

  /** Where the caret was in a text that comes back, or else as far from the end as it was. */
  function placeIn(text: string, last: Held): Place {
    if (before?.text === text) return before
    const { length } = text
    if (!text.endsWith(last.text)) return { start: length, end: length }
    const moved = length - last.text.length
    return { start: last.start + moved, end: last.end + moved }
  }

  function attach(element: HTMLTextAreaElement): () => void {
    const { text } = draft.get()
    area = element
    element.value = text
    if (replaced) {
      const { start, end, top } = placeIn(text, replaced)
      element.setSelectionRange(start, end)
      if (top) element.scrollTop = top
      if (replaced.isFocused) element.focus({ preventScroll: true })
      before = replaced
      replaced = undefined
    }
    tellCaret()

    const listening = new AbortController()
    const { signal } = listening
    element.addEventListener('input', (event) => hear((event as InputEvent).inputType), { signal })
    element.addEventListener('compositionstart', beginWord, { signal })
    element.addEventListener('compositionend', endWord, { signal })
    element.addEventListener('focus', tellCaret, { signal })
    element.addEventListener('blur', leave, { signal })
    element.addEventListener('selectionchange', tellCaret, { signal })
    return () => {
      listening.abort()
      isComposing = false
      if (area === element) area = undefined
    }
  }

  function beginWord(): void {
    isComposing = true
  }

  function endWord(): void {
    isComposing = false
    if (unseen) renew()
  }

  /** The composer's own tools write where the caret was. */
  function leave({ relatedTarget }: FocusEvent): void {
    const isNear = relatedTarget instanceof Element && relatedTarget.closest('.composer')
    if (!isNear) caret.update({ at: undefined })
  }

  function focus(): void {
    if (replaced) replaced = { ...replaced, isFocused: true }
    else area?.focus({ preventScroll: true })
  }

  /** As if it were typed in place of the range, or where the caret is or was, so that it can be undone. */
  function insert(text: string, range?: TextRange): void {
    if (!area || area.disabled) return
    const { start, end } = range ?? heldBy(area)
    const typed = text.replace(/\r\n?/g, '\n')
    focus()
    area.setSelectionRange(start, end)
    // Nothing but commands can be undone.
    if (!typed.includes('\n')) document.execCommand('insertText', false, typed)
    else {
      document.execCommand('insertHTML', false, asMarkup(typed))
      const last = start + typed.length
      area.setSelectionRange(last, last) // it stops before a line break at the end
    }
    showCaret(area)
  }

  return {
    /** Each edition has a text area of its own, which `attach` gets. */
    view,
    attach,
    caret,
    focus,
    insert,

    /** Puts the caret behind the text. */
    toEnd(): void {
      const { length } = draft.get().text
      area?.setSelectionRange(length, length)
    },

    /** Names somebody, in place of the range. Without one, whoever writes elsewhere finds it at the end. */
    mention(person: Pick<ComposerMention, 'key' | 'label'>, range?: TextRange): void {
      if (!area) return
      const { text, mentions = [] } = draft.get()
      const { isFocused, ...held } = heldBy(area)
      const place = range ?? (isFocused ? held : { start: text.length, end: text.length })
      naming = insertMention(text, mentions, place, person).mentions
      insert(`${person.label} `, place)
      naming = undefined
    },

    /** Gives what inserts here later, unless the user has gone on by then. */
    hold(): (text: string) => void {
      const held = area && heldBy(area)
      return (text) => {
        if (held && area && isSame(held, heldBy(area))) insert(text)
      }
    },
  }
}
