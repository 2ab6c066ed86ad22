import type { MouseEvent } from 'react'

/** Whoever clicks twice has said all with the first click, and might take it back with the second. */
export const isSecondClick = ({ detail }: MouseEvent): boolean => detail > 1
