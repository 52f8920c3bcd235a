/*
 * Throws at the first bad number or repeated id found in pages. Pages from outside pass the number
 * check first, are then cloned one by one, and the clones are checked for ids. The records passed
 * in are only read, so a caller may go on changing them without touching the copies.
 */
import type { VsdxPage } from './page'

/** Throws at a number that isn't finite, wherever it stands in the value. */
export function assertFiniteNumbers(value: unknown, label: string): void {
  // A stack of its own instead of recursion lets values nest deeply, and the set of visited
  // objects ends cycles.
  const seen = new Set<object>()
  const stack: { value: unknown; path: string }[] = [{ value, path: label }]
  while (stack.length) {
    const next = stack.pop()!
    if (typeof next.value === 'number') {
      if (!Number.isFinite(next.value)) throw new TypeError(`${next.path} must be a finite number`)
      continue
    }
    if (typeof next.value !== 'object' || next.value === null || seen.has(next.value)) continue
    seen.add(next.value)
    const isList = Array.isArray(next.value)
    for (const [key, item] of Object.entries(next.value)) {
      // Texts are the bulk of a drawing.
      if (typeof item === 'string') continue
      // A NaN width in the first page is thus reported as "VSDX pages[0].width".
      stack.push({ value: item, path: isList ? `${next.path}[${key}]` : `${next.path}.${key}` })
    }
  }
}

/** Throws when two pages, or two elements of a page, go by the same identity. */
export function assertUniqueVsdxIds(pages: readonly VsdxPage[]): void {
  const pageIds = new Set<number>()
  for (const page of pages) {
    if (pageIds.has(page.id)) throw new Error(`Duplicate VSDX page ID: ${page.id}`)
    pageIds.add(page.id)
    assertUniqueElements(page)
  }
}

/**
 * Ids need to differ within one page only; members nested in an element's children aren't looked
 * at.
 */
function assertUniqueElements(page: VsdxPage): void {
  const ids = new Set<string>()
  // Undefined is a key like others here, so two elements without a sourceShapeId collide, whereas
  // a missing or empty clientId is skipped.
  const numbers = new Map<number | undefined, string>()
  const clientIds = new Map<string, string>()
  for (const { id, sourceShapeId, clientId } of page.elements) {
    if (ids.has(id)) throw new Error(`Duplicate VSDX element ID: ${id} on page ${page.id}`)
    ids.add(id)
    const twin = numbers.get(sourceShapeId)
    if (twin !== undefined) {
      throw new Error(`VSDX page ${page.id} has two elements with sourceShapeId ${sourceShapeId}: ${twin} and ${id}`)
    }
    numbers.set(sourceShapeId, id)
    if (!clientId) continue
    const namesake = clientIds.get(clientId)
    if (namesake !== undefined) {
      throw new Error(`VSDX page ${page.id} has two elements with clientId ${clientId}: ${namesake} and ${id}`)
    }
    clientIds.set(clientId, id)
  }
}

/** Checked copies of pages that come from outside. */
export function copyVsdxPages(pages: readonly VsdxPage[]): VsdxPage[] {
  assertFiniteNumbers(pages, 'VSDX pages')
  const copies = pages.map((page) => structuredClone(page))
  assertUniqueVsdxIds(copies)
  return copies
}
