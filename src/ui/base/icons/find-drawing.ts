import type { LucideIcon, LucideIconNode } from '@lucide/vue'
import { shallowRef } from 'vue'
import type { VNode } from 'vue'
import { coreIcons } from './core-icons'
import type { DomainDrawing } from './domain-drawings'

export type Drawing =
  | { kind: 'path'; path: string }
  | { kind: 'glyph'; glyph: string }
  | { kind: 'lucide'; nodes: readonly LucideIconNode[] }
  | { kind: 'domain'; drawing: DomainDrawing }

const all = shallowRef<typeof import('./all-drawings')>()
let loading: Promise<void> | undefined

/** Fetches the uncommon icons ahead of their first use, so that a ribbon appears with all of its icons. */
export function loadIcons(): Promise<void> {
  loading ??= import('./all-drawings').then(
    (module) => void (all.value = module),
    (error: unknown) => {
      loading = undefined
      throw error
    },
  )
  return loading
}

/**
 * The drawing of an icon, or nothing while it loads; whoever renders from the answer renders again when it is
 * there. A name without a drawing gives an empty box.
 */
export function findDrawing(name: string): Drawing | undefined {
  const core = entry(coreIcons, name)
  if (core) return { kind: 'lucide', nodes: nodesOf(core) }
  const drawings = all.value
  if (!drawings) {
    // The box stays empty without them; the next icon tries again.
    loadIcons().catch((error: unknown) => console.error('The icons could not be loaded.', error))
    return undefined
  }
  const path = entry(drawings.iconPaths, name)
  if (path) return { kind: 'path', path }
  const glyph = entry(drawings.iconTextGlyphs, name)
  if (glyph) return { kind: 'glyph', glyph }
  const drawn = entry(drawings.iconAliases, name) ?? name
  const icon = entry(drawings.uiIconRegistry, drawn)
  if (icon) return { kind: 'lucide', nodes: nodesOf(icon) }
  return { kind: 'domain', drawing: entry(drawings.domainDrawings, drawn) ?? { paths: [] } }
}

const nodes = new WeakMap<LucideIcon, readonly LucideIconNode[]>()

/**
 * The shapes of an icon of the set. Its components hand them to a second one to draw; a ribbon of a hundred
 * icons opens twice as fast when they are drawn directly.
 */
function nodesOf(icon: LucideIcon): readonly LucideIconNode[] {
  let found = nodes.get(icon)
  if (!found) {
    const rendered = icon({}, { slots: {}, attrs: {}, emit: () => undefined }) as VNode
    nodes.set(icon, (found = (rendered.props as { icon: { node: LucideIconNode[] } }).icon.node))
  }
  return found
}

const families = /^(shape|layout|transition|line|pane)-/

/** What kind of thing the icon shows, for its styling. */
export function iconFamily(name: string): string | undefined {
  const drawn = (all.value && entry(all.value.iconAliases, name)) ?? name
  if (all.value && entry<DomainDrawing>(all.value.domainDrawings, drawn)?.label) return 'file-format'
  return families.exec(drawn)?.[1]
}

function entry<T>(table: Readonly<Record<string, T>>, name: string): T | undefined {
  return Object.hasOwn(table, name) ? table[name] : undefined
}
