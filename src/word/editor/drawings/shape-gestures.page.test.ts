/*
 * Browser tests that press, drag and type on drawings in an opened Word editor and compare the
 * result with the screen and the document. They start from one paragraph of markup, bent by string
 * replacements into the case at hand and handed to `openEditor`. Lengths there are in EMU, 9525 to
 * a CSS pixel, so 952500 stands for 100 pixels. Pointer and key actions reach the page through
 * `drag`, locators and `userEvent`, and the outcome is mostly polled, since document and layout
 * follow an action with a delay. Measurements such as `before` have to be taken ahead of the
 * action they are compared with.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { OFFICE_DRAWING_MIME_TYPE, serializeOfficeDrawingPayload } from '@/graphics/payloads'
import { blockPlainText, type DrawingNode, type ParagraphBlock } from '@/word/model'
import { openEditor } from '../editor.fixture'

/** Text flows around it, and only its side is named. */
const shape =
  '<w:p><w:r><w:drawing><wp:anchor behindDoc="0" distT="0" distB="0" distL="0" distR="0" simplePos="0" relativeHeight="1" locked="0" ' +
  'layoutInCell="1" allowOverlap="1"><wp:simplePos x="0" y="0"/><wp:positionH relativeFrom="column"><wp:align>left</wp:align></wp:positionH>' +
  '<wp:positionV relativeFrom="paragraph"><wp:align>top</wp:align></wp:positionV><wp:extent cx="952500" cy="952500"/><wp:wrapSquare wrapText="bothSides"/>' +
  '<wp:docPr id="1" name="Box"/><a:graphic><a:graphicData uri="http://schemas.microsoft.com/office/word/2010/wordprocessingShape"><wps:wsp>' +
  '<wps:cNvSpPr/><wps:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="952500" cy="952500"/></a:xfrm><a:prstGeom prst="rect"/></wps:spPr><wps:bodyPr/>' +
  '</wps:wsp></a:graphicData></a:graphic></wp:anchor></w:drawing></w:r><w:r><w:t>Text beside it</w:t></w:r></w:p>'

/**
 * The text body goes in ahead of `<wps:bodyPr/>`, which is kept, so that tests can still replace
 * it with one that grows with its text. The word "Hours" likewise serves as a mark to be replaced.
 */
const withText = shape.replace(
  '<wps:bodyPr/>',
  '<wps:txbx><w:txbxContent><w:p><w:r><w:t>Hours</w:t></w:r></w:p></w:txbxContent></wps:txbx><wps:bodyPr/>',
)

/**
 * Turns the anchored drawing into one that stands in its line. All from the anchor's start to the
 * extent is dropped, positions included, as an inline drawing has no place of its own, and the
 * wrapping goes for the same reason. The patterns rely on the markup having no line breaks, which
 * `.` would not match.
 */
const inLine = (xml: string) =>
  xml
    .replace(/<wp:anchor.*?<wp:extent/, '<wp:inline><wp:extent')
    .replace(/<wp:wrapSquare[^>]*>/, '')
    .replace('</wp:anchor>', '</wp:inline>')

/** The second stands 60 pixels further to the right, above the first. */
function twoBoxes() {
  // Without wrapping the two boxes may overlap instead of pushing each other or the text aside.
  const free = shape.replace(/<wp:wrapSquare[^>]*>/, '<wp:wrapNone/>')
  // `paragraph` is the opening of the paragraph with the first drawing, cut before the text run
  // and so not yet closed. `run` is that drawing's run alone, from which the second box is made.
  const [paragraph, run] = [
    free.slice(0, free.indexOf('<w:r><w:t>')),
    free.match(/<w:r><w:drawing>.*<\/w:drawing><\/w:r>/)![0],
  ]
  // 571500 / 9525 = 60 pixels from the column's left. The first box covers 0 to 100 across and the
  // second 60 to 160, so they share the strip from 60 to 100, where the greater `relativeHeight`
  // decides which is seen.
  const second = run
    .replace('<wp:align>left</wp:align>', '<wp:posOffset>571500</wp:posOffset>')
    .replace('relativeHeight="1"', 'relativeHeight="2"')
  return `${paragraph}${second}</w:p>`
}

/**
 * Looks the element up anew on each call, so a frame that is rendered again is still found. The
 * `!` only quiets the type checker: before the drawing is rendered this gives null, which is what
 * the tests wait out. With several drawings it is the first in document order.
 */
const frame = () => document.querySelector<HTMLElement>('.qrn-kit-docx-word-inline--drawing')!

/**
 * Drags from the middle of the element by `x` and `y` pixels. The events are sent straight to the
 * element, so whatever lies over it on the screen does not matter; a test that cares about that
 * has to ask `elementFromPoint` first.
 */
async function drag(element: Element, x: number, y: number) {
  // Measured once, before the press: the element may move under the pointer, and later places must
  // still count from where it was pressed.
  const { left, top, width, height } = element.getBoundingClientRect()
  const [clientX, clientY] = [left + width / 2, top + height / 2]
  const send = (type: string, dx = 0, dy = 0) => {
    // The same `pointerId` in all three events makes them one continuous gesture.
    const place = { clientX: clientX + dx, clientY: clientY + dy, pointerId: 1, pointerType: 'mouse', button: 0 }
    element.dispatchEvent(new PointerEvent(type, { bubbles: true, cancelable: true, ...place }))
  }
  send('pointerdown')
  send('pointermove', x, y)
  // A frame passes before the release, so that work put off to the next frame has been done for
  // the move. The second wait does the same for the release.
  await new Promise(requestAnimationFrame)
  send('pointerup', x, y)
  await new Promise(requestAnimationFrame)
}

test('a shape goes as far as it is dragged, the first time too, and grows with its frame', async () => {
  const editor = await openEditor(shape)
  const node = () => (editor.getDocument().blocks[0] as ParagraphBlock).children[0] as DrawingNode
  await expect.poll(frame).not.toBeNull()
  await page.elementLocator(frame()).click()
  await expect.poll(() => frame().classList.contains('is-selected')).toBe(true)
  // So a finger moves it, too, instead of the page.
  expect(getComputedStyle(frame()).touchAction).toBe('none')
  // Taken after the shape is chosen, so that only the drag is measured.
  const before = frame().getBoundingClientRect()
  await drag(frame(), 60, 40)
  await expect.poll(() => Math.round(frame().getBoundingClientRect().left - before.left)).toBe(60)
  expect(Math.round(frame().getBoundingClientRect().top - before.top)).toBe(40)

  const handles = [...frame().querySelectorAll('button, [role=button], [class*=handle]')]
  // The lower right handle is found by its place: a small element whose middle is within 6 pixels
  // of the frame's right edge and whose bottom reaches the frame's bottom. The handle halfway down
  // the right edge passes the first two conditions but ends too high for the last.
  const corner = handles.find((one) => {
    const [own, whole] = [one.getBoundingClientRect(), frame().getBoundingClientRect()]
    return own.width < 40 && Math.abs(own.left + own.width / 2 - whole.right) < 6 && own.bottom > whole.bottom - 6
  })!
  await drag(corner, 50, 20)
  // 100 + 50 = 150 wide, for the frame and for the shape within it alike; the height below is 100
  // + 20 = 120. If only the frame grew, the second number would stay at 100.
  await expect.poll(() => [node().widthPx, node().elements[0]!.width].map(Math.round as never)).toEqual([150, 150])
  expect(Math.round(node().elements[0]!.height)).toBe(120)
})

test('a text box that grew with its text leaves no room below it when its left edge is pulled', async () => {
  const text = 'Open in spring, in summer and in autumn'
  // Both heights, that of the extent and that of the shape, become 190500 / 9525 = 20 pixels, too
  // low for this text at a width of 100, so the box has to grow on the screen.
  const low = withText.replaceAll('cy="952500"', 'cy="190500"').replace('Hours', text)
  const editor = await openEditor(low.replace('<wps:bodyPr/>', '<wps:bodyPr><a:spAutoFit/></wps:bodyPr>'))
  const node = () => (editor.getDocument().blocks[0] as ParagraphBlock).children[0] as DrawingNode
  await expect.poll(frame).not.toBeNull()
  // Besides moving the box, this chooses it, and its handles appear only then. It also leaves room
  // at the left, so the edge pulled by 40 ends 60 pixels from where the box first stood.
  await drag(frame(), 100, 0)
  await expect.poll(() => frame().querySelector('.is-w')).not.toBeNull()
  await drag(frame().querySelector('.is-w')!, -40, 0)
  // 100 + 40 = 140 wide. The height is the 20 pixels of the markup, not the grown height that was
  // on the screen when the pull began.
  await expect.poll(() => [node().widthPx, node().heightPx]).toEqual([140, 20])
})

test('dragging over the words of a text box in a line marks them, also where the box has grown', async () => {
  const low = inLine(withText).replaceAll('cy="952500"', 'cy="190500"')
  const paragraphs = ['Mon', 'Tue', 'Fri'].map((text) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`).join('')
  const editor = await openEditor(
    low
      .replace(/<w:p><w:r><w:t>Hours.*?<\/w:p>/, paragraphs)
      .replace('<wps:bodyPr/>', '<wps:bodyPr><a:spAutoFit/></wps:bodyPr>'),
  )
  const node = () => (editor.getDocument().blocks[0] as ParagraphBlock).children[0] as DrawingNode
  // The box has to have grown from 20 pixels before the drag, because `drag` presses at the middle
  // of what it measures.
  await expect.poll(() => frame()?.getBoundingClientRect().height).toBeGreaterThan(50)
  // The press falls on the middle paragraph, beyond its word, and the pointer leaves the box at
  // the top. In a line this marks text instead of moving the shape.
  await drag(frame(), 0, -100)
  await expect.element(page.getByRole('group', { name: 'Text of the shape' })).toBeVisible()
  await userEvent.keyboard('Open on ')
  // "Mon" and "Tue" were marked and are replaced by what is typed, so two of three paragraphs
  // remain. Had the drag begun by the 20 pixels of the markup, other words would be gone.
  await expect.poll(() => node().elements[0]!.text).toBe('Open on \nFri')
  // Only what is typed below the shape has a ground of its own.
  const ground = () =>
    parseFloat(getComputedStyle(document.querySelector('.qrn-kit-docx-shape-text')!).backgroundPositionY)
  // The separate ground has to begin where the frame ends, even after the box has shrunk by a
  // paragraph.
  await expect.poll(() => Math.abs(frame().getBoundingClientRect().height - ground())).toBeLessThan(2)
})

test('several chosen boxes go together, by pointer and by keys, and have their handles above all others', async () => {
  await openEditor(twoBoxes())
  const frames = () => [...document.querySelectorAll<HTMLElement>('.qrn-kit-docx-word-inline--drawing')]
  await expect.poll(() => frames().length).toBe(2)
  const places = () =>
    frames().map((one) => {
      const { left, top } = one.getBoundingClientRect()
      return [left, top].map(Math.round)
    })
  const before = places()
  // `x` and `y` count from the places at the start, not from the step before, and both boxes must
  // have gone equally far.
  const isGone = (x: number, y: number) =>
    expect.poll(places).toEqual(before.map(([left, top]) => [left! + x, top! + y]))
  // 10 pixels from the left only the first box is there, since the second begins at 60.
  await page.elementLocator(frames()[0]!).click({ position: { x: 10, y: 50 } })
  // 80 pixels into the second box is 140 from the first one's left, beyond its 100, so the click
  // can only mean the second. Shift adds it to the choice.
  await page.elementLocator(frames()[1]!).click({ position: { x: 80, y: 50 }, modifiers: ['Shift'] })
  await expect.poll(() => frames().filter((one) => one.classList.contains('is-selected')).length).toBe(2)
  // The handle at the right of the lower one lies on the upper one.
  const { right, top, height } = frames()[0]!.getBoundingClientRect()
  // The first box's right edge is 40 pixels inside the second, which is stacked higher. The handle
  // must still be on top there, or it could not be grasped.
  expect(document.elementFromPoint(right, top + height / 2)!.className).toContain('is-e')
  await drag(frames()[1]!, 60, 40)
  await isGone(60, 40)
  // An arrow key moves by 1 pixel and by 10 with Shift: (60, 40) becomes (61, 40) and then (61,
  // 30).
  await userEvent.keyboard('{ArrowRight}{Shift>}{ArrowUp}{/Shift}')
  await isGone(61, 30)
  // Takes back the last key press alone, for both boxes, and leaves the step to the right and the
  // drag.
  await userEvent.keyboard('{Control>}z{/Control}')
  await isGone(61, 40)
  await page.getByRole('button', { name: 'Align right' }).click()
  // Both boxes are 100 wide, so equal right edges mean equal left edges, and the set holds one
  // value.
  await expect.poll(() => new Set(places().map(([left]) => left)).size).toBe(1)
  await page.getByRole('button', { name: 'Delete', exact: true }).click()
  await expect.poll(() => frames().length).toBe(0)
})

test('a box that is put in front of the text lies in front of other boxes, too', async () => {
  await openEditor(twoBoxes())
  const frames = () => [...document.querySelectorAll<HTMLElement>('.qrn-kit-docx-word-inline--drawing')]
  await expect.poll(() => frames().length).toBe(2)
  const { left, top } = frames()[0]!.getBoundingClientRect()
  // The point is 80 pixels across, within the shared strip from 60 to 100, so the index tells
  // which box is on top there. The place is fixed beforehand and does not move with the boxes.
  const seen = () => frames().findIndex((one) => one.contains(document.elementFromPoint(left + 80, top + 30)))
  expect(seen()).toBe(1)
  await page.elementLocator(frames()[0]!).click({ position: { x: 10, y: 30 } })
  await page.getByRole('tab', { name: 'Shape', exact: true }).click()
  await page.getByRole('button', { name: 'Wrap text' }).click()
  await page.getByRole('menuitemcheckbox', { name: 'In front of the text' }).click()
  await expect.poll(seen).toBe(0)
})

test('a new shape lies above those that stand where it is put', async () => {
  const editor = await openEditor(shape.replace(/<wp:wrapSquare[^>]*>/, '<wp:wrapNone/>'))
  await expect.poll(frame).not.toBeNull()
  await page.elementLocator(frame()).click({ position: { x: 10, y: 80 } })
  await page.getByRole('tab', { name: 'Insert' }).click()
  await page.getByRole('button', { name: 'Shapes' }).click()
  await page.getByText('Ellipse', { exact: true }).click()
  const names = () =>
    (editor.getDocument().blocks[0] as ParagraphBlock).children
      .filter((node) => node.type === 'inlineDrawing' && node.wrap === 'inFrontText')
      .toSorted((one, other) => heightOf(one) - heightOf(other))
      .map((node) => (node as DrawingNode).name)
  // A node without a stack height counts as 0. `names` uses this function although it stands above
  // it, which works because `names` first runs in the poll below.
  const heightOf = (node: unknown) => (node as DrawingNode).__docxStackHeight ?? 0
  // Sorted from low to high, so the shape named last is on top.
  await expect.poll(names).toEqual(['Box', 'Ellipse'])
})

test('a new shape in front of others stays within the text, also at the end of a line', async () => {
  const free = shape.replace(/<wp:wrapSquare[^>]*>/, '<wp:wrapNone/>').replace('>left<', '>right<')
  await openEditor(free.replace('<w:p>', '<w:p><w:pPr><w:jc w:val="right"/></w:pPr>'))
  await expect.poll(frame).not.toBeNull()
  await page.elementLocator(frame()).click({ position: { x: 10, y: 80 } })
  await page.getByRole('tab', { name: 'Insert' }).click()
  await page.getByRole('button', { name: 'Shapes' }).click()
  await page.getByText('Ellipse', { exact: true }).click()
  const frames = () => [...document.querySelectorAll('.qrn-kit-docx-word-inline--drawing')]
  const rightOf = (element: Element | null) => element!.getBoundingClientRect().right
  await expect.poll(() => frames().length).toBe(2)
  const text = document.querySelector('.qrn-kit-docx-word-paragraph')
  // The frame that reaches furthest right, old or new, may pass the paragraph's right edge by less
  // than 2 pixels.
  await expect.poll(() => Math.max(...frames().map(rightOf)) - rightOf(text)).toBeLessThan(2)
})

test('a shape beside text is dragged without being chosen first, and goes on by the arrow keys', async () => {
  await openEditor(shape)
  await expect.poll(frame).not.toBeNull()
  const before = frame().getBoundingClientRect()
  const gone = () => {
    const { left, top } = frame().getBoundingClientRect()
    return [Math.round(left - before.left), Math.round(top - before.top)]
  }
  // No click comes before this, so the one press has to both choose the shape and move it.
  await drag(frame(), 60, 40)
  await expect.poll(gone).toEqual([60, 40])
  await expect.poll(() => frame().classList.contains('is-selected')).toBe(true)
  await userEvent.keyboard('{ArrowRight}')
  await expect.poll(gone).toEqual([61, 40])
  await userEvent.keyboard('{Shift>}{ArrowUp}{/Shift}')
  await expect.poll(gone).toEqual([61, 30])
})

test('a chosen shape is pressed by the line round it, too, where it lies over another', async () => {
  // The same drawing at 200 by 200 pixels, stacked below the first. It comes later in the
  // paragraph, so `frame()` still finds the small shape.
  const below = /<w:r>.*?<\/w:r>/
    .exec(shape)![0]
    .replaceAll('952500', '1905000')
    .replace(/<wp:wrapSquare[^>]*>/, '<wp:wrapNone/>')
    .replace('relativeHeight="1"', 'relativeHeight="0"')
  await openEditor(shape.replace('<w:r><w:t>', `${below}<w:r><w:t>`))
  await expect.poll(frame).not.toBeNull()
  await page.elementLocator(frame()).click()
  await expect.poll(() => frame().classList.contains('is-selected')).toBe(true)
  const { left, right, top, bottom } = frame().getBoundingClientRect()
  // Each point is 2 pixels outside the chosen shape, and those at the right and the bottom lie on
  // the larger one. At 25 pixels from a corner they are halfway between the handles at the corner
  // and at the middle of a side.
  const owners = [
    [left - 2, top + 25],
    [right + 2, top + 25],
    [left + 25, bottom + 2],
  ].map(([x, y]) => document.elementFromPoint(x!, y!))
  expect(owners).toEqual([frame(), frame(), frame()])
})

test('a shape that leaves its line stays where it was', async () => {
  // Space before and indent, given in twentieths of a point, are 20 and 40 pixels. Together with
  // the word ahead of the shape they put it away from the paragraph's corner, so a place worked
  // out without them would show as a jump.
  const format = '<w:pPr><w:spacing w:before="300"/><w:ind w:left="600"/></w:pPr>'
  await openEditor(inLine(shape).replace('<w:p>', `<w:p>${format}<w:r><w:t>Words</w:t></w:r>`))
  await expect.poll(frame).not.toBeNull()
  await page.elementLocator(frame()).click()
  const { left, top } = frame().getBoundingClientRect()
  await page.getByRole('button', { name: 'Wrap text' }).click()
  await page.getByRole('menuitemcheckbox', { name: 'Behind the text' }).click()
  // Measuring earlier could still find the shape in its line and pass without testing anything.
  await expect.poll(() => getComputedStyle(frame()).position).toBe('absolute')
  const after = frame().getBoundingClientRect()
  expect([after.left - left, after.top - top].map(Math.round)).toEqual([0, 0])
})

test('a chosen shape as small as a letter has a middle by which it is moved', async () => {
  // 152400 / 9525 = 16 pixels, so the point 8 pixels in from the left and the top is the middle.
  // Handles that met there would leave nothing to drag the shape by.
  await openEditor(shape.replaceAll('952500', '152400'))
  await expect.poll(frame).not.toBeNull()
  await page.elementLocator(frame()).click()
  await expect.poll(() => frame().classList.contains('is-selected')).toBe(true)
  const { left, top } = frame().getBoundingClientRect()
  expect(document.elementFromPoint(left + 8, top + 8)!.closest('button')).toBeNull()
})

test('a chosen shape has as many handles as there is room for, also after the zoom has changed', async () => {
  await openEditor(shape)
  await expect.poll(frame).not.toBeNull()
  await page.elementLocator(frame()).click()
  const handles = () => frame().querySelectorAll('.qrn-kit-docx-word-picture-handle').length
  // At full size there are four corners and four sides. Five zoom steps down leave two handles,
  // and the same steps up must bring back all eight, so the number follows the size on the screen
  // while the shape stays chosen.
  await expect.poll(handles).toBe(8)
  const [smaller, larger] = ['Decrease', 'Increase'].map((way) => page.getByRole('button', { name: `${way} Zoom` }))
  for (let step = 0; step < 5; step++) await smaller!.click()
  await expect.poll(handles).toBe(2)
  for (let step = 0; step < 5; step++) await larger!.click()
  await expect.poll(handles).toBe(8)
})

test('a click leaves a chosen shape, also for the place where the caret was before', async () => {
  const editor = await openEditor(shape)
  await expect.poll(frame).not.toBeNull()
  const isSelected = () => frame().classList.contains('is-selected')
  const text = page.getByText('Text beside it')
  await text.click()
  await expect.poll(() => editor.getSelection()?.anchor.offset).toBeGreaterThan(1)
  const { anchor } = editor.getSelection()!
  const { id } = (editor.getDocument().blocks[0] as ParagraphBlock).children[0]!
  // The object selection keeps the caret's own place as anchor and focus. The next click on the
  // text leads to that same place, so the choice must end even though the caret's position does
  // not change.
  editor.setSelection({ kind: 'object', objectIds: [id], anchor, focus: anchor })
  await expect.poll(isSelected).toBe(true)
  await text.click()
  await expect.poll(isSelected).toBe(false)
})

/**
 * Opens the text of the first drawing by a single click near its top left, where the words begin,
 * and returns only once the text can be edited. It is for markup with a text body, such as
 * `withText`.
 */
async function openText() {
  await expect.poll(frame).not.toBeNull()
  await page.elementLocator(frame()).click({ position: { x: 20, y: 14 } })
  await expect.element(page.getByRole('group', { name: 'Text of the shape' })).toBeVisible()
}

test('a text box is made lower by its handles while its text is open', async () => {
  const editor = await openEditor(withText)
  const node = () => (editor.getDocument().blocks[0] as ParagraphBlock).children[0] as DrawingNode
  await openText()
  const { left, bottom } = frame().getBoundingClientRect()
  // 3 pixels above the lower edge at its middle, where the open text could cover the bottom
  // handle. Asking the screen proves that the handle can be reached.
  const within = () => document.elementFromPoint(left + 50, bottom - 3)!
  await expect.poll(() => within().className).toContain('is-s')
  await drag(within(), 0, -60)
  // 100 - 60 = 40 pixels.
  await expect.poll(() => Math.round(node().heightPx!)).toBe(40)
})

test('while a text is open, a double click on words in a shape above it opens those', async () => {
  const free = withText.replace(/<wp:wrapSquare[^>]*>/, '<wp:wrapNone/>')
  // A box of 50 by 50 pixels, 50 pixels down, so it covers the lower left quarter of the first one
  // and is stacked above it.
  const above = free
    .replaceAll('952500', '476250')
    .replace('<wp:align>top</wp:align>', '<wp:posOffset>476250</wp:posOffset>')
    .replace('relativeHeight="1"', 'relativeHeight="9"')
    .replace('Hours', 'New')
  // Joins two paragraphs into one: the first loses its text run and its end, the second its start.
  // Both drawings are then children of the same block, in this order.
  const editor = await openEditor(free.replace(/<w:r><w:t>Text.*/, '') + above.replace('<w:p>', ''))
  await openText()
  // The page may move while its tools come.
  const shapes = () => {
    // The place is measured again on every call. 62 pixels down is 12 below the upper box's top
    // edge, on its words.
    const { left, top } = frame().getBoundingClientRect()
    return document.elementFromPoint(left + 25, top + 62)?.closest('[data-word-node-id]')
  }
  await expect.poll(() => shapes()?.textContent).toContain('New')
  // The text opens between the two presses.
  await userEvent.dblClick(shapes()!, { force: true })
  await expect.poll(() => document.querySelector('.qrn-kit-docx-shape-text')?.textContent).toContain('New')
  await userEvent.keyboard('{Control>}a{/Control}Old')
  const drawings = () => (editor.getDocument().blocks[0] as ParagraphBlock).children.slice(0, 2) as DrawingNode[]
  const texts = () => drawings().map(({ elements }) => elements[0]!.text)
  // The box opened first must keep its own text: what is typed goes to the second one alone.
  await expect.poll(texts).toEqual(['Hours', 'Old'])
})

test('the pages follow what is typed in a text box', async () => {
  await openEditor(withText)
  await openText()
  await userEvent.keyboard(`{End}${'{Enter}'.repeat(40)}last`)
  const [pages, box] = ['.qrn-kit-docx-word-canvas', '.qrn-kit-docx-shape-text'].map((one) =>
    document.querySelector(one)!,
  )
  // How far the box reaches below the visible pages, in pixels; negative while it ends above their
  // edge.
  const end = () => box!.getBoundingClientRect().bottom - pages!.getBoundingClientRect().bottom
  await expect.poll(() => [pages!.scrollTop > 0, end() < 20]).toEqual([true, true])

  const before = pages!.scrollTop
  // A dispatched wheel event does not scroll by itself in a browser, so the 60 pixels can only
  // come from a handler that passes the turn on to the pages.
  box!.dispatchEvent(new WheelEvent('wheel', { deltaY: -60, bubbles: true }))
  await expect.poll(() => Math.round(before - pages!.scrollTop)).toBe(60)
})

test('a text box that reaches beyond the pages is cut there, also after a paste into it', async () => {
  await openEditor(withText)
  await openText()
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/html', `<p><b>one</b></p>${'<p>more</p>'.repeat(40)}`)
  document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  const box = document.querySelector<HTMLElement>('.qrn-kit-docx-shape-text')!
  await expect.poll(() => box.querySelector('.qrn-kit-docx-word-paste-options')).not.toBeNull()
  // The id is read from the `url("#…")` of the box's clip path. The attribute selector below finds
  // every element with that id, so a copy brought in by the paste would make the list longer than
  // one.
  const [, id] = /url\("#(.*)"\)/.exec(box.style.clipPath)!
  expect([...document.querySelectorAll(`[id="${id}"]`)].map(({ tagName }) => tagName)).toEqual(['clipPath'])
})

test('what is typed in a dark text box can be read', async () => {
  const ground = '<a:prstGeom prst="rect"/><a:solidFill><a:srgbClr val="000000"/></a:solidFill>'
  await openEditor(withText.replace('<a:prstGeom prst="rect"/>', ground))
  await openText()
  const text = page.getByRole('group', { name: 'Text of the shape' }).getByText('Hours')
  await expect.element(text).toHaveStyle({ color: 'rgb(255, 255, 255)' })
  // Also what stands lower than the box, over the page.
  const { backgroundImage, backgroundPosition } = getComputedStyle(document.querySelector('.qrn-kit-docx-shape-text')!)
  // The dark ground begins 100 pixels down, at the lower edge of the box, so that white text
  // running past it still has black behind it.
  expect([backgroundImage, backgroundPosition]).toEqual([expect.stringContaining('srgb 0 0 0'), '0px 100px'])
})

test('a long word is typed in a star as wide as it stands there afterwards', async () => {
  await openEditor(withText.replace('prst="rect"', 'prst="star5"'))
  await expect.poll(frame).not.toBeNull()
  await page.elementLocator(frame()).dblClick()
  await expect.element(page.getByRole('group', { name: 'Text of the shape' })).toBeVisible()
  // The padding is the room kept free beside the text. It has to shrink by more than 5 pixels when
  // the long word replaces "Hours".
  const side = () => parseFloat(getComputedStyle(document.querySelector('.qrn-kit-docx-shape-text')!).paddingLeft)
  const before = side()
  await userEvent.keyboard('{Control>}a{/Control}Hippopotamuses')
  await expect.poll(side).toBeLessThan(before - 5)
})

test('in an open text box steps go back by their time, whatever they changed', async () => {
  const editor = await openEditor(withText)
  const node = () => (editor.getDocument().blocks[0] as ParagraphBlock).children[0] as DrawingNode
  const state = () => `${node().elements[0]!.text} ${node().elements[0]!.fill}`
  await openText()
  await userEvent.keyboard('{End}a')
  // Waiting here makes sure the letter has reached the document before the fill changes, so the
  // two are separate steps in a known order.
  await expect.poll(state).toBe('Hoursa none')
  const { id: drawingId, elements } = node()
  const changes = { fill: '#FF0000' }
  // This change comes from outside the open text, between two typed letters. Undo has to weave
  // both kinds together: first "b" goes, then the fill, then "a".
  editor.dispatch({ type: 'drawing.element.update', drawingId, elementId: elements[0]!.id, changes })
  await userEvent.keyboard('b')
  await expect.poll(state).toBe('Hoursab #FF0000')
  for (const expected of ['Hoursa #FF0000', 'Hoursa none', 'Hours none']) {
    await userEvent.keyboard('{Control>}z{/Control}')
    await expect.poll(state).toBe(expected)
  }
  // After the steps back the caret stands behind "Hours" again and typing goes on there.
  await userEvent.keyboard('c')
  await expect.poll(state).toBe('Hoursc none')
})

test('a double click on the first word of a title takes the word, not the band behind it', async () => {
  // Behind the text and without wrapping, the band lies under the words, so the double click hits
  // both.
  const band = shape.replace('behindDoc="0"', 'behindDoc="1"').replace(/<wp:wrapSquare[^>]*>/, '<wp:wrapNone/>')
  const editor = await openEditor(band)
  await expect.poll(frame).not.toBeNull()
  await page.getByText('Text beside it').dblClick({ position: { x: 12, y: 8 } })
  await userEvent.keyboard('Words')
  await expect.poll(() => blockPlainText(editor.getDocument().blocks[0]!)).toContain('Words beside it')
  // Typing replaces the marked word; had the band been taken instead, the keys could have replaced
  // the drawing.
  expect(frame()).not.toBeNull()
})

test('a double click on a word in a drawing of several shapes opens it, and keys stay there afterwards', async () => {
  // `x` is in EMU, so 952500 puts a box 100 pixels to the right.
  const box = (id: number, x: number, text: string) =>
    `<wps:wsp><wps:cNvPr id="${id}" name="${text}"/><wps:cNvSpPr/><wps:spPr><a:xfrm><a:off x="${x}" y="0"/><a:ext cx="952500" cy="952500"/></a:xfrm>` +
    `<a:prstGeom prst="rect"/></wps:spPr><wps:txbx><w:txbxContent><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:txbxContent></wps:txbx><wps:bodyPr/></wps:wsp>`
  // An outline without fill or text over the whole group. It comes last and so lies on top, and
  // double clicks have to get through it to the words. In `texts` it is the `undefined`.
  const frameAbove =
    '<wps:wsp><wps:cNvPr id="4" name="Frame"/><wps:cNvSpPr/><wps:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="1905000" cy="952500"/></a:xfrm>' +
    '<a:prstGeom prst="rect"/><a:noFill/></wps:spPr><wps:bodyPr/></wps:wsp>'
  // The inner coordinates equal the outer ones, so the shapes in the group are not scaled.
  const size =
    '<a:off x="0" y="0"/><a:ext cx="1905000" cy="952500"/><a:chOff x="0" y="0"/><a:chExt cx="1905000" cy="952500"/>'
  const group = `<wpg:wgp><wpg:cNvGrpSpPr/><wpg:grpSpPr><a:xfrm>${size}</a:xfrm></wpg:grpSpPr>${box(2, 0, 'Roast')}${box(3, 952500, 'Pack')}${frameAbove}</wpg:wgp>`
  const editor = await openEditor(
    shape
      .replace(/<wps:wsp>.*<\/wps:wsp>/, group)
      .replace('wordprocessingShape', 'wordprocessingGroup')
      .replace('<wp:extent cx="952500"', '<wp:extent cx="1905000"'),
  )
  const paragraph = () => editor.getDocument().blocks[0] as ParagraphBlock
  const texts = () => (paragraph().children[0] as DrawingNode).elements.map(({ text }) => text)
  await expect.poll(frame).not.toBeNull()
  // 150 pixels across falls in the second box, which covers 100 to 200. The later click at 50
  // falls in the first, while the text of the second is still open.
  await page.elementLocator(frame()).dblClick({ position: { x: 150, y: 14 } })
  await userEvent.keyboard('Ship')
  await expect.poll(texts).toEqual(['Roast', 'Ship', undefined])
  await page.elementLocator(frame()).dblClick({ position: { x: 50, y: 14 }, force: true })
  await userEvent.keyboard('Brew')
  await expect.poll(texts).toEqual(['Brew', 'Ship', undefined])
  await userEvent.keyboard('{Escape}')
  const takesKeys = () => document.activeElement?.hasAttribute('data-ui-drawing-canvas')
  await expect.poll(takesKeys).toBe(true)
  // As after a choice from the ribbon.
  editor.focus()
  // Checked at once, without polling, as the focus must not leave the drawing even for a moment.
  expect(takesKeys()).toBe(true)
  // The id is one that the markup already gives to the first box. The paste must still add a
  // fourth shape and replace none.
  const pasted = {
    id: '2',
    kind: 'shape',
    shapeType: 'rect',
    x: 0,
    y: 0,
    width: 50,
    height: 50,
    text: 'Grind',
  } as const
  const clipboardData = new DataTransfer()
  const payload = { kind: 'office-drawing', version: 1, elements: [pasted] } as const
  clipboardData.setData(OFFICE_DRAWING_MIME_TYPE, serializeOfficeDrawingPayload(payload))
  document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await expect.poll(texts).toEqual(['Brew', 'Ship', undefined, 'Grind'])
  // Takes all shapes out of the drawing, while the drawing itself and the text beside it remain.
  await userEvent.keyboard('{Control>}a{/Control}{Delete}')
  await expect.poll(texts).toEqual([])
  expect(blockPlainText(paragraph())).toContain('Text beside it')
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => document.activeElement?.hasAttribute('data-ui-drawing-canvas')).toBe(false)
})

test('a line in a drawing follows the pointer that drags one of its ends', async () => {
  await openEditor(shape)
  await expect.poll(frame).not.toBeNull()
  await page.elementLocator(frame()).click()
  for (const name of ['Edit shapes', 'Connector']) await page.getByRole('button', { name }).first().click()
  await page.getByRole('menuitem', { name: 'Straight connector' }).click()
  const start = () => document.querySelector('[data-editor-connector-handle="start"]')!
  await expect.poll(start).not.toBeNull()
  const { left, top, width } = start().getBoundingClientRect()
  // The width serves for both directions, which takes the handle to be as high as it is wide.
  const [x, y] = [left + width / 2, top + width / 2]
  // Every event goes to whatever lies at the place of the press, looked up anew, while `clientY`
  // tells where the pointer is. The drag thus has to work by coordinates, not by the element under
  // the pointer.
  const send = (type: string, clientY: number) => {
    const place = { clientX: x, clientY, pointerId: 1, pointerType: 'mouse', button: 0 }
    document
      .elementFromPoint(x, y)!
      .dispatchEvent(new PointerEvent(type, { bubbles: true, cancelable: true, ...place }))
  }
  send('pointerdown', y)
  send('pointermove', y - 50)
  const heights = () =>
    [...document.querySelectorAll('.qrn-kit-ui-drawing-canvas__connector-path')]
      .filter((line) => line.checkVisibility({ opacityProperty: true, visibilityProperty: true }))
      .map((line) => Math.round(line.getBoundingClientRect().height / 10) * 10)
  // Only visible lines count, with heights rounded to 10 pixels so that the stroke's width does
  // not matter. A single 50 means that the line follows during the drag and that no second one is
  // seen beside it.
  await expect.poll(heights).toEqual([50])
  send('pointerup', y - 50)
  await expect.poll(heights).toEqual([50])
})
