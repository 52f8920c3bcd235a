/*
 * Offers the stencils to a panel: tiles for the whole list at once, the shapes of the basic group
 * at once, and other shapes only when asked for. A tile's id goes to `loadStencilShapes`, which
 * finds the entry, imports the module of its group and turns the text or rows found there into
 * presets. The promises are kept by id, so a stencil is loaded once unless loading fails. Ids come
 * in two kinds, the one of a tile and the one that keys the masters, and `panelId` leads from the
 * second to the first.
 */
import type { ShapePreset, VsdxStencil } from '../model'
import { pictureIconPaths, STENCILS, type StencilEntry, type StencilIconPath, stencilIconPaths } from './catalog'
import { ICON_STENCILS, type IconGroup, type IconStencil } from './icon-catalog'
import type { IconTables } from './icon-masters'
import type { MasterTexts } from './master-text'
import { masters as basicMasters } from './masters/basic'
import { BUILT_IN_STENCIL_IDS, iconPresets, stencilPresets } from './presets'
import { learnChineseNames } from './texts'

export { connectionPointsOf } from './master-text'
export { presetTextMargins } from './presets'

/** A stencil as a panel lists it before its shapes are there. */
export interface StencilTile {
  /**
   * The id that `loadStencilShapes` takes, which for some stencils is not the id of the entry in
   * `STENCILS`.
   */
  readonly id: string
  readonly label: string
  /** Its picture, in a box of 28 by 28. */
  readonly iconPaths: readonly StencilIconPath[]
}

/**
 * Stencils without an id of their own in `BUILT_IN_STENCIL_IDS` keep that of their entry. Masters
 * are still looked up by `entry.id`, so the result must not be used as a key there.
 */
const panelId = ({ id }: StencilEntry) => BUILT_IN_STENCIL_IDS[id] ?? id

/**
 * Shape stencils come first, then icon stencils, each in the order of its list. The icon paths are
 * worked out once, when this module is first evaluated.
 */
export const STENCIL_TILES: readonly StencilTile[] = [
  ...STENCILS.map((entry) => ({ id: panelId(entry), label: entry.label, iconPaths: stencilIconPaths(entry) })),
  ...ICON_STENCILS.map((entry) => ({ id: entry.id, label: entry.label, iconPaths: pictureIconPaths(entry) })),
]

/** Shapes that are there at once: flowcharts, swimlanes and basic shapes. */
export const BUILT_IN_STENCIL_PRESETS: readonly ShapePreset[] = STENCILS.filter(
  ({ group }) => group === 'basic',
).flatMap((entry) => stencilPresets(entry, basicMasters[entry.id]!))

/** The same, stencil by stencil. */
export const BUILT_IN_STENCILS: readonly VsdxStencil[] = STENCILS.filter(({ group }) => group === 'basic').map(
  (entry) => ({
    id: panelId(entry),
    label: entry.label,
    shapes: BUILT_IN_STENCIL_PRESETS.filter(({ stencilId }) => stencilId === panelId(entry)),
  }),
)

/**
 * Each import stands inside a function, so that a module is fetched when its group is first needed
 * and not along with this one. The record is typed by group, so a new group without a loader does
 * not compile.
 */
const GROUPS: Readonly<Record<StencilEntry['group'], () => Promise<{ readonly masters: MasterTexts }>>> = {
  // These masters are imported above anyway, for the built-in presets; the promise only gives them
  // the same form as the other groups.
  basic: () => Promise.resolve({ masters: basicMasters }),
  // Several stencils share this module. Importing it again for the next of them yields the module
  // that is already there.
  diagrams: () => import('./masters/diagrams'),
  decorations: () => import('./masters/decorations'),
  organization: () => import('./masters/organization'),
  timelines: () => import('./masters/timelines'),
}

/**
 * These modules export `icons`, rows of name, Chinese name and outline, where the others export
 * lines of text; hence a loader of their own.
 */
const ICON_GROUPS: Readonly<Record<IconGroup, () => Promise<{ readonly icons: IconTables }>>> = {
  'icons-office': () => import('./masters/icons-office'),
  'icons-technology': () => import('./masters/icons-technology'),
  'icons-people': () => import('./masters/icons-people'),
  'icons-leisure': () => import('./masters/icons-leisure'),
  'icons-nature': () => import('./masters/icons-nature'),
  'icons-animals': () => import('./masters/icons-animals'),
  'icons-food': () => import('./masters/icons-food'),
  'icons-home': () => import('./masters/icons-home'),
  'icons-festive': () => import('./masters/icons-festive'),
  'icons-outdoors': () => import('./masters/icons-outdoors'),
}

async function loadIcons(entry: IconStencil): Promise<readonly ShapePreset[]> {
  const { icons } = await ICON_GROUPS[entry.group]()
  // The id must be a key of the module that the entry's group names; the type check is switched
  // off here.
  const rows = icons[entry.id]!
  // `iconMasters` skips the Chinese name in a row, so the names are handed on here, before the
  // presets are returned to anyone who shows them.
  learnChineseNames(rows)
  return iconPresets(entry, rows)
}

async function loadShapes(entry: StencilEntry): Promise<readonly ShapePreset[]> {
  const { masters } = await GROUPS[entry.group]()
  return stencilPresets(entry, masters[entry.id]!)
}

/**
 * Keyed by the id of the tile. Promises are kept rather than results, so a second call during a
 * load joins it instead of starting another.
 */
const loads = new Map<string, Promise<readonly ShapePreset[]>>()

/** The shapes of a stencil, by the id of its tile; none for an unknown one. */
export function loadStencilShapes(id: string): Promise<readonly ShapePreset[]> {
  const entry = STENCILS.find((one) => panelId(one) === id)
  const icons = ICON_STENCILS.find((one) => one.id === id)
  // Unknown ids leave before the map is touched, so nothing is remembered for them.
  if (!entry && !icons) return Promise.resolve([])
  let load = loads.get(id)
  if (!load) {
    // One of the two is there after the check above. Should both lists have the id, the shape
    // stencil wins.
    load = entry ? loadShapes(entry) : loadIcons(icons!)
    loads.set(id, load)
    // Opening the stencil again tries again.
    load.catch(() => loads.delete(id))
  }
  // This is the promise itself, not the one that `catch` returns, so a caller still learns of a
  // failed load and has to handle it.
  return load
}

export type { StencilIconPath }
export { stencilShapesIn, stencilText } from './texts'
