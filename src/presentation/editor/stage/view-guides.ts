/*
 * Holds what a person sees and snaps to while placing things: four switches that begin switched
 * off, and guides and grid spacing computed from the deck's document. Adding, moving and removing
 * build a new list from the guides shown and hand it to the deck as one action, so no second copy
 * is kept here. Asked for snap targets, it turns whatever is switched on at that moment into thin
 * lines across the slide.
 */
import { computed, type ComputedRef, type Ref, ref } from 'vue'
import type { DrawingElement } from '@/graphics/shapes'
import type { PptxView } from '../../model'
import type { DeckBinding } from '../deck-binding'

export type Guide = NonNullable<PptxView['guides']>[number]

/** Lines that help people to place things. Guides are kept in the file; what is shown is everybody's own affair. */
export interface ViewGuides {
  readonly areRulersShown: Ref<boolean>
  readonly areGuidesShown: Ref<boolean>
  readonly isGridShown: Ref<boolean>
  readonly isSnappingToGrid: Ref<boolean>
  /** Pixels of the slide. */
  readonly gridSize: ComputedRef<number>
  readonly guides: ComputedRef<readonly Guide[]>
  add(guide: Guide): void
  move(index: number, position: number): void
  remove(index: number): void
  /** Guides and grid as what drags snap to: boxes without a thickness. */
  snapTargets(): readonly DrawingElement[]
}

const USUAL_GRID = 24

export function useViewGuides(deck: DeckBinding): ViewGuides {
  const areRulersShown = ref(false)
  const areGuidesShown = ref(false)
  const isGridShown = ref(false)
  const isSnappingToGrid = ref(false)
  const size = computed(() => deck.document.value?.slideSize ?? { width: 960, height: 540 })
  const gridSize = computed(() => {
    // Only `x` is read, and it serves both directions. A missing one counts as 0, and anything
    // below 2 gives way to 24, so `steps` cannot divide by zero.
    const { x = 0 } = deck.document.value?.view?.gridSpacing ?? {}
    return x >= 2 ? x : USUAL_GRID
  })
  /** Without guides of its own a presentation has the middles; they are written when somebody moves them. */
  const guides = computed(
    (): readonly Guide[] =>
      deck.document.value?.view?.guides ?? [
        { orientation: 'vert', position: size.value.width / 2 },
        { orientation: 'horz', position: size.value.height / 2 },
      ],
  )
  // The action carries the complete list, so adding one guide where there were none of its own
  // writes three.
  const write = (next: readonly Guide[]) => void deck.run([{ type: 'updatePresentationView', view: { guides: next } }])

  const line = (id: string, orientation: Guide['orientation'], position: number) => {
    const { width, height } = size.value
    const box =
      orientation === 'horz' ? { x: 0, y: position, width, height: 0 } : { x: position, y: 0, width: 0, height }
    return { id, kind: 'connector', ...box } as DrawingElement
  }
  // Lines begin one step inside the edge: 960 at 24 gives 40 of them, from 24 to 960. The limit of
  // 500 keeps a fine grid from flooding a drag; at 2 it ends at 1000.
  const steps = (length: number) =>
    Array.from(
      { length: Math.min(500, Math.floor(length / gridSize.value)) },
      (_, index) => (index + 1) * gridSize.value,
    )

  return {
    areRulersShown,
    areGuidesShown,
    isGridShown,
    isSnappingToGrid,
    gridSize,
    guides,
    add: (guide) => write([...guides.value, guide]),
    move: (index, position) => write(guides.value.map((guide, at) => (at === index ? { ...guide, position } : guide))),
    // Removing the last guide writes an empty list, which `??` accepts, so the middles stay away
    // while the document holds that list.
    remove: (index) => write(guides.value.filter((_, at) => at !== index)),
    snapTargets: () => [
      ...(areGuidesShown.value
        ? guides.value.map(({ orientation, position }, index) => line(`guide:${index}`, orientation, position))
        : []),
      ...(isSnappingToGrid.value
        ? [
            ...steps(size.value.width).map((position) => line(`grid:x${position}`, 'vert', position)),
            ...steps(size.value.height).map((position) => line(`grid:y${position}`, 'horz', position)),
          ]
        : []),
    ],
  }
}
