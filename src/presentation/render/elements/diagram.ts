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
  setFacts(node, {
    relId: element.relId,
    diagramPath: element.diagramPath,
    layoutPath: element.layoutPath,
    diagramLoadError,
    diagramNodeCount: diagram?.nodes?.length,
  })
  if (diagramDrawingElements.length === 0) {
    if (!diagram) addFallback(context, node, 'diagram', 'SmartArt unavailable', diagramLoadError)
    return
  }
  const drawing = createNode(context.document, 'div', 'diagram-drawing')
  if (diagram?.backgroundColor) drawing.style.background = diagram.backgroundColor
  // Its shapes are no elements of the slide: nobody finds them by an id.
  for (const shape of diagramDrawingElements) drawing.append(renderPart(shape))
  node.append(drawing)
}
