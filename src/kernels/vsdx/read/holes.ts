import { pathBounds, type PathSegment } from '@/diagram/model'

type Figure = readonly PathSegment[]

function figuresOf(segments: readonly PathSegment[]): Figure[] {
  const figures: PathSegment[][] = []
  for (const segment of segments) {
    if (segment.type === 'M' || !figures.length) figures.push([])
    figures.at(-1)!.push(segment)
  }
  return figures
}

/** Twice the area within the corners and control points; its sign says which way round the figure runs. */
function turning(figure: Figure): number {
  const points = figure.flatMap((segment) => segment.points)
  let sum = 0
  for (let i = 0; i < points.length; i += 2) {
    const next = (i + 2) % points.length
    sum += points[i]! * points[next + 1]! - points[next]! * points[i + 1]!
  }
  return sum
}

function reversed(figure: Figure): PathSegment[] {
  const drawn = figure.filter(({ type }) => type !== 'Z')
  const points = drawn.flatMap((segment) => segment.points)
  const take = (pairs: number) => Array.from({ length: pairs }, () => points.splice(-2)).flat()
  const start: PathSegment = { type: 'M', points: take(1) }
  const back = drawn.slice(1).toReversed()
  return [
    start,
    ...back.map((one): PathSegment => ({ type: one.type, points: take(one.points.length / 2) })),
    ...figure.slice(drawn.length),
  ]
}

/**
 * The filled outlines of a shape as one whose inner figures are holes: files leave every other one empty, screens only
 * those that run the other way round. Nothing when no figure lies in another.
 */
export function withHoles(outlines: readonly (readonly PathSegment[])[]): PathSegment[] | undefined {
  const figures = outlines.flatMap(figuresOf)
  if (figures.length < 2) return undefined
  const boxes = figures.map(pathBounds)
  const depths = boxes.map((box, index) => {
    const isAround = (other: (typeof boxes)[number], i: number) =>
      i !== index &&
      box &&
      other &&
      other.left < box.left &&
      other.top < box.top &&
      other.right > box.right &&
      other.bottom > box.bottom
    return boxes.filter(isAround).length
  })
  if (!depths.some(Boolean)) return undefined
  return figures.flatMap((figure, index) =>
    turning(figure) > 0 === (depths[index]! % 2 === 0) ? figure : reversed(figure),
  )
}
