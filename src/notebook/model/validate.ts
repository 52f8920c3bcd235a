/*
 * Decides whether an unknown value is a sound notebook, working inwards from the notebook to its
 * pages and their elements. A broken rule throws, so a normal return means that the value passed.
 * Page checks also return counts, sizes and ids, which are then added up to test limits and
 * uniqueness across pages. Results are remembered by object identity, which relies on records
 * never changing in place: a changed page is checked again, while the unchanged elements it shares
 * are not.
 */
import type { FindBrush } from './brushes/brush'
import { getBrushPlugin, isValidBrushSettings } from './brushes/registry'
import { NotebookFailure } from './failure'
import { FARTHEST } from './geometry'
import { bytesOfElement, frameBytes, type PageFacts, picturesOf } from './page-facts'
import { type NotebookDocument, type NotebookElement, NOTEBOOK_LIMITS, type NotebookPage } from './records'

/**
 * Must end with a full stop, since the message for a missing brush cuts off the last character to
 * go on from there.
 */
const INVALID = 'Invalid or unsupported Vornhall notebook.'

type Fields = Readonly<Record<string, unknown>>

/**
 * Takes any truthy value as holding, so an empty string or undefined fails. The assertion also
 * narrows types for the lines after a call.
 */
function demand(holds: unknown): asserts holds {
  if (!holds) throw new NotebookFailure('InvalidNotebook', INVALID)
}

const isFields = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/**
 * Both ends are included. NaN fails because its comparisons are false, and so do numbers kept as
 * strings.
 */
const isWithin = (value: unknown, min: number, max: number): value is number =>
  typeof value === 'number' && value >= min && value <= max

const isWhole = (value: unknown, min: number, max: number) => isWithin(value, min, max) && Number.isInteger(value)

const isText = (value: unknown, most: number): value is string => typeof value === 'string' && value.length <= most

/**
 * Exactly six hex digits, without short forms or alpha; the Xournal export relies on this when it
 * appends two digits for opacity.
 */
const isColor = (value: unknown) => typeof value === 'string' && /^#[0-9a-f]{6}$/i.test(value)

/**
 * Says nothing about the items, which callers still have to check. Infinity as the upper bound
 * leaves the length to the page's total of points.
 */
const isList = (value: unknown, least: number, most: number): value is readonly unknown[] =>
  Array.isArray(value) && value.length >= least && value.length <= most

const isId = (value: unknown): value is string => isText(value, 128) && value.length > 0

/** Longest data address of a picture. */
const PICTURE_LENGTH = 24 * 2 ** 20

/** Whether a notebook may hold this picture: a PNG or JPEG data address of a bounded length. */
export const isPictureSource = (src: unknown): src is string =>
  isText(src, PICTURE_LENGTH) && /^data:image\/(?:png|jpeg);base64,[A-Za-z0-9+/]+={0,2}$/.test(src)

function isImage(value: unknown): boolean {
  return (
    isFields(value) &&
    value.kind === 'image' &&
    isPictureSource(value.src) &&
    isWithin(value.x, -FARTHEST, FARTHEST) &&
    isWithin(value.y, -FARTHEST, FARTHEST) &&
    isWithin(value.width, 0.01, 1e6) &&
    isWithin(value.height, 0.01, 1e6) &&
    isWithin(value.opacity, 0, 1) &&
    (value.angle === undefined || isWithin(value.angle, -360, 360))
  )
}

/**
 * The two counts stay apart because totals across pages can be taken without erasures.
 */
interface ElementFacts {
  readonly strokePoints: number
  readonly erasurePoints: number
  /** Largest distance of a point from the origin on either axis. */
  readonly reach: number
}

/**
 * Holds elements that passed, as a failure throws before the entry is made. Weak keys let dropped
 * records be collected.
 */
const checkedElements = new WeakMap<object, ElementFacts>()

/** All that can be said of an element without its page. */
function checkElement(element: unknown, findBrush: FindBrush): ElementFacts {
  demand(isFields(element))
  const known = checkedElements.get(element)
  if (known) return known
  let reach = 0
  // Besides answering, this raises the reach, so the reach is complete only once all points have
  // gone through. A point at (-300, 120) lifts it to at least 300.
  const isPoint = (point: unknown) => {
    if (!isFields(point) || !isWithin(point.x, -FARTHEST, FARTHEST) || !isWithin(point.y, -FARTHEST, FARTHEST)) {
      return false
    }
    reach = Math.max(reach, Math.abs(point.x), Math.abs(point.y))
    return true
  }
  let strokePoints = 0
  let erasurePoints = 0
  demand(element.kind === 'image' || isColor(element.color))
  if (element.kind === 'stroke') {
    checkPen(element, findBrush)
    demand(isList(element.points, 1, Infinity))
    for (const point of element.points as readonly Fields[]) {
      // isPoint comes first because it also proves that the item is an object before its pressure
      // is read.
      demand(isPoint(point) && isWithin(point.pressure, 0, 1))
      demand(point.width === undefined || isWithin(point.width, 0.01, 200))
    }
    strokePoints = element.points.length
    if (element.cutouts !== undefined) {
      demand(isList(element.cutouts, 0, NOTEBOOK_LIMITS.tapes))
      // Corners count towards the reach but not towards the number of points.
      demand(element.cutouts.every((corners) => isList(corners, 4, 4) && corners.every(isPoint)))
    }
    if (element.erasures !== undefined) {
      demand(isList(element.erasures, 0, 10000))
      for (const erasure of element.erasures) {
        demand(isFields(erasure) && isWithin(erasure.width, 0.01, 1e6))
        demand(erasure.height === undefined || isWithin(erasure.height, 0.01, 1e6))
        demand(isList(erasure.points, 1, Infinity) && erasure.points.every(isPoint))
        erasurePoints += erasure.points.length
      }
    }
  } else if (element.kind === 'text') {
    // A text carries x and y itself, so the element is passed as its own point.
    demand(isPoint(element) && isWithin(element.size, 1, 200) && isText(element.text, 100_000))
    demand(element.font === undefined || isText(element.font, 256))
  } else demand(isImage(element))
  const facts = { strokePoints, erasurePoints, reach }
  checkedElements.set(element, facts)
  return facts
}

function checkPen(stroke: Fields, findBrush: FindBrush): void {
  const { tool, penStyle, brushSettings, brushVersion, brushSeed, shape, connector } = stroke
  const isPen = tool === 'pen'
  // A highlighter is plain: the checks below allow a brush, a shape or a connector for the pen
  // alone.
  demand(isPen || tool === 'highlighter')
  demand(isWithin(stroke.width, 0.01, 100) && isWithin(stroke.opacity, 0, 1) && typeof stroke.pressure === 'boolean')
  if (penStyle !== undefined) {
    demand(isPen && isText(penStyle, 128))
    const brush = findBrush(penStyle)
    // Has its own code and names the brush, so that a caller can tell a missing plugin from a
    // broken notebook.
    if (!brush) {
      const message = `${INVALID.slice(0, -1)}: missing brush plugin ${penStyle}.`
      throw new NotebookFailure('MissingBrush', message, { brush: penStyle })
    }
    demand(brushSettings === undefined || isValidBrushSettings(penStyle, brushSettings, findBrush))
    // A stroke drawn with a later generation than the installed brush knows is refused. A brush
    // without a version counts as generation 1.
    demand(brushVersion === undefined || isWhole(brushVersion, 1, brush.version ?? 1))
    demand(brushSeed === undefined || isWhole(brushSeed, 0, 0xffffffff))
  } else demand(brushSettings === undefined && brushVersion === undefined && brushSeed === undefined)
  if (shape !== undefined) demand(isPen && ['line', 'rectangle', 'ellipse'].includes(shape as string))
  // The ends are left to checkConnectors, which needs the page's other elements. Since a connector
  // has no shape, it can't be the target of another one.
  if (connector !== undefined) demand(isPen && shape === undefined && isFields(connector))
}

const sides = ['top', 'right', 'bottom', 'left']

function checkConnectors(elements: readonly NotebookElement[]): void {
  const connectors = elements.flatMap((element) =>
    element.kind === 'stroke' && element.connector ? [element.connector] : [],
  )
  if (!connectors.length) return
  // Ids are already known to be unique on the page, so no element hides another in this map. It
  // spans all layers, so an arrow may join shapes on different ones.
  const byId = new Map(elements.map((element) => [element.id, element]))
  for (const { from, to } of connectors) {
    for (const end of [from, to]) {
      demand(isFields(end) && sides.includes(end.side as string))
      const target = byId.get(end.elementId as string)
      // Also fails when the target is not on this page. A line is a shape too, but arrows can't
      // hold on to it.
      demand(target?.kind === 'stroke' && (target.shape === 'rectangle' || target.shape === 'ellipse'))
    }
    demand(from.elementId !== to.elementId)
  }
}

const checkedPages = new WeakMap<object, PageFacts>()

/** Fails where the page breaks a rule that can be told without the others; gives what it adds to their totals. */
export function checkPage(value: unknown, findBrush: FindBrush = getBrushPlugin): PageFacts {
  demand(isFields(value))
  const known = checkedPages.get(value)
  if (known) return known
  // A missing field means a board, as in isInfiniteBoard.
  const isBoard = value.infinite !== false
  demand(value.infinite === undefined || typeof value.infinite === 'boolean')
  demand(isWithin(value.width, 72, 5000) && isWithin(value.height, 72, 5000))
  demand(['plain', 'ruled', 'grid', 'dotted'].includes(value.paper as string) && isColor(value.color))
  demand(typeof value.bookmarked === 'boolean' && isList(value.layers, 1, 100))

  const ids = new Set<string>()
  // The page, its background, tapes, scenes, layers and elements share one set, so a layer can't
  // have the id of an element either.
  const addId = (id: unknown) => {
    demand(isId(id) && !ids.has(id))
    ids.add(id)
  }
  addId(value.id)
  if (value.background !== undefined) {
    demand(isImage(value.background))
    addId((value.background as Fields).id)
  }
  const { width, height } = value
  const isOnPage = (x: unknown, y: unknown) =>
    isBoard
      ? isWithin(x, -FARTHEST, FARTHEST) && isWithin(y, -FARTHEST, FARTHEST)
      : isWithin(x, 0, width) && isWithin(y, 0, height)
  if (value.tapes !== undefined) {
    demand(isList(value.tapes, 0, NOTEBOOK_LIMITS.tapes))
    for (const tape of value.tapes) {
      // A tape's position is its centre, so on a sheet it may stick out over the edge.
      demand(isFields(tape) && isOnPage(tape.x, tape.y) && isWithin(tape.angle, -180, 180))
      demand(isWithin(tape.width, 4, 5000) && isWithin(tape.height, 4, 5000))
      addId(tape.id)
    }
  }
  if (value.scenes !== undefined) {
    demand(isList(value.scenes, 0, NOTEBOOK_LIMITS.scenes))
    for (const scene of value.scenes) {
      demand(isFields(scene) && isText(scene.name, 256) && scene.name.trim() && isOnPage(scene.x, scene.y))
      demand(isWithin(scene.width, 1, isBoard ? FARTHEST : width))
      demand(isWithin(scene.height, 1, isBoard ? FARTHEST : height))
      if (!isBoard) {
        // The small allowance absorbs rounding in the sum: on a sheet 595.28 wide, a scene may end
        // at 595.2805.
        demand((scene.x as number) + scene.width <= width + 0.001)
        demand((scene.y as number) + scene.height <= height + 0.001)
      }
      addId(scene.id)
    }
  }

  // Ink on a sheet may run past the paper, but not without bound.
  const reach = isBoard ? FARTHEST : 10000
  const totals = { elements: 0, strokePoints: 0, erasurePoints: 0 }
  let bytes = 0
  for (const layer of value.layers) {
    demand(isFields(layer) && isText(layer.name, 4096) && typeof layer.visible === 'boolean')
    demand(Array.isArray(layer.elements))
    addId(layer.id)
    // Counted before the elements are walked, so that an oversized layer is refused without
    // checking its contents.
    totals.elements += layer.elements.length
    demand(totals.elements <= NOTEBOOK_LIMITS.elements)
    for (const element of layer.elements as readonly NotebookElement[]) {
      // Must come before the id and the size are taken, because until then the element may be
      // anything.
      const facts = checkElement(element, findBrush)
      demand(facts.reach <= reach)
      addId(element.id)
      totals.strokePoints += facts.strokePoints
      totals.erasurePoints += facts.erasurePoints
      bytes += bytesOfElement(element) + 1
    }
  }
  demand(totals.strokePoints + totals.erasurePoints <= NOTEBOOK_LIMITS.points)
  const page = value as unknown as NotebookPage
  checkConnectors(page.layers.flatMap(({ elements }) => elements))
  bytes += frameBytes(page) + (page.background ? bytesOfElement(page.background) : 0)
  const facts = { ...totals, bytes, ids, pictures: picturesOf(page).map(({ src }) => src) }
  // Stored last, so a page that fails anywhere above is checked anew the next time.
  checkedPages.set(value, facts)
  return facts
}

/** Fails where pages that are sound on their own break a rule together. */
export function checkTogether(pages: readonly PageFacts[], isWithErasures = true): void {
  demand(pages.length >= 1 && pages.length <= NOTEBOOK_LIMITS.pages)
  const ids = new Set<string>()
  let count = 0
  let points = 0
  let elements = 0
  for (const page of pages) {
    for (const id of page.ids) ids.add(id)
    // Ids are unique within a page, so a union smaller than this sum means that pages share one: 3
    // and 4 ids with one in common give 6 against 7.
    count += page.ids.size
    points += page.strokePoints + (isWithErasures ? page.erasurePoints : 0)
    elements += page.elements
  }
  demand(ids.size === count && points <= NOTEBOOK_LIMITS.points && elements <= NOTEBOOK_LIMITS.elements)
}

/** The same record when it is a sound notebook; fails otherwise. Nothing is repaired. */
export function validateNotebook(value: unknown, findBrush: FindBrush = getBrushPlugin): NotebookDocument {
  demand(isFields(value) && value.format === 'vornhall-notebook' && value.version === 1 && isText(value.title, 4096))
  demand(isList(value.pages, 1, NOTEBOOK_LIMITS.pages))
  // Pages are judged alone first, as the joint check works on their facts and never sees the
  // records.
  checkTogether(value.pages.map((page) => checkPage(page, findBrush)))
  return value as unknown as NotebookDocument
}
