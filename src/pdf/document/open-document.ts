/*
 * Opens a PDF from an address, a Blob or bytes and wraps it in an object that reads its metadata,
 * outline, text and annotations and draws its pages. A file given as bytes that the renderer
 * rejects as invalid gets a second try with a new end. Reading goes through the original proxy,
 * while drawing may go through a second one, opened from the file as its scripts leave it. Several
 * results are kept as promises, so callers at the same time share one read. Closing the document
 * fails pending drawings first and then frees the renderer's tasks and the worker.
 */
import type { PageViewport, PDFDocumentProxy, PDFPageProxy, PDFWorker, RenderTask, TextLayer } from 'pdfjs-dist'
import { editorTaskAbortError, throwIfEditorTaskAborted, withEditorTaskAbort } from '@/core/artifacts'
import type { FontResolver } from '@/text/fonts'
import { boxOfEdges, type PdfBox } from './box'
import { isDamagedPdf } from './damage'
import { type PdfLetterWidths, readLetterWidths } from './letter-widths'
import { NamedFonts } from './named-fonts'
import {
  destinationOfEntry,
  type PdfDestinationPlace,
  type PdfOutlineEntry,
  placeOfDestination,
  readOutline,
} from './outline'
import { withNewEnd } from './lost-end'
import { withLateLines } from './late-lines'
import { joinLoneMarks } from './lone-marks'
import { loadPdfRenderer, pdfDataAddresses, preparePdfWorker, takePdfWorker } from './renderer'
import { groupPdfTextBlocks, type PdfTextBlock, withoutOverprint } from './text-blocks'
import { joinTurnedPieces } from './turned-pieces'

export type PdfSource = string | URL | Blob | ArrayBuffer | Uint8Array

export interface OpenPdfOptions {
  readonly signal?: AbortSignal
  readonly workerSrc?: string
  readonly password?: string
  /** Asked for fonts that the file only names. */
  readonly fontResolver?: FontResolver
  /** The total is missing where nobody knows it. */
  readonly onProgress?: (loaded: number, total?: number) => void
}

export interface PdfMetadata {
  readonly documentId: string
  readonly pageCount: number
  readonly fileSizeBytes?: number
  readonly title?: string
  readonly author?: string
  readonly subject?: string
  readonly keywords?: string
  readonly creator?: string
  readonly producer?: string
  readonly creationDate?: string
  readonly modificationDate?: string
  readonly language?: string
  readonly tagged?: boolean
  readonly encrypted: boolean
}

export interface PdfPageSnapshot {
  readonly pageNumber: number
  /** Points as displayed. */
  readonly width: number
  readonly height: number
  readonly rotation: number
  readonly blocks: readonly PdfTextBlock[]
  readonly textSource: 'embeddedText' | 'none'
}

export interface PdfAnnotationRecord {
  readonly id: string
  readonly pageNumber: number
  readonly subtype?: string
  readonly contents?: string
  readonly title?: string
  readonly url?: string
  /** What a link inside the document leads to. */
  readonly destination?: unknown
  readonly bbox?: PdfBox
}

const copyBit = 16
const accessibleTextBit = 512
/**
 * Either bit is enough, since the check asks whether a granted flag shares a bit with this mask.
 */
const printBits = 4 | 2048

/** The renderer's word for leaving out what a form layer shows. */
const annotationsWithoutForms = 2

/**
 * A field with either bit set gets no frame or ground. Buttons that the renderer has made a
 * picture of are drawn regardless.
 */
const HIDDEN_FLAGS = 2 | 32

interface FormDrawing {
  /** Something else shows what stands in its form fields. */
  readonly withoutForms?: boolean
  /** Of the fields' frames, in points, by the fields' ids. */
  readonly frameWidths?: ReadonlyMap<string, number>
}

/** What belongs to the page whatever is filled in: the frames and grounds of fields, and buttons, which nobody fills in. */
function drawFields(
  annotations: Awaited<ReturnType<PDFPageProxy['getAnnotations']>>,
  frameWidths: ReadonlyMap<string, number> | undefined,
  looks: ReadonlyMap<string, unknown>,
  context: CanvasRenderingContext2D,
  { transform }: PageViewport,
  ratio: number,
): void {
  // A missing colour stays null, which skips the fill or stroke below. The bytes 255, 0, 0 become
  // "rgb(255,0,0)".
  const paintOf = (color: Uint8ClampedArray | null) => color && `rgb(${color.join()})`
  for (const field of annotations) {
    const look = looks.get(field.id)
    const isButton = field.pushButton && look instanceof HTMLCanvasElement
    if (!isButton && (field.subtype !== 'Widget' || field.annotationFlags & HIDDEN_FLAGS)) continue
    const [left, bottom, right, top] = field.rect as [number, number, number, number]
    const [width, height] = [right - left, top - bottom]
    context.save()
    // Replaces whatever transform the renderer left. The steps then go from device pixels to page
    // units and on to the field's top left corner, and the flip makes y run downwards. Below, a
    // field therefore spans 0 to its width and 0 to its height, and button pictures stand upright.
    context.setTransform(ratio, 0, 0, ratio, 0, 0)
    context.transform(...(transform as [number, number, number, number, number, number]))
    context.translate(left, top)
    context.scale(1, -1)
    if (isButton) context.drawImage(look, 0, 0, width, height)
    else {
      // The renderer says nothing of fields that leave the usual width out.
      const line = frameWidths?.get(field.id) ?? field.borderStyle.width
      const [ground, frame] = [paintOf(field.backgroundColor), paintOf(field.borderColor)]
      context.beginPath()
      // An end angle of 7 is more than a full turn of about 6.28, so the ellipse closes. The shape
      // is drawn in by half the line, which keeps the stroke inside the field: with a width of 100
      // and a line of 2, the path runs from 1 to 99.
      if (field.radioButton) context.ellipse(width / 2, height / 2, (width - line) / 2, (height - line) / 2, 0, 0, 7)
      else context.rect(line / 2, line / 2, width - line, height - line)
      // Comb fields get a divider between characters: 10 characters in a width of 200 give 9
      // lines, 20 apart. Where the dividers alone would fill the width, as with 50 characters in
      // 40, there are none.
      const cells = field.comb && field.maxLen * Math.max(1, line) < width ? field.maxLen : 1
      for (let cell = 1; cell < cells; cell++) {
        const x = (width / cells) * cell
        context.moveTo(x, 0)
        context.lineTo(x, height)
      }
      if (ground) context.fillStyle = ground
      // The ground comes before the frame, because it would otherwise cover the inner half of the
      // stroke.
      if (ground) context.fill()
      if (frame) context.strokeStyle = frame
      context.lineWidth = line
      // A canvas ignores a line width of 0 and keeps its former one, so a frame without width must
      // not be stroked at all.
      if (frame && line) context.stroke()
    }
    context.restore()
  }
}

/** A private copy: the renderer takes over the bytes that it's given. */
export async function toPdfLoadSource(source: PdfSource): Promise<{ url: string } | { data: Uint8Array }> {
  if (typeof source === 'string' || source instanceof URL) return { url: String(source) }
  if (source instanceof Blob) return { data: new Uint8Array(await source.arrayBuffer()) }
  if (source instanceof ArrayBuffer) return { data: new Uint8Array(source.slice(0)) }
  if (ArrayBuffer.isView(source)) return { data: source.slice() }
  throw new TypeError('PDF source must be a URL, Blob, ArrayBuffer, or Uint8Array.')
}

/**
 * Shared by the first opening and that of the scripted copy, so both use the same password.
 * Without one the key is left out.
 */
const loadOptions = (password: string | undefined) => ({
  ...pdfDataAddresses,
  ...(password !== undefined && { password }),
  enableXfa: false,
  stopAtErrors: false,
})

/** The first pages of a document go before what another one will need. */
const PAUSE_BEFORE_NEXT_MS = 3000

/** Opens a PDF for showing and reading. Whoever opens it destroys it. */
export async function openPdfDocument(source: PdfSource, options: OpenPdfOptions = {}): Promise<PdfViewerDocument> {
  const { signal } = options
  throwIfEditorTaskAborted(signal)
  const input = await withEditorTaskAbort(toPdfLoadSource(source), signal)
  try {
    return await openInput(input, options)
  } catch (error) {
    // Only bytes can be mended here; an address, or a failure of another kind such as a wrong
    // password, goes straight to the caller.
    if ('url' in input || (error as Error).name !== 'InvalidPDFException') throw error
    // The renderer has taken over the first copy, so the mending starts from a fresh one.
    const { data } = (await withEditorTaskAbort(toPdfLoadSource(source), signal)) as { data: Uint8Array }
    const mended = withNewEnd(data)
    if (!mended) throw error
    // If the mended file doesn't open either, the caller gets the first error, which is about the
    // file as given, unless the opening was aborted meanwhile.
    const document = await openInput({ data: mended }, options).catch(() => {
      throwIfEditorTaskAborted(signal)
      throw error
    })
    document.isCutOff = true
    return document
  }
}

/**
 * Loads the renderer, takes a worker for this document alone and waits for the file. On success
 * the worker passes to the returned document, which ends it in `destroy`; on failure or abort,
 * both the task and the worker are ended here.
 */
async function openInput(
  input: Awaited<ReturnType<typeof toPdfLoadSource>>,
  { signal, workerSrc, password, fontResolver, onProgress }: OpenPdfOptions,
): Promise<PdfViewerDocument> {
  const library = await loadPdfRenderer(workerSrc)
  const worker = takePdfWorker(library)
  const task = library.getDocument({
    ...input,
    ...loadOptions(password),
    worker,
  })
  // Read before the first wait, since an array whose buffer has been transferred reports a length
  // of 0. For an address the size stays unknown until progress brings a total.
  let byteLength = 'data' in input ? input.data.length : undefined
  task.onProgress = ({ loaded, total }: { loaded: number; total: number }) => {
    // A total of 0 means that the size isn't known, so it neither replaces the length nor reaches
    // the listener.
    if (total > 0) byteLength = total
    onProgress?.(loaded, total > 0 ? total : undefined)
  }
  // The worker goes last, and even when ending the task fails, because the task still talks to it.
  const stop = () => void task.destroy().finally(() => worker.destroy())
  signal?.addEventListener('abort', stop, { once: true })
  try {
    const proxy = await withEditorTaskAbort(task.promise, signal)
    // Readies a worker for a later document. A failure is ignored here, as this document doesn't
    // depend on it.
    setTimeout(() => void preparePdfWorker().catch(() => {}), PAUSE_BEFORE_NEXT_MS)
    return new PdfViewerDocument(proxy, worker, library.TextLayer, byteLength, password, fontResolver)
  } catch (error) {
    stop()
    // An abort ends the task, which can surface as some other error of the renderer, so the signal
    // decides what is reported.
    throw signal?.aborted ? editorTaskAbortError(signal) : error
  } finally {
    // From here on the signal no longer touches the document; only `destroy` closes it.
    signal?.removeEventListener('abort', stop)
  }
}

const textOf = (value: unknown): string | undefined =>
  typeof value === 'string' && value.trim() ? value.trim() : undefined

/**
 * The page snapshot and the text layer both read through here, so the text that is found and the
 * text that is selected come from the same pieces. Overprinted pieces go first, before the steps
 * that join what is left.
 */
async function readText(page: PDFPageProxy) {
  const content = await page.getTextContent({ includeMarkedContent: false })
  const items = withoutOverprint(content.items.filter((item) => 'str' in item))
  return { ...content, items: withLateLines(joinLoneMarks(joinTurnedPieces(items))) }
}

export type PdfDrawing = Pick<RenderTask, 'promise' | 'cancel'>

/** An open PDF. */
export class PdfViewerDocument {
  readonly documentId: string
  /**
   * Holds promises rather than results, so that a second call during the first read joins it. A
   * failed read stays as well.
   */
  private readonly pages = new Map<number, Promise<PdfPageSnapshot>>()
  private readonly letterWidths = new Map<number, Promise<PdfLetterWidths>>()
  private metadata: Promise<PdfMetadata> | undefined
  private outline: Promise<readonly PdfOutlineEntry[]> | undefined
  private scripted: Promise<Uint8Array | undefined> | undefined
  /**
   * What pages are drawn from: the document's own proxy, or a second one where scripts changed the
   * file. It is settled by the first drawing.
   */
  private drawn: Promise<PDFDocumentProxy> | undefined
  /** Makes the file as its opening scripts leave it. Whoever shows the document gives it before the first page is drawn. */
  runScripts: (() => Promise<Uint8Array>) | undefined
  /** The file had lost its end, and what was there. */
  isCutOff = false
  private readonly namedFonts: NamedFonts
  /**
   * Aborted once, in `destroy`, and not renewed, so drawings asked for later fail too.
   */
  private readonly closing = new AbortController()

  constructor(
    readonly proxy: PDFDocumentProxy,
    private readonly worker: PDFWorker,
    readonly textLayer: typeof TextLayer,
    readonly byteLength?: number,
    /** With which it was opened. */
    readonly password?: string,
    fontResolver?: FontResolver,
  ) {
    this.namedFonts = new NamedFonts(fontResolver)
    // A file of 3 pages without a fingerprint gets "pdf-3".
    this.documentId = proxy.fingerprints[0] || `pdf-${proxy.numPages}`
  }

  get pageCount(): number {
    return this.proxy.numPages
  }

  getMetadata(): Promise<PdfMetadata> {
    return (this.metadata ??= this.readMetadata())
  }

  private async readMetadata(): Promise<PdfMetadata> {
    // A failed read counts as empty, so the page count and the size are reported even where the
    // file's own facts can't be read.
    const { info } = await this.proxy.getMetadata().catch(() => ({ info: {} }))
    const marks = await this.proxy.getMarkInfo().catch(() => null)
    const facts = info as Readonly<Record<string, unknown>>
    const texts = {
      title: textOf(facts.Title),
      author: textOf(facts.Author),
      subject: textOf(facts.Subject),
      keywords: textOf(facts.Keywords),
      creator: textOf(facts.Creator),
      producer: textOf(facts.Producer),
      creationDate: textOf(facts.CreationDate),
      modificationDate: textOf(facts.ModDate),
      language: textOf(facts.Language),
    }
    const tagged = (marks as { readonly Marked?: boolean } | null)?.Marked
    // Facts that are missing or blank are left out rather than set to undefined. `tagged` appears
    // only where the file has mark information, and may then be false.
    return {
      documentId: this.documentId,
      pageCount: this.pageCount,
      ...(this.byteLength !== undefined && { fileSizeBytes: this.byteLength }),
      ...(Object.fromEntries(Object.entries(texts).filter(([, text]) => text)) as Partial<typeof texts>),
      ...(tagged !== undefined && { tagged }),
      encrypted: !!facts.EncryptFilterName,
    }
  }

  getOutline(): Promise<readonly PdfOutlineEntry[]> {
    return (this.outline ??= readOutline(this.proxy))
  }

  placeOf(destination: unknown): Promise<PdfDestinationPlace | undefined> {
    return placeOfDestination(this.proxy, destination)
  }

  async placeOfEntry(id: string): Promise<PdfDestinationPlace | undefined> {
    return this.placeOf(await destinationOfEntry(this.proxy, id))
  }

  async getPermissions(): Promise<Readonly<Record<'copy' | 'extractText' | 'print', boolean>>> {
    const allowed = await this.proxy.getPermissions().catch(() => null)
    // Null means that the file sets no limits; a failed read is treated alike.
    if (!allowed) return { copy: true, extractText: true, print: true }
    const has = (bits: number) => [...allowed].some((bit) => (bit & bits) !== 0)
    // Text may be extracted if either bit is granted, so a file can allow that while refusing to
    // copy.
    return { copy: has(copyBit), extractText: has(copyBit | accessibleTextBit), print: has(printBits) }
  }

  /**
   * Refuses 0, fractions and numbers past the end. As the method is async, the caller gets a
   * rejected promise, not a thrown error.
   */
  async getPageProxy(pageNumber: number): Promise<PDFPageProxy> {
    if (!Number.isInteger(pageNumber) || pageNumber < 1 || pageNumber > this.pageCount) {
      throw new RangeError(`PDF pageNumber must be between 1 and ${this.pageCount}.`)
    }
    return this.proxy.getPage(pageNumber)
  }

  /** A page's size and text; read once. */
  getPage(pageNumber: number): Promise<PdfPageSnapshot> {
    let page = this.pages.get(pageNumber)
    if (!page) this.pages.set(pageNumber, (page = this.readPage(pageNumber)))
    return page
  }

  private async readPage(pageNumber: number): Promise<PdfPageSnapshot> {
    const page = await this.getPageProxy(pageNumber)
    const { width, height, rotation, transform } = page.getViewport({ scale: 1 })
    // A page whose text can't be read still has a size; it then has no blocks and "none" as its
    // text source.
    const content = await readText(page).catch(() => undefined)
    const items = content?.items ?? []
    const fontFamilies = (content?.styles ?? {}) as Record<string, { readonly fontFamily?: string }>
    const blocks = groupPdfTextBlocks(items, { pageNumber, width, height, transform, fontFamilies })
    return { pageNumber, width, height, rotation, blocks, textSource: blocks.length ? 'embeddedText' : 'none' }
  }

  /** Read once. */
  getLetterWidths(pageNumber: number): Promise<PdfLetterWidths> {
    let widths = this.letterWidths.get(pageNumber)
    if (!widths) this.letterWidths.set(pageNumber, (widths = this.getPageProxy(pageNumber).then(readLetterWidths)))
    return widths
  }

  async getAnnotations(pageNumber: number): Promise<readonly PdfAnnotationRecord[]> {
    const page = await this.getPageProxy(pageNumber)
    const viewport = page.getViewport({ scale: 1 })
    const annotations = await page.getAnnotations({ intent: 'display' })
    return annotations.map((annotation: Record<string, any>, index): PdfAnnotationRecord => {
      const { id, subtype, contentsObj, titleObj, url, dest, rect } = annotation
      const [contents, title] = [textOf(contentsObj?.str), textOf(titleObj?.str)]
      const [x1, y1, x2, y2] = Array.isArray(rect) ? (rect as number[]) : []
      // Turns two opposite corners into view coordinates. On an unrotated page the first corner is
      // the lower one, so `top` holds the larger y. Without a rectangle the zeros only fill in,
      // and the box is left out below.
      const [left, top] = viewport.convertToViewportPoint(x1 ?? 0, y1 ?? 0) as number[]
      const [right, bottom] = viewport.convertToViewportPoint(x2 ?? 0, y2 ?? 0) as number[]
      return {
        id: id ? String(id) : `p${pageNumber}-a${index + 1}`,
        pageNumber,
        ...(subtype && { subtype }),
        ...(contents && { contents }),
        ...(title && { title }),
        ...(url && { url }),
        ...(dest && { destination: dest as unknown }),
        ...(y2 !== undefined && {
          bbox: boxOfEdges({ left: left!, top: top!, right: right!, bottom: bottom! }, viewport.width, viewport.height),
        }),
      }
    })
  }

  /** The file as its opening scripts leave it; nothing where there are none, or where they fail. */
  scriptedBytes(): Promise<Uint8Array | undefined> {
    return (this.scripted ??= this.runOwnScripts())
  }

  private async runOwnScripts(): Promise<Uint8Array | undefined> {
    // Needs both a runner and scripts in the file; otherwise the original is drawn. A file whose
    // actions can't be read counts as having none.
    if (!this.runScripts || !(await this.proxy.getJSActions().catch(() => null))?.size) return undefined
    try {
      return await this.runScripts()
    } catch (error) {
      console.warn("The scripts of a form couldn't run; it is shown without them.", error)
      return undefined
    }
  }

  private async openScripted(): Promise<PDFDocumentProxy> {
    const bytes = await this.scriptedBytes()
    // Handing back the same proxy matters to `destroy`, which compares the two to avoid ending one
    // task twice.
    if (!bytes) return this.proxy
    const library = await loadPdfRenderer()
    // Opens a copy, because the renderer takes the bytes over while `scriptedBytes` keeps handing
    // out the same array.
    return library.getDocument({ ...loadOptions(this.password), data: bytes.slice() }).promise
  }

  /** The renderer never answers what it was asked before the document was closed. */
  private untilClosed<Value>(answer: Promise<Value>): Promise<Value> {
    return withEditorTaskAbort(answer, this.closing.signal)
  }

  /**
   * Draws a page as sharply as the screen shows it, with or without what stands in its form fields. Fails with an
   * "AbortError" once the document is closed.
   */
  async renderPage(
    canvas: HTMLCanvasElement,
    pageNumber: number,
    scale = 1,
    options: FormDrawing = {},
  ): Promise<PdfDrawing> {
    // Closing can come while the drawing is prepared or while it runs, so each of the two waits is
    // guarded.
    const { promise, cancel } = await this.untilClosed(this.beginPage(canvas, pageNumber, scale, options))
    return { promise: this.untilClosed(promise), cancel }
  }

  private async beginPage(
    canvas: HTMLCanvasElement,
    pageNumber: number,
    scale: number,
    { withoutForms = false, frameWidths }: FormDrawing,
  ): Promise<PdfDrawing> {
    // Checks the number against this document before any scripts run; the page itself then comes
    // from the proxy meant for drawing.
    await this.getPageProxy(pageNumber)
    const page = await (await (this.drawn ??= this.openScripted())).getPage(pageNumber)
    const annotations = withoutForms ? await page.getAnnotations() : []
    // The document may have closed during the waits above, and from here on the canvas is changed.
    throwIfEditorTaskAborted(this.closing.signal)
    const viewport = page.getViewport({ scale })
    const ratio = Math.max(1, globalThis.devicePixelRatio || 1)
    // The canvas holds device pixels while its style holds the displayed size: a page 200 wide at
    // scale 1 and a ratio of 2 gets 400 pixels shown at 200. Ratios below 1 count as 1. Setting
    // the size also clears what was drawn.
    canvas.width = Math.trunc(viewport.width * ratio)
    canvas.height = Math.trunc(viewport.height * ratio)
    canvas.style.width = `${viewport.width}px`
    canvas.style.height = `${viewport.height}px`
    const context = canvas.getContext('2d', { alpha: false })
    if (!context) throw new Error('Unable to create a 2D canvas context for the PDF page.')
    const parameters = {
      canvas,
      canvasContext: context,
      viewport,
      ...(ratio !== 1 && { transform: [ratio, 0, 0, ratio, 0, 0] }),
    }
    if (!withoutForms) return this.draw(page, parameters)
    // Check boxes would otherwise stand on the page twice, once ticked and once not.
    const looks = new Map<string, unknown>()
    const drawing = this.draw(page, {
      ...parameters,
      annotationMode: annotationsWithoutForms,
      annotationCanvasMap: looks as Map<string, HTMLCanvasElement>,
    })
    const finish = () => drawFields(annotations, frameWidths, looks, context, viewport, ratio)
    // Fields come after the whole drawing, including a second pass for fetched letters, which
    // would paint over them. The renderer also fills `looks` only while it draws.
    return { ...drawing, promise: drawing.promise.then(finish) }
  }

  /** Draws a page, and once more where letters that the device lacks had to be fetched first. */
  draw(page: PDFPageProxy, parameters: Parameters<PDFPageProxy['render']>[0]): PdfDrawing {
    // Noted before the first pass, so that letters arriving during it, even for another page, lead
    // to a second one.
    const { revision } = this.namedFonts
    let task = page.render(parameters)
    let isCancelled = false
    return {
      promise: task.promise.then(async () => {
        // The fonts are known only after the first pass. A cancellation while letters load ends
        // the work quietly, without a second pass.
        if (!(await this.namedFonts.load(page, revision)) || isCancelled) return
        task = page.render(parameters)
        await task.promise
      }),
      // Stops whichever pass is running, as `task` is replaced by the second. It doesn't use
      // `this`, since `renderPage` takes it off its object.
      cancel() {
        isCancelled = true
        task.cancel()
      },
    }
  }

  /** Fills an element with the page's text, invisible and selectable. Fails as `renderPage` does. */
  renderTextLayer(container: HTMLElement, pageNumber: number, scale = 1): Promise<TextLayer> {
    return this.untilClosed(this.writeTextLayer(container, pageNumber, scale))
  }

  private async writeTextLayer(container: HTMLElement, pageNumber: number, scale: number): Promise<TextLayer> {
    const page = await this.getPageProxy(pageNumber)
    const viewport = page.getViewport({ scale })
    container.replaceChildren()
    container.style.width = `${viewport.width}px`
    container.style.height = `${viewport.height}px`
    container.style.setProperty('--scale-factor', String(scale))
    // Large plans are written in units of several points.
    container.style.setProperty('--total-scale-factor', String(scale * viewport.userUnit))
    const textContentSource = await readText(page)
    const layer = new this.textLayer({ textContentSource, container, viewport })
    await layer.render()
    return layer
  }

  async getBytes(): Promise<Uint8Array> {
    return (await this.proxy.getData()).slice()
  }

  /** Whether words or pictures are missing because the file is damaged. */
  async isDamaged(): Promise<boolean> {
    if (this.isCutOff) return true
    const { encrypted } = await this.getMetadata()
    // Encrypted files aren't examined and count as undamaged, unless their end was lost.
    return !encrypted && isDamagedPdf(await this.proxy.getData())
  }

  async destroy(): Promise<void> {
    // Comes first, so that waiting callers hear of the closing before the renderer stops answering
    // them.
    this.closing.abort()
    this.pages.clear()
    this.namedFonts.dispose()
    // The scripted copy may still be opening, so it is awaited; otherwise it would stay open with
    // nobody to end it. A failed opening leaves nothing to end.
    const drawn = await this.drawn?.catch(() => undefined)
    if (drawn && drawn !== this.proxy) await drawn.loadingTask.destroy()
    await this.proxy.loadingTask.destroy()
    // The worker goes last, once the tasks that use it have ended.
    this.worker.destroy()
  }
}
