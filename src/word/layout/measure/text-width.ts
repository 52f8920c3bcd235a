export type Kerning = 'normal' | 'none'

let shared: CanvasRenderingContext2D | null | undefined

export function measuringContext(): CanvasRenderingContext2D | undefined {
  if (shared === undefined)
    shared = typeof document === 'undefined' ? null : document.createElement('canvas').getContext('2d')
  return shared ?? undefined
}

/** Lays an element out where nobody sees it, and takes it away again whatever happens. */
export function probe<Result>(element: HTMLElement, read: (element: HTMLElement) => Result): Result {
  document.body.append(element)
  try {
    return read(element)
  } finally {
    element.remove()
  }
}

export function hiddenSpan(font: string, kerning: Kerning, spacing = 0): HTMLSpanElement {
  const span = document.createElement('span')
  span.style.cssText = 'position: fixed; visibility: hidden; white-space: pre'
  span.style.font = font
  span.style.fontKerning = kerning
  span.style.fontVariantLigatures = 'none'
  span.style.letterSpacing = `${spacing}px`
  return span
}

/** Letters that fonts draw as one. The page doesn't let them, and the canvas only keeps them apart where they are spaced. */
const JOINED_LETTERS = /f[bfhijklt]|t[fit]/
const LEAST_SPACING = 0.0001

/** In the context's font; the spacing is in pixels. */
export function measureTextWithSpacing(context: CanvasRenderingContext2D, text: string, asked = 0): number {
  const spacing = Number.isFinite(asked) && asked !== 0 ? asked : JOINED_LETTERS.test(text) ? LEAST_SPACING : 0
  if (!spacing) return context.measureText(text).width
  if (!('letterSpacing' in context)) {
    const { font, fontKerning } = context as CanvasRenderingContext2D
    const span = hiddenSpan(font, fontKerning === 'none' ? 'none' : 'normal', spacing)
    span.textContent = text
    return probe(span, (element) => element.getBoundingClientRect().width)
  }
  const previous = context.letterSpacing
  context.letterSpacing = `${spacing}px`
  try {
    return context.measureText(text).width
  } finally {
    context.letterSpacing = previous
  }
}
