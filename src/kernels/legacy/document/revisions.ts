import { attribute } from './docx-package'

/** Who inserted or deleted a text, and when. */
export interface Revision {
  readonly kind: 'ins' | 'del'
  readonly author: string | undefined
  /** The date packed into four bytes, as older files have it. */
  readonly date: number | undefined
}

const two = (number: number) => String(number).padStart(2, '0')

/** The tag before a changed text. */
export function revisionTag({ kind, author, date }: Revision): string {
  const stamp = date ?? 0
  const [minute, hour, day, month, year] = [
    stamp & 63,
    (stamp >> 6) & 31,
    (stamp >> 11) & 31,
    (stamp >> 16) & 15,
    (stamp >> 20) & 511,
  ]
  const when = day && month ? ` w:date="${1900 + year}-${two(month)}-${two(day)}T${two(hour)}:${two(minute)}:00Z"` : ''
  return `<w:${kind} w:id="0" w:author="${attribute(author?.trim() || '?')}"${when}>`
}
