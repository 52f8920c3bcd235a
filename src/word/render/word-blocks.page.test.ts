/*
 * These browser tests draw Word blocks with Vue into the real document and measure where boxes,
 * letters and lines come to stand. The first helper mounts blocks in a column 600 px wide at the
 * corner of the viewport, and the text finder returns the rectangle of a piece of text, so its
 * coordinates can be read as places in the column. Many tests first run the paginator or the
 * paragraph planner on the same content and then check that the drawn height agrees with the
 * planned one. Where a place may settle after the mount, as with tabs, the expectation is polled.
 * What a test mounts stays in the document until that test ends.
 */
import { expect, onTestFinished, test } from 'vitest'
import { createApp, defineComponent, h, nextTick, shallowRef } from 'vue'
import { createMathNode, createMathRoot, parseMathLinear } from '@/text/equations'
import {
  createBlankDocument,
  createParagraph,
  type InlineNode,
  type ParagraphBlock,
  type TableBlock,
  type WordBlock,
} from '@/word/model'
import { WordPaginator } from '../layout'
import { planParagraph } from '../layout/lines/line-planner'
import { createWordRendering, provideWordRendering, WordBlocks, type WordRendering } from '.'
import { withLayoutRules } from './layout-step'
import { defaultReviewDisplay } from './review/review-display'

/** Blocks in a column as wide as that of a page. */
function mountBlocks(blocks: readonly WordBlock[], options: Partial<WordRendering> = {}, gridPitchPx?: number) {
  // A shallow ref notices only that its whole value is replaced. A test that changes the content
  // must therefore assign a new array to `shown.value`; a change within the array would draw
  // nothing.
  const shown = shallowRef(blocks)
  const rendering = createWordRendering(createBlankDocument(''), options)
  const App = defineComponent(() => {
    provideWordRendering(rendering)
    // The array is read inside the render function, so assigning `shown.value` draws again. The
    // width and the grid pitch are fixed for the life of the mount.
    return () => h(WordBlocks, { blocks: shown.value, widthPx: 600, gridPitchPx })
  })
  const element = document.body.appendChild(document.createElement('div'))
  // Standing at 0, 0 makes viewport coordinates equal to those of the column, which is why tests
  // compare `left` and `top` with plain numbers. Being absolute also keeps several mounts of one
  // test from pushing each other: they lie on top of one another. The width must match the
  // `widthPx` given above.
  element.style.cssText = 'position: absolute; left: 0; top: 0; width: 600px'
  const app = createApp(App)
  app.mount(element)
  // This runs when the calling test is over, also if it failed, so no column is left for the next
  // test to hit or measure.
  onTestFinished(() => {
    app.unmount()
    element.remove()
  })
  return { element, shown, rendering }
}

/**
 * The given format replaces the one that `createParagraph` made. Tests also use the `children` of
 * the result as ready text nodes for paragraphs that they put together themselves.
 */
const paragraph = (id: string, text: string, format: ParagraphBlock['format'] = {}): ParagraphBlock => ({
  ...createParagraph(id, text),
  format,
})

/** Where some text stands, in pixels of the column. */
function boxOf(element: Element, text: string) {
  // Text nodes are visited in document order and the first match counts, so words that a test
  // looks for must be unique or come first. A text that is split over two nodes isn't found.
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  while (walker.nextNode()) {
    const at = walker.currentNode.textContent!.indexOf(text)
    // Index 0 is a match as well, hence the comparison with zero instead of a test for truth.
    if (at < 0) continue
    const range = document.createRange()
    range.setStart(walker.currentNode, at)
    range.setEnd(walker.currentNode, at + text.length)
    return range.getBoundingClientRect()
  }
  throw new Error(`"${text}" isn't shown.`)
}

test('a changed paragraph is drawn again, its neighbours keep their elements untouched', async () => {
  const { element, shown } = mountBlocks([paragraph('a', 'one'), paragraph('b', 'two'), paragraph('c', 'three')])
  // Collects the ids of the blocks in which something changed. A change outside a block would add
  // `undefined` and so fail the comparison below too.
  const drawn = new Set<string | null | undefined>()
  const observer = new MutationObserver((records) => {
    for (const { target } of records) {
      // A record about changed characters has a text node as its target, which has no `closest`,
      // so the search begins at its parent.
      const own = target instanceof Element ? target : target.parentElement
      drawn.add(own?.closest('[data-word-block-id]')?.getAttribute('data-word-block-id'))
    }
  })
  // Observing starts after the mount, so the first drawing leaves no records.
  observer.observe(element, { subtree: true, childList: true, characterData: true, attributes: true })
  // `with` copies the array, which triggers the shallow ref, but keeps the very same objects for
  // `a` and `c`. That lets their elements stay as they are.
  shown.value = shown.value.with(1, paragraph('b', 'two!'))
  await nextTick()
  // Mutation records are delivered in a callback of their own, so the set is polled until it holds
  // `b`.
  await expect.poll(() => [...drawn]).toEqual(['b'])
  expect(element.textContent).toContain('two!')
})

test('lines are as high as planned with loaded fonts, deleted paragraphs and changes in larger letters', () => {
  // The words serve as the id too, so each text within a paragraph here needs different words.
  const text = (words: string, format = {}): InlineNode => ({ id: words, type: 'text', text: words, format })
  const changed = (changeType: 'insert' | 'delete', child: InlineNode): InlineNode => ({
    id: `${child.id}-change`,
    type: 'revision',
    revisionId: 'r',
    changeType,
    children: [child],
  })
  // The rule for the line height is a property of the block itself and not of its `format`, so it
  // is spread beside the children below. It holds the line at 13 pt although the inserted letters
  // are 24 pt.
  const exact = { lineHeightRule: { rule: 'exact', pt: 13 } } as const
  const blocks: ParagraphBlock[] = [
    { ...paragraph('loaded', ''), children: [text('embedded', { fontFamily: 'Nobody knows', fontSizePt: 20 })] },
    {
      ...paragraph('exact', ''),
      children: [text('old '), changed('insert', text('new', { fontSizePt: 24 }))],
      ...exact,
    },
    { ...paragraph('gone', ''), children: [changed('delete', text('gone', { fontFamily: 'Meiryo', fontSizePt: 8 }))] },
    {
      ...paragraph('open', ''),
      children: [
        changed('delete', text('old', { fontSizePt: 20 })),
        text('new'),
        { id: 'b', type: 'break', breakType: 'line' },
      ],
    },
  ]
  // The function ignores what it is asked and answers 2 for every font, which gives the plan and
  // the drawing the same metrics to work with.
  const fontLineMetrics = Object.assign(() => 2, {})
  const { element, rendering } = mountBlocks(blocks, { revisionsView: 'markup', fontLineMetrics })
  // The planner is given styles and a view but no font metrics. Planning inside `withLayoutRules`
  // ties it to the rendering that also draws the blocks, so both heights rest on the same options.
  const planned = withLayoutRules(rendering, () =>
    blocks.map((block) => planParagraph(block, 600, rendering.styles, 'markup').height),
  )
  const drawn = blocks.map(
    ({ id }) => element.querySelector(`[data-word-block-id=${id}]`)!.getBoundingClientRect().height,
  )
  // With 0 digits, `toBeCloseTo` allows a difference of less than half a pixel. The id is passed
  // as the message, so a failure tells which of the paragraphs differs.
  for (const [index, height] of drawn.entries()) expect(height, blocks[index]!.id).toBeCloseTo(planned[index]!, 0)
})

test('a picture on a grid takes whole lines of it, and stands in their middle', () => {
  const picture = { id: 'picture', type: 'inlinePicture', src: '', widthPx: 40, heightPx: 50 } as const
  const blocks = [{ ...paragraph('a', ''), children: [picture] }]
  // The last argument is a grid of 20 px. A picture 50 px high needs three of its lines, as two
  // give only 40.
  const { element } = mountBlocks(blocks, { settings: { compatibilityMode: 15 } }, 20)
  const line = element.querySelector('p')!.getBoundingClientRect()
  const { top, bottom } = element.querySelector('[data-word-node-id=picture]')!.getBoundingClientRect()
  // Three lines of 20 px make 60. The picture leaves 10 of them free, shared as 5 above and 5
  // below.
  expect([line.height, top - line.top, line.bottom - bottom]).toEqual([60, 5, 5])
})

test('lines of small letters on a grid stay as high as others after a line with large ones', () => {
  const text = (words: string, fontSizePt: number): InlineNode => ({
    id: words,
    type: 'text',
    text: words,
    format: { fontSizePt },
  })
  // The break ends the first line, so the large letters stand in the first line and the last text
  // has the second to itself.
  const next: InlineNode = { id: 'next', type: 'break', breakType: 'line' }
  const children = [text('small', 11), text('large', 22), next, text('small again', 11)]
  const { element } = mountBlocks([{ ...paragraph('a', '', { lineSpacing: 1 }), children }], {}, 20)
  // Letters of 22 pt are about 29 px and need two grid lines, or 40 px. Letters of 11 pt are about
  // 15 px and fit one of 20 px. Together that is 60; if the second line took over the height of
  // the first, it would be 80.
  expect(element.querySelector('p')!.getBoundingClientRect().height).toBeCloseTo(60, 0)
})

test('headings, links, changes and commented words are told apart without sight', () => {
  // Returns a list, since it is used as the `children` of the nodes below. What is said is the id
  // as well.
  const text = (said: string) => [{ id: said, type: 'text' as const, text: said, format: {} }]
  const children: InlineNode[] = [
    { id: '1', type: 'hyperlink', anchor: 'quay', children: text('link') },
    { id: '2', type: 'revision', revisionId: 'r', changeType: 'insert', children: text('new') },
    { id: '3', type: 'revision', revisionId: 's', changeType: 'delete', children: text('old') },
    { id: '4', type: 'commentAnchor', commentId: 'c', children: text('word') },
    { id: '5', type: 'commentAnchor', commentId: 'answer', children: text('hidden') },
  ]
  // The default preferences are copied below with one change, the hidden reviewer, so the rest of
  // the review display is as usual.
  const { preferences } = defaultReviewDisplay
  const heading = { ...paragraph('a', 'Title'), styleId: 'Heading2' }
  // Three cases lie in these blocks. A heading without text follows the real one, the comment `c`
  // by Ann is shown, and `answer` is a reply by Ann inside a thread by Bob, who is hidden.
  const { element } = mountBlocks(
    [heading, { ...heading, id: 'b', children: [] }, { ...paragraph('c', ''), children }],
    {
      revisionsView: 'markup',
      comments: [
        { id: 'c', author: 'Ann', text: 'Really?' },
        { id: 'd', author: 'Bob', text: 'No.', replies: [{ id: 'answer', author: 'Ann', text: 'Yes.' }] },
      ],
      review: { ...defaultReviewDisplay, preferences: { ...preferences, hiddenReviewers: ['Bob'] } },
      commentLabel: 'Comment',
    },
  )
  // Takes the elements that have a role in document order. The third value is the level of a
  // heading or else the description of a comment, and null where there is neither.
  const said = [...element.querySelectorAll('[role]')].map((one) => [
    one.getAttribute('role'),
    one.textContent,
    one.getAttribute('aria-level') ?? one.getAttribute('aria-description'),
  ])
  // The list is complete, so it also checks what has no role: the empty heading `b`, and the word
  // `hidden`, whose reply goes with its hidden thread although its own author isn't hidden.
  expect(said).toEqual([
    ['heading', 'Title', '2'],
    ['link', 'link', null],
    ['insertion', 'new', null],
    ['deletion', 'old', null],
    ['mark', 'word', 'Comment: Really?'],
  ])
})

test('changed text is in the colour of who changed it, and white where that could not be read', () => {
  // Both the words and the revision get their id from the argument, and the author is the same
  // each time, so a difference in colour can come only from the ground.
  const change = (id: string): InlineNode => {
    const text = [{ id: `${id}-text`, type: 'text' as const, text: id, format: {} }]
    return { id, type: 'revision', revisionId: id, changeType: 'insert', author: 'Ann', children: text }
  }
  // One paragraph without shading, one on a dark ground and one on a pale ground, in the order in
  // which their colours are read below.
  const grounds = { plain: undefined, dark: '#156082', pale: '#d0dde4' }
  const blocks = Object.entries(grounds).map(([id, shading]) => ({
    ...paragraph(id, '', shading ? { shading } : {}),
    children: [change(`${id} words`)],
  }))
  const { element } = mountBlocks(blocks, { revisionsView: 'all' })
  const colors = [...element.querySelectorAll('[data-revision-mark]')].map((one) => getComputedStyle(one).color)
  // The first colour is compared with itself, which holds for whatever colour Ann gets. What
  // counts is that the pale ground gives the same one and the dark ground gives white.
  expect(colors).toEqual([colors[0], 'rgb(255, 255, 255)', colors[0]])
  // Without this, white letters on all three grounds would pass as well.
  expect(colors[0]).not.toBe(colors[1])
})

// The second value is the computed decoration expected for the kind of change in the first.
test.each([
  ['insert', 'underline'],
  ['delete', 'line-through'],
] as const)('an equation is seen to be changed: %s', (changeType, line) => {
  const ast = parseMathLinear({ text: 'a+b' }).root
  const equation = { id: 'm', type: 'math', ast, textFallback: 'a+b' } as unknown as InlineNode
  const change: InlineNode = { id: '1', type: 'revision', revisionId: 'r', changeType, children: [equation] }
  const { element } = mountBlocks([{ ...paragraph('a', ''), children: [change] }], { revisionsView: 'all' })
  // `text-decoration-line` isn't inherited, so the computed style shows a line only on an element
  // that sets it itself. The letters and the sign of `a+b` are three elements: a, + and b.
  const letters = [...element.querySelectorAll('mi, mo')].map((one) => getComputedStyle(one).textDecorationLine)
  expect(letters).toEqual([line, line, line])
})

test.each(['deleted', 'struck'])('the line through %s letters lies where each font has it', (kind) => {
  // Two fonts for one text: Latin letters take Verdana and the Japanese one takes MS Mincho. The
  // size of 36 pt is the 48 px expected below.
  const format = { fontSizePt: 36, fontSlots: { ascii: 'Verdana', eastAsia: 'MS Mincho' } }
  const old = { id: 't', type: 'text' as const, text: 'old旧', format: { ...format, strikethrough: kind === 'struck' } }
  const deletion = { id: '1', type: 'revision', revisionId: 'r', changeType: 'delete', children: [old] } as const
  // The same words get their line in two ways, from their own format or from the deletion around
  // them, and both must lead to the same elements.
  const children: InlineNode[] = [kind === 'struck' ? old : deletion]
  const { element } = mountBlocks([{ ...paragraph('a', ''), children }], { revisionsView: 'all' })
  const looks = [...element.querySelectorAll('p *')].map((one) => getComputedStyle(one))
  // Keeps the elements that set the line themselves. A browser places such a line by the font of
  // the element that declares it, so one line declared around both fonts would lie wrong for one
  // of them.
  const lined = looks.filter(({ textDecorationLine }) => textDecorationLine === 'line-through')
  // Exactly two elements are expected, one for each font. The browser puts quotes around the name
  // with a space in it.
  expect(lined.map(({ fontSize, fontFamily }) => [fontSize, fontFamily.split(',')[0]])).toEqual([
    ['48px', 'Verdana'],
    ['48px', '"MS Mincho"'],
  ])
})

test.each([
  ['insert', 'in the line', '1'],
  ['delete', 'in the line', '0.4'],
  ['delete', 'beside the text', '0.4'],
] as const)('a picture is seen to be changed: %s %s', (changeType, place, opacity) => {
  // With a `wrap` the picture stands beside the text, without one it stands in the line like a
  // letter.
  const placement = place === 'in the line' ? {} : { wrap: 'square' }
  const picture = (id: string) =>
    ({ id, type: 'inlinePicture', assetId: '', widthPx: 80, heightPx: 40, ...placement }) as InlineNode
  const change: InlineNode = { id: '1', type: 'revision', revisionId: 'r', changeType, children: [picture('p')] }
  // The end of its paragraph is another matter.
  const markRevision = { id: 'end', type: 'insert', author: 'Ann' } as const
  // The picture `same` is outside the change and serves for comparison: a mark that came from the
  // paragraph or from its changed end would show on it too.
  const block = { ...paragraph('a', ''), markRevision, children: [picture('same'), change] }
  const { element } = mountBlocks([block], { revisionsView: 'all' })
  const looks = ['same', 'p'].map((id) => {
    const frame = element.querySelector(`[data-word-node-id="${id}"]`)!
    // The outline is read from the frame and the opacity from the viewport inside it. Fading the
    // frame itself would fade the outline as well.
    const viewport = frame.querySelector('.qrn-kit-docx-word-picture-viewport')!
    return [getComputedStyle(frame).outlineStyle, getComputedStyle(viewport).opacity]
  })
  // An insertion is outlined at full opacity, a deletion is outlined and faded to 0.4. The
  // unchanged picture has neither.
  expect(looks).toEqual([
    ['none', '1'],
    ['solid', opacity],
  ])
})

test.each([
  ['left', 'left', 200],
  ['right', 'right', 200],
  ['center', 'middle', 200],
  ['decimal', 'point', 200],
] as const)('text after a tab stands at its stop: %s', async (alignment, side, stop) => {
  // Stops are kept in points and measured in pixels. At 0.75 pt to a pixel, the stop at 200 px is
  // 150 pt.
  const tabStops = [{ positionPt: stop * 0.75, alignment }]
  const children = [
    ...paragraph('a', 'one').children,
    { id: 'tab', type: 'tab' as const },
    ...paragraph('b', '12.5').children,
  ]
  const { element } = mountBlocks([{ ...paragraph('a', '', { tabStops }), children }])
  await expect
    .poll(() => {
      const { left, right } = boxOf(element, '12.5')
      // What must meet the stop depends on its alignment: the left or right edge of `12.5`, its
      // middle, or its decimal point. The left edge of `.5` is where the point begins.
      const places = { left, right, middle: (left + right) / 2, point: boxOf(element, '.5').left }
      return Math.abs(places[side] - stop)
    })
    .toBeLessThan(1)
})

// Four spaces after the colon are room to write on and keep their line. A single space there is
// just the end of the words and has none.
test.each([
  ['Name:    ', true],
  ['Name: ', false],
])('underlined spaces at the end of %j have a line: %s', (text, isLined) => {
  const own = paragraph('p', text)
  // The format is replaced on the text node itself, so the words and the spaces behind them ask
  // for the same underline.
  const children = own.children.map((node) => ({ ...node, format: { underline: 'single' } }) as InlineNode)
  const { element } = mountBlocks([{ ...own, children }])
  // The last text element is the one that holds the end of the line, and so the spaces in
  // question.
  const last = [...element.querySelectorAll('.qrn-kit-docx-word-inline--text')].at(-1)!
  expect(getComputedStyle(last).textDecorationLine).toBe(isLined ? 'underline' : 'none')
})

test('a picture that is a little wider than its line has no empty line below it', () => {
  const picture = (widthPx: number) =>
    ({ id: 'picture', type: 'inlinePicture', src: '', widthPx, heightPx: 80 }) as const
  // The first picture fills the column exactly, the second exceeds it by a tenth of a pixel. That
  // is enough for a browser to break the line, which would leave an empty one.
  const [fits, wide] = [600, 600.1].map((widthPx) => {
    const block = { ...paragraph('p', '', { lineSpacing: 1.5 }), children: [picture(widthPx)] }
    return mountBlocks([block]).element.getBoundingClientRect().height
  })
  // An extra line, spaced 1.5, would be far more than the half pixel allowed here.
  expect(wide).toBeCloseTo(fits!, 0)
})

// The columns are the reason, the text, the size of its letters in points, the height of the
// picture in pixels and the line spacing. The rows with an empty text leave the picture alone in
// its line.
test.each([
  ['its letters are larger than those of its style', 'Title', 48, 90, 1],
  ['smaller letters go on for many lines', 'Small words. '.repeat(55), 8, 90, 1],
  ['it is a thin rule', '', 11, 1, 1],
  ['it is a thin rule with more room below its line', '', 11, 1, 1.5],
])('a line with a picture is as high as laid out where %s', (_, text, fontSizePt, heightPx, lineSpacing) => {
  const format = { fontSizePt }
  const title = paragraph('p', text, { lineSpacing, spaceAfterPt: 0 })
  const picture = { id: 'picture', type: 'inlinePicture', src: '', widthPx: 90, heightPx } as const
  // An empty text gives no letter nodes at all, so in those rows the height comes from the picture
  // and the paragraph mark.
  const letters = text ? title.children.map((node) => ({ ...node, format }) as InlineNode) : []
  // The mark at the end of the paragraph gets the size of the letters. Without it, a rule 1 px
  // high would stand in a line with a mark of the style's own size.
  const block = { ...title, children: [picture, ...letters], __paragraphMarkFormat: format }
  // The page is laid out from the same block that is mounted below, without space after the
  // paragraph, so the two heights cover the same thing.
  const [page] = new WordPaginator().paginate({ ...createBlankDocument(''), blocks: [block] })
  const { height } = mountBlocks([block]).element.getBoundingClientRect()
  expect(Math.abs(height - page!.estimatedContentHeightPx)).toBeLessThan(1.5)
})

test('marks of footnotes take the room in their lines that the page gives them', () => {
  // Forty ids from 80 to 119, so half of the marks have two digits and half have three. Their
  // widths add up to enough to move line breaks.
  const ids = Array.from({ length: 40 }, (_, index) => `${index + 80}`)
  const children = ids.flatMap((footnoteId): InlineNode[] => [
    { id: `text${footnoteId}`, type: 'text', text: 'a word', format: {} },
    { id: `note${footnoteId}`, type: 'footnoteReference', footnoteId },
    { id: `space${footnoteId}`, type: 'text', text: ' ', format: {} },
  ])
  const block = { ...paragraph('p', '', { spaceAfterPt: 0 }), children }
  // The margins leave 640 - 20 - 20 = 600 px for the text, the width of the mounted column. With
  // another width the lines would break elsewhere and the heights couldn't be compared.
  const pageMargins = { top: 20, right: 20, bottom: 20, left: 20 }
  // Numbering starts at 80, so the page counts the notes with the same numbers that the ids have
  // and that are handed to the rendering as labels. The page is 3000 px high to hold the whole
  // paragraph.
  const document = {
    ...createBlankDocument(''),
    sections: [{ id: 's', pageSize: { width: 640, height: 3000 }, pageMargins }],
    blocks: [block],
    footnotes: ids.map((id) => ({ id, text: '' })),
    settings: { footnoteSettings: { numberingStart: 80 } },
  }
  const [page] = new WordPaginator().paginate(document)
  const noteLabels = new Map(ids.map((id) => [id, id]))
  const { height } = mountBlocks([block], { noteLabels }).element.getBoundingClientRect()
  // The second mount differs from the first in its labels only, which shows how much of the height
  // is owed to the marks.
  const { height: without } = mountBlocks([block], {
    noteLabels: new Map(ids.map((id) => [id, ''])),
  }).element.getBoundingClientRect()
  // This makes sure that the comparison below has something to find: the marks must lengthen the
  // paragraph by more than 10 px.
  expect(height).toBeGreaterThan(without + 10)
  expect(Math.abs(height - page!.estimatedContentHeightPx)).toBeLessThan(2)
})

// The last two columns are the widths of the objects at the left and the place expected for the
// first word. In the first row the wider object, 400 px, decides. In the second, 560 leaves only
// 40 px, too little for the word, so it starts at 0 below the object's end at 40.
test.each([
  ['a word', 'one two', [400, 300], [400, 0]],
  ['a word without room goes below', 'Overwhelmingly', [560], [0, 40]],
])('beside objects at one side, %s', (_name, text, widths, [left, top]) => {
  // Later objects reach 20 px further down: the first ends at 40, the second at 60.
  const beside = widths.map((width, index) => ({ side: 'left', width, top: 0, bottom: 40 + 20 * index }) as const)
  const { element } = mountBlocks([{ ...paragraph('p', text), __layoutPageExclusions: beside } as WordBlock])
  const box = boxOf(element, text.split(' ')[0]!)
  // The column begins at 0 in the viewport, so `left` can be compared as it is. The top is taken
  // relative to the column and is a lower bound, since letters stand a little below the top of
  // their line.
  expect(box.left).toBeCloseTo(left!, 0)
  expect(box.top - element.getBoundingClientRect().top).toBeGreaterThanOrEqual(top!)
})

test('a line makes way for an object below its beginning as planned when a picture among its words reaches down to that', () => {
  const picture = (id: string, widthPx: number, heightPx: number, place = {}): InlineNode =>
    ({ id, type: 'inlinePicture', src: '', altText: '', widthPx, heightPx, ...place }) as const
  const verticalPosition = { relativeTo: 'paragraph', offsetPx: 50 }
  // The object spans 50 to 130 px below the top of the paragraph and leaves 40 px beside it. A
  // plain first line would end above it.
  const beside = picture('beside', 560, 80, { wrap: 'square', verticalPosition })
  // The words are split so that the picture of 70 px stands in the middle of the sentence. The
  // line turns out too high only once that picture is reached.
  const [before, behind] = ['The new ', ' quay is open'].map((words) => paragraph(words, words).children[0]!)
  const block = {
    ...paragraph('p', '', { spaceAfterPt: 0 }),
    children: [beside, before!, picture('within', 90, 70), behind!],
  }
  const pageMargins = { top: 20, right: 20, bottom: 20, left: 20 }
  const sections = [{ id: 's', pageSize: { width: 640, height: 900 }, pageMargins }]
  const [page] = new WordPaginator().paginate({ ...createBlankDocument(''), sections, blocks: [block] })
  const { height } = mountBlocks(page!.blocks).element.getBoundingClientRect()
  // The planner and the browser must agree on where the line went, not just that it moved.
  expect(Math.abs(height - page!.estimatedContentHeightPx)).toBeLessThan(2)
  // With the picture, the line would reach down to 70 and meet the object at 50, so it goes below
  // 130. There it takes at least 70 more, which makes 200; staying at the top would give much
  // less.
  expect(height).toBeGreaterThan(190)
})

test('an object counts from the top of its paragraph, also where a masthead pushes the text down', () => {
  const place = (offsetPx: number) => ({ verticalPosition: { relativeTo: 'paragraph', offsetPx } })
  const picture = (id: string, wrap: 'topBottom' | 'square', widthPx: number, offsetPx: number): InlineNode => {
    return { id, type: 'inlinePicture', src: '', altText: '', wrap, widthPx, heightPx: 60, ...place(offsetPx) }
  }
  const text = paragraph('p', 'News', { spaceAfterPt: 0 })
  // The masthead takes the whole width for 60 px and pushes the text below it. The logo is set 10
  // px below the top of the paragraph.
  const objects = [picture('masthead', 'topBottom', 600, 0), picture('logo', 'square', 80, 10)]
  const blocks = [{ ...text, children: [...objects, ...text.children] }]
  const pageMargins = { top: 20, right: 20, bottom: 20, left: 20 }
  const sections = [{ id: 's', pageSize: { width: 640, height: 900 }, pageMargins }]
  const [page] = new WordPaginator().paginate({ ...createBlankDocument(''), sections, blocks })
  const { element } = mountBlocks(page!.blocks)
  const topOf = (id: string) => element.querySelector(`[data-word-node-id="${id}"]`)!.getBoundingClientRect().top
  // Both count from the same top, so they are 10 px apart. Counting the logo from the text that
  // was pushed down would add the 60 px of the masthead.
  expect(topOf('logo') - topOf('masthead')).toBeCloseTo(10, 0)
})

test('an object in front of a text counts from its paragraph, though a masthead above pushes the text down', () => {
  const placed = (id: string, wrap: 'topBottom' | 'inFrontText', offsetPx: number): InlineNode => {
    const position = { relativeTo: 'paragraph', offsetPx }
    return { id, type: 'inlinePicture', src: '', wrap, widthPx: 100, heightPx: 50, verticalPosition: position }
  }
  const withObject = (block: ParagraphBlock, object: InlineNode) => ({
    ...block,
    children: [object, ...block.children],
  })
  // The masthead begins 25 px below the first paragraph's top and is 50 px high, so it reaches to
  // 75, into the second paragraph. The object in front belongs to that second paragraph.
  const blocks = [
    withObject(paragraph('first', 'first'), placed('masthead', 'topBottom', 25)),
    withObject(paragraph('second', 'second'), placed('front', 'inFrontText', 5)),
  ]
  const pageMargins = { top: 20, right: 20, bottom: 20, left: 20 }
  const sections = [{ id: 's', pageSize: { width: 640, height: 900 }, pageMargins }]
  const [page] = new WordPaginator().paginate({ ...createBlankDocument(''), sections, blocks })
  const { element } = mountBlocks(page!.blocks)
  const second = element.querySelector('[data-word-block-id=second]')!.getBoundingClientRect()
  // Checks the premise first: the text of the second paragraph is pushed down inside its own box
  // by more than 40 px. Otherwise the object's place would prove nothing.
  expect(boxOf(element, 'second').top - second.top).toBeGreaterThan(40)
  // The object is 5 px below the top of the paragraph's box, where the paragraph begins, and not 5
  // px below its letters.
  expect(
    Math.abs(element.querySelector('[data-word-node-id=front]')!.getBoundingClientRect().top - second.top - 5),
  ).toBeLessThan(2)
})

test('an empty line stands below objects that take the whole column', () => {
  // The object is as wide as the column, so no room is left beside it down to 40 px.
  const beside = [{ side: 'left', width: 600, top: 0, bottom: 40 }]
  const { element } = mountBlocks([{ ...paragraph('p', ''), __layoutPageExclusions: beside } as unknown as WordBlock])
  // The 40 px of the object and a line of more than 10 px below it. If the empty line stood at the
  // top, it would be covered and the column would be lower.
  expect(element.getBoundingClientRect().height).toBeGreaterThan(50)
})

// A picture of 300 px leaves half the column, which is enough for the item. One of 540 leaves 60
// px, so the item goes below it, as it does where the picture lets nothing stand beside it.
test.each([
  ['square', 300, 'beside'],
  ['square', 540, 'below'],
  ['topBottom', 300, 'below'],
] as const)('a list’s marker stands with its text: %s around a picture %i px wide', (wrap, widthPx, place) => {
  // The picture hangs from the paragraph before the list: it begins 20 px below that paragraph's
  // top and ends at 100, so the item below meets it.
  const position = { horizontalPosition: { offsetPx: 0 }, verticalPosition: { relativeTo: 'paragraph', offsetPx: 20 } }
  const picture = { id: 'picture', type: 'inlinePicture', src: '', wrap, widthPx, heightPx: 80, ...position } as const
  const numbering = { id: '1', level: 0, format: 'decimal', marker: '1.', suffix: 'tab' as const }
  // The indent of 36 pt is 48 px and the first line starts 18 pt, or 24 px, before that. So the
  // marker belongs at 24 and the text at 48.
  const item = { ...paragraph('item', 'item', { leftIndentPt: 36, firstLineIndentPt: -18 }), numbering }
  const before = paragraph('before', 'before', { spaceAfterPt: 0, lineSpacing: 1 })
  const blocks = [{ ...before, children: [picture, ...before.children] }, item]
  const section = {
    id: 's',
    pageSize: { width: 640, height: 900 },
    pageMargins: { top: 20, right: 20, bottom: 20, left: 20 },
  }
  const [page] = new WordPaginator().paginate({ ...createBlankDocument(''), sections: [section], blocks })
  const { element } = mountBlocks(page!.blocks)
  const [marker, text] = [boxOf(element, '1.'), boxOf(element, 'item')]
  // Beside the picture the marker starts at its edge, 300, and the text keeps its distance of 24
  // px from the marker. Below the picture the usual places hold.
  expect([marker.left, text.left].map(Math.round)).toEqual(place === 'beside' ? [300, 324] : [24, 48])
  // The picture reaches down to 100, so text below it has a top beyond 90 and text beside it has
  // not.
  expect(text.top > 90).toBe(place === 'below')
  // The marker must move together with its text; a marker left behind beside the picture would
  // differ in height.
  expect(Math.abs(marker.top - text.top)).toBeLessThan(2)
})

test.each([
  [15, 'page', [48, 15]],
  [15, 'paragraph', [48, 15]],
  [100, 'page', [124, 100]],
  [100, 'paragraph', [124, 100]],
  [100, 'paragraph', [124, 100], 12],
])('beside what reaches %i px into the column, an item and the text below it stand right: on the %s', (...facts) => {
  // Only the last row has a fourth value, the offset downwards, so it falls back to 0 for the
  // others.
  const [reach, relativeTo, places, lowered = 0] = facts
  const verticalPosition = { relativeTo, offsetPx: lowered }
  // The picture is 200 px wide and its right edge must be at `reach`, so it starts at `reach` -
  // 200. For 15 that is -185, mostly outside the column.
  const position = { horizontalPosition: { offsetPx: reach - 200 }, verticalPosition }
  // A height of 300 px lets the picture stand beside both paragraphs.
  const size = { widthPx: 200, heightPx: 300 }
  const picture = { id: 'picture', type: 'inlinePicture', src: '', wrap: 'square', ...size, ...position } as const
  const numbering = { id: '1', level: 0, format: 'decimal', marker: '1.', suffix: 'tab' as const }
  const first = { ...paragraph('first', 'first', { leftIndentPt: 36, firstLineIndentPt: -18 }), numbering }
  const below = paragraph('below', 'below')
  const blocks = [{ ...first, children: [picture, ...first.children] }, below]
  const pageMargins = { top: 20, right: 20, bottom: 20, left: 20 }
  const sections = [{ id: 's', pageSize: { width: 640, height: 900 }, pageMargins }]
  const [page] = new WordPaginator().paginate({ ...createBlankDocument(''), sections, blocks })
  const { element } = mountBlocks(page!.blocks)
  // An object that ends at 15 doesn't touch the item's text at 48, but the paragraph without
  // indent begins at 15. One that ends at 100 moves the marker to 100 and the text to 124, while
  // the paragraph below starts at 100.
  expect(['first', 'below'].map((text) => Math.round(boxOf(element, text).left))).toEqual(places)
  // The item must have moved sideways and not down: its letters are still within the first 10 px.
  expect(boxOf(element, 'first').top - element.getBoundingClientRect().top).toBeLessThan(10)
})

test.each([
  [90, false],
  [90, true],
  [480, false],
  [480, true],
])(
  'an object stands %i px from the left of its column, whose indented text runs from the right: %s',
  (at, rightToLeft) => {
    const place = { wrap: 'square', horizontalPosition: { relativeTo: 'column', offsetPx: at } } as const
    const picture = { id: 'x', type: 'inlinePicture', src: '', widthPx: 80, heightPx: 40, ...place } as const
    // The two indents differ, 48 px at the left and 24 at the right. An object counted from the
    // edge of the text, or from the wrong side, would miss its place by one of them.
    const item = paragraph('item', 'باب', { rightToLeft, leftIndentPt: 36, rightIndentPt: 18 })
    const { element } = mountBlocks([{ ...item, children: [picture, ...item.children] }])
    expect(element.querySelector('[data-word-node-id="x"]')!.getBoundingClientRect().left).toBeCloseTo(at, 0)
  },
)

test('a picture wider than its column stands above a box further down, and the text of a later picture beside that', () => {
  const place = (x: number, y: number) => ({
    horizontalPosition: { relativeTo: 'column', offsetPx: x },
    verticalPosition: { relativeTo: 'page', offsetPx: y },
  })
  const object = (id: string, widthPx: number, heightPx: number) =>
    ({ id, type: 'inlinePicture', src: '', widthPx, heightPx }) as const
  // Places count from the top of the page, the column starts at its margin of 20. So in the column
  // the band spans 0 to 100, the box 380 to 480 and the photo 360 to 460.
  const band = { ...object('band', 600, 100), wrap: 'square', ...place(0, 20) } as const
  const box = { ...object('box', 200, 100), wrap: 'square', ...place(0, 400) } as const
  const photo = { ...object('photo', 200, 100), wrap: 'square', ...place(400, 380) } as const
  const line = paragraph('line', 'line')
  const last = paragraph('last', 'up and down '.repeat(60))
  // The picture of 700 px is wider than the column and could seem to fit nowhere. Yet it has room
  // between the band and the box: from 100 it ends at 290, above 380.
  const blocks = [
    { ...line, children: [band, box, ...line.children] },
    { ...paragraph('wide', '', { spaceAfterPt: 0 }), children: [object('wide', 700, 190)] },
    { ...last, children: [photo, ...last.children] },
  ]
  const pageMargins = { top: 20, right: 20, bottom: 20, left: 20 }
  const sections = [{ id: 's', pageSize: { width: 640, height: 900 }, pageMargins }]
  const [page] = new WordPaginator().paginate({ ...createBlankDocument(''), sections, blocks })
  const { element } = mountBlocks(page!.blocks)
  const { top, left } = element.getBoundingClientRect()
  // Just below the band the picture's top is about 100. Had it fled below the box as well, it
  // would be beyond 480.
  expect(element.querySelector('[data-word-node-id="wide"]')!.getBoundingClientRect().top - top).toBeLessThan(150)
  const range = document.createRange()
  range.selectNodeContents(element.querySelector('p:last-of-type .qrn-kit-docx-word-inline--text')!)
  // Keeps the lines that lie wholly beside the photo, which spans 360 to 460, with 5 px left out
  // at both ends.
  const beside = [...range.getClientRects()].filter((one) => one.top - top > 365 && one.bottom - top < 455)
  // Without lines in that stretch the check on their right ends would say nothing.
  expect(beside.length).toBeGreaterThan(2)
  // The photo begins at 400, so the text beside it must end there; 4 px are allowed for a space at
  // the end of a line.
  expect(Math.max(...beside.map(({ right }) => right - left))).toBeLessThanOrEqual(404)
})

test('a table below a box keeps clear of it, whatever space there is before the table', () => {
  // The object is as wide as the column and 50 px high, counted from where the table would begin.
  const beside = [{ side: 'left', width: 600, top: 0, bottom: 50 }]
  const rows = [{ id: 'row', cells: [{ id: 'cell', blocks: [paragraph('in', 'cell')] }] }]
  const table = { id: 'table', type: 'table', rows, __layoutPageExclusions: beside } as unknown as WordBlock
  const { element } = mountBlocks([paragraph('above', 'above', { spaceAfterPt: 30 }), table])
  const [above, below] = [element.querySelector('p')!, element.querySelector('table')!]
  const distance = below.getBoundingClientRect().top - above.getBoundingClientRect().bottom
  // The space after the paragraph, 30 pt or 40 px, and the 50 px of the object add up to 90. If
  // the space were counted as part of the way past the object, the table would stand too high.
  expect(Math.abs(distance - 90)).toBeLessThan(4)
})

test('text makes way for wide objects that stand at different heights of both sides', () => {
  // Down to 40 px there is room from 0 to 200, and from there to 80 px only from 400 to 600. No
  // stretch of the column is free over the whole height.
  const beside = [
    { side: 'right', width: 400, top: 0, bottom: 40 },
    { side: 'left', width: 400, top: 40, bottom: 80 },
  ]
  const text = 'up and down '.repeat(30)
  const { element } = mountBlocks([{ ...paragraph('p', text), __layoutPageExclusions: beside } as unknown as WordBlock])
  const range = document.createRange()
  // A range over the text gives one rectangle for each piece of a line, from which the lines are
  // read in order.
  range.selectNodeContents(element.querySelector('.qrn-kit-docx-word-inline--text')!)
  const { left, top } = element.getBoundingClientRect()
  const lines = [...range.getClientRects()].map(
    (line) => [line.top - top, line.left - left, line.right - left] as const,
  )
  // The first line lies beside the object at the right, the other is the first that begins at 40
  // or lower, beside the object at the left.
  const [first, last] = [lines[0]!, lines.find(([y]) => y >= 40)!]
  expect(first[1]).toBeCloseTo(0, 0)
  expect(first[2]).toBeLessThanOrEqual(200)
  expect(last[1]).toBeCloseTo(400, 0)
})

// The numbers are offsets in pixels below their own paragraphs: of the box in the section above,
// of the picture of the short paragraph, and of the long text's own picture. `undefined` means
// that there is no such picture.
test.each([
  ['below a picture that hangs down from another paragraph', 200, 20, undefined],
  ['and beside its own picture below that', 10, undefined, 70],
  ['and beside its own picture partly under that', 10, undefined, 30],
])('beside a box of the section above, text has its room %s', (_, box, shortPicture, ownPicture) => {
  const withPicture = (id: string, text: string, x: number, y: number | undefined): WordBlock => {
    const anchor = paragraph(id, text, { spaceAfterPt: 0 })
    if (y === undefined) return anchor
    const place = { horizontalPosition: { offsetPx: x }, verticalPosition: { relativeTo: 'paragraph', offsetPx: y } }
    // The width is what remains from `x`, so these objects reach to the right edge and the text
    // has its room at the left, up to `x`.
    const size = { widthPx: 600 - x, heightPx: 80 }
    const picture = { id: `${id}-picture`, type: 'inlinePicture', src: '', wrap: 'square', ...size, ...place } as const
    return { ...anchor, children: [picture, ...anchor.children] }
  }
  const pageMargins = { top: 20, right: 20, bottom: 20, left: 20 }
  const section = { id: 's', pageSize: { width: 640, height: 900 }, pageMargins }
  // A continuous section goes on where the one before ended, so the box of the title can reach
  // down into its text.
  const next = { ...section, id: 'next', sectionType: 'continuous' as const }
  const blocks: WordBlock[] = [
    withPicture('title', 'title', 400, box),
    { id: 'end', type: 'sectionBreak', section: next },
    withPicture('short', 'short', 300, shortPicture),
    withPicture('long', 'up and down '.repeat(80), 300, ownPicture),
  ]
  const [page] = new WordPaginator().paginate({ ...createBlankDocument(''), sections: [section, next], blocks })
  // The two paragraphs of the second section are mounted without the title, so whatever makes them
  // keep clear of the box has to come with the page's blocks.
  const { element } = mountBlocks(page!.blocks.slice(-2))
  const range = document.createRange()
  range.selectNodeContents(element.querySelector('p:last-of-type .qrn-kit-docx-word-inline--text')!)
  const lines = [...range.getClientRects()]
  // Takes the right ends of the lines above the last one. The last line ends where the words do
  // and says nothing about its room. An end up to 300 is beside a picture, one up to 400 beside
  // the box, and one beyond that is free of both.
  const ends = lines.filter(({ bottom }) => bottom <= lines.at(-1)!.top).map(({ right }) => right)
  // Even the narrowest room is 300 px and the words are short, so a line that ends before 220 was
  // given too little.
  expect(Math.min(...ends)).toBeGreaterThan(220)
  // Beside the picture, the box and nothing.
  expect(new Set(ends.map((end) => (end <= 300 ? 'picture' : end <= 400 ? 'box' : 'none'))).size).toBe(3)
})

test('text stands beside the large letter that begins it in a cell, too', () => {
  const frame = { 'w:dropCap': 'drop', 'w:wrap': 'around', 'w:vAnchor': 'text' }
  // The frame is what makes this paragraph a large letter beside the next one. Its text is the `O`
  // that the following `nce` completes.
  const cap = { ...paragraph('cap', 'O', {}), __frame: frame }
  const blocks = [cap, paragraph('text', 'nce upon a time there was a quay. '.repeat(6))]
  const rows = [{ id: 'r', cells: [{ id: 'c', blocks }] }]
  const { element } = mountBlocks([{ id: 'table', type: 'table', rows } as unknown as WordBlock])
  const [letter, text] = [boxOf(element, 'O'), boxOf(element, 'nce upon')]
  expect(text.left).toBeGreaterThanOrEqual(letter.right)
  // The text starts beside the letter and on the same height; text that went below it would fail
  // here.
  expect(Math.abs(text.top - letter.top)).toBeLessThan(1)
})

test.each(['inFrontText', 'topBottom', 'square'] as const)(
  'an object stands as far from the left edge in text that runs from right to left (%s)',
  (wrap) => {
    const horizontalPosition = { relativeTo: 'column', offsetPx: 20 }
    const size = { widthPx: 100, heightPx: 40 }
    const picture = { id: 'picture', type: 'inlinePicture', src: '', ...size, wrap, horizontalPosition } as const
    // The same picture is drawn in a paragraph of each direction. The indents, 8 px at the left
    // and 16 at the right, differ from the offset of 20 and from each other, so adding one of them
    // would show.
    const lefts = [false, true].map((rightToLeft) => {
      const text = paragraph('text', 'שלום', { rightToLeft, leftIndentPt: 6, rightIndentPt: 12 })
      const { element } = mountBlocks([{ ...text, children: [picture, ...text.children] }])
      return element.querySelector('[data-word-node-id="picture"]')!.getBoundingClientRect().left
    })
    // The offset counts from the left edge of the column, whichever way the text runs and however
    // it wraps.
    expect(lefts).toEqual([20, 20])
  },
)

test('page numbers in a cell end at an object beside them, and those in a box at their own stops', async () => {
  // One line of a table of contents: a title, a tab and a page number that ends at a stop aligned
  // to the right. The id is the prefix for the ids of the nodes inside, which keeps them unique.
  const entry = (id: string, title: string, page: string, positionPt: number) => ({
    ...paragraph(id, '', { tabStops: [{ positionPt, alignment: 'right' }] }),
    children: [...paragraph(`${id}a`, title).children, tab(id), ...paragraph(`${id}b`, page).children],
  })
  // `entry` uses this constant although it is declared above it. That works because `entry` is
  // first called further down, for the text of the box.
  const tab = (id: string) => ({ id: `${id}-tab`, type: 'tab' as const })
  const box = {
    id: 'box',
    kind: 'shape',
    x: 0,
    y: 0,
    width: 200,
    height: 60,
    textMargins: { top: 0, right: 0, bottom: 0, left: 0 },
  }
  // The drawing starts at 380 px in the cell and is 60 px high, enough to stand beside both
  // entries. The box in it has an entry with a stop of its own.
  const drawing = {
    id: 'drawing',
    type: 'inlineDrawing',
    widthPx: 200,
    heightPx: 60,
    wrap: 'square',
    horizontalPosition: { relativeTo: 'column', offsetPx: 380 },
    elements: [{ ...box, textBlocks: [entry('in', 'Seeds', '34', 90)] }],
  }
  // The stop at 430 pt is about 573 px, behind the left edge of the drawing at 380. The number
  // must therefore end before its stop.
  const first = entry('out', 'Water', '12', 430)
  const blocks = [{ ...first, children: [drawing, ...first.children] }, entry('next', 'Tools', '56', 430)]
  const rows = [{ id: 'r', cells: [{ id: 'c', blocks }] }]
  const { element } = mountBlocks([{ id: 't', type: 'table', rows, width: 600 } as unknown as WordBlock])
  const left = element.querySelector('[data-word-node-id="drawing"]')!.getBoundingClientRect().left
  // The drawing's left edge is measured and not assumed, since a cell may have margins of its own.
  await expect.poll(() => Math.abs(boxOf(element, '12').right - left)).toBeLessThan(1)
  expect(Math.abs(boxOf(element, '56').right - left)).toBeLessThan(1)
  // The number in the box ends at the stop of its own paragraph: 90 pt is 120 px from the left of
  // the box, which begins with the drawing.
  expect(Math.abs(boxOf(element, '34').right - left - 120)).toBeLessThan(1)
})

test('a page number ends where an object at the right leaves its line', async () => {
  const [title, page] = [paragraph('a', 'Title').children, paragraph('b', '12').children]
  const tabStops = [{ positionPt: 450, alignment: 'right' as const, leader: 'dot' }]
  // These are given by hand. The object takes 200 px at the right, and the tab, which follows the
  // 5 letters of `Title` at offset 5, has the room from 0 to 400.
  const beside = {
    __layoutPageExclusions: [{ side: 'right', top: 0, bottom: 100, width: 200 }],
    __layoutTabRooms: [{ offset: 5, left: 0, right: 400, beginsLine: false }],
  }
  const children = [...title, { id: 'tab', type: 'tab' as const }, ...page]
  const { element } = mountBlocks([{ ...paragraph('entry', '', { tabStops }), children, ...beside } as WordBlock])
  // The stop is at 450 pt, or 600 px, but the room of the tab ends at 400.
  await expect.poll(() => Math.abs(boxOf(element, '12').right - 400)).toBeLessThan(1)
  // Equal tops show that the number is still in the line of its title and didn't wrap.
  expect(boxOf(element, '12').top).toBe(boxOf(element, 'Title').top)
})

test('tabs that follow each other go on to the next stops, and are counted from the margin in centred lines', async () => {
  const tab = (id: string) => ({ id, type: 'tab' as const })
  const [a, b] = ['a', 'b'].map((text) => paragraph(text, text).children)
  const tabStops = [{ positionPt: 450, alignment: 'right' as const }]
  // The first paragraph has no stops of its own, so its tabs use the regular ones. The second has
  // one at 450 pt, the right edge of the column.
  const { element } = mountBlocks([
    { ...paragraph('two', ''), children: [...a!, tab('t1'), tab('t2'), ...b!] },
    { ...paragraph('centred', '', { alignment: 'center', tabStops }), children: [...a!, tab('t3'), ...b!] },
  ])
  const [two, centred] = element.querySelectorAll('p')
  // The regular stops are 48 px apart here: the first tab leads to 48 and the second to 96. If
  // both stopped at the same place, `b` would stand at 48.
  await expect.poll(() => Math.abs(boxOf(two!, 'b').left - 96)).toBeLessThan(1)
  await expect.poll(() => Math.abs(boxOf(centred!, 'b').right - 600)).toBeLessThan(1)
  // Though the line is centred, its first word stands at the margin and the tab fills the line up
  // to the stop at 600.
  expect(boxOf(centred!, 'a').left).toBeLessThan(1)
})

test.each([
  ['from the left', 'שלום', '12', false],
  ['from the right', 'one', 'two', true],
])(
  'words that run the other way keep their places on both sides of a tab in a line %s',
  async (_, a, b, rightToLeft) => {
    const tabStops = [{ positionPt: 450, alignment: 'right' as const }]
    const children = [...paragraph('a', a).children, { id: 'tab', type: 'tab' as const }, ...paragraph('b', b).children]
    const { element } = mountBlocks([{ ...paragraph('entry', '', { tabStops, rightToLeft }), children }])
    // Turns the reading order into places: in a line from the right, the first word stands at the
    // right and the word after the tab at the left.
    const [left, right] = rightToLeft ? [b, a] : [a, b]
    // The stop is at 600 px, the whole width, so the two words must stand at opposite edges. A
    // word that pulled its neighbour into its own direction would swap them.
    await expect.poll(() => Math.abs(boxOf(element, right).right - 600)).toBeLessThan(1)
    expect(boxOf(element, left).left).toBeLessThan(1)
  },
)

test.each([false, true])(
  'page numbers of a list stand beside its right indent, after dots (right to left: %s)',
  async (rightToLeft) => {
    const tabStops = [{ positionPt: 450, alignment: 'right' as const, leader: 'dot' }]
    const children = [
      ...paragraph('a', 'a').children,
      { id: 'tab', type: 'tab' as const },
      ...paragraph('b', 'b').children,
    ]
    // The indent of 45 pt keeps 60 px free at the end of the lines. The stop at 600 px lies behind
    // it, at the edge of the column.
    const entry = paragraph('entry', '', { tabStops, rightToLeft, rightIndentPt: 45 })
    const generatedList = { id: 'list', kind: 'tableOfContents' as const, instruction: 'TOC' }
    const { element } = mountBlocks([{ ...entry, children, generatedList } as ParagraphBlock])
    // The end of the line is the left edge where text runs from the right, and the right edge
    // otherwise. Zero means that the number stands in the space of the indent.
    const distance = () => (rightToLeft ? boxOf(element, 'b').left : 600 - boxOf(element, 'b').right)
    await expect.poll(() => Math.abs(distance())).toBeLessThan(1)
    const { wordTabLeaderText } = element.querySelector<HTMLElement>('[data-word-tab-leader-text]')!.dataset
    // The leader is kept as text in a data attribute. More than 120 characters mean that the dots
    // fill the line.
    expect(wordTabLeaderText!.length).toBeGreaterThan(120)
  },
)

test.each([
  ['leads beyond the margin on paper, in older documents', '', true],
  ['stays in a narrow window', 'is-web', false],
])('a line up to a far stop %s', async (_, className, isBeyond) => {
  // The stop at 600 pt is 800 px, 200 beyond the right edge of the column.
  const tabStops = [{ positionPt: 600, alignment: 'left' as const, leader: 'underscore' }]
  const children = [...paragraph('a', 'Signature:').children, { id: 'tab', type: 'tab' as const }]
  const settings = { compatibilityMode: 14 }
  const { element } = mountBlocks([{ ...paragraph('blank', '', { tabStops }), children }], { settings })
  // The class is set on the container after the mount, and the tab must be judged with it, which
  // is one reason to poll below.
  element.className = className
  // The tab is the last node of the paragraph, so it is the last child of the element that carries
  // the offsets.
  const line = element.querySelector<HTMLElement>('[data-word-offset-start] > :last-child')!
  await expect.poll(() => line.dataset.wordTabLeader).toBe('underscore')
  // What counts is that the attribute is there, whatever its value, so it is compared with
  // `undefined`.
  expect(line.dataset.wordTabBeyond !== undefined).toBe(isBeyond)
})

test('a line to write on begins and ends with its tab', async () => {
  const tabStops = [{ positionPt: 200, alignment: 'left' as const, leader: 'underscore' }]
  const children = [...paragraph('a', 'Name:').children, { id: 'tab', type: 'tab' as const }]
  const { element } = mountBlocks([{ ...paragraph('blank', '', { tabStops }), children }])
  const tab = () => element.querySelector<HTMLElement>('[data-word-tab-leader-text]')
  await expect.poll(tab).not.toBeNull()
  // The leader is drawn in the pseudo-element `::after`, which has computed styles but no
  // rectangle that a script could measure.
  const { left, letterSpacing } = getComputedStyle(tab()!, '::after')
  const line = document.createElement('span')
  // A copy of the leader's text with the same letter spacing stands in for it. It is absolute, so
  // it takes no room and leaves the line as it was.
  Object.assign(line.style, { letterSpacing, position: 'absolute' })
  line.textContent = tab()!.dataset.wordTabLeaderText!
  // Put right before the tab, the copy inherits the same font as the tab does.
  tab()!.before(line)
  expect(Number.parseFloat(left)).toBeCloseTo(0)
  // The leader starts at the left of the tab and is as wide as the tab, which is the same as
  // ending with it.
  expect(line.getBoundingClientRect().width).toBeCloseTo(tab()!.getBoundingClientRect().width, 0)
})

test('paragraphs whose letters are moved towards each other keep their distance', () => {
  const rule = { rule: 'atLeast', pt: 24 } as const
  // Twelve paragraphs in turn: one with lines of at least 24 pt, one spaced 1.5. Both kinds have
  // lines higher than their letters.
  const pairs = Array.from({ length: 6 }, (_, index) => [
    { ...paragraph(`least ${index}`, 'least', { spaceAfterPt: 0 }), lineHeightRule: rule },
    paragraph(`wide ${index}`, 'wide', { lineSpacing: 1.5, spaceAfterPt: 0 }),
  ]).flat() as ParagraphBlock[]
  const { element, rendering } = mountBlocks(pairs)
  // Each paragraph is planned on its own, in the width of the mounted column, and has no space
  // after it. So the sum of the heights is the height of them all.
  const heights = pairs.map((one) => planParagraph(one, 600, rendering.styles, 'final').height)
  const planned = heights.reduce((sum, height) => sum + height)
  // Half a pixel is allowed for the twelve together, so a small difference in each would add up
  // and fail.
  expect(element.getBoundingClientRect().height).toBeCloseTo(planned, 0)
})

test.each(['markup', 'final'] as const)(
  'digits keep their distance from kana behind deleted words, in the view "%s"',
  (view) => {
    const text = (id: string, words: string) => ({ id, type: 'text' as const, text: words, format: {} })
    // The deleted words come first in the paragraph. One view shows them and the other leaves them
    // out, and the digits after the kana must be spaced alike.
    const deleted = [text('o', '電源')]
    const children: InlineNode[] = [
      { id: 'r', type: 'revision', revisionId: 'r', changeType: 'delete', children: deleted },
      text('t', 'は100V'),
    ]
    const { element } = mountBlocks([{ ...paragraph('a', ''), children }], { revisionsView: view })
    // Letters that follow each other without extra space have touching boxes, a difference of
    // about 0.
    expect(boxOf(element, '100').left - boxOf(element, 'は').right).toBeGreaterThan(1)
  },
)

test('the number of a note is small also where its run has a size of its own', () => {
  // The first note has no format; the second has a size of 20 pt and is marked as superscript on
  // top of that.
  const notes = [undefined, { fontSizePt: 20, superscript: true }].map((format, index) => ({
    id: `note ${index}`,
    type: 'footnoteReference' as const,
    footnoteId: `n${index}`,
    ...(format && { format }),
  }))
  const { element } = mountBlocks([{ ...paragraph('a', 'Said', {}), children: notes }])
  const sizes = [...element.querySelectorAll('[data-word-note-id]')].map((one) =>
    parseFloat(getComputedStyle(one).fontSize),
  )
  const parent = parseFloat(getComputedStyle(element.querySelector('p')!).fontSize)
  // Without a size of its own, the number is 0.65 times the size of the paragraph's letters.
  expect(sizes[0]! / parent).toBeCloseTo(0.65, 1)
  // The computed size is in pixels, and times 0.75 gives points. From 20 pt the number becomes 13
  // pt, or about 17.3 px: it is reduced from the size of its run, and once only.
  expect((sizes[1]! * 0.75) / 20).toBeCloseTo(0.65, 1)
})

test('in Arabic text, the number of a note follows the Latin name that it belongs to', () => {
  const note = { id: 'note', type: 'footnoteReference' as const, footnoteId: 'n' }
  // The Latin name stands at the end of a line that runs from the right, and the note follows it
  // as a separate node.
  const said = paragraph('a', 'مخبز Pellow.', { rightToLeft: true })
  const { element } = mountBlocks([{ ...said, children: [...said.children, note] }], {
    noteLabels: new Map([['n', '1']]),
  })
  // Reading goes to the left here, so what follows the name stands left of it. At the right of the
  // name, the number would seem to belong to the Arabic word before it.
  expect(boxOf(element, '1').right).toBeLessThanOrEqual(boxOf(element, 'Pellow').left)
})

test('in Arabic text, ranges and English words run as written where the letters around say their own way', () => {
  // The paragraph is drawn twice. First its Arabic runs say that they run from the right, then no
  // run says anything.
  const seen = [true, undefined].map((rightToLeft) => {
    const texts = ['النطاق ', '960-112', ' مع ', 'exec()', ' هنا']
    const children = texts.map((text, index): InlineNode => {
      // The Arabic texts have the even indexes 0, 2 and 4. The range and the English word between
      // them get no direction in either case.
      const format = index % 2 === 0 && rightToLeft ? { rightToLeft } : {}
      return { id: `${index}`, type: 'text', text, format }
    })
    const { element } = mountBlocks([{ ...paragraph('a', '', { rightToLeft: true }), children }])
    // The first value tells whether the range reads from 960 to 112 from left to right, the second
    // whether the bracket is at the right of the word.
    return [
      boxOf(element, '960').left < boxOf(element, '112').left,
      boxOf(element, 'c').left < boxOf(element, ')').left,
    ]
  })
  // Where the neighbours state their direction, the range and the brackets stay as written. Where
  // they don't, the order of the line from the right applies to them and both are turned.
  expect(seen).toEqual([
    [true, true],
    [false, false],
  ])
})

test('a page number stays on its line in columns of any width', async () => {
  // 468 pt are 624 px, the width that the column is given below.
  const tabStops = [{ positionPt: 468, alignment: 'right' as const }]
  const children = [
    ...paragraph('a', 'Test').children,
    { id: 'tab', type: 'tab' as const },
    ...paragraph('b', '1').children,
  ]
  // The indents include broken numbers, so the tab begins at places that aren't whole pixels,
  // where rounding up could make the line a little too wide.
  const entries = [0, 7.3, 22, 33.35].map((leftIndentPt, index) => ({
    ...paragraph(`entry-${index}`, '', { tabStops, leftIndentPt }),
    children,
  }))
  const { element } = mountBlocks(entries)
  // The element is widened after the mount, while the blocks were told 600 px. The tabs have to
  // follow the real width.
  element.style.width = '624px'
  await expect.poll(() => Math.abs(boxOf(element, '1').right - 624)).toBeLessThan(1)
  const heights = [...element.querySelectorAll('p')].map(({ offsetHeight }) => offsetHeight)
  // A number that dropped to a second line would make its paragraph higher than the others, so
  // there must be just one height among them.
  expect(new Set(heights).size).toBe(1)
})

test('a page number that grows keeps its place at the right', async () => {
  const field = {
    id: 'field',
    type: 'field' as const,
    fieldType: 'PAGEREF',
    instruction: 'PAGEREF _1',
    children: paragraph('b', '1').children,
  }
  const children = [...paragraph('a', 'Test').children, { id: 'tab', type: 'tab' as const }, field]
  const tabStops = [{ positionPt: 450, alignment: 'right' as const }]
  const { element, rendering } = mountBlocks([{ ...paragraph('entry', '', { tabStops }), children }])
  await expect.poll(() => Math.abs(boxOf(element, '1').right - 600)).toBeLessThan(1)
  // A new map is assigned, keyed by the id of the field, to replace the text `1` that the field
  // brought along. Nothing else about the blocks changes.
  rendering.fieldTexts = new Map([['field', '1234']])
  // The longer number must grow to the left: its right end stays at the stop of 450 pt, or 600 px,
  // so the tab before it has to become narrower.
  await expect.poll(() => Math.abs(boxOf(element, '1234').right - 600)).toBeLessThan(1)
  // If the tab kept its width, the longer number would no longer fit and would go to the next
  // line.
  expect(boxOf(element, '1234').top).toBe(boxOf(element, 'Test').top)
})

test.each([1, 1.5])('lines with a phonetic guide are as high as in the layout, spaced %s', (lineSpacing) => {
  const plain = paragraph('a', 'one', { lineSpacing })
  const phoneticGuide = { text: 'wun', fontSizePt: 6 }
  // The same words and format as the plain paragraph, with the guide above them, so the difference
  // between the two heights is that of the guide.
  const guided: ParagraphBlock = {
    ...plain,
    id: 'b',
    children: [{ id: 'guide', type: 'inlineGroup', phoneticGuide, children: plain.children }],
  }
  const { element } = mountBlocks([plain, guided])
  const drawn = [...element.querySelectorAll('p')].map((one) => one.getBoundingClientRect().height)
  const planned = [plain, guided].map((one) => planParagraph(one, 600, [], 'final').height)
  // The guide's letters of 6 pt are 8 px high and are multiplied by the line spacing: 8 px for 1
  // and 12 for 1.5.
  expect(planned[1]! - planned[0]!).toBeCloseTo(8 * lineSpacing, 1)
  // The drawing must add the same amount, here to half a pixel, as the browser decides the exact
  // height.
  expect(drawn[1]! - drawn[0]!).toBeCloseTo(8 * lineSpacing, 0)
})

test.each([
  ['ends', false],
  ['goes on', true],
])('a justified line above a page break, where its paragraph %s', (_, isStretched) => {
  const text = paragraph('text', 'one two', { alignment: 'justify' })
  const pageBreak: InlineNode = { id: 'break', type: 'break', breakType: 'page' }
  // With text after the break, the line above it is in the middle of the paragraph. Without it,
  // that line is the last one, and last lines aren't stretched.
  const children = [...text.children, pageBreak, ...(isStretched ? createParagraph('below', 'more').children : [])]
  const document = { ...createBlankDocument(''), blocks: [{ ...text, children }, paragraph('next', 'next')] }
  const [page] = new WordPaginator().paginate(document)
  // `one two` is far shorter than half the column. If the line is stretched, `two` ends at the
  // right edge, and so beyond 300.
  expect(boxOf(mountBlocks(page!.blocks).element, 'two').right > 300).toBe(isStretched)
})

test.each(['left', 'justify'])('text stands at both sides of what is in the middle, aligned %s', (alignment) => {
  // Numbered words can be looked up one by one. `w1` is also the beginning of `w10`, but it comes
  // first in the text, and the search takes the first match.
  const words = Array.from({ length: 160 }, (_, index) => `w${index}`)
  const text = paragraph('text', words.join(' '), { alignment, lineSpacing: 1, spaceAfterPt: 0 })
  // In the middle of 600 px, a picture 200 px wide leaves 0 to 200 and 400 to 600 free. The table
  // below has the same width and place.
  const picture = { wrap: 'square', alignment: 'center', widthPx: 200, heightPx: 50, src: '' } as const
  const table: TableBlock = {
    id: 'table',
    type: 'table',
    autoFit: 'fixed',
    columns: [{ width: 200 }],
    rows: [{ id: 'row', cells: [{ id: 'cell', blocks: [paragraph('in', 'IN')] }] }],
    position: { horizontalAnchor: 'margin', xSpec: 'center', verticalAnchor: 'text' },
  }
  const section = {
    id: 's',
    pageSize: { width: 640, height: 900 },
    pageMargins: { top: 96, right: 20, bottom: 96, left: 20 },
  }
  const document = { ...createBlankDocument(''), sections: [section] }
  // The paragraph beside the table has its `w` replaced by `v`, so that its words aren't found in
  // the paragraph beside the picture.
  const blocks = [
    { ...text, children: [{ id: 'picture', type: 'inlinePicture', ...picture } as const, ...text.children] },
    table,
    { ...text, id: 'below', children: [{ ...text.children[0]!, text: words.join(' ').replaceAll('w', 'v') }] },
  ] as WordBlock[]
  const [page] = new WordPaginator().paginate({ ...document, blocks })
  const { element } = mountBlocks(page!.blocks)
  for (const letter of ['w', 'v']) {
    const [first, ...others] = words.map((word) => boxOf(element, word.replace('w', letter)))
    // Words with the same top as the first one form the first line, which runs on both sides of
    // the object.
    const line = others.filter(({ top }) => top === first!.top)
    expect(first!.left).toBeCloseTo(0, 0)
    // A word that ends beyond the left part must begin in the right part, at 399 or later. So none
    // may lie under the object or reach into it.
    expect(line.filter(({ right }) => right > 201).map(({ left }) => left >= 399)).not.toContain(false)
    // A justified line ends at the edge. Otherwise it may fall short by less than 40 px, about a
    // word's width; either way the right part is filled.
    expect(line.at(-1)!.right).toBeGreaterThan(alignment === 'justify' ? 598 : 560)
  }
  // Letters may stand lower in their paragraph than the page puts them; what follows doesn't.
  expect(element.getBoundingClientRect().bottom).toBeCloseTo(page!.estimatedContentHeightPx, 0)
})

test.each([
  ['resize', true],
  [undefined, false],
])('text boxes are as high as their text where they ask for it: %s', (textFit, grows) => {
  // Nine lines can't fit into the 40 px of the box, so its text runs over unless the box grows.
  const textBlocks = Array.from({ length: 9 }, (_, index) => paragraph(`line ${index}`, `line ${index}`))
  const element = { id: 'box', kind: 'shape' as const, x: 0, y: 0, width: 200, height: 40, textBlocks, textFit }
  const drawing = { id: 'drawing', type: 'inlineDrawing' as const, widthPx: 200, heightPx: 40, elements: [element] }
  const blocks = [{ ...paragraph('a', ''), children: [drawing] }, paragraph('below', 'below')]
  const [page] = new WordPaginator().paginate({ ...createBlankDocument(''), blocks })
  const { element: shown } = mountBlocks(page!.blocks)
  const last = boxOf(shown, 'line 8')
  // If the box grew, the next paragraph begins below its last line. If not, it begins below the 40
  // px and the text of the box lies over it.
  expect(boxOf(shown, 'below').top > last.bottom).toBe(grows)
  // The page must reckon with the same height. The column begins at 0, so the bottom of the last
  // line can be compared with the height of the content.
  expect(page!.estimatedContentHeightPx > last.bottom).toBe(grows)
})

test('text in a box looks the same whatever the paragraph around it is like', () => {
  const boxed = [paragraph('words', 'It turns on a sixpence.', { alignment: 'center' })]
  // The box is 140 px wide and its text is centred in it, so a foreign alignment would move the
  // last word.
  const element = { id: 'box', kind: 'shape' as const, x: 0, y: 0, width: 140, height: 90, textBlocks: boxed }
  const drawing = { id: 'drawing', type: 'inlineDrawing' as const, widthPx: 140, heightPx: 90, elements: [element] }
  const around = { ...paragraph('a', ''), children: [drawing] }
  // A justified paragraph that goes on after this piece has its last line stretched too, which
  // must not reach the lines in the box.
  const continued = { ...around, format: { alignment: 'justify' }, __layoutParagraphContinues: true } as ParagraphBlock
  // This paragraph's style sets capitals, which would make the word wider if the box took them
  // over.
  const capitals = { ...around, styleId: 'Capitals' }
  const styles = [{ id: 'Capitals', name: 'Capitals', textFormat: { allCaps: true } }]
  const [plain, ...others] = [around, continued, capitals].map((block) => {
    // Width and left edge are enough: the first would show other letters, the second another
    // alignment.
    const { width, left } = boxOf(mountBlocks([block], { styles }).element, 'sixpence.')
    return { width, left }
  })
  expect(others).toEqual([plain, plain])
})

// The last column is the stretch, in pixels from the top of the shape, within which the lines must
// stand. Two lines in the triangle stay in its lower half, from 75. Three need more room and may
// begin higher, from 40. The rectangle gives its text the top.
test.each([
  ['stands below its tip', 'middle', 2, 'triangle', [75, 150]],
  ['goes up as far as it must', 'middle', 3, 'triangle', [40, 150]],
  ['has the whole box', 'top', 2, 'rect', [0, 62]],
] as const)('text in a shape %s', (_, verticalAlignment, count, shapeType, [from, to]) => {
  const textBlocks = Array.from({ length: count }, (__, index) => paragraph(`line ${index}`, `l${index}`))
  const box = { x: 0, y: 0, width: 150, height: 150, verticalAlignment, shapeType, textBlocks }
  const elements = [{ id: 'box', kind: 'shape' as const, ...box }]
  const drawing = { id: 'drawing', type: 'inlineDrawing' as const, widthPx: 150, heightPx: 150, elements }
  const { element } = mountBlocks([{ ...paragraph('a', ''), children: [drawing] }])
  // The first element with a node id is the drawing itself, since it comes before what it holds.
  const { top } = element.querySelector('[data-word-node-id]')!.getBoundingClientRect()
  expect(boxOf(element, 'l0').top - top).toBeGreaterThan(from)
  expect(boxOf(element, `l${count - 1}`).bottom - top).toBeLessThan(to)
})

test('lines are met where they are seen, and what their box covers can be reached', () => {
  // The line runs through a box of 200 by 200 px from one corner to the opposite one, so most of
  // the box is empty.
  const line = { id: 'line', kind: 'connector' as const, x: 0, y: 0, width: 200, height: 200 }
  const size = { widthPx: 200, heightPx: 200 }
  const drawing = { id: 'drawing', type: 'inlineDrawing' as const, ...size, elements: [line] }
  const { element } = mountBlocks([{ ...paragraph('a', ''), children: [drawing] }])
  const { left, top } = element.querySelector('[data-word-node-id]')!.getBoundingClientRect()
  // `elementFromPoint` gives the topmost element that takes the pointer, so this tells whether a
  // click at that point would reach the drawing.
  const isMet = (x: number, y: number) =>
    document.elementFromPoint(left + x, top + y)?.closest('[data-word-node-id]') != null
  // The first point is 3 px to the side of the line and still counts as on it. The second is about
  // 70 px away, inside the box but not on the line, and falls through.
  expect([isMet(97, 100), isMet(150, 50)]).toEqual([true, false])
})

test.each([
  ['a fraction', 'fraction', 1],
  ['a fraction in wider lines', 'fraction', 1.5],
  ['a power', 'superscript', 1],
] as const)('a line with %s among its words is as high as laid out', async (_, kind, lineSpacing) => {
  // The font for equations has to be there before something is measured; with a substitute, the
  // fraction and the power would have other heights.
  await document.fonts.load('16px "STIX Two Math"')
  const parts = ['a', 'b'].map((text) => createMathNode('run', [], { text }))
  const math: InlineNode = {
    id: 'm',
    type: 'math',
    ast: createMathRoot([createMathNode(kind, parts)]),
    textFallback: 'a',
  }
  const words = paragraph('a', 'with ', { lineSpacing, spaceAfterPt: 0 })
  const block = { ...words, children: [...words.children, math] }
  const [page] = new WordPaginator().paginate({ ...createBlankDocument(''), blocks: [block] })
  // The second paragraph begins with the same words, so the first letters of the two can be
  // compared.
  const { element } = mountBlocks([block, { ...words, id: 'next' }])
  // Offset 0 is the beginning of a paragraph, so this finds the words before the equation and the
  // ones below them.
  const [own, next] = [...element.querySelectorAll('[data-word-inline-offset-start="0"]')].map(
    (letters) => letters.getBoundingClientRect().top,
  )
  const reach = page!.estimatedContentHeightPx
  // The way from the letters of one paragraph to those of the next is the height that the page
  // planned for the first.
  expect(Math.abs(next! - own! - reach)).toBeLessThan(0.6)
})

// The first equation can be broken at its signs. The second is 96 letters in one run, which offers
// no sign to break at and must be kept within the line all the same.
test.each([
  ['signs between its terms', 'x' + '+abcdefgh'.repeat(12)],
  ['none', 'abcdefgh'.repeat(12)],
])('a long equation keeps within its line, where it has %s', (_, text) => {
  const ast = createMathRoot([createMathNode('run', [], { text })], { display: true })
  const math: InlineNode = { id: 'math', type: 'math', ast, display: true, textFallback: text }
  const blocks = [{ ...paragraph('a', ''), children: [math] }, paragraph('below', 'below', { spaceAfterPt: 0 })]
  const [page] = new WordPaginator().paginate({ ...createBlankDocument(''), blocks })
  const { element } = mountBlocks(page!.blocks)
  const { right, bottom } = element.querySelector('math')!.getBoundingClientRect()
  // The column ends at 600; one pixel is left for rounding.
  expect(right).toBeLessThan(601)
  // The paragraph below must start under the equation as drawn, however many lines it takes, with
  // 3 px of overlap allowed.
  expect(boxOf(element, 'below').top).toBeGreaterThan(bottom - 3)
  expect(Math.abs(element.getBoundingClientRect().bottom - page!.estimatedContentHeightPx)).toBeLessThan(7)
})

test('cells take the width of the columns that they span', () => {
  // The cell's id is its text as well, and `more` adds the spans.
  const cell = (id: string, more: object = {}) => ({ id, blocks: [paragraph(`${id}-text`, id)], ...more })
  // The second row has two cells for three columns, because `tall` still occupies the third one
  // there.
  const table: TableBlock = {
    id: 'table',
    type: 'table',
    autoFit: 'fixed',
    columns: [{ width: 100 }, { width: 200 }, { width: 150 }],
    rows: [
      { id: 'r1', cells: [cell('wide', { columnSpan: 2 }), cell('tall', { rowSpan: 2 })] },
      { id: 'r2', cells: [cell('first'), cell('second')] },
    ],
  }
  const { element } = mountBlocks([table])
  const box = (id: string) => element.querySelector(`[data-word-cell-id="${id}"]`)!.getBoundingClientRect()
  // `wide` spans the first two columns, 100 + 200 = 300. The others have the width of their single
  // column.
  expect([box('wide').width, box('tall').width, box('first').width, box('second').width].map(Math.round)).toEqual([
    300, 150, 100, 200,
  ])
  // A cell that spans both rows ends where the second row ends.
  expect(box('tall').bottom).toBeCloseTo(box('second').bottom, 0)
})

test('a word for which a column grew stands beside its number', () => {
  // 36 pt are 48 px, and the first line goes back by as much: the number stands at 0 and the word
  // at 48.
  const format = { leftIndentPt: 36, firstLineIndentPt: -36 }
  const numbering = { marker: '1.1.2', suffix: 'tab' } as ParagraphBlock['numbering']
  const cells = [{ ...paragraph('item', 'responsible', format), numbering }, paragraph('text', 'text')]
  // The first column is given as 50 px, which leaves 2 px for the word beside its number. As the
  // table fits its content, the column grows to hold the word.
  const table: TableBlock = {
    id: 'table',
    type: 'table',
    autoFit: 'content',
    columns: [{ width: 50 }, { width: 300 }],
    rows: [{ id: 'row', cells: cells.map((one) => ({ id: `cell-${one.id}`, blocks: [one] })) }],
  }
  const { element } = mountBlocks([table])
  // The number and the word share a line. The word may neither cover the number nor go to a line
  // below it, which the bottoms check.
  expect(boxOf(element, 'responsible').left).toBeGreaterThan(boxOf(element, '1.1.2').right)
  const [number, word] = ['1.1.2', 'responsible'].map((text) => boxOf(element, text))
  expect(word!.bottom).toBeCloseTo(number!.bottom, 0)
})

test('HTML is as high as what it holds, also in a narrower column', async () => {
  // Without a margin and with lines of 20 px, the height of the paragraph is 20 times the number
  // of its lines.
  const html = `<p style="margin: 0; font: 20px/20px serif">${'word '.repeat(40)}</p>`
  const { element } = mountBlocks([{ id: 'html', type: 'opaque', textFallback: 'one', altChunk: { html } }])
  const frame = element.querySelector('iframe')!
  // The frame gets its height once its content has loaded, so it is polled. Below 120 px means at
  // most five lines in the wide column.
  await expect.poll(() => frame.offsetHeight).toBeLessThan(120)
  element.style.width = '200px'
  // In 200 px the same words need about twice as many lines, at least ten to pass 180 px. The
  // frame has to notice the new width by itself, as the blocks don't change.
  await expect.poll(() => frame.offsetHeight).toBeGreaterThan(180)
})
