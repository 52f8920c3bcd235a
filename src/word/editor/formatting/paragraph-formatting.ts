import {
  coveredParagraphs,
  type DocxCommand,
  findTable,
  formatRuns,
  type LineHeightRule,
  mapParagraphs,
  orderSelection,
  type ParagraphBlock,
  type ParagraphFormat,
  paragraphsOf,
  selectionFormat,
  type TableBlock,
  type TextFormat,
  walkBlocks,
  type WordDocument,
  type WordSelection,
} from '@/word/model'
import { paragraphsJoinedWith, shownParagraphs } from '@/word/layout'
import { revisionsViewFor } from '@/word/render'
import type { DocxEditorController } from '../editor-context'

/** Direct formatting to give to paragraphs: null takes a value away. */
export type ParagraphPatch = DocxCommand<'paragraph.format'>['format']

/** What the selected text and paragraphs have in common. */
export type SelectionFormat = TextFormat &
  ParagraphFormat & { readonly styleId?: string; readonly lineHeightRule?: LineHeightRule }

const paragraphsIn = (blocks: readonly { readonly type: string }[]): ParagraphBlock[] =>
  blocks.flatMap((block) =>
    block.type === 'paragraph'
      ? [block as ParagraphBlock]
      : block.type === 'table'
        ? (block as TableBlock).rows.flatMap((row) => row.cells.flatMap((cell) => paragraphsIn(cell.blocks)))
        : [],
  )

/** The paragraphs of selected cells and rows; those of the whole table when only that is selected. */
export function tableSelectionParagraphs(document: WordDocument, selection: WordSelection): ParagraphBlock[] {
  const table = findTable(document, selection.anchor.blockId)
  if (!table) return []
  const ids = new Set(selection.objectIds)
  const isWhole = ![...ids].some((id) => id !== table.id)
  return table.rows.flatMap((row) =>
    row.cells.flatMap((cell) => (isWhole || ids.has(row.id) || ids.has(cell.id) ? paragraphsIn(cell.blocks) : [])),
  )
}

/** The paragraphs that the selection covers, in reading order. */
export function selectionParagraphs(document: WordDocument, selection: WordSelection | null): ParagraphBlock[] {
  if (!selection || selection.kind === 'object') return []
  if (selection.kind === 'table') return tableSelectionParagraphs(document, selection)
  const all = paragraphsOf(document)
  const hasBoth = [selection.anchor, selection.focus].every(({ blockId }) => all.some(({ id }) => id === blockId))
  if (!hasBoth) return all.filter(({ id }) => id === selection.anchor.blockId)
  return [...coveredParagraphs(orderSelection(document, selection))]
}

/** The selection's format; a caret's paragraph counts as it is shown, with the look of the one that a change joins it to. */
export function shownFormat(document: WordDocument, selection: WordSelection, view: string): SelectionFormat {
  const { anchor, focus } = selection
  const [first] = anchor.blockId === focus.blockId ? paragraphsJoinedWith(document, anchor.blockId, view) : []
  if (!first || first.id === anchor.blockId) return selectionFormat(document, selection) as SelectionFormat
  const blocks = mapParagraphs(document.blocks, (one) =>
    one.id === anchor.blockId ? { ...first, id: one.id, children: one.children } : one,
  )
  return selectionFormat({ ...document, blocks }, selection) as SelectionFormat
}

const LOOKS_OF_STYLES = [
  'fontFamily',
  'fontSizePt',
  'bold',
  'italic',
  'underline',
  'color',
  'allCaps',
  'smallCaps',
  'shading',
  'characterSpacingPt',
] as const

/**
 * A paragraph takes the look of a style that is chosen for it: what most of its letters have of their own goes, as the
 * size and colour of a web page, and its own ground and borders. What sets single words apart stays.
 */
export function yieldToStyle(paragraph: ParagraphBlock): DocxCommand[] {
  const { shading, borderPreset } = paragraph.format
  const hasBox = shading !== undefined || borderPreset !== undefined || paragraph.__paragraphBorders !== undefined
  const withoutBox: DocxCommand = {
    type: 'paragraph.format',
    blockIds: [paragraph.id],
    format: { shading: null, borderPreset: null },
  }
  return [...(hasBox ? [withoutBox] : []), ...lettersLikeStyle(paragraph)]
}

function lettersLikeStyle({ id, children }: ParagraphBlock): DocxCommand[] {
  const rangeOf = (start: number, end: number) => ({
    anchor: { blockId: id, offset: start },
    focus: { blockId: id, offset: end },
  })
  const without = (names: readonly string[]) => Object.fromEntries(names.map((name) => [name, null]))
  const runs = formatRuns(children).filter(({ format }) => format.characterStyleId === undefined)
  if (runs.length === 0) return [{ type: 'text.format', range: rangeOf(0, 0), format: without(LOOKS_OF_STYLES) }]
  const letters = runs.reduce((sum, { start, end }) => sum + end - start, 0)
  const usual = LOOKS_OF_STYLES.map((name) => {
    const counts = new Map<unknown, number>()
    for (const { start, end, format } of runs) {
      counts.set(format[name], (counts.get(format[name]) ?? 0) + end - start)
    }
    return [name, [...counts].find(([value, count]) => value !== undefined && count * 2 > letters)?.[0]] as const
  })
  return runs.flatMap(({ start, end, format }): DocxCommand[] => {
    const names = usual.flatMap(([name, value]) => (value !== undefined && format[name] === value ? [name] : []))
    return names.length > 0 ? [{ type: 'text.format', range: rangeOf(start, end), format: without(names) }] : []
  })
}

/** Which of the tracked changes the pages show. */
export const revisionsViewOf = (editor: Pick<DocxEditorController, 'revisionDisplayMode' | 'revisionMarkup'>) =>
  revisionsViewFor(editor.revisionDisplayMode.value, editor.revisionMarkup.value)

export interface ParagraphFormatting {
  selectedParagraphIds(): readonly string[]
  applyParagraphFormat(format: ParagraphPatch): void
  /** Gives the selected paragraphs a style, and its look. */
  applyParagraphStyle(styleId: string): void
  selectParagraphAlignment(alignment: string): void
  /** Which way the selected lines run, or the columns of a table that is selected as a whole. */
  runsRightToLeft(): boolean
  /** Which way lines run. Tables that are selected as a whole go along, their columns as well. */
  turnParagraphs(rightToLeft: boolean): void
  /** Moves each paragraph by some points; never beyond the margin. */
  adjustIndent(step: number): void
}

export function useDocxParagraphFormatting(
  editor: Pick<
    DocxEditorController,
    | 'snapshot'
    | 'selectionFormat'
    | 'applyChange'
    | 'applyChanges'
    | 'styles'
    | 'revisionDisplayMode'
    | 'revisionMarkup'
  >,
): ParagraphFormatting {
  const selectedParagraphIds = () => {
    const chosen = editor.styles.state.styleSelectionBlockIds.value
    if (chosen.length) return [...chosen]
    const { document, selection } = editor.snapshot.value
    const paragraphs = selectionParagraphs(document, selection)
    return shownParagraphs(document, paragraphs, revisionsViewOf(editor)).map(({ id }) => id)
  }
  function applyParagraphFormat(format: ParagraphPatch) {
    const blockIds = selectedParagraphIds()
    if (blockIds.length) editor.applyChange({ type: 'paragraph.format', blockIds, format })
  }
  return {
    selectedParagraphIds,
    applyParagraphFormat,
    applyParagraphStyle(styleId) {
      const { document } = editor.snapshot.value
      const blockIds = selectedParagraphIds()
      const chosen = new Set(blockIds)
      if (blockIds.length === 0) return
      editor.applyChanges([
        { type: 'paragraph.format', blockIds, format: { styleId } },
        ...paragraphsOf(document).flatMap((one) => (chosen.has(one.id) ? yieldToStyle(one) : [])),
      ])
    },
    selectParagraphAlignment(alignment) {
      const { alignment: now, rightToLeft } = editor.selectionFormat.value
      const isThere = selectedParagraphIds().length === 1 && alignment === (now ?? (rightToLeft ? 'right' : 'left'))
      if (!isThere) applyParagraphFormat({ alignment })
    },
    runsRightToLeft() {
      const { document, selection } = editor.snapshot.value
      const table = selection?.kind === 'table' ? findTable(document, selection.anchor.blockId) : undefined
      const chosen = new Set(table && selectedParagraphIds())
      const isWhole = table && paragraphsIn([table]).every(({ id }) => chosen.has(id))
      return isWhole ? table.style?.direction === 'rtl' : editor.selectionFormat.value.rightToLeft === true
    },
    turnParagraphs(rightToLeft) {
      const { document, selection } = editor.snapshot.value
      const blockIds = selectedParagraphIds()
      const chosen = new Set(blockIds)
      const commands: DocxCommand[] = [{ type: 'paragraph.format', blockIds, format: { rightToLeft } }]
      if (blockIds.length === 0) return
      walkBlocks(document.blocks, (block) => {
        if (block.type !== 'table') return
        const within = paragraphsIn([block])
        // The caret in a table's only cell selects no table.
        const isWhole = within.every(({ id }) => chosen.has(id))
        if (!isWhole || (selection?.kind !== 'table' && chosen.size === within.length)) return
        const { direction: _, ...style } = block.style ?? {}
        const turned = { ...style, ...(rightToLeft && { direction: 'rtl' }) }
        commands.push({ type: 'table.format', tableId: block.id, format: { style: turned } })
      })
      editor.applyChanges(commands)
    },
    adjustIndent(step) {
      const { document } = editor.snapshot.value
      const changes = selectedParagraphIds().flatMap((blockId): DocxCommand[] => {
        const start = { blockId, offset: 0 }
        const { leftIndentPt = 0 } = selectionFormat(document, { anchor: start, focus: start }) as SelectionFormat
        const next = Math.max(0, leftIndentPt + step)
        return next === leftIndentPt
          ? []
          : [{ type: 'paragraph.format', blockIds: [blockId], format: { leftIndentPt: next } }]
      })
      if (changes.length > 0) editor.applyChanges(changes)
    },
  }
}
