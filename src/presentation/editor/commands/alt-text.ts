import { useEditorDialogs, useEditorI18n } from '@/ui/base'
import type { PptxElement } from '../../model'
import { usePresentationEditor } from '../editor-context'
import { editorTexts } from '../texts'

/** Asks what an element shows, for people who can't see it. False when it was left as it is. */
export function useAltText(component: string): (element: PptxElement, slideId: string) => Promise<boolean> {
  const { run } = usePresentationEditor(component)
  const i18n = useEditorI18n(editorTexts)
  const dialogs = useEditorDialogs()
  return async ({ id, description = '' }, slideId) => {
    const text = await dialogs.prompt(i18n.value.t('pptx.altText.hint'), {
      title: i18n.value.t('pptx.altText.title'),
      value: description,
      confirmLabel: i18n.value.t('pptx.link.apply'),
    })
    if (text === null || text === undefined || text === description) return false
    return run([{ type: 'updateElementMetadata', slideId, elementIds: [id], description: text || null }])
  }
}
