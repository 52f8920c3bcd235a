import { type LayoutPage, noteParagraphs, textFitAfter } from '@/word/layout'
import {
  blockPlainText,
  childrenOf,
  type DocxCommand,
  type DrawingNode,
  type HeaderFooterMarkup,
  type HeaderFooterRun,
  type InlineNode,
  inlineLength,
  inlineOffsetOf,
  isDeletion,
  paragraphsOf,
  type WordBlock,
  type WordDocument,
  type WordDrawingElement,
  type WordNote,
  type WordPosition,
} from '@/word/model'
import { emptyDraft, pageOptions, regionContentOf, type RegionKey, shownRegion } from './header-footer-draft'
import { noteBody, noteDocument } from './note-content'
import { regionContent, regionDocument } from './region-content'
import { textBoxBlocks, textBoxDocument } from './text-box-content'

type FieldRun = Extract<HeaderFooterRun, { type: 'field' }>

/** A text that stands beside another one: in a shape, a note, a header or a footer. */
export interface TextBeside {
  /** Where it belongs to that text. Headers and footers belong to pages. */
  readonly at?: WordPosition
  readonly region?: RegionKey
  /** The format has no mark for what changes in a shape's text as a whole, only for its letters. */
  readonly isBox?: true
  /** It by itself. Its blocks keep their names as long as nothing else becomes of it. */
  readonly document: WordDocument
  /** Gives the document around it what this one has become by other words. */
  handOver(edited: WordDocument): readonly DocxCommand[]
  /** The same place where pages draw it. `page` tells which one, and what its fields say. */
  drawnAt(place: WordPosition, page?: DrawnPage): WordPosition
}

export interface DrawnPage {
  readonly index: number
  fieldText(run: FieldRun): string
}

// No page fits: only lines ask for the width.
const WIDTH = 600

const documents = new WeakMap<object, { readonly facts: readonly unknown[]; readonly document: WordDocument }>()

/** The same document as long as its record and what belongs to all texts do. */
function kept(record: object, { contentControls, revisions, styles }: WordDocument, make: () => WordDocument) {
  const facts = [contentControls, revisions, styles]
  const known = documents.get(record)
  if (known?.facts.every((fact, index) => fact === facts[index])) return known.document
  const document = make()
  documents.set(record, { facts, document })
  return document
}

function noteText(owner: WordDocument, kind: 'footnote' | 'endnote', note: WordNote, at: WordPosition): TextBeside {
  const document = kept(note, owner, () => noteDocument(note, kind, owner, WIDTH, `${kind}-${note.id}`))
  return {
    at,
    document,
    handOver(edited) {
      const body = noteBody(edited)
      return [
        kind === 'footnote'
          ? { type: 'footnote.edit', footnoteId: note.id, body }
          : { type: 'endnote.edit', endnoteId: note.id, body },
      ]
    },
    drawnAt({ blockId, offset }) {
      const index = paragraphsOf(document).findIndex(({ id }) => id === blockId)
      const [own, drawn] = [paragraphsOf(document)[index]!, noteParagraphs(note, kind)[index]!]
      // The note's mark stands before its text.
      return { blockId: drawn.id, offset: offset + inlineLength(drawn.children) - inlineLength(own.children) }
    },
  }
}

function boxText(
  owner: WordDocument,
  { id: drawingId }: DrawingNode,
  element: WordDrawingElement,
  at: WordPosition,
): TextBeside {
  return {
    at,
    isBox: true,
    document: kept(element, owner, () => textBoxDocument(element, owner, WIDTH)),
    handOver: ({ blocks }) => [
      {
        type: 'drawing.element.update',
        drawingId,
        elementId: element.id,
        changes: textBoxChanges(owner, element, textBoxBlocks(blocks, owner)),
      },
    ],
    drawnAt: (place) => place,
  }
}

/** Another text for a shape, which may grow with it. */
export function textBoxChanges(
  owner: WordDocument,
  before: WordDrawingElement | undefined,
  textBlocks: readonly WordBlock[],
) {
  const text = { textBlocks, text: textBlocks.map(blockPlainText).join('\n') }
  const textFit = before && textFitAfter(owner, before, { ...before, ...text })
  return { ...text, ...(textFit !== before?.textFit && { textFit: textFit ?? null }) }
}

/** Stands for what a field says, which isn't text of the header. */
const FIELD = '\uFFFC'
const isField = (run: HeaderFooterRun): run is FieldRun => run.type === 'field'
const withFields = (line: HeaderFooterMarkup, change: (run: FieldRun) => HeaderFooterRun): HeaderFooterMarkup => ({
  ...line,
  runs: line.runs.map((run) => (isField(run) ? change(run) : run)),
})

function runningText(owner: WordDocument, region: RegionKey): TextBeside {
  const lines = regionContentOf(owner.sections, emptyDraft, region)
  const { sectionId, kind, variant } = region
  const partPath = lines.find((line) => line.partPath)?.partPath
  // Several sections may have the same one of the file: then its places have the same names.
  const name = partPath ?? `${sectionId}-${kind}-${variant}`
  const document = kept(lines, owner, () => {
    const written = lines.map((line) => withFields(line, (run) => ({ ...run, cachedText: FIELD })))
    return regionDocument(written, owner, WIDTH, () => FIELD, name)
  })
  return {
    region,
    document,
    handOver(edited) {
      const written = regionContent(edited, partPath)
      const content = lines.map((before, index) => {
        if (edited.blocks[index] === document.blocks[index]) return before
        const fields = before.runs.filter(isField)
        return withFields(written[index]!, (run) => fields.shift() ?? run)
      })
      return [{ type: 'headerFooter.set', ...region, content }]
    },
    drawnAt(place, page) {
      const index = document.blocks.findIndex(({ id }) => id === place.blockId)
      const line = lines[index]
      if (!page || !line || line.table) return place
      let [at, offset] = [0, place.offset]
      for (const run of line.runs) {
        if (at >= place.offset) break
        if (isField(run)) offset += page.fieldText(run).length - FIELD.length
        at += 'text' in run ? run.text.length : run.type === 'object' ? inlineLength([run.node]) : 1
      }
      return { blockId: `page-${page.index}-${kind}-${index}`, offset }
    },
  }
}

type Anchored = { readonly node: InlineNode; readonly at: WordPosition }
const anchors = new WeakMap<WordBlock, readonly Anchored[]>()

/** The notes' marks and the drawings of a block, and of the cells in it. */
function anchorsIn(block: WordBlock): readonly Anchored[] {
  const known = anchors.get(block)
  if (known) return known
  const found: Anchored[] = []
  for (const { id: blockId, children } of paragraphsOf({ blocks: [block] })) {
    const visit = (nodes: readonly InlineNode[]) => {
      for (const node of nodes) {
        if (isDeletion(node)) continue
        if (['footnoteReference', 'endnoteReference', 'inlineDrawing'].includes(node.type)) {
          found.push({ node, at: { blockId, offset: inlineOffsetOf(children, node.id) ?? 0 } })
        }
        visit(childrenOf(node) ?? [])
      }
    }
    visit(children)
  }
  anchors.set(block, found)
  return found
}

/** The texts of shapes and notes, in the order of the text that they belong to. */
export function anchoredTexts(owner: WordDocument): readonly TextBeside[] {
  const notes = {
    footnote: new Map(owner.footnotes.map((note) => [note.id, note])),
    endnote: new Map(owner.endnotes.map((note) => [note.id, note])),
  }
  return owner.blocks.flatMap(anchorsIn).flatMap(({ node, at }): TextBeside[] => {
    // What charts and diagrams say isn't written in their drawing.
    if (node.type === 'inlineDrawing') {
      const elements = node.advancedObject ? [] : node.elements.filter((one) => one.textBlocks?.length || one.text)
      return elements.map((element) => boxText(owner, node, element, at))
    }
    const [kind, id] =
      node.type === 'footnoteReference'
        ? (['footnote', node.footnoteId] as const)
        : (['endnote', node.type === 'endnoteReference' ? node.endnoteId : ''] as const)
    const note = notes[kind].get(id)
    // It is read at its first mark.
    notes[kind].delete(id)
    return note ? [noteText(owner, kind, note, at)] : []
  })
}

/** The texts of headers and footers that pages may have. */
export function runningTexts(owner: WordDocument): readonly TextBeside[] {
  const { sections } = owner
  const regions = new Map<string, RegionKey>()
  for (const { id: sectionId } of sections) {
    const { differentFirstPage, differentOddEven } = pageOptions(sections, emptyDraft, sectionId)
    const variants = [...(differentFirstPage ? ['first' as const] : []), 'default' as const]
    for (const variant of differentOddEven ? [...variants, 'even' as const] : variants) {
      for (const kind of ['header', 'footer'] as const) {
        const key = shownRegion(sections, emptyDraft, { sectionId, kind, variant })
        regions.set(`${key.sectionId} ${kind} ${variant}`, key)
      }
    }
  }
  return [...regions.values()].map((region) => runningText(owner, region))
}

/** Whether a page has this header or footer. */
export function isShownOn(
  sections: WordDocument['sections'],
  { sectionId, kind, variant }: RegionKey,
  { section, headerFooterVariants }: Pick<LayoutPage, 'section' | 'headerFooterVariants'>,
): boolean {
  if (headerFooterVariants[kind] !== variant) return false
  return shownRegion(sections, emptyDraft, { sectionId: section.id, kind, variant }).sectionId === sectionId
}
