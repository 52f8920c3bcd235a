/*
 * Keeps one mutable rendering record in step with the canvas's properties, for the drawn blocks to
 * share. The record is built once, then watchers write into it field by field; they run at once
 * when they are set up, so it is already filled when it is returned. Sets and maps that are built
 * anew are compared by content before they replace the old ones. The watchers are never stopped by
 * hand: they belong to the effect scope of the caller, so this has to be called within one.
 */
import { onScopeDispose, type ShallowRef, watch } from 'vue'
import { useEditorI18n } from '@/ui/base'
import { createBlankDocument, findTable, numberNotes, tableCellGrid, type WordSelection } from '@/word/model'
import { currentFontEpoch, onFontsLoaded } from '@/word/layout'
import {
  createWordRendering,
  defaultReviewDisplay,
  revisionsViewFor,
  showDocument,
  type TableSelection,
  useAuthorColors,
  type WordRendering,
} from '@/word/render'
import type { WordCanvasProps } from './canvas-props'
import { canvasTexts } from './texts'

/**
 * One shared empty set, so that selections without objects need no new one.
 */
const NONE: ReadonlySet<string> = new Set()

/**
 * With equal sizes, looking one way is enough: a set has no duplicates that could hide a missing
 * id.
 */
const sameIds = (a: ReadonlySet<string>, b: ReadonlySet<string>) => a.size === b.size && [...a].every((id) => b.has(id))
const sameEntries = (a: ReadonlyMap<string, string>, b: ReadonlyMap<string, string>) =>
  a.size === b.size && [...a].every(([id, value]) => b.get(id) === value)

/**
 * Gives undefined without a document or when the anchor is in no table. The table's own id is
 * dropped first, so a selection that names only the table leaves no ids and takes all cells. If a
 * row's id is left, as in [table, row], no cell matches by itself; the row contributes its cells
 * and the kind becomes 'row'.
 */
function selectedCells({ document }: Readonly<WordCanvasProps>, selection: WordSelection): TableSelection | undefined {
  const table = document && findTable(document, selection.anchor.blockId)
  if (!table) return undefined
  const ids = new Set(selection.objectIds?.filter((id) => id !== table.id))
  const cells = tableCellGrid(table)
    .map(({ cell }) => cell.id)
    .filter((id) => ids.size === 0 || ids.has(id))
  const rows = table.rows.filter(({ id }) => ids.has(id)).flatMap((row) => row.cells.map(({ id }) => id))
  return { tableId: table.id, kind: rows.length ? 'row' : 'cell', cellIds: new Set([...cells, ...rows]) }
}

/**
 * What the drawn blocks share, kept up to date with the canvas's properties. A value that means the same stays the same
 * record, so that nothing is drawn again for it. `footnotePages` tells the pages of footnotes that are numbered by them.
 */
export function useCanvasRendering(
  props: Readonly<WordCanvasProps>,
  exporting: boolean,
  footnotePages: Readonly<ShallowRef<ReadonlyMap<string, number>>>,
): WordRendering {
  // The record needs a document from the start, so a blank one stands in until there is one.
  // `exporting` is read here and below as a plain value and can't change later.
  const rendering = createWordRendering(props.document ?? createBlankDocument(''), { exporting })
  const follow = <Key extends keyof WordRendering>(key: Key, value: () => WordRendering[Key]) =>
    watch(value, (next) => (rendering[key] = next), { immediate: true })

  watch(
    [() => props.document, footnotePages],
    ([document, pages]) => {
      // Without a document the record keeps the one shown last, with its labels.
      if (!document) return
      showDocument(rendering, document)
      const { footnote, endnote } = numberNotes(document, (id) => pages.get(id))
      const labels = new Map([...footnote, ...endnote])
      // This also runs when only the pages of the footnotes change, which often leaves the labels
      // as they were. Replacing the map then would have blocks drawn again for nothing.
      if (!sameEntries(labels, rendering.noteLabels)) rendering.noteLabels = labels
    },
    { immediate: true },
  )
  const i18n = useEditorI18n(canvasTexts)
  follow('commentLabel', () => i18n.value.t('docx.canvas.comment'))
  follow('readonly', () => props.mode === 'readonly')
  follow('revisionsView', () =>
    revisionsViewFor(props.revisionDisplayMode ?? 'simple', props.revisionMarkup ?? defaultReviewDisplay.preferences),
  )
  follow('marksChangedLines', () => props.revisionDisplayMode === 'simple')
  const authorColors = useAuthorColors()
  follow('review', () => ({
    preferences: props.revisionMarkup ?? defaultReviewDisplay.preferences,
    authorColors: authorColors.value,
  }))
  // The spread reads each flag, so a change inside a reactive object is noticed too. Without the
  // property the earlier marks stay.
  watch(
    () => props.nonPrinting && { ...props.nonPrinting },
    (marks) => marks && (rendering.nonPrinting = marks),
    { immediate: true },
  )
  follow('fontLineMetrics', () => props.fontLineMetrics)
  // Loaded fonts are no property, so they are heard of by a callback, which has to be taken back
  // with the scope.
  onScopeDispose(onFontsLoaded(() => (rendering.fontEpoch = currentFontEpoch())))
  follow('extendedCharts', () => props.extendedCharts)
  follow('editedEquationId', () => props.equationCaret?.mathId)
  follow('mathViewMode', () => props.mathViewMode ?? 'professional')
  follow('contentControlPresentation', () => props.contentControlPresentation)
  // The source is read out here and not in the inner function, so that changing it gives a new
  // function and cells are painted again.
  follow('cellPaint', () => {
    const { cellPaint, contentControlSource: source = 'current' } = props
    return cellPaint && ((request) => cellPaint({ ...request, source }))
  })
  follow('showsControlFrames', () => props.showContentControlAppearance !== false && !exporting)
  follow('selectedContentControlId', () => props.selectedContentControlId ?? undefined)
  follow('activeGeneratedListId', () => props.activeGeneratedListId ?? undefined)
  follow('cropPictureId', () => props.cropPictureId ?? undefined)
  watch(
    () => props.pictureUrl,
    (url) => url && (rendering.pictureUrl = (picture) => url(picture, picture.partPath)),
    { immediate: true },
  )
  watch(
    () => props.selection,
    (selection) => {
      const ids = selection?.kind === 'object' ? new Set(selection.objectIds) : NONE
      if (!sameIds(ids, rendering.selectedObjectIds)) rendering.selectedObjectIds = ids
      const cells = selection?.kind === 'table' ? selectedCells(props, selection) : undefined
      // Each table selection makes a new record; only going from none to none writes nothing.
      if (cells || rendering.tableSelection) rendering.tableSelection = cells
    },
    { immediate: true },
  )
  return rendering
}
