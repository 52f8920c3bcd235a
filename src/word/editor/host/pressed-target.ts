/*
 * Decides what a menu opened at an element is about, by trying the candidates in a fixed order and
 * returning the first that fits. Revisions come first, then headers and footers, generated lists,
 * and elements of the open drawing. Only then does the current selection count, ahead of the table
 * cell and finally the block under the pointer. Moving a step changes which menu people get where
 * several apply.
 */
import { findBlock, findTable, type WordBlock } from '@/word/model'
import { wordAttributes as marks } from '@/word/render'
import type { DocxEditorController } from '../editor-context'
import { type MenuTarget, selectionTarget } from './menu-target'

/** What a menu was opened on: the innermost thing under the pointer that hosts have menus for. */
export function pressedTarget(editor: DocxEditorController, pressed: Element | undefined): MenuTarget {
  const { document, selection } = editor.snapshot.value
  const near = (attribute: string) => pressed?.closest<HTMLElement>(`[${attribute}]`)?.getAttribute(attribute)

  const changed = pressed?.closest<HTMLElement>('[data-revision-ids], [data-revision-id]')?.dataset
  // Ids may be separated by spaces or commas: "12, 15" gives 12 and 15. The filter drops empty
  // pieces, so an element without ids doesn't pass for a revision.
  const revisionIds = (changed?.['revisionIds'] ?? changed?.['revisionId'] ?? '').split(/[\s,]+/).filter(Boolean)
  if (revisionIds.length > 0) return { type: 'revision', revisionIds }

  const region = pressed?.closest<HTMLElement>(`[${marks.headerFooter}]`)
  if (region) {
    const kind = region.getAttribute(marks.headerFooter) as 'header' | 'footer'
    return {
      type: 'header-footer',
      kind,
      sectionId: region.getAttribute(marks.sectionId) ?? '',
      text: region.innerText.trim(),
    }
  }
  // Without a marked block around the element, the block with the selection's focus stands in.
  const blockId = near(marks.blockId) ?? selection?.focus.blockId ?? ''
  const block: WordBlock | undefined = findBlock(document, blockId)
  const listId = block?.type === 'paragraph' ? block.generatedList?.id : undefined
  const list = editor.generatedLists.value.find(({ id }) => id === listId)
  if (list) return { type: 'generated-list', list }

  const elementId = near('data-ui-drawing-element-id')
  const element = editor.openDrawing.value?.elements.find(({ id }) => id === elementId)
  if (element) return { type: 'drawing-element', drawing: editor.openDrawing.value!, element }

  const selected = selectionTarget(document, selection)
  if (selected) return selected
  const cellId = near(marks.cellId)
  // A cell id can only have come from `pressed`, so the element exists here.
  const table = cellId
    ? findTable(document, pressed!.closest(`table`)?.closest(`[${marks.blockId}]`)?.getAttribute(marks.blockId) ?? '')
    : undefined
  const row = table?.rows.find(({ cells }) => cells.some(({ id }) => id === cellId))
  const cell = row?.cells.find(({ id }) => id === cellId)
  if (table && row && cell) return { type: 'cell', table, row, cell }
  // This also answers when no block was found, so the id needn't lead to one in the document.
  return block?.type === 'opaque' ? { type: 'alt-chunk', block } : { type: 'paragraph', blockId }
}
