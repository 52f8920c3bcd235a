/*
 * Mounts the canvas in a real browser, with a controller behind it, and checks what keys, presses,
 * drags, pasted data, input methods and layout do to the document, the selection and the drawn
 * pages. A round goes from an event on the pages to commands of the canvas, through the controller
 * to a new snapshot, and from that to the next drawing. Much comes late, so polls wait for what
 * must come, and pauses show what stays away. Events are made by hand where their order or timing
 * matters, and sent over the browser's protocol for input methods.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { createApp, defineComponent, h, nextTick, reactive, ref, shallowRef } from 'vue'
import {
  contentControlText,
  createBlankDocument,
  createParagraph,
  type InlineNode,
  numberingPresets,
  type ParagraphBlock,
  paragraphText,
  paragraphsOf,
  type WordBlock,
  type WordSection,
  type WordSelection,
} from '@/word/model'
import { OFFICE_TABLE_MIME_TYPE } from '@/graphics/payloads'
import { createMathNode, createMathRoot } from '@/text/equations'
import { holdKeys, provideShownDocument } from '@/ui/base'
import { WordEditorController } from '@/word/session'
import { defaultRevisionMarkup } from '@/word/render'
import { WordCanvas } from '.'
import { caretAt } from './selection/document-ranges'

/** A canvas with a controller behind it, as an editor has it. */
async function mountCanvas(blocks: readonly WordBlock[], props: object = {}, blank = createBlankDocument('')) {
  // The blocks given take the place of those in the blank document, while its sections, styles,
  // notes and content controls stay. Whoever needs a field, a page size or protection passes a
  // blank document of their own as the third argument.
  const controller = new WordEditorController({ document: { ...blank, blocks } })
  await controller.ready()
  // Shallow, because a view event brings a whole new snapshot that replaces the one before.
  // Nothing within the document is made reactive, so changing a snapshot in place would draw
  // nothing.
  const snapshot = shallowRef(controller.getSnapshot())
  const release = controller.subscribeView((event) => (snapshot.value = event.snapshot))
  const events: [string, ...unknown[]][] = []
  const isShown = ref(true)
  // Runs as the render function: it reads the snapshot and spreads the props anew at each drawing.
  // That is why a reactive object, or one with a getter, can be passed as props and changed later,
  // and why a prop such as "document" replaces the one from the controller.
  const drawCanvas = () => {
    const { document, selection } = snapshot.value
    return h(WordCanvas, {
      document,
      selection,
      style: 'height: 600px',
      // The numbers of lists are asked of the controller, with both arguments handed on, so what
      // the pages show as "2." comes from the same count that the document is edited with.
      listMarkers: (whole, excluded) => controller.listMarkers(whole, excluded),
      // The result isn't awaited here. A test that has pressed a key therefore polls the texts,
      // unless it means to show that they are there at once.
      onWrite: (commands) => void controller.transact(commands),
      // When the canvas reports no selection, the controller keeps the last one, so that text
      // which comes later still has a place to go to.
      onSelectionChange: (next) => next && controller.execute({ type: 'selection.set', selection: next }),
      // Choosing an object on the page is just written down here and changes no selection. Tests
      // that need a selected picture set that selection through the controller themselves.
      onObjectSelect: (...payload) => events.push(['objectSelect', ...payload]),
      ...props,
    })
  }
  // What is provided must be provided during setup, so the component is a setup function that
  // returns the render function. The ref lets a test hide the document and show it again, as
  // switching between open documents does.
  const App = defineComponent(() => {
    provideShownDocument(isShown)
    return drawCanvas
  })
  const element = document.body.appendChild(document.createElement('div'))
  // The width decides how much room there is beside a page: balloons, pages in a row and the view
  // without pages all depend on it. One test widens the element to 1200 px to give a balloon its
  // room.
  element.style.width = '1000px'
  const app = createApp(App)
  app.mount(element)
  // The pages come some time after mounting, so the first block is waited for. Fonts are waited
  // for as well, since letters that change their width later would shift the points that tests
  // press at.
  await vi.waitFor(() => expect(element.querySelector('[data-word-block-id]')).not.toBeNull())
  await document.fonts.ready
  // The app goes first: its handlers call the controller, which therefore has to outlive them.
  // Without this, a canvas left in the page would also answer to events that later tests send to
  // the window.
  onTestFinished(() => {
    app.unmount()
    element.remove()
    release()
    controller.dispose()
  })
  // One element holds the pages and has the focus for them: its children are the pages, and keys,
  // clipboard events and compositions are sent to it.
  const host = element.querySelector<HTMLElement>('[role=textbox]')!
  // Sets the selection through the controller instead of the browser, so it works for blocks whose
  // page isn't drawn yet. With two arguments the selection is a caret, as the end falls back to
  // the offset; with three it is a range. One tick later the canvas has got it, though pages may
  // still be laid out.
  const caret = async (blockId: string, offset: number, end = offset) => {
    host.focus()
    const selection = { anchor: { blockId, offset }, focus: { blockId, offset: end } }
    controller.execute({ type: 'selection.set', selection })
    await nextTick()
  }
  // texts() reads the model and shown() the elements on the page. Tests of typing compare both,
  // since the browser can write into the page what the model has never heard of, and the other way
  // round.
  return {
    controller,
    events,
    host,
    isShown,
    caret,
    texts: () => paragraphsOf(controller.getDocument()).map(paragraphText),
    focus: () => controller.getSelection()?.focus,
    /** Without list markers. */
    shown: () =>
      [...host.querySelectorAll('.qrn-kit-docx-word-paragraph')].map((one) => one.textContent?.replace(/^•/, '')),
  }
}

/**
 * The picture is carried in its own address, so no test waits for a server. How large it stands on
 * the page is said by widthPx and heightPx of the node, not by the image.
 */
const PIXEL = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw=='
/**
 * Ids follow the position in the call: paragraphs('one', 'two') has p0 and p1. Two calls in one
 * test would give the same ids twice, which is why some tests take just the children of the
 * second.
 */
const paragraphs = (...texts: string[]) => texts.map((text, index) => createParagraph(`p${index}`, text))

/**
 * Counts paragraphs from 0. The first place of a row is meant in the document before the keys, the
 * second in the document after them, where Enter or a deletion may have changed the count.
 */
type Place = readonly [paragraph: number, offset: number]

// The offsets at the end are worth tracing. "(c) " at 3 turns into the one character © and a
// space, hence 5 and not 7. Three steps to the right from 2 in "one" select "e", the end of the
// paragraph and "t", so x leaves "onxwo" with the caret at 3.
test.each<[string, keys: string, from: Place, texts: string[], to: Place]>([
  ['letters', 'x1', [0, 3], ['onex1', 'two', 'three'], [0, 5]],
  ['a new paragraph', '{Enter}x', [0, 1], ['o', 'xne', 'two', 'three'], [1, 1]],
  ['a line break', '{Shift>}{Enter}{/Shift}x', [0, 3], ['one\nx', 'two', 'three'], [0, 5]],
  ['deletion', '{Backspace}', [0, 2], ['oe', 'two', 'three'], [0, 1]],
  ['deletion at the start joins', '{Backspace}', [1, 0], ['onetwo', 'three'], [0, 3]],
  ['deletion at the end joins', '{Delete}', [0, 3], ['onetwo', 'three'], [0, 3]],
  ['deletion of a word', '{Control>}{Backspace}{/Control}', [2, 5], ['one', 'two', ''], [2, 0]],
  ['all of it replaced', '{Control>}a{/Control}new', [1, 1], ['new'], [0, 3]],
  [
    'a range over paragraphs replaced',
    '{Shift>}{ArrowRight}{ArrowRight}{ArrowRight}{/Shift}x',
    [0, 2],
    ['onxwo', 'three'],
    [0, 3],
  ],
  ['arrows', '{ArrowDown}{ArrowRight}{ArrowRight}x', [0, 2], ['one', 'two', 'xthree'], [2, 1]],
  [
    'arrows into lines without letters',
    '{Shift>}{Enter}{Enter}{Enter}{/Shift}{ArrowUp}x{ArrowUp}y',
    [0, 3],
    ['one\ny\nx\n', 'two', 'three'],
    [0, 5],
  ],
  ['ends of the line', '{End}x{Home}y', [1, 1], ['one', 'ytwox', 'three'], [1, 1]],
  ['ends of the document', '{Control>}{End}{/Control}x', [0, 0], ['one', 'two', 'threex'], [2, 6]],
  ['a symbol', '(c) ', [0, 3], ['one© ', 'two', 'three'], [0, 5]],
  [
    'a list by its marker, left by an empty item',
    '{End}{Enter}* a{Enter}{Enter}x',
    [0, 0],
    ['one', 'a', 'x', 'two', 'three'],
    [2, 1],
  ],
  ['quotes', '"a"', [1, 0], ['one', '“a”two', 'three'], [1, 3]],
  ['quotes over selected words', '{Shift>}{End}{/Shift}"a"', [1, 0], ['one', '“a”', 'three'], [1, 3]],
  ['a tab', '{Tab}x', [0, 0], ['\txone', 'two', 'three'], [0, 2]],
])('%s', async (_, keys, [paragraph, offset], expected, [last, end]) => {
  const { caret, controller, texts, shown, focus } = await mountCanvas(paragraphs('one', 'two', 'three'))
  await caret(`p${paragraph}`, offset)
  await userEvent.keyboard(keys)
  await expect.poll(texts).toEqual(expected)
  // A line break and a tab are elements without letters in the page, so they are taken out of what
  // is expected: "one\ny\nx\n" is shown as "oneyx". The model above keeps them.
  await expect.poll(shown).toEqual(expected.map((text) => text.replace(/[\n\t]/g, '')))
  // Paragraphs made by Enter have ids that the test can't know, so the expected one is looked up
  // by its position in the document as it is now.
  expect(focus()).toEqual({ blockId: paragraphsOf(controller.getDocument())[last]!.id, offset: end })
})

test.each([
  ['from left to right', 'Tide', false],
  ['from right to left', 'אבגד', true],
])('on and beside the number of a list item %s a click leads before its words', async (_, text, rightToLeft) => {
  // The words begin at 36 pt and the number 18 pt before them, which is 24 px. So the distances of
  // 2 and 12 px before the words fall on or beside the number, and 40 px lies beyond it.
  const format = { rightToLeft, listType: 'decimal', listLevel: 0, leftIndentPt: 36, firstLineIndentPt: -18 } as const
  const { host, focus } = await mountCanvas(paragraphs('one', text).map((one) => ({ ...one, format })))
  // Gives the edges in the order of reading: in text from right to left the start is the right
  // edge. The element with the letters is measured, not the paragraph, which has the number in it.
  const edges = () => {
    const letters = host.querySelector('[data-word-block-id=p1] .qrn-kit-docx-word-inline--text')!
    const { left, right, top } = letters.getBoundingClientRect()
    return rightToLeft ? { start: right, end: left, top } : { start: left, end: right, top }
  }
  // Turns a distance along the text into one along the screen. With -1, the distance of -12 from
  // the start becomes 12 px to the right of the words, where the number stands in text from right
  // to left.
  const way = rightToLeft ? -1 : 1
  // Start and end take turns, so the expected offset changes from 0 to 4 and back with each click.
  // A click that did nothing would leave the offset of the one before and be found out.
  for (const [edge, distance, offset] of [
    ['start', -2, 0],
    ['end', 9, 4],
    ['start', -12, 0],
    ['end', -1, 4],
    ['start', -40, 0],
  ] as const) {
    const { left, top } = host.getBoundingClientRect()
    const place = edges()
    await userEvent.click(host, { position: { x: place[edge] + distance * way - left, y: place.top + 8 - top } })
    await expect.poll(focus).toEqual({ blockId: 'p1', offset })
    // The offset in the model isn't enough: the browser's own caret has to stand in the words as
    // well, not in the number, or the next letters of an input method would go there.
    await expect.poll(() => getSelection()!.anchorNode?.textContent).toBe(text)
  }
})

test('keys go where they point in text from right to left', async () => {
  const turned = paragraphs('אבג').map((one) => ({ ...one, format: { rightToLeft: true } }))
  const { caret, texts } = await mountCanvas(turned)
  await caret('p0', 0)
  // In this text the left arrow goes forward. From 0 it leads behind the first letter, where 1
  // goes; two more steps reach the end, where 2 goes; two to the right pass 2 and the last letter,
  // so 3 lands before that letter.
  await userEvent.keyboard('{ArrowLeft}1{ArrowLeft}{ArrowLeft}2{ArrowRight}{ArrowRight}3')
  await expect.poll(texts).toEqual(['א1ב3ג2'])
})

// Offset 2 can be seen in two places, at the end of the first page and at the top of the second.
// Set from outside it means the top, as the first row shows; one step to the left leads to the
// other side, and letters must go where the caret is seen.
test.each<[string, keys: string, offset: number, shown: [string, string]]>([
  ['text at the top of a page', 'xy', 2, ['ab', 'xycd']],
  ['text at the end of the page before', '{ArrowLeft}xy', 2, ['abxy', 'cd']],
  ['text behind the end, by arrows', '{ArrowRight}{ArrowRight}xy', 1, ['ab', 'xycd']],
  ['text before the end, by arrows', '{ArrowRight}xy', 1, ['abxy', 'cd']],
  ['corrected text there', '{ArrowLeft}(c) x', 2, ['ab© x', 'cd']],
])('a page that ends within a paragraph takes %s', async (_, keys, offset, expected) => {
  const [paragraph] = paragraphs('ab')
  const pageEnd = { id: 'end', type: 'break', breakType: 'page' } as const
  // The paragraph made with an empty id just lends its text nodes. The break stands between "ab"
  // and "cd" in one paragraph, which is therefore drawn as two elements, and shown() has two
  // entries for it.
  const children = [...paragraph!.children, pageEnd, ...createParagraph('', 'cd').children]
  const { caret, shown, controller } = await mountCanvas([{ ...paragraph!, children }])
  await caret('p0', offset)
  await userEvent.keyboard(keys)
  await expect.poll(shown).toEqual(expected)
  // The caret is put behind the letters of the first page, at 4 for "abxy". Set like this it means
  // the top of the next page, so Backspace takes the break away and both parts become one element
  // again.
  controller.execute({ type: 'selection.set', selection: caretAt({ blockId: 'p0', offset: expected[0].length }) })
  await nextTick()
  await userEvent.keyboard('{Backspace}')
  await expect.poll(shown).toEqual([expected.join('')])
})

test.each([
  ['x', 'Annx'],
  ['{ArrowRight}x', 'Ann'],
  ['{End}xy{Backspace}{Backspace}z', 'Ann'],
  ['{End}{ArrowLeft}x', 'Annx'],
])('at the end of a content control, %s leaves "%s" in it', async (keys, held) => {
  const { caret, controller } = await mountCanvas(paragraphs('To Ann'))
  // The control covers "Ann", from 3 to 6. Offset 6 is both the last place in it and the first
  // behind it, so the same number can't tell where letters belong: the keys pressed before decide.
  const range = { anchor: { blockId: 'p0', offset: 3 }, focus: { blockId: 'p0', offset: 6 } }
  controller.execute({ type: 'contentControl.insert', range })
  await caret('p0', 6)
  await userEvent.keyboard(keys)
  // Asks the model what the control holds. The text of the paragraph would be the same whether x
  // went into the control or behind it.
  const text = () => {
    const document = controller.getDocument()
    return contentControlText(document, document.contentControls[0]!)
  }
  await expect.poll(text).toBe(held)
})

// Nine presses are more than there are letters: from 6, three go back to the start of the control
// at 3, and the others must not take "To ". With Delete, " Bo" goes and ", me" stays.
test.each([
  ['{Backspace>9/}Eve', 'To Eve Bo, me', 'Eve Bo'],
  ['{Backspace}{Backspace}{Backspace}{Backspace}Eve', 'To Eve Bo, me', 'Eve Bo'],
  ['{Delete>9/}s', 'To Anns, me', 'Anns'],
])('amid an answer, %s leaves what stands around its control', async (keys, shown, held) => {
  const { caret, controller, texts } = await mountCanvas(paragraphs('To Ann Bo, me'))
  // Covers "Ann Bo", from 3 to 9, so the caret at 6 has three characters on either side of it
  // within the control.
  const range = { anchor: { blockId: 'p0', offset: 3 }, focus: { blockId: 'p0', offset: 9 } }
  controller.execute({ type: 'contentControl.insert', range })
  await caret('p0', 6)
  await userEvent.keyboard(keys)
  await expect.poll(texts).toEqual([shown])
  const document = controller.getDocument()
  expect(contentControlText(document, document.contentControls[0]!)).toBe(held)
})

test('Up and Down go by lines, and in tables to the cell above and below', async () => {
  const rows = ['a', 'b'].map((row) => ({
    id: row,
    cells: [1, 2].map((column) => ({ id: `${row}${column}`, blocks: [createParagraph(`${row}-${column}`, 'cell')] })),
  }))
  // Eight sentences are more than one line holds. How many lines they take depends on the font, so
  // the test finds out where the lines begin instead of knowing it.
  const long = 'Words that fill several lines of the page. '.repeat(8)
  const { caret, focus } = await mountCanvas([
    ...paragraphs(long, 'last'),
    { id: 'table', type: 'table', rows, columns: [{ width: '40pt' }, { width: '40pt' }] },
    createParagraph('end', 'The end is wider than the table.'),
  ])
  const visited: string[] = []
  // Returns the focus right after the key, without a poll: moving the caret is expected to be done
  // by then. The ids of the blocks are collected for the part about the table.
  const press = async (key: string) => {
    await userEvent.keyboard(`{${key}}`)
    visited.push(focus()!.blockId)
    return focus()!
  }
  await caret('p1', 0)
  const upwards: number[] = []
  // Goes up from the start of "last" and notes an offset for each line, down to 0 for the first
  // one. The limit of nine ends the loop when the caret gets stuck somewhere.
  while (upwards.at(-1) !== 0 && upwards.length < 9) upwards.push((await press('ArrowUp')).offset)
  expect(upwards.length).toBeGreaterThan(2)
  // Read backwards, the offsets are the beginnings of the lines from top to bottom. The first is
  // dropped, because the caret already stands there when the way down begins.
  const lines = upwards.toReversed().slice(1)
  for (const start of lines) expect(await press('ArrowDown')).toMatchObject({ blockId: 'p0', offset: start })
  expect(await press('ArrowDown')).toMatchObject({ blockId: 'p1', offset: 0 })
  // Emptied in place, since press() goes on writing into this same array.
  visited.length = 0
  await caret('a-2', 2)
  for (const key of ['ArrowDown', 'ArrowDown', 'ArrowUp', 'ArrowUp', 'ArrowUp']) await press(key)
  // The column is kept on a way through other text: from the second cell below, down into the
  // paragraph and up again leads back into the second column, not the first.
  expect(visited).toEqual(['b-2', 'end', 'b-2', 'a-2', 'p1'])
  // At 30 the caret stands to the right of the table, whose two columns are 80 pt wide together.
  // Up must still find a cell, the nearest one in the last row.
  await caret('end', 30)
  expect(await press('ArrowUp')).toMatchObject({ blockId: 'b-2' })
})

test('Up and Down lead behind the tab that ends a line, where a form is filled in, and before one that begins it', async () => {
  const { caret, focus } = await mountCanvas([
    createParagraph('street', 'Street and number'),
    { ...createParagraph('name', ''), children: [...createParagraph('', 'Name:').children, { id: 't', type: 'tab' }] },
    { ...createParagraph('date', ''), children: [{ id: 'u', type: 'tab' }, ...createParagraph('', 'Date').children] },
  ])
  await caret('street', 17)
  await userEvent.keyboard('{ArrowDown}')
  // "Name:" has five letters and the tab is the sixth character, so 6 is behind it. The caret came
  // from the far end of a longer line, and the end of the line below is behind its tab.
  expect(focus()).toMatchObject({ blockId: 'name', offset: 6 })
  await caret('name', 0)
  await userEvent.keyboard('{ArrowDown}')
  // From the very start of a line one comes to the very start of the next, although the tab there
  // covers a wide stretch of it.
  expect(focus()).toMatchObject({ blockId: 'date', offset: 0 })
})

test('Down leaves the header row of a table that repeats it on the next pages', async () => {
  const row = (id: string) => ({ id, cells: [{ id: `cell-${id}`, blocks: [createParagraph(`in-${id}`, id)] }] })
  // Seventy rows are too many for one page, and the row marked as header is drawn again on the
  // next one. Both drawings carry the same block id, so a search by id finds two places for one
  // paragraph.
  const rows = [{ ...row('head'), isHeader: true }, ...Array.from({ length: 70 }, (_, index) => row(`${index}`))]
  const { caret, focus, host } = await mountCanvas([{ id: 'table', type: 'table', rows }])
  // Waits until the second drawing of the header is there. Before that, the key could not go wrong
  // in the way that this is about.
  await expect.poll(() => host.querySelectorAll('[data-word-block-id=in-head]').length).toBeGreaterThan(1)
  await caret('in-head', 2)
  await userEvent.keyboard('{ArrowDown}')
  // The row below the header is meant, not the repeated header on the next page, which also lies
  // below when one goes by positions alone.
  expect(focus()?.blockId).toBe('in-0')
})

test('arrows pass paragraphs that hold nothing but text boxes', async () => {
  // The box has a paragraph of its own with just a tab in it. An arrow that went by what the page
  // shows could end up in there, and x would appear in the box.
  const textBlocks = [{ ...createParagraph('in'), children: [{ id: 'tab', type: 'tab' } as const] }]
  const shape = { id: 'shape', kind: 'shape', x: 0, y: 0, width: 90, height: 60, text: '\t', textBlocks } as const
  const place = { wrap: 'inFrontText', widthPx: 90, heightPx: 60 } as const
  const box = { id: 'box', type: 'inlineDrawing', elements: [shape], ...place } as const
  const [first, second, last] = paragraphs('one', '', 'two')
  const { caret, texts } = await mountCanvas([first!, { ...second!, children: [box] }, last!])
  await caret('p0', 3)
  for (const key of ['{ArrowRight}', '{ArrowRight}', 'x']) {
    await userEvent.keyboard(key)
    await settled()
  }
  await expect.poll(texts).toEqual(['one', '\uFFFC', 'xtwo'])
})

test('a line is shown as selected up to its end where a picture beside it hangs there', async () => {
  const place = { wrap: 'square', horizontalPosition: { align: 'right' }, widthPx: 30, heightPx: 30 } as const
  const line = createParagraph('p0', 'Title')
  // The picture follows the five letters in the text, but stands at the right of the line. A
  // selection from 0 to 6 takes in both.
  const children = [...line.children, { id: 'logo', type: 'inlinePicture', src: PIXEL, ...place } as const]
  const { caret } = await mountCanvas([{ ...line, children }])
  await caret('p0', 0, 6)
  // What counts is the browser's selection, which paints the marking: its text is the whole of
  // "Title", although its end in the model lies behind a picture that hangs elsewhere.
  await expect.poll(() => getSelection()?.toString()).toBe('Title')
})

test('one writes on behind a text box with a picture beside its text', async () => {
  const picture = { id: 'logo', type: 'inlinePicture', src: PIXEL, wrap: 'square', widthPx: 30, heightPx: 30 } as const
  const inside = createParagraph('in', 'Title')
  // The box holds a picture of its own after its letters. Offsets in there belong to the paragraph
  // "in" and must not be taken for those of the paragraph around the box.
  const textBlocks = [{ ...inside, children: [...inside.children, picture] }]
  const shape = { id: 'shape', kind: 'shape', x: 0, y: 0, width: 300, height: 60, text: 'Title', textBlocks } as const
  const place = { wrap: 'topBottom', widthPx: 300, heightPx: 60 } as const
  const box = { id: 'box', type: 'inlineDrawing', elements: [shape], ...place } as const
  const { caret, texts } = await mountCanvas([{ ...createParagraph('p0'), children: [box] }])
  await caret('p0', 0)
  await userEvent.keyboard('x')
  await expect.poll(texts).toEqual(['\uFFFCx'])
})

test.each(['inline', 'inFrontText'] as const)(
  'a text box (%s) that somebody else selects is framed itself',
  async (wrap) => {
    // The words need far more room than 90 by 60 px. Were the marking drawn around the text, it
    // would reach beyond the box, so such a long text tells the two apart.
    const textBlocks = [createParagraph('in', 'More words than there is room for. '.repeat(9))]
    const shape = { id: 'shape', kind: 'shape', x: 0, y: 0, width: 90, height: 60, text: '', textBlocks } as const
    const place = { wrap, widthPx: 90, heightPx: 60, offsetXPx: 200, offsetYPx: 100 } as const
    const box = { id: 'box', type: 'inlineDrawing', elements: [shape], ...place } as const
    const [line] = paragraphs('one')
    // The box is the fourth character of the paragraph, so a range from 3 to 4 means it alone.
    const range = { anchor: { blockId: 'p0', offset: 3 }, focus: { blockId: 'p0', offset: 4 } }
    const presence = [{ peer: { participantId: 'ann' }, range, collapsed: false }]
    const { host } = await mountCanvas([{ ...line!, children: [...line!.children, box] }], { presence })
    // Rounded edges of whatever the selector finds. As the lists are compared whole, a second
    // marking, say one for a line of text, would fail as well as one of the wrong size.
    const corners = (selector: string) =>
      [...host.querySelectorAll(selector)].map((one) => {
        const { x, y, right, bottom } = one.getBoundingClientRect()
        return [x, y, right, bottom].map(Math.round)
      })
    await expect
      .poll(() => corners('.qrn-kit-docx-word-presence-selection:not(.is-caret)'))
      .toEqual(corners('[data-word-node-id="box"]'))
  },
)

test('typing goes on where the browser leaves its caret between rows', async () => {
  const rows = ['a', 'b'].map((id) => ({ id, cells: [{ id: `cell-${id}`, blocks: [createParagraph(`in-${id}`)] }] }))
  // Both cells are empty, so nothing but the caret in the model says which of them is meant.
  const { caret, host, texts } = await mountCanvas([{ id: 'table', type: 'table', rows }])
  await caret('in-b', 0)
  await userEvent.keyboard('x')
  // As when the caret's row goes to another page.
  getSelection()!.collapse(host.querySelector('tbody'), 1)
  // The browser's caret was put between two rows, where there is no paragraph. After a pause, a
  // canvas that took this for a new selection would have lost "in-b", and y would go elsewhere.
  await settled()
  await userEvent.keyboard('y')
  await expect.poll(texts).toEqual(['', 'xy'])
})

test('typing goes on where the page of the caret is still laid out', async () => {
  const { caret, host, texts, focus } = await mountCanvas(paragraphs('one', 'two'))
  await caret('p0', 3)
  // Without its id the paragraph can't be found, as if its page weren't drawn yet. The caret in
  // the model goes to p1, but the browser's can't follow and stays in "one".
  host.querySelector('[data-word-block-id=p1]')!.removeAttribute('data-word-block-id')
  await caret('p1', 3)
  // Drawing the page before takes the browser's caret along.
  const { anchorNode } = getSelection()!
  ;(anchorNode as Text).replaceWith(anchorNode!.cloneNode())
  // Replacing the text node moves the browser's caret without anybody having pressed something.
  // The pause gives that change time to arrive, and the selection in the model must outlast it.
  await settled()
  expect(focus()).toEqual({ blockId: 'p1', offset: 3 })
  await userEvent.keyboard('x')
  expect(texts()).toEqual(['one', 'twox'])
})

test('Up and Down go by lines where a line begins with another look', async () => {
  const long = 'Words that fill more than one line of the page. '.repeat(3)
  // A text node in another format, with an id of its own. Its thirty words fill more than a line,
  // so there are lines below the one that it begins.
  const look = { ...createParagraph('', 'bold '.repeat(30)).children[0]!, id: 'bold', format: { bold: true } }
  // A first canvas with plain text just measures where the first line ends in this font, which no
  // test could know beforehand.
  const plain = await mountCanvas(paragraphs(long))
  await plain.caret('p0', 0)
  await userEvent.keyboard('{ArrowDown}')
  const end = plain.focus()!.offset
  // The plain text is cut right at the end of the first line, so the second line begins together
  // with the bold words. There the end of one element and the start of the next have the same
  // offset.
  const [first] = paragraphs(long.slice(0, end))
  const { caret, focus } = await mountCanvas([{ ...first!, children: [...first!.children, look as never] }])
  await caret('p0', 0)
  await userEvent.keyboard('{ArrowDown}')
  // The first step must lead to the start of the second line, and not count its two elements as
  // two lines. The next step then goes well beyond it, more than 20 characters.
  expect(focus()!.offset).toBe(end)
  await userEvent.keyboard('{ArrowDown}')
  expect(focus()!.offset).toBeGreaterThan(end + 20)
})

test('all is selected and replaced where pictures stand at both ends', async () => {
  const picture = (id: string) => ({ id, type: 'inlinePicture', src: PIXEL, widthPx: 20, heightPx: 20 }) as const
  // A paragraph without a letter: the picture is its one character, with places at 0 and 1. The
  // browser has no text node there to begin or end a selection in.
  const alone = (id: string) => ({ ...createParagraph(id), children: [picture(`${id}-picture`)] })
  const { caret, host, texts, controller } = await mountCanvas([alone('first'), ...paragraphs('one'), alone('last')])
  await caret('p0', 1)
  await userEvent.keyboard('{Control>}a{/Control}')
  // From before the first picture to behind the last. This is what the keys have to reach, though
  // both ends lie outside of any text.
  const ends = { anchor: { blockId: 'first', offset: 0 }, focus: { blockId: 'last', offset: 1 } }
  await expect.poll(() => controller.getSelection()).toMatchObject(ends)
  // Leaving and coming back lets the browser set a selection as it likes. The pause shows that the
  // model doesn't take it over, and that the words between the pictures are selected on the page
  // as well.
  host.blur()
  host.focus()
  await settled()
  expect(controller.getSelection()).toMatchObject(ends)
  expect(getSelection()!.toString()).toContain('one')
  await userEvent.keyboard('x')
  expect(texts()).toEqual(['x'])
})

test('where deletions are hidden, lists count what is left', async () => {
  const texts = ['one', 'two', 'three', 'four']
  const { controller, host } = await mountCanvas(paragraphs(...texts), { revisionDisplayMode: 'none' })
  // Reads what the page shows, list numbers included, and leaves out paragraphs without letters.
  // The number and the words may stand on lines of their own in innerText, hence the s flag in the
  // patterns below.
  const marked = () =>
    [...host.querySelectorAll<HTMLElement>('.qrn-kit-docx-word-paragraph')]
      .map((one) => one.innerText.trim())
      .filter((text) => /[a-z]/.test(text))
  // From the start of "two" to the start of "three": the words and the end of their paragraph.
  // With tracking on they stay in the document, but this view shows neither.
  const range = { anchor: { blockId: 'p1', offset: 0 }, focus: { blockId: 'p2', offset: 0 } }
  const definition = numberingPresets().find(({ kind }) => kind === 'numbering')!
  controller.transact([
    { type: 'paragraph.list', blockIds: ['p0', 'p1', 'p2', 'p3'], action: 'apply', definition },
    { type: 'tracking.set', enabled: true },
  ])
  // The four numbers are waited for first. Otherwise the deletion could be drawn together with the
  // list, and the change of the count would not be seen.
  await expect.poll(() => marked().map((text) => text[0])).toEqual(['1', '2', '3', '4'])
  controller.execute({ type: 'text.delete', range })
  await expect
    .poll(marked)
    .toEqual([
      expect.stringMatching(/^1.*one/s),
      expect.stringMatching(/^2.*three/s),
      expect.stringMatching(/^3.*four/s),
    ])
})

test('keys take items that a deletion joins for the one that they are shown as', async () => {
  const { caret, controller, texts } = await mountCanvas(paragraphs('one', 'two', 'three'), {
    revisionDisplayMode: 'none',
  })
  const definition = numberingPresets().find(({ kind }) => kind === 'numbering')!
  // The deletion, from behind "two" to before "three", is just the end of a paragraph. It is
  // tracked, so the document still has three items while the page shows two, the second reading
  // "twothree".
  controller.transact([
    { type: 'paragraph.list', blockIds: ['p0', 'p1', 'p2'], action: 'apply', definition },
    { type: 'tracking.set', enabled: true },
    { type: 'text.delete', range: { anchor: { blockId: 'p1', offset: 3 }, focus: { blockId: 'p2', offset: 0 } } },
  ])
  // Selects letters of the third paragraph, which the page shows as part of the second item.
  await caret('p2', 0, 3)
  await userEvent.keyboard('{Tab}')
  const levels = () => paragraphsOf(controller.getDocument()).map(({ listLevel }) => listLevel)
  // The second paragraph gets the new level, since the joined item is shown with its number. The
  // third keeps 0, though the selection is in it.
  await expect.poll(levels).toEqual([0, 1, 0])
  // Home and End take the joined item for one line: x goes before "two" in one paragraph, and y
  // behind "three" in the other.
  await userEvent.keyboard('{Home}x{End}y')
  await expect.poll(texts).toEqual(['one', 'xtwo', 'threey'])
})

test('where insertions are hidden, items between new ones keep their numbers, and their level of before', async () => {
  const { controller, host } = await mountCanvas(paragraphs('one', 'two', 'three'), { revisionDisplayMode: 'original' })
  const definition = numberingPresets().find(({ kind }) => kind === 'numbering')!
  controller.transact([
    { type: 'paragraph.list', blockIds: ['p0', 'p1', 'p2'], action: 'apply', definition },
    { type: 'tracking.set', enabled: true },
  ])
  // A line break at the start of the inserted text begins a new paragraph, so "after" and "before"
  // are new items of the list. As tracked insertions they are hidden in this view.
  controller.execute({ type: 'text.insert', at: { blockId: 'p1', offset: 3 }, text: '\nafter' })
  controller.execute({ type: 'text.insert', at: { blockId: 'p0', offset: 3 }, text: '\nbefore' })
  // The change of the level is tracked as well. The original has to show the item on its former
  // level, thus as "2." and not as a first item further in.
  controller.execute({ type: 'paragraph.list', blockIds: ['p1'], action: 'demote' })
  const seen = () =>
    [...host.querySelectorAll<HTMLElement>('.qrn-kit-docx-word-paragraph')].filter((one) => /[a-z]/.test(one.innerText))
  // The hidden items don't count: "three" is 3, though it is the fifth item of the document by
  // now.
  await expect.poll(() => seen().map((one) => one.innerText.replace(/\s/g, ''))).toEqual(['1.one', '2.two', '3.three'])
})

test.each(['1. ', '１．\u3000'])(
  'a first number typed as "%s" begins a list, and the lists around it keep theirs',
  async (typed) => {
    const { caret, controller, host } = await mountCanvas(paragraphs('a', 'b', 'x', 'c'))
    const definition = numberingPresets().find(({ id }) => id === 'preset-number-decimal-dot')!
    // The list holds the first, second and fourth paragraph. The third stays plain, so the number
    // typed there stands right between two items of another list.
    controller.execute({ type: 'paragraph.list', blockIds: ['p0', 'p1', 'p3'], action: 'apply', definition })
    await caret('p2', 0)
    // The caret goes to the end before Enter, because the typed number is taken out of the text
    // when it becomes a list, and x stands behind the caret.
    await userEvent.keyboard(`${typed}{End}{Enter}y`)
    const marked = () =>
      [...host.querySelectorAll<HTMLElement>('.qrn-kit-docx-word-paragraph')].map((one) =>
        one.innerText.replace(/\s/g, ''),
      )
    // The new list counts from 1 and goes on with 2 at Enter. The item below belongs to the first
    // list, so it stays 3 and becomes neither 1 nor 5.
    await expect.poll(marked).toEqual(['1.a', '2.b', '1.x', '2.y', '3.c'])
  },
)

test('a press between two paragraphs leads to the letter above or below it', async () => {
  // 12 pt below each paragraph are 16 px, enough for a press at 2 px from either side to lie
  // clearly nearer to one of them.
  const blocks = paragraphs('Name of the potter', 'Address of the potter').map((one) => ({
    ...one,
    format: { spaceAfterPt: 12 },
  }))
  const { controller, host } = await mountCanvas(blocks)
  const content = host.querySelector<HTMLElement>('.qrn-kit-docx-word-page__content')!
  const [first, second] = [...host.querySelectorAll('p')].map((one) => one.getBoundingClientRect())
  const { left, top } = content.getBoundingClientRect()
  // The exact offset depends on the font, so it is just asked whether it lies beyond 4: the press
  // was 60 or 90 px into the line and must not lead to its beginning. The last part says that
  // nothing is selected.
  const caret = () => {
    const { anchor, focus } = controller.getSelection()!
    return [focus.blockId, focus.offset > 4, anchor.offset === focus.offset]
  }
  await userEvent.click(content, { position: { x: first!.left + 60 - left, y: first!.bottom + 2 - top } })
  await expect.poll(caret).toEqual(['p0', true, true])
  await userEvent.click(content, { position: { x: first!.left + 90 - left, y: second!.top - 2 - top } })
  await expect.poll(caret).toEqual(['p1', true, true])
})

// The offsets follow from the length: 72 is behind a picture that comes after 71 letters, and 1 is
// behind a picture that stands alone. In the last row the press lies below the letters and 3 px
// from the left, so the place before "a" is meant.
test.each([
  ['alone', '', 10, 1],
  ['below a line of text', 'Name of the potter, with an address so long that nothing fits beside it', 10, 72],
  ['beside letters, which are pressed', 'abc', 3, 0],
])('a press in the blank below a picture that stands %s', async (_name, text, x, expected) => {
  // At 620 px no letters fit beside the picture, so it has a line of its own. At 60 px it shares
  // the line with "abc", and what lies above the press decides.
  const wide = {
    id: 'pic',
    type: 'inlinePicture',
    src: PIXEL,
    widthPx: text === 'abc' ? 60 : 620,
    heightPx: 60,
  } as const
  const one = createParagraph('p', text)
  const { controller, host } = await mountCanvas([{ ...one, children: [...(text ? one.children : []), wide] }])
  const content = host.querySelector<HTMLElement>('.qrn-kit-docx-word-page__content')!
  const paragraph = host.querySelector('p')!.getBoundingClientRect()
  const { left, top } = content.getBoundingClientRect()
  await userEvent.click(content, { position: { x: paragraph.left + x - left, y: paragraph.bottom + 80 - top } })
  await expect.poll(() => controller.getSelection()?.focus).toMatchObject({ blockId: 'p', offset: expected })
})

test('whoever drags from the sign of a list selects from the text behind it', async () => {
  const { controller, host } = await mountCanvas(paragraphs('one', 'two'))
  const definition = numberingPresets().find(({ id }) => id === 'preset-number-decimal-dot')!
  controller.execute({ type: 'paragraph.list', blockIds: ['p0', 'p1'], action: 'apply', definition })
  await expect.poll(() => host.querySelectorAll('.qrn-kit-docx-word-paragraph__marker').length).toBe(2)
  const [first, second] = [...host.querySelectorAll<HTMLElement>('.qrn-kit-docx-word-paragraph')]
  // The drag begins 2 px inside the right edge of the number, which is no text that could be
  // selected. The anchor has to be the start of the words, 0, and not a place in the paragraph
  // before.
  const marker = first!.querySelector('.qrn-kit-docx-word-paragraph__marker')!.getBoundingClientRect()
  const { left, top } = first!.getBoundingClientRect()
  // Without a place to drop at, the drag ends in the middle of the second paragraph, far to the
  // right of "two", hence the focus at 3.
  await userEvent.dragAndDrop(first!, second!, {
    sourcePosition: { x: marker.right - left - 2, y: marker.top - top + 8 },
  })
  await expect
    .poll(() => controller.getSelection())
    .toMatchObject({
      anchor: { blockId: 'p0', offset: 0 },
      focus: { blockId: 'p1', offset: 3 },
    })
})

test('whoever drags from between two paragraphs selects from the line there', async () => {
  const { controller, host } = await mountCanvas(paragraphs('one', 'two and three'))
  controller.execute({ type: 'paragraph.format', blockIds: ['p0'], format: { spaceAfterPt: 20 } })
  const content = host.querySelector<HTMLElement>('.qrn-kit-docx-word-page__content')!
  const [first, second] = [...host.querySelectorAll<HTMLElement>('.qrn-kit-docx-word-paragraph')]
  // 20 pt are about 26 px. The gap is waited for, because the format has to be drawn before the
  // points below are measured.
  const gap = () => second!.getBoundingClientRect().top - first!.getBoundingClientRect().bottom
  await expect.poll(gap).toBeGreaterThan(20)
  const { left, top } = content.getBoundingClientRect()
  const { left: x, bottom } = first!.getBoundingClientRect()
  // Begins 12 px below the first paragraph, within the gap, and ends to the right of all thirteen
  // letters of the second.
  await userEvent.dragAndDrop(content, second!, {
    sourcePosition: { x: x + 100 - left, y: bottom + 12 - top },
    targetPosition: { x: 300, y: 10 },
  })
  await expect.poll(() => controller.getSelection()?.focus).toEqual({ blockId: 'p1', offset: 13 })
  // Either line would be a fair place to begin. What must not happen is that the anchor falls onto
  // the focus, which would leave nothing selected.
  expect(controller.getSelection()?.anchor).not.toEqual({ blockId: 'p1', offset: 13 })
})

test('a clause 1.1. begins where its further lines do', async () => {
  const clause = 'Either party may end this agreement. '.repeat(9).trim()
  const { controller, host } = await mountCanvas(paragraphs('Term', clause))
  const definition = numberingPresets().find(({ id }) => id === 'preset-multilevel-decimal')!
  controller.transact([
    { type: 'paragraph.list', blockIds: ['p0', 'p1'], action: 'apply', definition },
    { type: 'paragraph.list', blockIds: ['p1'], action: 'demote' },
  ])
  // An inline element has one rectangle for each of its lines, so the first and the last can be
  // compared. The first value makes sure that there is more than one line, without which the
  // second would prove nothing.
  const isStraight = () => {
    const text = [...host.querySelectorAll('.qrn-kit-docx-word-inline--text')].find((one) => one.textContent === clause)
    const lines = [...(text?.getClientRects() ?? [])]
    return [lines.length > 1, Math.round(lines[0]?.left ?? 0) === Math.round(lines.at(-1)?.left ?? 0)]
  }
  await expect.poll(isStraight).toEqual([true, true])
})

test('keys pass by what a view hides, and the caret leaves it', async () => {
  const { caret, controller, focus } = await mountCanvas(paragraphs('one', 'two', 'three'), {
    revisionDisplayMode: 'none',
  })
  await caret('p1', 0)
  // From the start of "two" to the start of "three" all of the second paragraph is gone from this
  // view, while the tracked deletion keeps it in the document with its ids and offsets.
  controller.transact([
    { type: 'tracking.set', enabled: true },
    { type: 'text.delete', range: { anchor: { blockId: 'p1', offset: 0 }, focus: { blockId: 'p2', offset: 0 } } },
  ])
  // The caret stood in what is now hidden. It goes to where the text goes on, the start of the
  // third paragraph, since typing in a hidden place would show nothing.
  await expect.poll(focus).toEqual({ blockId: 'p2', offset: 0 })
  // Each key is checked right after it was pressed. An arrow that stopped in the hidden paragraph
  // would report p1 here, and the caret would seem to stand still.
  for (const [key, blockId] of [
    ['ArrowLeft', 'p0'],
    ['ArrowRight', 'p2'],
    ['ArrowUp', 'p0'],
    ['ArrowDown', 'p2'],
  ]) {
    await userEvent.keyboard(`{${key}}`)
    expect(focus()?.blockId).toBe(blockId)
  }
})

test('cells are selected also by a drag that begins right behind a click on a busy page', async () => {
  const cells = ['a', 'b', 'c'].map((id) => ({ id, blocks: [createParagraph(`in-${id}`, id)] }))
  const { caret, controller, host, texts } = await mountCanvas([
    { id: 'table', type: 'table', rows: [{ id: 'row', cells }] },
  ])
  await caret('in-a', 0)
  // The text nodes themselves are needed: the browser's selection is given as a node and an offset
  // in it, and presses are sent to the element around the letter.
  const letters = [...host.querySelectorAll('td .qrn-kit-docx-word-inline--text')].map((one) => one.firstChild!)
  const press = (type: string) => letters[0]!.parentElement!.dispatchEvent(new PointerEvent(type, { bubbles: true }))
  // No timer comes in between.
  for (const type of ['pointerdown', 'pointerup', 'pointerdown']) press(type)
  // The click and the new press came without a pause between them. Whatever the click had put off
  // until later runs now, in the midst of the drag, and must not end it.
  await settled()
  for (const cell of ['b', 'c']) {
    // Moves the end of the browser's selection, as a drag does. The last of the ids is the cell
    // that was reached, behind the table and the cells before it.
    getSelection()!.extend(letters[cells.findIndex(({ id }) => id === cell)]!, 1)
    await expect.poll(() => controller.getSelection()?.objectIds?.at(-1)).toBe(cell)
    // The browser goes on from where it was pressed.
    expect(getSelection()!.anchorNode).toBe(letters[0])
    // The browser extends its selection from its own anchor. If drawing the selected cells had
    // taken that away, the next step of the drag would begin somewhere else.
    expect(getSelection()!.isCollapsed).toBe(false)
  }
  press('pointerup')
  await settled()
  await userEvent.keyboard('xy')
  // What is typed over selected cells goes into the first one and replaces its text. The others
  // keep theirs.
  await expect.poll(texts).toEqual(['xy', 'b', 'c'])
})

test('a drag that ends right below a table selects cells, and text when it goes on', async () => {
  const cells = ['a', 'b', 'c'].map((id) => ({ id, blocks: [createParagraph(`in-${id}`, id)] }))
  const { controller, host } = await mountCanvas([
    { id: 'table', type: 'table', rows: [{ id: 'row', cells }] },
    createParagraph('below', 'below'),
  ])
  const letter = (id: string) =>
    host.querySelector(`[data-word-block-id="${id}"] .qrn-kit-docx-word-inline--text`)!.firstChild!
  const from = letter('in-a')
  from.parentElement!.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  // The press by hand doesn't move the browser's caret, so it is put there, as a real press would
  // have done.
  getSelection()!.setBaseAndExtent(from, 0, from, 0)
  // Moves the pointer to a distance below the second cell. It tells the canvas where the hand is,
  // which the browser's selection doesn't: that jumps into the paragraph below as soon as the
  // table is left.
  const drag = (distance: number) => {
    const { left, bottom } = host.querySelector('[data-word-cell-id="b"]')!.getBoundingClientRect()
    window.dispatchEvent(new PointerEvent('pointermove', { clientX: left + 5, clientY: bottom + distance }))
  }
  drag(4)
  // By now the browser's selection ends in the text below, yet at 4 px the hand has hardly left
  // the table, so the cells up to "b" stay selected.
  getSelection()!.extend(letter('below'), 1)
  await expect.poll(() => controller.getSelection()?.objectIds).toEqual(['table', 'a', 'b'])
  // The browser's own selection stays the same.
  drag(14)
  // At 14 px the paragraph is meant, though nothing but the pointer has moved. The focus is where
  // the browser's selection had already ended, behind one letter.
  await expect.poll(() => controller.getSelection()?.focus).toEqual({ blockId: 'below', offset: 1 })
  drag(4)
  window.dispatchEvent(new PointerEvent('pointerup'))
  // The hand went back to 4 px before it let go. The pause shows that the end of the drag doesn't
  // bring back the text selection of the browser.
  await settled()
  expect(controller.getSelection()?.objectIds).toEqual(['table', 'a', 'b'])
})

test('a drag from a table over the blank lines below selects cells', async () => {
  const cells = ['a', 'b', 'c'].map((id) => ({ id, blocks: [createParagraph(`in-${id}`, id)] }))
  const { controller, host } = await mountCanvas([
    { id: 'table', type: 'table', rows: [{ id: 'row', cells }] },
    createParagraph('blank', ''),
    createParagraph('below', 'below'),
  ])
  const from = host.querySelector('[data-word-block-id="in-a"] .qrn-kit-docx-word-inline--text')!.firstChild!
  from.parentElement!.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  getSelection()!.setBaseAndExtent(from, 0, from, 0)
  // Takes the column from a cell and the height from the middle of a block below. An empty
  // paragraph has no letters to select to, so the browser's selection then ends in the block
  // itself.
  const drag = (id: string, blockId: string, offset: number) => {
    const { left } = host.querySelector(`[data-word-cell-id="${id}"]`)!.getBoundingClientRect()
    const block = host.querySelector(`[data-word-block-id="${blockId}"]`)!
    const { top, height } = block.getBoundingClientRect()
    window.dispatchEvent(new PointerEvent('pointermove', { clientX: left + 5, clientY: top + height / 2 }))
    const letters = block.querySelector('.qrn-kit-docx-word-inline--text')?.firstChild
    getSelection()!.extend(letters ?? block, offset)
  }
  drag('b', 'blank', 0)
  // On an empty line there is no text that could be meant, so the column under the pointer
  // decides: from "a" to "b".
  await expect.poll(() => controller.getSelection()?.objectIds).toEqual(['table', 'a', 'b'])
  drag('c', 'below', 0)
  // Even on a line with letters, cells stay selected as long as none of those letters is. At
  // offset 2 the drag has taken two of them and becomes a selection of text.
  await expect.poll(() => controller.getSelection()?.objectIds).toEqual(['table', 'a', 'b', 'c'])
  drag('c', 'below', 2)
  await expect.poll(() => controller.getSelection()?.focus).toEqual({ blockId: 'below', offset: 2 })
  window.dispatchEvent(new PointerEvent('pointerup'))
})

test('a right click into selected cells leaves them selected', async () => {
  const cells = ['a', 'b', 'c'].map((id) => ({ id, blocks: [createParagraph(`in-${id}`, id)] }))
  const { controller, host } = await mountCanvas([{ id: 'table', type: 'table', rows: [{ id: 'row', cells }] }])
  const place = { blockId: 'table', offset: 0 }
  // A selection of cells lists the id of the table first and those of the cells after it. Anchor
  // and focus name the table itself, so they say nothing about which cells are meant.
  const selection = { kind: 'table', anchor: place, focus: place, objectIds: ['table', 'a', 'b'] } as const
  controller.execute({ type: 'selection.set', selection })
  await nextTick()
  const click = (index: number) => userEvent.click(host.querySelectorAll('td')[index]!, { button: 'right' })
  await click(1)
  await settled()
  expect(controller.getSelection()).toMatchObject(selection)
  // On the line between them, too.
  await expect.poll(() => host.querySelector('[role="separator"]')).not.toBeNull()
  // One pixel inside the second cell, the handle for the width of the columns lies over the table.
  // Without "force" the click would wait for that handle to go away.
  await userEvent.click(host.querySelectorAll('td')[1]!, { button: 'right', position: { x: 1, y: 8 }, force: true })
  await settled()
  expect(controller.getSelection()).toMatchObject(selection)
  await click(2)
  // The third cell isn't among the selected ones, so a right click there is an ordinary press: the
  // selection goes, and the caret goes into that cell.
  await expect.poll(() => controller.getSelection()?.anchor.blockId).toBe('in-c')
})

test('a click before the first letter of a table ends the selection of other cells', async () => {
  const cells = ['a', 'b', 'c'].map((id) => ({ id, blocks: [createParagraph(`in-${id}`, id)] }))
  const { caret, controller, host, texts } = await mountCanvas([
    { id: 'table', type: 'table', rows: [{ id: 'row', cells }] },
  ])
  // The browser's caret is left in the third cell first, so the click has to move it as well as
  // end the selection of the cells.
  await caret('in-c', 0)
  const place = { blockId: 'table', offset: 0 }
  const selection = { kind: 'table', anchor: place, focus: place, objectIds: ['table', 'b', 'c'] } as const
  controller.execute({ type: 'selection.set', selection })
  await settled()
  // 2 px from the edge is before the letter, at offset 0 of the first paragraph in the document. x
  // in front of "a" shows that the place was taken, and that "b" and "c" were no longer selected.
  await userEvent.click(host.querySelector('td')!, { position: { x: 2, y: 8 } })
  await userEvent.keyboard('x')
  await expect.poll(texts).toEqual(['xa', 'b', 'c'])
})

/** Time for a change that must not come. */
const settled = () => new Promise((resolve) => setTimeout(resolve, 50))

// The text ends in a word and the caret is behind it, at 6. The same two characters are sent with
// and without a key before them, as keyboards of phones send text alone.
test.each(['keys', 'text'])('%s that come right after a press stay together on a busy page', async (kind) => {
  const { caret, host, texts, focus } = await mountCanvas(paragraphs('☐ milk', 'two'))
  await caret('p0', 6)
  // The press doesn't set the browser's caret, so the canvas waits for a change that hasn't come
  // when the letters arrive.
  host.querySelector('p, [data-word-block-id]')!.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  window.dispatchEvent(new PointerEvent('pointerup'))
  const event = { bubbles: true, cancelable: true }
  for (const data of ' x') {
    if (kind === 'keys') host.dispatchEvent(new KeyboardEvent('keydown', { key: data, ...event }))
    // A tick lets the drawing go on but runs no timer, which is how a busy page behaves: what was
    // put off until after the press is still to come when the letters do.
    await nextTick()
    host.dispatchEvent(new InputEvent('beforeinput', { inputType: 'insertText', data, ...event }))
    await nextTick()
  }
  // Had the caret been set anew between the two, x would stand before the space or at the place of
  // the press. Together they end at 6 + 2 = 8.
  await expect.poll(texts).toEqual(['☐ milk x', 'two'])
  await expect.poll(focus).toEqual({ blockId: 'p0', offset: 8 })
})

test('one writes on behind a selected picture', async () => {
  const picture = { id: 'pic', type: 'inlinePicture', src: PIXEL, widthPx: 20, heightPx: 20 } as const
  const [paragraph] = paragraphs('ab')
  const { controller, host, texts } = await mountCanvas([
    { ...paragraph!, children: [...paragraph!.children, picture, ...createParagraph('', 'cd').children] },
  ])
  host.focus()
  // The picture is the third character, from 2 to 3. For a selected object the anchor is the place
  // before it and the focus the one behind it, where typing goes on.
  const [anchor, focus] = [2, 3].map((offset) => ({ blockId: 'p0', offset }))
  const selection = { kind: 'object', anchor: anchor!, focus: focus!, objectIds: ['pic'] } as const
  controller.execute({ type: 'selection.set', selection })
  await nextTick()
  await userEvent.keyboard('x{Enter}y')
  // The picture stays: x is written behind it, and Enter then splits the paragraph there, so "cd"
  // follows y on the next line.
  await expect.poll(texts).toEqual(['ab\ufffcx', 'ycd'])

  controller.execute({ type: 'selection.set', selection })
  await nextTick()
  // A key that moves the caret leaves the object too. z goes to the end of the document instead of
  // behind the picture.
  await userEvent.keyboard('{Control>}{End}{/Control}z')
  await expect.poll(texts).toEqual(['ab\ufffcx', 'ycdz'])
})

test('a picture behind the text is selected beside the letters, and not through them', async () => {
  const place = { wrap: 'behindText', widthPx: 300, heightPx: 60 } as const
  const picture = { id: 'pic', type: 'inlinePicture', src: PIXEL, ...place } as const
  const [paragraph, ...more] = paragraphs('ab', 'cd')
  // The picture comes first in the paragraph but lies under its letters, and takes a place of 300
  // by 60 px.
  const blocks = [{ ...paragraph!, children: [picture, ...paragraph!.children] }, ...more]
  const { controller, events, host } = await mountCanvas(blocks)
  const frame = host.querySelector('[data-word-node-id="pic"]')!.getBoundingClientRect()
  // The event is sent to what lies on top at that point, as the browser would do. That is the
  // paragraph and not the picture, so the canvas has to find out what lies beneath.
  const clickAt = (x: number) => {
    const [clientX, clientY] = [x, frame.top + 8]
    const target = document.elementFromPoint(clientX, clientY)!
    target.dispatchEvent(new MouseEvent('click', { clientX, clientY, detail: 1, bubbles: true }))
  }
  // The letters begin at the left edge of the picture, so 4 px is on them, and 8 px behind the
  // last one still belongs to the line. In both places a click is for the text, and nothing may be
  // reported.
  clickAt(frame.left + 4)
  const letters = [...host.querySelectorAll('[data-word-block-id=p0] span')].at(-1)!
  expect(letters.textContent).toBe('ab')
  clickAt(letters.getBoundingClientRect().right + 8)
  expect(events).toEqual([])
  // At 200 px there are no letters near, so the picture under the paragraph is meant. It is
  // reported with its own id and that of its paragraph.
  clickAt(frame.left + 200)
  expect(events).toEqual([['objectSelect', 'pic', 'p0', expect.anything()]])

  // The handles of the selected one are grabbed through letters.
  const [anchor, focus] = [0, 1].map((offset) => ({ blockId: 'p0', offset }))
  const selection = { kind: 'object', anchor: anchor!, focus: focus!, objectIds: ['pic'] } as const
  controller.execute({ type: 'selection.set', selection })
  await expect.poll(() => host.querySelector('.qrn-kit-docx-word-picture-handle.is-nw')).not.toBeNull()
  const grabbed = vi.fn()
  host.querySelector('.qrn-kit-docx-word-picture-handle.is-nw')!.addEventListener('pointerdown', grabbed)
  const [clientX, clientY] = [frame.left + 3, frame.top + 4]
  const letter = document.elementFromPoint(clientX, clientY)!
  expect(letter.textContent).toBe('ab')
  // The point lies on the letters, and the handle of the corner under them. The press is sent to
  // the letter, and the canvas has to pass it on to the handle, once and not twice.
  letter.dispatchEvent(new PointerEvent('pointerdown', { clientX, clientY, bubbles: true, cancelable: true }))
  expect(grabbed).toHaveBeenCalledOnce()
})

test('a banner behind the text is selected in the margin, too, where the header lies over it', async () => {
  // The banner begins 30 px below the edge of the page, so it lies in the margin, where the region
  // of the header covers it.
  const behind = { wrap: 'behindText', verticalPosition: { relativeTo: 'page', offsetPx: 30 } } as const
  const banner = { id: 'banner', type: 'inlinePicture', src: PIXEL, widthPx: 300, heightPx: 120, ...behind } as const
  const { events, host } = await mountCanvas([{ ...createParagraph('p'), children: [banner] }, ...paragraphs('ab')])
  const { left, top } = host.querySelector('[data-word-header-footer=header]')!.getBoundingClientRect()
  const [clientX, clientY] = [left + 40, top + 6]
  const header = document.elementFromPoint(clientX, clientY)!
  // Makes sure that the header is really what lies on top there. Otherwise the click would hit the
  // banner itself and show nothing.
  expect(header.closest('[data-word-header-footer]')).not.toBeNull()
  const place = { clientX, clientY, detail: 1, bubbles: true }
  header.dispatchEvent(new MouseEvent('click', place))
  const isSelected = [['objectSelect', 'banner', 'p', expect.anything()]]
  expect(events).toEqual(isSelected)

  // Also while text is marked, which a press there leaves alone.
  getSelection()!.selectAllChildren(host.querySelector('[data-word-block-id=p0]')!)
  events.length = 0
  // With text selected, a press could also be the start of dragging it. The same click as before
  // has to choose the banner in that case too.
  header.dispatchEvent(new PointerEvent('pointerdown', place))
  header.dispatchEvent(new MouseEvent('click', place))
  expect(events).toEqual(isSelected)
})

test('a caret on a page far away is shown when somebody has put it there, and only then', async () => {
  const calls = shallowRef(0)
  // A getter, since the props are spread at each drawing and its ref is read there. Raising the
  // count therefore draws the canvas again with the new value.
  const props = {
    get caretCalls() {
      return calls.value
    },
  }
  const texts = Array.from({ length: 150 }, (_, index) => `Paragraph ${index}`)
  const { caret, host } = await mountCanvas(paragraphs(...texts), props)
  const root = host.closest('.qrn-kit-docx-word-canvas')!
  await caret('p140', 3)
  await new Promise((resolve) => setTimeout(resolve, 100))
  // Setting a selection by itself must not scroll, because a program may do that while somebody
  // reads elsewhere. The tenth of a second gives a scroll the time to show.
  expect(root.scrollTop).toBe(0)
  // The count rises before the caret is set. It tells the canvas that the next caret was put there
  // on purpose, so this one is brought into view.
  calls.value++
  await caret('p149', 3)
  await expect.poll(() => root.scrollTop).toBeGreaterThan(2000)
})

test('cells that are emptied on a later page of their table stay in view', async () => {
  const rows = Array.from({ length: 150 }, (_, index) => ({
    id: `r${index}`,
    cells: ['a', 'b'].map((name) => ({ id: name + index, blocks: [createParagraph(`${name}${index}-p`, name)] })),
  }))
  const { caret, controller, host, texts } = await mountCanvas([{ id: 'table', type: 'table', rows }])
  const root = host.closest('.qrn-kit-docx-word-canvas')!
  await caret('a140-p', 0)
  // Typing brings the caret into view. That makes sure that the page with row 140 is drawn and
  // scrolled to before its cells are selected.
  await userEvent.keyboard('x')
  await expect.poll(() => root.scrollTop).toBeGreaterThan(2000)
  const place = { blockId: 'table', offset: 0 }
  const selection = { kind: 'table', anchor: place, focus: place, objectIds: ['table', 'a140', 'b140'] } as const
  controller.execute({ type: 'selection.set', selection })
  await userEvent.keyboard('{Delete}')
  // Both cells are empty now, and the rows may be laid out anew. The pause after this shows that
  // the window doesn't jump back to the beginning of the table.
  await expect.poll(() => texts().filter((text) => text === '')).toHaveLength(2)
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(root.scrollTop).toBeGreaterThan(2000)
})

/**
 * Fits a picture with the id "picture" that is the first character of a paragraph "p". Tests that
 * use it have to give theirs these names.
 */
const chosenPicture = {
  kind: 'object',
  anchor: { blockId: 'p', offset: 0 },
  focus: { blockId: 'p', offset: 1 },
  objectIds: ['picture'],
} as const

test.each([
  ['in the line', {}, 1],
  ['among others beside the text', { wrap: 'inFrontText', verticalPosition: { offsetPx: 300 } } as const, 3],
])('behind a picture %s that Escape has left, one writes on', async (_, placement, count) => {
  const picture = { type: 'inlinePicture', src: PIXEL, widthPx: 20, heightPx: 20, ...placement } as const
  // The first picture has the id that the selection names, the others are called 1 and 2. All
  // stand one after another in the text, wherever they lie on the page.
  const children = Array.from({ length: count }, (__, index) => ({ ...picture, id: index ? `${index}` : 'picture' }))
  const { controller, host, texts, focus } = await mountCanvas([{ ...createParagraph('p'), children }])
  host.focus()
  controller.execute({ type: 'selection.set', selection: chosenPicture })
  await nextTick()
  await userEvent.keyboard('{Escape}')
  // With three pictures the caret goes behind the last, to 3, and not behind the chosen one at 1:
  // places between pictures that hang beside the text can't be seen.
  await expect.poll(focus).toEqual({ blockId: 'p', offset: count })
  await userEvent.keyboard('x')
  await expect.poll(texts).toEqual([`${'\ufffc'.repeat(count)}x`])
})

test('a picture that returns to the page above once it is smaller stays in sight', async () => {
  const picture = { id: 'picture', type: 'inlinePicture', src: PIXEL, widthPx: 400, heightPx: 400 } as const
  // 525 pt are 700 px, so a single line nearly fills a page. The picture of 400 px finds no room
  // below the first one and goes to the second page, but with 100 px it fits on the first again.
  const lineHeightRule = { rule: 'exact', pt: 525 } as const
  const [first, ...others] = ['a', 'b', 'c'].map((id) => ({ ...createParagraph(id, 'High'), lineHeightRule }))
  const blocks = [first!, { ...createParagraph('p'), children: [picture] }, ...others]
  const { controller, host } = await mountCanvas(blocks)
  const root = host.closest('.qrn-kit-docx-word-canvas')!
  const element = () => host.querySelector('.qrn-kit-docx-word-picture-frame')!
  // Asks whether the upper edge of the picture lies within the window. After the move to the page
  // above it would lie higher than what is shown, unless the window goes along.
  const isSeen = () => element().getBoundingClientRect().top >= root.getBoundingClientRect().top
  host.focus()
  controller.execute({ type: 'selection.set', selection: chosenPicture })
  await expect.poll(() => host.childElementCount).toBeGreaterThan(1)
  root.scrollTop = 1200
  await expect.poll(element).not.toBeNull()
  // The selected picture has the focus once it is drawn. The request for another size is sent from
  // it after that, as it would be when somebody pulls a handle.
  await expect.poll(() => document.activeElement?.closest('.qrn-kit-docx-word-picture-frame')).toBe(element())
  const detail = { nodeId: 'picture', widthPx: 100, heightPx: 100 }
  element().dispatchEvent(new CustomEvent('word-object-resize', { bubbles: true, detail }))
  await expect.poll(() => element().getBoundingClientRect().height).toBeLessThan(200)
  await expect.poll(isSeen).toBe(true)
})

/** As somebody does who turns the wheel. */
function scroll(root: Element, top: number) {
  // A scroll event doesn't tell who caused it. The wheel before it does, so the canvas can tell a
  // reader who goes elsewhere from its own scrolling.
  root.dispatchEvent(new WheelEvent('wheel', { bubbles: true }))
  root.scrollTop = top
}

test('a caret that is seen before a change is seen behind it, wherever the text has gone', async () => {
  const texts = Array.from({ length: 60 }, (_, index) => `Paragraph ${index}`)
  const { caret, controller, host } = await mountCanvas(paragraphs(...texts))
  const root = host.closest('.qrn-kit-docx-word-canvas')!
  // The line counts as seen when its upper edge is within the window. The words are easier to read
  // in a failed run than true and false.
  const place = () => {
    const { top } = host.querySelector('[data-word-block-id="p5"]')!.getBoundingClientRect()
    const window = root.getBoundingClientRect()
    return window.top <= top && top < window.bottom ? 'seen' : 'out of sight'
  }
  // Gives the page that holds the paragraph, or -1 while it isn't drawn. The section break after
  // p4 moves it from page 0 to page 1, and undo brings it back.
  const pageIndex = () => Array.from(host.children).findIndex((page) => page.querySelector('[data-word-block-id="p5"]'))
  const breakBefore = () => controller.execute({ type: 'section.insert', afterBlockId: 'p4', sectionType: 'nextPage' })
  await expect.poll(() => host.childElementCount).toBeGreaterThan(1)
  await caret('p5', 0)
  breakBefore()
  await expect.poll(pageIndex).toBe(1)
  // The text has gone to the next page, and the window has to follow, since the caret was in sight
  // before. The same holds for the way back.
  await expect.poll(place).toBe('seen')
  controller.undo()
  await expect.poll(pageIndex).toBe(0)
  await expect.poll(place).toBe('seen')
  // Who looks elsewhere goes on doing so.
  scroll(root, 2000)
  await expect.poll(place).toBe('out of sight')
  breakBefore()
  await expect.poll(pageIndex).toBe(1)
  // Nobody was looking at the caret this time. Its page has changed again, but what the reader
  // looks at must not be given up for it.
  expect(place()).toBe('out of sight')
})

test('whoever goes elsewhere right after the window got another size is not brought back', async () => {
  const texts = Array.from({ length: 150 }, (_, index) => `Paragraph ${index}`)
  const { caret, host } = await mountCanvas(paragraphs(...texts))
  const root = host.closest<HTMLElement>('.qrn-kit-docx-word-canvas')!
  // Counts drawn frames instead of time, because the place in the text is restored over some
  // frames after the size has changed.
  const frames = async (count: number) => {
    for (let left = count; left > 0; left--) await new Promise(requestAnimationFrame)
  }
  // The caret is left far down without being brought into view, and the focus is given up. The
  // scroll then makes another place the one that is read.
  await caret('p100', 3)
  host.blur()
  scroll(root, 2000)
  await frames(5)
  root.style.width = '900px'
  await frames(5)
  // The browser scrolls to what gets the focus unless it is told not to. That would hide whether
  // the canvas brings the reader back.
  host.focus({ preventScroll: true })
  // Comes a few frames after the new width, when the former place may still be about to be
  // restored. The jump to the beginning is the last wish and has to win, also thirty frames later.
  await userEvent.keyboard('{Control>}{Home}{/Control}')
  await frames(30)
  await expect.poll(() => root.scrollTop).toBeLessThan(200)
  host.blur()
  // A second change of the size, now at the beginning: the place to keep is the new one, not the
  // one from before the jump.
  root.style.width = '800px'
  await frames(30)
  expect(root.scrollTop).toBeLessThan(200)
})

test.each(['written', 'read'])(
  'the line that is %s stays where it is while others write above it, or that is hidden',
  async (way) => {
    const texts = Array.from({ length: 150 }, (_, index) => `Paragraph ${index}`)
    // Reactive, so that changing the mode below draws the canvas again with the same document.
    const view = reactive({ revisionDisplayMode: 'all' })
    const { caret, controller, host } = await mountCanvas(paragraphs(...texts), view)
    controller.execute({ type: 'tracking.set', enabled: true })
    const root = host.closest('.qrn-kit-docx-word-canvas')!
    // Not a number while the line isn't drawn. A comparison with it fails, so a poll goes on
    // instead of taking a missing line for one at 0.
    const line = () => host.querySelector('[data-word-block-id="p100"]')?.getBoundingClientRect().top ?? Number.NaN
    const pages = () => host.childElementCount
    // When written on, the line holds the caret. When read, the caret stays at the beginning, and
    // the line is kept just because it is the one in the window.
    await caret(way === 'written' ? 'p100' : 'p0', 3)
    scroll(root, 2000)
    await expect.poll(line).not.toBeNaN()
    const top = root.getBoundingClientRect().top + 60
    // Pages above get their true heights while one scrolls.
    await expect.poll(() => (scroll(root, root.scrollTop + line() - top), line())).toBeCloseTo(top, -1)
    const [before, count] = [line(), pages()]
    const text = 'New\n'.repeat(150)
    // A hundred and fifty new paragraphs come in above the line, from another source than the
    // person at the keyboard. They fill several pages, so the window has to scroll to keep the
    // line where it is.
    controller.transact([{ type: 'text.insert', at: { blockId: 'p1', offset: 0 }, text }], { source: 'ai' })
    // On a slow machine the last page may have come after the count.
    const isLonger = () => pages() > count + 1
    await expect.poll(isLonger).toBe(true)
    // A precision of 0 allows for half a pixel: for the eye the line must not move at all, though
    // pages have come in above it.
    await expect.poll(line).toBeCloseTo(before, 0)
    for (const mode of ['original', 'all']) {
      view.revisionDisplayMode = mode
      // The inserted paragraphs are tracked, so the original hides them and is as short as before,
      // while the other mode shows them again. Both ways the text above the line changes its
      // height at once.
      await expect.poll(isLonger).toBe(mode === 'all')
      await expect.poll(line).toBeCloseTo(before, 0)
    }
    controller.undo()
    await expect.poll(isLonger).toBe(false)
    await expect.poll(line).toBeCloseTo(before, 0)
  },
)

test('a line whose letters grow at the lower edge of the window is seen whole', async () => {
  const texts = Array.from({ length: 60 }, (_, index) => `Paragraph ${index}`)
  const { caret, controller, host } = await mountCanvas(paragraphs(...texts))
  const root = host.closest('.qrn-kit-docx-word-canvas')!
  const line = () =>
    host.querySelector('[data-word-block-id="p20"] .qrn-kit-docx-word-inline--text')!.getBoundingClientRect()
  // clientHeight leaves out a scroll bar at the lower edge, below which nothing would be seen.
  const lowest = root.getBoundingClientRect().top + root.clientHeight
  await caret('p20', 3)
  // Moves the line until its lower edge is 9 px above that of the window. It is in sight then, but
  // with no room to grow.
  await expect
    .poll(() => (scroll(root, root.scrollTop + line().bottom - lowest + 9), line().bottom))
    .toBeCloseTo(lowest - 9, -1)
  const range = { anchor: { blockId: 'p20', offset: 0 }, focus: { blockId: 'p20', offset: 9 } }
  // 60 pt are 80 px. The first nine letters make the whole line that high, and it grows downwards,
  // out of the window, unless that scrolls.
  controller.execute({ type: 'text.format', range, format: { fontSizePt: 60 } })
  await expect.poll(() => line().height).toBeGreaterThan(50)
  await expect.poll(() => line().bottom).toBeLessThanOrEqual(lowest)
})

test('a page that fits stands in the middle of the window also beside wider ones', async () => {
  const props = reactive({ zoom: 1 })
  const { controller, host } = await mountCanvas(paragraphs('Upright', 'Across'), props)
  controller.execute({ type: 'section.insert', afterBlockId: 'p0', sectionType: 'nextPage' })
  const { id: sectionId } = controller.getSnapshot().document.sections[1]!
  // Makes the second page 1400 px wide, more than the window. The width of what can be scrolled
  // follows from it, and the narrow page must not be put into the middle of that.
  controller.execute({ type: 'section.format', sectionId, format: { pageSize: { width: 1400, height: 800 } } })
  await expect.poll(() => host.children.length).toBe(2)
  props.zoom = 1.1
  const root = host.closest('.qrn-kit-docx-word-canvas')!
  const middleOf = (element: Element) => {
    const { left, width } = element.getBoundingClientRect()
    return left + width / 2
  }
  await expect.poll(() => Math.abs(middleOf(host.children[0]!) - middleOf(root))).toBeLessThan(12)
  // Now the first page is too wide as well. It begins 16 px from the left edge of the window then,
  // because what lies further to the left than the start can't be scrolled to.
  props.zoom = 1.3
  const startOf = (element: Element) => element.getBoundingClientRect().left
  await expect.poll(() => Math.round(startOf(host.children[0]!) - startOf(root))).toBe(16)
})

test('who looks closer at one of several pages in a row stays there', async () => {
  const props = reactive({ zoom: 0.3, pageLayout: 'multiple' })
  // Spreading the string gives six paragraphs of one letter each, and each begins a page. So the
  // index of a page is also that of its paragraph.
  const pages = paragraphs(...'abcdef').map((one) => ({ ...one, format: { pageBreakBefore: true } }))
  const { host } = await mountCanvas(pages, props)
  await expect.poll(() => host.children.length).toBe(6)
  const root = host.closest('.qrn-kit-docx-word-canvas')!
  root.scrollTop = root.scrollHeight
  // The first page that reaches below the middle of the window. In a row of several, that is the
  // first one of its row.
  const inTheMiddle = () => {
    const middle = root.getBoundingClientRect().top + root.clientHeight / 2
    return [...host.children].findIndex((page) => page.getBoundingClientRect().bottom > middle)
  }
  const before = inTheMiddle()
  expect(before).toBeGreaterThan(2)
  props.zoom = 1
  // A page that is wider than 700 px shows that the new zoom has been drawn. Asked before that,
  // the page in the middle would be the old one in any case.
  await expect.poll(() => host.children[0]!.getBoundingClientRect().width).toBeGreaterThan(700)
  await expect.poll(inTheMiddle).toBe(before)
})

test('the line that is written on stays in the window when the size of the pages changes', async () => {
  const props = reactive({ zoom: 1, pageLayout: 'single' })
  const pages = paragraphs(...'abcdef').map((one) => ({ ...one, format: { pageBreakBefore: true } }))
  const { caret, host } = await mountCanvas(pages, props)
  await expect.poll(() => host.children.length).toBe(6)
  const root = host.closest('.qrn-kit-docx-word-canvas')!
  const heightOf = (id: string) =>
    host.querySelector(`[data-word-block-id="${id}"]`)!.getBoundingClientRect().top - root.getBoundingClientRect().top
  // The line counts as seen when its upper edge is below that of the window and at least 9 px
  // above the lower one.
  const isSeen = (id: string) => heightOf(id) > 0 && heightOf(id) < root.clientHeight - 9
  // The page has to be drawn before its line can be measured, and pages far from the window may
  // not be. So it is scrolled to and the line is waited for.
  host.children[3]!.scrollIntoView()
  await expect.poll(() => host.querySelector('[data-word-block-id="p3"]')).not.toBeNull()
  await caret('p3', 1)
  // Goes from one page below another to several in a row, then closer, then back. The place of the
  // fourth page changes with each step, so the scroll position can't just be kept or multiplied.
  for (const next of [{ zoom: 0.3, pageLayout: 'multiple' }, { zoom: 1.5 }, { zoom: 0.8, pageLayout: 'single' }]) {
    const before = host.children[0]!.getBoundingClientRect().width
    Object.assign(props, next)
    // Waits until the pages really have another size. The line was in sight before, so asking at
    // once would say yes without the change.
    await expect.poll(() => host.children[0]!.getBoundingClientRect().width).not.toBe(before)
    await expect.poll(() => isSeen('p3'), { message: JSON.stringify(next) }).toBe(true)
  }
  root.scrollTop = 0
  await caret('p0', 1)
  props.zoom = 0.9
  await expect.poll(() => Math.round(host.children[0]!.getBoundingClientRect().width)).toBeLessThan(740)
  // At the beginning the line is in sight with any of these sizes. There is nothing to bring back
  // then, and the window stays at 0.
  expect(root.scrollTop).toBe(0)
})

test('the first page can be had for a picture while another is read', async () => {
  const props = reactive({ drawsFirstPage: false })
  const pages = Array.from({ length: 40 }, (_, index) => ({
    ...createParagraph(`p${index}`, `${index}`),
    format: { pageBreakBefore: true },
  }))
  const { host } = await mountCanvas(pages, props)
  await expect.poll(() => host.children.length).toBe(40)
  const root = host.closest('.qrn-kit-docx-word-canvas')!
  root.scrollTop = root.scrollHeight
  // The first element with a preview that is drawn, by its text. Each page holds its own number,
  // so "0" means that the first page is there.
  const firstDrawn = () => host.querySelector('[data-preview]')?.textContent?.trim()
  await expect.poll(firstDrawn).not.toBe('0')
  const { scrollTop } = root
  props.drawsFirstPage = true
  // The first page comes in addition, while somebody is at the end. The same scroll position
  // afterwards shows that drawing it took nobody away from there.
  await expect.poll(firstDrawn).toBe('0')
  expect(root.scrollTop).toBe(scrollTop)
})

test('beside other pages, the ruler stands above the one that it measures', async () => {
  const pages = paragraphs('one', 'two').map((one) => ({ ...one, format: { pageBreakBefore: true } }))
  const { caret, host } = await mountCanvas(pages, { zoom: 0.3, pageLayout: 'multiple' })
  await expect.poll(() => host.children.length).toBe(2)
  const ruler = host.parentElement!.querySelector('.qrn-kit-docx-word-ruler__scale')!
  const left = (element: Element) => Math.round(element.getBoundingClientRect().left)
  for (const [index, page] of [...host.children].entries()) {
    // The pages stand beside each other at this zoom, so their left edges differ. The caret says
    // which page is measured, and the ruler goes along with it.
    await caret(`p${index}`, 0)
    await expect.poll(() => left(ruler)).toBe(left(page))
  }
})

test('the caret stays where it was when its text is drawn anew', async () => {
  const { caret, texts } = await mountCanvas(paragraphs('Page 12'))
  await caret('p0', 5)
  const text = getSelection()!.anchorNode as Text
  // Puts a new text node with the same letters in place of the old one. The browser's caret
  // doesn't follow into it, so the offset has to come from the model, and x goes to 5.
  text.replaceWith(text.data)
  await userEvent.keyboard('x')
  await expect.poll(texts).toEqual(['Page x12'])
})

test('an input method puts its text in once, and the pages stay those of the model', async () => {
  const { caret, texts, shown, focus } = await mountCanvas(paragraphs('one', 'two'))
  await caret('p0', 2)
  await compose('n')
  await compose('ni hao')
  // While it is composed, the text stands in the page alone. The model waits for the final one, or
  // it would have to take back each step.
  expect(shown()[0]).toBe('onni haoe')
  expect(texts()[0]).toBe('one')
  // Ends the composition with other text. The two characters take the place of "ni hao" on the
  // page, so the caret is at 2 + 2 = 4, and nothing of the letters is left.
  await cdp().send('Input.insertText', { text: '你好' })
  await expect.poll(texts).toEqual(['on你好e', 'two'])
  await expect.poll(shown).toEqual(['on你好e', 'two'])
  await expect.poll(focus).toEqual({ blockId: 'p0', offset: 4 })
  await userEvent.keyboard('x')
  expect(shown()).toEqual(['on你好xe', 'two'])
})

/**
 * Sets the whole text that is being composed, with the caret at its end. A second call replaces
 * the first one: "ni hao" after "n" doesn't give "nni hao".
 */
const compose = (text: string) =>
  cdp().send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })

// The first letters of an empty paragraph come from the browser, before the model has any. The row
// with an empty text is a word that was begun and dropped, and leaves nothing behind but what the
// keys write.
test.each([
  ['one key and its word', ['w'], '我', '我 2027'],
  ['an accent', ['´'], 'é', 'é 2027'],
  ['one key that is given up', ['w'], '', ' 2027'],
  ['several keys', ['n', 'ni'], '你', '你 2027'],
])('an input method begins an empty paragraph by %s, and the keyboard goes on', async (_name, keys, text, written) => {
  const { caret, texts, shown } = await mountCanvas(paragraphs('one', ''))
  await caret('p1', 0)
  for (const key of keys) await compose(key)
  await cdp().send('Input.insertText', { text })
  await userEvent.keyboard(' 2027')
  await expect.poll(texts).toEqual(['one', written])
  // The page is compared as well: letters that the browser had put in and nobody took out would
  // stand there twice, with the model none the wiser.
  await expect.poll(shown).toEqual(['one', written])
})

test('Enter ends the line behind a word that the keyboard has not ended yet', async () => {
  const { caret, texts } = await mountCanvas(paragraphs('one'))
  await caret('p0', 3)
  await compose(' two')
  // The word is still composed when Enter comes. It has to be taken into the first paragraph
  // before that is split, or it would be lost or go to the next line.
  await userEvent.keyboard('{Enter}!')
  await expect.poll(texts).toEqual(['one two', '!'])
})

test('who moves on while an input method writes is shown in one place only', async () => {
  // A caret of somebody else is a range whose two ends are the same place. The function makes a
  // new one for the prop to change to.
  const at = (offset: number) => {
    const place = { blockId: 'p0', offset }
    return [{ peer: { participantId: 'ann' }, range: { anchor: place, focus: place }, collapsed: true }]
  }
  const props = reactive({ presence: at(0) })
  const { caret, host, texts } = await mountCanvas(paragraphs('one', 'two'), props)
  const shown = () => [...host.querySelectorAll('.qrn-kit-docx-word-presence-selection')]
  await expect.poll(shown).toHaveLength(1)
  // Keeps the very element of the first caret, to ask later whether this one is still in the page.
  const [before] = shown()
  await caret('p1', 3)
  await compose('ほん')
  props.presence = at(3)
  // Pages may hold back their drawing during a composition, but the other caret moves on. If the
  // old element stayed, one person would seem to be in two places.
  await expect.poll(() => before!.isConnected).toBe(false)
  await cdp().send('Input.insertText', { text: '本' })
  await expect.poll(texts).toEqual(['one', 'two本'])
  // The composition has ended and the pages are drawn again. The pause shows that this doesn't
  // bring the old element back beside the new one.
  await settled()
  expect(before!.isConnected).toBe(false)
  expect(shown()).toHaveLength(1)
})

test('where others write is shown on the page itself, also while a page in a dialog lies over it', async () => {
  const dialog = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => dialog.remove())
  // The dialog has the class of a page and comes before the canvas in the document. A search for
  // pages through the whole document would find this one first.
  dialog.className = 'qrn-kit-docx-word-page'
  dialog.style.cssText = 'position: fixed; inset: 0; z-index: 9'
  const place = { blockId: 'p0', offset: 1 }
  const presence = [{ peer: { participantId: 'ann' }, range: { anchor: place, focus: place }, collapsed: true }]
  const { host } = await mountCanvas(paragraphs('one'), { presence })
  // The mark is looked for within the host, so one that was put on the page of the dialog doesn't
  // count.
  await expect.poll(() => host.querySelectorAll('.qrn-kit-docx-word-presence-selection')).toHaveLength(1)
})

test('what an input method writes goes into a selected object that takes text', async () => {
  const written: string[] = []
  // With this prop the text goes to a handler instead of the document. What has been written is
  // collected in a list, so a second call for the same word would be seen.
  const props = { objectTakesText: true, onObjectText: (text: string) => written.push(text) }
  const { caret, texts } = await mountCanvas(paragraphs('one'), props)
  await caret('p0', 3)
  await cdp().send('Input.imeSetComposition', { text: 'ほん', selectionStart: 2, selectionEnd: 2 })
  await cdp().send('Input.insertText', { text: '本' })
  // The composition before it isn't reported: the handler gets the final character once, and no
  // letters of the steps before.
  await expect.poll(() => written).toEqual(['本'])
  // This text comes without a composition, straight from the keyboard, and takes the same way.
  await cdp().send('Input.insertText', { text: '書' })
  await expect.poll(() => written).toEqual(['本', '書'])
  expect(texts()).toEqual(['one'])
})

test('what an input method writes while something opens goes there', async () => {
  const { caret, texts } = await mountCanvas(paragraphs('one'))
  await caret('p0', 3)
  const field = document.body.appendChild(document.createElement('input'))
  onTestFinished(() => field.remove())
  // Holds back what is typed from now on, for up to a minute, as something that opens does until
  // its field is there. The function that comes back lets the text go.
  const giveKeys = holdKeys(60_000)
  await compose('ほん')
  await cdp().send('Input.insertText', { text: '本' })
  // The field has the focus before the text is let go, and so it is the one that gets it. The
  // document stays as it was, although the word was composed on its page.
  field.focus()
  giveKeys()
  await expect.poll(() => field.value).toBe('本')
  expect(texts()).toEqual(['one'])
})

test('text that comes behind the end of its composition goes in', async () => {
  const { caret, texts, shown, host } = await mountCanvas(paragraphs('caf', 'two'))
  await caret('p0', 3)
  const place = getSelection()!.anchorNode as Text
  host.dispatchEvent(new CompositionEvent('compositionstart'))
  // The accent comes and goes, as when a browser takes the composed letter out of the page before
  // it sends the final one.
  place.appendData('´')
  place.deleteData(3, 1)
  // This first end says that nothing was written. The text itself comes right after it, so the
  // canvas must not close the matter here and ignore what follows.
  host.dispatchEvent(new CompositionEvent('compositionend', { data: '' }))
  await Promise.resolve()
  const event = new InputEvent('beforeinput', { data: 'é', isComposing: true, cancelable: true, bubbles: true })
  // Chromium makes no such events, and doesn't know their name.
  Object.defineProperty(event, 'inputType', { value: 'insertFromComposition' })
  host.dispatchEvent(event)
  // The same letter is reported a second time, by the event that ends the composition. It must be
  // in the text once: "café" and not "caféé".
  host.dispatchEvent(new CompositionEvent('compositionend', { data: 'é' }))
  await userEvent.keyboard(' noir')
  await expect.poll(texts).toEqual(['café noir', 'two'])
  await expect.poll(shown).toEqual(['café noir', 'two'])
})

test('a tap into another paragraph puts the caret there, though the word that was begun ends only then', async () => {
  const { caret, texts, host } = await mountCanvas(paragraphs('one', 'two'))
  await caret('p0', 3)
  const [one, two] = [getSelection()!.anchorNode as Text, host.querySelectorAll('p')[1]!]
  host.dispatchEvent(new CompositionEvent('compositionstart'))
  // The browser writes into the page itself, and the canvas learns of it from the node. The model
  // has "one" until the composition ends.
  one.appendData('漢')
  // The tap moves the browser's caret to the second paragraph while the first still holds the word
  // that was begun.
  getSelection()!.selectAllChildren(two)
  getSelection()!.collapseToEnd()
  host.dispatchEvent(new CompositionEvent('compositionend', { data: '漢' }))
  // Two things have to be kept apart: the word belongs to where it was composed, and the caret to
  // where the tap has put it. Letters that follow go to the second paragraph.
  await expect.poll(texts).toEqual(['one漢', 'two'])
  await userEvent.keyboard('x')
  await expect.poll(texts).toEqual(['one漢', 'twox'])
})

test.each([
  ['behind a caret', false, 7, 'one two漢字 three'],
  ['over a selection', false, 4, 'one 漢字 three'],
  ['over a selection with tracked changes', true, 4, 'one 漢字 three'],
])('a tap into the same paragraph puts the caret there, too, composing %s', async (_, enabled, start, expected) => {
  const { caret, controller, texts, host } = await mountCanvas(paragraphs('one two three'))
  controller.execute({ type: 'tracking.set', enabled })
  await caret('p0', start, 7)
  const text = getSelection()!.anchorNode as Text
  host.dispatchEvent(new CompositionEvent('compositionstart'))
  // Behind a caret at 7 nothing is replaced; from 4 to 7 it is the three letters of "two". This is
  // done by hand, as the browser would change the node while composing.
  text.replaceData(start, 7 - start, '漢字')
  // The tap goes to the end of the same node. Offsets there have changed through the composed
  // text, so the place has to be counted in the new one.
  getSelection()!.collapse(text, text.length)
  host.dispatchEvent(new CompositionEvent('compositionend', { data: '漢字' }))
  // The texts are the same with tracked changes: what is struck stays in the document but isn't
  // part of what paragraphText gives.
  await expect.poll(texts).toEqual([expected])
  await userEvent.keyboard('x')
  await expect.poll(texts).toEqual([`${expected}x`])
})

test.each([
  ['to correct it', ['wrl', 'worl', 'world'], 'one worldx clock'],
  ['and leaves it as it is', ['wrold'], 'one wroldx clock'],
  ['to remove it', ['w', ''], 'one x clock'],
])('a keyboard takes back a word %s', async (_name, steps, written) => {
  const { caret, texts, shown } = await mountCanvas(paragraphs('one wrold clock'))
  await caret('p0', 6)
  // In "one wrold clock" the word goes from 4 to 9. The keyboard takes letters that are already in
  // the model back into a composition, so these have to be replaced at the end and not doubled.
  const place = { replacementStart: 4, replacementEnd: 9 }
  const options = (text: string) => ({ text, selectionStart: text.length, selectionEnd: text.length })
  await cdp().send('Input.imeSetComposition', { ...options('wrold'), ...place })
  for (const text of steps) await cdp().send('Input.imeSetComposition', options(text))
  // With an empty last step there is no text to end with. The composition is just over, and the
  // word is gone.
  if (steps.at(-1)) await cdp().send('Input.insertText', { text: steps.at(-1)! })
  await userEvent.keyboard('x')
  // In the second row the word comes out as it went in, and the model must not change but for x.
  // In each row the caret has to be behind the word, where x goes.
  await expect.poll(texts).toEqual([written])
  await expect.poll(shown).toEqual([written])
})

test('a keyboard corrects the word before the last one', async () => {
  const { caret, texts } = await mountCanvas(paragraphs('I an going to'))
  await caret('p0', 11)
  // The word "an" stands from 2 to 4, while the caret is at 11, before "to". What is replaced has
  // to be learnt from the composition and not from the caret.
  const place = { replacementStart: 2, replacementEnd: 4 }
  await cdp().send('Input.imeSetComposition', { text: 'am', selectionStart: 2, selectionEnd: 2, ...place })
  await cdp().send('Input.insertText', { text: 'am' })
  await expect.poll(texts).toEqual(['I am going to'])
})

test('a word that a keyboard takes back keeps its looks and its note', async () => {
  // The word is made of a bold and a plain part, and a note stands between it and its last letter.
  // Written back as plain text it would lose the looks and the note.
  const children: InlineNode[] = [
    { id: 'bold', type: 'text', text: 'foun', format: { bold: true } },
    { id: 'rest', type: 'text', text: 'tian', format: {} },
    { id: 'note', type: 'footnoteReference', footnoteId: 'n' },
    { id: 'end', type: 'text', text: 's pen', format: {} },
  ]
  const { caret, controller, host } = await mountCanvas([{ ...createParagraph('p0', ''), children }])
  await caret('p0', 6)
  const mark = host.querySelector('[data-word-note-id]')!.textContent ?? ''
  // What the browser composes includes the sign that the note shows on the page. It is no text of
  // the document, where the note is a node of its own.
  const [word, text] = [`fountian${mark}s`, `fountain${mark}s`]
  const options = { selectionStart: text.length, selectionEnd: text.length }
  // The note has an edge at either side.
  const place = { replacementStart: 0, replacementEnd: word.length + 2 }
  // The first call takes the word back as it is, the second corrects it. The two characters added
  // to its length above are the edges of the note, which count in the text of the page.
  await cdp().send('Input.imeSetComposition', { ...options, text: word, ...place })
  await cdp().send('Input.imeSetComposition', { ...options, text })
  await cdp().send('Input.insertText', { text })
  await userEvent.keyboard('x')
  const written = () =>
    (controller.getSnapshot().document.blocks[0] as ParagraphBlock).children.map((node) =>
      node.type === 'text' ? `${node.text}${node.format.bold ? ' (bold)' : ''}` : node.type,
    )
  // Just the letters that differ have changed, "ia" to "ai". The bold part and the note are the
  // ones from before, and x goes on behind the corrected letters, before the note.
  await expect.poll(written).toEqual(['foun (bold)', 'tainx', 'footnoteReference', 's pen'])
})

// In the first three rows the selection is a caret, so the composition takes back a word that is
// there, and its note must live on. In the last two, six characters are selected and replaced: the
// word, its note and the space behind it.
test.each([
  ['a word that a keyboard takes back with its note keeps it, corrected within', 2, 2, 'quay', 'quays\uFFFC and'],
  ['a word that a keyboard takes back with its note keeps it, lengthened', 4, 4, 'quya', 'quyas\uFFFC and'],
  ['a word that a keyboard takes back with its note keeps it, corrected behind it', 5, 5, 'quay', 'quays\uFFFC and'],
  ['selected words with a note give way to others', 0, 6, 'pier', 'piersand'],
  ['selected words with a note give way to the first of them', 0, 6, 'quya', 'quyasand'],
])('%s', async (_, start, end, text, expected) => {
  const note = { id: 'note', type: 'footnoteReference', footnoteId: 'n' } as const
  const [word] = paragraphs('quya')
  const children = [...word!.children, note, ...createParagraph('', ' and').children]
  const { caret, texts } = await mountCanvas([{ ...word!, children }])
  await caret('p0', start, end)
  const options = { selectionStart: text.length, selectionEnd: text.length }
  // From 0 to 5 are the four letters and the note. The keyboard sends the word without the sign of
  // the note, which must not be read as a wish to delete it.
  const place = start === end ? { replacementStart: 0, replacementEnd: 5 } : {}
  await cdp().send('Input.imeSetComposition', { ...options, text, ...place })
  await cdp().send('Input.imeSetComposition', { ...options, text })
  await cdp().send('Input.insertText', { text })
  await userEvent.keyboard('s')
  await expect.poll(texts).toEqual([expected])
})

test('a tap into a word that begins a composition of it changes nothing', async () => {
  const { caret, texts, host } = await mountCanvas(paragraphs('one two'))
  await caret('p0', 1)
  host.dispatchEvent(new CompositionEvent('compositionstart'))
  // The tap goes behind the t, at 5. The composition that began with it holds "one" as it was, so
  // its end brings no new text.
  getSelection()!.collapse(getSelection()!.anchorNode, 5)
  host.dispatchEvent(new CompositionEvent('compositionend', { data: 'one' }))
  await userEvent.keyboard('x')
  // Had the caret gone back to the composed word, x would stand behind "one". It goes to 5,
  // between t and w.
  await expect.poll(texts).toEqual(['one txwo'])
})

test('who composes before the new paragraph is drawn goes on there', async () => {
  const { caret, texts, host } = await mountCanvas(paragraphs('one', 'two'))
  await caret('p0', 3)
  const one = getSelection()!.anchorNode as Text
  await caret('p1', 3)
  // The model already has the caret in the second paragraph. The browser's is put back into the
  // first, as it is when the page hasn't been drawn yet.
  getSelection()!.collapse(one, 3)
  host.dispatchEvent(new CompositionEvent('compositionstart'))
  one.appendData('漢')
  host.dispatchEvent(new CompositionEvent('compositionend', { data: '漢' }))
  // The letter was written into the node of "one", but belongs to where the model has the caret.
  // The first paragraph has to lose it again.
  await expect.poll(texts).toEqual(['one', 'two漢'])
  await userEvent.keyboard('x')
  await expect.poll(texts).toEqual(['one', 'two漢x'])
})

test('the first letters of a paragraph have the font of their script while they are composed', async () => {
  const [paragraph] = paragraphs('')
  // Two fonts for one text: the one for Latin letters and the one for East Asian ones. The format
  // is that of the paragraph's mark, as an empty paragraph has no letters to carry it.
  const format = { fontSlots: { ascii: 'Arial', eastAsia: 'MS Mincho' } }
  const { caret, host } = await mountCanvas([{ ...paragraph!, __paragraphMarkFormat: format }])
  await caret('p0', 0)
  // The first family of the computed style. Names with a space in them come back in quotes, hence
  // the quotes in what is expected.
  const font = () => getComputedStyle(host.querySelector('p')!).fontFamily.split(',')[0]
  expect(font()).toBe('Arial')
  await compose('ほ')
  expect(font()).toBe('"MS Mincho"')
  // Giving the word up leaves the paragraph empty, and it has to get its first font back.
  await compose('')
  await expect.poll(font).toBe('Arial')
})

test('what was composed is kept when the browser never says that it ended', async () => {
  const { caret, texts, shown, host } = await mountCanvas(paragraphs('one', 'two'))
  await caret('p0', 3)
  host.dispatchEvent(new CompositionEvent('compositionstart'))
  ;(getSelection()!.anchorNode as Text).appendData('漢')
  // There is no end of the composition: the next key is the first sign that it is over. What
  // stands in the node has to be taken into the model before x, or the drawing after it would
  // remove the letter.
  await userEvent.keyboard('x')
  await expect.poll(texts).toEqual(['one漢x', 'two'])
  await expect.poll(shown).toEqual(['one漢x', 'two'])
})

test('what comes into the pages right before an input method begins is seen after it, too', async () => {
  const { caret, controller, host, texts, shown } = await mountCanvas(paragraphs('one', 'two'))
  await caret('p1', 3)
  const place = getSelection()!.anchorNode as Text
  // Pages wait until a press has put the caret into them.
  place.parentElement!.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  const at = { blockId: 'p0', offset: 3 }
  // The text changes while a press holds the drawing back, so the page still lacks the exclamation
  // mark when the composition begins.
  controller.execute({ type: 'text.insert', at, text: '!' })
  await caret('p1', 3)
  host.dispatchEvent(new CompositionEvent('compositionstart'))
  // Long enough for the held drawing to be due, now in the midst of a composition. The node that
  // is written in must live through it, since the next line goes on with this very node.
  await new Promise((resolve) => setTimeout(resolve, 50))
  place.appendData('漢')
  host.dispatchEvent(new CompositionEvent('compositionend', { data: '漢' }))
  await expect.poll(texts).toEqual(['one!', 'two漢'])
  // Both changes have to be seen in the end: the one from before the composition, which was held
  // back twice, and the composed letter.
  await expect.poll(shown).toEqual(['one!', 'two漢'])
})

test.each([
  ['a phone keyboard', () => cdp().send('Input.insertText', { text: 'Tide' })],
  ['an input method', () => compose('Ti').then(() => cdp().send('Input.insertText', { text: 'Tide' }))],
  ['keys', () => userEvent.keyboard('Tide')],
])('what %s writes into shown HTML begins on a line below', async (_, write) => {
  // A block that shows HTML and can't be written in. The caret can stand on it, though it has no
  // text of the document where letters could go.
  const html: WordBlock = { id: 'html', type: 'opaque', textFallback: 'shown', altChunk: { html: '<p>shown</p>' } }
  const [one, two] = paragraphs('one', 'two')
  const { caret, texts, shown } = await mountCanvas([one!, html, two!])
  await caret('html', 0)
  await write()
  // A new paragraph appears between the shown HTML and "two". One composition or four keys make
  // one paragraph, not one for each letter.
  await expect.poll(texts).toEqual(['one', 'Tide', 'two'])
  // The caret has gone into the new paragraph, so more text goes there and doesn't begin another
  // line.
  await cdp().send('Input.insertText', { text: 's' })
  await expect.poll(shown).toEqual(['one', 'Tides', 'two'])
})

test('letters typed right after text that came without keys stand behind it', async () => {
  const { caret, texts } = await mountCanvas(paragraphs('Not available'))
  await caret('p0', 9)
  // The letters are sent without waiting for one another. Those beyond "~" come as bare text and
  // the others as keys, two ways through the canvas of which one could overtake the other.
  const sent = [...'Ωm∑n'].map((text) =>
    text > '~'
      ? cdp().send('Input.insertText', { text })
      : cdp().send('Input.dispatchKeyEvent', { type: 'keyDown', text, key: text }),
  )
  await Promise.all(sent)
  // At 9 the text reads "Not avail", and the five characters have to stand there in the order in
  // which they were sent.
  await expect.poll(texts).toEqual(['Not availΩm∑nable'])
})

test('text that comes while a button has the keyboard goes where the caret stands', async () => {
  const { caret, texts, shown } = await mountCanvas(paragraphs('one', ''))
  await caret('p1', 0)
  const tools = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => tools.remove())
  tools.contentEditable = 'false'
  // The button has the focus, so the pages don't. Text that comes without a key is still meant for
  // the document, whose caret stands in the empty paragraph.
  tools.appendChild(document.createElement('button')).focus()
  await cdp().send('Input.insertText', { text: 'é漢' })
  expect(texts()).toEqual(['one', 'é漢'])
  await expect.poll(shown).toEqual(['one', 'é漢'])
})

test('pages whose elements were changed by something else are drawn anew', async () => {
  // Drawing over elements that are no longer there may well be reported on the console. The report
  // is kept quiet here and given back when the test ends.
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  onTestFinished(() => warn.mockRestore())
  const { caret, controller, host, texts, shown } = await mountCanvas(paragraphs('one', 'two', 'three'))
  // Takes the letters out behind the back of the component, which still believes them to be there
  // and would change nodes that are gone.
  for (const paragraph of host.querySelectorAll('p')) paragraph.replaceChildren()
  const range = { anchor: { blockId: 'p1', offset: 1 }, focus: { blockId: 'p1', offset: 2 } }
  controller.execute({ type: 'text.format', range, format: { bold: true } })
  // Formatting one letter draws one paragraph again. The others were emptied as well, and have to
  // come back too.
  await expect.poll(shown).toEqual(['one', 'two', 'three'])
  await caret('p1', 1, 2)
  await userEvent.keyboard('x')
  // After the new drawing, places in the page and in the model have to agree again: the selected
  // "w" is what x replaces.
  expect(texts()).toEqual(['one', 'txo', 'three'])
  await expect.poll(shown).toEqual(['one', 'txo', 'three'])
})

test('what is copied comes back as it was, and as text where it is only text', async () => {
  const { caret, host, texts } = await mountCanvas(paragraphs('one', 'two', 'three'))
  // The events are made by hand with a clipboard of their own, so no permission is asked for and
  // the real clipboard stays as it is. The same object can then be pasted from.
  const send = (type: string, clipboardData: DataTransfer) =>
    host.dispatchEvent(new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true }))
  await caret('p0', 1, 3)
  const data = new DataTransfer()
  send('cut', data)
  expect(data.getData('text/plain')).toBe('ne')
  await caret('p2', 5)
  send('paste', data)
  await expect.poll(texts).toEqual(['o', 'two', 'threene'])
  const text = new DataTransfer()
  // A line break of two characters has to make one new paragraph and not two.
  text.setData('text/plain', 'a\r\nb')
  send('paste', text)
  await expect.poll(texts).toEqual(['o', 'two', 'threenea', 'b'])
})

test('what is typed while pasted pictures are still drawn comes behind them', async () => {
  const { caret, host, texts } = await mountCanvas(paragraphs('one'))
  await caret('p0', 3)
  const clipboardData = new DataTransfer()
  const picture = 'data:image/svg+xml;base64,' + btoa('<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>')
  clipboardData.setData('text/html', `<p><img src="${picture}">two</p>`)
  // The picture has to be loaded before the paste can be finished, while the key comes at once.
  host.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await userEvent.keyboard('3')
  // The order matters and not the exact text: 3 behind "two", although it was typed before that
  // was there. The picture may or may not show as a character, so the last pattern allows for one
  // before "two".
  await expect.poll(() => texts().join('')).toMatch(/two3/)
  await userEvent.keyboard('4')
  await expect.poll(() => texts().join('')).toMatch(/^one.?two34$/)
})

test('whole paragraphs stay apart from the one that they are pasted before', async () => {
  const { controller, host, caret, texts } = await mountCanvas(paragraphs('one', 'two', 'three'))
  const clipboardData = new DataTransfer()
  const send = (type: string) =>
    host.dispatchEvent(new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true }))
  // From the start of "two" to the end of "three": two whole paragraphs, although the end of the
  // last isn't among the selected characters.
  const [anchor, focus] = [
    { blockId: 'p1', offset: 0 },
    { blockId: 'p2', offset: 5 },
  ]
  await caret('p1', 0)
  controller.execute({ type: 'selection.set', selection: { kind: 'text', anchor, focus } })
  await nextTick()
  send('copy')
  await caret('p0', 0)
  send('paste')
  // Pasted before "one", the last paragraph doesn't run into it, as "threeone" would. The copied
  // ones stay in their place as well.
  await expect.poll(texts).toEqual(['two', 'three', 'one', 'two', 'three'])
  // The same clipboard is used again, so what the copy has left in it must go. Otherwise the paste
  // could still find the paragraphs from before.
  for (const type of clipboardData.types) clipboardData.clearData(type)
  clipboardData.setData('text/html', '<h1>A</h1><p>b</p>')
  clipboardData.setData('text/plain', 'A\n\nb')
  await caret('p0', 0)
  send('paste')
  await expect.poll(texts).toEqual(['two', 'three', 'A', 'b', 'one', 'two', 'three'])
  await userEvent.click(page.getByRole('button', { name: 'Paste options' }))
  await userEvent.click(page.getByText('Keep text only'))
  // The plain text has an empty line between A and b, which the HTML has not. Keeping the text
  // alone takes it literally and so gives an empty paragraph.
  await expect.poll(texts).toEqual(['two', 'three', 'A', '', 'b', 'one', 'two', 'three'])
})

test('Tab moves an item of a list further in, also with a picture beside it', async () => {
  const [words] = paragraphs('one')
  const photo = { id: 'photo', type: 'inlinePicture', wrap: 'square', widthPx: 20, heightPx: 20 } as InlineNode
  // The picture comes first in the paragraph and counts as a character, so the words begin at 1
  // and not at 0.
  const { caret, controller, texts } = await mountCanvas([{ ...words!, children: [photo, ...words!.children] }])
  const definition = numberingPresets().find(({ kind }) => kind === 'bullet')!
  controller.execute({ type: 'paragraph.list', blockIds: ['p0'], action: 'apply', definition })
  await caret('p0', 1)
  await userEvent.keyboard('{Tab}')
  expect(controller.getDocument().blocks[0]).toMatchObject({ listLevel: 1 })
  // The level went up and no tab was written. A caret at 1 is the start of the item for whoever
  // looks at it, as the picture hangs beside the words.
  expect(texts()).toEqual(['\uFFFCone'])
})

// In both rows the caret stands between the picture and the words. Before the words, the pasted
// paragraph has to go above the two; behind them, below the two. Either way the picture isn't torn
// from its text.
test.each([
  ['before', 0, 1, ['two', '\uFFFCone', 'two', 'three']],
  ['behind', 1, 3, ['one\uFFFC', 'two', 'two', 'three']],
])('whole paragraphs pasted %s words leave them the picture beside them', async (_, at, offset, expected) => {
  const [words, ...others] = paragraphs('one', 'two', 'three')
  const photo = { id: 'photo', type: 'inlinePicture', wrap: 'square', widthPx: 20, heightPx: 20 } as InlineNode
  const children = words!.children.toSpliced(at, 0, photo)
  const { caret, controller, host, texts } = await mountCanvas([{ ...words!, children }, ...others])
  // From the start of "two" to the start of "three", thus one whole paragraph with its end.
  const [anchor, focus] = ['p1', 'p2'].map((blockId) => ({ blockId, offset: 0 }))
  await caret('p1', 0)
  controller.execute({ type: 'selection.set', selection: { kind: 'text', anchor: anchor!, focus: focus! } })
  await nextTick()
  const clipboardData = new DataTransfer()
  const send = (type: string) =>
    host.dispatchEvent(new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true }))
  send('copy')
  await caret('p0', offset)
  send('paste')
  await expect.poll(texts).toEqual(expected)
})

test('text from the web keeps its look until only its letters are wanted', async () => {
  const { caret, controller, host, texts } = await mountCanvas(paragraphs('one', 'two'))
  await caret('p0', 1, 2)
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/html', '<h1>A</h1><p>b</p>')
  clipboardData.setData('text/plain', 'A\r\nb')
  host.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  // The selected n is replaced. The heading joins "o", and the rest of the word goes on behind the
  // last pasted letter, hence "be".
  await expect.poll(texts).toEqual(['oA', 'be', 'two'])
  await userEvent.click(page.getByRole('button', { name: 'Paste options' }))
  await userEvent.click(page.getByText('Keep text only'))
  expect(texts()).toEqual(['oA', 'be', 'two'])
  // The same letters as before, but made anew from the plain text: the first paragraph keeps its
  // id, and the heading that came along is gone from it.
  expect(controller.getDocument().blocks).toMatchObject([{ id: 'p0' }, { type: 'paragraph' }, { id: 'p1' }])
  expect(controller.getDocument().blocks[0]).not.toHaveProperty('styleId')
})

test('a table of a web page can look like the text around it', async () => {
  const { caret, controller, host } = await mountCanvas(paragraphs('one'))
  await caret('p0', 3)
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/html', '<table><tr><td style="font-family:Georgia"><b>A</b></td></tr></table>')
  clipboardData.setData('text/plain', 'A')
  host.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  // Goes down to the text in the first cell, and gives an empty list as long as there is no table,
  // so that a poll can wait for it.
  const letters = () => {
    const table = controller.getDocument().blocks.find(({ type }) => type === 'table')
    const [cell] = table?.type === 'table' ? table.rows[0]!.cells : []
    const [paragraph] = cell?.blocks ?? []
    return paragraph?.type === 'paragraph' ? paragraph.children : []
  }
  await expect.poll(letters).toMatchObject([{ text: 'A', format: { bold: true, fontFamily: 'Georgia' } }])
  await userEvent.click(page.getByRole('button', { name: 'Paste options' }))
  await userEvent.click(page.getByText('Match the text around it'))
  // Bold stays, as it says something about the words. The font goes, which is what makes the table
  // look like the text around it.
  await expect.poll(letters).toMatchObject([{ text: 'A', format: { bold: true } }])
  expect(letters()).not.toMatchObject([{ format: { fontFamily: 'Georgia' } }])
})

test('a figure typed after Tab takes the place of the one in the cell, but a picture stays', async () => {
  const picture = { id: 'pic', type: 'inlinePicture', src: PIXEL, widthPx: 20, heightPx: 20 } as const
  const blocks = [...paragraphs('Bags', '0'), { ...createParagraph('p2'), children: [picture] }]
  const cells = blocks.map((block) => ({ id: `cell-${block.id}`, blocks: [block] }))
  const { caret, controller, texts } = await mountCanvas([{ id: 'table', type: 'table', rows: [{ id: 'row', cells }] }])
  await caret('p0', 4)
  // Tab selects what is in the next cell, so 50 replaces 0. In the third cell there is a picture,
  // which a single letter must not wipe out: x goes before it.
  await userEvent.keyboard('{Tab}50{Tab}x')
  await expect.poll(texts).toEqual(['Bags', '50', 'x\uFFFC'])
  // A picture that is selected is left for the cell beside it, too.
  const [anchor, focus] = [1, 2].map((offset) => ({ blockId: 'p2', offset }))
  controller.execute({
    type: 'selection.set',
    selection: { kind: 'object', anchor: anchor!, focus: focus!, objectIds: ['pic'] },
  })
  await nextTick()
  // Back from the selected picture, the cell with 50 is selected whole again, and 60 takes its
  // place. The picture is still there.
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}60')
  await expect.poll(texts).toEqual(['Bags', '60', 'x\uFFFC'])
})

test('cells of a sheet fill those of a table from the caret on', async () => {
  const cells = ['a', 'b', 'c'].map((id) => ({ id, blocks: [createParagraph(`in-${id}`, id)] }))
  const { caret, host, texts } = await mountCanvas([{ id: 'table', type: 'table', rows: [{ id: 'row', cells }] }])
  await caret('in-b', 0)
  const clipboardData = new DataTransfer()
  const rows = [[{ text: '1' }, { text: '2' }]]
  // The cells come in a format of their own, and as plain text beside it. The first has to be
  // preferred, since the second would put "1", a tab and "2" into one cell.
  clipboardData.setData(OFFICE_TABLE_MIME_TYPE, JSON.stringify({ kind: 'office-table', version: 1, rows }))
  clipboardData.setData('text/plain', '1\t2')
  host.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  // Filling begins where the caret is: 1 goes into the second cell and 2 into the third, while the
  // first is left alone and no table is put into the cell.
  await expect.poll(texts).toEqual(['a', '1', '2'])
})

test('what comes over selected cells goes into the first one, also once they are emptied', async () => {
  const cells = ['a', 'b', 'c'].map((id) => ({ id, blocks: [createParagraph(`in-${id}`, id)] }))
  const blocks = [
    { id: 'table', type: 'table', rows: [{ id: 'row', cells }] } as const,
    createParagraph('below', 'new'),
  ]
  const { controller, host, texts } = await mountCanvas(blocks)
  const clipboardData = new DataTransfer()
  const send = (type: string) =>
    host.dispatchEvent(new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true }))
  const select = async (selection: WordSelection) => {
    controller.execute({ type: 'selection.set', selection })
    await nextTick()
  }
  host.focus()
  await select({ kind: 'text', anchor: { blockId: 'below', offset: 0 }, focus: { blockId: 'below', offset: 3 } })
  send('copy')
  const place = { blockId: 'table', offset: 0 }
  await select({ kind: 'table', anchor: place, focus: place, objectIds: ['table', 'b', 'c'] })
  send('paste')
  // One copied paragraph for two selected cells: it replaces the text of the first and leaves the
  // second. The paragraph that it was copied from is still below.
  await expect.poll(texts).toEqual(['a', 'new', 'c', 'new'])
  await select({ kind: 'table', anchor: place, focus: place, objectIds: ['table', 'b', 'c'] })
  // Delete empties both cells and may leave them selected. x goes into the first of them and
  // appears once.
  await userEvent.keyboard('{Delete}x')
  await expect.poll(texts).toEqual(['a', 'x', '', 'new'])
})

test('a row that is cut comes back as a row, also where the caret is left in a field for plain text', async () => {
  const rows = ['a', 'b'].map((id) => ({
    id,
    cells: [{ id: `cell-${id}`, blocks: [createParagraph(`in-${id}`, id)] }],
  }))
  const [blockIds, blank] = [['in-b'], createBlankDocument('')]
  // The field covers the paragraph in the second row and takes plain text alone. After the cut,
  // the caret has nowhere to go but into it.
  const { controller, host, texts } = await mountCanvas([{ id: 'table', type: 'table', rows }], undefined, {
    ...blank,
    contentControls: [{ id: 'field', type: 'text', blockIds, rootBlockIds: blockIds }],
  })
  const clipboardData = new DataTransfer()
  const send = (type: string) =>
    host.dispatchEvent(new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true }))
  const at = { blockId: 'table', offset: 0 }
  host.focus()
  const selection = { kind: 'table', anchor: at, focus: at, objectIds: ['table', 'a'] } as const
  controller.execute({ type: 'selection.set', selection })
  await nextTick()
  send('cut')
  // The whole row is gone, not just its text, so a single paragraph is left.
  await expect.poll(texts).toEqual(['b'])
  expect(controller.getSelection()?.focus).toMatchObject({ blockId: 'in-b' })
  send('paste')
  // A row in a field for plain text would become mere letters. It has to go into the table
  // instead, above the row that holds the caret, where it was before.
  await expect.poll(texts).toEqual(['a', 'b'])
})

test('gradients of two open documents have names of their own', async () => {
  const stops = [
    { offset: 0, color: '#ffffff' },
    { offset: 1, color: '#336699' },
  ]
  const box = { id: 'box', kind: 'shape', shapeType: 'rect', x: 0, y: 0, width: 60, height: 40 } as const
  const elements = [{ ...box, fillGradient: { type: 'linear', angle: 90, stops } }] as const
  const drawing = { id: 'd', type: 'inlineDrawing', widthPx: 60, heightPx: 40, elements } as const
  const blocks = [{ ...createParagraph('p0'), children: [drawing] }]
  const hosts = [await mountCanvas(blocks), await mountCanvas(blocks)].map(({ host }) => host)
  // Names of gradients count for the whole web page, and a drawing that refers to one gets the
  // first of that name. With the same document open twice, equal ids would tie both to one canvas.
  const names = () => hosts.map((host) => host.querySelector('linearGradient')?.id)
  await expect.poll(() => new Set(names().filter(Boolean)).size).toBe(2)
})

test('what a form asks stays in it when it is cut', async () => {
  const place = { inlineNodeId: 'group', blockIds: ['p0'], rootBlockIds: ['p0'] }
  const children = [
    {
      id: 'group',
      type: 'inlineGroup',
      contentControlId: 'field',
      children: [{ id: 't', type: 'text', text: 'pilot', format: {} }],
    },
  ] as const
  // The text "pilot" is what the form asks, not an answer: the control says that it shows its
  // placeholder. Protection allows for nothing but filling in.
  const { caret, host, texts } = await mountCanvas([{ ...createParagraph('p0'), children }], undefined, {
    ...createBlankDocument(''),
    contentControls: [{ id: 'field', type: 'text', ...place, importedShowingPlaceholder: true }],
    documentProtection: { mode: 'forms', enforcement: true },
  })
  const clipboardData = new DataTransfer()
  await caret('p0', 0, 5)
  host.dispatchEvent(new ClipboardEvent('cut', { clipboardData, bubbles: true, cancelable: true }))
  // Cutting must not take the question away, as nobody could then see what is asked for. Typing
  // does replace it, as a first answer.
  await nextTick()
  expect(texts()).toEqual(['pilot'])
  await userEvent.keyboard('Ann')
  await expect.poll(texts).toEqual(['Ann'])
})

test('several paragraphs pasted on the question of a field in a line answer it as lines', async () => {
  const text = (id: string, words: string) => ({ id, type: 'text', text: words, format: {} }) as const
  const group = {
    id: 'group',
    type: 'inlineGroup',
    contentControlId: 'field',
    children: [text('t', 'wishes')],
  } as const
  const children = [text('label', 'My '), group]
  const place = { inlineNodeId: 'group', blockIds: ['p0'], rootBlockIds: ['p0'] }
  const { caret, host, texts } = await mountCanvas([{ ...createParagraph('p0'), children }], undefined, {
    ...createBlankDocument(''),
    contentControls: [{ id: 'field', ...place, importedShowingPlaceholder: true }],
  })
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/html', '<p>boat</p><p>sail</p>')
  clipboardData.setData('text/plain', 'boat\nsail')
  // "My " takes the first three characters and the question the next six, so the whole question is
  // selected.
  await caret('p0', 3, 9)
  host.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  // The field stands within a line, so it can't hold a second paragraph. The two become lines of
  // one, parted by a line break, and "My " stays before them.
  await expect.poll(texts).toEqual(['My boat\nsail'])
})

test('Enter at the end of a line to fill in that is a paragraph of its own begins no second one in it', async () => {
  const [blockIds, blank] = [['p0'], createBlankDocument('')]
  const contentControls = [{ id: 'field', type: 'text', blockIds, rootBlockIds: blockIds }]
  const { caret, texts } = await mountCanvas(paragraphs('12', 'pairs'), undefined, { ...blank, contentControls })
  await caret('p0', 2)
  await userEvent.keyboard('{Enter}5')
  // Enter does nothing here: a field for a single line is the paragraph itself, and a second one
  // would lie outside of it. The 5 typed afterwards goes on in the field.
  await expect.poll(texts).toEqual(['125', 'pairs'])
})

test('Home and End keep to the line in a field, in which Enter makes lines instead of paragraphs', async () => {
  const [blockIds, blank] = [['p0'], createBlankDocument('')]
  const contentControls = [{ id: 'field', type: 'text', isMultiLine: true, blockIds, rootBlockIds: blockIds }] as const
  // Once as an ordinary document and once as a form. Protection takes other ways for keys, and the
  // result has to be the same.
  for (const documentProtection of [undefined, { mode: 'forms', enforcement: true } as const]) {
    const { caret, texts } = await mountCanvas(paragraphs('Ann'), undefined, {
      ...blank,
      contentControls,
      documentProtection,
    })
    await caret('p0', 3)
    // Three lines are written; Up leads to "Bob". Home and End put 1 and 2 around it, and Shift
    // with Home then selects "1Bob2", which Dan replaces. Were the whole field taken for one line,
    // Ann or Cid would be gone too.
    await userEvent.keyboard('{Enter}Bob{Enter}Cid{ArrowUp}{Home}1{End}2{Shift>}{Home}{/Shift}Dan')
    await expect.poll(texts).toEqual(['Ann\nDan\nCid'])
  }
})

test('what was pasted first can look like the text that was there before it', async () => {
  const { caret, controller, host, texts } = await mountCanvas(paragraphs(''))
  await caret('p0', 0)
  const clipboardData = new DataTransfer()
  clipboardData.setData(
    'text/html',
    '<h1 style="text-align:center">A</h1><ul><li><a href="https://a.example">b</a></li></ul>',
  )
  clipboardData.setData('text/plain', 'A\nb')
  host.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await expect.poll(texts).toEqual(['A', 'b'])
  // Style, alignment and kind of list are what shows where a paragraph got its looks from.
  const looks = () =>
    paragraphsOf(controller.getDocument()).map(({ styleId, format }) => [styleId, format.alignment, format.listType])
  expect(looks()).toEqual([
    ['Heading1', 'center', undefined],
    [undefined, undefined, 'bullet'],
  ])
  await userEvent.click(page.getByRole('button', { name: 'Paste options' }))
  await userEvent.click(page.getByText('Match the text around it'))
  // The empty paragraph into which the heading came had no style, so that is what it gets back.
  // The list stays one, since its signs tell what the text is, not how it looks.
  await expect.poll(looks).toEqual([
    [undefined, undefined, undefined],
    [undefined, undefined, 'bullet'],
  ])
})

test('pictures dropped on the text come into it where somebody takes them', async () => {
  const taken: unknown[] = []
  for (const onImagePaste of [undefined, (paste: unknown) => taken.push(paste)]) {
    // Without a handler the props are undefined and the default is taken. The first round shows
    // what happens when nobody takes pictures, the second when somebody does.
    const { host } = await mountCanvas(paragraphs('one'), onImagePaste && { onImagePaste })
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File(['x'], 'sun.png', { type: 'image/png' }))
    const { left, top } = host.querySelector('p')!.getBoundingClientRect()
    // One pixel inside the paragraph, before its first letter, so the place handed over is offset
    // 0.
    const place = { clientX: left + 1, clientY: top + 5 }
    const drop = new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true, ...place })
    host.querySelector('p')!.dispatchEvent(drop)
    // An event that isn't prevented is left to the browser. The canvas may stop it just when
    // somebody takes the pictures, or they would vanish without a word.
    expect(drop.defaultPrevented).toBe(onImagePaste !== undefined)
  }
  expect(taken).toMatchObject([{ files: [{ name: 'sun.png' }], at: { blockId: 'p0', offset: 0 } }])
})

// With "bc" selected, the press at 0.8 of "a" and the one at 0.2 of "d" are nearest to the edges
// of the selection, 1 and 3. They still lie beside the selected letters, so they mean a new caret
// and don't begin a drag.
test.each([
  ['on its letters', 'b', 0.3, false],
  ['half a letter before it', 'a', 0.8, true],
  ['half a letter behind it', 'd', 0.2, true],
  ['in the blank behind it', 'f', 4, true],
])('a press %s drags or leaves what is selected', async (_, letter, part, isLeft) => {
  const text = 'abcdef'
  const { caret, host } = await mountCanvas(paragraphs(text))
  // In the last row the selection goes to the end of the line, so that the blank behind it touches
  // selected text.
  await caret('p0', 1, letter === 'f' ? 6 : 3)
  const line = host.querySelector('p')!
  const range = document.createRange()
  const letters = line.querySelector('.qrn-kit-docx-word-inline--text')!.firstChild!
  // A range around a single letter gives its place on the screen. The share then moves the point
  // within the letter, or with 4 well beyond it.
  range.setStart(letters, text.indexOf(letter))
  range.setEnd(letters, text.indexOf(letter) + 1)
  const { left, width, top } = range.getBoundingClientRect()
  const place = { clientX: left + width * part, clientY: top + 5 }
  line.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, cancelable: true, detail: 1, ...place }))
  // Asked right after the event: a selection that still stands can be dragged, a collapsed one has
  // been given up for the press.
  expect(getSelection()!.isCollapsed).toBe(isLeft)
})

test('words that are dragged while somebody writes before them are those that move', async () => {
  const { caret, controller, host, texts } = await mountCanvas(paragraphs('one two three'))
  await caret('p0', 4, 8)
  const dataTransfer = new DataTransfer()
  // The place is measured anew at each event, as the text has become longer in between. The drop
  // is before the first letter of the paragraph as it is then.
  const drag = (type: string) => {
    const { left, top } = host.querySelector('p')!.getBoundingClientRect()
    const place = { clientX: left + 1, clientY: top + 5 }
    const event = new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true, ...place })
    host.querySelector('p')!.dispatchEvent(event)
  }
  drag('dragstart')
  // The selected "two " stood from 4 to 8 when the drag began. Four characters come in before it,
  // so it goes from 8 to 12 by the time of the drop.
  controller.execute({ type: 'text.insert', at: { blockId: 'p0', offset: 0 }, text: 'Now ' }, { source: 'ai' })
  await expect.poll(texts).toEqual(['Now one two three'])
  drag('drop')
  // With the old offsets "one " would have been moved. The right words go to the beginning, before
  // what was just written there.
  await expect.poll(texts).toEqual(['two Now one three'])
})

test('the view without pages shows a table whole, and what is typed below its first page', async () => {
  const rows = Array.from({ length: 60 }, (_, index) => ({
    id: `r${index}`,
    cells: [{ id: `c${index}`, blocks: [createParagraph(`t${index}`, `Row ${index}`)] }],
  }))
  // 60 pt below each row are 80 px, so sixty rows are far higher than a page. The table would be
  // split there if this view had pages.
  const tableStyles = [{ id: 'airy', name: 'Airy', paragraphDefaults: { spaceAfterPt: 60 } }]
  const table = { id: 'table', type: 'table', styleId: 'airy', rows } as const
  const blank = { ...createBlankDocument(''), tableStyles }
  const { controller, host } = await mountCanvas([table, ...paragraphs('After')], { view: 'web' }, blank)
  await expect.poll(() => host.querySelectorAll('tr').length).toBe(60)
  // The space from the style of the table has to be in the rows. It is asked for so that the table
  // is known to be too high for one page.
  expect(host.querySelector('tr')!.offsetHeight).toBeGreaterThan(80)
  expect(host.querySelectorAll('table')).toHaveLength(1)
  controller.execute({ type: 'text.insert', at: { blockId: 't55', offset: 0 }, text: 'Late ' })
  // Row 55 would lie on a later page. What is typed there has to reach the table that is drawn as
  // one.
  await expect.poll(() => host.textContent).toContain('Late Row 55')
})

test('a sentence in a table that is wider than the window is no column of single words', async () => {
  const words = [...Array.from({ length: 40 }, (_, index) => `Word${index}`), 'It is as it is and so it is']
  const cells = words.map((text, index) => ({ id: `c${index}`, blocks: [createParagraph(`t${index}`, text)] }))
  // Each of the 41 columns is to be 12 pt wide, which is 16 px and less than a word needs. The
  // sentence in the last one would then stand in a column of single words.
  const columns = words.map(() => ({ width: '12pt' }))
  const table = { id: 'table', type: 'table', width: '450pt', columns, rows: [{ id: 'row', cells }] } as const
  const { host } = await mountCanvas([table], { view: 'web' })
  const sentence = () => host.querySelector<HTMLElement>('[data-word-block-id=t40]')?.offsetWidth
  await expect.poll(sentence).toBeGreaterThan(50)
})

test('an object that gave way in the view without pages stands on the page where it was', async () => {
  // 80 px to the left of its column the picture would lie in the margin, for which the view
  // without pages has no room. So it is moved there, by a translation.
  const place = { wrap: 'inFrontText', horizontalPosition: { relativeTo: 'column', offsetPx: -80 } } as const
  const picture = { id: 'pic', type: 'inlinePicture', src: PIXEL, widthPx: 90, heightPx: 60, ...place } as const
  const paragraph = createParagraph('p0', 'Text')
  const props = reactive({ view: 'web' })
  const { host } = await mountCanvas([{ ...paragraph, children: [picture, ...paragraph.children] }], props)
  const moved = () => getComputedStyle(host.querySelector('[data-word-node-id=pic]')!).translate
  await expect.poll(moved).not.toBe('none')
  props.view = 'print'
  // The same element may be used again for the page. The translation has to go then, or the
  // picture would stand beside its place.
  await expect.poll(moved).toBe('none')
})

test('the view without pages has room for a masthead in the upper margin', async () => {
  const place = { wrap: 'inFrontText', verticalPosition: { relativeTo: 'page', offsetPx: 10 } } as const
  const picture = { id: 'pic', type: 'inlinePicture', src: PIXEL, widthPx: 90, heightPx: 60, ...place } as const
  const paragraph = createParagraph('p0', 'Text')
  const blocks = [{ ...paragraph, children: [picture, ...paragraph.children] }]
  const { host } = await mountCanvas(blocks, { view: 'web' })
  const topOf = (selector: string) => host.querySelector(selector)!.getBoundingClientRect().top
  // The picture is 10 px from the edge of a page, in a margin that this view would leave out. It
  // must not be cut off at the top, and one pixel is allowed for rounding.
  await expect.poll(() => topOf('[data-word-node-id=pic]') - topOf('.qrn-kit-docx-word-page')).toBeGreaterThan(-1)
  // The picture is 60 px high, so a distance of more than that puts the text below it and not
  // under it.
  expect(topOf('[data-word-block-id=p0]') - topOf('[data-word-node-id=pic]')).toBeGreaterThan(60)
})

test('letters typed after Tab has led from a picture to its handles stand behind the picture', async () => {
  const picture = { id: 'picture', type: 'inlinePicture', src: PIXEL, widthPx: 90, heightPx: 60 } as const
  const { controller, host, texts } = await mountCanvas([{ ...createParagraph('p'), children: [picture] }])
  host.focus()
  controller.execute({ type: 'selection.set', selection: chosenPicture })
  const handle = () => host.querySelector<HTMLElement>('.qrn-kit-docx-word-picture-handle')
  await expect.poll(handle).not.toBeNull()
  // The handle has the focus, not the pages, so the letters are sent to an element that can't be
  // written in. The selected picture still says where they belong.
  handle()!.focus()
  await userEvent.keyboard('abc')
  await expect.poll(texts).toEqual(['\uFFFCabc'])
})

test('a picture that was made to fit the view without pages goes along with the pointer that makes it smaller', async () => {
  // 3000 px is much wider than the window, so the picture is shown at a fraction of its size. A
  // pixel of the hand is then several pixels of the picture.
  const picture = { id: 'picture', type: 'inlinePicture', src: PIXEL, widthPx: 3000, heightPx: 300 } as const
  const blocks = [{ ...createParagraph('p'), children: [picture] }]
  const { controller, host } = await mountCanvas(blocks, { view: 'web' })
  controller.execute({ type: 'selection.set', selection: chosenPicture })
  const corner = () => host.querySelector('.qrn-kit-docx-word-picture-handle.is-se')!
  await expect.poll(corner).not.toBeNull()
  const frame = () => host.querySelector('.qrn-kit-docx-word-picture-frame')!.getBoundingClientRect()
  const { width } = frame()
  expect(width).toBeLessThan(1000)
  const point = (clientX: number) => ({ clientX, clientY: 0, pointerId: 1, bubbles: true, cancelable: true })
  corner().dispatchEvent(new PointerEvent('pointerdown', point(width)))
  window.dispatchEvent(new PointerEvent('pointermove', point(width - 300)))
  // The frame follows the pointer by the 300 px that it moved on the screen. If these were taken
  // for pixels of the picture, the edge would lag behind the hand.
  await expect.poll(() => Math.round(frame().width - width)).toBe(-300)
  window.dispatchEvent(new PointerEvent('pointerup', point(width - 300)))
  await nextTick()
  // Once the pointer is let go, the new size is written into the document and drawn from there. It
  // must come out as large as it was shown during the drag.
  await expect.poll(() => Math.round(frame().width - width)).toBe(-300)
})

test('words beside a picture that was made to fit the view without pages stand clear of it', async () => {
  const picture = { id: 'picture', type: 'inlinePicture', src: PIXEL, widthPx: 3000, heightPx: 300 } as const
  const words = ['Before', 'After'].map((text) => createParagraph(text, text).children)
  // The words before and behind the picture are in the same paragraph. The picture fills the whole
  // width when it is made to fit, so they need lines of their own.
  const blocks = [{ ...createParagraph('p'), children: [...words[0]!, picture, ...words[1]!] }]
  const { host } = await mountCanvas(blocks, { view: 'web' })
  const frame = () => host.querySelector('.qrn-kit-docx-word-picture-frame')!.getBoundingClientRect()
  const [before, after] = host.querySelectorAll('.qrn-kit-docx-word-inline--text')
  await expect.poll(() => frame().top - before!.getBoundingClientRect().bottom).toBeGreaterThan(-1)
  expect(after!.getBoundingClientRect().top - frame().bottom).toBeGreaterThan(-1)
})

test('in the view without pages, a heading has room above it wherever a page would begin', async () => {
  // Each paragraph asks for the same room above and below. On paper, the space above is dropped at
  // the top of a page, and here that would be seen as one smaller gap among equal ones.
  const blocks = Array.from({ length: 60 }, (_, index) => ({
    ...createParagraph(`p${index}`, `Heading ${index}`),
    format: { spaceBeforePt: 30, spaceAfterPt: 6 },
  }))
  const { host } = await mountCanvas(blocks, { view: 'web' })
  // This view is still drawn in parts, and more than two of them have to be there. Otherwise no
  // paragraph would begin one.
  await expect.poll(() => host.querySelectorAll('.qrn-kit-docx-word-page').length).toBeGreaterThan(2)
  const tops = () => {
    // Far below the window, browsers only guess how high a part is until it comes near.
    for (const part of host.children) (part as HTMLElement).style.contentVisibility = 'visible'
    return Array.from(host.querySelectorAll('[data-word-block-id]'), (one) => one.getBoundingClientRect().top)
  }
  // The distance of each paragraph from the one before it. The first has none, so it adds nothing
  // to the list.
  const steps = () => tops().flatMap((top, index, all) => (index ? top - all[index - 1]! : []))
  // All distances are the same but for a pixel, also where one part ends and the next begins.
  await expect.poll(() => Math.max(...steps()) - Math.min(...steps())).toBeLessThan(1)
})

test('in the view without pages, what is typed far from a revealed block leads nobody back', async () => {
  const texts = Array.from({ length: 600 }, (_, index) => `Paragraph ${index}`)
  // The first paragraph is one that has to be drawn wherever the window is. Drawing it again after
  // a change must not be taken for a wish to see it.
  const { controller, host } = await mountCanvas(paragraphs(...texts), { view: 'web', forceRenderBlockIds: ['p0'] })
  const root = host.closest('.qrn-kit-docx-word-canvas')!
  await expect.poll(() => root.scrollHeight).toBeGreaterThan(6000)
  root.scrollTop = 5000
  // The text at the new place has to be drawn before something is typed in it. The same poll shows
  // that the window has stayed there until then.
  await expect.poll(() => host.textContent).toContain('Paragraph 200')
  controller.execute({ type: 'text.insert', at: { blockId: 'p200', offset: 0 }, text: 'Late ' })
  await expect.poll(() => host.textContent).toContain('Late Paragraph 200')
  // Parts that get their true heights may still move it a little.
  expect(root.scrollTop).toBeGreaterThan(4000)
})

test('in the view without pages, one stands at the same line after looks at another document', async () => {
  // The paragraphs have between 1 and 30 sentences, so they differ much in height. What a browser
  // guesses for parts that it hasn't laid out is therefore wrong, and a scroll position alone
  // wouldn't lead back to the same line.
  const texts = Array.from({ length: 250 }, (_, index) => `Paragraph ${index} `.repeat((index % 30) + 1))
  const { host, isShown } = await mountCanvas(paragraphs(...texts), { view: 'web' })
  const root = host.closest<HTMLElement>('.qrn-kit-docx-word-canvas')!
  const { parentElement: tab } = root
  const wait = (time: number) => new Promise((done) => setTimeout(done, time))
  await expect.poll(() => root.scrollHeight).toBeGreaterThan(6000)
  for (let step = 0; step < 4; step++) {
    root.scrollTop += 1000
    // What comes into sight is laid out first.
    for (let height = 0; height !== root.scrollHeight; await wait(400)) height = root.scrollHeight
  }
  const top = (block: Element | null) => (block?.getBoundingClientRect().top ?? 0) - root.getBoundingClientRect().top
  // The first paragraph that begins within the window is the line to come back to. Its distance
  // from the upper edge is kept in the next line.
  const read = [...host.querySelectorAll<HTMLElement>('[data-word-block-id]')].find((block) => top(block) >= 0)!
  const before = top(read)
  // Some are over before the text is back in its place.
  for (const time of [500, 30, 30, 500]) {
    isShown.value = false
    // An element that isn't displayed has no scroll position, so the browser forgets it. The ref
    // beside it tells the canvas that it is hidden, which comes first, and that it is shown again,
    // which comes last.
    tab!.style.display = 'none'
    await wait(100)
    tab!.style.display = ''
    isShown.value = true
    await wait(time)
  }
  const now = () => top(host.querySelector(`[data-word-block-id="${read.dataset.wordBlockId}"]`))
  // The element is looked up again, as the parts may have been drawn anew. Five pixels are allowed
  // for.
  await expect.poll(now).toBeCloseTo(before, -1)
})

test('in the view without pages, the caret goes to both ends of a long text, where it is seen', async () => {
  const texts = Array.from({ length: 250 }, (_, index) => `Paragraph ${index} `.repeat((index % 30) + 1))
  const { host, caret, focus } = await mountCanvas(paragraphs(...texts), { view: 'web' })
  const root = host.closest('.qrn-kit-docx-word-canvas')!
  // The line has to be in the window as a whole, with both its edges. While it isn't drawn, it
  // counts as out of sight.
  const isInSight = (id: string) => {
    const line = host.querySelector(`[data-word-block-id=${id}]`)?.getBoundingClientRect()
    const { top, bottom } = root.getBoundingClientRect()
    return line !== undefined && line.top >= top && line.bottom <= bottom
  }
  await caret('p0', 0)
  // Goes twice to each end. The first time most heights on the way are guesses; the second time
  // they are known, and the end lies elsewhere than before.
  for (const key of ['End', 'Home', 'End', 'Home']) {
    const id = key === 'End' ? 'p249' : 'p0'
    await userEvent.keyboard(`{Control>}{${key}}{/Control}`)
    await expect.poll(() => isInSight(id), { message: `after ${key}` }).toBe(true)
    expect(focus()?.blockId).toBe(id)
  }
})

test('a focused review folds what is far from its changes', async () => {
  const focusReview = { blockIds: ['p3'], contextBlocks: 0 }
  const { host, shown } = await mountCanvas(paragraphs('one', 'two', 'three', 'four', 'five'), { focusReview })
  await expect.poll(shown).toEqual(['four'])
  const folds = [...host.querySelectorAll('.qrn-kit-docx-review-focus__fold')]
  // With no context around it, the fourth paragraph stands alone between two folds, of three and
  // of one. The second shows that the singular has its own wording.
  expect(folds.map(({ textContent }) => textContent?.trim())).toEqual(['3 paragraphs', '1 paragraph'])
})

test('a double click on words of a footer selects none of the text', async () => {
  const blocks = paragraphs('one two')
  const [section] = createBlankDocument('').sections
  const footer = { content: [{ runs: [{ type: 'text', text: 'Foot', format: {} }] }] }
  // The document is passed as a prop and so replaces the one of the controller, which has no
  // footer. Both have the same paragraph, so the selection fits either.
  const document = { ...createBlankDocument(''), blocks, sections: [{ ...section, footer }] }
  const { host, caret, controller } = await mountCanvas(blocks, { document })
  const words = () => host.querySelector('[data-word-header-footer=footer] .qrn-kit-docx-word-inline--text')
  await expect.poll(() => words()?.textContent).toBe('Foot')
  await caret('p0', 5)
  await expect.poll(() => getSelection()?.anchorNode?.textContent).toBe('one two')
  // A click by hand that counts as the second one. The words of the footer aren't part of the
  // text, and offsets in them must not be read as offsets in "one two".
  words()!.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 2 }))
  await nextTick()
  // The caret in the text is where it was and still selects nothing.
  expect(controller.getSelection()).toMatchObject({ anchor: { offset: 5 }, focus: { offset: 5 } })
})

test('an empty header keeps to a narrow margin, and leaves the first line to the text', async () => {
  const [section] = createBlankDocument('').sections
  const blocks = paragraphs('one')
  // The header begins 48 px from the edge, just where the text does. An empty header takes up no
  // line there, so the first line of the text must not lie under it.
  const pageMargins = { top: 48, bottom: 48, left: 48, right: 48, header: 48, footer: 48 }
  const document = { ...createBlankDocument(''), blocks, sections: [{ ...section!, pageMargins }] }
  const { host } = await mountCanvas(blocks, { document })
  const line = () => host.querySelector('.qrn-kit-docx-word-paragraph')?.getBoundingClientRect().top
  const header = () => host.querySelector('[data-word-header-footer=header]')?.getBoundingClientRect().bottom
  // The text begins where the header ends or below that. One pixel is allowed for rounding.
  await expect.poll(() => line()! - header()!).toBeGreaterThanOrEqual(-1)
})

test('a click chooses a header or footer, until something is done in the text', async () => {
  const [section] = createBlankDocument('').sections
  const footer = { content: [{ runs: [{ type: 'text', text: 'Foot', format: {} }] }] }
  const document = { ...createBlankDocument(''), sections: [{ ...section, footer }] }
  const { host } = await mountCanvas([], { document })
  await expect.poll(() => host.querySelector('[data-word-header-footer=footer]')?.textContent).toBe('Foot')
  const region = host.querySelector<HTMLElement>('[data-word-header-footer=footer]')!
  region.click()
  await nextTick()
  expect(region.className).toContain('is-selected')
  // An arrow is enough to say that one is back in the text, though it changes nothing there. The
  // region is the same element, so its class tells whether it is still chosen.
  host.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowLeft', bubbles: true }))
  await nextTick()
  expect(region.className).not.toContain('is-selected')
})

test('a double click opens a text box of the footer between the words of columns, and not through them', async () => {
  const [section] = createBlankDocument('').sections
  const size = { x: 0, y: 0, width: 600, height: 100 }
  const textBlocks = [createParagraph('foot', 'Foot')]
  const box = { id: 'box', kind: 'shape', shapeType: 'rect', ...size, text: 'Foot', textBlocks }
  const at = (offsetPx: number) => ({ relativeTo: 'page', offsetPx })
  // The box belongs to the footer, but stands 60 px from the upper edge of the page and lies
  // behind the text. So it shares its place with the columns.
  const place = { wrap: 'behindText', horizontalPosition: at(96), verticalPosition: at(60) }
  const node = {
    id: 'd',
    type: 'inlineDrawing',
    widthPx: 600,
    heightPx: 100,
    elements: [box],
    ...place,
  }
  const footer = { content: [{ runs: [{ type: 'object', node }] }] }
  const sections = [{ ...section!, columnCount: 2, footer }] as unknown as WordSection[]
  const opened = vi.fn()
  const { controller, host } = await mountCanvas(
    paragraphs('Some letters'),
    { onHeaderFooterActivate: opened },
    { ...createBlankDocument(''), sections },
  )
  const { left, top } = host.querySelector('[data-word-block-id=p0]')!.getBoundingClientRect()
  const words = () => host.querySelector('[data-word-header-footer=footer] .qrn-kit-docx-word-text-box')!
  // Makes sure that the box reaches up to the first line of the text. Without that, the presses
  // below would not lie on both.
  await expect.poll(() => words().getBoundingClientRect().top).toBeLessThan(top + 10)
  // Sends the double click to what lies on top, which is the text of the page and not the box. The
  // canvas has to find out what is under it.
  const pressAt = (clientX: number) => {
    const place = { clientX, clientY: top + 12 }
    const target = document.elementFromPoint(place.clientX, place.clientY)!
    target.dispatchEvent(new MouseEvent('dblclick', { ...place, bubbles: true }))
  }
  // Ten pixels in, there are letters, and a double click means these. At 200 px the line is blank,
  // and the box beneath it is what one sees.
  pressAt(left + 10)
  expect(opened).not.toHaveBeenCalled()
  pressAt(left + 200)
  expect(opened).toHaveBeenCalledWith(expect.objectContaining({ kind: 'footer' }))

  // It stands where the page has it, wherever the footer goes.
  const boxTop = () => Math.round(words().getBoundingClientRect().top)
  const before = boxTop()
  const { id: sectionId, pageMargins } = controller.getSnapshot().document.sections[0]!
  // Moves the footer to 20 px from the lower edge. The box is placed on the page and drawn within
  // the footer, so its distance to that has to change for it to stay where it is.
  const format = { pageMargins: { ...pageMargins!, footer: 20 } }
  controller.execute({ type: 'section.format', sectionId, format })
  const footerPlace = () => host.querySelector<HTMLElement>('[data-word-header-footer=footer]')!.style.bottom
  await expect.poll(footerPlace).toBe('20px')
  await expect.poll(boxTop).toBe(before)
})

test('what stands behind the text, in headers too, lies between the letters and the paper', async () => {
  const picture = (id: string) => ({
    id,
    type: 'inlinePicture' as const,
    src: PIXEL,
    widthPx: 200,
    heightPx: 100,
    wrap: 'behindText' as const,
    horizontalPosition: { relativeTo: 'page', offsetPx: 96 },
    verticalPosition: { relativeTo: 'page', offsetPx: 90 },
  })
  const [section] = createBlankDocument('').sections
  const header = { content: [{ runs: [{ type: 'object', node: picture('above') }] }] }
  const paragraph = createParagraph('p', 'Some letters')
  const blocks = [{ ...paragraph, children: [picture('own'), ...paragraph.children] }]
  const { host } = await mountCanvas([], {
    document: { ...createBlankDocument(''), blocks, sections: [{ ...section, header, watermark: 'Draft' }] },
  })
  // The letters have to be drawn before their place can be taken. The two pictures, the watermark
  // and the letters all cover the point that is asked for below.
  const letters = () => host.querySelector('[data-word-block-id=p]')?.getBoundingClientRect()
  await expect.poll(letters).toBeTruthy()
  const { left, top } = letters()!
  const watermark = host.querySelector<SVGElement>('.qrn-kit-docx-word-page__watermark')!
  // The watermark lets the pointer through, and elementsFromPoint leaves out what does. For this
  // question it has to take part.
  watermark.style.pointerEvents = 'all'
  // The browser lists what lies at the point from top to bottom. Each element is turned into a
  // name, and what has none is dropped; the same name may come several times, so the poll takes
  // each once.
  const order = () =>
    document.elementsFromPoint(left + 20, top + 6).flatMap((element) => {
      if (element === watermark) return ['watermark']
      if (element.matches('.qrn-kit-docx-word-page')) return ['paper']
      if (element.matches('[data-word-block-id=p]')) return ['letters']
      const id = element.getAttribute('data-word-node-id')
      return id ? [id] : []
    })
  await expect.poll(() => [...new Set(order())]).toEqual(['letters', 'own', 'above', 'watermark', 'paper'])
  // Nor is it marked with text that is selected from page to page.
  expect(getComputedStyle(watermark.querySelector('text')!, '::selection').backgroundColor).toBe('rgba(0, 0, 0, 0)')
})

test.each([
  ['', []],
  [' and its caption', ['inlineDrawing']],
])(
  'a picture that is dragged over the paragraph above belongs to it%s, so that its text flows around',
  async (_, along) => {
    const size = { widthPx: 40, heightPx: 20 }
    const picture = { id: 'picture', type: 'inlinePicture' as const, src: PIXEL, wrap: 'square' as const, ...size }
    const paragraph = createParagraph('b', 'below')
    const blocks = [createParagraph('a', 'above'), { ...paragraph, children: [picture, ...paragraph.children] }]
    const { controller, host } = await mountCanvas(blocks)
    // The caption puts the picture and its words together, and a drawing goes along with the
    // picture when it moves. The second row of the table expects it there.
    if (along.length > 0) controller.execute({ type: 'caption.insert', target: 'picture', label: 'Figure' })
    await nextTick()
    const element = host.querySelector<HTMLElement>('[data-word-node-id=picture]')!
    // While it is dragged, a picture is moved by a transform, and the canvas looks at where the
    // element stands. The event alone would tell a distance without the place.
    element.style.transform = 'translateY(-10px)'
    const detail = { nodeId: 'picture', wrap: 'square', deltaX: 0, deltaY: -10, clientX: 0, clientY: 0 }
    element.dispatchEvent(new CustomEvent('word-object-move', { bubbles: true, detail }))
    const holders = () =>
      controller
        .getSnapshot()
        .document.blocks.map((one) => one.type === 'paragraph' && one.children.map(({ type }) => type))
    // The picture has left its paragraph, of which just the text remains, and stands first in the
    // one above. There the text can make way for it, as a paragraph flows around what is in it.
    await expect.poll(holders).toEqual([['inlinePicture', ...along, 'text'], ['text']])
    await expect.poll(() => controller.getSnapshot().selection?.kind).toBe('object')
  },
)

test('a picture that is dragged into another cell, out of the table or into it belongs to the text there', async () => {
  const size = { widthPx: 40, heightPx: 20 }
  const picture = { id: 'picture', type: 'inlinePicture' as const, src: PIXEL, wrap: 'square' as const, ...size }
  const [first, second] = [createParagraph('first', 'one '.repeat(9)), createParagraph('second', 'two '.repeat(9))]
  const cells = [{ ...first, children: [picture, ...first.children] }, second].map((block) => ({
    id: `${block.id}-cell`,
    blocks: [block],
  }))
  const table = { id: 'table', type: 'table' as const, columns: [{}, {}], rows: [{ id: 'row', cells }] }
  const { host } = await mountCanvas([table, createParagraph('below', 'below')])
  const element = () => host.querySelector<HTMLElement>('.qrn-kit-docx-word-picture-frame')!
  const holder = () => element().closest('[data-word-block-id]')?.getAttribute('data-word-block-id')
  // From one cell to the other, then out of the table, then back into the first cell. Each round
  // begins where the one before has left the picture.
  for (const target of ['second', 'below', 'first']) {
    const [from, to] = [element(), host.querySelector(`p[data-word-block-id="${target}"]`)!].map((one) =>
      one.getBoundingClientRect(),
    ) as [DOMRect, DOMRect]
    // The picture is to come 20 px to the right of the paragraph's corner and 2 px below it, so
    // its upper edge is clearly within that paragraph.
    const [deltaX, deltaY] = [to.left + 20 - from.left, to.top + 2 - from.top]
    element().style.transform = `translate(${deltaX}px, ${deltaY}px)`
    const detail = { nodeId: element().dataset.wordNodeId, wrap: 'square', deltaX, deltaY, clientX: 0, clientY: 0 }
    element().dispatchEvent(new CustomEvent('word-object-move', { bubbles: true, detail }))
    // The one that holds the picture is read from the page: the nearest element with a block id
    // around the frame.
    await expect.poll(holder).toBe(target)
  }
})

/** Two columns or low pages, "first" and "second", with a picture before the words of one of them. */
async function mountParts(
  breakType: 'column' | 'page',
  place: { readonly wrap?: 'square' },
  part: 0 | 1,
  more?: 'above' | 'below',
) {
  const size = { widthPx: 40, heightPx: 20 }
  const picture = { id: 'picture', type: 'inlinePicture' as const, src: PIXEL, ...place, ...size }
  const partBreak = { id: 'break', type: 'break' as const, breakType }
  const blocks = ['first', 'second'].map((text, index) => {
    const paragraph = createParagraph(text, text)
    // The break comes first, so a picture in the second part stands behind it and is drawn in the
    // new column or on the new page, not at the end of the one before.
    const before = [...(index === 1 ? [partBreak] : []), ...(index === part ? [picture] : [])]
    return { ...paragraph, children: [...before, ...paragraph.children] }
  })
  const blank = createBlankDocument('')
  const pageMargins = { top: 20, bottom: 20, left: 20, right: 20, header: 0, footer: 0 }
  // Pages of 200 px with margins of 20 leave 160 px for text. That keeps both pages near each
  // other, and makes a distance of 220 px lead from one to the next.
  const page = { pageSize: { width: 816, height: 200 }, pageMargins }
  const sections = [{ ...blank.sections[0]!, ...page, columnCount: breakType === 'column' ? 2 : 1 }]
  // Gives one more paragraph above or below both parts when it is asked for. Its id is the word
  // itself, by which the tests find it.
  const around = (text: typeof more) => (more === text ? [createParagraph(text!, text)] : [])
  const all = [...around('above'), ...blocks, ...around('below')]
  const { controller, host } = await mountCanvas(all, {}, { ...blank, sections })
  await expect.poll(() => host.querySelectorAll('[data-word-block-id=second]').length).toBeGreaterThan(0)
  const element = () => host.querySelector<HTMLElement>('.qrn-kit-docx-word-picture-frame')
  // Sends the request that ends a drag. Distances are 0 unless they are given, and the way the
  // text flows around is in it just when the picture has one.
  const move = (detail: object) => {
    const request = { nodeId: 'picture', ...place, deltaX: 0, deltaY: 0, clientX: 0, clientY: 0, ...detail }
    element()!.dispatchEvent(new CustomEvent('word-object-move', { bubbles: true, detail: request }))
  }
  const holder = () => element()?.closest('[data-word-block-id]')?.getAttribute('data-word-block-id')
  return { controller, host, element, move, holder }
}

test.each([
  ['column', 400, 0, false],
  ['page', 0, 220, false],
  ['page', 0, 220, true],
] as const)('a picture dragged into another %s belongs to the text there', async (kind, deltaX, deltaY, isTracked) => {
  const { controller, element, move, holder } = await mountParts(kind, { wrap: 'square' }, 0)
  controller.execute({ type: 'tracking.set', enabled: isTracked })
  await nextTick()
  const { left, top } = element()!.getBoundingClientRect()
  // The transform is what the drag would have left on the element, with the same distances as in
  // the request.
  element()!.style.transform = `translate(${deltaX}px, ${deltaY}px)`
  move({ deltaX, deltaY })
  await expect.poll(holder).toBe('second')
  const now = element()!.getBoundingClientRect()
  // It isn't enough that the picture belongs to the other text: it has to lie where it was let go,
  // within a pixel, although its place is now counted from another paragraph.
  expect(Math.hypot(now.left - left - deltaX, now.top - top - deltaY)).toBeLessThan(1)
})

test.each([
  ['next page, whose first lines take its room', 0, 1, 100],
  ['page before, whose last lines make way for it', 11, 0, 190],
])('a picture lies where it was put on the %s', async (_, holder, pageIndex, top) => {
  const size = { widthPx: 100, heightPx: 80 }
  const picture = { id: 'picture', type: 'inlinePicture' as const, src: PIXEL, wrap: 'topBottom' as const, ...size }
  const texts = paragraphs(...Array.from({ length: 12 }, (_, index) => `Paragraph ${index}`))
  // The first or the last of twelve paragraphs holds the picture. With pages of 300 px it
  // therefore begins on one page and is dragged to the other.
  const blocks = texts.map((one, index) => (index === holder ? { ...one, children: [picture, ...one.children] } : one))
  const blank = createBlankDocument('')
  const pageMargins = { top: 20, bottom: 20, left: 20, right: 20, header: 0, footer: 0 }
  const sections = [{ ...blank.sections[0]!, pageSize: { width: 816, height: 300 }, pageMargins }]
  const { host } = await mountCanvas(blocks, {}, { ...blank, sections })
  const element = () => host.querySelector<HTMLElement>('.qrn-kit-docx-word-picture-frame')
  const pageOf = (index: number) => host.querySelector(`[data-page-index="${index}"]`)
  // The page that the picture is drawn on and its distance from that page's upper edge, so the
  // result doesn't depend on where the window is.
  const place = () => {
    const page = element()?.closest('[data-page-index]')
    const [shown, sheet] = [element(), page].map((one) => one?.getBoundingClientRect().top ?? 0)
    return [page?.getAttribute('data-page-index'), Math.round(shown! - sheet!)]
  }
  await expect.poll(() => pageOf(1)?.querySelector('[data-word-block-id]')).toBeTruthy()
  // Before the drag the picture is on the other page: for a target of 1 that is page 0. The move
  // would otherwise be no change of pages.
  await expect.poll(() => place()[0]).toBe(String(1 - pageIndex))
  // The way from where it stands to the wanted height on the target page, measured on the screen
  // and so with the gap between the pages in it.
  const deltaY = pageOf(pageIndex)!.getBoundingClientRect().top + top - element()!.getBoundingClientRect().top
  element()!.style.transform = `translateY(${deltaY}px)`
  const detail = { nodeId: 'picture', wrap: 'topBottom', deltaX: 0, deltaY, clientX: 0, clientY: 0 }
  element()!.dispatchEvent(new CustomEvent('word-object-move', { bubbles: true, detail }))
  await expect.poll(() => place()[0]).toBe(String(pageIndex))
  // Text makes way above and below this picture, so lines go from page to page once it arrives.
  // Its height on the page has to come out as asked, within two pixels.
  await expect.poll(() => Math.abs(Number(place()[1]) - top)).toBeLessThan(2)
})

test.each([
  ['below', 'second', 1, -400, 1],
  ['above', 'above', 0, 400, 0],
] as const)(
  'a picture dragged from its column to the text %s all columns belongs to that',
  async (text, afterBlockId, part, deltaX, section) => {
    const { controller, host, element, move, holder } = await mountParts('column', { wrap: 'square' }, part, text)
    // A new section begins without a new page. It parts the columns from the text above or below
    // them, and that part gets a single column.
    controller.execute({ type: 'section.insert', afterBlockId, sectionType: 'continuous' })
    const { id: sectionId } = controller.getSnapshot().document.sections[section]!
    controller.execute({ type: 'section.format', sectionId, format: { columnCount: 1 } })
    const wide = () => host.querySelector(`[data-word-block-id=${text}]`)!.getBoundingClientRect()
    // More than 700 px wide means that the text goes across the page by now. The distance to it
    // can be measured after that.
    await expect.poll(() => wide().width).toBeGreaterThan(700)
    const deltaY = wide().top + 5 - element()!.getBoundingClientRect().top
    element()!.style.transform = `translate(${deltaX}px, ${deltaY}px)`
    move({ deltaX, deltaY })
    // The picture left a narrow column for text that spans both. It goes by the height at which it
    // was let go and not by the column it came from.
    await expect.poll(holder).toBe(text)
  },
)

test('a picture that is put below columns stays there while they get longer', async () => {
  const size = { widthPx: 40, heightPx: 20 }
  const picture = { id: 'picture', type: 'inlinePicture' as const, src: PIXEL, wrap: 'square' as const, ...size }
  const [first, ...others] = paragraphs('a', 'b', 'c', 'd') as [ParagraphBlock, ...ParagraphBlock[]]
  const blank = createBlankDocument('')
  const columns = { ...blank.sections[0]!, columnCount: 2 }
  const after = { ...blank.sections[0]!, id: 'after', sectionType: 'continuous' as const }
  // The section break carries the section that follows it: a single column on the same page, right
  // below the two.
  const end = { id: 'end', type: 'sectionBreak' as const, section: after }
  const blocks = [{ ...first, children: [picture, ...first.children] }, ...others, end, createParagraph('last', '')]
  const { controller, host } = await mountCanvas(blocks, {}, { ...blank, sections: [columns, after] })
  const element = () => host.querySelector<HTMLElement>('.qrn-kit-docx-word-picture-frame')
  const topOf = (one: Element | null) => Math.round(one?.getBoundingClientRect().top ?? 0)
  const last = () => topOf(host.querySelector('[data-word-block-id=last]'))
  await expect.poll(last).toBeGreaterThan(0)
  // Both places are noted before the drag. The last paragraph will move down as the columns grow,
  // and the picture must not.
  const [top, before] = [topOf(element()), last()]
  element()!.style.transform = 'translateY(200px)'
  const detail = { nodeId: 'picture', wrap: 'square', deltaX: 0, deltaY: 200, clientX: 0, clientY: 0 }
  element()!.dispatchEvent(new CustomEvent('word-object-move', { bubbles: true, detail }))
  await expect.poll(() => topOf(element())).toBe(top + 200)
  // Four more paragraphs make the columns longer. Were the picture still tied to one of them, or
  // to the text below, it would move with these.
  for (let count = 0; count < 4; count++) controller.execute({ type: 'paragraph.insert', after: 'p3' })
  await expect.poll(last).toBeGreaterThan(before + 20)
  expect(topOf(element())).toBe(top + 200)
})

test('a picture that is dragged to the middle of two columns, and back into the second, lies where it was put', async () => {
  const picture = {
    id: 'picture',
    type: 'inlinePicture',
    src: PIXEL,
    wrap: 'square',
    widthPx: 100,
    heightPx: 100,
  } as const
  const blocks = Array.from({ length: 16 }, (_, index) => {
    const paragraph = createParagraph(`p${index}`, 'The tide came in at six and found eleven people there. '.repeat(3))
    // The thirteenth of sixteen long paragraphs holds the picture, which puts it into the second
    // column, more than 400 px from the edge of the page.
    return index === 12 ? { ...paragraph, children: [picture, ...paragraph.children] } : paragraph
  })
  const blank = createBlankDocument('')
  const pageMargins = { top: 20, bottom: 20, left: 20, right: 20, header: 0, footer: 0 }
  const page = { pageSize: { width: 816, height: 900 }, pageMargins, columnCount: 2 }
  const { host } = await mountCanvas(blocks, {}, { ...blank, sections: [{ ...blank.sections[0]!, ...page }] })
  const element = () => host.querySelector<HTMLElement>('.qrn-kit-docx-word-picture-frame')
  const place = () => {
    const [sheet, shown] = [host.querySelector('[data-page-index]'), element()].map((one) =>
      one?.getBoundingClientRect(),
    )
    return [shown!.left - sheet!.left, shown!.top - sheet!.top].map(Math.round)
  }
  await expect.poll(() => place()[0]).toBeGreaterThan(400)
  // First 70 px to the left, between the columns, where both have to make way; then 120 px to the
  // right, into the second one again. Each way moves it 50 px less or more than a column would
  // need to stay its own.
  for (const [deltaX, deltaY] of [
    [-70, 40],
    [120, -30],
  ] as const) {
    const [left, top] = place() as [number, number]
    element()!.style.transform = `translate(${deltaX}px, ${deltaY}px)`
    const detail = { nodeId: 'picture', wrap: 'square', deltaX, deltaY, clientX: 0, clientY: 0 }
    element()!.dispatchEvent(new CustomEvent('word-object-move', { bubbles: true, detail }))
    // The transform of the drag has to be gone before the place is measured. Until then the
    // picture would seem to be right just because it is still held there.
    await expect.poll(() => element()?.style.transform).toBeFalsy()
    await expect.poll(place).toEqual([left + deltaX, top + deltaY])
  }
})

test('a picture that is dragged back onto the page before goes where its new text goes', async () => {
  const size = { widthPx: 200, heightPx: 150 } as const
  // The height is counted from the paragraph that holds the picture. So it goes along when that
  // paragraph moves, which the end of this test is about.
  const place = { wrap: 'square', verticalPosition: { relativeTo: 'paragraph', offsetPx: 5 } } as const
  const picture = { id: 'picture', type: 'inlinePicture', src: PIXEL, ...place, ...size } as const
  const blocks = Array.from({ length: 12 }, (_, index) => {
    const paragraph = createParagraph(`p${index}`, 'The tide came in at six and found eleven people there. '.repeat(6))
    return index === 8 ? { ...paragraph, children: [picture, ...paragraph.children] } : paragraph
  })
  const blank = createBlankDocument('')
  const pageMargins = { top: 20, bottom: 20, left: 20, right: 20, header: 0, footer: 0 }
  const page = { pageSize: { width: 816, height: 620 }, pageMargins }
  const { controller, host } = await mountCanvas(
    blocks,
    {},
    { ...blank, sections: [{ ...blank.sections[0]!, ...page }] },
  )
  const element = () => host.querySelector<HTMLElement>('.qrn-kit-docx-word-picture-frame')
  const pageOf = () => element()?.closest('[data-page-index]')?.getAttribute('data-page-index')
  const topOf = (one: Element) => one.getBoundingClientRect().top
  const top = () => Math.round(topOf(element()!) - topOf(host.querySelector('[data-page-index="0"]')!))
  await expect.poll(pageOf).toBe('1')
  const before = top()
  // A little of it reaches into the lower margin.
  const deltaY = 465 - before
  // The picture is to come to 465 px on the first page. With its height of 150 it ends at 615,
  // which is 15 px below the text area of a page of 620 with a margin of 20.
  element()!.style.transform = `translate(0px, ${deltaY}px)`
  const detail = { nodeId: 'picture', wrap: 'square', deltaX: 0, deltaY, clientX: 0, clientY: 0 }
  element()!.dispatchEvent(new CustomEvent('word-object-move', { bubbles: true, detail }))
  await expect.poll(pageOf).toBe('0')
  await expect.poll(() => Math.abs(top() - before - deltaY)).toBeLessThan(2)
  const put = top()
  const range = { anchor: { blockId: 'p0', offset: 0 }, focus: { blockId: 'p0', offset: 200 } }
  // Takes 200 characters out of the first paragraph, which gets shorter by lines. The picture
  // belongs to a paragraph of this page now, so it has to go up with that, by more than 10 px.
  controller.execute({ type: 'text.delete', range })
  await expect.poll(() => put - top()).toBeGreaterThan(10)
})

test('a click with Shift marks the text from a caret before a picture on', async () => {
  const picture = { id: 'picture', type: 'inlinePicture', src: PIXEL, widthPx: 100, heightPx: 100 } as const
  const icon = { ...createParagraph('icon'), children: [picture] }
  const { host, controller } = await mountCanvas([createParagraph('a', 'Above'), icon, createParagraph('b', 'Below')])
  host.focus()
  const end = { blockId: 'a', offset: 5 }
  controller.execute({ type: 'selection.set', selection: { kind: 'text', anchor: end, focus: end } })
  await userEvent.keyboard('{ArrowRight}')
  // An arrow from the end of "Above" leads before the picture. There the caret is a place and no
  // letter, from which the browser alone would hardly extend a selection.
  await expect.poll(() => controller.getSelection()?.focus).toEqual({ blockId: 'icon', offset: 0 })
  await userEvent.keyboard('{Shift>}')
  await userEvent.click(host.querySelector('[data-word-block-id=b]')!)
  await userEvent.keyboard('{/Shift}')
  const anchor = { blockId: 'icon', offset: 0 }
  // The anchor is still before the picture and the focus is in the last paragraph, so the picture
  // is part of what is selected.
  await expect.poll(() => controller.getSelection()).toMatchObject({ anchor, focus: { blockId: 'b' } })
})

test('a drag that is taken back moves the picture, not the window', async () => {
  const size = { widthPx: 60, heightPx: 60 }
  const place = { wrap: 'square' as const, verticalPosition: { relativeTo: 'paragraph', offsetPx: 5 } }
  const picture = { id: 'picture', type: 'inlinePicture' as const, src: PIXEL, ...place, ...size }
  const blocks = paragraphs(...Array.from({ length: 60 }, (_, index) => `Paragraph ${index}`))
  const holder = blocks[20]!
  blocks[20] = { ...holder, children: [picture, ...holder.children] }
  const { caret, controller, host } = await mountCanvas(blocks)
  const element = () => host.querySelector<HTMLElement>('.qrn-kit-docx-word-picture-frame')!
  await caret('p0', 0)
  // The caret stays in the first paragraph, out of sight, while the window goes down to the
  // picture. Undo must not scroll to either of them.
  scroll(host.closest('.qrn-kit-docx-word-canvas')!, 450)
  const top = () => Math.round(element().getBoundingClientRect().top)
  await expect.poll(top).toBeLessThan(400)
  const before = top()
  const detail = { nodeId: 'picture', wrap: 'square', deltaX: 0, deltaY: 90, clientX: 0, clientY: 0 }
  element().dispatchEvent(new CustomEvent('word-object-move', { bubbles: true, detail }))
  // Measured on the screen: 90 px lower means that the picture has moved and the window hasn't.
  // After undo the same number as before says this again.
  await expect.poll(top).toBe(before + 90)
  controller.undo()
  await expect.poll(top).toBe(before)
  expect(controller.getSnapshot().selection).toMatchObject({ kind: 'object', objectIds: ['picture'] })
})

// A page is 200 px high and the picture 20. Let go 175 px further down it would reach over the
// lower margin, so it is held at 160, where it ends at 180. To the left it may go into the margin,
// up to the edge of the page at 0.
test.each([
  ['between two pages', 0, 175, { top: 160 }],
  ['beside the page', -300, 0, { left: 0 }],
] as const)('a picture that is dragged %s stays whole at the edge of its own', async (_, deltaX, deltaY, place) => {
  const { controller, element, move, holder } = await mountParts('page', { wrap: 'square' }, 0)
  controller.execute({ type: 'tracking.set', enabled: true })
  await nextTick()
  element()!.style.transform = `translate(${deltaX}px, ${deltaY}px)`
  move({ deltaX, deltaY })
  const shown = () => {
    const page = element()!.closest('.qrn-kit-docx-word-page')!.getBoundingClientRect()
    const { left, top } = element()!.getBoundingClientRect()
    return { left: Math.round(left - page.left), top: Math.round(top - page.top) }
  }
  await expect.poll(shown).toMatchObject(place)
  // Though it was dragged towards the next page or beyond the edge, it still belongs to the text
  // of its own page.
  expect(holder()).toBe('first')
})

test('a picture in line that is dropped below the last text of a column stays in that column', async () => {
  // The picture stands in the line of the second column and has no place of its own. Where it is
  // dropped is told by the pointer, not by a distance.
  const { host, move, holder } = await mountParts('column', {}, 1)
  const { left, bottom } = host.querySelector('[data-word-block-id=first]')!.getBoundingClientRect()
  // 60 px below the last text of the first column there is nothing. The nearest text in the same
  // column has to be taken, and not the one beside it.
  move({ clientX: left + 50, clientY: bottom + 60 })
  await expect.poll(holder).toBe('first')
})

test('a picture beside the text stays where it was put, and its far edges while a near one is pulled', async () => {
  const size = { widthPx: 60, heightPx: 60 }
  const picture = { id: 'picture', type: 'inlinePicture' as const, src: PIXEL, wrap: 'square' as const, ...size }
  const paragraph = createParagraph('b', 'below')
  const { controller, host } = await mountCanvas([
    createParagraph('first', 'first'),
    { ...createParagraph('a', 'above'), format: { spaceBeforePt: 30 } },
    { ...paragraph, children: [picture, ...paragraph.children] },
  ])
  const element = () => host.querySelector<HTMLElement>('.qrn-kit-docx-word-picture-frame')!
  const edges = () => {
    const { left, top, right, bottom } = element().getBoundingClientRect()
    return [left, top, right, bottom].map(Math.round)
  }
  const anchor = { blockId: 'b', offset: 0 }
  const selection = { kind: 'object' as const, anchor, focus: { blockId: 'b', offset: 1 }, objectIds: ['picture'] }
  controller.execute({ type: 'selection.set', selection })
  const [left, top, right, bottom] = edges() as [number, number, number, number]
  /** Drags what lies at a place. */
  const drag = (target: Element, x: number, y: number) => {
    const point = target.getBoundingClientRect()
    const [clientX, clientY] = [point.x + point.width / 2, point.y + point.height / 2]
    // The press goes to the element and the other events to the window, as a drag may leave the
    // element at once. A tick before the release lets the move be drawn.
    const send = (on: EventTarget, type: string, byX: number, byY: number) => {
      const place = { clientX: clientX + byX, clientY: clientY + byY }
      on.dispatchEvent(new PointerEvent(type, { bubbles: true, cancelable: true, ...place }))
    }
    send(target, 'pointerdown', 0, 0)
    send(window, 'pointermove', x, y)
    return nextTick().then(() => send(window, 'pointerup', x, y))
  }
  await expect.poll(() => element().querySelector('.is-nw')).toBeTruthy()
  await drag(element().querySelector('.is-nw')!, 20, 20)
  // The corner at the upper left was pulled by 20 px each way: two edges move and the other two
  // stay, so the picture goes from 60 to 40 px.
  await expect.poll(edges).toEqual([left + 20, top + 20, right, bottom])
  // It belongs to the paragraph above then, whose text begins below its own space.
  await drag(element(), 10, -40)
  // The whole picture moves by 10 and -40. From a top that was already 20 px lower, this gives
  // -20, and the size stays.
  await expect.poll(edges).toEqual([left + 30, top - 20, right + 10, bottom - 40])
})

test.each([
  ['first', []],
  ['second', ['first']],
])('a band behind a title that comes %s goes on with it once it reaches above it', async (_place, lead) => {
  const wrap = 'behindText'
  const band = { id: 'band', type: 'inlinePicture', src: PIXEL, wrap, widthPx: 300, heightPx: 40 } as const
  const title = createParagraph('title', 'Title')
  const blocks = [...paragraphs(...lead), { ...title, children: [band, ...title.children] }]
  const { controller, host } = await mountCanvas(blocks)
  const element = () => host.querySelector<HTMLElement>('.qrn-kit-docx-word-picture-frame')!
  const top = () => Math.round(element().getBoundingClientRect().top)
  // The distance between the band and the title, rounded on both sides. It stays the same when
  // both move, which the place on the screen alone wouldn't show.
  const fromTitle = () =>
    top() - Math.round(host.querySelector('[data-word-block-id=title]')!.getBoundingClientRect().top)
  const [start, before] = [top(), fromTitle()]
  element().style.transform = 'translate(0px, -12px)'
  const detail = { nodeId: 'band', wrap, deltaX: 0, deltaY: -12, clientX: 0, clientY: 0 }
  element().dispatchEvent(new CustomEvent('word-object-move', { bubbles: true, detail }))
  // The band is 12 px higher than before, both on the screen and measured from the title, also
  // where it now reaches over the paragraph above.
  await expect.poll(() => [top(), fromTitle()]).toEqual([start - 12, before - 12])
  controller.execute({ type: 'paragraph.insert', before: 'title', text: 'One more' })
  // A new paragraph pushes the title down. The band goes along with it, so it still belongs to the
  // title and not to what it reaches into.
  await expect.poll(() => [top() > start - 12, fromTitle()]).toEqual([true, before - 12])
})

test('a picture that is dragged within its line stays selected, not the one beside it', async () => {
  const size = { widthPx: 40, heightPx: 20 }
  const [first, second] = ['first', 'second'].map((id) => ({ id, type: 'inlinePicture' as const, src: PIXEL, ...size }))
  const paragraph = createParagraph('a', 'words')
  const { controller, host } = await mountCanvas([{ ...paragraph, children: [first!, second!, ...paragraph.children] }])
  const element = host.querySelector<HTMLElement>('[data-word-node-id=first]')!
  const { right, top, height } = host.querySelector('[data-word-node-id=second]')!.getBoundingClientRect()
  // The pointer is let go 2 px before the right edge of the second picture, on its farther half,
  // so the place behind that is meant.
  const detail = { nodeId: 'first', deltaX: 60, deltaY: 0, clientX: right - 2, clientY: top + height / 2 }
  element.dispatchEvent(new CustomEvent('word-object-move', { bubbles: true, detail }))
  // The two pictures have changed places. The dragged one is the second character now, so the
  // selection begins at 1; the old offset 0 would mean the other picture.
  await expect.poll(() => controller.getSnapshot().selection).toMatchObject({ kind: 'object', anchor: { offset: 1 } })
})

test('what is typed after a double click beside a short line stays in that line', async () => {
  const { host, texts } = await mountCanvas(paragraphs('One', 'Two'))
  const line = host.querySelector('[data-word-block-id="p0"]')!
  // 300 px is far behind the three letters. A double click there selects no word of the line, and
  // no paragraph end that the typed letter would then replace.
  await userEvent.dblClick(line, { position: { x: 300, y: line.getBoundingClientRect().height / 2 } })
  await userEvent.keyboard('s')
  await expect.poll(texts).toEqual(['Ones', 'Two'])
})

test('what is typed after a double click into an empty cell behind a filled one stands there', async () => {
  const cells = paragraphs('One', '').map((block) => ({ id: `cell-${block.id}`, blocks: [block] }))
  const { host, texts } = await mountCanvas([{ id: 'table', type: 'table', rows: [{ id: 'row', cells }] }])
  // There is no word in the empty cell, so a browser may select something near it. The cell before
  // keeps its word, and what is typed stands in the one that was pressed.
  await userEvent.dblClick(host.querySelector('[data-word-block-id="p1"]')!)
  await userEvent.keyboard('Two')
  await expect.poll(texts).toEqual(['One', 'Two'])
})

// The share says where in the character the press falls. In the second half the nearest place for
// a caret is behind the character, which belongs to what follows: for the 5 in "2.85" that would
// be the space, yet the number is meant.
test.each([
  ['on the blank between two words means the word before it', 'Old harbour', 3, 0.25, 'New harbour'],
  ['on the second half of a lone dash means the dash', '–', 0, 0.75, 'New'],
  ['on the second half of a last letter means its word, not the full stop', 'Old farm.', 7, 0.75, 'Old New.'],
  ['on the second half of a last letter means its word, not the next one', '合规管理流程', 3, 0.75, '合规New流程'],
  ['on the second half of a last digit means the whole number', 'Pay 2.85 now', 7, 0.75, 'Pay New now'],
])('a double click %s', async (_, text, offset, share, typed) => {
  const { host, texts } = await mountCanvas(paragraphs(text))
  const line = host.querySelector('[data-word-block-id="p0"]')!
  const letters = page.getByText(text).element().firstChild!
  const pressed = document.createRange()
  // A range around the one character gives its place on the screen, and the offset within the line
  // is worked out from that.
  pressed.setStart(letters, offset)
  pressed.setEnd(letters, offset + 1)
  const [{ left, top, width, height }, box] = [pressed.getBoundingClientRect(), line.getBoundingClientRect()]
  const position = { x: left + width * share - box.left, y: top + height / 2 - box.top }
  await userEvent.dblClick(line, { position })
  await userEvent.keyboard('New')
  // What was selected shows in what is replaced: the blank after "Old" stays, the full stop after
  // "farm" too, and of the Chinese text just the two characters of one word go.
  await expect.poll(texts).toEqual([typed])
})

test('a click beside a line that ends in tabs leads behind them', async () => {
  const [paragraph] = paragraphs('Name: ')
  const tabs = ['one', 'two'].map((id) => ({ id, type: 'tab' }) as const)
  const { host, texts } = await mountCanvas([{ ...paragraph!, children: [...paragraph!.children, ...tabs] }])
  const line = host.querySelector('[data-word-block-id="p0"]')!
  // 400 px is to the right of both tabs. The caret has to go behind the last one, not behind the
  // letters before them.
  await userEvent.click(line, { position: { x: 400, y: line.getBoundingClientRect().height / 2 } })
  await userEvent.keyboard('{Enter}Age')
  // Both tabs stay in the first paragraph. Had the caret been before them, Enter would have
  // carried them over to "Age".
  await expect.poll(texts).toEqual(['Name: \t\t', 'Age'])
})

test('behind a note that ends a line one writes on after a click beside it', async () => {
  const [paragraph] = paragraphs('Rod')
  const note = { id: 'note', type: 'footnoteReference', footnoteId: 'n' } as const
  const { host, texts } = await mountCanvas([{ ...paragraph!, children: [...paragraph!.children, note] }])
  const line = host.querySelector('[data-word-block-id="p0"]')!
  await userEvent.click(line, { position: { x: 400, y: line.getBoundingClientRect().height / 2 } })
  await userEvent.keyboard('s')
  // The note counts as one character behind "Rod". The s stands after it, while a caret at the
  // nearest letters would have put it before.
  await expect.poll(texts).toEqual(['Rod\uFFFCs'])
})

test('what is typed beside a line that goes on below belongs to its last word, and before the next line to its first', async () => {
  const { host, texts } = await mountCanvas(
    paragraphs('The ferry leaves at noon'.concat(' and returns at night'.repeat(8))),
  )
  const paragraph = host.querySelector('[data-word-block-id="p0"]')!
  const { width, height } = paragraph.getBoundingClientRect()
  // At the right edge of the first line, the end of that line and the start of the next have the
  // same offset, or differ by the space at the break.
  await userEvent.click(paragraph, { position: { x: width - 1, y: 8 } })
  await userEvent.keyboard('X')
  // X stands right behind a word and before a space. On the other side of the break it would stick
  // to the first word of the next line.
  await expect.poll(texts).toEqual([expect.stringMatching(/ \w+X \w/)])
  await userEvent.click(paragraph, { position: { x: 1, y: height - 8 } })
  await userEvent.keyboard('Y')
  // Y is written before the first word of the last line, as the press was at its left edge, and X
  // is still where it was.
  await expect.poll(texts).toEqual([expect.stringMatching(/ \w+X( \w+)* Y\w/)])
  for (const x of [width - 1, width + 20]) {
    // A click at the other end of the line comes first, so the double click that follows is a new
    // one and finds no selection from the round before.
    await userEvent.click(paragraph, { position: { x: 1, y: 8 } })
    await userEvent.dblClick(paragraph, { position: { x, y: 8 }, force: true })
    // Just inside and 20 px outside of the paragraph the last word of the line is meant, with its
    // X and without the space behind it.
    await expect.poll(() => getSelection()!.toString()).toMatch(/^\w+X$/)
  }
})

test('a press into struck text at the end of a line that goes on below means that text, not the word before', async () => {
  // The struck words are repeated forty times, so they begin in the first line and go on below it.
  // That line has no end of a word that is still valid but "are".
  const [before, struck, after] = paragraphs('Visits are ', 'yearly '.repeat(40), 'monthly.')
  const deletion: InlineNode = {
    id: 'cut',
    type: 'revision',
    revisionId: 'r',
    changeType: 'delete',
    children: struck!.children,
  }
  const children = [...before!.children, deletion, ...after!.children]
  const { host, texts } = await mountCanvas([{ ...before!, children }], { revisionDisplayMode: 'all' })
  const line = host.querySelector('[data-word-block-id="p0"]')!
  await userEvent.click(line, { position: { x: 120, y: 8 } })
  await userEvent.keyboard('now ')
  // What is struck isn't part of the texts, so the typed words seem to follow "are " at once. A
  // letter further to the left would have split that.
  await expect.poll(texts).toEqual(['Visits are now monthly.'])
  // The double click lies on struck words. One of these is selected, with or without the space
  // behind it, and none of the words before.
  await userEvent.dblClick(line, { position: { x: 200, y: 8 } })
  await expect.poll(() => getSelection()!.toString()).toMatch(/^yearly ?$/)
})

test('a paragraph that only its balloon tells of has it where it stood', async () => {
  const [before, gone, after] = paragraphs('one', 'two', 'three')
  const by = { author: 'Ada', date: '2024-03-01T10:00:00Z' }
  const cut: InlineNode = {
    id: 'cut',
    type: 'revision',
    revisionId: 'r',
    changeType: 'delete',
    children: gone!.children,
    ...by,
  }
  // Both the words and the mark at the end of the paragraph are deleted, so nothing of it is left
  // on the page. Each has a revision of its own.
  const deleted = { ...gone!, children: [cut], markRevision: { id: 'mark', type: 'delete', ...by } } as ParagraphBlock
  const revisions = ['r', 'mark'].map((id) => ({ id, type: 'delete', status: 'pending', ...by }) as const)
  const { host } = await mountCanvas(
    [before!, deleted, after!],
    { revisionDisplayMode: 'all', revisionMarkup: { ...defaultRevisionMarkup(), balloons: 'balloons' }, zoom: 0.8 },
    { ...createBlankDocument(''), revisions },
  )
  const balloon = () => host.querySelector('[data-revision-balloon-id]')
  // The balloon must not merely exist but be seen. It could stay hidden when it finds no place
  // beside a paragraph that isn't drawn.
  await expect.poll(() => balloon()?.checkVisibility({ visibilityProperty: true })).toBe(true)
  const next = host.querySelector('[data-word-block-id="p2"]')!.getBoundingClientRect()
  // The next paragraph stands where the deleted one would have been. The balloon has to be at that
  // height, within 20 px.
  expect(Math.abs(balloon()!.getBoundingClientRect().top - next.top)).toBeLessThan(20)
})

test('a format balloon without room beside the page folds into a button that opens it', async () => {
  const [paragraph] = paragraphs('Bold')
  const { children } = paragraph!
  const bold: InlineNode = { id: 'bold', type: 'revision', revisionId: 'r', changeType: 'format', children }
  const blank = createBlankDocument('')
  const revisions = [{ id: 'r', type: 'format', status: 'pending', author: 'Ada' }] as const
  const document = { ...blank, revisions }
  const { host } = await mountCanvas([{ ...paragraph!, children: [bold] }], { revisionDisplayMode: 'all' }, document)
  const balloon = () => host.querySelector('[data-revision-balloon-id]')
  // The button is found by its name and by being closed. Once it has opened the balloon, this
  // search doesn't find it any more.
  const fold = page.getByRole('button', { name: 'Formatted', expanded: false })
  await userEvent.click(fold)
  await expect.poll(balloon).not.toBeNull()
  const root = host.closest('.qrn-kit-docx-word-canvas')!
  // As wide as the window means that there is nothing to scroll to: the balloon was opened over
  // the page and doesn't make it wider.
  expect(root.scrollWidth).toBe(root.clientWidth)
  await userEvent.keyboard('{Escape}')
  await expect.poll(balloon).toBeNull()
  // Its button is gone once there is room.
  root.parentElement!.style.width = '1200px'
  // With 1200 px the balloon fits beside the page and stands there without being opened. The
  // button would be a second way to the same thing.
  await expect.poll(balloon).not.toBeNull()
  expect(fold.query()).toBeNull()
})

test('what is typed at the left of a line from right to left that goes on below belongs to its last word', async () => {
  const [paragraph] = paragraphs('המעבורת יוצאת בצהריים'.concat(' וחוזרת בלילה'.repeat(12)))
  const { host, texts } = await mountCanvas([{ ...paragraph!, format: { rightToLeft: true } }])
  // In this text a line ends at the left, so one pixel from the left edge is behind its last word.
  await userEvent.click(host.querySelector('[data-word-block-id="p0"]')!, { position: { x: 1, y: 8 } })
  await userEvent.keyboard('X')
  // X follows a letter and comes before a space, hence behind the last word of the first line and
  // not before the first one of the second.
  await expect.poll(texts).toEqual([expect.stringMatching(/[א-ת]X [א-ת]/)])
})

test('a click at the end of a tab, right before the words behind it, leads to these', async () => {
  const [number, words] = paragraphs('a.', 'Firewood')
  const children = [...number!.children, { id: 'tab', type: 'tab' } as const, ...words!.children]
  const { host, texts } = await mountCanvas([{ ...number!, children }])
  const tab = host.querySelector('.qrn-kit-docx-word-inline--tab')!
  const { width, height } = tab.getBoundingClientRect()
  // 2 px before the end of the tab lie nearer to "Firewood" than to "a.". A place before the tab
  // would give "a.Dry" and push the words away.
  await userEvent.click(tab, { position: { x: width - 2, y: height / 2 } })
  await userEvent.keyboard('Dry ')
  await expect.poll(texts).toEqual(['a.\tDry Firewood'])
})

test('a tab has a height, without which browsers show a caret behind it before it', async () => {
  const format = { fontFamily: 'Arial' }
  const children = [{ id: 'price', type: 'text', text: 'Price', format } as const, { id: 'tab', type: 'tab' } as const]
  const { host } = await mountCanvas([{ ...paragraphs('')[0]!, children }])
  // The tab holds no letter that could give it a height, so it has to come from elsewhere. Nothing
  // is pressed here: the height is what the browser's caret depends on.
  expect(host.querySelector('.qrn-kit-docx-word-inline--tab')!.getBoundingClientRect().height).toBeGreaterThan(0)
})

test('the text at the top counts as read, however near the next heading is', async () => {
  const read: string[] = []
  const long = paragraphs('Plums are dried in the loft. '.repeat(60), 'Pears')
  const { host } = await mountCanvas(long, { onViewportBlockChange: (id: string) => read.push(id) })
  const root = host.closest<HTMLElement>('[style*="600px"]')!
  const { top } = host.querySelector('[data-word-block-id="p1"]')!.getBoundingClientRect()
  // Scrolls until "Pears" begins 120 px below the upper edge. Above it there are still some lines
  // of the long paragraph, and these are what one reads.
  root.scrollTop = top - root.getBoundingClientRect().top - 120
  await expect.poll(() => read.at(-1)).toBe('p0')
})

test('a click on the line that a tab draws to the end of a paragraph leads to its beginning', async () => {
  const [paragraph] = paragraphs('Signed: ')
  // The tab reaches to 300 pt and is drawn as a line of underscores, on which a form is signed. It
  // is one character, though it looks like many.
  const tabStops = [{ positionPt: 300, alignment: 'right', leader: 'underscore' }] as const
  const children = [...paragraph!.children, { id: 'tab', type: 'tab' } as const]
  const { host, texts } = await mountCanvas([{ ...paragraph!, format: { tabStops }, children }])
  await expect.poll(() => host.querySelector('[data-word-tab-leader="underscore"]')).not.toBeNull()
  await userEvent.click(host.querySelector('[data-word-tab-leader]')!)
  await userEvent.keyboard('Ida')
  // The name comes before the tab, so the line to its right gets shorter by it. Behind the tab it
  // would stand after the end of the line.
  await expect.poll(texts).toEqual(['Signed: Ida\t'])
})

// The order says at which tab the drag begins and at which it ends. A quarter into the first and
// three quarters into the second include both; 1.2 is a little beyond the second one.
test.each([
  ['its beginning to its end', [0, 1], 0.75],
  ['its end to its beginning', [1, 0], 0.75],
  ['right behind it to its beginning', [1, 0], 1.2],
])('a blank of tabs is chosen whole by a drag from %s', async (_, order, end) => {
  const format = { underline: 'single' }
  const [paragraph] = paragraphs('By ')
  const blank = ['one', 'two'].map((id) => ({ id, type: 'tab', format }) as const)
  const { host, texts } = await mountCanvas([{ ...paragraph!, children: [...paragraph!.children, ...blank] }])
  const tabs = [...host.querySelectorAll('.qrn-kit-docx-word-inline--tab')]
  const line = host.querySelector('[data-word-block-id="p0"]')!
  const { left, top } = line.getBoundingClientRect()
  const [sourcePosition, targetPosition] = order.map((index) => {
    const tab = tabs[index]!.getBoundingClientRect()
    return { x: tab.left + tab.width * (index ? end : 0.25) - left, y: (tab.top + tab.bottom) / 2 - top }
  })
  await userEvent.dragAndDrop(line, line, { sourcePosition, targetPosition })
  await userEvent.keyboard('Ida')
  // Both tabs are replaced, with neither left before or behind the name. The space after "By"
  // isn't part of the blank and stays.
  await expect.poll(texts).toEqual(['By Ida'])
})

test('a drag that ends on the farther half of a note’s mark takes the mark along', async () => {
  const [paragraph, end] = paragraphs('It got worse', ' now')
  const mark = { id: 'mark', type: 'footnoteReference', footnoteId: 'note' } as const
  const blocks = [{ ...paragraph!, children: [...paragraph!.children, mark, ...end!.children] }]
  const blank = { ...createBlankDocument(''), footnotes: [{ id: 'note', text: 'Slowly' }] }
  const { host, texts } = await mountCanvas(blocks, {}, blank)
  const line = host.querySelector('[data-word-block-id="p0"]')!
  const { left, height } = line.getBoundingClientRect()
  // The sign of the note comes from the list of footnotes and may be drawn late. Its width decides
  // where the farther half begins, so it is waited for.
  await expect.poll(() => line.querySelector('[data-word-note-id]')?.textContent).toBe('1')
  const box = line.querySelector('[data-word-note-id]')!.getBoundingClientRect()
  const at = (x: number) => ({ x: x - left, y: height / 2 })
  // Ends one pixel before the right edge of the mark. That is nearer to the place behind it, so
  // the mark belongs to the selection and is replaced as well.
  await userEvent.dragAndDrop(line, line, { sourcePosition: at(left + 1), targetPosition: at(box.right - 1) })
  await userEvent.keyboard('Calm')
  await expect.poll(texts).toEqual(['Calm now'])
})

test('a drag over a word that begins right before it leaves the tab there', async () => {
  const [paragraph, name] = paragraphs('By', 'Ida')
  const children = [...paragraph!.children, { id: 'tab', type: 'tab', format: {} } as const, ...name!.children]
  const { host, texts } = await mountCanvas([{ ...paragraph!, children }])
  const line = host.querySelector('[data-word-block-id="p0"]')!
  const { left, height } = line.getBoundingClientRect()
  const tab = host.querySelector('.qrn-kit-docx-word-inline--tab')!.getBoundingClientRect()
  // 3 px before the end of the tab is still on the tab, but nearest to the place between it and
  // the name. The drag has to begin there and not take the tab along.
  const sourcePosition = { x: tab.right - 3 - left, y: height / 2 }
  await userEvent.dragAndDrop(line, line, {
    sourcePosition,
    targetPosition: { x: tab.right + 100 - left, y: height / 2 },
  })
  await userEvent.keyboard('Eva')
  await expect.poll(texts).toEqual(['By\tEva'])
})

test.each([0.1, 0.3, 0.5])('a drag from %f pixels behind the middle of a letter selects', async (behind) => {
  const { host, texts } = await mountCanvas(paragraphs('Winter and summer'))
  const line = host.querySelector('[data-word-block-id="p0"]')!
  const letter = document.createRange()
  const text = line.querySelector('.qrn-kit-docx-word-inline--text')!.firstChild!
  // The first letter is the widest there, so its middle is well away from both edges. Around it,
  // the browser and the canvas could take the press for different sides of the letter.
  letter.setStart(text, 0)
  letter.setEnd(text, 1)
  const box = letter.getBoundingClientRect()
  const { left, top } = line.getBoundingClientRect()
  const at = (x: number) => ({ x: x - left, y: (box.top + box.bottom) / 2 - top })
  const middle = (box.left + box.right) / 2
  await userEvent.dragAndDrop(line, line, { sourcePosition: at(middle + behind), targetPosition: at(box.right + 300) })
  await userEvent.keyboard('x')
  // The W may be selected or not, as the press was so near its middle. What follows has to be:
  // nothing of the text is left behind x.
  await expect.poll(() => texts()[0]).toMatch(/^W?x$/)
})

test('a drag from the beginning of a Latin name amid Arabic words selects it, instead of moving it', async () => {
  const { host, texts } = await mountCanvas(
    paragraphs('في شارع (Fig Lane) منذ').map((one) => ({ ...one, format: { rightToLeft: true } })),
  )
  const line = host.querySelector('[data-word-block-id="p0"]')!
  const name = document.createRange()
  const runs = document.createTreeWalker(line, NodeFilter.SHOW_TEXT)
  // Goes on from text to text until the one with the name. The line may be made of several, as the
  // directions change in it.
  while (!runs.nextNode()!.textContent!.includes('Fig Lane'));
  const start = runs.currentNode.textContent!.indexOf('Fig Lane')
  name.setStart(runs.currentNode, start)
  name.setEnd(runs.currentNode, start + 8)
  const { left, right, top, bottom } = name.getBoundingClientRect()
  const { x, y } = line.getBoundingClientRect()
  const at = (place: number) => ({ x: place - x, y: (top + bottom) / 2 - y })
  // Eight steps make it a drag with places in between, as a hand does. The first of them could be
  // mistaken for moving a selection.
  await userEvent.dragAndDrop(line, line, { sourcePosition: at(left + 1), targetPosition: at(right - 1), steps: 8 })
  await userEvent.keyboard('x')
  // The eight letters of the name are replaced, and the brackets and the Arabic words around it
  // stay. A moved name would still be in the text.
  await expect.poll(() => texts()[0]).toBe('في شارع (x) منذ')
})

test('a drag that ends a little below a line selects on it, not on to the next paragraph', async () => {
  const { host, texts } = await mountCanvas(
    paragraphs('Paid in two days.', 'Then').map((one) => ({ ...one, format: { spaceAfterPt: 24 } })),
  )
  const first = host.querySelector('[data-word-block-id="p0"]')!
  const letters = document.createRange()
  const text = first.querySelector('.qrn-kit-docx-word-inline--text')!.firstChild!
  // From 8 to 16 are the words "two days". The full stop at 16 stays out of the range, and so it
  // must out of the selection.
  letters.setStart(text, 8)
  letters.setEnd(text, 16)
  const { left, right, top, bottom } = letters.getBoundingClientRect()
  const box = first.getBoundingClientRect()
  const [x, y] = [box.left, box.top]
  // 24 pt are 32 px of blank between the paragraphs. 10 px below the letters is within that and
  // belongs to the upper line, at the height of which the drag goes on.
  await userEvent.dragAndDrop(first, first, {
    sourcePosition: { x: left - x, y: (top + bottom) / 2 - y },
    targetPosition: { x: right - x, y: bottom + 10 - y },
  })
  await userEvent.keyboard('May')
  await expect.poll(texts).toEqual(['Paid in May.', 'Then'])
})

test('a double click on a blank to fill in chooses it, not the word before', async () => {
  const format = { underline: 'single' }
  const [paragraph] = paragraphs('Signed ')
  const blanks = [
    { id: 'one', type: 'tab', format },
    { id: 'two', type: 'tab', format },
    { id: 'on', type: 'text', text: ' on ', format: {} },
    { id: 'spaces', type: 'text', text: ' '.repeat(20), format },
  ] as const
  const { host, texts } = await mountCanvas([{ ...paragraph!, children: [...paragraph!.children, ...blanks] }])
  // Elements in a line carry the offset at which they begin: "Signed " has 7 characters, so the
  // tabs are at 7 and 8, " on " at 9 and the twenty spaces at 13.
  const choose = (offset: number) =>
    userEvent.dblClick(host.querySelector(`[data-word-inline-offset-start="${offset}"]`)!)
  await choose(13)
  await userEvent.keyboard('4 May')
  // Twenty underlined spaces are replaced at once. They are the same characters as the spaces
  // between words; what sets them apart is the line under them, and that there are several.
  await expect.poll(texts).toEqual(['Signed \t\t on 4 May'])
  // Browsers show nothing of a selected tab.
  await choose(8)
  // Pressing one tab chooses both, as they are one blank. The attribute is what makes the
  // selection visible on them.
  await expect.poll(() => host.querySelectorAll('[data-word-tab-selected]').length).toBe(2)
  // 3 px into " on " lies the space right behind the blank. It touches the blank, so that is meant
  // and not the space.
  await userEvent.dblClick(host.querySelector('[data-word-inline-offset-start="9"]')!, { position: { x: 3, y: 8 } })
  await userEvent.keyboard('Ann')
  await expect.poll(texts).toEqual(['Signed Ann on 4 May'])
})

test('a double click on a number written on a line of underscores leaves the line, and one on the line the number', async () => {
  const { host, texts } = await mountCanvas(paragraphs('114________'))
  const press = (x: number) =>
    userEvent.dblClick(host.querySelector('.qrn-kit-docx-word-inline--text')!, { position: { x, y: 8 } })
  await press(4)
  await userEvent.keyboard('115')
  // The number goes without the eight underscores, though they count as letters of words in many
  // patterns and stand right beside it.
  await expect.poll(texts).toEqual(['115________'])
  await press(60)
  await userEvent.keyboard('{Delete}')
  // At 60 px the underscores are pressed, and all eight are deleted together while the number
  // stays.
  await expect.poll(texts).toEqual(['115'])
})

test('a double click on a word before or behind a tab chooses that word', async () => {
  const [paragraph, next] = paragraphs('4', 'Fox')
  const children = [...paragraph!.children, { id: 'tab', type: 'tab', format: {} } as const, ...next!.children]
  const { host, texts } = await mountCanvas([{ ...paragraph!, children }])
  // Finds the element by its offset and presses 3 px into it. "4" is at 0, the tab at 1 and the
  // second word at 2, also after the first has been replaced by one letter.
  const press = (offset: number) =>
    userEvent.dblClick(host.querySelector(`[data-word-inline-offset-start="${offset}"]`)!, { position: { x: 3, y: 8 } })
  await press(0)
  await userEvent.keyboard('5')
  await expect.poll(texts).toEqual(['5\tFox'])
  await press(2)
  await userEvent.keyboard('Owl')
  // The tab between the two words is still there: neither double click has taken it along.
  await expect.poll(texts).toEqual(['5\tOwl'])
})

test('vertical text begins at the right margin, however little there is of it', async () => {
  const blank = createBlankDocument('')
  const sections = [{ ...blank.sections[0]!, textDirection: 'vertical-rl' as const }]
  const { host } = await mountCanvas(paragraphs('窯'), {}, { ...blank, sections })
  const rightOf = (selector: string) => host.querySelector(selector)!.getBoundingClientRect().right
  // Such text begins at the right, with its first line at the margin of 96 px. With one character
  // alone, a line that was placed from the left would be far from it.
  await expect.poll(() => rightOf('.qrn-kit-docx-word-page') - rightOf('[data-word-block-id]')).toBeCloseTo(96, 0)
})

test('a click below the text of a column leads to its end, however long the others are', async () => {
  const { controller, host, texts } = await mountCanvas(paragraphs('One', 'Two', 'Three', 'Four'))
  const { id: sectionId } = controller.getDocument().sections[0]!
  controller.execute({ type: 'section.format', sectionId, format: { columnCount: 2 } })
  // The break puts "Four" alone at the top of the second column, beside three lines in the first.
  // Below it there is much blank, which belongs to no paragraph.
  controller.execute({ type: 'break.insert', at: { blockId: 'p3', offset: 0 }, breakType: 'column' })
  const content = host.querySelector('.qrn-kit-docx-word-page__content')!
  const leftOf = (element: Element) => element.getBoundingClientRect().left
  /** Of the second column, on its page. */
  const left = () => leftOf([...host.querySelectorAll('[data-word-block-id]')].at(-1)!) - leftOf(content)
  await expect.poll(left).toBeGreaterThan(400)
  // Twice, since the second click finds the caret already there and the text longer by a letter.
  // Both letters have to go to the end, in this order.
  for (const letter of 'ab') {
    await userEvent.click(content, { position: { x: left() + 60, y: 400 } })
    await userEvent.keyboard(letter)
  }
  await expect.poll(() => texts().at(-1)).toBe('Fourab')
})

test('a finger that scrolls the blank part of a page leaves the caret, one that taps there places it', async () => {
  const { caret, focus, host } = await mountCanvas(paragraphs('First', 'Last'))
  await caret('p0', 2)
  const { left, bottom } = host.querySelector('[data-word-block-id="p1"]')!.getBoundingClientRect()
  const place = { bubbles: true, clientX: left + 200, clientY: bottom + 50, pointerType: 'touch' }
  const page = document.elementFromPoint(place.clientX, place.clientY)!
  // Sends a press and how it ends, and returns the focus right away. The browser cancels a touch
  // that it takes for scrolling, and ends it in the ordinary way when it was a tap.
  const press = (end: string) => {
    page.dispatchEvent(new PointerEvent('pointerdown', place))
    page.dispatchEvent(new PointerEvent(end, place))
    return focus()
  }
  expect(press('pointercancel')).toEqual({ blockId: 'p0', offset: 2 })
  // The tap goes behind the four letters of "Last", the text above the blank. The scroll before it
  // has left the caret at 2 in the first paragraph.
  expect(press('pointerup')).toEqual({ blockId: 'p1', offset: 4 })
})

test('where two content controls touch, one writes in the one that is pressed, or whose start Home leads to', async () => {
  // The two controls meet at 4, which is the end of the first and the start of the second. The
  // offset doesn't tell in which of them one writes, so the press has to.
  const { controller, host, caret } = await mountCanvas(paragraphs('AnnaBeta'))
  for (const [from, to] of [
    [0, 4],
    [4, 8],
  ] as const) {
    const [anchor, focus] = [from, to].map((offset) => ({ blockId: 'p0', offset }))
    controller.execute({ type: 'contentControl.insert', range: { anchor: anchor!, focus: focus! } })
  }
  const fields = () => [...host.querySelectorAll('[data-content-control-id]')]
  // What each control shows, in the order of the page. A letter in the wrong one is seen at once,
  // while the paragraph as a whole would read the same.
  const said = () => fields().map((field) => field.textContent)
  await expect.poll(said).toEqual(['Anna', 'Beta'])
  const press = async (index: number, side: 'left' | 'right') => {
    const field = fields()[index]!
    const { width, height } = field.getBoundingClientRect()
    // The frame of the next one begins a little before it.
    await userEvent.click(field, { position: { x: side === 'left' ? 1 : width - 3, y: height / 2 } })
  }
  // What is still selected there doesn't matter.
  await caret('p0', 4, 8)
  // The second control was selected as a whole when its left edge is pressed. The press makes a
  // caret of it, so 1 goes before "Beta" and doesn't replace it.
  await press(1, 'left')
  await userEvent.keyboard('1')
  await expect.poll(said).toEqual(['Anna', '1Beta'])
  await press(1, 'left')
  // Between the two presses the offset stays 4, and the caret changes just its side. So 2 goes to
  // the end of the first control.
  await press(0, 'right')
  await userEvent.keyboard('2')
  await expect.poll(said).toEqual(['Anna2', '1Beta'])
  // From here on the document is a form, in which nothing but the fields can be written. The keys
  // have to know the borders of a field then.
  controller.execute({ type: 'document.protection.set', protection: { mode: 'forms', enforcement: true } })
  await nextTick()
  await press(1, 'right')
  // Home leads to the start of the field. Backspace there must take nothing from the field before
  // it, and 3 goes to the front.
  await userEvent.keyboard('{Home}{Backspace}3')
  await expect.poll(said).toEqual(['Anna2', '31Beta'])
  await press(0, 'left')
  await userEvent.keyboard('{End}4')
  await expect.poll(said).toEqual(['Anna24', '31Beta'])
  // What is selected to be written anew ends with the field.
  await userEvent.tripleClick(fields()[0]!)
  await userEvent.keyboard('Ida')
  await expect.poll(said).toEqual(['Ida', '31Beta'])
  await press(1, 'right')
  // Eight steps are more than the six characters of "31Beta". The selection stops at the start of
  // the field, so Eve replaces what is in it, and "Ida" before it is left alone.
  await userEvent.keyboard(`{Shift>}${'{ArrowLeft}'.repeat(8)}{/Shift}Eve`)
  await expect.poll(said).toEqual(['Ida', 'Eve'])
})

test('Shift+Tab lifts the item of a list in which one stands, also behind its words', async () => {
  const { caret, controller } = await mountCanvas(paragraphs('one'))
  const level = () => paragraphsOf(controller.getDocument()).at(-1)!.numbering?.level
  await caret('p0', 3)
  // The star and the space become a list whose first item is "a". Tab on the empty second item
  // moves it further in, to level 1, before b is written.
  await userEvent.keyboard('{Enter}* a{Enter}{Tab}b')
  await expect.poll(level).toBe(1)
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
  // The caret stands behind b and not at the start of the item. Shift and Tab lift the item all
  // the same, and write or delete nothing.
  await expect.poll(level).toBe(0)
})

test('Tab and Enter leave the choice of a list and a text with formats as they are, and one writes right behind a list', async () => {
  const field = (id: string, text: string) =>
    ({ id, type: 'inlineGroup', contentControlId: id, children: createParagraph(id, text).children }) as const
  const choices = ['Noon', 'Night'].map((text) => ({ text, value: text }))
  // A list to choose from, a field for plain text and one for text with formats. Keys treat them
  // differently, though all three are groups in the same line.
  const controls = [
    { id: 'time', type: 'dropDownList', choices },
    { id: 'name', type: 'text' },
    { id: 'note', type: 'richText' },
  ].map((control) => ({ ...control, inlineNodeId: control.id, blockIds: ['a'] }))
  const by = createParagraph('by', ' by ').children
  const children = [field('time', 'Noon'), ...by, field('name', 'Ida'), field('note', ' again')]
  const blank = { ...createBlankDocument(''), contentControls: controls }
  const { caret, texts } = await mountCanvas([{ ...createParagraph('a'), children }], {}, blank)
  await caret('a', 0, 4)
  // Enter must not write over the chosen "Noon". Tab leads to the name, which Eve replaces; three
  // more go to the third field, round to the first and back to the name, which Ann replaces.
  await userEvent.keyboard('{Enter}{Tab}Eve{Tab}{Tab}{Tab}Ann')
  await expect.poll(texts).toEqual(['Noon by Ann again'])
  await caret('a', 4)
  await userEvent.keyboard('ish')
  // At 4, right behind the list, there is room for ordinary text. The letters go between it and "
  // by", and not into the choice.
  await expect.poll(texts).toEqual(['Noonish by Ann again'])
})

test('a tap on a check box that is selected ticks it, and asks for no menu', async () => {
  const box = {
    id: 'box',
    type: 'inlineGroup',
    contentControlId: 'box',
    children: createParagraph('a', '☐').children,
  } as const
  const control = { id: 'box', type: 'checkBox', checkBox: { checked: false }, inlineNodeId: 'box', blockIds: ['a'] }
  const blank = { ...createBlankDocument(''), contentControls: [control] }
  const onContextMenu = vi.fn()
  const { caret, host } = await mountCanvas([{ ...createParagraph('a'), children: [box] }], { onContextMenu }, blank)
  await caret('a', 0, 1)
  const element = host.querySelector('[data-word-check-box]')!
  const { x: clientX, y: clientY } = element.getBoundingClientRect()
  // Sends the events in the order given, as a finger at the place of the box. A tap and a finger
  // that rests differ in whether it was lifted before the menu is asked for.
  const send = (...types: string[]) => {
    for (const type of types)
      element.dispatchEvent(new PointerEvent(type, { bubbles: true, clientX, clientY, pointerType: 'touch' }))
  }
  send('pointerdown', 'pointerup', 'contextmenu')
  // The finger was lifted before the event for the menu came, so this was a tap. A selected box
  // would otherwise answer the second half of it with a menu.
  expect(onContextMenu).not.toHaveBeenCalled()
  // A finger rests there.
  send('pointerdown', 'contextmenu')
  expect(onContextMenu).toHaveBeenCalledOnce()
})

test('the end of a text is shown where it is a picture, too', async () => {
  const picture = { id: 'pic', type: 'inlinePicture', src: PIXEL, widthPx: 20, heightPx: 300 } as const
  const texts = Array.from({ length: 150 }, (_, index) => `Paragraph ${index}`)
  // The last paragraph holds a picture of 300 px and no letters. Its end is thus much lower than
  // its beginning, and there is no text to measure the caret by.
  const end = { ...createParagraph('end'), children: [picture] }
  const { caret, focus, host } = await mountCanvas([...paragraphs(...texts), end])
  await caret('p0', 3)
  await userEvent.keyboard('{Control>}{End}{/Control}')
  await expect.poll(focus).toEqual({ blockId: 'end', offset: 1 })
  const { bottom } = host.closest('.qrn-kit-docx-word-canvas')!.getBoundingClientRect()
  const lowest = () => host.querySelector('[data-word-block-id="end"] img')?.getBoundingClientRect().bottom
  // The lower edge of the picture has to be in the window. Scrolling to where the paragraph begins
  // would show a part of it at best.
  await expect.poll(lowest).toBeLessThan(bottom)
})

test('the end of a text that is still being laid out comes into view, also when a button takes the focus', async () => {
  // With six thousand paragraphs the layout isn't done when the keys come, so the last page may
  // not be there yet.
  const texts = Array.from({ length: 6000 }, (_, index) => `Paragraph ${index}`)
  const { caret, host } = await mountCanvas(paragraphs(...texts))
  const button = document.body.appendChild(document.createElement('button'))
  onTestFinished(() => button.remove())
  await caret('p0', 3)
  await userEvent.keyboard('{Control>}{End}{/Control}')
  // The button takes the focus while the end is still awaited. The wish to see it was uttered
  // before that, and has to be kept until the page is there.
  button.focus()
  // Asks for the last paragraph with both its edges within the window. As long as it isn't drawn,
  // the answer is no and the poll goes on.
  const isShown = () => {
    const { top, bottom } = host.closest('.qrn-kit-docx-word-canvas')!.getBoundingClientRect()
    const last = host.querySelector('[data-word-block-id="p5999"]')?.getBoundingClientRect()
    return last !== undefined && last.top >= top && last.bottom <= bottom
  }
  await expect.poll(isShown).toBe(true)
})

test('who selects into an equation from the text before it has all of it', async () => {
  const ast = createMathRoot([createMathNode('run', [], { text: 'x+y' })], { display: true })
  const equation = { id: 'math', type: 'math', ast, display: true, textFallback: 'x+y' } as const
  const { controller, host, caret } = await mountCanvas([
    createParagraph('a', 'text'),
    { ...createParagraph('b'), children: [equation] },
  ])
  await caret('a', 1)
  const [letters, inside] = [host.querySelector('[data-word-block-id=a] span')!, host.querySelector('math')!]
  const text = document.createTreeWalker(letters, NodeFilter.SHOW_TEXT).nextNode()!
  // Pages that are still drawn take the browser's selection back.
  const select = () => {
    document.getSelection()!.setBaseAndExtent(text, 1, inside.parentElement!, 0)
    return controller.getSelection()
  }
  // An equation is one character of its paragraph. The selection can't end within it from outside,
  // so the focus is 1, behind the whole.
  await expect.poll(select).toMatchObject({ anchor: { blockId: 'a', offset: 1 }, focus: { blockId: 'b', offset: 1 } })
})

test('a click beside an equation that is written in leads to the text there', async () => {
  const ast = createMathRoot([createMathNode('run', [], { text: 'x+y' })])
  const equation = { id: 'math', type: 'math', ast, textFallback: 'x+y' } as const
  const blocks = [createParagraph('a', 'text'), { ...createParagraph('b'), children: [equation] }]
  const { controller, host, texts } = await mountCanvas(blocks, { equationsEnabled: true })
  host.focus()
  const [anchor, focus] = [0, 1].map((offset) => ({ blockId: 'b', offset }))
  // The equation is selected before the click, as it is when somebody writes in it. The click
  // beside it has to end that.
  const selection = { kind: 'object', objectIds: ['math'], anchor: anchor!, focus: focus! } as const
  controller.execute({ type: 'selection.set', selection })
  // While the page is busy, the first key comes before the caret, which the browser puts at the beginning until then.
  const typeAtOnce = () => {
    getSelection()!.setPosition(host.querySelector('[data-word-block-id=a]'), 0)
    window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Shift' }))
  }
  // Runs once, at the click itself. It puts the browser's caret at the beginning of the text and
  // sends a key, which must not make the canvas believe that this is where one writes.
  window.addEventListener('click', typeAtOnce, { once: true })
  await userEvent.click(host.querySelector('[data-word-block-id=b]')!, { position: { x: 300, y: 8 } })
  await userEvent.keyboard('z')
  // z goes behind the equation. At the browser's caret it would have come before "text".
  await expect.poll(texts).toEqual(['text', '\uFFFCz'])
})

test('a press in the blank below an equation that ends the text leads behind it', async () => {
  const ast = createMathRoot([createMathNode('run', [], { text: 'x+y' })])
  const equation = { id: 'math', type: 'math', ast, textFallback: 'x+y' } as const
  const { focus, host } = await mountCanvas([{ ...createParagraph('a'), children: [equation] }])
  // 200 px down there is nothing but blank. The last text of the page is an equation without
  // letters beside it, and the place behind it has the offset 1.
  await userEvent.click(host.querySelector('.qrn-kit-docx-word-page__content')!, { position: { x: 200, y: 200 } })
  await expect.poll(focus).toMatchObject({ blockId: 'a', offset: 1 })
})

// The second equation has nothing in it, so there is still a place to fill. Tab goes from place to
// place within an equation first, and leaves it when no empty one is left.
test.each([
  ['leads to the next cell', createMathRoot([createMathNode('run', [], { text: 'x' })]), 'b'],
  ['stays in it as long as a place is empty', createMathRoot([]), 'a'],
])('Tab in an equation of a table %s', async (_, ast, expected) => {
  const equation = { id: 'math', type: 'math', ast, textFallback: 'x' } as const
  const cells = [{ ...createParagraph('a'), children: [equation] }, createParagraph('b')].map((one) => ({
    id: `cell-${one.id}`,
    blocks: [one],
  }))
  const table = { id: 'table', type: 'table' as const, columns: [{}, {}], rows: [{ id: 'row', cells }] }
  const equationCaret = { mathId: 'math', caret: { slot: [], at: 1 } }
  // The caret within the equation is given as a prop, since the controller's selection just says
  // that it is in the paragraph.
  const { caret, focus } = await mountCanvas([table], { equationsEnabled: true, equationCaret })
  await caret('a', 1)
  await userEvent.keyboard('{Tab}')
  await expect.poll(() => focus()?.blockId).toBe(expected)
})

test('Ctrl+Home leads from an open equation to the beginning, and the browser scrolls nowhere else', async () => {
  const ast = createMathRoot([createMathNode('run', [], { text: 'x' })])
  const equation = { id: 'math', type: 'math', ast, textFallback: 'x' } as const
  const equationCaret = { mathId: 'math', caret: { slot: [], at: 1 } }
  const blocks = [createParagraph('a', 'Title'), { ...createParagraph('b'), children: [equation] }]
  const { caret, focus } = await mountCanvas(blocks, { equationsEnabled: true, equationCaret })
  await caret('b', 1)
  // Listens at the window, which a key reaches after the pages, so what they did with it can be
  // seen. The signal removes the listener after five seconds at the latest.
  const isTaken = new Promise((resolve) =>
    addEventListener('keydown', (event) => event.key === 'Home' && resolve(event.defaultPrevented), {
      signal: AbortSignal.timeout(5000),
    }),
  )
  await userEvent.keyboard('{Control>}{Home}{/Control}')
  // The browser scrolls by itself at Home unless the event is prevented. The caret would be right
  // then, but the window might go elsewhere.
  expect(await isTaken).toBe(true)
  await expect.poll(focus).toEqual({ blockId: 'a', offset: 0 })
})

test('Home leads to the start of words below an equation, not above that', async () => {
  const ast = createMathRoot([createMathNode('run', [], { text: 'x+y' })], { display: true })
  const equation = { id: 'math', type: 'math', ast, display: true, textFallback: 'x+y' } as const
  const words = createParagraph('a', 'where x is')
  // The equation stands on a line of its own above the words and is the first character of the
  // paragraph. The words therefore begin at 1.
  const { caret, focus } = await mountCanvas([{ ...words, children: [equation, ...words.children] }])
  await caret('a', 6)
  await userEvent.keyboard('{Home}')
  // 0 would be before the equation, on the line above. Home keeps to the line that the caret is
  // in.
  await expect.poll(focus).toEqual({ blockId: 'a', offset: 1 })
})

// The shares are measured in widths of the equation: 1 is its other end, 1.6 lies behind the three
// narrow letters that follow it. Their end is at 1 + 3 = 4.
test.each([
  ['from one end of an equation to the other marks it', 1, 1],
  ['from an equation into the text behind it marks both', 1.6, 4],
])('a drag %s', async (_, share, offset) => {
  const ast = createMathRoot([createMathNode('run', [], { text: 'x+y=z+a+b' })])
  const equation = { id: 'math', type: 'math', ast, textFallback: 'x+y=z+a+b' } as const
  const words = createParagraph('b', 'iii')
  const { controller, host, caret } = await mountCanvas([
    createParagraph('a', 'text'),
    { ...words, children: [equation, ...words.children] },
  ])
  await caret('a', 1)
  const letters = host.querySelector('math > *')!
  const { left, width, top, height } = letters.getBoundingClientRect()
  // Turns a share into a point, one pixel inside the equation for 0 and for 1, so that the ends
  // are still on it.
  const at = (part: number) => ({ bubbles: true, clientX: left + 1 + part * (width - 2), clientY: top + height / 2 })
  letters.dispatchEvent(new PointerEvent('pointerdown', { ...at(0), pointerType: 'mouse' }))
  // The browser selects nothing outside of it.
  getSelection()!.selectAllChildren(letters)
  const end = at(share)
  // The click goes to what lies at the end of the drag, before the pointer is released. It must
  // not be taken for a click that chooses the equation alone.
  document.elementFromPoint(end.clientX, end.clientY)!.dispatchEvent(new MouseEvent('click', { ...end, detail: 1 }))
  window.dispatchEvent(new PointerEvent('pointerup', end))
  // Both rows begin before the equation, at 0, and give a selection of text and not of an object,
  // although the browser has selected nothing but what is in the equation.
  await expect
    .poll(() => controller.getSelection())
    .toMatchObject({ kind: 'text', anchor: { blockId: 'b', offset: 0 }, focus: { blockId: 'b', offset } })
})
