/*
 * Finds the annotations that the regions are meant for, widens that set, then takes its members
 * out of the page lists, the form and the file. The set of object numbers is shared by all steps
 * and has to be complete before the first list is rewritten. Annotations without an object of
 * their own are tracked by identity and only leave their page's list.
 */
import { type Box, type PdfFile, PdfRef, type PdfValue } from '@/kernels/pdf-core'
import { isHidden } from '../form/fields'
import type { PdfSource } from '../source'
import { isMeant } from './meant'

/** Removes annotations, links and form fields under the regions, with all that belongs to them. */
export function removeAnnotations(source: PdfSource, regionsOf: ReadonlyMap<number, readonly Box[]>): void {
  const { file, pages } = source
  const gone = new Set<number>()
  /** Annotations that stand in their page's list, not in objects of their own. */
  const goneWithin = new Set<PdfValue>()
  const all = pages.flatMap((page) => file.list(page.dict.raw('Annots')))
  for (const [pageNumber, regions] of regionsOf) {
    for (const entry of file.list(pages[pageNumber - 1]!.dict.raw('Annots'))) {
      const annotation = file.dict(entry)
      if (!annotation || !isMeant(file, pageNumber, regions, annotation)) continue
      if (entry instanceof PdfRef) gone.add(entry.number)
      else goneWithin.add(entry)
    }
  }
  // Nobody sees the values of fields whose other places are hidden.
  for (const number of gone) {
    // Numbers added below are visited by this same loop, as a set's iteration reaches entries
    // added during it.
    const field = file.dict(file.dict(new PdfRef(number))?.raw('Parent'))
    const left = file.list(field?.raw('Kids')).filter((kid) => kid instanceof PdfRef && !gone.has(kid.number))
    const dicts = left.map((kid) => file.dict(kid))
    // A kid with its own T is a field of its own, so it keeps its siblings from being swept along.
    if (dicts.every((dict) => dict && !dict.has('T') && isHidden(file, dict))) {
      for (const kid of left) gone.add((kid as PdfRef).number)
    }
  }
  // Answers and pop-up windows go with what they belong to, and answers to these too.
  for (let before = -1; before !== gone.size;) {
    // Rounds go on until one adds nothing, since an answer may be listed before the annotation it
    // belongs to.
    before = gone.size
    for (const entry of all) {
      if (!(entry instanceof PdfRef) || gone.has(entry.number)) continue
      const dict = file.dict(entry)
      // In an entry with FT, Parent leads up the field tree and not to an owner, so it isn't
      // followed.
      const owners = ['IRT', 'Parent'].map((key) => (key === 'Parent' && dict?.has('FT') ? null : dict?.raw(key)))
      const isWidget = file.name(dict?.raw('Subtype')) === 'Widget'
      if (!isWidget && owners.some((owner) => owner instanceof PdfRef && gone.has(owner.number))) gone.add(entry.number)
    }
  }
  if (!gone.size && !goneWithin.size) return
  const isLeft = (entry: PdfValue) => !(entry instanceof PdfRef ? gone.has(entry.number) : goneWithin.has(entry))
  for (const page of pages) {
    const entries = file.list(page.dict.raw('Annots'))
    if (!page.ref || entries.every(isLeft)) continue
    file.set(page.ref, file.dict(page.ref)!.copy({ Annots: entries.filter(isLeft) }))
  }
  pruneForm(file, gone)
  for (const number of gone) file.remove(new PdfRef(number))
}

/** Fields without a place left go with their values. */
function pruneForm(file: PdfFile, gone: ReadonlySet<number>): void {
  const root = file.trailer.raw('Root')
  const place = file.catalog.raw('AcroForm')
  const form = file.dict(place)
  if (!form || !(root instanceof PdfRef)) return
  const seen = new Set<number>()
  let isChanged = false
  const prune = (entries: readonly PdfValue[]): PdfValue[] =>
    entries.filter((entry) => {
      // A number seen before is kept without descending again, which ends loops in the field tree.
      if (!(entry instanceof PdfRef) || seen.has(entry.number)) return true
      seen.add(entry.number)
      const field = file.dict(entry)
      const kids = file.list(field?.raw('Kids'))
      if (!field || !kids.length) {
        if (gone.has(entry.number)) isChanged = true
        return !gone.has(entry.number)
      }
      const left = prune(kids)
      // With kids 5 and 6 and only 5 gone, the field gets Kids with 6 alone; with both gone it is
      // removed, and its own parent loses it in turn.
      if (left.length === kids.length) return true
      if (left.length) file.set(entry, field.copy({ Kids: left }))
      else file.remove(entry)
      return left.length > 0
    })
  const fields = prune(file.list(form.raw('Fields')))
  if (!isChanged) return
  const own = form.copy({ Fields: fields })
  // The form is either an object of its own or written within the catalogue, which then has to be
  // rewritten instead.
  if (place instanceof PdfRef) file.set(place, own)
  else file.set(root, file.catalog.copy({ AcroForm: own }))
}
