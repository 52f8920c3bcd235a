import type { PptxElement } from './element'
import type { PptxSlide } from './slide'
import type { PptxAnimation } from './timing'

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

/** What happens on a slide, without the entries that only say how its films and sounds are played. */
export const visibleAnimations = ({ animations = [] }: Pick<PptxSlide, 'animations'>): readonly PptxAnimation[] =>
  animations.filter(({ type }) => type !== 'audio' && type !== 'video')
