/*
 * Words the refusals for Word commands whose fields don't fit their schema. Missing and unknown
 * fields go to a helper that names the first of each and may suggest the field that was meant;
 * unmatched alternatives are summed up here.
 */
import { suggestAiField, type AiSchemaDialect, type AiSchemaFault } from '@/core/ai'

/** How Word refuses a command's fields: a misspelt one is told by name, with those that there are. */
export const wordSchemaDialect: AiSchemaDialect = {
  describe(fault) {
    if (fault.kind === 'field') return describeFields(fault)
    if (fault.kind !== 'anyOf') return undefined
    const reasons = fault.alternatives.slice(0, 3).map(({ message }) => message)
    return [`${fault.path} does not match an allowed shape.`, reasons.join('; ')].join(' ').trim()
  },
}

function describeFields({ path, missing: [absent], missing, unknown: [stray], schema }: AiSchemaFault): string {
  const known = Object.keys(schema.properties ?? {})
  const allowed = known.length ? ` Allowed fields: ${known.join(', ')}.` : ''
  if (stray === undefined) return `${path}.${absent} is required.`
  // With a required field missing, only missing fields are suggested, since the stray one is
  // probably a misspelling of one of them. Otherwise all known fields compete.
  const meant = suggestAiField(stray, absent === undefined ? known : missing)
  if (absent === undefined) {
    return `${path}.${stray} is not allowed.${meant ? ` Did you mean \`${meant}\`?` : ''}${allowed}`
  }
  const hint = meant ? ` — did you mean \`${meant}\`?` : ''
  return `${path}.${absent} is required (received unknown field \`${stray}\`${hint}). Unknown fields are rejected, not ignored.${allowed}`
}
