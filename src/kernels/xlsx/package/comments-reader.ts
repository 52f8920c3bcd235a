/*
 * Turns the parts beside a sheet that hold notes and threads into the session's model: notes go
 * straight into the extras of the sheet's cells, while threads come back as a list. Both parts are
 * found through the sheet's relationships, but the people whom threads name hang on the main part
 * and are looked up by id. Notes and threads are read in an attempt each, so damage in one doesn't
 * cost the other.
 */
import type { OpenXmlPackage } from '@/ooxml'
import type { ThreadedComment } from '@/spreadsheet/session/model'
import type { Sheet } from '../store'
import { unescapeCellText } from './cell-text'
import { attempt } from './damaged-part'
import { parseArea } from './references'
import { childOf, childrenOf, descendantsOf, isOn, parseXmlTree, type XmlNode } from './xml-tree'

/** Marks people whose ids are the application's own. */
export const OWN_PROVIDER = 'Vornhall'

/** Authors of the notes that older programs see in place of a thread. */
export const THREAD_AUTHOR = /^tc=(\{[0-9A-F-]+\})$/i

/** Reads notes into the sheet's cells and gives its threads. */
export function readComments(
  file: OpenXmlPackage,
  mainPath: string,
  sheetPath: string,
  sheet: Sheet,
): ThreadedComment[] {
  const relationships = file.loadRelationships(sheetPath)
  const part = (kind: string) => relationships.find((one) => one.kind === kind && one.partPath)?.partPath
  const notes = part('comments')
  if (notes) attempt(() => readNotes(file.load(notes)!, sheet))
  const threads = part('threadedComment')
  return (threads && attempt(() => readThreads(file.load(threads)!, readPersons(file, mainPath)))) || []
}

function readNotes(source: string, sheet: Sheet): void {
  const root = parseXmlTree(source)
  const authors = childrenOf(childOf(root, 'authors'), 'author').map(({ text }) => text)
  for (const node of childrenOf(childOf(root, 'commentList'), 'comment')) {
    const author = authors[Number(node.attributes.authorId)] ?? ''
    const cell = parseArea(node.attributes.ref ?? '')
    // The note that stands for a thread has an author such as "tc={...}". It is passed over, since
    // the thread itself is read from its own part.
    if (!cell || THREAD_AUTHOR.test(author)) continue
    const note = {
      text: noteText(node),
      ...(author ? { author } : {}),
      source: source.slice(node.start, node.end),
    }
    // The cell's other extras are spread first, so that the note joins them instead of taking
    // their place.
    sheet.cells.setExtras(cell.top, cell.left, { ...sheet.cells.extras(cell.top, cell.left), note })
  }
}

function noteText(comment: XmlNode): string {
  let text = ''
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
      // People of the application's own provider get their userId as id, but the key stays the
      // file's id, by which threads refer to them.
      persons.set(id, { id: providerId === OWN_PROVIDER ? userId : id, name: displayName })
    }
  }
  return persons
}

function readThreads(source: string, persons: ReadonlyMap<string, Person>): ThreadedComment[] {
  return childrenOf(parseXmlTree(source), 'tc:threadedComment').map((node) => {
    const { id = '', ref = '', dT = '', personId = '', parentId, done } = node.attributes
    // A time without a zone counts as UTC: one that ends in "10:00:00" gets a "Z", one that ends
    // in "+02:00" stays. A person who isn't found leaves the bare id and an empty name.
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
