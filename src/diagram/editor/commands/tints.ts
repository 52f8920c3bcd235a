/** What shape styles make of a theme's colours. */
export const SOFT = 0.8
export const DARKER = -0.25

/** With a share of white in it, or of black when the share is below 0. */
export function tinted(color: string, share: number): string {
  const channels = [1, 3, 5].map((at) => {
    const value = parseInt(color.slice(at, at + 2), 16)
    const mixed = share > 0 ? value + (255 - value) * share : value * (1 + share)
    return Math.round(mixed).toString(16).padStart(2, '0')
  })
  return `#${channels.join('').toUpperCase()}`
}
