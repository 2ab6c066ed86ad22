import { type ShellAssetName, shellAsset } from '@quorl/ui-shared/assets'
import { AppText } from '@quorl/ui-shared/components'
import type { ShellLabels } from '@quorl/ui-shared/i18n'
import type { MouseEvent } from 'react'
import { createPortal } from 'react-dom'
import type { WindowSnapshot } from '../../bridge/index.ts'
import { useStore } from '../state/index.ts'
import { Picture } from './picture.tsx'
import { desktopModals } from './use-desktop-modal.ts'
import './title-bar.css'

export interface WindowActions {
  onMinimize(): void
  onMaximizedChange(value: boolean): void
  onClose(): void
}

export interface TitleBarProps {
  state: Pick<WindowSnapshot, 'platform' | 'maximized'>
  actions: WindowActions
  controlsAvailable: boolean
  labels: ShellLabels
}

/** Whoever moves or resizes the window goes on where they were. */
const keepFocus = (event: MouseEvent) => event.preventDefault()

/** The window's own frame. It changes when the window says that it has, not when it is asked to. */
export function TitleBar({ state, actions, controlsAvailable, labels }: TitleBarProps) {
  const { platform, maximized } = state
  const front = useStore(desktopModals).open.at(-1)

  const barFor = (tabIndex?: number) => {
    const button = (label: string, icon: ShellAssetName, onClick: () => void) => (
      <button
        type="button"
        aria-label={label}
        tabIndex={tabIndex}
        disabled={!controlsAvailable}
        onClick={onClick}
      >
        <Picture {...shellAsset(icon)} />
      </button>
    )
    return (
      // biome-ignore lint/a11y/noStaticElementInteractions: it hears the presses on all that is in it
      <header className="title-bar" dir="ltr" data-platform={platform} onMouseDown={keepFocus}>
        <div className="title-bar-brand">
          <Picture {...shellAsset('logo')} />
          <AppText>Quorl</AppText>
        </div>
        {platform !== 'darwin' && (
          <div className="title-bar-controls">
            {button(labels.minimizeWindow, 'minimize', actions.onMinimize)}
            {button(
              maximized ? labels.restoreWindow : labels.maximizeWindow,
              maximized && platform === 'win32' ? 'restore' : 'maximize',
              () => actions.onMaximizedChange(!maximized),
            )}
            {button(labels.closeWindow, 'close', actions.onClose)}
          </div>
        )}
      </header>
    )
  }

  return (
    <>
      {barFor()}
      {/* Nothing outside a modal dialog takes a press, but this one leaves the bar in view. */}
      {front?.dataset.insetBackdrop === 'true' &&
        createPortal(
          <div className="title-bar-in-front" aria-hidden>
            {barFor(-1)}
          </div>,
          front,
        )}
    </>
  )
}
