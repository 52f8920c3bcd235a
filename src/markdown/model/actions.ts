import type { AiSchemaRecord } from '@/core/ai'
import { invalidArgument } from './error'
import { requireOffset, requireRange, type SourceRange } from './source-range'

export const textMarks = ['bold', 'italic', 'strikethrough', 'code', 'link'] as const
export type TextMark = (typeof textMarks)[number]

export const blockKinds = [
  'heading',
  'bullet-list',
  'ordered-list',
  'quote',
  'code',
  'table',
  'horizontal-rule',
] as const
export type BlockKind = (typeof blockKinds)[number]

/** Who asked for an action; it comes back with the change and does nothing else. */
interface Attribution {
  readonly actorId?: string
  readonly requestId?: string
}

export interface BlockOptions {
  readonly text?: string
  /** Of a heading. */
  readonly level?: number
  /** Of a code block. */
  readonly language?: string
}

/** One edit of the source. All offsets refer to the text that earlier actions of the same call left. */
export type MarkdownAction = Attribution &
  (
    | { readonly type: 'setContent'; readonly content: string }
    | { readonly type: 'replaceText'; readonly range: SourceRange; readonly text: string }
    | { readonly type: 'insertText'; readonly offset: number; readonly text: string }
    | { readonly type: 'deleteText'; readonly range: SourceRange }
    | { readonly type: 'wrapText'; readonly range: SourceRange; readonly before: string; readonly after: string }
    | { readonly type: 'formatText'; readonly range: SourceRange; readonly mark: TextMark; readonly href?: string }
    | ({ readonly type: 'insertBlock'; readonly offset: number; readonly block: BlockKind } & BlockOptions)
  )

export interface MarkdownActionDescriptor {
  readonly type: MarkdownAction['type']
  readonly effect: 'write'
  readonly requiresRevision: true
  readonly description: string
  readonly inputSchema: AiSchemaRecord
}

const text = (description: string): AiSchemaRecord => ({ type: 'string', description })
const offset = (description: string): AiSchemaRecord => ({ type: 'integer', minimum: 0, description })

export const sourceRangeSchema: AiSchemaRecord = {
  type: 'object',
  additionalProperties: false,
  required: ['start', 'end'],
  properties: {
    start: offset('Inclusive zero-based UTF-16 source offset.'),
    end: offset('Exclusive zero-based UTF-16 source offset.'),
  },
  description: 'Range of the Markdown source.',
}

const range = sourceRangeSchema

/** What each action may carry: its required fields, then the optional ones. */
const rows: readonly (readonly [
  type: MarkdownAction['type'],
  description: string,
  required: Readonly<Record<string, AiSchemaRecord>>,
  optional?: Readonly<Record<string, AiSchemaRecord>>,
])[] = [
  [
    'setContent',
    'Replace the complete Markdown source.',
    { content: text('Complete Markdown source replacing the current document.') },
  ],
  [
    'replaceText',
    'Replace a UTF-16 source range with Markdown text.',
    { range, text: text('Markdown source replacing the range.') },
  ],
  [
    'insertText',
    'Insert Markdown text at a UTF-16 source offset.',
    {
      offset: offset('Zero-based UTF-16 source offset where text is inserted.'),
      text: text('Markdown source inserted at the offset.'),
    },
  ],
  ['deleteText', 'Delete a UTF-16 source range.', { range }],
  [
    'wrapText',
    'Wrap a source range with arbitrary Markdown delimiters.',
    {
      range,
      before: text('Markdown delimiter inserted before the range.'),
      after: text('Markdown delimiter inserted after the range.'),
    },
  ],
  [
    'formatText',
    'Apply bold, italic, strikethrough, code, or link syntax to a range.',
    { range, mark: { enum: textMarks, description: 'Markdown mark syntax applied around the selected range.' } },
    { href: text('Link destination; required by runtime when mark is link.') },
  ],
  [
    'insertBlock',
    'Insert a heading, list, quote, fenced code block, table, or horizontal rule.',
    {
      offset: offset('Zero-based UTF-16 source offset where the block is inserted.'),
      block: { enum: blockKinds, description: 'Semantic Markdown block kind to create.' },
    },
    {
      text: text(
        'Block body text: a line for each item or row, with tabs between the cells of a table; or the Markdown of the whole block. Defaults depend on the selected block kind.',
      ),
      level: {
        type: 'integer',
        minimum: 1,
        maximum: 6,
        description: 'Heading level from 1 through 6; used only by heading blocks.',
      },
      language: text('Fence language identifier; used only by code blocks.'),
    },
  ],
]

export const markdownActionDescriptors: readonly MarkdownActionDescriptor[] = rows.map(
  ([type, description, required, optional]) => ({
    type,
    effect: 'write',
    requiresRevision: true,
    description,
    inputSchema: {
      type: 'object',
      additionalProperties: false,
      required: ['type', ...Object.keys(required)],
      properties: { type: { const: type }, ...required, ...optional },
    },
  }),
)

/** The vocabulary of edits as it is published. The caller owns the copy. */
export function markdownEditorActions() {
  return structuredClone({ name: 'markdown-editor-actions', version: 1, actions: markdownActionDescriptors })
}

/** The action with exactly the fields of its type. A range beyond the text is only found when the action is applied. */
export function normalizeMarkdownAction(value: unknown, path = 'action'): MarkdownAction {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) {
    throw invalidArgument('A Markdown action must be an object.', { path })
  }
  const action = value as Readonly<Record<string, unknown>>
  const requireText = (field: string): string => {
    const entry = action[field]
    if (typeof entry === 'string') return entry
    throw invalidArgument(`A Markdown action needs ${field} as text.`, { path: `${path}.${field}` })
  }
  const optionalText = <Field extends string>(field: Field) =>
    (typeof action[field] === 'string' ? { [field]: action[field] } : {}) as { readonly [key in Field]?: string }
  const type = requireText('type')
  const attribution: Attribution = { ...optionalText('actorId'), ...optionalText('requestId') }
  const readRange = () => requireRange(action.range, `${path}.range`)

  switch (type) {
    case 'setContent':
      return { type, content: requireText('content'), ...attribution }
    case 'replaceText':
      return { type, range: readRange(), text: requireText('text'), ...attribution }
    case 'insertText':
      return {
        type,
        offset: requireOffset(action.offset, `${path}.offset`),
        text: requireText('text'),
        ...attribution,
      }
    case 'deleteText':
      return { type, range: readRange(), ...attribution }
    case 'wrapText':
      return { type, range: readRange(), before: requireText('before'), after: requireText('after'), ...attribution }
    case 'formatText': {
      const mark = requireText('mark') as TextMark
      if (!textMarks.includes(mark)) throw invalidArgument(`Unsupported Markdown text mark: ${mark}`, { path })
      const href = action.href ? optionalText('href') : {}
      if (mark === 'link' && !href.href) throw invalidArgument('formatText with mark=link requires href.', { path })
      return { type, range: readRange(), mark, ...href, ...attribution }
    }
    case 'insertBlock': {
      const block = requireText('block') as BlockKind
      if (!blockKinds.includes(block)) throw invalidArgument(`Unsupported Markdown block: ${block}`, { path })
      return {
        type,
        offset: requireOffset(action.offset, `${path}.offset`),
        block,
        ...optionalText('text'),
        ...(Number.isInteger(action.level) && { level: action.level as number }),
        ...optionalText('language'),
        ...attribution,
      }
    }
    default:
      throw invalidArgument(`Unknown Markdown action type: ${type}`, { path })
  }
}
