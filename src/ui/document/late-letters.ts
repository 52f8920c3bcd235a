/** Whoever doesn't type for so long has seen that the text is gone, in milliseconds. */
const PAUSE = 1500

/**
 * Whoever types where others delete the place goes on typing for a moment. These letters belong to the lost text, and are no
 * commands for what is there now. Tells them when the person pauses or does something else. Gives what ends it untold.
 */
export function collectLateLetters(tell: (letters: string) => void): () => void {
  let letters = ''
  let timer = setTimeout(stop, PAUSE)

  function end() {
    clearTimeout(timer)
    window.removeEventListener('keydown', note, true)
    window.removeEventListener('pointerdown', stop, true)
  }
  function stop() {
    end()
    tell(letters)
  }
  function note(event: KeyboardEvent) {
    if (/^(?:Shift|CapsLock|AltGraph|Dead)$/.test(event.key)) return
    const letter = event.key === 'Enter' ? '\n' : event.key
    const isTyped = (letter.length === 1 && !event.ctrlKey && !event.metaKey) || event.key === 'Backspace'
    if (!isTyped) return stop()
    event.preventDefault()
    event.stopImmediatePropagation()
    letters = event.key === 'Backspace' ? letters.slice(0, -1) : letters + letter
    clearTimeout(timer)
    timer = setTimeout(stop, PAUSE)
  }
  window.addEventListener('keydown', note, true)
  window.addEventListener('pointerdown', stop, true)
  return end
}
