import { desktopFileText } from '@quorl/ui-shared/i18n'
import { WORKSPACE_LOCALE } from '../product-ui/index.ts'

export const fileText = desktopFileText(WORKSPACE_LOCALE)

const percent = new Intl.NumberFormat(WORKSPACE_LOCALE, { style: 'percent' })

export const formatPercent = (ratio: number): string => percent.format(ratio)

/** How far an own file has got. */
export const formatUpload = (ratio?: number): string =>
  ratio === undefined ? fileText.uploading : `${fileText.uploading} ${formatPercent(ratio)}`
