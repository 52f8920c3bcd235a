/*
 * Turns the XML texts of a diagram's parts into the data, layout and appearance that are edited
 * together. The data text is parsed in full, while a layout or a look that the catalogues know by
 * its id can be taken from there. An appearance noted in the data is laid over that of the parts
 * as long as the ids noted with it still match. A quick read may give the look as two ids alone,
 * which completion fills in later.
 */
import { parseXmlElement } from '@/ooxml'
import { DRAWINGML_SMARTART_COLOR_DEFINITIONS, DRAWINGML_SMARTART_QUICK_STYLES } from '../catalog/color-catalog'
import { drawingmlDiagramLayoutFamilyId, smartArtLayoutEntry } from '../catalog/layout-catalog'
import { definitionTextOf } from '../definition/definition-element'
import { type DrawingmlLayoutDefinition, parseDrawingmlDiagramLayout } from '../definition/layout-definition'
import { type DrawingmlDiagramApplication, parseDrawingmlDiagramData } from '../model/diagram-data'
import type { DrawingmlSmartArtAppearance } from '../style/appearance'
import { parseDrawingmlDiagramColors } from '../style/color-definition'
import type { DrawingmlColorOptions } from '../style/color-element'
import { parseDrawingmlDiagramQuickStyle } from '../style/quick-style'
import { catalogLayout, drawingmlSmartArtOfficeAppearance, layoutIdOf } from './create'
import type { DrawingmlSmartArt } from './smart-art'

/** What the application noted still counts unless another program has chosen something else since. */
export function drawingmlDiagramApplicationFor(
  record: DrawingmlDiagramApplication | undefined,
  layout: DrawingmlLayoutDefinition,
  current: DrawingmlSmartArtAppearance,
): { readonly owned: boolean; readonly appearance?: DrawingmlSmartArtAppearance } {
  if (!record) return { owned: false }
  const { owned = false, appearance, layoutId, colorDefinitionId: colors, quickStyleDefinitionId: style } = record
  // An id that the record lacks counts as a match, so a record without ids holds for whatever
  // layout and look are there now.
  const hasLayout = !layoutId || layoutId === layoutIdOf(layout)
  const hasLook =
    (!colors || colors === current.colorDefinitionId) && (!style || style === current.quickStyleDefinitionId)
  // Another layout drops both ownership and look. Other colours or another style drop the look
  // alone, so `owned` can be true without an `appearance`.
  return { owned: owned && hasLayout, ...(hasLayout && hasLook && appearance && { appearance }) }
}

/** The texts of a diagram's parts. What a document lacks is taken from the built-in definitions. */
export interface SmartArtParts {
  readonly data: string
  readonly layout?: string
  readonly colors?: string
  readonly quickStyle?: string
}

/** Reads a layout; most are known by their name, which spares reading the rest. */
export function readSmartArtLayout(text: string | undefined): DrawingmlLayoutDefinition {
  if (!text) return {}
  const uniqueId = /\suniqueId\s*=\s*"([^"]*)"/.exec(text)?.[1]
  const entry = smartArtLayoutEntry(uniqueId)
  // An entry alone is not enough: its id must equal the family id of the one in the text, or the
  // text is parsed in full.
  const isBuiltIn = entry && drawingmlDiagramLayoutFamilyId(uniqueId) === entry.uniqueId
  // The id of the text replaces that of the catalogue, because saving compares layout ids to
  // decide whether the old part may stay.
  const layout = isBuiltIn
    ? { ...catalogLayout(entry), uniqueId: uniqueId! }
    : parseDrawingmlDiagramLayout(parseXmlElement(text))
  return { ...layout, source: definitionTextOf(text) }
}

export function readSmartArtAppearance(
  { colors, quickStyle }: Pick<SmartArtParts, 'colors' | 'quickStyle'>,
  options: DrawingmlColorOptions = {},
): DrawingmlSmartArtAppearance {
  const builtIn = colors && quickStyle ? {} : drawingmlSmartArtOfficeAppearance(undefined, undefined, options)
  // Text colour and transparency of the style are dropped, or they would replace the built-in ones
  // in the spread below.
  const {
    textColor: _color,
    transparency: _share,
    ...style
  } = quickStyle ? parseDrawingmlDiagramQuickStyle(parseXmlElement(quickStyle), options) : {}
  return { ...builtIn, ...style, ...(colors && parseDrawingmlDiagramColors(parseXmlElement(colors), options)) }
}

/**
 * Gives what follows the last slash of the id: `uniqueId="x/colors/accent1_2"` gives `accent1_2`.
 */
const idIn = (text: string | undefined) => /\suniqueId\s*=\s*"[^"]*?([^/"]*)"/.exec(text ?? '')?.[1]

/** Built-in colours and styles are only named, which is quick; `completeSmartArtAppearance` tells the rest. */
function nameSmartArtAppearance({ colors, quickStyle }: SmartArtParts): DrawingmlSmartArtAppearance | undefined {
  const [colorDefinitionId, quickStyleDefinitionId] = [idIn(colors), idIn(quickStyle)]
  // Both ids must be known. With one foreign definition the result is undefined, and the caller
  // parses both parts.
  const isBuiltIn =
    DRAWINGML_SMARTART_COLOR_DEFINITIONS.some(({ id }) => id === colorDefinitionId) &&
    DRAWINGML_SMARTART_QUICK_STYLES.some(({ id }) => id === quickStyleDefinitionId)
  return isBuiltIn
    ? { colorDefinitionId: colorDefinitionId!, quickStyleDefinitionId: quickStyleDefinitionId! }
    : undefined
}

/** The colours and lines of an appearance that only names its definitions. */
export function completeSmartArtAppearance(
  appearance: DrawingmlSmartArtAppearance,
  options: DrawingmlColorOptions = {},
): DrawingmlSmartArtAppearance {
  const { colorDefinitionId, quickStyleDefinitionId, colors, variant } = appearance
  if (colors && variant) return appearance
  // What the appearance already holds is spread last and wins over the built-in values.
  return { ...drawingmlSmartArtOfficeAppearance(colorDefinitionId, quickStyleDefinitionId, options), ...appearance }
}

/** Reads a diagram. Where a stored drawing shows it, `isShown` leaves out what only drawing needs. */
export function readSmartArtParts(
  parts: SmartArtParts,
  options: DrawingmlColorOptions = {},
  isShown = false,
): DrawingmlSmartArt {
  const data = parseDrawingmlDiagramData(parseXmlElement(parts.data), options)
  const layout = readSmartArtLayout(parts.layout)
  // Two ids are enough for the next step, which compares nothing else of the look.
  const look = (isShown ? nameSmartArtAppearance(parts) : undefined) ?? readSmartArtAppearance(parts, options)
  const { appearance } = drawingmlDiagramApplicationFor(data.application, layout, look)
  return { data, layout, appearance: { ...look, ...appearance } }
}
