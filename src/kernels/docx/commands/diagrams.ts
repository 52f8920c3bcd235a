import {
  applyDrawingmlSmartArtOperation,
  completeSmartArtAppearance,
  createDrawingmlSmartArt,
  drawingmlDiagramEditability,
  type DrawingmlSmartArtAppearance,
  type SmartArtOperation,
  type SmartArtRequest,
} from '@/graphics/smartart'
import { KernelFailure } from '@/kernels/frame'
import type { DocxCommand, DrawingNode, WordDrawingElement } from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { findNode, replaceNode } from '../edit/inline-nodes'
import { type DiagramObject, diagramOf, themeOptions } from '../smart-art/diagram'
import { diagramElements } from '../smart-art/diagram-elements'
import { withNewTexts, withNodeLook, withOldLooks, withOneNewLook } from '../smart-art/stored-drawing'
import type { CommandFamily } from './family'

const MOST_ITEMS = 64
/** As large as other programs make them. */
const SIZE = { widthPx: 576, heightPx: 336 }

const optionsOf = (edit: DocumentEdit) => themeOptions(edit.document)

/** The engine says in words what it can't do. */
function attempt<Value>(run: () => Value): Value {
  try {
    return run()
  } catch (error) {
    throw new KernelFailure('InvalidArgument', (error as Error).message, undefined, { cause: error })
  }
}

/** Draws a diagram at the size of its frame. */
function drawn(edit: DocumentEdit, node: DrawingNode, diagram: DiagramObject): DrawingNode {
  const { widthPx = SIZE.widthPx, heightPx = SIZE.heightPx } = node
  const complete = { ...diagram, appearance: completeSmartArtAppearance(diagram.appearance, optionsOf(edit)) }
  const elements = diagramElements(complete, widthPx, heightPx, () => edit.ids.next('element'))
  return { ...node, widthPx, heightPx, elements, advancedObject: diagram }
}

/** A diagram that came without a drawing, as they do through the clipboard, gets one. */
export function withDiagramDrawing(edit: DocumentEdit, node: DrawingNode): DrawingNode {
  const diagram = node.elements.length === 0 ? diagramOf(node) : undefined
  return diagram ? drawn(edit, node, diagram) : node
}

/** Half a pixel: saved places are rounded. */
const standsAt = (one: WordDrawingElement, other: WordDrawingElement | undefined) =>
  other !== undefined &&
  (['x', 'y', 'width', 'height'] as const).every((side) => Math.abs(one[side] - other[side]) < 0.5)

/** Whether nobody has moved the shapes of a diagram that was laid out here. */
const isAsDrawn = (elements: readonly WordDrawingElement[], asDrawn: readonly WordDrawingElement[]) =>
  asDrawn.length === elements.length && asDrawn.every((shape, index) => standsAt(shape, elements[index]))

const letterSize = ({ text, textFormat }: WordDrawingElement) => (text ? (textFormat?.fontSizePt ?? 0) : 0)

/**
 * A drawing that got another size. A diagram is laid out anew as long as nobody has moved its shapes; an arrangement by
 * hand, or one that came with the file, is stretched.
 */
export function withDiagramInFrame(edit: DocumentEdit, node: DrawingNode, before: DrawingNode): DrawingNode {
  const diagram = diagramOf(before)
  const { widthPx = SIZE.widthPx, heightPx = SIZE.heightPx } = before
  const [across, down] = [(node.widthPx ?? widthPx) / widthPx, (node.heightPx ?? heightPx) / heightPx]
  if (!diagram || (across === 1 && down === 1)) return node
  const old = drawn(edit, before, diagram).elements
  const elements = isAsDrawn(before.elements, old)
    ? withOldLooks(drawn(edit, node, diagram).elements, before.elements, old)
    : before.elements.map((shape) => ({
        ...shape,
        x: shape.x * across,
        y: shape.y * down,
        width: shape.width * across,
        height: shape.height * down,
      }))
  return { ...node, elements }
}

/** A drawing with a new diagram. */
export function newDiagram(edit: DocumentEdit, node: DrawingNode, request: SmartArtRequest): DrawingNode {
  const { items = [] } = request
  if (items.length > MOST_ITEMS) {
    throw new KernelFailure('LimitExceeded', `A diagram holds at most ${MOST_ITEMS} items.`, { limit: MOST_ITEMS })
  }
  const smartArt = attempt(() => createDrawingmlSmartArt(node.id, request, optionsOf(edit)))
  const { editable } = drawingmlDiagramEditability(smartArt.data, smartArt.layout)
  return drawn(edit, node, { kind: 'smartArt', editable, ...smartArt })
}

/** These leave the looks of a diagram alone. */
const ARRANGING: ReadonlySet<string> = new Set<SmartArtOperation['type']>([
  'node.update',
  'node.add',
  'node.delete',
  'node.move',
  'node.promote',
  'node.demote',
])

/**
 * The drawing that came with a diagram, with its new texts or the new look of one node: it is better than one made anew.
 * Nothing when it has to be.
 */
function keptElements(
  edit: DocumentEdit,
  node: DrawingNode,
  old: DiagramObject,
  next: DiagramObject,
  operations: readonly SmartArtOperation[],
): readonly WordDrawingElement[] | undefined {
  const { elements } = node
  const [first] = operations
  if (first?.type === 'node.format' && operations.length === 1) {
    return withNodeLook(elements, next.data, first.nodeId, first.format)
  }
  if (operations.some(({ type }) => type !== 'node.update')) return undefined
  const kept = withNewTexts(elements, old.data, next.data)
  if (!kept || !isAsDrawn(elements, drawn(edit, node, old).elements)) return kept
  // Letters of one level stay as large as one another where the diagram was laid out here.
  const asDrawn = drawn(edit, node, next).elements
  const isSame =
    isAsDrawn(kept, asDrawn) &&
    kept.every((shape, index) => Math.abs(letterSize(shape) - letterSize(asDrawn[index]!)) < 0.5)
  return isSame ? kept : undefined
}

/** Changes a diagram. The format has no marks for that, so it is never tracked. */
function change(edit: DocumentEdit, drawingId: string, ...operations: readonly SmartArtOperation[]): void {
  edit.isTracked = false
  const found = findNode(edit, drawingId, 'Drawing', 'inlineDrawing')
  const diagram = diagramOf(found.node)
  if (!diagram) throw new KernelFailure('NotFound', `Drawing ${drawingId} holds no SmartArt diagram.`)
  const options = optionsOf(edit)
  const next = operations.reduce((model, operation): DiagramObject => {
    const complete = { ...model, appearance: completeSmartArtAppearance(model.appearance, options) }
    const { data, layout, appearance, appearanceChanged, dirtyNodeIds, formattedNodeIds } = attempt(() =>
      applyDrawingmlSmartArtOperation(drawingId, complete, operation, options),
    )
    for (const id of [...dirtyNodeIds, ...formattedNodeIds]) edit.affected.add(id)
    const { editable } = drawingmlDiagramEditability(data, layout)
    return { ...model, editable, data, layout, ...(appearanceChanged && { appearance }) }
  }, diagram)
  const elements = keptElements(edit, found.node, diagram, next, operations)
  const node = elements ? { ...found.node, elements, advancedObject: next } : drawn(edit, found.node, next)
  const keepsLooks = (operation: SmartArtOperation) =>
    ARRANGING.has(operation.type) || (operation.type === 'node.picture' && Boolean(operation.source))
  const withLooks = operations.every(keepsLooks)
    ? withOldLooks
    : operations.every(({ type }) => type === 'node.format')
      ? withOneNewLook
      : undefined
  const shown =
    !elements && withLooks
      ? withLooks(node.elements, found.node.elements, drawn(edit, found.node, diagram).elements)
      : node.elements
  replaceNode(edit, found, [{ ...node, elements: shown }])
}

type NodeCommand = Extract<DocxCommand, { readonly type: `drawing.smartArt.node.${string}` }>

/** The commands are named as the engine's operations are. */
function changeNode(edit: DocumentEdit, { type, drawingId, ...members }: NodeCommand): void {
  change(edit, drawingId, { ...members, type: type.slice('drawing.smartArt.'.length) } as SmartArtOperation)
}

export const diagramCommands = {
  'drawing.smartArt.node.update': changeNode,
  'drawing.smartArt.node.format': changeNode,
  'drawing.smartArt.node.add': changeNode,
  'drawing.smartArt.node.delete': changeNode,
  'drawing.smartArt.node.move': changeNode,
  'drawing.smartArt.node.promote': changeNode,
  'drawing.smartArt.node.demote': changeNode,
  'drawing.smartArt.node.picture': changeNode,
  'drawing.smartArt.layout.change': (edit, { drawingId, layout }) =>
    change(edit, drawingId, { type: 'layout.change', layout }),
  'drawing.smartArt.format'(edit, { drawingId, appearance, reset }) {
    const patch = appearance as DrawingmlSmartArtAppearance | undefined
    const operations: SmartArtOperation[] = [
      ...(reset ? [{ type: 'format.reset' } as const] : []),
      ...(patch ? [{ type: 'appearance.patch', appearance: patch } as const] : []),
    ]
    if (operations.length > 0) change(edit, drawingId, ...operations)
  },
} satisfies CommandFamily
