/*
 * Exercises snapshots from the first change to their removal: when they are taken, what pruning
 * spares, and how full disks, lost connections and broken records are met. Most tests share one
 * `store` on the page's own IndexedDB, whose database is deleted after each of them. Where the
 * outcome depends on waiting, timers or `performance.now()` are faked, and stub stores stand in if
 * a snapshot must also finish under the fake clock. The version history at the end runs on stub
 * adapters and is checked for its error codes and for the answers it refuses.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { RecoveryController } from './recovery-controller'
import { type RecoveryRecord, RecoveryStore } from './recovery-store'
import { holdSnapshot } from './snapshot-places'
import { VersionConflictError, VersionHistoryController } from './version-history'

const databaseName = 'recovery-test'
const store = new RecoveryStore({ databaseName })

// `close` forgets the connection, so the shared `store` opens a new one in the next test. It comes
// before the deletion, which IndexedDB holds back while a connection is open.
afterEach(async () => {
  vi.useRealTimers()
  await store.close()
  await new Promise((resolve) => (indexedDB.deleteDatabase(databaseName).onsuccess = resolve))
})

/**
 * The hour sets the age by which pruning sorts, and the length of a plain ASCII text is the size
 * in bytes that it counts.
 */
const record = (documentId: string, hour: number, text: string): RecoveryRecord => ({
  documentId,
  format: 'docx',
  revision: 1,
  createdAt: `2026-01-01T${String(hour).padStart(2, '0')}:00:00.000Z`,
  blob: new Blob([text]),
})

/**
 * The object stays mutable, and the export reads `artifact.revision` when it is called, so a test
 * can change the document halfway through a snapshot.
 */
function editor(changes: { dirty?: boolean } = {}) {
  const artifact = {
    documentId: 'a',
    format: 'docx',
    revision: 1,
    dirty: true,
    exportSnapshot: vi.fn(async (): Promise<Blob> => new Blob([`revision ${artifact.revision}`])),
    openSnapshot: vi.fn(async () => {}),
    ...changes,
  }
  return artifact
}

test('unsaved work is kept until it is saved, and comes back whole', async () => {
  const artifact = editor()
  const controller = new RecoveryController({ artifact, store, debounceMs: 5, fileName: () => 'Plan.docx' })
  controller.schedule()
  // The second call clears the timer of the first, so that both changes end up in one export.
  controller.schedule()
  await vi.waitFor(() => expect(controller.getState().lastCapturedAt).toBeDefined())
  expect(artifact.exportSnapshot).toHaveBeenCalledOnce()

  // A new controller finds the record by document and format alone. That its document has no
  // changes doesn't matter to `candidate`, only to taking snapshots.
  const afterCrash = new RecoveryController({ artifact: editor({ dirty: false }), store })
  const kept = await afterCrash.candidate()
  expect([kept?.fileName, await kept?.blob.text()]).toEqual(['Plan.docx', 'revision 1'])
  await controller.confirmSaved()
  expect(await afterCrash.candidate()).toBeUndefined()
})

test('work whose data a crash has taken is refused at once', async () => {
  // Claims 5 bytes, also for its slices, but holds none. `readEnd` gets 0 bytes where it expects 5
  // and throws before the editor is handed the file.
  class LostFile extends Blob {
    override readonly size = 5
    override readonly slice = () => new LostFile()
  }
  const artifact = editor()
  const controller = new RecoveryController({ artifact, store })
  const restored = controller.restore({ ...record('a', 1, ''), blob: new LostFile() })
  await expect(restored).rejects.toMatchObject({ cause: { name: 'NotReadableError' } })
  expect(artifact.openSnapshot).not.toHaveBeenCalled()
})

test('work is kept also while somebody types without a pause', async () => {
  vi.useFakeTimers()
  const artifact = editor()
  const controller = new RecoveryController({ artifact, store })
  // Each change puts the snapshot off by 1500 ms, but no further than 4000 ms after the first. At
  // 3000 ms only 1000 are left, so it comes at 4000. The changes at 4000 and 5000 start a new wait
  // that the loop doesn't outlast.
  for (let second = 0; second < 6; second++) {
    controller.schedule()
    vi.advanceTimersByTime(1000)
  }
  expect(artifact.exportSnapshot).toHaveBeenCalledOnce()
  // Nothing in the loop lets promises go on, so the snapshot still waits for its export here.
  // Disposing aborts it before it writes to the store.
  controller.dispose()
})

test('snapshots that wait for a calm moment are no rarer than others', async () => {
  vi.useFakeTimers()
  // The cost of a snapshot is measured after this wait. If the 3000 ms counted, the next pause
  // would be 3 × 3000 = 9000 ms, and no second export would come within the 5000 ms that each
  // round lasts.
  const artifact = { ...editor(), whenCalm: () => new Promise<void>((resolve) => setTimeout(resolve, 3000)) }
  const nowhere = { put: async () => {}, get: async () => undefined, delete: async () => {}, prune: async () => {} }
  const controller = new RecoveryController({ artifact, store: nowhere })
  for (const count of [1, 2, 3]) {
    controller.schedule()
    await vi.advanceTimersByTimeAsync(5000)
    expect(artifact.exportSnapshot).toHaveBeenCalledTimes(count)
  }
  controller.dispose()
})

test('typing that leaves no room for timers is kept, too, and its first letter waits for nothing', () => {
  const artifact = editor()
  const controller = new RecoveryController({ artifact, store })
  const now = vi.spyOn(performance, 'now')
  const written: number[] = []
  // The clock starts at 60 s because `waitingSince` begins as 0: if the first change didn't set
  // it, 0 + 4000 - 60 000 would be negative and a snapshot would be taken at once. As it is, the
  // time left reaches 0 at 64 s, and `schedule` captures directly, since no timer can fire during
  // this loop.
  for (let second = 60; second < 66; second++) {
    now.mockReturnValue(second * 1000)
    controller.schedule()
    if (artifact.exportSnapshot.mock.calls.length > written.length) written.push(second)
  }
  now.mockRestore()
  expect(written).toEqual([64])
  controller.dispose()
})

test('what changes while a snapshot is taken gets one of its own', async () => {
  const artifact = editor()
  const controller = new RecoveryController({ artifact, store, debounceMs: 1 })
  // The change arrives while a snapshot is running, and a capture that starts meanwhile only joins
  // that one. The raised generation makes the controller schedule another when the first is
  // written, which is why the test has to wait after `flush`.
  artifact.exportSnapshot.mockImplementationOnce(async () => {
    artifact.revision = 2
    controller.schedule()
    return new Blob(['revision 1'])
  })
  await controller.flush()
  await vi.waitFor(async () => expect(await (await store.get('a', 'docx'))?.blob.text()).toBe('revision 2'))
})

test('nothing is kept of work that was saved while a snapshot was taken', async () => {
  const artifact = editor()
  const controller = new RecoveryController({ artifact, store, debounceMs: 1 })
  // The save deletes the record before this snapshot is written, so that deletion alone would not
  // be enough. The controller sees that `discards` has changed and deletes once more after
  // writing.
  artifact.exportSnapshot.mockImplementationOnce(async () => {
    artifact.dirty = false
    await controller.confirmSaved()
    return new Blob(['before saving'])
  })
  await controller.flush()
  expect(await store.get('a', 'docx')).toBeUndefined()
})

test('a full disk costs the oldest records, not the newest work', async () => {
  const full = Object.assign(new Error('full'), { name: 'QuotaExceededError' })
  const put = vi.spyOn(store, 'put').mockRejectedValueOnce(full)
  const prune = vi.spyOn(store, 'prune')
  const controller = new RecoveryController({ artifact: editor(), store, maxBytes: 1000 })
  await controller.flush()
  // The failed `put` leads to pruning down to half of the room, 1000 / 2 = 500, then to a second
  // `put`, and the usual pruning to 1000 follows.
  expect([put.mock.calls.length, prune.mock.calls.map(([, bytes]) => bytes)]).toEqual([2, [500, 1000]])
  expect(await store.get('a', 'docx')).toBeDefined()
})

test('a full device is asked once for each snapshot, and not filled further', async () => {
  // Only lost connections make the database repeat its work. A quota error goes straight up, so a
  // single `put` is expected.
  const put = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  await expect(store.put(record('a', 1, 'text'))).rejects.toMatchObject({ code: 'quota-exceeded' })
  expect(put).toHaveBeenCalledOnce()
  put.mockRestore()
})

test('work that found no room is kept once there is some, and people are told once', async () => {
  vi.useFakeTimers()
  const full = Object.assign(new Error('full'), { name: 'QuotaExceededError' })
  const put = vi.fn<RecoveryStore['put']>(async () => {})
  // Somebody goes on typing, and pauses, before the answer comes.
  put.mockImplementationOnce(async () => {
    controller.schedule()
    await new Promise((resolve) => setTimeout(resolve, 5000))
    throw full
  })
  for (let i = 0; i < 3; i++) put.mockRejectedValueOnce(full)
  const onError = vi.fn()
  const rest = { get: async () => undefined, delete: async () => {}, prune: async () => {} }
  const controller = new RecoveryController({ artifact: editor(), store: { put, ...rest }, onError })
  controller.schedule()
  await vi.advanceTimersByTimeAsync(60_000)
  // Each failing attempt puts twice, with pruning in between: at 1500 ms, failing at 6500, and 20
  // s later at 26 500. The fifth `put`, at 46 500 ms, succeeds. The second failure has the same
  // code as the one before it, so `onError` isn't called again.
  expect([put.mock.calls.length, onError.mock.calls.length]).toEqual([5, 1])
  expect(controller.getState()).toMatchObject({ pending: false, lastCapturedAt: expect.any(String) })
  controller.dispose()
})

test('a clock that jumps ahead costs no other work', async () => {
  await store.put({ ...record('b', 1, 'left by a crash'), createdAt: new Date().toISOString() })
  const nextYear = new Date(Date.now() + 400 * 86_400_000)
  // Pruning takes the earlier of `now()` and the page's steady clock. With the date 400 days
  // ahead, the limit of one week would remove the other document's record.
  await new RecoveryController({ artifact: editor(), store, now: () => nextYear }).flush()
  expect(await store.get('b', 'docx')).toBeDefined()
})

test('old and surplus records go, the oldest first', async () => {
  for (const [index, id] of ['a', 'b', 'c'].entries()) await store.put(record(id, index, '12345'))
  const now = Date.parse('2026-01-01T03:00:00Z')
  const left = async () => (await Promise.all(['a', 'b', 'c'].map((id) => store.get(id, 'docx')))).map(Boolean)
  // Two hours before 03:00 is 01:00: the record of 00:00 goes, and the one of exactly 01:00 stays.
  await store.prune(7_200_000, 1000, now)
  expect(await left()).toEqual([false, true, true])
  // The newest record takes 5 of the 9 bytes, and the next would bring the total to 10.
  await store.prune(7_200_000, 9, now)
  expect(await left()).toEqual([false, false, true])
})

test.each([
  ['after weeks', 1000],
  ['to more than there is room for', 5],
])('who comes back %s and first writes something else still has the work that was left behind', async (_, room) => {
  const week = 7 * 86_400_000
  await store.put(record('a', 1, 'written before the holidays'))
  // Called for its side effect: listing notes `offeredAt`, and from then on that time protects the
  // record, whatever its `createdAt` and size.
  await store.listLeftBehind()
  await store.put({ ...record('b', 1, 'new'), createdAt: new Date().toISOString() })
  await store.prune(week, room)
  expect(await (await store.get('a', 'docx'))?.blob.text()).toBe('written before the holidays')
  // One millisecond more than a week after now puts the limit past the time of the offer. The room
  // is ample here, so only age can remove the record.
  await store.prune(week, 1000, Date.now() + week + 1)
  expect(await store.get('a', 'docx')).toBeUndefined()
})

test('work that is larger than all the room, or open in another window, stays', async () => {
  for (const [index, id] of ['open elsewhere', 'old', 'newest'].entries())
    await store.put(record(id, index, '1234567890'))
  const release = await holdSnapshot({ documentId: 'open elsewhere', format: 'docx' })
  // The limit is 00:30. The open document is older but held, the newest is kept although its 10
  // bytes exceed the room of 9, and the one between is recent enough but doesn't fit.
  await store.prune(7_200_000, 9, Date.parse('2026-01-01T02:30:00Z'))
  const left = ['open elsewhere', 'old', 'newest'].map(async (id) => Boolean(await store.get(id, 'docx')))
  expect(await Promise.all(left)).toEqual([true, false, true])
  release!()
})

test('a connection that the browser closed is opened again', async () => {
  await store.put(record('a', 1, 'first'))
  const { open } = IDBFactory.prototype
  const opened = vi.spyOn(IDBFactory.prototype, 'open').mockImplementation(function (this: IDBFactory, ...all) {
    return open.apply(this, all)
  })
  const { transaction } = IDBDatabase.prototype
  // Closing a connection by `close()` fires no close event, so the store learns of it only when
  // `transaction` throws an InvalidStateError. It then forgets the connection and repeats the work
  // on a new one, the single `open` counted below.
  vi.spyOn(IDBDatabase.prototype, 'transaction').mockImplementationOnce(function (this: IDBDatabase, ...all) {
    this.close()
    return transaction.apply(this, all)
  })
  await store.put(record('a', 1, 'second'))
  expect(opened).toHaveBeenCalledOnce()
  expect(await (await store.get('a', 'docx'))?.blob.text()).toBe('second')
  vi.restoreAllMocks()
})

test('a browser that never opens its database holds nobody up, and is used once it does', async () => {
  await store.put(record('a', 1, 'first'))
  const database = await new Promise<IDBDatabase>((resolve) => {
    const opening = indexedDB.open(databaseName)
    opening.onsuccess = () => resolve(opening.result)
  })
  // Only the timers are faked, and the request is a plain object, so the test decides when the
  // browser gives up waiting and when it answers.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const request = { result: database } as IDBOpenDBRequest
  const late = new RecoveryStore({ indexedDB: { open: () => request } as unknown as IDBFactory })
  const waiting = late.get('a', 'docx')
  vi.advanceTimersByTime(10_000)
  await expect(waiting).rejects.toMatchObject({ code: 'store-failed' })
  // No time passes before this second failure: a late opening isn't forgotten, so its rejected
  // promise is used again instead of another wait of 10 s.
  await expect(late.get('a', 'docx')).rejects.toMatchObject({ code: 'store-failed' })
  // The answer still belongs to the opening that the store holds, so the connection replaces the
  // rejected promise and later work uses it.
  request.onsuccess!(new Event('success'))
  expect(await (await late.get('a', 'docx'))?.blob.text()).toBe('first')
  await late.close()
})

test('a broken record is reported once, then gone', async () => {
  // `put` doesn't check what it is given. The negative revision is noticed by `get`, which deletes
  // the row before it throws.
  await store.put({ ...record('a', 1, ''), revision: -1 })
  await expect(store.get('a', 'docx')).rejects.toMatchObject({ code: 'corrupt-record' })
  expect(await store.get('a', 'docx')).toBeUndefined()
})

const version = (id: string, hour: number) => ({
  id,
  documentId: 'a',
  format: 'docx',
  createdAt: `2026-01-01T0${hour}:00:00Z`,
})

test.each<[name: string, cause: unknown, code: string]>([
  ['a newer version', { status: 412, details: { id: '7' } }, 'conflict'],
  ['an abort with a status', { name: 'AbortError', status: 409 }, 'aborted'],
  ['no network', new TypeError('Failed to fetch'), 'offline'],
  ['no right', { status: 403 }, 'permission-denied'],
])('version history reports %s', async (_name, cause, code) => {
  const onError = vi.fn()
  const adapter = { list: vi.fn(), load: vi.fn(), save: vi.fn().mockRejectedValue(cause) }
  // The rejection is turned into a value, so that it can be compared with what `onError` was told.
  const error = await new VersionHistoryController({ artifact: editor(), adapter, onError }).save().catch((one) => one)
  expect(onError).toHaveBeenCalledWith(error)
  if (code === 'conflict') {
    expect(error).toBeInstanceOf(VersionConflictError)
    expect(error.details).toEqual({ id: '7' })
  } else expect(error.code).toBe(code)
})

test('answers of the wrong form are refused', async () => {
  const versions = [version('old', 1), version('new', 2)]
  const adapter = { list: vi.fn(), load: vi.fn(), save: vi.fn() }
  const history = new VersionHistoryController({ artifact: editor(), adapter })
  adapter.list.mockResolvedValueOnce(versions).mockResolvedValueOnce({})
  // The adapter answers with the oldest first, and the list is expected the other way round.
  expect((await history.list()).map(({ id }) => id)).toEqual(['new', 'old'])
  await expect(history.list()).rejects.toMatchObject({ code: 'invalid-response' })
  // A well-formed version of another format than the open document's must be refused as well.
  adapter.save.mockResolvedValue({ ...version('1', 1), format: 'xlsx' })
  await expect(history.save()).rejects.toMatchObject({ code: 'invalid-response' })
  adapter.load.mockResolvedValue('text')
  await expect(history.restore('1')).rejects.toMatchObject({ code: 'invalid-response' })
})
