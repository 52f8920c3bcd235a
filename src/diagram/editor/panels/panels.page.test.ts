/*
 * Drives the mounted editor in a real browser, mostly through its buttons, tabs and keyboard, and
 * checks the document that results. `open` mounts a new drawing and returns functions that read
 * its current pages and elements, while `button` and `tab` find controls by their accessible
 * names. Because edits arrive asynchronously, the tests poll for a state before they take the next
 * step. What a test mounts or registers goes into a shared list that is emptied after it.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { registerFileDelivery } from '@/core/host'
import { renderVsdxPageSvg } from '../../render'
import type { VsdxDocument } from '../../session'
import { VSDX_ELEMENTS_MIME_TYPE } from '../transfer/clipboard'
import VsdxEditor from '../VsdxEditor.vue'

/**
 * Filled by `open` and by tests that mount or register something themselves.
 */
const cleanups: (() => void)[] = []
// `splice(0)` empties the list as it hands over its entries, so no cleanup runs a second time
// after a later test.
afterEach(() => cleanups.splice(0).forEach((clean) => clean()))

/** A new drawing, and a short way to say what stands on its pages. */
async function open() {
  // A fixed window size keeps the layout, and with it the places that are clicked, the same from
  // run to run.
  await page.viewport(1440, 900)
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '900px'
  const wrapper = mount(VsdxEditor, { attachTo: host, props: { fileName: 'plan.vsdx' } })
  cleanups.push(
    () => wrapper.unmount(),
    () => host.remove(),
  )
  // Nothing can be inserted before the editor is ready, and the first load may be slow, hence the
  // long limit of a minute.
  await vi.waitFor(() => expect(wrapper.vm.ready()).toBe(true), 60_000)
  // Functions rather than values: every call asks for the document again, so a poll sees what an
  // edit has changed.
  const pages = () => wrapper.vm.getDocument().pages
  const elements = () => pages()[0]!.elements
  return { wrapper, pages, elements }
}
/**
 * Exact names keep "Connector" from also matching buttons whose longer names contain that word.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const tab = (name: string) => page.getByRole('tab', { name, exact: true })

// The chosen shape moves to a new second page, and a "Subprocess" shape takes its place on the
// first. That shape is selected afterwards, since "Follow link" works at once and brings up the
// new page's tab.
test('shapes come from the panel, take a style, and grow a subprocess that they open', async () => {
  const { pages, elements } = await open()
  await button('Insert Decision').click()
  await expect.poll(() => elements().map(({ name }) => name)).toEqual(['Decision'])
  await tab('Shape format').click()
  await button('Style 5').click()
  await expect.poll(() => elements()[0]).toMatchObject({ fill: '#4472C4', textFormat: { color: '#FFFFFF' } })
  await tab('Insert').click()
  await button('Create from selection').click()
  await expect
    .poll(() => pages().map((one) => one.elements.map(({ name }) => name)))
    .toEqual([['Subprocess'], ['Decision']])
  await button('Follow link').click()
  await expect.element(tab('Subprocess 2')).toHaveAttribute('aria-selected', 'true')
})

// The `loaded` event carries the document, which can draw its pages without further help from the
// editor. The second half calls the renderer directly: the text "Ship it" consists of a bold run
// and a plain one, so two `textLength` attributes are expected, one for each run.
test('whoever embeds a drawing is given it with pictures of its pages, once it is open', async () => {
  const { wrapper, pages } = await open()
  const [opened] = wrapper.emitted<[VsdxDocument]>('loaded')![0]!
  expect(opened.renderPageSvg(pages()[0]!.id)).toMatch(/^<svg/)
  const run = { text: 'Ship', format: { bold: true } }
  const box = {
    x: 0,
    y: 0,
    width: 200,
    height: 50,
    zIndex: 0,
    shapeType: 'rect',
    text: 'Ship it',
    textRuns: [run, { text: ' it' }],
  }
  const shape = { id: 'a', sourceShapeId: 1, kind: 'shape', ...box } as const
  // Letters of other fonts take the room of those that were measured.
  expect(renderVsdxPageSvg({ ...pages()[0]!, elements: [shape] }).match(/ textLength="[\d.]+"/g)).toHaveLength(2)
})

// Mounts the editor itself instead of calling `open`, which would wait until the drawing is ready.
// The registered delivery notes the names of files in place of handing them out.
test('a drawing that is saved while it still loads is saved once, as soon as it is there', async () => {
  const names: string[] = []
  cleanups.push(registerFileDelivery(async ({ fileName }) => void names.push(fileName)))
  const wrapper = mount(VsdxEditor, { attachTo: document.body, props: { fileName: 'plan.vsdx' } })
  cleanups.push(() => wrapper.unmount())
  // Proves that the key presses below really come before the drawing is there.
  expect(wrapper.vm.ready()).toBe(false)
  // Two presses of Ctrl+S while loading are to end in a single delivery of `plan.vsdx`.
  for (let press = 0; press < 2; press++) await wrapper.trigger('keydown', { key: 's', ctrlKey: true })
  await expect.poll(() => names).toEqual(['plan.vsdx'])
})

// Steps share their x, and the second begins below the bottom edge of the first, with a gap. Lanes
// touch: the second starts exactly one lane height further down.
test('what is chosen in the panel comes one after the other: steps below one another, lanes side by side', async () => {
  const { elements } = await open()
  const places = () => elements().map(({ x, y, height }) => [x, y, height] as const)
  for (const count of [1, 2]) {
    await button('Insert Decision').click()
    await expect.poll(() => elements().length).toBe(count)
  }
  const [first, second] = places()
  expect(second![0]).toBe(first![0])
  expect(second![1]).toBeGreaterThan(first![1] + first![2])
  await tab('Cross-Functional Flowchart Shapes').click()
  // Counting goes on at 3 because the two decisions are still on the page.
  for (const count of [3, 4]) {
    await button('Insert Swimlane').click()
    await expect.poll(() => elements().length).toBe(count)
  }
  const lanes = elements().filter(({ name }) => name?.includes('lane'))
  // Offsets are taken from the first lane, so the test doesn't depend on where on the page the
  // lanes begin.
  expect(lanes.map(({ y }) => y - lanes[0]!.y)).toEqual([0, lanes[0]!.height])
})

// F2 opens the text of the inserted shape, and Ctrl+Shift+Left selects its last word, "now". After
// the cut the text is still open, so "later" lands where "now" stood. One element in the result
// shows that the shape itself stayed.
test('"Cut" takes the chosen letters of an open text, not its shape', async () => {
  const { elements } = await open()
  await button('Insert Decision').click()
  await expect.poll(() => elements().length).toBe(1)
  await userEvent.keyboard('{F2}Ship now{Control>}{Shift>}{ArrowLeft}{/Shift}{/Control}')
  await tab('Home').click()
  await button('Cut').click()
  await userEvent.keyboard('later{Escape}')
  await expect.poll(() => elements().map((one) => one.kind === 'shape' && one.text)).toEqual(['Ship later'])
})

// Ctrl+B turns bold on with nothing selected, and the "Bold" button turns it off again. Going to
// the ribbon in between must neither close the text nor lose the caret, as typing goes on right
// after it.
test('emphasis that is chosen at the caret is for what is typed next, until it is taken off again', async () => {
  const { elements } = await open()
  await button('Insert Decision').click()
  await expect.poll(() => elements().length).toBe(1)
  await userEvent.keyboard('{F2}Ship {Control>}b{/Control}now')
  await tab('Home').click()
  await button('Bold').click()
  await userEvent.keyboard(' or later{Escape}')
  const runs = () => elements().flatMap((one) => (one.kind === 'shape' && one.textRuns ? one.textRuns : []))
  // A run without a format counts as not bold, so the test doesn't care whether plain text states
  // it.
  await expect
    .poll(() => runs().map(({ text, format }) => [text, format?.bold ?? false]))
    .toEqual([
      ['Ship ', false],
      ['now', true],
      [' or later', false],
    ])
})

// Typing without F2 opens the text of the selected shape. "Quay" replaces the content of the first
// slot, and the second keeps its placeholder "Text".
test('what is typed on a new shape with several texts takes the place of the first', async () => {
  const { elements } = await open()
  await page.getByRole('searchbox', { name: 'Search shapes' }).fill('titled step')
  await button('Insert Titled Step').click()
  await userEvent.keyboard('Quay{Escape}')
  const texts = () => elements().map((one) => one.kind === 'shape' && one.geometry?.textSlots?.map(({ text }) => text))
  await expect.poll(texts).toEqual([['Quay', 'Text']])
})

// Pasted plain text becomes a shape of its own, and the keys pressed next are added to the end of
// its text instead of replacing it. Enter adds a line break there.
test.each([
  ['a letter', 's at noon', 'High tides at noon'],
  ['a new line', '{Enter}at noon', 'High tide\nat noon'],
])('%s right after a text was pasted goes on with it', async (_, keys, expected) => {
  const { elements } = await open()
  await button('Insert Decision').click()
  await expect.poll(() => elements().length).toBe(1)
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', 'High tide')
  const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
  // The event goes to whatever has the focus, as a real paste would; it bubbles from there to the
  // editor.
  document.activeElement!.dispatchEvent(event)
  await expect.poll(() => elements().length).toBe(2)
  await userEvent.keyboard(`${keys}{Escape}`)
  // The decision is on the page too, so the pasted text is looked for among the texts.
  await expect.poll(() => elements().map((one) => one.kind === 'shape' && one.text)).toContain(expected)
})

// The same shape, flush with the bottom right corner, is pasted three times. The first copy keeps
// its place, and later ones step inwards by 16 pixels each, since a step outwards would take them
// over the edge.
test('copies of what stands at the edge of a page don’t hang over it', async () => {
  const { elements, pages } = await open()
  await button('Insert Decision').click()
  await expect.poll(() => elements().length).toBe(1)
  const { width, height } = pages()[0]!
  const [first] = elements()
  const atEdge = { ...first!, id: 'edge', x: width - first!.width, y: height - first!.height }
  for (const count of [2, 3, 4]) {
    const clipboardData = new DataTransfer()
    clipboardData.setData(VSDX_ELEMENTS_MIME_TYPE, JSON.stringify([atEdge]))
    document.activeElement!.dispatchEvent(
      new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }),
    )
    await expect.poll(() => elements().length).toBe(count)
  }
  // Distances from the right and bottom edges, rounded so that fractions from the arithmetic don't
  // matter. The first entry is the original decision and is left out below.
  const fromEdge = elements().map((one) => [width - one.x - one.width, height - one.y - one.height].map(Math.round))
  expect(fromEdge.slice(1)).toEqual([
    [0, 0],
    [16, 16],
    [32, 32],
  ])
})

// The pasted shape links to the id of a page that does exist here, which is the misleading case:
// the number alone can't show that the page belongs to another drawing. The link is therefore
// expected to be dropped.
test('a subprocess from another drawing doesn’t open a page that happens to have the same number', async () => {
  const { elements, pages } = await open()
  await button('Insert Decision').click()
  await expect.poll(() => elements().length).toBe(1)
  const clipboardData = new DataTransfer()
  const hyperlink = { targetPageId: pages()[0]!.id, description: 'Repair in detail' }
  clipboardData.setData(VSDX_ELEMENTS_MIME_TYPE, JSON.stringify([{ ...elements()[0]!, id: 'elsewhere', hyperlink }]))
  const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
  document.activeElement!.dispatchEvent(event)
  await expect.poll(() => elements().length).toBe(2)
  expect(elements().map((one) => one.hyperlink)).toEqual([undefined, undefined])
})

// A second press must not work as a toggle that puts the tool away.
test('"Connector" stays chosen when it is pressed again for the next line', async () => {
  await open()
  await button('Connector').click()
  await button('Connector').click()
  await expect.element(button('Connector')).toHaveAttribute('aria-pressed', 'true')
})

// Browsers send mouse events after a touch, and the default action of `mousedown` would move the
// focus out of the text that has just opened.
test('the text that a tap opens keeps the keyboard when the browser sends a mouse after the finger', async () => {
  const { wrapper, elements } = await open()
  await button('Insert Decision').click()
  await expect.poll(() => elements().length).toBe(1)
  const stage = wrapper.get<HTMLElement>('.qrn-kit-vsdx-viewer__viewport').element
  const { left, top, width } = stage.querySelector('.qrn-kit-ui-selection-overlay')!.getBoundingClientRect()
  // A point in the middle of the selected shape's width, 12 pixels below the top of its selection
  // frame.
  const place = { clientX: left + width / 2, clientY: top + 12, bubbles: true, cancelable: true }
  for (const type of ['pointerdown', 'pointerup'])
    stage.dispatchEvent(new PointerEvent(type, { ...place, pointerId: 7, pointerType: 'touch', isPrimary: true }))
  await expect.poll(() => document.activeElement?.getAttribute('aria-label')).toBe('Text of the shape')
  // `dispatchEvent` returns false when a listener prevented the default action, which is what
  // keeps the focus in place.
  expect(stage.dispatchEvent(new MouseEvent('mousedown', place))).toBe(false)
})

// The connector tool is active while the shape is inserted and selected. Composed input must still
// open the shape's text, though it doesn't arrive as ordinary typed letters.
test('words of an input method name what is selected also while lines are drawn', async () => {
  const { wrapper, elements } = await open()
  await button('Connector').click()
  await button('Insert Decision').click()
  await expect.poll(() => elements().length).toBe(1)
  wrapper.get<HTMLElement>('.qrn-kit-vsdx-viewer__viewport').element.focus()
  // The DevTools protocol is used because a composition can't be produced with `userEvent` keys:
  // the first call shows provisional letters, the second commits the final one.
  await cdp().send('Input.imeSetComposition', { text: 'つぎ', selectionStart: 2, selectionEnd: 2 })
  await cdp().send('Input.insertText', { text: '次' })
  await expect.poll(() => document.activeElement?.getAttribute('aria-label')).toBe('Text of the shape')
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => elements()[0]).toMatchObject({ text: '次' })
})

// A double click on the tab edits its name, and Enter applies it. After the shape search has had
// the keyboard, the tab still answers to the new name. With one page left, "Delete page" is shown
// but disabled.
test('pages are renamed in place, found again after a search for shapes, and keep their last one', async () => {
  const { pages } = await open()
  const [name] = pages().map((one) => one.name)
  await tab(name!).dblClick()
  await userEvent.keyboard('Plan{Enter}')
  await expect.poll(() => pages().map((one) => one.name)).toEqual(['Plan'])
  await page.getByRole('searchbox', { name: 'Search shapes' }).fill('venn')
  await page
    .getByRole('button', { name: /^Insert .*Venn/ })
    .first()
    .click()
  await expect.poll(() => pages()[0]!.elements.length).toBe(1)
  await tab('Plan').click({ button: 'right' })
  await expect.element(page.getByRole('menuitem', { name: 'Delete page' })).toHaveAttribute('aria-disabled', 'true')
})

// Waiting for a theme index above 0 first makes sure that there is a theme to compare; otherwise
// two pages without one would pass.
test('a new page wears the theme of the one before it', async () => {
  const { pages } = await open()
  await tab('Design').click()
  await button('Lagoon').click()
  await expect.poll(() => pages()[0]!.theme?.themeIndex).toBeGreaterThan(0)
  await button('New page').first().click()
  await expect.poll(() => pages()[1]?.theme).toEqual(pages()[0]!.theme)
})

// The tab that is open disappears together with the host's catalog. The panel then falls back to
// the first stencil, where "Decision" is found.
test('the panel shows other shapes when the host takes its stencil away', async () => {
  const { wrapper } = await open()
  const shapes = [{ id: 'buoy', label: 'Buoy', shapeType: 'ellipse', width: 40, height: 40 }]
  await wrapper.setProps({ stencilCatalogs: [{ id: 'sea', label: 'At sea', shapes }] })
  await tab('At sea').click()
  await expect.element(button('Insert Buoy')).toBeVisible()
  await wrapper.setProps({ stencilCatalogs: [] })
  await expect.element(button('Insert Decision')).toBeVisible()
})

// An application's command to delete the shape is refused in two situations: while the link dialog
// is open with an address typed, and while a new data field has the focus.
test('an application leaves a shape there while somebody writes in a dialog about it, or its data', async () => {
  const { wrapper, elements } = await open()
  await button('Insert Decision').click()
  await expect.poll(() => elements().length).toBe(1)
  const elementId = elements()[0]!.id
  const remove = () => {
    const command = { type: 'elements.delete', pageId: 0, elementIds: [elementId] }
    // The current revision is sent each time, so a refusal can't come from an outdated one.
    return wrapper.vm.api!.executeCommands([command], { baseRevision: wrapper.vm.getDocument().revision })
  }
  const isRefused = () => expect(remove()).rejects.toMatchObject({ details: { reason: 'PersonIsWriting' } })
  await userEvent.keyboard('{Control>}k{/Control}')
  await page.getByRole('textbox', { name: 'Address' }).fill('larkholm.example')
  await isRefused()
  await page.getByRole('dialog').getByRole('button', { name: 'Apply' }).click()
  await tab('Data').click()
  await button('Add field').first().click()
  await expect.element(page.getByLabelText('Name of the field')).toHaveFocus()
  await isRefused()
  expect(elements()).toMatchObject([{ hyperlink: { address: 'https://larkholm.example' } }])
})
