/** Whether a value from outside is what a record may hold. Texts are measured in UTF-16 units. */
export type Rule = (value: unknown) => boolean

export const text =
  (most: number, least = 0): Rule =>
  (value) =>
    typeof value === 'string' && value.length >= least && value.length <= most

export const finite =
  (least = -Infinity, most = Infinity): Rule =>
  (value) =>
    Number.isFinite(value) && (value as number) >= least && (value as number) <= most

export const flag: Rule = (value) => typeof value === 'boolean'

export const oneOf = (...allowed: readonly unknown[]): Rule => {
  const set = new Set(allowed)
  return (value) => set.has(value)
}

export const anyOf =
  (...rules: readonly Rule[]): Rule =>
  (value) =>
    rules.some((rule) => rule(value))

/** Missing and null count as absent. */
export const optional =
  (rule: Rule): Rule =>
  (value) =>
    value === undefined || value === null || rule(value)

export const list =
  (rule: Rule, most: number, least = 0): Rule =>
  (value) =>
    Array.isArray(value) && value.length >= least && value.length <= most && value.every((entry) => rule(entry))

export const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Fields without a rule are carried along as they are. */
export const record = (fields: Readonly<Record<string, Rule>>): Rule => {
  const rules = Object.entries(fields)
  return (value) =>
    isRecord(value) && rules.every(([name, rule]) => rule(Object.hasOwn(value, name) ? value[name] : undefined))
}

/** A record whose every field is optional. */
export const partial = (fields: Readonly<Record<string, Rule>>): Rule =>
  record(Object.fromEntries(Object.entries(fields).map(([name, rule]) => [name, optional(rule)])))
