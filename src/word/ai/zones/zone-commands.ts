/*
 * Builds the rows through which an AI client reads, exports, tries out and replaces zones. Each
 * row pairs a description and an input schema with a call to ZoneCommandService, which does the
 * work and the checks against the document. A client reads the zones and their version first, may
 * preview, and then hands that version back to set or export. The rows about a previous version
 * appear only if the host supplies zoneReferences.
 */
import { type AiCommand, aiReadCommand } from '@/core/ai'
import { headerFooterZoneId } from '@/word/model'
import { write } from '../commands/row'
import { flag, listOf, name, names, oneOf, record, whole } from '../schemas'
import type { WordAiContext } from '../context'
import { type ZoneCommandService, type ZonePorts } from './zone-service'
import { zoneAccesses } from './zone-targets'

/**
 * Shared by zones.preview and zones.set, so both accept the same input. The four target shapes are
 * told apart by their required fields, and resolveZoneTargets tests for them in the same order:
 * text range, paragraph list, heading, then first and last paragraph. The limit of 100 equals
 * MOST_ZONES there; change both together.
 */
const zones = {
  ...listOf(
    record(
      {
        id: name('Id of the zone.'),
        name: name('Name shown to people.'),
        access: oneOf('What may be done there.', ...zoneAccesses),
        target: {
          description: 'Where it lies.',
          anyOf: [
            record({ blockId: name('Paragraph.'), start: whole('Beginning.'), end: whole('End, excluded.', 1) }, [
              'blockId',
              'start',
              'end',
            ]),
            record({ blockIds: names('Paragraphs in a row.') }, ['blockIds']),
            record({ headingId: name('Heading whose chapter it is.') }, ['headingId']),
            record(
              {
                startBlockId: name('First paragraph.'),
                endBlockId: name('Last paragraph.'),
                startOffset: whole('Beginning in the first one.'),
                endOffset: whole('End in the last one.'),
              },
              ['startBlockId', 'endBlockId'],
            ),
          ],
        },
      },
      ['id', 'name', 'access', 'target'],
    ),
    'All zones.',
    0,
  ),
  maxItems: 100,
}
/**
 * Both preview and set take this flag, but the service refuses it in set when zones are stored in
 * the document.
 */
const allowOverlap = flag('Lets zones overlap.')
/**
 * The service compares this for equality with the current version, so a newer number is refused
 * just like an older one.
 */
const baseZoneVersion = whole('Version of the zones that was read before.')

/**
 * The two texts follow the two branches of ZoneCommandService.set: document storage derives UUIDs
 * and runs bookmark commands, host storage leaves the ids as given and runs no commands.
 */
const SET = {
  document:
    'Atomically replace all zones. The document carries them as hidden zone bookmarks (saved with it, undoable); a zone id that is not a UUID is stored under a stable UUID derived from it, which zones.get then reports. Zones cannot overlap. Omitted zones are deleted; unassigned content defaults to read-only. Requires baseZoneVersion and baseRevision.',
  host: 'Atomically replace all Host zones; the document is not changed. Available in readonly document mode when AI access is readWrite. Omitted zones are deleted; unassigned content defaults to read-only. Requires baseZoneVersion and baseRevision.',
}

/** Offered where the host has zones. */
export function zoneCommandRows(service: ZoneCommandService, ports: ZonePorts): AiCommand<WordAiContext>[] {
  const { zoneReferences } = ports
  // Read once while the rows are built, so the descriptions of zones.get and zones.set keep the
  // storage kind of that moment. The callbacks below ask the ports again when they are called.
  const isStored = ports.zones()?.storage === 'document'
  // Returns the reason why a row can't be used, or undefined when it can.
  const unavailable = () => (ports.zones() ? undefined : 'The Host has not enabled AI zones.')
  // Supplies the defaults of the reading rows. The row is spread last, so it may replace any of
  // them except the title, which its type leaves out.
  const read = (type: string, title: string, row: Omit<Parameters<typeof aiReadCommand<WordAiContext>>[1], 'title'>) =>
    aiReadCommand<WordAiContext>(type, { title, group: 'review', batchable: false, unavailable, ...row })
  return [
    read('zones.get', 'Read zones', {
      description: isStored
        ? "Read the zones: the document's own zones (where they stand now) with the Host's names and access, and the configuration version."
        : 'Read Host zone configuration and its version.',
      run: () => service.get(),
    }),
    read('zones.export', 'Export a zone', {
      description: `Export one configured zone as text, markdown, HTML or DOCX. DOCX requires Host contentTransfer storage and returns a resource handle. Zone ${headerFooterZoneId} is the Headers & footers zone: every section's header and footer variants, as text, markdown or HTML. Requires expectedRevision and baseZoneVersion.`,
      required: {
        zoneId: name('Zone.'),
        format: oneOf('Format.', 'text', 'markdown', 'html', 'docx'),
        expectedRevision: whole('Revision that was read before.'),
        baseZoneVersion,
      },
      optional: { options: record({ includeHeaderFooter: flag('With headers and footers.') }, [], 'Of a DOCX.') },
      run: (request) => service.export(request),
    }),
    read('zones.preview', 'Try zones out', {
      description:
        'Resolve zones from one paragraph UTF-16 text range (start inclusive, end exclusive), whole chapters, or inclusive paragraph ranges that may start and end inside a paragraph (startOffset/endOffset); a whole edge includes descendant chapters and whole tables. Reject overlaps without changing configuration.',
      required: { zones },
      optional: { allowOverlap },
      // Takes no base version: the answer carries the current zone version and document revision,
      // which a later set can build on.
      run: (request) => service.preview(request),
    }),
    {
      ...write(
        'review',
        'zones.set',
        isStored ? SET.document : SET.host,
        { zones, baseZoneVersion },
        { allowOverlap },
        { batchable: false },
      ),
      unavailable,
      // True only while the host stores the zones and grants writing. With document storage, set
      // may add and delete bookmarks, so the document isn't spared.
      sparesDocument: () => ports.zones()?.storage === 'host' && ports.mayWrite(),
    },
    ...(zoneReferences
      ? [
          read('zones.reference.get', 'Read the previous zones', {
            description:
              "Read the zones of the previous version of this document, each with where aligning the two versions puts it here (status kept/changed/lost, similarity, suggestion as a startBlockId/startOffset/endBlockId/endOffset target, both texts). Use it to carry the zones over: check changed and lost ones with zones.match and the document's text, then zones.preview and zones.set.",
            // Returns a suggestion only for zones whose alignment found a span; the others come
            // without that field.
            run: () => service.readReferences(),
          }),
          read('zones.match', 'Find places for a previous zone', {
            description:
              "Candidate places for one previous-version zone in this document, best first: the alignment's proposal and ranges between paragraphs resembling its first and last paragraphs, each with a score (text similarity to its previous text) and a ready range target.",
            required: { zoneId: name('Zone of the previous version.') },
            optional: { limit: whole('Most places.', 1, 20) },
            // A missing limit stays undefined on its way through the service, so the default of 5
            // in matchReferenceZone applies.
            run: ({ zoneId, limit }) => service.match(zoneId as string, limit as number | undefined),
          }),
        ]
      : []),
  ]
}
