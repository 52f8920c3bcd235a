import { isDict, type PdfFile, PdfRef, PdfStream, textOf } from '@/kernels/pdf-core'
import { type FieldCalculation, type FieldFormat, isCalculationKind, isFieldFormat } from '@/pdf/model'
import { inherited } from './field-node'
import type { FormField } from './fields'

/** What a script of a field calls, where it only calls one of the functions that forms share. */
interface ScriptCall {
  readonly name: string
  readonly parameters: readonly (string | number | boolean)[]
}

/** `F` formats a field, `C` works it out. */
function scriptCall(file: PdfFile, field: FormField, event: 'F' | 'C'): ScriptCall | undefined {
  const actions = inherited(file, field.nodes[0]!, 'AA')
  const action = isDict(actions) ? file.dict(actions.raw(event)) : undefined
  const source = file.get(action?.raw('JS'))
  const script = source instanceof PdfStream ? file.decodedText(source) : textOf(source)
  const call = /^\s*(AF\w+)\s*\(([^;]*)\)\s*;?\s*$/.exec(script)
  return call ? { name: call[1]!, parameters: readParameters(call[2]!) } : undefined
}

function readParameters(text: string): (string | number | boolean)[] {
  // Lists are written as `new Array("a", "b")` or `["a", "b"]`; what they hold is enough.
  const parts = text.match(/"(?:[^"\\]|\\.)*"|'(?:[^'\\]|\\.)*'|[^,\s"'()[\]]+/g) ?? []
  return parts.flatMap((part) => {
    if (/^["']/.test(part)) {
      return part
        .slice(1, -1)
        .replaceAll(/\\u([0-9a-f]{4})|\\(.)/gi, (_, code?: string, character?: string) =>
          code ? String.fromCharCode(parseInt(code, 16)) : character!,
        )
    }
    if (part === 'new' || part === 'Array') return []
    return part === 'true' ? true : part === 'false' ? false : Number(part)
  })
}

/** How a field shows its text. Any other script is left alone. */
export function fieldFormat(file: PdfFile, field: FormField): FieldFormat | undefined {
  const call = scriptCall(file, field, 'F')
  return call && isFieldFormat(call) ? call : undefined
}

/** How the form works out its own fields, by their names. Any other script is left alone. */
export function readCalculations(file: PdfFile, fields: readonly FormField[]): ReadonlyMap<string, FieldCalculation> {
  const numbersOf = ({ nodes, widgets }: FormField) =>
    [...nodes, ...widgets.map(({ node }) => node)].map(({ ref }) => ref?.number)
  const found = new Map<string, FieldCalculation>()
  for (const [order, entry] of file.list(file.dict(file.catalog.raw('AcroForm'))?.raw('CO')).entries()) {
    const field = fields.find((one) => entry instanceof PdfRef && numbersOf(one).includes(entry.number))
    const call = field?.type === 'text' ? scriptCall(file, field, 'C') : undefined
    if (!field || call?.name !== 'AFSimple_Calculate') continue
    const [kind = '', ...from] = call.parameters.map(String)
    // The names may also stand in one text.
    const names = from.flatMap((name) => name.split(',')).map((name) => name.trim())
    if (isCalculationKind(kind)) found.set(field.name, { order, kind, from: names })
  }
  return found
}
