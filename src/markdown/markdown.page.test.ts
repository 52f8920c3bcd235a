/*
 * Drives the Markdown editor and viewer in a real browser, with real layout, keys, clicks and
 * clipboard data, and judges them mostly by the text that an export gives. Nearly every test
 * starts with `open`, which mounts a document and returns small helpers bound to that one
 * instance. Views, the preview and exported files are filled in later than the text, so the tests
 * poll for them and don't read them once. Whatever a test changes outside itself goes into one
 * shared list of clean-up functions, which is emptied after each test; a test that skips it would
 * leak into the next.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { strFromU8, unzipSync } from 'fflate'
import { h, shallowReactive, shallowRef } from 'vue'
import { createMemoryAiHost } from '@/core/ai'
import { UiArtifactFormatRegistry, type EditorBindingContext } from '@/core/artifacts'
import { registerFileDelivery, type FileDeliveryRequest } from '@/core/host'
import { writeClipboardContentToTransfer } from '@/ui/canvas'
import { WORD_FRAGMENT_MIME } from '@/word/canvas'
import { MARKDOWN_FORMAT_CONTRIBUTION, MarkdownViewer } from '.'

/**
 * Holds what undoes the mounts, spies, listeners and fake clocks of the running test. Helpers and
 * tests push to it as soon as they have changed something, so that a test that fails halfway is
 * tidied up as well.
 */
const cleanups: (() => void)[] = []

/**
 * Tests compare the written text with this very address. A picture that was encoded anew on its
 * way into the document would therefore fail them, even if it looked the same.
 */
const LAKE = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7'
/**
 * Fetching the address turns it back into bytes, so the file holds the same picture that `LAKE`
 * spells out, and an insertion can be compared as `![](${LAKE})`.
 */
const lake = async () => new File([await (await fetch(LAKE)).blob()], 'lake.gif', { type: 'image/gif' })
// Several tests expect pixel positions or scroll distances, which depend on the size of the
// window. Setting it before each test keeps one test from passing its size on.
beforeEach(() => page.viewport(1280, 800))
// `splice(0)` takes the functions out while it hands them over, so none runs a second time after
// the next test. They run in the order in which they were added.
afterEach(() => cleanups.splice(0).forEach((clean) => clean()))

/** Opens a document as the workspace does. */
async function open(source: string, context: Partial<EditorBindingContext> = {}, props = {}, isSound = true) {
  // Each document gets a registry of its own, so the fixed id `notes` can't meet a document of
  // another test.
  const registry = new UiArtifactFormatRegistry()
  registry.register(MARKDOWN_FORMAT_CONTRIBUTION)
  // `context` is spread last and replaces whole entries: a test that passes its own `source` makes
  // the text argument meaningless. The id has to stay `notes`, since the clean-up and the calls to
  // `harness.execute` use it literally.
  const whole = {
    artifactId: 'notes',
    source: new Blob([source]),
    fileName: 'notes.md',
    role: 'editor',
    readonly: false,
    headerMode: 'compact',
    ribbonMode: 'desktop',
    services: { ...createMemoryAiHost().servicesFor('notes') },
    ...context,
  } as EditorBindingContext
  // The binding supplies the component and its props, but mounting is done here, so that `props`
  // can be laid over them. Options such as `allowHtml`, `viewMode` and `resolveLink` come in that
  // way.
  const binding = MARKDOWN_FORMAT_CONTRIBUTION.createBinding(whole)
  const exposed = shallowRef<unknown>()
  // The props are spread within the render function. If a test passes a reactive object, adding or
  // deleting a key in it renders the editor again. Being attached to the document is needed for
  // focus, layout and hit testing, and the real `transition` is kept in place of the stub of the
  // test library.
  const wrapper = mount(() => h(binding.component, { ...binding.props, ...props, ref: exposed }), {
    attachTo: document.body,
    global: { stubs: { transition: false } },
  })
  // Fills the window, so that the panes have a definite height and scroll inside themselves.
  wrapper.element.setAttribute('style', 'position: fixed; inset: 0')
  // Comes after `mount`, because `exposed` is filled only when the component stands. The registry
  // then drives this very instance.
  const editor = registry.mount('markdown', whole, exposed.value)!
  // The registry lets go of the document before its component is unmounted.
  cleanups.push(() => {
    registry.unmount('notes')
    wrapper.unmount()
  })
  // A file that is meant to fail never becomes ready in the way the other tests need, so its test
  // passes `false` and looks at the error itself.
  if (isSound) await editor.ready()
  // Exports anew at each call, so the tests see the text as a file would hold it, with its own
  // line breaks, and not what a view happens to draw.
  const content = async () => (await editor.export()).text()
  // `exact` matters: without it a name such as "Page" or "All" would also match longer names that
  // contain it.
  const press = (name: string, role: 'button' | 'tab' = 'button') => page.getByRole(role, { name, exact: true }).click()
  return {
    registry,
    wrapper,
    editor,
    content,
    press,
    // The `!` only quiets the type checker. At run time a missing element gives `null`, which is
    // why tests compare with `null` or use `?.` while a view is being drawn. Things outside the
    // root of the editor have to be looked for in `document` or through `page`.
    find: <E extends Element>(query: string) => (wrapper.element as Element).querySelector<E>(query)!,
  }
}
/** Letters that are typed in a row stay one step, however busy the machine is. */
function typeWithoutPauses() {
  // Only `Date` stands still; timeouts go on, so polling and delayed drawing work as usual.
  // `performance.now` isn't stopped either, which matters to the test in which an application
  // waits for a pause.
  vi.useFakeTimers({ toFake: ['Date'] })
  cleanups.push(() => vi.useRealTimers())
}

/**
 * Names the drawn document within the preview. The element that scrolls is
 * `.qrn-kit-ui-markdown-preview`, so scroll positions are read from that one and contents from
 * this one.
 */
const preview = '.qrn-kit-ui-markdown-preview__page'

// The file has Windows line breaks, and they have to survive typing, undo and redo. The "x" at the
// top is a step of its own although the clock stands still, because the caret was moved first: one
// undo takes the "x", the next takes all of "## Two". Then the text equals the opened one, so
// `dirty` must fall back to false.
test('what is typed stands in the file, the preview and the outline', async () => {
  const { wrapper, editor, content, find, press } = await open('# One\r\n\r\ntext\r\n')
  typeWithoutPauses()
  await userEvent.click(find('.cm-content'))
  await userEvent.keyboard('{Control>}{End}{/Control}## Two')
  expect(editor.getState()).toMatchObject({ dirty: true, readonly: false })
  expect(await content()).toBe('# One\r\n\r\ntext\r\n## Two')
  await vi.waitFor(() => expect(find(`${preview} h2`).textContent).toBe('Two'))
  expect(find('[role=navigation], ol').textContent).toMatch(/One\s*Two/)
  await userEvent.keyboard('{Control>}{Home}{/Control}x{Control>}z{/Control}')
  expect(await content()).toBe('# One\r\n\r\ntext\r\n## Two')
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(await content()).toBe('# One\r\n\r\ntext\r\n')
  expect(editor.getState().dirty).toBe(false)
  await press('Redo')
  expect(await content()).toBe('# One\r\n\r\ntext\r\n## Two')
  expect(wrapper.text()).toContain('Unsaved changes')
})

test('a word of an input method is taken back whole, whatever it was on the way', async () => {
  const { content, find } = await open('')
  await userEvent.click(find('.cm-content'))
  // Each call replaces the text that is being composed, as an input method does while it offers
  // words, and puts the caret at its end. `insertText` then commits the word. Four interim texts
  // and the commit must make one step, so a single undo has to give the empty text.
  for (const text of ['か', 'かい', '会', '会計'])
    await cdp().send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  await cdp().send('Input.insertText', { text: '会計' })
  await expect.poll(content).toBe('会計')
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(await content()).toBe('')
})

// There is no click into the source: pressing the hint must itself move the focus to where typing
// writes.
test('who presses the empty preview and writes writes the text', async () => {
  const { content } = await open('')
  await page.getByText('Nothing to show yet').click()
  await userEvent.keyboard('Moths')
  expect(await content()).toBe('Moths')
})

test('beside the preview, the outline marks the chapter that was chosen or is read', async () => {
  // Sixty paragraphs under each of the first two headings make the text far higher than the pane,
  // so choosing a chapter and scrolling give different places.
  const words = 'Some words.\n\n'.repeat(60)
  const { find, press } = await open(`# One\n\n${words}# Two\n\n${words}# Three\n\nEnd`)
  await press('Preview', 'tab')
  const marked = () => find('[aria-current="location"]')?.textContent?.trim()
  await expect.poll(marked).toBe('One')
  // The chapter "Three" has a single line below it, so it has to be marked even where the pane
  // can't scroll it up to its edge.
  await press('Three')
  await expect.poll(marked).toBe('Three')
  // Stands for a reader who scrolls back to the top. The mark must then follow what is read and
  // give up the chapter that was chosen.
  find('.qrn-kit-ui-markdown-preview').scrollTop = 1
  await expect.poll(marked).toBe('One')
})

test('marks, styles and tasks are written into the text', async () => {
  const { content, find, wrapper } = await open('word\n\n- [ ] task')
  // The double click selects "word", so the bold command has something to wrap. The heading that
  // follows works on the line and must keep the two asterisks on either side.
  await userEvent.dblClick(find('.cm-line'))
  await userEvent.keyboard('{Control>}b{/Control}')
  expect(await content()).toBe('**word**\n\n- [ ] task')
  await page.getByText('Heading 2').first().click()
  expect(await content()).toBe('## **word**\n\n- [ ] task')
  // Waits until the preview has been drawn from the newest text. Otherwise the click could hit a
  // checkbox that is about to be replaced.
  await vi.waitFor(() => expect(find(`${preview} h2`)).not.toBeNull())
  await userEvent.click(find(`${preview} input`))
  expect(await content()).toBe('## **word**\n\n- [x] task')
  // The box in the preview has to agree with the text: exactly one is checked after `[ ]` became
  // `[x]`.
  expect(wrapper.element.querySelectorAll(`${preview} input:checked`)).toHaveLength(1)
})

test('rich text is pasted as Markdown', async () => {
  const { content, find } = await open('a  b')
  await userEvent.click(find('.cm-content'))
  // Two steps to the right from the start of "a  b" put the caret between the two spaces. The
  // pasted words thus get one space on each side, and the result shows that none was added or
  // swallowed.
  await userEvent.keyboard('{Control>}{Home}{/Control}{ArrowRight}{ArrowRight}')
  // An event made by a script has no default action, so whatever arrives in the text was put there
  // by the handler of the editor. The system clipboard isn't touched.
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/html', '<p>some <b>bold</b> words</p>')
  clipboardData.setData('text/plain', 'some bold words')
  find('.cm-content').dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  expect(await content()).toBe('a some **bold** words b')
})

test('where the browser lets no page read its clipboard, "Paste" says what helps', async () => {
  const { press } = await open('')
  const refusal = new DOMException('Denied', 'NotAllowedError')
  // Both ways of reading are refused, so the test doesn't depend on which of them the button tries
  // first.
  const reading = (['read', 'readText'] as const).map((name) => vi.spyOn(navigator.clipboard, name))
  reading.forEach((read) => read.mockRejectedValue(refusal))
  cleanups.push(() => reading.forEach((read) => read.mockRestore()))
  await press('Paste')
  await expect.element(page.getByText('Press Ctrl+V to paste')).toBeVisible()
})

test('a picture of a web page that documents may not load is pasted itself', async () => {
  const { content, find } = await open('')
  const clipboardData = new DataTransfer()
  // The HTML names a picture on the web, while the clipboard also carries the picture as a file.
  // The file must win: the result holds its data, and neither the address nor the words "Lake" of
  // the HTML.
  clipboardData.setData('text/html', '<img src="https://lake.example/lake.gif" alt="Lake">')
  clipboardData.items.add(await lake())
  find('.cm-content').dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await expect.poll(content).toBe(`![](${LAKE})`)
})

// The two places answer a drop differently. The source takes the picture at the character under
// the pointer, here before "one" on the same line. The preview has no such characters, so the
// picture becomes a paragraph of its own after the one it was dropped on.
test.each([
  ['source', '.cm-line', `![](${LAKE})one\n\ntwo\n`],
  ['preview', '.qrn-kit-ui-markdown-preview p', `one\n\n![](${LAKE})\n\ntwo\n`],
])('pictures dropped on the %s go into the text', async (_, place, expected) => {
  const { content, find } = await open('one\n\ntwo\n')
  // The preview is drawn after the source, so its paragraph may not exist yet when `open` returns.
  await vi.waitFor(() => expect(find(place)).toBeTruthy())
  const { left: clientX, top, height } = find(place).getBoundingClientRect()
  const dataTransfer = new DataTransfer()
  dataTransfer.items.add(await lake())
  // A browser delivers a drop only where `dragover` was cancelled. Here both events are sent by
  // hand, so the check of `defaultPrevented` is what proves that a real drag would get this far.
  // On `drop` it also keeps the browser from opening the file itself.
  for (const type of ['dragover', 'drop']) {
    // The left edge at half the height of the line is the place before its first letter.
    const point = { clientX, clientY: top + height / 2 }
    const event = new DragEvent(type, { ...point, dataTransfer, bubbles: true, cancelable: true })
    find(place).dispatchEvent(event)
    expect(event.defaultPrevented).toBe(true)
  }
  await expect.poll(content).toBe(expected)
})

test('the keyboard finds and replaces', async () => {
  const { content, find } = await open('tea, Tea and tea')
  // Nothing is clicked before, so the shortcut has to work as soon as the document is open. The
  // count of three shows that the search ignores case, since "Tea" is found too.
  await userEvent.keyboard('{Control>}f{/Control}tea')
  await vi.waitFor(() => expect(document.body.textContent).toContain('1 of 3'))
  await userEvent.click([...document.querySelectorAll('input')].find((box) => box.placeholder === 'Replace with')!)
  await userEvent.keyboard('milk')
  await userEvent.click(
    [...document.querySelectorAll('button')].find((button) => button.textContent!.trim() === 'All')!,
  )
  // The replacement is written as it was typed: "Tea" becomes "milk" and not "Milk".
  expect(await content()).toBe('milk, milk and milk')
  expect(find('.cm-content').textContent).toBe('milk, milk and milk')
})

test('a saved file is the new state to compare with', async () => {
  const delivered: FileDeliveryRequest[] = []
  // `void` drops the new length that `push` returns, so the handler resolves to nothing.
  // Registering gives back the function that unregisters, which goes straight into the clean-up
  // list.
  cleanups.push(registerFileDelivery(async (request) => void delivered.push(request)))
  const { editor, find, press, wrapper } = await open('one\ntwo')
  await userEvent.click(find('.cm-content'))
  await userEvent.keyboard('{Control>}{End}{/Control}!')
  await press('View', 'tab')
  await press('Changes since saving')
  // The comparison has to be open before saving. Later the same panel must say that nothing has
  // changed, which shows that saving moved the text it compares with.
  await vi.waitFor(() => expect(find('.qrn-kit-ui-markdown-diff__row--insert').textContent).toContain('two!'))
  await press('Home', 'tab')
  await press('Save')
  await vi.waitFor(() => expect(editor.getState().dirty).toBe(false))
  // Comparing the whole list also proves that one press delivers one file.
  expect(delivered).toEqual([expect.objectContaining({ fileName: 'notes.md', intent: 'save' })])
  expect(wrapper.text()).toContain('Nothing has changed')
})

test('an AI application reads, writes and finds its way', async () => {
  const { registry, content, find } = await open('# Plan\n\nold')
  // The casts to `never` let the tests send plain objects, so the compiler checks neither the
  // names nor the fields of the commands here.
  const run = (commands: object[], baseRevision?: number) =>
    registry.harness.execute('notes', { commands, baseRevision } as never)
  const read = await run([{ type: 'document.get' }])
  expect(read.result).toMatchObject({ success: true })
  // The write has to name the revision it was worked out from. Taking it from the read ties the
  // two together as a client of the harness would.
  const { revision } = read
  // Offsets count characters of the text: "# Plan" has 6, the blank line adds 2, so "old" runs
  // from 8 up to, but not including, 11.
  const written = await run([{ type: 'replaceText', range: { start: 8, end: 11 }, text: 'new' }], revision as number)
  expect(written).toMatchObject({ wrote: true })
  expect(await content()).toBe('# Plan\n\nnew')
  // Each line is an element of its own, and `textContent` puts nothing between them, hence "#
  // Plannew" without a break.
  expect(find('.cm-content').textContent).toBe('# Plannew')
})

test('where HTML is allowed, the page shows it and makes Markdown of it', async () => {
  const source = 'Before\r\n\r\n<div onclick="x()"><h2>Shown</h2>\r\n<p>Two <b>words</b></p></div>\r\n\r\nAfter\r\n'
  const { content, press, editor } = await open(source, {}, { allowHtml: true, viewMode: 'word' })
  // The frame loads after the page is drawn. The check inside makes `waitFor` try again until the
  // heading can be read within it, and only then is the frame handed on.
  const frame = await vi.waitFor(() => {
    const found = document.querySelector<HTMLIFrameElement>('iframe[title="Read-only HTML preview"]')
    expect(found?.contentDocument?.querySelector('h2')?.textContent).toBe('Shown')
    return found!
  })
  expect(frame.srcdoc).not.toContain('onclick')
  const docx = unzipSync(new Uint8Array(await (await editor.export({ format: 'docx' })).arrayBuffer()))
  // Removing the tags joins neighbouring paragraphs without a space. The words in a row show that
  // the HTML stands between "Before" and "After" and that nothing of it is lost or doubled.
  const words = strFromU8(docx['word/document.xml']!).replaceAll(/<[^>]+>/g, '')
  expect(words).toContain('BeforeShownTwo wordsAfter')
  await press('Convert to Markdown')
  await vi.waitFor(() => expect(document.querySelector('iframe')).toBeNull())
  // The new paragraphs take over the Windows line breaks of the file, and the text around them
  // stays as it was.
  expect(await content()).toBe('Before\r\n\r\n## Shown\r\n\r\nTwo **words**\r\n\r\nAfter\r\n')
})

test('a click beside a line below hidden HTML is meant for the line, and comments stay what they are', async () => {
  const source = 'one\n\n<!-- keep -->\n\ntwo\n\n<hr class="wide">\n\nthree\n'
  const { content, find } = await open(source, {}, { viewMode: 'word', allowHtml: true })
  // The comment and the rule with a class each become a block that is kept as it is. Both have to
  // be drawn before positions are measured.
  await expect.poll(() => document.querySelectorAll('.qrn-kit-docx-word-opaque').length).toBe(2)
  await expect.element(page.getByText('Convert to Markdown')).toBeInTheDocument()
  const button = find('.qrn-kit-docx-word-altchunk__convert').getBoundingClientRect()
  // The point lies within the rectangle of the convert control, 20 pixels from its left and 1
  // above its lower edge, yet what is found there must not belong to a button. If it did, a click
  // meant for the next line would convert the HTML.
  const below = document.elementFromPoint(button.left + 20, button.bottom - 1)
  expect(below?.closest('button')).toBeNull()
  await userEvent.click(page.getByText('three'))
  await userEvent.keyboard('{End}.')
  // Comparing with the whole source shows that typing one full stop rewrites neither the comment
  // nor the rule.
  await expect.poll(content).toBe(source.replace('three', 'three.'))
})

test('what is typed or pasted into shown HTML comes below it', async () => {
  const source = 'one\n\n<div align="center">Thanks</div>\n\ntwo\n'
  const { content, find } = await open(source, {}, { viewMode: 'word', allowHtml: true })
  await expect.poll(() => find('.qrn-kit-docx-word-opaque')).not.toBeNull()
  // The click lands inside the shown HTML, which can't be typed into. The letters must open a
  // paragraph between it and "two" and leave the `div` unchanged.
  await userEvent.click(find('.qrn-kit-docx-word-opaque'), { position: { x: 60, y: 8 } })
  await userEvent.keyboard('three')
  await expect.poll(content).toBe(source.replace('two', 'three\n\ntwo'))
})

test('exported pages are of the paper that the device prints on, and wide drawings fit on them', async () => {
  const region = vi.spyOn(Intl.NumberFormat.prototype, 'resolvedOptions')
  cleanups.push(() => region.mockRestore())
  // The paper follows the region that the number format reports, so this has to be in place before
  // anything is exported. For "en-GB" that means A4.
  region.mockReturnValue({ locale: 'en-GB' } as Intl.ResolvedNumberFormatOptions)
  const steps = Array.from({ length: 12 }, (_, step) => `step${step}[Step number ${step}]`).join(' --> ')
  const { editor } = await open(`\`\`\`mermaid\ngraph LR\n${steps}\n\`\`\``)
  const docx = unzipSync(new Uint8Array(await (await editor.export({ format: 'docx' })).arrayBuffer()))
  const xml = strFromU8(docx['word/document.xml']!)
  // Widths are in twentieths of a point: 11906 / 20 is 595.3 points, the 210 mm of A4.
  expect(/<w:pgSz[^>]* w:w="(\d+)"/.exec(xml)?.[1]).toBe('11906')
  // A pixel is 9525 units of a drawing, since an inch has 914400 of them and 96 pixels. The
  // expected 601 agrees with A4 between margins of an inch each: (11906 - 2880) / 15 = 601.7,
  // rounded down. Twelve steps in a row make the drawing wide enough to need shrinking.
  expect(Number(/<wp:extent cx="(\d+)"/.exec(xml)?.[1]) / 9525).toBe(601)
})

test('exported documents hold what HTML means, and the colours of code', async () => {
  const table =
    '<table><tr><th colspan="2">Both</th></tr><tr><td><ul><li>one</li></ul></td><td>H<sub>2</sub>O</td></tr></table>'
  const source = `<h1 align="center">A<br>B</h1>\n\n${table}\n\n<!-- note -->\n\n| <b>x</b> |\n| --- |\n| a<br><kbd>F1</kbd> |\n\n<hr><hr>\n\n<div align="center">\n\n## C\n\n</div>\n\nD

\`\`\`js
let a
\`\`\``
  const { editor } = await open(source, {}, { allowHtml: true })
  const docx = unzipSync(new Uint8Array(await (await editor.export({ format: 'docx' })).arrayBuffer()))
  const xml = strFromU8(docx['word/document.xml']!)
  // All words have to appear once and in order. The comment "note" must leave none, and a line
  // break within a cell or heading adds no letters, hence "AB" and "aF1".
  expect(xml.replaceAll(/<[^>]+>/g, '').trim()).toBe('ABBothoneH2OxaF1CDlet a')
  // Collects the traces of formatting in the order of the document, so one list checks both that
  // they exist and where. The pattern also looks for empty paragraphs, `<w:p/>` and its long form.
  // The expected list has none, so a stray blank paragraph between blocks fails the test.
  expect(
    xml.match(
      /Heading\d|w:jc w:val="center"|w:gridSpan w:val="2"|w:val="subscript"|<w:numPr>|<w:b\/>|<w:p><\/w:p>|<w:p\/>|<w:between|color w:val="8430A6"/g,
    ),
  ).toEqual([
    'Heading1',
    'w:jc w:val="center"',
    'w:gridSpan w:val="2"',
    '<w:numPr>',
    'w:val="subscript"',
    '<w:b/>',
    '<w:between',
    '<w:between',
    'Heading2',
    'w:jc w:val="center"',
    'color w:val="8430A6"',
  ])
})

test('a link leads far down in the preview of a long text', async () => {
  // Three hundred long chapters put the target far below what fits into the pane, so the link has
  // to lead to a part that may not have been drawn when it is clicked.
  const parts = Array.from({ length: 300 }, (_, index) => `# Part ${index}\n\n${'word '.repeat(90)}`)
  const { find, press } = await open(`[there](#part-200)\n\n${parts.join('\n\n')}`)
  await press('Preview', 'tab')
  await vi.waitFor(() => expect(find(`${preview} a`)).not.toBeNull())
  await userEvent.click(find(`${preview} a`))
  // Measured against the pane, not the window. The heading carries the name of the link with
  // `markdown-` before it, which the preview adds to the places it makes.
  const top = (query: string) => find(query).getBoundingClientRect().top
  await vi.waitFor(() => expect(top('#markdown-part-200') - top('.qrn-kit-ui-markdown-preview')).toBeLessThan(60))
})

test('a link leads to a place that HTML only names, far down in a long text', async () => {
  const words = 'Some words.\n\n'.repeat(4000)
  const source = `[there](#end)\n\n${words}<a name="end"></a>The end.\n\n${words}`
  const { find, press } = await open(source, {}, { allowHtml: true })
  await press('Preview', 'tab')
  await vi.waitFor(() => expect(find(`${preview} a`)).not.toBeNull())
  await userEvent.click(find(`${preview} a`))
  // The place may not be drawn yet. `?.` then gives `undefined`, the difference becomes `NaN`, the
  // comparison fails, and `waitFor` tries again.
  const top = (query: string) => find(query)?.getBoundingClientRect().top
  await vi.waitFor(() => expect(top('#markdown-end') - top('.qrn-kit-ui-markdown-preview')).toBeLessThan(60))
})

test('on the page and in exported documents links lead where the host says', async () => {
  // Answers with `null` in place of a window, so no tab opens during the run and the arguments can
  // be checked.
  const opened = vi.spyOn(window, 'open').mockReturnValue(null)
  cleanups.push(() => opened.mockRestore())
  // Gives an address for "Moths" and `undefined` for the rest, so "#end" has to be handled within
  // the document and must not reach `window.open`.
  const resolveLink = (address: string) => (address === 'Moths' ? 'https://wiki.example/Moths' : undefined)
  const source = `[wings](Moths), [end](#end)\n\n${'Some words.\n\n'.repeat(90)}## End\n`
  const { editor, content, find, press } = await open(source, {}, { resolveLink })
  const docx = unzipSync(new Uint8Array(await (await editor.export({ format: 'docx' })).arrayBuffer()))
  // In a Word file, the address of an outer link stands in the relationships part and not beside
  // its words, so that part is read here.
  expect(strFromU8(docx['word/_rels/document.xml.rels']!)).toContain('Target="https://wiki.example/Moths"')
  await press('Page', 'tab')
  await vi.waitFor(() => expect(find('[data-word-hyperlink]')).not.toBeNull())
  await userEvent.click(page.getByText('wings').last(), { modifiers: ['Control'] })
  expect(opened).toHaveBeenCalledExactlyOnceWith('https://wiki.example/Moths', '_blank', 'noopener,noreferrer')
  await userEvent.click(page.getByText('end', { exact: true }).last(), { modifiers: ['Control'] })
  // Ninety paragraphs lie above the heading "End", so the canvas gets past 500 pixels only if the
  // link really led there.
  await vi.waitFor(() => expect(find('.qrn-kit-docx-word-canvas').scrollTop).toBeGreaterThan(500))
  // Resolved addresses are for opening and exporting. The text keeps "Moths" as it was written.
  expect(await content()).toBe(source)
})

// The first source writes its "ä" percent-encoded in the link and plainly in the heading, and the
// two still have to meet. The second names its place with `{#_Ref1}` at the end of a paragraph.
test.each([
  '[there](#the-%C3%A4nd) and [nowhere](#no)\n\n## The änd\n',
  '[there](#_Ref1) and [nowhere](#no)\n\nThe end. {#_Ref1}\n',
])('links lead to their places in exported documents, too: %j', async (source) => {
  const { editor } = await open(source)
  const docx = unzipSync(new Uint8Array(await (await editor.export({ format: 'docx' })).arrayBuffer()))
  const xml = strFromU8(docx['word/document.xml']!)
  // The first link must point to the name of the first bookmark, whatever name the export chose
  // for it. The link to a missing place keeps "no" as its target.
  expect(xml.match(/(?<=w:anchor=")[^"]+/g)).toEqual([/(?<=<w:bookmarkStart[^>]*w:name=")[^"]+/.exec(xml)?.[0], 'no'])
})

test('in exported documents an equation on a line of its own is a paragraph, so that no program puts words beside it', async () => {
  const { editor } = await open('so that\n$$\nx\n$$\nis left')
  const docx = unzipSync(new Uint8Array(await (await editor.export({ format: 'docx' })).arrayBuffer()))
  // The character class after `<w:p` keeps longer names such as `<w:pPr>` from being taken for
  // paragraphs.
  const paragraphs = strFromU8(docx['word/document.xml']!).match(/<w:p[ >].*?<\/w:p>/g)!
  // No blank lines surround the equation in the source, so it belongs to one paragraph there. The
  // export has to split that into three.
  expect(paragraphs.map((xml) => xml.replaceAll(/<[^>]+>/g, '').trim())).toEqual(['so that', 'x', 'is left'])
})

test('a word is replaced in hundreds of places, and hundreds of lines are moved in, as one step each', async () => {
  const source = '- tea\n'.repeat(150)
  const { content, find, press } = await open(source)
  await userEvent.click(find('.cm-content'))
  await userEvent.keyboard('{Control>}a{/Control}{Tab}')
  // The text ends with a line break, so a last empty line is selected as well. It must get no
  // spaces, otherwise two of them would follow the last item.
  expect(await content()).toBe('  - tea\n'.repeat(150))
  await userEvent.keyboard('{Control>}h{/Control}tea')
  await userEvent.fill(page.getByPlaceholder('Replace with'), 'milk')
  await userEvent.click(page.getByText('All', { exact: true }))
  await expect.poll(content).toBe('  - milk\n'.repeat(150))
  await press('Undo')
  // One press takes back all 150 replacements and nothing more: the indentation, a step before
  // them, is still there.
  expect(await content()).toBe('  - tea\n'.repeat(150))
})

test('a search on the page keeps the keyboard until it is closed; then one goes on at what was found', async () => {
  const { content } = await open('one\n\ntwo tea, **tea**\n', {}, { viewMode: 'word' })
  await userEvent.click(page.getByText('one'))
  await userEvent.keyboard('{Control>}f{/Control}tea')
  await expect.element(page.getByText('1 of 2')).toBeVisible()
  // Enter moves between matches while the search has the keyboard. The final text proves that it
  // made no paragraph in the document.
  await userEvent.keyboard('{Enter}{Enter}')
  await expect.element(page.getByText('2 of 2')).toBeVisible()
  // Closing the search leaves the found word selected, so typing replaces it. The second "tea" is
  // bold, and its asterisks have to stay around the new word.
  await userEvent.keyboard('{Escape}milk')
  await expect.poll(content).toBe('one\n\ntwo tea, **milk**\n')
})

test('on the page, the next match is seen once one was replaced', async () => {
  const { content, find } = await open(`tea\n\n${'Some words.\n\n'.repeat(200)}tea\n`, {}, { viewMode: 'word' })
  await userEvent.click(page.getByText('tea').first())
  await userEvent.keyboard('{Control>}h{/Control}tea')
  await expect.element(page.getByText('1 of 2')).toBeVisible()
  // Tab goes from the search box to the one for the replacement, where Enter replaces a single
  // match.
  await userEvent.keyboard('{Tab}milk{Enter}')
  // `[^]` matches line breaks too. The pattern asks for a replaced first word and an untouched
  // last one.
  await expect.poll(content).toMatch(/^milk\n[^]*tea\n$/)
  await expect.poll(() => find('.qrn-kit-docx-word-canvas').scrollTop).toBeGreaterThan(3000)
})

test('a search leads to the part of a high diagram that has the word', async () => {
  // "Moor" stands in the fourth of some thirty steps, so near the top of a drawing that is over
  // 2000 pixels high.
  const steps = Array.from({ length: 30 }, (_, step) => `s${step}[${step === 3 ? 'Moor' : 'Row'}] --> s${step + 1}\n`)
  const source = ['```mermaid\nflowchart TD\n', ...steps, '```\n\nThe end\n'].join('')
  const { find } = await open(source, {}, { viewMode: 'word' })
  await vi.waitFor(() => expect(find('.vornix-markdown-word img').getBoundingClientRect().height).toBeGreaterThan(2000))
  // Going to the text below the drawing scrolls the canvas down first. A small `scrollTop`
  // afterwards can then come only from the search, and from the place of the word, not from the
  // middle or the end of the picture.
  await userEvent.click(page.getByText('The end'))
  const canvas = () => find('.qrn-kit-docx-word-canvas')
  await userEvent.keyboard('{Control>}f{/Control}moor{Enter}')
  await expect.poll(() => canvas().scrollTop).toBeLessThan(500)
})

test('a formula that is double-clicked on the page is selected whole', async () => {
  const { content, find } = await open('a $x+y$ b\n', {}, { viewMode: 'word' })
  await vi.waitFor(() => expect(find('math')).toBeTruthy())
  await userEvent.dblClick(find('math'))
  await userEvent.keyboard('sum')
  // The dollar signs are gone along with the formula. Had only its inside been selected, "$sum$"
  // would be left.
  await expect.poll(content).toBe('a sum b\n')
})

test('clicks at the ends of a formula of the page, and in the blank beside it, lead to the text there', async () => {
  const { content, find } = await open('a $x+y$ b\n\n$$\nz\n$$\n', {}, { viewMode: 'word' })
  const formula = () => find('math > *').getBoundingClientRect()
  // A formula that isn't laid out yet has no width, and the clicks below are placed by that width.
  await vi.waitFor(() => expect(formula().width).toBeGreaterThan(0))
  // One pixel from the left edge counts as before the formula, so "A" lands in front of the dollar
  // sign and not inside. The click at the right edge does the same for "B" behind it.
  await userEvent.click(find('math'), { position: { x: 1, y: 5 } })
  await userEvent.keyboard('A')
  await expect.poll(content).toContain('a A$x+y$ b')
  await userEvent.click(find('math'), { position: { x: formula().width - 1, y: 5 } })
  await userEvent.keyboard('B')
  await expect.poll(content).toContain('a A$x+y$B b')
  await userEvent.keyboard('{Control>}{Home}{/Control}')
  // The shift click extends the selection from the start of the document to just before the
  // formula on its own line. Delete therefore removes the first paragraph and the gap, and leaves
  // the formula whole.
  await userEvent.click(find('.is-display'), { position: { x: 2, y: 5 }, modifiers: ['Shift'] })
  await userEvent.keyboard('{Delete}')
  await expect.poll(content).toBe('$$\nz\n$$\n')
})

test('Ctrl+K makes a link of the words selected on the page', async () => {
  const { content } = await open('two words\n', {}, { viewMode: 'word' })
  // The position near the left edge makes the double click hit "two" and not "words".
  await userEvent.dblClick(page.getByText('two words'), { position: { x: 5, y: 5 } })
  await userEvent.keyboard('{Control>}k{/Control}')
  // The address is typed without a click, so the test has to wait until the dialog has taken the
  // focus. Keys sent earlier would go into the document.
  await expect.element(page.getByRole('dialog').getByRole('textbox')).toHaveFocus()
  await userEvent.keyboard('https://a.org{Enter}')
  await expect.poll(content).toBe('[two](https://a.org) words\n')
  await userEvent.keyboard(' more')
  // After the dialog closes, the caret stands behind the link. What is typed next must not become
  // part of its words.
  await expect.poll(content).toBe('[two](https://a.org) more words\n')
})

test('what is pasted from the web becomes Markdown on the page, too', async () => {
  const { content, find } = await open('a\n\nword', {}, { viewMode: 'word' })
  await userEvent.click(page.getByText('word'))
  await userEvent.keyboard('{Home}')
  const clipboardData = new DataTransfer()
  const table = '<table><tr><th>K</th><th align="right">V</th></tr><tr><td>x</td><td align="right">1</td></tr></table>'
  clipboardData.setData('text/html', `<h2>T</h2><pre><code>let a\n  b</code></pre>${table}<p>end</p>`)
  // Plain text that says less than the HTML shows which of the two is used.
  clipboardData.setData('text/plain', 'T')
  const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
  find('.vornix-markdown-word [contenteditable="true"]').dispatchEvent(paste)
  // Each kind of block has its own form here: the two spaces within the code are kept, and the
  // right-aligned column is written as `---:`. The last pasted paragraph stays apart from "word",
  // before which the caret stood.
  const pasted = '## T\n\n```\nlet a\n  b\n```\n\n| K | V |\n| --- | ---: |\n| x | 1 |\n\nend'
  await expect.poll(content).toBe(`a\n\n${pasted}\n\nword`)
})

test('what code editors copy keeps its lines in code on the page', async () => {
  const { content, find } = await open('```\nlet\n```\n', {}, { viewMode: 'word' })
  await userEvent.click(page.getByText('let', { exact: true }))
  // Opens an empty line in the code block, so the pasted lines start there and not behind "let".
  await userEvent.keyboard('{End}{Enter}')
  const clipboardData = new DataTransfer()
  // Code editors copy a `div` for each line and a bare break for an empty one. In a code block
  // these have to become lines, with the empty one kept, and not paragraphs that would end the
  // block.
  clipboardData.setData('text/html', '<div style="white-space: pre"><div>a</div><br><div>b</div></div>')
  clipboardData.setData('text/plain', 'a\n\nb')
  const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
  find('.vornix-markdown-word [contenteditable="true"]').dispatchEvent(paste)
  await expect.poll(content).toBe('```\nlet\na\n\nb\n```\n')
})

// On an empty line the words typed afterwards form a paragraph of their own. Before existing words
// the caret stays with them, hence "morelast".
test.each([
  ['below', 'a\n\nlast', '{End}{Enter}', 'a\n\nlast\n\nTABLE\n\nmore'],
  ['above words', 'a\n\nlast', '{Home}', 'a\n\nTABLE\n\nmorelast'],
])('a table with merged cells is pasted %s, and people write on behind it', async (_, text, keys, wanted) => {
  const { content, press, find } = await open(text, {}, { viewMode: 'word', allowHtml: true })
  await userEvent.click(page.getByText('last'))
  await userEvent.keyboard(keys)
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/html', '<table><tr><td colspan="2">K</td></tr><tr><td>x</td><td>y</td></tr></table>')
  clipboardData.setData('text/plain', 'K')
  const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
  find('.vornix-markdown-word [contenteditable="true"]').dispatchEvent(paste)
  // Pipe tables can't express merged cells, so the table is kept as HTML and conversion is
  // offered.
  await expect.element(page.getByText('Convert to Markdown')).toBeInTheDocument()
  await userEvent.keyboard('more')
  // The table is replaced by a word, since this step is about what surrounds it and not about how
  // its HTML is spelled.
  await expect.poll(async () => (await content()).replace(/<table[^]*<\/table>/, 'TABLE')).toBe(wanted)
  await press('Convert to Markdown')
  // On conversion, the cell that spans two columns becomes "K" and an empty cell beside it, so
  // every row has two.
  await expect.poll(content).toBe(wanted.replace('TABLE', '| K |  |\n| --- | --- |\n| x | y |'))
})

test('a section that is moved by buttons or from one view to the other stays what it is', async () => {
  const diagram = '```mermaid\nflowchart TD\nA --> B\n```'
  const section = `## T\n\nsome **bold** \`code\`\n\n| K |\n| --- |\n| $x$ |\n\n${diagram}\n\n- [x] a\n- [ ] b\n\nlast`
  const { content, press, find } = await open(section, {}, { viewMode: 'word' })
  // Other tests share the clipboard of the browser.
  let cut = new DataTransfer()
  const keep = ({ clipboardData: data }: ClipboardEvent) => {
    // The data of a clipboard event can't be read once the event is over, so each format is copied
    // into a transfer that lasts. The listener sits on the window and runs after the editor has
    // filled the data on the way up.
    cut = new DataTransfer()
    for (const type of data!.types) cut.setData(type, data!.getData(type))
  }
  window.addEventListener('cut', keep)
  // The button for pasting reads the clipboard through this call, which answers here with the last
  // cut. It passes on plain text and HTML alone, so the diagram, the formula and the tasks have to
  // come back from these two.
  const read = vi.spyOn(navigator.clipboard, 'read').mockImplementation(async () => {
    const [text, html] = ['text/plain', 'text/html'].map((type) => cut.getData(type))
    return [new ClipboardItem({ 'text/plain': text!, 'text/html': html! })]
  })
  cleanups.push(() => (window.removeEventListener('cut', keep), read.mockRestore()))
  // The views may differ in whether the text ends with a line break, which isn't what this test
  // compares.
  const written = async () => (await content()).trim()

  await userEvent.click(page.getByText('last', { exact: true }))
  await userEvent.keyboard('{Control>}a{/Control}')
  await press('Cut')
  await expect.poll(written).toBe('')
  await press('Paste')
  await expect.poll(written).toBe(section)
  // The test starts on the page, so the first round cuts there and pastes into the source, and the
  // second goes the other way. Each round begins with what the one before it pasted, so a loss in
  // one direction can't be hidden by the other.
  for (const [view, text] of [
    ['Source', '.cm-content'],
    ['Page', '.vornix-markdown-word [contenteditable="true"]'],
  ] as const) {
    await userEvent.keyboard('{Control>}ax{/Control}')
    await expect.poll(written).toBe('')
    await press(view, 'tab')
    await expect.poll(() => find(text)).not.toBeNull()
    await userEvent.click(find(text))
    find(text).dispatchEvent(new ClipboardEvent('paste', { clipboardData: cut, bubbles: true, cancelable: true }))
    await expect.poll(written, { message: view }).toBe(section)
  }
})

test('pictures of documents come to the page, too', async () => {
  const { content, find } = await open('a', {}, { viewMode: 'word' })
  await userEvent.click(page.getByText('a', { exact: true }))
  const clipboardData = new DataTransfer()
  const source = LAKE
  const picture = { id: 'p', type: 'inlinePicture', relationshipId: 'rId1', src: source }
  const blocks = [{ id: 'b', type: 'paragraph', format: {}, children: [picture] }]
  clipboardData.setData(WORD_FRAGMENT_MIME, JSON.stringify({ version: 1, blocks }))
  // The fragment of the canvas describes the picture without any words for it. They stand only in
  // the HTML, so the expected "Moon" shows that both formats were used.
  clipboardData.setData('text/html', `<div data-vornhall-copy="t"><p><img src="${source}" alt="Moon"></p></div>`)
  const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
  find('.vornix-markdown-word [contenteditable="true"]').dispatchEvent(paste)
  await expect.poll(content).toContain(`![Moon](${source})`)
})

test('a diagram copied on a page is pasted into a source as it is written there', async () => {
  const { content, find } = await open('')
  const payload = '```mermaid\nflowchart LR\n  A --> B\n```'
  const copied = { plainText: '[Flowchart]', html: `<div data-vornhall-copy="t"><img src="${LAKE}"></div>` }
  // This transfer is thrown away. The one that is pasted below holds just the plain text and the
  // HTML, so the Markdown of the diagram can come only from what writing the copy has left behind
  // in the application.
  writeClipboardContentToTransfer(new DataTransfer(), {
    ...copied,
    customFormats: [{ mime: 'text/markdown', payload }],
  })
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', copied.plainText)
  clipboardData.setData('text/html', copied.html)
  find('.cm-content').dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await expect.poll(content).toContain(payload)
})

test('a chart comes to the page as its picture, and code says that it holds none', async () => {
  const { content, find } = await open('a\n\n```\ncode\n```', {}, { viewMode: 'word' })
  const picture = await (await fetch(LAKE)).blob()
  // The clipboard offers a table and a picture of the same chart. On the page the picture is
  // wanted, so no "5" may appear in the text.
  const paste = (chart = picture) => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/html', '<div data-vornhall-copy="t"><table><tr><td>5</td></tr></table></div>')
    clipboardData.items.add(new File([chart], 'chart.gif', { type: picture.type }))
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
    find('.vornix-markdown-word [contenteditable="true"]').dispatchEvent(event)
  }
  await userEvent.click(page.getByText('code', { exact: true }))
  paste()
  await expect.element(page.getByText(/A code block holds text only/)).toBeVisible()
  await userEvent.click(page.getByText('a', { exact: true }))
  // Twelve bytes are too few for the whole picture. It must be refused with a message, and the
  // later paste has to work all the same.
  paste(picture.slice(0, 12))
  await expect.element(page.getByText(/This picture is empty or damaged/)).toBeVisible()
  paste()
  // The anchored pattern allows one picture, before or after the "a", and the unchanged code
  // block. It thereby also proves that the two refused pastes left nothing behind.
  await expect.poll(content).toMatch(/^a?!\[\]\(data:image\/gif;base64,[^)]+\)a?\n\n```\ncode\n```$/)
})

test('a text that was cut off within a character is shown up to there, and says so', async () => {
  // The last character takes three bytes in UTF-8. Without the final one, the two that remain are
  // decoded to a single replacement character, while everything before them stays intact.
  const bytes = new TextEncoder().encode('# Größe\n\nüber Wasser 水')
  const { content } = await open('', { source: new Blob([bytes.slice(0, -1)]) })
  expect(await content()).toBe('# Größe\n\nüber Wasser \ufffd')
  await expect.element(page.getByText(/Parts of this file were damaged/)).toBeVisible()
})

test('a file that couldn’t be opened is not overwritten with nothing', async () => {
  // Passes `false` because this file is meant not to open, and waiting for it to be ready would
  // end the test before its checks.
  const { editor, wrapper } = await open('', { source: new Blob([new Uint8Array([1, 0, 2, 0, 0, 9])]) }, {}, false)
  await expect.element(page.getByText('The document could not be opened')).toBeVisible()
  const delivered = vi.fn()
  // Saving has to fail before it delivers anything. An empty text handed over here would replace a
  // file whose contents were never read.
  await expect(editor.save!({ deliver: delivered })).rejects.toThrow('not open')
  expect([delivered.mock.calls, wrapper.text()]).toEqual([[], expect.stringContaining('could not be opened')])
})

test('what is typed while the page opens stands there', async () => {
  const { content } = await open('')
  await page.getByText('Page', { exact: true }).click()
  // There is deliberately no wait after the click: the keys arrive while the page is still being
  // prepared and must not be lost. The page ends the text with a line break, hence "abc\n".
  await userEvent.keyboard('abc')
  await expect.poll(content).toBe('abc\n')
})

test('what is typed while the page opens stands in the source, too, when somebody turns back', async () => {
  const { content, press, find } = await open('')
  await press('Page', 'tab')
  await userEvent.keyboard('abc')
  await press('Source', 'tab')
  await expect.poll(content).toBe('abc\n')
  expect(find('.cm-content').textContent).toBe('abc')
})

test('a line that was begun in one view is written on in the other', async () => {
  const { content, press } = await open('one')
  const source = page.getByRole('textbox', { name: 'notes.md' })
  await source.click()
  await userEvent.keyboard('{Control>}{End}{/Control}{Enter}{Enter}')
  await press('Page', 'tab')
  await userEvent.keyboard('two{Enter}')
  // The Enter after "two" has opened a line on the page, but an empty paragraph has no form in
  // Markdown, so the export doesn't show it yet.
  await expect.poll(content).toBe('one\n\ntwo')
  await press('Source', 'tab')
  await source.click()
  // The caret goes to the end, and "three" still becomes a paragraph of its own: the line that was
  // begun on the page has been carried over to the source.
  await userEvent.keyboard('{Control>}{End}{/Control}three')
  await expect.poll(content).toBe('one\n\ntwo\n\nthree')
})

test('each view goes on where the last one was read', async () => {
  // Shallowly reactive, so that the test can change the view from outside later on, as a host
  // would.
  const props = shallowReactive<{ viewMode?: 'source' }>({})
  // Each paragraph holds its number, so a position can be read off the text and compared between
  // views whose lines differ in height.
  const text = Array.from({ length: 300 }, (_, index) => `Paragraph ${index}.`).join('\n\n')
  const { press, find } = await open(text, {}, props)
  /** The first paragraph in view. */
  const read = (scroller: string) => () => {
    const { top } = find(scroller).getBoundingClientRect()
    const lines = [...find(scroller).querySelectorAll(':is(.cm-line, p, .qrn-kit-docx-word-paragraph)')]
    const first = lines.find((line) => line.textContent && line.getBoundingClientRect().top >= top)
    return Number(/\d+/.exec(first?.textContent ?? '')?.[0] ?? 0)
  }
  await press('Source', 'tab')
  find('.cm-scroller').scrollTop = 6000
  await expect.poll(read('.cm-scroller')).toBeGreaterThan(100)
  // Every view is compared with this first reading and not with the view before it. Small shifts
  // therefore can't add up over the eight changes without being noticed.
  const line = read('.cm-scroller')()
  for (const [view, scroller] of [
    ['Preview', '.qrn-kit-ui-markdown-preview'],
    ['Source', '.cm-scroller'],
    ['Side by side', '.qrn-kit-ui-markdown-preview'],
    ['Preview', '.qrn-kit-ui-markdown-preview'],
    ['Page', '.qrn-kit-docx-word-canvas'],
    ['Source', '.cm-scroller'],
    ['Page', '.qrn-kit-docx-word-canvas'],
    ['Preview', '.qrn-kit-ui-markdown-preview'],
  ] as const) {
    await press(view, 'tab')
    await expect.poll(() => Math.abs(read(scroller)() - line), { message: view }).toBeLessThan(8)
  }
  // Phones change it so, when somebody begins to write.
  props.viewMode = 'source'
  await expect.poll(() => Math.abs(read('.cm-scroller')() - line)).toBeLessThan(8)
  // In a window that becomes wide again, the view is the one from before.
  delete props.viewMode
  await expect.poll(() => Math.abs(read('.qrn-kit-ui-markdown-preview')() - line)).toBeLessThan(8)
})

test('a badge that cannot be shown on the page takes the room of its words', async () => {
  const { find } = await open('![licence](none.png) and more\n', {}, { viewMode: 'word' })
  // The picture can't be loaded, so its words are shown instead, at the height of one line and
  // without the room that a picture would get.
  await expect.poll(() => find('[data-message=licence]')?.getBoundingClientRect().height).toBe(20)
})

test('a picture that is clicked on the page is what Delete removes', async () => {
  // Drawn here to be 80 by 60 pixels, which is large enough to be clicked.
  const picture = Object.assign(document.createElement('canvas'), { width: 80, height: 60 }).toDataURL()
  const { content, find } = await open(`one\n\n![](${picture})\n\ntwo\n`, {}, { viewMode: 'word' })
  await expect.poll(() => find('.vornix-markdown-word img')).not.toBeNull()
  await userEvent.click(find('.vornix-markdown-word img'))
  await userEvent.keyboard('{Delete}')
  await expect.poll(content).toMatch(/^one\n+two\n$/)
})

test('code on the page is coloured over its text, also after typing', async () => {
  await open('```js\nlet a = `x\ny` // b\n```\n\n```text\nlet a\n```\n\nlet a', {}, { viewMode: 'word' })
  // The colours are ranges laid over the text and no elements, so they have to be read from
  // `CSS.highlights`. Slicing the start container alone assumes that each range lies within one
  // text node.
  const textOf = ({ startContainer, startOffset, endOffset }: AbstractRange) =>
    startContainer.textContent!.slice(startOffset, endOffset)
  const painted = (kind: string) => [...(CSS.highlights.get(`vornix-markdown-${kind}`) ?? [])].map(textOf).join('')
  // "let" occurs three times, but only the block marked `js` may be coloured, neither the one
  // marked `text` nor the paragraph.
  await expect.poll(() => painted('keyword')).toBe('let')
  // The string runs over two lines of code, and each line has its own text. Joined, the pieces
  // lack the line break between them.
  expect(painted('string')).toBe('`xy`')
  expect(painted('comment')).toBe('// b')
  await userEvent.click(page.getByText('y` // b'))
  await userEvent.keyboard('{End}c')
  await expect.poll(() => painted('comment')).toBe('// bc')
  await userEvent.keyboard('{Home}{Tab}d')
  await expect.poll(() => painted('string')).toBe('`xdy`')
})

test('a button beside selected rows and columns of the page deletes them', async () => {
  const source = '| a | b |\n| --- | --- |\n| 1 | 2 |\n| 3 | 4 |\n'
  const { content, press } = await open(source, {}, { viewMode: 'word' })
  const select = async (kind: 'row' | 'column', index: number) => {
    const handle = await vi.waitFor(() => {
      // The handles appear while the pointer is over the table. The event is sent again at each
      // try, because the table may have been drawn anew after the last change.
      document.querySelector('table[data-word-block-id]')!.dispatchEvent(new PointerEvent('pointerenter'))
      const found = document.querySelectorAll(`[data-word-table-select="${kind}"]`)[index]
      expect(found).toBeDefined()
      return found!
    })
    handle.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
    await vi.waitFor(() => expect(document.querySelector('.vornix-markdown-table-part')).not.toBeNull())
  }
  // Rows are counted with the header: 0 is "a b", 1 is "1 2", and 2 is "3 4", which goes.
  await select('row', 2)
  await press('Delete selected rows')
  await vi.waitFor(async () => expect(await content()).toBe('| a | b |\n| --- | --- |\n| 1 | 2 |\n'))
  await select('column', 0)
  await press('Delete selected columns')
  await vi.waitFor(async () => expect(await content()).toBe('| b |\n| --- |\n| 2 |\n'))
})

test('page and source share one history, in which letters typed in a row are one step', async () => {
  const { content, press } = await open('one', {}, { viewMode: 'word' })
  await userEvent.click(page.getByText('one'))
  // Only now: Vue's listeners hear no events of the moment in which they were made.
  typeWithoutPauses()
  await userEvent.keyboard('{End} two{Enter}three')
  const typed = 'one two\n\nthree'
  await vi.waitFor(async () => expect(await content()).toBe(typed))
  const seen = []
  for (let steps = 0; steps < 4; steps++) {
    await userEvent.keyboard('{Control>}z{/Control}')
    seen.push(await content())
  }
  // The first step takes "three", the second the empty paragraph, which the text never showed, the
  // third " two". The fourth finds nothing left and must change nothing.
  expect(seen).toEqual(['one two', 'one two', 'one', 'one'])
  for (let steps = 0; steps < 4; steps++) await userEvent.keyboard('{Control>}y{/Control}')
  expect(await content()).toBe(typed)
  await press('Source', 'tab')
  // In the source two presses are enough. The step that only made an empty paragraph doesn't alter
  // the text, so it isn't one that somebody has to press through here.
  for (const before of ['one two', 'one']) {
    await press('Undo')
    expect(await content()).toBe(before)
  }
  await press('Page', 'tab')
  await press('Redo')
  await vi.waitFor(async () => expect(await content()).toBe('one two'))
})

test('a step back on the page leads to what it takes back', async () => {
  const { find } = await open(`first\n\n${'Some words.\n\n'.repeat(200)}`, {}, { viewMode: 'word' })
  await userEvent.click(page.getByText('first'))
  await userEvent.keyboard('{End}!')
  const canvas = find('.qrn-kit-docx-word-canvas')
  // The canvas can only be scrolled to 3000 once enough pages have been laid out.
  await expect.poll(() => canvas.scrollHeight).toBeGreaterThan(4000)
  // Whoever has just typed is led back to that.
  await new Promise((resolve) => setTimeout(resolve, 300))
  canvas.scrollTop = 3000
  await userEvent.keyboard('{Control>}z{/Control}')
  await expect.poll(() => canvas.scrollTop).toBeLessThan(100)
})

test('a step of the source that is taken back on the page leads there', async () => {
  const { content, find, press } = await open(`# First\n\n${'Some words.\n\n'.repeat(200)}last`)
  await userEvent.click(find('.cm-content'))
  await userEvent.keyboard('{Control>}{End}{/Control}!')
  await vi.waitFor(async () => expect(await content()).toContain('last!'))
  await press('Page', 'tab')
  await userEvent.click(page.getByText('Some words.').first())
  // Moves the caret to the top before undoing, so that the selection at "last" can come only from
  // the step that is taken back.
  await userEvent.keyboard('{Control>}{Home}{/Control}{Control>}z{/Control}')
  await vi.waitFor(() => expect(getSelection()!.anchorNode!.textContent).toBe('last'))
})

test('what was written on the page and is undone in the source leaves the caret there', async () => {
  const { content, press } = await open('# One\n\ntwo\n\nthree', {}, { viewMode: 'word' })
  await userEvent.click(page.getByText('two'))
  typeWithoutPauses()
  await userEvent.keyboard('{End} more')
  await vi.waitFor(async () => expect(await content()).toContain('two more'))
  await press('Source', 'tab')
  await press('Undo')
  // Typed without a click into the source: undo must have left both the focus and the caret where
  // " more" had been.
  await userEvent.keyboard('!')
  expect(await content()).toBe('# One\n\ntwo!\n\nthree')
})

test('an application waits until nobody types on the page, and the caret stays at its letters', async () => {
  const { registry, editor, content, find } = await open('# Plan\n\none\n\ntwo', {}, { viewMode: 'word' })
  await userEvent.click(page.getByText('one'))
  typeWithoutPauses()
  await userEvent.keyboard('{End} more')
  await vi.waitFor(async () => expect(await content()).toContain('one more'))
  const write = () => {
    // The revision is read at each call, so the refusal below isn't about a stale revision but
    // about somebody typing.
    const { revision } = editor.getState()
    const commands = [{ type: 'insertText', offset: 0, text: 'New\n\n' }]
    return registry.harness.execute('notes', { commands, baseRevision: revision } as never)
  }
  const message = expect.stringContaining('Wait until they have paused')
  await expect(write()).rejects.toMatchObject({ code: 'RevisionConflict', message })
  // The pause is measured with `performance.now`, so 6 seconds are added there, while `Date`
  // stands still for the typing. It is put back right after the write, so later timing isn't
  // affected.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 6000)
  await write()
  clock.mockRestore()
  await vi.waitFor(() => {
    expect(find('.vornix-markdown-word').textContent).toContain('New')
    expect(document.activeElement!.textContent).toContain('New')
    // The text before the caret has grown, yet the selection must still be in "one more" and not
    // at its old distance from the start.
    expect(getSelection()!.anchorNode!.textContent).toBe('one more')
  })
  await userEvent.keyboard(' words')
  await vi.waitFor(async () => expect(await content()).toBe('New\n\n# Plan\n\none more words\n\ntwo'))
})

test('source and preview go on showing the same text when an application writes above it', async () => {
  const texts = Array.from({ length: 9000 }, (_, index) => `Paragraph ${index}`)
  const { registry, editor, find } = await open(texts.join('\n\n'))
  /** The paragraph at the upper edge of a pane. */
  const firstIn = (pane: Element, lines: string) => {
    // The 4 pixels leave out a line of which just the lowest edge is still visible.
    const { top } = pane.getBoundingClientRect()
    const seen = [...pane.querySelectorAll(lines)].find(
      (line) => line.textContent && line.getBoundingClientRect().bottom > top + 4,
    )
    // An inserted line reads "New", which gives `NaN` and fails each comparison. The panes must
    // therefore show one of the old paragraphs, and nearly the same one as before.
    return Number(seen?.textContent.replace('Paragraph ', ''))
  }
  const source = () => firstIn(find('.cm-scroller'), '.cm-line')
  const shown = () => firstIn(find('.qrn-kit-ui-markdown-preview'), 'p')
  find('.cm-scroller').scrollTop = 3000
  await expect.poll(shown).toBeGreaterThan(20)
  const before = source()
  const commands = [{ type: 'insertText', offset: 0, text: 'New\n\n'.repeat(100) }]
  const { revision } = editor.getState()
  await registry.harness.execute('notes', { commands, baseRevision: revision } as never)
  await expect.poll(() => Math.abs(source() - before)).toBeLessThan(2)
  await expect.poll(() => Math.abs(shown() - before)).toBeLessThan(2)
})

test('an application that writes above leaves what is read on the page where it is, and undo leads to what it wrote', async () => {
  const texts = Array.from({ length: 300 }, (_, index) => `Paragraph ${index}`)
  const { registry, editor, find, press } = await open(texts.join('\n\n'), {}, { viewMode: 'word' })
  await userEvent.click(page.getByText('Paragraph 2', { exact: true }))
  const canvas = () => find('.qrn-kit-docx-word-canvas')
  const placeOf = (text: string) =>
    [...canvas().querySelectorAll('p')].find((one) => one.textContent === text)?.getBoundingClientRect().top ?? 0
  const places: number[] = []
  /** Pages above may still be drawn, and move it. */
  const rests = () =>
    places.push(placeOf('Paragraph 130')) > 1 && places.at(-1) !== 0 && places.at(-1) === places.at(-2)
  await expect.poll(() => canvas().scrollHeight).toBeGreaterThan(8000)
  canvas().scrollTop = 4000
  await expect.poll(rests, { interval: 1000 }).toBe(true)
  const [before, canvasBefore] = [placeOf('Paragraph 130'), canvas()]
  // The first ten paragraphs take 13 characters each with their gaps, the later ones 14, so offset
  // 400 falls within "Paragraph 29". That is far above what is read, and near "Paragraph 27", by
  // which the undo is measured.
  const commands = [{ type: 'insertText', offset: 400, text: '\n\nNew'.repeat(9) }]
  await registry.harness.execute('notes', { commands, baseRevision: editor.getState().revision } as never)
  // The write replaces the canvas element. Without this wait the next check could measure the old
  // one, which hasn't moved, and pass too early.
  await expect.poll(() => canvas() === canvasBefore).toBe(false)
  await expect.poll(() => Math.abs(placeOf('Paragraph 130') - before)).toBeLessThan(3)
  await press('Undo')
  await expect.poll(() => Math.abs(placeOf('Paragraph 27') - 400)).toBeLessThan(300)
})

test('what is written below a high diagram is seen in the preview, too', async () => {
  const chart = ['```mermaid', 'flowchart TD', ...Array.from({ length: 12 }, (_, step) => `${step} --> ${step + 1}`)]
  const { press, find } = await open([...chart, '```', '', 'One', ''].join('\n'))
  await press('Side by side', 'tab')
  await userEvent.click(find('.cm-content'))
  await userEvent.keyboard('{Control>}{End}{/Control}{Enter}Two')
  const preview = find('.qrn-kit-ui-markdown-preview')
  const belowEdge = () => {
    const last = [...preview.querySelectorAll('p')].find(({ textContent }) => textContent === 'Two')
    // `Infinity` as long as the paragraph is missing keeps the poll going. After that, a value
    // below 1 means that its lower edge lies within the pane.
    return last ? last.getBoundingClientRect().bottom - preview.getBoundingClientRect().bottom : Infinity
  }
  await expect.poll(belowEdge).toBeLessThan(1)
})

test('a viewer shows the document and refuses to change it', async () => {
  const onReady = vi.fn()
  const wrapper = mount(MarkdownViewer, {
    attachTo: document.body,
    props: { source: '# Read\n\n- [ ] me', onReady },
    slots: { 'titlebar-actions': () => 'mine' },
  })
  cleanups.push(() => wrapper.unmount())
  // Has to come before the wait below: the exposed methods exist from the start, but refuse to
  // answer until the viewer is ready.
  expect(() => wrapper.vm.getManifest()).toThrow('MarkdownViewer is not mounted.')
  await vi.waitFor(() => expect(onReady).toHaveBeenCalled())
  expect(wrapper.vm.getState()).toEqual({ revision: expect.any(Number), dirty: false, readonly: true })
  expect(wrapper.text()).toContain('mine')
  await vi.waitFor(() => expect(wrapper.find<HTMLInputElement>(`${preview} input`).element.disabled).toBe(true))
  expect(wrapper.find('.cm-content').exists()).toBe(false)
  await expect(
    wrapper.vm.executeCommands([{ type: 'insertText', offset: 0, text: 'x' }], {
      baseRevision: wrapper.vm.getState().revision,
    }),
  ).rejects.toThrow('read-only')
})
