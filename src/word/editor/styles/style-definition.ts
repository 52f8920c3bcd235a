import { isEqual } from '@/schema'
import { expandFontFamilyStack } from '@/text/fonts'
import type { CSSProperties } from 'vue'
import {
  chosenFont,
  colorCss,
  defaultStyles,
  type DocxCommand,
  findParagraph,
  fontsByScript,
  formatRuns,
  paragraphStyleId,
  resolveStyle,
  styleKind,
  type ParagraphBlock,
  type ParagraphFormat,
  type TextFormat,
  type WordDocument,
  type WordStyle,
  withTextChange,
} from '@/word/model'
import type { SelectionFormat } from '../formatting/paragraph-formatting'
import { pickDefined } from '../formatting/text-formatting'
import type { StyleDraft } from './style-state'

/** Ids without their blanks, in the order in which people look for them. */
const GALLERY_ORDER = [
  'Normal',
  'Heading1',
  'Heading2',
  'Heading3',
  'Heading4',
  'Title',
  'Subtitle',
  'Quote',
  'Heading5',
  'Heading6',
]

const rankOf = ({ id }: WordStyle) => {
  const rank = GALLERY_ORDER.indexOf(id.replace(/\s/g, ''))
  return rank < 0 ? GALLERY_ORDER.length : rank
}

/** The paragraph styles, the usual ones first, the others by name. */
export const orderStyles = (styles: readonly WordStyle[]): WordStyle[] =>
  styles
    .filter((style) => styleKind(style) === 'paragraph')
    .sort((a, b) => rankOf(a) - rankOf(b) || a.name.localeCompare(b.name))

const hexColor = (color: string) => `#${color.replace(/^#/, '')}`

/** Dark letters are lighter on dark ground, unless the style brings a ground of its own. */
const readableColor = (color: string, ground: string | undefined) =>
  ground ? hexColor(color) : `light-dark(${hexColor(color)}, color-mix(in oklab, ${hexColor(color)} 40%, white))`

/** Draws a sample of a style, no larger than given in pixels. */
export function stylePreview(styles: readonly WordStyle[], style: WordStyle, largest = 22): CSSProperties {
  const { textFormat = {}, paragraphFormat = {} } = resolveStyle(styles, style.id) ?? style
  const { fontFamily, fontSizePt, bold, italic, color, underline } = textFormat
  const ground = colorCss(paragraphFormat.shading)
  return {
    ...(fontFamily ? { fontFamily: expandFontFamilyStack(fontFamily) } : {}),
    ...(fontSizePt ? { fontSize: `${Math.min(largest, Math.max(10, fontSizePt))}px` } : {}),
    ...(bold ? { fontWeight: 700 } : {}),
    ...(italic ? { fontStyle: 'italic' } : {}),
    ...(color && color !== 'auto' ? { color: readableColor(color, ground) } : {}),
    ...(underline && underline !== 'none' ? { textDecoration: 'underline' } : {}),
    ...(ground ? { backgroundColor: ground } : {}),
    ...(paragraphFormat.alignment
      ? { textAlign: paragraphFormat.alignment as NonNullable<CSSProperties['textAlign']> }
      : {}),
  }
}

const TEXT_KEYS = [
  'fontSizePt',
  'bold',
  'italic',
  'underline',
  'strikethrough',
  'doubleStrikethrough',
  'superscript',
  'subscript',
  'color',
  'highlight',
  'language',
] as const satisfies readonly (keyof TextFormat)[]
const PARAGRAPH_KEYS = [
  'alignment',
  'leftIndentPt',
  'rightIndentPt',
  'firstLineIndentPt',
  'spaceBeforePt',
  'spaceAfterPt',
  'lineSpacing',
  'keepWithNext',
  'keepLinesTogether',
  'pageBreakBefore',
  'widowControl',
  'contextualSpacing',
  'rightToLeft',
  'borderPreset',
  'shading',
] as const satisfies readonly (keyof ParagraphFormat)[]

/** What a value is where no style says it. */
const UNSAID: Readonly<Record<string, unknown>> = {
  bold: false,
  italic: false,
  underline: 'none',
  strikethrough: false,
  doubleStrikethrough: false,
  superscript: false,
  subscript: false,
  color: '000000',
  alignment: 'left',
  leftIndentPt: 0,
  rightIndentPt: 0,
  firstLineIndentPt: 0,
  spaceBeforePt: 0,
  spaceAfterPt: 0,
  lineSpacing: 1,
  keepWithNext: false,
  keepLinesTogether: false,
  pageBreakBefore: false,
  widowControl: true,
  contextualSpacing: false,
  rightToLeft: false,
}

function valueIn(format: object, key: string) {
  const value = (format as Readonly<Record<string, unknown>>)[key] ?? UNSAID[key]
  if (typeof value !== 'string' || key !== 'color') return value
  return value === 'auto' ? UNSAID.color : value.replace(/^#/, '').toUpperCase()
}

/** What a look says otherwise than another one, which stays in force for the rest. */
function differences<Format extends object>(
  look: object,
  from: object,
  keys: readonly (keyof Format & string)[],
): Format {
  const other = keys.filter((key) => !isEqual(valueIn(look, key), valueIn(from, key)))
  return Object.fromEntries(
    other.flatMap((key) => {
      const value = (look as Readonly<Record<string, unknown>>)[key] ?? UNSAID[key]
      return value === undefined ? [] : [[key, value]]
    }),
  ) as Format
}

/** Fonts that a look has otherwise than another one, script by script. */
function otherFonts(look: TextFormat, from: TextFormat): Pick<TextFormat, 'fontFamily' | 'fontSlots'> {
  const usual: Readonly<Record<string, string | undefined>> = { ...fontsByScript(from) }
  const other = Object.entries(fontsByScript(look)).filter(([slot, font]) => font !== usual[slot])
  return other.length > 0 ? { fontFamily: look.fontFamily, fontSlots: Object.fromEntries(other) } : {}
}

/** The selected text as a style describes it; nothing without a selected paragraph. */
function lookOfSelection(document: WordDocument, blockId: string | undefined, format: SelectionFormat) {
  const paragraph = blockId === undefined ? undefined : findParagraph(document, blockId)
  if (!paragraph) return undefined
  const current = resolveStyle(document.styles, paragraphStyleId(paragraph, document.styles))
  const given = Object.fromEntries(Object.entries(format).filter(([, value]) => value !== undefined && value !== null))
  return { ...current?.paragraphFormat, ...current?.textFormat, ...given } as SelectionFormat
}

/** A style that looks as the selected text does from now on. What no text shows, such as its list and level, stays. */
export function styleLikeSelection(
  document: WordDocument,
  blockId: string | undefined,
  format: SelectionFormat,
  style: WordStyle,
): WordStyle | undefined {
  const look = lookOfSelection(document, blockId, format)
  if (!look) return undefined
  const { textFormat = {}, paragraphFormat = {} } = resolveStyle(document.styles, style.id) ?? style
  const text = { ...differences<TextFormat>(look, textFormat, TEXT_KEYS), ...otherFonts(look, textFormat) }
  return {
    ...style,
    textFormat: withTextChange(style.textFormat ?? {}, text),
    paragraphFormat: {
      ...style.paragraphFormat,
      ...differences<ParagraphFormat>(look, paragraphFormat, PARAGRAPH_KEYS),
    },
  }
}

/** What a style says as a paragraph of it does, that paragraph says no longer: it follows the style from now on. */
export function leaveToStyle({ id, children, format = {} }: ParagraphBlock, style: WordStyle): DocxCommand[] {
  const shared = (own: object, given: object = {}, keys: readonly string[]) => {
    const same = keys.filter((key) => key in own && key in given && isEqual(valueIn(own, key), valueIn(given, key)))
    return same.length > 0 ? Object.fromEntries(same.map((key) => [key, null])) : undefined
  }
  const paragraph = shared(format, style.paragraphFormat, PARAGRAPH_KEYS)
  return [
    ...(paragraph ? [{ type: 'paragraph.format', blockIds: [id], format: paragraph } as const] : []),
    ...formatRuns(children).flatMap(({ start, end, format: own }): DocxCommand[] => {
      const text = shared(own, style.textFormat, ['fontFamily', ...TEXT_KEYS])
      const range = { anchor: { blockId: id, offset: start }, focus: { blockId: id, offset: end } }
      return text ? [{ type: 'text.format', range, format: text }] : []
    }),
  ]
}

/** A new style with the look of the selected text. */
export function styleFromSelection(
  document: WordDocument,
  blockId: string | undefined,
  format: SelectionFormat,
  named: Pick<WordStyle, 'id' | 'name'>,
): WordStyle {
  const look = lookOfSelection(document, blockId, format) ?? {}
  return {
    ...named,
    quickStyle: true,
    textFormat: pickDefined<TextFormat>(look, ['fontFamily', 'fontSlots', ...TEXT_KEYS]),
    paragraphFormat: pickDefined<ParagraphFormat>(look, PARAGRAPH_KEYS),
  }
}

/** A style that only says what its base doesn't, so that it follows changes of that. */
export function withoutInherited(styles: readonly WordStyle[], style: WordStyle): WordStyle {
  const { textFormat = {}, paragraphFormat = {} } = resolveStyle(styles, style.basedOn) ?? {}
  return {
    ...style,
    textFormat: {
      ...differences<TextFormat>(style.textFormat ?? {}, textFormat, TEXT_KEYS),
      ...otherFonts(style.textFormat ?? {}, textFormat),
    },
    paragraphFormat: differences<ParagraphFormat>(style.paragraphFormat ?? {}, paragraphFormat, PARAGRAPH_KEYS),
  }
}

/** An id of letters and digits that no style of the document has. */
export function newStyleId(styles: readonly WordStyle[], name: string): string {
  const base = `Custom${name.replace(/[^A-Za-z0-9]/g, '') || 'Style'}`.slice(0, 58)
  const isTaken = (id: string) => styles.some((style) => style.id === id)
  let id = base
  for (let number = 2; isTaken(id); number++) id = `${base}${number}`
  return id
}

/** What the dialog starts with: the style as it looks, or the selected text for a new style without a model. */
export function styleDraftOf(
  styles: readonly WordStyle[],
  style: WordStyle | undefined,
  selected: SelectionFormat,
  newName: string | undefined,
): StyleDraft {
  const resolved = style && (resolveStyle(styles, style.id) ?? style)
  const text: TextFormat = resolved ? (resolved.textFormat ?? {}) : selected
  const paragraph: ParagraphFormat = resolved ? (resolved.paragraphFormat ?? {}) : selected
  const rule = paragraph.lineSpacing === undefined ? paragraph.__docxStyleLineHeightRule : undefined
  return {
    name: newName ?? style?.name ?? '',
    basedOn: newName === undefined ? (style?.basedOn ?? '') : (style?.basedOn ?? selected.styleId ?? 'Normal'),
    nextStyleId: style?.nextStyleId ?? 'Normal',
    quick: newName !== undefined || style?.quickStyle !== false,
    fontFamily: text.fontFamily ?? 'Aptos',
    fontSize: String(text.fontSizePt ?? 12),
    bold: text.bold === true,
    italic: text.italic === true,
    underline: !!text.underline && text.underline !== 'none',
    color: text.color && text.color !== 'auto' ? hexColor(text.color) : '#000000',
    alignment: paragraph.alignment ?? 'left',
    lineSpacing: rule ? `${rule.rule === 'atLeast' ? '≥ ' : ''}${rule.pt} pt` : String(paragraph.lineSpacing ?? 1.15),
  }
}

/** The style that a saved dialog asks for. Of `base` only what the person changed is changed. */
export function styleOfDraft(base: WordStyle, draft: StyleDraft, opened: StyleDraft): WordStyle {
  const isChanged = (field: keyof StyleDraft) => draft[field] !== opened[field]
  const { __docxDocumentDefaultFontSizePt, basedOn: _base, nextStyleId: _next, ...rest } = base
  const size = Number(draft.fontSize)
  const text: TextFormat = {
    ...withTextChange(base.textFormat ?? {}, isChanged('fontFamily') ? chosenFont(draft.fontFamily) : {}),
    ...(isChanged('fontSize') ? { fontSizePt: Number.isFinite(size) && size > 0 ? size : 12 } : {}),
    ...(isChanged('bold') ? { bold: draft.bold } : {}),
    ...(isChanged('italic') ? { italic: draft.italic } : {}),
    ...(isChanged('underline') ? { underline: draft.underline ? 'single' : 'none' } : {}),
    ...(isChanged('color') ? { color: draft.color.replace(/^#/, '') } : {}),
  }
  const spacing = Number(draft.lineSpacing)
  const paragraph: ParagraphFormat = {
    ...base.paragraphFormat,
    ...(isChanged('alignment') ? { alignment: draft.alignment } : {}),
    ...(isChanged('lineSpacing') && spacing > 0 ? { lineSpacing: spacing } : {}),
  }
  return {
    ...rest,
    ...(__docxDocumentDefaultFontSizePt !== undefined && !isChanged('fontSize')
      ? { __docxDocumentDefaultFontSizePt }
      : {}),
    name: isChanged('name') ? draft.name.trim() : base.name,
    ...(draft.basedOn && draft.basedOn !== base.id ? { basedOn: draft.basedOn } : {}),
    ...(draft.nextStyleId ? { nextStyleId: draft.nextStyleId } : {}),
    quickStyle: draft.quick,
    textFormat: text,
    paragraphFormat: paragraph,
  }
}

/**
 * The heading that new documents have, for one whose maker left it out. It takes the letters of the text around it.
 */
export function headingFor(styles: readonly WordStyle[], level: number): WordStyle {
  const name = `Heading ${level}`
  const { id, basedOn, nextStyleId, textFormat, ...style } = defaultStyles().find((one) => one.name === name)!
  const { fontFamily: _, ...look } = textFormat ?? {}
  const isKnown = (other: string | undefined) => styles.some((one) => one.id === other)
  return {
    ...style,
    id: isKnown(id) ? newStyleId(styles, name) : id,
    textFormat: look,
    ...(isKnown(basedOn) && { basedOn }),
    ...(isKnown(nextStyleId) && { nextStyleId }),
  }
}
