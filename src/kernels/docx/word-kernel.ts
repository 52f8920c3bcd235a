import { OpenXmlPackage } from '@/ooxml'
import { KernelFailure } from '@/kernels/frame'
import {
  childrenOf,
  type InlineNode,
  paragraphsOf,
  paraIdOfBlockId,
  type WordBlock,
  type WordDocument,
  type WordSection,
} from '@/word/model'
import type {
  ExecuteMembers,
  KernelOpenOptions,
  ModelChange,
  WordKernelAnswer,
  WordKernelOperation,
  WordKernelOperations,
} from '@/word/session/model'
import { Snapshot } from './edit/block-list'
import { BlockPlaces } from './edit/block-store'
import { modelChange } from './edit/difference'
import { type EditingState, runTransaction, type TransactionResult } from './edit/transaction'
import { NativeHistory } from './history'
import { createPackage } from './package/new-package'
import { BodyChildren, type OpenOptions, readDocument, type ReadDocument } from './read/document'
import { readEmbeddedFonts } from './read/fonts'
import type { LastChange } from './write/properties'
import { DocumentSaver } from './write/save-document'

/** Answers each request that the kernel knows. */
export type Operations = {
  readonly [Op in WordKernelOperation]?: (members: WordKernelOperations[Op]['members']) => WordKernelAnswer<Op> | void
}

/** A step that changes more is told of by a new projection. */
const MANY_BLOCKS = 4096

/** How many blocks callers should ask for at a time. */
const PAGE_SIZE = 256

/** A medium as it was registered. */
export interface MediaRecord {
  readonly bytes: Uint8Array
  readonly mimeType: string
  readonly fileName?: string
  /** Of a picture, in pixels. */
  readonly size?: { readonly width: number; readonly height: number }
  /** A picture of it that every program can show. */
  readonly preview?: { readonly bytes: Uint8Array; readonly mimeType: string }
}

/** One document with its package, and all that can be asked of it. */
export class WordKernel {
  /** A longer request as JSON is refused. */
  maxRequestBytes: number | undefined
  private options: OpenOptions = {}
  private file: OpenXmlPackage | undefined
  private current: EditingState | undefined
  private saver: DocumentSaver | undefined
  private latest: LastChange | undefined
  private readonly media = new Map<string, MediaRecord>()
  private readonly history = new NativeHistory()
  /** The state before a transaction that waits for `commit` or `abort`. */
  private held: { readonly before: EditingState; readonly members: ExecuteMembers } | undefined

  open(bytes: Uint8Array): void {
    const file = new OpenXmlPackage(bytes)
    this.begin(file, readDocument(file, this.options))
  }

  /** Holds a document that no package was made of yet. Its ids stay as they are. */
  openModel(model: WordDocument): void {
    const file = new OpenXmlPackage(createPackage({ theme: model }))
    const { body, context, document } = readDocument(file)
    for (const { id } of paragraphsOf(model)) {
      const paraId = paraIdOfBlockId(id)
      if (paraId !== undefined) context.paragraphIds.take(paraId)
    }
    // Nothing of the model was read from the new package, whatever its records say.
    const source = { context, document, body: { ...body, children: new BodyChildren(), groups: [] } }
    this.begin(file, source)
    this.current = { ...this.state, snapshot: Snapshot.of(model) }
  }

  private begin(file: OpenXmlPackage, source: ReadDocument): void {
    this.file = file
    this.saver = new DocumentSaver(file, source, (id) => this.media.get(id))
    this.latest = undefined
    this.history.clear()
    this.held = undefined
    this.current = {
      snapshot: Snapshot.of(source.document),
      places: new BlockPlaces(),
      paragraphIds: source.context.paragraphIds,
      sequence: 0,
      selection: null,
      mediaSize: (id) => this.media.get(id)?.size,
    }
  }

  get document(): WordDocument {
    return this.state.snapshot.document
  }

  private get state(): EditingState {
    if (!this.current) throw new KernelFailure('NotFound', 'No document is open.')
    return this.current
  }

  private get package(): OpenXmlPackage {
    if (!this.file) throw new KernelFailure('NotFound', 'No document is open.')
    return this.file
  }

  save(): Uint8Array<ArrayBuffer> {
    const { document } = this
    return this.saver!.save(document, this.latest)
  }

  /** Keeps bytes that commands will name; an id that is known gets new ones. */
  registerMedia(id: string, media: MediaRecord): void {
    this.media.set(id, media)
  }

  /** Runs a transaction and keeps its result unless it was refused or only tried. */
  execute(members: ExecuteMembers): WordKernelAnswer<'execute'> {
    const before = this.state
    if (this.held) throw new KernelFailure('InvalidState', 'Another transaction waits to be committed.')
    const result = runTransaction(before, members)
    const { receipt, intents, paragraphIds } = result
    const answer = { receipt, intents, ...(paragraphIds && { paragraphIds }) }
    if (result.isRefused || members.dryRun) return { ...answer, ...(members.dryRun && { dryRun: true }) }
    this.adopt(result, members)
    const { timestamp = Date.now(), actor, actorName } = members
    if (result.snapshot !== before.snapshot)
      this.latest = { author: actorName ?? actor ?? 'Editor User', time: timestamp }
    if (members.hold) this.held = { before, members }
    else this.remember(before, members)
    return { ...answer, ...modelChange(before.snapshot, result.snapshot, result.body) }
  }

  private adopt(result: TransactionResult, { siteId }: Pick<ExecuteMembers, 'siteId'>): void {
    const { snapshot, sequence, receipt } = result
    this.current = {
      ...this.state,
      snapshot,
      sequence,
      selection: receipt.selection,
      ...(siteId !== undefined && { siteId }),
    }
  }

  private remember(before: EditingState, { remote, acceptedReplay, loadTime }: ExecuteMembers): void {
    const isOwn = !remote && !acceptedReplay && !loadTime
    if (isOwn && before.snapshot !== this.state.snapshot) this.history.add(before.snapshot)
  }

  private commit(): void {
    if (!this.held) throw new KernelFailure('InvalidState', 'No transaction waits to be committed.')
    const { before, members } = this.held
    this.held = undefined
    this.remember(before, members)
  }

  private abort(): void {
    if (this.held) this.current = this.held.before
    this.held = undefined
  }

  /** Runs more commands as part of the held transaction. */
  private amend(commands: ExecuteMembers['commands']): ModelChange {
    if (!this.held) throw new KernelFailure('InvalidState', 'No transaction waits to be committed.')
    const { snapshot } = this.state
    const { members } = this.held
    const rules = { baseRevision: snapshot.units.revision, keepRevision: true }
    const result = runTransaction(this.state, { ...members, commands, intents: [], ...rules })
    if (result.isRefused) {
      const { code, message, details } = result.receipt.error!
      throw new KernelFailure(code, message, details)
    }
    this.adopt(result, members)
    return modelChange(snapshot, result.snapshot, result.body)
  }

  private navigate(isUndo: boolean, count: number): ModelChange & { projection?: boolean } {
    const { snapshot } = this.state
    const target = this.history.move(snapshot, isUndo, count)
    if (!target) throw new KernelFailure('NotFound', isUndo ? 'There is nothing to undo.' : 'There is nothing to redo.')
    const next = target.withRevision(snapshot.units.revision + 1)
    this.current = { ...this.state, snapshot: next }
    const change = modelChange(snapshot, next)
    const isLarge = change.model === undefined && (change.blocks?.length ?? 0) > MANY_BLOCKS
    return isLarge ? { projection: true } : change
  }

  readonly operations: Operations = {
    configure: ({ options, maxRequestBytes }) => {
      if (options) this.options = openOptions(options)
      this.maxRequestBytes = maxRequestBytes
    },
    status: () => {
      const { sequence, selection, siteId, snapshot } = this.state
      return { sequence, selection, trackChanges: snapshot.units.trackChanges, ...(siteId !== undefined && { siteId }) }
    },
    execute: (members) => this.execute(members),
    commit: () => this.commit(),
    abort: () => this.abort(),
    amend: ({ commands }) => this.amend(commands),
    navigate: ({ undo, count }) => this.navigate(undo, count),
    forgetMediaBytes: ({ ids }) => {
      for (const id of ids) this.media.delete(id)
    },
    trimHistory: ({ count }) => this.history.trim(count),
    openModelPackage: ({ model }) => this.openModel(model),
    projection: () => {
      const { units: model, blocks } = this.state.snapshot
      return { total: blocks.length, pageSize: PAGE_SIZE, hasPictures: hasPictures(this.document), model }
    },
    view: ({ from, limit }) => ({ blocks: this.document.blocks.slice(from, from + limit) }),
    model: ({ omitBodySourceAnchors }) =>
      omitBodySourceAnchors ? { ...this.document, blocks: withoutAnchors(this.document.blocks) } : this.document,
    embeddedFonts: () => readEmbeddedFonts(this.package),
    packageRelationships: () => {
      const { mainPart = null } = this.package
      return this.package.loadRelationships(mainPart).map(({ id, target, isExternal, partPath }) => ({
        id,
        target,
        ...(isExternal && { targetMode: 'External' as const }),
        ...(partPath !== undefined && { resolvedPath: partPath.replace(/^\//, '') }),
      }))
    },
    hasNativeAssembly: () => ({ supported: true }),
  }
}

function openOptions({ documentName, paragraphAnchorAttributes }: KernelOpenOptions): OpenOptions {
  return {
    ...(documentName !== undefined && { documentName }),
    ...(paragraphAnchorAttributes && { anchorAttributes: paragraphAnchorAttributes }),
  }
}

const PICTURES: ReadonlySet<string> = new Set(['inlinePicture', 'inlineDrawing'])

const showsPicture = (nodes: readonly InlineNode[]): boolean =>
  nodes.some((node) => PICTURES.has(node.type) || showsPicture(childrenOf(node) ?? []))

const blocksShowPicture = (blocks: readonly WordBlock[]): boolean =>
  blocks.some((block) => {
    if (block.type === 'paragraph') return showsPicture(block.children)
    return block.type === 'table' && block.rows.some((row) => row.cells.some((cell) => blocksShowPicture(cell.blocks)))
  })

const sectionShowsPicture = ({ header, footer }: WordSection): boolean =>
  [header, footer].some((side) =>
    [side?.content, side?.firstPageContent, side?.evenPageContent].some((content) =>
      content?.some(
        (one) => one.runs.some((run) => run.type === 'object') || (one.table && blocksShowPicture([one.table])),
      ),
    ),
  )

const hasPictures = (document: WordDocument): boolean =>
  document.sections.some(sectionShowsPicture) || blocksShowPicture(document.blocks)

function withoutAnchors(blocks: readonly WordBlock[]): readonly WordBlock[] {
  return blocks.map((block) => {
    const { sourceAnchors: _, ...rest } = block
    if (rest.type !== 'table') return rest as WordBlock
    return {
      ...rest,
      rows: rest.rows.map((row) => ({
        ...row,
        cells: row.cells.map((cell) => ({ ...cell, blocks: withoutAnchors(cell.blocks) })),
      })),
    }
  })
}
