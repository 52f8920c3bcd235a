/*
 * Answers the requests about one open PDF and keeps what lasts between them: the parsed source,
 * the password, the character maps and the epoch. A request that changes the document computes new
 * bytes from the current ones and passes them to `replace`, which parses them, raises the epoch
 * and retires the render bindings. If the computing fails, `replace` isn't reached and the old
 * source stays. Requests that need a document get it through `opened`, which refuses when there is
 * none.
 */
import { defineKernel, KernelFailure } from '@/kernels/frame'
import { decodeBase64 } from '@/ooxml'
import { joinRevisions, PageGeometry } from '@/kernels/pdf-core'
import { annotationRecords } from './annotations/list'
import { applyEdit, type PdfEdits, planEdit } from './edit'
import { extractPages } from './extract'
import { fieldRecords } from './form/fields'
import { type ImagesCommand, listImages } from './images'
import { RenderJobs, type RenderCommand, type RenderOutcome, type RenderTicket } from './jobs'
import { kernelManifest, type PdfManifestRequest } from './manifest'
import { redactPages, type RedactionRequest } from './redact'
import { PdfSource } from './source'

type Commands = { readonly commands: readonly RenderCommand[] }

/**
 * Joins what the different actions need: `bind` reads none of the further members, and `complete`
 * takes binding and epoch from its ticket.
 */
interface DriverRequest {
  readonly action: string
  readonly binding: string
  readonly epoch: string
  readonly commands: readonly RenderCommand[]
  readonly jobId: string
  readonly ticket: RenderTicket
  readonly outcome: RenderOutcome
}

interface EditRequest {
  readonly edits: PdfEdits
  readonly now: number
  /** Font files as base64. */
  readonly fonts?: {
    readonly form?: readonly string[]
    readonly annotation?: readonly string[]
    readonly onlyWhereNeeded?: boolean
    readonly emoji?: Readonly<Record<string, string>>
  }
}

const unsupported = (type: string, commandIndex = 0) =>
  new KernelFailure('NotSupported', `Unsupported PDF kernel command: ${type}`, { commandIndex })

/** One PDF: its forms and comments as records, and the changes to them. It draws no pages. */
export const createKernel = defineKernel(() => {
  let password = ''
  let sessionId = ''
  // Kept outside the source, so that a map sent once is also passed to the sources that later
  // changes create.
  const characterMaps = new Map<string, Uint8Array>()
  let source: PdfSource | undefined
  let epoch = 0

  const opened = () => {
    if (!source) throw new KernelFailure('InvalidState', 'No PDF document is open.')
    return source
  }
  const jobs = new RenderJobs(
    () => String(epoch),
    (page) => {
      const { pageCount, file } = opened()
      // While the file is locked its page count isn't consulted, and a whole number from 1 is
      // enough.
      return Number.isInteger(page) && (page as number) >= 1 && (file.isLocked || (page as number) <= pageCount)
    },
  )
  // Has to run after `epoch` was raised: the reply names the new epoch, and `released` lists the
  // picture handles of the bindings that end with the old one.
  const sourceReply = () => {
    const { id, pageCount, flags } = opened()
    return { id, pageCount, epoch: String(epoch), released: jobs.retireAll(), ...flags }
  }

  // The key holds the epoch, so cursors end with the state of the document they were made for.
  const images = ([command]: readonly ImagesCommand[]) => listImages(opened(), command!, `${sessionId}:${epoch}`)
  const replace = (bytes: Uint8Array) => {
    // Parsing comes first: if it throws, source, epoch and bindings stay as they were.
    source = new PdfSource(bytes, password, characterMaps)
    epoch++
    return sourceReply()
  }

  return {
    open: replace,
    save: () => opened().file.bytes,
    unknownRequest: (op) => new KernelFailure('NotSupported', `Unknown PDF kernel request: ${op}.`),
    requests: {
      configure(request: { readonly sessionId?: string; readonly password?: string }) {
        // A member that isn't sent keeps its value, while an empty text replaces it. The password
        // is read when bytes are parsed, so it has to be set before `open`.
        sessionId = request.sessionId ?? sessionId
        password = request.password ?? password
      },
      snapshot() {
        const { id, pageCount, pages, file, flags } = opened()
        return {
          id,
          epoch: String(epoch),
          pageCount,
          ...flags,
          pages: pages.map((page, index) => {
            const { width, height, rotation } = new PageGeometry(file, page)
            return { pageNumber: index + 1, width, height, rotation }
          }),
        }
      },
      /** The map of an encoding, for which a request has failed before. */
      characterMap({ name, data }: { readonly name: string; readonly data: string }) {
        characterMaps.set(name, decodeBase64(data))
      },
      editingSnapshot() {
        const current = opened()
        current.assertUnlocked()
        return { fields: fieldRecords(current), annotations: annotationRecords(current) }
      },
      // Doesn't go through `replace`, so the epoch, cursors and render bindings survive.
      editPlan: ({ edits }: EditRequest) => planEdit(opened(), edits),
      edit({ edits, now, fonts = {} }: EditRequest) {
        const { form, annotation, onlyWhereNeeded = false, emoji = {} } = fonts
        const sent = {
          onlyWhereNeeded,
          emoji: Object.fromEntries(Object.entries(emoji).map(([sign, picture]) => [sign, decodeBase64(picture)])),
          ...(form !== undefined && { form: form.map(decodeBase64) }),
          ...(annotation !== undefined && { annotation: annotation.map(decodeBase64) }),
        }
        return replace(applyEdit(opened(), edits, now, sent))
      },
      /** What was changed since the file had that many bytes becomes one revision. */
      joinRevisions({ start, now }: { readonly start: number; readonly now: number }) {
        const { bytes } = opened().file
        // The call reaches the imported function, as a method in this short form creates no name
        // in its own body. The same holds for `extractPages` below.
        return replace(joinRevisions(bytes, start, password, now))
      },
      extractPages({ pages, now }: { readonly pages: readonly number[]; readonly now: number }) {
        return { ...replace(extractPages(opened(), pages, now)), pages }
      },
      redact({ redactions, now }: { readonly redactions: readonly RedactionRequest[]; readonly now: number }) {
        return replace(redactPages(opened(), redactions, now))
      },
      images: ({ commands }: { readonly commands: readonly ImagesCommand[] }) => images(commands),
      execute({ commands }: { readonly commands: readonly ImagesCommand[] }) {
        // One command of another type refuses the whole list before a page is read, and its index
        // goes into the failure.
        const other = commands.findIndex(({ type }) => type !== 'page.images')
        if (other >= 0) throw unsupported(commands[other]!.type, other)
        return images(commands).value
      },
      manifest({ request = {} }: { readonly request?: PdfManifestRequest }) {
        // Called for its refusal when no document is open; the result isn't needed.
        opened()
        return kernelManifest(request)
      },
      capture() {
        opened()
        throw new KernelFailure('NotSupported', 'This kernel does not draw pages; capture through the page renderer.')
      },
      renderJob({ commands }: Commands) {
        opened()
        // Asking and cancelling work without a binding; a start is refused here and has to come
        // through the driver.
        return jobs.command(commands[0]!)
      },
      renderJobDriver(request: DriverRequest) {
        opened()
        const { action, binding } = request
        switch (action) {
          case 'bind':
            return jobs.bind()
          case 'execute':
            return jobs.execute(binding, request.epoch, request.commands[0]!)
          case 'next':
            return { ticket: jobs.next(binding, request.epoch, request.jobId) }
          case 'complete':
            return jobs.complete(request.ticket, request.outcome)
          case 'close':
            return jobs.close(binding, request.epoch)
          default:
            throw unsupported(`renderJobDriver ${action}`)
        }
      },
    },
  }
})
