import type { RunSurroundings } from './records/annotation'
import type { TextFormat } from './records/format'
import { fieldTypeOf, isTcField } from './fields'
import { childrenOf, hasPhoneticGuide, isDeletion, type InlineNode } from './records/inline'
import type { HeaderFooter, HeaderFooterMarkup, HeaderFooterRun, WordSection } from './records/section'
import { runFormatOf } from './looks/chosen-font'
import { collectTextSpans } from './text/span'
import { stableStringify } from './stable-json'
import { inlinePlainText, inlineText } from './text/text'

/** One of a header's or footer's three variants. */
export interface HeaderFooterVariantContent {
  readonly text?: string
  readonly content?: readonly HeaderFooterMarkup[]
  readonly format?: TextFormat
  readonly link?: boolean
}

export interface ResolvedHeaderFooterVariant extends HeaderFooterVariantContent {
  /** It came from an earlier section. */
  readonly linkedToPrevious: boolean
}

export function headerFooterVariant(record: HeaderFooter | undefined, variant: string): HeaderFooterVariantContent {
  if (!record) return {}
  if (variant === 'first') {
    const { firstPageText: text, firstPageContent: content, firstPageFormat: format } = record
    return { text, content, format, link: record.firstPageLinkedToPrevious }
  }
  if (variant === 'even') {
    const { evenPageText: text, evenPageContent: content, evenPageFormat: format } = record
    return { text, content, format, link: record.evenPageLinkedToPrevious }
  }
  const { text, content, format, linkedToPrevious: link } = record
  return { text: onlyCarriesOthers(record) ? undefined : text, content, format, link }
}

/** A record without a default variant of its own: it holds the other variants, or how pages are numbered. */
function onlyCarriesOthers(record: HeaderFooter): boolean {
  if (record.text || record.content || record.format) return false
  const hasOthers = [record.firstPageText, record.firstPageContent, record.evenPageText, record.evenPageContent].some(
    (one) => one !== undefined,
  )
  const numbersPages = record.pageNumberStart !== undefined || record.pageNumberFormat !== undefined
  return hasOthers || (!record.includePageNumber && numbersPages)
}

/** A section's variant, or that of the nearest earlier section that it is linked to. */
export function resolveHeaderFooterVariant(
  sections: readonly WordSection[],
  index: number,
  part: 'header' | 'footer',
  variant: string,
): ResolvedHeaderFooterVariant {
  let at = index
  let found = headerFooterVariant(sections[at]?.[part], variant)
  const isInherited = ({ link, text, content }: HeaderFooterVariantContent) =>
    link === true || (link !== false && text === undefined && content === undefined)
  while (at > 0 && isInherited(found)) found = headerFooterVariant(sections[--at]?.[part], variant)
  return { ...found, linkedToPrevious: at !== index }
}

const PAGE_FIELDS = ['PAGE', 'NUMPAGES', 'SECTIONPAGES', 'SECTION', 'DATE', 'TIME', 'FILENAME']

/** Edited inline content as the runs of a header or footer. Deleted text and entry fields are left out. */
export function headerFooterRunsFromInlines(
  nodes: readonly InlineNode[],
  partPath: string | undefined,
  context: { readonly revision?: { readonly id?: string } } = {},
): HeaderFooterRun[] {
  const runs: HeaderFooterRun[] = []
  const keepsApart = context.revision?.id !== undefined
  const addText = (around: RunSurroundings, text: string, format?: TextFormat) => {
    const last = runs.at(-1)
    if (!text) return
    const run = { type: 'text', text, ...(format && { format }), ...around } as const
    const joins = !keepsApart && last?.type === 'text' && !last.field && looksOf(last) === looksOf(run)
    if (joins) runs[runs.length - 1] = { ...last, text: last.text + text }
    else runs.push(run)
  }
  const add = (node: InlineNode, around: RunSurroundings): void => {
    switch (node.type) {
      case 'text':
        return addText(around, node.text, runFormatOf(node))
      case 'tab':
        runs.push({ type: 'tab', ...(node.positional && { positional: node.positional }), ...around })
        return
      case 'break':
        return addText(around, '\n')
      case 'inlinePicture':
      case 'inlineShape':
      case 'inlineDrawing':
      case 'math':
        runs.push({ type: 'object', node, partPath, ...around })
        return
      case 'hyperlink': {
        const { url, anchor, tooltip, children } = node
        const hyperlink = { ...(url && { url }), ...(anchor && { anchor }), ...(tooltip && { tooltip }) }
        for (const child of children) add(child, { ...around, hyperlink })
        return
      }
      case 'field': {
        if (isTcField(node)) return
        const fieldType = fieldTypeOf(node)
        const format = collectTextSpans(node.children)[0]?.format ?? {}
        if (!PAGE_FIELDS.includes(fieldType)) {
          const inside = headerFooterRunsFromInlines(node.children, partPath)
          const isText = inside.length > 0 && inside.every((run) => run.type === 'text' && !run.controls && !run.field)
          // A field round pictures and the like can't be told by a run; what it shows stays.
          if (!isText) return node.children.forEach((child) => add(child, around))
          const { instruction, locked } = node
          const field = { instruction: instruction.trim(), ...(locked && { locked }) }
          runs.push({ type: 'text', text: inlineText(node.children), format, field, ...around })
          return
        }
        // Other programs show what the file says: until somebody updates these, or always.
        const shown = inlinePlainText(node.children)
        const isKept =
          /^(?:DATE|TIME|FILENAME)$/.test(fieldType) || (/^SECTION(?:PAGES)?$/.test(fieldType) && shown !== '')
        // A number may ask to be written in a way of its own.
        const isWritten = /\\\*\s*(?!MERGEFORMAT|CHARFORMAT)\w/i.test(node.instruction)
        const cached = { instruction: node.instruction, cachedText: shown }
        runs.push({
          type: 'field',
          fieldType,
          format,
          ...(isWritten && { instruction: node.instruction }),
          ...(isKept && node.instruction.trim() !== '' && { ...cached, ...(node.locked && { locked: true }) }),
          ...around,
        })
        return
      }
      case 'bookmark': {
        const bookmarks = [...(around.bookmarks ?? []), node.name]
        return node.children.forEach((child) => add(child, { ...around, bookmarks }))
      }
      default: {
        const children = childrenOf(node)
        if (!children) return addText(around, inlineText([node]))
        if (isDeletion(node)) return
        if (hasPhoneticGuide(node)) return void runs.push({ type: 'object', node, partPath, ...around })
        const controlId = node.type === 'inlineGroup' ? node.contentControlId : undefined
        if (controlId === undefined) return children.forEach((child) => add(child, around))
        const inside = { ...around, controls: [...(around.controls ?? []), controlId] }
        const before = runs.length
        for (const child of children) add(child, inside)
        // An empty one needs a run to stand at.
        if (runs.length === before) runs.push({ type: 'text', text: '', ...inside })
      }
    }
  }
  for (const node of nodes) add(node, {})
  return runs
}

type Runs = readonly HeaderFooterRun[]

const joinRuns = (runs: Runs, canJoin: (a: HeaderFooterRun, b: HeaderFooterRun) => boolean): HeaderFooterRun[] => {
  const joined: HeaderFooterRun[] = []
  for (const run of runs) {
    const last = joined.at(-1)
    if (last && 'text' in last && 'text' in run && canJoin(last, run)) {
      joined[joined.length - 1] = { ...last, text: last.text + run.text }
    } else joined.push(run)
  }
  return joined
}

const isText = (run: HeaderFooterRun) => (run.type === undefined || run.type === 'text') && !run.field
/** What two texts must share to be one. */
const looksOf = (run: HeaderFooterRun) =>
  JSON.stringify([('format' in run && run.format) || {}, run.hyperlink, run.controls, run.bookmarks])

/** Neighbouring texts of equal format as one run. */
export const mergeTextRuns = (runs: Runs): HeaderFooterRun[] =>
  joinRuns(runs, (a, b) => isText(a) && isText(b) && looksOf(a) === looksOf(b))

/** Neighbouring runs as one where nothing but their text differs. */
export const mergeRuns = (runs: Runs): HeaderFooterRun[] =>
  joinRuns(runs, (a, b) => stableStringify({ ...a, text: '' }) === stableStringify({ ...b, text: '' }))

function withoutRevision(markup: Runs, dropped: 'insert' | 'delete'): HeaderFooterRun[] {
  return markup.flatMap(({ revision, ...run }) => (revision?.type === dropped ? [] : [run as HeaderFooterRun]))
}

/** What stands there once all changes are accepted. */
export const finalMarkupRuns = (markup: Runs) => mergeTextRuns(withoutRevision(markup, 'delete'))
/** What stood there before all changes. */
export const originalRuns = (markup: Runs) => mergeTextRuns(withoutRevision(markup, 'insert'))

export const isPageNumber = (run: HeaderFooterRun): boolean => run.type === 'field' && run.fieldType === 'PAGE'

export const holdsPageNumber = (content: readonly HeaderFooterMarkup[]): boolean =>
  content.some(({ runs }) => runs.some(isPageNumber))

/** Whether a header or footer is to show the page number, but none of its texts says where. */
export function lacksPageNumber(record: HeaderFooter): boolean {
  const { text, firstPageText, evenPageText, content, firstPageContent, evenPageContent } = record
  return (
    record.includePageNumber === true &&
    ![text, firstPageText, evenPageText].some((one) => one?.includes('{{PAGE}}')) &&
    ![content, firstPageContent, evenPageContent].some((one) => one && holdsPageNumber(one))
  )
}

/** Lines with the page number behind the text of the last one. */
export function withPageNumber(
  lines: readonly HeaderFooterMarkup[],
  format: TextFormat | undefined,
): readonly HeaderFooterMarkup[] {
  const look = format && { format }
  const number: HeaderFooterRun = { type: 'field', fieldType: 'PAGE', ...look }
  const last = lines.at(-1)
  if (!last || last.table) return [...lines, { runs: [number] }]
  // Tracked changes of the line speak of what stood there before.
  const { markup: _, ...line } = last
  const space: HeaderFooterRun[] = line.runs.length > 0 ? [{ type: 'text', text: ' ', ...look }] : []
  return lines.with(-1, { ...line, runs: mergeTextRuns([...line.runs, ...space, number]) })
}

type MarkedUp = Pick<HeaderFooterMarkup, 'runs' | 'markup'>

/** Whether the tracked form of a paragraph still describes its runs. */
export function markupMatchesRuns({ runs, markup }: MarkedUp): boolean {
  return Boolean(markup?.length) && stableStringify(finalMarkupRuns(markup!)) === stableStringify(mergeTextRuns(runs))
}

export function markupMatchesRunsExactly({ runs, markup }: MarkedUp): boolean {
  if (!markup?.length) return false
  return stableStringify(mergeRuns(withoutRevision(markup, 'delete'))) === stableStringify(mergeRuns(runs))
}
