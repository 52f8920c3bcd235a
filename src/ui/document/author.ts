import { computed, type ComputedRef } from 'vue'
import { useEditorI18n } from '@/ui/base'
import type { DocumentProps } from './document-props'
import { documentTexts } from './texts'

/** Who writes comments here, also where the host names nobody. */
export function useAuthor(
  props: Readonly<Pick<DocumentProps, 'currentUser'>>,
): ComputedRef<{ readonly id: string; readonly name: string }> {
  const i18n = useEditorI18n(documentTexts)
  return computed(() => {
    const { id = 'local', name } = props.currentUser ?? {}
    return { id, name: name || i18n.value.t('document.me') }
  })
}
