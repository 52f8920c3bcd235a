import {
  DRAWINGML_SMARTART_COLOR_DEFINITIONS,
  DRAWINGML_SMARTART_DEFAULT_QUICK_STYLE,
  DRAWINGML_SMARTART_QUICK_STYLES,
} from '../catalog/color-catalog'
import { applyDrawingmlSmartArtOperation } from '../edit/operation'
import type { DrawingmlSmartArtAppearance } from '../style/appearance'
import type { DrawingmlColorOptions } from '../style/color-element'
import { sampleOf, type Specimen, specimenOf } from './specimens'

/** What the galleries of colours and styles need to know of the selected diagram. */
export interface SmartArtLook {
  readonly layoutId?: string
  readonly appearance?: DrawingmlSmartArtAppearance
  readonly theme?: DrawingmlColorOptions
  readonly aspect?: number
}

const DEFAULT_LAYOUT = 'default'

/** The diagram's layout as it would look with a change of its colours or style. */
export function lookSpecimen(
  { layoutId = DEFAULT_LAYOUT, appearance, theme = {}, aspect }: SmartArtLook,
  change: Pick<DrawingmlSmartArtAppearance, 'colorDefinitionId' | 'quickStyleDefinitionId'>,
): Specimen {
  const sample = sampleOf(layoutId)
  const before = { ...sample, ...(appearance && { appearance }) }
  const operation = { type: 'appearance.patch', appearance: change } as const
  const { appearance: after } = applyDrawingmlSmartArtOperation('preview', before, operation, theme)
  return specimenOf(sample, aspect, after)
}

export const colorDefinitions = DRAWINGML_SMARTART_COLOR_DEFINITIONS
export const quickStyles = DRAWINGML_SMARTART_QUICK_STYLES
export const usualQuickStyle = DRAWINGML_SMARTART_DEFAULT_QUICK_STYLE
