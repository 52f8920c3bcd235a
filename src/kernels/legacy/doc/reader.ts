import { type CompoundFileReader, ConvertError } from '@/ooxml'
import { attribute, content, DocxPackage, MAIN, type Picture, type StoryPart } from '../document/docx-package'
import { floatingDrawing, inlineDrawing, pictureElement, type ShapePlace, shapeElement } from '../document/drawings'
import { fieldBegin, FORM_PROTECTION, type FormFieldFacts, formFieldOf } from '../document/form-field'
import { ListSheet } from '../document/lists'
import type { ParagraphFormat } from '../document/paragraph-format'
import { revisionTag } from '../document/revisions'
import { plainSection, sectionElement, type SectionFormat } from '../document/sections'
import { depthOf, Story } from '../document/story'
import { StyleSheet } from '../document/styles'
import type { TextFormat } from '../document/text-format'
import type { Warnings } from '../warnings'
import { docColors } from './colors'
import { DocDrawings } from './drawings'
import { DocFile, readPlaces, readTexts, T, type TextPart, utf16, viewOf } from './file'
import { readFormField } from './form-fields'
import { readLists } from './list-tables'
import { changeParagraph } from './paragraph-properties'
import { propertiesOf, type Property } from './properties'
import { rowOf } from './row-properties'
import { changeSection } from './section-properties'
import { DocStyles } from './style-table'
import { changeText } from './text-properties'

/** Turns a document of Word 97 to 2003 into the package of a newer one. */
export function convertDoc(storage: CompoundFileReader, warnings: Warnings): Uint8Array {
  return new DocReader(new DocFile(storage, storage.readStream('WordDocument')), warnings).read()
}

const TEXTS: Readonly<Record<string, string>> = {
  '\t': '<w:tab/>',
  '\v': '<w:br/>',
  '\f': '<w:br w:type="page"/>',
  '\u000e': '<w:br w:type="column"/>',
  '\u001e': '<w:noBreakHyphen/>',
  '\u001f': '<w:softHyphen/>',
}
/** Where a field begins, where its code ends, and where it does. */
const FIELD_MARKS = ['\u0013', '\u0014', '\u0015']
/** Of fields to fill in. */
const LONGEST_CODE = 200
/** The number of the style that tables have without another one. */
const USUAL_TABLE = 11

const RAISED = '<w:rPr><w:vertAlign w:val="superscript"/></w:rPr>'

interface Notes {
  readonly element: 'footnote' | 'endnote' | 'comment'
  readonly part: TextPart
  /** Places in the text, and where each one's own text begins. */
  readonly places: ReadonlyMap<number, number>
  readonly starts: readonly number[]
  readonly items: readonly Uint8Array[]
}

class DocReader {
  private readonly elsewhere: Uint8Array
  private readonly fonts: { nameOf(number: number | undefined): string | undefined }
  private readonly looks: DocStyles
  private readonly styles: StyleSheet
  private readonly lists: ListSheet
  private readonly package = new DocxPackage()
  private readonly drawings: DocDrawings
  private readonly notes: readonly Notes[]
  /** Elements that stand before a letter, such as marks of bookmarks. */
  private readonly marks = new Map<number, string[]>()
  private readonly written = { footnote: [] as string[], endnote: [] as string[], comment: [] as string[] }
  private readonly authors: readonly string[]
  /** Who changed texts. */
  private readonly editors: readonly string[]
  private count = 0
  private readLetters = 0

  constructor(
    private readonly file: DocFile,
    private readonly warnings: Warnings,
  ) {
    this.elsewhere = file.stream('Data')
    const names = readFonts(file.part(T.fonts))
    this.fonts = { nameOf: (number) => (names[number ?? -1] ? attribute(names[number!]!) : undefined) }
    this.looks = new DocStyles(file.part(T.styles), this.elsewhere)
    this.styles = new StyleSheet(this.fonts, docColors, this.looks.firstFont)
    this.looks.write(this.styles)
    this.lists = new ListSheet(this.fonts, docColors)
    readLists(file, this.lists)
    this.drawings = new DocDrawings(file, warnings)
    this.notes = [
      this.notesOf('footnote', 'footnotes', T.footnotePlaces, T.footnoteTexts, 2),
      this.notesOf('endnote', 'endnotes', T.endnotePlaces, T.endnoteTexts, 2),
      this.notesOf('comment', 'comments', T.commentPlaces, T.commentTexts, 30),
    ]
    this.authors = readAuthors(file.part(T.authors))
    this.editors = readTexts(file.part(T.editors))
    this.readBookmarks()
  }

  private notesOf(element: Notes['element'], part: TextPart, places: number, texts: number, size: number): Notes {
    const { places: at, items } = readPlaces(this.file.part(places), size)
    const starts = readPlaces(this.file.part(texts), 0).places
    return { element, part, places: new Map(items.map((_, index) => [at[index]!, index])), starts, items }
  }

  private readBookmarks(): void {
    const names = readTexts(this.file.part(T.bookmarkNames))
    const { places, items } = readPlaces(this.file.part(T.bookmarkStarts), 4)
    const ends = readPlaces(this.file.part(T.bookmarkEnds), 0).places
    const mark = (place: number, element: string) => this.marks.set(place, [...(this.marks.get(place) ?? []), element])
    items.forEach((item, index) => {
      const end = ends[viewOf(item).getUint16(0, true)]
      if (names[index] === undefined || end === undefined) return
      mark(places[index]!, `<w:bookmarkStart w:id="${index}" w:name="${attribute(names[index]!)}"/>`)
      mark(end, `<w:bookmarkEnd w:id="${index}"/>`)
    })
  }

  read(): Uint8Array {
    const sections = this.sections()
    const settings = this.file.part(T.settings)
    const body = this.flow(this.file.startOf('body'), this.file.endOf('body'), MAIN, sections)
    const separators = [
      '<w:footnote w:type="separator" w:id="-1"><w:p><w:r><w:separator/></w:r></w:p></w:footnote>',
      '<w:footnote w:type="continuationSeparator" w:id="0"><w:p><w:r><w:continuationSeparator/></w:r></w:p></w:footnote>',
    ].join('')
    const write = (part: StoryPart, before: string, items: readonly string[]) => {
      if (items.length) this.package.story(part, this.package.pathFor(part), before + items.join(''))
    }
    write('footnotes', separators, this.written.footnote)
    write('endnotes', separators.replaceAll('footnote', 'endnote'), this.written.endnote)
    write('comments', '', this.written.comment)
    // Bits of their own say that only comments or tracked changes are allowed.
    const isForm = ((settings[7] ?? 0) & 0x42) === 0x02 && !((settings[6] ?? 0) & 0x10)
    const tab = settings.length >= 12 ? viewOf(settings).getUint16(10, true) : 720
    return this.package.finish({
      body: body + (sections.at(-1)?.element ?? sectionElement(plainSection(), '')),
      styles: this.styles.toXml(),
      numbering: this.lists.toXml(),
      settings: `${isForm ? FORM_PROTECTION : ''}${(settings[0] ?? 0) & 1 ? '<w:evenAndOddHeaders/>' : ''}<w:defaultTabStop w:val="${tab || 720}"/>`,
      properties: this.file.summary,
    })
  }

  /** Each section's properties, with the place where it ends. Its headers and footers are written before. */
  private sections(): { readonly end: number; readonly element: string }[] {
    const { places, items } = readPlaces(this.file.part(T.sections), 12)
    const headers = readPlaces(this.file.part(T.headers), 0).places
    const start = this.file.startOf('headers')
    const references = new Map<string, string>()
    return items.map((item, index) => {
      const format: SectionFormat = plainSection()
      const place = viewOf(item).getInt32(2, true)
      if (place >= 0 && place + 2 <= this.file.main.length) {
        const length = viewOf(this.file.main).getUint16(place, true)
        const list = this.file.main.subarray(place + 2, place + 2 + length)
        for (const one of propertiesOf(list, this.elsewhere)) changeSection(format, one)
      }
      HEADERS.forEach(([kind, type], position) => {
        // The first six texts are lines above notes.
        const [from, to] = [headers[6 + index * 6 + position], headers[7 + index * 6 + position]]
        if (from === undefined || to === undefined || to - from < 2) return
        const path = this.package.pathFor(kind, ++this.count)
        const id = this.package.story(kind, path, this.flow(start + from, this.endIn('headers', to), path))
        references.set(`${kind} ${type}`, `<w:${kind}Reference w:type="${type}" r:id="${id}"/>`)
      })
      return { end: places[index + 1]!, element: sectionElement(format, [...references.values()].join('')) }
    })
  }

  /** Where a text of a part ends, before its last mark. */
  private endIn(part: TextPart, place: number): number {
    return Math.min(this.file.startOf(part) + place - 1, this.file.endOf(part))
  }

  /** Reads the text from one place to another. `first` stands before it. */
  private flow(
    start: number,
    end: number,
    part: string,
    sections: readonly { end: number; element: string }[] = [],
    first = '',
  ): string {
    const { text } = this.file
    // Each text is read once; damaged files may say otherwise, and texts in one another.
    this.readLetters += Math.max(0, end - start)
    if (this.readLetters > text.length * 2 + 1000) throw ConvertError.malformed('its texts lie in one another')
    const story = new Story(this.styles, docColors)
    const ends = new Map(sections.slice(0, -1).map((section) => [section.end - 1, section.element]))
    const fields: boolean[] = []
    let last: { paragraph: ParagraphFormat; letters: TextFormat } | undefined
    if (first) story.add(first)
    for (let at = start; at < end;) {
      let mark = at
      while (mark < end && text[mark] !== '\r' && text[mark] !== '\u0007' && !ends.has(mark)) mark++
      const { style, properties } = this.file.paragraphAt(Math.min(mark, end - 1))
      const changes = [...propertiesOf(properties, this.elsewhere)]
      const base = this.looks.look(style)
      const paragraph = { ...base.paragraph }
      for (const one of changes) changeParagraph(paragraph, one)
      if (paragraph.list !== undefined && !this.lists.has(paragraph.list)) delete paragraph.list
      while (at < mark) at = this.letters(story, at, mark, part, paragraph, base.text, fields)
      const letters = this.lookAt(Math.min(mark, end - 1), base.text).text
      last = { paragraph, letters }
      at = mark + 1
      for (const element of this.marks.get(mark) ?? []) story.add(element)
      if (mark >= end) break
      this.endParagraph(story, text[mark]!, paragraph, letters, changes, ends.get(mark))
    }
    const { paragraph = this.looks.look(0).paragraph, letters = this.looks.look(0).text } = last ?? {}
    return story.finish(paragraph, letters)
  }

  private endParagraph(
    story: Story,
    mark: string,
    paragraph: ParagraphFormat,
    letters: TextFormat,
    changes: readonly Property[],
    section: string | undefined,
  ): void {
    const has = (code: number) => changes.some((one) => one.code === code && one.value !== 0)
    const depth = depthOf(paragraph)
    // In tables that stand in cells, marks of cells and rows are ordinary ones with a property.
    const isRow = mark === '\u0007' ? has(0x2417) : has(0x244c)
    const isCell = mark === '\u0007' || has(0x244b)
    if (section !== undefined) story.endParagraph(paragraph, letters, section)
    else if (isRow) story.endRow(this.rowOf(changes), paragraph, letters, Math.max(1, depth))
    else if (isCell) story.endCell(paragraph, letters, Math.max(1, depth))
    else story.endParagraph(paragraph, letters)
  }

  private rowOf(changes: readonly Property[]) {
    const style = changes.find(({ code }) => code === 0x563a)?.value ?? USUAL_TABLE
    return rowOf([...this.looks.rows(style), ...changes])
  }

  private lookAt(place: number, style: TextFormat) {
    const { properties, end } = this.file.letterAt(place)
    const changes = [...propertiesOf(properties, this.elsewhere)]
    const text = { ...style }
    const own = changes.find(({ code }) => code === 0x4a30)
    if (own) {
      this.looks.addLetters(text, own.value)
      text.style = own.value
    }
    const before = { ...text }
    for (const one of changes) changeText(text, one, before)
    return { text, changes, end }
  }

  /** The tag of a revision that these properties tell of. */
  private revisionIn(changes: readonly Property[]): string {
    const find = (wanted: number) => changes.find(({ code }) => code === wanted)?.value
    const isDeleted = Boolean(find(0x0800))
    if (!isDeleted && !find(0x0801)) return ''
    const [author, date] = isDeleted ? [find(0x4863), find(0x6864)] : [find(0x4804), find(0x6805)]
    return revisionTag({ kind: isDeleted ? 'del' : 'ins', author: this.editors[author ?? 0], date })
  }

  /** Writes letters that look the same, and gives the place after them. */
  private letters(
    story: Story,
    start: number,
    end: number,
    part: string,
    paragraph: ParagraphFormat,
    style: TextFormat,
    fields: boolean[],
  ): number {
    const { text: format, changes, end: change } = this.lookAt(start, style)
    const look = this.styles.text(format, paragraph)
    const stop = Math.min(end, change)
    const revision = this.revisionIn(changes)
    const isSpecial = changes.some(({ code, value }) => code === 0x0855 && value !== 0)
    const symbol = changes.find(({ code }) => code === 0x6a09)
    let plain = ''
    const flush = () => {
      const name = fields.at(-1) ? 'instrText' : 't'
      if (plain) story.text(look, `<w:${name} xml:space="preserve">${content(plain)}</w:${name}>`, revision)
      plain = ''
    }
    for (let at = start; at < stop; at++) {
      const letter = this.file.text[at]!
      const marks = this.marks.get(at)
      if (marks) {
        flush()
        for (const mark of marks) story.add(mark)
      }
      const note = this.notes.find(({ places }) => places.has(at))
      const isMark = letter < ' ' || (isSpecial && letter === '(')
      if (!isMark && !note) {
        plain += letter
        continue
      }
      flush()
      if (note && part === MAIN) this.note(story, note, note.places.get(at)!, letter)
      else if (FIELD_MARKS.includes(letter)) this.field(story, at, fields)
      else if (letter === '(' && symbol) {
        const view = viewOf(symbol.data)
        const code = view.getUint16(2, true).toString(16).toUpperCase().padStart(4, '0')
        story.text(look, `<w:sym w:font="${this.fonts.nameOf(view.getUint16(0, true)) ?? 'Symbol'}" w:char="${code}"/>`)
      } else if (letter === '(') plain += letter
      else if (letter === '\u0001') this.picture(story, changes, part)
      else if (letter === '\u0008' && isSpecial) this.shape(story, at, part)
      else if (TEXTS[letter]) story.text(look, TEXTS[letter]!, revision)
    }
    flush()
    return Math.max(stop, start + 1)
  }

  private field(story: Story, at: number, fields: boolean[]): void {
    const letter = this.file.text[at]
    const type = letter === '\u0013' ? 'begin' : letter === '\u0014' ? 'separate' : 'end'
    if (type !== 'begin' && !fields.length) return
    if (type === 'begin') fields.push(true)
    else if (type === 'separate') fields[fields.length - 1] = false
    else fields.pop()
    story.add(type === 'begin' ? fieldBegin(this.formField(at)) : `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`)
  }

  /** What is known of a field to fill in stands behind a mark in its code. */
  private formField(begin: number): FormFieldFacts | undefined {
    const { text } = this.file
    const ends = FIELD_MARKS.map((mark) => text.indexOf(mark, begin + 1)).filter((at) => at >= 0)
    const code = text.slice(begin + 1, Math.min(begin + LONGEST_CODE, ...ends))
    const plain = formFieldOf(code)
    const mark = code.indexOf('\u0001')
    if (!plain || mark < 0) return plain
    const { changes } = this.lookAt(begin + 1 + mark, this.looks.look(0).text)
    const location = changes.find(({ code: number }) => number === 0x6a03)?.value
    return (location !== undefined && readFormField(this.elsewhere, location)) || plain
  }

  private note(story: Story, { element, part, starts, items }: Notes, index: number, letter: string): void {
    const list = this.written[element]
    const id = list.length + 1
    const [from, to] = [starts[index], starts[index + 1]]
    if (from === undefined || to === undefined) return
    const start = this.file.startOf(part)
    const isComment = element === 'comment'
    const number = isComment || letter > ' ' ? '' : `<w:r>${RAISED}<w:${element}Ref/></w:r>`
    const text = this.flow(start + from, this.endIn(part, to), `word/${element}s.xml`, [], number)
    const item = items[index]!
    const initials = isComment ? utf16(item.subarray(2, 2 + Math.min(viewOf(item).getUint16(0, true), 9) * 2)) : ''
    const author = isComment ? (this.authors[viewOf(item).getUint16(20, true)] ?? initials) : ''
    const facts = isComment ? ` w:author="${attribute(author || '?')}" w:initials="${attribute(initials)}"` : ''
    list.push(`<w:${element} w:id="${id}"${facts}>${text}</w:${element}>`)
    const own = letter > ' ' ? `<w:t>${content(letter)}</w:t>` : ''
    const custom = own ? ' w:customMarkFollows="1"' : ''
    story.add(`<w:r>${isComment ? '' : RAISED}<w:${element}Reference w:id="${id}"${custom}/>${own}</w:r>`)
  }

  private place({ width, height }: { readonly width: number; readonly height: number }, name: string) {
    const id = ++this.count
    return { id, name: `${name} ${id}`, width, height }
  }

  private picture(story: Story, changes: readonly Property[], part: string): void {
    const location = changes.find(({ code }) => code === 0x6a03)
    // Data of form fields and links look the same from outside.
    if (!location || changes.some(({ code, value }) => code === 0x0806 && value !== 0)) return
    const picture = this.drawings.inline(this.elsewhere, location.value)
    if (!picture) return
    const placed = this.place(picture, 'Picture')
    story.add(`<w:r>${inlineDrawing(placed, this.pictureContent(placed, picture, part))}</w:r>`)
  }

  private pictureContent(placed: ReturnType<DocReader['place']>, picture: Picture, part: string): string {
    return pictureElement(placed, this.package.picture(picture, part), picture)
  }

  private shape(story: Story, at: number, part: string): void {
    const isMain = at < this.file.endOf('body')
    if (!isMain && (at < this.file.startOf('headers') || at >= this.file.endOf('headers'))) return
    const found = this.drawings.shapesAt(isMain ? at : at - this.file.startOf('headers'), isMain)
    for (const { place, properties, picture, box, art } of found) {
      const placed = this.place(place, picture ? 'Picture' : 'Shape')
      const text = box === undefined ? art && artText(art, place, properties) : this.boxText(box, isMain, part)
      const drawn = picture
        ? this.pictureContent(placed, { ...picture, width: place.width, height: place.height }, part)
        : shapeElement(placed, art ? new Map([...properties, ['fFilled', '0'], ['fLine', '0']]) : properties, text)
      if (drawn) story.add(`<w:r>${floatingDrawing(placed, place, drawn)}</w:r>`)
      else this.warnings.add('Drawn shapes were left out')
    }
  }

  private boxText(index: number, isMain: boolean, part: string): string {
    const { places } = readPlaces(this.file.part(isMain ? T.boxTexts : T.headerBoxTexts), 22)
    const [from, to] = [places[index], places[index + 1]]
    const kind = isMain ? 'boxes' : 'headerBoxes'
    const start = this.file.startOf(kind)
    return from === undefined || to === undefined ? '<w:p/>' : this.flow(start + from, this.endIn(kind, to), part)
  }
}

/** Letters drawn as a shape become letters about as large as the shape. */
function artText(text: string, { width, height }: ShapePlace, properties: ReadonlyMap<string, string>): string {
  const size = Math.round(Math.min(height / 10, (width / 10 / Math.max(1, text.length)) * 1.6))
  const color = Number(properties.get('fillColor') ?? 0) & 0xffffff
  const hex = docColors.hex(((color & 255) << 16) | (color & 0xff00) | (color >> 16))
  const look = `<w:rPr><w:color w:val="${hex}"/><w:sz w:val="${Math.max(8, Math.min(size, 3276))}"/></w:rPr>`
  return `<w:p><w:pPr><w:jc w:val="center"/></w:pPr><w:r>${look}<w:t xml:space="preserve">${content(text)}</w:t></w:r></w:p>`
}

const HEADERS = [
  ['header', 'even'],
  ['header', 'default'],
  ['footer', 'even'],
  ['footer', 'default'],
  ['header', 'first'],
  ['footer', 'first'],
] as const

/** The name stands behind forty bytes about the font. */
function readFonts(table: Uint8Array): string[] {
  if (table.length < 4) return []
  const names: string[] = []
  let at = 4
  for (let count = viewOf(table).getUint16(0, true); count > 0 && at < table.length; count--) {
    const length = table[at]!
    names.push(utf16(table.subarray(at + 40, at + 1 + length)).split('\0')[0]!)
    at += 1 + length
  }
  return names
}

function readAuthors(table: Uint8Array): string[] {
  const names: string[] = []
  for (let at = 0; at + 2 <= table.length;) {
    const length = viewOf(table).getUint16(at, true) * 2
    names.push(utf16(table.subarray(at + 2, at + 2 + length)))
    at += 2 + length
  }
  return names
}
