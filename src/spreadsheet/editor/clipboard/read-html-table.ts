import { presetColor } from '@/graphics/colour'
import { EQUATION_ATTRIBUTE } from '@/text/equations'
import { normalizeHexColor } from '@/ui/base'
import {
  askedSize,
  darkenLetters,
  hasLightLetters,
  makeWrittenLists,
  markOfItem,
  shownSize,
  writeCellStyles,
  writeOutEquations,
  writeOutLines,
  writeOutPage,
} from '@/ui/canvas'
import { type CellBorders, type CellFont, type CellInput, type CellStyle, estimateTextWidth } from '../../session'
import { cellBorder, type CopiedCells, LINK_COLOR, present } from './office-table'
import { lookOfLetters } from './range-html'
import type { CopiedMerge } from './spreadsheet-payload'

/** Larger tables aren't read: never a part of one. */
const MOST_CHARACTERS = 20_000_000
const MOST_ROWS = 100_000
const MOST_COLUMNS = 16_384
const MOST_SPAN = 10_000
const MOST_CELLS = 500_000

const UNWANTED = 'script,style,iframe,object,embed,svg,math,form,link,meta'

/** A picture among copied text, with the row that it begins in, and the column if it stands in a cell of a table. */
export interface CopiedPicture {
  readonly row: number
  readonly column?: number
  readonly src: string
  readonly altText: string
  readonly width: number
  readonly height: number
}

export interface CopiedPage extends CopiedCells {
  readonly pictures: readonly CopiedPicture[]
  /** Pixels that the words of tables want in each column, unless a spreadsheet wrote them. */
  readonly widths: readonly number[]
}

/** Words of a web page's table break their lines from so many pixels on. */
const WIDEST = 300
/** So many pixels of a picture need a row. */
const ROW_HEIGHT = 20
/** Of pictures that nobody could measure, in pixels. */
const USUAL_SIZE = { width: 320, height: 200 }

const HAS_EQUATION = new RegExp(`<math\\b|${EQUATION_ATTRIBUTE}=`, 'i')
export const PICTURE = 'img[src^="data:image/" i]'
/** Of an item of a numbered list. */
const NUMBER = /^(?:\d+|[a-z]+)\. /i
/** What word processors write before an item. */
const WRITTEN_MARKER = /^(?:[·•§o\uF0B7]|\(?(?:\d+|[a-z]+)[.)])\s+/i

/**
 * The tables of a copied page, with the paragraphs and pictures around them in rows of their own; nothing when there is
 * neither a table nor a picture.
 */
export function readSpreadsheetHtmlTable(html: string): CopiedPage | undefined {
  const page = parsePage(html)
  return page?.querySelector(`tr, ${PICTURE}`) ? readPage(page) : undefined
}

/**
 * The lines of copied text with their emphasis and links; nothing where the page divides them otherwise or one is a formula.
 * Browsers give each letter of an equation a line of its own in the plain text: there the page knows better.
 */
export function readSpreadsheetHtmlText(html: string, plainText: string): CopiedCells['cells'] | undefined {
  const page = parsePage(html)
  const { cells = [] } = (page && readPage(page)) ?? {}
  const lines = plainText.replaceAll(/\r\n?/g, '\n').replace(/\n$/, '').split('\n')
  const said = lines.filter((line) => line.trim())
  const isSaid = ([cell]: readonly CellInput[], index: number) => {
    const [value, line] = [String(cell!.value), said[index]?.trim()]
    // Browsers leave the numbers of lists out.
    const words = value.replace(NUMBER, '')
    return value === line || words === line || words === line?.replace(WRITTEN_MARKER, '')
  }
  const hasEquation = HAS_EQUATION.test(html)
  if (
    !cells.length ||
    cells.some(([cell]) => String(cell!.value).startsWith('=')) ||
    (!hasEquation && (cells.length !== said.length || !cells.every(isSaid)))
  )
    return undefined
  // Fonts, sizes and the colour of the whole are those of the sheet.
  const emphasis = ({ bold, italic, underline, strike, verticalAlign }: CellFont = {}): CellFont =>
    present({ bold, italic, underline, strike, verticalAlign })
  const colored = (runs: readonly Run[]): CellInput['richText'] => {
    const areMany = new Set(runs.map(({ font }) => font.color)).size > 1
    return runs.map(({ text, font }) => {
      const color = areMany && isColorful(font.color) ? font.color : undefined
      return { text, font: { ...emphasis(font), ...(color && { color }) } }
    })
  }
  const rows = cells.values()
  const placed = hasEquation ? cells : lines.map((line) => (line.trim() ? rows.next().value! : []))
  return placed.map(([cell]) => {
    if (!cell) return [{}]
    const { value, richText, hyperlink, style } = cell
    const font = emphasis(style?.font)
    return [
      {
        value,
        ...(richText && { richText: colored(richText as readonly Run[]) }),
        ...(hyperlink && { hyperlink }),
        ...(Object.keys(font).length > 0 && { style: { font } }),
      },
    ]
  })
}

function parsePage(html: string): Document | undefined {
  if (!html || html.length > MOST_CHARACTERS || typeof DOMParser === 'undefined') return undefined
  const page = new DOMParser().parseFromString(html, 'text/html')
  writeNumberFormats(page)
  writeCellStyles(page)
  writeOutEquations(page)
  writeOutPage(page)
  leaveOutDarkGrounds(page)
  darkenLetters(page, isParagraph)
  writeOutLines(page)
  makeWrittenLists(page)
  writeOutMarks(page)
  for (const element of page.querySelectorAll(UNWANTED)) element.remove()
  return page
}

/** They stand for what the system says, as the text does. */
const NAMED_FORMAT = /^(?:general|(?:general|short|medium|long) (?:date|time|number)|yes\/no|true\/false|on\/off)$/i
const NUMBER_FORMAT = /mso-number-format:\s*"((?:[^"\\]|\\.)*)"/i
const numberFormatIn = (css: string | null) =>
  NUMBER_FORMAT.exec(css ?? '')?.[1]!.replaceAll(/\\(?:([\da-f]{1,6}) ?|(.))/gi, (_, code?: string, sign = '') =>
    code ? String.fromCodePoint(Math.min(0x10_ff_ff, Number.parseInt(code, 16))) : sign,
  )

/**
 * Spreadsheets name the formats of their numbers by a property that browsers drop, and mark texts that look like numbers:
 * from here on the cells say it in `data-number-format`.
 */
function writeNumberFormats(page: Document): void {
  const ofClass = new Map<string, string>()
  for (const { textContent } of page.querySelectorAll('style')) {
    for (const [, name, css] of textContent.matchAll(/\.([\w-]+)\s*\{([^{}]*)\}/g)) {
      const format = numberFormatIn(css!)
      if (format) ofClass.set(name!, format)
    }
  }
  for (const cell of page.querySelectorAll<HTMLElement>('td, th')) {
    const isText = cell.dataset.sheetsValue?.startsWith('{"1":2,') === true && /\d/.test(cell.textContent)
    const named = [...cell.classList].flatMap((name) => ofClass.get(name) ?? [])[0]
    const format = numberFormatIn(cell.getAttribute('style')) ?? named ?? (isText ? '@' : undefined)
    if (format && !NAMED_FORMAT.test(format)) cell.dataset.numberFormat = format
  }
}

/** Lines of text run on over the cells beside theirs, which have no ground for light letters. */
function leaveOutDarkGrounds(page: Document): void {
  for (const part of page.querySelectorAll<HTMLElement>('[style*="background"]')) {
    if (isParagraph(part) && !part.closest('td, th') && hasLightLetters(part)) part.style.backgroundColor = ''
  }
}

/** Cells have no lists: their items begin with what stood before them. Those with rows of their own need no bullets. */
function writeOutMarks(page: Document): void {
  for (const item of page.querySelectorAll(':is(td, th) li, ol > li')) {
    let start = item
    for (let first = start.firstElementChild; first && first === firstSaying(start); first = start.firstElementChild) {
      if (!/^(?:P|DIV)$/.test(first.nodeName)) break
      start = first
    }
    start.prepend(markOfItem(item))
  }
}

/** Without the white space before it. */
const firstSaying = ({ childNodes }: Element) => [...childNodes].find(({ textContent }) => textContent!.trim())

function readPage(page: Document): CopiedPage | undefined {
  const rows: CellInput[][] = []
  const merges: CopiedMerge[] = []
  const pictures: CopiedPicture[] = []
  const widths: number[] = []
  let isTooLarge = false
  let line: Node[] = []
  /** What stands between blocks is a paragraph, too. */
  const endParagraph = (block?: Element) => {
    const paragraph = document.createElement('div')
    paragraph.append(...line.map((node) => node.cloneNode(true)))
    line = []
    const cell = readHtmlCell(paragraph, block)
    if (cell.value) rows.push([cell])
    for (const picture of picturesOf(paragraph)) {
      pictures.push({ row: rows.length, ...picture })
      for (let taken = 0; taken < picture.height + ROW_HEIGHT / 2; taken += ROW_HEIGHT) rows.push([])
    }
  }
  const visit = (parent: Element) => {
    for (const node of parent.childNodes) {
      if (node instanceof HTMLTableElement) {
        endParagraph(parent)
        const table = readTable(node)
        if (!table) isTooLarge = true
        else {
          merges.push(...table.merges.map((merge) => ({ ...merge, row: merge.row + rows.length })))
          pictures.push(...table.pictures.map((picture) => ({ ...picture, row: picture.row + rows.length })))
          const hasSizes = node.querySelector('col[width], col[style*="width"], colgroup[width]') !== null
          rows.push(...(hasSizes ? table.cells : withBreaks(table, widths)))
        }
      } else if (node instanceof Element && (PARAGRAPHS.test(node.nodeName) || node.querySelector(HELD))) {
        endParagraph(parent)
        visit(node)
        endParagraph(node)
      } else line.push(node)
    }
  }
  visit(page.body)
  endParagraph()
  const width = rows.reduce((widest, { length }) => Math.max(widest, length), 0)
  if (isTooLarge || !rows.length || rows.length > MOST_ROWS || rows.length * width > MOST_CELLS) return undefined
  const cells = rows.map((row) => Array.from({ length: Math.max(1, width) }, (_, column) => row[column] ?? {}))
  return { cells, merges, pictures, widths }
}

const picturesOf = (element: Element) =>
  Array.from(element.querySelectorAll<HTMLImageElement>(PICTURE), (image) => ({
    src: image.src,
    altText: image.alt,
    ...shownSize(askedSize(image), USUAL_SIZE),
  }))

/** The cells with lines that break as on the page. Raises the widths of the columns to what their words want. */
function withBreaks({ cells, merges }: CopiedTable, widths: number[]): CellInput[][] {
  return cells.map((row, at) =>
    row.map((cell, column) => {
      const merge = merges.find((one) => one.row === at && one.column === column)
      if (!cell?.value || (merge?.columnSpan ?? 1) > 1) return cell
      const { size = 12, family, bold } = cell.style?.font ?? {}
      const lines = String(cell.value).split('\n')
      const width = Math.max(...lines.map((line) => estimateTextWidth(line, size, family, bold))) + 14
      widths[column] = Math.min(WIDEST, Math.max(width, widths[column] ?? 0))
      return width > WIDEST ? { ...cell, style: { ...cell.style, wrapText: true } } : cell
    }),
  )
}

interface CopiedTable {
  readonly cells: CellInput[][]
  readonly merges: readonly CopiedMerge[]
  readonly pictures: readonly CopiedPicture[]
}

/** Nothing when it has too many cells. */
function readTable(table: HTMLTableElement): CopiedTable | undefined {
  const lines = [...table.querySelectorAll('tr')].filter((row) => row.closest('table') === table)
  if (lines.length > MOST_ROWS) return undefined
  const cells: CellInput[][] = lines.map(() => [])
  const merges: CopiedMerge[] = []
  const pictures: CopiedPicture[] = []
  const taken = new Set<string>()
  let count = 0
  for (const [row, line] of lines.entries()) {
    let column = 0
    for (const element of line.children) {
      if (!(element instanceof HTMLTableCellElement)) continue
      while (taken.has(`${row},${column}`)) column++
      const clamp = (span: number) => Math.min(MOST_SPAN, Math.max(1, span || 1))
      const rowSpan = clamp(element.rowSpan)
      const columnSpan = clamp(element.colSpan)
      count += rowSpan * columnSpan
      if (count > MOST_CELLS || column + columnSpan > MOST_COLUMNS) return undefined
      cells[row]![column] = readHtmlCell(element)
      for (const picture of picturesOf(element)) pictures.push({ row, column, ...picture })
      if (rowSpan > 1 || columnSpan > 1) {
        merges.push({ row, column, rowSpan, columnSpan })
        for (let down = 0; down < rowSpan; down++) {
          for (let right = 0; right < columnSpan; right++) taken.add(`${row + down},${column + right}`)
        }
      }
      column += columnSpan
      cells[row]!.length = column
    }
  }
  return { cells, merges, pictures }
}

const BLOCKS = /^(?:P|DIV|LI|H[1-6]|TR)$/
/** Between their parts is no text, only the source's own lines. */
const TABLE_PARTS = /^(?:TABLE|THEAD|TBODY|TFOOT|TR)$/
const PARAGRAPHS = /^(?:ADDRESS|ARTICLE|BLOCKQUOTE|DD|DIV|DL|DT|FIGURE|H[1-6]|HR|LI|OL|P|PRE|SECTION|UL)$/
/** Web editors put a whole text into one element of a line. */
const HELD = 'table, div, h1, h2, h3, h4, h5, h6, li, p, pre'

/** Lists and paragraphs within a cell begin below the words before them. */
function isBelowWords({ nodeName, previousSibling }: Node): boolean {
  let before = previousSibling
  while (before && before.nodeName !== 'BR' && !before.textContent!.trim()) before = before.previousSibling
  return (
    /^(?:[UO]L|P|DIV|H[1-6])$/.test(nodeName) &&
    before !== null &&
    before.nodeName !== 'BR' &&
    !BLOCKS.test(before.nodeName)
  )
}

/** Whether an element comes into a cell of its own, with its ground. */
const isParagraph = (element: Element) =>
  PARAGRAPHS.test(element.nodeName) && ![...element.querySelectorAll('*')].some((one) => PARAGRAPHS.test(one.nodeName))

/** What a cell says, with its line breaks. A table in it has a line for each row. */
function textOf(node: Node): string {
  if (node.nodeType === Node.TEXT_NODE) {
    const written = (node.nodeValue ?? '').replaceAll(/[ \t\r\n]+/g, ' ')
    // What sets a line in is the page's source.
    const text = node.previousSibling?.nodeName === 'BR' ? written.replace(/^ /, '') : written
    return TABLE_PARTS.test(node.parentNode?.nodeName ?? '') ? text.trim() : text
  }
  if (node.nodeName === 'BR') return '\n'
  const text = Array.from(node.childNodes, textOf).join('')
  if (/^T[DH]$/.test(node.nodeName)) return `${text.trim()} `
  const lines = BLOCKS.test(node.nodeName) ? `${text.trim()}\n` : text
  return isBelowWords(node) ? `\n${lines}` : lines
}

/** In points. */
const LARGEST_FONT = 409

/** What letters of an element look like, within those around it. */
function fontOf(element: Element, around: CellFont): CellFont {
  const { nodeName } = element
  const { style } = element as HTMLElement
  const is = (...names: readonly string[]) => names.includes(nodeName)
  const [, size, unit] = /^([\d.]+)(px|pt)?/.exec(style?.fontSize ?? '') ?? []
  // Browsers copy 10 points as 13.3333 pixels.
  const points = size && Math.round(Number(size) * (unit === 'px' ? 0.75 : 1) * 10) / 10
  const family = (style?.fontFamily || (is('FONT') && element.getAttribute('face')) || '').split(',')[0]!
  const weight = style?.fontWeight ?? ''
  const decoration = `${style?.textDecorationLine ?? ''} ${style?.textDecoration ?? ''}`
  const isLink = is('A') && /^(?:https?|mailto|tel):/i.test(element.getAttribute('href') ?? '')
  const color = style?.color || (is('FONT') && element.getAttribute('color')) || (isLink && LINK_COLOR) || ''
  const isBold = weight ? /bold|[6-9]00/.test(weight) : is('B', 'STRONG', 'TH', 'H1', 'H2', 'H3', 'H4', 'H5', 'H6')
  return {
    ...around,
    ...present({
      size: points ? Math.min(LARGEST_FONT, points) : undefined,
      family: family.replaceAll(/["']/g, '').trim() || undefined,
      bold: isBold || (weight && around.bold ? false : undefined),
      italic: is('I', 'EM') || /italic|oblique/.test(style?.fontStyle ?? '') || undefined,
      underline: is('U') || isLink || decoration.includes('underline') || undefined,
      strike: is('S', 'STRIKE', 'DEL') || decoration.includes('line-through') || undefined,
      color: normalizeHexColor(color) ?? namedColor(color),
      verticalAlign:
        is('SUP') || style?.verticalAlign === 'super'
          ? 'superscript'
          : is('SUB') || style?.verticalAlign === 'sub'
            ? 'subscript'
            : undefined,
    }),
  }
}

/** With what the elements around it say. */
const fontWithin = (element: Element): CellFont =>
  fontOf(element, element.parentElement ? fontWithin(element.parentElement) : {})

const namedColor = (name: string) => {
  const digits = /^(?:black)?$/i.test(name) ? undefined : presetColor(name)
  return digits && `#${digits}`
}

/** Not black or grey, which pages have for their plain text. */
function isColorful(color: string | undefined): boolean {
  const channels = /^#(..)(..)(..)$/
    .exec(color ?? '')
    ?.slice(1)
    .map((digits) => Number.parseInt(digits, 16))
  return channels !== undefined && Math.max(...channels) - Math.min(...channels) > 32
}

interface Run {
  readonly text: string
  readonly font: CellFont
}

/** The letters of a cell; neighbours that look alike stand together. */
function runsOf(parent: Element, font: CellFont): Run[] {
  const runs: Run[] = []
  const add = (run: Run) => {
    const last = runs.at(-1)
    const isSame = last && (!run.text.trim() || JSON.stringify(last.font) === JSON.stringify(run.font))
    if (isSame) runs.splice(-1, 1, { ...last, text: last.text + run.text })
    else runs.push(run)
  }
  for (const node of parent.childNodes) {
    if (node instanceof Element && node.nodeName !== 'BR') {
      if (isBelowWords(node)) add({ text: '\n', font })
      for (const run of runsOf(node, fontOf(node, font))) add(run)
      if (BLOCKS.test(node.nodeName)) add({ text: '\n', font })
    } else if (textOf(node)) add({ text: clean(textOf(node)), font })
  }
  return runs
}

/** The runs with the white space that the text of the whole cell has between them. */
function runsIn(text: string, runs: readonly Run[]): Run[] {
  let end = 0
  const isBlank = () => end < text.length && !text[end]!.trim()
  return runs.flatMap((run) => {
    const start = end
    for (let left = run.text.replaceAll(/\s/g, '').length; left > 0 && end < text.length; end++) if (!isBlank()) left--
    if (/\s$/.test(run.text)) while (isBlank()) end++
    return end > start ? [{ ...run, text: text.slice(start, end) }] : []
  })
}

const clean = (text: string) => text.replaceAll('\u00a0', ' ').replaceAll('\0', '')

const LINES = ['solid', 'dashed', 'dotted', 'double'] as const

function bordersOf({ style }: HTMLElement): CellBorders | undefined {
  const borders: CellBorders = Object.fromEntries(
    (['top', 'right', 'bottom', 'left'] as const).flatMap((side) => {
      const line = LINES.find((one) => one === style.getPropertyValue(`border-${side}-style`))
      const [, size = '1', unit] = /^([\d.]+)(pt|px)/.exec(style.getPropertyValue(`border-${side}-width`)) ?? []
      const widthPt = Number(size) * (unit === 'pt' ? 1 : 0.75)
      const color = normalizeHexColor(style.getPropertyValue(`border-${side}-color`))
      return line && widthPt ? [[side, cellBorder({ style: line, widthPt, ...(color && { color }) })]] : []
    }),
  )
  return Object.keys(borders).length ? borders : undefined
}

/** `block` is the paragraph that the element was taken from. */
function readHtmlCell(cell: HTMLElement, block: Element = cell): CellInput {
  const text = clean(textOf(cell)).trim()
  const own = (block as HTMLElement).style
  const font = fontWithin(block)
  const told = runsIn(text, runsOf(cell, font))
  const isMixed = told.length > 1
  const shown = isMixed ? font : (told[0]?.font ?? font)
  const links = [...cell.querySelectorAll('a[href]')].map((link) => link.getAttribute('href')!)
  const target = links.length === 1 && /^(?:https?|mailto|tel):/i.test(links[0]!) ? links[0] : undefined
  const isCell = block instanceof HTMLTableCellElement
  // The middle of a page is none of a column: long lines would begin left of the sheet.
  const isPlaced = isCell || block.closest('[dir="rtl"]') !== null
  const horizontal = isPlaced
    ? (/^(?:left|center|right|justify)$/.exec(own.textAlign)?.[0] as CellStyle['horizontalAlignment'])
    : undefined
  const vertical = { middle: 'center', top: 'top', bottom: 'bottom' } as const
  const fill = normalizeHexColor(own.backgroundColor || (block.getAttribute('bgcolor') ?? ''))
  const letters = lookOfLetters({ font: shown, ...(fill && { fill }) })!
  const look: CellStyle = present({
    font: Object.keys(letters).length ? letters : undefined,
    fill,
    horizontalAlignment: horizontal,
    verticalAlignment: vertical[own.verticalAlign as keyof typeof vertical],
    wrapText: text.includes('\n') || undefined,
    numberFormat: (text && (block as HTMLElement).dataset.numberFormat) || undefined,
    borders: isCell ? bordersOf(block) : undefined,
  })
  return {
    value: text,
    ...(isMixed && { richText: told }),
    ...(target !== undefined && { hyperlink: { target } }),
    ...(Object.keys(look).length ? { style: look } : {}),
  }
}
