import {
  AI_DEFAULT_MAX_RESPONSE_BYTES,
  type AiCommandInput,
  AiCommandService,
  type AiContentTransferStore,
  type AiExecuteOptions,
  type AiHostCommand,
  type AiResourceOptions,
  type AiTransferAdapter,
  aiWriteCommand,
  type AiWriteReceipt,
} from '@/core/ai'
import { BUILT_IN_STENCILS } from '../../stencils'
import type { VsdxKernelEditorSession } from '../session'
import { refusalOf, vsdxAiError } from './error'
import { planCommand } from './plan'
import { MOST_PAGE_SIZE, PAGE_SIZE, vsdxReadCommands } from './read-commands'
import { VSDX_AI_DEFINITIONS, VSDX_FIELD_TEXTS, VSDX_WRITE_COMMANDS } from './schemas'
import { type Plan, type StencilOffer, WriteBatch } from './write-batch'

/** What `context.get` answers. */
export interface VsdxAiContext {
  readonly version: number
  readonly format: 'vsdx'
  readonly editorKind: 'vsdx'
  readonly access: 'read' | 'readWrite'
  readonly revision: number
  readonly contentRevision: number
  readonly stateId: number
  readonly pageCount: number
  readonly elementCount: number
  readonly coordinates: typeof COORDINATES
  readonly limits: Readonly<Record<string, number>>
}

/** What the user has selected. */
export interface VsdxAiSelection {
  readonly tab?: string
  readonly pageId?: number
  readonly elementIds?: readonly string[]
  readonly primaryElementId?: string
  readonly groupEdit?: boolean
  readonly zoom?: number
  readonly viewport?: unknown
}

export interface VsdxAiOptions {
  readonly access?: 'read' | 'readWrite' | (() => 'read' | 'readWrite')
  /** Whose shapes can be inserted by their ids; the built-in ones unless given. */
  readonly stencils?: readonly StencilOffer[]
  /** Who writes when the host names nobody in the call. */
  readonly actor?: { readonly id: string; readonly name?: string }
  readonly selection?: () => VsdxAiSelection | undefined
  /** Brings elements into view. */
  readonly reveal?: (request: object, context: VsdxAiContext) => unknown
  readonly permission?: (command: AiCommandInput, context: VsdxAiContext) => boolean | Promise<boolean>
  readonly now?: () => string
  readonly hostCommands?: readonly AiHostCommand<VsdxAiContext>[]
  /** `resolveResource` in it gives what stands behind the host's paths. */
  readonly resourceOptions?: AiResourceOptions
  readonly transfer?: {
    readonly store: AiContentTransferStore
    readonly adapter: AiTransferAdapter<AiCommandInput>
  }
}

export type VsdxAiApi = AiCommandService<VsdxAiContext>

const VERSION = 3
const MOST_PICTURE_BYTES = 20 * 2 ** 20

const LIMITS = { maxCommands: 100, maxWriteCommands: 50, maxRequestBytes: 2 ** 20 }

const COORDINATES = {
  unit: 'px',
  pixelsPerInch: 96,
  origin: 'top-left',
  xAxis: 'right',
  yAxis: 'down',
  rotation: 'degrees clockwise about the center of the element',
  fontSize: 'points',
} as const

const READING_STRATEGY =
  'Start with context.get, then pages.get for the pages. elements.get lists what stands on a page with short text digests; ask for text, style or shapeData only where you need them, and for the members of groups use page.tree.get. connections.get tells which shapes are joined. page.render shows the page as people see it: look at it before and after larger changes. Answers marked truncated go on from nextFrom. Writes of one call are applied together; give new elements a clientId to connect them in the same call.'

/** The commands by which connected applications read and change a drawing. */
export function createVsdxAiApi(session: VsdxKernelEditorSession, options: VsdxAiOptions = {}): VsdxAiApi {
  const { access = 'readWrite', resourceOptions, transfer, hostCommands, permission } = options
  const { maxResponseBytes = AI_DEFAULT_MAX_RESPONSE_BYTES } = resourceOptions ?? {}
  const accessNow = () => (typeof access === 'function' ? access() : access)
  const getContext = (): VsdxAiContext => {
    const pages = session.peekPages()
    const revision = session.getRevision()
    return {
      version: VERSION,
      format: 'vsdx',
      editorKind: 'vsdx',
      access: accessNow(),
      revision,
      contentRevision: revision,
      stateId: session.getStateId(),
      pageCount: pages.length,
      elementCount: pages.reduce((sum, { elements }) => sum + elements.length, 0),
      coordinates: COORDINATES,
      limits: { ...LIMITS, maxResponseBytes, defaultPageSize: PAGE_SIZE, maxPageSize: MOST_PAGE_SIZE },
    }
  }
  const resolveResource = resourceOptions?.resolveResource as
    | ((request: object, context: unknown) => unknown)
    | undefined
  const unlessResolver = () =>
    resolveResource ? undefined : 'image.insertFromPath is not enabled: the host did not provide a resource resolver.'
  return new AiCommandService<VsdxAiContext>({
    version: VERSION,
    label: 'VSDX',
    editorKind: 'vsdx',
    readingStrategy: READING_STRATEGY,
    defs: VSDX_AI_DEFINITIONS,
    fieldTexts: { family: 'VSDX', texts: VSDX_FIELD_TEXTS },
    commands: [
      ...vsdxReadCommands(session, options, COORDINATES),
      ...Object.entries(VSDX_WRITE_COMMANDS).map(([type, row]) => ({
        ...aiWriteCommand(type, row),
        ...(type === 'image.insertFromPath' && { unavailable: unlessResolver }),
      })),
    ],
    facts: { coordinates: COORDINATES },
    limits: LIMITS,
    texts: {
      empty: 'A command batch must contain at least one command',
      tooMany: (limit, received) => `A batch may contain at most ${limit} commands, received ${received}`,
      tooLarge: (limit, received) =>
        `A request may be at most ${limit} bytes, received ${received}. Split the work into smaller batches.`,
      tooManyWrites: (limit, received) => `A batch may contain at most ${limit} write commands, received ${received}`,
      separateCalls: 'VSDX read and write commands must be executed in separate calls.',
    },
    error: vsdxAiError,
    isReadOnly: () => accessNow() === 'read',
    getRevision: () => session.getRevision(),
    getContext,
    async write(commands, execute) {
      const actor: VsdxAiOptions['actor'] = execute.executionIdentity
        ? { id: execute.executionIdentity.actorId }
        : options.actor
      const batch = new WriteBatch(session, {
        stencils: options.stencils ?? BUILT_IN_STENCILS,
        author: actor?.name ?? actor?.id ?? 'Assistant',
        maxPictureBytes: MOST_PICTURE_BYTES,
        resolveResource,
        getContext,
        now: options.now ?? (() => new Date().toISOString()),
      })
      const plans: Plan[] = []
      // One after another: each sees what those before it add.
      for (const [index, command] of commands.entries()) plans.push(await planCommand(batch, command, index))
      return commit(session, commands, plans, execute, actor?.id)
    },
    ...(permission && { permission }),
    ...(hostCommands && { hostCommands }),
    ...(resourceOptions && { resourceOptions }),
    ...(transfer && {
      transfer: {
        ...transfer,
        insertFields: {
          pageId: { type: 'integer', minimum: 0, description: 'Page to insert on; the current one when left out.' },
          x: { type: 'number', description: 'Left edge in page pixels.' },
          y: { type: 'number', description: 'Top edge in page pixels.' },
        },
      },
    }),
  })
}

function commit(
  session: VsdxKernelEditorSession,
  commands: readonly AiCommandInput[],
  plans: readonly Plan[],
  { dryRun }: AiExecuteOptions,
  actorId: string | undefined,
): AiWriteReceipt {
  const planned = [...new Set(plans.flatMap(({ createdIds = [] }) => createdIds))]
  const effects = plans.flatMap(({ effectCount: count }, commandIndex) =>
    count ? [{ commandIndex, type: commands[commandIndex]!.type, count }] : [],
  )
  const revision = session.getRevision()
  if (dryRun === true) return { revision, noop: true, createdIds: planned, effects }
  const actions = plans.flatMap((plan) => plan.actions)
  if (!actions.length) return { revision, noop: true }
  try {
    const result = session.transact(actions, { baseRevision: revision, source: 'ai', actorId })
    if (result.noop) return { revision: result.revision, noop: true }
    return {
      revision: result.revision,
      createdIds: [...new Set([...result.createdIds, ...planned])],
      affectedIds: result.affectedIds,
      deletedIds: result.deletedIds,
      effects,
    }
  } catch (error) {
    throw refusalOf(error)
  }
}
