/*
 * Tests the renderer from Markdown to HTML, together with the front matter, heading and code
 * colouring helpers it builds on. Most tests are rows of a source and its expected result. The
 * helpers below make a new renderer for each call, so options don't carry over from one case to
 * the next.
 */
import { describe, expect, it } from 'vitest'
import { extractMarkdownHeadings, frontMatterTitle, parseFrontMatterEntries, splitFrontMatter } from '../model'
import { codeSyntaxTokens } from './code-syntax'
import { createMarkdownRenderer } from './renderer'

const render = (source: string, options = {}) => createMarkdownRenderer(options).render(source).trim()
const inline = (source: string, options = {}) => createMarkdownRenderer(options).renderInline(source)

describe('emphasis next to Chinese and Japanese text', () => {
  // By the standard's rules the closing marks in the first row would not close, as they stand
  // between a punctuation sign and a letter.
  it.each([
    ['**「重点」**です', '<strong>「重点」</strong>です'],
    ['中文**强调**中文', '中文<strong>强调</strong>中文'],
    ['a * b *c*', 'a * b <em>c</em>'],
    ['snake_case_name', 'snake_case_name'],
    ['(**a**)', '(<strong>a</strong>)'],
  ])('%s', (source, html) => expect(inline(source)).toBe(html))
})

it('ends an address where the marks around it do', () => {
  // Only the extent of the address matters here, so the attributes for the new browsing context
  // are cut out first.
  expect(render('~~*http://a.b/c*~~').replaceAll(/ (?:target|rel)="[^"]*"/g, '')).toBe(
    '<p><s><em><a href="http://a.b/c">http://a.b/c</a></em></s></p>',
  )
})

// Braces count as attributes only when their content reads as such. The last row never closes its
// brace, so all 50 classes stay text.
it.each([
  ['Dear {name}', '<p>Dear {name}</p>'],
  ['{{ user }} *a*{b}', '<p>{{ user }} <em>a</em>{b}</p>'],
  ['a {.b title="c d"}', '<p class="b" title="c d">a</p>'],
  [`{${'.a'.repeat(50)}`, `<p>{${'.a'.repeat(50)}</p>`],
])('tells text in braces from attributes: %s', (source, html) => expect(render(source)).toBe(html))

describe('formulas', () => {
  // Putting the markup in front of the content shows which kind of dollar signs was recognized.
  const math = (source: string) =>
    createMarkdownRenderer()
      .parseInline(source)
      .filter(({ type }) => type === 'qrn_math')
      .map(({ markup, content }) => markup + content)
  // A dollar after a blank doesn't close: "$a $ b$" is one formula and the two prices are none. A
  // line break is allowed only between double dollars.
  it.each([
    ['$a+b$ and $$c$$', ['$a+b', '$$c']],
    ['costs $5 or $6', []],
    ['$a $ b$', ['$a $ b']],
    ['$a\nb$', []],
    ['$$a\nb$$', ['$$a\nb']],
    ['$a\\$b$', ['$a\\$b']],
    ['\\$a$', []],
    ['$ $', []],
  ])('%j', (source, found) => expect(math(source)).toEqual(found))
})

describe('links and pictures', () => {
  // "README.md" stays text although "md" is also a domain ending. Of the attributes in braces the
  // class is kept and the handler dropped.
  it.each([
    ['[a](https://b.c)', '<a href="https://b.c" target="_blank" rel="noopener noreferrer">a</a>'],
    ['[a](b.md)', '<a href="b.md">a</a>'],
    [
      'see www.a.com or README.md',
      'see <a href="http://www.a.com" target="_blank" rel="noopener noreferrer">www.a.com</a> or README.md',
    ],
    ['[a](javascript:alert(1))', '[a](javascript:alert(1))'],
    ['[a](b){onclick=x .c}', '<a href="b" class="c">a</a>'],
  ])('%s', (source, html) => expect(inline(source)).toBe(html))

  it('ask the host for their addresses', () => {
    const seen: string[] = []
    // The quote in the answer proves that it is escaped on its way into the attribute; "keep"
    // stands for a host that leaves an address alone.
    const resolve = (address: string, { source, tag }: { source: string; tag: string }) => {
      seen.push(`${source} ${tag} ${address}`)
      return address === 'keep' ? undefined : `x:"${address}`
    }
    const options = { allowHtml: true, resolveLink: resolve, resolveResource: resolve }
    expect(inline('![](a) <img src=b alt="src=c"> <a href=\'d\'> <a href="keep"> <b title="e">', options)).toBe(
      `<img src="x:&quot;a" alt=""> <img src="x:&quot;b" alt="src=c"> <a href='x:"d'> <a href="keep"> <b title="e">`,
    )
    // Neither the "src=c" inside the alternative text nor the tag without an address is asked
    // about.
    expect(seen).toEqual(['markdown img a', 'html img b', 'html a d', 'html a keep'])
  })
})

describe('front matter', () => {
  // The range leaves out a byte order mark and takes in the break after the closing line: in the
  // first row 4 + 5 + 4 characters, from 1 to 14.
  it.each([
    ['\uFEFF---\na: 1\n---\nx', { start: 1, end: 14 }, 'a: 1', 'x'],
    ['---\r\na\r\n---\r\nx', { start: 0, end: 13 }, 'a', 'x'],
    ['---\n---\nx', { start: 0, end: 8 }, '', 'x'],
    ['---\na: 1\n...\nx\n\n---\ny', { start: 0, end: 13 }, 'a: 1', 'x\n\n---\ny'],
    ['---\na: 1\nx', undefined],
    ['---', undefined],
    ['a\n---\nb\n---', undefined],
  ])('%j', (source, range, content?, body?) => {
    const found = splitFrontMatter(source)
    expect([found?.range, found?.content, found?.body]).toEqual([range, content, body])
  })

  it('is read where it is a list of keys', () => {
    const entries = (content: string) => parseFrontMatterEntries(splitFrontMatter(`---\n${content}\n---\n`)!)
    // Continued lines lose the indentation of the first one, four blanks, so "y" keeps two of its
    // six.
    expect(entries('a: 1\n\nb-c:\n    x\n      y\n')).toEqual([
      { key: 'a', value: '1\n', simple: false },
      { key: 'b-c', value: 'x\n  y\n', simple: false },
    ])
    // A list has no keys, so there are no entries and the renderer shows the settings as escaped
    // YAML instead.
    expect(entries('- a')).toBeUndefined()
    expect(render('---\n- <a>\n---\nx')).toContain('<code class="language-yaml">- &lt;a&gt;</code>')
    expect(render('---\na: 1\n---\nx', { renderFrontMatter: false })).toBe('<p>x</p>')
  })

  it.each([
    ['Title: "a \\"b\\""', 'a "b"'],
    ["title: 'it''s'", "it's"],
    ['title : plain ', 'plain'],
    ['other: x', ''],
  ])('gives the title in %s', (content, title) =>
    expect(frontMatterTitle(splitFrontMatter(`---\n${content}\n---\n`))).toBe(title),
  )
})

it('gives headings the same ids in outline and preview', () => {
  const source = '---\na: 1\n---\n# A *b* `c`\n\nA\n===\n\n## A {#own}\n\n> # A\n\n# 中文 标题!\n# ?'
  const headings = extractMarkdownHeadings(source)
  expect(headings.map(({ id, level, line }) => `${id} ${level} ${line}`)).toEqual([
    'a-b-c 1 4',
    'a 1 6',
    'own 2 9',
    'a-3 1 11',
    '中文-标题 1 13',
    'heading 1 14',
  ])
  const ids = [...render(source).matchAll(/<h\d id="([^"]*)"/g)].map((match) => match[1])
  expect(ids).toEqual(headings.map(({ id }) => id))
})

it('colours code and draws diagrams', () => {
  expect(codeSyntaxTokens('const a = "b" // c', 'JS').map(({ kind }) => kind)).toEqual(['keyword', 'string', 'comment'])
  // An unknown language gives no tokens, while an empty one leaves it to the text to tell.
  expect([codeSyntaxTokens('x', 'nothing'), codeSyntaxTokens('{"a": 1}', '').length > 0]).toEqual([[], true])
  expect(codeSyntaxTokens('# Hops\n\n    v *= 0.9', '').map(({ kind }) => kind)).toEqual(['title'])
  expect(render('```js\nlet a = "<"\n```')).toContain(
    '<span class="qrn-kit-ui-markdown-code--string">&quot;&lt;&quot;</span>',
  )
  expect(render('```mermaid\ngraph LR\nA-->B\n```')).toMatch(
    /^<p class="qrn-kit-ui-markdown-diagram"><img src="data:image\/svg/,
  )
  expect(render('![a](data:image/svg+xml;base64,PHN2Zy8+)')).toContain('<img src="data:image/svg')
  expect(render('```mermaid\n---\ntitle: A & B\n---\ngraph LR\nA-->B\n```')).toContain(
    '<strong>A &amp; B</strong><br><img ',
  )
  // A kind of diagram that can't be drawn is shown as code.
  expect(render('```mermaid\npie\n```')).toContain('<code class="language-mermaid">')
})

it('marks the blocks on given lines', () => {
  const highlight = { lines: new Set([5, 7]), className: 'x' }
  const html = createMarkdownRenderer({}, highlight).render('---\na: 1\n---\none\n\ntwo\n\n- a\n- b')
  expect(html).not.toContain('class="x"')
  const shifted = createMarkdownRenderer({}, { ...highlight, lines: new Set([6, 8]) }).render(
    '---\na: 1\n---\none\n\ntwo\n\n- a\n- b',
  )
  expect(shifted.match(/<\w+ class="x">\w+/g)).toEqual(['<p class="x">two', '<li class="x">a'])
})
