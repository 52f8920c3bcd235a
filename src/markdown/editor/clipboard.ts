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

export async function writePlainText(text: string): Promise<void> {
  await navigator.clipboard.writeText(text)
}

/** Both are empty when the clipboard can't be read, as when the user refuses. */
export async function readClipboard(): Promise<{ readonly html: string; readonly plainText: string }> {
  const none = { html: '', plainText: '' }
  try {
    const [item] = await navigator.clipboard.read()
    const read = async (type: string) => (item?.types.includes(type) ? (await item.getType(type)).text() : '')
    return { html: await read('text/html'), plainText: await read('text/plain') }
  } catch {
    return none
  }
}
