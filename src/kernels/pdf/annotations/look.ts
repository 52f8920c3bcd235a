/*
 * Writes the PDF operators that show an annotation as a marker, a line, a shape, a note or wrapped
 * text. drawAnnotation works upright in a frame that starts at 0, 0 in the bottom left, and
 * appearanceStream adds the matrix that turns the result for the page. Names used in the content,
 * such as G0 or the font, must also be in the resources handed over with it. Only free text needs
 * fonts; it settles its size first and places its lines afterwards.
 */
import { type Box, PdfDict, PdfName, type PdfStream } from '@/kernels/pdf-core'
import { firstLine, writingPadding as padding } from '@/pdf/model'
import { appearanceStream, colorParts, number, numbers, type Rotation } from '../drawing'
import { assertShown } from '../text/font'
import type { EditFonts } from '../text/fonts'
import { drawnCharacters } from '../text/joining'
import { lineStep, lineWidth, wrapParagraphs, wrapText } from '../text/lines'

/**
 * The keys are also the list of kinds that can be drawn: DrawnKind and isDrawnKind follow from
 * them, so a new key needs a case in drawAnnotation too.
 */
export const defaultColors = {
  Text: '#FFD54F',
  FreeText: '#000000',
  Highlight: '#FFE066',
  Underline: '#2E7D32',
  StrikeOut: '#D32F2F',
  Square: '#D32F2F',
  Circle: '#D32F2F',
} as const

export type DrawnKind = keyof typeof defaultColors
/**
 * Asks for own keys only, since `in` would also accept inherited names such as "toString".
 */
export const isDrawnKind = (type: string): type is DrawnKind => Object.hasOwn(defaultColors, type)

export interface AnnotationLook {
  readonly type: DrawnKind
  readonly color: string
  readonly contents: string
  /** Its rectangle on the page. */
  readonly box: Box
  readonly rotation: Rotation
  /** The size of written letters that have enough room. */
  readonly letters: number
  /** Stretches of marked text as shown, from the bottom left of the rectangle; the whole rectangle without them. */
  readonly stretches?: readonly Box[]
}

/** How an annotation looks, upright as the page is shown. */
export function drawAnnotation(look: AnnotationLook, fonts: EditFonts): PdfStream {
  const { type, color, box, rotation } = look
  const isUpright = rotation % 180 === 0
  const [across, up] = [box[2] - box[0], box[3] - box[1]]
  // A quarter turn swaps the sides: a box of 80 by 15 at rotation 90 is drawn as 15 wide and 80
  // high, and the matrix turns it back into the box.
  const width = isUpright ? across : up
  const height = isUpright ? up : across
  const frame = { width, height, rotation }
  const parts = numbers(...colorParts(color))
  const stretches = look.stretches ?? [[0, 0, width, height]]
  // Strokes one horizontal line per stretch. The callbacks get the stretch, so that height and
  // thickness suit each line of marked text by itself.
  const lines = (place: (stretch: Box) => number, thickness: (stretch: Box) => number) =>
    stretches
      .map((stretch) => {
        const y = place(stretch)
        return `${number(thickness(stretch))} w ${numbers(stretch[0], y)} m ${numbers(stretch[2], y)} l S\n`
      })
      .join('')
  // A sixteenth of the stretch's height: 1 for a height of 16, and 0.5 for 8 or less, so that
  // lines under small text stay visible.
  const thin = (stretch: Box) => Math.max(0.5, (stretch[3] - stretch[1]) / 16)

  switch (type) {
    case 'Highlight': {
      const { ink, opacity } = markerInk(color)
      return appearanceStream({
        ...frame,
        content: `/G0 gs\n${numbers(...ink)} rg\n${stretches
          .map(([left, bottom, right, top]) => `${numbers(left, bottom, right - left, top - bottom)} re f\n`)
          .join('')}`,
        resources: { ExtGState: PdfDict.of({ G0: PdfDict.of({ BM: PdfName.of('Multiply'), ca: opacity }) }) },
      })
    }
    case 'Underline':
      // The middle of the line lies one thickness above the bottom edge, which keeps the whole
      // stroke inside the stretch.
      return appearanceStream({ ...frame, content: `${parts} RG\n${lines((box) => box[1] + thin(box), thin)}` })
    case 'StrikeOut':
      return appearanceStream({ ...frame, content: `${parts} RG\n${lines((box) => (box[1] + box[3]) / 2, thin)}` })
    case 'Square':
      return appearanceStream({
        ...frame,
        content: `${parts} RG 1.5 w ${numbers(0.75, 0.75, width - 1.5, height - 1.5)} re S\n`,
      })
    case 'Circle':
      return appearanceStream({ ...frame, content: `${parts} RG 1.5 w ${ellipse(width, height)} S\n` })
    case 'Text':
      return appearanceStream({ ...frame, content: note(width, height, parts) })
    case 'FreeText':
      return freeText(look, frame, parts, fonts)
  }
}

/**
 * The strongest ink that looks like this colour when it is multiplied with the page at this opacity. Programs that can't
 * multiply would cover the words with an opaque one.
 */
function markerInk(color: string): { readonly ink: readonly number[]; readonly opacity: number } {
  const taken = colorParts(color).map((part) => 1 - part)
  // The part that takes most from white sets the opacity. #FFE066 takes 0, 0.1216 and 0.6, so the
  // opacity is 0.6 and the ink about 1, 0.797 and 0; on white the last part gives 1 - 0.6 + 0.6 *
  // 0 = 0.4, as in the colour. White takes nothing, and the 1 in place of 0 avoids dividing by
  // zero.
  const opacity = Math.round((Math.max(...taken) || 1) * 1e4) / 1e4
  // Rounding can leave the opacity slightly below the largest part, hence the lower limit of 0.
  return { ink: taken.map((part) => Math.max(0, 1 - part / opacity)), opacity }
}

/**
 * Four Bézier curves, one per quarter, starting at the right and running against the clock; 0.5523
 * is the usual factor for bringing such a curve close to a quarter circle. The radii are 0.75
 * shorter than half the sides, half of the 1.5 line width, so that the stroke isn't cut off at the
 * edge of the box.
 */
function ellipse(width: number, height: number): string {
  const [rx, ry] = [width / 2 - 0.75, height / 2 - 0.75]
  const [cx, cy] = [width / 2, height / 2]
  const [kx, ky] = [rx * 0.5523, ry * 0.5523]
  return [
    `${numbers(cx + rx, cy)} m`,
    `${numbers(cx + rx, cy + ky, cx + kx, cy + ry, cx, cy + ry)} c`,
    `${numbers(cx - kx, cy + ry, cx - rx, cy + ky, cx - rx, cy)} c`,
    `${numbers(cx - rx, cy - ky, cx - kx, cy - ry, cx, cy - ry)} c`,
    `${numbers(cx + kx, cy - ry, cx + rx, cy - ky, cx + rx, cy)} c h`,
  ].join('\n')
}

/** A speech bubble with lines. */
function note(width: number, height: number, color: string): string {
  // The bubble is drawn on a grid of 20 by 20, centred, and only ever made smaller. In a box of 30
  // by 10 its size is 10, the scale 0.5 and the left edge 10.
  const size = Math.min(20, width, height)
  const [left, bottom] = [(width - size) / 2, (height - size) / 2]
  return `q ${numbers(size / 20, 0, 0, size / 20, left, bottom)} cm
${color} rg 0.35 G 0.8 w 1 j
2 5 m 2 18 l 18 18 l 18 5 l 9 5 l 5 1 l 5 5 l h B
5 14.5 m 15 14.5 l 5 11.5 m 15 11.5 l 5 8.5 m 11 8.5 l S
Q
`
}

function freeText(
  { contents, letters }: AnnotationLook,
  frame: { width: number; height: number; rotation: Rotation },
  color: string,
  fonts: EditFonts,
): PdfStream {
  const font = fonts.choose('annotation', contents)
  // At least 1, as a box narrower than its padding would leave a negative width for wrapping.
  const inner = Math.max(1, frame.width - padding * 2)
  const firstHeight = firstLine - font.descent
  const fits = (size: number) => {
    const { length } = wrapText(font, contents, size, inner)
    return firstHeight * size + (length - 1) * lineStep(font, size, 0) <= frame.height - padding * 2
  }
  let size = letters
  // Shrinks by half a point until the text fits, but stops once half the wanted size is reached:
  // 12 goes down to 6 at the lowest. Text that is still too long is drawn at that size and runs
  // past the bottom.
  while (size > letters / 2 && !fits(size)) size -= 0.5
  const lines = wrapParagraphs(font, contents, size, inner)
  // The height left below the first line is shared among the gaps between the lines. With a single
  // line there is no gap, and the step then only moves `y` after that line is placed.
  const step = lineStep(font, size, (frame.height - padding * 2 - firstHeight * size) / (lines.length - 1))
  let y = frame.height - padding - firstLine * size
  let text = ''
  for (const { line, isFromRight } of lines) {
    const signs = drawnCharacters(line, font.has, isFromRight)
    assertShown(font, signs)
    const x = padding + (isFromRight ? inner - lineWidth(font, signs, size) : 0)
    // Tm sets the position anew for each line, so no line depends on the one before. An empty line
    // writes nothing but still moves `y` down.
    if (signs.length) text += `1 0 0 1 ${numbers(x, y)} Tm ${font.show(signs, size)}`
    y -= step
  }
  return appearanceStream({
    ...frame,
    content: text && `BT\n${color} rg\n${font.select(size)}\n${text}ET\n`,
    resources: text ? { Font: font.resources() } : {},
  })
}
