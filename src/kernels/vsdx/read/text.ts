/*
 * Turns the text cells of a shape into the text fields of the diagram model: one string, its main
 * format and alignment, and separate runs where those can't describe everything. readText drives
 * it: marksOf finds the marks, from the master if the shape writes none, piecesOf cuts them by
 * character and paragraph row, and the cells of those rows give the formats. For each field mark
 * shownFieldAt tells what the formula computes; where that isn't understood, the field becomes
 * ordinary text. Nothing is kept between calls.
 */
import {
  roundLength,
  vsdxDeepEqual,
  type VsdxPageField,
  type VsdxParagraphFormat,
  type VsdxTextAlignment,
  type VsdxTextFormat,
  type VsdxTextRun,
} from '@/diagram/model'
import { cellColor } from '../sheet/palette'
import type { TextMark } from '../sheet/sheet'
import { isSet, numberOf, type ShapeCells } from '../sheet/shape-cells'
import { isDateFormula } from './dates'
import { fieldText } from './field-text'
import { type Paints, themeOf } from './paint'
import { withoutGaps } from './record'

export interface TextPaints extends Paints {
  /** Fonts that cells name by number. */
  readonly fonts: ReadonlyMap<string, string>
}

/**
 * A default is left out instead of being stated: no `text` without pieces, no `textAlignment` when
 * centred, no `textRuns` when `textFormat` and the alignment say it all.
 */
export interface TextFields {
  text?: string
  textRuns?: readonly VsdxTextRun[]
  textFormat?: VsdxTextFormat
  textAlignment?: VsdxTextAlignment
}

/**
 * Per inch, for the indents of paragraphs: 0.25 becomes 24.
 */
const PIXELS = 96
/**
 * The position is the number in the Bullet cell, so the order matters. The empty text at 0 ends up
 * as no bullet.
 */
export const BULLETS: readonly string[] = ['', '•', '◆', '■', '❑', '❖', '➢', '✓']
/**
 * By the number in the HorzAlign cell; 3 and 4 are shown as left.
 */
const ALIGNMENTS: readonly VsdxTextAlignment[] = ['left', 'center', 'right', 'left', 'left']

/** Characters of one format. */
interface Piece {
  /**
   * Not readonly, because piecesOf appends to the last piece and cuts the closing line break off
   * it.
   */
  text: string
  readonly character: string
  readonly paragraph: string
  readonly field?: ShownField
}

/** What a field of a text shows that can change. */
export type ShownField = Pick<VsdxTextRun, 'pageField' | 'dataField'>

/** The text as it is written, or inherited. */
export function marksOf(shape: ShapeCells): readonly TextMark[] {
  // A text of the shape's own replaces the inherited one as a whole, even if it has no marks.
  // Otherwise the search goes on from master to master.
  const { text, sections } = shape.sheet
  if (text) return text
  const inherited = shape.master ? marksOf(shape.master) : []
  // What fields show that differs from the master is written beside the text.
  return inherited.map((mark) => {
    if (typeof mark === 'string' || mark.kind !== 'fld') return mark
    const { row } = mark
    // Looks only at what this shape's own sheet writes. Without a value there, the mark keeps the
    // text that the master shows.
    const value = sections.get('Field')?.rows.get(row)?.cells.get('Value')?.value
    if (value === undefined) return mark
    const format = shape.rowText('Field', row, 'Format')
    return { ...mark, text: fieldText(value, format, shape.rowUnit('Field', row, 'Value')) }
  })
}

/** What computes the fields of a page. */
export const PAGE_FIELDS: Readonly<Record<VsdxPageField, string>> = {
  number: 'PAGENUMBER()',
  name: 'PAGENAME()',
  count: 'PAGECOUNT()',
}

/** The field that a row of the shape computes; nothing for one whose value never changes here. */
export function shownFieldAt(shape: ShapeCells, row: string): ShownField | undefined {
  const formula = shape.formulaAt('Field', row, 'Value')
  if (!formula) return undefined
  // The whole formula has to match: PAGENUMBER() is found, PAGENUMBER()+1 isn't, and as
  // joinedParts can't read that either, it stays fixed text.
  const [pageField] = Object.entries(PAGE_FIELDS).find(([, one]) => one === formula) ?? []
  if (pageField) return { pageField: pageField as VsdxPageField }
  if (isDateFormula(formula)) return dateFieldAt(shape, row, formula)
  const parts = joinedParts(formula)
  // The first property decides whose shape data is meant. A formula of words alone has none, so
  // there is no owner and no field.
  const [first] = parts.flatMap(({ property }) => property ?? [])
  const owner = first && (first.sheet ? groupAround(shape, Number(first.sheet)) : shape)
  const isKnown = (key: string) => owner?.rows('Property').some((one) => one.key === key)
  // All properties must come from the same shape as the first and exist there as rows, since the
  // result can name only one owner.
  if (!owner || parts.some(({ property: one }) => one && (one.sheet !== first.sheet || !isKnown(one.key)))) {
    return undefined
  }
  const [format, unit] = [shape.rowText('Field', row, 'Format'), shape.rowUnit('Field', row, 'Value')]
  const field = { name: dataNameAt(owner, first.key), ofGroup: owner !== shape || undefined, format, unit }
  if (parts.length === 1) return { dataField: withoutGaps(field) }
  const joined = parts.map(({ text, property }) => (property ? { name: dataNameAt(owner, property.key) } : { text }))
  // A property without a value joins as an empty text. If Prop.A holds 5, the formula "No.
  // "&Prop.A gives "No. 5", and the field stays computable only if exactly this is its stored
  // value.
  const valueOf = ({ text, property }: JoinedPart) =>
    !property
      ? text
      : owner.isUnsetAt('Property', property.key, 'Value')
        ? ''
        : owner.rowText('Property', property.key, 'Value')
  // Values that are joined in a way of their own, as lengths with their units, can't be joined anew.
  const isPlain = parts.map(valueOf).join('') === shape.rowText('Field', row, 'Value')
  return isPlain ? { dataField: withoutGaps({ ...field, joined }) } : undefined
}

/** Dates in formats or languages that aren't known here stay as they are. */
function dateFieldAt(shape: ShapeCells, row: string, name: string): ShownField | undefined {
  const date = shape.rowText('Field', row, 'Value') ?? ''
  const [format, unit] = [shape.rowText('Field', row, 'Format'), shape.rowUnit('Field', row, 'Value')]
  // Formats the stored date as a trial: only if that gives the very text which the field's mark
  // shows does fieldText know the format and language, and the date can change.
  const isKnown = marksOf(shape).some(
    (mark) =>
      typeof mark !== 'string' &&
      mark.kind === 'fld' &&
      mark.row === row &&
      mark.text === fieldText(date, format, unit),
  )
  return isKnown ? { dataField: withoutGaps({ name, format, unit, date }) } : undefined
}

/**
 * Has either `text` or `property`. Without `sheet`, the property is one of the shape that holds
 * the formula.
 */
interface JoinedPart {
  readonly text?: string
  readonly property?: { readonly sheet?: string; readonly key: string }
}

/** The words and shape data that a formula puts one behind the other, often only one; none for other formulas. */
function joinedParts(formula: string): readonly JoinedPart[] {
  // Sticky, so each match begins where the one before ended and nothing is skipped. The last group
  // is "&" between two parts and empty at the end of the formula.
  const part = /\s*(?:"((?:[^"]|"")*)"|CHAR\((\d{1,5})\)|(?:Sheet\.(\d+)!)?Prop\.(\w+?)(?:\.Value)?)\s*(&(?!$)|$)/gy
  const found = [...formula.matchAll(part)]
  // Unless the last match reached the end, something in the formula wasn't understood:
  // Prop.A&UPPER(Prop.B) stops after "&" and gives no parts at all, not half of them.
  if (found.at(-1)?.[5] !== '') return []
  return found.map(([, words, character, sheet, key]) => {
    if (key !== undefined) return { property: { ...(sheet && { sheet }), key } }
    // CHAR(10) becomes a line feed; within quotes, two quotes stand for one.
    return { text: words === undefined ? String.fromCharCode(Number(character)) : words.replaceAll('""', '"') }
  })
}

/** The group that a formula of a member names by its number, in the file or in the master. */
function groupAround({ parent }: ShapeCells, number: number): ShapeCells | undefined {
  // Goes outwards one group at a time. Beyond the outermost there is no parent, the result is
  // undefined, and shownFieldAt gives up the field.
  if (!parent || parent.id === number || parent.master?.id === number) return parent
  return groupAround(parent, number)
}

/** The name by which a row of shape data is known. */
export const dataNameAt = (shape: ShapeCells, row: string): string => shape.rowText('Property', row, 'LocalName') || row

function piecesOf(marks: readonly TextMark[], fieldOf: (row: string) => ShownField | undefined): Piece[] {
  const pieces: Piece[] = []
  // Row 0 counts for both until a mark names another; a mark holds for everything after it.
  let [character, paragraph] = ['0', '0']
  for (const mark of marks) {
    if (typeof mark !== 'string' && mark.kind !== 'fld') {
      if (mark.kind === 'cp') character = mark.row
      else if (mark.kind === 'pp') paragraph = mark.row
      continue
    }
    // U+2028 is a line break within a paragraph.
    const text = (typeof mark === 'string' ? mark : mark.text).replaceAll(/\r\n?|\u2028/g, '\n')
    const field = typeof mark === 'string' ? undefined : fieldOf(mark.row)
    const last = pieces.at(-1)
    // A field gets a piece of its own, so that text beside it isn't replaced when its value
    // changes. It is kept without text too, unless it comes last.
    if (field) pieces.push({ text, character, paragraph, field })
    else if (last && !last.field && last.character === character && last.paragraph === paragraph) last.text += text
    else if (text) pieces.push({ text, character, paragraph })
  }
  // The file ends each text with a line break that isn't shown.
  const last = pieces.at(-1)
  // Only one break goes; further ones before it are empty lines that were typed.
  if (last?.text.endsWith('\n')) last.text = last.text.slice(0, -1)
  // A text that was nothing but the closing break thus has no pieces, and readText sets no `text`.
  if (last && !last.text) pieces.pop()
  return pieces
}

export function readText(shape: ShapeCells, paints: TextPaints): TextFields {
  // Hidden text counts as none, but its format and alignment are still read below.
  const pieces = piecesOf(shape.isOn('HideText') ? [] : marksOf(shape), (row) => shownFieldAt(shape, row))
  const first = pieces[0]
  // Without pieces, the first row of the section gives the format, or row 0 if there are no rows.
  const rowOf = (section: 'Character' | 'Paragraph') => shape.rows(section)[0]?.key ?? '0'
  const textFormat = readFormat(shape, first?.character ?? rowOf('Character'), paints)
  const textAlignment = readAlignment(shape, first?.paragraph ?? rowOf('Paragraph'))
  const fields: TextFields = {}
  if (pieces.length) fields.text = pieces.map((piece) => piece.text).join('')
  const runs = pieces.map(({ text, character, paragraph, field }): VsdxTextRun => {
    const paragraphFormat = readParagraph(shape, paragraph)
    const alignment = readAlignment(shape, paragraph)
    return {
      text,
      format: character === first!.character ? textFormat : readFormat(shape, character, paints),
      ...(paragraphFormat && { paragraphFormat }),
      ...(alignment !== textAlignment && { textAlignment: alignment }),
      ...field,
    }
  })
  // Formats are compared by content, as two different rows may hold the same one. A single run
  // with something of its own makes all runs necessary.
  const isPlain = runs.every(
    (run) =>
      !run.paragraphFormat &&
      !run.textAlignment &&
      !run.pageField &&
      !run.dataField &&
      vsdxDeepEqual(run.format, textFormat),
  )
  if (!isPlain) fields.textRuns = runs
  fields.textFormat = textFormat
  if (textAlignment !== 'center') fields.textAlignment = textAlignment
  return fields
}

function readAlignment(shape: ShapeCells, row: string): VsdxTextAlignment {
  // A missing cell counts as 1, and a number beyond the list gives centre as well. readText leaves
  // exactly this value out.
  return ALIGNMENTS[numberOf(shape.formatText('Paragraph', row, 'HorzAlign')) ?? 1] ?? 'center'
}

function readFormat(shape: ShapeCells, row: string, paints: TextPaints): VsdxTextFormat {
  const text = (name: string) => shape.formatText('Character', row, name)
  const number = (name: string) => numberOf(text(name))
  // A sum of flags: 1 bold, 2 italic, 4 underlined, 8 small capitals. 5 is bold with a single
  // underline.
  const style = number('Style') ?? 0
  const scale = number('FontScale')
  const transparency = number('ColorTrans') ?? 0
  // Undefined instead of false, since `??` below goes on to the double variant of a line only
  // then.
  const isOn = (name: string) => isSet(text(name)) || undefined
  // Size is in inches: the default of 1/6 makes 12 points. Case and Pos pick from short lists,
  // where 0 and numbers beyond the end both mean nothing special.
  return withoutGaps<VsdxTextFormat>({
    fontFamily: fontOf(shape, text('Font'), paints),
    fontSizePt: roundLength((number('Size') ?? 1 / 6) * 72),
    bold: (style & 1) !== 0 || undefined,
    italic: (style & 2) !== 0 || undefined,
    underline: isOn('DblUnderline') ? 'double' : (style & 4) !== 0 ? 'single' : undefined,
    strikethrough: isOn('Strikethru') ?? isOn('DoubleStrikethrough'),
    overline: isOn('Overline') ?? isOn('DoubleOverline'),
    smallCaps: (style & 8) !== 0 || undefined,
    color: textColor(shape, text('Color'), paints),
    opacity: transparency > 0 ? roundLength(1 - transparency) : undefined,
    fontScale: scale !== undefined && scale > 0 && scale !== 1 ? scale : undefined,
    caps: ([undefined, 'all', 'initial'] as const)[number('Case') ?? 0],
    position: ([undefined, 'superscript', 'subscript'] as const)[number('Pos') ?? 0],
  })
}

function fontOf(shape: ShapeCells, font: string | undefined, paints: TextPaints): string | undefined {
  if (font === undefined || font === 'Themed') {
    // If the theme has no font, a cell that asks for it gets Calibri, while a missing cell leaves
    // the font open.
    return themeOf(shape, paints, 'Font')?.theme.font ?? (font ? 'Calibri' : undefined)
  }
  // Digits alone are a number in the table of fonts, and one that isn't listed there leaves the
  // font open.
  return /^\d+$/.test(font) ? paints.fonts.get(font) : font
}

function textColor(shape: ShapeCells, color: string | undefined, paints: TextPaints): string {
  const own = cellColor(color, paints.colors)
  if (own) return own
  // Only a cell that says "Themed" takes the theme's colour. One that is missing or can't be read
  // becomes black.
  const worn = color === 'Themed' ? themeOf(shape, paints, 'Font') : undefined
  const themed = worn?.theme.textColor(worn.choice)
  return worn && themed ? worn.theme.standingOut(themed, 'text', worn.variation).color : '#000000'
}

function readParagraph(shape: ShapeCells, row: string): VsdxParagraphFormat | undefined {
  const number = (name: string) => numberOf(shape.formatText('Paragraph', row, name)) ?? 0
  // An indent of 0 is dropped like a missing one.
  const inPixels = (name: string) => roundLength(number(name) * PIXELS) || undefined
  const format = withoutGaps<VsdxParagraphFormat>({
    bullet: shape.formatText('Paragraph', row, 'BulletStr') || BULLETS[number('Bullet')] || undefined,
    indentLeftPx: inPixels('IndLeft'),
    indentRightPx: inPixels('IndRight'),
    indentFirstPx: inPixels('IndFirst'),
  })
  // An empty object would count as a format of its own in readText and force runs on a plain text.
  return Object.keys(format).length ? format : undefined
}
