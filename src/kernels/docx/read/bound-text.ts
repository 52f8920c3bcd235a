import { type ContentControl, type ContentControlBinding, type InlineNode, inlineText } from '@/word/model'
import { stepsOf, storeOf, withValue } from '../package/bound-place'
import { nodeId, type ReadContext } from './context'

/** Other programs show the value that a control is bound to, whatever the document says: whoever fills in a form may have written nothing else. */

const PLAIN: ReadonlySet<string | undefined> = new Set([undefined, 'text', 'dropDownList', 'comboBox'])

function readValue({ file }: ReadContext, binding: ContentControlBinding): string | undefined {
  const steps = stepsOf(binding)
  const path = steps && storeOf(file, binding.storeItemId, steps[0]!)
  const xml = path && file.load(path)
  let found: string | undefined
  if (xml) withValue(xml, steps, (value) => (found = value))
  return found
}

function valueOf(context: ReadContext, binding: ContentControlBinding): string | undefined {
  const key = JSON.stringify(binding)
  const { boundValues } = context
  if (!boundValues.has(key)) {
    boundValues.set(
      key,
      context.readOptional('customXml', () => readValue(context, binding)),
    )
  }
  return boundValues.get(key)
}

/** The content of a bound control as its source has it. Nothing where both say the same, or more than a line of text. */
export function boundText(
  context: ReadContext,
  path: string,
  { type, binding, choices, importedShowingPlaceholder: isPlaceholder }: ContentControl,
  children: readonly InlineNode[],
): InlineNode[] | undefined {
  if (!context.isFirstReading || !binding?.xpath || !PLAIN.has(type)) return undefined
  if (!children.every((node) => node.type === 'text')) return undefined
  const value = valueOf(context, binding)
  if (!value?.trim() || /[\r\n]|^\s*</.test(value)) return undefined
  const text = choices?.find((choice) => choice.value === value)?.text ?? value
  if (text === inlineText(children)) return undefined
  const { characterStyleId, ...format } = children[0]?.format ?? {}
  const own = characterStyleId === undefined || isPlaceholder ? format : { characterStyleId, ...format }
  return [{ id: nodeId('text', `${path}.value`), type: 'text', text, format: own }]
}
