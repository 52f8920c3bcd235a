/*
 * Answers requests about a Word document whose whole model comes with the request, so nothing is
 * kept between calls. One dispatcher sends each request to its action: replaying transactions,
 * carrying ids over from an earlier document, comparing and patching scalar values, or reconciling
 * lists of author names. Replay builds a temporary editing state and threads its snapshot through
 * the transactions. The id work first reduces the earlier document to an outline, then matches
 * nodes against it and renames them. Comparing yields differences addressed by the nearest id,
 * which is the form that patching looks them up by.
 */
import {
  type AuthorIdentity,
  type AuthorIdentityPatch,
  authorNameAt,
  blockText,
  findAuthorIdentity,
  type InlineNode,
  inlineText,
  isSameAuthorIdentity,
  mergeAuthorIdentities,
  paraIdOfBlockId,
  paragraphsOf,
  planDocumentRestore,
  recordAuthorName,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import type {
  AuthorStamp,
  DetachedReplayAnswers,
  DetachedTransaction,
  NameRecord,
  StampDifference,
  WordKernelRequest,
} from '@/word/session/model'
import { ParagraphIds } from '../read/context'
import { Snapshot } from './block-list'
import { BlockPlaces } from './block-store'
import { type EditingState, runTransaction } from './transaction'

/** Work on documents that no instance holds. */

type Request = WordKernelRequest<'detachedReplay'>
type Of<Action extends Request['action']> = Extract<Request, { readonly action: Action }>

/**
 * The paragraph ids already in the document are taken before anything runs, so that the id source
 * knows them. Block ids that yield no paragraph id are skipped.
 */
export function detachedState(document: WordDocument): EditingState {
  const paragraphIds = new ParagraphIds()
  for (const { id } of paragraphsOf(document)) {
    const paraId = paraIdOfBlockId(id)
    if (paraId !== undefined) paragraphIds.take(paraId)
  }
  return {
    snapshot: Snapshot.of(document),
    places: new BlockPlaces(),
    paragraphIds,
    sequence: 0,
    selection: null,
    mediaSize: () => undefined,
  }
}

/**
 * All or nothing: the first transaction with an error in its receipt ends the run, and the answer
 * then holds the error alone, without the work of those before it.
 */
function execute({ model, transactions, revision }: Of<'execute'>): DetachedReplayAnswers['execute'] {
  let state = detachedState(model)
  for (const transaction of transactions as readonly DetachedTransaction[]) {
    // `acceptedReplay` comes after the spread, so it wins over a value that the transaction itself
    // carries.
    const result = runTransaction(state, { ...transaction, acceptedReplay: true })
    if (result.receipt.error) return { error: result.receipt.error }
    // Only the snapshot and the sequence move on. The block places and paragraph ids are the same
    // objects for the whole run, and each transaction starts without a selection.
    state = { ...state, snapshot: result.snapshot, sequence: result.sequence }
  }
  const { document } = state.snapshot
  return { model: revision === undefined ? document : { ...document, revision }, sequence: state.sequence }
}

type Fields = Readonly<Record<string, unknown>>
/**
 * Arrays pass this test too, so callers that treat them differently have to ask `Array.isArray` as
 * well.
 */
const isRecord = (value: unknown): value is Fields => typeof value === 'object' && value !== null

/** The ids of a document's content, with the texts by which blocks are known again. */
interface IdentityOutline {
  readonly id?: string
  readonly type?: string
  readonly text?: string
  readonly children?: readonly IdentityOutline[]
  readonly rows?: readonly IdentityOutline[]
  readonly cells?: readonly IdentityOutline[]
  readonly blocks?: readonly IdentityOutline[]
  /** Of a document: the ids of its sections. */
  readonly sections?: readonly string[]
}

const PARTS = ['rows', 'cells'] as const

/**
 * Rows and cells are outlined without a text, because they are paired by position later; inline
 * nodes and blocks get one, because they are matched by it.
 */
function outlineOf(value: Fields): IdentityOutline {
  const { id, type } = value as IdentityOutline
  const outline: Record<string, unknown> = { ...(id !== undefined && { id }), ...(type !== undefined && { type }) }
  for (const key of PARTS) {
    const list = value[key]
    if (Array.isArray(list)) outline[key] = list.map(outlineOf)
  }
  if (Array.isArray(value.children)) outline.children = (value.children as InlineNode[]).map(inlineOutline)
  if (Array.isArray(value.blocks)) outline.blocks = (value.blocks as WordBlock[]).map(blockOutline)
  return outline
}

const inlineOutline = (node: InlineNode): IdentityOutline => ({
  ...outlineOf(node as unknown as Fields),
  text: inlineText([node]),
})

const documentOutline = ({ blocks, sections }: WordDocument): IdentityOutline => ({
  blocks: blocks.map(blockOutline),
  sections: sections.map(({ id }) => id),
})

const blockOutline = (block: WordBlock): IdentityOutline => ({
  ...outlineOf(block as unknown as Fields),
  text: blockText(block),
})

/** Gives the nodes of a document the ids that their counterparts in an earlier one have. */
function restoreIdentity(model: WordDocument, previous: IdentityOutline): WordDocument {
  // Maps ids of the new model to those of the earlier one; `taken` holds the earlier ids that are
  // already given away, so that two nodes can't end up with the same one.
  const names = new Map<string, string>()
  const taken = new Set<string>()
  const pair = (one: unknown, other: unknown) => {
    if (!isRecord(one) || !isRecord(other)) return
    if (typeof one.id === 'string' && typeof other.id === 'string' && one.type === other.type && !taken.has(other.id)) {
      names.set(one.id, other.id)
      taken.add(other.id)
    }
    // Rows and cells pair by index. Where the earlier list is shorter, `old[index]` is undefined
    // and `pair` returns at once.
    for (const key of PARTS) {
      const [list, old] = [one[key], other[key]]
      if (Array.isArray(list) && Array.isArray(old)) list.forEach((item, index) => pair(item, old[index]))
    }
    if (Array.isArray(one.children) && Array.isArray(other.children)) {
      match(one.children as InlineNode[], other.children, (node) => inlineText([node]))
    }
    if (Array.isArray(one.blocks) && Array.isArray(other.blocks)) match(one.blocks, other.blocks, blockText)
  }
  /** Counterparts are of one type, have the same text and stand in the same order. */
  const match = <Node extends WordBlock | InlineNode>(
    nodes: readonly Node[],
    old: readonly IdentityOutline[],
    textOf: (node: Node) => string,
  ) => {
    // Positions in the old list by type and text, ascending, so that equal paragraphs are told
    // apart by their order.
    const places = new Map<string, number[]>()
    for (const [index, { type, text }] of old.entries()) {
      const key = `${type} ${text}`
      const list = places.get(key)
      if (list) list.push(index)
      else places.set(key, [index])
    }
    // The search never goes back. With old texts A, B, A and new ones B, A, the B takes place 1
    // and `next` becomes 2, so the A takes place 2 and not 0. A node without a counterpart leaves
    // `next` as it is.
    let next = 0
    for (const node of nodes) {
      const index = places.get(`${node.type} ${textOf(node)}`)?.find((place) => place >= next)
      if (index === undefined) continue
      pair(node, old[index])
      next = index + 1
    }
  }
  match(model.blocks, previous.blocks ?? [], blockText)
  // Sections have no text to match, so they pair by position. Their earlier ids count as taken
  // even where the model has fewer sections.
  previous.sections?.forEach((id, index) => {
    const section = model.sections[index]
    if (section) names.set(section.id, id)
    taken.add(id)
  })
  let unmatched = 0
  // Any string equal to a renamed id is replaced, whatever its key, so references follow their
  // nodes. Values under `text` and under keys that begin with `source` are exempt and copied as
  // they are.
  const rename = (value: unknown): unknown => {
    if (typeof value === 'string') return names.get(value) ?? value
    if (!isRecord(value)) return value
    if (Array.isArray(value)) return value.map(rename)
    const next: Record<string, unknown> = {}
    for (const [key, inner] of Object.entries(value)) {
      if (key === 'text' || key.startsWith('source')) next[key] = inner
      else if (key === 'id' && typeof inner === 'string') {
        const known = names.get(inner)
        // An unpaired node may carry an id that now belongs to another. If the new p2 was matched
        // to the old p1, an unmatched new p1 becomes `word-saved-unmatched-1`. The name goes into
        // the map, so that later references find it.
        if (known === undefined && taken.has(inner)) names.set(inner, `word-saved-unmatched-${++unmatched}`)
        next[key] = names.get(inner) ?? inner
      } else next[key] = rename(inner)
    }
    return next
  }
  // Blocks go first: renaming them can add names to the map, which the lists below need for their
  // references.
  const renamed = { ...model, blocks: rename(model.blocks) } as Record<string, unknown>
  for (const key of ['sections', 'contentControls', 'comments', 'revisions', 'zones'])
    if (key in renamed) renamed[key] = rename(renamed[key])
  return renamed as unknown as WordDocument
}

/** Scalars that differ between two documents of the same shape; nothing when the shapes differ. */
function diffStamps(local: unknown, canonical: unknown): StampDifference[] | null {
  const found: StampDifference[] = []
  // Gives false as soon as the shapes differ, which ends the whole comparison. A value missing on
  // one side counts as shape; null against a string or number is an ordinary difference.
  const visit = (from: unknown, to: unknown, owner: string, path: readonly (string | number)[]): boolean => {
    if (from === to) return true
    if (!isRecord(from) || !isRecord(to)) {
      if (isRecord(from) || isRecord(to) || from === undefined || to === undefined) return false
      // Differing ids are tolerated but not reported.
      if (path.at(-1) !== 'id') found.push({ owner, path, from, to })
      return true
    }
    if (Array.isArray(from) !== Array.isArray(to)) return false
    const keys = Object.keys(from)
    // Equal counts, together with `key in to` below, prove that both sides have the same keys.
    if (keys.length !== Object.keys(to).length) return false
    // The path starts anew at each object with an id of its own. For a block p1 whose
    // `markRevision` has the id r1, another date is recorded with owner r1 and path `['date']`.
    // The local id is used, as the patch is meant for the local model.
    const inner = typeof from.id === 'string' ? from.id : owner
    const base = inner === owner ? path : []
    return keys.every(
      (key) => key in to && visit(from[key], to[key], inner, [...base, Array.isArray(from) ? Number(key) : key]),
    )
  }
  // An empty list means that nothing but ids differs; null means that the two can't be compared.
  return visit(local, canonical, '', []) ? found : null
}

function patchStamps(model: WordDocument, patch: readonly StampDifference[]): WordDocument {
  const byOwner = groupByOwner(patch)
  // Writes only where the value is still `from`; one that has changed since stays. Every step
  // returns the same object when nothing changed below it, so untouched parts keep their identity.
  const set = (value: unknown, [key, ...rest]: readonly (string | number)[], from: unknown, to: unknown): unknown => {
    if (key === undefined) return value === from ? to : value
    if (!isRecord(value)) return value
    const inner = value[key]
    const next = set(inner, rest, from, to)
    if (next === inner) return value
    return Array.isArray(value) ? value.with(Number(key), next) : { ...value, [key]: next }
  }
  const visit = (value: unknown): unknown => {
    if (!isRecord(value)) return value
    let next: unknown = value
    // An object's own differences are applied first, and the walk then goes down into the patched
    // version.
    for (const { path, from, to } of (typeof value.id === 'string' && byOwner.get(value.id)) || [])
      next = set(next, path, from, to)
    for (const [key, inner] of Object.entries(next as Fields)) {
      const changed = visit(inner)
      if (changed === inner) continue
      next = Array.isArray(next) ? next.with(Number(key), changed) : { ...(next as Fields), [key]: changed }
    }
    return next
  }
  return visit(model) as WordDocument
}

function groupByOwner(patch: readonly StampDifference[]): Map<string, StampDifference[]> {
  const groups = new Map<string, StampDifference[]>()
  for (const one of patch) groups.set(one.owner, [...(groups.get(one.owner) ?? []), one])
  return groups
}

type Identities = readonly AuthorIdentity[]

const withStamp = (identities: Identities, { actorId, actorName = '', timestamp }: AuthorStamp) =>
  recordAuthorName(identities, actorId, actorName, timestamp)

const isSameList = (a: Identities, b: Identities) =>
  a.length === b.length && a.every((one, index) => isSameAuthorIdentity(one, b[index]))

/**
 * Exchanges one recorded name stamp for another beneath the later ones. Null means that the
 * current list needs no change.
 */
function rebaseNames({ before, current, previous, next, later }: Of<'rebaseNames'>): Identities | null {
  const recorded = later.reduce(withStamp, withStamp(before, previous))
  // The current list isn't what the known stamps produce, so something else shaped it too. The new
  // stamp is then added on top instead of rewriting what is there.
  if (!isSameList(recorded, current)) {
    const added = withStamp(current, next)
    return isSameList(added, current) ? null : added
  }
  const replaced = later.reduce(withStamp, withStamp(before, next))
  // Only the two actors concerned are merged into the current list; the set makes them one entry
  // when they are the same.
  const actors = new Set([previous.actorId, next.actorId])
  const entries = [...actors].map((actorId) => {
    const names = findAuthorIdentity(replaced, actorId)?.names
    return names ? { actorId, names } : { actorId }
  })
  const merged = mergeAuthorIdentities(current, entries) ?? []
  return isSameList(merged, current) ? null : merged
}

/**
 * Records apply in order, each to the result of those before it, so a patch is checked against
 * names that earlier records may have changed.
 */
function foldNames({ base, records }: Of<'foldNames'>): DetachedReplayAnswers['foldNames'] {
  let identities: Identities = base
  const conflicts = new Set<string>()
  for (const record of records as readonly NameRecord[]) {
    if (!('patch' in record)) {
      // A stamp that isn't held counts only for an actor who already has a name in the list.
      const isKnown = authorNameAt(identities, record.actorId) !== undefined
      if (record.held || isKnown) identities = withStamp(identities, record)
      continue
    }
    const { entries, order } = record.patch as AuthorIdentityPatch
    // Entries are judged one by one: those whose expected names don't match are left out and their
    // actors reported once, while the rest of the patch still applies.
    const fits = entries.filter(({ actorId, expected }) => {
      const isExpected = isSameAuthorIdentity(
        findAuthorIdentity(identities, actorId),
        expected && { actorId, names: expected },
      )
      if (!isExpected) conflicts.add(actorId)
      return isExpected
    })
    identities = mergeAuthorIdentities(identities, fits, order) ?? []
  }
  return { identities, conflicts: [...conflicts] }
}

export function detachedReplay(request: Request): DetachedReplayAnswers[Request['action']] {
  switch (request.action) {
    case 'captureIdentity':
      return documentOutline(request.model)
    case 'restoreIdentity': {
      const { previous } = request
      // An earlier document takes precedence over a captured outline. With neither, the model goes
      // back unchanged.
      const outline = previous ? documentOutline(previous) : request.identity
      return outline ? restoreIdentity(request.model, outline as IdentityOutline) : request.model
    }
    case 'plan': {
      // The documents to plan with may lack members; an empty block list stands in unless they
      // bring their own.
      const sparse = (document: Partial<WordDocument>) => ({ blocks: [], ...document }) as unknown as WordDocument
      return planDocumentRestore(sparse(request.restored), sparse(request.opposite), new Set(request.affected))
    }
    case 'execute':
      return execute(request)
    case 'diffStamps':
      return diffStamps(request.local, request.canonical)
    case 'patchStamps':
      return patchStamps(request.model, request.patch)
    case 'rebaseNames':
      return rebaseNames(request)
    case 'foldNames':
      return foldNames(request)
  }
}
