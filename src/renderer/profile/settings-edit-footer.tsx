/*
 * Draws a footer with a secondary and a primary button that share one size and differ in text
 * style. It holds no state: the caller decides what is disabled and what a press does. Each button
 * sits in a wrapper that repeats its disabled state as a data attribute, next to a test id.
 */
import { PrimaryButton } from '@quorl/ui-shared/components'
import { R } from '@quorl/ui-shared/theme'
import { ContactCancelText, ContactConfirmText } from '../product-ui/index.ts'
import './settings-edit-footer.css'

interface SettingsEditFooterProps {
  secondary: string
  primary: string
  disableSecondary?: boolean
  disablePrimary?: boolean
  semiboldSecondary?: boolean
  onSecondary: () => void
  onPrimary: () => void
}

/**
 * A copy with another weight, so that the shared cancel style stays as it is for its other users.
 */
const SemiboldSecondaryText = { ...ContactCancelText, fontWeight: 600 }
const BUTTON = { height: 44, radius: R.md, fontSize: 15 }

/** The two buttons under whatever the settings let one change. */
export const SettingsEditFooter = ({
  secondary,
  primary,
  disableSecondary = false,
  disablePrimary = false,
  semiboldSecondary = false,
  onSecondary,
  onPrimary,
}: SettingsEditFooterProps) => (
  <footer className="settings-edit-footer">
    <div data-testid="settings-edit-cancel" data-disabled={disableSecondary}>
      <PrimaryButton
        {...BUTTON}
        label={secondary}
        disabled={disableSecondary}
        textStyle={semiboldSecondary ? SemiboldSecondaryText : ContactCancelText}
        onPress={onSecondary}
      />
    </div>
    <div data-testid="settings-edit-save" data-disabled={disablePrimary}>
      <PrimaryButton
        {...BUTTON}
        label={primary}
        disabled={disablePrimary}
        textStyle={ContactConfirmText}
        onPress={onPrimary}
      />
    </div>
  </footer>
)
