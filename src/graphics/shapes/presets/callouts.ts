/*
 * Draws speech balloons, line callouts, clouds, ribbons, scrolls, waves and connectors as outlines
 * keyed by name. An entry reads its handles as fractions of the sketch's size, traces its paths
 * and then places the text box, the sites, or both where it has them. Folded shapes build up in
 * layers: a borderless fill, the darker undersides, and last an unfilled path with the lines, so
 * that no shade covers a stroke. Helpers that continue an outline rely on the pen standing where
 * the caller left it.
 */
import { onEllipse } from './figures'
import { direction, type Outline, type Sketch, turnBetween, upsideDown } from './sketch'

/** The tip of a balloon, from the middle. */
const tipOf = (s: Sketch) => ({
  dx: s.w * s.share('adj1', -20_833, 1e9, -1e9),
  dy: s.h * s.share('adj2', 62_500, 1e9, -1e9),
})

/** A box with a beak towards the tip, on the side where the tip lies. */
function balloon(s: Sketch, radius: number) {
  const { w, h, hc, vc } = s
  const { dx, dy } = tipOf(s)
  // Compares the tip with the diagonals of the box. With w = 200, h = 100 and a tip 60 right and
  // 40 down, 40 > 30, so the beak leaves through the bottom; a tip exactly on a diagonal goes to a
  // side.
  const isUpright = Math.abs(dy) > Math.abs((dx * h) / w)
  const tip = [hc + dx, vc + dy]
  // The foot of the beak is a quarter of the side wide and lies in the half nearer the tip: with w
  // = 120 from 70 to 100, or from 20 to 50. A dx of 0 takes the left half.
  const [fromX, toX] = dx > 0 ? [(w * 7) / 12, (w * 10) / 12] : [w / 6, (w * 5) / 12]
  const [fromY, toY] = dy > 0 ? [(h * 7) / 12, (h * 10) / 12] : [h / 6, (h * 5) / 12]
  const corner = (...turn: [start: number, x: number, y: number]) => {
    if (radius > 0) s.arc(radius, radius, turn[0], 90)
    else s.line(turn[1], turn[2])
  }
  s.move(0, radius)
  corner(180, 0, 0)
  s.line(...(isUpright && dy <= 0 ? [fromX, 0, ...tip, toX, 0] : []), w - radius, 0)
  corner(270, w, 0)
  s.line(...(!isUpright && dx > 0 ? [w, fromY, ...tip, w, toY] : []), w, h - radius)
  corner(0, w, h)
  // The outline runs clockwise, so the bottom goes from right to left and the feet swap places:
  // 100, tip, 70 for w = 120. In the other order the beak would cross itself.
  s.line(...(isUpright && dy > 0 ? [toX, h, ...tip, fromX, h] : []), radius, h)
  corner(90, 0, h)
  s.line(...(!isUpright && dx <= 0 ? [0, toY, ...tip, 0, fromY] : [])).close()
  const inset = radius * (1 - Math.SQRT1_2)
  s.text(inset, inset, w - inset, h - inset).sites(hc, 0, 0, vc, hc, h, w, vc, ...tip)
}

/** A box and a line away from it. Handles come in pairs: how far down, how far right. */
const lineCallout =
  (points: readonly number[], hasBorder: boolean, hasBar: boolean): Outline =>
  (s) => {
    // Even indexes are heights and odd ones widths. For ONE with w = 200 and h = 100 this gives
    // 18.75, -16.7, 112.5, -76.7, which the next step swaps into the points (-16.7, 18.75) and
    // (-76.7, 112.5).
    const line = points.map((initial, index) => {
      const share = s.share(`adj${index + 1}`, initial, 1e9, -1e9)
      return share * (index % 2 ? s.w : s.h)
    })
    const flat = Array.from({ length: line.length / 2 }, (_, i) => [line[i * 2 + 1]!, line[i * 2]!])
    s.path('norm', hasBorder).rectangle()
    if (hasBar) s.path('none').lines(flat[0]![0]!, 0, flat[0]![0]!, s.h)
    s.path('none')
      .move(flat[0]![0]!, flat[0]![1]!)
      .line(...flat.slice(1).flat())
  }

const ONE = [18_750, -8333, 112_500, -38_333]
const TWO = [18_750, -8333, 18_750, -16_667, 112_500, -46_667]
const THREE = [18_750, -8333, 18_750, -16_667, 100_000, -16_667, 112_963, -8333]

/** Bows of a cloud in a square of 43,200: radii, where each begins and how far it goes, in 60,000ths of a degree. */
const BOWS = [
  [6753, 9190, -11_429_249, 7_426_832],
  [5333, 7267, -8_646_143, 5_396_714],
  [4365, 5945, -8_748_475, 5_983_381],
  [4857, 6595, -7_859_164, 7_034_504],
  [5333, 7273, -4_722_533, 6_541_615],
  [6775, 9220, -2_776_035, 7_816_140],
  [5785, 7867, 37_501, 6_842_000],
  [6752, 9215, 1_347_096, 6_910_353],
  [7720, 10_543, 3_974_558, 4_542_661],
  [4360, 5918, -16_496_525, 8_804_134],
  [4345, 5945, -14_809_710, 9_151_131],
] as const
/** Short bows inside, each from a point of its own. */
const FOLDS = [
  [4693, 26_177, 4345, 5945, 5_204_520, 1_585_770],
  [6928, 34_899, 4360, 5918, 4_416_628, 686_848],
  [16_478, 39_090, 6752, 9215, 8_257_449, 844_866],
  [28_827, 34_751, 6752, 9215, 387_196, 959_901],
  [34_129, 22_954, 5785, 7867, -4_217_541, 4_255_042],
  [41_798, 15_354, 5333, 7273, 1_819_082, 1_665_090],
  [38_324, 5426, 4857, 6595, -824_660, 891_534],
  [29_078, 3952, 4857, 6595, -8_950_887, 1_091_722],
  [22_141, 4720, 4365, 5945, -9_809_656, 1_061_181],
  [14_000, 5192, 6753, 9190, -4_002_417, 739_161],
  [4127, 15_789, 6753, 9190, 9_459_261, 711_490],
] as const

function cloud(s: Sketch) {
  // Each bow begins where the one before it ended, so the order of BOWS is part of the shape and
  // only the first point is given. The first one starts at about -190.5 degrees and swings about
  // 123.8.
  const sky = s.grid(43_200)
  sky.move(3900, 14_370)
  for (const [rx, ry, start, swing] of BOWS) sky.arc(rx, ry, start / 60_000, swing / 60_000)
  sky.close()
}

function cloudFolds(s: Sketch) {
  const sky = s.path('none').grid(43_200)
  for (const [x, y, rx, ry, start, swing] of FOLDS) sky.move(x, y).arc(rx, ry, start / 60_000, swing / 60_000)
  s.grid(21_600).text(2977, 3262, 17_087, 17_337)
}

/** A band whose ends are folded behind it; its middle stands higher than its ends. */
const ribbon: Outline = (s) => {
  const { w, h, hc } = s
  const rise = h * s.share('adj1', 16_667, 33_333)
  const half = (w * s.share('adj2', 50_000, 75_000, 25_000)) / 2
  const [small, bend, fold, notch] = [w / 32, rise / 4, w / 8, w / 8]
  // bend is a quarter of the rise, so a half turn of the fold is as high as half the rise. With h
  // = 120 and rise = 20, two turns of 10 take the edge from 120 over low = 110 to top = 100.
  const [left, right, top, low] = [hc - half, hc + half, h - rise, h - rise / 2]
  const [innerLeft, innerRight] = [left + fold, right - fold]
  const middle = (rise + h) / 2
  const outline = (isClosed: boolean) => {
    s.move(0, h)
      .line(innerLeft - small, h)
      .arc(small, bend, 90, -180)
      .line(left + small, low)
      .arc(small, bend, 90, 180)
    s.line(right - small, top)
      .arc(small, bend, 270, 180)
      .line(innerRight + small, low)
      .arc(small, bend, 270, -180)
    s.line(w, h, w - notch, middle, w, rise, right, rise, right, bend).arc(small, bend, 0, -90)
    s.line(left + small, 0)
      .arc(small, bend, 270, -90)
      .line(left, rise, 0, rise, notch, middle)
    return isClosed ? s.close() : s
  }
  s.path('norm', false)
  outline(true)
  s.path('darkenLess', false)
  s.move(innerLeft, h - bend)
    .arc(small, bend, 0, -90)
    .line(left + small, low)
    .arc(small, bend, 90, 180)
    .line(innerLeft, top)
  s.close()
    .move(innerRight, h - bend)
    .arc(small, bend, 180, 90)
    .line(right - small, low)
    .arc(small, bend, 90, -180)
  s.line(innerRight, top).close().path('none')
  outline(true)
  s.lines(innerLeft, top, innerLeft, h - bend, innerRight, h - bend, innerRight, top)
  s.lines(left, low - bend, left, rise, right, rise, right, low - bend)
  s.text(left, 0, right, top).sites(hc, 0, notch, middle, hc, top, w - notch, middle)
}

/** The same with bent bands: all edges are pieces of one parabola. */
const ellipseRibbon: Outline = (s) => {
  const { w, h, hc } = s
  const share = s.share('adj1', 25_000)
  const half = (w * s.share('adj2', 50_000, 75_000, 25_000)) / 2
  // The limits of adj3 follow adj1: at 25,000 the bow may be 0 to 25,000, at 50,000 it may be
  // 25,000 to 50,000. share is a fraction while the limits are in 100,000ths, hence the factors.
  const bow =
    h * s.share('adj3', 12_500, share * 100_000, Math.max(0, share * 100_000 - (100_000 - share * 100_000) / 2))
  const rise = h * share
  // Chosen so that the parabola hangs exactly bow low in the middle and 0 at both edges: with w =
  // 100 and bow = 10, steep is 0.4 and hang(50) is 0.4 * 25 = 10.
  const steep = (4 * bow) / w
  /** How low the band hangs at x. */
  const hang = (x: number) => steep * (x - (x * x) / w)
  const [left, right] = [hc - half, hc + half]
  const [foldLeft, foldRight] = [left + w / 8, right - w / 8]
  const [foldY, front] = [hang(foldLeft), hang(left) + rise - bow]
  // A quadratic curve with level ends passes halfway between them and its control point, so this
  // value puts the middle of the front edge exactly at rise. foldEnd is handled the same way
  // below.
  const frontControl = 2 * rise - front
  const back = h - rise
  // Height at x of the tangent to the parabola at the left edge. A control point halfway to the
  // end of a piece, on that tangent, makes the quadratic follow the parabola: with w = 100, bow =
  // 10 and foldLeft = 40 it is (20, 8), and the curve meets hang(20) = 6.4.
  const control = (x: number) => steep * x
  // The middle of the band at x = w / 8, where its upper edge hangs 7/16 of bow and its lower edge
  // lies back below that.
  const notch = (back + (bow * 14) / 16) / 2
  const backY = hang(left) + back
  const outline = () => {
    s.move(0, 0)
      .quad(foldLeft / 2, control(foldLeft / 2), foldLeft, foldY)
      .line(left, front)
    s.quad(hc, frontControl, right, front).line(foldRight, foldY)
    s.quad(w - foldLeft / 2, control(foldLeft / 2), w, 0).line(w - w / 8, notch, w, back)
    s.quad(w - left / 2, control(left / 2) + back, right, backY).line(right, front + back)
    s.quad(hc, frontControl + back, left, front + back).line(left, backY)
    s.quad(left / 2, control(left / 2) + back, 0, back)
      .line(w / 8, notch)
      .close()
  }
  const foldEnd = foldY + rise - bow
  s.path('norm', false)
  outline()
  s.path('darkenLess', false).move(foldLeft, foldEnd).line(foldLeft, foldY, left, front)
  s.quad(hc, frontControl, right, front).line(foldRight, foldY, foldRight, foldEnd)
  s.quad(hc, 2 * rise - foldEnd, foldLeft, foldEnd).close()
  s.path('none')
  outline()
  s.lines(left, backY, left, front, right, front, right, backY, foldLeft, foldY, foldLeft, foldEnd)
  s.lines(foldRight, foldEnd, foldRight, foldY)
  s.text(left, rise, right, front + back).sites(hc, rise, w / 8, notch, hc, h, w - w / 8, notch)
}

const verticalScroll: Outline = (s) => {
  const { w, h, ss } = s
  const size = ss * s.share('adj', 12_500, 25_000)
  // A half turn of q spans one r, so the inner curl meets the roll: with size = 16, r = 8 and q =
  // 4, and from h - 8 it arrives at h - 16, which is bottom.
  const [r, q] = [size / 2, size / 4]
  const [right, bottom] = [w - size, h - size]
  // Takes the pen from (size, bottom) up the left side, over the top roll and down to (right, h -
  // r). It opens no path, so a caller must put the pen there first and go on from its end.
  const outline = () => {
    s.line(size, r)
      .arc(r, r, 180, 90)
      .line(w - r, 0)
      .arc(r, r, 270, 180)
      .line(right, size, right, h - r)
  }
  s.path('norm', false)
    .move(r, h)
    .arc(r, r, 90, -90)
    .line(r, h - r)
    .arc(q, q, 90, -180)
    .line(size, bottom)
  outline()
  s.arc(r, r, 0, 90)
    .close()
    .move(2 * size, r)
    .arc(r, r, 0, 90)
    .arc(q, q, 90, 180)
    .close()
  s.path('darkenLess', false)
    .move(2 * size, r)
    .arc(r, r, 0, 90)
    .arc(q, q, 90, 180)
    .close()
  s.move(size, h - r)
    .arc(r, r, 0, 270)
    .arc(q, q, 270, 180)
    .close()
  s.path('none').move(size, bottom)
  outline()
  s.arc(r, r, 0, 90).line(r, h).arc(r, r, 90, 180).close()
  s.move(size + r, 0)
    .arc(r, r, 270, 180)
    .arc(q, q, 90, 180)
    .line(2 * size, r)
    .lines(right, size, size + r, size)
  s.move(r, bottom)
    .arc(q, q, 270, 180)
    .line(size, h - r)
    .move(r, h)
    .arc(r, r, 90, -90)
    .line(size, bottom)
  s.text(size, size, right, h - r).sites(s.hc, 0, size, s.vc, s.hc, h, right, s.vc)
}

const horizontalScroll: Outline = (s) => {
  const { w, h, ss } = s
  const size = ss * s.share('adj', 12_500, 25_000)
  const [r, q] = [size / 2, size / 4]
  const [right, bottom] = [w - size, h - size]
  s.path('norm', false)
    .move(w, r)
    .arc(r, r, 0, 90)
    .line(w - r, size)
    .line(w - r, r)
    .arc(q, q, 0, 180)
  s.line(right, size)
    .line(r, size)
    .arc(r, r, 270, -90)
    .line(0, h - r)
    .arc(r, r, 180, -180)
    .line(size, bottom)
  s.line(w - r, bottom)
    .arc(r, r, 90, -90)
    .close()
  s.move(r, 2 * size)
    .arc(r, r, 90, -90)
    .arc(q, q, 0, -180)
    .close()
  s.path('darkenLess', false)
    .move(r, 2 * size)
    .arc(r, r, 90, -90)
    .arc(q, q, 0, -180)
    .close()
  s.move(w - r, size)
    .arc(r, r, 90, -270)
    .arc(q, q, 180, -180)
    .close()
  s.path('none')
    .move(0, size + r)
    .arc(r, r, 180, 90)
    .line(right, size, right, r)
    .arc(r, r, 180, 180)
  s.line(w, bottom - r)
    .arc(r, r, 0, 90)
    .line(size, bottom, size, h - r)
    .arc(r, r, 0, 180)
    .close()
  s.move(right, size)
    .line(w - r, size)
    .arc(r, r, 90, -90)
    .move(w - r, size)
    .line(w - r, r)
    .arc(q, q, 0, 180)
  s.move(r, 2 * size)
    .line(r, size + r)
    .arc(q, q, 180, 180)
    .arc(r, r, 0, 180)
    .move(size, size + r)
    .line(size, bottom)
  s.text(size, size, w - r, bottom).sites(s.hc, size, 0, s.vc, s.hc, bottom, w, s.vc)
}

/** A sheet whose upper and lower edges are waves. */
const wave =
  (waves: number, height: number, most: number): Outline =>
  (s) => {
    const { w, h, hc, vc } = s
    const share = s.share('adj1', height, most)
    const y = h * share
    const shift = w * s.share('adj2', 0, 10_000, -10_000)
    // Control points lie far beyond the curve: a crest reaches only about 0.29 of bow, which is
    // 0.96 of y. With y = 30 and bow = 100 it rises some 28.9, so the wave just stays in the box.
    const bow = (y * 10) / 3
    // Shifts the two edges against each other without changing their length, so one step width
    // serves both: with w = 200 and shift = 10 the upper edge runs from 0 to 180 and the lower one
    // from 20 to 200.
    const [topLeft, topRight] = [Math.max(0, -2 * shift), w - Math.max(0, 2 * shift)]
    const [bottomLeft, bottomRight] = [Math.max(0, 2 * shift), w - Math.max(0, -2 * shift)]
    const step = (topRight - topLeft) / waves
    s.move(topLeft, y)
    for (let i = 0; i < waves; i++) {
      const x = topLeft + i * step
      s.cubic(x + step / 3, y - bow, x + (step * 2) / 3, y + bow, x + step, y)
    }
    s.line(bottomRight, h - y)
    for (let i = waves; i > 0; i--) {
      const x = bottomLeft + i * step
      s.cubic(x - step / 3, h - y + bow, x - (step * 2) / 3, h - y - bow, x - step, h - y)
    }
    s.close().text(Math.max(topLeft, bottomLeft), 2 * y, Math.min(topRight, bottomRight), h - 2 * y)
    s.sites(hc - shift, y, Math.abs(shift), vc, hc + shift, h - y, w - Math.abs(shift), vc)
  }

/** A connector of straight pieces, by its corners. */
const bent =
  (corners: (s: Sketch, adj: (index: number) => number) => readonly number[]): Outline =>
  (s) => {
    s.path('none')
      .move(0, 0)
      .line(...corners(s, (index) => s.share(`adj${index}`, 50_000, 1e9, -1e9)), s.w, s.h)
      .sites(0, 0, s.w, s.h)
  }

export const CALLOUTS: Readonly<Record<string, Outline>> = {
  callout1: lineCallout(ONE, false, false),
  callout2: lineCallout(TWO, false, false),
  callout3: lineCallout(THREE, false, false),
  accentCallout1: lineCallout(ONE, false, true),
  accentCallout2: lineCallout(TWO, false, true),
  accentCallout3: lineCallout(THREE, false, true),
  borderCallout1: lineCallout(ONE, true, false),
  borderCallout2: lineCallout(TWO, true, false),
  borderCallout3: lineCallout(THREE, true, false),
  accentBorderCallout1: lineCallout(ONE, true, true),
  accentBorderCallout2: lineCallout(TWO, true, true),
  accentBorderCallout3: lineCallout(THREE, true, true),
  wedgeRectCallout: (s) => balloon(s, 0),
  wedgeRoundRectCallout: (s) => balloon(s, s.ss * s.share('adj3', 16_667, 50_000)),
  wedgeEllipseCallout: (s) => {
    const { w, h, hc, vc } = s
    const { dx, dy } = tipOf(s)
    // Multiplying crosswise undoes the stretch of the ellipse, so the 11 degrees to either side
    // are measured as on a circle; direction then turns each foot back into the angle at which it
    // is seen, as onEllipse expects.
    const towards = direction(dx * h, dy * w)
    const [from, to] = [towards + 11, towards - 11].map((angle) => {
      const radians = (angle * Math.PI) / 180
      return direction(hc * Math.cos(radians), vc * Math.sin(radians))
    }) as [number, number]
    // The arc goes from the foot after the tip all the way round to the one before it, about 338
    // degrees on a circle, and leaves the gap for the beak.
    s.move(hc + dx, vc + dy)
      .line(...onEllipse(s, from))
      .arc(hc, vc, from, turnBetween(from, to))
      .close()
      .textInEllipse()
    const [x, y] = [hc * Math.SQRT1_2, vc * Math.SQRT1_2]
    s.sites(
      hc,
      0,
      hc - x,
      vc - y,
      0,
      vc,
      hc - x,
      vc + y,
      hc,
      h,
      hc + x,
      vc + y,
      w,
      vc,
      hc + x,
      vc - y,
      hc + dx,
      vc + dy,
    )
  },
  cloud: (s) => {
    cloud(s)
    cloudFolds(s)
  },
  cloudCallout: (s) => {
    const { w, h, ss, hc, vc } = s
    const { dx, dy } = tipOf(s)
    cloud(s)
    // Three bubbles from the tip to the cloud, the last one on its edge.
    const tip = [hc + dx, vc + dy] as const
    const [x, y] = onEllipse(s, direction(dx, dy))
    const way = Math.hypot(x - tip[0], y - tip[1]) || 1
    const unit = ss / 21_600
    // 6600 units are covered by bubbles on the way: 600 for the one around the tip, 2400 and 3600
    // for the others; the rest makes three equal gaps. With unit = 1 and way = 9600 a gap is 1000
    // and the centres lie at 0, 2800 and 6800. A short way makes the gap negative and the bubbles
    // overlap.
    const third = (way - 6600 * unit) / 3
    for (const [radius, distance] of [
      [600, 0],
      [1200, third + 1800 * unit],
      [1800, third * 2 + 4800 * unit],
    ] as const) {
      const part = distance / way
      s.path().ellipse(radius * unit, radius * unit, tip[0] + (x - tip[0]) * part, tip[1] + (y - tip[1]) * part)
    }
    cloudFolds(s)
    s.sites(0, vc, hc, h, w, vc, hc, 0, hc + dx, vc + dy)
  },
  ribbon: upsideDown(ribbon),
  ribbon2: ribbon,
  ellipseRibbon,
  ellipseRibbon2: upsideDown(ellipseRibbon),
  leftRightRibbon: (s) => {
    const { w, h, ss, hc, vc } = s
    const fold = s.share('adj3', 16_667, 33_333)
    // The band may take only the height that the fold leaves: at fold = 0.25 adj1 ends at 75,000,
    // so top is never negative.
    const half = (h * s.share('adj1', 50_000, 100_000 - fold * 100_000)) / 2
    const x = ss * s.share('adj2', 50_000, (100_000 * (hc - w / 32)) / ss)
    const drop = (h * fold) / 2
    const [top, small, bend] = [vc - drop - half, w / 32, (fold * ss) / 4]
    const tip = top + half
    const low = 2 * tip - top
    const outline = () => {
      s.move(0, tip).line(x, 0, x, top, hc, top).arc(small, bend, 270, 180).arc(small, bend, 270, -180)
      s.line(w - x, h - low, w - x, h - 2 * tip, w, h - tip, w - x, h, w - x, h - top, hc, h - top)
      s.arc(small, bend, 90, 90)
        .line(hc - small, low, x, low, x, 2 * tip)
        .close()
    }
    s.path('norm', false)
    outline()
    s.path('darkenLess', false)
      .move(hc + small, top + bend)
      .arc(small, bend, 0, 90)
      .arc(small, bend, 270, -180)
    s.line(hc + small, h - low)
      .close()
      .path('none')
    outline()
    s.lines(hc + small, top + bend, hc + small, h - low, hc - small, h - low - bend, hc - small, low)
    s.text(x, top, w - x, h - top).sites(w - x, 0, x, 0, 0, tip, x, 2 * tip, w - x, h, w, h - tip)
  },
  verticalScroll,
  horizontalScroll,
  wave: wave(1, 12_500, 20_000),
  doubleWave: wave(2, 6250, 12_500),
  straightConnector1: bent(() => []),
  bentConnector2: bent(({ w }) => [w, 0]),
  bentConnector3: bent(({ w, h }, adj) => [w * adj(1), 0, w * adj(1), h]),
  bentConnector4: bent(({ w, h }, adj) => [w * adj(1), 0, w * adj(1), h * adj(2), w, h * adj(2)]),
  bentConnector5: bent(({ w, h }, adj) => {
    const [first, level, last] = [w * adj(1), h * adj(2), w * adj(3)]
    return [first, 0, first, level, last, level, last, h]
  }),
  curvedConnector2: (s) =>
    curved(s, [
      [0, 0],
      [s.w, s.h],
    ]),
  curvedConnector3: (s) => {
    const x = s.w * s.share('adj1', 50_000, 1e9, -1e9)
    curved(s, [
      [0, 0],
      [x, s.vc],
      [s.w, s.h],
    ])
  },
  curvedConnector4: (s) => {
    const [x, y] = [s.w * s.share('adj1', 50_000, 1e9, -1e9), s.h * s.share('adj2', 50_000, 1e9, -1e9)]
    curved(s, [
      [0, 0],
      [x, y / 2],
      [(x + s.w) / 2, y],
      [s.w, s.h],
    ])
  },
  curvedConnector5: (s) => {
    const [x, y] = [s.w * s.share('adj1', 50_000, 1e9, -1e9), s.h * s.share('adj2', 50_000, 1e9, -1e9)]
    const last = s.w * s.share('adj3', 50_000, 1e9, -1e9)
    curved(s, [
      [0, 0],
      [x, y / 2],
      [(x + last) / 2, y],
      [last, (s.h + y) / 2],
      [s.w, s.h],
    ])
  },
}

/** Goes through the points, level and upright in turn. */
function curved(s: Sketch, points: readonly (readonly [number, number])[]) {
  s.path('none').move(0, 0)
  for (let i = 1; i < points.length; i++) {
    const [[ax, ay], [bx, by]] = [points[i - 1]!, points[i]!]
    // Odd pieces leave level and arrive upright, even ones the other way round, so neighbours
    // share their direction at a joint and the curve has no kink. From (0, 0) to (40, 30) the
    // controls are (20, 0) and (40, 15).
    if (i % 2) s.cubic((ax + bx) / 2, ay, bx, (ay + by) / 2, bx, by)
    else s.cubic(ax, (ay + by) / 2, (ax + bx) / 2, by, bx, by)
  }
  s.sites(0, 0, s.w, s.h)
}
