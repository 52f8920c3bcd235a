/*
 * Turns edited pages back into the bytes of a package by changing the file that they were read
 * from, and lists the entries that changed. `saving` drives it all: pages first, then comments,
 * then the parts around them, then packing. The order matters, because the page writers share the
 * maps in `numbers` and the comments look up their shapes there afterwards. Pages and elements are
 * compared by identity with those read, so a caller has to keep the objects of whatever it didn't
 * edit. What was copied has to be in `copies` before `saving` gets to that page.
 */
import { type VsdxPage, vsdxDeepEqual } from '@/diagram/model'
import {
  changedEntries,
  type EditableElement,
  EditablePart,
  PackageEditor,
  readZip,
  tag,
  writeCoreProperties,
} from '@/ooxml'
import { withDates } from '../read/dates'
import type { DrawingFile } from '../read/drawing'
import { elementInFile, type ReadPage, scaleOf } from '../read/page'
import { readReplies, REPLIES_ROW } from '../read/comments'
import { plainStyleOf } from '../read/plain-text'
import type { ThemedPages } from '../read/themed-pages'
import type { ShapeCells } from '../sheet/shape-cells'
import { commentsOf, writeComments } from './comments-writer'
import { opensOneOf, type PlainStyle } from './element-writer'
import { MediaWriter, type PictureBytes } from './media-writer'
import { PageEntryWriter } from './page-list-writer'
import { type CopySource, PageWriter } from './page-writer'
import { requestRecalculation } from './recalculation'
import { forgetDeleted } from './leftovers'
import { SheetEditor, shapesIn } from './sheet-editor'

export type { PictureBytes }

/** A changed entry of the package; `bytes` is its new length. */
export interface PackageMutation {
  readonly path: string
  readonly kind: 'add' | 'replace' | 'remove'
  /**
   * Zero for an entry that was removed.
   */
  readonly bytes: number
}

export interface SavedPackage {
  readonly bytes: Uint8Array
  readonly mutations: readonly PackageMutation[]
}

/**
 * The kind of relationship follows after a slash, as in `/page` or `/master`.
 */
const VISIO = 'http://schemas.microsoft.com/visio/2010/relationships'
const TYPES = 'application/vnd.ms-visio'
const NAMESPACE = 'http://schemas.microsoft.com/office/visio/2012/main'

/**
 * Shapes with `0;2` and `2` in their cell give the set of `0` and `2`, as strings. A new page
 * gives an empty set.
 */
const layersNamedBy = (page: ReadPage | undefined): ReadonlySet<string> =>
  new Set(Array.from(page?.cells.values() ?? [], (cells) => cells.text('LayerMember')?.split(';') ?? []).flat())

/** Writes pages back into the file that they came from. Everything that they don't say stays as it was. */
export class DrawingWriter {
  /** What copies were made from: "page/element" for both. */
  readonly copies = new Map<string, string>()
  /** The file's numbers of new shapes, by page. */
  readonly numbers = new Map<number, Map<string, number>>()
  /**
   * The pages as they were read. An id that is missing here marks a page as new.
   */
  private readonly byId: ReadonlyMap<number, ReadPage>
  /**
   * The parsed shapes of pages that copies came from, kept so that many copies from one page parse
   * it once.
   */
  private readonly shapeTexts = new Map<ReadPage, readonly EditableElement[]>()

  constructor(
    private readonly drawing: DrawingFile,
    private readonly bytes: Uint8Array,
    private readonly read: readonly ReadPage[],
    private readonly themed: ThemedPages,
  ) {
    this.byId = new Map(read.map((one) => [one.page.id, one]))
  }

  /**
   * Stops every now and then, for callers that have others to serve. The drawing may change meanwhile. `now` is when
   * people save it, so that its dates follow.
   */
  *saving(given: readonly VsdxPage[], pictures: PictureBytes, now?: Date): Generator<void, SavedPackage> {
    // A page that moved in the list counts as a change too, since places are compared.
    const isUntouched = given.length === this.read.length && given.every((page, i) => page === this.read[i]!.page)
    // A template goes on even when nothing was edited, because its content type still has to
    // change. Otherwise the caller gets a copy of the bytes, and `now` has no effect.
    if (isUntouched && this.drawing.kind === 'drawing') return { bytes: this.bytes.slice(), mutations: [] }
    const editor = new PackageEditor(this.drawing.file, undefined)
    const pages = now ? withDates(given, { 'NOW()': now, 'DOCLASTSAVE()': now }) : given
    if (now) {
      // The first 19 characters of the ISO form end with the seconds, so the milliseconds fall
      // away and `Z` has to be put back.
      const saved = new Map([['dcterms:modified', `${now.toISOString().slice(0, 19)}Z`]])
      writeCoreProperties(editor, saved, { creates: false })
    }
    yield* this.writePages(editor, pages, pictures)
    yield
    // Must follow the pages: a comment on a new shape finds the shape's number in the map that the
    // page's writer was given.
    this.writeComments(editor, pages)
    this.writeSurroundings(editor)
    yield* editor.packing()
    const bytes = editor.finish()
    // Compared on the finished bytes, so the list tells what really differs and not what the
    // editor was asked to do.
    return { bytes, mutations: this.mutationsOf(bytes) }
  }

  private *writePages(
    editor: PackageEditor,
    pages: readonly VsdxPage[],
    pictures: PictureBytes,
  ): Generator<void, void> {
    const { file, pagesPart } = this.drawing
    const list = pagesPart!
    const text = editor.text(list)!
    const part = new EditablePart(text)
    const { root } = part
    const media = new MediaWriter(editor, (src) => this.drawing.pictures.partOf(src), pictures)
    const renamed = this.renamed(pages)
    const pieces = root.all('Page')
    // The first entry of the drawing belongs to the first `Page` element and so on, so both have
    // to stand in the same order.
    const entries = new Map(this.drawing.pages.map((entry, index) => [entry.id, pieces[index]!]))
    const written: EditableElement[] = []
    for (const page of pages) {
      const read = this.byId.get(page.id)
      // A page that nobody edited still has to be written when one of its links leads to a page
      // with a new name.
      const isLinked = page.elements.some((element) => opensOneOf(element, renamed))
      if (read?.page === page && !isLinked) {
        written.push(entries.get(page.id)!)
        continue
      }
      const partPath = read?.entry.partPath ?? this.newPagePart(editor, list)
      // A new page has no scale of its own in the file, so it takes that of the page its shapes
      // came from, or 1.
      const source = read ?? this.pageCopiedFor(page)
      const entry = read
        ? new PageEntryWriter(entries.get(page.id)!)
        : PageEntryWriter.make(
            page,
            this.relationshipOf(editor, list, partPath),
            this.plainStyle,
            source && entries.get(source.page.id),
          )
      const scale = source ? scaleOf(source.entry.sheet) : 1
      entry.write(page, read?.page, scale)
      // The height counts because the file measures upwards from the bottom edge: a taller page
      // shifts every shape's place in it. A change of the name alone leaves the part of the page
      // untouched.
      const hasShapes = !read || isLinked || page.elements !== read.page.elements || page.height !== read.page.height
      if (hasShapes) yield* this.writeShapes(editor, media, pages, page, read, partPath, entry, entries, scale)
      written.push(entry.piece)
    }
    // Pages that are gone lose their part and the relationship from the list. Their `Page`
    // elements go with `setChildren` below, which also gives the list its new order.
    for (const { page, entry } of this.read) {
      if (pages.some(({ id }) => id === page.id)) continue
      if (!entry.partPath) continue
      const relation = file.loadRelationships(list).find((one) => one.partPath === entry.partPath)
      editor.remove(entry.partPath)
      if (relation) editor.unrelate(list, relation.id)
    }
    root.setChildren(written)
    if (root.isTouched) editor.write(list, part.write())
    this.forgetPages(editor, pages)
    forgetDeleted(editor, this.drawing.mainPart, this.read, pages)
    editor.removeUnused()
  }

  private *writeShapes(
    editor: PackageEditor,
    media: MediaWriter,
    pages: readonly VsdxPage[],
    page: VsdxPage,
    read: ReadPage | undefined,
    partPath: string,
    entry: PageEntryWriter,
    entries: ReadonlyMap<number, EditableElement>,
    scale: number,
  ): Generator<void, void> {
    // The page as read goes in repainted with the new theme, to be compared with. A new page has
    // neither that nor a text to start from.
    const writer = new PageWriter(page, read && this.inThemeOf(page, read), read ? editor.text(partPath) : undefined, {
      pages,
      renamed: this.renamed(pages),
      plainStyle: this.plainStyle,
      scale,
      numbers: this.numbersOf(page.id),
      picture: (image) => media.relate(partPath, image),
      relationOf: (source, id) => this.relationOf(editor, partPath, source, id),
      hiddenLayer: () => entry.hiddenLayer(layersNamedBy(read)),
      layersLike: (other, members) => entry.layersLike(entries.get(other.page.id), members, layersNamedBy(read)),
      masterOf: (id) => this.masterOf(id),
      paints: this.drawing.paints,
      sourceOf: (elementId) => this.sourceOf(page.id, elementId),
    })
    const text = yield* writer.writing()
    editor.write(partPath, text)
    // Works on the finished text, so it also finds masters that new or copied shapes name.
    this.relateMasters(editor, partPath, text)
  }

  /** Other programs look for the masters that shapes name among the relationships of their page. */
  private relateMasters(editor: PackageEditor, partPath: string, text: string): void {
    const known = new Set(editor.relationshipsOf(partPath, 'master').map(([, part]) => part))
    // The equals sign has to follow at once, so `MasterShape="6"` isn't taken for a master. The
    // set asks for each number once.
    for (const id of new Set(Array.from(text.matchAll(/\sMaster=["'](\d+)/g), ([, found]) => Number(found)))) {
      const { partPath: part } = this.drawing.masters.get(id) ?? {}
      if (part && editor.has(part) && !known.has(part)) editor.relate(partPath, `${VISIO}/master`, part)
    }
  }

  /**
   * Relationship ids hold for one part only, so a copied shape can't keep its own. This finds the
   * target through the source page and returns the id by which the new page reaches it, adding a
   * relationship if there is none. The result is undefined when the target is no longer in the
   * package.
   */
  private relationOf(editor: PackageEditor, partPath: string, source: ReadPage, id: string): string | undefined {
    const relation = this.drawing.file.loadRelationships(source.entry.partPath!).find((one) => one.id === id)
    const target = relation?.partPath
    if (!target || !editor.has(target)) return undefined
    const known = editor.relationshipsOf(partPath, relation.kind).find(([, part]) => part === target)
    return known?.[0] ?? editor.relate(partPath, relation.type, target)
  }

  /** What follows the page's theme by itself needn't be written. */
  private inThemeOf({ theme }: VsdxPage, read: ReadPage): ReadPage {
    // The repainted elements stand in as the state before. Colours that the new theme brings
    // anyway then show no difference when they are compared with the edited page.
    const { page } = read
    const elements = this.themed.repaint(page.id, page.elements, page.theme, theme)
    return elements === page.elements ? read : { ...read, page: { ...page, elements } }
  }

  private renamed(pages: readonly VsdxPage[]): ReadonlySet<number> {
    return new Set(
      pages.flatMap(({ id, name }) => {
        // A new page had no earlier name that a link could hold, so it doesn't count as renamed.
        const before = this.byId.get(id)
        return before && before.page.name !== name ? [id] : []
      }),
    )
  }

  private numbersOf(pageId: number): Map<string, number> {
    // Returns the stored map itself and not a copy: what a page's writer puts into it is there for
    // the comments later.
    let numbers = this.numbers.get(pageId)
    if (!numbers) this.numbers.set(pageId, (numbers = new Map()))
    return numbers
  }

  /** The style without any look, on which new shapes rest. */
  private get plainStyle(): PlainStyle | undefined {
    return plainStyleOf(this.drawing)
  }

  private masterOf(id: number): ShapeCells | undefined {
    return this.drawing.masters.get(id)?.shapes[0]
  }

  /** The page of the file that a new page's shapes were copied from: it has the same scale. */
  private pageCopiedFor({ id, elements }: VsdxPage): ReadPage | undefined {
    for (const element of elements) {
      const source = this.copies.get(`${id}/${element.id}`)
      // A source of `3/7` leads to page 3. When that page isn't in the file, the next element is
      // tried.
      const page = source === undefined ? undefined : this.byId.get(Number(source.split('/')[0]))
      if (page) return page
    }
    return undefined
  }

  private sourceOf(pageId: number, elementId: string): CopySource | undefined {
    // Just the first slash parts page and element. An element's id may hold more of them, so the
    // rest is joined again.
    const [sourcePage, ...rest] = this.copies.get(`${pageId}/${elementId}`)?.split('/') ?? []
    const page = sourcePage === undefined ? undefined : this.byId.get(Number(sourcePage))
    const element = page?.page.elements.find(({ id }) => id === rest.join('/'))
    if (!page || !element) return undefined
    let shapes = this.shapeTexts.get(page)
    if (!shapes) {
      // Loaded from the file as it was opened and not from the editor, where the source page may
      // have been rewritten already.
      const text = this.drawing.file.load(page.entry.partPath!)!
      this.shapeTexts.set(page, (shapes = shapesIn(new EditablePart(text).root.child('Shapes'))))
    }
    // The place among the page's sheets is the place among its shapes, so both lists must keep the
    // same order. A number that isn't found gives -1 and with it no source.
    const text = shapes[page.sheets.findIndex(({ id }) => id === element.sourceShapeId)]?.toString()
    return text === undefined ? undefined : { page, element, text }
  }

  private newPagePart(editor: PackageEditor, list: string): string {
    const folder = list.slice(0, list.lastIndexOf('/') + 1)
    const path = editor.freePath(`${folder}page%.xml`)
    // The empty content just holds the place: a page that wasn't read always gets its shapes
    // written, which replaces it.
    editor.add({ path, contentType: `${TYPES}.page+xml`, content: '<PageContents/>' })
    return path
  }

  private relationshipOf(editor: PackageEditor, list: string, part: string): string {
    return editor.relate(list, `${VISIO}/page`, part)
  }

  /** Nothing may open a page that is gone. */
  private forgetPages(editor: PackageEditor, pages: readonly VsdxPage[]): void {
    const gone = this.read.filter(({ page }) => !pages.some(({ id }) => id === page.id)).map(({ page }) => page.id)
    if (!gone.length) return
    const { mainPart } = this.drawing
    // The first page that isn't a background, or the first of all if there are only backgrounds.
    // At least one page has to be left.
    const first = pages.find(({ isBackground }) => !isBackground)?.id ?? pages[0]!.id
    const windows = editor.relatedPart(mainPart, 'windows')
    // With pages 3 and 7 gone and page 1 first, `TopPage="3"` becomes `TopPage="1"`. The quotes on
    // both sides keep `Page="37"` as it is.
    const names = new RegExp(`(\\s(?:TopPage|Page)\\s*=\\s*["'])(?:${gone.join('|')})(["'])`, 'g')
    for (const part of [mainPart, windows]) {
      const text = part && editor.text(part)
      if (!text) continue
      const next = text.replace(/<(?:[\w.-]+:)?(?:DocumentSettings|Window)\b[^>]*>/g, (element) =>
        element.replace(names, `$1${first}$2`),
      )
      if (next !== text) editor.write(part, next)
    }
  }

  private writeComments(editor: PackageEditor, pages: readonly VsdxPage[]): void {
    const numberOf = (pageId: number, elementId: string) => {
      const read = this.byId.get(pageId)
      const inFile = read && elementInFile(read, elementId)
      // A number given in this save comes first, then the one from the file. Zero stands for no
      // shape found.
      return this.numbersOf(pageId).get(elementId) ?? inFile?.sourceShapeId ?? 0
    }
    const now = commentsOf(pages, numberOf)
    const before = commentsOf(
      this.read.map(({ page }) => page),
      numberOf,
    )
    // Both lists went through the same `numberOf`, so equal lists mean that the part can stay
    // untouched.
    if (vsdxDeepEqual(now, before)) return
    const { mainPart } = this.drawing
    const part = editor.relatedPart(mainPart, 'comments')
    const { text, replies } = writeComments(part && editor.text(part), now)
    if (part) editor.write(part, text)
    else {
      const path = editor.freePath('visio/comments.xml')
      editor.add({ path, contentType: `${TYPES}.comments+xml`, content: text })
      editor.relate(mainPart, `${VISIO}/comments`, path)
    }
    const known = readReplies(this.drawing.file)
    const own = [...replies].filter(([id, parent]) => known.get(id) !== parent)
    // Pairs of a reply and its parent are written as `5:2 6:2`. Without any pair the value is
    // undefined.
    this.setDocumentRow(editor, REPLIES_ROW, own.map((pair) => pair.join(':')).join(' ') || undefined)
  }

  private setDocumentRow(editor: PackageEditor, row: string, value: string | undefined): void {
    const { mainPart, sheet } = this.drawing
    // With nothing to set and no such row in the file, the main part isn't rewritten.
    if (value === undefined && !sheet.sections.get('User')?.rows.has(row)) return
    // Reads the editor's text and not the file's, so that changes made to the main part earlier in
    // this save survive.
    const part = new EditablePart(editor.text(mainPart)!)
    new SheetEditor(part.root.ensure('DocumentSheet')).setUserRow(row, value)
    editor.write(mainPart, part.write())
  }

  /** What a changed drawing needs besides its pages. */
  private writeSurroundings(editor: PackageEditor): void {
    const { mainPart, kind, file } = this.drawing
    requestRecalculation(editor)
    // Signatures cover the content that was signed, so they no longer hold once the drawing has
    // changed.
    for (const path of editor.paths(/^_xmlsignatures\//i)) editor.remove(path)
    for (const { id, kind: relation } of file.loadRelationships(null)) {
      if (/^origin$/i.test(relation)) editor.unrelate(null, id)
    }
    // What is saved is a drawing, even if a template was opened. Whether it may hold macros is
    // carried over from the old content type.
    if (kind === 'template') {
      const isMacro = /macroEnabled/i.test(file.contentType(mainPart))
      editor.setContentType(mainPart, `${TYPES}.drawing.${isMacro ? 'macroEnabled.' : ''}main+xml`)
    }
    if (!editor.relatedPart(mainPart, 'windows')) {
      const path = editor.freePath('visio/windows.xml')
      const content = `<?xml version="1.0" encoding="utf-8"?>\n${tag('Windows', { xmlns: NAMESPACE })}`
      editor.add({ path, contentType: `${TYPES}.windows+xml`, content })
      editor.relate(mainPart, `${VISIO}/windows`, path)
    }
  }

  private mutationsOf(bytes: Uint8Array): PackageMutation[] {
    const before = this.drawing.file.entries
    const after = readZip(bytes)
    return changedEntries(before, after).map((path) => {
      const entry = after.get(path)
      // Missing afterwards means removed, there before and after means replaced, and the rest is
      // new.
      return { path, kind: !entry ? 'remove' : before.has(path) ? 'replace' : 'add', bytes: entry?.size ?? 0 }
    })
  }
}
