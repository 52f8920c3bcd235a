import { onScopeDispose, type Ref, ref, watch } from 'vue'
import { holdHands } from '@/ui/base'

/** As Chromium has it; other browsers give input methods fields only. */
interface TextTarget extends EventTarget {
  readonly text: string
  updateText(from: number, to: number, text: string): void
  updateSelection(from: number, to: number): void
  updateControlBounds(box: DOMRect): void
  updateSelectionBounds(box: DOMRect): void
}
type Stage = HTMLElement & { editContext?: TextTarget | null }

interface Ports {
  readonly stage: Readonly<Ref<HTMLElement | null | undefined>>
  /** Something is selected whose text gives way to what is typed. */
  readonly canType: () => boolean
  /** What is selected, on the screen. */
  readonly place: () => DOMRect | undefined
  readonly type: (text: string) => void
}

/**
 * Input methods make a word of several keys, and only where text can be written. So that the first key of a word on a
 * selected shape belongs to it, too, the stage takes what they write and hands it over when the word is done.
 * Gives the unfinished word, to be shown.
 */
export function useFirstLetters({ stage, canType, place, type }: Ports): Readonly<Ref<string>> {
  const unfinished = ref('')
  const EditContext = (globalThis as { EditContext?: new () => TextTarget }).EditContext
  // Fingers would get a keyboard with each shape that they touch.
  if (!EditContext || !matchMedia('(any-pointer: fine)').matches) return unfinished
  const target = new EditContext()
  let isComposing = false

  function finish() {
    const { text } = target
    target.updateText(0, text.length, '')
    // It would stay behind the text that has gone, and the next word be put together wrongly.
    target.updateSelection(0, 0)
    unfinished.value = ''
    // A press of the space bar shall not take the place of a whole text.
    if (text.trim() === '') return
    // A press ends the word, too, and may choose something else.
    const release = holdHands()
    // The browser has to be done with the word before the text gets the caret.
    setTimeout(() => {
      type(text)
      release()
    })
  }
  target.addEventListener('compositionstart', () => {
    isComposing = true
    const box = place()
    if (!box) return
    target.updateControlBounds(box)
    target.updateSelectionBounds(box)
  })
  target.addEventListener('textupdate', () => {
    if (isComposing) unfinished.value = target.text
    else finish()
  })
  target.addEventListener('compositionend', () => {
    isComposing = false
    finish()
  })

  let owner: Stage | undefined
  const leave = () => {
    if (owner?.editContext === target) owner.editContext = null
    owner = undefined
  }
  watch(
    () => (canType() ? (stage.value ?? undefined) : undefined),
    (next) => {
      leave()
      owner = next as Stage | undefined
      if (owner) owner.editContext = target
    },
    // A letter that opens the text has to find its way there.
    { immediate: true, flush: 'sync' },
  )
  onScopeDispose(leave)
  return unfinished
}
