/*
 * Turns lines of runs into paragraph blocks and their runs into inline nodes. Repeated comment ids
 * are taken out across paragraphs first, then each run is wrapped from the inside out. Node ids
 * are built from the caller's key and the positions of paragraph and run, so two bodies with the
 * same key get the same ids.
 */
import {
  controlledNodes,
  fieldOfRun,
  type InlineNode,
  linePropertiesOf,
  type MarkupRevision,
  type ParagraphBlock,
  type RevisionNode,
  type RichTextParagraph,
  type RichTextRun,
} from '@/word/model'

/** A comment has one place: in its first paragraph. */
function withCommentsOnce(body: readonly RichTextParagraph[]): readonly RichTextParagraph[] {
  const seen = new Set<string>()
  return body.map((line) => {
    const here = line.runs.flatMap(({ comments = [] }) => comments)
    if (here.length === 0) return line
    // A copy from before this paragraph's ids are added, so that several runs of one paragraph may
    // share a comment. With c1 on two runs of the first paragraph and one of the second, only the
    // second paragraph loses it.
    const before = new Set(seen)
    for (const id of here) seen.add(id)
    if (!here.some((id) => before.has(id))) return line
    const runs = line.runs.map(({ comments = [], ...run }) => {
      const own = comments.filter((id) => !before.has(id))
      return own.length > 0 ? { ...run, comments: own } : run
    })
    return { ...line, runs }
  })
}

/** Paragraphs of comments and notes as blocks, so that they are written like all others. */
export function richTextBlocks(
  body: readonly RichTextParagraph[],
  key: string,
  lead: readonly InlineNode[] = [],
): ParagraphBlock[] {
  // An empty body still gives one paragraph, so that `lead` has a place to stand.
  const paragraphs = withCommentsOnce(body.length > 0 ? body : [{ runs: [] }])
  return paragraphs.map(({ runs, format = {}, changes, ...line }: RichTextParagraph, index) => ({
    id: `${key} ${index}`,
    type: 'paragraph',
    format,
    ...linePropertiesOf(line),
    ...changes,
    children: [
      ...(index === 0 ? lead : []),
      ...controlledNodes(runs, `${key} ${index}`, (run, at) => [nodeOf(run, `${key} ${index} ${at}`)]),
    ],
  }))
}

/**
 * The order of wrapping matters: a field encloses the text or object, a tracked change encloses
 * the field, and a link encloses them all.
 */
function nodeOf(run: RichTextRun, id: string): InlineNode {
  const { text, format = {}, hyperlink, field, revision } = run
  let node: InlineNode = run.type === 'object' ? run.node : { id, type: 'text', text, format }
  if (field) node = fieldOfRun(field, `${id} field`, [node])
  if (revision) node = trackedNode(node, revision)
  return hyperlink ? { id: `${id} link`, type: 'hyperlink', ...hyperlink, children: [node] } : node
}

/** A run's node with the change that the run names. */
export function trackedNode(node: InlineNode, revision: MarkupRevision): RevisionNode {
  // The revision's `id` and `type` are renamed because the node has its own. An earlier format has
  // no text to go with it, so an empty text node carries it.
  const { id: revisionId, type: changeType, previousFormat, ...who } = revision
  const id = `${node.id} change`
  return {
    ...who,
    id,
    type: 'revision',
    revisionId,
    changeType,
    children: [node],
    ...(previousFormat && {
      previousChildren: [{ id: `${id} before`, type: 'text', text: '', format: previousFormat }],
    }),
  }
}

/** A record's text as paragraphs, when it has no richer form that agrees with it. */
export const bodyOf = ({ text, body }: { readonly text: string; readonly body?: readonly RichTextParagraph[] }) =>
  body?.length ? body : text.split('\n').map((line): RichTextParagraph => ({ runs: line ? [{ text: line }] : [] }))
