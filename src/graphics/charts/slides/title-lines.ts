import type { RenderAxis } from '../model/render-chart'
import { textWidth } from './text-width'

const MOST_LINES = 3

const isSpace = (letter: string | undefined): boolean => letter !== undefined && /\s/.test(letter)

/**
 * The lines in which the title of a chart stands, whatever its kind. They break between words, and within one that is
 * wider than a line. A title that needs more lines than charts give it ends in an ellipsis.
 */
export function chartTitleLines(title: string, room: number, widthOf: (letter: string) => number): string[] {
  const lines: string[] = []
  let rest = [...title.trim()]
  while (rest.length > 0 && lines.length < MOST_LINES) {
    let end = 0
    let space = 0
    for (let width = 0; end < rest.length && rest[end] !== '\n'; end++) {
      width += widthOf(rest[end]!)
      if (isSpace(rest[end])) space = end
      else if (width > room) break
    }
    const isWhole = end === rest.length || rest[end] === '\n'
    const stop = isWhole ? end : space || Math.max(1, end)
    lines.push(rest.slice(0, stop).join('').trim())
    rest = rest.slice(isSpace(rest[stop]) ? stop + 1 : stop)
  }
  if (rest.length > 0) {
    const last = [...lines.pop()!]
    const width = () => last.reduce((sum, letter) => sum + widthOf(letter), widthOf('…'))
    while (last.length > 0 && width() > room) last.pop()
    lines.push(`${last.join('').trimEnd()}…`)
  }
  return lines
}

/** Titles of axes are bold unless the file says otherwise. */
export const titleLetters = ({ titleStyle }: RenderAxis) => ({ bold: true, ...titleStyle })

/** The lines of a title beside a plot that doesn't run along it, in a chart of that width. */
export function sideTitleLines(axis: RenderAxis, size: number, width: number): string[] {
  const { title = '', titleRuns } = axis
  const letters = [...title.trim()]
  return titleRuns === 'stacked'
    ? letters.slice(0, Math.floor(54 / size))
    : chartTitleLines(title, 0.2 * width, (letter) => textWidth(letter, size, titleLetters(axis)))
}
