import { pointAt, scaleOf, type Matrix } from './geometry'
import type { PlacedGlyph } from './text-layout'

/** Characters that were drawn one after the other, on the page. */
export interface TextRun {
  readonly text: string
  readonly x: number
  /** Of the baseline. */
  readonly y: number
  readonly size: number
  readonly end: number
}

export interface ReadLine {
  readonly text: string
  readonly x: number
  readonly y: number
  readonly end: number
  readonly size: number
  /** Its parts stand far from one another, as in a table. */
  readonly hasColumns: boolean
  /** From the left, and whether a blank stands before each. */
  readonly runs: readonly { readonly run: TextRun; readonly isApart: boolean }[]
}

/** A blank stands where the room between two characters is larger than this part of their size. */
const blankRoom = 1 / 3

/** Text across the page is a watermark, whatever it's called. */
const isSlanted = ([a, b]: Matrix) => Math.min(Math.abs(a), Math.abs(b)) > 0.1 * Math.max(Math.abs(a), Math.abs(b))

/** What a line of glyphs says and where it stands; columns of text read from top to bottom. */
export function textRun(glyphs: readonly PlacedGlyph[], matrix: Matrix, fontSize: number): TextRun | undefined {
  if (isSlanted(matrix)) return undefined
  const size = fontSize * scaleOf(matrix)
  let text = ''
  let last: { x: number; y: number; end: number } | undefined
  for (const glyph of glyphs) {
    const { x, y } = pointAt(matrix, glyph.x, glyph.y)
    const isApart = last && Math.abs(y - last.y) < size / 2 && x - last.end > size * blankRoom
    if (isApart && !/\s$/.test(text) && !/^\s/.test(glyph.text)) text += ' '
    text += glyph.text
    last = { x, y, end: pointAt(matrix, glyph.x + glyph.advance, glyph.y).x }
  }
  if (!text.trim() || !glyphs[0]) return undefined
  const start = pointAt(matrix, glyphs[0].x, glyphs[0].y)
  return { text, x: start.x, y: start.y, size, end: Math.max(last!.end, start.x) }
}

/** The runs in the order in which people read them: lines from the top, each from the left. */
export function readLines(runs: readonly TextRun[]): ReadLine[] {
  const lines: TextRun[][] = []
  for (const run of runs.toSorted((a, b) => a.y - b.y)) {
    const line = lines.at(-1)
    const isSame = line && run.y - line[0]!.y < Math.min(run.size, line[0]!.size) * 0.4
    if (isSame) line.push(run)
    else lines.push([run])
  }
  return lines.map((line) => {
    const ordered = line.toSorted((a, b) => a.x - b.x)
    let text = ''
    let end = -Infinity
    let hasColumns = false
    const placed = ordered.map((run) => {
      if (text && run.x - end > run.size * 1.5) hasColumns = true
      const isApart = !!text && run.x - end > run.size * blankRoom && !/\s$/.test(text) && !/^\s/.test(run.text)
      text += (isApart ? ' ' : '') + run.text
      end = Math.max(end, run.end)
      return { run, isApart }
    })
    const { x, y } = ordered[0]!
    return {
      text: text.trim(),
      x,
      y,
      end,
      size: Math.max(...ordered.map(({ size }) => size)),
      hasColumns,
      runs: placed,
    }
  })
}

export interface Heading {
  readonly title: string
  readonly level: number
  readonly pageId?: string
}

const compact = (text: string) => text.replaceAll(/\s+/g, '')
const escaped = (text: string) => text.replaceAll(/[\\`*_<>[\]|]|^(?=#{1,6}\s|[-+]\s|\d+[.)]\s)/g, '\\$&')
const isJoinedWithoutBlank = (text: string) => /[\u{2e80}-\u{9fff}\u{3000}-\u{303f}\u{ff00}-\u{ffef}]$/u.test(text)

/** Pages as Markdown: titles of the outline are headings, full lines go on in the next one. */
export function markdownOf(
  pages: readonly { readonly id: string; readonly lines: readonly ReadLine[] }[],
  headings: readonly Heading[],
): string {
  const waiting = new Set(headings)
  const headingText = ({ level, title }: Heading) => `${'#'.repeat(Math.min(6, level))} ${escaped(title.trim())}`
  return pages
    .map(({ id, lines }) => {
      const right = Math.max(...lines.map(({ end }) => end))
      const blocks: string[] = []
      const own = headings.filter(({ pageId }) => pageId === id)
      const isNamed = (heading: Heading) => lines.some(({ text }) => compact(text) === compact(heading.title))
      for (const heading of own) {
        if (isNamed(heading) || !heading.title.trim()) continue
        waiting.delete(heading)
        blocks.push(headingText(heading))
      }
      let previous: ReadLine | undefined
      for (const line of lines) {
        const heading = [...waiting].find(
          ({ title, pageId }) => (pageId ?? id) === id && compact(title) === compact(line.text),
        )
        if (heading) {
          waiting.delete(heading)
          blocks.push(headingText(heading))
          previous = undefined
          continue
        }
        const isTable = line.hasColumns || previous?.hasColumns
        const isNext =
          previous && !isTable && line.y - previous.y < 2 * line.size && Math.abs(line.size - previous.size) < 0.5
        if (isNext && previous!.end > right - 2.5 * line.size) {
          const before = blocks.pop()!
          blocks.push(before + (isJoinedWithoutBlank(before) ? '' : ' ') + escaped(line.text))
        } else blocks.push(escaped(line.text))
        previous = line
      }
      return blocks.join('\n\n')
    })
    .join('\n\n---\n\n')
    .concat('\n')
}
