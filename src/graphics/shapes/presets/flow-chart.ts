/*
 * Draws flow chart shapes as functions that put commands, a text box and connection sites into the
 * Sketch they are handed. Coordinates mostly lie on a small grid, a view that scales them to the
 * real box but writes into the same list of parts. The present point belongs to the view, though,
 * so a run with arcs has to stay on one view. Where nothing sets sites, the middles of the four
 * sides stay.
 */
import { FIGURES } from './figures'
import { direction, type Outline, type Sketch } from './sketch'

/** A polygon in a grid of a few squares; text as parts of the box. */
const simple =
  (size: number, points: readonly number[], text?: readonly [number, number, number, number]): Outline =>
  (s) => {
    s.grid(size).polygon(...points)
    // On a grid of 1 the numbers are fractions of the box: INNER in a box of 200 × 100 gives 50,
    // 25, 150, 75.
    if (text) s.grid(1).text(...text)
  }

/** A filled shape with lines on it. */
function withLines(s: Sketch, size: number, outline: (s: Sketch) => void, lines: readonly number[]) {
  // The fill comes first without a stroke and the unfilled outline last, so that the fill can't
  // cover the lines or the edge.
  outline(s.path('norm', false))
  s.path('none')
    .grid(size)
    .lines(...lines)
  outline(s.path('none'))
}

/** Three sheets behind each other, from the front. */
function sheets(s: Sketch) {
  const g = s.grid(21_600)
  g.move(0, 20_782).cubic(9298, 23_542, 9298, 18_022, 18_595, 18_022).line(18_595, 3675, 0, 3675).close()
  // Of the sheets behind, only the strip that shows is drawn, so the outlines don't run across the
  // sheet in front.
  g.move(1532, 3675).line(1532, 1815, 20_000, 1815, 20_000, 16_252)
  g.cubic(19_298, 16_252, 18_595, 16_352, 18_595, 16_352).line(18_595, 3675).close()
  g.move(2972, 1815).line(2972, 0, 21_600, 0, 21_600, 14_392)
  g.cubic(20_800, 14_392, 20_000, 14_467, 20_000, 14_467).line(20_000, 1815).close()
}

const crossed = (s: Sketch, lines: readonly number[]) => {
  s.path('norm', false).ellipse()
  s.path('none').lines(...lines)
  FIGURES.ellipse!(s.path('none'))
}

const INNER = [1 / 4, 1 / 4, 3 / 4, 3 / 4] as const

/**
 * The keys share one Map with the other tables' names; a name repeated in a later table would
 * replace the one here.
 */
export const FLOW_CHART: Readonly<Record<string, Outline>> = {
  flowChartProcess: (s) => s.rectangle(),
  // These values replace the handles from the file, so the corner stays at a sixth whatever the
  // file says.
  flowChartAlternateProcess: (s) => FIGURES.roundRect!(s.withAdjustments({ adj: 100_000 / 6 })),
  flowChartDecision: simple(2, [0, 1, 1, 0, 2, 1, 1, 2], INNER),
  flowChartInputOutput: (s) => {
    const { w, h, hc, vc } = s
    simple(5, [0, 5, 1, 0, 5, 0, 4, 5], [1 / 5, 0, 4 / 5, 1])(s)
    // The slanted sides are met halfway: the left one runs from w / 5 at the top to 0 at the
    // bottom, so its site is at w / 10.
    s.sites((w * 3) / 5, 0, hc, 0, w / 10, vc, (w * 2) / 5, h, hc, h, (w * 9) / 10, vc)
  },
  flowChartPredefinedProcess: (s) => {
    withLines(s, 8, (on) => on.rectangle(), [1, 0, 1, 8, 7, 0, 7, 8])
    s.grid(8).text(1, 0, 7, 8)
  },
  flowChartInternalStorage: (s) => {
    withLines(s, 8, (on) => on.rectangle(), [1, 0, 1, 8, 0, 1, 8, 1])
    s.grid(8).text(1, 1, 8, 8)
  },
  flowChartDocument: (s) => {
    const g = s.grid(21_600)
    // The curve's end and control points all lie at 17,322 or lower on the page, so the wave can't
    // rise into the text.
    g.move(0, 0).line(21_600, 0, 21_600, 17_322).cubic(10_800, 17_322, 10_800, 23_922, 0, 20_172).close()
    g.text(0, 0, 21_600, 17_322).sites(10_800, 0, 0, 10_800, 10_800, 20_172, 21_600, 10_800)
  },
  flowChartMultidocument: (s) => {
    sheets(s.path('norm', false))
    sheets(s.path('none'))
    const g = s.grid(21_600)
    g.text(0, 3675, 18_595, 20_782).sites(12_286, 0, 0, 10_800, 9298, 19_890, 21_600, 10_800)
  },
  flowChartTerminator: (s) => {
    const g = s.grid(21_600)
    g.move(3475, 0).line(18_125, 0).arc(3475, 10_800, 270, 180).line(3475, 21_600).arc(3475, 10_800, 90, 180).close()
    g.text(1018, 3163, 20_582, 18_437)
  },
  flowChartPreparation: simple(10, [0, 5, 2, 0, 8, 0, 10, 5, 8, 10, 2, 10], [1 / 5, 0, 4 / 5, 1]),
  flowChartManualInput: (s) => {
    simple(5, [0, 1, 5, 0, 5, 5, 0, 5], [0, 1 / 5, 1, 1])(s)
    s.sites(s.hc, s.h / 10, 0, s.vc, s.hc, s.h, s.w, s.vc)
  },
  flowChartManualOperation: (s) => {
    simple(5, [0, 0, 5, 0, 4, 5, 1, 5], [1 / 5, 0, 4 / 5, 1])(s)
    s.sites(s.hc, 0, s.w / 10, s.vc, s.hc, s.h, (s.w * 9) / 10, s.vc)
  },
  flowChartConnector: (s) => FIGURES.ellipse!(s),
  flowChartPunchedCard: simple(5, [0, 1, 1, 0, 5, 0, 5, 5, 0, 5], [0, 1 / 5, 1, 1]),
  flowChartPunchedTape: (s) => {
    const g = s.grid(20)
    // A negative swing turns the other way: the top edge first dips to 4, then rises to 0, and the
    // bottom edge swings between 16 and 20. Text from 4 to 16 therefore clears both waves.
    g.move(0, 2).arc(5, 2, 180, -180).arc(5, 2, 180, 180).line(20, 18).arc(5, 2, 0, -180).arc(5, 2, 0, 180).close()
    g.text(0, 4, 20, 16).sites(10, 2, 0, 10, 10, 18, 20, 10)
  },
  flowChartSummingJunction: (s) => {
    const { hc, vc } = s
    // At 45° an ellipse is √½ of each radius from the middle, so in a box of 100 × 100 the cross
    // runs from 14.64 to 85.36.
    const [x, y] = [hc * Math.SQRT1_2, vc * Math.SQRT1_2]
    const lines = [hc - x, vc - y, hc + x, vc + y, hc + x, vc - y, hc - x, vc + y]
    crossed(s, lines)
  },
  flowChartOr: (s) => crossed(s, [s.hc, 0, s.hc, s.h, 0, s.vc, s.w, s.vc]),
  flowChartCollate: (s) => {
    // The middle is passed twice, which makes two triangles that touch at their tips.
    simple(2, [0, 0, 2, 0, 1, 1, 2, 2, 0, 2, 1, 1], INNER)(s)
    s.sites(s.hc, 0, s.hc, s.h)
  },
  flowChartSort: (s) => {
    withLines(s, 2, (on) => on.grid(2).polygon(0, 1, 1, 0, 2, 1, 1, 2), [0, 1, 2, 1])
    s.grid(1).text(...INNER)
  },
  flowChartExtract: (s) => {
    simple(2, [0, 2, 1, 0, 2, 2], [1 / 4, 1 / 2, 3 / 4, 1])(s)
    s.sites(s.hc, 0, s.w / 4, s.vc, s.hc, s.h, (s.w * 3) / 4, s.vc)
  },
  flowChartMerge: (s) => {
    simple(2, [0, 0, 2, 0, 1, 2], [1 / 4, 0, 3 / 4, 1 / 2])(s)
    s.sites(s.hc, 0, s.w / 4, s.vc, s.hc, s.h, (s.w * 3) / 4, s.vc)
  },
  flowChartOfflineStorage: (s) => {
    // The line ends on the slanted sides: at 4/5 of the height the triangle is 1/5 wide, from 2/5
    // to 3/5.
    withLines(s, 5, (on) => on.grid(2).polygon(0, 0, 2, 0, 1, 2), [2, 4, 3, 4])
    s.grid(4).text(1, 0, 3, 2).sites(2, 0, 1, 2, 2, 4, 3, 2)
  },
  flowChartOnlineStorage: (s) => {
    const g = s.grid(6)
    // The swing of -180 bends the right side inwards to 5, which is where the text has to end.
    g.move(1, 0).line(6, 0).arc(1, 3, 270, -180).line(1, 6).arc(1, 3, 90, 180).close()
    g.text(1, 0, 5, 6).sites(3, 0, 0, 3, 3, 6, 5, 3)
  },
  flowChartMagneticTape: (s) => {
    const { w, h, hc, vc } = s
    // In a box of 100 × 100 the second arc turns 45° and ends near 85.36, 85.36, from where the
    // tail runs level to the right side.
    s.move(hc, h).arc(hc, vc, 90, 270).arc(hc, vc, 0, direction(w, h))
    s.line(w, vc + vc * Math.SQRT1_2, w, h)
      .close()
      .textInEllipse()
  },
  flowChartMagneticDisk: (s) => {
    const outline = (on: Sketch) => on.grid(6).move(0, 1).arc(3, 1, 180, 180).line(6, 5).arc(3, 1, 0, 180).close()
    outline(s.path('norm', false))
    // The front rim of the lid sags from 1 to 2, so the text starts at 2.
    s.path('none').grid(6).move(6, 1).arc(3, 1, 0, 180)
    outline(s.path('none'))
    s.grid(6).text(0, 2, 6, 5).sites(3, 2, 3, 0, 0, 3, 3, 6, 6, 3)
  },
  flowChartMagneticDrum: (s) => {
    const outline = (on: Sketch) =>
      on.grid(6).move(1, 0).line(5, 0).arc(1, 3, 270, 180).line(1, 6).arc(1, 3, 90, 180).close()
    outline(s.path('norm', false))
    // This arc bulges left to 4 and closes the end face; the text stops there.
    s.path('none').grid(6).move(5, 6).arc(1, 3, 90, 180)
    outline(s.path('none'))
    s.grid(6).text(1, 0, 4, 6).sites(3, 0, 0, 3, 3, 6, 4, 3, 6, 3)
  },
  flowChartDisplay: (s) => {
    const g = s.grid(6)
    g.move(0, 3).line(1, 0, 5, 0).arc(1, 3, 270, 180).line(1, 6).close().text(1, 0, 5, 6)
  },
  flowChartDelay: (s) => {
    const { w, h, hc, vc } = s
    s.move(0, 0).line(hc, 0).arc(hc, vc, 270, 180).line(0, h).close()
    const [x, y] = [hc * Math.SQRT1_2, vc * Math.SQRT1_2]
    s.text(0, vc - y, w - hc + x, vc + y)
  },
  flowChartOffpageConnector: simple(10, [0, 0, 10, 0, 10, 8, 5, 10, 0, 8], [0, 0, 1, 4 / 5]),
}
