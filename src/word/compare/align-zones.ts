import { paragraphsOf, paragraphText, type WordDocument } from '@/word/model'
import { alignItems } from './align-items'
import { wholeScope } from './scope'
import { spanText } from './span-text'
import { diffTokens, similarity, type Token, Tokenizer } from './tokens'

/** A place in the list of all paragraphs in reading order, and in that paragraph's text. */
export interface ZonePosition {
  readonly paragraph: number
  readonly offset: number
}

export interface ZoneSpan {
  readonly start: ZonePosition
  readonly end: ZonePosition
}

export interface ZoneAlignment {
  readonly zoneId: string
  readonly status: 'kept' | 'changed' | 'lost'
  /** Where it lies now; absent when lost, as is its text. */
  readonly span?: ZoneSpan
  /** Of both texts, from 0 to 1. */
  readonly similarity: number
  readonly previousText: string
  readonly text?: string
}

interface Paragraph {
  readonly index: number
  readonly text: string
  /** The text without regard to its white space. */
  readonly key: string
  readonly tokens: readonly Token[]
}

/** A paragraph that was reworded further than this is another one. */
const ALIKE = 0.6

const textTokenizer = () => new Tokenizer({ ...wholeScope, whiteSpace: false }, 'word')

/** How alike two texts are in their words, from 0 to 1. */
export function textSimilarity(a: string, b: string): number {
  const tokenizer = textTokenizer()
  return similarity(tokenizer.text(a), tokenizer.text(b))
}

const keyOf = (text: string) => text.replace(/\s+/g, ' ').trim()

/** Finds where parts of an older version of a document lie in the current one. */
export function alignZones(
  older: WordDocument,
  zones: readonly (ZoneSpan & { readonly id: string })[],
  current: WordDocument,
): readonly ZoneAlignment[] {
  const tokenizer = textTokenizer()
  const paragraphs = (document: WordDocument) =>
    paragraphsOf(document).map((paragraph, index): Paragraph => {
      const text = paragraphText(paragraph)
      return { index, text, key: keyOf(text), tokens: tokenizer.text(text) }
    })
  const [olds, news] = [paragraphs(older), paragraphs(current)]
  const [texts, newTexts] = [olds, news].map((list) => list.map(({ text }) => text)) as [string[], string[]]
  const images = new Map<number, { readonly paragraph: Paragraph; readonly isSame: boolean }>()
  const steps = alignItems(olds, news, {
    keyOf: ({ key }) => key,
    likeness(a, b) {
      const value = a.key && b.key ? similarity(a.tokens, b.tokens) : 0
      return value > ALIKE ? value : undefined
    },
  })
  for (const step of steps) {
    if (step.kind === 'equal' || step.kind === 'changed') {
      images.set(step.original.index, { paragraph: step.revised, isSame: step.kind === 'equal' })
    }
  }
  return zones.map(({ id: zoneId, start, end }): ZoneAlignment => {
    const previousText = spanText(texts, start, end)
    const covered = olds.slice(start.paragraph, end.paragraph + 1)
    const found = covered.filter(({ index }) => images.has(index))
    const [first, last] = [found[0], found.at(-1)]
    if (!first || !last) return { zoneId, status: 'lost', similarity: 0, previousText }
    const [from, to] = [images.get(first.index)!.paragraph, images.get(last.index)!.paragraph]
    const startOffset = first.index === start.paragraph ? carryOffset(first, from, start.offset, 'start') : 0
    const endOffset = last.index === end.paragraph ? carryOffset(last, to, end.offset, 'end') : to.text.length
    const span: ZoneSpan = {
      start: { paragraph: from.index, offset: startOffset },
      end: { paragraph: to.index, offset: from === to ? Math.max(startOffset, endOffset) : endOffset },
    }
    const text = spanText(newTexts, span.start, span.end)
    const isKept =
      covered.every(({ index }) => images.get(index)?.isSame) &&
      to.index - from.index === end.paragraph - start.paragraph &&
      keyOf(text) === keyOf(previousText)
    const alike = similarity(tokenizer.text(previousText), tokenizer.text(text))
    return { zoneId, status: isKept ? 'kept' : 'changed', span, similarity: alike, previousText, text }
  })
}

/** The same place in a text that was reworded. Inside replaced words it goes to their edge, so that the zone has them whole. */
function carryOffset(before: Paragraph, after: Paragraph, offset: number, edge: 'start' | 'end'): number {
  let shift = 0
  for (const { from, to, revisedFrom, revisedTo } of diffTokens(before.tokens, after.tokens)) {
    const isBefore = edge === 'start' ? offset <= from : offset < from || (offset === from && from < to)
    if (isBefore) break
    if (offset < to) return edge === 'start' ? revisedFrom : revisedTo
    shift = revisedTo - to
  }
  return Math.min(offset + shift, after.text.length)
}
