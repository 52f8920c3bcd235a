/*
 * Turns a layout definition and its data into nodes, connections and transitions of a scene. The
 * items are made once; every try at a size of letters then clears them, places them in the frame
 * and works out which letters fit, so boxes and sizes belong to the last try. Where letters drive
 * the layout, a halving search looks for the largest size that has room. Shifts made by hand
 * follow, since another try would wipe them, and the scenes are built last from the final boxes
 * and sizes. Sizes of letters are in points here, and POINT turns them into pixels.
 */
import type { DrawingmlDiagramNode } from '../model/diagram-data'
import type {
  Box,
  DiagramSceneShape,
  DrawingmlDiagramSceneConnection,
  DrawingmlDiagramSceneNode,
  Place,
} from '../placement/scene'
import type { MeasureText } from '../placement/text-fit'
import type { DrawingmlSmartArtAppearance } from '../style/appearance'
import { placeItem } from './algorithms'
import type { PlacingContext } from './placing'
import { diagramConnectors } from './connectors'
import { isLetterDriven, LARGEST_LETTERS, POINT } from './constraints'
import type { TreePoint } from './data-tree'
import type { DefinitionElement } from './definition-element'
import { allItems, type Item, type ItemOptions, layoutItems, resetItem } from './items'
import {
  drawnBox,
  fittingLetters,
  indentOf,
  type ItemParagraph,
  LINE_HEIGHT,
  paragraphHeights,
  paragraphShare,
  paragraphsOf,
  shapeAdjustments,
  textArea,
} from './text-area'

export interface DefinitionPlacement {
  readonly nodes: readonly DrawingmlDiagramSceneNode[]
  readonly connections: readonly DrawingmlDiagramSceneConnection[]
  /** Arrows between nodes, and what stands behind them. */
  readonly transitions: readonly DiagramSceneShape[]
}

interface Options extends ItemOptions {
  readonly appearance: DrawingmlSmartArtAppearance
  readonly measureText?: MeasureText
  readonly drawnShare?: number
}

/**
 * In points. The search for letters has its lower end here.
 */
const SMALLEST_LETTERS = 5

/** Places a diagram as its layout definition says; nothing when the definition shows none of its nodes. */
export function placeByDefinition(
  definition: DefinitionElement,
  data: TreePoint,
  frame: Box,
  options: Options,
): DefinitionPlacement | undefined {
  const root = layoutItems(definition, data, options)
  if (!root) return undefined
  const items = allItems(root)
  const lettersCount = isLetterDriven(items)
  // One full try. Placing writes the boxes and fills the font groups of the context, and
  // letterSizes reads both, so the two can't change places. The context is new for each try, or
  // groups from earlier ones would pile up.
  const place = (letters: number, keepsOwnLetters: boolean) => {
    // Boxes, margins and constraint values of the last try would otherwise leak into this one.
    for (const item of items) resetItem(item)
    const context: PlacingContext = {
      letters,
      fonts: { equal: [], limits: [] },
      overflows: false,
      isLetterDriven: lettersCount,
      keepsOwnLetters,
    }
    placeItem(root, frame, context)
    return { context, sizes: letterSizes(items, context, options) }
  }
  const largest = options.appearance.fontSize ? options.appearance.fontSize / POINT : LARGEST_LETTERS
  // A document size of 3 points is raised to 5, so the range of the search is never upside down.
  const most = Math.min(LARGEST_LETTERS, Math.max(SMALLEST_LETTERS, largest))
  // This try counts for good when letters don't drive the layout, because no search follows then.
  let { sizes } = place(most, true)
  /** Places everything by the largest letters that have room; false when none have. */
  const findLetters = (keepsOwnLetters: boolean): boolean => {
    let [low, high] = [SMALLEST_LETTERS, most]
    // The size placed last, and the largest that passed; 0 means that none has passed so far.
    let [tried, found] = [most, 0]
    // Places everything anew and narrows the range by the result. The items keep the layout of
    // this try, whether it passed or not.
    const test = (letters: number) => {
      const placed = place(letters, keepsOwnLetters)
      sizes = placed.sizes
      tried = letters
      // Texts may come out somewhat smaller than the size tried. At 20 points a text that gets 14
      // still passes, while one that gets 13 sends the search lower.
      const isLarge = ([item, size]: readonly [Item, number]) => size >= wantedLetters(item, letters) * 0.7
      if (placed.context.overflows) high = letters
      // Shapes that are as high as their letters want have to grow around those of a size of their own.
      else if (keepsOwnLetters && !Array.from(sizes).every(isAsChosen)) low = letters
      else if (Array.from(sizes).every(isLarge)) found = low = letters
      else high = letters
    }
    test(most)
    // Six halvings bring a range of 64 points down to 1. The loop doesn't run at all when the
    // largest size has passed already.
    for (let round = 0; round < 6 && found < most && low < high; round++) test((low + high) / 2)
    // The items may still hold a try that failed, so the best size is placed once more. If nothing
    // has passed, this tries the lower end, which halving only comes near, and it can still set
    // `found`.
    if (tried !== (found || low)) test(found || low)
    return found > 0
  }
  const hasOwnLetters = items.some(({ shown }) => shown[0]?.node?.fontSize)
  // The first search lets texts keep the sizes of their own. If it finds nothing, the second one
  // starts over without that and leaves its own layout in the items.
  if (lettersCount && !(hasOwnLetters && findLetters(true))) findLetters(false)
  // This adds to the boxes, so it may run only once, after the last try.
  shiftByHand(items)
  return scenes(root, items, sizes, options)
}

/** Letters of a size of their own, and those in shapes that people made smaller, don't say how large the others can be. */
function wantedLetters({ shown, custom }: Item, letters: number): number {
  // A node without a size of its own gives Infinity, which leaves the size tried as the smaller
  // one.
  const own = (shown[0]?.node?.fontSize ?? Infinity) / POINT
  // At 20 points, a shape scaled to half its width wants just 10. Shapes that were made larger
  // don't want more, and a scale of 0 or none counts as 1.
  return Math.min(letters, own) * Math.min(1, custom?.customScaleX || 1, custom?.customScaleY || 1)
}

/**
 * Two percent of leeway, so that rounding doesn't count as a miss. Without a size of its own an
 * item passes, since it is compared with 0.
 */
const isAsChosen = ([{ shown }, size]: readonly [Item, number]) =>
  size * POINT >= (shown[0]?.node?.fontSize ?? 0) * 0.98

const isDrawnItem = ({ box, shape }: Item) => Boolean(box && shape?.type && !shape.isHidden)

/** Moves what people have moved. The sizes that count are those before single shapes were scaled. */
function shiftByHand(items: readonly Item[]): void {
  // Takes the scaling back out: a box 200 wide with a scale of 2 counts as 100. It needs a box,
  // which the check below and the filter for drawn siblings see to.
  const sizeOf = ({ box, custom }: Item) => ({
    width: box!.width / (custom?.customScaleX || 1),
    height: box!.height / (custom?.customScaleY || 1),
  })
  const moves = items.flatMap((item) => {
    const { box, custom, parent } = item
    if (!box || !custom) return []
    const { customShiftX = 0, customShiftY = 0, customNeighborX = 0, customNeighborY = 0 } = custom
    if (!customShiftX && !customShiftY && !customNeighborX && !customNeighborY) return []
    const line = parent?.children.filter(isDrawnItem) ?? []
    const at = line.indexOf(item)
    const beside = (share: number) => {
      // A positive share is measured by the next sibling, a negative one by the previous. At the
      // end of the line the sibling on the other side stands in, and an item without any uses its
      // own size.
      const [near, far] = share > 0 ? [line[at + 1], line[at - 1]] : [line[at - 1], line[at + 1]]
      return sizeOf(near ?? far ?? item)
    }
    const own = sizeOf(item)
    // An item 100 wide with a shift of 0.1 and a neighbour share of -0.5, after a sibling 60 wide,
    // moves by 10 - 30 = -20 pixels.
    const dx = customShiftX * own.width + customNeighborX * beside(customNeighborX).width
    const dy = customShiftY * own.height + customNeighborY * beside(customNeighborY).height
    return [[item, dx, dy] as const]
  })
  // What stands below an item goes along, even if the item has no box itself. Shifts of an item
  // and of those above it add up.
  const move = (item: Item, dx: number, dy: number) => {
    if (item.box) item.box = { ...item.box, x: item.box.x + dx, y: item.box.y + dy }
    for (const child of item.children) move(child, dx, dy)
  }
  for (const [item, dx, dy] of moves) move(item, dx, dy)
}

/** How large the letters of each item are, in points. */
function letterSizes(items: readonly Item[], { letters, fonts }: PlacingContext, options: Options): Map<Item, number> {
  const { appearance, measureText } = options
  const sizes = new Map<Item, number>()
  const { fontFamily, minimumFontSize = 0, textAutoFit, fontSize } = appearance
  const most = fontSize ? fontSize / POINT : Infinity
  for (const item of items) {
    // Items without text get no entry in the map, and scenes() takes a missing size to mean that
    // there is nothing to write.
    const paragraphs = item.algorithm.type === 'tx' && item.box ? paragraphsOf(item) : []
    if (paragraphs.length === 0) continue
    const own = paragraphs[0]!.point.node?.fontSize
    // A primFontSz of 0 or none sets no limit of its own, hence `||`.
    const limit = Math.min(most, letters, item.values.primFontSz || LARGEST_LETTERS)
    // A size of the node's own replaces the limit altogether, even where it is larger.
    const largest = own ? own / POINT : limit
    const fitting =
      textAutoFit === false
        ? largest
        : fittingLetters(item, paragraphs, largest, minimumFontSize / POINT, {
            ...(measureText && { measureText }),
            ...(fontFamily && { fontFamily }),
          })
    sizes.set(item, fitting)
  }
  const isOwn = (item: Item) => item.shown[0]?.node?.fontSize !== undefined
  // Gives the texts of a group the least size among them: 18, 14 and 16 all become 14. Those with
  // a size of their own neither pull the others down nor follow them.
  const align = () => {
    for (const group of fonts.equal) {
      const members = group.filter((item) => sizes.has(item) && !isOwn(item))
      const least = Math.min(...members.map((item) => sizes.get(item)!))
      for (const item of members) sizes.set(item, least)
    }
  }
  align()
  for (const { items: limited, by, factor } of fonts.limits) {
    // If none of `by` has letters, the minimum of nothing is Infinity, and a positive factor
    // leaves the others as they are. Texts of 20 and 24 points with a factor of 0.5 give a limit
    // of 10.
    const limit = Math.min(...by.flatMap((item) => sizes.get(item) ?? [])) * factor
    for (const item of limited) if (sizes.has(item) && !isOwn(item)) sizes.set(item, Math.min(sizes.get(item)!, limit))
  }
  // A limit may have lowered just some texts of a group, so the groups are evened out again.
  align()
  return sizes
}

/** A level of a triangle. */
const slopeOutline = ([top, bottom]: readonly [number, number]): readonly Place[] => [
  [(1 - top) / 2, 0],
  [(1 + top) / 2, 0],
  [(1 + bottom) / 2, 1],
  [(1 - bottom) / 2, 1],
]

/**
 * Centred text has no entry in either table, so the scene leaves the property out.
 */
const ALIGNMENTS = { l: 'left', r: 'right' } as const
const ANCHORS = { t: 'top', b: 'bottom' } as const

function scenes(
  root: Item,
  items: readonly Item[],
  sizes: ReadonlyMap<Item, number>,
  options: Options,
): DefinitionPlacement {
  const counts = new Map<string, number>()
  /** Colours go by the shapes of one label. */
  const nextOf = (label: string) => {
    const next = counts.get(label) ?? 0
    counts.set(label, next + 1)
    return next
  }
  const nodes: DrawingmlDiagramSceneNode[] = []
  const transitions: DiagramSceneShape[] = []
  const connections: DrawingmlDiagramSceneConnection[] = []

  const connectors = new Map(diagramConnectors(root).map((connector) => [connector.item, connector]))
  const frames = pictureFrames(items)
  const carriers = formatCarriers(items)
  // Parents come before their children in this list, so a child gets the higher order and is drawn
  // over its parent unless an offset changes that.
  for (const [number, item] of items.entries()) {
    const { shape, box } = item
    const connector = connectors.get(item)
    const styleLabel =
      item.styleLabel ?? (connector ? ('points' in connector ? 'sibTrans1D1' : 'sibTrans2D1') : 'node1')
    // The extra hundredth carries a shape just past its neighbour instead of level with it: item 3
    // with an offset of 1 gets 4.01, above item 4 and below item 5.
    const order = number + (shape?.order ?? 0) * 1.01
    const presentation = item.custom?.id ? { presentationId: item.custom.id } : {}
    // Connectors with points become lines; the others become shapes among the transitions. Neither
    // kind goes on to the code for nodes.
    if (connector) {
      if ('points' in connector) {
        connections.push({
          points: connector.points,
          hasArrow: connector.hasEnd,
          ...(connector.hasStart && { hasStart: true }),
          ...presentation,
        })
      } else {
        const { box: place, preset, rotation } = connector
        const colors = { styleLabel, colorIndex: nextOf(styleLabel) }
        const turned = rotation ? { rotation } : {}
        transitions.push({ ...place, preset, role: 'decoration', ...colors, ...turned, ...presentation, order })
      }
      continue
    }
    if (!box || item.algorithm.type === 'conn') continue
    const node = item.point.node ?? item.shown[0]?.node
    const isContent = item.shown.some((point) => point.node && (point.kind === 'node' || point.kind === 'asst'))
    // A drawn shape takes the next colour of its label. An item without one shares the colour
    // taken last, so text after the second shape of a label gets 1, as that shape did.
    const colorIndex =
      shape?.type && !shape.isHidden ? nextOf(styleLabel) : Math.max(0, (counts.get(styleLabel) ?? 1) - 1)
    const drawn = shape?.type && !shape.isHidden ? geometryOf(item, styleLabel, order, colorIndex) : undefined
    const size = sizes.get(item)
    const content = item.shown[0]?.node
    if (size === undefined) {
      if (!drawn) continue
      // Whose look the shape has: for a carrier the node that it stands around, otherwise the node
      // shown in it. A shape with neither is a picture's place or mere decoration.
      const own = carriers.has(item) ? item.point.node : isContent && !shape!.isPicture ? content : undefined
      if (own) {
        const pictureFrame = frames.get(own.id)
        nodes.push({
          ...box,
          node: withoutText(own),
          shapes: [{ ...drawn, role: 'body' }],
          colorIndex,
          isEmpty: true,
          ...(pictureFrame && { pictureFrame }),
        })
      } else if (node && shape!.isPicture) {
        nodes.push({
          ...box,
          node: withoutText(node),
          shapes: [{ ...drawn, isPicture: true }],
          colorIndex,
          isEmpty: true,
        })
      } else transitions.push(drawn)
      continue
    }
    // geometryOf calls everything decoration; here the shape holds the text of its node.
    const body = drawn && { ...drawn, role: 'body' as const }
    const pictureFrame = frames.get(content?.id)
    const texts = textScenes(item, size, body, { styleLabel, order, colorIndex }, options)
    nodes.push(...texts.map((scene) => (pictureFrame ? { ...scene, pictureFrame } : scene)))
  }
  return { nodes, transitions, connections }
}

/** Where the pictures of nodes go that have a place of their own for them. */
const pictureFrames = (items: readonly Item[]): ReadonlyMap<string | undefined, Box> =>
  new Map(
    items.flatMap(({ shape, box, point }) => (shape?.isPicture && box && point.node ? [[point.node.id, box]] : [])),
  )

/**
 * Shapes that look as their node does although its text stands elsewhere: the largest of those around a node that has no
 * shape for its text.
 */
function formatCarriers(items: readonly Item[]): ReadonlySet<Item> {
  const isDrawn = ({ shape, box }: Item) => Boolean(shape?.type && !shape.isHidden && !shape.isPicture && box)
  // Points whose text already has a drawn shape, which need no carrier.
  const shown = new Set(items.flatMap((item) => (isDrawn(item) ? item.shown.slice(0, 1) : [])))
  const largest = new Map<TreePoint, Item>()
  const areaOf = ({ box }: Item) => box!.width * box!.height
  for (const item of items) {
    const { point } = item
    const isAround = (point.kind === 'node' || point.kind === 'asst') && !shown.has(point) && item.shown.length === 0
    if (!isAround || !isDrawn(item) || item.algorithm.type === 'conn') continue
    const known = largest.get(point)
    // Of shapes with equal areas the first stays.
    if (!known || areaOf(item) > areaOf(known)) largest.set(point, item)
  }
  return new Set(largest.values())
}

/**
 * Makes a copy, so the node in the data keeps its text.
 */
const withoutText = ({ text: _text, ...node }: DrawingmlDiagramNode): DrawingmlDiagramNode => node

function geometryOf(item: Item, styleLabel: string, order: number, colorIndex: number): DiagramSceneShape {
  const { box, shape, slope, custom } = item
  // The box is worked out from the turn of the definition alone. The turn that people gave is
  // added only to the rotation, as it must not change the box.
  const laid = shape!.rotation + (item.turn ?? 0)
  const rotation = fullTurn(laid + (custom?.customRotation ?? 0))
  // Adjustments of the definition are meant for its own shape and don't suit a preset that people
  // chose instead.
  const adjustments = custom?.preset ? [] : shapeAdjustments(item)
  return {
    ...drawnBox(box!, laid),
    preset: custom?.preset ?? (slope ? 'rect' : shape!.type!),
    role: 'decoration',
    styleLabel,
    ...(rotation && { rotation }),
    ...(adjustments.length > 0 && { adjustments }),
    ...(slope && { outline: slopeOutline(slope) }),
    ...(custom?.pictureRelationshipId && custom.id && { pictureId: custom.id }),
    ...(custom?.id && { presentationId: custom.id }),
    ...(custom?.fillColor && { fill: custom.fillColor }),
    ...(custom?.lineColor && { line: custom.lineColor }),
    order,
    colorIndex,
  }
}

/**
 * The remainder keeps its sign in JavaScript, so a full turn is added before the second one: -90
 * becomes 270, and 360 becomes 0.
 */
const fullTurn = (degrees: number) => ((degrees % 360) + 360) % 360

interface Look {
  readonly styleLabel: string
  readonly order: number
  readonly colorIndex: number
}

/** The paragraphs of an item, each with its own place, so that each node can be found where its text stands. */
function textScenes(
  item: Item,
  size: number,
  body: DiagramSceneShape | undefined,
  { styleLabel, order, colorIndex }: Look,
  { appearance, measureText, drawnShare = 1 }: Options,
): DrawingmlDiagramSceneNode[] {
  const { parameters } = item.algorithm
  const paragraphs = paragraphsOf(item)
  const area = turnedWith(item, textArea(item, size))
  // A single bullet is aligned like a list, although it is placed as one text below. The first
  // paragraph exists, because an item without paragraphs has no size and doesn't get here.
  const hasDetails = paragraphs.length > 1 || paragraphs[0]!.isBullet
  const align = hasDetails
    ? (parameters.shpTxLTRAlignCh ?? (parameters.txAnchorHorzCh === 'ctr' ? 'ctr' : 'l'))
    : (parameters.parTxLTRAlign ?? 'ctr')
  const isList = paragraphs.length > 1
  // Lists ask for the anchor of their children first, then for the common one, and start at the
  // top without either; a single text stands in the middle.
  const anchor = (isList ? parameters.txAnchorVertCh : undefined) ?? parameters.txAnchorVert ?? (isList ? 't' : 'mid')
  const textAlign = ALIGNMENTS[align as 'l']
  const textAnchor = ANCHORS[anchor as 't']
  const pixels = (paragraph: ItemParagraph) => size * POINT * paragraphShare(item, paragraph)
  const common = { ...(textAlign && { textAlign }), colorIndex }
  const presentationId = item.custom?.id
  const look = { styleLabel, order, colorIndex, ...(presentationId && { presentationId }) }
  const text = { preset: 'rect', role: 'text', ...look } as const
  const { rotation, ...place } = area
  const turned = rotation ? { rotation } : {}
  const [first] = paragraphs
  if (!isList) {
    const { point, isBullet } = first!
    const shape = { ...place, ...turned, ...text }
    return [
      {
        ...item.box!,
        node: { ...point.node, text: first!.text },
        shapes: [...(body ? [body] : []), shape],
        fontSize: pixels(first!),
        ...common,
        ...(textAnchor && { textAnchor }),
        ...(isBullet && { isBullet }),
        ...(item.shown[0] !== point && { isDetail: true }),
      },
    ]
  }
  // Smaller letters need fewer lines, and empty ones below a point would look like a gap.
  const drawn = paragraphHeights(item, paragraphs, size * drawnShare, area.width, {
    breaksWords: true,
    ...(measureText && { measureText }),
    ...(appearance.fontFamily && { fontFamily: appearance.fontFamily }),
  })
  // Heights were measured for letters scaled by drawnShare and are scaled back here: with a share
  // of 0.5, 10 pixels become 20. Without a measurement each paragraph counts as one line.
  const heights =
    drawn?.map((height) => height / drawnShare) ?? paragraphs.map((paragraph) => pixels(paragraph) * LINE_HEIGHT)
  const total = heights.reduce((sum, height) => sum + height, 0)
  const free = Math.max(0, area.height - total)
  // Paragraphs 120 high in an area of 90 shrink to 0.75 of their height, so the last band still
  // ends within the area.
  const squeeze = Math.min(1, area.height / total)
  // With 100 pixels for 60 of text, the first band starts at 40 for the bottom, 20 for the middle
  // and 0 for the top.
  let at = anchor === 'b' ? free : anchor === 'mid' ? free / 2 : 0
  return paragraphs.map((paragraph, i) => {
    const { point, isBullet } = paragraph
    const indent = isBullet ? indentOf(paragraph, pixels(paragraph)) - pixels(paragraph) * 0.75 : 0
    const height = heights[i]! * squeeze
    const band = along(area, at, height, indent)
    at += height
    // The first paragraph stands for the whole item and brings its shape; the others have just
    // their bands. Bands are already where the anchor wants them, so the text in each starts at
    // its top.
    return {
      ...(i === 0 ? item.box! : band),
      node: point.node!,
      shapes: [...(i === 0 && body ? [body] : []), { ...band, ...turned, ...text }],
      fontSize: pixels(paragraph),
      ...common,
      textAnchor: 'top',
      ...(isBullet && { isBullet }),
      ...((i > 0 || item.shown[0] !== point) && { isDetail: true }),
    }
  })
}

/** Texts turn with a shape that people have turned. */
function turnedWith<Area extends Box & { readonly rotation: number }>({ box, custom }: Item, area: Area): Area {
  const turn = custom?.customRotation
  if (!turn || !box) return area
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2]
  // Only the middle of the area travels around the middle of the box. With a turn of 90 degrees,
  // an area 30 pixels to the right ends up 30 below, its width and height unchanged.
  const [dx, dy] = [area.x + area.width / 2 - x, area.y + area.height / 2 - y]
  const [cos, sin] = [Math.cos((turn * Math.PI) / 180), Math.sin((turn * Math.PI) / 180)]
  return {
    ...area,
    x: x + dx * cos - dy * sin - area.width / 2,
    y: y + dx * sin + dy * cos - area.height / 2,
    rotation: fullTurn(area.rotation + turn),
  }
}

/** A band of a text area, which may be turned about its middle. */
function along(area: Box & { readonly rotation: number }, at: number, height: number, indent: number): Box {
  // A deep indent could use up the whole width, so at least one pixel stays.
  const width = Math.max(1, area.width - indent)
  if (!area.rotation) return { x: area.x + indent, y: area.y + at, width, height }
  const angle = (area.rotation * Math.PI) / 180
  // How far the middle of the band is from that of the area before turning. An indent on the left
  // moves it by half, since the right edge stays.
  const [dx, dy] = [indent / 2, at + height / 2 - area.height / 2]
  const x = area.x + area.width / 2 + dx * Math.cos(angle) - dy * Math.sin(angle)
  const y = area.y + area.height / 2 + dx * Math.sin(angle) + dy * Math.cos(angle)
  // The box itself isn't turned; the caller adds the rotation. In an area 60 high and turned by 90
  // degrees, a first band of 20 without indent has its middle 20 pixels to the right.
  return { x: x - width / 2, y: y - height / 2, width, height }
}
