/*
 * Drives the whole editor in a real browser, with clicks and keys, and checks comments both in the
 * document and on the screen. Most tests build a small document, mount the editor on it and wait
 * until it is ready before they touch it. What happens later is awaited by polling, since posting,
 * layout and host calls take time. The tests cover writing and answering, selections in tables,
 * scrolling, pages that move aside, footnotes, author colours and protected documents.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { body, openDocument } from '@/kernels/docx/document.fixture'
import DocxEditor from '../DocxEditor.vue'
import { openEditor } from '../editor.fixture'

const cleanups: (() => void)[] = []
// `splice(0)` empties the list while handing it out, so no cleanup runs again after the next test.
// They run in the order they were added: the editor is unmounted before its host element goes.
afterEach(() => cleanups.splice(0).forEach((clean) => clean()))

test('a comment is written, answered and found beside its page', async () => {
  await page.viewport(1440, 900)
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '860px'
  const notify = vi.fn(async () => {})
  // The identity given here has to turn up on the stored comment, which shows that the thread
  // passed through the admission.
  const admitted = vi.fn(async () => ({ externalId: 'thread-7' }))
  const editor = mount(DocxEditor, {
    attachTo: host,
    props: {
      source: openDocument(body('The harbour', 'The ships')).save(),
      comments: true,
      currentUser: { id: 'ann', name: 'Ann' },
      commentThreadAdmission: admitted,
      commentCollaboration: {
        // No thread has a record at this host. The search gives the current user a longer name
        // than `currentUser` does, so finding that name on the card proves that it came from the
        // host.
        getMetadata: async () => [],
        notify,
        people: { search: async () => [{ id: 'ann', name: 'Ann Lee' }] },
      },
    },
  })
  cleanups.push(
    () => editor.unmount(),
    () => host.remove(),
  )
  await vi.waitFor(() => expect(editor.vm.ready()).toBe(true))
  const comments = () => editor.vm.getDocument().comments

  await page.getByText('The harbour').first().dblClick()
  await userEvent.keyboard('{Control>}{Alt>}m{/Alt}{/Control}')
  // Looked up anew at each call, because the composer may be rendered again after it was left.
  const field = () => host.querySelector('[data-composer] [contenteditable]')
  await vi.waitFor(() => expect(document.activeElement).toBe(field()))
  // Whoever leaves it and comes back goes on with it.
  await userEvent.keyboard('Which{Escape}{Control>}{Alt>}m{/Alt}{/Control}')
  await vi.waitFor(() => expect(document.activeElement).toBe(field()))
  // Goes on after "Which", so the text "Which one?" comes out only if the draft outlived Escape.
  await userEvent.keyboard(' one?')
  await page.getByRole('button', { name: 'Post' }).click()
  await vi.waitFor(() => expect(comments()).toMatchObject([{ text: 'Which one?', externalId: 'thread-7' }]))
  const card = page.getByRole('complementary', { name: 'Comments' })
  await expect.element(card.getByText('Which one?')).toBeVisible()
  await expect.element(card.getByText('Ann Lee')).toBeVisible()

  // The thread stays the chosen one when the caret is elsewhere. An answer that is begun too soon isn't meant for the text.
  await page.getByText('The ships').first().dblClick()
  await card.getByText('Which one?').click()
  // The double click left a word of "The ships" selected. Keys that reached the text would replace
  // it, which the check of the blocks further down would notice.
  await userEvent.keyboard('The')
  const marker = card.getByRole('button', { name: 'thread' })
  await marker.click()
  await marker.click()
  await vi.waitFor(() => expect(document.activeElement?.textContent).toContain('Which one?'))
  await userEvent.keyboard('The')
  expect(JSON.stringify(editor.vm.getDocument().blocks)).toContain('The ships')
  // The same button name serves twice: the first click opens the answer and the second one posts
  // it.
  await card.getByRole('button', { name: 'Reply' }).click()
  await userEvent.keyboard('The old one.')
  await card.getByRole('button', { name: 'Reply' }).click()
  await expect.element(card.getByText('The old one.')).toBeVisible()
  expect(host.querySelector('[data-contextual-comment-id][data-active]')?.textContent).toContain('The old one.')
  // Compares the whole list in order, so an event sent twice or too early fails too.
  await expect
    .poll(() => notify.mock.calls.map(([event]: any) => event.type))
    .toEqual(['comment-added', 'comment-replied'])

  // A host that gives no identity keeps the thread out, and what was written stays.
  admitted.mockResolvedValueOnce({ externalId: '' })
  await expect(editor.vm.addComment('Lost?')).rejects.toThrow('no thread identity')
  const [thread] = comments()
  editor.vm.resolveComment(thread!.id)
  expect(() => editor.vm.resolveComment(thread!.replies![0]!.id)).toThrow('Only a thread is resolved')
  // `toMatchObject` also compares the length of arrays, so this proves that "Lost?" was not stored
  // and that the failed resolving of the reply changed nothing.
  expect(comments()).toMatchObject([{ resolved: true, replies: [{ text: 'The old one.' }] }])
})

// In document order the cells are Boat, Price, Skiff, Twelve. The row of Skiff holds two
// neighbours, so its range spans two blocks. The column holds Boat and Skiff with Price between
// them, so its range stays within one block.
test('selected cells are commented as far as they follow one another', async () => {
  await page.viewport(1900, 900)
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '860px'
  const cell = (text: string) => `<w:tc>${body(text)}</w:tc>`
  const rows = ['Boat Price', 'Skiff Twelve'].map((row) => `<w:tr>${row.split(' ').map(cell).join('')}</w:tr>`)
  const source = openDocument(`<w:tbl>${rows.join('')}</w:tbl>${body('')}`).save()
  const editor = mount(DocxEditor, { attachTo: host, props: { source, comments: true } })
  cleanups.push(
    () => editor.unmount(),
    () => host.remove(),
  )
  await vi.waitFor(() => expect(editor.vm.ready()).toBe(true))
  for (const part of ['Row', 'Column']) {
    // Puts the caret back into the same cell in each round, as the round before ended in a
    // composer.
    await page.getByText('Skiff').click()
    await page.getByRole('tab', { name: 'Table' }).click()
    await page.getByRole('tabpanel').getByRole('button', { name: 'Select' }).click()
    await page.getByText(part, { exact: true }).click()
    await page.getByRole('tab', { name: 'Review' }).click()
    await page.getByRole('button', { name: 'New comment' }).first().click()
    await expect.poll(() => document.activeElement?.closest('[data-composer]')).toBeTruthy()
    await userEvent.keyboard(`${part}{Control>}{Enter}{/Control}`)
    await expect.element(page.getByRole('complementary', { name: 'Comments' }).getByText(part)).toBeVisible()
  }
  const ranges = editor.vm.getDocument().comments.map(({ text, range }) => {
    return [text, range?.anchor.blockId === range?.focus.blockId]
  })
  // Keyed by the comment's text, so the order in which the document lists them doesn't matter.
  expect(Object.fromEntries(ranges)).toEqual({ Row: false, Column: true })
})

test('whoever answers a comment writes on in it while others change the text, and while its own is out of sight', async () => {
  await page.viewport(1440, 900)
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '860px'
  // Enough lines to scroll the commented text far out of sight.
  const texts = Array.from({ length: 120 }, (_, index) => `Line ${index + 1}`)
  const source = openDocument(body('The harbour', 'The ships', ...texts)).save()
  const editor = mount(DocxEditor, { attachTo: host, props: { source, comments: true } })
  cleanups.push(
    () => editor.unmount(),
    () => host.remove(),
  )
  await vi.waitFor(() => expect(editor.vm.ready()).toBe(true))
  const [first, second] = editor.vm.getDocument().blocks
  const at = (id: string, offset: number) => ({ blockId: id, offset })
  // Offsets 4 to 11 cover "harbour" in "The harbour".
  editor.vm.setSelection({ anchor: at(first!.id, 4), focus: at(first!.id, 11) })
  await editor.vm.addComment('Which one?')

  await page.getByText('The ships').first().click()
  const card = page.getByRole('complementary', { name: 'Comments' })
  await card.getByRole('button', { name: 'Reply' }).click()
  await userEvent.keyboard('The old')
  // Stands for a change by somebody else: it goes past the keyboard and hits the paragraph in
  // which the caret was last, while the answer is half written.
  editor.vm.dispatch({ type: 'text.insert', at: at(second!.id, 0), text: 'See ' })
  await expect.element(page.getByText('See The ships').first()).toBeVisible()
  expect(host.querySelector('[data-contextual-comment-id][data-active]')).not.toBeNull()
  // Taken after the foreign change and before the rest of the answer, so the comparison at the end
  // shows whether any typed key went into the text.
  const before = editor.vm.getDocument().blocks
  host.querySelector('.qrn-kit-docx-word-canvas')!.scrollTo(0, 3000)
  await expect.element(page.getByText('Line 100', { exact: true }).first()).toBeVisible()
  const boxOf = (selector: string) => host.querySelector(selector)!.getBoundingClientRect()
  // With its own text scrolled away, the card must still lie below the ruler and not slide under
  // it.
  expect(boxOf('[data-contextual-comment-id]').top).toBeGreaterThan(boxOf('.qrn-kit-docx-word-ruler').bottom)
  // Typed without another click, so "The old one." is complete only if the answer kept the focus
  // through the change and the scrolling.
  await userEvent.keyboard(' one.')
  await card.getByRole('button', { name: 'Reply' }).click()
  await expect.poll(() => editor.vm.getDocument().comments[0]!.replies).toMatchObject([{ text: 'The old one.' }])
  expect(editor.vm.getDocument().blocks).toEqual(before)
})

test('the ruler stays over a page that comments push aside, and a deletion that one goes to is marked', async () => {
  await page.viewport(1200, 900)
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '860px'
  const gone = '<w:del w:id="1" w:author="Bob"><w:r><w:delText>and quay</w:delText></w:r></w:del>'
  const source = openDocument(`<w:p><w:r><w:t>The harbour</w:t></w:r>${gone}</w:p>`).save()
  const editor = mount(DocxEditor, { attachTo: host, props: { source, comments: true } })
  cleanups.push(
    () => editor.unmount(),
    () => host.remove(),
  )
  await vi.waitFor(() => expect(editor.vm.ready()).toBe(true))

  const text = page.getByText('The harbour').first()
  await expect.element(text).toBeVisible()
  // Measured anew at each call, since the page moves when the composer opens.
  const left = () => text.element().getBoundingClientRect().left
  const before = left()
  await text.dblClick()
  await userEvent.keyboard('{Control>}{Alt>}m{/Alt}{/Control}')
  await vi.waitFor(() => expect(left()).toBeLessThan(before - 50))
  // Read only after the page has moved. The middle of the indent marker must then meet the left
  // edge of the text, with less than half a pixel between them.
  const marker = page.getByRole('slider', { name: 'Left indent' }).element().getBoundingClientRect()
  expect(marker.left + marker.width / 2).toBeCloseTo(left(), 0)

  await page.getByRole('tab', { name: 'Review' }).click()
  await page.getByRole('button', { name: 'Next change' }).click()
  // The marking is a CSS highlight and leaves no element to look for, so its ranges are read and
  // turned into their text. Until the highlight is registered the list is empty.
  const marked = () => [...(CSS.highlights.get('qrn-kit-docx-word-persisted-selection') ?? [])].map(String)
  await expect.poll(marked).toEqual(['and quay'])
})

test('pages with comments stay in the middle while a footnote is written', async () => {
  const editor = await openEditor(body('The harbour'), { comments: true })
  await page.getByText('The harbour').first().dblClick()
  await editor.addComment('Which one?')
  await page.getByRole('tab', { name: 'Insert' }).click()
  await page.getByRole('button', { name: 'Footnote' }).click()
  await expect.element(page.getByRole('group', { name: 'Footnote' })).toBeVisible()
  // The window narrows only now, with comment and footnote both open. The middle of 1040 is 520,
  // and a precision of -1 accepts less than 5 pixels to either side.
  await page.viewport(1040, 900)
  const middle = () => {
    const { left, right } = document.querySelector('.qrn-kit-docx-word-page')!.getBoundingClientRect()
    return (left + right) / 2
  }
  await expect.poll(middle).toBeCloseTo(520, -1)
})

test('what is said about a footnote stands at its mark, wherever the caret was before', async () => {
  const editor = await openEditor(body('The harbour', 'The quay'), { comments: true })
  await page.getByText('The harbour').first().dblClick()
  await page.getByRole('tab', { name: 'Insert' }).click()
  await page.getByRole('button', { name: 'Footnote' }).click()
  await userEvent.keyboard('See the map{Escape}')
  // Moves the caret to the second paragraph first, so that an anchor taken from the last place in
  // the body would be the wrong block.
  await page.getByText('The quay').first().dblClick()
  await page.getByText('See the map').first().dblClick()
  await expect.element(page.getByRole('group', { name: 'Footnote' })).toBeVisible()
  await userEvent.keyboard('{Control>}{Alt>}m{/Alt}{/Control}Which one?{Control>}{Enter}{/Control}')
  await expect.poll(() => editor.getDocument().comments.map(({ range }) => range)).toHaveLength(1)
  const { comments, blocks } = editor.getDocument()
  // The footnote was inserted in the first paragraph, so its mark and with it the comment belong
  // to the first block.
  expect(comments[0]!.range?.anchor.blockId).toBe(blocks[0]!.id)
})

test('a comment has the colour of its author, who shares it with nobody else', async () => {
  await page.viewport(1440, 900)
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '860px'
  const text = (word: string) => `<w:r><w:t>${word}</w:t></w:r>`
  const changes = ['Clara Wetterau', 'Piet Sander'].map((name) => `<w:ins w:author="${name}">${text(name)}</w:ins>`)
  const source = openDocument(`<w:p>${text('The harbour')}${changes.join('')}</w:p>`).save()
  // Id and name equal the author of the second insertion, so the comment and that tracked change
  // have to count as one person's.
  const currentUser = { id: 'Piet Sander', name: 'Piet Sander' }
  const editor = mount(DocxEditor, { attachTo: host, props: { source, comments: true, currentUser } })
  cleanups.push(
    () => editor.unmount(),
    () => host.remove(),
  )
  await vi.waitFor(() => expect(editor.vm.ready()).toBe(true))
  await page.getByText('The harbour').first().dblClick()
  await editor.vm.addComment('Which one?')
  const card = page.getByRole('complementary', { name: 'Comments' })
  await expect.element(card.getByText('Which one?')).toBeVisible()
  const inserted = (name: string) => getComputedStyle(page.getByText(name, { exact: true }).first().element()).color
  const face = getComputedStyle(host.querySelector('.qrn-kit-ui-comments-editor__avatar')!).backgroundColor
  // Checks both halves at once: the avatar's background equals the text colour of the same
  // author's insertion, and the other author's colour is a different one.
  expect([face, inserted('Clara Wetterau')]).toEqual([inserted('Piet Sander'), expect.not.stringContaining(face)])
})

test.each([
  ['comments', true],
  ['forms', false],
])('comments are offered where the protection leaves people %s: %s', async (edit, isOffered) => {
  const settings = `<w:documentProtection w:edit="${edit}" w:enforcement="1"/>`
  // Wraps the word in a content control, so the caret stands in a field when the offer is checked.
  const field = '<w:sdt><w:sdtContent><w:r><w:t>harbour</w:t></w:r></w:sdtContent></w:sdt>'
  await openEditor({ body: `<w:p>${field}</w:p>`, settings }, { comments: true })
  await page.getByLabelText('Document text').getByText('harbour').first().dblClick()
  await page.getByRole('tab', { name: 'Review' }).click()
  await vi.waitFor(() => {
    const offers = [...document.querySelectorAll<HTMLButtonElement>('[aria-label="New comment"]')]
    // Where comments are allowed, two buttons are there and both can be used. Otherwise a single
    // one remains and is disabled.
    expect(offers.map(({ disabled }) => disabled)).toEqual(isOffered ? [false, false] : [true])
  })
})
