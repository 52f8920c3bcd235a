/** What cells say of their look. */
const READ =
  /^(?:color|background-color|font-(?:family|size|style|weight)|text-(?:align|decoration-line)|vertical-align|white-space|border-(?:top|right|bottom|left)-(?:color|style|width))$/

const CELLS = 'table, tr, td, th, font, span'

/** How closely a selector names what it means: ids before classes before elements. */
const closeness = ({ selectorText }: CSSStyleRule): number =>
  (selectorText.match(/#/g)?.length ?? 0) * 100 + (selectorText.match(/[.[:]/g)?.length ?? 0)

/** The rules of a document's style sheets, the closest last. Nothing that they name is fetched. */
function rulesOf(page: Document): CSSStyleRule[] {
  const rules = [...page.querySelectorAll('style')].flatMap((element) => {
    const sheet = new CSSStyleSheet()
    sheet.replaceSync(element.textContent.replace(/@import[^;]*;/gi, ''))
    return [...sheet.cssRules].filter((rule) => rule instanceof CSSStyleRule)
  })
  return rules.toSorted((a, b) => closeness(a) - closeness(b))
}

/** Spreadsheets say in a style sheet what their cells look like: from here on the cells say it themselves. */
export function writeCellStyles(page: Document): void {
  if (!page.querySelector('table')) return
  const found = new Map<HTMLElement, Map<string, string>>()
  for (const { selectorText, style } of rulesOf(page)) {
    const names = [...style].filter((name) => READ.test(name))
    if (names.length === 0) continue
    for (const element of page.querySelectorAll<HTMLElement>(selectorText)) {
      if (!element.matches(CELLS) || !element.closest('table')) continue
      const own = found.get(element) ?? new Map<string, string>()
      found.set(element, own)
      for (const name of names) own.set(name, style.getPropertyValue(name))
    }
  }
  for (const [element, own] of found) {
    for (const [name, value] of own) if (!element.style.getPropertyValue(name)) element.style.setProperty(name, value)
  }
}
