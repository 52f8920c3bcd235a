import type {
  FieldNode,
  HeaderFooter,
  HeaderFooterMarkup,
  HeaderFooterRun,
  InlineNode,
  RichTextParagraph,
  RichTextRun,
  WordNote,
  WordSection,
} from '@/word/model'
import { alignItems } from './align-items'
import type { BlockComparison } from './block-redline'
import type { ChangePlace } from './change-marks'
import { combineInlines } from './combine-paragraphs'
import { type InlineComparison, redlineInlines } from './inline-redline'
import { similarity, type Tokenizer } from './tokens'

/** Headers, footers and notes hold their text in plain runs. They are compared as inline nodes that know their run. */

type Run = HeaderFooterRun | RichTextRun
type RunNode = InlineNode & { readonly run: Run }

function nodeOf(run: Run, index: number): RunNode {
  const id = `run-${index}`
  const text = 'text' in run ? run.text : ''
  const result = (value: string): readonly InlineNode[] => [
    { id: `${id}-result`, type: 'text', text: value, format: {} },
  ]
  const field = (fieldType: string, instruction: string, value: string): FieldNode & RunNode => {
    return { id, type: 'field', fieldType, instruction, children: result(value), run }
  }
  if ('type' in run && run.type === 'tab') return { id, type: 'tab', run }
  if ('type' in run && run.type === 'object') return { ...run.node, id, run } as RunNode
  if ('fieldType' in run) return field(run.fieldType, run.instruction ?? '', run.cachedText || run.fieldType)
  if (run.field) return field(run.field.instruction.trim().split(/\s/)[0]!, run.field.instruction, text)
  return { id, type: 'text', text, format: {}, run }
}

function runOf(node: RunNode): Run {
  return node.type === 'text' ? ({ ...node.run, text: node.text } as Run) : node.run
}

/** Nothing when both say the same. */
function redlineRuns<Kind extends Run>(
  comparison: InlineComparison,
  original: readonly Kind[],
  revised: readonly Kind[],
  place: ChangePlace,
): Kind[] | undefined {
  const nodes = revised.map(nodeOf)
  // Pictures would need a place in the part of the revised document.
  const adopt = (removed: readonly InlineNode[]) => removed.filter((node) => /^(text|tab|field)$/.test(node.type))
  const marked = redlineInlines({ ...comparison, adopt }, original.map(nodeOf), nodes, place, false)
  return marked === nodes ? undefined : runsOf<Kind>(marked)
}

function runsOf<Kind extends Run>(marked: readonly InlineNode[]): Kind[] {
  return marked.flatMap((node) => {
    if (node.type !== 'revision') return [runOf(node as RunNode) as Kind]
    const { revisionId: id, changeType: type, author, date } = node
    const revision = { id, type, ...(author !== undefined && { author }), ...(date !== undefined && { date }) }
    return (node.children as readonly RunNode[]).map((child) => ({ ...runOf(child), revision }) as unknown as Kind)
  })
}

/** The revised runs with the pending changes of both; nothing when the original ones have none of their own. */
export function combineRuns<Kind extends Run>(
  comparison: BlockComparison,
  original: readonly Kind[],
  revised: readonly Kind[],
  place: ChangePlace,
): Kind[] | undefined {
  const nodesOf = (runs: readonly Run[]) =>
    runs.map((run, index): InlineNode => {
      const { revision, ...plain } = run
      if (!revision || revision.type === 'format') return nodeOf(run, index)
      const { id: revisionId, type: changeType, ...by } = revision
      const children = [nodeOf(plain as Run, index)]
      return { ...by, id: `revision-${index}`, type: 'revision', revisionId, changeType, children }
    })
  const nodes = nodesOf(revised)
  const adopt = (added: readonly InlineNode[]) => added.filter((node) => /^(text|tab|field)$/.test(node.type))
  const scope = { ...comparison.scope, formatting: false }
  const combined = combineInlines({ ...comparison, scope, adopt }, nodesOf(original), nodes, place)
  return combined === nodes ? undefined : runsOf<Kind>(combined)
}

export const variants = { default: 'content', first: 'firstPageContent', even: 'evenPageContent' } as const

/** Marks what changed in headers and footers that both documents have. */
export function redlineSections(
  comparison: InlineComparison,
  originals: readonly WordSection[],
  reviseds: readonly WordSection[],
  blockId: string | undefined,
): readonly WordSection[] {
  return reviseds.map((section, index) => {
    const original = originals[index]
    if (!original) return section
    let next = section
    for (const part of ['header', 'footer'] as const) {
      for (const [slot, key] of Object.entries(variants)) {
        const before: HeaderFooter[typeof key] = original[part]?.[key]
        const after: HeaderFooter[typeof key] = section[part]?.[key]
        const place = { blockId: blockId ?? section.id, headerFooter: { sectionId: section.id, part, slot } }
        const content = after?.map((markup, line) => redlineMarkup(comparison, before?.[line], markup, place))
        if (!content?.some((markup, line) => markup !== after![line])) continue
        next = { ...next, [part]: { ...next[part], [key]: content } }
      }
    }
    return next
  })
}

function redlineMarkup(
  comparison: InlineComparison,
  original: HeaderFooterMarkup | undefined,
  revised: HeaderFooterMarkup,
  place: ChangePlace,
): HeaderFooterMarkup {
  if (original?.table || revised.table) return revised
  const markup = redlineRuns(comparison, original?.runs ?? [], revised.runs, place)
  return markup ? { ...revised, markup } : revised
}

/** Marks what changed in notes that both documents have. New and deleted ones are marked where the text refers to them. */
export function redlineNotes(
  comparison: InlineComparison & { readonly tokenizer: Tokenizer },
  kind: 'footnote' | 'endnote',
  originals: readonly WordNote[],
  reviseds: readonly WordNote[],
  blockId: string | undefined,
): readonly WordNote[] {
  const steps = alignItems<WordNote>(originals, reviseds, {
    keyOf: ({ text }) => text,
    likeness(a, b) {
      const value = similarity(comparison.tokenizer.text(a.text), comparison.tokenizer.text(b.text))
      return value > 0.5 ? value : undefined
    },
  })
  return steps.flatMap((step): readonly WordNote[] => {
    if (step.kind === 'removed') return []
    const { revised } = step
    if (step.kind !== 'changed' || !revised.body) return [revised]
    const place = { blockId: blockId ?? revised.id, note: { kind, noteId: revised.id } }
    const body = revised.body.map((paragraph, index): RichTextParagraph => {
      const runs = redlineRuns(comparison, step.original.body?.[index]?.runs ?? [], paragraph.runs, place)
      return runs ? { ...paragraph, runs } : paragraph
    })
    return [{ ...revised, body }]
  })
}
