/*
 * Turns one page of a drawing file into a page of the diagram model, in steps between which the
 * caller may pause. Shape numbers are made unique first, because cells, owners, comments and glue
 * are all looked up by them. Then the cells of all top-level shapes are made, the elements are
 * read from them, and connectors are tied to their targets once every element is known. The result
 * keeps the file's sheets, connects and cells beside the page, so that later work can go back to
 * them.
 */
import type { Point, VsdxConnector, VsdxElement, VsdxPage, VsdxPageTheme } from '@/diagram/model'
import { positionOn, roundLength, withMembers } from '@/diagram/model'
import { finish, type Steps } from '@/kernels/frame'
import type { Connect, ShapeSheet, Sheet } from '../sheet/sheet'
import { type CellsContext, isSet, numberOf, type ShapeCells } from '../sheet/shape-cells'
import type { PlacedComment } from './comments'
import type { DrawingFile } from './drawing'
import { type Frame, pageFrame } from './frame'
import { withoutGaps } from './record'
import { type Layer, type PageContext, readElement } from './shape'

export interface PageEntry {
  readonly id: number
  readonly attributes: Readonly<Record<string, string>>
  readonly sheet: Sheet
  readonly partPath: string | undefined
}

export interface ReadPage {
  readonly entry: PageEntry
  readonly page: VsdxPage
  /** All top-level shapes of the file, those that the page leaves out too. */
  readonly sheets: readonly ShapeSheet[]
  readonly connects: readonly Connect[]
  /** Cells of all its shapes, members too, by their numbers. */
  readonly cells: ReadonlyMap<number, ShapeCells>
  readonly frame: Frame
}

/** How an element of the page stands in the file, where it may be the member of a group that was taken apart since. */
export const elementInFile = ({ page }: ReadPage, elementId: string): VsdxElement | undefined =>
  page.elements.find(({ id }) => id === elementId) ?? withMembers(page.elements).find(({ id }) => id === elementId)

export const THEME_CELLS: Readonly<Record<keyof VsdxPageTheme, string>> = {
  themeIndex: 'ThemeIndex',
  colorSchemeIndex: 'ColorSchemeIndex',
  effectSchemeIndex: 'EffectSchemeIndex',
  connectorSchemeIndex: 'ConnectorSchemeIndex',
  fontSchemeIndex: 'FontSchemeIndex',
  variationColorIndex: 'VariationColorIndex',
  variationStyleIndex: 'VariationStyleIndex',
}

/** How many inches of paper stand for an inch of the drawing. */
export function scaleOf({ cells }: Sheet): number {
  // A missing or zero cell gives 1, which also keeps the division from a zero divisor. PageScale 1
  // with DrawingScale 4 gives 0.25.
  const [page, drawing] = [numberOf(cells.get('PageScale')?.value), numberOf(cells.get('DrawingScale')?.value)]
  return page && drawing ? page / drawing : 1
}

export const readPage = (drawing: DrawingFile, entry: PageEntry, comments: readonly PlacedComment[]): ReadPage =>
  finish(readPageInSteps(drawing, entry, comments))

export function* readPageInSteps(
  drawing: DrawingFile,
  entry: PageEntry,
  comments: readonly PlacedComment[],
): Steps<ReadPage> {
  const { sheet, attributes, partPath } = entry
  const contents = yield* drawing.contentsOf(partPath)
  // Has to come before the context and the cells are made, since both take the shapes by number.
  const sheets = withFreeNumbers(contents.shapes)
  const scale = scaleOf(sheet)
  // Cells hold inches of the drawing, the result is pixels of paper at 96 to the inch. The
  // fallback is meant in paper inches, so it is divided by the scale first: at scale 0.25, 8.5
  // becomes 34, and 34 * 0.25 * 96 is 816 pixels.
  const size = (name: string, otherwise: number) =>
    roundLength((numberOf(sheet.cells.get(name)?.value) ?? otherwise / scale) * scale * 96)
  const [width, height] = [size('PageWidth', 8.5), size('PageHeight', 11)]
  const context = drawing.contextOf(sheet, partPath ?? '', sheets)
  const shapes: ShapeCells[] = []
  for (const one of sheets) {
    shapes.push(drawing.cellsOf(one, undefined, context))
    yield
  }
  const page = pageContext(drawing, sheet, contents.connects, context)
  const frame = pageFrame(height, scale)
  const elements: VsdxElement[] = []
  for (const shape of shapes) {
    // Guides get no element but stay in `sheets`. The index handed to `readElement` is the number
    // of elements so far, so skipped guides leave no gap in it.
    if (shape.attribute('Type') === 'Guide') continue
    elements.push(readElement(shape, frame, elements.length, page))
    yield
  }
  const own = comments.filter(({ pageId }) => pageId === entry.id)
  const owners = topLevelOwners(sheets)
  // Glue needs the finished elements, as a connector may hold on to a shape that comes after it in
  // the file.
  const glued = page.connects.size ? glueConnectors(elements, sheets, new Map(), owners, page) : elements
  const back = attributes.BackPage
  return {
    entry,
    sheets,
    connects: contents.connects,
    cells: context.shapes,
    frame,
    page: withoutGaps<VsdxPage>({
      id: entry.id,
      name: attributes.Name ?? attributes.NameU ?? `Page-${entry.id}`,
      width,
      height,
      elements: glued.map((element) => {
        // A comment on a member of a group goes to the top-level element around it, since `owners`
        // leads from each nested number to the outermost one. Comments without a shape, or with a
        // number that no shape has, go to the page below.
        const mine = own.flatMap(({ shapeId, comment }) =>
          shapeId !== undefined && owners.get(shapeId) === element.sourceShapeId ? [comment] : [],
        )
        return mine.length ? { ...element, comments: mine } : element
      }),
      isBackground: isSet(attributes.Background) || undefined,
      backgroundPageId: back === undefined ? undefined : Number(back),
      theme: readPageTheme(sheet),
      description: sheet.sections.get('User')?.rows.get('visAltDescription')?.cells.get('Value')?.value || undefined,
      comments: listOrNothing(
        own.flatMap(({ shapeId, comment }) => (shapeId === undefined || !owners.has(shapeId) ? [comment] : [])),
      ),
    }),
  }
}

const listOrNothing = <T>(list: readonly T[]) => (list.length ? list : undefined)

function readPageTheme({ cells }: Sheet): VsdxPageTheme | undefined {
  const theme: Record<string, number> = {}
  for (const [field, cell] of Object.entries(THEME_CELLS)) {
    const value = numberOf(cells.get(cell)?.value)
    // Tests for undefined and not for truth, because an index of 0 is a value of its own and must
    // be kept.
    if (value !== undefined) theme[field] = value
  }
  return Object.keys(theme).length ? theme : undefined
}

/** Of two shapes with one number, the later gets a free one. */
function withFreeNumbers(shapes: readonly ShapeSheet[]): readonly ShapeSheet[] {
  // The first pass only counts. Where no number occurs twice the same list is returned, and
  // `highest` is known for the whole tree before any new number is given out.
  const taken = new Set<number>()
  let isUnique = true
  let highest = 0
  const count = (sheet: ShapeSheet) => {
    if (taken.has(sheet.id)) isUnique = false
    taken.add(sheet.id)
    highest = Math.max(highest, sheet.id)
    sheet.shapes.forEach(count)
  }
  shapes.forEach(count)
  if (isUnique) return shapes
  const used = new Set<number>()
  const renumber = (sheet: ShapeSheet): ShapeSheet => {
    // Shapes numbered 1, 2, 2 become 1, 2, 3: the first keeps its number, so connects and comments
    // that name 2 mean that one. Counting on from the highest number of the whole tree can't hit a
    // number that comes later.
    const id = used.has(sheet.id) ? ++highest : sheet.id
    used.add(id)
    return { ...sheet, id, shapes: sheet.shapes.map(renumber) }
  }
  return shapes.map(renumber)
}

/**
 * Leads from the number of every shape, however deep, to that of the listed shape around it. With
 * group 5 holding 6, and 6 holding 7, all three lead to 5. Given the members of group 5 instead, 6
 * and 7 lead to 6, which is how glue inside a group finds its targets.
 */
export function topLevelOwners(sheets: readonly ShapeSheet[]): ReadonlyMap<number, number> {
  const owners = new Map<number, number>()
  const visit = (sheet: ShapeSheet, owner: number) => {
    owners.set(sheet.id, owner)
    for (const child of sheet.shapes) visit(child, owner)
  }
  for (const sheet of sheets) visit(sheet, sheet.id)
  return owners
}

export function pageContext(
  drawing: DrawingFile,
  sheet: Sheet,
  connects: readonly Connect[],
  context: CellsContext,
): PageContext {
  const layers = new Map<string, Layer>()
  // Layers are visible and printed unless a cell says otherwise; for the lock no default is put
  // in.
  for (const [key, { cells }] of sheet.sections.get('Layer')?.rows ?? []) {
    layers.set(key, {
      isVisible: isSet(cells.get('Visible')?.value ?? '1'),
      isPrinted: isSet(cells.get('Print')?.value ?? '1'),
      isLocked: isSet(cells.get('Lock')?.value),
    })
  }
  const byShape = new Map<number, Connect[]>()
  for (const connect of connects) byShape.set(connect.fromSheet, [...(byShape.get(connect.fromSheet) ?? []), connect])
  return {
    paints: drawing.paints,
    layers,
    routesCurved: numberOf(sheet.cells.get('LineRouteExt')?.value) === 2,
    connects: byShape,
    // All pages are searched by Name before any by NameU, so a page's Name wins even over an
    // earlier page whose NameU is the same.
    pageIdByName: (name) =>
      (
        drawing.pages.find(({ attributes }) => attributes.Name === name) ??
        drawing.pages.find(({ attributes }) => attributes.NameU === name)
      )?.id,
    picture: (shape, placement) => drawing.pictures.read(shape, placement),
    // Members whose cells are in the context already are taken from there, so cells replaced in
    // that map are the ones that get read.
    childrenOf: (shape) =>
      shape.sheet.shapes.map((child) => context.shapes.get(child.id) ?? drawing.cellsOf(child, shape, context)),
  }
}

/** Connectors in groups hold on to what stands beside them there, or to shapes outside. */
function glueConnectors(
  elements: readonly VsdxElement[],
  sheets: readonly ShapeSheet[],
  outside: ReadonlyMap<number, VsdxElement>,
  owners: ReadonlyMap<number, number>,
  page: PageContext,
): readonly VsdxElement[] {
  // Elements of this level come last and so win over outside ones with the same number.
  const byNumber = new Map([...outside, ...elements.map((element) => [element.sourceShapeId, element] as const)])
  return elements.map((element) => {
    if (element.kind === 'connector') return glueConnector(element, byNumber, owners, page)
    // Groups that hold nothing but images have no connector to glue.
    if (element.kind !== 'shape' || !element.children?.some((child) => child.kind !== 'image')) return element
    const members = sheets.find(({ id }) => id === element.sourceShapeId)?.shapes ?? []
    if (!members.length) return element
    // Later entries win: members of this group now lead to themselves or to the member around
    // them, while all other numbers keep the owner that they have outside.
    const inner = new Map([...owners, ...topLevelOwners(members)])
    const children = glueConnectors(element.children, members, byNumber, inner, page)
    // `glueConnector` gives back the same object where nothing is glued, so comparing by identity
    // tells whether the group needs a copy.
    return children.some((child, i) => child !== element.children![i]) ? { ...element, children } : element
  })
}

/** Where the ends of a connector hold on, by the file's own list. */
function glueConnector(
  connector: VsdxConnector,
  elements: ReadonlyMap<number, VsdxElement>,
  owners: ReadonlyMap<number, number>,
  page: PageContext,
): VsdxConnector {
  let glued: Record<string, unknown> | undefined
  for (const { fromCell, toSheet, toCell } of page.connects.get(connector.sourceShapeId) ?? []) {
    const end = fromCell.startsWith('Begin') ? 'from' : fromCell.startsWith('End') ? 'to' : undefined
    const owner = owners.get(toSheet)
    const target = owner === undefined ? undefined : elements.get(owner)
    // Entries for other cells than the two ends, or whose target has no element here, are passed
    // over. Where several name the same end, the later one overwrites the shape.
    if (!end || !target) continue
    glued ??= {}
    glued[`${end}ShapeId`] = target.sourceShapeId
    // "Connections.X3" gives the number 3, "Connections.Top.X" the name Top. Any other cell, such
    // as PinX, glues to the shape as a whole: the shape is recorded, but no point on it.
    const row = /^Connections\.(?:X(\d+)|([A-Za-z_]\w*?)(?:\.X)?)$/.exec(toCell)
    if (!row) continue
    // A connector starts at its x and y and ends at these plus width and height.
    const point =
      end === 'from'
        ? { x: connector.x, y: connector.y }
        : { x: connector.x + connector.width, y: connector.y + connector.height }
    const position = positionOn(target, point)
    // The row number counts the points of the shape that the file names. Where that is a member of
    // the target, the number would pick a wrong point of the group, so only site and position are
    // kept. Rows count from 1, the index from 0: X3 is index 2.
    if (owner === toSheet && target.kind === 'shape' && row[1]) {
      const index = Number(row[1]) - 1
      if (target.connectionPoints?.[index]) glued[`${end}ConnectionPointIndex`] = index
    }
    glued[`${end}ConnectionSite`] = nearestSide(position)
    glued[`${end}ConnectionPosition`] = position
  }
  return glued ? { ...connector, ...glued } : connector
}

/** 0 top, 1 right, 2 bottom, 3 left. */
export function nearestSide({ x, y }: Point): number {
  // The point is given in fractions of the box, so (0.5, 0.1) has the distances 0.1, 0.5, 0.9 and
  // 0.5 and lies nearest to the top. In a tie the first side wins: the corner (0, 0) counts as
  // top, not left.
  const distances = [Math.abs(y), Math.abs(1 - x), Math.abs(1 - y), Math.abs(x)]
  return distances.indexOf(Math.min(...distances))
}
