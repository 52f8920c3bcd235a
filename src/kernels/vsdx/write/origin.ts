import type { EditableElement } from '@/ooxml'
import type { VsdxElement } from '@/diagram/model'
import type { Frame } from '../read/frame'
import type { ShapeCells } from '../sheet/shape-cells'

/** How an element stands in the file, when it comes from there. */
export interface Origin {
  readonly element: VsdxElement
  readonly cells: ShapeCells
  readonly frame: Frame
  readonly piece: EditableElement
  /** What stands beside a line is placed by formulas, in other programs too. */
  readonly keepsFormulas?: boolean
  /** In a group that was resized: what the formulas make of this member there. */
  readonly expected?: ShapeCells
}
