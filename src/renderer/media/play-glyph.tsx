/** A triangle, or two bars while something plays. */
export const PlayGlyph = ({ playing = false, size }: { playing?: boolean; size: number }) => (
  <svg viewBox="0 0 20 20" width={size} height={size} fill="currentColor" aria-hidden>
    <path d={playing ? 'M5 3h3.5v14H5zM11.5 3H15v14h-3.5z' : 'M6 3l11 7-11 7z'} />
  </svg>
)
