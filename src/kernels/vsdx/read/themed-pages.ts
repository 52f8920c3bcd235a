/*
 * Repaints the elements of a page for another theme while keeping what was edited. The page is
 * read from the file twice, in the old and in the new theme, by way of a page sheet with replaced
 * theme cells. What differs between the two readings is then carried over to the elements as they
 * are now.
 */
import { vsdxDeepEqual, type VsdxElement, type VsdxPageTheme } from '@/diagram/model'
import type { Sheet } from '../sheet/sheet'
import type { DrawingFile } from './drawing'
import { type ReadPage, readPage, THEME_CELLS } from './page'

type Fields = Readonly<Record<string, unknown>>
const isRecord = (value: unknown): value is Fields => typeof value === 'object' && value !== null

/**
 * The value with everything that differs between `before` and `after`, where it still is as before. What people have
 * changed themselves stays.
 */
export function followed(value: unknown, before: unknown, after: unknown): unknown {
  if (before === after || vsdxDeepEqual(before, after)) return value
  if (vsdxDeepEqual(value, before)) return after
  if (!isRecord(value) || !isRecord(before) || !isRecord(after)) return value
  if (Array.isArray(value)) {
    // Items are matched by position, which means something only if all three lists are equally
    // long.
    const isAligned = [before, after].every((one) => Array.isArray(one) && one.length === value.length)
    return isAligned ? value.map((one, i) => followed(one, before[i], after[i])) : value
  }
  // With before {a: 1, b: 2}, after {a: 1, b: 3} and value {a: 5, b: 2}, `a` stays 5 and `b`
  // becomes 3.
  const next: Record<string, unknown> = { ...value }
  for (const name of new Set([...Object.keys(before), ...Object.keys(after)])) {
    const now = followed(value[name], before[name], after[name])
    if (now === undefined) delete next[name]
    else next[name] = now
  }
  return next
}

const MOST_KEPT = 8

/** How the file's pages look in other themes than their own. */
export class ThemedPages {
  private readonly known = new Map<string, ReadonlyMap<string, VsdxElement>>()
  private readonly read: ReadonlyMap<number, ReadPage>

  constructor(
    private readonly drawing: DrawingFile,
    read: readonly ReadPage[],
  ) {
    this.read = new Map(read.map((one) => [one.page.id, one]))
  }

  /** The elements as they look when their page changes its theme; the same list when nothing follows it. */
  repaint(
    pageId: number,
    elements: readonly VsdxElement[],
    from: VsdxPageTheme | undefined,
    to: VsdxPageTheme | undefined,
  ): readonly VsdxElement[] {
    const read = this.read.get(pageId)
    if (!read || !this.drawing.themes.length || vsdxDeepEqual(from, to)) return elements
    const [before, after] = [this.elementsIn(read, from), this.elementsIn(read, to)]
    const next = elements.map((element) => {
      const [old, now] = [before.get(element.id), after.get(element.id)]
      // An element that the file doesn't have, or has as another kind, stays as it is.
      return old?.kind === element.kind ? (followed(element, old, now) as VsdxElement) : element
    })
    // followed returns the same object where both readings agree, so comparing identities is
    // enough.
    return next.some((element, i) => element !== elements[i]) ? next : elements
  }

  private elementsIn({ entry }: ReadPage, theme: VsdxPageTheme = {}): ReadonlyMap<string, VsdxElement> {
    // The values are listed in the order of THEME_CELLS, so the order of a theme's own fields
    // makes no difference.
    const key = JSON.stringify([entry.id, Object.keys(THEME_CELLS).map((name) => theme[name as keyof VsdxPageTheme])])
    let elements = this.known.get(key)
    if (!elements) {
      const { page } = readPage(this.drawing, { ...entry, sheet: inTheme(entry.sheet, theme) }, [])
      elements = new Map(page.elements.map((element) => [element.id, element]))
      // A map keeps the order of insertion: the reading made first goes, even if it was used just
      // now.
      if (this.known.size >= MOST_KEPT) this.known.delete(this.known.keys().next().value!)
      this.known.set(key, elements)
    }
    return elements
  }
}

function inTheme(sheet: Sheet, theme: VsdxPageTheme): Sheet {
  // A copy, because the sheet belongs to the drawing and serves the other themes too.
  const cells = new Map(sheet.cells)
  for (const [field, name] of Object.entries(THEME_CELLS)) {
    const value = theme[field as keyof VsdxPageTheme]
    if (value === undefined) cells.delete(name)
    else cells.set(name, { value: String(value), formula: undefined })
  }
  return { ...sheet, cells }
}
