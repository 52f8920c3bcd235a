/*
 * Looks up a built-in layout by its family name and wraps its root layout node in a `layoutDef`,
 * building each definition on first request and keeping it for later calls. An unknown family
 * gives undefined.
 */
import type { DefinitionElement } from '../../definition/definition-element'
import { element } from './build'
import { HIERARCHIES } from './hierarchies'
import { type Definitions, LISTS } from './lists'
import { CARDS, PICTURES } from './pictures'
import { PROCESSES } from './processes'
import { RELATIONS } from './relations'

/**
 * On equal names the later table wins.
 */
const ALL: Definitions = { ...LISTS, ...PROCESSES, ...RELATIONS, ...HIERARCHIES, ...PICTURES, ...CARDS }

const made = new Map<string, DefinitionElement>()

/** How diagrams of a built-in layout are placed. */
export function builtInDefinition(family: string): DefinitionElement | undefined {
  const known = made.get(family)
  const root = known ? undefined : ALL[family]?.()
  if (!root) return known
  const definition = element('layoutDef', {}, root)
  made.set(family, definition)
  return definition
}
