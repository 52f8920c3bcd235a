import { defineComponent, watch } from 'vue'
import { afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { type ConversionInput, createEditorAdapter, type FormatContribution } from '@/core/artifacts'
import { whileSaving } from '@/core/host'
import { contentTag, NEW_DOCUMENT, RecoveryStore } from '@/core/recovery'
import type { editorDialogs } from '@/ui/controls'
import { deleteDraft, listDrafts } from '../host/draft-store'
import { receiveOpenDocument } from '../host/opened-document'
import { createTestHost, type TestHostOptions } from '../host/test-host.fixture'
import { runAssistantIntent } from './assistant-intents'
import { closeTab, hasUnsafeChanges } from './closing'
import { deliverActiveDocument, handleEditorDelivery, saveActiveDocument, saveCopy } from './delivery'
import type { DocumentTab } from './document-tab'
import { autosaveNow, flushDrafts, saveDraftNow } from './kept/draft-keeping'
import { refreshPreview } from './kept/document-previews'
import { bindEditorSurface } from './editor-binding'
import { completeFileName, faultOfFileName } from './formats/file-name'
import { recoveryStoreOf } from './kept/kept-operations'
import { discardKeptWork, refreshKeptWork, restoreKeptWork } from './kept/kept-work'
import { isOnlyKept, recentEntries } from './kept/recent-entries'
import { startNativeTabSession } from './native-window'
import { enterEditing, finishEditing } from './phone/phone-editing'
import { createNewDocument, openDocument, openDraft, openFiles } from './opening'
import { deleteDocumentRecord, renameDocument, runBatchAction } from './kept/recent-actions'
import { activeTab, createWorkspace, HOME, reportError, type Workspace } from './workspace'

/** An editor without a face: tests change its text and see its exports. */
class TextEditor {
  text = ''
  /**
   * Counts changes since opening. Together with `saved` it decides whether the document is dirty:
   * after two changes and a save begun at revision 1, `saved` is 1, `revision` is 2, and the
   * document still counts as changed.
   */
  revision = 0
  /** What it knows to be in a file. */
  saved = 0
  /**
   * Goes up when an export begins, not when it ends, so tests can wait for a held export to start
   * and can prove that a step exported nothing.
   */
  exports = 0
  type = 'text/plain'
  /** Held exports end when the test lets them. */
  held: Promise<void> | undefined
  private readonly listeners = new Set<() => void>()
  readonly ready: Promise<void>
  constructor(source: Blob | undefined) {
    // The text is assigned after an await even without a source. A change made before `ready`
    // settles would therefore be overwritten by the loaded text, which is why tests that go on to
    // edit wait for it.
    this.ready = (async () => void (this.text = (await source?.text()) ?? ''))()
  }
  isRestored = false
  /** Kept work comes as a document of its own, whose revisions begin anew. */
  restore(text: string) {
    this.isRestored = true
    // `change` raises this to 0, the revision of a file just opened. With `saved` also at 0,
    // comparing revisions finds no difference, so `isRestored` alone makes restored work dirty.
    this.revision = -1
    this.change(text)
  }
  /**
   * Text and revision are both updated before the listeners run, and these run synchronously. A
   * listener that asks for the revision or starts an export at once sees the new state.
   */
  change(text: string) {
    this.text = text
    this.revision++
    for (const listener of this.listeners) listener()
  }
  /** Not sent. */
  comments: readonly unknown[] = []
  /**
   * Replaces the comments that were there and tells the listeners, but leaves the revision alone:
   * a begun comment is news to keep, though the document itself hasn't changed.
   */
  comment(text: string) {
    this.comments = [text]
    for (const listener of this.listeners) listener()
  }
  /**
   * The object that `bindEditorSurface` receives. Its arrow functions read the editor's fields at
   * the moment of the call, so tests can change these at any time. Some tests also swap or add
   * members with `Object.assign` after binding, for instance a `ready` that answers false.
   */
  exposed = {
    ready: () => this.ready,
    unsentComments: () => this.comments.map((text) => ({ text })),
    writtenComments: () => this.comments,
    restoreComments: (comments: readonly unknown[]) => void (this.comments = comments),
    getRevision: () => this.revision,
    isDirty: () => this.isRestored || this.revision > this.saved,
    saveFile: async ({ deliver }: { deliver(blob: Blob): Promise<unknown> }) => {
      // Taken before the export starts, since typing can go on while the bytes are written and
      // delivered. If revision 1 is exported and a change makes it 2 meanwhile, `saved` becomes 1
      // and the document stays dirty. When `deliver` rejects, `saved` isn't touched at all.
      const { revision } = this
      const blob = await this.exposed.exportFile()
      await deliver(blob)
      this.saved = revision
      return blob
    },
    exportFile: async () => {
      this.exports++
      // The bytes are fixed before the wait for `held`. Whatever is typed while an export is held
      // is missing from its blob, which lets tests produce files that are behind the editor.
      const blob = new Blob([this.text], { type: this.type })
      await this.held
      return blob
    },
    subscribe: (listener: () => void) => {
      this.listeners.add(listener)
      return () => this.listeners.delete(listener)
    },
  }
}

/**
 * The ending `makefile` is there for files whose whole name is their kind: one of the tests opens
 * a file called `Makefile`, without a dot, and expects a tab for it.
 */
const manifest = {
  id: 'text',
  label: 'Text',
  extensions: ['txt', 'makefile'],
  mimeTypes: ['text/plain'],
  capabilities: { edit: true },
}
/**
 * Has only what binding an editor needs. The component is empty and `open` rejects, because the
 * tests create a `TextEditor` themselves and hand its `exposed` to the workspace in `mountEditor`.
 */
const textFormat: FormatContribution = {
  plugin: { manifest, open: () => Promise.reject(new Error('unused')) },
  createBinding: () => ({ component: defineComponent({}), props: {} }),
  adaptExposed: (exposed, { readonly }) => createEditorAdapter(manifest, exposed, { readonly }),
}

/**
 * Workspaces to be closed after the test. `setUp` adds its own; a test that calls
 * `createWorkspace` directly has to add it here itself.
 */
const open: Workspace[] = []
afterEach(async () => {
  for (const workspace of open.splice(0)) {
    // The last argument closes the tab without asking. Otherwise changed documents would put
    // questions to the test's dialogs, and an answer of false would leave them open.
    for (const { id } of workspace.state.tabs) await closeTab(workspace, id, true)
  }
  vi.unstubAllGlobals()
  // Comes after the tabs are closed, so that a draft still written on closing is removed too.
  // `drafts` reads the whole store, and a leftover would turn up in the next test's result.
  for (const { id } of await listDrafts()) await deleteDraft(id)
})

interface Setting {
  readonly host?: TestHostOptions
  /** What the person answers to each question. */
  readonly answers?: readonly (string | boolean | null)[]
}

/**
 * The host object is always made, so tests can look at its calls and files, but it is put on the
 * window only when options are given. Even an empty `host: {}` counts as given; without it the
 * workspace runs as in a plain browser.
 */
function setUp({ host: hostOptions, answers = [] }: Setting = {}) {
  const host = createTestHost(hostOptions)
  if (hostOptions) vi.stubGlobal('selkaHarmonyHost', host.bridge)
  const questions: string[] = []
  const left = [...answers]
  const ask = async (text: string) => {
    questions.push(text)
    // Answers are used up in the order of the questions, whichever of the three dialogs asks.
    // `null` in the list turns into false here, the same as a question for which no answer is
    // left, so both mean that the person declines.
    return left.shift() ?? false
  }
  const dialogs = { confirm: ask, prompt: ask, choice: ask } as unknown as typeof editorDialogs
  const workspace = createWorkspace({ loaders: { text: async () => [textFormat] }, dialogs })
  // Tests start on a phone, where drafts are kept by themselves. Those about the desktop set this
  // to false, some of them only after opening their documents.
  workspace.state.phone = true
  // Fixed because many expectations compare messages and file names in Chinese, whatever language
  // the browser has.
  workspace.state.settings = { ...workspace.state.settings, language: 'zh-CN' }
  open.push(workspace)
  const openText = async (fileName: string, text?: string, options?: Parameters<typeof openDocument>[4]) => {
    // Leaving out the text passes no blob, which stands for a new document. An empty string would
    // pass an empty file instead, so the two are kept apart by comparing with `undefined`.
    await openDocument(workspace, 'text', fileName, text === undefined ? undefined : new Blob([text]), options)
    const tab = activeTab(workspace)!
    const editor = mountEditor(workspace, tab)
    await editor.ready
    return { tab, editor }
  }
  return { workspace, host, questions, openText }
}

/**
 * For tabs that weren't opened by `openText`, such as reopened drafts. It returns before the text
 * is loaded; callers that depend on the text wait for `ready` themselves.
 */
function mountEditor(workspace: Workspace, tab: DocumentTab): TextEditor {
  const editor = new TextEditor(tab.source)
  bindEditorSurface(workspace, tab, editor.exposed)
  return editor
}

/**
 * Maps file names to texts, which makes comparisons short. Two drafts with the same name would
 * fall together into one entry, so tests that expect such pairs read `listDrafts` directly.
 */
const drafts = async () =>
  Object.fromEntries(
    await Promise.all((await listDrafts()).map(async ({ fileName, blob }) => [fileName, await blob.text()])),
  )
const sourceRef = { name: 'a.txt', writable: true }

test('changes during an automatic save lead to exactly one more', async () => {
  const { workspace, openText } = setUp()
  const { tab, editor } = await openText('a.txt', 'one')
  await vi.waitFor(async () => expect(await drafts()).toEqual({ 'a.txt': 'one' }))
  // Counted only once the first draft is in the store, so exports made for opening stay out of the
  // sum. The first export then carries "two"; the requests made meanwhile melt into a second one
  // that carries "four", and "three" is never written.
  const before = editor.exports
  let release = () => {}
  editor.held = new Promise((resolve) => (release = resolve))
  editor.change('two')
  const saving = autosaveNow(workspace, tab)
  await vi.waitFor(() => expect(editor.exports).toBe(before + 1))
  editor.change('three')
  void autosaveNow(workspace, tab)
  editor.change('four')
  editor.held = undefined
  release()
  await saving
  await vi.waitFor(async () => expect(await drafts()).toEqual({ 'a.txt': 'four' }))
  expect(editor.exports - before).toBe(2)
})

test('deleting a document while its draft is being written leaves nothing behind', async () => {
  const { workspace, openText } = setUp({ answers: [true] })
  const { tab, editor } = await openText('a.txt', 'one')
  let release = () => {}
  editor.held = new Promise((resolve) => (release = resolve))
  editor.change('two')
  // The export is held, so the deletion begins while the draft is still on its way. If the write
  // went through after the deletion, "two" would be back in the store and the document back in the
  // list.
  const saving = autosaveNow(workspace, tab)
  const deleting = deleteDocumentRecord(workspace, tab.id)
  release()
  await Promise.all([saving, deleting])
  expect([await drafts(), workspace.state.tabs, workspace.state.records]).toEqual([{}, [], []])
})

test('connected applications may write as soon as somebody edits on a phone', async () => {
  const { workspace, openText } = setUp()
  const { tab, editor } = await openText('a.txt', 'one')
  const seen = []
  // The editor is bound again after each switch of mode, so that the context is built for that
  // mode. Reading has to give read-only without the right to edit, editing the reverse.
  for (const mode of ['reading', 'editing'] as const) {
    tab.mobileMode = mode
    bindEditorSurface(workspace, tab, editor.exposed)
    const { state, capabilities } = workspace.registry.getAgentContext(tab.id)
    seen.push([state.readonly, capabilities.edit ?? false])
  }
  expect(seen).toEqual([
    [true, false],
    [false, true],
  ])
})

test('a file that can only be shown stays in reading on a phone', async () => {
  // Needs a format of its own whose `canEdit` says no, which `setUp` doesn't offer. Neither the
  // option to open for editing nor a later `enterEditing` may override that answer.
  const workspace = createWorkspace({ loaders: { text: async () => [{ ...textFormat, canEdit: () => false }] } })
  workspace.state.phone = true
  open.push(workspace)
  // Kept documents open for editing at a desk, and windows become narrow.
  await openDocument(workspace, 'text', 'log.txt', new Blob(['one']), { mobileMode: 'editing' })
  expect(activeTab(workspace)!.mobileMode).toBe('reading')
  await enterEditing(workspace)
  expect(activeTab(workspace)!.mobileMode).toBe('reading')
})

test('a document saved over its file is no draft until it changes again', async () => {
  const { workspace, openText, host } = setUp({ host: {} })
  const { tab, editor } = await openText('a.txt', 'one', { sourceRef })
  await vi.waitFor(async () => expect(await listDrafts()).toMatchObject([{ isDraft: false }]))
  editor.change('two')
  await deliverActiveDocument(workspace, { intent: 'save' })
  // The host was told to save over the very file that the tab came from, not to create one. The
  // draft stays in the store with the same text, but as a copy of the file: `isDraft` turns true
  // again only with the next change.
  expect(host.calls).toContain(`finishFileOperation t1 save ${JSON.stringify(sourceRef)}`)
  expect([tab.deliveryStatus, tab.isDraft, (await listDrafts())[0]!.isDraft]).toEqual(['原文件已更新', false, false])
  editor.change('three')
  await flushDrafts(workspace)
  expect((await listDrafts())[0]!.isDraft).toBe(true)
})

test('an editor that saves outdated bytes is told to save again', async () => {
  const { workspace, openText, host } = setUp({ host: {} })
  const { editor } = await openText('a.txt', 'one', { sourceRef })
  editor.change('two')
  const save = (text: string) =>
    handleEditorDelivery(workspace, { blob: new Blob([text]), fileName: 'a.txt', intent: 'save' })
  // The editor holds "two" while the bytes say "one". The refusal has to come before `beginSave`,
  // so the file isn't touched, and it goes back to the editor as a rejection without a message in
  // the workspace.
  await expect(save('one')).rejects.toThrow('文档在导出时发生变化，请重新保存。')
  expect([host.calls.some((call) => call.startsWith('beginSave')), workspace.state.message]).toEqual([false, undefined])
  await save('two')
  expect(new TextDecoder().decode(host.files.get('a.txt'))).toBe('two')
})

test.for([true, false])('a file that holds the whole document is its draft, too (phone: %s)', async (phone) => {
  const { workspace, openText, host } = setUp({ host: {} })
  workspace.state.phone = phone
  const { editor } = await openText('a.txt', 'one', { sourceRef })
  await vi.waitFor(async () => expect(await drafts()).toEqual({ 'a.txt': 'one' }))
  editor.change('two')
  // With `isCurrent` answering true, the delivered bytes themselves become the draft, and the
  // count of exports doesn't move. Once it answers false, the same kind of request is rejected,
  // even though the blob is well formed.
  const before = editor.exports
  const save = (isCurrent: boolean) =>
    handleEditorDelivery(workspace, {
      blob: new Blob(['two']),
      fileName: 'a.txt',
      intent: 'save',
      isCurrent: () => isCurrent,
    })
  await save(true)
  expect([await drafts(), editor.exports - before]).toEqual([{ 'a.txt': 'two' }, 0])
  expect(new TextDecoder().decode(host.files.get('a.txt'))).toBe('two')
  editor.change('three')
  await expect(save(false)).rejects.toThrow('请重新保存')
})

test('files that take their time go over those of their own documents, one after the other', async () => {
  const { workspace, openText, host } = setUp({ host: {} })
  workspace.state.phone = false
  const names = ['a.txt', 'b.txt', 'c.txt']
  const tabs: DocumentTab[] = []
  for (const name of names) {
    const { tab, editor } = await openText(name, 'old', { sourceRef: { ...sourceRef, name } })
    editor.change(name)
    tabs.push(tab)
  }
  const request = { intent: 'save', isCurrent: () => true } as const
  const save = ({ id: documentId, fileName }: DocumentTab) =>
    handleEditorDelivery(workspace, { ...request, blob: new Blob([fileName]), fileName, documentId })
  // Both saves run at once while `c.txt`, opened last, is the active document. The `documentId` of
  // the request must decide whose file is written; going by the active tab would put both texts
  // over the wrong one. Only `c.txt` then remains unsaved.
  await Promise.all(tabs.slice(0, 2).map(save))
  const saved = Object.fromEntries([...host.files].map(([name, bytes]) => [name, new TextDecoder().decode(bytes)]))
  expect(saved).toEqual({ 'a.txt': 'a.txt', 'b.txt': 'b.txt' })
  expect(tabs.map((tab) => hasUnsafeChanges(workspace, tab))).toEqual([false, false, true])
})

test('a picture of another kind becomes a new file and never goes over the one that was opened', async () => {
  const { workspace, openText, host } = setUp({ host: {}, answers: ['plan.emf'] })
  const { editor } = await openText('plan.emf', 'drawing', { sourceRef: { ...sourceRef, name: 'plan.emf' } })
  // From here on exports are PNG, although the document was opened from an EMF file. Saving,
  // saving a copy and delivery by the editor all have to end in `plan.png`, even with `plan.emf`
  // given as the answer, since PNG bytes under the old name would destroy the drawing.
  editor.type = 'image/png'
  editor.change('pixels')
  await deliverActiveDocument(workspace, { intent: 'save' })
  await saveCopy(workspace)
  const blob = new Blob(['pixels'], { type: 'image/png' })
  await handleEditorDelivery(workspace, { blob, fileName: 'plan.png', intent: 'save' })
  expect([...host.files.keys()]).toEqual(['plan.png'])
  const finished = host.calls.filter((call) => call.startsWith('finishFileOperation'))
  // A call reads like "finishFileOperation t1 export …", so the third word is the kind of
  // operation. All three are exports although two of the requests asked to save.
  expect(finished.map((call) => call.split(' ')[2])).toEqual(['export', 'export', 'export'])
  await flushDrafts(workspace)
  expect(await drafts()).toEqual({ 'plan.png': 'pixels' })
})

test('what an editor saves on the desktop is what the recent list holds, and full storage stops no saving', async () => {
  const { workspace, openText, host } = setUp({ host: {} })
  workspace.state.phone = false
  const { tab, editor } = await openText('a.txt', 'one')
  await vi.waitFor(async () => expect(await drafts()).toEqual({ 'a.txt': 'one' }))
  editor.change('two')
  const save = (text: string) =>
    handleEditorDelivery(workspace, { blob: new Blob([text]), fileName: 'a.txt', intent: 'save' })
  await save('two')
  expect([await drafts(), hasUnsafeChanges(workspace, tab)]).toEqual([{ 'a.txt': 'two' }, false])
  expect((await listDrafts())[0]!.isInFile).toBe(true)

  editor.change('three')
  // Makes the browser's storage look full for every store, as `put` is the way in for records.
  // `afterEach` undoes stubbed globals but not this spy, so the test restores it itself before it
  // goes on.
  const put = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('Full', 'QuotaExceededError')
  })
  await save('three')
  put.mockRestore()
  expect(new TextDecoder().decode(host.files.get('a.txt'))).toBe('three')
  // Not that the work should be saved: it just was.
  expect(workspace.state.message).toMatchObject({ key: 'deliver.savedOnly' })
  // An older state would pass for what was saved.
  expect([await drafts(), workspace.state.records]).toEqual([{}, []])
  // Nothing was typed since the failed draft, yet saving again must write one: the store was
  // emptied, because the older "two" would have passed for the content of the file, which is
  // "three".
  await save('three')
  expect(await drafts()).toEqual({ 'a.txt': 'three' })
})

test('a draft that was exported as another kind of file is known as exported', async () => {
  const { workspace, openText } = setUp({ host: {} })
  const { editor } = await openText('a.txt', 'one')
  editor.change('two')
  await flushDrafts(workspace)
  // The draft keeps its own text and name, for a picture of the document doesn't replace it. What
  // changes is only the status, which now tells of an exported copy.
  await handleEditorDelivery(workspace, { blob: new Blob(['pixels']), fileName: 'a.jpg', intent: 'export' })
  expect([await drafts(), (await listDrafts())[0]!.deliveryStatus]).toEqual([{ 'a.txt': 'two' }, '副本已导出'])
})

test('a file that is opened again stands in the recent list once, unless it says something else', async () => {
  const { workspace, openText } = setUp()
  workspace.state.phone = false
  // A sorted list instead of `drafts`, since the third round leaves two drafts that are both
  // called `a.txt`. Opening "one" twice keeps a single draft; "two" under the same name adds
  // another.
  const texts = async () => (await Promise.all((await listDrafts()).map(({ blob }) => blob.text()))).toSorted()
  for (const [text, kept] of [
    ['one', ['one']],
    ['one', ['one']],
    ['two', ['one', 'two']],
  ] as const) {
    const { tab } = await openText('a.txt', text)
    // In the second round the store holds "one" from the first, so a look at the texts alone would
    // pass at once. The record of this tab must be listed as well.
    await vi.waitFor(() => expect(workspace.state.records.map(({ id }) => id)).toContain(tab.autosaveId))
    await vi.waitFor(async () => expect(await texts()).toEqual(kept))
    await closeTab(workspace, tab.id, true)
  }
})

test('a phone without room for drafts says what helps, until there is room', async () => {
  const { workspace, openText } = setUp()
  workspace.state.phone = true
  const { tab, editor } = await openText('a.txt', 'one')
  await vi.waitFor(async () => expect(await drafts()).toEqual({ 'a.txt': 'one' }))
  const put = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('Full', 'QuotaExceededError')
  })
  editor.change('two')
  await vi.waitFor(() => expect(tab.autosaveStatus).toBe('error'))
  const isMarked = () => recentEntries(workspace.state, workspace.appFormats)[0]!.hasKeptWork
  expect(isMarked()).toBe(true)
  put.mockRestore()
  expect(workspace.state.message).toMatchObject({ text: expect.stringContaining('没有空间') })
  // Only a draft that was really written takes the message away and removes the mark from the
  // list. Restoring `put` before this line changes neither by itself.
  await autosaveNow(workspace, tab)
  expect([workspace.state.message, isMarked()]).toEqual([undefined, false])
})

test('a document begun on a phone without room for drafts stands in the list, the only way back to it', async () => {
  const { workspace, openText } = setUp()
  const put = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('Full', 'QuotaExceededError')
  })
  const { tab, editor } = await openText('a.txt', undefined, { isDraft: true })
  editor.change('one')
  await vi.waitFor(() => expect(tab.autosaveStatus).toBe('error'))
  // Pairs the entry with whether it exists only as kept work. Without any draft the entry must
  // still appear; after a copy was saved it stays, but no longer as the only place that has the
  // work.
  const shown = () => recentEntries(workspace.state, workspace.appFormats).map((one) => [one.id, isOnlyKept(one)])
  expect(shown()).toEqual([[tab.autosaveId, true]])
  await saveCopy(workspace)
  expect(shown()).toEqual([[tab.autosaveId, false]])
  put.mockRestore()
})

test('who saves under another name goes on in the new file', async () => {
  const { workspace, openText, host } = setUp({ host: {} })
  workspace.state.phone = false
  const { tab, editor } = await openText('a.txt', 'one', { sourceRef })
  // Reads the editor's text when called, so the second save carries "three". It goes to `b.txt`
  // because the tab took over the new name and file; `a.txt` is never written at all.
  const save = (intent: 'save' | 'save-as', fileName: string) =>
    handleEditorDelivery(workspace, { blob: new Blob([editor.text]), fileName, intent, isCurrent: () => true })
  editor.change('two')
  await save('save-as', 'b.txt')
  editor.change('three')
  await save('save', tab.fileName)
  const files = [...host.files].map(([name, bytes]) => [name, new TextDecoder().decode(bytes)])
  expect([files, tab.fileName]).toEqual([[['b.txt', 'three']], 'b.txt'])
})

/**
 * Three routes to a file, used by the tests on changes during saving and on closing during saving.
 * Each starts an export of the given editor, which those tests hold or fail through `held`.
 */
const ways: Record<string, (workspace: Workspace, editor: TextEditor) => Promise<unknown>> = {
  'as a copy': (workspace) => saveCopy(workspace),
  'over its file': (workspace) => deliverActiveDocument(workspace, { intent: 'save' }),
  async 'by its editor'(workspace, editor) {
    const { revision } = editor
    // Compares with the revision from before the export, so it turns false as soon as somebody
    // types. The workspace can then tell that the delivered bytes are behind the document.
    const isCurrent = () => editor.revision === revision
    const request = { fileName: 'b.txt', intent: 'save-as', isCurrent } as const
    const deliver = (blob: Blob) => handleEditorDelivery(workspace, { ...request, blob })
    return whileSaving(() => editor.exposed.saveFile({ deliver }))
  },
}
const moments = ['written', 'delivered']
// Every route is combined with both moments, which gives six cases. "Written" means that the
// change comes while the export is held, "delivered" that it comes when the host is finishing the
// file. In both, the file says "two" and the editor "three".
test.for(Object.keys(ways).flatMap((way) => moments.map((moment) => [way, moment] as const)))(
  'saved %s, a document that changes while its file is being %s stays unsaved',
  async ([way, moment]) => {
    const { workspace, openText, questions, host } = setUp({
      host: {},
      answers: way === 'as a copy' ? ['b', null] : [null],
    })
    workspace.state.phone = false
    const { tab, editor } = await openText('a.txt', 'one', { sourceRef })
    editor.change('two')
    const { exports } = editor
    let release = () => {}
    if (moment === 'written') editor.held = new Promise((resolve) => (release = resolve))
    const { finishFileOperation } = host.bridge
    // Puts the change at the latest moment: the bytes have left the editor, but the host hasn't
    // confirmed them. Marking the document as saved at its current revision afterwards would lose
    // "three".
    vi.spyOn(host.bridge, 'finishFileOperation').mockImplementation((...given) => {
      if (moment === 'delivered') editor.change('three')
      return finishFileOperation!(...given)
    })
    const saving = ways[way]!(workspace, editor)
    await vi.waitFor(() => expect(editor.exports).toBe(exports + 1))
    if (moment === 'written') editor.change('three')
    editor.held = undefined
    release()
    await saving
    // Saving a copy has already asked for a name by now. Counting from here leaves only the
    // question of closing, which is declined, so the tab stays.
    const asked = questions.length
    expect([...host.files.values()].map((bytes) => new TextDecoder().decode(bytes))).toEqual(['two'])
    expect([editor.text, hasUnsafeChanges(workspace, tab)]).toEqual(['three', true])
    await closeTab(workspace, tab.id)
    expect([questions.length - asked, workspace.state.tabs.length]).toEqual([1, 1])
  },
)

// The number stands for both the questions asked and the tabs left. When the file arrives in time,
// 0: the document closes without a word. When saving fails or the text has moved on, 1: a single
// question is asked, and declining it keeps the tab.
test.for([
  ['over its file', 'arrives', 0],
  ['by its editor', 'arrives', 0],
  ['by its editor', 'fails', 1],
  ['by its editor', 'is behind what was typed since', 1],
] as const)('closing a document that is just being saved %s waits: its file %s', async ([way, outcome, expected]) => {
  const { workspace, openText, questions } = setUp({ host: {}, answers: [null] })
  workspace.state.phone = false
  const { tab, editor } = await openText('a.txt', 'one', { sourceRef })
  editor.change('two')
  let end: (how: 'arrives' | Error) => void = () => {}
  // Hands the end of the export to the test: "arrives" lets it finish, an error makes it reject as
  // a failed write would. Both calls of `closeTab` come before that, while saving is still under
  // way.
  editor.held = new Promise((resolve, reject) => (end = (how) => (how === 'arrives' ? resolve() : reject(how))))
  const saving = ways[way]!(workspace, editor)
  // An impatient person presses twice.
  const closing = [closeTab(workspace, tab.id), closeTab(workspace, tab.id)]
  if (outcome === 'is behind what was typed since') editor.change('three')
  end(outcome === 'fails' ? new Error('Full') : 'arrives')
  // `allSettled` because a failed save may reject, and the test is about what closing does then.
  // The two presses must share one question instead of asking twice.
  await Promise.allSettled([saving, ...closing])
  expect([questions.length, workspace.state.tabs.length]).toEqual([expected, expected])
})

test('what is still being typed counts when its document is closed', async () => {
  const { workspace, openText, questions } = setUp()
  workspace.state.phone = false
  const { tab, editor } = await openText('a.txt', 'one')
  // Stands for text that is typed but hasn't reached the document. The revision rises only when
  // this is called, so closing has to settle the editing before it decides whether anything is
  // unsaved.
  Object.assign(editor.exposed, { settleEditing: () => editor.change('two') })
  await closeTab(workspace, tab.id)
  expect([questions.length, activeTab(workspace)?.fileName]).toEqual([1, 'a.txt'])
})

test('restored work counts as unsaved, although it has the revision of the file that it replaces', async () => {
  const { workspace, openText, questions } = setUp()
  workspace.state.phone = false
  const { tab, editor } = await openText('a.txt', 'one')
  await vi.waitFor(async () => expect(await drafts()).toEqual({ 'a.txt': 'one' }))
  // The revision is 0 before and after, and a draft of "one" already exists. A check that went by
  // revisions alone would close the document and lose "two".
  editor.restore('two')
  await closeTab(workspace, tab.id)
  expect([questions.length, activeTab(workspace)?.fileName]).toEqual([1, 'a.txt'])
})

test('the draft of restored work is known to be in no file', async () => {
  const { workspace, openText } = setUp()
  const { editor } = await openText('a.txt', 'one')
  const isDraft = () => workspace.state.records.map((record) => record.isDraft)
  await vi.waitFor(async () => expect([await drafts(), isDraft()]).toEqual([{ 'a.txt': 'one' }, [false]]))
  editor.restore('two')
  await vi.waitFor(async () => expect([await drafts(), isDraft()]).toEqual([{ 'a.txt': 'two' }, [true]]))
})

test.each([
  ['keeps', false, 'two'],
  ['gives up', true, 'one'],
])('who closes a document with a begun comment %s it', async (_, isGivenUp, active) => {
  const { workspace, openText, questions } = setUp({ answers: [isGivenUp] })
  const { tab, editor } = await openText('two', 'saved')
  const resume = vi.fn()
  Object.assign(editor.exposed, { unsentComments: () => [{ text: 'Why?', resume }] })
  // Makes the other document active first. If the comment is kept, closing has to bring `two` to
  // the front and call `resume`, so that the person sees what is unfinished; if it is given up,
  // `one` stays in front.
  await openText('one', 'saved')
  await closeTab(workspace, tab.id)
  expect(questions).toEqual([expect.stringContaining('Why?')])
  expect([activeTab(workspace)?.fileName, resume.mock.calls.length]).toEqual([active, isGivenUp ? 0 : 1])
})

test('whoever is done on a phone has also sent the comments that were begun, each once', async () => {
  const { workspace, openText } = setUp()
  const { tab, editor } = await openText('a.txt', 'one')
  const tries: string[] = []
  // The document refuses the second.
  const unsent = new Set(['Why?', 'And when?', 'By whom?'])
  const comment = (text: string) => ({
    text,
    draft: { use: 'comment', content: { text, ranges: [] } },
    // Notes the try in any case, but takes the comment off the list only when it went through. The
    // refused second one must neither stop the third nor be sent again, and the phone still goes
    // back to reading with a message about it.
    send: async () => void (tries.push(text), text !== 'And when?' && unsent.delete(text)),
  })
  Object.assign(editor.exposed, { unsentComments: () => [...unsent].map(comment) })
  await finishEditing(workspace, tab)
  expect([tries, tab.mobileMode]).toEqual([['Why?', 'And when?', 'By whom?'], 'reading'])
  expect(workspace.state.message).toMatchObject({ key: 'close.unsentComment' })
})

test('a document that still loads is not saved', async () => {
  const { workspace, openText, host } = setUp({ host: {} })
  const { editor } = await openText('a.txt', 'one')
  Object.assign(editor.exposed, { ready: () => false })
  await deliverActiveDocument(workspace, { intent: 'export' })
  expect([host.files.size, workspace.state.message]).toMatchObject([0, { key: 'deliver.notLoaded' }])
})

test('a document that is saved while it still loads is saved once, as soon as it is there', async () => {
  const { workspace, openText, host } = setUp({ host: {} })
  const { editor } = await openText('a.txt', 'one', { sourceRef })
  let isReady = false
  Object.assign(editor.exposed, { ready: () => isReady })
  // Both requests are for `a.txt`, which isn't ready. Opening `b.txt` makes another document
  // active while they wait, so they have to remember their own; together they lead to one export
  // of the first editor.
  const saves = [saveActiveDocument(workspace), saveActiveDocument(workspace)]
  await openText('b.txt', 'two')
  expect(host.files.size).toBe(0)
  isReady = true
  await Promise.all(saves)
  expect([editor.exports, workspace.state.message]).toEqual([1, undefined])
})

test('a cancelled save says so, keeps the draft, and reaches editors as a cancellation', async () => {
  const { workspace, openText } = setUp({ host: { status: 'cancelled' }, answers: ['renamed'] })
  const { tab, editor } = await openText('a.txt', 'one')
  editor.change('two')
  await saveCopy(workspace)
  // Cancelling leaves the name as it was, although "renamed" had been entered, and the change is
  // kept as a draft. An editor that delivers by itself gets an `AbortError` instead, without a
  // message, since the person knows that they cancelled.
  expect([tab.deliveryStatus, tab.fileName, await drafts()]).toEqual([
    '另存已取消 · 草稿仍在本机',
    'a.txt',
    { 'a.txt': 'two' },
  ])
  const request = { blob: new Blob(['two']), fileName: 'a.txt', intent: 'export' } as const
  await expect(handleEditorDelivery(workspace, request)).rejects.toMatchObject({ name: 'AbortError' })
  expect(workspace.state.message).toBeUndefined()
})

test('several files are shared at once, and exported until one is cancelled', async () => {
  const { workspace, openText, host } = setUp({ host: {} })
  const ids = []
  for (const name of ['a.txt', 'b.txt', 'c.txt']) ids.push((await openText(name, name)).tab.id)
  await runBatchAction(workspace, ids, 'share')
  expect(host.calls.filter((call) => call.startsWith('finish'))).toEqual(['finishShareFiles ["t1","t2","t3"]'])
  // A second host takes the place of the first, and it cancels each save. One finishing call had
  // covered three shared files; exporting goes file by file, so the first cancellation ends it and
  // `b.txt` is never begun.
  const refusing = createTestHost({ status: 'cancelled' })
  vi.stubGlobal('selkaHarmonyHost', refusing.bridge)
  await runBatchAction(workspace, ids, 'export')
  expect(refusing.calls.filter((call) => call.startsWith('beginSave'))).toEqual(['beginSave a.txt'])
})

test('a comment that was not sent comes back after a crash, until somebody gives it up', async () => {
  const { workspace, questions, openText } = setUp({ answers: [true] })
  const { tab, editor } = await openText('a.txt', 'one')
  await vi.waitFor(async () => expect(await drafts()).toEqual({ 'a.txt': 'one' }))
  const kept = async () => (await listDrafts()).map(({ comments }) => comments)
  editor.comment('Why?')
  await vi.waitFor(async () => expect(await kept()).toEqual([['Why?']]))
  // Closing by force asks nothing and stands in for the crash: the comment stays in the draft. The
  // ordinary closing further down asks once, and the yes empties the list of comments but leaves
  // the draft itself.
  await closeTab(workspace, tab.id, true)
  await openDraft(workspace, workspace.state.records[0]!)
  const next = activeTab(workspace)!
  const reopened = mountEditor(workspace, next)
  await vi.waitFor(() => expect(reopened.comments).toEqual(['Why?']))
  await closeTab(workspace, next.id)
  expect([questions.length, await kept()]).toEqual([1, [[]]])
})

test('renaming keeps the ending and reaches the draft', async () => {
  const { workspace, openText } = setUp({ answers: ['Report'] })
  const { tab } = await openText('a.txt', 'one')
  await vi.waitFor(async () => expect(await drafts()).toEqual({ 'a.txt': 'one' }))
  await renameDocument(workspace, tab.id)
  expect([tab.fileName, await drafts()]).toEqual(['Report.txt', { 'Report.txt': 'one' }])
})

test('what a crash left of a document goes along with its new name, also if that was given while it was open, and with its deletion', async () => {
  const { workspace, openText } = setUp({ answers: ['Report', true] })
  const { tab } = await openText('a.txt', 'one')
  await vi.waitFor(async () => expect(await drafts()).toEqual({ 'a.txt': 'one' }))
  await closeTab(workspace, tab.id)
  const store = new RecoveryStore()
  const work = { format: 'text', revision: 1, createdAt: new Date().toISOString(), blob: new Blob(['one, two']) }
  await store.put({ ...work, documentId: 'old.txt', fileName: 'a.txt' })
  // Looks under all three names that the work could have, and gives identifier and file name of
  // whatever is found. Two entries therefore mean one piece of work in one place; four would mean
  // that moving it had left a copy behind.
  const kept = async () => {
    const names = ['old.txt', 'a.txt', 'Report.txt']
    const works = await Promise.all(names.map((name) => store.get(name, 'text')))
    return works.flatMap((found) => (found ? [found.documentId, found.fileName] : []))
  }
  // The work was stored under `old.txt` but says that its file is called `a.txt`. Refreshing has
  // to move it to the present name, or renaming and deleting the record would miss it.
  await refreshKeptWork(workspace)
  expect(await kept()).toEqual(['a.txt', 'a.txt'])
  await renameDocument(workspace, workspace.state.records[0]!.id)
  expect(await kept()).toEqual(['Report.txt', 'Report.txt'])
  await deleteDocumentRecord(workspace, workspace.state.records[0]!.id)
  expect([workspace.state.records, await kept()]).toEqual([[], []])
})

test.each([
  ['', 'name.invalid'],
  [' .. ', 'name.invalid'],
  ['a/b', 'name.specialCharacters'],
  ['a\u0007', 'name.specialCharacters'],
  ['Bericht 2026', undefined],
])('file name %j: %s', (name, fault) => {
  expect(faultOfFileName(name)).toBe(fault)
  expect(completeFileName(' a ', '.docx')).toBe('a.docx')
  // The ending is compared without regard to case: `a.DOCX` doesn't become `a.DOCX.docx`. The line
  // before shows that blanks around a name are dropped.
  expect(completeFileName('a.DOCX', '.docx')).toBe('a.DOCX')
})

test('closing asks for unsafe work only and activates the neighbour', async () => {
  const { workspace, openText, questions } = setUp({ answers: [null, 'other'] })
  const tabs = []
  for (const name of ['a.txt', 'b.txt', 'c.txt']) tabs.push(await openText(name, name))
  const [a, b, c] = tabs.map(({ tab }) => tab)
  // The middle tab is active so that there are neighbours on both sides. Closing `b.txt` activates
  // `c.txt`, the one after it; closing that falls back to `a.txt`, and with no tab left the start
  // page comes. The two questions are both about `b.txt`, the only changed one.
  workspace.state.activeId = b!.id
  workspace.state.phone = false
  tabs[1]!.editor.change('changed')
  await closeTab(workspace, b!.id)
  expect([questions.length, workspace.state.tabs.length]).toEqual([1, 3])
  await closeTab(workspace, b!.id)
  expect(workspace.state.activeId).toBe(c!.id)
  await closeTab(workspace, c!.id)
  expect(workspace.state.activeId).toBe(a!.id)
  await closeTab(workspace, a!.id)
  expect([workspace.state.activeId, questions.length]).toEqual([HOME, 2])
})

test('whoever saves before closing keeps the document open until it is saved, and its editor knows', async () => {
  // The test keeps hold of the options object and deletes the status later, which turns a host
  // that cancels into one that saves. The first attempt must leave the tab open and the editor
  // dirty, the second must close it and tell the editor.
  const host: { status?: string } = { status: 'cancelled' }
  const { workspace, openText } = setUp({ host, answers: ['main', 'main'] })
  const { tab, editor } = await openText('a.txt', 'one', { sourceRef })
  workspace.state.phone = false
  editor.change('two')
  await closeTab(workspace, tab.id)
  expect([workspace.state.tabs.length, editor.exposed.isDirty()]).toEqual([1, true])
  delete host.status
  editor.change('three')
  await closeTab(workspace, tab.id)
  expect([workspace.state.tabs.length, editor.exposed.isDirty()]).toEqual([0, false])
})

test('an untouched draft is not written again, and opens only once', async () => {
  const { workspace, openText } = setUp()
  const { tab } = await openText('a.txt', 'one')
  await vi.waitFor(async () => expect(await drafts()).toEqual({ 'a.txt': 'one' }))
  await closeTab(workspace, tab.id)
  const [record] = await listDrafts()
  await openDraft(workspace, record!)
  const again = mountEditor(workspace, activeTab(workspace)!)
  // Nothing was changed since the draft was opened, so flushing has no reason to ask the editor
  // for bytes, and the count stays at 0. Opening the record again only brings its tab forward.
  await flushDrafts(workspace)
  workspace.state.activeId = HOME
  await openDraft(workspace, record!)
  expect([workspace.state.tabs.length, workspace.state.activeId !== HOME, again.exports]).toEqual([1, true, 0])
})

test('a file that the system passes in again is the open document, until somebody else has changed it', async () => {
  // Four separate deliveries, of which the first three have equal bytes. Pass 1 finds the open
  // tab, pass 2 comes after closing and takes up the same draft identifier, and pass 3 has other
  // content under the same name, so it gets a second tab.
  const documents = Object.fromEntries(
    ['one', 'one', 'one', 'two'].map((text, id) => [id, new TextEncoder().encode(text)]),
  )
  const { workspace } = setUp({ host: { documents } })
  const pass = async (id: number) => {
    const message = { type: 'open-document', id: `${id}`, fileName: 'a.txt', size: 3, source: sourceRef }
    await openFiles(workspace, [(await receiveOpenDocument(JSON.stringify(message)))!])
    return workspace.state.tabs.length
  }
  expect(await pass(0)).toBe(1)
  const tab = activeTab(workspace)!
  await mountEditor(workspace, tab).ready
  workspace.state.activeId = HOME
  expect([await pass(1), activeTab(workspace)]).toEqual([1, tab])
  await vi.waitFor(async () => expect(await drafts()).toEqual({ 'a.txt': 'one' }))
  await closeTab(workspace, tab.id)
  expect([await pass(2), activeTab(workspace)!.autosaveId]).toEqual([1, tab.autosaveId])
  expect(await pass(3)).toBe(2)
})

test('new documents get names of their own', async () => {
  const { workspace } = setUp()
  const left = { documentId: 'a', format: 'text', revision: 1, createdAt: '', blob: new Blob() }
  // The start page may still be reading what is there.
  workspace.listing = new Promise((resolve) => setTimeout(resolve, 50)).then(() => {
    workspace.state.keptWork = [{ ...left, fileName: '文本.txt' }]
  })
  // Asked for while the list of kept work is still 50 ms away. Choosing a name without waiting for
  // `listing` would give `文本.txt`, which belongs to that kept work; hence the count starts at 2.
  await createNewDocument(workspace, 'text')
  await createNewDocument(workspace, 'text')
  expect(workspace.state.tabs.map(({ fileName, mobileMode }) => [fileName, mobileMode])).toEqual([
    ['文本 2.txt', 'editing'],
    ['文本 3.txt', 'editing'],
  ])
})

test('a new document waits for what is being opened, and a second press makes no other one', async () => {
  const { workspace } = setUp()
  const create = () => createNewDocument(workspace, 'text')
  await Promise.all([openFiles(workspace, [new File(['a'], 'a.txt')]), create(), create()])
  expect(workspace.state.tabs.map(({ fileName }) => fileName)).toEqual(['a.txt', '文本.txt'])
})

test('a document that can’t be opened keeps no keys from others', async () => {
  const { workspace } = setUp()
  const field = document.body.appendChild(document.createElement('input'))
  // No loader exists for `docx`, so creating fails. Keys pressed meanwhile may be held back for
  // the coming document, but that must end with the failure: the field that gets the focus
  // afterwards receives "Tea" in full.
  const creating = createNewDocument(workspace, 'docx')
  await userEvent.keyboard('Coffee')
  await creating
  field.focus()
  await userEvent.keyboard('Tea')
  expect([workspace.state.tabs, field.value]).toEqual([[], 'Tea'])
  field.remove()
})

test('files that come while others are being opened wait, and a bad one stops nobody', async () => {
  const { workspace } = setUp()
  const files = (...names: string[]) => names.map((name) => new File([name], name))
  // Three calls start together, and the tabs come in the order of the calls. The files that no
  // loader takes are skipped, and the message names only `worse.docx`, as the last call speaks
  // last.
  await Promise.all([
    openFiles(workspace, files('a.txt', 'bad.xlsx', 'b.txt')),
    openFiles(workspace, files('c.txt')),
    openFiles(workspace, files('Makefile', 'worse.docx')),
  ])
  expect(workspace.state.tabs.map(({ fileName }) => fileName)).toEqual(['a.txt', 'b.txt', 'c.txt', 'Makefile'])
  expect(workspace.state.message).toEqual({ key: 'open.someFailed', parameters: { names: 'worse.docx' } })
})

test('whoever begins to work while more files are being opened stays there', async () => {
  const { workspace } = setUp()
  const press = (count: number) => count === 2 && dispatchEvent(new KeyboardEvent('keydown', { key: 'a' }))
  // A synchronous watcher presses the key at the very moment the second tab appears, before the
  // third file is opened. A delayed one could come after the last file, when there is nothing left
  // to interrupt.
  const stop = watch(() => workspace.state.tabs.length, press, { flush: 'sync' })
  await openFiles(
    workspace,
    ['a.txt', 'b.txt', 'c.txt'].map((name) => new File([name], name)),
  )
  stop()
  expect([activeTab(workspace)?.fileName, workspace.state.tabs.length]).toEqual(['a.txt', 3])
})

test('a file of a known kind that a converter won’t take is refused, what it leaves out of others is told by name', async () => {
  const { workspace } = setUp()
  const endpoint = { extensions: ['gif'], mimeTypes: ['image/gif'] }
  const size = async (input: ConversionInput) => (input.kind === 'bytes' ? input.blob.size : 0)
  workspace.registry.engine.conversions.register({
    manifest: {
      id: 'gif-to-text',
      label: 'GIF as text',
      source: { ...endpoint, format: 'gif' },
      target: { format: 'text', extensions: ['txt'], mimeTypes: ['text/plain'] },
      accepts: 'bytes',
      environment: 'dom',
      lossiness: 'lossy',
    },
    // Accepts up to 4096 bytes, so 4097 are just too many and the test needs no huge file. The
    // message still speaks of 128 MB, because its text follows the error's code and not this
    // limit.
    canConvert: async (input) => (await size(input)) <= 4096,
    convert: async (input, { onLoss }) => {
      if ((await size(input)) > 4096) throw Object.assign(new RangeError('Too large'), { code: 'pictureTooLarge' })
      onLoss?.('Pages after the first were left out (2)')
      return new Blob(['a'])
    },
  })
  await openFiles(workspace, [new File([new Uint8Array(4097)], 'picture')])
  expect(workspace.state.message).toEqual({ text: 'picture: 图片超过 128 MB，无法打开。' })
  // None of the three fails. `one` and `two` have no ending and go through the converter, which
  // reports a loss for each; `b.txt` is a text already and must not be listed among them.
  await openFiles(
    workspace,
    ['one', 'two', 'b.txt'].map((name) => new File([new Uint8Array(name === 'b.txt' ? 0 : 3)], name)),
  )
  const losses = ['one', 'two'].map((name) => `${name}: 第一页之后的页面已省略 (2)`).join('; ')
  expect(workspace.state.message).toEqual({ key: 'open.losses', parameters: { losses } })
  await openFiles(workspace, [new File(['two'], 'two'), new File([new Uint8Array(4097)], 'picture')])
  const parameters = { names: 'picture', losses: 'two: 第一页之后的页面已省略 (2)' }
  expect(workspace.state.message).toEqual({ key: 'open.someFailedOrLost', parameters })
})

test('pictures that were opened behind others are seen in the recent list, too', async () => {
  const { workspace, openText } = setUp()
  const { tab } = await openText('pier.txt', 'a')
  await openText('ship.txt', 'b')
  const surface = document.body.appendChild(document.createElement('div'))
  surface.className = 'harmony-documents__surface'
  surface.dataset.documentId = tab.id
  // A tab behind others isn't displayed, so its picture has no size on the screen. The preview has
  // to come from the image's own source all the same.
  surface.style.display = 'none'
  const canvas = Object.assign(document.createElement('canvas'), { width: 4, height: 4 })
  surface.innerHTML = `<img data-preview="picture" src="${canvas.toDataURL()}">`
  Object.assign(tab, { format: 'image' })
  await refreshPreview(workspace, tab)
  await expect.poll(() => tab.preview, { timeout: 10_000 }).toMatch(/^data:image/)
  surface.remove()
})

test('that there is no connection is said until there is one', () => {
  const { workspace } = setUp()
  vi.stubGlobal('navigator', { onLine: false })
  const failure = new TypeError('Failed to fetch dynamically imported module: picker.js')
  reportError(workspace, failure)
  expect(workspace.state.message).toMatchObject({ text: expect.stringContaining('网络') })
  // The message isn't tied to a click or a timer: the return of the connection takes it away, so
  // it doesn't go on claiming something that is over.
  dispatchEvent(new Event('online'))
  expect(workspace.state.message).toBeUndefined()
})

test('a file that an editor opens waits its turn like any other, and comes as it is', async () => {
  const { workspace } = setUp()
  const [first, second] = [new File(['1'], 'a.txt'), new File(['2'], 'b.txt')]
  const open = (blob: Blob, fileName: string) => handleEditorDelivery(workspace, { blob, fileName, intent: 'open' })
  await Promise.all([open(first, 'a.txt'), open(second, 'c.txt')])
  expect(workspace.state.tabs.map(({ fileName }) => fileName)).toEqual(['a.txt', 'c.txt'])
  // The file itself may change on the disk.
  const { source } = workspace.state.tabs[0]!
  // The tab must not hold the file object it was given but a copy of the bytes, read while
  // opening. The name comes from the request: the second file is called `b.txt` and opens as
  // `c.txt`.
  expect([source === first, await source!.text()]).toEqual([false, '1'])
  expect(workspace.state).toMatchObject({ opening: false, progress: undefined })
})

test('the assistant’s commands are done and logged', async () => {
  const { workspace, openText } = setUp()
  // The given fields go over the defaults, so an empty object is the command to go home.
  const run = (command: object) =>
    runAssistantIntent(workspace, { type: 'assistant-command', source: 'harmonyos', command: 'home', ...command })
  await run({ command: 'set-mode', mode: 'editing' })
  expect(workspace.state.activity[0]).toMatchObject({
    status: 'error',
    title: '小艺切换编辑模式',
    detail: '当前没有打开的文档。',
  })
  const { tab, editor } = await openText('a.txt', 'one')
  await run({ command: 'set-mode', mode: 'editing' })
  expect(tab.mobileMode).toBe('editing')
  editor.change('two')
  await run({ command: 'set-mode', mode: 'reading' })
  // Returning to reading writes the draft before the command counts as done, so "two" is already
  // there without any waiting. The log has its newest entry first, which puts the early failure
  // last.
  expect([tab.mobileMode, await drafts()]).toEqual(['reading', { 'a.txt': 'two' }])
  await run({})
  expect(workspace.state.activeId).toBe(HOME)
  expect(workspace.state.activity.map(({ status }) => status)).toEqual(['ok', 'ok', 'ok', 'error'])
})

test('notebooks are written on the phone’s notes screen', async () => {
  const { workspace, host } = setUp({ host: { later: true } })
  await openDocument(workspace, 'notes', 'n.vornpad', new Blob(['ink']), {
    autosaveId: 'note-1',
    mobileMode: 'editing',
  })
  // No tab appears, since the notes screen is an editor of its own. What it gives back, "ink!"
  // instead of "ink", has to be in the store, and the acknowledgement is the last call made to the
  // host.
  expect([workspace.state.tabs, await drafts()]).toEqual([[], { 'n.vornpad': 'ink!' }])
  expect(host.calls.slice(-2)).toEqual(['editNativeNotes t1 note-1 false', 'ackNativeNotes note-1 d1'])
})

test('documents get windows of their own where the host has them', async () => {
  const home = setUp({ host: { session: 'home-main' } })
  await openDocument(home.workspace, 'text', 'a.txt', new Blob(['one']), { favorite: true })
  expect(home.workspace.state.tabs).toEqual([])
  // Cuts off "openNativeTab" and the blank behind it, 14 characters, and leaves the JSON. Its `id`
  // becomes the session of the second workspace, which plays the new window and has to find the
  // document there along with its star.
  const { id } = JSON.parse(home.host.calls.find((call) => call.startsWith('openNativeTab'))!.slice(14)) as {
    id: string
  }

  const { workspace, host } = setUp({ host: { session: id }, answers: [null, 'other'] })
  const stop = startNativeTabSession(workspace, () => {})
  await vi.waitFor(() => expect(workspace.state.tabs).toMatchObject([{ fileName: 'a.txt', favorite: true }]))
  const editor = mountEditor(workspace, workspace.state.tabs[0]!)
  const answer = async (request: string) => {
    host.tabCommands.push(JSON.stringify({ action: 'can-close', request }))
    await vi.waitFor(() => expect(host.calls.join('\n')).toContain(`respondNativeTab ${request}`))
    return host.calls.find((call) => call.startsWith(`respondNativeTab ${request}`))
  }
  expect(await answer('q1')).toBe('respondNativeTab q1 true')
  editor.change('two')
  // The first question is declined, which keeps the window; the second is answered with "other",
  // which lets it go. After that a running operation alone is enough to refuse, without any
  // question.
  expect([await answer('q2'), await answer('q3')]).toEqual(['respondNativeTab q2 false', 'respondNativeTab q3 true'])
  workspace.state.operation = new AbortController()
  expect(await answer('q4')).toBe('respondNativeTab q4 false')
  stop()
  // Two reports for the whole session: one when the document is ready and one when it becomes
  // dirty. The four requests to close add none, as they change nothing about the title or the
  // state.
  expect(host.calls.filter((call) => call.startsWith('publishNativeTab'))).toEqual([
    'publishNativeTab {"title":"a.txt","dirty":false,"ready":true}',
    'publishNativeTab {"title":"a.txt","dirty":true,"ready":true}',
  ])
})

test.each([
  ['the same work', false],
  ['earlier work', true],
])('a draft that is written after the snapshot of %s has all of it', async (_, hasMore) => {
  const { workspace, openText } = setUp()
  workspace.state.phone = false
  const { tab, editor } = await openText('plan.txt', 'one')
  editor.change('two')
  const snapshot = { documentId: 'plan.txt', format: 'text', revision: editor.revision, blob: new Blob(['two']) }
  await recoveryStoreOf(workspace, tab.id)!.put({ ...snapshot, createdAt: new Date().toISOString() })
  if (hasMore) editor.change('three')
  await saveDraftNow(workspace, tab)
  // The snapshot was put in the store before the draft. Writing the draft must stamp it with the
  // draft's content tag and mark it as contained, also when the draft has gone on to "three", so
  // that it isn't offered as lost work later.
  const noted = { draftEtag: await contentTag(new Blob([hasMore ? 'three' : 'two'])), isInDraft: true }
  await vi.waitFor(async () => expect(await new RecoveryStore().get('plan.txt', 'text')).toMatchObject(noted))
  // `afterEach` clears drafts only. Work in this store has to be deleted by the test that put it
  // there, or later tests would find it as left by a crash.
  await new RecoveryStore().delete('plan.txt', 'text')
})

test('work on notes that were saved as another kind of file is offered where these are opened', async () => {
  const { workspace } = setUp()
  const store = new RecoveryStore()
  const blob = new Blob(['ink'], { type: 'application/vnd.vornix.notebook+zip' })
  const listed = { id: '1', format: 'notes', fileName: 'plan.vornpad', blob, savedAt: 1, isDraft: false }
  workspace.state.records = [{ ...listed, favorite: false }]
  const kept = { documentId: 'plan.xopp', format: 'notes', revision: 1, createdAt: new Date().toISOString(), blob }
  // The names differ, `plan.xopp` and `plan.vornpad`, so the tag of the equal bytes is what links
  // the work to the record. It then marks that record instead of standing alone, and is stored
  // under the record's name.
  await store.put({ ...kept, draftEtag: (await contentTag(blob))! })
  await refreshKeptWork(workspace)
  expect([workspace.state.keptWork, workspace.state.recordsWithKeptWork.has('1')]).toEqual([[], true])
  expect(await store.get('plan.vornpad', 'notes')).toMatchObject({ fileName: 'plan.vornpad' })
  await store.delete('plan.vornpad', 'notes')
})

test('what a crash left stands on the start page, unless the recent list has the document', async () => {
  const { workspace } = setUp({ answers: [true] })
  const store = new RecoveryStore()
  const createdAt = new Date().toISOString()
  for (const fileName of ['left.txt', 'listed.txt']) {
    await store.put({ documentId: fileName, format: 'text', revision: 1, createdAt, blob: new Blob(['…']), fileName })
  }
  const listed = { id: '1', format: 'text', fileName: 'listed.txt', blob: new Blob(), savedAt: 1, isDraft: false }
  // Four records share one name and differ in content. Work with a tag goes to the record with
  // these bytes: `File 1` by `etag`, `File 2` by `draftEtag`. The work without a tag falls to the
  // record saved last, 4, and record 3 gets none.
  workspace.state.records = [1, 2, 3, 4].map((savedAt) => {
    return { ...listed, id: `${savedAt}`, savedAt, favorite: false, blob: new Blob([`File ${savedAt}`]) }
  })
  const second = { documentId: 'listed.txt #2', fileName: 'listed.txt', etag: await contentTag(new Blob(['File 1'])) }
  await store.put({ ...second, format: 'text', revision: 1, createdAt, blob: new Blob(['…']) })
  // Saved since it was opened, it is known by its draft only.
  const third = {
    documentId: 'listed.txt #3',
    fileName: 'listed.txt',
    draftEtag: await contentTag(new Blob(['File 2'])),
  }
  await store.put({ ...third, format: 'text', revision: 1, createdAt, blob: new Blob(['…']) })
  // Begun in another window, it was never saved, and has nothing to do with a file that got the same name here.
  const begun = { documentId: 'listed.txt #4', fileName: 'listed.txt', etag: NEW_DOCUMENT }
  await store.put({ ...begun, format: 'text', revision: 1, createdAt, blob: new Blob(['…']) })
  const shown = () => workspace.state.keptWork.map(({ fileName }) => fileName)
  await refreshKeptWork(workspace)
  // The second name belongs to the work begun as a new document. Its tag says that it never was in
  // a file, so it stands by itself although four records are called the same.
  expect(shown()).toEqual(['left.txt', 'listed.txt'])
  await store.delete(begun.documentId, 'text')
  const entries = recentEntries(workspace.state, workspace.appFormats)
  // What was changed last comes first, also if it was saved long before.
  expect(entries.map(({ id, hasKeptWork }) => [id, hasKeptWork])).toEqual([
    ['1', true],
    ['2', true],
    ['4', true],
    ['3', false],
  ])
  const open = { autosaveId: '3', fileName: 'listed.txt', dirty: true } as DocumentTab
  // Record 3 had no kept work, but now it is open and changed on the desktop. That has to mark it
  // as well, so that the list doesn't present its older draft as the latest state.
  const atWork = recentEntries({ ...workspace.state, tabs: [open], phone: false }, workspace.appFormats)
  expect(atWork.every(({ hasKeptWork }) => hasKeptWork)).toBe(true)
  const [left] = workspace.state.keptWork
  await restoreKeptWork(workspace, left!)
  expect(activeTab(workspace)?.fileName).toBe('left.txt')
  await discardKeptWork(workspace, left!)
  expect(shown()).toEqual([])
  // A window that lists it still must not open an empty document for it.
  await restoreKeptWork(workspace, left!)
  // The work was discarded, so restoring it from an outdated list finds nothing. The one tab is
  // still the document restored before, and a message says that the work is elsewhere.
  expect([workspace.state.tabs.length, workspace.state.message]).toMatchObject([1, { key: 'kept.isElsewhere' }])
  await store.delete('listed.txt', 'text')
  await store.delete(second.documentId, 'text')
  await store.delete(third.documentId, 'text')
})
