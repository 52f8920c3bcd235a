import { type Component, computed, type ComputedRef, ref, type Ref } from 'vue'
import type { RibbonTabItem } from '@/ui/shell'
import type { DiagramEditor } from '../editor-context'
import HomeTab from './HomeTab.vue'

export interface RibbonTabs {
  readonly items: ComputedRef<readonly RibbonTabItem[]>
  readonly active: Ref<string>
  readonly isCollapsed: Ref<boolean>
  readonly component: ComputedRef<Component>
}

export function useRibbonTabs({ i18n }: DiagramEditor): RibbonTabs {
  return {
    items: computed(() => [{ id: 'home', label: i18n.value.t('vsdx.tab.home') }]),
    active: ref('home'),
    isCollapsed: ref(false),
    component: computed(() => HomeTab),
  }
}
