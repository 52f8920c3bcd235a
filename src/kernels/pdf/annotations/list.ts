/*
 * Collects the annotations of a PDF page by page and turns those meant for a list into plain
 * records. annotationRecords goes through the stored entries twice: first through all of them, to
 * learn which one answers which and which are done, then through the listed ones to build the
 * result. The first pass needs the notes of state as well, because they never become records
 * themselves but decide the `done` of their parent.
 */
import {
  isDict,
  isoDate,
  type NormalizedRect,
  PageGeometry,
  type PdfDict,
  type PdfFile,
  PdfRef,
  readBox,
  textOf,
  isAllowed,
} from '@/kernels/pdf-core'
import { hexColor, toRgb } from '../form/default-appearance'
import type { PdfSource } from '../source'

export interface AnnotationRecord {
  readonly id: string
  readonly type: string
  readonly pageNumber: number
  readonly rect: NormalizedRect
  readonly parentId?: string
  readonly contents: string
  readonly author: string
  readonly subject: string
  readonly date: string
  readonly color?: string
  readonly done: boolean
  readonly editable: boolean
}

/** One annotation as the file has it. */
export interface StoredAnnotation {
  readonly ref: PdfRef | undefined
  readonly dict: PdfDict
  readonly pageNumber: number
  readonly type: string
}

/** Kinds without a text of their own. */
const silent = new Set(['Link', 'Screen', 'Movie', 'Sound', 'RichMedia', '3D', 'PrinterMark', 'TrapNet', 'Watermark'])

/** A note that only says how its parent was judged. */
export const isStateNote = (file: PdfFile, dict: PdfDict): boolean =>
  textOf(file.get(dict.raw('StateModel'))) !== '' || textOf(file.get(dict.raw('State'))) !== ''

/** All annotations, page by page in the order of the page's list. */
export function storedAnnotations({ file, pages }: PdfSource): StoredAnnotation[] {
  return pages.flatMap((page, index) =>
    file.list(page.dict.raw('Annots')).flatMap((entry) => {
      const dict = file.get(entry)
      if (!isDict(dict)) return []
      const type = file.name(dict.raw('Subtype')) ?? ''
      // An annotation written directly into the page's list has no reference. It is still listed,
      // but can't be a parent or a reply and is never editable.
      return [{ ref: entry instanceof PdfRef ? entry : undefined, dict, pageNumber: index + 1, type }]
    }),
  )
}

/** Without form fields, pop-up windows and notes of state. */
export const isListed = (file: PdfFile, { dict, type }: StoredAnnotation): boolean =>
  type !== 'Widget' && type !== 'Popup' && !isStateNote(file, dict)

export function annotationRecords(source: PdfSource): AnnotationRecord[] {
  const { file, pages } = source
  const all = storedAnnotations(source)
  const listed = all.filter((entry) => isListed(file, entry))
  const parents = new Map<string, string>()
  // Only listed annotations count as parents, so a reply to a form field or a pop-up window
  // becomes a record without a parent.
  const known = new Set(listed.flatMap(({ ref }) => (ref ? [ref.id] : [])))
  const done = new Map<string, boolean>()
  for (const { ref, dict, type } of all) {
    const answered = dict.raw('IRT')
    if (!(answered instanceof PdfRef)) continue
    // The generation comes from the file and not from IRT, so that answers naming different
    // generations of one object share a key.
    const parent = new PdfRef(answered.number, file.generation(answered.number)).id
    if (isStateNote(file, dict)) {
      if (textOf(file.get(dict.raw('StateModel'))) !== 'Marked') {
        // A later note replaces an earlier one: Completed followed by any other state gives false
        // again.
        done.set(parent, textOf(file.get(dict.raw('State'))) === 'Completed')
      }
    } else if (ref && type !== 'Popup' && known.has(parent)) parents.set(ref.id, parent)
  }
  // Walks up the parents until there is none or one comes twice. With A answering B and B
  // answering A, both lose their parent, and so does a C that answers A; whoever builds a tree
  // from the records can rely on it ending.
  const goesInCircle = (id: string) => {
    const seen = new Set<string>()
    for (let at: string | undefined = id; at !== undefined; at = parents.get(at)) {
      if (seen.has(at)) return true
      seen.add(at)
    }
    return false
  }
  const isOpen = isAllowed(file, 'editing comments')
  const geometries = new Map<number, PageGeometry>()
  return listed.map(({ ref, dict, pageNumber, type }, index) => {
    // The index counts through the whole list and not through the page, so these ids differ from
    // each other, but they shift when an earlier annotation is added or removed.
    const id = ref?.id ?? `p${pageNumber}-${index}`
    let geometry = geometries.get(pageNumber)
    if (!geometry) geometries.set(pageNumber, (geometry = new PageGeometry(file, pages[pageNumber - 1]!)))
    const text = (key: string) => textOf(file.get(dict.raw(key)))
    const parts = file.list(dict.raw('C')).map((part) => file.number(part) ?? 0)
    const rgb = toRgb(parts)
    const parentId = parents.get(id)
    // Bits 64 (read-only) and 128 (locked) each rule out editing: flags of 132 contain 128 and
    // block it, while 4 alone does not.
    const flags = file.number(dict.raw('F')) ?? 0
    return {
      id,
      type,
      pageNumber,
      rect: geometry.normalize(readBox(file, dict.raw('Rect')) ?? [0, 0, 0, 0]),
      ...(parentId !== undefined && !goesInCircle(id) && { parentId }),
      contents: text('Contents'),
      author: text('T'),
      subject: text('Subj'),
      date: isoDate(file.get(dict.raw('M'))) || isoDate(file.get(dict.raw('CreationDate'))),
      ...(rgb && { color: hexColor(rgb) }),
      done: done.get(id) ?? false,
      editable: isOpen && ref !== undefined && !silent.has(type) && (flags & (64 | 128)) === 0,
    }
  })
}
