/*
 * Compares text that is kept as runs outside the body: headers, footers and notes. The runs are
 * turned into inline nodes, handed to the comparison for paragraphs and turned back when something
 * was marked. Sections are paired by position, notes by their text. What is unchanged is passed on
 * as the same object, and callers rely on that to tell whether anything differs.
 */
import {
  type HeaderFooter,
  type HeaderFooterMarkup,
  type InlineNode,
  type PlainRun,
  type RichTextParagraph,
  runNode,
  runNodes,
  runsOfNodes,
  type WordNote,
  type WordSection,
} from '@/word/model'
import { alignItems } from './align-items'
import type { BlockComparison } from './block-redline'
import type { ChangePlace } from './change-marks'
import { combineInlines } from './combine-paragraphs'
import { type InlineComparison, redlineInlines } from './inline-redline'
import { similarity, type Tokenizer } from './tokens'

/** Nothing when both say the same. */
function redlineRuns<Kind extends PlainRun>(
  comparison: InlineComparison,
  original: readonly Kind[],
  revised: readonly Kind[],
  place: ChangePlace,
): Kind[] | undefined {
  // Kept in a variable because the result is compared with this very array: getting it back means
  // that nothing was marked.
  const nodes = revised.map(runNode)
  // Pictures would need a place in the part of the revised document.
  const adopt = (removed: readonly InlineNode[]) => removed.filter((node) => /^(text|tab|field)$/.test(node.type))
  const marked = redlineInlines({ ...comparison, adopt }, original.map(runNode), nodes, place, false)
  return marked === nodes ? undefined : runsOfNodes<Kind>(marked)
}

/** The revised runs with the pending changes of both; nothing when the original ones have none of their own. */
export function combineRuns<Kind extends PlainRun>(
  comparison: BlockComparison,
  original: readonly Kind[],
  revised: readonly Kind[],
  place: ChangePlace,
): Kind[] | undefined {
  // As above, the same array coming back stands for no change, and the caller gets undefined.
  const nodes = runNodes(revised)
  const adopt = (added: readonly InlineNode[]) => added.filter((node) => /^(text|tab|field)$/.test(node.type))
  // Formatting is switched off for this step whatever the comparison's own scope says.
  const scope = { ...comparison.scope, formatting: false }
  const combined = combineInlines({ ...comparison, scope, adopt }, runNodes(original), nodes, place)
  return combined === nodes ? undefined : runsOfNodes<Kind>(combined)
}

/**
 * Maps the slot named in a change's place to the property that holds its content.
 */
export const variants = { default: 'content', first: 'firstPageContent', even: 'evenPageContent' } as const

/** Marks what changed in headers and footers that both documents have. */
export function redlineSections(
  comparison: InlineComparison,
  originals: readonly WordSection[],
  reviseds: readonly WordSection[],
  blockId: string | undefined,
): readonly WordSection[] {
  // A section past the end of the original list has no partner and is returned without marks.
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
        // Skips slots that the revised section lacks and those in which each line came back as the
        // same object, so an untouched section isn't copied.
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
  // Content with a table on either side is taken over unmarked.
  if (original?.table || revised.table) return revised
  const markup = redlineRuns(comparison, original?.runs ?? [], revised.runs, place)
  // The marked runs go into a property of their own, and the revised runs stay as they are beside
  // them.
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
  // Notes with equal text are paired by it; others need a likeness above 0.5, so a value of
  // exactly 0.5 doesn't make a pair.
  const steps = alignItems<WordNote>(originals, reviseds, {
    keyOf: ({ text }) => text,
    likeness(a, b) {
      const value = similarity(comparison.tokenizer.text(a.text), comparison.tokenizer.text(b.text))
      return value > 0.5 ? value : undefined
    },
  })
  // Removed notes yield nothing, so the result has the revised notes alone. Those without a
  // changed partner, or without a body, pass through as they are.
  return steps.flatMap((step): readonly WordNote[] => {
    if (step.kind === 'removed') return []
    const { revised } = step
    if (step.kind !== 'changed' || !revised.body) return [revised]
    const place = { blockId: blockId ?? revised.id, note: { kind, noteId: revised.id } }
    const body = revised.body.map((paragraph, index): RichTextParagraph => {
      // Paragraphs are paired by position. One that the original lacks is compared with no runs,
      // so its text counts as new.
      const runs = redlineRuns(comparison, step.original.body?.[index]?.runs ?? [], paragraph.runs, place)
      return runs ? { ...paragraph, runs } : paragraph
    })
    return [{ ...revised, body }]
  })
}
