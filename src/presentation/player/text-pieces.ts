import type { PptxAnimation, PptxElement, PptxIteration } from '../model'

type Segmenter = Intl.Segmenter

const segmenters = new Map<string, Segmenter>()
function segmenter(granularity: 'grapheme' | 'word'): Segmenter {
  const known = segmenters.get(granularity) ?? new Intl.Segmenter(undefined, { granularity })
  segmenters.set(granularity, known)
  return known
}

/** Letters that are joined in writing can't be taken apart. */
const JOINED = /[\u0600-\u07bf\u0860-\u08ff\u1800-\u18af\ufb50-\ufdff\ufe70-\ufeff]/

/** Words with what is written to them, such as a comma, and the room between them. */
const wordsOf = (text: string): readonly string[] => text.split(/(\s+)/).filter(Boolean)

/** Scripts without blanks are taken apart by their words. */
function unitsOf(word: string, by: PptxIteration['by']): readonly string[] {
  if (JOINED.test(word)) return [word]
  if (by === 'letter') return Array.from(segmenter('grapheme').segment(word), ({ segment }) => segment)
  return /[\u0e00-\u0eff\u3040-\u30ff\u3400-\u9fff]/.test(word)
    ? Array.from(segmenter('word').segment(word), ({ segment }) => segment)
    : [word]
}

const isBlank = (text: string) => /^\s*$/.test(text)

/** How many pieces of text an animation moves one after the other; 1 when it moves everything at once. */
export function pieceCount({ iteration, targetParagraphs }: PptxAnimation, element: PptxElement | undefined): number {
  if (!iteration || element?.type !== 'text') return 1
  const { start = 0, end = Infinity } = targetParagraphs ?? {}
  const texts = element.paragraphs.slice(start, end + 1).flatMap(({ runs }) => runs.map(({ text }) => text))
  const words = texts.flatMap(wordsOf).filter((word) => !isBlank(word))
  return Math.max(
    1,
    words.reduce((sum, word) => sum + unitsOf(word, iteration.by).length, 0),
  )
}

/** Milliseconds between the starts of two pieces. */
export const pieceInterval = ({ intervalMs, intervalShare = 0.1 }: PptxIteration, durationMs: number): number =>
  intervalMs ?? intervalShare * durationMs

export interface TextPieces {
  /** In the order in which they move. */
  readonly nodes: readonly HTMLElement[]
  /** Puts the text back as it was. */
  join(): void
}

/** A box of its own would take over the indent of the paragraph's first line. */
const BOX = 'display: inline-block; white-space: pre; text-indent: 0'

const box = (text: string) => {
  const piece = document.createElement('span')
  piece.style.cssText = `${BOX}; text-decoration: inherit`
  piece.textContent = text
  return piece
}

/** Takes drawn paragraphs apart into letters or words that can move by themselves. Lines break where they did. */
export function splitText(paragraphs: readonly HTMLElement[], { by, isBackwards }: PptxIteration): TextPieces {
  const nodes: HTMLElement[] = []
  const undo: (() => void)[] = []
  const texts = paragraphs.flatMap((paragraph) => {
    const walker = document.createTreeWalker(paragraph, NodeFilter.SHOW_TEXT)
    const found: Text[] = []
    while (walker.nextNode()) {
      const text = walker.currentNode as Text
      const { parentElement: parent } = text
      // Equations, tabs and text bent to a shape keep their places.
      if (!isBlank(text.data) && parent && !parent.closest('math, svg')) found.push(text)
    }
    return found
  })
  for (const text of texts) {
    const parts = wordsOf(text.data).map((word): Node => {
      if (isBlank(word)) return document.createTextNode(word)
      const units = unitsOf(word, by).map(box)
      nodes.push(...units)
      if (units.length === 1) return units[0]!
      const whole = document.createElement('span')
      // Words without blanks may break between any two of their pieces.
      if (by === 'letter' && !/[\u3040-\u30ff\u3400-\u9fff]/.test(word)) {
        whole.style.cssText = BOX
      }
      whole.append(...units)
      return whole
    })
    const first = parts[0]!
    text.replaceWith(...parts)
    undo.push(() => {
      ;(first as ChildNode).before(text)
      for (const part of parts) (part as ChildNode).remove()
    })
  }
  return {
    nodes: isBackwards ? nodes.toReversed() : nodes,
    join() {
      for (const put of undo.splice(0)) put()
    },
  }
}
