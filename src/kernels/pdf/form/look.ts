/*
 * Draws the looks of form widgets as appearance streams: text, lists, and the marks of check boxes
 * and radio buttons. A frame with background and border comes first, measured as the reader sees
 * it after turning. Text is then sized and placed inside it, with the font chosen for the very
 * text to be shown, and a sign the font can't show raises an error instead of leaving a gap.
 * Nothing is written to the file here; the caller gets the stream and adds it.
 */
import {
  isList,
  isName,
  PdfDict,
  type PdfFile,
  PdfName,
  type PdfStream,
  type PdfValue,
  readBox,
  textOf,
} from '@/kernels/pdf-core'
import { formattedText, signsOf } from '@/pdf/model'
import { appearanceStream, number, numbers, type Rotation } from '../drawing'
import { assertShown } from '../text/font'
import type { EditFonts } from '../text/fonts'
import { drawnCharacters, startsFromRight } from '../text/joining'
import { lineHeight, lineStep, lineWidth, wrapParagraphs, wrapText } from '../text/lines'
import { readDefaultAppearance } from './default-appearance'
import { type FieldNode, inherited } from './field-node'
import { fieldOptions, fieldRotation, type FieldWidget, FLAG, type FormField, frameWidth, isListBox } from './fields'
import { fieldFormat } from './script-calls'

/** The name of the font of marks within their drawing. */
const FONT = 'F1'

const smallestText = 4
const largestText = 12
/** How far it is above the line, as a share of the letters' size. */
const middleOfCapitals = 0.36

interface Frame {
  readonly width: number
  readonly height: number
  readonly rotation: Rotation
  readonly border: number
  /** Draws background and border. */
  readonly content: string
}

/**
 * The count of parts picks the operator: 1, 0, 0 gives "1 0 0 RG " for a stroke. An empty list
 * gives no text at all, and so no fill or border.
 */
const colorOperators = (file: PdfFile, value: unknown, operators: readonly [string, string, string]) => {
  const parts = isList(value as never) ? (value as readonly never[]).map((part) => file.number(part) ?? 0) : []
  const operator = { 1: operators[0], 3: operators[1], 4: operators[2] }[parts.length]
  return operator ? `${numbers(...parts)} ${operator} ` : ''
}

/** The field's box as its widget describes it, with lines between the cells of single characters. */
function frameOf(file: PdfFile, { dict }: FieldNode, cells = 1): Frame {
  const box = readBox(file, dict.raw('Rect')) ?? [0, 0, 0, 0]
  const look = file.dict(dict.raw('MK'))
  const rotation = fieldRotation(file, dict)
  // At a quarter turn the sides swap: a box 20 wide and 100 high is drawn as 100 wide and 20 high.
  const isUpright = rotation % 180 === 0
  const width = isUpright ? box[2] - box[0] : box[3] - box[1]
  const height = isUpright ? box[3] - box[1] : box[2] - box[0]
  const style = file.dict(dict.raw('BS'))
  const stroke = colorOperators(file, file.get(look?.raw('BC')), ['G', 'RG', 'K'])
  // A width alone draws nothing; the border needs a colour.
  const border = stroke ? frameWidth(file, dict) : 0
  const fill = colorOperators(file, file.get(look?.raw('BG')), ['g', 'rg', 'k'])
  let content = ''
  if (fill) content += `${fill}0 0 ${numbers(width, height)} re f\n`
  if (border) {
    const dash = isName(style?.raw('S'), 'D') ? '[3] 0 d ' : ''
    // A line is painted to both sides of its path, so the path lies half a width inside. A border
    // of 2 in a box of 100 by 20 gives the rectangle 1 1 98 18.
    const half = border / 2
    const line = isName(style?.raw('S'), 'U')
      ? `0 ${number(half)} m ${numbers(width, half)} l`
      : `${numbers(half, half, width - border, height - border)} re`
    content += `${stroke}${dash}${number(border)} w ${line}`
    // Cells narrower than their lines would be all black.
    for (let cell = 1; cell < cells && cells * Math.max(1, border) < width; cell++) {
      // Only the inner lines are drawn: 5 cells over a width of 100 have them at 20, 40, 60 and
      // 80.
      const x = (width / cells) * cell
      content += ` ${numbers(x, 0)} m ${numbers(x, height)} l`
    }
    content += ' S\n'
  }
  // Saving and restoring the state keeps the border's colour, width and dashes from affecting what
  // is drawn afterwards.
  return { width, height, rotation, border, content: content && `q\n${content}Q\n` }
}

/** Draws the value of a text field or of a list, and says in which font it begins and which option is on top. */
export function drawTextWidget(
  file: PdfFile,
  field: FormField,
  { node }: FieldWidget,
  value: string | readonly string[],
  fonts: EditFonts,
): { readonly look: PdfStream; readonly font: PdfValue; readonly first: number } {
  const longest = inherited(file, field.nodes[0]!, 'MaxLen')
  const hasCells = (field.flags & FLAG.comb) !== 0 && !(field.flags & FLAG.multiline)
  // Without a positive length there is no number of cells, and the text is laid out as an ordinary
  // line.
  const cells = hasCells && typeof longest === 'number' && longest > 0 ? longest : undefined
  const frame = frameOf(file, node, cells)
  const look = readDefaultAppearance(file, node)
  const showsAll = isListBox(field)
  const options = field.type === 'choice' ? fieldOptions(file, field) : []
  const labelOf = (text: string) => options.find((option) => option.value === text)?.label ?? text
  const values = typeof value === 'string' ? [value] : value
  // This one text decides the font, the direction and the size. A list box shows all labels, a
  // password one asterisk for each sign, and anything else its formatted value, with several
  // choices joined by commas.
  const shown = showsAll
    ? options.map(({ label }) => label).join('\n')
    : field.type === 'text' && field.flags & FLAG.password
      ? '*'.repeat(signsOf(values.join('')).length)
      : formattedText(fieldFormat(file, field), values.map(labelOf).join(', '))
  const formFonts = file.dict(file.dict(file.dict(file.catalog.raw('AcroForm'))?.raw('DR'))?.raw('Font'))
  const font = fonts.choose('form', shown, formFonts?.raw(look.fontName))
  const padding = frame.border + 2
  // At least 1 each way, so that tiny boxes don't lead to zero or negative room in the divisions
  // below.
  const inner = { width: Math.max(1, frame.width - padding * 2), height: Math.max(1, frame.height - padding * 2) }
  const stated = Number(inherited(file, node, 'Q')) || 0
  let background = ''
  const draw = (
    text: string,
    size: number,
    x: number,
    y: number,
    width: number,
    isFromRight = startsFromRight(shown),
  ) => {
    const signs = drawnCharacters(text, font.has, isFromRight)
    // Text that runs from the right is set to the right only where the field asks for left, which
    // is also the default. Centred and right fields stay as stated.
    const align = stated === 0 && isFromRight ? 2 : stated
    assertShown(font, signs)
    const free = width - lineWidth(font, signs, size)
    const left = x + (align === 1 ? free / 2 : align === 2 ? free : 0)
    // The matrix sets an absolute position, so each run is placed independently of the one before.
    return signs.length ? `1 0 0 1 ${numbers(left, y)} Tm ${font.show(signs, size)}` : ''
  }

  /** What is chosen can be read on paper, too. */
  const firstShown = (stated: number, count: number) => {
    const isChosen = ({ value: option }: (typeof options)[number]) => values.includes(option)
    const chosen = options.findIndex(isChosen)
    const isSeen = chosen < 0 || options.slice(stated, stated + count).some(isChosen)
    // The stated top stays if a chosen option is in sight. Otherwise the list scrolls to the first
    // chosen one, but not past the end: of 10 options with room for 4, choosing the ninth gives
    // index 8, limited to 6.
    return isSeen ? stated : Math.max(0, Math.min(chosen, options.length - count))
  }

  // Some programs write down as a size what filled the empty field: words that it would cut off are as large as they fit.
  let size = look.size
  let text = ''
  let first = 0
  if (showsAll) {
    size ||= largestText
    const room = inner.height / options.length
    const step = lineStep(font, size, room < lineHeight(font, size) ? Infinity : room)
    const base = (step - lineHeight(font, size)) / 2 + font.ascent * size
    // The small addition makes up for rounding, so that 3.999 rows count as 4.
    first = firstShown(Number(inherited(file, node, 'TI')) || 0, Math.floor(inner.height / step + 0.01))
    let top = frame.height - padding
    for (const option of options.slice(first)) {
      if (top < padding) break
      // The bars are collected apart from the letters and painted before them, or they would cover
      // the text.
      if (values.includes(option.value)) {
        background += `0.6 0.757 0.855 rg ${numbers(frame.border, top - step, frame.width - frame.border * 2, step)} re f\n`
      }
      text += draw(option.label, size, padding, top - base, inner.width)
      top -= step
    }
  } else if (field.flags & FLAG.multiline && field.type === 'text') {
    const fits = (trial: number) =>
      wrapText(font, shown, trial, inner.width).length * lineStep(font, trial, 0) <= inner.height
    // A stated size up to 12 is kept even if the text overflows. With size 0, or a larger one that
    // doesn't fit, sizes are tried from 12 downwards in halves until one fits or 4 is reached.
    if (!size || (size > largestText && !fits(size))) {
      for (size = largestText; size > smallestText && !fits(size);) size -= 0.5
    }
    // Each paragraph begins on its own side.
    const lines = wrapParagraphs(font, shown, size, inner.width)
    const step = lineStep(font, size, inner.height / lines.length)
    // The first baseline lies below the padding, half the spare height of a line and the font's
    // ascent.
    let y = frame.height - padding - (step - lineHeight(font, size)) / 2 - font.ascent * size
    for (const { line, isFromRight } of lines) {
      text += draw(line, size, padding, y, inner.width, isFromRight)
      y -= step
    }
  } else {
    const line = shown.replaceAll(/\s*[\r\n]+\s*/g, ' ')
    // Measured at size 1, the width scales with the size: 20 in a room of 150 allows 150 / 20 =
    // 7.5. Cells ignore it, since each sign has its own room there.
    const width = lineWidth(font, drawnCharacters(line, font.has), 1)
    const isCut = cells ? lineHeight(font, size) > frame.height : width * size > inner.width
    if (!size || (size > largestText && isCut)) {
      const widest = cells || !width ? largestText : inner.width / width
      size = Math.max(
        smallestText,
        Math.min(largestText, widest, (frame.height - frame.border * 2) / lineHeight(font, 1)),
      )
    }
    // Capital letters stand in the middle, as on the screen, unless what hangs below the line needs the room.
    const y = Math.max(frame.height / 2 - middleOfCapitals * size, frame.border - font.descent * size)
    if (cells) {
      const cell = frame.width / cells
      // Signs beyond the last cell aren't drawn. Each one is centred: 8 wide in a cell of 20, it
      // starts 6 from the cell's left edge.
      for (const [index, character] of signsOf(line).slice(0, cells).entries()) {
        const signs = drawnCharacters(character, font.has)
        assertShown(font, signs)
        const left = cell * index + (cell - lineWidth(font, signs, size)) / 2
        text += `1 0 0 1 ${numbers(left, y)} Tm ${font.show(signs, size)}`
      }
    } else text = draw(line, size, padding, y, inner.width)
  }
  const { border } = frame
  // The clip keeps long text off the border. Between BMC and EMC, the Tx mark shows viewers which
  // part they may replace when the value changes.
  const clip = `${numbers(border, border, frame.width - border * 2, frame.height - border * 2)} re W n\n`
  const letters = text && `BT\n${look.colorOperators}\n${font.select(size)}\n${text}ET\n`
  // Without letters no font is reported, which tells editFields to leave the DA entry alone.
  const used = letters ? font.main : null
  const drawn = appearanceStream({
    ...frame,
    content: `${frame.content}/Tx BMC\nq\n${clip}${background}${letters}Q\nEMC\n`,
    resources: letters ? { Font: font.resources() } : {},
  })
  return { look: drawn, font: used, first }
}

/** The mark of a check box or radio button that brings none of its own. */
export function drawButton(file: PdfFile, field: FormField, { node }: FieldWidget, isOn: boolean): PdfStream {
  const frame = frameOf(file, node)
  // A button that is off is only its frame.
  if (!isOn) return appearanceStream(frame)
  // The widget's own caption comes first. The default goes by the radio flag and not by the
  // field's type, as fieldType also calls buttons without that flag radio.
  const mark = textOf(file.get(file.dict(node.dict.raw('MK'))?.raw('CA'))) || (field.flags & FLAG.radio ? 'l' : '4')
  // A box of 20 by 20 with a border of 1 gives 18 * 0.9 = 16.2. The mark then starts (20 - 12.96)
  // / 2 = 3.52 from the left and 4.33 from the bottom.
  const size = Math.max(1, Math.min(frame.width, frame.height) - frame.border * 2) * 0.9
  // All marks of that font are about 0.8 wide and stand about 0.7 high.
  const left = (frame.width - size * 0.8) / 2
  const base = (frame.height - size * 0.7) / 2
  const { colorOperators: color } = readDefaultAppearance(file, node)
  // This is one of the PDF standard's built-in fonts, so no font file has to be embedded.
  const font = PdfDict.of({
    Type: PdfName.of('Font'),
    Subtype: PdfName.of('Type1'),
    BaseFont: PdfName.of('ZapfDingbats'),
  })
  // Only the caption's first character is drawn, written as a hex code: "4" becomes <34>.
  const code = mark.charCodeAt(0).toString(16).padStart(2, '0')
  return appearanceStream({
    ...frame,
    content: `${frame.content}q\nBT\n${color}\n/${FONT} ${number(size)} Tf\n${numbers(left, base)} Td <${code}> Tj\nET\nQ\n`,
    resources: { Font: PdfDict.of({ [FONT]: font }) },
  })
}
