import { invalid } from '../errors'
import type { DocumentNode } from './document-ids'
import { controlIdFor, controlName } from './control-ids'
import { mapIdFields } from './id-fields'
import { CREATING, type IdCodec } from './id-handles'

/**
 * Ids as the document has them, for hosts that don't want handles. The commands of one call may name what they create, and
 * its answer speaks by these names; the next call knows only the document's ids.
 */
export class RequestIds implements IdCodec {
  private last = 0
  /** The caller's names by the ids that stand for them. */
  private names: ReadonlyMap<string, string> = new Map()

  constructor(private readonly documentIds: () => ReadonlyMap<string, DocumentNode>) {}

  decode<Value extends readonly { readonly type: string; readonly [field: string]: unknown }[]>(
    commands: Value,
  ): Value {
    const ids = new Map<string, string>()
    const known = this.documentIds()
    for (const [commandIndex, command] of commands.entries()) {
      const control = controlName(command)
      const id = control ?? (CREATING.has(command.type) ? command['id'] : undefined)
      if (typeof id !== 'string' || id === '') continue
      if (ids.has(id)) {
        const message = `Request-scoped id handle \`${id}\` is declared more than once; no command ran.`
        throw invalid(message, { commandIndex, handle: id })
      }
      let own = control === undefined ? '' : controlIdFor(id, known)
      if (!own)
        do own = `word-ai-request-${++this.last}`
        while (known.has(own))
      ids.set(id, own)
    }
    this.names = new Map(Array.from(ids, ([name, id]) => [id, name]))
    return mapIdFields(commands, (id) => ids.get(id) ?? id)
  }

  encode<Value>(value: Value): Value {
    return this.names.size === 0 ? value : mapIdFields(value, (id) => this.names.get(id) ?? id)
  }

  decodeRead<Value>(value: Value): Value {
    this.names = new Map()
    return value
  }

  encodeError(error: unknown): unknown {
    return error
  }

  collectAuthoredIds(): ReadonlySet<string> {
    return new Set()
  }

  reserveAuthoredId(): void {}

  invalidateHandles(): void {
    this.names = new Map()
  }

  serializeState(): undefined {
    return undefined
  }

  restoreState(): void {}
}
