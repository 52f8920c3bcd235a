import { EQUATION_ATTRIBUTE } from '@/text/equations'
import { makeWrittenLists, unwrapPlain, writeOutCaptions, writeOutPlaces } from '@/ui/canvas'
import { htmlToMarkdown } from '../html/markdown'

/** Elements that plain text would lose. Code editors copy HTML too, but only to colour it. */
const structure = `h1, h2, h3, h4, h5, h6, ul, ol, table, blockquote, a[href], strong, b, em, i, img, math, p + p, p br, div:not([style*="monospace"] *) + div, [${EQUATION_ATTRIBUTE}]`

/** What was copied elsewhere as Markdown; nothing when its plain text says as much. */
export function importRichText(html: string, plainText: string): string | undefined {
  if (!html) return undefined
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  unwrapPlain(body)
  makeWrittenLists(body)
  writeOutPlaces(body)
  writeOutCaptions(body)
  if (!body.querySelector(structure)) return undefined
  const markdown = htmlToMarkdown(body.innerHTML, { htmlTextColor: false })
  return markdown.trim() && markdown !== plainText ? markdown : undefined
}

/** The same for the page, where several lines of code are a block; in the source, they may already stand between fences. */
export const importToPage = (html: string, plainText: string): string | undefined =>
  importRichText(html, plainText) ??
  (/<pre\b/i.test(html) && plainText.trim().includes('\n') ? htmlToMarkdown(html, { htmlTextColor: false }) : undefined)
