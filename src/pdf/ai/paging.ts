import { aiErrorFactoryOf, createAiErrorClass } from '@/core/ai'

export const PdfAiError = createAiErrorClass('PdfAiError')
export const pdfAiError = aiErrorFactoryOf(PdfAiError)

export const largestPage = 200
export const usualPage = 50

const invalid = (message: string, path: string) => pdfAiError('InvalidArgument', message, { path })

/** A part of a list, and where it goes on. */
export function listPage<Value>(values: readonly Value[], from: number, limit = usualPage) {
  const shown = values.slice(from, from + limit)
  const next = from + shown.length
  const truncated = next < values.length
  return {
    values: shown,
    total: values.length,
    returned: shown.length,
    truncated,
    from,
    ...(truncated && { nextFrom: next }),
  }
}

interface PagedCommand {
  readonly type: string
  readonly cursor?: string
  readonly [field: string]: unknown
}

/** Fields that may differ between the pages of one answer. */
const movable = new Set(['cursor', 'from', 'limit', 'maxHits'])

/** Ties a continuation to the session and the question that it belongs to. */
export class PdfCursors {
  constructor(private readonly sessionId: string) {}

  private scopeOf(command: PagedCommand): string {
    const filters = Object.entries(command).filter(([key]) => !movable.has(key))
    return `${this.sessionId}:${JSON.stringify(filters.toSorted(([a], [b]) => (a < b ? -1 : 1)))}`
  }

  /** The position that a cursor holds, such as "page:4"; undefined without one. */
  read(command: PagedCommand): string | undefined {
    if (command.cursor === undefined) return undefined
    let held: { scope?: unknown; position?: unknown } | undefined
    try {
      held = JSON.parse(command.cursor) as typeof held
    } catch {
      held = undefined
    }
    if (held?.scope !== this.scopeOf(command) || typeof held?.position !== 'string') {
      throw invalid(
        'Cursor belongs to a different session or query. Restart without cursor; keep the command and filters unchanged when continuing.',
        'cursor',
      )
    }
    return held.position
  }

  write(command: PagedCommand, position: string): string {
    return JSON.stringify({ scope: this.scopeOf(command), position })
  }

  /** The offset into a list: from the cursor, else from the command. */
  offset(command: PagedCommand & { readonly from?: unknown }, kind = 'from'): number {
    const position = this.read(command)
    if (position === undefined) return typeof command.from === 'number' ? command.from : 0
    const match = /^pdf:([\w-]+):(\d+)$/.exec(position)
    if (match?.[1] !== kind) {
      throw invalid(
        `cursor ${position} did not come from this command; pass back the nextCursor it returned.`,
        'cursor',
      )
    }
    return Number(match[2])
  }

  /** Adds the continuation to an answer that has more. */
  paged<Answer extends { readonly nextFrom?: number }>(command: PagedCommand, answer: Answer, kind = 'from') {
    return answer.nextFrom === undefined
      ? answer
      : { ...answer, nextCursor: this.write(command, `pdf:${kind}:${answer.nextFrom}`) }
  }
}

export function requirePage(page: unknown, pageCount: number, path: string): number {
  if (typeof page === 'number' && Number.isInteger(page) && page >= 1 && page <= pageCount) return page
  throw invalid(`${path} must be a page from 1 to ${pageCount}.`, path)
}
