/*
 * Copies a byte array to the host through one reused buffer in kernel memory. The sink is emptied
 * first, then filled at rising offsets, with the total reported after each accepted write.
 */
import { KernelFailure, type KernelFrame } from '@/kernels/frame'

const PIECE = 2 ** 20

/** Hands bytes to the host piece by piece, through its sink. */
export function writeToSink(frame: KernelFrame, bytes: Uint8Array, report: (written: number) => void): void {
  const { compact_sink_write: write, compact_sink_truncate: truncate } = frame.imports.env ?? {}
  if (!write || !truncate) throw new KernelFailure('NotSupported', 'The host offers no way to take the bytes.')
  const offset = frame.memory.alloc(Math.min(PIECE, bytes.length))
  try {
    if ((truncate as (length: number) => number)(0) === -1) throw refused()
    for (let at = 0; at < bytes.length;) {
      const piece = bytes.subarray(at, at + PIECE)
      frame.memory.view(offset, piece.length).set(piece)
      const count = (write as (at: number, from: number, length: number) => number)(at, offset, piece.length)
      if (count <= 0 || count > piece.length) throw refused()
      // The host may take less than it was offered: if it takes 1000 bytes of a full piece, the
      // next one begins at byte 1000.
      at += count
      report(at)
    }
  } finally {
    frame.memory.dealloc(offset)
  }
}

const refused = () => new KernelFailure('SinkUnavailable', 'The host could not take the bytes.')
