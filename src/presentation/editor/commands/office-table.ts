/*
 * Carries table cells between slides, the payload that the suite's editors share, and HTML tables.
 * Both ways in gather the text of a cell with marks on its stretches, cut it into paragraphs and
 * runs, and then finish the table as a whole, since fills and sizes of one row bear on others.
 * Cells stay partial on the way: a key that is left out means that the table style decides, so
 * keys are omitted rather than set to undefined. The fitting of letters and columns comes
 * afterwards as separate steps that return new cells and widths and leave the given ones as they
 * are.
 */
import {
  cellDirections,
  cellItems,
  cellLines,
  type OfficeTableBorder,
  type OfficeTableCell,
  type OfficeTableCellFormat,
  type OfficeTablePayload,
  type OfficeTableRun,
  portableLink,
  sharedEmphasis,
} from '@/graphics/payloads'
import { widthEstimate } from '@/text/fonts'
import { beginsRightToLeft, isSpacedLetter, splitGraphemes } from '@/text/scripts'
import { isTurnedTable, pageFont } from '@/ui/canvas'
import {
  type PptxCellBorder,
  type PptxParagraph,
  type PptxRun,
  type PptxTableCell,
  type PptxTableElement,
} from '../../model'
import { withWrittenSymbols, writtenFamily } from '../../render'
import { writtenText } from '../text/equations'
import { markersOf } from './office-drawing'
import {
  hexOf,
  listFields,
  type ListItem,
  type MarkedText,
  pointsOf,
  readPastedHtml,
  type TextMark,
} from '../text/pasted-text'

/** Cells on their way from or to another table; what they leave open comes from the table's style. */
export type CarriedCell = Partial<PptxTableCell>
export type CarriedCells = readonly (readonly CarriedCell[])[]

/**
 * Fields without a value are left out, and so is emphasis that is off. The family is asked of the
 * run after its symbols are written, so that both belong together.
 */
const runFormat = (given: PptxRun): OfficeTableCellFormat => {
  const run = withWrittenSymbols(given)
  const { fontSize, bold, italic, underline, strike, color } = run
  const fontFamily = writtenFamily(run)
  return {
    ...(fontFamily && { fontFamily }),
    ...(fontSize && { fontSizePt: fontSize }),
    ...(bold && { bold }),
    ...(italic && { italic }),
    ...(underline && { underline }),
    ...(strike && { strike }),
    ...(color && { color }),
  }
}
const ALIGNMENTS = { l: 'left', ctr: 'center', r: 'right', just: 'justify' } as const
/**
 * `ctr` and `mid` both go out as `middle`, which comes back as `ctr`.
 */
const VERTICALS = { t: 'top', ctr: 'middle', mid: 'middle', b: 'bottom' } as const

function officeCell(cell: PptxTableCell): OfficeTableCell {
  const { text, rowSpan = 1, colSpan = 1, merged, hMerge, vMerge, fill, verticalAlign } = cell
  // The first run of the cell, whichever paragraph it is in, stands for the whole in
  // `sharedEmphasis`, while the alignment is that of the first paragraph alone.
  const first = text.flatMap(({ runs }) => runs)[0]
  const align = ALIGNMENTS[text[0]?.align as keyof typeof ALIGNMENTS]
  const markers = markersOf(text)
  const paragraphs = text.map((paragraph, index) => {
    const { level = 0, autoNumber } = paragraph
    const mark = markers[index]!
    const isRightToLeft = paragraph.rtl === true
    return {
      text: mark + writtenText(paragraph.runs),
      mark,
      level,
      isNumbered: autoNumber !== undefined,
      isRightToLeft,
    }
  })
  // The same content as the plain text, with a run of its own for each line break and each list
  // mark. A mark looks like the first run of its paragraph; a paragraph without runs lends it an
  // empty format.
  const richText = text.flatMap(({ runs }, index): OfficeTableRun[] => [
    ...(index > 0 ? [{ text: '\n' }] : []),
    ...(markers[index] ? [{ text: markers[index], format: runFormat(runs[0] ?? { text: '' }) }] : []),
    ...runs.map((run) => {
      const hyperlink = portableLink(run.hyperlink)
      return { text: writtenText([run]), format: runFormat(run), ...(hyperlink && { hyperlink }) }
    }),
  ])
  // Spans of 1 and a fill of `none` are left out. A cell under a merged one keeps its place in the
  // row and is flagged as covered, so the columns still line up.
  return {
    text: paragraphs.map((paragraph) => paragraph.text).join('\n'),
    ...cellItems(paragraphs),
    ...cellDirections(paragraphs),
    ...(rowSpan > 1 && { rowSpan }),
    ...(colSpan > 1 && { columnSpan: colSpan }),
    ...((merged || hMerge || vMerge) && { covered: true }),
    richText,
    format: {
      ...(first && sharedEmphasis(runFormat(first), richText)),
      ...(fill && fill !== 'none' && { fill }),
      ...(verticalAlign && { verticalAlign: VERTICALS[verticalAlign] }),
      ...(align && { horizontalAlign: align }),
    },
  }
}

/** For other editors of the suite. */
export const officeTableOf = (
  cells: readonly (readonly PptxTableCell[])[],
  sizes: Pick<OfficeTablePayload, 'columnWidthsPx' | 'rowHeightsPx' | 'isRightToLeft'> = {},
): OfficeTablePayload => ({
  kind: 'office-table',
  version: 1,
  source: 'pptx',
  ...sizes,
  rows: cells.map((row) => row.map(officeCell)),
})

interface Look {
  readonly fontFamily?: string | undefined
  /** In points. */
  readonly fontSize?: number | undefined
  readonly bold?: boolean | undefined
  readonly italic?: boolean | undefined
  readonly underline?: boolean | undefined
  readonly strike?: boolean | undefined
  readonly color?: string | undefined
}
/**
 * `Object.assign` and spreading copy undefined and false too, and would wipe out what an earlier
 * source said. Without those entries a mark that isn't bold leaves the bold of its cell alone.
 */
const given = <T extends object>(fields: T) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined && value !== false))

/** Marked text as paragraphs. What it doesn't say comes from the table that it is put into. */
function paragraphsOf(
  { text, marks, listItems, equations = [] }: MarkedText,
  look: Look,
  align: PptxParagraph['align'],
  /** For each paragraph; without it the letters tell. */
  directions: readonly boolean[] = [],
  /** Where the letters don't tell, as with numbers. */
  isRightToLeft = false,
): PptxParagraph[] {
  // Marks and equations count from the start of the whole text, so each line needs its own offset
  // there. `For\ntea` has lines at 0–3 and 4–7; the 1 added below is the line break.
  let position = 0
  return text.split('\n').map((line, paragraphIndex) => {
    const [from, to] = [position, position + line.length]
    position = to + 1
    // Marks that merely touch an end of the line are left out; those that run over several lines
    // are clipped to this one in the cuts.
    const inside = marks.filter(({ start, end }) => start < to && end > from)
    const written = equations.filter(({ start }) => start >= from && start < to)
    const cuts = [
      from,
      ...inside.flatMap(({ start, end }) => [Math.max(from, start), Math.min(to, end)]),
      ...written.flatMap(({ start, run }) => [start, start + run.text.length]),
      to,
    ]
    // With marks at 0–3 and 2–5 in a line of 6 the places are 0, 2, 3, 5 and 6, which makes four
    // runs. The comparison is needed because a plain sort puts 10 before 9. An empty line has a
    // single place and so gets no runs.
    const places = [...new Set(cuts)].toSorted((a, b) => a - b)
    const runs = places.slice(1).map((end, index): PptxRun => {
      const start = places[index]!
      const fields = inside.filter((mark) => mark.start <= start && mark.end >= end).map((mark) => mark.fields)
      // Later sources win: first the text or the equation, then the look of the cell, then the
      // marks in their order. The empty object in front keeps the run of the equation itself
      // unchanged. A `\v` is a break inside a paragraph, which the split at `\n` must not see.
      return Object.assign(
        {},
        written.find((one) => one.start === start)?.run ?? { text: text.slice(start, end).replaceAll('\v', '\n') },
        given(look),
        ...fields,
      ) as PptxRun
    })
    const item = listItems?.find((one) => one.paragraphIndex === paragraphIndex)
    // `??` matters here: false is an answer as well, and letters that run left to right must not
    // fall through to the direction of the table.
    const rtl = directions[paragraphIndex] ?? beginsRightToLeft(line) ?? isRightToLeft
    const side = align ?? (rtl ? 'r' : 'l')
    // Left is the default and isn't written. A given alignment stands before the one that the
    // direction suggests.
    return { runs, ...(side !== 'l' && { align: side }), ...(rtl && { rtl }), ...(item && listFields(item)) }
  })
}

/** The first row of several has a ground of its own in the slide's style, and letters for it. */
const hasStyledLetters = (rowIndex: number, fill: string | undefined, { length }: { readonly length: number }) =>
  rowIndex === 0 && length > 1 && !fill

/** The same text with the letters of the slide's style. */
const withStyledLetters = (text: MarkedText): MarkedText => ({
  ...text,
  marks: text.marks.map((mark) => {
    // Just the colour goes; emphasis, fonts and links of the mark stay.
    const { color: _, ...fields } = mark.fields
    return { ...mark, fields }
  }),
})

/** Letters on a colour of their own can't trust the style's; black is nobody's choice without one. */
function legible(look: Look, fill: string | undefined): Look {
  if (fill) return look.color ? look : { ...look, color: 'theme:dk1' }
  return look.color === '#000000' ? { ...look, color: undefined } : look
}

const DASHES = { dashed: 'dash', dotted: 'sysDot' } as const
/**
 * Points become pixels, so 0.75 gives 1 and 0.5 gives 0.67. Styles that `DASHES` doesn't know,
 * such as `double`, are drawn as plain lines.
 */
const borderOf = ({ style = 'solid', widthPt = 0.75, color = '#000000' }: OfficeTableBorder): PptxCellBorder => ({
  color: style === 'none' ? 'none' : color,
  width: widthPt / 0.75,
  ...(style in DASHES && { dash: DASHES[style as keyof typeof DASHES] }),
})
const edges = <T>(
  borders: Readonly<Partial<Record<'top' | 'right' | 'bottom' | 'left', T>>>,
  make: (one: T) => PptxCellBorder,
) => {
  const drawn = Object.entries(borders).flatMap(([edge, border]) => (border ? [[edge, make(border)]] : []))
  // Without any edge the result is false, which adds nothing when it is spread, so the lines of
  // the table's style stay.
  return drawn.length > 0 && { borders: Object.fromEntries(drawn) as PptxTableCell['borders'] }
}
/**
 * Unknown names, such as `start`, give undefined, and the direction of the paragraph then picks
 * the side.
 */
const alignOf = (name: string | undefined) =>
  (Object.keys(ALIGNMENTS) as (keyof typeof ALIGNMENTS)[]).find((key) => ALIGNMENTS[key] === name)
const verticalOf = (name: string | undefined) =>
  name === 'middle' || name === 'center' ? 'ctr' : name === 'bottom' ? 'b' : undefined

const lookOf = (format: OfficeTableCellFormat): Look => {
  const { bold, italic, underline, strike, color, fontFamily, fontSizePt: fontSize } = format
  return { bold, italic, underline, strike, color, fontFamily, fontSize }
}

/** Covered cells have no lines. */
const withLines = (cell: CarriedCell, change: (line: PptxParagraph) => PptxParagraph): CarriedCell =>
  cell.text ? { ...cell, text: cell.text.map(change) } : cell

/**
 * The dark colour stands before the run, so a run with a colour of its own keeps it.
 */
const withDarkLetters = (cell: CarriedCell): CarriedCell =>
  withLines(cell, (line) => ({ ...line, runs: line.runs.map((run) => ({ color: 'theme:dk1', ...run })) }))

/** The grounds of the slide's style would stand between those that the table brings along. */
function withoutOtherGrounds(cells: CarriedCells): CarriedCells {
  // The first row is judged apart from the rest, since the style gives it a ground that may stay
  // even when rows below bring their own.
  const [isHeadColored = false, ...others] = cells.map((row) => row.some(({ fill }) => fill))
  if (!isHeadColored && !others.includes(true)) return cells
  return cells.map((row, at) => {
    // `none` stands before the cell so that its own fill wins. This needs cells that lack the key
    // when they have no fill: an undefined one would overwrite `none`.
    if (at > 0) return row.map((cell) => ({ fill: 'none', ...cell }))
    // Once one cell of the first row is coloured, the others lose the ground of the style and need
    // letters that can be read without it.
    return isHeadColored ? row.map((cell) => (cell.fill ? cell : { ...withDarkLetters(cell), fill: 'none' })) : row
  })
}

/** Lines without words are as high as the written ones beside them: in the size of new tables they would take much room. */
function withLowEmptyLines(cells: CarriedCells): CarriedCells {
  // The first size in reading order, not the largest.
  const sizeIn = (some: readonly CarriedCell[]) =>
    some.flatMap(({ text = [] }) => text.flatMap(({ runs }) => runs)).find(({ fontSize }) => fontSize)?.fontSize
  const usual = sizeIn(cells.flat())
  if (!usual) return cells
  return cells.map((row) => {
    // A neighbour in the same row decides first, then the table. Without any size at all the cells
    // were returned as they are above.
    const fontSize = sizeIn(row) ?? usual
    return row.map((cell) =>
      withLines(cell, (line) =>
        line.runs.length ? line : { ...line, endRunStyle: { fontSize, ...line.endRunStyle } },
      ),
    )
  })
}

/**
 * Both steps compare cells across rows, so they need the complete table.
 */
const finished = (cells: CarriedCells) => withLowEmptyLines(withoutOtherGrounds(cells))

/** Spreadsheets put numbers on the right without saying so. */
const isNumber = (text: string) => /^[-+(]?\p{Sc}?\s?\d[\d.,\s'’]*(?:%|\p{Sc})?\)?$/u.test(text.trim())

export const cellsOfOfficeTable = ({ rows, source }: OfficeTablePayload): CarriedCells =>
  finished(
    rows.map((row, rowIndex) =>
      row.map((cell): CarriedCell => {
        const { text, rowSpan = 1, columnSpan = 1, format = {}, valueType } = cell
        const { fill, borders = {} } = format
        // Used for the runs and for the cell alike: a colour left on either would win over the one
        // that the style has for its first row.
        const lettersOf = (letters: OfficeTableCellFormat): Look =>
          // Slides tell all colours that their cells have.
          source !== 'pptx' && hasStyledLetters(rowIndex, fill, rows)
            ? { ...lookOf(letters), color: undefined }
            : lookOf(letters)
        // `(1,200.50)`, `€ 5` and `15 %` count as numbers, `2024-05-01` doesn't. Digits that the
        // sheet holds as a string stay on the left, and a given alignment goes first.
        const isRight = source === 'xlsx' && valueType !== 'string' && !format.horizontalAlign && isNumber(text)
        const align = isRight ? 'r' : alignOf(format.horizontalAlign)
        const vertical = verticalOf(format.verticalAlign)
        // The lines are joined into one text because `paragraphsOf` splits it again and wants
        // offsets in the whole. `For` and the item `tea` give marks at 0–3 and 4–7 and a list item
        // for paragraph 1.
        let whole = ''
        const marks: TextMark[] = []
        const listItems: ListItem[] = []
        const lines = cellLines(cell)
        for (const [paragraphIndex, { runs, item }] of lines.entries()) {
          // The break has to be added before the runs, or their marks would start one place too
          // early.
          if (paragraphIndex > 0) whole += '\n'
          if (item) listItems.push({ paragraphIndex, level: item.level ?? 0, isNumbered: item.isNumbered === true })
          for (const run of runs) {
            const start = whole.length
            whole += run.text
            marks.push({
              start,
              end: whole.length,
              fields: given({ ...lettersOf(run.format ?? {}), hyperlink: run.hyperlink }),
            })
          }
        }
        // The look of the cell lies beneath the marks, so the dark colour that a fill may bring
        // here shows just where a run names none.
        const look = legible(lettersOf(format), fill)
        return {
          text: paragraphsOf(
            { text: whole, marks, listItems },
            look,
            align,
            lines.map(({ isRightToLeft }) => isRightToLeft),
          ),
          ...(rowSpan > 1 && { rowSpan }),
          ...(columnSpan > 1 && { colSpan: columnSpan }),
          ...(fill && { fill }),
          ...(vertical && { verticalAlign: vertical }),
          ...edges(borders, borderOf),
        }
      }),
    ),
  )

/** The cells in the font and size that the cells of a table have where they go. */
export const withLettersOf = (
  { rows }: Pick<PptxTableElement, 'rows'>,
  at: { readonly rowIndex: number; readonly columnIndex: number },
  cells: CarriedCells,
): CarriedCells =>
  cells.map((row, rowOffset) =>
    row.map(({ text, ...cell }, columnOffset): CarriedCell => {
      // The cell that stands in this place now lends its letters: its first run or, when its first
      // paragraph is empty, the style kept for the end of it. Places beyond the table lend
      // nothing.
      const [first] = rows[at.rowIndex + rowOffset]?.cells[at.columnIndex + columnOffset]?.text ?? []
      const { fontSize, fontFamily } = first?.runs[0] ?? first?.endRunStyle ?? {}
      const letters = given({ fontSize, fontFamily })
      const inLetters = (run: PptxRun): PptxRun => {
        // The cell's own size and font go even when the old cell names none, so that the table's
        // style applies. Colour and emphasis stay.
        const { fontSize: _, fontFamily: __, ...others } = run
        return { ...others, ...letters }
      }
      return { ...cell, ...(text && { text: text.map((line) => ({ ...line, runs: line.runs.map(inLetters) })) }) }
    }),
  )

/** What cells keep free on each side, in pixels: usually, and at least. */
const [USUAL_ROOM, LEAST_ROOM] = [9.6, 1]
/**
 * A share of the given size: 20 points shrink to 10 at the least, and words that still don't fit
 * may then break.
 */
const SMALLEST_LETTERS = 0.5
/** The same in sheets, where columns often fit their longest text. */
const SHEET_ROOM = 3

/** As wide as the columns have to be on a slide for the lines of their cells to stay whole. */
export const columnWidthsOf = ({ source, columnWidthsPx }: OfficeTablePayload): readonly number[] | undefined =>
  source === 'xlsx'
    ? columnWidthsPx?.map((width) => (width > 0 ? width + 2 * (USUAL_ROOM - SHEET_ROOM) : width))
    : columnWidthsPx

/** What lines don't break: words, or the single letters of scripts without spaces between them. */
const unbroken = (text: string): readonly string[] =>
  text.split(/\s+/).flatMap((word) => {
    // One letter of a script without spaces is enough to part the whole word into graphemes.
    // Digits are no letters here, so a figure stays in one piece.
    const isUnspaced = [...word].some((letter) => /\p{L}/u.test(letter) && !isSpacedLetter(letter))
    return isUnspaced ? splitGraphemes(word) : [word]
  })

/** How wide the longest word of each column is, or what else lines are parted into; the first row is bold in most looks. */
const wordWidths = (cells: CarriedCells, deckFont?: string, parts = unbroken): readonly number[] =>
  (cells[0] ?? []).map((_, column) =>
    Math.max(
      0,
      ...cells.flatMap(({ [column]: cell }, row) =>
        !cell?.text || (cell.colSpan ?? 1) > 1
          ? []
          : cell.text.flatMap(({ runs }) =>
              runs.flatMap(({ text, fontFamily = deckFont, fontSize = 18, bold = row === 0 }) =>
                parts(text).map((word) => (widthEstimate(word, fontFamily, bold) * fontSize * 4) / 3),
              ),
            ),
      ),
    ),
  )

/** How wide columns have to be for their words to stay whole. */
export const columnWidthsForWords = (cells: CarriedCells, deckFont?: string): readonly number[] =>
  wordWidths(cells, deckFont).map((width) => width + 2 * USUAL_ROOM)

/** How wide columns have to be for their lines to stay whole. */
export const columnWidthsForLines = (cells: CarriedCells): readonly number[] =>
  wordWidths(cells, undefined, (text) => [text]).map((width) => width + 2 * USUAL_ROOM)

/** Columns in so much room. Where that is too little, those with room beside their words give way first. */
export function columnsWithin(widths: readonly number[], least: readonly number[], room: number): readonly number[] {
  const total = widths.reduce((sum, width) => sum + width, 0)
  // A column that is already narrower than its words has nothing to give, rather than a negative
  // share that would widen the others.
  const spare = widths.map((width, column) => Math.max(0, width - (least[column] ?? 0)))
  const allSpare = spare.reduce((sum, one) => sum + one, 0)
  if (total <= room) return widths.map((width) => (width * room) / total)
  // Here every column falls back to its words, and all shrink in proportion. Widths of 100 and 50
  // with words of 80 and 50 in a room of 100 become 61.5 and 38.5.
  if (allSpare < total - room)
    return widths.map((width, column) => ((width - spare[column]!) * room) / (total - allSpare))
  // Each gives up its part of what is missing, by its spare room. Widths of 100 and 50 with words
  // of 40 and 40 in a room of 120 lack 30 and have 60 and 10 to spare, so they become 74.3 and
  // 45.7. The case above has ruled out a spare of 0.
  return widths.map((width, column) => width - (spare[column]! * (total - room)) / allSpare)
}

/**
 * Narrow columns keep their words whole, with less room beside them and then with smaller letters. `deckFont` is that of
 * letters without a font of their own.
 */
export function withWholeWords(cells: CarriedCells, widths: readonly number[], deckFont?: string): CarriedCells {
  // Measured in pixels, 4/3 of a point, with 18 points for letters without a size. Cells that span
  // columns don't count, as their words have more than one column to stand in.
  const needed = wordWidths(cells, deckFont)
  return cells.map((row) =>
    row.map((cell, column) => {
      // A column without a known width counts as endless, so its cells stay as they are.
      const [words, width] = [needed[column] ?? 0, widths[column] ?? Infinity]
      if (!cell.text || (cell.colSpan ?? 1) > 1 || words + 2 * USUAL_ROOM <= width) return cell
      // Half of what the words leave, so 3 on each side for words of 14 in a width of 20, but not
      // less than the smallest margin.
      const side = Math.max(LEAST_ROOM, (width - words) / 2)
      // Words of 16 in a width of 12 have 10 to stand in, which gives 0.625. The factor comes from
      // the longest word of the column, so the cells that are changed there shrink alike.
      const factor = Math.min(1, Math.max(SMALLEST_LETTERS, (width - 2 * LEAST_ROOM) / words))
      // Rounded down to half points, as rounding up could make the word too wide again: 11 points
      // by 0.625 are 6.875 and become 6.5.
      const size = (points: number) => Math.max(1, Math.floor(points * factor * 2) / 2)
      const text = cell.text.map((paragraph) => ({
        ...paragraph,
        runs: paragraph.runs.map((run) => ({ ...run, fontSize: size(run.fontSize ?? 18) })),
      }))
      return { ...cell, padding: { ...cell.padding, left: side, right: side }, ...(factor < 1 && { text }) }
    }),
  )
}

/** Spreadsheets say how cells look in a style sheet, by classes. */
function styleRules(page: Document): readonly CSSStyleRule[] {
  const texts = [...page.querySelectorAll('style')].map(({ textContent }) => textContent.replaceAll(/<!--|-->/g, ''))
  // A sheet made this way is parsed by the browser without being applied to any page. All texts go
  // into it together, in the order of the page.
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(texts.join('\n'))
  return Array.from(sheet.cssRules).filter((rule) => rule instanceof CSSStyleRule)
}

/** The cells of a table from another program, with colours, emphasis, borders and merged cells. */
export function cellsOfHtmlTable(table: HTMLTableElement): CarriedCells {
  const isTurned = isTurnedTable(table)
  const rules = styleRules(table.ownerDocument)
  const grid: CarriedCell[][] = []
  for (const [rowIndex, row] of Array.from(table.rows).entries()) {
    // The row may be there already, begun by a cell above that spans several rows.
    const cells = (grid[rowIndex] ??= [])
    let column = 0
    for (const cell of row.cells) {
      // Places covered from above hold an empty object, which counts as taken, so the next cell
      // moves on to the first free column.
      while (cells[column]) column++
      // The first entry that declares a property wins: the cell's own style, then the matching
      // rules from last to first. Order alone decides between rules.
      const styles = [
        cell.style,
        ...rules
          .filter((rule) => cell.matches(rule.selectorText))
          .toReversed()
          .map((rule) => rule.style),
      ]
      // Properties that aren't set come back as empty strings, hence the search for a value that
      // isn't empty. Lower case makes the comparisons below simple; font names keep theirs.
      const declared = (property: string, keepsCase = false) => {
        const value = styles.map((style) => style.getPropertyValue(property)).find(Boolean)
        return keepsCase ? value : value?.toLowerCase()
      }
      const fill = hexOf(declared('background-color') ?? cell.getAttribute('bgcolor')?.toLowerCase() ?? '')
      const weight = declared('font-weight')
      // A missing value turns into the word `undefined` here, which contains neither of the names
      // searched for.
      const line = `${declared('text-decoration-line')} ${declared('text-decoration')}`
      const look = legible(
        {
          bold: weight === 'bold' || Number(weight) >= 600 || (cell.localName === 'th' && !weight),
          italic: declared('font-style') === 'italic',
          underline: line.includes('underline'),
          strike: line.includes('line-through'),
          color: hasStyledLetters(rowIndex, fill, table.rows) ? undefined : hexOf(declared('color') ?? ''),
          fontFamily: pageFont(declared('font-family', true) ?? ''),
          fontSize: pointsOf(declared('font-size') ?? ''),
        },
        fill,
      )
      const borders = Object.fromEntries(
        (['top', 'right', 'bottom', 'left'] as const).flatMap((edge) => {
          const style = declared(`border-${edge}-style`)
          if (!style || style === 'none' || style === 'hidden') return []
          // Widths in words, such as `thin`, don't match and count as 1 pixel, which is 0.75
          // points.
          const [, size = '1', unit] = /^([\d.]+)(pt|px)/.exec(declared(`border-${edge}-width`) ?? '') ?? []
          const color = hexOf(declared(`border-${edge}-color`) ?? '') ?? '#000000'
          const widthPt = Number(size) * (unit === 'pt' ? 1 : 0.75)
          return [[edge, { style: style as OfficeTableBorder['style'], widthPt, color }]]
        }),
      )
      // A span that reaches past the last row would add rows to the grid that the table doesn't
      // have. A `rowSpan` of 0 counts as 1.
      const [rowSpan, colSpan] = [
        Math.min(cell.rowSpan || 1, table.rows.length - rowIndex),
        Math.min(cell.colSpan, 100),
      ]
      const vertical = verticalOf(declared('vertical-align') ?? cell.vAlign)
      const words = readPastedHtml(cell.innerHTML, { isPart: true })
      cells[column] = {
        text: paragraphsOf(
          hasStyledLetters(rowIndex, fill, table.rows) ? withStyledLetters(words) : words,
          look,
          alignOf(declared('text-align') ?? cell.align),
          [],
          isTurned,
        ),
        ...(rowSpan > 1 && { rowSpan }),
        ...(colSpan > 1 && { colSpan }),
        ...(fill && { fill }),
        ...(vertical && { verticalAlign: vertical }),
        ...edges(borders as Partial<Record<'top' | 'right' | 'bottom' | 'left', OfficeTableBorder>>, borderOf),
      }
      // Fills the other places of the span, in rows below too, so that later cells step over them.
      // `??=` keeps the cell just written and whatever already stands there.
      for (let below = 0; below < rowSpan; below++) {
        for (let beside = 0; beside < colSpan; beside++) (grid[rowIndex + below] ??= [])[column + beside] ??= {}
      }
      column += colSpan
    }
  }
  // The 0 covers a table without rows, where the maximum of nothing would be minus infinity.
  const width = Math.max(0, ...grid.map(({ length }) => length))
  // Short rows are filled up to the longest one. `Array.from` also visits the gaps that spans from
  // above can leave in a row, which `map` would skip.
  return width > 0 ? finished(grid.map((cells) => Array.from({ length: width }, (_, at) => cells[at] ?? {}))) : []
}
