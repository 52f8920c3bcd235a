import {
  type EditableElement,
  editableFragment,
  EditablePart,
  newEditableElement,
  parsingXmlElement,
  tag,
} from '@/ooxml'
import { SheetEditor, shapesIn } from './sheet-editor'
import {
  gluedShape,
  type Point,
  type VsdxConnector,
  type VsdxElement,
  type VsdxImage,
  type VsdxPage,
} from '@/diagram/model'
import { cellsWithControls } from '../read/control-glue'
import { type Frame, pageFrame, placeShape } from '../read/frame'
import { ownSchemeIndex, type Paints } from '../read/paint'
import { type ReadPage, THEME_CELLS } from '../read/page'
import type { ShapeSheet } from '../sheet/sheet'
import { numberOf, type ShapeCells } from '../sheet/shape-cells'
import { isSameScale } from './box-cells'
import type { ConnectorGlue, GlueTarget } from './connector-cells'
import { linkContainers } from './container-links'
import { type ElementContext, type PlainStyle, writeElement } from './element-writer'
import type { Origin } from './origin'

/** What the page's shapes need of the package around them. */
export interface PagePorts {
  readonly pages: readonly VsdxPage[]
  readonly renamed: ReadonlySet<number>
  readonly plainStyle: PlainStyle | undefined
  /** How many inches of paper stand for an inch of the page. */
  readonly scale: number
  picture(image: VsdxImage): { readonly relationshipId: string; readonly svgId?: string; readonly type: string }
  /** This page's own relationship to what another page names by that id. */
  relationOf(page: ReadPage, id: string): string | undefined
  hiddenLayer(): string
  /** This page's own numbers for the layers that shapes of another page name. */
  layersLike(page: ReadPage, members: string): string
  masterOf(masterId: number): ShapeCells | undefined
  readonly paints: Paints
  /** The shape of the file that an element was copied from, with its page. */
  sourceOf(elementId: string): CopySource | undefined
  /** The numbers that shapes of this page got at earlier saves, by element id; new ones are added. */
  readonly numbers: Map<string, number>
}

export interface CopySource {
  readonly page: ReadPage
  readonly element: VsdxElement
  /** As it is written there. */
  readonly text: string
}

const EMPTY_PAGE =
  '<PageContents xmlns="http://schemas.microsoft.com/office/visio/2012/main" ' +
  'xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships" xml:space="preserve"></PageContents>'

/** Writes the shapes of a page into its part. `text` is the part as it was; `read` what was read from it. */
export class PageWriter {
  private readonly source: string
  private readonly frame: Frame
  private readonly pieces = new Map<number, EditableElement>()
  private readonly taken = new Set<number>()
  private readonly known: ReadonlyMap<string, VsdxElement>
  private readonly context: ElementContext
  /** The file's numbers of members of new and copied groups, by those that they have here. */
  private readonly memberNumbers = new Map<number, number>()
  private readonly copiedConnects: EditableElement[] = []
  /** Shapes that stand in groups of the file, and on the page now that those were taken apart: the way to each. */
  private readonly freed: ReadonlyMap<string, readonly VsdxElement[]>
  private readonly freedOrigins = new Map<string, Origin>()
  private highest = 0
  private elements: readonly VsdxElement[] = []

  constructor(
    private readonly page: VsdxPage,
    private readonly read: ReadPage | undefined,
    text: string | undefined,
    private readonly ports: PagePorts,
  ) {
    this.source = text ?? `<?xml version="1.0" encoding="utf-8"?>\n${EMPTY_PAGE}`
    this.frame = pageFrame(page.height, ports.scale)
    this.known = new Map(read?.page.elements.map((element) => [element.id, element]))
    const missing = new Set(page.elements.flatMap(({ id }) => (this.known.has(id) ? [] : id)))
    this.freed = new Map(missing.size ? waysTo(missing, read?.page.elements ?? []) : [])
    for (const id of read?.cells.keys() ?? []) this.take(id)
    for (const number of ports.numbers.values()) this.take(number)
    // Saves of one drawing may overlap, but never give one number twice.
    for (const element of page.elements) this.numberOf(element)
    this.context = {
      pages: ports.pages,
      renamed: ports.renamed,
      plainStyle: ports.plainStyle,
      masterOf: (id) => ports.masterOf(id),
      paints: ports.paints,
      picture: (image) => ports.picture(image),
      hiddenLayer: () => ports.hiddenLayer(),
      controlsOf: (shape) => read && cellsWithControls(read, shape, page.elements),
      newNumber: (wanted) => this.newNumber(wanted),
      numberOfMember: (member) => this.numberOfMember(member),
      glueOf: (connector) => this.glueOf(connector),
      originOf: (member, index, group) => memberOrigin(member, index, group),
    }
  }

  private take(number: number): void {
    this.taken.add(number)
    this.highest = Math.max(this.highest, number)
  }

  private newNumber(wanted: number): number {
    const number = wanted > 0 && !this.taken.has(wanted) ? wanted : this.highest + 1
    this.take(number)
    return number
  }

  private numberOfMember({ id, sourceShapeId }: VsdxElement): number {
    // Only those made here have numbers that nobody else has.
    if (sourceShapeId >= 0) return this.newNumber(sourceShapeId)
    // It may have stood on the page by itself.
    let number = this.memberNumbers.get(sourceShapeId) ?? this.ports.numbers.get(id)
    if (number === undefined) this.memberNumbers.set(sourceShapeId, (number = this.newNumber(-sourceShapeId)))
    return number
  }

  /** The shape's number in the file, the same at every save. */
  private numberOf(element: VsdxElement): number {
    const inFile = this.inFile(element.id)
    if (inFile) return inFile.sourceShapeId
    let number = this.ports.numbers.get(element.id)
    if (number === undefined)
      this.ports.numbers.set(element.id, (number = this.newNumber(Math.abs(element.sourceShapeId))))
    return number
  }

  private inFile(id: string): VsdxElement | undefined {
    return this.known.get(id) ?? this.freed.get(id)?.at(-1)
  }

  /** Nothing for parts that are only written with their group: those of its master, and mirrored ones. */
  private freedOrigin([group, ...members]: readonly VsdxElement[]): Origin | undefined {
    const cells = this.read!.cells.get(group!.sourceShapeId)
    const piece = this.pieces.get(group!.sourceShapeId)
    let origin: Origin | undefined = cells && piece && { element: group!, cells, frame: this.read!.frame, piece }
    for (const member of members) origin &&= memberOrigin(member, -1, origin)
    const isWhole = origin && origin.piece.attributes.MasterShape === undefined
    return isWhole && isSameScale(origin!.frame, this.frame) ? origin : undefined
  }

  /** Without formulas that follow a group which is gone, whose values stay, and in the theme that it wore there. */
  private freedPiece(piece: EditableElement, cells: ShapeCells, groups: readonly VsdxElement[]): EditableElement {
    for (const name of Object.values(THEME_CELLS)) {
      const index = ownSchemeIndex(cells, name)
      if (index !== undefined && index !== numberOf(cells.text(name))) new SheetEditor(piece).set(name, index)
    }
    const names = groups.map(({ sourceShapeId }) => `Sheet.${sourceShapeId}!`)
    const text = piece
      .toString()
      .replace(/<Cell\b[^>]*>/g, (cell) =>
        names.some((name) => cell.includes(name)) ? cell.replace(/\sF\s*=\s*("[^"]*"|'[^']*')/, '') : cell,
      )
    return editableFragment(text)
  }

  private originOf(element: VsdxElement): Origin | undefined {
    const { read } = this
    const freed = this.freedOrigins.get(element.id)
    if (freed?.element.kind === element.kind) return freed
    const known = this.known.get(element.id)
    if (read && known && known.kind === element.kind) {
      const cells = read.cells.get(known.sourceShapeId)
      const piece = this.pieces.get(known.sourceShapeId)
      return cells && piece && { element: known, cells, frame: read.frame, piece }
    }
    return this.copiedOrigin(element)
  }

  /** Copies begin as their source stands in the file, with everything in it that isn't understood here. */
  private copiedOrigin(element: VsdxElement): Origin | undefined {
    const source = this.ports.sourceOf(element.id)
    const cells = source?.page.cells.get(source.element.sourceShapeId)
    if (!source || !cells || source.element.kind !== element.kind) return undefined
    const text = this.withOwnRelations(source)
    if (text === undefined) return undefined
    const numbers = new Map<string, number>()
    const renumber = (piece: EditableElement, number: number) => {
      numbers.set(piece.attributes.ID ?? '', number)
      piece.set('ID', number).set('UniqueID', undefined)
      const layers = source.page === this.read ? undefined : piece.child('Cell', 'N', 'LayerMember')
      if (layers?.attributes.V) layers.set('V', this.ports.layersLike(source.page, layers.attributes.V))
      for (const child of shapesIn(piece.child('Shapes'))) renumber(child, this.newNumber(Number(child.attributes.ID)))
    }
    const copy = editableFragment(text)
    renumber(copy, this.numberOf(element))
    this.noteCopy(source, element, numbers)
    const adapted = copy
      .toString()
      .replace(/Sheet\.(\d+)!/g, (whole, id: string) => (numbers.has(id) ? `Sheet.${numbers.get(id)}!` : whole))
    return { element: source.element, cells, frame: source.page.frame, piece: editableFragment(adapted) }
  }

  /** Connectors inside a copied group hold on to its own members. */
  private noteCopy({ page, element }: CopySource, copy: VsdxElement, numbers: ReadonlyMap<string, number>): void {
    if (copy.kind !== 'shape') return
    const note = (from: VsdxElement, to: VsdxElement) => {
      const number = numbers.get(String(from.sourceShapeId))
      if (number !== undefined) this.memberNumbers.set(to.sourceShapeId, number)
      if (from.kind !== 'image' && to.kind !== 'image') {
        from.children?.forEach((child, i) => to.children?.[i] && note(child, to.children[i]))
      }
    }
    note(element, copy)
    for (const { fromSheet, fromCell, toSheet, toCell } of page.connects) {
      const [from, to] = [numbers.get(String(fromSheet)), numbers.get(String(toSheet))]
      if (from === undefined || to === undefined) continue
      const row = Number(/^Connections\.X(\d+)$/.exec(toCell)?.[1])
      const parts = { FromPart: fromCell.startsWith('Begin') ? 9 : 12, ToPart: row ? 99 + row : 3 }
      const { FromPart, ToPart } = parts
      this.copiedConnects.push(
        newEditableElement('Connect', {
          FromSheet: from,
          FromCell: fromCell,
          FromPart,
          ToSheet: to,
          ToCell: toCell,
          ToPart,
        }),
      )
    }
  }

  /** A shape in this page's groups, or on the page itself, with its number in the file. */
  private glueTarget(id: number | undefined): { readonly shape: VsdxElement; readonly sheet: number } | undefined {
    const shape = gluedShape(this.elements, id)
    if (shape) return { shape, sheet: this.numberOf(shape) }
    const find = (elements: readonly VsdxElement[]): VsdxElement | undefined => {
      for (const element of elements) {
        if (element.sourceShapeId === id) return element
        const found = element.kind === 'shape' && element.children ? find(element.children) : undefined
        if (found) return found
      }
      return undefined
    }
    const member = id === undefined ? undefined : find(this.elements)
    if (!member) return undefined
    const { sourceShapeId: own } = member
    const read = this.read?.cells.has(own) ? own : undefined
    const sheet = this.memberNumbers.get(own) ?? (own < 0 ? this.numberOfMember(member) : read)
    return sheet === undefined ? undefined : { shape: member, sheet }
  }

  /** Pictures and embedded objects are named by relationships of the page; nothing where one leads nowhere. */
  private withOwnRelations({ page, text }: CopySource): string | undefined {
    // Drawn pictures name their second relationship elsewhere.
    let isWhole = page === this.read || !text.includes('QrnSvg')
    const next = text.replace(/<Rel\b[^>]*>/g, (element) => {
      const id = /\sr:id\s*=\s*["']([^"']*)["']/.exec(element)?.[1]
      const own = id === undefined ? undefined : this.ports.relationOf(page, id)
      isWhole &&= own !== undefined
      return element.replace(/(\sr:id\s*=\s*["'])[^"']*/, (_, start: string) => start + own)
    })
    return isWhole ? next : undefined
  }

  private glueOf(connector: VsdxConnector): ConnectorGlue {
    const target = (end: 'from' | 'to'): GlueTarget | undefined => {
      const found = this.glueTarget(connector[`${end}ShapeId`])
      if (!found) return undefined
      const { shape, sheet } = found
      const row = connector[`${end}ConnectionPointIndex`] ?? this.pointRow(shape, connector[`${end}ConnectionPosition`])
      return { sheet, ...(row !== undefined && { row }) }
    }
    const [from, to] = [target('from'), target('to')]
    return { ...(from && { from }), ...(to && { to }) }
  }

  private pointRow(shape: VsdxElement, position: { readonly x: number; readonly y: number } | undefined) {
    if (!position || shape.kind !== 'shape') return undefined
    const row = shape.connectionPoints?.findIndex(
      ({ x, y }) => Math.abs(x - position.x) < 0.001 && Math.abs(y - position.y) < 0.001,
    )
    return row === undefined || row < 0 ? undefined : row
  }

  /** Stops after each shape, for callers that have others to serve. */
  *writing(): Generator<void, string> {
    const { page, read, source } = this
    const part = new EditablePart(source, yield* parsingXmlElement(source))
    const { root } = part
    const before = root.child('Shapes')
    const sheets = shapesIn(before)
    read?.sheets.forEach(({ id }, index) => this.pieces.set(id, sheets[index]!))
    // Before their groups are written without them.
    for (const [id, way] of this.freed) {
      const origin = this.freedOrigin(way)
      if (origin) this.freedOrigins.set(id, origin)
    }
    const written = new Map<number, EditableElement>()
    // Connection points that only a connector names have to be there before it is written.
    const places = gluePlaces(page.elements)
    const elements = page.elements.map((element) => withPoints(element, places.get(element.sourceShapeId)))
    this.elements = elements
    for (const element of elements) {
      const number = this.numberOf(element)
      const piece = writeElement(element, this.frame, number, this.context, this.originOf(element))
      // As text already, so that little is left for the end.
      const whole = piece.isTouched ? editableFragment(piece.write()) : piece
      const freed = this.freedOrigins.get(element.id)
      const groups = this.freed.get(element.id)?.slice(0, -1)
      written.set(number, freed && groups ? this.freedPiece(whole, freed.cells, groups) : whole)
      if (written.size % 16 === 0) yield
    }
    linkContainers(
      { elements: page.elements, numberOf: (element) => this.numberOf(element) },
      { elements: read?.page.elements ?? [], numberOf: ({ sourceShapeId }) => sourceShapeId },
      written,
    )
    const shapes = this.inOrder(elements, written)
    const holder = root.child('Shapes')
    if (holder) holder.setChildren(shapes)
    else if (shapes.length) root.insert(tag('Shapes', {}, shapes.join('')))
    yield
    this.writeConnects(root, elements, read)
    yield
    return part.write()
  }

  /** Shapes that pages leave out, such as guides, stay before the one that followed them. */
  private inOrder(elements: readonly VsdxElement[], written: ReadonlyMap<number, EditableElement>): EditableElement[] {
    const shown = new Set(this.read?.page.elements.map(({ sourceShapeId }) => sourceShapeId))
    const before = new Map<number | undefined, EditableElement[]>()
    let waiting: EditableElement[] = []
    for (const { id } of this.read?.sheets ?? []) {
      if (!shown.has(id)) waiting.push(this.pieces.get(id)!)
      else if (written.has(id)) {
        before.set(id, waiting)
        waiting = []
      }
    }
    const ordered = elements.flatMap((element) => {
      const number = this.numberOf(element)
      return [...(before.get(number) ?? []), written.get(number)!]
    })
    return [...ordered, ...waiting]
  }

  private writeConnects(root: EditableElement, elements: readonly VsdxElement[], read: ReadPage | undefined): void {
    const lines = new Map<number, VsdxConnector>()
    for (const element of elements) if (element.kind === 'connector') lines.set(this.numberOf(element), element)
    const holder = root.child('Connects')
    const numbers = new Set(elements.map((element) => this.numberOf(element)))
    const isGone = (piece: EditableElement) => {
      const to = Number(piece.attributes.ToSheet)
      return this.known.has(`shape-${to}`) && !numbers.has(to)
    }
    const isKept = (piece: EditableElement): boolean => {
      const from = Number(piece.attributes.FromSheet)
      const line = lines.get(from)
      if (!line) return (numbers.has(from) || !this.known.has(`shape-${from}`)) && !isGone(piece)
      const old = this.inFile(line.id)
      return old?.kind === 'connector' && sameGlue(old, line)
    }
    const kept = holder?.all('Connect').filter(isKept) ?? []
    const done = new Set([...kept, ...this.copiedConnects].map((piece) => Number(piece.attributes.FromSheet)))
    for (const line of connectorsIn(elements)) {
      const number = this.memberNumbers.get(line.sourceShapeId)
      if (number !== undefined) lines.set(number, line)
    }
    const added = [...lines].flatMap(([number, line]) => {
      const glue = done.has(number) ? {} : this.glueOf(line)
      return (['from', 'to'] as const).flatMap((end) => {
        const target = glue[end]
        if (!target) return []
        const [FromCell, FromPart] = end === 'from' ? ['BeginX', 9] : ['EndX', 12]
        const { row } = target
        return newEditableElement('Connect', {
          FromSheet: number,
          FromCell,
          FromPart,
          ToSheet: target.sheet,
          ToCell: row === undefined ? 'PinX' : `Connections.X${row + 1}`,
          ToPart: row === undefined ? 3 : 100 + row,
        })
      })
    })
    const connects = [...kept, ...added, ...this.copiedConnects]
    if (holder) {
      if (connects.length) holder.setChildren(connects)
      else root.drop(holder)
    } else if (connects.length && (added.length || read)) {
      root.insert(tag('Connects', {}, connects.join('')))
    }
  }
}

/** From the outermost group to each member that is wanted. */
function* waysTo(
  ids: ReadonlySet<string>,
  elements: readonly VsdxElement[],
  groups: readonly VsdxElement[] = [],
): Generator<[id: string, way: readonly VsdxElement[]], void> {
  for (const element of elements) {
    const way = [...groups, element]
    if (groups.length && ids.has(element.id)) yield [element.id, way]
    if (element.kind === 'shape' && element.children) yield* waysTo(ids, element.children, way)
  }
}

/** A member that the file leaves out: it is as its master has it. */
const impliedMember = ({ id, attributes: { MasterShape, Type } }: ShapeSheet): EditableElement | undefined =>
  MasterShape === undefined ? undefined : newEditableElement('Shape', { ID: id, Type, MasterShape })

function memberOrigin(member: VsdxElement, index: number, group: Origin): Origin | undefined {
  const { element, cells, piece } = group
  if (element.kind === 'image') return undefined
  const members = element.children ?? []
  const place = members.findIndex(({ sourceShapeId }) => sourceShapeId === member.sourceShapeId)
  const found = place < 0 ? index : place
  const own = members[found]
  if (own?.kind !== member.kind) return undefined
  // Members that nobody sees are left out of lines.
  const sheet = cells.sheet.shapes.findIndex(({ id }) => id === own.sourceShapeId)
  const inner = cells.context.shapes.get(own.sourceShapeId)
  const text = shapesIn(piece.child('Shapes'))[sheet] ?? (inner && impliedMember(inner.sheet))
  if (!text || !inner) return undefined
  return {
    element: sameEnds(own, member),
    cells: inner,
    frame: placeShape(cells, group.frame).inner,
    piece: text,
    keepsFormulas: element.kind === 'connector',
  }
}

/** Copies name the copies of what their source is glued to, as their text does already. */
function sameEnds(source: VsdxElement, copy: VsdxElement): VsdxElement {
  if (source.kind !== 'connector' || copy.kind !== 'connector' || source.sourceShapeId === copy.sourceShapeId) {
    return source
  }
  const { fromShapeId, toShapeId } = copy
  const isSame = (['fromShapeId', 'toShapeId'] as const).every(
    (end) => (source[end] === undefined) === (copy[end] === undefined),
  )
  return isSame ? { ...source, fromShapeId, toShapeId } : source
}

function sameGlue(a: VsdxConnector, b: VsdxConnector): boolean {
  return (['from', 'to'] as const).every(
    (end) =>
      a[`${end}ShapeId`] === b[`${end}ShapeId`] &&
      a[`${end}ConnectionPointIndex`] === b[`${end}ConnectionPointIndex`] &&
      JSON.stringify(a[`${end}ConnectionPosition`]) === JSON.stringify(b[`${end}ConnectionPosition`]),
  )
}

function* connectorsIn(elements: readonly VsdxElement[]): Generator<VsdxConnector, void> {
  for (const element of elements) {
    if (element.kind === 'connector') yield element
    else if (element.kind === 'shape' && element.children) yield* connectorsIn(element.children)
  }
}

/** The places of shapes where connectors are glued without a connection point, by the shape's number. */
function gluePlaces(elements: readonly VsdxElement[]): ReadonlyMap<number, readonly Point[]> {
  const places = new Map<number, Point[]>()
  for (const line of connectorsIn(elements)) {
    for (const end of ['from', 'to'] as const) {
      const position = line[`${end}ConnectionPosition`]
      const shapeId = line[`${end}ShapeId`]
      if (!position || shapeId === undefined || line[`${end}ConnectionPointIndex`] !== undefined) continue
      places.set(shapeId, [...(places.get(shapeId) ?? []), position])
    }
  }
  return places
}

/** The shape with these places as connection points of its own. */
function withPoints(element: VsdxElement, places: readonly Point[] | undefined): VsdxElement {
  if (element.kind !== 'shape' || !places) return element
  const points = [...(element.connectionPoints ?? [])]
  const known = points.length
  for (const place of places) {
    const isThere = points.some(({ x, y }) => Math.abs(x - place.x) < 0.001 && Math.abs(y - place.y) < 0.001)
    if (!isThere) points.push(place)
  }
  return points.length === known ? element : { ...element, connectionPoints: points }
}
