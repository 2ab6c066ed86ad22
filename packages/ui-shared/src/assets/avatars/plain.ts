/** The hues lie so that neighbours in a set differ. */
const HUE_STEP = 67

/** Somebody on a ground of one colour, for a picture that has no drawing. */
export function plainAvatar(index: number): string {
  const hue = (index * HUE_STEP) % 360
  return [
    '<svg width="82" height="82" viewBox="0 0 82 82" xmlns="http://www.w3.org/2000/svg">',
    `<path d="M0 0H82V82H0Z" fill="hsl(${hue} 60% 88%)"/>`,
    `<g fill="hsl(${hue} 40% 58%)">`,
    '<circle cx="41" cy="32" r="14"/>',
    '<path d="M12 82C12 62 24 52 41 52C58 52 70 62 70 82Z"/>',
    '</g>',
    '</svg>',
  ].join('\n')
}
