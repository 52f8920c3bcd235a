/*
 * Exercises the phone commands for Word documents, and the toolbar and format sheet built on them,
 * against a fake editor. Each test sets the module's format and selection, which the fake reads at
 * every call, then looks at the recorded calls, the workspace's message or its open panels. Format
 * changes are merged back into the shared format, so a later step sees what an earlier one
 * applied. The setup before each test must run first, since it puts the fake into a fresh
 * workspace.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { WordSelection } from '@/word/model'
import type { DocumentTab } from '../document-tab'
import {
  insertPickedPictures,
  placeCaretNearPoint,
  rememberPicturePoint,
  type SelectionFormat,
  toggleBulletList,
  toggleWordTextFormat,
  type WordMobileApi,
} from './word-phone'
import PhoneToolbar from './PhoneToolbar.vue'
import WordFormatSheet from './WordFormatSheet.vue'
import { createWorkspace, type Workspace, workspaceKey } from '../workspace'

let workspace: Workspace
let tab: DocumentTab
let format: SelectionFormat
let selection: WordSelection | undefined
/**
 * A bare caret: both ends share one position, so nothing is selected between them.
 */
const at = (blockId: string, offset: number): WordSelection => {
  const position = { blockId, offset }
  return { anchor: position, focus: position }
}

/** The Word editor, as far as phones use it. */
const word = {
  applyTextFormat: vi.fn((change: object) => void (format = { ...format, ...change })),
  applyParagraphFormat: vi.fn((change: object) => void (format = { ...format, ...change })),
  insertPicture: vi.fn(async (_file: File, { blockId, offset }: { blockId: string; offset: number }) => ({
    blockId,
    offset: offset + 1,
  })),
  focus: vi.fn(),
  setSelection: vi.fn<WordMobileApi['setSelection']>(),
  // Read at call time, so a test can move or drop the selection after the workspace is set up.
  getSelection: () => selection,
  writePort: { dispatchCommand() {} },
  editor: { getSelectionFormat: () => format },
}

beforeEach(() => {
  workspace = createWorkspace()
  tab = { id: 'a', format: 'docx', fileName: 'a.docx' } as DocumentTab
  Object.assign(workspace.state, { tabs: [tab], activeId: 'a' })
  // Tests that need another editor replace this entry instead of changing the shared fake.
  workspace.work.set('a', { exposed: word })
  format = {}
  selection = at('p1', 3)
})
afterEach(() => {
  // Forgets the recorded calls but keeps the implementations, so formats still merge and pictures
  // still advance the offset in the next test.
  vi.clearAllMocks()
  document.body.replaceChildren()
})

// Only a single underline is taken off; a double one first becomes single.
test.each([
  ['bold', {}, { bold: true }],
  ['bold', { bold: true }, { bold: false }],
  ['underline', { underline: 'double' }, { underline: 'single' }],
  ['underline', { underline: 'single' }, { underline: 'none' }],
] as const)('%s on %o applies %o', (kind, before, applied) => {
  format = before
  toggleWordTextFormat(workspace, kind)
  expect(word.applyTextFormat).toHaveBeenCalledWith(applied)
})

test('without a caret in the text nothing is formatted, and the person is told', () => {
  // A table selection has a position too, but its kind keeps it from counting as a caret in a
  // paragraph.
  selection = { ...at('t', 0), kind: 'table' }
  toggleBulletList(workspace)
  expect([word.applyParagraphFormat.mock.calls, workspace.state.message]).toEqual([
    [],
    { key: 'word.selectParagraph', parameters: {} },
  ])
  // An editor that exposes none of the commands gives a different message, which replaces the one
  // before.
  workspace.work.set('a', { exposed: {} })
  toggleWordTextFormat(workspace, 'bold')
  expect(workspace.state.message).toMatchObject({ key: 'word.notReady' })
})

test('pictures go where the caret was, one behind the other', async () => {
  rememberPicturePoint(workspace)
  // With the selection gone, the offset 3 can only come from the point remembered before.
  selection = undefined
  // The text file is to be skipped, while the HEIC picture must be taken although its type is
  // empty.
  const types: Readonly<Record<string, string>> = { 'one.png': 'image/png', 'note.txt': 'text/plain', 'two.heic': '' }
  const files = Object.entries(types).map(([name, type]) => new File(['x'], name, { type }))
  await insertPickedPictures(workspace, { target: { files, value: 'one.png' } } as unknown as Event)
  // The fake returns the offset after each picture, so the first goes to 3 and the second to 4.
  expect(word.insertPicture.mock.calls.map(([file, position]) => [file.name, position.offset])).toEqual([
    ['one.png', 3],
    ['two.heic', 4],
  ])
})

test('a tap beside the text puts the caret at the near end of the nearest paragraph', () => {
  // Fixed at the top with no margins, the paragraphs span 0 to 100 and 100 to 200, so a tap's
  // height can be read directly against them. The second has no end offset of its own, only those
  // of its spans.
  document.body.innerHTML = `<section class="harmony-documents__surface" data-document-id="a" style="position: fixed; top: 0">
    <p class="qrn-kit-docx-word-paragraph" data-word-block-id="p1" data-word-offset-end="9" style="height: 100px; margin: 0"></p>
    <p class="qrn-kit-docx-word-paragraph" data-word-block-id="p2" style="height: 100px; margin: 0">
      <span data-word-inline-offset-end="4"></span><span data-word-inline-offset-end="7"></span></p></section>`
  const placed = (y: number) => {
    placeCaretNearPoint(workspace, word, y)
    const { blockId, offset } = word.setSelection.mock.lastCall![0].anchor
    return `${blockId}:${offset}`
  }
  // 10 and 140 lie in the upper half of a paragraph and give its start; 90 lies in the lower half
  // and gives the end, 9. 600 is below everything and gives the end of the last paragraph, 7, from
  // its last span.
  expect([placed(10), placed(90), placed(140), placed(600)]).toEqual(['p1:0', 'p1:9', 'p2:0', 'p2:7'])
})

test('the format panel shows and changes the selected text', async () => {
  format = { fontFamily: 'Georgia', fontSizePt: 12, bold: true }
  const sheet = mount(WordFormatSheet, {
    props: { tab },
    global: { provide: { [workspaceKey as symbol]: workspace } },
    attachTo: document.body,
  })
  await flushPromises()
  // Outside the workspace its texts are their keys.
  const button = (name: string) => sheet.get(`[aria-label="format.${name}"]`)
  expect([button('bold').attributes('aria-pressed'), (button('font').element as HTMLSelectElement).value]).toEqual([
    'true',
    'Georgia',
  ])
  // The field holds text, but the format must receive the number 24.
  await button('size').setValue('24')
  await button('italic').trigger('click')
  await sheet.get('#android-type-paragraph').trigger('click')
  await button('center').trigger('click')
  expect(format).toMatchObject({ fontSizePt: 24, italic: true, alignment: 'center' })
  // The format is a plain variable that Vue doesn't track, so the sheet has to read it again after
  // a change to show this.
  expect(button('center').attributes('aria-pressed')).toBe('true')
  sheet.unmount()
})

test.each([
  ['a text its own panel', undefined, 'textFormat'],
  ['a picture or diagram the commands for it', 'object', 'ribbon'],
] as const)('the format button shows for %s', async (_, kind, panel) => {
  document.body.innerHTML = '<section class="harmony-documents__surface" data-document-id="a"></section>'
  // The ribbon opens only for a tab that is being edited and has a surface in the page.
  Object.assign(workspace.state.tabs[0]!, { editor: {}, mobileMode: 'editing' })
  selection = { ...at('p1', 3), ...(kind && { kind }) }
  const toolbar = mount(PhoneToolbar, {
    props: { tab: workspace.state.tabs[0]! },
    global: { provide: { [workspaceKey as symbol]: workspace }, stubs: { WordFormatSheet: true } },
  })
  await toolbar.get('[aria-label="tool.format"]').trigger('click')
  await flushPromises()
  // Comparing the whole set also proves that no other panel is left open.
  expect([...workspace.state.panels]).toEqual([panel])
  toolbar.unmount()
})

test('a document for comments only is offered no formats or pictures', () => {
  Object.assign(workspace.state.tabs[0]!, { editor: {} })
  // The editor isn't read-only, so the two buttons must be disabled by the answers about formats
  // and pictures alone.
  const editor = { ...word.editor, isReadOnly: () => false, takesFormats: () => false, takesPictures: () => false }
  workspace.work.set('a', { exposed: { ...word, editor } })
  const toolbar = mount(PhoneToolbar, {
    props: { tab: workspace.state.tabs[0]! },
    global: { provide: { [workspaceKey as symbol]: workspace } },
  })
  const off = toolbar.findAll('button:disabled').map((button) => button.attributes('aria-label'))
  // The exact list also fails if any further button is disabled.
  expect(off).toEqual(['tool.format', 'tool.picture'])
  toolbar.unmount()
})
