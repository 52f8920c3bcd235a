import { signsOf } from '@/pdf/model'
import type { TextFont } from './font'
import { type DrawnCharacter, drawnCharacters, startsFromRight } from './joining'

type Measured = Pick<TextFont, 'has' | 'width'>

export const lineWidth = (font: Pick<TextFont, 'width'>, signs: readonly DrawnCharacter[], size: number): number =>
  signs.reduce((sum, { character }) => sum + font.width(character), 0) * size

const widthOf = (font: Measured, text: string, size: number) => lineWidth(font, drawnCharacters(text, font.has), size)

/** Breaks text at blanks and between ideographs; a word that is too wide for a line, anywhere. */
export function wrapText(font: Measured, text: string, size: number, width: number): string[] {
  const lines: string[] = []
  for (const paragraph of text.replaceAll(/\r\n?/g, '\n').split('\n')) {
    let line = ''
    const pieces = paragraph.match(/\s+|[^\s\u2e80-\u9fff\uac00-\ud7af\uf900-\ufaff\uff00-\uff60]+|./gu) ?? []
    for (const piece of pieces) {
      if (widthOf(font, line + piece.trimEnd(), size) <= width) {
        line += piece
        continue
      }
      if (line.trim()) {
        lines.push(line.trimEnd())
        line = ''
      }
      if (/^\s+$/.test(piece)) continue
      for (const character of signsOf(piece)) {
        if (line && widthOf(font, line + character, size) > width) {
          lines.push(line)
          line = ''
        }
        line += character
      }
    }
    lines.push(line.trimEnd())
  }
  return lines
}

/** Each line, and whether its paragraph begins on the right. */
export const wrapParagraphs = (
  font: Measured,
  text: string,
  size: number,
  width: number,
): { readonly line: string; readonly isFromRight: boolean }[] =>
  text.split(/\r\n?|\n/).flatMap((paragraph) => {
    const isFromRight = startsFromRight(paragraph)
    return wrapText(font, paragraph, size, width).map((line) => ({ line, isFromRight }))
  })

/** How far apart lines stand where there is room, by the size of their letters: as while they are typed. */
const usualLine = 1.15

/** From the top of letters to the bottom of those that reach below their line. */
export const lineHeight = ({ ascent, descent }: Pick<TextFont, 'ascent' | 'descent'>, size: number): number =>
  (ascent - descent) * size

/**
 * From one line to the next where each has this much room. Some fonts are far higher than their letters, which would reach
 * out of a field that they filled while they were typed.
 */
export const lineStep = (font: Pick<TextFont, 'ascent' | 'descent'>, size: number, room: number): number =>
  Math.min(usualLine * size, Math.max(lineHeight(font, size), room))
