import { computed, ref, watch, type ComputedRef, type Ref } from 'vue'
import { hostRibbonTabs, type RibbonTabItem } from '@/ui/ribbon'
import type { SelectedObjects } from '../grid/selected-object'

const BASIC = ['home', 'insert', 'formulas', 'pageLayout', 'data', 'view', 'review'] as const
/** Shown while something of their kind is selected. */
const CONTEXTUAL = ['picture-format', 'shape-format', 'table-design', 'pivot-analyze'] as const

export interface RibbonTabs {
  readonly items: ComputedRef<readonly RibbonTabItem[]>
  readonly active: Ref<string>
  readonly isCollapsed: Ref<boolean>
  /** The host's tab that is active. */
  readonly custom: ComputedRef<RibbonTabItem | undefined>
}

export function useRibbonTabs(
  objects: SelectedObjects,
  label: (id: string) => string,
  hostTabs: () => readonly RibbonTabItem[] | undefined,
): RibbonTabs {
  const active = ref('home')
  const own = computed(() => hostRibbonTabs(hostTabs(), [...BASIC, ...CONTEXTUAL]))
  const items = computed((): RibbonTabItem[] => {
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
      ...own.value,
    ]
  })
  watch(items, (tabs) => {
    if (!tabs.some(({ id }) => id === active.value)) active.value = 'home'
  })
  return {
    items,
    active,
    isCollapsed: ref(false),
    custom: computed(() => own.value.find(({ id }) => id === active.value)),
  }
}
