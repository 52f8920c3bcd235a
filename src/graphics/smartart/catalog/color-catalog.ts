/*
 * Lists the colour schemes and quick styles that diagrams can have. Short rows, partly generated
 * for each accent, are turned into frozen definitions whose unique ids are made from the short
 * ones. The defaults below name entries by their short id.
 */
import { BUILT_IN_DIAGRAMS } from './layout-catalog'

/** A colour scheme for diagrams that people can choose. */
export interface SmartArtColorDefinition {
  readonly id: string
  readonly uniqueId: string
  /** "mainScheme", "colorful", or the accent that it is made of. */
  readonly category: string
  readonly name: string
}

/**
 * The position makes the end of the id: "Colored Fill" is second and so becomes accent1_2,
 * accent2_2 and so on. Another order here would give existing ids other names.
 */
const ACCENT_NAMES = [
  'Colored Outline',
  'Colored Fill',
  'Gradient Range',
  'Gradient Loop',
  'Transparent Gradient Range',
]

/**
 * Ranges stop at 5 because each also names the accent after it: colorful5 is "Accent Colors 5 to
 * 6".
 */
const rows: readonly (readonly [id: string, category: string, name: string])[] = [
  ['accent0_1', 'mainScheme', 'Dark 1 Outline'],
  ['accent0_2', 'mainScheme', 'Dark 2 Outline'],
  ['accent0_3', 'mainScheme', 'Dark 2 Fill'],
  ['colorful1', 'colorful', 'Colorful - Accent Colors'],
  ...[2, 3, 4, 5].map((n) => [`colorful${n}`, 'colorful', `Colorful Range - Accent Colors ${n} to ${n + 1}`] as const),
  ...[1, 2, 3, 4, 5, 6].flatMap((n) =>
    ACCENT_NAMES.map((name, i) => [`accent${n}_${i + 1}`, `accent${n}`, `${name} - Accent ${n}`] as const),
  ),
]

/**
 * The list and its entries are frozen one by one, as freezing the list alone would leave the
 * entries open to changes.
 */
export const DRAWINGML_SMARTART_COLOR_DEFINITIONS: readonly SmartArtColorDefinition[] = Object.freeze(
  rows.map(([id, category, name]) =>
    Object.freeze({ id, uniqueId: `${BUILT_IN_DIAGRAMS}2005/8/colors/${id}`, category, name }),
  ),
)

export const DRAWINGML_SMARTART_DEFAULT_COLORS = 'accent1_2'
export const DRAWINGML_SMARTART_DEFAULT_QUICK_STYLE = 'simple1'

/** The built-in ways of filling, outlining and raising shapes. */
export const DRAWINGML_SMARTART_QUICK_STYLES: readonly { readonly id: string; readonly name: string }[] = [
  { id: 'simple1', name: 'Simple Fill' },
  { id: 'simple2', name: 'White Outline' },
  { id: 'simple3', name: 'Subtle Effect' },
  { id: 'simple4', name: 'Moderate Effect' },
  { id: 'simple5', name: 'Intense Effect' },
  { id: '3d1', name: 'Polished' },
  { id: '3d2', name: 'Inset' },
  { id: '3d3', name: 'Cartoon' },
  { id: '3d4', name: 'Powder' },
  { id: '3d5', name: 'Brick Scene' },
  { id: '3d6', name: 'Flat Scene' },
  { id: '3d7', name: 'Metallic Scene' },
  { id: '3d8', name: 'Sunset Scene' },
  { id: '3d9', name: 'Birds Eye Scene' },
]
