import { type Component, defineAsyncComponent } from 'vue'
import type { PanelId } from '../editor-panels'

/** The dialogs, each loaded when it is first needed. */
export const PANELS: Readonly<Record<PanelId, Component>> = {
  altText: defineAsyncComponent(() => import('./AltTextDialog.vue')),
  properties: defineAsyncComponent(() => import('./PropertiesDialog.vue')),
  chart: defineAsyncComponent(() => import('./ChartDialog.vue')),
  smartArtText: defineAsyncComponent(() => import('./SmartArtTextDialog.vue')),
  equation: defineAsyncComponent(() => import('./EquationDialog.vue')),
  footer: defineAsyncComponent(() => import('./FooterDialog.vue')),
  showSetup: defineAsyncComponent(() => import('./ShowSetupDialog.vue')),
  link: defineAsyncComponent(() => import('./LinkDialog.vue')),
}
