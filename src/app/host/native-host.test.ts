/*
 * Drives the code that talks to the native shell against a simulated host, which is stubbed in as
 * a global and logs its calls. Most cases run twice, with plain answers and with promises, since
 * the bridge may give either. A host can be told to refuse, throw, fall silent or lack a method.
 * The tests then look at three things: what the caller gets, which calls were made in which order,
 * and whether a transfer was left open on the host.
 */
import { afterEach, describe, expect, test, vi } from 'vitest'
import { decodeImageNatively, type NativeHost, nativeHost } from '@/core/host'
import { parseAssistantCommand } from './assistant-command'
import { nativeServices } from './client-services'
import { deliverFile, shareFiles } from './file-delivery'
import { saveNativeNotes } from './native-notes'
import { receiveOpenDocument, sourceRefOf } from './opened-document'
import { createTestHost, type TestHostOptions } from './test-host.fixture'

/**
 * The size at which files are cut for the bridge: the table below expects SLICE bytes in one call
 * and SLICE + 1 bytes in two.
 */
const SLICE = 196_608

/**
 * Each call replaces the host installed before, so one test can go through several hosts, each
 * with its own log and with ids that start again at `t1`.
 */
function install(options?: TestHostOptions) {
  const host = createTestHost(options)
  vi.stubGlobal('selkaHarmonyHost', host.bridge)
  return host
}

// Fake timers left on would stall the later tests that wait for real time.
afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

/** Comparing large arrays element by element takes seconds. */
const text = (bytes: Uint8Array | undefined) => bytes && Buffer.from(bytes).toString('base64')
const contentOf = async (blob: Blob) => text(new Uint8Array(await blob.arrayBuffer()))

/**
 * The array keeps each value modulo 256: index 37 gives 259, which is stored as 3.
 */
const content = new Uint8Array(SLICE * 3).map((_, index) => index * 7)
const file = (size: number) => new Blob([content.subarray(0, size)])
const source = { name: 'old.txt', writable: true, token: 7 }
const old = { 'old.txt': new Uint8Array([1, 2, 3]) }

describe.each([false, true])('answers through promises: %s', (later) => {
  test.each([
    [0, []],
    [SLICE, [SLICE]],
    [SLICE + 1, [SLICE, 1]],
  ])('a file of %i bytes goes in slices', async (size, slices) => {
    const host = install({ later })
    expect(await deliverFile(file(size), 'new.txt')).toMatchObject({ status: 'saved', source: { name: 'new.txt' } })
    // An empty file has no chunk call between begin and finish. The `null` is the source that
    // wasn't given, as JSON.
    expect(host.calls).toEqual([
      'beginSave new.txt',
      ...slices.map((length) => `appendSaveChunk t1 ${length}`),
      'finishFileOperation t1 export null',
      'takeFileResult t1',
    ])
    // Compared to a boolean, so that a mismatch doesn't print hundreds of thousands of characters.
    expect(text(host.files.get('new.txt')) === (await contentOf(file(size)))).toBe(true)
  })

  test('a save goes over the document’s own file and tells its new reference', async () => {
    const host = install({ later, files: old })
    // The name passed along differs from the source's on purpose: the file to write over is found
    // by the source, and `shown.txt` must not decide it.
    const result = await deliverFile(file(5), 'shown.txt', 'save', { source })
    expect(result).toMatchObject({ status: 'saved', source: { name: 'old.txt' } })
    expect(host.calls).toContain(`finishFileOperation t1 save ${JSON.stringify(source)}`)
    expect(host.files.get('old.txt')).toHaveLength(5)
  })

  // A refusal is reported in the app's own words, while an error thrown by the host comes through
  // unchanged. The chunk faults strike at the second call, when one slice has already gone over.
  test.each<[NonNullable<TestHostOptions['fault']>, string]>([
    [{ method: 'beginSave', kind: 'refuse' }, '无法准备文件操作。'],
    [{ method: 'beginSave', kind: 'throw' }, 'beginSave failed'],
    [{ method: 'appendSaveChunk', call: 2, kind: 'refuse' }, '文件传输失败，请重试。'],
    [{ method: 'appendSaveChunk', call: 2, kind: 'throw' }, 'appendSaveChunk failed'],
    [{ method: 'finishFileOperation', kind: 'throw' }, 'finishFileOperation failed'],
    [{ method: 'takeFileResult', kind: 'throw' }, 'takeFileResult failed'],
  ])('a host that fails at %o leaves the old file whole', async (fault, message) => {
    // Without `takeFileResult`, the answer of `finishFileOperation` is itself the result. The
    // method stays only where it is the one to fail.
    const host = install({
      later,
      fault,
      files: old,
      lacks: fault.method === 'takeFileResult' ? [] : ['takeFileResult'],
    })
    await expect(deliverFile(file(SLICE * 3), 'old.txt', 'save', { source })).rejects.toThrow(message)
    // Every transfer that got an id has been aborted. Where `beginSave` itself failed there was
    // none to abort.
    expect(host.open()).toBe(0)
    // When `takeFileResult` fails, the finishing call has already gone through, so the old content
    // can't be expected any more.
    if (fault.method !== 'takeFileResult') expect(host.files.get('old.txt')).toEqual(old['old.txt'])
  })

  test.each<keyof NativeHost>(['beginSave', 'appendSaveChunk', 'finishFileOperation', 'takeFileResult'])(
    'the person can give up on a host that falls silent in %s',
    async (method) => {
      // A silent method gives no answer, so the abort signal is what ends the wait.
      const host = install({ later, files: old, fault: { method, kind: 'silent' } })
      const giveUp = new AbortController()
      const delivery = deliverFile(file(SLICE * 2), 'old.txt', 'save', { source, signal: giveUp.signal })
      setTimeout(() => giveUp.abort(), 20)
      await expect(delivery).rejects.toMatchObject({ name: 'AbortError' })
      // A silent `beginSave` gave no id, and without one there is nothing to abort.
      if (method !== 'beginSave') expect(host.calls.at(-1)).toBe('abortSave t1')
      if (method !== 'takeFileResult') expect(host.files.get('old.txt')).toEqual(old['old.txt'])
    },
  )

  test('several files are shared at once, or none', async () => {
    const files = ['a', 'b', 'c'].map((fileName) => ({ blob: file(3), fileName }))
    const host = install({ later })
    expect(await shareFiles(files)).toEqual({ status: 'shared' })
    expect(host.calls).toContain('finishShareFiles ["t1","t2","t3"]')
    const failing = install({ later, fault: { method: 'appendSaveChunk', call: 2, kind: 'refuse' } })
    await expect(shareFiles(files)).rejects.toThrow('分享文件传输失败。')
    // Each file fits in one chunk, so the second chunk call belongs to `b`. By then `a` and `b`
    // have begun and are both dropped; `c` was not begun.
    expect(failing.calls.slice(-2)).toEqual(['abortSave t1', 'abortSave t2'])
    const single = install({ later })
    // A single file takes the way of `deliverFile`, with the intent `share`, and not that of
    // `finishShareFiles`.
    await shareFiles(files.slice(0, 1))
    expect(single.calls).toContain('finishFileOperation t1 share null')
  })

  test('a document that the system passes in is read and released', async () => {
    const message = { type: 'open-document', id: 'o1', fileName: 'in.docx', size: SLICE + 5, source }
    const documents = { o1: new Uint8Array(await file(SLICE + 5).arrayBuffer()) }
    const host = install({ later, documents })
    const opened = await receiveOpenDocument(JSON.stringify(message))
    // The message names no MIME type, hence the general one.
    expect([opened!.name, opened!.type, opened!.size]).toEqual(['in.docx', 'application/octet-stream', SLICE + 5])
    expect((await contentOf(opened!)) === text(documents.o1)).toBe(true)
    expect(sourceRefOf(opened!)).toEqual(source)
    expect(host.calls.at(-1)).toBe('finishOpenDocument o1')

    // The handle is released in a `finally`, so also when the second slice is missing and the read
    // is rejected.
    const broken = install({ later, documents, fault: { method: 'readOpenDocumentChunk', call: 2, kind: 'refuse' } })
    await expect(receiveOpenDocument(JSON.stringify(message))).rejects.toThrow('系统传入的文档读取不完整。')
    expect(broken.calls.at(-1)).toBe('finishOpenDocument o1')

    const empty = install({ later })
    // A negative size is raised to 0. No slice is read then, but the handle is still released.
    expect((await receiveOpenDocument(JSON.stringify({ ...message, size: -1 })))!.size).toBe(0)
    expect(empty.calls).toEqual(['finishOpenDocument o1'])
    // No JSON, another type, and an id that isn't a string: each gives null before a host is
    // looked for.
    for (const other of ['no JSON', '{"type":"assistant-command"}', '{"type":"open-document","id":1}']) {
      expect(await receiveOpenDocument(other)).toBeNull()
    }
  })

  test('a picture is decoded on the phone, or nothing comes of it', async () => {
    const host = install({ later })
    const decoded = await decodeImageNatively(file(SLICE + 9))
    expect([decoded!.type, decoded!.size, host.open()]).toEqual(['image/jpeg', SLICE + 9, 0])
    const steps = ['beginImageDecode', 'appendImageDecodeChunk', 'finishImageDecode', 'readImageDecodeChunk'] as const
    // Whichever step fails, by refusing, throwing or being absent, the caller gets null and no
    // error.
    for (const method of steps) {
      for (const kind of ['refuse', 'throw'] as const) {
        const failing = install({ later, fault: { method, kind } })
        expect([await decodeImageNatively(file(9)), failing.open()], `${method} ${kind}`).toEqual([null, 0])
      }
      install({ later, lacks: [method] })
      expect(await decodeImageNatively(file(9))).toBeNull()
    }
  })

  test('notebooks go to the phone’s notes screen and come back', async () => {
    const host = install({ later })
    const result = await saveNativeNotes(file(4), 'n.vornpad', 'note-1', false)
    // Five bytes come back for the four sent, so the result isn't simply the notebook that was
    // handed in.
    expect([result.changed, result.blob!.size, host.open()]).toEqual([true, 5, 0])
    const failing = install({ later, fault: { method: 'editNativeNotes', kind: 'throw' } })
    await expect(saveNativeNotes(file(4), 'n.vornpad', 'note-1', false)).rejects.toThrow('editNativeNotes failed')
    // The failure reaches the caller, and the transfer begun for the notebook is dropped on the
    // way.
    expect(failing.open()).toBe(0)
  })
})

test('the answer is awaited for as long as the person decides', async () => {
  vi.useFakeTimers()
  const host = install({ undecided: 40, status: 'cancelled' })
  const delivery = deliverFile(file(1), 'a.txt')
  // The first poll comes at once, and each of the 40 empty answers is followed by a pause of 150
  // ms. The 41st poll, after 6000 ms, brings the answer.
  await vi.advanceTimersByTimeAsync(40 * 150 + 10)
  expect(await delivery).toEqual({ status: 'cancelled' })
  expect(host.calls.filter((call) => call.startsWith('takeFileResult'))).toHaveLength(41)
})

test('an older shell exports, and says that it can do no more', async () => {
  const lacks = ['finishFileOperation', 'takeFileResult', 'finishShareFiles'] as const
  install({ lacks })
  expect(await deliverFile(file(1), 'a.txt')).toEqual({ status: 'saved', destination: 'Downloads' })
  const host = install({ lacks })
  // The intent is checked before anything is sent, so the host's log stays empty.
  await expect(deliverFile(file(1), 'a.txt', 'share')).rejects.toThrow('请更新应用')
  expect(host.calls).toEqual([])
})

test('an answer that makes no sense is no success', async () => {
  // `done` is valid as text but not among the known statuses.
  install({ lacks: ['takeFileResult'], status: 'done' })
  await expect(deliverFile(file(1), 'a.txt')).rejects.toThrow('无法确认')
})

// An unknown source becomes `android` and extra fields are dropped. `toString` is a name that
// plain objects inherit, and it must not pass for a command; `null` is valid JSON without being an
// object.
test.each<[string | object, object | null]>([
  ['home', { command: 'home', source: 'android' }],
  [
    { command: 'home', mode: 'editing', source: 'pc', extra: 1 },
    { command: 'home', mode: 'editing', source: 'android' },
  ],
  [
    { command: 'new-document', format: 'docx', source: 'ios' },
    { command: 'new-document', format: 'docx', source: 'ios' },
  ],
  [{ command: 'new-document', format: 'exe' }, null],
  [{ command: 'new-document' }, null],
  [{ command: 'set-mode', mode: 'sleeping' }, null],
  [{ command: 'format-disk' }, null],
  ['toString', null],
  ['null', null],
])('assistant command %j', (message, expected) => {
  // A string goes in as it stands, an object as the JSON message that a shell would send.
  const given = typeof message === 'string' ? message : JSON.stringify({ type: 'assistant-command', ...message })
  expect(parseAssistantCommand(given, new Set(['docx']))).toEqual(
    expected && { type: 'assistant-command', ...expected },
  )
})

// Browsers expose an element with an id as a property of `window`, and several with the same id as
// a collection. The array plays the collection.
test.each([{ nodeType: 1, id: 'selkaHarmonyHost' }, [{ nodeType: 1 }, { nodeType: 1 }]])(
  'an element of a document with the shell’s name isn’t taken for it',
  (clobbering) => {
    vi.stubGlobal('selkaHarmonyHost', clobbering)
    vi.stubGlobal('vornhallServices', clobbering)
    expect([nativeHost(), nativeServices()]).toEqual([undefined, undefined])
  },
)
