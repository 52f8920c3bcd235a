import type { AiCommandInput } from '@/core/ai'
import { collectBookmarkTargets, type DocxCommand, type WordDocument } from '@/word/model'
import { invalid, refusal } from '../errors'

/** By which a caption is found again that its caller gave a key. */
export const captionBookmarkName = (key: string) => `ap_caption_${key}`

/** A new caption: above tables and below all else when its caller doesn't say, and found later by its key. */
export function captionInsertStep(document: WordDocument, command: AiCommandInput): DocxCommand {
  const { key, ...caption } = command as AiCommandInput & { readonly key?: string }
  const { styleId, bookmarkName, label } = command as unknown as DocxCommand<'caption.insert'>
  if (styleId !== undefined && !document.styles.some(({ id }) => id === styleId)) {
    throw refusal('StyleRoleUnresolved', `Paragraph style not found: ${styleId}`, { path: 'styleId' })
  }
  if (key !== undefined && bookmarkName !== undefined) {
    throw invalid('A caption takes either a key or a bookmarkName.', { path: 'key' })
  }
  const name = key === undefined ? bookmarkName : captionBookmarkName(key)
  if (name !== undefined && collectBookmarkTargets(document).some((target) => target.name === name)) {
    throw refusal('KeyConflict', `A caption with the name "${key ?? name}" exists already.`, { path: 'key' })
  }
  return {
    position: label === 'Table' ? 'above' : 'below',
    ...caption,
    ...(name !== undefined && { bookmarkName: name }),
  } as unknown as DocxCommand
}
