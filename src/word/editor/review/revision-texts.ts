/*
 * Turns tracked changes into words for people: what each one says, its label in a list, and the
 * stretch of its paragraph that it covers. describeRevisions walks the body, notes, headers and
 * footers and gathers by revision id the live text, the text deleted since, and the names of
 * objects; it chooses between them at the very end, when everything has been read. revisionSummary
 * takes that finished map and falls back to paragraph ends or page setup where a change has no
 * text. revisionSpans and revisionTextRange work apart from this, on offsets in one paragraph.
 */
import type { TextKey } from '@/ui/base'
import { describeFormatChange, describeParagraphFormatChange, type Translate } from '@/word/render'
import { describeSetup } from '../sections/page-presets'
import {
  changesOfMark,
  childrenOf,
  drawingWords,
  headerFooterVariant,
  inlineNodeLength,
  inlineText,
  isDeletion,
  type InlineNode,
  type ParagraphBlock,
  type ParagraphChanges,
  paragraphsOf,
  type PlainRun,
  type RichTextParagraph,
  type TableCell,
  type TablePart,
  type TextFormat,
  walkNodes,
  withWrittenSymbols,
  type WordBlock,
  type WordDocument,
  type WordRevision,
} from '@/word/model'

/**
 * Once a text is longer than this nothing more is added; pieces aren't cut, so a single one may
 * exceed it.
 */
const LONGEST = 300
/** Between the texts of cells and paragraphs. */
const SEPARATOR = ' | '

/** Around what an object says, until the whole text is known. */
const OBJECT = '\uFFFC'

/**
 * With M for the marker, 'MA harbourMGeneral' becomes 'A harbour | General': markers at the ends
 * go, and one in between takes the blanks and bars around it along.
 */
const withObjectsApart = (text: string) =>
  text.replace(/^\uFFFC+|\uFFFC+$/gu, '').replace(/[\s|]*\uFFFC[\s|\uFFFC]*/gu, SEPARATOR)

/** What an object without words is called. */
function nameOf(node: InlineNode): TextKey | undefined {
  switch (node.type) {
    case 'inlinePicture':
      return node.embeddedObject ? 'docx.insert.fileObject' : 'docx.tabs.picture'
    case 'inlineShape':
      return 'docx.tabs.drawing'
    case 'inlineDrawing': {
      const { advancedObject, elements } = node
      if (advancedObject) return `docx.tabs.${advancedObject.kind}`
      return elements.some(({ kind }) => kind === 'text') ? 'docx.drawing.shape.textBox' : 'docx.tabs.drawing'
    }
    case 'math':
      return 'docx.tabs.equation'
    case 'break':
      return node.breakType === 'page' ? 'docx.insert.pageBreak' : undefined
    default:
      return undefined
  }
}

/** What each tracked change did, by its id: the inserted or deleted text, or how formats changed. */
export function describeRevisions(document: WordDocument, translate: Translate): ReadonlyMap<string, string> {
  const texts = new Map<string, string>()
  /** Where a change was met last: what stands elsewhere is set apart from it. */
  const lastPlaces = new Map<string, unknown>()
  const add = (id: string, text: string, place: unknown) => {
    const before = texts.get(id)
    if (before !== undefined && before.length > LONGEST) return
    // A separator is needed where both sides have text and the place is another: pieces in one
    // paragraph join to 'gone.', cells give 'One | two'.
    const gap = before && text && lastPlaces.get(id) !== place ? SEPARATOR : ''
    if (text) lastPlaces.set(id, place)
    // An empty text is stored too: the final map is built from these ids, so an id missing here
    // would lose its struck text and names.
    texts.set(id, `${before ?? ''}${gap}${text}`)
  }
  /** What somebody inserted and somebody else deleted since. */
  const struckTexts = new Map<string, string>()
  const addStruck = (id: string, text: string, gap = '') =>
    struckTexts.set(id, [struckTexts.get(id), text].filter(Boolean).join(gap))
  const names = new Map<string, Set<string>>()
  const addName = (id: string, key: TextKey | undefined) => {
    // A set, so several pictures in one change are named once.
    if (key) names.set(id, (names.get(id) ?? new Set()).add(translate(key)))
  }
  const notes = new Map([...document.footnotes, ...document.endnotes].map(({ id, text }) => [id, text]))
  const noteWords = (name: TextKey, id: string) =>
    `${OBJECT}${[translate(name), notes.get(id)].filter(Boolean).join(': ')}${OBJECT}`
  /** Objects say what they say themselves. */
  const wordsOf = (nodes: readonly InlineNode[], withDeleted = false): string =>
    nodes
      .map((node) => {
        if (node.type === 'text') return withWrittenSymbols(node).text
        if (node.type === 'math') return node.textFallback
        if (node.type === 'inlinePicture' || node.type === 'inlineDrawing') {
          const said = node.altText || (node.type === 'inlineDrawing' && drawingWords(node).join(SEPARATOR))
          return said ? `${OBJECT}${said}${OBJECT}` : ''
        }
        if (node.type === 'footnoteReference') return noteWords('docx.references.footnote', node.footnoteId)
        if (node.type === 'endnoteReference') return noteWords('docx.references.endnote', node.endnoteId)
        const children = childrenOf(node)
        if (!children) return inlineText([node], 'text')
        // visit passes the children of a change, so a deletion that is described tells its text
        // while deletions nested in it don't.
        return isDeletion(node) && !withDeleted ? '' : wordsOf(children, withDeleted)
      })
      .join('')
  const addFormat = (id: string, before: string, after: string) => {
    // The first description stays: a format change over many runs is told by its first one.
    if (!texts.has(id)) texts.set(id, before === after ? after : `${before} → ${after}`)
  }
  const describeText = (from: readonly InlineNode[], to: readonly InlineNode[]) =>
    describeFormatChange(from, to, translate, document.styles)
  const addTextFormat = (id: string, ...formats: readonly (TextFormat | undefined)[]) => {
    const [before, after] = formats.map((format = {}): InlineNode[] => [{ id, type: 'text', text: '', format }])
    // Compared in both directions: the way back describes the old looks, the way forward the new
    // ones.
    addFormat(id, describeText(after!, before!), describeText(before!, after!))
  }
  /** What became of a paragraph's own looks and of those of its mark. */
  const addChanges = (paragraph: Described & ParagraphChanges & Pick<ParagraphBlock, '__paragraphMarkFormat'>) => {
    const { propertyRevision: change, markFormatRevision: mark } = paragraph
    if (change) {
      const previous = { format: change.previousFormat ?? {}, styleId: change.previousStyleId }
      const describe = (from: Described, to: Described) =>
        describeParagraphFormatChange(from, to, translate, document.styles)
      addFormat(change.id, describe(paragraph, previous), describe(previous, paragraph))
    }
    if (mark) addTextFormat(mark.id, mark.previousFormat, paragraph.__paragraphMarkFormat)
  }
  /** Rows and cells whose text is being read: what came or went with them is said already. */
  const said: string[] = []
  const visit = (nodes: readonly InlineNode[], place: unknown) => {
    for (const node of nodes) {
      if (node.type === 'revision' && !said.includes(node.revisionId)) {
        const { changeType, revisionId, children, previousChildren = [] } = node
        if (changeType !== 'format') {
          const words = wordsOf(children)
          add(revisionId, words, place)
          // If nothing is left to read, words deleted since are kept for the end to fall back on.
          if (!words) addStruck(revisionId, wordsOf(children, true))
          walkNodes(children, (one) => addName(revisionId, nameOf(one)))
        } else {
          addFormat(revisionId, describeText(children, previousChildren), describeText(previousChildren, children))
        }
      }
      if (node.type === 'inlineDrawing') for (const { textBlocks = [] } of node.elements) visitBlocks(textBlocks)
      const children = childrenOf(node)
      // Runs also for a change that was passed over, as another one may lie in it.
      if (children) visit(children, place)
    }
  }
  const placed = new Set<string>()
  /** Other looks of a table have no text: its cells tell where they are. */
  const addPlace = ({ propertyRevision: change }: TablePart, cells: readonly TableCell[] = []) => {
    for (const cell of cells) {
      // Table, row and cell can carry the same change; the key keeps a cell's text from being
      // added for each of them.
      const key = `${change?.id} ${cell.id}`
      if (!change || placed.has(key) || (struckTexts.get(change.id)?.length ?? 0) > LONGEST) continue
      placed.add(key)
      const words = paragraphsOf(cell).map(({ children }) => wordsOf(children))
      add(change.id, '', cell)
      addStruck(change.id, words.join(' ').trim(), SEPARATOR)
      addName(change.id, 'docx.tabs.table')
    }
  }
  function visitBlocks(blocks: readonly WordBlock[]) {
    for (const block of blocks) {
      if (block.type === 'paragraph') {
        addChanges(block)
        visit(block.children, block)
      } else if (block.type === 'table') {
        // The first row is enough to recognize the table by.
        addPlace(block, block.rows[0]?.cells)
        for (const row of block.rows) {
          const { cells, revision } = row
          addPlace(row, cells)
          for (const cell of cells) {
            addPlace(cell, [cell])
            const changes = [...changesOfMark(revision), ...changesOfMark(cell.revision)]
            for (const { id, type } of changes) {
              // In a nested table, the row around it may have told this change already.
              if (said.includes(id)) continue
              // The text of a deleted row is marked as well.
              const words = (withDeleted: boolean) =>
                paragraphsOf(cell)
                  .map(({ children }) => wordsOf(children, withDeleted))
                  .join(' ')
              // A deleted row counts its deleted text. For an inserted one that text goes to the
              // struck words, used if nothing else is left.
              add(id, words(type === 'delete'), cell)
              addStruck(id, words(true), SEPARATOR)
              addName(id, 'docx.tabs.table')
            }
            // A stack: the ids hold while the cell's blocks are visited, then the same number is
            // taken off again, so the next cell speaks for itself.
            said.push(...changes.map(({ id }) => id))
            visitBlocks(cell.blocks)
            said.length -= changes.length
          }
        }
      }
    }
  }
  const visitLine = ({ format = {}, styleId, changes }: RichTextParagraph, runs: readonly PlainRun[]) => {
    addChanges({ format, styleId, ...changes })
    for (const run of runs) {
      const { revision } = run
      if (revision?.type === 'format') {
        addTextFormat(revision.id, revision.previousFormat, 'format' in run ? run.format : undefined)
      } else if (revision) add(revision.id, 'text' in run ? run.text : 'fieldType' in run ? run.fieldType : '', runs)
    }
  }
  visitBlocks(document.blocks)
  for (const { body = [] } of [...document.footnotes, ...document.endnotes]) {
    for (const line of body) visitLine(line, line.runs)
  }
  for (const record of document.sections.flatMap(({ header, footer }) => [header, footer])) {
    for (const variant of ['default', 'first', 'even']) {
      for (const { markup = [], table, ...line } of headerFooterVariant(record, variant).content ?? []) {
        visitLine({ ...line, runs: [] }, markup)
        if (table) visitBlocks([table])
      }
    }
  }
  const blank = translate('docx.view.nonPrinting.spaces')
  // Chosen in this order: live text, struck text, names of objects, and the blank label if the
  // text was nothing but spaces. A picture without words ends as its name, a single space as the
  // blank label.
  return new Map(
    [...texts].map(([id, text]) => [
      id,
      withObjectsApart(text || (struckTexts.get(id) ?? '')).trim() ||
        [...(names.get(id) ?? [])].join(', ') ||
        (text && blank),
    ]),
  )
}

/** What a list calls a tracked change, and what it did. Text that came or went with paragraph ends says more than they. */
export function revisionSummary(
  document: WordDocument,
  revision: WordRevision,
  texts: ReadonlyMap<string, string>,
  tr: Translate,
): { readonly label: string; readonly text: string } {
  const own = texts.get(revision.id)?.trim()
  // Without these two fields revisionLabelKey can't answer with a split or merge: 'Kitchen.' is
  // labelled as inserted.
  const { paragraphMark: _, structure: __, ...asText } = revision
  return {
    label: tr(revisionLabelKey(own ? asText : revision)),
    text: own || describeStructure(document, revision, tr) || '',
  }
}

/** What became of paragraph ends and of pages, which have no text of their own. */
function describeStructure(
  document: WordDocument,
  { type, paragraphMark, section, structure }: WordRevision,
  tr: Translate,
): string | undefined {
  if (paragraphMark) {
    // Deleting a paragraph's end joins it to the next, so it counts as a merge: two become one.
    const isMerge = structure?.kind === 'paragraphMerge' || type === 'delete'
    const [one, two] = [tr('docx.revisions.oneParagraph'), tr('docx.revisions.twoParagraphs')]
    return isMerge ? `${two} → ${one}` : `${one} → ${two}`
  }
  const changed = document.sections.find(({ id }) => id === section)
  if (!changed?.propertyRevision) return undefined
  const [before, after] = [changed.propertyRevision.previous, changed].map((setup) => describeSetup(setup, tr))
  // Parts are compared by position, so describeSetup has to list the same kinds in the same order
  // for both. If no part differs, the general name is used.
  const parts = after!.flatMap((part, index) => (part === before![index] ? [] : [`${before![index]} → ${part}`]))
  return parts.join(', ') || tr('docx.layout.pageSetup')
}

type Described = Pick<ParagraphBlock, 'format' | 'styleId'>

export interface RevisionSpan {
  readonly start: number
  readonly end: number
}

/**
 * Where a change of text stands in its paragraph, from its first piece to its last. Deleted text has no length, whatever
 * somebody else has written into it.
 */
export function revisionTextRange(paragraph: ParagraphBlock, revisionId: string): RevisionSpan | undefined {
  const spans = revisionSpans(paragraph, revisionId)
  // Empty pieces at the end don't stretch the range. Pieces 5 to 5 and 9 to 9 give 5 to 5; with 2
  // to 4 before 9 to 9 the result is 2 to 4.
  const last = spans.findLast(({ start, end }) => end > start) ?? spans[0]
  return last && { start: spans[0]!.start, end: last.end }
}

/** The pieces of a change of text: what somebody else wrote into it cuts it. */
export function revisionSpans(paragraph: ParagraphBlock, revisionId: string): readonly RevisionSpan[] {
  const spans: RevisionSpan[] = []
  let offset = 0
  const visit = (nodes: readonly InlineNode[]) => {
    for (const node of nodes) {
      const start = offset
      if (node.type === 'revision' && node.revisionId === revisionId) {
        offset += inlineNodeLength(node)
        spans.push({ start, end: offset })
        // The change is measured whole; going into it as well would count its length twice.
        continue
      }
      const children = childrenOf(node)
      // A deletion isn't entered: its children would add their own lengths and shift all that
      // follows.
      if (children && !(node.type === 'revision' && node.changeType === 'delete')) visit(children)
      else offset += inlineNodeLength(node)
    }
  }
  visit(paragraph.children)
  return spans
}

/**
 * The order of the questions matters, since one change can carry several of these fields. A table
 * change with property is about looks, whatever its type; a move comes before the plain insertion
 * or deletion that it also is.
 */
function revisionLabelKey(revision: WordRevision): TextKey {
  const { type, table, section, move, paragraphMark, paragraphFormat, structure } = revision
  if (table?.property) return 'docx.trackChanges.table.formatted'
  if (section) return 'docx.trackChanges.sectionFormatted'
  if (table) {
    const what = type === 'delete' ? 'deleted' : 'inserted'
    // A cell id means cells, none the row: a deletion with one gives
    // docx.trackChanges.table.deletedCells.
    return `docx.trackChanges.table.${what}${table.cellId ? 'Cells' : 'Row'}`
  }
  if (move) return type === 'delete' ? 'docx.trackChanges.movedFrom' : 'docx.trackChanges.movedTo'
  if (paragraphMark) {
    const isMerge = structure?.kind === 'paragraphMerge' || type === 'delete'
    return isMerge ? 'docx.revisions.paragraphMerged' : 'docx.revisions.paragraphSplit'
  }
  if (paragraphFormat) return 'docx.revisions.paragraphFormatting'
  if (type === 'format') return 'docx.revisions.formattingChanged'
  return type === 'insert' ? 'docx.revisions.inserted' : 'docx.revisions.deleted'
}
