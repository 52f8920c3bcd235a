import type { PptxElement } from './element'

/** Whether an element paints its place, so that letters on it don't stand on what is below. */
export function isPainted(element: PptxElement): boolean {
  if (element.type !== 'text' && element.type !== 'shape') return element.type !== 'media'
  const { fill, fillGradient, fillImage, fillPattern } = element
  return Boolean((fill && fill !== 'none') || fillGradient || fillImage || fillPattern)
}

/** Whether an element reaches below the middle of another one. */
export const isUnder = (one: PptxElement, { x, y, width, height }: PptxElement): boolean => {
  const [middle, centre] = [x + width / 2, y + height / 2]
  return one.x <= middle && one.y <= centre && one.x + one.width >= middle && one.y + one.height >= centre
}

/** What an element of a slide stands on, if that isn't the slide's ground. */
export const paintedUnder = (elements: readonly PptxElement[], element: PptxElement): PptxElement | undefined =>
  elements.slice(0, elements.indexOf(element)).findLast((one) => isPainted(one) && isUnder(one, element))
