import type { ComputedRef } from 'vue'
import type { IconName } from '@/ui/base'
import { type CommandAvailability, type EditorCommandRegistry, useRegistrations } from '@/ui/commands'
import type { DocumentFrameState } from './document-frame'

export type CommandRow = readonly [
  /** Without the format: "file.save". The first part is its category. */
  id: string,
  icon: IconName,
  run: () => unknown,
  canRun: () => CommandAvailability,
  shortcut?: string,
  /** Other words by which people look for it, parted by commas. */
  keywords?: string,
  /** The key of a text that says more than the label. */
  description?: string,
]

/** Lists commands that aren't rows of a table (`@/ui/commands`). `area` is the first part of the keys of their texts. */
export const useCommandRows = (
  frame: Pick<DocumentFrameState, 'props' | 'i18n' | 'format'>,
  rows: readonly CommandRow[],
  area: string,
  labelKey = (id: string) => `${area}.${id}`,
): ComputedRef<EditorCommandRegistry> =>
  useRegistrations(frame, () => {
    const t = (key: string) => frame.i18n.value.textFor(key)
    return rows.map(([id, icon, run, availability, shortcut, keywords, description]) => ({
      descriptor: {
        id: `${frame.format}.${id}`,
        label: t(labelKey(id)),
        category: t(`${area}.category.${id.split('.')[0]}`),
        format: frame.format,
        icon,
        ...(description && { description: t(description) }),
        ...(shortcut && { shortcut }),
        ...(keywords && { keywords: keywords.split(', ') }),
      },
      availability,
      run,
    }))
  })
