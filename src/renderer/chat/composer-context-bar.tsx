/*
 * Shows the title and summary of the reply or edit above the composer, with a button to leave it.
 * What it shows and whether it can be cancelled are decided by its parent.
 */
import { shellAsset } from '@quorl/ui-shared/assets'
import { IconButton } from '../product-ui/index.ts'
import { t } from './chat-text.ts'
import type { ComposerContext } from './composer-context.ts'

interface ComposerContextBarProps {
  context: ComposerContext
  /**
   * Blocks only the cancel button; the two lines stay as they are.
   */
  disabled: boolean
  onCancel: () => void
}

/** Says what is being answered or edited. */
export const ComposerContextBar = ({ context, disabled, onCancel }: ComposerContextBarProps) => (
  <div className="composer-context">
    <p data-lines="one">{context.title}</p>
    <p data-lines="one">{context.summary}</p>
    <IconButton
      className="composer-cancel"
      label={t('取消')}
      icon={shellAsset('panelClose')}
      disabled={disabled}
      onClick={onCancel}
    />
  </div>
)
