import type { ElementFacts } from './element-facts'
import { rangeOf } from './ranges'

/** A word where it stands on the screen. */
interface PlacedWord {
  readonly text: string
  readonly left: number
  readonly top: number
  readonly width: number
  readonly height: number
}

/** Words between single spaces, whose letters stand one after the other. */
const PLAIN = /^[\x20-\x7e\u00a1-\u00ac\u00ae-\u024f\u2013-\u2026]*$/
/** Shorter texts have as many ends of lines as words. */
const SHORTEST = 24
/** Pixels by which a word may be wider or narrower than it was measured elsewhere. */
const NEAR = 0.6

let context: CanvasRenderingContext2D | undefined
/** By font: documents say the same words again and again. */
const widths = new Map<string, Map<string, number>>()

export const forgetWordWidths = (): void => widths.clear()

function measureOf({ fontStyle, fontWeight, fontSize, fontFamily, fontKerning }: CSSStyleDeclaration) {
  const font = `${fontStyle} ${fontWeight} ${fontSize} ${fontFamily}`
  const name = `${fontKerning} ${font}`
  let known = widths.get(name)
  if (!known) widths.set(name, (known = new Map()))
  const ofFont = known
  return (word: string) => {
    let width = ofFont.get(word)
    if (width === undefined) {
      context ??= document.createElement('canvas').getContext('2d')!
      context.font = font
      context.fontKerning = fontKerning as CanvasFontKerning
      ofFont.set(word, (width = context.measureText(word).width))
    }
    return width
  }
}

const isPlain = ({ letterSpacing, textTransform, fontVariantCaps, hyphens, direction }: CSSStyleDeclaration) =>
  (letterSpacing === 'normal' || letterSpacing === '0px') &&
  textTransform === 'none' &&
  fontVariantCaps === 'normal' &&
  hyphens !== 'auto' &&
  direction === 'ltr'

/** Spaces that hang behind a line have a box of their own. */
function linesOf(node: Text) {
  const lines: { readonly top: number; readonly height: number; width: number }[] = []
  for (const { top, height, width } of rangeOf(node).getClientRects()) {
    const line = lines.at(-1)
    if (line && Math.abs(line.top - top) < 1) line.width += width
    else lines.push({ top, height, width })
  }
  return lines
}

/**
 * The words of a text by their own widths, with what the page tells of the first and the last one on each line: asking it
 * for every word takes most of the time of reading a page. Nothing where the text isn't plain, or stands otherwise.
 */
export function wordsInLines(node: Text, { style, zoom, turn }: ElementFacts): PlacedWord[] | undefined {
  const { data } = node
  if (turn || data.length < SHORTEST || !PLAIN.test(data) || !isPlain(style)) return undefined
  const measure = measureOf(style)
  const space = measure(' ') * zoom
  const words = Array.from(data.matchAll(/[^ ]+/g), ({ 0: text, index }) => ({
    text,
    start: index,
    end: index + text.length,
    width: measure(text) * zoom,
  }))
  const lines = linesOf(node)
  const placed: PlacedWord[] = []
  for (const [index, line] of lines.entries()) {
    const first = words[placed.length]
    if (!first) return undefined
    let count = 0
    if (index === lines.length - 1) count = words.length - placed.length
    else {
      let reach = placed.length === 0 ? first.start * space : 0
      for (let word = words[placed.length]; word; word = words[placed.length + count]) {
        if (reach + word.width > line.width + NEAR) break
        const next = words[placed.length + ++count]
        reach += word.width + (next ? next.start - word.end : 0) * space
      }
    }
    const last = words[placed.length + count - 1]
    if (count === 0 || !last) return undefined
    const [from, to] = [first, last].map((word) => {
      const box = rangeOf(node, word.start, word.end).getBoundingClientRect()
      const isThere = Math.abs(box.top - line.top) < 1 && Math.abs(box.height - line.height) < 1
      return isThere && Math.abs(box.width - word.width) < NEAR ? box : undefined
    })
    if (!from || !to) return undefined
    const here = words.slice(placed.length, placed.length + count)
    const letters = here.reduce((sum, { width }) => sum + width, 0)
    const spaces = last.end - first.start - here.reduce((sum, { text }) => sum + text.length, 0)
    // Lines that reach both margins have wider spaces.
    const gap = spaces > 0 ? (to.right - from.left - letters) / spaces : 0
    if (gap < 0) return undefined
    let left = from.left
    for (const [at, { text, width, end }] of here.entries()) {
      placed.push({ text, left, top: line.top, width, height: line.height })
      left += width + ((here[at + 1]?.start ?? end) - end) * gap
    }
  }
  return placed.length === words.length ? placed : undefined
}
