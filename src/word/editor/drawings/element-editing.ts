/*
 * Turns what people do inside an open drawing into batches of document commands, without changing
 * the node itself. The stored node passes through `asShown` to become the open drawing, from which
 * the chosen elements and the canvas elements are derived. Each action builds its commands from
 * that shown state and hands them to the inner `run`, which puts the sizes of grown text boxes in
 * front. The results come back through `selectedDrawing`, while the open flag and the chosen ids
 * are the only state kept here.
 */
import { computed, type ComputedRef, ref, type Ref, watch } from 'vue'
import { type DrawingElement, selectionBounds, translateElements } from '@/graphics/shapes'
import { marginsOfNewShape } from '@/word/layout'
import type { DocxCommand, DrawingNode, WordDrawingElement } from '@/word/model'
import { canvasElements } from '@/word/render'

type Edit = WordDrawingElement & { readonly id: string }
export type ArrangeMode = 'bringToFront' | 'bringForward' | 'sendBackward' | 'sendToBack'
type Effect = 'shadow' | 'glow' | 'fillGradient'

/**
 * Both colours are kept without the hash sign, which is put in front where they are used.
 */
const FILL = 'D9EAF7'
const OUTLINE = '156082'
/** So far a pasted shape stands from its source, in pixels. */
const BESIDE = 16
const SHAPE = { width: 140, height: 64 }
/**
 * There is no entry for `fillGradient`, as its stops are made from each element's own fill.
 */
const USUAL_EFFECTS = {
  shadow: { angle: 45, distancePx: 4, blurPx: 6, color: '#000000', opacity: 0.35 },
  glow: { color: '#4472C4', radiusPx: 8, opacity: 0.5 },
} as const

/** Working inside a drawing: its shapes, connectors and pictures one by one. */
export interface DrawingElementEditing {
  /** The drawing that is worked in. */
  readonly openDrawing: ComputedRef<DrawingNode | undefined>
  /**
   * Ids as they were set; one that the drawing doesn't contain simply matches no element.
   */
  readonly selectedDrawingElementIds: Ref<readonly string[]>
  readonly selectedDrawingElements: ComputedRef<readonly WordDrawingElement[]>
  /** As the drawing canvas takes them. */
  readonly openElements: ComputedRef<readonly DrawingElement[]>
  /**
   * What the file says of text boxes that have grown with their texts, as it is seen. Goes before other changes: shapes that
   * are turned or stand beside others don't grow.
   */
  grownBoxCommands(): readonly DocxCommand[]
  openDrawingElements(elementIds?: readonly string[]): void
  closeDrawingElements(): void
  /** Beside what is chosen; in the corner when nothing is. */
  pasteDrawingElements(elements: readonly WordDrawingElement[]): void
  /** Takes over what the canvas has changed. */
  updateSelectedDrawingElements(changed: readonly DrawingElement[]): void
  /**
   * Returning undefined leaves that element alone. The changes for all chosen elements go out as
   * one batch.
   */
  changeDrawingElements(make: (element: WordDrawingElement) => Partial<WordDrawingElement> | undefined): void
  /** It says its name until people write something else. */
  addDrawingShape(shapeType: string, name: string): void
  addDrawingConnector(connectorType: 'straight' | 'elbow' | 'curved'): void
  toggleDrawingEffect(effect: Effect): void
  rotateSelectedDrawingElements(degrees: number): void
  arrangeSelectedDrawingElements(mode: ArrangeMode): void
  alignSelectedDrawingElements(mode: string): void
  groupSelectedDrawingElements(): void
  ungroupSelectedDrawingElements(): void
  deleteSelectedDrawingElements(): void
  duplicateSelectedDrawingElements(): void
}

interface Ports {
  /**
   * May be anything that can be selected; `inFile` decides whether it is a drawing that can be
   * opened.
   */
  readonly selectedDrawing: ComputedRef<unknown>
  readonly pictureSource: (element: WordDrawingElement) => string | undefined
  /** With text boxes as high as their texts. */
  readonly asShown: (node: DrawingNode) => DrawingNode
  /**
   * Has to have brought its result into `selectedDrawing` by the time it returns, since adding
   * elements looks for the new ids straight afterwards.
   */
  readonly run: (commands: readonly DocxCommand[]) => unknown
}

/** "Decision" of "Flowchart: decision": what the shape says, not where it is looked for. */
const ownName = (name: string) => name.replace(/^.+[:：]\s*(.)/, (_, first: string) => first.toUpperCase())

const isShape = ({ kind }: WordDrawingElement) => kind === 'shape' || kind === 'text'
const isConnector = ({ kind }: WordDrawingElement) => kind === 'connector' || kind === 'line'

export function useDrawingElementEditing({
  selectedDrawing,
  pictureSource,
  asShown,
  run: runAsTold,
}: Ports): DrawingElementEditing {
  // Only the wish to work inside; with an unsuitable selection the flag can be true while
  // `openDrawing` stays undefined.
  const isOpen = ref(false)
  const selectedDrawingElementIds = ref<readonly string[]>([])
  // The node as stored, kept apart from the shown one so that the two can be compared for growth.
  const inFile = computed(() => {
    const node = selectedDrawing.value as DrawingNode | undefined
    return isOpen.value && node?.type === 'inlineDrawing' && !node.advancedObject ? node : undefined
  })
  const openDrawing = computed(() => inFile.value && asShown(inFile.value))
  // An unchanged object from `asShown` means that nothing has grown, and ends this early.
  // Otherwise the drawing's size is written along with each differing height: a box stored at 40
  // and seen at 90 gets `height: 90`. A missing or zero width is left out of the format.
  function grownBoxCommands(): DocxCommand[] {
    const [before, shown] = [inFile.value, openDrawing.value]
    if (!before || !shown || shown === before) return []
    const { id: drawingId, widthPx, heightPx } = shown
    // Elements are paired by position, so `asShown` must keep their number and order.
    const grown = shown.elements.filter(({ height }, index) => height !== before.elements[index]!.height)
    return [
      { type: 'drawing.format', drawingId, format: { ...(widthPx && { widthPx }), heightPx: heightPx! } },
      ...grown.map(({ id, height }) => write(id, { height })),
    ]
  }
  // The sizes are worked out before anything is run, so the caller's commands apply to a drawing
  // that already has the heights people see.
  const run = (commands: readonly DocxCommand[]) => runAsTold([...grownBoxCommands(), ...commands])
  // Watches the id rather than the node: an edit that yields a new object with the same id keeps
  // the drawing open, while another drawing closes it and drops the choice.
  watch(
    () => (selectedDrawing.value as DrawingNode | undefined)?.id,
    () => {
      isOpen.value = false
      selectedDrawingElementIds.value = []
    },
  )
  const openElements = computed(() => (openDrawing.value ? canvasElements(openDrawing.value, pictureSource) : []))
  // Follows the order of the drawing's elements, not the order in which they were chosen.
  const selected = computed(() => {
    const ids = new Set(selectedDrawingElementIds.value)
    return openDrawing.value?.elements.filter(({ id }) => ids.has(id)) ?? []
  })

  // Needs an open drawing; callers check that first.
  const target = () => ({ drawingId: openDrawing.value!.id, elementIds: selectedDrawingElementIds.value })
  const write = (elementId: string, changes: Partial<WordDrawingElement>): DocxCommand =>
    ({ type: 'drawing.element.update', drawingId: openDrawing.value!.id, elementId, changes }) as DocxCommand
  /** Does nothing while no element is selected. */
  const onSelected = (make: (ids: ReturnType<typeof target>) => DocxCommand) => {
    if (openDrawing.value && selectedDrawingElementIds.value.length) run([make(target())])
  }
  function changeDrawingElements(make: (element: WordDrawingElement) => Partial<WordDrawingElement> | undefined) {
    const commands = selected.value.flatMap((element) => {
      const changes = make(element)
      return changes ? [write(element.id, changes)] : []
    })
    if (commands.length) run(commands)
  }
  // Adds and fits in one batch, then chooses what was added. The new elements are recognised by
  // ids that weren't there before, so it works whatever ids they end up with.
  function add(...elements: readonly (Omit<Edit, 'id'> & { readonly id?: string })[]) {
    const before = new Set(openDrawing.value!.elements.map(({ id }) => id))
    const drawingId = openDrawing.value!.id
    // The drawing grows with what is added.
    run([
      ...elements.map((element): DocxCommand => {
        return { type: 'drawing.element.add', drawingId, element: { id: '', ...element } as Edit }
      }),
      { type: 'drawing.canvas.fit', drawingId, padding: 1 },
    ])
    // Reads the drawing again after the run; the ids gathered above would be useless if they were
    // taken here.
    selectedDrawingElementIds.value = openDrawing.value!.elements.flatMap(({ id }) => (before.has(id) ? [] : [id]))
  }

  return {
    openDrawing,
    selectedDrawingElementIds,
    selectedDrawingElements: selected,
    openElements,
    grownBoxCommands,
    openDrawingElements(elementIds = []) {
      isOpen.value = true
      selectedDrawingElementIds.value = elementIds
    },
    closeDrawingElements() {
      isOpen.value = false
      selectedDrawingElementIds.value = []
    },
    pasteDrawingElements(elements) {
      // One box around everything pasted, so the elements move together and keep their distances.
      // Without such a box nothing is pasted.
      const bounds = selectionBounds(elements as readonly DrawingElement[])
      if (!openDrawing.value || !bounds) return
      const { x, y } = selectionBounds(selected.value as readonly DrawingElement[]) ?? { x: 0, y: 0 }
      // One stamp serves the whole paste: group and connector references get the same prefix as
      // the ids they point to and still match, while a second paste gets other ids.
      const stamp = crypto.randomUUID()
      const named = (id: string) => `${stamp}-${id}`
      // With a source at x 100 and a chosen element at x 200, the shift is 200 + 16 - 100 = 116,
      // which puts the copy at 216. With nothing chosen it lands at 16.
      const moved = translateElements(
        elements as readonly DrawingElement[],
        x + BESIDE - bounds.x,
        y + BESIDE - bounds.y,
      )
      add(
        ...(moved as readonly WordDrawingElement[]).map((element) => ({
          ...element,
          id: named(element.id),
          ...(element.groupId && { groupId: named(element.groupId) }),
          ...(element.fromElementId && { fromElementId: named(element.fromElementId) }),
          ...(element.toElementId && { toElementId: named(element.toElementId) }),
        })),
      )
    },
    updateSelectedDrawingElements(changed) {
      // Compares with the canvas form, because that is the form in which the changes arrive.
      const before = new Map(openElements.value.map((element) => [element.id, element]))
      const commands = changed.flatMap((element) => {
        const old = before.get(element.id)
        // Values are compared as JSON, so equal objects or lists that were merely rebuilt don't
        // count as changes. `geometry` is never written back.
        const changes = Object.entries(element).filter(
          ([key, value]) => key !== 'geometry' && JSON.stringify(value) !== JSON.stringify(old?.[key as 'x']),
        )
        // Elements that the open drawing doesn't know are passed over.
        return old && changes.length ? [write(element.id, Object.fromEntries(changes))] : []
      })
      const { id: drawingId, widthPx = 0, heightPx = 0 } = openDrawing.value!
      // Width and height can be negative, as with a connector that runs leftwards: x 100 and width
      // -120 reach to -20, which is outside.
      const isOutside = changed.some(
        ({ x, y, width, height }) =>
          Math.min(x, x + width) < 0 ||
          Math.min(y, y + height) < 0 ||
          Math.max(x, x + width) > widthPx ||
          Math.max(y, y + height) > heightPx,
      )
      // Comes last, so that the fit sees the new positions.
      if (isOutside) commands.push({ type: 'drawing.canvas.fit', drawingId, padding: 1 })
      if (commands.length) run(commands)
    },
    changeDrawingElements,
    // Places shapes in a grid by how many there are, not by where they stand. A width of 620 gives
    // floor(580 / 164) = 3 columns, so a fifth shape goes to column 1 of row 1, at x 196 and y
    // 140.
    addDrawingShape(shapeType, name) {
      const { elements, widthPx = 620 } = openDrawing.value!
      const count = elements.filter(isShape).length
      // 164 is the shape's width of 140 plus a gap of 24. The gap is added once to the room
      // because the last column needs none; a narrow drawing still gets one column.
      const columns = Math.max(1, Math.floor((widthPx - 64 + 24) / 164))
      add({
        kind: 'shape',
        shapeType,
        x: 32 + 164 * (count % columns),
        y: 48 + 92 * Math.floor(count / columns),
        ...SHAPE,
        text: ownName(name),
        textMargins: marginsOfNewShape({ ...SHAPE, shapeType }),
        fill: `#${FILL}`,
        stroke: `#${OUTLINE}`,
        strokeWidth: 1.5,
        textAlignment: 'center',
        verticalAlignment: 'middle',
      })
    },
    addDrawingConnector(connectorType) {
      const { elements } = openDrawing.value!
      const chosen = selected.value.filter(isShape)
      const shapes = elements.filter(isShape)
      // Joins the first two chosen shapes in drawing order; with fewer than two chosen, the last
      // two shapes of the drawing.
      const [from, to] = chosen.length >= 2 ? chosen : shapes.slice(-2)
      // Used only for loose connectors, to keep a new one from covering the one before.
      const offset = 18 * elements.filter(isConnector).length
      const line = {
        kind: 'connector',
        connectorType,
        stroke: `#${OUTLINE}`,
        strokeWidth: 2,
        endArrow: 'triangle',
      } as const
      if (!from || !to) {
        // A straight one lies flat; the others need some height for their bend to show.
        const height = connectorType === 'straight' ? 0 : 72
        return add({ ...line, x: 80 + offset, y: 110 + offset, width: 140, height })
      }
      // Runs from the middle of the right side to the middle of the target's left side. From a 140
      // by 64 shape at (32, 48) it starts at (172, 80); a target further left makes the width
      // negative.
      const [x, y] = [from.x + from.width, from.y + from.height / 2]
      add({
        ...line,
        x,
        y,
        width: to.x - x,
        height: to.y + to.height / 2 - y,
        fromElementId: from.id,
        toElementId: to.id,
      })
    },
    // A mixed choice is switched on for all; only when all have the effect is it taken off.
    toggleDrawingEffect(effect) {
      const chosen = effect === 'fillGradient' ? selected.value.filter(isShape) : selected.value
      // The length is checked because `every` is true for an empty list.
      const isOn = chosen.length > 0 && chosen.every((element) => element[effect])
      changeDrawingElements((element) => {
        // The walk covers the whole selection, so what can't take a gradient is dropped here.
        if (!chosen.includes(element)) return undefined
        if (isOn) return { [effect]: null } as unknown as Partial<WordDrawingElement>
        if (effect !== 'fillGradient') return { [effect]: USUAL_EFFECTS[effect] }
        // Fades from the element's own fill to white, or from the usual fill where it has none.
        const color = element.fill && element.fill !== 'none' ? element.fill : `#${FILL}`
        const stops = [
          { offset: 0, color },
          { offset: 1, color: '#FFFFFF' },
        ]
        return { fillGradient: { type: 'linear', angle: 90, stops } }
      })
    },
    // The second remainder keeps the angle from 0 up to 360, since `%` keeps the sign: 350 + 30
    // gives 20, and 0 - 30 gives 330. Connectors aren't turned.
    rotateSelectedDrawingElements: (degrees) =>
      changeDrawingElements((element) =>
        isConnector(element) ? undefined : { rotation: ((((element.rotation ?? 0) + degrees) % 360) + 360) % 360 },
      ),
    arrangeSelectedDrawingElements: (mode) =>
      onSelected((chosen) => ({ type: 'drawing.elements.arrange', ...chosen, mode })),
    // A single element has no others to line up with, so it is aligned to the canvas.
    alignSelectedDrawingElements: (mode) =>
      onSelected((chosen) => ({
        type: 'drawing.elements.align',
        ...chosen,
        mode,
        relativeTo: chosen.elementIds.length > 1 ? 'selection' : 'canvas',
      })),
    groupSelectedDrawingElements: () => onSelected((chosen) => ({ type: 'drawing.elements.group', ...chosen })),
    ungroupSelectedDrawingElements: () => onSelected((chosen) => ({ type: 'drawing.elements.ungroup', ...chosen })),
    deleteSelectedDrawingElements() {
      if (!openDrawing.value) return
      // Taken before the choice is cleared, as the ids would be gone afterwards.
      const { drawingId, elementIds } = target()
      selectedDrawingElementIds.value = []
      run(elementIds.map((elementId) => ({ type: 'drawing.element.delete', drawingId, elementId })))
    },
    // The choice stays on the originals, unlike after adding or pasting.
    duplicateSelectedDrawingElements: () => onSelected((chosen) => ({ type: 'drawing.elements.duplicate', ...chosen })),
  }
}
