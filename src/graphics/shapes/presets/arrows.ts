/*
 * Draws block arrows as outlines fitted to a box of any size. A drawing function reads its
 * adjustments from the sketch as shares of a length, often the shorter side `ss`, turns them into
 * coordinates, and gives the sketch a path, often with a text box and connection sites. The order
 * of reading matters: a share read early often sets the limit of a later one. Several shapes that
 * point elsewhere reuse a function for the rightward case through `leftwards`, `downwards` and
 * `upwards`, and some then state their sites anew. Symmetrical ones may draw one part and get
 * others from `reflected`.
 */
import { onEllipse } from './figures'
import {
  cos,
  direction,
  downwards,
  leftwards,
  type Outline,
  type Sketch,
  type SketchPoint,
  sin,
  turnBetween,
  upwards,
} from './sketch'

/** Sites run from the top against the clock whichever way an arrow points. */
const fourSites = (s: Sketch, top: number[], left: number[], bottom: number[], right: number[]) =>
  s.sites(...top, ...left, ...bottom, ...right)

/**
 * At 200 by 100 the head is 50 long and the shaft 50 high: the outline goes from (0, 25) to (150,
 * 25), out to (150, 0), to the tip at (200, 50), and back below. The text runs on into the head to
 * x = 175, where the slope cuts the line of the shaft.
 */
const right: Outline = (s) => {
  const { w, h, ss, vc } = s
  const head = ss * s.share('adj2', 50_000, (100_000 * w) / ss)
  const half = vc * s.share('adj1', 50_000)
  const x = w - head
  s.polygon(0, vc - half, x, vc - half, x, 0, w, vc, x, h, x, vc + half, 0, vc + half)
  s.text(0, vc - half, x + (head * (vc - half)) / vc, vc + half)
  fourSites(s, [x, 0], [0, vc], [x, h], [w, vc])
}

const rightAndLeft: Outline = (s) => {
  const { w, h, ss, vc } = s
  // Half the width is the most for a head here, so that the two can meet but not cross.
  const x = ss * s.share('adj2', 50_000, (50_000 * w) / ss)
  const half = vc * s.share('adj1', 50_000)
  const [top, bottom] = [vc - half, vc + half]
  s.polygon(0, vc, x, 0, x, top, w - x, top, w - x, 0, w, vc, w - x, h, w - x, bottom, x, bottom, x, h)
  const inset = x - (x * top) / vc
  s.text(inset, top, w - inset, bottom).sites(w - x, 0, x, 0, 0, vc, x, h, w - x, h, w, vc)
}

const rightCallout: Outline = (s) => {
  const { w, h, ss, vc } = s
  // `adj2` is half the breadth of the head but `adj1` the full breadth of the shaft, hence the
  // doubled limit and the halving: the shaft can't be broader than the head. The box in turn may
  // reach no further than the base of the head. At 200 by 100 the head is 25 long, so the box may
  // take 87.5 % of the width and takes 64.977 %.
  const half = s.share('adj2', 25_000, (50_000 * h) / ss)
  const shaft = (ss * s.share('adj1', 25_000, half * 200_000)) / 2
  const head = s.share('adj3', 25_000, (100_000 * w) / ss)
  const box = w * s.share('adj4', 64_977, 100_000 - (head * 100_000 * ss) / w)
  const [x, dy] = [w - ss * head, ss * half]
  s.move(0, 0).line(box, 0, box, vc - shaft, x, vc - shaft, x, vc - dy, w, vc, x, vc + dy)
  s.line(x, vc + shaft, box, vc + shaft, box, h, 0, h).close()
  fourSites(s.text(0, 0, box, h), [box / 2, 0], [0, vc], [box / 2, h], [w, vc])
}

const rightAndLeftCallout: Outline = (s) => {
  const { w, h, ss, hc, vc } = s
  const half = s.share('adj2', 25_000, (50_000 * h) / ss)
  const shaft = (ss * s.share('adj1', 25_000, half * 200_000)) / 2
  const head = s.share('adj3', 25_000, (50_000 * w) / ss)
  const box = hc * s.share('adj4', 48_123, 100_000 - (head * 100_000 * ss) / hc)
  const [x, dy] = [ss * head, ss * half]
  // A quarter of the outline, from the left head up to the top of the box. Mirrored three times
  // and joined clockwise, with the tips put in between, it gives the whole. `box` is half a width
  // here, measured from the middle.
  const upper = [x, vc - dy, x, vc - shaft, hc - box, vc - shaft, hc - box, 0]
  const points = [0, vc, ...upper, ...reflected(upper, w, h, true, false), w, vc]
  points.push(...reflected(upper, w, h, true, true), ...reflected(upper, w, h, false, true))
  s.polygon(...points).text(hc - box, 0, hc + box, h)
}

/** The same points seen in a mirror, in the order in which the outline goes on. */
function reflected(points: readonly number[], w: number, h: number, inX: boolean, inY: boolean): number[] {
  const pairs = Array.from({ length: points.length / 2 }, (_, i) => [
    inX ? w - points[i * 2]! : points[i * 2]!,
    inY ? h - points[i * 2 + 1]! : points[i * 2 + 1]!,
  ])
  // A single mirror reverses the sense of turn, so the points have to be read backwards to carry
  // on clockwise; two mirrors make a half turn, which keeps the order. With a width of 100, (10,
  // 0), (20, 5) mirrored in x become (80, 5), (90, 0).
  return (inX === inY ? pairs : pairs.toReversed()).flat()
}

/** A band that comes from behind and ends in an arrow; or, with the tail in front, one that goes there. */
const curvedArrow =
  (hasTailInFront: boolean): Outline =>
  (s) => {
    const { w, h, ss } = s
    const wide = s.share('adj2', 50_000, (50_000 * h) / ss)
    const thick = ss * s.share('adj1', 25_000, wide * 100_000)
    const breadth = ss * wide
    // The band lies between two ellipses of the same size, one `thick` below the other, with
    // centres on the right edge. This height brings the middle of the band, 2 * ry + thick / 2,
    // exactly to the tip: in a 100 square 62.5 + 12.5 = 75.
    const ry = h / 2 - (thick + breadth) / 4
    // Distance from the right edge to where the two ellipses cross on the left. The head may be
    // that long at most; `bend` is the angle of the crossing.
    const reach = (Math.sqrt(4 * ry * ry - thick * thick) * w) / (2 * ry)
    const head = ss * s.share('adj3', 25_000, (100_000 * reach) / ss)
    const dy = (Math.sqrt(w * w - head * head) * ry) / w
    const half = (breadth - thick) / 2
    const [x, inner, outer] = [w - head, ry + dy, ry + thick + dy]
    const [tip, upper, lower] = [h - breadth / 2, inner - half, outer + half]
    const swing = direction(head, dy)
    const bend = direction(reach, thick / 2)
    // The faces come first, filled but without a line; the last path has no fill and draws the
    // contour, leaving out the edges hidden behind the near face.
    s.path('norm', false)
    if (hasTailInFront) {
      s.move(w, tip)
        .line(x, upper, x, inner)
        .arc(w, ry, 180 - swing, swing - bend)
      s.arc(w, ry, 180 + bend, -swing - bend)
        .line(x, lower)
        .close()
      s.path('darkenLess', false)
        .move(0, ry + thick)
        .arc(w, ry, 180, 90)
        .line(w, 0)
        .arc(w, ry, 270, -90)
        .close()
      s.path('none')
        .move(0, ry + thick)
        .arc(w, ry, 180, 90)
        .line(w, 0)
        .arc(w, ry, 270, -90)
        .line(0, ry + thick)
      s.arc(w, ry, 180, -swing)
        .line(x, lower, w, tip, x, upper, x, inner)
        .arc(w, ry, 180 - swing, swing - bend)
    } else {
      // The near part: along the upper ellipse to the head, round the head, and back on the lower
      // ellipse to the left end. It is needed twice, closed for the fill and open for the contour,
      // where the tail goes on from its end.
      const front = () => {
        s.move(0, ry).arc(w, ry, 180, -swing).line(x, upper, w, tip, x, lower, x, outer)
        return s.arc(w, ry, 180 - swing, swing)
      }
      front().close()
      s.path('darkenLess', false)
        .move(w, thick)
        .arc(w, ry, 270, bend - 90)
        .arc(w, ry, 180 - bend, 90 + bend)
        .close()
      s.path('none')
      front()
        .line(0, ry)
        .arc(w, ry, 180, 90)
        .line(w, thick)
        .arc(w, ry, 270, bend - 90)
    }
    s.sites(0, ry, x, lower, w, tip, x, upper, w, thick / 2)
  }

const four: Outline = (s) => {
  const { w, h, ss, hc, vc } = s
  const half = s.share('adj2', 22_500, 50_000)
  const shaft = (ss * s.share('adj1', 22_500, half * 200_000)) / 2
  // The limit keeps the head's length plus half its breadth within half of `ss`, so that
  // neighbouring heads touch at a corner at the worst. By default the limit is (100,000 - 45,000)
  // / 2 = 27,500 and the head takes 22,500.
  const head = ss * s.share('adj3', 22_500, (100_000 - half * 200_000) / 2)
  const wide = ss * half
  const upper = [head, vc - wide, head, vc - shaft, hc - shaft, vc - shaft, hc - shaft, head, hc - wide, head]
  const points = [0, vc, ...upper, hc, 0, ...reflected(upper, w, h, true, false), w, vc]
  points.push(...reflected(upper, w, h, true, true), hc, h, ...reflected(upper, w, h, false, true))
  const inset = (shaft * head) / wide
  s.polygon(...points).text(inset, vc - shaft, w - inset, vc + shaft)
}

/**
 * The base of a head cuts the ring at `outer` and `inner`. The corners are the ends of the base,
 * and fall on those same two points when the ring is broader than the head.
 */
interface RingHead {
  readonly outer: SketchPoint
  readonly inner: SketchPoint
  readonly outerCorner: SketchPoint
  readonly innerCorner: SketchPoint
  readonly tip: SketchPoint
}

/** Where a line through two points meets an ellipse about the middle, near the second point. */
function meets(s: Sketch, rx: number, ry: number, from: SketchPoint, to: SketchPoint): SketchPoint {
  // Dividing by the radii turns the ellipse into a circle of radius 1. A point of the line is from
  // + t * (to - from), with t = 1 at `to`, which leaves a quadratic in t.
  const [ax, ay] = [(from.x - s.hc) / rx, (from.y - s.vc) / ry]
  const [dx, dy] = [(to.x - from.x) / rx, (to.y - from.y) / ry]
  const [a, b, c] = [dx * dx + dy * dy, 2 * (ax * dx + ay * dy), ax * ax + ay * ay - 1]
  // Both points are practically the same, so there's no direction to follow and the formula below
  // would divide by almost zero.
  if (a < Number.EPSILON) return to
  const root = Math.sqrt(Math.max(0, b * b - 4 * a * c))
  const at = [(-b - root) / (2 * a), (-b + root) / (2 * a)].toSorted(
    (one, two) => Math.abs(one - 1) - Math.abs(two - 1),
  )[0]!
  return { x: from.x + (to.x - from.x) * at, y: from.y + (to.y - from.y) * at }
}

/** How far a head can turn: its base may touch the inner circle, seen from a point of the ring. */
function farthestTurn(at: number, dx: number, dy: number, radius: number): number {
  const [u, v, r] = [dx * dx, dy * dy, radius * radius]
  // The next line needs this for the slope of a tangent from the point (dx, dy) to the inner
  // circle. For (4, 3) and a radius of 3 the root is 1 and the slope 2 * 12 / 7, about 3.43. From
  // inside the circle there's no tangent, and Math.max keeps the root from being NaN.
  const root = Math.sqrt(Math.max(0, 1 - ((u - r) * (v - r)) / u / v))
  const tangent = direction(1, ((1 + root) * dx * dy) / (u - r))
  const turn = turnBetween(at, tangent)
  return turn > 180 ? 360 - turn : turn
}

/** An arrow that runs around a ring, with a head at its end, and perhaps one at its start. */
function ring(s: Sketch, startDefault: number, hasTwoHeads: boolean) {
  const { ss, hc, vc } = s
  const half = s.share('adj5', 12_500, 25_000)
  const thick = ss * s.share('adj1', 12_500, half * 200_000)
  const wide = ss * half
  const end = s.angle('adj3', 20_457_681, 1)
  const start = s.angle('adj4', startDefault)
  // The middle of the ring lies `wide` inside the box, which leaves room for the head to stick out
  // by `wide`: in a 100 square the middle radius is 37.5 and the head adds 12.5.
  const [rx, ry] = [hc + thick / 2 - wide, vc + thick / 2 - wide]
  const [innerX, innerY, middleX, middleY] = [rx - thick, ry - thick, rx - thick / 2, ry - thick / 2]
  const point = ([x, y]: readonly [number, number]): SketchPoint => ({ x, y })

  const [endX, endY] = onEllipse(s, end, middleX, middleY)
  // The default is about 19.04 degrees, in units of 1/60,000. Added to the default end of 340.96
  // it puts the tip at exactly 360, the right end of the ring.
  const turn = s.angle('adj2', 1_142_319, 0, 60_000 * farthestTurn(end, endX - hc, endY - vc, Math.min(innerX, innerY)))

  const head = (at: number, sign: number): RingHead => {
    const middle = point(onEllipse(s, at, middleX, middleY))
    const turned = at + sign * turn
    // The base passes through the ring's middle line at `at` but takes the direction of the tip's
    // angle, so on a round ring it stands square to the ring at the tip.
    const [ux, uy] = [wide * cos(turned), wide * sin(turned)]
    const [out, into] = [
      { x: middle.x + ux, y: middle.y + uy },
      { x: middle.x - ux, y: middle.y - uy },
    ]
    const [outer, inner] = [meets(s, rx, ry, into, out), meets(s, innerX, innerY, out, into)]
    const isWide = Math.hypot(outer.x - inner.x, outer.y - inner.y) / 2 > wide
    return {
      outer,
      inner,
      outerCorner: isWide ? outer : out,
      innerCorner: isWide ? inner : into,
      tip: point(onEllipse(s, turned, middleX, middleY)),
    }
  }
  const angleOf = ({ x, y }: SketchPoint) => direction(x - hc, y - vc)
  const last = head(end, 1)
  const first = hasTwoHeads ? head(start, -1) : undefined
  const from = first ? angleOf(first.outer) : start
  const back = first ? angleOf(first.inner) : start
  const { outer, inner, outerCorner, innerCorner, tip } = last
  s.move(...onEllipse(s, from, rx, ry)).arc(rx, ry, from, turnBetween(from, angleOf(outer)))
  s.line(outerCorner.x, outerCorner.y, tip.x, tip.y, innerCorner.x, innerCorner.y, inner.x, inner.y)
  // The inner edge goes back against the clock, hence the minus sign. A first head then leads from
  // the inner edge to the outer one, where the outline began; without one, closing the path makes
  // a straight cut.
  s.arc(innerX, innerY, angleOf(inner), -turnBetween(back, angleOf(inner)))
  if (first)
    s.line(first.innerCorner.x, first.innerCorner.y, first.tip.x, first.tip.y, first.outerCorner.x, first.outerCorner.y)
  s.close().textInEllipse(rx, ry)
}

const bentUp: Outline = (s) => {
  const { w, h, ss } = s
  const y = ss * s.share('adj3', 25_000, 50_000)
  const wide = ss * s.share('adj2', 25_000, 50_000)
  const thick = ss * s.share('adj1', 25_000, 50_000)
  const middle = w - wide
  // In a 100 square the head is 50 broad about x = 75, the upright part goes from 62.5 to 87.5,
  // and the level one starts at y = 75.
  const [left, rightSide, top] = [middle - thick / 2, middle + thick / 2, h - thick]
  s.polygon(0, top, left, top, left, y, w - 2 * wide, y, middle, 0, w, y, rightSide, y, rightSide, h, 0, h)
  s.text(0, top, rightSide, h)
  s.sites(middle, 0, w - 2 * wide, y, 0, (top + h) / 2, rightSide / 2, h, rightSide, (y + h) / 2, w, y)
}

export const ARROWS: Readonly<Record<string, Outline>> = {
  homePlate: (s) => {
    const { w, h, ss, vc } = s
    const x = w - ss * s.share('adj', 50_000, (100_000 * w) / ss)
    fourSites(
      s.polygon(0, 0, x, 0, w, vc, x, h, 0, h).text(0, 0, (x + w) / 2, h),
      [x / 2, 0],
      [0, vc],
      [x / 2, h],
      [w, vc],
    )
  },
  chevron: (s) => {
    const { w, h, ss, vc } = s
    const x = ss * s.share('adj', 50_000, (100_000 * w) / ss)
    const end = w - x
    // The text keeps between notch and point while there's room: 50 to 150 at 200 by 100. In a
    // square both fall on 50 by default, so it gets the whole width.
    s.polygon(0, 0, end, 0, w, vc, end, h, 0, h, x, vc).text(end > x ? x : 0, 0, end > x ? end : w, h)
    fourSites(s, [end / 2, 0], [x, vc], [end / 2, h], [w, vc])
  },
  rightArrow: right,
  leftArrow: (s) => {
    leftwards(right)(s)
    // Worked out as in `right`, but from the left edge, so that the first site is the top one here
    // too.
    const x = s.ss * s.share('adj2', 50_000, (100_000 * s.w) / s.ss)
    fourSites(s, [x, 0], [0, s.vc], [x, s.h], [s.w, s.vc])
  },
  downArrow: (s) => {
    downwards(right)(s)
    const y = s.h - s.ss * s.share('adj2', 50_000, (100_000 * s.h) / s.ss)
    fourSites(s, [s.hc, 0], [0, y], [s.hc, s.h], [s.w, y])
  },
  upArrow: (s) => {
    upwards(right)(s)
    const y = s.ss * s.share('adj2', 50_000, (100_000 * s.h) / s.ss)
    fourSites(s, [s.hc, 0], [0, y], [s.hc, s.h], [s.w, y])
  },
  stripedRightArrow: (s) => {
    const { w, h, ss, vc } = s
    // 84,375 is 27/32 of the width: the 5/32 of `ss` before the body stay free for the stripes
    // however long the head gets.
    const head = ss * s.share('adj2', 50_000, (84_375 * w) / ss)
    const half = vc * s.share('adj1', 50_000)
    const [x, body, top, bottom] = [w - head, (ss * 5) / 32, vc - half, vc + half]
    s.rectangle(0, top, ss / 32, bottom).rectangle(ss / 16, top, ss / 8, bottom)
    s.polygon(body, top, x, top, x, 0, w, vc, x, h, x, bottom, body, bottom)
    s.text(body, top, w - (half * head) / vc, bottom)
    fourSites(s, [x, 0], [0, vc], [x, h], [w, vc])
  },
  notchedRightArrow: (s) => {
    const { w, h, ss, vc } = s
    const head = ss * s.share('adj2', 50_000, (100_000 * w) / ss)
    const half = vc * s.share('adj1', 50_000)
    const [x, notch, top, bottom] = [w - head, (half * head) / vc, vc - half, vc + half]
    s.polygon(0, top, x, top, x, 0, w, vc, x, h, x, bottom, 0, bottom, notch, vc).text(notch, top, w - notch, bottom)
    fourSites(s, [x, 0], [notch, vc], [x, h], [w, vc])
  },
  leftRightArrow: rightAndLeft,
  upDownArrow: (s) => {
    downwards(rightAndLeft)(s)
    const y = s.ss * s.share('adj2', 50_000, (50_000 * s.h) / s.ss)
    s.sites(s.hc, 0, 0, y, 0, s.h - y, s.hc, s.h, s.w, s.h - y, s.w, y)
  },
  bentUpArrow: bentUp,
  leftUpArrow: (s) => {
    const { w, h, ss } = s
    const half = s.share('adj2', 25_000, 50_000)
    const thick = (ss * s.share('adj1', 25_000, half * 200_000)) / 2
    // A head may use what the breadth of the other leaves, 1 - 2 * half: by default 50 % of `ss`,
    // of which it takes 25.
    const x = ss * s.share('adj3', 25_000, 100_000 - half * 200_000)
    const wide = ss * half
    const [cx, cy] = [w - wide, h - wide]
    s.move(0, cy).line(x, h - 2 * wide, x, cy - thick, cx - thick, cy - thick, cx - thick, x, w - 2 * wide, x)
    s.line(cx, 0, w, x, cx + thick, x, cx + thick, cy + thick, x, cy + thick, x, h).close()
    s.text((thick * x) / wide, cy - thick, cx, cy + thick)
    s.sites(
      cx,
      0,
      w - 2 * wide,
      x,
      x,
      h - 2 * wide,
      0,
      cy,
      x,
      h,
      (x + cx + thick) / 2,
      cy + thick,
      cx + thick,
      (x + cy + thick) / 2,
      w,
      x,
    )
  },
  leftRightUpArrow: (s) => {
    const { w, h, ss, hc } = s
    const half = s.share('adj2', 25_000, 50_000)
    const thick = (ss * s.share('adj1', 25_000, half * 200_000)) / 2
    const x = ss * s.share('adj3', 25_000, (100_000 - half * 200_000) / 2)
    const wide = ss * half
    const cy = h - wide
    const side = [0, cy, x, h - 2 * wide, x, cy - thick, hc - thick, cy - thick, hc - thick, x, hc - wide, x]
    const points = [
      ...side,
      hc,
      0,
      ...reflected(side, w, h, true, false),
      w - x,
      h,
      w - x,
      cy + thick,
      x,
      cy + thick,
      x,
      h,
    ]
    const inset = (thick * x) / wide
    s.polygon(...points).text(inset, cy - thick, w - inset, cy + thick)
    fourSites(s, [hc, 0], [0, cy], [hc, cy + thick], [w, cy])
  },
  quadArrow: four,
  rightArrowCallout: rightCallout,
  leftArrowCallout: (s) => {
    leftwards(rightCallout)(s)
  },
  downArrowCallout: downwards(rightCallout),
  upArrowCallout: upwards(rightCallout),
  leftRightArrowCallout: rightAndLeftCallout,
  upDownArrowCallout: downwards(rightAndLeftCallout),
  quadArrowCallout: (s) => {
    const { w, h, ss, hc, vc } = s
    const half = s.share('adj2', 18_515, 50_000)
    const shaftShare = s.share('adj1', 18_515, half * 200_000)
    const head = s.share('adj3', 18_515, 50_000 - half * 100_000)
    // The box is at least as broad as a shaft and ends at the latest where the heads begin; `head`
    // is doubled because `box` is a share of half a side.
    const box = s.share('adj4', 48_123, 100_000 - head * 200_000, shaftShare * 100_000)
    const [x, wide, shaft] = [ss * head, ss * half, (ss * shaftShare) / 2]
    const [left, top] = [hc - hc * box, vc - vc * box]
    const upper = [
      x,
      vc - wide,
      x,
      vc - shaft,
      left,
      vc - shaft,
      left,
      top,
      hc - shaft,
      top,
      hc - shaft,
      x,
      hc - wide,
      x,
    ]
    const points = [0, vc, ...upper, hc, 0, ...reflected(upper, w, h, true, false), w, vc]
    points.push(...reflected(upper, w, h, true, true), hc, h, ...reflected(upper, w, h, false, true))
    s.polygon(...points).text(left, top, w - left, h - top)
  },
  bentArrow: (s) => {
    const { w, h, ss } = s
    const half = s.share('adj2', 25_000, 50_000)
    const thick = ss * s.share('adj1', 25_000, half * 200_000)
    const x = w - ss * s.share('adj3', 25_000, 50_000)
    const middle = ss * half
    const y = middle - thick / 2
    const bend = ss * s.share('adj4', 43_750, (100_000 * Math.min(x, h - y)) / ss)
    // Outer and inner arc have one centre, so the band keeps its thickness in the bend: radii of
    // 43.75 and 18.75 in a 100 square. A bend tighter than the band leaves 0, a sharp inner
    // corner.
    const inner = Math.max(bend - thick, 0)
    s.move(0, h)
      .line(0, y + bend)
      .arc(bend, bend, 180, 90)
      .line(x, y, x, 0, w, middle, x, 2 * middle, x, y + thick)
    s.line(thick + inner, y + thick)
      .arc(inner, inner, 270, -90)
      .line(thick, h)
      .close()
    fourSites(s, [x, 0], [x, 2 * middle], [thick / 2, h], [w, middle])
  },
  uturnArrow: (s) => {
    const { w, h, ss } = s
    const half = s.share('adj2', 25_000, 25_000)
    const share = s.share('adj1', 25_000, half * 200_000)
    const head = s.share('adj3', 25_000, (100_000 * h) / ss - share * 100_000)
    const bottom = h * s.share('adj5', 75_000, 100_000, ((head + share) * ss * 100_000) / h)
    const [thick, wide] = [ss * share, ss * half]
    const y = bottom - ss * head
    const outer = w - wide + thick / 2
    // The default of 43.75 in a 100 square is exactly half of `outer`, which makes the top a half
    // circle.
    const bend = ss * s.share('adj4', 43_750, (100_000 * Math.min(outer / 2, y)) / ss)
    const inner = Math.max(bend - thick, 0)
    s.move(0, h)
      .line(0, bend)
      .arc(bend, bend, 180, 90)
      .line(outer - bend, 0)
      .arc(bend, bend, 270, 90)
    s.line(outer, y, w, y, w - wide, bottom, w - 2 * wide, y, outer - thick, y, outer - thick, thick + inner)
    s.arc(inner, inner, 0, -90)
      .line(thick + inner, thick)
      .arc(inner, inner, 270, -90)
      .line(thick, h)
      .close()
    s.sites(w - 2 * wide, y, w - wide, bottom, w, y, outer / 2, 0, thick / 2, h)
  },
  circularArrow: (s) => ring(s, 10_800_000, false),
  leftCircularArrow: (s) => {
    // The same ring seen from behind: its angles count the other way.
    const turned = (value: number) => (21_600_000 - value) % 21_600_000
    // The default 1,142,319 for `adj3` becomes 20,457,681, the one that `ring` has itself; the
    // remainder keeps an angle of 0 at 0. `adj2` has a negative default in this shape and changes
    // sign, as `ring` expects a turn from 0 up.
    ring(
      s.upsideDown().withAdjustments({
        adj1: s.value('adj1', 12_500),
        adj2: -s.value('adj2', -1_142_319),
        adj3: turned(s.value('adj3', 1_142_319)),
        adj4: turned(s.value('adj4', 10_800_000)),
        adj5: s.value('adj5', 12_500),
      }),
      10_800_000,
      false,
    )
  },
  // 180 degrees plus the default turn, so that the tip of the first head, which lies back by that
  // turn, comes to exactly 180.
  leftRightCircularArrow: (s) => ring(s, 11_942_319, true),
  curvedRightArrow: curvedArrow(false),
  curvedLeftArrow: leftwards(curvedArrow(true)),
  curvedDownArrow: downwards(curvedArrow(false)),
  curvedUpArrow: upwards(curvedArrow(true)),
  swooshArrow: (s) => {
    const { w, h, ss } = s
    const thick = h * s.share('adj1', 25_000, 75_000, 1)
    const x = w - ss * s.share('adj2', 16_667, (70_000 * w) / ss)
    const y = ss / 8
    // The base of the head leans by 180 / 28, about 6.4 degrees: its four points lie on one
    // slanting line, further right the lower they are. In a 100 square x goes from about 81.9 at
    // the top to 87.6 at y = 50, and the tip is at y = 20, a little above the middle.
    const slope = Math.tan(Math.PI / 28)
    const [backX, frontX, frontY] = [x - y * slope, x + thick * slope, y + thick]
    const [farX, farY] = [frontX + y * slope, frontY + y]
    const tip = farY / 2 - h / 20
    s.move(0, h)
      .quad(w / 6, h / 3, x, y)
      .line(backX, 0, w, tip, farX, farY, frontX, frontY)
    s.quad(w / 4, frontY + h / 12, 0, h).close()
    s.sites(backX, 0, 0, h, farX, farY, w, tip)
  },
}
