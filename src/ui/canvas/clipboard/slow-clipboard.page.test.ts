/*
 * Runs in a real browser against clipboard calls that are mocked, so that a test decides when the
 * system answers. The usual path is to start a read or write, send real keys, clicks or a paste
 * event while it is pending, then settle the promise and look at the fields. Outcomes are polled,
 * because input that was held back may arrive after the awaited call has finished. The tests share
 * one document and one `navigator.clipboard`, so fields are removed and mocks restored at the end.
 */
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { readSystemClipboard, writeSystemClipboard } from './system-clipboard'

test('what is typed while the browser asks whether the clipboard may be read comes behind what is pasted', async () => {
  // Promise executors run at once, so this is set before anything can call it.
  let answer!: (items: ClipboardItems) => void
  const read = vi.spyOn(navigator.clipboard, 'read').mockReturnValue(new Promise((resolve) => (answer = resolve)))
  const field = document.body.appendChild(document.createElement('input'))
  field.focus()
  const pasting = readSystemClipboard().then(({ plainText }) => document.execCommand('insertText', false, plainText))
  await userEvent.keyboard(' at sea')
  // Still empty, so the keys are held. Had they gone through, the field would end as " at
  // seaShips".
  expect(field.value).toBe('')
  answer([new ClipboardItem({ 'text/plain': new Blob(['Ships'], { type: 'text/plain' }) })])
  await pasting
  await expect.poll(() => field.value).toBe('Ships at sea')
  field.remove()
  read.mockRestore()
})

test('what is typed right after a command that cuts comes once that is taken out', async () => {
  let take!: () => void
  const write = vi.spyOn(navigator.clipboard, 'write').mockReturnValue(new Promise((resolve) => (take = resolve)))
  const field = document.body.appendChild(document.createElement('input'))
  field.value = 'Old ships'
  field.focus()
  field.setSelectionRange(0, 4)
  // `true` marks a cut, which is what holds the keys. Taking out characters 0 to 4 leaves "ships"
  // with the caret in front, so "New " lands there. Keys let through early would replace the
  // selected "Old ", and this would then delete "New " instead.
  const cutting = writeSystemClipboard({ plainText: 'Old ' }, true).then(() => field.setRangeText('', 0, 4, 'end'))
  await userEvent.keyboard('New ')
  take()
  await cutting
  await expect.poll(() => field.value).toBe('New ships')
  field.remove()
  write.mockRestore()
})

test('a press while the clipboard is read comes after what is pasted, unless people are kept waiting', async () => {
  let answer!: (items: ClipboardItems) => void
  const read = vi.spyOn(navigator.clipboard, 'read')
  const [asked, other] = [0, 1].map(() => document.body.appendChild(document.createElement('input')))
  for (const waited of [0, 1500]) {
    // Each round needs a promise of its own, since the one before is already settled.
    read.mockReturnValue(new Promise((resolve) => (answer = resolve)))
    // A busy machine takes its time for a click. Once people were kept waiting, a true timer lets the keys go.
    vi.useFakeTimers({ toFake: waited ? ['performance'] : ['setTimeout', 'clearTimeout', 'performance'] })
    asked!.focus()
    const pasting = readSystemClipboard().then(({ plainText }) => document.execCommand('insertText', false, plainText))
    vi.advanceTimersByTime(waited)
    await userEvent.click(other!)
    expect(document.activeElement === other).toBe(waited > 0)
    vi.useRealTimers()
    answer([new ClipboardItem({ 'text/plain': new Blob(['Ships'], { type: 'text/plain' }) })])
    await pasting
    await expect.poll(() => document.activeElement === other).toBe(true)
    // Only the first round can tell: in the second, the focus has moved before the answer, and the
    // text goes into the other field.
    if (!waited) expect([asked!.value, other!.value]).toEqual(['Ships', ''])
  }
  await userEvent.keyboard('!')
  // That field may hold text from the second round, hence no exact match.
  await expect.poll(() => other!.value).toContain('!')
  for (const field of [asked!, other!]) field.remove()
  read.mockRestore()
})

test('a picture that is pasted while it is still being packed comes once it is there, not what was copied before', async () => {
  const png = new Blob(['ship'], { type: 'image/png' })
  let pack!: (png: Blob) => void
  const data = new Promise<Blob>((resolve) => (pack = resolve))
  const write = vi.spyOn(navigator.clipboard, 'write').mockImplementation(async () => void (await data))
  const read = vi
    .spyOn(navigator.clipboard, 'read')
    .mockImplementation(async () => [new ClipboardItem({ 'image/png': png })])
  // Only a picture without text or HTML makes later pastes wait for the copy, so `plainText` has
  // to be empty.
  const copying = writeSystemClipboard({ plainText: '', binaryFormats: [{ mime: 'image/png', data }] })
  const field = document.body.appendChild(document.createElement('textarea'))
  const pasted: string[] = []
  field.addEventListener('paste', ({ clipboardData }) => {
    // Text wins over files, so one list shows which content each paste brought.
    pasted.push(clipboardData!.getData('text/plain') || clipboardData!.files[0]!.type)
  })
  field.focus()
  const paste = () => {
    const older = new DataTransfer()
    older.setData('text/plain', 'older')
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData: older, bubbles: true, cancelable: true }))
  }
  paste()
  expect(pasted).toEqual([])
  pack(png)
  expect(await copying).toBe(true)
  await expect.poll(() => pasted).toEqual(['image/png'])
  // With the copy finished, a paste keeps its own data again.
  paste()
  // On a busy machine, keys may still wait for what was read.
  await expect.poll(() => pasted).toEqual(['image/png', 'older'])
  field.remove()
  for (const mock of [write, read]) mock.mockRestore()
})
