import { escapeHtml } from '@/ooxml'
import { parseFrontMatterEntries, type FrontMatter } from '../model'

/** The settings of a document as a table of keys and values, or as they are when they hold more than that. */
export function renderFrontMatterHtml(frontMatter: FrontMatter): string {
  const entries = parseFrontMatterEntries(frontMatter)
  if (!entries?.length) {
    const code = `<pre><code class="language-yaml">${escapeHtml(frontMatter.content)}</code></pre>`
    const label = '<span class="qrn-kit-ui-markdown-frontmatter__label">Front matter</span>'
    return `<section class="qrn-kit-ui-markdown-frontmatter-raw" data-markdown-frontmatter="true">${label}${code}</section>\n`
  }
  const rows = entries.map(({ key, value }) => {
    const text = escapeHtml(value).replaceAll('\n', '<br>')
    return `<tr><th scope="row">${escapeHtml(key)}</th><td>${text}</td></tr>`
  })
  return `<table class="qrn-kit-ui-markdown-frontmatter" data-markdown-frontmatter="true"><tbody>${rows.join('')}</tbody></table>\n`
}
