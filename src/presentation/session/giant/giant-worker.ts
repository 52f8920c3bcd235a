/*
 * Holds the kernel of one giant presentation on a worker thread and answers messages with the
 * number they came with, as a value or as the text of an error. The message with the module and
 * the file has to be answered first, because later requests go to the kernel that it leaves in the
 * shared variable.
 */
import { type KernelModule, OfficeKernelInstance, type OfficeKernelRequest } from '@/core/kernels'

/** Reads at once; worker threads have it, and the page's types don't. */
declare class FileReaderSync {
  readAsArrayBuffer(blob: Blob): ArrayBuffer
}

/** Opens the file, or answers a request about it. */
export type GiantQuestion =
  | { readonly module: KernelModule; readonly file: Blob }
  | { readonly request: OfficeKernelRequest }

export type GiantMessage = GiantQuestion & { readonly id: number }

export type GiantAnswer = { readonly id: number } & ({ readonly value: unknown } | { readonly error: string })

let kernel: OfficeKernelInstance | undefined

async function open(module: KernelModule, file: Blob): Promise<unknown> {
  const reader = new FileReaderSync()
  let memory: { readonly buffer: ArrayBufferLike } | undefined
  // The kernel needs its bytes before this returns, hence the synchronous reader. A slice ends
  // with the file: of 10 bytes, offset 8 and length 4 give 2, and that count is returned.
  const copy = (offset: number, pointer: number, length: number) => {
    const piece = new Uint8Array(reader.readAsArrayBuffer(file.slice(offset, offset + length)))
    // The view is made anew for each piece, because a memory that grows gets another buffer.
    new Uint8Array(memory!.buffer).set(piece, pointer)
    return piece.length
  }
  kernel = await OfficeKernelInstance.create(module, (exports) => void (memory = exports.memory), {
    office_pptx_blob: { read_source: copy },
  })
  kernel.request({ op: 'configure', renderSnapshot: { detached: true } })
  return kernel.openBlob(file.size)
}

self.onmessage = async ({ data }: MessageEvent<GiantMessage>) => {
  const { id } = data
  try {
    const value = 'file' in data ? await open(data.module, data.file) : kernel!.request(data.request)
    self.postMessage({ id, value } satisfies GiantAnswer)
  } catch (error) {
    self.postMessage({ id, error: error instanceof Error ? error.message : String(error) } satisfies GiantAnswer)
  }
}
