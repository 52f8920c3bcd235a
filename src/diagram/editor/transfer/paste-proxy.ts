import { type ShallowRef, shallowRef } from 'vue'

/**
 * Web views let the clipboard be read without a question only in a paste event, and some send one only to a field. So
 * the keys for pasting lead to a field out of sight.
 */
export interface PasteProxy {
  readonly field: ShallowRef<HTMLTextAreaElement | undefined>
  /** The keys were pressed; the event follows. */
  begin(): void
  onPaste(event: ClipboardEvent): void
  onFocus(): void
}

/** Without an event by then, the clipboard is asked directly. */
const PATIENCE = 80

export function usePasteProxy(
  /** Nothing is given when there was no event. */
  paste: (data: DataTransfer | null | undefined) => Promise<unknown>,
  onError: (error: unknown) => void,
  /** The field got the focus by itself, as when somebody asks for the keyboard of a phone. */
  onStray: () => void,
): PasteProxy {
  const field = shallowRef<HTMLTextAreaElement>()
  let pending: { readonly from: Element | null; readonly timer: ReturnType<typeof setTimeout> } | undefined

  async function finish(data: DataTransfer | null | undefined) {
    const current = pending
    if (!current) return
    pending = undefined
    clearTimeout(current.timer)
    try {
      await paste(data)
    } catch (error) {
      onError(error)
    }
    if (document.activeElement !== field.value || !(current.from instanceof HTMLElement)) return
    if (current.from.isConnected) current.from.focus({ preventScroll: true })
  }

  return {
    field,
    begin() {
      const { activeElement } = document
      const from = activeElement === field.value ? (pending?.from ?? null) : activeElement
      clearTimeout(pending?.timer)
      pending = { from, timer: setTimeout(() => void finish(undefined), PATIENCE) }
      field.value?.focus({ preventScroll: true })
    },
    onPaste(event) {
      event.preventDefault()
      event.stopPropagation()
      void finish(event.clipboardData)
    },
    onFocus: () => pending || onStray(),
  }
}
