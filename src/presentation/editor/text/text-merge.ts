/*
 * Several people may write in one text. Each change is known by the stretch that it replaces, and is moved along with what
 * the others have changed meanwhile, so that no letter is lost.
 */

export interface TextChange {
  readonly start: number
  readonly end: number
  /** What stands in its place now. */
  readonly text: string
}

const isSecondHalf = (text: string, at: number) => /[\uDC00-\uDFFF]/.test(text.charAt(at))

/** The one stretch in which two texts differ. */
export function changeBetween(before: string, after: string): TextChange | undefined {
  if (before === after) return undefined
  const most = Math.min(before.length, after.length)
  let start = 0
  while (start < most && before[start] === after[start]) start++
  let end = 0
  while (end < most - start && before.at(-1 - end) === after.at(-1 - end)) end++
  if (start > 0 && (isSecondHalf(before, start) || isSecondHalf(after, start))) start--
  if (end > 0 && (isSecondHalf(before, before.length - end) || isSecondHalf(after, after.length - end))) end--
  return { start, end: before.length - end, text: after.slice(start, after.length - end) }
}

/** Where a place is after a change. Within what was replaced it goes behind the new text. */
export function placeAfter(place: number, change: TextChange | undefined): number {
  if (!change || place <= change.start) return place
  const { start, end, text } = change
  return place >= end ? place + text.length - (end - start) : start + text.length
}

/** A change as it is to be made after another one of the same text. It never takes away what the other one has put in. */
export function changeAfter(mine: TextChange, theirs: TextChange | undefined): TextChange {
  if (!theirs) return mine
  const place = placeAfter(mine.start, theirs)
  if (mine.start === mine.end) return { ...mine, start: place, end: place }
  const { start, end, text } = theirs
  const behind = start + text.length
  const isAround = mine.start < start && mine.end > start && mine.end >= end
  const from = mine.start < start ? mine.start : Math.max(behind, place)
  const to = isAround || mine.end <= start || mine.end >= end ? placeAfter(mine.end, theirs) : start
  return { start: from, end: Math.max(from, to), text: isAround ? mine.text + text : mine.text }
}

export const withChange = (text: string, { start, end, text: put }: TextChange): string =>
  text.slice(0, start) + put + text.slice(end)

/** The text with what two people have made of `base`. */
export function mergeTexts(base: string, mine: string, theirs: string): string {
  const change = changeBetween(base, mine)
  return change ? withChange(theirs, changeAfter(change, changeBetween(base, theirs))) : theirs
}
