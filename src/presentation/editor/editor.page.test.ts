/*
 * Mounts the whole editor in a real browser, works it with clicks, keys and made-up events, and
 * checks the model that comes of it. `open` gives most tests a small deck whose first title says
 * "Harbour", waits until it can be worked on, and registers how to take it away again. Keys go to
 * whatever has the focus, so the order of clicks and keys within a test matters. The model and the
 * page follow input with a delay, which is why most checks poll and read the document afresh
 * through small functions. What a test leaves behind is collected in one list, emptied after each
 * test or earlier by the test itself.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeAll, expect, test, vi } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { registerFileDelivery } from '@/core/host'
import { type DocumentVersion, RecoveryStore, type VersionAdapter } from '@/core/recovery'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { newChartMarkup } from '@/graphics/charts'
import { OFFICE_DRAWING_MIME_TYPE } from '@/graphics/payloads'
import { createZipEntry, readZip, toDataUrl, writeZip } from '@/ooxml'
import { createEditorI18n } from '@/ui/base'
import type { Command } from '@/ui/commands'
import { UiImageFormatRibbonGroups } from '@/ui/tools'
import { paragraphText, type PptxElement, type PptxSlide, type PptxTableElement } from '../model'
import { DECK_COMMANDS } from './commands'
import { PPTX_ELEMENT_CLIPBOARD_MIME } from './commands/clipboard'
import { pictureSize } from './commands/insert-commands'
import { drawnRowHeights } from './commands/office-drawing'
import type { PresentationEditor } from './editor-context'
import PptxEditor from './PptxEditor.vue'
import { STEP_PAUSE } from './text/text-editing'
import { editorTexts } from './texts'

// What editors load when they need it takes long the first time, which is no test's fault.
beforeAll(async () => {
  // Clicks at a place find the page by it. By its text they don't, where that changes meanwhile.
  document.body.dataset.testid = 'page'
  // Besides two parts that load on demand, a whole editor is opened once. It has to go at once:
  // `afterEach` would take it away only after the first test, which would then find two editors on
  // the page.
  await Promise.all([import('./panels/EquationDialog.vue'), import('./dock/VersionsPanel.vue'), open()])
  cleanUp()
})

/**
 * Shared by all tests here. Whoever mounts something or replaces something global pushes the way
 * back.
 */
const cleanups: (() => void)[] = []
/**
 * `splice(0)` empties the list before the first entry runs, so a second call has nothing left to
 * do. That lets a test call this halfway, to end its editor early, with `afterEach` still to come.
 */
const cleanUp = () => cleanups.splice(0).forEach((clean) => clean())
afterEach(cleanUp)

/**
 * Given props are spread last, so a `source` among them takes the place of the prepared deck.
 * `text` and `runs` are then about that other file: `text` finds nothing unless it says "Harbour"
 * somewhere, and `runs` reads whatever element comes first.
 */
async function open(props = {}) {
  const deck = Deck.create()
  const [title] = deck.model.slides[0]!.elements
  deck.run({ type: 'rewriteSlideText', slideId: '256', elementId: title!.id, text: 'Harbour' })
  await page.viewport(1280, 800)
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '800px'
  const wrapper = mount(PptxEditor, {
    attachTo: host,
    props: { source: deck.kernel.save(), fileName: 'harbour.pptx', ...props },
  })
  // They run in this order: the editor is unmounted while its host is still in the page, and the
  // host goes after it.
  cleanups.push(
    () => wrapper.unmount(),
    () => host.remove(),
  )
  // A locator looks its element up at each use, so it may be made before the deck is there, and it
  // goes on working when the slide is drawn anew.
  const text = page.getByRole('application').getByText('Harbour').last()
  // Sixty seconds, in milliseconds, for whatever still has to load. Fonts are awaited after that,
  // because places and widths of letters change when they arrive.
  await vi.waitFor(() => expect(wrapper.vm.ready()).toBe(true), 60_000)
  await document.fonts.ready
  // Reads the document at each call, as commands may put a new one in its place. It is the first
  // element in the order of the slide, so after a change of that order it is another one.
  const first = (): PptxElement => wrapper.vm.getDocument()!.slides[0]!.elements[0]!
  // Covers the first paragraph alone. An element that isn't a text gives an empty list, so that a
  // poll goes on instead of failing with an error.
  const runs = () => {
    const element = first()
    return element.type === 'text' ? element.paragraphs[0]!.runs : []
  }
  return { wrapper, text, runs }
}
/**
 * Without `exact`, a name matches as a part of others too: "Insert" would also find "Insert
 * below", and "Save" also "Save version".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })

test('a damaged file that opened mended can be saved, but is no work to be kept for a crash', async () => {
  // The theme loses its last 200 bytes, so its markup breaks off in the middle. The other parts go
  // into the new archive as they are.
  const parts = [...readZip(Deck.create().kernel.save()).values()].map((one) =>
    one.name.includes('theme1') ? createZipEntry(one.name, one.bytes().slice(0, -200)) : one,
  )
  // A database name of its own keeps this test's entries apart from those of other tests, which
  // use the same file name.
  const recoveryStore = new RecoveryStore({ databaseName: 'mended-deck' })
  const keeping = { recoveryStore, recoveryEnabled: true, recoveryDebounceMs: 0 }
  const { wrapper } = await open({ source: writeZip(parts), ...keeping })
  await expect.element(button('Save').first()).toBeEnabled()
  const kept = () => recoveryStore.get('harbour.pptx', 'pptx')
  // That nothing is kept can't be polled for, since it is true from the start. Half a second is
  // ample time for a store that waits 0 ms before it writes.
  await new Promise((resolve) => setTimeout(resolve, 500))
  expect(await kept()).toBeUndefined()
  // The counterpart: a real change does reach the store. Without this step, the empty result above
  // could also come from a store that isn't connected at all.
  wrapper.vm.run([{ type: 'createSlide' }])
  await expect.poll(kept).toBeDefined()
  // The database outlives the page's editor, so the entry is taken out for the next run.
  await wrapper.vm.forgetUnsavedWork()
})

// The first editor is unmounted without saving, which stands for the crash. The second one gets
// the same store and the same file name, and by these it finds what was kept.
test('a comment that was typed and not sent comes back after a crash', async () => {
  const recoveryStore = new RecoveryStore({ databaseName: 'commented-deck' })
  const keeping = { recoveryStore, recoveryEnabled: true, recoveryDebounceMs: 0 }
  const field = page.getByRole('textbox', { name: 'New comment' })
  const first = await open(keeping)
  first.wrapper.vm.openCommentsPanel()
  await field.click()
  await userEvent.keyboard('Which pier?')
  // The words have to be in the store before the editor goes. Turning the whole record into JSON
  // spares the test from knowing where in it a comment's draft is kept.
  await expect.poll(async () => JSON.stringify(await recoveryStore.get('harbour.pptx', 'pptx'))).toContain('pier?')
  cleanUp()
  // `field` is a locator and so means the text box of this second editor from here on.
  const second = await open(keeping)
  await page.getByRole('button', { name: 'Restore' }).click()
  await expect.element(page.getByText('“Which pier?”')).toBeVisible()
  second.wrapper.vm.openCommentsPanel()
  await expect.element(field).toHaveValue('Which pier?')
  // Once it is given up, nothing is left to keep.
  await field.clear()
  // Also waits until the store is empty, so that another run of this test doesn't begin with an
  // offer to restore.
  await second.wrapper.vm.forgetUnsavedWork()
})

test('an equation comes to the caret, and typing goes on behind it', async () => {
  const { text, runs } = await open()
  await text.click()
  // `{End}` and the blank behind it put the caret after "Harbour ". The dialog then takes the
  // focus away, so the place has to outlast that.
  await userEvent.keyboard('{End} ')
  await page.getByRole('tab', { name: 'Insert' }).click()
  await button('Equation').click()
  await page.getByRole('textbox', { name: 'Equation' }).fill('x^2')
  await button('Insert').click()
  // No click in between: the caret must be back in the text by itself, behind the equation.
  await userEvent.keyboard(' is full')
  // Brackets mark runs that are equations. The three entries show that the equation is a run of
  // its own and that the words typed next didn't become part of it.
  await expect
    .poll(() => runs().map(({ text: own, math }) => (math ? `[${own}]` : own)))
    .toEqual(['Harbour ', '[x^{2}]', ' is full'])
})

test('a new table is typed in cell by cell, and leaves as a whole', async () => {
  const { wrapper } = await open()
  const tables = () =>
    wrapper.vm.getDocument()!.slides[0]!.elements.flatMap((one) => (one.type === 'table' ? [one.rows] : []))
  await page.getByRole('tab', { name: 'Insert' }).click()
  await button('Table').click()
  await page.getByLabelText('2 × 2 table', { exact: true }).click()
  // `{Shift>}` holds a key and `{/Shift}` lets it go. "Id" is selected back to its start, then
  // ArrowUp leads to the end of "Shi" and "p" makes it "Ship". ArrowDown leads back behind "Id",
  // so "a" makes "Ida". Had the selection lasted, "a" would have replaced the word.
  await userEvent.keyboard('Shi{Tab}Crew{Tab}Id{Shift>}{Home}{/Shift}{ArrowUp}p{ArrowDown}a{Escape}')
  // One flat list for each table, row after row. Without any table the result is `[]`, which
  // differs from a table with empty cells.
  const texts = () =>
    tables().map((rows) => rows.flatMap(({ cells }) => cells.map(({ text }) => text.map(paragraphText).join())))
  await expect.poll(texts).toEqual([['Ship', 'Crew', 'Ida', '']])
  // While a cell of another row is typed in.
  await userEvent.keyboard('{Enter}')
  await page.getByRole('button', { name: /^Select row 1/ }).click()
  await userEvent.keyboard('{Control>}i{/Control}')
  // Looks at the first run of a cell's first paragraph. An empty cell without runs gives false,
  // not undefined, so that the rows can be compared as they are.
  const slanted = () => tables()[0]!.map(({ cells }) => cells.map(({ text }) => text[0]?.runs[0]?.italic === true))
  await expect.poll(slanted).toEqual([
    [true, true],
    [false, false],
  ])
  // Shift extends the choice from the first row to the second, 2 × 2 cells. The plain click after
  // it brings the choice back to one row before the alignment is set.
  await page.getByRole('button', { name: /^Select row 2/ }).click({ modifiers: ['Shift'] })
  await expect.poll(() => page.getByText('2 × 2 cells selected').query()).toBeTruthy()
  await page.getByRole('button', { name: /^Select row 1/ }).click()
  // Wide enough for all buttons of the ribbon.
  await page.viewport(1900, 800)
  await page.getByRole('tab', { name: 'Home' }).click()
  await button('Align middle').click()
  await expect.element(button('Align middle')).toHaveAttribute('aria-pressed', 'true')
  // A line that isn't dragged leads into the cell there.
  const line = document.querySelector('.qrn-kit-pptx-track[data-axis="y"]')!
  // Twelve pixels before the right end of the line lies the second column, so the "s" goes to
  // "Crew". The same line is pressed again below, just left of its middle, and there it leads to
  // "Ship".
  await page.elementLocator(line).click({ position: { x: line.getBoundingClientRect().width - 12, y: 1 } })
  await userEvent.keyboard('s')
  await expect.poll(texts).toEqual([['Ship', 'Crews', 'Ida', '']])
  // Also while another cell is typed in.
  await page.elementLocator(line).click({ position: { x: line.getBoundingClientRect().width / 2 - 12, y: 1 } })
  await userEvent.keyboard('s')
  await expect.poll(texts).toEqual([['Ships', 'Crews', 'Ida', '']])
  // A new row is chosen, so that typing replaces nothing.
  await userEvent.keyboard('{Escape}')
  await page.getByRole('tab', { name: 'Table' }).click()
  // The caret is in the first row, so the new row comes between "Ships" and "Ida". "Jib" then goes
  // into its first cell without a click.
  await button('Insert below').click()
  await userEvent.keyboard('Jib')
  await expect.poll(texts).toEqual([['Ships', 'Crews', 'Jib', '', 'Ida', '']])
  // The caret goes along.
  await button('Insert below').click()
  await userEvent.keyboard('Log')
  await expect.poll(texts).toEqual([['Ships', 'Crews', 'Jib', '', 'Log', '', 'Ida', '']])
  // From one cell to all, and with the next Escape to the table.
  await userEvent.keyboard('{Escape}{Control>}a{/Control}{Control>}i{/Control}')
  await expect.poll(() => slanted().flat()).toEqual(Array(8).fill(false))
  // The next Escape goes from the cells to the table. Delete with cells chosen would leave a table
  // behind, and `texts` wouldn't be empty.
  await userEvent.keyboard('{Escape}{Delete}')
  await expect.poll(texts).toEqual([])
})

test('one types on in the last cell after a row too many is taken back', async () => {
  const { wrapper } = await open()
  await page.getByRole('tab', { name: 'Insert' }).click()
  await button('Table').click()
  await page.getByLabelText('2 × 1 table', { exact: true }).click()
  // The second Tab is pressed in the last cell of a table with one row. There is no next cell, so
  // it adds a row, which is the row too many.
  await userEvent.keyboard('Ship{Tab}Crew{Tab}')
  const texts = () => {
    const table = wrapper.vm.getDocument()!.slides[0]!.elements.find(({ type }) => type === 'table')
    return (
      table?.type === 'table' && table.rows.map(({ cells }) => cells.map(({ text }) => text.map(paragraphText).join()))
    )
  }
  await expect.poll(texts).toHaveLength(2)
  // Undo takes the added row with the caret in it. The "s" must land behind "Crew", where the
  // caret was before that Tab.
  await userEvent.keyboard('{Control>}z{/Control}s')
  await expect.poll(texts).toEqual([['Ship', 'Crews']])
})

test('while one fills a table, no application hides it or puts a column where one types next', async () => {
  const { wrapper } = await open()
  await page.getByRole('tab', { name: 'Insert' }).click()
  await button('Table').click()
  await page.getByLabelText('2 × 1 table', { exact: true }).click()
  await userEvent.keyboard('Ship')
  const { id: elementId } = wrapper.vm.getDocument()!.slides[0]!.elements.find(({ type }) => type === 'table')!
  // The revision is read at the moment of the call. One that was read before the typing would be
  // out of date, and the command could be turned down for that instead of for the person who
  // types.
  const run = (command: { readonly type: string }) => {
    const { api } = wrapper.vm
    return api!.executeCommands([{ slideId: '256', ...command }], { baseRevision: wrapper.vm.getRevision() })
  }
  const insert = (index: number) => run({ type: 'insertTableColumns', elementId, index } as never)
  const hide = () => run({ type: 'updateElementVisibility', elementIds: [elementId], hidden: true } as never)
  // "Ship" stands in column 0 and one goes on in column 1. A column put in at index 1 would come
  // just between them, and hiding would take the table from sight. Both are refused with the
  // reason `PersonIsWriting`.
  for (const take of [() => insert(1), hide]) {
    await expect(take()).rejects.toMatchObject({ details: { reason: 'PersonIsWriting' } })
  }
  // A column before the one in use is let through, even while somebody types. The refusal is thus
  // about the place, not about the table as a whole.
  await insert(0)
})

// The application writes through the API, without anybody typing and so without the editor's text
// field. The height still has to be worked out from the text.
test('a box in which an application writes is as high as its text', async () => {
  const { wrapper } = await open()
  const write = (...commands: { readonly type: string }[]) =>
    wrapper.vm.api!.executeCommands(commands, { baseRevision: wrapper.vm.getRevision() })
  const found = () => wrapper.vm.getDocument()!.slides[0]!.elements.find(({ id }) => id === 'box')
  // The id is given by the caller, so that the box can be found again after each command.
  const box = { type: 'addTextBox', slideId: '256', id: 'box', text: 'Oak', width: 200 }
  await write(box as never)
  const { height } = found()!
  // Nine times 21 characters are 189, far more than a line of 200 holds. The box must become over
  // three times as high as with "Oak".
  const text = 'Oak and ash and elm. '.repeat(9)
  await write({ type: 'rewriteSlideText', slideId: '256', elementId: 'box', text } as never)
  expect(found()!.height).toBeGreaterThan(3 * height)
  // Text and height go back with a single undo. If the new height were a step of its own, the box
  // would still have its long text here.
  wrapper.vm.api!.undo()
  expect(found()!.height).toBe(height)
})

test('no application deletes a chart while its data stand in a dialog', async () => {
  const { wrapper } = await open()
  // The chart's markup is made from one series with one value, which is all that the dialog needs
  // to open.
  const chartXml = newChartMarkup({ series: [{ name: 'Girth', values: [2] }] })
  const elements = [
    { id: 'a', type: 'chart' as const, name: 'Girths', x: 80, y: 300, width: 400, height: 200, chartXml },
  ]
  wrapper.vm.run([{ type: 'pasteElements', slideId: '256', elements }])
  // Found by its kind and not by the id "a", because pasting may give an element another one.
  const element = wrapper.vm.getDocument()!.slides[0]!.elements.find(({ type }) => type === 'chart')!
  // The same command is sent twice, once while the dialog is open and once after Cancel. The
  // second call has to succeed, which shows that the dialog gives the chart free again.
  const take = () => {
    const command = { type: 'deleteSelection', slideId: '256', elementIds: [element.id] }
    return wrapper.vm.api!.executeCommands([command], { baseRevision: wrapper.vm.getRevision() })
  }
  await page.getByRole('application').getByLabelText('Girths').last().dblClick({ force: true })
  await expect.element(page.getByRole('dialog', { name: 'Chart data' })).toBeVisible()
  await expect(take()).rejects.toMatchObject({ details: { reason: 'PersonIsWriting' } })
  await button('Cancel').click()
  await take()
})

// Typing is interrupted by a command that changes the package and not the slide. If the editor
// lost track of which text is being written, " ash" would be missing or end up somewhere else.
test('one goes on in the same text when an application writes a file, which gives it another name', async () => {
  const { wrapper, text } = await open()
  const run = (...commands: { readonly type: string }[]) =>
    wrapper.vm.api!.executeCommands(commands, { baseRevision: wrapper.vm.getRevision() })
  const box = { type: 'addTextBox', slideId: 'prices', id: 'box', text: 'Oak', x: 100, y: 100 }
  await text.click()
  await userEvent.keyboard('{Escape}')
  // Both commands go in one call, as the box needs the slide that is created before it. The deck
  // has two slides, so "prices" becomes the third, which is pressed next.
  await run({ type: 'createSlide', id: 'prices' } as never, box as never)
  await page.getByRole('button', { name: /^Slide 3/ }).click()
  await page.getByRole('application').getByText('Oak').last().click()
  await userEvent.keyboard('{End} and')
  await run({ type: 'package.file.add', path: 'docProps/note.xml', content: '<note/>' } as never)
  await userEvent.keyboard(' ash')
  // Lists the paragraphs slide by slide, so that the check sees not just that the words exist but
  // on which slide they are.
  const words = () =>
    wrapper.vm
      .getDocument()!
      .slides.map(({ elements }) =>
        elements.flatMap((one) => (one.type === 'text' ? one.paragraphs.map(paragraphText) : [])),
      )
  await expect.poll(() => words()[2]).toContain('Oak and ash')
  // The first text was typed in before and left with Escape. It must not have taken any of the
  // later letters.
  expect(words()[0]).toContain('Harbour')
})

test('a look chosen for the next letters stays while an application changes the words before them', async () => {
  const { wrapper, text, runs } = await open()
  await text.click()
  // With nothing selected, Ctrl+B changes no letters. The editor has to remember it for those that
  // come next.
  await userEvent.keyboard('{End}{Control>}b{/Control}')
  // The replacement makes the text longer before the caret, from 7 to 15 letters and blanks. A
  // remembered look tied to a bare offset would belong to another place now.
  const replace = { type: 'replaceText', query: 'Harbour', replacement: 'The old harbour' }
  await wrapper.vm.api!.executeCommands([replace], { baseRevision: wrapper.vm.getRevision() })
  await userEvent.keyboard(' wall')
  // Keeps the bold runs alone. `[' wall']` says at once that the new letters are bold and that the
  // replaced ones aren't.
  const bold = () => runs().flatMap((run) => (run.bold ? [run.text] : []))
  await expect.poll(bold).toEqual([' wall'])
})

test('Tab before a title moves its words, and makes no small point of it', async () => {
  const { wrapper, text } = await open()
  await text.click()
  await userEvent.keyboard('{Home}{Tab}')
  // Text, level and bullet together: a tab character has gone into the words, while level and
  // bullet are still undefined, as in a line that was never made a point.
  const words = () => {
    const [now] = wrapper.vm.getDocument()!.slides[0]!.elements
    return now?.type === 'text' && now.paragraphs.map((one) => [paragraphText(one), one.level, one.bullet])
  }
  await expect.poll(words).toEqual([['\tHarbour', undefined, undefined]])
})

test('letters of several sizes each grow by a step, and go back together', async () => {
  const { wrapper, text, runs } = await open()
  const [slide] = wrapper.vm.getDocument()!.slides
  // Offsets count from 0, and the end is the first one left out: 0 to 4 is "Harb", 4 to 7 is
  // "our".
  const style = (startOffset: number, endOffset: number, fontSize: number) => ({
    type: 'updateTextRangeStyle' as const,
    slideId: slide!.id,
    elementId: slide!.elements[0]!.id,
    ranges: [{ paragraphIndex: 0, startOffset, endOffset }],
    fontSize,
  })
  wrapper.vm.run([style(0, 4, 12), style(4, 7, 40)])
  const sizes = () => runs().map(({ text: own, fontSize }) => `${own} ${fontSize}`)
  await text.click()
  // Escape goes from the caret to the text as an object, so the button applies to its whole text.
  await userEvent.keyboard('{Escape}')
  await button('Increase font size').click()
  // 12 becomes 14 and 40 becomes 44, so the step depends on the size that a run has. One common
  // size for both would lose the difference, and one undo brings both back.
  await expect.poll(sizes).toEqual(['Harb 14', 'our 44'])
  await userEvent.keyboard('{Control>}z{/Control}')
  await expect.poll(sizes).toEqual(['Harb 12', 'our 40'])
})

test('an arrow begins at the side of what is selected, and leaves in one step', async () => {
  const { wrapper, text } = await open()
  await text.click()
  await userEvent.keyboard('{Escape}')
  const stage = page.getByRole('application')
  // Positions for `dragAndDrop` count from the corner of the stage, while rectangles count from
  // that of the window. The stage's corner is therefore subtracted below.
  const room = stage.element().getBoundingClientRect()
  const frame = document.querySelector('.qrn-kit-ui-selection-overlay')!.getBoundingClientRect()
  await page.getByRole('tab', { name: 'Insert' }).click()
  await button('Shapes').click()
  await button('Arrow').click()
  // The middle of the right side of the selection frame, where the arrow should take hold. It is
  // drawn straight up from there to 20 pixels below the upper edge of the stage.
  const sourcePosition = { x: frame.right - room.left, y: frame.top + frame.height / 2 - room.top }
  await userEvent.dragAndDrop(stage, stage, { sourcePosition, targetPosition: { x: sourcePosition.x, y: 20 } })
  const title = wrapper.vm.getDocument()!.slides[0]!.elements[0]!
  // One pair for each connector: what its start holds on to, and what is at its tail end. An
  // undefined id means that the start is free.
  const lines = () =>
    wrapper.vm
      .getDocument()!
      .slides[0]!.elements.flatMap((one) =>
        one.type === 'shape' && one.connector ? [[one.connector.start.elementId, one.line?.tailEnd?.type]] : [],
      )
  await expect.poll(lines).toEqual([[title.id, 'triangle']])
  // What comes back is selected alone, without the arrow that holds on to it again.
  await text.click()
  // Deleting the title and undoing that leaves the title selected. The connector has its start on
  // the title again, but isn't selected with it.
  await userEvent.keyboard('{Escape}{Delete}{Control>}z{/Control}')
  await expect.poll(lines).toEqual([[title.id, 'triangle']])
  // So this Delete takes the title alone. The arrow stays, with a free start.
  await userEvent.keyboard('{Delete}')
  await expect.poll(lines).toEqual([[undefined, 'triangle']])
  // The first undo brings the title back, the second takes the arrow away. If drawing it had been
  // several steps, something of it would still be there.
  await userEvent.keyboard('{Control>}zz{/Control}')
  await expect.poll(lines).toEqual([])
})

test('the keys for objects mean slides in their list, and letters while one types', async () => {
  const { wrapper, text, runs } = await open()
  // The size can be missing from the run. 0 then stands in for it, so that the comparison with
  // `toBeGreaterThan` still has a number.
  const size = runs()[0]?.fontSize ?? 0
  await text.click()
  // Ctrl is held for both keys: "a" selects the letters, "]" makes them larger. With the focus in
  // the list of slides below, Ctrl+D means a slide instead.
  await userEvent.keyboard('{Control>}a]{/Control}')
  await expect.poll(() => runs()[0]?.fontSize).toBeGreaterThan(size)
  await userEvent.keyboard('{Escape}')
  await page.getByRole('navigation', { name: 'Slides' }).getByRole('button', { name: 'Slide 1' }).click()
  await userEvent.keyboard('{Control>}d{/Control}')
  const shapes = () => wrapper.vm.getDocument()!.slides.map(({ elements }) => elements.length)
  // The copy comes right behind its original: two elements, two in the copy, none on the slide
  // that was second before.
  await expect.poll(shapes).toEqual([2, 2, 0])
})

// Works without an editor. The catalog is filled with what is registered up front, and each text
// of each command is looked up once, while a callback notes the keys that aren't there.
test('commands have their texts before any panel is open', () => {
  const missing: string[] = []
  const i18n = createEditorI18n({ onMissingKey: (key) => missing.push(key) })
  i18n.registerCatalogs(editorTexts)
  for (const { text, fullText, hint } of Object.values<Command<PresentationEditor>>(DECK_COMMANDS)) {
    // Fields can be left out or be something other than a key, so only strings are looked up.
    for (const key of [text, fullText, hint]) if (typeof key === 'string') i18n.t(key)
  }
  // The others belong to buttons that all editors share.
  expect(missing.filter((key) => key.startsWith('pptx.'))).toEqual([])
})

test('another effect reaches all selected objects, and leaves with all of them', async () => {
  const { wrapper, text } = await open()
  // A slide without animations may have no list at all. `?? []` makes both cases the same, which
  // the last check of this test relies on.
  const presets = () => wrapper.vm.getDocument()!.slides[0]!.animations?.map(({ presetId }) => presetId) ?? []
  await text.click()
  // The first Escape leaves the typing, the second the selection. Ctrl+A then takes the objects of
  // the slide; while one types, it would take letters.
  await userEvent.keyboard('{Escape}{Escape}{Control>}a{/Control}')
  await page.getByRole('tab', { name: 'Animations' }).click()
  await button('Fade').click()
  // Both objects get the effect with id 10. Wipe then gives `[22, 22]` and not four entries, so it
  // replaces what was there instead of adding to it.
  await expect.poll(presets).toEqual([10, 10])
  await button('Wipe').click()
  await expect.poll(presets).toEqual([22, 22])
  // The search is limited to the ribbon, as a panel beside the slide may have a field of the same
  // name.
  const duration = page.getByRole('tabpanel', { name: 'Ribbon' }).getByLabelText('Duration (s)')
  await expect.element(duration).toBeEnabled()
  await button('Appear').click()
  // An object that simply appears takes no time, so there is no duration to set. The field was
  // usable with Wipe just before.
  await expect.element(duration).toBeDisabled()
  await page.getByRole('tabpanel', { name: 'Ribbon' }).getByRole('button', { name: 'Remove animation' }).click()
  await expect.poll(presets).toEqual([])
})

test('Delete takes what was pressed in a panel, not what is selected on the slide', async () => {
  const { wrapper, text } = await open()
  const slide = () => wrapper.vm.getDocument()!.slides[0]!
  // Counted before anything is done and compared at the very end. Twice Delete is pressed while
  // the slide has objects that it could hit by mistake.
  const { length } = slide().elements
  await text.click()
  await userEvent.keyboard('{Escape}')
  await page.getByRole('tab', { name: 'Animations' }).click()
  await button('Fade').click()
  // The press on the entry in the list moves the meaning of Delete to the animation, although the
  // title is still the object that it belongs to.
  await page.getByRole('list', { name: 'Animations in the order in which they play' }).getByText('On click').click()
  await userEvent.keyboard('{Delete}')
  await expect.poll(() => slide().animations ?? []).toEqual([])
  await page.getByRole('tab', { name: 'Design' }).click()
  await button('Edit layouts').click()
  // The places of a layout, as drawn in the panel. More than one is awaited, so that one can go
  // and the count still says something.
  const places = () => document.querySelectorAll('.qrn-kit-pptx-layout-picture button')
  await expect.poll(() => places().length).toBeGreaterThan(1)
  const before = places().length
  await userEvent.click(places()[0]!)
  await userEvent.keyboard('{Delete}')
  await expect.poll(() => places().length).toBe(before - 1)
  expect(slide().elements).toHaveLength(length)
})

test('tabs keep their widths when fonts arrive while another document is shown', async () => {
  const { wrapper } = await open()
  const [{ id: elementId }] = wrapper.vm.getDocument()!.slides[0]!.elements as [PptxElement]
  wrapper.vm.run([{ type: 'rewriteSlideText', slideId: '256', elementId, text: 'Harbour\tPier' }])
  // Looked up at each call, since drawing the slide again may replace the element of the tab.
  const tab = () => page.getByRole('application').element().querySelector<HTMLElement>('[data-tab]')
  // The width of a tab is the padding at its end. Without a tab, `parseFloat('')` gives NaN, which
  // isn't greater than 0, so the poll below goes on until the slide is drawn.
  const width = () => Number.parseFloat(tab()?.style.paddingInlineEnd ?? '')
  await expect.poll(width).toBeGreaterThan(0)
  const before = width()
  const host = (wrapper.element as HTMLElement).parentElement!
  // Hiding, the event and showing again happen in one go. Listeners run inside `dispatchEvent`, at
  // a moment when everything in the editor measures 0. A width measured then would be wrong and
  // must not stay.
  host.style.display = 'none'
  document.fonts.dispatchEvent(new Event('loadingdone'))
  host.style.display = ''
  // With 0 digits, a difference of less than half a pixel counts as equal.
  await expect.poll(width).toBeCloseTo(before, 0)
})

test('what stands behind a tab stays at its stop while the words before it are typed', async () => {
  const { wrapper, text } = await open()
  const [{ id: elementId }] = wrapper.vm.getDocument()!.slides[0]!.elements as [PptxElement]
  const target = { slideId: '256', elementIds: [elementId] }
  // A stop that aligns to the right at 500: "Pier" ends there, so its left edge depends on its own
  // width and not on the words before the tab.
  wrapper.vm.run([
    { type: 'rewriteSlideText', slideId: '256', elementId, text: 'Harbour\tPier' },
    { type: 'updateParagraphStyle', ...target, align: 'l', tabStops: [{ position: 500, align: 'r' }] },
  ])
  await text.click()
  const letters = () => page.getByRole('textbox', { name: /title/i }).getByText('Pier').element()
  // Waits until the typed text is laid out, before the place is taken down that the later one is
  // compared with.
  await expect.poll(() => letters().getBoundingClientRect().left).toBeGreaterThan(0)
  const { left } = letters().getBoundingClientRect()
  // Takes "H" and "a" away. The tab has to grow by the width of these two letters for "Pier" to
  // stay where it is.
  await userEvent.keyboard('{Home}{Delete}{Delete}')
  // Looked at right after the keys, without polling: the place has to be right already while one
  // types, not some time later.
  expect(letters().getBoundingClientRect().left).toBeCloseTo(left, 0)
})

test('another effect reaches all lines that come one by one, or the chosen one', async () => {
  const deck = Deck.create()
  const [{ id: slideId, elements }] = deck.model.slides as [PptxSlide]
  const elementIds = [elements[0]!.id]
  // Added twice on purpose. Each of the two is then limited to one line: the first to paragraph 0,
  // "Hut", the second to paragraph 1, "Inn".
  const fade = { type: 'addElementAnimation', slideId, elementIds, preset: 'fade' } as const
  deck.run({ type: 'rewriteSlideText', slideId, elementId: elementIds[0]!, text: 'Hut\nInn' }, fade, fade)
  for (const [line, { id: animationId }] of deck.model.slides[0]!.animations!.entries()) {
    const patch = { targetParagraphs: { start: line, end: line } }
    deck.run({ type: 'updateSlideAnimation', slideId, animationId, patch })
  }
  const { wrapper } = await open({ source: deck.kernel.save() })
  const presets = () => wrapper.vm.getDocument()!.slides[0]!.animations?.map(({ presetId }) => presetId)
  await page.getByRole('application').getByText('Hut').last().click()
  await page.getByRole('tab', { name: 'Animations' }).click()
  // No entry of the list is chosen here, just the text on the slide. So both of its effects
  // change, and each stays with its own line.
  await button('Wipe').click()
  await expect.poll(presets).toEqual([22, 22])
  // Now one entry in the list is chosen. Fade changes this one, and the line "Hut" keeps its Wipe:
  // `[22, 10]`.
  await page.getByRole('list', { name: 'Animations in the order in which they play' }).getByText('Inn').click()
  await button('Fade').click()
  await expect.poll(presets).toEqual([22, 10])
})

test('an effect for a new group takes the place of those of its members', async () => {
  const deck = Deck.create()
  const [{ id: slideId, elements }] = deck.model.slides as [PptxSlide]
  // Ids are given here, since the commands that follow refer to the shapes within the same run.
  const shapes = ['a', 'b'].map((text, at) => {
    return { type: 'addShape', slideId, id: `${slideId}.${8 + at}`, shapeType: 'rect', text, x: 300 * at } as const
  })
  const elementIds = shapes.map(({ id }) => id)
  // The order counts: the effects are given to the shapes first, and the group is made of them
  // afterwards. This leaves a group whose two members still have effects of their own.
  deck.run(
    { type: 'deleteSelection', slideId, elementIds: elements.map(({ id }) => id) },
    ...shapes,
    { type: 'addElementAnimation', slideId, elementIds, preset: 'wipe' },
    { type: 'groupElements', slideId, elementIds },
  )
  const { wrapper } = await open({ source: deck.kernel.save() })
  const presets = () => wrapper.vm.getDocument()!.slides[0]!.animations?.map(({ presetId }) => presetId)
  expect(presets()).toEqual([22, 22])
  // The first click on a member chooses the whole group, so the effect chosen next is one for the
  // group.
  await page.getByRole('application').getByText('a', { exact: true }).last().click()
  await page.getByRole('tab', { name: 'Animations' }).click()
  await button('Fade').click()
  // One entry remains. With the members' effects kept, they would move once with the group and
  // once by themselves.
  await expect.poll(presets).toEqual([10])
})

test('a click in a chosen group means one member, also close to its edge, and the next click another one', async () => {
  const deck = Deck.create()
  const [{ id: slideId }] = deck.model.slides as [PptxSlide]
  const [hut, inn] = [`${slideId}.8`, `${slideId}.9`] as const
  deck.run(
    { type: 'addShape', slideId, id: hut, shapeType: 'rect', x: 0, y: 9 },
    { type: 'addShape', slideId, id: inn, shapeType: 'rect', x: 300, y: 9 },
    { type: 'groupElements', slideId, elementIds: [hut, inn] },
  )
  const { wrapper } = await open({ source: deck.kernel.save() })
  const stage = page.getByRole('application')
  const chosen = () => wrapper.vm.getSelection().elementIds
  // Presses 3 pixels from the left edge and 12 above the lower edge of a shape, a place where one
  // could also mean its frame. It returns what is chosen right after.
  const press = async (id: string) => {
    const [frame, box] = [stage.element(), stage.element().querySelector(`[data-element-id="${id}"]`)!].map((node) =>
      node.getBoundingClientRect(),
    )
    await stage.click({ position: { x: box!.left - frame!.left + 3, y: box!.bottom - frame!.top - 12 }, force: true })
    return chosen()
  }
  // A slide that has just opened may still change its size, so that the first click misses.
  await expect.poll(() => press(hut)).toEqual([hut, inn])
  // The group stays entered after its first member is chosen: the next press goes straight to the
  // other member and not back to the group.
  for (const id of [hut, inn]) {
    await press(id)
    await expect.poll(chosen).toEqual([id])
  }
})

test('an effect is seen on a text that is typed in, which then stands there once', async () => {
  const { text } = await open()
  await text.click()
  const stage = page.getByRole('application').element()
  // The states that could be seen, in their order: "typed" for the copy that one types in, "slide"
  // for the drawing of the slide, and both joined by "+" if they showed at once.
  const seen: string[] = []
  const look = () => {
    const drawn = Array.from(stage.querySelectorAll<HTMLElement>('[data-element-id]'))
    // A copy counts as seen when it has the right words, isn't hidden and isn't fully transparent.
    // Each of these could be the way in which one copy makes room for the other.
    const visible = drawn.filter(
      (node) =>
        node.textContent === 'Harbour' &&
        node.style.visibility !== 'hidden' &&
        node.checkVisibility({ opacityProperty: true }),
    )
    const now = visible.map((node) => (node.querySelector('[data-editor-editing]') ? 'typed' : 'slide')).join('+')
    // Moments without any visible copy are passed over, and a state that lasts is noted once. What
    // is left is the list of changes.
    if (now && now !== seen.at(-1)) seen.push(now)
  }
  const observer = new MutationObserver(look)
  cleanups.push(() => observer.disconnect())
  observer.observe(stage, { subtree: true, childList: true, attributes: true })
  // An observer tells of changes alone, so the state at the start is noted by hand.
  look()
  await page.getByRole('tab', { name: 'Animations' }).click()
  await button('Fade').click()
  // The typed copy makes way for the slide's own while the effect plays, and then comes back.
  // "typed+slide" in between would mean that the words were seen twice.
  await expect.poll(() => seen).toEqual(['typed', 'slide', 'typed'])
})

test('one types on behind letters that got a link, and nothing typed there is in it', async () => {
  const { text, runs } = await open()
  await text.click()
  // Home and two steps to the right lead behind "Ha", and Shift+End selects "rbour". Ctrl+K opens
  // the dialog for the link.
  await userEvent.keyboard('{Home}{ArrowRight}{ArrowRight}{Shift>}{End}{/Shift}{Control>}k{/Control}')
  await userEvent.fill(page.getByRole('textbox', { name: 'Address' }), 'harbour.example')
  await userEvent.keyboard('{Enter}')
  // Until the dialog is gone, letters would go into its field instead of into the text.
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  const links: (string | null | undefined)[] = []
  // Looks at the page itself at each letter, not at the model. Letters that were inside the link
  // for a moment and were taken out later would show up here.
  const look = () => links.push(document.querySelector('[data-editor-editing] a')?.textContent)
  document.addEventListener('input', look)
  cleanups.push(() => document.removeEventListener('input', look))
  await userEvent.keyboard('ing')
  expect(links).toEqual(['rbour', 'rbour', 'rbour'])
  await expect.poll(() => runs().map((run) => run.text)).toEqual(['Ha', 'rbour', 'ing'])
  // Letters that come slowly, as on a busy machine, are undone one by one.
  for (let typed: string | undefined = 'ing'; typed; typed = runs()[2]?.text) {
    await userEvent.keyboard('{Control>}z{/Control}')
    await expect.poll(() => runs()[2]?.text).not.toBe(typed)
  }
  expect(runs().map((run) => run.text)).toEqual(['Ha', 'rbour'])
  // Two letters go from the end of the link and leave "rbo". The "or" typed there is plain text
  // again, and "A " at the start joins the plain "Ha".
  await userEvent.keyboard('{End}{Backspace}{Backspace}or{Home}A ')
  await expect.poll(() => runs().map((run) => run.text)).toEqual(['A Ha', 'rbo', 'or'])
  // The link's last word is another one now.
  await userEvent.keyboard('{End}{ArrowLeft}{ArrowLeft}{Shift>}{ArrowLeft}{ArrowLeft}{/Shift}ven')
  await expect.poll(() => runs().map((run) => run.text)).toEqual(['A Ha', 'rven', 'or'])
})

// The words alone don't show where caret and selection are. So more is typed after undo and redo,
// and where it lands gives them away.
test('letters that were replaced are selected again once that is undone, and done again the caret is behind the new ones', async () => {
  const { text, runs } = await open()
  const words = () =>
    runs()
      .map((run) => run.text)
      .join('')
  await text.click()
  // Selects "rb" and types "x" over it: "Ha", "x", "our".
  await userEvent.keyboard('{Home}{ArrowRight}{ArrowRight}{Shift>}{ArrowRight}{ArrowRight}{/Shift}x')
  await expect.poll(words).toBe('Haxour')
  await userEvent.keyboard('{Control>}z{/Control}')
  await expect.poll(words).toBe('Harbour')
  await userEvent.keyboard('{Control>}y{/Control}')
  await expect.poll(words).toBe('Haxour')
  // After the redo, "y" comes behind the "x". At the start of the line it would make "yHaxour",
  // and over a selected "x" it would make "Hayour".
  await userEvent.keyboard('y')
  await expect.poll(words).toBe('Haxyour')
  await userEvent.keyboard('{Control>}zz{/Control}')
  await expect.poll(words).toBe('Harbour')
  // Both steps are undone and "rb" is selected again, so "lv" replaces it: "Halvour". With a bare
  // caret the old letters would still be there.
  await userEvent.keyboard('lv')
  await expect.poll(words).toBe('Halvour')
})

test('an input method writes in place of letters of several lines, and is taken back alone', async () => {
  const { text, wrapper } = await open()
  const texts = () => {
    const [title] = wrapper.vm.getDocument()!.slides[0]!.elements
    return title?.type === 'text' ? title.paragraphs.map(paragraphText) : []
  }
  await text.click()
  // Makes three lines, then selects "Quay" from its end back to its start and, with one more step
  // to the left, the break before it.
  await userEvent.keyboard('{End}{Enter}Pier{Enter}Quay{Shift>}{Home}{ArrowLeft}{/Shift}')
  // Speaks to the browser's own protocol, as `userEvent.keyboard` types plain keys. Each word
  // replaces the one before it as a draft, and `insertText` settles the last one.
  const compose = async (...words: string[]) => {
    for (const text of words)
      await cdp().send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
    await cdp().send('Input.insertText', { text: words.at(-1)! })
  }
  // Two drafts and the final word. The break was selected as well, so the word comes directly
  // behind "Pier", and a single undo brings back "Quay" on its own line.
  await compose('に', 'にほ', '日本')
  await expect.poll(texts).toEqual(['Harbour', 'Pier日本'])
  await userEvent.keyboard('{Control>}z{/Control}')
  await expect.poll(texts).toEqual(['Harbour', 'Pier', 'Quay'])
  // The end that moved last goes on moving.
  await userEvent.keyboard('{Control>}{End}{Shift>}{Home}{/Shift}{/Control}{Shift>}{ArrowRight}{/Shift}p')
  await expect.poll(texts).toEqual(['Hp'])
  // Its own words weren't there before, and aren't selected when the next one is taken back.
  for (const word of ['港', '船']) {
    await compose('み', word)
    await expect.poll(texts).toEqual([expect.stringContaining(word)])
    // A pause longer than `STEP_PAUSE` makes the two words separate steps, so that the undo below
    // takes back the second one alone.
    await new Promise((resolve) => setTimeout(resolve, STEP_PAUSE + 50))
  }
  await userEvent.keyboard('{Control>}z{/Control}')
  await expect.poll(texts).toEqual(['Hp港'])
  // Typed to see whether the first word is selected now. It would be replaced by the "!" then.
  await userEvent.keyboard('!')
  await expect.poll(texts).toEqual(['Hp港!'])
})

test('a link that somebody changes stays on its words while an application writes before them', async () => {
  const { wrapper, text, runs } = await open()
  const [slide] = wrapper.vm.getDocument()!.slides
  const target = { slideId: slide!.id, elementId: slide!.elements[0]!.id }
  // Letters 3 to 7 of "Harbour" are "bour".
  const ranges = [{ paragraphIndex: 0, startOffset: 3, endOffset: 7 }]
  await text.click()
  await userEvent.keyboard('{End}')
  wrapper.vm.run([{ type: 'updateTextRangeStyle', ...target, ranges, hyperlink: 'https://old.example/' }])
  await userEvent.keyboard('{Control>}k{/Control}')
  await userEvent.fill(page.getByRole('textbox', { name: 'Address' }), 'https://new.example/')
  // Comes while the dialog is open. Four characters at the start push "bour" from 3–7 to 7–11, and
  // the dialog opened with the old numbers.
  const before = { type: 'insertText', ...target, paragraphIndex: 0, offset: 0, text: 'Old ' }
  await wrapper.vm.api!.executeCommands([before], { baseRevision: wrapper.vm.getRevision() })
  await userEvent.keyboard('{Enter}')
  // Address and place are both checked: the new link is on "bour", and "Old Har" has none.
  await expect
    .poll(() => runs().map((run) => [run.text, run.hyperlink]))
    .toEqual([
      ['Old Har', undefined],
      ['bour', 'https://new.example/'],
    ])
})

test('before and behind a line that is a link one types plain text, in the next line too', async () => {
  const { wrapper, text, runs } = await open()
  const [slide] = wrapper.vm.getDocument()!.slides
  const ranges = [{ paragraphIndex: 0, startOffset: 0, endOffset: 7 }]
  const target = { slideId: slide!.id, elementId: slide!.elements[0]!.id }
  // The run as it was before it became a link. The two later comparisons use it whole, so any look
  // left over from the link would be noticed, not just its address.
  const [plain] = runs()
  wrapper.vm.run([{ type: 'updateTextRangeStyle', ...target, ranges, hyperlink: 'https://harbour.example/' }])
  await text.click()
  // "My" is typed at the start of the link, "s" at its end, and "next" in a new line behind that.
  await userEvent.keyboard('{Home}My{End}s{Enter}next')
  // Angle brackets mark the runs with a link, and "|" stands between lines, so one string shows
  // words, links and breaks at once.
  const shown = () => {
    const [title] = wrapper.vm.getDocument()!.slides[0]!.elements
    const lines = title!.type === 'text' ? title!.paragraphs : []
    return lines.map((line) => line.runs.map((run) => (run.hyperlink ? `<${run.text}>` : run.text)).join('')).join('|')
  }
  await expect.poll(shown).toBe('My<Harbour>s|next')
  expect(runs()[0]).toEqual({ ...plain, text: 'My' })
  expect(runs()[2]).toEqual({ ...plain, text: 's' })
})

test('words that lead to another slide do so by a click, and a double click chooses them', async () => {
  const { wrapper, text, runs } = await open()
  const [slide] = wrapper.vm.getDocument()!.slides
  const ranges = [{ paragraphIndex: 0, startOffset: 0, endOffset: 7 }]
  const target = { slideId: slide!.id, elementId: slide!.elements[0]!.id, ranges }
  const hyperlinkAction = 'ppaction://hlinkshowjump?jump=nextslide'
  // The slide is copied before the link is made, so the copy that follows has plain words. The
  // link leads to that copy.
  wrapper.vm.run([
    { type: 'duplicateSlide', slideId: slide!.id },
    { type: 'updateTextRangeStyle', ...target, hyperlinkAction },
  ])
  // The double click has to select the word instead of following it, or "Quay" would be typed on
  // another slide.
  await text.dblClick({ force: true })
  await userEvent.keyboard('Quay')
  await expect.poll(() => runs().map((run) => run.text)).toEqual(['Quay'])
  await userEvent.keyboard('{Escape}{Escape}')
  // After two Escapes the text is neither typed in nor selected, and a single click follows the
  // link. `getSlide` counts from 1, so 2 is the next slide.
  await page.getByRole('application').getByText('Quay').last().click({ force: true })
  await expect.poll(() => wrapper.vm.getSlide()).toBe(2)
})

test.each([
  ['before Enter is that of the next line', '{Enter}Tides', 'Harbour|*Tides*'],
  ['behind a text isn’t that of the text, which gets it once it is selected', '{Control>}ai{/Control}', '*Harbour*'],
])('a look that is chosen %s', async (_, keys, expected) => {
  const { wrapper, text } = await open()
  await text.click()
  await userEvent.keyboard(`{End}{Control>}i{/Control}${keys}`)
  // Asterisks mark slanted runs, and "|" stands between lines.
  const shown = () => {
    const [title] = wrapper.vm.getDocument()!.slides[0]!.elements
    const lines = title!.type === 'text' ? title!.paragraphs : []
    return lines.map((line) => line.runs.map((run) => (run.italic ? `*${run.text}*` : run.text)).join('')).join('|')
  }
  await expect.poll(shown).toBe(expected)
})

test('two quick corrections leave the letters between them alone, and are taken back one by one', async () => {
  const { wrapper, text, runs } = await open()
  const [slide] = wrapper.vm.getDocument()!.slides
  // "rbo" in the middle is slanted. It lies between the two places that are typed at, so its look
  // shows whether the letters in between were written anew.
  const ranges = [{ paragraphIndex: 0, startOffset: 2, endOffset: 5 }]
  const target = { slideId: slide!.id, elementId: slide!.elements[0]!.id }
  wrapper.vm.run([{ type: 'updateTextRangeStyle', ...target, ranges, italic: true }])
  await text.click()
  // There is no pause between "!" at the end and "A " at the start. The jump of the caret must be
  // enough to make two steps of them.
  await userEvent.keyboard('{End}!{Home}A ')
  await expect
    .poll(() =>
      runs()
        .map(({ text: own, italic }) => (italic ? `*${own}*` : own))
        .join(''),
    )
    .toBe('A Ha*rbo*ur!')
  const written = () =>
    runs()
      .map((run) => run.text)
      .join('')
  // The later change goes first: without "A " the text is "Harbour!", and then "Harbour".
  await userEvent.keyboard('{Control>}z{/Control}')
  await expect.poll(written).toBe('Harbour!')
  await userEvent.keyboard('{Control>}z{/Control}')
  await expect.poll(written).toBe('Harbour')
})

// The new slide is in no file: the second editor starts from the plain deck and gets the slide
// through the exported state.
test('who comes late to a shared presentation begins with what the others have', async () => {
  const { wrapper } = await open()
  wrapper.vm.run([{ type: 'createSlide' }])
  const { slides } = wrapper.vm.getDocument()!
  const late = (await open({ collaborationState: wrapper.vm.exportCollaborationState() })).wrapper
  // Compares ids and not just the number of slides, since commands from others name slides by
  // their ids.
  expect(late.vm.getDocument()!.slides.map(({ id }) => id)).toEqual(slides.map(({ id }) => id))
  // Work that others have done is no unsaved change of the one who joins.
  expect(late.vm.isDirty()).toBe(false)
})

test('a host that keeps versions gets them, and gives them back as unsaved changes', async () => {
  const kept: { version: DocumentVersion; blob: Blob }[] = []
  // A host in memory: ids come from the length of the list, "v0", "v1" and so on, and the newest
  // version is at the end.
  const versionAdapter: VersionAdapter = {
    list: async () => kept.map(({ version }) => version),
    load: async ({ versionId }) => kept.find(({ version }) => version.id === versionId)!.blob,
    async save({ documentId, format, blob, label }) {
      const version = { id: `v${kept.length}`, documentId, format, label, createdAt: new Date().toISOString() }
      kept.push({ version: version as DocumentVersion, blob })
      return version as DocumentVersion
    },
  }
  const { wrapper, text, runs } = await open({ versionAdapter })
  await page.getByRole('tab', { name: 'Review' }).click()
  await page.getByRole('tabpanel', { name: 'Ribbon' }).getByRole('button', { name: 'Version history' }).click()
  await page.getByRole('textbox', { name: 'Name of the new version' }).fill('Before')
  await button('Save version').click()
  await expect.poll(() => kept.map(({ version }) => version.label)).toEqual(['Before'])
  await text.click()
  // A change after the saved version, so that there is something for Restore to take back.
  await userEvent.keyboard('{End}s')
  await expect.poll(() => runs()[0]?.text).toBe('Harbours')
  await button('Restore').click()
  await expect.poll(() => runs()[0]?.text).toBe('Harbour')
  // The words are those of the version again, but the file at the host still isn't. So the editor
  // has to count this as a change to be saved.
  expect(wrapper.vm.isDirty()).toBe(true)
})

test('a presentation beside another one follows to the same slide and object', async () => {
  const other = Deck.create()
  other.run({ type: 'createSlide', index: 1 })
  const source = other.kernel.save()
  // Both sides get the same bytes, so slides and objects have the same ids on the left and on the
  // right.
  const { wrapper } = await open({ source, comparisonSource: source, comparisonFileName: 'original.pptx' })
  const beside = page.getByRole('region', { name: 'original.pptx' })
  await expect.element(beside.getByRole('application', { name: 'Slide 1' })).toBeVisible()
  // The editor is told to go to the second slide, and the presentation beside it isn't. It follows
  // by itself.
  wrapper.vm.setSlide(2)
  await expect.element(beside.getByRole('application', { name: 'Slide 2' })).toBeVisible()
  const [first] = wrapper.vm.getDocument()!.slides
  // Leads back to the first slide and selects its title. Beside it, exactly one frame should
  // appear, around the same object.
  wrapper.vm.reveal({ slideId: first!.id, elementIds: [first!.elements[0]!.id] })
  await expect.element(beside.getByRole('application', { name: 'Slide 1' })).toBeVisible()
  await expect.poll(() => beside.element().querySelectorAll('.qrn-kit-ui-selection-overlay').length).toBe(1)
})

test('two editors of one document in a browser stay in step, also with a file from an address', async () => {
  // The address is one that the browser makes for bytes in memory, so the file is really fetched.
  // The `progress` event shows that it came that way.
  const source = URL.createObjectURL(new Blob([Deck.create().kernel.save().slice()]))
  const [one, other] = [await open({ source, sync: true }), await open({ source, sync: true })]
  expect(one.wrapper.emitted('progress')).toBeDefined()
  // Indexes of slides count from 0 here, while `setSlide` and the prop `slide` count from 1.
  one.wrapper.vm.setSlidesHidden([0], true)
  await expect.poll(() => other.wrapper.vm.getDocument()!.slides[0]!.hidden).toBe(true)
  // The other editor also shows one mark for the person in the first one, who thus isn't counted
  // twice.
  await expect.poll(() => other.wrapper.findAll('.qrn-kit-pptx-presence-rail__marker').length).toBe(1)
})

test('a host shows what it wants, and hears what people make of it', async () => {
  // The slide, the panels and a tab are given from outside, before the document is there. They
  // have to hold once it has loaded.
  const { wrapper } = await open({
    slide: 2,
    leftPanelOpen: false,
    commentsOpen: true,
    customRibbonTabs: [{ id: 'library', label: 'Library' }],
  })
  await expect.element(page.getByRole('application', { name: 'Slide 2' })).toBeVisible()
  await expect.element(page.getByRole('tab', { name: 'Library' })).toBeVisible()
  // Takes the first slide of another file and puts it before the others. The result lists the ids
  // of the new slides, as they are called in this presentation.
  const added = await wrapper.vm.insertSlides(new Blob([Deck.create().kernel.save().slice()]), {
    slideIndexes: [0],
    index: 0,
  })
  expect(wrapper.vm.getDocument()!.slides[0]!.id).toBe(added[0])
  // The view goes to the inserted slide, and the host hears of it as slide 1, although it asked
  // for slide 2 at first.
  await expect.poll(() => wrapper.emitted('update:slide')?.at(-1)).toEqual([1])
  wrapper.vm.setSlidesHidden([0], true)
  expect(wrapper.vm.getDocument()!.slides[0]!.hidden).toBe(true)
  // An index without a slide is an error that names it, so a host sees its mistake instead of
  // nothing happening.
  expect(() => wrapper.vm.setSlidesHidden([9], true)).toThrow('Slide index out of range: 9')
  wrapper.vm.setSelectedSlideIndexes([1, 0])
  // An empty choice doesn't clear the selection. After `[1, 0]` and then `[]`, the slide at index
  // 1 is still selected.
  wrapper.vm.setSelectedSlideIndexes([])
  expect(wrapper.vm.getSelectedSlideIndexes()).toEqual([1])
  wrapper.vm.closeCommentsPanel()
  await expect.poll(() => wrapper.emitted('update:commentsOpen')?.at(-1)).toEqual([false])
})

// Runs once in the usual editor and once for reading on a phone, as both have to obey the same
// prop and the same method.
test.each([{}, { readonly: true, ribbonMode: 'mobile' }])(
  'a host has all slides shown, or one of them (%j)',
  async (props) => {
    const { wrapper } = await open({ ...props, slideViewMode: 'all' })
    expect(wrapper.vm.getSlideViewMode()).toBe('all')
    await wrapper.setProps({ slideViewMode: 'single' })
    expect(wrapper.vm.getSlideViewMode()).toBe('single')
    // The method wins over the prop that was set before it, which still says "single".
    wrapper.vm.setSlideViewMode('all')
    expect(wrapper.vm.getSlideViewMode()).toBe('all')
    // The deck has two slides, and with "all" both of them are drawn.
    await expect.poll(() => wrapper.findAll('.qrn-kit-pptx-slide-view').length).toBe(2)
  },
)

test('another tab shows its commands, also when the ribbon was collapsed', async () => {
  await open()
  await button('Collapse the ribbon').click()
  await page.getByRole('tab', { name: 'Insert' }).click()
  await expect.element(button('Text box')).toBeVisible()
})

test('a notice of a failed save goes once a later one has worked', async () => {
  let isFull = true
  // Stands in for the way in which files leave the editor. It looks at `isFull` at each save, so
  // one variable turns failure into success. The function it returns undoes the registration.
  cleanups.push(registerFileDelivery(() => (isFull ? Promise.reject(new Error('full')) : Promise.resolve())))
  const { wrapper, text } = await open()
  await text.click()
  // The "!" makes an unsaved change, Escape leaves the text, and Ctrl+S then fails and brings up
  // the notice.
  await userEvent.keyboard('!{Escape}{Control>}s{/Control}')
  const notice = page.getByText(/The file could not be saved/)
  await expect.element(notice).toBeVisible()
  isFull = false
  await userEvent.keyboard('{Control>}s{/Control}')
  // Once the file is saved the change counts as kept, and the notice of the earlier failure has
  // nothing left to say.
  await expect.poll(() => wrapper.vm.isDirty()).toBe(false)
  await expect.poll(() => notice.elements()).toEqual([])
})

// Mounts the editor by itself, because `open` returns after loading, and here the time before that
// matters.
test('a presentation that is saved while it still loads is saved once, as soon as it is there', async () => {
  const names: string[] = []
  cleanups.push(registerFileDelivery(async ({ fileName }) => void names.push(fileName)))
  const host = document.body.appendChild(document.createElement('div'))
  const props = { source: Deck.create().kernel.save(), fileName: 'harbour.pptx' }
  const wrapper = mount(PptxEditor, { attachTo: host, props })
  cleanups.push(
    () => wrapper.unmount(),
    () => host.remove(),
  )
  expect(wrapper.vm.ready()).toBe(false)
  // Two presses before anything is loaded. The wish to save has to be remembered, but once, so
  // that one file comes out and not two.
  for (let press = 0; press < 2; press++) await wrapper.trigger('keydown', { key: 's', ctrlKey: true })
  await expect.poll(() => names).toEqual(['harbour.pptx'])
})

test('the address of the page keeps the view, and gives it back', async () => {
  // The address belongs to the page that all tests of this file share, so it is put back
  // afterwards.
  const { href } = location
  cleanups.push(() => history.replaceState(null, '', href))
  const address = new URL(href)
  // A mixture on purpose: usable values, a list that is far too wide, a zoom of 0 that makes no
  // sense, and something that the later check expects to find unchanged.
  address.search = 'slide=2&railWidth=900&inspect=1&zoom=0&ribbon=design&hideMenus=1'
  history.replaceState(null, '', address)
  const { wrapper } = await open({ syncUrl: true })
  await expect.element(page.getByRole('application', { name: 'Slide 2' })).toBeVisible()
  await expect.element(page.getByText('Inspectable elements: 0')).toBeVisible()
  // However wide the list is, its pictures fill their frames.
  const frame = document.querySelector<HTMLElement>('.editor-thumbnail-preview')!
  // The picture in the list must be as wide as its frame. A scale made for the usual width would
  // leave room beside it here.
  await expect.poll(() => frame.firstElementChild!.clientWidth).toBe(frame.clientWidth)
  await expect.element(page.getByRole('tab', { name: 'Design' })).toHaveAttribute('aria-selected', 'true')
  wrapper.vm.setSlide(1)
  wrapper.vm.closeRightPanel()
  // The whole address is compared. The width has come down from 900 to 320, the zoom of 0 is gone,
  // "inspect" went with the panel that was closed, and "hideMenus" is still there.
  await expect
    .poll(() => Object.fromEntries(new URL(location.href).searchParams))
    .toEqual({
      slide: '1',
      notes: '1',
      railWidth: '320',
      inspector: '0',
      editor: '1',
      ribbon: 'design',
      hideMenus: '1',
    })
  // For readers slides stand below one another, without commands.
  await wrapper.setProps({ editor: false })
  await expect.element(page.getByRole('img', { name: 'Slide 2' })).toBeVisible()
  expect(page.getByRole('tab', { name: 'Design' }).query()).toBeNull()
})

test('letters on a new slide go into its title, and the space bar leaves the text of what is selected', async () => {
  const { wrapper, text } = await open()
  const words = () =>
    wrapper.vm
      .getDocument()!
      .slides.map(({ elements }) =>
        elements.map((one) => (one.type === 'text' ? one.paragraphs.map(paragraphText).join('\n') : one.type)),
      )
  await text.click()
  // Escape selects the title as an object. Other keys typed then would replace its words, but the
  // blank must not, or "Harbour" would be gone.
  await userEvent.keyboard('{Escape} ')
  await button('New slide').first().click()
  // Nobody clicked on the new slide. The letters have to find its title by themselves.
  await userEvent.keyboard('Tides')
  await expect.poll(words).toEqual([expect.arrayContaining(['Harbour']), expect.arrayContaining(['Tides']), []])
})

test('Ctrl+Enter leads from text to text and to a new slide, and letters find it from the list of slides', async () => {
  const { wrapper, text } = await open()
  // An empty text gives an empty string, and `|| []` turns that into nothing at all, so the lists
  // hold written texts alone.
  const words = () =>
    wrapper.vm
      .getDocument()!
      .slides.map(({ elements }) =>
        elements.flatMap((one) => (one.type === 'text' ? one.paragraphs.map(paragraphText).join() || [] : one.type)),
      )
  await text.click()
  // The first Ctrl+Enter leads from the selected title to the second text, where "Boats" is typed.
  // There is no further text after that, so the second one makes a new slide.
  await userEvent.keyboard('{End}{Escape}{Control>}{Enter}{/Control}Boats{Control>}{Enter}{/Control}')
  await expect.poll(words).toEqual([['Harbour', 'Boats'], [], []])
  await userEvent.keyboard('Tides')
  await expect.poll(words).toEqual([['Harbour', 'Boats'], ['Tides'], []])
  await page.getByRole('button', { name: /^Slide 2/ }).click()
  // Enter with the focus in the list adds a slide behind the chosen one, which makes four. "Wind"
  // then goes into its title, without a click on the slide.
  await userEvent.keyboard('{Enter}')
  await expect.poll(words).toHaveLength(4)
  await userEvent.keyboard('Wind')
  await expect.poll(words).toEqual([['Harbour', 'Boats'], ['Tides'], ['Wind'], []])
  await page.getByRole('textbox', { name: 'Speaker notes' }).click()
  // Ctrl+M works from the notes, too. The focus has to leave them, or "Rain" would stand behind
  // "Hold the hat".
  await userEvent.keyboard('Hold the hat{Control>}m{/Control}Rain')
  await expect.poll(words).toEqual([['Harbour', 'Boats'], ['Tides'], ['Wind'], ['Rain'], []])
})

test('undoing in the speaker notes goes through what was done, also on the slide and before one came back', async () => {
  const { wrapper, text } = await open()
  const notes = page.getByRole('textbox', { name: 'Speaker notes' })
  // The title comes from the model, the notes from the field as one sees it. So the field has to
  // follow when undo changes the notes.
  const state = () => {
    const [slide] = wrapper.vm.getDocument()!.slides
    const title = slide!.elements[0]!
    return [
      title.type === 'text' && paragraphText(title.paragraphs[0]!),
      (notes.element() as HTMLTextAreaElement).value,
    ]
  }
  await notes.click()
  await userEvent.keyboard('Wave')
  await text.click()
  await userEvent.keyboard('{End}s')
  // Coming back to the notes must not start a history of their own. The steps before that are
  // still to be undone from here.
  await notes.click()
  await userEvent.keyboard('{End}!')
  await expect.poll(state).toEqual(['Harbours', 'Wave!'])
  // Backwards through both places: first the "!" in the notes, then the "s" on the slide, then
  // "Wave", which was written before the slide was touched.
  const steps = [
    ['Harbours', 'Wave'],
    ['Harbour', 'Wave'],
    ['Harbour', ''],
  ]
  // Each state is awaited before the next press, so the three steps are seen one after the other.
  for (const step of steps) {
    await userEvent.keyboard('{Control>}z{/Control}')
    await expect.poll(state).toEqual(step)
  }
  await userEvent.keyboard('{Control>}y{/Control}')
  await expect.poll(state).toEqual(['Harbour', 'Wave'])
})

test('slides that are saved by themselves are all shown, whatever the show left out', async () => {
  const { wrapper } = await open()
  wrapper.vm.run([{ type: 'createSlide', id: 'pier' }])
  const [first, second] = wrapper.vm.getDocument()!.slides
  // The show is limited to the first two slides, while the first and the third are exported. Kept
  // as it is, it would leave out "pier" from the new file.
  const show = { showSlides: 'customShow', customShowId: '0', loop: true } as const
  const customShows = [{ id: '0', name: 'Short', slideIds: [first!.id, second!.id] }]
  wrapper.vm.run([{ type: 'updateSlideShow', settings: show, customShows }])
  // The section holds the second slide alone, which isn't exported, so it would be empty in the
  // new file.
  wrapper.vm.run([{ type: 'createSection', name: 'Left out', slideIds: [second!.id] }])
  wrapper.vm.run([{ type: 'createSection', name: 'Pier', slideIds: ['pier'] }])
  // The exported file is read by a kernel of its own, so the check is about the file and not about
  // what the editor has in memory.
  const { model } = Deck.open(new Uint8Array(await (await wrapper.vm.exportSlides([0, 2])).arrayBuffer()))
  expect(model.slides).toHaveLength(2)
  expect(model.sections?.map(({ name }) => name)).not.toContain('Left out')
  expect(model.slides[0]!.elements.some(({ type }) => type === 'text')).toBe(true)
  // What decided which slides are shown is back to "all", but the loop, which is about how they
  // are shown, is kept.
  expect(model.slideShow).toMatchObject({ showSlides: 'all', loop: true })
})

test('speaker notes can be written on a phone', async () => {
  const { wrapper } = await open({ ribbonMode: 'mobile' })
  await page.getByRole('tab', { name: 'Review' }).click()
  await button('Notes').click()
  await page.getByRole('textbox', { name: 'Speaker notes' }).fill('Wave')
  await page.getByRole('dialog').getByRole('button', { name: 'Close' }).click()
  // Read from the model after the dialog was closed, so closing must not lose what was written in
  // it.
  const notes = () => wrapper.vm.getDocument()!.slides[0]!.notes?.map(paragraphText)
  await expect.poll(notes).toEqual(['Wave'])
})

test('Ctrl+F searches the presentation, also from its notes', async () => {
  await open()
  // The focus is in a plain text field, where the browser's own search would take the keys if the
  // editor didn't.
  await page.getByRole('textbox', { name: 'Speaker notes' }).click()
  await userEvent.keyboard('{Control>}f{/Control}')
  await expect.element(page.getByRole('textbox', { name: 'Find' })).toHaveFocus()
})

test('what lies over a text keeps its order while one types in that', async () => {
  const deck = Deck.create()
  const slideId = '256'
  const [title] = deck.model.slides[0]!.elements as [PptxElement]
  const { x, y, height } = title
  deck.run({ type: 'rewriteSlideText', slideId, elementId: title.id, text: 'Harbour' })
  // The photo reaches from the title to below it, where the number lies over its edge.
  const photo = { y: y + height - 10, width: 200, height: 100, text: 'Photo' }
  const number = { y: y + height + 40, width: 40, height: 100, text: '1' }
  deck.run(...[photo, number].map((box) => ({ type: 'addShape', slideId, shapeType: 'rect', x, ...box }) as const))
  const { text } = await open({ source: deck.kernel.save() })
  await text.click()
  // Where one types, a copy of the text lies above the slide, and whatever has to stay in front of
  // it is next to it. This lists the words of these neighbours in their order.
  const copies = () => {
    const copy = document.querySelector('[data-editor-editing]')?.closest('[data-element-id]')
    return Array.from(copy?.parentElement?.children ?? [], ({ textContent }) => textContent)
  }
  // The number is there although it doesn't touch the title. The photo is lifted above the text,
  // and without the number behind it in the list it would cover that.
  await expect.poll(copies).toEqual(['Harbour', 'Photo', '1'])
})

test('a double click selects a word also in a group, and no end of a line', async () => {
  const { wrapper, text } = await open()
  const words = () => {
    const [title] = wrapper.vm.getDocument()!.slides[0]!.elements
    return title?.type === 'text' ? title.paragraphs.map(paragraphText).join('\n') : ''
  }
  await text.click()
  await userEvent.keyboard('{End}{Enter}Pier')
  const [first, second] = document.querySelectorAll('[data-editor-editing] p')
  // A double click behind the last letter of a line can make the browser select the break between
  // two lines. This selection is made by hand here, and "s" typed over it would join "Harbour" and
  // "Pier".
  document.getSelection()!.setBaseAndExtent(first!, first!.childNodes.length, second!, 0)
  first!.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }))
  await userEvent.keyboard('s')
  await expect.poll(words).toBe('Harbours\nPier')
  // On the second half of its last letter, its last word is meant.
  const end = document.createRange()
  end.selectNodeContents(document.querySelector('[data-editor-editing] p')!)
  // The box around the first line's letters. Its right side is the end of the last letter, so 2
  // pixels before that is the letter's second half.
  const { right, top: above, height } = end.getBoundingClientRect()
  await page.elementLocator(document.body).dblClick({ position: { x: right - 2, y: above + height / 2 } })
  await expect.poll(() => document.getSelection()!.toString()).toBe('Harbours')
  // Leaves the text and the selection, then selects the objects and makes one group of them.
  await userEvent.keyboard('{Escape}{Escape}{Control>}a{/Control}{Control>}g{/Control}')
  // The single click chooses the group, and the double click after it means the word in the text.
  await text.click({ force: true })
  await text.dblClick({ force: true })
  await userEvent.keyboard('Quay')
  await expect.poll(words).toBe('Quay\nPier')
  // The first click chooses the group, the second one of its texts.
  await userEvent.keyboard('{Escape}{Escape}{Escape}')
  // Here nothing is selected beforehand, and the pause of 60 ms keeps the two clicks apart. The
  // first one changes the selection under the pointer, and the second must still find the word.
  await page.getByRole('application').getByText('Quay').last().dblClick({ force: true, delay: 60 })
  await userEvent.keyboard('Dock')
  await expect.poll(words).toBe('Dock\nPier')
  // Ctrl+A reaches both lines of the text, also inside the group, and a single undo gives both
  // back.
  await userEvent.keyboard('{Control>}a{/Control}X')
  await expect.poll(words).toBe('X')
  await userEvent.keyboard('{Control>}z{/Control}')
  await expect.poll(words).toBe('Dock\nPier')
})

test('a double click on a chart of a newer kind says that it can’t be changed', async () => {
  const { wrapper } = await open()
  // Markup of the newer kind of chart, with one value and a waterfall layout. It differs from the
  // older kind in its namespace and its root element.
  const chartXml =
    '<cx:chartSpace xmlns:cx="http://schemas.microsoft.com/office/drawing/2014/chartex"><cx:chartData><cx:data id="0">' +
    '<cx:numDim type="val"><cx:lvl ptCount="1"><cx:pt idx="0">4</cx:pt></cx:lvl></cx:numDim></cx:data></cx:chartData>' +
    '<cx:chart><cx:plotArea><cx:plotAreaRegion><cx:series layoutId="waterfall"><cx:dataId val="0"/></cx:series>' +
    '</cx:plotAreaRegion></cx:plotArea></cx:chart></cx:chartSpace>'
  const elements = [
    { id: 'a', type: 'chart' as const, name: 'Tides', x: 80, y: 300, width: 400, height: 200, chartXml },
  ]
  wrapper.vm.run([{ type: 'pasteElements', slideId: '256', elements }])
  await page.getByRole('application').getByLabelText('Tides').last().dblClick({ force: true })
  await expect.element(page.getByText('Charts of this newer kind can’t be changed here.').first()).toBeVisible()
  // Beside the notice, no dialog may open, as it would offer to edit data that can't be written
  // back.
  expect(page.getByRole('dialog').elements()).toEqual([])
})

test('a click on the words of a text in a chosen group puts the caret there', async () => {
  const { wrapper, text } = await open()
  await text.click()
  await userEvent.keyboard('{Escape}{Control>}a{/Control}{Control>}g{/Control}')
  // Waits until the group stands, with more than one object chosen. A click before that would be
  // an ordinary click on a text.
  await expect.poll(() => wrapper.vm.getSelection().elementIds.length).toBeGreaterThan(1)
  // This one hits the words themselves. Close to the edge of a member, a click chooses the member
  // instead.
  await text.click({ force: true })
  await userEvent.keyboard('{End}s')
  await expect
    .poll(() => {
      const [title] = wrapper.vm.getDocument()!.slides[0]!.elements
      return title?.type === 'text' && title.paragraphs.map(paragraphText)
    })
    .toEqual(['Harbours'])
})

test('a text that is dragged as a copy is seen in its place as well', async () => {
  const { wrapper, text } = await open()
  await text.click({ force: true })
  await userEvent.keyboard('{Escape}')
  const sheet = document.querySelector('.qrn-kit-pptx-stage__sheet')!
  // The upper edge of each "Harbour" that is drawn on the sheet, so both their number and their
  // places can be checked.
  const shown = () =>
    Array.from(sheet.querySelectorAll('span'))
      .filter((one) => one.textContent === 'Harbour')
      .map((one) => Math.round(one.getBoundingClientRect().top))
  const [top] = shown() as [number]
  expect(shown()).toEqual([top])
  const { left, width, height } = text.element().getBoundingClientRect()
  const at = { clientX: left + width / 2, clientY: top + height / 2 }
  // The press goes to whatever lies under the pointer, the later events to the window. `down` is
  // the distance from the place of the press, in pixels.
  const send = (type: string, down: number, ctrlKey: boolean) => {
    const target = type === 'pointerdown' ? document.elementFromPoint(at.clientX, at.clientY)! : window
    const place = { ...at, clientY: at.clientY + down, pointerId: 1, buttons: 1, isPrimary: true }
    target.dispatchEvent(new PointerEvent(type, { ...place, ctrlKey, bubbles: true, cancelable: true }))
  }
  send('pointerdown', 0, false)
  // With Ctrl held, the drag makes a copy: the original is still seen at its old height while the
  // second one follows the pointer.
  for (const down of [20, 150]) send('pointermove', down, true)
  expect(shown()).toHaveLength(2)
  expect(shown()).toContain(top)
  // Ctrl is let go during the drag, which turns the copy into a move: one text is seen. Pressed
  // again, it is a copy once more, and the release counts as such.
  send('pointermove', 160, false)
  expect(shown()).toHaveLength(1)
  send('pointermove', 150, true)
  send('pointerup', 150, true)
  // Two elements were on the slide, and the copy makes three.
  await expect.poll(() => wrapper.vm.getDocument()!.slides[0]!.elements).toHaveLength(3)
  await expect.poll(shown).toHaveLength(2)
})

test('a click below the words of a text goes on there', async () => {
  const { wrapper, text } = await open()
  const [title] = wrapper.vm.getDocument()!.slides[0]!.elements
  const frame = text.element().closest('[data-element-id]')!
  const box = frame.getBoundingClientRect()
  const words = text.element().getBoundingClientRect()
  // Looks for a spot in the frame without words: near the upper edge if there are more than 20
  // pixels above the words, and near the lower edge otherwise.
  const y = words.top - box.top > 20 ? 10 : box.height - 10
  await page.elementLocator(frame).click({ position: { x: 20, y }, force: true })
  await userEvent.keyboard('s')
  await expect
    .poll(() => {
      const [now] = wrapper.vm.getDocument()!.slides[0]!.elements
      // The id is compared as well, as the letters must go into this text and not into a new one.
      return now!.id === title!.id && now!.type === 'text' && now!.paragraphs.map(paragraphText)
    })
    .toEqual(['Harbours'])
  // Objects are no words.
  const count = () => wrapper.vm.getDocument()!.slides[0]!.elements.length
  const before = count()
  // Other tests at the same time use the system's clipboard, too.
  const clipboardData = new DataTransfer()
  const send = (type: 'copy' | 'paste') =>
    document.activeElement!.dispatchEvent(new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true }))
  await userEvent.keyboard('{Escape}')
  // Copies the text as an object. Enter then goes back to typing, and the paste has to add an
  // object although the caret is in a text.
  send('copy')
  await userEvent.keyboard('{Enter}')
  send('paste')
  await expect.poll(count).toBe(before + 1)
})

test('black words copied from a light slide can be read on a dark one', async () => {
  const deck = Deck.create()
  const box = { id: 'box', text: 'Lanterns', color: '#000000', x: 100, y: 100 }
  // The box is black on a light slide. The second slide gets a dark ground, on which black could
  // hardly be read.
  deck.run(
    { type: 'addTextBox', slideId: '256', ...box },
    { type: 'createSlide', id: 'dark', index: 1 },
    { type: 'updateSlideBackground', slideId: 'dark', background: '#101820' },
  )
  const { wrapper } = await open({ source: deck.kernel.save() })
  await page.getByRole('application').getByText('Lanterns').last().click({ force: true })
  await userEvent.keyboard('{Escape}')
  const clipboardData = new DataTransfer()
  const send = (type: 'copy' | 'paste') =>
    document.activeElement!.dispatchEvent(new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true }))
  // The colour of the last element of each slide. The third slide has none, which gives false.
  const colors = () =>
    wrapper.vm.getDocument()!.slides.map(({ elements }) => {
      const last = elements.at(-1)
      return last?.type === 'text' && last.paragraphs[0]!.runs[0]?.color
    })
  send('copy')
  await page.getByRole('button', { name: /^Slide 2/ }).click()
  send('paste')
  // The copy turned white on the dark slide, and the original is still black.
  await expect.poll(colors).toEqual(['#000000', '#FFFFFF', false])
})

test('lines that are copied within a text keep their level and their size', async () => {
  const deck = Deck.open(Deck.create().kernel.save())
  const layoutId = deck.model.layouts!.find(({ type }) => type === 'obj')!.id
  deck.run({ type: 'createSlide', id: 's', index: 0, layoutId })
  // Level and size of each line in the second text of the first slide. It takes anything with
  // slides, so the same function reads the deck here and the editor's document later.
  const lines = ({ slides }: { slides: readonly PptxSlide[] }) => {
    const body = slides[0]!.elements[1]!
    return body.type === 'text' ? body.paragraphs.map(({ level, runs }) => [level ?? 0, runs[0]?.fontSize]) : []
  }
  const { id: elementId } = deck.model.slides[0]!.elements[1]!
  deck.run({ type: 'rewriteSlideText', slideId: 's', elementId, text: 'Boats\nFerries' })
  const [[, fontSize]] = lines(deck.model) as [[number, number]]
  const ranges = [{ paragraphIndex: 1 }]
  deck.run({ type: 'updateParagraphStyle', slideId: 's', elementIds: [elementId], ranges, level: 1 })
  // The upper level has this size of itself, the lower one hasn't.
  expect(lines(deck.model)[1]![1]).toBeLessThan(fontSize)
  deck.run({ type: 'updateTextStyle', slideId: 's', elementIds: [elementId], fontSize })
  const { wrapper } = await open({ source: deck.kernel.save() })
  await page.getByRole('application').getByText('Ferries').last().click()
  const clipboardData = new DataTransfer()
  const send = (type: 'copy' | 'paste') =>
    document.activeElement!.dispatchEvent(new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true }))
  await userEvent.keyboard('{Control>}a{/Control}')
  send('copy')
  // Goes to a new line at the end, so that the pasted lines follow the others instead of replacing
  // them.
  await userEvent.keyboard('{Control>}{End}{/Control}{Enter}')
  send('paste')
  const both = [
    [0, fontSize],
    [1, fontSize],
  ]
  // The two lines twice, with the same levels and the same size.
  await expect.poll(() => lines(wrapper.vm.getDocument()!)).toEqual([...both, ...both])
})

test('an arrow of a symbol font is still one after it was cut and pasted, and an address among Hebrew lines stays at the left', async () => {
  const deck = Deck.create()
  const { id: elementId } = deck.model.slides[0]!.elements[0]!
  // A character from the range for private use: without its symbol font it has no agreed shape. So
  // the font has to travel with it.
  const arrow = { text: '\uF0E0', fontFamily: 'Arial', symbolFontFamily: 'Wingdings' }
  const paragraphs = [
    { rtl: true, runs: [{ text: 'רציף' }] },
    { runs: [{ text: 'a.example' }] },
    { rtl: true, runs: [{ text: 'נמל ' }, arrow] },
  ]
  deck.run({ type: 'rewriteSlideText', slideId: '256', elementId, paragraphs })
  const { wrapper } = await open({ source: deck.kernel.save() })
  await page.getByRole('application').getByText('a.example').last().click()
  await userEvent.keyboard('{Control>}a{/Control}')
  const clipboardData = new DataTransfer()
  const send = (type: 'cut' | 'paste') =>
    document.activeElement!.dispatchEvent(new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true }))
  // Direction of each line and the font of its last run, which in the third line is the symbol.
  const lines = () => {
    const [title] = wrapper.vm.getDocument()!.slides[0]!.elements
    return title?.type === 'text' && title.paragraphs.map(({ rtl, runs }) => [rtl === true, runs.at(-1)?.fontFamily])
  }
  // The font of the first line serves as the measure, as the test has set none for it.
  const font = (lines() as [boolean, string][])[0]![1]
  send('cut')
  // After the cut, one empty line is left. The lines that come later are thus really those from
  // the clipboard.
  await expect.poll(lines).toHaveLength(1)
  send('paste')
  // The middle line runs from left to right between two that run the other way, and has to keep
  // this, whatever its neighbours do.
  await expect.poll(lines).toEqual([
    [true, font],
    [false, font],
    [true, 'Wingdings'],
  ])
})

test('a double click on words just below the frame of another text means these words', async () => {
  const deck = Deck.create()
  const [title, body] = deck.model.slides[0]!.elements as [PptxElement, PptxElement]
  const slideId = '256'
  deck.run({ type: 'rewriteSlideText', slideId, elementId: title.id, text: 'Harbour' })
  deck.run({ type: 'rewriteSlideText', slideId, elementId: body.id, text: 'Boats' })
  const { x, y, width, height } = title
  // The second text begins 7 above the lower edge of the title, so their frames overlap in a
  // narrow strip.
  const below = { elementId: body.id, x, y: y + height - 7, width, height }
  deck.run({ type: 'updateElementGeometry', slideId, elements: [below] })
  const { wrapper, text } = await open({ source: deck.kernel.save() })
  await text.dblClick()
  const { bottom } = document.querySelector('.qrn-kit-ui-selection-overlay')!.getBoundingClientRect()
  const boats = page.getByRole('application').getByText('Boats').last()
  const { top } = boats.element().getBoundingClientRect()
  // On the frame itself, that other text is moved.
  const sourcePosition = { x: 20, y: bottom + 1 - top }
  const targetPosition = { x: 80, y: sourcePosition.y }
  await userEvent.dragAndDrop(boats, boats, { sourcePosition, targetPosition, force: true })
  const areMoved = () => wrapper.vm.getDocument()!.slides[0]!.elements.map((one) => one.x > x + 20)
  await expect.poll(areMoved).toEqual([true, false])
  await userEvent.keyboard('{Control>}z{/Control}')
  await text.dblClick()
  // Two pixels further down, the same spot means the words of the other text. Undo has put the
  // title back before, so that both are where they were.
  await boats.dblClick({ position: { x: 20, y: bottom + 3 - top }, force: true })
  await userEvent.keyboard('Ferries')
  const words = () =>
    wrapper.vm.getDocument()!.slides[0]!.elements.map((one) => one.type === 'text' && one.paragraphs.map(paragraphText))
  await expect.poll(words).toEqual([['Harbour'], ['Ferries']])
})

test('a double click on a merged cell means the word there, also where columns meet or a hair below the line', async () => {
  const deck = Deck.create()
  const table = { slideId: '256', elementId: '256.90' }
  // 28 letters without a blank, long enough to reach across the middle of the merged cell.
  const word = 'harbour'.repeat(4)
  const values = [
    [`At ${word} again`, ''],
    ['合规管理流程', 'Crew'],
  ]
  deck.run({ type: 'addTable', slideId: '256', id: '256.90', values, x: 100, y: 100, width: 600, height: 200 })
  // Joins the two cells of the first row. The line between the columns still goes through there,
  // and the word lies under it.
  const range = { startRow: 0, startColumn: 0, endRow: 0, endColumn: 1 }
  deck.run({ type: 'mergeTableCells', ...table, range })
  await open({ source: deck.kernel.save() })
  await page.getByRole('application').getByText(`At ${word} again`).last().click()
  const line = document.querySelector('.qrn-kit-pptx-track[data-axis="x"]')!.getBoundingClientRect()
  const { top, height } = document.activeElement!.getBoundingClientRect()
  // Once in the middle of the cell's height and once 4 pixels below what is typed in, which is
  // near the line between the rows. Both presses should mean the same word.
  for (const y of [top + height / 2, top + height + 4]) {
    await userEvent.keyboard('{Escape}')
    await page.elementLocator(document.body).dblClick({ position: { x: line.left + line.width / 2, y } })
    await expect.poll(() => document.getSelection()!.toString().trim()).toBe(word)
  }
  const letters = document.getSelection()!.anchorNode!
  // The range covers the blank behind "At", from 2 to 3. A press one pixel into it, on the side of
  // "At", selects "At" and not the long word.
  const blank = document.createRange()
  blank.setStart(letters, 2)
  blank.setEnd(letters, 3)
  const { left: edge } = blank.getBoundingClientRect()
  await page.elementLocator(document.body).dblClick({ position: { x: edge + 1, y: top + height / 2 } })
  await expect.poll(() => document.getSelection()!.toString()).toBe('At')
  // No spaces tell its words.
  const { left, width, bottom } = page.getByText('合规管理流程').last().element().getBoundingClientRect()
  // 0.62 of the width of six characters is 3.7, so the press is on the fourth one. It belongs to
  // the word made of the third and fourth. ArrowRight ends the selection, so the second round
  // can't pass with the first one's.
  for (const y of [bottom + 1, bottom - 6]) {
    await page.elementLocator(document.body).dblClick({ position: { x: left + width * 0.62, y } })
    await expect.poll(() => document.getSelection()!.toString()).toBe('管理')
    await userEvent.keyboard('{ArrowRight}')
  }
  // Before its line one types in front of it.
  const crew = page.getByText('Crew').last().element()
  const cell = crew.closest('td')!.getBoundingClientRect()
  // Three pixels into the cell is before its first letter, so the caret comes to the start of the
  // line and "Our " stands in front.
  await page.elementLocator(document.body).click({
    position: { x: cell.left + 3, y: crew.getBoundingClientRect().top + 4 },
  })
  await userEvent.keyboard('Our ')
  await expect.element(page.getByText('Our Crew').last()).toBeVisible()
  // The last row is one to its frame.
  await page.elementLocator(document.body).click({ position: { x: edge, y: top + height / 2 } })
  await page.elementLocator(document.body).click({ position: { x: cell.right - 20, y: cell.bottom - 4 } })
  await userEvent.keyboard('s')
  await expect.element(page.getByText('Our Crews').last()).toBeVisible()
  // From outside its last line is the frame, which means the whole table.
  await page.elementLocator(document.body).click({ position: { x: cell.right - 20, y: cell.bottom + 2 } })
  await userEvent.keyboard('{Delete}')
  await expect.poll(() => document.querySelector('[role="application"] td')).toBeNull()
})

test('a slide that is dragged into the free room below the last one is the last', async () => {
  const { wrapper } = await open()
  const ids = () => wrapper.vm.getDocument()!.slides.map(({ id }) => id)
  const [first, second] = ids()
  const list = document.querySelector('.qrn-kit-pptx-slide-list')!
  // Twenty pixels above the lower end of the list, below its two slides.
  const clientY = list.getBoundingClientRect().bottom - 20
  // `dispatchEvent` gives false when a listener has called `preventDefault`. For `dragover` that
  // is how a page says that it accepts a drop.
  const drag = (type: string, over = list) =>
    over.dispatchEvent(new DragEvent(type, { bubbles: true, cancelable: true, clientY }))
  drag('dragstart', list.querySelector('[data-slide-id]')!)
  // Whoever keeps the event from the browser takes what is dropped.
  expect(drag('dragover')).toBe(false)
  drag('drop')
  await expect.poll(ids).toEqual([second, first])
})

test('a section whose only slide was deleted is still in the list, in its place', async () => {
  const deck = Deck.create()
  // A third slide, so that each of the three sections gets exactly one.
  deck.run({ type: 'createSlide', id: 'a', index: 2 })
  const ids = deck.model.slides.map(({ id }) => id)
  for (const [index, name] of ['Quay', 'Pier', 'Dock'].entries())
    deck.run({ type: 'createSection', name, slideIds: [ids[index]!], index })
  const { wrapper } = await open({ source: deck.kernel.save() })
  const names = () => Array.from(document.querySelectorAll('.qrn-kit-pptx-slide-list span'), (one) => one.textContent)
  // The list has other texts in it, too. The filter leaves the names of the sections, in the order
  // in which they stand.
  const sections = () => names().filter((name) => /^(?:Quay|Pier|Dock)$/.test(name))
  await expect.poll(sections).toEqual(['Quay', 'Pier', 'Dock'])
  await page.getByRole('button', { name: /^Slide 2/ }).click()
  // The numbers say how many slides are left after each Delete. The names and their order stay the
  // same, with first one and then two sections empty.
  for (const left of [2, 1]) {
    await userEvent.keyboard('{Delete}')
    await expect.poll(() => wrapper.vm.getDocument()!.slides).toHaveLength(left)
    await expect.poll(sections).toEqual(['Quay', 'Pier', 'Dock'])
  }
})

test('the list of slides keeps its place while another document is shown', async () => {
  const deck = Deck.create()
  deck.run(...Array.from({ length: 20 }, () => ({ type: 'createSlide' }) as const))
  await open({ source: deck.kernel.save() })
  const list = document.querySelector<HTMLElement>('.qrn-kit-pptx-slide-list')!
  // The direct child of the host is the editor itself. Its height is set so that the list is too
  // long for it and has to scroll.
  const { style } = list.closest<HTMLElement>('body > * > *')!
  style.height = '800px'
  await page.getByRole('button', { name: /^Slide 20/ }).click()
  const { scrollTop } = list
  expect(scrollTop).toBeGreaterThan(500)
  // A hidden element loses its scroll position. Three frames pass after each change, which gives
  // whatever watches sizes the time to act before the place is compared.
  for (const display of ['none', '']) {
    style.display = display
    for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
  }
  expect(list.scrollTop).toBe(scrollTop)
})

test('what is inserted on a slide chosen in the list has the keyboard, so that Delete takes back it alone', async () => {
  const { wrapper } = await open()
  const kinds = () => wrapper.vm.getDocument()!.slides.map(({ elements }) => elements.map(({ type }) => type))
  // The focus is in the list now, where Delete would mean the slide. Inserting the chart has to
  // move it to the chart.
  await page.getByRole('button', { name: /^Slide 2/ }).click()
  await page.getByRole('tab', { name: 'Insert' }).click()
  await button('Chart').click()
  await page.getByRole('menuitem', { name: 'Pie', exact: true }).click()
  await expect.poll(() => kinds()[1]).toContain('chart')
  await userEvent.keyboard('{Delete}')
  await expect.poll(() => kinds()[1]).not.toContain('chart')
  // Had Delete gone to the list, the chart would be gone as well, but with its whole slide. The
  // number of slides tells the two apart.
  expect(kinds()).toHaveLength(2)
})

test('after the menu of an object on a slide chosen in the list, Delete takes the object, not the slide', async () => {
  const { wrapper, text } = await open()
  const slides = () => wrapper.vm.getDocument()!.slides
  const { length } = slides()
  await page.getByRole('button', { name: /^Slide 1/ }).click()
  await text.click({ button: 'right' })
  await expect.element(page.getByRole('menuitem', { name: 'Delete', exact: true })).toBeVisible()
  await userEvent.keyboard('{Escape}')
  // Closing the menu could give the focus back to the list, where it was before. It has to go to
  // the slide, as the object on it was pressed last.
  await expect.poll(() => document.activeElement?.role).toBe('application')
  await userEvent.keyboard('{Delete}')
  // The title is gone by its words, and the check after it makes sure that its slide isn't.
  await expect.poll(() => JSON.stringify(slides())).not.toContain('Harbour')
  expect(slides()).toHaveLength(length)
})

test('taking a step back leads to where one was: the slide before a new one, and the object that was moved', async () => {
  const { wrapper, text } = await open()
  const ids = () => wrapper.vm.getDocument()!.slides.map(({ elements }) => elements.map(({ id }) => id))
  // The ids of both elements on the first slide, by which the order can be checked later. The
  // default keeps the types content if there were no slide.
  const [[title, other] = [], second] = ids()
  await page.getByRole('button', { name: /^Slide 1/ }).click()
  await userEvent.keyboard('{Control>}d{/Control}')
  await expect.poll(ids).toHaveLength(3)
  // Undo removes the copy that was shown. The slide that it was made from must be the current one
  // again, not the one that moved up into its place.
  await userEvent.keyboard('{Control>}z{/Control}')
  await expect.element(page.getByRole('button', { name: /^Slide 1/ })).toHaveAttribute('aria-current', 'true')
  await text.click()
  await userEvent.keyboard('{Escape}')
  await button('Arrange').click()
  await page.getByRole('menuitem', { name: 'Bring to front', exact: true }).click()
  // To the front means to the end of the list: the title now comes behind the other element.
  await expect.poll(ids).toEqual([[other, title], second])
  await userEvent.keyboard('{Control>}z{/Control}')
  await expect.poll(ids).toEqual([[title, other], second])
  // Deletes without a click, to see what is selected after the undo. It has to be the title, so
  // the other element remains.
  await userEvent.keyboard('{Delete}')
  await expect.poll(ids).toEqual([[other], second])
  // Also from a slide that one went to by its number.
  await page.getByRole('textbox', { name: /^Slide number/ }).click()
  // Goes to slide 2 by its number and undoes from there. The change was on slide 1, and it still
  // is the next to be undone.
  await userEvent.keyboard('2{Enter}{Control>}z{/Control}')
  await expect.poll(ids).toEqual([[title, other], second])
})

test('a slide style is for all slides, also for one that had a style of its own, or for the selected ones', async () => {
  const { wrapper, runs } = await open()
  // A ground of the slide's own comes before the one that it has from its layout or master.
  const grounds = () =>
    wrapper.vm.getDocument()!.slides.map(({ background, inheritedBackground }) => background ?? inheritedBackground)
  // The menu has each style twice under the same name: in the first group, 0, for all slides, in
  // the second, 1, for the selected ones.
  const choose = async (name: string, group: number) => {
    await button('Slide style').click()
    await page.getByRole('menuitem', { name, exact: true }).nth(group).click()
  }
  await page.getByRole('tab', { name: 'Design' }).click()
  await page.getByRole('button', { name: /^Slide 1/ }).click()
  await choose('Night', 1)
  // Night for the first slide alone: the second one is still white. Sand for all then has to reach
  // the first one too, although it has a ground of its own by now.
  await expect.poll(grounds).toEqual(['#111827', '#FFFFFF'])
  await choose('Sand', 0)
  await expect.poll(grounds).toEqual(['#FAF3E7', '#FAF3E7'])
  // The style also changes the colour of the letters, not just what is behind them.
  expect(runs()[0]?.color).toBe('#4A3624')
})

// Both rows change the markup of the master before the file is opened. The first replaces "bg1"
// just where the tag ends right after it, so other uses of the name stay. The second puts a fixed
// grey in place of the whole ground.
test.each([
  ['names the light colour for its ground', /"bg1"(?=\/>)/g, '"lt1"'],
  [
    'has a ground that follows no theme',
    /<p:bg>.*?<\/p:bg>/s,
    '<p:bg><p:bgPr><a:solidFill><a:srgbClr val="808080"/></a:solidFill><a:effectLst/></p:bgPr></p:bg>',
  ],
])('a dark slide style is dark, also where the master %s', async (_, usual, own) => {
  // Unpacks the deck, changes the one master and packs it again. The other parts go through
  // untouched.
  const parts = [...readZip(Deck.create().kernel.save()).values()].map((one) => {
    const markup = () => new TextDecoder().decode(one.bytes())
    const isMaster = one.name.endsWith('slideMaster1.xml')
    return isMaster ? createZipEntry(one.name, new TextEncoder().encode(markup().replace(usual, own))) : one
  })
  const { wrapper } = await open({ source: writeZip(parts) })
  await page.getByRole('tab', { name: 'Design' }).click()
  await button('Slide style').click()
  await page.getByRole('menuitem', { name: 'Night', exact: true }).first().click()
  const grounds = () => wrapper.vm.getDocument()!.slides.map(({ inheritedBackground }) => inheritedBackground)
  // Both slides take their ground from above and have none of their own here, so the style must
  // have reached the master itself.
  await expect.poll(grounds).toEqual(['#111827', '#111827'])
})

test('a footer that is not for title slides leaves these, and stays away', async () => {
  const { wrapper } = await open()
  // True for a slide that has an element in the place for slide numbers.
  const numbered = () =>
    wrapper.vm.getDocument()!.slides.map(({ elements }) => elements.some((one) => one.placeholder?.type === 'sldNum'))
  // Opens the dialog from the second slide, which isn't a title slide, each time anew.
  const openDialog = async () => {
    await page.getByRole('button', { name: /^Slide 2/ }).click()
    await button('Footer').click()
  }
  const bare = page.getByRole('checkbox', { name: 'Not on title slides' })
  await page.getByRole('tab', { name: 'Insert' }).click()
  await openDialog()
  await page.getByRole('checkbox', { name: 'Slide number' }).click()
  await button('Apply to all').click()
  // First both slides get a number, so that its absence later is the work of the checkbox and not
  // of the start.
  await expect.poll(numbered).toEqual([true, true])
  await openDialog()
  await bare.click()
  await button('Apply to all').click()
  await expect.poll(numbered).toEqual([false, true])
  // The dialog is opened a third time to see that the choice was taken from the presentation, not
  // from what the dialog last showed.
  await openDialog()
  await expect.element(bare).toBeChecked()
})

test('lists and emphasis that are pasted into a cell stay, and Backspace takes a bullet there too', async () => {
  const deck = Deck.create()
  deck.run({ type: 'addTable', slideId: '256', values: [['Quay']], x: 100, y: 20, width: 300, height: 60 })
  const { wrapper } = await open({ source: deck.kernel.save() })
  // The double click selects "Quay", so what is pasted takes its place.
  await page.getByRole('application').getByText('Quay').dblClick({ force: true })
  const clipboardData = new DataTransfer()
  // Both forms are on the clipboard, as programs put them there. Bullets and slant are in the HTML
  // alone, so they show which one was used.
  clipboardData.setData('text/html', '<ul><li>Old <i>pier</i></li><li>Mole</li></ul>')
  clipboardData.setData('text/plain', 'Old pier\nMole')
  const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
  document.activeElement!.dispatchEvent(event)
  // For each line whether it has a bullet, then its runs, with asterisks around slanted ones.
  const lines = () =>
    wrapper.vm
      .getDocument()!
      .slides[0]!.elements.flatMap((one) => (one.type === 'table' ? one.rows[0]!.cells[0]!.text : []))
      .map(({ bullet, runs }) => [bullet === true, ...runs.map(({ text, italic }) => (italic ? `*${text}*` : text))])
  await expect.poll(lines).toEqual([
    [true, 'Old ', '*pier*'],
    [true, 'Mole'],
  ])
  // The caret is at the end of what was pasted, in "Mole". Backspace at the start of that line
  // takes the bullet and doesn't join the line to the one above.
  await userEvent.keyboard('{Home}{Backspace}')
  await expect.poll(lines).toEqual([
    [true, 'Old ', '*pier*'],
    [false, 'Mole'],
  ])
})

test('a guide that is dragged stays itself when somebody else takes another one away', async () => {
  const { wrapper } = await open()
  const vertical = (position: number) => ({ orientation: 'vert', position }) as const
  const setGuides = (...places: number[]) =>
    wrapper.vm.run([{ type: 'updatePresentationView', view: { guides: places.map(vertical) } }])
  // Three guides, and the one at index 1, at 300, is taken hold of below.
  setGuides(100, 300, 500)
  await page.getByRole('tab', { name: 'View', exact: true }).click()
  await button('Guides').click()
  const guide = () =>
    document.querySelectorAll('[role="separator"][aria-orientation="vertical"].qrn-kit-pptx-guide')[1]!
  await expect.poll(guide).toBeTruthy()
  const drag = guide()
  // Pointers that tests make up can't be captured.
  Object.assign(drag, { setPointerCapture() {} })
  const { x, y } = drag.getBoundingClientRect()
  // `across` is how far the pointer is from where it was pressed.
  const send = (type: string, across: number) =>
    drag.dispatchEvent(
      new PointerEvent(type, { pointerId: 1, bubbles: true, cancelable: true, clientX: x + across, clientY: y + 20 }),
    )
  send('pointerdown', 0)
  send('pointermove', 40)
  // The guide at 100 is gone while the pointer is down. Index 1 is now the guide at 500, so a drag
  // that goes by the index would move the wrong one.
  setGuides(300, 500)
  send('pointerup', 40)
  expect(wrapper.vm.getDocument()!.view!.guides!.map(({ position }) => position)).toEqual([300, 500])
})

test('tabs before the lines of a plain text that is pasted into a list are levels', async () => {
  const { wrapper, text } = await open()
  await text.click()
  // Makes a new slide, writes its title and goes on to the text below, which is a list.
  await userEvent.keyboard('{Control>}m{/Control}Night{Control>}{Enter}{/Control}')
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', 'Dough\n\tfirst mix\n\t\trest\nOven')
  const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
  document.activeElement!.dispatchEvent(event)
  // The level before the words of each line. One tab gives level 1 and two give level 2, and the
  // tabs themselves are no longer in the text.
  const lines = () =>
    wrapper.vm
      .getDocument()!
      .slides[1]!.elements.flatMap((one) => (one.type === 'text' ? one.paragraphs : []))
      .map((line) => `${line.level ?? 0} ${paragraphText(line)}`)
  await expect.poll(lines).toEqual(['0 Night', '0 Dough', '1 first mix', '2 rest', '0 Oven'])
  // Programs that take only texts get the list as it is read.
  await userEvent.keyboard('{Control>}a{/Control}')
  const copied = new DataTransfer()
  document.activeElement!.dispatchEvent(
    new ClipboardEvent('copy', { clipboardData: copied, bubbles: true, cancelable: true }),
  )
  // As plain text the levels are written as blanks, four for each, with the bullet behind them.
  // The title isn't in it, since Ctrl+A means the text that one types in.
  expect(copied.getData('text/plain')).toBe('• Dough\n    • first mix\n        • rest\n• Oven')
})

test('a photo behind a slide covers it in its own proportions, and stays when all slides get another style', async () => {
  const { wrapper } = await open()
  // A square, so that any change of its proportions can be seen in the size.
  const canvas = new OffscreenCanvas(40, 40)
  canvas.getContext('2d')!.fillRect(0, 0, 40, 40)
  const photo = new File([await canvas.convertToBlob()], 'sea.png', { type: 'image/png' })
  // Reads the size of the picture that is really kept, from its own data and not from anything
  // noted in the slide.
  const size = async () => {
    const address = wrapper.vm.getDocument()!.slides[0]!.backgroundFill?.image?.src
    return address && pictureSize(await (await fetch(address)).blob())
  }
  await page.getByRole('application').click({ button: 'right', position: { x: 400, y: 20 } })
  await page.getByRole('menuitem', { name: 'Format background and size…' }).click()
  await expect.element(page.getByText('Picture…')).toBeVisible()
  await userEvent.upload(document.querySelector('[data-inspector-section="slide"] input[type=file]')!, photo)
  // The height went from 40 to 23 with the width unchanged: the photo is cut to the wide shape of
  // the slide, not squeezed into it.
  await expect.poll(size).toEqual({ width: 40, height: 23 })
  await page.getByRole('tab', { name: 'Design' }).click()
  await button('Slide style').click()
  // The first entry of that name is the one for all slides. The second slide shows that it worked,
  // while the photo on the first is still the same size.
  await page.getByRole('menuitem', { name: 'Sand', exact: true }).first().click()
  await expect.poll(() => wrapper.vm.getDocument()!.slides[1]!.inheritedBackground).toBe('#FAF3E7')
  expect(await size()).toEqual({ width: 40, height: 23 })
})

test('a plain line that Tab made a point is plain again after Shift+Tab', async () => {
  const deck = Deck.create()
  deck.run({ type: 'addTextBox', slideId: '256', text: 'Ferry\nIslands', x: 600, y: 400, width: 300, height: 60 })
  const { wrapper } = await open({ source: deck.kernel.save() })
  // The four properties that making a point can set on the second line. `|| {}` makes all of them
  // undefined if the box isn't a text.
  const line = () => {
    const box = wrapper.vm.getDocument()!.slides[0]!.elements.at(-1)!
    const { level, bullet, marginLeft, indent } = (box.type === 'text' && box.paragraphs[1]) || {}
    return [level, bullet, marginLeft, indent]
  }
  await page.getByRole('application').getByText('Islands').last().click()
  // A busy browser tells only after the next key where the caret is.
  const silence = new AbortController()
  const { signal } = silence
  // Catches the event at the window before it gets to the document, so the editor hears nothing of
  // where the caret went. Tab then has to look for itself.
  window.addEventListener('selectionchange', (event) => event.stopPropagation(), { capture: true, signal })
  await userEvent.keyboard('{Home}{Tab}')
  // Takes the listener away again, since from here on the editor should hear of the caret as
  // usual.
  silence.abort()
  await expect.poll(() => line().slice(0, 2)).toEqual([1, true])
  await userEvent.keyboard('{End}{Shift>}{Tab}{/Shift}')
  // The margins have to go as well as the bullet. A line that kept them would be plain in name,
  // but still stand further in.
  await expect.poll(line).toEqual([undefined, undefined, undefined, undefined])
})

test('Tab takes all chosen lines a level down, each from its own', async () => {
  const deck = Deck.create()
  const place = { x: 600, y: 400, width: 300, height: 90 }
  deck.run({ type: 'addTextBox', slideId: '256', id: '256.9', text: 'Ferry\nIslands\nBoats', ...place })
  const ranges = [{ paragraphIndex: 2 }]
  // "Boats" is a point one level down already, while the two lines above it are plain.
  deck.run({ type: 'updateParagraphStyle', slideId: '256', elementIds: ['256.9'], ranges, level: 1, bullet: true })
  const { wrapper } = await open({ source: deck.kernel.save() })
  await page.getByRole('application').getByText('Boats').last().click()
  // Selects from the end of "Boats" up into "Islands", so "Ferry" is out of it. Both chosen lines
  // go down by one: 0 to 1, and 1 to 2.
  await userEvent.keyboard('{End}{Shift>}{ArrowUp}{/Shift}{Tab}')
  const lines = () => {
    const box = wrapper.vm.getDocument()!.slides[0]!.elements.at(-1)!
    return box.type === 'text' && box.paragraphs.map((one) => [paragraphText(one), one.level ?? 0])
  }
  await expect.poll(lines).toEqual([
    ['Ferry', 0],
    ['Islands', 1],
    ['Boats', 2],
  ])
})

test('the caret is never before a bullet: from the first word it goes to the line above, and Shift+End chooses the words', async () => {
  const deck = Deck.create()
  const target = { slideId: '256', elementIds: ['256.9'] }
  const place = { x: 600, y: 400, width: 300, height: 60 }
  deck.run({ type: 'addTextBox', slideId: '256', id: '256.9', text: 'Ferry\nIslands', ...place })
  deck.run({ type: 'updateParagraphStyle', ...target, bullet: true })
  const { wrapper } = await open({ source: deck.kernel.save() })
  await page.getByRole('application').getByText('Islands').last().click()
  // Shift+End selects "Islands", and "Boats" replaces it. From its start, ArrowLeft leads behind
  // "Ferry", where the "!" goes. One step to the right is back before "Boats", the next behind its
  // "B", where the "-" goes. A stop before the bullet would shift that by one.
  await userEvent.keyboard('{Home}{Shift>}{End}{/Shift}Boats{Home}{ArrowLeft}!{ArrowRight}{ArrowRight}-')
  const box = () => wrapper.vm.getDocument()!.slides[0]!.elements.at(-1)!
  const lines = (one: PptxElement) => (one.type === 'text' ? one.paragraphs.map(paragraphText) : [])
  await expect.poll(() => lines(box())).toEqual(['Ferry!', 'B-oats'])
  // A line that is chosen whole is typed over alone, and cut whole.
  await page.getByRole('application').getByText('Ferry!').last().tripleClick()
  await userEvent.keyboard('Quay')
  await expect.poll(() => lines(box())).toEqual(['Quay', 'B-oats'])
  await page.getByRole('application').getByText('Quay').last().tripleClick()
  // Cutting takes the break along, so that no empty line stays behind.
  await userEvent.keyboard('{Control>}x{/Control}')
  await expect.poll(() => lines(box())).toEqual(['B-oats'])
})

// "lightbrown" ends with the very word that it replaces, so a comparison of old and new text could
// take it for something put in front of "brown". "umber" has no such ending.
test.each(['umber', 'lightbrown'])('%s typed over a word looks like it, what follows elsewhere not', async (color) => {
  const deck = Deck.create()
  const target = { slideId: '256', elementId: '256.9' }
  deck.run(
    { type: 'addTextBox', slideId: '256', id: '256.9', text: 'a brown roof', x: 600, y: 400, width: 300, height: 32 },
    {
      type: 'updateTextRangeStyle',
      ...target,
      ranges: [{ paragraphIndex: 0, startOffset: 2, endOffset: 7 }],
      italic: true,
    },
  )
  const { wrapper } = await open({ source: deck.kernel.save() })
  await page.getByRole('application').getByText('brown').last().dblClick()
  // Typed over the slanted "brown", letters 2 to 7. ArrowRight then steps over the blank, and "new
  // " is typed in the plain part of the line.
  await userEvent.keyboard(`${color}{ArrowRight}new `)
  const runs = () => {
    const box = wrapper.vm.getDocument()!.slides[0]!.elements.at(-1)!
    return box.type === 'text' && box.paragraphs[0]!.runs.map(({ text, italic }) => [text, Boolean(italic)])
  }
  await expect.poll(runs).toEqual([
    ['a ', false],
    [color, true],
    [' new roof', false],
  ])
})

test('a text box breaks its lines while one types in it', async () => {
  const deck = Deck.create()
  const box = { x: 600, y: 400, width: 120, height: 32 }
  deck.run({ type: 'addTextBox', slideId: '256', text: 'Ferry', ...box })
  await open({ source: deck.kernel.save() })
  await page.getByRole('application').getByText('Ferry').last().click()
  // Far more than fits into 120, so the line has to break at the blanks.
  await userEvent.keyboard('{End} to Northumberlandshire')
  const typed = document.querySelector<HTMLElement>('[data-editor-editing]')!
  expect(typed.textContent).toBe('Ferry to Northumberlandshire')
  // `scrollWidth` grows beyond the box when something sticks out of it, as one long line would.
  expect(typed.scrollWidth).toBeLessThanOrEqual(box.width)
})

test('a box whose lines never break grows and shrinks with them, around their middle', async () => {
  const deck = Deck.create()
  const target = { slideId: '256', elementIds: ['256.9'] }
  // From 600 and 300 wide: the middle is at 750, and the last check looks for it there.
  deck.run({ type: 'addTextBox', slideId: '256', id: '256.9', text: 'Ferry', x: 600, y: 400, width: 300, height: 32 })
  deck.run({ type: 'updateTextBoxFormat', ...target, wrap: 'none' })
  deck.run({ type: 'updateParagraphStyle', ...target, align: 'ctr' })
  const { wrapper } = await open({ source: deck.kernel.save() })
  const box = () => wrapper.vm.getDocument()!.slides[0]!.elements.at(-1)!
  await page.getByRole('application').getByText('Ferry').last().click()
  // One letter makes the box fit its words, which need less than 100 of the 300.
  await userEvent.keyboard('{End}s')
  await expect.poll(() => box().width).toBeLessThan(100)
  const { width } = box()
  await userEvent.keyboard(' to the islands')
  await expect.poll(() => box().width).toBeGreaterThan(2 * width)
  // The text is centred, so the box has to grow to both sides alike. Growing to the right alone
  // would move its middle.
  expect(box().x + box().width / 2).toBeCloseTo(750)
})

test('after a show the keys are at the slide that it ended with', async () => {
  const { wrapper } = await open()
  await page.getByRole('button', { name: /^Slide 1/ }).click()
  await userEvent.keyboard('{F5}')
  await expect.poll(() => document.activeElement?.getAttribute('role')).toBe('dialog')
  // One step on and then out. The show began with slide 1, so the second entry of the list should
  // have the focus.
  await userEvent.keyboard('{ArrowRight}{Escape}')
  await expect
    .poll(() => document.activeElement?.getAttribute('data-slide-id'))
    .toBe(wrapper.vm.getDocument()!.slides[1]!.id)

  await page.getByRole('tab', { name: 'Slide Show' }).click()
  await button('From beginning').click()
  // Waits until the show has the keyboard, as Escape would otherwise go to the editor and end
  // nothing.
  await expect.poll(() => document.activeElement?.getAttribute('role')).toBe('dialog')
  await userEvent.keyboard('{Escape}')
  await expect
    .poll(() => document.activeElement?.getAttribute('data-slide-id'))
    .toBe(wrapper.vm.getDocument()!.slides[0]!.id)
})

test('a photo that is dropped on a slide comes where it was dropped, as far as the slide goes', async () => {
  const { wrapper } = await open()
  const canvas = new OffscreenCanvas(60, 40)
  canvas.getContext('2d')!.fillRect(0, 0, 60, 40)
  const photo = new File([await canvas.convertToBlob()], 'sea.png', { type: 'image/png' })
  const sheet = document.querySelector('.qrn-kit-pptx-stage__sheet')!
  const { left, top, width, height } = sheet.getBoundingClientRect()
  const { slideSize } = wrapper.vm.getDocument()!
  // For each picture its middle, as a share of the slide's width, and its lower edge in the units
  // of the slide.
  const places = () =>
    wrapper.vm
      .getDocument()!
      .slides[0]!.elements.filter(({ type }) => type === 'image')
      .map(({ x, y, width: w, height: h }) => [(x + w / 2) / slideSize.width, y + h].map((value) => +value.toFixed(2)))
  // Two drops, both at a quarter of the width: one at three quarters of the height and one a pixel
  // above the lower edge.
  for (const [count, down] of [0.75, 1].entries()) {
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(photo)
    const at = { clientX: left + width * 0.25, clientY: top + height * down - 1 }
    sheet.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true, ...at }))
    await expect.poll(() => places().length).toBe(count + 1)
  }
  expect(places().map(([x]) => x)).toEqual([0.25, 0.25])
  // Centred on the second place, half of the photo would hang out below. It is moved up until its
  // lower edge is that of the slide.
  expect(places()[1]![1]).toBe(slideSize.height)
})

/** On a new slide, whose title is written already, with the keys `next` behind that. */
async function pasteBelowTitle(type: string, content: string, next: string) {
  // With a title in place, the second element is the one empty text that is left. Where it was is
  // noted before anything is pasted, and `next` decides whether one types in it, selects it or
  // does neither.
  const { wrapper } = await open()
  await button('New slide').first().click()
  const elements = () => wrapper.vm.getDocument()!.slides[1]?.elements ?? []
  await expect.poll(() => elements().length).toBe(2)
  const { x, y } = elements()[1]!
  await userEvent.keyboard(`Piers${next}`)
  // The title must no longer be the text that is typed in. Either an empty text is, or none, and
  // both give an empty string.
  await expect.poll(() => document.querySelector('[data-editor-editing]')?.textContent.trim() ?? '').toBe('')
  function paste() {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', 'Pier')
    // A second `setData` of the same type replaces the first. So with "text/plain" the given
    // content is what is pasted, and otherwise "Pier" is there beside it for whoever takes plain
    // text.
    clipboardData.setData(type, content)
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
    document.activeElement!.dispatchEvent(event)
  }
  paste()
  // `paste` is handed out as well, so that a test can repeat the same paste later.
  return { elements, place: { x, y }, paste }
}
/**
 * Ctrl+Enter goes from the title to the text below, so the caret is in it when the paste comes.
 */
const pasteIntoEmptyText = (type: string, content: string) =>
  pasteBelowTitle(type, content, '{Control>}{Enter}{/Control}')

test.each([
  ['s', '"Piers"', 12],
  ['{Enter}s', '"s"', 13],
])(
  'a long text covers neither the title nor the prompt of an empty text, and %s goes on with it',
  async (keys, words, length) => {
    // Two Escapes leave neither a caret nor a selection. Twelve lines each end with a break, and
    // the last break adds no empty line: 12 paragraphs.
    const { elements } = await pasteBelowTitle('text/plain', 'Pier\n'.repeat(12), '{Escape}{Escape}')
    await expect.poll(() => elements().map((one) => one.type === 'text' && one.paragraphs.length)).toEqual([1, 12])
    const [title, text] = elements()
    expect(text!.y).toBeGreaterThanOrEqual(title!.y + title!.height)
    // The caret is behind the last word after the paste. "s" makes it "Piers" in the same 12
    // paragraphs, while Enter first makes a thirteenth.
    await userEvent.keyboard(keys)
    await expect.poll(() => JSON.stringify(elements()[1])).toContain(words)
    expect(elements()[1]).toMatchObject({ paragraphs: { length } })
  },
)

test('what is pressed right after a picture was pasted is meant for that, however long it takes', async () => {
  const { fetch } = window
  // Calls the function that was taken out before the spy was set. Through `window.fetch` it would
  // call itself without end.
  const slowly = async (...given: Parameters<typeof fetch>) => {
    await new Promise((resolve) => setTimeout(resolve, 400))
    return fetch(...given)
  }
  const fetching = vi.spyOn(window, 'fetch').mockImplementation(slowly)
  cleanups.push(() => fetching.mockRestore())
  const dot = document.createElement('canvas').toDataURL()
  const { elements } = await pasteBelowTitle('text/html', `<img src="${dot}">`, '{Escape}')
  // Pressed at once, while the picture is still 400 ms away. The copy has to wait for it and then
  // be one of the picture, which makes two.
  await userEvent.keyboard('{Control>}d{/Control}')
  await expect.poll(() => elements().filter(({ type }) => type === 'image').length).toBe(2)
})

test('a long table that is pasted into an empty text ends on the slide', async () => {
  const row = '<tr style="font-size:10pt"><td>Pier</td><td>12</td></tr>'
  const { elements } = await pasteIntoEmptyText('text/html', `<table>${row.repeat(24)}</table>`)
  await expect.poll(elements).toMatchObject([{}, { type: 'table' }])
  const table = elements()[1] as PptxTableElement
  // The height as the rows are really drawn: text can make a row higher than the number that is
  // noted for it.
  const height = drawnRowHeights(table).reduce((sum, one) => sum + one, 0)
  // The slide ends at 720, so the sum of the rows has to fit between the upper edge of the table
  // and that.
  expect(table.y + height).toBeLessThan(720)
})

test.each([
  [
    'table',
    'text/html',
    '<table><tr><td>Pier</td><td>12</td></tr><tr><td>Quay</td><td>7</td></tr></table>',
    { type: 'table' },
  ],
  [
    'shape',
    OFFICE_DRAWING_MIME_TYPE,
    JSON.stringify({
      kind: 'office-drawing',
      version: 1,
      elements: [{ id: 'a', kind: 'shape', shapeType: 'rect', x: 0, y: 0, width: 90, height: 40, text: 'Pier' }],
    }),
    { type: 'text', width: 90 },
  ],
])('a %s that is pasted into an empty text takes its place', async (_, type, content, expected) => {
  const { elements, place } = await pasteIntoEmptyText(type, content)
  // There are still two elements, and the second is where the empty text was. The shape keeps its
  // own width of 90.
  await expect.poll(elements).toMatchObject([{}, { ...place, ...expected }])
})

test('a table of another slide takes the empty place that is selected', async () => {
  const table = {
    id: '1.2',
    type: 'table',
    x: 0,
    y: 0,
    width: 90,
    height: 40,
    colWidths: [90],
    rows: [{ height: 40, cells: [{ text: [{ runs: [{ text: 'Pier' }] }] }] }],
  }
  // Escape after Ctrl+Enter: the empty text is selected as an object, and one doesn't type in it.
  const keys = '{Control>}{Enter}{/Control}{Escape}'
  const { elements, place } = await pasteBelowTitle(
    PPTX_ELEMENT_CLIPBOARD_MIME,
    JSON.stringify({ elements: [table] }),
    keys,
  )
  // The table has the place of the empty text and also its role, so it is still the content of
  // this layout. Its 90 are stretched to the width there, over 600.
  await expect.poll(elements).toMatchObject([{}, { ...place, type: 'table', placeholder: { type: 'obj' } }])
  expect(elements()[1]!.width).toBeGreaterThan(600)
})

test('text with a table that is pasted into an empty text shares its room and has its letters', async () => {
  const font = 'style="font: 16px Times New Roman"'
  const table = `<table ${font}><tr><td>Pier</td><td>12</td></tr></table>`
  const words = `<p ${font}>Of all the piers, these two are open to boats <b>in winter</b>, too:</p>`
  const { elements, place } = await pasteIntoEmptyText('text/html', words + table)
  // The words stay in the place of the layout, and the table stands to the right of them at the
  // same height.
  await expect.poll(elements).toMatchObject([{}, { ...place, placeholder: {}, type: 'text' }, { type: 'table' }])
  const [, text, beside] = elements()
  expect(beside).toMatchObject({ y: text!.y })
  expect(beside!.x).toBeGreaterThan(text!.x + text!.width)
  // The font that came with the HTML is gone from both, so they look like the rest of the slide.
  expect(JSON.stringify(elements())).not.toContain('Times')
  // Text and table came with one paste, so one undo takes both and leaves the title and the empty
  // text.
  await userEvent.keyboard('{Control>}z{/Control}')
  await expect.poll(elements).toHaveLength(2)
  expect(JSON.stringify(elements())).not.toContain('winter')
})

test('text with a table between it comes as a text and a table, also where the caret is', async () => {
  const table = '<table><tr><td>Pier</td><td>12</td></tr></table>'
  // The lines before and after the table become one text. So there are three elements, with the
  // title, and not four.
  const { elements, paste } = await pasteIntoEmptyText('text/html', `<p>Two piers:</p>${table}<p>That is all.</p>`)
  await expect.poll(elements).toMatchObject([{}, { type: 'text' }, { type: 'table' }])
  // More of them find room below, and then don't lie quite on those.
  for (const count of [5, 7, 9, 11]) {
    await userEvent.keyboard('{Escape}{Escape}')
    paste()
    await expect.poll(elements).toHaveLength(count)
  }
  const tables = elements().filter(({ type }) => type === 'table')
  expect(tables[1]!.y).toBeGreaterThan(tables[0]!.y + tables[0]!.height)
  // Five tables at five heights: even where room runs short, none hides another completely.
  expect(new Set(tables.map(({ y }) => y)).size).toBe(5)
})

test.each([
  ['name', 'above', (table: string) => `<h2>Piers</h2>${table}`],
  ['note', 'below', (table: string) => `${table}<p>¹ Closed</p>`],
])('the %s of a table that is pasted with it stands %s it', async (_, side, html) => {
  const { elements } = await pasteIntoEmptyText('text/html', html('<table><tr><td>Pier</td><td>12</td></tr></table>'))
  await expect.poll(elements).toMatchObject([{}, { type: 'text' }, { type: 'table' }])
  const [, words, table] = elements()
  // Table and words have the same left edge and the same width, so they are read as one. Above or
  // below depends on which came first in the HTML.
  expect(table).toMatchObject({ x: words!.x, width: words!.width })
  if (side === 'above') expect(table!.y).toBeGreaterThan(words!.y)
  else expect(words!.y).toBeGreaterThanOrEqual(table!.y + table!.height)
})

test('a long text with many tables and pictures comes without one touching another', async () => {
  const row = '<tr><td>Pier</td><td>12</td></tr>'
  const picture =
    '<img src="data:image/svg+xml,%3Csvg xmlns=%22http://www.w3.org/2000/svg%22 width=%22300%22 height=%22200%22/%3E">'
  // Twelve times words, a table of four rows and a picture, far more than the slide can show at
  // their usual sizes.
  const part = `<p>Piers</p><table>${row.repeat(4)}</table>${picture}`
  const { elements } = await pasteIntoEmptyText('text/html', part.repeat(12))
  await expect.poll(() => elements().length).toBeGreaterThan(20)
  // Without the title, which was there before.
  const boxes = elements().slice(1)
  // Looks at each pair once, by `at < index`. Two boxes count as touching if they overlap in both
  // directions, and the 1 that is subtracted adds those with a gap of less than 1 between them.
  const covered = boxes.filter((one, index) =>
    boxes.some(
      (other, at) =>
        at < index &&
        Math.min(one.x + one.width, other.x + other.width) > Math.max(one.x, other.x) - 1 &&
        Math.min(one.y + one.height, other.y + other.height) > Math.max(one.y, other.y) - 1,
    ),
  )
  expect(covered).toEqual([])
  // Nothing was made to fit by shrinking it to almost nothing.
  expect(boxes.every(({ width, height }) => width > 10 && height > 10)).toBe(true)
})

test('words of a narrow table stay whole, so that the next table begins below it', async () => {
  // One cell for each word, so a table can be written as a line of words.
  const rowOf = (cells: string) =>
    `<tr>${cells
      .split(' ')
      .map((word) => `<td>${word}</td>`)
      .join('')}</tr>`
  const first = `<table>${rowOf('Anchor Number Length Weight Colour')}${rowOf('Quay 12 4 120 Maroon').repeat(3)}</table>`
  await pasteIntoEmptyText('text/html', `<p>Of the quay.</p>${first}<p>Boats.</p><table>${rowOf('Gannet 9')}</table>`)
  // Measures the tables as they are drawn. A word broken in two would make its row higher than was
  // reckoned, and the first table would reach into the second.
  const tables = () =>
    [...document.querySelectorAll('[role="application"] table')].map((one) => one.getBoundingClientRect())
  await expect.poll(() => tables().length).toBe(2)
  const [above, below] = tables()
  expect(above!.bottom).toBeLessThan(below!.top)
})

test('pictures that are selected together are cropped together, and undone at once', async () => {
  const deck = Deck.create()
  // One picture is wider than high, the other higher than wide, so the crop has to work out a
  // different size for each.
  for (const [index, [width, height]] of [[300, 200] as const, [100, 200] as const].entries()) {
    const canvas = new OffscreenCanvas(width, height)
    canvas.getContext('2d')!.fillRect(0, 0, width, height)
    const src = toDataUrl(new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer()), 'image/png')
    deck.run({
      type: 'addImage',
      slideId: '256',
      src,
      description: `Boat ${index}`,
      x: 500 * index,
      y: 300,
      width,
      height,
    })
  }
  const { wrapper } = await open({ source: deck.kernel.save() })
  const pictures = () => wrapper.vm.getDocument()!.slides[0]!.elements.filter(({ type }) => type === 'image')
  const sizes = () => pictures().map(({ width, height }) => [width, height].map(Math.round))
  const shown = (name: string) => page.getByRole('application').getByAltText(name)
  await shown('Boat 0').click()
  await shown('Boat 1').click({ modifiers: ['Shift'] })
  await page.getByRole('tab', { name: 'Picture' }).click()
  await button('Crop to ratio').click()
  await button('Apply').click()
  // A square in both cases, as large as the shorter side allows: 200 of 300 × 200, and 100 of 100
  // × 200.
  await expect.poll(sizes).toEqual([
    [200, 200],
    [100, 100],
  ])
  // What is made of all pictures next is made of these.
  const next = async () => {
    const { optimizeSources = [] } = wrapper.findComponent(UiImageFormatRibbonGroups).props()
    const all = optimizeSources.map(async ({ source }) =>
      createImageBitmap(await (await fetch(source as string)).blob()),
    )
    return (await Promise.all(all)).map(({ width, height }) => [width, height])
  }
  await expect.poll(next).toEqual([
    [200, 200],
    [100, 100],
  ])
  // Both crops are one step, so a single undo restores both sizes.
  await userEvent.keyboard('{Control>}z{/Control}')
  await expect.poll(sizes).toEqual([
    [300, 200],
    [100, 200],
  ])
})

test('with all pictures the photo behind a slide is made smaller, too', async () => {
  const photo = async (width: number) => {
    const canvas = new OffscreenCanvas(width, width / 2)
    canvas.getContext('2d')!.fillRect(0, 0, width, width / 2)
    return canvas.convertToBlob()
  }
  // The same photo, 400 wide, is used twice: as the ground of the slide and as an object on it.
  const src = toDataUrl(new Uint8Array(await (await photo(400)).arrayBuffer()), 'image/png')
  const deck = Deck.create()
  deck.run(
    { type: 'updateSlideBackgroundFill', slideId: '256', fill: { type: 'image', image: { src } } },
    { type: 'addImage', slideId: '256', src, description: 'Boat', x: 500, y: 300, width: 400, height: 200 },
  )
  const { wrapper } = await open({ source: deck.kernel.save() })
  await page.getByRole('application').getByAltText('Boat').click()
  await page.getByRole('tab', { name: 'Picture' }).click()
  // Found anew at each call, so that its props are those of the moment, also after the pictures
  // were replaced.
  const ribbon = () => wrapper.findComponent(UiImageFormatRibbonGroups)
  const sources = () => ribbon().props().optimizeSources ?? []
  await expect.poll(sources).toHaveLength(2)
  const file = new File([await photo(40)], 'sea.png', { type: 'image/png' })
  // Sends what the ribbon sends when it has made the pictures smaller. The work itself is left
  // out, and a photo 40 wide stands for its result.
  ribbon().vm.$emit(
    'optimizedBatch',
    sources().map((source) => ({ source, file })),
  )
  const widths = () =>
    Promise.all(
      sources().map(async ({ source }) => {
        const { width } = await createImageBitmap(await (await fetch(source as string)).blob())
        return width
      }),
    )
  // Both sources now lead to the small photo, so the ground of the slide was replaced along with
  // the object.
  await expect.poll(widths).toEqual([40, 40])
})

test('Tab leads to a group and then to each text in it, which can be typed into', async () => {
  const deck = Deck.create()
  const slideId = '256'
  const texts = ['Bow', 'Mast', 'Stern']
  texts.forEach((text, index) =>
    deck.run({ type: 'addTextBox', slideId, id: text, text, x: 100 + 200 * index, y: 500, width: 150 }),
  )
  deck.run({ type: 'groupElements', slideId, elementIds: ['Bow', 'Mast'] })
  const { wrapper } = await open({ source: deck.kernel.save() })
  await page.getByRole('application').getByText('Stern').last().click()
  const chosen = () => wrapper.vm.getSelection().elementIds.length
  // Backwards from "Stern". One element is chosen, and two more steps back lead to the group,
  // which counts as two.
  await userEvent.keyboard('{Escape}{Shift>}{Tab}{/Shift}')
  await expect.poll(chosen).toBe(1)
  await userEvent.keyboard('{Shift>}{Tab}{Tab}{/Shift}')
  await expect.poll(chosen).toBe(2)
  // From the group forwards: "Bow", then "Mast". Enter goes into that text with its words
  // selected, so "Sail" replaces them.
  await userEvent.keyboard('{Tab}{Tab}{Enter}Sail')
  const words = () =>
    wrapper.vm.getDocument()!.slides[0]!.elements.flatMap((one) => (one.type === 'text' ? one.paragraphs : []))
  // The last three are the boxes of this test. The texts that the deck came with stand before
  // them.
  await expect.poll(() => words().map(paragraphText).slice(-3)).toEqual(['Bow', 'Sail', 'Stern'])
})
