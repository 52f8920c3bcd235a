/*
 * Plays through what becomes of unsaved work when windows crash, documents are opened again and
 * versions collide. A call of windows() makes a store and a document name of its own, so that
 * tests don't find each other's work; open() then acts as one more window with that document. Most
 * tests type, crash and open again, and look at what is offered. Snapshots go through a recovery
 * store and browser locks, which tell work that is still open from work that was left behind. So
 * type() waits until the text is stored, and crash() until locks are gone.
 */
import { mount } from '@vue/test-utils'
import { defineComponent, effectScope, h, ref, toRef } from 'vue'
import { expect, test, vi } from 'vitest'
import { chooseKeptWork, contentTag, type DocumentVersion, RecoveryStore, type VersionAdapter } from '@/core/recovery'
import { provideShownDocument } from '@/ui/base'
import '../controls/dialog/DialogPanel.vue'
import EditorPersistenceDialogs from './EditorPersistenceDialogs.vue'
import { createPersistenceWorkspace, type RecoveryUse } from './persistence-workspace'

/**
 * Tests build the document's name from this number again, so a second call of windows() within a
 * test would make them look for another document.
 */
let last = 0

/** Documents of one name that share a store, as editors in several windows do. */
function windows(versionAdapter?: VersionAdapter) {
  const store = new RecoveryStore({ databaseName: `persistence-test-${++last}` })
  const documentId = `book-${last}.xlsx`
  // A ref, because the workspace watches this and has to notice a change while the document is
  // open.
  const isEnabled = ref<RecoveryUse>(true)
  return {
    store,
    isEnabled,
    /** Without a source it is a new document. */
    async open(source: string | null = 'a file', load = async () => {}) {
      // A file is recognised by its content: the same words opened twice count as the same file,
      // other words as another one.
      const file = source === null ? undefined : new Blob([source])
      const state = { text: 'as saved', dirty: false, isShared: false, isAlone: false, revision: 0 }
      const editor = {
        ...state,
        errors: [] as Error[],
        copies: [] as Blob[],
        wasAsked: false,
        wasReturning: false,
        refusal: undefined as Error | undefined,
      }
      const artifact = {
        format: 'xlsx',
        documentId,
        // Getters, because tests change the editor long after the workspace was made, and it has
        // to see the present values.
        get revision() {
          return editor.revision
        },
        get dirty() {
          return editor.dirty
        },
        exportSnapshot: () => new Blob([editor.text]),
        async openSnapshot(blob: Blob) {
          // Noted while the snapshot comes in, because isReturning is false again by the time a
          // test could look.
          editor.wasAsked = workspace.isAsking.value
          editor.wasReturning = workspace.isReturning.value
          if (editor.refusal) throw editor.refusal
          editor.text = await blob.text()
          // Restored work is in no saved file yet.
          editor.dirty = true
        },
      }
      // The scope owns the watchers and the clean-up of the workspace, so that stopping it ends
      // this window alone.
      const scope = effectScope()
      const workspace = scope.run(() =>
        createPersistenceWorkspace({
          artifact,
          versionAdapter: () => versionAdapter,
          recoveryStore: () => store,
          recoveryEnabled: () => isEnabled.value,
          recovery: { debounceMs: 0 },
          fileName: () => documentId,
          isShared: () => editor.isShared,
          canOpenBeside: () => !editor.isAlone,
          source: () => file,
          onError: (error) => editor.errors.push(error),
          onOpenCopy: (copy) => editor.copies.push(copy),
        }),
      )!
      // The search for kept work begins before the file is loaded; documentOpened takes over its
      // result.
      workspace.documentOpening()
      await load()
      // Not awaited yet: if the search is done by now, the offer has to be there before the call
      // returns.
      const opened = workspace.documentOpened()
      const isAskedAtOnce = workspace.recoveryRecord.value !== undefined
      await opened
      const offered = async () => workspace.recoveryRecord.value?.blob.text()
      async function type(text: string) {
        Object.assign(editor, { text, dirty: true, revision: editor.revision + 1 })
        workspace.documentChanged()
        await vi.waitFor(async () => {
          // When the first place is held by another window or by kept work, a snapshot goes to a
          // numbered one. The text may be in whichever of these was free.
          const kept = [1, 2, 3].map((place) => (place === 1 ? documentId : `${documentId} #${place}`))
          const records = await Promise.all(kept.map((id) => store.get(id, 'xlsx')))
          const texts = records.flatMap((record) => (record ? [record.blob.text()] : []))
          expect(await Promise.all(texts)).toContain(text)
        })
      }
      /** The browser takes a moment to let go of what the window held. */
      async function crash() {
        const names = async () => (await navigator.locks.query()).held!.filter(({ name }) => name!.includes(documentId))
        // Other windows of the test may hold locks on the same document, so crash() waits for
        // fewer locks, not for none.
        const before = (await names()).length
        // Nothing is confirmed as saved, so the snapshot stays in the store while its place
        // becomes free.
        scope.stop()
        await vi.waitFor(async () => expect((await names()).length).toBeLessThan(before))
      }
      return { editor, workspace, isAskedAtOnce, offered, type, crash }
    },
  }
}

test('kept work is offered until it is restored and saved, or discarded', async () => {
  const { open } = windows()
  const first = await open()
  expect(await first.offered()).toBeUndefined()
  await first.type('half a sentence')
  await first.crash()

  const second = await open()
  expect(await second.offered()).toBe('half a sentence')
  // The new work is safe in its place at this point, so the message has to speak of loading, not
  // of keeping. The offer outlasts the failure and can be tried again.
  second.editor.refusal = Object.assign(new Error('No connection'), { code: 'KernelFetchError' })
  await expect(second.workspace.restoreRecovery()).rejects.toThrow()
  expect(second.workspace.recoveryError.value).toContain('A part of the editor could not be loaded')
  second.editor.refusal = undefined
  await second.workspace.restoreRecovery()
  expect([second.editor.text, await second.offered()]).toEqual(['half a sentence', undefined])
  // Restoring took the offer away, but the work is still unsaved: its place now holds what is
  // typed on top of it.
  await second.type('a sentence')
  await second.crash()

  const third = await open()
  expect(await third.offered()).toBe('a sentence')
  await third.workspace.restoreRecovery()
  // Saving removes the snapshot, so the fourth window has nothing to offer.
  await third.workspace.confirmSaved()
  await third.crash()
  expect(await (await open()).offered()).toBeUndefined()
})

test('nothing is offered of work that was undone', async () => {
  const { open, store } = windows()
  const first = await open()
  await first.type('a detour')
  // Clean again without having been saved, as after an undo. The snapshot taken before has to go.
  first.editor.dirty = false
  first.workspace.documentChanged()
  await expect.poll(() => store.get(`book-${last}.xlsx`, 'xlsx')).toBeUndefined()
  // Discarding must not end the keeping: later changes are stored as before.
  await first.type('another way')
  await first.crash()
  expect(await (await open()).offered()).toBe('another way')
})

test('work is kept from when the editor has to keep it, which may be after the document was opened', async () => {
  const { open, isEnabled } = windows()
  isEnabled.value = false
  const window = await open()
  // type() can't be used here, as it waits for a snapshot that isn't taken while recovery is off.
  Object.assign(window.editor, { text: 'kept elsewhere', dirty: true, revision: 1 })
  window.workspace.documentChanged()
  // Nothing was looked up at opening, so the workspace now searches for places and names the file
  // belatedly. Without that name the work couldn't be matched with its file later.
  isEnabled.value = true
  await window.type('changed')
  await window.crash()
  const next = await open()
  expect([await next.offered(), next.workspace.isRecoveryForeign.value]).toEqual(['changed', false])
})

test('where the host keeps each change, earlier work is offered, and no more is kept until the editor has to', async () => {
  const { open, isEnabled, store } = windows()
  const first = await open()
  await first.type('half a sentence')
  await first.crash()
  // Kept work is still searched for in this mode, but the workspace reports the document as clean
  // to the controller, so no snapshots are taken.
  isEnabled.value = 'offered'
  const { editor, workspace, offered, type } = await open()
  expect(await offered()).toBe('half a sentence')
  await workspace.restoreRecovery()
  expect(editor.text).toBe('half a sentence')
  // The host has it.
  await workspace.confirmSaved()
  workspace.documentChanged()
  // With a debounce of 0, a snapshot would have been stored well within this time.
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(await store.get(`book-${last}.xlsx`, 'xlsx')).toBeUndefined()
  // The document is still dirty, and the switch alone has to bring about a snapshot, without a
  // further change.
  isEnabled.value = true
  await vi.waitFor(async () => expect(await store.get(`book-${last}.xlsx`, 'xlsx')).toBeDefined())
  await type('a sentence')
})

test('what is done after older work was discarded is offered, too', async () => {
  const { open } = windows()
  const first = await open()
  await first.type('half a sentence')
  await first.crash()
  const second = await open()
  await second.workspace.discardRecovery()
  // The first place was held for the offered work, so this goes to a later one. The next search
  // finds the first place empty and still has to look at those behind it.
  await second.type('another sentence')
  await second.crash()
  expect(await (await open()).offered()).toBe('another sentence')
})

test('a full disk is told once, and no longer than it is full', async () => {
  const { open, store } = windows()
  const { editor, workspace, type } = await open()
  await type('kept')
  // Replaced on the store that the workspace uses, so its next snapshots fail while earlier ones
  // remain.
  const put = vi.spyOn(store, 'put').mockRejectedValue(new DOMException('Full', 'QuotaExceededError'))
  const typeInVain = async () => {
    put.mockClear()
    Object.assign(editor, { revision: editor.revision + 1 })
    workspace.documentChanged()
    // Older work makes room first.
    await vi.waitFor(() => expect(put).toHaveBeenCalledTimes(2))
    // Leaves time for the failure of the second attempt to be reported.
    await new Promise((resolve) => setTimeout(resolve, 20))
  }
  await typeInVain()
  expect(workspace.keepingError.value).toContain('no room left')
  const told = workspace.keepingError.value
  // Emptied as if people had read it. The same failure code must not bring it back.
  workspace.keepingError.value = ''
  await typeInVain()
  expect(workspace.keepingError.value).toBe('')
  // Put back to see that a snapshot that succeeds clears the message.
  workspace.keepingError.value = told
  put.mockRestore()
  await type('kept again')
  await vi.waitFor(() => expect(workspace.keepingError.value).toBe(''))
})

test('kept work is asked about where people see its document', async () => {
  const { open } = windows()
  const first = await open()
  await first.type('half a sentence')
  await first.crash()
  const { workspace } = await open()
  const tab = defineComponent({
    props: { isShown: Boolean },
    setup(props) {
      // The dialogs learn from this whether their document is the one in view.
      provideShownDocument(toRef(props, 'isShown'))
      return () => h(EditorPersistenceDialogs, { workspace })
    },
  })
  const surface = mount(tab, { attachTo: document.body })
  workspace.keepingError.value = 'No room'
  const page = () => document.body.textContent
  await vi.waitFor(() => expect(page()).not.toMatch(/Restore|No room/))
  await surface.setProps({ isShown: true })
  // The message about keeping comes before the question, which the expression checks by its order.
  await vi.waitFor(() => expect(page()).toMatch(/No room.*Restore/))
  await surface.setProps({ isShown: false })
  await vi.waitFor(() => expect(page()).not.toMatch(/Restore|No room/))
  // Hiding the document hides the question without deciding on it.
  expect(workspace.recoveryRecord.value).toBeDefined()
  surface.unmount()
})

test('kept work is found while the document loads, and offered before anybody can work in it', async () => {
  const { store, open } = windows()
  const first = await open()
  await first.type('half a sentence')
  await first.crash()
  const reading = vi.spyOn(store, 'get')
  const second = await open('a file', async () => {
    // The search reads a place once: the one with the work, the free one after it, and those
    // behind. Eight answers are a complete search here.
    await vi.waitFor(() => expect(reading.mock.settledResults.length).toBe(8))
    // What follows from the last answer.
    await new Promise((resolve) => setTimeout(resolve, 300))
  })
  // The first value was read without waiting for documentOpened, so the question can appear
  // together with the document.
  expect([second.isAskedAtOnce, await second.offered()]).toEqual([true, 'half a sentence'])
})

// The last column tells whether the work is foreign to "one file": not if it was begun there, but
// so if it was begun in a new document.
test.each([
  ['another file', 'one file', false],
  ['a new document', null, true],
])('work that was done in %s of the name is offered as such', async (_, begun, isOther) => {
  const { store, open } = windows()
  const first = await open(begun)
  await first.type('changed')
  await first.crash()
  const record = await store.get(`book-${last}.xlsx`, 'xlsx')
  // Work belongs to the file it began with and to its draft. Without isInDraft it isn't taken to
  // be complete there, so it is still offered.
  await store.put({ ...record!, draftEtag: await contentTag(new Blob(['its draft'])) })
  for (const [source, isForeign] of [
    ['one file', isOther],
    ['its draft', false],
    ['another file', true],
  ] as const) {
    const next = await open(source)
    expect([await next.offered(), next.workspace.isRecoveryForeign.value]).toEqual(['changed', isForeign])
    // Frees the place; otherwise the next round would take the work for being in use and not offer
    // it.
    await next.crash()
  }
  // Now the draft is said to hold everything. Opening it removes the kept work from the store,
  // which is why the last opening finds nothing either.
  await store.put({ ...record!, draftEtag: await contentTag(new Blob(['its draft'])), isInDraft: true })
  const draft = await open('its draft')
  expect(await draft.offered(), 'the draft has it all').toBeUndefined()
  await draft.crash()
  expect(await (await open('one file')).offered(), 'nor is it offered for another file then').toBeUndefined()
})

test('neither new work nor another window writes over what nobody decided on', async () => {
  const { open } = windows()
  const first = await open()
  await first.type('first')
  // The same file in another window: it isn't offered what is being worked on.
  const second = await open()
  expect(await second.offered()).toBeUndefined()
  await second.type('second')
  await first.crash()
  await second.crash()

  const third = await open()
  expect(await third.offered()).toBe('second')
  // Lets go of the offered places without deleting them, and new work keeps its own place.
  third.workspace.postponeRecovery()
  await third.type('third')
  await third.crash()

  const fourth = await open()
  const offers: (string | undefined)[] = []
  // A discarded offer makes way for the next older one, until none is left.
  while (await fourth.offered()) {
    offers.push(await fourth.offered())
    await fourth.workspace.discardRecovery()
  }
  expect(offers).toEqual(['third', 'second', 'first'])
  await fourth.crash()
  expect(await (await open()).offered()).toBeUndefined()
})

test('work that was chosen from what a crash left comes back without a question', async () => {
  const { store, open } = windows()
  const [first, second] = [await open(), await open()]
  await first.type('first')
  await second.type('second')
  // Both windows still hold their places, so neither work counts as left behind.
  expect(await store.listLeftBehind()).toEqual([])
  await first.crash()
  await second.crash()
  const left = await store.listLeftBehind()
  expect(await Promise.all(left.map(({ blob }) => blob.text()))).toEqual(['second', 'first'])

  // The older work is chosen, so that the choice has to win over the usual order, newest first.
  chooseKeptWork(left[1]!, left[1]!.fileName!)
  const third = await open()
  const { text, wasAsked, wasReturning } = third.editor
  expect([text, wasAsked, await third.offered()]).toEqual(['first', false, undefined])
  expect([wasReturning, third.workspace.isReturning.value]).toEqual([true, false])
  // The chosen work is held by the third window now; the other one was let go and stays available.
  expect((await store.listLeftBehind()).map(({ documentId }) => documentId)).toEqual([left[0]!.documentId])
})

// A source other than "a file" makes the kept work foreign; the first two rows use the default.
test.each([
  ['is shared by now', 'as saved'],
  ['somebody has begun to work in', 'new work'],
  ['has gone on elsewhere', 'as saved', 'a newer state'],
])('kept work comes back beside a document that %s', async (state, text, source = 'a file') => {
  const { open } = windows()
  const first = await open()
  await first.type('half a sentence')
  await first.crash()
  const { editor, workspace, offered, type } = await open(source)
  editor.isShared = state === 'is shared by now'
  if (text !== editor.text) await type(text)
  await workspace.restoreRecovery()
  expect([editor.text, await editor.copies[0]?.text(), await offered()]).toEqual([text, 'half a sentence', undefined])
  // The copy was also marked as chosen, so the next window of this name restores it at once
  // instead of asking.
  expect((await open()).editor.text).toBe('half a sentence')
})

test('where nothing opens beside a document, new work that kept work replaces is kept and offered in its turn', async () => {
  const { open, store } = windows()
  const first = await open()
  await first.type('half a sentence')
  await first.crash()
  const { editor, workspace, offered, type, crash } = await open()
  // Now onOpenCopy is no way out, and the kept work has to take the document's place.
  editor.isAlone = true
  await type('new')
  // Nothing has kept the last word yet.
  Object.assign(editor, { text: 'new work', revision: editor.revision + 1 })
  workspace.documentChanged()
  const put = vi.spyOn(store, 'put').mockRejectedValue(new DOMException('Full', 'QuotaExceededError'))
  // The new work has to be stored before it is replaced. As that fails, the document stays
  // untouched and the message is about keeping.
  await expect(workspace.restoreRecovery()).rejects.toThrow()
  expect([editor.text, workspace.recoveryError.value]).toEqual(['new work', expect.stringContaining('no room left')])
  put.mockRestore()
  await workspace.restoreRecovery()
  // The two have changed places: what stood in the document is now the offer, marked as replaced.
  expect([editor.text, await offered(), workspace.isRecoveryReplaced.value]).toEqual([
    'half a sentence',
    'new work',
    true,
  ])
  // Going back makes no further offer, or the two would replace each other without end.
  await workspace.restoreRecovery()
  expect([editor.text, await offered()]).toEqual(['new work', undefined])
  await crash()
  // The browser lets go of one place after the other.
  await vi.waitFor(async () => {
    // The second restore let go of the first place without deleting it, so both works are still
    // stored.
    const left = await store.listLeftBehind()
    expect((await Promise.all(left.map(({ blob }) => blob.text()))).toSorted()).toEqual(['half a sentence', 'new work'])
  })
})

test('a version that met a newer one is kept: over it, or beside it', async () => {
  const saved: DocumentVersion[] = []
  // The length is read before the push, so ids begin at "0"; push returns the new length, so minus
  // 1 gives the entry just added.
  const add = (documentId: string) =>
    saved[saved.push({ id: `${saved.length}`, documentId, format: 'xlsx', createdAt: `202${saved.length}-01-01` }) - 1]!
  const adapter: VersionAdapter = {
    list: async () => saved,
    load: async ({ versionId }) => new Blob([`version ${versionId}`]),
    async save({ documentId, baseVersionId }) {
      // A save must go on from the latest version. The first one passes because both sides are
      // undefined.
      if (baseVersionId !== saved.at(-1)?.id) throw Object.assign(new Error('Conflict'), { status: 409 })
      return add(documentId)
    },
  }
  const { editor, workspace } = await windows(adapter).open()
  await workspace.saveVersion('mine')
  // The workspace still goes on from "0", so its next save meets "1".
  add('by somebody else')
  await expect(workspace.saveVersion()).rejects.toThrow('newer')
  // A conflict is a question, not an error text, though onError hears of it once.
  expect([workspace.hasConflict.value, workspace.versionError.value, editor.errors.length]).toEqual([true, '', 1])
  await workspace.openRemoteAfterConflict()
  // Neither opening the newer version nor a copy changes what the next save goes on from, so the
  // base read below is still version 0.
  await workspace.saveCopyAfterConflict()
  expect(await Promise.all(editor.copies.map((copy) => copy.text()))).toEqual(['version 1', 'as saved'])
  const { version, file, base } = await workspace.readNewerVersion()
  expect([version.id, await file.text(), await base!.text()]).toEqual(['1', 'version 1', 'version 0'])
  // Takes "1" as the new base and saves over it as "2". The adapter lists oldest first, the
  // workspace newest first.
  await workspace.keepLocalAfterConflict()
  expect([workspace.hasConflict.value, workspace.versions.value.map(({ id }) => id)]).toEqual([false, ['2', '1', '0']])
})
