/*
 * Lays out small pages in a real browser, captures them and compares the items with what the
 * markup should look like. Pages are 400 by 200 pixels, which are 300 by 150 points, so expected
 * numbers are pixels times 0.75. Some tests go on to write a PDF and read it again, to check what
 * only shows in the file. Most of the later tests look at a single page through a helper that also
 * lists what lies within groups.
 */
import { PDFDocument } from '@cantoo/pdf-lib'
import { afterEach, expect, it } from 'vitest'
import { type PageItem, renderPagesToPdf } from '../index'
import { capturePages } from './index'

const pages: HTMLElement[] = []
// `splice(0)` empties the list while handing out its elements, so the next test starts with a
// blank document.
afterEach(() => pages.splice(0).forEach((element) => element.remove()))

const page = (content: string) => {
  const element = document.createElement('div')
  pages.push(element)
  // The relative position makes absolute children count from the corner of the page. Letters of
  // 20px are 15 points, lines of 40px are 30.
  element.style.cssText = 'position:relative;width:400px;height:200px;background:white;font:20px/40px Arial'
  element.innerHTML = content
  document.body.append(element)
  return element
}

it('reads what is drawn on a page, in points and in painting order', async () => {
  const { pages } = await capturePages([
    page(`
      <p style="position:absolute;z-index:1;left:40px;top:20px;margin:0;color:rgb(255 0 0 / 50%)"><u>Two words</u></p>
      <div style="position:absolute;left:0;top:100px;width:80px;height:20px;background:#0000ff"></div>
      <div style="position:absolute;left:100px;top:0;width:40px;height:40px;transform:rotate(90deg)">up</div>
      <svg width="40" height="40" viewBox="0 0 20 20" style="position:absolute;left:200px;top:0"><path d="M0 0h10v10z" fill="#00ff00"/></svg>
      <p style="visibility:hidden">unseen</p>`),
  ])
  const [{ width, height, items }] = pages as [(typeof pages)[number]]
  expect([width, height]).toEqual([300, 150])
  // The paragraph comes first in the markup but last here, because of its z-index. Its underline
  // precedes its two words, the hidden paragraph is missing, and the white of the page itself is
  // no item.
  expect(items.map(({ kind }) => kind)).toEqual(['rectangle', 'group', 'path', 'rectangle', 'text', 'text'])
  expect(items[0]).toMatchObject({ x: 0, top: 75, width: 60, height: 15, fill: '#0000ff' })
  expect(items[1]).toMatchObject({ items: [{ text: 'up' }] })
  // 20 units of the viewBox fill 40 pixels, so a unit is 2 pixels or 1.5 points, and 200 pixels
  // from the left are 150 points.
  expect(items[2]).toMatchObject({ transform: [1.5, 0, 0, 1.5, 150, 0], fill: '#00ff00' })
  // The half transparent colour is split into a plain one and an opacity.
  expect(items[4]).toMatchObject({ text: 'Two', x: 30, color: '#ff0000', opacity: 0.5, fontSize: 15 })

  const { blob, pageCount } = await renderPagesToPdf({ pages })
  expect(pageCount).toBe(1)
  expect(await blob.slice(0, 5).text()).toBe('%PDF-')
})

it('keeps links, each line of them, and drops those that lead nowhere', async () => {
  // The heading is kept from the edge by padding, not by a margin, so its box starts at the very
  // top of the page, just where a link to the page itself leads.
  const second = page('<h2 id="tides" style="margin:0;padding:40px 0 0">Tides</h2>')
  second.id = 'second'
  const plan = await capturePages([
    page(`<p style="margin:0;width:150px"><a href="https://harbour.example/ships">All ships of the harbour</a></p>
      <a href="#tides">Tides</a> <a href="#nowhere">Nowhere</a> <a href="javascript:alert(1)">Script</a>
      <a href="#second" style="position:absolute;left:100px;top:100px;width:40px;height:20px"></a>`),
    second,
  ])
  // The first link breaks into two lines and counts twice. The plan still holds those that will
  // lead nowhere.
  expect(plan.pages[0]!.links).toHaveLength(6)
  const { blob } = await renderPagesToPdf(plan)
  const sheets = (await PDFDocument.load(await blob.arrayBuffer())).getPages()
  const links = sheets[0]!.node.Annots()!
  const texts = links.asArray().map((one) => String(sheets[0]!.doc.context.lookup(one)))
  // The unknown anchor and the script are dropped when the file is written: two lines of the first
  // link and two links to the second page remain.
  expect(texts).toHaveLength(4)
  expect(texts.filter((text) => text.includes('(https://harbour.example/ships)'))).toHaveLength(2)
  // PDF counts heights from the bottom, so 150 is the top of a page that is 150 points high.
  const toSecondPage = expect.stringContaining(`[ ${sheets[1]!.ref} /XYZ 0 150 null ]`)
  expect(texts.slice(2)).toEqual([toSecondPage, toSecondPage])
})

it('leaves no failure behind when it is given up while a picture is read', async () => {
  const unheard: unknown[] = []
  const hear = (event: PromiseRejectionEvent) => void unheard.push(event.reason)
  window.addEventListener('unhandledrejection', hear)
  const given = new AbortController()
  const linkTarget = () => {
    // Blocks the thread for 50 milliseconds. Whatever finishes meanwhile can't be handled before
    // the abort that follows.
    for (const end = performance.now() + 50; performance.now() < end;);
    given.abort()
    return undefined
  }
  const ship = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAAAAACH5BAEAAAAALAAAAAABAAEAAAICRAEAOw=='
  const pages = [page(`<img src="${ship}" width="40" height="40"><a href="#ship">Ship</a>`)]
  await expect(capturePages(pages, { signal: given.signal, linkTarget })).rejects.toThrow('abort')
  // The browser reports unhandled rejections only after the running task, so the listener has to
  // stay for a while.
  await new Promise((resolve) => setTimeout(resolve, 50))
  window.removeEventListener('unhandledrejection', hear)
  expect(unheard).toEqual([])
})

it('draws lines that are layers of a background', async () => {
  // A gradient of one colour, which is captured as a plain rectangle.
  const black = 'linear-gradient(#000 0 0)'
  const layers = [
    `${black} 0 calc(100% - 0px)/100% 2px no-repeat`,
    `${black} 0 0/1px 100% no-repeat`,
    'repeating-linear-gradient(90deg,#f00 0 4px,#0000 4px 6px) 0 0/100% 2px no-repeat',
  ]
  // An array within a template is joined by commas, which is also how CSS separates its layers.
  const { pages } = await capturePages([
    page(`<div style="position:absolute;left:0;top:0;width:80px;height:40px;background:${layers}"></div>`),
  ])
  // The last layer lies lowest and comes first. Its dashes of 4 pixels in a period of 6 are 3 and
  // 1.5 points, and its middle, 1 pixel down, is at 0.75. The first layer, 2 pixels high in a box
  // of 40, starts at 38 pixels or 28.5 points.
  expect(pages[0]!.items).toEqual([
    expect.objectContaining({ kind: 'line', x2: 60, top1: 0.75, thickness: 1.5, dashArray: [3, 1.5] }),
    expect.objectContaining({ kind: 'rectangle', x: 0, top: 0, width: 0.75, height: 30 }),
    expect.objectContaining({ kind: 'rectangle', x: 0, top: 28.5, width: 60, height: 1.5 }),
  ])
})

it('writes letters that a gradient shines through in one of its colours', async () => {
  const look = 'color:transparent;background:linear-gradient(#f00,#0f0,#00f);background-clip:text'
  const { pages } = await capturePages([page(`<span style="${look}">Ships</span>`)])
  // Letters take one colour only, the middle one of the three.
  expect(pages[0]!.items).toMatchObject([{ kind: 'text', color: '#00ff00', opacity: 1 }])
})

it('tells lines apart that lie close together, also within words', async () => {
  // Lines of 18px are lower than the letters' own boxes at 20px, so boxes of neighbouring lines
  // overlap.
  const { pages } = await capturePages([
    page('<p style="margin:0;width:100px;line-height:18px;word-break:break-all">Lighthousekeepersdaughter</p>'),
  ])
  const texts = pages[0]!.items.filter((item) => item.kind === 'text')
  // Nothing is lost or added where the word is broken.
  expect(texts.map(({ text }) => text).join('')).toBe('Lighthousekeepersdaughter')
  expect(texts.length).toBeGreaterThan(1)
  // The paragraph is 75 points wide, so a wider text would have run two lines together.
  expect(Math.max(...texts.map(({ width }) => width))).toBeLessThan(76)
})

it('leaves out marks without a look, for which other fonts would draw the words', async () => {
  const [sheet] = (await capturePages([page('Ring \u202a+33\u00a06\u202c or \u2066late\u2069r')])).pages
  expect(sheet!.items.flatMap((item) => (item.kind === 'text' ? [item.text] : [])).join(' ')).toBe(
    'Ring +33 6 or late r',
  )
})

it('draws brackets the way that the text around them runs', async () => {
  const { pages } = await capturePages([
    page(
      '<p dir="rtl" style="margin:0">שלום (<b>Sea</b>) ה-Port:</p><p style="margin:0">Sea (שלום)</p>' +
        '<p dir="rtl" style="margin:0">מול Bar (Sea).</p><p dir="rtl" style="margin:0">מול Bar (<b>Sea</b>)</p>',
    ),
  ])
  // Items on the same line share a baseline, so it serves as the key.
  const lines = new Map<number, { x: number; text: string }[]>()
  for (const item of pages[0]!.items) {
    if (item.kind === 'text') lines.set(item.baseline, [...(lines.get(item.baseline) ?? []), item])
  }
  // Sorted by their place from left to right, the texts show what the eye sees, whatever order
  // they were captured in.
  const drawn = [...lines.values()].map((line) =>
    line
      .toSorted((a, b) => a.x - b.x)
      .map(({ text }) => text)
      .join(' '),
  )
  expect(drawn).toEqual([': Port - ה ( Sea ) שלום', 'Sea ( שלום )', '. Bar ( Sea ) מול', 'Bar ( Sea ) מול'])
  // For copying and searching, the order of the items and their `actualText` count. A bracket that
  // is mirrored on the page must still read as it does in the source.
  const read = pages[0]!.items.map((item) => (item.kind === 'text' ? (item.actualText ?? item.text) : ''))
  expect(read.join('')).toBe('שלום(Sea)ה-Port:Sea(שלום)מולBar(Sea).מולBar(Sea)')
})

it('keeps pictures in backgrounds', async () => {
  const dot = `url("data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="20" height="10"><path d="M0 0h20v10H0z"/></svg>')}")`
  // The style is set by script because the quotes around the address would end a style attribute
  // in the markup.
  const box = document.createElement('div')
  box.style.cssText = `position:absolute;left:0;top:0;width:80px;height:40px;background:${dot} 1px 1px no-repeat`
  const sheet = page('')
  sheet.append(box)
  const { pages } = await capturePages([sheet])
  // The picture has no size in the style, so the background is painted on a canvas as large as the
  // whole box: 80 by 40 pixels, or 60 by 30 points.
  expect(pages[0]!.items).toMatchObject([{ kind: 'image', width: 60, height: 30, mimeType: 'image/png' }])
})

it('keeps gradients and pictures of drawings, in a file for archives too', async () => {
  // The address contains double quotes, hence the single ones around it in the markup below.
  const dot = 'data:image/svg+xml,%3Csvg xmlns="http://www.w3.org/2000/svg" width="20" height="10"/%3E'
  const plan = await capturePages([
    page(`<svg width="400" height="200" viewBox="0 0 200 100">
      <defs>
        <linearGradient id="sea" x1="0" y1="0" x2="0" y2="1"><stop stop-color="#00f"/><stop offset="1" stop-color="#0ff" stop-opacity="0"/></linearGradient>
        <pattern id="net" width="4" height="4" patternUnits="userSpaceOnUse"><path d="M0 0h4" stroke="red"/></pattern>
      </defs>
      <rect x="10" y="20" width="40" height="30" fill="url(#sea)"/>
      <rect x="60" y="20" width="40" height="30" fill="url(#net)"/>
      <image href='${dot}' x="120" y="0" width="40" height="40"/>
    </svg>`),
  ])
  const [sea, net, picture] = plan.pages[0]!.items
  // The gradient runs over a square of 1 by 1, which the transform stretches to 40 by 30 and moves
  // to the corner of the shape at 10, 20.
  expect(sea).toMatchObject({
    fill: { kind: 'linear', transform: [40, 0, 0, 30, 10, 20], stops: [{ opacity: 1 }, { offset: 1, opacity: 0 }] },
  })
  // A pattern has no counterpart among the fills here; it's kept as a picture within a group.
  expect(net).toMatchObject({ kind: 'group', items: [{ kind: 'image' }] })
  // Fitted into its place, as wide as that and in its middle.
  expect(picture).toMatchObject({
    transform: [1.5, 0, 0, 1.5, 0, 0],
    items: [{ x: 120, top: 10, width: 40, height: 20 }],
  })

  const { blob } = await renderPagesToPdf(plan, { conformance: 'pdfa-2b' })
  const file = await PDFDocument.load(await blob.arrayBuffer())
  const objects = file.context.enumerateIndirectObjects().map(([, object]) => String(object))
  // Type 2 is a linear shading. Shadings in PDF carry no opacity, so a gradient that fades takes a
  // second one as its mask.
  expect(objects.filter((text) => text.includes('/ShadingType 2'))).toHaveLength(2)
  // The mark of the output intent that files for archives need.
  expect(objects.some((text) => text.includes('/GTS_PDFA1'))).toBe(true)
  // The cast gets a wrong value past the compiler, to reach the check at run time.
  await expect(renderPagesToPdf(plan, { conformance: 'pdfa' as 'pdf' })).rejects.toThrow('Unsupported PDF conformance')
})

it('draws lines of text as they are, and nothing that is cut off', async () => {
  const styles = ['solid', 'double', 'dotted', 'dashed', 'wavy']
  const { pages } = await capturePages([
    page(
      `${styles.map((style) => `<u style="color:blue;text-decoration:underline ${style} red">${style}</u><br>`).join('')}
      <div style="position:absolute;top:0;left:200px;height:20px;clip-path:inset(-50px -50px 0)">shown<br>hidden</div>`,
    ),
  ])
  const { items } = pages[0]!
  const lines = items.filter(({ kind }) => kind !== 'text' && kind !== 'group')
  // One rectangle for the solid line and two for the double one, a dashed line each for dots and
  // dashes, and a path for the wave.
  expect(lines.map(({ kind }) => kind)).toEqual(['rectangle', 'rectangle', 'rectangle', 'line', 'line', 'path'])
  // The line has its own colour, not the blue of the letters.
  for (const line of lines) expect(Object.values(line)).toContain('#ff0000')
  const cut = items.filter(({ kind }) => kind === 'group')
  // The clip reaches 50 pixels beyond the top and the sides but ends with the box, 20 pixels or 15
  // points down, above the second line of text.
  expect(cut.every((item) => item.kind === 'group' && item.clip!.top + item.clip!.height === 15)).toBe(true)
  expect(cut).toHaveLength(2)
})

/**
 * Captures a single page and flattens its groups. A group stands before its contents in the list,
 * so it counts as an item too.
 */
const itemsOf = async (content: string) => {
  const { pages } = await capturePages([page(content)])
  const all = (items: readonly PageItem[]): PageItem[] =>
    items.flatMap((item) => (item.kind === 'group' ? [item, ...all(item.items)] : [item]))
  return all(pages[0]!.items)
}

it.each(['horizontal-tb', 'vertical-rl'])('puts the reading of a word beside it in text that runs %s', async (mode) => {
  const element = page(`<p style="writing-mode:${mode};margin:40px"><span data-reading="まつり">祭</span>だ</p>`)
  // The option names the attribute that holds the reading.
  const { pages } = await capturePages([element], { textAbove: 'data-reading' })
  const texts = pages[0]!.items.flatMap((item) => (item.kind === 'text' ? [item] : []))
  const [word, reading] = ['祭', 'ま'].map((letter) => texts.find(({ text }) => text.startsWith(letter))!)
  const isVertical = mode === 'vertical-rl'
  // Across the page the reading is one text, so no item is its second letter alone. Down the page
  // each letter is placed by itself.
  expect(texts.map(({ text }) => text).includes('つ')).toBe(isVertical)
  // Beside a vertical word the reading stands to the right; above a horizontal one it must not be
  // shifted that far.
  expect(reading!.x > word!.x + 5).toBe(isVertical)
  expect(reading!.baseline < word!.baseline - 10).toBe(true)
})

it('draws the line above a text at its top', async () => {
  const items = await itemsOf(
    `<math><mrow style="text-decoration:overline"><mi>g</mi></mrow><mo>=</mo><mi>h</mi></math>`,
  )
  const [line, ...others] = items.filter(({ kind }) => kind === 'rectangle') as { width: number; top: number }[]
  // Looked up by what it isn't, as a single letter in a formula is drawn as its mathematical
  // italic, not as the "g" of the markup.
  const letter = items.find((item) => item.kind === 'text' && item.text !== '=')
  expect(others).toEqual([])
  // The line covers the first letter only, not the whole formula.
  expect(line!.width).toBeLessThan(20)
  expect(line!.top).toBeLessThan((letter as { baseline: number }).baseline - 5)
})

it('draws the lines and the large signs of formulas', async () => {
  const items = await itemsOf(`<math><mfrac><mi>a</mi><mn>2</mn></mfrac><mo>+</mo><msqrt><mi>b</mi></msqrt></math>`)
  // The bar, and the line above the root.
  expect(items.filter(({ kind }) => kind === 'rectangle')).toHaveLength(2)
  const texts = items.flatMap((item) => (item.kind === 'text' ? [item] : []))
  // The letters are drawn as mathematical italics, and `actualText` keeps the plain one for
  // copying.
  expect(texts.map(({ text }) => text)).toEqual(['𝑎', '2', '+', '√', '𝑏'])
  expect(texts[0]!.actualText).toBe('a')
  // The root sign grows with what stands below it, and its height is recorded.
  expect(texts[3]!.grown!.height).toBeGreaterThan(10)
})

it('leaves signs that could grow on the line of their formula', async () => {
  const items = await itemsOf(
    '<math style="font:24px DejaVu Math TeX Gyre"><mi>x</mi><mo>⟹</mo><mo>⌊</mo><mi>y</mi><mo>⌋</mo></math>',
  )
  // Signs that did grow are placed by other rules and are left out of the comparison.
  const lines = items.flatMap((item) => (item.kind === 'text' && !item.grown ? [item.baseline] : []))
  expect(Math.max(...lines) - Math.min(...lines)).toBeLessThan(1.5)
})

it('draws the bar between the halves of a large fraction, whatever settings its letters have', async () => {
  const items = await itemsOf(
    '<div style="font-size:48px;font-kerning:none;font-feature-settings:\'liga\' 0"><math display="block"><mfrac><mi>a</mi><mn>2</mn></mfrac></math></div>',
  )
  const bars = items.flatMap((item) => (item.kind === 'rectangle' ? [item.top] : []))
  const [above, below] = items.flatMap((item) => (item.kind === 'text' ? [item.baseline] : []))
  expect(bars).toHaveLength(1)
  // Distances count downwards from the top of the page, so the bar lies below the line on which
  // the numerator stands.
  expect(bars[0]).toBeGreaterThan(above!)
  // The digit is some 23 points high.
  expect(bars[0]).toBeLessThan(below! - 20)
})

// Each case has a name for the title, the markup, and the kinds expected in painting order. A
// group precedes what it holds, so "group, rectangle" is one rectangle within a group.
it.each([
  [
    'arrowheads',
    '<svg><defs><marker id="tip" orient="auto" markerWidth="4" markerHeight="4"><path d="M0 0l4 2l-4 2z"/></marker></defs><path d="M10 20h50" stroke="red" marker-end="url(#tip)"/></svg>',
    ['path', 'path'],
  ],
  [
    'turned shapes below later ones',
    '<svg><rect width="20" height="20" fill="red" transform="rotate(45)"/><rect width="20" height="20" fill="blue"/></svg>',
    ['path', 'path'],
  ],
  [
    'shadows below what throws them',
    '<div style="width:40px;height:20px;background:red;filter:drop-shadow(2px 2px 3px black)"></div>',
    ['image', 'rectangle'],
  ],
  [
    'boxes that are turned',
    '<div style="width:40px;height:20px;background:red;rotate:30deg"></div>',
    ['group', 'rectangle'],
  ],
  [
    'cut-outs',
    '<div style="width:40px;height:20px;background:red;clip-path:path(\'M0 0h40l-20 20z\')"></div>',
    ['group', 'group', 'rectangle'],
  ],
  [
    'pictures cut to their frames where these stand aslant',
    '<div style="width:40px;height:20px;overflow:hidden;rotate:30deg"><p style="width:80px;height:80px;background:red"></p></div>',
    ['group', 'group', 'group', 'rectangle'],
  ],
  ['frames of charts', '<div style="width:40px;height:20px;box-shadow:inset 0 0 0 1px grey"></div>', ['path']],
])('keeps %s', async (_, content, kinds) => {
  expect((await itemsOf(content)).map(({ kind }) => kind)).toEqual(kinds)
})

it('writes text as large as its page makes it, lines of tables above all cells, and stops that hang behind a line', async () => {
  const scaled = await itemsOf('<div style="scale:0.5;letter-spacing:2px">half</div>')
  // 20 pixels at half the scale are 10, or 7.5 points, and the spacing of 2 shrinks likewise to
  // 0.75.
  expect(scaled).toMatchObject([{ fontSize: 7.5, letterSpacing: 0.75 }])
  const cell = '<td style="border:2px solid black;background:yellow">x</td>'
  const table = await itemsOf(`<table style="border-collapse:collapse"><tr>${cell}${cell}</tr></table>`)
  // The two fills come first and the borders are lines after them. A fill further back would cover
  // the border that it shares with its neighbour.
  expect(table.findLastIndex(({ kind }) => kind === 'rectangle')).toBe(1)
  // The negative spacing takes back the room of the stop, which still has to appear as a text of
  // its own.
  const stop = await itemsOf('end<span style="letter-spacing:-5.56px">.</span>')
  expect(stop.map((item) => item.kind === 'text' && item.text)).toEqual(['end', '.'])
})

it('keeps digits of Arabic and Persian in their order, and apart from words that run the other way', async () => {
  const texts = (await itemsOf('<p dir="rtl">سال ۲۰۱۷ است</p><p>See سال <b>45%,</b> more</p>')).flatMap((item) =>
    item.kind === 'text' ? [item] : [],
  )
  const [year, after] = [texts.find(({ text }) => text === '۲۰۱۷')!, texts.find(({ text }) => text === 'است')!]
  // Digits run from left to right within the line, but the line runs from right to left, so the
  // word that follows the year stands to its left.
  expect(year.x).toBeGreaterThan(after.x + after.width)
  // After an Arabic word the digits are ordered apart from the percent sign and the comma, so they
  // form an item of their own.
  expect(texts.map(({ text }) => text)).toContain('45')
})

it('joins Arabic letters with the rest of their word, wherever it stands', async () => {
  const textsOf = async (content: string) =>
    (await itemsOf(`<div dir="rtl">${content}</div>`)).flatMap((item) => (item.kind === 'text' ? [item.text] : []))
  // An invisible character that makes a font draw the letter beside it in its joined form.
  const joiner = '\u200d'
  // The word goes on across the tag, so both halves need the joiner at the cut.
  expect(await textsOf('مكتب<b>تنا</b>')).toEqual([`مكتب${joiner}`, `${joiner}تنا`])
  // The last letter of the first half never joins the one after it, so no joiner is added.
  expect(await textsOf('دار<b>نا</b>')).toEqual(['دار', 'نا'])
  expect(await textsOf('مكتب<br><b>تنا</b>')).toEqual(['مكتب', 'تنا'])
  // `String.raw` leaves the escape for CSS to read. It stands for the non-joiner, which keeps the
  // two halves apart.
  const apart = String.raw`<style>b::before { content: '\200c' }</style>`
  expect(await textsOf(`${apart}مكتب<b>تنا</b>`)).toEqual(['مكتب', 'تنا'])
  // The word is too wide for its paragraph and breaks without a hyphen, so its letters stay joined
  // across the lines.
  const broken = await textsOf('<p style="width:40px;overflow-wrap:anywhere;font-size:30px">سسسسس</p>')
  expect(broken.length).toBeGreaterThan(1)
  expect(broken[0]).toMatch(/^س+\u200d$/)
  expect(broken.at(-1)).toMatch(/^\u200dس+$/)
})

it('tells lines in the order in which they are read, words from right to left as they stand in theirs', async () => {
  // A shift of one pixel changes the baseline a little, but the word still belongs to its line.
  const shifted = '<span style="position:relative;top:-1px">'
  const items = await itemsOf(
    `<p dir="rtl" style="margin:0">كل ${shifted}يوم</span> جديد مع Amal</p><p style="margin:0">Next ${shifted}one</span></p>`,
  )
  const words = items.map((item) => item.kind === 'text' && item.text)
  // The Arabic words are listed from left to right as they stand, though كل is read first. The
  // Latin name follows as a run of its own, and the next paragraph comes after the whole line.
  expect(words).toEqual(['مع', 'جديد', 'يوم', 'كل', 'Amal', 'Next', 'one'])
})
