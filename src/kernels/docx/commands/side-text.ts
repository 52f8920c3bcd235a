/*
 * Lets a command meant for content controls of the body work on one that stands in a header,
 * footer, note or text box. The lines of each such text become blocks, a second edit is opened
 * with those blocks as its body, and the command runs there. The blocks it leaves are turned back
 * into lines and stored in the outer edit. Control records are narrowed to the text on the way in
 * and merged into the outer list once the last text is done.
 */
import {
  blockOfLine,
  blockText,
  type ContentControl,
  controlsOfLines,
  controlsRound,
  type HeaderFooterMarkup,
  type HeaderFooterRun,
  headerFooterVariant,
  type HeaderHome,
  type InlineNode,
  isControlInBody,
  mapInlineNodes,
  type RichTextParagraph,
  type SideText,
  sideTextsWith,
  type TableBlock,
  type WordBlock,
  type WordDrawingElement,
} from '@/word/model'
import { Snapshot } from '../edit/block-list'
import { BlockPlaces } from '../edit/block-store'
import { DocumentEdit } from '../edit/document-edit'
import { richText, richTextOf } from '../read/rich-text'
import { markupOf } from '../read/section'
import { headerBlock } from '../write/header-footer'
import { richTextBlocks } from '../write/rich-text'
import { drawingCommands } from './drawings'
import { setHeaderLines } from './sections'

/** Changes content controls of headers, footers, notes and text boxes by the commands that change those of the body. */

function blocksOf({ home, lines }: SideText): readonly WordBlock[] {
  if (home.kind === 'textBox') return lines.map((line) => blockOfLine(line)!)
  if ('id' in home) return richTextBlocks(lines as readonly RichTextParagraph[], home.id)
  // Section, kind, variant and line index together keep keys of different texts apart; the third
  // line of a header ends in 2.
  const key = `${home.sectionId} ${home.kind} ${home.variant}`
  return (lines as readonly HeaderFooterMarkup[]).map((line, index) => headerBlock(line, `${key} ${index}`))
}

/** Changes the shapes in a header. */
function changeBox(edit: DocumentEdit, home: HeaderHome, change: (element: WordDrawingElement) => WordDrawingElement) {
  // Shapes sit in inline drawings, which can be in a line's runs, its markup or its table, so the
  // change goes through all three. Rewriting only one would leave the old shape in the others.
  // Markup and table are put back only where the line had them.
  const visit = (node: InlineNode): InlineNode =>
    node.type === 'inlineDrawing' ? { ...node, elements: node.elements.map(change) } : node
  const inRuns = (runs: readonly HeaderFooterRun[]) =>
    runs.map((run) => (run.type === 'object' ? { ...run, node: visit(run.node) } : run))
  const section = edit.get('sections').find(({ id }) => id === home.sectionId)!
  const lines = headerFooterVariant(section[home.kind], home.variant).content!
  setHeaderLines(
    edit,
    home,
    lines.map(({ table, markup, runs, ...line }) => ({
      ...line,
      runs: inRuns(runs),
      ...(markup && { markup: inRuns(markup) }),
      ...(table && { table: mapInlineNodes([table], visit)[0] as TableBlock }),
    })),
  )
}

function store(edit: DocumentEdit, { home, lines }: SideText): void {
  if (home.kind === 'textBox') {
    const textBlocks = lines.map((line) => blockOfLine(line)!)
    // The plain text is derived from the same blocks, one line per block, so the two can't drift
    // apart.
    const changes = { textBlocks, text: textBlocks.map(blockText).join('\n') }
    const { drawingId, elementId, header } = home
    if (header) return changeBox(edit, header, (box) => (box.id === elementId ? { ...box, ...changes } : box))
    const type = 'drawing.element.update'
    return drawingCommands[type](edit, { type, drawingId, elementId, changes })
  }
  if (!('id' in home)) {
    return setHeaderLines(edit, home, lines as readonly HeaderFooterMarkup[])
  }
  const body = lines as readonly RichTextParagraph[]
  // The list is named by adding an "s" to the kind: `footnote` leads to `footnotes`.
  const list = `${home.kind}s` as const
  edit.affected.add(home.id)
  edit.set(
    list,
    edit.get(list).map((note) => (note.id === home.id ? { ...note, text: richTextOf(body), body } : note)),
  )
}

/** What a record says itself; where it stands is told by the lines. */
const withPlaceOf = (control: ContentControl, { blockIds, rootBlockIds, rowIds, inlineNodeId }: ContentControl) => {
  // The four place fields of the changed record are dropped and those of the second argument put
  // in. A place field that is undefined there is left out altogether.
  const { blockIds: _, rootBlockIds: __, rowIds: ___, inlineNodeId: ____, ...facts } = control
  return {
    ...facts,
    ...(blockIds && { blockIds }),
    ...(rootBlockIds && { rootBlockIds }),
    ...(rowIds && { rowIds }),
    ...(inlineNodeId !== undefined && { inlineNodeId }),
  }
}

/** Runs a change where the control stands. The text of a header, footer or note is a body of its own for it. */
export function whereControlStands(edit: DocumentEdit, id: string, run: (edit: DocumentEdit) => void): void {
  const control = edit.get('contentControls').find((one) => one.id === id)
  const { document } = edit
  // An unknown id or a control in the body gives no texts, so the command runs on the outer edit
  // itself and deals with a missing control in its own way.
  const texts = !control || isControlInBody(document, control) ? [] : sideTextsWith(document, control)
  if (texts.length === 0) return run(edit)
  edit.isTracked = false
  edit.affected.add(id)
  // Read once, before the loop: each text starts from the same records, and results are gathered
  // in `changed` until the end. For a control that several texts share, the last text decides.
  const before = edit.get('contentControls')
  const changed = new Map<string, ContentControl | undefined>()
  for (const text of texts) {
    const blocks = blocksOf(text)
    const contentControls = controlsOfLines(text.lines, blocks, before)
    // The inner edit has its own block places but shares ids and settings with the outer one.
    const inner = new DocumentEdit(
      Snapshot.of({ ...document, blocks, contentControls }),
      new BlockPlaces(),
      edit.ids,
      edit.settings,
    )
    run(inner)
    const left = inner.get('contentControls')
    for (const one of contentControls) {
      const next = left.find(({ id: other }) => other === one.id)
      const known = before.find(({ id: other }) => other === one.id)!
      // Blocks of tables and text boxes keep their names.
      changed.set(one.id, next && (known === one ? next : withPlaceOf(next, known)))
    }
    store(edit, { ...text, lines: linesOf(text, blocks, inner.blocks.blocks, controlsRound(left)) })
  }
  edit.set(
    'contentControls',
    before.flatMap((one) => {
      // `has` tells a removed control, stored as undefined, from one that no text touched, which
      // stays as it was.
      const next = changed.has(one.id) ? changed.get(one.id) : one
      return next ? [next] : []
    }),
  )
}

/** Lines that the change left alone stay what they were, with all that blocks don't say. */
function linesOf(
  { home, lines }: SideText,
  before: readonly WordBlock[],
  blocks: readonly WordBlock[],
  around: ReturnType<typeof controlsRound>,
): SideText['lines'] {
  if (home.kind === 'textBox') return blocks.map((block) => ({ runs: [], block }))
  const isNote = 'id' in home
  const partPath = (lines as readonly HeaderFooterMarkup[]).find((line) => line.partPath)?.partPath
  return blocks.flatMap((block): SideText['lines'] => {
    const [next] = isNote ? richText([block], around) : markupOf([block], partPath ?? '', around)
    // The search is by identity: a block that the command replaced is not found, the index is -1
    // and `old` is undefined. Such a line is built anew from its block, keeping only the `cells`
    // of the old line with the same id.
    const old = lines[before.indexOf(block)]
    const { cells } = (lines[before.findIndex(({ id }) => id === block.id)] ?? {}) as RichTextParagraph
    if (!old || !next) return next ? [{ ...next, ...(cells && { cells }) }] : []
    // Even an untouched block can lose or change a control around it, so controls are always taken
    // from the new state.
    const { controls: _, ...line } = old
    return [{ ...line, ...(next.controls && { controls: next.controls }) }]
  })
}
