import {
  areSwitches,
  commandRow,
  type DocxCommand,
  headerFooterZoneId,
  orderSelection,
  paragraphsOf,
  stableModelJson,
  type TextRange,
  walkBlocks,
  walkNodes,
  type WordBlock,
  type WordDocument,
  WordEditorError,
  type WordPosition,
  type WordSection,
} from '@/word/model'
import type { WordTransaction } from '../model'

/** What a change touches, in the measure in which participants share out a document. */
export interface TransactionImpact {
  /** It needs the whole document. */
  readonly exclusive: boolean
  /**
   * Blocks of the body, in order; `headerFooterZoneId` at the end stands for all headers and footers. What changes no
   * text has a name of its own here, so that it never waits for whoever writes.
   */
  readonly blockIds: readonly string[]
  readonly createdBlockIds: readonly string[]
}

const DECISIONS: ReadonlySet<string> = new Set(['revision.accept', 'revision.reject'])

/** Ids of records that belong to the document as a whole, as the kernel names them. */
const DOCUMENT_WIDE = /^(?:style|table-style|numbering|property|citation):/

/** Whether a block of the body is one of these, or holds one: a row, a cell or a block in it. */
export function touchesBlock(block: WordBlock, ids: ReadonlySet<string>): boolean {
  let touches = false
  walkBlocks([block], (inner) => {
    touches ||= ids.has(inner.id) || (inner.type === 'sectionBreak' && ids.has(inner.section.id))
    if (touches || inner.type !== 'table') return
    touches = inner.rows.some((row) => ids.has(row.id) || row.cells.some((cell) => ids.has(cell.id)))
  })
  return touches
}

const ANSWERS: ReadonlySet<string> = new Set(['comment.reply', 'comment.edit', 'comment.resolve'])

/** Names what changes no text. Each letter tells by itself whether it is tracked, and answers stand beside one another. */
function placeBesideText({ id, intents }: WordTransaction): string | undefined {
  const commands = intents.map(({ command }) => command).filter(({ type }) => type !== 'selection.set')
  if (commands.length === 0) return undefined
  if (areSwitches(commands)) return 'tracking'
  return commands.every(({ type }) => ANSWERS.has(type)) ? `comments:${id}` : undefined
}

/** Sections that keep their pages as they are: only what headers and footers say in them has changed. */
function sectionsWithOtherHeaders({ sections }: WordDocument, after: WordDocument): readonly string[] {
  if (after.sections === sections) return []
  const pagesOf = (section: WordSection) => stableModelJson({ ...section, header: undefined, footer: undefined })
  const later = new Map(after.sections.map((section) => [section.id, section]))
  return sections.flatMap((section) => {
    const next = later.get(section.id)
    return next && next !== section && pagesOf(next) === pagesOf(section) ? [section.id] : []
  })
}

/** `after` is the document as the transaction leaves it. */
export function analyzeTransactionImpact(
  document: WordDocument,
  transaction: WordTransaction,
  after: WordDocument,
): TransactionImpact {
  const beside = placeBesideText(transaction)
  if (beside !== undefined) return { exclusive: false, blockIds: [beside], createdBlockIds: [] }
  const { intents, affectedNodeIds, replicatedIntents } = transaction
  const createdBlockIds = [
    ...new Set([
      ...intents.flatMap((intent) => intent.createdBlockIds ?? []),
      ...blocksBroughtBack(document, transaction),
    ]),
  ]
  const created = new Set(createdBlockIds)
  const affected = new Set(affectedNodeIds.filter((id) => !created.has(id)))
  if (staysInHeadersAndFooters(document, transaction, affected)) {
    return { exclusive: false, blockIds: [headerFooterZoneId], createdBlockIds }
  }

  const whole = new Set([document.id, ...document.sections.map((section) => section.id)])
  const touched = new Set(affected)
  const addRange = (range: TextRange) => {
    for (const id of paragraphsIn(document, range)) touched.add(id)
  }
  let touchesHeaders = false
  let replacesBody = false
  for (const id of sectionsWithOtherHeaders(document, after)) if (touched.delete(id)) touchesHeaders = true
  for (const { id, range, replies = [], headerFooter } of document.comments) {
    if (!affected.has(id) && !replies.some((reply) => affected.has(reply.id))) continue
    if (headerFooter) touchesHeaders = true
    else if (range) addRange(range)
  }
  for (const { id, section, note, headerFooter, table, blockId } of document.revisions) {
    if (!affected.has(id)) continue
    if (section || note || headerFooter) whole.add(id)
    else if (table) touched.add(table.tableId)
    else if (blockId !== undefined) touched.add(blockId)
  }
  for (const { id, blockIds: held = [] } of document.contentControls) {
    if (affected.has(id)) for (const blockId of held) touched.add(blockId)
  }
  const written = replicatedIntents ?? intents
  for (const { command, createdBlockIds: made } of written) {
    const id = placeOf(command)
    // What is put around blocks isn't there before.
    const { blockIds: named } = command as { readonly blockIds?: readonly string[] }
    for (const blockId of named ?? []) touched.add(blockId)
    if (command.type === 'document.blocks.copy') {
      touched.add(command.afterBlockId ?? document.id)
      if (written.length > 1) touched.add(document.id)
      const last = document.blocks.find((block) => block.id === command.blockIds.at(-1))
      const place = document.blocks.findIndex((block) => block.id === command.afterBlockId)
      const following = last?.type === 'table' && place >= 0 ? document.blocks[place + 1] : undefined
      if (following) touched.add(following.id)
    } else if (command.type === 'paragraph.insert') {
      touched.add(id ?? document.blocks.at(-1)?.id ?? document.id)
    } else if (id !== undefined && made?.length) touched.add(id)
    if (command.type === 'comment.add') addRange(command.range)
    if (command.type === 'document.restore') {
      const { expectedBodyIds, collections } = command.plan
      replacesBody ||= expectedBodyIds !== undefined
      for (const { value } of collections?.comments?.insert ?? []) if (value.range) addRange(value.range)
    }
  }
  const notes = new Set(
    [...document.footnotes, ...document.endnotes].map(({ id }) => id).filter((id) => affected.has(id)),
  )
  // A note goes with the paragraph that refers to it.
  for (const { id, children } of notes.size > 0 ? paragraphsOf(document) : []) {
    walkNodes(children, (node) => {
      const noteId =
        node.type === 'footnoteReference' ? node.footnoteId : node.type === 'endnoteReference' ? node.endnoteId : ''
      if (notes.delete(noteId)) touched.add(id)
    })
  }
  for (const id of notes) whole.add(id)
  shareRecords(document, touched)
  const found = document.blocks.filter((block) => touchesBlock(block, touched)).map((block) => block.id)
  const blockIds = touchesHeaders ? [...found, headerFooterZoneId] : found
  const exclusive =
    replacesBody ||
    Array.from(touched).some((id) => whole.has(id) || DOCUMENT_WIDE.test(id)) ||
    // Whatever lies in no block belongs to the document.
    (touched.size + affected.size > 0 && blockIds.length + createdBlockIds.length === 0)
  return { exclusive, blockIds, createdBlockIds }
}

/** Leaves out records that nobody else can be using: new ones, and lists, which belong to the paragraphs that they count. */
function shareRecords(document: WordDocument, touched: Set<string>): void {
  const { styles, tableStyles, numberingDefinitions } = document
  const known: Readonly<Record<string, readonly { readonly id: string }[] | undefined>> = {
    style: styles,
    'table-style': tableStyles,
    numbering: numberingDefinitions,
  }
  for (const id of touched) {
    const [, kind = '', name] = /^([a-z-]+):(.*)$/.exec(id) ?? []
    const records = known[kind]
    if (!records) continue
    const isNew = !records.some((record) => record.id === name)
    // Through a style, a list may count any paragraph.
    const isOfParagraphs = kind === 'numbering' && !styles.some(({ listId }) => listId === name)
    if (isNew || isOfParagraphs) touched.delete(id)
    if (isNew || !isOfParagraphs) continue
    for (const paragraph of paragraphsOf(document)) if (paragraph.listId === name) touched.add(paragraph.id)
  }
}

/** Blocks that a step back or forward puts in again. Later changes in them have to wait for it. */
function blocksBroughtBack({ blocks }: WordDocument, { replicatedIntents = [] }: WordTransaction): readonly string[] {
  const inserted = replicatedIntents.flatMap(({ command }) =>
    command.type === 'document.restore' ? command.plan.insert.map(({ block }) => block.id) : [],
  )
  if (inserted.length === 0) return inserted
  const present = new Set(blocks.map(({ id }) => id))
  return inserted.filter((id) => !present.has(id))
}

/** The block beside which, or in which, a command works. */
function placeOf(command: DocxCommand): string | undefined {
  const { before, after, afterBlockId, at } = command as {
    before?: unknown
    after?: unknown
    afterBlockId?: unknown
    at?: WordPosition
  }
  return [before, after, afterBlockId, at?.blockId].find((id): id is string => typeof id === 'string')
}

function paragraphsIn(document: WordDocument, range: TextRange): readonly string[] {
  try {
    const { paragraphs, startIndex, endIndex } = orderSelection(document, range)
    return paragraphs.slice(startIndex, endIndex + 1).map((paragraph) => paragraph.id)
  } catch (error) {
    if (!(error instanceof WordEditorError)) throw error
    return [range.anchor.blockId, range.focus.blockId]
  }
}

function staysInHeadersAndFooters(
  document: WordDocument,
  { intents }: WordTransaction,
  affected: ReadonlySet<string>,
): boolean {
  const inHeaders = new Set(document.revisions.filter((one) => one.headerFooter).map((one) => one.id))
  let counts = 0
  for (const { command } of intents) {
    const row = commandRow(command)
    if (row.scope === 'session') continue
    const { revisionIds } = command as { readonly revisionIds?: readonly string[] }
    const decides = DECISIONS.has(command.type) && revisionIds?.length && revisionIds.every((id) => inHeaders.has(id))
    if (!decides && !row.inHeaderFooter) return false
    counts++
  }
  if (counts === 0) return false
  const sections = new Set(document.sections.map((section) => section.id))
  const rest = new Set([...affected].filter((id) => !sections.has(id) && !inHeaders.has(id)))
  const { revisions, footnotes, endnotes, comments } = document
  const others = [
    document,
    ...revisions,
    ...footnotes,
    ...endnotes,
    ...comments.flatMap((thread) => [thread, ...(thread.replies ?? [])]),
  ]
  return (
    ![...rest].some((id) => DOCUMENT_WIDE.test(id)) &&
    !others.some(({ id }) => rest.has(id)) &&
    !(rest.size > 0 && document.blocks.some((block) => touchesBlock(block, rest)))
  )
}
