/*
 * Runs document editors in a browser and connects them through one test service, to see how
 * changes, comments, footnotes and page numbers pass between two people. Most tests start with Ann
 * and Bob on the same file, let one write through the page or by command, and poll until the
 * other's document agrees. The service sets the pace: a test can end leases, cut a connection or
 * let messages through step by step. Editors and timers register their cleanup in one shared list
 * that is worked off after each test.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { body, openDocument } from '@/kernels/docx/document.fixture'
import { TestService } from '../../../core/collaboration/service.fixture'
import { paragraphsOf, paragraphText } from '../../model'
import DocxEditor from '../DocxEditor.vue'

const cleanups: (() => void)[] = []
// `splice(0)` empties the list while handing it over, so the next test starts with none. The order
// is that of registration: an editor is unmounted before its host is removed.
afterEach(() => cleanups.splice(0).forEach((clean) => clean()))

async function open(source: Uint8Array<ArrayBuffer>, onSelectionChange: (selection: unknown) => void = () => {}) {
  const host = document.body.appendChild(document.createElement('div'))
  // Locators name it by its words, if it has no id, and these change.
  host.id = `editor-${cleanups.length}`
  host.style.height = '600px'
  // Each editor gets its own copy of the bytes, so that two editors don't share one buffer.
  const props = { source: source.slice(), fileName: 'harbour.docx', comments: true, onSelectionChange }
  const editor = mount(DocxEditor, { attachTo: host, props })
  cleanups.push(
    () => editor.unmount(),
    () => host.remove(),
  )
  await vi.waitFor(() => expect(editor.vm.ready()).toBe(true), 60_000)
  return { editor, host }
}

/** Editors of one document with these paragraphs. Whoever has written somewhere is at work there for `idleReleaseMs`. */
async function share(service: TestService, texts: string[], idleReleaseMs?: number) {
  // Two hosts of 600 pixels make up the 1200 of the height.
  await page.viewport(1280, 1200)
  // Both editors open the same saved bytes, which are what revision 0 stands for when they join.
  const source = openDocument(body(...texts)).save()
  const join = async (name: string) => {
    // Passing the selection on to the service is what lets the others see where somebody is.
    const { editor, host } = await open(source, (selection) => service.present(name, { selection }))
    await editor.vm.connectCollaboration(service.join(name, { baseRevision: 0 }), {
      leases: idleReleaseMs ? { idleReleaseMs } : {},
    })
    // Reads the model rather than the page, so the tests compare content and not how it is drawn.
    const texts = () => paragraphsOf(editor.vm.getDocument()).map(paragraphText)
    return { editor, host, texts, place: page.elementLocator(host) }
  }
  // Ann has joined before Bob begins to.
  return { ann: await join('Ann'), bob: await join('Bob') }
}

test('two people write in one document, and see each other', async () => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
  // Two minutes keep leases from running out by themselves in the middle of the test;
  // `expireLeases` ends them where the test wants it.
  const { ann, bob } = await share(service, ['The harbour', 'The ships'], 120_000)

  await ann.place.getByText('The harbour').first().click()
  await userEvent.keyboard('{End} town')
  await expect.poll(() => ann.texts()).toEqual(['The harbour town', 'The ships'])
  await expect.poll(() => bob.texts()).toEqual(['The harbour town', 'The ships'])
  await expect.poll(() => bob.host.querySelector('[data-name="Ann"]')).not.toBeNull()
  service.expireLeases()
  await expect.element(bob.place.getByText('1 other is here')).toBeVisible()

  // Elsewhere, both write at the same time.
  await bob.place.getByText('The ships').first().click()
  await userEvent.keyboard('{End} sail')
  await expect.poll(() => ann.texts()).toEqual(['The harbour town', 'The ships sail'])

  // Where Ann is at work, Bob is told so.
  const [first] = paragraphsOf(ann.editor.vm.getDocument())
  // A command writes for Ann without taking the browser's focus, which only one of the two editors
  // can have. It puts her at work in the first paragraph again.
  ann.editor.vm.dispatch({ type: 'text.insert', at: { blockId: first!.id, offset: 0 }, text: 'In ' })
  await expect.element(bob.place.getByText('In The harbour town').first()).toBeVisible()
  await bob.place.getByText('In The harbour town').first().click()
  await userEvent.keyboard('{End}!')
  await expect.element(bob.place.getByText('Ann is editing this part.')).toBeVisible()
  // Bob's exclamation mark is in neither document yet, not even in his own.
  expect([ann.texts()[0], bob.texts()[0]]).toEqual(['In The harbour town', 'In The harbour town'])
  // What he has typed waits until she has gone on.
  service.expireLeases()
  await expect.poll(() => ann.texts()[0]).toBe('In The harbour town!')

  // What the service has stored isn't unsaved any more.
  const unsaved = () => [ann, bob].map(({ editor }) => editor.vm.isDirty())
  // Both count as unsaved although their texts agree: reaching the other editor isn't the same as
  // being stored.
  expect(unsaved()).toEqual([true, true])
  service.store()
  await expect.poll(unsaved).toEqual([false, false])

  // Whom the service shuts out learns that nobody gets the changes any more.
  service.tell('Bob', { type: 'terminated' })
  // Looked for on the whole page, not inside Bob's editor.
  await expect.element(page.getByText('This document is no longer shared.')).toBeVisible()
})

test('what is typed where somebody else is at work comes in as it was typed', async () => {
  // Everything is on its way until the test lets it go on, Ann's first.
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'], random: () => 0 })
  const { ann, bob } = await share(service, ['Quays'])
  const goOn = async (turns: number) => {
    for (let turn = 0; turn < turns; turn++) {
      service.step()
      // The timeout lets pending promises and events run before the next step.
      await new Promise((resolve) => setTimeout(resolve))
    }
  }
  // Lets what is left over from joining through before anybody types.
  await goOn(20)
  await bob.place.getByText('Quays').first().click()
  await userEvent.keyboard('{Home}')
  const [first] = paragraphsOf(ann.editor.vm.getDocument())
  // Offset 5 is the end of "Quays", while Bob's caret stands at its start.
  ann.editor.vm.dispatch({ type: 'text.insert', at: { blockId: first!.id, offset: 5 }, text: ' town' })
  await userEvent.keyboard('See')
  // No step lies between the two edits, so each document has its own writer's words and nothing of
  // the other's.
  expect([ann.texts(), bob.texts()]).toEqual([['Quays town'], ['SeeQuays']])
  // Six steps between the keys let answers of the service arrive while Bob is still typing.
  // Together the keys make "See the ", which has to end up in one piece before "Quays town".
  for (const key of [' ', 't', 'h', 'e', ' ']) {
    await goOn(6)
    await userEvent.keyboard(key)
  }
  // From here on the service moves by itself every 20 ms, so that the polls below can wait for
  // both documents to agree.
  const clock = setInterval(() => service.step(), 20)
  cleanups.push(() => clearInterval(clock))
  await expect.poll(() => ann.texts()).toEqual(['See the Quays town'])
  await expect.poll(() => bob.texts()).toEqual(['See the Quays town'])
})

test('a new comment waits by itself for who writes there, and stays at its word', async () => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
  const { ann, bob } = await share(service, ['The harbour'], 120_000)
  const write = (offset: number, text: string) => {
    const [first] = paragraphsOf(ann.editor.vm.getDocument())
    ann.editor.vm.dispatch({ type: 'text.insert', at: { blockId: first!.id, offset }, text })
  }
  // Offset 11 is the end of "The harbour". Writing there puts Ann at work in the paragraph that
  // Bob is about to comment on.
  write(11, ' town')
  await expect.poll(() => bob.texts()).toEqual(['The harbour town'])
  // The double click lands in the middle of the text and selects "harbour", as the last check
  // shows.
  await bob.place.getByText('The harbour town').first().dblClick()
  await userEvent.keyboard('{Control>}{Alt>}m{/Alt}{/Control}')
  const field = () => bob.host.querySelector('[data-composer] [contenteditable]')
  // Waits until the comment field has the focus; keys pressed earlier would go into the document.
  await expect.poll(() => field() && document.activeElement === field()).toBe(true)
  await userEvent.keyboard('Which one?')
  await bob.place.getByRole('button', { name: 'Post' }).click()
  await expect.element(bob.place.getByText('Others are editing the same paragraph.')).toBeVisible()
  // Moves the word while the comment is waiting: "harbour" goes from offsets 4 to 11 to offsets 8
  // to 15, and the comment has to follow.
  write(0, 'See ')
  await expect.poll(() => bob.texts()).toEqual(['See The harbour town'])
  const comments = () => ann.editor.vm.getDocument().comments
  // Ann's document has no comment as long as her lease lasts.
  expect(comments()).toEqual([])
  service.expireLeases()
  await expect.poll(() => comments().map(({ text }) => text)).toEqual(['Which one?'])
  const { anchor, focus } = comments()[0]!.range!
  // Cuts Ann's text at the range of the comment, which gives "harbour" only if the range has moved
  // by the four characters of "See ".
  expect(ann.texts()[0]!.slice(anchor.offset, focus.offset)).toBe('harbour')
})

test('two people write in one open footnote, and each sees what the other writes', async () => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
  const { ann, bob } = await share(service, ['The harbour'])
  const [first] = paragraphsOf(ann.editor.vm.getDocument())
  ann.editor.vm.dispatch({ type: 'footnote.add', at: { blockId: first!.id, offset: 11 }, text: 'Built of stone' })
  // One string for each editor, so that a poll compares both at once.
  const notes = () =>
    [ann, bob].map(({ editor }) =>
      editor.vm
        .getDocument()
        .footnotes.map(({ text }) => text)
        .join(),
    )
  await expect.poll(notes).toEqual(['Built of stone', 'Built of stone'])
  await bob.place.getByText('Built of stone').first().click()
  // The open footnote is the focused element, so its text is what Bob sees while he writes.
  const open = () => document.activeElement?.textContent
  await expect.poll(open).toBe('Built of stone')
  await userEvent.keyboard('{End}, long')
  // With or without what Bob has typed just now.
  const { id: footnoteId, text } = ann.editor.vm.getDocument().footnotes[0]!
  // The command carries the full text of the note, but only its first word differs from what Ann
  // has. The result is therefore the same whether or not ", long" has reached her.
  ann.editor.vm.dispatch({ type: 'footnote.edit', footnoteId, text: text.replace('Built', 'Newly built') })
  await expect.poll(open).toBe('Newly built of stone, long')
  // Typed without a new click: " ago" comes behind "long" only if Bob's caret has stayed at the
  // end through Ann's change.
  await userEvent.keyboard(' ago{Escape}')
  const both = 'Newly built of stone, long ago'
  await expect.poll(notes).toEqual([both, both])
})

test('words are replaced where they stood, not where somebody else writes them meanwhile', async () => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
  const { ann, bob } = await share(service, ['A ship and a ship', 'The harbour'])
  const before = paragraphsOf(ann.editor.vm.getDocument())
  // Offset 17 is the end of "A ship and a ship".
  const caret = { blockId: before[0]!.id, offset: 17 }
  ann.editor.vm.dispatch({ type: 'selection.set', selection: { anchor: caret, focus: caret } })
  // Ann replaces while cut off, so she can't know of what Bob writes next.
  service.disconnect('Ann')
  expect(ann.editor.vm.replaceAll('ship', 'boat')).toBe(2)
  expect(ann.texts()).toEqual(['A boat and a boat', 'The harbour'])
  bob.editor.vm.dispatch({ type: 'text.insert', at: { blockId: before[0]!.id, offset: 0 }, text: 'One ship, ' })
  bob.editor.vm.dispatch({ type: 'text.insert', at: { blockId: before[1]!.id, offset: 11 }, text: ' ship' })
  // Both of Bob's insertions have reached the service before Ann comes back.
  await expect.poll(() => service.revision).toBe(2)
  service.reconnect('Ann')
  // Bob's two new "ship" stay as they are, since they weren't there when Ann replaced the word.
  const replaced = ['One ship, A boat and a boat', 'The harbour ship']
  await expect.poll(ann.texts).toEqual(replaced)
  await expect.poll(bob.texts).toEqual(replaced)
  ann.editor.vm.undo()
  // Undo takes back Ann's replacement and leaves what Bob has written.
  await expect.poll(bob.texts).toEqual(['One ship, A ship and a ship', 'The harbour ship'])
})

test('a file has the page numbers that contents show on screen, also when somebody else has made them', async () => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
  // The outline level makes this paragraph a heading that the contents can list.
  const heading = '<w:p><w:pPr><w:outlineLvl w:val="0"/></w:pPr><w:r><w:t>Quays</w:t></w:r></w:p>'
  const { ann, bob } = await share(service, ['The harbour', heading])
  const { id: blockId } = paragraphsOf(ann.editor.vm.getDocument())[0]!
  await ann.place.getByText('The harbour').first().click()
  await ann.place.getByRole('tab', { name: 'References' }).click()
  await ann.place.getByRole('button', { name: 'Contents' }).first().click()
  // The menu item is looked for on the whole page, since a menu may be drawn outside the editor.
  await page.getByRole('menuitem', { name: 'Contents', exact: true }).click()
  await expect.poll(() => bob.texts()).toContain('Quays\t1')
  // Bob, who didn't insert the contents, breaks the page at the end of "The harbour", which moves
  // the heading to page 2. The id from Ann's document fits, as both opened the same file.
  bob.editor.vm.dispatch({ type: 'break.insert', at: { blockId, offset: 11 }, breakType: 'page' })
  // Waits until Bob's screen shows the new number; saving earlier could meet the old layout.
  await expect.poll(() => bob.host.textContent).toMatch(/Quays\s*2/)
  await bob.editor.vm.saveFile({ deliver: () => {} })
  expect(bob.texts()).toContain('Quays\t2')
})

test('an index that somebody has numbered is saved by the others as it is', async () => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
  const { ann, bob } = await share(service, ['The harbour'])
  ann.editor.vm.dispatch({ type: 'index.insert' })
  // The paragraph that was there, and two that came with the index.
  await expect.poll(bob.texts).toHaveLength(3)
  await bob.editor.vm.saveFile({ deliver: () => {} })
  // Inserting the index made revision 1; what Bob's save wrote into the document made revision 2.
  await expect.poll(() => service.revision).toBe(2)
  await expect.poll(() => paragraphsOf(ann.editor.vm.getDocument())).toEqual(paragraphsOf(bob.editor.vm.getDocument()))
  const before = paragraphsOf(ann.editor.vm.getDocument())
  await ann.editor.vm.saveFile({ deliver: () => {} })
  // Ann's save finds the index numbered already and has nothing to change. If it wrote the index
  // anew, saves would keep producing changes for everybody.
  expect(paragraphsOf(ann.editor.vm.getDocument())).toEqual(before)
})

test('what nobody else has is not shared', async () => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
  const { editor } = await open(openDocument(body('Quays')).save())
  // Takes the service's revision at the time of the call, so the same function serves before and
  // after something is shared.
  const connect = () => editor.vm.connectCollaboration(service.join('Ann', { baseRevision: service.revision }))
  const type = () => {
    const [first] = paragraphsOf(editor.vm.getDocument())
    editor.vm.dispatch({ type: 'text.insert', at: { blockId: first!.id, offset: 0 }, text: 'Old ' })
  }
  type()
  await expect(connect()).rejects.toThrow('before editing')
  // Undoing takes the unshared change back, and connecting is possible again.
  editor.vm.undo()
  const client = await connect()
  type()
  // Ann leaves only after the service has her change; otherwise it would still be hers alone.
  await expect.poll(() => service.revision).toBe(1)
  await client.leave()
  // The others have all of it, though no file does.
  await (await connect()).leave()
  // Written after leaving, so the service doesn't have it, and connecting is refused as at the
  // start.
  type()
  await expect(connect()).rejects.toThrow('before editing')
})
