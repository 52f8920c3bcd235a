/*
 * Writes the notes and comment threads of a sheet into four places that have to agree: the
 * comments part, the threaded comments part, the workbook's list of people and the VML drawing
 * with the boxes. `writeComments` leads the way: it compares the sheet with its former state,
 * works out which cells need a box, and then has the parts written one after the other. A thread
 * also appears in the comments part, as a plain comment whose author name carries the thread's id.
 * What the file already has is reused where possible, with boxes found again by the cell they had
 * in the file.
 */
import { attributeText, declaredPrefixes, escapeXml10Text, officeNamespace, type PackageEditor, tag } from '@/ooxml'
import type { ThreadedComment } from '@/spreadsheet/session/model'
import type { CellNote, Sheet } from '../../store'
import { textElement } from '../cell-text'
import { NOTE_BEHIND_THREAD, OWN_PROVIDER, THREAD_AUTHOR, threadText } from '../read/comments-reader'
import { boxesText, sideText } from '../damaged-part'
import { cellName, parseArea } from '../references'
import { childOf, childrenOf, descendantsOf, MAIN_NAMESPACE, parseXmlTree, type XmlNode } from '../xml-tree'

const THREADS = officeNamespace('tc')
/**
 * These relationship types lie outside the standard's own set and are given in full, while
 * `comments` and `vmlDrawing` go by their short names.
 */
const THREAD_RELATION = 'http://schemas.microsoft.com/office/2017/10/relationships/threadedComment'
const PERSON_RELATION = 'http://schemas.microsoft.com/office/2017/10/relationships/person'
const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'

interface PlacedNote {
  readonly row: number
  readonly column: number
  readonly note: CellNote
}

/**
 * Collects the notes with their places counted from zero. A block covers 256 rows, so offset 5 in
 * block 2 is row 517; the page's index is the column.
 */
export function notesOf(sheet: Sheet): PlacedNote[] {
  const notes: PlacedNote[] = []
  sheet.cells.blocks.forEach((block, index) => {
    block?.pages.forEach((page, column) => {
      page?.extras?.forEach(({ note }, offset) => {
        if (note) notes.push({ row: index * 256 + offset, column, note })
      })
    })
  })
  // Column first, then row. `writeComments` compares two such lists index by index, which only
  // works while both have the same order.
  return notes.sort((one, other) => one.column - other.column || one.row - other.row)
}

/** A box beside a cell in which programs show its note, and the cell that it had in the file. */
interface NoteBox {
  readonly row: number
  readonly column: number
  /**
   * Key to the old box in `writeBoxes`. Undefined gives the cell a new box.
   */
  readonly former: string | undefined
}

/**
 * Writes the notes and threads of a sheet when they changed. Gives the id of the relationship by which the sheet must
 * name the drawing of the notes' boxes, when there is a new one.
 */
export function writeComments(
  editor: PackageEditor,
  mainPath: string,
  path: string,
  sheet: Sheet,
  before: Sheet,
): string | undefined {
  const notes = notesOf(sheet)
  const old = notesOf(before)
  const threads = sheet.settings.threadedComments
  const isSame =
    threads === before.settings.threadedComments &&
    notes.length === old.length &&
    notes.every(({ row, column, note }, index) => {
      // The note object itself must be the same, so edits have to replace notes rather than change
      // them in place. The array of threads is compared in the same way.
      const other = old[index]!
      return other.row === row && other.column === column && other.note === note
    })
  if (isSame) return undefined
  const part = (kind: string) => editor.relatedPart(path, kind)

  const notesPart = part('comments')
  const source =
    sideText(editor, notesPart) ?? `${HEAD}<comments xmlns="${MAIN_NAMESPACE}"><authors/><commentList/></comments>`
  // The `ref` in a note's source still names its cell in the file after a move. A note moved from
  // B2 to B5 has `former` B2, and so finds its old box.
  const boxes: NoteBox[] = notes.map(({ row, column, note }) => ({
    row,
    column,
    former: /\sref\s*=\s*["']([^"']*)/.exec(note.source ?? '')?.[1],
  }))
  // Replies have a `parentId` and share the box of the first comment of their thread.
  const firsts = threads.filter(({ parentId }) => !parentId)
  const formerThreads = new Map(before.settings.threadedComments.map(({ id, address }) => [id, address]))
  for (const { id, address } of firsts) {
    const cell = parseArea(address)
    // A cell with both a note and a thread gets one box, that of the note.
    const isNew = !boxes.some(({ row, column }) => row === cell?.top && column === cell.left)
    if (cell && isNew) boxes.push({ row: cell.top, column: cell.left, former: formerThreads.get(id) })
  }
  const text = writeNotesPart(source, notes, threads)
  // An existing part is written even when no note is left, so that the old ones vanish from it. A
  // missing part is created only when there is something to show.
  if (notesPart) editor.write(notesPart, text)
  else if (boxes.length) {
    const next = editor.freePath('xl/comments%.xml')
    editor.add({
      path: next,
      contentType: 'application/vnd.openxmlformats-officedocument.spreadsheetml.comments+xml',
      content: text,
    })
    editor.relate(path, 'comments', next)
  }
  writeThreads(editor, mainPath, path, threads)
  // An existing drawing keeps its path and relationship, so the sheet needs no new id and the
  // result is undefined.
  const drawing = part('vmlDrawing')
  if (drawing) {
    editor.write(drawing, writeBoxes(boxesText(editor, drawing) ?? EMPTY_DRAWING, boxes))
    return undefined
  }
  if (!boxes.length) return undefined
  const next = editor.freePath('xl/drawings/vmlDrawing%.vml')
  // The drawing gets its content type by its extension, unlike the comments part, which is added
  // with a type of its own.
  editor.ensureDefaultType('vml', 'application/vnd.openxmlformats-officedocument.vmlDrawing')
  editor.write(next, writeBoxes(EMPTY_DRAWING, boxes))
  return editor.relate(path, 'vmlDrawing', next)
}

/**
 * Builds the list in two passes, notes first and threads over them, and only then the authors,
 * because both passes may add names to them.
 */
function writeNotesPart(source: string, notes: readonly PlacedNote[], threads: readonly ThreadedComment[]): string {
  const root = parseXmlTree(source)
  const authors = childrenOf(childOf(root, 'authors'), 'author').map((node) => node.text)
  // Numbers are positions in the list, and new names go to its end so that existing numbers hold.
  // With two authors in the file, a third name gets 2.
  const authorId = (name: string) => {
    const index = authors.indexOf(name)
    return index >= 0 ? index : authors.push(name) - 1
  }
  const declared = source.slice(0, root.contentStart)
  // Looks only at the text up to the end of the root's opening tag. `xml` is bound by the XML
  // standard itself and needs no declaration.
  const isKnown = (prefix: string) => prefix === 'xml' || new RegExp(`\\sxmlns:${prefix}\\s*=`).test(declared)
  // A note may come from another sheet, where authors have other numbers and other prefixes are declared.
  const isDeclared = (xml: string) =>
    Array.from(xml.matchAll(/<\/?([\w.-]+):/g), ([, prefix]) => prefix!).every(isKnown)
  // Adapts the opening tag of a kept comment to its present cell and author number, and drops
  // attributes whose prefix the root doesn't declare, since they would make the part malformed for
  // namespace-aware readers.
  const noteTag = (tag: string, ref: string, author: number) =>
    tag
      .replace(/(\sref\s*=\s*["'])[^"']*/, (_, start) => start + ref)
      .replace(/(\sauthorId\s*=\s*["'])[^"']*/, (_, start) => start + author)
      .replace(/\s([\w.-]+):[\w.-]+\s*=\s*(?:"[^"]*"|'[^']*')/g, (all, prefix) => (isKnown(prefix) ? all : ''))
  const items = new Map(
    notes.map(({ row, column, note }) => {
      const ref = cellName(row, column)
      const id = authorId(note.author ?? '')
      // The source keeps the note's formatting. If one of its elements has an undeclared prefix,
      // the comment is built from the plain text instead.
      const kept = note.source && isDeclared(note.source) ? note.source : undefined
      const xml = kept
        ? kept.replace(/^<[^>]*>/, (tag) => noteTag(tag, ref, id))
        : `<comment ref="${ref}" authorId="${id}"><text>${textElement(note.text)}</text></comment>`
      // Keyed by cell, so that a thread below can take the place of a note.
      return [ref, { row, column, xml }]
    }),
  )
  const noteOf = new Map(notes.map(({ row, column, note }) => [cellName(row, column), note.text]))
  for (const first of threads.filter(({ parentId }) => !parentId)) {
    const cell = parseArea(first.address)
    if (!cell) continue
    const ref = cellName(cell.top, cell.left)
    const note = noteOf.get(ref)
    // A thread replaces the note of its cell in the list, so the note's text is appended behind a
    // marker instead of being lost.
    const shown = threadText(first, threads) + (note === undefined ? '' : NOTE_BEHIND_THREAD + note)
    const xml =
      `<comment ref="${ref}" authorId="${authorId(`tc=${first.id}`)}" shapeId="0">` +
      `<text>${textElement(shown)}</text></comment>`
    items.set(ref, { row: cell.top, column: cell.left, xml })
  }
  // The list goes by row, then column, unlike the order of `notesOf`.
  const sorted = [...items.values()].sort((one, other) => one.row - other.row || one.column - other.column)
  // The authors of threads that are gone leave an empty name, so that the others keep their numbers.
  const ids = new Set(threads.map(({ id }) => id))
  // Runs after all calls of `authorId`, so it covers the added names. If the second of three
  // authors belongs to a deleted thread, its name becomes empty and the third keeps number 2.
  const names = authors.map((name) => {
    const thread = THREAD_AUTHOR.exec(name)?.[1]
    return `<author>${escapeXml10Text(thread && !ids.has(thread) ? '' : name)}</author>`
  })
  // Other children of the root are copied as they are, behind the list of comments.
  const rest = root.children.filter(({ name }) => name !== 'authors' && name !== 'commentList')
  return (
    source.slice(0, root.contentStart) +
    `<authors>${names.join('')}</authors><commentList>${sorted.map(({ xml }) => xml).join('')}</commentList>` +
    rest.map((node) => source.slice(node.start, node.end)).join('') +
    source.slice(root.contentEnd)
  )
}

/** Where the mentions of a text stand in a changed one, by what is the same at its beginning and its end. */
function followText(start: number, length: number, before: string, after: string): number | undefined {
  const shorter = Math.min(before.length, after.length)
  let same = 0
  while (same < shorter && before[same] === after[same]) same++
  if (start + length <= same) return start
  // The part already matched at the beginning is excluded, so that no character counts twice when
  // a text has repetitions.
  let end = 0
  while (end < shorter - same && before.at(-1 - end) === after.at(-1 - end)) end++
  // A mention that the change touches has no certain place any more and gives undefined.
  return start >= before.length - end ? start + after.length - before.length : undefined
}

/** What the file says of a comment beside its text: who is mentioned in it, and by its `source` what newer programs add. */
function besideText(node: XmlNode | undefined, text: string, source: string | undefined): string {
  const before = childOf(node, 'tc:text')?.text ?? ''
  const mentions = childrenOf(childOf(node, 'tc:mentions'), 'tc:mention').flatMap(({ attributes }) => {
    const { mentionpersonId = '', mentionId = '', startIndex, length } = attributes
    const start = followText(Number(startIndex), Number(length), before, text)
    // Such a mention is dropped, and so is one without a start index, because NaN fails both
    // comparisons in `followText`.
    if (start === undefined) return []
    const facts = { mentionpersonId, mentionId, startIndex: start, length }
    return tag('mention', facts)
  })
  // Copied as raw XML, which is why the source text is needed beside the parsed node.
  const extensions = childOf(node, 'tc:extLst')
  return (
    (mentions.length ? `<mentions>${mentions.join('')}</mentions>` : '') +
    (extensions && source ? source.slice(extensions.start, extensions.end) : '')
  )
}

function writeThreads(
  editor: PackageEditor,
  mainPath: string,
  path: string,
  threads: readonly ThreadedComment[],
): void {
  const part = editor.relatedPart(path, 'threadedComment')
  // With a part but no threads the work goes on, so that the part ends up with an empty list.
  if (!threads.length && !part) return
  // Comes before the items because they refer to people by the file's ids; each author of a thread
  // has one afterwards.
  const persons = personIds(editor, mainPath, threads)
  const source = sideText(editor, part) ?? ''
  // Prefixes that the kept elements use are declared there.
  const root = /<ThreadedComments\b[^>]*[^/]>/.exec(source)?.[0]
  // The file's elements by comment id, from which `besideText` takes mentions and extensions.
  const known = new Map(
    childrenOf(source ? parseXmlTree(source) : undefined, 'tc:threadedComment').map((node) => [
      node.attributes.id,
      node,
    ]),
  )
  const items = threads.map(({ id, address, parentId, author, text, createdAt, resolved }) => {
    const attributes =
      ` ref="${address}" dT="${createdAt.replace(/Z$/, '')}" personId="${persons.get(author.id)}" id="${id}"` +
      (parentId ? ` parentId="${parentId}"` : '') +
      (resolved ? ' done="1"' : '')
    // Without a usable root tag the source is withheld, and extensions are left out: their
    // prefixes would not be declared under the new root.
    const beside = besideText(known.get(id), text, root && source)
    return `<threadedComment${attributes}><text>${escapeXml10Text(text)}</text>${beside}</threadedComment>`
  })
  const start = root ?? `<ThreadedComments xmlns="${THREADS}">`
  const content = `${HEAD}${start}${items.join('')}</ThreadedComments>`
  if (part) editor.write(part, content)
  else {
    const next = editor.freePath('xl/threadedComments/threadedComment%.xml')
    editor.add({ path: next, contentType: 'application/vnd.ms-excel.threadedcomments+xml', content })
    editor.relate(path, THREAD_RELATION, next)
  }
}

/** The file's ids of all authors; new ones are added to the list of people. */
function personIds(
  editor: PackageEditor,
  mainPath: string,
  threads: readonly ThreadedComment[],
): ReadonlyMap<string, string> {
  // The list of people belongs to the workbook, so it is looked up from the main part and not from
  // the sheet.
  const part = editor.relatedPart(mainPath, 'person')
  const source = sideText(editor, part) ?? `${HEAD}<personList xmlns="${THREADS}"></personList>`
  const ids = new Map<string, string>()
  const taken = new Set<string>()
  for (const { attributes } of descendantsOf(parseXmlTree(source), 'tc:person')) {
    const { id = '', userId = '', providerId } = attributes
    // People written by this program are found by `userId`, which holds the author's id; others go
    // by the id in the file. The value is the file's id in both cases.
    ids.set(providerId === OWN_PROVIDER ? userId : id, id)
    taken.add(id)
  }
  let added = ''
  for (const { author } of threads) {
    // Also skips an author who was added for an earlier thread, so that nobody is listed twice.
    if (ids.has(author.id)) continue
    let number = taken.size + 1
    // Reads `number` anew at each call, so it gives the same id from the end of the loop on. With
    // ten ids taken, the number is 11 and the id ends in B, after eleven zeros in the last group.
    const guid = () => `{00000000-0000-0000-0001-${number.toString(16).toUpperCase().padStart(12, '0')}}`
    while (taken.has(guid())) number++
    ids.set(author.id, guid())
    taken.add(guid())
    added +=
      `<person displayName="${attributeText(author.name)}" id="${guid()}" ` +
      `userId="${attributeText(author.id)}" providerId="${OWN_PROVIDER}"/>`
  }
  if (!added) return ids
  // New people go before the closing tag. A list written as a single self-closing tag has none and
  // is opened first.
  const end = source.lastIndexOf('</')
  const text =
    end < 0 ? source.replace(/\/>\s*$/, `>${added}</personList>`) : source.slice(0, end) + added + source.slice(end)
  if (part) editor.write(part, text)
  else {
    const next = editor.freePath('xl/persons/person%.xml')
    editor.add({ path: next, contentType: 'application/vnd.ms-excel.person+xml', content: text })
    editor.relate(mainPath, PERSON_RELATION, next)
  }
  return ids
}

/**
 * Defines the shape type to which the boxes of `newBox` refer by id. Its closing tag is where
 * `writeBoxes` inserts them.
 */
const EMPTY_DRAWING =
  `<xml${declaredPrefixes('v o')} ` +
  'xmlns:x="urn:schemas-microsoft-com:office:excel"><v:shapetype id="_x0000_t202" coordsize="21600,21600" o:spt="202" ' +
  'path="m,l,21600r21600,l21600,xe"><v:stroke joinstyle="miter"/><v:path gradientshapeok="t" o:connecttype="rect"/>' +
  '</v:shapetype></xml>'

/** Puts the boxes of notes in place of those that the drawing has; other shapes, such as form controls, stay. */
function writeBoxes(drawing: string, boxes: readonly NoteBox[]): string {
  const old = new Map<string, string>()
  let highest = 1024
  // Counts the ids of all shapes, not just notes, so that new boxes don't collide with controls
  // that stay. With 1030 as the highest, the next box gets 1031; an empty drawing starts at 1025.
  for (const [, id] of drawing.matchAll(/_x0000_s(\d+)/g)) highest = Math.max(highest, Number(id))
  // The word boundary keeps `v:shapetype` from matching, and the lookahead ends each match at the
  // first closing tag, so that two shapes are never taken as one.
  const rest = drawing.replace(/<v:shape\b(?:(?!<\/v:shape>)[\s\S])*<\/v:shape>/g, (shape) => {
    if (!/ObjectType="Note"/.test(shape)) return shape
    const row = /<x:Row>\s*(\d+)/.exec(shape)?.[1]
    const column = /<x:Column>\s*(\d+)/.exec(shape)?.[1]
    // Kept under the cell of the file, the same key as `former`. Every note box is taken out here,
    // and those that no box in `boxes` asks for are gone.
    if (row !== undefined && column !== undefined) old.set(cellName(Number(row), Number(column)), shape)
    return ''
  })
  const used = new Set<string>()
  const shapes = boxes.map(({ row, column, former }) => {
    const shape = former === undefined ? undefined : old.get(former)
    if (!shape) return newBox(++highest, row, column)
    const moved = moveBox(shape, row, column)
    // A copied note has the box of the first one, under a number of its own.
    const isCopy = used.has(shape)
    used.add(shape)
    // The new number is computed once per replacement call, so all mentions of the id within the
    // shape get the same one.
    return isCopy ? moved.replace(/_x0000_s\d+/g, `_x0000_s${++highest}`) : moved
  })
  const end = rest.lastIndexOf('</')
  return rest.slice(0, end) + shapes.join('') + rest.slice(end)
}

function moveBox(shape: string, row: number, column: number): string {
  // The matches can't fail, because `writeBoxes` remembers only shapes that have both a row and a
  // column.
  const oldRow = Number(/<x:Row>\s*(\d+)/.exec(shape)![1])
  const oldColumn = Number(/<x:Column>\s*(\d+)/.exec(shape)![1])
  // The replacements below have one group each, so for row 5 the `$15` is read as group one
  // followed by a 5.
  if (oldRow === row && oldColumn === column) return shape
  return shape
    .replace(/(<x:Row>\s*)\d+/, `$1${row}`)
    .replace(/(<x:Column>\s*)\d+/, `$1${column}`)
    .replace(/(<x:Anchor>)([^<]*)/, (_, start: string, anchor: string) => {
      const places = anchor.split(',').map(Number)
      const moved = places.map((place, index) => {
        // The anchor holds columns at 0 and 4, rows at 2 and 6, and distances within those cells
        // between them. Moving from row 1 to row 4 turns "2, 15, 0, 10, 4, 15, 4, 4" into "2, 15,
        // 3, 10, 4, 15, 7, 4". Places that would fall before the sheet's edge become 0.
        if (index === 0 || index === 4) return Math.max(0, place + column - oldColumn)
        return index === 2 || index === 6 ? Math.max(0, place + row - oldRow) : place
      })
      return start + moved.join(', ')
    })
}

function newBox(id: number, row: number, column: number): string {
  // The box starts one column to the right and one row above its cell, two columns wide and up to
  // four rows high. For row 0 the top stays at 0 and doesn't become -1.
  const anchor = [column + 1, 15, Math.max(0, row - 1), 10, column + 3, 15, row + 3, 4].join(', ')
  return (
    `<v:shape id="_x0000_s${id}" type="#_x0000_t202" style="position:absolute;margin-left:60pt;margin-top:2pt;width:108pt;` +
    'height:60pt;z-index:1;visibility:hidden" fillcolor="#ffffe1" o:insetmode="auto"><v:fill color2="#ffffe1"/>' +
    '<v:shadow color="black" obscured="t"/><v:path o:connecttype="none"/><v:textbox style="mso-direction-alt:auto">' +
    '<div style="text-align:left"></div></v:textbox><x:ClientData ObjectType="Note"><x:MoveWithCells/><x:SizeWithCells/>' +
    `<x:Anchor>${anchor}</x:Anchor><x:AutoFill>False</x:AutoFill><x:Row>${row}</x:Row><x:Column>${column}</x:Column>` +
    '</x:ClientData></v:shape>'
  )
}
