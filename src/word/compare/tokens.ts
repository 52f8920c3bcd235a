import {
  type FieldNode,
  formSignText,
  type InlineNode,
  inlineNodeLength,
  inlineText,
  isDeletion,
  isFormSign,
  OBJECT_CHARACTER,
} from '@/word/model'
import { matchSequences } from './match-sequences'
import type { ComparisonOptions, ComparisonScope } from './scope'

/** The least piece of text that is compared: a word, a character, a whole field or an object. */
export interface Token {
  /** Equal for tokens that count as the same. */
  readonly key: string
  readonly length: number
  readonly isSpace: boolean
}

export const textOf = (tokens: readonly Token[]): string => tokens.map(({ key }) => key).join('')

/** Numbers, dates and times are whole. Chinese and Japanese have no spaces between words: there each character counts. */
const WORDS =
  /\s+|\p{Nd}+(?:[.,:/]\p{Nd}+)+|[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]|[\p{L}\p{M}\p{N}_]+|[^\s\p{L}\p{M}\p{N}_]/gu
const CHARACTERS = /[^]/gu
/** Fields whose result says where they stand, not what they say. */
const PAGE_NUMBERS: ReadonlySet<string> = new Set(['PAGE', 'NUMPAGES', 'SECTIONPAGES'])

export class Tokenizer {
  private readonly pattern: RegExp

  constructor(
    private readonly scope: ComparisonScope,
    granularity: ComparisonOptions['granularity'],
    private readonly pictureKey: NonNullable<ComparisonOptions['pictureKey']> = () => '',
  ) {
    this.pattern = granularity === 'character' ? CHARACTERS : WORDS
  }

  text(text: string): Token[] {
    const { caseChanges, whiteSpace } = this.scope
    return (text.match(this.pattern) ?? []).map((part) => {
      const isSpace = /^\s/.test(part)
      const key = isSpace && !whiteSpace ? ' ' : caseChanges ? part : part.toLowerCase()
      return { key, length: part.length, isSpace }
    })
  }

  /** A field is one token, so that it is never cut. */
  inlines(nodes: readonly InlineNode[]): readonly Token[] {
    const tokens: Token[] = []
    let text = ''
    const flush = () => {
      if (text) tokens.push(...this.text(text))
      text = ''
    }
    const add = (key: string, length: number) => {
      flush()
      if (length > 0) tokens.push({ key, length, isSpace: false })
    }
    const visit = (node: InlineNode) => {
      if (node.type === 'field') add(this.fieldKey(node), inlineNodeLength(node))
      else if (isDeletion(node)) return
      else if ('children' in node) for (const child of node.children) visit(child)
      else if (node.type === 'text' || node.type === 'tab' || node.type === 'break') text += inlineText([node])
      else add(`${OBJECT_CHARACTER}${node.type} ${this.textInside(node)}`, inlineNodeLength(node))
    }
    for (const node of nodes) visit(node)
    flush()
    return tokens
  }

  private fieldKey(field: FieldNode): string {
    const { fieldType, children } = field
    const shown = isFormSign(field) ? formSignText(field) : inlineText(children)
    const result = this.scope.fields && !PAGE_NUMBERS.has(fieldType) ? shown : ''
    return `\u0000${fieldType} ${result}`
  }

  private textInside(node: InlineNode): string {
    if (node.type === 'inlinePicture') return this.pictureKey(node)
    if (!this.scope.textBoxes) return ''
    if (node.type === 'inlineShape') return node.text ?? ''
    if (node.type !== 'inlineDrawing') return ''
    const paragraphs = node.elements.flatMap(({ textBlocks = [] }) => textBlocks)
    return paragraphs.map((block) => (block.type === 'paragraph' ? inlineText(block.children) : '')).join('\n')
  }
}

/** A stretch that differs, by its places in both texts. */
export interface Difference {
  readonly from: number
  readonly to: number
  readonly revisedFrom: number
  readonly revisedTo: number
}

const isReplacement = ({ from, to, revisedFrom, revisedTo }: Difference) => from < to && revisedFrom < revisedTo

/** Where two texts differ, in order. */
export function diffTokens(original: readonly Token[], revised: readonly Token[]): readonly Difference[] {
  const matches = matchSequences(
    original.map(({ key }) => key),
    revised.map(({ key }) => key),
  )
  const [starts, revisedStarts] = [original, revised].map(startsOf) as [readonly number[], readonly number[]]
  const differences: Difference[] = []
  /** Behind the last difference in the original. */
  let end = 0
  let opensWithSpace = false
  const add = (from: number, to: number, revisedFrom: number, revisedTo: number) => {
    if (from === to && revisedFrom === revisedTo) return
    const last = differences.at(-1)
    const between = original.slice(end, from)
    const isNear = last !== undefined && between.every(({ isSpace }) => isSpace)
    // Where two words stand for one, the space between them is new, not the one behind.
    const [longer, stop] = from === to ? [revised, revisedTo] : [original, to]
    const endsAlike = between.every(({ key }, index) => longer[stop - between.length + index]?.key === key)
    const isOneSided = from === to || revisedFrom === revisedTo
    const back = isNear && isOneSided && endsAlike ? between.length : 0
    end = to - back
    const next: Difference = {
      from: starts[from - back]!,
      to: starts[end]!,
      revisedFrom: revisedStarts[revisedFrom - back]!,
      revisedTo: revisedStarts[revisedTo - back]!,
    }
    // Words that were all replaced read as one change, not as one for each.
    const isOneKind = last && (from === to ? last.from === last.to : last.revisedFrom === last.revisedTo)
    // A sentence written behind a last space isn't cut by that, only because it has such a space, too.
    const isTail = opensWithSpace && isOneSided && isOneKind && to === original.length && revisedTo === revised.length
    const joins = isNear && (back > 0 || isTail || (isReplacement(last) && isReplacement(next)))
    if (!joins) opensWithSpace = (from === to ? revised[revisedFrom] : original[from])!.isSpace
    if (joins) differences[differences.length - 1] = { ...next, from: last.from, revisedFrom: last.revisedFrom }
    else differences.push(next)
  }
  let [from, revisedFrom] = [0, 0]
  for (const [place, revisedPlace] of matches) {
    add(from, place, revisedFrom, revisedPlace)
    ;[from, revisedFrom] = [place + 1, revisedPlace + 1]
  }
  add(from, original.length, revisedFrom, revised.length)
  return differences
}

function startsOf(tokens: readonly Token[]): readonly number[] {
  const starts = [0]
  for (const { length } of tokens) starts.push(starts.at(-1)! + length)
  return starts
}

/** How much two texts share whatever its order, from 0 to 1. An object weighs as much as a long word. */
export function similarity(a: readonly Token[], b: readonly Token[]): number {
  const counts = new Map<string, number>()
  let total = 0
  for (const { key, isSpace } of a) {
    if (isSpace) continue
    counts.set(key, (counts.get(key) ?? 0) + 1)
    total += key.length
  }
  let shared = 0
  for (const { key, isSpace } of b) {
    if (isSpace) continue
    total += key.length
    const count = counts.get(key) ?? 0
    if (count === 0) continue
    counts.set(key, count - 1)
    shared += key.length
  }
  return total === 0 ? 1 : (2 * shared) / total
}
