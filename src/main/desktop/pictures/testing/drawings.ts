export const drawing = (inside: string, size = 'viewBox="0 0 24 12"'): Buffer =>
  Buffer.from(`<?xml version="1.0"?>
    <!-- a --> <!-- b --> <svg xmlns="http://www.w3.org/2000/svg" ${size}>${inside}</svg>`)

/** Ten million shapes in two kilobytes. */
export function endlessDrawing(): Buffer {
  const groups = Array.from({ length: 7 }, (_, level) => {
    const below = `<use href="#a${level}"/>`.repeat(10)
    return `<g id="a${level + 1}">${below}</g>`
  })
  return drawing(`<path id="a0" d="M0 0h9v9z"/>${groups.join('')}`)
}
