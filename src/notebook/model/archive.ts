/*
 * Turns the bytes of a file into a notebook, with undo states where it has them, and packs a
 * notebook into a zip archive again. Reading tells zip files from others by their first bytes,
 * lists the entries under size limits, and then takes the notebook or the Xournal path. A notebook
 * entry that can't be unpacked whole goes through a lenient second reading, which may fall back on
 * the newest state in the undo record. Writing has two steps: the document becomes texts, then
 * these are packed, without undo states if those don't fit.
 */
import { canUnpack, createZipEntry, readableBytes, readZip, writeZip, ZipError, type ZipEntry } from '@/ooxml'
import type { FindBrush } from './brushes/brush'
import { getBrushPlugin } from './brushes/registry'
import { readDamagedNotebook } from './damaged-notebook'
import { NotebookFailure } from './failure'
import type { StoredHistory } from './history'
import { decodeNotebookHistory, encodeNotebookHistory, HISTORY_READ_BYTES, HISTORY_WRITE_BYTES } from './history-record'
import { joinParts, notebookParts, pageText, SharedTexts, type TextParts } from './page-facts'
import { NOTEBOOK_LIMITS, NOTEBOOK_MIME_TYPE, type NotebookDocument } from './records'
import { checkPage, validateNotebook } from './validate'
import { importXournal } from './xournal-import'

const tooLarge = () => new NotebookFailure('TooLarge', 'Notebook exceeds the 64 MB editing limit.')
const oversized = () => new NotebookFailure('InvalidNotebook', 'Invalid or oversized notebook archive.')
const encode = (text: string) => new TextEncoder().encode(text)

export interface NotebookFile {
  readonly document: NotebookDocument
  readonly history?: StoredHistory
  /** The file was damaged, and this is what could be read. */
  readonly isDamaged?: boolean
}

export interface NotebookReadOptions {
  /** Opens the notebook without its undo states when they are damaged, instead of not at all. */
  readonly dropsBadHistory?: boolean
  readonly findBrush?: FindBrush
}

/** Reads a notebook, or a Xournal file of any of its forms. */
export function readNotebookArchive(
  bytes: Uint8Array,
  fileName = 'Notebook',
  { dropsBadHistory = false, findBrush = getBrushPlugin }: NotebookReadOptions = {},
): NotebookFile {
  if (bytes.length > NOTEBOOK_LIMITS.bytes) throw tooLarge()
  const title = fileName.replace(/\.(xopp|xoj)$/i, '')
  // Zip files begin with the letters PK. Whatever doesn't goes to the Xournal reader, and so does
  // empty input, whose first byte is undefined.
  if (bytes[0] !== 0x50 || bytes[1] !== 0x4b) return readXournal(bytes, title)

  const entries = listEntries(bytes)
  const mimeType = entries.get('mimetype')
  // The declared size is compared first, so that a long entry isn't read just to be held against a
  // short string.
  const isNotebook =
    !!mimeType && mimeType.size < 200 && new TextDecoder().decode(readableBytes(mimeType)) === NOTEBOOK_MIME_TYPE
  const xournal = entries.get('content.xml')
  if (xournal && !isNotebook) return readXournal(xournal.bytes(), title)
  const notebook = entries.get('notebook.json')
  // A different mimetype rules the file out only if it can be unpacked. A missing or broken one is
  // forgiven as long as notebook.json is there.
  const isOther = !isNotebook && !!mimeType && canUnpack(mimeType)
  if (isOther || !notebook) throw new NotebookFailure('InvalidNotebook', 'This is not a Vornhall notebook archive.')
  const record = entries.get('history.json')
  // The undo record is handed over as a function, since it is decoded at this point only if the
  // notebook's own entry turns out to be damaged.
  const { document, isDamaged } = readNotebook(notebook, findBrush, () => latestState(record, findBrush))
  // Undo states are decoded against the document they belong to. What was rescued may differ from
  // that, so they are left out.
  if (isDamaged) return { document, isDamaged }
  if (!record) return { document }
  try {
    return { document, history: decodeNotebookHistory(record.bytes(), document, findBrush) }
  } catch (error) {
    if (dropsBadHistory) return { document }
    throw error
  }
}

const countElements = ({ pages }: NotebookDocument): number =>
  pages.flatMap(({ layers }) => layers).reduce((sum, { elements }) => sum + elements.length, 0)

/** The notebook before its last change, where the undo states hold all of it. */
function latestState(record: ZipEntry | undefined, findBrush: FindBrush): NotebookDocument | undefined {
  try {
    // The record is normally decoded against the current document. That one is unreadable here, so
    // an empty notebook takes its place, and a record that can't be decoded this way counts as no
    // earlier state.
    const nothing = { format: 'vornhall-notebook', version: 1, title: '', pages: [] } as const
    return record && decodeNotebookHistory(record.bytes(), nothing, findBrush).past.at(-1)
  } catch {
    return undefined
  }
}

/** What is left of a damaged notebook, or what `earlier` gives when that has more. */
function readRest(entry: ZipEntry, findBrush: FindBrush, earlier: () => NotebookDocument | undefined) {
  const text = new TextDecoder().decode(readableBytes(entry))
  try {
    const document = readDamagedNotebook(text, findBrush)
    const other = earlier()
    // With equal counts the rescued document wins, because it is the newer one: 40 elements
    // against 40 keep it, while 41 in the earlier state replace it.
    return other && countElements(other) > countElements(document) ? other : document
  } catch (error) {
    // A missing brush isn't damage. The error goes on to the caller instead of being hidden behind
    // an older state.
    const other = error instanceof NotebookFailure && error.code === 'MissingBrush' ? undefined : earlier()
    if (!other) throw error
    return other
  }
}

function readNotebook(
  entry: ZipEntry,
  findBrush: FindBrush,
  earlier: () => NotebookDocument | undefined,
): NotebookFile {
  let content: Uint8Array
  try {
    content = entry.bytes()
  } catch (error) {
    // Only damage to the packed data leads to the lenient reading. Parsing and validation stand
    // outside this block, so an entry that unpacks well but holds wrong content still throws.
    if (!(error instanceof ZipError) || error.code !== 'damaged') throw error
    return { document: readRest(entry, findBrush, earlier), isDamaged: true }
  }
  return { document: validateNotebook(JSON.parse(new TextDecoder().decode(content)), findBrush) }
}

function readXournal(bytes: Uint8Array, title: string): NotebookFile {
  let isDamaged = false
  const document = importXournal(bytes, title, () => (isDamaged = true))
  return { document, isDamaged }
}

/** All sizes are those that the archive declares: nothing is unpacked before they are known to be bearable. */
function listEntries(bytes: Uint8Array): Map<string, ZipEntry> {
  let entries: Map<string, ZipEntry>
  try {
    entries = readZip(bytes, { isForgiving: true, limits: { entries: 20, entryBytes: NOTEBOOK_LIMITS.bytes } })
  } catch (error) {
    throw error instanceof ZipError && error.code === 'limit' ? oversized() : error
  }
  const size = (name: string) => entries.get(name)?.size ?? 0
  // The limit given to `readZip` holds for one entry. This sum holds for the texts together, and
  // an entry that isn't there counts as 0.
  const texts = size('notebook.json') + size('history.json') + size('content.xml')
  if (texts > NOTEBOOK_LIMITS.bytes || size('history.json') > HISTORY_READ_BYTES) throw oversized()
  return entries
}

/** The undo states that a file holds, and the list that their text refers to. */
export interface HistoryTexts {
  readonly shared: readonly string[]
  readonly history?: TextParts | undefined
}

/** The JSON texts of an archive's two entries. */
export interface NotebookTexts extends HistoryTexts {
  readonly notebook: Uint8Array<ArrayBuffer>
}

export function historyTexts(
  document: NotebookDocument,
  history?: StoredHistory,
  mostHistory = HISTORY_WRITE_BYTES,
): HistoryTexts {
  const shared = new SharedTexts()
  const size = document.pages.reduce((sum, page) => sum + checkPage(page).bytes, 0)
  // The undo states get what the pages leave free, and at most `mostHistory`: pages that count for
  // 60 of 64 MB leave them 4. The real sizes are compared once more when the archive is written.
  const budget = Math.min(mostHistory, NOTEBOOK_LIMITS.bytes - size)
  return { shared: shared.texts, history: history && encodeNotebookHistory(document, history, shared, budget) }
}

export const notebookTexts = (document: NotebookDocument, history?: StoredHistory): NotebookTexts => ({
  notebook: encode(notebookParts(document, document.pages.map(pageText)).join('')),
  ...historyTexts(document, history),
})

/** Equal notebooks give equal files. */
export function writeNotebookArchive({ notebook, shared, history }: NotebookTexts): Uint8Array<ArrayBuffer> {
  if (notebook.length > NOTEBOOK_LIMITS.bytes) throw tooLarge()
  const record = history && encode(joinParts(history, shared))
  // Undo states that don't fit are dropped without an error, so that the notebook itself can still
  // be saved.
  const fits = record && notebook.length + record.length <= NOTEBOOK_LIMITS.bytes
  const archive = writeZip([
    createZipEntry('mimetype', encode(NOTEBOOK_MIME_TYPE)),
    createZipEntry('notebook.json', notebook),
    ...(fits ? [createZipEntry('history.json', record)] : []),
  ])
  // Zip headers come on top of the contents, so the finished file is measured too.
  // `readNotebookArchive` refuses files above the same limit.
  if (archive.length > NOTEBOOK_LIMITS.bytes) throw tooLarge()
  return archive
}
