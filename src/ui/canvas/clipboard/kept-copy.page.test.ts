import { afterEach, expect, test, vi } from 'vitest'
import { readDataTransfer, writeClipboardContentToTransfer } from './event-data'
import { readSystemClipboard, writeSystemClipboard } from './system-clipboard'
import { withLostFormats } from './written-copy'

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

test('what the system keeps from a page comes from the page of the copy', async () => {
  const html = '<p data-vornhall-copy="7">ship</p>'
  const found = { plainText: 'ship', html, custom: {}, images: [], readStatus: 'success' as const }
  const other = new BroadcastChannel('vornhall-copy')
  other.addEventListener('message', ({ data }) => {
    other.postMessage({ found: data.asked, formats: [{ mime: 'a/ship', payload: '1' }] })
  })
  expect(await withLostFormats(found, ['a/ship', 'a/boat'])).toEqual({ ...found, custom: { 'a/ship': '1' } })
  other.close()
  expect(await withLostFormats(found, ['a/ship'])).toEqual(found)
  writeClipboardContentToTransfer(new DataTransfer(), { ...found, customFormats: [{ mime: 'a/ship', payload: '2' }] })
  expect(await withLostFormats(found, ['a/ship'])).toEqual({ ...found, custom: { 'a/ship': '2' } })
})
