/*
 * Numbers the list items in headers, footers and notes by lending each line to `labelList`, which
 * takes only blocks. `labelLine` wraps a line as a paragraph for the moment and carries the label
 * and any changed drawings back. A counter remembers what it has given, so lines must pass through
 * it once and in reading order; the functions further down decide which lines share a counter.
 */
import {
  type HeaderFooter,
  type HeaderFooterMarkup,
  type HeaderFooterRun,
  type InlineNode,
  mapShared,
  type ParagraphBlock,
  type RichTextParagraph,
  type TableBlock,
  type WordDocument,
  type WordNote,
  type WordSection,
} from '@/word/model'
import { labelList, ListCounter, type ListSheet } from './labels'

/*
 * Labels of lists beside the body. Each header and footer counts by itself; the notes of a kind are one text, whose lists go
 * on from note to note. What doesn't change keeps its identity.
 */

type Line = HeaderFooterMarkup | RichTextParagraph
type Run = Line['runs'][number]

function labelLine<Some extends Line>(line: Some, counter: ListCounter): Some {
  const { table, textFormat, markup } = line as HeaderFooterMarkup
  // A table is a block already and goes in as it is; its cells count on with the same counter as
  // the lines round it.
  if (table) {
    const [labelled] = labelList([table], counter)
    return labelled === table ? line : { ...line, table: labelled as TableBlock }
  }
  // Only objects matter as children, since their text boxes may hold lists of their own; plain
  // text doesn't affect the count.
  const objectsOf = (runs: readonly Run[]) => runs.flatMap((run) => (run.type === 'object' ? [run.node] : []))
  const { runs, format = {}, numbering: before, ...properties } = line
  const objects = objectsOf(markup ?? runs)
  const paragraph: ParagraphBlock = {
    ...properties,
    id: '',
    type: 'paragraph',
    format,
    children: objects,
    ...(before && { numbering: before }),
    ...(textFormat && { __paragraphMarkFormat: textFormat }),
  }
  const labelled = labelList([paragraph], counter)[0] as ParagraphBlock
  // The old label went in with the paragraph, so the same object coming back means that label and
  // drawings are still right.
  if (labelled === paragraph) return line
  const { numbering, children } = labelled
  // Labelling keeps the number and order of children, so old and new nodes pair up by index. Runs
  // and markup then find their new node by the identity of the old one.
  const nodes = new Map<InlineNode, InlineNode>(objects.map((node, index) => [node, children[index]!]))
  const withNodes = (some: readonly Run[]) =>
    mapShared(some, (run) => {
      const node = run.type === 'object' ? nodes.get(run.node) : undefined
      return node && run.type === 'object' && node !== run.node ? ({ ...run, node } as Run) : run
    })
  // Without taking the old label out first, a line that has left its list would keep its number.
  const { numbering: _, ...rest } = line
  return {
    ...(rest as Some),
    runs: withNodes(runs),
    ...(markup && { markup: withNodes(markup) as readonly HeaderFooterRun[] }),
    ...(numbering && { numbering }),
  }
}

const labelLines = <Some extends Line>(lines: readonly Some[], counter: ListCounter): readonly Some[] =>
  mapShared(lines, (line) => labelLine(line, counter))

const CONTENTS = ['content', 'firstPageContent', 'evenPageContent'] as const

type HeaderLines = readonly HeaderFooterMarkup[]

function labelHeader(record: HeaderFooter, labelled: (lines: HeaderLines) => HeaderLines): HeaderFooter {
  let next = record
  for (const key of CONTENTS) {
    const lines = record[key]
    const counted = lines && labelled(lines)
    if (counted !== lines) next = { ...next, [key]: counted }
  }
  return next
}

function labelSections(sections: readonly WordSection[], lists: ListSheet): readonly WordSection[] {
  // Several sections may have the same header of the file.
  const known = new Map<HeaderLines, HeaderLines>()
  const labelled = (lines: HeaderLines) => {
    // The identity of the array is the key: sections that share it get one result, counted once,
    // and each other array starts with a fresh counter.
    const counted = known.get(lines) ?? labelLines(lines, new ListCounter(lists))
    known.set(lines, counted)
    return counted
  }
  return mapShared(sections, (section) => {
    const [header, footer] = [section.header, section.footer].map((one) => one && labelHeader(one, labelled))
    if (header === section.header && footer === section.footer) return section
    return { ...section, ...(header && { header }), ...(footer && { footer }) }
  })
}

const labelNotes = (notes: readonly WordNote[], counter: ListCounter): readonly WordNote[] =>
  mapShared(notes, (note) => {
    // The counter outlives the note: if one ends at 2, the next item of that list in a later note
    // gets 3.
    const body = note.body && labelLines(note.body, counter)
    return body === note.body ? note : { ...note, body: body! }
  })

export type SideTexts = Pick<WordDocument, 'sections' | 'footnotes' | 'endnotes'>

export const labelSideTexts = ({ sections, footnotes, endnotes }: SideTexts, lists: ListSheet): SideTexts => ({
  sections: labelSections(sections, lists),
  footnotes: labelNotes(footnotes, new ListCounter(lists)),
  endnotes: labelNotes(endnotes, new ListCounter(lists)),
})
