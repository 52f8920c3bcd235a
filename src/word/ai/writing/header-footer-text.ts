/*
 * Turns what callers write for headers and footers into the document's own commands. One path
 * replaces a range in a single paragraph, the other sets whole content from plain text or
 * formatted lines. Both find the section by id and resolve its variant to see what stands there
 * now: the first to compare the expected text and compute offsets, the second to carry list
 * membership over.
 */
import type { AiCommandInput } from '@/core/ai'
import {
  type DocxCommand,
  type HeaderFooterMarkup,
  type HeaderFooterRun,
  type HeaderFooterTextRun,
  resolveHeaderFooterVariant,
  type WordDocument,
} from '@/word/model'
import { invalid, refusal } from '../errors'
import type { RunningPart } from '../reading/find'
import { withoutNullFormats } from './new-formats'

/**
 * `start` and `end` count within the paragraph that `part` names, not within the whole text.
 */
interface Replacement {
  readonly part: RunningPart
  readonly start: number
  readonly end: number
  readonly expectedText: string
  readonly replacement: string
}

/** Callers name a paragraph of a header as a search gave it; the document's command counts through its whole part. */
export function expandHeaderFooterReplacement(document: WordDocument, command: AiCommandInput): DocxCommand[] {
  const { part, start, end, expectedText, replacement } = command as unknown as Replacement
  const { sectionId, kind, variant, paragraphIndex } = part
  const index = document.sections.findIndex(({ id }) => id === sectionId)
  if (index < 0) throw refusal('NotFound', 'Document section not found.', { path: 'part.sectionId' })
  const { text = '', content } = resolveHeaderFooterVariant(document.sections, index, kind, variant)
  const lines = text.split('\n')
  const line = lines[paragraphIndex]
  // A paragraph index past the end gives undefined, which differs from the expected text too and
  // so ends in the same conflict.
  if (line?.slice(start, end) !== expectedText) {
    const message = `The ${kind} no longer says this there. Find the text again and repeat the change.`
    throw refusal('RevisionConflict', message, { expectedText, text: line })
  }
  // The 1 stands for the line break after each paragraph. In "Ab\nCde\nF", paragraph 2 starts at 0
  // + 3 + 4 = 7, so its range 0 to 1 becomes 7 to 8.
  const before = lines.slice(0, paragraphIndex).reduce((length, one) => length + one.length + 1, 0)
  // A line without a path of its own borrows the first that another line has.
  const partPath = content?.[paragraphIndex]?.partPath ?? content?.find((one) => one.partPath)?.partPath
  if (partPath !== undefined) {
    const place = { start: before + start, end: before + end }
    return [{ type: 'headerFooter.text.replace', part: partPath, ...place, expectedText, replacement }]
  }
  // One that was written since the file was read has no part yet.
  const next = text.slice(0, before + start) + replacement + text.slice(before + end)
  return [{ type: 'headerFooter.set', sectionId, kind, variant, text: next }]
}

type ListedLine = Pick<HeaderFooterMarkup, 'listId' | 'listLevel'>

/** Callers don't name the lists of lines beside the body: each stays in that of the line whose place it takes. */
export const withKnownLists = <Line extends object>(
  lines: readonly Line[],
  known: readonly ListedLine[] = [],
): readonly (Line & ListedLine)[] =>
  lines.map((line, index) => {
    // Lines beyond the known ones take the list of the last: with two known, a third new line
    // joins the list of the second.
    const { listId, listLevel } = known[index] ?? known.at(-1) ?? {}
    // The line is spread last, so a list that it names itself wins.
    return { ...(listId !== undefined && { listId, listLevel }), ...line }
  })

/**
 * The capturing group makes `split` keep the separators: "Page {{PAGE}}" gives "Page ", "{{PAGE}}"
 * and "", with matches at odd indexes.
 */
const FIELD_OR_TAB = /(\{\{[A-Z]+\}\}|\t)/

/** Formatted text of a header or footer: "{{PAGE}}" and the like are fields there, too. */
export function expandHeaderFooter(
  { sections }: WordDocument,
  command: AiCommandInput,
): DocxCommand<'headerFooter.set'> {
  const { text, body, ...rest } = command as unknown as DocxCommand<'headerFooter.set'> & {
    readonly body?: readonly HeaderFooterMarkup[]
  }
  // Equal answers mean both or neither were given. An empty string counts as text, so it can clear
  // the content.
  if ((text === undefined) === (body === undefined)) {
    throw invalid('headerFooter.set needs exactly one of text and body.')
  }
  if (!body) return { ...rest, text: text! }
  // Alignment and tab stops are written inside `format` but belong on the line itself, so they are
  // lifted out.
  const content = withoutNullFormats(body).map(
    ({ runs, format: { alignment, tabStops, ...format } = {}, ...line }) => ({
      ...line,
      format,
      ...(alignment !== undefined && { alignment }),
      ...(tabStops && { tabStops }),
      runs: (runs as readonly HeaderFooterTextRun[]).flatMap(({ text: words, ...run }) =>
        words.split(FIELD_OR_TAB).flatMap((part, index): HeaderFooterRun[] => {
          // Empty pieces arise where a field or tab begins or ends the words, or two stand side by
          // side.
          if (part === '') return []
          if (index % 2 === 0) return [{ ...run, type: 'text', text: part }]
          const look = run.format ? { format: run.format } : {}
          return [part === '\t' ? { type: 'tab', ...look } : { type: 'field', fieldType: part.slice(2, -2), ...look }]
        }),
      ),
    }),
  )
  const { sectionId, kind, variant = 'default' } = rest
  const index = sections.findIndex(({ id }) => id === sectionId)
  // An unknown section isn't refused here; its lines just get no lists.
  const known = index < 0 ? undefined : resolveHeaderFooterVariant(sections, index, kind, variant).content
  return { ...rest, content: withKnownLists(content, known) }
}
