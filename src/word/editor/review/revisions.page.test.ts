/*
 * Drives the mounted DocxEditor in a real browser to check how tracked changes are found, shown
 * and decided. A test writes its document as WordprocessingML strings, hands them to `openEditor`,
 * and then acts through buttons, clicks and keys, or dispatches commands where the interface would
 * be too slow or too vague. Results are read from the document model, from the page, or from what
 * is selected or highlighted. Since the editor works asynchronously, states are mostly polled, and
 * later steps rely on the selection and the active change that earlier ones left.
 */
import { mount } from '@vue/test-utils'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { openDocument } from '@/kernels/docx/document.fixture'
import { blockPlainText, type TableBlock } from '@/word/model'
import DocxEditor from '../DocxEditor.vue'

/**
 * Neither helper adds a run of its own, so callers pass whole runs, with `w:delText` in place of
 * `w:t` inside a deletion.
 */
const [del, ins] = ['del', 'ins'].map((kind) => (content: string) => `<w:${kind} w:author="Bob">${content}</w:${kind}>`)
/**
 * Makes two changes, not one: a deletion and an insertion that meet with no letter between them.
 * That shared border is what several tests turn on, and counts follow from it: two calls give four
 * changes.
 */
const replaced = (old: string, now: string) =>
  `${del!(`<w:r><w:delText>${old}</w:delText></w:r>`)}${ins!(`<w:r><w:t>${now}</w:t></w:r>`)}`

/**
 * A highlight is a set of ranges, and a range turned into a string gives its text. Without a
 * registered highlight the result is an empty list, so polling can begin before anything is
 * marked.
 */
const marked = () => [...(CSS.highlights.get('qrn-kit-docx-word-persisted-selection') ?? [])].map(String)

/**
 * Has to be called from within a running test, because the clean-up is registered with that test.
 * It returns with the Review tab open, where the buttons used by the tests are found.
 */
async function openEditor(content: Parameters<typeof openDocument>[0]) {
  // A fixed size keeps line breaks and the checks with `toBeInViewport` from depending on the
  // window of whoever runs the tests.
  await page.viewport(1200, 900)
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '860px'
  const editor = mount(DocxEditor, { attachTo: host, props: { source: openDocument(content).save() } })
  // Registered before the first wait, so that an editor which never becomes ready is still taken
  // off the page and can't disturb the queries of the next test.
  onTestFinished(() => {
    editor.unmount()
    host.remove()
  })
  await vi.waitFor(() => expect(editor.vm.ready()).toBe(true))
  await page.getByRole('tab', { name: 'Review' }).click()
  return editor
}

test('the change at the caret or in the selection is decided, not one that ends beside it or holds its paragraph', async () => {
  // A `w:del` among the run properties of a paragraph marks its end as deleted. This change
  // belongs to the first paragraph as a whole and has no letters there.
  const joined = `<w:pPr><w:rPr><w:del w:author="Bob"/></w:rPr></w:pPr>`
  const [costs, two, percent] = ['Delay costs ', 'eleven', ' per cent'].map((text) =>
    ins!(`<w:r><w:t>${text}</w:t></w:r>`),
  )
  // `replace` swaps only the first Bob, so the middle insertion is Ann's and stays a change apart
  // from the two that touch it on either side.
  const clause = `${costs}${two!.replace('Bob', 'Ann')}${percent}`
  const editor = await openEditor(
    `<w:p>${joined}${replaced('harbour', 'quayside')}</w:p><w:p>${replaced('ships', 'steamers')}</w:p><w:p>${clause}</w:p>`,
  )
  const pending = () => editor.vm.getDocument().revisions.length
  const before = pending()

  // `exact` is needed because a name otherwise matches as a substring, and longer button names
  // could match too.
  const reject = page.getByRole('button', { name: 'Reject', exact: true })
  // Stepping leaves an active change behind, which is preferred when several would fit. The click
  // inside "quayside" has to win over it.
  for (let step = 0; step < 3; step++) await page.getByRole('button', { name: 'Next change' }).click()
  await page.getByText('quayside').first().click()
  await reject.click()
  await expect.poll(() => pending()).toBe(before - 1)
  await expect.element(page.getByText('quayside')).not.toBeInTheDocument()

  // A double click selects the whole word, so the selection begins exactly where the deletion of
  // "ships" ends. Touching is not overlapping, and only the insertion may go.
  await page.getByText('steamers').first().dblClick()
  await reject.click()
  await expect.poll(() => pending()).toBe(before - 2)
  await expect.element(page.getByText('steamers')).not.toBeInTheDocument()

  await page.getByText('eleven').first().click()
  await reject.click()
  await expect.element(page.getByText('eleven')).not.toBeInTheDocument()
  await expect.element(page.getByText('Delay costs')).toBeInTheDocument()
})

test('changes are decided together while somebody else writes, but for the one that has grown meanwhile', async () => {
  const editor = await openEditor(
    `<w:p>${replaced('harbour', 'quayside')}</w:p><w:p>${replaced('ships', 'steamers')}</w:p>`,
  )
  const { blocks, revisions } = editor.vm.getDocument()
  await page.getByRole('button', { name: 'List of changes' }).click()
  await page.getByRole('button', { name: 'Accept these' }).click()
  const at = { blockId: blocks[1]!.id, offset: 3 }
  // Plays the other writer while the question is still open. The letter lands in a change of the
  // second paragraph, whose text then differs from what was asked about, so it is left out of the
  // decision.
  editor.vm.dispatch({ type: 'text.insert', at, text: 'e' })
  await page.getByRole('button', { name: 'OK' }).click()
  // Of four changes three are decided. The poll waits for any decrease, and the check after it
  // then demands exactly one at once, which holds only if the three go in a single step.
  await expect.poll(() => editor.vm.getDocument().revisions.length).toBeLessThan(revisions.length)
  expect(editor.vm.getDocument().revisions).toHaveLength(1)
})

test('behind the last letter of a change, that one is decided, not the format that begins there', async () => {
  const editor = await openEditor('<w:p><w:r><w:t>least-pupils</w:t></w:r></w:p>')
  const blockId = editor.vm.getDocument().blocks[0]!.id
  const place = (offset: number) => ({ blockId, offset })
  const type = (offset: number, text: string) =>
    editor.vm.dispatchMany([{ type: 'text.insert', at: place(offset), text }])
  // Tracking comes first, or the bold format and the typed word would enter the document without
  // becoming changes.
  editor.vm.dispatchMany([{ type: 'tracking.set', enabled: true }])
  editor.vm.dispatchMany([
    { type: 'text.format', range: { anchor: place(0), focus: place(12) }, format: { bold: true } },
  ])
  type(6, 'seven')
  // "seven" was typed at 6 and has five letters, so it ends at 11, where the formatted "pupils"
  // begins. A caret there lies strictly inside neither change, and the one ending behind a letter
  // is preferred.
  editor.vm.setSelection({ kind: 'text', anchor: place(11), focus: place(11) })
  await page.getByRole('button', { name: 'Accept', exact: true }).click()
  // Had the format been accepted instead, "insert" would be left here.
  await expect.poll(() => editor.vm.getDocument().revisions.map(({ type: kind }) => kind)).toEqual(['format'])
})

test('with cells selected, a change in them is decided, and a format that they get is one change', async () => {
  const cell = (content: string) => `<w:tc><w:p>${content}</w:p></w:tc>`
  const [meal, price, remark] = ['Meal', 'Price', 'Remark'].map((text) => `<w:r><w:t>${text}</w:t></w:r>`)
  const row = `<w:tr>${cell(meal!)}${cell(ins!(price!))}${cell(remark!)}</w:tr>`
  const grid = `<w:tblGrid>${'<w:gridCol w:w="2000"/>'.repeat(3)}</w:tblGrid>`
  const editor = await openEditor(`<w:p>${ins!('<w:r><w:t>First</w:t></w:r>')}</w:p><w:tbl>${grid}${row}</w:tbl><w:p/>`)
  const table = editor.vm.getDocument().blocks[1] as TableBlock
  const at = { blockId: table.id, offset: 0 }
  // Anchor and focus are the same place on the table, so it is the row's id that says what is
  // selected.
  const selectRow = () =>
    editor.vm.setSelection({ kind: 'table', anchor: at, focus: at, objectIds: [table.rows[0]!.id] })
  selectRow()
  await page.getByRole('button', { name: 'Reject', exact: true }).click()
  await expect.element(page.getByText('Price')).not.toBeInTheDocument()
  // "First" stands earlier in the document and is pending as well. That it survives shows that the
  // search keeps to the selected cells.
  await expect.element(page.getByText('First')).toBeInTheDocument()

  await page.getByRole('button', { name: 'Track changes', exact: true }).click()
  selectRow()
  await page.getByRole('tab', { name: 'Home' }).click()
  await page.getByRole('button', { name: 'Bold', exact: true }).click()
  const types = () => editor.vm.getDocument().revisions.map(({ type }) => type)
  // The insert is "First", still undecided. Bold reaches the separate texts "Meal" and "Remark",
  // yet counts as one format change.
  await expect.poll(types).toEqual(['insert', 'format'])
})

test('from the caret one comes to the next change, and sees it alone selected', async () => {
  const lines = ['harbour quayside', 'Between them', 'ships steamers'].map((text) => {
    const [old, now] = text.split(' ') as [string, string]
    // Only the line that begins with B is plain text; the others become a deletion and an
    // insertion, which gives four changes in all.
    return text.startsWith('B') ? `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>` : `<w:p>${replaced(old, now)}</w:p>`
  })
  await openEditor(lines.join(''))
  const next = page.getByRole('button', { name: 'Next change' })
  const isMarked = (text: string) => expect.poll(() => getSelection()!.toString()).toBe(text)
  await next.click()
  await next.click()
  await isMarked('quayside')
  // Moves the selection away from the shown change, so the next step is counted from the caret: it
  // lands on "ships", and the one after that on "steamers".
  await page.getByText('Between them').click()
  await next.click()
  await next.click()
  await isMarked('steamers')
})

test('words and the new clause below them that are one change are selected together', async () => {
  // The end of the first paragraph is inserted too, which ties the words before it to the clause
  // below as one change.
  const end = '<w:pPr><w:rPr><w:ins w:author="Bob"/></w:rPr></w:pPr>'
  // The space before "by" is part of the expected selection; `xml:space` keeps it from being
  // dropped when the XML is read.
  const [words, clause] = [' by transfer.', 'No set-off.'].map((text) =>
    ins!(`<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`),
  )
  await openEditor(`<w:p>${end}<w:r><w:t>Paid</w:t></w:r>${words}</w:p><w:p>${clause}</w:p>${'<w:p/>'}`)
  await page.getByRole('button', { name: 'Next change' }).click()
  // The browser puts line breaks between paragraphs when it turns a selection into text. Splitting
  // on them with the blanks around them leaves the leading space of the first line alone.
  await expect
    .poll(() =>
      getSelection()!
        .toString()
        .split(/\s*\n\s*/),
    )
    .toEqual([' by transfer.', 'No set-off.'])
})

test('changes in a box that the first paragraph holds come before those of its text', async () => {
  // The element is left open here; its closing tag follows the box where the document is put
  // together.
  const anchor =
    '<wp:anchor simplePos="0" relativeHeight="1" behindDoc="0" locked="0" layoutInCell="1" allowOverlap="1"><wp:simplePos x="0" y="0"/><wp:positionH relativeFrom="column"><wp:posOffset>3000000</wp:posOffset></wp:positionH><wp:positionV relativeFrom="paragraph"><wp:posOffset>0</wp:posOffset></wp:positionV><wp:extent cx="1500000" cy="600000"/><wp:wrapNone/><wp:docPr id="7" name="Banner"/>'
  const box = `<a:graphic><a:graphicData uri="http://schemas.microsoft.com/office/word/2010/wordprocessingShape"><wps:wsp><wps:cNvSpPr txBox="1"/><wps:spPr><a:prstGeom prst="rect"/></wps:spPr><wps:txbx><w:txbxContent><w:p>${replaced('May', 'June')}</w:p></w:txbxContent></wps:txbx><wps:bodyPr/></wps:wsp></a:graphicData></a:graphic>`
  const editor = await openEditor(
    `<w:p><w:r><w:drawing>${anchor}${box}</wp:anchor></w:drawing></w:r>${replaced('ships', 'steamers')}</w:p>`,
  )
  await page.getByText('steamers', { exact: true }).click()
  // The caret now stands at the beginning of the text, behind the box bound to that paragraph. The
  // search must reach back past the box, or "ships" would come first.
  await userEvent.keyboard('{Control>}{Home}{/Control}')
  await page.getByRole('button', { name: 'Next change' }).click()
  await page.getByRole('button', { name: 'Accept', exact: true }).click()
  const words = () => JSON.stringify(editor.vm.getDocument().blocks).match(/May|ships|steamers/g)
  // Accepting the deletion removes "May" and leaves both other words. If "ships" had been taken
  // for the first change, the result would be "May" and "steamers".
  await expect.poll(words).toEqual(['ships', 'steamers'])
})

test('after a move was decided from its new place, the next change is shown, and none is passed over', async () => {
  // Both halves carry the name "m", which is what pairs the old place with the new one.
  const moved = (end: 'From' | 'To') =>
    `<w:move${end}RangeStart w:id="${end}" w:name="m"/><w:move${end} w:author="Bob"><w:r><w:t>Moved</w:t></w:r></w:move${end}><w:move${end}RangeEnd w:id="${end}"/>`
  const lines = [moved('From'), '<w:r><w:t>Stays</w:t></w:r>', moved('To'), replaced('harbour', 'quayside')]
  await openEditor(lines.map((line) => `<w:p>${line}</w:p>`).join(''))
  await page.getByText('Moved').last().click()
  await page.getByRole('button', { name: 'Reject', exact: true }).click()
  // The new place was second in the order, but its other half before it is settled too. Counting
  // on from the old index would land on "quayside" and pass over "harbour".
  await expect.poll(marked).toEqual(['harbour'])
})

test('a change is shown on the page that it stands on, wherever its paragraph begins', async () => {
  // 250 sentences of 22 characters make 5500 on either side of "At last", so the change stands far
  // from where its paragraph begins.
  const long = `<w:r><w:t>${'So it went on and on. '.repeat(250)}</w:t></w:r>`
  const [late, clause] = ['At last', 'New clause'].map((text) => ins!(`<w:r><w:t>${text}</w:t></w:r>`))
  const ending = '<w:pPr><w:rPr><w:ins w:author="Bob"/></w:rPr></w:pPr>'
  // The change starts with the inserted end of "Kept", while its text is forced onto the next
  // page. Showing only the start would leave "New clause" out of sight.
  const overleaf = `<w:p><w:pPr><w:pageBreakBefore/></w:pPr>${clause}</w:p>`
  await openEditor(`<w:p>${long}${late}${long}</w:p><w:p>${ending}<w:r><w:t>Kept</w:t></w:r></w:p>${overleaf}`)
  for (const text of ['At last', 'New clause']) {
    await page.getByRole('button', { name: 'Next change' }).click()
    await expect.element(page.getByText(text)).toBeInViewport()
  }
})

test('in the list one goes from change to change by keyboard, and a last Enter writes nothing', async () => {
  const editor = await openEditor(`<w:p>${replaced('harbour', 'quayside')}${replaced('ships', 'steamers')}</w:p>`)
  await page.getByRole('button', { name: 'List of changes' }).click()
  const accept = page.getByRole('article').getByRole('button', { name: 'Accept' }).first()
  await expect.element(accept).toBeVisible()
  ;(accept.element() as HTMLElement).focus()
  // Goes from Accept to the button behind it, which rejects, as the final text shows: deleted
  // words stay and inserted ones are gone.
  await userEvent.keyboard('{Tab}')
  // Focus isn't set again in the loop, so each Enter works only if focus has moved to the next
  // entry by itself.
  for (const left of [3, 2, 1, 0]) {
    await userEvent.keyboard('{Enter}')
    await expect.poll(() => editor.vm.getDocument().revisions).toHaveLength(left)
  }
  await userEvent.keyboard('{Enter}')
  // A stray Enter in the text would split the paragraph and give a second entry.
  expect(editor.vm.getDocument().blocks.map(blockPlainText)).toEqual(['harbourships'])
})

test('a change in a header is shown on the first page that has it, after those before, and decided when clicked', async () => {
  const namespace = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"'
  const editor = await openEditor({
    body: `<w:p>${ins!('<w:r><w:t>title</w:t></w:r>')}</w:p><w:p><w:pPr><w:pageBreakBefore/></w:pPr></w:p>`,
    section: '<w:sectPr><w:headerReference w:type="default" r:id="rId4"/><w:titlePg/></w:sectPr>',
    parts: [
      {
        path: 'word/header1.xml',
        kind: 'header',
        type: 'application/vnd.openxmlformats-officedocument.wordprocessingml.header+xml',
        text: `<w:hdr ${namespace}><w:p>${ins!('<w:r><w:t>next year</w:t></w:r>')}</w:p></w:hdr>`,
      },
    ],
  })
  const next = page.getByRole('button', { name: 'Next change' })
  await next.click()
  await expect.poll(() => getSelection()!.toString()).toBe('title')
  await next.click()
  await expect.element(page.getByText('next year')).toBeInViewport()

  const changed = page.getByText('next year', { exact: true })
  // Puts the selection in the body first. It stays there when the header is clicked, so the
  // rejection must follow the clicked change and not "title".
  await page.getByText('title', { exact: true }).click()
  await changed.click()
  await page.getByRole('button', { name: 'Reject', exact: true }).click()
  await expect.element(changed).not.toBeInTheDocument()
  expect(editor.vm.getDocument().revisions).toHaveLength(1)
})

test('a change in a note is shown there, a new clause without the one before it, and a mere end by its last letter', async () => {
  const namespace = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"'
  const ending = '<w:pPr><w:rPr><w:ins w:id="9" w:author="Bob"/></w:rPr></w:pPr>'
  const text = (letters: string) => `<w:r><w:t>${letters}</w:t></w:r>`
  await openEditor({
    body: [
      `<w:p>${text('Old')}<w:r><w:footnoteReference w:id="2"/></w:r></w:p>`,
      `<w:p>${ending}${text('kept.')}</w:p><w:p>${ins!(text('New clause'))}</w:p>`,
      `<w:p>${ending}${text('Cut')}</w:p><w:p>${text('here')}</w:p>`,
    ].join(''),
    parts: [
      {
        path: 'word/footnotes.xml',
        kind: 'footnotes',
        type: 'application/vnd.openxmlformats-officedocument.wordprocessingml.footnotes+xml',
        text: `<w:footnotes ${namespace}><w:footnote w:id="2"><w:p>${ins!(text('since May'))}</w:p></w:footnote></w:footnotes>`,
      },
    ],
  })
  // The last one is only an inserted paragraph end without letters of its own, so the "t" of "Cut"
  // is marked in its place.
  for (const expected of ['since May', 'New clause', 't']) {
    await page.getByRole('button', { name: 'Next change' }).click()
    await expect.poll(marked).toEqual([expected])
    if (expected === 'since May') await expect.element(page.getByText(expected)).toBeInViewport()
  }
})

test('simple markup shows where something changed, and not what', async () => {
  await openEditor(`<w:p>${replaced('harbour', 'quayside')}</w:p><w:p><w:r><w:t>as it was</w:t></w:r></w:p>`)
  const bars = () => document.querySelectorAll('.qrn-kit-docx-word-page__revision-bar').length
  // The deleted word must be hidden in both modes; only the bar tells them apart.
  for (const [mode, count] of [
    ['Simple markup', 1],
    ['No markup', 0],
  ] as const) {
    await page.getByRole('button', { name: 'How changes are shown' }).click()
    await page.getByText(mode).click()
    await expect.poll(bars).toBe(count)
    await expect.element(page.getByText('harbour')).not.toBeInTheDocument()
  }
})

test('one bar stands at changed lines that follow one another, also where they are set far apart', async () => {
  // For `auto`, line spacing is given in 240ths of a line, so 480 is double spacing.
  const wide = '<w:pPr><w:spacing w:line="480" w:lineRule="auto"/></w:pPr>'
  await openEditor(
    `<w:p>${wide}${replaced('harbour', 'quayside '.repeat(30))}<w:r><w:t>${'as it was '.repeat(30)}</w:t></w:r></w:p>`,
  )
  // Yields one entry for each bar, so `[true]` demands both that there is a single bar and that it
  // is taller than 60 pixels.
  const bars = () =>
    [...document.querySelectorAll<HTMLElement>('.qrn-kit-docx-word-page__revision-bar')].map(
      (bar) => bar.offsetHeight > 60,
    )
  await expect.poll(bars).toEqual([true])
})

test('who writes where the text is seen as it was sees what changes', async () => {
  await openEditor(`<w:p>${replaced('harbour', 'quayside')}</w:p><w:p><w:r><w:t>Ships</w:t></w:r></w:p>`)
  await page.getByRole('button', { name: 'Track changes', exact: true }).click()
  await page.getByRole('button', { name: 'How changes are shown' }).click()
  await page.getByText('Original', { exact: true }).click()
  await expect.element(page.getByText('quayside')).not.toBeInTheDocument()
  // The typed words are a tracked insertion, which the original view would hide from the very
  // person writing them.
  await page.getByText('Ships').click()
  await userEvent.keyboard('{End} at sea')
  await expect.element(page.getByText('at sea')).toBeVisible()
})

test('changes are printed as they are shown', async () => {
  const editor = await openEditor(`<w:p>${replaced('harbour', 'quayside')}</w:p>`)
  const printed = vi.fn<(text: string | null | undefined) => void>()
  // Reads the print layer at the moment of the call, as the browser would, and keeps a real print
  // dialog from opening.
  const print = vi.spyOn(window, 'print').mockImplementation(() => {
    printed(document.querySelector('.qrn-kit-docx-print-layer .qrn-kit-docx-word-paragraph')?.textContent)
  })
  onTestFinished(() => print.mockRestore())
  await editor.vm.print()
  await expect.poll(() => printed.mock.lastCall).toEqual(['harbourquayside'])
  await page.getByRole('button', { name: 'How changes are shown' }).click()
  await page.getByText('No markup').click()
  await editor.vm.print()
  await expect.poll(() => printed.mock.lastCall).toEqual(['quayside'])
})

test('what is typed while a password is worked out goes into the text behind', async () => {
  const editor = await openEditor('<w:p><w:r><w:t>Anna</w:t></w:r></w:p>')
  await page.getByText('Anna').click()
  await userEvent.keyboard('{End}')
  await page.getByRole('button', { name: 'Whose changes are tracked' }).click()
  await page.getByRole('menuitem', { name: 'Lock tracking' }).click()
  // The keys go to whatever has focus, so typing may begin only once the dialog has it.
  await expect.element(page.getByLabelText('Password')).toHaveFocus()
  // One call sends everything without a pause: the password, its repetition, Enter, and then
  // "belle" while the lock is still being worked out. Those letters must reach the caret behind
  // "Anna".
  await userEvent.keyboard('mars{Tab}mars{Enter}belle')
  await expect.poll(() => blockPlainText(editor.vm.getDocument().blocks[0]!)).toBe('Annabelle')
})
