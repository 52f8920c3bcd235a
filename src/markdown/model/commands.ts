/*
 * Defines the commands of a Markdown session and the manifest that describes them to a caller.
 * Reads and transfers are written out here, while the edits are derived from the action
 * descriptors. Both are joined into one list, which feeds the lookup by type and the manifest. A
 * manifest narrows that list twice, first to what the session's abilities allow, then to the types
 * and groups asked for. The tables are built once while the module loads, each from those above
 * it, so their order matters. Only the cache of hashes changes later.
 */
import {
  AI_TRANSFER_CAPTURE_COMMAND_TYPE,
  AI_TRANSFER_CAPTURE_DESCRIPTION,
  AI_TRANSFER_CAPTURE_TITLE,
  AI_TRANSFER_INSERT_COMMAND_TYPE,
  AI_TRANSFER_INSERT_DESCRIPTION,
  aiFindCommandSchema,
  aiManifestDigest,
  aiPagedCommand,
  aiTransferCaptureSchema,
  aiTransferInsertSchema,
  type AiSchemaRecord,
} from '@/core/ai'
import { markdownActionDescriptors, sourceRangeSchema, type MarkdownActionDescriptor } from './actions'

/**
 * `group` and `effect` are independent: inserting a transfer belongs to the group `read` but has
 * the effect `write`. Whether a read-only session may run a command is decided by `effect` alone.
 */
export interface MarkdownCommandDescriptor {
  readonly type: string
  readonly title: string
  readonly description: string
  readonly group: 'read' | 'navigation' | 'text'
  readonly effect: 'read' | 'write'
  readonly batchable: boolean
  readonly requiresRevision: boolean
  readonly inputSchema: AiSchemaRecord
  /**
   * Set while `markdownCommands` is built, from the input schema; left out rather than false for
   * the others.
   */
  readonly paged?: true
}

export const defaultContextCharacters = 4000
export const defaultDocumentCharacters = 8000

/**
 * Builds a batchable read that needs no revision. The type goes into the descriptor and, as a
 * constant, into its schema, so the two cannot differ. `selection.get`, with no properties,
 * accepts an object holding its type and nothing else. A property called `type` would replace that
 * constant, since `properties` is spread after it.
 */
const command = (
  type: string,
  group: MarkdownCommandDescriptor['group'],
  title: string,
  description: string,
  properties: Readonly<Record<string, AiSchemaRecord>> = {},
  required: readonly string[] = [],
): MarkdownCommandDescriptor => ({
  type,
  title,
  description,
  group,
  effect: 'read',
  batchable: true,
  requiresRevision: false,
  inputSchema: {
    type: 'object',
    additionalProperties: false,
    required: ['type', ...required],
    properties: { type: { const: type }, ...properties },
  },
})

const characters = (description: string): AiSchemaRecord => ({
  type: 'integer',
  minimum: 256,
  maximum: 100_000,
  description,
})
/**
 * Has no maximum, because the upper limit depends on the document and a fixed schema cannot know
 * it.
 */
const offset = (description: string): AiSchemaRecord => ({ type: 'integer', minimum: 0, description })
const range = sourceRangeSchema
/**
 * Unlike the command objects around it, this one does not forbid further fields, so a locator that
 * carries more than its range still passes.
 */
const locator: AiSchemaRecord = {
  type: 'object',
  required: ['range'],
  properties: { range },
  description: 'Place in the source, as an answer gave it.',
}

/**
 * The transfers are written out in full because `command` would make them batchable reads without
 * a revision. `text.find` takes its descriptor from `command` but replaces the whole schema.
 */
export const markdownReadCommands: readonly MarkdownCommandDescriptor[] = [
  command('context.get', 'read', 'Get context', 'Read bounded Markdown context.', {
    range,
    maxCharacters: characters('Maximum UTF-16 characters returned around the selected range.'),
  }),
  command('manifest.get', 'read', 'Get manifest', 'Discover Markdown read and write commands.', {
    types: {
      type: 'array',
      minItems: 1,
      maxItems: 100,
      uniqueItems: true,
      items: { type: 'string', minLength: 1 },
      description: 'Exact command type names to include in the discovery response.',
    },
    groups: {
      type: 'array',
      minItems: 1,
      maxItems: 3,
      uniqueItems: true,
      items: { enum: ['read', 'navigation', 'text'] },
      description: 'Command groups to include in the discovery response.',
    },
  }),
  {
    type: AI_TRANSFER_CAPTURE_COMMAND_TYPE,
    title: AI_TRANSFER_CAPTURE_TITLE,
    description: `${AI_TRANSFER_CAPTURE_DESCRIPTION} Captures the selection as HTML and text so it lands in another editor as content rather than as raw Markdown.`,
    group: 'read',
    effect: 'read',
    batchable: false,
    requiresRevision: false,
    inputSchema: aiTransferCaptureSchema,
  },
  {
    type: AI_TRANSFER_INSERT_COMMAND_TYPE,
    title: 'Insert transferred content',
    description: `${AI_TRANSFER_INSERT_DESCRIPTION} Rich HTML is distilled to the Markdown structure this document can carry — headings, lists, tables, code, links — so a transferred table arrives as a table rather than as a line of text.`,
    group: 'read',
    effect: 'write',
    batchable: false,
    requiresRevision: true,
    inputSchema: aiTransferInsertSchema(),
  },
  command('document.get', 'text', 'Get document text', 'Read a bounded source range.', {
    range,
    maxCharacters: characters('Maximum UTF-16 source characters returned from the requested range.'),
  }),
  command('outline.list', 'navigation', 'List outline', 'Read Markdown headings.', {
    from: offset('Zero-based heading offset used to continue a paged outline read.'),
    limit: { type: 'integer', minimum: 1, maximum: 200, description: 'Maximum headings returned in this page.' },
  }),
  command('selection.get', 'navigation', 'Get selection', 'Read the current selection.'),
  {
    ...command('text.find', 'text', 'Find text', 'Find bounded literal text matches.'),
    inputSchema: aiFindCommandSchema({ matchCase: true }, { type: 'text.find' }),
  },
  command(
    'view.reveal',
    'navigation',
    'Reveal location',
    'Reveal and highlight a source range without changing the document.',
    {
      locator,
      highlights: {
        type: 'array',
        maxItems: 200,
        items: {
          type: 'object',
          additionalProperties: false,
          required: ['locator'],
          properties: {
            locator,
            type: { const: 'text' },
            start: offset('Inclusive zero-based UTF-16 highlight offset.'),
            end: offset('Exclusive zero-based UTF-16 highlight offset.'),
          },
        },
        description: 'Additional source ranges to highlight while revealing the primary locator.',
      },
    },
    ['locator'],
  ),
]

/**
 * A new action needs an entry here as well, since its command takes its title from this table.
 */
const actionTitles: Readonly<Record<MarkdownActionDescriptor['type'], string>> = {
  setContent: 'Replace document',
  replaceText: 'Replace text',
  insertText: 'Insert text',
  deleteText: 'Delete text',
  wrapText: 'Wrap text',
  formatText: 'Format text',
  insertBlock: 'Insert block',
}

/**
 * The descriptor is spread first, so title, group and batchable are decided here, while effect,
 * revision and schema stay as the action defines them.
 */
const writeCommands: readonly MarkdownCommandDescriptor[] = markdownActionDescriptors.map((descriptor) => ({
  ...descriptor,
  title: actionTitles[descriptor.type],
  group: 'text',
  batchable: true,
}))

/** Every command of the family, reads first. */
export const markdownCommands: readonly MarkdownCommandDescriptor[] = [...markdownReadCommands, ...writeCommands].map(
  (descriptor) => (aiPagedCommand(descriptor.inputSchema) ? { ...descriptor, paged: true } : descriptor),
)

/**
 * Types must be unique across reads and edits: of two equal keys, the later descriptor would
 * replace the earlier.
 */
const commandsByType = new Map(markdownCommands.map((descriptor) => [descriptor.type, descriptor]))
const actionTypes = new Set<unknown>(markdownActionDescriptors.map(({ type }) => type))

/**
 * Searches the full list whatever a session can do, so a command found here may still be
 * unavailable there. The cast only satisfies the compiler; a value that is not a string matches no
 * key and gives undefined.
 */
export function findMarkdownCommand(type: unknown): MarkdownCommandDescriptor | undefined {
  return commandsByType.get(type as string)
}

/** One of the edits, as opposed to reads and transfers. */
export function isMarkdownActionType(type: unknown): boolean {
  return actionTypes.has(type)
}

/** What a session can do beyond reading and editing its text. */
export interface MarkdownHostAbilities {
  readonly readonly: boolean
  readonly reveal?: boolean
  readonly transfer?: boolean
}

/**
 * An empty or missing list does not narrow anything. Naming types also brings the schemas; naming
 * groups alone does not.
 */
export interface MarkdownManifestRequest {
  readonly types?: readonly string[]
  readonly groups?: readonly string[]
}

export interface MarkdownManifest {
  readonly name: 'markdown-editor-actions'
  readonly version: 1
  readonly actions: readonly Partial<MarkdownActionDescriptor>[]
  readonly access: 'read' | 'readWrite'
  readonly readingStrategy: string
  /**
   * Covers all that the session offers, not the selection, so a filtered request gets the same
   * hash as a full one.
   */
  readonly manifestHash: string
  /** With their schemas where those were asked for. */
  readonly commands: readonly (Omit<MarkdownCommandDescriptor, 'inputSchema'> & {
    readonly inputSchema?: AiSchemaRecord
  })[]
  readonly unknown?: {
    readonly types: readonly string[]
    readonly groups: readonly string[]
    readonly availableGroups: readonly string[]
  }
  readonly unavailable?: {
    readonly types: readonly string[]
    readonly groups: readonly string[]
    readonly reason: string
  }
}

const readingStrategy =
  'Start with context.get: it reports the revision, the selection and the text around it. For a long document, read outline.list and then document.get with the range you need; text.find gives offsets that the edits take unchanged. All offsets are UTF-16 units of the Markdown source. Each write names the latest baseRevision.'

/**
 * With `reveal` unset, asking for the types `outline.list`, `view.reveal` and `foo` returns the
 * first with its schema, lists the second under `unavailable` and the third under `unknown`.
 * Nothing is thrown for names that cannot be served.
 */
export function markdownManifest(
  abilities: MarkdownHostAbilities,
  { types = [], groups = [] }: MarkdownManifestRequest = {},
): MarkdownManifest {
  const available = markdownCommands.filter((descriptor) => isAvailable(descriptor, abilities))
  const isOffered = (type: string) => available.some((descriptor) => descriptor.type === type)
  const knownGroups = [...new Set(markdownCommands.map(({ group }) => group as string))]
  const unknown = {
    types: types.filter((type) => !commandsByType.has(type)),
    groups: groups.filter((group) => !knownGroups.includes(group)),
  }
  // A group counts as unavailable only when none of its commands is offered. Without `reveal`,
  // `navigation` still has `outline.list`, so it is not reported.
  const unavailable = {
    types: types.filter((type) => commandsByType.has(type) && !isOffered(type)),
    groups: groups.filter(
      (group) => knownGroups.includes(group) && !available.some((descriptor) => descriptor.group === group),
    ),
  }
  // Both filters must match: the type `text.find` with the group `navigation` selects nothing, and
  // neither name is reported, since each is known and offered.
  const selected = available.filter(
    ({ type, group }) => (!types.length || types.includes(type)) && (!groups.length || groups.includes(group)),
  )
  const describe = <Descriptor extends { readonly inputSchema: AiSchemaRecord }>(descriptor: Descriptor) => {
    const { inputSchema: _, ...short } = descriptor
    return types.length ? descriptor : short
  }
  return {
    name: 'markdown-editor-actions',
    version: 1,
    actions: markdownActionDescriptors
      .filter(({ type }) => selected.some((descriptor) => descriptor.type === type))
      .map(describe),
    access: abilities.readonly ? 'read' : 'readWrite',
    readingStrategy,
    manifestHash: hashOf(abilities, available),
    commands: selected.map(describe),
    ...(unknown.types.length + unknown.groups.length > 0 && {
      unknown: { ...unknown, availableGroups: knownGroups },
    }),
    ...(unavailable.types.length + unavailable.groups.length > 0 && {
      unavailable: {
        ...unavailable,
        reason: abilities.readonly
          ? 'These known write commands are unavailable in a read-only Markdown session.'
          : 'These known commands require a Host capability that is not configured.',
      },
    }),
  }
}

/**
 * The effect is checked first, so inserting a transfer needs both a writable session and
 * `transfer`, while capturing works in a read-only one. A missing ability counts as refused.
 */
function isAvailable({ type, effect }: MarkdownCommandDescriptor, abilities: MarkdownHostAbilities): boolean {
  if (effect === 'write' && abilities.readonly) return false
  if (type === 'view.reveal') return abilities.reveal === true
  const isTransfer = type === AI_TRANSFER_CAPTURE_COMMAND_TYPE || type === AI_TRANSFER_INSERT_COMMAND_TYPE
  return !isTransfer || abilities.transfer === true
}

/**
 * Shared by all sessions for as long as the module lives. Three yes-or-no abilities make the key,
 * so it holds at most eight entries.
 */
const hashes = new Map<string, string>()

/** Every context answer carries it, so it is made once for each set of abilities. */
function hashOf(
  { readonly, reveal, transfer }: MarkdownHostAbilities,
  available: readonly MarkdownCommandDescriptor[],
): string {
  // `Boolean` makes a missing ability equal to a false one: an unset `reveal` gives
  // `false,false,true` in a writable session with transfer. The key ignores `available`, which
  // must therefore be the list for these same abilities.
  const key = [readonly, reveal, transfer].map(Boolean).join()
  let hash = hashes.get(key)
  if (!hash) hashes.set(key, (hash = aiManifestDigest(available)))
  return hash
}
