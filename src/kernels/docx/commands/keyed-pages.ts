/*
 * Sections of the document are written under a key that the caller chooses, so that the same key
 * later replaces the same pages. A plain model, a filled template and a scanned page all become a
 * page model first and then take one path: the model is checked, its content imported, its blocks
 * placed and its tables completed. Placing relies on the section list and the section break blocks
 * running in the same order. Turning a page is separate: it finds a drawing or picture by id and
 * rewrites that node.
 */
import { KernelFailure } from '@/kernels/frame'
import {
  checkScanDraft,
  childrenOf,
  createParagraph,
  type DocxCommand,
  type DrawingNode,
  findInlineNode,
  type InlineNode,
  type PictureNode,
  type ScanDraft,
  type ScanRegion,
  type SectionBreakBlock,
  type WordBlock,
  type WordDocument,
  type WordDrawingElement,
  type WordSection,
} from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { ImportedContent } from '../edit/imported-content'
import { findNode, replaceNode } from '../edit/inline-nodes'
import type { CommandFamily } from './family'
import { withWrittenFormats } from './paragraphs'
import { completeTable } from './tables'

/** The content of pages that a caller keeps under a key of its own: blocks, with what they need beside this document. */
type PageModel = Partial<WordDocument> & { readonly section?: Partial<WordSection> }

function checkModel(value: unknown): PageModel {
  const { blocks } = (value ?? {}) as PageModel
  if (!Array.isArray(blocks) || blocks.length === 0) {
    throw new KernelFailure('InvalidArgument', 'The model of a page must hold blocks.')
  }
  return value as PageModel
}

/** What the model doesn't bring is this document's. */
function contentOf(edit: DocumentEdit, model: PageModel): readonly WordBlock[] {
  const nothing = { footnotes: [], endnotes: [], comments: [], revisions: [], contentControls: [] }
  // The order of the spreads decides: this document fills the gaps, its notes, comments,
  // revisions, controls and numbering are emptied so that they don't count as the model's, and
  // what the model brings wins over both.
  const source: WordDocument = { ...edit.document, ...nothing, numberingDefinitions: [], ...model }
  const blocks = withWrittenFormats(edit, new ImportedContent(edit, source).blocks)
  // A section always ends in a paragraph; a model that ends in a table, say, gets an empty one
  // behind it.
  return blocks.at(-1)?.type === 'paragraph' ? blocks : [...blocks, createParagraph(edit.ids.paragraph())]
}

/** Replaces the blocks of the section with a key, or appends them as a new section. */
function setPage(edit: DocumentEdit, clientKey: string, value: unknown): void {
  edit.isTracked = false
  const model = checkModel(value)
  const blocks = contentOf(edit, model)
  placePage(edit, clientKey, model, blocks)
  // Tables are completed by id, so they have to stand in the document first.
  for (const block of blocks) if (block.type === 'table') completeTable(edit, block.id)
}

function placePage(edit: DocumentEdit, clientKey: string, model: PageModel, blocks: readonly WordBlock[]): void {
  // The model's id is dropped, as a section keeps its own id or gets a new one. Without any setup
  // in the model, the pages stay as they are.
  const { id: _, ...setup } = (model.section ?? model.sections?.[0] ?? {}) as WordSection
  const sections = edit.get('sections')
  const index = sections.findIndex((section) => section.clientKey === clientKey)
  if (index >= 0) {
    const breaks = edit.blocks.blocks.flatMap((block, at) => (block.type === 'sectionBreak' ? [at] : []))
    // The first section has no break before it, so section n starts behind break n - 1. With
    // breaks at blocks 3 and 7, section 1 holds blocks 4 to 6, and the last section runs to the
    // end of the document.
    const from = index === 0 ? 0 : breaks[index - 1]! + 1
    const old = edit.blocks.blocks.slice(from, breaks[index] ?? edit.blocks.length).map((block) => block.id)
    edit.checkBlocks(old)
    // The new blocks go in before the old ones leave, because the first old block marks the place.
    edit.insertBlocks(old[0]!, 'before', blocks, true)
    edit.removeBlocks(old)
    const next: WordSection = { ...sections[index]!, ...setup, clientKey }
    edit.set('sections', sections.with(index, next))
    edit.affected.add(next.id)
    // The break that opens a section carries a copy of its setup, which must change along with the
    // list. The first section has no such break.
    const start =
      index === 0
        ? undefined
        : edit.blocks.blocks.find((block) => block.type === 'sectionBreak' && block.section.id === next.id)
    if (start) edit.replace({ ...start, section: next } as SectionBreakBlock)
    return
  }
  // A new section takes over the setup of the last one, but not its header and footer. The model's
  // setup comes later in the spread and can override the rest, though not the id or the key.
  const { header: __, footer: ___, ...last } = sections.at(-1)!
  const section: WordSection = {
    ...last,
    type: 'nextPage',
    sectionType: 'nextPage',
    ...setup,
    id: edit.ids.next('created'),
    clientKey,
  }
  edit.appendBlocks([{ id: edit.ids.block('insert'), type: 'sectionBreak', section }, ...blocks])
  edit.set('sections', [...sections, section])
  edit.affected.add(section.id)
}

/**
 * Spaces inside the braces are allowed: `{{ name }}` and `{{name}}` both give `name`.
 */
const PLACEHOLDER = /\{\{\s*([\w.:-]+)\s*\}\}/g

/** Fills the places of a template, and leaves out the blocks whose condition doesn't hold. */
function instantiate(
  blocks: readonly WordBlock[],
  bindings: Readonly<Record<string, unknown>>,
  conditions: Readonly<Record<string, unknown>>,
): WordBlock[] {
  const text = (value: string) =>
    value.replace(PLACEHOLDER, (whole, name: string) => {
      // Looking at own properties keeps a name such as `constructor` from finding something
      // inherited. An unbound name leaves its place as written, while null empties it.
      const bound = Object.hasOwn(bindings, name) ? bindings[name] : undefined
      return bound === undefined ? whole : bound === null ? '' : String(bound as string)
    })
  // Text is filled node by node, so a placeholder split over two text nodes stays as it is.
  const inline = (node: InlineNode): InlineNode => {
    if (node.type === 'text') return { ...node, text: text(node.text) }
    const children = childrenOf(node)
    return children ? ({ ...node, children: children.map(inline) } as InlineNode) : node
  }
  return blocks.flatMap((block): WordBlock[] => {
    const { condition, clientKey } = block as WordBlock & { readonly condition?: string; readonly clientKey?: string }
    // A block without a condition goes by its key. One whose name isn't among the conditions
    // stays; a falsy value takes it out.
    const name = condition ?? clientKey
    if (name !== undefined && Object.hasOwn(conditions, name) && !conditions[name]) return []
    if (block.type === 'paragraph') return [{ ...block, children: block.children.map(inline) }]
    if (block.type !== 'table') return [block]
    // Cells are filled by the same rules, so a condition can also drop a block inside a table.
    const rows = block.rows.map((row) => ({
      ...row,
      cells: row.cells.map((cell) => ({ ...cell, blocks: instantiate(cell.blocks, bindings, conditions) })),
    }))
    return [{ ...block, rows }]
  })
}

const record = (value: unknown): Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null ? (value as Readonly<Record<string, unknown>>) : {}

/** A region as an element at its place; nothing for noise. */
function elementOf(edit: DocumentEdit, region: ScanRegion, zIndex: number): WordDrawingElement[] {
  const { key, role, box, text = '', image, crossedOut } = region
  const common = { id: edit.ids.next('element'), clientKey: key, ...box, zIndex, stroke: 'none', strokeWidth: 0 }
  if (role === 'noise') return []
  // Roles other than print and value are shown as the cut-out image, with the asset preferred over
  // the relationship.
  if (role !== 'printedText' && role !== 'value') {
    const { assetId, relationshipId } = image ?? {}
    return [
      {
        ...common,
        kind: 'image',
        src: '',
        name: role,
        ...(assetId ? { assetId } : relationshipId && { relationshipId }),
      },
    ]
  }
  // A line of print fills about four fifths of its box.
  const lines = text.split('\n').length
  // Pixels become points at 0.75, rounded to half points and held between 4 and 72. A box 20 high
  // with one line gives 20 * 0.75 * 0.8 = 12 points; with two lines it gives 6.
  const fontSizePt = Math.max(4, Math.min(72, Math.round((box.height / lines) * 0.75 * 0.8 * 2) / 2))
  const none = { top: 0, right: 0, bottom: 0, left: 0 }
  const textFormat = { fontSizePt, ...(crossedOut && { strikethrough: true }) }
  return [
    { ...common, kind: 'shape', shapeType: 'rect', fill: 'none', text, textFormat, textMargins: none, textWrap: false },
  ]
}

/** A scanned page as a section of its size, with each text and each cut-out at its place. */
function pageOfScan(edit: DocumentEdit, { source, regions }: ScanDraft): PageModel {
  const { widthPx, heightPx } = source
  // A region that another one corrects is left out, so in a chain of corrections the last one
  // remains.
  const corrected = new Set(regions.map((region) => region.correctsKey))
  const elements = regions
    .filter((region) => !corrected.has(region.key))
    .flatMap((region, index) => elementOf(edit, region, index))
  // With the drawing at the corner of the page and as large as it, the boxes of the scan serve as
  // positions unchanged.
  const atCorner = { relativeTo: 'page', offsetPx: 0 }
  const drawing: DrawingNode = {
    id: edit.ids.next('insert'),
    type: 'inlineDrawing',
    elements,
    widthPx,
    heightPx,
    wrap: 'inFrontText',
    horizontalPosition: atCorner,
    verticalPosition: atCorner,
    name: `Page ${source.page}`,
  }
  const orientation = widthPx > heightPx ? 'landscape' : 'portrait'
  return {
    blocks: [{ ...createParagraph(edit.ids.paragraph()), children: [drawing] }],
    section: { pageSize: { width: widthPx, height: heightPx, orientation } },
  }
}

function applyScan(edit: DocumentEdit, { clientKey, draft }: DocxCommand<'scan.applyReconstruction'>): void {
  const report = checkScanDraft(draft)
  const [open] = report.unresolved
  // The check comes before any edit, so a refused scan leaves the document as it was. The error
  // carries the whole list, though its message names the first region.
  if (open) {
    throw new KernelFailure('InvalidArgument', `Region ${open.key} of the scan must be reviewed first.`, {
      unresolved: report.unresolved,
    })
  }
  setPage(edit, clientKey, pageOfScan(edit, report.draft))
}

/** Turns what shows a page; after a quarter its sides change places. */
function turnPage(edit: DocumentEdit, { drawingId, rotation }: DocxCommand<'page.normalizeOrientation'>): void {
  edit.isTracked = false
  if (!Number.isInteger(rotation / 90)) {
    throw new KernelFailure('InvalidArgument', 'A page can be turned by quarters only.')
  }
  // Negative and large turns come into the range 0 to 270: -90 gives 270, and 450 gives 90.
  const angle = ((rotation % 360) + 360) % 360
  if (angle === 0) return
  const isPicture = findInlineNode(edit.document, drawingId)?.node.type === 'inlinePicture'
  const found = findNode(edit, drawingId, 'Drawing', isPicture ? 'inlinePicture' : 'inlineDrawing')
  const { widthPx: width = 0, heightPx: height = 0 } = found.node
  const isQuarter = angle !== 180
  const size = isQuarter ? { widthPx: height, heightPx: width } : { widthPx: width, heightPx: height }
  if (found.node.type === 'inlinePicture') {
    const turned = ((found.node.rotation ?? 0) + angle) % 360
    // A picture's size is that before it is turned.
    const next: PictureNode = { ...found.node, rotation: turned }
    return replaceNode(edit, found, [next])
  }
  const elements = found.node.elements.map((element): WordDrawingElement => {
    // Positions turn about the middle of the page, so each centre is first measured from there. On
    // a page of 800 by 600, a box at 10, 10 of 100 by 20 has its centre at -340, -280. A quarter
    // turn makes that 280, -340, which on the new page of 600 by 800 is 580, 60, and the box lands
    // at 530, 50.
    const [x, y] = [element.x + element.width / 2 - width / 2, element.y + element.height / 2 - height / 2]
    // Whole numbers instead of `Math.cos` and `Math.sin` keep quarter turns free of rounding
    // errors.
    const [cos, sin] = angle === 90 ? [0, 1] : angle === 180 ? [-1, 0] : [0, -1]
    const centre = { x: x * cos - y * sin + size.widthPx / 2, y: x * sin + y * cos + size.heightPx / 2 }
    const place = { x: centre.x - element.width / 2, y: centre.y - element.height / 2 }
    // The element keeps its width and height; its own rotation turns it about its centre.
    return { ...element, ...place, rotation: ((element.rotation ?? 0) + angle) % 360 }
  })
  replaceNode(edit, found, [{ ...found.node, ...size, elements }])
}

export const pageCommands = {
  'page.setModel': (edit, { clientKey, model }) => setPage(edit, clientKey, model),
  'template.instantiate'(edit, { clientKey, model, bindings, conditions }) {
    const page = checkModel(model)
    const blocks = instantiate(page.blocks!, record(bindings), record(conditions))
    // Conditions may leave no block at all, which the check in `setPage` would refuse, so an empty
    // paragraph stands in.
    setPage(edit, clientKey, { ...page, blocks: blocks.length > 0 ? blocks : [createParagraph(edit.ids.paragraph())] })
  },
  'scan.applyReconstruction': applyScan,
  'page.normalizeOrientation': turnPage,
} satisfies CommandFamily
