import { KernelFailure } from '@/kernels/frame'
import {
  isDict,
  isName,
  latin1Bytes,
  pageEntry,
  PdfDict,
  PdfName,
  PdfRef,
  PdfString,
  type PdfValue,
  writeWhole,
} from '@/kernels/pdf-core'
import { noteChange } from './dates'
import { Destinations, treeEntries } from './destinations'
import { assertAllowed } from './permissions'
import { dropSignatures } from './redact'
import { PdfSource } from './source'

/** What a page keeps; threads, private data and the structure that spans the document stay behind. */
const pageKeys = [
  'Type',
  'Resources',
  'MediaBox',
  'CropBox',
  'BleedBox',
  'TrimBox',
  'ArtBox',
  'Rotate',
  'Contents',
  'Group',
  'Annots',
  'UserUnit',
  'Tabs',
  'Trans',
  'Dur',
  'BoxColorInfo',
  'LastModified',
  'Metadata',
]
const catalogKeys = [
  'Type',
  'Version',
  'Extensions',
  'ViewerPreferences',
  'PageLayout',
  'Lang',
  'Metadata',
  'OCProperties',
  'OutputIntents',
]

/** A new file of some pages, in the order given. */
export function extractPages(source: PdfSource, numbers: readonly number[], now: number): Uint8Array<ArrayBuffer> {
  source.assertUnlocked()
  assertAllowed(source.file, 'extracting pages')
  if (!Array.isArray(numbers) || !numbers.length || !numbers.every((number) => source.pages[number - 1])) {
    throw new KernelFailure('InvalidArgument', `Choose pages from 1 to ${source.pageCount}.`, { path: 'pages' })
  }
  const changed = new PdfSource(source.file.bytes, source.password)
  new Extraction(changed, numbers).run()
  dropSignatures(changed.file)
  noteChange(changed.file, now)
  return writeWhole(changed.file, now)
}

class Extraction {
  private readonly file
  private readonly destinations
  private readonly root
  /** Numbers of the page objects that are in the new file. */
  private readonly kept = new Set<number>()
  /** Copies of form fields on pages that are taken more than once, to be listed in their form. */
  private readonly copies: { ref: PdfRef; dict: PdfDict }[] = []

  constructor(
    private readonly source: PdfSource,
    private readonly numbers: readonly number[],
  ) {
    this.file = source.file
    this.destinations = new Destinations(this.file)
    this.root = this.file.add(new PdfDict())
  }

  run(): void {
    const { file, source, numbers } = this
    const labels = this.pageLabels()
    const outlines = this.catalogDict('Outlines')
    for (const number of numbers) {
      const { ref } = source.pages[number - 1]!
      if (ref) this.kept.add(ref.number)
    }
    const taken = new Set<number>()
    const pages = numbers.map((number) => {
      const isCopy = taken.has(number)
      taken.add(number)
      return this.takePage(number, isCopy)
    })
    for (const { ref } of source.pages) if (ref && !this.kept.has(ref.number)) file.remove(ref)
    file.set(this.root, PdfDict.of({ Type: PdfName.of('Pages'), Kids: pages, Count: pages.length }))

    const old = file.catalog
    const catalog = new PdfDict()
    for (const key of catalogKeys) if (old.has(key)) catalog.entries.set(key, old.raw(key))
    catalog.entries.set('Pages', this.root)
    if (labels) catalog.entries.set('PageLabels', PdfDict.of({ Nums: labels }))
    const form = this.form()
    if (form) catalog.entries.set('AcroForm', file.add(form))
    const names = this.names()
    if (names.length) catalog.entries.set('Names', PdfDict.of({ Dests: PdfDict.of({ Names: names }) }))
    const outline = outlines && this.outline(outlines)
    if (outline) catalog.entries.set('Outlines', outline)
    file.trailer.entries.set('Root', file.add(catalog))
  }

  private catalogDict(key: string): PdfDict | undefined {
    return this.file.dict(this.file.catalog.raw(key))
  }

  private takePage(number: number, isCopy: boolean): PdfRef {
    const { file } = this
    const page = this.source.pages[number - 1]!
    const ref = isCopy || !page.ref ? file.add(new PdfDict()) : page.ref
    const dict = new PdfDict()
    for (const key of pageKeys) {
      const value = pageEntry(page, key)
      if (value !== null) dict.entries.set(key, value)
    }
    dict.entries.set('Parent', this.root)
    const annotations = file.list(page.dict.raw('Annots')).flatMap((entry) => {
      const annotation = file.get(entry)
      if (!isDict(annotation)) return []
      const target = isName(annotation.raw('Subtype'), 'Link') ? this.destinations.target(annotation) : undefined
      if (target && (target.page === undefined || !this.kept.has(target.page))) return []
      const own = annotation.copy({ P: ref, StructParent: undefined })
      if (entry instanceof PdfRef && !isCopy) {
        file.set(entry, own)
        return [entry]
      }
      const copy = file.add(own.copy({ NM: undefined, Popup: undefined, IRT: undefined, RT: undefined }))
      if (isName(own.raw('Subtype'), 'Widget')) this.copies.push({ ref: copy, dict: own })
      return [copy]
    })
    if (annotations.length) dict.entries.set('Annots', annotations)
    else dict.entries.delete('Annots')
    file.set(ref, dict)
    return ref
  }

  /** The form with the fields that still stand on a page. */
  private form(): PdfDict | undefined {
    const { file } = this
    const form = this.catalogDict('AcroForm')
    if (!form) return undefined
    const shown = new Set<number>()
    for (const number of this.numbers) {
      for (const entry of file.list(this.source.pages[number - 1]!.dict.raw('Annots'))) {
        if (entry instanceof PdfRef) shown.add(entry.number)
      }
    }
    for (const { ref } of this.copies) shown.add(ref.number)
    const top: PdfRef[] = []
    for (const { ref, dict } of this.copies) {
      const parent = dict.raw('Parent')
      const field = parent instanceof PdfRef ? file.dict(parent) : undefined
      if (parent instanceof PdfRef && field)
        file.set(parent, field.copy({ Kids: [...file.list(field.raw('Kids')), ref] }))
      else top.push(ref)
    }
    const seen = new Set<number>()
    const prune = (entries: readonly PdfValue[]): PdfValue[] =>
      entries.filter((entry) => {
        if (!(entry instanceof PdfRef) || seen.has(entry.number)) return false
        seen.add(entry.number)
        const field = file.dict(entry)
        const kids = file.list(field?.raw('Kids'))
        if (!field || !kids.length) return shown.has(entry.number)
        const left = prune(kids)
        file.set(entry, field.copy({ Kids: left }))
        return left.length > 0
      })
    const fields = prune([...file.list(form.raw('Fields')), ...top])
    if (!fields.length) return undefined
    const order = file.list(form.raw('CO')).filter((entry) => entry instanceof PdfRef && seen.has(entry.number))
    return form.copy({ Fields: fields, XFA: undefined, SigFlags: undefined, CO: order.length ? order : undefined })
  }

  private names(): PdfValue[] {
    const named = [...this.destinations.names].filter(([, value]) => {
      const page = this.destinations.page(value)
      return page !== undefined && this.kept.has(page)
    })
    return named
      .toSorted(([a], [b]) => (a < b ? -1 : 1))
      .flatMap(([name, value]) => [new PdfString(latin1Bytes(name)), value])
  }

  /** The outline without entries that lead nowhere, unless they hold others. */
  private outline(outlines: PdfDict): PdfRef | undefined {
    const { file } = this
    const seen = new Set<number>()
    const build = (first: PdfValue, parent: PdfRef): { refs: PdfRef[]; count: number } => {
      const refs: PdfRef[] = []
      let count = 0
      for (let at = first; at instanceof PdfRef && !seen.has(at.number);) {
        seen.add(at.number)
        const item = file.dict(at)
        if (!item) break
        const next = item.raw('Next')
        const ref = file.add(null)
        const below = build(item.raw('First'), ref)
        const target = this.destinations.target(item)
        const isAlive = target ? target.page !== undefined && this.kept.has(target.page) : item.has('A')
        if (isAlive || below.refs.length) {
          const isOpen = (file.number(item.raw('Count')) ?? 0) > 0
          const own = item.copy({
            Parent: parent,
            SE: undefined,
            Next: undefined,
            Prev: undefined,
            First: below.refs[0],
            Last: below.refs.at(-1),
            Count: below.refs.length ? (isOpen ? below.count : -below.count) : undefined,
            ...(!isAlive && { Dest: undefined, A: undefined }),
          })
          file.set(ref, own)
          refs.push(ref)
          count += 1 + (isOpen ? below.count : 0)
        }
        at = next
      }
      for (const [index, ref] of refs.entries()) {
        file.set(ref, file.dict(ref)!.copy({ Prev: refs[index - 1], Next: refs[index + 1] }))
      }
      return { refs, count }
    }
    const root = file.add(null)
    const { refs, count } = build(outlines.raw('First'), root)
    if (!refs.length) return undefined
    file.set(root, PdfDict.of({ Type: PdfName.of('Outlines'), First: refs[0]!, Last: refs.at(-1)!, Count: count }))
    return root
  }

  /** Every page keeps the label that it had. */
  private pageLabels(): PdfValue[] | undefined {
    const { file } = this
    const ranges = treeEntries(file, file.catalog.raw('PageLabels'), 'Nums')
      .flatMap(([start, value]) =>
        typeof start === 'number' ? [{ start, dict: file.dict(value) ?? new PdfDict() }] : [],
      )
      .toSorted((a, b) => a.start - b.start)
    if (!ranges.length) return undefined
    return this.numbers.flatMap((number, index) => {
      const range = ranges.findLast(({ start }) => start <= number - 1)
      const first = file.number(range?.dict.raw('St')) ?? 1
      const label = (range?.dict ?? PdfDict.of({ S: PdfName.of('D') })).copy({
        St: first + number - 1 - (range?.start ?? 0),
      })
      return [index, label]
    })
  }
}
