/*
 * Reads an HTML table into rows and cells and writes it out again, as a Markdown pipe table or as
 * reduced HTML. Both writers start from the same structure, which keeps spans as numbers on the
 * cells. The pipe writer first fills the places under merged cells so that every row is a plain
 * run of columns, while the HTML writer keeps the spans and rebuilds style and content for each
 * cell. Cells hold the elements themselves, so content, sides and colours are read from the DOM
 * only while writing.
 */
import { escapeHtml } from '@/ooxml'
import { normalizeHexColor } from '@/ui/base'
import { colorOfWords, writeOutColors } from '@/ui/canvas'
import { readCssBorders, type CssBorder } from './css-values'
import {
  htmlInlineToMarkdown,
  isElement,
  safeChildren,
  htmlInlineToSafeHtml,
  collapse,
  type HtmlConversionOptions,
} from './inline'

export interface TableCell {
  readonly node: HTMLElement
  readonly header: boolean
  readonly colSpan: number
  readonly rowSpan: number
}

export interface TableRow {
  /** In the head, or with a header cell. */
  readonly header: boolean
  /**
   * Only the cells that stand in the markup: columns covered by a span have no entry here, so an
   * index is a true column only after `withoutMerges`.
   */
  readonly cells: readonly TableCell[]
}

/**
 * Goes through direct children only, so the rows of a table inside a cell don't mix with those of
 * the outer one. Captions and column groups are passed over.
 */
export function readTableStructure(table: Element): TableRow[] {
  return [...table.children].flatMap((part) => {
    if (part.localName === 'tr') return [readRow(part, false)]
    if (!['thead', 'tbody', 'tfoot'].includes(part.localName)) return []
    const isHead = part.localName === 'thead'
    return [...part.children].filter(({ localName }) => localName === 'tr').map((row) => readRow(row, isHead))
  })
}

function readRow(row: Element, isHead: boolean): TableRow {
  // Missing, unreadable, zero and negative spans all count as 1, so later code can rely on at
  // least one column and one row.
  const span = (cell: Element, name: string) => Math.max(1, Number.parseInt(cell.getAttribute(name) ?? '', 10) || 1)
  const cells = [...row.children]
    .filter(({ localName }) => localName === 'td' || localName === 'th')
    .map((cell) => ({
      node: cell as HTMLElement,
      header: cell.localName === 'th',
      colSpan: span(cell, 'colspan'),
      rowSpan: span(cell, 'rowspan'),
    }))
  return { header: isHead || cells.some(({ header }) => header), cells }
}

/** The content of a cell; its paragraphs, items and inner cells stand in lines of their own. */
function cellText(cell: Node, options: HtmlConversionOptions): string {
  const parts = Array.from(cell.childNodes, (node) =>
    isElement(node) && (isBlock(node) || node.matches('li, tbody, thead, tr, td, th'))
      ? `\n${cellText(node, options)}\n`
      : htmlInlineToMarkdown(node, options),
  )
  return parts.join('')
}

/** To which side an element says that its text keeps; an empty text when it doesn't. */
export const ownSide = (element: HTMLElement | null): string =>
  (element?.style?.textAlign || element?.getAttribute('align') || '').toLowerCase()
/** Word processors say it of the paragraphs in a cell. */
const sideOf = (cell: HTMLElement): string => ownSide(cell) || ownSide(cell.querySelector('p'))

/**
 * Left and justified have no entry and fall back to the plain `---`.
 */
const RULES: Readonly<Record<string, string>> = { center: ':---:', right: '---:' }

/** To which side a column keeps, if all of its cells below the first row agree. */
function columnSide([head, ...body]: readonly TableRow[], column: number): string {
  // A table of one row has no body, so that row decides itself. Blank cells have no say, but a
  // cell with words and no side does: `right`, `right` and none make two different values, and the
  // column gets no side.
  const cells = (body.length ? body : [head!]).flatMap(({ cells: row }) => row[column] ?? [])
  const sides = new Set(cells.flatMap(({ node }) => (node.textContent.trim() ? sideOf(node) : [])))
  return sides.size === 1 ? [...sides][0]! : ''
}

/** Rows without merged cells: what those covered is empty. */
function withoutMerges(rows: readonly TableRow[]): TableRow[] {
  const empty = (): TableCell => ({ node: document.createElement('td'), header: false, colSpan: 1, rowSpan: 1 })
  // Some titles claim more columns than there are.
  const widths = rows.map(({ cells }) => (cells.length > 1 ? cells.reduce((sum, { colSpan }) => sum + colSpan, 0) : 1))
  // Rows with a single cell count as one column, whatever they claim: a title with `colspan="10"`
  // above rows of three cells leaves the width at 3.
  const width = Math.max(...widths)
  /** How many rows below are still covered, for each column. */
  const covered: number[] = []
  return rows.map((row) => {
    const cells: TableCell[] = []
    const passCovered = () => {
      // Each step uses up one covered row of that column and adds an empty cell, which also moves
      // the index on to the next column.
      for (; covered[cells.length]; cells.push(empty())) covered[cells.length]!--
    }
    for (const cell of row.cells) {
      passCovered()
      // The cell itself is written even beyond the width, so that no content is lost; only the
      // empty columns of its span are cut off there.
      for (let column = 0; column < cell.colSpan && (!column || cells.length < width); column++) {
        // With a `rowSpan` of 3 this sets 2, and the next two rows each get an empty cell in this
        // column.
        covered[cells.length] = cell.rowSpan - 1
        cells.push(column ? empty() : cell)
      }
    }
    // Spans from above may also cover columns behind the last cell of this row.
    passCovered()
    return { ...row, cells }
  })
}

/** A table as Markdown writes it; an empty text for one without rows. */
export function htmlTableToPipeTable(table: Element, options: HtmlConversionOptions = {}): string {
  const rows = withoutMerges(readTableStructure(table))
  // Covered columns can make a row longer than its own spans say: below a cell that reaches down,
  // a row of three cells becomes four. Hence the width is taken anew, and `write` fills shorter
  // rows.
  const width = Math.max(0, ...rows.map(({ cells }) => cells.length))
  if (!width) return ''
  const write = (cells: readonly string[]) =>
    `| ${Array.from({ length: width }, (_, at) => cells[at] ?? '').join(' | ')} |`
  // A row must stay on one line. The backslash of a hard break goes together with its newline
  // before other newlines become blanks, or it would be left in the text.
  const lines = rows.map(({ cells }) =>
    write(
      cells.map(({ node }) =>
        cellText(node, options)
          .replaceAll('|', String.raw`\|`)
          .replaceAll('<br>', '')
          .replaceAll('\\\n', '\n')
          .replaceAll(/\s*\n\s*/g, ' ')
          .trim(),
      ),
    ),
  )
  const separator = write(Array.from({ length: width }, (_, column) => RULES[columnSide(rows, column)] ?? '---'))
  return [lines[0], separator, ...lines.slice(1)].join('\n')
}

/** A table that keeps merged cells and borders; an empty text for one without rows. */
export function htmlTableToHtml(table: Element, options: HtmlConversionOptions = {}): string {
  const rows = readTableStructure(table).filter(({ cells }) => cells.length)
  if (!rows.length) return ''
  writeOutColors(table)
  const lines = ['<table style="border-collapse:collapse">']
  for (const { cells } of rows) {
    lines.push('  <tr>')
    for (const { node, header, colSpan, rowSpan } of cells) {
      const name = header ? 'th' : 'td'
      const spans = `${colSpan > 1 ? ` colspan="${colSpan}"` : ''}${rowSpan > 1 ? ` rowspan="${rowSpan}"` : ''}`
      lines.push(`    <${name}${spans} style="${cellStyle(node, table)}">${htmlCellToHtml(node, options)}</${name}>`)
    }
    lines.push('  </tr>')
  }
  return [...lines, '</table>'].join('\n')
}

function cellStyle(cell: HTMLElement, table: Element): string {
  const own = readCssBorders(cell.getAttribute('style') ?? '')
  const hasGrid = Number(table.getAttribute('border') ?? 0) > 0 || readCssBorders(table.getAttribute('style') ?? '').top
  const grid: CssBorder | undefined = hasGrid ? { style: 'solid', widthPt: 1, color: '#000000' } : undefined
  const lines = (['top', 'right', 'bottom', 'left'] as const).flatMap((side) => {
    // The cell's own border goes before the grid of the table, side by side, so an explicit `none`
    // stays `none`.
    const border = own[side] ?? grid
    if (!border) return []
    return [[side, border.style === 'none' ? 'none' : `${border.widthPt}pt ${border.style} ${border.color}`] as const]
  })
  // Four equal sides shrink to one `border`; if one is absent or differs, each is written by
  // itself.
  const isFrame = lines.length === 4 && lines.every(([, line]) => line === lines[0]![1])
  const styles = isFrame ? [`border:${lines[0]![1]}`] : lines.map(([side, line]) => `border-${side}:${line}`)
  const background = normalizeHexColor(cell.style?.backgroundColor || cell.getAttribute('bgcolor') || '')
  if (background) styles.push(`background-color:${background}`)
  // Without it nobody could read what stands on a dark ground.
  const color = background && normalizeHexColor(colorOfWords(cell))
  // Black is left out, and without a background no colour is set for the cell at all.
  if (color && color !== '#000000') styles.push(`color:${color}`)
  const alignment = sideOf(cell)
  if (/^(?:left|center|right|justify)$/.test(alignment)) styles.push(`text-align:${alignment}`)
  return styles.join(';')
}

const blockNames = new Set(
  (
    'p div ul ol dl dt dd pre table blockquote h1 h2 h3 h4 h5 h6 hr section article ' +
    'aside figcaption figure footer header main nav'
  ).split(' '),
)

export function isBlock(node: Node): boolean {
  return isElement(node) && blockNames.has(node.localName)
}

export function htmlCellToHtml(cell: Element, options: HtmlConversionOptions = {}): string {
  if (![...cell.childNodes].some(isBlock)) return safeChildren(cell, options).trim()
  let html = ''
  // Whether the last part was a paragraph, so that what follows needs a break. Two paragraphs `a`
  // and `b` give `a<br>b`, but a list behind them, or a paragraph behind that list, gets none.
  let isOpen = false
  for (const node of cell.childNodes) {
    const part = cellPart(node, options)
    if (!part) continue
    const isApart = /^<(?:ul|ol|pre|h[1-6])>/.test(part)
    const isParagraph = !isApart && isBlock(node)
    // Paragraphs stand in lines of their own.
    if (html && !isApart && (isOpen || (isParagraph && !/<\/(?:ul|ol|pre|h[1-6])>$/.test(html)))) html += '<br>'
    html += part
    isOpen = isParagraph
  }
  return html
}

/**
 * Lists, code and headings get tags without attributes; `htmlCellToHtml` recognises them by
 * exactly that form.
 */
function cellPart(node: Node, options: HtmlConversionOptions): string {
  if (node.nodeType === Node.TEXT_NODE) return escapeHtml(collapse(node.textContent).trim())
  if (!isElement(node)) return ''
  const name = node.localName
  if (isList(node)) return listToHtml(node, options)
  // Not collapsed as other text is, since blanks and line breaks matter in code.
  if (name === 'pre') return `<pre><code>${escapeHtml(node.textContent ?? '')}</code></pre>`
  if (/^h[1-6]$/.test(name)) return `<${name}>${safeChildren(node, options).trim()}</${name}>`
  return htmlInlineToSafeHtml(node, options)
}

const isList = (node: Node): boolean => isElement(node) && /^[uo]l$/.test(node.localName)

/** Inner lists stand in the item before them, wherever a program has put them. */
function listToHtml(list: HTMLElement, options: HtmlConversionOptions): string {
  const items: string[] = []
  for (const child of list.children) {
    // Added to the item before it, so `a` followed by a loose list becomes one item with both.
    // With no item before it, the list becomes an item of its own.
    if (isList(child)) items.push((items.pop() ?? '') + listToHtml(child as HTMLElement, options))
    if (child.localName !== 'li') continue
    const words = Array.from(child.childNodes, (node) =>
      isList(node) ? listToHtml(node as HTMLElement, options) : htmlInlineToSafeHtml(node, options),
    )
    items.push(words.join('').trim())
  }
  // Items get their `li` only here, which lets the loop above still extend the last one.
  return `<${list.localName}>${items.map((item) => `<li>${item}</li>`).join('')}</${list.localName}>`
}
