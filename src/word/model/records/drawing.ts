import type { DrawingElement } from '@/graphics/shapes'
import type { WordBlock } from './block'

/** Path commands: "move" and "line" with a point, "quad" with two, "cubic" with three, "arc" with radii and angles. */
export type PathCommand = readonly [name: 'move' | 'line' | 'quad' | 'cubic' | 'arc' | 'close', ...numbers: number[]]

export interface CustomGeometry {
  readonly width: number
  readonly height: number
  readonly paths: readonly {
    readonly commands: readonly PathCommand[]
    readonly fill?: boolean | string
    readonly stroke?: boolean | string
  }[]
}

/** An element of a drawing in a document: a canvas element and what only documents have. Sizes are CSS pixels. */
export interface WordDrawingElement extends Omit<DrawingElement, 'kind' | 'textFit' | 'dashPattern' | 'lineSpacing'> {
  readonly kind: 'shape' | 'text' | 'connector' | 'line' | 'image' | 'group'
  readonly clientKey?: string
  /** Where it was read in the package. */
  readonly sourcePath?: string
  /** In a diagram's stored drawing: the point that this shape presents. */
  readonly diagramShapeId?: string
  /** The blocks of a text box. */
  readonly textBlocks?: readonly WordBlock[]
  /** Boxes of one name share a text, which the first (0) holds: each goes on where the one before is full. */
  readonly textChain?: { readonly name: string; readonly part: number }
  readonly __runningFieldTextBlocks?: readonly WordBlock[]
  readonly textWrap?: boolean | string
  readonly textFit?: string
  readonly strokeDash?: string
  /** The handles of a preset shape, as files have them. */
  readonly shapeAdjustments?: readonly { readonly name: string; readonly value: number }[]
  readonly customGeometry?: CustomGeometry
  readonly assetId?: string
  readonly relationshipId?: string
  /** The part whose relationship that is, when it isn't the one that holds the drawing. */
  readonly partPath?: string
  /** Text art: the letters are stretched to fill the shape. */
  readonly __vmlPlainTextFit?: {
    readonly kerning?: boolean
    /** The letters reach the edges, without the room that their font keeps above and below them. */
    readonly trim?: boolean
    /** The colour of their outlines. */
    readonly outline?: string
  }
}
