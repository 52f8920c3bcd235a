import { computed, type ComputedRef, type Ref, ref } from 'vue'
import type { EditorActions } from '../../model'
import type { DeckBinding } from '../deck-binding'
import { type DeckSelection, groupOf } from '../deck-selection'

export type AlignMode = EditorActions['alignElements']['mode']
export type OrderMode = EditorActions['arrangeElements']['mode']

/** What is done with the selected elements as a whole. */
export interface ArrangeCommands {
  readonly isPossible: ComputedRef<boolean>
  /** Not all that is selected is locked. */
  readonly canChange: ComputedRef<boolean>
  readonly canGroup: ComputedRef<boolean>
  readonly canUngroup: ComputedRef<boolean>
  remove(): void
  /** What was cut: selected cells of a table are emptied, everything else goes. */
  takeOut(): void
  duplicate(): void
  nudge(dx: number, dy: number): void
  order(mode: OrderMode): void
  /** One element goes by the slide, several by one another unless `isToSlide`. */
  align(mode: AlignMode): void
  readonly isToSlide: Ref<boolean>
  /** Distributing needs three. */
  canAlign(mode: AlignMode): boolean
  rotate(degrees: number): void
  group(): void
  ungroup(): void
}

export function useArrangeCommands(deck: DeckBinding, selection: DeckSelection): ArrangeCommands {
  const isPossible = computed(() => deck.isEditable.value && selection.elementIds.value.length > 0)
  const canChange = computed(() => deck.isEditable.value && selection.unlocked.value.length > 0)
  const target = () => ({ slideId: selection.slide.value!.id, elementIds: selection.elementIds.value })
  const unlocked = () => ({
    slideId: selection.slide.value!.id,
    elementIds: selection.unlocked.value.map(({ id }) => id),
  })
  /** What the lock leaves free; when that is nothing, the deck says why it refuses. */
  const free = (lock: 'noMove' | 'noRotation') => {
    const elementIds = selection.elements.value.filter(({ locks }) => !locks?.[lock]).map(({ id }) => id)
    return elementIds.length ? { ...target(), elementIds } : target()
  }
  const groups = computed(() => new Set(selection.elements.value.map(groupOf)))
  const isToSlide = ref(false)
  const isDistribution = (mode: AlignMode) => mode.startsWith('distribute')
  const elementIds = () => new Set(selection.slide.value?.elements.map(({ id }) => id))
  return {
    isPossible,
    canChange,
    canGroup: computed(() => {
      const isOneGroup = groups.value.size === 1 && !groups.value.has(undefined)
      const isRefused = selection.unlocked.value.some(({ type, placeholder }) => type === 'table' || placeholder)
      return canChange.value && selection.unlocked.value.length > 1 && !isOneGroup && !isRefused
    }),
    canUngroup: computed(() => canChange.value && selection.unlocked.value.some((one) => groupOf(one) !== undefined)),
    remove: () => canChange.value && void deck.run([{ type: 'deleteSelection', ...unlocked() }]),
    takeOut() {
      const { value: table } = selection.table
      const { value: cells } = selection.cells
      if (!canChange.value) return
      if (!table || !cells) return void deck.run([{ type: 'deleteSelection', ...unlocked() }])
      const blank = Array<string>(cells.endColumn - cells.startColumn + 1).fill('')
      const values = Array<string[]>(cells.endRow - cells.startRow + 1).fill(blank)
      const place = { slideId: selection.slide.value!.id, elementId: table.id }
      const at = { rowIndex: cells.startRow, columnIndex: cells.startColumn }
      deck.run([{ type: 'pasteTableCells', ...place, ...at, values }])
    },
    duplicate() {
      if (!isPossible.value) return
      const before = elementIds()
      if (deck.run([{ type: 'duplicateElements', ...target() }])) {
        selection.select([...elementIds()].filter((id) => !before.has(id)))
      }
    },
    nudge: (dx, dy) => isPossible.value && void deck.run([{ type: 'nudgeSelection', ...free('noMove'), dx, dy }]),
    order: (mode) => canChange.value && void deck.run([{ type: 'arrangeElements', ...unlocked(), mode }]),
    align(mode) {
      const isOne = selection.elementIds.value.length === 1 || (groups.value.size === 1 && !groups.value.has(undefined))
      const relativeTo = isOne || (isToSlide.value && !isDistribution(mode)) ? 'slide' : 'selection'
      if (isPossible.value) deck.run([{ type: 'alignElements', ...free('noMove'), mode, relativeTo }])
    },
    isToSlide,
    canAlign: (mode) => isPossible.value && (!isDistribution(mode) || selection.elementIds.value.length > 2),
    rotate: (delta) => isPossible.value && void deck.run([{ type: 'rotateSelection', ...free('noRotation'), delta }]),
    group: () => void deck.run([{ type: 'groupElements', ...unlocked() }]),
    ungroup: () => void deck.run([{ type: 'ungroupElements', ...unlocked() }]),
  }
}
