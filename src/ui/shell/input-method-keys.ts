import { onBeforeUnmount, onMounted } from 'vue'
import { OURS } from './own-escape'

/** Some browsers end what is composed before they tell of the key that did it. */
const isForInputMethod = ({ isComposing, keyCode, key }: KeyboardEvent) =>
  isComposing || (keyCode === 229 && (key === 'Enter' || key === 'Escape'))

function keepFromFields(event: KeyboardEvent) {
  if (isForInputMethod(event) && event.target instanceof Element && event.target.closest(OURS)) event.stopPropagation()
}

/**
 * While an input method writes, Enter takes what it offers, Escape gives that up and arrows choose. To fields, dialogs and
 * commands these keys would mean something else, so they never hear of them.
 */
export function useInputMethodKeys() {
  onMounted(() => window.addEventListener('keydown', keepFromFields, true))
  onBeforeUnmount(() => window.removeEventListener('keydown', keepFromFields, true))
}
