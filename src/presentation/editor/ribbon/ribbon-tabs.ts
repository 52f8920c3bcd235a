/*
 * Lists the tabs of the ribbon and works out which of them are shown for the present selection.
 * `RIBBON_TABS` is a fixed table; a tab made with `has` is there only while an element of its
 * types is selected. `useRibbonTabs` filters that table by the host's wishes and the selection,
 * hands the outcome to `useEditorTabs`, and shares the `active` tab with it. Two watchers link
 * `active` with the rest of the editor: selecting a diagram changes it, and a change to the
 * animations opens the dock.
 */
import { type Component, computed, type ComputedRef, watch } from 'vue'
import { lazyPart } from '@/ui/base'
import type { RibbonMode, TextKey } from '@/ui/base'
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
  /**
   * Other code compares this by its text: 'view' in the filter below, 'smartArt' and 'animations'
   * in the watchers. Renaming one means changing those too.
   */
  readonly id: string
  readonly label: TextKey
  /**
   * Two tabs may share one, as 'media' and 'object' do with `ObjectTab`.
   */
  readonly component: Component
  /** Only while something of its kind is selected; it stands apart from the others then. */
  isShown?(editor: PresentationEditor): boolean
  readonly mobileHidden?: boolean
}

/** Brings the dialogs that work on pictures. */
const PictureTab = lazyPart(() => import('./PictureTab.vue'))

/**
 * One matching element is enough, so a picture and a table selected together show both of their
 * tabs. With nothing selected the answer is false.
 */
const has =
  (...types: readonly PptxElementType[]) =>
  ({ selection }: PresentationEditor) =>
    selection.elements.value.some(({ type }) => types.includes(type))

/** All tabs, in their order. */
export const RIBBON_TABS: readonly RibbonTab[] = [
  { id: 'home', label: 'pptx.tab.home', component: HomeTab },
  { id: 'insert', label: 'pptx.tab.insert', component: InsertTab },
  { id: 'design', label: 'pptx.tab.design', component: DesignTab },
  { id: 'transitions', label: 'pptx.tab.transitions', component: TransitionsTab },
  { id: 'animations', label: 'pptx.tab.animations', component: AnimationsTab },
  { id: 'show', label: 'pptx.tab.show', component: ShowTab },
  { id: 'review', label: 'pptx.tab.review', component: ReviewTab },
  { id: 'view', label: 'pptx.tab.view', component: ViewTab, mobileHidden: true },
  { id: 'shape', label: 'pptx.tab.shape', component: ShapeTab, isShown: has('text', 'shape') },
  { id: 'picture', label: 'pptx.tab.picture', component: PictureTab, isShown: has('image') },
  { id: 'table', label: 'pptx.tab.table', component: TableTab, isShown: has('table') },
  { id: 'chart', label: 'pptx.tab.chart', component: ChartTab, isShown: has('chart') },
  { id: 'smartArt', label: 'pptx.tab.smartArt', component: SmartArtTab, isShown: has('diagram') },
  { id: 'smartArtFormat', label: 'pptx.tab.smartArtFormat', component: SmartArtFormatTab, isShown: has('diagram') },
  { id: 'media', label: 'pptx.group.media', component: ObjectTab, isShown: has('media') },
  { id: 'object', label: 'pptx.tab.object', component: ObjectTab, isShown: has('object', 'contentPart') },
]

export interface RibbonTabs extends EditorTabs {
  readonly component: ComputedRef<Component>
}

/** What the host says about the ribbon. */
export interface RibbonWishes extends HostRibbon {
  /**
   * Only an explicit false hides the view tab; left out, it stays.
   */
  readonly viewMenu?: boolean
  readonly defaultRibbonTab?: string
  /**
   * In 'mobile' the animations tab doesn't open the dock.
   */
  readonly ribbonMode?: RibbonMode
}

export function useRibbonTabs(editor: PresentationEditor, host: Readonly<RibbonWishes>): RibbonTabs {
  // Reads the selection inside the computed, so the tabs follow it. A tab without `isShown` counts
  // as shown.
  const shown = computed(() =>
    RIBBON_TABS.filter((tab) => (tab.id !== 'view' || host.viewMenu !== false) && (tab.isShown?.(editor) ?? true)),
  )
  // `ids` names every tab, hidden ones too, while `tabs` gives just those shown now.
  const tabs = useEditorTabs(host, {
    ids: RIBBON_TABS.map(({ id }) => id),
    // A function, so that selection and language are read afresh. `context` is set only for tabs
    // that depend on the selection.
    tabs: () =>
      shown.value.map(({ id, label, isShown, mobileHidden }) => ({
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
  // `component` can't be empty: when the table is deselected while 'table' is still active, the
  // search finds nothing and `HomeTab` stands in.
  return {
    ...tabs,
    component: computed(() => shown.value.find(({ id }) => id === active.value)?.component ?? HomeTab),
  }
}
