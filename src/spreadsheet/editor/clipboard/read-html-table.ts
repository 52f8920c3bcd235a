import { normalizeHexColor } from '@/ui/base'
import type { CellFont, CellInput, CellStyle } from '../../session'
import { type CopiedCells, present } from './office-table'
import type { CopiedMerge } from './spreadsheet-payload'

/** Larger tables aren't read: never a part of one. */
const MOST_CHARACTERS = 20_000_000
const MOST_ROWS = 100_000
const MOST_COLUMNS = 16_384
const MOST_SPAN = 10_000
const MOST_CELLS = 500_000

const UNWANTED = 'script,style,iframe,object,embed,svg,math,form,link,meta'

/** The first table of a copied page; nothing when there is none. */
export function readSpreadsheetHtmlTable(html: string): CopiedCells | undefined {
  if (!html || html.length > MOST_CHARACTERS || typeof DOMParser === 'undefined') return undefined
  const page = new DOMParser().parseFromString(html, 'text/html')
  for (const element of page.querySelectorAll(UNWANTED)) element.remove()
  const table = page.querySelector('table')
  const lines = [...(table?.querySelectorAll('tr') ?? [])].filter((row) => row.closest('table') === table)
  if (!lines.length || lines.length > MOST_ROWS) return undefined

  const cells: CellInput[][] = lines.map(() => [])
  const merges: CopiedMerge[] = []
  const taken = new Set<string>()
  let count = 0
  let width = 0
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
      cells[row]![column] = readHtmlTableCell(element)
      if (rowSpan > 1 || columnSpan > 1) {
        merges.push({ row, column, rowSpan, columnSpan })
        for (let down = 0; down < rowSpan; down++) {
          for (let right = 0; right < columnSpan; right++) taken.add(`${row + down},${column + right}`)
        }
      }
      column += columnSpan
      width = Math.max(width, column)
    }
  }
  if (!width || lines.length * width > MOST_CELLS) return undefined
  return { cells: cells.map((row) => Array.from({ length: width }, (_, column) => row[column] ?? {})), merges }
}

const BLOCKS = /^(?:P|DIV|LI|H[1-6]|TR)$/

/** What a cell says, with its line breaks. */
function textOf(node: Node): string {
  if (node.nodeType === Node.TEXT_NODE) return (node.nodeValue ?? '').replaceAll(/[ \t\r\n]+/g, ' ')
  if (node.nodeName === 'BR') return '\n'
  const text = Array.from(node.childNodes, textOf).join('')
  return BLOCKS.test(node.nodeName) ? `${text.trim()}\n` : text
}

function readHtmlTableCell(cell: HTMLTableCellElement): CellInput {
  const text = textOf(cell).replaceAll('\u00a0', ' ').replaceAll('\0', '').trim()
  const inner = cell.querySelector<HTMLElement>('span,font,b,strong,i,em,u') ?? cell
  const { style } = inner
  const own = cell.style
  const size = /^([\d.]+)(px|pt)?/.exec(style.fontSize || own.fontSize)
  const family = (style.fontFamily || own.fontFamily).split(',')[0]!.replaceAll(/["']/g, '').trim()
  const is = (...names: readonly string[]) => names.includes(inner.nodeName)
  const decoration = style.textDecorationLine || style.textDecoration
  const font: CellFont = present({
    size: size ? Number(size[1]) * (size[2] === 'px' ? 0.75 : 1) : undefined,
    family: family || undefined,
    bold: is('B', 'STRONG') || /bold|[6-9]00/.test(style.fontWeight || own.fontWeight) || undefined,
    italic: is('I', 'EM') || /italic|oblique/.test(style.fontStyle || own.fontStyle) || undefined,
    underline: is('U') || decoration.includes('underline') || undefined,
    strike: decoration.includes('line-through') || undefined,
    color: normalizeHexColor(style.color || own.color),
  })
  const horizontal = /^(?:left|center|right|justify)$/.exec(own.textAlign)?.[0] as CellStyle['horizontalAlignment']
  const vertical = { middle: 'center', top: 'top', bottom: 'bottom' } as const
  const look: CellStyle = present({
    font: Object.keys(font).length ? font : undefined,
    fill: normalizeHexColor(own.backgroundColor || (cell.getAttribute('bgcolor') ?? '')),
    horizontalAlignment: horizontal,
    verticalAlignment: vertical[own.verticalAlign as keyof typeof vertical],
    wrapText: text.includes('\n') || undefined,
  })
  return { value: text, ...(Object.keys(look).length ? { style: look } : {}) }
}
