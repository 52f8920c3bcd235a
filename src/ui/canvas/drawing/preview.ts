import { computed, shallowReactive } from 'vue'
import { elementBounds, routeConnectorEndpoints, translateElements } from '@/graphics/shapes'
import type { DrawingElement } from '@/graphics/shapes'

/** Shows elements as a gesture would leave them, and tells what to commit in the end. */
export interface CanvasPreview {
  /** What stands on screen in place of the host's record; nothing for most elements. */
  get(id: string): DrawingElement | undefined
  /** Records to show, and to commit when the gesture ends. Connectors that hang on them follow. */
  show(records: readonly DrawingElement[]): void
  /** The same for elements that only move: quick, however many they are. */
  startMove(elements: readonly DrawingElement[]): (dx: number, dy: number) => DrawingElement[]
  /** What was last shown; the host's records are on screen again. */
  take(): readonly DrawingElement[]
}

/**
 * @param elements Those of the host, their glued connectors in place.
 * @param canvas The node in which the elements stand.
 */
export function createCanvasPreview(
  elements: () => readonly DrawingElement[],
  canvas: () => HTMLElement | undefined,
): CanvasPreview {
  const shown = shallowReactive(new Map<string, DrawingElement>())
  let pending: readonly DrawingElement[] = []
  let moved: readonly (HTMLElement | SVGElement)[] = []

  const byId = computed(() => new Map(elements().map((element) => [element.id, element])))
  const connectorsByShape = computed(() => {
    const hanging = new Map<string, DrawingElement[]>()
    for (const element of elements()) {
      if (element.kind !== 'connector') continue
      for (const id of new Set([element.fromElementId, element.toElementId])) {
        if (id === undefined) continue
        const known = hanging.get(id)
        if (known) known.push(element)
        else hanging.set(id, [element])
      }
    }
    return hanging
  })
  const isShape = (id: string | undefined): id is string => id !== undefined && byId.value.get(id)?.kind === 'shape'

  /** A connector between shapes as they are now. */
  function reattached(connector: DrawingElement, shapeNow: (id: string) => DrawingElement): DrawingElement {
    const shapes = [connector.fromElementId, connector.toElementId].filter(isShape).map(shapeNow)
    return shapes.length ? routeConnectorEndpoints([...shapes, connector]).at(-1)! : connector
  }

  /** Connectors that hang on the elements and aren't among them. */
  function followers(ids: ReadonlySet<string>): Set<DrawingElement> {
    const found = new Set<DrawingElement>()
    for (const id of ids) {
      for (const connector of connectorsByShape.value.get(id) ?? []) if (!ids.has(connector.id)) found.add(connector)
    }
    return found
  }

  return {
    get: (id) => shown.get(id),
    show(records) {
      pending = records
      for (const record of records) shown.set(record.id, record)
      const shapeNow = (id: string) => shown.get(id) ?? byId.value.get(id)!
      const ids = new Set(records.map(({ id }) => id))
      for (const connector of [...records.filter(({ kind }) => kind === 'connector'), ...followers(ids)]) {
        shown.set(connector.id, reattached(connector, shapeNow))
      }
    },
    startMove(moving) {
      const ids = new Set(moving.map(({ id }) => id))
      const shapes = moving.filter(({ kind }) => kind !== 'connector')
      const connectors = [...moving.filter(({ kind }) => kind === 'connector'), ...followers(ids)]
      const goesAlong = (connector: DrawingElement) =>
        [connector.fromElementId, connector.toElementId].every((id) =>
          isShape(id) ? ids.has(id) : ids.has(connector.id),
        )
      const whole = new Set([...shapes, ...connectors.filter(goesAlong)].map(({ id }) => id))
      const bent = connectors.filter(({ id }) => !whole.has(id))
      moved = nodesOf(canvas(), whole)
      return (dx, dy) => {
        pending = translateElements(moving, dx, dy)
        const isVisible = visibleArea(canvas())
        // Styles are set here, not rendered: hundreds of elements have to follow the pointer within a frame.
        for (const { style } of moved) style.translate = `${dx}px ${dy}px`
        const shapeNow = (id: string) => {
          const shape = byId.value.get(id)!
          return ids.has(id) ? { ...shape, x: shape.x + dx, y: shape.y + dy } : shape
        }
        for (const connector of bent) {
          if (!isVisible(connector, dx, dy)) continue
          const own = ids.has(connector.id) ? translateElements([connector], dx, dy)[0]! : connector
          shown.set(connector.id, reattached(own, shapeNow))
        }
        return pending as DrawingElement[]
      }
    },
    take() {
      const records = pending
      pending = []
      for (const { style } of moved) style.translate = ''
      moved = []
      shown.clear()
      return records
    },
  }
}

/**
 * Whether something of an element that is dragged can be seen, with some room around the window. The others are drawn
 * when the gesture ends.
 */
function visibleArea(canvas: HTMLElement | undefined): (element: DrawingElement, dx: number, dy: number) => boolean {
  const box = canvas?.getBoundingClientRect()
  if (!canvas || !box?.width) return () => true
  const scale = canvas.offsetWidth / box.width
  const [left, top] = [(-100 - box.left) * scale, (-100 - box.top) * scale]
  const [right, bottom] = [(innerWidth + 100 - box.left) * scale, (innerHeight + 100 - box.top) * scale]
  return (element, dx, dy) => {
    const { x, y, width, height } = elementBounds(element)
    return (
      Math.min(x, x + dx) <= right &&
      Math.max(x, x + dx) + width >= left &&
      Math.min(y, y + dy) <= bottom &&
      Math.max(y, y + dy) + height >= top
    )
  }
}

/** Whatever stands for the elements: the shapes themselves, labels, selection frames. */
function nodesOf(canvas: HTMLElement | undefined, ids: ReadonlySet<string>): (HTMLElement | SVGElement)[] {
  const find = (name: string, root: Element | undefined = canvas) =>
    [...(root?.querySelectorAll<HTMLElement | SVGElement>(`[${name}]`) ?? [])].map((node) => ({
      node,
      isAmong: ids.has(node.getAttribute(name)!),
    }))
  const among = (found: ReturnType<typeof find>) => found.filter(({ isAmong }) => isAmong).map(({ node }) => node)
  // Frames that all go the same way go together.
  const frames = [...(canvas?.querySelectorAll<HTMLElement>('[data-selection-frames]') ?? [])].flatMap((group) => {
    const found = find('data-editor-overlay-element-id', group)
    return found.length && found.every(({ isAmong }) => isAmong) ? [group] : among(found)
  })
  return [...among(find('data-ui-drawing-element-id')), ...among(find('data-ui-drawing-label')), ...frames]
}
