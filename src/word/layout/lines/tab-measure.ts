import { alignedTabStart, nextTabStop, type ParagraphFormat, tabAlignmentFraction } from '@/word/model'
import { layoutSettings } from '../settings'
import type { RangeMeasure } from './line-breaker'

const PX_PER_PT = 96 / 72
/** Text at a right stop ends a little before it. */
const BEFORE_RIGHT_STOP = 0.25

/** Widths with tabs that reach to their stops. `text` has no line breaks. */
export function measureWithTabs(
  text: string,
  measure: RangeMeasure,
  format: ParagraphFormat,
  firstLineIndent: number,
  contentWidth: number,
): RangeMeasure {
  const tabs = [...text.matchAll(/\t/g)].map(({ index }) => index)
  if (tabs.length === 0) return measure
  const indent = (format.leftIndentPt ?? 0) * PX_PER_PT
  const { defaultTabStop } = layoutSettings()
  const interval = defaultTabStop > 0 ? defaultTabStop : 36
  return (start, end, isFirstLine = true) => {
    const origin = indent + (isFirstLine ? firstLineIndent : 0)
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
      const target = alignedTabStart(stop.positionPt * PX_PER_PT, trailing, indent + contentWidth, fraction)
      isAtRightStop = fraction === 1
      width += Math.max(0, target - x - (isAtRightStop ? BEFORE_RIGHT_STOP : 0))
      position = tab + 1
    }
    return width + measure(position, end)
  }
}
