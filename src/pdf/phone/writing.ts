import { writingPadding } from '../model'

/** Tells how wide text is at 100 pixels. Some fonts are wider than this one. */
const letters = document.createElement('canvas').getContext('2d')!
letters.font = '100px Helvetica, Arial, sans-serif'
const widest = 1.1
/** Lines stand further apart where letters have signs above and below them, from Hebrew to the scripts of Asia. */
const stepOf = (text: string) => (/[\u0590-\u1dff]/.test(text) ? 2.2 : 1.5)

/** How wide a line of letters of this size is, in points. */
export const widthOfWriting = (line: string, size: number): number => (letters.measureText(line).width * size) / 100

/** How high a text becomes on a page, in lines of this width and letters of this size; all in points. */
export function heightOfWriting(text: string, width: number, size: number): number {
  const room = ((width - 2 * writingPadding) * 100) / size / widest
  let lines = 0
  for (const paragraph of text.split('\n')) {
    let used = 0
    lines++
    for (const piece of paragraph.match(/\s+|\p{Ideographic}|[^\s\p{Ideographic}]+/gu) ?? []) {
      const wide = letters.measureText(piece).width
      if (used && used + wide > room && piece.trim()) {
        lines++
        used = 0
      }
      // Words that are wider than a line go on in the next one.
      lines += Math.floor(wide / room)
      used += wide % room
    }
  }
  return lines * stepOf(text) * size + 2 * writingPadding
}
