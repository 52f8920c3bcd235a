/*
 * Splits a flow over several pages: it creates a page for a subprocess, leaves a linked shape in
 * its place, and sets or follows such links. createSubprocess decides what moves, finds a free
 * place for the standing shape, and reattaches the lines that stay behind to it. All this is
 * computed from the page as it was before, then run as one ordered list of actions. The commands
 * at the end offer creation with or without the selection, linking to an existing page, and
 * following a link.
 */
import { type Box, selectionBounds } from '@/graphics/shapes'
import {
  boxOf,
  gluedShape,
  isFloor,
  isInside,
  isTouching,
  movingElements,
  type Point,
  type VsdxAction,
  type VsdxConnector,
  type VsdxElement,
  type VsdxHyperlink,
  type VsdxPage,
  type VsdxShape,
  withContents,
  withMembers,
} from '../../model'
import type { DiagramEditor } from '../editor-context'
import { isOpenable } from '../../session'
import { glueChanges } from '../stage/connector-ends'
import { drawingCommands, isWritable, selects } from './conditions'
import { openDialog } from './dialogs'
import { nearestConnectionSite, nearestSide } from './glue'
import { freeName, nextPageId, paperLike } from './pages'
import { drawingText } from './texts'

const WIDTH = 160
const HEIGHT = 70
const EDGE = 12
const CLEARANCE = 8
const GAP = 24

/**
 * A free place for the shape that stands for a subprocess: where the shapes stood that go there, else beside the anchor,
 * else as far down and right as possible.
 */
export function subprocessShapePosition(
  page: VsdxPage,
  anchor?: VsdxElement,
  gone: readonly VsdxElement[] = [],
): Point {
  // The largest left edge that keeps the margin: on a page 800 wide, 800 - 160 - 12 = 628. On a
  // page too narrow for the shape it falls back to EDGE, so that the range never turns round.
  const maxX = Math.max(EDGE, page.width - WIDTH - EDGE)
  const maxY = Math.max(EDGE, page.height - HEIGHT - EDGE)
  const others = page.elements.filter((one) => !gone.includes(one))
  // Lanes and frames that fill the page are there to be filled.
  const floors = others.filter(isFloor).map(boxOf)
  // Connectors, elements without an area, and anything covering half the page or more don't block
  // a place. Floors are left out too, as isFree has a rule of its own for them.
  const obstacles = others.filter(
    (one) =>
      one.kind !== 'connector' &&
      one.width > 0 &&
      one.height > 0 &&
      one.width * one.height < (page.width * page.height) / 2 &&
      !isFloor(one),
  )
  // Beside each obstacle a gap of CLEARANCE must remain on at least one side. With one from x 300
  // to 400, the shape fits at x up to 132 or from 408, unless it passes above or below.
  const isClear = ({ x, y }: Point) =>
    x >= EDGE &&
    x <= maxX &&
    y >= EDGE &&
    y <= maxY &&
    obstacles.every(
      (one) =>
        x + WIDTH + CLEARANCE <= one.x ||
        x >= one.x + one.width + CLEARANCE ||
        y + HEIGHT + CLEARANCE <= one.y ||
        y >= one.y + one.height + CLEARANCE,
    )
  // The box around the moved shapes without their lines, whose bends could pull the middle aside.
  // With nothing moved there is no middle, and the search starts at the anchor.
  const steps = selectionBounds(gone.filter(({ kind }) => kind !== 'connector').map(boxOf))
  const middle =
    steps && intoFloor({ x: steps.x + (steps.width - WIDTH) / 2, y: steps.y + (steps.height - HEIGHT) / 2 }, floors)
  // Only obstacles and page margins are checked here, not the borders of floors: intoFloor has
  // already pulled the place inside where the floor is large enough.
  if (middle && isClear(middle)) return middle
  const isFree = (corner: Point) => {
    const box = { ...corner, width: WIDTH, height: HEIGHT }
    // A lane or frame must hold the whole box or not touch it at all, so the shape never straddles
    // a border.
    return isClear(corner) && floors.every((floor) => !isTouching(box, floor) || isInside(box, floor))
  }
  // In order of preference: below the anchor, right of it, above, then left. Without an anchor
  // only the middle of the page is tried before the search.
  const wanted: readonly Point[] = anchor
    ? [
        { x: anchor.x, y: anchor.y + anchor.height + GAP },
        { x: anchor.x + anchor.width + GAP, y: anchor.y },
        { x: anchor.x, y: anchor.y - HEIGHT - GAP },
        { x: anchor.x - WIDTH - GAP, y: anchor.y },
      ]
    : [{ x: page.width / 2 - WIDTH / 2, y: page.height / 2 - HEIGHT / 2 }]
  const near = wanted.find(isFree)
  if (near) return near
  // Rows from the bottom up, each from right to left, so the first hit is the lowest free place
  // and the rightmost in its row.
  for (const y of stepsTo(maxY)) {
    for (const x of stepsTo(maxX)) if (isFree({ x, y })) return { x, y }
  }
  // Nothing is free, so the first wish is used, held within the page margins; here the shape may
  // overlap others.
  return { x: Math.min(maxX, Math.max(EDGE, wanted[0]!.x)), y: Math.min(maxY, Math.max(EDGE, wanted[0]!.y)) }
}

/** The place on the lane or frame in which most of the shape lies, not across its border. */
function intoFloor({ x, y }: Point, floors: readonly Box[]): Point {
  // A box without size at the shape's centre: the floor that holds this point is the one that
  // counts.
  const middle = { x: x + WIDTH / 2, y: y + HEIGHT / 2, width: 0, height: 0 }
  const beneath = floors.filter((floor) => isInside(middle, floor))
  // Where floors lie within each other, the smallest is the innermost and wins.
  const [floor] = beneath.toSorted((a, b) => a.width * a.height - b.width * b.height)
  // Holds one coordinate within the floor, CLEARANCE away from its borders. For a height of 70 on
  // a lane from 100 to 220, a y of 90 becomes 108 and one of 200 becomes 142. A floor too small
  // for that leaves the place as it was.
  const within = (place: number, size: number, start: number, length: number) =>
    length < size + 2 * CLEARANCE
      ? place
      : Math.min(start + length - size - CLEARANCE, Math.max(start + CLEARANCE, place))
  return floor ? { x: within(x, WIDTH, floor.x, floor.width), y: within(y, HEIGHT, floor.y, floor.height) } : { x, y }
}

/** From the most to the edge. */
function stepsTo(most: number): number[] {
  // Steps of GAP downwards, with EDGE itself added if they miss it: 100 gives 100, 76, 52, 28 and
  // then 12, while 60 gives 60, 36, 12. The caller keeps most at EDGE or above.
  const values = Array.from({ length: Math.floor((most - EDGE) / GAP) + 1 }, (_, index) => most - index * GAP)
  return values.at(-1) === EDGE ? values : [...values, EDGE]
}

/** Lines that led to what goes to another page hold on to the shape that stands for it now, on the same sides. */
export function linesToSubprocess(
  page: VsdxPage,
  gone: readonly VsdxElement[],
  shape: VsdxShape,
): readonly VsdxAction[] {
  // Members are included, since a line may be glued to a shape inside a group that goes.
  const all = withMembers(gone)
  return page.elements.flatMap((line): VsdxAction[] => {
    // Lines that move along keep their ends, as their shapes move with them.
    if (line.kind !== 'connector' || gone.includes(line)) return []
    const glue = (end: 'from' | 'to', position: Point | undefined) => {
      // An end that isn't glued to anything moved yields undefined, which adds nothing when spread
      // below. A line may thus change at one end, at both or not at all.
      if (!gluedShape(all, line[`${end}ShapeId`])) return undefined
      if (!position) return glueChanges(end, { x: 0, y: 0, element: shape })
      // The old position on the former shape only tells the side; the point and site are then
      // looked up on the new shape.
      const { index: site, ...point } = nearestConnectionSite(shape, nearestSide(position))
      return glueChanges(end, { ...point, element: shape, ...(site !== undefined && { site }) })
    }
    const changes = { ...glue('from', line.fromConnectionPosition), ...glue('to', line.toConnectionPosition) }
    return Object.keys(changes).length ? [{ type: 'element.update', pageId: page.id, elementId: line.id, changes }] : []
  })
}

/** Whether it is joined to a shape that isn't among these. */
function leadsOut(line: VsdxConnector, page: VsdxPage, shapes: readonly VsdxElement[]): boolean {
  // An end counts only if its shape is found on the page, so loose ends don't make a line lead
  // out.
  const [all, own] = [withMembers(page.elements), withMembers(shapes)]
  return [line.fromShapeId, line.toShapeId].some((number) => gluedShape(all, number) && !gluedShape(own, number))
}

/** A page of its own for a part of the flow, and a shape that opens it. Moves the selection there, or begins it empty. */
export function createSubprocess(editor: DiagramEditor, movesSelection: boolean): void {
  const { value: page } = editor.page
  const { value: selected } = editor.selection.elements
  // An empty selection stops only the variant that moves it. The other one still uses the first
  // selected element, if there is one, as the anchor for the new shape.
  if (!page || editor.isReadOnly.value || (movesSelection && !selected.length)) return
  const chosen = movesSelection ? withContents(page.elements, selected) : []
  // Lines to shapes that stay are kept back, and linesToSubprocess later hangs their moved ends on
  // the new shape.
  const named = chosen.filter((one) => one.kind !== 'connector' || !leadsOut(one, page, chosen))
  const gone = movingElements(
    page,
    named.map(({ id }) => id),
  )
  const pages = editor.pages.value
  const first = pages.filter(({ isBackground }) => !isBackground).length + 1
  const name = freeName(editor, first, (number) => drawingText(editor, 'page.subprocessName', { number }))
  // Starts empty; the move action fills it, so the elements aren't listed twice.
  const target: VsdxPage = { id: nextPageId(editor), name, ...paperLike(page), elements: [] }
  const element: VsdxShape = {
    ...editor.nextIdentity('subprocess'),
    kind: 'shape',
    shapeType: 'flowChartProcess',
    name: drawingText(editor, 'shape.subprocess'),
    text: name,
    ...subprocessShapePosition(page, selected[0], gone),
    width: WIDTH,
    height: HEIGHT,
    fill: '#E2F0D9',
    stroke: '#548235',
    strokeWidth: 1.5,
    zIndex: page.elements.length,
    hyperlink: linkTo(editor, target),
  }
  const pageId = page.id
  const elementIds = gone.map(({ id }) => id)
  // The order matters: the page must exist before elements move to it, and the shape before lines
  // are glued to it. The move is left out when nothing goes, as with a single line that leads out.
  const result = editor.run([
    { type: 'page.add', page: target },
    ...(gone.length ? [{ type: 'elements.move-to-page', pageId, targetPageId: target.id, elementIds } as const] : []),
    { type: 'element.add', pageId, element },
    ...linesToSubprocess(page, gone, element),
  ])
  if (result && !result.noop) editor.selection.select(result.createdIds)
}

const linkTo = (editor: DiagramEditor, { id, name }: VsdxPage) => ({
  targetPageId: id,
  description: drawingText(editor, 'link.open', { name }),
})

/** Pages that a shape of the current one can lead to. */
export const linkablePages = ({ pages, page }: DiagramEditor): readonly VsdxPage[] =>
  pages.value.filter(({ id, isBackground }) => !isBackground && id !== page.value?.id)

/**
 * Sets the link on the first selected element only, and does nothing without a target, such as
 * when there is no other page.
 */
export function linkToPage(editor: DiagramEditor, target: VsdxPage | undefined): void {
  const pageId = editor.page.value?.id
  const elementId = editor.selection.elements.value[0]?.id
  if (!target || pageId === undefined || elementId === undefined || editor.isReadOnly.value) return
  editor.run([{ type: 'hyperlink.set', pageId, elementId, hyperlink: linkTo(editor, target) }])
}

/** The other page; where there are several, people are asked. */
export function linkToExistingSubprocess(editor: DiagramEditor): void {
  // A second page is enough to know that there is a choice to make.
  const [only, another] = linkablePages(editor)
  if (another) openDialog(editor).value = 'page-link'
  else linkToPage(editor, only)
}

export const leadsSomewhere = ({ selection }: DiagramEditor): boolean => {
  const { targetPageId, address } = selection.elements.value[0]?.hyperlink ?? {}
  return targetPageId !== undefined || isOpenable(address)
}

/** Also readers may follow links. */
export function followLink(editor: DiagramEditor, { targetPageId, address }: VsdxHyperlink = {}): void {
  // A link to a page wins over an address. With noopener the opened page gets no handle on this
  // window.
  if (targetPageId !== undefined) editor.openPage(targetPageId)
  else if (isOpenable(address)) window.open(address, '_blank', 'noopener')
}

/**
 * Conditions give true or the key of the text that says why not.
 */
const isForeground = ({ page }: DiagramEditor) => !page.value?.isBackground || 'drawing.cannot.background'
export const subprocessCommands = drawingCommands(
  {
    'insert.subprocess': {
      text: 'drawing.subprocess.create',
      hint: 'drawing.subprocess.createHint',
      icon: 'create-subprocess',
      can: [isWritable, isForeground],
      run: (editor) => createSubprocess(editor, false),
    },
    'insert.subprocessOfSelection': {
      text: 'drawing.subprocess.fromSelection',
      hint: 'drawing.subprocess.fromSelectionHint',
      icon: 'cut',
      can: [isWritable, selects(1), isForeground],
      run: (editor) => createSubprocess(editor, true),
    },
    'insert.subprocessLink': {
      text: 'drawing.subprocess.link',
      hint: 'drawing.subprocess.linkHint',
      icon: 'link-action',
      can: [
        isWritable,
        ({ selection }) => selection.elements.value[0]?.kind === 'shape' || 'drawing.cannot.select1',
        (editor) => linkablePages(editor).length > 0 || 'drawing.cannot.noOtherPage',
      ],
      run: linkToExistingSubprocess,
    },
    'view.followLink': {
      text: 'drawing.link.follow',
      hint: 'drawing.link.followHint',
      icon: 'slide-next',
      can: [(editor) => leadsSomewhere(editor) || 'drawing.cannot.noLink'],
      run: (editor) => followLink(editor, editor.selection.elements.value[0]?.hyperlink),
    },
  },
  { isUnlisted: true },
)
