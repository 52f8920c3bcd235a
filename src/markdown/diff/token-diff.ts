export interface DiffToken {
  readonly text: string
}

export type TokenStep<Token extends DiffToken> =
  | { readonly kind: 'equal'; readonly original: Token; readonly modified: Token }
  | { readonly kind: 'insert' | 'delete'; readonly token: Token }

/** What was added to and taken from a list of tokens, keeping as many as possible. */
export function diffTokens<Token extends DiffToken>(
  original: readonly Token[],
  modified: readonly Token[],
): TokenStep<Token>[] {
  const width = modified.length + 1
  const lengths = new Uint32Array((original.length + 1) * width)
  for (let i = original.length - 1; i >= 0; i--) {
    for (let j = modified.length - 1; j >= 0; j--) {
      lengths[i * width + j] =
        original[i]!.text === modified[j]!.text
          ? lengths[(i + 1) * width + j + 1]! + 1
          : Math.max(lengths[(i + 1) * width + j]!, lengths[i * width + j + 1]!)
    }
  }
  const steps: TokenStep<Token>[] = []
  let i = 0
  let j = 0
  while (i < original.length || j < modified.length) {
    const [a, b] = [original[i], modified[j]]
    if (a && b && a.text === b.text) {
      steps.push({ kind: 'equal', original: a, modified: b })
      i++
      j++
    } else if (b && (!a || lengths[i * width + j + 1]! >= lengths[(i + 1) * width + j]!)) {
      steps.push({ kind: 'insert', token: b })
      j++
    } else {
      steps.push({ kind: 'delete', token: a! })
      i++
    }
  }
  return steps
}

export interface CharacterRange {
  readonly start: number
  readonly end: number
}

interface Word extends DiffToken, CharacterRange {}

/** Chinese and Japanese text has no spaces between words: there each character counts. */
const wordPattern = /\s+|[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]|[\p{L}\p{N}_]+|[^\s\p{L}\p{N}]/gu
/** The table of the search grows with the product of both counts. */
const maxComparisons = 4_000_000

/** The changed characters on each side; nothing when the texts are too long to compare. */
export function diffWords(
  original: string,
  modified: string,
): { readonly deleted: readonly CharacterRange[]; readonly inserted: readonly CharacterRange[] } | undefined {
  const [a, b] = [wordsOf(original), wordsOf(modified)]
  if (a.length * b.length > maxComparisons) return undefined
  const deleted: CharacterRange[] = []
  const inserted: CharacterRange[] = []
  for (const step of diffTokens(a, b)) {
    if (step.kind !== 'equal') addRange(step.kind === 'delete' ? deleted : inserted, step.token)
  }
  return { deleted, inserted }
}

function wordsOf(text: string): Word[] {
  return Array.from(text.matchAll(wordPattern), (match) => ({
    text: match[0],
    start: match.index,
    end: match.index + match[0].length,
  }))
}

function addRange(ranges: CharacterRange[], { start, end }: Word): void {
  const last = ranges.at(-1)
  if (last?.end === start) ranges[ranges.length - 1] = { start: last.start, end }
  else ranges.push({ start, end })
}
