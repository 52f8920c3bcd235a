/*
 * Decides which ribbon tabs the drawing editor shows and which component belongs to the active
 * one. The fixed list of tabs is filtered by the selection, handed to useEditorTabs with
 * translated labels, and the active id that comes back is looked up among the tabs shown.
 */
import type { TextIn } from '@/ui/base'
import { type Component, computed, type ComputedRef } from 'vue'
import { type EditorTabs, type HostRibbon, useEditorTabs } from '@/ui/ribbon'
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
  readonly id: TextIn<'drawing.tab'>
  readonly component: Component
  /** Tabs for what is selected come and go with it. */
  readonly isShown?: (editor: DiagramEditor) => boolean
  readonly mobileHidden?: boolean
}

/**
 * Makes a test for a selection that consists of one kind alone.
 */
const onlyOne =
  (kind: 'connector' | 'image') =>
  ({ selection }: DiagramEditor) => {
    // The length is checked because every is true for an empty list, which would show the tab with
    // nothing selected.
    const { value: elements } = selection.elements
    return elements.length > 0 && elements.every((element) => element.kind === kind)
  }

/** The lines among them get what suits them: who draws a frame around shapes selects those, too. */
function shapesAndLines({ selection }: DiagramEditor): boolean {
  // A shape with connectors passes, connectors alone don't, and a single picture among them rules
  // the tab out. Shapes and connectors together thus get the shape tab but not the connector tab.
  const kinds = new Set(selection.elements.value.map(({ kind }) => kind))
  return kinds.has('shape') && !kinds.has('image')
}

/** All tabs, in their order. */
const RIBBON_TABS: readonly RibbonTab[] = [
  { id: 'home', component: HomeTab },
  { id: 'insert', component: InsertTab },
  { id: 'design', component: DesignTab },
  { id: 'arrange', component: ArrangeTab },
  { id: 'data', component: DataTab },
  { id: 'review', component: ReviewTab, mobileHidden: true },
  { id: 'view', component: ViewTab },
  {
    id: 'shape-format',
    component: ShapeFormatTab,
    isShown: shapesAndLines,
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

export interface RibbonTabs extends EditorTabs {
  readonly component: ComputedRef<Component>
}

export function useRibbonTabs(editor: DiagramEditor, host: Readonly<HostRibbon>): RibbonTabs {
  const { t } = useDrawingTexts()
  // Tabs without a condition are shown at all times.
  const shown = computed(() => RIBBON_TABS.filter((tab) => tab.isShown?.(editor) ?? true))
  const tabs = useEditorTabs(host, {
    ids: RIBBON_TABS.map(({ id }) => id),
    // The ids above name every tab, shown or not; this list has only those that suit the
    // selection. A tab with a condition also passes its own id as its context.
    tabs: () =>
      shown.value.map(({ id, isShown, mobileHidden }) => ({
        id,
        label: t(`tab.${id}`),
        ...(isShown && { context: id }),
        ...(mobileHidden && { mobileHidden }),
      })),
  })
  // When the active tab has gone with its selection, no shown tab matches and the home tab's
  // component stands in.
  return {
    ...tabs,
    component: computed(() => shown.value.find(({ id }) => id === tabs.active.value)?.component ?? HomeTab),
  }
}
