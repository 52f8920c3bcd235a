import { wordAttributes as marks, wordClasses as classes } from '@/word/render'

/** A place in the element tree: before a child, or inside a text. */
export interface DomPoint {
  readonly node: Node
  readonly offset: number
}

export interface InlinePlace {
  readonly element: Element
  readonly start: number
  readonly end: number
}

const INLINE = `[${marks.inlineOffsetStart}][${marks.inlineOffsetEnd}]`
const TEXT_BOX = `.${classes.textBox}`
const CARET_ANCHOR = `[${marks.caretOffset}]`
export const TAB = '.qrn-kit-docx-word-inline--tab'
export const NOTE_MARK = '.qrn-kit-docx-word-inline--note-reference'
/** These take one place, whatever they show. */
const ATOMIC = [`${INLINE}[contenteditable="false"]`, `${INLINE}${TAB}`, `${INLINE}.${classes.break}`].join(',')

export function numberMark(element: Element, name: string): number | undefined {
  const value = element.getAttribute(name)
  const number = value === null || value === '' ? NaN : Number(value)
  return Number.isFinite(number) ? number : undefined
}

export const fragmentStart = (fragment: Element): number => numberMark(fragment, marks.offsetStart) ?? 0
export const fragmentEnd = (fragment: Element): number => numberMark(fragment, marks.offsetEnd) ?? Infinity

export const elementOf = (node: Node | null | undefined): Element | undefined =>
  (node instanceof Element ? node : node?.parentElement) ?? undefined

/** The innermost run, field or object that an element stands in. */
export function inlineAround(fragment: Element, element: Element): InlinePlace | undefined {
  const inline = element.closest(INLINE)
  if (!inline || inline === fragment || !fragment.contains(inline)) return undefined
  return placeOf(inline)
}

export const placeOf = (inline: Element): InlinePlace => ({
  element: inline,
  start: numberMark(inline, marks.inlineOffsetStart) ?? 0,
  end: numberMark(inline, marks.inlineOffsetEnd) ?? 0,
})

/** What stands in a paragraph itself: the text boxes beside it have places of their own. */
export function ownElements(fragment: Element, selector: string): Element[] {
  const box = fragment.closest(TEXT_BOX)
  return [...fragment.querySelectorAll(selector)].filter((one) => one.closest(TEXT_BOX) === box)
}

export const isAtomic = (element: Element): boolean => element.matches(ATOMIC)
export const isInAtomic = (node: Node): boolean => elementOf(node)?.closest(ATOMIC) != null
export const atomicInlines = (fragment: Element): Element[] => ownElements(fragment, ATOMIC)
export const holdsAtomic = (element: Element): boolean => atomicInlines(element).length > 0

export function caretAnchorAround(fragment: Element, node: Node): Element | undefined {
  const anchor = elementOf(node)?.closest(CARET_ANCHOR)
  return anchor && fragment.contains(anchor) ? anchor : undefined
}

export const caretAnchors = (fragment: Element): Element[] => ownElements(fragment, CARET_ANCHOR)

const isUncounted = (element: Element) =>
  element.getAttribute('contenteditable') === 'false' || element.hasAttribute(marks.caretOffset) || isAtomic(element)

/** The texts that a paragraph's offsets count, in order: none of objects, list markers or places for the caret. */
export function* countedTexts(root: Node): Generator<Text> {
  for (const node of textsAndBreaks(root)) if (node instanceof Text) yield node
}

/** Those texts and the breaks between lines, which alone make the lines without letters. */
export function* textsAndBreaks(root: Node): Generator<Text | HTMLBRElement> {
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, (node) => {
    if (node instanceof Text || node instanceof HTMLBRElement) return NodeFilter.FILTER_ACCEPT
    return isUncounted(node as Element) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_SKIP
  })
  for (let node = walker.nextNode(); node; node = walker.nextNode()) yield node as Text | HTMLBRElement
}
