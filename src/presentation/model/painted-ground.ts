import type { PptxElement } from './element'
import { paragraphText } from './rules'

/** Whether an element paints its place, so that letters on it don't stand on what is below. */
export function isPainted(element: PptxElement): boolean {
  if (element.type !== 'text' && element.type !== 'shape') return element.type !== 'media'
  const { fill, fillGradient, fillImage, fillPattern } = element
  return Boolean((fill && fill !== 'none') || fillGradient || fillImage || fillPattern)
}

/** About where an element's words are, which don't fill wide and high boxes; without words, the box. */
export function boxOfWords(element: PptxElement): Pick<PptxElement, 'x' | 'y' | 'width' | 'height'> {
  const { x, y, width, height } = element
  if (element.type !== 'text' || element.rotation || element.textDirection || element.anchorCenter) return element
  const lines = element.paragraphs.flatMap((paragraph) => {
    // Sizes of letters are in points, those of boxes in pixels.
    const size = (paragraph.runs[0]?.fontSize ?? 18) / 0.75
    return paragraphText(paragraph)
      .split(/[\n\v]/)
      .map((line) => {
        // Ideographs are as wide as they are high, other letters half of that.
        const length = [...line.trim()].reduce((sum, one) => sum + (one >= '\u2E80' ? size : size / 2), 0)
        const high = 1.2 * size * Math.max(1, Math.ceil(length / (width || 1)))
        return { align: paragraph.align, length: Math.min(width, length), high }
      })
  })
  const [longest] = lines.toSorted((one, other) => other.length - one.length)
  if (!longest?.length) return element
  const highOf = (some: typeof lines) => some.reduce((sum, { high }) => sum + high, 0)
  const above = highOf(
    lines.slice(
      0,
      lines.findIndex(({ length }) => length > 0),
    ),
  )
  const below = highOf(lines.slice(lines.findLastIndex(({ length }) => length > 0) + 1))
  const { verticalAlign = 't' } = element
  const free = height - highOf(lines)
  const top = Math.min(
    height,
    Math.max(0, above + (verticalAlign === 't' ? 0 : verticalAlign === 'b' ? free : free / 2)),
  )
  const left = longest.align === 'ctr' ? 0.5 : longest.align === 'r' ? 1 : 0
  return {
    x: x + left * (width - longest.length),
    y: y + top,
    width: longest.length,
    height: Math.min(height - top, highOf(lines) - above - below),
  }
}

/** About where the middle of an element's words is. */
export function middleOfWords(element: PptxElement): readonly [x: number, y: number] {
  const { x, y, width, height } = boxOfWords(element)
  return [x + width / 2, y + height / 2]
}

/** Whether an element reaches below the words of another one. */
export const isUnder = (one: PptxElement, other: PptxElement): boolean => {
  const [x, y] = middleOfWords(other)
  return one.x <= x && one.y <= y && one.x + one.width >= x && one.y + one.height >= y
}

/** Those that a fill or line is meant for which several elements get at once: numbers on coloured dots stay bare. */
export function paintedTogether(elements: readonly PptxElement[]): readonly PptxElement[] {
  const isBare = (one: PptxElement) => one.type === 'text' && !isPainted(one) && !one.line
  const shapes = elements.filter((one) => (one.type === 'text' || one.type === 'shape') && isPainted(one))
  return elements.filter((element) => !isBare(element) || !shapes.some((one) => isUnder(one, element)))
}

/** What an element of a slide stands on, if that isn't the slide's ground. */
export const paintedUnder = (elements: readonly PptxElement[], element: PptxElement): PptxElement | undefined =>
  elements.slice(0, elements.indexOf(element)).findLast((one) => isPainted(one) && isUnder(one, element))
