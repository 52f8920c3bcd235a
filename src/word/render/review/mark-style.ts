/*
 * Turns a mark's name and colour into CSS for changed text. The colour goes through
 * changedColorCss once, and line marks use the result for the letters and the line alike. Names
 * without a case of their own, such as caret and pound, change the colour alone.
 */
import { changedColorCss, type Declarations } from '../declarations'
import type { MarkName } from './markup-options'

/** How a mark draws changed text. */
export function revisionMarkStyle(mark: MarkName, markColor: string): Declarations {
  const color = changedColorCss(markColor)
  const line = (decoration: string, style?: string): Declarations => ({
    color,
    'text-decoration': decoration,
    'text-decoration-style': style,
    'text-decoration-color': color,
  })
  switch (mark) {
    case 'underline':
      return line('underline')
    case 'doubleUnderline':
      return line('underline', 'double')
    case 'strikethrough':
      return line('line-through')
    case 'doubleStrikethrough':
      return line('line-through', 'double')
    case 'bold':
      return { color, 'font-weight': '700' }
    case 'italic':
      return { color, 'font-style': 'italic' }
    default:
      return { color }
  }
}
