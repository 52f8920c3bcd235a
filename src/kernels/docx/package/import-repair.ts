import { finish, type Steps } from '@/kernels/frame'
import { OpenXmlPackage, PackageEditor } from '@/ooxml'
import type { ImportRepair } from '@/word/session/model'
import { parseElement, type XmlElement } from '../xml/element'

export interface RepairedPackage {
  readonly repairsApplied: readonly ImportRepair[]
  readonly bytes: Uint8Array
}

interface Splice {
  readonly start: number
  readonly end: number
  readonly xml: string
}

const COLORS: Readonly<Record<string, readonly string[]>> = {
  'w:color': ['w:val'],
  'w:shd': ['w:fill', 'w:color'],
  'w:top': ['w:color'],
  'w:bottom': ['w:color'],
  'w:left': ['w:color'],
  'w:right': ['w:color'],
}

const isColor = (value: string) => value === 'auto' || /^[0-9a-f]{6}$/i.test(value)

/** What would keep a main part's content from being read whole. */
class PartRepair {
  readonly splices: Splice[] = []
  readonly repairs = new Map<string, string>()
  private readonly openRanges = new Map<string, XmlElement>()

  constructor(
    private readonly source: string,
    private readonly notes: NoteIds,
    private readonly mendsColors: boolean,
  ) {}

  visit(element: XmlElement): void {
    const { name, attributes } = element
    if (name === 'w:tc' && !element.children.some((child) => child.name !== 'w:tcPr')) {
      this.mend('emptyCell', 'Cells without a paragraph got an empty one.')
      const isBare = element.contentStart === element.end
      const prefix = /^<((?:[\w.-]+:)?)/.exec(this.source.slice(element.start, element.contentStart))![1]
      const paragraph = `<${prefix}p/>`
      if (isBare) {
        const tag = this.source.slice(element.start, element.end).replace(/\s*\/>$/, '>')
        this.splices.push({ start: element.start, end: element.end, xml: `${tag}${paragraph}</${prefix}tc>` })
      } else this.splices.push({ start: element.contentEnd, end: element.contentEnd, xml: paragraph })
    }
    const known = this.notes[name]
    if (known && !known.has(attributes['w:id'] ?? '')) {
      this.mend('missingNote', 'References to missing notes and comments were removed.')
      this.splices.push({ start: element.start, end: element.end, xml: '' })
    }
    if (name === 'w:bookmarkStart') this.openRanges.set(attributes['w:id'] ?? '', element)
    if (name === 'w:bookmarkEnd' && !this.openRanges.delete(attributes['w:id'] ?? '')) {
      this.mend('unopenedRange', 'Ends of bookmarks without a beginning were removed.')
      this.splices.push({ start: element.start, end: element.end, xml: '' })
    }
    if (this.mendsColors) this.colors(element)
    for (const child of element.children) this.visit(child)
  }

  finish(): void {
    for (const { start, end } of this.openRanges.values()) {
      this.mend('unclosedRange', 'Beginnings of bookmarks without an end were removed.')
      this.splices.push({ start, end, xml: '' })
    }
  }

  private colors({ name, attributes, start, contentStart }: XmlElement): void {
    const wrong = COLORS[name]?.filter((key) => attributes[key] !== undefined && !isColor(attributes[key])) ?? []
    if (wrong.length === 0) return
    this.mend('invalidColor', 'Colours that are none became automatic.')
    let tag = this.source.slice(start, contentStart)
    for (const key of wrong) {
      const local = key.slice(key.indexOf(':') + 1)
      tag = tag.replace(new RegExp(`(\\s(?:[\\w.-]+:)?${local}\\s*=\\s*)(?:"[^"]*"|'[^']*')`), '$1"auto"')
    }
    this.splices.push({ start, end: contentStart, xml: tag })
  }

  private mend(code: string, message: string): void {
    this.repairs.set(code, message)
  }

  get text(): string {
    let out = ''
    let from = 0
    for (const { start, end, xml } of this.splices.sort((a, b) => a.start - b.start)) {
      if (start < from) continue
      out += this.source.slice(from, start) + xml
      from = end
    }
    return out + this.source.slice(from)
  }
}

type NoteIds = Readonly<Record<string, ReadonlySet<string>>>

const EMPTY_CELL = /<\/w:tcPr>\s*<\/w:tc>|<w:tcPr\s*\/>\s*<\/w:tc>|<w:tc(?:\s[^>]*)?(?:\/>|>\s*<\/w:tc>)/
const WRONG_COLOR =
  /<w:(?:color\b[^>]*?\sw:val|(?:shd|top|bottom|left|right)\b[^>]*?\sw:(?:fill|color))\s*=\s*["'](?!(?:auto|[0-9a-f]{6})["'])/i

/** Whether there is surely nothing to mend. Most files are sound, and to parse them only for this takes long. */
function isSound(source: string, notes: NoteIds, mendsColors: boolean): boolean {
  const usesOtherPrefix = !/\sxmlns:w\s*=/.test(source.slice(0, source.indexOf(':body')))
  if (usesOtherPrefix || EMPTY_CELL.test(source) || (mendsColors && WRONG_COLOR.test(source))) return false
  const openRanges = new Set<string>()
  for (const [, name, attributes] of source.matchAll(/<w:(\w+Reference|bookmark\w+)\b([^>]*)>/g)) {
    const id = /\sw:id\s*=\s*["']([^"']*)/.exec(attributes!)?.[1] ?? ''
    if (name === 'bookmarkStart') openRanges.add(id)
    else if (name === 'bookmarkEnd' ? !openRanges.delete(id) : notes[`w:${name}`]?.has(id) === false) return false
  }
  return openRanges.size === 0
}

/** Mends what keeps a document from opening or would lose content. A sound file comes back as it is. */
export const repairImport = (bytes: Uint8Array, mendsColors: boolean): RepairedPackage =>
  finish(repairInSteps(bytes, mendsColors))

export function* repairInSteps(bytes: Uint8Array, mendsColors: boolean): Steps<RepairedPackage> {
  const file = new OpenXmlPackage(bytes)
  const { mainPart } = file
  const source = mainPart && file.load(mainPart)
  if (!mainPart || !source) return { repairsApplied: [], bytes }
  yield
  const ids = (kind: string, name: string) => {
    const path = file.relatedPart(mainPart, kind)
    const text = path && file.load(path)
    const elements = text ? parseElement(text).children : []
    return new Set(elements.filter((one) => one.name === name).map((one) => one.attributes['w:id'] ?? ''))
  }
  const notes: NoteIds = {
    'w:footnoteReference': ids('footnotes', 'w:footnote'),
    'w:endnoteReference': ids('endnotes', 'w:endnote'),
    'w:commentReference': ids('comments', 'w:comment'),
  }
  if (isSound(source, notes, mendsColors)) return { repairsApplied: [], bytes }
  yield
  const root = parseElement(source)
  yield
  const part = new PartRepair(source, notes, mendsColors)
  part.visit(root)
  part.finish()
  if (part.splices.length === 0) return { repairsApplied: [], bytes }
  const editor = new PackageEditor(file, undefined)
  editor.write(mainPart, part.text)
  const repairsApplied = Array.from(part.repairs, ([code, message]) => ({ code, partPath: mainPart, message }))
  return { repairsApplied, bytes: editor.finish() }
}
