import { inject, provide } from 'vue'
import type { InjectionKey, Slot } from 'vue'
import type { DrawingElement } from '@/graphics/shapes'
import type { CanvasPreview } from './preview'
import type { DrawingTextEditing } from './text-editing'
import type { DrawingTextFit } from './text-fit'

/** What the elements of a canvas share. */
export interface DrawingCanvasContext {
  readonly preview: CanvasPreview
  readonly editing: DrawingTextEditing
  readonly textFit: DrawingTextFit
  /** A still picture: nothing can be focused or pressed. */
  readonly isInert: () => boolean
  /** An id for something that belongs to an element, unique on the page. */
  definitionId(element: DrawingElement, purpose: string): string
  /** Draws the text of a shape in the host's way. */
  readonly shapeText: () => Slot<{ element: DrawingElement }> | undefined
}

const key: InjectionKey<DrawingCanvasContext> = Symbol('UiDrawingCanvas')

export const provideDrawingCanvas = (context: DrawingCanvasContext): void => provide(key, context)

export function useDrawingCanvas(): DrawingCanvasContext {
  const context = inject(key)
  if (!context) throw new Error('Drawing elements stand inside a UiDrawingCanvas.')
  return context
}
