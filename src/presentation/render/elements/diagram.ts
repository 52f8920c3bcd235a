/*
 * Records what is known about a SmartArt element as facts on its node, then paints its ready-made
 * shapes into one drawing layer. The shapes are rendered through the callback `renderPart`, so
 * this module needs no import of the element renderer that calls it. Facts are set first and
 * therefore stay on the node even when nothing can be drawn.
 */
import type { PptxDiagramElement, PptxElement } from '../../model'
import { createNode, setFacts } from '../nodes'
import { addFallback } from '../paint/picture-fill'
import type { SlideContext } from '../rendering'

/** Draws SmartArt from the shapes that the kernel made or found for it. */
export function paintDiagram(
  context: SlideContext,
  node: HTMLElement,
  element: PptxDiagramElement,
  renderPart: (shape: PptxElement) => HTMLElement,
): void {
  const { diagram, diagramDrawingElements = [], diagramLoadError } = element
  const { relId, diagramPath, diagramLayout } = element
  setFacts(node, {
    relId,
    diagramPath,
    diagramLoadError,
    diagramNodeCount: diagram?.nodes?.length,
    diagramBackgroundColor: diagram?.backgroundColor,
    layoutRelId: element.layoutRelId,
    layoutPath: element.layoutPath,
    diagramLayoutUniqueId: diagramLayout?.uniqueId,
    diagramLayoutTitle: diagramLayout?.title,
    diagramLayoutCategory: diagramLayout?.category,
    diagramLayoutHint: diagramLayout?.hint,
    diagramLayoutLoadError: element.diagramLayoutLoadError,
    quickStyleRelId: element.quickStyleRelId,
    quickStylePath: element.quickStylePath,
    colorRelId: element.colorRelId,
    colorPath: element.colorPath,
    diagramDrawingRelId: element.diagramDrawingRelId,
    diagramDrawingPath: element.diagramDrawingPath,
    diagramDrawingLoadError: element.diagramDrawingLoadError,
  })
  // Without shapes nothing is drawn. The label appears only if the diagram data is absent too;
  // with data but no shapes, the node keeps just its facts.
  if (diagramDrawingElements.length === 0) {
    // The most telling detail wins: the load error, then the last segment of the path
    // (`a/b/data1.xml` gives `data1.xml`), then the relation id, then the name.
    const detail = diagramLoadError ?? diagramPath?.split('/').at(-1) ?? relId ?? element.name
    if (!diagram) addFallback(context, node, 'diagram', 'SmartArt unavailable', detail)
    return
  }
  const drawing = createNode(context.document, 'div', 'diagram-drawing')
  if (diagram?.backgroundColor) drawing.style.background = `#${diagram.backgroundColor}`
  // Its shapes are no elements of the slide: nobody finds them by an id.
  for (const shape of diagramDrawingElements) drawing.append(renderPart(shape))
  node.append(drawing)
}
