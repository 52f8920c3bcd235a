/*
 * Runs copies and pastes in a real browser to check what survives when the system's clipboard
 * refuses a copy or drops its custom formats. Refusals are played by mocks on the clipboard,
 * another page by a broadcast channel, and pastes by key presses or by reading a transfer
 * directly. The last copy is remembered by the modules under test and outlives a single test, so
 * the marks in the HTML differ from test to test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { readDataTransfer, writeClipboardContentToTransfer } from './event-data'
import { readSystemClipboard, writeSystemClipboard } from './system-clipboard'
import { withLostFormats } from './written-copy'

afterEach(() => vi.restoreAllMocks())

/**
 * Both ways of writing have to fail, or the copy would succeed by the other one and the fallback
 * would not be tried.
 */
function refuseClipboard() {
  const refuse = () => Promise.reject(new DOMException('', 'NotAllowedError'))
  vi.spyOn(navigator.clipboard, 'write').mockImplementation(refuse)
  vi.spyOn(navigator.clipboard, 'writeText').mockImplementation(refuse)
}

test('where the clipboard is refused, a click still copies', async () => {
  refuseClipboard()
  const ownCopy = vi.fn()
  // Listens before the click, to show that the copy made as a fallback doesn't reach the page's
  // own handlers, which could put other data in its place.
  document.addEventListener('copy', ownCopy)
  const [button, field] = [document.createElement('button'), document.createElement('textarea')]
  document.body.append(button, field)
  const isCopied = new Promise((resolve) => {
    button.addEventListener('click', () => resolve(writeSystemClipboard({ plainText: 'ship' })), { once: true })
  })
  await userEvent.click(button)
  expect(await isCopied).toBe(true)
  expect(ownCopy).not.toHaveBeenCalled()
  await userEvent.click(field)
  await userEvent.keyboard('{Control>}v{/Control}')
  expect(field.value).toBe('ship')
  document.removeEventListener('copy', ownCopy)
  button.remove()
  field.remove()
})

test('a copy that the browser refuses is pasted until something else is copied', async () => {
  refuseClipboard()
  // With this way closed too, the copy can only be kept on the page, and the write reports false.
  vi.spyOn(document, 'execCommand').mockReturnValue(false)
  const content = { plainText: 'ship', customFormats: [{ mime: 'a/ship', payload: '1' }] }
  expect(await writeSystemClipboard(content)).toBe(false)
  const elsewhere = new DataTransfer()
  elsewhere.setData('text/plain', 'older')
  const found = { plainText: 'ship', custom: { 'a/ship': '1' } }
  expect(await readSystemClipboard(['a/ship'])).toMatchObject(found)
  // The kept copy wins over what the event itself carries, here the text "older".
  expect(readDataTransfer(elsewhere, ['a/ship'])).toMatchObject(found)
  // Any copy event on the document ends the keeping, so the next read takes the event's own data
  // again.
  document.dispatchEvent(new ClipboardEvent('copy'))
  expect(readDataTransfer(elsewhere)).toMatchObject({ plainText: 'older' })
})

test('what the system keeps from a page comes from the page of the copy', async () => {
  const html = '<p data-vornhall-copy="7">ship</p>'
  const found = { plainText: 'ship', html, custom: {}, images: [], readStatus: 'success' as const }
  const other = new BroadcastChannel('vornhall-copy')
  // Plays the page that made the copy: it answers with the mark it was asked for and one of the
  // two formats wanted. The other one, a/boat, is then simply absent from the result.
  other.addEventListener('message', ({ data }) => {
    other.postMessage({ found: data.asked, formats: [{ mime: 'a/ship', payload: '1' }] })
  })
  expect(await withLostFormats(found, ['a/ship', 'a/boat'])).toEqual({ ...found, custom: { 'a/ship': '1' } })
  other.close()
  // With nobody left to answer, what was found comes back as it was.
  expect(await withLostFormats(found, ['a/ship'])).toEqual(found)
  writeClipboardContentToTransfer(new DataTransfer(), { ...found, customFormats: [{ mime: 'a/ship', payload: '2' }] })
  expect(await withLostFormats(found, ['a/ship'])).toEqual({ ...found, custom: { 'a/ship': '2' } })
  // Of much content the event takes only what other programs read.
  const write = vi.fn(() => '3')
  const event = new DataTransfer()
  writeClipboardContentToTransfer(event, { ...found, laterFormats: [{ mime: 'a/ship', write }] })
  const { custom } = await withLostFormats(readDataTransfer(event, ['a/ship']), ['a/ship'])
  // The payload "3" can only come from this function, so it is made when the custom formats are
  // compared below. This check has to stay ahead of that.
  expect(write).not.toHaveBeenCalled()
  expect(custom).toEqual({ 'a/ship': '3' })
})

test('a letter in which a copy was pasted is more than that copy', async () => {
  const html = '<div data-vornhall-copy="8">ship</div>'
  const copy = { plainText: 'ship', html, customFormats: [{ mime: 'a/ship', payload: '1' }] }
  writeClipboardContentToTransfer(new DataTransfer(), copy)
  const letter = { plainText: 'Our ship', html: `Our ${html}`, custom: {}, images: [], readStatus: 'success' as const }
  // The mark encloses only a part of the letter, so the copy's formats are not added, and the mark
  // is taken out of the HTML.
  expect(await withLostFormats(letter, ['a/ship'])).toEqual({ ...letter, html: 'Our <div>ship</div>' })
})

test('what is typed after a paste into a mail comes behind it', async () => {
  const mail = document.createElement('div')
  mail.contentEditable = 'true'
  mail.innerHTML = '<p>Trips:</p>'
  document.body.append(mail)
  const copy = (event: ClipboardEvent) => {
    event.preventDefault()
    writeClipboardContentToTransfer(event.clipboardData, {
      plainText: 'ship',
      html: '<html><body><!--StartFragment--><table><tr><td>ship</td></tr></table><!--EndFragment--></body></html>',
    })
  }
  document.addEventListener('copy', copy, { once: true })
  await userEvent.click(mail)
  // The End key drops the selection, or the paste would replace "Trips:" instead of following it.
  await userEvent.keyboard('{Control>}ac{/Control}{End}{Enter}{Control>}v{/Control} at sea')
  // Browsers may write a typed space as a no-break one in editable content.
  expect(mail.textContent!.replaceAll('\u00A0', ' ')).toBe('Trips:ship at sea')
  mail.remove()
})
