/** What shape styles make of a theme's colours: shares of white (above 0) or black (below 0). */
export const SOFT = 0.8
export const DARKER = -0.25

/** From 0 to 255, of a colour in six digits. */
function brightness(color: string): number {
  const [red, green, blue] = [1, 3, 5].map((at) => parseInt(color.slice(at, at + 2), 16)) as [number, number, number]
  return (red * 299 + green * 587 + blue * 114) / 1000
}

/** Dark text on light colours, white text on dark ones. */
export const textOn = (color: string): string => (brightness(color) > 150 ? '#1F1F1F' : '#FFFFFF')

/** Whether a line of the colour can't be seen on paper. */
export const isPaperWhite = (color: string): boolean => /^#[\da-f]{6}$/i.test(color) && brightness(color) > 240
