import type { ShapePreset } from '../model'
import { STENCILS, type StencilEntry, type StencilIconPath, stencilIconPaths } from './catalog'
import type { MasterTexts } from './master-text'
import { masters as basicMasters } from './masters/basic'
import { BUILT_IN_STENCIL_IDS, stencilPresets } from './presets'

/** A stencil as a panel lists it before its shapes are there. */
export interface StencilTile {
  readonly id: string
  readonly label: string
  /** Its picture, in a box of 28 by 28. */
  readonly iconPaths: readonly StencilIconPath[]
}

const panelId = ({ id }: StencilEntry) => BUILT_IN_STENCIL_IDS[id] ?? id

export const STENCIL_TILES: readonly StencilTile[] = STENCILS.map((entry) => ({
  id: panelId(entry),
  label: entry.label,
  iconPaths: stencilIconPaths(entry),
}))

/** Shapes that are there at once: flowcharts, swimlanes and basic shapes. */
export const BUILT_IN_STENCIL_PRESETS: readonly ShapePreset[] = STENCILS.filter(
  ({ group }) => group === 'basic',
).flatMap((entry) => stencilPresets(entry, basicMasters[entry.id]!))

const GROUPS: Readonly<Record<StencilEntry['group'], () => Promise<{ readonly masters: MasterTexts }>>> = {
  basic: () => Promise.resolve({ masters: basicMasters }),
  diagrams: () => import('./masters/diagrams'),
  organization: () => import('./masters/organization'),
  timelines: () => import('./masters/timelines'),
}

const loads = new Map<string, Promise<readonly ShapePreset[]>>()

/** The shapes of a stencil, by the id of its tile; none for an unknown one. */
export function loadStencilShapes(id: string): Promise<readonly ShapePreset[]> {
  const entry = STENCILS.find((one) => panelId(one) === id)
  if (!entry) return Promise.resolve([])
  let load = loads.get(id)
  if (!load) {
    load = GROUPS[entry.group]().then(({ masters }) => stencilPresets(entry, masters[entry.id]!))
    loads.set(id, load)
    // Opening the stencil again tries again.
    load.catch(() => loads.delete(id))
  }
  return load
}

export type { StencilIconPath }
export { stencilShapesIn, stencilText } from './texts'
