import { defineAsyncComponent, type Component } from 'vue'
import type { DataPanelId } from './data-panels'

interface PanelBody {
  readonly component: Component
  readonly size?: 'sm' | 'md' | 'lg'
  /** The key of its title below "xlsx.panels", where that isn't its id. */
  readonly title?: string
  /** The same while an object is being changed. */
  readonly editTitle?: string
  /** The key of a sentence under the title. */
  readonly description?: string
}

const lazy = (load: () => Promise<{ readonly default: Component }>) => defineAsyncComponent(load)

/** What the dialog shows for each panel; loaded when it first opens. Panels are small unless they say so. */
export const panelBodies: Readonly<Record<DataPanelId, PanelBody>> = {
  pasteSpecial: { component: lazy(() => import('./PasteSpecialPanel.vue')) },
  numberFormat: {
    component: lazy(() => import('./XlsxFormatCellsDialog.vue')),
    size: 'md',
    title: 'formatCells',
    description: 'xlsx.panels.numberFormatDescription',
  },
  insertCells: { component: lazy(() => import('./CellShiftPanel.vue')) },
  deleteCells: { component: lazy(() => import('./CellShiftPanel.vue')) },
  moveCopySheet: { component: lazy(() => import('./sheets/MoveCopySheet.vue')) },
  unhideSheets: { component: lazy(() => import('./sheets/UnhideSheets.vue')) },
  statistics: { component: lazy(() => import('./sheets/WorkbookStatistics.vue')) },
  insertFunction: { component: lazy(() => import('./formulas/InsertFunction.vue')), size: 'md' },
  createNames: { component: lazy(() => import('./formulas/CreateNames.vue')) },
  names: { component: lazy(() => import('./formulas/NameManager.vue')), size: 'md', title: 'nameManager' },
  formulaAudit: {
    component: lazy(() => import('./formulas/FormulaAudit.vue')),
    size: 'md',
    title: 'formulaAuditing',
    description: 'xlsx.panels.formulaAuditingDescription',
  },
  filter: { component: lazy(() => import('./data/FilterRange.vue')), title: 'filterRange' },
  sort: { component: lazy(() => import('./data/SortPanel.vue')), size: 'md', title: 'customSort' },
  removeDuplicates: {
    component: lazy(() => import('./data/RemoveDuplicates.vue')),
    description: 'xlsx.panels.removeDuplicatesDescription',
  },
  validation: { component: lazy(() => import('./data/ValidationPanel.vue')), size: 'md', title: 'dataValidation' },
  conditionalFormatting: { component: lazy(() => import('./data/ConditionalFormatting.vue')), size: 'md' },
  table: { component: lazy(() => import('./data/CreateTable.vue')), title: 'createTable' },
  whatIf: { component: lazy(() => import('./data/WhatIfPanel.vue')), size: 'md' },
  chart: {
    component: lazy(() => import('./objects/ChartPanel.vue')),
    size: 'lg',
    title: 'insertChart',
    editTitle: 'editChart',
    description: 'xlsx.ui.chartSelectionHelp',
  },
  drawing: {
    component: lazy(() => import('./objects/ShapePanel.vue')),
    size: 'md',
    title: 'insertShape',
    editTitle: 'formatObject',
  },
  pivot: {
    component: lazy(() => import('./objects/PivotPanel.vue')),
    size: 'lg',
    title: 'insertPivotTable',
    editTitle: 'editPivotTable',
  },
  pivotData: { component: lazy(() => import('./objects/PivotRecords.vue')), size: 'lg' },
  hyperlink: { component: lazy(() => import('./objects/HyperlinkPanel.vue')), title: 'insertHyperlink' },
  comments: { component: lazy(() => import('./review/CommentsPanel.vue')), size: 'md' },
  accessibility: {
    component: lazy(() => import('./review/AccessibilityPanel.vue')),
    size: 'md',
    description: 'xlsx.panels.accessibilityDescription',
  },
  richText: {
    component: lazy(() => import('./RichTextPanel.vue')),
    size: 'lg',
    title: 'editRichText',
    description: 'xlsx.panels.richTextDescription',
  },
  cellStyles: {
    component: lazy(() => import('./settings/CellStylePanel.vue')),
    size: 'md',
    description: 'xlsx.panels.cellStylesDescription',
  },
  theme: {
    component: lazy(() => import('./settings/ThemePanel.vue')),
    size: 'md',
    title: 'themes',
    description: 'xlsx.panels.themeDescription',
  },
  pageLayout: { component: lazy(() => import('./settings/PageSetupPanel.vue')), size: 'md', title: 'pageSetup' },
  protection: {
    component: lazy(() => import('./settings/ProtectionPanel.vue')),
    size: 'md',
    description: 'xlsx.panels.protectionDescription',
  },
  externalLinks: { component: lazy(() => import('./settings/WorkbookLinks.vue')), size: 'md', title: 'workbookLinks' },
  connections: { component: lazy(() => import('./settings/ConnectionList.vue')), size: 'md' },
  locale: { component: lazy(() => import('./settings/RegionalFormat.vue')), title: 'regionalFormat' },
}
