import { htmlToMarkdown } from '../html/markdown'

/** Elements that plain text would lose. Code editors copy HTML too, but only to colour it. */
const structure = 'h1, h2, h3, h4, h5, h6, ul, ol, table, blockquote, a[href], strong, b, em, i, img, p + p'

/** What was copied elsewhere as Markdown; nothing when its plain text says as much. */
export function importRichText(html: string, plainText: string): string | undefined {
  if (!html) return undefined
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  // Some programs wrap everything in a bold element that isn't bold.
  for (const wrapper of body.querySelectorAll('b[style*="normal"]')) wrapper.replaceWith(...wrapper.childNodes)
  if (!body.querySelector(structure)) return undefined
  const markdown = htmlToMarkdown(body.innerHTML, { htmlTextColor: false })
  return markdown.trim() && markdown !== plainText ? markdown : undefined
}
