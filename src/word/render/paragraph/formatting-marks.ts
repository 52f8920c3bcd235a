import { h, type VNode } from 'vue'
import { wordAttributes as marks } from '../marks'
import type { NonPrintingCharacters } from './non-printing'

/** Characters with a mark, its name, and the setting that shows it. The style sheet draws the marks. */
const MARKS: Readonly<Record<string, readonly [name: string, setting: keyof NonPrintingCharacters]>> = {
  ' ': ['space', 'spaces'],
  '\u3000': ['wide-space', 'spaces'],
  '\u00a0': ['no-break-space', 'spaces'],
  '\u00ad': ['soft-hyphen', 'optionalHyphens'],
  '\u200b': ['zero-width-space', 'optionalBreaks'],
  '\u200c': ['zero-width-non-joiner', 'optionalBreaks'],
  '\u2028': ['line-separator', 'paragraphMarks'],
  '\u2029': ['paragraph-separator', 'paragraphMarks'],
}

const MARKED = /[ \u3000\u00a0\u00ad\u200b\u200c\u2028\u2029]/

const INNER_QUESTION_MARK = /(\?[\p{L}\p{N}])/u

/** Browsers end lines behind the question mark of an address; documents don't. */
function withoutInnerBreaks(text: string): string | (string | VNode)[] {
  if (!text.includes('?')) return text
  const parts = text.split(INNER_QUESTION_MARK)
  if (parts.length === 1) return text
  return parts.map((part, index) => (index % 2 ? h('span', { key: index, style: 'white-space:nowrap' }, part) : part))
}

/** The text itself while none of its characters is marked; otherwise spans that keep their places in the paragraph. */
export function formattingMarkSpans(
  text: string,
  settings: Readonly<NonPrintingCharacters>,
  offset: number,
): string | (string | VNode)[] {
  const shows = settings.spaces || settings.optionalHyphens || settings.optionalBreaks || settings.paragraphMarks
  if (!shows || !MARKED.test(text)) return withoutInnerBreaks(text)
  const spans: VNode[] = []
  let plain = 0
  const place = (start: number, end: number) => ({
    key: start,
    [marks.inlineOffsetStart]: offset + start,
    [marks.inlineOffsetEnd]: offset + end,
  })
  const endPlain = (end: number) => {
    if (end > plain) spans.push(h('span', place(plain, end), withoutInnerBreaks(text.slice(plain, end))))
  }
  for (let index = 0; index < text.length; index++) {
    const mark = MARKS[text[index]!]
    if (!mark || !settings[mark[1]]) continue
    endPlain(index)
    const props = {
      ...place(index, index + 1),
      class: 'qrn-kit-docx-word-formatting-character',
      'data-word-formatting-mark': mark[0],
    }
    spans.push(h('span', props, text[index]))
    plain = index + 1
  }
  if (spans.length === 0) return withoutInnerBreaks(text)
  endPlain(text.length)
  return spans
}
