/*
 * Turns the comment parts of a sheet into notes on its cells and a flat list of threaded comments.
 * Threads are read first, with the workbook's persons filled in as their authors, because a note
 * that stands for a thread can only be told apart by comparing it with the text its thread
 * produces. Notes go straight into the sheet's cells, while threads are returned to the caller.
 */
import type { OpenXmlPackage } from '@/ooxml'
import type { ThreadedComment } from '@/spreadsheet/session/model'
import type { Sheet } from '../../store'
import { unescapeCellText } from '../cell-text'
import { attempt } from '../damaged-part'
import { parseArea } from '../references'
import { childOf, childrenOf, descendantsOf, isOn, parseXmlTree, type XmlNode } from '../xml-tree'

/** Marks people whose ids are the application's own. */
export const OWN_PROVIDER = 'Vornhall'

/** Authors of the notes that older programs see in place of a thread. */
export const THREAD_AUTHOR = /^tc=(\{[0-9A-F-]+\})$/i

/** What older programs see of a thread. */
export function threadText(first: ThreadedComment, threads: readonly ThreadedComment[]): string {
  // Replies follow in list order, so "Hi" answered by "Yes" ends in `Hi\nReply:\n    Yes`.
  // `noteBehind` compares file text with this result character by character; a change of spacing
  // here would make it miss the notes that follow a thread.
  const replies = threads.filter(({ parentId }) => parentId === first.id).map(({ text }) => `\nReply:\n    ${text}`)
  return `[Threaded comment]\n\nComment:\n    ${first.text}${replies.join('')}`
}

/** A cell has one element in the file. Where it has a thread, its own note follows what stands there for the thread. */
export const NOTE_BEHIND_THREAD = '\nNote:\n    '

/** Reads notes into the sheet's cells and gives its threads. */
export function readComments(
  file: OpenXmlPackage,
  mainPath: string,
  sheetPath: string,
  sheet: Sheet,
): ThreadedComment[] {
  const relationships = file.loadRelationships(sheetPath)
  const part = (kind: string) => relationships.find((one) => one.kind === kind && one.partPath)?.partPath
  const threadsPart = part('threadedComment')
  // Persons are loaded inside the same `attempt` as the threads that need them. Without a threads
  // part the list is empty, and the notes are still read.
  const threads =
    (threadsPart && attempt(() => readThreads(file.load(threadsPart)!, readPersons(file, mainPath)))) || []
  const notes = part('comments')
  if (notes) attempt(() => readNotes(file.load(notes)!, sheet, threads))
  return threads
}

function readNotes(source: string, sheet: Sheet, threads: readonly ThreadedComment[]): void {
  const root = parseXmlTree(source)
  const authors = childrenOf(childOf(root, 'authors'), 'author').map(({ text }) => text)
  for (const node of childrenOf(childOf(root, 'commentList'), 'comment')) {
    // Authors are found by position, so empty ones must stay in the list. A missing or unknown
    // `authorId` gives an empty name.
    const author = authors[Number(node.attributes.authorId)] ?? ''
    const cell = parseArea(node.attributes.ref ?? '')
    if (!cell) continue
    const threadId = THREAD_AUTHOR.exec(author)?.[1]
    const note =
      threadId === undefined
        ? { text: noteText(node), ...(author ? { author } : {}), source: source.slice(node.start, node.end) }
        : noteBehind(
            threads.find(({ id }) => id === threadId),
            threads,
            noteText(node),
          )
    if (!note) continue
    // The existing extras are spread first, so that setting the note doesn't drop the others of
    // that cell.
    sheet.cells.setExtras(cell.top, cell.left, { ...sheet.cells.extras(cell.top, cell.left), note })
  }
}

function noteBehind(first: ThreadedComment | undefined, threads: readonly ThreadedComment[], text: string) {
  // With no matching thread `start` is undefined and there is no note. Otherwise what follows the
  // thread's text and `NOTE_BEHIND_THREAD` is the cell's own note.
  const start = first && threadText(first, threads) + NOTE_BEHIND_THREAD
  return start !== undefined && text.startsWith(start) ? { text: text.slice(start.length) } : undefined
}

function noteText(comment: XmlNode): string {
  let text = ''
  // Text stands either directly in `t` or in runs, each with its own `t`. Other children are
  // passed over, and unescaping happens once, on the joined text.
  for (const node of childOf(comment, 'text')?.children ?? []) {
    if (node.name === 't') text += node.text
    else if (node.name === 'r') text += childOf(node, 't')?.text ?? ''
  }
  return unescapeCellText(text)
}

interface Person {
  readonly id: string
  readonly name: string
}

export function readPersons(file: OpenXmlPackage, mainPath: string): ReadonlyMap<string, Person> {
  const persons = new Map<string, Person>()
  for (const { kind, partPath } of file.loadRelationships(mainPath)) {
    const source = kind === 'person' && partPath ? file.load(partPath) : undefined
    if (!source) continue
    for (const { attributes } of descendantsOf(parseXmlTree(source), 'tc:person')) {
      const { id = '', displayName = '', userId = '', providerId } = attributes
      // The key stays the file's id, since threads refer to persons by it. Only the id inside the
      // value changes to `userId` for the application's own people.
      persons.set(id, { id: providerId === OWN_PROVIDER ? userId : id, name: displayName })
    }
  }
  return persons
}

function readThreads(source: string, persons: ReadonlyMap<string, Person>): ThreadedComment[] {
  return childrenOf(parseXmlTree(source), 'tc:threadedComment').map((node) => {
    // An unknown person keeps its id with an empty name. A time without a zone is taken as UTC:
    // `T10:30:00` gains a `Z`, while `T10:30:00+02:00` stays as it is.
    const { id = '', ref = '', dT = '', personId = '', parentId, done } = node.attributes
    return {
      id,
      address: ref,
      ...(parentId ? { parentId } : {}),
      author: persons.get(personId) ?? { id: personId, name: '' },
      text: childOf(node, 'tc:text')?.text ?? '',
      createdAt: /Z|[+-]\d\d:\d\d$/.test(dT) ? dT : `${dT}Z`,
      ...(isOn(done) ? { resolved: true } : {}),
    }
  })
}
