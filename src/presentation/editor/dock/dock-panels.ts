import { type Component, defineAsyncComponent } from 'vue'

export type DockPanelId = 'format' | 'comments' | 'animations' | 'objects' | 'check' | 'layouts' | 'versions' | ReportId
/** Plain texts about the file and the slide. */
export const REPORTS = ['metadata', 'inspect', 'effects'] as const
export type ReportId = (typeof REPORTS)[number]

const ReportPanel = defineAsyncComponent(() => import('../reports/ReportPanel.vue'))

export interface DockPanel {
  readonly id: DockPanelId
  readonly component: Component
}

/** What stands at the right of the slide; the name of each is `pptx.dock.ID`. */
export const DOCK_PANELS: readonly DockPanel[] = [
  { id: 'format', component: defineAsyncComponent(() => import('../inspectors/FormatPane.vue')) },
  { id: 'comments', component: defineAsyncComponent(() => import('./CommentsPanel.vue')) },
  { id: 'animations', component: defineAsyncComponent(() => import('./AnimationsPanel.vue')) },
  { id: 'objects', component: defineAsyncComponent(() => import('./ObjectsPanel.vue')) },
  { id: 'check', component: defineAsyncComponent(() => import('../checks/CheckPanel.vue')) },
  { id: 'layouts', component: defineAsyncComponent(() => import('../layouts/LayoutsPanel.vue')) },
  { id: 'versions', component: defineAsyncComponent(() => import('./VersionsPanel.vue')) },
  ...REPORTS.map((id) => ({ id, component: ReportPanel })),
]
