import type { WorksheetState } from './model'

/** Rows or columns that close together. Indices count from 0; both ends belong to the group. */
export interface OutlineGroup {
  readonly level: number
  readonly start: number
  readonly end: number
  /** The row or column that stays when the group is closed, where the sheet has one. */
  readonly summary?: number
  readonly collapsed: boolean
}

export type Axis = 'row' | 'column'

/** The outline of one direction, level by level. */
export function outlineGroupsOf(sheet: WorksheetState, axis: Axis): readonly OutlineGroup[] {
  const isRow = axis === 'row'
  const levels = (isRow ? sheet.rowOutlineLevels : sheet.columnOutlineLevels) ?? {}
  const collapsed = new Set((isRow ? sheet.collapsedRows : sheet.collapsedColumns) ?? [])
  const count = isRow ? sheet.rowCount : sheet.columnCount
  const isAfter = (isRow ? sheet.summaryBelow : sheet.summaryRight) !== false
  const indices = Object.keys(levels).map(Number)
  const groups: OutlineGroup[] = []
  const deepest = indices.reduce((most, index) => Math.max(most, levels[index]!), 0)
  for (let level = 1; level <= deepest; level++) {
    let start = -1
    let end = -1
    const close = () => {
      if (start < 0) return
      const summary = isAfter ? end + 1 : start - 1
      const hasSummary = summary >= 0 && summary < count
      groups.push({
        level,
        start,
        end,
        ...(hasSummary ? { summary } : {}),
        collapsed: hasSummary && collapsed.has(summary),
      })
      start = -1
    }
    for (const index of indices) {
      if (levels[index]! < level) continue
      if (start >= 0 && index !== end + 1) close()
      if (start < 0) start = index
      end = index
    }
    close()
  }
  return groups
}
