import {
  type ParagraphBlock,
  type ParagraphFormat,
  paragraphStyleId,
  resolveParagraphFormats,
  type TableBlock,
  type WordBlock,
  type WordDocument,
  type WordStyle,
} from '@/word/model'

/** Which spaces of a paragraph are dropped. */
export interface SpacingSuppression {
  readonly spaceBeforePt?: boolean
  readonly spaceAfterPt?: boolean
  /** Space after the paragraph before it, where both spaces add up. */
  readonly previousAfterPt?: number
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
    this.set(id, { ...this.get(id), ...entry })
  }
}

/** Neighbouring cells of a plain row drop space like paragraphs that follow each other. */
export function crossCellContextualSpacing(table: TableBlock, styles: readonly WordStyle[]): SpacingSuppressions {
  const found = new Suppressions()
  for (const { cells, gridBefore, gridAfter, revision } of table.rows) {
    const isPlain =
      cells.length === (table.columns?.length ?? 0) &&
      !gridBefore &&
      !gridAfter &&
      !revision &&
      cells.every((cell) => (cell.columnSpan ?? 1) === 1 && (cell.rowSpan ?? 1) === 1 && !cell.revision)
    if (!isPlain) continue
    for (const [index, cell] of cells.slice(1).entries()) {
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

interface Rules {
  readonly styles: readonly WordStyle[]
  readonly formatOf: FormatOf
  /** Word 2010 and older may keep the space of paragraphs of one style in cells. */
  readonly allowsSameStyleSpace: boolean
  /** Spaces of neighbours add up, instead of the larger one counting. */
  readonly isAdditive: boolean
}

const cellMaps = new WeakMap<TableBlock, { key: readonly unknown[]; map: SpacingSuppressions }>()

/** The spaces that a document drops, by paragraph, also in cells. */
export function spacingSuppressions(document: WordDocument, formatOf?: FormatOf): SpacingSuppressions {
  const { blocks, styles, settings } = document
  const given = (settings ?? {}) as Readonly<Record<string, unknown>>
  const mode = typeof given.compatibilityMode === 'number' ? given.compatibilityMode : 12
  return suppressionsIn(blocks, false, {
    styles,
    formatOf: formatOf ?? ((paragraph) => resolveParagraphFormats(styles, paragraph).paragraphFormat),
    allowsSameStyleSpace: mode < 15 && given.allowSpaceOfSameStyleInTable === true,
    isAdditive: given.doNotUseHTMLParagraphAutoSpacing === true,
  })
}

function suppressionsIn(blocks: readonly WordBlock[], isCell: boolean, rules: Rules): Suppressions {
  const found = new Suppressions()
  for (const [index, block] of blocks.entries()) {
    if (block.type === 'table') for (const [id, entry] of suppressionsOfTable(block, rules)) found.add(id, entry)
    if (block.type !== 'paragraph') continue
    const format = rules.formatOf(block)
    const previous = blocks[index - 1]
    if (index === 0 && format.autoSpaceBefore) found.add(block.id, { spaceBeforePt: true })
    // The only paragraph of a cell ends with it.
    if (isCell && blocks.length === 1 && format.autoSpaceAfter) found.add(block.id, { spaceAfterPt: true })
    if (previous?.type === 'table' && !isCell && format.autoSpaceBefore) found.add(block.id, { spaceBeforePt: true })
    if (previous?.type === 'paragraph') suppressBetween(previous, block, isCell, rules, found)
  }
  return found
}

function suppressBetween(
  previous: ParagraphBlock,
  next: ParagraphBlock,
  isCell: boolean,
  { styles, formatOf, allowsSameStyleSpace, isAdditive }: Rules,
  found: Suppressions,
): void {
  const countsStyles = !isCell || !allowsSameStyleSpace
  const { after, before } = pairSpacingSuppression(previous, next, styles, formatOf, countsStyles)
  if (after) found.add(previous.id, { spaceAfterPt: true })
  if (before) found.add(next.id, { spaceBeforePt: true })
  const { spaceAfterPt = 0 } = formatOf(previous)
  const isKept = !found.get(previous.id)?.spaceAfterPt && !found.get(next.id)?.spaceBeforePt
  if (isAdditive && isKept && spaceAfterPt > 0 && (formatOf(next).spaceBeforePt ?? 0) > 0) {
    found.add(next.id, { previousAfterPt: spaceAfterPt })
  }
}

function suppressionsOfTable(table: TableBlock, rules: Rules): SpacingSuppressions {
  const key = [rules.styles, rules.allowsSameStyleSpace, rules.isAdditive]
  const known = cellMaps.get(table)
  if (known?.key.every((part, index) => part === key[index])) return known.map
  const map = new Suppressions()
  for (const cell of table.rows.flatMap(({ cells }) => cells)) {
    for (const [id, entry] of suppressionsIn(cell.blocks, true, rules)) map.add(id, entry)
  }
  if (!rules.allowsSameStyleSpace) {
    for (const [id, entry] of crossCellContextualSpacing(table, rules.styles)) map.add(id, entry)
  }
  cellMaps.set(table, { key, map })
  return map
}
