/*
 * Lays a box's text out in a hidden element of the page and compares the room it takes with the
 * room it has. The browser breaks the lines, so the answer depends on the font being loaded, and
 * without that the result is undefined. Each measurement adds its own element and removes it
 * again, so calls share no state.
 */
import type { TextFormat } from '@/word/model'

/** A box with text, as drawings hold it. Pixels. */
export interface TextBox {
  readonly width: number
  readonly height: number
  readonly text?: string
  /** "none" keeps the text on its lines. */
  readonly textWrap?: unknown
  readonly textDirection?: string
  readonly textMargins?: {
    readonly top?: number
    readonly right?: number
    readonly bottom?: number
    readonly left?: number
  }
  readonly textFormat?: TextFormat
}

const MARGINS = { top: 7, bottom: 7, left: 10, right: 10 }
const TOLERANCE = 0.5

/** How a box's text comes out at a font size. Nothing without a page, or while its font isn't there. */
export function measureTextBox(box: TextBox, fontSizePt: number) {
  // Text laid out before its font has loaded would take the widths of a fallback font, so no
  // answer is better here.
  if (typeof document === 'undefined' || !document.body || document.fonts?.status !== 'loaded') return undefined
  const { fontFamily = '', bold, italic } = box.textFormat ?? {}
  const font = `${italic ? 'italic ' : ''}${bold ? 'bold ' : ''}${fontSizePt}pt ${JSON.stringify(fontFamily)}`
  if (!document.fonts.check(font)) return undefined
  const margins = { ...MARGINS, ...box.textMargins }
  // Margins the box leaves out keep their defaults: a width of 200 leaves 200 - 10 - 10 = 180. A
  // box smaller than its margins gets 0, not a negative size.
  const availableWidthPx = Math.max(0, box.width - margins.left - margins.right)
  const availableHeightPx = Math.max(0, box.height - margins.top - margins.bottom)
  const isVertical = box.textDirection !== undefined && box.textDirection !== 'horizontal'
  const element = document.createElement('div')
  Object.assign(element.style, {
    position: 'fixed',
    left: '-100000px',
    top: '0',
    visibility: 'hidden',
    width: `${availableWidthPx}px`,
    height: `${availableHeightPx}px`,
    fontFamily: JSON.stringify(fontFamily),
    fontSize: `${fontSizePt}pt`,
    fontWeight: bold ? '700' : '400',
    fontStyle: italic ? 'italic' : 'normal',
    lineHeight: '1.15',
    whiteSpace: box.textWrap === 'none' ? 'pre' : 'pre-wrap',
    wordBreak: 'normal',
    ...(isVertical && { writingMode: 'vertical-rl' }),
  })
  element.textContent = box.text ?? ''
  document.body.append(element)
  try {
    const range = document.createRange()
    range.selectNodeContents(element)
    const frame = element.getBoundingClientRect()
    // The bounds start as the frame and can only grow, so a short text still reports the full
    // available width and height.
    let { left, top, right, bottom } = frame
    for (const line of range.getClientRects()) {
      left = Math.min(left, line.left)
      top = Math.min(top, line.top)
      right = Math.max(right, line.right)
      bottom = Math.max(bottom, line.bottom)
    }
    const overflow =
      frame.left - left > TOLERANCE ||
      frame.top - top > TOLERANCE ||
      right - frame.right > TOLERANCE ||
      bottom - frame.bottom > TOLERANCE
    const context = document.createElement('canvas').getContext('2d')
    if (context) context.font = font
    const metrics = context?.measureText('Hg')
    return {
      overflow,
      widthPx: right - left,
      heightPx: bottom - top,
      availableWidthPx,
      availableHeightPx,
      fontSizePt,
      baselineAscentPx: metrics?.fontBoundingBoxAscent ?? 0,
      baselineDescentPx: metrics?.fontBoundingBoxDescent ?? 0,
    }
  } finally {
    // Also runs when measuring throws, or the element would stay in the page.
    element.remove()
  }
}
