import type { IconName, TextIn } from '@/ui/base'
import type { WordDrawingElement } from '@/word/model'

export const CONNECTORS: readonly (readonly [id: 'straight' | 'elbow' | 'curved', icon: IconName])[] = [
  ['straight', 'line'],
  ['elbow', 'connector-elbow'],
  ['curved', 'connector-curved'],
]
export const ARROWS: readonly (readonly [id: TextIn<'docx.drawing.arrow'>, icon: IconName])[] = [
  ['none', 'line-arrow-none'],
  ['triangle', 'line-arrow-triangle'],
  ['stealth', 'line-arrow-stealth'],
  ['diamond', 'line-arrow-diamond'],
  ['oval', 'line-arrow-oval'],
]
/** The sides of a shape that a connector can hold on to, by their numbers. */
export const SITES = ['top', 'right', 'bottom', 'left'] as const

/** The same line, drawn from its other end. */
export function reversedConnector(line: WordDrawingElement): Partial<WordDrawingElement> {
  const { fromElementId, toElementId, fromConnectionSite, toConnectionSite, startArrow, endArrow, routePoints } = line
  const changes = {
    x: line.x + line.width,
    y: line.y + line.height,
    width: -line.width,
    height: -line.height,
    fromElementId: toElementId ?? null,
    toElementId: fromElementId ?? null,
    fromConnectionSite: toConnectionSite ?? null,
    toConnectionSite: fromConnectionSite ?? null,
    startArrow: endArrow ?? null,
    endArrow: startArrow ?? null,
    ...(routePoints && { routePoints: routePoints.toReversed() }),
  }
  // Null takes a value away.
  return changes as Partial<WordDrawingElement>
}
