import type { ParagraphBlock } from '@/word/model'

/** A number as people type it in front of a line: "1. ", "2.3) ", "a) ", "iv. ". */
const TYPED = /^\s*\(?(?:\d+(?:\.\d+)*|[A-Za-z]|[ivxlcdm]+|[IVXLCDM]+)[.)]\s+/

export const hasAutomaticNumbering = ({ numbering }: ParagraphBlock): boolean =>
  Boolean(numbering?.marker.trim()) && numbering!.format !== 'bullet'

/** How much of a text repeats the number that its paragraph shows by itself. */
export function typedNumberLength(text: string, marker = ''): number {
  const typed = TYPED.exec(text)?.[0].length ?? 0
  const own = marker.trim()
  const repeats = own !== '' && text.startsWith(own) && /^\s/.test(text.slice(own.length))
  const length = typed || (repeats ? own.length + /^\s+/.exec(text.slice(own.length))![0].length : 0)
  // Something has to remain of the line.
  return length < text.length ? length : 0
}
