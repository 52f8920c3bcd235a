import type { DrawingElement } from '@/graphics/shapes'
import type { Sides } from '../layout'

/** CSS declarations by property. Those without a value are left out, so that maps can be laid over each other. */
export type Declarations = Readonly<Record<string, string | number | undefined>>

/** The declarations as the text of a `style` attribute: the page compares and sets it in one go. */
export function cssText(declarations: Declarations | undefined): string | undefined {
  let text = ''
  for (const property in declarations) {
    const value = declarations[property]
    if (value !== undefined && value !== '') text += `${property}:${value};`
  }
  return text || undefined
}

const shortened = (value: number): string => String(Math.round(value * 1000) / 1000)

export const pt = (value: number): string => `${shortened(value)}pt`
export const px = (value: number): string => `${shortened(value)}px`

export const PX_PER_PT = 96 / 72

/** A line is whole pixels of the screen wide, and at least one. */
export function drawnWidth(width: number): number {
  const pixel = 1 / (globalThis.devicePixelRatio || 1)
  return width > 0 ? Math.max(pixel, Math.floor(width / pixel + 0.001) * pixel) : 0
}

/** Word names its highlighters differently than CSS names its colours. */
const HIGHLIGHTS: Readonly<Record<string, string>> = {
  green: '#00ff00',
  darkgreen: '#008000',
  darkyellow: '#808000',
  lightgray: '#c0c0c0',
  darkgray: '#808080',
}

/** A colour of the model in CSS; nothing for automatic ones and for what could be more than a colour. */
export function colorCss(color: string | undefined): string | undefined {
  const text = color?.trim() ?? ''
  if (text === '' || /^(?:auto|none)$/i.test(text)) return undefined
  if (/^(?:[\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/i.test(text)) return `#${text}`
  return /^(?:#[\da-f]{3,8}|[a-z]+|(?:rgb|hsl)a?\([\d\s.,%/]+\)|var\(--[\w-]+\))$/i.test(text) ? text : undefined
}

export const highlightCss = (highlight: string | undefined): string | undefined =>
  HIGHLIGHTS[highlight?.trim().toLowerCase() ?? ''] ?? colorCss(highlight)

/** What text takes that leaves its colour to the ground that it stands on. */
const AUTOMATIC_COLOR = '--qrn-kit-docx-automatic-color'

/** For text that has to take its colour from the ground, whatever the text around it has. */
export const automaticColorCss = `var(${AUTOMATIC_COLOR},#000)`

/** Tells the texts on a ground which colour can be read there. */
export const groundStyle = (ground: string | undefined): Declarations => ({
  [AUTOMATIC_COLOR]: contrastingTextColor(ground),
})

export const isAutomaticColor = (color: string | undefined): boolean => color?.trim().toLowerCase() === 'auto'

/** The colour of text that leaves it to the page: white on dark grounds. Nothing where the ground isn't known. */
export function contrastingTextColor(ground: string | undefined): string | undefined {
  const digits = /^#?([\da-f]{6})$/i.exec(ground?.trim() ?? '')?.[1]
  if (!digits) return undefined
  const [red = 0, green = 0, blue = 0] = [0, 2, 4].map((at) => Number.parseInt(digits.slice(at, at + 2), 16))
  return 0.299 * red + 0.587 * green + 0.114 * blue < 59.765625 ? '#ffffff' : '#000000'
}

/** The free height above and below the text area of a shape. */
export const textRoomStyle = ({ top, bottom }: Pick<Sides, 'top' | 'bottom'>, zoom = 1): Declarations => ({
  '--text-room-above': top * zoom,
  '--text-room-below': bottom * zoom,
})

/** How text looks in a shape that leaves its colour to the shape. */
export const shapeTextStyle = ({ fill, textFormat }: Pick<DrawingElement, 'fill' | 'textFormat'>): Declarations => ({
  color: textFormat?.color ?? contrastingTextColor(fill),
  ...groundStyle(fill ?? '#ffffff'),
})
