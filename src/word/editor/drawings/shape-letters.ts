/*
 * Gives the text of selected shapes one look, and tells which look it has now. A computed list
 * holds the elements with text, each with the id of its drawing, and both members of the result
 * start from it. Reading puts the blocks of these shapes into a copy of the document and selects
 * them from end to end. Writing turns each element into one update command and hands them over
 * together.
 */
import { computed, type ComputedRef } from 'vue'
import {
  type DocxCommand,
  type DrawingNode,
  inlineLength,
  mapInlineNodes,
  mapParagraphs,
  paragraphsOf,
  selectionFormat,
  type ShapeNode,
  type WordDocument,
  type WordDrawingElement,
  withTextChange,
} from '@/word/model'
import { blocksOfShape, textBoxChanges } from '@/word/regions'
import type { SelectionFormat } from '../formatting/paragraph-formatting'
import type { TextPatch } from '../formatting/text-formatting'

/** The letters of selected text boxes and shapes, which get a look as a whole. */
export interface ShapeLetters {
  /** Nothing where no shape with text is selected. */
  readonly shapeTextFormat: ComputedRef<SelectionFormat | undefined>
  formatShapeTexts(change: TextPatch): void
}

interface Ports {
  readonly document: () => WordDocument
  readonly selectedDrawings: ComputedRef<readonly (DrawingNode | ShapeNode)[]>
  /** The drawing that is worked in, and what is selected there. */
  readonly openDrawing: ComputedRef<DrawingNode | undefined>
  readonly selectedDrawingElements: ComputedRef<readonly WordDrawingElement[]>
  readonly run: (commands: readonly DocxCommand[]) => unknown
}

/**
 * An empty `text` and an empty `textBlocks` count as no text.
 */
const hasText = ({ kind, text, textBlocks }: WordDrawingElement) =>
  (kind === 'shape' || kind === 'text') && Boolean(text || textBlocks?.length)

export function useShapeLetters({
  document,
  selectedDrawings,
  openDrawing,
  selectedDrawingElements,
  run,
}: Ports): ShapeLetters {
  const shapes = computed(() => {
    const { value: open } = openDrawing
    // In an open drawing only its selected elements count. Otherwise it is all elements of the
    // selected drawings, while advanced objects and nodes of another type give nothing.
    const places = open
      ? [{ drawingId: open.id, elements: selectedDrawingElements.value }]
      : selectedDrawings.value.flatMap((node) =>
          node.type === 'inlineDrawing' && !node.advancedObject
            ? [{ drawingId: node.id, elements: node.elements }]
            : [],
        )
    return places.flatMap(({ drawingId, elements }) =>
      elements.filter(hasText).map((element) => ({ drawingId, element })),
    )
  })
  return {
    shapeTextFormat: computed(() => {
      const blocks = shapes.value.flatMap(({ element }) => blocksOfShape(element))
      const paragraphs = paragraphsOf({ blocks })
      const [first, last] = [paragraphs[0], paragraphs.at(-1)]
      // Without paragraphs there is nothing to select, and the caller can fall back to another
      // format.
      if (!first || !last) return undefined
      const focus = { blockId: last.id, offset: inlineLength(last.children) }
      const selection = { anchor: { blockId: first.id, offset: 0 }, focus }
      // Only the blocks are replaced; the rest of the document stays at hand for working out the
      // look.
      return selectionFormat({ ...document(), blocks }, selection) as SelectionFormat
    }),
    formatShapeTexts(change) {
      const commands = shapes.value.map(({ drawingId, element }): DocxCommand => {
        // Tabs carry a format like text does. Other inline nodes pass through as they are.
        const letters = mapInlineNodes(blocksOfShape(element), (node) =>
          node.type === 'text' || node.type === 'tab'
            ? { ...node, format: withTextChange(node.format ?? {}, change) }
            : node,
        )
        // Bullets and numbers look like the marks of their paragraphs.
        const blocks = mapParagraphs(letters, (paragraph) => ({
          ...paragraph,
          __paragraphMarkFormat: withTextChange(paragraph.__paragraphMarkFormat ?? {}, change),
        }))
        const changes = textBoxChanges(document(), element, blocks)
        return { type: 'drawing.element.update', drawingId, elementId: element.id, changes }
      })
      // One call for all shapes, even with an empty list.
      run(commands)
    },
  }
}
