/*
 * Ties each panel id to a dialog that is imported on demand, and the Record type makes the
 * compiler refuse an id without one.
 */
import type { Component } from 'vue'
import { lazyDialog } from '@/ui/controls'
import type { PanelId } from '../editor-panels'

/**
 * Exported by itself so that others can start the import PANELS uses.
 */
export const loadLinkDialog = () => import('./LinkDialog.vue')

/** The dialogs, each loaded when it is first needed. */
export const PANELS: Readonly<Record<PanelId, Component>> = {
  altText: lazyDialog(() => import('./AltTextDialog.vue')),
  properties: lazyDialog(() => import('./PropertiesDialog.vue')),
  chart: lazyDialog(() => import('./ChartDialog.vue')),
  smartArtText: lazyDialog(() => import('./SmartArtTextDialog.vue')),
  equation: lazyDialog(() => import('./EquationDialog.vue')),
  footer: lazyDialog(() => import('./FooterDialog.vue')),
  showSetup: lazyDialog(() => import('./ShowSetupDialog.vue')),
  link: lazyDialog(loadLinkDialog),
}
