/** How a form works out a field from others, by the usual function for it. */
export interface FieldCalculation {
  /** Fields are worked out one after another. */
  readonly order: number
  readonly kind: CalculationKind
  /** Names of fields, or of groups of them. */
  readonly from: readonly string[]
}

const sumOf = (numbers: readonly number[]) => numbers.reduce((sum, one) => sum + one, 0)
const results = {
  SUM: sumOf,
  AVG: (numbers: readonly number[]) => sumOf(numbers) / numbers.length,
  PRD: (numbers: readonly number[]) => numbers.reduce((product, one) => product * one, 1),
  MIN: (numbers: readonly number[]) => Math.min(...numbers),
  MAX: (numbers: readonly number[]) => Math.max(...numbers),
}
export type CalculationKind = keyof typeof results
export const isCalculationKind = (text: string): text is CalculationKind => Object.hasOwn(results, text)

/** A number as people write it, also with a currency. */
export function readNumber(text: string): number | undefined {
  const plain = text.replaceAll(/[\s$€£¥]/g, '')
  const normal = /,\d{1,2}$/.test(plain) ? plain.replaceAll('.', '').replace(',', '.') : plain.replaceAll(',', '')
  return normal && Number.isFinite(Number(normal)) ? Number(normal) : undefined
}

/** What follows for the rest of the form when fields change, by their names. What has nothing to do with them stays. */
export function calculatedFields(
  fields: readonly { readonly name: string; readonly calculation?: FieldCalculation | undefined }[],
  changed: readonly string[],
  textOf: (name: string) => string,
): ReadonlyMap<string, string> {
  const worked = new Map<string, string>()
  const isNew = new Set(changed)
  const open = fields.flatMap(({ name, calculation }) =>
    calculation && !isNew.has(name) ? [{ name, calculation }] : [],
  )
  for (const { name, calculation } of open.toSorted((a, b) => a.calculation.order - b.calculation.order)) {
    const sources = calculation.from.flatMap((from) =>
      fields.filter((field) => field.name === from || field.name.startsWith(`${from}.`)),
    )
    if (!sources.some((source) => isNew.has(source.name))) continue
    const numbers = sources.map((source) => readNumber(worked.get(source.name) ?? textOf(source.name)) ?? 0)
    worked.set(name, String(Math.round(results[calculation.kind](numbers) * 1e6) / 1e6))
    isNew.add(name)
  }
  return worked
}
