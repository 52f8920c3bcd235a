import type { WordDocument } from '@/word/model'

export const redacted = '[REDACTED]'

/** Blocks whose content connected applications must not see. */
export function sensitiveBlockIds({ contentControls }: Pick<WordDocument, 'contentControls'>): ReadonlySet<string> {
  const hidden = contentControls.filter(({ binding }) => binding?.sensitive)
  return new Set(hidden.flatMap(({ blockIds }) => blockIds ?? []))
}
