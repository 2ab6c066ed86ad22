import type { ComponentPropsWithRef } from 'react'
import './list-row.css'

interface ListRowProps extends ComponentPropsWithRef<'button'> {
  selected: boolean
  /** Whether Tab leads here; the arrow keys lead on. */
  isTabStop: boolean
}

/** One of those among whom the user chooses in a column of the workspace. */
export const ListRow = ({ selected, isTabStop, className = '', ...rest }: ListRowProps) => (
  <button
    {...rest}
    type="button"
    className={`list-row ${className}`}
    aria-pressed={selected}
    tabIndex={isTabStop ? 0 : -1}
  />
)
