import { pageWithBackgrounds, type VsdxElement, type VsdxPage } from '../../model'

const lowered = new WeakMap<VsdxElement, VsdxElement>()

/**
 * The page with what lies beneath it. Its own elements stay the records that they are, so that painting can tell what
 * changed; those of background pages stand below 0 in the paint order.
 */
export function pageWithLayers(pages: readonly VsdxPage[], page: VsdxPage): VsdxPage {
  const layers = pageWithBackgrounds(pages, page).filter((layer) => layer !== page && layer.id !== page.id)
  if (!layers.length) return page
  const beneath = layers.flatMap(({ id, elements }) =>
    elements.toSorted((a, b) => a.zIndex - b.zIndex).map((element) => ({ id, element })),
  )
  return {
    ...page,
    elements: [
      ...beneath.map(({ id, element }, index) => {
        const zIndex = index - beneath.length
        const known = lowered.get(element)
        if (known?.zIndex === zIndex) return known
        const made = { ...element, id: `background-${id}-${element.id}`, zIndex }
        lowered.set(element, made)
        return made
      }),
      ...page.elements,
    ],
  }
}

/** The page with other records for some of its elements; those that it doesn't have lie on top. */
export function pageWithChanges(page: VsdxPage, changes: ReadonlyMap<string, VsdxElement> | undefined): VsdxPage {
  if (!changes?.size) return page
  const rest = new Map(changes)
  const elements = page.elements.map((element) => {
    const changed = rest.get(element.id)
    rest.delete(element.id)
    return changed ?? element
  })
  return { ...page, elements: [...elements, ...rest.values()] }
}
