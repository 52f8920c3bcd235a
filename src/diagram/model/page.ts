import type { VsdxComment, VsdxElement } from './element'
import { type PageFields, withPageFields } from './text-fields'

/** Which of a theme's looks a page wears. */
export interface VsdxPageTheme {
  /** 0 stands for no theme. */
  readonly themeIndex?: number
  readonly colorSchemeIndex?: number
  readonly effectSchemeIndex?: number
  readonly connectorSchemeIndex?: number
  readonly fontSchemeIndex?: number
  readonly variationColorIndex?: number
  readonly variationStyleIndex?: number
}

/** Sizes are CSS pixels. */
export interface VsdxPage {
  /** Unique in the drawing, 0 or more. In lists of ids a page is "page-" and this number. */
  readonly id: number
  readonly name: string
  readonly width: number
  readonly height: number
  /** In paint order. */
  readonly elements: readonly VsdxElement[]
  /** Drawn beneath pages that name it, and not listed among them. */
  readonly isBackground?: boolean
  readonly backgroundPageId?: number
  readonly theme?: VsdxPageTheme
  /** What a screen reader says. */
  readonly description?: string
  readonly comments?: readonly VsdxComment[]
}

/** What texts say of each page that isn't a background, by its id. */
export function pageFieldsOf(pages: readonly VsdxPage[]): ReadonlyMap<number, PageFields> {
  const shown = pages.filter(({ isBackground }) => !isBackground)
  const count = String(shown.length)
  return new Map(shown.map(({ id, name }, index) => [id, { number: String(index + 1), name, count }]))
}

/** Backgrounds as they were last shown beneath a page, so that what is the same stays the same record. */
const filledBackgrounds = new WeakMap<VsdxPage, Map<string, VsdxPage>>()

/** The background with the number and name of the page that lies on it. */
function backgroundFor(background: VsdxPage, fields: PageFields): VsdxPage {
  const key = `${fields.number} ${fields.count} ${fields.name}`
  const filledBefore = filledBackgrounds.get(background)?.get(key)
  if (filledBefore) return filledBefore
  const elements = background.elements.map((element) => withPageFields(element, fields))
  const isSame = elements.every((element, i) => element === background.elements[i])
  const filled = isSame ? background : { ...background, elements }
  filledBackgrounds.set(background, (filledBackgrounds.get(background) ?? new Map<string, VsdxPage>()).set(key, filled))
  return filled
}

/** The page with its background pages, lowest first. A chain that comes back to itself ends there. */
export function pageWithBackgrounds(pages: readonly VsdxPage[], page: VsdxPage): VsdxPage[] {
  const layers = backgroundChain(pages, page)
  if (layers.length === 1 || page.isBackground) return layers
  const fields = pageFieldsOf(pages).get(page.id)
  return fields ? layers.map((layer) => (layer === page ? page : backgroundFor(layer, fields))) : layers
}

function backgroundChain(pages: readonly VsdxPage[], page: VsdxPage): VsdxPage[] {
  const layers = [page]
  for (let next = page.backgroundPageId; next !== undefined; next = layers[0]!.backgroundPageId) {
    const background = pages.find((one) => one.id === next)
    if (!background || layers.includes(background)) break
    layers.unshift(background)
  }
  return layers
}
