/*
 * Carries slides and objects from one presentation to another and checks what arrives. Most tests
 * open two sessions, edit the source through applyEditorActions and read its document again after
 * that. foreignSlides wraps the slides with their document, adoptingActions turns them into
 * actions for the target at index 1, and once these are applied the new slide is slides[1]. Where
 * the layouts here must be unusual, a test rewrites markup before opening, or passes a session
 * with an altered document and looks only at the pasteSlides action. Other tests cover scaling,
 * new themes and withFittedPlaces.
 */
import { expect, test } from 'vitest'
import { OfficeKernelInstance } from '@/core/kernels'
import { encodePng } from '@/graphics/pictures'
import { createKernel } from '@/kernels/pptx'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { toDataUrl } from '@/ooxml'
import { applyEditorActions, measureText, PptxKernelSession } from '../../session'
import {
  isElementHidden,
  type PptxChartElement,
  type PptxElement,
  type PptxSlide,
  type PptxTextElement,
} from '../../model'
import {
  adoptedElements,
  adoptingActions,
  foreignSlides,
  inPresentTheme,
  scaledElements,
  type SlideLook,
} from './adopted-slides'
import { withFittedPlaces } from './fitted-places'
import { isSelectable } from '../deck-selection'
import { fixedChart } from './fixed-chart'
import { portableRecords } from './portable-records'

/**
 * Sources and targets begin as the same saved fixture, so their slides, elements and layouts have
 * equal ids. Several tests rely on that: they look up a layout id in the source and use it, or
 * expect it, in the target.
 */
const session = () =>
  PptxKernelSession.open(OfficeKernelInstance.from(createKernel), Deck.create().kernel.save(), 'deck')

/** A picture of one colour. */
const picture = (red: number, green: number, blue: number) =>
  toDataUrl(encodePng(Uint8Array.of(red, green, blue, 255), 1, 1), 'image/png')

/** A title on a dark slide of half the size, in another presentation. */
function adopted(look: SlideLook) {
  const source = session()
  const [slide] = source.peekDocument().slides
  const slideId = slide!.id
  // The size comes last, so the slide is filled first and then made half as large. The title
  // refers to accent1 rather than to a fixed colour, which is what lets the two looks differ in
  // the end.
  applyEditorActions(source, [
    { type: 'updateSlideBackground', slideId, background: '#102030' },
    { type: 'rewriteSlideText', slideId, elementId: slide!.elements[0]!.id, text: 'Ships' },
    { type: 'updateTextStyle', slideId, elementIds: [slide!.elements[0]!.id], color: 'theme:accent1' },
    { type: 'updateSlideSize', width: 480, height: 270 },
  ])
  const target = session()
  // Only the target gets this green as its accent1. A title that keeps the look of its source must
  // not turn into it.
  const accent1 = '00AA00'
  const theme = { ...target.peekDocument().theme!, colors: { ...target.peekDocument().theme!.colors, accent1 } }
  applyEditorActions(target, [{ type: 'restyleDeck', theme }])
  const found = source.peekDocument()
  // The whole source document goes along with the slide, since a slide alone doesn't hold the
  // theme and the layouts that its look comes from.
  const { actions, slideIds } = adoptingActions(foreignSlides(found, [found.slides[0]!]), look, target, 1)
  applyEditorActions(target, actions)
  const made = target.peekDocument().slides[1]!
  // The new ids are known before the actions run; the slide that lands at index 1 has to carry the
  // first of them.
  expect(made.id).toBe(slideIds[0])
  const title = made.elements.find((one) => one.type === 'text')!
  return { background: made.background, width: title.width, color: title.paragraphs[0]!.runs[0]!.color }
}

test('slides from other presentations keep their look, or take the one here', () => {
  // Taken from an untouched deck. The source slide was only half as wide as the target's, so with
  // either look the title has to come out as wide as it is at full size.
  const { width } = session().peekDocument().slides[0]!.elements[0]!
  const [own, taken] = [adopted('source'), adopted('destination')]
  expect(own).toMatchObject({ background: '#102030', width })
  expect(own.color).not.toBe('#00AA00')
  expect(taken).toMatchObject({ width })
  expect(taken.color).not.toBe(own.color)
})

// dk1 changes in the source only, and no action sets a colour on the title itself. After the move
// the run has to carry CC0000 as its own colour, since the theme of the target still has the old
// dk1.
test('letters with a colour from their layout say it themselves on a slide that keeps its look', () => {
  const [source, target] = [session(), session()]
  const { slides, theme } = source.peekDocument()
  const [title] = slides[0]!.elements
  applyEditorActions(source, [
    { type: 'rewriteSlideText', slideId: slides[0]!.id, elementId: title!.id, text: 'Ships' },
    { type: 'restyleDeck', theme: { ...theme!, colors: { ...theme!.colors, dk1: 'CC0000' } } },
  ])
  const found = source.peekDocument()
  const { actions } = adoptingActions(foreignSlides(found, [found.slides[0]!]), 'source', target, 1)
  applyEditorActions(target, actions)
  // Goes through the saved bytes and reads the markup of the slide, because the document model
  // could show the right colour even if the file left it to the layout.
  const saved = PptxKernelSession.open(OfficeKernelInstance.from(createKernel), target.saveBytes().bytes, 'saved')
  const markup = new TextDecoder().decode(
    Uint8Array.from(saved.readResource({ path: 'ppt/slides/slide3.xml' })!.bytes!),
  )
  // The part that refuses a closing a:r keeps the match inside one run, so the red fill and the
  // word Ships must belong together; a red run elsewhere on the slide doesn't count.
  expect(markup).toMatch(/<a:rPr[^>]*><a:solidFill><a:srgbClr val="CC0000"\/><\/a:solidFill>(?:(?!<\/a:r>).)*Ships/)
})

test('charts of the newer kinds come along in their colours', () => {
  const { theme } = session().peekDocument()
  const paint = (color: string) => `<a:solidFill>${color}</a:solidFill>`
  const own = (index: number, color: string) =>
    `<cx:dataPt idx="${index}"><cx:spPr>${paint(`<a:srgbClr val="${color}"/>`)}</cx:spPr></cx:dataPt>`
  // Serves both for the input, without points, and for the expected result, with them. The points
  // stand between the name of the series and its data labels, so points in another position fail
  // the test, too.
  const series = (points = '') =>
    `<cx:series layoutId="waterfall"><cx:tx><cx:v>Tons</cx:v></cx:tx>${points}<cx:dataLabels><cx:spPr/></cx:dataLabels></cx:series>`
  const markup = (color: string, points?: string) =>
    `<cx:chartSpace><cx:plotArea>${paint(color)}${series(points)}</cx:plotArea></cx:chartSpace>`
  // Has one value of each sort. 1 rises and takes the colour of the series, 102030; -2 falls and
  // takes accent2, 00BB00; the third is listed in subtotals and takes accent3, 0000AA.
  const chart = { series: [{ color: '#102030', values: [1, -2, 3], subtotals: [2] }] }
  const waterfall = { chart, chartXml: markup('<a:schemeClr val="dk1"/>') }
  const colors = { dk1: 'CC0000', accent2: '00BB00', accent3: '0000AA' }
  // The chart is a bare stub, hence the cast. The reference to dk1 in the plot area has to come
  // back as the fixed value CC0000, so that the chart no longer depends on a theme.
  const { chartXml } = fixedChart(waterfall as unknown as PptxChartElement, { ...theme!, colors })
  const points = own(0, '102030') + own(1, '00BB00') + own(2, '0000AA')
  expect(chartXml).toBe(markup('<a:srgbClr val="CC0000"/>', points))
})

// In the second row tx2 is the pale E7E6E6 and bg2 the dark 44546A. A fill of tx2 must then become
// 44546A: what counts is which of the two is dark, not which has the same name.
test.each([
  ['the colours', 'theme:accent1', { accent1: '00AA00' }, '#00AA00'],
  [
    'the dark one of the second colours, whatever that is called,',
    'theme:tx2',
    { tx2: 'E7E6E6', bg2: '44546A' },
    '#44546A',
  ],
])('single objects take %s of the presentation that they come into', (_, fill, colors, expected) => {
  const target = session()
  const [slide] = target.peekDocument().slides
  const objects = { slideId: slide!.id, elementIds: [slide!.elements[0]!.id] }
  applyEditorActions(target, [{ type: 'updateElementStyle', ...objects, fill }])
  // Read before the new colours are set. The slides and theme are then as they were when copied,
  // while the target already has the other theme when adoptedElements runs.
  const { theme, slides } = target.peekDocument()
  applyEditorActions(target, [{ type: 'restyleDeck', theme: { ...theme!, colors: { ...theme!.colors, ...colors } } }])
  const [adopted] = adoptedElements(slides[0]!.elements, theme, target)
  expect(adopted).toMatchObject({ fill: expected })
})

test('a table of a wider slide is smaller as a whole on this one', () => {
  const target = session()
  const slideId = target.peekDocument().slides[0]!.id
  const cells = [[{ text: [{ runs: [{ text: 'Quay', fontSize: 20 }] }] }, {}]]
  applyEditorActions(target, [{ type: 'addTable', slideId, id: 't', cells, x: 40, y: 80, width: 1200, height: 40 }])
  // Everything shrinks by 0.75: x from 40 to 30, y from 80 to 60, the width from 1200 to 900,
  // which the two columns share as 450 each, and the letters from 20 to 15. The table was added
  // last, so slice(-1) takes just that.
  const [table] = scaledElements(target.peekDocument().slides[0]!.elements.slice(-1), 0.75, target)
  expect(table).toMatchObject({ x: 30, y: 60, width: 900, colWidths: [450, 450] })
  expect(table).toMatchObject({ rows: [{ cells: [{ text: [{ runs: [{ fontSize: 15 }] }] }, {}] }] })
})

test('slides that were copied before the presentation got another theme are pasted in the new one', () => {
  const deck = session()
  const slideId = '257'
  const { theme } = deck.peekDocument()
  const series = [{ name: 'A', values: [1, 2] }]
  applyEditorActions(deck, [
    { type: 'addShape', slideId, shapeType: 'rect' },
    { type: 'addChart', slideId, categories: ['x', 'y'], series },
    { type: 'addSmartArt', slideId, layout: 'list1', items: [{ text: 'Ask' }] },
  ])
  // Stands for what was copied: a snapshot with a shape, a chart and a diagram, which keeps the
  // old accent1 while the deck is restyled after it.
  const before = deck.peekDocument()
  applyEditorActions(deck, [
    { type: 'restyleDeck', theme: { ...theme!, colors: { ...theme!.colors, accent1: '00AA00' } } },
  ])
  const [, own] = deck.peekDocument().slides
  // Guards the test. If the live slide still equalled the snapshot, the last expectation would
  // hold even if inPresentTheme did nothing.
  expect(own).not.toEqual(before.slides[1])
  expect(inPresentTheme(before, deck)[1]).toEqual(own)
})

test('texts of foreign slides take nothing from layouts that have no place for them', () => {
  const found = session().peekDocument()
  const { elements, ...slide } = found.slides[0]!
  // The layouts have no body place numbered 77, so these copies must lose their placeholder, while
  // the elements beside them keep theirs. The copies are put first on the slide, and the expected
  // list below depends on that order.
  const unplaced = elements.map((element) => ({ ...element, placeholder: { type: 'body', idx: 77 } }))
  const target = session()
  const foreign = foreignSlides(found, [{ ...slide, elements: [...unplaced, ...elements] }])
  applyEditorActions(target, adoptingActions(foreign, 'source', target, 1).actions)
  const made = target.peekDocument().slides[1]!.elements.map(({ placeholder }) => placeholder)
  expect(made).toEqual([...unplaced.map(() => undefined), ...elements.map(({ placeholder }) => placeholder)])
})

test('a text whose place has another number here gets that number', () => {
  const found = session().peekDocument()
  const { elements, ...slide } = found.slides[0]!
  const renumbered = elements.map((element) => {
    const { placeholder } = element
    // Only the number changes and the kind of the place stays, so the layout here still has a
    // place of that kind to find. Elements without a number are passed on untouched.
    return placeholder?.idx === undefined ? element : { ...element, placeholder: { ...placeholder, idx: 77 } }
  })
  // Fails if no element had a number to change, in which case the rest would prove nothing.
  expect(renumbered).not.toEqual(elements)
  const target = session()
  const foreign = foreignSlides(found, [{ ...slide, elements: renumbered }])
  applyEditorActions(target, adoptingActions(foreign, 'source', target, 1).actions)
  const made = target.peekDocument().slides[1]!.elements.map(({ placeholder }) => placeholder)
  expect(made).toEqual(elements.map(({ placeholder }) => placeholder))
})

test('slides that take the look here keep their texts where these had been moved, as large, and plain', () => {
  const [source, target] = [session(), session()]
  const { slides, layouts } = source.peekDocument()
  const slideId = slides[0]!.id
  const texts = () => source.peekDocument().slides[0]!.elements
  applyEditorActions(source, [
    { type: 'applySlideLayout', slideId, layout: layouts!.find(({ type }) => type === 'obj')!.id },
  ])
  // Read only now, since applying the layout changes which elements the slide has: a title and a
  // body in this order.
  const [title, body] = texts()
  // Makes three kinds of paragraph in one body: the first loses its bullet, the second is left as
  // the layout has it, and the third is numbered and aligned right. Both texts get letters of 13
  // and are moved, the title in both directions and the body in x only.
  applyEditorActions(source, [
    { type: 'rewriteSlideText', slideId, elementId: title!.id, text: 'Ships' },
    { type: 'rewriteSlideText', slideId, elementId: body!.id, text: 'All\nOne\nTwo' },
    { type: 'updateParagraphStyle', slideId, elementIds: [body!.id], bullet: false, ranges: [{ paragraphIndex: 0 }] },
    {
      type: 'updateParagraphStyle',
      slideId,
      elementIds: [body!.id],
      autoNumber: 'arabicPeriod',
      align: 'right',
      ranges: [{ paragraphIndex: 2 }],
    },
    { type: 'updateTextStyle', slideId, elementIds: [title!.id, body!.id], fontSize: 13 },
    {
      type: 'updateElementGeometry',
      slideId,
      elements: [
        { elementId: title!.id, x: 11, y: 300 },
        { elementId: body!.id, x: 12 },
      ],
    },
  ])
  const found = source.peekDocument()
  const { actions } = adoptingActions(foreignSlides(found, [found.slides[0]!]), 'destination', target, 1)
  applyEditorActions(target, actions)
  const made = target.peekDocument().slides[1]!.elements.filter((one) => one.type === 'text')
  expect(made[0]).toMatchObject({ x: 11, y: 300 })
  // Folds two fields into one value: the number style if there is one, otherwise whether there is
  // a bullet. The second paragraph was never touched, so it must still have the bullet of the
  // layout.
  expect(made[1]!.paragraphs.map(({ bullet, autoNumber }) => autoNumber ?? bullet === true)).toEqual([
    false,
    true,
    'arabicPeriod',
  ])
  // The action takes the word right, while the model gives the alignment back as r.
  expect(made[1]!.paragraphs[2]!.align).toBe('r')
  // Larger letters would need more room than there is.
  expect(made.map(({ paragraphs }) => paragraphs.map(({ runs }) => runs[0]!.fontSize === 13))).toEqual([
    [true],
    [true, true, true],
  ])
})

// The rows lie on either side of what counts as moved. A shift of 6 to the right is dropped and
// the title gets the x of the layout again; one of 300 down is kept.
test.each([
  [6, 0],
  [0, 300],
])('a title stands where titles do here, unless it had been moved far: by %d and %d', (right, down) => {
  const [source, target] = [session(), session()]
  const { slides, layouts } = source.peekDocument()
  const slideId = slides[0]!.id
  const layout = layouts!.find(({ type }) => type === 'obj')!.id
  applyEditorActions(source, [{ type: 'applySlideLayout', slideId, layout }])
  const { id: elementId, x, y } = source.peekDocument().slides[0]!.elements[0]!
  applyEditorActions(source, [
    { type: 'rewriteSlideText', slideId, elementId, text: 'Ships' },
    { type: 'updateElementGeometry', slideId, elements: [{ elementId, x: x + right, y: y + down }] },
  ])
  const found = source.peekDocument()
  const { actions } = adoptingActions(foreignSlides(found, [found.slides[0]!]), 'destination', target, 1)
  applyEditorActions(target, actions)
  // One expectation serves both rows: x is without the shift, as only the first row has one there
  // and loses it, and y has the shift of the second row, which is 0 in the first.
  expect(target.peekDocument().slides[1]!.elements[0]).toMatchObject({ x, y: y + down })
})

/** A presentation whose first slide has the layout for a title and a text, with the place of this text. */
function withContentSlide() {
  const source = session()
  const { slides, layouts } = source.peekDocument()
  const slideId = slides[0]!.id
  const layout = layouts!.find(({ type }) => type === 'obj')!.id
  applyEditorActions(source, [{ type: 'applySlideLayout', slideId, layout }])
  // Read after the layout is applied, when the second element is the text of that layout and
  // stands where the layout has it. The callers compare with this x and y later.
  const { id: elementId, x, y } = source.peekDocument().slides[0]!.elements[1]!
  return { source, slideId, elementId, x, y }
}

test('a text that stands where its own layout has it, stands where the layout here has it', () => {
  const target = session()
  const { source, slideId, elementId, x, y } = withContentSlide()
  applyEditorActions(source, [
    { type: 'rewriteSlideText', slideId, elementId, text: 'Ships' },
    { type: 'updateElementGeometry', slideId, elements: [{ elementId, x: x + 90, y: y + 40 }] },
  ])
  const found = source.peekDocument()
  // Shifts all layout elements by the same 90 and 40 as the text, but only in this copy of the
  // document. For foreignSlides the text then stands just where its own layout has it, so it
  // doesn't count as moved by hand, and it must land at the x and y that the target's layout
  // gives.
  const moved = found.layouts!.map((one) => ({
    ...one,
    elements: one.elements.map((element) => ({ ...element, x: element.x + 90, y: element.y + 40 })),
  }))
  const foreign = foreignSlides({ ...found, layouts: moved }, [found.slides[0]!])
  applyEditorActions(target, adoptingActions(foreign, 'destination', target, 1).actions)
  const text = target
    .peekDocument()
    .slides[1]!.elements.find((one) => one.type === 'text' && one.paragraphs[0]?.runs[0])
  expect(text).toMatchObject({ x, y })
})

test('a text that keeps its look stays below the line that its layout has above it, also on narrower slides', () => {
  const target = session()
  const { source, slideId, elementId, x, y } = withContentSlide()
  const { slideSize } = source.peekDocument()
  // The text is moved by 1 and then back, so its place has been set on the slide itself, though it
  // equals that of the layout.
  applyEditorActions(source, [
    { type: 'rewriteSlideText', slideId, elementId, text: 'Ships' },
    ...[1, 0].map((by) => ({
      ...({ type: 'updateElementGeometry', slideId } as const),
      elements: [{ elementId, x: x + by, y }],
    })),
  ])
  // Only the width shrinks, to three quarters; the height stays. If y were scaled along with x,
  // the text would rise from where it was towards the line above it, so y is expected unchanged.
  applyEditorActions(target, [{ type: 'updateSlideSize', width: slideSize.width * 0.75, height: slideSize.height }])
  const found = source.peekDocument()
  applyEditorActions(target, adoptingActions(foreignSlides(found, [found.slides[0]!]), 'source', target, 1).actions)
  expect(target.peekDocument().slides[1]!.elements[1]).toMatchObject({ y })
})

test.each(['source', 'destination'] as const)('the title of an upright slide (%s) stays above its texts', (look) => {
  const [source, target] = [session(), session()]
  const [{ id: slideId, elements } = { id: '', elements: [] }] = source.peekDocument().slides
  // The slide turns upright after the title is written, while the target stays broad.
  applyEditorActions(source, [
    { type: 'rewriteSlideText', slideId, elementId: elements[0]!.id, text: 'Ships' },
    { type: 'updateSlideSize', width: 540, height: 960 },
  ])
  const found = source.peekDocument()
  applyEditorActions(target, adoptingActions(foreignSlides(found, [found.slides[0]!]), look, target, 1).actions)
  const title = target.peekDocument().slides[1]!.elements.find(({ placeholder }) => placeholder?.type === 'ctrTitle')
  // A slide of 540 by 960 fits into a height of 540 at 540 / 960, or 0.5625, and is then 303.75
  // wide. A title wider than that would have been stretched over the broad slide and no longer
  // belong to the texts below it.
  expect(title!.width).toBeLessThan((540 / 960) * 540)
})

test('a broad slide with its own look keeps its title on the band and picture behind it, also on an upright page, and nobody takes hold of the ground', () => {
  const [source, target] = [session(), session()]
  applyEditorActions(target, [{ type: 'updateSlideSize', width: 540, height: 960 }])
  const { slides, slideSize, ...found } = source.peekDocument()
  const [slide] = slides as [PptxSlide]
  const [title] = slide.elements as [PptxTextElement]
  const { width, height } = slideSize
  const words = { ...title, paragraphs: [{ runs: [{ text: 'Ships' }] }] }
  // The band is as wide as the slide and just as high as the title that stands on it. The panel
  // after it is inset by a tenth on each side, so it forms the ground of most of the slide.
  const band = { id: 'm.1', type: 'shape', shapeType: 'rect', x: 0, y: title.y, width, height: title.height } as const
  const panel = { ...band, id: 'm.2', x: width / 10, y: height / 10, width: width * 0.8, height: height * 0.8 } as const
  // Marks both shapes as inherited, as if the layout had drawn them. They precede the title in the
  // list of elements, so they lie behind it.
  const art = [panel, band].map((one) => ({ ...one, sourceTransform: { inheritedProjection: true } }))
  const image = { src: 'data:image/png;base64,AA==' }
  const shown: PptxSlide = {
    ...slide,
    elements: [...art, words],
    inheritedBackgroundFill: { type: 'image', image },
  }
  const deck = { ...found, slideSize, slides: [shown] }
  applyEditorActions(target, adoptingActions(foreignSlides(deck, [shown]), 'source', target, 1).actions)
  const boxes = target
    .peekDocument()
    .slides[1]!.elements.map((one) => [one.type, Math.round(one.y), Math.round(one.width), isSelectable(one)])
  // A slide of 960 by 540 comes to a page 540 wide at 0.5625 and is then 303.75 high. Centred on
  // 960 it leaves 328.125 above, so the panel, 54 down on its slide, lands at 328.125 + 30.375, or
  // 358.5.
  const scale = 540 / width
  const top = (960 - height * scale) / 2
  const titleTop = Math.round(top + title.y * scale)
  // From back to front. The page has another shape than the slide, so the picture behind the slide
  // arrives as an image of its own, as wide as the page. This picture and the panel are ground and
  // can't be selected; the band and the title can, and both share one top edge.
  expect(boxes).toEqual([
    ['image', Math.round(top), 540, false],
    ['shape', Math.round(top + (height / 10) * scale), 432, false],
    ['shape', titleTop, 540, true],
    ['text', titleTop, Math.round(title.width * scale), true],
  ])
  // The same slide on a page of its own shape: no image object is expected there, only the panel,
  // the band and the title, and what can be selected is as before.
  const other = session()
  applyEditorActions(other, adoptingActions(foreignSlides(deck, [shown]), 'source', other, 1).actions)
  const { elements } = other.peekDocument().slides[1]!
  expect(elements.map((one) => [one.type, isSelectable(one)])).toEqual([
    ['shape', false],
    ['shape', true],
    ['text', true],
  ])
})

test('a table of the layout stays as wide as what stands on it when an upright slide comes to broad ones', () => {
  const [source, target] = [session(), session()]
  // The slide turns upright first, so that the table then fills it from edge to edge, 540 of 540.
  applyEditorActions(source, [
    { type: 'updateSlideSize', width: 540, height: 960 },
    { type: 'addTable', slideId: '256', values: [['Threat', 'Impact']], x: 0, y: 100, width: 540, height: 40 },
  ])
  const { slides, ...found } = source.peekDocument()
  const [slide] = slides as [PptxSlide]
  // Keeps nothing but the table, and marks it as inherited so that it counts as part of the layout
  // and not as something that the slide itself says.
  const elements = slide.elements
    .filter(({ type }) => type === 'table')
    .map((table) => ({ ...table, sourceTransform: { inheritedProjection: true } }))
  const shown = { ...slide, elements }
  const foreign = foreignSlides({ ...found, slides: [shown] }, [shown])
  applyEditorActions(target, adoptingActions(foreign, 'source', target, 1).actions)
  const { height } = target.peekDocument().slideSize
  // The table has to shrink with its slide to the height here: for a height of 540 that is 540 *
  // 540 / 960, or 303.75, rounded to 304. Anything wider would stick out beside the texts that
  // belong on it.
  expect(target.peekDocument().slides[1]!.elements.map(({ width }) => Math.round(width))).toEqual([
    Math.round((540 * height) / 960),
  ])
})

test('long texts fit the places that they get on slides from elsewhere, and in another layout', () => {
  const [source, target] = [session(), session()]
  target.setTextMeasurer((_deck, _slide, element) => measureText(element))
  const { slides, layouts } = source.peekDocument()
  const slideId = slides[0]!.id
  const layoutOf = (kind: string) => layouts!.find(({ type }) => type === kind)!.id
  applyEditorActions(source, [{ type: 'applySlideLayout', slideId, layout: layoutOf('obj') }])
  const bodyOf = (of: PptxKernelSession, at: number) => of.peekDocument().slides[at]!.elements[1] as PptxTextElement
  // Twelve lines are too many for the place at full size, which the first expectation on the scale
  // depends on.
  const text = Array.from({ length: 12 }, () => 'Ships leave the harbour at dawn and come back').join('\n')
  applyEditorActions(source, [{ type: 'rewriteSlideText', slideId, elementId: bodyOf(source, 0).id, text }])
  const found = source.peekDocument()
  const { actions, slideIds } = adoptingActions(foreignSlides(found, [found.slides[0]!]), 'destination', target, 1)
  applyEditorActions(target, actions)
  // Gives the size of the letters in percent, with 100 for a text that isn't shrunk, so that the
  // steps can be compared: below 100 in the one broad place, smaller still in one of two columns,
  // and the same again after the slide is reset to that layout.
  const scaleOf = ({ autoFit }: PptxTextElement) => (autoFit?.type === 'normal' && autoFit.fontScale) || 100
  const scale = scaleOf(bodyOf(target, 1))
  expect(scale).toBeLessThan(100)
  const layout = { type: 'applySlideLayout', slideId: slideIds[0]!, layout: layoutOf('twoObj') } as const
  // withFittedPlaces gets the actions before they are applied, the slides that they concern and
  // the session as it is now. What it returns is applied in place of the plain action.
  applyEditorActions(target, withFittedPlaces([layout], new Set(slideIds), target))
  const smaller = scaleOf(bodyOf(target, 1))
  expect(smaller).toBeLessThan(scale)
  // Also on a slide that gets back all that its layout says.
  const reset = {
    type: 'applyDeckLayout',
    slideId: slideIds[0]!,
    layoutId: layoutOf('twoObj'),
    reconcile: true,
  } as const
  applyEditorActions(target, withFittedPlaces([reset], new Set(slideIds), target))
  expect(scaleOf(bodyOf(target, 1))).toBe(smaller)
  // Other headings leave it as it is, also where it has run over its place before.
  const headings = { ...target.peekDocument().theme!, majorFont: { latin: 'Georgia' } }
  // This body has never been fitted: it was written in the source, which gets its measurer only on
  // the next line. A change of the heading font alone must not be taken as a reason to shrink it
  // now.
  const body = bodyOf(source, 0)
  source.setTextMeasurer((_deck, _slide, element) => measureText(element))
  applyEditorActions(source, withFittedPlaces([{ type: 'restyleDeck', theme: headings }], new Set([slideId]), source))
  expect(bodyOf(source, 0)).toEqual(body)
})

test('a table and a line are seen on their new slide, also where the layout there has a dark text of that slide in their place', () => {
  const [source, target] = [session(), session()]
  const { slides, layouts } = source.peekDocument()
  const slideId = slides[0]!.id
  applyEditorActions(source, [
    { type: 'applySlideLayout', slideId, layout: layouts!.find(({ type }) => type === 'obj')!.id },
  ])
  const elementId = source.peekDocument().slides[0]!.elements[1]!.id
  // The text gets a dark fill and moves to the corner, clear of the table and the line. Its place
  // in the layout is where these two stand, so on the target it could end up behind them.
  applyEditorActions(source, [
    { type: 'rewriteSlideText', slideId, elementId, text: 'TOC' },
    { type: 'updateElementGeometry', slideId, elements: [{ elementId, x: 0, y: 0, width: 80, height: 50 }] },
    { type: 'updateElementFill', slideId, elementIds: [elementId], fill: { type: 'solid', color: '#83276B' } },
    { type: 'addTable', slideId, values: [['Ships']], x: 200, y: 200, width: 300, height: 40 },
    { type: 'addLine', slideId, id: `${slideId}.90`, x1: 200, y1: 220, x2: 500, y2: 220 },
    { type: 'updateElementLine', slideId, elementIds: [`${slideId}.90`], line: { color: '#83276B' } },
  ])
  const tableOf = (deck: PptxKernelSession, at: number) =>
    deck.peekDocument().slides[at]!.elements.find((element) => element.type === 'table')!
  // Without a fill of its own the cell shows what lies behind it, and tx1 is a theme colour, so
  // how its words look depends on the slide that they come to.
  applyEditorActions(source, [
    {
      type: 'updateTableCellStyle',
      slideId,
      elementId: tableOf(source, 0).id,
      fill: null,
      textStyle: { color: 'theme:tx1' },
    },
  ])
  const found = source.peekDocument()
  applyEditorActions(
    target,
    adoptingActions(foreignSlides(found, [found.slides[0]!]), 'destination', target, 1).actions,
  )
  // The words stay black, rather than turn light as they would have to on the dark box.
  expect(tableOf(target, 1).rows[0]!.cells[0]!.text[0]!.runs[0]).toMatchObject({ text: 'Ships', color: '#000000' })
  const line = { color: '#83276B' }
  // The line has the same colour as the fill of that box, 83276B, and would vanish on it. It has
  // to keep this colour, and it is still the last element, as it was when it was added.
  expect(target.peekDocument().slides[1]!.elements.at(-1)).toMatchObject({ line, border: line.color })
})

test('a box that is as high as its text grows with the letters of another theme, and other boxes stay', () => {
  const deck = session()
  deck.setTextMeasurer((_deck, _slide, element) => measureText(element))
  const slideId = deck.peekDocument().slides[0]!.id
  const box = { type: 'addTextBox', slideId, x: 0, y: 0, width: 200, height: 30 } as const
  applyEditorActions(deck, [
    { ...box, text: 'Our hut' },
    { ...box, text: 'Our inn' },
  ])
  const boxes = () => deck.peekDocument().slides[0]!.elements.slice(-2) as PptxTextElement[]
  // Only the second box names a font itself. A new body font in the theme therefore reaches the
  // first box alone.
  applyEditorActions(deck, [{ type: 'updateTextStyle', slideId, elementIds: [boxes()[1]!.id], fontFamily: 'Arial' }])
  const { theme } = deck.peekDocument()
  const wider = { ...theme!, minorFont: { latin: 'Verdana' } }
  applyEditorActions(deck, withFittedPlaces([{ type: 'restyleDeck', theme: wider }], new Set([slideId]), deck))
  // The first box was 30 high and grows to 38.4 for letters in Verdana; the one in Arial keeps its
  // 30.
  expect(boxes().map(({ height }) => height)).toEqual([38.4, 30])
})

test('words that just fit into a shape get smaller in a wider font, and as large again in a narrower one', () => {
  const deck = session()
  deck.setTextMeasurer((_deck, _slide, element) => measureText(element))
  const slideId = deck.peekDocument().slides[0]!.id
  const box = { type: 'addTextBox', slideId, x: 0, y: 0, width: 190, height: 42 } as const
  // The second one has run over its shape before.
  applyEditorActions(deck, [
    { ...box, text: 'Harbour office' },
    { ...box, text: 'Harbour office and crew' },
  ])
  const shapes = () => deck.peekDocument().slides[0]!.elements.slice(-2) as PptxTextElement[]
  const elementIds = shapes().map(({ id }) => id)
  // Turns fitting off for both, so that each starts with its letters at full size and the box
  // doesn't grow with them.
  applyEditorActions(deck, [{ type: 'updateTextBoxFormat', slideId, elementIds, autoFit: { type: 'none' } }])
  const { theme } = deck.peekDocument()
  // The fonts are applied one after the other to the same deck, so the round for Calibri starts
  // from letters that were shrunk for Verdana. A missing scale counts as 100.
  const scales = ['Verdana', 'Calibri'].map((latin) => {
    const restyled = { type: 'restyleDeck', theme: { ...theme!, minorFont: { latin } } } as const
    applyEditorActions(deck, withFittedPlaces([restyled], new Set([slideId]), deck))
    return shapes().map(({ autoFit }) => autoFit?.fontScale ?? 100)
  })
  // The short text goes down to 95 and comes back to 100. The longer one was too long for its
  // shape before any change of font, so it isn't touched in either round.
  expect(scales).toEqual([
    [95, 100],
    [100, 100],
  ])
})

test('words of a table stay whole in a wider font, as long as other columns have room', () => {
  const deck = session()
  const slideId = deck.peekDocument().slides[0]!.id
  const values = [['Id', 'Honeycombs', 'Queen bee']]
  applyEditorActions(deck, [{ type: 'addTable', slideId, x: 0, y: 0, width: 450, height: 40, values }])
  const table = () => deck.peekDocument().slides[0]!.elements.find((element) => element.type === 'table')!
  const theme = deck.peekDocument().theme!
  const restyled = (latin: string) => [{ type: 'restyleDeck', theme: { ...theme, minorFont: { latin } } } as const]
  // The narrower font comes first and must leave three equal columns, 450 / 3 or 150 each. The
  // change below can then only come from Verdana.
  applyEditorActions(deck, withFittedPlaces(restyled('Calibri'), new Set([slideId]), deck))
  expect(table().colWidths).toEqual([150, 150, 150])
  applyEditorActions(deck, withFittedPlaces(restyled('Verdana'), new Set([slideId]), deck))
  const [id, combs, queen] = table().colWidths
  // Honeycombs is one word and can't go on to a second line, so its column takes more than 180.
  // The table stays 450 wide and the third column 150, so the room comes out of the first, which
  // is left with less than 120 for its short word.
  expect(combs).toBeGreaterThan(180)
  // Lines of others stay whole, too.
  expect(queen).toBeCloseTo(150)
  expect(id! + combs! + queen!).toBeCloseTo(450)
})

test('tables get smaller letters where the font here would break their lines, and only there', () => {
  const [source, target] = [session(), session()]
  target.setTextMeasurer((_deck, _slide, element) => measureText(element))
  const wider = { ...target.peekDocument().theme!, minorFont: { latin: 'Verdana' } }
  applyEditorActions(target, [{ type: 'restyleDeck', theme: wider }])
  const slideId = source.peekDocument().slides[0]!.id
  const table = { type: 'addTable', slideId, x: 0, y: 0, height: 20 } as const
  // The same words in two widths: at full size 195 is too narrow for them in Verdana, while 300
  // has room.
  applyEditorActions(source, [
    { ...table, width: 195, values: [['Ship and crew']] },
    { ...table, width: 300, values: [['Ship and crew']] },
  ])
  const found = source.peekDocument()
  const { actions } = adoptingActions(foreignSlides(found, [found.slides[0]!]), 'destination', target, 1)
  applyEditorActions(target, actions)
  const tables = (slide: PptxSlide) => slide.elements.filter((element) => element.type === 'table')
  const made = tables(target.peekDocument().slides[1]!)
  // Both tables take the body font here. Only the narrow one pays for it with smaller letters, 16
  // instead of the 18 that the broad one keeps.
  expect(made.flatMap(({ rows }) => rows[0]!.cells[0]!.text[0]!.runs)).toMatchObject([
    { fontFamily: 'Verdana', fontSize: 16 },
    { fontFamily: 'Verdana', fontSize: 18 },
  ])
  // What points at their rows still does.
  for (const { rows } of made) expect(rows[0]!.height).toBeGreaterThan(30)
})

test('words that stand out from their text do so in the look here, too', () => {
  const [source, target] = [session(), session()]
  const other = { ...target.peekDocument().theme!, minorFont: { latin: 'Verdana' } }
  applyEditorActions(target, [{ type: 'restyleDeck', theme: other }])
  const { slides, layouts } = source.peekDocument()
  const slideId = slides[0]!.id
  const layout = layouts!.find(({ type }) => type === 'obj')!.id
  applyEditorActions(source, [{ type: 'applySlideLayout', slideId, layout }])
  const elementId = source.peekDocument().slides[0]!.elements[1]!.id
  // Offsets count the characters of the paragraph and leave out the end: 0 to 5 is Never, 6 to 11
  // is drink, 12 to 13 is the 5, and 15 to 16 is the 3 after m.
  const letters = (startOffset: number, endOffset: number) => ({
    ...({ type: 'updateTextRangeStyle', slideId, elementId } as const),
    ranges: [{ paragraphIndex: 0, startOffset, endOffset }],
  })
  applyEditorActions(source, [
    { type: 'rewriteSlideText', slideId, elementId, text: 'Never drink 5 m3 of H2O' },
    { ...letters(0, 5), color: 'theme:accent2' },
    { ...letters(6, 11), strike: true, underline: true },
    { ...letters(15, 16), baseline: 30 },
    // It looks like the others, though it says so itself.
    { ...letters(12, 13), fontFamily: source.peekDocument().theme!.minorFont!.latin! },
  ])
  const found = source.peekDocument()
  const { actions } = adoptingActions(foreignSlides(found, [found.slides[0]!]), 'destination', target, 1)
  applyEditorActions(target, actions)
  const { theme, slides: made } = target.peekDocument()
  const { runs } = (made[1]!.elements.find(({ placeholder }) => placeholder?.idx === 1) as PptxTextElement)
    .paragraphs[0]!
  // What stands out still does, but by the theme here: Never has accent2 of the target. The 5 only
  // named the body font of its source, so it follows the body font here, Verdana, through +mn-lt.
  // The 2 in H2O was not raised and stays inside a plain run.
  expect(runs).toMatchObject([
    { text: 'Never', color: `#${theme!.colors!.accent2}`, themeRefs: { color: 'theme:accent2' } },
    { text: ' ' },
    { text: 'drink', strike: true, underline: true },
    { text: ' ' },
    { text: '5', fontFamily: 'Verdana', themeRefs: { fontFamily: '+mn-lt' } },
    { text: ' m' },
    { text: '3', baseline: 30 },
    { text: ' of H2O' },
  ])
})

test('what a slide says stays where it is if the layout here has only a badge for it, and can be read', () => {
  const source = session()
  const slideId = source.peekDocument().slides[0]!.id
  const layout = source.peekDocument().layouts!.find(({ type }) => type === 'obj')!.id
  // Takes the place of a closing tag, so it ends with that tag itself and puts a fill before it.
  const badge = '<a:solidFill><a:srgbClr val="802060"/></a:solidFill></p:spPr>'
  const badged = Deck.create().rewritten({
    // Shapes with a self-closing spPr are opened up first; otherwise they would have no closing
    // tag to put the fill before. The id of a layout is the path of its part, so it can serve as
    // the key here.
    [layout]: (markup) => markup.replaceAll('<p:spPr/>', '<p:spPr></p:spPr>').replaceAll('</p:spPr>', badge),
  })
  const target = PptxKernelSession.open(OfficeKernelInstance.from(createKernel), badged.kernel.save(), 'deck')
  applyEditorActions(source, [{ type: 'applySlideLayout', slideId, layout }])
  const body = source.peekDocument().slides[0]!.elements[1]!
  // White letters can be read in the source because the slide is given a dark inherited background
  // further down. That background doesn't belong to the target.
  applyEditorActions(source, [
    { type: 'rewriteSlideText', slideId, elementId: body.id, text: 'All' },
    { type: 'updateTextStyle', slideId, elementIds: [body.id], color: '#FFFFFF', fontSize: 17 },
    { type: 'addTable', slideId, values: [['48']], x: 200, y: 300, width: 400, height: 40 },
  ])
  const found = source.peekDocument()
  const [slide] = found.slides
  // Ties the table to place 1 of the layout, which gives it a reason to move to the badge, and
  // states no height for it.
  const elements = slide!.elements.map((one) =>
    one.type === 'table' ? { ...one, height: 0, placeholder: { type: 'obj', idx: 1 } } : one,
  )
  const foreign = foreignSlides(found, [{ ...slide!, elements, inheritedBackground: '#102030' }])
  applyEditorActions(target, adoptingActions(foreign, 'destination', target, 1).actions)
  const { elements: made } = target.peekDocument().slides[1]!
  expect(made.find(({ type }) => type === 'table')).toMatchObject({ x: 200, y: 300, width: 400 })
  const text = made.find((one) => one.type === 'text' && one.paragraphs[0]!.runs[0]?.text === 'All')
  // Position, width and size of the letters are those of the source, not those of the badge.
  expect(text).toMatchObject({ x: body.x, width: body.width, paragraphs: [{ runs: [{ fontSize: 17 }] }] })
  // The text must not take the fill of the badge along with its place.
  expect(text).not.toHaveProperty('fill')
  // Without the dark ground of the source, white letters could no longer be read.
  expect(text).not.toHaveProperty('paragraphs[0].runs[0].color', '#FFFFFF')
})

test('a slide with texts gets a layout with a place for them', () => {
  const [source, target] = [session(), session()]
  const { slides, layouts } = source.peekDocument()
  const layoutOf = (kind: string) => layouts!.find(({ type }) => type === kind)!.id
  applyEditorActions(source, [{ type: 'applySlideLayout', slideId: slides[0]!.id, layout: layoutOf('obj') }])
  const [title, body] = source.peekDocument().slides[0]!.elements
  applyEditorActions(source, [
    { type: 'rewriteSlideText', slideId: slides[0]!.id, elementId: title!.id, text: 'Ships' },
    { type: 'rewriteSlideText', slideId: slides[0]!.id, elementId: body!.id, text: 'All' },
  ])
  // All slides here use titleOnly, which makes it the usual layout of the target, yet it has no
  // place for a body.
  applyEditorActions(
    target,
    slides.map(({ id }) => ({ type: 'applySlideLayout', slideId: id, layout: layoutOf('titleOnly') })),
  )
  const found = source.peekDocument()
  const foreign = foreignSlides(found, [found.slides[0]!])
  // Gives the slide a layout name and type of its own, so that the choice has to go by the places
  // that its texts need, not by a like-named layout.
  const unknown = {
    ...foreign,
    slides: foreign.slides.map((one) => ({ ...one, layoutName: 'Ours', layoutType: 'cust' })),
  }
  applyEditorActions(target, adoptingActions(unknown, 'destination', target, 1).actions)
  const { layoutId } = target.peekDocument().slides[1]!
  // Looks the chosen layout up among those of the source, which works because both decks come from
  // the same fixture.
  const places = layouts!.find(({ id }) => id === layoutId)!.elements.map(({ placeholder }) => placeholder?.type)
  expect(places).toContain('obj')
})

test('a slide behind a page with which a part begins looks like most slides, also where such pages have a master of their own', () => {
  const [source, target] = [session(), session()]
  const found = source.peekDocument()
  const layoutOf = (kind: string) => found.layouts!.find(({ type }) => type === kind)!.id
  const [first, second] = found.slides
  const foreign = foreignSlides(found, [{ ...second!, layoutId: layoutOf('titleOnly') }])
  // Removes the layout that the slide asks for, and gives the section header a master of its own.
  // For the other layouts the spread adds nothing.
  const layouts = found
    .layouts!.filter(({ type }) => type !== 'titleOnly')
    .map((one) => ({ ...one, ...(one.type === 'secHead' && { masterId: 'parts' }) }))
  const usual = { ...second!, layoutId: layoutOf('obj') }
  // The new slide goes in at index 1, right behind the section header. The slide after that one
  // has the obj layout, and this is what has to be followed.
  const deck = { ...target.peekDocument(), layouts, slides: [{ ...first!, layoutId: layoutOf('secHead') }, usual] }
  // Made from the target, so other calls still reach the real session, while peekDocument gives
  // the altered deck. The actions aren't applied, since the real document knows nothing of the
  // changes; the pasteSlides action already names the chosen layout.
  const seen = Object.create(target, { peekDocument: { value: () => deck } }) as PptxKernelSession
  const { actions } = adoptingActions(foreign, 'destination', seen, 1)
  const [pasted] = actions.flatMap((one) => (one.type === 'pasteSlides' ? one.slides : []))
  expect(pasted!.layoutId).toBe(layoutOf('obj'))
})

test('of layouts that no slide has yet, one without a drawing in its middle is taken', () => {
  const [source, target] = [session(), session()]
  const found = source.peekDocument()
  const layoutOf = (kind: string) => found.layouts!.find(({ type }) => type === kind)!
  const foreign = foreignSlides(found, [{ ...found.slides[1]!, layoutId: layoutOf('titleOnly').id }])
  const { width, height } = found.slideSize
  // Covers the middle third over the whole width: on a slide 540 high it reaches from 180 to 360.
  const band = { id: 'band', type: 'shape', x: 0, y: height / 3, width, height: height / 3, fill: '#00B2BF' } as const
  const crossed = { ...layoutOf('obj'), elements: [...layoutOf('obj').elements, band as PptxElement] }
  // titleOnly, which the slide asks for, isn't offered, and the one slide here uses the title
  // layout. That leaves the crossed layout and twoObj; the crossed one comes first in the list and
  // must lose all the same.
  const layouts = [layoutOf('title'), crossed, layoutOf('twoObj')]
  const deck = { ...target.peekDocument(), layouts, slides: [{ ...found.slides[0]!, layoutId: layoutOf('title').id }] }
  const seen = Object.create(target, { peekDocument: { value: () => deck } }) as PptxKernelSession
  const { actions } = adoptingActions(foreign, 'destination', seen, 1)
  const [pasted] = actions.flatMap((one) => (one.type === 'pasteSlides' ? one.slides : []))
  expect(pasted!.layoutId).toBe(layoutOf('twoObj').id)
})

test('a text beside a picture stays beside it where the columns here are of another kind', () => {
  const source = session()
  const { slides, layouts } = source.peekDocument()
  const slideId = slides[0]!.id
  const layout = layouts!.find(({ type }) => type === 'twoObj')!
  applyEditorActions(source, [{ type: 'applySlideLayout', slideId, layout: layout.id }])
  const [left, right] = source
    .peekDocument()
    .slides[0]!.elements.filter(({ placeholder }) => placeholder?.type === 'obj')
  applyEditorActions(source, [{ type: 'rewriteSlideText', slideId, elementId: right!.id, text: 'Ships' }])
  const found = source.peekDocument()
  const { id, placeholder, x, y, width, height } = left!
  // Stands in the left column with the id and the place of the text that was there, 40 lower and
  // 80 less high, so its middle stays where it was.
  const picture: PptxElement = {
    id,
    type: 'image',
    placeholder: placeholder!,
    x,
    y: y + 40,
    width,
    height: height - 80,
  }
  // The empty text of the left column has to go, since the picture takes over its id and its
  // place.
  const others = found.slides[0]!.elements.filter((one) => one.id !== id)
  const foreign = foreignSlides(found, [{ ...found.slides[0]!, elements: [...others, picture] }])
  // Turns the places numbered 1 and 2 into body places, so their kind no longer matches the obj
  // places of the source. The lookahead finds the tags by their number and leaves the rest of them
  // as it is.
  const columns = (markup: string) => markup.replaceAll(/<p:ph (?=[^>]*idx="[12]")/g, '<p:ph type="body" ')
  const made = Deck.create().rewritten({ [layout.id]: columns })
  const target = PptxKernelSession.open(OfficeKernelInstance.from(createKernel), made.kernel.save(), 'deck')
  applyEditorActions(target, adoptingActions(foreign, 'destination', target, 1).actions)
  const { elements } = target.peekDocument().slides[1]!
  // The picture keeps its column, and the words stay in the right one rather than take the first
  // place that fits a text.
  expect(elements.filter(({ type }) => type === 'image')).toMatchObject([{ x, width }])
  const texts = elements.filter((one) => one.type === 'text' && one.paragraphs[0]?.runs[0])
  expect(texts).toMatchObject([{ x: right!.x, paragraphs: [{ runs: [{ text: 'Ships' }] }] }])
})

test('words beside a loose picture stay there where the layout here would put them on it', () => {
  const [source, target] = [session(), session()]
  target.setTextMeasurer((_deck, _slide, element) => measureText(element))
  const { slides, layouts } = source.peekDocument()
  const slideId = slides[0]!.id
  const layout = layouts!.find(({ type }) => type === 'twoObj')!.id
  applyEditorActions(source, [{ type: 'applySlideLayout', slideId, layout }])
  const [left, right] = source
    .peekDocument()
    .slides[0]!.elements.filter(({ placeholder }) => placeholder?.type === 'obj')
  const { x, y, width, height } = left!
  // The empty left text is deleted and a picture put exactly where it was. Unlike the text it
  // isn't tied to a place of the layout, so only its position tells that the left side is taken.
  applyEditorActions(source, [
    { type: 'rewriteSlideText', slideId, elementId: right!.id, text: 'Ships' },
    { type: 'deleteSelection', slideId, elementIds: [left!.id] },
    { type: 'addImage', slideId, src: picture(0, 0, 200), x, y, width, height },
  ])
  const found = source.peekDocument()
  const { slides: given, ...foreign } = foreignSlides(found, [found.slides[0]!])
  // Makes the slide ask for the layout with a single content place. That place also covers the
  // left half, so the words would lie on the picture; they have to keep the x and width of the
  // right column instead.
  const single = given.map((slide) => ({ ...slide, layoutType: 'obj', layoutName: 'Title and Content' }))
  applyEditorActions(target, adoptingActions({ ...foreign, slides: single }, 'destination', target, 1).actions)
  const { elements } = target.peekDocument().slides[1]!
  const words = elements.find((one) => one.type === 'text' && one.paragraphs[0]?.runs[0]?.text === 'Ships')
  expect(words).toMatchObject({ x: right!.x, width: right!.width })
})

test('two columns of words look alike where the layout here has one narrow place with smaller letters', () => {
  const [source, target] = [session(), session()]
  const { slides, layouts } = source.peekDocument()
  const slideId = slides[0]!.id
  const layoutOf = (kind: string) => layouts!.find(({ type }) => type === kind)!
  applyEditorActions(source, [{ type: 'applySlideLayout', slideId, layout: layoutOf('twoObj').id }])
  const found = () => source.peekDocument()
  const columns = found().slides[0]!.elements.filter(({ placeholder }) => placeholder?.type === 'obj')
  applyEditorActions(
    source,
    columns.map(({ id: elementId }) => ({ type: 'rewriteSlideText', slideId, elementId, text: 'Ships' }) as const),
  )
  const small = <T extends object>(style: T) => ({ ...style, fontSize: 12 })
  const { elements, ...obj } = layoutOf('obj')
  // Changes the content place only: half as wide, 20 higher and with letters of 12. The title and
  // all other elements are passed on as they are.
  const narrow = elements.map((one) => {
    if (one.type !== 'text' || one.placeholder?.type !== 'obj') return one
    const paragraphs = one.paragraphs.map(({ runs, ...rest }) => ({ ...rest, runs: runs.map(small) }))
    return { ...one, paragraphs, width: one.width / 2, y: one.y - 20 }
  })
  // This is the only layout on offer, so two columns have to make do with one place.
  const deck = { ...target.peekDocument(), layouts: [{ ...obj, elements: narrow }] }
  const seen = Object.create(target, { peekDocument: { value: () => deck } }) as PptxKernelSession
  const { actions } = adoptingActions(foreignSlides(found(), [found().slides[0]!]), 'destination', seen, 1)
  const [pasted] = actions.flatMap((one) => (one.type === 'pasteSlides' ? one.slides : []))
  const texts = pasted!.elements.flatMap((one) => (one.type === 'text' && one.paragraphs[0]?.runs[0] ? [one] : []))
  // Both texts get the same top and the same letters. If only the first one took the place, the
  // second would keep its old size and stand 20 lower.
  expect(texts.map(({ y, paragraphs }) => [y, paragraphs[0]!.runs[0]!.fontSize])).toEqual([
    [columns[0]!.y - 20, 12],
    [columns[0]!.y - 20, 12],
  ])
})

test('a chart stays as wide as it was where the layout here has only a narrow place', () => {
  const [source, target] = [session(), session()]
  const { slides, layouts } = source.peekDocument()
  const slideId = slides[0]!.id
  const layout = layouts!.find(({ type }) => type === 'obj')!.id
  applyEditorActions(source, [{ type: 'applySlideLayout', slideId, layout }])
  const placeholderId = source.peekDocument().slides[0]!.elements[1]!.id
  const series = [{ name: 'S', values: [1, 2] }]
  // placeholderId puts the chart into the content place, so it is tied to a place whose
  // counterpart here is only half as wide.
  applyEditorActions(source, [{ type: 'addChart', slideId, categories: ['x', 'y'], series, placeholderId }])
  const found = source.peekDocument()
  const { width } = found.slides[0]!.elements.find(({ type }) => type === 'chart')!
  const narrow = layouts!.map((one) => ({
    ...one,
    elements: one.elements.map((element) => ({ ...element, width: element.width / 2 })),
  }))
  const deck = { ...target.peekDocument(), layouts: narrow }
  const seen = Object.create(target, { peekDocument: { value: () => deck } }) as PptxKernelSession
  const { actions } = adoptingActions(foreignSlides(found, [found.slides[0]!]), 'destination', seen, 1)
  const [pasted] = actions.flatMap((one) => (one.type === 'pasteSlides' ? one.slides : []))
  // The width is the one that the chart had in the source, not the halved one of the place.
  expect(pasted!.elements.find(({ type }) => type === 'chart')).toMatchObject({ width })
})

test('a title page gets the layout for title pages, also where that doesn’t say what it is', () => {
  const source = session()
  const found = source.peekDocument()
  const { id } = found.layouts!.find(({ type }) => type === 'title')!
  // With a string as its pattern, replace changes the first match only. The layout no longer says
  // that it is one for title pages, so its places have to tell.
  const made = Deck.create().rewritten({ [id]: (markup) => markup.replace(' type="title"', '') })
  const target = PptxKernelSession.open(OfficeKernelInstance.from(createKernel), made.kernel.save(), 'deck')
  const page = found.slides.find(({ layoutId }) => layoutId === id)!
  const { actions } = adoptingActions(foreignSlides(found, [page]), 'destination', target, 1)
  applyEditorActions(target, actions)
  // The layout is still found under the same id, since rewriting its markup doesn't change the
  // path of its part.
  expect(target.peekDocument().slides[1]!.layoutId).toBe(id)
})

test('a title page on which somebody has put a table gets no lines of title pages through it', () => {
  const [source, target] = [session(), session()]
  const { id: slideId, layoutId } = source.peekDocument().slides[0]!
  // The slide keeps its title layout in the source; just the table on it shows that it isn't used
  // as a title page.
  applyEditorActions(source, [{ type: 'addTable', slideId, values: [['Ships', '12']] }])
  const found = source.peekDocument()
  const { actions } = adoptingActions(foreignSlides(found, [found.slides[0]!]), 'destination', target, 1)
  applyEditorActions(target, actions)
  const { slides, layouts } = target.peekDocument()
  // Makes sure that the layout avoided on the next line is in fact the one for title pages.
  expect(layouts!.find(({ id }) => id === layoutId)!.type).toBe('title')
  expect(slides[1]!.layoutId).not.toBe(layoutId)
})

test('a title page that brings its own dark picture has a light title, wherever that stands here', () => {
  const [source, target] = [session(), session()]
  const { layoutId, id: slideId, elements } = source.peekDocument().slides[0]!
  const elementId = elements[0]!.id
  // The title refers to the light theme colour bg1, and the picture of 20, 30, 60 that makes it
  // readable belongs to the slide itself, so it comes along.
  applyEditorActions(source, [
    { type: 'rewriteSlideText', slideId, elementId, text: 'Ships' },
    { type: 'updateTextStyle', slideId, elementIds: [elementId], color: 'theme:bg1' },
    { type: 'updateSlideBackgroundFill', slideId, fill: { type: 'image', image: { src: picture(20, 30, 60) } } },
  ])
  const found = source.peekDocument()
  applyEditorActions(
    target,
    adoptingActions(foreignSlides(found, [found.slides[0]!]), 'destination', target, 1).actions,
  )
  const made = target.peekDocument().slides[1]!
  expect(made.layoutId).toBe(layoutId)
  // With its own dark picture behind it the title has to stay white, whatever colour titles have
  // in the layout here.
  expect(made.elements[0]).toMatchObject({ paragraphs: [{ runs: [{ text: 'Ships', color: '#FFFFFF' }] }] })
})

test('a long title ends above what stands high on its slide', () => {
  const [source, target] = [session(), session()]
  const { slides, layouts } = source.peekDocument()
  const slideId = slides[0]!.id
  const layout = layouts!.find(({ type }) => type === 'titleOnly')!
  const { x, y, height } = layout.elements.find(({ placeholder }) => placeholder?.type === 'title')!
  // The shape begins at seven tenths of the title's height and so cuts into the lowest three
  // tenths of its place.
  const high = y + 0.7 * height
  applyEditorActions(source, [{ type: 'applySlideLayout', slideId, layout: layout.id }])
  const text = 'Ships and their harbours on both sides of the northern sea, from early spring to late autumn'
  applyEditorActions(source, [
    { type: 'rewriteSlideText', slideId, elementId: source.peekDocument().slides[0]!.elements[0]!.id, text },
    { type: 'addShape', slideId, shapeType: 'rect', x, y: high, width: 400, height: 300 },
  ])
  const found = source.peekDocument()
  applyEditorActions(
    target,
    adoptingActions(foreignSlides(found, [found.slides[0]!]), 'destination', target, 1).actions,
  )
  const [title] = target.peekDocument().slides[1]!.elements
  expect(title).toMatchObject({ y, autoFit: { type: 'normal' } })
  // The title keeps its top and ends where the shape begins, at 0.7 of its height, with normal
  // autofit for the words that no longer have room. Compared to within half a unit.
  expect(title!.height).toBeCloseTo(high - y, 0)
})

test.each([
  ['goes back to its old place', 60, {}],
  [
    'moves up where that was low',
    40,
    { height: expect.closeTo(40), paragraphs: [{ lineSpacing: { unit: 'percent', value: 100 } }] },
  ],
])(
  'a title whose lines stand far apart %s, rather than shrink above what stands high on its slide',
  (_, room, moved) => {
    const source = session()
    const { slides, layouts } = source.peekDocument()
    const slideId = slides[0]!.id
    const layout = layouts!.find(({ type }) => type === 'titleOnly')!
    const { x, y, width, height } = layout.elements.find(({ placeholder }) => placeholder?.type === 'title')!
    const low = { phType: 'title', x, y, width, height: 30 }
    // Only the row that expects a height gets a low title place, 30 high, in the source. The
    // layout has to change before the slide takes it; in the other row the slide has the full
    // place of the layout.
    applyEditorActions(source, [
      ...('height' in moved ? [{ type: 'updateSlideLayout' as const, layoutId: layout.id, placeholders: [low] }] : []),
      { type: 'applySlideLayout', slideId, layout: layout.id },
      { type: 'rewriteSlideText', slideId, elementId: slides[0]!.elements[0]!.id, text: 'Ships' },
      { type: 'addShape', slideId, shapeType: 'rect', x: 40, y: y + room, width: 400, height: 300 },
    ])
    // Raises the line spacing of titles from 90 to 180 percent in the master. With a single group,
    // $1180000 is read as $1 followed by 180000, and the s flag lets the search run over line
    // breaks.
    const wide = (markup: string) => markup.replace(/(<p:titleStyle>.*?<a:spcPct val=")90000/s, '$1180000')
    const made = Deck.create().rewritten({ 'ppt/slideMasters/slideMaster1.xml': wide })
    const target = PptxKernelSession.open(OfficeKernelInstance.from(createKernel), made.kernel.save(), 'deck')
    const found = source.peekDocument()
    const { actions } = adoptingActions(foreignSlides(found, [found.slides[0]!]), 'destination', target, 1)
    applyEditorActions(target, actions)
    // moved is spread last, so its height wins over that of the layout. With the shape 40 below
    // the top, the title gets these 40 and its lines go back to 100 percent; in the other row it
    // just has the y and height of its old place.
    expect(target.peekDocument().slides[1]!.elements[0]).toMatchObject({ y, height, ...moved })
  },
)

test('a title with room on and below a narrow band only doesn’t stand half on it', () => {
  const source = session()
  const { slides, layouts } = source.peekDocument()
  const slideId = slides[0]!.id
  const layoutId = layouts!.find(({ type }) => type === 'titleOnly')!.id
  // In the source the title reaches from 0 to 50 and the table begins at 56, so there is no room
  // for the title to move further down.
  applyEditorActions(source, [
    { type: 'updateSlideLayout', layoutId, placeholders: [{ phType: 'title', x: 40, y: 0, width: 800, height: 50 }] },
    { type: 'applySlideLayout', slideId, layout: layoutId },
    { type: 'rewriteSlideText', slideId, elementId: slides[0]!.elements[0]!.id, text: 'Ships' },
    { type: 'addTable', slideId, values: [['Ships', '12']], x: 40, y: 56, width: 800, height: 400 },
  ])
  // One point is 12,700 units of the file format, so the band below is 720 points wide and 24
  // high. The model counts 96 to the inch instead of 72, which makes that 960 by 32.
  const points = 12_700
  const band =
    '<p:sp><p:nvSpPr><p:cNvPr id="90" name="Band"/><p:cNvSpPr/><p:nvPr/></p:nvSpPr><p:spPr><a:xfrm><a:off x="0" y="0"/>' +
    `<a:ext cx="${720 * points}" cy="${24 * points}"/></a:xfrm><a:prstGeom prst="rect"/>` +
    '<a:solidFill><a:srgbClr val="204060"/></a:solidFill></p:spPr></p:sp>'
  const made = Deck.create().rewritten({
    'ppt/slideMasters/slideMaster1.xml': (markup) => markup.replace('</p:spTree>', `${band}</p:spTree>`),
  })
  const target = PptxKernelSession.open(OfficeKernelInstance.from(createKernel), made.kernel.save(), 'deck')
  const found = source.peekDocument()
  const { actions } = adoptingActions(foreignSlides(found, [found.slides[0]!]), 'destination', target, 1)
  applyEditorActions(target, actions)
  const title = target.peekDocument().slides[1]!.elements.find(({ placeholder }) => placeholder)
  // A height of 50 would reach past the lower edge of the band at 32, half on the band and half
  // below it. The title keeps its top and ends with the band.
  expect(title).toMatchObject({ x: 40, y: 0, width: 800, height: 32 })
})

// Each number is the lightness of one row of the picture, from the top down. The 30 makes a dark
// band over the upper sixth; the second picture is equally light throughout.
test.each([
  ['below the band of the picture here', [30, 240, 240, 240, 240, 240], (_: number, content: number) => content],
  ['where it was on a plain picture', [240, 240, 240, 240, 240, 240], (before: number) => before],
])('what a slide without a title shows at its top comes %s', (_, rows, placeFor) => {
  const [source, target] = [session(), session()]
  const { id: slideId, elements } = source.peekDocument().slides[0]!
  applyEditorActions(source, [
    { type: 'deleteSelection', slideId, elementIds: elements.map(({ id }) => id) },
    { type: 'addShape', slideId, shapeType: 'rect', x: 100, y: 20, width: 300, height: 200 },
    { type: 'addShape', slideId, shapeType: 'rect', x: 100, y: 320, width: 300, height: 50 },
  ])
  // One opaque grey pixel for each row, so the picture is 1 wide and 6 high. It takes the place of
  // the helper of the same name within this test.
  const picture = encodePng(Uint8Array.from(rows.flatMap((light) => [light, light, light, 255])), 1, rows.length)
  const backgroundFill = { type: 'image', image: { src: 'seen' } } as const
  const masters = target.peekDocument().masters!.map((one) => ({ ...one, backgroundFill }))
  const deck = { ...target.peekDocument(), masters }
  // readPart hands out the picture for whatever path is asked, so the source called seen needs no
  // part in the file.
  const seen = Object.create(target, { peekDocument: { value: () => deck }, readPart: { value: () => picture } })
  const found = source.peekDocument()
  const { actions } = adoptingActions(foreignSlides(found, [found.slides[0]!]), 'destination', seen, 1)
  const [slide] = actions.flatMap((one) => (one.type === 'pasteSlides' ? one.slides : []))
  // The top of the master's body place tells where content begins here, which is where the upper
  // shape has to go if there is a band.
  const content = masters[0]!.elements.find(({ placeholder }) => placeholder?.type === 'body')!.y
  const [high, low] = slide!.elements
  expect(high!.y).toBeCloseTo(placeFor(20, content), 0)
  // On the source the tops are 300 apart and the upper shape is 200 high, which gives 1.5. The
  // shapes may move and shrink, but only together, so this ratio has to stay.
  expect((low!.y - high!.y) / high!.height).toBeCloseTo(1.5)
})

test('light words of a dark layout turn dark where those of the picture behind the layout here are', () => {
  const [source, target] = [session(), session()]
  const { layoutId, id: slideId } = source.peekDocument().slides[0]!
  // The dark ground is set on the layout and not on the slide, so it stays behind when the slide
  // takes the look here, while the white of the words is fixed on them.
  applyEditorActions(source, [
    { type: 'updateSlideLayout', layoutId: layoutId!, background: '#12372A' },
    { type: 'addTextBox', slideId, id: '256.60', text: 'Ships', x: 300, y: 400 },
    { type: 'updateTextStyle', slideId, elementIds: ['256.60'], color: '#FFFFFF' },
  ])
  const found = source.peekDocument()
  // An almost white picture on the masters. The words are then judged by the pixels of a picture
  // and not by a plain background colour.
  const backgroundFill = { type: 'image', image: { src: picture(240, 240, 250) } } as const
  const painted = target.peekDocument().masters!.map((one) => ({ ...one, backgroundFill }))
  const deck = { ...target.peekDocument(), masters: painted }
  const seen = Object.create(target, { peekDocument: { value: () => deck } }) as PptxKernelSession
  const { actions } = adoptingActions(foreignSlides(found, [found.slides[0]!]), 'destination', seen, 1)
  const [slide] = actions.flatMap((one) => (one.type === 'pasteSlides' ? one.slides : []))
  const words = slide!.elements.find((one) => one.type === 'text' && one.paragraphs[0]!.runs[0]?.text === 'Ships')
  // White on 240, 240, 250 could hardly be seen, so the fixed colour has to give way to black.
  expect(words).toMatchObject({ paragraphs: [{ runs: [{ color: '#000000' }] }] })
})

test('a slide without some of the texts of its layout gets none of them elsewhere', () => {
  const [source, target] = [session(), session()]
  const { slides, layouts } = source.peekDocument()
  const slideId = slides[0]!.id
  const layout = layouts!.find(({ type }) => type === 'obj')!.id
  applyEditorActions(source, [{ type: 'applySlideLayout', slideId, layout }])
  const [title, body] = source.peekDocument().slides[0]!.elements
  // The title is filled and the body deleted, so the slide has fewer texts than its layout has
  // places.
  applyEditorActions(source, [
    { type: 'rewriteSlideText', slideId, elementId: title!.id, text: 'Ships' },
    { type: 'deleteSelection', slideId, elementIds: [body!.id] },
  ])
  const found = source.peekDocument()
  const foreign = foreignSlides(found, [found.slides[0]!])
  applyEditorActions(target, adoptingActions(foreign, 'destination', target, 1).actions)
  const { elements } = target.peekDocument().slides[1]!
  // The layout in the target has a place for a body, too, but no empty text may appear for it.
  expect(elements.map(({ placeholder }) => placeholder?.type)).toEqual(['title'])
})

test('texts of diagrams from other presentations keep their looks in the file', () => {
  const source = session()
  const slideId = '257'
  applyEditorActions(source, [{ type: 'addSmartArt', slideId, layout: 'list1', items: [{ text: '3rd' }] }])
  const path = 'ppt/diagrams/data1.xml'
  const opened = PptxKernelSession.open(OfficeKernelInstance.from(createKernel), source.saveBytes().bytes, 'source')
  const markupIn = (one: PptxKernelSession) =>
    new TextDecoder().decode(Uint8Array.from(one.readResource({ path })!.bytes!))
  // Splits 3rd into a plain 3 and a raised rd. It is written straight into the data part of the
  // diagram, so the test can look for exactly this markup at the end.
  const raised = '<a:r><a:t>3</a:t></a:r><a:r><a:rPr baseline="30000"/><a:t>rd</a:t></a:r>'
  const content = markupIn(opened).replace(/<a:r>(?:(?!<\/a:r>).)*<a:t>3rd<\/a:t><\/a:r>/, raised)
  // replace returns its input unchanged if nothing matches, so this makes sure that the run was
  // found.
  expect(content).toContain(raised)
  opened.changeFiles([{ kind: 'upsert', path, bytes: new TextEncoder().encode(content) }])
  // Made after the part was changed and from the opened session, as the records have to bring
  // along the new content of the diagram.
  const { records } = portableRecords([opened.peekDocument().slides[1]!], opened)
  const target = session()
  const foreign = foreignSlides(opened.peekDocument(), records)
  applyEditorActions(target, adoptingActions(foreign, 'destination', target, 1).actions)
  const saved = PptxKernelSession.open(OfficeKernelInstance.from(createKernel), target.saveBytes().bytes, 'saved')
  // Looks in the saved file and not in the model, because the raised letters have to survive in
  // the markup itself.
  expect(markupIn(saved)).toContain(raised)
})

test('charts that keep their own look have it after saving, too', () => {
  const source = session()
  const { theme } = source.peekDocument()
  const slideId = '257'
  const series = [{ name: 'A', values: [1, 2] }]
  applyEditorActions(source, [
    { type: 'addChart', slideId, categories: ['x', 'y'], series },
    { type: 'addChart', slideId, categories: ['x', 'y'], series, chartType: 'pieChart' },
  ])
  const { slides } = source.peekDocument()
  const { records } = portableRecords([slides[1]!], source)
  const target = session()
  // Two accents, the dark colour and, on the next line, the body font differ from the source.
  // Whatever the charts left to the theme would change with them.
  const colors = { ...theme!.colors, accent1: '00AA00', accent2: 'BB0000', dk1: '0000FF' }
  const minorFont = { ...theme!.minorFont, latin: 'Georgia' }
  applyEditorActions(target, [{ type: 'restyleDeck', theme: { ...theme!, colors, minorFont } }])
  applyEditorActions(
    target,
    adoptingActions(foreignSlides(source.peekDocument(), records), 'source', target, 1).actions,
  )
  const saved = PptxKernelSession.open(OfficeKernelInstance.from(createKernel), target.saveBytes().bytes, 'saved')
  // Takes the colours of single points where a series has them, as in a pie, and otherwise the
  // colour of the series.
  const shown = (all: readonly PptxElement[]) =>
    all.flatMap((one) =>
      one.type === 'chart'
        ? [one.chart!.series.map(({ color, dataPoints }) => dataPoints?.map((point) => point.color) ?? color)]
        : [],
    )
  const before = shown(slides[1]!.elements)
  // One colour for the series of the first chart and two for the points of the pie. Without this,
  // two empty lists could pass as equal.
  expect(before.flat(2)).toHaveLength(3)
  const [first] = saved.peekDocument().slides[1]!.elements.filter((one) => one.type === 'chart')
  expect(shown(saved.peekDocument().slides[1]!.elements)).toEqual(before)
  const lines = ({ chart }: PptxChartElement) =>
    Object.values(chart!.axes!).map(({ line, majorGridline }) => [line?.color, majorGridline?.color])
  expect(lines(first!)).toEqual(lines(slides[1]!.elements.find((one) => one.type === 'chart')!))
  // Searches the whole chart as JSON, so that a font is found wherever in the chart it is named.
  // The only one allowed is the body font of the source; Georgia would mean that a text follows
  // the theme here.
  const fonts = new Set(JSON.stringify(first!.chart).match(/"fontFamily":"[^"]*"/g))
  expect([...fonts]).toEqual([`"fontFamily":"${theme!.minorFont!.latin}"`])
})

test('what a hidden group of a master hides stays hidden on slides that bring it along', () => {
  const group =
    '<p:grpSp><p:nvGrpSpPr><p:cNvPr id="90" name="Grid" hidden="1"/><p:cNvGrpSpPr/><p:nvPr userDrawn="1"/></p:nvGrpSpPr><p:grpSpPr/>' +
    '<p:sp><p:nvSpPr><p:cNvPr id="91" name="Line"/><p:cNvSpPr/><p:nvPr userDrawn="1"/></p:nvSpPr><p:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="9000" cy="9000"/></a:xfrm><a:prstGeom prst="rect"/></p:spPr></p:sp></p:grpSp>'
  // Only the group is marked as hidden; the line in it says nothing about that. The line has to be
  // hidden on its own account if it leaves the group and the master behind.
  const deck = Deck.create().rewritten({
    'ppt/slideMasters/slideMaster1.xml': (master) => master.replace('</p:spTree>', `${group}</p:spTree>`),
  })
  const source = PptxKernelSession.open(OfficeKernelInstance.from(createKernel), deck.kernel.save(), 'deck')
  const found = source.peekDocument()
  const { records } = portableRecords([found.slides[1]!], source)
  const target = session()
  applyEditorActions(target, adoptingActions(foreignSlides(found, records), 'source', target, 1).actions)
  const saved = PptxKernelSession.open(OfficeKernelInstance.from(createKernel), target.saveBytes().bytes, 'saved')
  const lines = [target, saved].map((one) =>
    one
      .peekDocument()
      .slides[1]!.elements.filter(({ name }) => name === 'Line')
      .map(isElementHidden),
  )
  // One line in the live target and one in the saved file, both hidden. An empty list would mean
  // that the line was lost on the way, which is not the same as hidden.
  expect(lines).toEqual([[true], [true]])
})
