import { WordEditorError } from '../error'
import type { CommandTargetDomain, DocxCommand, DocxCommandType } from './command'
import {
  commandTargetDomains,
  docxCommandSchema,
  isDocxCommandType,
  legacyAdvertisedCommandTypes,
  WORD_EDITOR_CURRENT_UI_COMMAND_TYPES,
  WORD_EDITOR_PUBLIC_COMMAND_TYPES,
} from './schema'

/** One property that one type of command can write: the unit in which writes are declared, admitted and audited. */
export interface WriteCapability {
  /** Command type, colon, write path. */
  readonly id: string
  readonly commandType: DocxCommandType
  readonly propertyPath: string
  readonly targetDomain: CommandTargetDomain
  readonly scope: 'document' | 'session'
  readonly exposure: 'visible' | 'not-visible'
  readonly apiExposure: 'public' | 'internal'
  /** "released" once it is certified as exact for imported documents. */
  readonly release: 'released' | 'debt'
  readonly debtReason?: string
}

const INTERNAL_PATHS = ['trailingSeed', 'nativeTableGuards']
const DEBT_REASON = 'The narrowest imported-source strategy is not yet exact-certified for the audited domain.'
const CERTIFIED = ['selection.set:selection', 'history.undo:$operation', 'history.redo:$operation']

const isCertified = (type: DocxCommandType, id: string) =>
  CERTIFIED.includes(id) || (type === 'contentControl.update' && id !== 'contentControl.update:placeholder')

const shownTypes: ReadonlySet<DocxCommandType> = new Set(WORD_EDITOR_CURRENT_UI_COMMAND_TYPES)
const publicTypes: ReadonlySet<DocxCommandType> = new Set(WORD_EDITOR_PUBLIC_COMMAND_TYPES)

const all: readonly WriteCapability[] = Object.freeze(
  Object.values(docxCommandSchema).flatMap(({ type, writes, scope }) =>
    writes.map((path): WriteCapability => {
      const id = `${type}:${path}`
      const isInternal = INTERNAL_PATHS.includes(path)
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

const byId: ReadonlyMap<string, WriteCapability> = new Map(all.map((capability) => [capability.id, capability]))

export const writeCapabilityRegistry = Object.freeze({
  all,
  released: Object.freeze(all.filter(({ release }) => release === 'released')),
  debt: Object.freeze(all.filter(({ release }) => release === 'debt')),
})

export const getWriteCapability = (id: string): WriteCapability | undefined => byId.get(id)

/** A command with the exact list of capabilities that it sets. */
export interface SemanticWriteIntent<Command extends DocxCommand = DocxCommand> {
  readonly capabilityIds: readonly string[]
  readonly command: Command
}

const invalid = (message: string) => new WordEditorError('InvalidArgument', message)

export function resolveWriteCapabilities<Command extends DocxCommand>(command: Command): SemanticWriteIntent<Command> {
  const type: unknown = command.type
  if (!isDocxCommandType(type)) throw invalid(`Unknown DOCX command type: ${String(type)}.`)
  const capabilityIds = docxCommandSchema[type].writes
    .filter((path) => setsPath(command, path))
    .map((path) => `${type}:${path}`)
  if (capabilityIds.length === 0) {
    throw invalid(
      `DOCX migration command ${type} did not resolve to an atomic capability: it sets no property to change.`,
    )
  }
  return { capabilityIds, command }
}

const OPERATIONS = 'operations.'

function setsPath(command: DocxCommand, path: string): boolean {
  if (path === '$operation') return true
  const fields: Readonly<Record<string, unknown>> = command as object as Record<string, unknown>
  if (path === 'position' && fields.nativePosition === true) return true
  if (path.startsWith(OPERATIONS)) {
    const kind = path.slice(OPERATIONS.length)
    return command.type === 'math.edit' && command.operations.some((operation) => operation.type === kind)
  }
  return holds(fields, path.replaceAll('[]', '').split('.'))
}

/** Whether a value stands at the end of a path; a list counts when one of its items has it. */
function holds(value: unknown, path: readonly string[]): boolean {
  if (value === undefined) return false
  const [name, ...rest] = path
  if (name === undefined) return true
  if (Array.isArray(value)) return value.some((item) => holds(item, path))
  if (typeof value !== 'object' || value === null || !Object.hasOwn(value, name)) return false
  return holds((value as Readonly<Record<string, unknown>>)[name], rest)
}

export interface CertificationOptions {
  readonly requireExactSourceCertification?: boolean
  /** The older name of the same option. */
  readonly requireReleased?: boolean
}

/** Refuses an intent that doesn't declare exactly what its command sets. */
export function assertSemanticWriteIntent(intent: SemanticWriteIntent, options: CertificationOptions = {}): void {
  const { capabilityIds, command } = intent
  const needsCertification = options.requireExactSourceCertification ?? options.requireReleased ?? false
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
  const resolved = resolveWriteCapabilities(command).capabilityIds
  const declared = new Set(capabilityIds)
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

const NAMED_DEBTS = 8

/** Counts the registry after checking that its tables agree. With `strict`, public capabilities in debt are refused. */
export function auditCommandRegistry({ strict = false }: { readonly strict?: boolean } = {}): CommandRegistryAudit {
  if (shownTypes.size !== WORD_EDITOR_CURRENT_UI_COMMAND_TYPES.length) {
    throw new Error('WORD_EDITOR_CURRENT_UI_COMMAND_TYPES contains duplicate entries.')
  }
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
  const { commandCount: _, ...counts } = auditCommandRegistry()
  return {
    version: 1,
    commands: legacyAdvertisedCommandTypes,
    features: FEATURES,
    writeContract: { version: 1, ...counts },
  }
}
