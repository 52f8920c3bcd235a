/*
 * Translates between zones as the host configures them and zones as bookmark ranges in the
 * document. For reading, currentZones pairs the two by canonical id and takes the place from the
 * document but the name and access from the host. For writing, zoneCommands compares places and
 * returns bookmark commands without running them. Both directions use placeOf, which drops
 * neighbours that a range merely touches; endsOf anchors zones at the edge of a table in just such
 * neighbours.
 */
import {
  canonicalZoneId,
  type DocxCommand,
  paragraphText,
  type WordDocument,
  type WordPosition,
  type WordZone,
  zoneBookmarkName,
} from '@/word/model'
import { refusal } from '../errors'
import { type ZoneEntry, type ZoneParagraph, zoneParagraphs } from './zone-targets'

export interface ZoneConfiguration {
  readonly version: number
  readonly zones: readonly ZoneEntry[]
}

type ZonePlace = Pick<ZoneEntry, 'blockIds' | 'start' | 'end'>

/** The paragraphs that a zone of the document covers. Its ends may touch neighbours without taking any of them. */
function placeOf(document: WordDocument, { blockIds, start, end }: WordZone): ZonePlace {
  const covered = new Set(blockIds)
  const paragraphs = zoneParagraphs(document.blocks.filter(({ id }) => covered.has(id))).map(
    ({ paragraph }) => paragraph,
  )
  const [first, last] = [paragraphs[0], paragraphs.at(-1)]
  // With 12 UTF-16 units in the first paragraph, a start at offset 12 takes none of its text, so
  // the paragraph and the offset are both dropped. Requiring an offset above 0 keeps an empty
  // first paragraph, where 0 is beginning and end at once.
  const touches =
    start && first?.id === start.blockId && start.offset > 0 && start.offset >= paragraphText(first).length
  // An end at offset 0 takes nothing of the last paragraph. A lone paragraph is kept, as it is
  // also the one where the zone starts.
  const isTouched = end && last?.id === end.blockId && end.offset === 0 && paragraphs.length > 1
  return {
    blockIds: paragraphs.slice(touches ? 1 : 0, isTouched ? -1 : undefined).map(({ id }) => id),
    ...(start && !touches && { start: start.offset }),
    ...(end && !isTouched && { end: end.offset }),
  }
}

const idOf = (id: string): string | undefined => {
  try {
    return canonicalZoneId(id)
  } catch {
    // An id without a canonical form matches no zone of the document, so currentZones passes that
    // host zone on as configured instead of failing.
    return undefined
  }
}

/** The host's zones where they stand now, and those that only the document knows. */
export function currentZones(document: WordDocument, { version, zones }: ZoneConfiguration): ZoneConfiguration {
  const own = document.zones ?? []
  const known = new Set<string>()
  const placed = zones.map((zone) => {
    const id = idOf(zone.id)
    const stored = own.find((one) => one.id === id)
    if (!stored) return zone
    known.add(stored.id)
    return { id: stored.id, name: zone.name, access: zone.access, ...placeOf(document, stored) }
  })
  // The number is the position among all of the document's zones, known ones included: if only the
  // third is unknown to the host, it is called "Zone 3".
  const others = own.flatMap((zone, index): ZoneEntry[] =>
    known.has(zone.id)
      ? []
      : [{ id: zone.id, name: `Zone ${index + 1}`, access: 'comment', ...placeOf(document, zone) }],
  )
  return { version, zones: [...placed, ...others] }
}

/** Bookmarks of zones stand in paragraphs of the body. A zone that ends with a table has its end right behind it. */
function endsOf(paragraphs: readonly ZoneParagraph[], entry: ZoneEntry): readonly [WordPosition, WordPosition] {
  const first = paragraphs.findIndex(({ paragraph }) => paragraph.id === entry.blockIds[0])
  const last = paragraphs.findIndex(({ paragraph }) => paragraph.id === entry.blockIds.at(-1))
  const lengthOf = ({ paragraph }: ZoneParagraph) => paragraphText(paragraph).length
  const position = ({ paragraph }: ZoneParagraph, offset: number) => ({ blockId: paragraph.id, offset })
  const [start, end] = [paragraphs[first]!, paragraphs[last]!]
  // A range can't be anchored inside the table here, so it begins at the end of the nearest body
  // paragraph before it, such as offset 8 of one with 8 units. The end mirrors this with offset 0
  // of the next body paragraph.
  const before = start.tableId === undefined ? undefined : paragraphs.slice(0, first).findLast((one) => !one.tableId)
  const after = end.tableId === undefined ? undefined : paragraphs.slice(last + 1).find((one) => !one.tableId)
  // A start of 0 counts as no start, but any given end counts as a cut through the table.
  const isPartOfTable =
    (start.tableId !== undefined && entry.start) || (end.tableId !== undefined && entry.end !== undefined)
  if ((start.tableId && !before) || (end.tableId && !after) || isPartOfTable) {
    const message = `The document can't hold zone ${entry.name}: one that begins or ends with a table takes it whole and needs a paragraph beside it.`
    throw refusal('NotSupported', message)
  }
  return [
    before ? position(before, lengthOf(before)) : position(start, entry.start ?? 0),
    after ? position(after, 0) : position(end, entry.end ?? lengthOf(end)),
  ]
}

/** Brings the document's hidden bookmarks in line with new zones; those that stay as they are aren't touched. */
export function zoneCommands(document: WordDocument, zones: readonly ZoneEntry[]): DocxCommand[] {
  // Serves as a comparison key only. A missing start equals 0, and -1 marks a missing end, which
  // no real offset can equal. Names and access are left out, so changing just those yields no
  // commands.
  const describe = ({ blockIds, start = 0, end = -1 }: ZonePlace) => JSON.stringify([blockIds, start, end])
  const wanted = new Map(zones.map((zone) => [zone.id, describe(zone)]))
  const own = document.zones ?? []
  const current = new Map(own.map((zone) => [zone.id, describe(placeOf(document, zone))]))
  const paragraphs = zoneParagraphs(document.blocks)
  // Deletions come first because a moved zone appears in both lists under one bookmark name; the
  // other way round, its new bookmark would meet the old one. A dropped zone is only deleted, a
  // new one only added.
  return [
    ...own
      .filter(({ id }) => wanted.get(id) !== current.get(id))
      .map(({ id }) => ({ type: 'bookmark.delete', name: zoneBookmarkName(id) }) as const),
    ...zones
      .filter((zone) => wanted.get(zone.id) !== current.get(zone.id))
      .map((zone) => {
        const [anchor, focus] = endsOf(paragraphs, zone)
        return { type: 'bookmark.add', name: zoneBookmarkName(zone.id), range: { anchor, focus } } as const
      }),
  ]
}
