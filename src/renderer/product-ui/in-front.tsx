import type { ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { useStore } from '../state/index.ts'
import { desktopModals } from './use-desktop-modal.ts'
import './dialog-toast.css'

/** A dialog hides whatever is outside, so that a toast moves into the foremost one. */
export function InFront({ children }: { children: ReactNode }) {
  const front = useStore(desktopModals).open.at(-1)
  return front ? createPortal(<div className="dialog-toast">{children}</div>, front) : children
}
