/*
 * Runs the sanitizer, the preview surface, the structure reader and the mounted component against
 * a real page, since the expectations rest on layout, computed styles, workers and browser events.
 * Sanitized HTML is compared as serialized markup, and drawn documents by their elements and
 * positions. The tests share the document body and the global object, so each one has to dispose
 * or unmount what it opened and put back the globals it replaced.
 */
import { mount } from '@vue/test-utils'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { readMarkdownStructure } from '../model'
import { createMarkdownRenderer } from '../render/renderer'
import MarkdownPreview from './MarkdownPreview.vue'
import { PreviewSurface } from './preview-surface'
import { sanitizeHtml } from './sanitize'
import { StructureReader } from './structure-reader'

// This only empties the page. A surface, reader or mounted preview has to be ended by the test
// that made it.
afterEach(() => document.body.replaceChildren())

/**
 * Goes through innerHTML so that the browser's own serialization is compared: quoted attributes,
 * and `<` inside a value as `&lt;`.
 */
function clean(html: string): string {
  const box = document.createElement('div')
  box.append(sanitizeHtml(html))
  return box.innerHTML
}

describe('hostile HTML', () => {
  // Each pair is the input, which also names the test, and the exact markup left of it. For
  // `java&#10;script:alert(1)` the parser turns the entity into a line break, the protocol check
  // drops it and finds `javascript`, so the link stays without its href. Attribute order counts
  // too: `disabled` comes after the copied ones.
  it.each([
    ['<script>alert(1)</script>a', 'a'],
    ['<img src=x onerror=alert(1)>', '<img src="x">'],
    [
      '<svg><script>alert(1)</script></svg><math><mi xlink:href="javascript:x">b</mi></math>',
      '<math><mi>b</mi></math>',
    ],
    ['<a href="java&#10;script:alert(1)">a</a><a href=" &#1;vbscript:x">b</a>', '<a>a</a><a>b</a>'],
    [
      '<a href="https://a.b" target=_top>a</a>',
      '<a href="https://a.b" target="_blank" rel="noopener noreferrer">a</a>',
    ],
    ['<iframe src="https://a.b"></iframe><object data=x>c</object><form action=x><input name=p></form>', ''],
    ['<style>*{display:none}</style><link rel=stylesheet href=x><base href=x><meta http-equiv=refresh content=0>', ''],
    [
      '<div style="position:fixed;inset:0;z-index:9;color:red;background:url(x)">a</div>',
      '<div style="color:red">a</div>',
    ],
    ['<p style="margin-top:-900px;width:10px">a</p>', '<p style="width:10px">a</p>'],
    [
      '<img src="data:text/html,<script>1</script>"><img src="data:image/png;base64,AA==">',
      '<img><img src="data:image/png;base64,AA==">',
    ],
    [
      '<noscript><p title="</noscript><img src=x onerror=alert(1)>">',
      '<p title="&lt;/noscript&gt;&lt;img src=x onerror=alert(1)&gt;"></p>',
    ],
    ['<x-y onclick=z>kept <b name=cookie>text</b></x-y><!-- c -->', 'kept <b>text</b>'],
    ['<h1 id=selkaHarmonyHost>a</h1><p id="">b</p>', '<h1 id="markdown-selkaHarmonyHost">a</h1><p>b</p>'],
    ['<input type=checkbox checked onclick=x><input type=text>', '<input type="checkbox" checked="" disabled="">'],
  ])('%s', (html, expected) => expect(clean(html)).toBe(expected))

  it('runs nothing in a preview that allows HTML', async () => {
    // Inline handlers look names up on the global object, so one that survived would be recorded
    // here.
    vi.stubGlobal('hit', vi.fn())
    const markdown =
      '<img src=x onerror="hit()">\n\n<svg onload="hit()"></svg>\n\n<a href="javascript:hit()">a</a>\n\n<details open ontoggle="hit()"></details>'
    const box = document.body.appendChild(document.createElement('div'))
    box.append(sanitizeHtml(createMarkdownRenderer({ allowHtml: true }).render(markdown)))
    // The listeners are added in the same task as the elements, before the browser can deliver
    // either event.
    const once = (name: string, selector: string) =>
      new Promise((resolve) => box.querySelector(selector)!.addEventListener(name, resolve))
    for (const link of box.querySelectorAll('a')) link.click()
    // These are the events whose inline handlers were in the source. Once both have arrived, a
    // handler left in place would already have run.
    await Promise.all([once('error', 'img'), once('toggle', 'details')])
    expect(hit).not.toHaveBeenCalled()
    vi.unstubAllGlobals()
  })
})

declare const hit: () => void

describe('a rendered document', () => {
  // Each part is about 1,000 characters long. Titles repeat after seven parts, and `[link][x]`
  // becomes a link only if the source defines `x` somewhere, even far below.
  const paragraphs = (count: number) =>
    Array.from({ length: count }, (_, index) => `# Part ${index % 7}\n\n${'word '.repeat(200)}[link][x]`)
  // The fixed height makes the scroller much smaller than the longer texts, so most of such a
  // document lies outside the visible area.
  const open = (options = {}) => {
    const scroller = document.body.appendChild(document.createElement('div'))
    scroller.style.cssText = 'height: 400px; overflow: auto'
    const root = scroller.appendChild(document.createElement('div'))
    return { root, surface: new PreviewSurface(root, options, scroller) }
  }

  it('looks as if it had been rendered at once', async () => {
    const source = `---\ntitle: T\n---\n${paragraphs(30).join('\n\n')}\n\n[x]: https://a.b`
    const { root, surface } = open()
    surface.show(source, readMarkdownStructure(source))
    // Sections may be drawn after `show` returns, so the comparison has to wait for all 30
    // headings.
    await vi.waitFor(() => expect(root.querySelectorAll('h1')).toHaveLength(30))
    const whole = document.createElement('div')
    whole.append(sanitizeHtml(createMarkdownRenderer().render(source)))
    // Joining the inner HTML leaves out the section elements themselves, which the whole rendering
    // doesn't have.
    const parts = [...root.children].map((section) => section.innerHTML).join('')
    expect(parts).toBe(whole.innerHTML)
    surface.dispose()
  })

  it('draws only what an edit changed', async () => {
    const texts = paragraphs(12)
    const { root, surface } = open()
    const show = () => surface.show(texts.join('\n\n'), readMarkdownStructure(texts.join('\n\n')))
    show()
    const before = [...root.children]
    // With a word before it, `#` no longer starts a heading, so the edit changes the kind of block
    // and not just its text.
    texts[6] = `changed ${texts[6]}`
    show()
    const after = [...root.children]
    expect(after.length).toBe(before.length)
    // Elements are compared by identity: a section drawn again counts as new even if it looks the
    // same.
    expect(after.filter((section) => !before.includes(section)).length).toBeLessThan(3)
    const { element } = surface.sectionAt(texts.join('\n\n').indexOf('changed'))!
    expect(element.textContent).toContain('changed')
    surface.dispose()
  })

  it('has headings where their lines are, however much room stands above them', () => {
    const { root, surface } = open()
    const source = `a${'\n'.repeat(20)}# b\n\nc`
    surface.show(source, readMarkdownStructure(source))
    const { top } = root.querySelector('h1')!.getBoundingClientRect()
    expect([root.children.length, surface.heightOfLine(21), surface.lineAtHeight(top)]).toEqual([1, top, 21])
    surface.dispose()
  })

  it('doesn’t look for the side of each line in a log, which takes browsers minutes', async () => {
    const { root, surface } = open()
    // One paragraph of 80,000 characters. `isolate` gives it a single direction, where `plaintext`
    // would have the browser work one out for each line.
    const source = 'ريح '.repeat(20_000)
    surface.show(source, readMarkdownStructure(source))
    await vi.waitFor(() => expect(root.querySelector('p')).not.toBeNull())
    const { direction, unicodeBidi } = getComputedStyle(root.querySelector('p')!)
    expect([direction, unicodeBidi]).toEqual(['rtl', 'isolate'])
    surface.dispose()
  })

  it('has the marks of a list in several languages where each item begins', async () => {
    const { root, surface } = open()
    // Digits have no direction of their own, so the last item is expected to run like the first
    // one, from right to left.
    const source = '- ريح\n- 風\n- wind\n- 12'
    surface.show(source, readMarkdownStructure(source))
    await vi.waitFor(() => expect(root.querySelector('li')).not.toBeNull())
    expect([...root.querySelectorAll('li')].map((item) => getComputedStyle(item).direction)).toEqual([
      'rtl',
      'ltr',
      'ltr',
      'rtl',
    ])
    surface.dispose()
  })

  it('is read beside the page when it is long', async () => {
    const reader = new StructureReader()
    const source = paragraphs(20_000).join('\n\n')
    const [superseded, shown] = [vi.fn(), vi.fn()]
    // The second call makes the first promise resolve without an answer; otherwise `Promise.all`
    // would wait forever.
    await Promise.all([reader.read(source, {}, superseded), reader.read(`${source}\n\n# End`, {}, shown)])
    expect(superseded).not.toHaveBeenCalled()
    const counts = shown.mock.calls.map(([structure]) => structure.headings.length)
    // More than one answer means that a part was shown before the whole.
    expect(counts.length).toBeGreaterThan(1)
    expect(counts.at(-1)).toBe(20_001)
    const again = vi.fn()
    // The same worker goes on from the text it read before, so the last heading must come from the
    // new one.
    await reader.read(`${source}\n\n# The end`, {}, again)
    expect(again.mock.lastCall![0].headings.at(-1).text).toBe('The end')
    reader.dispose()
  })

  it('is read all the same when the worker can’t be fetched', async () => {
    const Fetched = Worker
    // Ignores the address the reader passes, so the worker's error handler runs and the text is
    // read on the page instead.
    const missing = class extends Fetched {
      constructor() {
        super('/missing.js', { type: 'module' })
      }
    }
    vi.stubGlobal('Worker', missing)
    const reader = new StructureReader()
    const source = paragraphs(2000).join('\n\n')
    const counts: number[] = []
    await reader.read(source, {}, ({ headings }) => counts.push(headings.length))
    vi.stubGlobal('Worker', Fetched)
    await reader.read(`${source}\n\n# End`, {}, ({ headings }) => counts.push(headings.length))
    // The failed worker was let go, so the second read starts a real one. It may answer in parts,
    // hence only the first and last counts are certain.
    expect([counts[0], counts.at(-1)]).toEqual([2000, 2001])
    reader.dispose()
  })
})

it('gives the whole of a long text when all is copied, with formulas that can be read as words', () => {
  const source = `# Long\n\n${'A $\\sqrt{x^2}$ line.\n\n'.repeat(400)}| a | b |\n| - | - |\n| c | d |\n\n- end\n\n\`\`\`js\nx\n\`\`\``
  const props = { document: { source, structure: readMarkdownStructure(source) }, options: {} }
  const preview = mount(MarkdownPreview, { attachTo: document.body, props })
  window.getSelection()!.selectAllChildren(document.body)
  const clipboardData = new DataTransfer()
  // A made-up event carries its own clipboard data, which the preview's handler fills before
  // `dispatchEvent` returns.
  preview.element.dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }))
  const lines = clipboardData.getData('text/plain').split('\n')
  expect(lines).toEqual(['Long', ...Array.from({ length: 400 }, () => 'A √x² line.'), 'a\tb', 'c\td', 'end', 'x'])
  // One heading, 400 paragraphs and one list item make 402.
  expect(clipboardData.getData('text/html').match(/<(?:h1|p|li)>/g)).toHaveLength(402)
  expect(clipboardData.getData('text/html')).toContain('<code class="language-js">')
  preview.unmount()
})

it('follows a link to a place in a long text that is read only after the click', async () => {
  // The 200 paragraphs after the heading leave enough room to scroll it to the top.
  const source = `[there](#end)\n\n${'text\n\n'.repeat(2000)}# End\n\n${'text\n\n'.repeat(200)}`
  const { sections, ...whole } = readMarkdownStructure(source)
  // Stands for a first partial answer: the link can be clicked, but its target isn't known until
  // the props change.
  const begun = { ...whole, sections: sections.slice(0, 1), headings: [] }
  const preview = mount(MarkdownPreview, {
    attachTo: document.body,
    props: { document: { source, structure: begun }, options: {}, style: 'height: 400px' },
  })
  await preview.get('a').trigger('click')
  await preview.setProps({ document: { source, structure: { ...whole, sections } } })
  expect(preview.get('h1').element.getBoundingClientRect().top).toBeLessThan(60)
  preview.unmount()
})
