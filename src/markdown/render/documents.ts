/*
 * Checks the renderer against a text full of CommonMark examples: it finds each example's Markdown
 * and expected HTML, renders the Markdown with the additions off and compares the two after
 * essence has levelled both sides.
 */
import type { DocumentKind } from '../../../tools/documents/kind'
import { createMarkdownRenderer } from './renderer'

/** The parser as the standard describes it, without this module's additions. */
const plain = {
  allowHtml: true,
  linkify: false,
  attrs: false,
  cjkFriendly: false,
  math: false,
  highlight: false,
  diagrams: false,
  tasks: false,
  linkTargetBlank: false,
}

const example = /^`{32} example\n([^]*?)^\.\n([^]*?)^`{32}$/gm

/** Without heading ids, line breaks between tags, and the ways to write an empty element. */
function essence(html: string): string {
  // Slashes go before the line breaks, so "hr /" followed by a break and a tag ends up the same as
  // a bare "hr" joined to that tag.
  return html
    .replaceAll(/(<h[1-6]) id="[^"]*"/g, '$1')
    .replaceAll(/\s*\/>/g, '>')
    .replaceAll(/>\s*\n\s*/g, '>')
    .replaceAll(/\s*\n\s*</g, '<')
    .trim()
}

export const documents: DocumentKind<string> = {
  extensions: ['txt'],
  open: (bytes) => new TextDecoder().decode(bytes),
  checks: {
    'CommonMark examples'(text) {
      const failures: string[] = []
      for (const [, source, expected] of text.matchAll(example)) {
        // The examples write a tab as an arrow, on both sides.
        const markdown = source!.replaceAll('→', '\t')
        const html = createMarkdownRenderer(plain).renderPart(markdown, {})
        if (essence(html) !== essence(expected!.replaceAll('→', '\t')))
          failures.push(`${markdown}\n=> ${html}\n!= ${expected}`)
      }
      // The count covers all failures, the list only the first 20.
      if (failures.length) throw new Error(`${failures.length} examples differ:\n${failures.slice(0, 20).join('\n')}`)
    },
  },
}
