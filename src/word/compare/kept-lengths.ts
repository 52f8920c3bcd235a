/** For `stableStringify`: lengths of formats as files keep them, in twentieths of a point. */
export const asKept = (_holder: object, key: string, value: unknown): unknown =>
  typeof value === 'number' && key.endsWith('Pt') ? Math.round(value * 20) / 20 : value
