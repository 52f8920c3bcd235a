import { type EditorTabs, type HostRibbon, useEditorTabs } from '@/ui/ribbon'
import type { SelectedObjects } from '../grid/selected-object'

const BASIC = ['home', 'insert', 'formulas', 'pageLayout', 'data', 'view', 'review'] as const
/** Shown while something of their kind is selected. */
const CONTEXTUAL = ['picture-format', 'shape-format', 'table-design', 'pivot-analyze'] as const

export function useRibbonTabs(
  objects: SelectedObjects,
  label: (id: string) => string,
  host: Readonly<HostRibbon>,
): EditorTabs {
  return useEditorTabs(host, {
    ids: [...BASIC, ...CONTEXTUAL],
    tabs() {
      const kind = objects.drawing.value?.type
      const isShown: Readonly<Record<(typeof CONTEXTUAL)[number], boolean>> = {
        'picture-format': kind === 'image',
        'shape-format': kind === 'shape',
        'table-design': objects.table.value !== undefined,
        'pivot-analyze': objects.pivotTable.value !== undefined,
      }
      return [
        ...BASIC.map((id) => ({
          id,
          label: label(id),
          ...(id === 'pageLayout' || id === 'review' ? { mobileHidden: true } : {}),
        })),
        ...CONTEXTUAL.filter((id) => isShown[id]).map((id) => ({ id, label: label(id), context: id })),
      ]
    },
  })
}
