/*
 * Cleans the places outside of page content that can still show what was taken out: resources,
 * glyph drawings, structure, forms, attachments, titles and metadata. The exported functions don't
 * call one another; they change the `PdfFile` in place, mostly by setting a changed copy under the
 * old reference. Arguments tell some of them what was lost, as object numbers, content marks or
 * words. Those that read page content need the pages rewritten first. Walks through the file's
 * trees are bounded by a depth or a set of seen numbers, since a broken document may point back
 * into itself.
 */
import { KernelFailure } from '@/kernels/frame'
import {
  drawingNames,
  glyphDrawings,
  isDict,
  isList,
  isName,
  latin1Bytes,
  deflate,
  pageContent,
  pageEntry,
  PdfDict,
  type PdfFile,
  PdfName,
  PdfRef,
  PdfStream,
  PdfString,
  type PdfValue,
  readContent,
  textOf,
  textString,
  usedResources,
} from '@/kernels/pdf-core'
import type { PdfSource } from '../source'

/**
 * Used in three ways: `silenceStructure` strikes these entries, `pruneResources` looks for them in
 * property lists, and `hideInDescriptions` searches their text.
 */
const spoken = ['ActualText', 'Alt', 'E', 'T']

/** Words in the document's structure that stand for content that lost something. */
export function silenceStructure(file: PdfFile, marked: ReadonlyMap<number, ReadonlySet<number>>): void {
  const root = file.catalog.raw('StructTreeRoot')
  const seen = new Set<number>()
  // Tells whether a value leads to a mark that lost content. A bare number is a mark, and means
  // something only together with the object number of its page, which comes from the nearest `Pg`
  // above. With `K` [0 3] under page object 12 and `marked` holding 3 for 12, the 0 misses and the
  // 3 hits, so the element loses its words.
  const visit = (value: PdfValue, page: number | undefined, depth: number): boolean => {
    if (depth > 200) return false
    if (typeof value === 'number') return page !== undefined && (marked.get(page)?.has(value) ?? false)
    if (value instanceof PdfRef) {
      if (seen.has(value.number)) return false
      seen.add(value.number)
    }
    const found = file.get(value)
    // `map` visits all entries before `some` looks at the answers. `some` alone would stop at the
    // first hit, and later entries would keep their words.
    if (isList(found)) return found.map((entry) => visit(entry, page, depth + 1)).some(Boolean)
    if (!isDict(found)) return false
    const own = found.raw('Pg')
    const current = own instanceof PdfRef ? own.number : page
    // Such an entry names its mark in `MCID` and may lie on another page than its parent, which
    // `current` already takes into account.
    if (isName(found.raw('Type'), 'MCR')) return visit(file.get(found.raw('MCID')), current, depth + 1)
    const isHit = visit(found.raw('K'), current, depth + 1)
    // A hit is passed upwards, so elements further up lose their words too: those may describe the
    // whole, with the lost part in it.
    if (isHit && value instanceof PdfRef && spoken.some((key) => found.has(key))) {
      file.set(value, found.copy(Object.fromEntries(spoken.map((key) => [key, undefined]))))
    }
    return isHit
  }
  visit(root, undefined, 0)
}

/** Strikes what isn't drawn any more from the resources of all pages that still list it. */
export function pruneResources(
  source: PdfSource,
  replaced: ReadonlySet<number>,
  isRewritten: (page: number) => boolean,
): void {
  const { file, pages } = source
  const isReplaced = (value: PdfValue) => value instanceof PdfRef && replaced.has(value.number)
  // Whether resources, or those of drawings nested in them, still lead to something replaced: a
  // drawing itself, or the group behind the soft mask of a graphics state. A property list counts
  // as soon as it holds words, whatever it belongs to.
  const lists = (resources: PdfDict, depth: number): boolean =>
    ['XObject', 'ExtGState', 'Properties'].some((kind) =>
      [...(file.dict(resources.raw(kind))?.entries.values() ?? [])].some((value) => {
        const dict = file.dict(value)
        if (kind === 'Properties') return spoken.some((key) => dict?.has(key))
        if (kind === 'ExtGState') return isReplaced(file.dict(dict?.raw('SMask'))?.raw('G') ?? null)
        const inner = depth < 8 ? file.dict(dict?.raw('Resources')) : undefined
        return isReplaced(value) || (inner ? lists(inner, depth + 1) : false)
      }),
    )
  for (const [index, page] of pages.entries()) {
    const resources = file.dict(pageEntry(page, 'Resources'))
    // Rewritten pages are always pruned, others only when they list something of this kind.
    if (!resources || !(isRewritten(index + 1) || lists(resources, 0))) continue
    if (!page.ref) throw new KernelFailure('NotSupported', `Page ${index + 1} can't be rewritten. Nothing was changed.`)
    const now = file.dict(page.ref)!
    // Resources from the tree above are the fallback; setting the result on the page gives it its
    // own.
    const own = file.dict(now.raw('Resources')) ?? resources
    file.set(page.ref, now.copy({ Resources: usedResources(file, pageContent(file, now), own) }))
  }
  // Pages that had their resources from the tree above them have their own now.
  const visit = (value: PdfValue, depth: number) => {
    const node = file.dict(value)
    if (!node?.has('Kids') || depth > 100) return
    const resources = file.dict(node.raw('Resources'))
    // The same test as for the pages, so a page that drew on these inherited resources got its own
    // in the loop above. This has to stay the later step, or such pages could end up without any.
    if (value instanceof PdfRef && resources && lists(resources, 0))
      file.set(value, node.copy({ Resources: undefined }))
    for (const kid of file.list(node.raw('Kids'))) visit(kid, depth + 1)
  }
  visit(file.catalog.raw('Pages'), 0)
}

/** Fonts made of drawings may hold whole words of a scan: drawings that no page uses any more are emptied. */
export function emptyUnusedDrawings(source: PdfSource, fonts: ReadonlySet<number>): void {
  if (!fonts.size) return
  const { file, pages } = source
  // For each font, by object number, the character codes that some page still shows.
  const used = new Map(Array.from(fonts, (number) => [number, new Set<number>()]))
  type Codes = Set<number> | undefined
  // Follows the content as a viewer would, with `codes` as the set of the current font, or
  // undefined when that font isn't one of those looked for. `q` and `Q` save and restore it, and a
  // form starts with the font of the content that draws it.
  const collect = (content: Uint8Array, resources: PdfDict | undefined, depth: number, outer?: Codes) => {
    let codes = outer
    const stack: Codes[] = []
    for (const { operator, operands } of readContent(content)) {
      const [first] = operands
      if (operator === 'q') stack.push(codes)
      else if (operator === 'Q') codes = stack.length ? stack.pop() : codes
      else if (operator === 'Tf' && isName(first)) {
        const font = file.dict(resources?.raw('Font'))?.raw(first.text)
        codes = font instanceof PdfRef ? used.get(font.number) : undefined
      } else if (operator === 'Do' && isName(first) && depth < 24) {
        const form = file.get(file.dict(resources?.raw('XObject'))?.raw(first.text))
        if (form instanceof PdfStream && isName(form.dict.raw('Subtype'), 'Form')) {
          // A form without resources of its own is read with those of its caller.
          collect(file.decode(form).data, file.dict(form.dict.raw('Resources')) ?? resources, depth + 1, codes)
        }
      } else if (codes && /^(?:TJ|Tj|'|")$/.test(operator)) {
        // `TJ` brings a list of strings and gaps, and `"` has two numbers before its string;
        // numbers are passed over. Fonts made of drawings have codes of one byte, so each byte
        // counts as one.
        const shown = operands.flatMap((value) => (isList(value) ? value : [value]))
        for (const value of shown) if (value instanceof PdfString) for (const code of value.bytes) codes.add(code)
      }
    }
  }
  for (const page of pages) {
    const now = page.ref ? file.dict(page.ref)! : page.dict
    collect(pageContent(file, now), file.dict(now.raw('Resources')) ?? file.dict(pageEntry(page, 'Resources')), 0)
  }
  for (const [number, codes] of used) {
    const ref = new PdfRef(number)
    const drawings = glyphDrawings(file, ref)
    if (!drawings || !file.dict(ref)?.has('Encoding')) continue
    const names = drawingNames(file, file.dict(ref)!)
    // Several codes may share a drawing: it stays when one of them is shown.
    const keeps = new Set(Array.from(codes, (entry) => names.get(entry)))
    // One stream serves for all emptied drawings. It sets a width of zero and paints nothing, and
    // the names stay in the font.
    const empty = file.add(new PdfStream(new PdfDict(), latin1Bytes('0 0 d0')))
    const own = PdfDict.of(
      Object.fromEntries(Array.from(drawings.entries, ([name, value]) => [name, keeps.has(name) ? value : empty])),
    )
    file.set(ref, file.dict(ref)!.copy({ CharProcs: own }))
  }
}

/** A second form of the form, with all its words. A document that is nothing else keeps it: its pages don't show it. */
export function dropSecondForm(file: PdfFile): void {
  const root = file.trailer.raw('Root')
  const place = file.catalog.raw('AcroForm')
  const form = file.dict(place)
  if (!form?.has('XFA') || !file.list(form.raw('Fields')).length) return
  const own = form.copy({ XFA: undefined })
  // A form with its own object is replaced there; one that stands directly in the catalog needs a
  // new catalog.
  if (place instanceof PdfRef) file.set(place, own)
  else if (root instanceof PdfRef) file.set(root, file.catalog.copy({ AcroForm: own }))
}

/** Attachments that hold the document's own source or another form of it. */
export function dropSourceAttachments(file: PdfFile): void {
  const root = file.trailer.raw('Root')
  const names = file.dict(file.catalog.raw('Names'))
  const isSource = (value: PdfValue) =>
    ['Source', 'Alternative'].includes(file.name(file.dict(value)?.raw('AFRelationship')) ?? '')
  const gone = file.list(file.catalog.raw('AF')).filter(isSource)
  for (const value of gone) if (value instanceof PdfRef) file.remove(value)
  const prune = (value: PdfValue, depth: number): void => {
    const dict = file.dict(value)
    if (!dict || depth > 50) return
    for (const kid of file.list(dict.raw('Kids'))) prune(kid, depth + 1)
    const entries = file.list(dict.raw('Names'))
    const kept = entries.filter((_, index) => {
      // The list goes name, file, name, file. Both halves of a pair look at the file, so they stay
      // or go together: for 4 and for 5 the target is at 5. A pair whose file is no dictionary
      // goes too.
      const target = entries[index - (index % 2) + 1]
      return target !== undefined && file.dict(target) !== undefined && !isSource(target)
    })
    if (kept.length !== entries.length && value instanceof PdfRef) file.set(value, dict.copy({ Names: kept }))
  }
  if (names) prune(names.raw('EmbeddedFiles'), 0)
  if (!(root instanceof PdfRef)) return
  const left = file.list(file.catalog.raw('AF')).filter((value) => !gone.includes(value))
  // `PieceInfo` goes in any case, and `AF` goes altogether once its list is empty.
  file.set(root, file.catalog.copy({ PieceInfo: undefined, AF: left.length ? left : undefined }))
}

/**
 * Takes the place of a whole match, whatever its length.
 */
const square = '\u25a0'

/** What the metadata has for searching: no page shows it, and a name may stand there by itself. */
const searched = /<(dc:description|dc:subject|pdf:Keywords)\b[^>]*>[^]*?<\/\1>|(?<=pdf:Keywords=")[^"]*/g
/**
 * Whole runs of at least four letters or digits in any script: `7041` counts, `the` doesn't.
 */
const longWords = /[\p{L}\p{N}]{4,}/gu

/** Replaces the text of a region, and each line of it, where it stands in titles and descriptions. */
export function hideInDescriptions(file: PdfFile, texts: readonly string[]): void {
  // Pages often have gaps where a title has blanks.
  const words = texts
    .flatMap((text) => [text, ...text.split('\n')])
    .map((text) => text.replaceAll(/\s+/g, ''))
    .filter((text) => text.length >= 4)
    .toSorted((a, b) => b.length - a.length)
  // The words are now without blanks and sorted with the longest first. If a single line were
  // struck before the text it belongs to, the whole text would no longer be found.
  if (!words.length) return
  const hide = (text: string, written: (character: string) => string) =>
    words.reduce((result, word) => {
      // Each letter is first put as the target writes it, then escaped for the pattern. Blanks may
      // stand between any two: `Net sum` is searched as `N\s*e\s*t\s*s\s*u\s*m` and also finds
      // `Netsum`. `Array.from` keeps characters beyond 16 bits whole.
      const letters = Array.from(word, (letter) => written(letter).replaceAll(/[\\^$.*+?()[\]{}|]/g, '\\$&'))
      return result.replaceAll(new RegExp(letters.join('\\s*'), 'gu'), square)
    }, text)
  // Single words are struck only as whole runs in the same case: `scan` leaves `scanner` and
  // `Scan` alone.
  const single = new Set(texts.flatMap((text) => text.match(longWords) ?? []))
  const withoutWords = (text: string) => text.replaceAll(longWords, (word) => (single.has(word) ? square : word))
  // Changes strings under the given keys, and sets the object only when one of them differs.
  // Unless told otherwise it hides whole texts and lines, not single words.
  const change = (
    ref: PdfValue,
    keys: readonly string[],
    replaced = (text: string) => hide(text, (letter) => letter),
  ) => {
    const dict = file.get(ref)
    if (!(ref instanceof PdfRef) || !isDict(dict)) return
    const changes: Record<string, PdfValue> = {}
    for (const key of keys) {
      const value = file.get(dict.raw(key))
      const text = textOf(value)
      if (value instanceof PdfString && replaced(text) !== text) changes[key] = textString(replaced(text))
    }
    if (Object.keys(changes).length) file.set(ref, dict.copy(changes))
  }
  const info = file.trailer.raw('Info')
  change(info, [...(file.dict(info)?.entries.keys() ?? [])])
  // Only these two lose single words as well. `change` reads the dictionary again, so this builds
  // on the pass before.
  change(info, ['Subject', 'Keywords'], withoutWords)
  const seen = new Set<number>()
  const visit = (value: PdfValue) => {
    // Siblings are followed in a loop and only children by recursion, so a long flat outline
    // doesn't deepen the call stack.
    for (let at = value; at instanceof PdfRef && !seen.has(at.number); at = file.dict(at)?.raw('Next') ?? null) {
      seen.add(at.number)
      change(at, ['Title'])
      visit(file.dict(at)?.raw('First') ?? null)
    }
  }
  visit(file.dict(file.catalog.raw('Outlines'))?.raw('First') ?? null)
  const parts: PdfValue[] = [file.catalog.raw('StructTreeRoot')]
  // A list of open parts instead of recursion, so deep structures don't exhaust the call stack.
  while (parts.length) {
    const part = parts.pop()!
    if (part instanceof PdfRef) {
      if (seen.has(part.number)) continue
      seen.add(part.number)
      change(part, spoken)
    }
    const found = file.get(part)
    if (isList(found)) for (const one of found) parts.push(one)
    else if (isDict(found)) parts.push(found.raw('K'))
  }
  const metadata = file.catalog.raw('Metadata')
  const packet = file.get(metadata)
  if (!(metadata instanceof PdfRef) || !(packet instanceof PdfStream)) return
  const text = new TextDecoder().decode(file.decode(packet).data)
  // The packet is XML, where `A&B` stands as `A&amp;B`, so the letters are searched in that form.
  const hidden = hide(text, (letter) => ({ '&': '&amp;', '<': '&lt;', '>': '&gt;' })[letter] ?? letter)
  // In an element only the text behind each `>` is changed, so tag names survive even when they
  // are among the words. A match in an attribute is the bare value.
  const clean = hidden.replaceAll(searched, (part) =>
    part.startsWith('<') ? part.replaceAll(/>[^<]+/g, withoutWords) : withoutWords(part),
  )
  if (clean === text) return
  const isPlain = !packet.dict.has('Filter')
  const data = new TextEncoder().encode(clean)
  // A packet stored plainly stays plain. Otherwise it is packed anew, and the parameters of the
  // old packing must go with it.
  const dict = packet.dict.copy({ Filter: isPlain ? undefined : PdfName.of('FlateDecode'), DecodeParms: undefined })
  file.set(metadata, new PdfStream(dict, isPlain ? data : deflate(data)))
}
