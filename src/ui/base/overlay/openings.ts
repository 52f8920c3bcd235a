import { readonly, ref, watch } from 'vue'
import type { Ref } from 'vue'

/**
 * Counts how often something has opened. As the key of a panel that fades out, it makes a new panel of each opening: one
 * that opened again while it still fades would stay without the keyboard.
 */
export function useOpenings(isOpen: () => boolean | undefined): Readonly<Ref<number>> {
  const openings = ref(0)
  watch(isOpen, (open) => {
    if (open) openings.value++
  })
  return readonly(openings)
}
