/*
 * Turns the header or footer of a section into blocks that can be laid out like body text. First
 * runningContent finds the section whose record applies and gives its markups, parsing plain
 * template text where there is no content; then runningBlocks makes a block of each markup and
 * asks a caller's function for the text of fields. Blocks are remembered by markup object, so
 * repeated calls can return the same ones.
 */
import {
  controlledNodes,
  type HeaderFooter,
  type HeaderFooterMarkup,
  type HeaderFooterRun,
  type HeaderFooterVariant,
  headerFooterVariant,
  type InlineNode,
  lacksPageNumber,
  linePropertiesOf,
  markupMatchesRuns,
  type MarkupRevision,
  type ParagraphBlock,
  resolveHeaderFooterVariant,
  type TextFormat,
  withPageNumber,
  type WordBlock,
  type WordSection,
} from '@/word/model'
import { evaluateDateField } from '../rules/date-field'

export type RunningPart = 'header' | 'footer'
type FieldRun = Extract<HeaderFooterRun, { type: 'field' }>

/** What a field of a header or footer shows. */
export type FieldText = (run: FieldRun) => string

/** Dates and times without a format of their own are told in the reader's language. */
export const storedFieldText = (run: FieldRun, locale?: string): string => {
  const { fieldType, cachedText, instruction = '', locked } = run
  // Other fields show their stored text, and '1' when that is missing or empty.
  if (fieldType !== 'DATE' && fieldType !== 'TIME') return cachedText || '1'
  const told = evaluateDateField({
    instruction,
    ...(cachedText !== undefined && { cachedText }),
    ...(locked && { locked }),
  })
  if (told) return told
  // Reached when evaluating the instruction gave no text; without a locale, the runtime's default
  // applies.
  const now = new Date()
  return fieldType === 'DATE'
    ? now.toLocaleDateString(locale, { dateStyle: 'medium' })
    : now.toLocaleTimeString(locale, { timeStyle: 'short' })
}

export interface RunningContent {
  readonly markups: readonly HeaderFooterMarkup[]
  readonly format?: TextFormat
}

/** The header or footer that a page shows: the section's own, one that it takes from a section before it, or none. */
export function runningContent(
  sections: readonly WordSection[],
  section: WordSection,
  part: RunningPart,
  variant: HeaderFooterVariant,
): RunningContent | undefined {
  // A new section has no record of its own yet, and shows what those before it have.
  let owner = sections.indexOf(section)
  // Stops at the first section even if that is linked, as nothing stands before it.
  while (owner > 0 && resolveHeaderFooterVariant(sections, owner, part, variant).linkedToPrevious) owner--
  // A section that isn't in the list has index -1, skips the loop and uses its own record.
  const record: HeaderFooter | undefined = (sections[owner] ?? section)[part]
  if (!record) return undefined
  const { text, content, format } = headerFooterVariant(record, variant)
  const styled = format && { format }
  // An empty content list counts as none and falls back to the text. An empty text still gives one
  // markup without runs, but a missing text gives no markup.
  const given = content?.length ? content : (text?.split('\n').map(templateMarkup) ?? [])
  const markups = lacksPageNumber(record) ? withPageNumber(given, format) : given
  return markups.length > 0 ? { markups, ...styled } : undefined
}

function templateMarkup(line: string): HeaderFooterMarkup {
  // The group in the pattern makes split keep the separators: 'Page {{PAGE}}\tDraft' becomes text,
  // field, tab, text. The empty string between field and tab is dropped below.
  const runs = line.split(/(\{\{\w+\}\}|\t)/).flatMap((part): HeaderFooterRun[] => {
    if (part === '\t') return [{ type: 'tab' }]
    const fieldType = /^\{\{(\w+)\}\}$/.exec(part)?.[1]
    if (fieldType) return [{ type: 'field', fieldType }]
    return part ? [{ type: 'text', text: part }] : []
  })
  return { runs }
}

/**
 * Held weakly, so a block can go once its markup is no longer used.
 */
const blocksOf = new WeakMap<HeaderFooterMarkup, { readonly fieldText: FieldText; readonly block: WordBlock }>()

/** A header or footer as blocks, which are measured and drawn like those of the body. Ids begin with `id`. */
export function runningBlocks(
  { markups, format }: RunningContent,
  id: string,
  fieldText: FieldText = (run) => storedFieldText(run),
): WordBlock[] {
  return markups.map((markup, index) => {
    const known = blocksOf.get(markup)
    // A block is reused just for the same function object, since another could show other text.
    // The default argument is a new function at each call, so reuse needs a caller that passes its
    // own and keeps it.
    if (known?.fieldText === fieldText && known.block.id.startsWith(id)) return known.block
    const block = markup.table ?? runningParagraph(markup, `${id}-${index}`, fieldText, format)
    blocksOf.set(markup, { fieldText, block })
    return block
  })
}

function runningParagraph(
  markup: HeaderFooterMarkup,
  id: string,
  fieldText: FieldText,
  base: TextFormat | undefined,
): ParagraphBlock {
  // Alignment and tab stops of the markup are spread after `format` below and win over it.
  // `textFormat` goes to the paragraph mark alone; runs start from `base`.
  const { format = {}, textFormat, alignment, tabStops, __frame } = markup
  const runs = markupMatchesRuns(markup) ? markup.markup! : markup.runs
  return {
    id,
    type: 'paragraph',
    children: controlledNodes(runs, id, (run, index) => {
      const nodes = inlineOf(run, `${id}-${index}`, fieldText, base)
      const link = run.hyperlink && { ...run.hyperlink, id: `${id}-${index}-link`, type: 'hyperlink' as const }
      // The revision goes around the link, not inside it. Suffixes keep the ids of run, link and
      // revision apart.
      return withChange(run.revision, `${id}-${index}`, link ? [{ ...link, children: nodes }] : nodes)
    }),
    format: { ...format, ...(alignment && { alignment }), ...(tabStops && { tabStops }) },
    ...linePropertiesOf(markup),
    ...(__frame && { __frame }),
    ...(textFormat && { __paragraphMarkFormat: textFormat }),
  }
}

function withChange(revision: MarkupRevision | undefined, id: string, children: InlineNode[]): InlineNode[] {
  if (!revision || revision.type === 'format') return children
  // The node needs an id of its own, so that of the revision moves to `revisionId`.
  const { id: revisionId, type: changeType, ...by } = revision
  return [{ ...by, id: `${id}-revision`, type: 'revision', revisionId, changeType, children }]
}

function inlineOf(run: HeaderFooterRun, id: string, fieldText: FieldText, base: TextFormat | undefined): InlineNode[] {
  if (run.type === 'object') return [run.node]
  if (run.type === 'tab') return [{ id, type: 'tab', ...(run.positional && { positional: run.positional }) }]
  const text = run.type === 'field' ? fieldText(run) : run.text
  // The run's own format wins over the common one.
  const format = { ...base, ...run.format }
  // With id 'x', 'a\nb' gives text 'x', break 'x-break-1' and text 'x-line-1'. Empty lines add no
  // text node, but a wholly empty text keeps one, which carries the format.
  return text
    .split('\n')
    .flatMap((line, index): InlineNode[] => [
      ...(index > 0 ? [{ id: `${id}-break-${index}`, type: 'break', breakType: 'line' } as const] : []),
      ...(line || text === ''
        ? [{ id: index > 0 ? `${id}-line-${index}` : id, type: 'text', text: line, format } as const]
        : []),
    ])
}
