/*
 * Reads the actions of OFD elements into plain records, either as a list or grouped by the region
 * they name. A region becomes the text of an SVG path, which serves as the key of its group, so
 * actions with equally written outlines come together.
 */
import {
  type ElementRecord,
  attribute,
  child,
  children,
  elementRecord,
  elementsOf,
  numbersOf,
  type OfdElement,
} from './markup'
import { short } from './geometry'

export interface OfdAction {
  readonly type: string
  /** "DO": the document opens; "PO", "PC": the page opens or closes; "CLICK". */
  readonly event: string
  readonly parameters: ElementRecord
}

const types = new Set(['Goto', 'GotoA', 'URI', 'Sound', 'Movie'])

function actionOf(action: OfdElement): OfdAction | undefined {
  // The first child of a known type decides; an action without one is dropped by both callers.
  const own = elementsOf(action).find(({ local }) => types.has(local))
  return own && { type: own.local, event: attribute(action, 'Event') ?? 'CLICK', parameters: elementRecord(own) }
}

/** The actions that an element has. */
export const actionsOf = (owner: OfdElement | undefined): OfdAction[] =>
  children(child(owner, 'Actions'), 'Action').flatMap((action) => actionOf(action) ?? [])

/** Actions to be clicked, by the places that they name; those without one come under an empty place. */
export function actionsByRegion(owner: OfdElement): Map<string, OfdAction[]> {
  const regions = new Map<string, OfdAction[]>()
  for (const element of children(child(owner, 'Actions'), 'Action')) {
    const action = actionOf(element)
    if (!action) continue
    const region = regionPath(child(element, 'Region'))
    // Actions of the same region keep their order in the document.
    regions.set(region, [...(regions.get(region) ?? []), action])
  }
  return regions
}

/**
 * Each area begins with its own M, so several can be joined into one path. A start of 10 20 and a
 * line to 30 20 give M10 20L30 20.
 */
function regionPath(region: OfdElement | undefined): string {
  return children(region, 'Area')
    .map((area) => {
      const point = (element: OfdElement, name: string) =>
        numbersOf(attribute(element, name)).slice(0, 2).map(short).join(' ')
      const steps = elementsOf(area).map((step) => {
        const points = (...names: string[]) => names.map((name) => point(step, name)).join(' ')
        switch (step.local) {
          case 'Move':
            return `M${points('Point1')}`
          case 'Line':
            return `L${points('Point1')}`
          case 'QuadraticBezier':
            return `Q${points('Point1', 'Point2')}`
          case 'CubicBezier':
            return `C${points('Point1', 'Point2', 'Point3')}`
          case 'Arc': {
            const flag = (name: string) => (attribute(step, name) === 'true' ? 1 : 0)
            const angle = short(Number(attribute(step, 'RotationAngle') ?? 0))
            // The order is that of an SVG arc: radii, rotation, the two flags as 0 or 1, then the
            // end point.
            return `A${point(step, 'EllipseSize')} ${angle} ${flag('LargeArc')} ${flag('SweepDirection')} ${point(step, 'EndPoint')}`
          }
          default:
            // Any other step closes the outline.
            return 'Z'
        }
      })
      return `M${point(area, 'Start')}${steps.join('')}`
    })
    .join('')
}
