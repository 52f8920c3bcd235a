/*
 * Reads Markdown source into the blocks of a Word document and records for each block the stretch
 * of source that it came from. Front matter is split off first; the parser's tokens for the rest
 * are then walked once, while stacks of open lists, quotes and items tell how deep each block
 * stands and whether it begins an item. Blocks and their source pieces are pushed in pairs, so
 * that one index serves for both. HTML that is read as Markdown, and the cells of HTML tables, run
 * through a nested projection that shares ids and numbering with the outer one. Room between
 * neighbours is added last, when the order of blocks is settled.
 */
import type { Token } from 'markdown-it'
import { beginsRightToLeft, firstLetter } from '@/text/scripts'
import {
  blockText,
  builtInNumberingDefinition,
  createBlankDocument,
  type InlineNode,
  lineAcross,
  type NumberingDefinition,
  type OpaqueBlock,
  type ParagraphBlock,
  type ParagraphFormat,
  paragraphText,
  type TableBlock,
  type TableRow,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import { type FlowchartImage, isDiagramLanguage, onPaper, renderFlowchartSvg } from '../flowchart/svg'
import {
  createMarkdownParser,
  extractMarkdownHeadings,
  type FrontMatter,
  noteAttributes,
  noteReferences,
  parseFrontMatterEntries,
  type SourceRange,
  splitFrontMatter,
} from '../model'
import { isLines } from './command-filter'
import { attributeOf } from './html-tags'
import { isListItem, itemMarkId, itemsOfLists, withBoxes } from './list-items'
import {
  checkBoxes,
  inlineNodes,
  type InlineOptions,
  type PictureSize,
  textLines,
  withAttributes,
} from './inline-nodes'
import {
  cellFormat,
  diagramFormat,
  headerShading,
  headingStyleId,
  isLooseItem,
  itemFormat,
  itemLevels,
  itemTextFormat,
  looseItem,
  markdownStyleIds,
  markdownWordStyles,
  ruleFormat,
  tableLook,
  tightItem,
} from './styles'

/**
 * Where both readHtml and showHtml are given, readHtml wins, for blocks as well as for HTML within
 * a line. With neither, a block of raw HTML becomes editable text and a diagnostic says so.
 */
export interface MarkdownWordOptions {
  readonly documentName?: string
  readonly createdAt?: number
  /** Of pictures whose size is known, by their addresses as written. */
  readonly pictureSizes?: ReadonlyMap<string, PictureSize>
  /** How a block of raw HTML is shown where HTML is allowed; without it, its source stands there as text. */
  readonly showHtml?: (html: string) => NonNullable<OpaqueBlock['altChunk']>
  /** For documents that are only read: a block of raw HTML as a table, or as Markdown that says the same. */
  readonly readHtml?: (html: string) => HtmlTable | string
}

/** The rows of an HTML table, whose cells hold Markdown. */
export type HtmlTable = readonly {
  readonly isHeader: boolean
  /**
   * The spans of a row add up to its width, and the widest row sets the number of columns. A
   * cell's own shading goes before that of a header, and its alignment replaces that of the
   * paragraphs in it.
   */
  readonly cells: readonly {
    readonly markdown: string
    readonly columnSpan: number
    readonly rowSpan: number
    readonly alignment?: string
    readonly shading?: string
  }[]
}[]

/** The stretch of whole lines that a block was read from. */
export interface SourcePiece extends SourceRange {
  /** What stands before the block's own text on its first line: marks of lists and quotes, and blanks. */
  readonly prefix: string
}

/** What of a block the page doesn't show as it is written. */
export interface ProjectionDiagnostic {
  /**
   * 'normalized-source' is for raw HTML that stands as text, 'unsupported-node' for a diagram
   * drawn without some of its styling. The messages also go into the document's import warnings.
   */
  readonly code: 'unsupported-node' | 'normalized-source'
  readonly message: string
  readonly nodeId: string
}

export interface MarkdownWordProjection {
  readonly document: WordDocument
  readonly diagnostics: readonly ProjectionDiagnostic[]
  /** One for each block of the document, in the same order. */
  readonly pieces: readonly SourcePiece[]
}

/** What lies around a block: a quote, or an item of a list. */
type Container =
  | { readonly kind: 'quote' }
  | { readonly kind: 'item'; readonly line: number; indent?: number; isStarted: boolean }

/**
 * The id is that of the numbering definition made for this list. The level isn't kept here: it is
 * the list's place in the stack of open lists, 0 for the outermost.
 */
interface OpenList {
  readonly type: 'bullet' | 'decimal'
  readonly id: string
}

/**
 * Other values of text-align or align, such as justify, find no match here and so give no side.
 */
const sides = ['left', 'center', 'right'] as const
type Side = (typeof sides)[number]

/**
 * In pixels. Wider diagrams are scaled down to it and narrower ones keep their size.
 */
const widestPicture = 624

/**
 * Projections at depths 0 to 7 may open another one for HTML that reads as Markdown. At depth 8
 * such HTML is taken as inline text instead, which ends the nesting.
 */
const deepestHtml = 8

/** Markdown as a document that the Word canvas shows and edits. Marks on its blocks say what each was. */
export function projectMarkdownToWord(source: string, options: MarkdownWordOptions = {}): MarkdownWordProjection {
  // A projection gathers its blocks in its own fields, so each source needs a new one, and run is
  // called once.
  return new Projection(source, options).run()
}

/** Cells without letters run from right to left, as the words of their column do. */
const withNumbersBelowWords = (row: TableRow): TableRow => ({
  ...row,
  cells: row.cells.map((cell) => ({
    ...cell,
    blocks: cell.blocks.map((block) =>
      block.type !== 'paragraph' || firstLetter(paragraphText(block))
        ? block
        : { ...block, format: { ...block.format, rightToLeft: true } },
    ),
  })),
})

/**
 * Every push to blocks goes with one to pieces; a block added without its piece would shift the
 * source ranges of all that follow. The top of lists and of containers is the innermost one. An
 * item counts as started once a block stands in it, and only before that can its bullet or number
 * be given out.
 */
class Projection {
  private readonly blocks: WordBlock[] = []
  private readonly pieces: SourcePiece[] = []
  private readonly diagnostics: ProjectionDiagnostic[] = []
  private readonly lists: OpenList[] = []
  private readonly containers: Container[] = []
  /**
   * A stack of HTML elements begun in earlier pieces of HTML and not yet closed. It is filled only
   * where HTML is read.
   */
  private readonly openElements: { readonly name: string; readonly side: Side | undefined }[] = []
  private readonly definitions: NumberingDefinition[]
  private readonly id: (kind: string) => string
  private readonly inlineOptions: InlineOptions
  /** Where the lines of the body begin in the source, and one more. */
  private readonly lineStarts: number[] = []

  constructor(
    private readonly source: string,
    private readonly options: MarkdownWordOptions,
    /** Into which this one goes, as a piece of HTML. */
    private readonly outer?: Projection,
  ) {
    // One count runs through all kinds, as in markdown-paragraph-1 and then markdown-table-2. A
    // nested projection takes the outer function, since its blocks end up in the same document and
    // ids counted anew would clash.
    let count = 0
    this.id = outer?.id ?? ((kind) => `markdown-${kind}-${++count}`)
    // A nested projection pushes into the same array, so lists within HTML get ids of their own
    // and their definitions reach the outer document. The first two entries are the patterns that
    // openList copies and must stay in front.
    this.definitions = outer?.definitions ?? [
      builtInNumberingDefinition('100', 'bullet', 'Bullets'),
      builtInNumberingDefinition('101', 'numbering', 'Numbering'),
    ]
    const { pictureSizes, readHtml, showHtml } = options
    this.inlineOptions = {
      id: this.id,
      ...(pictureSizes && { sizes: pictureSizes }),
      html: readHtml ? 'read' : showHtml && 'written',
    }
  }

  run(): MarkdownWordProjection {
    // Between its own lines a piece of HTML has text.
    const frontMatter = this.outer ? undefined : splitFrontMatter(this.source)
    const bodyStart = frontMatter?.range.end ?? 0
    const body = this.source.slice(bodyStart)
    this.lineStarts.push(bodyStart)
    // CRLF comes first in the pattern so that it counts as one break. Lines must be counted as the
    // parser counts them, or the ranges would slip.
    for (const match of body.matchAll(/\r\n|\r|\n/g)) this.lineStarts.push(bodyStart + match.index + match[0].length)
    this.lineStarts.push(this.source.length)
    if (frontMatter) {
      const { start, end } = frontMatter.range
      this.blocks.push(this.frontMatterBlock(frontMatter))
      this.pieces.push({ start, end: this.withoutLineBreak(start, end), prefix: '' })
    }
    // Raw HTML is read as what it is, so that it can be written back as it was.
    const tokens = createMarkdownParser({ allowHtml: true }).use(noteAttributes).use(noteReferences).parse(body, {})
    this.walk(tokens)
    return { document: this.document(), diagnostics: this.diagnostics, pieces: this.pieces }
  }

  private document(): WordDocument {
    const { documentName = 'Untitled.md', createdAt = Date.now() } = this.options
    const blank = createBlankDocument(documentName)
    // A document without blocks gets one empty paragraph to write in, with an empty piece at the
    // end of the source.
    if (!this.blocks.length) {
      this.blocks.push(this.paragraph([], { styleId: markdownStyleIds.normal }))
      this.pieces.push({ start: this.source.length, end: this.source.length, prefix: '' })
    }
    const items = itemsOfLists(this.blocks)
    return {
      ...blank,
      id: 'markdown-document',
      blocks: this.blocks.map((block, index, blocks) => {
        // Room depends on the neighbour above, so it can't be set while blocks are being made. The
        // neighbour is looked up among the blocks as they were before any room was added.
        const room = roomAbove(block, blocks[index - 1])
        return room && block.type === 'paragraph' ? { ...block, format: { ...block.format, ...room } } : block
      }),
      sections: [{ id: 'markdown-section-0' }],
      styles: markdownWordStyles(),
      numberingDefinitions: this.definitions.map((list) => withBoxes(list, items.get(list.id) ?? [])),
      metadata: { documentName, createdAt, importWarnings: this.diagnostics.map(({ message }) => message) },
    }
  }

  private walk(tokens: readonly Token[]): void {
    // Ids are handed out by order, one for each heading met, so this list and the tokens must hold
    // the same headings in the same sequence. If it runs out, the id is empty.
    const headingIds = extractMarkdownHeadings(this.source).map(({ id }) => id)
    let headingLevel: number | undefined
    for (let index = 0; index < tokens.length; index++) {
      const token = tokens[index]!
      switch (token.type) {
        case 'blockquote_open':
          this.containers.push({ kind: 'quote' })
          break
        case 'list_item_open':
          // The line tells readPrefix on which line the item's mark is to be taken off.
          this.containers.push({ kind: 'item', line: token.map![0], isStarted: false })
          break
        case 'blockquote_close':
          this.containers.pop()
          break
        case 'list_item_close':
          // This looks at the innermost container, so it has to come before the item is taken from
          // the stack.
          this.addEmptyItem()
          this.containers.pop()
          break
        case 'bullet_list_open':
        case 'ordered_list_open':
          this.openList(token)
          break
        case 'bullet_list_close':
        case 'ordered_list_close':
          this.lists.pop()
          break
        case 'heading_open':
          // Kept until the heading's inline token, which comes next and clears it. The tag h2
          // gives level 2, and outlineLevel 1.
          headingLevel = Number(token.tag.slice(1)) || 1
          break
        case 'inline': {
          const children = inlineNodes(token.children ?? [], this.inlineOptions)
          const [start, end] = token.map!
          if (headingLevel) {
            const own = {
              styleId: headingStyleId(headingLevel),
              outlineLevel: headingLevel - 1,
              sourcePath: headingIds.shift() ?? '',
              ...this.itemMark(),
              ...withAttributes(token),
            }
            // The end comes from the opening token, because the inline token leaves out the
            // underline of a heading such as "Title" above "===". The piece would otherwise stop
            // after the first of the two lines.
            this.add(this.paragraph(children, own), start, tokens[index - 1]!.map?.[1] ?? end)
            headingLevel = undefined
          } else {
            // The next token closes the paragraph, so the one after it tells what follows.
            const words = this.isWithoutWords(token, tokens[index + 2]) ? [] : children
            // The parser hides the paragraphs of tight lists. Whether there may be a task box is
            // asked of the source text: an escaped "\[x] a" reads the same once parsed, but begins
            // with a backslash here and stays words.
            const paragraph = this.textParagraph(words, tokens[index - 1]!.hidden, token.content.startsWith('['))
            this.add({ ...paragraph, ...withAttributes(token) }, start, end)
          }
          break
        }
        case 'fence':
        case 'code_block':
          this.add(this.codeBlock(token), ...token.map!)
          break
        case 'hr':
          this.add(this.rule(), ...token.map!)
          break
        case 'html_block': {
          const text = token.content.replace(/\s+$/, '')
          const lastLine = token.map![0] + text.split('\n').length
          const { showHtml, readHtml } = this.options
          if (readHtml) {
            // One piece of HTML may give several blocks or none; all of them point to the same
            // lines. Its tags are noted only afterwards, so they set the side of what follows and
            // not of these blocks.
            for (const block of this.readHtml(text, readHtml)) this.add(block, token.map![0], lastLine)
            this.noteOpenElements(text)
            break
          }
          // Within a quote or a list item the HTML falls through to the text form below.
          if (showHtml && !this.containers.length) {
            const own = { id: this.id('html'), type: 'opaque', sourceType: 'markdown:html' } as const
            this.add({ ...own, textFallback: text, altChunk: showHtml(text) }, token.map![0], lastLine)
            break
          }
          const children = textLines(text, this.id)
          const own = { styleId: markdownStyleIds.code, sourceType: 'markdown:html' as const }
          const paragraph = this.paragraph(children, own)
          const message = 'Raw HTML is represented as editable text and will be normalized on save.'
          this.diagnostics.push({ code: 'normalized-source', message, nodeId: paragraph.id })
          this.add(paragraph, token.map![0], lastLine)
          break
        }
        case 'table_open': {
          // The whole table is taken at once and the walk goes on behind its end. Otherwise the
          // inline tokens of its cells would be added again as paragraphs.
          const end = tokens.findIndex(({ type }, at) => at > index && type === 'table_close')
          this.add(this.table(tokens.slice(index, end)), ...token.map!)
          index = end
          break
        }
      }
    }
  }

  /**
   * Rows become a table, and no rows give no block. Other Markdown goes through a nested
   * projection. Text that comes back unchanged must not, as it would be read as the same HTML
   * again and again; it is parsed as inline content.
   */
  private readHtml(text: string, read: NonNullable<MarkdownWordOptions['readHtml']>): readonly WordBlock[] {
    const content = read(text)
    if (typeof content !== 'string') return content.length ? [this.htmlTable(content)] : []
    if (content !== text && this.depth < deepestHtml) return this.blocksOf(content)
    // It means what it would between other words.
    const [inline] = createMarkdownParser({ allowHtml: true }).parseInline(text, {})
    const children = inlineNodes(inline?.children ?? [], this.inlineOptions)
    return children.length ? [this.paragraph(children, { styleId: markdownStyleIds.normal })] : []
  }

  /** An element may begin in one piece of HTML and end in another, with Markdown between them. */
  private noteOpenElements(html: string): void {
    for (const [source, end, name = ''] of html.matchAll(/<(\/?)(center|div|section|article|header|main)\b[^>]*>/gi)) {
      const open = this.openElements
      const own = name.toLowerCase()
      if (end) {
        // Closing an element also drops those opened within it and left open: after a div and a
        // section, the end of the div empties the stack. An end without a beginning changes
        // nothing.
        const last = open.findLastIndex((element) => element.name === own)
        if (last >= 0) open.length = last
        continue
      }
      // A center element has its side by name; for others text-align goes before align. An element
      // without a known side is still pushed, so that its end tag finds it and not an outer one of
      // the same name.
      const style = /text-align\s*:\s*(\w+)/i.exec(attributeOf(source, 'style') ?? '')?.[1]
      const side = own === 'center' ? own : (style ?? attributeOf(source, 'align'))?.toLowerCase()
      open.push({ name: own, side: sides.find((one) => one === side) })
    }
  }

  /** A paragraph on the side on which a reader of the HTML sees it. */
  private onItsSide(block: WordBlock): WordBlock {
    // Only where HTML is read, and not for list items or code. An alignment already set stays;
    // then the paragraph's own align attribute counts, then the innermost open element that has a
    // side. Blocks from HTML read as Markdown pass here again when the outer projection adds them,
    // and so take its side too.
    const isText = block.type === 'paragraph' && !block.format.listType && block.styleId !== markdownStyleIds.code
    if (!this.options.readHtml || !isText || block.format.alignment) return block
    const [attributes = ''] = block.sourceAnchors ?? []
    const own = /[{\s]align="?(\w+)/.exec(String(attributes))?.[1]
    const alignment = sides.find((side) => side === own) ?? this.openElements.findLast(({ side }) => side)?.side
    return alignment ? { ...block, format: { ...block.format, alignment } } : block
  }

  /**
   * 0 for the outermost projection, and one more for each within another.
   */
  private get depth(): number {
    return this.outer ? this.outer.depth + 1 : 0
  }

  private blocksOf(markdown: string): readonly WordBlock[] {
    // Blank text is caught here because a run without blocks would still give an empty paragraph.
    // Only the blocks are kept: the nested pieces count characters of this text, not of the
    // source.
    return markdown.trim() ? new Projection(markdown, this.options, this).run().document.blocks : []
  }

  private htmlTable(rows: HtmlTable): TableBlock {
    // Rows with spans 2 + 1 and 1 + 1 are 3 and 2 wide, so the table gets 3 columns. The caller
    // leaves out tables without rows, for which there is no maximum.
    const width = Math.max(...rows.map(({ cells }) => cells.reduce((sum, cell) => sum + cell.columnSpan, 0)))
    return {
      id: this.id('table'),
      type: 'table',
      rows: rows.map(({ isHeader, cells }) => ({
        id: this.id('table-row'),
        isHeader,
        allowBreakAcrossPages: true,
        cells: cells.map(({ markdown, columnSpan, rowSpan, alignment, shading }) => {
          const format = { ...cellFormat, ...(alignment && { alignment }) }
          const empty = this.paragraph([], { styleId: markdownStyleIds.normal })
          const read = this.blocksOf(markdown)
          // A cell without Markdown gets the empty paragraph, so it has at least one block. The
          // cell's format is spread last and wins over that of its paragraphs.
          const blocks = (read.length ? read : [empty]).map((block) =>
            block.type === 'paragraph' ? { ...block, format: { ...block.format, ...format } } : block,
          )
          const look = shading || (isHeader && headerShading)
          return { id: this.id('table-cell'), blocks, columnSpan, rowSpan, style: {}, ...(look && { shading: look }) }
        }),
      })),
      columns: Array.from({ length: width }, () => ({})),
      ...tableLook,
      width: '100%',
    }
  }

  private add(block: WordBlock, firstLine: number, lastLine: number): void {
    // lastLine is the line after the block, as in the parser's maps, so its start is where the
    // block ends.
    const [start, next] = [this.lineStarts[firstLine]!, this.lineStarts[lastLine] ?? this.source.length]
    const line = this.source.slice(start, this.lineStarts[firstLine + 1])
    // The mark has to be asked for before readPrefix, which sets the open items to started; after
    // that there would be none to give.
    const mark = this.markAbove(block)
    const prefix = this.readPrefix(line, firstLine)
    if (mark) {
      this.blocks.push(mark)
      // The bullet's paragraph takes no source of its own: an empty range where the block begins.
      this.pieces.push({ start, end: start, prefix })
    }
    this.blocks.push(this.onItsSide(block))
    this.pieces.push({ start, end: this.withoutLineBreak(start, next), prefix })
  }

  /** A table, a diagram and whatever else has no bullet or number of its own stands below that of its item. */
  private markAbove(block: WordBlock): ParagraphBlock | undefined {
    if (isListItem(block)) return undefined
    // Looks past quotes within the item: in "- > words" the paragraph belongs to the quote and has
    // no bullet, so an empty paragraph with the bullet goes above it. Where no item is open, the
    // argument is undefined and itemMark falls back to the innermost container, which then is no
    // item either.
    const mark = this.itemMark(this.containers.findLast(({ kind }) => kind === 'item'))
    if (!mark) return undefined
    const own = { id: itemMarkId(block), styleId: markdownStyleIds.normal, ...mark }
    return this.paragraph([], { ...own, format: { ...mark.format, ...tightItem } })
  }

  /**
   * Takes off the blanks and line breaks at the end of a range, blank lines included: for "- a"
   * with two blanks and two breaks behind it, 7 characters become 3. Blanks on a last line without
   * a break stay.
   */
  private withoutLineBreak(start: number, end: number): number {
    // The blank behind the box of an empty task is written on after.
    const last = /(?:(?<!\[[ xX]\](?=[ \t]))[ \t]*(?:\r\n|\r|\n))+$/.exec(this.source.slice(start, end))
    return last ? end - last[0].length : end
  }

  /** An item has a blank for words where only its further paragraphs say something. */
  private isWithoutWords({ content }: Token, next: Token | undefined): boolean {
    // For "&nbsp;" as an item's first paragraph, with another paragraph or code next. If the item
    // ends there, the blank is kept as its content.
    const item = this.containers.at(-1)
    const isItem = content === '&nbsp;' && item?.kind === 'item' && !item.isStarted
    return isItem && /^(?:paragraph_open|fence|code_block)$/.test(next?.type ?? '')
  }

  /** An item in which nothing is written yet. */
  private addEmptyItem(): void {
    const item = this.containers.at(-1)
    if (item?.kind !== 'item' || item.isStarted) return
    const [start, next] = [this.lineStarts[item.line]!, this.lineStarts[item.line + 1]]
    const line = this.source.slice(start, next).replace(/[\r\n]+$/, '')
    // Otherwise it holds what isn't shown, such as the address of a link.
    if (!/(?:[-+*]|\d{1,9}[.)])[ \t]*$/.test(line)) return
    // Made before startItems, while the item can still give its bullet or number. The whole line
    // is prefix, as there are no words after the mark.
    this.blocks.push(this.textParagraph([], true))
    this.pieces.push({ start, end: start + line.length, prefix: line })
    this.startItems()
  }

  private startItems(): void {
    // Outer items start as well: in "- - a" one block begins both, and it bears the mark of the
    // inner list.
    for (const container of this.containers) if (container.kind === 'item') container.isStarted = true
  }

  /** Takes off the line what its quotes and lists have put before the block's own text. */
  private readPrefix(line: string, number: number): string {
    let rest = line
    // From the outermost container inwards, as the marks stand on the line: for "> - a" the quote
    // takes "> " and the item "- ", which makes the prefix "> - ".
    for (const container of this.containers) {
      if (container.kind === 'quote') rest = rest.replace(/^ {0,3}>[ \t]?/, '')
      else if (container.line === number && !container.isStarted) {
        const before = rest.length
        // Up to four blanks belong to the mark. With five or more only one does, since the rest
        // indents code: "-     x" leaves four blanks before the x. The width taken is kept as the
        // indent, and later lines lose at most that many blanks, so a line indented less keeps its
        // words.
        rest = rest.replace(/^[ \t]*(?:[-+*]|\d{1,9}[.)])(?:[ \t]{1,4}(?![ \t])|[ \t]|(?=[\r\n]|$))/, '')
        container.indent = before - rest.length
      } else rest = rest.slice(Math.min(container.indent ?? 0, /^[ \t]*/.exec(rest)![0].length))
    }
    this.startItems()
    // Text is only ever cut from the front, so the difference in length is the prefix.
    return line.slice(0, line.length - rest.length)
  }

  private paragraph(children: readonly InlineNode[], own: Partial<ParagraphBlock>): ParagraphBlock {
    // The given fields replace the defaults, format included, and the direction is added to the
    // result, so it doesn't wipe out the format of a list or a cell.
    const paragraph: ParagraphBlock = { id: this.id('paragraph'), type: 'paragraph', children, format: {}, ...own }
    if (isLines(paragraph) || !beginsRightToLeft(paragraphText(paragraph))) return paragraph
    return { ...paragraph, format: { ...paragraph.format, rightToLeft: true } }
  }

  private textParagraph(children: readonly InlineNode[], isTight: boolean, mayBeTask = false): ParagraphBlock {
    const list = this.lists.at(-1)
    const item = this.containers.at(-1)
    const isQuoted = this.containers.some(({ kind }) => kind === 'quote')
    const style = {
      styleId: isQuoted ? markdownStyleIds.quote : markdownStyleIds.normal,
      ...(isQuoted && { sourceType: 'markdown:quote' as const }),
    }
    // Only a paragraph directly in an item counts as its text. One in a quote within the item
    // takes the look of a quote.
    if (!list || item?.kind !== 'item') return this.paragraph(children, style)
    const listLevel = this.lists.length - 1
    if (item.isStarted) {
      // A further paragraph of the same item has no mark of its own.
      return this.paragraph(children, {
        ...style,
        format: itemTextFormat(listLevel),
        sourceType: 'markdown:list-text',
      })
    }
    const mark = this.itemMark()
    const [first, ...others] = children
    // The box must be followed by a blank or the end of the text. In "[x] done" the first three
    // characters give way to the box and " done" stays; "[ ]" alone gets a blank after its box.
    const task = mayBeTask && first?.type === 'text' ? /^\[([ xX])\](?=\s|$)/.exec(first.text) : null
    const box = task && checkBoxes[task[1] === ' ' ? ' ' : 'x']
    const nodes =
      box && first?.type === 'text' ? [{ ...first, text: box + (first.text.slice(3) || ' ') }, ...others] : children
    // Tight or loose spacing is spread over the format of the mark, so it has the last word.
    const format: ParagraphFormat = { ...mark?.format, ...(isTight ? tightItem : looseItem) }
    return this.paragraph(nodes, { ...style, ...mark, format })
  }

  /** Of a block with which an item begins: its bullet or number. */
  private itemMark(item = this.containers.at(-1)): Pick<ParagraphBlock, 'listId' | 'listLevel' | 'format'> | undefined {
    // Nothing for a block outside an item or further down in one, which callers can spread without
    // a check. With two lists open, the level is 1.
    const list = this.lists.at(-1)
    if (!list || item?.kind !== 'item' || item.isStarted) return undefined
    const listLevel = this.lists.length - 1
    return { listId: list.id, listLevel, format: { listType: list.type, listLevel, ...itemFormat(listLevel) } }
  }

  private openList(token: Token): void {
    const item = this.containers.at(-1)
    // Items may stand below one without words.
    if (item?.kind === 'item' && token.map![0] > item.line) this.addEmptyItem()
    const isBullet = token.type === 'bullet_list_open'
    // Each list gets a definition of its own, so that its numbers don't run on from an earlier
    // list. With the two built-in ones in place, the first list has the id 202.
    const start = Number(token.attrGet('start') ?? 1)
    const id = String(200 + this.definitions.length)
    const definition = this.definitions[isBullet ? 0 : 1]!
    // The list isn't on the stack yet, so the length is its level. A list that begins with 5
    // inside another sets 5 on level 1 and leaves the other levels alone.
    const levels = itemLevels(definition.levels).map((one) =>
      one.level === this.lists.length ? { ...one, start } : one,
    )
    this.definitions.push({ ...definition, id, abstractId: id, levels, modified: true })
    this.lists.push({ type: isBullet ? 'bullet' : 'decimal', id })
  }

  private codeBlock(token: Token): ParagraphBlock {
    const info = this.infoOf(token)
    // The parser ends the content with a line break, which would show as an empty last line.
    const code = token.content.replace(/\n$/, '')
    if (token.type === 'fence' && isDiagramLanguage(token.info.trim())) {
      const drawing = renderFlowchartSvg(token.content)
      // Without a drawing the fence goes on as ordinary code. With one, the info line and the code
      // are kept together in sourcePath, as the picture doesn't hold them as text.
      if (drawing) return this.diagram(onPaper(drawing), `${info}\n${token.content}`)
    }
    const item = this.containers.at(-1)
    return this.paragraph(textLines(code, this.id), {
      styleId: markdownStyleIds.code,
      sourceType: 'markdown:code-block',
      ...(item?.kind === 'item' && item.isStarted && { format: itemTextFormat(this.lists.length - 1) }),
      ...this.itemMark(),
      ...(info && { sourcePath: info }),
    })
  }

  /** The first line of a fence after its marks, with the attributes that the parser takes off. */
  private infoOf({ type, map, markup, info }: Token): string {
    if (type !== 'fence') return ''
    const [start, end] = [this.lineStarts[map![0]]!, this.lineStarts[map![0] + 1]]
    const line = this.source.slice(start, end)
    // Read from the source line: "```ts {a=b}" gives "ts {a=b}". Where the marks aren't found on
    // that line, the parser's own info is used.
    return line.includes(markup) ? line.slice(line.indexOf(markup) + markup.length).trim() : info.trim()
  }

  private diagram(drawing: FlowchartImage, sourcePath: string): ParagraphBlock {
    // Both sides shrink by one factor and never grow: 1248 by 600 becomes 624 by 300.
    const scale = Math.min(1, widestPicture / drawing.widthPx)
    const picture: InlineNode = {
      id: this.id('diagram'),
      type: 'inlinePicture',
      src: `data:image/svg+xml;charset=utf-8,${encodeURIComponent(drawing.svg)}`,
      altText: drawing.title,
      wrap: 'inline',
      widthPx: Math.round(drawing.widthPx * scale),
      heightPx: Math.round(drawing.heightPx * scale),
    }
    const own = { styleId: markdownStyleIds.normal, format: diagramFormat, sourcePath }
    const paragraph = this.paragraph([picture], { ...own, sourceType: 'markdown:mermaid' })
    const { length } = drawing.ignored
    if (length) {
      const message = `The diagram was drawn without ${length} styling statement(s) this renderer does not apply.`
      this.diagnostics.push({ code: 'unsupported-node', message, nodeId: paragraph.id })
    }
    return paragraph
  }

  private rule(): ParagraphBlock {
    const own = { ...lineAcross, styleId: markdownStyleIds.normal, format: ruleFormat }
    return this.paragraph([], { ...own, sourceType: 'markdown:horizontal-rule' })
  }

  private table(tokens: readonly Token[]): TableBlock {
    const rows: TableRow[] = []
    const alignments: string[] = []
    let isHeader = true
    let cells: TableRow['cells'][number][] = []
    for (const [index, token] of tokens.entries()) {
      // Rows are the header until the body opens, and only header cells note an alignment.
      if (token.type === 'tbody_open') isHeader = false
      else if (token.type === 'tr_open') cells = []
      else if (token.type === 'tr_close') {
        rows.push({ id: this.id('table-row'), cells, isHeader, allowBreakAcrossPages: true })
      } else if (token.type === 'th_open' || token.type === 'td_open') {
        const alignment = /text-align:\s*(\w+)/.exec(String(token.attrGet('style') ?? ''))?.[1]
        if (isHeader) alignments.push(alignment ?? '')
        // The token after the opening of a cell holds its content.
        const children = inlineNodes(tokens[index + 1]?.children ?? [], this.inlineOptions)
        const format = { ...cellFormat, ...(alignment && { alignment }) }
        const own = { styleId: markdownStyleIds.normal, format, ...withAttributes(tokens[index + 1]) }
        const blocks = [this.paragraph(children, own)]
        const style = isHeader ? { shading: headerShading } : {}
        cells.push({ id: this.id('table-cell'), blocks, columnSpan: 1, rowSpan: 1, style: {}, ...style })
      }
    }
    // Its first column stands where its text begins.
    const words = rows.flatMap((row) => row.cells.flatMap(({ blocks }) => blocks.map(blockText))).join(' ')
    const isRightToLeft = beginsRightToLeft(words)
    return {
      id: this.id('table'),
      type: 'table',
      rows: isRightToLeft ? rows.map(withNumbersBelowWords) : rows,
      columns: Array.from({ length: Math.max(1, ...rows.map((row) => row.cells.length)) }, () => ({})),
      sourceType: 'markdown:table',
      sourcePath: alignments.join(','),
      ...tableLook,
      ...(isRightToLeft && { style: { direction: 'rtl' } }),
      width: '100%',
      styleOptions: { headerRow: true },
    }
  }

  private frontMatterBlock(frontMatter: FrontMatter): WordBlock {
    const entries = parseFrontMatterEntries(frontMatter)
    const cell = (text: string, shading?: string) => ({
      id: this.id('table-cell'),
      blocks: [this.paragraph(textLines(text, this.id), { styleId: markdownStyleIds.normal, format: cellFormat })],
      columnSpan: 1,
      rowSpan: 1,
      style: {},
      ...(shading && { shading }),
    })
    // Keys and values become a table only if there are entries and all are simple. Anything else
    // stays as its text in one paragraph, so that nothing of it is lost.
    if (!entries?.length || !entries.every(({ simple }) => simple)) {
      // The parser makes line breaks uniform for the body alone, so it is done here for front
      // matter.
      const children = textLines(frontMatter.content.replaceAll(/\r\n?/g, '\n'), this.id)
      return this.paragraph(children, {
        styleId: markdownStyleIds.frontMatter,
        sourceType: 'markdown:frontmatter',
        sourcePath: frontMatter.closing,
      })
    }
    return {
      id: this.id('frontmatter-table'),
      type: 'table',
      rows: entries.map(({ key, value }) => ({
        id: this.id('frontmatter-row'),
        cells: [cell(key, headerShading), cell(value)],
        isHeader: false,
        allowBreakAcrossPages: true,
      })),
      columns: [{ width: '126pt' }, { width: '360pt' }],
      sourceType: 'markdown:frontmatter',
      sourcePath: frontMatter.closing,
      ...tableLook,
      styleOptions: { headerRow: false },
    }
  }
}

/** Tables of pages have no room of their own below. */
export const belowTable = { spaceBeforePt: 10 } as const satisfies ParagraphFormat
/** Items stand close together, but not what follows them. */
export const belowList = { spaceBeforePt: looseItem.spaceAfterPt } as const satisfies ParagraphFormat

/** The room that a paragraph has because of the block above it. */
export function roomAbove(block: WordBlock, above: WordBlock | undefined): ParagraphFormat | undefined {
  if (block.type !== 'paragraph') return undefined
  const { code, normal } = markdownStyleIds
  if (block.styleId === code && above?.type === 'paragraph' && above.styleId === code) {
    // Paper is seen between code only where both begin at one place.
    const startOf = ({ format: { leftIndentPt = 0, firstLineIndentPt = 0 } }: ParagraphBlock) =>
      leftIndentPt + firstLineIndentPt
    const isAside = startOf(block) !== startOf(above)
    return isAside && block.format.contextualSpacing === undefined ? { contextualSpacing: false } : undefined
  }
  if (block.styleId !== normal) return undefined
  // Room that the paragraph already has is kept, even if it is 0.
  if (block.format.spaceBeforePt !== undefined) return undefined
  if (above?.type === 'table') return belowTable
  const isWithin = !!block.format.listType || block.sourceType === 'markdown:list-text'
  // Only after a tight item, and only for a paragraph that is neither an item nor further text of
  // one.
  const isTight = above?.type === 'paragraph' && !!above.format.listType && !isLooseItem(above.format)
  return isTight && !isWithin ? belowList : undefined
}
