import type { WordPosition } from '@/word/model'
import { caretRectInHost } from '../mapping/caret-geometry'

/** A line at the place where what is dragged over the text would land. */
export function createDropCaret(host: () => HTMLElement | undefined, viewport: () => HTMLElement | undefined) {
  const line = document.createElement('div')
  line.className = 'qrn-kit-docx-word-drop-caret'
  line.dataset.wordCanvasOverlay = ''
  /** Without a place it goes. */
  return (place?: WordPosition) => {
    const [pages, around] = [host(), viewport()]
    const caret = pages && place && caretRectInHost(pages, place)
    if (!caret || !around) return line.remove()
    const box = around.getBoundingClientRect()
    line.style.left = `${caret.left - box.left - 1}px`
    line.style.top = `${caret.top - box.top}px`
    line.style.height = `${caret.height}px`
    if (!line.isConnected) around.append(line)
  }
}
