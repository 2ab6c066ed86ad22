import { type ComponentType, createElement, Fragment, type ReactNode } from 'react'

/** What stands at a place of somebody else's, in place of its `children` or around them. */
export type Wrapper<Props> = ComponentType<Props & { children: ReactNode }>

/** The content as the wrappers show it, of which the first is outermost. Some may be missing. */
export function wrapped<Props extends object>(
  content: ReactNode,
  wrappers: readonly (Wrapper<Props> | undefined)[],
  props: Props,
): ReactNode {
  let drawn = content
  for (const Around of wrappers.toReversed()) {
    if (Around) drawn = <Around {...props}>{drawn}</Around>
  }
  return drawn
}

/** All components of a place, one after the other. Some may be missing. */
export function inOrder<Props extends object>(
  components: readonly (ComponentType<Props> | undefined)[],
  props: Props,
): ReactNode {
  const present = components.filter((component) => component !== undefined)
  if (present.length === 0) return null
  return createElement(
    Fragment,
    null,
    ...present.map((component) => createElement(component, props)),
  )
}
