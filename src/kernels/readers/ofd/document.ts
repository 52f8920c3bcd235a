/*
 * Opens the documents of a package and turns their pages into records with SVG, text, hotspots and
 * actions. The constructor reads what pages share: resources, templates, lists of annotations and
 * seals. render then draws the wanted pages and gives the others with their size only. Each drawn
 * page gets a fresh Painter, which collects definitions, text runs and hotspots while layers,
 * annotations and seals pass through it. Diagnostics, read lines and sizes stay between calls, and
 * once each page has been read the text is also given as Markdown.
 */
import { KernelFailure } from '../../frame'
import { actionsOf, type OfdAction } from './actions'
import { type ColourRequest, Colours, type Rgb } from './colours'
import { type Box, boxOf, identity, moved, short } from './geometry'
import { attribute, booleanOf, child, children, childText, type OfdElement } from './markup'
import { beyondLimit, type OfdLimits, type OfdPackage, resolvePath } from './package'
import { type Hotspot, Painter, type Scope } from './painter'
import { documentProperties, type OutlineItem } from './properties'
import { type Heading, markdownOf, type ReadLine, readLines, type TextRun } from './reading'
import { Resources } from './resources'
import { readSignatures, type Seal, type SealPicture } from './seals'
import { commonData, documentBodies, documentPath, type PageEntry, pagesOf, partsOf } from './structure'

export interface RenderOptions {
  /**
   * Leaves out the other documents; the remaining one keeps its index in the package.
   */
  readonly documentIndex?: number
  readonly version?: string | number
  /** Device pixels of a millimetre. */
  readonly paintScale?: number
  readonly useImageSubstitutions?: boolean
  readonly intent?: 'view' | 'print'
}

export interface PageRequest {
  /** All pages by default. The others come with their sizes only. */
  readonly pageIndexes?: readonly number[]
  /** False leaves out the drawings. */
  readonly draw?: boolean
}

export interface Diagnostic {
  readonly code: string
  readonly message: string
}

export interface PageRecord {
  readonly id: string
  readonly name: string
  /** In CSS pixels. */
  readonly width: number
  readonly height: number
  /**
   * Missing for the first document, whose index is 0.
   */
  readonly documentIndex?: number
  /** In millimetres. */
  readonly origin?: { readonly x: number; readonly y: number }
  /**
   * Set on pages that weren't asked for; they carry no text and no drawing.
   */
  readonly pending?: true
  readonly svg?: string
  readonly text?: string
  /** Pieces of the text where they stand, and in which of its lines. */
  readonly runs?: readonly (TextRun & { readonly line: number; readonly isApart?: true })[]
  readonly hotspots?: readonly Hotspot[]
  readonly actions?: readonly OfdAction[]
}

export interface RenderTools {
  readonly limits: OfdLimits
  readonly fonts: ReadonlyMap<string, Uint8Array>
  readonly convertColour?: (request: ColourRequest) => Rgb | undefined
}

/**
 * CSS counts 96 pixels to an inch of 25.4 millimetres, so a width of 210 becomes about 793.7
 * pixels.
 */
export const pixelsPerMillimetre = 96 / 25.4

/**
 * From back to front: the place in this list is the sort key of a layer.
 */
const layerTypes = ['Background', 'Body', 'Custom', 'Foreground']
/**
 * A4 in millimetres, for pages where neither the page nor its document gives a usable box.
 */
const paperSize: Box = { x: 0, y: 0, width: 210, height: 297 }

interface Page extends PageEntry {
  readonly document: OpenedDocument
}

/**
 * What is read once per document. The path is the base against which the locations in the root are
 * resolved.
 */
interface OpenedDocument {
  readonly index: number
  readonly path: string
  readonly root: OfdElement
  readonly resources: Resources
  readonly colours: Colours
  /**
   * By id. The order holds for pages that name none of their own when they use the template.
   */
  readonly templates: ReadonlyMap<string, { readonly path: string; readonly order: string }>
  /** Parts with annotations by the id of their page. */
  readonly annotations: ReadonlyMap<string, readonly string[]>
  readonly seals: readonly Seal[]
  readonly properties: ReturnType<typeof documentProperties>
}

/** The documents of a package, ready to be drawn page by page. What pages share is read once. */
export class OfdDocuments {
  private readonly documents: readonly OpenedDocument[]
  private readonly pages: readonly Page[]
  /**
   * By code, and kept for the life of the instance, so later calls repeat what earlier ones found.
   */
  private readonly diagnostics = new Map<string, Diagnostic>()
  /** Of the pages that were read so far. */
  private readonly lines = new Map<number, readonly ReadLine[]>()
  private markdown: string | undefined
  /**
   * The sizes of pages that weren't drawn, so that drawing a document page by page doesn't work
   * them out each time.
   */
  private readonly pending = new Map<number, PageRecord>()
  /**
   * Counts the objects of one call of render, over all its pages.
   */
  private objects = 0

  constructor(
    private readonly files: OfdPackage,
    private readonly options: RenderOptions,
    private readonly tools: RenderTools,
    private readonly depth = 0,
  ) {
    if (files.isIncomplete)
      this.report('incomplete-file', 'This file is incomplete: parts of the document are missing.')
    const bodies = documentBodies(files)
    const { documentIndex } = options
    // The index is passed on as it is in the package, as documentPath needs it even when other
    // documents are left out.
    this.documents = bodies.flatMap((body, index) =>
      documentIndex === undefined || documentIndex === index ? [this.openDocument(body, index)] : [],
    )
    this.pages = this.documents.flatMap((document) =>
      pagesOf(document.path, document.root).map((page) => ({ ...page, document })),
    )
    if (!this.pages.length) throw new KernelFailure('InvalidPackage', 'The document has no readable pages.')
    const { maxPages } = tools.limits
    if (this.pages.length > maxPages) throw beyondLimit('pages', maxPages, this.pages.length)
  }

  render({ pageIndexes, draw = true }: PageRequest) {
    // Without this, drawing a long document in many calls would in the end run into the limit.
    this.objects = 0
    const wanted = pageIndexes && new Set(pageIndexes)
    const drawn = this.pages.map((page, index) =>
      !wanted || wanted.has(index) ? this.drawPage(page, index, draw) : this.pendingPage(page, index),
    )
    return {
      format: 'ofd',
      documents: this.documents.map(({ properties }) => properties),
      pages: drawn,
      diagnostics: [...this.diagnostics.values()],
      ...(this.lines.size === this.pages.length && { markdown: (this.markdown ??= this.writeMarkdown()) }),
    }
  }

  /**
   * Needs the lines of each page, so render calls it only when as many pages have been read as
   * there are. That may take several calls; the result is kept after the first time.
   */
  private writeMarkdown(): string {
    return markdownOf(
      this.pages.map(({ id }, index) => ({ id, lines: this.lines.get(index)! })),
      this.documents.flatMap(({ properties }) => headingsOf(properties.outlineItems, 1)),
    )
  }

  private openDocument(body: OfdElement, index: number): OpenedDocument {
    const path = documentPath(this.files, index, this.options.version)
    const found = this.files.findElement(path)
    if (!found) this.report('missing-document', 'A document of this package is missing or damaged.')
    // A document that can't be found gets a root without nodes, so the steps below still have an
    // element to read and the other documents stay usable.
    const root = found ?? { ...body, nodes: [] }
    const parts = [...commonData(root, 'PublicRes'), ...commonData(root, 'DocumentRes')]
    const resources = new Resources(this.files, this.tools.fonts, partsOf(path, parts))
    const signatures = readSignatures(this.files, body)
    if (signatures.isChanged) {
      this.report('changed-after-signing', 'The document was changed after it was signed.')
    }
    if (signatures.isSigned) {
      this.report(
        'unchecked-certificates',
        'The electronic signatures and their certificates aren’t checked: a seal alone proves nothing.',
      )
    }
    // An empty entry becomes undefined, which is how Colours tells that there is no default space.
    const defaultSpace = childText(child(root, 'CommonData'), 'DefaultCS') || undefined
    return {
      index,
      path,
      root,
      resources,
      colours: new Colours(resources, defaultSpace, this.tools.convertColour),
      templates: new Map(
        commonData(root, 'TemplatePage').map((template) => [
          attribute(template, 'ID') ?? '',
          {
            path: resolvePath(path, attribute(template, 'BaseLoc') ?? ''),
            order: attribute(template, 'ZOrder') ?? 'Background',
          },
        ]),
      ),
      annotations: this.annotationParts(path, root),
      seals: signatures.seals,
      properties: documentProperties(this.files, body, path, root),
    }
  }

  /**
   * Follows the list of annotations that the root names and gathers the files for each page;
   * without a list the map stays empty.
   */
  private annotationParts(path: string, root: OfdElement): Map<string, readonly string[]> {
    const parts = new Map<string, readonly string[]>()
    const location = childText(root, 'Annotations')
    const listPath = location && resolvePath(path, location)
    for (const page of children(listPath ? this.files.findElement(listPath) : undefined, 'Page')) {
      const id = attribute(page, 'PageID') ?? ''
      // These locations start from the list, not from the document.
      const files = children(page, 'FileLoc').map((entry) => resolvePath(listPath, entry.nodes.join('').trim()))
      // A page may be listed more than once, and its files add up in the order of the list.
      parts.set(id, [...(parts.get(id) ?? []), ...files])
    }
    return parts
  }

  /**
   * The first message of a code stays, so ten damaged pages give one diagnostic.
   */
  private report(code: string, message: string): void {
    if (!this.diagnostics.has(code)) this.diagnostics.set(code, { code, message })
  }

  /**
   * Page numbers start anew in each document, and its title or number is added only when there are
   * several: the third page of a document titled Annex becomes "Annex – 3".
   */
  private nameOf({ document }: Page, index: number): string {
    const first = this.pages.findIndex((page) => page.document === document)
    const number = String(index - first + 1)
    const { title } = document.properties.info
    return this.documents.length > 1 ? `${title || document.index + 1} – ${number}` : number
  }

  /**
   * Shared by drawn and pending pages, so that a page keeps its name and size when its drawing
   * arrives. The origin is given only when the box doesn't start at 0, 0.
   */
  private recordOf(page: Page, index: number, box: Box): PageRecord {
    return {
      id: page.id,
      ...(page.document.index && { documentIndex: page.document.index }),
      name: this.nameOf(page, index),
      width: box.width * pixelsPerMillimetre,
      height: box.height * pixelsPerMillimetre,
      ...((box.x || box.y) && { origin: { x: box.x, y: box.y } }),
    }
  }

  /**
   * The page's own area wins, then that of the document, then the fixed paper size. A page that
   * couldn't be read thus still has a size.
   */
  private boxOf({ document }: Page, root: OfdElement | undefined): Box {
    return pageBox(child(root, 'Area')) ?? pageBox(child(child(document.root, 'CommonData'), 'PageArea')) ?? paperSize
  }

  private pendingPage(page: Page, index: number): PageRecord {
    const known = this.pending.get(index)
    if (known) return known
    // Only the area is needed here, so findHead is asked instead of reading the element as
    // drawPage does.
    const box = this.boxOf(page, this.files.findHead(page.path))
    const record = { ...this.recordOf(page, index, box), pending: true } as const
    this.pending.set(index, record)
    return record
  }

  private drawPage(page: Page, index: number, isDrawn: boolean): PageRecord {
    const root = this.files.readElement(page.path)
    if (!root) this.report('missing-page', 'A page of this document is missing or damaged.')
    const box = this.boxOf(page, root)
    // The prefix keeps the ids of several drawings apart when they stand in one HTML page.
    // drawSealDocument relies on its form.
    const painter = this.painter(`p${index}-`, isDrawn)
    // Must come before the runs, definitions and hotspots are taken, because drawing is what fills
    // them. It also runs when no SVG is wanted, as the text comes from it.
    const content = this.pageContent(page, root, painter)
    const { maxSvgBytes } = this.tools.limits
    const lines = readLines(painter.runs)
    this.lines.set(index, lines)
    // Keyed by the run objects themselves: readLines has to hand back the very objects of the
    // painter, or the runs below lose their lines.
    const places = new Map(
      lines.flatMap(({ runs }, line) => runs.map(({ run, isApart }) => [run, { line, ...(isApart && { isApart }) }])),
    )
    const record = {
      ...this.recordOf(page, index, box),
      ...(isDrawn && { svg: svgOf(box, painter.definitions + content) }),
      text: lines.map(({ text }) => text).join('\n'),
      runs: painter.runs.map((run) => ({ ...run, ...rounded(run), ...places.get(run)! })),
      hotspots: painter.hotspots,
      actions: actionsOf(root),
    }
    if ((record.svg?.length ?? 0) > maxSvgBytes) throw beyondLimit('bytes of drawing on a page', maxSvgBytes)
    return record
  }

  private painter(prefix: string, isDrawn: boolean): Painter {
    const { maxObjects } = this.tools.limits
    return new Painter({
      prefix,
      isDrawn,
      pixel: 1 / (this.options.paintScale || pixelsPerMillimetre),
      useSubstitutions: this.options.useImageSubstitutions === true,
      // Counts in a field of this instance, not in the painter, so the limit covers all pages of a
      // call together.
      countObject: () => {
        if (++this.objects > maxObjects) throw beyondLimit('objects', maxObjects)
      },
      report: (code, message) => this.report(code, message),
    })
  }

  private pageContent(page: Page, root: OfdElement | undefined, painter: Painter): string {
    const { document } = page
    const templates = children(root, 'Template').flatMap((use) => {
      const template = document.templates.get(attribute(use, 'TemplateID') ?? '')
      const order = attribute(use, 'ZOrder') ?? template?.order
      // The order given where the template is used wins over that of the template. Anything but
      // Foreground goes behind the page, and an unknown template is left out.
      return template ? [{ path: template.path, isInFront: order === 'Foreground' }] : []
    })
    const drawTemplates = (isInFront: boolean) =>
      templates
        .filter((template) => template.isInFront === isInFront)
        .map(({ path }) => this.layers(path, this.files.findElement(path), document, painter))
    // From back to front, as later SVG covers earlier: templates behind, the page, templates in
    // front, annotations, seals. The same order fills the runs of the painter.
    return [
      ...drawTemplates(false),
      this.layers(page.path, root, document, painter),
      ...drawTemplates(true),
      ...this.annotations(page, root, painter),
      ...(painter.isDrawn ? document.seals : [])
        .filter(({ pageId }) => pageId === page.id)
        .map((seal) => this.seal(seal, painter)),
    ].join('')
  }

  /**
   * Resources of the page or template are added to those of the document, and the colours follow
   * them, since ids of colour spaces are looked up there.
   */
  private scope(path: string, root: OfdElement | undefined, { resources, colours }: OpenedDocument): Scope {
    const own = resources.extended(partsOf(path, children(root, 'PageRes')))
    return { resources: own, colours: colours.with(own), parameters: [], isRead: true, depth: 0 }
  }

  private layers(path: string, root: OfdElement | undefined, document: OpenedDocument, painter: Painter): string {
    const scope = this.scope(path, root, document)
    // A layer without a type counts as Body, while an unknown type gives -1 and so goes to the
    // back with Background. Layers of one type keep their order, as sorting is stable.
    const typeOf = (layer: OfdElement) => Math.max(0, layerTypes.indexOf(attribute(layer, 'Type') ?? 'Body'))
    return children(child(root, 'Content'), 'Layer')
      .toSorted((a, b) => typeOf(a) - typeOf(b))
      .map((layer) => {
        const parameters = scope.resources.drawParamChain(attribute(layer, 'DrawParam'))
        return painter.draw(layer, identity, { ...scope, parameters })
      })
      .join('')
  }

  private annotations(page: Page, root: OfdElement | undefined, painter: Painter): string[] {
    const scope = this.scope(page.path, root, page.document)
    // The attribute that decides whether an annotation is shown; where it is missing, the
    // annotation is.
    const shown = this.options.intent === 'print' ? 'Print' : 'Visible'
    return (page.document.annotations.get(page.id) ?? []).flatMap((path) =>
      children(this.files.findElement(path), 'Annot').map((annotation) => {
        if (!booleanOf(attribute(annotation, shown), true)) return ''
        const appearance = child(annotation, 'Appearance')
        const box = boxOf(attribute(appearance, 'Boundary')) ?? { x: 0, y: 0, width: 0, height: 0 }
        const actions = actionsOf(annotation)
        // The area to click starts at 0, 0 and is moved into place by its transform. An annotation
        // without a width gets none.
        if (actions.length && box.width) {
          const region = `M0 0H${short(box.width)}V${short(box.height)}H0Z`
          painter.hotspots.push({ region, transform: moved(box.x, box.y), actions })
        }
        const isRead = attribute(annotation, 'Type') !== 'Watermark'
        return appearance ? painter.drawInside(appearance, box, identity, { ...scope, isRead }) : ''
      }),
    )
  }

  /**
   * Places a seal in its box. The clip counts from the corner of the seal, because it applies
   * inside the moved group. A seal without a drawing leaves nothing behind.
   */
  private seal({ box, clip, picture }: Seal, painter: Painter): string {
    const size = `width="${short(box.width)}" height="${short(box.height)}"`
    const drawing = this.sealDrawing(picture, size)
    const id =
      clip &&
      painter.define((name) => {
        const part = `x="${short(clip.x)}" y="${short(clip.y)}" width="${short(clip.width)}" height="${short(clip.height)}"`
        return `<clipPath id="${name}"><rect ${part}/></clipPath>`
      })
    const cut = id ? ` clip-path="url(#${id})"` : ''
    return drawing && `<g transform="translate(${short(box.x)} ${short(box.y)})"${cut}>${drawing}</g>`
  }

  /**
   * By the identity of the bytes, so a stamp whose pages share one array is drawn once.
   */
  private readonly sealDocuments = new Map<Uint8Array, string>()

  /** A stamp may be a small document itself, but not one with stamps of its own. */
  private sealDrawing(picture: SealPicture, size: string): string {
    if ('url' in picture) return `<image ${size} preserveAspectRatio="none" href="${picture.url}"/>`
    if (this.depth) return ''
    let svg = this.sealDocuments.get(picture.document)
    if (svg === undefined) {
      svg = this.drawSealDocument(picture.document)
      this.sealDocuments.set(picture.document, svg)
    }
    // Swaps everything before the viewBox, the size in pixels included, for the size of the seal
    // in millimetres. This relies on svgOf writing the viewBox after the size.
    return svg.replace(/^<svg [^>]*?viewBox=/, `<svg ${size} preserveAspectRatio="none" viewBox=`)
  }

  private drawSealDocument(bytes: Uint8Array): string {
    try {
      // The class is taken from the package at hand, as this module imports only its type.
      const Package = this.files.constructor as typeof OfdPackage
      const inner = new OfdDocuments(Package.open(bytes, this.tools.limits), {}, this.tools, this.depth + 1)
      const svg = inner.render({ pageIndexes: [0] }).pages[0]?.svg ?? ''
      // The ids of the inner page start with p0-, just like those of the first outer page, and
      // would clash. The stamp isn't in the map yet, so its size is a new number for each: p0-a
      // becomes s0-p0-a in the first and s1-p0-a in the second.
      const prefix = `s${this.sealDocuments.size}-`
      return svg.replaceAll(/(\bid="|href="#|url\(#)(?=p0-)/g, `$1${prefix}`)
    } catch {
      // A damaged stamp doesn't stop the page. The empty result is kept as well, so it isn't tried
      // again.
      this.report('damaged-seal', 'The picture of a seal can’t be read.')
      return ''
    }
  }
}

/**
 * To hundredths, which keeps the records short: 12.3456 becomes 12.35.
 */
const rounded = ({ x, y, size, end }: TextRun) =>
  Object.fromEntries(Object.entries({ x, y, size, end }).map(([name, value]) => [name, Math.round(value * 100) / 100]))

/**
 * Takes the first box in this order that has both a width and a height; an empty one is passed
 * over.
 */
function pageBox(area: OfdElement | undefined): Box | undefined {
  for (const name of ['PhysicalBox', 'ApplicationBox', 'CropBox', 'ContentBox']) {
    const box = boxOf(childText(area, name))
    if (box?.width && box.height) return box
  }
  return undefined
}

/**
 * The outer size is in CSS pixels and the viewBox in millimetres, so all content can be written in
 * millimetres.
 */
function svgOf({ x, y, width, height }: Box, content: string): string {
  const size = `width="${short(width * pixelsPerMillimetre)}" height="${short(height * pixelsPerMillimetre)}"`
  const view = [x, y, width, height].map(short).join(' ')
  return `<svg xmlns="http://www.w3.org/2000/svg" ${size} viewBox="${view}" xml:space="preserve">${content}</svg>`
}

/**
 * Flattens the outline with each title before those beneath it, one level deeper each time. A
 * title that leads to no page stays, without a pageId.
 */
function headingsOf(items: readonly OutlineItem[], level: number): Heading[] {
  return items.flatMap(({ title, actions, children: inner }) => {
    const goal = actions.find(({ type }) => type === 'Goto')?.parameters
    // The children may hold bare text too, so the first one that is an element is taken.
    const destination = goal?.children.find((node) => typeof node !== 'string')
    const pageId = typeof destination === 'object' ? destination.attributes.PageID : undefined
    return [{ title, level, ...(pageId && { pageId }) }, ...headingsOf(inner, level + 1)]
  })
}
