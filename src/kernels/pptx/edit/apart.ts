import type { PptxOperation, PptxTransaction } from '@/presentation/model'

const PLACES = ['x', 'y', 'width', 'height', 'rotation']

/** What an operation changes; nothing when that may be anything. */
function targetsOf(operation: PptxOperation): readonly string[] | undefined {
  switch (operation.type) {
    case 'updateElement':
    case 'resizeElement':
    case 'removeElement':
    case 'moveElement':
      return [`${operation.slideId} ${operation.elementId}`]
    case 'addElement':
      return [`${operation.slideId} ${operation.element.id}`]
    case 'updateSlide': {
      const fields = Object.keys(operation.patch)
      return fields.includes('elements') ? undefined : fields.map((field) => `${operation.slideId} / ${field}`)
    }
    case 'moveSlide':
      return []
    default:
      return undefined
  }
}

/** Connectors follow from where things are. */
const isMoving = (operation: PptxOperation) =>
  operation.type === 'resizeElement' ||
  (operation.type === 'updateElement' && PLACES.some((field) => field in operation.patch))
const isConnecting = (operation: PptxOperation) =>
  (operation.type === 'addElement' && 'connector' in operation.element) ||
  (operation.type === 'updateElement' && 'connector' in operation.patch)

/**
 * Whether one of two steps can be taken back without the other, in any order. Only changes within things that are there
 * go with everything else.
 */
export function areApart({ operations: typed }: PptxTransaction, { operations: others }: PptxTransaction): boolean {
  const isWithin = typed.every(({ type }) => ['updateElement', 'resizeElement', 'updateSlide'].includes(type))
  if (!isWithin || (typed.some(isMoving) && others.some(isConnecting))) return false
  const targets = typed.map(targetsOf)
  const changed = new Set(targets.flat())
  const slides = new Set(typed.map((operation) => ('slideId' in operation ? operation.slideId : undefined)))
  return (
    targets.every((names) => names !== undefined) &&
    others.every((operation) => {
      if (operation.type === 'insertSlide' || operation.type === 'removeSlide') return !slides.has(operation.slideId)
      return targetsOf(operation)?.every((name) => !changed.has(name)) === true
    })
  )
}
