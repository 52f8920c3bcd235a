/*
 * Paints a book on a canvas and gives the picture as a PNG. The book's own cover is fitted inside;
 * without one, or when it can't be decoded, a plain book with title and author is drawn. Shadow,
 * fill and font stay set on the shared context from step to step, so their order matters, and
 * `wrap` measures with the font set last.
 */
import { bookPreviewOf } from '@/core/host'

const fonts = "-apple-system, 'PingFang SC', 'Microsoft YaHei', sans-serif"

/** The cover of the book that a reader shows, else a drawn one with its title, as a PNG data URL. */
export async function captureEpubCover(reader: Element, width = 480, height = 360): Promise<string | undefined> {
  const book = bookPreviewOf(reader)
  const canvas = document.createElement('canvas')
  canvas.width = width
  canvas.height = height
  const context = canvas.getContext('2d')
  if (!book || !context) return undefined
  context.fillStyle = '#f3efe6'
  context.fillRect(0, 0, width, height)
  const cover = book.cover && (await createImageBitmap(book.cover).catch(() => undefined))
  if (cover) {
    // The smaller ratio keeps the proportions and leaves at least 20 pixels on each side. At 480
    // by 360, a cover of 600 by 800 gets min(320 / 800, 440 / 600) = 0.4 and is drawn 240 by 320
    // from (120, 20).
    const scale = Math.min((height - 40) / cover.height, (width - 40) / cover.width)
    const [shownWidth, shownHeight] = [cover.width * scale, cover.height * scale]
    castShadow(context, 'rgba(0, 0, 0, 0.25)', 18)
    context.drawImage(cover, (width - shownWidth) / 2, (height - shownHeight) / 2, shownWidth, shownHeight)
    cover.close()
  } else {
    drawBook(context, (width - 190) / 2, (height - 270) / 2, book.title, book.author)
  }
  return canvas.toDataURL('image/png')
}

function castShadow(context: CanvasRenderingContext2D, color: string, blur: number): void {
  context.shadowColor = color
  context.shadowBlur = blur
  context.shadowOffsetY = 6
}

function drawBook(context: CanvasRenderingContext2D, left: number, top: number, title: string, author: string): void {
  castShadow(context, 'rgba(0, 0, 0, 0.2)', 16)
  context.fillStyle = '#3d5a80'
  context.fillRect(left, top, 190, 270)
  // Otherwise the stripe and the letters would cast the shadow of the book, too.
  context.shadowColor = 'transparent'
  context.fillStyle = 'rgba(255, 255, 255, 0.18)'
  context.fillRect(left + 10, top, 4, 270)
  context.textAlign = 'center'
  context.fillStyle = '#ffffff'
  context.font = `600 20px ${fonts}`
  const middle = left + 95
  for (const [index, line] of wrap(context, title, 154, 4).entries()) {
    context.fillText(line, middle, top + 90 + index * 26)
  }
  context.fillStyle = 'rgba(255, 255, 255, 0.8)'
  context.font = `14px ${fonts}`
  const [line] = wrap(context, author, 154, 1)
  if (line) context.fillText(line, middle, top + 230)
}

/** Breaks between words where it can, inside them where it must; an ellipsis says that there is more. */
function wrap(context: CanvasRenderingContext2D, text: string, width: number, most: number): string[] {
  const fits = (line: string) => context.measureText(line).width <= width
  const lines: string[] = []
  let line = ''
  for (const piece of text.match(
    /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]|\s+|[^\s\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]+/gu,
  ) ?? []) {
    // A piece that is too wide even for a line of its own is taken character by character.
    for (const part of fits(line + piece) || fits(piece) ? [piece] : piece) {
      if (!fits(line + part)) {
        lines.push(line.trimEnd())
        line = ''
      }
      // Blanks at the start of a line are dropped.
      line += line || part.trim() ? part : ''
    }
  }
  if (line) lines.push(line.trimEnd())
  if (lines.length <= most) return lines
  let last = lines[most - 1]!
  // The last line gives up characters until the ellipsis fits beside it.
  while (last && !fits(`${last}…`)) last = last.slice(0, -1)
  return [...lines.slice(0, most - 1), `${last}…`]
}
