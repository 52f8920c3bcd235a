/*
 * Holds a drawing's original bytes together with the pages read from them, and renders or returns
 * either. Loading opens a kernel just long enough to read the model; rendering later works on the
 * stored pages alone. Bytes are copied on the way in and out, so callers can't alter what is held.
 */
import { readSourceBytes } from '@/core/host'
import type { VsdxPage, VsdxSnapshot } from '../model'
import {
  exportVsdxPageImage,
  type PageImageOptions,
  type PageSvgOptions,
  renderVsdxPageSvg,
  resolveVsdxPageImageExportPage,
} from '../render'
import { openVsdxKernel, type OpenedDrawing } from './kernel'

export const VSDX_MIME_TYPE = 'application/vnd.ms-visio.drawing'

type Source = Blob | ArrayBuffer | Uint8Array
type Outputs = { readonly uint8array: Uint8Array; readonly arraybuffer: ArrayBuffer; readonly blob: Blob }

/** A drawing's file as it was opened. Edits never reach it. */
export class VsdxDocument {
  private constructor(
    private readonly sourceBytes: Uint8Array,
    readonly snapshot: VsdxSnapshot,
    readonly pages: readonly VsdxPage[],
  ) {}

  static async load(source: Source): Promise<VsdxDocument> {
    const bytes = await readSourceBytes(source)
    const kernel = await openVsdxKernel()
    try {
      // Runs before the kernel is closed, which happens even if opening throws.
      return VsdxDocument.fromKernel(bytes, kernel.open<OpenedDrawing>(bytes))
    } finally {
      kernel.close()
    }
  }

  /**
   * For a caller that has already opened the drawing; closing that kernel stays with the caller.
   */
  static fromKernel(bytes: Uint8Array, { source, partPaths, model }: OpenedDrawing): VsdxDocument {
    return new VsdxDocument(bytes.slice(), { document: source, partPaths }, model.pages)
  }

  getPage(id: number): VsdxPage | undefined {
    return this.pages.find((page) => page.id === id)
  }

  /** A page as it was opened, with its background pages. */
  renderPageSvg(id: number, options?: PageSvgOptions): string {
    return renderVsdxPageSvg(resolveVsdxPageImageExportPage(this.pages, id), options)
  }

  /** The same as a picture. */
  async exportPageImage(id: number, options?: PageImageOptions): Promise<Blob> {
    return exportVsdxPageImage(resolveVsdxPageImageExportPage(this.pages, id), options)
  }

  /** The bytes as they were opened. */
  saveOriginal<T extends keyof Outputs = 'blob'>(type?: T): Promise<Outputs[T]> {
    // A fresh copy for each call, so the receiver may change it or hand over its buffer. Without a
    // type the answer is a Blob.
    const bytes = this.getSourceBytes()
    const answer =
      type === 'uint8array'
        ? bytes
        : type === 'arraybuffer'
          ? bytes.buffer
          : new Blob([bytes as BlobPart], { type: VSDX_MIME_TYPE })
    return Promise.resolve(answer as Outputs[T])
  }

  getSourceBytes(): Uint8Array {
    return this.sourceBytes.slice()
  }
}
