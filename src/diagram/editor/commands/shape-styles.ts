/*
 * Offers a small row of fill, outline and text colour sets and paints the selection with a chosen
 * one. The sets are built from the theme's first five accents, so they follow the page's colours,
 * and each can be turned into a gallery item that previews itself. Applying one hands
 * formatSelection a function that decides per element: connectors take only the outline colour,
 * shapes take everything, other kinds stay as they are.
 */
import { type RibbonGalleryItem, tint } from '@/ui/ribbon'
import { type VsdxElement, type VsdxElementChanges, withMembers } from '../../model'
import { vsdxTextBounds } from '../../render'
import type { DiagramEditor } from '../editor-context'
import { changesOfWords } from '../element-text'
import { formatSelection, rowColorActions } from './formats'
import { hexColor } from './themes'
import { DARKER, SOFT, textOn } from './tints'

/** Paints that go together. */
export interface ShapeStyle {
  readonly id: string
  readonly fill: string
  readonly stroke: string
  readonly text: string
}

const ACCENTS = ['accent1', 'accent2', 'accent3', 'accent4', 'accent5'] as const
const USUAL = ['#4472C4', '#ED7D31', '#A5A5A5', '#FFC000', '#5B9BD5']

/** Plain, then soft and strong ones in the theme's colours. */
export function shapeStyles(colors: ReadonlyMap<string, string>): readonly ShapeStyle[] {
  // The map holds bare hex digits, so hexColor adds the '#'. A slot that is missing or malformed
  // takes the colour at the same place in USUAL, which must therefore stay as long as ACCENTS.
  const accents = ACCENTS.map((slot, place) => hexColor(colors.get(slot), USUAL[place]!).toUpperCase())
  return [
    { id: 'plain', fill: '#FFFFFF', stroke: '#000000', text: '#1F1F1F' },
    ...accents.slice(0, 3).map((color, place) => ({
      id: `soft-${place}`,
      fill: tint(color, SOFT),
      stroke: color,
      text: '#1F1F1F',
    })),
    ...accents.slice(0, 4).map((color, place) => ({
      id: `strong-${place}`,
      fill: color,
      stroke: tint(color, DARKER),
      text: textOn(color),
    })),
  ]
}

export const shapeStyleItem = ({ id, fill, stroke, text }: ShapeStyle, label: string): RibbonGalleryItem => ({
  id,
  label,
  background: fill,
  foreground: text,
  previewText: 'Aa',
  previewStyle: {
    fontSize: '13px',
    fontWeight: 600,
    boxShadow: `0 0 0 99px ${fill}`,
    outline: `1.5px solid ${stroke}`,
  },
})

/**
 * Whether a part's words stand on what is painted of the element, not below it as names of people and devices do; also
 * those that it gets later.
 */
function areOnPaint(element: VsdxElement, part: VsdxElement): boolean {
  const words = vsdxTextBounds(part.kind === 'image' || part.text ? part : { ...part, text: 'A' })?.content
  if (!words) return true
  const [x, y] = [words.x + words.width / 2, words.y + words.height / 2]
  return withMembers([element]).some((one) => {
    // The element itself counts even when unfilled, because the style is about to fill it. Its
    // members count only if they have a fill already, and a shape with children doesn't count as
    // paint.
    const isPainted =
      one.kind === 'shape' && !one.children?.length && (one === element || (one.fill ?? 'none') !== 'none')
    return isPainted && x >= one.x && x <= one.x + one.width && y >= one.y && y <= one.y + one.height
  })
}

export function applyShapeStyle(editor: DiagramEditor, { fill, stroke, text }: ShapeStyle): void {
  const changesOf = (element: VsdxElement): VsdxElementChanges | undefined => {
    if (element.kind === 'connector') return { stroke }
    if (element.kind !== 'shape') return undefined
    const colored = (part: VsdxElement): VsdxElementChanges =>
      part.kind !== 'image' && areOnPaint(element, part) ? { textFormat: { ...part.textFormat, color: text } } : {}
    return { fill, stroke, ...changesOfWords(element, colored) }
  }
  formatSelection(editor, changesOf, rowColorActions(editor, text))
}
