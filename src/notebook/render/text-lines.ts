import { beginsRightToLeft } from '@/text/scripts'
import type { Point, TextElement } from '../model'
import { fontOf, LINE_HEIGHT, lineInsets } from './painter'

type TypedText = Pick<TextElement, 'x' | 'y' | 'text' | 'size' | 'font'>

let measuring: CanvasRenderingContext2D | undefined

/** Gives the width of pieces of the text in page points, as it is drawn. */
export function ruler(text: Pick<TypedText, 'size' | 'font'>): (piece: string) => number {
  measuring ??= document.createElement('canvas').getContext('2d')!
  measuring.font = fontOf(text)
  return (piece) => measuring!.measureText(piece).width
}

/**
 * The text with breaks between its words, so that no line is wider than the room. A word alone may be. Behind the blank
 * between them, by which `joinLines` knows such a break: those that somebody made have none before them.
 */
export function breakLines(text: TypedText, room: number): string {
  const widthOf = ruler(text)
  return text.text
    .replaceAll(/(?<=\S)[^\S\n]+\n/g, '\n')
    .split('\n')
    .map((line) => {
      const lines = ['']
      for (const word of line.match(/\s*\S+|\s+$/g) ?? []) {
        const longer = lines.at(-1)! + word
        if (!lines.at(-1)!.trim() || widthOf(longer.trimEnd()) <= room) lines[lines.length - 1] = longer
        else {
          const start = word.trimStart()
          lines[lines.length - 1] += word.slice(0, word.length - start.length)
          lines.push(start)
        }
      }
      return lines.join('\n')
    })
    .join('\n')
}

/** The text without the breaks that only its room made: another size or other words break it elsewhere. */
export function joinLines(text: TypedText): string {
  const widthOf = ruler(text)
  const lines = text.text.split('\n')
  const widest = Math.max(...lines.map((line) => widthOf(line.trimEnd())))
  return lines.reduce((joined, line, index) => {
    const above = lines[index - 1]!
    const [word = ''] = /^\S+/.exec(line) ?? []
    // Older texts may have a blank before breaks that somebody made.
    const isMade = !/\S\s+$/.test(above) || !word || widthOf(above + word) <= widest
    return joined + (isMade ? '\n' : '') + line
  })
}

/** The room that the text takes as it is drawn, in page points. */
export function textSize(text: TypedText): { readonly width: number; readonly height: number } {
  const widthOf = ruler(text)
  const lines = text.text.split('\n')
  const width = lines.reduce((widest, line) => Math.max(widest, widthOf(line.trimEnd())), 0)
  return { width, height: lines.length * text.size * LINE_HEIGHT }
}

/** Before which letter somebody points. */
export function letterAt(text: TypedText, { x, y }: Point): number {
  const lines = text.text.split('\n')
  const row = Math.max(0, Math.min(lines.length - 1, Math.floor((y - text.y) / (text.size * LINE_HEIGHT))))
  const line = lines[row]!
  const widthOf = ruler(text)
  const inset = x - text.x - lineInsets(text.text, widthOf)[row]!
  const along = beginsRightToLeft(line) ? widthOf(line.trimEnd()) - inset : inset
  let letter = 0
  while (letter < line.length && (widthOf(line.slice(0, letter)) + widthOf(line.slice(0, letter + 1))) / 2 < along)
    letter++
  return lines.slice(0, row).join('\n').length + (row ? 1 : 0) + letter
}
