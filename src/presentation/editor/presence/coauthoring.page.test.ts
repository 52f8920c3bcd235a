/*
 * Mounts two editors of one presentation in a real browser, joins both to one test service and
 * compares what each ends up with. Each test gets its pair from share, then types through the page
 * or sends edits through a session, and polls, because changes reach the other editor with a
 * delay. The service fixture lets a test decide when leases end, answers are late or a person is
 * cut off. Editors and timers are registered for removal after each test.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { TestService } from '../../../core/collaboration/service.fixture'
import { type EditorAction, paragraphText } from '../../model'
import PptxEditor from '../PptxEditor.vue'

const cleanups: (() => void)[] = []
// Taking the entries out while running them keeps the next test from cleaning up the same editors
// twice.
afterEach(() => cleanups.splice(0).forEach((clean) => clean()))

/** Two editors of one presentation with a title. */
async function share(
  service: TestService,
  leaseIdleMs?: number,
  more: readonly EditorAction[] = [],
  [first, second]: readonly [string, string] = ['Ann', 'Bob'],
) {
  await page.viewport(1280, 1000)
  const deck = Deck.create()
  const [title] = deck.model.slides[0]!.elements
  deck.run({ type: 'rewriteSlideText', slideId: '256', elementId: title!.id, text: 'Harbour' })
  deck.run(...more)
  // Both editors start from these same bytes, which is why both can join at revision 0. The title
  // and the extra actions are in them already and never travel through the service.
  const source = deck.kernel.save()
  const join = async (name: string) => {
    const host = document.body.appendChild(document.createElement('div'))
    host.style.height = '500px'
    host.dataset.testid = name
    // Each editor gets its own copy of the bytes, so neither can disturb the other's source.
    const editor = mount(PptxEditor, {
      attachTo: host,
      props: {
        source: source.slice(),
        fileName: 'harbour.pptx',
        recoveryEnabled: false,
        onCollaborationSelectionChange: (selection) => service.present(name, { selection }),
      },
    })
    // Unmounting comes before the host is removed, so the editor is taken down while its element
    // is still in the page.
    cleanups.push(
      () => editor.unmount(),
      () => host.remove(),
    )
    // Joining needs an open presentation, and the first load may take long, hence the generous
    // limit.
    await vi.waitFor(() => expect(editor.vm.ready()).toBe(true), 60_000)
    const options = leaseIdleMs ? { leaseIdleMs } : {}
    const session = await editor.vm.joinCollaboration(service.join(name, { baseRevision: 0 }), options)
    // The paragraphs of all text elements on the first slide, in element order. The title comes
    // first, so an added box is found at the end of the list.
    const texts = () =>
      editor.vm
        .getDocument()!
        .slides[0]!.elements.flatMap((one) => (one.type === 'text' ? one.paragraphs.map(paragraphText) : []))
    return { editor, session, host, texts, stage: page.getByTestId(name).getByRole('application') }
  }
  // One after the other, so the first name has joined before the second.
  return { ann: await join(first), bob: await join(second) }
}

test('two people write in one presentation, and see each other', async () => {
  const service = new TestService({ format: 'pptx' })
  // Two minutes of idle time, so that leases end when the test calls expireLeases and not because
  // a step was slow.
  const { ann, bob } = await share(service, 120_000)

  await ann.stage.getByText('Harbour').click()
  await userEvent.keyboard('{End}s')
  await expect.poll(() => ann.texts()).toContain('Harbours')
  await expect.poll(() => bob.texts()).toContain('Harbours')
  await expect.poll(() => bob.host.querySelector('.qrn-kit-pptx-presence__label')?.textContent).toBe('Ann')
  expect(bob.host.querySelector('.qrn-kit-pptx-presence-rail__marker')?.textContent?.trim()).toBe('A')

  // Ann is at work there, and Bob is told so.
  await bob.stage.getByText('Harbours').click()
  await userEvent.keyboard('{End}!')
  await expect.element(page.getByText('What you have typed follows when they pause.')).toBeVisible()
  // The list is compared by whole paragraphs, so this would fail had Bob's “!” arrived already.
  expect(ann.texts()).toContain('Harbours')
  // What he has typed waits until she has gone on.
  service.expireLeases()
  await expect.poll(() => ann.texts()).toContain('Harbours!')
  expect(bob.texts()).toContain('Harbours!')

  // A comment that is refused there stays in its field.
  const composer = () => bob.host.querySelector<HTMLTextAreaElement>('.qrn-kit-ui-comments-editor textarea')
  bob.editor.vm.openCommentsPanel()
  await expect.poll(composer).not.toBeNull()
  // Bob's hold on the title has to end before Ann can go on writing in it. Her typing then makes
  // the title hers again, which is what gets Bob's comment refused below.
  service.expireLeases()
  ann.host.querySelector<HTMLElement>('[data-editor-editing]')!.focus()
  await userEvent.keyboard('{End}?')
  await expect.poll(() => bob.texts()).toContain('Harbours!?')
  composer()!.focus()
  await userEvent.keyboard('Why?{Control>}{Enter}{/Control}')
  await expect.element(page.getByText('Ann is working on this part.')).toBeVisible()
  expect(composer()!.value).toBe('Why?')

  // Notes that both write at once keep the letters of both, and the caret of each.
  const notes = ({ host }: typeof ann) => host.querySelector<HTMLTextAreaElement>('.qrn-kit-pptx-notes textarea')!
  const begin = async (one: typeof ann, text: string) => {
    notes(one).focus()
    await userEvent.keyboard(text)
  }
  await begin(ann, 'Sail')
  await expect.poll(() => notes(bob).value).toBe('Sail')
  // Bob's caret goes to the start, so “Now ” lands ahead of “Sail” and the merged text shows
  // whether both insertions kept their places.
  notes(bob).setSelectionRange(0, 0)
  await begin(bob, 'Now ')
  service.expireLeases()
  await expect.poll(() => notes(ann).value).toBe('Now Sail')
  // Ann's caret stood after “Sail”. A field that was simply given a new value could lose that
  // place, and the next letter would go to the wrong spot.
  expect(notes(ann).selectionStart).toBeGreaterThan(0)

  // What the service has stored isn't unsaved any more.
  const unsaved = () => [ann, bob].map(({ editor }) => editor.vm.isDirty())
  // Sharing a change doesn't make it saved: both stay dirty until the service has stored it.
  expect(unsaved()).toEqual([true, true])
  service.store()
  await expect.poll(unsaved).toEqual([false, false])

  // Whom the service shuts out learns that nobody gets the changes any more.
  service.tell('Bob', { type: 'terminated' })
  await expect.element(page.getByText('This document is no longer shared.')).toBeVisible()
})

test('notes that were taken out of the presentation again come back to it', async () => {
  let refusals = 0
  const service = new TestService({
    format: 'pptx',
    // Each request counts down, including those made while joining, so the number is set only
    // after share has returned. From 2, two requests are refused, and the third is let through and
    // leaves -1.
    refuses: () => (refusals-- > 0 ? 'lease-conflict' : undefined),
  })
  const { ann, bob } = await share(service)
  const notes = ({ host }: typeof ann) => host.querySelector<HTMLTextAreaElement>('.qrn-kit-pptx-notes textarea')!
  refusals = 2
  notes(ann).focus()
  await userEvent.keyboard('Sail')
  await expect.poll(() => notes(bob).value).toBe('Sail')
  // Below zero means that both refusals were used up and a later request got through, so the text
  // really went the long way.
  expect([notes(ann).value, refusals < 0]).toEqual(['Sail', true])
  // Nothing has to be done again, so nobody is asked to.
  expect(document.body.textContent).not.toContain('Try again in a moment')
})

test('no letter is lost when two people type in one text, however late the answers come', async () => {
  let seed = 7
  // A fixed seed gives the same sequence in each run, from 0 up to 1: the first number is 117649 /
  // 2147483647, about 0.00005, the second about 0.92. The products stay below 2 to the power of
  // 53, so they are exact.
  const random = () => (seed = (seed * 16_807) % 2_147_483_647) / 2_147_483_647
  const service = new TestService({ format: 'pptx', random })
  // Steps come every 40 ms and letters every 60 to 120 ms, so answers arrive in the midst of the
  // typing.
  const clock = setInterval(() => service.step(), 40)
  cleanups.push(() => clearInterval(clock))
  const { ann, bob } = await share(service, 400)
  // There is one focus and one selection in the page, so both are set anew for each letter before
  // it goes in at the start or the end of the paragraph.
  const type = (host: HTMLElement, letter: string, isAtStart: boolean) => {
    const text = host.querySelector<HTMLElement>('[data-editor-editing]')!
    const selection = document.getSelection()!
    text.focus({ preventScroll: true })
    selection.selectAllChildren(text.querySelector('p') ?? text)
    if (isAtStart) selection.collapseToStart()
    else selection.collapseToEnd()
    expect(document.execCommand('insertText', false, letter)).toBe(true)
  }
  for (const { stage } of [ann, bob]) await stage.getByText('Harbour').first().click()
  const [first, second] = ['abcdefghijklmnopqrstuvwxyz', '01234567890123456789']
  for (let index = 0; index < first!.length; index++) {
    type(ann.host, first![index]!, false)
    // Bob has 20 digits to Ann's 26 letters, so she types the last six alone.
    if (second![index]) type(bob.host, second![index]!, true)
    await new Promise((resolve) => setTimeout(resolve, 60 + random() * 60))
  }
  const sorted = (text: string | undefined) => [...(text ?? '')].toSorted().join('')
  // Sorted, because the order in which the letters merge isn't laid down, only that all 53
  // characters are there. That both editors have the same order is checked after it.
  const whole = sorted(`Harbour${first}${second}`)
  await expect.poll(() => [ann, bob].map(({ texts }) => sorted(texts()[0]))).toEqual([whole, whole])
  expect(ann.texts()).toEqual(bob.texts())
})

test('a box grows with all that two people have written in it at the same time', async () => {
  const service = new TestService({ format: 'pptx' })
  const { ann, bob } = await share(service, undefined, [{ type: 'addTextBox', slideId: '256', text: 'Boats' }])
  const height = ({ editor }: typeof ann) => editor.vm.getDocument()!.slides[0]!.elements.at(-1)!.height
  const before = height(ann)
  // Bob is cut off while both type, so neither sees the other's paragraphs until he is back.
  service.disconnect('Bob')
  for (const [{ stage }, keys] of [
    [bob, '{End}{Enter}Oars{Enter}Sails'],
    [ann, '{Home}Old{Enter}New{Enter}'],
  ] as const) {
    await stage.getByText('Boats').click()
    await userEvent.keyboard(`${keys}{Escape}`)
  }
  service.reconnect('Bob')
  await expect
    .poll(() => [ann, bob].map(({ texts }) => texts().slice(-5).join()))
    .toEqual(Array.from({ length: 2 }, () => 'Old,New,Boats,Oars,Sails'))
  // The box goes from one line to five. Had it been measured for one person's three lines alone,
  // it would stay too low.
  await expect.poll(() => height(ann)).toBeGreaterThan(3 * before)
  expect(height(bob)).toBe(height(ann))
})

test('what is typed into a cell stays there while somebody else inserts rows and columns', async () => {
  const service = new TestService({ format: 'pptx' })
  const values = [
    ['', ''],
    ['', ''],
  ]
  const { ann, bob } = await share(service, undefined, [{ type: 'addTable', slideId: '256', values }])
  // One string for each row, with a bar between cells: an empty row of two cells is “|”, and of
  // three “||”.
  const cells = ({ editor }: typeof ann) =>
    editor.vm
      .getDocument()!
      .slides[0]!.elements.flatMap((one) => (one.type === 'table' ? one.rows : []))
      .map((row) => row.cells.map(({ text }) => text.map(paragraphText).join()).join('|'))
  const { id: elementId } = bob.editor.vm.getDocument()!.slides[0]!.elements.find(({ type }) => type === 'table')!
  // Spread into the edits below. An index written after the spread replaces the 0.
  const at = { slideId: '256', elementId, index: 0 }
  await userEvent.dblClick(ann.host.querySelector('[role=application] td[data-row="1"][data-column="1"]')!)
  await userEvent.keyboard('Sa')
  await bob.session.edit([{ type: 'insertTableRows', ...at }]).done
  await userEvent.keyboard('il')
  // Ann began in row 1, column 1. The new row on top moves her cell to row 2, and both halves of
  // “Sail” have to be in it.
  await expect.poll(() => cells(bob)).toEqual(['|', '|', '|Sail'])
  await bob.session.edit([{ type: 'insertTableColumns', ...at }]).done
  await userEvent.keyboard('s')
  await expect.poll(() => cells(bob)).toEqual(['||', '||', '||Sails'])
  expect(cells(ann)).toEqual(cells(bob))

  // The frame that shows where she is grows with her row, and doesn't strike out its words.
  await userEvent.keyboard('{Enter}Oars{Enter}Ropes{Enter}Lamps')
  const heightOf = (part: string) =>
    bob.host.querySelector(`[role=application] ${part}`)!.getBoundingClientRect().height
  await expect.poll(() => cells(bob).at(-1)).toContain('Lamps')
  await expect.poll(() => Math.abs(heightOf('.qrn-kit-pptx-presence__box') - heightOf('table'))).toBeLessThan(3)

  // Once her row is deleted, what she goes on typing isn't for the cell that has come there.
  await userEvent.keyboard('{Escape}')
  await userEvent.dblClick(ann.host.querySelector('[role=application] td[data-row="1"][data-column="1"]')!)
  await userEvent.keyboard('Ta')
  await expect.poll(() => cells(bob)[1]).toBe('|Ta|')
  // Row 1 is the one Ann is typing in. The row with “Sails” moves up into its place.
  await bob.session.edit([{ type: 'deleteTableRows', ...at, index: 1 }]).done
  await expect.poll(() => cells(ann).length).toBe(2)
  await userEvent.keyboard('rs')
  await expect.element(page.getByText('deleted the place where you wrote “rs”')).toBeVisible()
  await userEvent.keyboard('x')
  // The words of the row that moved up are untouched by “rs”, which had lost its cell.
  expect(cells(ann)[1]).toMatch(/^\|\|Sails/)
})

test('words that two people write in one shape of a diagram are kept, and told when somebody deletes the slide', async () => {
  const service = new TestService({ format: 'pptx' })
  const box = { x: 40, y: 40, width: 500, height: 200 }
  // With a second slide there, the deck still has one after slide 256 is deleted.
  const { ann, bob } = await share(service, undefined, [
    { type: 'createSlide' },
    { type: 'addSmartArt', slideId: '256', layout: 'process1', items: [{ text: 'Sails' }], ...box },
  ])
  const words = ({ stage }: typeof ann) => stage.element().querySelector('.qrn-kit-pptx-part p')?.textContent
  const isTyping = () => expect.poll(() => document.activeElement?.className).toContain('node-typing')
  await ann.stage.getByText('Sails').dblClick()
  await isTyping()
  await userEvent.keyboard('{End} and oars')
  const { id: elementId, ...diagram } = bob.editor.vm.getDocument()!.slides[0]!.elements.at(-1)!
  const nodeId = diagram.type === 'diagram' ? diagram.diagram!.nodes!.find(({ text }) => text)!.id! : ''
  // Bob sends the whole text of the shape, made from “Sails”, while Ann's “ and oars” is still
  // being typed. Both changes have to survive in “New Sails and oars”.
  const operation = { type: 'node.update', nodeId, text: 'New Sails' } as const
  await bob.session.edit([{ type: 'updateSmartArt', slideId: '256', elementId, operation }]).done
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => [ann, bob].map(words)).toEqual(['New Sails and oars', 'New Sails and oars'])

  await userEvent.keyboard('{Escape}{Escape}{Control>}z{/Control}')
  await expect.element(page.getByText('Nothing can be undone while others share this document')).toBeVisible()
  await ann.stage.getByText('New Sails').dblClick()
  await userEvent.keyboard('{Control>}a{/Control}Ropes')
  await isTyping()
  await bob.session.edit([{ type: 'deleteSlide', slideId: '256' }]).done
  await expect.element(page.getByText('deleted the place where you wrote “Ropes”')).toBeVisible()
})

test('a photo is selected once it is on the slide, and people have the same colour on all screens', async () => {
  const service = new TestService({ format: 'pptx', capabilities: ['pptx-replay:2'] })
  // The pair is named by the order of joining, so the first, Bob, comes back as ann and the
  // second, Cem, as bob.
  const { ann: bob, bob: cem } = await share(service, undefined, [], ['Bob', 'Cem'])
  const canvas = new OffscreenCanvas(40, 40)
  canvas.getContext('2d')!.fillRect(0, 0, 40, 40)
  const photo = new File([await canvas.convertToBlob()], 'sea.png', { type: 'image/png' })
  await page.getByTestId('Bob').getByRole('tab', { name: 'Insert' }).click()
  await userEvent.upload(bob.host.querySelector('input[type=file][accept*="image/png"]')!, photo)
  await expect.element(page.getByTestId('Bob').getByRole('tab', { name: 'Picture' })).toBeVisible()

  cem.editor.vm.openCommentsPanel()
  const colorOf = (place: Element, part: string) =>
    place.querySelector<HTMLElement>(part)?.style.getPropertyValue('--qrn-kit-ui-presence-color')
  // The colour is undefined without the element and empty without the property, and two missing
  // ones would pass as equal. So the test waits for a real one first.
  await expect.poll(() => colorOf(cem.host, '.qrn-kit-ui-comments-editor__avatar')).toBeTruthy()
  const shown = colorOf(bob.host, '.qrn-kit-ui-presence-avatars__face')
  expect(colorOf(cem.host, '.qrn-kit-ui-comments-editor__avatar')).toBe(shown)
  expect(colorOf(cem.host, '.qrn-kit-ui-presence-avatars__face')).not.toBe(shown)
})
