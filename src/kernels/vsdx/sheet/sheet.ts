/*
 * Turns the XML of a Visio part into plain sheets of attributes, cells, sections and rows, with
 * nested shapes, marked texts and connects built on top. The readers pass one scanner along, so
 * each reads its attributes before it moves on to children, and consumes its own element so that
 * the caller's loop can go on behind it. `readContentsInSteps` drives this for a page or master
 * and pauses after each child of an outer `Shapes` element; `readContents` does the same in one
 * go. Equal cells are shared objects, even between drawings, and so must not be changed.
 */
import { finish, type Steps } from '@/kernels/frame'
import { officeNamespace, XmlScanner } from '@/ooxml'

/** One value of a sheet. A formula "Inh" marks a value that was inherited when the file was written. */
export interface Cell {
  /**
   * Undefined when the file gives no `V`, or when a non-empty `E` stands beside it; what `V` says
   * is dropped then.
   */
  readonly value: string | undefined
  readonly formula: string | undefined
  /** In which people see the value: "MM", "DATE", "STR". */
  readonly unit?: string
}

export interface Row {
  /** Name or number. */
  readonly key: string
  /** What a geometry row draws. */
  readonly type?: string
  /**
   * A deleted row stays in its section with this flag, so whoever walks the rows has to check it.
   */
  readonly isDeleted: boolean
  readonly cells: ReadonlyMap<string, Cell>
}

export interface Section {
  readonly isDeleted: boolean
  readonly cells: ReadonlyMap<string, Cell>
  /**
   * In the order of the file. Of rows with the same key the last one counts, at the place of the
   * first.
   */
  readonly rows: ReadonlyMap<string, Row>
}

/** What shapes, pages, masters and styles are made of. Lengths are inches, angles radians. */
export interface Sheet {
  readonly attributes: Readonly<Record<string, string>>
  readonly cells: ReadonlyMap<string, Cell>
  /** By name; there are several outlines, "Geometry0", "Geometry1" and so on. */
  readonly sections: ReadonlyMap<string, Section>
}

/** Where a format of text begins, a stretch of characters, or a field with the text that it last showed. */
export type TextMark =
  | string
  | { readonly kind: 'cp' | 'pp' | 'tp'; readonly row: string }
  | { readonly kind: 'fld'; readonly row: string; readonly text: string }

export interface ForeignData {
  readonly type: string
  readonly relationshipId: string | undefined
}

export interface ShapeSheet extends Sheet {
  /**
   * 0 where the attribute is missing or isn't a number.
   */
  readonly id: number
  readonly shapes: readonly ShapeSheet[]
  /** Numbers of the master's shapes that this instance doesn't have. */
  readonly withoutMembers?: ReadonlySet<number>
  /**
   * Undefined without a `Text` element, but an empty list for an empty one.
   */
  readonly text: readonly TextMark[] | undefined
  readonly foreign: ForeignData | undefined
  /** Its place in the part's text. */
  readonly start: number
  readonly end: number
}

export interface Connect {
  readonly fromSheet: number
  /** "BeginX" or "EndX". */
  readonly fromCell: string
  readonly toSheet: number
  readonly toCell: string
  readonly start: number
  readonly end: number
}

export const VISIO_NAMESPACE = 'http://schemas.microsoft.com/office/visio/2012/main'
const RELATIONSHIPS = officeNamespace('r')

/** Names of drawings come without a prefix, whatever the file writes; relationship ids are `r:id`. */
export const visioPrefixes = {
  [VISIO_NAMESPACE]: '',
  'http://schemas.microsoft.com/office/visio/2011/1/core': '',
  [RELATIONSHIPS]: 'r',
}

export const openVisioXml = (source: string | Uint8Array): XmlScanner =>
  new XmlScanner(source, { prefixes: visioPrefixes })

export function attributesOf(xml: XmlScanner): Record<string, string> {
  const attributes: Record<string, string> = {}
  for (let i = 0; i < xml.attributeCount; i++) attributes[xml.attributeName(i)] = xml.attributeValue(i)
  return attributes
}

/**
 * One empty map stands in for all that have no cells or sections, which saves a map for each row.
 * `addCell` recognizes it by identity, and nothing may ever be written to it.
 */
const NOTHING: ReadonlyMap<string, never> = new Map<string, never>()
const knownCells = new Map<string, Cell>()

/** Many cells of a drawing say the same. */
function readCell(xml: XmlScanner): Cell {
  const value = xml.attribute('E') ? undefined : xml.attribute('V')
  const formula = xml.attribute('F')
  const unit = xml.attribute('U')
  // XML can't contain the character NUL, so "a" and "bc" never make the same key as "ab" and "c".
  const key = `${value}\0${formula}\0${unit}`
  const known = knownCells.get(key)
  if (known) return known
  // Keeps the cache from growing without end. Cells already handed out stay valid; later ones just
  // aren't shared with them.
  if (knownCells.size > 20_000) knownCells.clear()
  const cell = { value, formula, ...(unit !== undefined && { unit }) }
  knownCells.set(key, cell)
  return cell
}

/**
 * Callers must keep the returned map: the first cell replaces `NOTHING` by a new map, and later
 * cells are added to that same map. A repeated name overwrites the earlier cell.
 */
function addCell(cells: ReadonlyMap<string, Cell>, xml: XmlScanner): ReadonlyMap<string, Cell> {
  const own = cells === NOTHING ? new Map<string, Cell>() : (cells as Map<string, Cell>)
  own.set(xml.attribute('N') ?? '', readCell(xml))
  return own
}

function readRow(xml: XmlScanner, index: number): Row {
  // A row with neither name nor number is known by how many rows were kept before it: after two
  // others its key is "2".
  const key = xml.attribute('N') ?? xml.attribute('IX') ?? String(index)
  const type = xml.attribute('T')
  const isDeleted = xml.attribute('Del') === '1'
  let cells: ReadonlyMap<string, Cell> = NOTHING
  // Taken before the loop, since the scanner's own depth changes while it walks through the
  // children.
  const { depth } = xml
  while (xml.nextChild(depth)) if (xml.name === 'Cell') cells = addCell(cells, xml)
  return { key, ...(type !== undefined && { type }), isDeleted, cells }
}

function readSection(xml: XmlScanner): [key: string, section: Section] {
  const name = xml.attribute('N') ?? ''
  // Outlines share one name and are told apart by `IX`: 1 gives "Geometry1", none gives
  // "Geometry0". Other sections go by name alone, so a second one of the same name replaces the
  // first.
  const key = name === 'Geometry' ? `Geometry${xml.attribute('IX') ?? 0}` : name
  const isDeleted = xml.attribute('Del') === '1'
  let cells: ReadonlyMap<string, Cell> = NOTHING
  const rows = new Map<string, Row>()
  const { depth } = xml
  while (xml.nextChild(depth)) {
    if (xml.name === 'Cell') cells = addCell(cells, xml)
    else if (xml.name === 'Row') {
      const row = readRow(xml, rows.size)
      rows.set(row.key, row)
    }
  }
  return [key, { isDeleted, cells, rows }]
}

/** At the start of any sheet element; `other` is told of children that are neither cells nor sections. */
export function readSheet(xml: XmlScanner, other?: (name: string) => void): Sheet {
  // Has to come before the loop, which moves the scanner away from the start tag.
  const attributes = attributesOf(xml)
  let cells: ReadonlyMap<string, Cell> = NOTHING
  let sections: Map<string, Section> | undefined
  const { depth } = xml
  while (xml.nextChild(depth)) {
    if (xml.name === 'Cell') cells = addCell(cells, xml)
    else if (xml.name === 'Section') {
      const [key, section] = readSection(xml)
      ;(sections ??= new Map()).set(key, section)
    } else other?.(xml.name)
  }
  return { attributes, cells, sections: sections ?? NOTHING }
}

/**
 * Keeps characters and marks in the order of the file, as a format holds from its mark onwards.
 * "ab", a `cp` with `IX` 1 and "cd" become "ab", the mark for row "1", and "cd".
 */
function readText(xml: XmlScanner): TextMark[] {
  const depth = xml.depth
  const marks: TextMark[] = []
  while (xml.next()) {
    // End tags of marks inside the text are not less deep than its start, so only the text's own
    // end tag stops the loop.
    if (xml.kind === 'end' && xml.depth < depth) break
    if (xml.kind === 'text' || xml.kind === 'cdata') {
      const text = xml.characters
      // Characters and CDATA that follow each other become one string, so two strings never stand
      // side by side.
      if (typeof marks.at(-1) === 'string') marks[marks.length - 1] += text
      else marks.push(text)
    } else if (xml.kind === 'start' && xml.name === 'fld') {
      // The row is read before the text, because `readText` moves the scanner past the start tag.
      marks.push({ kind: 'fld', row: xml.attribute('IX') ?? '0', text: xml.readText() })
    } else if (xml.kind === 'start' && (xml.name === 'cp' || xml.name === 'pp' || xml.name === 'tp')) {
      marks.push({ kind: xml.name, row: xml.attribute('IX') ?? '0' })
    }
  }
  return marks
}

const MOST_LEVELS = 64

/**
 * Calls itself for groups by way of `readSheet`, `readShapes` and `addShape`. Shapes directly on a
 * page are level 1, so level 64 is still read and level 65 throws, before the recursion can
 * exhaust the stack.
 */
function readShape(xml: XmlScanner, level: number): ShapeSheet {
  if (level > MOST_LEVELS) throw new RangeError(`Shapes are nested more than ${MOST_LEVELS} levels deep`)
  const start = xml.start
  const shapes: ShapeSheet[] = []
  const withoutMembers = new Set<number>()
  let text: TextMark[] | undefined
  let foreign: ForeignData | undefined
  // `readSheet` runs the loop over the children and hands over those it doesn't know; the callback
  // reads them with the same scanner and fills the variables above before the sheet is returned.
  const sheet = readSheet(xml, (name) => {
    if (name === 'Shapes') readShapes(xml, shapes, level + 1, withoutMembers)
    else if (name === 'Text') text = readText(xml)
    else if (name === 'ForeignData') {
      const type = xml.attribute('ForeignType') ?? ''
      let relationshipId: string | undefined
      const { depth } = xml
      while (xml.nextChild(depth)) if (xml.name === 'Rel') relationshipId = xml.attribute('r:id')
      foreign = { type, relationshipId }
    }
  })
  // `xml.end` is read only here, when all children are consumed; `start` had to be saved before
  // them.
  return {
    ...sheet,
    id: Number(sheet.attributes.ID) || 0,
    shapes,
    ...(withoutMembers.size && { withoutMembers }),
    text,
    foreign,
    start,
    end: xml.end,
  }
}

function readShapes(xml: XmlScanner, shapes: ShapeSheet[], level: number, withoutMembers?: Set<number>): void {
  const { depth } = xml
  while (xml.nextChild(depth)) addShape(xml, shapes, level, withoutMembers)
}

/**
 * Ignores all but `Shape` elements. A group collects the numbers of deleted members; at the top
 * level no set is passed, and such marks are dropped.
 */
function addShape(xml: XmlScanner, shapes: ShapeSheet[], level: number, withoutMembers?: Set<number>): void {
  if (xml.name !== 'Shape') return
  // Only a mark, whose number stands for none.
  if (xml.attribute('Del') === '1') withoutMembers?.add(Number(xml.attribute('MasterShape')))
  else shapes.push(readShape(xml, level))
}

/** What a page or a master holds. */
export interface SheetContents {
  readonly shapes: readonly ShapeSheet[]
  readonly connects: readonly Connect[]
}

export const readContents = (source: string | Uint8Array): SheetContents => finish(readContentsInSteps(source))

export function* readContentsInSteps(source: string | Uint8Array): Steps<SheetContents> {
  const xml = openVisioXml(source)
  const shapes: ShapeSheet[] = []
  const connects: Connect[] = []
  // `addShape` consumes a shape with everything in it, so nested `Shapes` elements don't turn up
  // in this loop again.
  while (xml.next()) {
    if (xml.kind !== 'start') continue
    if (xml.name === 'Shapes') {
      const { depth } = xml
      while (xml.nextChild(depth)) {
        addShape(xml, shapes, 1)
        yield
      }
    } else if (xml.name === 'Connect') connects.push(readConnect(xml))
  }
  return { shapes, connects }
}

function readConnect(xml: XmlScanner): Connect {
  const start = xml.start
  // A missing sheet number becomes NaN, which equals no shape's id, whereas missing cell names
  // become empty.
  const { FromSheet, FromCell = '', ToSheet, ToCell = '' } = attributesOf(xml)
  xml.skip()
  return {
    fromSheet: Number(FromSheet),
    fromCell: FromCell,
    toSheet: Number(ToSheet),
    toCell: ToCell,
    start,
    end: xml.end,
  }
}

export const NO_CONTENTS: SheetContents = { shapes: [], connects: [] }
