/*
 * Holds a drawing in memory and carries out the edits that a canvas and its toolbar ask for.
 * Additions, updates and removals end in `change`, which keeps the old list for undo and routes
 * the connectors again. Lists are replaced and not altered in place, since shallow refs notice
 * only a new value and the undo stacks hold on to the old arrays. The selection is a list of ids
 * beside the elements and takes no part in undo.
 */
import { computed, shallowRef } from 'vue'
import {
  alignElements,
  rotateElements,
  routeConnectorEndpoints,
  selectionBounds,
  translateElements,
} from '@/graphics/shapes'
import type { AlignmentMode, DrawingElement } from '@/graphics/shapes'
import { OFFICE_DRAWING_MIME_TYPE, parseOfficeDrawingPayload, serializeOfficeDrawingPayload } from '@/graphics/payloads'
import { createElementTransferAdapter, readDataTransfer, readSystemClipboard, writeSystemClipboard } from '@/ui/canvas'
import type { ClipboardContent, ClipboardReadResult, NewBox, NewConnector, QuickConnectDirection } from '@/ui/canvas'

/**
 * Counts for the whole page, so that new ids stay distinct between several drawings, too.
 */
let lastId = 0
const newId = () => `new-${++lastId}`

const line = { kind: 'connector', connectorType: 'elbow', endArrow: 'triangle', stroke: '#45576d' } as const
const look = { kind: 'shape', fill: '#e6f7f1', stroke: '#298c7c' } as const

/** The document behind a canvas of the gallery: elements, selection, undo, and the clipboard. */
export function useDrawing(first: readonly DrawingElement[]) {
  const elements = shallowRef(first)
  const selectedIds = shallowRef<readonly string[]>([])
  const past = shallowRef<readonly (readonly DrawingElement[])[]>([])
  const future = shallowRef<readonly (readonly DrawingElement[])[]>([])

  // With past [A] and B shown, a change to C leaves past [A, B] and C shown. The future is emptied
  // because its states followed from B and no longer fit.
  function change(next: readonly DrawingElement[]) {
    past.value = [...past.value, elements.value]
    future.value = []
    elements.value = routeConnectorEndpoints(next)
  }
  // Undo and redo are the same move with the stacks swapped. With past [A, B] and C shown, undo
  // leaves past [A], future [C] and B shown. It sets the elements directly, since going through
  // `change` would empty the future. An empty stack changes nothing.
  function step(from: typeof past, to: typeof past) {
    const state = from.value.at(-1)
    if (!state) return
    to.value = [...to.value, elements.value]
    from.value = from.value.slice(0, -1)
    elements.value = state
  }
  // Follows the order of the drawing, not that of the choice, and passes over ids whose element an
  // undo has taken away.
  const selected = computed(() => elements.value.filter(({ id }) => selectedIds.value.includes(id)))

  function add(...added: DrawingElement[]) {
    change([...elements.value, ...added])
    selectedIds.value = added.map(({ id }) => id)
  }
  function update(changed: readonly DrawingElement[]) {
    // An element whose id the drawing doesn't have is ignored, not added. Of two with the same id
    // the later one counts.
    const byId = new Map(changed.map((element) => [element.id, element]))
    change(elements.value.map((element) => byId.get(element.id) ?? element))
  }
  function remove(ids: readonly string[]) {
    const gone = new Set(ids)
    change(elements.value.filter(({ id }) => !gone.has(id)))
    selectedIds.value = []
  }
  /** A group is selected as a whole. */
  function select(ids: readonly string[]) {
    // With a and b in group g and c in none, asking for a and c finds the group g, its members a
    // and b, and selects a, c and b. The Set drops the second a.
    const groups = new Set(elements.value.flatMap(({ id, groupId }) => (groupId && ids.includes(id) ? [groupId] : [])))
    const members = elements.value.filter(({ groupId }) => groupId && groups.has(groupId)).map(({ id }) => id)
    selectedIds.value = [...new Set([...ids, ...members])]
  }
  function press(id: string, additive: boolean) {
    if (!additive) select([id])
    else if (selectedIds.value.includes(id)) selectedIds.value = selectedIds.value.filter((other) => other !== id)
    else select([...selectedIds.value, id])
  }

  /** Copies with ids of their own; their connectors hold on to the copies. */
  function insert(copied: readonly DrawingElement[], by = 20): string[] {
    // All ids are given out before any element is rewritten, as a connector may come before the
    // shapes that it joins. If a becomes new-1 and b becomes new-2, a connector from a to b joins
    // new-1 and new-2. An end at an element that wasn't copied finds no entry and becomes
    // undefined, so that the copy doesn't cling to the original.
    const ids = new Map(copied.map(({ id }) => [id, newId()]))
    const renamed = (id: string | undefined) => (id === undefined ? undefined : ids.get(id))
    const added = translateElements(copied, by, by).map((element) => ({
      ...element,
      id: ids.get(element.id)!,
      fromElementId: renamed(element.fromElementId),
      toElementId: renamed(element.toElementId),
    }))
    add(...added)
    return added.map(({ id }) => id)
  }

  // Gives one copy in two forms: the whole elements for programs that know the drawing type, and
  // their texts line by line for the others. Elements without a text add no line.
  function contentOf(copied: readonly DrawingElement[]): ClipboardContent {
    const payload = serializeOfficeDrawingPayload({
      kind: 'office-drawing',
      version: 1,
      source: 'vsdx',
      elements: [...copied],
    })
    return {
      plainText: copied.flatMap(({ text }) => text ?? []).join('\n'),
      customFormats: [{ mime: OFFICE_DRAWING_MIME_TYPE, payload }],
    }
  }
  const copy = (copied: readonly DrawingElement[]) => writeSystemClipboard(contentOf(copied))
  // A drawing goes before plain text, and text that isn't blank becomes a single rectangle. The
  // answer lists the ids of what was added, and is empty when nothing was.
  async function paste(content: ClipboardReadResult): Promise<string[]> {
    const payload = parseOfficeDrawingPayload(content.custom[OFFICE_DRAWING_MIME_TYPE])
    if (payload) return insert(payload.elements)
    const text = content.plainText.trim()
    if (!text) return []
    const id = newId()
    add({ id, ...look, shapeType: 'rect', x: 40, y: 40, width: 160, height: 60, text })
    return [id]
  }

  return {
    elements,
    selectedIds,
    selected,
    change,
    canUndo: () => past.value.length > 0,
    canRedo: () => future.value.length > 0,
    undo: () => step(past, future),
    redo: () => step(future, past),
    addShape(shapeType: string, text: string) {
      // Shapes fill rows of four by the number already there, and connectors don't count. With
      // five shapes the next gets column 1 and row 1, so x is 40 + 150 = 190 and y is 40 + 110 =
      // 150.
      const place = elements.value.filter(({ kind }) => kind === 'shape').length
      const id = newId()
      add({
        id,
        ...look,
        shapeType,
        text,
        x: 40 + (place % 4) * 150,
        y: 40 + Math.floor(place / 4) * 110,
        width: 110,
        height: 60,
      })
    },
    align: (mode: AlignmentMode) => update(alignElements(selected.value, mode)),
    rotate() {
      // The middle of the common bounds is the pivot, so that several elements turn as one body
      // and not each about itself.
      const { x, y, width, height } = selectionBounds(selected.value)!
      update(rotateElements(selected.value, { x: x + width / 2, y: y + height / 2 }, 90))
    },
    group() {
      // Ungroups only when each selected element is in a group. A single one without a group is
      // enough to gather the whole selection under a new id.
      const isGroup = selected.value.every(({ groupId }) => groupId)
      const groupId = isGroup ? undefined : newId()
      update(selected.value.map((element) => ({ ...element, groupId })))
    },
    /** For connected applications: takes and gives what copy and paste do. */
    transfer: createElementTransferAdapter<unknown>({
      accept: () => [OFFICE_DRAWING_MIME_TYPE, 'text/plain'],
      capture: () => (selected.value.length ? { formats: contentOf(selected.value) } : undefined),
      readOnly: () => false,
      keepPlace: () => () => {},
      focus: () => undefined,
      elementIds: () => elements.value.map(({ id }) => id),
      paste,
      messages: { readOnly: 'Read only.', retired: 'The page has changed.', declined: 'Nothing to insert.' },
    }),
    listeners: {
      select: press,
      selectionChange: select,
      updateElement: (element: DrawingElement) => update([element]),
      updateElements: update,
      deleteElement: (id: string) => remove([id]),
      deleteElements: remove,
      copyElements: copy,
      async cutElements(cut: readonly DrawingElement[]) {
        // The elements go only after the copy has succeeded. If writing to the clipboard fails,
        // they stay in the drawing.
        await copy(cut)
        remove(cut.map(({ id }) => id))
      },
      duplicateElements: (copied: readonly DrawingElement[]) => insert(copied),
      createTextBlock: (box: NewBox) => add({ id: newId(), ...look, shapeType: 'rect', text: '', ...box }),
      createConnector: (connector: NewConnector) => add({ id: newId(), ...line, ...connector }),
      quickConnect({ elementId, direction }: { elementId: string; direction: QuickConnectDirection }) {
        const from = elements.value.find(({ id }) => id === elementId)!
        const [dx, dy] = { up: [0, -1], right: [1, 0], down: [0, 1], left: [-1, 0] }[direction] as [number, number]
        const id = newId()
        // The new shape takes over size and look but not the text, and leaves a gap of 50. From x
        // 100 and width 110, "right" gives 100 + 160 = 260 and "left" gives -60, with y unchanged.
        const shape = { ...from, id, text: '', x: from.x + dx * (from.width + 50), y: from.y + dy * (from.height + 50) }
        const glue = { fromElementId: elementId, toElementId: id }
        // Shape and connector enter by one change, so that a single undo takes back both. The
        // connector's empty box is only a start, as `change` routes it by its two ends. `add`
        // isn't used because it would select the connector, too.
        change([...elements.value, shape, { id: newId(), ...line, x: 0, y: 0, width: 0, height: 0, ...glue }])
        selectedIds.value = [id]
      },
      async pasteRequest(data: DataTransfer) {
        const direct = readDataTransfer(data, [OFFICE_DRAWING_MIME_TYPE])
        // What another program's page wrote reaches an event only in part.
        const hasDrawing = direct.custom[OFFICE_DRAWING_MIME_TYPE] !== undefined
        await paste(hasDrawing ? direct : await readSystemClipboard([OFFICE_DRAWING_MIME_TYPE]))
      },
    },
  }
}
