import { fixedLetterSize } from '@/text/fonts'
import { usualLetterSize } from './settings'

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
  const pixels = fixedLetterSize(style.fontSize)
  if (!pixels) return
  const size = `${pixels / usualLetterSize}rem`
  style.setProperty('font-size', size, style.getPropertyPriority('font-size'))
}
