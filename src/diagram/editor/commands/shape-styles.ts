import { type RibbonGalleryItem, tint } from '@/ui/ribbon'
import type { VsdxElement, VsdxElementChanges } from '../../model'
import type { DiagramEditor } from '../editor-context'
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

export function applyShapeStyle(editor: DiagramEditor, { fill, stroke, text }: ShapeStyle): void {
  const changesOf = (element: VsdxElement): VsdxElementChanges | undefined => {
    if (element.kind === 'connector') return { stroke }
    return element.kind === 'shape' ? { fill, stroke, textFormat: { ...element.textFormat, color: text } } : undefined
  }
  formatSelection(editor, changesOf, rowColorActions(editor, text))
}
