/*
 * Builds the definition trees of step-by-step SmartArt layouts and offers them as a table of
 * functions, so a tree is made only when its entry is called. An entry describes one item as parts
 * and repeats it through a row, column or grid; where scenery such as one long arrow lies behind
 * the items, a frame holds both. Places are [left, top, width, height] as shares of the
 * surrounding box, and sums above 1 reach over a neighbour. Conditions such as isOdd become part
 * of the tree, with both branches built.
 */
import {
  arrow,
  type ArrowOptions,
  arrangedByPlace,
  column,
  composed,
  detailFlow,
  diagram,
  element,
  exceptLast,
  flowPart,
  frame,
  type Frame,
  grid,
  isFirst,
  isLast,
  isOdd,
  item,
  type Part,
  part,
  type PartOptions,
  row,
  single,
  when,
} from './build'
import { box, type Definitions, details, eitherWay, picture, plain, text } from './lists'

const rounded = (options: PartOptions = {}) => single({ shape: 'roundRect', handles: [0.1], ...options })

/** Items of which each stands higher or lower than the one before, as far as there is room. */
const stairs = (direction: 'up' | 'down', parts: () => readonly Part[], { height = 0.42, overlap = 0 } = {}) =>
  row(
    item(
      arrangedByPlace((place, count) => {
        // Height of one item as a share of the whole. Taking at least 1 / count keeps neighbouring
        // steps from leaving a vertical hole: two items get 0.5 each although height is 0.42. A
        // lone item has no stair to climb and gets 0.7.
        const size = count === 1 ? 0.7 : Math.max(height, 1 / count)
        // The free height is split over the count - 1 moves between items, so the last step ends
        // exactly at the edge. Three items of 0.42 move by 0.58 / 2 = 0.29. The case of one item
        // also avoids a division by zero.
        const step = count === 1 ? 0 : (1 - size) / (count - 1)
        // Places count from 1. Going down, three items start at 0, 0.29 and 0.58; going up, the
        // order is reversed and the last has top 0. A lone item starts at 0.15, which centres its
        // 0.7.
        const top = count === 1 ? 0.15 : step * (direction === 'down' ? place - 1 : count - place)
        return parts().map((one) => {
          // A part is described as if the item had the full height; its top and height are
          // squeezed into the item's band here, while left and width stay. With top 0.29 and size
          // 0.42, a part at 0.5 with height 0.5 ends up at 0.5 with height 0.21.
          const [left, from, width, share] = one.at
          return { ...one, at: [left, top + from * size, width, share * size] }
        })
      }),
    ),
    { gap: -overlap },
  )

/**
 * Gives back a function that still wants the gap. Only the first item takes the options; they are
 * spread after the handles and can replace them, while later items stay plain chevrons.
 */
const chevronRow = (first: PartOptions) => {
  const ratio = 2.5
  return (gap: number) =>
    diagram(
      row(when(isFirst, single({ handles: [0.5], ...first }), single({ shape: 'chevron', handles: [0.5] })), {
        ratio,
        gap,
      }),
    )
}

const arrowFlow = (options: ArrowOptions = {}) => ({ gap: 0.4, between: arrow(options) })

/** A line in the middle with dots on it; the texts stand above and below it in turn. */
const timeline = (isInverted: boolean) => {
  // Texts reach over the next item, whose own stand on the other side.
  const side = (isAbove: boolean, width: number): readonly Part[] => {
    // Tops of the stem, the title and the details. Above, the stem runs from 0.12 to 0.5, and
    // below from 0.5 to 0.88, so both meet the line in the middle; the details end at 0.47 above
    // and start at 0.68 below.
    const [stem, title, list] = isAbove ? [0.12, 0.1, 0.22] : [0.5, 0.56, 0.68]
    return [
      plain([0.035, stem, 0.012, 0.38], { name: 'stem', style: 'node1' }),
      text([0.08, title, width, 0.11], { align: 'l', anchor: 'b' }),
      details([0.08, list, width, 0.25], { anchor: 't', hasBullets: false }),
    ]
  }
  // Centred at 0.04 across and 0.5 down, which puts it over the stem (centre 0.041) and on the
  // line. Moving one of the three means moving the others.
  const dot = plain([-0.06, 0.46, 0.2, 0.08], { name: 'dot', shape: 'ellipse', square: 'ctr' })
  // The line stops at 0.985, under the triangle that is turned to point right. Texts of an item
  // are 1.7 wide and reach over its neighbour, which works because odd and even items use opposite
  // sides. The last item has no neighbour to its right and gets 0.92, ending at 0.08 + 0.92 = 1.
  return frame([
    plain([0, 0.495, 0.985, 0.01], { name: 'line', style: 'node1' }),
    plain([0.965, 0.465, 0.035, 0.07], { name: 'tip', shape: 'triangle', rotation: 90, style: 'node1' }),
    flowPart(
      [0.03, 0, 0.92, 1],
      row(
        item(
          when(
            isLast,
            when(isOdd, composed([...side(!isInverted, 0.92), dot]), composed([...side(isInverted, 0.92), dot])),
            when(isOdd, composed([...side(!isInverted, 1.7), dot]), composed([...side(isInverted, 1.7), dot])),
          ),
        ),
        { gap: 0 },
      ),
    ),
  ])
}

/** Dots on a line, with the texts below them. */
export const dots = (dot: readonly Part[], { isDown = false } = {}) =>
  isDown
    ? frame([
        plain([0.055, 0.02, 0.006, 0.96], { name: 'line', style: 'bgShp' }),
        flowPart(
          [0, 0, 1, 1],
          column(
            item([
              ...dot,
              text([0.15, 0.08, 0.85, 0.34], { align: 'l', anchor: 'b' }),
              details([0.15, 0.44, 0.85, 0.54], { anchor: 't', hasBullets: false }),
            ]),
            { gap: 0.05, most: 0.4 },
          ),
        ),
      ])
    : frame([
        plain([0, 0.24, 1, 0.008], { name: 'line', style: 'bgShp' }),
        flowPart(
          [0.01, 0, 0.98, 1],
          row(
            item([
              ...dot,
              text([0, 0.36, 1, 0.16], { anchor: 'mid' }),
              details([0.04, 0.54, 0.92, 0.42], { anchor: 't', align: 'ctr', hasBullets: false }),
            ]),
            {
              gap: 0.05,
            },
          ),
        ),
      ])

/** A large arrow behind the items of a row. */
const onArrow = (shape: string, at: Frame, inner: Frame, content: Parameters<typeof row>[0], gap = 0.08) =>
  frame([plain(at, { shape, style: 'bgShp', name: 'back' }), flowPart(inner, row(content, { gap }))])

/** A wide part of an arrow that bends. */
const elbow = (at: Frame): Part => plain(at, { name: 'bend', shape: 'bentUpArrow', rotation: 90, style: 'bgImgPlace1' })

const vertical = { rotation: 270, turnsText: true } as const

export const PROCESSES: Definitions = {
  process1: () => diagram(row(rounded(), { ratio: 5 / 3, ...arrowFlow({ height: 0.62 }) })),
  StepUpProcess: () =>
    diagram(
      stairs('up', () => [
        plain([0, 0.18, 0.97, 0.5], {
          name: 'step',
          shape: 'corner',
          rotation: 90,
          handles: [0.15, 0.15],
          style: 'alignNode1',
        }),
        text([0.12, 0.3, 0.88, 0.7], { text: 'all', align: 'l', anchor: 't' }),
        exceptLast(
          plain([0.82, 0, 0.15, 0.13], {
            name: 'tip',
            shape: 'triangle',
            square: 'r',
            handles: [1],
            style: 'alignNode1',
          }),
        ),
      ]),
    ),
  // The title box takes the left 0.56 of an item and the details the right 0.42, the same figure
  // as the overlap, so the details stand above the next title. With four items the height is 0.34
  // and the step 0.22, so the next item starts 0.22 / 0.34 = 0.65 down this one, below the
  // details, which end at 0.62. The elbow runs on to 1.32 to reach that item, hence exceptLast.
  StepDownProcess: () =>
    diagram(
      stairs(
        'down',
        () => [
          exceptLast(elbow([0.1, 0.7, 0.3, 0.62])),
          box([0, 0, 0.56, 0.66], { shape: 'roundRect', handles: [0.15] }),
          details([0.58, 0.04, 0.42, 0.58], { anchor: 'mid' }),
        ],
        { height: 0.34, overlap: 0.42 },
      ),
    ),
  // Line, tip and dots share a middle close to 0.206, so changing the height of one calls for
  // changing the others. The flow ends at 0.96 and leaves the tip free. The number has the dot's
  // frame and is listed after it.
  NumberedLinearArrowProcess: () =>
    frame([
      plain([0, 0.2, 0.97, 0.012], { name: 'line', style: 'bgShp' }),
      plain([0.955, 0.172, 0.045, 0.068], { name: 'tip', shape: 'triangle', rotation: 90, style: 'bgShp' }),
      flowPart(
        [0, 0, 0.96, 1],
        row(
          item([
            plain([0.3, 0.06, 0.4, 0.29], { name: 'dot', shape: 'ellipse', square: 'ctr' }),
            text([0.3, 0.06, 0.4, 0.29], { text: 'number', style: 'node1' }),
            plain([0, 0.44, 1, 0.52], {
              name: 'card',
              shape: 'roundRect',
              style: 'alignAccFollowNode1',
              handles: [0.06],
            }),
            text([0.04, 0.46, 0.92, 0.48], { text: 'all' }),
          ]),
          { gap: 0.08 },
        ),
      ),
    ]),
  process3: () =>
    diagram(
      row(
        item([
          plain([0, 0, 0.82, 0.55], { name: 'card', shape: 'roundRect', handles: [0.1] }),
          text([0.02, 0.02, 0.78, 0.31], { style: 'node1' }),
          details([0.17, 0.34, 0.83, 0.66], {
            shape: 'roundRect',
            style: 'alignAcc1',
            handles: [0.1],
            anchor: 't',
            forDetails: false,
          }),
        ]),
        { ratio: 0.95, gap: 0.3, between: arrow({ height: 0.8 }) },
      ),
    ),
  hProcess10: () =>
    diagram(
      row(
        item([
          picture([0, 0, 0.86, 0.6], { shape: 'roundRect', handles: [0.1] }),
          part([0.14, 0.42, 0.86, 0.58], { shape: 'roundRect', text: 'all', name: 'title', handles: [0.1] }),
        ]),
        { ratio: 0.95, gap: 0.3, between: arrow({ height: 0.8 }) },
      ),
    ),
  hProcess4: () => {
    // The title box overlaps the edge of the details card by 0.12 either way: on top it covers 0
    // to 0.26 while the card starts at 0.14; at the bottom it starts at 0.74 while the card ends
    // at 0.86.
    const card = (isTop: boolean) =>
      composed([
        details([0, isTop ? 0.14 : 0, 1, 0.86], {
          shape: 'roundRect',
          style: 'bgAcc1',
          handles: [0.08],
          forDetails: false,
          anchor: 'mid',
        }),
        box([0.12, isTop ? 0 : 0.74, 0.88, 0.26], { shape: 'roundRect', handles: [0.15] }),
      ])
    return diagram(
      row(item(when(isOdd, card(false), card(true))), { ratio: 1.1, gap: 0.25, between: arrow({ height: 0.9 }) }),
    )
  },
  hProcess9: () => onArrow('rightArrow', [0.06, 0, 0.88, 1], [0, 0.3, 1, 0.4], rounded(), 0.06),
  IncreasingArrowsProcess: () =>
    diagram(
      column(
        item(
          arrangedByPlace((place, count) => {
            // Later arrows start further right but share the right edge, since their width is 1 -
            // left. Three items start at 0, 0.23 and 0.47. The start stays below 0.7, so an arrow
            // keeps more than 0.3 of the width.
            const left = ((place - 1) / Math.max(2, count)) * 0.7
            const list = { shape: 'rect', style: 'bgAcc1', anchor: 't', hasBullets: false } as const
            return [
              box([left, 0, 1 - left, 0.5], { shape: 'rightArrow', handles: [0.5, 0.5], align: 'l' }),
              details([left, 0.46, Math.min(0.5, 1 - left), 0.54], list),
            ]
          }),
        ),
        { gap: 0.02, most: 0.45 },
      ),
    ),
  // One arrow carries the whole row, and the items are mere text on it. The flow lies in the
  // default shaft of that arrow: of the heights 0.1 to 0.9, the middle half is 0.3 to 0.7.
  hProcess3: () =>
    frame([
      plain([0, 0.1, 1, 0.8], { name: 'back', shape: 'rightArrow', style: 'node1' }),
      flowPart([0.03, 0.3, 0.83, 0.4], row(item([text([0, 0, 1, 1], { text: 'all', style: 'node1' })]), { gap: 0.06 })),
    ]),
  hProcess6: () =>
    diagram(
      row(
        item([
          plain([0.22, 0, 0.78, 1], {
            name: 'arrow',
            shape: 'rightArrow',
            style: 'alignAccFollowNode1',
            handles: [0.7, 0.3],
          }),
          details([0.47, 0.18, 0.44, 0.64], { anchor: 'mid' }),
          box([0, 0.2, 0.45, 0.6], { shape: 'ellipse', square: 'l' }),
        ]),
        { ratio: 1.25, gap: 0.05 },
      ),
    ),
  BulletTimeline: () => timeline(false),
  BulletTimelineInverted: () => timeline(true),
  CircleAccentTimeline: () =>
    diagram(
      row(
        item([
          text([0, 0, 0.5, 0.36], { ...vertical, align: 'l', anchor: 'mid' }),
          plain([0, 0.4, 0.46, 0.4], { name: 'circle', shape: 'donut', handles: [0.2], square: 'l' }),
          detailFlow(
            [0.48, 0.02, 0.52, 0.78],
            row(
              item(
                [
                  text([0, 0, 1, 0.6], { ...vertical, name: 'detailText', text: 'all', align: 'l' }),
                  plain([0.1, 0.64, 0.8, 0.24], {
                    name: 'detailDot',
                    shape: 'ellipse',
                    square: 'ctr',
                    style: 'alignAccFollowNode1',
                  }),
                ],
                { name: 'detail' },
              ),
              { name: 'detail', gap: 0, most: 0.5, isPacked: true },
            ),
          ),
        ]),
        { gap: 0.04 },
      ),
    ),
  hProcess11: () => {
    const dot = plain([0.42, 0.43, 0.16, 0.14], { name: 'dot', shape: 'ellipse', square: 'ctr' })
    return frame([
      plain([0, 0.3, 1, 0.4], { name: 'back', shape: 'notchedRightArrow', style: 'alignAccFollowNode1' }),
      flowPart(
        [0, 0, 0.9, 1],
        row(
          item(
            when(
              isOdd,
              composed([text([0, 0, 1, 0.38], { text: 'all', anchor: 'b' }), dot]),
              composed([text([0, 0.62, 1, 0.38], { text: 'all', anchor: 't' }), dot]),
            ),
          ),
          { gap: 0.05 },
        ),
      ),
    ])
  },
  chevron1: () => chevronRow({ shape: 'chevron' })(-0.1),
  hChevron3: () => chevronRow({ shape: 'homePlate' })(-0.2),
  lProcess3: () =>
    diagram(
      column(
        item([
          box([0, 0, 0.36, 1], { shape: 'chevron', handles: [0.5] }),
          detailFlow(
            [0.31, 0.08, 0.69, 0.84],
            row(single({ name: 'detail', shape: 'chevron', handles: [0.5], style: 'alignAccFollowNode1' }), {
              name: 'detail',
              gap: -0.1,
              most: 0.55,
              isPacked: true,
            }),
          ),
        ]),
        // Wider ones would hide their neighbours' points.
        { gap: 0.12, most: 0.4, ratio: 6 },
      ),
    ),
  // Two arrangements for eitherWay: the first has a flow for details to the right of the circle,
  // the second has none and centres the circle, since 0.26 + 0.48 / 2 = 0.5.
  SubStepProcess: () =>
    diagram(
      row(
        item(
          eitherWay(
            [
              box([0, 0, 0.48, 1], { shape: 'ellipse', square: 'ctr' }),
              detailFlow(
                [0.54, 0.1, 0.46, 0.8],
                column(
                  item(
                    [
                      plain([0, 0.5, 0.1, 0], { name: 'tick', shape: 'line' }),
                      text([0.12, 0, 0.88, 1], { name: 'detailText', text: 'all', hasBullets: false, align: 'l' }),
                    ],
                    { name: 'detail' },
                  ),
                  { name: 'detail', gap: 0.05, most: 0.4 },
                ),
              ),
            ],
            [box([0.26, 0, 0.48, 1], { shape: 'ellipse', square: 'ctr' })],
          ),
        ),
        { gap: 0.06 },
      ),
    ),
  PhasedProcess: () =>
    diagram(
      row(
        item([
          plain([0, 0, 1, 0.8], { name: 'back', shape: 'ellipse', style: 'bgAccFollowNode1', square: 'ctr' }),
          detailFlow(
            [0.2, 0.14, 0.6, 0.52],
            column(single({ name: 'detail', shape: 'ellipse' }), { name: 'detail', ratio: 1.3, gap: 0.04, most: 0.6 }),
          ),
          box([0, 0.84, 1, 0.16], { style: 'revTx' }),
        ]),
        { ratio: 0.82, gap: 0.3, between: arrow({ height: 1 }) },
      ),
    ),
  RandomtoResultProcess: () => {
    const cloud: readonly Frame[] = [
      [0.02, 0.18, 0.1, 0.1],
      [0.16, 0.05, 0.13, 0.13],
      [0.36, 0.12, 0.09, 0.09],
      [0.52, 0.02, 0.15, 0.15],
      [0.74, 0.1, 0.1, 0.1],
      [0.88, 0.22, 0.09, 0.09],
      [0.08, 0.56, 0.12, 0.12],
      [0.28, 0.6, 0.09, 0.09],
      [0.46, 0.56, 0.13, 0.13],
      [0.68, 0.58, 0.1, 0.1],
      [0.84, 0.5, 0.12, 0.12],
    ]
    // Each dot gets its own name, dot0 to dot10, because sizes and places in a definition are tied
    // to a child by its name.
    const scattered = cloud.map((at, i) => plain(at, { name: `dot${i}`, shape: 'ellipse', square: 'ctr' }))
    const under = details([0, 0.72, 1, 0.28], { anchor: 't' })
    // isFirst is asked before isLast, so a single item, which is both, gets the cloud and not the
    // result circle. Items in between have a plain title.
    return diagram(
      row(
        item(
          when(
            isFirst,
            composed([...scattered, text([0.06, 0.28, 0.88, 0.24]), under]),
            when(
              isLast,
              composed([box([0.08, 0, 0.84, 0.7], { name: 'result', shape: 'ellipse', square: 'ctr' }), under]),
              composed([text([0, 0.1, 1, 0.5], { name: 'title2' }), under]),
            ),
          ),
        ),
        { ratio: 0.9, gap: 0.3, between: arrow({ height: 1.3 }) },
      ),
    )
  },
  process2: () => diagram(column(rounded(), { ratio: 2.6, gap: 0.5, between: downArrow() })),
  vProcess5: () =>
    diagram(
      column(
        item(
          arrangedByPlace((place, count) => {
            const width = count === 1 ? 1 : 0.78
            // The leftover width of 0.22 is split over the count - 1 moves, so three cards start
            // at 0, 0.11 and 0.22 and the last ends at 1. One card needs its own case because the
            // divisor would be 0.
            const left = count === 1 ? 0 : ((1 - width) * (place - 1)) / (count - 1)
            const arrowAt: Frame = [left + width - 0.13, 0.72, 0.1, 0.58]
            // The arrow runs down to 1.3 times the item's height, into the card that follows, so
            // it has order 9 to be stacked above that card; the last item goes without it.
            return [
              part([left, 0, width, 1], { shape: 'roundRect', text: 'all', name: 'title', align: 'l', handles: [0.1] }),
              exceptLast(
                plain(arrowAt, {
                  name: 'arrow',
                  shape: 'downArrow',
                  style: 'bgAccFollowNode1',
                  handles: [0.55, 0.45],
                  order: 9,
                  square: 'ctr',
                }),
              ),
            ]
          }),
        ),
        { gap: 0.14, most: 0.4 },
      ),
    ),
  lProcess1: () =>
    diagram(
      row(
        item([
          box([0, 0, 1, 0.2], { shape: 'roundRect', handles: [0.1] }),
          detailFlow(
            [0, 0.26, 1, 0.74],
            column(single({ name: 'detail', shape: 'roundRect', style: 'alignAccFollowNode1', handles: [0.1] }), {
              name: 'detail',
              gap: 0.3,
              most: 0.27,
              isPacked: true,
              between: downArrow('detailSpace'),
            }),
          ),
        ]),
        { gap: 0.14 },
      ),
    ),
  CircleArrowProcess: () => {
    // Angles run clockwise from the right, so 270 to 90 draws the right half of a ring and 90 to
    // 270 the left half. The ring's box is 1.2 high, beginning at -0.1, and so reaches into the
    // neighbouring items.
    const turn = (isDown: boolean) =>
      composed([
        plain([0, -0.1, 1, 1.2], {
          name: 'ring',
          shape: 'blockArc',
          handles: isDown ? [270, 90, 0.12] : [90, 270, 0.12],
          square: 'ctr',
        }),
        text([0.2, 0.2, 0.6, 0.6], { text: 'all' }),
      ])
    return diagram(column(item(when(isOdd, turn(true), turn(false))), { ratio: 1, gap: -0.12 }))
  },
  process5: () => diagram(grid(rounded(), { gap: 0.4, isSnake: true, between: arrow({ height: 0.62 }) })),
  bProcess3: () => diagram(grid(single(), { gap: 0.25, between: arrow({ isLine: true }) })),
  bProcess4: () =>
    diagram(grid(rounded(), { gap: 0.2, lineGap: 0.33, isSnake: true, inColumns: true, between: downArrow() })),
  AscendingPictureAccentProcess: () =>
    diagram(
      stairs(
        'up',
        () => [
          plain([0.3, 0.3, 0.7, 0.4], { name: 'bar', style: 'lnNode1' }),
          text([0.44, 0.3, 0.55, 0.4], { text: 'all', style: 'lnNode1', align: 'l' }),
          picture([0, 0, 0.44, 1], { shape: 'ellipse', square: 'l' }),
        ],
        { height: 0.4 },
      ),
    ),
  arrow2: () => onSlope(-1),
  DescendingProcess: () => onSlope(1),
  bProcess2: () =>
    diagram(
      grid(single({ shape: 'ellipse' }), { ratio: 1, gap: 0.35, isSnake: true, inColumns: true, between: downArrow() }),
    ),
  equation1: () => diagram(row(single({ shape: 'ellipse' }), { ratio: 1, gap: 0.75, between: sign() })),
  equation2: () => diagram(column(single({ shape: 'ellipse' }), { ratio: 1, gap: 0.75, between: sign() })),
}

/** The places of the items on a line that rises or falls, on an arrow. */
function onSlope(direction: 1 | -1) {
  // The arrow shape rises by itself, so just the falling variant is turned, by 60 degrees;
  // spreading false adds no key and leaves rotation unset for the other. The dot marks the upper
  // left of a step, and the text starts lower and to its right.
  return frame([
    plain([0.04, 0.08, 0.9, 0.84], {
      name: 'back',
      shape: 'swooshArrow',
      style: 'bgShp',
      handles: [0.25, 0.25],
      ...(direction > 0 && { rotation: 60 }),
    }),
    flowPart(
      [0.08, 0.05, 0.88, 0.92],
      stairs(
        direction < 0 ? 'up' : 'down',
        () => [
          plain([0.02, 0.1, 0.1, 0.1], { name: 'dot', shape: 'ellipse', square: 'ctr' }),
          text([0.14, 0.16, 0.86, 0.84], { text: 'all', align: 'l', anchor: 't' }),
        ],
        { height: 0.4 },
      ),
    ),
  ])
}

export function downArrow(name = 'space') {
  // The conn algorithm with automatic end points joins two neighbours wherever they lie, so the
  // arrow also fits a snake that runs in columns and then turns. Both paddings take 0.15 of the
  // distance between the items, leaving 0.7 for the arrow. presOf with axis self ties the node to
  // its transition.
  return element(
    'layoutNode',
    { name, styleLbl: 'sibTrans2D1' },
    element(
      'alg',
      { type: 'conn' },
      element('param', { type: 'begPts', val: 'auto' }),
      element('param', { type: 'endPts', val: 'auto' }),
    ),
    element('shape', { type: 'conn' }, element('adjLst')),
    element('presOf', { axis: 'self' }),
    element(
      'constrLst',
      {},
      element('constr', { type: 'w', refType: 'h', fact: 1.1 }),
      element('constr', { type: 'connDist' }),
      element('constr', { type: 'begPad', refType: 'connDist', fact: 0.15 }),
      element('constr', { type: 'endPad', refType: 'connDist', fact: 0.15 }),
    ),
  )
}

/** A sign between two items: equals before the last, plus before others. */
function sign() {
  const shape = (type: string) => element('shape', { type }, element('adjLst'))
  // The outer node is an empty square and the visible sign a child of 0.78 its size, centred at
  // 0.5, which leaves air around it. The test counts the transitions that follow: with three items
  // the first sign has one after it and becomes a plus, the second has none and becomes an equals
  // sign. Two items give just the equals sign.
  return element(
    'layoutNode',
    { name: 'space', styleLbl: 'sibTrans2D1' },
    element('alg', { type: 'composite' }, element('param', { type: 'ar', val: 1 })),
    element('shape', {}, element('adjLst')),
    element('presOf'),
    element(
      'constrLst',
      {},
      element('constr', { type: 'w', for: 'ch', forName: 'sign', refType: 'w', fact: 0.78 }),
      element('constr', { type: 'h', for: 'ch', forName: 'sign', refType: 'h', fact: 0.78 }),
      element('constr', { type: 'ctrX', for: 'ch', forName: 'sign', refType: 'w', fact: 0.5 }),
      element('constr', { type: 'ctrY', for: 'ch', forName: 'sign', refType: 'h', fact: 0.5 }),
    ),
    element(
      'layoutNode',
      { name: 'sign', styleLbl: 'sibTrans2D1' },
      element('alg', { type: 'sp' }),
      when(
        { axis: 'followSib', ptType: 'sibTrans', func: 'cnt', op: 'equ', val: 0 },
        shape('mathEqual'),
        shape('mathPlus'),
      ),
      element('presOf', { axis: 'self' }),
    ),
  )
}
