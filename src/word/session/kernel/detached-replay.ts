/*
 * Puts questions about documents to the kernel, with the documents passed along in each request.
 * The methods of the class go through `ask`, directly or by way of one another, and keep no state
 * here besides the session. `restore` runs a chain: `plan` works out the change, `apply` wraps it
 * in a command, and `execute` has the kernel run that. `restoreNames` joins the chain at `apply`
 * with a plan of its own. `maintainZones` stands beside the class: it asks for changed blocks
 * alone and merges them with `replaceBlocks`, which keeps untouched records identical.
 */
import type { AuthorIdentityPatch, DocumentRestorePlan, DocxCommand, WordBlock, WordDocument } from '@/word/model'
import type {
  AuthorStamp,
  DetachedReplayAnswers,
  DetachedTransaction,
  NameRecord,
  StampDifference,
  WordKernelRequest,
} from '../model'
import { type CompactWordSession, errorOf } from './compact-session'

type Action = keyof DetachedReplayAnswers
/**
 * The members of one action, without `op`, which `ask` adds.
 */
type Request<Name extends Action> = Omit<Extract<WordKernelRequest<'detachedReplay'>, { readonly action: Name }>, 'op'>

/** Work of the kernel on documents that it doesn't hold. */
export class DetachedReplay {
  constructor(private readonly session: CompactWordSession) {}

  private ask<Name extends Action>(request: Request<Name>): DetachedReplayAnswers[Name] {
    // The compiler can't match a spread generic to the union, hence the cast. Members are checked
    // where `ask` is called, against `Request<Name>`.
    const full = { op: 'detachedReplay', ...request } as unknown as WordKernelRequest<'detachedReplay'>
    return this.session.request<'detachedReplay'>(full) as DetachedReplayAnswers[Name]
  }

  captureIdentity(model: WordDocument): unknown {
    return this.ask<'captureIdentity'>({ action: 'captureIdentity', model })
  }

  /** The document with the ids that an earlier reading of it had. */
  restoreIdentity(
    model: WordDocument,
    from: { readonly identity: unknown } | { readonly previous: WordDocument },
  ): WordDocument {
    return this.ask<'restoreIdentity'>({ action: 'restoreIdentity', model, ...from })
  }

  /** How to turn `opposite` into `restored`. */
  plan(restored: WordDocument, opposite: WordDocument, affected: Iterable<string>): DocumentRestorePlan {
    // Spreading uses up a one-shot iterable, so a generator passed as `affected` is empty
    // afterwards.
    return this.ask<'plan'>({ action: 'plan', restored, opposite, affected: [...affected] })
  }

  /** The document after a transaction that was recorded. */
  execute(model: WordDocument, transaction: DetachedTransaction, revision: number): WordDocument {
    const answer = this.ask<'execute'>({ action: 'execute', model, transactions: [transaction], revision })
    if (answer.error) throw errorOf(answer.error)
    // Without a model in the answer, the caller gets back the very record it passed in.
    return answer.model ?? model
  }

  /** The document after a plan. Without `check`, what the plan expects to find isn't looked at. */
  apply(document: WordDocument, plan: DocumentRestorePlan, revision: number, check = true): WordDocument {
    const command: DocxCommand = { type: 'document.restore', plan: check ? plan : withoutExpectations(plan) }
    return this.execute(document, { commands: [command], remote: true }, revision)
  }

  /**
   * The plan is drawn between `restored` and `opposite` but run on `document`, which may be a
   * third version.
   */
  restore(
    document: WordDocument,
    restored: WordDocument,
    opposite: WordDocument,
    affected: Iterable<string>,
    revision: number,
    check = true,
  ): WordDocument {
    return this.apply(document, this.plan(restored, opposite, affected), revision, check)
  }

  restoreNames(document: WordDocument, authorIdentities: AuthorIdentityPatch | undefined): WordDocument {
    if (!authorIdentities) return document
    // A plan that touches no blocks or units, so names are all it carries.
    const plan = { removeBlockIds: [], insert: [], units: {}, clearUnits: [], authorIdentities }
    return this.apply(document, plan, document.revision)
  }

  diffStamps(local: Partial<WordDocument>, canonical: Partial<WordDocument>): readonly StampDifference[] | undefined {
    // The cast fills nothing in: members that the caller left out stay absent in the request.
    const documents = { local: local as WordDocument, canonical: canonical as WordDocument }
    return this.ask<'diffStamps'>({ action: 'diffStamps', ...documents }) ?? undefined
  }

  patchStamps(model: WordDocument, patch: readonly StampDifference[]): WordDocument {
    return patch.length > 0 ? this.ask<'patchStamps'>({ action: 'patchStamps', model, patch }) : model
  }

  rebaseNames(
    names: { readonly before: WordDocument['authorIdentities']; readonly current: WordDocument['authorIdentities'] },
    previous: AuthorStamp,
    next: AuthorStamp,
    later: readonly AuthorStamp[],
  ): WordDocument['authorIdentities'] {
    // The defaults stand in for `undefined`, so a document without names counts as one with an
    // empty list.
    const { before = [], current = [] } = names
    return this.ask<'rebaseNames'>({ action: 'rebaseNames', before, current, previous, next, later }) ?? undefined
  }

  foldNames(base: NonNullable<WordDocument['authorIdentities']>, records: readonly NameRecord[]) {
    return this.ask<'foldNames'>({ action: 'foldNames', base, records })
  }
}

/**
 * Builds a copy and leaves `full` as it was. The block and unit expectations are dropped, while
 * those in collections become empty lists. Only the collections named here are carried over.
 */
function withoutExpectations(full: DocumentRestorePlan): DocumentRestorePlan {
  const { expectedBlocks: _, expectedUnits: __, collections, ...plan } = full
  if (!collections) return plan
  const { comments, revisions } = collections
  return {
    ...plan,
    collections: {
      ...(comments && { comments: { ...comments, expected: [] } }),
      ...(revisions && { revisions: { ...revisions, expected: [] } }),
    },
  }
}

/** Brings zones into agreement with what commands did to the text. Gives the ids of what had to change for that. */
export function maintainZones(
  session: CompactWordSession,
  before: WordDocument,
  after: WordDocument,
  commands: readonly DocxCommand[],
): { readonly model: WordDocument; readonly ids: readonly string[] } {
  const answer = session.request<'zones'>({
    op: 'zones',
    action: 'maintain',
    sparse: true,
    before: { blocks: before.blocks, ...(before.zones && { zones: before.zones }) },
    model: { blocks: after.blocks, ...(after.zones && { zones: after.zones }) },
    commands,
  })
  // Returns `after` itself, so comparing records shows that nothing changed.
  if (answer.blocks.length === 0 && !answer.zones) return { model: after, ids: answer.ids }
  const blocks = replaceBlocks(after.blocks, new Map(answer.blocks.map((block) => [block.id, block])))
  // An empty `zones` list in the answer is truthy and replaces the old zones; only a missing one
  // keeps them.
  return { model: { ...after, blocks, ...(answer.zones && { zones: answer.zones }) }, ids: answer.ids }
}

/** The list with changed blocks in their places, also in tables. What doesn't change is shared. */
function replaceBlocks(blocks: readonly WordBlock[], changed: ReadonlyMap<string, WordBlock>): readonly WordBlock[] {
  const next = blocks.map((block) => {
    const replacement = changed.get(block.id)
    // A replaced table is taken whole. Its cells aren't searched, so a separate entry in `changed`
    // for a block inside it has no effect.
    if (replacement || block.type !== 'table') return replacement ?? block
    const rows = block.rows.map((row) => {
      const cells = row.cells.map((cell) => {
        const inner = replaceBlocks(cell.blocks, changed)
        // This comparison relies on the recursive call returning its own argument when nothing
        // inside changed.
        return inner === cell.blocks ? cell : { ...cell, blocks: inner }
      })
      return cells.some((cell, index) => cell !== row.cells[index]) ? { ...row, cells } : row
    })
    return rows.some((row, index) => row !== block.rows[index]) ? { ...block, rows } : block
  })
  // `map` always makes a new array, so the entries are compared. With blocks A and table T, and
  // only paragraph P in T changed, P's cell, its row, T and the list are new, while A and the
  // other rows stay the same records.
  return next.some((block, index) => block !== blocks[index]) ? next : blocks
}
