import { KernelFailure, type KernelFrame, type KernelExportNames, kernelErrorRecord } from '@/kernels/frame'

/** Names of the Word kernel's exports where every kernel has its like. */
export const wordExportNames: KernelExportNames = {
  version: 'compact_abi_version',
  alloc: 'word_alloc',
  dealloc: 'word_dealloc',
  open: 'compact_open',
  openOwned: 'compact_open_owned',
  openBlob: 'compact_open_blob',
  request: 'compact_request',
  requestValue: 'compact_request_value',
  save: 'compact_save',
  outputOffset: 'compact_output_ptr',
  outputLength: 'compact_output_len',
  outputClear: 'compact_output_clear',
  outputValue: 'compact_output_value',
}

const encoder = new TextEncoder()
const decoder = new TextDecoder('utf-8', { fatal: true })

/** A JSON header and bytes behind it: how requests and answers carry files. */
export interface Envelope {
  readonly header: unknown
  readonly payload: Uint8Array
}

export function writeEnvelope({ header, payload }: Envelope): Uint8Array<ArrayBuffer> {
  const json = encoder.encode(JSON.stringify(header))
  const bytes = new Uint8Array(4 + json.length + payload.length)
  new DataView(bytes.buffer).setUint32(0, json.length, true)
  bytes.set(json, 4)
  bytes.set(payload, 4 + json.length)
  return bytes
}

export function readEnvelope(bytes: Uint8Array): Envelope {
  const length = bytes.length < 4 ? -1 : new DataView(bytes.buffer, bytes.byteOffset).getUint32(0, true)
  if (length < 0 || 4 + length > bytes.length) {
    throw new KernelFailure('InvalidArgument', 'The header of the request is longer than the request.')
  }
  return { header: JSON.parse(decoder.decode(bytes.subarray(4, 4 + length))), payload: bytes.subarray(4 + length) }
}

/** Failures leave most exports as plain text. */
export const failureText = (error: unknown): string => kernelErrorRecord(error).message

/** A request whose text isn't one, or that nobody knows. Every other refusal is an answer of its own. */
export class BrokenRequest extends Error {}

/** Runs a request given as a value and gives the answer as one; null for a broken request, whose text is the output. */
export function valueCall(frame: KernelFrame, answer: (request: unknown) => unknown) {
  return (request: unknown): unknown => {
    if (frame.call(() => answer(request), failureText) !== 0) return null
    const value = frame.outputValue()
    frame.clearOutput()
    return value
  }
}

/** Reports how far a long operation has come, when the host has asked for it. */
export class ProgressReporter {
  isOn = false

  constructor(private readonly frame: KernelFrame) {}

  report(phase: string, completed: number, total: number, unit: 'bytes' | 'blocks'): void {
    const tell = this.frame.imports.env?.compact_processing_progress
    if (!this.isOn || !tell) return
    const { memory } = this.frame
    const texts = [phase, unit].map((text) => {
      const bytes = encoder.encode(text)
      const offset = memory.alloc(bytes.length)
      memory.view(offset, bytes.length).set(bytes)
      return { offset, length: bytes.length }
    }) as [{ offset: number; length: number }, { offset: number; length: number }]
    const [name, measure] = texts
    const status = (tell as (...values: number[]) => unknown)(
      name.offset,
      name.length,
      completed,
      total,
      measure.offset,
      measure.length,
    )
    for (const { offset } of texts) memory.dealloc(offset)
    if (status === -1) throw new KernelFailure('Aborted', 'The operation was stopped.')
  }
}
