/*
 * Runs the draft store in a page, on the browser's own IndexedDB. The tests share that one store,
 * so each has to leave it empty: listed drafts are deleted after every test, while a window
 * request, which the list leaves out, has to be deleted by the test that made it.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import type { DraftRecord } from './draft-record'
import { addDraft, deleteDraft, listDrafts, putDraft, updateDraft } from './draft-store'
import { openNativeDocumentWindow, readWindowRequest } from './document-window'
import { createTestHost } from './test-host.fixture'

const record = (id: string, text = id): DraftRecord => ({
  id,
  format: 'text',
  fileName: `${id}.txt`,
  blob: new Blob([text]),
  savedAt: 1,
  favorite: false,
  isDraft: true,
})

afterEach(async () => {
  vi.unstubAllGlobals()
  for (const { id } of await listDrafts()) await deleteDraft(id)
})

test('drafts are kept, changed and deleted', async () => {
  await putDraft(record('a'))
  await putDraft(record('a', 'newer'))
  // `a` is there already, so the answer is the stored record and `other` is dropped.
  expect(await (await addDraft(record('a', 'other'))).blob.text()).toBe('newer')
  await addDraft(record('b'))
  await updateDraft('b', { favorite: true })
  // No record has this id. The update must not create one, which the two entries below prove.
  await updateDraft('gone', { favorite: true })
  const kept = await listDrafts()
  expect(kept.map(({ id, favorite }) => [id, favorite])).toEqual([
    ['a', false],
    ['b', true],
  ])
  expect(await kept[0]!.blob.text()).toBe('newer')
})

test('drafts are kept where the database refuses files', async () => {
  const put = IDBObjectStore.prototype.put
  const refuse = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (this: IDBObjectStore, value) {
    if (Object.values(value as object).some((field) => field instanceof Blob)) {
      // The put is accepted first and its transaction then aborted, so the refusal shows after the
      // call and isn't thrown by `put`.
      const request = put.call(this, value)
      this.transaction.abort()
      return request
    }
    return put.call(this, value)
  })
  onTestFinished(() => refuse.mockRestore())
  await putDraft(record('a'))
  await addDraft(record('b'))
  // The file comes in with changed fields here, not with a whole record. Its type has to come back
  // along with its bytes.
  await updateDraft('b', { originalBlob: new Blob(['first'], { type: 'text/plain' }) })
  const [a, b] = await listDrafts()
  expect([await a!.blob.text(), await b!.blob.text(), await b!.originalBlob!.text()]).toEqual(['a', 'b', 'first'])
  expect([b!.originalBlob!.type, await (await addDraft(record('a', 'other'))).blob.text()]).toEqual(['text/plain', 'a'])
})

test('a document window finds its request, which is no draft', async () => {
  const host = createTestHost()
  vi.stubGlobal('selkaHarmonyHost', host.bridge)
  const document = { format: 'text', fileName: 'a.txt', source: new Blob(['abc'], { type: 'text/plain' }) }
  await openNativeDocumentWindow(document)
  const { id } = JSON.parse(host.calls[0]!.replace('openNativeTab ', '')) as { id: string }
  expect(await (await readWindowRequest(id))!.source!.text()).toBe('abc')
  expect(await listDrafts()).toEqual([])
  await deleteDraft(id)

  // The host refuses once the request has its id, and the request must not stay behind.
  const refusing = createTestHost({ later: true, fault: { method: 'openNativeTab', kind: 'throw' } })
  vi.stubGlobal('selkaHarmonyHost', refusing.bridge)
  await expect(openNativeDocumentWindow(document)).rejects.toThrow('openNativeTab failed')
  const refused = JSON.parse(refusing.calls[0]!.replace('openNativeTab ', '')) as { id: string }
  expect(await readWindowRequest(refused.id)).toBeUndefined()
})
