import { onMounted, type ShallowRef } from 'vue'

const FIELDS = 'input:enabled, textarea:enabled, .qrn-kit-ui-select'

/**
 * Lets people type or choose at once when a panel opens: in the field marked `data-first` if there is one, else at the
 * chosen option or in the first field. What stands there gives way to what is typed. On phones and tablets a focus
 * brings up the keyboard, which covers other fields: only a lone text gets it.
 */
export function useFirstField(form: Readonly<ShallowRef<HTMLElement | null>>): void {
  onMounted(() => {
    const find = (fields: string) => form.value?.querySelector<HTMLElement>(fields)
    if (matchMedia('(pointer: coarse)').matches) {
      if (form.value?.querySelectorAll(FIELDS).length === 1) find('textarea:enabled')?.focus()
      return
    }
    const field = find('[data-first]') ?? find(FIELDS)
    const chosen = field?.matches('[type=radio]') ? find('[type=radio]:checked') : undefined
    const target = chosen ?? field
    target?.focus()
    if (target instanceof HTMLInputElement) target.select()
  })
}
