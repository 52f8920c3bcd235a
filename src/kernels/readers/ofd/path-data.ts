import type { Box } from './geometry'
import { short } from './geometry'

export interface PathData {
  /** As SVG writes it. */
  readonly data: string
  /** Around all its points, those beside the curves too. */
  readonly box: Box | undefined
}

/** How many numbers follow each letter, and what SVG calls it. */
const commands: Readonly<Record<string, readonly [count: number, letter: string]>> = {
  S: [2, 'M'],
  M: [2, 'M'],
  L: [2, 'L'],
  Q: [4, 'Q'],
  B: [6, 'C'],
  A: [7, 'A'],
  C: [0, 'Z'],
}

/** Path data as documents write it, up to the first thing that makes no sense. */
export function readPathData(text: string): PathData {
  const tokens = text.match(/[A-Za-z]|[-+]?(?:\d+\.?\d*|\.\d+)(?:[eE][-+]?\d+)?/g) ?? []
  const data: string[] = []
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
  const reach = (x: number, y: number, margin = 0) => {
    left = Math.min(left, x - margin)
    right = Math.max(right, x + margin)
    top = Math.min(top, y - margin)
    bottom = Math.max(bottom, y + margin)
  }
  for (let at = 0; at < tokens.length;) {
    const command = commands[tokens[at]!]
    if (!command) break
    const [count, letter] = command
    const values = tokens.slice(at + 1, at + 1 + count).map(Number)
    if (values.length < count || values.some(Number.isNaN)) break
    at += count + 1
    if (letter !== 'M' && !data.length) data.push('M0 0')
    if (letter === 'A') {
      const [rx, ry, , , , x, y] = values as [number, number, number, number, number, number, number]
      values[3] = values[3] ? 1 : 0
      values[4] = values[4] ? 1 : 0
      reach(x, y, 2 * Math.max(rx, ry))
    } else for (let index = 0; index < count; index += 2) reach(values[index]!, values[index + 1]!)
    data.push(letter + values.map(short).join(' '))
  }
  const box = left <= right ? { x: left, y: top, width: right - left, height: bottom - top } : undefined
  return { data: data.join(''), box }
}
