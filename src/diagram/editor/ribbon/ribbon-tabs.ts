import { type Component, computed, type ComputedRef, ref, type Ref, watch } from 'vue'
import { hostRibbonTabs, type RibbonTabItem } from '@/ui/ribbon'
import { useDrawingTexts } from '../commands/texts'
import type { DiagramEditor } from '../editor-context'
import ArrangeTab from './ArrangeTab.vue'
import ConnectorFormatTab from './ConnectorFormatTab.vue'
import DataTab from './DataTab.vue'
import DesignTab from './DesignTab.vue'
import HomeTab from './HomeTab.vue'
import InsertTab from './InsertTab.vue'
import PictureFormatTab from './PictureFormatTab.vue'
import ReviewTab from './ReviewTab.vue'
import ShapeFormatTab from './ShapeFormatTab.vue'
import ViewTab from './ViewTab.vue'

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
  { id: 'insert', component: InsertTab },
  { id: 'design', component: DesignTab },
  { id: 'arrange', component: ArrangeTab },
  { id: 'data', component: DataTab, mobileHidden: true },
  { id: 'review', component: ReviewTab, mobileHidden: true },
  { id: 'view', component: ViewTab, mobileHidden: true },
  {
    id: 'shape-format',
    component: ShapeFormatTab,
    isShown: onlyOne('shape'),
  },
  {
    id: 'connector-format',
    component: ConnectorFormatTab,
    isShown: onlyOne('connector'),
  },
  {
    id: 'picture-format',
    component: PictureFormatTab,
    isShown: onlyOne('image'),
  },
]

export interface RibbonTabs {
  readonly items: ComputedRef<readonly RibbonTabItem[]>
  readonly active: Ref<string>
  readonly isCollapsed: Ref<boolean>
  readonly component: ComputedRef<Component>
  /** The host's tab that is active. */
  readonly custom: ComputedRef<RibbonTabItem | undefined>
}

export function useRibbonTabs(editor: DiagramEditor, hostTabs: () => readonly RibbonTabItem[] | undefined): RibbonTabs {
  const { t } = useDrawingTexts()
  const active = ref('home')
  const shown = computed(() => RIBBON_TABS.filter((tab) => tab.isShown?.(editor) ?? true))
  const added = computed(() =>
    hostRibbonTabs(
      hostTabs(),
      RIBBON_TABS.map(({ id }) => id),
    ),
  )
  watch([shown, added], (tabs) => {
    if (!tabs.flat().some(({ id }) => id === active.value)) active.value = 'home'
  })
  return {
    items: computed(() => {
      const items = shown.value.map(({ id, isShown, mobileHidden }): RibbonTabItem => ({
        id,
        label: t(`tab.${id}`),
        ...(isShown && { context: id }),
        ...(mobileHidden && { mobileHidden }),
      }))
      return [
        ...items.filter(({ context }) => !context),
        ...added.value,
        ...items.filter(({ context }) => context !== undefined),
      ]
    }),
    active,
    isCollapsed: ref(false),
    component: computed(() => shown.value.find(({ id }) => id === active.value)?.component ?? HomeTab),
    custom: computed(() => added.value.find(({ id }) => id === active.value)),
  }
}
