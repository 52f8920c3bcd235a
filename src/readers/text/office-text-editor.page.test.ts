/*
 * Runs the text editor in a real browser page, from the opened bytes to the bytes that are handed
 * over. Most tests go through a helper that binds, mounts and adapts the component to a session;
 * the recovery and damaged log tests mount it directly to reach its own methods. What a test
 * mounts, registers or stores goes into one shared list of cleanups, which is emptied after it.
 * Saved files are compared byte by byte or as text, since encoding and line breaks must survive
 * editing.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, shallowRef } from 'vue'
import type { EditorBindingContext } from '@/core/artifacts'
import { RecoveryStore } from '@/core/recovery'
import { registerFileDelivery, type FileDeliveryRequest } from '@/core/host'
import { textContribution } from './contribution'
import OfficeTextEditor from './OfficeTextEditor.vue'
import PagedTextViewer from './PagedTextViewer.vue'
import { DEFAULT_EDITING_BUDGET } from './text-buffer'

const cleanups: (() => void)[] = []
// splice(0) empties the list while handing it over, so no cleanup runs again after a later test.
afterEach(() => cleanups.splice(0).forEach((clean) => clean()))

/** Opens a document as the workspace does. */
async function open(context: Partial<EditorBindingContext>) {
  const whole = { fileName: 'a.txt', role: 'editor', readonly: false, services: {}, ...context } as EditorBindingContext
  const { component, props } = textContribution.createBinding(whole)
  const exposed = shallowRef<unknown>()
  const wrapper = mount(() => h(component, { ...props, ref: exposed }), { attachTo: document.body })
  // Registered before the session is ready, so that a document that fails to open is unmounted
  // too.
  cleanups.push(() => wrapper.unmount())
  // Mounting fills the ref synchronously, so the exposed methods are already there to be adapted.
  const session = textContribution.adaptExposed(exposed.value, whole)!
  await session.ready()
  return { wrapper, session }
}

test('a text is edited, saved and renamed in its frame', async () => {
  const delivered: FileDeliveryRequest[] = []
  cleanups.push(registerFileDelivery(async (request) => void delivered.push(request)))
  const { wrapper, session } = await open({ source: new Blob(['one\r\ntwo']), fileName: 'a.py' })
  const states = vi.fn()
  cleanups.push(session.subscribe(states))
  await userEvent.click(wrapper.element.querySelector('.cm-line')!)
  await userEvent.keyboard('!')
  // Typing reaches the session through the page's events, so the state is polled for rather than
  // read once.
  await expect.poll(() => session.getState()).toEqual({ revision: 1, dirty: true, readonly: false })
  expect(wrapper.text()).toContain('Ln 1, Col 5')
  expect(wrapper.text()).toContain('Unsaved changes')
  await userEvent.keyboard('{Control>}s{/Control}')
  await vi.waitFor(() => expect(wrapper.text()).toContain('Saved'))
  expect(delivered).toEqual([expect.objectContaining({ fileName: 'a.py', intent: 'save' })])
  // Only the typed letter is new: the editor works with plain line feeds, yet the file keeps its
  // \r\n.
  expect(await delivered[0]!.blob.text()).toBe('one!\r\ntwo')
  expect(delivered[0]!.isCurrent?.()).toBe(true)
  // Saving clears the dirty flag but leaves the revision at 1, as the text itself did not change.
  expect(states).toHaveBeenLastCalledWith({ revision: 1, dirty: false, readonly: false })
  await session.undo!()
  expect(await (await session.export()).text()).toBe('one\r\ntwo')
})

test('letters that the encoding of a file lacks can be saved in another one', async () => {
  const delivered: FileDeliveryRequest[] = []
  cleanups.push(registerFileDelivery(async (request) => void delivered.push(request)))
  // One byte per letter makes ä the single byte 0xE4, which is not valid UTF-8 here, so the file
  // is read as windows-1252.
  const { wrapper, session } = await open({
    source: new Blob([Uint8Array.from('Käse für Öl\r\n', (sign) => sign.charCodeAt(0))]),
  })
  await userEvent.click(wrapper.element.querySelector('.cm-line')!)
  await userEvent.keyboard('{End} → 5')
  // The arrow has no place in windows-1252. The export fails instead of putting another sign in
  // its stead.
  await expect(session.export()).rejects.toThrow("windows-1252 can't store")
  await page.getByText('Save in UTF-8').click()
  await vi.waitFor(() => expect(delivered).toHaveLength(1))
  // Blob.text() decodes UTF-8, so this match also proves the new encoding; the \r\n is still that
  // of the file.
  expect(await delivered[0]!.blob.text()).toBe('Käse für Öl → 5\r\n')
  await vi.waitFor(() => expect(session.getState().dirty).toBe(false))
  expect(wrapper.text()).toContain('UTF-8')
  expect(wrapper.text()).not.toContain("can't store")
})

test('a viewer reads, and what can’t be opened says why', async () => {
  const { wrapper, session } = await open({ source: new Blob(['one']), role: 'viewer' })
  expect(wrapper.text()).toContain('Read only')
  expect(session.capabilities.edit).toBe(undefined)
  // The zero bytes mark this as no text, and the reason reaches the caller as a rejection of
  // ready().
  const broken = open({ source: new Blob([new Uint8Array([1, 0, 0, 0, 5])]) })
  await expect(broken).rejects.toThrow('This file is not a text file.')
})

test.each([
  ['a stray byte', 'Gr\xc3\xb6\xc3\x9fe 4\ncaf\xe9\n', ['Größe 4', 'caf\ufffd']],
  ['zeros', 'one\0\0\0\ntwo\n', ['one', 'two']],
])('a log with %s is read all the same, and given away as it came', async (_, content, lines) => {
  // The contents above are written one character per byte: \xc3\xb6 becomes ö once decoded, while
  // the lone \xe9 is invalid UTF-8 and shows as U+FFFD.
  const bytes = Uint8Array.from(content, (character) => character.charCodeAt(0))
  const exposed = shallowRef<InstanceType<typeof OfficeTextEditor>>()
  const wrapper = mount(() => h(OfficeTextEditor, { source: new Blob([bytes]), ref: exposed }), {
    attachTo: document.body,
  })
  cleanups.push(() => wrapper.unmount())
  // The file is refused at first; the button in the alert opens it all the same, for reading only.
  await userEvent.click(await vi.waitFor(() => wrapper.get('[role=alert] button').element))
  await vi.waitFor(() => expect(wrapper.text()).toContain('Read only'))
  for (const line of lines) expect(wrapper.text()).toContain(line)
  const saved = await exposed.value!.saveFile()
  // The bytes must be those of the source, not the shown text encoded again: U+FFFD would turn the
  // one byte 0xE9 into three.
  expect(new Uint8Array(await saved.arrayBuffer())).toEqual(bytes)
})

test.each([
  [
    'the encoding that was chosen',
    [107, 0xfd, 0xfe],
    'kış ışığı',
    'windows-1254',
    [107, 0xfd, 0xfe, 32, 0xfd, 0xfe, 0xfd, 0xf0, 0xfd],
  ],
  ['the line ends that it had', [97, 10, 98, 13, 10, 99], 'a\nb\ncd', 'utf-8', [97, 10, 98, 13, 10, 99, 100]],
])('restored text goes into its file with %s', async (_what, file, text, encoding, saved) => {
  const store = new RecoveryStore()
  // The time in the name keeps a draft left by an earlier run from being offered here.
  const fileName = `istasyon-${encoding}-${Date.now()}.txt`
  // The draft itself is UTF-8; the type only carries the encoding that its file is to be saved in.
  const blob = new Blob([text], { type: `text/plain;file-encoding=${encoding}` })
  // The draft must be stored before the editor is mounted under the same name, or there is nothing
  // to restore.
  await store.put({ documentId: fileName, format: 'text', revision: 1, createdAt: new Date().toISOString(), blob })
  cleanups.push(() => void store.delete(fileName, 'text'))
  const exposed = shallowRef<InstanceType<typeof OfficeTextEditor>>()
  const props = { source: new Blob([Uint8Array.from(file)]), fileName, recoveryEnabled: true }
  const wrapper = mount(() => h(OfficeTextEditor, { ...props, ref: exposed }), { attachTo: document.body })
  cleanups.push(() => wrapper.unmount())
  await page.getByRole('button', { name: 'Restore' }).click()
  await expect.poll(() => exposed.value!.getText()).toBe(text)
  // In windows-1254 ı is 0xFD, ş 0xFE and ğ 0xF0. In the other case the draft has only \n, yet the
  // break before c comes out as 13, 10 again and the one before b as 10.
  expect([...new Uint8Array(await (await exposed.value!.saveFile()).arrayBuffer())]).toEqual(saved)
})

test('the size of a file chooses its screen', () => {
  const screenOf = (source?: Blob) =>
    textContribution.createBinding({ source, fileName: 'a.log', services: {} } as never).component
  expect(screenOf()).toBe(OfficeTextEditor)
  // The budget itself, 64 << 20 or 67,108,864 bytes, still belongs to the editor; one byte more
  // goes to the paged viewer.
  expect(screenOf(new Blob([new Uint8Array(DEFAULT_EDITING_BUDGET)]))).toBe(OfficeTextEditor)
  expect(screenOf(new Blob([new Uint8Array(DEFAULT_EDITING_BUDGET + 1)]))).toBe(PagedTextViewer)
})
