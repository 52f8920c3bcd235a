/*
 * Builds the list of commands through which connected applications read a Word document. Each
 * entry pairs a schema, which says what a request may hold, with a `run` that gets the current
 * document and hands it to a reader from another module; little more than paging, counting and
 * looking up places is done here. `document()` is the usual way in: it fetches the document anew
 * at each call and passes it through `readableDocument`. What a host may lack, such as storage or
 * an editor on screen, comes in through `ReadPorts`, and commands that depend on it answer
 * `unavailable` with a reason. Nothing is cached here between calls; noted states live in the
 * snapshot store.
 */
import {
  type AiCommand,
  type AiCommandInput,
  type AiContentTransferStore,
  type AiManifest,
  type AiManifestRequest,
  aiReadCommand,
  type AiSchema,
} from '@/core/ai'
import {
  checkScanDraft,
  compileFindQuery,
  findBlock,
  findInlineNode,
  type FindOptions,
  normalizeParaId,
  type ParagraphBlock,
  paragraphsOf,
  paragraphText,
  paraIdOfBlockId,
  type TextRange,
  type WordDocument,
  documentFieldIssues,
} from '@/word/model'
import type { FontLineMetrics } from '../layout'
import type { WordEditorController } from '../session'
import { invalid, refusal } from './errors'
import { captureContentTransfer } from './host/content-capture'
import { captureFigureTransfer, type FigurePorts, type FigureRequest, renderFigure } from './host/figure-output'
import { type BlockReadOptions, readBlocks } from './reading/blocks'
import { type ContextRequest, readContext } from './reading/context'
import { contextFields, type ContextSource, contextSource } from './reading/context-fields'
import { readConversionHints, resolveHintLocators } from './reading/conversion-hints'
import {
  checkDrawingTextFit,
  type ElementsRequest,
  readDrawingElements,
  requireDrawing,
  type TextFitRequest,
} from './reading/drawings'
import { findForAi, type FindRequest, findScopes } from './reading/find'
import { readResolvedFormat } from './reading/formats'
import { estimateLayout } from './reading/layout-estimate'
import { manifestFor } from './reading/manifest'
import { readableDocument, sensitiveBlockIds } from './reading/sensitive-blocks'
import type { DocumentSnapshotStore } from './reading/snapshots'
import {
  type HeaderFooterRequest,
  readDocumentText,
  readHeaderFooter,
  readSectionBlocks,
  type TextRequest,
} from './reading/text'
import {
  auditReferences,
  readCaptions,
  readCitationMarkers,
  readMentions,
  type ReferenceRequest,
} from './references/reference-reads'
import { bindingFields, bindingParents } from './commands/tables'
import { flag, listOf, name, names, number, oneOf, range, record, scanDraft, section, text, whole } from './schemas'
import { listSections, type SectionSelector, sectionSummary } from './sections'
import type { WordAiContext } from './context'
import type { TableTarget } from './tables/binding'
import { captureTableSource, type CaptureTableCommand } from './tables/source-transfer'
import { inspectTable, readTableRows, readTableView } from './tables/table-reads'
import { readTemplateSlots } from './templates/template-profile'

/** A place that an application wants people to see. */
export interface RevealRequest {
  /**
   * Has no kind for a locator: `view.reveal` turns one into a block target first, so a viewer has
   * just these forms to handle.
   */
  readonly target:
    | { readonly kind: 'block'; readonly blockId: string }
    | { readonly kind: 'range'; readonly range: TextRange }
    | { readonly kind: 'comment' | 'image' | 'contentControl'; readonly id: string }
  /** The block that it stands in. */
  readonly blockId: string
  /**
   * True unless the request says `select: false`, so leaving the field out selects the target.
   */
  readonly select: boolean
  /**
   * The other way round from `select`: false unless the request says `highlight: true`.
   */
  readonly highlight: boolean
}

/**
 * Its fields are spread into the answer of `view.reveal`, so whatever a viewer puts here reaches
 * the application as it stands.
 */
export interface RevealAnswer {
  /**
   * False is an ordinary answer and no error: the block is in the document but the viewer could
   * not show it. `view.reveal` then adds a `reason`.
   */
  readonly revealed: boolean
  readonly selected: boolean
  /** How hosts name the place. */
  readonly location?: { readonly locator: object; readonly highlights?: readonly object[] }
}

/**
 * The optional ports decide which commands can be used. The whole object is also handed to the
 * figure and content captures, so a change to its shape reaches those modules too.
 */
export interface ReadPorts extends Pick<FigurePorts, 'renderFigurePng'> {
  readonly controller: WordEditorController
  readonly contentTransfer?: AiContentTransferStore
  readonly tableSources?: AiContentTransferStore
  readonly getContext: () => WordAiContext
  readonly getManifest: (request: AiManifestRequest) => AiManifest
  readonly budget: number
  readonly snapshots: DocumentSnapshotStore
  /**
   * Optional in `ContextSource` but demanded here, because `context.get` passes it on without a
   * test for its absence.
   */
  readonly showControl: NonNullable<ContextSource['showControl']>
  /** Bytes that the answer of a command may take. */
  readonly room: (command: AiCommandInput) => number
  readonly reveal?: (request: RevealRequest) => Promise<RevealAnswer>
  /**
   * A function and not a value, so that `layout.estimate` asks for the metrics at each run. It may
   * give undefined, which is passed on as it is.
   */
  readonly fontLineMetrics: () => FontLineMetrics | undefined
}

/**
 * Counts from zero: `document.structure.get` uses it directly as an index into its list, so a
 * `nextFrom` can be sent back unchanged.
 */
const from = whole('Entry to begin with; the nextFrom of the answer before.')
/**
 * The lower bound of 1 keeps paging moving. With 0 entries a page would give back its own start as
 * `nextFrom`, and a caller who follows it would not get on.
 */
const limit = whole('Most entries.', 1, 500)
const paged = { from, limit }
const fullContent = flag('Also stores the complete answer as a temporary resource, where the host keeps such.')
/**
 * Required by the captures of tables and figures, optional when elements are read or a figure is
 * rendered. The comparison itself is made in the functions that are called, not by this schema.
 */
const revision = whole('Revision that was read before; the call fails when the document has moved on.')
const within = section('Only this section.')
const labels = names('Caption labels such as "Figure"; those that the document counts without it.')
const headingLabels = names('Words before heading numbers, such as "Section".')

/**
 * An entry is either the bare name of a field or a record with options for it. Both forms take
 * their names from the keys of `contextFields`, so a field added there is offered here without
 * another change.
 */
const contextEntry: AiSchema = {
  anyOf: [
    { enum: Object.keys(contextFields) },
    record(
      {
        field: oneOf('What to include.', ...Object.keys(contextFields)),
        from,
        limit,
        summary: flag('Tables without their cells.'),
        fields: names('Only these fields of each entry.'),
        marker: { description: 'Only comments that bear this marker.' },
      },
      ['field'],
    ),
  ],
}

/**
 * Limits the sample of block ids, not the count. With matches in 25 paragraphs, 20 ids are listed
 * and `sampleTruncated` is set, while `count` covers all 25.
 */
const MOST_SAMPLES = 20

/** How far a change would reach. Nothing is changed. */
function countEffects(document: WordDocument, commands: readonly unknown[]) {
  // Worked out once for all commands. Paragraphs in this set are left out of the count as well as
  // the samples, so the answer does not tell whether a query occurs in them.
  const hidden = sensitiveBlockIds(document)
  return {
    commands: commands.map((value, commandIndex) => {
      // A null entry becomes an empty object here, so it is refused below with its index instead
      // of failing while it is taken apart.
      const { type, query, options } = (value ?? {}) as {
        readonly type?: unknown
        readonly query?: unknown
        readonly options?: FindOptions
      }
      // Throwing inside the map ends the whole call: one bad command means no counts for the
      // others either.
      if (typeof type !== 'string') throw invalid(`effects.count commands[${commandIndex}] has no \`type\`.`)
      // Another measurable type would need its own way of counting below, and its name in the
      // message, which lists the types for the caller.
      if (type !== 'text.replaceAll') {
        const message = `effects.count does not measure \`${type}\`: it names what it touches, so its reach is already in the command. Measurable types are text.replaceAll.`
        throw invalid(message, { commandIndex })
      }
      // An empty query would match between all letters and count nothing useful. A query of one
      // space passes, as it is real text.
      if (typeof query !== 'string' || query === '') {
        throw invalid(`effects.count commands[${commandIndex}].query is required and must be a non-empty string.`)
      }
      // Compiled once per command and used for each paragraph. `matchAll` works on its own copy of
      // the expression, so no position carries over from one paragraph to the next; it does need
      // the global flag.
      const expression = compileFindQuery(query, options)
      const blockIds: string[] = []
      let count = 0
      for (const paragraph of paragraphsOf(document)) {
        if (hidden.has(paragraph.id)) continue
        // Patterns can match nothing at all, and such matches are no places to replace. The
        // pattern `a*` on "baa" gives an empty match, "aa" and another empty match, which counts
        // as 1.
        const found = Array.from(paragraphText(paragraph).matchAll(expression)).filter(([match]) => match !== '').length
        count += found
        // One id per paragraph, however many matches it holds: three in the same paragraph add 3
        // to `count` and one id to the sample.
        if (found > 0) blockIds.push(paragraph.id)
      }
      // `commandIndex` ties a result to the command it was sent for. With 20 ids or fewer,
      // `sampleTruncated` is absent and not false.
      return {
        commandIndex,
        type,
        count,
        sampleBlockIds: blockIds.slice(0, MOST_SAMPLES),
        ...(blockIds.length > MOST_SAMPLES && { sampleTruncated: true }),
      }
    }),
    note: 'Reach only. Nothing was written, so there is no revision and no created IDs here.',
  }
}

/** The commands by which connected applications read a Word document. */
export function wordReadCommands(ports: ReadPorts): AiCommand<WordAiContext>[] {
  // These are taken once, when the list is built. A store or viewer put on `ports` later is not
  // seen by the commands that use these names, whereas `ports.renderFigurePng` is looked up at
  // each call.
  const { controller, contentTransfer, tableSources, snapshots, room, reveal } = ports
  const read = aiReadCommand<WordAiContext>
  // A function, so that each run sees the latest state and not the one from when the list was
  // built. Commands that answer with content should come through here; going to the controller
  // directly skips `readableDocument`.
  const document = () => readableDocument(controller.getDocument())
  // Gives the reference commands their common group and call. None of them has required fields, so
  // a reader must cope with a request that holds nothing but its type.
  const references = (
    type: string,
    title: string,
    description: string,
    optional: Readonly<Record<string, AiSchema>>,
    answer: (document: WordDocument, request: ReferenceRequest) => unknown,
  ) =>
    read(type, {
      title,
      description,
      group: 'references',
      optional,
      // The cast checks nothing at run time. The fields listed in `optional` and those of
      // `ReferenceRequest` have to be kept in step by hand.
      run: (request) => answer(document(), request as ReferenceRequest),
    })
  // Table commands accept an id or a binding key. As a list of optional fields cannot say that
  // exactly one is needed, the schema allows both and `run` makes the check.
  const tables = (
    type: string,
    title: string,
    description: string,
    answer: (document: WordDocument, target: TableTarget, from?: number, limit?: number) => unknown,
  ) =>
    read(type, {
      title,
      description,
      group: 'tables',
      optional: { tableId: name('Table.'), key: name('The key that it is bound under, in place of its id.'), ...paged },
      run(request) {
        // Renamed because `from` and `limit` are already the schemas at the top of the module.
        const { tableId, key, from: start, limit: most } = request as AiCommandInput & TableTarget & ReferenceRequest
        // The two tests are equal when both fields are given and when both are missing, so either
        // case is refused. With just `key`, they are true and false, and the call goes on.
        if ((tableId === undefined) === (key === undefined)) throw invalid('Supply exactly one of key or tableId.')
        // Builds a target with a single property. `key` must be there if `tableId` is not, by the
        // check above, which is what the `!` relies on.
        return answer(document(), tableId === undefined ? { key: key! } : { tableId }, start, most)
      },
    })
  return [
    read('context.get', {
      title: 'Describe the document',
      description:
        'Revision, access, outline and page layout, and the structures named in include: tables, comments, tracked revisions, styles, references and more.',
      optional: {
        include: listOf(contextEntry, 'What to include; outline and layout without it.', 0),
        ...paged,
        cursor: text('The nextCursor of a page of the answer before, with the same include.'),
        fullContent,
      },
      // Hands over a shallow copy of the context, so fields set on it while reading do not end up
      // on the caller's object. The source is built from the controller and not from `document()`.
      run(request, { context }) {
        return readContext(contextSource(controller, ports.showControl), { ...context }, request as ContextRequest)
      },
    }),
    read('manifest.get', {
      title: 'List the commands',
      description: 'All commands in short; ask for types to get their fields.',
      optional: {
        types: { ...names('Commands whose fields are wanted.'), maxItems: 100 },
        groups: names('Groups to list.'),
        format: oneOf('How fields are written; json-schema without it.', 'signature', 'json-schema'),
      },
      run: (request) => manifestFor(request as AiManifestRequest, ports.getManifest),
    }),
    read('document.text.get', {
      title: 'Read the document',
      description:
        'The text as a list of paragraphs with their styles, piece by piece: all of it, a range, or the section below a heading.',
      group: 'text',
      optional: {
        range: {
          description: 'What to read; everything without it.',
          anyOf: [
            record({ heading: name('Text of the heading whose section is read.') }, ['heading']),
            record({ sectionPath: names('Headings from the outermost to the wanted one.') }, ['sectionPath']),
            record({ fromBlockId: name('First paragraph.'), toBlockId: name('Last paragraph.') }),
          ],
        },
        maxChars: whole('Characters after which the answer ends with a paragraph; 20000 without it.', 1, 200_000),
        cursor: text(
          'The nextCursor of the answer before. When somebody has written since, it is refused: read on from the block that the refusal names, by fromBlockId.',
        ),
      },
      // The reader is told 512 bytes fewer than the answer may take, which leaves that much for
      // what surrounds the text. This limit is in bytes and stands beside `maxChars`, which counts
      // characters.
      run: (request) => readDocumentText(document(), request as TextRequest, room(request) - 512),
    }),
    read('document.structure.get', {
      title: 'Read the outline',
      description: 'The headings of the body with their levels and the number of blocks below each.',
      group: 'text',
      optional: paged,
      // Pages through the headings in order. A blank numbering marker or a missing parent leaves
      // its key out of the item.
      run(request) {
        const { from: start = 0, limit: most = 500 } = request as ReferenceRequest
        const sections = listSections(document())
        const shown = sections.slice(start, start + most)
        // With 1200 headings, the first page of 500 gives `nextFrom` 500. A page from 1000 shows
        // 200 and reaches 1200, so there is no `nextFrom`. A start beyond the end gives an empty
        // page, also without one.
        const next = start + shown.length
        // The revision lets a caller notice that two pages come from different states of the
        // document.
        return {
          revision: document().revision,
          total: sections.length,
          from: start,
          returned: shown.length,
          ...(next < sections.length && { nextFrom: next }),
          items: shown.map((one) => ({
            ...sectionSummary(one),
            ...(one.paragraph.numbering?.marker.trim() && { marker: one.paragraph.numbering.marker.trim() }),
            ...(one.parentBlockId && { parentBlockId: one.parentBlockId }),
            blocks: one.end - one.start,
          })),
        }
      },
    }),
    read('section.blocks.get', {
      title: 'Read the blocks of a section',
      description: 'The paragraphs and tables below one heading, page by page.',
      group: 'text',
      required: { section: section('The section.') },
      optional: paged,
      run(request) {
        const {
          section: selector,
          from: start,
          limit: most,
        } = request as AiCommandInput & {
          readonly section: SectionSelector
          readonly from?: number
          readonly limit?: number
        }
        // Omitted paging fields arrive as undefined; no defaults are filled in at this point,
        // unlike in `document.structure.get`.
        return readSectionBlocks(document(), selector, start, most)
      },
    }),
    read('block.get', {
      title: 'Read blocks',
      description: 'Paragraphs with their runs and formats, and tables with their rows, cells and widths.',
      group: 'text',
      required: { blockIds: names('Paragraphs and tables.') },
      optional: {
        includeEffectiveFormat: flag('Adds what styles and tables give to each run.'),
        summary: flag('Tables without their cells.'),
        rowFrom: whole('First row of tables.'),
        rowLimit: whole('Most rows.', 1),
        fullContent,
      },
      // The request itself serves as the options, so the names in the schema above must match
      // those of `BlockReadOptions`.
      run: (request) => readBlocks(document(), request['blockIds'] as readonly string[], request as BlockReadOptions),
    }),
    read('text.find', {
      title: 'Find text',
      description: 'Matches in the body, headers, footers and notes, with their places.',
      group: 'text',
      required: { query: name('Text to find.') },
      optional: {
        matchCase: flag('Tells capital letters apart.'),
        wholeWord: flag('Only whole words.'),
        useRegExp: flag('The query is a regular expression.'),
        scopes: listOf({ enum: findScopes }, 'Where to search; everywhere without it.'),
        limit: whole('Most matches.', 1, 500),
        preview: flag('Adds the text around each match.'),
      },
      run: (request) => findForAi(document(), request as unknown as FindRequest),
    }),
    read('headerFooter.get', {
      title: 'Read a header or footer',
      description:
        'Read one complete header/footer variant, including rich content, formatting, linkage and footer page-number settings; omitted `sectionId` targets the first section and omitted `variant` targets the default variant.',
      group: 'text',
      required: { kind: oneOf('Which.', 'header', 'footer') },
      optional: { sectionId: name('Section.'), variant: oneOf('Pages.', 'default', 'first', 'even') },
      run: (request) => readHeaderFooter(document(), request as unknown as HeaderFooterRequest),
    }),
    read('format.get', {
      title: 'Read the format at a place',
      description: 'What letters and paragraph look like there, styles included, and the styles that it comes from.',
      group: 'text',
      required: { blockId: name('Paragraph.') },
      optional: { offset: whole('UTF-16 units before the place.') },
      run: ({ blockId, offset }) => readResolvedFormat(document(), blockId as string, offset as number | undefined),
    }),
    read('effects.count', {
      title: 'Count what a change would reach',
      description: 'How many places text.replaceAll commands would change. Writes nothing.',
      group: 'text',
      required: { commands: listOf({ type: 'object' }, 'The commands.') },
      // The schema asks for no more than objects, so `countEffects` checks type and query of each
      // command itself.
      run: (request) => countEffects(document(), request['commands'] as readonly unknown[]),
    }),
    references(
      'captions.get',
      'Read captions',
      'Captions of figures and tables with their numbers and what is wrong with them.',
      { labels, within, ...paged },
      readCaptions,
    ),
    references(
      'references.mentions.get',
      'Read written references',
      'Places such as "see Figure 3" that name a caption or heading by number, and what each refers to.',
      { labels, headingLabels, within, includeResolved: flag('Also those that are fields already.'), ...paged },
      readMentions,
    ),
    references(
      'citation.markers.get',
      'Read written citations',
      'Places such as "[1]" that cite by number.',
      { within, includeResolved: flag('Also those that are fields already.'), ...paged },
      readCitationMarkers,
    ),
    references(
      'references.audit',
      'Check references',
      'How sound fields, captions, written references and bookmarks are, in figures and examples.',
      { labels, headingLabels, within },
      (current, request) => auditReferences(current, request, documentFieldIssues(current)),
    ),
    tables(
      'table.get',
      'Read the rows of a table',
      'Texts of cells, row by row, with typed values and their origins where the table is bound to data.',
      readTableRows,
    ),
    tables(
      'table.inspect',
      'Read how a table can be bound',
      'The grid of a table, its columns as they could be bound, and whether it is bound. Its hash is what later calls expect.',
      inspectTable,
    ),
    tables(
      'table.view.get',
      'Read the plan of a bound table',
      'The operations that make what it shows.',
      readTableView,
    ),
    read('table.source.capture', {
      title: 'Capture a table as data for another document',
      description:
        'Keeps a table as typed data, so that table.view.set in another document can use it. Returns a handle and the hash to name with it.',
      group: 'tables',
      batchable: false,
      required: {
        tableId: name('Table.'),
        expectedRevision: revision,
        expectedHash: name('Its hash, as table.inspect gives it.'),
        ...bindingFields,
      },
      optional: bindingParents,
      // A text says why the command cannot be used; undefined means that it can. The same holds
      // for the other `unavailable` functions below.
      unavailable: () => (tableSources ? undefined : 'Host table source transfer is unavailable.'),
      // Receives the controller itself and not the readable view. The context is fetched at the
      // time of the call.
      run: (request) =>
        captureTableSource(controller, request as unknown as CaptureTableCommand, tableSources, ports.getContext()),
    }),
    read('template.slots.get', {
      title: 'Read the places of a template',
      description: 'What a template leaves to its writers, and what of it is still empty.',
      group: 'templates',
      required: { profile: name('Key of the template profile.') },
      optional: paged,
      run({ profile, from: start, limit: most }) {
        return readTemplateSlots(document(), profile as string, start as number | undefined, most as number | undefined)
      },
    }),
    read('drawing.elements.get', {
      title: 'Read the elements of a drawing',
      description: 'Shapes, lines and texts with their places in pixels, page by page.',
      group: 'objects',
      required: { drawingId: name('Drawing.') },
      optional: {
        expectedRevision: revision,
        cursor: text('The nextCursor of the answer before.'),
        limit: whole('Most elements.', 1, 200),
        maxBytes: whole('Size after which the page ends.', 1),
        fields: names('Only these fields of each element.'),
      },
      // The drawing is looked up before the reader is called, so the id is dealt with before
      // cursor or limits. The revision goes along separately, since a drawing is passed and not
      // its document.
      run: (request) =>
        readDrawingElements(
          requireDrawing(document(), request['drawingId'] as string),
          document().revision,
          request as ElementsRequest,
        ),
    }),
    read('drawing.inspect', {
      title: 'Check a drawing',
      description:
        'What lies outside of it, overlaps, or spills out of its box, with ready commands for smaller letters. Changes nothing.',
      group: 'objects',
      required: { drawingId: name('Drawing.') },
      optional: {
        minFontSizePt: number('Smallest letters that may be proposed, in points.'),
        suggestFit: flag('Proposes letters that fit.'),
      },
      run: (request) =>
        checkDrawingTextFit(
          requireDrawing(document(), request['drawingId'] as string),
          document().revision,
          request as TextFitRequest,
        ),
    }),
    read('figure.render', {
      title: 'See a figure',
      description:
        'Render every component of a discovered figure together as a PNG. Returns a temporary resource handle or Host-controlled path, never inline image bytes; the document revision does not change.',
      group: 'objects',
      batchable: false,
      required: { figureId: name('One of its drawings or pictures; context.get lists them.') },
      optional: {
        expectedRevision: revision,
        scale: number('Pixels of the picture for each pixel of the page.', 0.25, 4),
        delivery: oneOf('How the picture is handed over.', 'handle', 'hostPath', 'clipboard'),
      },
      unavailable: () => (ports.renderFigurePng ? undefined : 'There is no editor on screen to draw the figure.'),
      // Resources come from the context of this call, whereas the two transfer captures rely on
      // the store in `ports`.
      run: (request, { resources }) => renderFigure(ports, request as unknown as FigureRequest, resources),
    }),
    read('figure.transfer.capture', {
      title: 'Capture a figure for another document',
      description:
        'Capture the entire discovered figure into shared temporary transfer storage. PNG inserts into another document as one picture; DOCX keeps the source paragraphs and drawings editable. Returns one opaque handle for content.transfer.insert.',
      group: 'transfer',
      batchable: false,
      required: { figureId: name('One of its drawings or pictures.'), expectedRevision: revision },
      optional: { representation: oneOf('Form; docx without it.', 'png', 'docx') },
      unavailable: () => (contentTransfer ? undefined : 'The Host has not configured shared content-transfer storage.'),
      run: (request) => captureFigureTransfer(ports, request as unknown as FigureRequest),
    }),
    read('layout.estimate', {
      title: 'Estimate the layout',
      description: 'The number of pages, and what is too high or too wide for them.',
      group: 'layout',
      // Measures the document as the controller holds it. The readable view could differ in
      // content, and then the number of pages would not be that of the real document.
      run: () => estimateLayout(controller.getDocument(), ports.fontLineMetrics()),
    }),
    read('snapshot.capture', {
      title: 'Note the state of the document',
      description: 'Remembers texts, tables and comments, so that snapshot.diff can tell later what has changed.',
      group: 'review',
      // Notes the readable view, the same one that `snapshot.diff` compares with. Both sides must
      // pass through the same filter, or its effect would show up as changes.
      run: () => snapshots.capture(document()),
    }),
    read('snapshot.diff', {
      title: 'Compare with a noted state',
      description: 'What was added, removed, changed or moved since.',
      group: 'review',
      required: { snapshotId: name('As snapshot.capture gave it.') },
      run: ({ snapshotId }) => snapshots.diff(document(), snapshotId as string),
    }),
    read('scan.check', {
      title: 'Check the draft of a scanned page',
      description:
        'Validates the regions that were recognised on a page and lists what a person still has to look at. Writes nothing.',
      group: 'layout',
      required: { draft: scanDraft },
      // Depends on the draft alone; the open document is not consulted.
      run: ({ draft }) => checkScanDraft(draft),
    }),
    read('document.conversionHints.get', {
      title: 'Read the notes of a PDF conversion',
      description: 'What the converter that made this document from a PDF was unsure of, and where.',
      group: 'text',
      async run() {
        // The arguments are evaluated in order, so the document is fetched after both waits.
        // Places are therefore resolved against the state at that moment, which may be newer than
        // the preview.
        return resolveHintLocators(await readConversionHints(await controller.preview()), document())
      },
    }),
    read('content.transfer.capture', {
      title: 'Capture content for another document',
      description:
        'Freeze one explicit DOCX range, including pictures and structural formatting, into Host-owned temporary transfer storage. Returns only an opaque handle; the document and binary payload never enter the model response.',
      group: 'transfer',
      batchable: false,
      required: {
        range: range('Explicit half-open UTF-16 range to capture. The source document is not modified.'),
        expectedRevision: whole('Source revision observed before capture. Capture fails if the source changed.'),
      },
      unavailable: () => (contentTransfer ? undefined : 'The Host has not configured shared content-transfer storage.'),
      run: (request) =>
        captureContentTransfer(ports, request['range'] as TextRange, request['expectedRevision'] as number),
    }),
    read('view.reveal', {
      title: 'Show a place',
      description:
        'Reveal a semantic target in the mounted viewer without changing the document. Available in read-only reference sessions; it may select, center, and briefly highlight the target.',
      group: 'navigation',
      required: {
        target: {
          description: 'What to show.',
          anyOf: [
            record({ kind: { const: 'block' }, blockId: name('Block.') }, ['kind', 'blockId']),
            record({ kind: { const: 'range' }, range: range() }, ['kind', 'range']),
            record({ kind: { const: 'locator' }, locator: name('Its paraId, as text.find and view.reveal give it.') }, [
              'kind',
              'locator',
            ]),
            record({ kind: { enum: ['comment', 'image', 'contentControl'] }, id: name('What is shown.') }, [
              'kind',
              'id',
            ]),
          ],
        },
      },
      optional: {
        select: flag('False leaves the selection as it is.'),
        highlight: flag('Lights the place up for a moment.'),
      },
      // `run` calls `reveal!` without a test of its own and so relies on this answer being
      // respected.
      unavailable: () => (reveal ? undefined : 'There is no editor on screen.'),
      async run({ target, select, highlight }) {
        // Comes before the viewer is asked, so a target that the document lacks is refused with
        // `NotFound` and does not move the view.
        const { blockId } = placeOfTarget(document(), target as Readonly<Record<string, unknown>>)
        const isLocator = (target as { readonly kind: string }).kind === 'locator'
        // A locator is replaced by the block it was resolved to; the other kinds are passed on as
        // they came, next to the id of their block.
        const answer = await reveal!({
          target: isLocator ? { kind: 'block', blockId } : (target as RevealRequest['target']),
          blockId,
          select: select !== false,
          highlight: highlight === true,
        })
        const reason = 'Target is not present in the current rendered document.'
        // `target` and `blockId` come after the spread and so win over fields of the same name
        // from the viewer. The target is echoed as it was sent, a locator included.
        return { ...answer, target, blockId, ...(!answer.revealed && { reason }) }
      },
    }),
  ]
}

/**
 * Gives the id of the paragraph that a paraId stands for, or undefined when the locator cannot be
 * normalised or no paragraph bears it.
 */
function paragraphOfLocator(document: WordDocument, locator: string): string | undefined {
  const paraId = normalizeParaId(locator)
  // A paraId from the source goes before the one derived from the block id. A paragraph that has
  // the former is not found by the latter.
  const isIt = ({ id, sourceParaId }: ParagraphBlock) => (sourceParaId ?? paraIdOfBlockId(id)) === paraId
  // The test for undefined must stay: a paragraph for which no paraId can be derived would
  // otherwise equal an unusable locator and be taken for the target.
  return paraId === undefined ? undefined : paragraphsOf(document).find(isIt)?.id
}

/** The block in which a thing that was named by its kind stands. */
function placeOfTarget(
  document: WordDocument,
  target: Readonly<Record<string, unknown>>,
): { readonly blockId: string } {
  const { kind, id } = target
  // Finds a candidate by kind. A range counts by its anchor alone, and a content control by its
  // first block. A comment without a range, or a control without blocks, gives undefined. The last
  // branch serves images and would also take any kind not named before it.
  const found =
    kind === 'block'
      ? target['blockId']
      : kind === 'range'
        ? (target['range'] as TextRange).anchor.blockId
        : kind === 'locator'
          ? paragraphOfLocator(document, target['locator'] as string)
          : kind === 'comment'
            ? document.comments.find((one) => one.id === id)?.range?.anchor.blockId
            : kind === 'contentControl'
              ? document.contentControls.find((one) => one.id === id)?.blockIds?.[0]
              : findInlineNode(document, id as string)?.paragraph.id
  // Checks candidates of all kinds against the document, including ids that came straight from the
  // request. A range whose anchor names a deleted block is thus refused like an unknown id.
  if (typeof found === 'string' && findBlock(document, found)) return { blockId: found }
  // An unknown comment and one without a range get the same answer: "There is no such comment in
  // the document." The path names the field of the request to correct.
  throw refusal('NotFound', `There is no such ${String(kind)} in the document.`, { path: 'target' })
}
