import { isEqual } from '@/schema'
import {
  isEmptyInlines,
  type ParagraphBlock,
  type ParagraphPropertyRevision,
  type PropertyRevision,
  resolveParagraphFormats,
  resolveRunTextFormat,
  resolveTableStyle,
  type SectionSetup,
  stableStringify,
  type TableBlock,
  type TableCell,
  tableLooksOf,
  type TablePart,
  type TextFormat,
  type WordRevision,
  type WordSection,
} from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { isSameFormat } from '../edit/inline-edit'
import type { SameLook } from './changes'

/** The state that a tracked change of a paragraph's properties keeps. */
export function previousProperties(paragraph: ParagraphBlock): Omit<ParagraphPropertyRevision, 'id'> {
  const { format, styleId, listId, listLevel, numbering, outlineLevel, lineHeightRule, __paragraphBorders } = paragraph
  return {
    previousFormat: format,
    ...(styleId !== undefined && { previousStyleId: styleId }),
    ...(listId !== undefined && { previousListId: listId }),
    ...(listLevel !== undefined && { previousListLevel: listLevel }),
    ...(numbering && { previousNumbering: numbering }),
    ...(outlineLevel !== undefined && { previousOutlineLevel: outlineLevel }),
    ...(lineHeightRule && { previousLineHeightRule: lineHeightRule }),
    ...(__paragraphBorders && { previousBorders: __paragraphBorders }),
  }
}

/** Whether nothing stays of a paragraph when the changes that brought it are rejected. */
export const isNew = ({ markRevision: mark, children }: ParagraphBlock) =>
  mark?.type === 'insert' &&
  children.every((node) => (node.type === 'revision' ? node.changeType === 'insert' : isEmptyInlines([node])))

/** The same, and one person has brought all of it: what others make of it can be told from that. */
const isNewBy = (author: string | undefined, paragraph: ParagraphBlock) =>
  isNew(paragraph) &&
  paragraph.markRevision?.author === author &&
  paragraph.children.every((node) => node.type !== 'revision' || node.author === author)

/**
 * What a paragraph's look is told by. Its number isn't: that follows from the paragraphs before it, and all of it from the
 * list, where that is known.
 */
function lookKey({ previousNumbering, ...state }: Omit<ParagraphPropertyRevision, 'id'>): string {
  const isOwn = state.previousListId === undefined && previousNumbering
  return stableStringify([state, isOwn && { ...previousNumbering, marker: undefined }])
}

/** Whether a paragraph looks as it did before a change of its properties. */
function looksAsBefore(paragraph: ParagraphBlock, change: ParagraphPropertyRevision): boolean {
  const { id: _, author: __, date: ___, ...old } = change
  return lookKey(previousProperties(paragraph)) === lookKey(old)
}

/** A paragraph that ends now where another one did: what this looked like before its changes is known by its end. */
export function withEndOf(paragraph: ParagraphBlock, { propertyRevision: change }: ParagraphBlock): ParagraphBlock {
  const { propertyRevision: known, ...plain } = paragraph
  if (known || !change || isNewBy(change.author, paragraph) || looksAsBefore(plain, change)) return paragraph
  return { ...plain, propertyRevision: change }
}

/** Two paragraphs that have become one with the look of the first. What a new one gives an older one is a change of that. */
export function withJoinedEnd(
  edit: DocumentEdit,
  joined: ParagraphBlock,
  first: ParagraphBlock,
  second: ParagraphBlock,
): ParagraphBlock {
  const isKnown = joined.propertyRevision ?? second.propertyRevision
  if (isKnown || !isNew(first) || isNew(joined) || !tracksFormats(edit)) return withEndOf(joined, second)
  const previous = previousProperties(second)
  if (lookKey(previousProperties(joined)) === lookKey(previous)) return joined
  return { ...joined, propertyRevision: propertyChange(edit, joined.id, previous) }
}

const tracksFormats = (edit: DocumentEdit): boolean => edit.isTracked && !edit.get('settings').doNotTrackFormatting

function propertyChange(
  edit: DocumentEdit,
  blockId: string,
  previous: Omit<ParagraphPropertyRevision, 'id'>,
): ParagraphPropertyRevision {
  const { actor: author, date } = edit.settings
  return { id: edit.revisionId('format', { blockId, paragraphFormat: true }), author, date, ...previous }
}

/** A paragraph without a change of properties that it never had before. */
export function withoutNewLook(paragraph: ParagraphBlock): ParagraphBlock {
  const { propertyRevision: change, ...plain } = paragraph
  return change && isNewBy(change.author, paragraph) ? plain : paragraph
}

/** Puts a paragraph with other properties in its place. Tracked, the earliest state is kept until it comes back. */
export function changeProperties(edit: DocumentEdit, next: ParagraphBlock): void {
  const before = edit.paragraph(next.id)
  const known = before.propertyRevision
  const tracks = tracksFormats(edit) && !isNewBy(edit.changeAuthor.author, before)
  if (!tracks && !known) return edit.replace(next)
  const { propertyRevision: _, ...plain } = next
  if (known) {
    return edit.replace(looksAsBefore(plain, known) ? plain : { ...next, propertyRevision: known })
  }
  const previous = previousProperties(before)
  // The style that it has already, chosen again, or the list where it stands.
  if (lookKey(previousProperties(plain)) === lookKey(previous)) return edit.replace(plain)
  edit.replace({ ...plain, propertyRevision: propertyChange(edit, next.id, previous) })
}

/**
 * Compares formats of a paragraph's text by what is seen: "not bold" is the same as nothing where nothing around makes
 * it bold.
 */
export function sameLooksIn(edit: DocumentEdit, paragraph: ParagraphBlock): SameLook {
  const { table } = edit.cellAround(paragraph.id) ?? {}
  const tableStyle = table && resolveTableStyle(edit.get('tableStyles') ?? [], table.styleId)
  // Its regions give their looks where the table is drawn.
  if (tableStyle?.textDefaults || tableStyle?.regions?.some(({ textCss }) => textCss)) return isSameFormat
  const styles = edit.get('styles')
  const { textFormat } = resolveParagraphFormats(styles, paragraph)
  const seen = (format: TextFormat | undefined) =>
    Object.entries(resolveRunTextFormat(styles, format, textFormat)).filter(
      ([, value]) => value !== undefined && value !== false && value !== 'none',
    )
  return (a, b) => isEqual(Object.fromEntries(seen(a)), Object.fromEntries(seen(b)))
}

/** Borders and shading that were taken away are as good as none. */
const withoutBlanks = (looks: object) =>
  Object.fromEntries(Object.entries(looks).filter(([, value]) => value !== '' && !isEqual(value, {})))

type Looks = Readonly<Record<string, unknown>>

const columnsOf = (part: TablePart) => ('columns' in part ? part.columns : undefined)

/** What is kept of a table, row or cell that changes. Of a table's columns only their widths are, once these change. */
function earliestLooks(edit: DocumentEdit, before: TablePart, next: TablePart): Looks {
  const known = (before.propertyRevision?.previous as Looks | undefined) ?? tableLooksOf(before)
  const isResized = tracksFormats(edit) && !('columns' in known) && !isEqual(columnsOf(before), columnsOf(next))
  return isResized ? { ...known, columns: columnsOf(before) ?? [] } : known
}

function looksLike(part: TablePart, { columns, ...looks }: Looks): boolean {
  const isSameGrid = columns === undefined || isEqual(columnsOf(part) ?? [], columns)
  return isSameGrid && isEqual(withoutBlanks(tableLooksOf(part)), withoutBlanks(looks))
}

/** Whether a table is one's own and nobody has accepted it yet: it never looked otherwise. */
const isOwnNewTable = (edit: DocumentEdit, { rows }: TableBlock): boolean =>
  rows.every(({ revision }) => revision?.type === 'insert' && revision.author === edit.settings.actor)

/**
 * A table, row or cell that looks different, with a record of its earliest looks while changes are tracked. What changes
 * together with the table is one change with it.
 */
export function trackedLooks<Holder extends TablePart>(
  edit: DocumentEdit,
  before: Holder,
  next: Holder,
  place: NonNullable<WordRevision['table']>,
  /** The change that this one is part of. */
  whole?: PropertyRevision,
): Holder {
  const known = before.propertyRevision
  const table = edit.table(place.tableId)
  if (!known && (!tracksFormats(edit) || isOwnNewTable(edit, table))) return next
  const { propertyRevision: _, ...plain } = next
  const previous = earliestLooks(edit, before, next)
  if (looksLike(plain as Holder, previous)) return plain as Holder
  if (known) return previous === known.previous ? next : { ...next, propertyRevision: { ...known, previous } }
  if (whole) return { ...next, propertyRevision: { ...whole, previous } }
  const { actor: author, date } = edit.settings
  const { propertyRevision: own } = table
  const joined = own?.author === author && own?.date === date ? own?.id : undefined
  const id = edit.revisionId('format', { table: { ...place, property: true } }, joined)
  return { ...next, propertyRevision: { id, author, date, previous } }
}

/** Puts a table with columns of other widths in its place. Those of its cells follow them: all of it is one change. */
export function changeGrid(edit: DocumentEdit, next: TableBlock): void {
  const before = edit.table(next.id)
  const place = { tableId: next.id }
  edit.replace(trackedLooks(edit, before, next, place))
  const table = edit.table(next.id)
  const old = new Map(before.rows.flatMap(({ cells }) => cells.map((cell) => [cell.id, cell] as const)))
  let { propertyRevision: change } = table
  const withChange = (cell: TableCell): TableCell => {
    const known = old.get(cell.id)
    if (!known || known === cell) return cell
    // A pending change of the table goes on, whoever has begun it.
    const own = trackedLooks(edit, known, cell, place, change)
    change ??= own.propertyRevision
    return own
  }
  edit.replace({ ...table, rows: table.rows.map((row) => ({ ...row, cells: row.cells.map(withChange) })) })
}

const trackedHeader = ({ header }: Pick<WordSection, 'header'>): SectionSetup['header'] => ({
  differentFirstPage: header?.differentFirstPage ?? false,
  ...(header?.pageNumberFormat !== undefined && { pageNumberFormat: header.pageNumberFormat }),
  ...(header?.pageNumberStart !== undefined && { pageNumberStart: header.pageNumberStart }),
})

/** The state that a tracked change of a section keeps. */
export function previousSetup(section: WordSection): SectionSetup {
  const {
    id: _,
    pageColor: __,
    watermark: ___,
    clientKey: ____,
    footer: _____,
    propertyRevision: ______,
    ...setup
  } = section
  return { ...setup, header: trackedHeader(section) }
}

/** A section as it was before its pending change. */
export function withPreviousSetup({ propertyRevision, ...section }: WordSection): WordSection {
  if (!propertyRevision) return section
  const { id, pageColor, watermark, clientKey, header, footer } = section
  const { header: before, ...setup } = propertyRevision.previous
  const side = (record: WordSection['header']) => {
    const { pageNumberFormat: _, pageNumberStart: __, ...rest } = record ?? {}
    return record && { ...rest, ...before }
  }
  return {
    id,
    ...setup,
    ...(pageColor !== undefined && { pageColor }),
    ...(watermark !== undefined && { watermark }),
    ...(clientKey !== undefined && { clientKey }),
    ...(header && { header: side(header) }),
    ...(footer && { footer: side(footer) }),
  }
}

/** The next set-up of a section, with a record of the earliest one while changes are tracked. */
export function trackedSetup(edit: DocumentEdit, before: WordSection, next: WordSection): WordSection {
  const known = before.propertyRevision
  const tracks = tracksFormats(edit)
  if (!tracks && !known) return next
  const { propertyRevision: _, ...plain } = next
  const previous = known?.previous ?? previousSetup(before)
  if (stableStringify(previousSetup(plain)) === stableStringify(previous)) {
    if (known) edit.dropRevisions(new Set([known.id]))
    return plain
  }
  if (known) return next
  const { actor: author, date } = edit.settings
  const id = edit.revisionId('format', { section: before.id })
  return { ...plain, propertyRevision: { id, author, date, previous } }
}
