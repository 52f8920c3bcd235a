import { type Component } from 'vue'
import { lazyPart } from '@/ui/base'

export type DockPanelId =
  | 'format'
  | 'comments'
  | 'notes'
  | 'animations'
  | 'objects'
  | 'check'
  | 'layouts'
  | 'versions'
  | ReportId
/** Plain texts about the file and the slide. */
export const REPORTS = ['metadata', 'inspect', 'effects'] as const
export type ReportId = (typeof REPORTS)[number]

const ReportPanel = lazyPart(() => import('../reports/ReportPanel.vue'))

export interface DockPanel {
  readonly id: DockPanelId
  readonly component: Component
}

/** What stands at the right of the slide; the name of each is `pptx.dock.ID`. */
export const DOCK_PANELS: readonly DockPanel[] = [
  { id: 'format', component: lazyPart(() => import('../inspectors/FormatPane.vue')) },
  { id: 'comments', component: lazyPart(() => import('./CommentsPanel.vue')) },
  // On phones, where there is no room for them below the slide.
  { id: 'notes', component: lazyPart(() => import('./NotesPanel.vue')) },
  { id: 'animations', component: lazyPart(() => import('./AnimationsPanel.vue')) },
  { id: 'objects', component: lazyPart(() => import('./ObjectsPanel.vue')) },
  { id: 'check', component: lazyPart(() => import('../checks/CheckPanel.vue')) },
  { id: 'layouts', component: lazyPart(() => import('../layouts/LayoutsPanel.vue')) },
  { id: 'versions', component: lazyPart(() => import('./VersionsPanel.vue')) },
  ...REPORTS.map((id) => ({ id, component: ReportPanel })),
]
