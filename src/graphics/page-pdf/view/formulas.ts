import type { PageItem, TextItem } from '../plan'
import type { ElementFacts } from './element-facts'
import type { PageSpace } from './page-space'
import { boxOfText } from './ranges'
import { faceOf } from './text'

/** How thick the lines of formulas are, and how far those of roots lie above what is below, in font sizes. */
const LINE = 0.068
const GAP = 0.085

/** Signs that grow as wide as what they stand above or below. */
const WIDE = /^(?:[⏞⏟⎴⎵⏜⏝¯‾_^ˆ~˜→←↔⇒⇐⇔⟶⟵⟷ˉ]|[\u0302-\u0305\u20d0-\u20d7\u20e1])$/u

/** Where the middle of operators lies above the line of the text, in font sizes: bars of fractions stand there, too. */
function axisOf({ fontFamily }: CSSStyleDeclaration): number {
  const context = document.createElement('canvas').getContext('2d')!
  context.font = `100px ${fontFamily}`
  const { actualBoundingBoxAscent: up, actualBoundingBoxDescent: down } = context.measureText('=')
  return (up - down) / 200
}

/**
 * How far the line of the text lies below the top of each fraction, in pixels. Only what stands beside a fraction shows
 * it, so copies of the formulas get such neighbours for a moment, outside of the page.
 */
export function fractionLines(page: HTMLElement): ReadonlyMap<Element, number> {
  const found = new Map<Element, number>()
  const formulas = [...page.querySelectorAll('math')].filter((formula) => formula.querySelector('mfrac'))
  if (formulas.length === 0) return found
  const bench = document.createElement('div')
  bench.style.cssText = 'position:fixed;left:-100000px;top:0;visibility:hidden'
  const pairs: [original: Element, copy: Element, mark: Element][] = []
  for (const formula of formulas) {
    // The shorthand `font` is empty as soon as the text has settings, such as kerning, that it can't say.
    const { fontFamily, fontSize, fontStyle, fontWeight, lineHeight, display } = getComputedStyle(formula)
    const copy = formula.cloneNode(true) as MathMLElement
    Object.assign(copy.style, { fontFamily, fontSize, fontStyle, fontWeight, lineHeight, display })
    const originals = formula.querySelectorAll('mfrac')
    for (const [index, fraction] of [...copy.querySelectorAll('mfrac')].entries()) {
      const row = document.createElementNS(fraction.namespaceURI, 'mrow')
      const mark = document.createElementNS(fraction.namespaceURI, 'mspace')
      fraction.replaceWith(row)
      row.append(mark, fraction)
      pairs.push([originals[index]!, fraction, mark])
    }
    bench.append(copy)
  }
  document.body.append(bench)
  for (const [original, copy, mark] of pairs) {
    found.set(original, mark.getBoundingClientRect().bottom - copy.getBoundingClientRect().top)
  }
  bench.remove()
  return found
}

const rule = (left: number, right: number, middle: number, facts: ElementFacts, space: PageSpace): PageItem[] => {
  const { color, alpha, size } = faceOf(facts.style, false)
  const thickness = size * LINE * facts.zoom
  const place = space.rectangle({ left, top: middle - thickness / 2, width: right - left, height: thickness })
  return color && right > left ? [{ kind: 'rectangle', ...place, fill: color, opacity: facts.opacity * alpha }] : []
}

/** The bar of a fraction, the sign and the line of a root: what formulas draw beside their letters. */
export function captureFormulaPart(
  element: Element,
  facts: ElementFacts,
  rect: DOMRect,
  space: PageSpace,
  lines: ReadonlyMap<Element, number>,
): PageItem[] {
  const { style, zoom } = facts
  switch (element.localName) {
    case 'mfrac': {
      const line = lines.get(element)
      if (line === undefined || parseFloat(element.getAttribute('linethickness') ?? '1') === 0) return []
      const [before, after] = [style.paddingLeft, style.paddingRight].map((side) => (parseFloat(side) || 0) * zoom)
      const middle = rect.top + (line - axisOf(style) * parseFloat(style.fontSize)) * zoom
      return rule(rect.left + before!, rect.right - after!, middle, facts, space)
    }
    case 'msqrt':
    case 'mroot': {
      const children = [...element.children].map((child) => child.getBoundingClientRect())
      const inside = element.localName === 'mroot' ? children.slice(0, 1) : children
      if (inside.length === 0) return []
      const left = Math.min(...inside.map((box) => box.left))
      const right = Math.max(...inside.map((box) => box.right))
      const size = parseFloat(style.fontSize) * zoom
      const gap = style.getPropertyValue('math-style') === 'compact' ? GAP : 2 * GAP
      const top = Math.min(...inside.map((box) => box.top)) - size * (gap + LINE)
      const height = rect.bottom - top
      const face = faceOf(style, false)
      const sign = signItem('√', new DOMRect(rect.left, top, left - rect.left, height), facts, space)
      return face.color ? [{ ...sign, place: 'end' }, ...rule(left, right, top + (size * LINE) / 2, facts, space)] : []
    }
    default:
      return []
  }
}

function signItem(text: string, box: DOMRect, facts: ElementFacts, space: PageSpace, isAcross = false): TextItem {
  const face = faceOf(facts.style, false)
  const place = space.rectangle(box)
  return {
    kind: 'text',
    text,
    x: place.x,
    baseline: place.top + place.height,
    width: place.width,
    grown: { ...place, ...(isAcross && { isAcross }) },
    fontFamily: face.family,
    cssFontFamily: face.families,
    fontSize: face.size * facts.zoom * space.scale,
    fontWeight: face.weight,
    fontStyle: 'normal',
    color: face.color,
    opacity: facts.opacity * face.alpha,
  }
}

/**
 * A bracket, sum or brace that is larger than its letter, or one that could be and whose letter the browser therefore
 * places elsewhere than it draws it. Nothing for other signs.
 */
export function captureGrownSign(node: Text, facts: ElementFacts, space: PageSpace): TextItem | undefined {
  const element = node.parentElement as Element | null
  const text = node.data.trim()
  if (element?.localName !== 'mo' || text.length !== 1) return undefined
  const rect = element.getBoundingClientRect()
  const around = element.parentElement
  const isOver = /^m(?:under|over|underover)$/.test(around?.localName ?? '') && around!.firstElementChild !== element
  if (isOver && WIDE.test(text) && element.getAttribute('stretchy') !== 'false') {
    const { width } = around!.firstElementChild!.getBoundingClientRect()
    const middle = rect.left + rect.width / 2
    const box = new DOMRect(middle - width / 2, rect.top, width, rect.height)
    return width > rect.width + 1 ? signItem(text, box, facts, space, true) : undefined
  }
  const context = document.createElement('canvas').getContext('2d')!
  const size = parseFloat(facts.style.fontSize)
  context.font = `${size}px ${facts.style.fontFamily}`
  const { actualBoundingBoxAscent: up, actualBoundingBoxDescent: down } = context.measureText(text)
  // The browser counts whole pixels.
  if (rect.height / facts.zoom > Math.ceil(up) + Math.ceil(down) + 1) return signItem(text, rect, facts, space)
  const range = boxOfText(node, 0, node.length)
  const line = rect.bottom - down * facts.zoom
  if (Math.abs(range.top + range.height * faceOf(facts.style, false).ascent - line) < 2 * facts.zoom) return undefined
  const above = new DOMRect(range.left, rect.top, range.width, line - rect.top)
  const { grown: _, ...item } = signItem(text, above, facts, space)
  return item
}
