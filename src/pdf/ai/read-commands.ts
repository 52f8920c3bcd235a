/*
 * Builds the list of read commands for one open PDF, each with the schema of its arguments and a
 * function that runs it. Requests have their page numbers and regions checked first, then page
 * data is fetched, filtered and cut to a size that an answer can hold. What is left over is
 * reached through a cursor, which the shared cursor object ties to the session and the filters.
 * Page reads answer in points, while block boxes are fractions of the page in the document, so
 * boxes are converted on the way in and out. Showing a place and reading the selection go through
 * optional viewer hooks.
 */
import {
  type AiCommand,
  type AiCommandInput,
  aiReadCommand,
  type AiSchemaRecord,
  editorFindExpression,
} from '@/core/ai'
import { isEqual } from '@/schema'
import type { PdfSelection } from '../comments/use-pdf-comments'
import type { PdfBox } from '../document/box'
import type { PdfAnnotationRecord, PdfPageSnapshot, PdfViewerDocument } from '../document/open-document'
import type { PdfTextBlock } from '../document/text-blocks'
import { readPdfPaintEvidence } from './paint-evidence'
import { largestPage, listPage, pdfAiError, type PdfCursors, requirePage, usualPage } from './paging'
import { assertInsidePage, inPoints, inShares, meets, normalizedRegion, pointRegion, pointSpace } from './regions'

const usualCharacters = 24_000
/**
 * Bounds both a search and a listing of annotations without a page number, since each page has to
 * be loaded.
 */
const mostScannedPages = 50

/** What only a viewer on screen can do. */
export interface PdfReadHooks {
  readonly reveal?: (target: AiCommandInput) => unknown
  readonly getSelection?: () => PdfSelection | undefined
}

const whole = (description: string, minimum = 0, maximum?: number): AiSchemaRecord => ({
  type: 'integer',
  minimum,
  ...(maximum !== undefined && { maximum }),
  description,
})
const text = (description: string): AiSchemaRecord => ({ type: 'string', description })
const pageNumber = whole('One-based page.', 1)
/**
 * The arguments shared by commands that page through a list. Only the meaning of the offset
 * differs, so its description is passed in.
 */
const window = (from: string) => ({
  from: whole(from),
  limit: whole('Most entries to answer with.', 1, largestPage),
  cursor: text('Continuation that the answer before gave.'),
})

/**
 * Converts the boxes of the block and of its spans to points. The page is needed for its size.
 */
const blockRecord = (block: PdfTextBlock, page: PdfPageSnapshot) => ({
  id: block.id,
  kind: 'text',
  bbox: inPoints(block.bbox, page),
  readingOrder: block.readingOrder,
  text: block.text,
  spans: block.spans.map(({ text: words, fontName, baseline, bbox, fontFamily, fontSizePt }) => ({
    text: words,
    fontName,
    baseline,
    bbox: inPoints(bbox, page),
    ...(fontFamily && { fontFamily }),
    fontSizePt,
  })),
})
/** Formulas are blocks of hundreds of pieces: as many blocks as an answer can hold twice without becoming a file. */
function usualBlocks(records: readonly ReturnType<typeof blockRecord>[]): number {
  let characters = 0
  // Adds up lengths until the sum passes the bound; the index found is the number of records that
  // fit before it. Records of 9,000 characters pass 40,000 at the fifth, index 4, so four are
  // answered.
  const tooMuch = records.findIndex((record) => (characters += JSON.stringify(record).length) > 40_000)
  // At least one record is given even if it is too long alone, since an answer of none would
  // continue at the same offset for ever.
  return Math.min(usualPage, tooMuch < 0 ? usualPage : Math.max(1, tooMuch))
}
/**
 * With a page the box is converted to points; without one it stays as the document gives it. An
 * annotation without a box keeps none.
 */
function annotationRecord(annotation: PdfAnnotationRecord, page?: PdfPageSnapshot) {
  const { id, pageNumber: number, subtype, contents, title, url, bbox } = annotation
  const place = bbox && (page ? inPoints(bbox, page) : bbox)
  return { id, pageNumber: number, subtype, annotationType: subtype, contents, title, url, bbox: place }
}

interface PageCommand extends AiCommandInput {
  readonly page?: number
  readonly pageNumber?: number
  readonly include?: readonly string[]
  readonly region?: PdfBox
  readonly cursor?: string
  readonly limit?: number
}

interface FindCommand extends AiCommandInput {
  readonly query: string
  readonly from?: number
  readonly pageFrom?: number
  readonly pageTo?: number
  readonly maxHits?: number
  readonly limit?: number
  readonly maxPagesScanned?: number
  readonly preview?: boolean
  readonly matchCase?: boolean
  readonly wholeWord?: boolean
  readonly useRegExp?: boolean
}

/** Which part of a block is meant, as a search tells it. */
function matchSpan({ start, end, blockLength }: AiCommandInput) {
  const given = [start, end, blockLength].filter((one) => one !== undefined)
  if (given.length === 0) return undefined
  const refuse = (message: string) => pdfAiError('InvalidArgument', message, { path: 'start' })
  if (given.length < 3) throw refuse('view.reveal start, end and blockLength must be provided together.')
  const span = { start: start as number, end: end as number, blockLength: blockLength as number }
  // Start 3, end 5 and length 8 pass. An empty span, or one that runs past the block, is refused.
  if (span.start < span.end && span.end <= span.blockLength) return span
  throw refuse('view.reveal requires 0 <= start < end <= blockLength.')
}

/** The commands by which connected applications read the text and structure of a PDF. */
export function pdfReadCommands<Context>(
  pdf: PdfViewerDocument,
  cursors: PdfCursors,
  { reveal, getSelection }: PdfReadHooks,
): AiCommand<Context>[] {
  const command = aiReadCommand<Context>

  async function readPage(request: PageCommand) {
    const { include = ['text', 'links', 'annotations'], region } = request
    // Both names are accepted for the page. Two different values are refused, as there is no
    // telling which is meant.
    if (request.page !== undefined && request.pageNumber !== undefined && request.page !== request.pageNumber) {
      throw pdfAiError('InvalidArgument', 'page and pageNumber must match when both are provided.', { path: 'page' })
    }
    const number = requirePage(request.page ?? request.pageNumber, pdf.pageCount, 'page')
    if (include.includes('images')) {
      throw pdfAiError('NotSupported', 'Use page.images to extract embedded image resources.', { path: 'include' })
    }
    if (include.includes('graphics')) {
      // Graphics have their own count and offsets, so they cannot share one answer with text, and
      // regions are not applied to them.
      if (include.length > 1 || region) {
        throw pdfAiError(
          'InvalidArgument',
          "Read graphics alone with include: ['graphics'], without region; its cursor is independent of text pages.",
          { path: 'include' },
        )
      }
      // Becomes part of the cursor, such as pdf:graphics-3:50, and must match when it comes back.
      // An offset into text blocks or into another page's graphics is refused.
      const kind = `graphics-${number}`
      const from = cursors.offset(request, kind)
      const evidence = await readPdfPaintEvidence(await pdf.getPageProxy(number), from, request.limit ?? 50)
      return cursors.paged(
        request,
        { page: number, collection: 'graphics', coordinateSpace: pointSpace, ...evidence },
        kind,
      )
    }
    const page = await pdf.getPage(number)
    // The region arrives in points and is turned into fractions once, to be compared with the
    // stored boxes.
    const box = region && inShares(region, page)
    if (box) assertInsidePage(box, 'region')
    // Without a region everything passes. With one, an item that has no box is kept too, as its
    // place is unknown.
    const isHere = ({ bbox }: { readonly bbox?: PdfBox }) => !box || !bbox || meets(bbox, box)
    const blocks = include.includes('text') ? page.blocks.filter(isHere) : []
    const offset = cursors.offset(request)
    // Converts up to the largest page before the count is known, because the usual count depends
    // on the length of the finished records.
    const records = blocks.slice(offset, offset + largestPage).map((block) => blockRecord(block, page))
    // A limit in the request wins over the measured size. The full list of blocks is passed, so
    // that total and truncated cover them all.
    const listed = listPage(blocks, offset, request.limit ?? usualBlocks(records))
    const values = records.slice(0, listed.returned)
    const wantsNotes = include.includes('links') || include.includes('annotations')
    // Fetched once for both links and annotations, and not at all when neither is wanted. Notes
    // are not paged: each part of the blocks carries them all again.
    const notes = wantsNotes ? (await pdf.getAnnotations(number)).filter(isHere) : []
    const { width, height, rotation, textSource } = page
    return cursors.paged(request, {
      page: number,
      pageNumber: number,
      width,
      height,
      rotation,
      cropBox: { x: 0, y: 0, width, height },
      coordinateSpace: pointSpace,
      textSource: textSource === 'embeddedText' ? 'embedded' : textSource,
      blocks: values,
      links: include.includes('links')
        ? notes.filter(({ url }) => url).map((note) => annotationRecord(note, page))
        : [],
      annotations: include.includes('annotations') ? notes.map((note) => annotationRecord(note, page)) : [],
      ...listed,
      values,
    })
  }

  // Reads whole pages in order until the character budget is used up. A cursor takes the place of
  // from; without either the request is refused. A continuation must repeat the same to and
  // maxChars, because the cursor is tied to them.
  async function readText(request: AiCommandInput & { readonly cursor?: string; readonly maxChars?: number }) {
    const hasCursor = request.cursor !== undefined
    const first = requirePage(
      hasCursor ? cursors.offset(request, 'page') : request.from,
      pdf.pageCount,
      hasCursor ? 'cursor' : 'from',
    )
    const last = requirePage(request.to, pdf.pageCount, 'to')
    if (last < first) {
      throw pdfAiError('InvalidArgument', 'pages.text to must be greater than or equal to from.', { path: 'to' })
    }
    const pages: unknown[] = []
    let characters = 0
    let page = first
    // The budget is tested before a page is read, so the first page is always answered and none is
    // cut in the middle. With maxChars 1,000 and pages of 600 characters, two pages are read and
    // the answer ends at 1,200.
    for (; page <= last && !(pages.length && characters >= (request.maxChars ?? usualCharacters)); page++) {
      const { blocks, textSource } = await pdf.getPage(page)
      const words = blocks.map((block) => block.text).join('\n')
      characters += words.length
      pages.push({ page, text: words, textSource: textSource === 'embeddedText' ? 'embedded' : 'none' })
    }
    // After the loop page is the first one not read, so it is past last exactly when the range is
    // done.
    const truncated = page <= last
    return {
      from: first,
      to: last,
      pages,
      characters,
      truncated,
      ...(truncated && { nextPage: page, nextCursor: cursors.write(request, `pdf:page:${page}`) }),
    }
  }

  // Searches block by block, so a match never spans two blocks. It continues in one of two ways:
  // the same pages again with some matches skipped, or the pages that follow.
  async function find(request: FindCommand) {
    const { query, from: resumed, pageFrom = 1, pageTo = pdf.pageCount, preview } = request
    // An explicit maxHits wins over limit, which wins over 50.
    const { limit = 50, maxHits = limit, maxPagesScanned = mostScannedPages } = request
    if (!query.trim()) {
      throw pdfAiError('InvalidArgument', 'text.find query must be a non-empty string.', { path: 'query' })
    }
    const position = cursors.read({ ...request })
    // The position holds two numbers, so it is taken apart here and not by offset. In
    // pdf:matches:4:3 the search starts at page 4 and passes over three matches.
    const [, startText, skippedText] = /^pdf:matches:(\d+):(\d+)$/.exec(position ?? '') ?? []
    if (position !== undefined && startText === undefined) {
      throw pdfAiError('InvalidArgument', 'Malformed match continuation; restart without cursor.', { path: 'cursor' })
    }
    // Names the argument that set the start page, in the same order of precedence as the next
    // line, so that an error points at the right one.
    const begin = startText ? 'cursor' : resumed === undefined ? 'pageFrom' : 'from'
    const start = requirePage(Number(startText ?? resumed ?? pageFrom), pdf.pageCount, begin)
    const end = requirePage(pageTo, pdf.pageCount, 'pageTo')
    if (end < start) {
      throw pdfAiError('InvalidArgument', `text.find pageTo must be greater than or equal to ${begin}.`)
    }
    const skipped = Number(skippedText ?? 0)
    const pattern = editorFindExpression(query, request)
    // Both ends are inclusive, hence the minus one: start 4 with two pages to scan ends at page 5,
    // or earlier if pageTo does.
    const last = Math.min(end, start + Math.min(maxPagesScanned, mostScannedPages) - 1)
    const matches: unknown[] = []
    let total = 0
    for (let page = start; page <= last; page++) {
      for (const { id, text: words, bbox, source, confidence } of (await pdf.getPage(page)).blocks) {
        // matchAll works on a copy of the expression, so one pattern serves every block without
        // carrying a position over.
        for (const match of words.matchAll(pattern)) {
          // A pattern such as x* also matches nothing at all; those matches have no text to show
          // and are not counted.
          if (!match[0]) continue
          total++
          // Comes after the count, so that total covers all matches on the scanned pages,
          // including those skipped and those beyond maxHits.
          if (total <= skipped || matches.length >= maxHits) continue
          const from = match.index
          const to = from + match[0].length
          // The rectangle is that of the whole block. Where the match lies inside it is told by
          // start and end.
          const locator = { page, rects: [bbox] }
          matches.push({
            pageNumber: page,
            blockId: id,
            start: from,
            end: to,
            blockLength: words.length,
            text: match[0],
            bbox,
            source,
            confidence,
            ...(preview && { preview: words.slice(Math.max(0, from - 40), to + 40) }),
            location: { locator, highlights: [{ locator, type: 'text', text: match[0], start: from, end: to }] },
          })
        }
      }
    }
    // Fewer matches than were already handed out means that the cursor does not fit these results.
    // An equal number is accepted and adds no matches.
    if (skipped > total) {
      const message = "Match continuation exceeds this query's results; restart without cursor."
      throw pdfAiError('InvalidArgument', message, { path: 'cursor' })
    }
    // With four matches, none skipped and three returned, 3 < 4 leaves one on the same pages. The
    // next call skips three, returns one, and 4 < 4 ends them.
    const hasMatches = skipped + matches.length < total
    const hasPages = last < end
    return {
      total,
      returned: matches.length,
      truncated: hasMatches || hasPages,
      scannedPages: last - start + 1,
      ...(!hasMatches && hasPages && { nextPage: last + 1 }),
      ...(hasMatches
        ? { nextCursor: cursors.write(request, `pdf:matches:${start}:${skipped + matches.length}`) }
        : hasPages && { nextCursor: cursors.write(request, `pdf:matches:${last + 1}:0`) }),
      matches,
    }
  }

  // Lists the notes of one page, or of the first pages up to the scan bound when no page is given.
  async function annotations(request: PageCommand) {
    const scanned = request.pageNumber === undefined ? Math.min(pdf.pageCount, mostScannedPages) : 1
    const first = request.pageNumber === undefined ? 1 : requirePage(request.pageNumber, pdf.pageCount, 'pageNumber')
    // Pages load at the same time, but Promise.all keeps their order, so offsets into the joined
    // list follow page order.
    const pages = await Promise.all(Array.from({ length: scanned }, (_, index) => pdf.getAnnotations(first + index)))
    const listed = listPage(pages.flat(), cursors.offset(request), request.limit)
    return cursors.paged(request, {
      pageNumber: request.pageNumber,
      scannedPages: scanned,
      pagesTruncated: request.pageNumber === undefined && scanned < pdf.pageCount,
      ...listed,
      values: listed.values.map((note) => annotationRecord(note)),
    })
  }

  return [
    command('outline.list', {
      title: 'List bookmarks',
      description: 'The bookmarks of the document, each followed by those below it.',
      group: 'navigation',
      optional: window('Zero-based flattened outline offset used to continue paging.'),
      // An empty outline gets a reason and a hint instead of a bare empty list. The cursor is
      // still checked first.
      async run(request) {
        const outline = await pdf.getOutline()
        const listed = listPage(outline, cursors.offset(request), request.limit as number | undefined)
        if (outline.length) return cursors.paged(request, listed)
        const hint = 'This PDF has no bookmarks. Locate sections with text.find, or read a page range with pages.text.'
        return { ...listed, reason: 'no-bookmarks', hint }
      },
    }),
    command('pages.text', {
      title: 'Read the text of pages',
      description: 'Plain text of a range of pages, as many as fit.',
      group: 'text',
      required: { to: whole('Last one-based PDF page read, inclusive.', 1) },
      optional: {
        from: whole('First one-based PDF page read, inclusive.', 1),
        maxChars: whole('Characters after which the answer ends with a page.', 1),
        cursor: text('Continuation that the answer before gave.'),
      },
      run: readText,
    }),
    command('page.get', {
      title: 'Read a page',
      description: 'Positioned text, links and annotations of a page, or what it paints.',
      group: 'text',
      optional: {
        page: pageNumber,
        pageNumber,
        include: {
          type: 'array',
          items: { enum: ['text', 'links', 'annotations', 'graphics', 'images'] },
          description: 'What to read; graphics only alone.',
        },
        region: { ...pointRegion, description: 'Only what meets this part of the page, in points.' },
        coordinateSpace: { const: 'pdfPoints', description: 'Places are always told in points.' },
        ...window('Zero-based collection offset applied to included page items.'),
      },
      run: (request) => readPage(request),
    }),
    command('region.get', {
      title: 'Read the text of a region',
      description: 'Text blocks that meet a part of a page.',
      group: 'text',
      required: { pageNumber, bbox: { ...normalizedRegion, description: 'Part of the page in fractions.' } },
      optional: { limit: whole('Most blocks to answer with.', 1, largestPage) },
      // The region is already in fractions and is compared with the blocks directly. The list
      // starts at the first block on each call, and the blocks keep their boxes in fractions.
      async run(request) {
        const number = requirePage(request.pageNumber, pdf.pageCount, 'pageNumber')
        const region = request.bbox as PdfBox
        assertInsidePage(region)
        const { blocks } = await pdf.getPage(number)
        const here = blocks.filter(({ bbox }) => meets(bbox, region))
        const location = { locator: { page: number, rects: [region] } }
        return { pageNumber: number, region, location, ...listPage(here, 0, request.limit as number | undefined) }
      },
    }),
    command('annotations.list', {
      title: 'List annotations',
      description: 'Comments, marks and links, of one page or of all.',
      group: 'annotations',
      optional: { pageNumber, ...window('Zero-based annotation offset used to continue paging.') },
      run: (request) => annotations(request),
    }),
    command('text.find', {
      title: 'Find text',
      description: 'Matches across pages, with their places.',
      group: 'text',
      required: { query: { ...text('Text to find.'), minLength: 1 } },
      optional: {
        from: whole('One-based resume page; when present it takes precedence over pageFrom.', 1),
        pageFrom: whole('First page searched.', 1),
        pageTo: whole('Last page searched.', 1),
        maxHits: whole('Most matches to answer with.', 1, largestPage),
        limit: whole('The same by its usual name.', 1, largestPage),
        maxPagesScanned: whole('Most pages searched in one call.', 1, mostScannedPages),
        matchCase: { type: 'boolean', description: 'Tells capital letters apart.' },
        wholeWord: { type: 'boolean', description: 'Only whole words.' },
        useRegExp: { type: 'boolean', description: 'The query is a regular expression.' },
        preview: { type: 'boolean', description: 'Adds the text around each match.' },
        cursor: text('Continuation that the answer before gave.'),
      },
      run: (request) => find(request as FindCommand),
    }),
    command('selection.get', {
      title: 'Read the selection',
      description: 'What the user has selected in the viewer.',
      group: 'navigation',
      run: () => ({ selection: getSelection?.() ?? null }),
    }),
    command('view.reveal', {
      title: 'Show a place',
      description: 'Scrolls the viewer to a page, and marks a place on it.',
      group: 'navigation',
      required: { pageNumber },
      optional: {
        bbox: { ...normalizedRegion, description: 'Place on the page in fractions.' },
        text: text('Text to be marked there.'),
        start: whole('Where a match begins in its block, as text.find tells; with end and blockLength.', 0),
        end: whole('Where it ends.', 1),
        blockLength: whole('Length of the block.', 1),
        highlight: { type: 'boolean', description: 'Whether the place is marked; it is unless this is false.' },
      },
      // Giving undefined means that the command can be used. The run function below relies on this
      // when it calls reveal without a check.
      unavailable: () =>
        reveal ? undefined : 'PDF view.reveal is unavailable because the Host did not provide viewer navigation.',
      async run(request) {
        const number = requirePage(request.pageNumber, pdf.pageCount, 'pageNumber')
        if (request.bbox) assertInsidePage(request.bbox as PdfBox)
        const span = matchSpan(request)
        // Text given by the caller wins over a span, and without a span there is nothing to look
        // up, so the request goes on unchanged.
        if (!span || request.text !== undefined) return reveal!(request)
        // The viewer finds passages by their words.
        const { blocks } = await pdf.getPage(number)
        // The request carries no block id, so the block is recognised by its length and an equal
        // box. The bbox must therefore be the one that text.find gave.
        const block = blocks.find(
          ({ text: words, bbox }) => words.length === span.blockLength && isEqual(bbox, request.bbox),
        )
        // In a block reading "ax bx cx", start 3 and end 5 give "bx". If no block fits, the
        // request goes to the viewer without any text.
        const words = block?.text.slice(span.start, span.end)
        return reveal!({ ...request, ...(words && { text: words }) })
      },
    }),
  ]
}
