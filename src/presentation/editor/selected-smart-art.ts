/*
 * Gives the ribbon the selected diagram in the form the SmartArt code works with, and the ways to
 * edit or replace it. Reading goes through computeds on the selection and the theme. Edits go back
 * as editor actions, bundled into a single `run` each, after which the selection moves to what was
 * made.
 */
import { computed, type ComputedRef } from 'vue'
import {
  completeSmartArtAppearance,
  type DrawingmlColorOptions,
  type DrawingmlSmartArt,
  drawingmlSmartArtOutline,
  type SmartArtOperation,
} from '@/graphics/smartart'
import type { EditorAction, PptxDiagramElement } from '../model'
import type { PresentationEditor } from './editor-context'
import { slideShapes } from './shapes/slide-shapes'

export interface SelectedSmartArt {
  readonly element: ComputedRef<PptxDiagramElement | undefined>
  readonly smartArt: ComputedRef<DrawingmlSmartArt | undefined>
  /** One step to undo. */
  change(...operations: readonly SmartArtOperation[]): void
  /** Its shapes as shapes of the slide, or its texts as a list, in its place. */
  convert(target: 'shapes' | 'text'): void
}

/** The diagram that is selected, as people edit it. */
export function useSelectedSmartArt({ deck, selection, run }: PresentationEditor): SelectedSmartArt {
  const element = computed(() => selection.elements.value.find((one) => one.type === 'diagram'))
  // Call it only once `element` is known to be there: both values are taken without a check.
  const target = () => ({ slideId: selection.slide.value!.id, elementId: element.value!.id })
  // The document's theme colours may start with '#', which is taken off here for the colour
  // options.
  const theme = computed((): DrawingmlColorOptions => {
    const colors = Object.entries(deck.document.value?.theme?.colors ?? {})
    return { schemeColors: Object.fromEntries(colors.map(([name, color]) => [name, color.replace('#', '')])) }
  })
  return {
    element,
    smartArt: computed(() => {
      // Without a diagram selected, or with one that has no data, `data` is undefined and so is
      // the result.
      const { diagram: data, diagramLayout: layout = {}, appearance } = element.value ?? {}
      if (!data) return undefined
      return { data, layout, appearance: completeSmartArtAppearance(appearance ?? {}, theme.value) }
    }),
    change(...operations) {
      if (!element.value) return
      // A function and not a value, as the nodes are read before the run and again after it.
      const nodesNow = () => element.value?.diagram?.nodes ?? []
      // Must be taken before the run; otherwise the added node would count as known and never be
      // selected.
      const known = new Set(nodesNow().map(({ id }) => id))
      run(operations.map((operation) => ({ type: 'updateSmartArt', ...target(), operation })))
      if (!operations.some(({ type }) => type === 'node.add')) return
      // A new shape is the one that people go on with.
      const added = nodesNow().find(({ id, type }) => id !== undefined && type !== 'pres' && !known.has(id))
      if (added) selection.selectDiagramNode(added.id)
    },
    convert(to) {
      const { value: diagram } = element
      if (!diagram) return
      const { slideId, elementId } = target()
      // What lay on the diagram lies on what takes its place.
      const at = selection.slide.value!.elements.findIndex(({ id }) => id === elementId)
      if (to === 'text') {
        const { x, y, width, height, diagram: data = { points: [] } } = diagram
        // The negative indent hangs the bullet 24 to the left of the text: level 0 has its text at
        // 24 and bullet at 0, level 1 at 48 and 24. Levels below 0 count as 0.
        const paragraphs = drawingmlSmartArtOutline(data).map(({ text, level }) => ({
          runs: [{ text }],
          level: Math.max(0, level),
          bullet: true,
          bulletChar: '•',
          marginLeft: 24 * (Math.max(0, level) + 1),
          indent: -24,
        }))
        const id = `${elementId}-text`
        // The diagram goes first, so index `at` is the place it has just left and the box needs no
        // shift.
        const isWritten = run([
          { type: 'deleteSelection', slideId, elementIds: [elementId] },
          { type: 'addTextBox', slideId, id, text: '', x, y, width, height },
          { type: 'rewriteSlideText', slideId, elementId: id, paragraphs },
          { type: 'reorderElement', slideId, elementId: id, index: at },
        ] as EditorAction[])
        if (isWritten) selection.select([id])
        return
      }
      const shapes = diagram.diagramDrawingElements
      // Without drawn shapes there is nothing to convert to, and the diagram stays.
      if (!shapes?.length) return
      // The drawing's shapes are placed relative to the diagram, so its position is added to get
      // places on the slide.
      const elements = slideShapes(shapes).map((shape) => ({
        ...shape,
        x: shape.x + diagram.x,
        y: shape.y + diagram.y,
      }))
      // Ids are settled beforehand because the reordering in the same run has to name the pasted
      // elements.
      const newElementIds = elements.map((_, index) => `${elementId}-shape${index + 1}`)
      // Here the diagram goes last, so the shapes are lined up from `at + 1`. With `at` 0, three
      // shapes go to 1, 2 and 3, and slide down to 0, 1 and 2 when the diagram is deleted.
      const isDone = run([
        { type: 'pasteElements', slideId, elements, offsetX: 0, offsetY: 0, newElementIds },
        ...newElementIds.map((id, index) => ({
          type: 'reorderElement',
          slideId,
          elementId: id,
          index: at + 1 + index,
        })),
        { type: 'deleteSelection', slideId, elementIds: [elementId] },
      ] as EditorAction[])
      if (isDone) selection.select(newElementIds)
    },
  }
}
