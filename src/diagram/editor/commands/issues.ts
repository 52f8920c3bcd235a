import { type ShallowRef, shallowRef } from 'vue'
import { checkVsdxAccessibility, validateVsdxDiagram, type VsdxIssue } from '../../session'
import { perEditor } from './per-editor'

export type DrawingCheck = 'accessibility' | 'diagram'

/** What the last check found, without what people said to ignore. */
export interface DrawingIssues {
  /** Nothing before the first check. */
  readonly list: Readonly<ShallowRef<readonly VsdxIssue[] | undefined>>
  readonly check: Readonly<ShallowRef<DrawingCheck | undefined>>
  run(check: DrawingCheck): void
  /** Goes to the page and selects what is wrong there. */
  select(issue: VsdxIssue): void
  ignore(issue: VsdxIssue): void
  /** Every finding of that kind, also at later checks. */
  ignoreRule(issue: VsdxIssue): void
}

const CHECKS = { accessibility: checkVsdxAccessibility, diagram: validateVsdxDiagram }

export const drawingIssues = perEditor((editor): DrawingIssues => {
  const list = shallowRef<readonly VsdxIssue[]>()
  const check = shallowRef<DrawingCheck>()
  const ignoredIssueIds = new Set<string>()
  const ignoredRules = new Set<string>()
  return {
    list,
    check,
    run(kind) {
      check.value = kind
      list.value = CHECKS[kind](editor.pages.value, { ignoredIssueIds, ignoredRules })
      editor.dock.right.value = 'issues'
    },
    select({ pageId, elementId }) {
      editor.openPage(pageId)
      if (elementId !== undefined) editor.selection.select([elementId])
    },
    ignore({ id }) {
      ignoredIssueIds.add(id)
      list.value = list.value?.filter((issue) => issue.id !== id)
    },
    ignoreRule({ rule }) {
      ignoredRules.add(rule)
      list.value = list.value?.filter((issue) => issue.rule !== rule)
    },
  }
})
