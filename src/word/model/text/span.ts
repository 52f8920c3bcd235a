import type { ParagraphBlock } from '../records/block'
import { isBoxSign } from '../looks/box-sign'
import type { TextFormat } from '../records/format'
import { childrenOf, isDeletion, type InlineNode, type TabNode, type TextNode } from '../records/inline'
import { stableStringify } from '../stable-json'
import { inlineLength, inlineNodeLength } from './text'

/** A text node's place in its paragraph. */
export interface TextSpan {
  readonly start: number
  readonly end: number
  readonly text: string
  readonly format: TextFormat
  /** The text node's id. */
  readonly id: string
}

/** The offset at which a node starts, searching inside containers; nothing when it isn't there. */
export function inlineOffsetOf(nodes: readonly InlineNode[], id: string, start = 0): number | undefined {
  let offset = start
  for (const node of nodes) {
    if (node.id === id) return offset
    const children = childrenOf(node)
    const inner = children && inlineOffsetOf(children, id, offset)
    if (inner !== undefined) return inner
    offset += inlineNodeLength(node)
  }
  return undefined
}

/** The text nodes with their offsets. Deleted text has no place; field results count only when asked for. */
export function collectTextSpans(
  nodes: readonly InlineNode[],
  start = 0,
  spans: TextSpan[] = [],
  withFieldResults = false,
): TextSpan[] {
  let offset = start
  for (const node of nodes) {
    const end = offset + inlineNodeLength(node)
    if (node.type === 'text') spans.push({ start: offset, end, text: node.text, format: node.format, id: node.id })
    else if (!isDeletion(node) && (node.type !== 'field' || withFieldResults)) {
      collectTextSpans(childrenOf(node) ?? [], offset, spans, withFieldResults)
    }
    offset = end
  }
  return spans
}

const LOOK_OF_MARK = ['fontFamily', 'fontSizePt', 'color'] as const satisfies readonly (keyof TextFormat)[]

/** What the mark that ends a new paragraph, and with it a number before its text, takes from letters that all look so. */
export function lookOfMark(nodes: readonly InlineNode[]): TextFormat | undefined {
  const words = nodes.filter(({ type }) => type === 'text')
  // Links among them have a colour of their own.
  const [first = {}, ...others] = collectTextSpans(words.length > 0 ? words : nodes).map(({ format }) => format)
  const shared = LOOK_OF_MARK.filter(
    (key) => first[key] !== undefined && others.every((one) => one[key] === first[key]),
  )
  return shared.length > 0 ? Object.fromEntries(shared.map((key) => [key, first[key]])) : undefined
}

const isLink = (node: InlineNode) =>
  node.type === 'hyperlink' || (node.type === 'field' && node.fieldType.toUpperCase() === 'HYPERLINK')

/** Where the link begins that ends at an offset. */
function startOfLinkBefore(nodes: readonly InlineNode[], offset: number, from = 0): number | undefined {
  let start = from
  for (const node of nodes) {
    const end = start + inlineNodeLength(node)
    if (start < offset && offset <= end) {
      if (isLink(node)) return offset === end ? start : undefined
      return startOfLinkBefore(childrenOf(node) ?? [], offset, start)
    }
    start = end
  }
  return undefined
}

type Written = TextNode | TabNode

/** The letters or tabs that end and begin at an offset, or have it within. */
export function writtenAround(
  nodes: readonly InlineNode[],
  offset: number,
): readonly [Written | undefined, Written | undefined] {
  let [before, after]: (Written | undefined)[] = []
  const walk = (inner: readonly InlineNode[], from: number) => {
    let start = from
    for (const node of inner) {
      const end = start + inlineNodeLength(node)
      if (start < end && start <= offset && offset <= end) {
        if (node.type !== 'text' && node.type !== 'tab') walk(childrenOf(node) ?? [], start)
        else if (start < offset) before = node
        else after = node
      }
      start = end
    }
  }
  walk(nodes, 0)
  return [before, after]
}

export const isUnderlined = ({ underline = 'none' }: TextFormat = {}): boolean => underline !== 'none'

/** Whether a blank to fill in begins behind a space, tab or sign: an underlined tab, or several underlined spaces. */
export function isBlankBehind(before: InlineNode | undefined, next: InlineNode | undefined): boolean {
  if (next?.type !== 'tab' && !(next?.type === 'text' && /^\s{2}/.test(next.text))) return false
  if (!isUnderlined(next.format)) return false
  const isGap = before?.type === 'tab' || (before?.type === 'text' && /[^\p{L}\p{M}\p{N}]$/u.test(before.text))
  return before === undefined || (isGap && !isUnderlined(before.format))
}

/** Text that is written where a blank to fill in is stands on its line. */
function onLineOf(blank: Written | undefined, format: TextFormat): TextFormat {
  if (!blank || blank.format?.underline === format.underline) return format
  const { underline: _, underlineColor: __, ...rest } = format
  const { underline, underlineColor } = blank.format ?? {}
  return { ...rest, ...(underline && { underline }), ...(underline && underlineColor && { underlineColor }) }
}

/**
 * The format that text typed at an offset takes: that of the letter before it, else of the one after. What is written behind
 * a link doesn't look like one. `inPlace`: what is typed takes that letter's place, and doesn't fill in the blank behind it.
 */
export function formatAtOffset(paragraph: ParagraphBlock, offset: number, inPlace = false): TextFormat {
  const start = startOfLinkBefore(paragraph.children, offset)
  if (start === undefined) {
    const [before, after] = writtenAround(paragraph.children, offset)
    const isFilledIn = !inPlace && isBlankBehind(before, after)
    const blank = isFilledIn ? after : before?.type === 'tab' ? before : undefined
    return onLineOf(blank, formatBeside(paragraph, offset))
  }
  const before = collectTextSpans(paragraph.children).findLast((one) => one.start < one.end && one.end <= start)
  if (before) return formatAtOffset(paragraph, before.end)
  const { characterStyleId: _, underline: __, color: ___, ...format } = formatBeside(paragraph, offset)
  return format
}

function formatBeside(paragraph: ParagraphBlock, offset: number): TextFormat {
  const spans = collectTextSpans(paragraph.children)
  const span =
    spans.find((one) => one.start < offset && offset <= one.end) ??
    spans.find((one) => one.start <= offset && offset < one.end) ??
    spans.findLast((one) => one.end <= offset) ??
    spans[0]
  // An empty paragraph keeps its look in its mark.
  if (!span) return paragraph.__paragraphMarkFormat ?? {}
  if (!isBoxSign(span)) return span.format
  const isLetters = (one: TextSpan) => one.start < one.end && !isBoxSign(one)
  const beside = spans.findLast((one) => one.end <= span.start && isLetters(one)) ?? spans.find(isLetters)
  const { fontFamily: _, fontSlots: __, ...format } = span.format
  return beside?.format ?? format
}

/** Brings two offsets into a paragraph, the end not before the start. */
export function clampRange(paragraph: ParagraphBlock, start: number, end: number): [start: number, end: number] {
  const length = inlineLength(paragraph.children)
  const from = Math.max(0, Math.min(start, length))
  return [from, Math.max(from, Math.min(end, length))]
}

/** The tabs that a range touches. */
function tabsInRange(nodes: readonly InlineNode[], from: number, to: number, start = 0): readonly TabNode[] {
  let offset = start
  return nodes.flatMap((node) => {
    const [begin, end] = [offset, (offset += inlineNodeLength(node))]
    if (begin >= to || end <= from) return []
    return node.type === 'tab' ? [node] : tabsInRange(childrenOf(node) ?? [], from, to, begin)
  })
}

/** The formats of all text that a range touches, or of its tabs where it has none; for a caret, the one that typing takes. */
export function formatsInRange(paragraph: ParagraphBlock, start: number, end: number): TextFormat[] {
  const [from, to] = clampRange(paragraph, start, end)
  if (from === to) return [formatAtOffset(paragraph, from)]
  const spans = collectTextSpans(paragraph.children).filter((span) => span.start < to && span.end > from)
  return spans.length > 0
    ? spans.map((span) => span.format)
    : tabsInRange(paragraph.children, from, to).map(({ format = {} }) => format)
}

export interface FormatRun {
  readonly start: number
  readonly end: number
  readonly format: TextFormat
}

/** Stretches of equal format; touching ones are one. */
export function formatRuns(nodes: readonly InlineNode[], withFieldResults = false): FormatRun[] {
  const runs: FormatRun[] = []
  let lastKey = ''
  for (const { start, end, format } of collectTextSpans(nodes, 0, [], withFieldResults)) {
    if (start === end) continue
    const last = runs.at(-1)
    const touches = last?.end === start
    const key = touches && last.format === format ? lastKey : stableStringify(format)
    if (touches && key === lastKey) runs[runs.length - 1] = { ...last, end }
    else runs.push({ start, end, format })
    lastKey = key
  }
  return runs
}
