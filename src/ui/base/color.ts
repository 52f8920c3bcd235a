/** `#RRGGBB` for a colour written as `#rgb`, `#rrggbb`, `rgb(…)` or `rgba(…)` with whole numbers; alpha is dropped. */
export function normalizeHexColor(text: string): string | undefined {
  const color = text.trim().toUpperCase()
  if (/^#[0-9A-F]{6}$/.test(color)) return color
  if (/^#[0-9A-F]{3}$/.test(color)) return `#${Array.from(color.slice(1), (digit) => digit + digit).join('')}`
  // The lookahead refuses a third number that goes on as `1.5` or `50%`. It names digits too, or
  // else `30%` would pass as 3 by giving up its last digit.
  const channels = /^RGBA?\(\s*(\d+)(?:\s*,\s*|\s+)(\d+)(?:\s*,\s*|\s+)(\d+)(?![\d.%])/.exec(color)?.slice(1)
  if (!channels) return undefined
  // 300 is cut to 255 and gives `FF`; 1 gives `1`, which needs the padding to become `01`.
  return `#${channels.map((value) => Math.min(255, Number(value)).toString(16).toUpperCase().padStart(2, '0')).join('')}`
}

export interface HsvColor {
  /** Degrees, from 0 to less than 360. */
  hue: number
  /** From 0 to 1, like `value`. */
  saturation: number
  value: number
}

export function hexToHsv(text: string): HsvColor | undefined {
  const hex = normalizeHexColor(text)
  if (!hex) return undefined
  const channel = (start: number) => parseInt(hex.slice(start, start + 2), 16) / 255
  const red = channel(1)
  const green = channel(3)
  const blue = channel(5)
  const value = Math.max(red, green, blue)
  const delta = value - Math.min(red, green, blue)
  // Black has value 0, and dividing by that would give NaN as its saturation.
  return { hue: hueOf(red, green, blue, value, delta), saturation: value === 0 ? 0 : delta / value, value }
}

function hueOf(red: number, green: number, blue: number, max: number, delta: number): number {
  if (delta === 0) return 0
  // `%` keeps the sign in JavaScript: #FF00FF gives (0 - 1) / 1 = -1, so -60 degrees, which the
  // last line turns into 300.
  const hue =
    60 *
    (max === red ? ((green - blue) / delta) % 6 : max === green ? (blue - red) / delta + 2 : (red - green) / delta + 4)
  return hue < 0 ? hue + 360 : hue
}
