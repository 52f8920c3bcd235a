import { alignedTabStart, type ParagraphFormat, tabAlignmentFraction } from '@/word/model'
import { beginsLine, measuringContext, type TabRoom, tabStopAfter } from '../../layout'
import { wordAttributes as marks, wordClasses } from '../marks'

/** What the tabs of a paragraph on the page need to know of it. */
export interface TabRequest {
  readonly format: ParagraphFormat
  readonly defaultTabStopPt: number
  /** Before 15, tabs may reach over the right margin. */
  readonly compatibilityMode: number
  /** Of a table of contents and the like: the last tab carries the page number to the right. */
  readonly isGeneratedList: boolean
  /** What objects beside the lines leave to tabs, by the offset where they begin. */
  readonly rooms?: ReadonlyMap<number, TabRoom>
}

const BEFORE_RIGHT_STOP = 0.25
/** Widths on the page are whole parts of a pixel, so that a tab may end a little before its stop. Pixels. */
const ROUNDING = 1 / 32
const TAB = '.qrn-kit-docx-word-inline--tab'
const LINE_BOX = '.qrn-kit-docx-word-inline-paragraph-run'
/** Text that follows the window; that of headers, notes and boxes doesn't, however it is drawn while it is edited. */
const FLOWING = '.is-web'
const REGIONS = '.qrn-kit-docx-word-note-editor-layer, .qrn-kit-docx-header-footer-region-editor'

const waiting = new Map<HTMLElement, TabRequest>()
const observed = new WeakMap<HTMLElement, { request: TabRequest; width?: number }>()
let sizes: ResizeObserver | undefined

/** Lays the tabs out before the page is next painted, together with those of all other paragraphs that wait. */
export function scheduleTabs(paragraph: HTMLElement, request: TabRequest): void {
  if (!paragraph.querySelector(TAB)) return forgetTabs(paragraph)
  if (waiting.size === 0) queueMicrotask(layoutWaiting)
  waiting.set(paragraph, request)
  if (!observed.has(paragraph)) observer().observe(paragraph)
  observed.set(paragraph, { ...observed.get(paragraph), request })
}

export function forgetTabs(paragraph: HTMLElement): void {
  waiting.delete(paragraph)
  if (observed.delete(paragraph)) sizes?.unobserve(paragraph)
}

/** Another width moves the stops that lie at the right. */
const observer = (): ResizeObserver =>
  (sizes ??= new ResizeObserver((entries) => {
    for (const { target } of entries) {
      const known = observed.get(target as HTMLElement)
      const width = (target as HTMLElement).offsetWidth
      if (!known || known.width === width) continue
      known.width = width
      scheduleTabs(target as HTMLElement, known.request)
    }
  }))

function layoutWaiting(): void {
  const entries = [...waiting].filter(([paragraph]) => paragraph.isConnected)
  waiting.clear()
  // Measured here for all of them: each paragraph that comes later would have the page laid out anew.
  for (const [paragraph] of entries) {
    const known = observed.get(paragraph)
    if (known) known.width ??= paragraph.offsetWidth
  }
  layoutTabs(entries)
}

interface Placed {
  readonly tab: HTMLElement
  readonly width: number
  readonly alignment: string
  readonly leader: string
  /** The next line would have room here, where it doesn't belong. */
  readonly isForced: boolean
  /** What ends at a stop beyond the margin, and how far to the right it stands there: less than 0 in lines to the left. */
  readonly beyond?: { readonly elements: readonly HTMLElement[]; readonly distance: number }
}

/**
 * Gives each tab the width that carries the text after it to its stop. The first tabs of all paragraphs are settled
 * before the second ones are measured, so that a page full of tabs costs a few layouts.
 */
export function layoutTabs(entries: readonly (readonly [HTMLElement, TabRequest])[]): void {
  // Those of a text box in the paragraph are laid out with its own lines.
  const ownOf = (paragraph: HTMLElement, selector: string) =>
    [...paragraph.querySelectorAll<HTMLElement>(selector)].filter((one) => one.closest('p') === paragraph)
  const paragraphs = entries.map(([paragraph, request]) => ({
    paragraph,
    request,
    tabs: ownOf(paragraph, TAB),
  }))
  const floats = new Map<Element | null, readonly HTMLElement[]>()
  const floatsBeside = ({ parentElement: flow }: HTMLElement) => {
    let found = floats.get(flow)
    if (!found) floats.set(flow, (found = [...(flow?.querySelectorAll<HTMLElement>('[style*="float"]') ?? [])]))
    return found
  }
  for (const { paragraph, tabs } of paragraphs) {
    for (const tab of tabs) {
      tab.style.width = '0px'
      delete tab.dataset.wordTabForcedBreak
      delete tab.dataset.wordTabBeyond
    }
    for (const element of ownOf(paragraph, '[data-word-tab-margin]')) delete element.dataset.wordTabMargin
  }
  // Stops are counted from where lines begin, before they are centred or moved to the right.
  const aligned = paragraphs.flatMap(({ paragraph, request, tabs }) =>
    tabs.length > 0 && /^(?:center|right|end)$/.test(request.format.alignment ?? '')
      ? [{ paragraph, textAlign: paragraph.style.textAlign }]
      : [],
  )
  for (const { paragraph } of aligned) paragraph.style.textAlign = 'start'
  const most = Math.max(0, ...paragraphs.map(({ tabs }) => tabs.length))
  for (let index = 0; index < most; index++) {
    const placed = paragraphs.flatMap(({ paragraph, request, tabs }): Placed[] => {
      const tab = tabs[index]
      if (!tab) return []
      const beside = request.rooms ? [] : floatsBeside(paragraph)
      const found = placeTab(tab, paragraph, request, index === tabs.length - 1, tabs[index - 1], beside)
      return found ? [found] : []
    })
    for (const { tab, width, alignment, leader, isForced, beyond } of placed) {
      tab.style.width = `${width}px`
      tab.style.setProperty('--qrn-kit-docx-tab-width', `${width}px`)
      tab.dataset.wordTabAlignment = alignment
      tab.dataset.wordTabLeader = leader
      if (isForced) tab.dataset.wordTabForcedBreak = ''
      if (beyond) tab.dataset.wordTabBeyond = String(beyond.distance)
      for (const element of beyond?.elements ?? []) {
        element.dataset.wordTabMargin = ''
        element.style.setProperty('--qrn-kit-docx-tab-margin', `${beyond!.distance}px`)
      }
    }
  }
  for (const { paragraph, textAlign } of aligned) paragraph.style.textAlign = textAlign
  drawLeaders(paragraphs.flatMap(({ tabs }) => tabs))
}

const LEADERS: Readonly<Record<string, string>> = {
  dot: '.',
  hyphen: '-',
  dash: '-',
  underscore: '_',
  heavy: '_',
  middleDot: '·',
}
const MOST_CHARACTERS = 4096

interface Leader {
  readonly tab: HTMLElement
  readonly text?: string
  /** Where it begins, and what is added between its characters. Pixels. */
  readonly offset?: number
  readonly spacing?: number
}

/** Fills tabs with whole characters that stand below each other on all lines of a page. Lines to write on have no gaps. */
function drawLeaders(tabs: readonly HTMLElement[]): void {
  const leaders = tabs.flatMap((tab): Leader[] => {
    const character = LEADERS[tab.dataset.wordTabLeader ?? '']
    if (!character) return [{ tab }]
    const context = measuringContext()
    const page = tab.closest(`.${wordClasses.page}`)
    if (!context) return [{ tab }]
    const { fontStyle, fontWeight, fontSize, fontFamily, letterSpacing } = getComputedStyle(tab)
    context.font = `${fontStyle} ${fontWeight} ${fontSize} ${fontFamily}`
    const ownSpacing = Number.parseFloat(letterSpacing) || 0
    const pitch = context.measureText(character).width + ownSpacing
    // One that begins a line has a part on the line before.
    const { left, width } = [...tab.getClientRects()].at(-1) ?? tab.getBoundingClientRect()
    const scale = width / Number.parseFloat(tab.style.width) || 1
    const beyond = Number(tab.dataset.wordTabBeyond ?? 0)
    const edge = (left - (page?.getBoundingClientRect().left ?? 0)) / scale
    const start = edge + Math.min(0, beyond)
    const length = width / scale + Math.abs(beyond)
    const isLine = character === '_'
    const first = isLine ? start / pitch : Math.ceil(start / pitch)
    const count = isLine ? Math.ceil(length / pitch) : Math.floor((start + length) / pitch + 0.001) - first
    if (!(count > 0 && count <= MOST_CHARACTERS)) return [{ tab }]
    const spacing = isLine ? { spacing: ownSpacing + length / count - pitch } : {}
    return [{ tab, text: character.repeat(count), offset: first * pitch - edge, ...spacing }]
  })
  for (const { tab, text, offset, spacing } of leaders) {
    if (text === undefined) tab.removeAttribute('data-word-tab-leader-text')
    else {
      tab.dataset.wordTabLeaderText = text
      tab.style.setProperty('--qrn-kit-docx-tab-leader-start', `${offset}px`)
      tab.style.setProperty('--qrn-kit-docx-tab-leader-spacing', spacing === undefined ? null : `${spacing}px`)
    }
  }
}

/** How much larger than its own measure an element is on the screen. Whole pixels would be too coarse for long lines. */
function scaleOf(element: HTMLElement, style: CSSStyleDeclaration): number {
  const sides = [style.paddingLeft, style.paddingRight, style.borderLeftWidth, style.borderRightWidth]
  const around = style.boxSizing === 'border-box' ? 0 : sides.reduce((sum, side) => sum + Number.parseFloat(side), 0)
  return element.getBoundingClientRect().width / (Number.parseFloat(style.width) + around) || 1
}

/** How far from the start of a line objects end it where layout doesn't plan the lines: in cells, boxes and windows. */
function edgeBeside(
  line: DOMRect,
  start: number,
  isRtl: boolean,
  floats: readonly HTMLElement[],
  scale: number,
): number {
  const edges = floats.flatMap((float) => {
    const { left, right, top, bottom } = float.getBoundingClientRect()
    if (top >= line.bottom || bottom <= line.top || (isRtl ? right > line.right : left < line.left)) return []
    const { marginLeft, marginRight } = getComputedStyle(float)
    return isRtl
      ? start - right - Number.parseFloat(marginRight) * scale
      : left - Number.parseFloat(marginLeft) * scale - start
  })
  return Math.min(Infinity, ...edges)
}

function placeTab(
  tab: HTMLElement,
  paragraph: HTMLElement,
  request: TabRequest,
  isLast: boolean,
  before: HTMLElement | undefined,
  /** Objects that may stand beside it. */
  floats: readonly HTMLElement[],
): Placed | undefined {
  const { format, defaultTabStopPt, compatibilityMode, isGeneratedList } = request
  const box = (tab.closest<HTMLElement>(LINE_BOX) ?? paragraph).getBoundingClientRect()
  const own = tab.getBoundingClientRect()
  if (own.height === 0 && own.width === 0 && tab.offsetParent === null) return undefined
  const style = getComputedStyle(paragraph)
  const scale = scaleOf(paragraph, style)
  const pxPerPt = (96 / 72) * scale
  const indent = format.leftIndentPt ?? 0
  const isRtl = format.rightToLeft === true
  // Borders and their padding stand outside the text.
  const { paddingLeft, paddingRight, borderLeftWidth, borderRightWidth } = style
  const left = box.left + (Number.parseFloat(paddingLeft) + Number.parseFloat(borderLeftWidth)) * scale
  const right = box.right - (Number.parseFloat(paddingRight) + Number.parseFloat(borderRightWidth)) * scale
  const distance = isRtl ? right - own.right : own.left - left
  // Text at a right stop ends a little before it; from there the next tab goes on to the next stop.
  const isAtRightStop = tabAlignmentFraction(before?.dataset.wordTabAlignment ?? 'left') === 1
  const missing = isAtRightStop ? 2 * BEFORE_RIGHT_STOP : ROUNDING
  const position = indent + (distance + missing * scale) / pxPerPt

  const positional = tab.dataset.qrnKitDocxPositionalTab
  const interval = defaultTabStopPt > 0 ? defaultTabStopPt : 36
  const stop = tabStopAfter(format, interval, position)
  const room = request.rooms?.get(Number(tab.getAttribute(marks.inlineOffsetStart)))
  const edgeOf = (px: number) => px * scale - indent * pxPerPt
  const edge = room ? edgeOf(room.right) : edgeBeside(own, isRtl ? right : left, isRtl, floats, scale)
  const isNarrow = edge < right - left - scale / 2
  const width = isNarrow ? edge : right - left
  const carriesPage = isGeneratedList && isLast && stop.alignment !== 'left'
  const alignment = positional ?? stop.alignment
  const isDecimal = alignment === 'decimal'
  const fraction = isDecimal ? 1 : tabAlignmentFraction(alignment)
  const after = trailingTabContent(tab, paragraph)
  const trailing = isDecimal ? widthBeforePoint(tab, paragraph) : after.width
  let stopAt = (stop.position - indent) * pxPerPt
  if (positional) {
    const [before, after] =
      tab.dataset.wordTabFromMargin === undefined ? [0, 0] : [indent * pxPerPt, (format.rightIndentPt ?? 0) * pxPerPt]
    stopAt = Math.min(width, (before + width + after) * fraction - before)
  } else if (carriesPage) {
    // A right indent keeps long titles away from the page numbers, which stand at the text's edge.
    const margin = width + (format.rightIndentPt ?? 0) * pxPerPt
    if (stopAt > margin - scale) stopAt = margin
  }
  const leader = positional ? (tab.dataset.qrnKitDocxPositionalTabLeader ?? 'none') : stop.leader
  const place = { distance, stopAt, width, trailing, fraction, isExplicit: stop.explicit || !!positional }
  const start = room ? edgeOf(room.left) : 0
  // Beside objects, layout knows the lines.
  const isBehindStart = room?.beginsLine && distance - start > scale
  if (room ? isBehindStart : beginsLine(place)) {
    const next = positional ? undefined : tabStopAfter(format, interval, indent + start / pxPerPt)
    const nextFraction = next ? tabAlignmentFraction(next.alignment) : fraction
    const at = next ? Math.min((next.position - indent) * pxPerPt, width) : stopAt
    const before = Math.max(0, alignedTabStart(at, trailing, width, nextFraction) - start)
    const own = { tab, alignment: next?.alignment ?? alignment, leader: next?.leader ?? leader }
    return {
      ...own,
      width: tabWidth(before / scale, nextFraction),
      isForced: !!room || before <= width - distance + 0.01,
    }
  }
  const target = alignedTabStart(stopAt, trailing, width, fraction)
  // Until Word 2010, text ends at its stop though that lies beyond the margin. Nobody sees what is beyond a window.
  const mayBeBeyond = !isNarrow && (carriesPage || (compatibilityMode < 15 && !followsWindow(paragraph)))
  if (!(mayBeBeyond && stopAt > width + 0.01 && stop.explicit && !positional))
    return { tab, width: tabWidth((target - distance) / scale, fraction), alignment, leader, isForced: false }
  const from = fraction === 0 ? distance : Math.max(distance, target)
  const shift = Math.max(0, stopAt - fraction * trailing - from) / scale
  const beyond = { elements: after.elements, distance: isRtl ? -shift : shift }
  return { tab, width: tabWidth((from - distance) / scale, fraction), alignment, leader, isForced: false, beyond }
}

const followsWindow = (paragraph: HTMLElement) => !!paragraph.closest(FLOWING) && !paragraph.closest(REGIONS)

const tabWidth = (room: number, fraction: number): number =>
  Math.max(0, room - (fraction === 1 ? BEFORE_RIGHT_STOP : 0))

/** How much of a text stands left of a decimal tab: its first number without decimals, or all of it. */
export function lengthBeforePoint(text: string): number {
  const number = /\d(?:[\d.,'\u2019\u00a0\u202f]*\d)?/.exec(text)
  if (!number) return text.length
  const [digits] = number
  const point = Math.max(digits.lastIndexOf('.'), digits.lastIndexOf(','))
  const separator = digits[point]
  const separatesThousands =
    separator === undefined ||
    digits.indexOf(separator) !== point ||
    (separator === ',' && digits.length - point === 4 && !digits.startsWith('0'))
  return number.index + (separatesThousands ? digits.length : point)
}

function widthBeforePoint(tab: HTMLElement, paragraph: HTMLElement): number {
  const texts: Text[] = []
  const walker = document.createTreeWalker(paragraph, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT)
  walker.currentNode = tab
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    if (node instanceof Element && node.matches(`${TAB}, br`)) break
    if (node instanceof Text && !tab.contains(node)) texts.push(node)
  }
  let left = lengthBeforePoint(texts.map(({ data }) => data).join(''))
  let width = 0
  for (const text of texts) {
    const range = document.createRange()
    range.setStart(text, 0)
    range.setEnd(text, Math.min(left, text.length))
    for (const rect of range.getClientRects()) width += rect.width
    left -= text.length
    if (left <= 0) break
  }
  return width
}

/** How wide the text after a tab is, up to the next one, and its elements. */
function trailingTabContent(tab: HTMLElement, paragraph: HTMLElement) {
  const elements: HTMLElement[] = []
  let width = 0
  const measure = (target: Element | Range) => {
    for (const rect of target.getClientRects()) if (rect.height > 0) width += rect.width
  }
  /** False at the next tab or line. */
  const count = (node: Node): boolean => {
    if (node instanceof Element) {
      if (node.matches(`${TAB}, br`)) return false
      if (node.querySelector(`${TAB}, br`)) return [...node.childNodes].every(count)
      measure(node)
      elements.push(node as HTMLElement)
    } else if (node.nodeType === Node.TEXT_NODE && node.textContent) {
      const range = document.createRange()
      range.selectNodeContents(node)
      measure(range)
    }
    return true
  }
  for (let node: Node | null = tab; node && node !== paragraph; node = node.parentNode) {
    for (let next = node.nextSibling; next; next = next.nextSibling) if (!count(next)) return { width, elements }
  }
  return { width, elements }
}
