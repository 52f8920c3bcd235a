/*
 * Assigns to each data panel the component that fills the dialog, together with its width and its
 * texts. The table is a Record over DataPanelId, so the type check rejects a new panel id until it
 * has an entry here, and an entry for an unknown id as well. Each import() stands inside a
 * function that is handed to lazyDialog, so building the table doesn't itself request a component.
 * Inserting and deleting cells use the same component file, and their entries hold nothing that
 * tells the two apart.
 */
import type { TextIn, TextKey } from '@/ui/base'
import type { Component } from 'vue'
import { lazyDialog } from '@/ui/controls'
import type { DataPanelId } from './data-panels'

/**
 * Texts are given as keys, not as words. Titles are relative to "xlsx.panels", as in
 * `formatCells`, while a description is a full key and can come from another group, as the chart's
 * `xlsx.ui.chartSelectionHelp` does. A panel without a title, such as `pasteSpecial`, needs a text
 * under its own id.
 */
interface PanelBody {
  /**
   * Holds the wrapped loader instead of the panel. The import paths are written out as literals,
   * which lets the bundler find the files and split them into chunks of their own.
   */
  readonly component: Component
  /**
   * `lg` is taken by the chart, the two pivot panels and the rich text panel; the others manage
   * with less.
   */
  readonly size?: 'sm' | 'md' | 'lg'
  /** The key of its title below "xlsx.panels", where that isn't its id. */
  readonly title?: TextIn<'xlsx.panels'>
  /** The same while an object is being changed. */
  readonly editTitle?: TextIn<'xlsx.panels'>
  /** The key of a sentence under the title. */
  readonly description?: TextKey
}

/**
 * Exported under a name, unlike the loaders written into the table, so that other code can request
 * the same panel. A module is evaluated once however often it is imported, so an earlier call and
 * the table's own use share one result.
 */
export const loadLinkPanel = () => import('./objects/HyperlinkPanel.vue')

/** What the dialog shows for each panel; loaded when it first opens. Panels are small unless they say so. */
export const panelBodies: Readonly<Record<DataPanelId, PanelBody>> = {
  pasteSpecial: { component: lazyDialog(() => import('./PasteSpecialPanel.vue')) },
  numberFormat: {
    component: lazyDialog(() => import('./XlsxFormatCellsDialog.vue')),
    size: 'md',
    title: 'formatCells',
    description: 'xlsx.panels.numberFormatDescription',
  },
  insertCells: { component: lazyDialog(() => import('./CellShiftPanel.vue')) },
  deleteCells: { component: lazyDialog(() => import('./CellShiftPanel.vue')) },
  moveCopySheet: { component: lazyDialog(() => import('./sheets/MoveCopySheet.vue')) },
  unhideSheets: { component: lazyDialog(() => import('./sheets/UnhideSheets.vue')) },
  statistics: { component: lazyDialog(() => import('./sheets/WorkbookStatistics.vue')) },
  insertFunction: { component: lazyDialog(() => import('./formulas/InsertFunction.vue')), size: 'md' },
  createNames: { component: lazyDialog(() => import('./formulas/CreateNames.vue')) },
  names: { component: lazyDialog(() => import('./formulas/NameManager.vue')), size: 'md', title: 'nameManager' },
  formulaAudit: {
    component: lazyDialog(() => import('./formulas/FormulaAudit.vue')),
    size: 'md',
    title: 'formulaAuditing',
    description: 'xlsx.panels.formulaAuditingDescription',
  },
  filter: { component: lazyDialog(() => import('./data/FilterRange.vue')), title: 'filterRange' },
  sort: { component: lazyDialog(() => import('./data/SortPanel.vue')), size: 'md', title: 'customSort' },
  removeDuplicates: {
    component: lazyDialog(() => import('./data/RemoveDuplicates.vue')),
    description: 'xlsx.panels.removeDuplicatesDescription',
  },
  validation: {
    component: lazyDialog(() => import('./data/ValidationPanel.vue')),
    size: 'md',
    title: 'dataValidation',
  },
  conditionalFormatting: { component: lazyDialog(() => import('./data/ConditionalFormatting.vue')), size: 'md' },
  table: { component: lazyDialog(() => import('./data/CreateTable.vue')), title: 'createTable' },
  whatIf: { component: lazyDialog(() => import('./data/WhatIfPanel.vue')), size: 'md' },
  chart: {
    component: lazyDialog(() => import('./objects/ChartPanel.vue')),
    size: 'lg',
    title: 'insertChart',
    editTitle: 'editChart',
    description: 'xlsx.ui.chartSelectionHelp',
  },
  drawing: {
    component: lazyDialog(() => import('./objects/ShapePanel.vue')),
    size: 'md',
    title: 'insertShape',
    editTitle: 'formatObject',
  },
  pivot: {
    component: lazyDialog(() => import('./objects/PivotPanel.vue')),
    size: 'lg',
    title: 'insertPivotTable',
    editTitle: 'editPivotTable',
  },
  pivotData: { component: lazyDialog(() => import('./objects/PivotRecords.vue')), size: 'lg' },
  hyperlink: { component: lazyDialog(loadLinkPanel), title: 'insertHyperlink' },
  comments: { component: lazyDialog(() => import('./review/CommentsPanel.vue')), size: 'md' },
  accessibility: {
    component: lazyDialog(() => import('./review/AccessibilityPanel.vue')),
    size: 'md',
    description: 'xlsx.panels.accessibilityDescription',
  },
  richText: {
    component: lazyDialog(() => import('./RichTextPanel.vue')),
    size: 'lg',
    title: 'editRichText',
    description: 'xlsx.panels.richTextDescription',
  },
  cellStyles: {
    component: lazyDialog(() => import('./settings/CellStylePanel.vue')),
    size: 'md',
    description: 'xlsx.panels.cellStylesDescription',
  },
  theme: {
    component: lazyDialog(() => import('./settings/ThemePanel.vue')),
    size: 'md',
    title: 'themes',
    description: 'xlsx.panels.themeDescription',
  },
  pageLayout: { component: lazyDialog(() => import('./settings/PageSetupPanel.vue')), size: 'md', title: 'pageSetup' },
  protection: {
    component: lazyDialog(() => import('./settings/ProtectionPanel.vue')),
    size: 'md',
    description: 'xlsx.panels.protectionDescription',
  },
  externalLinks: {
    component: lazyDialog(() => import('./settings/WorkbookLinks.vue')),
    size: 'md',
    title: 'workbookLinks',
  },
  connections: { component: lazyDialog(() => import('./settings/ConnectionList.vue')), size: 'md' },
  locale: { component: lazyDialog(() => import('./settings/RegionalFormat.vue')), title: 'regionalFormat' },
}
