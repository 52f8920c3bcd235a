/*
 * Rewrites chosen pages without what lay under their regions, paints black there and returns the
 * bytes of a new document. All changes go to a second `PdfSource` made from the same bytes, so a
 * step that throws leaves the caller's one as it was. Requests become boxes by page number, a
 * redactor rewrites the content of each page that has some, and its findings are gathered over
 * these pages. The clean-up of the rest of the document needs those findings, so it follows the
 * page loop.
 */
import { joinChunks } from '@/ooxml'
import { KernelFailure } from '@/kernels/frame'
import {
  type Box,
  deflate,
  dropSignatures,
  latin1Bytes,
  type NormalizedRect,
  PageGeometry,
  pageContent,
  pageEntry,
  PdfDict,
  PdfName,
  PdfStream,
  type PdfValue,
  writeWhole,
  noteChange,
  openStates,
  assertAllowed,
} from '@/kernels/pdf-core'
import { numbers } from '../drawing'
import { PdfSource } from '../source'
import { removeAnnotations } from './annotations'
import { ContentRedactor } from './content'
import { fieldTexts } from './field-texts'
import {
  dropSecondForm,
  dropSourceAttachments,
  emptyUnusedDrawings,
  hideInDescriptions,
  pruneResources,
  silenceStructure,
} from './leftovers'

/**
 * Pages count from 1. Several requests may name the same page: their regions are put together.
 */
export interface RedactionRequest {
  readonly pageNumber: number
  readonly rects: readonly NormalizedRect[]
}

/**
 * Counted over all requests together; exactly this many still pass.
 */
const mostRegions = 10_000

/** What a page keeps: no thumbnail, private data or description of its own. */
const pageKeys = [
  'Type',
  'Parent',
  'Resources',
  'MediaBox',
  'CropBox',
  'BleedBox',
  'TrimBox',
  'ArtBox',
  'Rotate',
  'Group',
  'Annots',
  'UserUnit',
  'Tabs',
  'Trans',
  'Dur',
  'StructParents',
  'BoxColorInfo',
]

/** A new file in which nothing is left of what lay under the regions, or a failure that changes nothing. */
export function redactPages(
  source: PdfSource,
  requests: readonly RedactionRequest[],
  now: number,
): Uint8Array<ArrayBuffer> {
  source.assertUnlocked()
  assertAllowed(source.file, 'redaction')
  const changed = new PdfSource(source.file.bytes, source.password, source.characterMaps)
  const { file, pages } = changed
  const regionsOf = readRegions(changed, requests)
  const replaced = new Set<number>()
  const drawnFonts = new Set<number>()
  const marked = new Map<number, ReadonlySet<number>>()
  const texts: string[] = []
  dropSecondForm(file)
  // Read for all pages before the next call removes annotations; the loop needs the result later.
  const left = new Map([...regionsOf].map(([page, regions]) => [page, fieldTexts(changed, page, regions)]))
  removeAnnotations(changed, regionsOf)
  for (const [pageNumber, regions] of regionsOf) {
    const page = pages[pageNumber - 1]!
    // Without a reference there is no object to replace, so the whole job stops here, even when
    // earlier pages are done.
    if (!page.ref)
      throw new KernelFailure('NotSupported', `Page ${pageNumber} can't be rewritten. Nothing was changed.`)
    const current = file.dict(page.ref)!
    const fields = left.get(pageNumber)!
    const shared = file.dict(pageEntry(page, 'Resources')) ?? new PdfDict()
    // A copy, because other pages may use the same resources. The content of the fields calls its
    // drawings by these names.
    const drawings = (file.dict(shared.raw('XObject')) ?? new PdfDict()).copy(fields.drawings)
    const resources = fields.content ? shared.copy({ XObject: drawings }) : shared
    const redactor = new ContentRedactor(file, pageNumber, regions)
    const { content, resources: own } = redactor.rewrite(
      withFields(pageContent(file, current), fields.content),
      resources,
    )
    const { findings } = redactor
    for (const number of findings.replaced) replaced.add(number)
    for (const number of findings.drawnFonts) drawnFonts.add(number)
    // Kept by the object number of the page, not its page number: `silenceStructure` compares it
    // with the `Pg` references of the structure.
    marked.set(page.ref.number, findings.marked)
    texts.push(...findings.texts)
    // `re` wants a corner and a size: the region 10, 20, 110, 50 becomes `10 20 100 30 re f`.
    const black = regions.map(
      ([left, bottom, right, top]) => `${numbers(left, bottom, right - left, top - bottom)} re f\n`,
    )
    // One `Q` for the `q` in front and one for each state the content leaves open, so two open
    // states give three. Otherwise a leftover matrix or clip would move or cut the black boxes.
    const end = '\nQ'.repeat(1 + openStates(content))
    const whole = joinChunks([latin1Bytes('q\n'), content, latin1Bytes(`${end}\nq\n0 g\n${black.join('')}Q\n`)])
    const dict = new PdfDict()
    for (const key of pageKeys) {
      // What the page only inherits is written into the page itself; a key without a value is left
      // out.
      const value: PdfValue = current.has(key) ? current.raw(key) : page.inherited.raw(key)
      if (value !== null) dict.entries.set(key, value)
    }
    // Comes after the loop, to replace the `Resources` copied there.
    dict.entries.set('Resources', own)
    dict.entries.set(
      'Contents',
      file.add(new PdfStream(PdfDict.of({ Filter: PdfName.of('FlateDecode') }), deflate(whole))),
    )
    file.set(page.ref, dict)
  }
  // The next two calls read page content again to see what is still drawn, so the new pages must
  // be set by now.
  pruneResources(changed, replaced, (page) => regionsOf.has(page))
  emptyUnusedDrawings(changed, drawnFonts)
  silenceStructure(file, marked)
  dropSourceAttachments(file)
  hideInDescriptions(file, texts)
  dropSignatures(file)
  noteChange(file, now)
  const bytes = writeWhole(file, now)
  verify(new PdfSource(bytes, source.password, source.characterMaps), regionsOf)
  return bytes
}

/** What stays of fields lies over the page as they did, wherever its own content ends. */
function withFields(content: Uint8Array, fields: string): Uint8Array {
  if (!fields) return content
  return joinChunks([latin1Bytes('q\n'), content, latin1Bytes(`${'\nQ'.repeat(1 + openStates(content))}\n${fields}`)])
}

/**
 * Checks all requests before a page is touched. Errors name the request by its index, from 0: a
 * bad region in the third gives `redactions[2].rects`.
 */
function readRegions({ file, pages }: PdfSource, requests: readonly RedactionRequest[]): Map<number, readonly Box[]> {
  const count = requests.reduce((sum, { rects }) => sum + rects.length, 0)
  if (!count) throw new KernelFailure('InvalidArgument', 'Select at least one redaction region.')
  if (count > mostRegions) {
    throw new KernelFailure('LimitExceeded', `${count} regions were selected; ${mostRegions} are possible at once.`)
  }
  const regions = new Map<number, Box[]>()
  for (const [index, { pageNumber, rects }] of requests.entries()) {
    const page = pages[pageNumber - 1]
    const fail = (member: string, message: string) =>
      new KernelFailure('InvalidArgument', message, { path: `redactions[${index}].${member}` })
    if (!page) throw fail('pageNumber', `The document has no page ${pageNumber}.`)
    const geometry = new PageGeometry(file, page)
    for (const rect of rects) {
      const box = geometry.denormalize(rect)
      if (!box) throw fail('rects', 'A region lies outside of the page.')
      // Only a region makes an entry, so a request without any leaves its page alone, though its
      // page number is checked.
      regions.set(pageNumber, [...(regions.get(pageNumber) ?? []), box])
    }
  }
  return regions
}

/** Reads the new pages again, and fails when anything still lies under a region. */
function verify({ file, pages }: PdfSource, regionsOf: ReadonlyMap<number, readonly Box[]>): void {
  for (const [pageNumber, regions] of regionsOf) {
    const page = pages[pageNumber - 1]!
    // The rewritten content is thrown away here; only whether the redactor still found something
    // to remove counts.
    const redactor = new ContentRedactor(file, pageNumber, regions, true)
    redactor.rewrite(pageContent(file, page.dict), file.dict(pageEntry(page, 'Resources')) ?? new PdfDict())
    if (!redactor.findings.removed) continue
    throw new KernelFailure(
      'RedactionFailed',
      `Page ${pageNumber} could not be redacted completely; nothing was changed.`,
    )
  }
}
