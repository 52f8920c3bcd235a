import type { EpubBook } from '../book/book'

/**
 * The way in which flowing pages follow each other, the same for all chapters: else the key that leads on would lead back in
 * a chapter of another script. East Asian books that are set vertically turn leftwards, but their text runs horizontally
 * here. Where the book tells nothing, each chapter's text does.
 */
export function directionOfPages({ direction, metadata }: EpubBook): 'ltr' | 'rtl' | undefined {
  const { language } = metadata
  if (direction === 'rtl' && !/^(?:ja|zh|ko)\b/i.test(language)) return 'rtl'
  if (!language) return undefined
  return /^(?:ar|arc|ckb|dv|fa|he|iw|ps|sd|syr|ug|ur|yi)\b/i.test(language) ? 'rtl' : 'ltr'
}
