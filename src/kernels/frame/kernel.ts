import { KernelFailure } from './failure'
import { KernelFrame, type KernelImports } from './frame'
import type { Steps } from './steps'

/** A request names its operation; its other members belong to that operation. */
export interface KernelRequest {
  readonly op: string
  readonly [member: string]: unknown
}

/**
 * What one instance can do. Answers are plain values with a JSON form. The caller may keep them, so
 * a kernel never changes an answer afterwards and hands out unchanged parts as the same objects.
 */
export interface KernelOperations {
  /** The kernel may keep the bytes. This and every request may answer with `Steps`. */
  open?(bytes: Uint8Array<ArrayBuffer>): unknown
  /** Opens a source of that many bytes that the kernel reads through its imports. */
  openBlob?(length: number): unknown
  save?(): Uint8Array | Steps<Uint8Array>
  /** Each takes the whole request record. */
  // oxlint-disable-next-line typescript/no-explicit-any -- each operation declares its own members
  requests: Readonly<Record<string, (request: any) => unknown>>
  /** For an operation that is not in the table. */
  unknownRequest?(op: string): KernelFailure
  /** Further exports by name, such as those made with `frame.bytesCall`. */
  exports?: Readonly<Record<string, unknown>>
}

/** Under which names a kernel exports the common interface. */
export interface KernelExportNames {
  version: string
  alloc: string
  dealloc: string
  open: string
  openOwned: string
  openBlob: string
  request: string
  requestValue: string
  save: string
  outputOffset: string
  outputLength: string
  outputClear: string
  outputValue: string
}

export const officeExportNames: KernelExportNames = {
  version: 'office_abi_version',
  alloc: 'office_alloc',
  dealloc: 'office_dealloc',
  open: 'office_open',
  openOwned: 'office_open_owned',
  openBlob: 'office_open_blob',
  request: 'office_request',
  requestValue: 'office_request_value',
  save: 'office_save',
  outputOffset: 'office_output_ptr',
  outputLength: 'office_output_len',
  outputClear: 'office_output_clear',
  outputValue: 'office_output_value',
}

export type KernelExports = Readonly<Record<string, unknown>>

/** Makes one instance; everything that it holds lives in what `make` returns. */
export type KernelFactory = (imports?: KernelImports) => KernelExports

/** Turns a maker of operations into the factory that a kernel module exports as `createKernel`. */
export function defineKernel(
  make: (frame: KernelFrame) => KernelOperations,
  { names = officeExportNames, version = 1 }: { names?: KernelExportNames; version?: number } = {},
): KernelFactory {
  return (imports = {}) => {
    const frame = new KernelFrame(imports)
    const operations = make(frame)
    const answer = (request: unknown) => answerRequest(operations, frame.stepRequests, request)
    const exports: Record<string, unknown> = {
      memory: frame.memory,
      [names.version]: () => version,
      [names.alloc]: (length: number) => frame.memory.alloc(length >>> 0),
      [names.dealloc]: (offset: number) => frame.memory.dealloc(offset >>> 0),
      [names.request]: frame.jsonCall(answer),
      [names.requestValue]: (request: unknown) => frame.call(() => answer(request)),
      [names.outputOffset]: () => frame.outputOffset(),
      [names.outputLength]: () => frame.outputLength(),
      [names.outputClear]: () => frame.clearOutput(),
      [names.outputValue]: () => frame.outputValue(),
    }
    if (operations.open) {
      exports[names.open] = frame.bytesCall((bytes) => operations.open!(bytes.slice()))
      exports[names.openOwned] = frame.ownedCall((bytes) => operations.open!(bytes))
    }
    if (operations.openBlob) {
      exports[names.openBlob] = (length: number) => frame.call(() => operations.openBlob!(length >>> 0))
    }
    if (operations.save) exports[names.save] = () => frame.call(() => operations.save!())
    return Object.assign(exports, operations.exports)
  }
}

function answerRequest(operations: KernelOperations, shared: KernelOperations['requests'], request: unknown): unknown {
  const op = (request as Partial<KernelRequest> | null)?.op
  if (typeof op !== 'string') throw new KernelFailure('InvalidRequest', 'A kernel request names no operation.')
  const { requests } = operations
  if (Object.hasOwn(requests, op)) return requests[op]!(request)
  if (Object.hasOwn(shared, op)) return shared[op]!(request)
  throw operations.unknownRequest?.(op) ?? new KernelFailure('NotSupported', `Unknown kernel request: ${op}.`)
}
