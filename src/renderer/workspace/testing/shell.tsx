// The workspace's frame with everything in it that it can hold.
import { DESKTOP_SHELL_TEXT } from '@quorl/ui-shared/i18n'
import { useState } from 'react'
import { mountRenderer } from '../../start/mount.tsx'
import { DesktopShell } from '../desktop-shell.tsx'
import { DetailsPanel } from '../details-panel.tsx'

const ignore = () => {}

function Shell() {
  const [open, setOpen] = useState(true)
  const [viewing, setViewing] = useState(false)
  return (
    <DesktopShell
      state={{ platform: 'linux', maximized: false }}
      actions={{ onMinimize: ignore, onMaximizedChange: ignore, onClose: ignore }}
      controlsAvailable
      labels={DESKTOP_SHELL_TEXT.en}
      sidebar={{
        selected: 'conversations',
        onNavigate: ignore,
        onOpenAccounts: ignore,
        onOpenSettings: ignore,
      }}
      conversationLabel="Chats"
      conversations={null}
      toast={<span>Saved</span>}
      details={
        <DetailsPanel
          open={open}
          variant="chat-info"
          title="Details"
          closeLabel="Close"
          onClose={() => setOpen(false)}
        >
          <p style={{ blockSize: 2000 }}>About Bob</p>
        </DetailsPanel>
      }
      mediaViewer={viewing ? <button type="button">Leave</button> : undefined}
    >
      <button type="button" onClick={() => setOpen(true)}>
        Open
      </button>
      <button type="button" onClick={() => setViewing(true)}>
        View
      </button>
    </DesktopShell>
  )
}

mountRenderer(<Shell />)
