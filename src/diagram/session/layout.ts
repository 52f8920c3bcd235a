import { isContainer, isList, type VsdxConnector, type VsdxElement, type VsdxPage } from '../model'

export type VsdxLayoutKind = 'flowchart' | 'hierarchy' | 'radial' | 'ring'

/** Where the elements of a page could stand; nothing has changed yet. */
export interface VsdxLayoutProposal {
  readonly kind: string
  readonly pageId: number
  /** Those that would move, then the connectors that would follow. */
  readonly elementIds: readonly string[]
  /** Their new records, for one `elements.update`. Connectors find their way when it is applied. */
  readonly elements: readonly VsdxElement[]
}

interface Box {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

/** Lanes and what parts them are there for the others. */
const isFrame = (element: VsdxElement): boolean =>
  (isContainer(element) && !isList(element)) ||
  (element.kind === 'shape' && element.shapeType.startsWith('crossFunctionalSeparator'))

/** Arranges shapes and pictures that aren't locked, or those of them that are named. */
export function proposeVsdxLayout(page: VsdxPage, kind: string, elementIds?: readonly string[]): VsdxLayoutProposal {
  const named = new Set(elementIds)
  const chosen = page.elements
    .filter((element) => element.kind !== 'connector' && !element.locked)
    .filter((element) => (named.size ? named.has(element.id) : !isFrame(element)))
    .sort((a, b) => a.id.localeCompare(b.id))
  if (!chosen.length) return { kind, pageId: page.id, elementIds: [], elements: [] }
  const places = kind === 'flowchart' || kind === 'hierarchy' ? grid(chosen, kind) : ring(chosen, kind === 'radial')
  const moved = new Map(chosen.map((element, index) => [element.id, moveTo(element, places[index]!)]))
  const numbers = new Set(chosen.map(({ sourceShapeId }) => sourceShapeId))
  const follows = (element: VsdxElement): element is VsdxConnector =>
    element.kind === 'connector' &&
    element.edgeKind !== 'line' &&
    [element.fromShapeId, element.toShapeId].some((id) => id !== undefined && numbers.has(id))
  const elements = page.elements.flatMap((element): VsdxElement[] => {
    if (follows(element)) return [freshRoute(element)]
    const next = moved.get(element.id)
    return next ? [next] : []
  })
  return {
    kind,
    pageId: page.id,
    elementIds: [...moved.keys(), ...page.elements.filter(follows).map(({ id }) => id)],
    elements,
  }
}

const moveTo = (element: VsdxElement, { x, y }: { readonly x: number; readonly y: number }): VsdxElement => {
  // The members of a group follow when the record is applied.
  return { ...element, x, y }
}

function boundsOf(elements: readonly VsdxElement[]): Box {
  const x = Math.min(...elements.map((one) => one.x))
  const y = Math.min(...elements.map((one) => one.y))
  const right = Math.max(...elements.map((one) => one.x + one.width))
  const bottom = Math.max(...elements.map((one) => one.y + one.height))
  return { x, y, width: right - x, height: bottom - y }
}

/** Rows for a hierarchy, columns for a flowchart. */
function grid(elements: readonly VsdxElement[], kind: string) {
  const { x, y } = boundsOf(elements)
  const [width, height] = largest(elements)
  const [stepX, stepY] = [width + Math.max(48, 0.55 * width), height + Math.max(48, 0.55 * height)]
  const count = Math.max(1, Math.ceil(Math.sqrt(elements.length)))
  return elements.map((_, index) => {
    const [line, place] = [Math.floor(index / count), index % count]
    return kind === 'hierarchy'
      ? { x: x + place * stepX, y: y + line * stepY }
      : { x: x + line * stepX, y: y + place * stepY }
  })
}

const largest = (elements: readonly VsdxElement[]): [width: number, height: number] => [
  Math.max(...elements.map(({ width }) => width)),
  Math.max(...elements.map(({ height }) => height)),
]

/** Room for an arrow between two elements of a ring. */
const BETWEEN = 24

function ring(elements: readonly VsdxElement[], hasMiddle: boolean) {
  const box = boundsOf(elements)
  const [middleX, middleY] = [box.x + box.width / 2, box.y + box.height / 2]
  const [widest, highest] = largest(elements)
  const size = Math.max(widest, highest)
  const around = elements.length - (hasMiddle ? 1 : 0)
  const directions = Array.from({ length: around }, (_, place) => {
    // A single one around the middle stands below it.
    const degrees = hasMiddle && around <= 1 ? 90 : -90 + (place / around) * 360
    const angle = (degrees * Math.PI) / 180
    return { x: Math.cos(angle), y: Math.sin(angle) }
  })
  /** From which radius on neighbours don't cover each other: boxes are wider across the ring's corners than along it. */
  const apart = directions.map((one, place) => {
    const next = directions[(place + 1) % around]!
    const [x, y] = [Math.abs(next.x - one.x), Math.abs(next.y - one.y)]
    return around < 2 ? 0 : Math.min((widest + BETWEEN) / x, (highest + BETWEEN) / y)
  })
  const radius = Math.max(1.5 * size, (elements.length * size) / (2 * Math.PI), ...apart)
  return elements.map(({ width, height }, index) => {
    const { x, y } = directions[hasMiddle ? index - 1 : index] ?? { x: 0, y: 0 }
    return { x: middleX + x * radius - width / 2, y: middleY + y * radius - height / 2 }
  })
}

/** Glued to the same shapes, wherever suits the new places. */
function freshRoute(connector: VsdxConnector): VsdxConnector {
  const {
    fromConnectionSite: _fromSite,
    toConnectionSite: _toSite,
    fromConnectionPosition: _fromPosition,
    toConnectionPosition: _toPosition,
    fromConnectionPointIndex: _fromIndex,
    toConnectionPointIndex: _toIndex,
    routePoints: _points,
    textBox: _textBox,
    ...rest
  } = connector
  return { ...rest, path: '' }
}
