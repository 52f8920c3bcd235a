import { onScopeDispose, type Ref, useId, watch } from 'vue'

/**
 * A list that stands for a field, as those of fonts and sizes: whoever opens it by its arrow and then presses what it
 * shows goes on to type something else there. Without this the list would close, and what is typed replace the selected
 * text. `mayStay` tells whether such a press leaves it open.
 */
export function useListField(isOpen: Ref<boolean>, mayStay: () => boolean = () => true) {
  const fieldId = useId()
  let staysOpen = false
  let listening: AbortController | undefined
  const stop = () => listening?.abort()
  const isOnField = (target: EventTarget | null): target is Element =>
    target instanceof Element && target.closest('button')?.id === fieldId
  watch(
    isOpen,
    (open) => {
      stop()
      staysOpen = false
      if (!open) return
      listening = new AbortController()
      const options = { capture: true, signal: listening.signal }
      const onPress = ({ target }: Event) => {
        staysOpen = mayStay() && isOnField(target) && !target.closest('svg')
      }
      window.addEventListener('pointerdown', onPress, options)
      // The list keeps the keyboard, and gives it back to the document in the end.
      window.addEventListener('mousedown', (event) => staysOpen && event.preventDefault(), options)
      window.addEventListener('keydown', () => (staysOpen = false), options)
    },
    { flush: 'sync' },
  )
  onScopeDispose(stop)
  /** What the list asks for when it is pressed, left or done. */
  const request = (open: boolean) => {
    if (open || !staysOpen) isOpen.value = open
  }
  return { fieldId, isOnField, request }
}
