/*
 * Turns zone requests into lists of paragraph ids with optional offsets. The document is first
 * flattened into one row of paragraphs, tables included, and places are worked out as indexes in
 * that row. resolveZoneTargets handles text ranges itself and sends other targets through spanOf
 * and then wholeTables before it checks offsets. Each resolved zone claims its ranges in a map
 * shared by the whole request, which is how overlaps show. deriveZoneId stands apart and gives
 * arbitrary ids a stable UUID.
 */
import {
  canonicalZoneId,
  documentOutline,
  type ParagraphBlock,
  paragraphText,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import { invalid } from '../errors'

export const zoneAccesses = ['edit', 'suggest', 'resolve', 'comment', 'readonly'] as const
export type ZoneAccess = (typeof zoneAccesses)[number]

/** A part of a document with what connected applications may do there. */
export interface ZoneEntry {
  readonly id: string
  readonly name: string
  readonly access: ZoneAccess
  /** Its paragraphs in a row, those in tables included. */
  readonly blockIds: readonly string[]
  /** Offsets in the first and in the last paragraph, where it doesn't cover them whole. */
  readonly start?: number
  /**
   * Excluded from the zone, and left out when it equals the paragraph's length.
   */
  readonly end?: number
  /**
   * Set for blockId targets alone. It keeps both offsets even when they cover the paragraph whole
   * and start and end are left out.
   */
  readonly textRange?: { readonly blockId: string; readonly start: number; readonly end: number }
}

export interface RequestedZone {
  readonly id: string
  readonly name: string
  readonly access: ZoneAccess
  readonly target: {
    readonly blockId?: string
    readonly start?: number
    readonly end?: number
    readonly blockIds?: readonly string[]
    readonly headingId?: string
    readonly startBlockId?: string
    readonly endBlockId?: string
    readonly startOffset?: number
    readonly endOffset?: number
  }
}

export interface ZoneParagraph {
  readonly paragraph: ParagraphBlock
  /** The outermost table that holds it. */
  readonly tableId?: string
}

/**
 * Walks tables row by row and cell by cell. The id of the outermost table is handed down, so
 * paragraphs of a nested table carry the outer id and are widened with it. Blocks that are neither
 * paragraph nor table add nothing.
 */
export function zoneParagraphs(blocks: readonly WordBlock[], tableId?: string): ZoneParagraph[] {
  return blocks.flatMap((block): ZoneParagraph[] => {
    if (block.type === 'paragraph') return [{ paragraph: block, ...(tableId !== undefined && { tableId }) }]
    if (block.type !== 'table') return []
    return block.rows.flatMap((row) => row.cells.flatMap((cell) => zoneParagraphs(cell.blocks, tableId ?? block.id)))
  })
}

/** A name of the caller's as a UUID, always the same one. */
export function deriveZoneId(id: string): string {
  // The back-references demand hyphens at all four places or at none; a mixed form is hashed like
  // any other name.
  if (/^[\da-f]{8}(-?)[\da-f]{4}\1[\da-f]{4}\1[\da-f]{4}\1[\da-f]{12}$/i.test(id)) return canonicalZoneId(id)
  // Four 32-bit hashes of the same text, differing in their start value, give 4 × 8 = 32 hex
  // digits. Changing a number or the prefix would give every hashed name a new id, and zones
  // already stored in documents would no longer match.
  const hashed = [2_166_136_261, 84_696_351, 747_796_405, 991_580_019].map((start) => {
    let hash = start
    // Math.imul keeps the product within 32 bits, where ordinary multiplication would lose low
    // digits.
    for (const unit of `quarnel-ai-zone:${id}`.split('')) hash = Math.imul(hash ^ unit.charCodeAt(0), 16_777_619)
    // The shift makes the number unsigned, and the padding keeps leading zeros, so each part has
    // eight digits.
    return (hash >>> 0).toString(16).padStart(8, '0')
  })
  const digits = hashed.join('')
  // Keeps the two low bits and sets the upper two to binary 10, as the UUID variant requires: f
  // becomes b, 5 becomes 9.
  const variant = ((Number.parseInt(digits[16]!, 16) & 3) | 8).toString(16)
  // The digit at index 12 is replaced by the version, 8, and the one at index 16 by the variant,
  // so the length stays 32.
  return canonicalZoneId(`${digits.slice(0, 12)}8${digits.slice(13, 16)}${variant}${digits.slice(17)}`)
}

/**
 * Both indexes are inclusive and count in the flattened paragraphs; the offsets belong to the
 * first and last of them.
 */
interface Span {
  readonly first: number
  readonly last: number
  readonly start?: number
  readonly end?: number
}

const MOST_ZONES = 100

/** Where the zones lie that a caller describes by paragraphs, headings or ranges. They may not overlap. */
export function resolveZoneTargets(
  document: WordDocument,
  requested: readonly RequestedZone[],
  { allowOverlap = false }: { readonly allowOverlap?: boolean } = {},
): ZoneEntry[] {
  if (requested.length > MOST_ZONES) throw invalid('zones requires an array of at most 100 regions.')
  const paragraphs = zoneParagraphs(document.blocks)
  const places = new Map(paragraphs.map(({ paragraph }, index) => [paragraph.id, index]))
  const lengthAt = (index: number) => paragraphText(paragraphs[index]!.paragraph).length
  const claims = new Map<number, (readonly [number, number])[]>()
  // Ranges exclude their end, so 0–5 and 5–9 of one paragraph may stand side by side, while 0–5
  // and 4–9 collide.
  const claim = (index: number, start: number, end: number) => {
    const taken = claims.get(index) ?? []
    if (!allowOverlap && taken.some(([from, to]) => start < to && from < end)) {
      throw invalid(`Zones overlap at paragraph ${paragraphs[index]!.paragraph.id}.`)
    }
    claims.set(index, [...taken, [start, end]])
  }
  const ids = new Set<string>()
  return requested.map(({ id, name, access, target }): ZoneEntry => {
    if (!id.trim() || !name.trim()) throw invalid('Each zone requires a unique id, name and valid access.')
    if (ids.has(id)) throw invalid(`Duplicate zone id: ${id}`)
    ids.add(id)
    const named = { id, name: name.trim(), access }
    if (target.blockId !== undefined) {
      // A missing end becomes 0 and thus fails the test for a non-empty range.
      const { blockId, start = 0, end = 0 } = target
      const index = places.get(blockId)
      if (index === undefined || start >= end || end > lengthAt(index)) {
        throw invalid('Text zone requires a known paragraph and a non-empty UTF-16 range within its text.')
      }
      claim(index, start, end)
      return {
        ...named,
        blockIds: [blockId],
        ...(start > 0 && { start }),
        ...(end < lengthAt(index) && { end }),
        textRange: { blockId, start, end },
      }
    }
    // Widening comes before the offset checks, since it can change which paragraphs are first and
    // last.
    const span = wholeTables(paragraphs, spanOf(document, target, places, paragraphs.length))
    const { first, last, start, end } = span
    const [firstLength, lastLength] = [lengthAt(first), lengthAt(last)]
    if ((start ?? 0) > firstLength) throw invalid('startOffset is beyond its paragraph.')
    if ((end ?? 0) > lastLength) throw invalid('endOffset is beyond its paragraph.')
    const hasOffset = start !== undefined || end !== undefined
    // In one paragraph of 10 units, a start of 10 without an end is refused, as nothing remains.
    // An empty paragraph passes only without offsets.
    if (first === last && hasOffset && (start ?? 0) >= (end ?? lastLength)) {
      throw invalid('Zone boundaries are missing or empty.')
    }
    // An end at the full length counts as whole, so the entry carries no end.
    const isPartial = end !== undefined && end < lastLength
    // An empty paragraph can be taken too.
    for (let index = first; index <= last; index++) {
      // An empty paragraph claims 0–1. A claim of 0–0 would never collide, and two zones could
      // both take the paragraph.
      const to = index === last && isPartial ? end : Math.max(1, lengthAt(index))
      claim(index, index === first ? (start ?? 0) : 0, to)
    }
    return {
      ...named,
      blockIds: paragraphs.slice(first, last + 1).map(({ paragraph }) => paragraph.id),
      ...(start !== undefined && start > 0 && { start }),
      ...(isPartial && { end }),
    }
  })
}

function spanOf(
  document: WordDocument,
  target: RequestedZone['target'],
  places: ReadonlyMap<string, number>,
  count: number,
): Span {
  const { blockIds, headingId, startBlockId, endBlockId, startOffset, endOffset } = target
  if (blockIds) {
    const found = blockIds.map((id) => places.get(id))
    if (found.includes(undefined)) throw invalid('Unknown zone paragraph.')
    // Order and repeats don't matter: indexes 4, 2, 3, 3 become 2, 3, 4, and 4 - 2 + 1 = 3 matches
    // their count. For 2, 3, 5 the span is 4 but the count 3, so the gap is refused.
    const indexes = [...new Set(found as number[])].sort((a, b) => a - b)
    const [first, last] = [indexes[0], indexes.at(-1)]
    if (first === undefined || last === undefined) throw invalid('Zone blockIds must not be empty.')
    if (last - first + 1 === indexes.length) return { first, last }
    throw invalid('Zone blockIds must form one contiguous paragraph range.')
  }
  if (headingId !== undefined) {
    if (startBlockId !== undefined || endBlockId !== undefined) throw invalid('Use one target shape only.')
    const outline = documentOutline(document)
    const at = outline.findIndex((entry) => entry.id === headingId || entry.blockId === headingId)
    const heading = outline[at]
    if (!heading) throw invalid(`Unknown heading: ${headingId}`)
    // A chapter runs up to the next heading of the same or a higher rank. From a level 2 heading,
    // level 3 headings are passed over and the next level 2 or 1 ends it.
    const next = outline.slice(at + 1).find(({ level }) => level <= heading.level)
    const last = next ? places.get(next.blockId)! - 1 : count - 1
    return { first: places.get(heading.blockId)!, last }
  }
  const [start, end] = [places.get(startBlockId ?? ''), places.get(endBlockId ?? '')]
  if (start === undefined || end === undefined) throw invalid('Zone boundaries are missing or empty.')
  const offsets = {
    ...(startOffset !== undefined && { start: startOffset }),
    ...(endOffset !== undefined && { end: endOffset }),
  }
  // Ends given in reverse are swapped if no offsets are present. With offsets that is refused,
  // because each belongs to the paragraph it was named with.
  if (start <= end) return { first: start, last: end, ...offsets }
  if (Object.keys(offsets).length > 0) throw invalid('A range with offsets must run forward.')
  return { first: end, last: start }
}

/** Ends without an offset take in the whole table around them. */
function wholeTables(paragraphs: readonly ZoneParagraph[], span: Span): Span {
  // A start of 0 still takes the whole table, but any given end, even at the full length, keeps
  // the last paragraph where it is. If a table holds paragraphs 3 to 8, a span from 5 to 10 begins
  // at 3.
  const startTable = span.start ? undefined : paragraphs[span.first]!.tableId
  const endTable = span.end === undefined ? paragraphs[span.last]!.tableId : undefined
  const isIn = (tableId: string | undefined) => (one: ZoneParagraph) => tableId !== undefined && one.tableId === tableId
  return {
    ...span,
    ...(startTable && { first: paragraphs.findIndex(isIn(startTable)) }),
    ...(endTable && { last: paragraphs.findLastIndex(isIn(endTable)) }),
  }
}
