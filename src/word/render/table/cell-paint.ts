/*
 * Turns what a host application wants painted over a cell into a class name, a set of custom
 * properties and the description of a corner marker. A provider gets the cell's place and state
 * and answers with paint or nothing; cellPaintStyle then translates such an answer and keeps no
 * state of its own. Nothing to paint comes out as undefined.
 */
import type { Declarations } from '../declarations'
import { px } from '../declarations'

/** What the application that shows the document paints over a cell. */
export interface CellPaint {
  readonly fill?: string
  /**
   * A width left out becomes 2 pixels, a negative one 0; an explicit 0 stays 0. The line is solid
   * unless named otherwise.
   */
  readonly ring?: { readonly color: string; readonly widthPx?: number; readonly lineStyle?: string }
  readonly marker?: {
    readonly color: string
    readonly sizePx?: number
    readonly corner?: 'top-left' | 'top-right' | 'bottom-left' | 'bottom-right'
    readonly ariaLabel?: string
  }
  readonly className?: string
}

export interface PaintedCell {
  readonly cellId: string
  readonly tableBlockId: string
  readonly rowIndex: number
  readonly columnIndex: number
  /** 0 for a table of the page. */
  readonly depth: number
}

export interface CellPaintRequest {
  readonly item: PaintedCell
  readonly state: { readonly hovered: boolean; readonly selected: boolean }
  readonly readonly: boolean
}
export type CellPaintAnswer = (request: CellPaintRequest) => CellPaint | undefined

/** Answers for single cells; reads of it are tracked. Cells of the document that another one is compared with ask, too. */
export type CellPaintProvider = (
  request: CellPaintRequest & { readonly source: 'current' | 'original' },
) => CellPaint | undefined

export interface CellPaintStyle {
  readonly className: string
  readonly style: Declarations
  readonly marker?: { readonly corner: string; readonly label?: string }
}

export function cellPaintStyle(paint: CellPaint | undefined): CellPaintStyle | undefined {
  if (!paint) return undefined
  const { fill, ring, marker } = paint
  // One name of lower-case letters, digits and hyphens passes: "is-late" is kept, while "Late" or
  // "a b" is dropped without an error.
  const className = /^[a-z\d-]+$/.test(paint.className ?? '') ? paint.className! : ''
  // Paint whose sole content was a dropped class name ends here, too.
  if (!fill && !ring && !marker && !className) return undefined
  return {
    className,
    style: {
      '--qrn-kit-docx-cell-fill': fill,
      '--qrn-kit-docx-cell-ring-color': ring?.color,
      '--qrn-kit-docx-cell-ring-width': ring && px(Math.max(0, ring.widthPx ?? 2)),
      '--qrn-kit-docx-cell-ring-style': ring && (ring.lineStyle ?? 'solid'),
      '--qrn-kit-docx-cell-marker-color': marker?.color,
      '--qrn-kit-docx-cell-marker-size': marker && px(Math.max(0, marker.sizePx ?? 8)),
    },
    ...(marker && {
      marker: { corner: marker.corner ?? 'top-right', ...(marker.ariaLabel && { label: marker.ariaLabel }) },
    }),
  }
}
