/*
 * Runs one of two checks over a drawing's pages and keeps the findings as reactive state. The
 * review commands reach that state through `drawingIssues(editor)`, where `run` fills it and opens
 * the issues panel. Ignoring a finding works twice: it drops the matches from the current list at
 * once, and it records the id or rule in a set that is handed to each later check.
 */
import { type ShallowRef, shallowRef } from 'vue'
import { openPanel } from '@/ui/shell'
import { checkVsdxAccessibility, validateVsdxDiagram, type VsdxIssue } from '../../session'
import { drawingCommands, isLoaded } from './conditions'
import { perEditor } from './per-editor'

export type DrawingCheck = 'accessibility' | 'diagram'

/** What the last check found, without what people said to ignore. */
export interface DrawingIssues {
  /** Nothing before the first check. */
  readonly analysisIssues: Readonly<ShallowRef<readonly VsdxIssue[] | undefined>>
  readonly check: Readonly<ShallowRef<DrawingCheck | undefined>>
  run(check: DrawingCheck): void
  /** Goes to the page and selects what is wrong there. */
  selectIssue(issue: VsdxIssue): void
  ignoreIssue(issue: VsdxIssue): void
  /** Every finding of that kind, also at later checks. */
  ignoreRule(issue: VsdxIssue): void
}

const CHECKS = { accessibility: checkVsdxAccessibility, diagram: validateVsdxDiagram }

export const drawingIssues = perEditor((editor): DrawingIssues => {
  const analysisIssues = shallowRef<readonly VsdxIssue[]>()
  const check = shallowRef<DrawingCheck>()
  const ignoredIssueIds = new Set<string>()
  const ignoredRules = new Set<string>()
  return {
    analysisIssues,
    check,
    run(kind) {
      check.value = kind
      // A snapshot of the pages as they are now: later edits show only after another run.
      analysisIssues.value = CHECKS[kind](editor.pages.value, { ignoredIssueIds, ignoredRules })
      openPanel(editor.dock.right, 'issues')
    },
    selectIssue({ pageId, elementId }) {
      editor.openPage(pageId)
      // A finding without an `elementId` only opens its page.
      if (elementId !== undefined) editor.selection.select([elementId])
    },
    ignoreIssue({ id }) {
      ignoredIssueIds.add(id)
      // Assigns a new array because a `shallowRef` doesn't notice changes inside its value. Before
      // the first check this stays undefined, which differs from an empty list, a check without
      // findings.
      analysisIssues.value = analysisIssues.value?.filter((issue) => issue.id !== id)
    },
    ignoreRule({ rule }) {
      ignoredRules.add(rule)
      analysisIssues.value = analysisIssues.value?.filter((issue) => issue.rule !== rule)
    },
  }
})

export const issueCommands = drawingCommands(
  {
    'review.accessibility': {
      text: 'drawing.issue.run.accessibility',
      icon: 'accessibility',
      run: (editor) => drawingIssues(editor).run('accessibility'),
    },
    'review.diagram': {
      text: 'drawing.issue.run.diagram',
      icon: 'layout-flowchart',
      run: (editor) => drawingIssues(editor).run('diagram'),
    },
  },
  { can: [isLoaded], isUnlisted: true },
)
