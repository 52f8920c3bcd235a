import type { WordBlock } from '../records/block'
import type { WordDocument } from '../records/document'
import { childrenOf, type InlineNode } from '../records/inline'
import type { NoteSettings, WordSection } from '../records/section'
import { revisionChildrenForView } from '../review/review-view'
import { formatListNumber } from '@/text/numerals'

export type NoteKind = 'footnote' | 'endnote'

const DEFAULTS: Readonly<Record<NoteKind, Required<NoteSettings>>> = {
  footnote: { position: 'pageBottom', numberingFormat: 'decimal', numberingStart: 1, numberingRestart: 'continuous' },
  endnote: { position: 'docEnd', numberingFormat: 'lowerRoman', numberingStart: 1, numberingRestart: 'continuous' },
}

const defined = (settings: NoteSettings | undefined): NoteSettings =>
  Object.fromEntries(Object.entries(settings ?? {}).filter(([, value]) => value !== undefined))

type WithSettings = Pick<WordDocument, 'settings'>

/** Where the notes of a section stand and how they are numbered. */
export function noteSettings(
  { settings }: WithSettings,
  section: WordSection | undefined,
  kind: NoteKind,
): Required<NoteSettings> {
  const key = `${kind}Settings` as const
  return { ...DEFAULTS[kind], ...defined(settings?.[key]), ...defined(section?.[key]) }
}

export function formatNoteNumber(value: number, format: string): string {
  if (!Number.isFinite(value)) return String(value)
  return formatListNumber(Math.max(1, Math.trunc(value)), format)
}

type Reference = Extract<InlineNode, { type: 'footnoteReference' | 'endnoteReference' }>

/** Visits the references to notes in reading order: all, or those that a view of the tracked changes shows. */
export function visitNoteReferences(
  block: WordBlock,
  visit: (reference: Reference) => void,
  view: string = 'markup',
): void {
  const walk = (nodes: readonly InlineNode[]) => {
    for (const node of nodes) {
      if (node.type === 'footnoteReference' || node.type === 'endnoteReference') visit(node)
      else walk(node.type === 'revision' ? revisionChildrenForView(node, view) : (childrenOf(node) ?? []))
    }
  }
  if (block.type === 'paragraph') walk(block.children)
  if (block.type !== 'table') return
  for (const { cells } of block.rows)
    for (const cell of cells) for (const one of cell.blocks) visitNoteReferences(one, visit, view)
}

const references = new WeakMap<WordBlock, readonly Reference[]>()

/** The references in a block. Blocks never change, so this is looked up once for each. */
export function noteReferencesOf(block: WordBlock): readonly Reference[] {
  let found = references.get(block)
  if (!found) {
    const list: Reference[] = []
    visitNoteReferences(block, (reference) => list.push(reference))
    references.set(block, (found = list.length > 0 ? list : NO_REFERENCES))
  }
  return found
}
const NO_REFERENCES: readonly Reference[] = []

/** The references in a block that a view of the tracked changes shows. */
export function seenNoteReferences(block: WordBlock, view: string): readonly Reference[] {
  if (noteReferencesOf(block).length === 0) return NO_REFERENCES
  const list: Reference[] = []
  visitNoteReferences(block, (reference) => list.push(reference), view)
  return list
}

/** Whether some footnotes are numbered anew on each page. */
export const numbersFootnotesByPage = ({ settings, sections }: WordDocument): boolean =>
  [settings, ...sections].some((one) => one?.footnoteSettings?.numberingRestart === 'eachPage')

export type NoteLabels = Readonly<Record<NoteKind, ReadonlyMap<string, string>>>

interface Counter {
  value: number
  section: number
  page?: number
}

/**
 * The labels of a document's notes. `pageOf` tells the page of a footnote, once pages are known: some documents number
 * the notes of each page anew.
 */
export function numberNotes(document: WordDocument, pageOf?: (footnoteId: string) => number | undefined): NoteLabels {
  const labels = { footnote: new Map<string, string>(), endnote: new Map<string, string>() }
  if (document.footnotes.length === 0 && document.endnotes.length === 0) return labels
  const counters: Partial<Record<NoteKind, Counter>> = {}
  let section: WordSection | undefined = document.sections[0]
  let sectionIndex = 0
  const number = (kind: NoteKind, id: string, hasOwnMark: boolean) => {
    if (labels[kind].has(id)) return
    if (hasOwnMark) {
      labels[kind].set(id, '')
      return
    }
    const settings = noteSettings(document, section, kind)
    const page = kind === 'footnote' ? pageOf?.(id) : undefined
    const last = counters[kind]
    const restartsInSection =
      settings.numberingRestart === 'eachSect' || section?.[`${kind}Settings`]?.numberingStart !== undefined
    const restarts =
      !last ||
      (last.section !== sectionIndex && restartsInSection) ||
      (kind === 'footnote' && settings.numberingRestart === 'eachPage' && page !== undefined && page !== last.page)
    const value = restarts ? settings.numberingStart : last.value + 1
    const known = page ?? last?.page
    counters[kind] = { value, section: sectionIndex, ...(known !== undefined && { page: known }) }
    labels[kind].set(id, formatNoteNumber(value, settings.numberingFormat))
  }
  for (const block of document.blocks) {
    if (block.type === 'sectionBreak') {
      section = block.section
      sectionIndex++
      continue
    }
    for (const reference of noteReferencesOf(block)) {
      const hasOwnMark = reference.customMarkFollows === true
      if (reference.type === 'footnoteReference') number('footnote', reference.footnoteId, hasOwnMark)
      else number('endnote', reference.endnoteId, hasOwnMark)
    }
  }
  return labels
}

export type NoteNumberOf = (kind: NoteKind, noteId: string) => string | undefined

/** What stands for each note in the text; nothing for those with a mark of their own. */
export function noteNumbers(document: WordDocument): NoteNumberOf {
  const labels = numberNotes(document)
  return (kind, noteId) => labels[kind].get(noteId) || undefined
}
