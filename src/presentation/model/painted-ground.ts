import type { PptxElement } from './element'
import { paragraphText } from './rules'

/** Whether an element paints its place, so that letters on it don't stand on what is below. */
export function isPainted(element: PptxElement): boolean {
  if (element.type !== 'text' && element.type !== 'shape') return element.type !== 'media'
  const { fill, fillGradient, fillImage, fillPattern } = element
  return Boolean((fill && fill !== 'none') || fillGradient || fillImage || fillPattern)
}

/** About where the middle of an element's words is, which don't fill wide boxes; without words, the middle of the box. */
export function middleOfWords(element: PptxElement): readonly [x: number, y: number] {
  const { x, y, width, height } = element
  const middle = [x + width / 2, y + height / 2] as const
  if (element.type !== 'text' || element.rotation || element.textDirection || element.anchorCenter) return middle
  const lines = element.paragraphs.flatMap((paragraph) => {
    const { fontSize = 18 } = paragraph.runs[0] ?? {}
    // Ideographs are as wide as they are high, other letters half of that.
    const letters = [...paragraphText(paragraph)].reduce((sum, one) => sum + (one >= '\u2E80' ? 1 : 0.5), 0)
    // Sizes of letters are in points, those of boxes in pixels.
    return letters > 0 ? [{ align: paragraph.align, length: Math.min(width, (letters * fontSize) / 0.75) }] : []
  })
  const [longest] = lines.toSorted((one, other) => other.length - one.length)
  if (!longest || longest.align === 'ctr') return middle
  const free = (width - longest.length) / 2
  return [longest.align === 'r' ? middle[0] + free : middle[0] - free, middle[1]]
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
