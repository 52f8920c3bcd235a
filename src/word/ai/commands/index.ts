import type { AiCommand, AiSchemaRecord } from '@/core/ai'
import type { DocxCommandType } from '@/word/model'
import { TAGGED } from '../identities/tag-codec'
import { layoutCommands, reviewCommands } from './layout-and-review'
import { objectCommands, pathCommands, transferInsertCommand } from './objects'
import { referenceCommands } from './references'
import { tableCommands } from './tables'
import { textCommands } from './text'

export { objectDefinitions } from './objects'

export interface OfferedWrites {
  /** The host reads files by paths of its own. */
  readonly resolvesPaths: boolean
  /** The host keeps captured content. */
  readonly transfers: boolean
  /** Commands that are worked out to others before they run. */
  readonly plannedTypes: ReadonlySet<string>
  /** Of tags of content controls, where the host shows them in a form of its own. */
  readonly tagSchema?: AiSchemaRecord
}

/** The command with the host's form of tags: its own, or that of the control that it wraps its content in. */
function withTagSchema(command: AiCommand, tagSchema: AiSchemaRecord): AiCommand {
  const schema = command.schema as AiSchemaRecord
  const { properties = {} } = schema
  const nested = properties['contentControl'] as { readonly anyOf?: readonly AiSchemaRecord[] } | undefined
  if (TAGGED.has(command.type))
    return { ...command, schema: { ...schema, properties: { ...properties, tag: tagSchema } } }
  if (!nested?.anyOf) return command
  const withTag = (one: AiSchemaRecord) =>
    one.properties ? { ...one, properties: { ...one.properties, tag: tagSchema } } : one
  const contentControl = { ...nested, anyOf: nested.anyOf.map(withTag) }
  return { ...command, schema: { ...schema, properties: { ...properties, contentControl } } }
}

const REGISTERED = 'media.register (CLI register-media / MCP office_register_media)'
const PREREQUISITES: Readonly<Record<string, string>> = {
  'picture.insert': `assetId ← ${REGISTERED}`,
  'picture.replace': `assetId ← ${REGISTERED}`,
  'drawing.element.add': `image.assetId ← ${REGISTERED}`,
  'content.transfer.insert': 'handle ← content.transfer.capture',
}

/** What callers count who must know beforehand how many changes a call makes. */
const COSTS: Readonly<Record<string, string>> = {
  'paragraph.setText': '0 if unchanged; otherwise 1 for nonempty old text plus 1 for nonempty new text',
  'range.deleteBetween': 'number of tables in the inclusive range plus 1 if it contains paragraphs',
}

const PLANNED_COST = 'Expanded atomically before execution; result.semantic.actionCount reports actual cost.'

/** The changes that connected applications can make to a Word document. The commands of one call are one step. */
export const wordWriteCommands = ({
  resolvesPaths,
  transfers,
  plannedTypes,
  tagSchema,
}: OfferedWrites): readonly AiCommand[] =>
  [
    ...textCommands,
    ...tableCommands,
    ...objectCommands,
    ...referenceCommands,
    ...layoutCommands,
    ...reviewCommands,
    ...(resolvesPaths ? pathCommands : []),
    ...(transfers ? [transferInsertCommand] : []),
  ].map((command) => {
    const { type } = command
    const prerequisite = PREREQUISITES[type]
    return {
      ...(tagSchema ? withTagSchema(command, tagSchema) : command),
      ...(prerequisite && { prerequisite }),
      actionCost: plannedTypes.has(type) ? PLANNED_COST : (COSTS[type] ?? 1),
    }
  })

type Offered = (
  | typeof textCommands
  | typeof tableCommands
  | typeof objectCommands
  | typeof referenceCommands
  | typeof layoutCommands
  | typeof reviewCommands
)[number]['type']

/** Changes of the model that applications don't get, and why. A new command stands here, or it is offered. */
const LEFT_OUT: Readonly<Record<Exclude<DocxCommandType, Offered>, string>> = {
  'selection.set': 'The selection is the person’s.',
  'document.protection.set': 'Protection is for people to set and lift.',
  'paragraph.assignParaIds': 'For co-authors only.',
  'document.restore': 'For co-authors only.',
  'revision.suggestReplace': 'For reviews of a host only.',
  'fragment.insert': 'Takes whole records.',
  'document.insert': 'Takes whole records; document.insertFromPath brings files.',
  'table.view.apply': 'table.view.set works it out.',
  'altChunk.convert': 'Done when a person clicks into the inserted file.',
  'picture.replaceMedia': 'picture.replace does it.',
  'embeddedObject.insert': 'Files come by path.',
  'embeddedObject.update': 'Files come by path.',
  'drawing.smartArt.node.picture': 'Files come by path.',
  'drawing.element.setPaint': 'drawing.element.update does it.',
  'reference.update': 'field.update does it.',
  'shape.insert': 'Documents hold drawings: drawing.insert, drawing.format and drawing.delete.',
  'shape.format': 'Documents hold drawings: drawing.insert, drawing.format and drawing.delete.',
  'shape.delete': 'Documents hold drawings: drawing.insert, drawing.format and drawing.delete.',
}

/** Changes of the model that applications are told not to look for. */
export const unsupportedCommands: readonly string[] = Object.keys(LEFT_OUT)
