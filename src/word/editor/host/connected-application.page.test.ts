/*
 * Plays a connected application that runs commands through the editor's api while a person works
 * in the same page. The first test covers what the host allows, the length limit for inserted
 * text, and the scrolling to what was found. The others check that a paragraph isn't deleted, nor
 * the view moved, under somebody who composes, types or has a dialog open for it. A refusal is a
 * rejected promise, and the deletions that were refused for a person's sake are sent again to show
 * that the block ends with the activity.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { body, openDocument } from '@/kernels/docx/document.fixture'
import DocxEditor from '../DocxEditor.vue'

const cleanups: (() => void)[] = []
// splice(0) empties the list while handing it over, so no cleanup runs again after a later test.
// The order of pushing counts: the editor is unmounted before its host element goes.
afterEach(() => cleanups.splice(0).forEach((clean) => clean()))

/** Shows a document, and answers what runs commands on it. */
async function open(content: string, props: object = {}) {
  await page.viewport(1440, 900)
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '860px'
  const editor = mount(DocxEditor, { attachTo: host, props: { source: openDocument(content).save(), ...props } })
  cleanups.push(
    () => editor.unmount(),
    () => host.remove(),
  )
  await vi.waitFor(() => expect(editor.vm.ready()).toBe(true))
  const { api } = editor.vm
  // The revision is read at the time of the call, so a command that follows a change is based on
  // the document after that change.
  return async (command: { readonly type: string }) =>
    (await api.executeCommands(command, { baseRevision: editor.vm.getSnapshot().revision })) as {
      readonly values?: readonly any[]
    }
}

test('a host decides what a connected application may do, and people see what it has read', async () => {
  // 200 paragraphs push the named one far below the first screen, so it comes into view by
  // scrolling alone.
  const texts = Array.from({ length: 200 }, (_, index) => `Paragraph ${index}`)
  const named = '<w:p w14:paraId="2BA7841B"><w:r><w:t>The harbour</w:t></w:r></w:p>'
  const run = await open(body(...texts, named), {
    permissions: { aiAction: ({ type }: { readonly type: string }) => type !== 'paragraph.delete' },
    limits: { maxAiInsertedTextLength: 20 },
  })
  const find = () => run({ type: 'text.find', query: 'harbour' } as never)
  const { blockId } = (await find()).values![0].matches[0]
  await expect.element(page.getByText('AI has read the document')).toBeVisible()
  // The search is part of what is retried: one that is refused a scroll because of recent typing
  // won't scroll later by itself.
  const showFound = async () => {
    await find()
    await expect.element(page.getByText('The harbour'), { timeout: 2000 }).toBeInViewport()
  }
  // Nothing is shown below the hands of somebody who types: the tests before this one may have just done so.
  await vi.waitFor(showFound, { timeout: 60_000 })

  await expect(run({ type: 'paragraph.delete', blockIds: [blockId] } as never)).rejects.toThrow('denied')
  const insert = (text: string) => run({ type: 'text.insert', at: { blockId, offset: 0 }, text } as never)
  // 21 characters are one more than the limit of 20, while the 3 of "In " below pass.
  await expect(insert('x'.repeat(21))).rejects.toThrow('limit')
  await insert('In ')
  // This also shows that the refused commands left nothing behind: the paragraph is still there,
  // and no run of x stands between "In " and its text.
  await expect.element(page.getByText('In The harbour')).toBeVisible()
})

test('a paragraph stays in which somebody composes with an input method', async () => {
  const run = await open(body('The quay', 'The harbour'))
  await page.getByText('The quay').click()
  const { values } = await run({ type: 'text.find', query: 'quay' } as never)
  // A function, since the same deletion is sent twice: once while composing, when it has to fail,
  // and once afterwards.
  const remove = () => run({ type: 'paragraph.delete', blockIds: [values![0].matches[0].blockId] } as never)
  const compose = (type: string) =>
    document.activeElement!.dispatchEvent(new CompositionEvent(type, { bubbles: true, data: '' }))
  // The event goes to the focused element, which the click above has put into the text, and
  // bubbles to listeners further up.
  compose('compositionstart')
  await expect(remove()).rejects.toThrow('is writing')
  compose('compositionend')
  await remove()
  await expect.element(page.getByText('The quay')).not.toBeInTheDocument()
})

test('nothing is selected below the hands of somebody who types', async () => {
  const run = await open(body('The quay', 'The harbour'))
  const { values } = await run({ type: 'text.find', query: 'harbour' } as never)
  const { blockId } = values![0].matches[0]
  await page.getByText('The quay').click()
  // However slow the page is, it has just been typed.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(performance.now())
  await userEvent.keyboard('{End} is')
  const show = run({ type: 'view.reveal', target: { kind: 'block', blockId } } as never)
  // With the clock held still, no time passes between the last key and this command, so the wait
  // for a pause in typing can't have run out.
  await expect(show).rejects.toThrow('Somebody is writing')
  clock.mockRestore()
  // These letters have to land behind " is", which shows that the refused command didn't take the
  // caret away.
  await userEvent.keyboard(' wet')
  await expect.element(page.getByText('The quay is wet')).toBeVisible()
  await expect.element(page.getByText('The harbour')).toBeVisible()
})

test.each([
  ['makes its words a link', 'Link', () => userEvent.keyboard('{Control>}k{/Control}')],
  ['sets its lines', 'Paragraph', () => page.getByRole('button', { name: 'Paragraph', exact: true }).click()],
])('a paragraph stays while somebody %s', async (_, name, ask) => {
  const run = await open(body('The quay', 'The harbour'))
  const { values } = await run({ type: 'text.find', query: 'quay' } as never)
  const remove = () => run({ type: 'paragraph.delete', blockIds: [values![0].matches[0].blockId] } as never)
  // A double click selects a word, so the link dialog has words to work on.
  await page.getByText('The quay').dblClick()
  await ask()
  await expect.element(page.getByRole('dialog', { name })).toBeVisible()
  // The reason is compared instead of the message, so the wording may change.
  await expect(remove()).rejects.toMatchObject({ details: { reason: 'PersonIsWriting' } })
  await userEvent.keyboard('{Escape}')
  // Once Escape has been pressed the same command has to go through; a rejection would fail the
  // test here.
  await remove()
})
