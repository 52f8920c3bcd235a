import { collectBookmarkTargets, type DocxCommand, type WordDocument } from '@/word/model'
import { refusal } from '../errors'

/** By which a caption is found again that its caller gave a key. */
export const captionBookmarkName = (key: string) => `ap_caption_${key}`

export interface CaptionWish {
  readonly text?: string
  readonly styleId?: string
  /** By which references find it later. */
  readonly key?: string
  /** "Table" or "Figure" when absent. */
  readonly label?: string
}

/** A caption for an object that the same call inserts: above a table, below all else, and never parted from it. */
export function captionInsertStep(
  document: WordDocument,
  targetId: string,
  captionId: string,
  { text, styleId, key, label = 'Figure' }: CaptionWish,
): { readonly commands: readonly DocxCommand[]; readonly referenceTarget?: Readonly<Record<string, string>> } {
  if (styleId !== undefined && !document.styles.some(({ id }) => id === styleId)) {
    throw refusal('StyleRoleUnresolved', `Paragraph style not found: ${styleId}`)
  }
  const bookmarkName = key === undefined ? undefined : captionBookmarkName(key)
  if (bookmarkName && collectBookmarkTargets(document).some(({ name }) => name === bookmarkName)) {
    throw refusal('KeyConflict', `A caption with the key "${key}" exists already.`)
  }
  const isTable = label === 'Table'
  return {
    commands: [
      {
        type: 'caption.insert',
        id: captionId,
        target: targetId,
        label,
        ...(text !== undefined && { text }),
        ...(styleId !== undefined && { styleId }),
        ...(bookmarkName && { bookmarkName }),
        position: isTable ? 'above' : 'below',
      },
      { type: 'paragraph.format', blockIds: [captionId], format: { keepWithNext: isTable, keepLinesTogether: true } },
    ],
    ...(bookmarkName && { referenceTarget: { targetId: bookmarkName, targetType: 'bookmark' } }),
  }
}
