import { escapeHtml } from '@/ooxml'
import { codeHighlighter, languageForFileName } from './languages'

/** Longer texts are shown without colours, in UTF-16 units. */
export const longestHighlightedText = 200_000

export interface HighlightOptions {
  readonly maxHighlightLength?: number
  readonly language?: string
  readonly fileName?: string
}

export interface HighlightedCode {
  readonly html: string
  readonly language: string
  /** False where the text is only escaped. */
  readonly highlighted: boolean
}

/** Source code as HTML with classes for its parts. */
export function highlightCode(
  text: string,
  { maxHighlightLength = longestHighlightedText, language: chosen, fileName }: HighlightOptions = {},
): HighlightedCode {
  if (!Number.isSafeInteger(maxHighlightLength) || maxHighlightLength < 0) {
    throw new RangeError('maxHighlightLength must be a non-negative safe integer.')
  }
  const highlighter = codeHighlighter()
  const wanted = chosen?.toLowerCase() ?? languageForFileName(fileName)
  const language = highlighter.getLanguage(wanted) ? wanted : 'plaintext'
  const plain = { html: escapeHtml(text).replaceAll("'", '&#x27;'), language, highlighted: false }
  if (language === 'plaintext' || text.length > maxHighlightLength) return plain
  try {
    const { value: html } = highlighter.highlight(text, { language, ignoreIllegals: true })
    return { html, language, highlighted: true }
  } catch {
    return plain
  }
}

/** A stretch of text with the classes of all elements around it, outermost first. */
export interface HighlightedRange {
  readonly from: number
  readonly to: number
  readonly className: string
}

/** Where in the text the highlighter's elements lie. Its HTML holds only spans, text and five entities. */
export function highlightedRanges(html: string): HighlightedRange[] {
  const ranges: HighlightedRange[] = []
  const classes: string[] = []
  let offset = 0
  let start = 0
  const close = () => {
    const className = classes.filter(Boolean).join(' ')
    if (offset > start && className) ranges.push({ from: start, to: offset, className })
    start = offset
  }
  for (const [token, className] of html.matchAll(/<span(?: class="([^"]*)")?>|<\/span>|&[^;]+;|[^<&]+/g)) {
    if (token.startsWith('<')) {
      close()
      if (token === '</span>') classes.pop()
      else classes.push(className ?? '')
    } else offset += token.startsWith('&') ? 1 : token.length
  }
  close()
  return ranges
}
