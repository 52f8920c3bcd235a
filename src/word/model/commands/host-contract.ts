/*
 * Builds a registry of write capabilities, one for each path that a command can write, and holds
 * intents against it before they reach the controller. The registry is made once, when the module
 * loads, from the command tables; the audit and the capability report only count and read it. An
 * intent passes when the ids it declares are the same set that `resolveWriteCapabilities` finds
 * for its command. Callers that hold bare commands go through the adapter at the end, which works
 * out the ids and then takes the same route.
 */
import { resolveWriteCapabilities, type SemanticWriteIntent } from './capability'
import { type CommandTargetDomain, commandRows, type DocxCommand, type DocxCommandType } from './command'
import {
  commandTargetDomains,
  type CommandFacts,
  commandFacts,
  isDocxCommandType,
  tableOf,
  WORD_EDITOR_CURRENT_UI_COMMAND_TYPES,
  WORD_EDITOR_PUBLIC_COMMAND_TYPES,
} from './schema'

// What hosts are told about commands, in words that older ones know: a capability is "released" once files that others
// made are known to keep everything else exactly ("certified"), and in "debt" until then. Nothing in the editor asks.

export interface DocxCommandDefinition extends CommandFacts {
  /** Named by capability reports. */
  readonly legacyAdvertised: boolean
}

/**
 * A row counts as advertised unless it says `advertised: false`. `document.restore` says so and
 * gets false; `drawing.insert` has no such member and gets true. Comparing with false is what
 * makes absence mean yes.
 */
export const docxCommandSchema = tableOf((type): DocxCommandDefinition =>
  Object.freeze({ ...commandFacts[type], legacyAdvertised: commandRows[type].advertised !== false }),
)

/**
 * Starts from the public types, so a command must be public as well as advertised to be listed,
 * and the order is that of the public list.
 */
export const legacyAdvertisedCommandTypes: readonly DocxCommandType[] = WORD_EDITOR_PUBLIC_COMMAND_TYPES.filter(
  (type) => docxCommandSchema[type].legacyAdvertised,
)

/** One property that one type of command can write: the unit in which writes are declared, admitted and audited. */
export interface WriteCapability {
  /** Command type, colon, write path. */
  readonly id: string
  readonly commandType: DocxCommandType
  readonly propertyPath: string
  readonly targetDomain: CommandTargetDomain
  readonly scope: 'document' | 'session'
  /**
   * Depends on the list of types shown in the editor, while `apiExposure` depends on the public
   * list, so the two can differ for one capability. An internal path turns both off.
   */
  readonly exposure: 'visible' | 'not-visible'
  readonly apiExposure: 'public' | 'internal'
  /** "released" once it is certified as exact for imported documents. */
  readonly release: 'released' | 'debt'
  /**
   * Present only on capabilities in debt. On released ones the key is missing altogether, not set
   * to undefined.
   */
  readonly debtReason?: string
}

/**
 * Compared with the whole path, so a longer path that merely contains one of these names doesn't
 * match. Such capabilities stay in the registry, but as not visible, internal and in debt.
 */
const INTERNAL_PATHS = ['trailingSeed', 'nativeTableGuards']
const DEBT_REASON = 'The narrowest imported-source strategy is not yet exact-certified for the audited domain.'
/**
 * Full ids, matched exactly: a path added to one of these commands isn't certified until its id is
 * added too.
 */
const CERTIFIED = ['selection.set:selection', 'history.undo:$operation', 'history.redo:$operation']

/**
 * For `contentControl.update` the rule is turned round: each path counts as certified except
 * `placeholder`. A path newly added to that command is therefore released without any entry in the
 * list.
 */
const isCertified = (type: DocxCommandType, id: string) =>
  CERTIFIED.includes(id) || (type === 'contentControl.update' && id !== 'contentControl.update:placeholder')

/**
 * Sets make the lookups below quick and also drop repeats, which is what lets the audit find
 * duplicates by comparing sizes.
 */
const shownTypes: ReadonlySet<DocxCommandType> = new Set(WORD_EDITOR_CURRENT_UI_COMMAND_TYPES)
const publicTypes: ReadonlySet<DocxCommandType> = new Set(WORD_EDITOR_PUBLIC_COMMAND_TYPES)

/**
 * The order follows the schema and then the order of `writes`. A command with no write paths adds
 * nothing here.
 */
const all: readonly WriteCapability[] = Object.freeze(
  Object.values(docxCommandSchema).flatMap(({ type, writes, scope }) =>
    writes.map((path): WriteCapability => {
      // For example, `drawing.canvas.fit` with the path `padding` gives
      // `drawing.canvas.fit:padding`. It isn't certified, so it is entered as debt, with the
      // reason.
      const id = `${type}:${path}`
      const isInternal = INTERNAL_PATHS.includes(path)
      // Being internal outweighs certification, so an internal path stays in debt even if its
      // command is certified.
      const isReleased = !isInternal && isCertified(type, id)
      return Object.freeze({
        id,
        commandType: type,
        propertyPath: path,
        targetDomain: commandTargetDomains[type],
        scope,
        exposure: shownTypes.has(type) && !isInternal ? 'visible' : 'not-visible',
        apiExposure: publicTypes.has(type) && !isInternal ? 'public' : 'internal',
        ...(isReleased ? { release: 'released' } : { release: 'debt', debtReason: DEBT_REASON }),
      })
    }),
  ),
)

/**
 * If two capabilities shared an id, the later one would replace the earlier. The audit depends on
 * this to detect the clash.
 */
const byId: ReadonlyMap<string, WriteCapability> = new Map(all.map((capability) => [capability.id, capability]))

/**
 * `released` and `debt` hold the same objects as `all` and split it without overlap, since
 * `release` has only these two values.
 */
export const writeCapabilityRegistry = Object.freeze({
  all,
  released: Object.freeze(all.filter(({ release }) => release === 'released')),
  debt: Object.freeze(all.filter(({ release }) => release === 'debt')),
})

/**
 * Gives undefined for an id that isn't registered; the caller has to deal with that.
 */
export const getWriteCapability = (id: string): WriteCapability | undefined => byId.get(id)

export interface CertificationOptions {
  readonly requireExactSourceCertification?: boolean
  /** The older name of the same option. */
  readonly requireReleased?: boolean
}

/** Refuses an intent that doesn't declare exactly what its command sets. */
export function assertSemanticWriteIntent(intent: SemanticWriteIntent, options: CertificationOptions = {}): void {
  // The checks go from the specific to the general, so that an unknown, foreign or uncertified id
  // is named in its own message before the sets are compared as a whole.
  const { capabilityIds, command } = intent
  // The newer name wins whenever it is given, even as false: `{ requireExactSourceCertification:
  // false, requireReleased: true }` asks for no certification. With neither, capabilities in debt
  // are accepted.
  const needsCertification = options.requireExactSourceCertification ?? options.requireReleased ?? false
  // Needed apart from the comparison below, where an empty declaration would match a command that
  // resolves to no capabilities.
  if (capabilityIds.length === 0) {
    throw new Error('A DOCX semantic write intent must declare at least one capability.')
  }
  for (const id of capabilityIds) {
    const capability = getWriteCapability(id)
    if (!capability) throw new Error(`Unknown DOCX write capability: ${id}`)
    if (capability.commandType !== command.type) {
      throw new Error(`DOCX capability ${id} cannot dispatch command ${command.type}.`)
    }
    if (needsCertification && capability.release !== 'released') {
      throw new Error(`DOCX write capability is not exact-source certified: ${id}`)
    }
  }
  // Worked out afresh from the command, so the ids in the intent are held against what the command
  // contains now.
  const resolved = resolveWriteCapabilities(command).capabilityIds
  const declared = new Set(capabilityIds)
  // The first condition rejects repeats, the others compare the sets without regard to order. If
  // the command resolves to a and b, then [b, a] passes, [a, a] fails because its set has one
  // member, and [a] fails on the count.
  const isExact =
    declared.size === capabilityIds.length &&
    declared.size === resolved.length &&
    resolved.every((id) => declared.has(id))
  if (!isExact) {
    throw new Error(`DOCX semantic write intent for ${command.type} must declare exactly ${resolved.join(', ')}.`)
  }
}

export interface CommandRegistryAudit {
  readonly commandCount: number
  readonly capabilityCount: number
  readonly releasedCount: number
  readonly debtCount: number
  readonly visibleCapabilityCount: number
  readonly visibleDebtCount: number
  readonly publicCapabilityCount: number
  readonly publicDebtCount: number
  readonly strictReady: boolean
}

/**
 * How many ids the error message spells out. With 10 in debt it names 8 and ends in an ellipsis;
 * with exactly 8 there is no ellipsis.
 */
const NAMED_DEBTS = 8

/** Counts the registry after checking that its tables agree. With `strict`, public capabilities in debt are refused. */
export function auditCommandRegistry({ strict = false }: { readonly strict?: boolean } = {}): CommandRegistryAudit {
  if (shownTypes.size !== WORD_EDITOR_CURRENT_UI_COMMAND_TYPES.length) {
    throw new Error('WORD_EDITOR_CURRENT_UI_COMMAND_TYPES contains duplicate entries.')
  }
  // With a repeated id the map holds the last capability, so the earlier one isn't identical to
  // what the map returns and is found here.
  const duplicate = all.find((capability) => byId.get(capability.id) !== capability)
  if (duplicate) throw new Error(`Duplicate DOCX write capability: ${duplicate.id}`)
  const unknownShown = WORD_EDITOR_CURRENT_UI_COMMAND_TYPES.find((type) => !isDocxCommandType(type))
  if (unknownShown) throw new Error(`Visible DOCX command is not registered: ${String(unknownShown)}`)
  const unknownPublic = WORD_EDITOR_PUBLIC_COMMAND_TYPES.find((type) => !isDocxCommandType(type))
  if (unknownPublic) throw new Error(`Public DOCX command is not registered: ${String(unknownPublic)}`)

  const visible = all.filter(({ exposure }) => exposure === 'visible')
  const exposed = all.filter(({ apiExposure }) => apiExposure === 'public')
  const isDebt = ({ release }: WriteCapability) => release === 'debt'
  const publicDebt = exposed.filter(isDebt)
  // Only public capabilities count. Debt in internal ones doesn't make a strict audit fail, though
  // it is still part of `debtCount`.
  if (strict && publicDebt.length > 0) {
    const named = publicDebt.slice(0, NAMED_DEBTS).map(({ id }) => id)
    const ids = [...named, ...(publicDebt.length > NAMED_DEBTS ? ['…'] : [])].join(', ')
    throw new Error(
      `DOCX exact-source coverage audit is incomplete: ${publicDebt.length} public capabilities remain uncertified (${ids}).`,
    )
  }
  return Object.freeze({
    commandCount: WORD_EDITOR_PUBLIC_COMMAND_TYPES.length,
    capabilityCount: all.length,
    releasedCount: writeCapabilityRegistry.released.length,
    debtCount: writeCapabilityRegistry.debt.length,
    visibleCapabilityCount: visible.length,
    visibleDebtCount: visible.filter(isDebt).length,
    publicCapabilityCount: exposed.length,
    publicDebtCount: publicDebt.length,
    strictReady: publicDebt.length === 0,
  })
}

/**
 * Kept by hand and not derived from the registry. `as const` makes the words literal types, and
 * the report's type follows from them, so changing a word here changes that type too.
 */
const FEATURES = {
  modelDriven: 'supported',
  patchEditorDependency: 'unsupported',
  textEditing: 'partial',
  formatting: 'partial',
  styles: 'supported',
  tables: 'partial',
  pictures: 'partial',
  drawings: 'supported',
  equations: 'partial',
  references: 'partial',
  generatedLists: 'partial',
  fields: 'partial',
  comments: 'partial',
  trackChanges: 'partial',
  pagination: 'partial',
} as const

export interface CapabilityReport {
  readonly version: 1
  readonly commands: readonly DocxCommandType[]
  readonly features: typeof FEATURES
  readonly writeContract: { readonly version: 1 } & Omit<CommandRegistryAudit, 'commandCount'>
}

export function getCapabilities(): CapabilityReport {
  // The audit runs again on each call, so this throws if the tables disagree. It isn't strict:
  // debt is reported, not refused. `commandCount` is taken out because the report's type leaves it
  // out.
  const { commandCount: _, ...counts } = auditCommandRegistry()
  return {
    version: 1,
    commands: legacyAdvertisedCommandTypes,
    features: FEATURES,
    writeContract: { version: 1, ...counts },
  }
}

/** What takes writes in the end: the editor's controller. */
export interface SemanticWriteTarget<Options, Result> {
  dispatchSemanticIntent(intent: SemanticWriteIntent, options?: Options): Result
  dispatchSemanticIntents(intents: readonly SemanticWriteIntent[], options?: Options): Result
}

export interface SemanticWritePort<Options, Result> {
  dispatch(intent: SemanticWriteIntent, options?: Options): Result
  /** Checks all before it dispatches any. */
  dispatchMany(intents: readonly SemanticWriteIntent[], options?: Options): Result
}

export function createSemanticWritePort<Options, Result>(
  controller: SemanticWriteTarget<Options, Result>,
  certification?: CertificationOptions,
): SemanticWritePort<Options, Result> {
  // The methods use the closed-over controller and not `this`, which lets the adapter below spread
  // them into its own object.
  return {
    dispatch(intent, options) {
      assertSemanticWriteIntent(intent, certification)
      return controller.dispatchSemanticIntent(intent, options)
    },
    dispatchMany(intents, options) {
      // This has to be a loop of its own: if the third intent is wrong, the first two must not
      // have reached the controller. An empty list passes and is still handed on.
      for (const intent of intents) assertSemanticWriteIntent(intent, certification)
      return controller.dispatchSemanticIntents(intents, options)
    },
  }
}

export type LegacyAdapterMode = 'legacy-command-adapter' | 'allow-capability-debt'
/**
 * `satisfies` rejects an entry that isn't a mode, but doesn't notice one that is missing, so a
 * mode added to the type must be added here too. The wider string type lets `includes` take
 * whatever arrives at run time.
 */
const MODES: readonly string[] = ['legacy-command-adapter', 'allow-capability-debt'] satisfies LegacyAdapterMode[]

interface InsertingTarget<Options, Result, Insertion, Inserted> extends SemanticWriteTarget<Options, Result> {
  insertDocument(
    document: unknown,
    insertion: Insertion | undefined,
    dispatch: (command: DocxCommand, options?: Options) => Result,
  ): Inserted
}

/** For callers that hold commands only: works out the capabilities of each. */
export function createLegacyCommandAdapter<Options, Result, Insertion, Inserted>(
  controller: InsertingTarget<Options, Result, Insertion, Inserted>,
  { mode = 'legacy-command-adapter' }: { readonly mode?: LegacyAdapterMode } = {},
) {
  if (!MODES.includes(mode)) throw new Error(`Unsupported DOCX legacy-command adapter mode: ${String(mode)}`)
  // No certification options are passed, so capabilities in debt are accepted on this route.
  const port = createSemanticWritePort(controller)
  const dispatchCommand = (command: DocxCommand, options?: Options) =>
    port.dispatch(resolveWriteCapabilities(command), options)
  return {
    mode,
    ...port,
    dispatchCommand,
    // All commands are resolved before `dispatchMany` is called, so an error while resolving any
    // of them leaves the whole batch undispatched.
    dispatchCommands: (commands: readonly DocxCommand[], options?: Options) =>
      port.dispatchMany(
        commands.map((command) => resolveWriteCapabilities(command)),
        options,
      ),
    // The controller gets `dispatchCommand` as a callback, so commands that it sends through it
    // pass the same checks as those from outside.
    insertDocument: (document: unknown, insertion?: Insertion) =>
      controller.insertDocument(document, insertion, dispatchCommand),
  }
}
