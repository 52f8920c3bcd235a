import { shortestEditScript } from './edit-script'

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

/** Texts that differ more count as written anew: finding what they share would take too long. */
const MOST_EDITS = 400
/** So few letters between two changes are the same by chance. */
const BY_CHANCE = 3

const isSecondHalf = (text: string, at: number) => /[\uDC00-\uDFFF]/.test(text.charAt(at))

/** The one stretch in which two texts differ. */
function stretchBetween(before: string, after: string): TextChange | undefined {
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

/** What makes one text of another, from its beginning to its end. All places are those of the text before. */
export function changesBetween(before: string, after: string): readonly TextChange[] {
  const stretch = stretchBetween(before, after)
  if (!stretch) return []
  const removed = before.slice(stretch.start, stretch.end)
  if (!removed || !stretch.text) return [stretch]
  const changes: TextChange[] = []
  let place = stretch.start
  for (const { kind, text } of shortestEditScript([...removed], [...stretch.text], MOST_EDITS)) {
    const end = kind === 'insert' ? place : place + text.length
    if (kind !== 'equal') {
      const put = kind === 'insert' ? text : ''
      const last = changes.at(-1)
      const isReplacing = last && (last.end > last.start || kind === 'delete')
      if (last && place - last.end < (isReplacing ? BY_CHANCE : 1)) {
        changes.splice(-1, 1, { start: last.start, end, text: last.text + before.slice(last.end, place) + put })
      } else changes.push({ start: place, end, text: put })
    }
    place = end
  }
  // Letters that were taken in by chance may stand at its ends again.
  return changes.flatMap((change) => {
    const exact = stretchBetween(before.slice(change.start, change.end), change.text)
    return exact ? { start: change.start + exact.start, end: change.start + exact.end, text: exact.text } : []
  })
}

/**
 * The same with whole words, where words that are put in or taken out share letters with those beside them. `isGap` tells
 * what parts words.
 */
export function wordChangesBetween(
  before: string,
  after: string,
  isGap: (sign: string) => boolean = (sign) => /\s/.test(sign),
): readonly TextChange[] {
  let place = 0
  return changesBetween(before, after).map((change) => {
    const { start, end, text } = change
    const moved = text || before.slice(start, end)
    const earliest = place
    place = end
    if (start < end && text) return change
    const isBeginning = (at: number) => at === 0 || isGap(before[at - 1]!)
    for (let left = 0; left <= moved.length && start - left >= earliest; left++) {
      if (left > 0 && before[start - left] !== moved.at(-left)) break
      if (!isBeginning(start - left)) continue
      const put = text && moved.slice(moved.length - left) + moved.slice(0, moved.length - left)
      return { start: start - left, end: end - left, text: put }
    }
    return change
  })
}

/** Whether two changes of a word leave fewer of its letters between them than they change. */
function isOneWord(before: string, one: TextChange, other: TextChange): boolean {
  const kept = before.slice(one.end, other.start)
  const sizeOf = ({ start, end, text }: TextChange) => Math.max(end - start, text.length)
  return kept.length <= sizeOf(one) + sizeOf(other) && /^\p{Alphabetic}+$/u.test(kept) && !/\p{Ideographic}/u.test(kept)
}

/** The letters behind a change that end its word. */
const restOfWord = (before: string, end: number) => /^\p{Alphabetic}*(?!\p{N})/u.exec(before.slice(end))?.[0] ?? ''

/** How many letters behind a change were typed as well, though they say what stood there. */
function repeatedLetters(before: string, { start, end, text }: TextChange): number {
  const replaced = before.slice(start, end)
  const isOneOfWord = [before.slice(0, start), replaced, text].map((part) => /[\p{L}\p{N}]$/u.test(part))
  // A number may change in front of its ending: 4th, 5th.
  const isNumber = /^\p{N}*$/u.test(replaced + text)
  if (isNumber || isOneOfWord.join() !== 'false,true,true' || /\p{Ideographic}/u.test(replaced + text)) return 0
  const { length } = restOfWord(before, end)
  return length < Math.max(replaced.length, text.length) ? length : 0
}

/**
 * The same for words that were typed over others: one that shares letters with the one before replaces all of it. `caret`
 * is the place in `after` behind the letter that was typed last, if that is known.
 */
export function typedChanges(before: string, after: string, caret?: number): readonly TextChange[] {
  const joined: TextChange[] = []
  for (const change of changesBetween(before, after)) {
    const { start, end, text } = change
    const last = joined.at(-1)
    const isReplacing = last && (last.end > last.start || end > start)
    const isByChance = isReplacing && (start - last.end < BY_CHANCE || isOneWord(before, last, change))
    if (isByChance) {
      joined.splice(-1, 1, { start: last.start, end, text: last.text + before.slice(last.end, start) + text })
    } else joined.push(change)
  }
  let added = 0
  return joined.map((change, index) => {
    const { start, end, text } = change
    added += text.length - (end - start)
    const more = caret === undefined ? repeatedLetters(before, change) : caret - end - added
    const typed = before.slice(end, end + more)
    const isElsewhere = typed.includes('\n') || end + more >= (joined[index + 1]?.start ?? Infinity)
    if (end === start || more <= 0 || isElsewhere) return change
    return { start, end: end + more, text: text + typed }
  })
}

/** Where the letter stands whose look new ones take: the first that they replace, or else the one before them. */
export const likePlace = ({ start, end }: TextChange): number => (end > start ? start : Math.max(0, start - 1))

const placeAfterOne = (place: number, { start, end, text }: TextChange) => {
  if (place <= start) return place
  return place >= end ? place + text.length - (end - start) : start + text.length
}

/** Where a place is after changes. Within what was replaced it goes behind the new text. */
export const placeAfter = (place: number, changes: readonly TextChange[]): number =>
  changes.reduceRight(placeAfterOne, place)

/**
 * The caret stays at its letters. Of one's own words (`isOwn`), those that come back just there go before it, and those
 * that went were the ones before it.
 */
export function caretAfter(place: number, before: string, after: string, isOwn: boolean): number {
  const added = after.length - before.length
  const start = Math.max(0, Math.min(place, place + added))
  const isHere = isOwn && after.startsWith(before.slice(0, start)) && after.endsWith(before.slice(place))
  return isHere ? place + added : placeAfter(place, changesBetween(before, after))
}

function changeAfterOne(mine: TextChange, theirs: TextChange): TextChange {
  const place = placeAfterOne(mine.start, theirs)
  if (mine.start === mine.end) return { ...mine, start: place, end: place }
  const { start, end, text } = theirs
  const behind = start + text.length
  const isAround = mine.start < start && mine.end > start && mine.end >= end
  const from = mine.start < start ? mine.start : Math.max(behind, place)
  const to = isAround || mine.end <= start || mine.end >= end ? placeAfterOne(mine.end, theirs) : start
  return { start: from, end: Math.max(from, to), text: isAround ? mine.text + text : mine.text }
}

/** A change as it is to be made after others of the same text. It never takes away what they have put in. */
export const changeAfter = (mine: TextChange, theirs: readonly TextChange[]): TextChange =>
  theirs.reduceRight(changeAfterOne, mine)

export const withChange = (text: string, { start, end, text: put }: TextChange): string =>
  text.slice(0, start) + put + text.slice(end)

/** Whether something else stands in the place of a text. What little is left of it is the same by chance. */
function isReplaced(before: string, after: string): boolean {
  const [change, ...more] = changesBetween(before, after)
  if (!change || !after || more.length > 0 || before.length <= 2 * BY_CHANCE) return false
  return before.length - (change.end - change.start) < BY_CHANCE
}

/** Whether two people have each put another text in the place of `base`. */
export const isWrittenAnew = (base: string, mine: string, theirs: string): boolean =>
  isReplaced(base, mine) && isReplaced(base, theirs)

const isWordAt = (text: string, at: number) => /[\p{L}\p{N}]/u.test(text.charAt(at))

/**
 * An insertion where somebody else has put in something, if it comes behind that; nothing where it is elsewhere. A new line
 * comes behind what is written at the end of the one before. Who only begins to write there (`begins`) leaves the other's
 * words whole, and apart.
 */
function behindOther(
  base: string,
  mine: TextChange,
  others: readonly TextChange[],
  begins: boolean,
): TextChange | undefined {
  const { start, end, text } = mine
  const other = others.find((one) => one.start === start && one.end === start)
  if (start < end || !other) return undefined
  const place = placeAfter(start, others) + other.text.length
  const [isLine, isBelow] = [text, other.text].map((one) => one.startsWith('\n'))
  if (isLine !== isBelow) return isLine ? { start: place, end: place, text } : undefined
  const isAtEnd = start === base.length || base[start] === '\n'
  const isInWord = isWordAt(base, start - 1) && isWordAt(other.text, 0)
  if (!begins || (!isAtEnd && !isInWord)) return undefined
  const isApart = !isWordAt(other.text, other.text.length - 1) || !isWordAt(text, 0)
  const gap = /\n/.test(other.text + text) ? '\n' : ' '
  return { start: place, end: place, text: isApart ? text : gap + text }
}

/**
 * The text with what two people have made of `base`. What both have written at one place begins with mine, unless I only
 * begin there (`begins`) and the other may be in the middle of a word.
 */
export function mergeTexts(base: string, mine: string, theirs: string, { begins = false } = {}): string {
  if (base === theirs) return mine
  // Two lists that were begun in the same empty place: the last line of one isn't the first of the other.
  if (!base && mine && /.\n./s.test(mine + theirs)) return `${mine.replace(/\n$/, '')}\n${theirs}`
  if (isWrittenAnew(base, mine, theirs)) {
    return mine === theirs ? mine : mine + (/\n/.test(base + mine + theirs) ? '\n' : ' ') + theirs
  }
  const others = changesBetween(base, theirs)
  const placed = (change: TextChange) => behindOther(base, change, others, begins) ?? changeAfter(change, others)
  return changesBetween(base, mine).reduceRight((text, change) => withChange(text, placed(change)), theirs)
}
