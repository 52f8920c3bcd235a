import type { ObjectAnchor } from './sheet-objects'

/** Shapes with less room than this, in pixels, give all of it to their words. */
const [NARROW, LOW] = [60, 30]

/** What a shape keeps free beside its words, and above and below them, in pixels. */
export const roomAroundWords = ({ width, height }: Pick<ObjectAnchor, 'width' | 'height'>) => ({
  beside: width < NARROW ? 0 : 8,
  above: height < LOW ? 0 : 4,
})
