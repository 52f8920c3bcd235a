import { usualLetterSize } from './settings'

/** In pixels. */
const units: Readonly<Record<string, number>> = { px: 1, pt: 4 / 3, pc: 16, in: 96, cm: 96 / 2.54, mm: 9.6 / 2.54 }
const names: Readonly<Record<string, number>> = {
  'xx-small': 9,
  'x-small': 10,
  small: 13,
  medium: 16,
  large: 18,
  'x-large': 24,
  'xx-large': 32,
}

/** Books that give their letters a fixed size would ignore the one that is chosen: they keep to it in proportion. */
export function freeLetterSizes(document: Document): void {
  for (const sheet of document.styleSheets) freeRules(sheet.cssRules)
  for (const { style } of document.querySelectorAll<HTMLElement>('[style*="font" i]')) free(style)
}

function freeRules(rules: CSSRuleList): void {
  for (const rule of rules) {
    if ('selectorText' in rule) free((rule as CSSStyleRule).style)
    if ('cssRules' in rule) freeRules(rule.cssRules as CSSRuleList)
  }
}

function free(style: CSSStyleDeclaration): void {
  const [, number, unit = ''] = /^([\d.]+)([a-z]+)$/.exec(style.fontSize) ?? []
  const pixels = number ? Number(number) * (units[unit] ?? NaN) : names[style.fontSize]
  if (!pixels) return
  const size = `${pixels / usualLetterSize}rem`
  style.setProperty('font-size', size, style.getPropertyPriority('font-size'))
}
