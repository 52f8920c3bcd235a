import type { PdfFile } from './file'
import { isDict, isList, isName, latin1, type PdfDict, PdfRef, PdfString, type PdfValue } from './objects'
import type { PdfPage } from './pages'

/** Entries of a tree of names or numbers, in order. */
export function treeEntries(file: PdfFile, root: PdfValue, key: 'Names' | 'Nums'): [PdfValue, PdfValue][] {
  const entries: [PdfValue, PdfValue][] = []
  const seen = new Set<number>()
  const walk = (value: PdfValue, depth: number) => {
    if (value instanceof PdfRef) {
      if (seen.has(value.number)) return
      seen.add(value.number)
    }
    const dict = file.dict(value)
    if (!dict || depth > 50) return
    const own = file.list(dict.raw(key))
    for (let index = 0; index + 1 < own.length; index += 2) entries.push([file.get(own[index]), own[index + 1]!])
    for (const kid of file.list(dict.raw('Kids'))) walk(kid, depth + 1)
  }
  walk(root, 0)
  return entries
}

const keyOf = (value: PdfValue): string | undefined =>
  value instanceof PdfString ? latin1(value.bytes) : isName(value) ? value.text : undefined

/** Tells to which page places in the document lead. */
export class Destinations {
  private readonly named = new Map<string, PdfValue>()

  constructor(
    private readonly file: PdfFile,
    private readonly pages: readonly PdfPage[],
  ) {
    const { catalog } = file
    for (const [key, value] of file.dict(catalog.raw('Dests'))?.entries ?? []) this.named.set(key, value)
    const names = file.dict(catalog.raw('Names'))
    for (const [key, value] of treeEntries(file, names?.raw('Dests') ?? null, 'Names')) {
      const name = keyOf(key)
      if (name !== undefined) this.named.set(name, value)
    }
  }

  get names(): ReadonlyMap<string, PdfValue> {
    return this.named
  }

  /** Some files count the pages instead of naming them. */
  private pageOf(place: readonly PdfValue[]): PdfRef | undefined {
    const [page] = place
    return page instanceof PdfRef ? page : typeof page === 'number' ? this.pages[page]?.ref : undefined
  }

  /** The number of the page's object. */
  page(value: PdfValue, depth = 0): number | undefined {
    const found = this.file.get(value)
    if (isList(found)) return this.pageOf(found)?.number
    if (isDict(found)) return this.page(found.raw('D'), depth + 1)
    const name = keyOf(found)
    const target = name === undefined || depth > 8 ? undefined : this.named.get(name)
    return target === undefined ? undefined : this.page(target, depth + 1)
  }

  /** Where a link or an outline entry leads within the document; undefined when it does something else. */
  target(dict: PdfDict): { page: number | undefined } | undefined {
    if (dict.has('Dest')) return { page: this.page(dict.raw('Dest')) }
    const action = this.file.dict(dict.raw('A'))
    if (!action || !isName(this.file.get(action.raw('S')), 'GoTo')) return undefined
    return { page: this.page(action.raw('D')) }
  }

  /** The same place or action, which still leads there once the pages have another order. */
  steady(value: PdfValue): PdfValue {
    const found = this.file.get(value)
    if (isDict(found) && found.has('D')) return found.copy({ D: this.steady(found.raw('D')) })
    const page = isList(found) && typeof found[0] === 'number' ? this.pageOf(found) : undefined
    return page ? [page, ...(found as readonly PdfValue[]).slice(1)] : value
  }

  /** What makes a link or an outline entry steady. */
  steadyEntries(dict: PdfDict): Readonly<Record<string, PdfValue>> {
    if (!this.target(dict)) return {}
    const key = dict.has('Dest') ? 'Dest' : 'A'
    return { [key]: this.steady(dict.raw(key)) }
  }
}
