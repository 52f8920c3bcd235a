/*
 * Draws mathematical signs, crosses in a square and action buttons, each as a function that issues
 * its lines on the sketch it is given. The signs work out their corners from the box and its
 * adjustments and then trace them. Buttons come from a helper that hands the same square to each
 * of their parts, once for the shades and once for the outlines. Nothing is kept here between
 * calls, so the drawing depends on the order of the calls on the sketch.
 */
import { cos, direction, type Outline, type Shade, type Sketch, sin } from './sketch'

/** How far signs reach from the middle: a little less than the box. */
const REACH = 0.7349 / 2

/** The square in the middle of a button, and where its parts stand in it. */
interface Icon {
  readonly s: Sketch
  readonly size: number
  /**
   * Zero is the left edge of the square and 1 its right edge, and in between it goes evenly.
   */
  readonly x: (part: number) => number
  readonly y: (part: number) => number
  /** A closed line through points, given as parts of the square. */
  readonly shape: (...points: readonly number[]) => void
}

/**
 * A part with a shade is drawn twice by the button, so its function has to give the same lines
 * each time.
 */
type IconPart = readonly [shade: Shade, draw: (icon: Icon) => void]

/** A button: the plate, its sign in other shades, and the outlines of both. */
const button =
  (...parts: readonly IconPart[]): Outline =>
  (s) => {
    // With s.ss at 80 the square is 60 wide, and it reaches 30 to each side of s.hc and s.vc.
    const size = (s.ss * 3) / 4
    const [left, top] = [s.hc - size / 2, s.vc - size / 2]
    const x = (part: number) => left + size * part
    const y = (part: number) => top + size * part
    const shape = (...points: readonly number[]) => {
      // Even positions go across and odd ones down, so the numbers must come in pairs: 1, 1 / 2 is
      // the middle of the right edge.
      const placed = points.map((part, index) => (index % 2 ? y(part) : x(part)))
      s.polygon(...placed)
    }
    const icon = { s, size, x, y, shape }
    // The plate comes first, so that the signs lie on top of it.
    s.path('norm', false).rectangle()
    // Parts of the shade "none" are lines without a filling and wait for the outlines below.
    for (const [shade, draw] of parts.filter(([shade]) => shade !== 'none')) {
      s.path(shade, false)
      draw(icon)
    }
    // One path takes the outlines of all parts; without parts none is begun.
    if (parts.length > 0) s.path('none')
    for (const [, draw] of parts) draw(icon)
    s.path('none').rectangle()
  }

/**
 * Both numbers are shares of the square: at a size of 64, circle(3 / 32, 1 / 8) has a radius of 6
 * and its middle 8 below the top edge.
 */
const circle =
  (radius: number, y: number) =>
  ({ s, size, y: at }: Icon) =>
    void s.ellipse(size * radius, size * radius, s.hc, at(y))

/**
 * Half is half the thickness, measured to both sides of y. The sketch is returned so that callers
 * can go on with the text frame.
 */
const bar = (s: Sketch, half: number, y = s.vc) => {
  const dx = s.w * REACH
  return s.rectangle(s.hc - dx, y - half, s.hc + dx, y + half)
}

/** A square of which lines run through the middle. */
const chart =
  (...lines: readonly number[]): Outline =>
  (s) => {
    // Each line takes four numbers on the grid of 10: 5, 0, 5, 10 runs from top to bottom through
    // the middle.
    s.path('none')
      .grid(10)
      .lines(...lines)
    s.path('norm', false).rectangle()
  }

export const SYMBOLS: Readonly<Record<string, Outline>> = {
  mathPlus: (s) => {
    const { w, h, ss, hc, vc } = s
    // The limit of 73490 is twice REACH, so with equal sides the thickest plus just becomes a
    // square.
    const half = (ss * s.share('adj1', 23_520, 73_490)) / 2
    const [dx, dy] = [w * REACH, h * REACH]
    const [left, top, right, bottom] = [hc - half, vc - half, hc + half, vc + half]
    // Twelve corners, clockwise from the upper left one of the level arm; the second call goes on
    // from its lower right end.
    s.move(hc - dx, top).line(left, top, left, vc - dy, right, vc - dy, right, top, hc + dx, top, hc + dx, bottom)
    s.line(right, bottom, right, vc + dy, left, vc + dy, left, bottom, hc - dx, bottom).close()
    // The text gets only the level arm. The sites are the ends of the arms: right, bottom, left,
    // top.
    s.text(hc - dx, top, hc + dx, bottom).sites(hc + dx, vc, hc, vc + dy, hc - dx, vc, hc, vc - dy)
  },
  mathMinus: (s) => {
    const half = s.vc * s.share('adj1', 23_520)
    const dx = s.w * REACH
    bar(s, half).text(s.hc - dx, s.vc - half, s.hc + dx, s.vc + half)
    s.sites(s.hc + dx, s.vc, s.hc, s.vc + half, s.hc - dx, s.vc, s.hc, s.vc - half)
  },
  mathMultiply: (s) => {
    const { w, h, ss, hc, vc } = s
    const half = (ss * s.share('adj1', 23_520, 51_965)) / 2
    const slope = direction(w, h)
    // Each arm ends this far from the corner, measured along the diagonal. With a box of 300 by
    // 400 the diagonal is 500 and the inset about 120.1, which puts the middle of the first end at
    // about 72.1, 96.1.
    const inset = (Math.hypot(w, h) * (1 - 0.519_65)) / 2
    const [mx, my] = [cos(slope) * inset, sin(slope) * inset]
    // The two corners of an arm's end lie half a thickness from its middle, at right angles to the
    // diagonal.
    const [ax, bx] = [mx - sin(slope) * half, mx + sin(slope) * half]
    const [ay, by] = [my + cos(slope) * half, my - cos(slope) * half]
    // The notches are where the arms' edges, which run parallel to the diagonals, meet the middle
    // lines: cy is the height of the upper one, fx the place of the right one.
    const cy = by + ((hc - bx) * h) / w
    const fx = w - ax - ((vc - ay) * w) / h
    // Only one arm's end is worked out; w - and h - mirror it into the other three.
    s.move(ax, ay).line(bx, by, hc, cy, w - bx, by, w - ax, ay, fx, vc, w - ax, h - ay, w - bx, h - by)
    s.line(hc, h - cy, bx, h - by, ax, h - ay, w - fx, vc).close()
    s.text(ax, by, w - ax, h - by).sites(mx, my, w - mx, my, w - mx, h - my, mx, h - my)
  },
  mathDivide: (s) => {
    const { w, h, hc, vc } = s
    const thick = s.value('adj1', 23_520, 1000, 36_745)
    // The order counts: the limit of the dot needs the thickness, and that of the gap needs both.
    // With the defaults the gap may be 73490 - 47040 - 23520 = 2930 at most, which is less than
    // its own default.
    const dot = s.value('adj3', 11_760, 1000, Math.min((73_490 - thick) / 4, (36_745 * w) / h))
    const gap = s.value('adj2', 5880, 0, 73_490 - 4 * dot - thick)
    // Despite its name, half is the whole thickness of the bar, which is why it is halved wherever
    // it is used.
    const [half, radius, free] = [thick, dot, gap].map((value) => (h * value) / 100_000) as [number, number, number]
    // From the middle to the centre of a dot: half the bar, the gap and the dot's radius.
    const away = half / 2 + free + radius
    s.ellipse(radius, radius, hc, vc - away).ellipse(radius, radius, hc, vc + away)
    bar(s, half / 2).text(hc - w * REACH, vc - half / 2, hc + w * REACH, vc + half / 2)
    s.sites(hc + w * REACH, vc, hc, vc + away + radius, hc - w * REACH, vc, hc, vc - away - radius)
  },
  mathEqual: (s) => {
    const { h, hc, vc, w } = s
    const thick = s.share('adj1', 23_520, 36_745)
    // Both bars and the gap together are at most as high as the box: with a thickness of 0.2352
    // there remain 52960 for the gap.
    const gap = s.share('adj2', 11_760, 100_000 - thick * 200_000)
    // At a height of 100 the defaults give 11.76 and 17.64, so each bar runs from 5.88 to 29.4 off
    // the middle.
    const [half, away] = [(h * thick) / 2, (h * (gap + thick)) / 2]
    bar(s, half, vc - away)
    bar(s, half, vc + away).text(hc - w * REACH, vc - away - half, hc + w * REACH, vc + away + half)
    s.sites(hc + w * REACH, vc, hc, vc + away + half, hc - w * REACH, vc, hc, vc - away - half)
  },
  mathNotEqual: (s) => {
    const { w, h, hc, vc } = s
    const share = s.share('adj1', 23_520, 50_000)
    // Angles are given in 60000ths of a degree, so 6600000 is 110 and the slant 20 degrees off
    // upright. The limits keep it from -20 to 20, where the cosine stays well above zero.
    const slant = s.angle('adj2', 6_600_000, 4_200_000, 6_600_000) - 90
    const gap = s.share('adj3', 11_760, 100_000 - share * 200_000)
    const [thick, dx] = [h * share, w * REACH]
    const [inner, outer] = [(h * gap) / 2, (h * gap) / 2 + thick]
    // The stroke through both bars: as thick as they are, and as high as the box.
    const lean = Math.tan((slant * Math.PI) / 180)
    // Measured level, a slanted stroke is wider than it is thick: 20 thick at 20 degrees gives
    // about 10.6 to each side.
    const half = thick / cos(slant) / 2
    // The places of the stroke's edges at a height y, needed wherever they cross an edge of a bar.
    const [left, right] = [(y: number) => hc - (y - vc) * lean - half, (y: number) => hc - (y - vc) * lean + half]
    const [cutX, cutY] = [thick * cos(slant), thick * sin(slant)]
    // The stroke is cut at right angles, so only one of its upper corners touches the top of the
    // box: the left one when it leans to the right, otherwise the right one.
    const top = slant > 0 ? [left(0), 0, left(0) + cutX, cutY] : [right(0) - cutX, -cutY, right(0), 0]
    const [far, near] = [hc + dx, hc - dx]
    const [a, b, c, d] = [vc - outer, vc - inner, vc + inner, vc + outer]
    s.move(near, a).line(left(a), a, ...top, right(a), a, far, a, far, b, right(b), b, right(c), c, far, c, far, d)
    // The lower end is the upper one turned half round the middle, so x is taken from w and y from
    // h.
    s.line(right(d), d, ...top.map((value, index) => (index % 2 ? h : w) - value), left(d), d, near, d, near, c)
    s.line(left(c), c, left(b), b, near, b).close()
    s.text(hc - dx, a, hc + dx, d)
  },
  chartX: chart(0, 0, 10, 10, 0, 10, 10, 0),
  chartPlus: chart(5, 0, 5, 10, 0, 5, 10, 5),
  chartStar: chart(0, 0, 10, 10, 0, 10, 10, 0, 5, 0, 5, 10),
  actionButtonBlank: (s) => s.rectangle(),
  actionButtonHome: button(
    ['darkenLess', (icon) => icon.shape(13 / 16, 5 / 16, 13 / 16, 1 / 16, 11 / 16, 1 / 16, 11 / 16, 3 / 16)],
    [
      'darkenLess',
      (icon) =>
        icon.shape(1 / 8, 1 / 2, 1 / 8, 1, 7 / 16, 1, 7 / 16, 3 / 4, 9 / 16, 3 / 4, 9 / 16, 1, 7 / 8, 1, 7 / 8, 1 / 2),
    ],
    ['darken', (icon) => icon.shape(1 / 2, 0, 0, 1 / 2, 1, 1 / 2)],
    ['darken', (icon) => icon.shape(7 / 16, 3 / 4, 9 / 16, 3 / 4, 9 / 16, 1, 7 / 16, 1)],
  ),
  actionButtonHelp: button([
    'darken',
    ({ s, size, x, y }) => {
      // Counts in 28ths of the square, to which the points fit as well: the outer arc starts at 6
      // and, with its radius of 8, ends at 22.
      const part = (count: number) => (size * count) / 28
      s.move(x(3 / 14), y(2 / 7))
        .arc(part(8), part(8), 180, 180)
        .arc(part(4), part(6), 0, 90)
      // The stroke bends down to 16, 17 in 28ths; the foot then goes down to 21 and back up to 17
      // on its left side.
      s.arc(part(2), part(3), 270, -90).line(x(4 / 7), y(3 / 4), x(3 / 7), y(3 / 4), x(3 / 7), y(17 / 28))
      // Back along the inner side to 10, 8, from where closing the line makes the blunt start of
      // the hook.
      s.arc(part(4), part(6), 180, 90).arc(part(2), part(3), 90, -90).arc(part(4), part(4), 0, -180).close()
      // The dot begins at 22 of 28 and is 6 high, so it ends on the lower edge of the square.
      s.ellipse(part(3), part(3), s.hc, y(11 / 14) + part(3))
    },
  ]),
  actionButtonInformation: button(
    ['darken', circle(1 / 2, 1 / 2)],
    ['lighten', circle(3 / 32, 1 / 8)],
    [
      'lighten',
      ({ shape }) => {
        const upper = [5 / 16, 5 / 16, 19 / 32, 5 / 16, 19 / 32, 13 / 16, 11 / 16, 13 / 16, 11 / 16, 7 / 8]
        shape(...upper, 5 / 16, 7 / 8, 5 / 16, 13 / 16, 13 / 32, 13 / 16, 13 / 32, 3 / 8, 5 / 16, 3 / 8)
      },
    ],
  ),
  actionButtonForwardNext: button(['darken', (icon) => icon.shape(1, 1 / 2, 0, 0, 0, 1)]),
  actionButtonBackPrevious: button(['darken', (icon) => icon.shape(0, 1 / 2, 1, 0, 1, 1)]),
  actionButtonEnd: button(
    ['darken', (icon) => icon.shape(3 / 4, 1 / 2, 0, 0, 0, 1)],
    ['darken', (icon) => icon.shape(7 / 8, 0, 1, 0, 1, 1, 7 / 8, 1)],
  ),
  actionButtonBeginning: button(
    ['darken', (icon) => icon.shape(1 / 4, 1 / 2, 1, 0, 1, 1)],
    ['darken', (icon) => icon.shape(1 / 8, 0, 0, 0, 0, 1, 1 / 8, 1)],
  ),
  actionButtonReturn: button([
    'darken',
    ({ s, size, x, y }) => {
      // The inner and outer arcs of a bend share their centre, so the band stays a quarter of the
      // square wide: 3/8 - 1/8.
      const [small, large] = [size / 8, (size * 3) / 8]
      s.move(x(1), y(1 / 4)).line(x(3 / 4), y(0), x(1 / 2), y(1 / 4), x(5 / 8), y(1 / 4), x(5 / 8), y(5 / 8))
      s.arc(small, small, 0, 90)
        .line(x(3 / 8), y(3 / 4))
        .arc(small, small, 90, 90)
      s.line(x(1 / 4), y(1 / 4), x(0), y(1 / 4), x(0), y(5 / 8)).arc(large, large, 180, -90)
      s.line(x(1 / 2), y(1))
        .arc(large, large, 90, -90)
        .line(x(7 / 8), y(1 / 4))
        .close()
    },
  ]),
  actionButtonDocument: button(
    ['darkenLess', (icon) => icon.shape(1 / 8, 0, 5 / 8, 0, 7 / 8, 1 / 4, 7 / 8, 1, 1 / 8, 1)],
    ['darken', (icon) => icon.shape(5 / 8, 0, 5 / 8, 1 / 4, 7 / 8, 1 / 4)],
  ),
  actionButtonSound: button(
    ['darken', (icon) => icon.shape(0, 5 / 16, 0, 11 / 16, 5 / 16, 11 / 16, 5 / 8, 1, 5 / 8, 0, 5 / 16, 5 / 16)],
    [
      'none',
      ({ s, x, y }) => {
        s.lines(x(3 / 4), y(5 / 16), x(1), y(1 / 8), x(3 / 4), y(1 / 2), x(1), y(1 / 2))
        s.lines(x(3 / 4), y(11 / 16), x(1), y(7 / 8))
      },
    ],
  ),
  actionButtonMovie: button([
    'darken',
    ({ shape }) => {
      // Pairs of across and down in 21600ths of the square, divided below: 17010 becomes 0.7875.
      const points = [
        0, 5280, 0, 9555, 1455, 9555, 1905, 9067, 2325, 9067, 2325, 15_592, 17_010, 15_592, 17_010, 13_342, 19_335,
        13_342, 20_595, 14_580, 21_600, 14_580, 21_600, 6630, 20_595, 6630, 19_725, 7492, 17_010, 7492, 17_010, 6630,
        16_155, 5730, 1905, 5730, 1455, 5280,
      ]
      shape(...points.map((part) => part / 21_600))
    },
  ]),
}
