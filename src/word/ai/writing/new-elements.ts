import { type DocxCommand, walkInlineNodes, type WordDocument, type WordDrawingElement } from '@/word/model'

/** With the look that files have for what a call leaves open, so that the screen has the same. */
function withWholeLook(element: WordDrawingElement): WordDrawingElement {
  if (element.kind === 'image') return element
  const line = { stroke: '#000000', strokeWidth: 1 }
  if (element.kind !== 'shape') return { ...line, ...element }
  const place = { textAlignment: 'center', verticalAlignment: 'middle' } as const
  return { ...line, ...place, ...(!element.fillGradient && { fill: '#FFFFFF' }), ...element }
}

type Drawn = DocxCommand<'drawing.insert'> | DocxCommand<'drawing.element.add'> | DocxCommand<'drawing.applyPatch'>

/** A command with a whole look for the elements that it adds to drawings. */
export function withNewElements(document: WordDocument, command: Drawn): Drawn {
  if (command.type === 'drawing.element.add') return { ...command, element: withWholeLook(command.element) }
  if (command.type === 'drawing.insert') {
    const { drawing } = command
    return { ...command, drawing: { ...drawing, elements: drawing.elements?.map(withWholeLook) } }
  }
  let known: ReadonlySet<string | undefined> | undefined
  walkInlineNodes(document.blocks, (node) => {
    if (node.type !== 'inlineDrawing' || node.id !== command.drawingId) return
    known = new Set(node.elements.map(({ clientKey }) => clientKey))
  })
  const whole = (one: WordDrawingElement) => (!known || known.has(one.clientKey) ? one : withWholeLook(one))
  return { ...command, upsert: command.upsert?.map(whole) }
}
