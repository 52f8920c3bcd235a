import type { PdfFile } from './file'
import { PdfDict, PdfRef, PdfStream, type PdfValue } from './objects'
import { textOf, textString } from './strings'

export interface CopiedFields {
  /** Holds the fields, and is to be listed in the form. */
  readonly group: PdfRef
  /** The copies, by the numbers of the fields and widgets that they were made from. */
  readonly copies: ReadonlyMap<number, PdfRef>
}

/**
 * Makes fields of their own for a copied page, so that filling it in leaves the first one alone. `widgets` are the page's
 * copies by the numbers of the first ones, `name` is new to the form.
 */
export function copyFields(file: PdfFile, widgets: ReadonlyMap<number, PdfRef>, name: string): CopiedFields {
  const group = file.add(null)
  const copies = new Map(widgets)
  const tops: PdfRef[] = []
  const settle = (copy: PdfRef, above: PdfValue) => {
    const parent = above instanceof PdfRef && file.dict(above) ? copyOf(above) : undefined
    if (!parent) tops.push(copy)
    file.set(copy, file.dict(copy)!.copy({ Parent: parent ?? group }))
  }
  const copyOf = (field: PdfRef): PdfRef => {
    const known = copies.get(field.number)
    if (known) return known
    const dict = file.dict(field)!
    const copy = file.add(dict)
    copies.set(field.number, copy)
    settle(copy, dict.raw('Parent'))
    return copy
  }
  for (const [number, copy] of widgets) settle(copy, file.dict(new PdfRef(number))!.raw('Parent'))

  const names = new Set(Array.from(copies.keys(), (number) => fullName(file, new PdfRef(number))))
  for (const copy of copies.values()) {
    const dict = file.dict(copy)!
    const kids = file.list(dict.raw('Kids')).flatMap((kid) => (kid instanceof PdfRef && copies.get(kid.number)) || [])
    const AA = ownCalculation(file, dict.raw('AA'), names, name)
    file.set(copy, dict.copy({ ...(kids.length && { Kids: kids }), ...(AA && { AA }) }))
  }
  file.set(group, PdfDict.of({ T: textString(name), Kids: tops }))
  return { group, copies }
}

function fullName(file: PdfFile, field: PdfRef): string {
  const parts: string[] = []
  const seen = new Set<number>()
  for (let at: PdfValue = field; at instanceof PdfRef && !seen.has(at.number);) {
    seen.add(at.number)
    const dict = file.dict(at)
    const part = textOf(file.get(dict?.raw('T') ?? null))
    if (part) parts.unshift(part)
    at = dict?.raw('Parent') ?? null
  }
  return parts.join('.')
}

/** A text in a script. The first one of a usual calculation is its kind, which may be a field's name, too. */
const quoted = /(AFSimple_Calculate\s*\(\s*)?(["'])([^"'\\]*)\2/g

/** The actions of a field that is worked out from others, with the names that those have in the group. */
function ownCalculation(file: PdfFile, value: PdfValue, names: ReadonlySet<string>, group: string) {
  const actions = file.dict(value)
  const action = file.dict(actions?.raw('C') ?? null)
  const source = file.get(action?.raw('JS') ?? null)
  const script = source instanceof PdfStream ? file.decodedText(source) : textOf(source)
  const own = script.replaceAll(quoted, (all: string, kind: string | undefined, quote: string, text: string) => {
    if (kind) return all
    const parts = text.split(',').map((part) => (names.has(part.trim()) ? `${group}.${part.trim()}` : part))
    return quote + parts.join(',') + quote
  })
  return own === script ? undefined : actions!.copy({ C: action!.copy({ JS: textString(own) }) })
}
