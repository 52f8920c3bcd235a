import { EditablePart } from '@/ooxml'
import {
  type InlineNode,
  type NoteSeparator,
  type NoteSeparators,
  withTablesOfLines,
  type WordNote,
} from '@/word/model'
import { NAMESPACES } from '../package/new-package'
import type { NoteKind } from '../read/notes'
import { openPart } from '../read/context'
import { parseElement, type XmlElement } from '../xml/element'
import { BlockWriter } from './block-writer'
import { type NoteNumbers, PartWriter, type SaveContext } from './part-writer'
import { withNoteSource } from './kept-source'
import { saysTheSame } from './source'
import { bodyOf, richTextBlocks } from './rich-text'

const TYPES = 'application/vnd.openxmlformats-officedocument.wordprocessingml'

/** The notes of one kind with what parts them from the text. */
export interface NotesOfKind {
  readonly notes: readonly WordNote[]
  readonly separators: NoteSeparators | undefined
}

const separator = (kind: NoteKind, type: string, id: number, element: string) =>
  `<w:${kind} w:type="${type}" w:id="${id}"><w:p><w:r><w:${element}/></w:r></w:p></w:${kind}>`

/** The first paragraph up to its text. Its properties may have earlier ones inside them. */
const START = /<w:p\b[^>]*>(?:<w:pPr>(?:<w:pPr>[\s\S]*?<\/w:pPr>|(?!<\/w:pPr>)[\s\S])*<\/w:pPr>)?/

/** The number of a note in its text, with the look that it has there. */
const NUMBER = /<w:r\b[^>]*>(?:<w:rPr>(?:(?!<\/w:rPr>)[\s\S])*<\/w:rPr>)?<w:(?:foot|end)noteRef\/><\/w:r>/

/** `source` is the note as it was read. */
function writeNote(part: PartWriter, kind: NoteKind, note: WordNote, numbers: NoteNumbers, source: string): string {
  const { customMark, labelSeparator } = note
  const mark: InlineNode = {
    id: `${note.id} mark`,
    type: 'text',
    text: customMark ?? '',
    format: { superscript: true },
  }
  // Notes of other programs may have nothing between their number and their text.
  const gap = labelSeparator && { tab: '\t', space: ' ' }[labelSeparator]
  const space: InlineNode[] = gap ? [{ id: `${note.id} gap`, type: 'text', text: gap, format: {} }] : []
  const lines = bodyOf(note)
  const blocks = richTextBlocks(lines, note.id, customMark === undefined ? space : [mark, ...space])
  const xml = BlockWriter.writeLines(
    part,
    lines.length > 0 ? lines : [{ runs: [] }],
    blocks,
    withTablesOfLines(lines, blocks),
  )
  // The note's number stands before everything else in its first paragraph.
  const usual = `<w:r><w:rPr><w:vertAlign w:val="superscript"/></w:rPr><w:${kind}Ref/></w:r>`
  const reference = NUMBER.exec(source)?.[0] ?? usual
  const withMark = customMark === undefined ? xml.replace(START, (start) => start + reference) : xml
  return `<w:${kind} w:id="${numbers.of(note.id)}">${withMark}</w:${kind}>`
}

const SEPARATORS = ['separator', 'continuationSeparator', 'continuationNotice'] as const
/** Numbers of separators that a document didn't have; real notes count from one. */
const SEPARATOR_IDS = { separator: -1, continuationSeparator: 0, continuationNotice: -2 }

/** The line or text between a page and its notes. */
function writeSeparator(
  part: PartWriter,
  kind: NoteKind,
  type: (typeof SEPARATORS)[number],
  id: string,
  content: NoteSeparator | undefined,
) {
  const { line = true, paragraphs = [] } = content ?? {}
  const rule = line && type !== 'continuationNotice' ? `<w:p><w:r><w:${type}/></w:r></w:p>` : ''
  const text = paragraphs.length > 0 ? BlockWriter.write(part, richTextBlocks(paragraphs, `${kind} ${type}`)) : ''
  return `<w:${kind} w:type="${type}" w:id="${id}">${rule + text || '<w:p/>'}</w:${kind}>`
}

/** The number that a note has in the opened file. One that was converted since has none among its new like. */
const readNumber = (kind: NoteKind, { id }: WordNote): string | undefined =>
  id.startsWith(`word-${kind}-`) ? id.slice(`word-${kind}-`.length) : undefined

/**
 * The numbers of notes rise in their order, because some programs find the text of a mark by it. Those of a file whose notes
 * are still the same stay.
 */
export function risingNumbers(
  numbers: NoteNumbers,
  notes: readonly WordNote[],
  original: readonly WordNote[],
  taken: readonly string[],
): NoteNumbers {
  const isSame = notes.length === original.length && notes.every(({ id }, index) => id === original[index]!.id)
  const now = notes.map(({ id }) => Number(numbers.of(id)))
  if (isSame || now.every((number, index) => index === 0 || number > now[index - 1]!)) return numbers
  const rising = new Map<string, string>()
  let number = 0
  for (const { id } of notes) {
    do number++
    while (taken.includes(String(number)))
    rising.set(id, String(number))
  }
  return { of: (id) => rising.get(id) ?? numbers.of(id) }
}

/** Notes of the opened file whose marks have to say another number now. */
export const renumberedNotes = (kind: NoteKind, notes: readonly WordNote[], numbers: NoteNumbers): readonly string[] =>
  notes.flatMap((note) => ((readNumber(kind, note) ?? numbers.of(note.id)) === numbers.of(note.id) ? [] : [note.id]))

/** The notes of a part in the order of their numbers. */
function inOrder(text: string, kind: NoteKind, numbers: readonly string[]): string {
  const placeOf = ({ attributes }: XmlElement) => numbers.indexOf(attributes['w:id']!)
  const notes = parseElement(text).children.filter((one) => one.name === `w:${kind}` && placeOf(one) >= 0)
  const sorted = notes.toSorted((one, other) => placeOf(one) - placeOf(other))
  let out = ''
  let at = 0
  for (const [index, { start, end }] of notes.entries()) {
    out += text.slice(at, start) + text.slice(sorted[index]!.start, sorted[index]!.end)
    at = end
  }
  return out + text.slice(at)
}

/** New and changed notes in their part, which is made when the document had none. */
export function writeNotes(
  save: SaveContext,
  mainPath: string,
  kind: NoteKind,
  { notes, separators }: NotesOfKind,
  { notes: original, separators: originalSeparators }: NotesOfKind,
): void {
  const { editor, file } = save
  const known = file.relatedPart(mainPath, `${kind}s`)
  const path = known ?? `word/${kind}s.xml`
  const source = openPart(file, path)
  const empty = `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n<w:${kind}s${NAMESPACES}>${separator(kind, 'separator', -1, 'separator')}${separator(kind, 'continuationSeparator', 0, 'continuationSeparator')}</w:${kind}s>`
  const text = source.source === '' ? empty : source.source
  const part = new PartWriter(save, path, text, source.relationships)
  const edited = new EditablePart(text)
  const { root } = edited
  const numbers = kind === 'footnote' ? save.footnotes : save.endnotes
  const before = new Map(original.map((note) => [note.id, note]))
  const elements = new Map(root.children.map((element) => [element.attributes['w:id'], element]))
  const sources = new Map(parseElement(text).children.map((element) => [element.attributes['w:id'], element]))
  for (const note of notes) {
    const element = elements.get(readNumber(kind, note))
    if (before.get(note.id) === note && !save.isDirtyNote(note)) {
      const number = numbers.of(note.id)
      if (element && element.attributes['w:id'] !== number) element.set('w:id', number)
      continue
    }
    const place = element && sources.get(element.attributes['w:id'])
    const source = place ? text.slice(place.start, place.end) : ''
    const xml = writeNote(part, kind, note, numbers, source)
    const known = before.get(note.id)
    const kept =
      place && known && known.customMark === note.customMark && known.labelSeparator === note.labelSeparator
        ? withNoteSource(source, xml, bodyOf(known), bodyOf(note))
        : xml
    if (element) root.replace(element, kept)
    else root.insert(xml)
  }
  for (const type of SEPARATORS) {
    if (saysTheSame(separators?.[type], originalSeparators?.[type])) continue
    const element = root.children.find((one) => one.attributes['w:type'] === type)
    const id = element?.attributes['w:id'] ?? String(SEPARATOR_IDS[type])
    const xml = writeSeparator(part, kind, type, id, separators?.[type])
    if (element) root.replace(element, xml)
    else root.insert(xml)
  }
  const kept = new Set(notes.map((note) => note.id))
  for (const note of original) {
    const element = kept.has(note.id) ? undefined : elements.get(readNumber(kind, note))
    if (element) root.drop(element)
  }
  const written = edited.write().replace(new RegExp(`<(?:[\\w.-]+:)?${kind}s\\b[^>]*>`), (root) => part.startTag(root))
  const content = inOrder(
    written,
    kind,
    notes.map(({ id }) => numbers.of(id)),
  )
  if (known) editor.write(path, content)
  else {
    editor.add({ path, contentType: `${TYPES}.${kind}s+xml`, content })
    editor.relate(mainPath, `${kind}s`, path)
  }
}
