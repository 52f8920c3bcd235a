/*
 * Tells the editor's listeners what the pointer meets in the pages: `commentHover` when the
 * comment under it changes, and `pointerHit` for a plain click. A click counts only after a press
 * that was recorded here, so both handlers have to be connected. The hovered comment and the place
 * of the last press are the only state kept between events.
 */
import type { ContentControl } from '@/word/model'
import { wordAttributes as marks } from '@/word/render'
import type { DocxEditorController } from '../editor-context'

interface HitCell {
  readonly cellId: string
  readonly tableBlockId?: string
}

/** What a plain click in the pages has met. */
export interface PointerHit {
  readonly target:
    | { readonly kind: 'content-control'; readonly control: ContentControl; readonly cell?: HitCell }
    | { readonly kind: 'cell'; readonly cell: HitCell; readonly blockId?: string }
    | { readonly kind: 'block'; readonly blockId: string }
    | { readonly kind: 'none' }
  readonly source: 'current' | 'original'
  readonly event: MouseEvent
}

const CARD = 'data-contextual-comment-id'
const COMMENT = `[${marks.commentId}], [${CARD}]:not([data-composer])`
/** Farther than this the pointer was dragged. Pixels. */
const MOST = 4

export function createPointerHits(editor: DocxEditorController) {
  let hoveredId: string | undefined
  let pressed: { readonly x: number; readonly y: number } | undefined

  function targetOf(element: Element): PointerHit['target'] {
    const cell = element.closest(`td[${marks.cellId}]`)
    const frame = element.closest(`[${marks.contentControlId}]`)
    const blockId = element.closest(`[${marks.blockId}]`)?.getAttribute(marks.blockId) ?? undefined
    // The block id can stand on the table or on an element around it.
    const tableBlockId = cell?.closest(`table[${marks.blockId}], [${marks.blockId}]:has(table)`)
    const tableId = tableBlockId?.getAttribute(marks.blockId) ?? undefined
    const hitCell = cell && {
      cellId: cell.getAttribute(marks.cellId)!,
      ...(tableId !== undefined && { tableBlockId: tableId }),
    }
    // A control round the whole table says less than the cell.
    const controlId = !cell || cell.contains(frame) ? frame?.getAttribute(marks.contentControlId) : undefined
    // An id that the document no longer has finds nothing, and the hit falls back to the cell or
    // the block.
    const control = editor.snapshot.value.document.contentControls.find(({ id }) => id === controlId)
    if (control) return { kind: 'content-control', control, ...(hitCell && { cell: hitCell }) }
    if (hitCell) {
      // The block is named only when it is something other than the table itself.
      return { kind: 'cell', cell: hitCell, ...(blockId !== undefined && blockId !== tableId && { blockId }) }
    }
    return blockId === undefined ? { kind: 'none' } : { kind: 'block', blockId }
  }

  return {
    /** Comments are told apart from their text, and from their cards beside it. */
    onHover({ type, target }: PointerEvent) {
      const comment = type === 'pointerleave' || !(target instanceof Element) ? null : target.closest(COMMENT)
      const id = comment?.getAttribute(marks.commentId) ?? comment?.getAttribute(CARD) ?? undefined
      // Moves within one comment stay silent, and leaving it is reported once, without an id.
      if (id === hoveredId) return
      hoveredId = id
      editor.emit('commentHover', id === undefined ? undefined : { id })
    },
    onPress(event: PointerEvent) {
      // A press by another button or a second finger clears the place, so that no click can follow
      // from it.
      pressed = event.isPrimary && event.button === 0 ? { x: event.clientX, y: event.clientY } : undefined
    },
    onClick(event: MouseEvent) {
      const from = pressed
      // Each press serves one click at most, even if that click is turned down below.
      pressed = undefined
      const { target } = event
      // The second click of a double click has a `detail` of 2 and is dropped; the first one has
      // been judged on its own by then.
      if (!from || event.button !== 0 || event.detail > 1 || !(target instanceof Element)) return
      // Measured in a straight line: 3 pixels across and 3 down make about 4.2, which is a drag,
      // while exactly 4 still passes.
      if (Math.hypot(event.clientX - from.x, event.clientY - from.y) > MOST) return
      // A click that leaves text selected was made to select.
      if (getSelection()?.isCollapsed === false) return
      if (!target.closest('.qrn-kit-docx-word-canvas__document') || target.closest('[data-word-canvas-overlay]')) return
      const source = target.closest('.qrn-kit-docx-compare-original') ? 'original' : 'current'
      editor.emit('pointerHit', { target: targetOf(target), source, event })
    },
  }
}
