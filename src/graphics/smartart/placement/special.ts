/*
 * Places the items of a diagram in special figures such as pyramids, rings, discs, gears and
 * funnels. Each placement takes the content and a frame and returns nodes with boxes in pixels;
 * some are made by a function that takes options first. Outlines and text parts are shares of a
 * shape's own box, so they scale with it. Most figures fit a box of fixed proportions into the
 * frame and cut it up from there. A shared background is no node of its own: it is put before the
 * shapes of one node, so that it is drawn under them.
 */
import type { DrawingmlDiagramNode } from '../model/diagram-data'
import { ring, shrunk } from './arrangements'
import { bareText, type DiagramItem, detailTexts, placed, single } from './compositions'
import {
  type Box,
  type DiagramSceneShape,
  divided,
  type DrawingmlDiagramSceneNode,
  fitted,
  type Part,
  partOf,
  type Place,
  stacked,
} from './scene'
import type { DiagramContent, Placement } from './trees'

/** The first item in the middle, all others round it. */
function hubAndSpokes({
  nodes,
  connections,
}: DiagramContent): readonly [DrawingmlDiagramNode, readonly DrawingmlDiagramNode[]] {
  // The hub is the first node that no connection points to, or simply the first node if all are
  // targets. The others keep their order.
  const targets = new Set(connections.map(({ targetId }) => targetId))
  const hub = nodes.find(({ id }) => !targets.has(id)) ?? nodes[0]!
  return [hub, nodes.filter((node) => node !== hub)]
}

interface HubOptions {
  /** Sizes of the middle and of the others, as shares of the frame's shorter side. */
  readonly hubSize?: number
  /**
   * Without it, the size follows from the number of spokes.
   */
  readonly spokeSize?: number
  readonly ratio?: number
  readonly preset?: string
  readonly spokeStyle?: string
}

/** A circle in the middle with the others round it. */
export const hub =
  ({ hubSize = 0.3, spokeSize, ratio = 1, preset = 'ellipse', spokeStyle = 'node1' }: HubOptions = {}): Placement =>
  (content, frame) => {
    const [centre, spokes] = hubAndSpokes(content)
    // A hub on its own has no ring to take its middle from, so it is placed straight in the frame.
    if (spokes.length === 0)
      return [placed({ node: centre, index: 0 }, shrunk(fitted(frame, 1), 0.5), { preset: 'ellipse' })]
    const side = Math.min(frame.width, frame.height)
    // Up to three spokes get 0.3; after that they shrink, with eight at 1.5 / 10 = 0.15.
    const size = spokeSize ?? Math.min(0.3, 1.5 / (spokes.length + 2))
    // The size is turned from a share of the shorter side into one of the height. A single spoke
    // still gets a ring of two, because the middle of one box would be that box itself and the hub
    // would cover it. The second box stays unused.
    const boxes = ring({ ratio, size: () => (size * side) / frame.height })(Math.max(2, spokes.length), frame)
    const middle = ringCentre(boxes)
    const width = hubSize * side
    const box = { x: middle.x - width / 2, y: middle.y - width / 2, width, height: width }
    return [
      placed({ node: centre, index: 0 }, box, { preset: 'ellipse', styleLabel: 'lnNode1' }),
      ...spokes.map((node, index) => placed({ node, index }, boxes[index]!, { preset, styleLabel: spokeStyle })),
    ]
  }

function ringCentre(boxes: readonly Box[]) {
  // Opposite boxes of an even ring lie round the middle; else the mean of all is there.
  const mean = (of: (box: Box) => number) => boxes.reduce((sum, box) => sum + of(box), 0) / boxes.length
  return { x: mean(({ x, width }) => x + width / 2), y: mean(({ y, height }) => y + height / 2) }
}

/**
 * `from` and `to` are heights in the whole triangle, measured from its tip as shares of 1. A slice
 * from 1/3 to 2/3 has an upper edge half as wide as its lower one, from 0.25 to 0.75. At `from` 0
 * both upper points meet at 0.5 and form the tip. `to` must be above 0.
 */
const triangle = (from: number, to: number, isInverted: boolean): Place[] => {
  // The part of a triangle between two heights, in shares of that part's own box.
  const edges: Place[] = [
    [0.5 - from / to / 2, 0],
    [0.5 + from / to / 2, 0],
    [1, 1],
    [0, 1],
  ]
  return isInverted ? edges.map(([x, y]) => [x, 1 - y]) : edges
}

/** Slices of a triangle, from the tip or towards it. */
export const pyramid =
  ({ isInverted = false } = {}): Placement =>
  ({ items }, frame) => {
    const count = items.length
    // No gap here, so the slanted sides of neighbouring slices meet in one straight line.
    const slices = divided(frame, count, 'y')
    return items.flatMap((item, i) => {
      // Counts slices from the tip. Of three inverted slices, the first has `at` 2 and the full
      // width, the last has 0 and a third of it.
      const at = isInverted ? count - 1 - i : i
      const share = (at + 1) / count
      const { y, height } = slices[i]!
      const box = { x: frame.x + (frame.width * (1 - share)) / 2, y, width: frame.width * share, height }
      // Half the width of the text, taken from how wide the triangle is at 0.65 of the slice's
      // height. The tip gets 0.325, the third slice 2.65 / 3 / 2, about 0.44. Text in an upright
      // tip also starts lower, at 0.4, where there is room for it.
      const narrow = (at + 0.65) / (at + 1) / 2
      return single({
        outline: triangle(at / count, share, isInverted),
        textPart: isInverted
          ? [0.5 - narrow, 0, 0.5 + narrow, 0.8]
          : [0.5 - narrow, at === 0 ? 0.4 : 0.05, 0.5 + narrow, 1],
      })(item, box)
    })
  }

/** A triangle cut into smaller ones; the one in the middle stands on its tip. */
export const segmentedPyramid: Placement = ({ items }, frame) => {
  // Row r holds 2r + 1 triangles, so n rows hold n². Four items fill two rows; five need three
  // rows and leave four of the nine cells empty.
  const rows = Math.max(1, Math.ceil(Math.sqrt(items.length)))
  const whole = fitted(frame, 1.15)
  const [width, height] = [whole.width / rows, whole.height / rows]
  // Neighbours in a row are only half a width apart: their boxes overlap, but upright and inverted
  // triangles fit into each other. Cells run row by row from the left, in the order of the items.
  const cells = Array.from({ length: rows }, (_, row) =>
    Array.from({ length: 2 * row + 1 }, (_unused, i) => ({
      isUp: i % 2 === 0,
      box: {
        x: whole.x + whole.width / 2 - ((row + 1) * width) / 2 + (i * width) / 2,
        y: whole.y + row * height,
        width,
        height,
      },
    })),
  ).flat()
  // The text sits in the wide half of each triangle, the lower one if it stands upright. The
  // margin of 0.02 keeps neighbours apart.
  return items.flatMap((item, i) =>
    single({
      preset: 'triangle',
      outline: cells[i]!.isUp
        ? [
            [0.5, 0],
            [1, 1],
            [0, 1],
          ]
        : [
            [0, 0],
            [1, 0],
            [0.5, 1],
          ],
      textPart: cells[i]!.isUp ? [0.24, 0.48, 0.76, 0.98] : [0.24, 0.02, 0.76, 0.52],
    })(item, partOf(cells[i]!.box, 0.02, 0.02, 0.98, 0.98)),
  )
}

/** A triangle with the texts on panels over its right half. */
export const pyramidList: Placement = ({ items }, frame) => {
  const whole = fitted(frame, 1.25)
  const back = partOf(whole, 0, 0, 0.8, 1)
  // The panels start at 0.4, the middle of a triangle that is 0.8 wide. The gap is a tenth of an
  // item's share of the height: 10 pixels for four items in 400.
  const panels = divided(partOf(whole, 0.4, 0.1, 0.92, 0.9), items.length, 'y', (whole.height / items.length) * 0.1)
  return items.flatMap((item, i) => {
    const nodes = single({ preset: 'roundRect', styleLabel: 'fgAcc1' })(item, panels[i]!)
    const shape: DiagramSceneShape = { ...back, preset: 'triangle', role: 'decoration', styleLabel: 'node1' }
    // The triangle comes first among the first node's shapes, so it lies under every panel.
    return i === 0 ? [{ ...nodes[0]!, shapes: [shape, ...nodes[0]!.shapes] }, ...nodes.slice(1)] : nodes
  })
}

/** Rings round a common middle, with the texts beside them and lines between. */
export const target: Placement = ({ items }, frame) => {
  const whole = fitted(frame, 1.9)
  // As high as the whole and just as wide, the disc takes 1 / 1.9, about 0.53 of the width. The
  // texts begin at 0.57, clear of it.
  const disc = { ...whole, width: whole.height }
  const rows = divided(partOf(whole, 0.57, 0, 1, 0.6), items.length, 'y')
  return items.flatMap((item, i): DrawingmlDiagramSceneNode[] => {
    // The first item gets the largest circle. Three items have 1, 2/3 and 1/3, and the smaller
    // ones come later and so lie on top.
    const share = 1 - i / items.length
    const circle = shrunk(disc, share)
    // Rows are given out from the bottom up, so the last item, with the smallest circle, has the
    // highest text.
    const text = rows[items.length - 1 - i]!
    const main = bareText(item, partOf(text, 0, 0, item.details.length > 0 ? 0.45 : 1, 1), { textAlign: 'left' })
    const details = detailTexts(item, partOf(text, 0.48, 0, 1, 1))
    const y = text.y + text.height / 2
    const lead: DiagramSceneShape = {
      x: circle.x + circle.width / 2,
      y,
      width: text.x - circle.x - circle.width / 2,
      height: 0,
      preset: 'line',
      role: 'decoration',
      styleLabel: 'callout',
    }
    const round: DiagramSceneShape = { ...circle, preset: 'ellipse', role: 'body', styleLabel: 'node1' }
    return [{ ...main, shapes: [round, lead, ...main.shapes] }, ...details]
  })
}

/** Panels in one another, each with its text and details along its upper edge. */
export const nestedPanels: Placement = ({ items }, frame) => {
  // For three items in a height of 360, a step is 100. The panels start at 0, 100 and 200 and end
  // at 360, 348 and 336, which leaves a rim of 12 below each inner one.
  const step = frame.height / (items.length + 0.6)
  return items.flatMap((item, i) => {
    const box = {
      x: frame.x + i * step * 0.3,
      y: frame.y + i * step,
      width: frame.width - i * step * 0.6,
      height: frame.height - i * step * 1.12,
    }
    // The band of a panel that the next one leaves uncovered. Title and details have to stay
    // within it.
    const strip = { ...box, height: step * 0.92 }
    const main = placed(item, box, {
      preset: 'roundRect',
      textPart: [0.02, 0, item.details.length > 0 ? 0.4 : 0.98, strip.height / box.height],
    })
    // Without details this is an empty list, and the title takes the whole band instead.
    const cells = divided(partOf(strip, 0.42, 0.14, 0.97, 0.86), item.details.length, 'x', box.width * 0.015)
    return [
      main,
      ...item.details.map((node, at) =>
        placed({ node, index: i }, cells[at]!, { preset: 'roundRect', styleLabel: 'fgAcc1' }),
      ),
    ]
  })
}

/** Circles that overlap round a middle. */
export const venn: Placement = ({ items }, frame) => {
  const count = items.length
  const size = count < 3 ? 0.62 : 0.6
  const side = Math.min(frame.width, frame.height)
  // Two circles of 0.95 of the height would need 1.9 heights side by side; the area is only 1.6
  // wide, so they overlap within it.
  const area = fitted(frame, count === 2 ? 1.6 : 1)
  const boxes = ring({
    ratio: 1,
    size: () => (count === 2 ? 0.95 * area.height : size * side) / area.height,
    turn: count === 2 ? -90 : 0,
  })(count, area)
  const middle = ringCentre(boxes)
  return items.flatMap((item, i) => {
    const box = boxes[i]!
    // Moves the text away from the middle, where the circles overlap. 0.22 centres a text of 0.56;
    // a circle whose centre lies a quarter of its size to the right gets 0.22 + 0.25 * 0.3 =
    // 0.295. The limits keep the text inside the circle's box, as 0.36 + 0.56 is 0.92.
    const away = (start: number, length: number, centre: number) =>
      Math.max(0.08, Math.min(0.36, 0.22 + ((start + length / 2 - centre) / length) * 0.3))
    const [left, top] = [away(box.x, box.width, middle.x), away(box.y, box.height, middle.y)]
    return single({ preset: 'ellipse', styleLabel: 'vennNode1', textPart: [left, top, left + 0.56, top + 0.56] })(
      item,
      box,
    )
  })
}

/** Four quarters round a middle. With a single top item, that stands in the middle. */
export const matrix =
  ({
    preset = 'roundRect',
    back,
    gap = 0.04,
  }: { readonly preset?: string; readonly back?: string; readonly gap?: number } = {}): Placement =>
  (content, frame) => {
    // One top item with two or more details: the details become the quarters and the item itself
    // the title.
    const isTitled = content.items.length === 1 && content.items[0]!.details.length > 1
    const items: readonly DiagramItem[] = isTitled
      ? content.items[0]!.details.map((node, index, all) => ({ node, details: [], index, count: all.length }))
      : content.items
    const whole = isTitled ? frame : fitted(frame, 1)
    // Two items still stand side by side, four make 2 by 2, and five make three columns in two
    // rows.
    const columns = Math.max(2, Math.ceil(Math.sqrt(items.length)))
    const rows = Math.ceil(items.length / columns)
    // Taken from the height for both directions, so that gaps between rows and columns are equal.
    const space = whole.height * gap
    // Leaves a rim in which the shape behind stays visible.
    const area = back ? shrunk(whole, 0.86) : whole
    // Rows first, then columns: the boxes run in reading order and match the items by index.
    const boxes = divided(area, rows, 'y', isTitled ? 0 : space).flatMap((line) =>
      divided(line, columns, 'x', isTitled ? 0 : space),
    )
    const shown = items.flatMap((item, i) => {
      // The title covers the corner that points to the middle.
      const textPart: Part | undefined = isTitled
        ? [0.05, i < columns ? 0.05 : 0.32, 0.95, i < columns ? 0.68 : 0.95]
        : undefined
      return single({ preset, ...(textPart && { textPart }) })(item, boxes[i]!)
    })
    if (back) {
      const shape: DiagramSceneShape = { ...whole, preset: back, role: 'decoration', styleLabel: 'bgShp' }
      shown[0] = { ...shown[0]!, shapes: [shape, ...shown[0]!.shapes] }
    }
    if (!isTitled) return shown
    // Comes last, so that it lies over the inner corners of the quarters.
    const title = placed(content.items[0]!, shrunk(frame, 0.3), { preset: 'roundRect', styleLabel: 'fgShp' })
    return [...shown, title]
  }

/** Quarters of a disc with the details of each in its corner. */
export const cycleMatrix: Placement = ({ items }, frame) => {
  const whole = fitted(frame, 1.6)
  const disc = fitted(shrunk(whole, 0.86), 1)
  // The outline of a quarter: the disc's middle, then 13 points over 90 degrees, 7.5 degrees
  // apart. The middle is the corner of the box that faces the other quarters, so the upper left
  // one has it at [1, 1] and its arc runs from [0, 1] to [1, 0].
  const arc = (quarter: number): Place[] => {
    const points = Array.from({ length: 13 }, (_, i) => (Math.PI / 24) * i)
    const [cx, cy] = [
      [1, 1],
      [0, 1],
      [0, 0],
      [1, 0],
    ][quarter]! as [number, number]
    return [[cx, cy], ...points.map((angle): Place => [Math.abs(cx - Math.cos(angle)), Math.abs(cy - Math.sin(angle))])]
  }
  // Clockwise from the upper left, as [right, bottom]. The order must match the middles in `arc`.
  // The numbers serve both as factors and as yes or no.
  const corners = [
    [0, 0],
    [1, 0],
    [1, 1],
    [0, 1],
  ] as const
  // There are only four corners, so further items aren't shown.
  return items.slice(0, 4).flatMap((item, i) => {
    const [right, bottom] = corners[i]!
    const quarter = shrunk(partOf(disc, right / 2, bottom / 2, right / 2 + 0.5, bottom / 2 + 0.5), 0.97)
    const main = placed(item, quarter, {
      outline: arc(i),
      textPart: [right ? 0.03 : 0.27, bottom ? 0.05 : 0.3, right ? 0.73 : 0.97, bottom ? 0.7 : 0.95],
    })
    const corner = partOf(whole, right * 0.67, bottom * 0.67, right * 0.67 + 0.33, bottom * 0.67 + 0.33)
    // Keeps the text in the outer 0.68 of the panel, because the disc can cover the inner side.
    const text = partOf(corner, right ? 0.32 : 0, 0, right ? 1 : 0.68, 1)
    const details = detailTexts(item, text)
    const panel: DiagramSceneShape = { ...corner, preset: 'roundRect', role: 'decoration', styleLabel: 'bgAcc1' }
    // The quarter follows its details and so lies over the panel. An item without details gets no
    // panel.
    return [...details.map((one, at) => (at === 0 ? { ...one, shapes: [panel, ...one.shapes] } : one)), main]
  })
}

/** Slices of a disc. */
export const pie =
  ({ explosion = 0.03 } = {}): Placement =>
  ({ items }, frame) => {
    const disc = fitted(frame, 1)
    const count = Math.max(1, items.length)
    return items.flatMap((item, i) => {
      // Angles start at the top and go clockwise, as y points down: the first of four slices runs
      // from -90 to 0 degrees.
      const [start, end] = [i, i + 1].map((at) => (at / count) * 2 * Math.PI - Math.PI / 2)
      const steps = Array.from({ length: 25 }, (_, at) => start! + ((end! - start!) * at) / 24)
      const middle = (start! + end!) / 2
      // The slice moves outwards along its middle. With 0.03, a disc of 200 pixels gives 6. Making
      // it smaller by twice that share makes up for the move, as 0.47 + 0.03 is the old radius of
      // 0.5. A single slice stays in the middle.
      const shift = count > 1 ? disc.width * explosion : 0
      const box = shrunk(
        { ...disc, x: disc.x + Math.cos(middle) * shift, y: disc.y + Math.sin(middle) * shift },
        1 - 2 * explosion,
      )
      // Each slice has the box of the whole disc, so its points are shares of the disc and not of
      // the slice.
      const outline: Place[] = steps.map((angle) => [0.5 + Math.cos(angle) / 2, 0.5 + Math.sin(angle) / 2])
      const [x, y] = count === 1 ? [0.5, 0.5] : [0.5 + Math.cos(middle) * 0.28, 0.5 + Math.sin(middle) * 0.28]
      // Half the width of the text: 0.2 for two slices, 0.19 for four, 0.14 for six.
      const reach = count === 1 ? 0.35 : Math.min(0.2, 0.6 / count + 0.04)
      // A full circle leaves out the centre point, which would draw a cut from the edge to the
      // middle.
      return single({
        outline: count === 1 ? outline : [[0.5, 0.5], ...outline],
        textPart: [x - reach, y - reach * 0.7, x + reach, y + reach * 0.7],
      })(item, box)
    })
  }

/**
 * Twelve teeth of four points each, two on the outer radius and two on the inner. Shifting the
 * points by a quarter step draws each pair together: flat parts are half a step long and the
 * flanks between them one and a half.
 */
const cog: readonly Place[] = Array.from({ length: 48 }, (_, i): Place => {
  const radius = i % 4 < 2 ? 0.5 : 0.4
  const angle = ((i + (i % 2 === 0 ? 0.25 : -0.25)) / 48) * 2 * Math.PI
  return [0.5 + radius * Math.cos(angle), 0.5 + radius * Math.sin(angle)]
})

/** Cogwheels that touch. */
export const gears: Placement = ({ items }, frame) => {
  const whole = fitted(frame, 1.1)
  // Places for three wheels, the first and largest at the lower right. Further items aren't shown.
  const boxes: readonly Part[] = [
    [0.42, 0.44, 0.98, 1],
    [0.1, 0.3, 0.51, 0.75],
    [0.34, 0, 0.74, 0.44],
  ]
  return items
    .slice(0, 3)
    .flatMap((item, i) =>
      single({ outline: cog, textPart: [0.22, 0.27, 0.78, 0.73] })(item, fitted(partOf(whole, ...boxes[i]!), 1)),
    )
}

/** Balls above a funnel, with the last text below it. */
export const funnel: Placement = ({ items }, frame) => {
  const whole = fitted(frame, 1.1)
  const cone: DiagramSceneShape = {
    ...partOf(whole, 0.14, 0.04, 0.86, 0.78),
    preset: 'rect',
    role: 'decoration',
    styleLabel: 'trBgShp',
    outline: [
      [0, 0],
      [1, 0],
      [0.62, 0.9],
      [0.5, 1],
      [0.38, 0.9],
    ],
  }
  // The first ball lies lowest, the other two above it.
  const balls: readonly Part[] = [
    [0.36, 0.34, 0.62, 0.6],
    [0.22, 0.12, 0.48, 0.38],
    [0.52, 0.08, 0.78, 0.34],
  ]
  const last = items.length - 1
  return items.flatMap((item, i) => {
    // The last item is always the text below. Items between the third and the last have no ball,
    // and the empty slice drops them.
    if (i === last || i >= balls.length)
      return [bareText(item, partOf(whole, 0.1, 0.86, 0.9, 1))].slice(0, i === last ? 1 : 0)
    const [main, ...rest] = single({ preset: 'ellipse' })(item, fitted(partOf(whole, ...balls[i]!), 1))
    return [{ ...main!, shapes: i === 0 ? [cone, ...main!.shapes] : main!.shapes }, ...rest]
  })
}

/** Two sides with texts stacked on the pans of a balance. */
export const balance: Placement = ({ items }, frame) => {
  const whole = fitted(frame, 1.5)
  const beam: DiagramSceneShape = {
    ...partOf(whole, 0.08, 0.8, 0.92, 0.84),
    preset: 'rect',
    role: 'decoration',
    styleLabel: 'fgAcc1',
  }
  const foot: DiagramSceneShape = {
    ...partOf(whole, 0.42, 0.84, 0.58, 1),
    preset: 'triangle',
    role: 'decoration',
    styleLabel: 'fgAcc1',
  }
  return items.slice(0, 2).flatMap((item, i) => {
    const side = partOf(whole, i * 0.5 + 0.08, 0, i * 0.5 + 0.42, 1)
    const head = placed(item, partOf(side, 0, 0, 1, 0.17), { preset: 'roundRect', styleLabel: 'alignAccFollowNode1' })
    // At least three blocks, so that one or two details don't grow to fill the side. Reversed, the
    // first detail lies at the bottom, just above the beam, and the others pile up on it.
    const blocks = divided(
      partOf(side, 0, 0.22, 1, 0.79),
      Math.max(3, item.details.length),
      'y',
      side.height * 0.015,
    ).toReversed()
    const details = item.details.map((node, at) => placed({ node, index: i }, blocks[at]!, { preset: 'roundRect' }))
    return [i === 0 ? { ...head, shapes: [beam, foot, ...head.shapes] } : head, ...details]
  })
}

/** Frames for the details, each with its title over the upper edge. */
export const titledFrames: Placement = ({ items }, frame) => {
  // A frame without details weighs 1.5, one with two weighs 3.
  const weights = items.map(({ details }) => 1.5 + 0.75 * details.length)
  const total = weights.reduce((sum, weight) => sum + weight, 0)
  // The height of one weight, a little reduced, so that titles are equally high whatever their
  // frames hold. For weights 1.5 and 3 in a height of 450 it is 92.
  const unit = (frame.height / total) * 0.92
  // The gaps share 6% of the height between them.
  return stacked(frame, weights, (frame.height * 0.06) / Math.max(1, items.length - 1)).flatMap((box, i) => {
    const item = items[i]!
    const title = {
      x: box.x + box.width * 0.05,
      y: box.y,
      width: box.width * 0.7,
      height: Math.min(unit, box.height * 0.8),
    }
    // The frame starts halfway down the title, so its upper edge runs behind the title's middle.
    const panel = { ...box, y: box.y + title.height / 2, height: box.height - title.height / 2 }
    const shape: DiagramSceneShape = { ...panel, preset: 'rect', role: 'decoration', styleLabel: 'conFgAcc1' }
    const main = placed(item, title, { preset: 'roundRect', textAlign: 'left', textPart: [0.04, 0.02, 0.98, 0.98] })
    // Starts under the title, not at the frame's edge, and ends where the frame ends.
    const text = {
      ...panel,
      x: title.x,
      width: box.width * 0.92,
      y: title.y + title.height,
      height: box.height - title.height,
    }
    return [{ ...main, shapes: [shape, ...main.shapes] }, ...detailTexts(item, text)]
  })
}
