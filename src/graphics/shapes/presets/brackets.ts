/*
 * Draws single and paired brackets and braces as outlines keyed by name. The pen runs twice: first
 * a closed path for the fill, without a border, then an unfilled path for the line, which leaves
 * open whatever side has no bracket. The right-hand shapes run the left-hand outline on a mirrored
 * sketch and then set sites of their own.
 */
import type { Outline, Sketch } from './sketch'

/**
 * One minus the cosine of 45 degrees, about 0.29: the middle of a rounded corner lies that part of
 * its radius in from both sides, so a radius of 100 moves text in by about 29.
 */
const ROUND = 1 - Math.SQRT1_2

/** Filled inside, but only the bracket itself has an outline. */
function bracket(s: Sketch, draw: () => void) {
  s.path('norm', false)
  draw()
  s.close().path('none')
  draw()
}

const left: Outline = (s) => {
  const { w, h, ss, vc } = s
  const y = ss * s.share('adj', 8333, (50_000 * h) / ss)
  bracket(s, () => s.move(w, h).arc(w, y, 90, 90).line(0, y).arc(w, y, 180, 90))
  s.text(w * ROUND, y * ROUND, w, h - y * ROUND).sites(w, 0, 0, vc, w, h)
}

const leftBrace: Outline = (s) => {
  const { w, h, ss, hc } = s
  const tip = s.share('adj2', 50_000)
  // Two curves of height y must fit on the shorter side of the tip. With h = 200 and a tip at 0.25
  // the limit makes y at most 25, half of the 50 above the tip.
  const y = ss * s.share('adj1', 8333, (Math.min(tip, 1 - tip) * 50_000 * h) / ss)
  const middle = h * tip
  bracket(s, () => {
    s.move(w, h)
      .arc(hc, y, 90, 90)
      .line(hc, middle + y)
      .arc(hc, y, 0, -90)
      .arc(hc, y, 90, -90)
    s.line(hc, y).arc(hc, y, 180, 90)
  })
  s.text(w - hc * Math.SQRT1_2, y * ROUND, w, h - y * ROUND).sites(w, 0, 0, middle, w, h)
}

export const BRACKETS: Readonly<Record<string, Outline>> = {
  leftBracket: left,
  rightBracket: (s) => {
    left(s.mirrored())
    s.sites(0, 0, 0, s.h, s.w, s.vc)
  },
  leftBrace,
  rightBrace: (s) => {
    leftBrace(s.mirrored())
    s.sites(0, 0, s.w, s.h * s.share('adj2', 50_000), 0, s.h)
  },
  bracketPair: (s) => {
    const { w, h, ss } = s
    const x = ss * s.share('adj', 16_667, 50_000)
    s.path('norm', false)
      .move(0, x)
      .arc(x, x, 180, 90)
      .line(w - x, 0)
      .arc(x, x, 270, 90)
      .line(w, h - x)
    s.arc(x, x, 0, 90).line(x, h).arc(x, x, 90, 90).close()
    s.path('none').move(x, h).arc(x, x, 90, 90).line(0, x).arc(x, x, 180, 90)
    s.move(w - x, 0)
      .arc(x, x, 270, 90)
      .line(w, h - x)
      .arc(x, x, 0, 90)
    const inset = x * ROUND
    s.text(inset, inset, w - inset, h - inset)
  },
  bracePair: (s) => {
    const { w, h, ss, vc } = s
    const x = ss * s.share('adj', 8333, 25_000)
    const leftSide = () => {
      s.arc(x, x, 90, 90)
        .line(x, vc + x)
        .arc(x, x, 0, -90)
        .arc(x, x, 90, -90)
        .line(x, x)
        .arc(x, x, 180, 90)
    }
    const rightSide = () => {
      s.arc(x, x, 270, 90)
        .line(w - x, vc - x)
        .arc(x, x, 180, -90)
        .arc(x, x, 270, -90)
        .line(w - x, h - x)
        .arc(x, x, 0, 90)
    }
    s.path('norm', false).move(2 * x, h)
    leftSide()
    s.line(w - 2 * x, 0)
    rightSide()
    s.close()
      .path('none')
      .move(2 * x, h)
    leftSide()
    // A move here, where the fill had a line, keeps the gap between the braces without a stroke.
    s.move(w - 2 * x, 0)
    rightSide()
    const inset = x * (1 + ROUND)
    s.text(inset, inset, w - inset, h - x * ROUND)
  },
}
