/*
 * Builds a new flat page tree from chosen page numbers and adapts what refers to pages:
 * annotations, form fields, named places, outline and labels. It first notes which page objects
 * stay, then takes the pages one by one, and only then removes the others. Taking a page also
 * collects copied and unnumbered form fields, which the form needs afterwards. Page objects are
 * changed in the given file, while the catalog's new values are returned for the caller to put in.
 */
import { copyFields } from './copied-fields'
import { Destinations, treeEntries } from './destinations'
import type { PdfFile } from './file'
import { isDict, isName, latin1Bytes, PdfDict, PdfName, PdfRef, PdfString, type PdfValue } from './objects'
import { pageContent } from './page-content'
import { pageEntry, type PdfPage } from './pages'
import { textOf } from './strings'
import { usedResources } from './used-resources'

/** What the catalog says of pages that were put into another order; null for what is gone. */
export interface ArrangedPages {
  readonly Pages: PdfRef
  readonly PageLabels: PdfValue
  readonly AcroForm: PdfValue
  /** Named places, which belong into the catalog's names. */
  readonly Dests: PdfValue
  readonly Outlines: PdfValue
}

/**
 * Makes a list of pages the file's pages; one that is named twice is copied. Links, fields and outline entries of pages
 * that are gone go too. `pageKeys` tells what a page keeps, which is everything unless given.
 */
export const arrangePages = (
  file: PdfFile,
  pages: readonly PdfPage[],
  numbers: readonly number[],
  pageKeys?: readonly string[],
): ArrangedPages => new Arrangement(file, pages, numbers, pageKeys).run()

/**
 * Meant for a single `run`: the sets and lists below fill up on the way and are never emptied.
 */
class Arrangement {
  private readonly destinations: Destinations
  /**
   * Added empty at the start, because each page names it as its parent before the list of pages is
   * known.
   */
  private readonly root: PdfRef
  /** Numbers of the page objects that are in the new file. */
  private readonly kept = new Set<number>()
  /** The lists of drawings that pages had which are gone. */
  private readonly lost = new Set<PdfValue>()
  /** Form fields that pages held without a number, to be listed in their form. */
  private readonly unlisted: { ref: PdfRef; dict: PdfDict }[] = []
  /** Of each page that is taken once more: the copies of its form fields, by the numbers of the first ones. */
  private readonly copiedFields: ReadonlyMap<number, PdfRef>[] = []

  constructor(
    private readonly file: PdfFile,
    private readonly pages: readonly PdfPage[],
    private readonly numbers: readonly number[],
    private readonly pageKeys: readonly string[] | undefined,
  ) {
    this.destinations = new Destinations(this.file, this.pages)
    this.root = this.file.add(new PdfDict())
  }

  run(): ArrangedPages {
    const { file, numbers } = this
    const labels = this.pageLabels()
    const outlines = this.catalogDict('Outlines')
    // Page numbers begin at 1. This set must be complete before the first page is taken, since a
    // link may lead to a page that comes later in the list.
    for (const number of numbers) {
      const { ref } = this.pages[number - 1]!
      if (ref) this.kept.add(ref.number)
    }
    for (const page of this.pages) {
      if (!page.ref || !this.kept.has(page.ref.number)) for (const list of this.drawingLists(page)) this.lost.add(list)
    }
    const taken = new Set<number>()
    // For the numbers 2, 1, 2 the first two pages keep their objects and the last one gets a new
    // object.
    const refs = numbers.map((number) => {
      const isCopy = taken.has(number)
      taken.add(number)
      return this.takePage(number, isCopy)
    })
    for (const { ref } of this.pages) if (ref && !this.kept.has(ref.number)) file.remove(ref)
    // The tree has one level, so the count of pages is the count of kids.
    file.set(this.root, PdfDict.of({ Type: PdfName.of('Pages'), Kids: refs, Count: refs.length }))
    // Has to come after the pages, which fill `unlisted` and `copiedFields`.
    const form = this.form()
    const names = this.names()
    return {
      Pages: this.root,
      PageLabels: labels ? PdfDict.of({ Nums: labels }) : null,
      AcroForm: form ? file.add(form) : null,
      Dests: names.length ? PdfDict.of({ Names: names }) : null,
      Outlines: (outlines && this.outline(outlines)) ?? null,
    }
  }

  private catalogDict(key: string): PdfDict | undefined {
    return this.file.dict(this.file.catalog.raw(key))
  }

  /** Where a page's drawings are listed: numbers of objects, or what is no object of its own. */
  private drawingLists(page: PdfPage): PdfValue[] {
    const resources = pageEntry(page, 'Resources')
    const kinds = ['XObject', 'Pattern'].map((kind) => this.file.dict(resources)?.raw(kind) ?? null)
    const lists = kinds.filter((list) => this.file.dict(list)?.entries.size)
    // References become numbers because two references to one object may be different instances; a
    // direct dictionary is compared by identity. The resources are named along with their lists,
    // as pages may share either. Pages without drawings give nothing.
    return lists.length ? [resources, ...lists].map((list) => (list instanceof PdfRef ? list.number : list)) : []
  }

  private takePage(number: number, isCopy: boolean): PdfRef {
    const { file } = this
    const page = this.pages[number - 1]!
    const ref = isCopy || !page.ref ? file.add(new PdfDict()) : page.ref
    const dict = new PdfDict()
    // Inherited entries are written into the page itself, because the nodes that they came from
    // are no longer its parents.
    for (const key of this.pageKeys ?? new Set([...page.inherited.entries.keys(), ...page.dict.entries.keys()])) {
      const value = pageEntry(page, key)
      if (value !== null) dict.entries.set(key, value)
    }
    // A list that pages share would keep the pictures of those that are gone.
    if (this.drawingLists(page).some((list) => this.lost.has(list))) {
      // The narrowed resources go to this page only; the shared dictionary isn't changed here.
      const resources = file.dict(pageEntry(page, 'Resources'))!
      dict.entries.set('Resources', usedResources(file, pageContent(file, page.dict), resources))
    }
    // Replaces the old parent that the loop above may have copied.
    dict.entries.set('Parent', this.root)
    /** The page's own annotations, by the numbers that they had; and those of them that are new. */
    const own = new Map<number, PdfRef>()
    const added: PdfRef[] = []
    const fields = new Map<number, PdfRef>()
    // Reads the page's own list whatever `pageKeys` says, so annotations stay even when that
    // leaves out Annots.
    const annotations = file.list(page.dict.raw('Annots')).flatMap((entry) => {
      const annotation = file.get(entry)
      if (!isDict(annotation)) return []
      const target = isName(annotation.raw('Subtype'), 'Link') ? this.destinations.target(annotation) : undefined
      // A link without a target in the document stays. One whose target has no page, or a page
      // that is gone, is dropped.
      if (target && (target.page === undefined || !this.kept.has(target.page))) return []
      const taken = annotation.copy({ ...this.destinations.steadyEntries(annotation), P: ref })
      // On the first taking an annotation keeps its number, so references to it from fields and
      // other annotations still hold. A direct one has no number and gets a new object even then.
      if (entry instanceof PdfRef && !isCopy) {
        file.set(entry, taken)
        own.set(entry.number, entry)
        return [entry]
      }
      // The name and the key into the structure tree identify one annotation, so a copy goes
      // without them.
      const copy = file.add(taken.copy({ NM: undefined, StructParent: undefined }))
      added.push(copy)
      if (entry instanceof PdfRef) own.set(entry.number, copy)
      if (isName(taken.raw('Subtype'), 'Widget')) {
        // A numbered widget gets here only on a copied page; its field is copied later in `form`.
        if (entry instanceof PdfRef) fields.set(entry.number, copy)
        else this.unlisted.push({ ref: copy, dict: taken })
      }
      return [copy]
    })
    if (fields.size) this.copiedFields.push(fields)
    // A copied answer belongs to the copied comment.
    for (const copy of added) {
      // This takes a second pass, because an answer may be listed before its comment. If comment
      // 12 and answer 13 became 40 and 41, the IRT of 41 changes from 12 to 40. A link to
      // something that isn't on this page is left out.
      const annotation = file.dict(copy)!
      const ownOf = (key: string) => {
        const to = annotation.raw(key)
        return to instanceof PdfRef ? own.get(to.number) : undefined
      }
      const IRT = ownOf('IRT')
      const isWindow = isName(annotation.raw('Subtype'), 'Popup')
      // RT says how an answer relates to its IRT and means nothing without it. Parent changes for
      // popups only: in a widget it names the form field.
      const links = { IRT, Popup: ownOf('Popup'), ...(!IRT && { RT: undefined }) }
      file.set(copy, annotation.copy({ ...links, ...(isWindow && { Parent: ownOf('Parent') }) }))
    }
    // Without annotations left, the old list that came along with the page's entries must go.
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
    // Numbers of the widgets that are on a taken page, first ones and copies alike; `prune` keeps
    // a field without kids only if it is among them.
    const shown = new Set<number>()
    for (const number of this.numbers) {
      for (const entry of file.list(this.pages[number - 1]!.dict.raw('Annots'))) {
        if (entry instanceof PdfRef) shown.add(entry.number)
      }
    }
    for (const { ref } of this.unlisted) shown.add(ref.number)
    for (const copies of this.copiedFields) for (const ref of copies.values()) shown.add(ref.number)
    const names = new Set(file.list(form.raw('Fields')).map((field) => textOf(file.get(file.dict(field)?.raw('T')))))
    const copied = this.copiedFields.map((widgets) => {
      // Each copied page gets a group name that no top field has. If the form has Copy2 already,
      // the first copied page gets Copy3 and the next one Copy4.
      let number = 2
      while (names.has(`Copy${number}`)) number++
      const name = `Copy${number}`
      names.add(name)
      return copyFields(file, widgets, name)
    })
    const top = copied.map(({ group }) => group)
    for (const { ref, dict } of this.unlisted) {
      const parent = dict.raw('Parent')
      const field = parent instanceof PdfRef ? file.dict(parent) : undefined
      // A widget whose parent can be found joins that field's kids; otherwise it becomes a field
      // at the top.
      if (parent instanceof PdfRef && field)
        file.set(parent, field.copy({ Kids: [...file.list(field.raw('Kids')), ref] }))
      else top.push(ref)
    }
    // Shared by all levels, so a field listed twice is kept once and a loop among kids ends. The
    // calculation order below uses it too.
    const seen = new Set<number>()
    const prune = (entries: readonly PdfValue[]): PdfValue[] =>
      entries.filter((entry) => {
        if (!(entry instanceof PdfRef) || seen.has(entry.number)) return false
        seen.add(entry.number)
        const field = file.dict(entry)
        const kids = file.list(field?.raw('Kids'))
        if (!field || !kids.length) return shown.has(entry.number)
        // Kids are pruned first, because a field with kids lives only as long as one of them does.
        const left = prune(kids)
        file.set(entry, field.copy({ Kids: left }))
        return left.length > 0
      })
    const fields = prune([...file.list(form.raw('Fields')), ...top])
    if (!fields.length) return undefined
    const calculated = file.list(form.raw('CO')).filter((entry) => entry instanceof PdfRef)
    // Copies follow the first ones in the same order: with 5, 7 calculated and copied as 50, 70,
    // the order is 5, 7, 50, 70. Fields that `prune` never reached are left out.
    const order = [
      ...calculated,
      ...copied.flatMap(({ copies }) => calculated.flatMap(({ number }) => copies.get(number) ?? [])),
    ].filter(({ number }) => seen.has(number))
    // XFA is a second description of the form, which could still name fields that are gone.
    return form.copy({ Fields: fields, XFA: undefined, SigFlags: undefined, CO: order.length ? order : undefined })
  }

  private names(): PdfValue[] {
    const named = [...this.destinations.names].filter(([, value]) => {
      const page = this.destinations.page(value)
      return page !== undefined && this.kept.has(page)
    })
    // Names and values alternate in one list. PDF readers search it by order, so it must be sorted
    // by name.
    return named
      .toSorted(([a], [b]) => (a < b ? -1 : 1))
      .flatMap(([name, value]) => [new PdfString(latin1Bytes(name)), this.destinations.steady(value)])
  }

  /** The outline without entries that lead nowhere, unless they hold others. */
  private outline(outlines: PdfDict): PdfRef | undefined {
    const { file } = this
    // Ends the walk when entries lead back to one that was visited.
    const seen = new Set<number>()
    // Builds one level and those below it. `count` is the number of entries that show at this
    // level, with those under open entries included.
    const build = (first: PdfValue, parent: PdfRef): { refs: PdfRef[]; count: number } => {
      const refs: PdfRef[] = []
      let count = 0
      for (let at = first; at instanceof PdfRef && !seen.has(at.number);) {
        seen.add(at.number)
        const item = file.dict(at)
        if (!item) break
        const next = item.raw('Next')
        // The number is reserved first, since the entries below need it as their parent.
        const ref = file.add(null)
        const below = build(item.raw('First'), ref)
        const target = this.destinations.target(item)
        // Without a target in the document, an entry lives only if it has an action, such as one
        // that opens a web address.
        const isAlive = target ? target.page !== undefined && this.kept.has(target.page) : item.has('A')
        if (isAlive || below.refs.length) {
          // In an outline a positive Count means open and a negative one closed. An open entry
          // with 3 visible ones below adds 4 to its level; a closed one adds 1.
          const isOpen = (file.number(item.raw('Count')) ?? 0) > 0
          const own = item.copy({
            ...this.destinations.steadyEntries(item),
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
      // Neighbours are linked only now, when it is known which entries are left. The first has no
      // Prev and the last no Next.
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
    // Ranges start at page indexes from 0. They are sorted so that the last one that starts at or
    // before a page is the one that holds it.
    const ranges = treeEntries(file, file.catalog.raw('PageLabels'), 'Nums')
      .flatMap(([start, value]) =>
        typeof start === 'number' ? [{ start, dict: file.dict(value) ?? new PdfDict() }] : [],
      )
      .toSorted((a, b) => a.start - b.start)
    if (!ranges.length) return undefined
    // Each page gets a range of its own, as its neighbours may have changed. With a range from
    // index 4 that counts from 1, page 6 gets 1 + 6 - 1 - 4 = 2. A page before the first range
    // gets its plain number.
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
