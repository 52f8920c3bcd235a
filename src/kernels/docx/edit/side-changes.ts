import {
  type HeaderFooterKind,
  headerFooterVariant,
  type HeaderFooterVariant,
  type WordDocument,
  type WordRevision,
} from '@/word/model'
import { changesOfLine } from '../track/runs'
import { headerBlock } from '../write/header-footer'
import { richTextBlocks } from '../write/rich-text'
import type { DocumentEdit } from './document-edit'
import { changesIn } from './references'

type SideText = Pick<WordDocument, 'sections' | 'footnotes' | 'endnotes'>

const noteLines = ({ note }: WordRevision, { footnotes, endnotes }: SideText) =>
  (note?.kind === 'endnote' ? endnotes : footnotes).find(({ id }) => id === note?.noteId)?.body

function headerLines({ headerFooter: place }: WordRevision, { sections }: SideText) {
  const section = place && sections.find(({ id }) => id === place.sectionId)
  return (
    section && headerFooterVariant(section[place.part as HeaderFooterKind], place.slot as HeaderFooterVariant).content
  )
}

/** Whether the text round a change outside of the body has a mark of it. */
export function isMarkedBeside(change: WordRevision, document: SideText): boolean {
  const note = noteLines(change, document) ?? []
  const header = headerLines(change, document) ?? []
  return (
    note.some(({ runs, changes }) => changesOfLine(runs, changes).includes(change.id)) ||
    header.some(({ markup = [], changes }) => changesOfLine(markup, changes).includes(change.id)) ||
    changesIn([...richTextBlocks(note, ''), ...header.map((line, index) => headerBlock(line, String(index)))]).has(
      change.id,
    )
  )
}

/** Whether that text was written anew without it. */
function isLost(change: WordRevision, before: SideText, now: SideText): boolean {
  const lines = noteLines(change, now) ?? headerLines(change, now)
  const isSame = lines === (noteLines(change, before) ?? headerLines(change, before))
  return lines !== undefined && !isSame && !isMarkedBeside(change, now)
}

/**
 * Forgets tracked changes in headers, footers and notes that went with their marks. A line keeps no marks of what another
 * program has changed inside of a link, nor a note those of a table's rows.
 */
export function dropLostSideChanges(edit: DocumentEdit, before: SideText): void {
  const [sections, footnotes, endnotes] = [edit.get('sections'), edit.get('footnotes'), edit.get('endnotes')]
  if (sections === before.sections && footnotes === before.footnotes && endnotes === before.endnotes) return
  const lost = edit.get('revisions').filter((one) => isLost(one, before, { sections, footnotes, endnotes }))
  edit.dropRevisions(new Set(lost.map(({ id }) => id)))
}
