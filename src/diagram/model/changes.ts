import type { VsdxElement } from './element'
import type { VsdxPage } from './page'

/** How a page differs from before: the whole page, or what changed of it. */
export type VsdxPageChange =
  | { readonly id: number; readonly page: VsdxPage }
  | {
      readonly id: number
      readonly page?: undefined
      /** New values of the page's own fields. */
      readonly set?: Partial<VsdxPage>
      readonly unset?: readonly string[]
      /** The complete new order; an element's place in it is its `zIndex`. */
      readonly elementIds?: readonly string[]
      readonly elements?: readonly VsdxElement[]
    }

/** How a drawing differs from before. */
export interface VsdxChanges {
  /** The complete new order, when pages came, went or moved. */
  readonly pageIds?: readonly number[]
  readonly pages?: readonly VsdxPageChange[]
}

/** The pages after a change. Records that it doesn't name stay the same objects. */
export function applyVsdxChanges(pages: readonly VsdxPage[], changes: VsdxChanges): VsdxPage[] {
  const next = new Map(pages.map((page) => [page.id, page]))
  for (const change of changes.pages ?? []) {
    next.set(change.id, change.page ?? changedPage(pageOf(next, change.id), change))
  }
  return (changes.pageIds ?? pages.map((page) => page.id)).map((id) => pageOf(next, id))
}

function pageOf(pages: ReadonlyMap<number, VsdxPage>, id: number): VsdxPage {
  const page = pages.get(id)
  if (!page) throw new Error(`VSDX kernel reply lacks page ${id}`)
  return page
}

function changedPage(page: VsdxPage, change: Exclude<VsdxPageChange, { page: VsdxPage }>): VsdxPage {
  const next: Record<string, unknown> = { ...page, ...change.set }
  for (const field of change.unset ?? []) delete next[field]
  if (change.elements || change.elementIds) {
    const elements = new Map(page.elements.map((element) => [element.id, element]))
    for (const element of change.elements ?? []) elements.set(element.id, element)
    next.elements = (change.elementIds ?? page.elements.map(({ id }) => id)).map((id, zIndex) => {
      const element = elements.get(id)
      if (!element) throw new Error(`VSDX kernel reply lacks element ${id} of page ${page.id}`)
      return element.zIndex === zIndex ? element : { ...element, zIndex }
    })
  }
  return next as unknown as VsdxPage
}

/** What turns the pages `before` into those `after`, or nothing when they are the same records. */
export function vsdxChangesBetween(before: readonly VsdxPage[], after: readonly VsdxPage[]): VsdxChanges | undefined {
  const known = new Map(before.map((page) => [page.id, page]))
  const pages = after.flatMap((page): VsdxPageChange[] => {
    const old = known.get(page.id)
    if (old === page) return []
    return [old ? pageChange(old, page) : { id: page.id, page }]
  })
  const isSameOrder = before.length === after.length && before.every((page, index) => page.id === after[index]!.id)
  if (isSameOrder && !pages.length) return undefined
  return { ...(!isSameOrder && { pageIds: after.map((page) => page.id) }), ...(pages.length && { pages }) }
}

function pageChange(before: VsdxPage, after: VsdxPage): VsdxPageChange {
  const set: Record<string, unknown> = {}
  const unset: string[] = []
  const [old, next] = [before as unknown as Record<string, unknown>, after as unknown as Record<string, unknown>]
  for (const field of new Set([...Object.keys(old), ...Object.keys(next)])) {
    if (field === 'elements' || old[field] === next[field]) continue
    if (next[field] === undefined) unset.push(field)
    else set[field] = next[field]
  }
  const change = {
    id: after.id,
    ...(Object.keys(set).length && { set: set as Partial<VsdxPage> }),
    ...(unset.length && { unset }),
  }
  if (before.elements === after.elements) return change
  const known = new Map(before.elements.map((element) => [element.id, element]))
  const elements = after.elements.filter((element) => {
    const twin = known.get(element.id)
    return twin !== element && !(twin && differsInOrderOnly(twin, element))
  })
  const isSameOrder =
    before.elements.length === after.elements.length &&
    before.elements.every((element, index) => element.id === after.elements[index]!.id)
  return {
    ...change,
    ...(!isSameOrder && { elementIds: after.elements.map((element) => element.id) }),
    ...(elements.length && { elements }),
  }
}

/** Renumbering copies a record and shares all that it holds. */
function differsInOrderOnly(a: VsdxElement, b: VsdxElement): boolean {
  const [left, right] = [a as unknown as Record<string, unknown>, b as unknown as Record<string, unknown>]
  for (const key in left) if (key !== 'zIndex' && left[key] !== right[key]) return false
  for (const key in right) if (!(key in left)) return false
  return true
}
