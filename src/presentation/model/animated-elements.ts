import type { PptxElement } from './element'
import type { PptxSlide } from './slide'

/** What an animation moves: an element, or all members of a group. */
export const animatedElements = (
  { id, elements }: Pick<PptxSlide, 'id' | 'elements'>,
  target: string | undefined,
): readonly PptxElement[] =>
  elements.filter(
    (one) =>
      one.id === target ||
      (target !== undefined && one.tags?.editorGroupId === target) ||
      one.groupPath?.some((number) => `${id}.${number}` === target),
  )
