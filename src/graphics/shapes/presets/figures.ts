/*
 * Draws the basic figures, from plain polygons, stars and gears to cut rectangles, arcs and shaded
 * solids, as outlines keyed by name. An entry reads its handles as fractions, with their limits in
 * 100,000ths, traces the path and then sets a text box and sites where it has them. Angles are in
 * degrees, 0 to the right and growing clockwise, and an arc goes on from where the pen stands, so
 * the order of calls in a chain is the shape. Shaded figures lay down borderless fills first and
 * draw their lines last.
 */
import { cos, direction, type Outline, pin, type Sketch, sin, turnBetween } from './sketch'

/** What a quarter circle takes from text in its corner. */
const ROUND = 1 - Math.SQRT1_2

type Corner = readonly [size: number, isRound: boolean]

/** A rectangle whose corners are cut or rounded, from the top left clockwise. */
function cornered(s: Sketch, [topLeft, topRight, bottomRight, bottomLeft]: readonly Corner[]): Sketch {
  const { w, h } = s
  // (fromX, fromY) points from the corner back along the side on which the pen arrives. At the top
  // right it is (-1, 0), so with size = 10 the pen comes to (w - 10, 0); start is the angle at
  // which the rounding begins there.
  const around: readonly (readonly [Corner, x: number, y: number, fromX: number, fromY: number, start: number])[] = [
    [topLeft!, 0, 0, 0, 1, 180],
    [topRight!, w, 0, -1, 0, 270],
    [bottomRight!, w, h, 0, -1, 0],
    [bottomLeft!, 0, h, 1, 0, 90],
  ]
  for (const [index, [[size, isRound], x, y, fromX, fromY, start]] of around.entries()) {
    const from = [x + fromX * size, y + fromY * size] as const
    if (index === 0) s.move(...from)
    else s.line(...from)
    // The corner point has been reached already; a size of 0 would add an empty arc or a doubled
    // point.
    if (size === 0) continue
    if (isRound) s.arc(size, size, start, 90)
    else s.line(x + fromY * size, y - fromX * size)
  }
  return s.close()
}

const rounded = (size: number): Corner => [size, true]
const cut = (size: number): Corner => [size, false]

/** Points around the middle, the first one on top. */
function around(s: Sketch, count: number, rx: number, ry: number, y = s.vc, turned = 0): Corners {
  return Array.from({ length: count }, (_, index) => {
    // The 90 degrees put the first point on top; turned counts in steps between points. For 10
    // points the first angle is -90, and -72 with turned = 0.5, which gives the decagon a level
    // upper edge.
    const angle = (360 * (index + turned)) / count - 90
    return [s.hc + rx * cos(angle), y + ry * sin(angle)]
  })
}

type Corners = readonly (readonly [x: number, y: number])[]

/** The file format counts the sites of polygons and stars one way or the other. */
const againstClock = (corners: Corners) => [corners[0]!, ...corners.slice(1).toReversed()].flat()
const clockwise = (corners: Corners, first: number) => [...corners.slice(first), ...corners.slice(0, first)].flat()

/**
 * Stars are stretched so that their tips touch the box. Text keeps inside the inner points: how far it reaches to the
 * sides, up and down, as parts of the inner radius.
 */
const star =
  (
    tips: number,
    depth: number,
    [side, up, down = up]: readonly [number, number, number?],
    stretchX = 100_000,
    stretchY = 100_000,
  ): Outline =>
  (s) => {
    const [fx, fy] = [s.share('hf', stretchX, 1e9), s.share('vf', stretchY, 1e9)]
    // The centre moves down with the stretch, so the top tip stays at 0 while the lowest ones
    // reach h. For star5 with h = 100, ry is 55.28 and the lower tips lie at 55.28 * 1.809 = 100.
    const [rx, ry, y] = [s.hc * fx, s.vc * fy, s.vc * fy]
    // Twice the fraction gives the inner radius as a part of the outer one: 19,098 becomes 0.382.
    // At the limit of 50,000 the inner points lie as far out as the tips.
    const inner = s.share('adj', depth, 50_000) * 2
    const outside = around(s, tips, rx, ry, y)
    const inside = around(s, tips, rx * inner, ry * inner, y, 0.5)
    s.polygon(...outside.flatMap((point, index) => [...point, ...inside[index]!]))
    s.text(s.hc - rx * inner * side, y - ry * inner * up, s.hc + rx * inner * side, y + ry * inner * down)
    s.sites(...(tips < 6 ? againstClock(outside) : clockwise(outside, tips < 8 ? 1 : 2)))
  }

const DIAGONAL = [Math.SQRT1_2, Math.SQRT1_2] as const

/** The sector between two handles. */
function sector(s: Sketch, first: number, last: number) {
  const [start, end] = [s.angle('adj1', first), s.angle('adj2', last)]
  const point = onEllipse(s, start)
  return { start, end, swing: turnBetween(start, end), point }
}

/** The point of an ellipse that one sees in a direction. */
export function onEllipse(s: Sketch, angle: number, rx = s.hc, ry = s.vc): [x: number, y: number] {
  // A seen direction isn't the parameter of the ellipse unless both radii are equal. With rx =
  // 200, ry = 100 and 45 degrees the parameter is about 63.4 degrees and the point lies 89.4 right
  // and 89.4 down, which is seen at 45.
  const parameter = Math.atan2(rx * sin(angle), ry * cos(angle))
  return [s.hc + rx * Math.cos(parameter), s.vc + ry * Math.sin(parameter)]
}

const eightSites = (s: Sketch) => {
  const { w, h, hc, vc } = s
  const [x, y] = [hc * Math.SQRT1_2, vc * Math.SQRT1_2]
  return s.sites(hc, 0, hc - x, vc - y, 0, vc, hc - x, vc + y, hc, h, hc + x, vc + y, w, vc, hc + x, vc - y)
}

/** The box around the points, and around those ends of the ellipse that the arc passes. */
function boundsOfArc(s: Sketch, start: number, swing: number, points: readonly (readonly [number, number])[]) {
  // The remainder makes an end that coincides with the start count as passed, with a turn of 0.
  // From 270 with a swing of 90 the top and the right end are passed, so text reaches 0 at the top
  // and w at the right.
  const passes = (angle: number) => turnBetween(start, angle) % 360 <= swing
  const xs = points.map(([x]) => x)
  const ys = points.map(([, y]) => y)
  s.text(
    passes(180) ? 0 : Math.min(...xs),
    passes(270) ? 0 : Math.min(...ys),
    passes(0) ? s.w : Math.max(...xs),
    passes(90) ? s.h : Math.max(...ys),
  )
}

/** One tooth after another, standing on an ellipse. */
const gear =
  (teeth: number, height: number, slope: number): Outline =>
  (s) => {
    const th = s.ss * s.share('adj1', height, 20_000)
    const inset = s.ss * s.share('adj2', slope, teeth === 6 ? 5358 : 2679)
    const [rx, ry] = [s.hc - th, s.vc - th]
    const half = direction(Math.min(rx, ry), th / 2 + inset / 2)
    const ends: number[] = []
    for (let tooth = 0; tooth < teeth; tooth++) {
      const angle = 270 + (360 * (tooth + 1)) / teeth
      // Turns an angle measured as on a circle into the direction in which that point of the
      // ellipse is seen, which onEllipse and the arc work with.
      const seen = (turn: number) => direction(rx * cos(turn), ry * sin(turn))
      const [from, to] = [seen(angle - half), seen(angle + half)]
      const [ax, ay] = onEllipse(s, from, rx, ry)
      const [dx, dy] = onEllipse(s, to, rx, ry)
      const length = Math.hypot(dx - ax, dy - ay) || 1
      const [ux, uy] = [(dx - ax) / length, (dy - ay) / length]
      // The tooth's top is narrower than its foot by inset at both ends. (uy, -ux) points
      // outwards, because the teeth go round clockwise: on top the foot runs to the right and the
      // tooth stands up.
      const [ex, ey, fx, fy] = [ax + ux * inset, ay + uy * inset, dx - ux * inset, dy - uy * inset]
      if (tooth === 0) s.move(ax, ay)
      s.line(ex + uy * th, ey - ux * th, fx + uy * th, fy - ux * th, dx, dy)
      // The valley arc ends at the foot of the next tooth; after the last tooth that is the first
      // one again, so close has nothing left to bridge.
      const next = seen(angle + 360 / teeth - half)
      s.arc(rx, ry, to, turnBetween(to, next))
      ends.push(ax, ay, dx, dy)
    }
    const [ax, ay, dx, dy] = ends as [number, number, number, number]
    s.close()
    // ends holds four numbers for each tooth, so ends[11] is the last dy of the third tooth. With
    // nine teeth that one stands at 30 degrees, on the right below the middle.
    if (teeth === 6) s.text(s.w - ax, ay, ax, s.h - ay)
    else s.text(s.w - dx, dy, dx, ends[11]!)
  }

/** Points in a square of 21,600. */
const inSquare =
  (points: readonly number[], text: readonly [number, number, number, number]): Outline =>
  (s) => {
    s.grid(21_600)
      .polygon(...points)
      .text(...text)
  }

export const FIGURES: Readonly<Record<string, Outline>> = {
  rect: (s) => s.rectangle(),
  line: (s) => s.path('none').lines(0, 0, s.w, s.h).sites(0, 0, s.w, s.h),
  lineInv: (s) => s.path('none').lines(0, s.h, s.w, 0).sites(0, s.h, s.w, 0),
  triangle: (s) => {
    const { w, h, hc, vc } = s
    const x = w * s.share('adj', 50_000)
    s.polygon(0, h, x, 0, w, h).text(x / 2, vc, x / 2 + hc, h)
    s.sites(x, 0, x / 2, vc, 0, h, x, h, w, h, x / 2 + hc, vc)
  },
  rtTriangle: (s) => {
    const { w, h, hc, vc } = s
    s.polygon(0, h, 0, 0, w, h).text(w / 12, (h * 7) / 12, (w * 7) / 12, (h * 11) / 12)
    s.sites(0, 0, 0, vc, 0, h, hc, h, w, h, hc, vc)
  },
  diamond: (s) => {
    const { w, h, hc, vc } = s
    s.polygon(0, vc, hc, 0, w, vc, hc, h).text(w / 4, h / 4, (w * 3) / 4, (h * 3) / 4)
  },
  parallelogram: (s) => {
    const { w, h, ss, hc, vc } = s
    const most = (100_000 * w) / ss
    const share = s.share('adj', 25_000, most)
    const x = ss * share
    // Text moves in from 1/12 of the size for upright sides to 6/12 at the limit, where no room is
    // left. With w = 200, ss = 100 and the initial 25,000 it is 1.625 / 12, about 0.135.
    const inset = (1 + (5 * share * 100_000) / most) / 12
    s.polygon(0, h, x, 0, w, 0, w - x, h).text(w * inset, h * inset, w - w * inset, h - h * inset)
    // Where a slanted side crosses the middle of the width; the limits put it on the upper or
    // lower edge as long as x is at most hc. With w = 100, h = 60 and x = 80, y is 37.5 and the
    // upper site lies at 22.5. x = 0 is kept out of the division.
    const y = x === 0 ? h : pin(0, (h * hc) / x, h)
    const bottom = (w - x) / 2
    s.sites(hc, h - y, w - bottom, 0, w - x / 2, vc, bottom, h, hc, y, x / 2, vc)
  },
  trapezoid: (s) => {
    const { w, h, ss, hc, vc } = s
    const most = (50_000 * w) / ss
    const share = s.share('adj', 25_000, most)
    const x = ss * share
    const inset = (share * 100_000) / most / 3
    s.polygon(0, h, x, 0, w - x, 0, w, h).text(w * inset, h * inset, w - w * inset, h)
    s.sites(hc, 0, x / 2, vc, hc, h, w - x / 2, vc)
  },
  nonIsoscelesTrapezoid: (s) => {
    const { w, h, ss, hc, vc } = s
    const most = (50_000 * w) / ss
    const [one, two] = [s.share('adj1', 25_000, most), s.share('adj2', 25_000, most)]
    const part = (share: number) => (share * 100_000) / most / 3
    s.polygon(0, h, ss * one, 0, w - ss * two, 0, w, h)
    s.text(w * part(one), h * part(Math.max(one, two)), w - w * part(two), h)
    s.sites(hc, 0, (ss * one) / 2, vc, hc, h, w - (ss * two) / 2, vc)
  },
  pentagon: (s) => {
    const [rx, ry] = [s.hc * s.share('hf', 105_146, 1e9), s.vc * s.share('vf', 110_557, 1e9)]
    const corners = around(s, 5, rx, ry, ry)
    // Clockwise from the top: left is the lower left corner and side the upper left one.
    const [top, right, lower, left, side] = corners
    s.polygon(...corners.flat()).sites(...top!, ...side!, ...left!, s.hc, left![1], ...lower!, ...right!)
    // The top of the text box is the height at which the slanted edge from top to right passes
    // over lower, so the box's upper corners touch the roof.
    s.text(2 * s.hc - lower![0], (right![1] * (lower![0] - s.hc)) / (right![0] - s.hc), lower![0], lower![1])
  },
  hexagon: (s) => {
    const { w, h, ss, vc } = s
    const most = (50_000 * w) / ss
    const share = s.share('adj', 25_000, most)
    const [x, dy] = [ss * share, vc * s.share('vf', 115_470, 1e9) * sin(60)]
    s.polygon(0, vc, x, vc - dy, w - x, vc - dy, w, vc, w - x, vc + dy, x, vc + dy)
    const wide = (share * 100_000) / most
    const inset = (wide > 0.5 ? 4 + 3 * (2 * wide - 1) : 2 + 2 * 2 * wide) / 24
    s.text(w * inset, h * inset, w - w * inset, h - h * inset)
    s.sites(w, vc, w - x, vc + dy, x, vc + dy, 0, vc, x, vc - dy, w - x, vc - dy)
  },
  heptagon: (s) => {
    const [rx, ry] = [s.hc * s.share('hf', 102_572, 1e9), s.vc * s.share('vf', 105_210, 1e9)]
    const corners = around(s, 7, rx, ry, ry)
    s.polygon(...corners.flat()).sites(...clockwise(corners, 1))
    const [x, y] = corners[1]!
    s.text(s.w - x, y, x, s.h - y)
  },
  octagon: (s) => {
    const { w, h, ss } = s
    const x = ss * s.share('adj', 29_289, 50_000)
    cornered(s, [cut(x), cut(x), cut(x), cut(x)]).text(x / 2, x / 2, w - x / 2, h - x / 2)
    s.sites(w, x, w, h - x, w - x, h, x, h, 0, h - x, 0, x, x, 0, w - x, 0)
  },
  decagon: (s) => {
    const corners = around(s, 10, s.hc, s.vc * s.share('vf', 105_146, 1e9), s.vc, 0.5)
    s.polygon(...corners.flat()).sites(...clockwise(corners, 1))
    const [x, y] = corners[1]!
    s.text(s.w - x, y, x, s.h - y)
  },
  dodecagon: (s) => {
    // The corners next to an axis lie 15 degrees off it, so dividing by cos(15) makes the flat
    // sides touch the box.
    const corners = around(s, 12, s.hc / cos(15), s.vc / cos(15), s.vc, 0.5)
    s.polygon(...corners.flat()).sites(...clockwise(corners, 1))
    const [x, y] = corners[1]!
    s.text(s.w - x, y, x, s.h - y)
  },
  star4: star(4, 12_500, DIAGONAL),
  star5: star(5, 19_098, [cos(18), cos(36), 1], 105_146, 110_557),
  star6: star(6, 28_868, [1, sin(60)], 115_470),
  star7: star(7, 34_601, [sin((360 * 2.5) / 7 - 0), cos(180 / 7), -cos((180 * 5) / 7)], 102_572, 105_210),
  star8: star(8, 37_500, [cos(22.5), cos(22.5)]),
  star10: star(10, 42_533, [cos(36), sin(36)], 105_146),
  star12: star(12, 37_500, DIAGONAL),
  star16: star(16, 37_500, DIAGONAL),
  star24: star(24, 37_500, DIAGONAL),
  star32: star(32, 37_500, DIAGONAL),
  roundRect: (s) => {
    const x = s.ss * s.share('adj', 16_667, 50_000)
    const inset = x * ROUND
    cornered(s, [rounded(x), rounded(x), rounded(x), rounded(x)]).text(inset, inset, s.w - inset, s.h - inset)
  },
  round1Rect: (s) => {
    const x = s.ss * s.share('adj', 16_667, 50_000)
    cornered(s, [rounded(0), rounded(x), rounded(0), rounded(0)]).text(0, 0, s.w - x * ROUND, s.h)
  },
  round2SameRect: (s) => {
    const [top, bottom] = [s.ss * s.share('adj1', 16_667, 50_000), s.ss * s.share('adj2', 0, 50_000)]
    const side = Math.max(top, bottom) * ROUND
    cornered(s, [rounded(top), rounded(top), rounded(bottom), rounded(bottom)])
    s.text(side, top * ROUND, s.w - side, s.h - bottom * ROUND)
  },
  round2DiagRect: (s) => {
    const [one, two] = [s.ss * s.share('adj1', 16_667, 50_000), s.ss * s.share('adj2', 0, 50_000)]
    const inset = Math.max(one, two) * ROUND
    cornered(s, [rounded(one), rounded(two), rounded(one), rounded(two)])
    s.text(inset, inset, s.w - inset, s.h - inset)
  },
  snipRoundRect: (s) => {
    const [one, two] = [s.ss * s.share('adj1', 16_667, 50_000), s.ss * s.share('adj2', 16_667, 50_000)]
    cornered(s, [rounded(one), cut(two), cut(0), cut(0)]).text(one * ROUND, one * ROUND, s.w - two / 2, s.h)
  },
  snip1Rect: (s) => {
    const x = s.ss * s.share('adj', 16_667, 50_000)
    // The middle of a straight cut lies half its size in from both sides, so text needs 10 for a
    // cut of 20, against about 5.9 for a rounding of 20.
    cornered(s, [cut(0), cut(x), cut(0), cut(0)]).text(0, x / 2, s.w - x / 2, s.h)
  },
  snip2SameRect: (s) => {
    const [top, bottom] = [s.ss * s.share('adj1', 16_667, 50_000), s.ss * s.share('adj2', 0, 50_000)]
    const side = Math.max(top, bottom) / 2
    cornered(s, [cut(top), cut(top), cut(bottom), cut(bottom)]).text(side, top / 2, s.w - side, s.h - bottom / 2)
  },
  snip2DiagRect: (s) => {
    const [one, two] = [s.ss * s.share('adj1', 0, 50_000), s.ss * s.share('adj2', 16_667, 50_000)]
    const inset = Math.max(one, two) / 2
    cornered(s, [cut(one), cut(two), cut(one), cut(two)]).text(inset, inset, s.w - inset, s.h - inset)
  },
  plaque: (s) => {
    const { w, h, ss } = s
    const x = ss * s.share('adj', 16_667, 50_000)
    // Each arc has its centre in a corner of the box and swings anticlockwise, which hollows the
    // corner out.
    s.move(0, x)
      .arc(x, x, 90, -90)
      .line(w - x, 0)
      .arc(x, x, 180, -90)
      .line(w, h - x)
      .arc(x, x, 270, -90)
    s.line(x, h).arc(x, x, 0, -90).close()
    const inset = x * Math.SQRT1_2
    s.text(inset, inset, w - inset, h - inset)
  },
  ellipse: (s) => eightSites(s.ellipse().textInEllipse()),
  teardrop: (s) => {
    const { w, h, hc, vc } = s
    const tip = s.share('adj', 100_000, 200_000)
    // At 100,000 the tip is the upper right corner of the box and beyond that it leaves the box:
    // with w = h = 100 and 200,000 it is (150, -50).
    const [x, y] = [hc + hc * tip, vc - vc * tip]
    s.move(0, vc).arc(hc, vc, 180, 90)
    s.quad((hc + x) / 2, 0, x, y)
      .quad(w, (vc + y) / 2, w, vc)
      .arc(hc, vc, 0, 180)
      .close()
      .textInEllipse()
    const [dx, dy] = [hc * Math.SQRT1_2, vc * Math.SQRT1_2]
    s.sites(w, vc, hc + dx, vc + dy, hc, h, hc - dx, vc + dy, 0, vc, hc - dx, vc - dy, hc, 0, x, y)
  },
  pieWedge: (s) => {
    const { w, h } = s
    s.move(0, h)
      .arc(w, h, 180, 90)
      .line(w, h)
      .close()
      .text(w * ROUND, h * ROUND, w, h)
  },
  pie: (s) => {
    const { start, swing, point } = sector(s, 0, 16_200_000)
    s.move(...point)
      .arc(s.hc, s.vc, start, swing)
      .line(s.hc, s.vc)
      .close()
      .textInEllipse()
  },
  chord: (s) => {
    const { start, swing, point } = sector(s, 2_700_000, 16_200_000)
    s.move(...point)
      .arc(s.hc, s.vc, start, swing)
      .close()
      .textInEllipse()
  },
  arc: (s) => {
    const { start, end, swing, point } = sector(s, 16_200_000, 0)
    // The fill is a slice closed over the centre, but only the arc gets a line, so the two need
    // separate paths.
    s.path('norm', false)
      .move(...point)
      .arc(s.hc, s.vc, start, swing)
      .line(s.hc, s.vc)
      .close()
    s.path('none')
      .move(...point)
      .arc(s.hc, s.vc, start, swing)
    boundsOfArc(s, start, swing, [point, onEllipse(s, end)])
    s.sites(...point, s.hc, s.vc, ...onEllipse(s, end))
  },
  blockArc: (s) => {
    const { start, end, swing, point } = sector(s, 10_800_000, 0)
    const thick = s.ss * s.share('adj3', 25_000, 50_000)
    const [rx, ry] = [s.hc - thick, s.vc - thick]
    const inner = onEllipse(s, end, rx, ry)
    // Out along the outer ellipse and back along the inner one with the opposite swing; both use
    // the same seen angles, so the ends are cut towards the centre.
    s.move(...point)
      .arc(s.hc, s.vc, start, swing)
      .line(...inner)
      .arc(rx, ry, end, -swing)
      .close()
    boundsOfArc(s, start, swing, [point, onEllipse(s, end), inner, onEllipse(s, start, rx, ry)])
  },
  donut: (s) => {
    const thick = s.ss * s.share('adj', 25_000, 50_000)
    // The hole is drawn with a swing of -360, against the outer edge, because under a nonzero fill
    // rule two turns in the same sense would fill it.
    eightSites(
      s
        .ellipse()
        .ellipse(s.hc - thick, s.vc - thick, s.hc, s.vc, -360)
        .textInEllipse(),
    )
  },
  noSmoking: (s) => {
    const { w, h, ss, hc, vc } = s
    const thick = ss * s.share('adj', 18_750, 50_000)
    const [rx, ry] = [hc - thick, vc - thick]
    const along = direction(w, h)
    const [x, y] = onEllipse(s, along, rx, ry)
    // The angle by which half the bar's thickness is seen from the centre at the inner ellipse.
    // With along = 45 and half = 10 one opening runs from 35 back to -125 and the other from -145
    // to -305, which leaves 20 degrees for the bar at either end.
    const half = direction(Math.hypot(x - hc, y - vc), thick / 2)
    s.ellipse()
    for (const start of [along - half, along - half - 180]) {
      s.move(...onEllipse(s, start, rx, ry))
        .arc(rx, ry, start, 2 * half - 180)
        .close()
    }
    eightSites(s.textInEllipse())
  },
  cube: (s) => {
    const { w, h, ss } = s
    const y = ss * s.share('adj', 25_000)
    const x = w - y
    s.path('norm', false).rectangle(0, y, x, h)
    s.path('darkenLess', false).polygon(x, y, w, 0, w, h - y, x, h)
    s.path('lightenLess', false).polygon(0, y, y, 0, w, 0, x, y)
    // The fills have no borders, so the edges are drawn here once: the silhouette, then three
    // segments from the front corner, four numbers to each.
    s.path('none')
      .polygon(0, y, y, 0, w, 0, w, h - y, x, h, 0, h)
      .lines(x, y, 0, y, x, y, w, 0, x, y, x, h)
    s.text(0, y, x, h).sites((y + w) / 2, 0, x / 2, y, 0, (y + h) / 2, x / 2, h, x, (y + h) / 2, w, (h - y) / 2)
  },
  can: (s) => {
    const { w, h, ss, hc, vc } = s
    // y is half the height of the lid and at most h / 4, so the lid never takes more than half of
    // the can.
    const y = (ss * s.share('adj', 25_000, (50_000 * h) / ss)) / 2
    s.path('norm', false)
      .move(0, y)
      .arc(hc, y, 180, -180)
      .line(w, h - y)
      .arc(hc, y, 0, 180)
      .close()
    s.path('lighten', false).ellipse(hc, y, hc, y)
    s.path('none')
      .move(w, y)
      .arc(hc, y, 0, 180)
      .arc(hc, y, 180, 180)
      .line(w, h - y)
      .arc(hc, y, 0, 180)
      .line(0, y)
    s.text(0, 2 * y, w, h - y).sites(hc, 2 * y, hc, 0, 0, vc, hc, h, w, vc)
  },
  lightningBolt: inSquare(
    [
      8472, 0, 12860, 6080, 11050, 6797, 16577, 12007, 14767, 12877, 21600, 21600, 10012, 14915, 12222, 13987, 5022,
      9705, 7602, 8382, 0, 3890,
    ],
    [8757, 7437, 13917, 14277],
  ),
  heart: (s) => {
    const { w, h, hc } = s
    // The control point lies h / 3 above the box, yet the curve itself peaks at about 0.01 h, just
    // inside it.
    s.move(hc, h / 4).cubic(hc + (w * 10) / 48, -h / 3, hc + (w * 49) / 48, h / 4, hc, h)
    s.cubic(hc - (w * 49) / 48, h / 4, hc - (w * 10) / 48, -h / 3, hc, h / 4).close()
    s.text(w / 6, h / 4, (w * 5) / 6, (h * 2) / 3).sites(hc, h / 4, w / 6, h / 4, hc, h, (w * 5) / 6, h / 4)
  },
  sun: (s) => {
    const { w, h, hc, vc } = s
    const radius = 0.5 - s.share('adj', 25_000, 46_875, 12_500)
    const far = 0.5 - (0.5 - radius * (30_274 / 32_768)) * 0.75
    const near = (0.5 - radius * (12_540 / 32_768)) * 0.75
    // One ray to the right and one down to the right; the others are the same, turned.
    const straight = [0.5, 0, far, 0.5 - near - 0.125, far, near + 0.125 - 0.5]
    const tip = 18_436 / 21_600 - 0.5
    const [long, short] = [far - 0.03662, 0.5 - near - 0.03662]
    const slanted = [tip, tip, short, long, long, short]
    for (const ray of [straight, slanted]) {
      for (const [c, d] of [
        [1, 0],
        [0, 1],
        [-1, 0],
        [0, -1],
      ] as const) {
        // (c, d) are the cosine and sine of a quarter turn. Turning happens in a square of size 1
        // and stretching by w and h afterwards; the reverse would distort rays in a box that isn't
        // square. With [0, 1] the tip (0.5, 0) becomes (0, 0.5), the lower one.
        const turned = [0, 2, 4].flatMap((i) => {
          const [x, y] = [ray[i]!, ray[i + 1]!]
          return [hc + w * (c * x - d * y), vc + h * (d * x + c * y)]
        })
        s.polygon(...turned)
      }
    }
    s.ellipse(w * radius, h * radius).textInEllipse(w * radius, h * radius)
  },
  moon: (s) => {
    const { w, h, vc } = s
    const cutOut = s.share('adj', 50_000, 87_500)
    // The inner edge belongs to an ellipse through both tips.
    const radius = ((1 + 1 - cutOut * cutOut) / (1 - cutOut) - cutOut - cutOut) / 2
    // With both axes scaled to 1, a circle of this radius passes through the tips (1, -1) and (1,
    // 1) and the point (cutOut, 0). For cutOut = 0.5 it is 1.25, with its centre at 1.75. The
    // limit of 87,500 keeps 1 - cutOut away from 0.
    const [rx, ry] = [radius * w, radius * vc]
    // The direction of the upper tip from the centre of the inner ellipse; the lower tip is at
    // -start, and the negative swing goes from one to the other by way of the leftmost point.
    const start = direction(w - cutOut * w - rx, -vc)
    s.move(w, h)
      .arc(w, vc, 90, 180)
      .arc(rx, ry, start, -(turnBetween(-start, start) % 360))
      .close()
    const x = cutOut * (9598 / 32_768)
    const dy = Math.sqrt(1 - (1 - x) ** 2) * vc
    s.text(x * w, vc - dy, cutOut * w, vc + dy).sites(w, 0, 0, vc, w, h, cutOut * w, vc)
  },
  smileyFace: (s) => {
    const { w, h, hc } = s
    const bend = h * s.share('adj', 4653, 4653, -4653)
    const y = (h * 16_515) / 21_600
    const [eyeX, eyeY] = [(w * 1125) / 21_600, (h * 1125) / 21_600]
    s.path('norm', false).ellipse().path('darkenLess')
    for (const x of [6215, 13_135]) {
      s.ellipse(eyeX, eyeY, (w * x) / 21_600 + eyeX, (h * 7570) / 21_600)
    }
    // The ends lie bend above y and the middle bend below it, since the curve passes halfway
    // between its ends and the control point. A negative handle turns the smile over. With h = 100
    // and 4653 the ends are at about 71.8 and the middle at 81.1.
    s.path('none')
      .move((w * 4969) / 21_699, y - bend)
      .quad(hc, y + 3 * bend, (w * 16_640) / 21_600, y - bend)
    eightSites(s.path('none').ellipse().textInEllipse())
  },
  irregularSeal1: inSquare(
    [
      10800, 5800, 14522, 0, 14155, 5325, 18380, 4457, 16702, 7315, 21097, 8137, 17607, 10475, 21600, 13290, 16837,
      12942, 18145, 18095, 14020, 14457, 13247, 19737, 10532, 14935, 8485, 21600, 7715, 15627, 4762, 17617, 5667, 13937,
      135, 14587, 3722, 11775, 0, 8615, 4627, 7617, 370, 2295, 7312, 6320, 8352, 2295,
    ],
    [4627, 6320, 16702, 13937],
  ),
  irregularSeal2: inSquare(
    [
      11462, 4342, 14790, 0, 14525, 5777, 18007, 3172, 16380, 6532, 21600, 6645, 16985, 9402, 18270, 11290, 16380,
      12310, 18877, 15632, 14640, 14350, 14942, 17370, 12180, 15935, 11612, 18842, 9872, 17370, 8700, 19712, 7527,
      18125, 4917, 21600, 4805, 18240, 1285, 17825, 3330, 15370, 0, 12877, 3935, 11592, 1172, 8270, 5372, 7817, 4502,
      3625, 8550, 6382, 9722, 1887,
    ],
    [5372, 6382, 14640, 15935],
  ),
  foldedCorner: (s) => {
    const { w, h, ss } = s
    const size = ss * s.share('adj', 16_667, 50_000)
    const [x, y] = [w - size, h - size]
    s.path('norm', false).polygon(0, 0, w, 0, w, y, x, h, 0, h)
    s.path('darkenLess', false).polygon(x, h, x + size / 5, y + size / 5, w, y)
    s.path('none')
      .move(x, h)
      .line(x + size / 5, y + size / 5, w, y, x, h, 0, h, 0, 0, w, 0, w, y)
    s.text(0, 0, w, y)
  },
  bevel: (s) => {
    const { w, h, ss, hc, vc } = s
    const x = ss * s.share('adj', 12_500, 50_000)
    const [right, bottom] = [w - x, h - x]
    s.path('norm', false).rectangle(x, x, right, bottom)
    s.path('lightenLess', false).polygon(0, 0, w, 0, right, x, x, x)
    s.path('darkenLess', false).polygon(0, h, x, bottom, right, bottom, w, h)
    s.path('lighten', false).polygon(0, 0, x, x, x, bottom, 0, h)
    s.path('darken', false).polygon(w, 0, w, h, right, bottom, right, x)
    s.path('none').rectangle().rectangle(x, x, right, bottom)
    s.lines(0, 0, x, x, 0, h, x, bottom, w, 0, right, x, w, h, right, bottom)
    s.text(x, x, right, bottom).sites(w, vc, right, vc, hc, h, hc, bottom, 0, vc, x, vc, hc, 0, hc, x)
  },
  frame: (s) => {
    const { w, h, ss } = s
    const x = ss * s.share('adj1', 12_500, 50_000)
    s.rectangle()
      .polygon(x, x, x, h - x, w - x, h - x, w - x, x)
      .text(x, x, w - x, h - x)
  },
  halfFrame: (s) => {
    const { w, h, ss } = s
    const x = ss * s.share('adj2', 33_333, (100_000 * w) / ss)
    // The limit keeps the inner corner from passing the diagonal: with w = 200, h = 100, ss = 100
    // and x = 50, y ends at 75. The same slope cuts the ends of both arms.
    const y = ss * s.share('adj1', 33_333, (100_000 * (h - (h * x) / w)) / ss)
    const [right, bottom] = [w - (y * w) / h, h - (x * h) / w]
    s.polygon(0, 0, w, 0, right, y, x, y, x, bottom, 0, h)
    s.sites(s.hc, 0, 0, s.vc, x / 2, (bottom + h) / 2, (right + w) / 2, y / 2)
  },
  corner: (s) => {
    const { w, h, ss } = s
    const x = ss * s.share('adj2', 50_000, (100_000 * w) / ss)
    const y = h - ss * s.share('adj1', 50_000, (100_000 * h) / ss)
    // Text goes into the arm along the longer side: the lower one in a wide box, the upright one
    // otherwise.
    s.polygon(0, 0, x, 0, x, y, w, y, w, h, 0, h).text(0, w > h ? y : 0, w > h ? w : x, h)
    s.sites(w, (y + h) / 2, s.hc, h, 0, s.vc, x / 2, 0)
  },
  diagStripe: (s) => {
    const { w, h, hc, vc } = s
    const share = s.share('adj', 50_000)
    const [x, y] = [w * share, h * share]
    s.polygon(0, y, x, 0, w, 0, 0, h).text(0, 0, (x + w) / 2, (y + h) / 2)
    s.sites(hc, vc, 0, (y + h) / 2, x / 2, y / 2, (x + w) / 2, 0)
  },
  plus: (s) => {
    const { w, h, ss } = s
    const x = ss * s.share('adj', 25_000, 50_000)
    const [right, bottom] = [w - x, h - x]
    s.polygon(
      0,
      x,
      x,
      x,
      x,
      0,
      right,
      0,
      right,
      x,
      w,
      x,
      w,
      bottom,
      right,
      bottom,
      right,
      h,
      x,
      h,
      x,
      bottom,
      0,
      bottom,
    )
    if (w > h) s.text(0, x, w, bottom)
    else s.text(x, 0, right, h)
  },
  gear6: gear(6, 15_000, 3526),
  gear9: gear(9, 10_000, 1763),
  funnel: (s) => {
    const { w, h, ss, hc, vc } = s
    const rim = ss / 20
    const slope = direction(hc * cos(8), (h / 4) * sin(8))
    const top = vc / 2
    // onEllipse works round the middle of the sketch, so its point is moved from vc to the height
    // y.
    const onRim = (angle: number, rx: number, ry: number, y: number) => {
      const [px, py] = onEllipse(s, angle, rx, ry)
      return [px, py - vc + y] as const
    }
    s.move(...onRim(180 - slope, hc, top, top)).arc(hc, top, 180 - slope, 180 + 2 * slope)
    s.line(...onRim(slope, w / 8, h / 16, (h * 15) / 16))
      .arc(w / 8, h / 16, slope, 180 - 2 * slope)
      .close()
    s.ellipse(hc - rim, top - rim, hc, top, -360)
  },
  cornerTabs: (s) => tabs(s, (size, x, y) => s.polygon(x(0), y(0), x(size), y(0), x(0), y(size))),
  squareTabs: (s) => tabs(s, (size, x, y) => s.polygon(x(0), y(0), x(size), y(0), x(size), y(size), x(0), y(size))),
  plaqueTabs: (s) =>
    tabs(s, (size, x, y, start) => {
      const isClockwise = start === 0 || start === 180
      s.move(x(0), y(0)).line(x(size), y(0))
      // The quarter circle is centred on the box corner. In mirrored corners the pen starts at the
      // other end of the angle range, so it swings the other way.
      s.arc(size, size, start === 0 || start === 270 ? 0 : 180, isClockwise ? 90 : -90).close()
    }),
}

/** A small piece in each corner; `x` and `y` count from the corner inwards. */
function tabs(
  s: Sketch,
  piece: (size: number, x: (from: number) => number, y: (from: number) => number, start: number) => void,
) {
  const { w, h } = s
  const size = Math.hypot(w, h) / 20
  const inward = (from: number) => from
  piece(size, inward, inward, 0)
  piece(size, (from) => w - from, inward, 90)
  piece(
    size,
    (from) => w - from,
    (from) => h - from,
    180,
  )
  piece(size, inward, (from) => h - from, 270)
  s.text(size, size, w - size, h - size)
}
