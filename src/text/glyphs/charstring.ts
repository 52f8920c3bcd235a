/*
 * Interprets a glyph's charstring and gives its outline as SVG path data. Numbers are collected on
 * a stack until an operator comes, which reads them from the bottom up and leaves the stack empty.
 * Subroutines run on the same stack, position and hint count as their caller, so they can supply
 * numbers for an operator that follows the call. A single flag ends all nested runs at once.
 */
import type { FontData } from './font-data'
import { OutlinePath } from './outline-path'

/** Subroutines that all glyphs may call, and those of the glyph's own font. */
export interface Charstrings {
  readonly shared: readonly FontData[]
  readonly own: readonly FontData[]
}

/**
 * Ten calls may nest; a deeper one is skipped and its caller goes on. The steps are counted over
 * all runs together, and what was drawn before they ran out is kept.
 */
const deepestCall = 10
const mostSteps = 200_000

/** Runs the small program by which a font of the compact format draws a glyph. */
export function charstringPath(program: FontData, { shared, own }: Charstrings): string {
  const path = new OutlinePath()
  let stack: number[] = []
  let [x, y] = [0, 0]
  // Must count every hint of the program, because the length of the masks depends on it.
  let hints = 0
  let isOpen = false
  let hasWidth = false
  let steps = 0
  let isDone = false

  /** The first operator may have the glyph's width before its own numbers. */
  const dropWidth = (expected: number) => {
    // With 50 10 20 before a move that takes two numbers, 50 is dropped and the move is by 10 20.
    // Later operators keep their numbers however many there are.
    if (!hasWidth && stack.length > expected) stack.shift()
    hasWidth = true
  }
  const close = () => {
    if (isOpen) path.close()
    isOpen = false
  }
  const moveBy = (dx = 0, dy = 0) => {
    // Has to come before the move, or it would close the new contour. The path then stands at the
    // old contour's start while x and y stay at its last point, which does no harm because the
    // path is given absolute places.
    close()
    path.moveTo((x += dx), (y += dy))
    isOpen = true
  }
  const lineBy = (dx = 0, dy = 0) => {
    path.lineTo((x += dx), (y += dy))
  }
  const curveBy = (a = 0, b = 0, c = 0, d = 0, e = 0, f = 0) => {
    const [x1, y1] = [x + a, y + b]
    const [x2, y2] = [x1 + c, y1 + d]
    ;[x, y] = [x2 + e, y2 + f]
    path.curveTo(x1, y1, x2, y2, x, y)
  }
  const countHints = () => {
    // Hints come in pairs, so an odd number of values means that a width is in front: of five, one
    // is dropped and two hints remain.
    dropWidth(stack.length & ~1)
    hints += stack.length >> 1
    stack = []
  }
  const linesByTurns = (startsAcross: boolean) =>
    stack.forEach((value, index) => ((index % 2 === 0) === startsAcross ? lineBy(value, 0) : lineBy(0, value)))
  const curvesByTurns = (startsAcross: boolean) => {
    let isAcross = startsAcross
    for (let at = 0; at + 4 <= stack.length; at += 4, isAcross = !isAcross) {
      const [first, c, d, last] = stack.slice(at, at + 4) as [number, number, number, number]
      // A fifth number left over at the last curve replaces the 0 that would keep its end exactly
      // along one axis.
      const rest = stack.length - at === 5 ? stack[at + 4] : 0
      if (isAcross) curveBy(first, 0, c, d, rest, last)
      else curveBy(0, first, c, d, last, rest)
    }
  }

  // Keys are operator bytes; an operator of two bytes, which begins with 12, has 1200 plus its
  // second byte. An unknown one draws nothing, but its numbers are still cleared.
  const drawing: Readonly<Record<number, () => void>> = {
    4: () => (dropWidth(1), moveBy(0, stack[0])),
    5() {
      for (let at = 0; at + 2 <= stack.length; at += 2) lineBy(stack[at], stack[at + 1])
    },
    6: () => linesByTurns(true),
    7: () => linesByTurns(false),
    8() {
      for (let at = 0; at + 6 <= stack.length; at += 6) curveBy(...stack.slice(at, at + 6))
    },
    21: () => (dropWidth(2), moveBy(stack[0], stack[1])),
    22: () => (dropWidth(1), moveBy(stack[0], 0)),
    24() {
      let at = 0
      // Asking for eight numbers keeps two back for the closing line: 14 numbers make two curves
      // and one line.
      for (; at + 8 <= stack.length; at += 6) curveBy(...stack.slice(at, at + 6))
      lineBy(stack[at], stack[at + 1])
    },
    25() {
      let at = 0
      for (; at + 8 <= stack.length; at += 2) lineBy(stack[at], stack[at + 1])
      curveBy(...stack.slice(at, at + 6))
    },
    26() {
      // An odd count means one extra number in front, which bends the start of the first curve
      // only; the loop sets it to 0 afterwards.
      let dx = stack.length % 2 ? stack.shift() : 0
      for (let at = 0; at + 4 <= stack.length; at += 4, dx = 0) {
        curveBy(dx, stack[at], stack[at + 1], stack[at + 2], 0, stack[at + 3])
      }
    },
    27() {
      let dy = stack.length % 2 ? stack.shift() : 0
      for (let at = 0; at + 4 <= stack.length; at += 4, dy = 0) {
        curveBy(stack[at], dy, stack[at + 1], stack[at + 2], stack[at + 3], 0)
      }
    },
    30: () => curvesByTurns(false),
    31: () => curvesByTurns(true),
    1234() {
      const [a, b, c, d, e, f, g] = stack
      curveBy(a, 0, b, c, d, 0)
      curveBy(e, 0, f, -c!, g, 0)
    },
    1235() {
      curveBy(...stack.slice(0, 6))
      curveBy(...stack.slice(6, 12))
    },
    1236() {
      const [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0, g = 0, h = 0, i = 0] = stack
      curveBy(a, b, c, d, e, 0)
      // The last step undoes the earlier vertical ones, so the pair of curves ends at the height
      // where it began.
      curveBy(f, 0, g, h, i, -(b + d + h))
    },
    1237() {
      const [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0, g = 0, h = 0, i = 0, j = 0, last = 0] = stack
      const [dx, dy] = [a + c + e + g + i, b + d + f + h + j]
      curveBy(a, b, c, d, e, f)
      // The last number belongs to the axis on which the curves went further; on the other they
      // return to their start. With sums of 50 across and 3 up, it is a step across, and -3 goes
      // up.
      if (Math.abs(dx) > Math.abs(dy)) curveBy(g, h, i, j, last, -dy)
      else curveBy(g, h, i, j, -dx, last)
    },
  }

  const run = (data: FontData, depth: number): void => {
    for (let at = 0; at < data.length && !isDone;) {
      if (++steps > mostSteps) return void (isDone = true)
      const first = data.byte(at++)
      if (first >= 32 && first <= 246) stack.push(first - 139)
      else if (first >= 247 && first <= 250) stack.push((first - 247) * 256 + data.byte(at++) + 108)
      else if (first >= 251 && first <= 254) stack.push(-(first - 251) * 256 - data.byte(at++) - 108)
      else if (first === 255) {
        // Fixed point with 16 bits of fraction, made signed by "| 0": 0x00018000 gives 1.5.
        stack.push((data.uint32(at) | 0) / 65_536)
        at += 4
      } else if (first === 28) {
        stack.push(data.int16(at))
        at += 2
      } else if (first === 10 || first === 29) {
        const routines = first === 10 ? own : shared
        // Calls store the index less this bias, so that small numbers reach more routines: in a
        // list of fewer than 1240, -107 calls the first.
        const bias = routines.length < 1240 ? 107 : routines.length < 33_900 ? 1131 : 32_768
        const routine = routines[(stack.pop() ?? 0) + bias]
        if (routine && depth < deepestCall) run(routine, depth + 1)
      } else if (first === 11) return
      else if (first === 14) isDone = true
      else if (first === 1 || first === 3 || first === 18 || first === 23) countHints()
      else if (first === 19 || first === 20) {
        // Values still on the stack here are hints too and must be counted before the mask is
        // skipped. It has one bit for each hint in whole bytes, so nine hints take two; unskipped,
        // those bytes would run as operators.
        countHints()
        at += (hints + 7) >> 3
      } else {
        drawing[first === 12 ? 1200 + data.byte(at++) : first]?.()
        stack = []
      }
    }
  }
  run(program, 0)
  close()
  return path.data
}
