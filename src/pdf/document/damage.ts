import { workInSlices } from '@/core/artifacts'
import { isWholeDeflated } from './deflated'

/** Bytes before the data that say what it is. */
const LONGEST_HEAD = 0x8000

const DEFLATED = /\/(?:Filter|F)\s*\[?\s*\/(?:FlateDecode|Fl)\b/

/**
 * Whether packed data of a PDF can't be unpacked to its end, so that words or pictures are missing. Wrong checksums are
 * no sign: many programs write them. The data of encrypted files tells nothing.
 */
export async function isDamagedPdf(bytes: Uint8Array): Promise<boolean> {
  const checking = findDamage(bytes)
  let state = checking.next()
  await workInSlices(() => !state.done && !(state = checking.next()).done)
  return !!state.value
}

function* findDamage(bytes: Uint8Array): Generator<void, boolean> {
  const latin1 = (from: number, to: number) => String.fromCharCode(...bytes.subarray(from, to))
  let before = 0
  for (let at = indexOf(bytes, 'stream', 0); at >= 0; at = indexOf(bytes, 'stream', at)) {
    const head = latin1(Math.max(before, at - LONGEST_HEAD), at)
    const dict = head.slice(head.lastIndexOf('obj'))
    at += 6
    if (!/^obj\s*<<[^]*>>\s*$/.test(dict)) continue
    const start = at + /^ *(?:\r?\n|\r)?/.exec(latin1(at, at + 8))![0].length
    const stated = start + Number(/\/Length\s+(\d+)(?!\s+\d+\s+R|\d)/.exec(dict)?.[1] ?? NaN)
    const isStatedRight = /^\s*endstream/.test(latin1(stated, stated + 12))
    const end = isStatedRight ? stated : indexOf(bytes, 'endstream', start)
    // Of a file that was cut off the last one has no end.
    const data = bytes.subarray(start, end < 0 ? bytes.length : end)
    if (DEFLATED.test(dict) && !(yield* isWholeDeflated(data))) return true
    before = at = start + data.length + 'endstream'.length
    yield
  }
  return false
}

function indexOf(bytes: Uint8Array, word: string, from: number): number {
  const first = word.charCodeAt(0)
  for (let at = bytes.indexOf(first, from); at >= 0; at = bytes.indexOf(first, at + 1)) {
    let index = 1
    while (index < word.length && bytes[at + index] === word.charCodeAt(index)) index++
    if (index === word.length) return at
  }
  return -1
}
