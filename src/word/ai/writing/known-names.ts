import { presetGeometry } from '@/graphics/shapes'
import type { AiCommandInput } from '@/core/ai'
import { type DocxCommand, HIGHLIGHTS, type WordDocument } from '@/word/model'
import type { WordEditorController } from '../../session'
import { placeError, refusal } from '../errors'

function* textsUnder(field: string, value: unknown): Generator<string> {
  if (typeof value !== 'object' || value === null) return
  for (const [name, inner] of Object.entries(value)) {
    if (name === field && typeof inner === 'string') yield inner
    else yield* textsUnder(field, inner)
  }
}

/** Fields that name styles of letters and paragraphs; those of tables have a `styleId` too. */
const STYLES = /^(?:styleId|(?:character|header|body|firstColumn|text|next|linked)StyleId|basedOn)$/

/** Their styles are those of citations, or say themselves when they aren't there. */
const OWN_STYLES: ReadonlySet<string> = new Set(['citation.style.set', 'style.delete', 'style.roles.bind'])

/** Text in a style that the document doesn't have would look like any other. */
export function assertStylesAreKnown({ styles, tableStyles }: WordDocument, commands: readonly AiCommandInput[]): void {
  const made = commands.flatMap(({ type, style }) => (type === 'style.set' ? [(style as { id: string }).id] : []))
  // Plain paragraphs go by this name, also where the file has no such style.
  const known = new Set([...styles.map(({ id }) => id), ...made, 'Normal'])
  const knownToTables = new Set(tableStyles.map(({ id }) => id))
  const check = (value: unknown, path: string, isTable: boolean): void => {
    if (Array.isArray(value)) return value.forEach((entry, index) => check(entry, `${path}[${index}]`, isTable))
    if (typeof value !== 'object' || value === null || value instanceof Blob) return
    const isOwn = isTable || (value as Fields)['type'] === 'table'
    for (const [name, inner] of Object.entries(value)) {
      const place = path === '' ? name : `${path}.${name}`
      if (typeof inner !== 'string') check(inner, place, isTable && name === 'format')
      else if (STYLES.test(name) && !(isOwn && name === 'styleId' ? knownToTables : known).has(inner)) {
        throw refusal('NotFound', `Style ${inner} not found. context.get lists those that there are.`, { path: place })
      }
    }
  }
  for (const [index, command] of commands.entries()) {
    if (OWN_STYLES.has(command.type)) continue
    try {
      check(command, '', command.type === 'table.format')
    } catch (error) {
      throw placeError(error, index)
    }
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

type Fields = Readonly<Record<string, unknown>>

const digits = /^[\da-f]{6}$/i

/** Colours of shapes and of their texts begin with #. */
const SHAPE_COLORS: ReadonlySet<string> = new Set(['fill', 'stroke', 'textFormat.color'])

/** Colours as documents hold them: callers may name those of the highlighter, and write all others alike. */
export function withDocumentColors<Value>(value: Value, isDrawing = false, holder?: string): Value {
  if (Array.isArray(value)) return value.map((entry) => withDocumentColors(entry, isDrawing, holder)) as Value
  if (typeof value !== 'object' || value === null || value instanceof Blob) return value
  const { type } = value as { readonly type?: unknown }
  const isInDrawing = isDrawing || (typeof type === 'string' && type.startsWith('drawing.'))
  const colorOf = (name: string, color: string) => {
    if (name === 'highlight') return HIGHLIGHTS[color] ?? color
    const isShapes = SHAPE_COLORS.has(name) || SHAPE_COLORS.has(`${holder}.${name}`)
    return isInDrawing && isShapes && digits.test(color) ? `#${color}` : color
  }
  return Object.fromEntries(
    Object.entries(value).map(([name, inner]) => [
      name,
      typeof inner === 'string' ? colorOf(name, inner) : withDocumentColors(inner, isInDrawing, name),
    ]),
  ) as Value
}
