import { alignedTabStart, nextTabStop, type ParagraphFormat, tabAlignmentFraction } from '@/word/model'
import { compatibilityModeOr12, layoutSettings } from '../settings'
import type { TabRoom } from '../piece'
import type { RangeMeasure } from './line-breaker'

const PX_PER_PT = 96 / 72
/** Text at a right stop ends a little before it. */
const BEFORE_RIGHT_STOP = 0.25

export interface TabPlace {
  /** Where the tab begins, where its stop lies, and how wide the line is; from where lines of the paragraph begin. */
  readonly distance: number
  readonly stopAt: number
  readonly width: number
  /** The text after the tab, and how much of it stands before the stop. */
  readonly trailing: number
  readonly fraction: number
  readonly isExplicit: boolean
}

/** Whether a tab goes on to the next line: its stop lies beyond this one, or has no room for the text that ends there. */
export function beginsLine({ distance, stopAt, width, trailing, fraction, isExplicit }: TabPlace): boolean {
  if (distance <= 1) return false
  if (fraction === 0) return !isExplicit && stopAt > width + 0.5
  return trailing <= width && distance + trailing > width + 0.5
}

/** A line that objects make narrower. */
export interface LineBeside extends Pick<TabRoom, 'left' | 'right'> {
  /** It goes on behind an object in its middle, where tabs reach stops that lie further on. */
  readonly goesOn?: boolean
}

/** The same beside an object, under which no stop is of use. */
function beginsLineBeside(place: TabPlace, start: number, goesOn = false): boolean {
  const { distance, stopAt, width, fraction } = place
  if (distance - start <= 1) return false
  if ((goesOn || fraction === 0) && stopAt > width + 0.5) return true
  return fraction > 0 && beginsLine(place)
}

/**
 * Widths with tabs that reach to their stops. `text` has no line breaks. A tab that begins a new line, because its stop lies
 * beyond this one or the text that ends there has no room, makes its line endlessly wide. `beside` tells of the line that
 * is measured, where it has less room than others.
 */
export function measureWithTabs(
  text: string,
  measure: RangeMeasure,
  format: ParagraphFormat,
  firstLineIndent: number,
  contentWidth: number,
  beside: () => LineBeside | undefined = () => undefined,
): RangeMeasure {
  const tabs = [...text.matchAll(/\t/g)].map(({ index }) => index)
  if (tabs.length === 0) return measure
  const indent = (format.leftIndentPt ?? 0) * PX_PER_PT
  const { defaultTabStop } = layoutSettings()
  const interval = defaultTabStop > 0 ? defaultTabStop : 36
  return (start, end, isFirstLine = true) => {
    const line = beside()
    const origin = line?.left ?? indent + (isFirstLine ? firstLineIndent : 0)
    const lineWidth = line ? line.right - indent : contentWidth
    const isNarrow = lineWidth < contentWidth - 0.5
    let width = 0
    let position = start
    let isAtRightStop = false
    for (const [index, tab] of tabs.entries()) {
      if (tab < start) continue
      if (tab >= end) break
      width += measure(position, tab)
      const x = origin + width
      // From there the next tab goes on to the next stop.
      const reached = isAtRightStop ? x + 2 * BEFORE_RIGHT_STOP : x
      const stop = nextTabStop(format, reached / PX_PER_PT, interval)
      const fraction = tabAlignmentFraction(stop.alignment)
      const trailing = fraction ? measure(tab + 1, Math.min(tabs[index + 1] ?? text.length, text.length)) : 0
      const isExplicit = format.tabStops?.includes(stop) ?? false
      const stopAt = stop.positionPt * PX_PER_PT - indent
      const place = { distance: x - indent, width: lineWidth, trailing, fraction, stopAt, isExplicit }
      const begins = line && isNarrow ? beginsLineBeside(place, line.left - indent, line.goesOn) : beginsLine(place)
      if (tab > start && begins) return Infinity
      // Until Word 2010, text stands at its stop though that lies beyond the margin, and takes no room from its line.
      const isBeyond =
        !isNarrow && fraction === 0 && isExplicit && stopAt > contentWidth + 0.01 && compatibilityModeOr12() < 15
      const target = isBeyond ? x : alignedTabStart(stop.positionPt * PX_PER_PT, trailing, indent + lineWidth, fraction)
      isAtRightStop = fraction === 1
      width += Math.max(0, target - x - (isAtRightStop ? BEFORE_RIGHT_STOP : 0))
      position = tab + 1
    }
    return width + measure(position, end)
  }
}
