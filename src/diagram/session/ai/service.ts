/*
 * Builds the command service through which connected applications read and change a drawing held
 * by an editor session. Read commands come ready-made from vsdxReadCommands, while write commands
 * arrive together in the write callback. There each command is planned in turn against one shared
 * WriteBatch, and the collected actions then go to the session in a single transaction. A dry run
 * takes the same planning path but stops before that transaction. Access, revision and page facts
 * are asked of the session or host at each use, so answers follow the current state.
 */
import {
  AI_DEFAULT_MAX_RESPONSE_BYTES,
  type AiCommandInput,
  AiCommandService,
  aiCommandTypeHint,
  type AiExecuteOptions,
  aiWriteCommand,
  type AiWriteReceipt,
  markUnchanged,
  suggestAiCommandTypes,
} from '@/core/ai'
import { BUILT_IN_STENCILS } from '../../stencils'
import type { TransactionOptions, VsdxKernelEditorSession } from '../session'
import { refusalOf, vsdxAiError } from './error'
import { notesOnLeftBehind } from './left-behind'
import { planCommand } from './plan'
import {
  COORDINATES,
  MOST_PAGE_SIZE,
  PAGE_SIZE,
  type VsdxAiContext,
  type VsdxAiOptions,
  vsdxReadCommands,
} from './read-commands'
import { VSDX_AI_DEFINITIONS, VSDX_FIELD_TEXTS, VSDX_WRITE_COMMANDS } from './schemas'
import { type Plan, WriteBatch } from './write-batch'

export type VsdxAiApi = AiCommandService<VsdxAiContext>

const VERSION = 3
const MOST_PICTURE_BYTES = 20 * 2 ** 20

/**
 * The same object is handed to the service and copied into the context answer, so the limits a
 * client is told and those passed on cannot drift apart. maxRequestBytes comes to 1,048,576.
 */
const LIMITS = { maxCommands: 100, maxWriteCommands: 50, maxRequestBytes: 2 ** 20 }

const READING_STRATEGY =
  'Start with context.get, then pages.get for the pages. elements.get lists what stands on a page with short text digests; ask for text, style or shapeData only where you need them, and for the members of groups use page.tree.get with include: ["text"]. connections.get tells which shapes are joined. page.render shows the page as people see it: look at it before and after larger changes. Answers marked truncated go on from nextFrom. Writes of one call are applied together; give new elements a clientId to connect them in the same call.'

/** The commands by which connected applications read and change a drawing. */
export function createVsdxAiApi(session: VsdxKernelEditorSession, options: VsdxAiOptions = {}): VsdxAiApi {
  const { access = 'readWrite', resourceOptions, transfer, hostCommands, permission } = options
  const { maxResponseBytes = AI_DEFAULT_MAX_RESPONSE_BYTES } = resourceOptions ?? {}
  // The host may pass a function instead of a fixed value. It is called anew each time, so access
  // can change while the service lives; storing the result once would freeze it.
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
  // Returns undefined when the command can be used, and otherwise the reason why it cannot.
  const unlessResolver = () =>
    resolveResource ? undefined : 'image.insertFromPath is not enabled: the host did not provide a resource resolver.'
  // image.insertFromPath stays in the list even without a resolver and only carries the reason, so
  // it is still a known type and still turns up among the suggestions below.
  const commands = [
    ...vsdxReadCommands(session, options),
    ...Object.entries(VSDX_WRITE_COMMANDS).map(([type, row]) => ({
      ...aiWriteCommand(type, row),
      ...(type === 'image.insertFromPath' && { unavailable: unlessResolver }),
    })),
  ]
  return new AiCommandService<VsdxAiContext>({
    version: VERSION,
    label: 'VSDX',
    editorKind: 'vsdx',
    readingStrategy: READING_STRATEGY,
    defs: VSDX_AI_DEFINITIONS,
    fieldTexts: { family: 'VSDX', texts: VSDX_FIELD_TEXTS },
    commands,
    // Only the first requested type is reported, hence the fixed index 0. With a code the type
    // counts as known but unavailable; without one it is unknown, and similar command names are
    // offered instead.
    refuseAsked([type = ''], code) {
      const place = { commandIndex: 0, path: 'commands[0].types.type' }
      if (code) return vsdxAiError(code, `${type} is not available in this session.`, { ...place, details: { type } })
      const suggestions = suggestAiCommandTypes(
        type,
        commands.map((one) => one.type),
      )
      const message = `Unknown VSDX command type: ${type}.${aiCommandTypeHint(suggestions)}`
      return vsdxAiError('InvalidArgument', message, { ...place, details: { type, suggestions } })
    },
    facts: { coordinates: COORDINATES },
    joinsAsked: true,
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
    ...(options.takeInTyping && { takeInTyping: options.takeInTyping }),
    async write(commands, execute) {
      // An identity given with the call replaces the configured actor as a whole. It brings no
      // name, so the author becomes its id: with actorId "u7" the author is "u7", even if
      // options.actor has a name.
      const actor: VsdxAiOptions['actor'] = execute.executionIdentity
        ? { id: execute.executionIdentity.actorId }
        : options.actor
      const isDryRun = execute['dryRun'] === true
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
      try {
        for (const [index, command] of commands.entries()) {
          // Plans may hold whole elements with their texts.
          if (!isDryRun) options.takeInTyping?.()
          // The position in plans must equal the position of the command, because commit uses it
          // to look up the command type for the effects.
          plans.push(await planCommand(batch, command, index))
        }
      } catch (failure) {
        // What somebody typed meanwhile has moved the revision, not this call.
        markUnchanged(failure)
        throw failure
      }
      // The check sees the actions of the whole call and runs before the transaction, so a throw
      // here leaves the planned actions unapplied. Nothing is awaited from here to the end of
      // commit; an await in between would let typing slip in after the check.
      if (!isDryRun) options.assertTypingStays?.(plans.flatMap(({ actions }) => actions))
      const isBesideTyping = options.isPersonTyping?.() === true
      // Has to be read before commit, while the pages still stand as they did before these
      // commands. Dry runs get the notes too.
      const notes = notesOnLeftBehind(session.peekPages(), commands)
      const receipt = commit(session, commands, plans, execute, { actorId: actor?.id, isBesideTyping })
      return notes.length ? { ...receipt, notes } : receipt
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

/**
 * Turns the plans into one transaction and its receipt. Without actions the session is not called
 * at all.
 */
function commit(
  session: VsdxKernelEditorSession,
  commands: readonly AiCommandInput[],
  plans: readonly Plan[],
  { dryRun }: AiExecuteOptions,
  facts: Pick<TransactionOptions, 'actorId' | 'isBesideTyping'>,
): AiWriteReceipt {
  const planned = [...new Set(plans.flatMap(({ createdIds = [] }) => createdIds))]
  // Commands without a count are left out, but the others keep their index in the batch: counts 2,
  // 0 and 1 give entries for commandIndex 0 and 2.
  const effects = plans.flatMap(({ effectCount: count }, commandIndex) =>
    count ? [{ commandIndex, type: commands[commandIndex]!.type, count }] : [],
  )
  const revision = session.getRevision()
  // A dry run reports the planned ids and effects with the unchanged revision.
  if (dryRun === true) return { revision, noop: true, createdIds: planned, effects }
  const actions = plans.flatMap((plan) => plan.actions)
  if (!actions.length) return { revision, noop: true }
  try {
    // The actions go in as one list, based on the revision read above in the same synchronous run.
    const result = session.transact(actions, { ...facts, baseRevision: revision, source: 'ai' })
    if (result.noop) return { revision: result.revision, noop: true }
    // Ids from the session come first, then planned ones it did not name; the Set drops those
    // found in both.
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
