import { throwIfEditorTaskAborted, withEditorTaskAbort } from '@/core/artifacts'
import type { KernelModule } from '@/core/kernels'
import type { FontResolver } from '@/text/fonts'
import { loadPdfKernel, PdfKernelDocument } from '../kernel/kernel-document'
import { resolvePdfFonts } from './default-font'
import { drawEmoji } from './emoji'
import type { PdfEditingSnapshot, PdfEdits, PdfRedactionCandidate } from './records'

export interface PdfOperationOptions {
  readonly kernelModule?: KernelModule
  readonly signal?: AbortSignal
  /** With which the file was opened. */
  readonly password?: string
}

export interface PdfEditOptions extends PdfOperationOptions {
  /** A font that somebody has chosen for all text. */
  readonly fontBytes?: Uint8Array
  /** Finds fonts for text that plain PDF fonts lack. */
  readonly fontResolver?: FontResolver
}

type Bytes = Uint8Array | ArrayBuffer

const pdfBlob = (bytes: Uint8Array<ArrayBuffer>) => new Blob([bytes], { type: 'application/pdf' })

/** Opens a copy of a file in the kernel for the time of one piece of work. */
async function withKernel<Result>(
  bytes: Bytes,
  { kernelModule, signal, password }: PdfOperationOptions,
  work: (document: PdfKernelDocument) => Result | Promise<Result>,
): Promise<Result> {
  const copy = bytes instanceof Uint8Array ? bytes.slice() : new Uint8Array(bytes.slice(0))
  throwIfEditorTaskAborted(signal)
  const module = kernelModule ?? (await withEditorTaskAbort(loadPdfKernel(), signal))
  const document = await PdfKernelDocument.open(module, copy, {
    ...(signal && { signal }),
    ...(password !== undefined && { password }),
  })
  try {
    return await work(document)
  } finally {
    document.dispose()
  }
}

/** The form fields and comments of a file. */
export const readPdfEditingSnapshot = (bytes: Bytes, options: PdfOperationOptions = {}): Promise<PdfEditingSnapshot> =>
  withKernel(bytes, options, (document) => document.editingSnapshot())

/** Fills in fields, or changes comments and marks. */
export function editPdfDocument(bytes: Bytes, edits: PdfEdits, options: PdfEditOptions = {}): Promise<Blob> {
  const { signal, fontResolver } = options
  const own = structuredClone(edits)
  const fontBytes = options.fontBytes?.slice()
  return withKernel(bytes, options, async (document) => {
    const { formText, freeText } = document.editPlan(own)
    const fontsFor = async (text: string | null) => {
      if (text === null) return []
      return fontBytes ? [fontBytes] : withEditorTaskAbort(resolvePdfFonts(text, fontResolver), signal)
    }
    const form = await fontsFor(formText)
    const annotation = await fontsFor(freeText)
    const emoji = await withEditorTaskAbort(drawEmoji(`${formText ?? ''}${freeText ?? ''}`), signal)
    throwIfEditorTaskAborted(signal)
    const fonts = { emoji, ...(form.length && { form }), ...(annotation.length && { annotation }) }
    // A font that somebody chose is for all fields.
    document.edit(own, { ...fonts, ...(!fontBytes && { onlyWhereNeeded: true }) })
    return pdfBlob(document.save())
  })
}

/** The edited file without what was written and taken out again since it had that many bytes. */
export function joinPdfRevisions(
  bytes: Bytes,
  start: number,
  options: PdfOperationOptions = {},
): Promise<Uint8Array<ArrayBuffer>> {
  return withKernel(bytes, options, (document) => {
    document.joinRevisions(start)
    return document.save()
  })
}

/** Some pages as a file of their own, in the order given. */
export function extractPdfPages(bytes: Bytes, pages: readonly number[], options: PdfOperationOptions = {}) {
  const chosen = [...pages]
  return withKernel(bytes, options, (document) => {
    const taken = document.extractPages(chosen)
    const result = document.save()
    return { blob: pdfBlob(result), pages: taken, sourceBytes: bytes.byteLength, outputBytes: result.length }
  })
}

/** Makes regions unreadable for good. Only approved ones belong in the list. */
export async function redactPdfSelfContained(
  bytes: Bytes,
  redactions: readonly PdfRedactionCandidate[],
  options: PdfOperationOptions = {},
): Promise<Blob> {
  if (!redactions.length) throw new Error('Select at least one redaction region.')
  const own = structuredClone(redactions)
  return withKernel(bytes, options, async (document) => {
    await document.redact(own)
    return pdfBlob(document.save())
  })
}
