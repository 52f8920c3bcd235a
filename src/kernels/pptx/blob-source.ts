import { OpenXmlPackage, readDirectory, readZip, type ZipEntry, type ZipRecord, type ZipSource } from '@/ooxml'
import { KernelFailure, type KernelFrame } from '@/kernels/frame'
import type { SourceRange } from './resources'

type ReadSource = (offset: number, pointer: number, length: number) => number

const PIECE = 2 ** 20
/** Media are never unpacked here, so that only single parts have to be bounded. */
const LIMITS = { entryBytes: 2 ** 32, totalBytes: 2 ** 40 }

/** A file that the host holds and hands out piece by piece. */
export class BlobSource implements ZipSource {
  private readonly records: ReadonlyMap<string, ZipRecord>

  constructor(
    private readonly frame: KernelFrame,
    readonly length: number,
  ) {
    const decoder = new TextDecoder()
    this.records = new Map(
      Array.from(readDirectory(this), (record) => [decoder.decode(record.header.nameBytes), record]),
    )
  }

  /** The package anew each time: its entries would keep what they have read. */
  open(): OpenXmlPackage {
    return new OpenXmlPackage(readZip(this, { limits: LIMITS }))
  }

  subarray(start: number, end: number): Uint8Array {
    const read = this.frame.imports.office_pptx_blob?.read_source as ReadSource | undefined
    if (!read) throw new KernelFailure('NotSupported', 'The host offers no way to read the presentation.')
    const bytes = new Uint8Array(Math.max(0, Math.min(end, this.length) - start))
    const { memory } = this.frame
    const piece = memory.alloc(Math.min(PIECE, bytes.length))
    try {
      for (let at = 0; at < bytes.length;) {
        const length = Math.min(PIECE, bytes.length - at)
        const count = read(start + at, piece, length)
        if (count <= 0 || count > length) {
          throw new KernelFailure('InvalidPackage', 'The presentation could not be read to its end.')
        }
        bytes.set(memory.view(piece, count), at)
        at += count
      }
    } finally {
      memory.dealloc(piece)
    }
    return bytes
  }

  /** Where an entry stands that is stored as it is; nothing of it is read. */
  readonly findRange = ({ name }: ZipEntry): SourceRange | undefined => {
    const record = this.records.get(name)
    if (!record || record.method !== 0) return undefined
    const header = this.subarray(record.start, record.start + 30)
    const view = new DataView(header.buffer)
    const start = record.start + 30 + view.getUint16(26, true) + view.getUint16(28, true)
    return { start, end: start + record.packedSize }
  }
}
