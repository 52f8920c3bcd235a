/** For `stableStringify`: formats as files keep them. Lengths are twentieths of a point; one font is said for each script. */
export function asKept(holder: object, key: string, value: unknown): unknown {
  if (typeof value === 'number') return key.endsWith('Pt') ? Math.round(value * 20) / 20 : value
  const { fontFamily } = holder as { readonly fontFamily?: string }
  const isOneFont = key === 'fontSlots' && Object.values(value as object).every((font) => font === fontFamily)
  return isOneFont ? undefined : value
}
