import { onMounted, type ShallowRef } from 'vue'

/**
 * Lets people type or choose at once when a panel opens: in the field marked `data-first` if there is one, else at the
 * chosen option or in the first field. What stands there gives way to what is typed. On phones a focus would bring up
 * the keyboard.
 */
export function useFirstField(form: Readonly<ShallowRef<HTMLElement | null>>): void {
  onMounted(() => {
    if (matchMedia('(pointer: coarse)').matches) return
    const find = (fields: string) => form.value?.querySelector<HTMLElement>(fields)
    const field = find('[data-first]') ?? find('input:enabled, textarea:enabled, .qrn-kit-ui-select')
    const chosen = field?.matches('[type=radio]') ? find('[type=radio]:checked') : undefined
    ;(chosen ?? field)?.focus()
    if (field instanceof HTMLInputElement) field.select()
  })
}
