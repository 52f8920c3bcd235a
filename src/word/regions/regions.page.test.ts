/*
 * Checks header and footer editing at three levels. The first tests call the draft functions on
 * plain section data and compare the texts and commands they give back. The middle ones mount the
 * dialog in a real browser page, type and click as a user would, and compare the commands that
 * Apply hands out. The last drives a region session without any dialog. The dialog tests share one
 * pattern: mount, wait until the text box can be edited, act, press Apply, then look at the
 * recorded commands.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { createApp, effectScope, h, nextTick, ref, shallowRef } from 'vue'
import {
  createBlankDocument,
  createParagraph,
  type DocxCommand,
  type HeaderFooter,
  type WordDocument,
} from '@/word/model'
import DocxHeaderFooterToolbar from './DocxHeaderFooterToolbar.vue'
import {
  emptyDraft,
  headerFooterCommands,
  regionContentOf,
  withContent,
  withLink,
  withOptions,
  writtenIn,
} from './header-footer-draft'
import { useRegionSession } from './region-session'

const footer = (text: string): HeaderFooter => ({ text, content: [{ runs: [{ text }] }] })
/**
 * Section b has no text of its own, so what is read for it comes from a: both give 'first' until a
 * draft says otherwise.
 */
const sections = [
  { id: 'a', footer: footer('first') },
  { id: 'b', footer: { linkedToPrevious: true } },
]
/**
 * Gives the default footer of a and b, in that order, as a draft would leave them. Runs without
 * text, such as fields, count as empty.
 */
const textsOf = (draft = emptyDraft) =>
  sections.map(({ id }) =>
    regionContentOf(sections, draft, { sectionId: id, kind: 'footer', variant: 'default' })
      .flatMap(({ runs }) => runs.map((run) => ('text' in run ? run.text : '')))
      .join(''),
  )

test('a linked footer follows the section before, and keeps its text when it is cut loose', () => {
  const [a, b] = sections.map(({ id }) => ({ sectionId: id, kind: 'footer', variant: 'default' }) as const)
  expect(textsOf()).toEqual(['first', 'first'])
  // A draft that changes nothing must yield no commands.
  expect(headerFooterCommands(sections, emptyDraft)).toEqual([])

  // The link is cut before a gets its new text, so b holds on to 'first' while a goes on to
  // 'changed'.
  const loose = withContent(withLink(sections, emptyDraft, b!, false), a!, [{ runs: [{ text: 'changed' }] }])
  expect(textsOf(loose)).toEqual(['changed', 'first'])
  // Both sections have to be written: a for its new text, b because it now has a footer of its
  // own. The check for sectionId is there because not every kind of command has one.
  expect(
    headerFooterCommands(sections, loose).map((command) => ('sectionId' in command ? command.sectionId : '')),
  ).toEqual(['a', 'b'])
  // Linked again, b is back to what the sections say already, so one of the two commands falls
  // away.
  expect(headerFooterCommands(sections, withLink(sections, loose, b!, true))).toHaveLength(1)
})

test('the footer of columns within a page is written where the page has it', () => {
  const within = { sectionType: 'continuous' } as const
  const all = [
    ...sections,
    { id: 'c', ...within },
    { id: 'd', ...within, footer: footer('own') },
    { id: 'e', ...within },
  ]
  // A continuous section without a footer passes on to the section before it, and one with its own
  // footer keeps it: c goes to b, d stays d, e goes to d. The link of b is not followed here, so b
  // answers b and not a.
  const ownerOf = ({ id: sectionId }: { id: string }) =>
    writtenIn(all, { sectionId, kind: 'footer', variant: 'default' })
  expect(all.map(ownerOf).join(' ')).toBe('a b b d d')
})

test('what holds for the whole document is said once', () => {
  // Both options are set through b, yet they part ways: odd and even pages go out once, on the
  // first section, while the distance stays with b. The footer margin of 48 comes along although
  // the draft names just the header distance. The lists must also match in length, so a repeated
  // command would fail.
  const draft = withOptions(sections, emptyDraft, 'b', { differentOddEven: true, headerDistance: 20 })
  expect(headerFooterCommands(sections, draft)).toMatchObject([
    { type: 'headerFooter.configure', sectionId: 'a', differentOddEven: true },
    { type: 'section.format', sectionId: 'b', format: { marginHeader: 20, marginFooter: 48 } },
  ])
})

/**
 * Mounts the dialog on the last of the sections, so whatever is passed as `more` decides which one
 * is edited. The document is a ref that a test can replace to play a change made elsewhere while
 * the dialog is open.
 */
function mountDialog(region: HeaderFooter, more: WordDocument['sections'] = [], kind: 'header' | 'footer' = 'header') {
  const sections = [{ id: 'a', [kind]: region }, ...more]
  const document = shallowRef<WordDocument>({ ...createBlankDocument(''), sections })
  const applied: (readonly DocxCommand[])[] = []
  const open = ref(true)
  // Inside this function `document` is the ref above, so the page's own document is reached
  // through window.
  const element = window.document.body.appendChild(window.document.createElement('div'))
  const app = createApp(() =>
    h(DocxHeaderFooterToolbar, {
      modelValue: open.value,
      kind,
      document: document.value,
      sectionId: document.value.sections.at(-1)!.id,
      'onUpdate:modelValue': (next: boolean) => (open.value = next),
      // Every Apply adds one list of commands, hence the nested arrays in the expectations: the
      // outer one counts presses, the inner one commands.
      onApply: (commands: readonly DocxCommand[]) => applied.push(commands),
    }),
  )
  app.mount(element)
  // Runs after a failed test as well, so a dialog left open can't be found by the queries of the
  // next one.
  onTestFinished(() => {
    app.unmount()
    element.remove()
  })
  return { applied, open, document }
}

test('other headers are shown beside the one that is edited, and edited after a click', async () => {
  mountDialog({ text: 'Title', differentFirstPage: true, firstPageText: 'Cover' })
  // The dialog opens on the default header, with the first page's beside it. The click swaps them:
  // 'Cover' becomes editable and 'Title' moves to the group.
  await userEvent.click(page.getByRole('group', { name: 'On other pages' }).getByRole('button', { name: 'First page' }))
  await expect.element(page.getByRole('textbox', { name: 'Document text' })).toHaveTextContent('Cover')
  await expect.element(page.getByRole('group', { name: 'On other pages' })).toHaveTextContent('Title')
})

test('the number of pages is not that of the small page on which a footer is edited', async () => {
  const field = { type: 'field', fieldType: 'NUMPAGES' } as const
  // 'Page 1 of ' is plain text and just the total is a field. A total counted on the editing page
  // would be 1, and 'Page 1 of 1' does not contain the expected text.
  mountDialog({ content: [{ runs: [{ text: 'Page 1 of ' }, field] }] } as HeaderFooter)
  await expect.element(page.getByRole('textbox', { name: 'Document text' })).toHaveTextContent('Page 1 of 12')
})

test('another format of page numbers is seen while the footer is edited', async () => {
  mountDialog({ content: [{ runs: [{ text: 'Page ' }, { type: 'field', fieldType: 'PAGE' }] }] } as HeaderFooter)
  const text = page.getByRole('textbox', { name: 'Document text' })
  await expect.element(text).toHaveTextContent('Page 1')
  await userEvent.click(page.getByText('1, 2, 3'))
  // Without `exact` the match ignores case and accepts parts of a text, so 'I, II, III' would fit
  // too.
  await userEvent.click(page.getByText('i, ii, iii', { exact: true }))
  await expect.element(text).toHaveTextContent('Page i')
})

test('text and a page number are typed into a header and applied', async () => {
  const { applied, open } = mountDialog({ text: 'Title' })
  const text = page.getByRole('textbox', { name: 'Document text' })
  // Keys pressed before the box is editable would be lost, so the dialog tests that type wait for
  // this first.
  await expect.element(text).toHaveAttribute('contenteditable', 'true')
  await userEvent.click(text)
  // Control and R aligns the paragraph to the right, which comes back below as `alignment`; End
  // then puts the caret behind 'Title'.
  await userEvent.keyboard('{Control>}r{/Control}{End} p. ')
  // The window of tests is narrow.
  await userEvent.click(page.getByRole('button', { name: 'More commands' }))
  await userEvent.click(page.getByRole('button', { name: 'Insert field' }))
  await userEvent.click(page.getByRole('menuitem', { name: 'Page number' }))
  // Typed without another click into the text, so the caret must be back behind the field once the
  // menu has closed.
  await userEvent.keyboard('/9')
  await userEvent.click(page.getByRole('button', { name: 'Apply' }))
  await nextTick()
  const runs = [{ text: 'Title p. ' }, { type: 'field', fieldType: 'PAGE' }, { text: '/9' }]
  expect(applied).toMatchObject([
    [{ type: 'headerFooter.set', kind: 'header', variant: 'default', content: [{ runs, alignment: 'right' }] }],
  ])
  expect(open.value).toBe(false)
})

test('a tab to the right edge leads there on narrow and on wide pages', async () => {
  const { applied } = mountDialog({ text: 'Title' })
  const text = page.getByRole('textbox', { name: 'Document text' })
  await expect.element(text).toHaveAttribute('contenteditable', 'true')
  await userEvent.click(text)
  await userEvent.keyboard('{End}')
  await userEvent.click(page.getByRole('button', { name: 'More commands' }))
  await userEvent.click(page.getByRole('button', { name: 'Tab to' }))
  await userEvent.click(page.getByRole('menuitem', { name: 'Tab to the right edge' }))
  await userEvent.keyboard('1')
  await userEvent.click(page.getByRole('button', { name: 'Apply' }))
  // The tab names its goal, the right margin, instead of a distance, and the paragraph gets a
  // right tab stop as well.
  const tab = { type: 'tab', positional: { relativeTo: 'margin', alignment: 'right' } }
  const tabStops = [{ alignment: 'right' }]
  expect(applied).toMatchObject([[{ content: [{ runs: [{ text: 'Title' }, tab, { text: '1' }], tabStops }] }]])
})

test('what is typed in a header that is the same as in the section before changes it there', async () => {
  const { applied } = mountDialog({ text: 'Title' }, [{ id: 'b', header: { linkedToPrevious: true } }])
  const text = page.getByRole('textbox', { name: 'Document text' })
  await expect.element(text).toHaveAttribute('contenteditable', 'true')
  await userEvent.click(text)
  await userEvent.keyboard('{End}s')
  await userEvent.click(page.getByRole('button', { name: 'Apply' }))
  // The dialog stands on b, but the command names a, and there is no second one: b stays linked.
  expect(applied).toMatchObject([
    [{ type: 'headerFooter.set', sectionId: 'a', content: [{ runs: [{ text: 'Titles' }] }] }],
  ])
})

test('what somebody else writes in a header meanwhile stays', async () => {
  const { applied, document } = mountDialog({ text: 'Title', content: [{ runs: [{ text: 'Title' }] }] })
  const text = page.getByRole('textbox', { name: 'Document text' })
  await expect.element(text).toHaveAttribute('contenteditable', 'true')
  await userEvent.click(text)
  await userEvent.keyboard('{End} of mine')
  const header = { text: 'Our Title', content: [{ runs: [{ text: 'Our Title' }] }] }
  // The other person's words go in front of 'Title' and the typed ones behind it, so the two
  // changes can be told apart in the result. Writing back the edited text as it stood would give
  // 'Title of mine' and lose 'Our'.
  document.value = { ...document.value, sections: [{ id: 'a', header }] }
  await userEvent.click(page.getByRole('button', { name: 'Apply' }))
  expect(applied).toMatchObject([[{ content: [{ runs: [{ text: 'Our Title of mine' }] }] }]])
})

test('a picture comes with the header that shows it, whatever else is set', async () => {
  const { applied } = mountDialog({ text: 'Title' })
  await expect.element(page.getByRole('textbox', { name: 'Document text' })).toHaveAttribute('contenteditable', 'true')
  await userEvent.click(page.getByRole('checkbox', { name: 'Different first page' }))
  const drawn = new OffscreenCanvas(8, 8)
  drawn.getContext('2d')!.fillRect(0, 0, 8, 8)
  const logo = new File([await drawn.convertToBlob()], 'logo.png', { type: 'image/png' })
  await userEvent.click(page.getByRole('button', { name: 'More commands' }))
  const files = () => document.querySelector('input[type=file]')
  // The file input is looked up again until it exists, since it may appear some time after the
  // click.
  await expect.poll(files).not.toBeNull()
  await userEvent.upload(files()!, logo)
  await expect.poll(() => document.querySelectorAll('[role=textbox] img').length).toBe(1)
  await userEvent.click(page.getByRole('button', { name: 'Apply' }))
  // The checkbox gives the first command and the picture the second. The bytes must travel with
  // the command whose content shows the picture.
  expect(applied[0]!.map((command) => [command.type, 'mediaAssets' in command])).toEqual([
    ['headerFooter.configure', false],
    ['headerFooter.set', true],
  ])
})

test('the words of a box at the foot of the page are shown at once, and typed anew after a double click', async () => {
  const shape = { id: 'shape', kind: 'text', x: 0, y: 0, width: 200, height: 40, text: 'Winter' } as const
  const place = { wrap: 'behindText', verticalPosition: { relativeTo: 'page', offsetPx: 990 } } as const
  const box = { id: 'box', type: 'inlineDrawing', widthPx: 200, heightPx: 40, elements: [shape], ...place } as const
  const { applied } = mountDialog({ text: '', content: [{ runs: [{ type: 'object', node: box }] }] }, [], 'footer')
  const region = page.getByRole('group', { name: 'Footer', exact: true })
  // Before its text can be edited, presses do nothing.
  await expect.element(region.getByRole('textbox')).toHaveAttribute('contenteditable', 'true')
  // The box is placed 990 pixels down the page, and the region must not grow to that height to
  // show it.
  await expect.poll(() => region.element().clientHeight).toBeLessThan(200)
  // The box lies behind the lines, so the click is forced past the check that nothing covers it.
  await region.getByText('Winter').dblClick({ force: true })
  await expect.element(page.getByRole('group', { name: 'Text of the shape' })).toBeVisible()
  await userEvent.keyboard('{Control>}a{/Control}Spring')
  await expect.element(page.getByRole('button', { name: 'Apply' })).toBeEnabled()
  await userEvent.click(page.getByRole('button', { name: 'Apply' }))
  // New words must leave the drawing's id and its place on the page as they were.
  const node = { id: 'box', verticalPosition: place.verticalPosition, elements: [{ text: 'Spring' }] }
  expect(applied).toMatchObject([[{ type: 'headerFooter.set', content: [{ runs: [{ node }] }] }]])
})

test('a copied picture goes into a text box or footer with its bytes, and into the line of a text box', async () => {
  const texts: WordDocument[] = []
  // The session registers its clean-up with the current scope. Outside a component the test
  // supplies one, and stopping it disposes the controller.
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  // The session catches errors while writing and hands them over here, so they have to be turned
  // into a failure.
  const failed = (error: unknown) => expect.fail(String(error))
  const changed = (text: WordDocument) => texts.push(text)
  const session = scope.run(() => useRegionSession({ isReadonly: () => false, changed, failed, holdsOnlyLines: true }))!
  const document = createBlankDocument('')
  // Commands written before the session is ready are dropped without a word, so this has to be
  // awaited.
  await session.begin(document)
  const size = { widthPx: 20, heightPx: 10 }
  const picture = { id: 'cat', type: 'inlinePicture', src: '', assetId: 'pasted', wrap: 'tight', ...size } as const
  const blocks = [{ ...createParagraph('p'), children: [picture] }]
  const mediaAssets = [{ id: 'pasted', mimeType: 'image/png', data: new Uint8Array([1, 2, 3]) }]
  const at = { blockId: document.blocks[0]!.id, offset: 0 }
  session.write([{ type: 'fragment.insert', at, fragment: { version: 1, blocks }, mediaAssets }])
  // Read right after the write without waiting: the session must have reported the change by then.
  // The bytes 1, 2, 3 are 'AQID' in base64, and the 'tight' wrap turns into 'inline' because the
  // session holds only lines.
  const pictures = JSON.stringify(texts.at(-1)?.blocks)
  expect(pictures).toContain('data:image/png;base64,AQID')
  expect(pictures).not.toContain('assetId')
  expect(pictures).toContain('"wrap":"inline"')
})
