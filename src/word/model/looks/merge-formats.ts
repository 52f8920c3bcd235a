import type { FontSlots, ParagraphFormat, TextFormat } from '../records/format'

type OpenFormat = Record<string, unknown> & { fontFamily?: unknown; fontSlots?: FontSlots }

const SLOTS = ['ascii', 'hAnsi', 'eastAsia', 'cs'] as const

/** Text that runs from right to left may have another weight and slope than the rest. */
const COMPLEX = [
  ['bold', '__complexBold'],
  ['italic', '__complexItalic'],
] as const

/**
 * Formats laid one over the other; a later one wins, key by key. A plain font family replaces fonts by script, fonts by
 * script are merged, and the two ways to set a line's height exclude each other. The result is a record of its own.
 */
export function mergeFormats<Format extends TextFormat | ParagraphFormat>(
  ...layers: readonly (Format | undefined)[]
): Format {
  const given = layers.filter((layer) => layer !== undefined)
  const result: OpenFormat = {}
  for (const layer of given) addLayer(result, layer)
  if (result.fontSlots) {
    const family = SLOTS.map((slot) => result.fontSlots![slot]).find((font) => font !== undefined && font !== null)
    if (family !== undefined) result.fontFamily = family
  }
  return result as Format
}

function addLayer(result: OpenFormat, layer: OpenFormat): void {
  const familyBefore = result.fontFamily
  if (typeof layer.fontFamily === 'string' && !layer.fontSlots) delete result.fontSlots
  if (layer.lineSpacing !== undefined) delete result.__docxStyleLineHeightRule
  else if (layer.__docxStyleLineHeightRule !== undefined) delete result.lineSpacing
  if (layer.fontSizePt !== undefined) delete result.__complexFontSizePt
  for (const [plain, own] of COMPLEX) {
    if (layer[own] === 'inherit') result[own] ??= result[plain] ?? false
    else if (layer[plain] !== undefined) delete result[own]
  }
  for (const key in layer) {
    const value = layer[key]
    if (value !== undefined && value !== 'inherit' && key !== 'fontSlots') result[key] = value
  }
  if (!layer.fontSlots) return
  const below =
    result.fontSlots ??
    (typeof familyBefore === 'string' ? Object.fromEntries(SLOTS.map((slot) => [slot, familyBefore])) : {})
  result.fontSlots = { ...below, ...definedOf(layer.fontSlots) }
}

const definedOf = (slots: FontSlots): FontSlots =>
  Object.fromEntries(Object.entries(slots).filter(([, font]) => font !== undefined))
