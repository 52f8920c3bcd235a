import { type Component, computed, type ComputedRef, defineAsyncComponent, ref, type Ref, watch } from 'vue'
import type { RibbonTabItem } from '@/ui/shell'
import { useDrawingTexts } from '../commands/texts'
import type { DiagramEditor } from '../editor-context'
import HomeTab from './HomeTab.vue'

interface RibbonTab {
  readonly id: string
  readonly component: Component
  /** Tabs for what is selected come and go with it. */
  readonly isShown?: (editor: DiagramEditor) => boolean
  readonly mobileHidden?: boolean
}

const onlyOne =
  (kind: 'shape' | 'connector' | 'image') =>
  ({ selection }: DiagramEditor) => {
    const { value: elements } = selection.elements
    return elements.length > 0 && elements.every((element) => element.kind === kind)
  }

/** All tabs, in their order. */
const RIBBON_TABS: readonly RibbonTab[] = [
  { id: 'home', component: HomeTab },
  { id: 'insert', component: defineAsyncComponent(() => import('./InsertTab.vue')) },
  { id: 'design', component: defineAsyncComponent(() => import('./DesignTab.vue')) },
  { id: 'arrange', component: defineAsyncComponent(() => import('./ArrangeTab.vue')) },
  { id: 'data', component: defineAsyncComponent(() => import('./DataTab.vue')), mobileHidden: true },
  { id: 'review', component: defineAsyncComponent(() => import('./ReviewTab.vue')), mobileHidden: true },
  { id: 'view', component: defineAsyncComponent(() => import('./ViewTab.vue')), mobileHidden: true },
  {
    id: 'shape-format',
    component: defineAsyncComponent(() => import('./ShapeFormatTab.vue')),
    isShown: onlyOne('shape'),
  },
  {
    id: 'connector-format',
    component: defineAsyncComponent(() => import('./ConnectorFormatTab.vue')),
    isShown: onlyOne('connector'),
  },
  {
    id: 'picture-format',
    component: defineAsyncComponent(() => import('./PictureFormatTab.vue')),
    isShown: onlyOne('image'),
  },
]

export interface RibbonTabs {
  readonly items: ComputedRef<readonly RibbonTabItem[]>
  readonly active: Ref<string>
  readonly isCollapsed: Ref<boolean>
  readonly component: ComputedRef<Component>
}

export function useRibbonTabs(editor: DiagramEditor): RibbonTabs {
  const { t } = useDrawingTexts()
  const active = ref('home')
  const shown = computed(() => RIBBON_TABS.filter((tab) => tab.isShown?.(editor) ?? true))
  watch(shown, (tabs) => {
    if (!tabs.some(({ id }) => id === active.value)) active.value = 'home'
  })
  return {
    items: computed(() =>
      shown.value.map(({ id, isShown, mobileHidden }): RibbonTabItem => ({
        id,
        label: t(`tab.${id}`),
        ...(isShown && { context: id }),
        ...(mobileHidden && { mobileHidden }),
      })),
    ),
    active,
    isCollapsed: ref(false),
    component: computed(() => shown.value.find(({ id }) => id === active.value)?.component ?? HomeTab),
  }
}
