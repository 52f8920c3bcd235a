import { type AiCommand, type AiSchema, aiWriteCommand } from '@/core/ai'
import { listOf, name, section } from '../schemas'

type Fields = Readonly<Record<string, AiSchema>>

/** A row of the table of changes. Its title is the beginning of its description. */
export function write<const Type extends string>(
  group: string,
  type: Type,
  description: string,
  required: Fields = {},
  optional: Fields = {},
  more: { readonly batchable?: boolean } = {},
): AiCommand & { readonly type: Type } {
  const [title] = description.split(/[.:;(]/)
  return { ...aiWriteCommand(type, { title: title!.trim(), description, group, required, optional, ...more }), type }
}

/** By which later commands of the same call can name what a command makes. */
export const newId = name('A name for what is made, by which later commands of this call can refer to it.')
export const afterBlock = { afterBlockId: name('Block after which it goes; the end of the document without it.') }
export const within = section('Only this section.')
export const texts = (description: string) => listOf({ type: 'string' }, description, 0)
