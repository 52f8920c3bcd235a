/*
 * Steps through the bytes of a metafile and gathers its records and warnings on one object. The
 * caller hands over two callbacks: one reads type and size at an offset, the other turns that
 * frame into a command. A fault either throws or becomes a warning, but a limit that is exceeded
 * throws in both modes. A record with a bad size ends the walk, while one that only fails to
 * decode is kept without a command.
 */
import type { MetafileCommand } from './command'
import type { MetafileParseOptions, MetafileRecord, MetafileWarning } from './document'
import type { MetafileLimits } from './limits'
import { MetafileParseError } from './parse-error'

export interface RecordFrame {
  readonly type: number
  readonly name: string
  readonly offset: number
  readonly size: number
  /** Bytes of type and size. */
  readonly headerBytes: number
  /**
   * Must be false for a size of 0, since the walk moves on by the size and would stay at the same
   * record.
   */
  readonly isSizeSound: boolean
  readonly isEnd: boolean
}

/** Walks the records of a file under its limits, and says what went wrong. Both formats share these rules. */
export class RecordLoop {
  readonly records: MetafileRecord[] = []
  readonly warnings: MetafileWarning[] = []

  constructor(
    private readonly format: 'EMF' | 'WMF',
    private readonly bytes: Uint8Array,
    private readonly limits: MetafileLimits,
    private readonly options: MetafileParseOptions,
  ) {}

  /** Throws, or notes the fault where the caller asked to read on. */
  fault(error: MetafileParseError, message: string, type?: number): void {
    // An unset mode throws too; only 'warn' reads on.
    if (this.options.errorMode !== 'warn') throw error
    const { code, offset } = error
    this.warnings.push({ code, message, offset, ...(type !== undefined && { recordType: type }) })
  }

  checkDeclaredSize(declaredEnd: number, offset: number): void {
    if (declaredEnd <= this.bytes.length) return
    const message = `${this.format} input is shorter than its declared size`
    this.fault(new MetafileParseError(message, offset, 'truncated-record'), message)
  }

  run(
    start: number,
    readFrame: (offset: number) => RecordFrame,
    decode: (frame: RecordFrame) => MetafileCommand | undefined,
  ): void {
    const { bytes, limits, records } = this
    // The shortest record header. Fewer bytes than this at the end of the input are passed over
    // without a fault.
    const smallest = this.format === 'EMF' ? 8 : 6
    for (let offset = start; offset + smallest <= bytes.length;) {
      // Tested before reading, so exactly maxRecords records pass and the next one throws.
      if (records.length >= limits.maxRecords) {
        throw new MetafileParseError(`Record count exceeds ${limits.maxRecords}`, offset, 'limit-exceeded')
      }
      const frame = readFrame(offset)
      if (!frame.isSizeSound) return this.stop(`Invalid ${this.format} record size`, frame, 'invalid-record')
      if (frame.size > limits.maxRecordBytes) {
        throw new MetafileParseError(`Record exceeds ${limits.maxRecordBytes} byte limit`, offset, 'limit-exceeded')
      }
      // Must come before decoding, so that the frame given to the callback lies wholly within the
      // input.
      if (offset + frame.size > bytes.length) {
        return this.stop(`${this.format} record exceeds input`, frame, 'truncated-record')
      }
      const command = this.decode(frame, decode)
      records.push({ type: frame.type, name: frame.name, offset, size: frame.size, ...(command && { command }) })
      offset += frame.size
      if (frame.isEnd) return
    }
  }

  private stop(text: string, { offset, type }: RecordFrame, code: 'invalid-record' | 'truncated-record'): void {
    this.fault(new MetafileParseError(text, offset, code), `${text}; playback stopped`, type)
  }

  private decode(
    frame: RecordFrame,
    decode: (frame: RecordFrame) => MetafileCommand | undefined,
  ): MetafileCommand | undefined {
    let command: MetafileCommand | undefined
    try {
      command = decode(frame)
    } catch (thrown) {
      const error =
        thrown instanceof MetafileParseError
          ? thrown
          : new MetafileParseError(
              thrown instanceof Error ? thrown.message : `Unable to parse ${this.format} record`,
              frame.offset,
            )
      // Sent past the fault handling, which would turn it into a warning in 'warn' mode.
      if (error.code === 'limit-exceeded') throw error
      this.fault(error, `${frame.name}: ${error.message}`, frame.type)
      return undefined
    }
    // An end record needs no command, so its lack is not reported.
    if (command || frame.isEnd) return command
    const message = `${frame.name} is not implemented`
    // Added directly, so an unknown record does not throw in the strict mode either.
    this.warnings.push({ code: 'unsupported-record', message, offset: frame.offset, recordType: frame.type })
    if (!this.options.keepUnsupportedRecords) return undefined
    // A view of the input, not a copy: later changes to those bytes show here.
    const data = this.bytes.subarray(frame.offset + frame.headerBytes, frame.offset + frame.size)
    return { kind: 'unsupported', type: frame.type, data }
  }
}
