/*
 * Answers what formatting a selection has, for a caret, a range or parts of a table. Table styles
 * are first laid on the document, then the formats of runs are resolved against their paragraph
 * and its styles, and at last many records are reduced to the values they share. A caret skips
 * that reduction and reports the resolved formats directly. Font sizes take the same first steps
 * but are kept as separate stretches, while looking up a letter needs the plain text alone.
 */
import { isEqual } from '@/schema'
import type { ParagraphBlock, TableBlock, WordBlock } from '../records/block'
import type { WordDocument } from '../records/document'
import { WordEditorError } from '../error'
import type { LineHeightRule, ParagraphFormat, TextFormat } from '../records/format'
import { FONT_SLOTS, fontsByScript } from '../looks/chosen-font'
import { mergeFormats } from '../looks/merge-formats'
import type { TextRange, WordSelection } from '../records/position'
import { coveredParagraphs, orderSelection, paragraphSelectionSpan } from '../text/selection'
import { collectTextSpans, formatAtOffset, formatRuns, formatsInRange } from '../text/span'
import { paragraphText } from '../text/text'
import {
  lineHeightRule,
  outlineLevelOf,
  paragraphStyleId,
  resolveParagraphFormats,
  resolveRunTextFormat,
  resolveStyle,
} from '../looks/style-cascade'
import { projectDocumentTableStyles } from '../looks/table-projection'
import { findParagraph, findTable, findTopLevelBlock, walkBlocks } from '../text/walk'

export type SelectionFormat = TextFormat &
  Omit<ParagraphFormat, 'listLevel' | 'outlineLevel'> & {
    readonly styleId?: string
    readonly listLevel?: number
    /**
     * Null when no selected paragraph has an outline level of its own; undefined when they differ.
     */
    readonly outlineLevel?: number | null
    /** In the place of `lineSpacing`. */
    readonly lineHeightRule?: LineHeightRule
  }

/**
 * Keys compared between runs. Direction is absent, since runs and paragraphs both have one and the
 * paragraph's is meant. A key in neither list isn't reported for a range or a table.
 */
const TEXT_KEYS = [
  'characterStyleId',
  'fontFamily',
  'fontSizePt',
  'bold',
  'italic',
  'underline',
  'strikethrough',
  'doubleStrikethrough',
  'superscript',
  'subscript',
  'color',
  'highlight',
  'language',
  '__eastAsianLanguage',
  'hidden',
  'effects',
  'allCaps',
  'smallCaps',
] as const satisfies readonly (keyof TextFormat)[]

const PARAGRAPH_KEYS = [
  'alignment',
  'leftIndentPt',
  'rightIndentPt',
  'firstLineIndentPt',
  '__firstLineIndentChars',
  'spaceBeforePt',
  'spaceAfterPt',
  'lineSpacing',
  'lineHeightRule',
  'styleId',
  'listType',
  'listLevel',
  'keepWithNext',
  'keepLinesTogether',
  'pageBreakBefore',
  'suppressLineNumbers',
  'widowControl',
  'kinsoku',
  'rightToLeft',
  'contextualSpacing',
  'borderPreset',
  'shading',
  'tabStops',
  'outlineLevel',
] as const

/**
 * How the selection is formatted, styles included. For a caret, all that applies to text typed there; for a range, the
 * values that everything in it shares.
 */
export function selectionFormat(document: WordDocument, selection: WordSelection | null): SelectionFormat {
  if (!selection) return {}
  const { anchor, focus, kind } = selection
  // Within one block it is enough to project what stands round it, which spares the work for the
  // rest of the document. A range over several paragraphs needs them all.
  const projected = styledDocument(document, anchor.blockId === focus.blockId ? anchor.blockId : undefined)
  const { styles } = projected
  if (kind === 'table') return tableFormat(projected, anchor.blockId, new Set(selection.objectIds))
  const paragraph = findParagraph(projected, anchor.blockId)
  if (!paragraph) return {}
  // Every run is resolved against its own paragraph, as the same run can look different under
  // another paragraph style.
  const textFormat = (own: ParagraphBlock, run: TextFormat) =>
    resolveRunTextFormat(styles, run, resolveParagraphFormats(styles, own).textFormat)
  if (anchor.blockId === focus.blockId) {
    const [start, end] = [Math.min(anchor.offset, focus.offset), Math.max(anchor.offset, focus.offset)]
    if (start === end) {
      // Text says itself which way it runs; here it's the paragraph's lines that count.
      const { rightToLeft: _, ...run } = textFormat(paragraph, formatAtOffset(paragraph, start))
      // The order counts: the facts come last, so that a line height rule can blank out the line
      // spacing from the paragraph's format.
      return {
        ...resolveParagraphFormats(styles, paragraph).paragraphFormat,
        ...run,
        ...paragraphFacts(projected, paragraph),
      }
    }
    const runs = formatsInRange(paragraph, start, end).map((run) => textFormat(paragraph, run))
    return commonFormat(runs, [paragraphRecord(projected, paragraph)])
  }
  // A WordEditorError while the range is put in order doesn't reach the caller: the answer is then
  // that of the anchor's place alone. Other errors are passed on.
  try {
    const ordered = orderSelection(projected, selection)
    const covered = coveredParagraphs(ordered)
    const runs = covered.flatMap((one, index) => {
      // Spans are asked for by the place in the ordered list, not in the covered part, hence the
      // added start.
      const { start, end } = paragraphSelectionSpan(ordered, ordered.startIndex + index)
      return formatsInRange(one, start, end).map((run) => textFormat(one, run))
    })
    return commonFormat(
      runs,
      covered.map((one) => paragraphRecord(projected, one)),
    )
  } catch (error) {
    if (!(error instanceof WordEditorError)) throw error
    const run = textFormat(paragraph, formatAtOffset(paragraph, anchor.offset))
    return commonFormat([run], [paragraphRecord(projected, paragraph)])
  }
}

/** Stretches of the selected text with one size each, from the start on. */
export function selectedFontSizes(
  document: WordDocument,
  selection: WordSelection,
): { range: TextRange; pt: number }[] {
  const projected = styledDocument(document, undefined)
  const { styles } = projected
  // The defaults take in the whole paragraph, as is wanted for table cells.
  function sizes(paragraph: ParagraphBlock, from = 0, to = Infinity) {
    const { textFormat } = resolveParagraphFormats(styles, paragraph)
    const at = (offset: number) => ({ blockId: paragraph.id, offset })
    const stretches: { range: TextRange; pt: number }[] = []
    for (const { start, end, format } of formatRuns(paragraph.children)) {
      // Cuts a run to the selection: 0-3 with a selection from 2 gives 2-3. A run outside it ends
      // up with first at or past last and is dropped, as is one without a size.
      const [first, last] = [Math.max(start, from), Math.min(end, to)]
      const pt = first < last ? resolveRunTextFormat(styles, format, textFormat).fontSizePt : undefined
      if (pt === undefined) continue
      const before = stretches.at(-1)
      // Whoever changes all of a paragraph at once changes its number, too.
      const goesOn = before?.pt === pt && before.range.focus.offset === first
      const anchor = goesOn ? before.range.anchor : at(first)
      // Index -1 replaces the last stretch by the longer one, so 0-3 and 3-6 of 12 pt become 0-6.
      // At the length there is nothing to remove, and the stretch is added.
      stretches.splice(goesOn ? -1 : stretches.length, 1, { range: { anchor, focus: at(last) }, pt })
    }
    return stretches
  }
  if (selection.kind === 'table') {
    const table = findTable(projected, selection.anchor.blockId)
    return table ? selectedParagraphs(table, new Set(selection.objectIds)).flatMap((one) => sizes(one)) : []
  }
  const ordered = orderSelection(projected, selection)
  // The end index is included. Stretches are built per paragraph, so none crosses from one into
  // the next.
  return ordered.paragraphs.slice(ordered.startIndex, ordered.endIndex + 1).flatMap((paragraph, index) => {
    const { start, end } = paragraphSelectionSpan(ordered, ordered.startIndex + index)
    return sizes(paragraph, start, end)
  })
}

/** A letter of the selection, or the one that a caret stands behind; nothing where there is no text. */
export function letterAt(document: WordDocument, { anchor, focus }: WordSelection): string {
  const paragraph = findParagraph(document, anchor.blockId)
  const text = paragraph ? paragraphText(paragraph) : ''
  // Over several paragraphs just the anchor's is searched, from the anchor on; if only blanks
  // follow, its first letter serves.
  if (anchor.blockId !== focus.blockId) return /\S/u.exec(text.slice(anchor.offset))?.[0] ?? text.trimStart().charAt(0)
  const [start, end] = [Math.min(anchor.offset, focus.offset), Math.max(anchor.offset, focus.offset)]
  if (start < end) return /\S/u.exec(text.slice(start, end))?.[0] ?? ''
  // Spaces before the caret are skipped: behind "ab  " the answer is "b". With no letter before
  // it, the paragraph's first one is taken.
  return text.slice(0, start).trimEnd().slice(-1) || text.trimStart().charAt(0)
}

type Styled = Pick<WordDocument, 'blocks' | 'styles' | 'tableStyles'>

/** The document with its table styles laid on: all of it, or only what stands round one paragraph. */
function styledDocument(document: WordDocument, onlyBlockId: string | undefined): Styled {
  const { styles, tableStyles } = document
  if (onlyBlockId === undefined) return projectDocumentTableStyles(document)
  const top = findTopLevelBlock(document, onlyBlockId)
  // An unknown id leaves no blocks, so the later lookup finds nothing and the format comes out
  // empty.
  return projectDocumentTableStyles({ styles, tableStyles, blocks: top ? [top] : [] })
}

function tableFormat(document: Styled, tableId: string, ids: ReadonlySet<string>): SelectionFormat {
  const table = findTable(document, tableId)
  const paragraphs = table ? selectedParagraphs(table, ids) : []
  if (paragraphs.length === 0) return {}
  const { styles } = document
  const runs = paragraphs.flatMap((paragraph) => {
    const spans = collectTextSpans(paragraph.children)
    // A paragraph without text still has a say through the format at its start, so an empty cell
    // can keep a value from being shared.
    const own = spans.length > 0 ? spans.map((span) => span.format) : [formatAtOffset(paragraph, 0)]
    const { textFormat } = resolveParagraphFormats(styles, paragraph)
    return own.map((run) => resolveRunTextFormat(styles, run, textFormat))
  })
  return commonFormat(
    runs,
    paragraphs.map((paragraph) => paragraphRecord(document, paragraph)),
  )
}

/** Those of all cells when the table itself is all that is selected. */
function selectedParagraphs({ id, rows }: TableBlock, ids: ReadonlySet<string>): ParagraphBlock[] {
  const paragraphs: ParagraphBlock[] = []
  // No ids at all also mean the whole table. If the table's id comes with others, the others
  // decide.
  const isWhole = ids.size === 0 || (ids.size === 1 && ids.has(id))
  const visit = (block: WordBlock) => void (block.type === 'paragraph' && paragraphs.push(block))
  for (const row of rows) {
    // One test per cell, so a cell chosen both by itself and by its row is visited once.
    for (const cell of row.cells) if (isWhole || ids.has(row.id) || ids.has(cell.id)) walkBlocks(cell.blocks, visit)
  }
  return paragraphs
}

/** What a paragraph says beside its format. */
function paragraphFacts({ styles }: Styled, paragraph: ParagraphBlock) {
  const listLevel = paragraph.listLevel ?? paragraph.format.listLevel
  const rule = lineHeightRule(paragraph, resolveParagraphFormats(styles, paragraph).paragraphFormat)
  // A line spacing of undefined is set on purpose: spread over another format, it hides the
  // spacing there, and the rule speaks for it.
  return {
    ...(rule && { lineHeightRule: rule, lineSpacing: undefined }),
    styleId: paragraphStyleId(paragraph, styles),
    ...(listLevel !== undefined && { listLevel }),
    outlineLevel: outlineLevelOf(paragraph) ?? null,
  }
}

function paragraphRecord(document: Styled, paragraph: ParagraphBlock): Partial<SelectionFormat> {
  const facts = paragraphFacts(document, paragraph)
  const style = resolveStyle(document.styles, facts.styleId)?.paragraphFormat
  // The paragraph's own format is merged after its style's, and the facts overlay both.
  return { ...mergeFormats<ParagraphFormat>(style, paragraph.format), ...facts } as Partial<SelectionFormat>
}

/**
 * Brings the records down to one. Two runs, one bold and one not, give undefined for bold; with no
 * runs, all the text keys are undefined.
 */
function commonFormat(runs: readonly TextFormat[], paragraphs: readonly Partial<SelectionFormat>[]): SelectionFormat {
  const shared = <Item extends object>(items: readonly Item[], key: keyof Item) =>
    items.every((item) => isEqual(item[key], items[0]![key])) ? items[0]?.[key] : undefined
  // Fonts are compared script by script, so one script's font can be reported although another's
  // differs.
  const fonts = runs.map(fontsByScript)
  const fontSlots = Object.fromEntries(
    FONT_SLOTS.flatMap((slot) => {
      const font = shared(fonts, slot)
      return font === undefined ? [] : [[slot, font]]
    }),
  )
  return Object.fromEntries([
    ...TEXT_KEYS.map((key) => [key, shared(runs, key)]),
    ['fontSlots', Object.keys(fontSlots).length > 0 ? fontSlots : undefined],
    ...PARAGRAPH_KEYS.map((key) => [key, shared(paragraphs, key)]),
  ]) as SelectionFormat
}
