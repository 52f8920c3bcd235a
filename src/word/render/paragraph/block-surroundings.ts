import {
  isEmptyInlines,
  type ParagraphBlock,
  resolveParagraphFormats,
  type WordBlock,
  type WordStyle,
} from '@/word/model'
import { pairSpacingSuppression } from '../../layout'
import type { Declarations } from '../declarations'
import { paragraphBorderStyle, sharesBox } from './borders'

/**
 * What a block takes from those beside it. Worked out in their list, so that typing into a paragraph doesn't draw its
 * neighbours again.
 */
export interface BlockSurroundings {
  /** Space to the block above, and below the last one. */
  readonly abovePt?: number
  readonly belowPt?: number
  /** How far the letters of the paragraph above are moved into the room of this one. */
  readonly loweredAbovePt?: number
  /** One box holds this paragraph and the one above, with the space between them. */
  readonly isJoined?: boolean
  readonly borders?: Declarations
  /** The paragraph that every cell ends with takes no room after a table inside the cell. */
  readonly isCollapsed?: boolean
}

export interface SpacingRules {
  readonly styles: readonly WordStyle[]
  readonly isCell: boolean
  /** The cell's end takes no room when nothing stands there. */
  readonly hidesMark: boolean
  /** Spaces of neighbours add up, instead of the larger one counting. */
  readonly isAdditive: boolean
  /** Documents of Word 2010 and older may keep the space between paragraphs of one style in cells. */
  readonly countsStyles: boolean
}

const NONE: BlockSurroundings = {}

export function blockSurroundings(
  previous: WordBlock | undefined,
  block: WordBlock,
  next: WordBlock | undefined,
  rules: SpacingRules,
): BlockSurroundings {
  const { styles, isCell, hidesMark } = rules
  const isUnseen = isCell && !next && (hidesMark || previous?.type === 'table')
  if (isUnseen && block.type === 'paragraph' && isEmptyInlines(block.children)) {
    return { isCollapsed: true }
  }
  const abovePt = spaceBetween(previous, block, rules)
  const last = !next && block.type === 'paragraph' ? formatIn(styles, block) : undefined
  const belowPt = last && !(isCell && last.autoSpaceAfter) ? last.spaceAfterPt : undefined
  const borders = block.type === 'paragraph' ? paragraphBorderStyle(block, styles, undefined, previous, next) : {}
  const found: BlockSurroundings = {
    ...(abovePt && { abovePt }),
    ...(belowPt && { belowPt }),
    ...(sharesBox(previous, block, styles) && { isJoined: true }),
    ...(Object.keys(borders).length > 0 && { borders }),
  }
  return Object.keys(found).length > 0 ? found : NONE
}

const formatIn = (styles: readonly WordStyle[], paragraph: ParagraphBlock) =>
  resolveParagraphFormats(styles, paragraph).paragraphFormat

function spaceBetween(
  previous: WordBlock | undefined,
  block: WordBlock,
  { styles, isCell, isAdditive, countsStyles }: SpacingRules,
): number {
  const formatOf = (paragraph: ParagraphBlock) => formatIn(styles, paragraph)
  const above = previous?.type === 'paragraph' ? previous : undefined
  const below = block.type === 'paragraph' ? block : undefined
  const dropped =
    above && below
      ? pairSpacingSuppression(above, below, styles, formatOf, countsStyles)
      : { after: false, before: !!below && !!formatOf(below).autoSpaceBefore && (!previous || !isCell) }
  const after = above && !dropped.after ? (formatOf(above).spaceAfterPt ?? 0) : 0
  const before = below && !dropped.before ? (formatOf(below).spaceBeforePt ?? 0) : 0
  return isAdditive ? after + before : Math.max(after, before)
}

/** Keeps the last record where nothing in it changed. */
export function sameSurroundings(last: BlockSurroundings | undefined, next: BlockSurroundings): BlockSurroundings {
  return last && (last === next || JSON.stringify(last) === JSON.stringify(next)) ? last : next
}
