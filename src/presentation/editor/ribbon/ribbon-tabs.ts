import { type Component, computed, type ComputedRef, defineAsyncComponent, watch } from 'vue'
import type { RibbonMode } from '@/ui/base'
import { type EditorTabs, type HostRibbon, useEditorTabs } from '@/ui/ribbon'
import type { PptxElementType } from '../../model'
import type { PresentationEditor } from '../editor-context'
import AnimationsTab from './AnimationsTab.vue'
import ChartTab from './ChartTab.vue'
import DesignTab from './DesignTab.vue'
import HomeTab from './HomeTab.vue'
import InsertTab from './InsertTab.vue'
import ObjectTab from './ObjectTab.vue'
import ReviewTab from './ReviewTab.vue'
import ShapeTab from './ShapeTab.vue'
import ShowTab from './ShowTab.vue'
import SmartArtFormatTab from './SmartArtFormatTab.vue'
import SmartArtTab from './SmartArtTab.vue'
import TableTab from './TableTab.vue'
import TransitionsTab from './TransitionsTab.vue'
import ViewTab from './ViewTab.vue'

/** A tab of the ribbon. Its component finds the editor by `usePresentationEditor`. */
export interface RibbonTab {
  readonly id: string
  readonly component: Component
  /** The key of its name; `pptx.tab.ID` unless given. */
  readonly label?: string
  /** Only while something of its kind is selected; it stands apart from the others then. */
  isShown?(editor: PresentationEditor): boolean
  readonly mobileHidden?: boolean
}

/** Brings the dialogs that work on pictures. */
const PictureTab = defineAsyncComponent(() => import('./PictureTab.vue'))

const has =
  (...types: readonly PptxElementType[]) =>
  ({ selection }: PresentationEditor) =>
    selection.elements.value.some(({ type }) => types.includes(type))

/** All tabs, in their order. */
export const RIBBON_TABS: readonly RibbonTab[] = [
  { id: 'home', component: HomeTab },
  { id: 'insert', component: InsertTab },
  { id: 'design', component: DesignTab },
  { id: 'transitions', component: TransitionsTab },
  { id: 'animations', component: AnimationsTab },
  { id: 'show', component: ShowTab },
  { id: 'review', component: ReviewTab, mobileHidden: true },
  { id: 'view', component: ViewTab, mobileHidden: true },
  { id: 'shape', component: ShapeTab, isShown: has('text', 'shape') },
  { id: 'picture', component: PictureTab, isShown: has('image') },
  { id: 'table', component: TableTab, isShown: has('table') },
  { id: 'chart', component: ChartTab, isShown: has('chart') },
  { id: 'smartArt', component: SmartArtTab, isShown: has('diagram') },
  { id: 'smartArtFormat', component: SmartArtFormatTab, isShown: has('diagram') },
  { id: 'media', component: ObjectTab, label: 'pptx.group.media', isShown: has('media') },
  { id: 'object', component: ObjectTab, isShown: has('object', 'contentPart') },
]

export interface RibbonTabs extends EditorTabs {
  readonly component: ComputedRef<Component>
}

/** What the host says about the ribbon. */
export interface RibbonWishes extends HostRibbon {
  readonly viewMenu?: boolean
  readonly defaultRibbonTab?: string
  readonly ribbonMode?: RibbonMode
}

export function useRibbonTabs(editor: PresentationEditor, host: Readonly<RibbonWishes>): RibbonTabs {
  const shown = computed(() =>
    RIBBON_TABS.filter((tab) => (tab.id !== 'view' || host.viewMenu !== false) && (tab.isShown?.(editor) ?? true)),
  )
  const tabs = useEditorTabs(host, {
    ids: RIBBON_TABS.map(({ id }) => id),
    tabs: () =>
      shown.value.map(({ id, label = `pptx.tab.${id}`, isShown, mobileHidden }) => ({
        id,
        label: editor.i18n.value.t(label),
        ...(isShown && { context: id }),
        ...(mobileHidden && { mobileHidden }),
      })),
    ...(host.defaultRibbonTab !== undefined && { first: host.defaultRibbonTab }),
  })
  const { active } = tabs
  // Most of what is done with a diagram stands in its own tab.
  watch(
    () => editor.selection.elements.value.length === 1 && editor.selection.elements.value[0]!.type === 'diagram',
    (isDiagram) => isDiagram && (active.value = 'smartArt'),
  )
  // What plays when is seen beside the slide.
  watch(
    active,
    (id) => id === 'animations' && host.ribbonMode !== 'mobile' && (editor.regions.dock.value = 'animations'),
  )
  return {
    ...tabs,
    component: computed(() => shown.value.find(({ id }) => id === active.value)?.component ?? HomeTab),
  }
}
