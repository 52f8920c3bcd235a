import { afterEach, expect, test, vi } from 'vitest'
import { readDataTransfer } from './event-data'
import { readSystemClipboard, writeSystemClipboard } from './system-clipboard'

afterEach(() => vi.restoreAllMocks())

test('a copy that the browser refuses is pasted until something else is copied', async () => {
  const refuse = () => Promise.reject(new DOMException('', 'NotAllowedError'))
  vi.spyOn(navigator.clipboard, 'write').mockImplementation(refuse)
  vi.spyOn(navigator.clipboard, 'writeText').mockImplementation(refuse)
  const content = { plainText: 'ship', customFormats: [{ mime: 'a/ship', payload: '1' }] }
  expect(await writeSystemClipboard(content)).toBe(false)
  const elsewhere = new DataTransfer()
  elsewhere.setData('text/plain', 'older')
  const found = { plainText: 'ship', custom: { 'a/ship': '1' } }
  expect(await readSystemClipboard(['a/ship'])).toMatchObject(found)
  expect(readDataTransfer(elsewhere, ['a/ship'])).toMatchObject(found)
  document.dispatchEvent(new ClipboardEvent('copy'))
  expect(readDataTransfer(elsewhere)).toMatchObject({ plainText: 'older' })
})
