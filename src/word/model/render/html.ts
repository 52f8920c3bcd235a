import { chartRowsHtml, isChartMarkup, rowsOfChartMarkup } from '@/graphics/charts'
import { type CopiedParagraph, LIST_FACT, type ListNumerals, TEXT_OBJECT, withLists } from '@/graphics/payloads'
import { escapeHtml } from '@/ooxml'
import { equationHtml } from '@/text/equations'
import { sharedFontFamily } from '@/text/fonts'
import { formatListNumber, readOtherLetter } from '@/text/numerals'
import { beginsRightToLeft } from '@/text/scripts'
import { fieldLinkTarget, fieldTypeOf } from '../fields'
import { colorCss, contrastingTextColor, textGround } from '../looks/colors'
import { withWrittenSymbols } from '../looks/symbol-glyph'
import { presetBorders } from '../looks/table-lines'
import { resolveTableStyle, type StyledCell, styledCell } from '../looks/table-style'
import type { CellBorder, ParagraphBlock, ParagraphNumbering, TableBlock, WordBlock } from '../records/block'
import type { TextFormat } from '../records/format'
import {
  childrenOf,
  formSignText,
  isDeletion,
  isFormSign,
  type HyperlinkNode,
  type InlineNode,
} from '../records/inline'
import type { WordTableStyle } from '../records/style'
import { pointsText, tableCellGrid, type TableGridEntry, twipsOf } from '../structure'
import { drawingWords, inlinePlainText, withoutStruckParagraphs } from '../text/text'
import { rowGridWidth } from '../text/walk'
import { seenPicture } from './seen-picture'

/** Documents as simple HTML with inline styles, without layout: for the clipboard and for excerpts. */

type Declaration = readonly [property: string, value: string | undefined]

/** A value from a file must stay one value: what could end it or call something is refused. */
const isPlainValue = (value: string) => !/[;{}<>\\]|\/\*|url\s*\(|expression\s*\(/i.test(value)

function styleAttribute(declarations: readonly Declaration[]): string {
  const style = declarations
    .flatMap(([property, value]) => (value && isPlainValue(value) ? [`${property}:${value}`] : []))
    .join(';')
  return style ? ` style="${escapeHtml(style)}"` : ''
}

const px = (length: number | undefined) => (length === undefined ? undefined : `${length}px`)
const pt = (length: number | undefined) => (length === undefined ? undefined : `${length}pt`)

/** Only what a click may safely follow: web pages, mail, telephone numbers and places in the document. */
export function safeLinkTarget({ url, anchor }: Pick<HyperlinkNode, 'url' | 'anchor'>): string | undefined {
  const target = url || (anchor ? `#${anchor}` : undefined)
  const scheme = /^([a-z][a-z0-9+.-]*):/i.exec(target?.replace(/[\s\p{Cc}]/gu, '') ?? '')?.[1]?.toLowerCase()
  if (scheme) return ['http', 'https', 'mailto', 'tel'].includes(scheme) ? target : undefined
  return target?.startsWith('#') ? target : undefined
}

/** Where words lead, in a link or in a field that is one; nothing for others and for what may not be followed. */
export function linkTargetOf(node: InlineNode): string | undefined {
  if (node.type === 'hyperlink') return safeLinkTarget(node)
  const isLink = node.type === 'field' && fieldTypeOf(node) === 'HYPERLINK'
  return isLink ? safeLinkTarget({ url: fieldLinkTarget(node) }) : undefined
}

/** A ground and the letters on it: those without a colour of their own are white on dark ones. */
export function colorsOn(ground: string | undefined, color?: string): Declaration[] {
  const readable = contrastingTextColor(ground)
  return [
    ['color', colorCss(color) ?? (readable === '#ffffff' ? readable : undefined)],
    ['background-color', ground],
  ]
}

function textStyle(format: TextFormat): string {
  const isStruck = format.strikethrough || format.doubleStrikethrough
  const isUnderlined = format.underline !== undefined && format.underline !== 'none'
  const lines = [...(isUnderlined ? ['underline'] : []), ...(isStruck ? ['line-through'] : [])].join(' ')
  return styleAttribute([
    ['font-family', format.fontFamily && sharedFontFamily(format.fontFamily)],
    ['font-size', pt(format.fontSizePt)],
    ['text-decoration', lines],
    ['text-decoration-style', format.doubleStrikethrough ? 'double' : undefined],
    ...colorsOn(textGround(format), format.color),
  ])
}

/** Marks that many programs know by their elements only, from the outside in. */
const MARKS: readonly (readonly [tag: string, isMeant: (format: TextFormat) => boolean | undefined])[] = [
  ['b', ({ bold }) => bold],
  ['i', ({ italic }) => italic],
]

export function inlinesToHtml(nodes: readonly InlineNode[]): string {
  // Neighbours that share a mark stand in one element.
  return nodes.map(inlineToHtml).join('').replaceAll('</b><b>', '').replaceAll('</i><i>', '')
}

function inlineToHtml(node: InlineNode, index: number, nodes: readonly InlineNode[]): string {
  switch (node.type) {
    case 'text': {
      // Pages and mails have no symbol fonts.
      const { text: signs, format } = withWrittenSymbols(node)
      const style = textStyle(format)
      const { superscript, subscript } = format
      const words = escapeHtml(signs)
      // Inside of the size, which they make smaller.
      const text = superscript ? `<sup>${words}</sup>` : subscript ? `<sub>${words}</sub>` : words
      const marks = MARKS.filter(([, isMeant]) => isMeant(format)).map(([tag]) => tag)
      const styled = style ? `<span${style}>${text}</span>` : text
      return marks.reduceRight((inner, tag) => `<${tag}>${inner}</${tag}>`, styled)
    }
    case 'tab':
      return '&#9;'
    case 'break':
      return node.breakType === 'line' ? '<br>' : ''
    case 'inlinePicture': {
      if (!node.src) return node.altText ? escapeHtml(`[${node.altText}]`) : ''
      const { src = '', widthPx, heightPx } = seenPicture(node)
      const size = styleAttribute([
        ['width', px(widthPx)],
        ['height', px(heightPx)],
      ])
      return `<img src="${escapeHtml(src)}" alt="${escapeHtml(node.altText ?? '')}"${size}>`
    }
    case 'inlineShape':
    case 'inlineDrawing': {
      const isShape = node.type === 'inlineShape'
      const words = isShape ? [] : drawingWords(node)
      const mark = isShape ? '' : ` ${TEXT_OBJECT}="${escapeHtml(node.id)}"`
      if (words.length > 0) {
        // The words of a drawing are no part of the sentence in which it stands, and captions stand below their picture.
        const breakAt = (beside: readonly InlineNode[]) =>
          inlinePlainText(beside).trim() || beside.some(({ type }) => type === 'inlinePicture') ? '<br>' : ''
        const lines = words.map((text) => escapeHtml(text).replaceAll('\n', '<br>')).join('<br>')
        return `<span${mark}>${breakAt(nodes.slice(0, index))}${lines}${breakAt(nodes.slice(index + 1))}</span>`
      }
      // Other programs get the numbers of a chart.
      const { kind, markup } = (isShape ? {} : (node.advancedObject ?? {})) as { kind?: string; markup?: string }
      if (kind === 'chart' && markup && isChartMarkup(markup))
        return `<div${mark}>${chartRowsHtml(rowsOfChartMarkup(markup))}</div>`
      // Lines and plain shapes say nothing in words. Their names are those that programs give.
      if (!isShape && !node.altText) return `<span${mark}></span>`
      const label = (isShape ? node.text : node.altText) ?? ''
      const stroke = isShape ? colorCss(node.stroke) : '#aab2bd'
      const style = styleAttribute([
        ['display', 'inline-block'],
        ['width', px(node.widthPx)],
        ['height', px(node.heightPx)],
        ['background-color', isShape ? colorCss(node.fill) : undefined],
        ['border', stroke && `1px solid ${stroke}`],
      ])
      const role = isShape ? '' : `${mark} role="img" aria-label="${escapeHtml(label)}"`
      return `<span${role}${style}>${escapeHtml(label)}</span>`
    }
    case 'math':
      return node.ast ? equationHtml(node.ast, node.display) : escapeHtml(node.textFallback)
    case 'hyperlink': {
      const target = safeLinkTarget(node) ?? ''
      return `<a href="${escapeHtml(target)}">${inlinesToHtml(node.children)}</a>`
    }
    case 'bookmark': {
      const words = inlinesToHtml(node.children)
      // Links lead to where it begins.
      const isStart = !node.rangeRole || node.rangeRole === 'single' || node.rangeRole === 'start'
      return isStart ? `<span id="${escapeHtml(node.name)}">${words}</span>` : words
    }
    case 'footnoteReference':
      return '<sup>[Footnote]</sup>'
    case 'endnoteReference':
      return '<sup>[Endnote]</sup>'
    default: {
      if (isFormSign(node)) return escapeHtml(formSignText(node))
      const words = isDeletion(node) ? '' : inlinesToHtml(childrenOf(node) ?? [])
      const target = linkTargetOf(node)
      return target && words ? `<a href="${escapeHtml(target)}">${words}</a>` : words
    }
  }
}

/** Tables without lines of their own have those of their styles. */
export const blocksToHtml = (blocks: readonly WordBlock[], tableStyles: readonly WordTableStyle[] = []): string =>
  withLists(withoutStruckParagraphs(blocks).map((block) => blockToHtml(block, tableStyles))).replaceAll(
    '</blockquote><blockquote>',
    '',
  )

const SIDES = ['top', 'right', 'bottom', 'left'] as const

const lineOf = ({ style, widthPt = 0.5, color }: CellBorder): string =>
  style === 'none' || style === 'nil'
    ? 'none'
    : `${widthPt}pt ${/^(?:double|dashed|dotted)$/.test(style) ? style : 'solid'} ${colorCss(color) ?? '#000000'}`

/** What the table's style gives to a cell besides its lines. */
export const cellStyled = (
  table: TableBlock,
  { rowIndex, columnStart, columnEnd }: TableGridEntry,
  tableStyles: readonly WordTableStyle[],
): StyledCell => {
  const columnCount = Math.max(table.columns?.length ?? 0, ...table.rows.map(rowGridWidth))
  return styledCell(tableStyles, table, rowIndex, { columnStart, columnEnd, columnCount })
}

/** The lines around a cell: its own, else its table's, else those of the table's style. */
export function cellLines(table: TableBlock, place: TableGridEntry, style: WordTableStyle | undefined): Declaration[] {
  const columnCount = Math.max(table.columns?.length ?? 0, ...table.rows.map(rowGridWidth))
  const isOuter = {
    top: place.rowIndex === 0,
    right: place.columnEnd >= columnCount - 1,
    bottom: place.rowEndIndex >= table.rows.length - 1,
    left: place.columnStart === 0,
  }
  const given = { ...presetBorders(table.borderPreset ?? ''), ...table.borders }
  return SIDES.map((side) => {
    const inside = side === 'top' || side === 'bottom' ? 'insideH' : 'insideV'
    const own = place.cell.borders?.[side] ?? given[isOuter[side] ? side : inside]
    const name = `border-${side}`
    const styled = (isOuter[side] ? style?.tableCss?.[name] : undefined) ?? style?.cellCss?.[name]
    return [name, own ? lineOf(own) : styled]
  })
}

/** The room around the words of a cell. Pages of the web give them none. */
function cellPadding({ cellPaddingPt: given }: TableBlock): string {
  const room = typeof given === 'number' ? { top: given, right: given, bottom: given, left: given } : given
  return SIDES.map((side) => `${room?.[side] ?? (side === 'left' || side === 'right' ? 5.4 : 0)}pt`).join(' ')
}

/** As it is given; pages of the web know all its units. */
const lengthOf = (length: string | number | undefined): string | undefined => {
  if (typeof length === 'number') return px(length)
  return /^(?!0\D)[\d.]+(?:pt|px|in|cm|mm|%)$/.test(length ?? '') ? length : undefined
}

/** Tables within others are there for their places: without their widths all would stand close together. */
function tableToHtml(table: TableBlock, tableStyles: readonly WordTableStyle[], isWithin: boolean): string {
  const isPage =
    isWithin || table.rows.some(({ cells }) => cells.some(({ blocks }) => blocks.some(({ type }) => type === 'table')))
  const style = resolveTableStyle(tableStyles, table.styleId)
  const columns = table.columns?.map(({ width }) => twipsOf(width) ?? 0) ?? []
  const widthOf = (from: number, to: number) => {
    const width = columns.slice(from, to).reduce((sum, one) => sum + one, 0)
    return width > 0 ? pointsText(width) : undefined
  }
  const places = new Map(tableCellGrid(table).map((place) => [place.cell, place]))
  const rows = table.rows.map((row) => {
    const cells = row.cells.map((cell) => {
      const { columnSpan = 1, rowSpan = 1, blocks, shading } = cell
      const place = places.get(cell)
      const { ground, format } = place ? cellStyled(table, place, tableStyles) : { format: {} }
      const look = styleAttribute([
        ...(place ? cellLines(table, place, style) : []),
        ['padding', cellPadding(table)],
        ...(isPage && place
          ? ([
              ['width', widthOf(place.columnStart, place.columnEnd + 1) ?? lengthOf(cell.width)],
              ['height', lengthOf(row.height)],
            ] as const)
          : []),
        ...colorsOn(colorCss(shading) ?? ground, format.color),
        ['font-weight', format.bold ? '700' : undefined],
        ['font-style', format.italic ? 'italic' : undefined],
        // Pages of the web put the words in the middle, and sheets at the bottom, which is seen beside higher cells.
        ['vertical-align', cell.verticalAlign === 'center' ? 'middle' : (cell.verticalAlign ?? 'top')],
        ['text-align', blocks[0]?.type === 'paragraph' ? blocks[0].format.alignment : undefined],
      ])
      const spans = `colspan="${Number(columnSpan)}" rowspan="${Number(rowSpan)}"`
      // Pages of the web would put a line above and below the words.
      const content = withLists(blocks.map((block) => blockToHtml(block, tableStyles, '0')))
      return `<td ${spans}${look}>${content}</td>`
    })
    return `<tr>${cells.join('')}</tr>`
  })
  const look = styleAttribute([
    ['border-collapse', 'collapse'],
    ['width', isPage ? (lengthOf(table.width) ?? widthOf(0, columns.length)) : undefined],
  ])
  const direction = table.style?.direction === 'rtl' ? ' dir="rtl"' : ''
  return `<table${direction}${look}><tbody>${rows.join('')}</tbody></table>`
}

const NUMERALS: Readonly<Record<string, ListNumerals>> = {
  lowerLetter: 'a',
  upperLetter: 'A',
  lowerRoman: 'i',
  upperRoman: 'I',
}
const MOST_ITEMS = 200

/** How a list counts, and the number of an item. */
function countOf({ marker = '', format = '' }: Partial<ParagraphNumbering> = {}) {
  const numerals = NUMERALS[format]
  if (!numerals) return { number: Number(/(\d+)\D*$/.exec(marker)?.[1] ?? 1) }
  const letters = /([a-z]+)[^a-z]*$/i.exec(marker)?.[1]
  let number = MOST_ITEMS
  while (number > 1 && formatListNumber(number, format) !== letters) number--
  return { numerals, number }
}

/** What lists of web pages can count: "2.", "b)", "(iv)". */
const COUNTED_MARKER = /^[^\p{L}\p{N}]*(?:\d+|[a-z]+)[^\p{L}\p{N}]*$/iu

/** The number of a heading or clause, such as "1.1" or "Article 2", which a page has to say in letters. */
function writtenNumber({ numbering, __paragraphMarkFormat: ofEnd }: ParagraphBlock, isHeading: boolean): string {
  const marker = numbering && numbering.format !== 'bullet' ? numbering.marker.trim() : ''
  if (!marker || (!isHeading && COUNTED_MARKER.test(marker))) return ''
  const text = numbering!.suffix === 'nothing' ? marker : `${marker} `
  return inlinesToHtml([{ id: 'number', type: 'text', text, format: { ...ofEnd, ...numbering!.__textFormat } }])
}

/** Whether an item's number is one letter of another script, which slides and Markdown count in their own way. */
const countsOtherLetters = ({ marker = '' }: Partial<ParagraphNumbering> = {}) =>
  readOtherLetter(marker.replaceAll(/[^\p{L}\p{N}]/gu, '')) !== undefined

/** A paragraph that begins with the box of a task. */
export const TASK = /^[☐☑]\s/

/** Of documents made from Markdown. */
const CODE_STYLE = 'MarkdownCode'

function codeToHtml({ children, sourceType, sourcePath = '' }: ParagraphBlock): string {
  const [language] = (sourceType === 'markdown:code-block' && /^[\w+#-]+/.exec(sourcePath)) || []
  const kind = language ? ` class="language-${language}"` : ''
  return `<pre><code${kind}>${escapeHtml(inlinePlainText(children))}</code></pre>`
}

function blockToHtml(block: WordBlock, tableStyles: readonly WordTableStyle[], space?: string): CopiedParagraph {
  if (block.type === 'opaque') return { html: `<p>${escapeHtml(block.textFallback)}</p>` }
  if (block.type === 'sectionBreak') return { html: '' }
  if (block.type === 'paragraph') {
    if (block.styleId === CODE_STYLE) return { html: codeToHtml(block) }
    // Pages of the web have no other title than their first heading.
    const heading = block.styleId === 'Title' ? '1' : /^heading([1-6])$/i.exec(block.styleId ?? '')?.[1]
    const written = writtenNumber(block, heading !== undefined)
    const isCounted = written !== '' && !heading && countsOtherLetters(block.numbering)
    const number = isCounted ? `<span ${LIST_FACT}="ignore">${written}</span>` : written
    // Many clauses have their list from their style.
    const { numbering, format } = block
    const { listType = numbering?.format, listLevel = numbering?.level } = format
    const tag = heading ? `h${heading}` : listType && !number ? 'li' : 'p'
    const isItem = tag === 'li'
    // Mostly the style says it, which pages of the web don't know.
    const isRightToLeft = block.format.rightToLeft ?? beginsRightToLeft(inlinePlainText(block.children))
    const direction = isRightToLeft ? ' dir="rtl"' : ''
    const fact = isCounted ? ` ${LIST_FACT}="level${(listLevel ?? 0) + 1}"` : ''
    const style = styleAttribute([
      ...colorsOn(colorCss(block.format.shading)),
      ['text-align', block.format.alignment],
      ['margin-top', space],
      ['margin-bottom', space],
      // Lists are indented by themselves, and numbers stand before the indent.
      ['margin-left', isItem || number ? undefined : pt(block.format.leftIndentPt)],
      ['margin-right', pt(block.format.rightIndentPt)],
      // The box of a task stands in the place of its bullet.
      [
        'list-style-type',
        isItem && !block.numbering && TASK.test(inlinePlainText(block.children)) ? 'none' : undefined,
      ],
      // Pages of the web would make one blank of a tab or an indent.
      ['white-space', /\t|^ | {2}/m.test(inlinePlainText(block.children)) ? 'pre-wrap' : undefined],
    ])
    const html = `<${tag}${direction}${fact}${style}>${number}${inlinesToHtml(block.children)}</${tag}>`
    return {
      html: tag === 'p' && block.styleId === 'Quote' ? `<blockquote>${html}</blockquote>` : html,
      ...(isItem && {
        list: listType === 'bullet' ? 'ul' : 'ol',
        isRightToLeft,
        level: listLevel,
        ...(listType !== 'bullet' && countOf(block.numbering)),
      }),
    }
  }
  return { html: tableToHtml(block, tableStyles, space !== undefined) }
}
