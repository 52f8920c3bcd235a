import type { StrokeElement, StrokePoint } from '../records'

/** One layer of ink. */
export interface BrushPass {
  /** Filled by the nonzero rule. */
  readonly path: string
  /** The stroke's own opacity is part of it. */
  readonly opacity: number
  /** The stroke's colour unless stated. */
  readonly color?: string
  /** Whether a grain fills the path instead of a flat colour. */
  readonly grain?: boolean
  readonly texture?: GrainTexture
  /** Limits the ink to this path. */
  readonly clip?: string
}

export type GrainTexture = 'paper' | 'wax'

export interface BrushRenderContext {
  /** The stroke's closed outline, all widths multiplied by the factor. */
  path(factor?: number): string
  width(point: StrokePoint): number
}

export interface BrushParameter {
  readonly id: string
  readonly label: string
  readonly labelEn: string
  readonly min: number
  readonly max: number
  readonly step: number
  readonly default: number
}

/** What the rules of notebooks need to know of a brush; the rest is needed for drawing only. */
export interface BrushRules {
  readonly id: string
  /** The newest generation of its look; 1 unless stated. */
  readonly version?: number
  /** Where this is false, the width never follows pressure. */
  readonly supportsPressure: boolean
  /** Whether Xournal can hold its strokes. */
  readonly xournal: boolean
  readonly parameters?: readonly BrushParameter[]
}

export interface BrushDefinition extends BrushRules {
  readonly label: string
  readonly labelEn: string
  readonly hint?: string
  readonly hintEn?: string
  /** The tip drawn for it; its id unless stated. */
  readonly glyph?: string
  readonly tipPaths?: readonly string[]
  readonly defaults: {
    readonly color: string
    readonly width: number
    readonly opacity: number
    readonly pressure: boolean
  }
  readonly maxWidth: number
  readonly quickWidths?: readonly number[]
  readonly usesGrain: boolean
  /** A control for the strength of the colour. */
  readonly strength?: { readonly label: string; readonly labelEn: string; readonly min: number; readonly step: number }
  render(stroke: StrokeElement, context: BrushRenderContext): readonly BrushPass[]
  /** Width factor for a pressure from 0 to 1. */
  pressureFactor(pressure: number): number
}

export type FindBrush = (id: string) => (BrushRules & Partial<BrushDefinition>) | undefined
