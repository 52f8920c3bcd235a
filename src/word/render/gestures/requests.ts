import type { ObjectPlacement, PictureNode } from '@/word/model'

/**
 * What people ask for by pointer or keys on a page's tables and objects. Elements send it as events that bubble up to the
 * canvas, which turns it into commands; nothing here changes a document. Sizes are CSS pixels of the page, positions those
 * of the window.
 */
export interface WordRequests {
  'word-table-range-select': TableRangeSelectionRequest
  'word-table-resize': TableResizeRequest
  'word-table-insert': TableInsertRequest
  'word-object-resize': ObjectResizeRequest
  'word-object-move': ObjectMoveRequest
  'word-picture-crop': PictureCropRequest
  /** Content of another format is to become text of the document. */
  'word-alt-chunk-convert': { readonly blockId: string }
}

export interface TableRangeSelectionRequest {
  readonly kind: 'row' | 'column' | 'table'
  readonly tableId: string
  readonly anchorIndex: number
  readonly focusIndex: number
  /** Stay selected beside the new range. */
  readonly additiveObjectIds: readonly string[]
}

export type TableResizeRequest =
  | { readonly kind: 'column'; readonly tableId: string; readonly columnIndex: number; readonly widthPt: number }
  | { readonly kind: 'row'; readonly tableId: string; readonly rowId: string; readonly heightPt: number }

export type TableInsertRequest =
  | { readonly kind: 'insert-row'; readonly tableId: string; readonly afterRowId: string }
  /** The new column's place. */
  | { readonly kind: 'insert-column'; readonly tableId: string; readonly columnIndex: number }

export interface ObjectResizeRequest {
  readonly nodeId: string
  readonly widthPx: number
  readonly heightPx: number
  /** The size before, by which the content of a drawing is scaled. */
  readonly fromWidthPx: number
  readonly fromHeightPx: number
  /** How far its upper left corner went. */
  readonly deltaX: number
  readonly deltaY: number
  /** It isn't shown that way yet, as it is while its handle is pulled. */
  readonly isAhead?: boolean
}

export interface ObjectMoveRequest {
  readonly nodeId: string
  readonly wrap: ObjectPlacement['wrap']
  /** Where the pointer was let go, and how far the object went. */
  readonly clientX: number
  readonly clientY: number
  readonly deltaX: number
  readonly deltaY: number
  /** It isn't shown there yet, as it is while it goes along with the pointer. */
  readonly isAhead?: boolean
}

export interface PictureCropRequest extends Omit<ObjectResizeRequest, 'isAhead'> {
  readonly crop: NonNullable<PictureNode['crop']>
}

export function sendRequest<Name extends keyof WordRequests>(
  target: EventTarget,
  name: Name,
  detail: WordRequests[Name],
): void {
  target.dispatchEvent(new CustomEvent(name, { bubbles: true, detail }))
}
