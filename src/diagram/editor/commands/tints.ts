/** What shape styles make of a theme's colours: shares of white (above 0) or black (below 0). */
export const SOFT = 0.8
export const DARKER = -0.25

/** Dark text on light colours, white text on dark ones. */
export function textOn(color: string): string {
  const [red, green, blue] = [1, 3, 5].map((at) => parseInt(color.slice(at, at + 2), 16)) as [number, number, number]
  return (red * 299 + green * 587 + blue * 114) / 1000 > 150 ? '#1F1F1F' : '#FFFFFF'
}
