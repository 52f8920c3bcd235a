/*
 * Chooses how the items of a diagram are laid out and drawn, by the layout's name or else by its
 * kind. A Placement takes the content and a frame and returns placed nodes. Many are made by flow,
 * which asks an Arrangement for one box per item and lets a Composition fill each box; others come
 * ready made for layouts that need the whole content at once, such as trees. withBack wraps a
 * placement to put one large shape behind it. The tables are built once when the module loads, and
 * placementFor only looks things up in them.
 */
import type { DiagramLayoutKind } from '../definition/layout-kind'
import { type Arrangement, bands, column, grid, nested, places, ring, row, stairs } from './arrangements'
import {
  type Composition,
  detailTexts,
  headed,
  marked,
  MINUS,
  pictured,
  placed,
  PLUS,
  ruled,
  single,
} from './compositions'
import {
  balance,
  cycleMatrix,
  funnel,
  gears,
  hub,
  matrix,
  nestedPanels,
  pie,
  pyramid,
  pyramidList,
  segmentedPyramid,
  target,
  titledFrames,
  venn,
} from './special'
import { partOf } from './scene'
import { labelledTree, levelBlocks, levelTree, organizationChart, type Placement } from './trees'

/** Items in boxes of an arrangement, each drawn in the same way. */
const flow =
  (arrangement: Arrangement, composition: Composition = single()): Placement =>
  ({ items }, frame) => {
    // The arrangement sees only the number of items and the frame, never their texts, so boxes
    // don't grow with their content.
    const boxes = arrangement(items.length, frame)
    // An item without a box is left out without an error. If an arrangement with two fixed places
    // returns two boxes for three items, the third item gives no node. One item may also give
    // several nodes, as its details can stand apart from it, which is why the results are
    // flattened.
    return items.flatMap((item, i) => (boxes[i] ? composition(item, boxes[i]) : []))
  }

/**
 * These compositions are shared by many entries of the table below, so a change to one of them
 * shows in every layout that uses it.
 */
const rounded = single({ preset: 'roundRect' })
const circle = single({ preset: 'ellipse' })
const plain = single({ styleLabel: 'revTx' })
const chevron = single({ preset: 'chevron' })
/**
 * The four numbers of a part are left, top, right and bottom as shares of the box, not a width and
 * a height. In a box 200 wide the text runs from 8 to 168, which keeps it out of the point on the
 * right.
 */
const pentagon = single({ preset: 'homePlate', textPart: [0.04, 0, 0.84, 1] })

/** A picture above its text, or the text in the picture's lower part. */
const captioned = pictured({ picture: [0, 0, 1, 0.7], text: [0, 0.7, 1, 1] })
/**
 * The picture fills the whole box and the text lies over its lowest 30%, unlike above, where the
 * picture ends at 70% and the text starts there.
 */
const overlaid = pictured({ picture: [0, 0, 1, 1], text: [0, 0.7, 1, 1], textStyle: 'trBgShp' })
/**
 * Picture and text overlap on purpose: in a box 300 wide the picture reaches to 90 while the
 * text's shape starts at 60.
 */
const pictureLeft = pictured({ picture: [0, 0.1, 0.3, 0.9], text: [0.2, 0, 1, 1], textStyle: 'node1' })
/**
 * The text starts at half the width of the round picture, so the picture covers or touches the
 * left end of the text's shape.
 */
const roundPictureLeft = pictured({ picture: [0, 0, 0.3, 1], text: [0.15, 0, 1, 1], picturePreset: 'ellipse' })
/**
 * The sign is centred across the box, as 0.38 and 0.62 lie equally far from the middle, and it
 * ends just above the text. The top 38% stays empty.
 */
const dotAbove = marked({ sign: [0.38, 0.38, 0.62, 0.6], text: [0.02, 0.62, 0.98, 1] })
/**
 * The same idea turned on its side for columns: a narrow sign centred on the height, then a gap of
 * 4% of the width before the text.
 */
const dotBefore = marked({ sign: [0, 0.35, 0.06, 0.65], text: [0.1, 0, 1, 1], textAlign: 'left' })
const card = headed({ share: 0.28, detailStyle: 'bgAccFollowNode1' })
/**
 * The picture takes the middle 60% of the width and the upper half. It is round only where that
 * part of the box is square; otherwise it becomes an oval.
 */
const member = pictured({
  picture: [0.2, 0, 0.8, 0.5],
  text: [0, 0.54, 1, 1],
  picturePreset: 'ellipse',
  textStyle: 'revTx',
})
/**
 * Used together with ruled for the text cards and for NumberedTitleList, while card above stands
 * on its own.
 */
const textCard = headed({ share: 0.35, styleLabel: 'revTx', detailStyle: 'bgAccFollowNode1', side: 'top' })

/** An arrow over the whole frame behind what a placement gives. */
const withBack =
  (preset: string, part: readonly [number, number, number, number], placement: Placement, rotation = 0): Placement =>
  (content, frame) => {
    // The inner placement gets the same frame as the back shape, not the part given here. A caller
    // that wants its items inside the arrow has to narrow the frame itself, as hProcess9 does by
    // passing on only the band from 30 to 70% of the height.
    const [first, ...rest] = placement(content, frame)
    // Here the part is x, y, width and height as shares of the frame, unlike the left, top, right
    // and bottom of a composition. For arrow2 in a 400 by 300 frame at the origin, [0.02, 0.3,
    // 0.92, 0.5] gives x 8, y 90, width 368 and height 150.
    const box = {
      x: frame.x + frame.width * part[0],
      y: frame.y + frame.height * part[1],
      width: frame.width * part[2],
      height: frame.height * part[3],
    }
    // The turn is in degrees, clockwise when positive: -25 makes arrow2 rise to the right along
    // with its stairs, and 25 makes the arrow of DescendingProcess fall. A turn of 0 adds no
    // field.
    const back = { ...box, preset, role: 'decoration', styleLabel: 'bgShp', ...(rotation && { rotation }) } as const
    // The back shape belongs to the first node and stands ahead of that node's own shapes, so that
    // it comes before everything else in drawing order. Appending it, or giving it to a later
    // node, would put it over the texts. When the placement returns no nodes there is nothing to
    // attach it to, and the arrow is left out as well.
    return first ? [{ ...first, shapes: [back, ...first.shapes] }, ...rest] : []
  }

/** A hexagon for the text and one for show; the details stand beside them on alternating sides. */
const hexagons: Composition = (item, box) => {
  // Items count from 0, so the second, fourth and so on are mirrored.
  const isLeft = item.index % 2 === 1
  // Mirroring swaps the two edges as well as subtracting them from 1, which keeps left smaller
  // than right. The text's hexagon at 0.35 to 0.63 moves to 0.37 to 0.65, and the details at 0.66
  // to 1 move to 0 to 0.34.
  const part = (left: number, right: number) => partOf(box, isLeft ? 1 - right : left, 0, isLeft ? 1 - left : right, 1)
  const empty = { ...part(0.06, 0.34), preset: 'hexagon', role: 'decoration', styleLabel: 'bgShp' } as const
  const main = placed(item, part(0.35, 0.63), { preset: 'hexagon' })
  // The empty hexagon is a shape of the main node rather than a node of its own, so it can't be
  // mistaken for an item when links are drawn. The main node comes first and the details follow.
  return [{ ...main, shapes: [empty, ...main.shapes] }, ...detailTexts(item, part(0.66, 1))]
}

/** A text below an angle that leads up to the next step. */
const step: Composition = (item, box) => {
  // The composition returns the main node first and any details after it. Only the main node gets
  // the angle and the tip below; the details pass through unchanged.
  const [main, ...details] = single({ styleLabel: 'revTx', textAnchor: 'top', textAlign: 'left' })(
    item,
    partOf(box, 0.12, 0.36, 1, 1),
  )
  // The outline's points are shares of this shape, not of the item's box. In a 200 by 100 box the
  // shape covers y 20 to 100, so its top bar is 0.14 * 80 = 11.2 high and ends at 31.2, and its
  // left bar is 18 wide. The text starts at x 24 and y 36, clear of both; changing the bars means
  // checking those offsets too.
  const angle = {
    ...partOf(box, 0, 0.2, 1, 1),
    preset: 'rect',
    role: 'decoration',
    styleLabel: 'alignNode1',
    outline: [
      [0, 0],
      [1, 0],
      [1, 0.14],
      [0.09, 0.14],
      [0.09, 1],
      [0, 1],
    ],
  } as const
  // Sits at the right end in the top 15% of the box, above the bar that starts at 20%.
  const tip = {
    ...partOf(box, 0.84, 0, 1, 0.15),
    preset: 'triangle',
    role: 'decoration',
    styleLabel: 'alignNode1',
  } as const
  // The last step has nothing to lead to and gets no tip, and neither does a single item.
  const isLast = item.index === item.count - 1
  // The angle and the tip go ahead of the text's shapes, so that the text is drawn over them.
  return [{ ...main!, shapes: [angle, ...(isLast ? [] : [tip]), ...main!.shapes] }, ...details]
}

/**
 * Places are x, y, width and height, again as shares of the frame. The halves end at 0.46 and
 * start at 0.54, which leaves 8% of the width free between them.
 */
const twoSides = places([0, 0.1, 0.46, 0.8], [0.54, 0.1, 0.46, 0.8])

/**
 * Keyed by layout name; the case of a key doesn't matter for the lookup. An entry here sets boxes
 * and shapes but no links: a layout that needs its own lines or arrows must also be named in
 * STYLES in links.ts. Sizes may depend on the number of items. For cycle2, three items give 1.5 /
 * 3.6 = 0.42, which is capped at 0.36, while six give 1.5 / 6.6 = 0.23, so the circles shrink as
 * the ring fills.
 */
const PLACEMENTS: Readonly<Record<string, Placement>> = {
  default: flow(grid()),
  AlternatingHexagons: flow(column({ ratio: 3.6, gap: -0.04 }), hexagons),
  pList1: flow(
    grid({ ratio: 1, gap: 0.12 }),
    pictured({ picture: [0, 0, 1, 0.68], text: [0, 0.7, 1, 1], picturePreset: 'roundRect', textStyle: 'revTx' }),
  ),
  LinedList: flow(
    bands(0.02),
    ruled(headed({ side: 'left', share: 0.22, styleLabel: 'revTx', detailStyle: 'revTx', split: 'y' })),
  ),
  vList2: flow(column({ gap: 0.06 }), headed({ preset: 'roundRect', share: 0.45, detailStyle: 'revTx' })),
  list1: titledFrames,
  hList1: flow(row({ gap: 0.12 }), headed({ share: 0.25 })),
  SquareAccentList: flow(row({ gap: 0.08 }), ruled(headed({ share: 0.2, styleLabel: 'revTx', detailStyle: 'revTx' }))),
  hList2: flow(row({ gap: 0.15 }), pictured({ picture: [0, 0, 0.3, 0.3], text: [0.12, 0.12, 1, 1] })),
  bList2: flow(grid({ ratio: 1.1, gap: 0.15 }), captioned),
  hList9: flow(row({ gap: 0.2 }), headed({ preset: 'ellipse', share: 0.35, split: 'y' })),
  VerticalActionList: flow(bands(0.08), headed({ side: 'left', share: 0.25 })),
  IncreasingCircleProcess: flow(row({ gap: 0.1 }), marked({ sign: [0, 0, 0.3, 0.25], text: [0.32, 0, 1, 1] })),
  PieProcess: flow(row({ gap: 0.1 }), marked({ sign: [0, 0, 0.35, 0.3], text: [0.3, 0, 1, 1] })),
  hProcess7: flow(row({ gap: 0.05 }), headed({ share: 0.22, preset: 'rect' })),
  lProcess2: flow(
    row({ gap: 0.08 }),
    headed({ share: 0.25, styleLabel: 'bgShp', detailPreset: 'roundRect', detailStyle: 'node1', split: 'y' }),
  ),
  pList2: flow(row({ gap: 0.1 }), captioned),
  hList7: flow(
    row({ gap: 0.04 }),
    pictured({ picture: [0.2, 0.05, 0.8, 0.4], text: [0, 0.42, 1, 1], picturePreset: 'ellipse' }),
  ),
  PictureStrips: flow(grid({ ratio: 3, gap: 0.08 }), pictureLeft),
  vList4: flow(
    column({ gap: 0.1 }),
    pictured({ picture: [0.01, 0.08, 0.2, 0.92], text: [0, 0, 1, 1], textPart: [0.22, 0.02, 1, 0.98] }),
  ),
  AlternatingPictureBlocks: flow(
    column({ ratio: 3.2, gap: 0.15 }),
    pictured({ picture: [0, 0, 0.3, 1], text: [0.34, 0, 1, 1], alternates: true }),
  ),
  vList3: flow(column({ ratio: 5, gap: 0.3 }), roundPictureLeft),
  PictureAccentList: flow(row({ gap: 0.1 }), headed({ share: 0.22, split: 'y', detailStyle: 'node1' })),
  vList5: flow(
    column({ gap: 0.05 }),
    headed({ side: 'left', share: 0.36, preset: 'roundRect', detailPreset: 'round2SameRect' }),
  ),
  chevron2: flow(
    column({ gap: 0.08 }),
    headed({
      side: 'left',
      share: 0.2,
      preset: 'downArrowCallout',
      detailPreset: 'round2SameRect',
      detailStyle: 'alignAcc1',
    }),
  ),
  VerticalAccentList: flow(
    column({ gap: 0.15 }),
    headed({ share: 0.3, styleLabel: 'revTx', detailStyle: 'alignAccFollowNode1' }),
  ),
  vList6: flow(
    column({ gap: 0.1 }),
    headed({ side: 'left', share: 0.4, preset: 'roundRect', detailPreset: 'rightArrow' }),
  ),
  hList6: flow(row({ gap: 0.08 }), single({ preset: 'flowChartManualOperation', textPart: [0.2, 0.05, 0.8, 0.95] })),
  BlockDescendingList: flow(row({ gap: 0.06 }), headed({ share: 0.3 })),
  IconCircleLabelList: flow(row({ ratio: 0.75, gap: 0.2 }), member),
  hList3: flow(row({ gap: 0 }), headed({ share: 0.3, split: 'x', detailStyle: 'node1', styleLabel: 'dkBgShp' })),
  process4: flow(column({ gap: 0.03 }), headed({ share: 0.55, split: 'x' })),
  VerticalCurvedList: flow(
    column({ ratio: 6, gap: 0.3 }),
    marked({ sign: [0, 0, 0.16, 1], text: [0.2, 0, 1, 1], textAlign: 'left' }),
  ),
  pyramid2: pyramidList,
  target3: target,
  hierarchy3: flow(
    row({ gap: 0.25 }),
    headed({
      share: 0.3,
      preset: 'roundRect',
      split: 'y',
      detailPreset: 'roundRect',
      detailStyle: 'bgAcc1',
      gap: 0.05,
    }),
  ),
  VerticalCircleList: flow(
    column({ gap: 0.1 }),
    marked({ sign: [0.1, 0.05, 0.25, 0.5], text: [0.28, 0, 1, 1], textAlign: 'left' }),
  ),
  hierarchy4: levelBlocks,

  process1: flow(row({ ratio: 5 / 3, gap: 0.4 }), rounded),
  StepUpProcess: flow(stairs('up', { overlap: 0.04 }), step),
  StepDownProcess: flow(stairs('down'), rounded),
  NumberedLinearArrowProcess: flow(row({ gap: 0.1 }), marked({ sign: [0.3, 0.1, 0.7, 0.5], text: [0, 0.52, 1, 0.9] })),
  process3: flow(row({ gap: 0.35 }), headed({ preset: 'roundRect', share: 0.4, detailPreset: 'roundRect' })),
  hProcess10: flow(
    row({ gap: 0.25 }),
    pictured({ picture: [0, 0, 0.75, 0.5], text: [0.15, 0.4, 1, 1], textPreset: 'roundRect' }),
  ),
  hProcess4: flow(
    row({ gap: 0.15 }),
    headed({ share: 0.25, preset: 'roundRect', detailPreset: 'roundRect', detailStyle: 'alignAcc1' }),
  ),
  hProcess9: withBack('rightArrow', [0, 0, 1, 1], (content, frame) =>
    flow(row({ gap: 0.1 }), rounded)(content, {
      ...frame,
      y: frame.y + frame.height * 0.3,
      height: frame.height * 0.4,
    }),
  ),
  IncreasingArrowsProcess: flow(
    column({ gap: 0.05 }),
    headed({ share: 0.45, preset: 'homePlate', detailStyle: 'alignAcc1' }),
  ),
  hProcess3: withBack('rightArrow', [0, 0.1, 1, 0.8], (content, frame) =>
    flow(row({ gap: 0.05 }), plain)(content, {
      ...frame,
      y: frame.y + frame.height * 0.32,
      height: frame.height * 0.36,
      width: frame.width * 0.85,
    }),
  ),
  hProcess6: flow(
    row({ gap: 0.05 }),
    headed({ side: 'left', share: 0.4, preset: 'ellipse', detailPreset: 'homePlate' }),
  ),
  BulletTimeline: flow(row({ gap: 0.02 }), dotAbove),
  BulletTimelineInverted: flow(row({ gap: 0.02 }), dotAbove),
  CircleAccentTimeline: flow(
    row({ gap: 0.05 }),
    headed({ preset: 'ellipse', share: 0.45, detailStyle: 'revTx', split: 'y' }),
  ),
  hProcess11: withBack('rightArrow', [0, 0.3, 1, 0.4], flow(row({ gap: 0.05 }), dotAbove)),
  chevron1: flow(row({ ratio: 2.5, gap: -0.1 }), chevron),
  hChevron3: flow(row({ ratio: 2.5, gap: -0.2 }), (item, box) => (item.index === 0 ? pentagon : chevron)(item, box)),
  lProcess3: flow(column({ gap: 0.14 }), headed({ side: 'left', share: 0.35, preset: 'chevron' })),
  SubStepProcess: flow(row({ gap: 0.2 }), headed({ preset: 'ellipse', share: 0.5, split: 'y' })),
  PhasedProcess: flow(
    row({ gap: 0.15 }),
    headed({ side: 'bottom', share: 0.2, styleLabel: 'revTx', detailPreset: 'ellipse', split: 'y' }),
  ),
  RandomtoResultProcess: flow(row({ gap: 0.3 }), headed({ share: 0.4, preset: 'ellipse' })),
  process2: flow(column({ ratio: 1.8, gap: 0.5 }), rounded),
  vProcess5: flow(stairs('down', { overlap: 0.9, depth: 1.2 }), rounded),
  lProcess1: flow(row({ gap: 0.15 }), headed({ share: 0.25, split: 'y', gap: 0.05 })),
  CircleArrowProcess: flow(column({ ratio: 1, gap: 0.02 }), single({ preset: 'ellipse', styleLabel: 'alignAcc1' })),
  process5: flow(grid({ ratio: 5 / 3, gap: 0.4, isSnake: true }), rounded),
  bProcess3: flow(grid({ ratio: 5 / 3, gap: 0.3 })),
  bProcess4: flow(grid({ ratio: 5 / 3, gap: 0.25, isSnake: true }), rounded),
  AscendingPictureAccentProcess: flow(stairs('up'), pictureLeft),
  arrow2: withBack('rightArrow', [0.02, 0.3, 0.92, 0.5], flow(stairs('up'), plain), -25),
  DescendingProcess: withBack('rightArrow', [0.1, 0.2, 0.8, 0.5], flow(stairs('down'), plain), 25),
  bProcess2: flow(grid({ ratio: 1, gap: 0.3, isSnake: true }), circle),
  equation1: flow(row({ ratio: 1, gap: 0.6 }), circle),
  equation2: flow(column({ ratio: 1, gap: 0.5 }), circle),
  funnel1: funnel,
  gear1: gears,
  arrow6: withBack('leftRightArrow', [0, 0.1, 1, 0.8], (content, frame) =>
    flow(twoSides, plain)(content, partOf(frame, 0.2, 0.3, 0.8, 0.7)),
  ),
  arrow4: flow(
    places([0.3, 0, 0.7, 0.45], [0, 0.55, 0.7, 0.45]),
    marked({ sign: [0, 0, 0.28, 1], text: [0.32, 0, 1, 1], signs: ['upArrow', 'downArrow'], textAlign: 'left' }),
  ),
  arrow5: flow(twoSides, (item, box) =>
    single({
      preset: item.index % 2 ? 'leftArrow' : 'rightArrow',
      textPart: item.index % 2 ? [0.25, 0.25, 1, 0.75] : [0, 0.25, 0.75, 0.75],
    })(item, box),
  ),
  arrow1: flow(twoSides, (item, box) =>
    single({
      preset: item.index % 2 ? 'rightArrow' : 'leftArrow',
      textPart: item.index % 2 ? [0, 0.25, 0.75, 0.75] : [0.25, 0.25, 1, 0.75],
    })(item, box),
  ),

  cycle2: flow(ring({ ratio: 1, size: (count) => Math.min(0.36, 1.5 / (count + 0.6)) }), circle),
  cycle1: flow(ring({ ratio: 1, size: (count) => Math.min(0.36, 1.5 / (count + 0.6)) }), plain),
  cycle5: flow(ring({ ratio: 1.55 }), rounded),
  cycle6: flow(ring({ ratio: 1.55 }), rounded),
  cycle3: flow(ring({ ratio: 2 }), rounded),
  cycle7: flow(ring({ ratio: 2 }), rounded),
  cycle8: pie({ explosion: 0.04 }),
  chart3: pie(),
  radial6: hub({ hubSize: 0.34 }),
  radial1: hub(),
  radial5: hub({ hubSize: 0.27 }),
  radial3: hub({ hubSize: 0.52, spokeSize: 0.3, spokeStyle: 'vennNode1' }),
  cycle4: cycleMatrix,
  RadialCluster: hub({ preset: 'roundRect' }),
  radial4: hub({ preset: 'roundRect', ratio: 1.25 }),
  radial2: flow(column({ gap: 0.1 }), headed({ side: 'left', share: 0.3, preset: 'ellipse', detailStyle: 'revTx' })),

  orgChart1: organizationChart,
  NameandTitleOrganizationalChart: organizationChart,
  HalfCircleOrganizationChart: organizationChart,
  CirclePictureHierarchy: levelTree({ preset: 'roundRect' }),
  hierarchy1: levelTree({ preset: 'roundRect' }),
  hierarchy6: labelledTree(),
  HorizontalOrganizationChart: levelTree({ isHorizontal: true, ratio: 3 }),
  HorizontalMultiLevelHierarchy: levelTree({ isHorizontal: true, ratio: 3.2 }),
  hierarchy2: levelTree({ isHorizontal: true, ratio: 2, preset: 'roundRect' }),
  hierarchy5: labelledTree({ isHorizontal: true, ratio: 2 }),

  balance1: balance,
  CircleRelationship: hub({ hubSize: 0.5, spokeSize: 0.25 }),
  HexagonCluster: flow(
    grid({ ratio: 1.15, gap: 0.02 }),
    single({ preset: 'hexagon', textPart: [0.18, 0.1, 0.82, 0.9] }),
  ),
  OpposingIdeas: withBack('roundRect', [0.12, 0.1, 0.76, 0.8], (content, frame) =>
    flow(
      places([0.15, 0.15, 0.34, 0.7], [0.51, 0.15, 0.34, 0.7]),
      headed({ share: 0.25, styleLabel: 'revTx', detailStyle: 'revTx' }),
    )(content, frame),
  ),
  PlusandMinus: flow(twoSides, marked({ sign: [0.36, 0, 0.64, 0.3], text: [0, 0.32, 1, 1], signs: [PLUS, MINUS] })),
  ReverseList: flow(places([0.12, 0.1, 0.36, 0.8], [0.52, 0.1, 0.36, 0.8]), rounded),
  arrow3: flow(
    places([0.28, 0, 0.72, 0.46], [0, 0.54, 0.72, 0.46]),
    marked({ sign: [0, 0, 0.26, 1], text: [0.3, 0, 1, 1], signs: ['upArrow', 'downArrow'], textAlign: 'left' }),
  ),
  target2: nestedPanels,
  target1: target,
  venn1: venn,
  venn3: flow(
    row({ ratio: 1, gap: -0.2 }),
    single({ preset: 'ellipse', styleLabel: 'vennNode1', textPart: [0.18, 0.15, 0.82, 0.85] }),
  ),
  venn2: flow(nested(), (item, box) => {
    // The share of an ellipse's height, measured from its top, that its text may use before the
    // next ellipse begins. With three items the outermost gets 1 / 3.35 = 0.30 and the second 1 /
    // 2.35 = 0.43. The index stays below the count, so the divisor is at least 1.35.
    const strip = 1 / (item.count + 0.35 - item.index)
    // The innermost ellipse has no other inside it, so its text may use the middle 70% both ways
    // instead of a strip at the top. A single item is treated this way too.
    const isInner = item.index === item.count - 1
    // The strip's text starts at 15% of the strip, not of the ellipse. For the outermost of three
    // that is from about 0.045 to 0.30 of the height, and the sides are drawn in to 0.22 and 0.78
    // because an ellipse is narrow near its top.
    return single({
      preset: 'ellipse',
      textPart: isInner ? [0.15, 0.15, 0.85, 0.85] : [0.22, strip * 0.15, 0.78, strip],
    })(item, box)
  }),
  matrix3: matrix({ back: 'diamond' }),
  matrix1: matrix({ preset: 'round2SameRect', gap: 0 }),
  matrix2: matrix({ back: 'quadArrow' }),
  pyramid1: pyramid(),
  pyramid3: pyramid({ isInverted: true }),
  pyramid4: segmentedPyramid,

  AccentedPicture: flow(column({ gap: 0.15 }), roundPictureLeft),
  CircularPictureCallout: flow(column({ gap: 0.15 }), roundPictureLeft),
  SnapshotPictureList: flow(row({ gap: 0.1 }), pictured({ picture: [0, 0, 0.6, 0.9], text: [0.3, 0.6, 1, 1] })),
  SpiralPicture: flow(grid({ ratio: 1, gap: 0.02 }), overlaid),
  CaptionedPictures: flow(
    row({ gap: 0.12 }),
    pictured({ picture: [0.05, 0.03, 0.95, 0.6], text: [0, 0.62, 1, 1], textStyle: 'bgAcc1' }),
  ),
  BendingPictureCaption: flow(
    grid({ ratio: 1.2, gap: 0.15 }),
    pictured({ picture: [0, 0, 0.9, 0.85], text: [0.25, 0.72, 1, 1] }),
  ),
  BendingPictureSemiTransparentText: flow(grid({ ratio: 1.15, gap: 0.1 }), overlaid),
  BendingPictureBlocks: flow(
    grid({ ratio: 1.5, gap: 0.1 }),
    pictured({ picture: [0.3, 0, 1, 1], text: [0, 0.45, 0.42, 1] }),
  ),
  BendingPictureCaptionList: flow(grid({ ratio: 1.2, gap: 0.15 }), captioned),
  TitledPictureBlocks: flow(row({ gap: 0.12 }), pictured({ picture: [0, 0.15, 0.6, 1], text: [0, 0, 1, 0.6] })),
  PictureGrid: flow(
    grid({ ratio: 0.95, gap: 0.1, columns: 2 }),
    pictured({ picture: [0, 0.2, 1, 1], text: [0, 0, 1, 0.18], textStyle: 'revTx' }),
  ),
  PictureAccentBlocks: flow(
    grid({ ratio: 1.3, gap: 0.1 }),
    pictured({ picture: [0.25, 0, 1, 0.9], text: [0, 0.1, 0.25, 1] }),
  ),
  AlternatingPictureCircles: flow(
    column({ ratio: 4, gap: 0.05 }),
    pictured({
      picture: [0, 0, 0.25, 1],
      text: [0.3, 0.05, 1, 0.95],
      picturePreset: 'ellipse',
      textPreset: 'roundRect',
      alternates: true,
    }),
  ),
  TitlePictureLineup: flow(
    row({ gap: 0.12 }),
    pictured({ picture: [0, 0, 1, 0.55], text: [0, 0.57, 1, 1], textStyle: 'revTx' }),
  ),
  PictureLineup: flow(
    row({ gap: 0.06 }),
    pictured({ picture: [0, 0, 1, 0.55], text: [0, 0.57, 1, 1], textStyle: 'revTx' }),
  ),
  FramedTextPicture: flow(
    grid({ ratio: 1.3 }),
    pictured({ picture: [0, 0, 1, 1], text: [0.45, 0.5, 0.95, 0.92], textStyle: 'fgAcc1' }),
  ),
  BubblePictureList: flow(row({ ratio: 0.8, gap: 0.05 }), member),

  AlternatingCircleProcess: flow(row({ gap: 0.05 }), headed({ preset: 'ellipse', share: 0.45, detailStyle: 'revTx' })),
  NumberedDotsHorizontal: flow(row({ gap: 0.04 }), dotAbove),
  NumberedDotsVertical: flow(column({ gap: 0.05 }), dotBefore),
  SmallDotsHorizontal: flow(row({ gap: 0.04 }), dotAbove),
  SmallDotsVertical: flow(column({ gap: 0.05 }), dotBefore),
  MeetTheTeam: flow(row({ gap: 0.1 }), member),
  MeetTheTeamOval: flow(row({ gap: 0.1 }), member),
  MeetTheTeamCard: flow(
    grid({ ratio: 2.2, gap: 0.08, columns: 2 }),
    pictured({ picture: [0, 0, 0.35, 1], text: [0.35, 0, 1, 1], textStyle: 'bgAcc1' }),
  ),
  MeetTheTeamCardVertical: flow(
    row({ gap: 0.1 }),
    pictured({ picture: [0, 0, 1, 0.5], text: [0, 0.5, 1, 1], textStyle: 'bgAcc1' }),
  ),
  TextCardSideLineWideImage: flow(
    column({ gap: 0.1 }),
    pictured({ picture: [0, 0, 0.35, 1], text: [0.38, 0, 1, 1], textStyle: 'revTx', textAlign: 'left' }),
  ),
  TextCardShortLineWide: flow(
    column({ gap: 0.1 }),
    headed({ side: 'left', share: 0.3, styleLabel: 'revTx', detailStyle: 'revTx' }),
  ),
  ...Object.fromEntries(
    ['SideLineNumbered', 'SideLineIcon', 'SideLineQuote', 'ShortLine', 'ShortLineNumber', 'ShortLineQuote'].map(
      (name) => [`TextCard${name}`, flow(row({ gap: 0.1 }), ruled(textCard))],
    ),
  ),
  HorizontalActionList: flow(row({ gap: 0.06 }), card),
  NumberedTitleCardList: flow(row({ gap: 0.1 }), card),
  NumberedTitleList: flow(row({ gap: 0.1 }), ruled(textCard)),
}

/**
 * Keys that differ only in case would collapse into one, and the later would win. The map also
 * holds nothing but the entries of the table, so a layout named like a built-in object property,
 * such as "constructor", finds no placement here and falls back to its kind.
 */
const byFamily = new Map(Object.entries(PLACEMENTS).map(([family, placement]) => [family.toLowerCase(), placement]))

/**
 * Unlike its namesake in links.ts, this record must cover each kind, so placementFor has an answer
 * for every name. A kind added to DiagramLayoutKind doesn't compile until it has an entry here. A
 * name ending in "/vList2" is cut to "vlist2" and found above; only names that aren't found there
 * come here.
 */
const BY_KIND: Readonly<Record<DiagramLayoutKind | 'unknown', Placement>> = {
  hierarchy: levelTree(),
  pyramid: pyramid(),
  picture: flow(grid({ ratio: 1.2 }), captioned),
  matrix: flow(grid()),
  segmented: flow(row({ ratio: 2.5, gap: -0.1 }), chevron),
  stack: flow(column()),
  target,
  venn,
  relationship: flow(grid()),
  radial: hub(),
  cycle: flow(ring({ ratio: 1.55 }), rounded),
  process: flow(row({ ratio: 5 / 3, gap: 0.4 }), rounded),
  list: flow(grid()),
  unknown: flow(grid()),
}

/** Where the nodes of a layout go: by its name where that is known, else as others of its family do. */
export const placementFor = (family: string, kind: DiagramLayoutKind | 'unknown'): Placement =>
  byFamily.get(family.split('/').at(-1)!.toLowerCase()) ?? BY_KIND[kind]

/**
 * Expects the bare layout name. Unlike placementFor it doesn't cut off what stands before the last
 * slash, and no key contains a slash.
 */
export const hasPlacement = (family: string) => byFamily.has(family.toLowerCase())
