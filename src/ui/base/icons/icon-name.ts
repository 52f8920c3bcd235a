import type { domainDrawings } from './domain-drawings'
import type { iconAliases, iconPaths, iconTextGlyphs } from './own-paths'
import type { uiIconRegistry } from './registry'

/** Every name that has a drawing. */
export type IconName =
  | keyof typeof uiIconRegistry
  | keyof typeof iconTextGlyphs
  | keyof typeof iconPaths
  | keyof typeof iconAliases
  | keyof typeof domainDrawings
