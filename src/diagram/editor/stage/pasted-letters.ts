import { htmlToRichRuns } from '@/ui/canvas'
import type { VsdxTextFormat } from '../../model'
import type { FieldRange } from './field-range'

export interface PastedLetters {
  readonly text: string
  /** Parts that were emphasised where they come from. */
  readonly parts: readonly (FieldRange & { readonly format: VsdxTextFormat })[]
}

const SPACE = /\s/
const solid = (text: string) => text.replaceAll(/\s+/g, '')

/** What a copy holds as text, with its emphasis. Colours and fonts stay behind: shapes have their own. */
export function pastedLetters(plain: string, html: string): PastedLetters {
  const text = plain.replaceAll('\r\n', '\n')
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  const runs = htmlToRichRuns(body).flatMap((paragraph) => paragraph.runs)
  // Both say the same, but have blanks in other places.
  if (solid(text) !== solid(runs.map((run) => run.text).join(''))) return { text, parts: [] }
  let at = 0
  const parts = runs.flatMap(({ text: letters, bold, italic, underline, strikethrough }) => {
    while (SPACE.test(text[at] ?? '')) at++
    const from = at
    for (let left = solid(letters).length; left > 0; at++) if (!SPACE.test(text[at]!)) left--
    const format: VsdxTextFormat = {
      ...(bold && { bold }),
      ...(italic && { italic }),
      ...(underline && { underline: 'single' }),
      ...(strikethrough && { strikethrough }),
    }
    return at > from && Object.keys(format).length > 0 ? [{ from, to: at, format }] : []
  })
  return { text, parts }
}
