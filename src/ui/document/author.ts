import { computed, type ComputedRef } from 'vue'
import { useEditorI18n } from '@/ui/base'
import { documentTexts } from './texts'

export interface DocumentAuthor {
  readonly id: string
  readonly name: string
  /** Made from the name unless given. */
  readonly initials?: string
  /** Of a small picture. */
  readonly avatarUrl?: string
}

/** Who writes comments here, also where the host names nobody. */
export function useAuthor(props: {
  readonly currentUser?: Partial<DocumentAuthor> | undefined
}): ComputedRef<DocumentAuthor> {
  const i18n = useEditorI18n(documentTexts)
  return computed(() => {
    const { id = 'local', name, ...more } = props.currentUser ?? {}
    return { ...more, id, name: name || i18n.value.t('document.me') }
  })
}
