import type { RichTextRun } from '../records/annotation'
import type { FieldNode, InlineNode } from '../records/inline'
import type { HeaderFooterRun } from '../records/section'
import { stableStringify } from '../stable-json'

/** Headers, footers and notes hold their text in plain runs. Changes to it are found on inline nodes that know their run. */

export type PlainRun = HeaderFooterRun | RichTextRun
type RunNode = InlineNode & { readonly run: PlainRun }

/** A run without its tracked change. A field is a node with its result inside. */
export function runNode(run: PlainRun, index: number): InlineNode {
  const id = `run-${index}`
  const text = 'text' in run ? run.text : ''
  const result = (value: string): readonly InlineNode[] => [
    { id: `${id}-result`, type: 'text', text: value, format: {} },
  ]
  const field = (fieldType: string, instruction: string, value: string): FieldNode & RunNode => {
    return { id, type: 'field', fieldType, instruction, children: result(value), run }
  }
  if ('type' in run && run.type === 'tab') return { id, type: 'tab', run } as RunNode
  if ('type' in run && run.type === 'object') return { ...run.node, id, run } as RunNode
  if ('fieldType' in run) return field(run.fieldType, run.instruction ?? '', run.cachedText || run.fieldType)
  if (run.field) return field(run.field.instruction.trim().split(/\s/)[0]!, run.field.instruction, text)
  return { id, type: 'text', text, format: {}, run } as RunNode
}

/** Runs with their tracked changes. Those of formats stay with their run: they don't say what was there before. */
export const runNodes = (runs: readonly PlainRun[]): InlineNode[] =>
  runs.map((run, index): InlineNode => {
    const { revision, ...plain } = run
    if (!revision || revision.type === 'format') return runNode(run, index)
    const { id: revisionId, type: changeType, ...by } = revision
    const children = [runNode(plain as PlainRun, index)]
    return { ...by, id: `revision-${index}`, type: 'revision', revisionId, changeType, children }
  })

/** The runs of such nodes, each naming the innermost change that it lies in. */
export function runsOfNodes<Kind extends PlainRun>(
  nodes: readonly InlineNode[],
  around: Pick<PlainRun, 'revision'> = {},
): Kind[] {
  return nodes.flatMap((node): Kind[] => {
    if (node.type === 'revision') {
      const { revisionId: id, changeType: type, author, date } = node
      const revision = { id, type, ...(author !== undefined && { author }), ...(date !== undefined && { date }) }
      return runsOfNodes<Kind>(node.children, { revision })
    }
    const { run } = node as RunNode
    return [{ ...run, ...(node.type === 'text' && { text: node.text }), ...around } as unknown as Kind]
  })
}

const isPlainText = (run: PlainRun) =>
  'text' in run && !('field' in run && run.field) && !('type' in run && run.type !== 'text')

/** Neighbouring texts as one run where nothing but their text differs. */
export function joinPlainRuns<Kind extends PlainRun>(runs: readonly Kind[]): Kind[] {
  const out: Kind[] = []
  const likeness = (run: Kind) => stableStringify({ ...run, text: '' })
  for (const run of runs) {
    const last = out.at(-1)
    if (last && isPlainText(last) && isPlainText(run) && likeness(last) === likeness(run)) {
      out[out.length - 1] = { ...last, text: `${(last as RichTextRun).text}${(run as RichTextRun).text}` }
    } else out.push(run)
  }
  return out
}
