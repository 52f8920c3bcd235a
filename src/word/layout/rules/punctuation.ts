import type { ParagraphFormat } from '@/word/model'
import { layoutSettings } from '../settings'

/** Whether East Asian marks that meet share their room, as the document asks. */
export const compressesPunctuation = (): boolean =>
  layoutSettings().characterSpacingControl?.startsWith('compressPunctuation') === true

/** Elsewhere marks that meet keep all their room, whatever the document asks. */
export const isJustified = ({ alignment }: ParagraphFormat): boolean => alignment === 'justify'
