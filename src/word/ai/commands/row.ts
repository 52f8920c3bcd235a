import { type AiCommand, type AiSchema, aiWriteCommand } from '@/core/ai'
import type { DocxCommand, DocxCommandType } from '@/word/model'
import { withAllowedValues } from '../allowed-values'
import { listOf, name, section } from '../schemas'

type Fields = Readonly<Record<string, AiSchema>>

/** What the editor adds to commands on their way to the document and to co-authors. */
type Added =
  | 'type'
  | 'mediaAssets'
  | 'contentControls'
  | 'numberingDefinitions'
  | 'nativePosition'
  | 'nativeIdSeed'
  | 'nativeTableGuards'
  | 'assignNativeIds'
  | 'assignTableRowParaId'
  | 'trailingSeed'
  | 'outsideContentControl'
  | 'markDirty'
  | 'resolvedPages'
  | 'renderedText'
  | 'renderedTextByFieldId'
  | 'renderedEntries'
type FieldsOf<Command> = keyof { [Field in keyof Command as string extends Field ? never : Field]: true }
type Lacking<Type, Offered> = Type extends DocxCommandType
  ? Exclude<FieldsOf<DocxCommand<Type>>, Added | keyof Offered>
  : never

interface Options {
  readonly batchable?: boolean
}

/**
 * A row of the table of changes. Its title is the beginning of its description. The compiler asks for each field that the
 * document's own command has: it is offered, or stands in `without` with the reason.
 */
export function write<
  const Type extends string,
  const Required extends Fields = {},
  const Optional extends Fields = {},
>(
  group: string,
  type: Type,
  description: string,
  required?: Required,
  optional?: Optional,
  ...[more]: [Lacking<Type, Required & Optional>] extends [never]
    ? [more?: Options]
    : [more: Options & { readonly without: Readonly<Record<Lacking<Type, Required & Optional>, string>> }]
): AiCommand & { readonly type: Type } {
  const [title] = description.split(/[:;(]|\.(?!\w)/)
  const { batchable } = more ?? {}
  const command = aiWriteCommand(type, {
    title: title!.trim(),
    description,
    group,
    ...(required && { required }),
    ...(optional && { optional }),
    ...(batchable !== undefined && { batchable }),
  })
  return { ...command, schema: withAllowedValues(command.schema), type }
}

/** By which later commands of the same call can name what a command makes. */
export const newId = name('A name for what is made, by which later commands of this call can refer to it.')
export const afterBlock = { afterBlockId: name('Block after which it goes; the end of the document without it.') }
export const within = section('Only this section.')
export const texts = (description: string) => listOf({ type: 'string' }, description, 0)
