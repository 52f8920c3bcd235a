import { pasteInto } from '@/ui/base'
import type { ClipboardReadResult } from './clipboard-content'
import { toDataTransfer } from './event-data'

let coming: Promise<unknown> | undefined

/** Until the system has what was copied last. */
export const copyArrived = async (): Promise<void> => void (await coming)

/**
 * A large picture takes seconds until it is packed. The system gives an older copy until then, so what is pasted on this
 * page waits, and is read when the picture is there.
 */
export function pasteAfter(copying: Promise<unknown>, read: () => Promise<ClipboardReadResult>): void {
  if (typeof window === 'undefined') return
  const listening = new AbortController()
  const { signal } = listening
  const end = () => {
    listening.abort()
    if (coming === copying) coming = undefined
  }
  const wait = (event: ClipboardEvent) => {
    event.preventDefault()
    event.stopImmediatePropagation()
    void read().then((found) => pasteInto(document.activeElement, toDataTransfer(found)))
  }
  coming = copying
  window.addEventListener('paste', wait, { capture: true, signal })
  // What is copied in a text meanwhile is newer.
  for (const type of ['copy', 'cut']) window.addEventListener(type, end, { capture: true, signal })
  void copying.finally(end)
}
