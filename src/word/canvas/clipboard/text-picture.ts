/** Text as a picture, for a paste that nobody edits. */

const FONT = '16px Aptos, Calibri, "Segoe UI", sans-serif'
const LINE = 23
const MOST_LINES = 40
const [NARROWEST, WIDEST] = [80, 560]
/** Rows of cells stay in one line up to here: on the page, the picture is made to fit. */
const WIDEST_TABLE = 3 * WIDEST
const MARGIN = 20
/** Pixels for each one of the page: sharp on dense screens and on paper. */
export const TEXT_PICTURE_DENSITY = 2

/** Lines as wide as they may be, broken between any two characters. */
export function pictureLines(text: string, widthOf: (text: string) => number, widest = WIDEST): string[] {
  const lines: string[] = []
  let line = ''
  for (const character of text.replace(/\r\n?/g, '\n').trimEnd()) {
    const isFull = character !== '\n' && line !== '' && widthOf(line + character) > widest
    if (character !== '\n' && !isFull) {
      line += character
      continue
    }
    lines.push(line)
    if (lines.length === MOST_LINES) return [...lines.slice(0, -1), `${line}…`]
    line = isFull ? character : ''
  }
  return [...lines, line]
}

const COLUMN_GAP = 20

/** Where cells begin that tabs divide, below one another. */
export function columnStarts(text: string, widthOf: (text: string) => number): number[] {
  const starts = [0]
  // Beside a heading over all columns there are only empty cells.
  const rows = text.split('\n').map((line) => line.replace(/\t+$/, '').split('\t'))
  for (let column = 0; rows.some(({ length }) => length > column + 1); column++) {
    const widths = rows.map((cells) => (cells.length > column + 1 ? widthOf(cells[column]!) : 0))
    starts.push(starts[column]! + Math.max(...widths) + COLUMN_GAP)
  }
  return starts
}

export async function renderTextAsPicture(text: string): Promise<File> {
  const canvas = document.createElement('canvas')
  const context = canvas.getContext('2d')
  if (!context) throw new Error('Canvas is unavailable')
  context.font = FONT
  const starts = columnStarts(text.replace(/\r\n?/g, '\n'), (cell) => context.measureText(cell).width)
  const widthOf = (line: string) => {
    const cells = line.split('\t')
    return starts[cells.length - 1]! + context.measureText(cells.at(-1)!).width
  }
  const written = text.replaceAll(/\t+$/gm, '')
  const needed = starts.length > 1 ? Math.max(...written.split('\n').map(widthOf)) : 0
  const widest = needed <= WIDEST_TABLE ? Math.max(WIDEST, needed) : WIDEST
  const lines = pictureLines(written, widthOf, widest)
  const width = Math.min(widest, Math.max(NARROWEST, ...lines.map(widthOf)))
  canvas.width = Math.ceil(TEXT_PICTURE_DENSITY * (width + 2 * MARGIN))
  canvas.height = Math.ceil(TEXT_PICTURE_DENSITY * (LINE * lines.length + 2 * MARGIN))
  context.scale(TEXT_PICTURE_DENSITY, TEXT_PICTURE_DENSITY)
  context.fillStyle = '#ffffff'
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.fillStyle = '#242424'
  context.font = FONT
  context.textBaseline = 'top'
  for (const [index, line] of lines.entries()) {
    for (const [column, cell] of line.split('\t').entries()) {
      context.fillText(cell, MARGIN + starts[column]!, MARGIN + LINE * index)
    }
  }
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'))
  if (!blob) throw new Error('Unable to encode pasted text as a picture')
  return new File([blob], 'clipboard.png', { type: 'image/png' })
}
