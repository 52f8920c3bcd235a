/*
 * Walks a parsed RTF tree once and writes the parts of a Word package as it goes. The constructor
 * reads the tables of fonts, colours, styles and lists first, because the text refers to them by
 * number. Then visit goes through the nodes in order: text becomes runs in the current story,
 * words change the current state or end paragraphs, cells, rows and sections, and groups go to a
 * handler or are left out. Headers, notes, comments and shape texts are read into a story of their
 * own by separate, which puts the outer one back afterwards. Finally, read joins the sections and
 * the collected notes into the package.
 */
import { ConvertError } from '@/ooxml'
import { KernelFailure } from '@/kernels/frame'
import { attribute, content, DocxPackage, MAIN, type Picture, type StoryPart } from '../document/docx-package'
import { floatingDrawing, inlineDrawing, pictureElement, shapeElement } from '../document/drawings'
import { fieldBegin, FORM_PROTECTION } from '../document/form-field'
import { ListSheet } from '../document/lists'
import { type ParagraphFormat, plainParagraph } from '../document/paragraph-format'
import { revisionTag } from '../document/revisions'
import { plainSection, sectionElement, type SectionFormat } from '../document/sections'
import { depthOf, Story } from '../document/story'
import { StyleSheet } from '../document/styles'
import { plainText } from '../document/text-format'
import type { Warnings } from '../warnings'
import { BorderBox } from './border-words'
import { RtfColors, RtfFonts } from './definitions'
import { readFormField } from './form-fields'
import { readListNumbers, readLists } from './list-tables'
import { ParagraphWords } from './paragraph-words'
import { readPicture } from './pictures'
import { RowWords } from './row-words'
import { changeSection } from './section-words'
import { placeOf, shapeProperties } from './shapes'
import { readStyles } from './style-table'
import {
  findGroup,
  groupsOf,
  hasWord,
  isPictureData,
  parseRtf,
  purposeOf,
  type RtfGroup,
  type RtfNode,
  wordValue,
} from './syntax'
import { asWritten, changeText, fontOf, type RtfTextFormat } from './text-words'

/** One section of a document. */
export interface RtfUnit {
  /** From 0. */
  readonly index: number
  /** Whether it has its own pages, headers and footers, or the usual pages of the document. */
  readonly keepsLayout: boolean
}

/** Turns a document, or one unit of it, into the package of a Word document. */
export function convertRtf(bytes: Uint8Array, warnings: Warnings, unit?: RtfUnit): Uint8Array {
  const root = parseRtf(bytes, (place) =>
    warnings.add(
      place === 'end'
        ? 'The file ends early, so its last part may be missing'
        : 'Damaged parts of the file were left out',
    ),
  )
  // Anything that doesn't open with the rtf word is refused before a reader is made; lesser damage
  // only adds warnings.
  if (purposeOf(root).word !== 'rtf') throw ConvertError.malformed('its beginning is missing')
  return new RtfReader(root, warnings).read(unit)
}

/**
 * The looks that hold at one point of the text. Control words change text and paragraph in place,
 * so visit copies both on entering a group; a shared object would let a change inside the group
 * leak out of it.
 */
interface State {
  text: RtfTextFormat
  paragraph: ParagraphFormat
  /** Letters that stand for a special one in programs that don't know it. */
  skipped: number
  /** Inside the instruction of a field. */
  isInstruction: boolean
}

/** Groups that say something about the document; what else begins with a star is left alone. */
const SILENT = new Set([
  'fonttbl',
  'colortbl',
  'stylesheet',
  'info',
  'listtext',
  'pntext',
  'nonesttables',
  'nonshppict',
  'shprslt',
  'objdata',
  'objclass',
  'objname',
  'datafield',
  'formfield',
  'filetbl',
  'revtbl',
  'themedata',
  'tc',
  'tcn',
  'xe',
  'rxe',
  'bxe',
  'ftnsep',
  'ftnsepc',
  'ftncn',
  'aftnsep',
  'aftnsepc',
  'aftncn',
  'template',
  'comment',
  'private',
  'fname',
  'mmathpict',
  'blipuid',
  'picprop',
  'bin',
])
/**
 * Starred groups whose content is still read. The check in group looks at SILENT first, so a word
 * that stood in both sets would be left out.
 */
const OPTIONAL = new Set([
  'fldinst',
  'shppict',
  'shpinst',
  'shptxt',
  'nesttableprops',
  'bkmkstart',
  'bkmkend',
  'annotation',
  'atnid',
  'atnauthor',
  'atrfstart',
  'atrfend',
  'footnote',
  'pn',
  'do',
  'dptxbxtext',
  'ud',
  'result',
  'mmath',
  'moMath',
  'moMathPara',
])
/**
 * The plain and the right-hand words both map to default, so where a section has both, the later
 * one replaces the earlier in its references.
 */
const HEADERS: Readonly<Record<string, readonly [StoryPart, string]>> = {
  header: ['header', 'default'],
  headerr: ['header', 'default'],
  headerl: ['header', 'even'],
  headerf: ['header', 'first'],
  footer: ['footer', 'default'],
  footerr: ['footer', 'default'],
  footerl: ['footer', 'even'],
  footerf: ['footer', 'first'],
}
const LETTERS: Readonly<Record<string, string>> = {
  '~': '\u00a0',
  emdash: '—',
  endash: '–',
  emspace: '\u2003',
  enspace: '\u2002',
  qmspace: '\u2005',
  bullet: '•',
  lquote: '‘',
  rquote: '’',
  ldblquote: '“',
  rdblquote: '”',
  ltrmark: '\u200e',
  rtlmark: '\u200f',
  zwj: '\u200d',
  zwnj: '\u200c',
  zwbo: '\u200b',
  zwnbo: '\u2060',
}
const ELEMENTS: Readonly<Record<string, string>> = {
  tab: '<w:tab/>',
  line: '<w:br/>',
  lbr: '<w:br/>',
  page: '<w:br w:type="page"/>',
  column: '<w:br w:type="column"/>',
  _: '<w:noBreakHyphen/>',
  '-': '<w:softHyphen/>',
}
/**
 * Words that stand for a whole field. They are written with 1 as the result shown until the fields
 * are updated.
 */
const FIELDS: Readonly<Record<string, string>> = { chpgn: 'PAGE', chdate: 'DATE', chtime: 'TIME', sectnum: 'SECTION' }

/**
 * The match is lazy and not global, so it stops at the first closing tag and a replacement takes
 * out one block. The s flag lets it run across line breaks.
 */
const SECTION_PROPERTIES = /<w:sectPr>.*?<\/w:sectPr>/s
/**
 * This one is global: match answers the whole list of references, and replace removes them all.
 */
const HEADER_REFERENCES = /<w:(?:header|footer)Reference [^>]*>/g

class RtfReader {
  private readonly fonts: RtfFonts
  private readonly colors = new RtfColors()
  private readonly styles: StyleSheet
  private readonly lists: ListSheet
  private readonly file = new DocxPackage()
  private readonly borders = new BorderBox()
  private readonly paragraphWords = new ParagraphWords(this.borders)
  /**
   * Section settings of the whole document, filled at the start of read. They are copied into
   * section, never shared with it, so that sectd can go back to them.
   */
  private readonly document = plainSection()
  private section: SectionFormat = plainSection()
  /** Names of the section's headers and footers. */
  private references = ''
  private story: Story
  /**
   * Path of the part being written. Pictures are registered under it, so separate has to change it
   * together with the story.
   */
  private part = MAIN
  private rows = new RowWords(this.borders)
  /**
   * Finished XML of the notes, in the order of their ids; footnotes and endnotes are numbered
   * apart.
   */
  private readonly notes = { footnotes: [] as string[], endnotes: [] as string[], comments: [] as string[] }
  /** Lists without a definition of their own, by how they look. */
  private readonly oldLists = new Map<string, number>()
  /**
   * Whoever atnid and atnauthor named last. It is kept here until the annotation group that
   * follows uses it.
   */
  private author = { id: '', name: '' }
  /** Of changes. */
  private authors: readonly string[] = []
  private drawings = 0
  private headers = 0
  /**
   * Names in the order their bookmarks began; the index is the id in the document.
   */
  private bookmarks: string[] = []
  private hasEvenHeaders = false
  private state: State

  constructor(
    private readonly root: RtfGroup,
    private readonly warnings: Warnings,
  ) {
    // The order matters from here on: styles and lists are built with the fonts and colours, and
    // the story with the styles. The plain state needs the first font, and the names in revtbl are
    // decoded with that state, so that table comes last.
    const isMac = root.nodes.some((node) => node.kind === 'word' && node.word === 'mac')
    // A missing or zero code page falls back to Mac Roman (10000) if the file says mac, otherwise
    // to Windows Western (1252).
    this.fonts = new RtfFonts(wordValue(root, 'ansicpg') || (isMac ? 10_000 : 1252), wordValue(root, 'deff'))
    const table = (word: string, read: (group: RtfGroup) => void) => {
      for (const group of groupsOf(root)) if (purposeOf(group).word === word) read(group)
    }
    table('fonttbl', (group) => this.fonts.read(group))
    table('colortbl', (group) => this.colors.read(group))
    this.styles = new StyleSheet(this.fonts, this.colors, this.fonts.first)
    table('stylesheet', (group) => readStyles(group, this.fonts, this.styles))
    this.lists = new ListSheet(this.fonts, this.colors)
    table('listtable', (group) => readLists(group, this.fonts, this.lists))
    table('listoverridetable', (group) => readListNumbers(group, this.lists))
    this.story = new Story(this.styles, this.colors)
    this.state = this.plainState()
    table(
      'revtbl',
      (group) => (this.authors = groupsOf(group).map((one) => this.plainText(one.nodes).replace(/;\s*$/, ''))),
    )
  }

  private plainState(): State {
    return { text: plainText(this.fonts.first), paragraph: plainParagraph(), skipped: 1, isInstruction: false }
  }

  read(unit?: RtfUnit): Uint8Array {
    // The words at the top level are read once ahead of the text, so that the first section and
    // each later sectd start from the document's own page settings.
    for (const node of this.root.nodes) {
      if (node.kind === 'word') changeSection(this.document, node.word, node.value, true)
    }
    this.section = { ...this.document }
    // The last paragraph may have no closing par, so its looks have to come back from visit, which
    // has by then restored the outer state.
    const { paragraph, text } = this.visit(this.root.nodes)
    const sections = this.story.finishSections(paragraph, text)
    // The last section has no sect word to write its properties. They are added to the end of its
    // text, where Word expects those of the final section.
    const last = sectionElement(this.section, this.references)
    const body = unit ? this.unitBody(unit, sections.with(-1, sections.at(-1)! + last)) : sections.join('') + last
    const { footnotes, endnotes, comments } = this.notes
    // The separators take the ids -1 and 0, which leaves 1 and up for the real notes.
    const separators = [
      '<w:footnote w:type="separator" w:id="-1"><w:p><w:r><w:separator/></w:r></w:p></w:footnote>',
      '<w:footnote w:type="continuationSeparator" w:id="0"><w:p><w:r><w:continuationSeparator/></w:r></w:p></w:footnote>',
    ].join('')
    if (footnotes.length) this.file.story('footnotes', this.file.pathFor('footnotes'), separators + footnotes.join(''))
    if (endnotes.length) {
      this.file.story(
        'endnotes',
        this.file.pathFor('endnotes'),
        separators.replaceAll('footnote', 'endnote') + endnotes.join(''),
      )
    }
    if (comments.length) this.file.story('comments', this.file.pathFor('comments'), comments.join(''))
    // The lists and the even-header flag are read here because the text can still add to them:
    // old-style lists are made on the way, and so is the flag.
    return this.file.finish({
      body,
      styles: this.styles.toXml(),
      numbering: this.lists.toXml(),
      settings:
        `${hasWord(this.root, 'formprot') ? FORM_PROTECTION : ''}${this.hasEvenHeaders ? '<w:evenAndOddHeaders/>' : ''}` +
        `<w:defaultTabStop w:val="${Math.max(1, wordValue(this.root, 'deftab') ?? 720)}"/>`,
      properties: this.properties(),
    })
  }

  /**
   * Cuts one section out of the finished body. The index counts from 0 and the message from 1, so
   * index 4 in a document of four sections reports section 5 as not found.
   */
  private unitBody({ index, keepsLayout }: RtfUnit, sections: readonly string[]): string {
    const section = sections[index]
    if (section === undefined) throw new KernelFailure('NotFound', `The document has no section ${index + 1}.`)
    const [properties] = section.match(SECTION_PROPERTIES)!
    const text = section.replace(SECTION_PROPERTIES, '')
    // Without its layout, the section gets the document's page settings and no headers or footers.
    if (!keepsLayout) return text + sectionElement(this.document, '')
    // A section without a header has that of the one before it.
    const references = new Map(
      sections
        .slice(0, index + 1)
        .flatMap((one) => one.match(SECTION_PROPERTIES)![0].match(HEADER_REFERENCES) ?? [])
        .map((reference) => [reference.replace(/ r:id="[^"]*"/, ''), reference]),
    )
    // The map is keyed by the reference without its id, so a later header of the same kind and
    // type replaces an earlier one. If section 0 has a default header and footer and section 1
    // only a default header, section 1 ends up with its own header and the footer of section 0.
    // They go right after the opening tag because references come first in sectPr.
    return (
      text +
      properties.replace(HEADER_REFERENCES, '').replace('<w:sectPr>', (tag) => tag + [...references.values()].join(''))
    )
  }

  private properties(): ReadonlyMap<string, string> {
    const info = findGroup(this.root, 'info')
    const names = {
      title: 'dc:title',
      subject: 'dc:subject',
      author: 'dc:creator',
      keywords: 'cp:keywords',
      doccomm: 'dc:description',
    }
    const found = new Map<string, string>()
    for (const [word, name] of Object.entries(names)) {
      const text = info && findGroup(info, word)
      if (text) found.set(name, this.plainText(text.nodes))
    }
    const made = info && findGroup(info, 'creatim')
    if (made) {
      const [year, ...rest] = ['yr', 'mo', 'dy', 'hr', 'min'].map((word) => wordValue(made, word) ?? 0) as [
        number,
        ...number[],
      ]
      // Padding gives the fixed width a W3C date needs: year 2003, month 4, day 7, hour 9 and
      // minute 5 become 2003-04-07T09:05:00Z. Years up to 1900, and a missing year, which counts
      // as 0, give no date.
      const [month, day, hour, minute] = rest.map((part) => String(part).padStart(2, '0'))
      if (year > 1900) found.set('dcterms:created', `${year}-${month}-${day}T${hour}:${minute}:00Z`)
    }
    return found
  }

  /** The letters of a group, whatever they look like. */
  private plainText(nodes: readonly RtfNode[]): string {
    let text = ''
    let skipped = 0
    for (const node of nodes) {
      if (node.kind === 'text') {
        text += this.fonts.decode(node.bytes.subarray(skipped), fontOf(this.state.text))
        skipped = 0
      } else if (node.kind === 'group') text += purposeOf(node).isOptional ? '' : this.plainText(node.nodes)
      else if (node.word === 'u') {
        text += String.fromCharCode((node.value ?? 0) & 0xffff)
        skipped = this.state.skipped
      } else text += LETTERS[node.word] ?? ''
    }
    return text
  }

  /** Reads the content of a group, whose looks end with it, and answers the last ones. */
  private visit(nodes: readonly RtfNode[]): State {
    const outer = this.state
    // Work goes on in a copy, and the outer state is put back at the end, which is how the looks
    // of a group end with it.
    this.state = { ...outer, text: { ...outer.text }, paragraph: { ...outer.paragraph } }
    let skipped = 0
    let half = ''
    for (const node of nodes) {
      if (node.kind === 'text') {
        const bytes = node.bytes.subarray(skipped)
        skipped = Math.max(0, skipped - node.bytes.length)
        if (bytes.length && !isPictureData(bytes)) this.letters(bytes)
      } else if (skipped > 0) skipped--
      else if (node.kind === 'group') this.group(node)
      else if (node.word === 'u') {
        // RTF writes these numbers as signed 16-bit values, and the mask turns them back: -10179
        // becomes 0xD83D, a first half that is held, and -8704 becomes 0xDE00. Both are then
        // written together as one letter, since half a letter is not valid in XML.
        const unit = String.fromCharCode((node.value ?? 0) & 0xffff)
        // Rare letters come in two halves.
        if (unit >= '\ud800' && unit < '\udc00') half = unit
        else {
          this.write(half + unit)
          half = ''
        }
        skipped = this.state.skipped
      } else this.word(node.word, node.value)
    }
    const last = this.state
    this.state = outer
    return last
  }

  private get look(): string {
    return this.styles.text(asWritten(this.state.text), this.state.paragraph)
  }

  private get change(): string {
    // Text that was both inserted and deleted is marked as deleted. An empty answer means no
    // tracked change.
    const { isDeleted, isInserted, deletedBy, deletedOn, insertedBy, insertedOn } = this.state.text
    if (!isDeleted && !isInserted) return ''
    const [author, date] = isDeleted ? [deletedBy, deletedOn] : [insertedBy, insertedOn]
    return revisionTag({ kind: isDeleted ? 'del' : 'ins', author: this.authors[author ?? 0], date })
  }

  private letters(bytes: Uint8Array): void {
    const font = fontOf(this.state.text)
    // Letters of a symbol font have no meaning outside it, so they are written as codes with the
    // name of the font: the byte 0xB7 becomes F0B7. Spaces stay ordinary text.
    if (!this.fonts.isSymbolic(font)) return this.write(this.fonts.decode(bytes, font))
    const name = this.fonts.nameOf(font)
    for (const byte of bytes) {
      if (byte === 0x20) this.write(' ')
      else
        this.story.text(
          this.look,
          `<w:sym w:font="${name}" w:char="F0${byte.toString(16).padStart(2, '0').toUpperCase()}"/>`,
          this.change,
        )
    }
  }

  private write(text: string): void {
    // Word takes field instructions from instrText and shows t as text, so the element follows the
    // state. Without the preserve mark, spaces at either end would be lost.
    const name = this.state.isInstruction ? 'instrText' : 't'
    this.story.text(this.look, `<w:${name} xml:space="preserve">${content(text)}</w:${name}>`, this.change)
  }

  private word(word: string, value: number | undefined): void {
    const { state, story } = this
    const { paragraph, text } = state
    // Fixed letters, elements and fields come first, then the words that end or reset something,
    // and last the readers of formats, which are asked in turn until one accepts the word.
    if (LETTERS[word]) return this.write(LETTERS[word]!)
    if (ELEMENTS[word]) return story.text(this.look, ELEMENTS[word]!, this.change)
    if (FIELDS[word]) {
      return story.add(
        `<w:fldSimple w:instr="${FIELDS[word]}"><w:r><w:rPr>${this.look}</w:rPr><w:t>1</w:t></w:r></w:fldSimple>`,
      )
    }
    switch (word) {
      case 'par':
        return story.endParagraph(this.listed(paragraph), text)
      case 'pard':
        state.paragraph = plainParagraph()
        return
      case 'plain':
        state.text = plainText(this.fonts.first)
        return
      case 'uc':
        // A uc without a number means 1 and a negative one counts as 0. The count lasts until the
        // end of the group, like the other looks.
        state.skipped = Math.max(0, value ?? 1)
        return
      case 'cell':
        return story.endCell(this.listed(paragraph), text, 1)
      case 'nestcell':
        // A nested cell is at least at depth 2, even if its paragraph says 1 or nothing; a
        // paragraph at depth 3 stays at 3.
        return story.endCell(this.listed(paragraph), text, Math.max(2, depthOf(paragraph)))
      case 'row':
        return story.endRow(this.rows.shape, paragraph, text, 1)
      case 'nestrow':
        return story.endRow(this.rows.shape, paragraph, text, Math.max(2, depthOf(paragraph)))
      case 'sect':
        // The properties belong to the section that ends here, so they are written before the
        // references are cleared. The page settings themselves carry on into the next section
        // until sectd resets them.
        story.endParagraph(this.listed(paragraph), text, sectionElement(this.section, this.references))
        this.references = ''
        return
      case 'sectd':
        this.section = { ...this.document }
        return
    }
    if (changeText(text, word, value) || this.paragraphWords.change(paragraph, word, value)) return
    // The row reader accepts unknown words too if they begin like table words, so those never
    // reach the borders or the section.
    if (this.rows.change(word, value) || this.borders.change(word, value)) return
    changeSection(this.section, word, value)
  }

  /** Numbers that no list has would make the document damaged. */
  private listed(paragraph: ParagraphFormat): ParagraphFormat {
    if (paragraph.list === undefined || this.lists.has(paragraph.list)) return paragraph
    // The list is left out of a copy; the paragraph in the state keeps its number.
    const { list: _, ...rest } = paragraph
    return rest
  }

  private group(group: RtfGroup): void {
    const { word, isOptional } = purposeOf(group)
    // A star marks a group that a reader may pass over if it doesn't know the word. Unknown groups
    // without a star fall through to the default below, and their text is kept.
    if (SILENT.has(word) || (isOptional && !OPTIONAL.has(word) && !HEADERS[word])) return
    if (HEADERS[word]) return this.header(group, ...HEADERS[word]!)
    switch (word) {
      case 'field':
        return this.field(group)
      case 'fldinst':
        return this.inside({ isInstruction: true }, group)
      case 'footnote':
        return this.note(group)
      case 'annotation':
        return this.comment(group)
      case 'atnid':
        this.author.id = this.plainText(group.nodes).trim()
        return
      case 'atnauthor':
        this.author.name = this.plainText(group.nodes).trim()
        return
      case 'atrfstart':
      case 'atrfend': {
        const number = Number.parseInt(this.plainText(group.nodes), 10)
        const name = word === 'atrfstart' ? 'commentRangeStart' : 'commentRangeEnd'
        // These numbers are the ones that comment reads from atnref, which ties the range to its
        // comment. Without a number, no mark is written.
        if (Number.isFinite(number)) this.story.add(`<w:${name} w:id="${number}"/>`)
        return
      }
      case 'bkmkstart':
      case 'bkmkend':
        return this.bookmark(this.plainText(group.nodes).trim(), word === 'bkmkstart')
      case 'pict':
        return this.picture(group)
      case 'shpinst':
        return this.shape(group)
      case 'dptxbxtext':
        // Text boxes of the nineties: their text stays where they are anchored.
        this.warnings.add('Old text boxes became ordinary paragraphs')
        this.visit(group.nodes)
        return
      case 'nesttableprops': {
        // The properties of a nested row come after its cells, while the outer row may already be
        // described. A fresh RowWords keeps that outer description intact. The nestrow word is
        // filtered out because the row is ended by hand below, once its shape is complete;
        // otherwise it would end twice.
        const outer = this.rows
        this.rows = new RowWords(this.borders)
        const depth = depthOf(this.state.paragraph)
        this.visit(group.nodes.filter((node) => node.kind !== 'word' || node.word !== 'nestrow'))
        this.story.endRow(this.rows.shape, this.state.paragraph, this.state.text, Math.max(2, depth))
        this.rows = outer
        return
      }
      case 'pn':
        return this.oldList(group)
      case 'upr': {
        // The same text twice: for older programs, then as it is.
        const exact = findGroup(group, 'ud')
        // Reading both versions would repeat the text, so the ud group is taken alone when there
        // is one.
        this.visit(exact?.nodes ?? group.nodes)
        return
      }
      default:
        this.visit(group.nodes)
        return
    }
  }

  private inside(change: Partial<State>, { nodes }: RtfGroup): void {
    // The change also holds in groups further down, since visit copies the whole state. That keeps
    // nested pieces of a field instruction from turning into visible text.
    const outer = this.state
    this.state = { ...outer, ...change }
    this.visit(nodes)
    this.state = outer
  }

  private field(group: RtfGroup): void {
    const mark = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`
    const [instruction, result] = [findGroup(group, 'fldinst'), findGroup(group, 'fldrslt')]
    // Word needs begin, separate and end in this order, so all three are written even if the
    // instruction or the result is missing. The instruction goes through group, which marks it as
    // such, while the result is visited as ordinary text.
    this.story.add(fieldBegin(instruction && readFormField(instruction, (nodes) => this.plainText(nodes))))
    if (instruction) this.group(instruction)
    this.story.add(mark('separate'))
    if (result) this.visit(result.nodes)
    this.story.add(mark('end'))
  }

  /** Reads text that flows by itself. */
  private separate({ nodes }: RtfGroup, part: string, first = ''): string {
    const outer = { state: this.state, story: this.story, part: this.part, rows: this.rows }
    this.state = { ...this.plainState(), skipped: outer.state.skipped }
    this.story = new Story(this.styles, this.colors)
    this.rows = new RowWords(this.borders)
    this.part = part
    // The number mark of a note has to stand before its text, inside the first paragraph.
    if (first) this.story.add(first)
    const last = this.visit(nodes)
    const text = this.story.finish(this.listed(last.paragraph), last.text)
    ;({ state: this.state, story: this.story, part: this.part, rows: this.rows } = outer)
    return text
  }

  private header(group: RtfGroup, kind: StoryPart, type: string): void {
    const path = this.file.pathFor(kind, ++this.headers)
    // The text is read first, as an argument, with the path as its part, so that pictures in a
    // header belong to that header and not to the main text.
    const id = this.file.story(kind, path, this.separate(group, path))
    // A section can have one reference for each kind and type, so an earlier one is taken out
    // before the new one is added.
    const before = new RegExp(`<w:${kind}Reference w:type="${type}"[^>]*>`)
    this.references = `${this.references.replace(before, '')}<w:${kind}Reference w:type="${type}" r:id="${id}"/>`
    if (type === 'even') this.hasEvenHeaders = true
  }

  private note(group: RtfGroup): void {
    const isEnd = group.nodes.some((node) => node.kind === 'word' && node.word === 'ftnalt')
    const [list, name] = isEnd ? [this.notes.endnotes, 'endnote'] : [this.notes.footnotes, 'footnote']
    const id = list.length + 1
    // The empty entry reserves the id before the text is read. With two notes present this one
    // takes 3, and a note of the same kind met inside its text takes 4 instead of 3 again.
    list.push('')
    const raised = '<w:rPr><w:vertAlign w:val="superscript"/></w:rPr>'
    const number = `<w:r>${raised}<w:${name}Ref/></w:r>`
    const text = this.separate(group, this.file.pathFor(isEnd ? 'endnotes' : 'footnotes'), number)
    list[id - 1] = `<w:${name} w:id="${id}">${text}</w:${name}>`
    this.story.add(`<w:r>${raised}<w:${name}Reference w:id="${id}"/></w:r>`)
  }

  private comment(group: RtfGroup): void {
    const reference = findGroup(group, 'atnref')
    const number = reference ? Number.parseInt(this.plainText(reference.nodes), 10) : Number.NaN
    // Comments without a usable number count from 10000, so the fourth one in the list gets 10003,
    // well away from the usual small numbers.
    const id = Number.isFinite(number) ? number : 10_000 + this.notes.comments.length
    const text = this.separate(group, this.file.pathFor('comments'))
    const { id: initials, name } = this.author
    this.notes.comments.push(
      `<w:comment w:id="${id}" w:author="${attribute(name || initials || '?')}" w:initials="${attribute(initials)}">${text}</w:comment>`,
    )
    this.story.add(`<w:r><w:commentReference w:id="${id}"/></w:r>`)
  }

  private bookmark(name: string, isStart: boolean): void {
    // An end looks for the latest start of the same name, so a name used twice closes its newer
    // bookmark. An end without a start is dropped, as it would have no id to refer to.
    let id = this.bookmarks.lastIndexOf(name)
    if (isStart) id = this.bookmarks.push(name) - 1
    else if (id < 0) return
    this.story.add(
      isStart
        ? `<w:bookmarkStart w:id="${id}" w:name="${attribute(name).slice(0, 40)}"/>`
        : `<w:bookmarkEnd w:id="${id}"/>`,
    )
  }

  private place({ width, height }: { readonly width: number; readonly height: number }, name: string) {
    // One counter serves the main text, headers and notes alike, so that no two drawings share an
    // id.
    const id = ++this.drawings
    return { id, name: `${name} ${id}`, width, height }
  }

  private pictureOf(group: RtfGroup): Picture | undefined {
    const picture = readPicture(group)
    if (!picture) this.warnings.add('Pictures of kinds that aren’t supported were left out')
    return picture
  }

  private picture(group: RtfGroup): void {
    const picture = this.pictureOf(group)
    // The warning has already been given by pictureOf, and the text goes on without the picture.
    if (!picture) return
    const placed = this.place(picture, 'Picture')
    const drawing = inlineDrawing(placed, pictureElement(placed, this.file.picture(picture, this.part), picture))
    this.story.add(`<w:r>${drawing}</w:r>`)
  }

  private shape(instance: RtfGroup): void {
    const { texts, groups } = shapeProperties(instance)
    const place = placeOf(instance, texts)
    const text = findGroup(instance, 'shptxt')
    const inner = groups.get('pib')
    const picture = inner && this.pictureOf(inner)
    const placed = this.place(place, picture ? 'Picture' : 'Shape')
    // A picture takes precedence over the text of a shape, which is read only when there is none.
    // Reading goes on in the current part, since the text of a shape has no file of its own.
    const drawn = picture
      ? pictureElement(placed, this.file.picture(picture, this.part), picture)
      : shapeElement(placed, texts, text && this.separate(text, this.part))
    if (drawn) this.story.add(`<w:r>${floatingDrawing(placed, place, drawn)}</w:r>`)
    else this.warnings.add('Drawn shapes were left out')
  }

  private oldList(group: RtfGroup): void {
    const has = (word: string) => group.nodes.some((node) => node.kind === 'word' && node.word === word)
    const textOf = (word: string) => {
      const found = findGroup(group, word)
      return found ? this.plainText(found.nodes) : ''
    }
    const isBullet = has('pnlvlblt')
    // Old lists that are neither bullets nor simple numbers leave the paragraph as it is.
    if (!isBullet && !has('pnlvlbody')) return
    const font = wordValue(group, 'pnf')
    const before = textOf('pntxtb')
    // Symbol fonts keep their letters in the private range from 0xF000, so the byte 0xB7 becomes
    // U+F0B7.
    const symbol = before && this.fonts.isSymbolic(font) ? String.fromCharCode(0xf000 | this.symbolOf(group)) : before
    // The position in this list is the number of the format, from 0 for decimal, so the order must
    // not change. With none of the words found, -1 is raised to 0.
    const kind = ['pndec', 'pnucrm', 'pnlcrm', 'pnucltr', 'pnlcltr'].findIndex(has)
    const level = {
      kind: isBullet ? 23 : Math.max(0, kind),
      start: wordValue(group, 'pnstart') ?? 1,
      text: isBullet ? symbol || '•' : `${before}%1${textOf('pntxta')}`,
      ...(isBullet ? { look: plainText(font) } : {}),
    }
    // Paragraphs with equal settings share one list, so their numbers run on instead of starting
    // again. With "(" before and ")" after, the text of the level is "(%1)".
    const key = JSON.stringify(level)
    if (!this.oldLists.has(key)) this.oldLists.set(key, this.lists.addOwn([level]))
    // The pn group is handled without a copy of the state, so this change outlasts it and reaches
    // the paragraph around it.
    this.state.paragraph.list = this.oldLists.get(key)!
    this.state.paragraph.level = 0
  }

  private symbolOf(group: RtfGroup): number {
    // The raw byte is needed here, because decoding would turn it into an ordinary letter. An
    // empty or missing text gives the bullet 0xB7.
    const found = findGroup(group, 'pntxtb')?.nodes.find((node) => node.kind === 'text')
    return found?.kind === 'text' ? (found.bytes[0] ?? 0xb7) : 0xb7
  }
}
