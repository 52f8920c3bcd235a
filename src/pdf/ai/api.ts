/*
 * Offers an open PDF to connected applications as a set of named commands, run by one command
 * service. Each session gets an id that its context, cursors and kernel share. The kernel and the
 * render scheduler are made on first use and kept until the session is closed. Editing commands
 * and the transfer of selected text are added only when the host supplies what they need;
 * otherwise the session only reads. Access and revision are asked for anew each time, so a change
 * in the host's state shows in the next answer.
 */
import {
  AI_DEFAULT_MAX_RESPONSE_BYTES,
  type AiCommand,
  type AiCommandInput,
  AiCommandService,
  type AiCommandServiceTexts,
  type AiContentTransferStore,
  type AiExecuteOptions,
  aiReadCommand,
  type AiReadCall,
  type AiResourceOptions,
  type AiSchemaRecord,
  deliverAiOutputResource,
  nothingToCapture,
  type TransferCapture,
} from '@/core/ai'
import { escapeHtml } from '@/ooxml'
import type { PdfSelection } from '../comments/use-pdf-comments'
import type { PdfViewerDocument } from '../document/open-document'
import { loadPdfKernel, PdfKernelDocument } from '../kernel/kernel-document'
import { createPdfEditingCommands, type PdfEditingHost } from './editing-commands'
import { canCapture, capturePage, type CaptureRequest, highestDpi, lowestDpi, mostCapturePixels } from './capture'
import { largestPage, pdfAiError, PdfCursors } from './paging'
import { type PdfReadHooks, pdfReadCommands } from './read-commands'
import { pointRegion } from './regions'
import { RenderScheduler } from './render-scheduler'

/**
 * The text names commands and fields literally, so a command that is renamed must be renamed here
 * too.
 */
const readingStrategy =
  "Start with context.get for page count. outline.list reads bookmarks; if empty, use text.find or pages.text. page.get returns positioned text; continue paged reads with nextCursor. No PDF-to-DOCX conversion is built in: inspect text/graphics and page.capture, then author a separate DOCX using its write commands. Keep page/region coverage of tables, figures, callouts and unresolved marks. Read page.get include:['graphics'] separately for paint/path evidence; this does not classify printed revisions. textSource none can mean unavailable text; inspect the image. DOCX pdfConversion.get reads metadata only."

/**
 * Serves as both the limit and the stated batch size, so clients are told the number that the
 * service is given.
 */
const mostCommands = 20

const texts: Partial<AiCommandServiceTexts> = {
  empty: 'PDF AI command batch cannot be empty.',
  tooMany: (limit, received) =>
    `PDF AI command batch contains ${received} commands; maximum is ${limit}. Split the commands into batches of at most ${limit}.`,
  untyped: () => 'PDF command must be an object with a string type.',
  unknown: (type) => `Unsupported PDF AI command: ${type}.`,
  refusedWrite: (type) => `PDF command is unavailable in a read-only session: ${type}`,
}

/**
 * The selection comes from the inherited hooks: it is what a transfer captures.
 */
export interface PdfAiOptions extends PdfReadHooks {
  readonly documentName?: string
  readonly resourceOptions?: AiResourceOptions
  /** Where the host keeps content on its way into another document. */
  readonly transferStore?: AiContentTransferStore
  /**
   * One-based. A missing callback counts as page 1, and numbers outside the document are moved to
   * its nearest page.
   */
  readonly getActivePage?: () => number
  /** Who takes over changes; without one the document is only read. */
  readonly editing?: PdfEditingHost
}

/**
 * A snapshot made for each call. Access, revision and active page can differ from one to the next,
 * while the session id stays.
 */
interface PdfAiContext {
  readonly format: 'pdf'
  readonly editorKind: 'pdf'
  readonly access: 'read' | 'readWrite'
  readonly revision: number
  readonly sessionId: string
  readonly documentId: string
  readonly pageCount: number
  readonly activePage: number
  readonly documentName?: string
}

/** Selected text as other documents take it: empty lines part paragraphs. */
function captureSelection(selection: PdfSelection | undefined): TransferCapture {
  // A missing selection and one of mere white space end the same way: there is nothing to capture.
  const text = selection?.text.trim()
  if (!text) throw nothingToCapture()
  // Escaping comes first, or the line breaks put in afterwards would be escaped as well.
  // "One\nline\n\nTwo" gives two paragraphs, the first with a break between "One" and "line".
  // Lines that hold only white space count as empty.
  const paragraphs = text.split(/\n\s*\n/).map((paragraph) => escapeHtml(paragraph).replaceAll('\n', '<br>'))
  return {
    payload: { plainText: text, html: paragraphs.map((paragraph) => `<p>${paragraph}</p>`).join('') },
    summary: `${text.length} characters from page ${selection!.pageNumber}`,
  }
}

/**
 * Derived from the function, so the type follows whatever the function returns.
 */
export type PdfAi = ReturnType<typeof createPdfAiApi>

/** The commands by which connected applications read an open PDF, and change it where somebody takes changes over. */
export function createPdfAiApi(pdf: PdfViewerDocument, options: PdfAiOptions = {}) {
  const { documentName, resourceOptions, editing, transferStore } = options
  // A function and not a value, because the host can switch its state while the session lives.
  // Without a host for changes it is always read-only, and the revision stays 0.
  const isReadOnly = () => editing?.getState().readonly ?? true
  const getRevision = () => editing?.getState().revision ?? 0
  // Undefined without a host for changes. The list of commands and the service's write part both
  // depend on it, so they come and go together.
  const edits = editing && createPdfEditingCommands<PdfAiContext>(pdf, editing)
  const sessionId = `pdf-${crypto.randomUUID()}`
  const cursors = new PdfCursors(sessionId)
  // Holds the promise and not the document, so calls that arrive while the kernel is still opening
  // share that one opening.
  let kernel: Promise<PdfKernelDocument> | undefined
  let scheduler: RenderScheduler | undefined

  // The page is raised to at least 1, then lowered to the page count: in a document of 10 pages, 0
  // becomes 1 and 12 becomes 10.
  const getContext = (): PdfAiContext => ({
    format: 'pdf',
    editorKind: 'pdf',
    access: isReadOnly() ? 'read' : 'readWrite',
    revision: getRevision(),
    sessionId,
    documentId: pdf.documentId,
    pageCount: pdf.pageCount,
    activePage: Math.min(pdf.pageCount, Math.max(1, options.getActivePage?.() ?? 1)),
    ...(documentName !== undefined && { documentName }),
  })

  /** Opened when pictures or several pages are first asked for. */
  const openKernel = () =>
    (kernel ??= (async () =>
      PdfKernelDocument.open(await loadPdfKernel(), await pdf.getBytes(), {
        sessionId,
        ...(pdf.password !== undefined && { password: pdf.password }),
      }))())

  // Reads the service that is declared further down. That works because this runs only when
  // somebody asks, after the service has been made.
  async function describe() {
    const context = getContext()
    // A page that can't be read doesn't spoil the description: embedded text is then reported as
    // absent and the page size is left out. Failing metadata or permissions do fail the call.
    const [metadata, permissions, page] = await Promise.all([
      pdf.getMetadata(),
      pdf.getPermissions(),
      pdf.getPage(context.activePage).catch(() => undefined),
    ])
    // What is said about embedded images repeats the conditions that page.images checks, and must
    // change with them. Fields for editing are missing without a host; with one that is read-only,
    // forms are still listed, but writing and redaction are false.
    return {
      ...context,
      manifestHash: service.getCommandManifest().manifestHash,
      metadata,
      ...(pdf.byteLength !== undefined && { fileSize: pdf.byteLength }),
      encrypted: metadata.encrypted,
      permissions,
      capabilities: {
        embeddedText: page?.textSource === 'embeddedText',
        embeddedImages: permissions.copy && !metadata.encrypted,
        pageCapture: canCapture(),
        regionCapture: canCapture(),
        annotations: true,
        ocr: false,
        write: !isReadOnly(),
        ...(editing && { forms: true, redaction: !isReadOnly(), pageExtraction: true }),
      },
      pages: page ? { defaultWidthPt: page.width, defaultHeightPt: page.height } : {},
    }
  }

  async function images(command: AiCommandInput, { resources, context }: AiReadCall<PdfAiContext>) {
    // Both conditions are checked before the kernel is opened, so a refused request costs neither
    // loading it nor reading the file's bytes.
    const [permissions, { encrypted }] = await Promise.all([pdf.getPermissions(), pdf.getMetadata()])
    if (!permissions.copy) {
      throw pdfAiError('NotSupported', 'PDF permissions do not allow embedded image extraction.')
    }
    if (encrypted) throw pdfAiError('NotSupported', 'Embedded image extraction is unavailable for encrypted PDFs.')
    // How pictures are handed over is settled here, so the kernel gets the request without it.
    const { delivery = 'handle', ...request } = command
    const { value, assets } = (await openKernel()).images(request as AiCommandInput)
    const created: string[] = []
    try {
      const values: unknown[] = []
      // Pictures and their descriptions are matched by index, so the kernel has to give both in
      // the same order.
      for (const [index, { bytes, ...facts }] of assets.entries()) {
        const { mimeType, extension, width, height } = facts as unknown as Readonly<
          Record<'mimeType' | 'extension', string> & Record<'width' | 'height', number>
        >
        const blob = new Blob([bytes as BlobPart], { type: mimeType })
        const stored = await resources.create(blob, { extension, width, height, deduplicate: false })
        // Noted before delivery, so a picture whose delivery fails is released with the others.
        created.push(stored.handle)
        const resource = await deliverAiOutputResource(resources, stored, delivery, context)
        values.push({ ...value.values[index], resource })
      }
      return { ...value, values }
    } catch (error) {
      // All or nothing: the caller gets no handles when a picture fails, and so couldn't release
      // the earlier ones.
      for (const handle of created) resources.release(handle)
      throw error
    }
  }

  // Runs the start, get and cancel commands alike: the scheduler gets the whole command and keeps
  // the jobs between calls. Whichever comes first opens the kernel.
  const renderJob = async (command: AiCommandInput, { resources, context }: AiReadCall<PdfAiContext>) => {
    // The scheduler keeps the resources and the context of the call that made it; later calls pass
    // on only their command.
    scheduler ??= new RenderScheduler(await openKernel(), {
      draw: (request) => capturePage(pdf, request, resources, context),
      release: (handle) => void resources.release(handle),
    })
    return scheduler.execute(command)
  }

  // Without a maximum the key is left out, not set to undefined.
  const whole = (description: string, minimum: number, maximum?: number): AiSchemaRecord => ({
    type: 'integer',
    minimum,
    ...(maximum !== undefined && { maximum }),
    description,
  })
  const delivery: AiSchemaRecord = {
    enum: ['handle', 'hostPath', 'clipboard'],
    description: 'How pictures are handed over.',
  }
  // Shared by page.capture and renderJob.start, so one page and a whole job accept the same
  // resolution and size.
  const drawing = {
    dpi: { type: 'number', minimum: lowestDpi, maximum: highestDpi, description: 'Resolution.' },
    maxPixels: whole('Most pixels of one picture; the resolution is lowered to fit.', 1),
  } as const
  const jobId: AiSchemaRecord = {
    type: 'string',
    minLength: 1,
    maxLength: 128,
    description: 'Stable key of the render job.',
  }
  // Undefined means available; a text is the reason for refusing. It is a function, so the answer
  // is worked out when it is asked for.
  const unlessDrawing = () => (canCapture() ? undefined : 'PDF page.capture is unavailable in this session.')
  const command = aiReadCommand<PdfAiContext>

  // Commands that extract, draw, start or cancel are not batchable; renderJob.get doesn't carry
  // that mark, as it reads what a job has drawn.
  const commands: AiCommand<PdfAiContext>[] = [
    command('context.get', {
      title: 'Describe the document',
      description: 'Page count, metadata, permissions and what can be read.',
      run: describe,
    }),
    ...pdfReadCommands<PdfAiContext>(pdf, cursors, options),
    command('page.images', {
      title: 'Extract the pictures of a page',
      description: 'Embedded pictures as resources, in the order in which the page draws them.',
      group: 'resources',
      batchable: false,
      required: { page: whole('One-based page to read.', 1) },
      optional: {
        region: { ...pointRegion, description: 'Only pictures that meet this part of the page, in points.' },
        from: whole('Zero-based picture to begin with.', 0),
        limit: whole('Most pictures to answer with.', 1, 16),
        cursor: { type: 'string', description: 'Continuation that the answer before gave.' },
        delivery,
      },
      run: images,
    }),
    command('page.capture', {
      title: 'Draw a page',
      description: 'A page or a part of it as a PNG resource.',
      group: 'resources',
      batchable: false,
      unavailable: unlessDrawing,
      required: { page: whole('One-based page to draw.', 1) },
      optional: {
        region: { ...pointRegion, description: 'Only this part of the page, in points.' },
        coordinateSpace: { const: 'pdfPoints', description: 'Regions are always given in points.' },
        format: { const: 'png', description: 'Pictures are always PNG.' },
        ...drawing,
        delivery,
      },
      run: (request, { resources, context }) =>
        capturePage(pdf, request as unknown as CaptureRequest, resources, context),
    }),
    command('renderJob.start', {
      title: 'Draw several pages in the background',
      description: 'Begins to draw up to 32 pages; read them with renderJob.get.',
      group: 'resources',
      batchable: false,
      unavailable: unlessDrawing,
      required: { jobId, pages: { type: 'array', items: whole('One-based page.', 1), description: 'Pages to draw.' } },
      optional: drawing,
      run: renderJob,
    }),
    command('renderJob.get', {
      title: 'Read drawn pages',
      description: 'How far a render job is, and the pages that it has drawn.',
      group: 'resources',
      unavailable: unlessDrawing,
      required: { jobId },
      optional: { from: whole('Zero-based drawn page to begin with.', 0), limit: whole('Most pages.', 1, 8) },
      run: renderJob,
    }),
    command('renderJob.cancel', {
      title: 'Cancel a render job',
      description: 'Pages drawn so far stay readable.',
      group: 'resources',
      batchable: false,
      unavailable: unlessDrawing,
      required: { jobId },
      run: renderJob,
    }),
    // The list of annotations that can be changed takes the place of the one that is only read.
    ...(edits?.commands ?? []),
  ]

  // The enforced limits and the stated ones are separate: the stated page size, resolution and
  // pixels are the constants that the reading and drawing modules export. Requests may take 1 MiB.
  // The write and transfer parts are left out entirely when the host doesn't support them. The
  // selection is fetched at the moment of capture, so it is the current one and not that from when
  // the session began.
  const service = new AiCommandService<PdfAiContext>({
    version: 3,
    label: 'PDF',
    editorKind: 'pdf',
    readingStrategy,
    commands,
    limits: { maxCommands: mostCommands, maxRequestBytes: 2 ** 20 },
    statedLimits: {
      maxBatchSize: mostCommands,
      maxPageSize: largestPage,
      maxDpi: highestDpi,
      maxPixels: mostCapturePixels,
      maxResponseBytes: resourceOptions?.maxResponseBytes ?? AI_DEFAULT_MAX_RESPONSE_BYTES,
    },
    readOnlyNotice: 'Read-only; no PDF-to-DOCX conversion or automatic printed-revision interpretation.',
    texts,
    unknownCode: 'NotSupported',
    error: pdfAiError,
    isReadOnly,
    getRevision,
    getContext,
    ...(edits && { write: edits.write }),
    ...(resourceOptions && { resourceOptions }),
    ...(transferStore && {
      transfer: {
        store: transferStore,
        adapter: { capture: () => captureSelection(options.getSelection?.()) },
        captures:
          'Captures the current selection as HTML and text so it lands in a document or a deck as content rather than as a screenshot.',
      },
    }),
  })

  // The name getContext stands for the full description here, which is asynchronous and reads
  // metadata and permissions. The service gets the small synchronous context of the same name.
  return {
    getContext: describe,
    getManifest: () => service.getCommandManifest(),
    // Takes one command or a list of them; a list is bound by the limit of 20.
    execute: (request: AiCommandInput | readonly AiCommandInput[], executeOptions?: AiExecuteOptions) =>
      service.executeCommands(request, executeOptions),
    // The scheduler goes first, as it draws with the kernel and the service's resources. The
    // service and the kernel are let go even if closing the scheduler throws.
    close() {
      try {
        scheduler?.close()
      } finally {
        service.close()
        // If the kernel was never asked for, nothing happens. If it is still opening, it is
        // disposed of once it is there, and close doesn't wait for that. The empty handler keeps a
        // failed opening from surfacing again as an unhandled rejection.
        void kernel?.then(
          (document) => document.dispose(),
          () => {},
        )
      }
    },
  }
}
