import { PdfFile } from './file'
import { isDict, isList, PdfRef, PdfStream, type PdfValue } from './objects'
import { writeRevision } from './writer'
import type { PdfXref } from './xref'

const isSame = (now: ReturnType<PdfXref['get']>, before: ReturnType<PdfXref['get']>) =>
  now?.kind === before?.kind && now?.offset === before?.offset && now?.generation === before?.generation

/** What only readers of the file's own structure need. */
const isStructure = (value: PdfValue) =>
  value instanceof PdfStream &&
  /^(?:XRef|ObjStm)$/.test((value.dict.raw('Type') as { text?: string } | null)?.text ?? '')

/**
 * The file with one revision in the place of all behind its first `start` bytes: what was written and taken out again in
 * between stands in none. The bytes as they are where that can't be done.
 */
export function joinRevisions(bytes: Uint8Array, start: number, password: string, now: number): Uint8Array {
  const [file, before] = [bytes, bytes.subarray(0, start)].map((part) => new PdfFile(part, password)) as [
    PdfFile,
    PdfFile,
  ]
  if (file.isRepaired || before.isRepaired || file.isLocked) return bytes
  const added = new Map<number, PdfValue>()
  const queue: PdfValue[] = []
  for (let number = 1; number < file.structure.xref.size; number++) {
    if (isSame(file.structure.xref.get(number), before.structure.xref.get(number))) continue
    const value = file.has(number) ? file.fetch(number) : null
    if (isStructure(value)) continue
    if (!before.has(number)) added.set(number, value)
    else {
      before.set(new PdfRef(number), value)
      queue.push(value)
    }
  }
  for (const key of ['Root', 'Info', 'Encrypt']) {
    const value = file.trailer.raw(key)
    before.trailer.entries.set(key, value)
    queue.push(value)
  }
  // New objects that nothing leads to any more are what was taken out again.
  while (queue.length > 0) {
    const value = queue.pop()!
    if (value instanceof PdfRef) {
      const target = added.get(value.number)
      if (!target) continue
      added.delete(value.number)
      before.set(value, target)
      queue.push(target)
    } else if (isList(value)) queue.push(...value)
    else if (value instanceof PdfStream) queue.push(...value.dict.entries.values())
    else if (isDict(value)) queue.push(...value.entries.values())
  }
  return writeRevision(before, now)
}
