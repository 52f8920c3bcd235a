/*
 * Derives the zones of a document from specially named bookmarks in its paragraphs, and repairs
 * those bookmarks after an edit. Reading goes from the bookmarks' ends to ordered runs of
 * top-level blocks that don't overlap, except that two zones may meet inside one paragraph.
 * Maintenance compares the zones from before with the blocks of now, puts back lost ends, removes
 * bookmarks of emptied zones and then reads the zones again from the result.
 */
import {
  childrenOf,
  type DocxCommand,
  inlineLength,
  inlineNodeLength,
  type InlineNode,
  isEmptyInlines,
  type ParagraphBlock,
  type WordBlock,
  type WordDocument,
  type WordPosition,
  type WordZone,
  zoneBookmarkName,
} from '@/word/model'
import type { MarkerNode } from '../read/inline'

/**
 * The name holds the 32 hex digits of an id without hyphens; they return as groups of 8, 4, 4, 4
 * and 12 in lower case. Any other name gives undefined, which marks an ordinary bookmark.
 */
function zoneIdOf(name: string): string | undefined {
  const digits = /^_zone_([0-9a-f]{8})([0-9a-f]{4})([0-9a-f]{4})([0-9a-f]{4})([0-9a-f]{12})$/i.exec(name)
  return digits?.slice(1).join('-').toLowerCase()
}

interface Ends {
  start?: WordPosition
  end?: WordPosition
}

type Zoned = Pick<WordDocument, 'blocks' | 'zones'>

/** Where the bookmarks of zones begin and end, in reading order. */
function findEnds(blocks: readonly WordBlock[]): Map<string, Ends> {
  const found = new Map<string, Ends>()
  // Names by source id, since an end mark is looked up by the id it shares with its start. The
  // start must therefore come first in reading order.
  const names = new Map<string, string>()
  const note = (zoneId: string, end: 'start' | 'end', position: WordPosition) => {
    const ends = found.get(zoneId) ?? {}
    found.set(zoneId, ends)
    // With duplicates, the first start and the last end count, so the zone spans them all.
    if (end === 'end' || !ends.start) ends[end] = position
  }
  const visit = (nodes: readonly InlineNode[], blockId: string, from: number) => {
    let offset = from
    for (const node of nodes) {
      const length = inlineNodeLength(node)
      if (node.type === 'bookmark') {
        const zoneId = zoneIdOf(node.name)
        const role = node.rangeRole ?? 'single'
        if (zoneId && (role === 'single' || role === 'start')) note(zoneId, 'start', { blockId, offset })
        if (zoneId && (role === 'single' || role === 'end')) note(zoneId, 'end', { blockId, offset: offset + length })
      } else if (node.sourceType === 'bookmarkStart' || node.sourceType === 'bookmarkEnd') {
        const { name, sourceId = node.id } = node as MarkerNode
        const isStart = node.sourceType === 'bookmarkStart'
        if (isStart && name !== undefined) names.set(sourceId, name)
        const zoneId = zoneIdOf(names.get(sourceId) ?? '')
        if (zoneId) note(zoneId, isStart ? 'start' : 'end', { blockId, offset })
      }
      // Children begin at the offset of the node around them, whose length is added only once,
      // after they have been visited.
      visit(childrenOf(node) ?? [], blockId, offset)
      offset += length
    }
  }
  // Only paragraphs at the top level are searched; a zone's bookmark inside a table cell isn't
  // found.
  for (const block of blocks) if (block.type === 'paragraph') visit(block.children, block.id, 0)
  return found
}

/** The zones that the bookmarks of a body describe. Of two that overlap, the later one is cut back. */
export function zonesOf(blocks: readonly WordBlock[]): WordZone[] {
  const ends = findEnds(blocks)
  if (ends.size === 0) return []
  const places = new Map(blocks.map((block, index) => [block.id, index]))
  const zones: WordZone[] = []
  // Index of the first block that no earlier zone has taken.
  let free = 0
  // A zone with only one of its ends is left out. The sort then lets the zone that starts first
  // keep its blocks.
  const complete = [...ends].flatMap(([id, { start, end }]) => (start && end ? [{ id, start, end }] : []))
  complete.sort(
    (a, b) => places.get(a.start.blockId)! - places.get(b.start.blockId)! || a.start.offset - b.start.offset,
  )
  for (const { id, start, end } of complete) {
    // If a first zone fills blocks 0 to 2 and a second reaches from 1 to 4, `free` is 3 and the
    // second keeps 3 and 4. If it ended at 2, nothing would be left and it is skipped.
    const from = Math.max(free, places.get(start.blockId)!)
    const to = places.get(end.blockId)!
    if (to < from) continue
    const last = blocks[to] as ParagraphBlock
    const isPartOfLast = end.offset < inlineLength(last.children)
    // A zone that was cut back begins with a whole block, so the offset of its old start no longer
    // applies.
    const isCut = from > places.get(start.blockId)!
    zones.push({
      id,
      blockIds: blocks.slice(from, to + 1).map((block) => block.id),
      ...(start.offset > 0 && !isCut && { start }),
      ...(isPartOfLast && { end }),
    })
    // When the zone stops inside its last paragraph, the next one may begin in that same
    // paragraph.
    free = isPartOfLast ? to : to + 1
  }
  return zones
}

const isEmptyBlock = (block: WordBlock) => block.type === 'paragraph' && isEmptyInlines(withoutZone(block.children))

/** The nodes without the bookmark of a zone, or of all zones; what it wraps stays. */
function withoutZone(nodes: readonly InlineNode[], name?: string): readonly InlineNode[] {
  return nodes.flatMap((node): readonly InlineNode[] => {
    if (node.type === 'bookmark' && (name === undefined ? zoneIdOf(node.name) : node.name === name))
      return withoutZone(node.children, name)
    const isMark =
      (node.sourceType === 'bookmarkStart' || node.sourceType === 'bookmarkEnd') && node.type === 'inlineGroup'
    // Without a name, start and end marks go whatever they are called, which suits the test for
    // emptiness. With a name they stay, and only the bookmark nodes of that name are unwrapped.
    return isMark && name === undefined ? [] : [node]
  })
}

/**
 * Holds only the paragraphs that were replaced, not the whole body. `ids` names the bookmark node
 * for an added end and the paragraph for a removed bookmark. `zones` is absent when they equal
 * those of the model.
 */
export interface MaintainedZones {
  readonly blocks: readonly WordBlock[]
  readonly ids: readonly string[]
  readonly zones?: readonly WordZone[]
}

/**
 * Brings zones and their bookmarks into agreement after a change. An end that was lost moves to the nearest block that is
 * left of the zone; a zone without content goes with its bookmark.
 */
export function maintainZones(before: Zoned, model: Zoned, commands: readonly DocxCommand[]): MaintainedZones {
  const changed = new Map<string, ParagraphBlock>()
  const ids: string[] = []
  const removedOnPurpose = new Set(
    commands.flatMap((command) => (command.type === 'bookmark.delete' ? [command.name.toLowerCase()] : [])),
  )
  const current = new Map(model.blocks.map((block) => [block.id, block]))
  // Looks among the changed paragraphs first, so that two zones that touch the same paragraph
  // build on each other's changes.
  const find = (id: string) => changed.get(id) ?? current.get(id)
  const put = (block: ParagraphBlock, nodeId: string) => {
    changed.set(block.id, block)
    ids.push(nodeId)
  }
  const ends = findEnds(model.blocks)
  for (const zone of before.zones ?? []) {
    const name = zoneBookmarkName(zone.id)
    if (removedOnPurpose.has(name)) continue
    const { start, end } = ends.get(zone.id) ?? {}
    const left = zone.blockIds.flatMap((id) => find(id) ?? [])
    const paragraphs = left.filter((block): block is ParagraphBlock => block.type === 'paragraph')
    const hadContent = zone.blockIds.some((id) => {
      const block = before.blocks.find((one) => one.id === id)
      return block && !isEmptyBlock(block)
    })
    // A zone that was empty before the change survives being empty; it goes only when its content
    // was lost or none of its blocks is left.
    const isGone = left.length === 0 || (hadContent && left.every(isEmptyBlock))
    if (isGone) {
      for (const block of paragraphs) {
        const children = withoutZone(block.children, name)
        if (children.length !== block.children.length) put({ ...block, children }, block.id)
      }
      continue
    }
    const edge = (role: 'start' | 'end', block: ParagraphBlock) => {
      const node: InlineNode = { id: `${block.id}-zone-${role}`, type: 'bookmark', name, rangeRole: role, children: [] }
      put({ ...block, children: role === 'start' ? [node, ...block.children] : [...block.children, node] }, node.id)
    }
    if (!start && paragraphs[0]) edge('start', paragraphs[0])
    // Fetched again because the start may just have been put into this very paragraph, and the
    // older copy would lose it.
    if (!end && paragraphs.length > 0) edge('end', find(paragraphs.at(-1)!.id) as ParagraphBlock)
  }
  const blocks = changed.size > 0 ? model.blocks.map((block) => changed.get(block.id) ?? block) : model.blocks
  // Read from the repaired blocks, so that the zones agree with the bookmarks just added or
  // removed.
  const zones = zonesOf(blocks)
  const isSame = JSON.stringify(zones) === JSON.stringify(model.zones ?? [])
  return { blocks: [...changed.values()], ids, ...(!isSame && { zones }) }
}
