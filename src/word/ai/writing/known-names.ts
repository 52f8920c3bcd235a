import { presetGeometry } from '@/graphics/shapes'
import { type DocxCommand, HIGHLIGHTS } from '@/word/model'
import type { WordEditorController } from '../../session'
import { placeError, refusal } from '../errors'

function* textsUnder(field: string, value: unknown): Generator<string> {
  if (typeof value !== 'object' || value === null) return
  for (const [name, inner] of Object.entries(value)) {
    if (name === field && typeof inner === 'string') yield inner
    else yield* textsUnder(field, inner)
  }
}

/** Names that nobody knows would be lost, or keep the document from being saved or opened elsewhere. */
export function assertNamesAreKnown(
  controller: WordEditorController,
  commands: readonly DocxCommand[],
  origins: readonly number[],
): void {
  for (const [index, command] of commands.entries()) {
    for (const assetId of textsUnder('assetId', command)) {
      if (controller.hasMediaAsset(assetId)) continue
      const error = refusal('NotFound', `No picture is registered as ${assetId}.`, { path: 'assetId', assetId })
      throw placeError(error, origins[index])
    }
    for (const shapeType of textsUnder('shapeType', command)) {
      if (presetGeometry(shapeType, 1, 1)) continue
      const message = `Unknown shapeType "${shapeType}". Shapes have the names of DrawingML presets, such as rect, roundRect, ellipse, diamond, rightArrow, star5, cloud or flowChartDecision.`
      throw placeError(refusal('InvalidArgument', message, { path: 'shapeType' }), origins[index])
    }
  }
}

/** Callers may name the colours of the highlighter; documents hold their digits. */
export function withHighlightColors<Value>(value: Value): Value {
  if (Array.isArray(value)) return value.map(withHighlightColors) as Value
  if (typeof value !== 'object' || value === null || value instanceof Blob) return value
  return Object.fromEntries(
    Object.entries(value).map(([name, inner]) => [
      name,
      name === 'highlight' && typeof inner === 'string' ? (HIGHLIGHTS[inner] ?? inner) : withHighlightColors(inner),
    ]),
  ) as Value
}
