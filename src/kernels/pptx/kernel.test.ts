/*
 * Runs edit actions against a presentation and checks what is left of them once the file has been
 * written and opened again. A test builds a deck, runs actions on it, and compares the live model,
 * the reopened one or the raw markup of a part; where both models are asked, the edit has to show
 * at once and survive the file. Files of other programs are imitated by replacing text in the
 * markup of a saved deck and opening the result. Runs change the deck in place, so their order
 * within a test counts, while saving gives a second deck to go on with. New decks have two slides,
 * with the ids 256 and 257, and an edited element is usually looked up as the last one on its
 * slide.
 */
import { expect, test } from 'vitest'
import { OfficeKernelInstance } from '@/core/kernels'
import { newChartMarkup } from '@/graphics/charts'
import { encodePng } from '@/graphics/pictures'
import { assertOfficePackageIntegrity, openWithMending, readZip, toDataUrl, writeZip } from '@/ooxml'
import type { SmartArtOperation } from '@/graphics/smartart'
import { createMathNode, createMathRoot, parseMathLinear } from '@/text/equations'
import {
  type EditorAction,
  editorActionFields,
  opacityOf,
  type PptxElement,
  type PptxRun,
  type PptxSlide,
  type PptxTableCell,
  type PptxTextElement,
} from '@/presentation/model'
import { createKernel } from './index'
import { Deck } from './kernel.fixture'

const PNG =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

/** The second slide holds one element, read from a file. */
function deckWith(action: EditorAction): { deck: Deck; slideId: string; element: PptxElement } {
  // The edit is made on a fresh deck which is then dropped: the deck, the slide and the element
  // that callers get come from the reopened file. What follows therefore works on something that
  // was read, not on objects that the edit left in memory.
  const deck = Deck.create()
  // The slide id is put over whatever the action carries, so templates can leave theirs unfilled.
  // 257 is the second slide of a new deck, which has no elements before this one; hence the last
  // element is also the first.
  deck.run({ ...action, slideId: '257' } as EditorAction)
  const opened = deck.saved()
  const slide = opened.model.slides[1]!
  // Slide and element ids are read from the deck that is returned and belong to it. They keep
  // working after later saves in these tests because the file keeps the numbers of slides and
  // shapes.
  return { deck: opened, slideId: slide.id, element: slide.elements.at(-1)! }
}

/**
 * Two lines make two paragraphs, so that a change to one of them can be told from a change to
 * both. The literal types kept by `as const` let the template be spread into an action without a
 * cast.
 */
const box = { type: 'addTextBox', slideId: '', text: 'One two\nThree', x: 10, y: 20 } as const
const shape = { type: 'addShape', slideId: '', shapeType: 'ellipse', x: 10, y: 20 } as const
/**
 * Three rows of two cells: enough for a merge over two rows that leaves a third row alone. Tests
 * that need other contents spread this and replace `values`.
 */
const table = {
  type: 'addTable',
  slideId: '',
  values: [
    ['a', 'b'],
    ['c', 'd'],
    ['e', 'f'],
  ],
} as const
/**
 * One series over two categories. Tests that replace the data use other lengths or names, so that
 * old data which stays behind would be noticed.
 */
const chart = {
  type: 'addChart',
  slideId: '',
  categories: ['x', 'y'],
  series: [{ name: 'S', values: [1, 2] }],
} as const

/** The widest shape of a usual list takes less than a third of it. */
const fitsHalf = ({ width }: { readonly width: number }) => width > 40 && width < 110

/**
 * Omit on a union keeps just the keys that all its members share, which leaves little more than
 * the type. The record lets a row carry the fields of its own action; whether they fit that action
 * is not checked by the compiler but when the action runs.
 */
type Change = Omit<EditorAction, 'slideId' | 'elementId' | 'elementIds'> & Record<string, unknown>

// A row holds a name, the action that makes the element, the change, and the fields expected
// afterwards. Only named fields are compared, but arrays have to agree in length: `{}` in a list
// therefore says that an item must be there and that nothing about it matters. In the row of
// merged cells, three entries in `rows` also prove that no row was lost.
test.each<[name: string, made: EditorAction, change: Change, expected: object]>([
  [
    'a wave under the letters, and a line round them',
    box,
    { type: 'updateTextStyle', underlineStyle: 'wavy', outline: { width: 3 } },
    { paragraphs: [{ runs: [{ underline: true, underlineStyle: 'wavy', outline: { width: 3 } }] }, {}] },
  ],
  [
    'a link in a range',
    box,
    {
      type: 'updateTextRangeStyle',
      ranges: [{ paragraphIndex: 0, startOffset: 4, endOffset: 7 }],
      hyperlink: 'https://example.com/',
    },
    {
      paragraphs: [
        { runs: [{ text: 'One ' }, { text: 'two', hyperlink: 'https://example.com/', underline: true }] },
        {},
      ],
    },
  ],
  [
    'a text with characters that no file can hold',
    box,
    { type: 'rewriteSlideText', text: 'two\u0001 end\u000C' },
    { paragraphs: [{ runs: [{ text: 'two end' }] }] },
  ],
  [
    'a line break inside a paragraph',
    box,
    { type: 'rewriteSlideText', text: 'One\vtwo\nThree' },
    { paragraphs: [{ runs: [{ text: 'One' }, { text: '\n' }, { text: 'two' }] }, { runs: [{ text: 'Three' }] }] },
  ],
  [
    'a name with characters that no file can hold',
    box,
    { type: 'updateElementMetadata', name: 'two\u0001 end' },
    { name: 'two end' },
  ],
  [
    'a decorative shape',
    shape,
    { type: 'updateElementMetadata', decorative: true, description: '' },
    { decorative: true, shapeType: 'ellipse' },
  ],
  [
    'a see-through picture',
    { type: 'addImage', slideId: '', src: PNG },
    { type: 'updateElementStyle', opacity: 0.5 },
    { imageEffects: { opacity: 0.5 } },
  ],
  [
    'numbers before paragraphs',
    box,
    { type: 'updateParagraphStyle', autoNumber: 'arabicPeriod', autoNumberStart: 3 },
    { paragraphs: [{ autoNumber: 'arabicPeriod', autoNumberStart: 3 }, { autoNumber: 'arabicPeriod' }] },
  ],
  [
    'a theme colour with a change',
    shape,
    { type: 'updateElementStyle', fill: 'theme:accent2+lumMod50' },
    { themeRefs: { fill: 'theme:accent2+lumMod50' } },
  ],
  [
    'a gradient',
    shape,
    {
      type: 'updateElementFill',
      fill: {
        type: 'gradient',
        gradient: {
          type: 'linear',
          angle: 45,
          stops: [
            { position: 0, color: '#FF0000' },
            { position: 100, color: '#0000FF' },
          ],
        },
      },
    },
    { fillGradient: { angle: 45, stops: [{ color: '#FF0000' }, { color: '#0000FF' }] } },
  ],
  ['a turn', shape, { type: 'rotateSelection', delta: 30 }, { rotation: 30, x: 10, y: 20 }],
  [
    'merged cells that a new row goes through',
    table,
    { type: 'mergeTableCells', range: { startRow: 0, startColumn: 0, endRow: 1, endColumn: 0 } },
    {
      rows: [
        { cells: [{ rowSpan: 2, text: [{ runs: [{ text: 'a' }] }, { runs: [{ text: 'c' }] }] }, {}] },
        { cells: [{ vMerge: true }, {}] },
        {},
      ],
    },
  ],
  [
    'a header row that becomes a plain one',
    table,
    { type: 'updateTableStyle', firstRow: false },
    { rows: [{ cells: [{ themeRefs: { fill: 'theme:accent1+tint40' } }, {}] }, {}, {}] },
  ],
  [
    'some letters of a cell',
    { ...table, values: [['one two', 'b']] },
    {
      type: 'updateTableCellStyle',
      range: { startRow: 0, endRow: 0, startColumn: 0, endColumn: 0 },
      ranges: [{ paragraphIndex: 0, startOffset: 4, endOffset: 7 }],
      textStyle: { italic: true },
    },
    { rows: [{ cells: [{ text: [{ runs: [{ text: 'one ' }, { text: 'two', italic: true }] }] }, {}] }] },
  ],
  [
    'lines that begin on the right',
    box,
    { type: 'updateParagraphStyle', rtl: true, ranges: [{ paragraphIndex: 0 }] },
    { paragraphs: [{ rtl: true, align: 'r' }, expect.not.objectContaining({ align: 'r' })] },
  ],
  [
    'a diagram whose shapes fill its new frame',
    { type: 'addSmartArt', slideId: '', layout: 'default', width: 640, height: 400 },
    { type: 'transformSelection', scaleX: 0.5, scaleY: 0.5 },
    { width: 320, height: 200, diagramDrawingElements: expect.arrayContaining([expect.toSatisfy(fitsHalf)]) },
  ],
  [
    'other data of a chart',
    chart,
    { type: 'replaceChartData', categories: ['p', 'q', 'r'], series: [{ name: 'N', values: [1, null, 3] }] },
    { chart: { series: [{ name: 'N', values: [1, null, 3], categories: ['p', 'q', 'r'] }] } },
  ],
  [
    'another kind of chart',
    chart,
    { type: 'updateChartFormat', chartType: 'pieChart' },
    { chart: { type: 'pieChart' } },
  ],
  [
    'a series in a colour of the theme',
    chart,
    { type: 'updateChartSeriesFormat', seriesIndex: 0, fill: 'theme:accent2' },
    { chart: { series: [{ color: expect.stringMatching(/^#(?!000000)[\dA-F]{6}$/i) }] } },
  ],
  [
    'one value of a series in a colour of its own',
    chart,
    { type: 'updateChartSeriesFormat', seriesIndex: 0, pointIndex: 1, fill: '#00AA00' },
    { chart: { series: [{ dataPoints: [{ index: 1, color: '#00AA00' }] }] } },
  ],
  [
    'a picture in a shape',
    shape,
    { type: 'updateElementFill', fill: { type: 'image', image: { src: PNG } } },
    { fillImage: { mediaPath: 'ppt/media/image1.png' } },
  ],
])('saved and read again: %s', (_, made, change, expected) => {
  // The element has been through the file once before the change and goes through it again after
  // it. A row thus covers reading, changing what was read, and writing the change.
  const { deck, slideId, element } = deckWith(made)
  // Some actions take a list of elements and others a single one. The required fields of the
  // action decide, so rows needn't say it: `transformSelection` gets a list, `rewriteSlideText`
  // one id.
  const target = editorActionFields(change.type).required.includes('elementIds')
    ? { elementIds: [element.id] }
    : { elementId: element.id }
  // The target comes last in the spread and so wins over anything in the change. The cast is
  // needed since the parts are joined here and the compiler can't tell which action they make.
  deck.run({ ...change, slideId, ...target } as EditorAction)
  // None of the changes adds an element, so the last one is still the one that was changed. Worked
  // through for the diagram: 640 by 400 scaled by a half gives 320 by 200, and at least one shape
  // in it has to be between 40 and 110 wide, as shapes that had kept their old size would not be.
  expect(deck.saved().model.slides[1]!.elements.at(-1)).toMatchObject(expected)
})

test('only the parts that an edit touches are written', () => {
  const { deck, slideId, element } = deckWith(box)
  // The deck was opened from a file, so this save gives the parts as they stand without any edit.
  // Comparing with the parts of the first deck would mix in whatever differs between making a part
  // and keeping it.
  const before = readZip(deck.kernel.save())
  deck.run({ type: 'insertText', slideId, elementId: element.id, paragraphIndex: 0, offset: 0, text: 'X' })
  const after = readZip(deck.kernel.save())
  const changed = [...after.keys()].filter((name) => {
    // Parts are compared by their bytes after unpacking, not by their packed form. A part that did
    // not exist before counts as changed, so an extra part that the edit brought along would show
    // up in the list as well.
    const [old, next] = [before.get(name)?.bytes(), after.get(name)!.bytes()]
    return !old || Buffer.compare(old, next) !== 0
  })
  // The list must hold the one slide and nothing else: typing a letter may not touch the
  // presentation, its relationships, the theme or the first slide.
  expect(changed).toEqual(['ppt/slides/slide2.xml'])
})

test('a file that is written in steps holds the presentation as it was when they began', async () => {
  const { deck, slideId, element } = deckWith(box)
  const type = (text: string) =>
    deck.run({ type: 'insertText', slideId, elementId: element.id, paragraphIndex: 0, offset: 0, text })
  type('before ')
  // An ordinary save of the same state, made before the stepwise one begins. It serves as the
  // yardstick for both comparisons at the end.
  const expected = deck.kernel.save()
  // The promise is not awaited here. That leaves the save open while the next lines type and save
  // again, which is the situation the test is about.
  const saving = deck.kernel.inSteps<Uint8Array>(() => deck.kernel.save(), { slice: () => 0 })
  type('after ')
  // A plain save in the middle of the stepwise one has to give the newer state. The two must not
  // share what they hold on to.
  const others = deck.kernel.save()
  expect(Buffer.compare(await saving, expected)).toBe(0)
  // Without this check the one before it could pass for the wrong reason, namely if typing had not
  // changed the bytes at all.
  expect(Buffer.compare(others, expected)).not.toBe(0)
})

test('what is deleted is gone from the file, and links to it lead nowhere', () => {
  const { deck, slideId, element } = deckWith({ type: 'addImage', slideId: '', src: PNG })
  const [first] = deck.model.slides
  const [title] = first!.elements
  const hyperlink = deck.model.slides[1]!.path!
  const range = { paragraphIndex: 0, startOffset: 0, endOffset: 4 }
  // Sets the scene in one run: a chart beside the picture on the second slide, and on the first
  // slide a title whose four letters link to the second by the path of its part. The text must be
  // written before the range is styled, as offsets 0 to 4 refer to the new word.
  deck.run(
    { type: 'addChart', slideId, categories: ['x'], series: [{ name: 'S', values: [1] }] },
    { type: 'rewriteSlideText', slideId: first!.id, elementId: title!.id, text: 'Next' },
    { type: 'updateTextRangeStyle', slideId: first!.id, elementId: title!.id, ranges: [range], hyperlink },
  )
  // Lists the parts of a newly written package whose names fit. Asking the file and not the model
  // shows parts that stay behind although no slide mentions them.
  const partsOf = (one: Deck, shape: RegExp) =>
    [...readZip(one.kernel.save()).keys()].filter((name) => shape.test(name))
  const saved = deck.saved()
  // Three parts: the picture, the chart and the workbook embedded for its data. The pattern for
  // the chart is narrow on purpose, so that side parts in the same folder don't enter into the
  // count.
  expect(partsOf(saved, /media|charts\/chart|embeddings/)).toHaveLength(3)
  const chart = saved.element('chart', 1)
  saved.run({ type: 'deleteSelection', slideId, elementIds: [element.id, chart.id] })
  // The pattern is wider than the one before. Whatever else lay in the folder of charts has to be
  // gone too, and not just the chart part itself.
  expect(partsOf(saved, /media|charts|embeddings/)).toEqual([])
  saved.run({ type: 'deleteSlide', slideId })
  // Relationship parts lie in a folder of their own and don't fit the pattern, so a single name is
  // left: that of the first slide.
  expect(partsOf(saved, /slides\/slide/)).toEqual(['ppt/slides/slide1.xml'])
  // The words stay when the target of their link goes. What is left of the link is an action
  // without an address, so a click on them leads nowhere instead of to a part that is missing.
  const [run] = (saved.saved().model.slides[0]!.elements[0] as PptxTextElement).paragraphs[0]!.runs
  // As other programs say it.
  expect([run!.text, run!.hyperlink, run!.hyperlinkAction]).toEqual(['Next', undefined, 'ppaction://noaction'])
})

test('words that are written back keep the colours and fonts of the theme, changed ones take the new ones', () => {
  const { deck, slideId, element } = deckWith(box)
  const [first] = (element as PptxTextElement).paragraphs
  const [run] = first!.runs
  // The first run is handed back just as it was read, with its resolved colour and its references
  // to the theme side by side. The second is a copy with another colour that still carries the old
  // references, as an editor would send it after a change to a few letters.
  const paragraphs = [{ runs: [run!, { ...run!, text: 'red', color: '#FF0000' }] }]
  deck.run({ type: 'rewriteSlideText', slideId, elementId: element.id, paragraphs } as EditorAction)
  const [kept, red] = (deck.saved().element('text', 1) as PptxTextElement).paragraphs[0]!.runs
  // What the red run should keep: all references but the one for the colour. The font was not
  // changed, so it goes on following the theme.
  const { color: _, ...fonts } = run!.themeRefs!
  // An explicit colour wins over a reference that came along with it, since the two no longer
  // agree. Where they do agree, as in the first run, the reference stays and the words follow
  // later changes of the theme.
  expect([kept!.themeRefs, red!.color, red!.themeRefs]).toEqual([run!.themeRefs, '#FF0000', fonts])
})

test('words take the look of the old text, unless they come with all of theirs', () => {
  const { deck, slideId, element } = deckWith(box)
  const runs = [{ text: 'bold', bold: true }, { text: ' plain' }]
  // Each call first writes one bold run, so that the old text is bold throughout whatever the call
  // before has left. The second write then adds a run that says nothing about boldness.
  const boldness = (more = {}) => {
    const write = { type: 'rewriteSlideText', slideId, elementId: element.id }
    deck.run({ ...write, paragraphs: [{ runs: [runs[0]] }] } as EditorAction)
    deck.run({ ...write, paragraphs: [{ runs }], ...more } as EditorAction)
    const [paragraph] = (deck.saved().element('text', 1) as PptxTextElement).paragraphs
    // A run that isn't bold may lack the field altogether, and the default makes both forms
    // comparable.
    return paragraph!.runs.map(({ bold = false }) => bold)
  }
  // The second run has no `bold`. As a rule that means "as the old text", which is bold, hence
  // true. With `hasLooks` the runs are taken to be complete, so the missing field means not bold,
  // hence false.
  expect([boldness(), boldness({ hasLooks: true })]).toEqual([
    [true, true],
    [true, false],
  ])
})

/**
 * Reads the second slide from a new save at each call, so it shows the latest edit. A missing part
 * gives an empty text, and an expectation on it then fails by its content.
 */
const slideMarkup = (deck: Deck) =>
  new TextDecoder().decode(readZip(deck.kernel.save()).get('ppt/slides/slide2.xml')?.bytes())

test('an equation keeps its place in the line, its size and its colour', () => {
  const { deck, slideId, element } = deckWith(box)
  // An equation comes as its plain letters and as a tree. The tree is built by hand here, a root
  // with a single run in it, so the test doesn't depend on the parser.
  const math = { plainText: 'x', tree: createMathRoot([createMathNode('run', [], { text: 'x' })]) }
  const look = { fontSize: 28, color: '#FF0000', bold: true }
  // Replaces the whole first paragraph and gives back its runs as they are read from the file.
  // Since nothing of the earlier text is kept in `runs`, the calls below don't build on one
  // another.
  const write = (...runs: object[]) => {
    const action = { type: 'rewriteSlideText', slideId, elementId: element.id, paragraphs: [{ runs }] }
    deck.run(action as unknown as EditorAction)
    return (deck.saved().element('text', 1) as PptxTextElement).paragraphs[0]!.runs
  }
  // Size, colour and boldness are set on the equation alone. The words on both sides carry no
  // look, so one that leaked from the equation into them, or the other way round, could be
  // noticed.
  const written = write({ text: 'Let ' }, { text: 'x', math, ...look }, { text: ' be' })
  expect(written).toMatchObject([{ text: 'Let ' }, { text: 'x', ...look }, { text: ' be' }])
  // Amid other words an equation has no display form. Were it marked as one, it would be set on a
  // line by itself and leave its place between "Let" and "be".
  expect(written[1]!.math!.display).toBeUndefined()
  expect(write({ text: 'So ' }, { text: 'x', math, ...look, fontSize: 30 })[1]).toMatchObject({ ...look, fontSize: 30 })
  // Programs that drop equations amid text take its letters instead.
  const required = () => /Requires="(\w+)"/.exec(slideMarkup(deck))?.[1]
  // Markup that names a namespace under `Requires` is read by programs that know it, and others
  // take the fallback beside it. The expression finds the first such choice on the slide;
  // `required` is a function because the markup changes with each write.
  expect(required()).toBe('m14')
  expect(write({ text: 'x', math, ...look })).toMatchObject([{ text: 'x', math: { plainText: 'x' } }])
  // The same equation alone in its paragraph is written under another requirement than one between
  // words. Both forms have to be told apart when the markup is produced, not by the equation
  // itself but by what stands beside it.
  expect(required()).toBe('a14')
  // A tree made by the parser this time, with an exponent and a space at its end. The plain text
  // passed on below stays in its linear spelling, so a fallback copied from it would show the
  // braces.
  const { root: tree } = parseMathLinear({ text: 'r^{2}\\space', syntax: 'latex' })
  write({ text: 'Let ' }, { text: 'r^{2}', math: { plainText: 'r^{2}', tree } })
  // The letters for programs that can't show the equation use a raised two and not the linear
  // spelling, and the space at the end has left nothing behind.
  expect(slideMarkup(deck)).toContain('<a:t>r²</a:t>')
})

test('comments keep their time by the clock of any author, and what other programs know of them', () => {
  const deck = Deck.create()
  // The deck is a parameter as the second comment goes into another deck than the first. Both have
  // the same author, so his counter has to go on from one to two.
  const add = (one: Deck, text: string, date: string) =>
    one.run({ type: 'addSlideComment', slideId: '256', text, authorName: 'Ann', date })
  add(deck, 'First', '2026-03-01T10:00:00.000Z')
  const path = 'ppt/comments/comment1.xml'
  // Keeps what stands between the time and the bias in its one group, so that the replacement can
  // put it back whatever attributes lie there.
  const time = /dt="[^"]*"(.*)timeZoneBias="[^"]*"/
  // Rewrites the comment as an author two hours ahead of UTC would have stored it: twelve o'clock
  // by his clock with a bias of minus 120 minutes, which is ten o'clock UTC. The attribute `own`
  // is one that the model has no field for.
  const away = deck.rewritten({
    [path]: (text) => text.replace(time, 'dt="2026-03-01T12:00:00.000"$1timeZoneBias="-120" own="1"'),
  })
  // One date is in March and the other in July. Where a zone has summer time they lie on different
  // sides of the change, so a fixed offset taken from the running machine would move one of them.
  add(away, 'Second', '2026-07-01T10:00:00.000Z')
  const saved = away.saved()
  // The first date comes back as ten o'clock UTC although the file says twelve. It is computed
  // from the bias in the file and not from the zone of the machine that reads it.
  expect(saved.model.slides[0]!.comments!.map(({ date }) => date)).toEqual([
    '2026-03-01T10:00:00.000Z',
    '2026-07-01T10:00:00.000Z',
  ])
  const parts = readZip(away.kernel.save())
  const textOf = (name: string) => new TextDecoder().decode(parts.get(name)!.bytes())
  // Adding a comment rewrites the list, but the entry of the first one must come through with the
  // attribute that the model doesn't know.
  expect(textOf(path)).toContain('own="1"')
  // Where other programs go on counting.
  expect(textOf('ppt/commentAuthors.xml')).toContain('lastIdx="2"')
})

test("comments of today's form keep what other programs know of them, and new ones have a place there", () => {
  const first = Deck.create()
  // A comment of the older form is made first, so that the package already has the list, the
  // authors and the relationships. The test then only has to exchange their contents.
  first.run({ type: 'addSlideComment', slideId: '256', text: 'First', authorName: 'Ann' })
  const office = 'http://schemas.microsoft.com/office'
  const names = `xmlns:p188="${office}/powerpoint/2018/8/main" xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"`
  const body = '<p188:txBody><a:bodyPr/><a:lstStyle/><a:p><a:r><a:t>First</a:t></a:r></a:p></p188:txBody>'
  const liked =
    '<p188:extLst><p:ext xmlns:p="http://schemas.openxmlformats.org/presentationml/2006/main" uri="{57CB4572-C831-44C2-8A1C-0ADB6CCE69D3}"/></p188:extLst>'
  // Gives a function that turns one older relationship type into its newer counterpart. The
  // closing quotation mark is part of what is searched for, so a type that merely begins in the
  // same way is left alone.
  const toNewer = (kind: string, now: string) => (text: string) =>
    text.replace(
      `http://schemas.openxmlformats.org/officeDocument/2006/relationships/${kind}"`,
      `${office}/2018/10/relationships/${now}"`,
    )
  // The parts keep their paths and get new contents, and the relationships get new types. The
  // comment has an element for its anchor that the model can't know and an extension at its end;
  // both are looked for again in the written file.
  const deck = first.rewritten({
    'ppt/comments/comment1.xml': () =>
      `<p188:cmLst ${names}><p188:cm id="{1}" authorId="{A}" created="2026-03-01T10:00:00"><p188:unknownAnchor/>${body}${liked}</p188:cm></p188:cmLst>`,
    'ppt/commentAuthors.xml': () =>
      `<p188:authorLst ${names}><p188:author id="{A}" name="Ann" initials="A"/></p188:authorLst>`,
    'ppt/slides/_rels/slide1.xml.rels': toNewer('comments', 'comments'),
    'ppt/_rels/presentation.xml.rels': toNewer('commentAuthors', 'authors'),
  })
  const [one, two] = deck.model.slides
  const [known] = one!.comments!
  // Three cases in one run: an old comment is moved, a new one joins it in the existing list, and
  // another goes to a slide that has no list yet. Bob isn't among the authors, so he has to be
  // added to them as well.
  deck.run(
    { type: 'updateSlideComment', slideId: one!.id, commentId: known!.id, patch: { x: 30, y: 40 } },
    { type: 'addSlideComment', slideId: one!.id, text: 'Second', authorName: 'Bob', x: 50, y: 60 },
    { type: 'addSlideComment', slideId: two!.id, text: 'Third', authorName: 'Bob', x: 70, y: 80 },
  )
  const comments = deck.saved().model.slides.map((slide) => slide.comments)
  expect(comments).toMatchObject([
    [
      { text: 'First', authorName: 'Ann', x: 30, y: 40 },
      { text: 'Second', authorName: 'Bob', x: 50, y: 60 },
    ],
    [{ text: 'Third', authorName: 'Bob', x: 70, y: 80 }],
  ])
  const parts = readZip(deck.kernel.save())
  // The entries come in the order of the package: first the list that was there, then the one made
  // for the second slide.
  const lists = [...parts].filter(([path]) => path.startsWith('ppt/comments/'))
  const [old, made] = lists.map(([, entry]) => new TextDecoder().decode(entry.bytes()))
  // Checks order as well as presence. The position goes right after the unknown anchor and before
  // the text, the extension is still behind that text, and the new comment after it begins with an
  // anchor of its own that names slide 256.
  expect(old).toMatch(/unknownAnchor\/><p188:pos .*<p188:txBody>.*57CB4572.*sldId="256"\/><\/pc:sldMkLst><p188:pos /)
  expect(made).toMatch(/<p188:cm [^>]*><pc:sldMkLst .*sldId="257"/)
  // Slides name their lists, and none that is gone.
  const namesOf = (bytes: Uint8Array) =>
    [1, 2, 3].map((number) => {
      const text = (path: string) => new TextDecoder().decode(readZip(bytes).get(path)?.bytes())
      // A slide in the newer form names its list in an extension of its markup. The id found there
      // is looked up in the relationships of the same slide.
      const [, id] = /<p188:commentRel [^>]*r:id="([^"]*)"/.exec(text(`ppt/slides/slide${number}.xml`)) ?? []
      // Gives one of three answers: true when the slide names a list and the relationship is
      // there, false when it names one that is gone, and undefined when it names none or doesn't
      // exist. For two slides with comments out of three numbers that makes true, true, undefined.
      return (
        id &&
        new RegExp(`Id="${id}"[^>]*relationships/comments"`).test(text(`ppt/slides/_rels/slide${number}.xml.rels`))
      )
    })
  const again = deck.saved()
  expect(namesOf(again.kernel.save())).toEqual([true, true, undefined])
  // There are three slides now, and the first two have the same comments under different ids.
  // Removing the comments from both empties two lists, while the one with "Third" on the last
  // slide stays.
  again.run({ type: 'duplicateSlide', slideId: again.model.slides[0]!.id })
  for (const slide of again.model.slides.slice(0, 2)) {
    for (const { id } of slide.comments!) again.run({ type: 'removeSlideComment', slideId: slide.id, commentId: id })
  }
  expect(namesOf(again.kernel.save()).filter(Boolean)).toEqual([true])
  // After the removal no slide may still point to a list that was dropped with its last comment.
  // Such a slide would have answered false.
  expect(namesOf(again.kernel.save())).not.toContain(false)
})

test('copies of slides have comments of their own, by the same people', () => {
  // Makes a conversation on the first slide: the first name opens it and the later ones answer.
  // Comments bear the name of their author as text, so that mixed-up authors can be seen at once.
  const talk = (names: readonly string[]) => {
    const deck = Deck.create()
    for (const authorName of names) {
      // Undefined in the first round, as there is no comment yet, and then the id of the one that
      // opened the talk. It is read from the model since the id was given there. Spreading an
      // undefined value adds no field.
      const parentId = deck.model.slides[0]!.comments?.[0]?.id
      deck.run({ type: 'addSlideComment', slideId: '256', text: authorName, authorName, ...(parentId && { parentId }) })
    }
    return deck
  }
  const deck = talk(['Zoe', 'Ann'])
  const [slide] = talk(['Ann', 'Bob']).model.slides
  // One copy is made within the deck and one slide comes from another deck. Ann is an author in
  // both decks but not in the same place in the list, so authors have to be matched by who they
  // are.
  deck.run({ type: 'duplicateSlide', slideId: '256' }, { type: 'pasteSlides', slides: [slide!] })
  for (const { model } of [deck, deck.saved()]) {
    const comments = model.slides.flatMap((one) => one.comments ?? [])
    expect(comments.map(({ text, authorName }) => [text, authorName])).toEqual(
      ['Zoe', 'Ann', 'Zoe', 'Ann', 'Ann', 'Bob'].map((name) => [name, name]),
    )
    // Two talks are copies of each other and the third began in a deck that counts from the start
    // as well. Six different ids show that neither kind of copy has kept ids which were already
    // taken.
    expect(new Set(comments.map(({ id }) => id)).size).toBe(6)
    // Places 0, 2 and 4 hold the comments that open a talk, and each is followed by its answer.
    // The answer in a copy must name the comment in the same copy, not the one it was copied from.
    for (const at of [0, 2, 4]) expect(comments[at + 1]!.parentId).toBe(comments[at]!.id)
  }
})

test('copies of a slide have its whole notes page, with the pictures and boxes on it', () => {
  const made = Deck.create()
  // The picture goes on the second slide just to bring an image part into the package. The notes
  // are those of the first slide, whose notes page is the one to be copied.
  made.run({ type: 'addImage', slideId: '257', src: PNG }, { type: 'updateSpeakerNotes', slideId: '256', text: 'Said' })
  const image = [...readZip(made.kernel.save()).keys()].find((name) => name.startsWith('ppt/media/'))!
  const box =
    '<p:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="9525" cy="9525"/></a:xfrm><a:prstGeom prst="rect"/></p:spPr>'
  const named = (name: string) => `<p:cNvPr id="9" name="${name}"/>`
  // A picture that needs a relationship and a box that needs none. The box has no text body
  // either, so it isn't mistaken for the notes themselves.
  const others =
    `<p:pic><p:nvPicPr>${named('Photo')}<p:cNvPicPr/><p:nvPr/></p:nvPicPr><p:blipFill><a:blip r:embed="rId77"/></p:blipFill>${box}</p:pic>` +
    `<p:sp><p:nvSpPr>${named('Box')}<p:cNvSpPr/><p:nvPr/></p:nvSpPr>${box}</p:sp>`
  const link = `<Relationship Id="rId77" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/image" Target="/${image}"/>`
  // The picture and its relationship must be added together, as the id in the markup is looked up
  // in the part beside it. The target begins with a slash and so is taken from the root of the
  // package.
  const deck = made.rewritten({
    'ppt/notesSlides/notesSlide1.xml': (text) => text.replace('</p:spTree>', `${others}</p:spTree>`),
    'ppt/notesSlides/_rels/notesSlide1.xml.rels': (text) => text.replace('</Relationships>', `${link}</Relationships>`),
  })
  // Describes each slide by its spoken words and by the name and picture path of whatever is on
  // its notes page. Things that can't have a picture show false there. Without an argument the
  // deck is saved and opened first.
  const pages = (one = deck.saved()) =>
    one.model.slides.map(({ notes, notesSlide }) => [
      notes?.[0]?.runs[0]?.text,
      ...(notesSlide?.elements ?? []).map((each) => [each.name, 'mediaPath' in each && each.mediaPath]),
    ])
  const [page, none] = pages()
  // The page has two elements that were there from the start, followed by the two that were added.
  // Their order counts, as it is also the order in which they are painted.
  expect(page).toEqual(['Said', expect.anything(), expect.anything(), ['Photo', image], ['Box', false]])
  const slideId = deck.model.slides[0]!.id
  // The copies are a copy, a copy of that copy, and a pasted slide. After the first run the second
  // place is held by slide 300, so what is pasted is a copy as well. The order becomes original,
  // 300, 301, the slide without notes, and the pasted one.
  deck.run({ type: 'duplicateSlide', slideId, id: '300' })
  deck.run({ type: 'duplicateSlide', slideId: '300', id: '301' })
  deck.run({ type: 'pasteSlides', slides: [deck.model.slides[1]!], fromThisDeck: true })
  expect(pages()).toEqual([page, page, page, none, page])
  // In another presentation, too; pictures come along with their bytes.
  const [{ notesSlide, ...slide }] = deck.model.slides as [PptxSlide]
  // A picture path means something just in its own package. For another deck the pictures of the
  // notes page are therefore given with their contents.
  const elements = notesSlide!.elements.map((one) => (one.type === 'image' ? { ...one, src: PNG } : one))
  // Once into a deck that was made in memory and once into one that was read, since the notes
  // master may have to be made in the one and found in the other. The copy made after the paste
  // shows that what came from abroad can be copied on.
  for (const other of [Deck.create(), Deck.create().saved()]) {
    other.run({ type: 'pasteSlides', slides: [{ ...slide, notesSlide: { ...notesSlide, elements } }], index: 0 })
    other.run({ type: 'duplicateSlide', slideId: other.model.slides[0]!.id })
    expect(pages(other.saved()).slice(0, 3)).toEqual([page, page, none])
  }
  // Each page leads back to its own slide.
  const parts = readZip(deck.kernel.save())
  // Takes from the relationships of each notes page the slide that it names. Other relationship
  // parts give an empty list and vanish in flatMap.
  const slides = [...parts].flatMap(([path, entry]) =>
    /notesSlides\/_rels/.test(path) ? /slides\/slide\d+/.exec(new TextDecoder().decode(entry.bytes())) : [],
  )
  // Four slides have notes at this point: the first, its two copies and the pasted one. A copied
  // page that still named its old slide would make the set smaller.
  expect(new Set(slides).size).toBe(4)
  // Without a word on it, too, and when the first one is gone.
  deck.run({ type: 'updateSpeakerNotes', slideId: '301', text: '' })
  // Copies the page whose words were just taken away and deletes the slide that all the pages came
  // from. The pictures and boxes must neither hang on the words nor on the first slide.
  deck.run({ type: 'duplicateSlide', slideId: '301' }, { type: 'deleteSlide', slideId })
  const silent = [undefined, ...page!.slice(1)]
  expect(pages()).toEqual([page, silent, silent, none, page])
  // A run is one step however many actions it has. The four steps back take away the last run with
  // its copy and deletion, the emptied notes, the pasted slide and slide 301, which leaves the
  // first slide, slide 300 and the one without notes.
  deck.undo()
  deck.undo()
  deck.undo()
  deck.undo()
  expect(pages()).toEqual([page, page, none])
})

test('an answer belongs to its comment after saving, whatever numbers they were given', () => {
  const deck = Deck.create()
  const add = { type: 'addSlideComment', slideId: '256', authorId: '7', authorName: 'Ann' } as const
  // Ids and author are given from outside, with numbers far above those that counting from one
  // would reach. The answer refers to its comment by such an id, so the id has to come back from
  // the file or be translated in both places.
  deck.run({ ...add, id: '7:5000', text: 'When?' }, { ...add, id: '7:5001', text: 'Now', parentId: '7:5000' })
  expect(deck.saved().model.slides[0]!.comments).toMatchObject([{ id: '7:5000' }, { parentId: '7:5000' }])
})

test('a slide of half the size has texts of half the size, half the room between them, and comments in their places', () => {
  const { deck, slideId, element } = deckWith(box)
  const spaceBefore = { unit: 'pt', value: 12 } as const
  // Measures that have to shrink along with the letters are set before the slide changes: the room
  // above the paragraph in points and its left margin.
  deck.run({ type: 'updateParagraphStyle', slideId, elementIds: [element.id], spaceBefore, marginLeft: 20 })
  const { width, height } = deck.model.slideSize
  deck.run({ type: 'addSlideComment', slideId, text: 'Here', authorName: 'Ann', x: 600, y: 400 })
  deck.run({ type: 'updateSlideSize', width: width / 2, height: height / 2 })
  const saved = deck.saved()
  const [paragraph] = saved.element('text', 1).paragraphs
  // The file keeps places of comments in units of its own, so they are rounded before they are
  // compared: 600 and 400 become 300 and 200.
  expect(saved.model.slides[1]!.comments?.map(({ x, y }) => [x, y].map(Math.round))).toEqual([[300, 200]])
  // All lengths are halved: 12 points of room become 6, a margin of 20 becomes 10, and letters end
  // at 9. A length that was missed would keep its old value here.
  expect(paragraph).toMatchObject({ spaceBefore: { value: 6 }, marginLeft: 10, runs: [{ fontSize: 9 }] })
})

test('a master without boxes keeps for new slides the sizes of texts that it got with another slide size', () => {
  // Removes all shapes from the master, so that no title or body box is left there to be scaled.
  // Its text styles stand outside the shapes and remain.
  const withoutBoxes = (markup: string) => markup.replaceAll(/<p:sp>.*?<\/p:sp>/gs, '')
  const deck = Deck.create().rewritten({ 'ppt/slideMasters/slideMaster1.xml': withoutBoxes })
  // The size that new titles inherit, taken from the first level of the title style of the master
  // and not from a text on a slide.
  const sizeOf = ({ model }: Deck) => model.masters![0]!.textStyles!.title[0]!.run.fontSize
  const [{ width, height }, before] = [deck.model.slideSize, sizeOf(deck)!]
  deck.run({ type: 'updateSlideSize', width: width / 2, height: height / 2 })
  // The sizes in the master must be scaled for their own sake and written. A slide added later
  // would otherwise get letters twice as large as those that were already there.
  expect(sizeOf(deck.saved())).toBeCloseTo(before / 2)
})

test('a film that was muted in its file is heard again, as loud as before', () => {
  const film = { type: 'addMedia', slideId: '', kind: 'video', src: 'data:video/mp4;base64,AAAAGGZ0eXBpc29t' } as const
  // The variable is reassigned in the loop below, where each change starts from what the file made
  // of the one before.
  let { deck } = deckWith({ ...film, width: 100, height: 60 })
  const played = () => deck.element('media', 1)
  const target = { slideId: deck.model.slides[1]!.id, elementIds: [played().id] }
  // A link is put on the film and taken off again. Its click action gives way to the link and has
  // to be set anew afterwards.
  deck.run(
    { type: 'updateElementHyperlink', ...target, hyperlink: 'https://example.org/' },
    { type: 'updateElementHyperlink', ...target, hyperlink: null },
  )
  // Without its link, it plays when it is clicked.
  expect(played().hyperlinkAction).toBe('ppaction://media')
  // First quiet and muted, then heard again without a word on the volume, then silent by its
  // volume. In the second round the volume must still be 0.3, so muting may not be stored as a
  // volume of nothing.
  for (const change of [{ volume: 0.3, muted: true }, { muted: false }, { volume: 0 }]) {
    const before = played()
    deck.run({ type: 'updateMediaPlayback', slideId: deck.model.slides[1]!.id, elementId: before.id, ...change })
    deck = deck.saved()
    // The expected state is the earlier one with the change laid over it. For the three rounds
    // that gives 0.3 and muted, 0.3 and heard, 0 and heard; the last shows that a volume of zero
    // isn't read as muted.
    const { volume, muted = false } = { ...before, ...change }
    expect([played().volume, played().muted ?? false]).toEqual([volume, muted])
  }
})

test('a title with a place of its own stays on the band of the picture behind it when the slide gets another form', () => {
  const deck = Deck.create()
  const paragraphs = [{ runs: [{ text: 'Harbour' }] }]
  // The title names its kind of placeholder but has coordinates of its own, unlike one that
  // follows its layout. The new slide is narrower in proportion, so what follows the layout may
  // move.
  const title = {
    id: 't',
    type: 'text',
    placeholder: { type: 'title' },
    x: 90,
    y: 20,
    width: 300,
    height: 40,
    paragraphs,
  }
  deck.run(
    { type: 'pasteElements', slideId: '256', elements: [title as PptxElement], fromThisDeck: true },
    { type: 'updateSlideBackgroundFill', slideId: '256', fill: { type: 'image', image: { src: PNG } } },
    { type: 'updateSlideSize', width: 720, height: 540 },
  )
  // The picture goes behind the title before the size changes. The title is then held to the
  // picture and must come out at the height at which it was pasted.
  expect(deck.model.slides[0]!.elements.at(-1)!.y).toBeCloseTo(20)
})

test('a slide number without the number of its place goes with the layout when the slide gets another form', () => {
  const deck = Deck.create().saved()
  const { id: slideId, layoutId } = deck.model.slides[0]!
  const { elements } = deck.model.layouts!.find(({ id }) => id === layoutId)!
  const place = elements.find(({ placeholder }) => placeholder?.type === 'sldNum')!
  // Without `sourceTransform` the element doesn't say which place it took its box from, and its
  // idx is not the one of the layout. The kind of placeholder is all that is left to find the
  // place by.
  const { sourceTransform: _, ...number } = { ...place, id: 'n', placeholder: { type: 'sldNum', idx: 4294967295 } }
  deck.run(
    { type: 'pasteElements', slideId, elements: [number as PptxElement], fromThisDeck: true },
    { type: 'updateSlideSize', width: 720, height: 540 },
  )
  // The layout is looked up again, as its places have moved with the new slide size too. The
  // number has to stand where its place is now, not where it was.
  const now = deck.model.layouts!.find(({ id }) => id === layoutId)!.elements.find(({ id }) => id === place.id)!
  expect(deck.model.slides[0]!.elements.at(-1)!.y).toBeCloseTo(now.y)
})

test.each(['Pier', ''])('the words of a shape, "%s" or later ones, are seen without its fill, too', (text) => {
  const deck = Deck.create()
  const [slideId, id] = ['256', 'pier']
  deck.run({ type: 'addShape', slideId, id, shapeType: 'rect', text, x: 20, y: 20, width: 200, height: 100 })
  // Sets or removes the fill first and types afterwards, so the colour must be kept for words that
  // come later. With an empty shape there are no letters to recolour at the time of the change,
  // just the look of the empty paragraph.
  const letters = (fill: string | null, words: string) => {
    deck.run(
      { type: 'updateElementStyle', slideId, elementIds: [id], fill, keepLegible: true },
      { type: 'rewriteSlideText', slideId, elementId: id, text: words },
    )
    const shape = deck.model.slides[0]!.elements.at(-1)!
    // A shape that can hold words is a text in the model. Anything else gives false, which no
    // expected colour equals.
    return shape.type === 'text' && shape.paragraphs[0]!.runs[0]!.color
  }
  // Without its fill the shape shows the light slide, so white letters would be lost and black
  // ones take their place. With the accent behind them again they turn white.
  expect(letters(null, 'Quay')).toBe('#000000')
  expect(letters('theme:accent1', 'Dock')).toBe('#FFFFFF')
})

test('the words of a cell are seen without its fill, too, and on another', () => {
  const deck = Deck.create()
  const [slideId, elementId] = ['256', 'fares']
  deck.run({ type: 'addTable', slideId, id: elementId, values: [['Pier'], ['Quay']], x: 20, y: 20 })
  // Changes the ground of the upper cell alone and gives the letter colours of both rows. The
  // lower cell serves as a witness that a change to one cell doesn't recolour its neighbour.
  const letters = (fill: string | null) => {
    const range = { startRow: 0, endRow: 0, startColumn: 0, endColumn: 0 }
    deck.run({ type: 'updateTableCellStyle', slideId, elementId, range, fill, keepLegible: true })
    const table = deck.model.slides[0]!.elements.at(-1)!
    return table.type === 'table' && table.rows.map(({ cells }) => cells[0]!.text[0]!.runs[0]!.color)
  }
  // The first call is made for the colour of the lower cell, which depends on the style of the
  // table and so isn't written into the test. The upper colour is checked by the same call in the
  // next line.
  const [, other] = letters('theme:accent1') as string[]
  expect(letters('theme:accent1')).toEqual(['#FFFFFF', other])
  // Removing the fill and setting a dark one are two ways to another ground. Black is expected on
  // the first and white on the second, so the colour is chosen anew each time.
  expect(letters(null)).toEqual(['#000000', other])
  expect(letters('#102030')).toEqual(['#FFFFFF', other])
})

test('a theme colour with changes that change nothing is still one', () => {
  const { deck } = deckWith({ ...shape, fill: 'theme:accent4+alpha50' })
  // Offsets of zero leave a colour as it is, but they are changes in the markup. They are put
  // before the end of the element, behind the alpha that really does something.
  const changes = '<a:hueOff val="0"/><a:alphaOff val="0"/></a:schemeClr>'
  const opened = deck.rewritten({
    'ppt/slides/slide2.xml': (text) => text.replace('</a:schemeClr>', changes),
  })
  // The reference is read without the two idle changes. With them it would name a colour that the
  // editor has no such name for, and the fill would be taken for a fixed one.
  expect(opened.element('text', 1).themeRefs).toMatchObject({ fill: 'theme:accent4+alpha50' })
})

test('connectors follow what they are glued to', () => {
  const { deck, slideId, element } = deckWith(shape)
  const startAnchor = { elementId: element.id, side: 'right' as const }
  // The ends given here are rough. The start is glued to the right side of the shape, and that
  // decides where it lies.
  deck.run({ type: 'addLine', slideId, x1: 0, y1: 0, x2: 500, y2: 300, startAnchor })
  deck.run({ type: 'nudgeSelection', slideId, elementIds: [element.id], dx: 50, dy: 7 })
  // The shape begins at 10 and 20 and is moved by 50 and 7. With a width of 192 its right edge is
  // at 10 + 192 + 50 = 252, and with a height of 128 the middle of that edge is at 20 + 64 + 7 =
  // 91.
  expect(deck.saved().element('shape', 1).connector?.start).toMatchObject({ elementId: element.id, x: 252, y: 91 })
  // They hold on when they are made larger or turned together with it.
  const both = { slideId, elementIds: [element.id, deck.element('shape', 1).id] }
  // Stretching and turning act on the shape and its connector together. The connector may take
  // part in the change, but it must not be torn from its anchor by its own part of it.
  deck.run(
    { type: 'transformSelection', ...both, scaleX: 1, scaleY: 2 },
    { type: 'rotateSelection', ...both, delta: 90 },
  )
  expect(deck.saved().element('shape', 1).connector?.start).toMatchObject({ elementId: element.id, side: 'right' })
})

test('shapes are spaced evenly among themselves, with the connectors between them', () => {
  const { deck, slideId, element } = deckWith(shape)
  const added = (action: EditorAction) => {
    deck.run(action)
    return deck.model.slides[1]!.elements.at(-1)!.id
  }
  // Three shapes of the same size begin 0, 250 and 600 away from the first one.
  const ids = [element.id, ...[250, 600].map((x) => added({ ...shape, slideId, x: element.x + x }))]
  const [startAnchor, endAnchor] = ids.map((elementId) => ({ elementId }))
  // The connector is glued to the first two shapes and is selected with them below. Counted as a
  // fourth thing to be spaced, it would take room for itself and spoil the distances.
  const line = added({ type: 'addLine', slideId, x1: 0, y1: 0, x2: 9, y2: 9, startAnchor, endAnchor })
  deck.run({ type: 'alignElements', slideId, elementIds: [...ids, line], mode: 'distributeHorizontal' })
  const { elements } = deck.model.slides[1]!
  // The outer shapes stay and the middle one goes from 250 to 300, halfway between 0 and 600.
  // Equal widths make equal gaps and equal steps the same thing.
  expect(ids.map((id) => elements.find((one) => one.id === id)!.x - element.x)).toEqual([0, 300, 600])
})

test.each([
  [{ type: 'stackElements', direction: 'vertical' }, [0, 0, 0], [0, 116, 232]],
  [{ type: 'distributeInGrid', columns: 2 }, [0, 350, 0], [0, 0, 108]],
] as const)('shapes in a row get room below one another by %j', (action, across, down) => {
  const { deck, slideId, element } = deckWith({ ...shape, width: 200, height: 100 })
  for (const x of [250, 500]) deck.run({ ...shape, slideId, x: element.x + x, width: 200, height: 100 })
  // Looks the three shapes up anew at each call, as their coordinates change. They are the last
  // three on the slide, in the order in which they were made.
  const own = () => deck.model.slides[1]!.elements.slice(-3)
  deck.run({ ...action, slideId, elementIds: own().map(({ id }) => id) })
  // Distances are measured from where the first shape is after the change. The arrangement may
  // move the whole set, and the expectation says nothing about that.
  const [first] = own()
  expect(own().map(({ x }) => Math.round(x - first!.x))).toEqual(across)
  expect(own().map(({ y }) => Math.round(y - first!.y))).toEqual(down)
})

// Two shapes of width 50 stand side by side and form a group 100 wide. Enlarged, the group begins
// at 48 and gives each member 432, so the second begins at 480. Moved only, the members keep their
// 50 and begin at 48 and 98.
test.each([
  ['grow into the area as they stand', 'fitElementToArea', [48, 480], 432],
  ['come within the margins as they stand', 'applySlideMargins', [48, 98], 50],
] as const)('shapes of a group %s', (_, type, across, width) => {
  const { deck, slideId, element } = deckWith({ ...shape, x: 0, y: 200, width: 50, height: 20 })
  deck.run({ ...shape, slideId, x: 50, y: 200, width: 50, height: 20 })
  const own = () => deck.model.slides[1]!.elements.slice(-2)
  const elementIds = own().map(({ id }) => id)
  expect(elementIds).toContain(element.id)
  // The action for margins works on the whole slide and takes no list of elements, whereas the
  // other one needs the members named.
  const action = type === 'applySlideMargins' ? { type, slideId } : { type, slideId, elementIds }
  deck.run({ type: 'groupElements', slideId, elementIds }, action)
  expect(own().map(({ x }) => Math.round(x))).toEqual(across)
  expect(own().map((one) => Math.round(one.width))).toEqual([width, width])
})

// The first shape is 60 by 100 and the locked one is 40 by 20, twice as wide as high. A height of
// 100 makes it 200 wide and a width of 60 makes it 30 high. With both wanted it takes the largest
// size that fits into 60 by 100, which is again 60 by 30.
test.each([
  ['height', '200x100'],
  ['width', '60x30'],
  ['both', '60x30'],
] as const)('what keeps its proportions does so when it gets the %s of another', (mode, expected) => {
  const { deck, slideId, element } = deckWith({ ...shape, width: 60, height: 100 })
  deck.run({ type: 'addShape', slideId, shapeType: 'rect', width: 40, height: 20 })
  const { id } = deck.model.slides[1]!.elements.at(-1)!
  // The lock has to be set before the sizes are matched. The first element in the list is the one
  // whose measures the other takes over.
  deck.run(
    { type: 'updateElementLocks', slideId, elementIds: [id], locks: { noChangeAspect: true } },
    { type: 'matchElementSize', slideId, elementIds: [element.id, id], mode },
  )
  const { width, height } = deck.saved().model.slides[1]!.elements.at(-1)!
  expect(`${Math.round(width)}x${Math.round(height)}`).toBe(expected)
})

test('a connector whose shapes change places runs outside of both', () => {
  const { deck, slideId, element } = deckWith(shape)
  // The second shape lies 200 below the first one. From the bottom of the upper to the top of the
  // lower shape the way is free, so no special path is needed.
  deck.run({ type: 'addShape', slideId, shapeType: 'rect', x: element.x, y: element.y + 200 })
  const [startAnchor, endAnchor] = [
    { elementId: element.id, side: 'bottom' as const },
    { elementId: deck.element('text', 1).id, side: 'top' as const },
  ]
  deck.run({ type: 'addLine', slideId, x1: 0, y1: 0, x2: 0, y2: 9, connectorType: 'elbow', startAnchor, endAnchor })
  // In this position the connector has its ordinary form and names no preset.
  expect(deck.element('shape', 1).connector?.preset).toBeUndefined()
  // Moves the first shape down by 400, which is 200 below the other. Its bottom now looks away
  // from the other's top, and a plain elbow would run through both.
  deck.run({ type: 'nudgeSelection', slideId, elementIds: [element.id], dx: 0, dy: 400 })
  const { connector, shapeAdjustments } = deck.saved().element('shape', 1)
  expect(connector).toMatchObject({ preset: 'bentConnector5', start: startAnchor, end: endAnchor })
  // The path with five parts has three adjustable values, which say where its inner parts run. All
  // three must be in the file for the line to go round the shapes.
  expect(shapeAdjustments).toHaveLength(3)
})

// The sign says on which side the line has to pass: a positive distance is away from the bottom
// sides, a negative one away from the top sides.
test.each([
  ['bottom', 1],
  ['top', -1],
] as const)('a line between the %s sides of two shapes side by side keeps away from both', (side, direction) => {
  const { deck, slideId, element } = deckWith(shape)
  deck.run({ type: 'addShape', slideId, shapeType: 'rect', x: element.x + 300, y: element.y })
  const [startAnchor, endAnchor] = [element.id, deck.element('text', 1).id].map((elementId) => ({ elementId, side }))
  deck.run({ type: 'addLine', slideId, x1: 0, y1: 0, x2: 9, y2: 0, connectorType: 'elbow', startAnchor, endAnchor })
  const { width, shapeAdjustments } = deck.saved().element('shape', 1)
  // An adjustment is a share of the width in units of a hundred thousandth. A width of 200 with a
  // value of 15000 would put the bend 30 away. Times the direction, more than 20 is asked for, so
  // that the line doesn't cling to the edges.
  expect((direction * width * shapeAdjustments![0]!.value) / 100_000).toBeGreaterThan(20)
})

test('groups keep their members where they are, and go with the last but one', () => {
  const { deck, slideId, element } = deckWith(shape)
  deck.run({ type: 'addShape', slideId, shapeType: 'rect', x: 300, y: 100 })
  const other = deck.element('text', 1).id
  const elementIds = [element.id, other]
  // The two are grouped first and then moved as members of their group. Coordinates in a file are
  // relative to the group, so the test shows that they are turned back into those of the slide.
  deck.run(
    { type: 'groupElements', slideId, elementIds },
    { type: 'nudgeSelection', slideId, elementIds, dx: 5, dy: 5 },
  )
  const saved = deck.saved()
  // Both have moved by 5, from 10 to 15 and from 300 to 305, and each lies in exactly one group.
  expect(saved.model.slides[1]!.elements.map(({ x, groupPath }) => [x, groupPath?.length])).toEqual([
    [15, 1],
    [305, 1],
  ])
  // With one member left the group has no use and is dissolved. The remaining shape must keep its
  // place at 15, although its coordinates no longer pass through a group.
  saved.run({ type: 'deleteSelection', slideId, elementIds: [other] })
  expect(saved.saved().model.slides[1]!.elements).toMatchObject([{ x: 15 }])
  expect(saved.element('text', 1).groupPath).toBeUndefined()
})

test.each<[action: object, message: string]>([
  [
    { type: 'updateSlideTransition', slideId: '256', transition: { type: 'banana' } },
    'transition.type must be one of "blinds", "checker"',
  ],
  [
    { type: 'updateSlideTransition', slideId: '256', transition: { effect: 'push' } },
    'transition.effect is not a known field. Allowed: advanceAfterMs',
  ],
  [
    { type: 'updateSlideShow', settings: { mode: 'banana' } },
    'settings.mode must be one of "present", "browse", "kiosk"',
  ],
  [
    { type: 'updateElementLine', slideId: '256', elementIds: ['a'], line: { dash: 'banana' } },
    'line.dash must be one of "solid"',
  ],
  [{ type: 'restyleDeck', color: 'BANANAS' }, 'color must be a colour such as'],
  [{ type: 'restyleDeck', theme: { colors: { accent1: 'BANANAS' } } }, 'theme.colors.accent1 must match'],
  [{ type: 'updateSlideSize', width: 99_999, height: 500 }, 'width must be at most 5376'],
  [
    { type: 'updateSmartArt', slideId: '256', elementId: 'a', operation: { type: 'node.text', nodeId: 'b' } },
    'operation.type must be one of "node.update"',
  ],
  [
    { type: 'updateChartFormat', slideId: '256', elementId: 'a', dataLabels: { shown: true } },
    'dataLabels.shown is not a known field',
  ],
  [
    { type: 'pasteElements', slideId: '256', elements: [{ type: 'shape', id: 'a', x: 0, y: 0, width: 9 }] },
    'elements[0].height is required',
  ],
  [{ type: 'pasteSlides', slides: [{ id: '1', elements: [], look: 1 }] }, 'slides[0].look is not a known field'],
])('%j is refused with what is allowed', (action, message) => {
  // The deck is fresh, so most ids in these actions belong to nothing. The complaint is about the
  // form all the same, which shows that fields are checked before elements are looked up.
  const deck = Deck.create()
  // An expected text may be a part of the message. The rows therefore stop after the first allowed
  // names and needn't be changed when the list behind them grows.
  expect(() => deck.plan(action as EditorAction)).toThrow(`Editor action.${message}`)
})

test('a plan fails whole, and names the action', () => {
  const deck = Deck.create()
  const before = deck.model
  // The first action is a good one and the second names a slide that doesn't exist. Its index, 1,
  // has to be in the error so that the sender can tell which of his actions failed.
  const plan = () => deck.plan({ type: 'createSlide' }, { type: 'deleteSlide', slideId: 'nowhere' })
  expect(plan).toThrow(expect.objectContaining({ code: 'NotFound', details: { actionIndex: 1 } }))
  // The slide that the good action would have made isn't there either. Nothing of a plan is
  // carried out unless all of it can be.
  expect(deck.model).toEqual(before)
})

test('a presentation says what it is about, and forgets what is taken back', () => {
  const deck = Deck.create().saved()
  // The title has characters that must be escaped in markup. A null takes a property away, while
  // one that is left out is not touched.
  deck.run({ type: 'updateDocumentProperties', title: 'Plans & <goals>', keywords: 'a, b', creator: null })
  const saved = deck.saved()
  expect(saved.model.properties?.core).toMatchObject({ title: 'Plans & <goals>', keywords: 'a, b' })
  expect(saved.model.properties?.core).not.toHaveProperty('creator')
  // Changes the title alone in a deck that was read. The keywords are in the same part and must be
  // written back with it.
  saved.run({ type: 'updateDocumentProperties', title: 'Plans' })
  expect(saved.saved().model.properties?.core).toMatchObject({ title: 'Plans', keywords: 'a, b' })
})

test('a shared state is put over the package that everybody began with', () => {
  const { deck, slideId } = deckWith(box)
  // The common starting point, kept before the edit. Both sides have to begin from these same
  // bytes, since the state is laid over them.
  const root = deck.kernel.save()
  deck.run({ type: 'addTextBox', slideId, text: 'Mine' })
  // The request changes what the next save gives: the state for others and not a file. That is why
  // the save follows at once.
  deck.kernel.request({ op: 'exportCollaborationState', codec: 'pptx-state-1' })
  const state = deck.kernel.save()
  const other = Deck.open(root)
  // Again a request that prepares the next call. The other deck is open already with the starting
  // package, and what is opened now is put over it instead of replacing it.
  other.kernel.request({ op: 'restoreCollaborationState', codec: 'pptx-state-1', byteLength: state.length })
  other.kernel.open(state.slice())
  expect(other.model.slides).toEqual(deck.model.slides)
  // Equal models might still be written differently. Equal bytes show that the restored deck also
  // has the same parts and names.
  expect(other.kernel.save()).toEqual(deck.kernel.save())
})

test('a package loses no part that others refer to', () => {
  const bytes = deckWith({ type: 'addImage', slideId: '', src: PNG }).deck.kernel.save()
  const kernel = OfficeKernelInstance.from(createKernel)
  // The changes are announced first and carried out when the package is opened, which gives back
  // the changed bytes. Each call gets a copy of the original, so the cases don't build on one
  // another.
  const change = (...mutations: readonly object[]) => {
    kernel.request({ op: 'configurePackageWorkspace', operation: 'packageOverlay', mutations })
    return kernel.open<{ bytes: Uint8Array }>(bytes.slice()).bytes
  }
  const path = 'ppt/media/image1.png'
  // A plain deletion names no policy and is refused while a slide shows the picture. The message
  // names the part that stands in the way.
  expect(() => change({ kind: 'delete', path })).toThrow('ppt/slides/slide2.xml refers to it')
  // Without it the presentation couldn't be saved any more.
  for (const referencePolicy of ['require-unreferenced', 'orphan-cleanup'] as const) {
    // The relationships of a slide aren't referred to by any part in words, and yet the slide
    // can't be read without them. Both policies have to know that.
    const relationships = 'ppt/slides/_rels/slide2.xml.rels'
    expect(() => change({ kind: 'delete', path: relationships, referencePolicy })).toThrow('slide2.xml needs it')
  }
  const cleanup = { kind: 'delete', path, referencePolicy: 'orphan-cleanup' }
  // Cleaning up is no way round the check: a picture that is in use isn't an orphan. The main part
  // of the presentation is referred to by the package itself, so it is held as well.
  expect(() => change(cleanup)).toThrow('ppt/slides/slide2.xml refers to it')
  expect(() => change({ ...cleanup, path: 'ppt/presentation.xml' })).toThrow('the package refers to it')
  const slide = new TextDecoder().decode(readZip(bytes).get('ppt/slides/slide2.xml')!.bytes())
  // The slide without its picture, as plain numbers, which is the form in which a mutation carries
  // bytes. The relationship to the picture is still listed beside the slide.
  const empty = [...new TextEncoder().encode(slide.replace(/<p:pic>.*<\/p:pic>/s, ''))]
  // The changes are taken in their order. Once the slide no longer shows the picture, the deletion
  // that was refused above goes through.
  const cleaned = change({ kind: 'upsert', path: 'ppt/slides/slide2.xml', bytes: empty }, cleanup)
  expect(readZip(cleaned).has(path)).toBe(false)
  // The listed relationship must not outlive its target. Checking the whole package shows that the
  // cleanup left no loose end.
  assertOfficePackageIntegrity(cleaned, 'a.pptx')
  // A path that climbs out of the package is refused before anything is written to it.
  expect(() => change({ kind: 'upsert', path: '../x', bytes: [1] })).toThrow()
})

test('controls show the pictures that the file has of them, and stay in it', () => {
  const made = deckWith({ type: 'addImage', slideId: '', src: PNG }).deck
  const deck = made.rewritten({
    'ppt/slides/slide2.xml': (slide) => {
      // The picture that the slide already has is moved into the control, so its relationship can
      // be used as it is and no other part needs a change.
      const picture = /<p:pic>.*<\/p:pic>/s.exec(slide)![0]
      const control = `<p:control name="Button1" spid="1026">${picture}</p:control>`
      // The choice holds the control without a picture and the fallback holds it with one. A
      // reader that stops at the choice would find the control but nothing to show for it.
      const controls = `<p:controls><mc:AlternateContent xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006"><mc:Choice xmlns:v="urn:schemas-microsoft-com:vml" Requires="v"><p:control name="Button1" spid="1026"/></mc:Choice><mc:Fallback>${control}</mc:Fallback></mc:AlternateContent></p:controls>`
      // The picture itself is taken out of the slide. What is then shown can come from the control
      // alone. Controls stand behind the shapes, just before the end of the slide's common data.
      return slide.replace(picture, '').replace('</p:cSld>', `${controls}</p:cSld>`)
    },
  })
  expect(deck.element('control', 1)).toMatchObject({ controlName: 'Button1', iconPath: 'ppt/media/image1.png' })
  // An unrelated box forces the slide to be written anew. The control is no part of that edit and
  // must be carried over.
  deck.run({ type: 'addTextBox', slideId: deck.model.slides[1]!.id, text: 'More' })
  expect(deck.saved().element('control', 1)).toEqual(deck.element('control', 1))
})

test('shapes that another program wrote without any text can be typed into', () => {
  // Shapes without a text body, which is allowed in a file. Their measure of 952500 units is 100
  // pixels.
  const shape = (name: string, outline: string) =>
    `<p:sp><p:nvSpPr><p:cNvPr id="4" name="${name}"/><p:cNvSpPr/><p:nvPr/></p:nvSpPr><p:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="952500" cy="952500"/></a:xfrm><a:prstGeom prst="${outline}"/></p:spPr></p:sp>`
  const deck = Deck.create().rewritten({
    'ppt/slides/slide2.xml': (slide) =>
      slide.replace('</p:spTree>', `${shape('Box', 'ellipse')}${shape('Rule', 'line')}$&`),
  })
  const [slideId, bytes] = [deck.model.slides[1]!.id, deck.kernel.save()]
  // Opening and saving adds no text body by itself. The shapes change in the file when somebody
  // types into them and not before.
  expect(deck.kernel.save()).toEqual(bytes)
  // An outline that encloses an area can take words and is read as a text. A line can't, so it
  // stays a shape; the last shape of each kind tells the two apart by name.
  expect(deck.element('shape', 1).name).toBe('Rule')
  deck.run({ type: 'rewriteSlideText', slideId, elementId: deck.element('text', 1).id, text: 'Inside' })
  expect(deck.saved().element('text', 1)).toMatchObject({ name: 'Box', paragraphs: [{ runs: [{ text: 'Inside' }] }] })
  // Typing into the one must leave the other as it was, although both came from the file without
  // text and with the same number.
  expect(deck.saved().element('shape', 1).name).toBe('Rule')
})

test('pictures of a theme are tinted by the colour that the slide asks for', () => {
  const tinted =
    '<a:blipFill><a:blip r:embed="rId1"><a:duotone><a:schemeClr val="phClr"/><a:prstClr val="white"/></a:duotone></a:blip><a:stretch/></a:blipFill>'
  // The slide refers to the first background fill of its theme, index 1001, and gives a colour
  // along with it. In the theme that fill is a picture in two tones, one of them left open for
  // this colour. The namespace is declared on the theme because the picture needs a relationship
  // attribute.
  const deck = Deck.create().rewritten({
    'ppt/theme/theme1.xml': (theme) =>
      theme
        .replace('<a:theme ', '<a:theme xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships" ')
        .replace(/(<a:bgFillStyleLst>).*?(<\/a:bgFillStyleLst>)/s, `$1${tinted}$2`),
    'ppt/slides/slide2.xml': (slide) =>
      slide.replace('<p:cSld>', '<p:cSld><p:bg><p:bgRef idx="1001"><a:srgbClr val="123456"/></p:bgRef></p:bg>'),
  })
  // The open tone becomes the colour of the slide and the named one becomes white. Both are
  // resolved to plain values, in the order in which the theme has them.
  expect(deck.model.slides[1]!.backgroundFill?.image?.effects?.duotone).toEqual(['#123456', '#FFFFFF'])
})

test('animations know their paths and the parts of diagrams and charts that they move', () => {
  // Wraps a behaviour into an effect that starts on a click. The class says whether something
  // enters or moves along a path.
  const effect = (presetClass: string, behaviour: string) =>
    `<p:par><p:cTn id="5" presetID="1" presetClass="${presetClass}" nodeType="clickEffect"><p:childTnLst>${behaviour}</p:childTnLst></p:cTn></p:par>`
  // Builds one behaviour with a target inside the shape. `part` narrows the target to a piece of a
  // diagram or chart, and `more` adds attributes such as the path.
  const moved = (name: string, part: string, more = '') =>
    `<p:${name}${more}><p:cBhvr><p:cTn id="6" dur="500"/><p:tgtEl><p:spTgt spid="2">${part}</p:spTgt></p:tgtEl></p:cBhvr></p:${name}>`
  const effects = [
    effect('path', moved('animMotion', '', ' path="M 0 0 L 0.25 0 E"')),
    effect('entr', moved('set', '<p:graphicEl><a:dgm id="{A}" bldStep="sp"/></p:graphicEl>')),
    effect(
      'entr',
      moved('set', '<p:graphicEl><a:chart seriesIdx="1" categoryIdx="-4" bldStep="series"/></p:graphicEl>'),
    ),
  ]
  const deck = Deck.create().rewritten({
    'ppt/slides/slide2.xml': (slide) =>
      slide.replace(
        '</p:sld>',
        `<p:timing><p:tnLst><p:par><p:cTn id="1" nodeType="tmRoot"><p:childTnLst>${effects.join('')}</p:childTnLst></p:cTn></p:par></p:tnLst></p:timing></p:sld>`,
      ),
  })
  // One entry per effect, in their order: the path kept as text, then the shape of the diagram by
  // its id, then the series by its number. The category of minus four isn't taken for a real one.
  expect(deck.model.slides[1]!.animations).toMatchObject([
    { effect: 'M 0 0 L 0.25 0 E' },
    { targetPart: { diagramShapeId: '{A}' } },
    { targetPart: { series: 1 } },
  ])
})

test('what a click on something begins waits for that, also beside another animation and in another deck', () => {
  const { deck: made } = deckWith({ ...box, text: 'a' })
  // The condition names a shape whose click begins the sequence. Here it is the same shape that
  // fades in, so trigger and target can be compared with each other even where ids have changed.
  const click = '<p:stCondLst><p:cond evt="onClick"><p:tgtEl><p:spTgt spid="2"/></p:tgtEl></p:cond></p:stCondLst>'
  const fade =
    '<p:par><p:cTn id="4" presetID="10" presetClass="entr" nodeType="clickEffect"><p:childTnLst><p:animEffect transition="in" filter="fade"><p:cBhvr><p:cTn id="5" dur="500"/><p:tgtEl><p:spTgt spid="2"/></p:tgtEl></p:cBhvr></p:animEffect></p:childTnLst></p:cTn></p:par>'
  // Puts a sequence of its own beside the main one. Its effect would be read as an ordinary click
  // effect if the start condition of the sequence around it were ignored.
  const deck = made.rewritten({
    'ppt/slides/slide2.xml': (slide) =>
      slide.replace(
        '</p:sld>',
        `<p:timing><p:tnLst><p:par><p:cTn id="1" nodeType="tmRoot"><p:childTnLst><p:seq><p:cTn id="2" nodeType="interactiveSeq">${click}<p:childTnLst><p:par><p:cTn id="3"><p:childTnLst>${fade}</p:childTnLst></p:cTn></p:par></p:childTnLst></p:cTn></p:seq></p:childTnLst></p:cTn></p:par></p:tnLst></p:timing></p:sld>`,
      ),
  })
  const [slideId, { id }] = [deck.model.slides[1]!.id, deck.element('text', 1)]
  const waiting = { presetId: 10, triggerEvent: 'onClick', triggerTargetElementId: id }
  expect(deck.model.slides[1]!.animations).toMatchObject([waiting])
  // An ordinary animation on the same shape. It belongs to the main sequence and must not fall
  // into the one that waits for the click.
  deck.run({ type: 'addElementAnimation', slideId, elementIds: [id], preset: 'appear' })
  const animations = deck.saved().model.slides[1]!.animations!
  expect(animations.find(({ presetId }) => presetId === 10)).toMatchObject(waiting)
  expect(animations.find(({ presetId }) => presetId === 1)!.triggerTargetElementId).toBeUndefined()
  const other = Deck.create()
  other.run({ type: 'pasteSlides', slides: deck.model.slides.slice(1, 2) })
  const copy = other.saved().model.slides.find((slide) => slide.animations)!
  // In the other deck the ids are new, so it is asked whether the trigger is still the animated
  // shape. The ordinary animation comes first and has no trigger, hence false, then true.
  expect(copy.animations!.map((one) => one.triggerTargetElementId === one.targetElementId)).toEqual([false, true])
  const { elements, animations: cut = [] } = copy
  // Elements and their animations travel separately in a paste. The trigger has to be translated
  // to the new id along with the target.
  other.run({
    type: 'pasteElements',
    slideId: other.model.slides[0]!.id,
    elements,
    animations: cut,
    fromThisDeck: true,
  })
  const moved = other.saved().model.slides[0]!.animations!
  expect(moved.map((one) => one.triggerTargetElementId === one.targetElementId)).toEqual([false, true])
  const animationIds = deck.model.slides[1]!.animations!.map((one) => one.id)
  // Takes away both animations at once. With the last one the timing of the slide must go too,
  // instead of staying as an empty frame.
  deck.run({ type: 'removeElementAnimations', slideId, animationIds })
  expect(deck.saved().model.slides[1]!.animations).toBeUndefined()
  // The rewriting is used for looking only: it gets the markup of the slide, checks it and hands
  // it back unchanged.
  deck.saved().rewritten({
    'ppt/slides/slide2.xml': (slide) => {
      expect(slide).not.toContain('<p:timing')
      return slide
    },
  })
})

test('animations of paragraphs go with them, and a new line comes as the one before it', () => {
  const { deck: made } = deckWith({ ...box, text: 'a\nb\nc\nd\ne' })
  // An effect for one line, addressed by its first and last paragraph. The ids are 10 and 20 plus
  // the line, so they stay different within the slide. All effects share one group.
  const effect = (line: number) =>
    `<p:par><p:cTn id="${10 + line}" presetID="1" presetClass="entr" grpId="0" nodeType="clickEffect"><p:childTnLst><p:set><p:cBhvr><p:cTn id="${20 + line}" dur="1"/><p:tgtEl><p:spTgt spid="2"><p:txEl><p:pRg st="${line}" end="${line}"/></p:txEl></p:spTgt></p:tgtEl></p:cBhvr></p:set></p:childTnLst></p:cTn></p:par>`
  const deck = made.rewritten({
    'ppt/slides/slide2.xml': (slide) =>
      slide.replace(
        '</p:sld>',
        `<p:timing><p:tnLst><p:par><p:cTn id="1" nodeType="tmRoot"><p:childTnLst><p:seq><p:cTn id="2" nodeType="mainSeq"><p:childTnLst>${[0, 1, 2, 3, 4].map(effect).join('')}</p:childTnLst></p:cTn></p:seq></p:childTnLst></p:cTn></p:par></p:tnLst></p:timing></p:sld>`,
      ),
  })
  // Translates the animations into the words of the lines they move. If a range weren't shifted
  // together with its line, a wrong word would stand in the list.
  const shown = (one: Deck) => {
    const { paragraphs } = one.element('text', 1)
    return one.model.slides[1]!.animations!.map(
      ({ targetParagraphs: range }) => paragraphs[range!.start]!.runs[0]!.text,
    )
  }
  const target = { slideId: deck.model.slides[1]!.id, elementId: deck.element('text', 1).id }
  // A line is put in after the second one, so all ranges behind it move by one, and the new line
  // gets an effect like that of the line before it. That makes six.
  deck.run({ type: 'rewriteSlideText', ...target, text: 'a\nb\nnew\nc\nd\ne' })
  // One of the old lines is taken out again. Its effect goes with it and the later ranges move
  // back, which leaves five effects for five lines.
  deck.run({ type: 'rewriteSlideText', ...target, text: 'a\nb\nnew\nd\ne' })
  expect([shown(deck), shown(deck.saved())]).toEqual([
    [...'ab', 'new', ...'de'],
    [...'ab', 'new', ...'de'],
  ])
  // Saves the deck and looks at the markup of each effect. Effects on paragraphs of one text must
  // share a group number there; the count of five makes sure that none is missing.
  const expectGroup = () =>
    deck.saved().rewritten({
      'ppt/slides/slide2.xml': (slide) => {
        expect(slide.match(/<p:cTn [^>]*presetID[^>]*>/g)?.map((one) => one.includes('grpId="0"'))).toEqual(
          Array.from({ length: 5 }, () => true),
        )
        return slide
      },
    })
  expectGroup()
  const { slideId } = target
  const wipe = { presetId: 22, presetSubtype: 4 }
  const effects = deck.model.slides[1]!.animations!
  // Changes each effect into another one through the same action that a user would cause. The new
  // markup has to take the group over from the old.
  deck.run(
    ...effects.map(({ id }) => ({ type: 'updateSlideAnimation', slideId, animationId: id, patch: wipe }) as const),
  )
  expectGroup()
})

test('a title that is cut and pasted is one again, with its animations', () => {
  const deck = Deck.create().saved()
  const layout = deck.model.layouts!.find(({ type }) => type === 'titleOnly')!.id
  const [first, second] = deck.model.slides
  const title = first!.elements.find(({ placeholder }) => placeholder?.type === 'ctrTitle')!
  const slideId = first!.id
  // The title gets words and an animation, and the second slide a layout with a title that stays
  // empty. Both slides will then have a place that the pasted title can take.
  deck.run(
    { type: 'rewriteSlideText', slideId, elementId: title.id, text: 'Harbour' },
    { type: 'addElementAnimation', slideId, elementIds: [title.id], preset: 'fade' },
    { type: 'applySlideLayout', slideId: second!.id, layout },
  )
  // Elements and animations are read before the deletion, as the slide has neither of them
  // afterwards.
  const { elements, animations } = deck.model.slides[0]!
  const cut = elements.filter(({ id }) => id === title.id)
  deck.run({ type: 'deleteSelection', slideId, elementIds: [title.id] })
  const paste = { type: 'pasteElements', elements: cut, animations: animations!, fromThisDeck: true } as const
  // Once onto the slide that it was cut from and once onto another one. Each time the title has to
  // take the empty place and not be put beside it.
  for (const [index, { id }] of [first!, second!].entries()) {
    deck.run({ ...paste, slideId: id })
    const slide = deck.saved().model.slides[index]!
    const titles = slide.elements.filter(({ placeholder }) => /title/i.test(placeholder?.type ?? ''))
    // The subtitle fits the pattern too and is taken out. What is left must be a single title: the
    // empty one has been replaced, and the pasted one is where it was cut.
    expect(titles.filter(({ placeholder }) => placeholder?.type !== 'subTitle')).toMatchObject([
      { type: 'text', paragraphs: [{ runs: [{ text: 'Harbour' }] }], x: title.x, y: title.y },
    ])
    // The animation was fitted to the new id, or it would have been dropped for want of a target.
    expect(slide.animations).toMatchObject([{ presetId: 10 }])
  }
})

test('what fills a placeholder follows the layout, and comes back to it from one without a place', () => {
  const deck = Deck.create().saved()
  const slideId = deck.model.slides[1]!.id
  const apply = (kind: string) => {
    const layout = deck.model.layouts!.find(({ type }) => type === kind)!
    deck.run({ type: 'applySlideLayout', slideId, layout: layout.id })
    // Gives the places of the layout that are meant for content. Elements that are no placeholder
    // count as titles here and are left out, as are titles, dates, footers and numbers.
    return layout.elements.filter(({ placeholder }) => !/title|dt|ftr|sldNum/i.test(placeholder?.type ?? 'title'))
  }
  const boxOf = ({ x, y, width, height }: PptxElement) => [x, y, width, height].map(Math.round)
  // Reads the content from a saved deck each time, so that boxes which come from the layout have
  // passed through the file.
  const content = () =>
    deck.saved().model.slides[1]!.elements.filter(({ placeholder }) => placeholder?.type !== 'title')
  apply('twoObj')
  const [left, right] = deck.model.slides[1]!.elements.filter(({ placeholder }) => placeholder?.type !== 'title')
  // A chart goes into the left place and words into the right one. The two kinds follow a layout
  // by different ways and are tested together.
  deck.run(
    { ...chart, slideId, placeholderId: left!.id },
    { type: 'rewriteSlideText', slideId, elementId: right!.id, text: 'Def' },
  )
  const places = apply('twoTxTwoObj').filter(({ placeholder }) => placeholder!.type === 'obj')
  // The new layout also brings places for captions, which are empty. Charts and texts with words
  // are what was there before.
  const filled = content().filter((one) => one.type === 'chart' || (one.type === 'text' && one.paragraphs[0]!.runs[0]))
  // The order on the slide needn't be the one of the layout, so both sides are read from left to
  // right before their boxes are compared.
  expect(filled.map(boxOf).toSorted((a, b) => a[0]! - b[0]!)).toEqual(places.map(boxOf))
  // A layout with nothing but a title has no place for either of them. They stay on the slide, and
  // on the way back each must find a place again.
  apply('titleOnly')
  const [one, two] = apply('twoObj')
  expect(
    content()
      .map(boxOf)
      .toSorted((a, b) => a[0]! - b[0]!),
  ).toEqual([boxOf(one!), boxOf(two!)])
})

test('places of a new slide are filled in and read column by column', () => {
  for (const { elements } of Deck.create().saved().model.layouts!) {
    // Takes the left edges of the content places in the order of the layout. Already sorted, they
    // show that the order runs through one column before the next one.
    const left = elements.filter(({ placeholder }) => /^(?:body|obj)$/.test(placeholder?.type ?? '')).map(({ x }) => x)
    expect(left).toEqual(left.toSorted((one, other) => one - other))
  }
})

test('what is new takes the place of what was deleted, unless something lies there now', () => {
  const deck = Deck.create().saved()
  const slideId = deck.model.slides[1]!.id
  const { id: layout, elements } = deck.model.layouts!.find(({ type }) => type === 'twoObj')!
  deck.run({ type: 'applySlideLayout', slideId, layout })
  const [left, right] = deck.model.slides[1]!.elements.filter(({ placeholder }) => placeholder?.type === 'obj')
  // The place in the layout that belongs to the right element, found by its idx. The chart is told
  // this id, as the element on the slide will be gone by then.
  const place = elements.find(({ placeholder }) => placeholder?.idx === right!.placeholder!.idx)!
  const { placeholder, x, y, width } = right!
  // The left place is filled first, so that the freed one on the right is the only one that the
  // chart can take. The chart then names it by the id of the layout.
  deck.run(
    { type: 'rewriteSlideText', slideId, elementId: left!.id, text: 'Def' },
    { type: 'deleteSelection', slideId, elementIds: [right!.id] },
    { ...chart, slideId, placeholderId: place.id },
  )
  const filled = deck.element('chart', 1)
  expect(filled).toMatchObject({ placeholder, x, y, width })
  // Now the newcomer is a table without any place given. It finds the free one by itself.
  deck.run({ type: 'deleteSelection', slideId, elementIds: [filled.id] }, { ...table, slideId })
  const { id: elementId } = deck.element('table', 1)
  expect(deck.saved().element('table', 1)).toMatchObject({ placeholder, x, width })
  // A shape is laid over the freed place before the chart comes, beginning at its middle. The
  // place counts as taken then.
  deck.run(
    { type: 'deleteSelection', slideId, elementIds: [elementId] },
    { type: 'addShape', slideId, shapeType: 'rect', x: x + width / 2, y: y + 40 },
    { ...chart, slideId },
  )
  // The chart is put on the slide by itself and doesn't claim the place, since it would cover the
  // shape.
  expect(deck.element('chart', 1).placeholder).toBeUndefined()
})

test('a place for text only gives up its room for a chart, which is no text then', () => {
  const deck = Deck.create().saved()
  const slideId = deck.model.slides[1]!.id
  const { id: layout } = deck.model.layouts!.find(({ type }) => type === 'twoTxTwoObj')!
  deck.run({ type: 'applySlideLayout', slideId, layout })
  // This layout has places for captions, which take words only, beside those for any content.
  const { id, x, y, width } = deck.model.slides[1]!.elements.find(({ placeholder }) => placeholder?.type === 'body')!
  deck.run({ ...chart, slideId, placeholderId: id })
  // The chart takes the box over but not the role. Were it to keep the placeholder of a text, it
  // would follow the wrong place in a later layout.
  expect(deck.saved().element('chart', 1)).toMatchObject({ x, y, width })
  expect(deck.element('chart', 1).placeholder).toBeUndefined()
  // The empty caption itself is gone, so it doesn't lie under the chart.
  expect(deck.model.slides[1]!.elements.some((one) => one.id === id)).toBe(false)
})

test('texts of another layout come in its order, before those that the slide has', () => {
  const deck = Deck.create().saved()
  const { id: slideId } = deck.model.slides[1]!
  const layoutOf = (kind: string) => deck.model.layouts!.find(({ type }) => type === kind)!
  const { id: layout, elements: places } = layoutOf('twoTxTwoObj')
  deck.run({ type: 'applySlideLayout', slideId, layout: layoutOf('obj').id })
  // In the simpler layout the second element is the content, behind the title.
  const content = deck.model.slides[1]!.elements[1]!
  deck.run(
    { type: 'rewriteSlideText', slideId, elementId: content.id, text: 'Bees' },
    { type: 'applySlideLayout', slideId, layout },
  )
  const now = deck.saved().model.slides[1]!.elements
  // Dates, footers and numbers are left out, as layouts have them without the slide showing them.
  const isText = ({ placeholder }: PptxElement) => placeholder && !/^(?:dt|ftr|sldNum)$/.test(placeholder.type)
  // Equal lists of numbers mean that the slide has each place once and in the order of the layout.
  // That order is also the one in which the texts are read out.
  expect(now.map(({ placeholder }) => placeholder!.idx)).toEqual(
    places.filter(isText).map(({ placeholder }) => placeholder!.idx),
  )
  // The words went to the third place, the first one for general content, and not to the caption
  // that comes before it. The caption was added in front of them.
  expect(now[2]).toMatchObject({ paragraphs: [{ runs: [{ text: 'Bees' }] }] })
})

test('a list typed as a caption takes the only text of another layout, before empty places of its kind', () => {
  const deck = Deck.create().saved()
  const { id: slideId } = deck.model.slides[1]!
  const layoutOf = (kind: string) => deck.model.layouts!.find(({ type }) => type === kind)!
  deck.run({ type: 'applySlideLayout', slideId, layout: layoutOf('twoTxTwoObj').id })
  // The first caption gets the words. The other three places of this layout stay empty, two of
  // them of the kind that the next layout has.
  const caption = deck.model.slides[1]!.elements.find(({ placeholder }) => placeholder?.type === 'body')!
  deck.run(
    { type: 'rewriteSlideText', slideId, elementId: caption.id, text: 'Bees' },
    { type: 'applySlideLayout', slideId, layout: layoutOf('obj').id },
  )
  const [, content, ...others] = deck.model.slides[1]!.elements
  const { idx } = layoutOf('obj').elements[1]!.placeholder!
  // Words come first: the filled caption takes the content place although its kind differs, and
  // the empty places that would fit by kind get nothing.
  expect(content).toMatchObject({ placeholder: { idx }, paragraphs: [{ runs: [{ text: 'Bees' }] }] })
  // Nothing else is left on the slide. Empty places without a counterpart in the new layout are
  // dropped.
  expect(others).toEqual([])
})

test('a chart isn’t pressed into the subtitle of another layout, and is back in its place afterwards', () => {
  const deck = Deck.create().saved()
  const { id: slideId } = deck.model.slides[1]!
  const layoutOf = (kind: string) => deck.model.layouts!.find(({ type }) => type === kind)!.id
  deck.run({ type: 'applySlideLayout', slideId, layout: layoutOf('obj') })
  const placeholderId = deck.model.slides[1]!.elements[1]!.id
  deck.run({ ...chart, slideId, placeholderId })
  // Height and kind are enough to tell whether the chart was pressed into the low place of a
  // subtitle, or lost its role.
  const box = () => {
    const { height, placeholder } = deck.model.slides[1]!.elements.find(({ type }) => type === 'chart')!
    return [height, placeholder!.type]
  }
  const before = box()
  deck.run({ type: 'applySlideLayout', slideId, layout: layoutOf('title') })
  expect(box()).toEqual(before)
  deck.run({ type: 'applySlideLayout', slideId, layout: layoutOf('obj') })
  // Two elements at the end: the title and the chart. The empty subtitle that came with the layout
  // in between has gone again, and no empty content place was added beside the chart.
  expect([...box(), deck.model.slides[1]!.elements.length]).toEqual([...before, 2])
})

test('an empty text of another layout keeps its letters over what happens to lie there', () => {
  const deck = Deck.create().saved()
  const { id: slideId } = deck.model.slides[1]!
  const { id: layout } = deck.model.layouts!.find(({ type }) => type === 'twoObj')!
  const elementIds = ['257.90']
  // The dark shape covers the right place while the layout is applied, and is deleted in the same
  // run. A colour chosen for it would be left behind on the empty text.
  deck.run(
    { type: 'addShape', slideId, id: elementIds[0], shapeType: 'rect', x: 600, y: 100, width: 680, height: 600 },
    { type: 'updateElementStyle', slideId, elementIds, fill: '#10283C' },
    { type: 'applySlideLayout', slideId, layout },
    { type: 'deleteSelection', slideId, elementIds },
  )
  const { id: elementId } = deck.model.slides[1]!.elements.at(-1)!
  deck.run({ type: 'rewriteSlideText', slideId, elementId, text: 'Bees' })
  // What was typed later is black and stands on the light slide. The empty text didn't take white
  // letters from the shape that happened to lie beneath it.
  expect(deck.model.slides[1]!.elements.at(-1)).toMatchObject({
    paragraphs: [{ runs: [{ text: 'Bees', color: '#000000' }] }],
  })
})

test('the columns and rows of a table fill its place in another layout', () => {
  const deck = Deck.create().saved()
  const slideId = deck.model.slides[1]!.id
  const layoutOf = (kind: string) => deck.model.layouts!.find(({ type }) => type === kind)!.id
  deck.run({ type: 'applySlideLayout', slideId, layout: layoutOf('twoObj') })
  const place = deck.model.slides[1]!.elements.find(({ placeholder }) => placeholder?.type !== 'title')!
  // The table is put into one of two places side by side, so it is about half as wide as the slide
  // allows.
  deck.run({ ...table, slideId, placeholderId: place.id })
  const before = deck.element('table', 1).width
  deck.run({ type: 'applyDeckLayout', slideId, layoutId: layoutOf('obj'), reconcile: true })
  const { width, colWidths } = deck.element('table', 1)
  // The single place of the new layout is much wider. A factor of one and a half is asked for, as
  // the exact widths are those of the layouts.
  expect(width).toBeGreaterThan(before * 1.5)
  // The frame alone could grow while the columns stay. Their sum must be the new width, or the
  // table would be shown narrower than its frame.
  expect(colWidths[0]! + colWidths[1]!).toBeCloseTo(width)
})

test('a new row is as high as the one before it, or as the lowest where the slide has no room for that', () => {
  const { deck, slideId, element } = deckWith(table)
  const target = { slideId, elementId: element.id }
  const heights = () => deck.element('table', 1).rows.map(({ height }) => Math.round(height))
  // Heights are 30, 40 and 120 to begin with, all different, so each new row shows where it took
  // its height from.
  deck.run({ type: 'updateTableLayout', ...target, rowHeights: [30, 40, 120] })
  // The first new row stands behind the one of 40 and takes that. The second stands at the end,
  // where another 120 would run off the slide, and takes the lowest height of the table, 30.
  deck.run({ type: 'insertTableRows', ...target, index: 2 }, { type: 'insertTableRows', ...target, index: 4 })
  expect(heights()).toEqual([30, 40, 40, 120, 30])
})

test('a new row has the merged cells of the one beside it where the other one has them within a wider one', () => {
  const values = Array.from({ length: 3 }, () => ['Post', '', 'Name'])
  const { deck, slideId, element } = deckWith({ type: 'addTable', slideId: '', values })
  const target = { slideId, elementId: element.id }
  // Merges cells within one row, from the first column up to the given one.
  const merge = (row: number, endColumn: number) =>
    deck.run({ type: 'mergeTableCells', ...target, range: { startRow: row, startColumn: 0, endRow: row, endColumn } })
  // The middle row has two cells joined and the last one three. The new row between them can take
  // over the narrower merge, as the wider one encloses it.
  merge(1, 1)
  merge(2, 2)
  deck.run({ type: 'insertTableRows', ...target, index: 2 })
  const spans = deck
    .saved()
    .element('table', 1)
    .rows.map(({ cells }) => cells.map(({ colSpan = 1 }) => colSpan)[0])
  // The first row has no merge, the new third one spans two like the row above it, and the last
  // still spans three.
  expect(spans).toEqual([1, 2, 2, 3])
})

test('cells pasted into merged ones get a place each', () => {
  const { deck, slideId, element } = deckWith(table)
  const target = { slideId, elementId: element.id }
  const range = { startRow: 0, startColumn: 0, endRow: 2, endColumn: 0 }
  const values = [
    ['tea', '1'],
    ['rice', '2'],
  ]
  // The whole first column becomes one cell. The pasted values have two rows, so they reach into a
  // part of it only.
  deck.run({ type: 'mergeTableCells', ...target, range })
  deck.run({ type: 'pasteTableCells', ...target, rowIndex: 0, columnIndex: 0, values })
  const wordsOf = (text: PptxTableCell['text']) => text.flatMap(({ runs }) => runs.map((run) => run.text)).join('')
  // A cell that is covered by a merge gives false. A merge that was left standing would therefore
  // show false where "rice" is expected.
  const shown = deck
    .element('table', 1)
    .rows.map(({ cells }) => cells.map(({ merged, text }) => !merged && wordsOf(text)))
  // The merge was broken up as a whole. The third row gets a cell of its own that is empty, and
  // "f" in the column beside it wasn't touched.
  expect(shown).toEqual([
    ['tea', '1'],
    ['rice', '2'],
    ['', 'f'],
  ])
})

test('the rows of a table fill its new height, also where the file gives them none', () => {
  const { deck: made } = deckWith(table)
  // Takes the height from every row, as some files do. A new height can't be spread by the old
  // proportions then, since all of them are zero.
  const deck = made.saved().rewritten({
    'ppt/slides/slide2.xml': (slide) => slide.replace(/<a:tr h="\d+"/g, '<a:tr h="0"'),
  })
  const { id: elementId, x, y, width } = deck.element('table', 1)
  const box = { elementId, x, y, width, height: 150 }
  deck.run({ type: 'updateElementGeometry', slideId: '257', elements: [box] })
  // With nothing to go by, the height is shared out evenly: 150 over three rows gives 50 each.
  expect(deck.element('table', 1).rows.map(({ height }) => Math.round(height))).toEqual([50, 50, 50])
})

test('a diagram is as large as before once its frame is, however narrow that was meanwhile', () => {
  const deck = Deck.create()
  const { id: slideId } = deck.model.slides[1]!
  deck.run({ type: 'addSmartArt', slideId, layout: 'cycle5', x: 20, y: 20, width: 800, height: 330 })
  const { id: elementId, diagramDrawingElements: shapes } = deck.element('diagram', 1)
  // The frame is made narrow, then flat, and then gets its first measures back. Scaling the shapes
  // from their last state would add up losses on such a way.
  for (const [width, height] of [
    [300, 330],
    [700, 90],
    [800, 330],
  ] as const)
    deck.run({ type: 'updateElementGeometry', slideId, elements: [{ elementId, x: 20, y: 20, width, height }] })
  // Lengths are expected to the nearest whole pixel. That allows for rounding but not for shapes
  // that stay smaller.
  const boxes = (of: readonly PptxElement[] = []) =>
    of.map(({ x, y, width, height }) => [x, y, width, height].map((length) => expect.closeTo(length, 0)))
  const now = deck.element('diagram', 1).diagramDrawingElements!
  expect(now.map(({ x, y, width, height }) => [x, y, width, height])).toEqual(boxes(shapes))
})

test('words of old and new diagrams can be read on the pale shapes of another theme, also after saving', () => {
  const made = Deck.create()
  const diagram = { type: 'addSmartArt', slideId: '257', items: [{ text: 'Ask' }] } as const
  made.run({ ...diagram, layout: 'process1', x: 20, y: 20, width: 400, height: 300 })
  // The first diagram is read from a file and the second, made further down, is not. The change of
  // theme lies between them.
  const deck = made.saved()
  // The accent that fills the shapes becomes pale, so that white letters on it would be hard to
  // see.
  deck.run({ type: 'restyleDeck', theme: { colors: { accent1: 'BBE0E3' } }, keepLegible: true })
  deck.run({ ...diagram, layout: 'process1', x: 500, y: 20, width: 400, height: 300 })
  const colors = deck
    .saved()
    .model.slides[1]!.elements.flatMap((element) =>
      element.type === 'diagram'
        ? element.diagramDrawingElements!.flatMap((one) =>
            one.type === 'text' ? [one.paragraphs[0]!.runs[0]!.color] : [],
          )
        : [],
    )
  // One colour for each diagram, both black. The older one was recoloured by the change of theme
  // and the newer one chose its letters on the pale ground from the start.
  expect(colors).toEqual(['#000000', '#000000'])
})

test('a new font reaches the words of tables, a new colour only those without a ground of their own', () => {
  const deck = Deck.create()
  deck.run({ type: 'addTable', slideId: '256', values: [['Hut'], ['Peak'], ['Pass']] })
  const table = { slideId: '256', elementId: deck.element('table').id }
  const range = { startRow: 2, endRow: 2, startColumn: 0, endColumn: 0 }
  // The last cell loses its fill and stands on the slide. The other two keep the grounds that the
  // table gives them, and the colours chosen for those.
  deck.run({ type: 'updateTableCellStyle', ...table, range, fill: 'none' })
  const looks = () => deck.element('table').rows.map(({ cells: [cell] }) => cell!.text[0]!.runs[0]!)
  const before = looks()
  deck.run({ type: 'restyleDeck', fontFamily: 'Georgia', color: '#336699' })
  expect(looks().map(({ fontFamily }) => fontFamily)).toEqual(['Georgia', 'Georgia', 'Georgia'])
  // The first two keep the colours they had, since those were fitted to their cells. The third
  // follows the new colour like any other text on the slide.
  expect(looks().map(({ color }) => color)).toEqual([before[0]!.color, before[1]!.color, '#336699'])
})

test('a diagram takes all of a wider frame, but an arrangement by hand keeps its proportions', () => {
  const made = Deck.create()
  made.run({ type: 'addSmartArt', slideId: '257', layout: 'hProcess11', x: 20, y: 20, width: 400, height: 330 })
  // Moves the first shape to the top edge, as a person would do by hand. There is one group in the
  // expression, so `$10` means that group with a zero behind it.
  const arranged = made.rewritten({
    'ppt/diagrams/drawing1.xml': (drawing) => drawing.replace(/(<a:off x="\d+" y=")\d+/, '$10'),
  })
  // Doubles the width of the frame while the height stays, and gives the width of the widest
  // shape.
  const widest = (deck: Deck) => {
    const box = { elementId: deck.element('diagram', 1).id, x: 20, y: 20, width: 800, height: 330 }
    deck.run({ type: 'updateElementGeometry', slideId: '257', elements: [box] })
    return Math.max(...deck.element('diagram', 1).diagramDrawingElements!.map(({ width }) => width))
  }
  // The untouched diagram is laid out anew and fills all 800. The one arranged by hand can't be:
  // stretched it would be distorted, so its widest shape stays near 400, as the height allows no
  // more.
  expect([made.saved(), arranged].map((deck) => Math.round(widest(deck)))).toEqual([800, 408])
})

test('what comes to a slide of another master has that one’s colours at once', () => {
  const made = Deck.create().saved()
  made.run({ type: 'duplicateSlideMaster', masterId: made.model.masters![0]!.id })
  // The copied master has a theme of its own, the second one. Its first accent is set to green, so
  // a colour tells under which master it was looked up.
  const deck = made.rewritten({
    'ppt/theme/theme2.xml': (theme) =>
      theme.replace(/<a:accent1>.*?<\/a:accent1>/s, '<a:accent1><a:srgbClr val="00AA00"/></a:accent1>'),
  })
  const [first, second] = deck.model.slides
  const { masters, layouts } = deck.model
  const other = layouts!.find(({ masterId, type }) => masterId === masters![1]!.id && type === 'blank')!
  deck.run(
    { ...shape, slideId: first!.id, fill: 'theme:accent1' },
    { ...shape, slideId: second!.id, fill: 'theme:accent1' },
  )
  const colorsOf = (one: Deck) =>
    one.model.slides[1]!.elements.flatMap((element) => ('fill' in element && element.fill ? [element.fill] : []))
  const elements = [deck.element('text', 0)]
  // Two ways to come under another master: a slide changes its layout, and a shape is pasted from
  // a slide of the first master. Both shapes refer to the accent by its name.
  deck.run({ type: 'applyDeckLayout', slideId: second!.id, layoutId: other.id })
  deck.run({ type: 'pasteElements', slideId: second!.id, elements, fromThisDeck: true })
  // The resolved colour in the live model must be right at once. Otherwise the screen would show
  // the old colour until the file is opened again.
  expect([colorsOf(deck), colorsOf(deck.saved())]).toEqual([
    ['#00AA00', '#00AA00'],
    ['#00AA00', '#00AA00'],
  ])
})

test('an item on another level looks like the others there, and comes back as it was', () => {
  const { deck, slideId, element } = deckWith({ ...box, text: 'Head\nOne\nTwo\nSub' })
  const at = (paragraphIndex: number) => ({ slideId, elementIds: [element.id], ranges: [{ paragraphIndex }] })
  const style = { type: 'updateParagraphStyle' } as const
  deck.run(...[1, 2].map((line) => ({ ...style, ...at(line), bulletChar: '•', marginLeft: 30, indent: -30 })), {
    ...style,
    ...at(3),
    level: 1,
    bulletChar: '–',
    marginLeft: 77,
    indent: -20,
  })
  const lineOf = () => deck.element('text', 1).paragraphs[2]!
  const before = lineOf()
  // The line takes mark, margin and indent from its neighbour that is on this level already, not
  // from a rule for levels.
  deck.run({ ...style, ...at(2), level: 1 })
  expect(lineOf()).toMatchObject({ level: 1, bulletChar: '–', marginLeft: 77, indent: -20 })
  deck.run({ ...style, ...at(2), level: 0 })
  // Back on its first level the line equals the former one in all fields, so nothing of the deeper
  // level may stay on it.
  expect(lineOf()).toEqual(before)
})

test('an item on another level gets the mark of that level in the layout, and keeps one that was set on it', () => {
  // Changes the mark of the second level in the master, so that the two levels can be told apart.
  // The search ends at the first mark behind the start of that level.
  const dash = (markup: string) => markup.replace(/(<a:lvl2pPr .*?<a:buChar char=")•/, '$1–')
  const slideId = '256'
  const made = Deck.create().saved()
  const layout = made.model.layouts!.find(({ type }) => type === 'obj')!.id
  made.run({ type: 'applySlideLayout', slideId, layout })
  made.run({ type: 'rewriteSlideText', slideId, elementId: made.element('text').id, text: 'One\nTwo' })
  const deck = made.rewritten({ 'ppt/slideMasters/slideMaster1.xml': dash })
  const style = { type: 'updateParagraphStyle', slideId, elementIds: [deck.element('text').id] } as const
  // One line is numbered by hand, then both go a level deeper. The number is a choice and stays,
  // while the plain mark belongs to the level and changes with it.
  deck.run({ ...style, ranges: [{ paragraphIndex: 0 }], autoNumber: 'arabicPeriod' }, { ...style, level: 1 })
  const marks = ({ paragraphs }: ReturnType<typeof deck.element<'text'>>) =>
    paragraphs.map(({ autoNumber, bulletChar }) => autoNumber ?? bulletChar)
  expect(marks(deck.element('text'))).toEqual(['arabicPeriod', '–'])
  deck.run({ ...style, level: 0 })
  // Back on the first level the second line shows the mark of that level. It was not fixed to the
  // dash that it had in between.
  expect(marks(deck.saved().element('text'))).toEqual(['arabicPeriod', '•'])
})

test('a numbered item one level deeper has the letters and the space of that level, as one with a dot', () => {
  // Builds the same list twice, once with dots and once numbered, and moves the second line down.
  // Each is read live and after saving.
  const [withDots, withNumbers] = ([undefined, 'arabicPeriod'] as const).map((autoNumber) => {
    const deck = Deck.create().saved()
    const slideId = '256'
    deck.run({ type: 'applySlideLayout', slideId, layout: deck.model.layouts!.find(({ type }) => type === 'obj')!.id })
    const elementId = deck.element('text').id
    const style = { type: 'updateParagraphStyle', slideId, elementIds: [elementId] } as const
    deck.run({ type: 'rewriteSlideText', slideId, elementId, text: 'One\nTwo' })
    if (autoNumber) deck.run({ ...style, autoNumber })
    deck.run({ ...style, level: 1, ranges: [{ paragraphIndex: 1 }] })
    return [deck, deck.saved()].map((one) => {
      const { spaceBefore, runs } = one.element('text').paragraphs[1]!
      return { spaceBefore, fontSize: runs[0]!.fontSize }
    })
  })
  // Space and size come from the level, not from the mark. A numbered line that stays on the
  // measures of the first level would differ here.
  expect(withNumbers).toEqual(withDots)
})

test('numbers have more room than the dots that they take the place of, which get theirs back', () => {
  const deck = Deck.create().saved()
  const slideId = '256'
  const layout = deck.model.layouts!.find(({ type }) => type === 'obj')!.id
  deck.run({ type: 'applySlideLayout', slideId, layout })
  const elementId = deck.element('text').id
  deck.run({ type: 'rewriteSlideText', slideId, elementId, text: 'One' })
  // Margin and indent of the line after saving. The indent is the negative of the margin when the
  // mark begins at the left edge.
  const room = () => {
    const { marginLeft, indent } = deck.saved().element('text').paragraphs[0]!
    return [marginLeft, indent]
  }
  const usual = room()
  const style = { type: 'updateParagraphStyle', slideId, elementIds: [elementId] } as const
  deck.run({ ...style, autoNumber: 'arabicPeriod' })
  // Numbers are wider than dots, so the words begin further in, at 43, and the mark hangs back by
  // the same amount.
  expect(room()).toEqual([43, -43])
  deck.run({ ...style, bulletChar: '•' })
  // With the dot comes the room that the layout gives. The values for numbers must not be left on
  // the paragraph, or the dot would stand too far from its words.
  expect(room()).toEqual(usual)
  // A line without any mark has no room for one. The step from there to numbers has to end at the
  // same measures as the step from dots.
  deck.run({ ...style, bullet: false }, { ...style, autoNumber: 'arabicPeriod' })
  expect(room()).toEqual([43, -43])
  // As pasted lists say it.
  deck.run({ ...style, bulletChar: '•' }, { ...style, level: 0, autoNumber: 'arabicPeriod' })
  // The level is given along with the number though it doesn't change. Setting a level brings its
  // usual measures, which must not undo the room for the number.
  expect(room()).toEqual([43, -43])
})

test('changes of charts and diagrams are in every save after the theme changed, not only in the first', () => {
  const made = Deck.create()
  const slideId = made.model.slides[1]!.id
  made.run({ ...chart, slideId }, { type: 'addSmartArt', slideId, layout: 'default', width: 640, height: 400 })
  const deck = made.saved()
  const diagram = deck.element('diagram', 1)
  // The first node with words. Others in the data describe links between nodes and have none.
  const nodeId = diagram.diagram!.nodes!.find(({ text }) => text !== undefined)!.id!
  const series = [{ name: 'N', values: [7] }]
  // The theme comes first and marks chart and diagram as things to be repainted. The changes of
  // their contents follow in the same run and must not be lost to that.
  deck.run(
    { type: 'restyleDeck', theme: { colors: { accent1: '405060' } } },
    { type: 'replaceChartData', slideId, elementId: deck.element('chart', 1).id, categories: ['p'], series },
    {
      type: 'updateSmartArt',
      slideId,
      elementId: diagram.id,
      operation: { type: 'node.update', nodeId, text: 'Quay' },
    },
  )
  // The same deck is written twice. The second file must have the changes too, so a save may not
  // use them up.
  for (const opened of [deck.saved(), deck.saved()]) {
    expect(opened.element('chart', 1).chart?.series).toMatchObject(series)
    expect(opened.element('diagram', 1).diagram!.nodes).toContainEqual(expect.objectContaining({ text: 'Quay' }))
  }
})

test('of a diagram and its copies, on the same slide and on another, one is changed alone', () => {
  const made = Deck.create()
  const [other, slideId] = made.model.slides.map(({ id }) => id) as [string, string]
  made.run({ type: 'addSmartArt', slideId, layout: 'default', width: 640, height: 400 })
  const deck = made.saved()
  const original = deck.element('diagram', 1)
  const { id: elementId, diagram } = original
  const nodeId = diagram!.nodes!.find(({ text }) => text !== undefined)!.id!
  // Two kinds of copies: one beside the original and one on the other slide. Each needs data parts
  // of its own, as the words of a diagram lie there and not on the slide.
  deck.run({ type: 'duplicateElements', slideId, elementIds: [elementId] })
  deck.run({ type: 'pasteElements', slideId: other, elements: [original], fromThisDeck: true })
  const change = (text: string, id: string, on = slideId) =>
    deck.run({ type: 'updateSmartArt', slideId: on, elementId: id, operation: { type: 'node.update', nodeId, text } })
  // Changes the last diagram on the second slide, which is the copy, and then the one on the first
  // slide. The original is left alone.
  change('Quay', deck.element('diagram', 1).id)
  change('Pier', deck.element('diagram').id, other)
  const texts = deck
    .saved()
    .model.slides.flatMap(({ elements }) =>
      elements.flatMap((one) => (one.type === 'diagram' ? one.diagram!.points[0] : [])),
    )
  // In the order of the slides: the pasted one, the untouched original and the copy beside it. The
  // original is compared by its whole first point and not just by its words.
  expect(texts).toEqual(['Pier', diagram!.points[0], 'Quay'])
})

test('a text and the shape behind it are one in the drawing of a diagram, by the name that animations use', () => {
  const made = Deck.create()
  const slideId = made.model.slides[1]!.id
  made.run({ type: 'addSmartArt', slideId, layout: 'default', width: 640, height: 400 })
  const { id: first } = made
    .saved()
    .element('diagram', 1)
    .diagram!.nodes!.find(({ text }) => text !== undefined)!
  // Says that a shape named `{A}` presents the first node. Animations address the shapes of a
  // diagram by such names.
  const presents = `<dgm:pt modelId="{A}" type="pres"><dgm:prSet presAssocID="${first}" presName="item"/></dgm:pt>`
  // Adds the presenting point and takes out the extension that follows the data, so that the names
  // can be found through the points alone.
  const deck = made.rewritten({
    'ppt/diagrams/data1.xml': (data) =>
      data.replace('</dgm:ptLst>', `${presents}</dgm:ptLst>`).replace(/<dgm:extLst>.*<\/dgm:extLst>/, ''),
  })
  const operation = { type: 'node.update', nodeId: first!, text: 'Quay' } as const
  deck.run({ type: 'updateSmartArt', slideId, elementId: deck.element('diagram', 1).id, operation })
  const named = (one: Deck) =>
    one.element('diagram', 1).diagramDrawingElements!.filter(({ diagramShapeId }) => diagramShapeId === '{A}')
  // In the live drawing the shape and its words are two elements that share a name, the shape
  // first and the words over it.
  const [behind, text] = named(deck)
  const { x, y, width, height } = behind!
  // In the file there is one element under this name, which has words and a fill. Two of them
  // would leave it open which one an animation moves.
  expect(named(deck.saved())).toMatchObject([{ type: 'text', fill: expect.any(String) }])
  const [one] = named(deck.saved())
  // The joined shape has the box of the one behind. The smaller box of the words isn't lost, it
  // goes on as room at the edges.
  expect([one!.x - x, one!.y - y, one!.width - width, one!.height - height].map(Math.round)).toEqual([0, 0, 0, 0])
  const { padding } = one as Extract<PptxElement, { type: 'text' }>
  // The room on the left is the distance at which the words began inside the shape.
  expect(Math.round(padding!.left!)).toBe(Math.round(text!.x - x))
})

test('shapes of a diagram and the arrows between them keep the names that animations use when others come and go', () => {
  const made = Deck.create()
  const slideId = made.model.slides[1]!.id
  made.run({
    type: 'addSmartArt',
    slideId,
    layout: 'process1',
    items: [{ text: 'Load' }, { text: 'Sail' }],
    width: 640,
    height: 400,
  })
  const data = made.saved().element('diagram', 1).diagram!
  // Finds a point by its words, or by its type if it has none. That also reaches the point between
  // two nodes, which stands for the arrow.
  const idOf = (wanted: string) => data.nodes!.find(({ text, type }) => (text ?? type) === wanted)!.id!
  const point = (id: string, name: string, of: string) =>
    `<dgm:pt modelId="{${id}}" type="pres"><dgm:prSet presAssocID="${of}" presName="${name}"/></dgm:pt>`
  const presents = point('BOX', 'item', idOf('Load')) + point('ARROW', 'space', idOf('sibTrans'))
  let deck = made.rewritten({
    'ppt/diagrams/data1.xml': (text) => text.replace('</dgm:ptLst>', `${presents}</dgm:ptLst>`),
  })
  // Makes one change, looks for both names in the live and in the saved drawing, and goes on with
  // the saved one. Each later change thus starts from what the file kept.
  const change = (operation: SmartArtOperation) => {
    deck.run({ type: 'updateSmartArt', slideId, elementId: deck.element('diagram', 1).id, operation })
    const named = (one: Deck) => one.element('diagram', 1).diagramDrawingElements!.map((part) => part.diagramShapeId)
    for (const one of [deck, deck.saved()]) expect(named(one)).toEqual(expect.arrayContaining(['{BOX}', '{ARROW}']))
    deck = deck.saved()
  }
  // Nodes are added behind and between the named ones and then one is deleted. Shapes and arrows
  // are counted anew each time, so names given by place would wander to others.
  change({ type: 'node.add', text: 'Moor', referenceNodeId: idOf('Sail'), position: 'after' })
  change({ type: 'node.add', text: 'Rest', referenceNodeId: idOf('Load'), position: 'after' })
  change({ type: 'node.delete', nodeId: idOf('Sail') })
  // Neither does one that was painted lose its colour when it says something else.
  deck = deck.rewritten({
    'ppt/diagrams/drawing1.xml': (text) => text.replace(/("{BOX}".*?<a:srgbClr val=")\w+/s, '$1AA0000'),
  })
  // The box was painted red in the drawing, which the data know nothing of. New words may not
  // bring back the colour of the style.
  change({ type: 'node.update', nodeId: idOf('Load'), text: 'Stow' })
  const box = deck.element('diagram', 1).diagramDrawingElements!.find((part) => part.diagramShapeId === '{BOX}')
  expect(box).toMatchObject({ fill: '#AA0000' })
})

test('a node of a diagram gets another look, and what people gave the others stays', () => {
  const made = Deck.create()
  const slideId = made.model.slides[1]!.id
  const items = [{ text: 'Load' }, { text: 'Sail' }]
  made.run({ type: 'addSmartArt', slideId, layout: 'process1', items, width: 640, height: 400 })
  const nodeId = made
    .saved()
    .element('diagram', 1)
    .diagram!.nodes!.find(({ text }) => text === 'Load')!.id!
  const gradient =
    '<a:gradFill><a:gsLst><a:gs pos="0"><a:srgbClr val="00AA00"/></a:gs><a:gs pos="100000"><a:srgbClr val="0000AA"/></a:gs></a:gsLst></a:gradFill>'
  // A star with a gradient and slanted letters, none of which the layout would give. Whatever is
  // laid out anew would lose them.
  const shape = (id: string, text: string, x: number) =>
    `<dsp:sp modelId="${id}"><dsp:spPr><a:xfrm><a:off x="${x}" y="9"/><a:ext cx="900000" cy="900000"/></a:xfrm><a:prstGeom prst="star5"/>${gradient}` +
    `</dsp:spPr><dsp:txBody><a:bodyPr/><a:p><a:r><a:rPr i="1"/><a:t>${text}</a:t></a:r></a:p></dsp:txBody></dsp:sp>`
  // Connects the node with its shape by a relation in the data and gives the node a gradient there
  // too. The expression for the point can't run past the end of that point, so the fill lands in
  // the first one that has an empty place for it.
  const deck = made.rewritten({
    'ppt/diagrams/data1.xml': (text) =>
      text
        .replace('</dgm:ptLst>', '<dgm:pt modelId="{BOX}" type="pres"/></dgm:ptLst>')
        .replace('</dgm:cxnLst>', `<dgm:cxn type="presOf" srcId="${nodeId}" destId="{BOX}"/></dgm:cxnLst>`)
        .replace(/(<dgm:pt modelId="[^"]*">(?:(?!<\/dgm:pt>).)*)<dgm:spPr\/>/s, `$1<dgm:spPr>${gradient}</dgm:spPr>`),
    'ppt/diagrams/drawing1.xml': (text) =>
      text.replace(/<dsp:sp .*<\/dsp:sp>/s, shape('{BOX}', 'Load', 9) + shape('{STAR}', 'Sail', 1900000)),
  })
  const elementId = deck.element('diagram', 1).id
  const before = deck.element('diagram', 1).diagramDrawingElements!
  const format = { bold: true, fontSize: 40 }
  // Only the letters of one node are to change. The operation is given to the node, and its shape
  // has to be found through the relation added above.
  deck.run({ type: 'updateSmartArt', slideId, elementId, operation: { type: 'node.format', nodeId, format } })
  const now = deck.saved().element('diagram', 1).diagramDrawingElements!
  // The other star must be the same in all fields, not only in those the format speaks of.
  expect(now[1]).toEqual(before[1])
  // Everything but the words is compared with the state before. The letters then have the new
  // boldness and size and are still slanted, since the format didn't mention that. The size asked
  // for as 40 is read back as 30.
  const { paragraphs, ...look } = now[0] as Extract<PptxElement, { type: 'text' }>
  expect(before[0]).toMatchObject(look)
  expect(paragraphs).toMatchObject([{ runs: [{ text: 'Load', bold: true, italic: true, fontSize: 30 }] }])
  const data = new TextDecoder().decode(readZip(deck.kernel.save()).get('ppt/diagrams/data1.xml')!.bytes())
  // The fill that was given to the node is still in the data. A new layout that starts from there
  // will find it.
  expect(data).toContain(gradient)
})

test.each(['before', 'after'])('letters of a diagram stay of one size when texts are typed %s it is saved', (time) => {
  const made = Deck.create()
  made.run({ type: 'addSmartArt', slideId: '257', layout: 'orgChart1', width: 640, height: 400 })
  // A drawing that was just made and one that was read from a file are kept differently, and
  // typing has to work on both.
  const deck = time === 'after' ? made.saved() : made
  const { id: elementId, diagram } = deck.element('diagram', 1)
  const nodes = diagram!.nodes!.filter(({ text }) => text)
  const texts = ['Harbour master', 'Pilots and tugs']
  // Two nodes get words of different length, one after the other. Each change could shrink the
  // letters of its own shape alone.
  for (const [index, text] of texts.entries()) {
    const operation = { type: 'node.update', nodeId: nodes[index]!.id!, text } as const
    deck.run({ type: 'updateSmartArt', slideId: deck.model.slides[1]!.id, elementId, operation })
  }
  const runs = deck
    .element('diagram', 1)
    .diagramDrawingElements!.flatMap((shape) => (shape.type === 'text' ? shape.paragraphs[0]!.runs : []))
  expect(runs.map(({ text }) => text)).toEqual(expect.arrayContaining(texts))
  // One size for all runs of the diagram, including the nodes without a change.
  expect(new Set(runs.map(({ fontSize }) => fontSize)).size).toBe(1)
})

test.each<SmartArtOperation>([
  { type: 'appearance.patch', appearance: { colorDefinitionId: 'colorful1' } },
  { type: 'layout.change', layout: 'cycle2' },
])('links and raised letters in a diagram stay after $type', (operation) => {
  const made = Deck.create()
  made.run({ type: 'addSmartArt', slideId: '257', layout: 'process1', items: [{ text: 'Load' }, { text: 'Sail' }] })
  // The link and the raised letters are put on the words in the drawing, not in the data. An
  // operation that paints the diagram anew from its data has to fetch them from there.
  const deck = made.rewritten({
    'ppt/diagrams/drawing1.xml': (text) =>
      text.replace(
        '<a:rPr/><a:t>Load',
        '<a:rPr baseline="30000"><a:hlinkClick r:id="" action="ppaction://hlinkshowjump?jump=firstslide"/></a:rPr><a:t>Load',
      ),
  })
  const runs = (one: Deck) =>
    one
      .element('diagram', 1)
      .diagramDrawingElements!.flatMap((shape) =>
        shape.type === 'text' ? shape.paragraphs.flatMap((p) => p.runs) : [],
      )
  const [{ hyperlinkAction, baseline }] = runs(deck).filter(({ text }) => text === 'Load') as [PptxRun]
  // Makes sure that the replacement above has found its place. Otherwise two undefined values
  // would agree with each other at the end and prove nothing.
  expect([hyperlinkAction, baseline]).not.toContain(undefined)
  const slideId = deck.model.slides[1]!.id
  deck.run({ type: 'updateSmartArt', slideId, elementId: deck.element('diagram', 1).id, operation })
  expect(runs(deck.saved())).toContainEqual(expect.objectContaining({ text: 'Load', hyperlinkAction, baseline }))
})

test('texts of diagrams have the room in other programs that they have here, also turned ones in frames', () => {
  const made = Deck.create()
  made.run({ type: 'addSmartArt', slideId: '257', layout: 'default', width: 640, height: 400 })
  const path = 'ppt/diagrams/drawing1.xml'
  const place = '<a:off x="95250" y="0"/><a:ext cx="609600" cy="1219200"/>'
  // The words are turned back against their shape: 5400000 units are 90 degrees, once forwards for
  // the shape and once backwards for the text, so that the letters stand upright.
  const inner =
    '<dsp:txXfrm rot="-5400000"><a:off x="-133350" y="381000"/><a:ext cx="1066800" cy="457200"/></dsp:txXfrm>'
  const shape =
    `<dsp:sp modelId="{A}"><dsp:spPr><a:xfrm rot="5400000">${place}</a:xfrm><a:prstGeom prst="frame"/>` +
    '<a:solidFill><a:schemeClr val="accent1"/></a:solidFill></dsp:spPr>' +
    '<dsp:txBody><a:bodyPr lIns="57150" tIns="38100"/><a:p><a:r><a:t>Quay</a:t></a:r></a:p></dsp:txBody>'
  const deck = made.rewritten({
    [path]: (text) => text.replace(/<dsp:sp .*<\/dsp:sp>/s, `${shape}${inner}</dsp:sp>`),
  })
  // A new accent makes the drawing be written again. The place of the words is no part of that
  // change.
  deck.run({ type: 'restyleDeck', theme: { colors: { accent1: '#AA0000' } } })
  const saved = new TextDecoder().decode(readZip(deck.kernel.save()).get(path)!.bytes())
  // Insets and the box of the words come out as they went in. Other programs place the text by
  // these numbers, and values computed anew would move it there.
  expect(saved).toMatch(/<a:bodyPr [^>]*lIns="57150" tIns="38100"/)
  expect(saved).toContain(inner)
})

test('a word that changes in a diagram is all that changes in its stored drawing', () => {
  const made = Deck.create()
  made.run({ type: 'addSmartArt', slideId: '257', layout: 'default', items: [{ text: 'Quay' }], width: 640 })
  const { diagram, diagramDrawingElements: shapes = [], id: elementId } = made.saved().element('diagram', 1)
  const nodeId = diagram!.nodes!.find(({ text }) => text === 'Quay')!.id!
  // A relation from the node to the shape that shows it. It lets the changed word be put into that
  // shape without a new layout.
  const shown = `type="presOf" srcId="${nodeId}" destId="${shapes.find(({ type }) => type === 'text')!.diagramShapeId}"`
  const path = 'ppt/diagrams/drawing1.xml'
  const deck = made.rewritten({
    'ppt/diagrams/data1.xml': (text) => text.replace('</dgm:cxnLst>', `<dgm:cxn modelId="{9}" ${shown}/></dgm:cxnLst>`),
    // Gives the shapes a depth that the model doesn't know. If the drawing were made anew from the
    // model, this would be missing.
    [path]: (text) => text.replaceAll('</dsp:spPr>', '<a:sp3d z="190500"/></dsp:spPr>'),
  })
  const drawing = () => new TextDecoder().decode(readZip(deck.kernel.save()).get(path)!.bytes())
  const before = drawing()
  const operation = { type: 'node.update', nodeId, text: 'Pier' } as const
  deck.run({ type: 'updateSmartArt', slideId: deck.model.slides[1]!.id, elementId, operation })
  // The two markups are compared as whole texts. Exchanging the word in the old one must give the
  // new one, character by character.
  expect(drawing()).toBe(before.replace('Quay', 'Pier'))
})

test('the stored drawing of a diagram declares all that it names, also where letters change for a bright ground', () => {
  const made = Deck.create()
  made.run({ type: 'addSmartArt', slideId: '257', layout: 'default', width: 640, height: 400 })
  const path = 'ppt/diagrams/drawing1.xml'
  const fill = (name: string) => `<a:solidFill><a:schemeClr val="${name}"/></a:solidFill>`
  const shape =
    '<dsp:sp modelId="{A}"><dsp:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="609600" cy="609600"/></a:xfrm>' +
    `<a:prstGeom prst="rect"/>${fill('accent1')}</dsp:spPr><dsp:txBody><a:bodyPr/>` +
    `<a:p><a:r><a:rPr>${fill('lt1')}</a:rPr><a:t>Quay</a:t></a:r></a:p></dsp:txBody></dsp:sp>`
  // A single shape with light letters on the accent takes the place of the whole drawing. The
  // accent then becomes bright, so that the letters have to change.
  const deck = made.rewritten({ [path]: (text) => text.replace(/<dsp:sp .*<\/dsp:sp>/s, shape) })
  deck.run({ type: 'restyleDeck', theme: { colors: { accent1: '#FFEE88' } } })
  const drawing = new TextDecoder().decode(readZip(deck.kernel.save()).get(path)!.bytes())
  // Collects the prefixes of all elements in the drawing. The set has the form that the loop below
  // needs, one entry for each prefix however often it occurs.
  const named = new Set(Array.from(drawing.matchAll(/<(\w+):/g), ([, prefix]) => prefix))
  // Makes sure that the case is met: where letters changed, an element under this prefix stands in
  // the drawing.
  expect(named).toContain('quarnel')
  // A prefix without a declaration makes the whole part unreadable, however good the rest of it
  // is.
  for (const prefix of named) expect(drawing).toContain(` xmlns:${prefix}="`)
})

test('letters of charts and diagrams follow the fonts of the theme', () => {
  const deck = Deck.create()
  const slideId = deck.model.slides[1]!.id
  deck.run({ ...chart, slideId }, { type: 'addSmartArt', slideId, layout: 'default', width: 640, height: 400 })
  deck.run({ type: 'restyleDeck', theme: { colors: {}, minorFont: { latin: 'Georgia' } } })
  for (const one of [deck, deck.saved()]) {
    for (const drawn of [one.element('chart', 1), one.element('diagram', 1).diagramDrawingElements]) {
      // Collects the font names from the chart and from the shapes. Values that begin with a plus
      // are references to the theme and not names, and the expression passes over them.
      const families = JSON.stringify(drawn).match(/(?<="fontFamily":")[^"+]+/g)
      // One name in all places. An old font left in an axis, a legend or a shape would be a second
      // entry.
      expect([...new Set(families)]).toEqual(['Georgia'])
    }
  }
})

test('texts of diagrams get smaller letters, all of one size, where one would run out of its shape in a wider font', () => {
  const made = Deck.create()
  const text = 'What ships, crews and pilots have to know before they come into the harbour. '
  const items = [{ text: text.repeat(3) }, { text: 'Quay' }]
  made.run({ type: 'addSmartArt', slideId: '257', layout: 'default', items, width: 600, height: 160 })
  // Sets all letters to 12 points, so that the start is known and doesn't depend on the layout.
  const deck = made.rewritten({
    'ppt/diagrams/drawing1.xml': (markup) => markup.replace(/(?<= sz=")\d+/g, '1200'),
  })
  const sizesIn = (latin: string) => {
    deck.run({ type: 'restyleDeck', theme: { colors: {}, minorFont: { latin } } })
    const shapes = deck.element('diagram', 1).diagramDrawingElements!
    return shapes.flatMap((shape) => (shape.type === 'text' ? shape.paragraphs[0]!.runs[0]!.fontSize! : []))
  }
  // In the narrower font the long text fits at 12 points and nothing is changed. The wider one
  // needs more lines, and the size goes down to 11 for both texts, though the short one would
  // still have fitted.
  expect(sizesIn('Calibri')).toEqual([12, 12])
  expect(sizesIn('Verdana')).toEqual([11, 11])
})

test('bullets in a font of the theme stay so when the theme gets another one', () => {
  const made = Deck.create()
  const elementId = made.model.slides[0]!.elements[0]!.id
  made.run({ type: 'rewriteSlideText', slideId: '256', elementId, text: 'Harbour' })
  const path = 'ppt/slides/slide1.xml'
  // The bullet names the heading font of the theme by reference. Such a reference must be resolved
  // for the screen and kept in the file.
  const bullet = '<a:pPr><a:buFont typeface="+mj-lt"/><a:buAutoNum type="arabicPeriod"/></a:pPr>'
  const deck = made.rewritten({ [path]: (text) => text.replace(/<a:p>.*?<a:r>/, `<a:p>${bullet}<a:r>`) })
  deck.run({ type: 'restyleDeck', theme: { colors: {}, majorFont: { latin: 'Georgia' } } })
  const { paragraphs } = deck.model.slides[0]!.elements[0] as PptxTextElement
  // The model has the name of the new font, while the markup still has the reference. Writing the
  // name there would cut the bullet off from later themes.
  expect(paragraphs[0]!.bulletFontFamily).toBe('Georgia')
  expect(new TextDecoder().decode(readZip(deck.kernel.save()).get(path)!.bytes())).toContain(bullet)
})

test('letters of other scripts keep their fonts when the theme gets another colour', () => {
  const made = Deck.create()
  const elementId = made.model.slides[0]!.elements[0]!.id
  made.run({ type: 'rewriteSlideText', slideId: '256', elementId, text: 'נמל' })
  const path = 'ppt/slides/slide1.xml'
  // The words name their fonts for other scripts by reference to the theme. The language tells
  // that the script is Hebrew.
  const properties = '<a:rPr lang="he-IL"><a:ea typeface="+mn-ea"/><a:cs typeface="+mn-cs"/></a:rPr>'
  // The theme gets an entry for that script. The reference then leads to the font listed for
  // Hebrew.
  const deck = made.rewritten({
    [path]: (text) => text.replace(/<a:r>.*?<a:t>/, `<a:r>${properties}<a:t>`),
    'ppt/theme/theme1.xml': (text) =>
      text.replace(/(<a:minorFont>.*?)<a:cs [^>]*>/, '$1<a:cs typeface=""/><a:font script="Hebr" typeface="David"/>'),
  })
  const font = () => (deck.model.slides[0]!.elements[0] as PptxTextElement).paragraphs[0]!.runs[0]!.complexFontFamily
  expect(font()).toBe('David')
  // Changes one colour and says nothing about fonts. The fonts of the theme, with those for single
  // scripts, have to be carried over into the new one.
  deck.run({ type: 'restyleDeck', theme: { colors: { accent1: '107C41' } } })
  expect(font()).toBe('David')
  // The properties are unchanged in the file too, so the resolved font wasn't written over the
  // references.
  expect(new TextDecoder().decode(readZip(deck.kernel.save()).get(path)!.bytes())).toContain(properties)
})

test.each([
  ['turned back', undefined],
  ['never turned', [{ paragraphIndex: 0 }]],
])('a line from left to right below one from right to left says so in the file, %s', (_, ranges) => {
  const deck = Deck.create()
  const elementId = deck.model.slides[0]!.elements[0]!.id
  const turn = { type: 'updateParagraphStyle', slideId: '256', elementIds: [elementId] } as const
  deck.run({ type: 'rewriteSlideText', slideId: '256', elementId, text: 'נמל\nQuay' })
  // Without ranges both lines are turned and the second is turned back after that. With ranges
  // just the first is turned and the second is never touched.
  deck.run({ ...turn, rtl: true, ...(ranges && { ranges }) })
  if (!ranges) deck.run({ ...turn, rtl: false, ranges: [{ paragraphIndex: 1 }] })
  const slide = new TextDecoder().decode(readZip(deck.kernel.save()).get('ppt/slides/slide1.xml')!.bytes())
  // Both ways end in the same markup: the second line states its direction. If it were left out, a
  // program could let the line follow the one above.
  expect(slide.match(/ rtl="\d"/g)).toEqual([' rtl="1"', ' rtl="0"'])
})

test('charts and diagrams follow the colours of the theme, also after their data changed', () => {
  const made = Deck.create()
  const slideId = made.model.slides[1]!.id
  made.run({ ...chart, slideId }, { type: 'addSmartArt', slideId, layout: 'default', width: 640, height: 400 })
  // Both decks exist before the loop starts, so the changes to the first one don't reach the
  // second.
  for (const deck of [made, made.saved()]) {
    const { id: elementId, chart: drawn } = deck.element('chart', 1)
    // The series are handed back with the colours that were read, resolved ones. They must not be
    // taken for a choice of the user, since they are what the theme gave.
    const series = drawn!.series.map(({ values, color }) => ({ values, color }))
    deck.run({ type: 'replaceChartData', slideId, elementId, series } as EditorAction, {
      type: 'restyleDeck',
      theme: { colors: { accent1: '405060' } },
    })
    for (const one of [deck, deck.saved()]) {
      const shapes = one.element('diagram', 1).diagramDrawingElements!
      const fills = shapes.flatMap((shape) => ('fill' in shape && shape.fill ? [shape.fill] : []))
      const colors = [one.element('chart', 1).chart!.series[0]!.color!, ...fills]
      // Chart and diagram show one and the same colour, the new accent. The marks in front are
      // removed, as both spellings of a colour may occur.
      expect([...new Set(colors.map((color) => color.replace('#', '')))]).toEqual(['405060'])
    }
  }
})

test('a series of a chart goes on to follow the theme when the one before it is taken away', () => {
  const deck = Deck.create()
  const slideId = deck.model.slides[1]!.id
  deck.run({ ...chart, slideId, series: ['S', 'T'].map((name) => ({ name, values: [1, 2] })) })
  const { id: elementId, chart: drawn } = deck.element('chart', 1)
  // The second series is left, with the colour of the second accent, and moves to the first place.
  // By its place it would now belong to the first accent.
  const series = drawn!.series.slice(1).map(({ values, color }) => ({ values, color }))
  deck.run({ type: 'replaceChartData', slideId, elementId, series } as EditorAction, {
    type: 'restyleDeck',
    theme: { colors: { accent2: '405060' } },
  })
  // It follows the second accent, so it was recognised by its colour and not by its number.
  expect(deck.element('chart', 1).chart!.series).toMatchObject([{ color: '#405060' }])
})

test('charts, and diagrams that another program drew, can be read on dark slides, and all their colours follow', () => {
  const made = Deck.create()
  made.run(
    { ...chart, slideId: '257' },
    { type: 'addSmartArt', slideId: '257', layout: 'default', width: 640, height: 400 },
  )
  // Turns fixed colours of the drawing into references, as other programs write them: light fills,
  // borders in a shifted accent, letters in the text colour.
  const colors: Readonly<Record<string, string>> = {
    '<a:solidFill><a:srgbClr val="2F6DB5"/>': '<a:solidFill><a:schemeClr val="lt1"/>',
    '<a:ln w="25400"><a:solidFill><a:srgbClr val="FFFFFF"/>':
      '<a:ln w="25400"><a:solidFill><a:schemeClr val="accent1"><a:hueOff val="7200000"/></a:schemeClr>',
    '<a:defRPr sz="3386"><a:solidFill><a:srgbClr val="FFFFFF"/>':
      '<a:defRPr sz="3386"><a:solidFill><a:schemeClr val="tx1"/>',
  }
  const deck = made.rewritten({
    'ppt/diagrams/drawing1.xml': (markup) =>
      Object.entries(colors).reduce((text, [old, next]) => text.replaceAll(old, next), markup),
  })
  // A dark theme: the text colour is light and the ground black, while the pair below them stays
  // as it was.
  const theme = { colors: { dk1: '000000', lt1: 'FFFFFF', tx1: 'FFFFFF', bg1: '000000', accent1: 'FF0000' } }
  deck.run({ type: 'restyleDeck', theme })
  // The letters of the chart stand on the slide and become light with it.
  expect(deck.element('chart', 1).chart!.axes!.value!.textStyle!.color).toBe('#FFFFFF')
  for (const one of [deck, deck.saved()]) {
    const shapes = one.element('diagram', 1).diagramDrawingElements!
    // The letters of the diagram stand on shapes that stay white. They refer to a text colour that
    // is white now, and have to come out black all the same.
    const letters = shapes.flatMap((shape) =>
      shape.type === 'text' ? shape.paragraphs.flatMap(({ runs }) => runs.map(({ color }) => color)) : [],
    )
    const borders = shapes.flatMap((shape) => ('border' in shape && shape.border ? [shape.border] : []))
    // A third of the circle from red is green.
    expect([new Set(letters), new Set(borders)]).toEqual([new Set(['#000000']), new Set(['#00FF00'])])
  }
})

test.each([
  ['FFC000', '#000000'],
  ['70AD47', '#FFFFFF'],
])('on shapes of a diagram that turn #%s, white letters that another program drew are %s', (accent1, letters) => {
  const made = Deck.create()
  made.run({ type: 'addSmartArt', slideId: '257', layout: 'default', width: 640, height: 400 })
  // Fills become the accent and white letters the light colour of the theme. Both are references,
  // so the change of the accent reaches the fills by itself.
  const colors = { '2F6DB5': 'accent1', FFFFFF: 'lt1' }
  const deck = made.rewritten({
    'ppt/diagrams/drawing1.xml': (markup) =>
      Object.entries(colors).reduce(
        (text, [old, next]) => text.replaceAll(`<a:srgbClr val="${old}"/>`, `<a:schemeClr val="${next}"/>`),
        markup,
      ),
  })
  const colorIn = (one: Deck) => {
    const text = one.element('diagram', 1).diagramDrawingElements!.find(({ type }) => type === 'text')
    return (text as PptxTextElement).paragraphs[0]!.runs[0]!.color
  }
  // On the yellow, white can't be read and black is taken. On the green, white is good enough and
  // stays, though it was not the best possible choice.
  deck.run({ type: 'restyleDeck', theme: { colors: { accent1 } } })
  for (const one of [deck, deck.saved()]) {
    expect(colorIn(one)).toBe(letters)
    // Black could be read there as well.
    one.run({ type: 'restyleDeck', theme: { colors: { accent1: '7346B5' } } })
    // On violet the letters are white in both cases. Those that had turned black return to the
    // colour they were given, as soon as that can be read again.
    expect(colorIn(one)).toBe('#FFFFFF')
  }
})

test('in new colours, words that were painted black on a diagram, or stand over its shapes, can be read as the others', () => {
  const made = Deck.create()
  made.run(
    { type: 'addSmartArt', slideId: '257', layout: 'default', items: [{ text: 'Ask' }], x: 60, y: 60 },
    { type: 'addTextBox', slideId: '257', text: 'Over it', x: 200, y: 200, width: 100 },
  )
  // Gives the colour inside the diagram and that of the box lying over it. Both stand on the same
  // shapes and must agree.
  const lettersIn = (deck: Deck) => {
    const inside = deck.element('diagram', 1).diagramDrawingElements!.find(({ type }) => type === 'text')
    return [inside, deck.element('text', 1)].map((one) => (one as PptxTextElement).paragraphs[0]!.runs[0]!.color)
  }
  // Paints the letters black and the shapes with the ground that is passed in, once as a reference
  // and once as a fixed colour.
  const painted = (ground: string) =>
    made.rewritten({
      'ppt/diagrams/drawing1.xml': (markup) =>
        markup.replaceAll('srgbClr val="FFFFFF"', 'srgbClr val="000000"').replaceAll('srgbClr val="2F6DB5"', ground),
    })
  const theme = { colors: { dk1: '000000', lt1: 'FFFFFF', tx1: 'FFFFFF', bg1: '000000' } }
  // With the reference the shapes go dark together with the theme and need white letters. The
  // fixed light grey stays as it is, and so do the black letters on it.
  const onDark = ['schemeClr val="bg1"', 'srgbClr val="F0F0F0"'].map((ground) => {
    const deck = painted(ground)
    deck.run({ type: 'restyleDeck', theme, keepLegible: true })
    return lettersIn(deck)
  })
  expect(onDark).toEqual([
    ['#FFFFFF', '#FFFFFF'],
    ['#000000', '#000000'],
  ])
})

test('texts of a diagram beside its shapes and on its panels can be read on light and on dark slides', () => {
  const looks = {
    light: { colors: { dk1: '0F3D56', lt1: 'EAF4F8', bg1: 'EAF4F8' } },
    dark: { colors: { dk1: '12372A', lt1: 'F3F7F0', bg1: '12372A' } },
  }
  const colorOf = (deck: Deck) => {
    const text = deck.element('diagram', 1).diagramDrawingElements!.find(({ type }) => type === 'text')
    return (text as PptxTextElement).paragraphs[0]!.runs[0]!.color
  }
  // Two layouts that differ in what is behind their words: the slide itself, or a light panel. In
  // the dark theme the first needs light letters and the second dark ones.
  for (const [layout, onDark] of [
    ['hProcess11', '#F3F7F0'],
    ['lProcess2', '#12372A'],
  ] as const) {
    const made = Deck.create()
    made.run({ type: 'restyleDeck', theme: looks.light }, { type: 'addSmartArt', slideId: '257', layout })
    for (const start of [made, made.saved()]) {
      // The change is made to a new and to a read diagram, and the result is saved and read again
      // in both cases.
      start.run({ type: 'restyleDeck', theme: looks.dark })
      const deck = start.saved()
      expect([start, deck].map(colorOf)).toEqual([onDark, onDark])
      deck.run({ type: 'restyleDeck', theme: looks.light })
      // Back in the light theme the letters have its dark colour. Nothing fixed during the dark
      // one may stay on them.
      expect(colorOf(deck)).toBe('#0F3D56')
    }
  }
})

test('on a dark ground letters are light, but those on light cells stay dark, also in the file and with other colours', () => {
  const made = Deck.create()
  made.run({ ...table, slideId: '256' })
  const range = { startRow: 1, endRow: 1, startColumn: 1, endColumn: 1 }
  const cell = { slideId: '256', elementId: made.element('table').id, range }
  // One cell is given the text colour of the theme by name. That colour is light on a dark ground,
  // so in a light cell it can't be taken literally.
  made.run({ type: 'updateTableCellStyle', ...cell, textStyle: { color: 'theme:tx1' } })
  // Gathers what matters into one object: the ground, a second text colour that the theme wasn't
  // given, and the letters of the title, the header, a plain cell and the cell with the chosen
  // colour.
  const looks = (deck: Deck) => {
    const title = deck.model.slides[0]!.elements[0] as PptxTextElement
    const [[head], [body, chosen]] = deck
      .element('table')
      .rows.map(({ cells }) => cells.map(({ text }) => text[0]!.runs[0]!.color)) as [string[], string[]]
    const { colors } = deck.model.theme!
    return { ground: colors.bg1, second: colors.tx2, title: title.defaultRunStyle?.color, head, body, chosen }
  }
  // Three colours are given and the others have to be found. The ground is the dark colour itself,
  // so the roles of dark and light are exchanged on the slide.
  made.run({ type: 'restyleDeck', theme: { colors: { dk1: '12372A', lt1: 'F3F7F0', bg1: '12372A' } } })
  // Title and header stand on dark and are light. The two body cells lie on a pale ground and are
  // dark, the chosen one too. The second text colour is a light one that fits the ground.
  const wanted = {
    ground: '12372A',
    second: 'EEF1F4',
    title: '#F3F7F0',
    head: '#F3F7F0',
    body: '#12372A',
    chosen: '#12372A',
  }
  for (const deck of [made, made.saved()]) expect(looks(deck)).toEqual(wanted)
  const deck = made.saved()
  deck.run({ type: 'restyleDeck', theme: { colors: { dk1: '4A3624', lt1: 'FAF3E7', bg1: 'FAF3E7' } } })
  // After a light theme all are dark but the header, which still stands on its accent. The second
  // text colour has turned dark as well, so the light one wasn't left from the step before.
  const light = {
    ground: 'FAF3E7',
    second: '2B3A4A',
    title: '#4A3624',
    head: '#FAF3E7',
    body: '#4A3624',
    chosen: '#4A3624',
  }
  for (const one of [deck, deck.saved()]) expect(looks(one)).toEqual(light)
})

test.each([
  {
    name: 'of pure colours',
    accents: ['FF0000', '0000FF'],
    offsets: ['<a:hueOff val="-7200000"/>', '<a:hueOff val="-3600000"/>'],
    accent1: '00FF00',
    fills: [
      ['#0000FF', '#FF00FF'],
      ['#0000FF', '#00FFFF'],
    ],
  },
  {
    name: 'over the end of the hues, where other programs stop',
    accents: ['00FF00', '0000FF'],
    offsets: ['<a:hueOff val="7200000"/>', '<a:hueOff val="3600000"/>'],
    accent1: 'FF0000',
    fills: [
      ['#0000FF', '#00FFFF'],
      ['#0000FF', '#FF00FF'],
    ],
  },
  {
    name: 'with another accent in nearly the same direction',
    accents: ['8064A2', '4F81BD', '4BACC6'],
    offsets: [
      '<a:hueOff val="-4464770"/><a:satOff val="26899"/><a:lumOff val="2156"/>',
      '<a:hueOff val="-2232385"/><a:satOff val="13449"/><a:lumOff val="1078"/>',
    ],
    accent1: '107C41',
    fills: [
      ['#4BACC6', '#5767B4'],
      ['#4BACC6', '#25AA94'],
    ],
  },
])(
  'shapes of a diagram between two accents stay between them when one gets another colour, $name',
  ({ accents, offsets, accent1, fills }) => {
    // The first case, traced: from red, minus 120 degrees is blue, the second accent, and minus 60
    // is magenta, halfway. With a green first accent the first shape stays blue, and halfway
    // between green and blue is cyan. A fixed offset would have given red and yellow instead.
    const made = Deck.create()
    made.run({ type: 'addSmartArt', slideId: '257', layout: 'default', width: 640, height: 400 })
    // The accents are written into the theme and the shifted ones into the drawing. Each step
    // replaces the first fixed fill that is still there, so the offsets go to the shapes in their
    // order.
    const deck = made.rewritten({
      'ppt/theme/theme1.xml': (markup) =>
        accents.reduce(
          (text, color, index) =>
            text.replace(new RegExp(`(<a:accent${index + 1}><a:srgbClr val=")\\w+`), `$1${color}`),
          markup,
        ),
      'ppt/diagrams/drawing1.xml': (markup) =>
        offsets.reduce(
          (text, offset) =>
            text.replace(
              /<a:solidFill><a:srgbClr val="2F6DB5"\/>/,
              `<a:solidFill><a:schemeClr val="accent1">${offset}</a:schemeClr>`,
            ),
          markup,
        ),
    })
    const fillsOf = (one: Deck) =>
      one
        .element('diagram', 1)
        .diagramDrawingElements!.flatMap((shape) => ('fill' in shape && shape.fill) || [])
        .slice(0, 2)
    // The colours before the change are checked too. They show that the offsets are read as meant,
    // including the case that passes over the end of the circle.
    expect(fillsOf(deck)).toEqual(fills[0])
    deck.run({ type: 'restyleDeck', theme: { colors: { accent1 } } })
    for (const one of [deck, deck.saved()]) expect(fillsOf(one)).toEqual(fills[1])
    // The new distance between the accents has to be expressed without a negative turn in the
    // names that the model uses.
    expect(JSON.stringify(deck.element('diagram', 1))).not.toContain('hueOff-')
  },
)

test('behind a link that fills a cell, and in its place once it is gone, letters look as before it', () => {
  const { deck, slideId, element } = deckWith(table)
  const cell = { slideId, elementId: element.id, rowIndex: 0, columnIndex: 0 }
  // The last run of the cell is the one just typed when something stands behind a link, and the
  // whole text when there is no link.
  const last = () => deck.element('table', 1).rows[0]!.cells[0]!.text[0]!.runs.at(-1)
  const before = last()
  const range = { startRow: 0, startColumn: 0, endRow: 0, endColumn: 0 }
  const textStyle = { hyperlink: 'https://example.com/' }
  // The link covers all letters of the cell, so there is no plain letter left whose look could be
  // copied.
  deck.run({ type: 'updateTableCellStyle', slideId, elementId: element.id, range, textStyle })
  // In the first way a letter is typed behind the link. In the second it is taken away again, then
  // the link with its last letter, and something is typed into the empty cell.
  for (const steps of [['a!'], ['a', '', '!']]) {
    for (const text of steps) deck.run({ type: 'updateTableCell', ...cell, text, caret: text.length })
    // The look is that from before the link, in all fields. Neither the colour nor the underline
    // of links may pass to the new letter.
    expect(last()).toEqual({ ...before, text: '!' })
  }
})

test('letters that join a link in a cell get no colour of their own', () => {
  const { deck, slideId, element } = deckWith(table)
  const range = { startRow: 1, startColumn: 0, endRow: 1, endColumn: 0 }
  const textStyle = { hyperlink: 'https://example.com/' }
  const cell = { slideId, elementId: element.id, rowIndex: 1, columnIndex: 0 }
  // The cell holds a letter that is replaced by three, and the link is then put on all of them.
  // The colour of links comes from the theme and needn't be written.
  deck.run(
    { type: 'updateTableCell', ...cell, text: 'Map' },
    { type: 'updateTableCellStyle', slideId, elementId: element.id, range, textStyle },
  )
  const markup = new TextDecoder().decode(readZip(deck.kernel.save()).get('ppt/slides/slide2.xml')!.bytes())
  // The expression looks for the run that has the word and can't reach across the end of a run. A
  // fill in it would fix the colour and keep it from following the theme.
  expect(/<a:r>(?:(?!<\/a:r>).)*Map/s.exec(markup)![0]).not.toContain('solidFill')
})

test('a link keeps the underline that was taken from it away, also where it is typed anew', () => {
  const made = Deck.create()
  const { id: slideId, elements } = made.model.slides[0]!
  // Addresses letters of the first paragraph by their offsets, with the end not included: 0 to 2
  // are the first two of three.
  const letters = (startOffset: number, endOffset: number) =>
    ({
      type: 'updateTextRangeStyle',
      slideId,
      elementId: elements[0]!.id,
      ranges: [{ paragraphIndex: 0, startOffset, endOffset }],
    }) as const
  const link = { hyperlink: 'https://example.com/' }
  const runs = (deck: Deck) => (deck.model.slides[0]!.elements[0] as PptxTextElement).paragraphs[0]!.runs
  // Two letters become a link and lose their underline. The third joins with both wishes at once.
  // The order matters, since a link brings an underline that can be removed only afterwards.
  made.run(
    { type: 'rewriteSlideText', slideId, elementId: elements[0]!.id, text: 'Map' },
    { ...letters(0, 2), ...link },
    { ...letters(0, 2), underline: false },
    { ...letters(2, 3), ...link, underline: false },
  )
  for (const deck of [made, made.saved()]) {
    // A single run shows that the two parts are alike in all respects. `underline: false` has to
    // be stated, as leaving it out would mean the underline that links have.
    expect(runs(deck)).toMatchObject([{ ...link, text: 'Map', underline: false }])
  }
  made.run({ ...letters(0, 3), hyperlink: null })
  // Without the link the statement has no purpose. It is removed and not kept as a lasting no.
  expect(runs(made)[0]).not.toHaveProperty('underline')
})

test('what is typed in place of a link or behind it has the colour that its letters were given', () => {
  const made = Deck.create()
  const { id: slideId, elements } = made.model.slides[0]!
  const elementId = elements[0]!.id
  const range = { paragraphIndex: 0, startOffset: 0, endOffset: 3 }
  const letters = { type: 'updateTextRangeStyle', slideId, elementId, ranges: [range] } as const
  // The colour is set first and the link after it. A link shows its own colour, so the red has to
  // be remembered beneath it.
  made.run(
    { type: 'rewriteSlideText', slideId, elementId, text: 'Map' },
    { ...letters, color: '#AA0000' },
    { ...letters, hyperlink: 'https://example.com/' },
  )
  // The first way empties the text and types anew, the second adds a line behind the link. In both
  // the last paragraph holds nothing but the new word.
  for (const steps of [
    ['', 'Ship'],
    ['Map\n', 'Map\nShip'],
  ]) {
    // Saved once and twice: the remembered colour has to be written to the file, read from it and
    // written again.
    for (const deck of [made.saved(), made.saved().saved()]) {
      const { id } = deck.model.slides[0]!.elements[0]!
      for (const text of steps) deck.run({ type: 'rewriteSlideText', slideId, elementId: id, text, caret: text.length })
      const { runs } = (deck.model.slides[0]!.elements[0] as PptxTextElement).paragraphs.at(-1)!
      expect(runs).toMatchObject([{ text: 'Ship', color: '#AA0000' }])
    }
  }
  // Removing the link brings the colour back without any typing, this time in the deck that was
  // never saved.
  made.run({ ...letters, hyperlink: null })
  const { runs } = (made.model.slides[0]!.elements[0] as PptxTextElement).paragraphs[0]!
  expect(runs).toMatchObject([{ text: 'Map', color: '#AA0000' }])
})

test('borders from a style of tables follow the theme, and stay out of the cells', () => {
  const made = Deck.create()
  const slideId = made.model.slides[1]!.id
  made.run({ ...table, slideId })
  const deck = made.saved()
  const bottom = () => deck.element('table', 1).rows[0]!.cells[0]!.borders!.bottom!.color
  const before = bottom()
  // Three colours that differ in the last digit only. Whichever of them the style uses for its
  // borders, one expression recognises it.
  const colors = { accent1: '405060', lt1: '405061', dk1: '405062' }
  deck.run({ type: 'restyleDeck', theme: { colors } })
  // The border was none of these before and is one of them afterwards, so it did follow the theme.
  expect([before, bottom()]).toEqual([expect.not.stringMatching(/^#40506/), expect.stringMatching(/^#40506/)])
  // Cells in the file have no border lines of their own. They would hide the style of the table
  // and no longer follow it.
  expect(new TextDecoder().decode(readZip(deck.kernel.save()).get('ppt/slides/slide2.xml')!.bytes())).not.toMatch(
    /<a:ln[LRTB]/,
  )
})

test('a style that gives the whole table one ground shows it below the cells', () => {
  const { deck, slideId } = deckWith(table)
  // A style that fills the table as a whole and treats the first row apart from the others.
  const patch = { tableStyleId: '{D113A9D2-9D6B-4929-AA2D-F23B5EE8CBE7}' }
  const operations = [{ type: 'updateElement', slideId, elementId: deck.element('table', 1).id, patch }]
  // The style is set by a plain operation on the element, below the level of editor actions. The
  // fills are read from a saved deck, where they come from the style alone.
  deck.kernel.request({ op: 'apply', transaction: { id: 'one', operations } })
  const fillOf = (row: number) => deck.saved().element('table', 1).rows[row]!.cells[0]!.fill
  const { accent1 } = deck.model.theme!.colors
  // The first row shows the accent. The second has some fill too, but another one, so the ground
  // of the table isn't simply painted over all cells.
  expect(fillOf(0)).toBe(`#${accent1}`)
  expect(fillOf(1)).toMatch(/^#/)
  expect(fillOf(1)).not.toBe(fillOf(0))
  // A fill that can't be seen at all, put into the first cell. What shows through it is the ground
  // of the table and not the slide.
  const clear = '<a:solidFill><a:schemeClr val="accent2"><a:alpha val="0"/></a:schemeClr></a:solidFill>'
  const cleared = deck.rewritten({
    'ppt/slides/slide2.xml': (markup) => markup.replace('</a:tcPr>', `${clear}</a:tcPr>`),
  })
  expect(cleared.element('table', 1).rows[0]!.cells[0]!.fill).toBe(`#${accent1}`)
})

test('a table from another presentation takes the name of its style along only where that is known', () => {
  const { deck, slideId } = deckWith(table)
  const element = deck.element('table', 1)
  // The first name is that of a style that is known, the second belongs to none. Table and element
  // are the same otherwise.
  const styles = ['{5C22544A-7EE6-4342-B048-85BDC9FD1C3A}', '{D113A9D2-0000-4929-AA2D-F23B5EE8CBE7}']
  const elements = styles.map((tableStyleId, index) => ({ ...element, id: `foreign.${index}`, tableStyleId }))
  const foreign = { id: 'foreign', elements }
  // The two tables come once as elements and once on a slide of their own. Both ways have to look
  // at the name.
  deck.run({ type: 'pasteElements', slideId, elements }, { type: 'pasteSlides', slides: [foreign] } as EditorAction)
  const stylesOf = ({ model }: Deck) =>
    model.slides.flatMap((one) => one.elements.flatMap((each) => (each.type === 'table' ? [each.tableStyleId] : [])))
  for (const one of [deck, deck.saved()]) {
    // The slide's own table comes first, then the pasted pair and then the pair on the new slide.
    // An unknown name is dropped, as it would point to a style that the file doesn't have.
    expect(stylesOf(one)).toEqual([element.tableStyleId, styles[0], undefined, styles[0], undefined])
  }
})

test('another heading font is written into the theme only, not into masters and layouts', () => {
  const deck = Deck.create().saved()
  // Collects the markup of all masters and layouts. The expression ends with the file extension,
  // so relationship parts don't fit.
  const templates = () =>
    [...readZip(deck.kernel.save())].flatMap(([path, entry]) =>
      /slide(?:Master|Layout)\d+\.xml$/.test(path) ? [new TextDecoder().decode(entry.bytes())] : [],
    )
  const before = templates()
  deck.run({ type: 'restyleDeck', theme: { colors: {}, majorFont: { latin: 'Georgia' } } })
  // The templates refer to the heading font by its role. Changing the theme is enough, and writing
  // the name into them would break that tie.
  expect(templates()).toEqual(before)
  // Two empty lists would be equal as well. The count makes sure that there was something to
  // compare.
  expect(before).toHaveLength(8)
})

test('slides that lost their layout, as in a download that broke off, look as their master has it', async () => {
  const ground =
    '<p:cSld><p:bg><p:bgPr><a:solidFill><a:srgbClr val="334455"/></a:solidFill><a:effectLst/></p:bgPr></p:bg>'
  const deck = Deck.create()
  deck.run({ type: 'applySlideLayout', slideId: '257', layout: 'titleContent' })
  // The master gets a ground that no default has. The slide shows it through its layout, so it is
  // lost if the way from slide to master breaks.
  const whole = deck.rewritten({
    'ppt/slideMasters/slideMaster1.xml': (markup) => markup.replace(/<p:cSld>(?:<p:bg>.*?<\/p:bg>)?/, ground),
  })
  const entries = [...readZip(whole.kernel.save()).values()]
  // Leaves out all layouts with their relationships, while the slides still name them. The package
  // is incomplete now, not just shorter.
  const bytes = writeZip(entries.filter(({ name }) => !name.startsWith('ppt/slideLayouts/')))
  const cut = Deck.open(bytes)
  // What the slide gets from above: its ground and the boxes of its places.
  const look = ({ model }: Deck) => {
    const { elements, inheritedBackground } = model.slides[1]!
    return [inheritedBackground, ...elements.map(({ x, y, width, height }) => [x, y, width, height])]
  }
  // The same bytes are opened twice, once directly and once with mending. Mending puts one layout
  // in, so that the slides have something to refer to.
  const { opened: mended } = await openWithMending(bytes, Deck.open)
  expect(mended.model.layouts).toHaveLength(1)
  expect([look(cut), look(mended)]).toEqual([look(whole), look(whole)])
  // Says what the look consists of: the ground of the master and two boxes. Otherwise three looks
  // without anything in them would be equal too.
  expect(look(cut)).toEqual(['#334455', expect.any(Array), expect.any(Array)])
})

test('places of a layout that nobody moves still come from the master', () => {
  const deck = Deck.create().saved()
  const layout = deck.model.layouts!.find(({ type }) => type === 'obj')!
  const path = layout.path ?? layout.id
  const markup = () => new TextDecoder().decode(readZip(deck.kernel.save()).get(path)!.bytes())
  const before = markup()
  // The places are handed back as they were read, reduced to kind, number and box. The number is
  // left out where there is none.
  const placeholders = layout.placeholders!.map(({ phType, idx, x, y, width, height }) => ({
    phType,
    x,
    y,
    width,
    height,
    ...(idx !== undefined && { idx }),
  }))
  deck.run({ type: 'updateSlideLayout', layoutId: layout.id, placeholders })
  // Boxes that equal the inherited ones aren't written into the layout. It goes on following its
  // master, and its markup is the same to the letter.
  expect(markup()).toBe(before)
  // With what they ask people for.
  expect(deck.model.layouts!.find(({ id }) => id === layout.id)!.placeholders).toEqual(layout.placeholders)
  const [title, ...others] = placeholders
  // One place is moved by 8 and the others are sent along unchanged, as an editor does that sends
  // the whole list.
  deck.run({
    type: 'updateSlideLayout',
    layoutId: layout.id,
    placeholders: [{ ...title!, x: title!.x + 8 }, ...others],
  })
  const places = (text: string) => text.match(/<a:xfrm/g)?.length ?? 0
  // Counts the boxes in the markup. One more is allowed at most, for the place that was moved; the
  // others still inherit theirs.
  expect(places(markup()) - places(before)).toBeLessThanOrEqual(1)
})

test('what lies over the places of a layout stays there when they are moved', () => {
  const made = Deck.create().saved()
  const { id, path = id } = made.model.layouts!.find(({ type }) => type === 'obj')!
  const band =
    '<p:sp><p:nvSpPr><p:cNvPr id="90" name="Band"/><p:cNvSpPr/><p:nvPr/></p:nvSpPr><p:spPr><a:xfrm>' +
    '<a:off x="0" y="0"/><a:ext cx="900000" cy="90000"/></a:xfrm><a:prstGeom prst="rect"/></p:spPr></p:sp>'
  // A band is added as the last shape of the layout, so it is painted over the places.
  const deck = made.rewritten({ [path]: (text) => text.replace('</p:spTree>', `${band}</p:spTree>`) })
  // Looks the layout up by the path of its part at each call, as the model has a new object for it
  // after the change.
  const layout = () => deck.model.layouts!.find((one) => (one.path ?? one.id) === path)!
  const names = () => layout().elements.map(({ name }) => name)
  const before = names()
  expect(before.at(-1)).toBe('Band')
  // All places are moved by 8, which makes each of them be written. They might be put at the end
  // of the list then, in front of the band.
  const placeholders = layout().placeholders!.map(({ phType, idx, x, y, width, height }) => ({
    phType,
    x: x + 8,
    y,
    width,
    height,
    ...(idx !== undefined && { idx }),
  }))
  deck.run({ type: 'updateSlideLayout', layoutId: layout().id, placeholders })
  // The order of names is also the order of painting. It must be the same in the live layout and
  // after saving.
  expect(names()).toEqual(before)
  expect(
    deck
      .saved()
      .model.layouts!.find((one) => (one.path ?? one.id) === path)!
      .elements.map(({ name }) => name),
  ).toEqual(before)
})

test('pictures and charts go along with the places of their layout, undistorted, but not from where people put them', () => {
  const deck = Deck.create().saved()
  const slideId = deck.model.slides[1]!.id
  const { id: layoutId } = deck.model.layouts!.find(({ type }) => type === 'twoObj')!
  deck.run({ type: 'applySlideLayout', slideId, layout: layoutId })
  const placesOf = (elements: readonly PptxElement[]) =>
    elements.filter(({ placeholder }) => placeholder && !/title|dt|ftr|sldNum/i.test(placeholder.type))
  const [left, right] = placesOf(deck.model.slides[1]!.elements)
  const { x, y, width, height } = left!
  // The picture fills the left place and is cropped for that as a picture of 400 by 300. The chart
  // has the right place and needs no cropping.
  deck.run(
    { type: 'addImage', slideId, id: 'cat', src: PNG, placeholderId: left!.id, x, y, width, height },
    { type: 'updateImageCrop', slideId, elementId: 'cat', mode: 'fill', imageWidth: 400, imageHeight: 300 },
    { ...chart, slideId, id: 'chart', placeholderId: right!.id },
  )
  // Moves all places sideways and makes them wider or narrower. The places are read at each call,
  // so the two moves add up.
  const move = (by: number, wider: number) => {
    const { placeholders } = deck.model.layouts!.find(({ id }) => id === layoutId)!
    const moved = placeholders!.map(({ phType, idx, ...place }) => ({
      phType,
      ...(idx !== undefined && { idx }),
      x: place.x + by,
      y: place.y,
      width: place.width + wider,
      height: place.height,
    }))
    deck.run({ type: 'updateSlideLayout', layoutId, placeholders: moved })
  }
  const shown = () =>
    placesOf(deck.saved().model.slides[1]!.elements).map((one) => {
      const { left: l = 0, right: r = 0, top = 0, bottom = 0 } = (one.type === 'image' && one.crop) || {}
      // Works back from the shown part to the whole picture. A frame of 300 by 300 that leaves out
      // an eighth on the left and on the right gives 300 / 0.75 = 400 by 300, hence 1.33. A
      // picture that was stretched would give another value.
      const ratio = (one.width / (1 - l - r) / (one.height / (1 - top - bottom))).toFixed(2)
      return [one.type, Math.round(one.x), Math.round(one.width), ...(one.type === 'image' ? [ratio] : [])]
    })
  move(-20, 50)
  // Both places go 20 to the left and become 50 wider. Picture and chart have to go along.
  const [first, second] = [left!, right!].map((place) => [Math.round(place.x - 20), Math.round(place.width + 50)])
  expect(shown()).toEqual([
    ['image', ...first!, '1.33'],
    ['chart', ...second!],
  ])
  // Now the chart is put at 30 by hand. From here on it has a place of its own.
  deck.run({ type: 'updateElementGeometry', slideId, elements: [{ elementId: 'chart', x: 30 }] })
  move(20, -50)
  // After the move back the picture is where it began, while the chart stays at 30 with the width
  // it had then.
  expect(shown()).toEqual([
    ['image', Math.round(x), Math.round(width), '1.33'],
    ['chart', 30, second![1]],
  ])
})

test.each([
  ['Box 12', 'Box 13'],
  ['Box 11', 'Box 12'],
  ['Box 7', 'Box 7'],
])('%s is the twelfth thing on its slide, and its copy %s', (name, copy) => {
  const deck = Deck.create()
  const slideId = deck.model.slides[1]!.id
  // The number behind the dot is that of the shape on its slide, 12. Names with a running number
  // are recognised by it.
  const elementId = `${slideId}.12`
  deck.run(
    { ...shape, slideId, id: elementId },
    { type: 'updateElementMetadata', slideId, elementIds: [elementId], name },
  )
  deck.run({ type: 'duplicateElements', slideId, elementIds: [elementId] })
  // "Box 12" has the number of the shape and "Box 11" one less, and both count as given by a
  // program, so the copy gets the next number. "Box 7" fits neither and was chosen by someone, so
  // it is kept.
  expect(deck.model.slides[1]!.elements.at(-1)!.name).toBe(copy)
})

test('with a custom show slides are named by their places, and keep their notes and links', () => {
  const deck = Deck.create()
  // Two more slides make four. Notes, a link and a custom show will refer to them, each in its own
  // way.
  deck.run({ type: 'createSlide' }, { type: 'createSlide' })
  const ids = deck.model.slides.map(({ id }) => id)
  const title = deck.model.slides[0]!.elements[0]!.id
  // The link goes from the first slide to the fourth, and the show has the same two in reverse
  // order. Each note names the slide it belongs to.
  deck.run(
    ...ids.map((slideId) => ({ type: 'updateSpeakerNotes', slideId, text: `Of ${slideId}` }) as const),
    { type: 'updateElementHyperlink', slideId: ids[0]!, elementIds: [title], hyperlink: ids[3]! },
    { type: 'updateSlideShow', customShows: [{ id: '0', name: 'Short', slideIds: [ids[3]!, ids[0]!] }] },
  )
  const opened = deck.saved()
  const [first, second, , last] = opened.model.slides
  // The second slide goes and the last one moves to the front. The order is then fourth, first,
  // third.
  opened.run({ type: 'deleteSlide', slideId: second!.id }, { type: 'moveSlide', slideId: last!.id, index: 0 })
  const { slides, customShows } = opened.saved().model
  // The parts are numbered by their places when the file is written, without a gap for the deleted
  // slide.
  expect(slides.map(({ path }) => path)).toEqual([1, 2, 3].map((number) => `ppt/slides/slide${number}.xml`))
  expect(slides.map(({ notes }) => notes![0]!.runs[0]!.text)).toEqual([ids[3], ids[0], ids[2]].map((id) => `Of ${id}`))
  // The link has to follow the renaming: the fourth slide is now the first part. The show is kept
  // by ids, which don't change.
  expect(slides[1]!.elements[0]!.hyperlink).toBe(slides[0]!.path)
  expect(customShows![0]!.slideIds).toEqual([last!.id, first!.id])
  // With this request the parts keep the names they had, so the moved slide still has the path
  // from before.
  opened.kernel.request({ op: 'setSaveTime', modified: '2027-01-02T07:00:00Z', keepsNames: true })
  expect(opened.saved().model.slides[0]!.path).toBe(last!.path)
  // Without its custom show, a show has all slides.
  opened.run({ type: 'updateSlideShow', settings: { showSlides: 'customShow', customShowId: '0' } })
  // The show was set to run the custom one, which is now taken away. A reference to it would lead
  // nowhere.
  opened.run({ type: 'updateSlideShow', customShows: [] })
  expect(opened.saved().model.slideShow).toMatchObject({ showSlides: 'all' })
})

test('a show from some slide on still has its slides after saving', () => {
  const deck = Deck.create()
  // Gives a beginning and no end. A deck of two slides ends with slide 2, and the end is filled in
  // by that when it is saved.
  deck.run({ type: 'updateSlideShow', settings: { showSlides: 'range', rangeStart: 2 } })
  expect(deck.saved().model.slideShow).toMatchObject({ rangeStart: 2, rangeEnd: 2 })
})

test('another kind of arrowhead is as large as the one before', () => {
  const { deck, slideId, element } = deckWith({ type: 'addLine', slideId: '', x1: 0, y1: 0, x2: 90, y2: 0 })
  const chosen = { slideId, elementIds: [element.id] }
  // Neither is the usual size, and the two differ from each other, so a value that was reset or
  // exchanged would be noticed.
  const size = { width: 'lg', length: 'sm' } as const
  deck.run({ type: 'updateElementLine', ...chosen, line: { tailEnd: { type: 'triangle', ...size } } })
  // The simpler action names just the kind of the arrowhead. Width and length belong to the same
  // end of the line and must be kept.
  deck.run({ type: 'updateElementStyle', ...chosen, lineTailEnd: 'stealth' })
  expect(deck.saved().model.slides[1]!.elements.at(-1)).toMatchObject({
    line: { tailEnd: { type: 'stealth', ...size } },
  })
})

test('a kiosk keeps the time after which its show starts again', () => {
  const made = Deck.create()
  made.run({ type: 'updateSlideShow', settings: { mode: 'kiosk' } })
  // The waiting time is added to the file, as the model has no field for it.
  const deck = made.rewritten({
    'ppt/presProps.xml': (xml) => xml.replace('<p:kiosk/>', '<p:kiosk restart="60000"/>'),
  })
  // Changes another setting of the show and states the same mode again. The kiosk is written anew
  // with this and must take its waiting time along.
  deck.run({ type: 'updateSlideShow', settings: { mode: 'kiosk', useTimings: false } })
  const saved = new TextDecoder().decode(readZip(deck.kernel.save()).get('ppt/presProps.xml')!.bytes())
  expect(saved).toContain('<p:kiosk restart="60000"/>')
})

test('links lead to slides that are new, too, and to those that came with theirs from another deck', () => {
  const deck = Deck.create()
  const [first, second] = deck.model.slides
  const elementIds = [first!.elements[0]!.id]
  // The link names its target by the id of the slide. It is turned into the path of the part,
  // which is what the file knows.
  const jump = { hyperlink: second!.id, hyperlinkAction: 'ppaction://hlinksldjump' } as const
  deck.run({ type: 'updateElementHyperlink', slideId: first!.id, elementIds, ...jump })
  const saved = deck.saved()
  const linkOf = (one: Deck, at: number) => one.model.slides[at]!.elements[0]!.hyperlink
  expect(linkOf(saved, 0)).toBe(saved.model.slides[1]!.path)
  const other = Deck.create().saved()
  // First both slides arrive together, then the one with the link alone. In a deck of two that
  // makes places 2 and 3 for the pair and 4 for the single one.
  other.run(
    { type: 'pasteSlides', slides: saved.model.slides },
    { type: 'pasteSlides', slides: [saved.model.slides[0]!] },
  )
  const pasted = other.saved()
  // In the pair the link leads to the slide that came along, and not to one of the same name that
  // was there before. Alone it has no target, and is taken away.
  expect([2, 4].map((at) => linkOf(pasted, at))).toEqual([pasted.model.slides[3]!.path, undefined])
  // A slide that is cut and pasted is still the one that others lead to, as the original of a copy is.
  const cut = saved.model.slides[1]!
  // A copy of a slide that is still there. Links keep to the original.
  saved.run({ type: 'pasteSlides', slides: [cut], fromThisDeck: true })
  expect(linkOf(saved, 0)).toBe(cut.path)
  // The same slide is deleted and pasted in one run, at the front. There is no original any more,
  // so the links go over to what was pasted.
  saved.run(
    { type: 'deleteSlide', slideId: cut.id },
    { type: 'pasteSlides', slides: [cut], index: 0, fromThisDeck: true },
  )
  const moved = saved.saved()
  // Other programs go by the number.
  expect(linkOf(moved, 1)).toBe('ppt/slides/slide1.xml')
  // The slide is first now and gets the first number, and the link has the same path. A link to
  // the old number would lead to the slide it stands on.
  expect(moved.model.slides[0]!.path).toBe('ppt/slides/slide1.xml')
})

test('a table that is read from the right keeps its direction', () => {
  const deck = Deck.create()
  const slideId = deck.model.slides[0]!.id
  // The direction is a property of the table and not of its cells or words. It has to come back
  // from the file as the same flag.
  deck.run(
    { type: 'addTable', slideId, id: 't', values: [['one', 'two']] },
    { type: 'updateTableStyle', slideId, elementId: 't', rightToLeft: true },
  )
  expect(deck.saved().model.slides[0]!.elements.at(-1)).toMatchObject({ type: 'table', rightToLeft: true })
})

test('the animation of a group goes with it', () => {
  const deck = Deck.create()
  const slideId = deck.model.slides[1]!.id
  // The ids are given beforehand, so that the expectation can name the group by its id.
  const elementIds = ['257.2', '257.3']
  deck.run(...elementIds.map((id) => ({ ...shape, slideId, id })))
  deck.run({ type: 'groupElements', slideId, elementIds, id: '257.9' })
  // The members are named, but they form a group. One animation is made for the whole, not one for
  // each member.
  deck.run({ type: 'addElementAnimation', slideId, elementIds, preset: 'fade' })
  expect(deck.saved().model.slides[1]!.animations).toMatchObject([{ targetElementId: '257.9' }])
  deck.run({ type: 'ungroupElements', slideId, elementIds })
  // The group is dissolved, and with it goes the target of the animation. Its members don't
  // inherit it.
  expect(deck.model.slides[1]!.animations).toBeUndefined()
})

/** Writes a text one level deeper on the slide, which takes on the layout. */
function writeDeeper(deck: Deck, layout: string) {
  // Levels count from zero, so level 1 is what the markup calls the second. The layout goes first,
  // as it brings the text place that is then written into.
  const slideId = '256'
  deck.run({ type: 'applySlideLayout', slideId, layout })
  const { id: elementId } = deck.element('text')
  deck.run(
    { type: 'rewriteSlideText', slideId, elementId, text: 'One' },
    { type: 'updateParagraphStyle', slideId, elementIds: [elementId], level: 1 },
  )
}

test('a deeper level is indented where the prompts of the layout aren’t', () => {
  const made = Deck.create().saved()
  const { id: layout } = made.model.layouts!.find(({ type }) => type === 'obj')!
  // Prompts for two levels, both without margin or indent. Such prompts say how they look
  // themselves and aren't a rule for what people write.
  const prompts = [0, 1].map((level) => `<a:p><a:pPr marL="0" lvl="${level}" indent="0"/><a:r><a:t>A</a:t></a:r></a:p>`)
  const deck = made.rewritten({
    // The id of a layout is the path of its part, so it serves as the key here.
    [layout]: (markup) => markup.replaceAll(/<a:p>.*?<\/a:p>/g, prompts.join('')),
  })
  writeDeeper(deck, layout)
  // The margin has to come from the level as the master defines it. More than 30 is asked for,
  // which the prompts with their zero would not give.
  for (const one of [deck, deck.saved()]) expect(one.element('text').paragraphs[0]!.marginLeft).toBeGreaterThan(30)
})

test('a deeper level looks as the layout says, also where its prompts don’t show that level', () => {
  const made = Deck.create().saved()
  const { id: layout } = made.model.layouts!.find(({ type }) => type === 'obj')!
  // The rule for the second level stands in the list style: a mark of its own and 33 points,
  // written in hundredths.
  const second = '<a:lvl2pPr marL="400000"><a:buChar char="§"/><a:defRPr sz="3300"/></a:lvl2pPr>'
  const deck = made.rewritten({
    // Empties the prompts and puts the rule into each list style, whether that was empty or not.
    // The level is then described in one place only.
    [layout]: (markup) =>
      markup
        .replaceAll(/<a:p>.*?<\/a:p>/g, '<a:p/>')
        .replaceAll(/<a:lstStyle(?:\/>|>.*?<\/a:lstStyle>)/g, `<a:lstStyle>${second}</a:lstStyle>`),
  })
  writeDeeper(deck, layout)
  for (const one of [deck, deck.saved()]) {
    const [line] = one.element('text').paragraphs
    expect([line!.bulletChar, line!.runs[0]!.fontSize]).toEqual(['§', 33])
  }
})

test('text that loses its format shows at once what it inherits, on every level of a list', () => {
  const deck = Deck.create().saved()
  const slideId = deck.model.slides[0]!.id
  const layout = deck.model.layouts!.find(({ type }) => type === 'obj')!.id
  deck.run({ type: 'applySlideLayout', slideId, layout })
  const { id: elementId } = deck.element('text')
  // The second line is on a deeper level and inherits another look than the first. Both have to
  // find their own again.
  deck.run(
    { type: 'rewriteSlideText', slideId, elementId, text: 'One\nTwo' },
    { type: 'updateParagraphStyle', slideId, elementIds: [elementId], level: 1, ranges: [{ paragraphIndex: 1 }] },
  )
  const opened = deck.saved()
  const target = { slideId, elementId: opened.element('text').id }
  const before = opened.element('text').paragraphs
  // One range for each line, over all three letters.
  const ranges = before.map((_, paragraphIndex) => ({ paragraphIndex, startOffset: 0, endOffset: 3 }))
  // Null takes a property away, in contrast to leaving it out, which would keep it.
  const plain = { fontSize: null, color: null, bold: null, fontFamily: null }
  opened.run({ type: 'updateTextRangeStyle', ...target, ranges, fontSize: 90, color: '#FF0000', fontFamily: 'Courier' })
  opened.run({ type: 'updateTextRangeStyle', ...target, ranges, ...plain })
  // The comparison comes before any saving. What is inherited must be looked up when the format is
  // removed, not when the file is next read.
  expect(opened.element('text').paragraphs).toEqual(before)
  expect(opened.saved().element('text').paragraphs).toEqual(before)
  const elementIds = [target.elementId]
  opened.run({ type: 'updateTextStyle', slideId, elementIds, fontSize: 90, color: 'theme:accent2' })
  opened.run({ type: 'updateTextStyle', slideId, elementIds, ...plain })
  // The other action works on the whole element and took its colour from the theme. It has to
  // leave as little behind.
  expect(opened.element('text').paragraphs).toEqual(before)
})

test('new slides show the footer of the slide before them', () => {
  const deck = Deck.create().saved()
  const { id: slideId } = deck.model.slides[0]!
  deck.run({ type: 'setSlideFooter', slideId, footerText: 'Harbour office', showSlideNumber: true })
  // The new slide is put behind the one with the footer and gets a layout that has places for
  // footers. Text and number are to be taken from its neighbour.
  deck.run({ type: 'createSlide', index: 1, layoutId: deck.model.layouts!.find(({ type }) => type === 'obj')!.id })
  const footers = deck
    .saved()
    .model.slides[1]!.elements.flatMap((element) =>
      element.type === 'text' && /ftr|sldNum|dt/.test(element.placeholder?.type ?? '')
        ? element.paragraphs.flatMap(({ runs }) => runs.map(({ text, fieldType }) => fieldType ?? text))
        : [],
    )
  expect(footers.toSorted()).toEqual(['Harbour office', 'slidenum'])
})

test('a slide whose number is a text of its own gets no second one', () => {
  const deck = Deck.create()
  const place = { x: 600, y: 500, width: 40, height: 20 }
  const paragraphs = [{ runs: [{ text: '7', fieldType: 'slidenum' }] }]
  // A plain text with a field for the number, not the placeholder that layouts have for it.
  const element = { id: 'number', type: 'text', ...place, paragraphs } as const
  deck.run({ type: 'pasteElements', slideId: '256', elements: [element] })
  // Counts the elements that mention the field anywhere, whatever kind they are.
  const numbersWith = (showSlideNumber: boolean) => {
    deck.run({ type: 'setSlideFooter', slideId: '256', showSlideNumber })
    return deck.model.slides[0]!.elements.filter((one) => JSON.stringify(one).includes('slidenum')).length
  }
  // When asked for, nothing is added since a number is already there. When it is unwanted, this
  // text goes too, and none is left.
  expect([true, false].map(numbersWith)).toEqual([1, 0])
})

test('new slides have the background that all others were given', () => {
  const made = Deck.create()
  const paint = (slideId: string) =>
    ({ type: 'updateSlideBackgroundFill', slideId, fill: { type: 'solid', color: '#0E2841' } }) as const
  const last = (deck: Deck) => deck.model.slides.at(-1)!.background
  made.run(paint('256'), { type: 'createSlide' })
  // One of two slides was painted, so the colour isn't that of the deck, and the new slide has
  // none.
  expect(last(made)).toBeUndefined()
  // The plain slide must go first, or it would be an exception. After the second slide is painted
  // too, all that are left agree.
  made.run({ type: 'deleteSlide', slideId: made.model.slides.at(-1)!.id }, paint('257'))
  for (const deck of [made, made.saved()]) {
    deck.run({ type: 'createSlide' })
    expect([deck, deck.saved()].map(last)).toEqual(['#0E2841', '#0E2841'])
  }
})

test('new texts and charts can be read on a slide that was made dark, charts also when it gets dark later', () => {
  const series = [{ name: 'Bees', values: [1, 2] }]
  const chart = { type: 'addChart', slideId: '256', categories: ['May', 'June'], series } as const
  const dark = { type: 'restyleDeck', slideIds: ['256'], background: '#111827', color: '#F9FAFB' } as const
  // In this deck the slide is dark before the box and the chart come. In the other one the chart
  // is there first.
  const after = Deck.create()
  after.run(dark, { type: 'addTextBox', slideId: '256', text: 'Bees' }, chart)
  const before = Deck.create()
  before.run(chart, dark)
  const [text, drawn] = after.saved().model.slides[0]!.elements.slice(-2)
  // New things choose their letters by the ground and become white. The colour that the slide was
  // given applies to what was on it at that time.
  expect(text).toMatchObject({ paragraphs: [{ runs: [{ color: '#FFFFFF' }] }] })
  expect(drawn).toMatchObject({ chart: { legend: { textStyle: { color: '#FFFFFF' } } } })
  // The chart that was there already takes the given colour in its legend, like the texts.
  expect(before.saved().model.slides[0]!.elements.at(-1)).toMatchObject({
    chart: { legend: { textStyle: { color: '#F9FAFB' } } },
  })
})

test('no series or slice of a new chart is white on white, where an accent of the theme is', () => {
  const deck = Deck.create()
  const chart = { type: 'addChart', slideId: '256', categories: ['May', 'June', 'July'] } as const
  const series = [1, 2, 3].map((value) => ({ values: [value, value, value] }))
  // The third accent is white. By plain counting the third series and the third slice would get it
  // and vanish on the slide.
  deck.run(
    { type: 'restyleDeck', theme: { colors: { accent3: 'FFFFFF' } } },
    { ...chart, series },
    { ...chart, series: series.slice(0, 1), chartType: 'pieChart' },
  )
  const { id: elementId } = deck.model.slides[0]!.elements.find((one) => one.type === 'chart')!
  // Six series now, twice as many as before. The data are replaced in the first chart, which is
  // the one with several series.
  deck.run({ type: 'replaceChartData', slideId: '256', elementId, series: [...series, ...series] })
  for (const one of [deck, deck.saved()]) {
    const [many, round] = one.model.slides[0]!.elements.flatMap((each) => (each.type === 'chart' ? each.chart! : []))
    for (const [parts, count] of [[many!.series, 6] as const, [round!.series[0]!.dataPoints!, 3] as const]) {
      const colors = new Set(parts.map(({ color }) => color))
      // All colours differ and none is white: six for the series and three for the slices. The
      // skipped accent mustn't be made up for by using another one twice.
      expect([colors.size, colors.has('#FFFFFF')]).toEqual([count, false])
    }
  }
})

test('a chart may have more series than a theme has colours', () => {
  const deck = Deck.create()
  const chart = { slideId: '256', categories: ['May'], series: Array.from({ length: 40 }, () => ({ values: [1] })) }
  deck.run({ type: 'addChart', ...chart, series: chart.series.slice(0, 36) })
  const { id: elementId } = deck.element('chart', 0)
  // Goes from 36 to 40 series, far more than the six accents. Colours have to be found for the new
  // ones without the list coming to an end.
  deck.run({ type: 'replaceChartData', ...chart, elementId })
  expect(deck.element('chart', 0).chart!.series).toHaveLength(40)
})

test('a chart that came with a white ground has dark letters, whatever the theme and the slide are', () => {
  // A chart with a white ground of its own and a legend that names no colour for its letters.
  const chartXml = newChartMarkup({ series: [{ values: [1, 2] }], legend: {}, chartFill: '#FFFFFF' })
  const pasted = { id: 'a', type: 'chart', x: 0, y: 0, width: 400, height: 300, chartXml }
  const paste = { type: 'pasteElements', slideId: '257', elements: [pasted] } as unknown as EditorAction
  const restyle = { type: 'restyleDeck', theme: { colors: { dk1: '12372A', lt1: 'F3F7F0', bg1: '12372A' } } } as const
  const ground = { type: 'updateSlideBackground', slideId: '257', background: '#111827', keepLegible: true } as const
  // The dark ground comes once from the theme and once from the slide, and each of them before and
  // after the chart.
  for (const actions of [
    [paste, restyle],
    [restyle, paste],
    [paste, ground],
    [ground, paste],
  ]) {
    const deck = Deck.create()
    deck.run(...actions)
    for (const one of [deck, deck.saved()]) {
      const { legend, chartFill } = one.element('chart', 1).chart!
      // Letters without a colour are taken as black. A colour that begins with 0 or 1 is dark,
      // which is all that the white ground asks for.
      expect([chartFill, legend!.textStyle!.color ?? '#000000']).toEqual(['#FFFFFF', expect.stringMatching(/^#[01]/)])
    }
  }
})

test('a chart of the newer kinds has light letters on a dark ground only', () => {
  // A waterfall chart in the newer format, which has a markup of its own and is read and written
  // by other ways than the older kinds.
  const chartXml =
    '<cx:chartSpace xmlns:cx="http://schemas.microsoft.com/office/drawing/2014/chartex" ' +
    'xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"><cx:chartData><cx:data id="0"><cx:numDim type="val">' +
    '<cx:lvl ptCount="1"><cx:pt idx="0">4</cx:pt></cx:lvl></cx:numDim></cx:data></cx:chartData><cx:chart><cx:plotArea>' +
    '<cx:plotAreaRegion><cx:series layoutId="waterfall"><cx:dataId val="0"/></cx:series></cx:plotAreaRegion>' +
    '</cx:plotArea></cx:chart></cx:chartSpace>'
  const pasted = { id: 'a', type: 'chart', x: 0, y: 0, width: 400, height: 300, chartXml }
  const made = Deck.create()
  made.run({ type: 'pasteElements', slideId: '257', elements: [pasted] } as unknown as EditorAction)
  const deck = made.saved()
  // Sets the ground of the slide and reads the colour of the axis letters, live and from the file.
  const lettersAfter = (background: string | null) => {
    deck.run({ type: 'updateSlideBackground', slideId: '257', background, keepLegible: true })
    return [deck, deck.saved()].map((one) => one.element('chart', 1).chart!.axes!.value!.textStyle!.color)
  }
  // White on the dark ground, and no colour at all once it is gone. The letters go back to having
  // none instead of being set to black.
  expect([lettersAfter('#12372A'), lettersAfter(null)]).toEqual([
    ['#FFFFFF', '#FFFFFF'],
    [undefined, undefined],
  ])
})

test('lines can be seen on a dark ground, and have their own colour again on a light one', () => {
  const made = Deck.create()
  const ends = { x1: 20, y1: 300, x2: 400, y2: 300 }
  made.run(
    { type: 'addLine', slideId: '256', ...ends },
    { type: 'addShape', slideId: '256', shapeType: 'rect', x: 20, y: 400, width: 90, height: 60 },
  )
  const elementIds = made.model.slides[0]!.elements.slice(-2).map(({ id }) => id)
  // The rectangle loses its fill, so nothing but its outline is seen, like the line. Both get the
  // same dark blue.
  made.run(
    { type: 'updateElementFill', slideId: '256', elementIds, fill: { type: 'none' } },
    { type: 'updateElementStyle', slideId: '256', elementIds, border: '#1F3864' },
  )
  // Gives the reopened deck along with the colours, so that a test can go on from the file.
  const linesOn = (deck: Deck, background: string) => {
    deck.run({ type: 'updateSlideBackground', slideId: '256', background, keepLegible: true })
    const saved = deck.saved()
    return [saved, saved.model.slides[0]!.elements.slice(-2).map((one) => 'line' in one && one.line?.color)] as const
  }
  const [dark, onDark] = linesOn(made, '#111827')
  expect(onDark).toEqual(['#FFFFFF', '#FFFFFF'])
  // Starts from the saved deck. The dark blue must have been kept in the file while the white one
  // was shown.
  expect(linesOn(dark, '#FFFFFF')[1]).toEqual(['#1F3864', '#1F3864'])
  // The usual blue of themes is pale, and meant so.
  made.run({ type: 'updateElementStyle', slideId: '256', elementIds, border: '#5B9BD5' })
  // A pale line on white is left alone, since nothing has been hidden by the change of the ground.
  expect(linesOn(made, '#FFFFFF')[1]).toEqual(['#5B9BD5', '#5B9BD5'])
  made.run({ type: 'updateElementStyle', slideId: '256', elementIds, border: 'theme:accent1' })
  // The same for an accent: it becomes paler with the theme, and the lines follow it without being
  // corrected.
  made.run({ type: 'restyleDeck', theme: { colors: { accent1: '9BD3DD' } } })
  expect(linesOn(made, '#FFFFFF')[1]).toEqual(['#9BD3DD', '#9BD3DD'])
  // Somebody's red and blue arrows mean something, and are seen on dark green.
  for (const border of ['#FF0000', '#0070C0']) {
    // Each round begins on white again, so that the colour isn't judged against the dark ground of
    // the round before.
    made.run({ type: 'updateSlideBackground', slideId: '256', background: '#FFFFFF' })
    made.run({ type: 'updateElementStyle', slideId: '256', elementIds, border })
    expect(linesOn(made, '#12372A')[1]).toEqual([border, border])
  }
})

test('lines and cells from a white page can be seen on a dark slide', () => {
  const deck = Deck.create()
  const slideId = '256'
  const place = { x: 20, y: 300, width: 90, height: 60 }
  const shape = { type: 'shape', ...place, shapeType: 'line', line: { color: '#000000', width: 1 } }
  // The slide is dark before anything arrives. The line was black on its white page, and the table
  // has one cell with a light fill and one without any.
  deck.run(
    { type: 'updateSlideBackground', slideId, background: '#111827' },
    { type: 'pasteElements', slideId, elements: [{ ...shape, id: 'a' }], keepLegible: true } as unknown as EditorAction,
    {
      type: 'addTable',
      slideId,
      cells: [[{ fill: '#DEEAF6' }], [{ fill: 'none', text: [{ runs: [{ text: 'Gas' }] }] }]],
    },
  )
  const [line, table] = deck.saved().model.slides[0]!.elements.slice(-2)
  expect(line).toMatchObject({ line: { color: '#FFFFFF' } })
  // The cell without a fill shows the slide, so its letters turn white. The first row is only
  // asked to exist.
  expect(table).toMatchObject({ rows: [{}, { cells: [{ text: [{ runs: [{ text: 'Gas', color: '#FFFFFF' }] }] }] }] })
})

test('a red frame on a blue area stays red in another theme and presentation', () => {
  const made = Deck.create()
  const [slideId, area, frame] = ['256', '256.8', '256.9']
  const place = { shapeType: 'rect', x: 20, y: 300, width: 300, height: 60 }
  // Two rectangles on the same spot: the lower one is filled with the accent and the upper one is
  // nothing but a red frame. What lies behind the frame is therefore the area and not the slide.
  made.run(
    { type: 'addShape', slideId, id: area, ...place },
    { type: 'addShape', slideId, id: frame, ...place },
    { type: 'updateElementStyle', slideId, elementIds: [area], fill: 'theme:accent1' },
    { type: 'updateElementFill', slideId, elementIds: [frame], fill: { type: 'none' } },
    { type: 'updateElementStyle', slideId, elementIds: [frame], border: '#FF0000' },
    { type: 'restyleDeck', theme: { colors: { accent1: 'B8CCE4' } } },
  )
  made.run({ type: 'restyleDeck', theme: { colors: { accent1: 'BDD7EE' } } })
  // The accent changes between pale blues, the last time with the wish to keep all legible. The
  // frame is seen on them as well as before.
  made.run({ type: 'restyleDeck', theme: { colors: { accent1: 'B8CCE4' } }, keepLegible: true })
  made.run({ type: 'pasteSlides', slides: made.model.slides.slice(0, 1), index: 0, keepLegible: true })
  const slides = made.model.slides.slice(0, 2)
  // The pasted slide and its original both end with the frame. The second must not be changed by
  // the paste either.
  const colors = slides.map(({ elements }) => elements.at(-1)).map((one) => one && 'line' in one && one.line?.color)
  expect(colors).toEqual(['#FF0000', '#FF0000'])
})

test('letters and charts can be read on another ground, those in filled boxes stay, and so do hidden ones', () => {
  const made = Deck.create()
  const slideId = '256'
  const box = { type: 'addTextBox', slideId, width: 200, height: 40, x: 20 } as const
  // The boxes end up as three cases: light letters on the dark slide, light ones in a box with a
  // fill of its own, and dark ones that can't be seen there.
  made.run(
    { ...box, id: '256.20', text: 'Bees', y: 400 },
    { ...box, id: '256.21', text: 'Honey', y: 500 },
    { ...box, id: '256.22', text: 'Wax', y: 600 },
    { type: 'addChart', slideId, categories: ['May'], series: [{ name: 'Bees', values: [1] }] },
    { type: 'restyleDeck', slideIds: [slideId], background: '#111827', color: '#F9FAFB' },
    { type: 'updateElementFill', slideId, elementIds: ['256.21'], fill: { type: 'solid', color: '#204060' } },
    { type: 'updateTextStyle', slideId, elementIds: ['256.22'], color: '#101010' },
  )
  const deck = made.saved()
  const looks = () => {
    const { elements } = deck.saved().model.slides[0]!
    // The last four elements are the boxes and the chart, and the chart gives nothing here. The
    // colour of its legend is put behind those of the texts.
    const texts = elements.slice(-4).flatMap((one) => (one.type === 'text' ? one.paragraphs[0]!.runs[0]!.color : []))
    return [...texts, deck.element('chart', 0).chart!.legend!.textStyle!.color]
  }
  const fill = (color: string) => ({ type: 'solid', color }) as const
  deck.run({ type: 'updateSlideBackgroundFill', slideId, fill: fill('#FAF3E7'), keepLegible: true })
  // On the light ground the first box turns black. The filled one keeps its colour as its own
  // ground didn't change, the dark words can be read now, and the chart needs no colour of its
  // own.
  expect(looks()).toEqual(['#000000', '#F9FAFB', '#101010', undefined])
  deck.run({ type: 'updateSlideBackgroundFill', slideId, fill: fill('#12372A'), keepLegible: true })
  // A colour that can be read again comes back.
  expect(looks()).toEqual(['#F9FAFB', '#F9FAFB', '#FFFFFF', '#FFFFFF'])
  deck.run(
    { type: 'updateSlideBackground', slideId, background: null, keepLegible: true },
    {
      type: 'restyleDeck',
      theme: { colors: { dk1: 'F3F7F0', lt1: '12372A', bg1: '12372A', tx1: 'F3F7F0' } },
      keepLegible: true,
    },
  )
  // The ground comes from the theme now. Letters with a readable colour of their own keep it,
  // while those that had been made white take the light colour of the theme.
  expect(looks()).toEqual(['#F9FAFB', '#F9FAFB', '#F3F7F0', '#F3F7F0'])
})

test('words at the dark end of a gradient are light, whatever its middle is', () => {
  const deck = Deck.create()
  const [slideId, id] = ['256', '256.40']
  const stops = [
    { position: 0, color: '#8064A2' },
    { position: 100, color: '#FFFFFF' },
  ]
  const fill = { type: 'gradient', gradient: { type: 'linear', angle: 180, stops } } as const
  // The box has a gradient with a dark and a white end. The theme changes afterwards, which makes
  // the letters be judged again.
  deck.run(
    { type: 'addTextBox', slideId, id, text: 'Bees', width: 200, height: 300, x: 20, y: 200 },
    { type: 'updateElementFill', slideId, elementIds: [id], fill },
    { type: 'restyleDeck', theme: { colors: { dk1: '4A3624', lt1: 'FAF3E7' } }, keepLegible: true },
  )
  const box = deck.saved().model.slides[0]!.elements.at(-1)
  // The letters have the light colour of the new theme. For a ground made of several colours, the
  // one behind the words decides.
  expect(box).toMatchObject({ paragraphs: [{ runs: [{ text: 'Bees', color: '#FAF3E7' }] }] })
})

test('letters in a colour of their own can be read in a theme with another ground', () => {
  const deck = Deck.create().saved()
  const target = { slideId: '256', elementId: deck.element('text').id }
  const colorOf = () => deck.saved().element('text').paragraphs[0]!.runs[0]!.color
  // Gives the theme a dark, a light and a ground colour. The ground is one of the two, which makes
  // the theme a light or a dark one.
  const inTheme = (dk1: string, lt1: string, bg1: string) =>
    deck.run({ type: 'restyleDeck', theme: { colors: { dk1, lt1, bg1 } }, keepLegible: true })
  deck.run({ type: 'rewriteSlideText', ...target, text: 'Bees' })
  deck.run({ type: 'restyleDeck', slideIds: ['256'], color: '#4A3624' })
  inTheme('4A3624', 'FAF3E7', 'FAF3E7')
  // In a theme of the same brown the fixed colour can be read and is left alone.
  expect(colorOf()).toBe('#4A3624')
  inTheme('12372A', 'F3F7F0', '12372A')
  // On green it can't, and the light colour of the theme is shown. The brown is remembered and
  // returns with the next light ground.
  expect(colorOf()).toBe('#F3F7F0')
  inTheme('4A3624', 'FAF3E7', 'FAF3E7')
  expect(colorOf()).toBe('#4A3624')
  // A box that stays white keeps dark letters.
  const [slideId, id] = ['256', '256.40']
  // A white box with letters in the text colour of the theme. They stand on white whatever the
  // theme is.
  deck.run(
    { type: 'addTextBox', slideId, id, text: 'Honey', width: 200, height: 40, x: 20, y: 600 },
    { type: 'updateElementFill', slideId, elementIds: [id], fill: { type: 'solid', color: '#FFFFFF' } },
    { type: 'updateTextStyle', slideId, elementIds: [id], color: 'theme:tx1' },
  )
  inTheme('12372A', 'F3F7F0', '12372A')
  // In the dark theme the text colour is light, but the letters take the dark one because of the
  // box. This is the later text, as it is the last on the slide.
  expect(colorOf()).toBe('#12372A')
})

test('words in an accent of the theme take that of another one, unless it is too pale to be read', () => {
  const deck = Deck.create().saved()
  const elementIds = [deck.element('text').id]
  const colorOf = () => deck.saved().element('text').paragraphs[0]!.runs[0]!.color
  deck.run({ type: 'rewriteSlideText', slideId: '256', elementId: elementIds[0]!, text: 'Bees' })
  deck.run({ type: 'updateTextStyle', slideId: '256', elementIds, color: 'theme:accent2' })
  // The second accent is too pale for the light slide and is shown as black. The third one is
  // readable again, and the words take it: they still refer to the accent and weren't fixed to
  // black.
  for (const [accent2, color] of [
    ['ED7D31', '#ED7D31'],
    ['FFE699', '#000000'],
    ['5B9BD5', '#5B9BD5'],
  ] as const) {
    deck.run({ type: 'restyleDeck', theme: { colors: { accent2 } }, keepLegible: true })
    expect(colorOf()).toBe(color)
  }
})

test('letters on a dark picture behind a slide stay light in themes with another ground', () => {
  const deck = Deck.create().saved()
  // A picture of a single dark pixel. Its colour is known exactly, so it can be told whether the
  // picture was looked at.
  const picture = toDataUrl(encodePng(Uint8Array.of(20, 20, 60, 255), 1, 1), 'image/png')
  const target = { slideId: '256', elementId: deck.element('text').id }
  const colorOf = () => deck.saved().element('text').paragraphs[0]!.runs[0]!.color
  const inTheme = (dk1: string, lt1: string, bg1: string) =>
    deck.run({ type: 'restyleDeck', theme: { colors: { dk1, lt1, bg1 } }, keepLegible: true })
  // The letters have the ground colour of the theme, which is light at first. The picture comes
  // last and hides the ground.
  deck.run(
    { type: 'rewriteSlideText', ...target, text: 'Bees' },
    { type: 'updateTextStyle', slideId: '256', elementIds: [target.elementId], color: 'theme:bg1' },
    { type: 'updateSlideBackgroundFill', slideId: '256', fill: { type: 'image', image: { src: picture } } },
  )
  inTheme('12372A', 'F3F7F0', '12372A')
  // In this theme the ground colour is dark and would vanish on the picture. The light colour
  // takes its place.
  expect(colorOf()).toBe('#F3F7F0')
  inTheme('4A3624', 'FAF3E7', 'FAF3E7')
  // With a light ground colour the reference can be taken as it is again.
  expect(colorOf()).toBe('#FAF3E7')
})

test('letters are dark or light as a photo is at their place', () => {
  const deck = Deck.create()
  const slideId = '257'
  const { width } = deck.model.slideSize
  const half = { type: 'addTextBox', slideId, text: 'Bees', y: 200, width: 100, height: 40 } as const
  // One box near the left edge and one near the right, each within its half of the slide.
  deck.run({ ...half, x: 50 }, { ...half, x: width - 150 })
  // A picture of two pixels, dark on the left and light on the right, stretched over the slide. An
  // average over the whole would give both boxes the same letters.
  const src = toDataUrl(encodePng(Uint8Array.of(10, 30, 20, 255, 240, 250, 245, 255), 2, 1), 'image/png')
  deck.run({ type: 'updateSlideBackgroundFill', slideId, fill: { type: 'image', image: { src } }, keepLegible: true })
  // Leaves out the places of the layout, so that just the two new boxes are compared.
  const texts = deck.model.slides[1]!.elements.filter((one) => one.type === 'text' && !one.placeholder)
  const colors = texts.map((one) => one.type === 'text' && one.paragraphs[0]!.runs[0]!.color)
  expect(colors).toEqual(['#FFFFFF', '#000000'])
})

test('texts, tables and charts have the colours they had once a ground that hid them is gone, also after saving', () => {
  const made = Deck.create()
  const slideId = '256'
  const elementId = made.element('text').id
  made.run(
    { type: 'rewriteSlideText', slideId, elementId, text: 'Bees' },
    { type: 'updateTextStyle', slideId, elementIds: [elementId], color: 'theme:accent1+lumMod50' },
    { ...table, slideId },
    { ...chart, slideId },
  )
  const deck = made.saved()
  const looks = (one: Deck) => one.model.slides[0]!.elements
  const colorOf = (one: Deck) => one.element('text').paragraphs[0]!.runs[0]!.color
  const before = looks(deck)
  const { layoutId } = deck.model.slides[0]!
  const ground = (background: string | null) =>
    ({ type: 'updateSlideLayout', layoutId: layoutId!, background, keepLegible: true }) as const
  // Two dark grounds follow each other in one run. After the first the letters are white, and the
  // second must not take this white for the colour to be remembered.
  deck.run(ground('#12372A'), ground('#301010'))
  const saved = deck.saved()
  expect([deck, saved].map(colorOf)).toEqual(['#FFFFFF', '#FFFFFF'])
  // Some programs take every fill in the properties of letters for theirs.
  const parts = [...readZip(deck.kernel.save())].map(([, part]) => new TextDecoder().decode(part.bytes()))
  // What is remembered lies in an extension of the letter properties. No extension may begin with
  // a fill, as a program that looks for fills there would use it.
  expect(parts.filter((markup) => /<a:ext uri="[^"]*">\s*<a:\w+Fill/.test(markup))).toEqual([])
  for (const one of [deck, saved]) {
    one.run(ground(null))
    // All elements are as before the change, to the last field. That holds for the live deck and
    // for the one that knew the old colours from the file only.
    expect(looks(one.saved())).toEqual(before)
  }
})

test('on a master whose ground stays light, texts stay dark in a dark theme, without a colour of their own', () => {
  // The master has a fixed ground that doesn't come from the theme, so it stays light when the
  // theme turns dark.
  const deck = Deck.create().rewritten({
    'ppt/slideMasters/slideMaster1.xml': (markup) =>
      markup.replace(
        /<p:bg>.*?<\/p:bg>/s,
        '<p:bg><p:bgPr><a:solidFill><a:srgbClr val="EEEEFF"/></a:solidFill><a:effectLst/></p:bgPr></p:bg>',
      ),
  })
  const target = { slideId: '256', elementId: deck.element('text').id }
  const colors = { dk1: '12372A', lt1: 'F3F7F0', bg1: '12372A' }
  deck.run(
    { type: 'rewriteSlideText', ...target, text: 'Bees' },
    { type: 'restyleDeck', theme: { colors }, keepLegible: true },
  )
  for (const one of [deck, deck.saved()]) {
    // The dark colour is shown, and yet the reference is still the text colour of the theme. The
    // master has to change what that name means for it, instead of fixing a colour in the words.
    expect(one.element('text').paragraphs[0]!.runs[0]).toMatchObject({
      color: '#12372A',
      themeRefs: { color: 'theme:tx1' },
    })
  }
})

test('what comes from a layout can be read on slides with a ground of their own', () => {
  const deck = Deck.create().saved()
  const fill = { type: 'solid', color: '#12372A' } as const
  for (const { id: slideId } of deck.model.slides) deck.run({ type: 'updateSlideBackgroundFill', slideId, fill })
  const layoutId = deck.model.layouts!.find(({ type }) => type === 'obj')!.id
  // A new slide and one that gets another layout: both receive places from a layout that is made
  // for a light ground. The new slide has the dark ground that all others have.
  deck.run(
    { type: 'createSlide', id: '300', layoutId },
    { type: 'applyDeckLayout', slideId: '257', layoutId, reconcile: true },
  )
  const { slides } = deck.saved().model
  const texts = [...slides[1]!.elements, ...slides[2]!.elements] as PptxTextElement[]
  // Empty places have no run, and the look for what will be typed stands at the end of the
  // paragraph. Without this, nothing would be compared for them.
  const styles = texts.flatMap(({ paragraphs }) => paragraphs.map(({ runs, endRunStyle }) => runs[0] ?? endRunStyle))
  expect(styles.map((style) => style?.color)).toEqual(['#FFFFFF', '#FFFFFF', '#FFFFFF', '#FFFFFF'])
})

test.each([
  ['a title on a dark picture', Uint8Array.of(20, 20, 60, 255), 'title'],
  ['a footer on a red picture', Uint8Array.of(200, 40, 30, 255), 'ftr'],
])('%s can be read when it comes after the picture', (_, pixel, type) => {
  const deck = Deck.create().saved()
  const slideId = '257'
  const src = toDataUrl(encodePng(pixel, 1, 1), 'image/png')
  const layoutId = deck.model.layouts!.find((one) => one.type === 'obj')!.id
  // The picture is there first. Title and footer come from the layout with its dark letters and
  // meet the picture only then.
  deck.run(
    { type: 'updateSlideBackgroundFill', slideId, fill: { type: 'image', image: { src } } },
    { type: 'applyDeckLayout', slideId, layoutId, reconcile: true },
    { type: 'setSlideFooter', slideId, footerText: 'Bees' },
  )
  const text = deck.saved().model.slides[1]!.elements.find(({ placeholder }) => placeholder?.type === type)
  const [line] = (text as PptxTextElement).paragraphs
  // The title is empty and shows the look for future words, while the footer has a run. White is
  // expected on the dark blue as on the red.
  expect((line!.runs[0] ?? line!.endRunStyle)?.color).toBe('#FFFFFF')
})

test('a title beside a light drawing below its wide box can be read in a dark theme', () => {
  const deck = Deck.create()
  // The cloud covers 400 to 560 from the left, and the box of the title, from 20 to 920, runs over
  // it. The short word ends long before the cloud.
  const cloud = { x: 400, y: 300, width: 160, height: 100, fill: '#FFFFFF' }
  deck.run(
    { type: 'addShape', slideId: '257', shapeType: 'cloud', ...cloud },
    { type: 'addTextBox', slideId: '257', id: '257.40', text: 'Bees', x: 20, y: 320, width: 900, height: 60 },
    { type: 'restyleDeck', theme: { colors: { dk1: 'F3F7F0', lt1: '12372A', bg1: '12372A', tx1: 'F3F7F0' } } },
  )
  const title = deck.saved().model.slides[1]!.elements.at(-1) as PptxTextElement
  // The letters are judged by where they are and not by their box. If the white cloud counted,
  // they would be made dark and be lost on the slide.
  expect(title.paragraphs[0]!.runs[0]!.color).toBe('#F3F7F0')
})

test.each([
  ['dark brown', '#783A10', '#FFFFFF'],
  ['orange', '#E07B2F', '#000000'],
])('letters on %s can be read', (_, background, color) => {
  const deck = Deck.create()
  const { id: elementId } = deck.element('text')
  // The ground is set after the words, with the wish to keep them legible. Brown and orange lie on
  // different sides of the point where black becomes the better choice.
  deck.run(
    { type: 'rewriteSlideText', slideId: '256', elementId, text: 'Bread' },
    { type: 'updateSlideBackground', slideId: '256', background, keepLegible: true },
  )
  expect(deck.element('text').paragraphs[0]!.runs[0]!.color).toBe(color)
})

test('bullets with a colour of their own can be seen on a dark ground, and have it back on a light one', () => {
  const made = Deck.create()
  const [slideId, id] = ['257', '257.40']
  // The dots have a colour of their own while the words beside them have the usual one. They have
  // to be judged separately.
  made.run(
    { type: 'addTextBox', slideId, id, text: 'Bees', width: 300, height: 60 },
    { type: 'updateParagraphStyle', slideId, elementIds: [id], bullet: true, bulletColor: '#102060' },
  )
  const deck = made.saved()
  const bullet = (one: Deck) => (one.model.slides[1]!.elements.at(-1) as PptxTextElement).paragraphs[0]!
  const before = bullet(deck)
  const ground = (background: string | null) =>
    deck.run({ type: 'updateSlideBackground', slideId, background, keepLegible: true })
  ground('#12372A')
  expect([deck, deck.saved()].map((one) => bullet(one).bulletColor)).toEqual(['#FFFFFF', '#FFFFFF'])
  ground(null)
  // The whole paragraph is compared, so neither a white dot nor a trace of the remembered colour
  // may remain on it.
  expect([deck, deck.saved()].map(bullet)).toEqual([before, before])
})

/**
 * Ends with the closing tag of the shape tree, as it takes the place of that tag in the layout.
 */
const layoutText = (color: string) =>
  '<p:sp><p:nvSpPr><p:cNvPr id="90" name="Motto"/><p:cNvSpPr txBox="1"/><p:nvPr/></p:nvSpPr><p:spPr><a:xfrm><a:off x="0" ' +
  'y="0"/><a:ext cx="2000000" cy="400000"/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom></p:spPr><p:txBody>' +
  `<a:bodyPr/><a:p><a:r><a:rPr lang="en-GB"><a:solidFill><a:srgbClr val="${color}"/></a:solidFill></a:rPr>` +
  '<a:t>Honey</a:t></a:r></a:p></p:txBody></p:sp></p:spTree>'

test('words that a layout has on all its slides can be read on its dark ground and in a dark theme', () => {
  const deck = Deck.create().rewritten({
    'ppt/slideLayouts/slideLayout1.xml': (markup) => markup.replace('</p:spTree>', layoutText('101010')),
  })
  const { layoutId } = deck.model.slides[0]!
  // Reads the colour in two places: on the slide, which shows the words of its layout, and in the
  // layout itself. They have to agree, or slide and layout view would differ.
  const colors = (one: Deck) =>
    [one.model.slides[0]!.elements, one.model.layouts!.find(({ id }) => id === layoutId)!.elements].map((elements) => {
      const motto = elements.find(({ name }) => name === 'Motto') as PptxTextElement
      return motto.paragraphs[0]!.runs[0]!.color
    })
  const ground = (background: string | null) =>
    deck.run({ type: 'updateSlideLayout', layoutId: layoutId!, background, keepLegible: true })
  const theme = (dk1: string, lt1: string) =>
    deck.run({ type: 'restyleDeck', theme: { colors: { dk1, lt1, tx1: dk1, bg1: lt1 } }, keepLegible: true })
  // A dark ground and back, then a dark theme and back. The steps build on one another, so what is
  // left over from one would disturb the next.
  const steps = [
    () => ground('#12372A'),
    () => ground(null),
    () => theme('F3F7F0', '12372A'),
    () => theme('101010', 'FFFFFF'),
  ]
  const seen = steps.map((step) => {
    step()
    // After each step the file must show the same as the live deck. It is asked for within the
    // steps, since a later step could cover a difference.
    expect(colors(deck.saved())).toEqual(colors(deck))
    return colors(deck)
  })
  // White on the fixed dark ground, but the light colour of the theme in the dark theme. In
  // between and at the end the words have the colour from the markup.
  expect(seen).toEqual(['#FFFFFF', '#101010', '#F3F7F0', '#101010'].map((color) => [color, color]))
})

test('what is written on a new slide can be read on a panel of its layout that stayed light in a dark theme', () => {
  // A panel as large as the slide, in a fixed light grey, so it doesn't go dark with the theme.
  const panel =
    '<p:sp><p:nvSpPr><p:cNvPr id="91" name="Panel"/><p:cNvSpPr/><p:nvPr/></p:nvSpPr><p:spPr><a:xfrm><a:off x="0" y="0"/>' +
    '<a:ext cx="12192000" cy="6858000"/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom><a:solidFill>' +
    '<a:srgbClr val="F4F4F4"/></a:solidFill></p:spPr></p:sp>'
  // The panel is put right behind the head of the shape tree. It thus lies beneath the places and
  // is the ground for all that is written there.
  const deck = Deck.create().rewritten({
    'ppt/slideLayouts/slideLayout2.xml': (markup) => markup.replace(/<p:grpSpPr\/>|<\/p:grpSpPr>/, `$&${panel}`),
  })
  const layoutId = deck.model.layouts!.find(({ elements }) => elements.some(({ name }) => name === 'Panel'))!.id
  const theme = { colors: { dk1: 'F9FAFB', lt1: '111827', tx1: 'F9FAFB', bg1: '111827' } }
  deck.run({ type: 'restyleDeck', theme, keepLegible: true }, { type: 'createSlide', id: '300', layoutId })
  const places = deck.model.slides.find(({ id }) => id === '300')!.elements.filter(({ placeholder }) => placeholder)
  const text = 'Bees'
  // Fills each place that came with the slide and adds a free box. The two kinds find out about
  // the panel by different ways.
  deck.run(...places.map(({ id }) => ({ type: 'rewriteSlideText', slideId: '300', elementId: id, text }) as const), {
    type: 'addTextBox',
    slideId: '300',
    text,
  })
  const { elements } = deck.saved().model.slides.find(({ id }) => id === '300')!
  const letters = elements.flatMap((one) => (one.type === 'text' ? one.paragraphs.flatMap(({ runs }) => runs) : []))
  // One colour in all places, the dark one of this theme. By the theme alone light letters would
  // be right, and they would vanish on the panel.
  expect(new Set(letters.map(({ color }) => color))).toEqual(new Set(['#111827']))
  deck.run({ ...chart, slideId: '300' })
  const drawn = deck
    .saved()
    .model.slides.find(({ id }) => id === '300')!
    .elements.at(-1)
  expect(drawn).toMatchObject({ chart: { legend: { textStyle: { color: '#111827' } } } })
})

test('texts can be read on the dark ground of their layout, also new ones, in another theme and back on a light one', () => {
  const deck = Deck.create().saved()
  const layoutOf = (kind: string) => deck.model.layouts!.find(({ type }) => type === kind)!.id
  const [obj, titleOnly] = ['obj', 'titleOnly'].map(layoutOf)
  // Takes the colour of the first run of each text that has words. Empty places give nothing.
  const lettersOf = (slide: number) => {
    const { elements } = deck.saved().model.slides[slide]!
    const texts = elements.flatMap((one) => (one.type === 'text' && one.paragraphs[0]!.runs[0]) || [])
    return texts.map(({ color }) => color)
  }
  const write = (slide: number) => {
    const { id: slideId, elements } = deck.model.slides[slide]!
    deck.run({ type: 'rewriteSlideText', slideId, elementId: elements[0]!.id, text: 'Bees' })
  }
  deck.run({ type: 'applyDeckLayout', slideId: '257', layoutId: obj!, reconcile: true })
  write(1)
  // The ground of the layout, a new slide and a box on it in one run. What was there has to be
  // recoloured, and what comes later must find the dark ground.
  deck.run(
    { type: 'updateSlideLayout', layoutId: obj!, background: '#12372A', keepLegible: true },
    { type: 'createSlide', id: '300', layoutId: obj! },
    { type: 'addTextBox', slideId: '300', text: 'Honey' },
  )
  write(2)
  expect([lettersOf(1), lettersOf(2)]).toEqual([['#FFFFFF'], ['#FFFFFF', '#FFFFFF']])
  const colors = { dk1: '0F3D56', lt1: 'EAF4F8', bg1: 'EAF4F8' }
  // The theme is light but the layout stays dark. The letters go from white to the light colour of
  // the new theme and not to its text colour.
  deck.run({ type: 'restyleDeck', theme: { colors }, keepLegible: true })
  expect([lettersOf(1), lettersOf(2)]).toEqual([['#EAF4F8'], ['#EAF4F8', '#EAF4F8']])
  // The one slide leaves the dark layout, and for the other the layout loses its ground. Both ways
  // lead back to the dark text colour of the theme.
  deck.run({ type: 'applyDeckLayout', slideId: '257', layoutId: titleOnly!, reconcile: true })
  deck.run({ type: 'updateSlideLayout', layoutId: obj!, background: null, keepLegible: true })
  expect([lettersOf(1), lettersOf(2)]).toEqual([['#0F3D56'], ['#0F3D56', '#0F3D56']])
})

test('words beside the shapes of a diagram can be read on a slide that was made dark, before or after', () => {
  const items = [{ text: 'Bees' }, { text: 'Honey' }]
  const art = { type: 'addSmartArt', slideId: '256', layout: 'LinedList', items } as const
  const dark = { type: 'restyleDeck', slideIds: ['256'], background: '#12372A', color: '#F3F7F0' } as const
  // The diagram on a light slide for comparison, then one added to a dark slide, and one that was
  // there before it turned dark.
  const decks = [[art], [dark, art], [art, dark]].map((actions) => {
    const deck = Deck.create()
    deck.run(...actions)
    return deck.saved()
  })
  const letters = decks.map((deck) => {
    const { diagramDrawingElements: shapes = [] } = deck.element('diagram', 0)
    const texts = shapes.flatMap((one) => (one.type === 'text' ? one.paragraphs : []))
    return new Set(texts.flatMap(({ runs }) => runs.map(({ color }) => color)))
  })
  // On the dark slide the words are white in both orders. The colour that the slide was given for
  // its letters isn't taken over by the diagram.
  expect(letters).toEqual(['#000000', '#FFFFFF', '#FFFFFF'].map((color) => new Set([color])))
})

test('texts go to the places of another layout with the look that they were given, until they are reset', () => {
  const deck = Deck.create().saved()
  const layoutOf = (wanted: string) => deck.model.layouts!.find(({ type }) => type === wanted)!.id
  const { id: slideId, elements } = deck.model.slides[0]!
  const target = { slideId, elementIds: [elements[0]!.id] }
  // A colour and a description are given by hand, while size and width are those of the layout.
  // Only the first two should go along.
  deck.run(
    { type: 'rewriteSlideText', slideId, elementId: elements[0]!.id, text: 'Harbour' },
    { type: 'updateTextStyle', ...target, color: '#FF0000' },
    { type: 'updateElementMetadata', ...target, description: 'The name of the place' },
  )
  const title = (one = deck) => {
    const { paragraphs, description, width } = one.model.slides[0]!.elements[0] as PptxTextElement
    const { color, fontSize } = paragraphs[0]!.runs[0]!
    return { color, fontSize, description, width }
  }
  const before = title()
  deck.run({ type: 'applySlideLayout', slideId, layout: layoutOf('obj') })
  const chosen = title()
  expect(chosen).toMatchObject({ color: '#FF0000', description: 'The name of the place' })
  // Size and width are those of the other layout. Had they been taken for choices of the user,
  // they would have stayed.
  expect(chosen.fontSize).not.toBe(before.fontSize)
  expect(chosen.width).not.toBe(before.width)
  expect(title(deck.saved())).toEqual(chosen)
  deck.run({ type: 'applyDeckLayout', slideId, layoutId: layoutOf('obj'), reconcile: true })
  // The reset takes the colour back to what the layout has. The description is content, not look,
  // and is kept.
  expect(title()).toEqual({ ...chosen, color: '#000000' })
})

test('lower points keep the look of their level when a slide is reset, though its layout shows the first one only', () => {
  // Finds the prompts of the lower levels. The expression can't run past the start of another
  // paragraph, so the prompt of the first level isn't swallowed along with them.
  const prompt = /<a:p>(?:(?!<a:p>)[^])*?lvl="[1-4]"[^]*?<\/a:p>/g
  const deck = Deck.create().rewritten({ 'ppt/slideLayouts/slideLayout2.xml': (text) => text.replace(prompt, '') })
  const layout = deck.model.layouts!.find(({ type }) => type === 'obj')!
  // Makes sure that a single prompt is left, and that the lower levels can't be learned from
  // there.
  expect(layout.elements[1]).toMatchObject({ paragraphs: [{}] })
  const { id: slideId } = deck.model.slides[0]!
  deck.run({ type: 'applySlideLayout', slideId, layout: layout.id })
  const { id: elementId } = deck.model.slides[0]!.elements[1]!
  deck.run({ type: 'rewriteSlideText', slideId, elementId, text: 'Harbour' })
  const point = () => {
    const [{ level, marginLeft, indent, runs }] = (deck.model.slides[0]!.elements[1] as PptxTextElement)
      .paragraphs as any
    return { level, marginLeft, indent, size: runs[0].fontSize }
  }
  const first = point()
  deck.run({ type: 'updateParagraphStyle', slideId, elementIds: [elementId], level: 1 })
  const before = point()
  // The lower level does look different. Without that, keeping its look and falling back to the
  // first level would come to the same.
  expect(before.size).toBeLessThan(first.size)
  deck.run({ type: 'applyDeckLayout', slideId, layoutId: layout.id, reconcile: true })
  // The reset has to take margin, indent and size from the level in the master, as the layout
  // shows none for it.
  expect(point()).toEqual(before)
})

test('a bullet that was moved nearer to its words stays there in another layout', () => {
  const deck = Deck.create().saved()
  const layoutOf = (wanted: string) => deck.model.layouts!.find(({ type }) => type === wanted)!.id
  const { id: slideId } = deck.model.slides[0]!
  deck.run({ type: 'applySlideLayout', slideId, layout: layoutOf('obj') })
  const { id: elementId } = deck.model.slides[0]!.elements[1]!
  // The words keep their margin and the bullet is moved: an indent of minus 8 puts it close before
  // them.
  deck.run(
    { type: 'rewriteSlideText', slideId, elementId, text: 'Harbour' },
    { type: 'updateParagraphStyle', slideId, elementIds: [elementId], indent: -8 },
  )
  const place = () => {
    const element = deck.model.slides[0]!.elements.find(({ id }) => id === elementId) as PptxTextElement
    const { marginLeft = 0, indent = 0 } = element.paragraphs[0]!
    return [marginLeft, indent]
  }
  const before = place()
  deck.run({ type: 'applySlideLayout', slideId, layout: layoutOf('title') })
  // The other layout has measures of its own. Margin and indent belong together, so both stay as
  // they were when one of them has been chosen.
  expect(place()).toEqual(before)
})

test('a new bullet has the size and font of its text, whatever the master has for bullets that nobody sees', () => {
  const unseen = '<a:buSzPct val="25000"/><a:buFont typeface="Wingdings"/><a:buNone/>'
  // Takes the statements that there are no bullets out of the master and gives the title style a
  // size and a font for bullets, followed by such a statement. They have no effect as long as
  // there is no bullet.
  const deck = Deck.create().rewritten({
    'ppt/slideMasters/slideMaster1.xml': (text) =>
      text.replaceAll('<a:buNone/>', '').replace(/(<p:titleStyle><a:lvl1pPr[^>]*>)/, `$1${unseen}`),
  })
  const { id: slideId, elements } = deck.model.slides[0]!
  const elementIds = [elements[0]!.id]
  deck.run(
    { type: 'rewriteSlideText', slideId, elementId: elements[0]!.id, text: 'Harbour' },
    { type: 'updateParagraphStyle', slideId, elementIds, bulletChar: '•' },
  )
  for (const one of [deck, deck.saved()]) {
    const [title] = one.model.slides[0]!.elements
    const [paragraph] = (title as PptxTextElement).paragraphs
    expect(paragraph).toMatchObject({ bullet: true, bulletChar: '•' })
    // The new bullet has neither of them. A mark in the symbol font would show another sign, at a
    // quarter of the size.
    expect([paragraph!.bulletSize, paragraph!.bulletFontFamily]).toEqual([undefined, undefined])
  }
})

test('bullets that come back look as the layout has them, and other marks have the font of the text', () => {
  const deck = Deck.create().rewritten({
    'ppt/slideMasters/slideMaster1.xml': (text) =>
      text.replace(/<a:buFont [^>]*>(?=<a:buChar)/, '<a:buSzPct val="80000"/><a:buFont typeface="Wingdings"/>'),
  })
  const { id: slideId } = deck.model.slides[0]!
  deck.run({ type: 'applySlideLayout', slideId, layout: deck.model.layouts!.find(({ type }) => type === 'obj')!.id })
  const target = { slideId, elementIds: [deck.element('text').id] }
  deck.run({ type: 'rewriteSlideText', slideId, elementId: target.elementIds[0]!, text: 'Quay' })
  const paragraph = (one = deck) => one.element('text').paragraphs[0]!
  const before = paragraph()
  expect(before).toMatchObject({ bulletSize: { value: 80 }, bulletFontFamily: 'Wingdings' })
  deck.run({ type: 'updateParagraphStyle', ...target, bullet: false })
  // The bullet is switched off and the same character is set again. It has to be recognised as the
  // one of the layout, with its font and size.
  deck.run({ type: 'updateParagraphStyle', ...target, bulletChar: before.bulletChar! })
  expect(paragraph()).toEqual(before)
  deck.run({ type: 'updateParagraphStyle', ...target, bulletChar: '✓' })
  for (const one of [deck, deck.saved()]) {
    const { bulletChar, bulletFontFamily, bulletSize } = paragraph(one)
    // Another character isn't made for the symbol font, in which it would look different. The font
    // is dropped and the size of 80 percent kept.
    expect([bulletChar, bulletFontFamily, bulletSize?.value]).toEqual(['✓', undefined, 80])
  }
})

/** The second slide holds a chart, and an object with the chart's workbook. */
function deckWithObject(): Deck {
  const deck = Deck.create()
  // The chart brings a workbook into the package, which the object can then use as its content.
  deck.run({ ...chart, slideId: '257' })
  const relationship = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/package'
  // Adds the frame of the object and the relationship to the workbook. The frame stands within a
  // choice whose fallback is empty, and its number on the slide is 9.
  return deck.rewritten({
    'ppt/slides/slide2.xml': (text) =>
      text.replace(
        '</p:spTree>',
        '<mc:AlternateContent xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006"><mc:Choice xmlns:p14="http://schemas.microsoft.com/office/powerpoint/2010/main" Requires="p14">' +
          '<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="9" name="Figures"/><p:cNvGraphicFramePr/><p:nvPr/></p:nvGraphicFramePr>' +
          '<p:xfrm><a:off x="914400" y="914400"/><a:ext cx="3657600" cy="1828800"/></p:xfrm><a:graphic>' +
          '<a:graphicData uri="http://schemas.openxmlformats.org/presentationml/2006/ole"><p:oleObj name="Worksheet" r:id="rIdObject" progId="Excel.Sheet.12"><p:embed/></p:oleObj></a:graphicData></a:graphic></p:graphicFrame>' +
          '</mc:Choice><mc:Fallback/></mc:AlternateContent></p:spTree>',
      ),
    'ppt/slides/_rels/slide2.xml.rels': (text) =>
      text.replace(
        '</Relationships>',
        `<Relationship Id="rIdObject" Type="${relationship}" Target="../embeddings/Microsoft_Excel_Sheet1.xlsx"/></Relationships>`,
      ),
  })
}

test('objects stay whole when they, or their slides, are pasted elsewhere in their deck', () => {
  const deck = deckWithObject()
  // Object and slide are taken before anything is changed, as an editor has them in its clipboard.
  const object = deck.element('object', 1)
  const copied = deck.model.slides[1]!
  const [first, second] = deck.model.slides
  // A text on the first slide already has the number 9, the one of the object. The slide that the
  // object came from is gone when it is pasted, so its content has to be kept by then.
  deck.run(
    { type: 'addTextBox', slideId: first!.id, id: `${first!.id}.9`, text: 'of the same number' },
    { type: 'deleteSlide', slideId: second!.id },
    { type: 'pasteElements', slideId: first!.id, elements: [object], offsetX: 24, fromThisDeck: true },
    { type: 'pasteSlides', slides: [copied], fromThisDeck: true },
  )
  const saved = deck.saved()
  const { objectPath, progId } = object
  // The path of the content is the same in both places, and the pasted object is 24 further to the
  // right. On the pasted slide it is where it was.
  expect(saved.element('object', 0)).toMatchObject({ objectPath, progId, name: 'Figures', x: object.x + 24 })
  expect(saved.element('object', 1)).toMatchObject({ objectPath, progId, name: 'Figures', x: object.x })
  expect(saved.element('chart', 1)).toMatchObject({ chart: { series: [{ name: 'S' }] } })
})

test.each([
  ['a text that has the whole shape', {}],
  ['a text that has a part of it', { textRect: { left: 100, top: 0, right: 300, bottom: 150 } }],
])('shapes with an outline of their own keep it, and %s', (_, more) => {
  const line = (x: number, y: number) => ({ type: 'line', x, y }) as const
  // A triangle: along the top, down the right side, and back by closing.
  const commands = [{ type: 'move', x: 0, y: 0 } as const, line(400, 0), line(400, 200), { type: 'close' } as const]
  const { deck, slideId, element } = deckWith(shape)
  // The second case gives the words a part of the outline, from 100 to 300. In the first one there
  // is no such area, and none may be added when the file is read.
  const drawn = { ...element, id: 'drawn', customGeometry: { width: 400, height: 200, commands, ...more } }
  deck.run({ type: 'pasteElements', slideId, elements: [drawn] } as unknown as EditorAction)
  const { customGeometry } = deck.saved().model.slides[1]!.elements.at(-1) as PptxTextElement
  // Compared as a whole and not by single fields. The extent, the order of commands and the area
  // for the words have to come back unchanged.
  expect(customGeometry).toEqual({ width: 400, height: 200, commands, ...more })
})

test('a copied master has all layouts of the first, with their pictures', () => {
  const made = deckWith({ type: 'addImage', slideId: '', src: PNG }).deck
  const { id: layoutId, masterId } = made.model.layouts![0]!
  const image = [...readZip(made.kernel.save()).keys()].find((name) => name.startsWith('ppt/media/'))
  // Puts the folder for relationships before the file name, at the one place with no slash after
  // it: `ppt/slideLayouts/a.xml` becomes `ppt/slideLayouts/_rels/a.xml.rels`.
  const links = layoutId.replace(/(?=[^/]*$)/, '_rels/') + '.rels'
  const type = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/image'
  const picture =
    '<p:pic><p:nvPicPr><p:cNvPr id="90" name="Logo"/><p:cNvPicPr/><p:nvPr userDrawn="1"/></p:nvPicPr>' +
    '<p:blipFill><a:blip r:embed="rId2"/><a:stretch><a:fillRect/></a:stretch></p:blipFill>' +
    '<p:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="9525" cy="9525"/></a:xfrm><a:prstGeom prst="rect"/></p:spPr></p:pic>'
  // A logo is put into the first layout, with a relationship to the picture that the second slide
  // already uses. The copied layout needs such a relationship too.
  const deck = made.rewritten({
    [layoutId]: (layout) => layout.replace('</p:spTree>', `${picture}</p:spTree>`),
    [links]: (list) =>
      list.replace('</Relationships>', `<Relationship Id="rId2" Type="${type}" Target="/${image}"/></Relationships>`),
  })
  deck.run({ type: 'duplicateSlideMaster', masterId: masterId! })
  const picturesOf = ({ model }: Deck) =>
    model.layouts!.map(({ elements }) => elements.flatMap((one) => (one.type === 'image' ? [one.mediaPath] : [])))
  // The number of layouts before the copy. The layouts of the new master come behind them, so this
  // is also the index of its first one.
  const first = picturesOf(made).length
  expect(picturesOf(deck.saved())).toEqual(picturesOf(deck))
  // The copy shows the same part. The picture is shared and not stored a second time.
  expect(picturesOf(deck)[first]).toEqual([image])
})

test('new theme colours reach every master, by all their names, and what else masters have stays', () => {
  const made = Deck.create().saved()
  const { layouts, masters } = made.model
  made.run({ type: 'duplicateSlideMaster', masterId: masters![0]!.id })
  // The list of masters has an order, their relationships mean nothing by theirs.
  const deck = made.rewritten({
    'ppt/_rels/presentation.xml.rels': (parts) =>
      parts.replace(/(?:<Relationship [^>]*>\s*)+/, (all) =>
        all
          .match(/<[^>]*>/g)!
          .toReversed()
          .join(''),
      ),
  })
  const second = deck.model.masters![1]!
  // The layout of the second master that corresponds to the first layout of the first one.
  const layoutId = deck.model.layouts!.find(
    ({ masterId, type }) => masterId === second.id && type === layouts![0]!.type,
  )!.id
  const slideId = deck.model.slides[1]!.id
  // On a slide of the second master one shape and the ground are coloured before the change and
  // another shape after it. The theme gives the second light colour under one name, and the shape
  // asks for it under the other.
  deck.run(
    { type: 'applyDeckLayout', slideId, layoutId },
    { ...shape, slideId, fill: 'theme:bg2' },
    { type: 'updateSlideBackground', slideId, background: 'theme:accent1' },
    { type: 'restyleDeck', theme: { colors: { lt2: '102030', accent1: '405060' } } },
    { ...shape, slideId, fill: 'theme:accent1' },
    { ...shape, slideId: deck.model.slides[0]!.id, fill: 'theme:accent1' },
  )
  const fills = ({ model }: Deck) =>
    model.slides.map(({ elements }) =>
      elements.flatMap((one) => ('fill' in one && one.fill ? [one.fill.toUpperCase()] : [])),
    )
  // The first slide has its accent, the second both colours. Each refers to its own master, so
  // both themes have to be changed.
  const wanted = [['#405060'], ['#102030', '#405060']]
  expect(fills(deck)).toEqual(wanted)
  expect(fills(deck.saved())).toEqual(wanted)
  expect(deck.model.slides[1]!.background).toBe('#405060')
  // The change named colours only. The fonts of the second theme must still be its own.
  expect(deck.saved().model.masters![1]!.theme!.minorFont).toEqual(second.theme!.minorFont)
})

test.each<[name: string, fill: object, line: string]>([
  ['plain colours', { type: 'solid', color: '#112233' }, '#445566'],
  ['theme colours', { type: 'solid', color: 'theme:accent2+lumMod50' }, 'theme:accent1'],
  [
    'a gradient',
    {
      type: 'gradient',
      gradient: {
        type: 'linear',
        angle: 90,
        stops: [
          { position: 0, color: '#112233' },
          { position: 100, color: 'theme:accent3' },
        ],
      },
    },
    '#445566',
  ],
])('transparency of %s is read back, changed and taken away', (_, fill, border) => {
  const { deck, slideId, element } = deckWith(shape)
  const target = { slideId, elementIds: [element.id] }
  deck.run({ type: 'updateElementFill', ...target, fill } as EditorAction, {
    type: 'updateElementStyle',
    ...target,
    border,
  })
  // The state before any transparency, read at once so that later changes don't reach it. It is
  // what the end has to equal.
  const opaque = deck.element('text', 1)
  // Half first and then 0.3, with a save after each. The second value replaces the first: if it
  // were laid over it, 0.15 would come out.
  const faded = [0.5, 0.3].reduce((opened, opacity) => {
    opened.run({ type: 'updateElementStyle', ...target, opacity })
    const next = opened.saved()
    expect(opacityOf(next.element('text', 1))).toBe(opacity)
    return next
  }, deck)
  faded.run({ type: 'updateElementStyle', ...target, opacity: 1 })
  const { fill: color, line, themeRefs } = faded.saved().element('text', 1)
  // Full opacity leaves no trace: fill, line and references are those from the start. References
  // with an alpha of their own would no longer be the same names.
  expect({ color, line, themeRefs }).toEqual({ color: opaque.fill, line: opaque.line, themeRefs: opaque.themeRefs })
})

test('a film begins by itself as long as it should, copies too, and keeps its buttons hidden', () => {
  const deck = Deck.create()
  const slideId = '257'
  // A still picture is given along with the film, so the media element has a picture of its own
  // beside its content.
  deck.run({ type: 'addMedia', slideId, kind: 'video', src: 'data:video/mp4;base64,AAAA', posterSrc: PNG })
  const { id: elementId } = deck.element('media', 1)
  deck.run({ type: 'updateMediaPlayback', slideId, elementId, autoplay: true, showControls: false })
  const saved = deck.saved()
  expect(saved.element('media', 1)).toMatchObject({ autoplay: true, showControls: false })
  const film = saved.element('media', 1)
  // The copy takes over that it begins by itself, which on a slide is kept in its animations and
  // not in the element alone. The original is then changed back.
  saved.run({ type: 'pasteElements', slideId: '256', elements: [film], fromThisDeck: true })
  saved.run({ type: 'updateMediaPlayback', slideId, elementId: film.id, autoplay: false, showControls: true })
  const again = saved.saved()
  const says = ({ autoplay, showControls }: PptxElement & { type: 'media' }) => [autoplay, showControls]
  // The copy on the first slide still starts by itself without buttons. The original has neither
  // field, as both are back at their usual values.
  expect([0, 1].map((at) => says(again.element('media', at)))).toEqual([
    [true, false],
    [undefined, undefined],
  ])
})

/** Two seconds long, as its head says. */
const FILM = btoa(`\0\0\0\x0cftyp\0\0\0\0\0\0\0\x24moov\0\0\0\x1cmvhd${'\0'.repeat(12)}\0\0\x03\xe8\0\0\x07\xd0`)

// A file can say how much is left out at the end, and needs the whole length for that: 2000 less
// 1250 gives 750. Where the content doesn't tell its length, the end itself is written in an own
// element.
test.each([
  ['what is left out at its end', FILM, '<p14:trim end="750"/>'],
  ['where its end is, when it keeps its length to itself', 'AAAA', '<quarnel:media end="1250"/>'],
])('the file of a film that ends early says %s', (_, content, expected) => {
  const deck = Deck.create()
  deck.run({ type: 'addMedia', slideId: '257', kind: 'video', src: `data:video/mp4;base64,${content}` })
  const elementId = deck.element('media', 1).id
  deck.run({ type: 'updateMediaPlayback', slideId: '257', elementId, trimEndMs: 1250 })
  const saved = deck.saved()
  // Both ways of writing give the same number back. The reader has to take the length into account
  // for the first one as well.
  expect(saved.element('media', 1).trimEndMs).toBe(1250)
  const markup = new TextDecoder().decode(readZip(saved.kernel.save()).get('ppt/slides/slide2.xml')!.bytes())
  expect(markup).toContain(expected)
})

test('a sound that waited for a click begins by itself, and is not played twice', () => {
  const deck = Deck.create()
  const slideId = '257'
  deck.run({ type: 'addMedia', slideId, kind: 'audio', src: 'data:audio/mpeg;base64,AAAA' })
  const target = { slideId, elementId: deck.element('media', 1).id }
  deck.run({ type: 'updateMediaPlayback', ...target, autoplay: true })
  // The animations that carry a command are those that play something. Others on the slide would
  // not be counted.
  const played = (one: Deck) => one.model.slides[1]!.animations!.filter(({ command }) => command)
  // The effect that plays the sound is made to wait for a click, by the action for animations and
  // not by the one for media.
  deck.run({
    type: 'updateSlideAnimation',
    slideId,
    animationId: played(deck)[0]!.id,
    patch: { nodeType: 'clickEffect' },
  })
  // The element must notice this change. A sound that waits for a click doesn't begin by itself.
  expect(deck.element('media', 1).autoplay).toBeUndefined()
  deck.run({ type: 'updateMediaPlayback', ...target, autoplay: true })
  expect(deck.saved().element('media', 1).autoplay).toBe(true)
  // The effect that is there has been turned back and no second one was added. One entry, which
  // begins after what comes before it.
  expect(played(deck.saved()).map(({ nodeType }) => nodeType)).toEqual(['afterEffect'])
})

test('a cell without a ground has none in the file', () => {
  const deck = Deck.create()
  // The first row has one cell and the second two, so the row is filled up. The cell that says it
  // has no ground differs from one that says nothing, which would get that of the style.
  deck.run({ type: 'addTable', slideId: '257', cells: [[{}], [{ fill: 'none' }, { fill: '#FF0000' }]] })
  const { rows } = deck.saved().element('table', 1)
  // No fill for the first cell, instead of one in the colour of the style.
  expect(rows[1]!.cells.map(({ fill }) => fill)).toEqual([undefined, '#FF0000'])
})

test('names and values that applications hang on a slide are in the file, beside those of other programs', () => {
  const deck = Deck.create()

  // The value has an ampersand and quotation marks, which have to be escaped where values stand in
  // attributes.
  deck.run({ type: 'updateSlideMetadata', slideId: '256', tags: { SOURCE: 'a & "b"' } })
  const opened = deck.saved()
  // A second name is added to a slide that was read with one. What isn't mentioned stays, so both
  // are there afterwards.
  opened.run({ type: 'updateSlideMetadata', slideId: '256', tags: { STEP: '2' } })
  expect(opened.saved().model.slides[0]!.tags).toEqual({ SOURCE: 'a & "b"', STEP: '2' })
  // Null takes away all names at once, where a single name would have been left.
  opened.run({ type: 'updateSlideMetadata', slideId: '256', tags: null })
  expect(opened.saved().model.slides[0]!.tags).toBeUndefined()
})

// Each row names the action for shapes `a` to `e`, of which `b`, `c` and `d` are a group, and the
// order it leads to. Members of the group are written in capitals. Moving `a` by one step passes
// the whole group, and moving `d` to the place of `e` takes the group along.
test.each<[what: string, action: (idOf: (name: string) => string) => object, after: string]>([
  [
    'forward, past the group',
    (id) => ({ type: 'arrangeElements', elementIds: [id('a')], mode: 'bringForward' }),
    'BCDae',
  ],
  [
    'backward, past the group',
    (id) => ({ type: 'arrangeElements', elementIds: [id('e')], mode: 'sendBackward' }),
    'aeBCD',
  ],
  [
    'to the front, within its group',
    (id) => ({ type: 'arrangeElements', elementIds: [id('b')], mode: 'bringToFront' }),
    'aCDBe',
  ],
  ['one place up, past the group', (id) => ({ type: 'reorderElement', elementId: id('a'), index: 1 }), 'BCDae'],
  ['one place up, with its group', (id) => ({ type: 'reorderElement', elementId: id('d'), index: 4 }), 'aeBCD'],
  ['a copy, in front of the group', (id) => ({ type: 'duplicateElements', elementIds: [id('c')] }), 'aBCDce'],
])('a shape goes %s, which stays whole in the file', (_, action, after) => {
  const deck = Deck.create()
  const slideId = '257'
  const place = { x: 100, y: 100, width: 50, height: 50 }
  // All five lie on the same spot, so each step forward passes its neighbour. Id and name share
  // their letter, which makes the order readable.
  for (const name of 'abcde') {
    deck.run({ type: 'addShape', slideId, id: `257.${name}`, shapeType: 'rect', ...place })
    deck.run({ type: 'updateElementMetadata', slideId, elementIds: [`257.${name}`], name })
  }
  deck.run({ type: 'groupElements', slideId, elementIds: ['257.b', '257.c', '257.d'] })
  // The action is made by a function that gets the ids, as rows speak of shapes by their letters.
  deck.run({ slideId, ...action((name) => `257.${name}`) } as EditorAction)
  const { elements } = deck.saved().model.slides[1]!
  // Letters in capitals have to stand together. A shape that got between them would have split the
  // group.
  expect(elements.map(({ name, groupPath }) => (groupPath ? name!.toUpperCase() : name)).join('')).toBe(after)
  // One group id in all. A group that was torn apart and written as two would have given a second
  // one.
  expect(new Set(elements.flatMap(({ groupPath }) => groupPath ?? [])).size).toBe(1)
})

test('lines that are spread in every way, and letters of tiny slides, are written as other programs read them', () => {
  const { deck, slideId, element } = deckWith({ type: 'addTextBox', slideId: '', text: 'Spread' })
  // The editor's name for lines that are spread in every way isn't the one the file format has.
  deck.run({ type: 'updateParagraphStyle', slideId, elementIds: [element.id], align: 'justDist' })
  // The slide becomes so small that its letters would be smaller than any size a file may state.
  deck.run({ type: 'updateSlideSize', width: 96, height: 96 })
  const parts = Array.from(readZip(deck.kernel.save()).values(), (part) => part.bytes())
  const markup = parts.map((bytes) => new TextDecoder().decode(bytes)).join('')
  expect(markup).toContain('algn="dist"')
  // Sizes are written in hundredths of a point, and one point is the least. A value with one or
  // two digits would be less than that, and the name of the editor for the alignment must not be
  // in the file either.
  expect(markup).not.toMatch(/algn="justDist"|\ssz="\d{1,2}"/)
})
