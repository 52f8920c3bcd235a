/*
 * Binds one `WordKernel` to the functions that a host calls. Requests reach `answerRequest` as
 * JSON or as values, while packages, media and snapshots travel as bytes, some of them in an
 * envelope with a header. Opening and saving are made of steps, and a shared `ProgressReporter` is
 * given to them only while it is on. A snapshot takes an order of calls: preparing keeps the bytes
 * and answers their length, writing sends them to the sink, and discarding lets go of them.
 */
import { sha256 } from '@noble/hashes/sha2.js'
import { bytesToHex } from '@noble/hashes/utils.js'
import {
  defineKernel,
  finish,
  isSteps,
  kernelErrorRecord,
  KernelFailure,
  type KernelFrame,
  type KernelRequest,
  type Steps,
} from '@/kernels/frame'
import { decodeTiffPage } from '../readers/images/tiff'
import { binaryRequest } from './binary-requests'
import {
  BrokenRequest,
  type Envelope,
  failureText,
  ProgressReporter,
  readEnvelope,
  valueCall,
  wordExportNames,
  writeEnvelope,
} from './exports'
import { checkMediaSize } from './media'
import { writeToSink } from './streams'
import { WordKernel } from './word-kernel'
import type { ReportProgress } from './write/save-document'

/** Answers a request; refusals of known requests are answers too. */
function answerRequest({ operations }: WordKernel, { stepRequests }: KernelFrame, request: unknown): unknown {
  // The type is only claimed. Null, a number or a string without `op` all end in the refusal
  // below.
  const op = (request as Partial<KernelRequest> | null)?.op
  if (typeof op !== 'string') throw new BrokenRequest('The request names no operation.')
  // They fail as the call would that is carried on.
  if (Object.hasOwn(stepRequests, op)) return stepRequests[op as keyof typeof stepRequests](request as never)
  // An inherited name such as `toString` may find something here, so the own-property test
  // decides, not the lookup.
  const operation = operations[op as keyof typeof operations]
  if (!Object.hasOwn(operations, op) || !operation) throw new BrokenRequest(`Unknown request: ${op}.`)
  try {
    // An operation that returns nothing is answered with an empty object, so the caller can tell
    // it from a failed call.
    return (operation as (request: unknown) => unknown)(request) ?? {}
  } catch (error) {
    // Only failures inside an operation become answers. A `BrokenRequest` is thrown outside the
    // `try` and reaches the caller as an exception.
    return { error: kernelErrorRecord(error) }
  }
}

/**
 * Steps are passed on with `yield*`, whose value is their result; a finished envelope is written
 * without any step.
 */
function* enveloped(answer: Envelope | Steps<Envelope>): Steps<Uint8Array> {
  return writeEnvelope(isSteps(answer) ? yield* answer : answer)
}

function* withReceipt(steps: ReturnType<WordKernel['saveInSteps']>): Steps<Uint8Array> {
  const { bytes, commentIdentities } = yield* steps
  return writeEnvelope({ header: commentIdentities, payload: bytes })
}

/**
 * With `fatal`, malformed UTF-8 throws instead of turning into replacement characters that would
 * change a request unnoticed.
 */
const decoder = new TextDecoder('utf-8', { fatal: true })

export const createKernel = defineKernel(
  (frame) => {
    const kernel = new WordKernel()
    const progress = new ProgressReporter(frame)
    const answer = (request: unknown) => answerRequest(kernel, frame, request)
    let liveBase: Uint8Array | undefined
    const tell: ReportProgress = (...step) => progress.report(...step)
    // Phase and total are fixed first; the function that comes back needs only the bytes done so
    // far.
    const report = (phase: string, total: number) => (done: number) => progress.report(phase, done, total, 'bytes')
    // The switch is read when a save begins, so turning progress on later doesn't add a reporter
    // to it.
    const save = () => kernel.saveInSteps(progress.isOn ? tell : undefined)
    return {
      requests: {},
      save: () => finish(save()).bytes,
      exports: {
        compact_request: frame.bytesCall((bytes) => {
          // Measured before decoding and parsing, and told as an answer with an error, not as a
          // failed call.
          if (kernel.maxRequestBytes !== undefined && bytes.length > kernel.maxRequestBytes) {
            return { error: { code: 'LimitExceeded', message: 'The request is too long.' } }
          }
          return answer(JSON.parse(decoder.decode(bytes)))
        }, failureText),
        compact_request_value: valueCall(frame, answer),
        compact_open: frame.bytesCall(
          (bytes) => kernel.openInSteps(bytes.slice(), progress.isOn ? tell : undefined),
          failureText,
        ),
        compact_open_external: (size: number, offset: number, length: number) =>
          frame.call(() => {
            // Offsets from 2 GiB on can arrive as negative numbers: `>>> 0` makes 2147483648 of
            // -2147483648. The digest becomes a string before `readSource` allocates memory.
            const digest = decoder.decode(frame.memory.view(offset >>> 0, length >>> 0))
            const bytes = readSource(frame, size >>> 0, digest, progress)
            return kernel.openInSteps(bytes, progress.isOn ? tell : undefined)
          }, failureText),
        compact_binary: frame.bytesCall((bytes) => enveloped(binaryRequest(kernel, readEnvelope(bytes))), failureText),
        compact_register_media: frame.bytesCall((bytes) => registerMedia(kernel, bytes), failureText),
        compact_save_with_receipt: () => frame.call(() => withReceipt(save())),
        compact_save_external: () =>
          frame.call(() => {
            // The save is finished here, because the sink is told the full length; the identities
            // alone are the answer.
            const { bytes, commentIdentities } = finish(save())
            writeToSink(frame, bytes, report('write', bytes.length))
            return commentIdentities
          }),
        // Ranges are written from the document, so none is ever in need of repair.
        compact_take_save_diagnostic: () => 0,
        compact_prepare_snapshot: () =>
          frame.call(() => {
            // The bytes are kept so that the host can learn their length before it takes them. The
            // length goes out in four bytes, lowest first: 258 is 02 01 00 00.
            liveBase = kernel.exportLiveBase()
            const size = new Uint8Array(4)
            new DataView(size.buffer).setUint32(0, liveBase.length, true)
            return size
          }, failureText),
        compact_write_snapshot: () =>
          frame.call(() => {
            // Writing doesn't drop the bytes, so it can be repeated until they are discarded or
            // prepared anew.
            if (!liveBase) throw new KernelFailure('InvalidState', 'No snapshot was prepared.')
            writeToSink(frame, liveBase, report('write', liveBase.length))
          }, failureText),
        compact_discard_snapshot: () => {
          liveBase = undefined
        },
        compact_restore_live_base: frame.bytesCall((bytes) => kernel.restoreLiveBase(bytes.slice()), failureText),
        // Needs no document.
        compact_preview_tiff: frame.bytesCall((bytes) => {
          // The size is checked before any decoding; page 0 is the first one.
          checkMediaSize(bytes.length, 'image/tiff')
          return decodeTiffPage(bytes, 0).png
        }, failureText),
        compact_set_processing_progress: (isOn: number) => {
          progress.isOn = isOn !== 0
        },
        compact_memory_bytes: () => frame.memory.buffer.byteLength + kernel.heldBytes,
      },
    }
  },
  { names: wordExportNames, version: 2 },
)

/**
 * The header of a media envelope. Its payload holds the data and then the preview with nothing
 * between, so the two lengths say where to cut.
 */
interface MediaHeader {
  readonly asset: {
    readonly id: string
    readonly fileName?: string
    readonly mimeType: string
    readonly previewMimeType?: string
    readonly intrinsicWidthPx?: number
    readonly intrinsicHeightPx?: number
  }
  readonly dataLength: number
  readonly previewLength?: number
}

function registerMedia(kernel: WordKernel, bytes: Uint8Array): void {
  const { header, payload } = readEnvelope(bytes)
  const { asset, dataLength, previewLength = 0 } = header as MediaHeader
  // With 10 bytes of data and 4 of preview the payload must have 14; otherwise the cut below would
  // fall in the wrong place.
  if (dataLength + previewLength !== payload.length) {
    throw new KernelFailure('InvalidArgument', 'The media record has another length than it says.')
  }
  const { id, fileName, mimeType, previewMimeType = 'image/png', intrinsicWidthPx, intrinsicHeightPx } = asset
  const preview = { bytes: payload.slice(dataLength), mimeType: previewMimeType }
  // A size needs both measures, neither of them zero, and a preview is given only if it has bytes.
  kernel.registerMedia(id, {
    bytes: payload.slice(0, dataLength),
    mimeType,
    ...(fileName !== undefined && { fileName }),
    ...(intrinsicWidthPx && intrinsicHeightPx && { size: { width: intrinsicWidthPx, height: intrinsicHeightPx } }),
    ...(previewLength > 0 && { preview }),
  })
}

const LARGEST_PACKAGE = 128 * 2 ** 20
/**
 * The most that is asked for at once: 2.5 MiB come in at least three reads.
 */
const PIECE = 2 ** 20

/** Reads a package that the host holds. */
function readSource(
  { imports, memory }: KernelFrame,
  size: number,
  digest: string,
  progress: ProgressReporter,
): Uint8Array<ArrayBuffer> {
  const read = imports.env?.compact_source_read as ((offset: number, to: number, length: number) => number) | undefined
  if (!read) throw new KernelFailure('NotSupported', 'The host offers no way to read the package.')
  // Refused before anything is allocated for it.
  if (size < 1 || size > LARGEST_PACKAGE) {
    throw new KernelFailure('LimitExceeded', 'The package is larger than 128 MiB.')
  }
  const bytes = new Uint8Array(size)
  // The host writes into this block of the frame's memory, which is used again for each read.
  const piece = memory.alloc(Math.min(PIECE, size))
  try {
    // Moves on by what was really read, so a host may give less than it was asked for.
    for (let at = 0; at < size;) {
      progress.report('read', at, size, 'bytes')
      const length = Math.min(PIECE, size - at)
      const count = read(at, piece, length)
      // A count of zero would keep the loop going forever, and one above `length` would reach
      // beyond what was asked for.
      if (count <= 0 || count > length) throw new KernelFailure('SourceUnavailable', 'The package can’t be read.')
      bytes.set(memory.view(piece, count), at)
      at += count
    }
  } finally {
    memory.dealloc(piece)
  }
  progress.report('read', size, size, 'bytes')
  // `bytesToHex` writes small letters, so a digest in capitals doesn't match.
  if (bytesToHex(sha256(bytes)) !== digest) {
    throw new KernelFailure('InvalidDocument', 'The package changed while it was read.')
  }
  return bytes
}
