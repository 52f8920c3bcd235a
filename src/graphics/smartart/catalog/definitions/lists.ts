/*
 * Builds the layouts of the list families, along with the helpers for parts that the picture and
 * card layouts use as well. A part has a frame of left, top, width and height, given as shares of
 * the item or diagram around it. `item` gathers parts, a row, column or grid repeats the item, and
 * `diagram` or `frame` makes the root node. Two families, `vList2` and `list1`, spell out their
 * nodes and constraints instead, with heights that follow the font size of the titles.
 */
import type { DefinitionElement } from '../../definition/definition-element'
import {
  algorithm,
  arrangedByPlace,
  byPlace,
  column,
  composed,
  constraint,
  constraints,
  type Content,
  detailFlow,
  diagram,
  directed,
  eachItem,
  element,
  flowPart,
  frame,
  type Frame,
  grid,
  hasDetails,
  isLast,
  isOdd,
  item,
  layoutNode,
  type Part,
  part,
  partElement,
  type PartOptions,
  row,
  single,
  when,
} from './build'

/** The root layout node of each family, made when it is needed. */
export type Definitions = Readonly<Record<string, () => DefinitionElement>>

/** A text without a shape. */
export const text = (at: Frame, options: PartOptions = {}): Part => part(at, { text: 'self', ...options })
/** Details as a list of points. */
export const details = (at: Frame, options: PartOptions = {}): Part =>
  part(at, { text: 'details', style: 'revTx', ...options })
/**
 * Options are spread last here and in the helpers around it, so whatever a caller passes replaces
 * a default. `VerticalActionList` moves the anchor from `t` to `mid` this way and keeps the
 * rectangle and its style.
 */
export const panel = (at: Frame, options: PartOptions = {}): Part =>
  details(at, { shape: 'rect', style: 'alignAccFollowNode1', anchor: 't', forDetails: false, ...options })
export const box = (at: Frame, options: PartOptions = {}): Part => part(at, { shape: 'rect', text: 'self', ...options })
export const picture = (at: Frame, options: PartOptions = {}): Part =>
  part(at, { shape: 'rect', isPicture: true, ...options })
/**
 * Carries no text setting. Where such a shape needs words, a text part with its own frame goes on
 * top of it, as in `vList4`.
 */
export const plain = (at: Frame, options: PartOptions = {}): Part => part(at, { shape: 'rect', ...options })

/** Parts for an item with details and others for one without. */
export const eitherWay = (withDetails: readonly Part[], without: readonly Part[]): Content =>
  when(hasDetails, composed(withDetails), composed(without))

/** An item whose second, fourth and so on are mirrored. */
export const alternating = (parts: readonly Part[]) => {
  // Reflects each frame across the vertical middle: left 0.18 with width 0.242 becomes 1 - 0.18 -
  // 0.242 = 0.578. A part of full width keeps its place.
  const mirrored = parts.map((one): Part => {
    const [left, top, width, height] = one.at
    // A part may build itself differently when mirrored, so moving the frame is not enough and the
    // flag is passed on inverted. Mirroring twice thus gives the first state again.
    return { ...one, at: [1 - left - width, top, width, height], build: (isMirrored) => one.build(!isMirrored) }
  })
  // Both variants go into the definition under a test, so the choice falls for each item at layout
  // time and not here.
  return when(isOdd, composed(parts), composed(mirrored))
}

/**
 * Ties a measure of the children called `name` to the font size of the titles, so that it shrinks
 * along with them. A negative factor pulls the next node back: `titledFrames` makes titles 0.82
 * high and `overlap` -0.41, half of that, which puts the middle of a title on the edge of its
 * frame.
 */
const length = (type: string, name: string, fact: number) =>
  constraint(type, { for: 'ch', forName: name, refType: 'primFontSz', refFor: 'des', refForName: 'title', fact })

/** Bars as high as their letters, with the details below them. */
const bars = () =>
  layoutNode(
    'diagram',
    element(
      'varLst',
      {},
      element('dir'),
      element('animLvl', { val: 'lvl' }),
      element('resizeHandles', { val: 'exact' }),
    ),
    algorithm('lin', { linDir: 'fromT', vertAlign: 'mid' }),
    element('shape'),
    element('presOf'),
    constraints(
      constraint('w', { for: 'ch', forName: 'title', refType: 'w' }),
      constraint('w', { for: 'ch', forName: 'details', refType: 'w' }),
      constraint('primFontSz', { for: 'des', forName: 'title', op: 'equ', val: 65 }),
      constraint('primFontSz', { for: 'des', forName: 'details', op: 'equ', val: 65 }),
      constraint('primFontSz', {
        for: 'des',
        forName: 'details',
        refType: 'primFontSz',
        refFor: 'des',
        refForName: 'title',
        op: 'lte',
        fact: 0.78,
      }),
      length('h', 'title', 0.6),
      length('h', 'details', 0.46),
      length('h', 'space', 0.12),
    ),
    eachItem([
      partElement(box([0, 0, 1, 1], { shape: 'roundRect', align: 'l', grows: true })),
      partElement(details([0, 0, 1, 1], { anchor: 't', grows: true })),
    ]),
  )

/** Frames for the details, with the titles on their upper edges. */
const titledFrames = () =>
  layoutNode(
    'diagram',
    element(
      'varLst',
      {},
      element('dir'),
      element('animLvl', { val: 'lvl' }),
      element('resizeHandles', { val: 'exact' }),
    ),
    algorithm('lin', { linDir: 'fromT', vertAlign: 'mid' }),
    element('shape'),
    element('presOf'),
    constraints(
      constraint('w', { for: 'ch', forName: 'head', refType: 'w' }),
      constraint('w', { for: 'des', forName: 'margin', refType: 'w', fact: 0.05 }),
      constraint('w', { for: 'des', forName: 'title', refType: 'w', fact: 0.7 }),
      constraint('w', { for: 'ch', forName: 'details', refType: 'w' }),
      constraint('primFontSz', { for: 'des', forName: 'title', op: 'equ', val: 65 }),
      constraint('primFontSz', { for: 'des', forName: 'details', op: 'equ', val: 65 }),
      constraint('h', {
        for: 'des',
        forName: 'title',
        refType: 'primFontSz',
        refFor: 'des',
        refForName: 'title',
        fact: 0.82,
      }),
      length('h', 'overlap', -0.41),
      length('h', 'details', 0.7),
      constraint('tMarg', {
        for: 'ch',
        forName: 'details',
        refType: 'primFontSz',
        refFor: 'des',
        refForName: 'title',
        fact: 1.64,
      }),
      constraint('lMarg', { for: 'ch', forName: 'details', refType: 'w', fact: 0.22 }),
      constraint('rMarg', { for: 'ch', forName: 'details', refType: 'w', fact: 0.1 }),
      length('h', 'space', 0.15),
    ),
    eachItem([
      layoutNode(
        'head',
        directed(
          algorithm('lin', { linDir: 'fromL', horzAlign: 'l' }),
          algorithm('lin', { linDir: 'fromR', horzAlign: 'r' }),
        ),
        element('shape'),
        element('presOf'),
        layoutNode('margin', algorithm('sp'), element('shape'), element('presOf')),
        partElement(box([0, 0, 1, 1], { shape: 'roundRect', align: 'l' })),
      ),
      layoutNode('overlap', algorithm('sp'), element('shape'), element('presOf')),
      partElement(
        details([0, 0, 1, 1], {
          shape: 'rect',
          style: 'conFgAcc1',
          forDetails: false,
          grows: true,
          order: -2,
          anchor: 't',
        }),
      ),
    ]),
  )

/**
 * The quarter turn makes the points of the hexagon face up and down instead of left and right.
 */
const hexagon = (at: Frame, options: PartOptions = {}) =>
  part(at, { shape: 'hexagon', rotation: 90, handles: [0.25], ...options })

/** The share of a circle that is filled grows from item to item. */
const filledCircle = (at: Frame, shape: 'chord' | 'pie'): Part => ({
  name: 'level',
  at,
  square: 'l',
  isSymmetric: true,
  // The node is made by hand because its handles differ from item to item. `byPlace` supplies the
  // place, counted from 1, and the number of items.
  build: () =>
    layoutNode(
      'level',
      algorithm('sp'),
      byPlace((place, count) => {
        // Finds the angle at which a level cuts the circle, so that the filled height, not the
        // area, is place / count. Item 1 of 4 gives asin(0.5) = 30 degrees and a chord from 30 to
        // 150, through the bottom at 90, which fills the lowest quarter. Item 2 gives 0 to 180,
        // the lower half.
        const reach = Math.round((Math.asin(1 - (2 * place) / count) * 180) / Math.PI)
        // A pie starts at the top, which is -90 degrees, and grows clockwise: item 1 of 4 runs
        // from -90 to 0.
        const [from, to] = shape === 'chord' ? [reach, 180 - reach] : [-90, -90 + Math.round((360 * place) / count)]
        // For the last item both angles would fall on the same point, -90 and 270, and leave no
        // clear segment. A plain ellipse stands for the full circle.
        if (place === count) return element('shape', { type: 'ellipse' }, element('adjLst'))
        const handles = [from, to].map((val, i) => element('adj', { idx: i + 1, val }))
        return element('shape', { type: shape }, element('adjLst', {}, handles))
      }),
      element('presOf'),
    ),
})

/** Small chevrons in a line. */
const chevrons = ([left, top, width, height]: Frame): Part[] =>
  Array.from({ length: 7 }, (_, i) =>
    plain([left + (i * width) / 7, top, width / 7.6, height], {
      name: `accent${i}`,
      shape: 'chevron',
      style: 'alignAccFollowNode1',
      handles: [0.7],
    }),
  )

/**
 * The name `detail` goes both to the repeated node and to the column around it, as in the other
 * detail flows of this file. A change to one needs the same change to the other.
 */
const detailBoxes = (at: Frame, options: PartOptions = {}, most = 0.4) =>
  detailFlow(
    at,
    column(single({ name: 'detail', style: 'alignAccFollowNode1', ...options }), {
      name: 'detail',
      gap: 0.08,
      most,
      isPacked: true,
    }),
  )

export const LISTS: Definitions = {
  default: () => diagram(grid(single())),
  // The mirrored rows have their hexagons at 0.328 and 0.578 instead of 0.18 and 0.43, a shift of
  // about half a hexagon. Together with the negative gap, which lets rows overlap, their points
  // fit between those of the neighbouring rows.
  AlternatingHexagons: () =>
    diagram(
      column(
        item(
          alternating([
            hexagon([0.18, 0, 0.242, 1], { name: 'accent', style: 'alignAccFollowNode1' }),
            hexagon([0.43, 0, 0.242, 1], { text: 'self' }),
            details([0.69, 0.1, 0.31, 0.8], { anchor: 'mid' }),
          ]),
        ),
        { ratio: 3.6, gap: -0.15 },
      ),
    ),
  pList1: () =>
    diagram(
      grid(
        item([picture([0, 0, 1, 0.69], { shape: 'roundRect' }), text([0, 0.7, 1, 0.3], { text: 'all', anchor: 't' })]),
        {
          ratio: 1.05,
          gap: 0.1,
        },
      ),
    ),
  // Lines are shapes with a height of 0: one on the upper edge of each item, and one on the lower
  // edge of each detail, just below its text, which ends at 0.96.
  LinedList: () =>
    diagram(
      column(
        item([
          plain([0, 0, 1, 0], { shape: 'line', style: 'alignNode1' }),
          text([0, 0.02, 0.26, 0.96], { align: 'l', anchor: 't' }),
          detailFlow(
            [0.28, 0.03, 0.72, 0.95],
            column(
              item(
                [
                  text([0, 0, 1, 0.96], {
                    name: 'detailText',
                    text: 'all',
                    align: 'l',
                    anchor: 'mid',
                    hasBullets: false,
                  }),
                  plain([0, 1, 1, 0], { shape: 'line', style: 'callout' }),
                ],
                { name: 'detail' },
              ),
              { name: 'detail', gap: 0.04, most: 0.5, isPacked: true },
            ),
          ),
        ]),
        { gap: 0.03 },
      ),
    ),
  vList2: bars,
  list1: titledFrames,
  hList1: () => diagram(row(item([box([0, 0, 1, 0.22]), panel([0, 0.22, 1, 0.78])]), { gap: 0.14 })),
  // A small square beside each detail takes the place of a bullet, hence `hasBullets: false` on
  // the text.
  SquareAccentList: () =>
    diagram(
      row(
        item([
          text([0, 0, 1, 0.17], { align: 'l', anchor: 'b' }),
          plain([0, 0.18, 1, 0.025], { style: 'alignNode1' }),
          detailFlow(
            [0, 0.25, 1, 0.75],
            column(
              item(
                [
                  plain([0, 0.3, 0.08, 0.4], { style: 'solidFgAcc1', square: 'l' }),
                  text([0.12, 0, 0.88, 1], {
                    name: 'detailText',
                    text: 'all',
                    align: 'l',
                    anchor: 'mid',
                    hasBullets: false,
                  }),
                ],
                { name: 'detail' },
              ),
              { name: 'detail', gap: 0.05, most: 0.25, isPacked: true },
            ),
          ),
        ]),
        { gap: 0.1 },
      ),
    ),
  hList2: () =>
    diagram(
      row(
        item([
          plain([0.15, 0.14, 0.85, 0.86], { name: 'back' }),
          // Below the picture, which covers a corner.
          details([0.15, 0.29, 0.85, 0.71], { style: 'node1', anchor: 't' }),
          text([0, 0.3, 0.14, 0.7], { name: 'side', rotation: 270, turnsText: true, align: 'r' }),
          picture([0, 0, 0.32, 0.27], { square: 'l' }),
        ]),
        { gap: 0.18 },
      ),
    ),
  // The title stops at 0.68, short of the picture at 0.69. The round picture, from 0.66 to 1,
  // stands out above and below the title bar, which runs from 0.72 to 0.96.
  bList2: () =>
    diagram(
      grid(
        item([
          details([0, 0, 1, 0.72], { shape: 'round2SameRect', style: 'alignAcc1', forDetails: false, anchor: 't' }),
          plain([0, 0.72, 1, 0.24], { style: 'node1' }),
          text([0, 0.72, 0.68, 0.24], { style: 'node1', align: 'l' }),
          picture([0.69, 0.66, 0.31, 0.34], { shape: 'ellipse', square: 'ctr' }),
        ]),
        { ratio: 1.15, gap: 0.14 },
      ),
    ),
  // The circle reaches over the upper left corner of the details, which start at 0.26 across and
  // 0.22 down, so its `order` matters as well as its place in the list.
  hList9: () =>
    diagram(
      row(
        item([
          detailFlow(
            [0.26, 0.22, 0.74, 0.78],
            column(single({ style: 'alignAccFollowNode1', name: 'detail' }), {
              name: 'detail',
              gap: 0,
              most: 0.42,
              isPacked: true,
            }),
          ),
          box([0, 0, 0.5, 0.36], { shape: 'ellipse', square: 'l', order: 9 }),
        ]),
        { gap: 0.1 },
      ),
    ),
  VerticalActionList: () =>
    diagram(
      column(item([box([0, 0, 0.24, 1]), panel([0.24, 0, 0.76, 1], { anchor: 'mid', hasBullets: false })]), {
        gap: 0.08,
        most: 0.34,
      }),
    ),
  // The level sits inside the background circle with a tenth of its frame free on each side: 0.027
  // of 0.27 and 0.03 of 0.3. `PieProcess` keeps the same proportion.
  IncreasingCircleProcess: () =>
    diagram(
      row(
        item([
          plain([0, 0, 0.27, 0.3], { shape: 'ellipse', style: 'bgShp', square: 'l', name: 'circle' }),
          filledCircle([0.027, 0.03, 0.216, 0.24], 'chord'),
          text([0.3, 0, 0.7, 0.28], { align: 'l' }),
          details([0.3, 0.3, 0.7, 0.7], { anchor: 't', hasBullets: false }),
        ]),
        { ratio: 1.1, gap: 0.06 },
      ),
    ),
  PieProcess: () =>
    diagram(
      row(
        item([
          plain([0, 0, 0.42, 0.4], { shape: 'ellipse', style: 'bgShp', square: 'l', name: 'circle' }),
          filledCircle([0.042, 0.04, 0.336, 0.32], 'pie'),
          text([0, 0.42, 0.25, 0.58], { name: 'side', rotation: 270, turnsText: true, align: 'r' }),
          details([0.46, 0, 0.54, 1], { anchor: 't', hasBullets: false }),
        ]),
        { ratio: 0.8, gap: 0.05 },
      ),
    ),
  hProcess7: () =>
    diagram(
      row(
        item([
          plain([0, 0, 1, 1], { shape: 'roundRect', style: 'node1', handles: [0.05] }),
          text([0, 0.03, 0.2, 0.94], { name: 'side', style: 'node1', rotation: 270, turnsText: true, align: 'r' }),
          details([0.22, 0.03, 0.76, 0.94], { style: 'node1', anchor: 't', hasBullets: false }),
        ]),
        { gap: 0.05 },
      ),
    ),
  lProcess2: () =>
    diagram(
      row(
        item([
          plain([0, 0, 1, 1], { shape: 'roundRect', style: 'bgShp', handles: [0.1] }),
          text([0.03, 0, 0.94, 0.28]),
          detailBoxes([0.1, 0.3, 0.8, 0.65], { shape: 'roundRect', style: 'node1', handles: [0.1] }, 0.65),
        ]),
        { gap: 0.075 },
      ),
    ),
  // The band is drawn once behind the whole row, while the flow repeats only the pictures and
  // texts. `round2SameRect` rounds its upper corners, so the half turn brings the rounding to the
  // bottom, away from the picture.
  pList2: () =>
    frame([
      plain([0, 0, 1, 0.46], { shape: 'roundRect', style: 'alignAccFollowNode1', handles: [0.1] }),
      flowPart(
        [0.03, 0.06, 0.94, 0.94],
        row(
          item([
            picture([0, 0, 1, 0.36], { shape: 'roundRect', handles: [0.1] }),
            part([0, 0.4, 1, 0.6], {
              shape: 'round2SameRect',
              rotation: 180,
              text: 'all',
              name: 'title',
              anchor: 't',
              handles: [0.1, 0],
            }),
          ]),
          { gap: 0.1 },
        ),
      ),
    ]),
  // One arrow spans all the cards, so it stands outside the flow. It begins at 0.81, below the
  // texts, which end at 0.78.
  hList7: () =>
    frame([
      flowPart(
        [0, 0, 1, 1],
        row(
          item([
            plain([0, 0, 1, 1], { shape: 'roundRect', style: 'node1', handles: [0.1] }),
            text([0.02, 0.42, 0.96, 0.36], { text: 'all', style: 'node1', anchor: 't' }),
            picture([0.2, 0.06, 0.6, 0.33], { shape: 'ellipse', square: 'ctr' }),
          ]),
          { gap: 0.03 },
        ),
      ),
      plain([0.04, 0.81, 0.92, 0.14], { shape: 'leftRightArrow', style: 'fgShp' }),
    ]),
  PictureStrips: () =>
    diagram(
      grid(
        item([
          plain([0.06, 0.15, 0.94, 0.85], { style: 'solidFgAcc1' }),
          text([0.28, 0.15, 0.71, 0.85], { text: 'all', align: 'l' }),
          picture([0, 0, 0.24, 0.85], {}),
        ]),
        { ratio: 3, gap: 0.07 },
      ),
    ),
  vList4: () =>
    diagram(
      column(
        item([
          plain([0, 0, 1, 1], { shape: 'roundRect', style: 'node1', handles: [0.1] }),
          picture([0.02, 0.1, 0.2, 0.8], { shape: 'roundRect', handles: [0.1] }),
          text([0.24, 0.02, 0.74, 0.96], { text: 'all', style: 'node1', align: 'l' }),
        ]),
        { gap: 0.1 },
      ),
    ),
  AlternatingPictureBlocks: () =>
    diagram(
      column(item(alternating([picture([0, 0, 0.31, 1]), box([0.34, 0, 0.66, 1], { text: 'all' })])), {
        ratio: 3.2,
        gap: 0.12,
      }),
    ),
  // The half turn makes the plate point to the left, where the round picture covers its tip. The
  // text starts at 0.24, past the picture.
  vList3: () =>
    diagram(
      column(
        item([
          plain([0.1, 0, 0.9, 1], { shape: 'homePlate', rotation: 180 }),
          text([0.24, 0, 0.75, 1], { text: 'all', style: 'node1' }),
          picture([0, 0, 0.2, 1], { shape: 'ellipse', square: 'l' }),
        ]),
        { ratio: 5, gap: 0.3 },
      ),
    ),
  PictureAccentList: () =>
    diagram(
      row(
        item([
          box([0, 0, 1, 0.2], { shape: 'roundRect' }),
          detailFlow(
            [0, 0.24, 1, 0.76],
            column(
              item(
                [
                  picture([0, 0, 0.2, 1], { shape: 'roundRect', square: 'l' }),
                  box([0.22, 0, 0.78, 1], { name: 'detailText', text: 'all', shape: 'roundRect' }),
                ],
                { name: 'detail' },
              ),
              { name: 'detail', gap: 0.12, most: 0.3, isPacked: true },
            ),
          ),
        ]),
        { gap: 0.08 },
      ),
    ),
  vList5: () =>
    diagram(
      column(
        item([
          box([0, 0, 0.36, 1], { shape: 'roundRect', order: 3 }),
          details([0.36, 0.1, 0.64, 0.8], {
            shape: 'round2SameRect',
            style: 'alignAccFollowNode1',
            rotation: 90,
            anchor: 'mid',
          }),
        ]),
        { gap: 0.05 },
      ),
    ),
  // Turned by a quarter, the chevrons point down, and the negative gap lets the tip of each reach
  // into the notch of the next.
  chevron2: () =>
    diagram(
      column(
        item([
          details([0.17, 0, 0.83, 0.66], {
            shape: 'round2SameRect',
            style: 'alignAcc1',
            rotation: 90,
            anchor: 'mid',
            forDetails: false,
          }),
          box([0, 0, 0.17, 1], { shape: 'chevron', rotation: 90, handles: [0.35] }),
        ]),
        { gap: -0.08 },
      ),
    ),
  // The seven chevrons are parts of the item like the others. Each is 1 / 7.6 = 0.132 wide at
  // steps of 1 / 7 = 0.143, which leaves 0.011 between them.
  VerticalAccentList: () =>
    diagram(
      column(
        item([
          text([0, 0, 1, 0.32], { align: 'l', anchor: 'b' }),
          ...chevrons([0, 0.34, 1, 0.14]),
          details([0, 0.52, 1, 0.48], { shape: 'rect', style: 'solidFgAcc1', anchor: 'mid' }),
        ]),
        { gap: 0.12 },
      ),
    ),
  vList6: () =>
    diagram(
      column(
        item([
          box([0, 0, 0.4, 1], { shape: 'roundRect' }),
          details([0.4, 0, 0.6, 1], {
            shape: 'rightArrow',
            style: 'alignAccFollowNode1',
            handles: [0.75, 0.5],
            anchor: 'mid',
            forDetails: false,
          }),
        ]),
        { gap: 0.1 },
      ),
    ),
  // The shape is broad at the top, and this turn brings the broad side to the left.
  hList6: () => diagram(row(single({ shape: 'flowChartManualOperation', rotation: 270 }), { gap: 0.075 })),
  BlockDescendingList: () =>
    diagram(
      row(
        item(
          arrangedByPlace((place, count) => {
            // Each block starts lower than the one before, and all end at 1. Counting at least 3
            // keeps the steps of short lists at 0.2 or less. The top stays below 0.6, so the
            // details, 0.8 - top high, keep more than 0.2.
            const top = ((place - 1) / Math.max(3, count)) * 0.6
            return [
              plain([0, top, 1, 1 - top], { name: 'block', style: 'node1' }),
              text([0.02, top, 0.96, 0.2], { style: 'node1', align: 'l' }),
              details([0.02, top + 0.2, 0.96, 0.8 - top], { style: 'node1', anchor: 't' }),
            ]
          }),
        ),
        { gap: 0.02 },
      ),
    ),
  // Circle and picture share the centre (0.5, 0.34), and the picture frame is half as large. Move
  // or resize them together.
  IconCircleLabelList: () =>
    diagram(
      row(
        item([
          plain([0.14, 0, 0.72, 0.68], { shape: 'ellipse', style: 'bgShp', square: 'ctr' }),
          picture([0.32, 0.17, 0.36, 0.34], { square: 'ctr' }),
          text([0, 0.72, 1, 0.28], { text: 'all', anchor: 't' }),
        ]),
        { ratio: 0.95, gap: 0.15 },
      ),
    ),
  hList3: () =>
    diagram(
      row(
        item([
          box([0, 0, 1, 0.28], { style: 'dkBgShp' }),
          detailFlow([0, 0.28, 1, 0.65], row(single({ name: 'detail' }), { name: 'detail', gap: 0 })),
          plain([0, 0.93, 1, 0.07], { style: 'dkBgShp' }),
        ]),
        { gap: 0.04 },
      ),
    ),
  // Rows are stacked boxes that point down to the next one, with the details side by side in the
  // lower part of the box.
  process4: () => {
    const segments = (top: number, height: number) =>
      detailFlow(
        [0, top, 1, height],
        row(single({ name: 'detail', style: 'alignAccFollowNode1' }), { name: 'detail', gap: 0 }),
      )
    // `body` is the share of the height above the arrow head. With 0.7 the title takes 0.364 and
    // the details run from 0.378 to 0.7, so neither enters the head. Without details the title has
    // the whole body.
    const row4 = (shape: string, body: number) => {
      // A plain rectangle has no handles, so none are passed for it. The last handle of the
      // callout is its body and must match the space that the texts are given.
      const whole = plain([0, 0, 1, 1], { shape, ...(shape === 'rect' ? {} : { handles: [0.25, 0.25, 0.2, body] }) })
      return eitherWay(
        [whole, text([0, 0, 1, body * 0.52], { style: 'node1' }), segments(body * 0.54, body * 0.46)],
        [whole, text([0, 0, 1, body], { style: 'node1' })],
      )
    }
    // The last row has nothing to point to and is a rectangle with a body of 1. The slight
    // negative gap makes the arrow tips touch the row below.
    return diagram(column(item(when(isLast, row4('rect', 1), row4('downArrowCallout', 0.7))), { gap: -0.02 }))
  },
  // The arc is the right half of an ellipse centred at 0.12 across. The flow starts at that same
  // 0.12, so the places of the items can be measured from the centre of the arc.
  VerticalCurvedList: () =>
    frame(
      [
        plain([0, 0, 0.24, 1], { name: 'curve', shape: 'arc', style: 'parChTrans1D1', handles: [-90, 90] }),
        flowPart(
          [0.12, 0.06, 0.88, 0.88],
          column(
            item(
              arrangedByPlace((place, count) => {
                // Distance from the middle of the arc, from -0.86 for the first item to 0.86 for
                // the last; three items give -0.86, 0 and 0.86. A single item is set to 0, as
                // count - 1 would divide by zero.
                const height = count === 1 ? 0 : ((place - 1) / (count - 1) - 0.5) * 0.86 * 2
                // Follows the ellipse, whose half width of 0.12 is 0.136 of the flow width of
                // 0.88. The middle item gets 0.136 - 0.05 = 0.086, the outermost about 0.019.
                // Heights within 0.86 keep the root real.
                const left = 0.136 * Math.sqrt(1 - height ** 2) - 0.05
                // The bar begins at the centre of the dot, left + 0.05, which lies on the arc, and
                // ends at 1. The dot is held at 0 or more because the outermost items would put it
                // slightly outside.
                return [
                  plain([left + 0.05, 0.1, 0.95 - left, 0.8], { name: 'bar', style: 'node1' }),
                  text([left + 0.15, 0.1, 0.85 - left, 0.8], { style: 'node1', text: 'all', align: 'l' }),
                  plain([Math.max(0, left - 0.02), 0, 0.14, 1], {
                    name: 'dot',
                    shape: 'ellipse',
                    style: 'solidFgAcc1',
                    square: 'ctr',
                  }),
                ]
              }),
            ),
            { gap: 0.25, most: 0.28 },
          ),
        ),
      ],
      { ratio: 1.55 },
    ),
  VerticalCircleList: () =>
    diagram(
      column(
        item([
          plain([0.04, 0, 0.2, 1], { shape: 'ellipse', style: 'vennNode1', square: 'l' }),
          text([0.22, 0.02, 0.78, 0.4], { align: 'l', anchor: 'mid' }),
          details([0.22, 0.42, 0.78, 0.56], { anchor: 't' }),
        ]),
        { gap: 0.04, most: 0.4 },
      ),
    ),
}
