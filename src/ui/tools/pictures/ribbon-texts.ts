/*
 * Pairs English and Chinese labels under four image keys and merges those keys into the global
 * page text type.
 */
import { defineTexts, type TextsOf } from '@/ui/base'

export const pictureFormatTexts = /* @__PURE__ */ defineTexts({
  'image.accessibility': ['Accessibility', '辅助功能'],
  'image.adjust': ['Adjust', '调整'],
  'image.appearance': ['Appearance', '外观'],
  'image.sizeAndArrange': ['Size and arrange', '大小和排列'],
})

declare global {
  interface PageTexts extends TextsOf<typeof pictureFormatTexts> {}
}
