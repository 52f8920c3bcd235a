/*
 * Turns rendered HTML into the text of a complete page: the markup is sanitized, gathered in a
 * body element and serialized behind a fixed style sheet.
 */
import { sanitizeHtml } from '../preview/sanitize'

/**
 * With overflow hidden, content larger than the frame is cut off, not scrolled.
 */
const style = `
:root { color-scheme: light; }
body { margin: 0; overflow: hidden; background: transparent; font: 12pt/1.45 system-ui, sans-serif; }
body > :first-child { margin-top: 0; }
body > :last-child { margin-bottom: 0; }
h1, h2, h3, h4, h5, h6, p, ul, ol, blockquote { margin-block: 0.5em; }
blockquote { margin-inline: 0; padding-left: 1em; border-left: 3px solid #d0d7de; }
code, pre { background: #f6f8fa; font-family: monospace; }
img, video, svg, table { max-width: 100%; }
table { border-collapse: collapse; }
th, td { padding: 4px 8px; border: 1px solid #d0d7de; }
th:not([align]) { text-align: left; }
a { text-decoration: underline; }`

/** A page of its own round rendered HTML, without anything that acts. */
export function htmlPreviewPage(html: string): string {
  // Never attached to the open document; it only gathers the nodes for serializing.
  const body = document.createElement('body')
  body.append(sanitizeHtml(html))
  // outerHTML brings the body tags itself, so the template adds none.
  return `<!doctype html><html><head><meta charset="utf-8"><style>${style}</style></head>${body.outerHTML}</html>`
}
