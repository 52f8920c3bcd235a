import { isMissingPart, useEditorI18n } from '@/ui/base'
import { useFrame } from '@/ui/document'
import { PptxUnsupportedMediaError } from '../commands/portable-records'
import { editorTexts } from '../texts'

/** Tells why a file couldn't come into the presentation: what is known of it, else that it can't be read. */
export function useFileFailure(): (error: unknown) => void {
  const frame = useFrame()
  const i18n = useEditorI18n(editorTexts)
  return (error) => {
    frame.fail(error)
    const code = error instanceof Error && 'code' in error ? error.code : undefined
    if (code === 'mediaTooLarge') frame.notice.value = i18n.value.t('pptx.insert.mediaTooLarge')
    else if (
      !isMissingPart(error) &&
      !(error instanceof PptxUnsupportedMediaError) &&
      !i18n.value.has(`failure.${String(code)}`)
    )
      frame.notice.value = i18n.value.t('pptx.insert.unreadable')
  }
}
