/*
 * Brings the parts behind a diagram's frame in line with a wanted element. What was read back from
 * the markup is compared with what is wanted; then the parts are left alone, only the stored
 * drawing is saved again, or the whole diagram is saved and the ids that come back go onto
 * `dgm:relIds`. The shared diagram code reaches the editor and the relationships of this part
 * through one owner object.
 */
import { isEqual } from '@/schema'
import { type SavedSmartArt, saveSmartArt, saveSmartArtDrawing, type SmartArtOwner } from '@/graphics/smartart'
import type { PptxDiagramElement } from '@/presentation/model'
import { diagramColors } from '../read/diagram'
import type { EditableElement } from '../xml/editable'
import { descendant } from '../xml/element'
import type { PartWriter } from './part-writer'

const artOf = (element: Partial<PptxDiagramElement>): SavedSmartArt => ({
  data: element.diagram ?? { points: [] },
  layout: element.diagramLayout ?? {},
  appearance: element.appearance ?? {},
  dataPath: element.diagramPath,
  dataMarkup: element.diagramXml,
  relationships: {
    data: element.relId,
    layout: element.layoutRelId,
    quickStyle: element.quickStyleRelId,
    colors: element.colorRelId,
    drawing: element.diagramDrawingRelId,
  },
})

/** Writes a diagram that is new, copied or changed. `drawing` gives the markup of what it looks like. */
export function writeDiagram(
  node: EditableElement,
  wanted: PptxDiagramElement,
  found: Partial<PptxDiagramElement>,
  part: PartWriter,
  drawing: (path: string) => string,
): void {
  const { editor, media } = part.save
  const owner: SmartArtOwner = {
    editor,
    folder: 'ppt/diagrams',
    partOf: (id) => part.relationships.get(id ?? '')?.partPath,
    relate: (type, path) => part.relate(type, path),
    relatePicture(path, source) {
      const target = media.partOf(source)
      return target === undefined ? editor.relate(path, 'image', source, true) : editor.relate(path, 'image', target)
    },
    writeDrawing: drawing,
    colors: diagramColors(part.scope),
  }
  // The parts count as this element's own only if the markup already leads to the wanted path.
  // Otherwise `saveSmartArt` gets no earlier state, and two missing paths don't count as a match.
  const isOwn = found.diagramPath !== undefined && found.diagramPath === wanted.diagramPath
  const isSame =
    isOwn &&
    isEqual(found.diagram, wanted.diagram) &&
    isEqual(found.diagramLayout, wanted.diagramLayout) &&
    isEqual(found.appearance, wanted.appearance)
  if (isSame) {
    // Another size changes only how it is drawn.
    if (!isEqual(found.diagramDrawingElements, wanted.diagramDrawingElements)) saveSmartArtDrawing(owner, artOf(found))
    return
  }
  // `artOf` would turn a missing diagram into an empty list of points, so stopping here keeps that
  // from being saved.
  if (!wanted.diagram) return
  const ids = saveSmartArt(owner, artOf(wanted), isOwn ? artOf(found) : undefined)
  const reference = descendant(node, 'dgm:relIds') as EditableElement | undefined
  for (const [attribute, id] of Object.entries(ids)) reference?.set(attribute, id)
}
