import type { PageItem, TextItem } from '../plan'
import type { ElementFacts } from './element-facts'
import { joinedLetters } from './joined-letters'
import { boxOfText } from './ranges'

/** Letters that run from right to left, and the marks on them. Digits run the other way among them. */
const RIGHT_TO_LEFT = /[\u0590-\u065f\u066d-\u06ef\u06fa-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/
const PAIRS = '()[]{}<>«»‹›≤≥'
const MIRRORED: ReadonlyMap<string, string> = new Map(
  Array.from(PAIRS, (character, at) => [character, PAIRS[at ^ 1]!] as const),
)
const graphemes = new Intl.Segmenter(undefined, { granularity: 'grapheme' })

/** Whether letters of both directions may meet in the lines of a block: each stands where the browser has put it then. */
export const mixesDirections = (block: Element): boolean =>
  getComputedStyle(block).direction === 'rtl' || RIGHT_TO_LEFT.test(block.textContent ?? '')

export interface DirectedPart {
  /** As it is drawn. */
  readonly text: string
  /** The bracket that the text has, where the other one of its pair is drawn. */
  readonly actualText?: string
  readonly left: number
  readonly top: number
  readonly width: number
  readonly height: number
}

type Place = Pick<DOMRect, 'left' | 'right' | 'top' | 'height'>

/** Less than the gap between letters of which one stands elsewhere. */
const CLOSE = 0.6
const isBeside = (one: Place, other: Place) => Math.abs(one.top - other.top) < one.height / 2

/** Cuts a word into what stands on one line, in one direction and without anything between. */
export function directedParts(
  node: Text,
  start: number,
  end: number,
  facts: Pick<ElementFacts, 'style' | 'block'>,
): DirectedPart[] {
  const parts: { text: string; isLeftward: boolean; first: Place; last: Place; isBracket: boolean; at: number }[] = []
  for (const { segment, index } of graphemes.segment(node.data.slice(start, end))) {
    const at = start + index
    const place = boxOfText(node, at, at + segment.length)
    const isLeftward = RIGHT_TO_LEFT.test(segment)
    const isBracket = MIRRORED.has(segment)
    const part = parts.at(-1)
    const isNext =
      part?.isLeftward === isLeftward &&
      !isBracket &&
      !part.isBracket &&
      isBeside(place, part.last) &&
      Math.abs(isLeftward ? place.right - part.last.left : place.left - part.last.right) < CLOSE
    if (isNext) {
      part.text += segment
      part.last = place
    } else parts.push({ text: segment, isLeftward, first: place, last: place, isBracket, at })
  }
  return parts.map(({ text, first, last, isLeftward, isBracket, at }) => {
    const left = Math.min(first.left, last.left)
    const width = Math.max(first.right, last.right) - left
    const shown = isBracket
      ? drawnBracket(node, at, facts)
      : isLeftward
        ? joinedLetters(text, node, at, facts.block)
        : text
    const actualText = isBracket && shown !== text && { actualText: text }
    return { text: shown, ...actualText, left, top: first.top, width, height: first.height }
  })
}

/**
 * A bracket as it is drawn: the other way round where the text runs from right to left. It runs with what it holds, while a
 * full stop behind it may already run the other way.
 */
function drawnBracket(node: Text, index: number, { style, block }: Pick<ElementFacts, 'style' | 'block'>): string {
  const character = node.data[index]!
  const mirrored = MIRRORED.get(character)!
  const own = boxOfText(node, index, index + 1)
  const isOpening = PAIRS.indexOf(character) % 2 === 0
  for (const step of isOpening ? [1, -1] : [-1, 1]) {
    const box = boxBeside(node, index, step, block)
    if (box && box.width > 0 && isBeside(own, box)) return (box.left - own.left) * step < 0 ? mirrored : character
  }
  return style.direction === 'rtl' ? mirrored : character
}

/** Of the character before or behind one, which may stand in another format. */
function boxBeside(node: Text, index: number, step: number, block: Element): DOMRect | undefined {
  const at = index + step
  if (at >= 0 && at < node.length) return boxOfText(node, at, at + 1)
  const texts = node.ownerDocument.createTreeWalker(block, NodeFilter.SHOW_TEXT)
  texts.currentNode = node
  const next = (step > 0 ? texts.nextNode() : texts.previousNode()) as Text | null
  const edge = step > 0 || !next ? 0 : next.length - 1
  return next?.length ? boxOfText(next, edge, edge + 1) : undefined
}

/** In font sizes, the widest gap that all readers take for a blank within a text. */
const BLANK = 0.6

/** Whether a word stands before another one in the same line, in the same letters. */
const isBefore = (word: TextItem, last: TextItem) =>
  Math.abs(word.baseline - last.baseline) < 0.2 * word.fontSize &&
  word.cssFontFamily === last.cssFontFamily &&
  word.fontSize === last.fontSize &&
  word.fontWeight === last.fontWeight &&
  word.fontStyle === last.fontStyle &&
  Math.abs(last.x - word.x - word.width - (BLANK / 2) * word.fontSize) < (BLANK / 2) * word.fontSize

/**
 * The same with words from right to left in the order in which they stand from left to right. Readers of files turn them
 * round again, and find the blanks between them only on the way to the right.
 */
export function asTheyStand(items: readonly PageItem[]): readonly PageItem[] {
  const turned = [...items]
  const run: { readonly at: number; readonly word: TextItem }[] = []
  const turn = () => {
    for (const [index, { at }] of run.entries()) turned[at] = run.at(-1 - index)!.word
    run.length = 0
  }
  for (const [at, word] of items.entries()) {
    if (word.kind !== 'text') continue
    const last = run.at(-1)
    const isLeftward = RIGHT_TO_LEFT.test(word.text)
    if (last && !(isLeftward && isBefore(word, last.word))) turn()
    if (isLeftward) run.push({ at, word })
  }
  turn()
  return turned
}
