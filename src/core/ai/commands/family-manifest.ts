import { aiManifestDigest, type AiCommandDescriptor, type AiManifest, type AiManifestCommand } from './manifest'
import type { AiSchema, AiSchemaDefinitions, AiSchemaRecord } from './schema'
import { renderAiSchemaSignature } from './signature'

/** What a caller of `manifest.get` wants to know more of. */
export interface AiManifestRequest {
  readonly types?: readonly string[]
  readonly groups?: readonly string[]
  /** How asked commands show their input: by JSON schema unless signatures are asked for. */
  readonly format?: 'signature' | 'json-schema'
}

export interface AiFamilyDescription {
  readonly version: number
  readonly name?: string
  readonly readingStrategy: string
  readonly defs?: AiSchemaDefinitions
  /** Sizes that callers should know before they write or read. */
  readonly statedLimits?: Readonly<Record<string, number>>
  /** What else the family's manifest says, such as how it measures. */
  readonly facts?: Readonly<Record<string, unknown>>
  /** Said of the whole list where nothing can be written. */
  readonly readOnlyNotice?: string
  /** Commands in short name their fields. */
  readonly namesFields?: boolean
  /** Who asks for types and groups gets both; else only what is of these types and in these groups. */
  readonly joinsAsked?: boolean
}

/** The shared definitions that these commands speak of, by themselves or by others. */
function referencedDefinitions(commands: unknown, defs: AiSchemaDefinitions): AiSchemaDefinitions {
  const found: Record<string, AiSchemaDefinitions[string]> = {}
  const visit = (value: unknown) => {
    for (const [, name = ''] of JSON.stringify(value).matchAll(/"#\/\$defs\/([^"]+)"/g)) {
      const definition = defs[name]
      if (!definition || found[name]) continue
      found[name] = definition
      visit(definition)
    }
  }
  visit(commands)
  return found
}

function fieldNames(schema: AiSchema) {
  const { properties = {}, required: always = [] } = schema as AiSchemaRecord
  const names = Object.keys(properties).filter((name) => name !== 'type')
  const [required, optional] = [true, false].map((isRequired) =>
    names.filter((name) => always.includes(name) === isRequired),
  )
  return { ...(required!.length > 0 && { required }), ...(optional!.length > 0 && { optional }) }
}

/**
 * A family's manifest. Commands come with their schemas only when particular types are asked for; what is asked for
 * and doesn't exist, or isn't on offer here, is named.
 */
export function buildAiManifest(
  {
    version,
    name,
    readingStrategy,
    defs,
    statedLimits,
    facts,
    namesFields = false,
    joinsAsked = false,
    readOnlyNotice,
  }: AiFamilyDescription,
  /** Every command of the family, and whether this session offers it. */
  commands: readonly { readonly descriptor: AiCommandDescriptor; readonly isAvailable: boolean }[],
  access: AiManifest['access'],
  unavailableReason: string,
  { types = [], groups = [], format = 'json-schema' }: AiManifestRequest = {},
): AiManifest {
  const available = commands.filter(({ isAvailable }) => isAvailable).map(({ descriptor }) => descriptor)
  const knownTypes = new Set(commands.map(({ descriptor }) => descriptor.type))
  const knownGroups = new Set(commands.map(({ descriptor }) => descriptor.group))
  const offeredTypes = new Set(available.map(({ type }) => type))
  const offeredGroups = new Set(available.map(({ group }) => group))
  /** Who only asked for groups hears nothing of types. */
  const named = (wrongTypes: readonly string[], wrongGroups: readonly string[]) =>
    wrongTypes.length + wrongGroups.length > 0 && {
      ...(types.length > 0 && { types: wrongTypes }),
      groups: wrongGroups,
    }
  const unknown = named(
    types.filter((type) => !knownTypes.has(type)),
    groups.filter((group) => !knownGroups.has(group)),
  )
  const unavailable = named(
    types.filter((type) => knownTypes.has(type) && !offeredTypes.has(type)),
    groups.filter((group) => knownGroups.has(group) && !offeredGroups.has(group)),
  )
  const isWhole = types.length + groups.length === 0
  const selected = available.filter(({ type, group }) => {
    const [isNamed, isInGroup] = [types.includes(type), groups.includes(group)]
    if (joinsAsked && !isWhole) return isNamed || isInGroup
    return (!types.length || isNamed) && (!groups.length || isInGroup)
  })
  const describe = (descriptor: AiCommandDescriptor): AiManifestCommand => {
    if (types.length && format === 'json-schema') return descriptor
    const { schema, resultSchema: _, ...compact } = descriptor
    if (!types.length) return namesFields ? { ...compact, ...fieldNames(schema) } : compact
    return { ...compact, signature: renderAiSchemaSignature(descriptor.type, schema, { defs }) }
  }
  const listed = selected.map(describe)
  return {
    version,
    ...(name && { name }),
    ...facts,
    access,
    readingStrategy,
    manifestHash: aiManifestDigest(available),
    commands: listed,
    ...(defs && types.length > 0 && format === 'json-schema' && { $defs: referencedDefinitions(listed, defs) }),
    ...(statedLimits && { limits: statedLimits }),
    ...(unknown && { unknown: { ...unknown, availableGroups: [...knownGroups] } }),
    ...(unavailable && { unavailable: { ...unavailable, reason: unavailableReason } }),
    ...(readOnlyNotice && isWhole && access === 'read' && { unavailable: readOnlyNotice }),
  }
}
