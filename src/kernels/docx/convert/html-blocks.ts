/*
 * Turns a page's markup, or plain text, into the blocks of the word model. The parsed tree is
 * walked depth first: a Place carries the formatting, style and list of the enclosing elements
 * downwards, while HtmlReader gathers inline nodes in a buffer. The start or end of a block
 * element turns that buffer into a paragraph, so it has to be closed once more after the last
 * node. Each table cell is read by a reader of its own, which keeps its blocks and open text apart
 * from those around the table. Small helpers at the end read lengths, colours, borders and widths,
 * and answer undefined for what they can't read, so that the property is left out.
 */
import {
  type BookmarkNode,
  type CellBorders,
  createParagraph,
  type InlineNode,
  lineAcross,
  type NumberingDefinition,
  type ParagraphBlock,
  type ParagraphFormat,
  presetBorders,
  safeLinkTarget,
  type TableBlock,
  type TableCell,
  type TableRow,
  type TextFormat,
  type WordBlock,
} from '@/word/model'
import { type HtmlElement, type HtmlNode, parseHtml } from './html-tree'

/** Names the new nodes, and finds what they need in the document. */
export interface BlockSource {
  /**
   * Paragraphs take their id from here, tables with their rows and cells from blockId, and inline
   * nodes from nodeId.
   */
  paragraphId(): string
  blockId(): string
  nodeId(): string
  /** The style that the document calls so, when it has one. */
  styleNamed(name: string): string | undefined
  /** A new list, by its type. */
  list(kind: NumberingDefinition['kind']): string
}

/**
 * What an element hands down to its content. It is copied and extended, never changed in place, so
 * formatting set inside one element doesn't reach its siblings.
 */
interface Place {
  readonly format: TextFormat
  readonly paragraph: ParagraphFormat
  readonly styleId?: string
  readonly list?: { readonly id: string; readonly level: number }
  readonly keepsSpace?: boolean
}

/** What pages look like by themselves, so that text looks the same whether it is shown as a page or converted. */
const PAGE_TEXT: TextFormat = { fontFamily: 'Times New Roman', fontSizePt: 12 }
const PAGE_SPACING: ParagraphFormat = { spaceBeforePt: 12, spaceAfterPt: 12 }
/**
 * One pixel in points, used where a table gives no usable cellpadding.
 */
const CELL_PADDING_PT = 0.75
/** Sheets keep their words off the grid, but say nothing of it on a page. */
const SHEET_PADDING_PT = { left: 3, right: 3 }
const LINE = { style: 'single', widthPt: 0.75, color: '000000' }
const PAGE_LINES = { top: LINE, right: LINE, bottom: LINE, left: LINE, insideH: LINE, insideV: LINE }

/**
 * Skipped with all their content, so the fallback text inside a video or an object isn't shown
 * either.
 */
const HIDDEN = new Set('head script style title template noscript iframe object embed svg math audio video'.split(' '))
/**
 * An element named here closes the open paragraph before and after its content; others run on in
 * the same paragraph. The set also decides whether alignment counts and whether a background
 * becomes a highlight.
 */
const BLOCKS = new Set(
  (
    'address article aside blockquote body caption center dd details div dl dt fieldset figcaption figure footer form h1 h2 ' +
    'h3 h4 h5 h6 header hr html li main menu nav ol p pre section table tbody tfoot thead tr td th ul'
  ).split(' '),
)

/**
 * The content of a page as blocks: headings, lists, tables, links and pictures whose data stands in the page. A part of
 * another text looks like that where it says nothing else.
 */
export function htmlBlocks(html: string, source: BlockSource, isPart = false): WordBlock[] {
  const reader = new HtmlReader(source, isPart)
  reader.nodes(parseHtml(html).children, { format: {}, paragraph: {} })
  // Text behind the last block element is still in the buffer here, and would be lost without this
  // call.
  reader.endParagraph()
  const { blocks } = reader
  // The result holds at least one block, even for an empty page.
  return blocks.length > 0 ? blocks : [createParagraph(source.paragraphId())]
}

/** Plain text as paragraphs. */
export const textBlocks = (text: string, source: Pick<BlockSource, 'paragraphId' | 'nodeId'>): WordBlock[] =>
  text
    .replace(/(\r\n|\r|\n)$/, '')
    .split(/\r\n|\r|\n/)
    .map((line) => ({
      id: source.paragraphId(),
      type: 'paragraph',
      format: {},
      children: line === '' ? [] : [{ id: source.nodeId(), type: 'text', text: line, format: {} }],
    }))

class HtmlReader {
  readonly blocks: WordBlock[] = []
  /**
   * Content of the paragraph being built. While a link is read, its own content is gathered here
   * instead.
   */
  private inlines: InlineNode[] = []
  /**
   * Where the first inline node of the open paragraph stood. It gives the whole paragraph its
   * format, style and list; later nodes bring only their own text format.
   */
  private place: Place | undefined
  /** Whether the text so far ends in a blank, so that another one shows nothing. */
  private endsInSpace = true

  constructor(
    private readonly source: BlockSource,
    private readonly isPart: boolean,
  ) {}

  /** Headings look as the document has them. */
  private textFormat({ styleId, format }: Place): TextFormat {
    // A declared font or size wins over the page's defaults, as it is spread last. A part leaves
    // them out, so that it can take the look of the text around it.
    return this.isPart || styleId !== undefined ? format : { ...PAGE_TEXT, ...format }
  }

  /**
   * Closes the open paragraph. Without gathered content it adds nothing unless forced, so it can
   * be called before and after each block without leaving empty paragraphs.
   */
  endParagraph(isForced = false): void {
    const last = this.inlines.at(-1)
    // A blank at the end of a line isn't shown. Collapsing leaves at most one, so removing one is
    // enough; a text that was nothing else goes entirely.
    if (last?.type === 'text' && !this.place?.keepsSpace) {
      const text = last.text.replace(/ $/, '')
      this.inlines = text === '' ? this.inlines.slice(0, -1) : [...this.inlines.slice(0, -1), { ...last, text }]
    }
    if (this.inlines.length > 0 || isForced) {
      // A forced paragraph may have no place yet, and then gets no format, style or list.
      const { paragraph = {}, styleId, list } = this.place ?? {}
      const block: ParagraphBlock = {
        id: this.source.paragraphId(),
        type: 'paragraph',
        format: paragraph,
        ...(styleId !== undefined && { styleId }),
        ...(list && { listId: list.id, listLevel: list.level }),
        children: this.inlines,
      }
      this.blocks.push(block)
    }
    this.inlines = []
    this.place = undefined
    // The next paragraph starts as if after a blank, so blanks at its beginning are dropped.
    this.endsInSpace = true
  }

  nodes(nodes: readonly HtmlNode[], place: Place): void {
    for (const node of nodes) {
      if (typeof node === 'string') this.text(node, place)
      else this.element(node, place)
    }
  }

  private add(node: InlineNode, place: Place): void {
    // Only the first node sets the place; the rest of the paragraph leaves it alone.
    this.place ??= place
    this.inlines.push(node)
  }

  private text(text: string, place: Place): void {
    if (place.keepsSpace) {
      // Preformatted text keeps its blanks, and each line end becomes a break node: "a\n\nb" gives
      // a text, two breaks and a text. Windows and old Mac line ends are made "\n" first, so that
      // a pair doesn't count twice.
      for (const [index, line] of text.replace(/\r\n?/g, '\n').split('\n').entries()) {
        if (index > 0) this.add({ id: this.source.nodeId(), type: 'break', breakType: 'line' }, place)
        if (line !== '')
          this.add({ id: this.source.nodeId(), type: 'text', text: line, format: this.textFormat(place) }, place)
      }
      return
    }
    // Runs of blanks and line ends become one blank. The no-break space isn't in this set and
    // stays.
    let shown = text.replace(/[ \t\r\n\f]+/g, ' ')
    // Blanks collapse across elements too: "a " followed by " b" in another element gives "a " and
    // "b".
    if (this.endsInSpace) shown = shown.replace(/^ /, '')
    if (shown === '') return
    this.endsInSpace = shown.endsWith(' ')
    this.add({ id: this.source.nodeId(), type: 'text', text: shown, format: this.textFormat(place) }, place)
  }

  private element(element: HtmlElement, outer: Place): void {
    const { name, attributes, children } = element
    // Hidden elements return before anything is closed, so the text around them stays in one
    // paragraph.
    if (HIDDEN.has(name) || /display\s*:\s*none/i.test(attributes.style ?? '')) return
    const place = this.styled(element, outer)
    if (name === 'table') {
      // Text before the table must go out first, or it would end up behind it.
      this.endParagraph()
      const table = this.table(element, place)
      if (table) this.blocks.push(table, ...this.closing())
      return
    }
    if (name === 'ul' || name === 'ol' || name === 'menu') {
      this.endParagraph()
      const kind = name === 'ol' ? 'numbering' : 'bullet'
      // The outermost list has level 0 and one inside it level 1. Anything deeper than level 8
      // stays at 8.
      const level = outer.list ? Math.min(8, outer.list.level + 1) : 0
      // Every list element asks for a list of its own, nested ones too, so two separate numbered
      // lists don't share one id.
      const list = { id: this.source.list(kind), level }
      this.nodes(children, { ...place, list })
      this.endParagraph()
      return
    }
    if (name === 'br') {
      this.add({ id: this.source.nodeId(), type: 'break', breakType: 'line' }, place)
      // A blank right after a line break would indent the new line, so it is dropped.
      this.endsInSpace = true
      return
    }
    if (name === 'hr') {
      this.endParagraph()
      // The place is set after the first call, which clears it, and before the forced one, which
      // reads it. The forced call surely adds a paragraph, so the pop below takes that one and
      // puts it back with the line.
      this.place = place
      this.endParagraph(true)
      this.blocks.push({ ...(this.blocks.pop() as ParagraphBlock), ...lineAcross })
      return
    }
    if (name === 'img') return this.picture(attributes, place)
    if (name === 'a') return this.link(element, place)
    // Inline and unknown elements add only their formatting; their content joins the open
    // paragraph.
    if (!BLOCKS.has(name)) return this.nodes(children, place)
    this.endParagraph()
    // An item's further paragraphs stand under its text, without a marker of their own.
    const inner = name === 'li' || !outer.list ? place : { ...place, ...withoutMarker(place) }
    const isItem = name === 'li'
    // Items are read with their list still in place, so text directly inside bears the marker at
    // once.
    if (isItem) this.item(children, place)
    else this.nodes(children, inner)
    // A paragraph element without any children still takes up a line. Other empty blocks leave
    // nothing.
    this.endParagraph(name === 'p' && children.length === 0)
  }

  /** The first paragraph of an item bears its marker. */
  private item(children: readonly HtmlNode[], place: Place): void {
    // Remembers where the item's blocks begin, to find its first one afterwards.
    const from = this.blocks.length
    this.nodes(children, place)
    // An item that has added no block yet gets a paragraph even when empty, so that its marker
    // shows.
    this.endParagraph(this.blocks.length === from)
    const [first] = this.blocks.slice(from)
    // In <li><p>One</p><p>Two</p></li> both paragraphs arrive without a marker, and the first gets
    // it back here with the item's own format. An item that begins with a nested list has a first
    // paragraph with a list id already, which stays.
    if (first?.type === 'paragraph' && first.listId === undefined && place.list) {
      this.blocks[from] = { ...first, format: place.paragraph, listId: place.list.id, listLevel: place.list.level }
    }
  }

  private link(element: HtmlElement, place: Place): void {
    const { href, name, id } = element.attributes
    const url = href === undefined ? undefined : safeLinkTarget({ url: href })
    const outer = this.inlines
    // The content is gathered in a buffer of its own, so that it can become the children of one
    // node.
    this.inlines = []
    // More blocks than this afterwards mean that a paragraph was closed inside the link.
    const from = this.blocks.length
    this.nodes(element.children, place)
    const inner = this.inlines
    // A link round blocks stays text: it can't go over several paragraphs.
    if (this.blocks.length > from) return void (this.inlines = inner)
    this.inlines = outer
    // The name attribute goes before the id. It is used only where no hyperlink can be made, for
    // want of a usable target or of content.
    const bookmark = name ?? id
    if (url !== undefined && inner.length > 0) {
      // A target within the page loses its sign: "#intro" becomes the anchor "intro".
      const anchor = url.startsWith('#') ? { anchor: url.slice(1) } : { url }
      this.add({ id: this.source.nodeId(), type: 'hyperlink', ...anchor, children: inner }, place)
    } else if (bookmark && /^[A-Za-z]\w{0,39}$/.test(bookmark)) {
      // Names that reach this point begin with a letter and have at most 40 characters, the length
      // Word allows. The bookmark may be empty, as a bare anchor has no text.
      const node: BookmarkNode = { id: this.source.nodeId(), type: 'bookmark', name: bookmark, children: inner }
      this.add(node, place)
    } else for (const node of inner) this.add(node, place)
  }

  /**
   * Only pictures whose data stands in the source are taken. Any other is replaced by its
   * alternative text, which is collapsed like other text, or by nothing if it has none.
   */
  private picture({ src = '', alt, width, height, style = '' }: Readonly<Record<string, string>>, place: Place): void {
    if (!/^data:image\/(png|gif|jpeg|webp|bmp|svg\+xml)/i.test(src)) {
      if (alt) this.text(alt, place)
      return
    }
    // The style goes before the attribute: width="100" with "width: 2in" gives 192. A percentage
    // can't be read as a length, so then the size is left out unless the other one gives it.
    const size = (name: string, written: string | undefined) =>
      lengthPx(declared(style, name)) ?? (written === undefined ? undefined : lengthPx(written))
    const widthPx = size('width', width)
    const heightPx = size('height', height)
    this.add(
      {
        id: this.source.nodeId(),
        type: 'inlinePicture',
        src,
        wrap: 'inline',
        ...(alt && { altText: alt }),
        ...(widthPx !== undefined && { widthPx }),
        ...(heightPx !== undefined && { heightPx }),
      },
      place,
    )
    // A picture shows something, so a blank after it has to stay.
    this.endsInSpace = false
  }

  /** A table is followed by a paragraph, or it would join the next table. */
  private closing(): WordBlock[] {
    return [createParagraph(this.source.paragraphId())]
  }

  private table(element: HtmlElement, place: Place): TableBlock | undefined {
    const rows: HtmlElement[] = []
    // Goes into row groups but not into cells, so the rows of a nested table stay with the cell
    // that holds them.
    const collect = (nodes: readonly HtmlNode[]) => {
      for (const node of nodes) {
        if (typeof node === 'string') continue
        if (node.name === 'tr') rows.push(node)
        else if (/^(tbody|thead|tfoot|form)$/.test(node.name)) collect(node.children)
      }
    }
    collect(element.children)
    // For each row, which columns are taken, be it by its own cells or by cells reaching down from
    // above.
    const grid = rows.map(() => [] as boolean[])
    const list = rows.map((row, index): TableRow => {
      const cells: TableCell[] = []
      for (const cell of row.children) {
        if (typeof cell === 'string' || (cell.name !== 'td' && cell.name !== 'th')) continue
        let column = 0
        // Finds the first free column. If the first cell of row 0 spans two rows, column 0 of row
        // 1 is taken already and the first cell written there lands in column 1.
        while (grid[index]![column]) column++
        const columnSpan = span(cell.attributes.colspan, 63)
        // A span can't reach below the last row: the grid has no entry there, and marking it would
        // throw.
        const rowSpan = Math.min(span(cell.attributes.rowspan, 1000), rows.length - index)
        for (let y = 0; y < rowSpan; y++) for (let x = 0; x < columnSpan; x++) grid[index + y]![column + x] = true
        cells.push(this.cell(cell, columnSpan, rowSpan, place))
      }
      // A header row has at least one cell and no element besides th; the blanks between its cells
      // don't count.
      const isHeader = cells.length > 0 && row.children.every((cell) => typeof cell === 'string' || cell.name === 'th')
      return { id: this.source.blockId(), type: 'tableRow', cells, ...(isHeader && { isHeader }) }
    })
    // The widest row decides the number of columns. The 0 keeps the result finite when there are
    // no rows.
    const count = Math.max(0, ...grid.map((row) => row.length))
    if (count === 0) return undefined
    // Each row covers the whole grid.
    const whole = list.map((row, index): TableRow => {
      // In a grid of three columns, a row with two single cells and nothing from above gets one
      // empty cell.
      const missing = Array.from({ length: count }, (_, column) => column).filter((column) => !grid[index]![column])
      const cells = missing.map((): TableCell => ({
        id: this.source.blockId(),
        type: 'tableCell',
        blocks: this.closing(),
      }))
      return { ...row, cells: [...row.cells, ...cells] }
    })
    const styleId = this.source.styleNamed('Table Grid')
    const width = widthOf(element)
    // Pixels to points: cellpadding="4" gives 3. A missing or unreadable value is NaN, fails both
    // comparisons below and leaves the default.
    const padding = Number(element.attributes.cellpadding ?? NaN) * 0.75
    // One cell with lines of its own is enough to turn off the page lines for the whole table.
    const hasLines = whole.some(({ cells }) => cells.some(({ borders }) => borders !== undefined))
    // Cells of a sheet stood in its grid, though their page has no lines for it.
    const isSheet = rows.some(({ children }) => children.some((cell) => /mso-/.test(styleOf(cell) ?? '')))
    const isBare = hasLines || (element.attributes.border === '0' && !isSheet)
    return {
      id: this.source.blockId(),
      type: 'table',
      ...(styleId !== undefined && { styleId }),
      ...(width !== undefined && { width }),
      ...(place.paragraph.rightToLeft && { style: { direction: 'rtl' } }),
      cellPaddingPt: isSheet ? SHEET_PADDING_PT : padding >= 0 && padding < 100 ? padding : CELL_PADDING_PT,
      columns: Array.from({ length: count }, () => ({})),
      borders: isBare ? presetBorders('none') : PAGE_LINES,
      rows: whole,
    }
  }

  private cell(cell: HtmlElement, columnSpan: number, rowSpan: number, place: Place): TableCell {
    const inner = new HtmlReader(this.source, this.isPart)
    // The list is taken out, or text in a cell would become items of the list around the table.
    const { list: _, ...outside } = place
    const styled = inner.styled(cell, outside)
    // Heading cells are set in bold; their centring comes from styled.
    inner.nodes(cell.children, cell.name === 'th' ? { ...styled, format: { ...styled.format, bold: true } } : styled)
    inner.endParagraph()
    const { blocks } = inner
    // The background in the style goes before the bgcolor attribute.
    const shading = colorOf(declared(cell.attributes.style, 'background(?:-color)?') ?? cell.attributes.bgcolor)
    const width = widthOf(cell)
    const borders = linesOf(cell)
    // A cell without content gets an empty paragraph, as it may not be without blocks. Spans of 1
    // are the default and aren't written.
    return {
      id: this.source.blockId(),
      type: 'tableCell',
      blocks: blocks.at(-1)?.type === 'paragraph' ? blocks : [...blocks, ...this.closing()],
      ...(columnSpan > 1 && { columnSpan }),
      ...(rowSpan > 1 && { rowSpan }),
      ...(shading && { shading }),
      ...(borders && { borders }),
      ...(width !== undefined && { width }),
    }
  }

  /** What an element's name and style say about the text in it. */
  styled({ name, attributes }: HtmlElement, { format, paragraph, ...rest }: Place): Place {
    const { style } = attributes
    const heading = /^h([1-6])$/.exec(name)?.[1]
    const headingStyle = heading && this.source.styleNamed(`heading ${heading}`)
    // Later sources win: first what is inherited, then what the element's name means, then its
    // style below.
    const next: Record<string, unknown> = { ...format, ...FORMATS[name] }
    // Used when the document has no style for this heading: h2 becomes bold at 18 points.
    if (heading && !headingStyle)
      Object.assign(next, { bold: true, fontSizePt: [24, 18, 14, 12, 10, 8][Number(heading) - 1] })
    const family = declared(style, 'font-family') ?? (name === 'font' ? attributes.face : undefined)
    const size = lengthPx(declared(style, 'font-size'))
    const color = colorOf(declared(style, 'color') ?? (name === 'font' ? attributes.color : undefined))
    // The background of a block isn't a highlight of its words; only inline elements give one.
    const back = BLOCKS.has(name) ? undefined : colorOf(declared(style, 'background(?:-color)?'))
    const weight = declared(style, 'font-weight')
    const slant = declared(style, 'font-style')
    const line = declared(style, 'text-decoration(?:-line)?')
    if (family) next.fontFamily = family.split(',')[0]!.replace(/["']/g, '').trim()
    // Pixels to points, rounded to half points: 15 px is 11.25 pt, so 22.5 rounds to 23 and gives
    // 11.5.
    if (size) next.fontSizePt = Math.round(size * 1.5) / 2
    if (color) next.color = color
    if (back) next.highlight = back
    // A normal weight writes false rather than nothing, so it ends the bold inherited from an
    // element outside.
    if (weight) next.bold = /bold|[6-9]00/.test(weight)
    if (slant) next.italic = /italic|oblique/.test(slant)
    if (line?.includes('underline')) next.underline = 'single'
    if (line?.includes('line-through')) next.strikethrough = true
    const alignment = /left|center|right|justify/.exec(declared(style, 'text-align') ?? attributes.align ?? '')?.[0]
    const isBlock = BLOCKS.has(name)
    // The order of the spreads decides. A th is centred unless its style or align attribute says
    // otherwise, while center wins over both. Each blockquote adds 36 points to the indent it
    // inherits, so two nested ones give 72. The rest carries on the list and the kept blanks.
    return {
      ...rest,
      format: next as TextFormat,
      paragraph: {
        ...paragraph,
        ...((name === 'p' || name === 'pre') && !this.isPart && PAGE_SPACING),
        ...(name === 'th' && { alignment: 'center' as const }),
        ...(isBlock && alignment && { alignment: alignment as NonNullable<ParagraphFormat['alignment']> }),
        ...(name === 'center' && { alignment: 'center' as const }),
        ...(name === 'blockquote' && { leftIndentPt: (paragraph.leftIndentPt ?? 0) + 36 }),
        ...((attributes.dir ?? declared(style, 'direction')) === 'rtl' && { rightToLeft: true }),
      },
      ...(headingStyle !== undefined && { styleId: headingStyle }),
      ...(name === 'pre' && { keepsSpace: true }),
    }
  }
}

function withoutMarker({ list, paragraph }: Place): Partial<Place> {
  if (!list) return {}
  // The undefined list has to be written out, as the caller spreads this over a place that still
  // has one. The indent grows with the level: 36 points at level 0, 72 at level 1.
  return { list: undefined as never, paragraph: { ...paragraph, leftIndentPt: 36 * (list.level + 1) } }
}

const FORMATS: Readonly<Record<string, TextFormat>> = {
  b: { bold: true },
  strong: { bold: true },
  i: { italic: true },
  em: { italic: true },
  cite: { italic: true },
  var: { italic: true },
  u: { underline: 'single' },
  ins: { underline: 'single' },
  s: { strikethrough: true },
  strike: { strikethrough: true },
  del: { strikethrough: true },
  sup: { superscript: true },
  sub: { subscript: true },
  code: { fontFamily: 'Courier New' },
  kbd: { fontFamily: 'Courier New' },
  samp: { fontFamily: 'Courier New' },
  tt: { fontFamily: 'Courier New' },
  pre: { fontFamily: 'Courier New' },
  mark: { highlight: 'FFFF00' },
  a: {},
}

/**
 * Missing, unreadable, zero and negative values count as 1, larger ones are cut to the limit: with
 * a limit of 63, "100" gives 63.
 */
const span = (value: string | undefined, most: number): number =>
  Math.max(1, Math.min(most, Math.floor(Number(value)) || 1))

const styleOf = (node: HtmlNode) => (typeof node === 'string' ? undefined : node.attributes.style)

/**
 * The name is part of a pattern, so callers may pass alternatives. It must stand at the start or
 * after a semicolon, so "width" isn't found in "max-width".
 */
const declared = (style: string | undefined, name: string): string | undefined =>
  style && new RegExp(`(?:^|;)\\s*${name}\\s*:\\s*([^;]+)`, 'i').exec(style)?.[1]?.trim()

/** The lines that a cell has by itself. */
function linesOf({ attributes: { style } }: HtmlElement): CellBorders | undefined {
  const lines = (['top', 'right', 'bottom', 'left'] as const).flatMap((side) => {
    // A side's own rule hides the general one, so "border-top: none" leaves the top without a line
    // although "border" sets the others.
    const written = declared(style, `border-${side}`) ?? declared(style, 'border')
    // Width, line and colour are expected in this order: "1px solid #ccc" gives 0.75 points,
    // single, CCCCCC. A colour that can't be read becomes black.
    const [, size, line, color] = /^([\d.]+\w*)\s+(solid|dashed|dotted|double)\s*(.*)$/i.exec(written ?? '') ?? []
    const px = lengthPx(size)
    if (!line || px === undefined) return []
    const name = line.toLowerCase() === 'solid' ? 'single' : line.toLowerCase()
    return [[side, { style: name, widthPt: px * 0.75, color: colorOf(color) ?? '000000' }]]
  })
  // Undefined rather than an empty object, as the table takes any borders here to mean lines of
  // the cell's own.
  return lines.length > 0 ? Object.fromEntries(lines) : undefined
}

/** Of a table or cell, where the page says it. */
function widthOf({ attributes: { style, width } }: HtmlElement): string | undefined {
  const written = declared(style, 'width') ?? width
  // Percentages pass unchanged, other lengths become points: "200" gives "150pt".
  if (/^\d+(\.\d+)?%$/.test(written ?? '')) return written
  const px = lengthPx(written)
  return px === undefined ? undefined : `${px * 0.75}pt`
}

/**
 * Pixels per unit, at 96 to the inch. Both em and rem count as 16 pixels, whatever the size of the
 * text around.
 */
const UNITS: Readonly<Record<string, number>> = {
  px: 1,
  pt: 96 / 72,
  in: 96,
  cm: 96 / 2.54,
  mm: 9.6 / 2.54,
  em: 16,
  rem: 16,
}

function lengthPx(value: string | undefined): number | undefined {
  const match = /^([\d.]+)\s*([a-z]*)$/i.exec(value ?? '')
  // A bare number means pixels. An unknown unit gives no factor and ends up as undefined.
  const unit = match && (match[2] ? UNITS[match[2].toLowerCase()] : 1)
  const length = unit ? Number(match![1]) * unit : 0
  // Zero, 10,000 and more, and numbers that can't be read count as not given. "12pt" gives 16.
  return length > 0 && length < 10_000 ? Math.round(length * 100) / 100 : undefined
}

const COLORS: Readonly<Record<string, string>> = {
  black: '000000',
  white: 'FFFFFF',
  red: 'FF0000',
  green: '008000',
  blue: '0000FF',
  yellow: 'FFFF00',
  gray: '808080',
  grey: '808080',
  silver: 'C0C0C0',
  maroon: '800000',
  navy: '000080',
  purple: '800080',
  teal: '008080',
  olive: '808000',
  lime: '00FF00',
  aqua: '00FFFF',
  fuchsia: 'FF00FF',
  orange: 'FFA500',
}

function colorOf(value: string | undefined): string | undefined {
  const text = (value ?? '').trim().toLowerCase()
  // Six digits may come without the number sign, three need it: "#abc" becomes AABBCC.
  const six = /^#?([0-9a-f]{6})$/.exec(text)?.[1]
  const three = /^#([0-9a-f]{3})$/.exec(text)?.[1]
  const rgb = /^rgba?\(\s*(\d+)[\s,]+(\d+)[\s,]+(\d+)(?:[\s,/]+(0|0?\.\d+|1))?/.exec(text)
  if (six) return six.toUpperCase()
  if (three) return three.replace(/./g, '$&$&').toUpperCase()
  if (rgb && rgb[4] !== '0') {
    // Parts above 255 are cut and each fills two digits: rgb(255, 8, 300) gives FF08FF.
    return [rgb[1], rgb[2], rgb[3]]
      .map((one) => Math.min(255, Number(one)).toString(16).padStart(2, '0'))
      .join('')
      .toUpperCase()
  }
  return COLORS[text]
}
