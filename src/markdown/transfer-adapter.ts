/*
 * Turns the session's selection into a payload for the AI features, and writes a payload back as
 * one replacement marked with the origin 'ai'. Both directions work on offsets into the Markdown
 * source, and insertion reads content and selection together before it computes anything.
 */
import { type AiTransferAdapter, nothingToCapture, type TransferPayload } from '@/core/ai'
import { htmlToMarkdown } from './html/markdown'
import { type MarkdownAction, markdownType, splitFrontMatter, writeBetween } from './model'
import { sanitizeHtml } from './preview/sanitize'
import { createMarkdownRenderer } from './render/renderer'
import type { MarkdownEditorSession } from './session/session'

/** Gives the selection as Markdown, HTML and text, and takes any of them. */
export function createMarkdownTransferAdapter(session: MarkdownEditorSession): AiTransferAdapter {
  return {
    capture() {
      const { start, end } = session.getSelection()
      if (start === end) throw nothingToCapture()
      const source = session.getDocument().content.slice(start, end)
      const box = document.createElement('div')
      box.append(sanitizeHtml(createMarkdownRenderer({ highlight: false }).render(source)))
      return { payload: { plainText: source, html: box.innerHTML, custom: { [markdownType]: source } } }
    },
    accept: () => [markdownType, 'text/html', 'text/plain'],
    insert(payload) {
      const { content } = session.getDocument()
      const selection = session.getSelection()
      const markdown = readPayload(payload)
      // Settings at the top stay what they are only there: what would stand before or in them becomes blocks behind them.
      const top = splitFrontMatter(content)?.range.end ?? 0
      // If the selection ends before the end of the front matter, the range becomes empty at that
      // end, so nothing selected is replaced. A selection that ends exactly there or later is used
      // as it stands.
      const [{ start, end }, written] =
        selection.end < top ? [{ start: top, end: top }, `${markdown}\n`] : [selection, markdown]
      const text = writeBetween(content, { start, end }, written)
      const action: MarkdownAction = { type: 'replaceText', range: { start, end }, text }
      session.apply(action, { origin: 'ai' })
      return { inserted: true, characters: text.length }
    },
  }
}

function readPayload({ custom, html, plainText }: TransferPayload): string {
  // Markdown wins even as an empty string, since only null or undefined passes on; empty HTML
  // falls through to the plain text.
  return custom?.[markdownType] ?? (html ? htmlToMarkdown(html, { htmlTextColor: false }) : plainText)
}
