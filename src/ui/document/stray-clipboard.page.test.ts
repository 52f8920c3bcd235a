/*
 * Sends copy events to the page's body and checks that they reach the editor's own listener only
 * while the editor has the focus and the undo hasn't been called.
 */
import { expect, test } from 'vitest'
import { takeStrayClipboard } from './stray-clipboard'

test('what is copied while the caret stands in a field that was left is what the editor with the keyboard has', () => {
  const [editor, other] = [document.createElement('div'), document.createElement('input')]
  editor.tabIndex = 0
  document.body.append(editor, other)
  const stop = takeStrayClipboard(editor)
  editor.addEventListener('copy', (event) => {
    event.clipboardData!.setData('text/plain', 'Shape')
    // Cancelling the passed event makes its `dispatchEvent` give false, on which the one at the
    // body is cancelled too.
    event.preventDefault()
  })
  const copied = () => {
    const event = new ClipboardEvent('copy', { clipboardData: new DataTransfer(), bubbles: true, cancelable: true })
    document.body.dispatchEvent(event)
    return [event.defaultPrevented, event.clipboardData!.getData('text/plain')]
  }
  editor.focus()
  expect(copied()).toEqual([true, 'Shape'])
  other.focus()
  expect(copied()).toEqual([false, ''])
  stop()
  editor.focus()
  expect(copied()).toEqual([false, ''])
  editor.remove()
  other.remove()
})
