import { EQUATION_ATTRIBUTE } from '@/text/equations'
import {
  createWrittenLists,
  isWrittenMarker,
  unwrapPlain,
  writeOutCaptions,
  writeOutPlaces,
  writtenListOf,
} from '@/ui/canvas'
import { htmlToMarkdown } from '../html/markdown'

/** Elements that plain text would lose. Code editors copy HTML too, but only to colour it. */
const structure = `h1, h2, h3, h4, h5, h6, ul, ol, table, blockquote, a[href], strong, b, em, i, img, math, p + p, p br, div:not([style*="monospace"] *) + div, [${EQUATION_ATTRIBUTE}]`

/** Word processors write list items as paragraphs, with the marker in their text: makes lists of them. */
function withLists(body: HTMLElement): void {
  const written = createWrittenLists()
  /** The open list of each level. */
  let open: HTMLElement[] = []
  for (const paragraph of body.querySelectorAll('p')) {
    const fact = writtenListOf(paragraph)
    const marker = fact === undefined ? undefined : [...paragraph.querySelectorAll('span')].find(isWrittenMarker)
    if (!marker) continue
    const { kind, level } = written.item(fact!, marker.textContent, marker.style.fontFamily)
    marker.remove()
    if (paragraph.previousElementSibling !== open[0]) open = []
    open.length = Math.min(open.length, level + 1)
    const name = kind === 'bullet' ? 'ul' : 'ol'
    if (open[level] && open[level].localName !== name) open.length = level
    while (open.length <= level) {
      const list = document.createElement(name)
      const outer = open.at(-1)
      if (outer) (outer.lastElementChild ?? outer).append(list)
      else paragraph.before(list)
      open.push(list)
    }
    const item = open[level]!.appendChild(document.createElement('li'))
    item.append(...paragraph.childNodes)
    paragraph.remove()
  }
}

/** What was copied elsewhere as Markdown; nothing when its plain text says as much. */
export function importRichText(html: string, plainText: string): string | undefined {
  if (!html) return undefined
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  unwrapPlain(body)
  withLists(body)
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
