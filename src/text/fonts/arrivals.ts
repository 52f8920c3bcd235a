/** A font of a page. */
export interface PageFont {
  readonly family: string
  readonly status: string
}

const plainName = (names: string) => names.replaceAll(/["']/g, '').toLowerCase()

/** Whether any of these lists of fonts, written as in CSS, names one of the page's. */
export function namesAnyOf(stacks: Iterable<string>, fonts: readonly Pick<PageFont, 'family'>[]): boolean {
  if (fonts.length === 0) return false
  const families = [...new Set(fonts.map(({ family }) => plainName(family)))]
  return Array.from(stacks, plainName).some((stack) => families.some((family) => stack.includes(family)))
}

/** Notices fonts that have come to a page. They also come for menus and other documents. */
export class FontArrivals {
  private readonly known = new WeakSet<PageFont>()

  /** Whether any has come since the last question that these lists of fonts, written as in CSS, name. */
  concern(stacks: Iterable<string>, fonts: Iterable<PageFont>): boolean {
    const fresh = Array.from(fonts).filter((font) => font.status === 'loaded' && !this.known.has(font))
    for (const font of fresh) this.known.add(font)
    return namesAnyOf(stacks, fresh)
  }
}
