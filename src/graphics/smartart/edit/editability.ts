/*
 * Decides whether a diagram can be edited, and separately lists what is broken in its data.
 * Editing depends first on whether the layout is known, then on whether it has room for the
 * top-level nodes. Validation gathers the node ids before it looks at connections, and returns its
 * findings instead of throwing.
 */
import { drawingmlDiagramLayoutFamilyId, smartArtLayoutEntry } from '../catalog/layout-catalog'
import type { DrawingmlLayoutDefinition } from '../definition/layout-definition'
import type { DrawingmlDiagramData } from '../model/diagram-data'
import { drawingmlDiagramVisualNodes } from '../model/outline'
import { contentConnections, topNodes } from '../model/structure'
import type { DrawingmlSmartArt } from './smart-art'

/** How the application's own layouts are named. */
export const OWN_LAYOUT = 'urn:quarnel:smartart:'

/** Layouts that show only so many top-level nodes. */
export const DRAWINGML_DIAGRAM_LAYOUT_CAPACITY: readonly (readonly [RegExp, number])[] = [[/\/cycle4$/i, 4]]

/**
 * The patterns are tried on the family id, not on the id as given, and a layout that matches none
 * has no limit.
 */
export function drawingmlDiagramLayoutCapacity(uniqueId: string | undefined): number {
  const family = drawingmlDiagramLayoutFamilyId(uniqueId)
  return DRAWINGML_DIAGRAM_LAYOUT_CAPACITY.find(([pattern]) => pattern.test(family))?.[1] ?? Infinity
}

/** Whether a diagram has more top-level nodes than its layout shows. */
export function isBeyondCapacity(data: DrawingmlDiagramData, uniqueId: string | undefined): boolean {
  const capacity = drawingmlDiagramLayoutCapacity(uniqueId)
  // Most layouts end here, which spares them building the outline.
  if (capacity === Infinity) return false
  const nodes = drawingmlDiagramVisualNodes(data.nodes ?? [], data.connections)
  // Nodes further down don't count. A cycle4 layout with four top-level nodes is still within its
  // capacity, and a fifth exceeds it.
  return topNodes(nodes, contentConnections(nodes, data.connections ?? [])).length > capacity
}

export type DiagramEditability =
  | { readonly editable: true }
  | { readonly editable: false; readonly reason: 'unsupported-layout' | 'layout-drops-nodes' }

/** Diagrams can be edited when it is known how their layout places them. */
export function drawingmlDiagramEditability(
  data: DrawingmlDiagramData,
  layout: DrawingmlLayoutDefinition = {},
): DiagramEditability {
  const { uniqueId, applicationOwned, source } = layout
  // The id is lowered before the comparison, so `OWN_LAYOUT` has to stay in lower case.
  const isOwn = applicationOwned || uniqueId?.toLowerCase().startsWith(OWN_LAYOUT)
  // Any one of these is enough to pass: no id at all, an own layout, a definition that came with
  // its source, or an entry in the catalogue.
  if (uniqueId && !isOwn && !source && !smartArtLayoutEntry(uniqueId)) {
    return { editable: false, reason: 'unsupported-layout' }
  }
  // The capacity holds for own layouts and those with a source too.
  return isBeyondCapacity(data, uniqueId) ? { editable: false, reason: 'layout-drops-nodes' } : { editable: true }
}

export interface SmartArtDiagnostic {
  readonly kind: 'duplicate-node-id' | 'missing-node-id' | 'dangling-connection' | 'unknown-layout'
  readonly message: string
}

/** What is wrong with a diagram; nothing when it is sound. */
export function validateDrawingmlSmartArt({ data, layout }: DrawingmlSmartArt): SmartArtDiagnostic[] {
  const ids = new Set<string>()
  const found: SmartArtDiagnostic[] = []
  for (const { id } of data.nodes ?? []) {
    // A node without an id never enters `ids`, so the empty defaults for endpoints below can't
    // match one. Three nodes with the same id give two findings, one for each repeat.
    if (!id) found.push({ kind: 'missing-node-id', message: 'SmartArt node is missing modelId.' })
    else if (ids.has(id)) found.push({ kind: 'duplicate-node-id', message: `Duplicate SmartArt node: ${id}` })
    else ids.add(id)
  }
  for (const { id = '(unnamed)', sourceId = '', targetId = '' } of data.connections ?? []) {
    // Both ends must be nodes of this diagram; a missing end counts as dangling.
    if (ids.has(sourceId) && ids.has(targetId)) continue
    found.push({ kind: 'dangling-connection', message: `SmartArt connection ${id} has a missing endpoint.` })
  }
  if (layout.hint === 'unknown')
    found.push({ kind: 'unknown-layout', message: 'The layout is preserved as read-only.' })
  return found
}
