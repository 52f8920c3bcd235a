import type { DrawingElement } from '@/graphics/shapes'
import { brightnessOf, contrastingTextColor } from '@/word/model'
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

/** What text takes that leaves its colour to the ground that it stands on. */
const AUTOMATIC_COLOR = '--qrn-kit-docx-automatic-color'

/** For text that has to take its colour from the ground, whatever the text around it has. */
export const automaticColorCss = `var(${AUTOMATIC_COLOR},#000)`

/** What changed text takes where the colours of people, made for white paper, can't be read. */
const CHANGED_COLOR = '--qrn-kit-docx-changed-color'

export const changedColorCss = (personColor: string): string => `var(${CHANGED_COLOR},${personColor})`

/** Tells the texts on a ground which colours can be read there. */
export function groundStyle(ground: string | undefined): Declarations {
  const brightness = brightnessOf(ground)
  return {
    [AUTOMATIC_COLOR]: contrastingTextColor(ground),
    [CHANGED_COLOR]: brightness === undefined ? undefined : brightness < 140 ? '#ffffff' : 'initial',
  }
}

export const isAutomaticColor = (color: string | undefined): boolean => color?.trim().toLowerCase() === 'auto'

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
