import type { Colors } from './look'
import type { ParagraphFormat } from './paragraph-format'
import type { StyleSheet } from './styles'
import { type RowShape, tableElement, type TableRow } from './tables'
import type { TextFormat } from './text-format'

interface Level {
  readonly blocks: string[]
  readonly cells: string[]
  readonly rows: TableRow[]
}

const TEXT_START = '<w:t xml:space="preserve">'
const TEXT_END = '</w:t>'

/**
 * Text that flows by itself: the body, a header, a note, a text box. Tables aren't told as such: paragraphs say how deep
 * in tables they stand, and marks end cells and rows.
 */
export class Story {
  private readonly levels: Level[] = [{ blocks: [], cells: [], rows: [] }]
  private runs: string[] = []
  private open: { look: string; change: string; text: string } | undefined
  private changes = 0
  /** How many blocks there were when each section ended. */
  private readonly sectionEnds: number[] = []

  constructor(
    private readonly styles: StyleSheet,
    private readonly colors: Colors,
  ) {}

  /** Letters with their look; those that follow with the same look join them. `change` is the tag of a revision. */
  text(look: string, text: string, change = ''): void {
    const { open } = this
    if (open?.look === look && open.change === change) {
      const isJoined = open.text.endsWith(TEXT_END) && text.startsWith(TEXT_START)
      open.text = isJoined ? open.text.slice(0, -TEXT_END.length) + text.slice(TEXT_START.length) : open.text + text
    } else {
      this.flush()
      this.open = { look, change, text }
    }
  }

  private flush(): void {
    if (!this.open) return
    const { look, change, text } = this.open
    const isDeleted = change.startsWith('<w:del')
    const letters = isDeleted
      ? text.replaceAll(/(<\/?w:)t\b/g, '$1delText').replaceAll('w:instrText', 'w:delInstrText')
      : text
    const run = `<w:r>${look ? `<w:rPr>${look}</w:rPr>` : ''}${letters}</w:r>`
    const tag = change.replace('w:id="0"', `w:id="${++this.changes}"`)
    this.runs.push(change ? `${tag}${run}</w:${isDeleted ? 'del' : 'ins'}>` : run)
    this.open = undefined
  }

  /** Whatever else stands between letters. */
  add(element: string): void {
    this.flush()
    this.runs.push(element)
  }

  get hasText(): boolean {
    return this.runs.length > 0 || this.open !== undefined
  }

  /** Ends a paragraph; `section` are the properties of a section that ends with it. */
  endParagraph(format: ParagraphFormat, mark: TextFormat, section = ''): void {
    this.flush()
    const layout = this.styles.paragraph(format)
    const look = this.styles.text(mark, format)
    const facts = `${layout}${look ? `<w:rPr>${look}</w:rPr>` : ''}${section}`
    this.levelOf(depthOf(format)).blocks.push(
      `<w:p>${facts ? `<w:pPr>${facts}</w:pPr>` : ''}${this.runs.join('')}</w:p>`,
    )
    this.runs = []
    if (section) this.sectionEnds.push(this.levels[0]!.blocks.length)
  }

  endCell(format: ParagraphFormat, mark: TextFormat, depth: number): void {
    // The mark of a cell ends its last paragraph, too.
    this.endParagraph({ ...format, depth, isInTable: true }, mark)
    const level = this.levelOf(depth)
    level.cells.push(level.blocks.splice(0).join(''))
  }

  endRow(shape: RowShape, format: ParagraphFormat, mark: TextFormat, depth: number): void {
    if (this.hasText) this.endCell(format, mark, depth)
    const level = this.levelOf(depth)
    if (level.blocks.length) level.cells.push(level.blocks.splice(0).join(''))
    level.rows.push({ shape, cells: level.cells.splice(0) })
  }

  /** Tables that are deeper end here, and missing ones begin. */
  private levelOf(depth: number): Level {
    while (this.levels.length > depth + 1) this.closeTable()
    while (this.levels.length < depth + 1) this.levels.push({ blocks: [], cells: [], rows: [] })
    return this.levels[depth]!
  }

  private closeTable(): void {
    const { blocks, cells, rows } = this.levels.pop()!
    const outer = this.levels.at(-1)!.blocks
    if (rows.length) outer.push(tableElement(rows, this.colors))
    // Cells whose row never ended keep their text.
    outer.push(...cells, ...blocks)
  }

  /** All blocks. The last one is a paragraph, as everywhere in documents. */
  finish(format: ParagraphFormat, mark: TextFormat): string {
    if (this.hasText) this.endParagraph(format, mark)
    const { blocks } = this.levelOf(0)
    if (!blocks.at(-1)?.endsWith('</w:p>')) blocks.push('<w:p/>')
    return blocks.join('')
  }

  /** The same by sections. The properties of each but the last stand in its last paragraph. */
  finishSections(format: ParagraphFormat, mark: TextFormat): readonly string[] {
    this.finish(format, mark)
    const { blocks } = this.levelOf(0)
    const ends = [...this.sectionEnds, blocks.length]
    return ends.map((end, index) => blocks.slice(ends[index - 1] ?? 0, end).join(''))
  }
}

const MOST_DEPTH = 30
export const depthOf = ({ isInTable, depth }: ParagraphFormat): number =>
  isInTable || depth ? Math.min(Math.max(depth, 1), MOST_DEPTH) : 0
