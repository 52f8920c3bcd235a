import type { PptxTabStop } from '../../model'
import { px } from '../nodes'

/** Pixels by which a pen may stand past a stop and still count as before it. */
const TOLERANCE = 0.5
const DEFAULT_TAB = 96

export interface TabSettings {
  readonly tabStops?: readonly PptxTabStop[]
  readonly defaultTabSize?: number
}

/** How far a tab moves the pen; both are measured from where the text area begins. */
export function resolveTabStop({ tabStops = [], defaultTabSize }: TabSettings, pen: number, following: number) {
  const stop = tabStops
    .filter(({ position }) => Number.isFinite(position))
    .toSorted((a, b) => a.position - b.position)
    .find(({ position }) => position > pen + TOLERANCE)
  if (stop) {
    const { align = 'l' } = stop
    const shift = align.startsWith('c') ? following / 2 : align.startsWith('r') ? following : 0
    const leader = stop.leader === 'none' ? undefined : stop.leader
    return { advance: Math.max(0, stop.position - pen - shift), stop, leader }
  }
  if (!(defaultTabSize! > 0)) return undefined
  const next = (Math.floor((pen + TOLERANCE) / defaultTabSize!) + 1) * defaultTabSize!
  return { advance: Math.max(TOLERANCE, next - pen) }
}

/** Distances within a paragraph in pixels of the slide, whatever the zoom is. */
function measure(slide: HTMLElement, paragraph: HTMLElement) {
  const zoom = slide.getBoundingClientRect().width / slide.offsetWidth || 1
  const isTurned = paragraph.closest<HTMLElement>('[data-element-id]')?.style.transform.includes('rotate')
  if (isTurned) return { left: (node: HTMLElement) => node.offsetLeft, width: (node: HTMLElement) => node.offsetWidth }
  const { left } = paragraph.getBoundingClientRect()
  return {
    left: (node: HTMLElement) => (node.getBoundingClientRect().left - left) / zoom,
    width: (node: HTMLElement) => node.getBoundingClientRect().width / zoom,
  }
}

interface TabbedText {
  readonly paragraph: HTMLElement
  readonly tabs: HTMLElement[]
}

/**
 * Gives the tabs of a slide, or of a part of it, their widths. It must stand in the page, with its fonts. Measuring and
 * writing by turns would lay out the slide anew for each tab: all paragraphs get their first one together, then the next.
 */
export function placeTabs(slide: HTMLElement): void {
  const found = new Map<HTMLElement, TabbedText>()
  for (const tab of slide.querySelectorAll<HTMLElement>('[data-tab]')) {
    tab.style.paddingInlineEnd = '0px'
    const paragraph = tab.closest<HTMLElement>('p')
    if (!paragraph) continue
    const text = found.get(paragraph) ?? { paragraph, tabs: [] }
    text.tabs.push(tab)
    found.set(paragraph, text)
  }
  const texts = [...found.values()]
  for (const { paragraph } of texts) paragraph.style.marginInlineEnd = '0px'
  const widths = texts.map(({ paragraph }) => paragraph.offsetWidth)
  for (const [index, { paragraph }] of texts.entries()) {
    // Stops may lie beyond the text's edge: what ends there doesn't break.
    const farthest = Math.max(0, ...settingsOf(paragraph).tabStops.map(({ position }) => position))
    const beyond = farthest - widths[index]!
    if (beyond > 0) paragraph.style.marginInlineEnd = px(-beyond - 1)
  }
  let open = texts
  for (let at = 0; open.length > 0; at++) {
    open = open.filter(({ tabs }) => tabs.length > at)
    const advances = open.map(({ paragraph, tabs }) => advanceOf(tabs[at]!, paragraph, measure(slide, paragraph)))
    for (const [index, { tabs }] of open.entries()) tabs[at]!.style.paddingInlineEnd = px(advances[index]!)
  }
}

function settingsOf({ dataset: { tabStops, defaultTabSize } }: HTMLElement) {
  return {
    tabStops: tabStops ? (JSON.parse(tabStops) as PptxTabStop[]) : [],
    defaultTabSize: Number(defaultTabSize ?? DEFAULT_TAB),
  }
}

function advanceOf(tab: HTMLElement, paragraph: HTMLElement, { left, width }: ReturnType<typeof measure>): number {
  let following = 0
  for (let next = tab.nextElementSibling; next instanceof HTMLElement; next = next.nextElementSibling) {
    if (next.localName === 'br' || next.dataset.tab) break
    following += width(next)
  }
  const pen = paragraph.dir === 'rtl' ? paragraph.offsetWidth - left(tab) - width(tab) : left(tab)
  return resolveTabStop(settingsOf(paragraph), pen, following)?.advance ?? 0
}
