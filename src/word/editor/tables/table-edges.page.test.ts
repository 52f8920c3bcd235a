/*
 * Drives the mouse over tables in a real browser and checks that the controls at their edges
 * neither block the text nor drift from the table. The tests cover clicks and drags near an edge,
 * handles after a change of layout, a protected form, dragged columns, and an object that fills
 * its cell. Since layout and controls settle later, most expectations are polled. The small table
 * at the top is shared by several tests.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { blockPlainText, type TableBlock } from '@/word/model'
import { openEditor } from '../editor.fixture'

/** A cell without margins, whose text ends at its edge, by a letter that is wide in every font. */
const table =
  '<w:tbl><w:tblPr><w:tblW w:w="4000" w:type="dxa"/><w:tblCellMar><w:left w:w="0" w:type="dxa"/><w:right w:w="0" w:type="dxa"/>' +
  '</w:tblCellMar></w:tblPr><w:tblGrid><w:gridCol w:w="4000"/></w:tblGrid><w:tr><w:tc><w:tcPr><w:tcW w:w="4000" w:type="dxa"/></w:tcPr>' +
  '<w:p><w:pPr><w:jc w:val="right"/></w:pPr><w:r><w:t>SHOW</w:t></w:r></w:p></w:tc></w:tr></w:tbl><w:p/>'

test('a click on the edge of a column goes into the text that ends there', async () => {
  const editor = await openEditor(table)
  const cell = () => document.querySelector<HTMLElement>('.qrn-kit-docx-word-page td')!
  await expect.poll(cell).not.toBeNull()
  // The controls appear on hover, so the edge can't be looked for before this.
  await userEvent.hover(cell())
  const edge = () => document.querySelector<HTMLElement>('.qrn-kit-docx-word-table-controls__column-edge')!
  await expect.poll(edge).not.toBeNull()
  // Aims one pixel into the column's edge, at half the height of the cell, where the right-aligned
  // word ends.
  await userEvent.click(edge(), { position: { x: 1, y: cell().offsetHeight / 2 } })
  await userEvent.keyboard('!')
  // The "!" behind the word shows that the press on the edge put the caret at the end of the text.
  await expect.poll(() => blockPlainText(editor.getDocument().blocks[0]!).trim()).toBe('SHOW!')
})

test('the words of a cell are marked up to the edge of their column', async () => {
  const editor = await openEditor(table)
  const cell = () => document.querySelector<HTMLElement>('.qrn-kit-docx-word-page td')!
  await expect.poll(cell).not.toBeNull()
  await userEvent.hover(cell())
  await expect.poll(() => document.querySelector('.qrn-kit-docx-word-table-controls__column-edge')).not.toBeNull()
  const y = cell().offsetHeight / 2
  // The cell is 4000 twentieths of a point wide, about 267 pixels. The drag starts at 150, left of
  // the right-aligned word, and ends on the last pixel of the cell.
  const positions = { sourcePosition: { x: 150, y }, targetPosition: { x: cell().offsetWidth - 1, y } }
  await userEvent.dragAndDrop(cell(), cell(), positions)
  await userEvent.keyboard('Go')
  // Typing replaces what is marked, so any letter missed by the drag would be left beside "Go".
  await expect.poll(() => blockPlainText(editor.getDocument().blocks[0]!).trim()).toBe('Go')
})

// At 2 pixels the caret has to land before the text, at 266 behind it; "Now: " then shows up at
// that end.
test.each([
  ['the column below it', 2, 'Now: See these months'],
  ['a new one at its end', 266, 'See these monthsNow: '],
])('a click into the line right above a table goes there, not to %s', async (_, x, expected) => {
  // No space after the paragraph, so that the line lies directly against the table and its column
  // handles.
  const tight = '<w:p><w:pPr><w:spacing w:after="0"/></w:pPr><w:r><w:t>See these months</w:t></w:r></w:p>'
  const editor = await openEditor(tight + table)
  const page = () => document.querySelector<HTMLElement>('.qrn-kit-docx-word-page')!
  await expect.poll(() => page()?.querySelector('td')).toBeTruthy()
  await userEvent.hover(page().querySelector('td')!)
  // The handles have to be there before the click, or nothing would be in its way and the test
  // would prove little.
  await expect.poll(() => document.querySelector('[data-word-table-select="column"]')).not.toBeNull()
  const line = page().querySelector('p')!
  await userEvent.click(line, { position: { x, y: line.offsetHeight / 2 } })
  await userEvent.keyboard('Now: ')
  await expect.poll(() => blockPlainText(editor.getDocument().blocks[0]!)).toBe(expected)
})

test('the handles of a table stay with it when its page gets another size, or the text above it another line', async () => {
  const editor = await openEditor(`<w:p><w:r><w:t>above</w:t></w:r></w:p>${table}`)
  // The selector is joined on without a blank: an empty one finds the page itself, while " td"
  // looks within it.
  const find = (selector: string) => document.querySelector<HTMLElement>(`.qrn-kit-docx-word-page${selector}`)!
  await expect.poll(() => find(' td')).not.toBeNull()
  await userEvent.hover(find(' td'))
  const handles = () => find(' .qrn-kit-docx-word-table-controls')
  await expect.poll(handles).not.toBeNull()
  const left = (element: Element) => Math.round(element.getBoundingClientRect().left)
  const before = left(find(' table'))
  // Moves the table by style alone, with no change of the document that could make the handles
  // follow.
  find('').style.paddingLeft = '300px'
  expect(left(find(' table'))).toBeGreaterThan(before)
  await expect.poll(() => left(handles())).toBe(left(find(' table')))
  const top = (element: Element) => Math.round(element.getBoundingClientRect().top)
  const first = top(find(' table'))
  // Splitting "above" after two letters makes two paragraphs, which pushes the table down by a
  // line.
  editor.dispatch({ type: 'paragraph.split', at: { blockId: editor.getDocument().blocks[0]!.id, offset: 2 } })
  await expect.poll(() => top(find(' table'))).toBeGreaterThan(first)
  await expect.poll(() => top(handles())).toBe(top(find(' table')))
})

test('who fills in the table of a protected form has no handles in the way', async () => {
  const field = '<w:sdt><w:sdtContent><w:r><w:t>SHOW</w:t></w:r></w:sdtContent></w:sdt>'
  const settings = '<w:documentProtection w:edit="forms" w:enforcement="1"/>'
  // The word now stands in a content control, the part of the text that can be filled in while the
  // forms protection is on.
  const editor = await openEditor({ body: table.replace('<w:r><w:t>SHOW</w:t></w:r>', field), settings })
  await page.getByText('SHOW').first().click()
  await userEvent.keyboard('{End}S')
  // Awaited first, because the missing controls prove something only after the click and the
  // typing have taken effect.
  await expect.poll(() => blockPlainText(editor.getDocument().blocks[0]!)).toBe('SHOWS')
  expect(document.querySelector('.qrn-kit-docx-word-table-controls')).toBeNull()
})

/**
 * Drags an edge sideways by a number of pixels, negative to the left. The press goes to the edge
 * itself, a little inside its corner; move and release go to the window.
 */
function pull(edge: Element, by: number) {
  const { x, y } = edge.getBoundingClientRect()
  const point = { clientX: x + 1, clientY: y + 5, button: 0, pointerId: 1, bubbles: true }
  edge.dispatchEvent(new PointerEvent('pointerdown', point))
  for (const type of ['pointermove', 'pointerup'])
    window.dispatchEvent(new PointerEvent(type, { ...point, clientX: point.clientX + by }))
}

test('columns are saved as wide as they are shown when one is dragged over the words of the next', async () => {
  const cell = (text: string) =>
    `<w:tc><w:tcPr><w:tcW w:w="1800" w:type="dxa"/></w:tcPr><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc>`
  // The second column holds the longest word, and its neighbour on the left is the one pulled over
  // it.
  const cells = ['Covers', 'Refrigerators', 'Lamps', 'Windows'].map(cell).join('')
  const editor = await openEditor(
    `<w:tbl><w:tblPr><w:tblW w:w="7200" w:type="dxa"/></w:tblPr><w:tblGrid>${'<w:gridCol w:w="1800"/>'.repeat(4)}</w:tblGrid><w:tr>${cells}</w:tr></w:tbl><w:p/>`,
  )
  const shown = () =>
    [...document.querySelectorAll<HTMLElement>('.qrn-kit-docx-word-page td')].map((td) => td.offsetWidth)
  await expect.poll(() => shown().length).toBe(4)
  await userEvent.hover(document.querySelector('.qrn-kit-docx-word-page td')!)
  const edge = () => document.querySelector<HTMLElement>('.qrn-kit-docx-word-table-controls__column-edge')!
  await expect.poll(edge).not.toBeNull()
  const [before] = shown()
  pull(edge(), 90)
  // Only a clear growth is asked for, not the full 90 pixels, as the words of the next column
  // limit what can be shown.
  await expect.poll(() => shown()[0]).toBeGreaterThan(before! + 20)
  // Saved widths are in points and are turned into pixels: "90pt" gives 120.
  const saved = () =>
    (editor.getDocument().blocks[0] as TableBlock).columns!.map(({ width }) => parseFloat(String(width)) / 0.75)
  // The largest gap of all columns counts, so one wrong column can't hide behind the others.
  const difference = () => Math.max(...saved().map((width, index) => Math.abs(width - shown()[index]!)))
  expect(difference()).toBeLessThan(3)
  // The whole table gets too narrow for its last word.
  const [, , , last] = shown()
  // The last handle is the right edge of the table, so this narrows the fourth column and the
  // table with it.
  pull([...document.querySelectorAll('.qrn-kit-docx-word-table-controls__column-edge')].at(-1)!, -100)
  await expect.poll(() => shown()[3]).toBeLessThan(last! - 20)
  await expect.poll(difference).toBeLessThan(3)
})

test('a column that was dragged can be dragged on, in a table far from the caret', async () => {
  const row = `<w:tr>${'<w:tc><w:tcPr><w:tcW w:w="2000" w:type="dxa"/></w:tcPr><w:p/></w:tc>'.repeat(3)}</w:tr>`
  const grid = `<w:tblGrid>${'<w:gridCol w:w="2000"/>'.repeat(3)}</w:tblGrid>`
  // The 150 paragraphs put the table many pages below the caret, which is set in the first of
  // them.
  await openEditor(
    `${'<w:p><w:r><w:t>above</w:t></w:r></w:p>'.repeat(150)}<w:tbl><w:tblPr><w:tblW w:w="6000" w:type="dxa"/></w:tblPr>${grid}${row}</w:tbl><w:p/>`,
  )
  await page.getByText('above').first().click()
  const root = document.querySelector('.qrn-kit-docx-word-canvas')!
  root.dispatchEvent(new WheelEvent('wheel', { bubbles: true }))
  // Scrolls to the end without moving the caret; the table's cells are awaited after it.
  root.scrollTop = root.scrollHeight
  const cell = () => document.querySelector<HTMLElement>('.qrn-kit-docx-word-page td')!
  await expect.poll(cell).not.toBeNull()
  await userEvent.hover(cell())
  const edge = () => document.querySelector<HTMLElement>('.qrn-kit-docx-word-table-controls__column-edge')!
  // How far the handle lies from the right side of its cell. It is measured before dragging and
  // has to stay the same.
  const fromCell = () => Math.abs(edge().getBoundingClientRect().left - cell().getBoundingClientRect().right)
  await expect.poll(edge).not.toBeNull()
  const [{ scrollTop }, before, beside] = [root, cell().offsetWidth, fromCell()]
  // Both are goals for the cell's width. The second pull starts from the width reached, so it
  // moves only about 20 pixels.
  for (const width of [before + 40, before + 60]) {
    pull(edge(), width - cell().offsetWidth)
    await expect.poll(() => Math.abs(cell().offsetWidth - width)).toBeLessThan(3)
    await expect.poll(fromCell).toBeCloseTo(beside, 0)
  }
  // Dragging must not scroll back to the caret, far above.
  expect(root.scrollTop).toBe(scrollTop)
  const { offsetWidth } = cell().closest('table')!
  // Pulling the last edge 50 pixels to the left has to make the whole table that much narrower.
  pull([...document.querySelectorAll('.qrn-kit-docx-word-table-controls__column-edge')].at(-1)!, -50)
  await expect.poll(() => Math.abs(offsetWidth - 50 - cell().closest('table')!.offsetWidth)).toBeLessThan(3)
})

test('an object that fills its cell has its handles over the edges of the table', async () => {
  // A red box of 1000000 by 600000 EMU, which at 9525 to a pixel is about 105 by 63. Right-aligned
  // in a cell without side margins, it reaches the table's right edge.
  const box =
    '<w:r><w:drawing><wp:inline><wp:extent cx="1000000" cy="600000"/><wp:docPr id="1" name="Box"/><a:graphic><a:graphicData ' +
    'uri="http://schemas.microsoft.com/office/word/2010/wordprocessingShape"><wps:wsp><wps:cNvSpPr/><wps:spPr><a:xfrm><a:off x="0" y="0"/>' +
    '<a:ext cx="1000000" cy="600000"/></a:xfrm><a:prstGeom prst="rect"/><a:solidFill><a:srgbClr val="FF0000"/></a:solidFill></wps:spPr>' +
    '<wps:bodyPr/></wps:wsp></a:graphicData></a:graphic></wp:inline></w:drawing></w:r>'
  await openEditor(table.replace('<w:r><w:t>SHOW</w:t></w:r>', box))
  const find = (selector: string) => document.querySelector<HTMLElement>(`.qrn-kit-docx-word-page ${selector}`)!
  await expect.poll(() => find('td .qrn-kit-docx-word-inline--drawing')).not.toBeNull()
  const press = async () => {
    await userEvent.click(find('td .qrn-kit-docx-word-inline--drawing'), { force: true })
    // The short timeout makes a press without effect fail early, so that it can be tried once
    // more.
    await expect.poll(() => find('.qrn-kit-docx-word-picture-handle'), { timeout: 1000 }).not.toBeNull()
  }
  // The first press can come before the page has come to rest.
  await press().catch(press)
  await expect.poll(() => find('.qrn-kit-docx-word-table-controls__row-edge')).not.toBeNull()
  const isOnTop = (side: string) => {
    const handle = find(`.qrn-kit-docx-word-picture-handle.is-${side}`)
    // A missing handle gets an empty rectangle, so nothing throws; the null check below then makes
    // the answer false and the poll goes on.
    const { left, top, width, height } = handle?.getBoundingClientRect() ?? new DOMRect()
    return handle !== null && document.elementFromPoint(left + width / 2, top + height / 2) === handle
  }
  // Top, right and the corner between them are the sides where the object meets the table's edges.
  await expect.poll(() => ['n', 'e', 'ne'].map(isOnTop)).toEqual([true, true, true])
})
