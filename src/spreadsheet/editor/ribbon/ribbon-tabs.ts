/*
 * Builds the tabs of the ribbon from what is selected: the basic ones stand first, in the order of
 * BASIC, and those for a selected picture, shape, table or pivot table follow. The selection is
 * read anew whenever tabs is called, while ids names every tab, shown or not.
 */
import type { TextIn } from '@/ui/base'
import { type EditorTabs, type HostRibbon, useEditorTabs } from '@/ui/ribbon'
import type { SelectedObjects } from '../grid/objects/selected-object'

const BASIC = ['home', 'insert', 'formulas', 'pageLayout', 'data', 'view', 'review'] as const
/** Shown while something of their kind is selected, with the names of their texts. */
const CONTEXTUAL = {
  'picture-format': 'pictureFormat',
  'shape-format': 'shapeFormat',
  'table-design': 'tableDesign',
  'pivot-analyze': 'pivotTableAnalyze',
} as const
type ContextualTab = keyof typeof CONTEXTUAL

export function useRibbonTabs(
  objects: SelectedObjects,
  label: (id: TextIn<'xlsx.tabs'>) => string,
  host: Readonly<HostRibbon>,
): EditorTabs {
  return useEditorTabs(host, {
    ids: [...BASIC, ...Object.keys(CONTEXTUAL)],
    tabs() {
      const kind = objects.drawing.value?.type
      // The type asks for an entry for each key of CONTEXTUAL, so a new contextual tab doesn't
      // compile until its condition stands here.
      const isShown: Readonly<Record<ContextualTab, boolean>> = {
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
        ...Object.entries(CONTEXTUAL)
          .filter(([id]) => isShown[id as ContextualTab])
          .map(([id, text]) => ({ id, label: label(text), context: id })),
      ]
    },
  })
}
