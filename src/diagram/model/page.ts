import type { VsdxComment, VsdxElement } from './element'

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

/** The page with its background pages, lowest first. A chain that comes back to itself ends there. */
export function pageWithBackgrounds(pages: readonly VsdxPage[], page: VsdxPage): VsdxPage[] {
  const layers = [page]
  for (let next = page.backgroundPageId; next !== undefined; next = layers[0]!.backgroundPageId) {
    const background = pages.find((one) => one.id === next)
    if (!background || layers.includes(background)) break
    layers.unshift(background)
  }
  return layers
}
