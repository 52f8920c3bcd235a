/*
 * Checks how chapters become pages: parsing, sanitizing, choosing between alternatives and
 * pointing pictures and styles at the book's own files. A small book in memory feeds the loader
 * and the resource tests, while the others parse markup directly. It needs a real DOM, because the
 * results are read through selectors, attributes and blob addresses.
 */
import { describe, expect, test } from 'vitest'
import { decodePoint, encodePoint } from '../renderer/points'
import { chooseCases, loadChapterDocument, sanitizeChapterDocument } from './chapter'
import { parseEpubMarkup } from './markup'
import type { EpubBook } from './book'
import { resolveBookPath } from './paths'
import { EpubResourceUrls } from './resources'

/**
 * The two style sheets import each other, so following imports without a stop would never end.
 */
const files: Record<string, string> = {
  'O/a.css': '@import "b.css"; p { background: url(i.png); mask: url(#m) } q { background: url(https://x.org/i.png) }',
  'O/b.css': '@import url(a.css) screen; b { color: red }',
  'O/i.png': 'png',
}
/**
 * `resolve` ignores case as the archive does, but the reading methods need the exact name.
 */
const book = {
  archive: { resolve: (path: string) => Object.keys(files).find((name) => name.toLowerCase() === path.toLowerCase()) },
  read: (path: string) => new TextEncoder().encode(files[path]),
  readText: (path: string) => files[path],
  mediaType: (path: string) => (path.endsWith('.png') ? 'image/png' : 'application/xhtml+xml'),
} as unknown as EpubBook

test('a chapter loses what could run or lead away', () => {
  const page = parseEpubMarkup(
    `<html xmlns="http://www.w3.org/1999/xhtml"><head><base href="/"/><meta http-equiv="refresh" content="0"/></head>
     <body onload="x()"><script>x()</script><a href=" java&#10;script:x()">a</a><p class="k">text</p></body></html>`,
    'application/xhtml+xml',
  )
  // The address hides its scheme behind a leading space and an encoded line feed. Both must be
  // stripped before comparing, or the link would keep its `href`.
  sanitizeChapterDocument(page)
  expect(page.querySelector('script, base, meta')).toBeNull()
  expect([page.body.attributes.length, page.querySelector('a')!.attributes.length]).toEqual([0, 0])
  expect(page.querySelector('p')!.className).toBe('k')
})

test('a fault in a chapter hides nothing of what follows its empty elements', () => {
  const page = parseEpubMarkup(
    '<html xmlns="http://www.w3.org/1999/xhtml"><head><title/></head><body><a id="p"/>One & <br/>two</body></html>',
    'application/xhtml+xml',
  )
  // The bare ampersand makes this invalid XML. Under plain HTML rules the title would swallow all
  // that follows and the link would wrap the words, so the full text and the empty link show that
  // neither happened.
  expect([page.body.textContent, page.querySelector('a')!.textContent]).toEqual(['One & two', ''])
})

test.each([
  ['x', 'picture'],
  ['http://www.w3.org/1998/Math/MathML', 'formula'],
])('of what a book offers for %s one is shown', (namespace, shown) => {
  const page = parseEpubMarkup(
    `<!DOCTYPE html PUBLIC "-//W3C//DTD XHTML 1.1//EN" "http://www.w3.org/TR/xhtml11/DTD/xhtml11.dtd">
     <html xmlns="http://www.w3.org/1999/xhtml" xmlns:e="http://www.idpf.org/2007/ops"><body><e:switch>
     <e:case required-namespace="${namespace}"><p>formula</p></e:case><e:default><p>picture</p></e:default>
     </e:switch>&eacute;</body></html>`,
    'application/xhtml+xml',
  )
  // Namespace `x` is none that can be drawn, so its case is passed over for the default. The
  // MathML case comes first and wins.
  chooseCases(page)
  expect(page.body.textContent!.trim()).toBe(`${shown}é`)
})

test.each([
  ['O/i.png', 'image/png', 'img[src^="blob:"]', ''],
  ['O/b.css', 'text/plain', 'pre', files['O/b.css']],
])('%s in the reading order is a page', (href, mediaType, query, text) => {
  const item = { index: 0, href, mediaType, linear: true, size: 1 }
  // A picture gets a page with an `img`, which has no text, and plain text is put into a `pre`
  // unchanged. The loader uses only `href` and `mediaType` of the item.
  const shown = loadChapterDocument(book, item, new EpubResourceUrls(book)).querySelector(`body > ${query}`)
  expect(shown?.textContent).toBe(text)
})

describe('pictures and styles', () => {
  test('come from the book alone', () => {
    const resources = new EpubResourceUrls(book)
    const page = parseEpubMarkup(
      '<html><head><link rel="stylesheet" href="A.css"></head><body><img src="i.png"><img src="https://x.org/i.png"></body></html>',
      'text/html',
    )
    resources.rewriteChapter(page, 'O/1.xhtml')
    const [own, foreign] = page.querySelectorAll('img')
    expect(own!.src).toMatch(/^blob:/)
    expect(foreign!.hasAttribute('src')).toBe(false)
    const css = page.querySelector('style')!.textContent!
    expect(css).toContain('b { color: red }')
    // In order, these are the book's own picture, the mask that points to a fragment and the
    // picture from elsewhere. Just the first keeps an address.
    expect(css.match(/url\("blob:|none/g)).toEqual(['url("blob:', 'none', 'none'])
    resources.dispose()
  })

  test('are all that a page may hold of other pages', () => {
    const resources = new EpubResourceUrls(book)
    const page = parseEpubMarkup(
      `<body><iframe src="2.xhtml"></iframe><embed src="2.xhtml"><object data="2.xhtml"><p>Instead</p></object>
       <object data="data:text/html,x"></object><object data="i.png" width="9">Map</object>
       <svg><image href="https://x.org/i.png"/><image xlink:href="i.png"/></svg></body>`,
      'text/html',
    )
    resources.rewriteChapter(page, 'O/1.xhtml')
    expect(page.querySelector('iframe, embed, object')).toBeNull()
    // An object that can't be shown gives way to the content inside it, while one holding a
    // picture becomes an `img` with that content as its `alt`.
    expect(page.querySelector('p')!.textContent).toBe('Instead')
    const { src, width, alt } = page.querySelector('img')!
    expect([src, width, alt]).toEqual([expect.stringMatching(/^blob:/), 9, 'Map'])
    const drawn = [...page.querySelectorAll('image')].map((image) => image.getAttribute('href'))
    // The foreign drawing stays but loses its address. The other had `xlink:href` and now answers
    // to plain `href`.
    expect(drawn).toEqual([null, expect.stringMatching(/^blob:/)])
    resources.dispose()
  })
})

// Fragments are dropped and escapes decoded. A bare fragment returns the base untouched, since
// decoding `50%` would throw.
test.each([
  ['../Images/p.png', 'OEBPS/Text/c1.xhtml', 'OEBPS/Images/p.png'],
  ['/cover.xhtml', 'OEBPS/Text/c1.xhtml', 'cover.xhtml'],
  ['a%20b.xhtml#x', 'OEBPS/Text/c1.xhtml', 'OEBPS/Text/a b.xhtml'],
  ['#x', 'O/50%.xhtml', 'O/50%.xhtml'],
])('%s from %s is %s', (reference, base, expected) => expect(resolveBookPath(reference, base)).toBe(expected))

test('a place leads back to where it was taken', () => {
  const { body } = parseEpubMarkup('<p>One</p><p>Two <b>three</b></p>', 'text/html')
  const text = body.querySelector('b')!.firstChild!
  const point = encodePoint(body, text, 2)!
  // Counted from 0 among all child nodes: the second paragraph, its `b` after the text "Two ", the
  // text in that, then the offset of 2 letters.
  expect(point).toBe('1/1/0:2')
  expect(decodePoint(body, point)).toEqual({ node: text, offset: 2 })
  // The body has no eighth child, and such a place gives undefined instead of an error.
  expect(decodePoint(body, '7/1:0')).toBeUndefined()
})
