import { DRAWINGML_SMARTART_CATALOG, type SmartArtLayoutCatalog, smartArtLayoutEntry } from '../catalog/layout-catalog'
import { createDrawingmlSmartArt } from '../edit/create'
import { drawingmlDiagramEditability } from '../edit/editability'
import type { DrawingmlSmartArt } from '../edit/smart-art'
import type { DrawingmlSmartArtShapeScene } from '../placement/projection'
import { drawingmlSmartArtShapes } from '../placement/shapes'
import type { DrawingmlSmartArtAppearance } from '../style/appearance'

/** Width to height of a diagram that nobody gave a size. */
export const USUAL_ASPECT = 40 / 27
const HEIGHT = 150

export interface Specimen {
  readonly scene: DrawingmlSmartArtShapeScene
  readonly width: number
  readonly height: number
}

const samples = new Map<string, DrawingmlSmartArt>()

/** A diagram of the layout with texts of its own. Layouts that only their documents know are shown as the usual one. */
export function sampleOf(id: string): DrawingmlSmartArt {
  const layout = smartArtLayoutEntry(id) ? id : 'default'
  const known = samples.get(layout) ?? createDrawingmlSmartArt(`sample-${layout}`, { layout })
  samples.set(layout, known)
  return known
}

export function specimenOf(
  { data, layout, appearance }: DrawingmlSmartArt,
  aspect = 0,
  instead: DrawingmlSmartArtAppearance = appearance,
): Specimen {
  const width = HEIGHT * (aspect > 0 ? aspect : USUAL_ASPECT)
  return { scene: drawingmlSmartArtShapes(data, layout, instead, width, HEIGHT), width, height: HEIGHT }
}

const drawn = new Map<string, Specimen>()

/** Layouts are many and look the same each time. */
export function layoutSpecimen(layout: string, aspect = 0): Specimen {
  const key = `${layout} ${aspect.toFixed(2)}`
  const known = drawn.get(key) ?? specimenOf(sampleOf(layout), aspect)
  drawn.set(key, known)
  return known
}

let editable: readonly SmartArtLayoutCatalog[] | undefined

/** The layouts that people can go on editing once they have them. */
export const editableLayouts = (): readonly SmartArtLayoutCatalog[] =>
  (editable ??= DRAWINGML_SMARTART_CATALOG.filter(({ familyId }) => {
    const { data, layout } = sampleOf(familyId)
    return drawingmlDiagramEditability(data, layout).editable
  }))
