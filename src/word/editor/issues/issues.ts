/*
 * Merges what proofing and the accessibility check find into one list of issues that can be shown,
 * reached, fixed or ignored. Both are mapped to a common shape in `found`, from which the visible
 * list and the ignored count are derived. Accessibility findings and locations come from
 * `analyzedDocument`, while selection, jumps and replacements read `snapshot`, so the lookups
 * there allow for a node that isn't found. Fixes become a single document command chosen by the
 * issue's rule.
 */
import { computed, type ComputedRef, ref } from 'vue'
import {
  type AccessibilityIssue,
  blockPlainText,
  checkAccessibility,
  type DocxCommand,
  findBlock,
  findInlineNode,
  findParagraph,
  inlineOffsetOf,
  inlineText,
  paragraphText,
  walkBlocks,
  walkInlineNodes,
} from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import { replacingMatch } from '../navigation/find'
import { tableSelection } from '../selection/selection'
import { type DocxProofing, type ProofingIssue, useDocxProofing } from './proofing'

export interface DocxIssue extends Pick<AccessibilityIssue, 'id' | 'severity' | 'nodeId' | 'contentControlId'> {
  readonly category: 'accessibility' | 'spelling' | 'grammar'
  /** Those of one kind can be ignored together. */
  readonly kind: string
  /**
   * Missing on proofing mistakes, which is how `commandOf` knows that it has no command for them.
   */
  readonly rule?: AccessibilityIssue['rule']
  /** What a checker of spelling and grammar has found. */
  readonly proofing?: ProofingIssue
  readonly message: string
  /** The text around it, or the number of a table without one. */
  readonly location?: string
  /** What its button says; nothing when people have to see to it themselves. */
  readonly fix?: string
  /** The fix needs a text, for which this is a start. */
  readonly draft?: string
  /**
   * The heading level suggested for a `heading-order` issue; it picks the style that the fix
   * applies.
   */
  readonly level?: number
}

export interface DocxIssues extends DocxProofing {
  /** Without those that were ignored, which lasts as long as the editor. */
  readonly issues: ComputedRef<readonly DocxIssue[]>
  readonly ignoredIssueCount: ComputedRef<number>
  /** The first one that the selection touches. */
  readonly activeIssueId: ComputedRef<string | undefined>
  revealIssue(issue: DocxIssue): void
  /** Puts another text in the place of a mistake. */
  replaceMistake(mistake: ProofingIssue, text: string): void
  /** Answers whether it is done. */
  fixIssue(issue: DocxIssue, text?: string): boolean
  /**
   * With `all`, the issue's kind is ignored instead of its id, which also hides those of that kind
   * found later.
   */
  ignoreIssue(issue: DocxIssue, all?: boolean): void
  showIgnoredIssues(): void
}

const MOST = 72
function short(text: string): string {
  // U+FFFC stands for an object within text and would show as a box, so it becomes a space before
  // runs of white space shrink to one. A line of 80 characters is cut to 69 plus the ellipsis; one
  // of 72 stays whole.
  const line = text.replaceAll('\uFFFC', ' ').replace(/\s+/g, ' ').trim()
  return line.length > MOST ? `${line.slice(0, MOST - 3)}…` : line
}

export function useDocxIssues(editor: DocxEditorController): DocxIssues {
  const { tr } = editor
  const ignored = ref<ReadonlySet<string>>(new Set())
  // Ids and kinds share one set. The `proofing:` prefix given to mistakes keeps theirs apart from
  // those of the accessibility check.
  const isIgnored = ({ id, kind }: DocxIssue) => ignored.value.has(id) || ignored.value.has(kind)
  const accessibility = computed(() => checkAccessibility(editor.analyzedDocument.value))
  const proofing = useDocxProofing(editor)

  // Numbers tables from 1 in the order of the walk; the map's size before each insertion is the
  // count so far.
  const tableNumbers = computed(() => {
    const numbers = new Map<string, number>()
    walkBlocks(editor.analyzedDocument.value.blocks, ({ type, id }) => {
      if (type === 'table') numbers.set(id, numbers.size + 1)
    })
    return numbers
  })
  // The id may name a block or something inside a paragraph. Blocks are tried first; an inline
  // node is described by the text of its whole paragraph, and an id that is not found gives an
  // empty string.
  function locationOf(nodeId: string): string {
    const { value: document } = editor.analyzedDocument
    const block = findBlock(document, nodeId)
    if (block) {
      return short(blockPlainText(block)) || tr('issues.tableNumber', { number: tableNumbers.value.get(nodeId) ?? 1 })
    }
    const paragraph = findInlineNode(document, nodeId)?.paragraph
    return paragraph ? short(paragraphText(paragraph)) : ''
  }

  // Undefined and an empty string differ here: undefined means that the fix takes no text, an
  // empty string that people start from nothing. A title starts from the file name without
  // ".docx", a link from its present text.
  function draftOf({ rule, nodeId }: AccessibilityIssue): string | undefined {
    if (rule === 'table-header' || rule === 'heading-order') return undefined
    if (rule === 'document-title') return editor.editorFileName.value.replace(/\.docx$/i, '')
    const node = nodeId === undefined ? undefined : findInlineNode(editor.analyzedDocument.value, nodeId)?.node
    return node?.type === 'hyperlink' ? inlineText(node.children) : ''
  }

  const headingStyle = (level: number): string => {
    // Matches ids and names alike, in either case: for level 2 both "Heading2" and "heading 2"
    // fit, but not "Heading 21". Without a match the id is made up from the level.
    const pattern = new RegExp(`^heading\\s*${level}$`, 'i')
    const style = editor.snapshot.value.document.styles.find(({ id, name }) => pattern.test(id) || pattern.test(name))
    return style?.id ?? `Heading${level}`
  }

  // Proofing mistakes stand before accessibility issues, and `activeIssueId` takes the first
  // match, so a mistake under the caret wins over an issue of its paragraph.
  const found = computed((): readonly DocxIssue[] => [
    ...proofing.proofingIssues.value.map((mistake): DocxIssue => {
      const category = mistake.type === 'spelling' ? 'spelling' : 'grammar'
      return {
        id: `proofing:${mistake.id}`,
        category,
        kind: `proofing:${mistake.type}`,
        severity: category === 'spelling' ? 'error' : 'warning',
        message: mistake.message,
        location: locationOf(mistake.blockId),
        nodeId: mistake.blockId,
        proofing: mistake,
      }
    }),
    ...accessibility.value.map((issue): DocxIssue => {
      const { id, rule, severity, nodeId, contentControlId, suggestedHeadingLevel: level } = issue
      const draft = draftOf(issue)
      // An empty location is falsy, so the spread below leaves the property out altogether.
      const location = nodeId === undefined ? '' : locationOf(nodeId)
      return {
        id,
        category: 'accessibility',
        kind: rule,
        rule,
        severity,
        message: tr(`issues.message.${rule}`),
        fix: tr(`issues.fix.${rule}`, { level }),
        ...(location && { location }),
        ...(nodeId !== undefined && { nodeId }),
        ...(contentControlId !== undefined && { contentControlId }),
        ...(draft !== undefined && { draft }),
        ...(level !== undefined && { level }),
      }
    }),
  ])
  const issues = computed(() => found.value.filter((issue) => !isIgnored(issue)))

  const activeIssueId = computed(() => {
    const { document, selection } = editor.snapshot.value
    if (!selection || issues.value.length === 0) return undefined
    const { anchor, focus, objectIds = [] } = selection
    // Gathers what counts as touched: the anchor's block, the selected objects and the inline
    // nodes of the anchor's paragraph. A link's issue is therefore active with the caret anywhere
    // in its paragraph.
    const inside = new Set([anchor.blockId, ...objectIds])
    const paragraph = findParagraph(document, anchor.blockId)
    if (paragraph) walkInlineNodes([paragraph], ({ id }) => void inside.add(id))
    const controlId = editor.selectedContentControl.value?.id
    return issues.value.find(({ proofing: mistake, nodeId, contentControlId }) => {
      // Both ends are inclusive: for a mistake from 0 to 3, a caret at 3, just behind the word,
      // still touches it.
      if (mistake)
        return mistake.blockId === anchor.blockId && anchor.offset <= mistake.end && focus.offset >= mistake.start
      // An issue with a content control is judged by the selected control alone, even if it has a
      // node too.
      return contentControlId === undefined
        ? nodeId !== undefined && inside.has(nodeId)
        : contentControlId === controlId
    })?.id
  })

  function commandOf(
    { rule, nodeId = '', contentControlId = '', level = 1 }: DocxIssue,
    text: string,
  ): DocxCommand | undefined {
    switch (rule) {
      case 'table-header':
        return { type: 'table.format', tableId: nodeId, format: { repeatHeaderRow: true } }
      case 'heading-order':
        return { type: 'paragraph.format', blockIds: [nodeId], format: { styleId: headingStyle(level) } }
      case 'document-title':
        return { type: 'document.title.set', title: text }
      case 'picture-alt':
        return { type: 'picture.format', pictureId: nodeId, format: { altText: text } }
      case 'drawing-alt':
        return { type: 'drawing.format', drawingId: nodeId, format: { altText: text } }
      case 'link-text':
        return { type: 'link.text.set', linkId: nodeId, text }
      case 'content-control-label':
        return { type: 'contentControl.update', id: contentControlId, title: text }
      // Proofing mistakes have no rule and are corrected through `replaceMistake`, so `fixIssue`
      // answers false for them.
      case undefined:
        return undefined
    }
  }

  return {
    ...proofing,
    issues,
    activeIssueId,
    ignoredIssueCount: computed(() => found.value.filter(isIgnored).length),
    replaceMistake({ blockId, start, end }, text) {
      const paragraph = findParagraph(editor.snapshot.value.document, blockId)
      if (!paragraph) return
      // The text is read afresh from the current paragraph, not taken from the mistake's message.
      const mistake = { blockId, start, end, text: paragraphText(paragraph).slice(start, end) }
      editor.applyChange(replacingMatch(mistake, text))
    },
    // Goes from the most exact target to the least: a mistake's range, a content control, an
    // inline node, and last a block.
    revealIssue({ nodeId, contentControlId, proofing: mistake }) {
      const { document } = editor.snapshot.value
      if (mistake) return void editor.revealText(mistake.blockId, mistake.start, mistake.end)
      if (contentControlId !== undefined) return editor.selectContentControl(contentControlId)
      if (nodeId === undefined) return
      const place = findInlineNode(document, nodeId)
      if (place) {
        const { node, paragraph } = place
        // These have no text to mark, so they are selected as objects and scrolled to by their own
        // id.
        if (node.type === 'inlinePicture' || node.type === 'inlineDrawing') {
          editor.selectObject(nodeId, paragraph.id)
          return void editor.revealInlineObject(nodeId, paragraph.id)
        }
        // The range runs from where the node begins in the paragraph over the length of its text:
        // a link of 4 characters at offset 10 is shown as 10 to 14.
        const start = inlineOffsetOf(paragraph.children, nodeId) ?? 0
        return void editor.revealText(paragraph.id, start, start + inlineText([node]).length)
      }
      const block = findBlock(document, nodeId)
      if (!block) return
      const at = { blockId: nodeId, offset: 0 }
      editor.setEditorSelection(block.type === 'table' ? tableSelection(nodeId) : { anchor: at, focus: at })
      void editor.revealBlock(nodeId)
    },
    fixIssue(issue, text = '') {
      const command = commandOf(issue, text.trim())
      // Also false when the editor returns no result for the change, so a caller can keep the
      // issue's form open.
      return command !== undefined && editor.applyChange(command) !== undefined
    },
    ignoreIssue: ({ id, kind }, all = false) => (ignored.value = new Set([...ignored.value, all ? kind : id])),
    showIgnoredIssues: () => (ignored.value = new Set()),
  }
}
