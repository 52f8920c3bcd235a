/*
 * Fits the answers of reads into a byte budget. `boundReadValue` encodes the ids, measures the
 * result and returns it as it is when it fits and no stored copy was asked for; otherwise it hands
 * the whole answer to the host's store, if there is one, and sends something smaller where needed.
 * Blocks go through `boundBlocks`, which exchanges tables for summaries and then blocks for stubs.
 * Other values end in `shrinkReadAnswer`, which halves pages and lists, and withholds the content
 * when no cut is enough.
 */
import { aiResponseByteLength } from '@/core/ai'
import { refusal } from '../errors'

type Fields = Readonly<Record<string, unknown>>

/** How much an answer may hold, and how large it would be whole. */
export interface ReadBudget {
  readonly bytes: number
  readonly limit: number
}

/** A read that can give less of itself, in its own way. */
export class BudgetedReadResult {
  /**
   * `read` can run twice: first without a budget for the whole answer, then with one if that was
   * too large.
   */
  constructor(readonly read: (budget?: ReadBudget) => unknown) {}
}

/** Blocks with the short forms that may take the place of the large ones. */
export class BlockReadResult {
  /**
   * Both lists run in parallel: `fallbacks[i]` belongs to `items[i]`, and is undefined where a
   * block has no short form.
   */
  constructor(
    readonly items: readonly Fields[],
    /** For each table: what remains of it without its cells. */
    readonly fallbacks: readonly (Fields | undefined)[],
  ) {}
}

/** Where a whole answer is kept that didn't fit. */
export interface StoredAnswer {
  readonly handle?: string
  readonly bytes: number
  readonly expiresAt?: string
}

export interface ReadDelivery {
  /** Ids as callers see them. */
  readonly encode: <Value>(value: Value) => Value
  /** Absent when the host keeps nothing. */
  readonly store?: (value: unknown) => Promise<StoredAnswer>
}

interface ReadRequest {
  readonly type: string
  readonly fullContent?: unknown
}

const isFields = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/**
 * The answer of a read as far as it fits. What is left out is named with the way to get it, and where the host keeps
 * such things, the whole answer stands ready beside it.
 */
export async function boundReadValue(
  value: unknown,
  command: ReadRequest,
  budget: number,
  { encode, store }: ReadDelivery,
): Promise<unknown> {
  // Nothing but the literal `true` asks for the stored copy.
  const isAsked = command.fullContent === true
  // Without a store, an answer that is merely too large yields undefined and is reduced without a
  // copy. An explicit request is refused instead, since it can't be met.
  const keep = async (full: unknown): Promise<StoredAnswer | undefined> => {
    if (store) return store(full)
    if (!isAsked) return undefined
    const message =
      'fullContent needs Host resource delivery (persisted storage, temporary files or the clipboard); this Host has none. Page the read instead.'
    throw refusal('NotSupported', message)
  }
  if (value instanceof BlockReadResult) return boundBlocks(value, isAsked, budget, encode, keep)
  const full = encode(value instanceof BudgetedReadResult ? value.read() : value)
  const bytes = aiResponseByteLength(full)
  if (bytes <= budget && !isAsked) return full
  const fullContent = await keep(full)
  const added = fullContent && { fullContent }
  // The `fullContent` record can itself tip a fitting answer over the budget, so the sum is
  // measured again.
  if (bytes <= budget) return shrinkReadAnswer(isFields(full) ? { ...full, ...added } : full, budget, command.type)
  const notice = [
    `The full answer is ${bytes} bytes, over the ${budget}-byte response budget, so it was reduced where marked (\`summarized\`, \`omittedFields\`, a shortened page with \`nextFrom\`, or withheld).`,
    fullContentNotice(fullContent),
  ]
  const note = { notice: notice.filter(Boolean).join(' '), ...added }
  // A read that can shorten itself runs again and is told both sizes. Its result is new, so its
  // ids need encoding too.
  const reduced = value instanceof BudgetedReadResult ? encode(value.read({ bytes, limit: budget })) : full
  const answer = isFields(reduced) ? { ...reduced, ...note } : reduced
  // The read's own reduction may still be too large, and other values haven't been reduced at all,
  // so the general cut follows for both.
  const shrunk = shrinkReadAnswer(answer, budget, command.type)
  // A list comes back wrapped in a new record, and a withheld answer is a new record as well, both
  // without the notice. It is put back here so that callers still learn the full size and where
  // the copy is.
  return isFields(shrunk) && shrunk['notice'] === undefined ? { ...shrunk, ...note } : shrunk
}

async function boundBlocks(
  { items: found, fallbacks }: BlockReadResult,
  isAsked: boolean,
  budget: number,
  encode: ReadDelivery['encode'],
  keep: (full: unknown) => Promise<StoredAnswer | undefined>,
): Promise<unknown> {
  const full = encode(found)
  // Entries of this copy are exchanged below, while `full` keeps the encoded blocks for the sizes
  // that stubs tell.
  const items: Fields[] = [...full]
  // Blocks marked missing count in `total` but not here: three blocks with one missing give 3 and
  // 2.
  const returned = full.filter(({ missing }) => !missing).length
  const whole = { total: full.length, returned, items: full }
  const fullBytes = aiResponseByteLength(whole)
  if (fullBytes <= budget && !isAsked) return whole
  const fullContent = await keep(whole)
  // Both sets hold indexes into `items`. An index stands in at most one of them, so the hint
  // counts no block twice.
  const summarized = new Set<number>()
  const withheld = new Set<number>()
  // Built anew at each call from the current items and sets. The hint changes with them, so `fits`
  // measures just what would be sent.
  const answer = () => ({
    total: items.length,
    returned: items.filter(({ missing }, index) => !missing && !withheld.has(index)).length,
    items,
    ...(summarized.size + withheld.size > 0 && {
      truncated: true,
      limit: budget,
      hint: blockReadBudgetHint(budget, fullBytes, summarized.size, withheld.size, items.length, fullContent),
    }),
    ...(fullContent && { fullContent }),
  })
  const fits = () => aiResponseByteLength(answer()) <= budget
  // Taking the largest first tends to free enough room with few blocks changed. Equal sizes keep
  // their order, so the outcome is repeatable.
  const largestFirst = (indexes: readonly number[]) =>
    indexes
      .map((index) => ({ index, bytes: aiResponseByteLength(items[index]) }))
      .sort((a, b) => b.bytes - a.bytes || a.index - b.index)

  // Succeeds only for an answer that was small enough from the start and whose copy was asked for:
  // it goes out whole with `fullContent` beside it.
  if (fits()) return answer()
  const places = items.map((_, index) => index)
  for (const { index, bytes } of largestFirst(places.filter((at) => fallbacks[at]))) {
    const rest = fullContent ? ', or take it from `fullContent`.' : '.'
    const summary = encode({
      ...fallbacks[index],
      summarized: true,
      notice: `Cells omitted to fit the response budget: this table's full detail is ${bytes} bytes. Read its ${String(fallbacks[index]!['rows'])} rows in slices with \`rowFrom\`/\`rowLimit\`${rest}`,
    })
    // A small table can be shorter than its summary with the notice in it. Exchanging it would
    // lose the cells and save nothing.
    if (aiResponseByteLength(summary) >= bytes) continue
    items[index] = summary
    summarized.add(index)
    if (fits()) return answer()
  }
  // Sizes are taken again here, so a summarized table now weighs only as much as its summary.
  // Missing entries stay, since they tell which blocks weren't found.
  for (const { index } of largestFirst(places.filter((at) => !items[at]!['missing']))) {
    items[index] = { id: items[index]!['id'], withheld: true, bytes: aiResponseByteLength(full[index]) }
    summarized.delete(index)
    withheld.add(index)
    if (fits()) break
  }
  return answer()
}

interface Page extends Fields {
  readonly items: readonly unknown[]
  readonly from: number
  readonly total: number
}

/**
 * Told by shape alone, so a page is recognized both as the answer itself and in one of its fields.
 */
const isPage = (value: unknown): value is Page =>
  isFields(value) &&
  Array.isArray(value['items']) &&
  typeof value['from'] === 'number' &&
  typeof value['total'] === 'number'

/** A page with fewer entries; a cursor for the place after the old ones would skip those that are left out. */
function shorterPage(whole: Page, count: number) {
  // A page from 20 with a total of 100 that is cut to 5 entries resumes at `nextFrom` 25. Where
  // the cut page reaches the total, no cursor remains.
  const { nextCursor: _, nextFrom: __, ...page } = whole
  const next = page.from + count
  return {
    ...page,
    items: page.items.slice(0, count),
    returned: count,
    ...(next < page.total && { nextFrom: next }),
  }
}

/** The largest answer that halving the number of entries finds within the budget. */
function halve<Answer>(count: number, budget: number, render: (count: number) => Answer): Answer | undefined {
  // Ten entries are tried as 10, 5, 2 and 1. If 9 would fit, 5 are returned: fewer than possible,
  // but found in few renderings. An empty list or a single entry that is too large gives
  // undefined, and the caller tries its next way.
  for (let kept = count; kept > 0; kept = Math.floor(kept / 2)) {
    const answer = render(kept)
    if (aiResponseByteLength(answer) <= budget) return answer
  }
  return undefined
}

/** A plain answer cut to the budget: a list by its end, a record by its longest lists. */
export function shrinkReadAnswer(answer: unknown, budget: number, commandType: string | undefined): unknown {
  const bytes = aiResponseByteLength(answer)
  if (bytes <= budget) return answer
  const lead = `The full response exceeded ${budget} bytes; `
  if (Array.isArray(answer)) {
    const list = answer as readonly unknown[]
    // A bare list has no place for a hint, so it is wrapped in a record.
    const shorter = halve(list.length, budget, (returned) => ({
      items: list.slice(0, returned),
      returned,
      total: list.length,
      truncated: true,
      limit: budget,
      hint: `${lead}${returned} of ${list.length} entries are returned in \`items\`. ${narrowerRequestHint(commandType, returned)}`,
    }))
    if (shorter) return shorter
  } else if (isFields(answer)) {
    const pageHint = (field: string) =>
      `${lead}the \`${field}\` page was reduced. Resume from \`nextFrom\` or request a smaller \`limit\`.`
    if (isPage(answer)) {
      const shorter = halve(answer.items.length, budget, (count) => ({
        ...shorterPage(answer, count),
        truncated: true,
        hint: pageHint('items'),
      }))
      if (shorter) return shorter
    }
    // Each page in a field is cut by itself while the other fields stay whole. The first cut that
    // fits ends the search; cuts of several fields don't add up.
    for (const [field, page] of Object.entries(answer)) {
      if (!isPage(page)) continue
      const shorter = halve(page.items.length, budget, (count) => ({
        ...answer,
        [field]: shorterPage(page, count),
        truncated: true,
        limit: budget,
        hint: pageHint(field),
      }))
      if (shorter) return shorter
    }
    const lists = Object.entries(answer)
      .filter((entry): entry is [string, readonly unknown[]] => Array.isArray(entry[1]) && entry[1].length > 0)
      .sort((a, b) => aiResponseByteLength(b[1]) - aiResponseByteLength(a[1]))
    // The `items` of a page are a list too, but cut as one they would keep a cursor that points
    // past the dropped entries. Pages therefore skip this step.
    for (const [field, list] of isPage(answer) ? [] : lists) {
      const shorter = halve(list.length, budget, (returned) => ({
        ...answer,
        [field]: list.slice(0, returned),
        truncated: true,
        returned,
        total: list.length,
        limit: budget,
        hint: `${lead}\`${field}\` was reduced to ${returned} of ${list.length} entries. ${narrowerRequestHint(commandType, returned)}`,
      }))
      if (shorter) return shorter
    }
  }
  const named = commandType ? ` (\`${commandType}\`)` : ''
  const hint = `This read exceeded the ${budget}-byte response budget and was withheld${named}. ${narrowerRequestHint(commandType)}`
  // What comes after it can still be read.
  const { nextCursor, nextFrom } = isFields(answer) ? answer : {}
  const next = { ...(nextCursor !== undefined && { nextCursor }), ...(nextFrom !== undefined && { nextFrom }) }
  return { truncated: true, bytes, limit: budget, hint, ...next }
}

/** What to ask for instead. */
export function narrowerRequestHint(commandType: string | undefined, count = 0): string {
  // For `block.get`, a count of 5 gives "Request about 5 per call by splitting `blockIds` across
  // calls." A count of 0 means that nothing was returned to go by, so no number is named.
  const lead = count > 0 ? `Request about ${count} per call` : 'Request fewer per call'
  switch (commandType) {
    case undefined:
      return 'Request a narrower slice.'
    case 'block.get':
      return `${lead} by splitting \`blockIds\` across calls.`
    case 'context.get':
      return 'Request fewer `include` fields, or page one field with an explicit `from` and `limit`.'
    case 'text.find':
      return 'Pass a smaller `limit`, drop `preview`, or narrow the query.'
    default:
      return `${lead}, or narrow what \`${commandType}\` is asked for.`
  }
}

export function fullContentNotice(stored: StoredAnswer | undefined): string {
  // Callers join this with other sentences and drop the empty ones.
  if (!stored) return ''
  const until = stored.expiresAt ? ` until ${stored.expiresAt}` : ''
  return `The complete answer (${stored.bytes} bytes of JSON) is stored outside this response as \`fullContent\`${until}: write it to a file with \`resource.materialize\` and read only the parts you need.`
}

export function blockReadBudgetHint(
  budget: number,
  fullBytes: number,
  summarized: number,
  withheld: number,
  total: number,
  stored: StoredAnswer | undefined,
): string {
  const summaries =
    summarized === 1
      ? '1 table was returned as a cell-less summary'
      : `${summarized} tables were returned as cell-less summaries`
  return [
    `The full answer is ${fullBytes} bytes, over the ${budget}-byte response budget.`,
    summarized > 0 && `${summaries} (\`summarized: true\`); read cells in slices with \`rowFrom\` and \`rowLimit\`.`,
    withheld > 0 &&
      `${withheld} of ${total} blocks are \`{ id, withheld: true, bytes }\`; request those ids again in smaller groups by splitting \`blockIds\` across calls, or read a large table with \`summary: true\` or in row slices with \`rowFrom\` and \`rowLimit\`.`,
    fullContentNotice(stored),
  ]
    .filter(Boolean)
    .join(' ')
}
