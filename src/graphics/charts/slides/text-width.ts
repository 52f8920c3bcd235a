import { widthEstimate } from '@/text/fonts'
import type { RenderTextStyle } from '../model/render-chart'

/** What of a text's look decides how wide it is. */
type Letters = Pick<RenderTextStyle, 'fontFamily' | 'bold'>

/** How wide a text of a chart is drawn, in the unit of its size. All that makes room for texts goes by it. */
export const textWidth = (text: string, size: number, { fontFamily, bold }: Letters = {}): number =>
  widthEstimate(text, fontFamily) * size * (bold ? 1.1 : 1)

/** A digit is as wide as a usual letter. */
const USUAL = '0'

/** How many usual letters take the room of a text. */
const letterCount = (text: string): number => textWidth(text, 1) / textWidth(USUAL, 1)

/** As many usual letters as stand in a room. */
export const lettersIn = (room: number, size: number, look?: Letters): number => room / textWidth(USUAL, size, look)

export const widestOf = (texts: readonly string[], size: number, look?: Letters): number =>
  texts.reduce((most, text) => Math.max(most, textWidth(text, size, look)), 0)

/** The beginning of a text that is longer than so many usual letters. */
export function truncateChartText(text: string, most: number, end = '...'): string {
  // Sizes are rounded.
  if (letterCount(text) <= most + 0.2) return text
  const kept: string[] = []
  let count = 0
  for (const letter of text) {
    count += letterCount(letter)
    if (kept.length > 0 && count > most - end.length) break
    kept.push(letter)
  }
  return `${kept.join('').trimEnd()}${end}`
}
