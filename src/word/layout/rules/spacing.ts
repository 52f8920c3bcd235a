/*
 * Decides which spaces before and after paragraphs are dropped. One function judges two paragraphs
 * that follow each other and answers with a flag for each side of the gap; the other walks a
 * table's rows and collects entries by paragraph id for cells that stand side by side. Both
 * compare styles through `paragraphStyleId`, but the first takes its formats from the caller's
 * `formatOf`, while the second resolves them itself.
 */
import {
  type ParagraphBlock,
  type ParagraphFormat,
  paragraphStyleId,
  resolveParagraphFormats,
  type TableBlock,
  type WordStyle,
} from '@/word/model'

/** Which spaces of a paragraph are dropped. */
export interface SpacingSuppression {
  readonly spaceBeforePt?: boolean
  readonly spaceAfterPt?: boolean
}

export type SpacingSuppressions = ReadonlyMap<string, SpacingSuppression>

type FormatOf = (paragraph: ParagraphBlock) => ParagraphFormat

/** Space between items of one list, and between paragraphs of one style that ask for none. */
export function pairSpacingSuppression(
  previous: ParagraphBlock,
  next: ParagraphBlock,
  styles: readonly WordStyle[],
  formatOf: FormatOf,
  countsStyles = true,
): { after: boolean; before: boolean } {
  // Two paragraphs without numbering must not count as one list, though their missing ids are
  // equal.
  const isSameList = !!previous.numbering?.id && previous.numbering.id === next.numbering?.id
  const isSameStyle = countsStyles && paragraphStyleId(previous, styles) === paragraphStyleId(next, styles)
  if (!isSameList && !isSameStyle) return { after: false, before: false }
  const [above, below] = [formatOf(previous), formatOf(next)]
  return {
    after: (isSameList && !!above.autoSpaceAfter) || (isSameStyle && !!above.contextualSpacing),
    before: (isSameList && !!below.autoSpaceBefore) || (isSameStyle && !!below.contextualSpacing),
  }
}

class Suppressions extends Map<string, SpacingSuppression> {
  /** Later rules add to an entry. */
  add(id: string, entry: SpacingSuppression): void {
    // A single paragraph in a middle cell is the right one of a pair and then the left one of the
    // next, so its `spaceBeforePt` must survive when `spaceAfterPt` comes.
    this.set(id, { ...this.get(id), ...entry })
  }
}

/** Neighbouring cells of a plain row drop space like paragraphs that follow each other. */
export function crossCellContextualSpacing(table: TableBlock, styles: readonly WordStyle[]): SpacingSuppressions {
  const found = new Suppressions()
  for (const { cells, gridBefore, gridAfter, revision } of table.rows) {
    // With one unspanned cell for each column, neighbours in the array are neighbours in the grid,
    // too.
    const isPlain =
      cells.length === (table.columns?.length ?? 0) &&
      !gridBefore &&
      !gridAfter &&
      !revision &&
      cells.every((cell) => (cell.columnSpan ?? 1) === 1 && (cell.rowSpan ?? 1) === 1 && !cell.revision)
    if (!isPlain) continue
    for (const [index, cell] of cells.slice(1).entries()) {
      // `slice(1)` restarts the count at 0, so `index` points to the cell left of `cell`.
      const left = cells[index]!.blocks.at(-1)
      const [right] = cell.blocks
      if (left?.type !== 'paragraph' || right?.type !== 'paragraph') continue
      if (paragraphStyleId(left, styles) !== paragraphStyleId(right, styles)) continue
      const [above, below] = [left, right].map((one) => resolveParagraphFormats(styles, one).paragraphFormat)
      if (above!.contextualSpacing && (above!.spaceAfterPt ?? 0) > 0) found.add(left.id, { spaceAfterPt: true })
      if (below!.contextualSpacing && (below!.spaceBeforePt ?? 0) > 0) found.add(right.id, { spaceBeforePt: true })
    }
  }
  return found
}
