/*
 * Builds the choices for line spacing, letter case and font size as menu items. Labels that go
 * through `tr` and the tick at the current spacing sit in computed lists, so they follow the
 * reactive state that `tr` and `selectionFormat` read; the sizes are bare numbers and are built
 * once per call. The ids of the spacing menu are those that `selectLineSpacing` of the paragraph
 * dialog takes: a number as text, or one of three words.
 */
import type { TextKey } from '@/ui/base'
import { computed, type ComputedRef } from 'vue'
import type { MenuItem } from '@/ui/menu'
import type { SelectionFormat } from './paragraph-formatting'

/** What the menus of ribbon and dialogs offer, in the language of the moment. */
export interface MenuCatalogs {
  readonly lineSpacingMenuItems: ComputedRef<readonly MenuItem[]>
  readonly caseItems: ComputedRef<readonly MenuItem[]>
  readonly fontSizeItems: readonly MenuItem[]
}

export const LINE_SPACINGS = [1, 1.15, 1.5, 2, 2.5, 3] as const
const FONT_SIZES = [8, 9, 10, 10.5, 11, 12, 14, 16, 18, 20, 22, 24, 26, 28, 36, 48, 72] as const
const DEFAULT_LINE_SPACING = 1.15

/**
 * A whole 1 would print as "1", so it is written out as "1.0×". Others keep at most two decimals:
 * 1.15 gives "1.15×" and 2 gives "2×".
 */
export const lineSpacingLabel = (spacing: number) =>
  `${spacing === 1 ? '1.0' : String(Math.round(spacing * 100) / 100)}×`

export function useDocxMenuCatalogs(
  tr: (key: TextKey) => string,
  selectionFormat: () => SelectionFormat,
): MenuCatalogs {
  return {
    fontSizeItems: FONT_SIZES.map((size) => ({ id: String(size), label: String(size) })),
    caseItems: computed(() => [
      { id: 'upper', label: tr('docx.font.uppercase') },
      { id: 'lower', label: tr('docx.font.lowercase') },
      { id: 'title', label: tr('docx.font.capitalizeEachWord') },
      { id: 'toggle', label: tr('docx.font.toggleCase') },
    ]),
    lineSpacingMenuItems: computed(() => {
      const { lineHeightRule, spaceBeforePt = 0, spaceAfterPt = 0, ...format } = selectionFormat()
      // A height in points rules out each multiple, so no spacing is ticked then. Without either,
      // 1.15 is ticked. The comparison below allows 0.001 for inexact fractions.
      const lineSpacing = lineHeightRule ? undefined : (format.lineSpacing ?? DEFAULT_LINE_SPACING)
      return [
        ...LINE_SPACINGS.map((spacing) => ({
          id: String(spacing),
          label: lineSpacingLabel(spacing),
          checked: lineSpacing !== undefined && Math.abs(spacing - lineSpacing) < 0.001,
        })),
        { id: 'options', label: tr('paragraph.lineSpacingOptions'), separatorBefore: true },
        {
          id: 'space-before',
          label: tr(spaceBeforePt > 0 ? 'paragraph.removeSpaceBefore' : 'paragraph.addSpaceBefore'),
          separatorBefore: true,
        },
        { id: 'space-after', label: tr(spaceAfterPt > 0 ? 'paragraph.removeSpaceAfter' : 'paragraph.addSpaceAfter') },
      ]
    }),
  }
}
