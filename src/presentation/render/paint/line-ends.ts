import type { PptxLineEnd } from '../../model'
import { createSvg, nextSerial, rounded } from '../nodes'

/** Sizes of line ends in widths of the line. */
const SIZES = { sm: 2, med: 3, lg: 5 } as const
/** Thinner lines have ends as large as one of two points. */
const SMALLEST = 8 / 3

interface EndShape {
  readonly d: string
  /** How much of the end, from its back, lies on top of the line. */
  readonly back: number
  readonly isOpen?: true
}

/** Outlines in a box of 1 by 1 that points to the right, its tip at (1, 0.5). */
const SHAPES: Readonly<Record<Exclude<PptxLineEnd['type'], 'none'>, EndShape>> = {
  triangle: { d: 'M 0 0 L 1 0.5 L 0 1 Z', back: 0.05 },
  stealth: { d: 'M 0 0 L 1 0.5 L 0 1 L 0.35 0.5 Z', back: 0.4 },
  diamond: { d: 'M 0 0.5 L 0.5 0 L 1 0.5 L 0.5 1 Z', back: 0.5 },
  oval: { d: 'M 0 0.5 A 0.5 0.5 0 1 1 1 0.5 A 0.5 0.5 0 1 1 0 0.5 Z', back: 0.5 },
  arrow: { d: 'M 0.1 0.06 L 0.95 0.5 L 0.1 0.94', back: 0.9, isOpen: true },
}

export interface LineEnd {
  /** How much shorter the line must be for the end's tip to stand where the line ended. */
  readonly shortening: number
  readonly marker: SVGElement
  readonly reference: string
}

/** Diamonds and ovals sit on the line's end with their middle; arrows end there with their tip. */
const isCentred = ({ type }: PptxLineEnd) => type === 'diamond' || type === 'oval'

/** The marker of one end, or nothing. The end at the start of the line looks the other way. */
export function lineEnd(
  document: Document,
  end: PptxLineEnd | undefined,
  paint: string,
  lineWidth: number,
  isStart: boolean,
): LineEnd | undefined {
  if (!end || end.type === 'none') return undefined
  const { d, back, isOpen } = SHAPES[end.type] ?? SHAPES.triangle
  const unit = Math.max(SMALLEST, lineWidth)
  const length = SIZES[end.length ?? 'med'] * unit
  const breadth = SIZES[end.width ?? 'med'] * unit
  const id = `qrn-kit-pptx-line-end-${nextSerial()}`
  const marker = createSvg(document, 'marker', {
    id,
    markerUnits: 'userSpaceOnUse',
    markerWidth: rounded(length),
    markerHeight: rounded(breadth),
    viewBox: '0 0 1 1',
    preserveAspectRatio: 'none',
    refX: isCentred(end) ? 0.5 : back,
    refY: 0.5,
    orient: isStart ? 'auto-start-reverse' : 'auto',
    overflow: 'visible',
  })
  const look = isOpen
    ? {
        fill: 'none',
        stroke: paint,
        'stroke-width': rounded(lineWidth),
        'vector-effect': 'non-scaling-stroke',
        'stroke-linejoin': 'round',
        'stroke-linecap': 'round',
      }
    : { fill: paint }
  marker.append(createSvg(document, 'path', { d, ...look }))
  return { shortening: isCentred(end) ? 0 : length * (1 - back), marker, reference: `url(#${id})` }
}
