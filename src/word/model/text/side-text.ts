import type {
  CellOfLine,
  ContentControl,
  RichTextObject,
  RichTextParagraph,
  RichTextRun,
  RunSurroundings,
  WordNote,
} from '../records/annotation'
import type { LineProperties, TableBlock, WordBlock } from '../records/block'
import type { FieldNode, GroupNode, InlineNode } from '../records/inline'
import type { WordDocument } from '../records/document'
import type { HeaderFooterMarkup, WordSection } from '../records/section'
import type { PlainRun } from './marked-runs'
import { createParagraph } from './text'
import { walkBlocks, walkInlineNodes } from './walk'

/*
 * Text beside the body. Headers, footers and notes hold it in plain runs that name the content controls round them; to be
 * shown, written or edited they become blocks like those of the body, with records of their controls that point to these
 * blocks. Text boxes have blocks of their own.
 */

/** A block of a text box. */
interface BoxLine {
  readonly runs: readonly never[]
  readonly controls?: readonly string[]
  readonly block: WordBlock
}

/** A paragraph of a header, footer or note, or what stands in its place. */
export type SideLine = HeaderFooterMarkup | RichTextParagraph | BoxLine

/** The block that a line is made of, where it isn't made of runs. */
export const blockOfLine = (line: SideLine): WordBlock | undefined =>
  'block' in line ? line.block : 'table' in line ? line.table : undefined

const LINE_PROPERTIES = [
  'styleId',
  'listId',
  'listLevel',
  'numbering',
  '__unprintedListLayout',
  'lineHeightRule',
  '__paragraphBorders',
] as const satisfies readonly (keyof LineProperties)[]

/** Those of a line for the paragraph that it becomes, and the other way round. */
export const linePropertiesOf = (line: LineProperties): LineProperties =>
  Object.fromEntries(LINE_PROPERTIES.flatMap((key) => (line[key] === undefined ? [] : [[key, line[key]]])))

interface CelledLine {
  readonly cells?: readonly CellOfLine[]
}

/** The lines of a table. `linesOf` gives those of a cell's blocks; here they learn where they stand. */
export function linesOfTable<Line extends CelledLine>(
  table: TableBlock,
  linesOf: (blocks: readonly WordBlock[]) => readonly Line[],
): Line[] {
  const rows = table.rows.map((row) => ({ ...row, cells: row.cells.map((cell) => ({ ...cell, blocks: [] })) }))
  const frame: TableBlock = { ...table, rows }
  return table.rows.flatMap((row) =>
    row.cells.flatMap(({ id, blocks }) =>
      linesOf(blocks).map((line) => ({ ...line, cells: [{ id, table: frame }, ...(line.cells ?? [])] })),
    ),
  )
}

/** The blocks that lines make up: the paragraphs made of them, those in cells within their tables. */
export function withTablesOfLines(
  lines: readonly CelledLine[],
  paragraphs: readonly WordBlock[],
  depth = 0,
): readonly WordBlock[] {
  const cellOf = (index: number) => lines[index]?.cells?.[depth]
  if (!lines.some((_, index) => cellOf(index))) return paragraphs
  const blocks: WordBlock[] = []
  for (let from = 0; from < lines.length;) {
    const table = cellOf(from)?.table
    let to = from + 1
    if (table) {
      while (cellOf(to)?.table.id === table.id) to++
      const contentOf = (id: string): readonly WordBlock[] => {
        const own = [...lines.keys()].filter((index) => index >= from && index < to && cellOf(index)!.id === id)
        const inside = withTablesOfLines(
          own.map((index) => lines[index]!),
          own.map((index) => paragraphs[index]!),
          depth + 1,
        )
        return inside.length > 0 ? inside : [createParagraph(`${id}-empty`)]
      }
      const rows = table.rows.map((row) => ({
        ...row,
        cells: row.cells.map((cell) => ({ ...cell, blocks: contentOf(cell.id) })),
      }))
      blocks.push({ ...table, rows })
    } else blocks.push(paragraphs[from]!)
    from = to
  }
  return blocks
}

/** Neighbouring links to the same place are one, whose text has several formats, and so are parts of one bookmark or comment. */
function joinLinks(nodes: readonly InlineNode[]): InlineNode[] {
  const joined: InlineNode[] = []
  for (const node of nodes) {
    const last = joined.at(-1)
    if (last?.type === 'commentAnchor' && node.type === 'commentAnchor' && last.commentId === node.commentId) {
      joined[joined.length - 1] = { ...last, children: joinLinks([...last.children, ...node.children]) }
      continue
    }
    if (last?.type === 'bookmark' && node.type === 'bookmark' && last.name === node.name) {
      joined[joined.length - 1] = { ...last, children: joinLinks([...last.children, ...node.children]) }
      continue
    }
    const isSame =
      last?.type === 'hyperlink' &&
      node.type === 'hyperlink' &&
      (['url', 'anchor', 'tooltip'] as const).every((name) => last[name] === node[name])
    if (isSame) joined[joined.length - 1] = { ...last, children: [...last.children, ...node.children] }
    else joined.push(node)
  }
  return joined
}

/**
 * The nodes of runs. Neighbours in the same content control stand in one group, those of a link in one link, and those that
 * a comment speaks about in one anchor.
 */
export function controlledNodes<Run extends RunSurroundings>(
  runs: readonly Run[],
  id: string,
  inlinesOf: (run: Run, index: number) => readonly InlineNode[],
): InlineNode[] {
  const nodesOf = (run: Run, index: number): readonly InlineNode[] =>
    (run.comments ?? []).reduceRight<readonly InlineNode[]>(
      (children, commentId) => {
        const anchorId = `${id}-comment-${commentId}`
        return [{ id: anchorId, type: 'commentAnchor', commentId, rangeRole: 'single', children }]
      },
      (run.bookmarks ?? []).reduceRight<readonly InlineNode[]>(
        (children, name) => [{ id: `${id}-bookmark-${name}`, type: 'bookmark', name, children }],
        inlinesOf(run, index),
      ),
    )
  if (!runs.some(({ controls }) => controls)) return joinLinks(runs.flatMap(nodesOf))
  const group = (from: number, to: number, depth: number): InlineNode[] => {
    const nodes: InlineNode[] = []
    for (let at = from; at < to;) {
      const controlId = runs[at]!.controls?.[depth]
      let end = at + 1
      if (controlId === undefined) nodes.push(...nodesOf(runs[at]!, at))
      else {
        while (end < to && runs[end]!.controls?.[depth] === controlId) end++
        const children = group(at, end, depth + 1).filter((node) => node.type !== 'text' || node.text !== '')
        const control: GroupNode = {
          id: `${id}-control-${controlId}`,
          type: 'inlineGroup',
          contentControlId: controlId,
          children,
        }
        nodes.push(control)
      }
      at = end
    }
    return joinLinks(nodes)
  }
  return group(0, runs.length, 0)
}

/** The field that a run of text is the result of. */
export function fieldOfRun(
  { instruction, locked }: NonNullable<RichTextRun['field']>,
  id: string,
  children: readonly InlineNode[],
): FieldNode {
  const fieldType = instruction.trim().split(/\s+/)[0]!.toUpperCase()
  return { id, type: 'field', fieldType, instruction, ...(locked && { locked }), children }
}

/** Notes with other objects in their lines. Where none is given, the place is empty. */
export function mapNoteObjects<Note extends WordNote>(
  notes: readonly Note[],
  change: (node: RichTextObject['node']) => RichTextObject['node'] | undefined,
): readonly Note[] {
  const changed = (run: RichTextRun): RichTextRun | [] => {
    const node = run.type === 'object' ? change(run.node) : undefined
    return run.type !== 'object' ? run : node ? { ...run, node } : []
  }
  return notes.map((note) => {
    if (!note.body?.some(({ runs }) => runs.some(({ type }) => type === 'object'))) return note
    return { ...note, body: note.body.map((line) => ({ ...line, runs: line.runs.flatMap(changed) })) }
  })
}

/** The text of runs, without what a pending change deletes. */
export const plainRunsText = (runs: readonly PlainRun[]): string =>
  runs
    .map((run) => {
      if (run.revision?.type === 'delete') return ''
      if ('text' in run) return run.text
      return run.type === 'field' ? (run.cachedText ?? '') : run.type === 'tab' ? '\t' : ''
    })
    .join('')

function idsInside(block: WordBlock | undefined): string[] {
  const ids: string[] = []
  if (block) walkBlocks([block], ({ id }) => void ids.push(id))
  return ids
}

/** The records of the content controls that stand in some lines, pointing to the blocks made from these. */
export function controlsOfLines(
  lines: readonly SideLine[],
  blocks: readonly WordBlock[],
  records: readonly ContentControl[],
): ContentControl[] {
  if (records.length === 0) return []
  const inline = new Map<string, Pick<ContentControl, 'inlineNodeId' | 'blockIds'>>()
  walkInlineNodes(blocks, (node, { id }) => {
    if (node.type === 'inlineGroup' && node.contentControlId !== undefined)
      inline.set(node.contentControlId, { inlineNodeId: node.id, blockIds: [id] })
  })
  const around = new Map<string, WordBlock[]>()
  for (const [index, { controls = [] }] of lines.entries()) {
    for (const id of controls) around.set(id, [...(around.get(id) ?? []), blocks[index]!])
  }
  const inside = new Set(blocks.flatMap(idsInside))
  return records.flatMap((record): ContentControl[] => {
    const { inlineNodeId: _, ...control } = record
    const place = inline.get(record.id)
    if (place) return [{ ...control, ...place }]
    const roots = around.get(record.id)
    if (roots) return [{ ...control, blockIds: roots.flatMap(idsInside), rootBlockIds: roots.map(({ id }) => id) }]
    return record.blockIds?.some((id) => inside.has(id)) ? [record] : []
  })
}

/** The controls round each block, the outermost first. */
export function controlsRound(
  controls: readonly ContentControl[],
  covered: (control: ContentControl) => readonly string[] | undefined = (one) =>
    one.rowIds ? undefined : one.rootBlockIds,
): ReadonlyMap<string, readonly ContentControl[]> {
  const byId = new Map<string, ContentControl[]>()
  for (const control of controls) {
    if (control.inlineNodeId !== undefined) continue
    for (const id of covered(control) ?? []) {
      const list = byId.get(id)
      if (list) list.push(control)
      else byId.set(id, [control])
    }
  }
  const size = (control: ContentControl) => covered(control)!.length
  for (const list of byId.values()) if (list.length > 1) list.sort((a, b) => size(b) - size(a))
  return byId
}

/**
 * The records of a document's content controls after the blocks of a text box were changed. New blocks join the controls
 * round the one before them; a control that lost all its text is gone.
 */
export function controlsAfterBoxChange(
  records: readonly ContentControl[],
  before: readonly WordBlock[],
  after: readonly WordBlock[],
): readonly ContentControl[] {
  const stood = new Set(controlsOfLines([], before, records).map(({ id }) => id))
  if (stood.size === 0) return records
  const around = controlsRound(records.filter(({ id }) => stood.has(id)))
  const known = new Set(before.map(({ id }) => id))
  let controls: readonly string[] = []
  const lines = after.map((block): BoxLine => {
    if (known.has(block.id)) controls = around.get(block.id)?.map(({ id }) => id) ?? []
    return { runs: [], controls, block }
  })
  const left = new Map(controlsOfLines(lines, after, records).map((record) => [record.id, record]))
  return records.flatMap((record) => (stood.has(record.id) ? (left.get(record.id) ?? []) : record))
}

/** Which content controls stand in some lines, those of their tables too. */
export function controlIdsIn(lines: readonly SideLine[], found = new Set<string>()): ReadonlySet<string> {
  for (const line of lines) {
    for (const id of line.controls ?? []) found.add(id)
    for (const { controls = [] } of line.runs) for (const id of controls) found.add(id)
    const block = blockOfLine(line)
    if (!block) continue
    walkInlineNodes([block], (node) => {
      if (node.type === 'inlineGroup' && node.contentControlId !== undefined) found.add(node.contentControlId)
    })
  }
  return found
}

const CONTENTS = { default: 'content', first: 'firstPageContent', even: 'evenPageContent' } as const

export interface HeaderHome {
  readonly kind: 'header' | 'footer'
  readonly sectionId: string
  readonly variant: keyof typeof CONTENTS
}

/** The text of one header, footer, note or text box. */
export interface SideText {
  readonly home:
    | HeaderHome
    | { readonly kind: 'footnote' | 'endnote'; readonly id: string }
    /** A text box may stand in a header. */
    | { readonly kind: 'textBox'; readonly drawingId: string; readonly elementId: string; readonly header?: HeaderHome }
  readonly lines: readonly SideLine[]
}

const headersOf = ({ id: sectionId, ...section }: WordSection): SideText[] =>
  (['header', 'footer'] as const).flatMap((kind) =>
    (['default', 'first', 'even'] as const).flatMap((variant) => {
      const lines = section[kind]?.[CONTENTS[variant]]
      return lines ? [{ home: { kind, sectionId, variant }, lines }] : []
    }),
  )

const notesOf = (notes: readonly WordNote[], kind: 'footnote' | 'endnote'): SideText[] =>
  notes.flatMap(({ id, body }) => (body ? [{ home: { kind, id }, lines: body }] : []))

/** The contents of a section's headers and footers. */
export const headerLines = (section: WordSection): (readonly SideLine[])[] =>
  headersOf(section).map(({ lines }) => lines)

const sideTexts = ({ sections, footnotes, endnotes }: WordDocument): SideText[] => [
  ...sections.flatMap(headersOf),
  ...notesOf(footnotes, 'footnote'),
  ...notesOf(endnotes, 'endnote'),
]

const holders = new WeakMap<readonly SideLine[], ReadonlySet<string>>()

/** Whether a content control stands in some lines. */
export function holdsControl(lines: readonly SideLine[], { id, blockIds = [] }: ContentControl): boolean {
  let held = holders.get(lines)
  if (!held) {
    const inside = lines.flatMap((line) => idsInside(blockOfLine(line)))
    holders.set(lines, (held = new Set([...controlIdsIn(lines), ...inside.map((id) => `in ${id}`)])))
  }
  return held.has(id) || blockIds.some((one) => held.has(`in ${one}`))
}

const boxes = new WeakMap<WordBlock | SideLine, readonly SideText[]>()

function keptBoxes(holder: WordBlock | SideLine, collect: (visit: (node: InlineNode) => void) => void) {
  let found = boxes.get(holder)
  if (found) return found
  const texts: SideText[] = []
  collect((node) => {
    if (node.type !== 'inlineDrawing') return
    for (const { id: elementId, textBlocks } of node.elements) {
      if (!textBlocks) continue
      const lines = textBlocks.map((one): SideLine => ({ runs: [], block: one }))
      texts.push({ home: { kind: 'textBox', drawingId: node.id, elementId }, lines })
    }
  })
  boxes.set(holder, (found = texts))
  return found
}

const textBoxesIn = (block: WordBlock) => keptBoxes(block, (visit) => walkInlineNodes([block], visit))

const textBoxesOfLine = (line: SideLine) =>
  keptBoxes(line, (visit) => {
    const block = blockOfLine(line)
    if (block) walkInlineNodes([block], visit)
    for (const run of line.runs) if ('node' in run) visit(run.node)
  })

/** Whether one of some content controls stands in some lines or their text boxes. */
export function holdsAny(lines: readonly SideLine[], controls: readonly ContentControl[]): boolean {
  if (controls.length === 0) return false
  const texts = [lines, ...lines.flatMap(textBoxesOfLine).map((box) => box.lines)]
  return controls.some((control) => texts.some((one) => holdsControl(one, control)))
}

/** The headers, footers, notes and text boxes that hold a content control. Sections may share a header. */
export function sideTextsWith(document: WordDocument, control: ContentControl): readonly SideText[] {
  const holds = ({ lines }: SideText) => holdsControl(lines, control)
  const texts = sideTexts(document)
  const found = texts.filter(holds)
  if (found.length > 0) return found
  const inHeaders = texts.flatMap(({ home, lines }) =>
    'sectionId' in home
      ? lines.flatMap((line) =>
          textBoxesOfLine(line).map((box) => ({ ...box, home: { ...box.home, header: home } as const })),
        )
      : [],
  )
  return [...inHeaders, ...document.blocks.flatMap(textBoxesIn)].filter(holds)
}
