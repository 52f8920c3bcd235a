import { copyRunningText } from './running-text'
import { writeSystemClipboard } from './system-clipboard'

export interface WholeCopy {
  /** Selects everything, as Ctrl+A does. */
  select(): void
  /** Answers a copy of everything. Gives false for others, which are left to the pages. */
  copy(event: ClipboardEvent): boolean
}

/**
 * Selects and copies a whole document of which only the pages around the view are drawn. `read` gives the text of all; it is
 * asked as soon as they are selected, since the event of a copy can't wait.
 */
export function useWholeCopy(pages: () => HTMLElement | null | undefined, read: () => Promise<string>): WholeCopy {
  let reading: Promise<string> | undefined
  let whole: string | undefined
  return {
    select() {
      const list = pages()
      if (!list) return
      getSelection()?.selectAllChildren(list)
      whole = undefined
      const own = (reading = read())
      own.then(
        (text) => own === reading && (whole = text),
        // The pages that are drawn can still be copied.
        () => own === reading && (reading = undefined),
      )
    },
    copy(event) {
      const { anchorNode, focusNode } = getSelection() ?? {}
      // Whoever selects with the mouse begins and ends within pages.
      if (!event.clipboardData || !reading || anchorNode !== pages() || focusNode !== anchorNode) return false
      event.preventDefault()
      if (whole === undefined) void reading.then((plainText) => writeSystemClipboard({ plainText }))
      else copyRunningText(event.clipboardData, whole)
      return true
    },
  }
}
