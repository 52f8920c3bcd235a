import { defineAsyncComponent, type Component } from 'vue'
import type { DataPanelId } from './data-panels'

interface PanelBody {
  readonly component: Component
  readonly size?: 'sm' | 'md' | 'lg'
  /** A sentence under the title. */
  readonly isDescribed?: boolean
}

const lazy = (load: () => Promise<{ readonly default: Component }>) => defineAsyncComponent(load)

/** What the dialog shows for each panel; loaded when it first opens. Panels are small unless they say so. */
export const panelBodies: Readonly<Record<DataPanelId, PanelBody>> = {
  pasteSpecial: { component: lazy(() => import('./PasteSpecialPanel.vue')) },
  numberFormat: { component: lazy(() => import('./XlsxFormatCellsDialog.vue')), size: 'md' },
  insertCells: { component: lazy(() => import('./CellShiftPanel.vue')) },
  deleteCells: { component: lazy(() => import('./CellShiftPanel.vue')) },
  moveCopySheet: { component: lazy(() => import('./sheets/MoveCopySheet.vue')) },
  unhideSheets: { component: lazy(() => import('./sheets/UnhideSheets.vue')) },
  statistics: { component: lazy(() => import('./sheets/WorkbookStatistics.vue')) },
  insertFunction: { component: lazy(() => import('./formulas/InsertFunction.vue')), size: 'md' },
  createNames: { component: lazy(() => import('./formulas/CreateNames.vue')) },
  names: { component: lazy(() => import('./formulas/NameManager.vue')), size: 'md' },
  formulaAudit: { component: lazy(() => import('./formulas/FormulaAudit.vue')), size: 'md', isDescribed: true },
  filter: { component: lazy(() => import('./data/FilterRange.vue')) },
  sort: { component: lazy(() => import('./data/SortPanel.vue')), size: 'md' },
  removeDuplicates: { component: lazy(() => import('./data/RemoveDuplicates.vue')), isDescribed: true },
  validation: { component: lazy(() => import('./data/ValidationPanel.vue')), size: 'md' },
  conditionalFormatting: { component: lazy(() => import('./data/ConditionalFormatting.vue')), size: 'md' },
  table: { component: lazy(() => import('./data/CreateTable.vue')) },
  whatIf: { component: lazy(() => import('./data/WhatIfPanel.vue')), size: 'md' },
  chart: { component: lazy(() => import('./objects/ChartPanel.vue')), size: 'lg' },
  drawing: { component: lazy(() => import('./objects/ShapePanel.vue')), size: 'md' },
  pivot: { component: lazy(() => import('./objects/PivotPanel.vue')), size: 'lg' },
  pivotData: { component: lazy(() => import('./objects/PivotRecords.vue')), size: 'lg' },
  hyperlink: { component: lazy(() => import('./objects/HyperlinkPanel.vue')) },
  comments: { component: lazy(() => import('./review/CommentsPanel.vue')), size: 'md' },
  accessibility: { component: lazy(() => import('./review/AccessibilityPanel.vue')), size: 'md', isDescribed: true },
  richText: { component: lazy(() => import('./RichTextPanel.vue')), size: 'lg', isDescribed: true },
  cellStyles: { component: lazy(() => import('./settings/CellStylePanel.vue')), size: 'md', isDescribed: true },
  theme: { component: lazy(() => import('./settings/ThemePanel.vue')), size: 'md', isDescribed: true },
  pageLayout: { component: lazy(() => import('./settings/PageSetupPanel.vue')), size: 'md' },
  protection: { component: lazy(() => import('./settings/ProtectionPanel.vue')), size: 'md', isDescribed: true },
  externalLinks: { component: lazy(() => import('./settings/WorkbookLinks.vue')), size: 'md' },
  connections: { component: lazy(() => import('./settings/ConnectionList.vue')), size: 'md' },
  locale: { component: lazy(() => import('./settings/RegionalFormat.vue')) },
}
