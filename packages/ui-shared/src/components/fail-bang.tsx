import { C } from '../theme/index.ts'

interface FailBangProps {
  /** Its height. */
  h?: number
  color?: string
}

/** The exclamation mark of a failed transfer. */
export const FailBang = ({ h = 14.592, color = C.white }: FailBangProps) => (
  <svg
    width={(h * 2.926) / 14.592}
    height={h}
    viewBox="0 0 2.926 14.6"
    fill={color}
    aria-hidden="true"
  >
    <rect width="2.926" height="9.6" rx="1.463" />
    <rect y="11.6" width="2.926" height="3" rx="1.463" />
  </svg>
)
