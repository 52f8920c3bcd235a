/*
 * Runs operations on small decks from the fixture and checks what outlasts a change of layout:
 * bullets a user removed, boxes, row heights and the identity of elements. Slides and layouts are
 * read from `deck.model` again after each run, because an earlier result doesn't show later
 * changes; ids are what carries over. Several tests go to a second layout and back, since a value
 * can look right in one layout and still be lost on the return.
 */
import { expect, test } from 'vitest'
import type { PptxTableElement, PptxTextElement } from '@/presentation/model'
import { Deck } from '../kernel.fixture'

test('lines whose bullet was taken away stay without one, also by way of a layout that has none', () => {
  const deck = Deck.create().saved()
  const { id: slideId } = deck.model.slides[0]!
  const choose = (kind: string) => {
    const { id: layout } = deck.model.layouts!.find(({ type }) => type === kind)!
    deck.run({ type: 'applySlideLayout', slideId, layout })
  }
  choose('obj')
  const { id: elementId } = deck.model.slides[0]!.elements[1]!
  const line = () => {
    const { paragraphs } = deck.model.slides[0]!.elements.find(({ id }) => id === elementId) as PptxTextElement
    // Absent fields count as false or 0, so a bullet that is missing and one that is set to false
    // compare alike.
    const { bullet = false, marginLeft = 0, indent = 0 } = paragraphs[0]!
    return { bullet, marginLeft, indent }
  }
  deck.run({ type: 'rewriteSlideText', slideId, elementId, text: 'Harbour' })
  // The layout has to give a bullet first, or taking it away below would prove nothing.
  expect(line().bullet).toBe(true)
  const plain = { bullet: false, marginLeft: 0, indent: 0 }
  deck.run({ type: 'updateParagraphStyle', slideId, elementIds: [elementId], ...plain })
  // The values of the line and of this layout now agree. Unless they are recorded as the line's
  // own here, they would pass for inherited and the next layout would bring its bullet back.
  choose('title')
  choose('obj')
  expect(line()).toEqual(plain)
})

test('a layout that is named as a built-in one is the deck’s own, with its placeholders', () => {
  const deck = Deck.create().saved()
  const { id: slideId } = deck.model.slides[0]!
  // This is a name rather than the id of a layout; the deck's layout of type `twoObj` has to be
  // found for it.
  deck.run({ type: 'applySlideLayout', slideId, layout: 'twoContent' })
  const { layoutId, elements } = deck.model.slides[0]!
  expect(deck.model.layouts!.find(({ id }) => id === layoutId)!.type).toBe('twoObj')
  expect(elements.filter(({ placeholder }) => placeholder?.type === 'obj')).toHaveLength(2)
})

test('a list takes the place for text in a layout whose first place is for a picture', () => {
  const deck = Deck.create().saved()
  const { id: slideId } = deck.model.slides[0]!
  const { id: columns, placeholders } = deck.model.layouts!.find(({ type }) => type === 'twoObj')!
  const kinds = ['title', 'pic', 'body'] as const
  // Only the first three places get another kind, by their order; further ones keep theirs. The
  // list can therefore not simply take the first place after the title.
  const changed = placeholders!.map((place, index) => ({ ...place, phType: kinds[index] ?? place.phType }))
  const layoutId = (type: string) => deck.model.layouts!.find((layout) => layout.type === type)!.id
  deck.run({ type: 'applyDeckLayout', slideId, layoutId: layoutId('obj'), reconcile: true })
  const { id: elementId } = deck.model.slides[0]!.elements[1]!
  // The order matters: the text is there before the layout changes, and the layout has its new
  // places before it is applied.
  deck.run(
    { type: 'rewriteSlideText', slideId, elementId, text: 'Harbour' },
    { type: 'updateSlideLayout', layoutId: columns, placeholders: changed },
    { type: 'applyDeckLayout', slideId, layoutId: columns, reconcile: true },
  )
  expect(deck.model.slides[0]!.elements.find(({ id }) => id === elementId)!.placeholder!.type).toBe('body')
})

test('captions in the letters of a placeholder stay below their picture, whatever layout the slide gets', () => {
  const box = '<a:xfrm><a:off x="900000" y="5000000"/><a:ext cx="4000000" cy="400000"/></a:xfrm>'
  // The shape refers to a placeholder by `idx` but has a transform of its own, so its position
  // doesn't come from the layout.
  const caption =
    '<p:sp><p:nvSpPr><p:cNvPr id="90" name="Caption"/><p:cNvSpPr txBox="1"/><p:nvPr><p:ph idx="1"/></p:nvPr></p:nvSpPr>' +
    `<p:spPr>${box}</p:spPr><p:txBody><a:bodyPr/><a:p><a:r><a:t>The harbour</a:t></a:r></a:p></p:txBody></p:sp>`
  const deck = Deck.create().rewritten({
    'ppt/slides/slide1.xml': (markup) => markup.replace('</p:spTree>', `${caption}</p:spTree>`),
  })
  const { id: slideId } = deck.model.slides[0]!
  const place = () => {
    const { x, y, width, height } = deck.model.slides[0]!.elements.find(({ name }) => name === 'Caption')!
    return [x, y, width, height].map(Math.round)
  }
  // Taken once, before the loop, so that small shifts can't add up from layout to layout
  // unnoticed.
  const before = place()
  for (const kind of ['obj', 'twoObj', 'titleOnly']) {
    const { id: layoutId } = deck.model.layouts!.find(({ type }) => type === kind)!
    deck.run({ type: 'applySlideLayout', slideId, layout: layoutId })
    expect(place()).toEqual(before)
    // The slide already has this layout here, so applying it again by the other operation mustn't
    // move the caption either.
    deck.run({ type: 'applyDeckLayout', slideId, layoutId, reconcile: true })
    expect(place()).toEqual(before)
  }
})

test('rows of a table stay as high as they are in the place of another layout', () => {
  const deck = Deck.create().saved()
  const { id: slideId } = deck.model.slides[0]!
  const choose = (kind: string) =>
    deck.run({ type: 'applySlideLayout', slideId, layout: deck.model.layouts!.find(({ type }) => type === kind)!.id })
  choose('obj')
  deck.run({ type: 'addTable', slideId, id: 'prices', values: [['Soup'], ['Fish']] })
  const table = () => deck.model.slides[0]!.elements.find(({ type }) => type === 'table') as PptxTableElement
  const rows = () => table().rows.map(({ height }) => Math.round(height))
  deck.run({ type: 'updateTableLayout', slideId, elementId: table().id, rowHeights: [30, 40] })
  const { width, y } = table()
  choose('twoObj')
  // A column is narrower than the single place, which shows that the table did move to its new
  // place before its rows are compared.
  expect(table().width).toBeLessThan(width * 0.6)
  expect([table().y - y < 1, ...rows()]).toEqual([true, 30, 40])
})

test('the left column keeps its width where a layout has no place for the right one', () => {
  const deck = Deck.create().saved()
  const { id: slideId } = deck.model.slides[0]!
  const choose = (kind: string) =>
    deck.run({
      type: 'applySlideLayout',
      slideId,
      layout: deck.model.layouts!.find(({ type }) => type === kind)!.id,
    })
  choose('twoObj')
  const columns = () => deck.model.slides[0]!.elements.filter(({ placeholder }) => placeholder?.type === 'obj')
  for (const { id: elementId } of columns()) deck.run({ type: 'rewriteSlideText', slideId, elementId, text: 'Harbour' })
  // The ids are compared along with the boxes, so columns that changed sides would fail even if
  // the boxes were the same.
  const boxes = () => columns().map(({ id, x, width }) => [id, x, width])
  const before = boxes()
  choose('obj')
  expect(boxes()).toEqual(before)
  // Nothing stays where the title comes to stand, and each column finds its own side again.
  choose('secHead')
  const [title, text] = deck.model.slides[0]!.elements
  // One unit of overlap is allowed for rounding.
  expect(text!.y).toBeGreaterThanOrEqual(title!.y + title!.height - 1)
  choose('twoObj')
  expect(boxes()).toEqual(before)
})
