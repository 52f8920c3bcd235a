import type { WordSection } from '@/word/model'
import type { FootnoteCarry, LayoutPage } from '../page'
import type { LayoutPiece } from '../piece'

/** What is left of a block: pieces, and the breaks between them. "pageBefore" is one that its format asks for. */
export type FlowStep = LayoutPiece | 'page' | 'pageBefore' | 'column'

/** Where a page begins. Laying out from here gives the same page again as long as its blocks stay the same. */
export interface PageStart {
  /** The next block to begin. */
  readonly index: number
  /** What is left of the block before it. */
  readonly rest: readonly FlowStep[]
  readonly section: WordSection
  readonly isFirstOfSection: boolean
  /** A break before it: space above its first paragraph counts. */
  readonly isAfterBreak: boolean
  readonly carry: readonly FootnoteCarry[]
  readonly pageNumber: number
}

export interface PageFacts {
  readonly start: PageStart
  /** The last block that had a say in where the page ends. */
  readonly lastSeen: number
}

const facts = new WeakMap<LayoutPage, PageFacts>()
export const factsOf = (page: LayoutPage): PageFacts => facts.get(page)!
export function rememberFacts(page: LayoutPage, known: PageFacts): LayoutPage {
  facts.set(page, known)
  return page
}
