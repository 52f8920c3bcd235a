import { commandTypesWith } from '@/word/model'
import { invalid } from '../errors'
import { controlIdFor, controlName } from './control-ids'
import type { DocumentNode, DocumentNodeKind } from './document-ids'
import { mapIdFields } from './id-fields'

type DocumentIds = ReadonlyMap<string, DocumentNode>

const PREFIXES: Readonly<Partial<Record<DocumentNodeKind, string>>> = {
  paragraph: 'p',
  table: 't',
  row: 'r',
  cell: 'c',
  section: 's',
  comment: 'cm',
  revision: 'rv',
  picture: 'i',
  drawing: 'd',
  math: 'm',
  field: 'f',
  bookmark: 'k',
}

const HANDLE = /^([a-z]{1,2})([1-9]\d*)$/

/** Commands whose `id` names what they create. */
export const CREATING = commandTypesWith(({ names }) => names)

/** How ids leave the document and come back to it. */
export interface IdCodec {
  /** An answer as callers see it. */
  encode<Value>(value: Value): Value
  /** A failure that names things as its caller does. */
  encodeError(error: unknown): unknown
  /** The arguments of a read: an id that nobody knows finds nothing. */
  decodeRead<Value>(value: Value): Value
  /** Commands with the document's own ids. One unknown handle refuses them all. */
  decode<Value extends readonly IdCommand[]>(commands: Value, authoredIds: ReadonlySet<string>): Value
  /** The ids that callers chose for what these commands create, and by which it goes from then on. */
  collectAuthoredIds(commands: readonly IdCommand[]): ReadonlySet<string>
  reserveAuthoredId(id: string): void
  /** After another document took the place of this one. */
  invalidateHandles(): void
  serializeState(): IdHandleState | undefined
  restoreState(state: IdHandleState): void
}

interface IdCommand {
  readonly type: string
  readonly [field: string]: unknown
}

export interface IdHandleState {
  readonly toAlias: readonly (readonly [string, string])[]
  readonly toReal: readonly (readonly [string, string])[]
  readonly counters: readonly (readonly [string, number])[]
  readonly retiredHandles?: readonly string[]
}

/**
 * Short names for the document's ids, such as "p12" for a paragraph: cheaper to read and write, and easier to repeat
 * without a slip. A handle means the same node as long as the document is open, and is never given twice. Ids that look
 * like handles, such as those that callers chose for what they made, stand for themselves.
 */
export class IdHandleCodec implements IdCodec {
  private readonly toAlias = new Map<string, string>()
  private readonly toReal = new Map<string, string>()
  private readonly counters = new Map<string, number>()
  private readonly retiredHandles = new Set<string>()
  /** What content controls are called in the document that the commands at hand give names of their own. */
  private newControls: ReadonlyMap<string, string> = new Map()

  constructor(private readonly documentIds: () => DocumentIds) {}

  /** The handle of an id, a new one when it has none. */
  alias(id: string, ids = this.documentIds()): string {
    if (HANDLE.test(id)) {
      this.reserveAuthoredId(id)
      return id
    }
    const known = this.toAlias.get(id)
    if (known !== undefined) return known
    const kind = ids.get(id)?.kind
    const prefix = (kind && PREFIXES[kind]) ?? (id.startsWith('word-') ? 'b' : 'n')
    let number = this.counters.get(prefix) ?? 0
    let handle: string
    do handle = `${prefix}${++number}`
    while (ids.has(handle) || this.toReal.has(handle) || this.retiredHandles.has(handle))
    this.counters.set(prefix, number)
    this.toAlias.set(id, handle)
    this.toReal.set(handle, id)
    return handle
  }

  encode<Value>(value: Value): Value {
    const ids = this.documentIds()
    // Lists are no nodes, and what was deleted is none any more: they have handles all the same.
    const isOwn = (id: string) => ids.has(id) || id.startsWith('word-')
    return mapIdFields(value, (id) => (isOwn(id) ? this.alias(id, ids) : (this.toAlias.get(id) ?? id)))
  }

  encodeError(error: unknown): unknown {
    if (!(error instanceof Error)) return error
    const ids = this.documentIds()
    const aliasOf = (id: string) => (ids.has(id) ? this.alias(id, ids) : (this.toAlias.get(id) ?? id))
    // Controls are known by long numbers, also negative ones.
    const message = error.message.replace(/\bword-[\w-]*\w|(?<![\w-])-?\d{6,}\b/g, aliasOf)
    if (message !== error.message) error.message = message
    const { details } = error as { details?: unknown }
    if (details !== undefined) (error as { details?: unknown }).details = this.encode(details)
    return error
  }

  decodeRead<Value>(value: Value): Value {
    return mapIdFields(value, (id) => this.toReal.get(id) ?? id)
  }

  decode<Value extends readonly IdCommand[]>(commands: Value, authoredIds: ReadonlySet<string> = new Set()): Value {
    const ids = this.documentIds()
    const unknown = new Set<string>()
    const local = partIds(commands)
    const decoded = mapIdFields(commands, (id) => {
      const real = this.newControls.get(id) ?? this.toReal.get(id)
      if (real !== undefined) return real
      if (HANDLE.test(id) && !authoredIds.has(id) && !local.has(id) && !ids.has(id)) unknown.add(id)
      return id
    })
    if (unknown.size > 0) rejectUnknownHandles([...unknown])
    return decoded
  }

  collectAuthoredIds(commands: readonly IdCommand[]): Set<string> {
    const authored = new Set<string>()
    const controls = new Map<string, string>()
    for (const command of commands) {
      const control = controlName(command)
      const id = control ?? (CREATING.has(command.type) ? command['id'] : undefined)
      if (typeof id !== 'string' || id === '') continue
      if (this.toReal.has(id) || this.retiredHandles.has(id) || this.documentIds().has(id)) {
        throw invalid(
          `Id handle already in use: \`${id}\`. A creating command's id names a new entity, so it cannot be a name this session already resolves to another one. Choose an unused id, or omit it and read the assigned handle from \`createdIds\`.`,
          { handle: id },
        )
      }
      if (authored.has(id)) throw invalid(`Id handle declared more than once: ${id}`)
      authored.add(id)
      if (control !== undefined) controls.set(id, controlIdFor(id, this.documentIds()))
    }
    this.newControls = controls
    return authored
  }

  /** A name that a caller gave to what was made: it goes on by it, and no later handle repeats it. */
  reserveAuthoredId(id: string): void {
    const real = this.newControls.get(id) ?? id
    this.toAlias.set(real, id)
    this.toReal.set(id, real)
    const [, prefix, number] = HANDLE.exec(id) ?? []
    if (prefix !== undefined) this.counters.set(prefix, Math.max(this.counters.get(prefix) ?? 0, Number(number)))
  }

  invalidateHandles(): void {
    for (const handle of this.toReal.keys()) this.retiredHandles.add(handle)
    this.toReal.clear()
    this.toAlias.clear()
  }

  serializeState(): IdHandleState {
    return {
      toAlias: [...this.toAlias],
      toReal: [...this.toReal],
      counters: [...this.counters],
      retiredHandles: [...this.retiredHandles],
    }
  }

  restoreState({ toAlias, toReal, counters, retiredHandles = [] }: IdHandleState): void {
    const fill = <Value>(map: Map<string, Value>, entries: readonly (readonly [string, Value])[]) => {
      map.clear()
      for (const [key, value] of entries) map.set(key, value)
    }
    fill(this.toAlias, toAlias)
    fill(this.toReal, toReal)
    fill(this.counters, counters)
    this.retiredHandles.clear()
    for (const handle of retiredHandles) this.retiredHandles.add(handle)
  }
}

/** Members with parts of what is made: elements of a drawing, entries of a diagram, an equation's tree. */
const PARTS: ReadonlySet<string> = new Set(['elements', 'element', 'items', 'root', 'node'])

/** The ids that commands give to such parts, and by which they may go in the same commands. */
function partIds(commands: unknown): ReadonlySet<string> {
  const found = new Set<string>()
  const visit = (value: unknown, isPart: boolean) => {
    if (typeof value !== 'object' || value === null || value instanceof Blob) return
    if (Array.isArray(value)) return value.forEach((entry) => visit(entry, isPart))
    for (const [name, entry] of Object.entries(value)) {
      if (isPart && name === 'id' && typeof entry === 'string') found.add(entry)
      else visit(entry, isPart || PARTS.has(name))
    }
  }
  visit(commands, false)
  return found
}

function rejectUnknownHandles(handles: readonly string[]): never {
  const list = handles.map((handle) => `\`${handle}\``).join(', ')
  throw invalid(
    `Unknown id handle${handles.length > 1 ? 's' : ''}: ${list}. Read handles expire on reload; client aliases remain session-scoped. Deleted entities cannot be reused. No command in this batch ran. Read context.get (or block.get for table rows and cells) at the current revision to obtain current handles, then resend the whole batch.`,
    { handle: handles[0], handles },
  )
}
