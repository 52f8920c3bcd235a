/*
 * Drives the whole editor in a real browser to check typing inside text boxes, and in notes,
 * headers and form fields near them. Each test opens a small document, acts with pointer and
 * keyboard, and compares what getDocument returns. Text opens and is written back with a delay, so
 * most steps poll for the focused element or for the document before going on; where a test types
 * straight after a press, that missing wait is the point. Variants of the document are made by
 * replacing pieces of one markup string.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { body } from '@/kernels/docx/document.fixture'
import { declaredPrefixes } from '@/ooxml'
import { type DrawingNode, type ParagraphBlock, paragraphText } from '@/word/model'
import { openEditor } from '../editor.fixture'

/**
 * One paragraph with two children: the text "Body" and the drawing, which the tests reach as the
 * last child. Several tests replace exact pieces of this string, such as the run around "Inside"
 * or id="1"; if those are reworded, replace finds nothing and the test runs on the plain box.
 */
const box =
  '<w:p><w:r><w:t>Body</w:t></w:r><w:r><w:drawing><wp:inline><wp:extent cx="2000000" cy="900000"/><wp:docPr id="1" name="Box"/>' +
  '<a:graphic><a:graphicData uri="http://schemas.microsoft.com/office/word/2010/wordprocessingShape"><wps:wsp><wps:cNvSpPr txBox="1"/>' +
  '<wps:spPr/><wps:txbx><w:txbxContent><w:p><w:r><w:t>Inside</w:t></w:r></w:p></w:txbxContent></wps:txbx><wps:bodyPr/></wps:wsp>' +
  '</a:graphicData></a:graphic></wp:inline></w:drawing></w:r></w:p>'

/** The text in its box, not what is told to screen readers of it. */
const inside = () => page.getByLabelText('Document text').getByText('Inside').first()

test('while a text box is typed in, symbols go to it, and what only the pages can hold is off', async () => {
  const editor = await openEditor(box)
  // The number of children is compared as well, since a symbol set beside the box would add a
  // third.
  const texts = () => {
    const { children } = editor.getDocument().blocks[0] as ParagraphBlock
    return [children.length, (children.at(-1) as DrawingNode).elements[0]!.text]
  }
  expect(texts()).toEqual([2, 'Inside'])
  await inside().dblClick({ force: true })
  // The text opens with a delay. Keys sent before it has the focus would go elsewhere.
  await expect.poll(() => document.activeElement?.textContent).toBe('Inside')
  await userEvent.keyboard('{End}')
  await page.getByRole('tab', { name: 'Insert' }).click()
  await expect.element(page.getByRole('button', { name: 'Page break' })).toBeDisabled()
  await expect.element(page.getByRole('button', { name: 'Footnote' })).toBeDisabled()
  await page.getByRole('button', { name: 'Symbol' }).click()
  await page.getByText('Ω', { exact: true }).click()
  await expect.poll(texts).toEqual([2, 'InsideΩ'])
})

test('who comes back from another document writes on in the text box', async () => {
  await openEditor(box)
  await inside().dblClick({ force: true })
  await expect.poll(() => document.activeElement?.textContent).toBe('Inside')
  const field = document.activeElement as HTMLElement
  const other = document.body.appendChild(document.createElement('input'))
  onTestFinished(() => other.remove())
  other.focus()
  // Gives the editor a frame to react to the lost focus; a check right away would pass even if the
  // field were removed a moment later.
  await new Promise(requestAnimationFrame)
  // The same element must still be in the page, not a new one in its place, or the caret would be
  // lost on return.
  expect(field.isConnected).toBe(true)
})

test('one press puts the caret among the letters of a text box, and what is typed at once stands there', async () => {
  const editor = await openEditor(box)
  const text = inside()
  // One pixel from the left edge is before the first letter, so the typed words are expected in
  // front of "Inside". There is no wait between press and typing, because early letters must not
  // get lost.
  await text.click({ force: true, position: { x: 1, y: 6 } })
  await userEvent.keyboard('At once ')
  const written = () => (editor.getDocument().blocks[0] as ParagraphBlock).children.at(-1) as DrawingNode
  await expect.poll(() => written().elements[0]!.text).toBe('At once Inside')
})

test('End and Enter go on in the text of a box that is only selected', async () => {
  const editor = await openEditor(box)
  const written = () => ((editor.getDocument().blocks[0] as ParagraphBlock).children.at(-1) as DrawingNode).elements[0]!
  await expect.element(inside()).toBeInTheDocument()
  const frame = () => document.querySelector('[data-ui-drawing-element-id]')!
  // The rounds build on each other: the second starts from the "InsideA" that the first has left.
  for (const [key, text] of [
    ['{End}', 'InsideA'],
    ['{Enter}', 'InsideA\nA'],
  ] as const) {
    // A press on the body text first takes the caret out of the box, so that each round begins
    // with a box that is merely selected.
    await page.getByText('Body').first().click({ force: true })
    // The box is 2,000,000 EMU wide, about 210 pixels at 9,525 each, and about 94 high. Unscaled,
    // this point is near the right edge at half height, away from the letters, so the press
    // selects the box and does not open its text.
    await userEvent.click(frame(), { force: true, position: { x: 206, y: 50 } })
    await expect.element(page.getByRole('tab', { name: 'Shape' })).toBeVisible()
    await userEvent.keyboard(`${key}A`)
    await expect.poll(() => written().text).toBe(text)
  }
  // The drawing counts as one object character in the paragraph's text. Nothing else may have been
  // added, which shows that no typed letter landed in the body.
  expect(paragraphText(editor.getDocument().blocks[0] as ParagraphBlock)).toBe('Body\uFFFC')
})

test('words typed in a text box while a pasted picture is read keep their order', async () => {
  const editor = await openEditor(box)
  await inside().dblClick({ force: true })
  await expect.poll(() => document.activeElement?.textContent).toBe('Inside')
  await userEvent.keyboard('{End}')
  // An untouched canvas still gives a valid PNG, so no picture file is needed.
  const png = await new Promise<Blob | null>((resolve) => document.createElement('canvas').toBlob(resolve))
  // Taken before the spy is set, since the replacement has to call the real method.
  const { arrayBuffer } = Blob.prototype
  // A function and not an arrow, because the blob being read arrives as this.
  const reading = vi.spyOn(Blob.prototype, 'arrayBuffer').mockImplementation(async function (this: Blob) {
    // Holds the reading back long enough for " one" to be typed while the picture is not there
    // yet.
    await new Promise((resolve) => setTimeout(resolve, 400))
    return arrayBuffer.call(this)
  })
  onTestFinished(() => reading.mockRestore())
  const clipboardData = new DataTransfer()
  clipboardData.items.add(new File([png!], 'ship.png', { type: 'image/png' }))
  // The event is made by hand so that it can carry a file without using the system clipboard.
  document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await userEvent.keyboard(' one')
  // The picture's frame shows that reading is over, so " two" is typed after the insertion.
  await expect.poll(() => document.activeElement?.querySelector('.qrn-kit-docx-word-picture-frame')).toBeTruthy()
  await userEvent.keyboard(' two')
  const written = () => ((editor.getDocument().blocks[0] as ParagraphBlock).children.at(-1) as DrawingNode).elements[0]!
  // Both words must be adjacent; a caret moved by the late picture would part or swap them.
  await expect.poll(() => written().text).toContain(' one two')
})

test('a picture in a text box is chosen by a press, and goes with Delete', async () => {
  const sign =
    '<w:r><w:drawing><wp:inline><wp:extent cx="381000" cy="190500"/><wp:docPr id="2" name="Sign"/><a:graphic><a:graphicData ' +
    'uri="http://schemas.openxmlformats.org/drawingml/2006/picture"><pic:pic><pic:blipFill><a:blip/></pic:blipFill><pic:spPr/>' +
    '</pic:pic></a:graphicData></a:graphic></wp:inline></w:drawing></w:r>'
  // In the replacement, $& stands for the matched text, so the picture's run is put in front of
  // the run with "Inside".
  const editor = await openEditor(box.replace('<w:r><w:t>Inside', `${sign}$&`))
  const written = () => (editor.getDocument().blocks[0] as ParagraphBlock).children.at(-1) as DrawingNode
  const kinds = () => (written().elements[0]!.textBlocks![0] as ParagraphBlock).children.map(({ type }) => type)
  await expect.poll(kinds).toEqual(['inlinePicture', 'text'])
  await inside().dblClick({ force: true })
  const text = page.getByRole('group', { name: 'Text of the shape' })
  // Looked up anew on each call, as the frame may be drawn again when it is chosen.
  const picture = () => text.element().querySelector('.qrn-kit-docx-word-picture-frame')!
  await expect.poll(picture).not.toBeNull()
  await page.elementLocator(picture()).click()
  // Delete must wait for the selection, or it would act on a letter at the caret instead.
  await expect.poll(() => picture().classList.contains('is-selected')).toBe(true)
  await userEvent.keyboard('{Delete}')
  await expect.poll(kinds).toEqual(['text'])
})

test('a word is replaced by a double click whose second press began before the text was open', async () => {
  const editor = await openEditor(box)
  // The first press is a real one and opens the text, 20 pixels into the word.
  await inside().click({ force: true, position: { x: 20, y: 6 } })
  await expect.poll(() => document.activeElement?.textContent).toBe('Inside')
  const { left, top } = document.activeElement!.getBoundingClientRect()
  const place = { clientX: left + 20, clientY: top + 6, detail: 2, bubbles: true }
  // The double click goes to the stage and not to the text, as when the two presses of a pair met
  // different elements and the browser reports it on what encloses both. The editor has to find
  // the word from the coordinates.
  document.querySelector('.qrn-kit-docx-office-editor__stage')!.dispatchEvent(new MouseEvent('dblclick', place))
  await expect.poll(() => getSelection()?.toString()).toBe('Inside')
  // Typing replaces what is selected, so "Out" alone remains if the whole word was taken.
  await userEvent.keyboard('Out')
  const written = () => (editor.getDocument().blocks[0] as ParagraphBlock).children.at(-1) as DrawingNode
  await expect.poll(() => written().elements[0]!.text).toBe('Out')
})

test('three quick presses take a paragraph of a text box, also while its letters are on their way', async () => {
  // Adds a second paragraph to the box, so that a selection of the whole text would differ from
  // one of the pressed paragraph.
  await openEditor(box.replace('</w:p></w:txbx', '</w:p><w:p><w:r><w:t>and out</w:t></w:r></w:p></w:txbx'))
  const line = page.getByLabelText('Document text').getByText('and out').first()
  // Measured before the text opens; the same point is used for all later presses.
  const { left, top } = (await line.findElement()).getBoundingClientRect()
  const [clientX, clientY] = [left + 20, top + 8]
  const pressed = () => document.elementFromPoint(clientX, clientY)!
  pressed().dispatchEvent(new MouseEvent('dblclick', { clientX, clientY, detail: 3, bubbles: true }))
  const met = new Set<string>()
  // Notes in each frame what lies under the pointer until the paragraph is selected. The loop has
  // no limit of its own: if the selection never comes, the test's time limit ends it.
  while (getSelection()!.toString() !== 'and out') {
    met.add(pressed().className)
    await new Promise(requestAnimationFrame)
  }
  // Collapses the selection, so that the next check cannot pass on the old one.
  await userEvent.keyboard('{End}')
  // The last press may have begun on the page and ended on the text.
  const stage = document.querySelector('.qrn-kit-docx-office-editor__stage')!
  stage.dispatchEvent(new MouseEvent('click', { clientX, clientY, detail: 3, bubbles: true }))
  await expect.poll(() => getSelection()!.toString()).toBe('and out')
  // Or on the text alone, whose word is still to be chosen.
  await userEvent.keyboard('{End}')
  // Here the event goes to the element under the pointer, and again the whole paragraph is
  // expected, not just a word.
  pressed().dispatchEvent(new MouseEvent('click', { clientX, clientY, detail: 3, bubbles: true }))
  await expect.poll(() => getSelection()!.toString()).toBe('and out')
  // A press on the frame itself would mean the box, and close its text.
  expect([...met].filter((name) => name.includes('shape-text'))).toEqual([])
})

test('who goes back to what was typed in another text box is there, and no longer in the one that was open', async () => {
  // The second box differs in text and in drawing id, so that the two can be told apart.
  const editor = await openEditor(box + box.replace('Inside', 'Second').replace('id="1"', 'id="2"'))
  const written = () =>
    editor.getDocument().blocks.map((one) => {
      // Yields undefined for a paragraph whose drawing is gone, which the last check relies on.
      const drawing = (one as ParagraphBlock).children.find((node) => node.type === 'inlineDrawing')
      return (drawing as DrawingNode | undefined)?.elements[0]!.text
    })
  for (const text of ['Inside', 'Second']) {
    const letters = page.getByLabelText('Document text').getByText(text).first()
    await letters.click({ force: true, position: { x: 1, y: 6 } })
    await userEvent.keyboard('x')
    await expect.poll(() => written().includes(`x${text}`)).toBe(true)
  }
  // Two steps back: the first takes the x out of "Second", the next the one out of "Inside", which
  // is then the box the editor is at.
  await userEvent.keyboard('{Control>}zz{/Control}')
  await expect.poll(written).toEqual(['Inside', 'Second'])
  await userEvent.keyboard('{Delete}')
  // Delete removes the whole first box and leaves the second, so the earlier box was selected as
  // an object and the one open before is no longer written to.
  await expect.poll(written).toEqual([undefined, 'Second'])
})

test('links are made, and taken away again, in the text box that is typed in', async () => {
  const editor = await openEditor(box)
  const kinds = () => {
    const { children } = editor.getDocument().blocks[0] as ParagraphBlock
    const [line] = (children.at(-1) as DrawingNode).elements[0]!.textBlocks as [ParagraphBlock]
    return line.children.map(({ type }) => type)
  }
  await inside().dblClick({ force: true })
  await expect.poll(() => document.activeElement?.textContent).toBe('Inside')
  // Selects the whole line in the box, then opens the link dialog with its shortcut.
  await userEvent.keyboard('{Home}{Shift>}{End}{/Shift}{Control>}k{/Control}')
  await page.getByLabelText('Address').fill('https://example.org/')
  await userEvent.keyboard('{Enter}')
  await expect.poll(kinds).toEqual(['hyperlink'])
  // Behind the link, not in its place.
  await userEvent.keyboard('!')
  // The exclamation mark becomes a text node of its own, so the caret stood behind the link and
  // the linked words were no longer selected.
  await expect.poll(kinds).toEqual(['hyperlink', 'text'])
  await page.elementLocator(document.activeElement!).getByText('Inside').click({ button: 'right', force: true })
  await page.getByRole('menuitem', { name: 'Remove the link' }).click()
  // The link's words stay as plain text. They are not merged with the exclamation mark, hence two
  // nodes.
  await expect.poll(kinds).toEqual(['text', 'text'])
})

test('letters go into the note that is pressed after a text box, and a pressed word keeps its note when it is replaced', async () => {
  // The note's id is the one that the reference in the body names; without a match the two would
  // not belong together.
  const text = `<w:footnotes xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:footnote w:id="2"><w:p><w:r><w:t>Said</w:t></w:r></w:p></w:footnote></w:footnotes>`
  const type = 'application/vnd.openxmlformats-officedocument.wordprocessingml.footnotes+xml'
  const marked = '<w:p><w:r><w:t>Some words</w:t></w:r><w:r><w:footnoteReference w:id="2"/></w:r></w:p>'
  const parts = [{ path: 'word/footnotes.xml', kind: 'footnotes', type, text }]
  const editor = await openEditor({ body: marked + box, parts })
  const texts = () => {
    const [line, drawing] = editor.getDocument().blocks as ParagraphBlock[]
    const inBox = (drawing!.children.at(-1) as DrawingNode).elements[0]!.text
    return [paragraphText(line!), editor.getDocument().footnotes[0]?.text.trim(), inBox]
  }
  // Read from the document and not written out, because the paragraph also holds the note's mark
  // besides its words.
  const [before] = texts()
  await inside().click({ force: true })
  await expect.poll(() => document.activeElement?.textContent).toBe('Inside')
  const said = page.getByText('Said').first()
  said.element().scrollIntoView({ block: 'end' })
  // Measured after the scrolling and before the press, so that it tells where the words were when
  // the pointer met them.
  const place = said.element().getBoundingClientRect()
  await said.click({ force: true, position: { x: 1, y: 6 } })
  await expect.poll(() => document.activeElement?.textContent).toBe('Said')
  // The words stay under the pointer, so that a second press meets them.
  const movedBy = () => {
    const { left, top } = document.activeElement!.querySelector('p > span')!.getBoundingClientRect()
    // The straight distance between the old and the new corner; less than one pixel counts as
    // unmoved.
    return Math.hypot(left - place.left, top - place.top)
  }
  await expect.poll(movedBy).toBeLessThan(1)
  await userEvent.keyboard('Ann ')
  await expect.poll(texts).toEqual([before, 'Ann Said', 'Inside'])
  await page
    .getByText('Some words')
    .first()
    .dblClick({ force: true, position: { x: 50, y: 6 } })
  // The double click selected "words" in the body while the note was open. The letters must
  // replace that word there and leave both note and box as they are.
  await userEvent.keyboard('letters')
  await expect.poll(texts).toEqual([before!.replace('words', 'letters'), 'Ann Said', 'Inside'])
})

test('a new endnote takes what is typed and stays in view, though its page is far away', async () => {
  // Two hundred paragraphs put many pages between the caret's page and the end, where endnotes
  // stand.
  const editor = await openEditor(body('The harbour', ...Array.from({ length: 200 }, (_, index) => `Ship ${index}`)))
  await page.getByText('The harbour', { exact: true }).click()
  await page.getByRole('tab', { name: 'Insert' }).click()
  await page.getByRole('button', { name: 'Endnote' }).click()
  await userEvent.keyboard('Seen there.')
  // Laying out so many pages takes time, hence ten seconds.
  await vi.waitFor(() => expect(document.activeElement?.textContent).toContain('Seen there.'), 10_000)
  // Until the last pages are laid out anew.
  await new Promise((resolve) => setTimeout(resolve, 500))
  // Checked after the pause, since a later layout could still push the note out of view.
  expect(document.activeElement!.getBoundingClientRect().top).toBeLessThan(innerHeight)
  await userEvent.keyboard('{Escape}')
  await vi.waitFor(() => expect(editor.getDocument().endnotes).toMatchObject([{ text: 'Seen there.' }]))
})

test('after a box in a header was written in, the ribbon serves the text again', async () => {
  const type = 'application/vnd.openxmlformats-officedocument.wordprocessingml.header+xml'
  // The same box, but in a header part, which is edited in a dialog and not on the page.
  const header = {
    path: 'word/header1.xml',
    kind: 'header',
    type,
    text: `<w:hdr${declaredPrefixes('w r a wp wps')}>${box}</w:hdr>`,
  }
  const section = '<w:sectPr><w:headerReference w:type="default" r:id="rId4"/></w:sectPr>'
  await openEditor({ body: body('Ship'), section, parts: [header] })
  const drawn = () => document.querySelector('[data-word-header-footer="header"]')
  await expect.poll(drawn).not.toBeNull()
  // Sent straight to the drawn header, so the test does not depend on where in it a pointer would
  // land.
  drawn()!.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }))
  await page.getByRole('dialog').getByText('Inside').first().dblClick({ force: true })
  await expect.poll(() => document.activeElement?.textContent).toBe('Inside')
  await userEvent.keyboard('Harbour')
  await page.getByRole('button', { name: 'Apply' }).click()
  await expect.poll(() => page.getByRole('dialog').query()).toBeNull()
  // With the dialog closed, the caret goes to the body. Bold would stay disabled or act on the
  // closed box if the editor still held on to it.
  await page.getByText('Ship', { exact: true }).click()
  await expect.element(page.getByRole('button', { name: 'Bold' })).toBeEnabled()
})

test('in a form, lines to fill in are typed where they stand in a text box', async () => {
  const settings = '<w:documentProtection w:edit="forms" w:enforcement="1"/>'
  const line = '<w:p><w:r><w:t>Inside</w:t></w:r></w:p>'
  // The control encloses the whole paragraph in the box, not just a run in it.
  const filled = `<w:sdt><w:sdtPr><w:id w:val="7"/><w:text/></w:sdtPr><w:sdtContent>${line}</w:sdtContent></w:sdt>`
  const editor = await openEditor({ body: box.replace(line, filled), settings })
  await inside().click({ force: true })
  // The focused element's text begins with the label of the content control, which is not part of
  // the document; the last check finds just "Inside!".
  await expect.poll(() => document.activeElement?.textContent).toBe('Content controlInside')
  await userEvent.keyboard('{End}!')
  const drawn = () => ((editor.getDocument().blocks[0] as ParagraphBlock).children.at(-1) as DrawingNode).elements[0]
  await expect.poll(() => drawn()!.text).toBe('Inside!')
})

test('Tab leads through the fields of a form into a text box on a later page, and out of it', async () => {
  const settings = '<w:documentProtection w:edit="forms" w:enforcement="1"/>'
  const field = (id: number, text: string) =>
    `<w:sdt><w:sdtPr><w:id w:val="${id}"/><w:text/></w:sdtPr><w:sdtContent><w:r><w:t>${text}</w:t></w:r></w:sdtContent></w:sdt>`
  // Five page breaks put the box on a page far from the first field, so Tab has to bring it into
  // view.
  const pages = '<w:p><w:r><w:br w:type="page"/></w:r></w:p>'.repeat(5)
  // Here the control sits inside a paragraph, around its run, both in the body and in the box.
  const lines = `<w:p>${field(1, 'Before')}</w:p>${pages}${box.replace('<w:r><w:t>Inside</w:t></w:r>', field(2, 'Inside'))}`
  const editor = await openEditor({ body: `${lines}<w:p>${field(3, 'Behind')}</w:p>`, settings })
  await page.getByLabelText('Document text').getByText('Before').first().click()
  await userEvent.keyboard('{Tab}')
  await expect.poll(() => getSelection()!.toString()).toBe('Inside')
  const view = document.querySelector('.qrn-kit-docx-word-canvas')!.getBoundingClientRect()
  const place = () => getSelection()!.getRangeAt(0).getBoundingClientRect()
  // The selected text must lie between the upper and lower edge of the canvas, not merely exist
  // somewhere in the document.
  await expect.poll(() => place().top > view.top && place().bottom < view.bottom).toBe(true)
  // Tab selects the whole content of a field, so "in" replaces "Inside" before the second Tab
  // leaves the box.
  await userEvent.keyboard('in{Tab}')
  await expect.poll(() => getSelection()!.toString()).toBe('Behind')
  await userEvent.keyboard('out')
  const texts = () => {
    // The box's paragraph and the one behind it are the last two blocks, whatever number of page
    // breaks comes before.
    const [first, last] = editor.getDocument().blocks.slice(-2) as ParagraphBlock[]
    return [(first!.children.at(-1) as DrawingNode).elements[0]!.text, paragraphText(last!)]
  }
  await expect.poll(texts).toEqual(['in', 'out'])
})

test('one click ticks a check box in a text box', async () => {
  const state =
    '<w14:checkbox xmlns:w14="http://schemas.microsoft.com/office/word/2010/wordml"><w14:checked w14:val="0"/>'
  // Closes the checkbox element that the state string has opened; the two are valid markup only
  // together.
  const tick = `<w:sdt><w:sdtPr>${state}</w14:checkbox></w:sdtPr><w:sdtContent><w:r><w:t>☐</w:t></w:r></w:sdtContent></w:sdt>`
  const editor = await openEditor(box.replace('<w:r><w:t>Inside</w:t></w:r>', `${tick}<w:r><w:t>Inside</w:t></w:r>`))
  await page.getByLabelText('Document text').getByText('☐').first().click({ force: true })
  const drawn = () => ((editor.getDocument().blocks[0] as ParagraphBlock).children.at(-1) as DrawingNode).elements[0]
  // A single press changes the symbol from ☐ to ☒, with no press before it to open the box.
  await expect.poll(() => drawn()!.text).toBe('☒Inside')
  await userEvent.keyboard('Not {Escape}')
  // The words land between the check box and "Inside", so the same press also put the caret behind
  // the symbol.
  await expect.poll(() => drawn()!.text).toBe('☒Not Inside')
})

test('where only comments are allowed, neither a text box nor a header opens', async () => {
  const settings = '<w:documentProtection w:edit="comments" w:enforcement="1"/>'
  await openEditor({ body: box, settings })
  await inside().dblClick({ force: true })
  const header = document.querySelector('[data-word-header-footer="header"]')!
  header.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }))
  // The visible notice is awaited first; the checks after it look for something absent and have
  // nothing of their own to wait for.
  await expect.element(page.getByText('Comments only')).toBeVisible()
  expect(document.activeElement?.textContent).not.toBe('Inside')
  expect(page.getByRole('dialog').query()).toBeNull()
})
