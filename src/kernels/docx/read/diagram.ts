/*
 * Turns the relationship ids of a diagram into an object for editing and the elements that show
 * it. The ids lead through the part's relationships to the data, layout, colour and style parts.
 * The data part names a stored drawing, whose shapes are preferred; without them the elements are
 * computed from the parsed diagram. Parsed diagrams are shared per package under the path of their
 * data part.
 */
import { drawingmlDiagramEditability, readSmartArtParts } from '@/graphics/smartart'
import type { OpenXmlPackage } from '@/ooxml'
import type { AdvancedObject, WordDrawingElement } from '@/word/model'
import { type DiagramObject, themeOptions } from '../smart-art/diagram'
import { diagramElements } from '../smart-art/diagram-elements'
import { childOf, parseElement, type XmlElement } from '../xml/element'
import { nodeId, openPart, pathOf, type ReadContext, type SourcePart } from './context'
import { defined } from './formats'
import { ShapeReader, WHOLE } from './shape'
import { themeRecord } from './theme'

interface ReadDiagram {
  readonly advancedObject: AdvancedObject
  readonly elements: readonly WordDrawingElement[]
}

/** Diagrams are read again whenever their part is written. */
const known = new WeakMap<OpenXmlPackage, Map<string, DiagramObject>>()

/** A diagram, shown by the drawing that its program has stored with it, or laid out anew where there is none. */
export function readDiagram(
  context: ReadContext,
  part: SourcePart,
  ids: XmlElement,
  path: string,
  size: { readonly width: number; readonly height: number },
): ReadDiagram {
  const { 'r:dm': relId, 'r:lo': layoutRelId, 'r:qs': quickStyleRelId, 'r:cs': colorRelId } = ids.attributes
  const partOf = (id: string | undefined) => part.relationships.get(id ?? '')?.partPath
  const partPath = partOf(relId)
  const source = partPath === undefined ? undefined : context.file.load(partPath)
  // The data part names its drawing by a relationship id that belongs to the referring part, so a
  // text search spares parsing the data for it.
  const drawingRelId = /relId\s*=\s*"([^"]*)"/.exec(source ?? '')?.[1]
  const relationships = defined({ relId, layoutRelId, quickStyleRelId, colorRelId, drawingRelId })
  if (partPath === undefined || source === undefined) {
    // Without data there is nothing to draw or edit, but the relationship ids are still handed on.
    return { advancedObject: { kind: 'smartArt', editable: false, ...relationships }, elements: [] }
  }
  const drawing = partOf(drawingRelId)
  const stored =
    drawing && context.readOptional(drawing, () => readStored(context, openPart(context.file, drawing), path))
  const diagram = context.readOptional(partPath, () => {
    const all = known.get(context.file) ?? new Map<string, DiagramObject>()
    known.set(context.file, all)
    const text = (id: string | undefined) => {
      const from = partOf(id)
      return from === undefined ? undefined : context.file.load(from)
    }
    const [layout, colors, quickStyle] = [layoutRelId, colorRelId, quickStyleRelId].map(text)
    // A hit skips parsing altogether, so the layout, colours and style of the first reading stand
    // for later ones with the same data part.
    const found =
      all.get(partPath) ??
      readParts(defined({ data: source, layout, colors, quickStyle }), context, partPath, Boolean(stored))
    all.set(partPath, found)
    // Relationship ids are laid over the shared object here because they belong to the place that
    // refers to it, not to the diagram.
    return { ...found, ...relationships }
  })
  const idOf = (index: number) => nodeId('element', pathOf(path, index))
  // The assertion holds because draw runs only after diagram was found to be set.
  const draw = () => diagramElements(diagram!, size.width, size.height, idOf)
  return {
    advancedObject: diagram ?? { kind: 'smartArt', editable: false, ...relationships },
    elements: stored || (diagram && context.readOptional(partPath, draw)) || [],
  }
}

function readParts(
  parts: Parameters<typeof readSmartArtParts>[0],
  { theme }: ReadContext,
  partPath: string,
  isShown: boolean,
): DiagramObject {
  const smartArt = readSmartArtParts(parts, themeOptions(themeRecord(theme)), isShown)
  const { editable } = drawingmlDiagramEditability(smartArt.data, smartArt.layout)
  return { kind: 'smartArt', editable, ...smartArt, partPath }
}

function readStored(context: ReadContext, part: SourcePart, path: string): readonly WordDrawingElement[] | undefined {
  const tree = childOf(parseElement(part.source), 'dsp:spTree')
  const shapes = new ShapeReader(context, part)
  if (tree) shapes.readAll(tree, path, WHOLE)
  // Undefined instead of an empty list lets the caller fall back to laying the diagram out.
  return shapes.elements.length > 0 ? shapes.elements : undefined
}
