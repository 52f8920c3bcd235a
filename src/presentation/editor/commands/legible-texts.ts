import { normalizeHexColor } from '@/ui/base'
import { isPainted, paintedUnder, type PptxElement, type PptxParagraph, type PptxRunStyle } from '../../model'
import type { MarkedText } from '../text/pasted-text'

/** How light a colour is to the eye, from 0 to 1; nothing for names and patterns. */
function lightness(color: string | undefined): number | undefined {
  const digits = normalizeHexColor(color ?? '')?.slice(1)
  if (!digits) return undefined
  const [red = 0, green = 0, blue = 0] = [0, 2, 4].map((at) => Number.parseInt(digits.slice(at, at + 2), 16) / 255)
  return 0.299 * red + 0.587 * green + 0.114 * blue
}

/** Whether letters of a colour can't be told from the ground that they come to. */
export function isLostOn(color: string | undefined, ground = '#FFFFFF', least = 0.2): boolean {
  const [letters, behind] = [lightness(color), lightness(ground)]
  return letters !== undefined && behind !== undefined && Math.abs(letters - behind) < least
}

/** Some letters of a text with changing colours are as lost as all. */
const isRunLostOn = ({ color, fillGradient }: PptxRunStyle, ground?: string): boolean =>
  isLostOn(color, ground) || Boolean(fillGradient?.stops.some((stop) => isLostOn(stop.color, ground)))

function plainStyle<Style extends PptxRunStyle>(style: Style): Style {
  const {
    color: _,
    fillGradient: __,
    themeRefs,
    ...rest
  } = style as Style & {
    readonly themeRefs?: { readonly color?: string }
  }
  const { color: ___, ...refs } = themeRefs ?? {}
  return { ...rest, ...(Object.keys(refs).length > 0 && { themeRefs: refs }) } as Style
}

/** The one colour that an element paints its place with. */
function plainFill(element: PptxElement): string | undefined {
  if (element.type !== 'text' && element.type !== 'shape') return undefined
  const { fill, fillGradient, fillImage, fillPattern } = element
  return fillGradient || fillImage || fillPattern ? undefined : fill
}

/** Texts that leave their slide without its ground: those that nobody could read on the new one take the usual colour. */
export function legibleTexts(elements: readonly PptxElement[], slideGround?: string): readonly PptxElement[] {
  return elements.map((element) => {
    if (element.type !== 'text' || isPainted(element)) return element
    const under = paintedUnder(elements, element)
    const ground = under ? plainFill(under) : slideGround
    if (under && !ground) return element
    if (!element.paragraphs.some(({ runs }) => runs.some((run) => isRunLostOn(run, ground)))) return element
    const legible = <Style extends PptxRunStyle>(style: Style) =>
      isRunLostOn(style, ground) ? plainStyle(style) : style
    const { defaultRunStyle } = element
    return {
      ...element,
      ...(defaultRunStyle && { defaultRunStyle: legible(defaultRunStyle) }),
      paragraphs: element.paragraphs.map(({ endRunStyle, ...paragraph }): PptxParagraph => ({
        ...paragraph,
        runs: paragraph.runs.map(legible),
        ...(endRunStyle && { endRunStyle: legible(endRunStyle) }),
      })),
    }
  })
}

/**
 * The same for words from a page, which take the usual colour of the slide's texts. What was chosen for white paper, as grey
 * and the blue of links, is soon too dark on a dark slide. Words on a light mark stay dark.
 */
export function legibleMarks(given: MarkedText, slideGround?: string): MarkedText {
  const least = (lightness(slideGround) ?? 1) < 0.5 ? 0.3 : undefined
  const marks = given.marks.map((mark) => {
    const { color, ...others } = mark.fields
    const { highlight } = others
    if (typeof highlight === 'string') {
      const isDark = color === undefined && (lightness(highlight) ?? 0) > 0.5
      return isDark ? { ...mark, fields: { ...others, color: '#000000' } } : mark
    }
    return typeof color === 'string' && isLostOn(color, slideGround, least) ? { ...mark, fields: others } : mark
  })
  return { ...given, marks }
}
