import type { DrawingmlColorOptions, DrawingmlSmartArt } from '@/graphics/smartart'
import type { AdvancedObject, DrawingNode, WordDocument } from '@/word/model'

/** A SmartArt diagram as a drawing holds it. One that was never saved has no relationships yet. */
export interface DiagramObject extends AdvancedObject, DrawingmlSmartArt {
  readonly kind: 'smartArt'
  /** Whether its layout is one that can be edited. */
  readonly editable: boolean
  readonly relId?: string
  readonly layoutRelId?: string
  readonly quickStyleRelId?: string
  readonly colorRelId?: string
  readonly drawingRelId?: string
  /** The data part, to which the relationships of pictures belong. */
  readonly partPath?: string
}

export function diagramOf({ advancedObject }: DrawingNode): DiagramObject | undefined {
  if (advancedObject?.kind !== 'smartArt' || !advancedObject.data) return undefined
  const { layout, appearance } = advancedObject as Partial<DiagramObject>
  // What came through the clipboard may lack them.
  return { ...advancedObject, layout: layout ?? {}, appearance: appearance ?? {} } as DiagramObject
}

/** The document's colours and fonts, as diagrams refer to them. */
export const themeOptions = ({
  themeColors = {},
  themeFonts,
}: Pick<WordDocument, 'themeColors' | 'themeFonts'>): DrawingmlColorOptions => ({
  schemeColors: Object.fromEntries(Object.entries(themeColors).map(([slot, color]) => [slot.toLowerCase(), color])),
  ...(themeFonts?.major && { majorFontFamily: themeFonts.major }),
  ...(themeFonts?.minor && { minorFontFamily: themeFonts.minor }),
})
