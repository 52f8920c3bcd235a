import { computed, type ComputedRef, type Ref } from 'vue'
import type { ParticipantPresence } from '@/core/collaboration'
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

/** Who writes comments here, also where the host names nobody: then it is whom the others of a shared document know. */
export function useAuthor(
  props: { readonly currentUser?: Partial<DocumentAuthor> | undefined },
  own?: Readonly<Ref<ParticipantPresence | undefined>>,
): ComputedRef<DocumentAuthor> {
  const i18n = useEditorI18n(documentTexts)
  return computed(() => {
    const { accountId, displayName } = own?.value ?? {}
    const { id = accountId || displayName || 'local', name, ...more } = props.currentUser ?? {}
    return { ...more, id, name: name || displayName || i18n.value.t('document.unnamedAuthor') }
  })
}
