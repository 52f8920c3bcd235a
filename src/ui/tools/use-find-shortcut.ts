import { onBeforeUnmount, onMounted, type Ref } from 'vue'
import { handleFindShortcut } from './shortcuts'

interface Shell {
  readonly rootElement: HTMLElement | undefined
  focusFind(): void
}

/** Ctrl or Cmd with F in a reader, also while nothing on the page has the focus. Only the document in view answers. */
export function useFindShortcut(shell: Readonly<Ref<Shell | null>>): void {
  const press = (event: KeyboardEvent) => {
    const root = shell.value?.rootElement
    const isOurs = event.target === document.body || root?.contains(event.target as Node)
    if (event.defaultPrevented || !isOurs || !root?.checkVisibility()) return
    handleFindShortcut(event, () => shell.value!.focusFind())
  }
  onMounted(() => window.addEventListener('keydown', press))
  onBeforeUnmount(() => window.removeEventListener('keydown', press))
}
