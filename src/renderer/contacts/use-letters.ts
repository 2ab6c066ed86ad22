import { type RefObject, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'

const headingsIn = (area: Element) => [...area.querySelectorAll<HTMLElement>('[data-letter]')]

/** The letter whose names are at the top, or the last one at the very end. */
function letterInSight(area: HTMLElement): string | undefined {
  const headings = headingsIn(area)
  const top = area.getBoundingClientRect().top
  const isAtEnd = area.scrollTop > 0 && area.scrollTop + area.clientHeight >= area.scrollHeight - 1
  const passed = headings.findLast(
    (heading) => isAtEnd || heading.getBoundingClientRect().top <= top + 1,
  )
  return (passed ?? headings[0])?.dataset.letter
}

/** Which of a list's letters the user has come to, and the way to another. */
export function useLetters(
  list: RefObject<HTMLElement | null>,
  letters: readonly string[],
  active: boolean,
  content: unknown,
) {
  const [letter, setLetter] = useState<string>()
  /** Stays true to the letter that the user has chosen, until they move on by themselves. */
  const jumpedTo = useRef<number>(undefined)
  const isIndexed = active && letters.length > 0

  function follow(): void {
    const area = list.current
    if (!area || !isIndexed || area.scrollTop === jumpedTo.current) return
    jumpedTo.current = undefined
    setLetter(letterInSight(area))
  }
  const followEvent = useEffectEvent(follow)

  // biome-ignore lint/correctness/useExhaustiveDependencies: other rows may bring another letter
  useLayoutEffect(() => {
    if (!isIndexed || !list.current) return
    const sizes = new ResizeObserver(() => followEvent()) // hears of the present size, too
    sizes.observe(list.current)
    return () => sizes.disconnect()
  }, [isIndexed, list, content])

  return {
    letter,
    follow,

    reset(): void {
      jumpedTo.current = undefined
      setLetter(undefined)
    },

    jumpToGroup(next: string): void {
      const area = list.current
      const heading = area && headingsIn(area).find(({ dataset }) => dataset.letter === next)
      if (!heading) return
      area.scrollBy(0, heading.getBoundingClientRect().top - area.getBoundingClientRect().top)
      jumpedTo.current = area.scrollTop
      setLetter(next)
    },
  }
}
