import type { VNode } from 'vue'
import type { TextFormat, WordStyle } from '@/word/model'
import type { ObjectColumn } from '../objects/object-placement'
import type { WordRendering } from '../rendering'
import type { ParagraphLines } from './line-heights'
import type { NonPrintingCharacters } from './non-printing'

/** What the inline nodes of a paragraph need to know of it. */
export interface InlineContext {
  readonly rendering: WordRendering
  readonly styles: readonly WordStyle[]
  readonly nonPrinting: Readonly<NonPrintingCharacters>
  readonly showsHidden: boolean
  /** That of the paragraph, and the family that draws its Latin letters. */
  readonly textFormat: TextFormat
  readonly family: string
  readonly lines: ParagraphLines
  /** A line of a table of contents or the like. */
  readonly isContentsList?: boolean
  /** That of the paragraph, where tabs must keep their sides apart: some letters run the other way. */
  readonly direction?: 'ltr' | 'rtl'
  /** The texts of a paragraph from right to left that run the other way together with their signs, by their ids. */
  readonly foreign?: ReadonlySet<string>
  /** The place of a single space that ends the paragraph. */
  readonly hangsFrom?: number
  /** Room between East Asian and other letters: places to points before the character there. */
  readonly gaps?: ReadonlyMap<number, number>
  /** Pixels that East Asian marks give up of their room, by their places. */
  readonly punctuation?: ReadonlyMap<number, number>
  /** Page numbers in a table of contents lead where their line leads. */
  readonly isInLink?: boolean
  readonly column: ObjectColumn
  /** Takes objects that stand beside the text: they begin with their paragraph, wherever their anchor is. */
  readonly floating?: VNode[]
  /** Inside deleted text, which has no places of its own. */
  readonly length?: 0
  /** The line through deleted text, as a style. Letters draw it themselves: it lies where their own font has it. */
  readonly struck?: string
  /** How an object that stands beside the text shows the tracked change that it is part of. */
  readonly changed?: Readonly<Record<string, string | undefined>>
}
