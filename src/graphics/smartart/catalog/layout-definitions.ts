import { type DefinitionElement, definitionFromText } from '../definition/definition-element'
import type { DrawingmlLayoutDefinition } from '../definition/layout-definition'
import { builtInDefinition } from './definitions'
import { smartArtLayoutEntry } from './layout-catalog'

/** By what a layout's diagrams are placed: the document's own definition, else the built-in one. */
export function definitionOf(layout: DrawingmlLayoutDefinition | undefined): DefinitionElement | undefined {
  if (layout?.source) return definitionFromText(layout.source)
  const entry = layout?.uniqueId ? smartArtLayoutEntry(layout.uniqueId) : undefined
  return entry && builtInDefinition(entry.familyId)
}
