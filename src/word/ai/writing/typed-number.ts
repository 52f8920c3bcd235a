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

const BULLET = /^\s*[•◦▪·*–-]\s+/
const COUNTED = /^\s*\(?(\d+)[.)]\s+/

/** The number of a list entry, as the paragraph shows it by itself or, unless it does, as it is typed. */
export const countedNumber = ({ numbering }: Pick<ParagraphBlock, 'numbering'>, text: string): number =>
  Number(/^\(?(\d+)[.)]?$/.exec(numbering?.marker.trim() ?? '')?.[1] ?? COUNTED.exec(text)?.[1] ?? 0)

/**
 * How much of each text repeats what it gets as an entry of a list. Numbers count only where they run on from the one
 * `above`, so that what is read stays the same: "3. April" keeps its day.
 */
export function typedMarkLengths(texts: readonly string[], isBullet: boolean, above: number): readonly number[] {
  const start = Number(COUNTED.exec(texts[0] ?? '')?.[1]) === 1 ? 1 : above + 1
  const found = texts.map((text, index) => {
    const typed = (isBullet ? BULLET : COUNTED).exec(text)
    const isNext = isBullet || Number(typed?.[1]) === start + index
    return typed && isNext && typed[0].length < text.length ? typed[0].length : 0
  })
  return found.every((length) => length > 0) ? found : []
}

/** The same for one line that becomes the entry so many places below one of a list. */
export function typedMarkLength(line: string, { numbering }: ParagraphBlock, count: number): number {
  if (!numbering?.marker.trim()) return 0
  return typedMarkLengths([line], numbering.format === 'bullet', countedNumber({ numbering }, '') + count - 1)[0] ?? 0
}
