/*
 * Hands a diagram to `saveSmartArt` together with the callbacks that reach the package: relating,
 * loading and writing parts. The state before the change goes along when there is one.
 */
import { inStrictDialect } from '@/ooxml'
import { type SavedSmartArt, saveSmartArt } from '@/graphics/smartart'
import type { DrawingNode } from '@/word/model'
import type { PartWriter } from '../write/part-writer'
import { type DiagramObject, diagramOf } from './diagram'
import { writeDiagramDrawing } from './diagram-drawing'
import { storedDrawing } from './stored-drawing'

const artOf = (diagram: DiagramObject): SavedSmartArt => ({
  data: diagram.data,
  layout: diagram.layout,
  appearance: diagram.appearance,
  dataPath: diagram.partPath,
  relationships: {
    data: diagram.relId,
    layout: diagram.layoutRelId,
    quickStyle: diagram.quickStyleRelId,
    colors: diagram.colorRelId,
    drawing: diagram.drawingRelId,
  },
})

/** Writes a diagram that is new, copied or changed. `before` is the drawing as it was read. */
export function saveDiagram(
  part: PartWriter,
  node: DrawingNode,
  diagram: DiagramObject,
  before: DrawingNode | undefined,
): ReturnType<typeof saveSmartArt> {
  const { editor, file, media, isStrict } = part.save
  // A copy has another id than the drawing it came from, so it is saved like a new one, without
  // the old state.
  const own = before?.id === node.id ? before : undefined
  const old = own && diagramOf(own)
  return saveSmartArt(
    {
      editor,
      folder: 'word/diagrams',
      partOf: (id) => part.target(id),
      relate: (type, path) => editor.relate(part.path, type, path),
      // A data address becomes a media part, an address with another scheme stays external, and
      // anything else is the id of an asset.
      relatePicture: (path, picture) =>
        picture.startsWith('data:')
          ? editor.relate(path, 'image', media.partOfData(picture))
          : /^\w+:/.test(picture)
            ? editor.relate(path, 'image', picture, true)
            : editor.relate(path, 'image', media.partOf(picture)),
      writeDrawing(path) {
        const text = file.load(path)
        // Changing just the texts in the stored markup comes first, as it keeps the most. If more
        // has changed, the shapes are written, and those that still say the same are kept.
        const kept = old && storedDrawing(text, node, own!, diagram.data, old.data)
        return kept ?? writeDiagramDrawing(part, path, node, own && text ? { text, elements: own.elements } : undefined)
      },
      load: (path) => file.load(path),
      inDialect: (text) => (isStrict ? inStrictDialect(text) : text),
    },
    artOf(diagram),
    old && artOf(old),
  )
}
