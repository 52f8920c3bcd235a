import type { Point, ShapeGeometry } from './element'

/** A shape that can be placed on a page, as a shapes panel lists it. */
export interface ShapePreset {
  /** Unique in its stencil. */
  readonly id: string
  readonly label: string
  readonly shapeType: string
  /** The stencil that lists it. */
  readonly stencilId?: string
  readonly icon?: string
  readonly defaultText?: string
  readonly width: number
  readonly height: number
  readonly geometry?: ShapeGeometry
  readonly path?: string
  readonly connectionPoints?: readonly Point[]
  readonly previewAspectRatio?: number
  readonly fill?: string
  readonly stroke?: string
  readonly strokeWidth?: number
  readonly sourceStencilId?: string
  readonly sourceMasterId?: number
  readonly sourceMasterGuid?: string
  /** Of presets made from the drawing's own masters. */
  readonly masterId?: number
}

export interface VsdxStencil {
  readonly id: string
  readonly label: string
  readonly shapes: readonly ShapePreset[]
}
