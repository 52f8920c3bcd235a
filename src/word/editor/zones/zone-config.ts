import { paragraphsOf, type ReviewAccess, type ReviewTextRange, type WordBlock, type WordDocument } from '@/word/model'
import type { OutlineHeading } from '../navigation/outline'

export type ZoneAccess = ReviewAccess | 'readonly'

/** A part of the document and what may be done there. */
export interface HostZone {
  readonly id: string
  readonly name?: string
  readonly access: ZoneAccess
  /** A zone that the document itself keeps, in place of blocks. */
  readonly zoneId?: string
  readonly blockIds?: readonly string[]
  readonly textRange?: ReviewTextRange
  /** Offsets in the first and in the last paragraph, where it doesn't cover them whole. */
  readonly start?: number
  readonly end?: number
}

export interface ZoneLook {
  readonly padding?: number
  readonly background?: string
  readonly borderColor?: string
  readonly borderWidth?: number
  readonly borderStyle?: string
  readonly borderRadius?: number
}

export interface ZoneTheme {
  readonly base?: ZoneLook
  readonly access?: Partial<Record<ZoneAccess, ZoneLook>>
  /** For zones within zones, by depth; it begins anew after the last one. */
  readonly nested?: readonly ZoneLook[]
  readonly resolve?: (place: { readonly zone: HostZone; readonly depth: number }) => ZoneLook | null | undefined
}

export interface HostZoneConfig {
  readonly items: readonly HostZone[]
  /** "document" when the document carries the zones that connected applications make; the host alone otherwise. */
  readonly storage?: 'document' | 'host'
  /** False switches zones off. */
  readonly enabled?: boolean
  readonly showZoneMarks?: boolean
  readonly showReadonlyZones?: boolean
  readonly theme?: ZoneTheme
}

/** What the editor enforces; nothing while zones are off. Text that no range names may only be read. */
export function policyOfZones({ items, enabled }: HostZoneConfig): object | undefined {
  if (enabled === false) return undefined
  return {
    ranges: items
      .filter(({ access }) => access !== 'readonly')
      .map(({ id, access, zoneId, blockIds, textRange }) => ({
        id,
        access,
        ...(zoneId === undefined ? { blockIds: blockIds ?? [], ...(textRange && { textRange }) } : { zoneId }),
      })),
  }
}

/** The paragraphs that each zone covers now. */
export function resolvedZones(items: readonly HostZone[], { zones = [] }: Pick<WordDocument, 'zones'>): HostZone[] {
  const key = (id: string) => id.replaceAll('-', '').toLowerCase()
  return items.map((item) =>
    item.zoneId === undefined
      ? item
      : { ...item, blockIds: zones.find(({ id }) => key(id) === key(item.zoneId!))?.blockIds ?? [] },
  )
}

/** How many other zones lie around each one. */
export function zoneNestingDepths(zones: readonly HostZone[]): ReadonlyMap<string, number> {
  const coverage = new Map(
    zones.map(({ id, blockIds = [], textRange }) => {
      const span = textRange ? ([textRange.start, textRange.end] as const) : ([0, Infinity] as const)
      return [id, new Map(blockIds.map((blockId) => [blockId, span]))]
    }),
  )
  const contains = (outer: string, inner: string) => {
    const [around, own] = [coverage.get(outer)!, coverage.get(inner)!]
    return (
      own.size > 0 &&
      [...own].every(([id, [start, end]]) => {
        const span = around.get(id)
        return span !== undefined && span[0] <= start && span[1] >= end
      })
    )
  }
  const depths = new Map<string, number>()
  const depthOf = (id: string): number => {
    const known = depths.get(id)
    if (known !== undefined) return known
    const around = zones.filter((zone) => zone.id !== id && contains(zone.id, id) && !contains(id, zone.id))
    const depth = around.length === 0 ? 0 : 1 + Math.max(...around.map((zone) => depthOf(zone.id)))
    depths.set(id, depth)
    return depth
  }
  for (const { id } of zones) depthOf(id)
  return depths
}

/** The blocks under a heading. A table that the section ends or begins in belongs to it whole. */
export function sectionBlockIds(
  { blocks }: Pick<WordDocument, 'blocks'>,
  outline: readonly OutlineHeading[],
  headingId: string,
): readonly string[] {
  const index = outline.findIndex(({ id }) => id === headingId)
  const heading = outline[index]
  if (!heading) return []
  const next = outline.slice(index + 1).find(({ level }) => level <= heading.level)
  const holds = (block: WordBlock, id: string) =>
    block.id === id || paragraphsOf({ blocks: [block] }).some((paragraph) => paragraph.id === id)
  const from = blocks.findIndex((block) => holds(block, heading.blockId))
  const end = next ? blocks.findIndex((block) => holds(block, next.blockId)) : blocks.length
  if (from < 0) return []
  const last = end < 0 ? blocks.length : Math.max(end, from + 1)
  // The next heading may stand in a table that begins here.
  const within =
    next && end > from && blocks[end]?.type === 'table' && blocks[end]!.id !== next.blockId ? last + 1 : last
  return paragraphsOf({ blocks: blocks.slice(from, within) }).map(({ id }) => id)
}
