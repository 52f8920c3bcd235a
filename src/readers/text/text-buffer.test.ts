/*
 * Tests the text buffer and what stands around it without a screen: the comparison of two
 * documents, the page reader and the sessions of the format plugin. The buffer tests change a text
 * through several entrances and check that the editor's document, the kernel's text and the saved
 * file agree. Others hold saves to their order and limits to their exact edges.
 */
import { Text } from '@codemirror/state'
import { describe, expect, test, vi } from 'vitest'
import type { ArtifactOpenRequest } from '@/core/artifacts'
import { changedStretch } from './changed-stretch'
import { textFormatPlugin } from './format'
import { readTextPage } from './page-reader'
import { createTextBuffer } from './text-buffer'

const documentOf = (text: string) => Text.of(text.split('\n'))

describe('the changed stretch of two documents', () => {
  // Longer than a small chunk, so the comparison must also get past long equal stretches on both
  // sides of a change.
  const long = 'x'.repeat(5000)
  test.each([
    ['one letter', 'abc', 'aXc', [1, 2, 'X']],
    ['a repeated letter', 'aa', 'aaa', [2, 2, 'a']],
    ['lines', 'a\nb\nc', 'a\nc', [2, 4, '']],
    ['nothing', `${long}\n`, `${long}\n`, undefined],
    ['far inside', `${long}a${long}`, `${long}b${long}`, [5000, 5001, 'b']],
    ['half of a surrogate pair alike', 'a😀b', 'a😁b', [1, 3, '😁']],
    ['the other half alike', 'a\ud83d\ude00b', 'a\ud83e\ude00b', [1, 3, '\ud83e\ude00']],
  ])('%s', (_, before, after, expected) => {
    // Ends are in UTF-16 units of the old text. From "aa" to "aaa" the equal start already takes
    // both letters, leaving an insertion at 2. An emoji takes two units, and a change in one half
    // covers both, from 1 to 3, lest a pair be torn.
    const change = changedStretch(documentOf(before), documentOf(after))
    expect(change && [change.from, change.to, change.insert]).toEqual(expected)
  })
})

test('editor document and kernel stay in step', async () => {
  const buffer = await createTextBuffer(new Blob(['one\r\ntwo']))
  const listener = vi.fn()
  const unsubscribe = buffer.subscribe(listener)
  expect(buffer.getDocument().toString()).toBe('one\ntwo')
  // Goes in as a whole document, but only the inserted stretch is sent to the kernel.
  buffer.setDocument(documentOf('one\n2\ntwo'))
  buffer.applyChanges([{ from: 0, to: 3, insert: 'ONE' }])
  // The first check reads the document that the buffer keeps, the next one the text in the kernel;
  // a patch applied wrongly would part them.
  expect(buffer.getDocument().toString()).toBe('ONE\n2\ntwo')
  expect(buffer.getText()).toBe('ONE\n2\ntwo')
  expect(buffer.undo()).toEqual({ from: 0, to: 3, insert: 'one' })
  expect(buffer.getDocument().toString()).toBe('one\n2\ntwo')
  // Once each for setDocument, applyChanges and undo.
  expect(listener).toHaveBeenCalledTimes(3)
  unsubscribe()
  // The inserted line takes on the \r\n of the file, though it came with a plain \n.
  expect(await (await buffer.exportFile('py')).text()).toBe('one\r\n2\r\ntwo')
  await expect(buffer.exportFile('pdf')).rejects.toThrow('Text conversion is not supported.')
  expect(() => buffer.validateChanges([{ from: 90, to: 91, insert: '' }])).toThrow(RangeError)
  buffer.close()
})

test('saves run one after the other, each with the text of its moment', async () => {
  const buffer = await createTextBuffer('a')
  buffer.setText('b')
  const saved: string[] = []
  const deliver = async (file: Blob) => {
    const text = await file.text()
    if (text === 'c') throw new Error('disk full')
    saved.push(text)
  }
  // The text is captured within the call, before anything is awaited, so this save keeps "b"
  // although "c" follows at once.
  const first = buffer.saveFile({ deliver })
  buffer.setText('c')
  const second = buffer.saveFile({ deliver })
  buffer.setText('d')
  const third = buffer.saveFile({ deliver })
  await expect(first).resolves.toBeInstanceOf(Blob)
  // "b" has been delivered, but the text already stands at "d".
  expect(buffer.isDirty()).toBe(true)
  await expect(second).rejects.toThrow('disk full')
  // The failed save before it must not hold up the queue.
  await third
  expect(saved).toEqual(['b', 'd'])
  expect(buffer.isDirty()).toBe(false)
  await expect(buffer.saveFile({ signal: AbortSignal.abort() })).rejects.toThrow(
    expect.objectContaining({ name: 'AbortError' }),
  )
})

test('limits are told apart', async () => {
  await expect(createTextBuffer('', { maxBytes: -1 })).rejects.toThrow('Invalid maxBytes.')
  // A budget of zero is valid and still admits an empty text.
  expect((await createTextBuffer('', { maxBytes: 0 })).getText()).toBe('')
  await expect(createTextBuffer(new Blob(['ab']), { maxBytes: 1 })).rejects.toThrow(
    'File exceeds the 1-byte editing budget; use paged browsing.',
  )
  // One UTF-16 unit passes the first check on length; encoded, ä takes two bytes and fails the
  // second one.
  await expect(createTextBuffer('ä', { maxBytes: 1 })).rejects.toThrow('Text exceeds the editing budget.')
  const page = (position: number, pageBytes: number) => readTextPage(new Blob(['12345678']), position, { pageBytes })
  await expect(page(0, 7)).rejects.toThrow('pageBytes must be between 8 and 1048576.')
  await expect(page(0, 1048577)).rejects.toThrow('pageBytes must be between 8 and 1048576.')
  await expect(page(9, 8)).rejects.toThrow('Invalid file position.')
  // The end of the file is a valid position and gives an empty page, while 9 lies beyond it.
  expect(await page(8, 8)).toMatchObject({ start: 8, end: 8, text: '' })
  // Reading starts at the even byte 2, but the page still begins at 3, with "4".
  expect(await page(3, 1048576)).toMatchObject({ start: 3, end: 8, text: '45678' })
})

test('a source given as text is taken as it is', async () => {
  const text = '\ufeffone word\0 and another\n'
  // Text is already decoded, so the leading U+FEFF and the zero stay. As a file, the same text
  // without its mark is judged by its bytes and refused.
  const buffer = await createTextBuffer(text)
  expect(buffer.getText()).toBe(text)
  await expect(createTextBuffer(new Blob([text.slice(1)]))).rejects.toThrow('This file is not a text file.')
})

describe('a session without a screen', () => {
  const open = (request: ArtifactOpenRequest) => textFormatPlugin.open(request, {} as never) as Promise<any>

  test('edits, undoes and exports', async () => {
    const session = await open({ source: 'a', fileName: 'a.py' })
    expect(session).toMatchObject({ format: 'text', artifactId: 'a.py', capabilities: { edit: true } })
    // Setting the same text is no change: the revision stays 0 and nothing becomes dirty.
    session.setText('a')
    expect(session.getState()).toEqual({ revision: 0, dirty: false, readonly: false })
    session.setText('b')
    expect(session.getState()).toEqual({ revision: 1, dirty: true, readonly: false })
    session.undo()
    expect(session.getText()).toBe('a')
    await expect(session.export({ format: 'md' })).rejects.toThrow('Text conversion is not supported.')
    session.close()
    // Closing twice is allowed; only later work on the session throws.
    session.close()
    expect(() => session.setText('c')).toThrow('The text session is closed.')
  })

  test('reads only where that was asked for', async () => {
    const session = await open({ source: 'a', access: 'read' })
    expect(session.capabilities.edit).toBe(false)
    expect(() => session.undo()).toThrow('The text session is read-only.')
    await expect(open({})).rejects.toThrow('A text file is required.')
  })
})
