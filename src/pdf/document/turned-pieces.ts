import { MIRRORED, numbersIn, RIGHT_TO_LEFT } from '@/text/scripts'
import type { PdfTextItem } from './text-blocks'

/** How far a piece may stand from the end of the one before, in sizes of their letters. */
const NEAR = 0.5

/** Vowels are often drawn by themselves, before their letter and a little above or below the line. */
const isMark = ({ str }: PdfTextItem): boolean => /^\s*\p{M}+\s*$/u.test(str)
const hasLatin = ({ str }: PdfTextItem): boolean => /\p{L}/u.test(str) && !RIGHT_TO_LEFT.test(str)
const isTurned = ({ str, dir }: PdfTextItem): boolean => dir === 'rtl' && RIGHT_TO_LEFT.test(str)

/** How far along its line a piece begins behind the start of another, and how far above or below it. */
function distance(from: PdfTextItem, { transform }: PdfTextItem) {
  const [a = 1, b = 0, , , x = 0, y = 0] = from.transform
  const size = Math.hypot(a, b) || 1
  const [across, down] = [transform[4]! - x, transform[5]! - y]
  return { along: (across * a + down * b) / size, aside: Math.abs(down * a - across * b) / size, size }
}

/** Whether a piece begins on the same line where another ends. */
function follows(before: PdfTextItem, item: PdfTextItem): boolean {
  const { along, aside, size } = distance(before, item)
  // Letters with vowels stand where these need them.
  const most = [before, item].some(({ str }) => /\p{M}/u.test(str)) ? 0.5 : 0.1
  return !before.hasEOL && Math.abs(along - before.width) < NEAR * size && aside < most * size
}

/** A word, a number or a single sign, as it is seen from the left. */
interface Sign {
  readonly text: string
  readonly kind: 'turned' | 'latin' | 'number' | 'other'
}

const others = (text: string): Sign[] => Array.from(text, (one) => ({ text: one, kind: 'other' }))

function signsOf(text: string, numbers: RegExp): Sign[] {
  return (text.match(/\s|\S+/g) ?? []).flatMap((word) => {
    const [, before = '', name = '', after = ''] = /^([^\p{L}\p{N}]*)(.*\p{L}.*?)([^\p{L}\p{N}]*)$/u.exec(word) ?? []
    if (name) return [...others(before), { text: name, kind: 'latin' } satisfies Sign, ...others(after)]
    const signs: Sign[] = []
    let end = 0
    for (const { 0: number, index } of word.matchAll(numbers)) {
      signs.push(...others(word.slice(end, index)), { text: number, kind: 'number' })
      end = index + number.length
    }
    return [...signs, ...others(word.slice(end))]
  })
}

/** A sign and how far along the line it begins and ends. */
interface PlacedSign extends Sign {
  readonly from: number
  readonly to: number
}

/** The signs of pieces, from the left. */
function placedSigns(items: readonly PdfTextItem[], first: PdfTextItem): PlacedSign[] {
  const numbers = numbersIn(items.map(({ str }) => str).join(''))
  const signs: PlacedSign[] = []
  /** Letters of other scripts since the last word from the right, each with its place: numbers may come in pieces. */
  let between: { readonly text: string; readonly from: number; readonly to: number }[] = []
  const takeBetween = () => {
    let at = 0
    for (const sign of signsOf(between.map(({ text }) => text).join(''), numbers)) {
      const last = at + sign.text.length
      signs.push({ ...sign, from: between[at]!.from, to: between[last - 1]!.to })
      at = last
    }
    between = []
  }
  for (const [index, item] of items.entries()) {
    const from = distance(first, item).along
    if (isTurned(item) || isMark(item)) {
      takeBetween()
      // A vowel is as long as its letter, which comes next.
      const to = isMark(item) ? (signs.at(-1)?.to ?? 0) : from + item.width
      signs.push({ text: item.str.trimEnd(), kind: 'turned', from: isMark(item) ? to : from, to })
      continue
    }
    // Behind a vowel by itself no word ends: the renderer only sees a gap.
    const isInWord = index > 0 && isMark(items[index - 1]!)
    const step = item.width / (item.str.length || 1)
    for (const [at, text] of item.str.split('').entries()) {
      if (!isInWord || text.trim()) between.push({ text, from: from + at * step, to: from + (at + 1) * step })
    }
  }
  takeBetween()
  return signs
}

/**
 * Pieces that are drawn from the left and read from the right, in that order. Names of several words run on from the left:
 * they and numbers are pieces of their own.
 */
function readFromRight<Item extends PdfTextItem>(items: readonly Item[]): readonly Item[] {
  const first = items.find((item) => !isMark(item)) ?? items[0]!
  const signs = placedSigns(items, first)
  const [turned, latin] = [items.find(isTurned)!, items.find(hasLatin)]
  const [a = 1, b = 0, c = 0, d = 0, x = 0, y = 0] = first.transform
  const size = Math.hypot(a, b) || 1
  const pieces: Item[] = []
  const add = (text: string, from: number, to: number, isName: boolean) => {
    const transform = [a, b, c, d, x + (from * a) / size, y + (from * b) / size]
    const { fontName } = isName ? (latin ?? turned) : turned
    pieces.push({
      ...first,
      str: text,
      dir: isName ? 'ltr' : 'rtl',
      fontName,
      transform,
      width: to - from,
      hasEOL: false,
    })
  }
  let run: PlacedSign[] = []
  const endRun = () => {
    const text = run.reduce((all, { text: one, kind }) => {
      if (kind !== 'turned') return all + (MIRRORED[one] ?? one)
      return all + [...one.matchAll(/^\s+|\S.*/g)].toReversed().join('')
    }, '')
    if (text) add(text, Math.min(...run.map(({ from }) => from)), Math.max(...run.map(({ to }) => to)), false)
    run = []
  }
  for (let at = signs.length - 1; at >= 0; at--) {
    let start: number | undefined
    for (let before = at; before >= 0 && signs[before]!.kind !== 'turned'; before--) {
      if (signs[before]!.kind === 'latin') start = before
    }
    const { kind } = signs[at]!
    if (kind !== 'number' && (kind !== 'latin' || start === undefined)) {
      run.push(signs[at]!)
      continue
    }
    start ??= at
    endRun()
    const name = signs.slice(start, at + 1)
    add(name.map(({ text }) => text).join(''), name[0]!.from, name.at(-1)!.to, true)
    at = start
  }
  endRun()
  return [...pieces.slice(0, -1), { ...pieces.at(-1)!, hasEOL: items.at(-1)!.hasEOL }]
}

/** "20:00–8:00" by itself, as cells have their hours. Hyphens keep numbers in their order, dashes don't. */
const RANGE = /^(\p{Nd}[\p{Nd}.,:/]*)(\s*[–—]\s*)(\p{Nd}[\p{Nd}.,:/]*)$/u

/** Whether more words run from right to left; of `most` lines that do, one may hold some more names. */
function isFromRight(items: readonly PdfTextItem[], most = false): boolean {
  const words = items.map(({ str, hasEOL }) => (hasEOL ? `${str} ` : str)).join('')
  const turned = words.match(/\S+/g)?.filter((word) => RIGHT_TO_LEFT.test(word)) ?? []
  const names = words.match(/\S+/g)?.filter((word) => /\p{L}/u.test(word) && !RIGHT_TO_LEFT.test(word)) ?? []
  return (most ? 1.5 : 1) * turned.length > names.length
}

/**
 * Pieces that follow one another on a line, with those in one that are read from the right. `isAmongTurned`: most words of
 * the page are.
 */
function readLine<Item extends PdfTextItem>(line: readonly Item[], isAmongTurned: boolean): readonly Item[] {
  const [first, last] = [line.findIndex(isTurned), line.findLastIndex(isTurned)]
  const [only, another] = line
  if (only && !another && isAmongTurned) return [{ ...only, str: only.str.replace(RANGE, '$3$2$1') }]
  // One word may have signs at its ends; beside numbers nothing tells which comes first.
  const isWithSigns = first >= 0 && line.every((item) => isTurned(item) || !/[\p{L}\p{N}]/u.test(item.str))
  if (first === last) return line.length > 1 && isAmongTurned && isWithSigns ? readFromRight(line) : line
  if (isFromRight(line, isAmongTurned)) return readFromRight(line)
  const end = line.findIndex((item, index) => index > first && hasLatin(item))
  const inside = line.slice(
    first,
    end < 0 ? last + 1 : line.findLastIndex((item, at) => at < end && isTurned(item)) + 1,
  )
  return [
    ...line.slice(0, first),
    ...(inside.length > 1 ? readFromRight(inside) : inside),
    ...readLine(line.slice(first + inside.length), isAmongTurned),
  ]
}

/**
 * Lines from right to left that the file draws from the left, as browsers do letter by letter: with their words in one
 * piece, in the order of reading.
 */
export function joinTurnedPieces<Item extends PdfTextItem>(items: readonly Item[]): Item[] {
  const isAmongTurned = items.some(isTurned) && isFromRight(items)
  const read: Item[] = []
  for (let index = 0; index < items.length;) {
    let [end, last] = [index + 1, items[index]!]
    for (let item = items[end]; item && !items[end - 1]!.hasEOL; item = items[++end]) {
      if (isMark(item)) continue
      if (!follows(last, item)) break
      last = item
    }
    read.push(...readLine(items.slice(index, end), isAmongTurned))
    index = end
  }
  return read
}
