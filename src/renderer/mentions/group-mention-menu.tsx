import { shellAsset } from '@quorl/ui-shared/assets'
import { DESKTOP_GROUP_MENTION_TEXT, languageOf, text, type UiLocale } from '@quorl/ui-shared/i18n'
import { type PointerEvent, type ReactNode, type RefObject, useLayoutEffect, useRef } from 'react'
import type { MentionCandidate } from '../../bridge/groups/index.ts'
import { Picture, ProfileAvatar, waitingText } from '../product-ui/index.ts'
import './group-mention-menu.css'

const ROW_HEIGHT = 44
const GAP = 8
const INSET = 16
const WIDTH = 320

interface MentionBoxProps {
  id: string
  locale: UiLocale
  /** Something inside the composer, above which the box stands. */
  composer: RefObject<HTMLElement | null>
}

interface BoxProps extends MentionBoxProps {
  role: 'listbox' | 'status'
  onScroll?: (box: HTMLElement) => void
  children: ReactNode
}

/** Leaves the focus in the text area, whatever is pressed in it. */
function Box({ id, locale, composer, role, onScroll, children }: BoxProps) {
  const box = useRef<HTMLDivElement>(null)

  // Above all else, because the composer would cut it off.
  useLayoutEffect(() => void box.current?.showPopover(), [])
  useLayoutEffect(() => {
    const frame = composer.current?.closest('.composer')?.getBoundingClientRect()
    if (!frame || !box.current) return
    box.current.style.left = `${frame.left + INSET}px`
    box.current.style.bottom = `${innerHeight - frame.top + GAP}px`
    box.current.style.width = `${Math.min(WIDTH, frame.width - 2 * INSET)}px`
  })

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only keeps the focus where it is
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: both roles have a name
    <div
      ref={box}
      id={id}
      role={role}
      aria-label={text(locale, '群成员')}
      {...languageOf(locale)}
      popover="manual"
      className="mention-box"
      onMouseDown={(event) => event.preventDefault()}
      onScroll={(event) => onScroll?.(event.currentTarget)}
    >
      {children}
    </div>
  )
}

interface GroupMentionMenuProps extends MentionBoxProps {
  candidates: readonly MentionCandidate[]
  active: number
  onActiveChange: (index: number) => void
  onSelect: (candidate: MentionCandidate) => void
  onReachEnd: () => void
}

/** The members whose names fit. The keys that choose among them are the text area's. */
export function GroupMentionMenu({
  candidates,
  active,
  onActiveChange,
  onSelect,
  onReachEnd,
  ...box
}: GroupMentionMenuProps) {
  const { id, locale } = box
  const pointer = useRef<readonly [number, number]>(undefined)
  const option = useRef<HTMLDivElement>(null)
  const activeKey = candidates[active]?.key

  // biome-ignore lint/correctness/useExhaustiveDependencies: another member is highlighted
  useLayoutEffect(() => void option.current?.scrollIntoView({ block: 'nearest' }), [activeKey])

  /** A list that moves below a resting pointer keeps its highlight. */
  function point({ clientX, clientY }: PointerEvent, index: number): void {
    const [x, y] = pointer.current ?? []
    pointer.current = [clientX, clientY]
    if ((x !== clientX || y !== clientY) && index !== active) onActiveChange(index)
  }

  return (
    <Box
      {...box}
      role="listbox"
      onScroll={({ scrollHeight, clientHeight, scrollTop }) => {
        if (scrollHeight - clientHeight - scrollTop <= ROW_HEIGHT) onReachEnd()
      }}
    >
      {candidates.map((candidate, index) => (
        // biome-ignore lint/a11y/useKeyWithClickEvents: the text area has the keys
        // biome-ignore lint/a11y/useFocusableInteractive: the text area keeps the focus
        <div
          key={candidate.key}
          ref={index === active ? option : undefined}
          id={`${id}-${index}`}
          role="option"
          aria-selected={index === active}
          onPointerMove={(event) => point(event, index)}
          onClick={() => onSelect(candidate)}
        >
          {candidate.kind === 'all' ? (
            <>
              <span className="mention-everyone">
                <Picture {...shellAsset('groupCreateDefaultGlyph')} />
              </span>
              <strong>{text(locale, '所有人')}</strong>
              <small>{text(locale, '通知全部成员')}</small>
            </>
          ) : (
            <>
              <ProfileAvatar url={candidate.avatarUrl} size={28} />
              <span data-lines="one" dir="auto">
                {candidate.kind === 'member' ? candidate.name : candidate.code}
              </span>
            </>
          )}
        </div>
      ))}
    </Box>
  )
}

interface GroupMentionStatusProps extends MentionBoxProps {
  state: 'loading' | 'failed' | 'empty'
  onRetry: () => void
}

/** Why there are no members to choose from. */
export const GroupMentionStatus = ({ state, onRetry, ...box }: GroupMentionStatusProps) => (
  <Box {...box} role="status">
    <p>
      {waitingText(DESKTOP_GROUP_MENTION_TEXT[box.locale][state])}
      {state === 'failed' && (
        <button type="button" onClick={onRetry}>
          {text(box.locale, '重试')}
        </button>
      )}
    </p>
  </Box>
)
