import type { DefinedName, SpreadsheetAction } from '../../../session'

const isSame = (one: DefinedName, other: DefinedName) =>
  one.scopeSheetId === other.scopeSheetId && one.name.toLowerCase() === other.name.toLowerCase()

/** Actions that define a name, or change one that there was; nothing when another name there is called the same. */
export function nameChange(
  names: readonly DefinedName[],
  next: DefinedName,
  before?: DefinedName,
): SpreadsheetAction[] | undefined {
  if (names.some((one) => isSame(one, next) && !(before && isSame(one, before)))) return undefined
  if (!before) return [{ type: 'name.define', ...next }]
  const { name: previousName, ...place } = before
  if (before.scopeSheetId === next.scopeSheetId) return [{ type: 'name.define', ...next, previousName }]
  const { formula: _, ...scope } = place
  return [
    // Where it was known until now, formulas take the new name first.
    ...(previousName === next.name ? [] : [{ type: 'name.define', ...place, name: next.name, previousName } as const]),
    { type: 'name.delete', name: next.name, ...scope },
    { type: 'name.define', ...next },
  ]
}
