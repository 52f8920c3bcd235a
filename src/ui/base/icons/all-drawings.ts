/** Everything an icon can be drawn from, loaded as one piece once the first uncommon icon is asked for. */
export { domainDrawings } from './domain-drawings'
export { iconAliases, iconPaths, iconTextGlyphs } from './own-paths'
export { uiIconRegistry } from './registry'
