import { computed, type ComputedRef, ref, type Ref, watch } from 'vue'
import type { RibbonTabItem } from './fit-ribbon-tabs'
import { hostRibbonTabs } from './host-ribbon-tabs'
import { provideRibbonSections, type RibbonSections } from './ribbon-sections'

/** What a host says about the ribbon. */
export interface HostRibbon {
  /** Ribbon tabs of the host's own; their commands stand in the slot `ribbon-tab`. */
  customRibbonTabs?: readonly RibbonTabItem[]
  /** Groups of commands by tab and name, such as "home.clipboard". */
  ribbonSections?: RibbonSections
}

/** The ribbon's tabs, and which one is open. */
export interface EditorTabs {
  /** The editor's own ones, then the host's, then those for what is selected. */
  readonly items: ComputedRef<readonly RibbonTabItem[]>
  readonly active: Ref<string>
  readonly isCollapsed: Ref<boolean>
  /** The host's tab that is open. */
  readonly custom: ComputedRef<RibbonTabItem | undefined>
}

/** To be called by an editor's root component. `ids` names all tabs that it may ever show, `tabs` gives those of the moment. */
export function useEditorTabs(
  host: Readonly<HostRibbon>,
  {
    ids,
    tabs,
    first = 'home',
  }: { readonly ids: readonly string[]; readonly tabs: () => readonly RibbonTabItem[]; readonly first?: string },
): EditorTabs {
  const added = computed(() => hostRibbonTabs(host.customRibbonTabs, ids))
  const items = computed(() => {
    const own = tabs()
    return [...own.filter(({ context }) => !context), ...added.value, ...own.filter(({ context }) => context)]
  })
  const isKnown = items.value.some(({ id, context }) => id === first && !context)
  const active = ref(isKnown ? first : (items.value[0]?.id ?? ''))
  const custom = computed(() => added.value.find(({ id }) => id === active.value))
  watch(items, (shown) => {
    if (!shown.some(({ id }) => id === active.value)) active.value = shown[0]?.id ?? ''
  })
  provideRibbonSections(
    () => (custom.value ? undefined : active.value),
    () => host.ribbonSections,
  )
  return { items, active, isCollapsed: ref(false), custom }
}
