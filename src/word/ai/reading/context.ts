/*
 * Answers a context request with the fields it names, in pages, and shrinks the answer when it has
 * to fit a byte budget. readContext checks the request and its cursor, computes each field's value
 * once and wraps a `read` function that can build the answer with or without a budget. Under a
 * budget, tables become summaries and bulky properties are dropped first; only if that isn't
 * enough does withFewerEntries cut pages. Cursors carry a digest of document, revision and query,
 * so a page can't be continued after any of these has changed.
 */
import { aiManifestDigest, aiResponseByteLength } from '@/core/ai'
import type { WordDocument } from '@/word/model'
import { invalid, refusal } from '../errors'
import { contextFields, type ContextSource } from './context-fields'
import { BudgetedReadResult, type ReadBudget } from './response-budget'
import { TableLayoutEstimator } from './table-layout'

type Fields = Readonly<Record<string, unknown>>

export interface ContextEntry {
  readonly field: string
  /**
   * Outranks the request's own `from`, but gives way to a cursor for this field.
   */
  readonly from?: number
  readonly limit?: number
  /** Tables without their cells. */
  readonly summary?: boolean
  /** Only these fields of each entry. */
  readonly fields?: readonly string[]
  /** Only comments that bear this marker. */
  readonly marker?: unknown
}

export interface ContextRequest {
  /**
   * A plain string is short for an entry with only `field`. Left out, USUAL_INCLUDE applies; an
   * empty list gives just the head.
   */
  readonly include?: readonly (string | ContextEntry)[]
  readonly from?: number
  readonly limit?: number
  readonly cursor?: string
}

const USUAL_INCLUDE = ['outline', 'layout'] as const
const USUAL_LIMIT = 200
/** What entries can do without when the answer is too long. */
const OMITTED: Readonly<Record<string, readonly string[]>> = {
  contentControls: ['tag'],
  styles: ['textFormat', 'paragraphFormat'],
}

interface Cursor {
  readonly scope: string
  /**
   * Names a list on its own or one inside a record, as in 'references.sources'.
   */
  readonly field: string
  readonly from: number
}

const isFields = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** What an entry asks for, wherever its pages begin. */
function queryOf(entry: ContextEntry): string {
  // Position and page size are left out, so that a caller may change them between pages and still
  // use the cursor.
  const { from: _, limit: __, ...query } = entry
  return JSON.stringify(query)
}

/** The same for every page of one question about one state of a document. */
export const readScope = ({ id, revision }: WordDocument, ...query: readonly unknown[]): string =>
  aiManifestDigest([id, revision, ...query])

/**
 * Throws on a cursor that can't be used, instead of starting again at 0 unnoticed. The scope is
 * tested before the offset, so a stale cursor is reported as a conflict and not as malformed.
 */
function parseCursor(text: string | undefined, scope: string): Cursor | undefined {
  if (text === undefined) return undefined
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    throw invalid('Invalid context cursor; use nextCursor verbatim or restart without cursor.', { path: 'cursor' })
  }
  if (!isFields(value) || value['scope'] !== scope) {
    const message = 'Context cursor belongs to a different document, revision or include query; restart without cursor.'
    throw refusal('RevisionConflict', message, { path: 'cursor' })
  }
  const { field, from } = value
  if (typeof field !== 'string' || !Number.isSafeInteger(from) || (from as number) < 0) {
    throw invalid('Invalid context cursor offset; restart without cursor.', { path: 'cursor' })
  }
  return value as unknown as Cursor
}

const pick = (item: unknown, fields: readonly string[]): unknown =>
  isFields(item) ? Object.fromEntries(fields.flatMap((name) => (name in item ? [[name, item[name]]] : []))) : item

/** Answers about the document: the head, and the structures that were asked for, page by page. */
export function readContext(source: ContextSource, head: Fields, request: ContextRequest): BudgetedReadResult {
  const { document } = source
  const entries = (request.include ?? USUAL_INCLUDE).map((entry): ContextEntry =>
    typeof entry === 'string' ? { field: entry } : entry,
  )
  // Sorted so that the order of the entries doesn't alter the scope: asking for outline and tables
  // matches tables and outline.
  const queries = entries.map(queryOf).sort()
  const scope = readScope(document, queries)
  const cursor = parseCursor(request.cursor, scope)
  for (const entry of entries) checkEntry(entry)
  const isPart = ({ field }: ContextEntry) => field.startsWith('references.')
  // Dotted parts go last because the whole `references` field assigns its key outright and would
  // wipe out parts merged earlier.
  const ordered = [...entries.filter((entry) => !isPart(entry)), ...entries.filter(isPart)]
  const values = new Map<string, unknown>()
  // Computed once, outside `read`, so that reading again with a budget works on the same values
  // and doesn't repeat the walks.
  for (const { field } of ordered) if (!values.has(field)) values.set(field, contextFields[field]!(source))
  let estimator: TableLayoutEstimator | undefined
  // The estimator is made at the first item that needs it and kept for the rest. An item without a
  // summary is returned unchanged.
  const summaryOf = (item: unknown) =>
    (isFields(item) && (estimator ??= new TableLayoutEstimator(document)).summary(item['id'] as string)) || item

  // With 450 items, from 200 and limit 200, items 200 to 399 are returned with nextFrom 400. The
  // page from 400 returns 50 and has neither nextFrom nor a cursor, which marks the end.
  const page = (items: readonly unknown[], path: string, from: number, limit: number) => {
    const shown = items.slice(from, from + limit)
    const next = from + shown.length
    return {
      items: shown,
      total: items.length,
      from,
      returned: shown.length,
      ...(next < items.length && {
        nextFrom: next,
        nextCursor: JSON.stringify({ scope, field: path, from: next } satisfies Cursor),
      }),
    }
  }

  const read = (budget?: ReadBudget): Fields => {
    const answer: Record<string, unknown> = { ...head }
    const done = new Set<string>()
    for (const entry of ordered) {
      const { field, fields, marker } = entry
      // If a field is named more than once, its first entry is the one answered.
      if (done.has(field)) continue
      done.add(field)
      const value = values.get(field)
      // Order of precedence: cursor, entry, request, then 0. The cursor moves only the field it
      // names; others start where the request puts them.
      const from = (cursor?.field === field ? cursor.from : undefined) ?? entry.from ?? request.from ?? 0
      const limit = entry.limit ?? request.limit ?? USUAL_LIMIT
      if (Array.isArray(value)) {
        // Filtered before paging, so `total` and the offsets count matching comments only.
        const list = marker === undefined ? value : value.filter((item: Fields) => item['marker'] === marker)
        let part: Fields = page(list, field, from, limit)
        const items = part['items'] as readonly unknown[]
        // Summaries come either by request or because of the budget. Only the second case gets the
        // `summarized` flag and a hint, since the caller didn't ask for it.
        if (field === 'tables' && (entry.summary || budget)) {
          part = { ...part, items: items.map(summaryOf) }
          if (budget && !entry.summary && items.length > 0)
            part = { ...part, summarized: true, hint: tablesHint(budget) }
        }
        // Nothing is omitted when the caller named `fields`, as that choice is already explicit.
        const omitted = (budget && !fields && OMITTED[field]) || []
        // The hint is added only if an item on this page really has one of these properties.
        if (omitted.some((name) => items.some((item) => isFields(item) && name in item))) {
          const bare = items.map((item) =>
            isFields(item)
              ? Object.fromEntries(Object.entries(item).filter(([name]) => !omitted.includes(name)))
              : item,
          )
          part = { ...part, items: bare, omittedFields: omitted, hint: omittedHint(omitted, budget!) }
        }
        if (fields) part = { ...part, items: (part['items'] as readonly unknown[]).map((item) => pick(item, fields)) }
        const [group, key] = field.split('.') as [string, string?]
        // A dotted name is merged into its group, so 'references.issues' joins 'references.fields'
        // under `references` instead of replacing it.
        if (key) answer[group] = { ...(answer[group] as Fields | undefined), [key]: part }
        else answer[field] = part
        continue
      }
      const isPaged =
        cursor?.field === field ||
        cursor?.field.startsWith(`${field}.`) ||
        [request.from, request.limit, entry.from, entry.limit].some((one) => one !== undefined)
      // Records that hold lists are returned whole unless paging was asked for or a budget
      // applies. Then each inner list becomes a page with its own path, and other values stay as
      // they are.
      const needsPages = isFields(value) && Object.values(value).some(Array.isArray) && (isPaged || budget)
      answer[field] = needsPages
        ? Object.fromEntries(
            Object.entries(value).map(([key, inner]) => {
              if (!Array.isArray(inner)) return [key, inner]
              const path = `${field}.${key}`
              return [key, page(inner, path, cursor?.field === path ? cursor.from : from, limit)]
            }),
          )
        : value
    }
    // Measured after the summaries and omissions above, so pages are cut only when those didn't
    // save enough.
    return budget && aiResponseByteLength(answer) > budget.limit ? withFewerEntries(answer, budget.limit) : answer
  }
  return new BudgetedReadResult(read)
}

const isWithheld = (item: unknown) => isFields(item) && item['withheld'] === true

const withheld = (item: unknown): Fields => ({
  ...(isFields(item) && (pick(item, ['id', 'blockId']) as Fields)),
  withheld: true,
  bytes: aiResponseByteLength(item),
})

/** Shortens the largest pages until the answer fits; what is cut can be read on from `nextFrom`. */
function withFewerEntries(answer: Record<string, unknown>, limit: number): Fields {
  interface Page extends Fields {
    readonly items: readonly unknown[]
    readonly from: number
    readonly total: number
  }
  const isPage = (value: unknown): value is Page =>
    isFields(value) && Array.isArray(value['items']) && typeof value['from'] === 'number'
  // A shallow copy: pages are replaced below and never changed in place, which leaves the values
  // shared between reads intact.
  const next = { ...answer }
  // Once cutting starts, it aims for nine tenths of the limit: 9000 bytes for a limit of 10000.
  const room = Math.floor(limit * 0.9)
  for (let round = 0; round < 64 && aiResponseByteLength(next) > room; round++) {
    const pages: { readonly path: readonly string[]; readonly page: Page; readonly bytes: number }[] = []
    const add = (path: readonly string[], value: unknown) => {
      // Empty pages and pages that hold only withheld items can't shrink further and are passed
      // over. This is what lets the loop run out of pages and stop.
      if (isPage(value) && !value.items.every(isWithheld))
        pages.push({ path, page: value, bytes: aiResponseByteLength(value) })
    }
    for (const [name, value] of Object.entries(next)) {
      add([name], value)
      if (isFields(value) && !isPage(value)) for (const [key, inner] of Object.entries(value)) add([name, key], inner)
    }
    const [largest] = pages.sort((a, b) => b.bytes - a.bytes)
    if (!largest) break
    // The old continuation pointed past the uncut page and would skip the items removed now, so it
    // is dropped and nextFrom is worked out afresh.
    const { nextCursor: _, nextFrom: __, ...page } = largest.page
    const [first] = page.items
    // One that doesn't fit alone is named, so that reading on gets past it.
    const items = page.items.length > 1 ? page.items.slice(0, Math.floor(page.items.length / 2)) : [withheld(first)]
    const end = page.from + items.length
    const shorter = {
      ...page,
      items,
      returned: items.length,
      ...(end < page.total && { nextFrom: end }),
      truncated: true,
    }
    const [name, key] = largest.path as [string, string?]
    next[name] = key === undefined ? shorter : { ...(next[name] as Fields), [key]: shorter }
  }
  return next
}

/**
 * Refuses options that the field can't honour, so a caller isn't left to think that they took
 * effect.
 */
function checkEntry({ field, summary, fields, marker }: ContextEntry): void {
  if (summary && field !== 'tables') {
    throw invalid(`include.summary applies to the tables field only, not ${field}.`, { path: 'include' })
  }
  const isRecord = ['selection', 'references', 'citations', 'notes', 'layout', 'features'].includes(field)
  if (fields && isRecord) {
    throw invalid(`include.fields applies to collection fields; ${field} is not one.`, { path: 'include' })
  }
  if (marker !== undefined && field !== 'comments') {
    throw invalid('include.marker applies to comments only.', { path: 'include' })
  }
}

const tablesHint = ({ bytes, limit }: ReadBudget) =>
  `Tables are listed without their cells: the full answer is ${bytes} bytes, over the ${limit}-byte response budget. Read one with block.get.`

const omittedHint = (names: readonly string[], { bytes, limit }: ReadBudget) =>
  `Left out: ${names.join(', ')}. The full answer is ${bytes} bytes, over the ${limit}-byte response budget. Ask for them in \`fields\`, with a smaller \`limit\`.`
