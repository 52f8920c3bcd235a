import { patternOfWords } from '@/text/search'
import type { AiSchema, AiSchemaRecord } from './schema'

/** The page size of answers that list or find. */
export const AI_DEFAULT_FIND_LIMIT = 50
export const EDITOR_FIND_DEFAULT_LIMIT = AI_DEFAULT_FIND_LIMIT
export const EDITOR_FIND_MAX_LIMIT = 200
const defaultContext = 40

export interface EditorFindOptions {
  readonly matchCase?: boolean
  readonly wholeWord?: boolean
  readonly useRegExp?: boolean
}

/** What a find command offers. */
export interface AiFindFeatures extends EditorFindOptions {
  /** Fields that say where to search, such as a page or a sheet. */
  readonly scopes?: readonly string[]
  /** "none" when a search can't be continued. */
  readonly pagination?: 'offset' | 'none'
}

type FindField = keyof EditorFindOptions | 'limit' | 'preview' | 'from'

export interface AiFindSchemaOptions {
  readonly type: string
  /** The family's own names for the shared fields. */
  readonly names?: Readonly<Partial<Record<FindField, string>>>
  /** A scope without a schema is a text. */
  readonly scopeSchemas?: Readonly<Record<string, AiSchema>>
  /** Puts flags and scopes into one field `options`. */
  readonly nested?: boolean
  readonly maxQueryLength?: number
  readonly extraProperties?: Readonly<Record<string, AiSchema>>
  readonly extraRequired?: readonly string[]
}

export function aiFindCommandSchema(features: AiFindFeatures, options: AiFindSchemaOptions): AiSchemaRecord {
  const {
    type,
    names = {},
    scopeSchemas = {},
    nested,
    maxQueryLength = 512,
    extraProperties,
    extraRequired = [],
  } = options
  const named = (field: FindField) => names[field] ?? field
  const choices: Record<string, AiSchema> = {}
  for (const flag of ['matchCase', 'wholeWord', 'useRegExp'] as const) {
    if (features[flag]) choices[named(flag)] = { type: 'boolean' }
  }
  for (const scope of features.scopes ?? []) choices[scope] = scopeSchemas[scope] ?? { type: 'string' }
  return {
    type: 'object',
    additionalProperties: false,
    required: ['type', 'query', ...extraRequired],
    properties: {
      type: { const: type },
      query: { type: 'string', minLength: 1, maxLength: maxQueryLength },
      ...(nested ? { options: { type: 'object', additionalProperties: false, properties: choices } } : choices),
      [named('limit')]: { type: 'integer', minimum: 1, maximum: EDITOR_FIND_MAX_LIMIT },
      [named('preview')]: { type: 'boolean' },
      ...(features.pagination !== 'none' && { [named('from')]: { type: 'integer', minimum: 0 } }),
      ...extraProperties,
    },
  }
}

/** How many matches one answer holds: 1 to 200. */
export function editorFindLimit(limit?: unknown): number {
  if (!Number.isFinite(limit)) return EDITOR_FIND_DEFAULT_LIMIT
  return Math.min(Math.max(Math.floor(limit as number), 1), EDITOR_FIND_MAX_LIMIT)
}

export function editorFindOffset(from?: unknown): number {
  return Number.isFinite(from) ? Math.max(Math.floor(from as number), 0) : 0
}

/** Finds every match of a query. A query that isn't a valid regular expression fails as the platform reports it. */
export function editorFindExpression(
  query: string,
  { matchCase, wholeWord, useRegExp }: EditorFindOptions = {},
): RegExp {
  if (!query) throw new Error('A find query must not be empty.')
  const pattern = useRegExp ? query : patternOfWords(query)
  const source = wholeWord ? String.raw`(?<![\p{L}\p{N}_])(?:${pattern})(?![\p{L}\p{N}_])` : pattern
  return new RegExp(source, matchCase ? 'gu' : 'giu')
}

/** UTF-16 units, the end exclusive. */
export interface EditorTextRange {
  readonly start: number
  readonly end: number
}

export interface EditorFindSnippet {
  readonly snippet: string
  /** The match's place inside the snippet. */
  readonly snippetRange: EditorTextRange
}

/** A match with some of the text around it, "…" standing for what was cut. */
export function editorFindSnippet(
  text: string,
  start: number,
  end: number,
  context = defaultContext,
): EditorFindSnippet {
  const from = Math.max(start - context, 0)
  const to = Math.min(end + context, text.length)
  const lead = from > 0 ? '…' : ''
  const shift = lead.length - from
  return {
    snippet: lead + text.slice(from, to) + (to < text.length ? '…' : ''),
    snippetRange: { start: start + shift, end: end + shift },
  }
}

/** What to show of a match in a list: its snippet, else its label. */
export function editorFindMatchSnippet(match: {
  readonly snippet?: string
  readonly snippetRange?: EditorTextRange
  readonly label?: string
}): { readonly text: string; readonly range: EditorTextRange } {
  const { snippet, snippetRange = { start: 0, end: 0 }, label = '' } = match
  if (snippet) return { text: snippet, range: snippetRange }
  return { text: label, range: { start: 0, end: label.length } }
}
