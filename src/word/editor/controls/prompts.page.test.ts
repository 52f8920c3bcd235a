/*
 * Checks in a browser how the fields of a document behave under keys, mouse, clipboard and drag:
 * prompts that give way to typed text, lists that are chosen from by letter, check boxes, and
 * forms whose protection leaves the fields open. Each test writes its body as markup, opens the
 * editor on it, acts as a user would and looks at the model or the page for the outcome. A prompt
 * is text inside a control that is marked as showing its placeholder, so many expectations turn on
 * whether it is treated as a whole.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import {
  blockPlainText,
  contentControlText,
  type InlineNode,
  type ParagraphBlock,
  paragraphsOf,
  paragraphText,
} from '@/word/model'
import { openEditor } from '../editor.fixture'

/**
 * The prompt is grey, so that a test can tell by the colour whether its look has passed on to what
 * is typed.
 */
const prompt = '<w:r><w:rPr><w:color w:val="808080"/></w:rPr><w:t>Click to enter text.</w:t></w:r>'
/**
 * Marks the control as showing its prompt. The content may be a run, for a field within a line, or
 * a whole paragraph, for a field of its own.
 */
const control = (content: string) =>
  `<w:sdt><w:sdtPr><w:showingPlcHdr/></w:sdtPr><w:sdtContent>${content}</w:sdtContent></w:sdt>`

// Each row gives the name of the case, the body, and the text that stands before the field, if
// there is one.
test.each([
  ['within a line', `<w:p><w:r><w:t>Name:</w:t></w:r>${control(prompt)}</w:p>`, 'Name:'],
  ['of its own', control(`<w:p>${prompt}</w:p>`), ''],
])(
  'what is typed into a field %s takes the place of its prompt, in the look of the text around',
  async (_, body, before) => {
    const editor = await openEditor(body)
    await page.getByText('Click to enter text.').first().click()
    // Its letters aren't taken out one by one, nor does a new line take its place.
    await userEvent.keyboard('{Enter}{ArrowRight}{Backspace}abc def')
    // Pairs each piece of text with its colour. It goes down into nodes with children, as the text
    // of a control within a line lies deeper than the text beside it.
    const texts = (nodes: readonly InlineNode[]): [string, string | undefined][] =>
      nodes.flatMap((node) =>
        node.type === 'text' ? [[node.text, node.format.color]] : 'children' in node ? texts(node.children) : [],
      )
    // “abc def” has to be one piece without a colour: both the prompt and its grey are gone, and
    // the keys pressed before the letters have left nothing behind.
    await expect
      .poll(() => texts((editor.getDocument().blocks[0] as ParagraphBlock).children))
      .toEqual([...(before ? [[before, undefined]] : []), ['abc def', undefined]])
    // The mark has to go with the prompt, or the typed text would still count as a question.
    expect(editor.getDocument().contentControls[0]!.importedShowingPlaceholder).toBeUndefined()
  },
)

// Each row gives the two ends of the drag and what the first paragraph says once x has replaced
// the selection. Within the line nothing else is left; across two lines “Name:” stays, and the x
// stands for the question and the text of the next line.
test.each([
  ['the text beside a question into it', 'Name:', 'Click to enter text.', 'x'],
  ['a question into the text beside it', 'Click to enter text.', 'Name:', 'x'],
  ['a question into the next line', 'Click to enter text.', 'Phone:', 'Name:x'],
  ['the next line into a question', 'Phone:', 'Click to enter text.', 'Name:x'],
])('a selection that is drawn from %s takes the question whole', async (_, from, to, expected) => {
  const name = `<w:p><w:r><w:t>Name:</w:t></w:r>${control(prompt)}</w:p>`
  const editor = await openEditor(`${name}<w:p><w:r><w:t>Phone:</w:t></w:r></w:p>`)
  const [first, last] = [page.getByText(from).first(), page.getByText(to).first()]
  await expect.element(last).toBeVisible()
  // One pixel short of the right edge of “Phone:”, so that the point still lies on the word but
  // nearest to its end.
  const end = page.getByText('Phone:').first().element().getBoundingClientRect().width - 1
  // Plain text is caught at its outer edge, “Name:” at 1 px and “Phone:” at its end, but the
  // question at 40 px, amid its letters. If it weren't taken whole, some of them would stay beside
  // the x.
  const at = (text: string) => ({ x: text === 'Phone:' ? end : text === 'Name:' ? 1 : 40, y: 8 })
  await userEvent.dragAndDrop(first, last, { sourcePosition: at(from), targetPosition: at(to) })
  await userEvent.keyboard('x')
  await expect.poll(() => paragraphText(editor.getDocument().blocks[0] as ParagraphBlock)).toBe(expected)
})

// Behind a question with text before it, Enter begins a new line. A question that stands alone is
// selected by the press, so Enter adds no line and “Next” takes its place.
test.each([
  ['goes on behind it', '<w:r><w:t>Name:</w:t></w:r>', ['Name:Click to enter text.', 'Next']],
  ['takes it, where it stands alone', '', ['Next']],
])('a press behind a question at the end of a line %s', async (_, before, expected) => {
  const editor = await openEditor(`<w:p>${before}${control(prompt)}</w:p>`)
  const question = page.getByText('Click to enter text.').first()
  await expect.element(question).toBeVisible()
  // The press has to land to the right of the question, still in its line, so the paragraph around
  // it is clicked and not the text itself.
  const line = question.element().closest('.qrn-kit-docx-word-paragraph')!
  await userEvent.click(line, { position: { x: 400, y: 8 } })
  await userEvent.keyboard('{Enter}Next')
  await expect.poll(() => editor.getDocument().blocks.map(blockPlainText)).toEqual(expected)
})

test('a question that is pressed again stays selected as a whole', async () => {
  const editor = await openEditor(`<w:p><w:r><w:t>Name:</w:t></w:r>${control(prompt)}</w:p>`)
  const question = page.getByText('Click to enter text.').first()
  // Offsets within the paragraph: “Name:” has 5 letters and the prompt 20, so the whole question
  // reaches from 5 to 25.
  const selected = () => {
    const { anchor, focus } = editor.getSelection()!
    return [anchor.offset, focus.offset]
  }
  await question.click()
  await expect.poll(selected).toEqual([5, 25])
  await question.click()
  // The browser's own selection is what one sees, and copies.
  await expect.poll(() => String(getSelection())).toBe('Click to enter text.')
  expect(selected()).toEqual([5, 25])
})

test('letters choose in a list of a form, and are no text of their own', async () => {
  const items = ['Motor boat', 'Houseboat'].map((name) => `<w:listItem w:displayText="${name}" w:value="${name}"/>`)
  const list = `<w:sdt><w:sdtPr><w:showingPlcHdr/><w:dropDownList>${items.join('')}</w:dropDownList></w:sdtPr>`
  const editor = await openEditor(`<w:p>${list}<w:sdtContent>${prompt}</w:sdtContent></w:sdt></w:p>`)
  await page.getByText('Click to enter text.').first().click()
  // The button shows that the field's list is at hand; a letter typed before that might not reach
  // it.
  await expect.element(page.getByRole('button', { name: 'Choose an entry' })).toBeInTheDocument()
  // The h opens the list and goes straight to “Houseboat”, past the “Motor boat” that comes first.
  await userEvent.keyboard('h')
  await expect.element(page.getByRole('menuitem', { name: 'Houseboat' })).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => paragraphText(editor.getDocument().blocks[0] as ParagraphBlock)).toBe('Houseboat')
  // One letter less would be no entry of the list.
  await userEvent.keyboard('{ArrowRight}{Backspace}')
  // So Backspace takes back the whole choice, and the prompt returns.
  await expect.poll(() => paragraphText(editor.getDocument().blocks[0] as ParagraphBlock)).toBe('Click to enter text.')

  // A second document without a list, in which the same letter h has to be plain text again.
  const other = await openEditor('<w:p><w:r><w:t>Crew</w:t></w:r></w:p>')
  await page.getByText('Crew').first().click()
  await userEvent.keyboard('{End}, her')
  await expect.poll(() => blockPlainText(other.getDocument().blocks[0]!)).toBe('Crew, her')
})

test('letters find the first entry that begins with them, and Tab takes it along', async () => {
  // All three entries begin with a b, so the second letter has to count as well: “ba” leaves two,
  // and the first of them is to be taken.
  const items = ['Barrel organ', 'Book organ', 'Barrel piano'].map(
    (name) => `<w:listItem w:displayText="${name}" w:value="${name}"/>`,
  )
  const list = `<w:sdt><w:sdtPr><w:showingPlcHdr/><w:dropDownList>${items.join('')}</w:dropDownList></w:sdtPr>`
  // The document is protected as a form, so that Tab leads from field to field instead of writing
  // a tab.
  const settings = '<w:documentProtection w:edit="forms" w:enforcement="1"/>'
  const body = `<w:p>${list}<w:sdtContent>${prompt}</w:sdtContent></w:sdt><w:r><w:t>:</w:t></w:r>${control(prompt)}</w:p>`
  const editor = await openEditor({ body, settings })
  await page.getByText('Click to enter text.').first().click()
  await expect.element(page.getByRole('button', { name: 'Choose an entry' })).toBeInTheDocument()
  // Tab takes “Barrel organ” and goes on past the colon, which belongs to no field, to the next
  // one, where “Anna” replaces the prompt.
  await userEvent.keyboard('ba{Tab}Anna')
  await expect.poll(() => paragraphText(editor.getDocument().blocks[0] as ParagraphBlock)).toBe('Barrel organ:Anna')
})

test('Tab leads from an open list to the next field, and takes along only what one went to', async () => {
  const items = ['Motor boat', 'Houseboat'].map((name) => `<w:listItem w:displayText="${name}" w:value="${name}"/>`)
  const list = `<w:sdt><w:sdtPr><w:dropDownList>${items.join('')}</w:dropDownList></w:sdtPr>`
  const fields = `${list}<w:sdtContent><w:r><w:t>Motor boat</w:t></w:r></w:sdtContent></w:sdt>${control(prompt)}`
  const settings = '<w:documentProtection w:edit="forms" w:enforcement="1"/>'
  const editor = await openEditor({ body: `<w:p>${fields}</w:p>`, settings })
  const text = () => paragraphText(editor.getDocument().blocks[0] as ParagraphBlock)
  await page.getByText('Motor boat').first().click()
  await expect.element(page.getByRole('button', { name: 'Choose an entry' })).toBeInTheDocument()
  // The h goes to “Houseboat”, so Tab takes that entry along in place of “Motor boat”.
  await userEvent.keyboard('h{Tab}Anna')
  await expect.poll(text).toBe('HouseboatAnna')
  // Back in the list, a space and Tab go to no other entry, so “Houseboat” stays. Coming by Tab
  // selects what the next field holds, so “Otto” replaces “Anna” rather than following it.
  await userEvent.keyboard('{Shift>}{Tab}{/Shift} {Tab}Otto')
  await expect.poll(text).toBe('HouseboatOtto')
})

test('Alt+Down opens the list of a field that takes a text of its own, too', async () => {
  // A combo box also takes free text: “Raft” is none of its entries.
  const list = '<w:comboBox><w:listItem w:displayText="Houseboat" w:value="Houseboat"/></w:comboBox>'
  const field = `<w:sdt><w:sdtPr>${list}</w:sdtPr><w:sdtContent><w:r><w:t>Raft</w:t></w:r></w:sdtContent></w:sdt>`
  const editor = await openEditor(`<w:p>${field}</w:p><w:p/>`)
  await page.getByText('Raft').first().click()
  await expect.element(page.getByRole('button', { name: 'Choose an entry' })).toBeInTheDocument()
  await userEvent.keyboard('{Alt>}{ArrowDown}{/Alt}')
  const entry = page.getByRole('menuitem', { name: 'Houseboat' })
  await expect.element(entry).toHaveFocus()
  // It stays open while pages are drawn anew.
  const [first, last] = [entry.element(), editor.getDocument().blocks.at(-1)!]
  // Written through the interface and not by keys, so that the focus can stay in the open list
  // while the document changes. The last paragraph is used so that the field itself isn't touched.
  const written = { type: 'text.insert', at: { blockId: last.id, offset: 0 }, text: 'Signed' }
  await editor.api.executeCommands(written as never, { baseRevision: editor.getRevision() })
  await expect.element(page.getByLabelText('Document text').getByText('Signed').first()).toBeVisible()
  // It has to be the very same element; a list that was built anew would show an equal entry, but
  // in another node.
  expect(document.activeElement).toBe(first)
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => blockPlainText(editor.getDocument().blocks[0]!)).toBe('Houseboat')
  await userEvent.keyboard('{Alt>}{ArrowDown}{/Alt}')
  // The entry that was chosen has another role now, that of a checked item, and the list opens on
  // it.
  await expect.element(page.getByRole('menuitemcheckbox', { name: 'Houseboat', checked: true })).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByLabelText('Document text')).toHaveFocus()
})

test('cells that are pasted into a field for plain text come as words, and leave it whole', async () => {
  const field = `<w:sdt><w:sdtPr><w:text/></w:sdtPr><w:sdtContent><w:r><w:t>Two boats</w:t></w:r></w:sdtContent></w:sdt>`
  const editor = await openEditor(`<w:p>${field}<w:r><w:t>.</w:t></w:r></w:p>`)
  await page.getByText('Two boats').first().click()
  // The event carries plain text and a table side by side, as a copy from a sheet does, so the
  // editor has to choose the form that fits the field.
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', 'red\tblue\nold\tnew\n')
  clipboardData.setData('text/html', '<table><tr><td>red<td>blue<tr><td>old<td>new</table>')
  document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  const held = () => contentControlText(editor.getDocument(), editor.getDocument().contentControls[0]!)
  // The tabs between cells stay, while the line break between the two rows becomes a space.
  await expect.poll(held).toContain('red\tblue old\tnew')
  // One paragraph, with the full stop right behind the field, shows that neither a table was made
  // nor the field split.
  expect(editor.getDocument().blocks.map(blockPlainText)).toEqual([`${held()}.`])
})

test('several lines of a sheet are pasted over a shorter text of a protected form', async () => {
  const field = '<w:sdt><w:sdtContent><w:r><w:t>May</w:t></w:r></w:sdtContent></w:sdt>'
  const settings = '<w:documentProtection w:edit="forms" w:enforcement="1"/>'
  const editor = await openEditor({ body: `<w:p><w:r><w:t>From: </w:t></w:r>${field}</w:p>`, settings })
  // The double click selects “May”, all that the field holds, so that the paste replaces it.
  await page.getByText('May').first().dblClick()
  const clipboardData = new DataTransfer()
  // Both lines end in a carriage return and a line feed. The field gets a single line feed between
  // them and none behind the last.
  clipboardData.setData('text/plain', '12 June\r\nor 13 July\r\n')
  document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  const held = () => contentControlText(editor.getDocument(), editor.getDocument().contentControls[0]!)
  await expect.poll(held).toBe('12 June\nor 13 July')
  // The caret has to stand behind the pasted text, though that is longer than the “May” it
  // replaced, and still within the field.
  await userEvent.keyboard('!')
  await expect.poll(held).toBe('12 June\nor 13 July!')
})

test('in a section of a form that isn’t protected one writes freely', async () => {
  const settings = '<w:documentProtection w:edit="forms" w:enforcement="1"/>'
  // What is passed as more comes before the run, since the properties of a paragraph have to be
  // its first child.
  const line = (text: string, more = '') => `<w:p>${more}<w:r><w:t>${text}</w:t></w:r></w:p>`
  // Ends a section that is exempt from the protection: the first two lines belong to it, “Name:”
  // comes after it and stays protected.
  const end = '<w:pPr><w:sectPr><w:formProt w:val="0"/></w:sectPr></w:pPr>'
  const editor = await openEditor({ body: `${line('Dear Anna,')}${line('Yours', end)}${line('Name:')}`, settings })
  const texts = () => paragraphsOf(editor.getDocument()).map((one) => paragraphText(one))
  await page.getByText('Dear Anna,').first().click()
  // Enter gives a line break within the paragraph here, no new paragraph, so the list of texts
  // still has three entries.
  await userEvent.keyboard('{End} hello{Enter}there{Backspace}')
  await expect.poll(texts).toEqual(['Dear Anna, hello\nther', 'Yours', 'Name:'])
  await page.getByText('Name:').first().click()
  // Neither key may do anything in the protected section. If Backspace alone worked, “Name” would
  // be left.
  await userEvent.keyboard('{End}x{Backspace}')
  await page.getByText('Yours').first().click()
  // In the free section Tab writes a tab instead of leading to a field.
  await userEvent.keyboard('{End}{Tab}!')
  await expect.poll(texts).toEqual(['Dear Anna, hello\nther', 'Yours\t!', 'Name:'])
})

test('the fields of a protected form can be filled in, but neither renamed nor removed', async () => {
  const field = '<w:sdt><w:sdtContent><w:r><w:t>May</w:t></w:r></w:sdtContent></w:sdt>'
  const settings = '<w:documentProtection w:edit="forms" w:enforcement="1"/>'
  // The panel of controls is open from the start, as the title and the button checked below are in
  // it.
  await openEditor({ body: `<w:p>${field}</w:p>`, settings }, { contentControlsOpen: true })
  await page.getByText('May').first().click()
  await expect.element(page.getByLabelText('Title', { exact: true })).toBeDisabled()
  await expect.element(page.getByRole('button', { name: 'Remove only the control' })).toBeDisabled()
})

test('a form that was made by grouping is filled in, and its labels stay', async () => {
  // The group locks what it holds, yet the control inside it has to stay open for filling in.
  const group = '<w:sdtPr><w:lock w:val="contentLocked"/><w:group/></w:sdtPr>'
  const line = `<w:p><w:r><w:t>Name:</w:t></w:r>${control(prompt)}</w:p>`
  const editor = await openEditor(`<w:sdt>${group}<w:sdtContent>${line}</w:sdtContent></w:sdt><w:p/>`)
  const text = () => paragraphText(editor.getDocument().blocks[0] as ParagraphBlock)
  await page.getByText('Click to enter text.').first().click()
  await userEvent.keyboard('Ann')
  await expect.poll(text).toBe('Name:Ann')
  await page.getByText('Name:').first().click()
  // All three keys are aimed at the label and must come to nothing: no letter is added or lost,
  // and the line isn't broken.
  await userEvent.keyboard('x{Backspace}{Enter}')
  await page.getByText('Ann').first().click()
  await userEvent.keyboard('{End}a')
  await expect.poll(text).toBe('Name:Anna')
})

test('what a cell’s control holds is typed over once that is chosen in the list', async () => {
  const amount = `<w:sdt><w:sdtPr><w:alias w:val="Fee"/></w:sdtPr><w:sdtContent><w:p><w:r><w:t>100</w:t></w:r></w:p></w:sdtContent></w:sdt>`
  const table = `<w:tbl><w:tr><w:tc>${amount}</w:tc></w:tr></w:tbl>`
  const editor = await openEditor(`<w:p><w:r><w:t>Fees</w:t></w:r></w:p>${table}<w:p/>`, { contentControlsOpen: true })
  // The button is named by the title and the content of the control. Choosing it selects the
  // content, so “125” replaces “100” rather than standing beside it.
  await page.getByRole('button', { name: 'Fee 100' }).click()
  await userEvent.keyboard('125')
  await expect.poll(() => blockPlainText(editor.getDocument().blocks[1]!)).toBe('125')
})

test('a text of several lines goes on after Enter', async () => {
  // Hides the helper of the same name within this test. Its properties allow several lines, so
  // that Enter makes a line break inside the field.
  const control = '<w:sdtPr><w:text w:multiLine="1"/></w:sdtPr><w:sdtContent><w:r><w:t>Blade</w:t></w:r></w:sdtContent>'
  const editor = await openEditor(`<w:p><w:r><w:t>Remarks: </w:t></w:r><w:sdt>${control}</w:sdt></w:p>`)
  await page.getByText('Blade').first().click()
  await userEvent.keyboard('{End} is new{Enter}Rung loose')
  const held = () => contentControlText(editor.getDocument(), editor.getDocument().contentControls[0]!)
  await expect.poll(held).toBe('Blade is new\nRung loose')
})

test('in a table Tab leads to fields: a space ticks a check box, and what is typed replaces an amount', async () => {
  const state = '<w14:checkbox xmlns:w14="http://schemas.microsoft.com/office/word/2010/wordml"/>'
  const box = `<w:sdt><w:sdtPr>${state}</w:sdtPr><w:sdtContent><w:r><w:t>☐</w:t></w:r></w:sdtContent></w:sdt>`
  const amount = '<w:sdt><w:sdtPr><w:text/></w:sdtPr><w:sdtContent><w:r><w:t>100</w:t></w:r></w:sdtContent></w:sdt>'
  const cells = ['<w:r><w:t>Lamp</w:t></w:r>', box, amount].map((content) => `<w:tc><w:p>${content}</w:p></w:tc>`)
  const editor = await openEditor(`<w:tbl><w:tr>${cells.join('')}</w:tr></w:tbl><w:p/>`)
  await page.getByText('Lamp').first().click()
  // The first Tab leads from “Lamp” to the box, which the space ticks. The second leads to the
  // amount and selects it, so that “120” replaces “100”.
  await userEvent.keyboard('{Tab} {Tab}120')
  await expect.poll(() => blockPlainText(editor.getDocument().blocks[0]!)).toBe('Lamp\t☒\t120')
})

// Two places in the box, one at its left edge and one further in, since a click may put the caret
// on either side of the sign. Both have to act alike.
test.each([2, 9])(
  'a check box that is clicked at %i px is ticked back by a space, and stays when one types on',
  async (x) => {
    const state =
      '<w14:checkbox xmlns:w14="http://schemas.microsoft.com/office/word/2010/wordml"><w14:checked w14:val="0"/>'
    const box = `<w:sdt><w:sdtPr>${state}</w14:checkbox></w:sdtPr><w:sdtContent><w:r><w:t>☐</w:t></w:r></w:sdtContent></w:sdt>`
    const editor = await openEditor(`<w:p><w:r><w:t>Food:</w:t></w:r>${box}<w:r><w:t>no nuts</w:t></w:r></w:p>`)
    const text = () => paragraphText(editor.getDocument().blocks[0] as ParagraphBlock)
    await page
      .getByText('☐')
      .first()
      .click({ position: { x, y: 8 } })
    await expect.poll(text).toBe('Food:☒no nuts')
    await userEvent.keyboard(' ')
    await expect.poll(text).toBe('Food:☐no nuts')
    // The x goes behind the box, neither over its sign nor in place of it.
    await userEvent.keyboard('x')
    await expect.poll(text).toBe('Food:☐xno nuts')
  },
)

test('one types on behind a word that was dragged onto the question of a field', async () => {
  const text = '<w:p><w:r><w:t>Anna Berg</w:t></w:r></w:p>'
  // The helper writes no kind of field, so the one for plain text is put in just before its
  // properties end.
  const field = control(prompt).replace('</w:sdtPr>', '<w:text/></w:sdtPr>')
  const editor = await openEditor(`${text}<w:p><w:r><w:t>Name:</w:t></w:r>${field}</w:p>`)
  const word = page.getByText('Anna Berg').first()
  // At 10 px the double click falls on “Anna” and selects that word alone.
  await word.dblClick({ position: { x: 10, y: 8 } })
  // Both events share this one object: what the start of the drag writes into it, the drop reads.
  const dataTransfer = new DataTransfer()
  const drag = (type: string, element: Element) => {
    const { left, top } = element.getBoundingClientRect()
    const place = { clientX: left + 20, clientY: top + 8 }
    element.dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true, ...place }))
  }
  drag('dragstart', word.element())
  drag('drop', page.getByText('Click to enter text.').first().element())
  const texts = () => editor.getDocument().blocks.map(blockPlainText)
  // The word is moved and not copied, and the space that parted it from “Berg” is gone as well.
  await expect.poll(texts).toEqual(['Berg', 'Name:Anna'])
  await userEvent.keyboard('!')
  await expect.poll(texts).toEqual(['Berg', 'Name:Anna!'])
})
