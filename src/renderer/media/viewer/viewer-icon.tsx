/*
 * Draws one shared shell picture, limited by type to names beginning with `viewer`.
 */
import { type ShellAssetName, shellAsset } from '@quorl/ui-shared/assets'
import { Picture } from '../../product-ui/index.ts'

export const ViewerIcon = ({ name }: { name: Extract<ShellAssetName, `viewer${string}`> }) => (
  <Picture {...shellAsset(name)} />
)
