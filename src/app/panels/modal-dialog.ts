import { onBeforeUnmount, onMounted, type ShallowRef } from 'vue'

/** Opens the dialog above the page, which can't be used meanwhile. What had the keyboard gets it back afterwards. */
export function useModalDialog(dialog: Readonly<ShallowRef<HTMLDialogElement | null>>): void {
  const opener = document.activeElement
  onMounted(() => dialog.value!.showModal())
  onBeforeUnmount(() => {
    dialog.value?.close()
    if (opener instanceof HTMLElement && opener.isConnected) opener.focus({ preventScroll: true })
  })
}
