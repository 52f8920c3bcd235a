/*
 * Cuts units, selections, drawings, picked figures and zones out of a session's document. Each
 * export finds its content as a list of blocks, and `exportBlocks` turns that list into a docx
 * file; zones can also be written as text, Markdown or HTML. Callers who captured ids or offsets
 * earlier can pass `expectedRevision`, which the unit, selection, content and zone exports compare
 * with the document before they look anything up. Missing or empty content is mostly refused with
 * an error instead of giving an empty file.
 */
import {
  blocksToMarkdown,
  blockPlainText,
  captureClipboardFragment,
  type ContentUnit,
  createParagraph,
  type DrawingNode,
  findBlock,
  findInlineNode,
  findParagraph,
  fragmentToClipboardHtml,
  headerFootersAsText,
  headerFooterZoneId,
  inLine,
  inlineLength,
  inlineText,
  type InlineNode,
  mapNodes,
  type ParagraphBlock,
  type PictureNode,
  throwIfAborted,
  walkBlocks,
  type WordBlock,
  WordEditorError,
  type WordSelection,
} from '@/word/model'
import type { EditingState } from '../state'
import { exportBlocks, type PartialExportOptions } from './partial-export'

const invalid = (message: string) => new WordEditorError('InvalidArgument', message)
const notFound = (message: string) => new WordEditorError('NotFound', message)

/**
 * Without an expected revision the check is skipped. Otherwise only an exact match passes, and the
 * error carries both numbers for the caller.
 */
function checkRevision(state: EditingState, expected: number | undefined, message: string): void {
  const actual = state.document.revision
  if (expected === undefined || expected === actual) return
  throw new WordEditorError('RevisionConflict', message, { expected, actual })
}

export interface ExportUnitsOptions extends PartialExportOptions {
  /**
   * Called after each finished file, so three units report 33, 67 and 100 percent.
   */
  readonly onProgress?: (progress: { readonly percent: number; readonly currentFile: string }) => void
  /** "includeParent" puts the heading in front of a lead-in. */
  readonly leadInHeading?: 'exclude' | 'includeParent'
}

export interface ExportedUnit {
  readonly unit: ContentUnit
  readonly blob: Blob
  readonly fileName: string
}

/**
 * Walks the document instead of the unit's ids, so the result is in document order and a heading
 * added for a lead-in lands where it stands in the text. A table that is listed is taken whole and
 * its cells are not searched, which keeps a listed block inside it from coming out twice. Ids that
 * are not found are left out without an error.
 */
function unitBlocks(blocks: readonly WordBlock[], unit: ContentUnit, withHeading: boolean): readonly WordBlock[] {
  const ids = new Set(unit.blockIds)
  if (withHeading && unit.kind === 'leadIn' && unit.headingBlockId) ids.add(unit.headingBlockId)
  const found: WordBlock[] = []
  const collect = (list: readonly WordBlock[]) => {
    for (const block of list) {
      if (ids.has(block.id)) found.push(block)
      else if (block.type === 'table') for (const row of block.rows) for (const cell of row.cells) collect(cell.blocks)
    }
  }
  collect(blocks)
  return found
}

/** Each unit as a file of its own. */
export async function exportContentUnits(
  state: EditingState,
  units: readonly ContentUnit[],
  options: ExportUnitsOptions = {},
): Promise<ExportedUnit[]> {
  const { revision, blocks } = state.document
  const message = `Document revision changed from ${options.expectedRevision} to ${revision}. Refresh content units before exporting.`
  checkRevision(state, options.expectedRevision, message)
  // Blocks for all units are picked before the first `await`, so an edit made while a file is
  // being written cannot change which blocks later units get. A chapter and its lead-in can share
  // a code and so a file name; `unit` in the result tells them apart.
  const jobs = units.map((unit) => ({
    unit,
    fileName: `${unit.code || 'content-unit'}.docx`,
    blocks: unitBlocks(blocks, unit, options.leadInHeading === 'includeParent'),
  }))
  const exported: ExportedUnit[] = []
  for (const { unit, fileName, blocks: content } of jobs) {
    // Checked before each file. An abort rejects the whole call, and files already made are not
    // returned.
    throwIfAborted(options.signal, 'Content-unit export')
    exported.push({ unit, fileName, blob: await exportBlocks(state, content, fileName, options) })
    options.onProgress?.({ percent: Math.round((100 * exported.length) / jobs.length), currentFile: fileName })
  }
  return exported
}

export async function exportSelectionAsDocx(
  state: EditingState,
  selection: WordSelection | null = state.selection,
  options: PartialExportOptions = {},
): Promise<Blob> {
  // The default applies only when the argument is left out; an explicit null ends here, as does a
  // session with no selection.
  if (!selection) throw invalid('A text selection is required.')
  checkRevision(state, options.expectedRevision, 'The document changed after the selection was captured.')
  const blocks = captureClipboardFragment(state.document, selection)?.blocks
  if (!blocks?.length) throw invalid('The selection has no exportable content.')
  return exportBlocks(state, blocks, 'selection.docx', options)
}

/** A drawing as a document with nothing else in it. */
export async function exportDrawing(
  state: EditingState,
  drawingId: string,
  options: PartialExportOptions = {},
): Promise<Blob> {
  const node = findInlineNode(state.document, drawingId)?.node
  // A plain picture is refused too: only drawings pass.
  if (node?.type !== 'inlineDrawing') throw notFound(`Drawing not found: ${drawingId}`)
  throwIfAborted(options.signal, 'Drawing export')
  const paragraph = objectParagraph(`${drawingId}-export-paragraph`, inLine(node))
  // `||` lets an empty name fall through to the alternative text, and that to "Drawing".
  return exportBlocks(state, [paragraph], `${node.name || node.altText || 'Drawing'}.docx`, options)
}

const objectParagraph = (id: string, ...children: readonly InlineNode[]): ParagraphBlock => ({
  ...createParagraph(id),
  format: { alignment: 'center' },
  children,
})

export interface PictureTarget {
  /**
   * Optional, so a target without a kind counts as a picture.
   */
  readonly kind?: 'picture'
  /** The paragraph that holds the picture or drawing. */
  readonly blockId: string
  readonly objectId: string
  /** One picture out of a drawing. */
  readonly imageId?: string
  /**
   * The paragraph with the caption. It may be `blockId` itself, when picture and caption share a
   * paragraph.
   */
  readonly captionBlockId?: string
  /**
   * Blocks exported whole as the figure. They must include `blockId`.
   */
  readonly figureBlockIds?: readonly string[]
  /**
   * Caption text to write when no paragraph of the document is named for it.
   */
  readonly figureCaption?: string
}

export type ContentTarget =
  | { readonly kind: 'outline'; readonly unit: ContentUnit }
  | { readonly kind: 'table'; readonly tableId: string }
  | PictureTarget

export interface ExportContentOptions extends PartialExportOptions {
  readonly leadInHeading?: 'exclude' | 'includeParent'
  readonly fileName?: string
}

/**
 * Something to export with its sort key. For a picture in the block at place 4, a written caption
 * gets [4, -1], the block itself [4, 0] and the picture taken out alone [4, 1].
 */
interface Piece {
  /** Place in the document, then before, at or after it. */
  readonly order: readonly [place: number, side: number]
  readonly block: WordBlock
}

/** Chapters, tables and figures picked from a document, as one file in the document's order. */
export async function exportContentSelectionAsDocx(
  state: EditingState,
  targets: readonly ContentTarget[],
  options: ExportContentOptions = {},
): Promise<Blob> {
  if (targets.length === 0) throw invalid('Select document content to export.')
  const stale = 'The document changed after the content selection was captured.'
  checkRevision(state, options.expectedRevision, stale)
  throwIfAborted(options.signal, 'Content-selection export')
  const blocks = collectTargets(state, targets, options.leadInHeading === 'includeParent')
  // A file name of blanks only is treated as none.
  return exportBlocks(state, blocks, options.fileName?.trim() || 'selection.docx', options)
}

const isPicture = (target: ContentTarget): target is PictureTarget =>
  target.kind !== 'outline' && target.kind !== 'table'

/**
 * Works in two passes. The first gathers the ids of blocks that go out whole, from all targets;
 * the second adds single pictures and written captions. The second needs the full set, because a
 * picture listed before its own chapter must still be recognised as already included.
 */
function collectTargets(
  { document }: EditingState,
  targets: readonly ContentTarget[],
  withHeadings: boolean,
): readonly WordBlock[] {
  const places = new Map<string, { readonly place: number; readonly block: WordBlock }>()
  const parents = new Map<string, string>()
  walkBlocks(document.blocks, (block) => {
    // `places.size` is read before the entry is added, so places start at 0 and follow the order
    // of the walk.
    places.set(block.id, { place: places.size, block })
    if (block.type !== 'table') return
    for (const row of block.rows)
      for (const cell of row.cells) for (const { id } of cell.blocks) parents.set(id, block.id)
  })
  const blockOf = (id: string, name: string) => {
    const found = places.get(id)
    if (!found) throw notFound(`${name} not found: ${id}`)
    return found
  }
  // A set, so a block reached through several targets is exported once.
  const chosen = new Set<string>()
  for (const target of targets) {
    if (target.kind === 'outline') {
      for (const block of unitBlocks(document.blocks, target.unit, withHeadings)) chosen.add(block.id)
    } else if (target.kind === 'table') {
      if (places.get(target.tableId)?.block.type !== 'table') throw notFound(`Table not found: ${target.tableId}`)
      chosen.add(target.tableId)
    } else if (isPicture(target)) {
      const { blockId, objectId, captionBlockId, figureBlockIds } = target
      // A caption in the picture's own paragraph is not chosen here: that would export the
      // paragraph with everything in it, even when one image of a drawing was asked for. The
      // second pass handles it.
      if (captionBlockId !== undefined && captionBlockId !== blockId) {
        if (places.get(captionBlockId)?.block.type !== 'paragraph') {
          throw notFound('The figure caption is no longer available.')
        }
        chosen.add(captionBlockId)
      }
      // The object must still be in its paragraph and that paragraph in the figure, or none of the
      // figure's blocks are added.
      if (figureBlockIds && !(figureBlockIds.includes(blockId) && objectIn(document.blocks, blockId, objectId))) {
        throw notFound('The source figure is no longer available.')
      }
      for (const id of figureBlockIds ?? []) chosen.add(blockOf(id, 'Figure block').block.id)
    }
  }
  // Climbs from table to enclosing table. A block in a nested table counts as inside when either
  // table is chosen, since that table already brings it along.
  const isInside = (id: string): boolean => {
    const parent = parents.get(id)
    return parent !== undefined && (chosen.has(parent) || isInside(parent))
  }
  const pieces: Piece[] = [...chosen]
    .filter((id) => !isInside(id))
    .map((id) => ({ order: [places.get(id)!.place, 0], block: places.get(id)!.block }))
  const exported = new Set<string>()
  for (const [index, target] of targets.entries()) {
    if (!isPicture(target)) continue
    const { blockId, objectId, imageId, captionBlockId, figureBlockIds = [], figureCaption } = target
    const { place, block } = blockOf(blockId, 'Image paragraph')
    // The picture's paragraph is going out whole already, so the picture must not be added a
    // second time.
    const isThere = chosen.has(blockId) || isInside(blockId)
    // Whitespace is evened out here and in the comparison below, so a line break inside a caption
    // does not make it look like a different one.
    const caption = figureCaption?.replace(/\s+/g, ' ').trim()
    const isSaid = figureBlockIds.some((id) => {
      const one = places.get(id)?.block
      return one?.type === 'paragraph' && inlineText(one.children, 'caption').replace(/\s+/g, ' ').trim() === caption
    })
    // A caption is written only if no caption paragraph is named and no figure block already says
    // it. A picture that merely lies in a chosen chapter gets none, because the chapter shows its
    // surroundings as they are.
    if (caption && captionBlockId === undefined && !isSaid && (!isThere || figureBlockIds.length > 0)) {
      // Puts the caption before the earliest block of the figure. The first pass has refused
      // unknown figure ids, so each lookup here succeeds.
      const first = Math.min(place, ...figureBlockIds.map((id) => places.get(id)!.place))
      // Several pictures of one figure bring the same place and caption, and share one paragraph.
      const key = `${first} ${caption}`
      const paragraph = { ...createParagraph(`${objectId}-figure-caption-${index}`, caption), styleId: 'Caption' }
      if (!exported.has(key)) pieces.push({ order: [first, -1], block: paragraph })
      exported.add(key)
    }
    // Includes the image id, so two images of one drawing are both exported while the same one
    // picked twice is not.
    const key = `${objectId} ${imageId ?? ''}`
    if (isThere || exported.has(key)) continue
    exported.add(key)
    const node = chosenObject(objectIn([block], blockId, objectId), objectId, imageId)
    // Picture and caption share a paragraph: copy it with its text and swap in the chosen object,
    // under a new id.
    if (captionBlockId === blockId && block.type === 'paragraph') {
      const children = mapNodes(block.children, (one) => (one.id === objectId ? node : one))
      pieces.push({ order: [place, 0], block: { ...block, id: `${blockId}-captioned-selection`, children } })
    } else {
      // The target's index keeps ids apart when two images come from the same drawing.
      pieces.push({ order: [place, 1], block: objectParagraph(`${objectId}-content-selection-${index + 1}`, node) })
    }
  }
  // The sort is stable, so pictures taken from the same paragraph keep the order of the targets.
  return pieces.sort((a, b) => a.order[0] - b.order[0] || a.order[1] - b.order[1]).map(({ block }) => block)
}

/**
 * Searches by object id, then insists on the paragraph: an object that has moved to another one
 * counts as not found.
 */
function objectIn(
  blocks: readonly WordBlock[],
  blockId: string,
  objectId: string,
): PictureNode | DrawingNode | undefined {
  const found = findInlineNode({ blocks }, objectId)
  const { node } = found ?? {}
  if (found?.paragraph.id !== blockId) return undefined
  return node?.type === 'inlinePicture' || node?.type === 'inlineDrawing' ? node : undefined
}

/** The object itself, or one picture out of a drawing. */
function chosenObject(node: PictureNode | DrawingNode | undefined, objectId: string, imageId: string | undefined) {
  if (!node) throw notFound(`Image not found: ${objectId}`)
  if (node.type === 'inlinePicture') return node
  // The drawing's own id as `imageId` means the whole drawing.
  if (imageId === undefined || imageId === objectId) return inLine(node)
  const image = node.elements.find(({ id, kind }) => id === imageId && kind === 'image')
  if (!image) throw notFound(`Drawing image not found: ${imageId}`)
  const { advancedObject: _, ...drawing } = inLine(node)
  // The drawing shrinks to the image, which moves to its corner: an image of 120 by 80 at x 40, y
  // 10 gives a drawing of 120 by 80 with the image at 0, 0. Neither side of the drawing goes below
  // 1.
  const [widthPx, heightPx] = [Math.max(1, image.width), Math.max(1, image.height)]
  return { ...drawing, widthPx, heightPx, elements: [{ ...image, x: 0, y: 0 }] }
}

export type ZoneFormat = 'text' | 'markdown' | 'html' | 'docx'

/** A named part of a document, as a host describes it. */
export interface ExportedZone {
  readonly id: string
  readonly zoneId?: string
  readonly name?: string
  readonly blockIds: readonly string[]
  /**
   * A stretch within a single paragraph, `end` not included. It takes precedence over `start` and
   * `end` below.
   */
  readonly textRange?: { readonly blockId: string; readonly start: number; readonly end: number }
  /** Offsets into the first and the last block. */
  readonly start?: number
  readonly end?: number
}

const TYPES = { text: 'text/plain', markdown: 'text/markdown', html: 'text/html' } as const

export async function exportZone(
  state: EditingState,
  zone: ExportedZone,
  format: ZoneFormat,
  options: PartialExportOptions = {},
): Promise<Blob> {
  const { document } = state
  checkRevision(state, options.expectedRevision, 'Document changed before zone export.')
  // The cast holds because docx has left the function, by return or error, before each call of
  // `file`.
  const file = (text: string) => new Blob([text], { type: `${TYPES[format as 'text']};charset=utf-8` })
  // Comes before the block check, since this zone's text is not taken from `blockIds`.
  if (zone.id === headerFooterZoneId || zone.zoneId === headerFooterZoneId) {
    if (format !== 'docx') return file(headerFootersAsText(document, format))
    throw new WordEditorError('NotSupported', 'The Headers & footers zone exports as text, markdown or html.')
  }
  if (zone.blockIds.length === 0 || zone.blockIds.some((id) => !findBlock(document, id))) {
    throw invalid('Zone contains missing blocks.')
  }
  const range = zoneRange(state, zone)
  const ids = new Set(zone.blockIds)
  // Looks inside a top-level block, so a zone that names a paragraph in a table cell exports the
  // whole table.
  const holdsAny = (top: WordBlock) => {
    let holds = false
    walkBlocks([top], ({ id }) => (holds ||= ids.has(id)))
    return holds
  }
  // With a range the text is cut at its offsets; without one, whole top-level blocks go out in
  // document order, whatever the order of `blockIds`.
  const blocks = range ? (captureClipboardFragment(document, range)?.blocks ?? []) : document.blocks.filter(holdsAny)
  if (blocks.length === 0) throw invalid('Zone has no content.')
  if (format === 'docx') return exportBlocks(state, blocks, `${zone.name ?? zone.id}.docx`, options)
  if (format === 'html') return file(fragmentToClipboardHtml({ version: 1, blocks }))
  return file(format === 'markdown' ? blocksToMarkdown(blocks) : blocks.map(blockPlainText).join('\n'))
}

function zoneRange({ document }: EditingState, { blockIds, textRange, start, end }: ExportedZone) {
  // Gives 0 for a block that is not a paragraph.
  const lengthOf = (id: string) => inlineLength(findParagraph(document, id)?.children ?? [])
  if (textRange) {
    const { blockId, start: from, end: to } = textRange
    // The range must be whole numbers, not empty, and within the zone's only block. In "Two", 1 to
    // 3 gives "wo", while 3 to 3 or 1 to 4 is refused.
    const isSound =
      blockIds.length === 1 &&
      blockIds[0] === blockId &&
      findParagraph(document, blockId) !== undefined &&
      Number.isInteger(from) &&
      Number.isInteger(to) &&
      from >= 0 &&
      from < to &&
      to <= lengthOf(blockId)
    if (!isSound) throw invalid('Invalid zone text range.')
    return { anchor: { blockId, offset: from }, focus: { blockId, offset: to } }
  }
  // No offsets at all: undefined tells `exportZone` to take whole blocks.
  if (start === undefined && end === undefined) return undefined
  // Relies on `exportZone` having refused an empty `blockIds`.
  const [first, last] = [blockIds[0]!, blockIds.at(-1)!]
  // A missing offset means the outer edge: `start` 1 over "Two" and "Three" runs from offset 1 to
  // offset 5 of the last block.
  return { anchor: { blockId: first, offset: start ?? 0 }, focus: { blockId: last, offset: end ?? lengthOf(last) } }
}
