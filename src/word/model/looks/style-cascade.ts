import type { ParagraphBlock } from '../records/block'
import type { FontSlots, LineHeightRule, ParagraphFormat, TextFormat } from '../records/format'
import { childrenOf, isDeletion, type InlineNode } from '../records/inline'
import { mergeFormats } from './merge-formats'
import type { WordStyle } from '../records/style'
import { mergeTabStops, nextTabStop } from './tab-stop'

/** The formats in force: what styles, tables and the paragraph itself say, laid one over the other. */

export function styleKind(style: WordStyle): 'character' | 'paragraph' {
  return style.type === 'character' ? 'character' : 'paragraph'
}

export function outlineLevelOf(
  one: Pick<WordStyle, 'outlineLevel' | '__docxNavigationOutlineLevel'>,
): number | undefined {
  return one.outlineLevel ?? one.__docxNavigationOutlineLevel
}

/** A style list with what has been worked out of it. Lists are never changed, so this stays true while the list lives. */
interface StyleSheet {
  readonly byId: ReadonlyMap<string, WordStyle>
  /** "Normal" has another identifier in documents that were begun in other languages. */
  readonly normalId: string
  readonly resolved: Map<string, WordStyle | undefined>
  /** For paragraphs outside tables: text formats by style, and all formats by style and the paragraph's own format. */
  readonly textFormats: Map<string, TextFormat>
  readonly commonFormats: Map<string, ResolvedFormats>
  characterWidth?: number
}

const isNormal = (style: WordStyle): boolean =>
  styleKind(style) === 'paragraph' && style.name.toLowerCase() === 'normal'

const sheets = new WeakMap<readonly WordStyle[], StyleSheet>()
/** Paragraph after paragraph asks for the same one. */
let latestStyles: readonly WordStyle[] | undefined
let latestSheet: StyleSheet | undefined

function sheetOf(styles: readonly WordStyle[]): StyleSheet {
  if (latestSheet && latestStyles === styles) return latestSheet
  let sheet = sheets.get(styles)
  if (!sheet) {
    const byId = new Map<string, WordStyle>()
    for (const style of styles) if (!byId.has(style.id)) byId.set(style.id, style)
    const normalId = byId.has('Normal') ? 'Normal' : (styles.find(isNormal)?.id ?? 'Normal')
    sheet = { byId, normalId, resolved: new Map(), textFormats: new Map(), commonFormats: new Map() }
    sheets.set(styles, sheet)
  }
  latestStyles = styles
  latestSheet = sheet
  return sheet
}

/** The paragraph's style; "Normal" when it has none, or none that is a paragraph style of `styles`. */
export function paragraphStyleId(
  paragraph: Pick<ParagraphBlock, 'styleId' | 'format'>,
  styles?: readonly WordStyle[],
): string {
  const id = paragraph.styleId ?? (paragraph.format.styleId as string | undefined)
  if (!styles) return id ?? 'Normal'
  const { byId, normalId } = sheetOf(styles)
  const style = id === undefined ? undefined : byId.get(id)
  return style && styleKind(style) === 'paragraph' ? style.id : normalId
}

/** A style with everything that it inherits. A chain that bites its own tail ends where it first repeats. */
export function resolveStyle(styles: readonly WordStyle[], id: string | undefined): WordStyle | undefined {
  if (id === undefined) return undefined
  const sheet = sheetOf(styles)
  if (!sheet.resolved.has(id)) sheet.resolved.set(id, resolveFrom(sheet, id, new Set()))
  return sheet.resolved.get(id)
}

function resolveFrom(sheet: StyleSheet, id: string | undefined, visited: Set<string>): WordStyle | undefined {
  const style = id === undefined || visited.has(id) ? undefined : sheet.byId.get(id)
  if (!style) return undefined
  visited.add(style.id)
  const base = resolveFrom(sheet, style.basedOn, visited)

  const inherited = base?.__docxTableDefaultKeys?.filter((key) => !setsItself(style, key)) ?? []
  const tableDefaultKeys = [...new Set([...inherited, ...ownTableDefaultKeys(style)])]
  const paragraphFormat = mergeFormats<ParagraphFormat>(base?.paragraphFormat, style.paragraphFormat)
  const ownStops = style.paragraphFormat?.tabStops
  const ownText = style.textFormat
  const keepsHidden = styleKind(style) === 'character' && ownText?.hidden === false
  const outlineLevel = outlineLevelOf(style) ?? (base && outlineLevelOf(base))
  const defaultSize =
    ownText?.fontSizePt === undefined
      ? (base?.__docxDocumentDefaultFontSizePt ?? style.__docxDocumentDefaultFontSizePt)
      : style.__docxDocumentDefaultFontSizePt
  const { __docxTableDefaultKeys: _, ...rest } = style
  return {
    ...rest,
    paragraphFormat: ownStops
      ? { ...paragraphFormat, tabStops: mergeTabStops(base?.paragraphFormat?.tabStops, ownStops) }
      : paragraphFormat,
    textFormat: mergeFormats<TextFormat>(base?.textFormat, keepsHidden ? { ...ownText, hidden: undefined } : ownText),
    ...(tableDefaultKeys.length > 0 && { __docxTableDefaultKeys: tableDefaultKeys }),
    ...(defaultSize !== undefined && { __docxDocumentDefaultFontSizePt: defaultSize }),
    ...(outlineLevel !== undefined && { __docxNavigationOutlineLevel: outlineLevel }),
  }
}

/** Whether a paragraph or its style takes a tab stop away, which may come from a list. */
export function clearsTabStop(styles: readonly WordStyle[], paragraph: ParagraphBlock, positionPt: number): boolean {
  const clears = (format: ParagraphFormat | undefined) =>
    format?.tabStops?.some((stop) => stop.alignment === 'clear' && Math.abs(stop.positionPt - positionPt) < 0.05)
  if (clears(paragraph.format)) return true
  const { byId } = sheetOf(styles)
  const visited = new Set<WordStyle>()
  let style = byId.get(paragraphStyleId(paragraph, styles))
  while (style && !visited.has(style)) {
    if (clears(style.paragraphFormat)) return true
    visited.add(style)
    style = byId.get(style.basedOn ?? '')
  }
  return false
}

const SLOT_KEY = 'fontSlots.'
const hasValue = (value: unknown) => value !== undefined && value !== null
const slotOf = (key: string) => (key.startsWith(SLOT_KEY) ? (key.slice(SLOT_KEY.length) as keyof FontSlots) : undefined)

/** Whether a style sets a value itself that its base only has from the document's defaults. */
function setsItself({ paragraphFormat, textFormat }: WordStyle, key: string): boolean {
  const slot = slotOf(key)
  if (!slot) return hasValue(paragraphFormat?.[key]) || hasValue(textFormat?.[key])
  const slots = textFormat?.fontSlots
  return slots ? hasValue(slots[slot]) : hasValue(textFormat?.fontFamily)
}

function ownTableDefaultKeys({ __docxTableDefaultKeys: keys = [], textFormat }: WordStyle): string[] {
  const slots = textFormat?.fontSlots
  return keys.flatMap((key) =>
    key === 'fontSlots' && slots ? Object.keys(slots).map((slot) => `${SLOT_KEY}${slot}`) : [key],
  )
}

/**
 * One of a style's formats inside a table: what the style states itself wins over the table's style, what it only has
 * from the document's defaults gives way.
 */
export function applyTableStyleDefaults<Format extends TextFormat | ParagraphFormat>(
  style: WordStyle | undefined,
  format: Format | undefined,
  tableFormat: Format | undefined,
): Format {
  if (!tableFormat) return format ?? ({} as Format)
  const rest: Record<string, unknown> = { ...format }
  const table: Readonly<Record<string, unknown>> = tableFormat
  const setsLineHeight = 'lineSpacing' in table || '__docxStyleLineHeightRule' in table
  for (const key of style?.__docxTableDefaultKeys ?? []) {
    if (key === 'fontSlots' || slotOf(key)) {
      rest.fontSlots = slotsLeft(rest.fontSlots as FontSlots | undefined, slotOf(key), tableFormat)
      if (rest.fontSlots === undefined) delete rest.fontSlots
    } else if (key === 'lineSpacing' || key === '__docxStyleLineHeightRule' ? setsLineHeight : key in table) {
      delete rest[key]
    }
  }
  return mergeFormats<Format>(tableFormat, rest as Format)
}

function slotsLeft(
  slots: FontSlots | undefined,
  only: keyof FontSlots | undefined,
  table: TextFormat,
): FontSlots | undefined {
  const tableSlots = table.fontSlots
  const left = Object.entries(slots ?? {}).filter(([slot]) => {
    if (only && slot !== only) return true
    return tableSlots ? !hasValue(tableSlots[slot as keyof FontSlots]) : !hasValue(table.fontFamily)
  })
  return left.length > 0 ? Object.fromEntries(left) : undefined
}

export interface ResolvedFormats {
  readonly paragraphFormat: ParagraphFormat
  /** What a run without formats of its own takes. */
  readonly textFormat: TextFormat
}

/** What layout adds to copies of a table's paragraphs. */
interface TableContext {
  readonly __layoutTableParagraphFormat?: ParagraphFormat
  readonly __layoutTableTextFormat?: TextFormat
  readonly __layoutTableFontSizePt?: number
}

const DEFAULT_TAB_PT = 36
const AUTO_SPACING_PT = 14
const LINE_PT = 12

const resolvedFormats = new WeakMap<ParagraphBlock, { styles: readonly WordStyle[]; formats: ResolvedFormats }>()

export function resolveParagraphFormats(styles: readonly WordStyle[], paragraph: ParagraphBlock): ResolvedFormats {
  const hasOwn = hasOwnFormat(paragraph)
  const known = hasOwn ? resolvedFormats.get(paragraph) : undefined
  if (known?.styles === styles) return known.formats
  const formats = canShare(paragraph) ? sharedFormats(styles, paragraph, hasOwn) : workOutFormats(styles, paragraph)
  if (hasOwn) resolvedFormats.set(paragraph, { styles, formats })
  return formats
}

function hasOwnFormat({ format }: ParagraphBlock): boolean {
  for (const _ in format) return true
  return false
}

/** One record for all paragraphs that say the same: documents have few formats and many paragraphs. */
function sharedFormats(styles: readonly WordStyle[], paragraph: ParagraphBlock, hasOwn: boolean): ResolvedFormats {
  const { commonFormats } = sheetOf(styles)
  const styleId = paragraphStyleId(paragraph, styles)
  const key = hasOwn ? `${styleId} ${JSON.stringify(paragraph.format)}` : styleId
  let formats = commonFormats.get(key)
  if (formats) return formats
  formats = workOutFormats(styles, paragraph)
  // An indent in characters follows the size of each paragraph's own text.
  if (!hasValue(formats.paragraphFormat.__firstLineIndentChars)) commonFormats.set(key, formats)
  return formats
}

/**
 * Whether a paragraph's formats follow from its style and its own format alone. Keys are listed instead of read: reading
 * one that an object lacks takes the engine a hundred times as long when objects differ in shape.
 */
function canShare(paragraph: ParagraphBlock): boolean {
  for (const key in paragraph) if (OWN_CONTEXT.has(key) || key.startsWith(TABLE_CONTEXT)) return false
  return true
}

const OWN_CONTEXT: ReadonlySet<string> = new Set(['numbering', 'listId', '__unprintedListLayout'])
const TABLE_CONTEXT = '__layoutTable'

function isInTable(paragraph: ParagraphBlock): boolean {
  for (const key in paragraph) if (key.startsWith(TABLE_CONTEXT)) return true
  return false
}

const BASE_TEXT_FORMAT: TextFormat = { fontSizePt: 10 }

function defaultTextFormat(
  styles: readonly WordStyle[],
  style: WordStyle | undefined,
  paragraph: ParagraphBlock,
): TextFormat {
  if (!style || isInTable(paragraph)) return resolveTableTextFormat(style, paragraph, BASE_TEXT_FORMAT)
  const { textFormats } = sheetOf(styles)
  let format = textFormats.get(style.id)
  if (!format) textFormats.set(style.id, (format = resolveTableTextFormat(style, paragraph, BASE_TEXT_FORMAT)))
  return format
}

function workOutFormats(styles: readonly WordStyle[], paragraph: ParagraphBlock): ResolvedFormats {
  const style = resolveStyle(styles, paragraphStyleId(paragraph, styles))
  const { __layoutTableParagraphFormat: tableFormat } = paragraph as TableContext
  const own = paragraph.format
  const unprinted = unprintedListLayout(paragraph)
  let styleLayer = applyTableStyleDefaults(style, style?.paragraphFormat, tableFormat)
  const leavesList = !unprinted && hasValue(own.listLevel) && !paragraph.listId && !paragraph.numbering && !own.listType
  if (leavesList) {
    const {
      leftIndentPt: _l,
      __leftIndentChars: _lc,
      firstLineIndentPt: _f,
      __firstLineIndentChars: _fc,
      ...rest
    } = styleLayer
    styleLayer = rest
  }
  const textFormat = defaultTextFormat(styles, style, paragraph)
  const format: Mutable<ParagraphFormat> = mergeFormats<ParagraphFormat>(
    styleLayer,
    unprinted && {
      leftIndentPt: unprinted.leftIndentPt,
      rightIndentPt: unprinted.rightIndentPt,
      firstLineIndentPt: unprinted.firstLineIndentPt,
    },
    own,
  )
  if (format.shading === 'auto') delete format.shading
  if (own.tabStops) format.tabStops = mergeTabStops(styleLayer.tabStops, own.tabStops)
  applyCharacterIndents(format, styles, paragraph, textFormat)
  if (unprinted?.tabFollowsEmptyMarker && (format.firstLineIndentPt ?? 0) < 0) {
    const indent = format.leftIndentPt ?? 0
    const stop = nextTabStop(format, indent + format.firstLineIndentPt!, DEFAULT_TAB_PT)
    format.firstLineIndentPt = Math.min(indent, stop.positionPt) - indent
  }
  if (format.autoSpaceBefore) format.spaceBeforePt = AUTO_SPACING_PT
  else if ((format.__spaceBeforeLines ?? 0) > 0) format.spaceBeforePt = (LINE_PT * format.__spaceBeforeLines!) / 100
  if (format.autoSpaceAfter) format.spaceAfterPt = AUTO_SPACING_PT
  else if ((format.__spaceAfterLines ?? 0) > 0) format.spaceAfterPt = (LINE_PT * format.__spaceAfterLines!) / 100
  return { paragraphFormat: format, textFormat }
}

type Mutable<T> = { -readonly [Key in keyof T]: T[Key] }

/** The indents of a list whose marker isn't printed, while the paragraph still belongs to that list. */
function unprintedListLayout(paragraph: ParagraphBlock): ParagraphBlock['__unprintedListLayout'] {
  const layout = paragraph.__unprintedListLayout
  if (!layout || paragraph.numbering || paragraph.format.listType) return undefined
  const applies =
    layout.listId === undefined
      ? !paragraph.listId && paragraph.styleId === layout.styleId
      : paragraph.listId
        ? paragraph.listId === layout.listId && paragraph.listLevel === layout.listLevel
        : layout.listLevel !== undefined && paragraph.format.listLevel === layout.listLevel
  return applies ? layout : undefined
}

/** Indents given in characters, turned into points by the size of the text that they indent. None leaves the points. */
function applyCharacterIndents(
  format: Mutable<ParagraphFormat>,
  styles: readonly WordStyle[],
  paragraph: ParagraphBlock,
  textFormat: TextFormat,
): void {
  const { __leftIndentChars: left, __rightIndentChars: right, __firstLineIndentChars: first } = format
  if (first) format.firstLineIndentPt = first * firstVisibleSize(styles, paragraph, textFormat)
  if (left || right) {
    const width = characterWidth(styles)
    if (left) format.leftIndentPt = left * width
    if (right) format.rightIndentPt = right * width
  }
  const hangs = (format.firstLineIndentPt ?? 0) < 0
  if (paragraph.numbering?.suffix === 'tab' && !format.rightToLeft && left && Number.isFinite(left) && hangs) {
    format.leftIndentPt = (format.leftIndentPt ?? 0) - format.firstLineIndentPt!
  }
}

function firstVisibleSize(styles: readonly WordStyle[], paragraph: ParagraphBlock, textFormat: TextFormat): number {
  const find = (nodes: readonly InlineNode[]): TextFormat | undefined => {
    for (const node of nodes) {
      if (isDeletion(node)) continue
      if (node.type === 'text') {
        const format = node.text.trim() ? resolveRunTextFormat(styles, node.format, textFormat) : undefined
        if (format && !format.hidden) return format
      } else {
        const format = find(childrenOf(node) ?? [])
        if (format) return format
      }
    }
    return undefined
  }
  const format = find(paragraph.children) ?? resolveRunTextFormat(styles, paragraph.__paragraphMarkFormat, textFormat)
  return format.fontSizePt ?? 10
}

function characterWidth(styles: readonly WordStyle[]): number {
  const sheet = sheetOf(styles)
  if (sheet.characterWidth === undefined) {
    const normal = styles.findLast(isNormal)
    const size = resolveStyle(styles, normal?.id ?? 'Normal')?.textFormat?.fontSizePt
    sheet.characterWidth = size !== undefined && Number.isFinite(size) && size > 0 ? size : 12
  }
  return sheet.characterWidth
}

/** A paragraph's default text format over a base, inside a table or outside. */
export function resolveTableTextFormat(
  style: WordStyle | undefined,
  paragraph: ParagraphBlock,
  base: TextFormat,
): TextFormat {
  const { __layoutTableTextFormat: tableFormat, __layoutTableFontSizePt: tableSize } = paragraph as TableContext
  const own = style?.textFormat?.fontSizePt
  const yields = own === undefined || own === style?.__docxDocumentDefaultFontSizePt
  return mergeFormats<TextFormat>(
    base,
    applyTableStyleDefaults(style, style?.textFormat, tableFormat),
    tableSize !== undefined && yields ? { fontSizePt: tableSize } : undefined,
  )
}

export function resolveRunTextFormat(
  styles: readonly WordStyle[],
  run: TextFormat | undefined,
  paragraphTextFormat?: TextFormat,
): TextFormat {
  const style = resolveStyle(styles, run?.characterStyleId)
  const characterFormat = style && styleKind(style) === 'character' ? style.textFormat : undefined
  if (!characterFormat && !paragraphTextFormat) return run ?? {}
  const format = mergeFormats<TextFormat>(paragraphTextFormat, characterFormat, run)
  return format.rightToLeft ? { ...format, ...complexTextFormat(format, format) } : format
}

/** What a run from right to left takes from its paragraph's styles, where they have it for such text. */
export function complexTextFormat(run: TextFormat, { __complexFontSizePt, ...format }: TextFormat): TextFormat {
  if (!run.rightToLeft) return {}
  const [bold, italic] = [format.__complexBold, format.__complexItalic]
  return {
    ...(__complexFontSizePt !== undefined && { fontSizePt: __complexFontSizePt }),
    ...(typeof bold === 'boolean' && { bold }),
    ...(typeof italic === 'boolean' && { italic }),
  }
}

/** Whether a paragraph's styles keep looks of their own for text from right to left. */
export const hasLooksForBothWays = (textFormat: TextFormat): boolean =>
  Object.keys(complexTextFormat({ rightToLeft: true }, textFormat)).length > 0

export function lineHeightRule(paragraph: ParagraphBlock, format: ParagraphFormat): LineHeightRule | undefined {
  return paragraph.lineHeightRule ?? (hasValue(format.lineSpacing) ? undefined : format.__docxStyleLineHeightRule)
}

/** A change laid over a format. Spacing set in points ends spacing in lines and automatic spacing on that side. */
export function mergeParagraphSpacing(format: ParagraphFormat, change: ParagraphFormat): ParagraphFormat {
  return {
    ...format,
    ...change,
    ...(change.spaceBeforePt !== undefined && { __spaceBeforeLines: 0, autoSpaceBefore: false }),
    ...(change.spaceAfterPt !== undefined && { __spaceAfterLines: 0, autoSpaceAfter: false }),
  }
}

/** In points, the spacing that a paragraph itself gives in lines or as automatic. */
export function resolvedSpacingPoints(
  styles: readonly WordStyle[],
  paragraph: ParagraphBlock,
): Pick<ParagraphFormat, 'spaceBeforePt' | 'spaceAfterPt'> {
  const own = paragraph.format
  const { paragraphFormat: format } = resolveParagraphFormats(styles, paragraph)
  return {
    ...((own.autoSpaceBefore || own.__spaceBeforeLines) && { spaceBeforePt: format.spaceBeforePt ?? 0 }),
    ...((own.autoSpaceAfter || own.__spaceAfterLines) && { spaceAfterPt: format.spaceAfterPt ?? 0 }),
  }
}

const SPACING_KEYS = [
  'lineSpacing',
  'spaceBeforePt',
  'spaceAfterPt',
  'autoSpaceBefore',
  'autoSpaceAfter',
  '__spaceBeforeLines',
  '__spaceAfterLines',
] as const

export function sameLineSpacing(a: ParagraphFormat, b: ParagraphFormat): boolean {
  return SPACING_KEYS.every((key) => a[key] === b[key])
}

export function isGeneratedListKind(list: { readonly kind: string }): boolean {
  return ['tableOfContents', 'listOfTables', 'listOfFigures'].includes(list.kind)
}
