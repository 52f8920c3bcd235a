const letters = document.createElement('canvas').getContext('2d')!
/** In points. Some fonts are wider than this one. */
letters.font = '12px Helvetica, Arial, sans-serif'
const widest = 1.1
const padding = 2
/** Lines stand further apart where letters have signs above and below them, from Hebrew to the scripts of Asia. */
const stepOf = (text: string) => (/[\u0590-\u1dff]/.test(text) ? 26 : 18)

/** How much of a page text takes that is written onto it, in lines of this width; both in points. */
export function heightOfWriting(text: string, width: number): number {
  const room = (width - 2 * padding) / widest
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
  return lines * stepOf(text) + 2 * padding
}
