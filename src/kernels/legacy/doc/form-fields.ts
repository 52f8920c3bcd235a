import type { FormFieldFacts } from '../document/form-field'
import { utf16, viewOf } from './file'

const KINDS = ['text', 'check', 'list'] as const
/** Stands for a result that is the usual one. */
const NO_RESULT = 25

/** What a field to fill in is like. Nothing where the data don't hold together. */
export function readFormField(data: Uint8Array, location: number): FormFieldFacts | undefined {
  if (location < 0 || location + 6 > data.length) return undefined
  const view = viewOf(data)
  const end = Math.min(data.length, location + view.getUint32(location, true))
  let at = location + view.getUint16(location + 4, true)
  if (at + 10 > end || view.getUint32(at, true) !== 0xffffffff) return undefined
  const bits = view.getUint16(at + 4, true)
  const [longest, size] = [view.getUint16(at + 6, true), view.getUint16(at + 8, true)]
  at += 10
  const number = () => {
    const value = at + 2 <= end ? view.getUint16(at, true) : 0
    at += 2
    return value
  }
  const text = (hasEnd = true) => {
    const length = number() * 2
    const found = utf16(data.subarray(at, Math.min(at + length, end)))
    at += length + (hasEnd ? 2 : 0)
    return found
  }
  const kind = KINDS[bits & 3]
  if (!kind) return undefined
  const result = (bits >> 2) & 31
  const name = text()
  const own = kind === 'text' ? { text: text() } : { usual: number() }
  const [format, help, status] = [text(), text(), text()]
  // Macros, which aren't run.
  text()
  text()
  const entries: string[] = []
  if (kind === 'list' && number() === 0xffff) {
    const [count] = [number(), number()]
    for (let index = 0; index < count! && at < end; index++) entries.push(text(false))
  }
  return {
    kind,
    name,
    isLocked: (bits & 0x200) !== 0,
    isCalculatedOnExit: (bits & 0x4000) !== 0,
    ...(bits & 0x80 && { help }),
    ...(bits & 0x100 && { status }),
    ...(result !== NO_RESULT && kind !== 'text' && { result }),
    ...own,
    ...(bits & 0x400 && { size }),
    ...(kind === 'text' && { type: (bits >> 11) & 7, format, longest }),
    ...(kind === 'list' && { entries }),
  }
}
