/*
 * Keeps the citation library of a document and the fields that draw on it: citations in the text
 * and bibliographies. A citation's field instruction holds its cluster of source ids; the visible
 * text is derived from that cluster, the library, the style and the order of citations in the
 * document. Commands therefore change the instruction or library first and work out texts
 * afterwards. Changing a source or the style leaves existing texts alone until an update command
 * runs. Callers may hand in finished texts, which then take the place of the ones made here.
 */
import { KernelFailure } from '@/kernels/frame'
import {
  type BibliographySegment,
  changedCitationInstruction,
  citationInstruction,
  citationOrder,
  type CitationCluster,
  type CitationSource,
  collectGeneratedLists,
  findCitationStyle,
  formatBibliographyEntry,
  formatCitationCluster,
  type FieldNode,
  type GeneratedList,
  inlinePlainText,
  isManagedBibliography,
  normalizeCitationCluster,
  type ParagraphBlock,
  parseCitationField,
  validateCitationCluster,
  walkInlineNodes,
  type DocxCommand,
} from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { placeList, replaceEntries, styleNamed } from '../edit/generated-list'
import { formatOf } from '../edit/inline-edit'
import { deleteNode, findNode, replaceNode } from '../edit/inline-nodes'
import { changeField } from '../track/objects'
import type { CommandFamily } from './family'

const DEFAULT_STYLE = 'apa'

const styleOf = (edit: DocumentEdit): string => edit.get('citationLibrary')?.styleId ?? DEFAULT_STYLE
const sourcesOf = (edit: DocumentEdit) => (edit.get('citationLibrary')?.sources ?? []) as readonly CitationSource[]

function setSources(edit: DocumentEdit, sources: readonly CitationSource[]): void {
  edit.isTracked = false
  // The order of the spreads matters: the default style gives way to the one already set, other
  // members such as the locale survive, and the new sources replace the old.
  edit.set('citationLibrary', { styleId: DEFAULT_STYLE, ...edit.get('citationLibrary'), sources })
}

/**
 * Checks the form of the cluster first and then that each item names a source in the library, so a
 * command can fail here before it has changed anything.
 */
function clusterOf(edit: DocumentEdit, value: unknown): CitationCluster {
  const cluster = normalizeCitationCluster(value)
  if (!cluster) throw new KernelFailure('InvalidArgument', validateCitationCluster(value)!)
  const known = new Set(sourcesOf(edit).map((source) => source.id))
  const missing = cluster.items.find((item) => !known.has(item.sourceId))
  if (missing) throw new KernelFailure('NotFound', `Citation source ${missing.sourceId} not found.`)
  return cluster
}

/** A citation's text by the document's style. */
function textOf(edit: DocumentEdit, cluster: CitationCluster, order: readonly string[]): string {
  const sources = new Map(sourcesOf(edit).map((source) => [source.id, source]))
  // Numbers count from 1 in the order of citing: with the order B, A, source A is 2. A source that
  // is gone from the library is stood in for by its bare id, so formatting can go on.
  const items = cluster.items.map((item) => ({
    source: sources.get(item.sourceId) ?? { id: item.sourceId },
    number: order.indexOf(item.sourceId) + 1,
    ...(item.locator !== undefined && { pages: item.locator }),
    ...(item.label !== undefined && { label: item.label }),
    ...(item.prefix !== undefined && { prefix: item.prefix }),
    ...(item.suffix !== undefined && { suffix: item.suffix }),
    ...(item.suppressAuthor && { suppressAuthor: true }),
    ...(item.suppressYear && { suppressYear: true }),
    ...(item.suppressTitle && { suppressTitle: true }),
  }))
  return formatCitationCluster(styleOf(edit), items)
}

/**
 * Locked fields are left out and so keep their text in updates. The fields are collected before
 * any is replaced, which keeps edits out of the walk.
 */
function citationFields(edit: DocumentEdit): FieldNode[] {
  const fields: FieldNode[] = []
  walkInlineNodes(edit.blocks.blocks, (node) => {
    if (node.type === 'field' && !node.locked && parseCitationField(node.instruction)) fields.push(node)
  })
  return fields
}

function setText(edit: DocumentEdit, field: FieldNode, text: string): void {
  // An unchanged text causes no edit at all.
  if (inlinePlainText(field.children) === text) return
  // The new text takes the format of the first child that has one, so mixed formatting within a
  // citation becomes uniform.
  const format = field.children.map(formatOf).find((one) => one !== undefined) ?? {}
  replaceNode(edit, findNode(edit, field.id, 'Citation', 'field'), [
    { ...field, children: edit.textNodes(text, format) },
  ])
}

/** Writes all citations anew: with texts that were made elsewhere, or by the document's style. */
function updateCitations(edit: DocumentEdit, rendered: Readonly<Record<string, string>> = {}): void {
  // One order serves all fields, as replacing their texts leaves their clusters and places as they
  // are.
  const order = citationOrder(edit.document)
  for (const field of citationFields(edit)) {
    setText(edit, field, rendered[field.id] ?? textOf(edit, parseCitationField(field.instruction)!, order))
  }
}

/** A new citation gives those behind it other numbers. */
const isNumbered = (edit: DocumentEdit): boolean => findCitationStyle(styleOf(edit))?.numbered ?? false

// Bibliographies

const NOTHING_CITED = 'There are no sources in the current document.'

/** An entry as a citation processor gives it: a text, or stretches of one. */
function segmentsOf(entry: unknown): readonly BibliographySegment[] {
  // Arrays may be nested and are flattened. `{ runs: ['On ', { text: 'A', italic: true }] }` gives
  // a plain stretch and an italic one. An object's own text goes before its runs, and those before
  // its segments; values of other kinds give nothing.
  if (typeof entry === 'string') return [{ text: entry }]
  if (Array.isArray(entry)) return entry.flatMap(segmentsOf)
  if (typeof entry !== 'object' || entry === null) return []
  const { text, italic, runs, segments } = entry as Readonly<Record<string, unknown>>
  if (typeof text === 'string') return [{ text, ...(italic === true && { italic }) }]
  return segmentsOf(runs ?? segments ?? [])
}

/** Lists the cited works only, where the title promises no more. */
const CITED_ONLY = '\\c'

function entriesOf(
  edit: DocumentEdit,
  instruction: string,
  rendered: readonly unknown[] | undefined,
): ParagraphBlock[] {
  // A style id that isn't known falls back to the default, so there is a style to format with.
  const style = findCitationStyle(styleOf(edit)) ?? findCitationStyle(DEFAULT_STYLE)!
  const order = citationOrder(edit.document)
  const place = (source: CitationSource) => order.indexOf(source.id)
  // Without the switch, sources that the text never cites are listed too.
  const sources = sourcesOf(edit).filter((source) => !instruction.includes(CITED_ONLY) || place(source) >= 0)
  // Finished entries are taken in the order given. Otherwise numbered styles list by first citing,
  // with uncited works last: if B is cited before A and C not at all, the list is B, A, C. Two
  // uncited works give Infinity minus Infinity, which is NaN; `|| 0` makes them equal, so they
  // keep the library's order. Other styles sort by the plain text of the formatted entry.
  const entries =
    rendered?.map(segmentsOf) ??
    (style.numbered
      ? sources
          .toSorted((a, b) => (place(a) < 0 ? Infinity : place(a)) - (place(b) < 0 ? Infinity : place(b)) || 0)
          .map((source, index) => [{ text: `[${index + 1}]\t` }, ...formatBibliographyEntry(style.id, source)])
      : sources
          .map((source) => formatBibliographyEntry(style.id, source))
          .toSorted((a, b) => plain(a).localeCompare(plain(b), 'en')))
  const styleId = styleNamed(edit, 'Bibliography', {})
  // First lines start at 0 pt and wrapped ones at 36 pt, which leaves numbers such as "[1]"
  // standing out to the left.
  const hangs = style.hanging || style.numbered
  // An empty list still gets one paragraph, with a message. A newline inside a segment becomes a
  // line break node, so an entry stays one paragraph.
  return (entries.length > 0 ? entries : [[{ text: NOTHING_CITED }]]).map((segments) => ({
    id: edit.ids.paragraph(),
    type: 'paragraph',
    styleId,
    format: hangs ? { leftIndentPt: 36, firstLineIndentPt: -36 } : {},
    children: segments.flatMap(({ text, italic }) =>
      text
        .split('\n')
        .flatMap((line, index) => [
          ...(index > 0 ? [{ id: edit.ids.next('insert'), type: 'break', breakType: 'line' } as const] : []),
          ...edit.textNodes(line, italic ? { italic } : {}),
        ]),
    ),
  }))
}

const plain = (segments: readonly BibliographySegment[]) => segments.map((one) => one.text).join('')

/**
 * Managed bibliographies are left out, so the update command can neither change them nor find them
 * by id.
 */
export function bibliographies(edit: DocumentEdit): GeneratedList[] {
  return collectGeneratedLists(edit.document).filter(
    ({ kind, instruction }) => kind === 'bibliography' && !isManagedBibliography(instruction),
  )
}

export function updateBibliography(edit: DocumentEdit, list: GeneratedList, rendered?: readonly unknown[]): void {
  // The instruction is passed on unchanged, so a list of cited works only stays one.
  replaceEntries(edit, list, list.instruction, entriesOf(edit, list.instruction, rendered))
}

/**
 * Without a new cluster the field keeps its own, which allows changing just the text. A field that
 * holds no citation is refused.
 */
function editCitation(edit: DocumentEdit, command: DocxCommand<'citation.edit'>): void {
  const { fieldId, cluster, renderedText } = command
  const found = findNode(edit, fieldId, 'Citation', 'field')
  const known = cluster === undefined ? parseCitationField(found.node.instruction) : clusterOf(edit, cluster)
  if (!known) throw new KernelFailure('InvalidArgument', `Field ${fieldId} holds no citation.`)
  const { target: _, ...rest } = found.node
  const instruction = changedCitationInstruction(found.node.instruction ?? '', known)
  // The field type is taken from the first word of the new instruction, so the two can't disagree.
  const node: FieldNode = { ...rest, fieldType: instruction.split(' ', 1)[0]!, instruction }
  // Must come before the texts are made, because the order of citations is read from the document.
  replaceNode(edit, found, [node])
  // Other sources in this citation can shift the numbers of the rest. A finished text from the
  // caller is written to this field alone.
  if (isNumbered(edit) && renderedText === undefined) return updateCitations(edit)
  setText(edit, node, renderedText ?? textOf(edit, known, citationOrder(edit.document)))
}

export const citationCommands = {
  'citation.source.upsert'(edit, { source }) {
    const { id } = source
    if (typeof id !== 'string' || id === '')
      throw new KernelFailure('InvalidArgument', 'A citation source needs an id.')
    const sources = sourcesOf(edit)
    const index = sources.findIndex((one) => one.id === id)
    const next = source as CitationSource
    // A changed source keeps its place in the library, which decides the order of uncited works in
    // numbered bibliographies.
    setSources(edit, index < 0 ? [...sources, next] : sources.with(index, next))
    edit.affected.add(`citation:${id}`)
  },
  'citation.source.delete'(edit, { sourceId }) {
    const sources = sourcesOf(edit)
    if (!sources.some((one) => one.id === sourceId)) {
      throw new KernelFailure('NotFound', `Citation source ${sourceId} not found.`)
    }
    // Deleting a cited source would leave its citations with nothing but an id to show.
    if (citationOrder(edit.document).includes(sourceId)) {
      throw new KernelFailure('InvalidArgument', 'A source that the text cites cannot be deleted.')
    }
    setSources(
      edit,
      sources.filter((one) => one.id !== sourceId),
    )
    edit.affected.add(`citation:${sourceId}`)
  },
  'citation.style.set'(edit, { styleId, locale }) {
    edit.isTracked = false
    // The locale is taken out so that it can be decided on its own: a new one wins, else the old
    // one stays, and with neither the member is left out.
    const { locale: old, ...library } = edit.get('citationLibrary') ?? { sources: [] }
    const language = locale ?? old
    edit.set('citationLibrary', { ...library, styleId, ...(language !== undefined && { locale: language }) })
    edit.affected.add(edit.document.id)
  },

  'citation.insert'(edit, { at, cluster, renderedText }) {
    // Checked before the insertion, so an unknown source leaves the text untouched.
    const known = clusterOf(edit, cluster)
    // The ellipsis holds the place until the field is in the document, since its number depends on
    // where it stands among the other citations.
    const field: FieldNode = {
      id: edit.ids.next('insert'),
      type: 'field',
      fieldType: 'ADDIN',
      instruction: citationInstruction(known),
      syntax: 'complex',
      children: edit.textNodes(renderedText ?? '…', edit.typingFormat(edit.paragraph(at.blockId), at.offset)),
    }
    edit.insertInlines(at, [field])
    // A finished text ends the work here: no other citation is renumbered and the selection isn't
    // set.
    if (renderedText !== undefined) return
    const order = citationOrder(edit.document)
    if (isNumbered(edit)) updateCitations(edit)
    else setText(edit, findNode(edit, field.id, 'Citation', 'field').node, textOf(edit, known, order))
    // Looked up again because writing the text replaced the node; the old one would still have the
    // length of the ellipsis. The selection goes to the end of the citation.
    const { paragraph, offset, node } = findNode(edit, field.id, 'Citation', 'field')
    edit.select(paragraph.id, offset + inlinePlainText(node.children).length)
  },
  'citation.edit': (edit, command) => changeField(edit, command.fieldId, () => editCitation(edit, command)),
  'citation.delete'(edit, { fieldId }) {
    deleteNode(edit, findNode(edit, fieldId, 'Citation', 'field'))
    // While changes are tracked, the remaining citations keep their numbers.
    if (isNumbered(edit) && !edit.isTracked) updateCitations(edit)
  },
  'citation.updateAll'(edit, { renderedTextByFieldId }) {
    edit.isTracked = false
    updateCitations(edit, renderedTextByFieldId)
  },

  'bibliography.insert'(edit, { at, gallery, title, renderedEntries }) {
    edit.isTracked = false
    // Only the "worksCited" gallery gets the switch that limits the list to cited works; other
    // bibliographies list the whole library.
    const instruction = `ADDIN PEMLO_CSL_BIBLIOGRAPHY${gallery === 'worksCited' ? ` ${CITED_ONLY}` : ''}`
    const entries = entriesOf(edit, instruction, renderedEntries)
    // Found by name in any case; if the document has no such style, the title is placed without a
    // style id.
    const headings = edit.get('styles').find((style) => style.name.toLowerCase() === 'heading 1')
    placeList(edit, at.blockId, title, entries, { kind: 'bibliography', instruction }, headings?.id)
  },
  'bibliography.update'(edit, { fieldId, renderedEntries }) {
    edit.isTracked = false
    const lists = bibliographies(edit)
    // Lets a caller name a bibliography by any node inside its paragraphs, not just by the list's
    // own id.
    const holds = ({ blockIds }: GeneratedList) => {
      let isFound = false
      walkInlineNodes(
        blockIds.map((id) => edit.paragraph(id)),
        (node) => (isFound ||= node.id === fieldId),
      )
      return isFound
    }
    // Without an id all lists are updated, and having none is no error. An id that matches nothing
    // is one.
    const chosen = fieldId === undefined ? lists : lists.filter((list) => list.id === fieldId || holds(list))
    if (fieldId !== undefined && chosen.length === 0) {
      throw new KernelFailure('NotFound', `Bibliography ${fieldId} not found.`)
    }
    for (const list of chosen) updateBibliography(edit, list, renderedEntries)
  },
} satisfies CommandFamily
