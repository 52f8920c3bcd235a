import {
  type controlsRound,
  hasPhoneticGuide,
  type InlineNode,
  inlineText,
  linePropertiesOf,
  linesOfTable,
  type MarkupRevision,
  type ParagraphBlock,
  type ParagraphChanges,
  type RevisionNode,
  type RichTextParagraph,
  type RichTextRun,
  runFormatOf,
  stableStringify,
  type TextFormat,
  type WordBlock,
} from '@/word/model'
import { defined } from './formats'

type Around = Pick<RichTextRun, 'bookmarks' | 'comments' | 'controls' | 'hyperlink' | 'revision'>

/** A tracked change as runs of headers and notes name it. */
export function markupRevision(node: RevisionNode): MarkupRevision {
  const { revisionId: id, changeType: type, author, date, previousChildren } = node
  const [before] = previousChildren ?? []
  const previousFormat = before && 'format' in before ? (before.format as TextFormat | undefined) : undefined
  return defined({ id, type, author, date, previousFormat })
}

/** Those of a paragraph apart from its text. */
export function paragraphChanges(block: ParagraphBlock): { readonly changes?: ParagraphChanges } {
  const { markRevision, markFormatRevision, propertyRevision } = block
  if (!markRevision && !markFormatRevision && !propertyRevision) return {}
  return { changes: defined({ markRevision, markFormatRevision, propertyRevision }) }
}

/** The runs of a comment or note. Marks show nothing. */
export function richTextRuns(nodes: readonly InlineNode[], around: Around = {}): RichTextRun[] {
  const runs: RichTextRun[] = []
  const add = (run: RichTextRun) => {
    const last = runs.at(-1)
    const joins =
      last &&
      !last.field &&
      !run.field &&
      run.type !== 'object' &&
      stableStringify({ ...last, text: '' }) === stableStringify({ ...run, text: '' })
    if (joins) runs[runs.length - 1] = { ...last, text: last.text + run.text }
    else runs.push(run)
  }
  for (const node of nodes) {
    switch (node.type) {
      case 'text':
        add({ text: node.text, format: runFormatOf(node), ...around })
        break
      case 'tab':
        add({ text: '\t', ...(node.format && { format: node.format }), ...around })
        break
      case 'break':
        if (node.breakType === 'line') add({ text: '\n', ...around })
        break
      case 'inlinePicture':
      case 'inlineShape':
      case 'inlineDrawing':
        runs.push({ type: 'object', text: '', node, ...around })
        break
      case 'math':
        runs.push({ type: 'object', text: node.textFallback, node, ...around })
        break
      case 'hyperlink': {
        const { url, anchor, tooltip } = node
        const hyperlink = defined({ url, anchor, tooltip })
        for (const run of richTextRuns(node.children, { ...around, hyperlink })) add(run)
        break
      }
      case 'revision': {
        const revision = markupRevision(node)
        for (const run of richTextRuns(node.children, { ...around, revision })) add(run)
        break
      }
      case 'field': {
        const text = richTextRuns(node.children)
        add({
          text: text.map((run) => run.text).join(''),
          ...(text[0]?.format && { format: text[0].format }),
          field: { instruction: node.instruction, ...(node.locked && { locked: true }) },
          ...around,
        })
        break
      }
      case 'commentAnchor': {
        const comments = [...(around.comments ?? []), node.commentId]
        for (const run of richTextRuns(node.children, { ...around, comments })) add(run)
        break
      }
      case 'bookmark': {
        const bookmarks = [...(around.bookmarks ?? []), node.name]
        for (const run of richTextRuns(node.children, { ...around, bookmarks })) add(run)
        break
      }
      default: {
        if (!('children' in node)) break
        if (hasPhoneticGuide(node)) {
          runs.push({ type: 'object', text: inlineText(node.children), node, ...around })
          break
        }
        const controlId = node.type === 'inlineGroup' ? node.contentControlId : undefined
        const inside =
          controlId === undefined ? around : { ...around, controls: [...(around.controls ?? []), controlId] }
        const held = richTextRuns(node.children, inside)
        // An empty control needs a run to stand at.
        for (const run of held.length > 0 || controlId === undefined ? held : [{ text: '', ...inside }]) add(run)
      }
    }
  }
  return runs
}

type ControlsRound = ReturnType<typeof controlsRound>

/** The content controls round a block that were just read, the outermost first. */
export const controlIdsRound = (around: ControlsRound | undefined, id: string): readonly string[] =>
  (around?.get(id) ?? []).map((control) => control.id)

export function richTextParagraph(block: ParagraphBlock, controls: readonly string[] = []): RichTextParagraph {
  const { children, format } = block
  return {
    runs: richTextRuns(children),
    ...(Object.keys(format).length > 0 && { format }),
    ...linePropertiesOf(block),
    ...paragraphChanges(block),
    ...(controls.length > 0 && { controls }),
  }
}

/** All paragraphs: comments and notes are lists of these, and those in tables say so. */
export function richText(
  blocks: readonly WordBlock[],
  around?: ControlsRound,
  outer: readonly string[] = [],
): RichTextParagraph[] {
  return blocks.flatMap((block) => {
    const controls = [...outer, ...controlIdsRound(around, block.id)]
    if (block.type === 'paragraph') return [richTextParagraph(block, controls)]
    if (block.type !== 'table') return []
    return linesOfTable(block, (inner) => richText(inner, around, controls))
  })
}

export const richTextOf = (body: readonly RichTextParagraph[]): string =>
  body
    .map((paragraph) => paragraph.runs.map((run) => (run.revision?.type === 'delete' ? '' : run.text)).join(''))
    .join('\n')
