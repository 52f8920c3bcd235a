/*
 * Writes a document as plain text or as a single HTML page. Both ways number the notes first and
 * put them after the text in the order in which they are first referred to. Plain text goes block
 * by block through textLines, which calls itself for cells and drawings. The page is written by
 * PageWriter, from blocks down to inline nodes and back up to blocks for cells and text boxes.
 * Looks are collected as declarations, and declare turns them into the text of a style attribute.
 */
import { escapeHtml } from '@/ooxml'
import { mathWrittenLine, renderMathAstMathMl } from '@/text/equations'
import { sharedFontFamily } from '@/text/fonts'
import {
  cellLines,
  cellStyled,
  childrenOf,
  colorCss,
  colorsOn,
  contrastingTextColor,
  createParagraph,
  type DrawingNode,
  noteNumbers,
  formSignText,
  headingLevelOf,
  type InlineNode,
  isDeletion,
  isFormSign,
  type NoteNumberOf,
  type ParagraphBlock,
  type ParagraphFormat,
  paragraphText,
  type PictureNode,
  projectDocumentTableStyles,
  resolveParagraphFormats,
  resolveRunTextFormat,
  resolveTableStyle,
  linkTargetOf,
  safeLinkTarget,
  seenPicture,
  type TableBlock,
  tableCellGrid,
  tableText,
  type TextFormat,
  textGround,
  walkInlineNodes,
  type WordBlock,
  type WordDocument,
  type WordDrawingElement,
  type WordNote,
} from '@/word/model'
import { blocksInDrawings } from './drawing-text'

/** The whole document in formats that programs of other kinds read. Its pictures' data stand in their records. */

// Plain text

/** What stands in a line of letters for something that is none. */
function lettersFor(node: InlineNode, numberOf: NoteNumberOf): string | undefined {
  // Undefined means that the node isn't replaced at all, while an empty string replaces it with
  // nothing.
  if (isFormSign(node)) return formSignText(node)
  if (node.type === 'math') return node.ast ? mathWrittenLine(node.ast) : node.textFallback
  const isFootnote = node.type === 'footnoteReference'
  if (!isFootnote && node.type !== 'endnoteReference') return undefined
  const number = isFootnote ? numberOf('footnote', node.footnoteId) : numberOf('endnote', node.endnoteId)
  // A note without a number gives no letters here, so its reference stays in the paragraph as the
  // node it was.
  return number && `[${number}]`
}

/** The paragraph as its page shows it; nothing where all of its text is hidden. */
function shownParagraph(
  styles: WordDocument['styles'],
  block: ParagraphBlock,
  numberOf: NoteNumberOf,
): ParagraphBlock | undefined {
  const { textFormat } = resolveParagraphFormats(styles, block)
  let isHidden = false
  // Rebuilds the nodes with hidden runs left out and signs, equations and note marks turned into
  // text nodes, which paragraphText then reads like other text. It goes into children, so links
  // are covered too.
  const shown = (nodes: readonly InlineNode[]): InlineNode[] =>
    nodes.flatMap((node): InlineNode[] => {
      if (node.type === 'text' && resolveRunTextFormat(styles, node.format, textFormat).hidden) {
        isHidden = true
        return []
      }
      const letters = lettersFor(node, numberOf)
      if (letters !== undefined) return [{ id: node.id, type: 'text', text: letters, format: {} }]
      return 'children' in node ? [{ ...node, children: shown(node.children) } as InlineNode] : [node]
    })
  const paragraph = { ...block, children: shown(block.children) }
  // Both conditions are needed: a paragraph that was empty from the start keeps its blank line,
  // and one with some visible text stays.
  return isHidden && !paragraphText(paragraph) ? undefined : paragraph
}

/**
 * An entry can hold line breaks itself, as a whole table is one entry.
 */
function textLines(styles: WordDocument['styles'], block: WordBlock, numberOf: NoteNumberOf): string[] {
  const linesOf = (inner: WordBlock) => textLines(styles, inner, numberOf)
  if (block.type === 'paragraph') {
    const shown = shownParagraph(styles, block, numberOf)
    if (!shown) return []
    // Symbol fonts have their bullets among characters that no other font shows.
    const marker = block.numbering?.marker.replace(/[\uE000-\uF8FF]/g, '•')
    // Words in drawings follow the paragraph as lines of their own, without the blank ones.
    const drawn = blocksInDrawings(shown)
      .flatMap(linesOf)
      .filter((line) => line.trim() !== '')
    return [marker ? `${marker}\t${paragraphText(shown)}` : paragraphText(shown), ...drawn]
  }
  // Blocks within a cell are joined with spaces, since a line break would look like the next row.
  if (block.type === 'table') return [tableText(block, (blocks) => blocks.flatMap(linesOf).join(' '))]
  return block.type === 'opaque' && block.textFallback ? [block.textFallback] : []
}

export function documentAsText(document: WordDocument): string {
  const numberOf = noteNumbers(document)
  // A note with no number shows its custom mark.
  const notes = notesInOrder(document).map(
    ({ kind, note }) => `[${numberOf(kind, note.id) ?? note.customMark ?? ''}] ${note.text}`,
  )
  // U+FFFC is the placeholder for an object in text and would show up as a stray sign.
  const lines = document.blocks
    .flatMap((block) => textLines(document.styles, block, numberOf))
    .map((line) => line.replaceAll('\uFFFC', ''))
  // The empty string at the end gives the last line its line break, and the one before the notes
  // sets them apart.
  return [...lines, ...(notes.length > 0 ? ['', ...notes] : []), ''].join('\n')
}

interface ReferredNote {
  readonly kind: 'footnote' | 'endnote'
  readonly note: WordNote
}

/** Notes as the text refers to them. */
export function notesInOrder({ blocks, footnotes, endnotes }: WordDocument): ReferredNote[] {
  // Setting a key again keeps its first place in a Map, so a note referred to twice is listed
  // once, where it was first named.
  const found = new Map<string, ReferredNote>()
  walkInlineNodes(blocks, (node) => {
    const isFootnote = node.type === 'footnoteReference'
    if (!isFootnote && node.type !== 'endnoteReference') return
    const id = isFootnote ? node.footnoteId : node.endnoteId
    const note = (isFootnote ? footnotes : endnotes).find((one) => one.id === id)
    if (note) found.set(id, { kind: isFootnote ? 'footnote' : 'endnote', note })
  })
  return [...found.values()]
}

// A page

type Declarations = Readonly<Record<string, string | number | undefined | false>>

/** A value from a file must stay one value. */
const isPlain = (value: string) => !/[;{}<>\\]|url\s*\(|expression/i.test(value)

/**
 * Leaves out undefined, false and empty values but keeps 0, and drops the whole declaration if its
 * value isn't plain. { width: 0, color: undefined, top: 'a;b' } becomes "width:0".
 */
const declare = (declarations: Declarations): string =>
  Object.entries(declarations)
    .flatMap(([name, value]) => (value || value === 0 ? (isPlain(String(value)) ? [`${name}:${value}`] : []) : []))
    .join(';')

/**
 * Rounds to hundredths, so 10.456 becomes "10.46pt". Undefined is passed on for declare to leave
 * out.
 */
const pt = (value: number | undefined) => (value === undefined ? undefined : `${Math.round(value * 100) / 100}pt`)

/**
 * For bold and italic, false and undefined differ: false is written as 400 or normal, so that a
 * run can undo what its paragraph sets, while undefined writes nothing.
 */
function textStyle(format: TextFormat): Declarations {
  // Both kinds of line share one CSS property, so they have to be joined into one value.
  const lines = [
    ...(format.underline && format.underline !== 'none' ? ['underline'] : []),
    ...(format.strikethrough || format.doubleStrikethrough ? ['line-through'] : []),
  ]
  return {
    'font-family': format.fontFamily && sharedFontFamily(format.fontFamily),
    'font-size': pt(format.fontSizePt),
    'font-weight': format.bold ? 700 : format.bold === false && 400,
    'font-style': format.italic ? 'italic' : format.italic === false && 'normal',
    'text-decoration': lines.join(' '),
    color: colorCss(format.color),
    'background-color': textGround(format),
    'text-transform': format.allCaps && 'uppercase',
    'font-variant': format.smallCaps && 'small-caps',
    'letter-spacing': format.characterSpacingPt ? pt(format.characterSpacingPt) : undefined,
    'vertical-align': format.superscript ? 'super' : format.subscript && 'sub',
  }
}

function paragraphStyle(format: ParagraphFormat, isItem: boolean): Declarations {
  // Items leave their left and first-line indents to the HTML list, which would otherwise be added
  // to them. Space above and below is written even when it is 0, because browsers give paragraphs
  // margins of their own.
  return {
    'text-align': format.alignment,
    'margin-left': isItem ? undefined : pt(format.leftIndentPt),
    'margin-right': pt(format.rightIndentPt),
    'text-indent': isItem ? undefined : pt(format.firstLineIndentPt),
    'margin-top': pt(format.spaceBeforePt ?? 0),
    'margin-bottom': pt(format.spaceAfterPt ?? 0),
    'line-height': format.lineSpacing,
    'background-color': colorCss(format.shading),
    direction: format.rightToLeft && 'rtl',
    'break-before': format.pageBreakBefore && 'page',
  }
}

/** What a run says otherwise than its paragraph. */
function difference(own: Declarations, around: Declarations): Declarations {
  // Compares the finished values. If the paragraph has 12pt and the run has 12pt and is bold, only
  // font-weight:700 is left.
  return Object.fromEntries(Object.entries(own).filter(([name, value]) => value !== around[name]))
}

/**
 * Keeps no state between calls, only the document and the note numbers. The list of open tags is
 * local to blocks, so a cell or text box can call blocks again while an outer list is still open.
 */
class PageWriter {
  constructor(
    private readonly document: WordDocument,
    private readonly numberOf: NoteNumberOf,
  ) {}

  /**
   * Turns flat paragraphs with levels into nested lists. An item is left open after its paragraph,
   * because a deeper list has to stand inside it; each tag in open therefore has one li still to
   * be closed.
   */
  blocks(blocks: readonly WordBlock[]): string {
    let out = ''
    /** The lists that are open, by their tags. */
    const open: string[] = []
    const close = (depth: number) => {
      while (open.length > depth) out += `</li></${open.pop()}>`
    }
    for (const block of blocks) {
      const numbering = block.type === 'paragraph' ? this.itemOf(block) : undefined
      if (block.type !== 'paragraph' || !numbering) {
        close(0)
        out += this.block(block)
        continue
      }
      const depth = numbering.level + 1
      const tag = numbering.format === 'bullet' ? 'ul' : 'ol'
      // A list of the other kind at the same level can't go on in this one. It is closed with
      // everything deeper, and the loop below opens the new one.
      if (open.length >= depth && open[depth - 1] !== tag) close(depth - 1)
      // The next item of a list that is open: deeper lists are closed first, then the item before
      // it.
      if (open.length >= depth) {
        close(depth)
        out += '</li>'
      }
      const { paragraphFormat } = resolveParagraphFormats(this.document.styles, block)
      // A level that is skipped gets an item without a marker to hold the deeper list. An item of
      // level 1 with nothing open gives a list, such an item, and the inner list.
      while (open.length < depth) {
        open.push(tag)
        out += `<${tag}${paragraphFormat.rightToLeft ? ' dir="rtl"' : ''}>`
        if (open.length < depth) out += '<li style="list-style-type:none">'
      }
      // The marker is written out as a quoted string, so that the page shows "1) " as the document
      // has it and doesn't count by itself. Bullets are left to the browser.
      const marker = numbering.format === 'bullet' ? undefined : JSON.stringify(`${numbering.marker} `)
      out += `<li${marker ? ` style="${escapeHtml(`list-style-type:${marker.replaceAll('\\', '')}`)}"` : ''}>${this.paragraph(block)}`
    }
    close(0)
    return out
  }

  private block(block: WordBlock): string {
    if (block.type === 'paragraph') return this.paragraph(block)
    if (block.type === 'table') return this.table(block)
    if (block.type === 'sectionBreak') return ''
    return block.altChunk?.html ?? `<p>${escapeHtml(block.textFallback)}</p>`
  }

  /** The number of a heading is a part of it. */
  private itemOf(block: ParagraphBlock): ParagraphBlock['numbering'] {
    const { numbering } = block
    // A numbered heading is no item: blocks then closes the open lists, and paragraph writes the
    // marker before the words. A heading with a bullet stays an item.
    return numbering?.format === 'bullet' || headingLevelOf(this.document, block) === undefined ? numbering : undefined
  }

  private paragraph(block: ParagraphBlock): string {
    const { styles } = this.document
    const { paragraphFormat, textFormat } = resolveParagraphFormats(styles, block)
    const level = headingLevelOf(this.document, block)
    const isItem = this.itemOf(block) !== undefined
    // HTML has six heading levels, so deeper ones become ordinary paragraphs.
    const tag = level !== undefined && level <= 6 ? `h${level}` : 'p'
    // The runs are compared with these declarations, so they must be the same ones that the
    // paragraph's own tag carries.
    const around = textStyle(textFormat)
    const style = declare({ ...paragraphStyle(paragraphFormat, isItem), ...around })
    const number = !isItem && block.numbering?.marker ? `${escapeHtml(block.numbering.marker)} ` : ''
    const content = number + this.nodes(block.children, textFormat, around)
    // An empty paragraph would collapse to no height without the line break.
    return `<${tag} style="${escapeHtml(style)}">${content || '<br>'}</${tag}>`
  }

  /**
   * The paragraph's text format comes in two forms: inherited is what runs resolve against, and
   * around is the same as declarations. Links and bookmarks pass both on unchanged, as they add no
   * look of their own.
   */
  private nodes(nodes: readonly InlineNode[], inherited: TextFormat, around: Declarations): string {
    return nodes.map((node) => this.node(node, inherited, around)).join('')
  }

  /** A picture or text box of a drawing, with its ground: letters are mostly chosen for that. */
  private element({ src, width, height, text = '', textBlocks, fill, fillGradient }: WordDrawingElement): string {
    const size = `width="${Math.round(width)}" height="${Math.round(height)}"`
    const image = src ? `<img src="${escapeHtml(src)}" alt="" ${size}>` : ''
    // A box can't stand inside a paragraph, so its lines are parts of the line.
    const words = textBlocks
      ? this.blocks(textBlocks)
          .replace(/<(?:p|h\d)\b([^>]*)>/g, '<span$1>')
          .replace(/<\/(?:p|h\d)>/g, '</span><br>')
          .replace(/<\/?(?:ul|ol|li|div|table)\b[^>]*>/g, ' ')
          .replace(/(?:<br>|\s)+$/, '')
      : escapeHtml(text)
    // A gradient can't be kept here, so its first colour stands for it and goes before the plain
    // fill.
    const ground = colorCss(fillGradient?.stops[0]?.color ?? fill)
    // Without words or a ground there is nothing to set apart, and the box is left out.
    if (!words || !ground) return image + words
    const box = { display: 'inline-block', 'vertical-align': 'top', padding: '0 4px' }
    // The contrasting colour is for words that name none; runs with a colour of their own override
    // it in their spans.
    const look = { ...box, color: contrastingTextColor(ground), 'background-color': ground }
    return `${image}<span style="${escapeHtml(declare(look))}">${words}</span>`
  }

  private node(node: InlineNode, inherited: TextFormat, around: Declarations): string {
    switch (node.type) {
      case 'text': {
        const format = resolveRunTextFormat(this.document.styles, node.format, inherited)
        if (format.hidden) return ''
        const style = declare(difference(textStyle(format), around))
        const text = escapeHtml(node.text)
        return style ? `<span style="${escapeHtml(style)}">${text}</span>` : text
      }
      case 'tab':
        // A bare tab would be shown as a single space.
        return '<span style="white-space:pre">&#9;</span>'
      case 'break':
        // Only line breaks have a counterpart here; other kinds leave nothing.
        return node.breakType === 'line' ? '<br>' : ''
      case 'inlinePicture':
        return picture(node)
      case 'inlineDrawing': {
        const content = node.elements.map((one) => this.element(one)).join('')
        // For whoever can draw it.
        const isDrawn = node.advancedObject !== undefined || node.elements.length > 1
        const id = isDrawn ? ` data-figure="${escapeHtml(node.id)}"` : ''
        const label = node.altText ? ` aria-label="${escapeHtml(node.altText)}"` : ''
        const place = declare(besideText(node))
        // The width is set only where text runs around the drawing.
        return `<span role="figure"${id}${label}${place && ` style="${place};width:${node.widthPx ?? 0}px"`}>${content}</span>`
      }
      case 'inlineShape':
        return escapeHtml(node.text ?? '')
      case 'math':
        return node.ast ? renderMathAstMathMl(node.ast) : escapeHtml(node.textFallback)
      case 'hyperlink': {
        // Without a usable target the words stay, just not as a link.
        const target = safeLinkTarget(node)
        const content = this.nodes(node.children, inherited, around)
        return target ? `<a href="${escapeHtml(target)}">${content}</a>` : content
      }
      case 'bookmark': {
        const content = this.nodes(node.children, inherited, around)
        // A bookmark may be split into a start and an end node. Only one of them may carry the id,
        // since an id has to be unique on a page.
        const isStart = node.rangeRole === undefined || node.rangeRole === 'single' || node.rangeRole === 'start'
        return isStart ? `<a id="${escapeHtml(node.name)}"></a>${content}` : content
      }
      case 'footnoteReference':
      case 'endnoteReference': {
        const isFootnote = node.type === 'footnoteReference'
        const id = isFootnote ? node.footnoteId : node.endnoteId
        const number = this.numberOf(isFootnote ? 'footnote' : 'endnote', id) ?? '*'
        // Leads to the paragraph that documentAsHtml writes with the same id below the text.
        return `<sup><a href="#${escapeHtml(id)}">${escapeHtml(number)}</a></sup>`
      }
      default: {
        if (isFormSign(node)) return escapeHtml(formSignText(node))
        // Deleted text is left out. Other wrappers are passed through to their children, and a
        // node without children gives nothing.
        const content = isDeletion(node) ? '' : this.nodes(childrenOf(node) ?? [], inherited, around)
        const target = linkTargetOf(node)
        return target && content ? `<a href="${escapeHtml(target)}">${content}</a>` : content
      }
    }
  }

  private table(table: TableBlock): string {
    const { tableStyles = [] } = this.document
    const tableStyle = resolveTableStyle(tableStyles, table.styleId)
    // Looked up by the cell object itself, so the grid must be made from the same table whose rows
    // are walked below.
    const places = new Map(tableCellGrid(table).map((place) => [place.cell, place]))
    const rows = table.rows.map((row) => {
      const cells = row.cells.map((cell) => {
        const { columnSpan = 1, rowSpan = 1, shading, verticalAlign, width } = cell
        const place = places.get(cell)!
        const { ground, format } = cellStyled(table, place, tableStyles)
        // A cell's own shading goes before the ground from the table style, and the text colour is
        // chosen together with whichever applies. A width given as a number is in pixels, while a
        // string such as "225pt" is kept.
        const style = declare({
          ...Object.fromEntries(cellLines(table, place, tableStyle)),
          ...Object.fromEntries(colorsOn(colorCss(shading) ?? ground, format.color)),
          'font-weight': format.bold && 700,
          'font-style': format.italic && 'italic',
          'vertical-align': verticalAlign === 'center' ? 'middle' : (verticalAlign ?? 'top'),
          width: typeof width === 'number' ? `${width}px` : width,
        })
        const tag = row.isHeader ? 'th' : 'td'
        const spans = `${columnSpan > 1 ? ` colspan="${columnSpan}"` : ''}${rowSpan > 1 ? ` rowspan="${rowSpan}"` : ''}`
        // Cells hold whole blocks, so lists and tables inside them start afresh here.
        return `<${tag}${spans} style="${escapeHtml(style)}">${this.blocks(cell.blocks)}</${tag}>`
      })
      return `<tr>${cells.join('')}</tr>`
    })
    const look = table.style?.direction === 'rtl' ? ' dir="rtl"' : ''
    return `<table${look}><tbody>${rows.join('')}</tbody></table>`
  }
}

/** Where text runs around an object. A caption stands below its picture. */
function besideText({ wrap, horizontalPosition, widthPx = 0 }: PictureNode | DrawingNode): Declarations {
  // With other kinds of wrapping, or none, the object stays in the line.
  if (wrap !== 'square' && wrap !== 'tight' && wrap !== 'through') return {}
  const { align, offsetPx = 0 } = horizontalPosition ?? {}
  // CSS has no float for the centre.
  if (align === 'center') return {}
  // Without an alignment, the side is the half of the line in which the object's middle lies. An
  // offset of 400 and a width of 100 put it at 450, beyond 312, so it goes right; an offset of 0
  // and a width of 200 put it at 100, so it goes left.
  const side = (align ? align === 'right' : offsetPx + widthPx / 2 > HALF_LINE_PX) ? 'right' : 'left'
  // Clearing the same side puts pictures that follow each other below one another. The margin is
  // on the side of the text.
  return { float: side, clear: side, margin: side === 'right' ? '0 0 0 1em' : '0 1em 0 0' }
}
const HALF_LINE_PX = 312

function picture(node: PictureNode): string {
  const { altText = '' } = node
  const { src, widthPx, heightPx } = seenPicture(node)
  // A picture without data is named by its description in brackets, or left out if it has none.
  if (!src) return altText ? escapeHtml(`[${altText}]`) : ''
  // Charts of the newer kinds stand as pictures that are none.
  if (/^data:(?!image\/)/i.test(src)) {
    return `<span role="figure" data-figure="${escapeHtml(node.id)}">${escapeHtml(altText)}</span>`
  }
  const size = { width: widthPx && `${widthPx}px`, height: heightPx && `${heightPx}px` }
  const style = declare({ ...size, ...besideText(node) })
  return `<img src="${escapeHtml(src)}" alt="${escapeHtml(altText)}"${style ? ` style="${style}"` : ''}>`
}

/**
 * Browsers make headings and th cells bold by themselves. That is turned off, because bold from
 * the document is written on the elements. The notes clear both sides to stay below floating
 * pictures.
 */
const RULES =
  'body{max-width:50em;margin:2em auto;padding:0 1em}table{border-collapse:collapse;margin:.5em 0}' +
  'table[dir=rtl]{margin-left:auto}' +
  'td,th{padding:0 5.4pt;text-align:start}th,h1,h2,h3,h4,h5,h6{font-weight:normal}img{max-width:100%}' +
  'ul,ol{margin:0}aside{clear:both;border-top:1px solid #999;margin-top:2em;font-size:.85em}'

/** One page that needs nothing else. */
export function documentAsHtml(document: WordDocument): string {
  const numberOf = noteNumbers(document)
  const writer = new PageWriter(document, numberOf)
  const notes = notesInOrder(document).map(({ kind, note }) => {
    // The same fallback as at the reference, so both show the same mark.
    const number = numberOf(kind, note.id) ?? '*'
    return `<p id="${escapeHtml(note.id)}" dir="auto"><sup>${escapeHtml(number)}</sup> ${escapeHtml(note.text)}</p>`
  })
  const { Title } = document.documentProperties ?? {}
  // An empty title counts as none, and the document's name takes its place.
  const title = typeof Title === 'string' && Title ? Title : (document.metadata.documentName ?? '')
  const language = document.metadata.language
  // An empty new paragraph has no settings of its own, so it yields the document's default font
  // for the body.
  const { fontFamily } = resolveParagraphFormats(document.styles, createParagraph('')).textFormat
  const look = escapeHtml(declare({ 'font-family': fontFamily && sharedFontFamily(fontFamily) }))
  // The blocks go through projectDocumentTableStyles before they are written, while the notes were
  // gathered from the document as it was passed in.
  return (
    `<!DOCTYPE html>\n<html${language ? ` lang="${escapeHtml(language)}"` : ''}><head><meta charset="utf-8">` +
    `<meta name="viewport" content="width=device-width,initial-scale=1"><title>${escapeHtml(title)}</title>` +
    `<style>${RULES}</style></head><body${look && ` style="${look}"`}>${writer.blocks(projectDocumentTableStyles(document).blocks)}` +
    `${notes.length > 0 ? `<aside>${notes.join('')}</aside>` : ''}</body></html>\n`
  )
}
