import { KernelFailure } from '@/kernels/frame'

const MIB = 2 ** 20

/** Refuses media that no document should hold. Scans in TIFF may be larger than others. */
export function checkMediaSize(bytes: number, mimeType: string): void {
  const limit = mimeType === 'image/tiff' ? 128 : 50
  if (bytes > limit * MIB) throw new KernelFailure('LimitExceeded', `The file is larger than ${limit} MiB.`, { limit })
}

/** Refuses packages that neither this nor another program could keep in memory. */
export function checkPackageSize(bytes: number): void {
  if (bytes > 200 * MIB)
    throw new KernelFailure('LimitExceeded', 'The document is larger than 200 MiB.', { limit: 200 })
}

/** A medium as it was registered. */
export interface MediaRecord {
  readonly bytes: Uint8Array
  readonly mimeType: string
  readonly fileName?: string
  /** A picture's own size in pixels. */
  readonly size?: { readonly width: number; readonly height: number }
  /** A picture of it that every program can show. */
  readonly preview?: { readonly bytes: Uint8Array; readonly mimeType: string }
}
