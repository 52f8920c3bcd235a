import type { ObjectDirective } from 'vue'
import { leaveNextLine } from './text-place'

/**
 * For fields of several lines. Where a line goes on below, browsers let End lead behind the space there, and what is typed
 * would begin the next line. With this the caret stays behind the line's last word. Lines that are typed over keep their end.
 */
export const vLineEnd: ObjectDirective<HTMLTextAreaElement> = {
  mounted(field) {
    /** The caret has moved only once the next event comes. */
    let isPressed = false
    function settle() {
      if (!isPressed) return
      isPressed = false
      const { value, selectionStart, selectionEnd, selectionDirection } = field
      const end = value.slice(0, selectionEnd).replace(/ +$/, '').length
      const isBroken = end > 0 && end < selectionEnd && /^\S/.test(value.slice(selectionEnd))
      if (isBroken && selectionDirection !== 'backward') field.setSelectionRange(Math.min(selectionStart, end), end)
    }
    const press = ({ key, ctrlKey, metaKey, altKey, isComposing }: KeyboardEvent) => {
      settle()
      isPressed = key === 'End' && !ctrlKey && !metaKey && !altKey && !isComposing
    }
    // Before whoever asks where the caret is.
    field.addEventListener('keydown', press, true)
    field.addEventListener('keyup', settle, true)
    field.addEventListener('beforeinput', leaveNextLine)
    field.addEventListener('compositionstart', leaveNextLine)
  },
}
