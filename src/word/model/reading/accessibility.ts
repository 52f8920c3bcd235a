/*
 * Gathers accessibility problems of a document into one list. The title is checked first, then the
 * content controls, then headings and tables in a walk over blocks, and last pictures, drawings
 * and links in a walk over inline nodes. Issues therefore come grouped by check, not in text
 * order. The heading check carries the last level from block to block, so it depends on the order
 * of that walk.
 */
import { isControlInText } from './content-control-listing'
import type { ContentControl } from '../records/annotation'
import type { WordDocument } from '../records/document'
import { headingLevelOf } from '../structure'
import { inlineText } from '../text/text'
import { walkBlocks, walkInlineNodes } from '../text/walk'

export interface AccessibilityIssue {
  readonly id: string
  readonly rule:
    | 'document-title'
    | 'content-control-label'
    | 'heading-order'
    | 'table-header'
    | 'picture-alt'
    | 'drawing-alt'
    | 'link-text'
  readonly severity: 'warning' | 'error'
  readonly message: string
  /**
   * Absent for the document title, and for a control that names neither an inline node nor a
   * block.
   */
  readonly nodeId?: string
  readonly contentControlId?: string
  readonly suggestedHeadingLevel?: number
}

/**
 * A missing value counts as blank, and so does one of spaces only.
 */
const isBlank = (text: unknown) => typeof text !== 'string' || text.trim() === ''

/** What keeps some people from reading or filling in a document. */
export function checkAccessibility(document: WordDocument): AccessibilityIssue[] {
  const { documentProperties: properties = {}, contentControls, blocks } = document
  const issues: AccessibilityIssue[] = []
  // The first property whose name matches in any case decides, even if its value is blank.
  const title = Object.entries(properties).find(([name]) => name.toLowerCase() === 'title')?.[1]
  if (isBlank(title)) {
    const message = 'Add a descriptive document title.'
    issues.push({ id: 'a11y-document-title', rule: 'document-title', severity: 'warning', message })
  }
  for (const control of contentControls) {
    if (!isFilledIn(control) || !isBlank(control.title) || !isControlInText(document, control)) continue
    const nodeId = control.inlineNodeId ?? control.rootBlockIds?.[0] ?? control.blockIds?.[0]
    issues.push({
      id: `a11y-content-control-label-${control.id}`,
      rule: 'content-control-label',
      severity: 'error',
      message: 'Add a visible, descriptive label or instruction to this content control (WCAG 3.3.2).',
      ...(nodeId !== undefined && { nodeId }),
      contentControlId: control.id,
    })
  }
  // Zero means that no heading came yet, so a document may begin at level 3 without a warning.
  let previous = 0
  walkBlocks(blocks, (block) => {
    const { id: nodeId } = block
    if (block.type === 'paragraph') {
      const level = headingLevelOf(document, block)
      if (level === undefined) return
      if (previous > 0 && level > previous + 1) {
        issues.push({
          id: `a11y-heading-${nodeId}`,
          rule: 'heading-order',
          severity: 'warning',
          message: `Heading level jumps from ${previous} to ${level}.`,
          nodeId,
          suggestedHeadingLevel: previous + 1,
        })
      }
      // The level found counts from here on, not the suggested one: 1, 3, 4 gives a single issue,
      // at the 3. Paragraphs that aren't headings return earlier and leave it as it was.
      previous = level
    } else if (block.type === 'table' && !block.rows[0]?.isHeader) {
      // A table without rows gets here, too.
      const message = 'Mark the first table row as a header row.'
      issues.push({ id: `a11y-table-${nodeId}`, rule: 'table-header', severity: 'warning', message, nodeId })
    }
  })
  walkInlineNodes(blocks, (node) => {
    const { id: nodeId } = node
    // The kind in the id keeps issues of different checks apart.
    const add = (kind: 'picture' | 'drawing' | 'link', rule: AccessibilityIssue['rule'], message: string) =>
      issues.push({ id: `a11y-${kind}-${nodeId}`, rule, severity: 'error', message, nodeId })
    if (node.type === 'inlinePicture' && isBlank(node.altText)) {
      add('picture', 'picture-alt', 'Add alt text to this picture.')
    } else if (node.type === 'inlineDrawing' && isBlank(node.altText)) {
      add('drawing', 'drawing-alt', 'Add alt text to this drawing.')
    } else if (node.type === 'hyperlink' && isBlank(inlineText(node.children))) {
      add('link', 'link-text', 'Hyperlinks need descriptive text.')
    }
  })
  return issues
}

/** Groups and building blocks hold content; all other controls ask a person for something. */
const isFilledIn = ({ type }: ContentControl) =>
  !['group', 'docPartObj', 'docPartList', 'citation'].includes(type ?? '')
