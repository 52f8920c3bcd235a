/*
 * Measures parsing and drawing together on a made-up EMF of 2000 spirals with 120 points each.
 */
import type { Benchmarks } from '../../../../tools/bench/benchmark'
import { emf, type EmfRecord, shorts, u32 } from '../metafile.fixture'
import { createMetafileCanvas } from './index'

/** A megabyte of lines as a hand draws them. */
function freehand(): Uint8Array<ArrayBuffer> {
  const records = Array.from({ length: 2000 }, (_, line): EmfRecord => {
    const points = Array.from({ length: 120 }, (__, step) => {
      // The radius grows to 40 * 119 = 4760 round 4800, so coordinates stay between 40 and 9560.
      const angle = (line * 7 + step) / 9
      return [4800 + 40 * step * Math.cos(angle), 4800 + 40 * step * Math.sin(angle)].map(Math.round)
    })
    return [87, [...u32(0, 0, 0, 0, points.length), ...shorts(...points.flat())]]
  })
  return emf([17, u32(8)], [9, u32(9600, 9600)], [11, u32(100, 100)], ...records)
}

export const benchmarks: Benchmarks = {
  'read and draw a free-hand drawing of 1 MB'() {
    // Built outside the returned function, so repeated calls of that don't build it again.
    const bytes = freehand()
    return () => createMetafileCanvas(bytes, { width: 1000, height: 1000 })
  },
}
