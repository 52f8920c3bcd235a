import type { SourceMutationFootprint } from './footprint'
import type { SourceMutation, SourcePrecondition } from './mutation'
import type { SourceWorkspace } from './overlay'
import type { SourceMutationOptions } from './removal-hook'
import { type PreparedSourceMutationTransaction, prepareSourceMutationTransaction } from './transaction'

export interface SourceMutationJournalSnapshot {
  readonly mutations: readonly SourceMutation[]
  readonly preconditions?: readonly SourcePrecondition[]
}

/** Collects mutations over time, to apply them as one transaction. Everything that goes in or out is a copy. */
export class SourceMutationJournal {
  private mutations: SourceMutation[] = []
  private preconditions: SourcePrecondition[] = []

  /** A snapshot that went through JSON text is as good as a fresh one. */
  static restore(snapshot: SourceMutationJournalSnapshot): SourceMutationJournal {
    const journal = new SourceMutationJournal()
    journal.append(...snapshot.mutations)
    journal.expect(...(snapshot.preconditions ?? []))
    return journal
  }

  /** The number of mutations. */
  get length(): number {
    return this.mutations.length
  }

  append(...mutations: readonly SourceMutation[]): void {
    this.mutations.push(...mutations.map(copyMutation))
  }

  expect(...preconditions: readonly SourcePrecondition[]): void {
    this.preconditions.push(...structuredClone(preconditions))
  }

  clear(): void {
    this.mutations = []
    this.preconditions = []
  }

  snapshot(): Required<SourceMutationJournalSnapshot> {
    return { mutations: this.mutations.map(copyMutation), preconditions: structuredClone(this.preconditions) }
  }

  preflight(workspace: SourceWorkspace, options?: SourceMutationOptions): PreparedSourceMutationTransaction {
    return prepareSourceMutationTransaction(workspace, this.mutations, this.preconditions, options)
  }

  /** Leaves the journal's contents in place. */
  apply(workspace: SourceWorkspace, options?: SourceMutationOptions): SourceMutationFootprint {
    return this.preflight(workspace, options).commit()
  }
}

function copyMutation(mutation: SourceMutation): SourceMutation {
  if (mutation.type !== 'part.write.bytes') return structuredClone(mutation)
  const { content, ...rest } = mutation
  return { ...structuredClone(rest), content: copyBytes(content) }
}

/** Bytes may come as a list of numbers, or as the record that JSON text makes of a byte array. */
function copyBytes(content: unknown): Uint8Array {
  if (content instanceof Uint8Array) return content.slice()
  let values: unknown[] | undefined
  if (Array.isArray(content)) values = content
  else if (content && typeof content === 'object') {
    const entries = Object.entries(content).filter(([key]) => /^\d+$/.test(key))
    if (entries.length) values = entries.sort(([a], [b]) => Number(a) - Number(b)).map(([, value]) => value)
  }
  if (!values?.every((value) => Number.isInteger(value))) {
    throw new Error('Invalid byte content in source mutation journal snapshot')
  }
  return Uint8Array.from(values as number[])
}
