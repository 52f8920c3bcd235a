import { isEqual } from '@/schema'
import { namedLinks, OpenXmlPackage, PackageEditor } from '@/ooxml'
import { KernelFailure, type Steps } from '@/kernels/frame'
import type { PptxDocument, PptxElement, PptxSlide } from '@/presentation/model'
import { LAYOUT_TYPES } from '../actions/built-in-layouts'
import { DeckReader } from '../read/deck'
import { builtInTableStyle } from '../read/table-style'
import { EditablePart, fragment } from '../xml/editable'
import { nameComments, writeAuthors, writeComments } from './comments'
import { writeDocumentProperties } from './document-properties'
import { Media, mediaBytes, nextPath } from './media'
import { writeNotes } from './notes'
import type { SaveContext, SaveDiagnostic } from './part-writer'
import { type SavedSlide, slideNumbers, writePresentation, writeSlideShow, writeView } from './presentation'
import { writeSlide } from './slide'
import { hasOtherTemplates, writeTemplates, writeThemes } from './templates'

export interface SaveSource {
  readonly file: OpenXmlPackage
  readonly reader: DeckReader
  /** The deck that the file holds. */
  readonly deck: PptxDocument
}

export interface SaveOptions {
  readonly modified?: string
  readonly assets: ReadonlyMap<string, Uint8Array>
  /** The package was made for this deck: what the deck doesn't have can go. */
  readonly isGenerated?: boolean
}

export interface SavedDeck {
  readonly bytes: Uint8Array
  readonly diagnostics: readonly SaveDiagnostic[]
}

/** Writes a deck into its package: what is the same already is copied as it was packed. */
export function* saveDeck(source: SaveSource, deck: PptxDocument, options: SaveOptions): Steps<SavedDeck> {
  const { assets } = options
  const modified = options.modified === undefined ? undefined : new Date(options.modified)
  const diagnostics: SaveDiagnostic[] = []
  let { file, reader } = source
  let editor = new PackageEditor(file, modified)
  const lostLinks = new Map<string, Set<string>>()
  const contextOf = (): SaveContext => ({
    editor,
    deck: reader.source,
    media: new Media(editor, assets),
    diagnostics,
    slidePaths: new Map(),
    tableStyles: new Set(),
    lostLinks,
  })
  /** What comes next is compared with what it inherits from now on. */
  const readAnew = () => {
    file = new OpenXmlPackage(editor.finish())
    reader = new DeckReader(file)
    editor = new PackageEditor(file, modified)
  }
  const hasTemplates = hasOtherTemplates(source.deck, deck)
  if (hasTemplates) {
    if (writeThemes(contextOf(), reader, source.deck, deck)) readAnew()
    yield* writeTemplates(contextOf(), reader, source.deck, deck, options.isGenerated)
    readAnew()
  }
  const save = contextOf()
  const presentation = reader.presentation.path
  writeMediaReplacements(save, deck, assets)
  const saved = yield* writeSlides(save, reader, source.deck, deck, hasTemplates)
  writeAuthors(save, presentation, deck)
  writePresentation(save, presentation, deck, saved)
  if (!isEqual(source.deck.slideShow, deck.slideShow)) writeSlideShow(save, presentation, deck)
  if (!isEqual(source.deck.view, deck.view)) writeView(save, presentation, deck.view)
  writeTableStyles(save, presentation)
  writeDocumentProperties(save, source.deck, deck, options.modified)
  removeSignatures(save)
  unlinkDeletedSlides(editor, source.deck, deck)
  // Unpacked one by one, so that nobody waits for those of a hundred slides at once.
  for (const list of editor.paths(/\.rels$/i)) {
    editor.text(list)
    yield
  }
  editor.removeUnused(lostLinks)
  yield* editor.packing()
  const bytes = editor.finish()
  yield
  checkSlides(bytes, deck)
  if (editor.mendedParts.length > 0) diagnostics.push(replacedParts(editor.mendedParts))
  return { bytes, diagnostics }
}

/** Says which damaged parts had to be written, and are now what could be read of them. */
export const replacedParts = (parts: readonly string[]): SaveDiagnostic => ({
  code: 'damagedPartsReplaced',
  message: `Damaged parts of the file were replaced by what can be read of them: ${parts.join(', ')}.`,
})

/**
 * Slides whose markup says the right thing already under other templates than the file's, and these templates. Without
 * it, every save after a change of the theme would compare all slides again.
 */
const settled = new WeakMap<PptxSlide, readonly unknown[]>()

const templatesOf = (source: PptxDocument, { theme, masters, layouts }: PptxDocument) => [
  source,
  theme,
  masters,
  layouts,
]

function* writeSlides(
  save: SaveContext,
  reader: DeckReader,
  base: PptxDocument,
  deck: PptxDocument,
  hasTemplates: boolean,
): Steps<ReadonlyMap<string, SavedSlide>> {
  const { editor } = save
  const numbers = slideNumbers(deck)
  const byPath = new Map(base.slides.map((slide) => [slide.path, slide]))
  const saved = new Map<string, SavedSlide>()
  const usual = reader.firstMaster
  const layouts = usual ? editor.relationshipsOf(usual, 'slideLayout').map(([, path]) => path) : []
  const layoutOf = (slide: PptxSlide) => {
    const { layoutId, layoutPath = layoutId } = slide
    if (layoutPath !== undefined && editor.has(layoutPath)) return layoutPath
    return slide.path === undefined ? (builtInLayout(slide, reader, layouts) ?? layouts[0]) : undefined
  }
  const templates = templatesOf(base, deck)
  namePaths(save, deck)
  for (const slide of deck.slides) {
    const old = slide.path === undefined ? undefined : byPath.get(slide.path)
    const known = slide.path !== undefined && editor.has(slide.path) ? slide : withoutPath(slide)
    // One that is missing keeps its entry, and gets no part.
    const path = save.slidePaths.get(slide.id) ?? ''
    saved.set(slide.id, { path, number: numbers.get(slide.id)! })
    if (slide.loadError || (known.path !== undefined && !hasTemplates && (old === slide || isEqual(old, slide))))
      continue
    if (hasTemplates && settled.get(slide)?.every((one, index) => one === templates[index])) continue
    const kept = new Set<PptxElement>(hasTemplates || old?.layoutId !== slide.layoutId ? [] : old?.elements)
    const before = hasTemplates && known.path !== undefined ? stateOf(editor, path) : undefined
    yield* writeSlide(save, reader, { slide: known, path, layoutPath: layoutOf(known), kept })
    const hasOthers = !isEqual(old?.notes, slide.notes) || !isEqual(old?.comments, slide.comments)
    const isUnchanged = before && stateOf(editor, path).every((one, index) => one === before[index])
    if (isUnchanged && !hasOthers) settled.set(slide, templates)
    if (known.path === undefined || !isEqual(old?.notes, slide.notes)) yield* writeNotes(save, reader, slide, path)
    if (!isEqual(old?.comments, slide.comments)) writeComments(save, slide, path, deck, reader.presentation.path)
    nameComments(save, path)
    yield
  }
  return saved
}

/** Links to new slides can be written before these are. One that is missing keeps its entry, and gets no part. */
function namePaths({ editor, slidePaths }: SaveContext, { slides }: PptxDocument): void {
  let number = Number(/(\d+)\.xml$/.exec(nextPath(editor, 'ppt/slides/slide', 'xml'))![1])
  const pathOf = () => `ppt/slides/slide${number}.xml`
  for (const { id, path, partMissing } of slides) {
    if (path !== undefined && editor.has(path)) slidePaths.set(id, path)
    else if (!partMissing) {
      while (!editor.isFree(pathOf())) number++
      slidePaths.set(id, pathOf())
      number++
    }
  }
}

/** A slide's own markup and what it leads to, with its diagrams, charts and their numbers as they stand now. */
function stateOf(editor: PackageEditor, path: string): readonly unknown[] {
  const related = editor.relationshipsOf(path).map(([, part]) => part)
  const charts = ['chart', 'chartEx'].flatMap((kind) => editor.relationshipsOf(path, kind))
  const inCharts = charts.flatMap(([, chart]) => editor.relationshipsOf(chart).map(([, part]) => part))
  const links = JSON.stringify(editor.relationships(path))
  return [editor.text(path), links, ...[...related, ...inCharts].map((part) => editor.contentMark(part))]
}

function withoutPath(slide: PptxSlide): PptxSlide {
  const { path: _, ...rest } = slide
  return rest
}

/** Slides that were laid out without a layout part take the one that is like theirs. */
function builtInLayout(slide: PptxSlide, reader: DeckReader, paths: readonly string[]): string | undefined {
  const name = slide.elements.map(({ tags }) => tags?.slideLayout).find((one) => one !== undefined)
  const type = LAYOUT_TYPES[name ?? ''] ?? 'blank'
  return paths.find((path) => reader.layout(path)?.record.type === type)
}

function writeMediaReplacements(
  { editor }: SaveContext,
  { pictureMediaReplacements = [] }: PptxDocument,
  assets: ReadonlyMap<string, Uint8Array>,
): void {
  for (const { mediaPath, src } of pictureMediaReplacements) {
    const found = mediaBytes(src, assets)
    if (!found || !editor.has(mediaPath)) continue
    editor.write(mediaPath, found.bytes)
    if (found.type && editor.contentType(mediaPath) !== found.type) editor.setContentType(mediaPath, found.type)
  }
}

/** Adds the styles that programs know by name, because not all of them do. */
function writeTableStyles({ editor, deck, tableStyles }: SaveContext, presentation: string): void {
  const path = editor.relatedPart(presentation, 'tableStyles')
  const added = [...tableStyles].flatMap((id) => (deck.tableStyles.has(id) ? [] : (builtInTableStyle(id) ?? [])))
  if (path === undefined || added.length === 0) return
  const part = new EditablePart(editor.text(path)!)
  part.root.setChildren([...part.root.children, ...added.map((one) => fragment(one))])
  editor.write(path, part.write())
}

/** A signature says that nothing changed since it was made. */
function removeSignatures({ editor, diagnostics }: SaveContext): void {
  const signatures = editor.relationships(null).filter(({ type }) => type.includes('digital-signature'))
  for (const { id } of signatures) editor.unrelate(null, id)
  if (signatures.length > 0) {
    diagnostics.push({
      code: 'signatureRemoved',
      message: 'The digital signature was removed because the presentation has changed.',
    })
  }
}

/** Links to slides that are no longer in the deck lead nowhere, as other programs write it. */
function unlinkDeletedSlides(editor: PackageEditor, base: PptxDocument, deck: PptxDocument): void {
  const kept = new Set(deck.slides.map(({ path }) => path))
  for (const { path } of base.slides) {
    if (path === undefined || kept.has(path)) continue
    for (const { source, id } of editor.referencesTo(path)) {
      const text = (source !== null && editor.text(source)) || ''
      const links = new RegExp(`<[\\w:]*hlink\\w*\\b[^>]*?\\sr:id\\s*=\\s*(["'])${id}\\1[^>]*>`, 'gi')
      const next = text.replace(links, (link) =>
        link.replace(/(\sr:id\s*=\s*)(["'])[^"']*\2/i, '$1$2$2').replace('//hlinksldjump', '//noaction'),
      )
      if (next !== text) editor.write(source!, next)
      if (!namedLinks(next).has(id)) editor.unrelate(source, id)
    }
  }
}

/** A package whose slides can't be found must not leave. */
function checkSlides(bytes: Uint8Array, deck: PptxDocument): void {
  const file = new OpenXmlPackage(bytes)
  const main = file.mainPart
  const slides =
    main === undefined ? [] : file.loadRelationships(main).filter(({ kind, partPath }) => kind === 'slide' && partPath)
  const expected = deck.slides.filter(({ partMissing }) => !partMissing).length
  if (slides.length < expected) {
    throw new KernelFailure(
      'InvalidPackage',
      `The presentation was not saved: ${expected - slides.length} slides would be missing.`,
    )
  }
}
