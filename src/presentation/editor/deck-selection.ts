import { isEqual } from '@/schema'
import { computed, type ComputedRef, type ShallowRef, shallowRef, watch } from 'vue'
import {
  type CellNow,
  isElementHidden,
  isInheritedProjection,
  normalizeDeckSelection,
  type PptxDeckSelection,
  type PptxDiagramElement,
  type PptxElement,
  type PptxSlide,
  type PptxTableElement,
} from '../model'
import { areaAt, type CellRange } from './cell-range'
import type { DeckBinding } from './deck-binding'

/** As the panel of objects locks them: nothing but copying is done with them. */
export const isLocked = ({ locks }: Pick<PptxElement, 'locks'>): boolean => locks?.noMove === true

/** What people have chosen: slides in the list, elements on the current slide, cells of a table. */
export interface DeckSelection {
  /** In the order of the deck; never empty while there are slides. */
  readonly slideIds: ComputedRef<readonly string[]>
  /** The place behind the last selected slide, from 0: copies of slides and those of other files go there. */
  readonly afterSlides: ComputedRef<number>
  /** The slide on the stage. */
  readonly slide: ComputedRef<PptxSlide | undefined>
  /** From 0; -1 without slides. */
  readonly slideIndex: ComputedRef<number>
  readonly elementIds: ComputedRef<readonly string[]>
  /** Those that were chosen before these, on the same slide. */
  readonly elementIdsBefore: ComputedRef<readonly string[]>
  readonly elements: ComputedRef<readonly PptxElement[]>
  /** Those that commands may change: locked ones stay selected, and as they are. */
  readonly unlocked: ComputedRef<readonly PptxElement[]>
  /** The selected table, when it is alone. */
  readonly table: ComputedRef<PptxTableElement | undefined>
  /** The selected diagram, when it is alone. */
  readonly diagram: ComputedRef<PptxDiagramElement | undefined>
  /** The chosen one of its nodes. */
  readonly diagramNodeId: ComputedRef<string | undefined>
  /** All of a merged cell when it is selected alone. */
  readonly cells: ComputedRef<CellRange | undefined>
  /** As connected applications and the host read it. */
  readonly record: Readonly<ShallowRef<PptxDeckSelection>>
  /** `range` takes all slides up to this one, `toggle` adds it or takes it out. */
  selectSlide(id: string, mode?: 'only' | 'range' | 'toggle'): void
  selectSlides(ids: readonly string[]): void
  stepSlide(step: number): void
  /** Members of a group bring the whole group, unless `single` asks for them alone. */
  select(ids: readonly string[], options?: { readonly single?: boolean }): void
  toggle(id: string): void
  /** Hidden elements too. */
  selectAll(): void
  /** Of the selected diagram; nothing gives up the choice. */
  selectDiagramNode(id: string | undefined): void
  selectCells(elementId: string, row: number, column: number, options?: { readonly extends?: boolean }): void
  /** Tells where the selected cells stand now that rows or columns have come or gone. */
  moveCells(cellNow: CellNow): void
  clear(): void
}

export const groupOf = (element: Pick<PptxElement, 'tags'>): string | undefined => element.tags?.editorGroupId

/** What can be chosen on a slide: not what shows through from its layout, nor what is hidden. */
export const isSelectable = (element: PptxElement): boolean =>
  !isInheritedProjection(element) && !isElementHidden(element) && !element.locks?.noSelection

export function useDeckSelection(deck: DeckBinding, onChange: (selection: PptxDeckSelection) => void): DeckSelection {
  const record = shallowRef<PptxDeckSelection>({ elementIds: [] })
  const elementIdsBefore = shallowRef<readonly string[]>([])
  const chosenSlides = shallowRef<readonly string[]>([])
  const chosenNode = shallowRef<{ readonly elementId: string; readonly nodeId: string }>()
  let rangeAnchor: string | undefined
  let lastIndex = 0

  const slides = computed(() => deck.document.value?.slides ?? [])
  const slideIndex = computed(() => slides.value.findIndex(({ id }) => id === record.value.slideId))
  const slide = computed(() => slides.value[slideIndex.value])

  function set(next: Partial<PptxDeckSelection>) {
    const { value: document } = deck.document
    const { value: before } = record
    record.value = document ? normalizeDeckSelection(document, next) : { elementIds: [] }
    if (record.value.slideId !== before.slideId) elementIdsBefore.value = []
    else if (!isEqual(record.value.elementIds, before.elementIds)) elementIdsBefore.value = before.elementIds
    chosenNode.value = undefined
    // Whoever goes on with something on the slide means this slide, not all that were selected before.
    if (record.value.elementIds.length) chosenSlides.value = []
    if (slideIndex.value >= 0) lastIndex = slideIndex.value
    onChange(record.value)
  }

  // A slide or element that is gone can't stay chosen; its neighbour takes the place.
  watch(
    deck.document,
    (document, before) => {
      if (!document) return
      const { slideId } = record.value
      const known = new Set(document.slides.map(({ id }) => id))
      const isThere = slideId !== undefined && known.has(slideId)
      const isLeft = ({ id }: { readonly id: string }) => known.has(id)
      const near =
        before?.slides.slice(lastIndex).find(isLeft) ??
        before?.slides.slice(0, lastIndex).findLast(isLeft) ??
        document.slides[Math.min(lastIndex, document.slides.length - 1)]
      chosenSlides.value = chosenSlides.value.filter((id) => known.has(id))
      record.value = normalizeDeckSelection(
        document,
        isThere ? record.value : near ? { slideId: near.id, elementIds: [] } : {},
      )
      if (slideIndex.value >= 0) lastIndex = slideIndex.value
    },
    { flush: 'sync' },
  )

  const elements = computed(() => {
    const ids = new Set(record.value.elementIds)
    return slide.value?.elements.filter(({ id }) => ids.has(id)) ?? []
  })
  const table = computed(() => {
    const [only, another] = elements.value
    return only?.type === 'table' && !another ? only : undefined
  })

  const diagram = computed(() => {
    const [only, another] = elements.value
    return only?.type === 'diagram' && !another ? only : undefined
  })

  function withGroups(ids: readonly string[]): string[] {
    const all = slide.value?.elements.filter(isSelectable) ?? []
    const wanted = new Set(ids)
    const groups = new Set(all.filter(({ id }) => wanted.has(id)).flatMap((one) => groupOf(one) ?? []))
    return all.filter((one) => wanted.has(one.id) || groups.has(groupOf(one) ?? '')).map(({ id }) => id)
  }

  const selection: DeckSelection = {
    slideIds: computed(() => {
      const chosen = new Set(chosenSlides.value)
      const { slideId } = record.value
      if (slideId !== undefined && !chosen.has(slideId)) return [slideId]
      return slides.value.filter(({ id }) => chosen.has(id)).map(({ id }) => id)
    }),
    afterSlides: computed(() => slides.value.findIndex(({ id }) => id === selection.slideIds.value.at(-1)) + 1),
    slide,
    slideIndex,
    elementIds: computed(() => record.value.elementIds),
    elementIdsBefore: computed(() => elementIdsBefore.value),
    elements,
    unlocked: computed(() => elements.value.filter((element) => !isLocked(element))),
    table,
    cells: computed(() => {
      const { tableCellSelection: cells } = record.value
      if (!cells || cells.elementId !== table.value?.id) return undefined
      const { anchorRow, anchorColumn, focusRow, focusColumn } = cells
      if (anchorRow === focusRow && anchorColumn === focusColumn) return areaAt(table.value, focusRow, focusColumn)
      return {
        startRow: Math.min(anchorRow, focusRow),
        startColumn: Math.min(anchorColumn, focusColumn),
        endRow: Math.max(anchorRow, focusRow),
        endColumn: Math.max(anchorColumn, focusColumn),
      }
    }),
    diagram,
    diagramNodeId: computed(() => {
      const { elementId, nodeId } = chosenNode.value ?? {}
      const isThere = diagram.value?.id === elementId && diagram.value?.diagram?.nodes?.some(({ id }) => id === nodeId)
      return isThere ? nodeId : undefined
    }),
    record,
    selectSlide(id, mode = 'only') {
      const order = slides.value.map((one) => one.id)
      const anchor = rangeAnchor !== undefined && order.includes(rangeAnchor) ? rangeAnchor : record.value.slideId
      if (mode === 'range' && anchor !== undefined) {
        const [from, to] = [order.indexOf(anchor), order.indexOf(id)].toSorted((a, b) => a - b)
        chosenSlides.value = order.slice(from, to! + 1)
      } else if (mode === 'toggle') {
        const present = new Set(selection.slideIds.value)
        if (present.has(id) && present.size > 1) present.delete(id)
        else present.add(id)
        chosenSlides.value = order.filter((one) => present.has(one))
        rangeAnchor = id
        if (!present.has(id)) {
          set({ slideId: chosenSlides.value[0], elementIds: [] })
          return
        }
      } else {
        chosenSlides.value = [id]
        rangeAnchor = id
      }
      if (record.value.slideId !== id || record.value.elementIds.length) set({ slideId: id, elementIds: [] })
    },
    selectSlides(ids) {
      if (!ids.length) return
      chosenSlides.value = ids
      rangeAnchor = ids[0]
      set({ slideId: ids[0], elementIds: [] })
    },
    stepSlide(step) {
      const next = slides.value[Math.min(slides.value.length - 1, Math.max(0, slideIndex.value + step))]
      if (next && next.id !== record.value.slideId) selection.selectSlide(next.id)
    },
    select(ids, { single = false } = {}) {
      set({ slideId: record.value.slideId, elementIds: single ? ids : withGroups(ids) })
    },
    toggle(id) {
      const whole = new Set(withGroups([id]))
      const { elementIds } = record.value
      const isChosen = elementIds.includes(id)
      selection.select(isChosen ? elementIds.filter((one) => !whole.has(one)) : [...elementIds, ...whole], {
        single: true,
      })
    },
    selectAll() {
      const { value: grid } = table
      const { value: chosen } = selection.cells
      if (grid && chosen) {
        const [endRow, endColumn] = [grid.rows.length - 1, grid.rows[0]!.cells.length - 1]
        const all = { startRow: 0, startColumn: 0, endRow, endColumn }
        // From cells to all of them, then to everything on the slide.
        if (!isEqual(chosen, all)) {
          selection.selectCells(grid.id, 0, 0)
          selection.selectCells(grid.id, endRow, endColumn, { extends: true })
          return
        }
      }
      const own = slide.value?.elements.filter((element) => !isInheritedProjection(element)) ?? []
      selection.select(
        own.map(({ id }) => id),
        { single: true },
      )
    },
    selectDiagramNode(nodeId) {
      const { value: element } = diagram
      chosenNode.value = element && nodeId !== undefined ? { elementId: element.id, nodeId } : undefined
    },
    selectCells(elementId, row, column, { extends: isExtended = false } = {}) {
      const { tableCellSelection: before, slideId } = record.value
      const isKept = isExtended && before?.elementId === elementId
      set({
        slideId,
        elementIds: [elementId],
        tableCellSelection: {
          elementId,
          anchorRow: isKept ? before.anchorRow : row,
          anchorColumn: isKept ? before.anchorColumn : column,
          focusRow: row,
          focusColumn: column,
        },
      })
    },
    moveCells(cellNow) {
      const { tableCellSelection: cells, slideId } = record.value
      if (!cells || slideId === undefined) return
      const { elementId, anchorRow, anchorColumn, focusRow, focusColumn } = cells
      const table = { slideId, elementId }
      const anchor = cellNow(table, { row: anchorRow, column: anchorColumn })
      const focus = cellNow(table, { row: focusRow, column: focusColumn })
      // What is typed next isn't for those that have come into their place.
      if (!anchor || !focus) return selection.clear()
      const from = { anchorRow: anchor.row, anchorColumn: anchor.column }
      const to = { focusRow: focus.row, focusColumn: focus.column }
      set({ ...record.value, tableCellSelection: { elementId, ...from, ...to } })
    },
    clear: () => set({ slideId: record.value.slideId, elementIds: [] }),
  }
  return selection
}
