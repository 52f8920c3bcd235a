import type { VsdxComment, VsdxElement, VsdxTextContent } from './element'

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

/** Backgrounds as they were last shown beneath a page, so that what is the same stays the same record. */
const filledBackgrounds = new WeakMap<VsdxPage, Map<string, VsdxPage>>()

/** The background with the number and name of the page that lies on it. */
function backgroundFor(background: VsdxPage, { number, name }: PageFields): VsdxPage {
  const key = `${number} ${name}`
  const known = filledBackgrounds.get(background)?.get(key)
  if (known) return known
  const fill = <T extends VsdxElement>(element: T): T => {
    const { textRuns } = element as VsdxTextContent
    const members = element.kind === 'shape' ? element.children : undefined
    const children = members?.map(fill)
    const hasNewMembers = children?.some((child, i) => child !== members![i])
    const hasField = textRuns?.some(({ pageField }) => pageField)
    if (!hasField && !hasNewMembers) return element
    const runs = textRuns?.map((run) => (run.pageField ? { ...run, text: { number, name }[run.pageField] } : run))
    return {
      ...element,
      ...(hasNewMembers && { children }),
      ...(hasField && { textRuns: runs, text: runs!.map(({ text }) => text).join('') }),
    }
  }
  const elements = background.elements.map(fill)
  const isSame = elements.every((element, i) => element === background.elements[i])
  const filled = isSame ? background : { ...background, elements }
  filledBackgrounds.set(background, (filledBackgrounds.get(background) ?? new Map<string, VsdxPage>()).set(key, filled))
  return filled
}

interface PageFields {
  readonly number: string
  readonly name: string
}

/** The page with its background pages, lowest first. A chain that comes back to itself ends there. */
export function pageWithBackgrounds(pages: readonly VsdxPage[], page: VsdxPage): VsdxPage[] {
  const layers = backgroundChain(pages, page)
  if (layers.length === 1 || page.isBackground) return layers
  const number = pages.filter(({ isBackground }) => !isBackground).findIndex(({ id }) => id === page.id) + 1
  const fields = { number: String(number), name: page.name }
  return layers.map((layer) => (layer === page ? page : backgroundFor(layer, fields)))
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
